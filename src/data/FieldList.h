// The columns of a row table, in their order. Columns are added and removed by the table, which has to change its rows too.
#pragma once
#include "data/FieldDef.h"
#include <string_view>

class TFieldList {
public:
  int GetCount() const { return static_cast<int>(fields_.size()); }
  TFieldDef &GetItem(int index) { return fields_.at(static_cast<size_t>(index)); }
  const TFieldDef &GetItem(int index) const { return fields_.at(static_cast<size_t>(index)); }
  TFieldDef &operator[](int index) { return GetItem(index); }
  const TFieldDef &operator[](int index) const { return GetItem(index); }
  auto begin() { return fields_.begin(); }
  auto end() { return fields_.end(); }
  auto begin() const { return fields_.begin(); }
  auto end() const { return fields_.end(); }

  /// Letter case doesn't count. -1 when there is none, and for an empty text.
  int FindByCaption(std::string_view caption) const;
  int FindByName(std::string_view name) const { return FindByCaption(name); }
  /// The first column of the kind, -1 when there is none.
  int FindByContent(ContentKind content, int option = 0) const;
  /// The columns with names of people: by their captions, or as TFieldDef::HasNames says.
  std::vector<int> OfNames() const;
  /// The captions, joined.
  std::string Header(char separator) const;

  bool operator==(const TFieldList &) const = default;

private:
  friend class TCustomDataList;
  std::vector<TFieldDef> fields_;
};

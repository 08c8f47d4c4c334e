// Which columns of a list a database fills when the list is renewed, and which hold only what people have typed.
#pragma once
#include "data/AutoUpdateListInfos.h"
#include "data/DataList.h"
#include "recipients/RenewedPeople.h"
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// What a database has answered.
struct TFetchedTable {
  TAutoUpdateListInfos Infos;
  TDataList People; // with all columns of the request
  int Others = -1;  // the column behind these that has further addresses of somebody; -1 without one
};

/// The columns of a list, and for each of them the one of the request that fills it.
class TFilledColumns {
public:
  static constexpr int None = -1;
  TFilledColumns(const TAutoUpdateListInfos &infos, const TDataList &list);
  /// The first that this column of the request fills.
  int FieldOf(int column) const;
  int operator[](int field) const { return sources_[static_cast<size_t>(field)]; }
  /// Another column of the answer fills it from now on.
  void Fill(int field, int column) { sources_[static_cast<size_t>(field)] = column; }
  int Address() const { return email_ < 0 ? None : (*this)[email_]; }

  /// How many columns have the value that the answer has for them; the address isn't compared.
  int CountEqual(const TRow &row, const TRow &answer) const;
  int CountValues() const;
  TTraits TraitsOfRow(const TRow &row) const { return TraitsOf(row, false); }
  TTraits TraitsOfAnswer(const TRow &answer) const { return TraitsOf(answer, true); }
  /// But for the address.
  std::vector<std::string_view> ValuesOfAnswer(const TRow &answer) const { return ValuesOf(answer, true); }
  /// For each of these values whether it is a name.
  std::vector<bool> AreNames() const;
  /// First and last name, as far as the answer has them.
  std::vector<std::string_view> NamesOfAnswer(const TRow &answer) const { return NamesOf(answer, true); }
  std::vector<std::string_view> NamesOfRow(const TRow &row) const { return NamesOf(row, false); }
  /// What is kept of somebody: also the words of values that have several, a whole name for instance. Who marries keeps the
  /// first, and another list may have a column for each.
  TTraits KnownOfRow(const TRow &row) const { return KnownOf(row, false); }
  TTraits KnownOfAnswer(const TRow &answer) const { return KnownOf(answer, true); }
  /// Who has no address is known by all that his table says.
  std::string KeyOfRow(const TRow &row) const { return KeyOf(row, false); }
  std::string KeyOfAnswer(const TRow &answer) const { return KeyOf(answer, true); }

private:
  int Count() const { return static_cast<int>(sources_.size()); }
  bool IsValue(int field) const { return field != email_ && (*this)[field] != None; }
  std::vector<std::string_view> ValuesOf(const TRow &row, bool isAnswer) const;
  TTraits TraitsOf(const TRow &row, bool isAnswer) const;
  TTraits KnownOf(const TRow &row, bool isAnswer) const;
  std::vector<std::string_view> NamesOf(const TRow &row, bool isAnswer) const;
  std::string KeyOf(const TRow &row, bool isAnswer) const;

  int email_;
  std::vector<int> names_; // of people
  std::vector<int> sources_;
};

/// What people have written of somebody, and no database: TRenewedPeople keeps it for his return.
class TTypedColumns {
public:
  TTypedColumns(const TDataList &list, std::span<const TAutoUpdateListInfos> tables);
  std::string Of(const TRow &row) const;

private:
  const TDataList &list_;
  std::vector<int> typed_, filled_;
};

// The key values that rows must have to be shown. An empty list lets every row pass.
#pragma once
#include "data/KeySpec.h"
#include <string>
#include <string_view>
#include <unordered_set>

class TDataFilterList {
public:
  int GetCount() const { return static_cast<int>(filters_.size()); }
  bool Has(int field, const KeySpec &spec, std::string_view value) const {
    return TProbe(*this, field, spec).Has(value);
  }
  void Add(int field, const KeySpec &spec, std::string_view value);
  void Remove(int field, const KeySpec &spec, std::string_view value);
  void Clear() { filters_.clear(); }

  /// Asks for the values of one key, many times.
  class TProbe {
  public:
    TProbe(const TDataFilterList &list, int field, const KeySpec &spec);
    bool Has(std::string_view value) const;

  private:
    const TDataFilterList &list_;
    mutable std::string filter_;
    size_t keyLength_;
  };

private:
  std::unordered_set<std::string> filters_; // field and comparison, then the folded value
};

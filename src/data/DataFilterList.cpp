/*
 * Holds each filter as one string, made of the field number, three parts of the key and the folded
 * value, so that a lookup is a single hash search. Add, Remove and TProbe build that string the
 * same way, and values that fold alike are one filter.
 */
#include "data/DataFilterList.h"
#include "data/Folding.h"

namespace {
std::string FilterKey(int field, const KeySpec &spec) {
  std::string key;
  // The blank after each number keeps field 1 with kind 12 ("1 12 ") apart from field 11 with kind
  // 2 ("11 2 ").
  for (int number : {field, static_cast<int>(spec.Kind), static_cast<int>(spec.Length), static_cast<int>(spec.Offset)})
    key += std::to_string(number) + ' ';
  return key;
}
} // namespace

void TDataFilterList::Add(int field, const KeySpec &spec, std::string_view value) {
  std::string filter = FilterKey(field, spec);
  AppendFolded(filter, value);
  filters_.insert(std::move(filter));
}

void TDataFilterList::Remove(int field, const KeySpec &spec, std::string_view value) {
  std::string filter = FilterKey(field, spec);
  AppendFolded(filter, value);
  filters_.erase(filter);
}

TDataFilterList::TProbe::TProbe(const TDataFilterList &list, int field, const KeySpec &spec)
    : list_(list), filter_(FilterKey(field, spec)), keyLength_(filter_.size()) {}

bool TDataFilterList::TProbe::Has(std::string_view value) const {
  // Cuts off the value of the last call and keeps the prefix, which is thus built once per probe.
  // Since filter_ changes here, two threads must not share a probe.
  filter_.resize(keyLength_);
  AppendFolded(filter_, value);
  return list_.filters_.contains(filter_);
}

// Finds texts for some people by their names at once: a stranger's file may hold tens of thousands of them. Names compare
// without letter case; where two share a name, the first is meant. Whoever holds one adds to the list by Add alone.
#pragma once
#include "shared/Charsets.h"
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

template <class TItem> class TByName {
public:
  explicit TByName(std::vector<TItem> &items) : items_(items) {
    for (size_t i = 0; i < items.size(); ++i) places_.try_emplace(LowerText(items[i].Name), i);
  }

  /// None without such a name, as for an empty one.
  TItem *Find(std::string_view name) const {
    const auto found = name.empty() ? places_.end() : places_.find(LowerText(name));
    return found == places_.end() ? nullptr : &items_[found->second];
  }

  TItem &Add(TItem item) {
    places_.try_emplace(LowerText(item.Name), items_.size());
    return items_.emplace_back(std::move(item));
  }

private:
  std::vector<TItem> &items_;
  std::unordered_map<std::string, size_t> places_;
};

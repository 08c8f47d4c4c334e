// Rows of a long list that meet a condition, looked for by several threads: a million take a moment instead of a second.
#pragma once
#include "data/CustomDataList.h"
#include "shared/EachAtOnce.h"
#include <atomic>
#include <vector>

/// In their order. `is` changes nothing.
template <class TIs> std::vector<TRow> RowsWhere(const TRowList &rows, const TIs &is) {
  const auto count = static_cast<size_t>(rows.GetCount());
  std::vector<std::vector<TRow>> found(PartsOf(count));
  EachPart(count, [&](size_t part, size_t first, size_t end) {
    for (size_t i = first; i < end; ++i)
      if (const TRow row = rows[static_cast<int>(i)]; is(row)) found[part].push_back(row);
  });
  for (size_t part = 1; part < found.size(); ++part)
    found[0].insert(found[0].end(), found[part].begin(), found[part].end());
  return std::move(found[0]);
}

/// Rows that were copied from one another share their text: then a look at a million takes milliseconds.
inline bool HasSameLines(const TCustomDataList &one, const TCustomDataList &other) {
  if (one.GetCount() != other.GetCount()) return false;
  for (int row = 0; row < one.GetCount(); ++row) {
    const std::string_view line = one.Get(row).TabLine(), same = other.Get(row).TabLine();
    if (line.size() != same.size() || (line.data() != same.data() && line != same)) return false;
  }
  return true;
}

template <class TIs> int CountWhere(const TRowList &rows, const TIs &is) {
  std::atomic<int> found = 0;
  EachPart(static_cast<size_t>(rows.GetCount()), [&](size_t, size_t first, size_t end) {
    int here = 0;
    for (size_t i = first; i < end; ++i) here += is(rows[static_cast<int>(i)]);
    found += here;
  });
  return found;
}

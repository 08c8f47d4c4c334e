// Rows of a long list that meet a condition, looked for by several threads: a million take a moment instead of a second.
#pragma once
#include "data/CustomDataList.h"
#include "shared/EachAtOnce.h"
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

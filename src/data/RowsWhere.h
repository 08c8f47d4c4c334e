// Rows of a long list that meet a condition, looked for by several threads: a million take a moment instead of a second.
#pragma once
#include "data/CustomDataList.h"
#include "shared/EachAtOnce.h"
#include <vector>

/// In their order. `is` changes nothing.
template <class TIs> std::vector<TRow> RowsWhere(const TRowList &rows, const TIs &is) {
  constexpr size_t worthAThread = 20'000, mostThreads = 8;
  const auto count = static_cast<size_t>(rows.GetCount());
  const size_t parts = std::clamp<size_t>(count / worthAThread, 1, mostThreads);
  std::vector<std::vector<TRow>> found(parts);
  EachAtOnce(parts, parts, [&](size_t part) {
    for (size_t i = part * count / parts; i < (part + 1) * count / parts; ++i)
      if (const TRow row = rows[static_cast<int>(i)]; is(row)) found[part].push_back(row);
  });
  for (size_t part = 1; part < parts; ++part) found[0].insert(found[0].end(), found[part].begin(), found[part].end());
  return std::move(found[0]);
}

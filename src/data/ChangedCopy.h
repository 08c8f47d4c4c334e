// Long work on a table that windows show meanwhile.
#pragma once
#include "data/DataList.h"
#include "shared/Waiting.h"
#include <optional>

/// A copy of the table as `change` makes it, behind a window when it is long; made anew when somebody has changed the
/// table meanwhile, such as a send that ends. None after a failure, which people have been told.
template <class TChange>
std::optional<TDataList> ChangedCopy(const TDataList &table, TAsk &ask, const TChange &change) {
  for (;;) {
    const uint64_t version = table.Version();
    std::optional<TDataList> copy(table);
    const auto work = [&] {
      change(*copy);
      return true;
    };
    if (const bool isDone = table.IsLong() ? ShowWait(ask, work) : work(); !isDone) return std::nullopt;
    if (table.Version() == version) return copy;
  }
}

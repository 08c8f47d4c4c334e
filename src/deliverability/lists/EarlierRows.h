// Rows that the bounces or the complaints have lost: somebody has replaced or cleaned the list, or they have expired. These
// people may be written to again, but their mail did come back: reports of what was sent go on counting them.
//
// A file beside each of the two lists has a line for each row, which is only ever added: address, source and date, with tabs
// between, in UTF-8. They are changed with their list (ChangeList).
#pragma once
#include "data/DataList.h"
#include <functional>
#include <string>
#include <string_view>

/// What can't be said of a message isn't kept.
void KeepEarlierRows(const std::string &listPath, const TCustomDataList &before, const TCustomDataList &now);

struct TEarlierRow {
  std::string_view Address, Source, Date;
};
void ForEachEarlierRow(const std::string &listPath, const std::function<void(const TEarlierRow &row)> &take);
/// Those that stand in the list first. Throws ETovarelle.
void ForEachRowSoFar(const std::string &listPath, const std::function<void(const TEarlierRow &row)> &take);

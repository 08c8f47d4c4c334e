// Who says no in the list of recipients itself: the export of a shop has all customers, and a column such as "Accepts
// Marketing" tells who wants the newsletter. Only the person at the screen knows for certain what the column means.
//
// "OtherColumns.txt" of the blacklists folder has a line for each column that means something else.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/Rowlists.h"
#include <compare>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

struct TRowRefusal {
  std::string Address, Column, Value;
  auto operator<=>(const TRowRefusal &) const = default;
};
using TRowRefusals = std::set<TRowRefusal>;

/// Of people who are still to be written to.
TRowRefusals FindRowRefusals(const TDataList &recipients, const TRowlists &lists, const std::string &blacklistsFolder,
                             const std::function<bool(const std::string &words)> &soundsLikeNo);

/// Of two rows with one address the first goes: what says no there comes to the other one.
void KeepRefusals(const std::vector<std::pair<TRow, TRow>> &copies,
                  const std::function<bool(const std::string &words)> &soundsLikeNo);

/// None of them says no: their columns mean something else. Throws EFileError.
void KeepOtherColumns(const std::string &blacklistsFolder, const TRowRefusals &refusals);
/// Those of another folder, too.
void TakeOtherColumns(const std::string &from, const std::string &to);

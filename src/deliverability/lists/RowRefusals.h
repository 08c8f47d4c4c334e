// Who says no in the list of recipients itself: the export of a shop has all customers, and a column such as "Accepts
// Marketing" tells who wants the newsletter. Only the person at the screen knows for certain what the column means.
//
// "AllTheSame.txt" of the blacklists folder has a line for each who is written to all the same: the key of his address, a tab,
// the column.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/Rowlists.h"
#include <string>
#include <vector>

struct TRowRefusal {
  std::string Address, Column;
};
using TRowRefusals = std::vector<TRowRefusal>;

/// Of people who are still to be written to, and of whom nobody has been asked yet.
TRowRefusals FindRowRefusals(const TDataList &recipients, const TRowlists &lists, const std::string &blacklistsFolder);

/// They are written to all the same. Throws EFileError.
void KeepAllTheSame(const std::string &blacklistsFolder, const TRowRefusals &refusals);
/// Those of another folder, too.
void TakeAllTheSame(const std::string &from, const std::string &to);

// Who says no in the list of recipients itself: the export of a shop has all customers, and a column such as "Accepts
// Marketing" tells who wants the newsletter. Only the person at the screen knows for certain what the column means. Others write
// "no more mails" into whatever column has room, or behind a name.
//
// "OtherColumns.txt" of the blacklists folder has a line for each column that means something else, and one with the column, a tab
// and the words for each text that does: the next one in that column may be a "no".
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/Rowlists.h"
#include <compare>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct TRowRefusal {
  std::string Address, Column, Value;
  bool IsText = false; // in free words; else an answer, which means what its column does
  auto operator<=>(const TRowRefusal &) const = default;
};
using TRowRefusals = std::set<TRowRefusal>;
/// Whether what stands in a cell sounds like a "no".
struct TNoInCells {
  std::function<bool(std::string_view text, bool isNote)> Says; // columns for notes have little else
  std::function<bool(const std::string &remark)> MayBe;         // of what somebody has noted about a person
};

/// Of people who are still to be written to.
TRowRefusals FindRowRefusals(const TDataList &recipients, const TRowlists &lists, const std::string &blacklistsFolder,
                             const TNoInCells &no);

/// Of two rows with one address the first goes: what says no there comes to the other one.
void KeepRefusals(const std::vector<std::pair<TRow, TRow>> &copies, const TNoInCells &no);

/// None of them says no: their columns or words mean something else. Throws EFileError.
void KeepOtherColumns(const std::string &blacklistsFolder, const TRowRefusals &refusals);
/// Those of another folder, too.
void TakeOtherColumns(const std::string &from, const std::string &to);

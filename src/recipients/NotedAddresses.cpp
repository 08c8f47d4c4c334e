/*
 * Finds the cells of an address column that hold a note beside an address, and leads from an
 * address back to such a cell. The constructor fills one map under the cell's own text and its
 * addresses, and CellOf must ask with a key in the same form.
 */
#include "recipients/NotedAddresses.h"
#include "data/RowsWhere.h"
#include "shared/Emails.h"
#include "shared/Strings.h"

TNotedAddresses::TNotedAddresses(const TDataList &list)
    : TNotedAddresses(list, list.GetFieldByContent(ContentKind::Email)) {}

TNotedAddresses::TNotedAddresses(const TDataList &list, int email) {
  const auto mayBeNoted = [email](const TRow &row) {
    const std::string_view cell = row.GetField(email);
    return !IsEmail(cell) && cell.find('@') != cell.npos && !IsEmail(CorrectEmail(cell));
  };
  for (const TRow &row : RowsWhere(list.Rows(), mayBeNoted)) {
    const std::string_view cell = TrimView(row.GetField(email));
    std::vector<std::string> addresses = EmailsBesideNote(cell);
    if (addresses.empty()) continue;
    cells_.try_emplace(std::string(cell), cell);
    // A cell with four addresses is found by its own text alone. Where two cells name one address,
    // try_emplace keeps the first.
    if (addresses.size() <= MostOfOnePerson)
      for (std::string &address : addresses) cells_.try_emplace(std::move(address), cell);
  }
}

std::string_view TNotedAddresses::CellOf(std::string_view cell) const {
  if (cells_.empty()) return {};
  const std::string corrected = CorrectEmail(cell);
  // An address is looked up corrected and in small letters; all else by its trimmed text.
  const auto found = cells_.find(IsEmail(corrected) ? LowerText(corrected) : Trim(cell));
  return found == cells_.end() ? std::string_view() : found->second;
}

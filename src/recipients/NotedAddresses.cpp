#include "recipients/NotedAddresses.h"
#include "data/RowsWhere.h"
#include "shared/Emails.h"
#include "shared/Strings.h"

TNotedAddresses::TNotedAddresses(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const auto mayBeNoted = [email](const TRow &row) {
    const std::string_view cell = row.GetField(email);
    return !IsEmail(cell) && cell.find('@') != cell.npos && !IsEmail(CorrectEmail(cell));
  };
  for (const TRow &row : RowsWhere(list.Rows(), mayBeNoted)) {
    const std::string_view cell = TrimView(row.GetField(email));
    for (std::string &address : EmailsBesideNote(cell)) cells_.try_emplace(std::move(address), cell);
  }
}

std::string_view TNotedAddresses::CellOf(std::string_view cell) const {
  if (cells_.empty()) return {};
  const std::string corrected = CorrectEmail(cell);
  for (const std::string &address :
       IsEmail(corrected) ? std::vector<std::string>{LowerText(corrected)} : EmailsBesideNote(cell))
    if (const auto found = cells_.find(address); found != cells_.end()) return found->second;
  return {};
}

#include "recipients/NotedAddresses.h"
#include "data/RowsWhere.h"
#include "shared/Emails.h"
#include "shared/Strings.h"

static std::string AddressIn(std::string_view cell) {
  const std::string address = CorrectEmail(cell);
  return LowerText(IsEmail(address) ? address : OnlyEmailIn(cell));
}

TNotedAddresses::TNotedAddresses(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const auto isNoted = [email](const TRow &row) {
    const std::string_view cell = row.GetField(email);
    return !IsEmail(cell) && !IsEmail(CorrectEmail(cell)) && !OnlyEmailIn(cell).empty();
  };
  for (const TRow &row : RowsWhere(list.Rows(), isNoted)) {
    const std::string_view cell = TrimView(row.GetField(email));
    cells_.try_emplace(AddressIn(cell), cell);
  }
}

std::string_view TNotedAddresses::CellOf(std::string_view address) const {
  if (cells_.empty()) return {};
  const auto found = cells_.find(AddressIn(address));
  return found == cells_.end() ? std::string_view() : found->second;
}

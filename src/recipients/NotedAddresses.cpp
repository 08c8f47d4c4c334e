#include "recipients/NotedAddresses.h"
#include "data/RowsWhere.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// "petra@shop.example" and "petra77@home.example" have a name in common.
bool HaveSameName(std::string_view one, std::string_view other) {
  constexpr size_t shortest = 3;
  const auto isIn = [](std::string_view address, std::string_view user) {
    return std::ranges::any_of(
        ParseTokens(address.substr(0, address.find('@')), ".-_+'"), [&](const std::string &name) {
          return name.size() >= shortest && user.substr(0, user.find('@')).find(name) != user.npos;
        });
  };
  return isIn(one, other) || isIn(other, one);
}

/// "petra@shop.example / pk@home.example - gone", and not "petra@shop.example, colleague of bert@shop.example".
bool HaveNoWordsBetween(std::string_view cell, const std::vector<std::string> &addresses) {
  const std::string text = LowerText(cell);
  size_t begin = text.size(), end = 0;
  for (const std::string &address : addresses) {
    const size_t at = text.find(address);
    if (at == text.npos) return false;
    begin = std::min(begin, at);
    end = std::max(end, at + address.size());
  }
  std::string between = text.substr(begin, end - begin);
  for (const std::string &address : addresses) between = Replace(between, address, "");
  return between.find_first_of("abcdefghijklmnopqrstuvwxyz0123456789") == between.npos;
}

/// The note is about all of them.
bool AreOfOnePerson(std::string_view cell, const std::vector<std::string> &addresses) {
  constexpr size_t most = 3;
  if (addresses.size() > most) return false;
  const auto isHis = [&](const std::string &address) { return HaveSameName(address, addresses[0]); };
  return addresses.size() == 1 || std::ranges::all_of(addresses, isHis) || HaveNoWordsBetween(cell, addresses);
}

} // namespace

TNotedAddresses::TNotedAddresses(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const auto mayBeNoted = [email](const TRow &row) {
    const std::string_view cell = row.GetField(email);
    return !IsEmail(cell) && cell.find('@') != cell.npos && !IsEmail(CorrectEmail(cell));
  };
  for (const TRow &row : RowsWhere(list.Rows(), mayBeNoted)) {
    const std::string_view cell = TrimView(row.GetField(email));
    std::vector<std::string> addresses = EmailsBesideNote(cell);
    if (addresses.empty()) continue;
    cells_.try_emplace(std::string(cell), cell);
    if (AreOfOnePerson(cell, addresses))
      for (std::string &address : addresses) cells_.try_emplace(std::move(address), cell);
  }
}

std::string_view TNotedAddresses::CellOf(std::string_view cell) const {
  if (cells_.empty()) return {};
  const std::string corrected = CorrectEmail(cell);
  const auto found = cells_.find(IsEmail(corrected) ? LowerText(corrected) : Trim(cell));
  return found == cells_.end() ? std::string_view() : found->second;
}

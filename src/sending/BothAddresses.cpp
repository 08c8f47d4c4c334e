/*
 * Finds people who stand in a list at two addresses and would get a message twice, and names the
 * rows to leave out. FindBothAddresses starts with the moves known from the blacklists folder,
 * then adds pairs that RowsAtTwoAddresses finds in the list itself, without repeating those
 * already judged. FormerRowsOf takes such a result and gives each former row the address at the
 * end of its chain of moves. Addresses are compared by the MD5 of their lowercase text.
 */
#include "sending/BothAddresses.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "recipients/Namesakes.h"
#include "recipients/NumberedPeople.h"
#include "recipients/RenewedPeople.h"
#include "sending/RecipientWalk.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

std::vector<TAtBothAddresses> FindBothAddresses(const TDataList &list, const std::string &blacklistsFolder,
                                                const TRowlists *lists, std::string_view renewed) {
  TMovedPeople moved = MovedPerhaps(blacklistsFolder);
  for (const auto &person : PeopleAtBoth(blacklistsFolder)) moved.erase(person);
  std::vector<TAtBothAddresses> found;
  const int email = list.GetFieldByContent(ContentKind::Email);
  const auto keyOf = [&](const TRow &row) { return lowercaseStringToMd5(TrimView(row.GetField(email))); };
  std::unordered_map<std::string, std::vector<TRow>> rows;
  // Creates empty entries for both addresses of each move. The scan below keeps just the rows
  // whose key is already here.
  for (const auto &[former, address] : moved) rows[former], rows[lowercaseStringToMd5(address)];
  for (const TRow &row : RowsWhere(list.Rows(), [&](const TRow &each) {
         return !rows.empty() && rows.contains(keyOf(each)) && MayBeWrittenTo(each.GetField(email), lists);
       }))
    rows[keyOf(row)].push_back(row);
  // With a move from A to B already found, one from B to A is skipped; else the rows at both
  // addresses would count as former.
  const auto hasComeBack = [&](const auto &person) { // one of the two gets it
    return std::ranges::any_of(found, [&](const TAtBothAddresses &other) {
      return other.Moved.first == lowercaseStringToMd5(person.second) &&
             lowercaseStringToMd5(other.Moved.second) == person.first;
    });
  };
  for (const auto &person : moved) {
    const std::string key = lowercaseStringToMd5(person.second);
    if (rows[key].empty() || key == person.first || hasComeBack(person)) continue;
    // If several rows hold the new address, the last one stands for the person when names and
    // birthdays are compared.
    const TRow present = rows[key].back();
    TAtBothAddresses both{.Address = std::string(present.GetField(email)), .Moved = person};
    for (const TRow &former : rows[person.first]) {
      const bool isOther = (HaveOtherNames(former, present) || HaveOtherFirstNames(former, present)) &&
                           !HaveSameBirthday(former, present); // a relative, say
      // A former row that has been sent can't be spared the message any more.
      if (isOther || IsSent(former)) continue;
      both.Former.push_back(former.Id());
      both.FormerAddress = former.GetField(email);
    }
    if (!both.Former.empty()) found.push_back(std::move(both));
  }
  using TKeys = std::set<std::pair<std::string, std::string>>; // of both addresses, either way
  // Holds each pair in both orders, because the list may show as former what the blacklists call
  // present.
  const auto keysOf = [](const TMovedPeople &people) {
    TKeys keys;
    for (const auto &[former, address] : people) {
      const std::string key = lowercaseStringToMd5(address);
      keys.emplace(former, key);
      keys.emplace(key, former);
    }
    return keys;
  };
  const TKeys atBoth = keysOf(PeopleAtBoth(blacklistsFolder)), known = keysOf(MovedPerhaps(blacklistsFolder));
  // A count instead of an iterator, since push_back below may move the vector's storage.
  const auto end = static_cast<std::ptrdiff_t>(found.size()); // of those who are known
  std::unordered_set<TRowId> needless; // their number and name stand at another address that has it
  std::optional<TRenewedPeople> named; // there may be a million
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const auto isNamed = [&](const TRow &row) {
    if (!named) named.emplace(renewed);
    return named->IsNamed(std::string(row.GetField(md5)));
  };
  for (const auto &[former, present] : RowsAtTwoAddresses(
           list, [&](const TRow &row) { return MayBeWrittenTo(row.GetField(email), lists); }, isNamed)) {
    // Must come before the next line skips the pair: HasIt is worked out from these rows.
    if (IsSent(former) || IsSent(present)) needless.insert((IsSent(former) ? present : former).Id());
    const TKeys::value_type keys{keyOf(former), keyOf(present)};
    if (IsSent(former) || atBoth.contains(keys) || (known.contains(keys) && HaveSameNames(former, present))) continue;
    const TMovedPeople::value_type both{keyOf(former), present.GetField(email)};
    // Further former rows of the same move join the last entry if their pairs follow one another.
    if (found.empty() || found.back().Moved != both)
      found.push_back({.Address = both.second, .FormerAddress = std::string(former.GetField(email)), .Moved = both});
    found.back().Former.push_back(former.Id());
  }
  // Former has at least one row in these entries, so all_of can't hold for want of rows.
  std::for_each(found.begin(), found.begin() + end, [&](TAtBothAddresses &person) {
    person.HasIt = std::ranges::all_of(person.Former, [&](TRowId row) { return needless.contains(row); });
  });
  return found;
}

TPresentAddresses FormerRowsOf(const std::vector<TAtBothAddresses> &people) {
  std::unordered_map<std::string, const TAtBothAddresses *> next;
  for (const TAtBothAddresses &person : people) next[person.Moved.first] = &person;
  TPresentAddresses rows;
  for (const TAtBothAddresses &person : people) {
    const TAtBothAddresses *last = &person;
    constexpr int most = 10; // moves of one person
    // With moves a to b, b to c and c to d, the rows of a get d. The limit ends the walk when
    // moves form a ring.
    for (int i = 0; i < most; ++i)
      if (const auto further = next.find(lowercaseStringToMd5(last->Moved.second)); further != next.end())
        last = further->second;
    for (const TRowId row : person.Former) rows[row] = last->Address;
  }
  return rows;
}

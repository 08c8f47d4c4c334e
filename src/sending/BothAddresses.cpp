#include "sending/BothAddresses.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "recipients/Namesakes.h"
#include "sending/RecipientWalk.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

std::vector<TAtBothAddresses> FindBothAddresses(const TDataList &list, const std::string &blacklistsFolder,
                                                const TRowlists *lists) {
  const TMovedPeople moved = PeopleAtOneAddress(blacklistsFolder);
  std::vector<TAtBothAddresses> found;
  if (moved.empty()) return found;
  const int email = list.GetFieldByContent(ContentKind::Email);
  const auto keyOf = [&](const TRow &row) { return lowercaseStringToMd5(TrimView(row.GetField(email))); };
  std::unordered_map<std::string, TRow> rows;
  for (const auto &[former, address] : moved) rows[former], rows[lowercaseStringToMd5(address)];
  for (const TRow &row : RowsWhere(list.Rows(), [&](const TRow &each) {
         return rows.contains(keyOf(each)) && MayBeWrittenTo(each.GetField(email), lists);
       }))
    rows[keyOf(row)] = row;
  const auto hasComeBack = [&](const auto &person) { // one of the two gets it
    return std::ranges::any_of(found, [&](const TAtBothAddresses &other) {
      return other.Moved.first == lowercaseStringToMd5(person.second) &&
             lowercaseStringToMd5(other.Moved.second) == person.first;
    });
  };
  for (const auto &person : moved) {
    const TRow former = rows[person.first], present = rows[lowercaseStringToMd5(person.second)];
    if (!former || !present || former == present || IsSent(former) || hasComeBack(person)) continue;
    if (HaveOtherNames(former, present) || HaveOtherFirstNames(former, present)) continue; // a relative has it now, say
    found.push_back({former.Id(), std::string(present.GetField(email)), std::string(former.GetField(email)), person});
  }
  return found;
}

std::vector<TRowId> FormerRowsOf(const std::vector<TAtBothAddresses> &people) {
  std::vector<TRowId> rows;
  for (const TAtBothAddresses &person : people) rows.push_back(person.Former);
  std::ranges::sort(rows);
  return rows;
}

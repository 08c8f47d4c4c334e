/*
 * Keeps a row's address, its key and its sent flag in step, with TReachedPeople as the memory of
 * who was reached. SetAddress does this for one row, while the other functions go over a whole
 * list and compare stored keys with the memory or with what KeyOfAddress makes of the present
 * address. A foreign key on a sent row marks somebody who has moved, and this leads
 * DropFormerAddresses to the row with his old address.
 */
#include "campaign/RowAddress.h"
#include "data/RowsWhere.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <string>
#include <unordered_map>

namespace {

/// Couples share a mailbox, and one of them moves out.
bool MayBeSamePerson(const TRow &row, const TRow &other) {
  // The first name field that both rows fill decides alone; later ones aren't looked at.
  for (const int field : row.Table().Fields().OfNames())
    if (!row.IsEmptyField(field) && !other.IsEmptyField(field))
      return SameText(row.GetField(field), other.GetField(field));
  // Without a name in common nothing speaks against it.
  return true;
}

} // namespace

void SetAddress(TReachedPeople &reached, const TDataList &list, const TRow &row, std::string_view address,
                PersonOfRow person) {
  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const std::string former(row.GetField(md5)), key = TrimView(address).empty() ? "" : KeyOfAddress(address, list);
  const bool isWrittenOtherwise = address != row.GetField(email), isSame = person == PersonOfRow::Same;
  // When another program changed the address of a row that was sent to, the key tells who was reached.
  const bool staysKnown = isSame && former != key && IsSent(row, sent) && IsKeyOfAddress(former) &&
                          former != KeyOfAddress(row.GetField(email), list);
  // Not earlier: staysKnown compares the former key with that of the address which stood here
  // until now.
  if (isWrittenOtherwise) row.SetField(email, address);
  if (former != key && !staysKnown) {
    // Read before the flag is emptied below; Bar gets it once the new key stands in the row.
    const SentState barred = isSame && reached.IsBarred(row) ? ReadSentState(row.GetField(sent)) : SentState::NotSent;
    reached.Remember(row);
    if (barred != SentState::NotSent || (!isSame && (isWrittenOtherwise || !former.empty()))) row.SetField(sent, "");
    row.SetField(md5, key);
    // A row that had no key keeps its results.
    for (int column = 0; !former.empty() && column < list.GetfieldCount(); ++column) // what another one did
      if (list.Fields()[column].InContent(ResultKinds) && !row.IsEmptyField(column)) row.SetField(column, "");
    if (barred != SentState::NotSent) reached.Bar(row, barred);
  }
  reached.Remember(row);
  reached.Restore(row);
}

void DropUnknownKeys(TDataList &list, const TReachedPeople &reached) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const auto isUnknown = [&](const TRow &row) { return !row.IsEmptyField(md5) && !reached.Has(row.GetField(md5)); };
  for (const TRow row : RowsWhere(list.Rows(), isUnknown)) row.SetField(md5, "");
}

std::vector<TRow> RowsWithForeignKeys(const TDataList &list, bool areSent) {
  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  return RowsWhere(list.Rows(), [&](const TRow &row) {
    return !row.IsEmptyField(md5) && IsSent(row, sent) == areSent &&
           row.GetField(md5) != KeyOfAddress(row.GetField(email), list);
  });
}

void DropFormerAddresses(TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  // By view, so no key field may change while it is searched.
  std::unordered_multimap<std::string_view, TRow> moved; // by the keys of their former addresses
  for (const TRow &row : RowsWithForeignKeys(list, true))
    if (IsEmail(row.GetField(email))) moved.emplace(row.GetField(md5), row);
  if (moved.empty()) return;
  // If a sent row with address B still has the key of A, the row whose own address is A goes,
  // unless the names differ. Several people may have left one mailbox: it is enough that one of
  // them fits.
  const std::vector<TRow> former = RowsWhere(list.Rows(), [&](const TRow &row) {
    const auto [first, end] = moved.equal_range(row.GetField(md5));
    return first != end && row.GetField(md5) == KeyOfAddress(row.GetField(email), list) &&
           std::any_of(first, end, [&](const auto &person) { return MayBeSamePerson(row, person.second); });
  });
  list.SetFlagOfAll(RowFlag::ToDelete, false);
  for (const TRow &row : former) row.SetFlag(RowFlag::ToDelete, true);
  list.Rows().PackToDelete();
}

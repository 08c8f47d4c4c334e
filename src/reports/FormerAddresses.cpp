/*
 * Pairs former keys with present ones and rewrites stored hits accordingly. NewKeysOf gathers the
 * pairs from the blacklists folder and from the recipients and keeps those that the list bears
 * out; WithNewKeys puts the new keys into the results and orders them again.
 */
#include "reports/FormerAddresses.h"
#include "campaign/ReachedPeople.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/MovedPeople.h"
#include "recipients/Recipients.h"
#include "reports/StoredResults.h"
#include <set>
#include <utility>

TNewKeys NewKeysOf(const TRecipients &recipients, const std::string &blacklistsFolder) {
  const TDataList &list = recipients.List();
  std::set<std::pair<std::string, std::string>> moved; // keys, the former one first
  for (const auto &[former, address] : MovedPeople(blacklistsFolder))
    moved.emplace(former, KeyOfAddress(address, list));
  for (const auto &[address, former] : recipients.Moved())
    moved.emplace(KeyOfAddress(former, list), KeyOfAddress(address, list));
  // Both sides go in, so that one pass over the rows tells which former and which new keys are
  // there.
  std::set<std::string, std::less<>> keys;
  for (const auto &[former, now] : moved) keys.insert({former, now});
  if (keys.empty()) return {};
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  std::set<std::string_view> present;
  for (const TRow row : RowsWhere(list.Rows(), [&](const TRow &row) { return keys.contains(row.GetField(md5)); }))
    present.insert(row.GetField(md5));
  TNewKeys people;
  // If the former key is still in the list, its hits have a row already. Of two new keys for one
  // former, emplace keeps the one that sorts first.
  for (const auto &[former, now] : moved)
    if (const auto key = TRecipientKey::From(former); key && present.contains(now) && !present.contains(former))
      people.emplace(*key, now);
  return people;
}

std::optional<std::string> WithNewKeys(std::string_view results, const TNewKeys &people) {
  std::string text;
  bool didAnything = false;
  TStoredResults stored(results);
  for (const auto &[former, now] : people) {
    text += stored.Before(former);
    for (std::string_view line; auto hit = stored.Next(former, line); didAnything = true) {
      hit->Key = now;
      AppendStoredHit(text, *hit);
    }
  }
  if (!didAnything) return {};
  text += stored.Rest();
  // New keys stand where the old ones were sorted, so the lines are ordered anew. The result is
  // copied because the view may point into a local string.
  std::string ordered;
  return std::string(OrderedResults(text, ordered));
}

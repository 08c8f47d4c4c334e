/*
 * Turns clicks on unsubscribing links into entries of blacklists. Delivered lines go to
 * TakeStrangers, which gathers each person's clicks, lets TFreedPeople drop those from before a
 * removal, and sorts people by the verdict of TUnsubscribeClicks into TUnsubscribed.
 * PutIntoBlacklists then writes certain addresses into the lists, while certain keys and the
 * doubtful and early people become unsettled entries beside them. Entries are compared by
 * KeyOfPerson, so the address and the key of one person count as the same.
 */
#include "reports/Unsubscribed.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/StoredText.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/MessageSnapshot.h"
#include "reports/Hits.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <set>
#include <tuple>

namespace {

/// Files name people by address or key.
std::set<std::string> KeysOf(const std::vector<std::string> &people) {
  std::set<std::string> keys;
  for (const std::string &who : people) keys.insert(KeyOfPerson(who));
  return keys;
}

/// What was said of them before gives way to what is known now.
void DropOutdated(TUnsettledPeople &unsettled, const TUnsubscribed &people, const std::string &message) {
  // A certain answer clears early and doubtful claims, whatever their message or list; a doubtful
  // one clears only the early claim by the same message. Certain and dismissed entries stay, so an
  // earlier dismissal isn't forgotten.
  const std::set<std::string> certain = KeysOf(people.Certain), doubtful = KeysOf(people.Doubtful);
  std::erase_if(unsettled, [&](const TUnsettledPerson &person) {
    if (person.Claim != TClaim::Early && person.Claim != TClaim::Doubtful) return false;
    const std::string key = KeyOfPerson(person.Who);
    return certain.contains(key) ||
           (person.Claim == TClaim::Early && person.Message == message && doubtful.contains(key));
  });
}

/// Who is blocked already, whatever the message by which it was said.
std::set<std::string> BlockedKeys(const TUnsettledPeople &unsettled, const std::string &path) {
  // Two sources count: certain people who still wait beside this list, and the entries of the list
  // itself.
  std::set<std::string> keys;
  for (const TUnsettledPerson &person : unsettled)
    if (person.Claim == TClaim::Certain && person.List == FileNameOf(path)) keys.insert(KeyOfPerson(person.Who));
  TDataList list;
  LoadList(list, path);
  // A list without a column of addresses contributes nobody.
  const int column = LookUpColumn(list, ListKind::Emails);
  for (const TRow row : list.Rows())
    if (column >= 0) keys.insert(KeyOfPerson(std::string(row.GetField(column))));
  return keys;
}

/// Into each of these lists, unless it stands there already. Who was asked about isn't doubtful any more.
void AddUnsettled(TUnsettledPeople &unsettled, const std::vector<std::string> &people, TClaim claim,
                  const std::vector<std::string> &paths, const std::string &message) {
  // Person, list and message together make an entry. For doubtful people the dismissed ones count
  // as known, too, so nobody is asked about again for the same message.
  std::set<std::tuple<std::string, std::string, std::string>> known;
  for (const TUnsettledPerson &person : unsettled)
    if (person.Claim == claim || (person.Claim == TClaim::Dismissed && claim == TClaim::Doubtful))
      known.emplace(KeyOfPerson(person.Who), person.List, person.Message);
  if (people.empty()) return;
  for (const std::string &path : paths) {
    // Only doubt gives way to an existing block, as there is nothing left to ask then.
    const std::set<std::string> blocked =
        claim == TClaim::Doubtful ? BlockedKeys(unsettled, path) : std::set<std::string>();
    // The emplace tests and notes in one step, so whoever is named twice in `people` still gets
    // one entry for each list.
    for (const std::string &who : people)
      if (!blocked.contains(KeyOfPerson(who)) && known.emplace(KeyOfPerson(who), FileNameOf(path), message).second)
        unsettled.push_back({.Who = who, .List = FileNameOf(path), .Claim = claim, .Message = message});
  }
}

} // namespace

// Returns people, not entries: with A missing in both lists and B only in the second, the result
// is 2. Doubtful and early people aren't counted.
int PutIntoBlacklists(const TUnsubscribeRules &rules, const TMergePlaces &places, const TUnsubscribed &people,
                      const std::string &message) {
  if (people.IsEmpty()) return 0;
  std::vector<std::string> addresses, keys;
  // An address can go into a list at once; a bare key becomes an unsettled entry instead.
  for (const std::string &who : people.Certain) (IsKeyOfPerson(who) ? keys : addresses).push_back(who);
  const std::vector<std::string> paths = ListsForNo(places.Blacklists, rules.Blacklists);
  const TUnsettledPeople before = LoadUnsettled(places.Blacklists);
  std::set<std::string> added;
  for (const std::string &path : paths) {
    if (people.Certain.empty()) break;
    std::set<std::string> missing = KeysOf(people.Certain);
    // Has to happen before AddToBlacklist, or the new addresses would look blocked already and go
    // uncounted.
    for (const std::string &key : BlockedKeys(before, path)) missing.erase(key);
    added.merge(missing);
    AddToBlacklist(path, addresses);
  }
  // The order matters: the certain keys come in before the doubtful people, so that BlockedKeys
  // finds them there. Certain entries are noted without a message, so a second message adds no
  // further one for the same list.
  ChangeUnsettled(places.Blacklists, [&](TUnsettledPeople &unsettled) {
    DropOutdated(unsettled, people, message);
    AddUnsettled(unsettled, keys, TClaim::Certain, paths, "");
    AddUnsettled(unsettled, people.Doubtful, TClaim::Doubtful, paths, message);
    AddUnsettled(unsettled, people.Early, TClaim::Early, paths, message);
  });
  // Comes after the change, so that the entries just made are included.
  if (!places.ApplicationData.empty()) NameUnsettled(places.Blacklists, AddressesOfWorkstation(places.ApplicationData));
  return static_cast<int>(added.size());
}

// When somebody was taken off several lists, the latest moment counts for all of them.
TFreedPeople::TFreedPeople(const std::string &blacklistsFolder, const TUnsubscribeRules &rules) {
  for (const std::string &path : ListsForNo(blacklistsFolder, rules.Blacklists)) {
    const TRemovals removals(path);
    for (const auto &[entry, moment] : removals.Moments()) {
      int64_t &latest = moments_[KeyOfPerson(entry)];
      latest = std::max(latest, moment);
    }
  }
}

void TFreedPeople::DropEarlier(std::string_view who, std::vector<TClick> &clicks) const {
  if (moments_.empty()) return;
  const auto freed = moments_.find(KeyOfPerson(who));
  if (freed == moments_.end()) return;
  // Clicks are known to the minute only, so one is dropped when its whole minute was over by the
  // removal. With a removal at second 600, minute 9 ends at 600 and goes; minute 10 ends at 660
  // and stays. The 64 bits keep the product from overflowing.
  std::erase_if(clicks, [&](const TClick &click) { return (click.Minute + int64_t{1}) * 60 <= freed->second; });
}

// None and an empty name are ignored, so callers can pass on each verdict as it is.
void TUnsubscribed::Add(const std::string &who, Unsubscription said) {
  if (said == Unsubscription::None || who.empty()) return;
  (said == Unsubscription::Certain ? Certain : said == Unsubscription::Early ? Early : Doubtful).push_back(who);
}

TUnsubscribeClicks UnsubscribeClicksOf(const std::string &campaignFolder, const std::vector<TTrackedLink> &links) {
  std::vector<int32_t> unsubscribing, others, former;
  // Negative ids are left out. An unsubscribing link counts as one even when it isn't tracked;
  // other untracked links are former ones.
  for (const TTrackedLink &link : links) {
    if (link.LinkId < 0) continue;
    (link.Unsubscribe ? unsubscribing : link.Tracked ? others : former).push_back(link.LinkId);
  }
  // With the greatest possible `now` clicks count as old enough, so Judge doesn't answer Early
  // here.
  return {std::move(unsubscribing), std::move(others), UnsubscribeRulesOf(campaignFolder).ByClick,
          std::numeric_limits<int32_t>::max(), std::move(former)};
}

void TakeStrangers(std::span<const std::string_view> lines, const TUnsubscribeClicks &unsubscribing,
                   const TFreedPeople &freed, TUnsubscribed &people) {
  // Two looks are needed, because other clicks of a person may stand before the unsubscribing one.
  // The first finds who has clicked such a link, the second gathers all clicks of these people,
  // which Judge needs for its comparison.
  std::map<TRecipientKey, std::pair<std::string, std::vector<TClick>>> clicks; // of who has clicked such a link
  for (const bool isFirstLook : {true, false})
    for (const std::string_view line : lines) {
      const std::optional<THit> hit = ReadDeliveredHit(line);
      if (!hit || !hit->IsClick()) continue;
      if (isFirstLook && unsubscribing.Unsubscribes(hit->Link)) clicks[hit->Recipient].first = hit->Key;
      if (isFirstLook) continue;
      if (const auto person = clicks.find(hit->Recipient); person != clicks.end())
        person->second.second.push_back({hit->Minute, hit->Link});
    }
  for (auto &[recipient, person] : clicks) {
    // Has to come before the next two lines, so that the key is looked up and stored in the same
    // spelling.
    std::ranges::replace(person.first, ' ', '+');
    freed.DropEarlier(person.first, person.second);
    people.Add(person.first, unsubscribing.Judge(person.second));
  }
}

TUnsubscribeRules UnsubscribeRulesOf(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  TUnsubscribeRules rules;
  for (const auto &[number, stored] : settings.Values("Blacklists"))
    rules.Blacklists.push_back(DecodeStored(stored, CodePageOfFiles(campaignFolder)));
  // On pages of the service people confirm it.
  rules.ByClick = settings.ReadInteger("Tracking", "USBKind", 0) == static_cast<int>(UnsubscribeKind::Own);
  return rules;
}

std::vector<TRecipientKey> UnconfirmedPeople(const std::vector<std::string> &letter,
                                             const std::string &blacklistsFolder) {
  // Who has claims in several lists appears once for each entry; keys that can't be read are left
  // out.
  std::vector<TRecipientKey> people;
  for (const TUnsettledPerson &person : LoadUnsettled(blacklistsFolder))
    if (std::ranges::find(letter, person.Message) != letter.end() &&
        (person.Claim == TClaim::Doubtful || person.Claim == TClaim::Dismissed))
      if (const auto key = TRecipientKey::From(KeyOfPerson(person.Who))) people.push_back(*key);
  std::ranges::sort(people);
  return people;
}

// Doubtful and early claims are tied to the message id that the campaign's preferences hold now.
int PutIntoBlacklists(const std::string &campaignFolder, const TMergePlaces &places, const TUnsubscribed &people) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  return PutIntoBlacklists(UnsubscribeRulesOf(campaignFolder), places, people,
                           settings.ReadString("Tracking", "IDCMP"));
}

// When no line unsubscribes anybody, `people` stays empty and the result is 0, with no list
// touched.
int MergeUnsubscriptions(const TUnsubscribeRules &rules, const TMergePlaces &places, std::string_view delivered,
                         const TFormerMessage &message, int32_t now) {
  const TUnsubscribeClicks unsubscribing(message.Unsubscribing, message.OtherLinks, rules.ByClick, now,
                                         message.Corrected);
  std::vector<std::string_view> lines;
  while (!delivered.empty()) lines.push_back(TakeLine(delivered));
  TUnsubscribed people;
  TakeStrangers(lines, unsubscribing, TFreedPeople(places.Blacklists, rules), people);
  return PutIntoBlacklists(rules, places, people, message.Id);
}

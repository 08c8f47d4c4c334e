#include "reports/Unsubscribed.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/StoredText.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/MessageSnapshot.h"
#include "reports/Hits.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>

namespace {

/// The campaign's lists of addresses as far as they are there. An unsubscription is never without one.
std::vector<std::string> PathsOf(const TUnsubscribeRules &rules, const std::string &blacklistsFolder) {
  std::vector<std::string> paths;
  for (const std::string &name : rules.Blacklists)
    if (IsBlacklistName(name) && KindOfList(name) == ListKind::Emails && FileExists(blacklistsFolder + name))
      paths.push_back(blacklistsFolder + name);
  if (paths.empty()) paths.push_back(blacklistsFolder + ListName::DefaultEmails);
  return paths;
}

void PutIntoBlacklists(const TUnsubscribeRules &rules, const TMergePlaces &places, const TUnsubscribed &people) {
  if (people.IsEmpty()) return;
  std::vector<std::string> addresses, keys;
  for (const std::string &who : people.Certain) (IsKeyOfPerson(who) ? keys : addresses).push_back(who);
  const std::vector<std::string> paths = PathsOf(rules, places.Blacklists);
  for (const std::string &path : paths) AddToBlacklist(path, addresses);
  ChangeUnsettled(places.Blacklists, [&](TUnsettledPeople &unsettled) {
    const auto add = [&](const std::vector<std::string> &who, bool isDoubtful) {
      for (const std::string &person : who)
        for (const std::string &path : paths)
          if (const TUnsettledPerson one{person, FileNameOf(path), isDoubtful};
              std::ranges::find(unsettled, one) == unsettled.end())
            unsettled.push_back(one);
    };
    add(keys, false);
    add(people.Doubtful, true);
  });
  if (!places.ApplicationData.empty()) NameUnsettled(places.Blacklists, AddressesOfWorkstation(places.ApplicationData));
}

} // namespace

void TUnsubscribed::Add(const std::string &who, Unsubscription said) {
  if (said != Unsubscription::None && !who.empty())
    (said == Unsubscription::Certain ? Certain : Doubtful).push_back(who);
}

TUnsubscribeClicks UnsubscribeClicksOf(const std::string &campaignFolder, const std::vector<TTrackedLink> &links) {
  std::vector<int32_t> unsubscribing, others, former;
  for (const TTrackedLink &link : links) {
    if (link.LinkId < 0) continue;
    (link.Unsubscribe ? unsubscribing : link.Tracked ? others : former).push_back(link.LinkId);
  }
  return {std::move(unsubscribing), std::move(others), UnsubscribeRulesOf(campaignFolder).ByClick, std::move(former)};
}

void TakeStrangers(std::span<const std::string_view> lines, const TUnsubscribeClicks &unsubscribing,
                   TUnsubscribed &people) {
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
    std::ranges::replace(person.first, ' ', '+');
    people.Add(person.first, unsubscribing.Judge(person.second));
  }
}

TUnsubscribeRules UnsubscribeRulesOf(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  TUnsubscribeRules rules;
  for (const auto &[number, stored] : settings.Values("Blacklists"))
    rules.Blacklists.push_back(DecodeStored(stored, Utf8CodePage));
  // On pages of the service people confirm it.
  rules.ByClick = settings.ReadInteger("Tracking", "USBKind", 0) == static_cast<int>(UnsubscribeKind::Own);
  return rules;
}

std::vector<TRecipientKey> BlockedPeople(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  std::vector<TRecipientKey> people;
  const auto add = [&](const std::string &key) {
    if (const auto known = TRecipientKey::From(key)) people.push_back(*known);
  };
  for (const std::string &path : PathsOf(UnsubscribeRulesOf(campaignFolder), blacklistsFolder)) {
    TDataList list;
    LoadList(list, path);
    const int column = LookUpColumn(list, ListKind::Emails);
    if (column < 0) continue;
    for (const TRow row : list.Rows()) add(lowercaseStringToMd5(TrimView(row.GetField(column))));
  }
  for (const TUnsettledPerson &person : LoadUnsettled(blacklistsFolder))
    if (!person.IsDoubtful) add(IsKeyOfPerson(person.Who) ? person.Who : lowercaseStringToMd5(person.Who));
  std::ranges::sort(people);
  return people;
}

void PutIntoBlacklists(const std::string &campaignFolder, const TMergePlaces &places, const TUnsubscribed &people) {
  PutIntoBlacklists(UnsubscribeRulesOf(campaignFolder), places, people);
}

int MergeUnsubscriptions(const TUnsubscribeRules &rules, const TMergePlaces &places, std::string_view delivered,
                         const TFormerMessage &message) {
  const TUnsubscribeClicks unsubscribing(message.Unsubscribing, message.OtherLinks, rules.ByClick);
  std::vector<std::string_view> lines;
  while (!delivered.empty()) lines.push_back(TakeLine(delivered));
  TUnsubscribed people;
  TakeStrangers(lines, unsubscribing, people);
  PutIntoBlacklists(rules, places, people);
  return static_cast<int>(people.Certain.size());
}

#include "sending/AlikePeople.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "sending/RecipientWalk.h"
#include "sending/SentFlags.h"
#include "session/Session.h"
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

namespace {

using TKeys = std::set<std::pair<std::string, std::string>>;

/// The keys of both addresses, either way: other questions are about these people.
TKeys KnownPairs(const std::string &blacklistsFolder) {
  TKeys known;
  for (const TMovedPeople &moved : {MovedPeople(blacklistsFolder), PeopleAtBoth(blacklistsFolder)})
    for (const auto &[former, address] : moved) {
      known.emplace(former, KeyOfPerson(address));
      known.emplace(KeyOfPerson(address), former);
    }
  return known;
}

/// Of these other addresses, the keys of those at which the message is.
std::unordered_map<uint64_t, std::string> ReachedAt(const TSession &session, const std::vector<TAlikePerson> &alike) {
  std::unordered_map<uint64_t, std::string> reached;
  for (const TAlikePerson &person : alike) reached[person.Other];
  const auto find = [&](const auto &keys) {
    for (const std::string &key : keys)
      if (const auto other = reached.find(SeenAddress(key)); other != reached.end()) other->second = key;
  };
  find(session.Campaign.Reached.Received());
  find(WhoHasItElsewhere(session));
  std::erase_if(reached, [](const auto &other) { return other.second.empty(); });
  return reached;
}

} // namespace

std::vector<TNamesake> AlikeWithMessage(const TSession &session, std::vector<TAlikePerson> alike,
                                        const TRowlists *lists) {
  if (session.Campaign.Preferences.AutoUpdate.empty())
    std::erase_if(alike, [](const TAlikePerson &person) { return person.IsRenumbered; });
  if (alike.empty()) return {};
  const std::unordered_map<uint64_t, std::string> reached = ReachedAt(session, alike);
  if (reached.empty()) return {};
  const TCampaign &campaign = session.Campaign;
  const TKeys known = KnownPairs(session.Folders.Blacklists);
  std::map<std::string, std::string> people; // keys of the other addresses, by those in the list
  for (const auto &[address, other, isRenumbered] : alike)
    if (const auto at = reached.find(other);
        at != reached.end() && !known.contains({at->second, KeyOfPerson(address)}) &&
        !campaign.Reached.Has(KeyOfAddress(address, campaign.Recipients)) && MayBeWrittenTo(address, lists))
      people.emplace(address, at->second);
  std::vector<std::string> keys;
  for (const auto &[address, key] : people) keys.push_back(key);
  std::map<std::string, std::string> formers; // addresses, where the list has them, by their keys
  for (const std::string &former : AddressesOf(campaign.Recipients, keys))
    formers[KeyOfAddress(former, campaign.Recipients)] = former;
  std::vector<TNamesake> namesakes;
  for (const auto &[address, key] : people) namesakes.push_back({key, formers[key], address});
  return namesakes;
}

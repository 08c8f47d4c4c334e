// Who has unsubscribed by links of a campaign, and the way from its results into its blacklists.
#pragma once
#include "campaign/FormerMessages.h"
#include "message/TrackedLinks.h"
#include "message/UnsubscribeClicks.h"
#include "reports/Hits.h"
#include "reports/ResultsMerge.h"
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Addresses, or keys of people who aren't in the list.
struct TUnsubscribed {
  std::vector<std::string> Certain, Doubtful, Early;
  void Add(const std::string &who, Unsubscription said);
  bool IsEmpty() const { return Certain.empty() && Doubtful.empty() && Early.empty(); }
};

/// What a campaign does with who unsubscribes.
struct TUnsubscribeRules {
  std::vector<std::string> Blacklists; // names
  bool ByClick = true;                 // nobody is asked to confirm it
};
TUnsubscribeRules UnsubscribeRulesOf(const std::string &campaignFolder);

/// For the campaign's present message.
TUnsubscribeClicks UnsubscribeClicksOf(const std::string &campaignFolder, const std::vector<TTrackedLink> &links);

/// For whom a program seems to have clicked in the message, as far as nobody has said otherwise; in the order of their keys.
/// Throws EFileError.
std::vector<TRecipientKey> UnconfirmedPeople(const std::vector<std::string> &letter,
                                             const std::string &blacklistsFolder);

/// Whom somebody has taken off a blacklist of the campaign: what they clicked before that doesn't put them back.
class TFreedPeople {
public:
  TFreedPeople(const std::string &blacklistsFolder, const TUnsubscribeRules &rules);
  /// `who`: address or key.
  void DropEarlier(std::string_view who, std::vector<TClick> &clicks) const;

private:
  std::map<std::string, int64_t> moments_; // in seconds since 1970, by key
};

/// Of these delivered lines only unsubscriptions count.
void TakeStrangers(std::span<const std::string_view> lines, const TUnsubscribeClicks &unsubscribing,
                   const TFreedPeople &freed, TUnsubscribed &people);

/// What people have said by the links of a message: nothing else of its hits counts. Returns as PutIntoBlacklists does.
/// `now` as in TUnsubscribeClicks. Throws ETovarelle; it can be done again.
int MergeUnsubscriptions(const TUnsubscribeRules &rules, const TMergePlaces &places, std::string_view delivered,
                         const TFormerMessage &message, int32_t now = std::numeric_limits<int32_t>::max());

/// Into each of the campaign's blacklists of addresses; what can't go there yet waits beside them (see
/// deliverability/lists/UnsettledPeople.h). Returns how many weren't blocked before. Throws ETovarelle; it can be done again.
int PutIntoBlacklists(const std::string &campaignFolder, const TMergePlaces &places, const TUnsubscribed &people);
/// The same by the rules of a campaign that may be elsewhere. `message`: by which they have said so.
int PutIntoBlacklists(const TUnsubscribeRules &rules, const TMergePlaces &places, const TUnsubscribed &people,
                      const std::string &message);

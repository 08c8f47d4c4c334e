/*
 * Finds people whom the records of one or several campaigns show as reached twice by one message,
 * and tells the person at the computer. FindReachedTwice works on folders alone and hands back
 * `known` while nothing has grown. TellReachedTwice needs the open campaign: it turns the keys
 * into addresses, adds them to the history and keeps in the settings how many were named last.
 */
#include "sending/ReachedTwice.h"
#include "base/Paths.h"
#include "campaign/Record.h"
#include "campaign/RecordFile.h"
#include "campaign/SaveSending.h"
#include "sending/SessionHistory.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include <algorithm>
#include <set>

TReachedTwice FindReachedTwice(const std::vector<std::string> &campaignsFolders, const std::string &campaign,
                               const TReachedTwice &known) {
  const TRecordPlaces places = RecordPlacesOf(campaignsFolders.at(0) + "-/", campaign);
  if (TSendRecord::IsInUse(places)) return known; // at the end of that send
  const std::set<std::vector<std::string>> messages = MessagesSentIn(places.Shared);
  TReachedTwice found{.Campaign = campaign};
  std::vector<std::string> wordings;
  // One message can have several digests; the search for records takes them all in one list.
  for (const std::vector<std::string> &message : messages)
    wordings.insert(wordings.end(), message.begin(), message.end());
  if (!wordings.empty()) found.Records = RecordsWithMessage(campaignsFolders, wordings);
  // The campaign's own record has to be among them even when no message was found, since Size is
  // to cover it too.
  if (std::ranges::find(found.Records, places.Shared) == found.Records.end()) found.Records.push_back(places.Shared);
  std::set<std::string> computers;
  for (const std::string &record : found.Records) {
    found.Size += SizeOfRecord({record, ""});
    computers.merge(ComputersOf(record));
  }
  // Adding up sizes spares reading all the records when none of them has changed.
  if (found.Campaign == known.Campaign && found.Size == known.Size) return known;
  std::set<std::string> people;
  const auto add = [&](const TRecord &record) {
    for (std::string &key : record.ReachedTwice()) people.insert(std::move(key));
  };
  TRecord own(places);
  own.Read(TRecord::Sender::This);
  add(own);
  if (found.Records.size() > 1 && computers.size() > 1) // one computer sends a message by one campaign at a time
    for (const std::vector<std::string> &message : messages) {
      // Each message is read by itself: who got two different ones from two campaigns hasn't got
      // one twice.
      TRecord all(campaignsFolders, message);
      all.Read(TRecord::Sender::This);
      add(all);
    }
  found.People.assign(people.begin(), people.end());
  return found;
}

bool TellReachedTwice(TSession &session, const TReachedTwice &found) {
  constexpr const char *counts = "ReachedTwice"; // by campaigns: how many were named last
  TCampaign &campaign = session.Campaign;
  // Another campaign may have been opened since the search began.
  if (!campaign.Record || campaign.Id != found.Campaign) return false;
  const std::vector<std::string> people = AddressesOf(campaign.Recipients, found.People);
  const auto count = static_cast<int>(people.size());
  const int64_t told = session.Settings.ReadInteger(counts, campaign.Id);
  if (count == told) return false;
  // Campaigns that share a message share its people: if one of them has already named 3, the same
  // 3 aren't told again here, though they still go into this history.
  const bool isTold = std::ranges::any_of(found.Records, [&](const std::string &record) {
    return session.Settings.ReadInteger(counts, LastFolder(record)) >= count;
  });
  const bool isNew = count > told && WriteReachedTwice(campaign.History, people);
  if (isNew) SaveSending(campaign, session.Ask);
  if (!isTold) session.Ask.Tell(LocFormat("qsReachedTwice", count, campaign.Name(), NamesOf(people)));
  // A smaller number is noted as well: after 5 and then 3, a later 4 is news again.
  session.Settings.Write(counts, campaign.Id, count);
  return isNew;
}

#include "sending/ReachedTwice.h"
#include "campaign/SaveSending.h"
#include "sending/SessionHistory.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include <string>
#include <vector>

bool TellReachedTwice(TSession &session) {
  constexpr const char *counts = "ReachedTwice"; // by campaigns: how many were named last
  TCampaign &campaign = session.Campaign;
  if (!campaign.Record) return false;
  const std::vector<std::string> people = AddressesOf(campaign.Recipients, campaign.Record->ReachedTwice());
  const auto count = static_cast<int>(people.size());
  const int64_t told = session.Settings.ReadInteger(counts, campaign.Id);
  if (count == told) return false;
  const bool isNew = count > told && WriteReachedTwice(campaign.History, people);
  if (isNew) SaveSending(campaign, session.Ask);
  if (count > told) session.Ask.Tell(LocFormat("qsReachedTwice", count, campaign.Name(), NamesOf(people)));
  session.Settings.Write(counts, campaign.Id, count);
  return isNew;
}

#include "sending/DoubtfulPeople.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "sending/SessionHistory.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <algorithm>
#include <vector>

bool AskWhetherToRepeat(TAsk &ask, std::span<const std::string> people) {
  constexpr size_t shown = 10; // the question stays in sight
  std::string names;
  for (const std::string &address : people.first(std::min(shown, people.size()))) names += "|\t" + address;
  if (people.size() > shown) names += "|\t...";
  const TActQuestion question{.text = LocFormat("qsDoubtfulPeople", static_cast<int>(people.size()), names),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsKeepReachedNo"},
                              .leave = "qsKeepReachedYes",
                              .destroys = true}; // somebody may get it twice
  return AskAct(ask, question).has_value();
}

std::vector<std::string> AskAboutDoubtful(TAsk &ask, TCampaignDocument &campaign) {
  if (!campaign.Record) return {};
  std::vector<std::string> people =
      AddressesOf(campaign.Recipients, campaign.Record->Doubtful(TRecord::Doubt::Nobodys));
  if (people.empty()) return {};
  const bool areReached = !AskWhetherToRepeat(ask, people);
  campaign.Record->Decide(areReached);
  campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
  return areReached ? people : std::vector<std::string>();
}

void TakeInterruptedSession(TAsk &ask, TCampaign &campaign) {
  if (!campaign.Record || !campaign.Record->Read()) return;
  if (WriteInterruptedSession(campaign, AskAboutDoubtful(ask, campaign))) campaign.SetDirty(true);
}

#include "sending/DoubtfulPeople.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReceivedJournal.h"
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

void AskAboutDoubtful(TAsk &ask, const std::string &campaignFolder) {
  TReceivedJournal::Settle(campaignFolder);
  const std::vector<std::string> people = TReceivedJournal::Doubtful(campaignFolder);
  if (!people.empty() && AskWhetherToRepeat(ask, people)) TReceivedJournal::FreeDoubtful(campaignFolder);
}

void TakeInterruptedSession(TAsk &ask, TCampaign &campaign) {
  const std::string path = campaign.Folder + CampaignFile::Received;
  const bool isKnown = !FileExists(path) || campaign.Reached.MergedBytes() == FileSize(path);
  if (isKnown || TReceivedJournal::IsInUse(campaign.Folder)) return;
  AskAboutDoubtful(ask, campaign.Folder);
  if (WriteInterruptedSession(campaign)) campaign.SetDirty(true);
}

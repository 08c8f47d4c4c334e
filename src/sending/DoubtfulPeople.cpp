#include "sending/DoubtfulPeople.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "sending/SessionHistory.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <algorithm>
#include <vector>

bool AskWhetherToRepeat(TAsk &ask, std::span<const std::string> people) {
  constexpr size_t shown = 10; // the question stays in sight
  std::string names;
  for (const std::string &address : people.first(std::min(shown, people.size()))) names += "|\t" + address;
  if (people.size() > shown) names += "|\t...";
  const TQuestion question{.text = LocFormat("qsDoubtfulPeople", static_cast<int>(people.size()), names),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .buttonCaptions = "YesBut=qsKeepReachedNo\r\nNoBut=qsKeepReachedYes",
                           .defaultButton = Modal::No,
                           .destroys = true}; // somebody may get it twice
  return ask.Ask(question).button == Modal::Yes;
}

void AskAboutDoubtful(TAsk &ask, TCampaignDocument &campaign) {
  if (!campaign.Record) return;
  const std::vector<std::string> people =
      AddressesOf(campaign.Recipients, campaign.Record->Doubtful(TRecord::Doubt::Nobodys));
  if (people.empty()) return;
  campaign.Record->Decide(!AskWhetherToRepeat(ask, people));
  campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
}

void TakeInterruptedSession(TAsk &ask, TCampaign &campaign) {
  if (!campaign.Record || !campaign.Record->Read()) return;
  AskAboutDoubtful(ask, campaign);
  if (WriteInterruptedSession(campaign)) campaign.SetDirty(true);
}

#include "campaign/AnotherMessage.h"
#include "campaign/Campaign.h"
#include "shared/Acts.h"
#include "shared/Loc.h"

std::optional<OldResults> AskAboutResults(const TCampaign &campaign, TAsk &ask) {
  if (!campaign.HasResults()) return OldResults::Delete;
  const TAct act = AskAct(ask, {.text = Loc("qsImportForgetsTracking"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsDeleteResults", "qsKeepResults"},
                                .enterLeaves = true});
  if (!act) return std::nullopt;
  return act == "qsDeleteResults" ? OldResults::Delete : OldResults::Keep;
}

void BeginAnotherMessage(TCampaign &campaign, OldResults results) {
  if (results == OldResults::Delete) return campaign.ClearHtml();
  campaign.Content.SetSource("");
  campaign.Content.Change([](TMessageRecords &message) { message.Links.EndUnsubscribing(); });
}

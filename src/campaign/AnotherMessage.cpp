/*
 * Settles what becomes of old results before the message is cleared: the answer of AskAboutResults
 * is what the caller hands to BeginAnotherMessage, unless there is none.
 */
#include "campaign/AnotherMessage.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "shared/Acts.h"
#include "shared/Loc.h"

bool HasResultsOfPeople(const TCampaign &campaign) {
  const std::string folder = campaign.ResultsFolder();
  // HasResults is true as soon as there is a tracking id, so somebody must also have been reached
  // or a results file exist.
  return campaign.HasResults() &&
         (campaign.ReachedCount() > 0 || (!folder.empty() && FileExists(folder + CampaignFile::TrackingResults)));
}

std::optional<OldResults> AskAboutResults(const TCampaign &campaign, TAsk &ask) {
  if (!HasResultsOfPeople(campaign)) return OldResults::Delete;
  const TAct act = AskAct(ask, {.text = Loc("qsImportForgetsTracking"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsDeleteResults", "qsKeepResults"},
                                .enterLeaves = true});
  if (!act) return std::nullopt;
  return act == "qsDeleteResults" ? OldResults::Delete : OldResults::Keep;
}

void BeginAnotherMessage(TCampaign &campaign, OldResults results) {
  if (results == OldResults::Delete) return campaign.ClearHtml();
  // No new letter begins here: the source goes, but the links aren't cleared as ClearHtml would
  // do.
  campaign.Content.SetSource("");
  campaign.Content.Change([](TMessageRecords &message) { message.Links.EndUnsubscribing(); });
}

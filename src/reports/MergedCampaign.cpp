#include "reports/MergedCampaign.h"
#include "base/Errors.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"

namespace {

void TakeCounts(TCampaign &campaign) {
  TMessageContent stored;
  stored.Load("", TIni::FromFile(campaign.Folder + CampaignFile::Included), campaign.Preferences.Version);
  campaign.Content.Change([&](TMessageRecords &message) {
    for (const TTrackedLink &link : stored.Links.Items()) message.Links.SetHits(link.LinkId, link.Hits);
  });
}

} // namespace

void TakeMergedResults(TCampaign &campaign, TRecipients &recipients) {
  const bool wasDirty = campaign.IsDirty();
  bool changed = false;
  try {
    TakeCounts(campaign);
    changed = campaign.LoadRecipients();
    changed |= PrepareRecipients(campaign);
  } catch (const ETovarelle &) {
    campaign.Open(TCampaignDocument(), false);
    throw;
  }
  campaign.SetDirty(wasDirty || changed);
  emit recipients.DestFileChanged();
}

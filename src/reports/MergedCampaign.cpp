/*
 * Brings an open campaign up to date with its files after a merge. The counts of the links go into
 * the campaign first, so the copy made next carries them too. That copy reads and prepares the
 * list; then either it replaces the campaign whole, or only its recipients, reached people and
 * references are handed back.
 */
#include "reports/MergedCampaign.h"
#include "base/Errors.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"

namespace {

constexpr int LongList = 50'000; // shorter ones take a moment only

void TakeCounts(TCampaign &campaign) {
  TMessageContent stored;
  stored.Load("", TIni::FromFile(campaign.Folder + CampaignFile::Included), campaign.Preferences.Version);
  campaign.Content.Change([&](TMessageRecords &message) {
    for (const TTrackedLink &link : stored.Links.Items()) message.Links.SetHits(link.LinkId, link.Hits);
  });
}

/// Windows show the list of the campaign meanwhile, so another one is read.
bool ReadList(TCampaignDocument &document, TAsk &ask) {
  bool changed = false;
  const auto read = [&](TProgress *progress) {
    changed = document.LoadRecipients();
    // With `||` the preparation would be skipped whenever loading had already changed something.
    changed |= PrepareRecipients(document, progress);
  };
  // This counts the list as copied, before it is read again; exactly 50,000 rows already get the
  // window.
  if (document.Recipients.GetCount() < LongList) read(nullptr);
  else ask.RunWithProgress(Loc("qsReadingResults"), false, [&](TProgress &progress) { read(&progress); });
  return changed;
}

} // namespace

void TakeMergedResults(TCampaign &campaign, TRecipients &recipients, TAsk &ask) {
  // Asked before the counts change the content, and put back at the end.
  const bool wasDirty = campaign.IsDirty();
  try {
    TakeCounts(campaign);
    TCampaignDocument document = campaign.Copy();
    if (ReadList(document, ask)) return campaign.Open(std::move(document), true); // its texts may have changed, too
    campaign.Recipients = document.Recipients;
    campaign.Reached = document.Reached;
    campaign.References = document.References;
  } catch (const ETovarelle &) {
    campaign.Open(TCampaignDocument(), false);
    throw;
  }
  campaign.SetDirty(wasDirty);
  emit recipients.DestFileChanged();
}

#include "sending/SentFlags.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "shared/Loc.h"
#include <filesystem>

std::string QuestionBeforeClear(const TCampaign &campaign) {
  const int sent = campaign.Recipients.GetFieldByContent(ContentKind::Sent);
  int people = 0; // but for those who have bounced or complained: they get nothing more anyway
  for (const TRow row : campaign.Recipients.Rows()) people += ReadSentState(row.GetField(sent)) == SentState::Sent;
  return LocFormat("qsConfirmRAZSecurity", people);
}

void EmailsDbClear(TCampaign &campaign) {
  // A session of before that is stopped later frees nobody: a new send may have reached them meanwhile.
  std::error_code ignored;
  if (campaign.IsOpen()) std::filesystem::remove_all(campaign.Folder + CampaignFolder::Sessions, ignored);
  campaign.ChangePreferences([](TCampaignPreferences &settings) {
    ForgetFirstSending(settings);
    settings.Tracking.ReachedBefore = 0;
  });
  campaign.Reached.RazSent(campaign.Recipients, false);
  campaign.SetDirty(true);
}

void TrackingAndEmailsDBClear(TCampaign &campaign, bool deleteFiles, bool clearSent) {
  if (deleteFiles) campaign.DeleteResults();
  TDataList &list = campaign.Recipients;
  std::vector<int> columns;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (list.Fields()[column].InContent(ResultKinds)) columns.push_back(column);
  list.BeginUpdate();
  for (const TRow row : list.Rows())
    for (const int column : columns)
      if (!row.IsEmptyField(column)) row.SetField(column, "");
  list.EndUpdate();
  campaign.Content.Change([](TMessageRecords &message) {
    for (const TTrackedLink &link : message.Links.Items()) message.Links.SetHits(link.LinkId, 0);
  });
  if (clearSent) EmailsDbClear(campaign);
}

#include "sending/SentFlags.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "sending/PlannedSend.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include <filesystem>

std::string QuestionBeforeClear(const TCampaign &campaign) {
  const int sent = campaign.Recipients.GetFieldByContent(ContentKind::Sent);
  int people = 0; // but for those who have bounced or complained: they get nothing more anyway
  for (const TRow row : campaign.Recipients.Rows()) people += ReadSentState(row.GetField(sent)) == SentState::Sent;
  return LocFormat("qsConfirmRAZSecurity", people);
}

std::vector<std::string> WhoHasThisMessage(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.Record) return {};
  std::vector<std::string> people = campaign.Record->WhoGot(DigestOfMessage(session));
  return std::ssize(people) < campaign.Reached.Count() ? people : std::vector<std::string>();
}

std::vector<std::string> WhoWouldGetItAgain(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  std::vector<std::string> people;
  if (!campaign.Record || campaign.Reached.Count() > 0 || SizeOfRecord(campaign.RecordPlaces()) == 0) return people;
  TRecord record(campaign.RecordPlaces());
  record.Follow({DigestOfMessage(session)});
  record.Read();
  record.EachOfLetter([&](std::string_view key) { people.emplace_back(key); });
  return people;
}

void EmailsDbClear(TCampaign &campaign, std::span<const std::string> except) {
  // A session of before that is stopped later frees nobody: a new send may have reached them meanwhile.
  std::error_code ignored;
  if (campaign.IsOpen()) std::filesystem::remove_all(campaign.Folder + CampaignFolder::Sessions, ignored);
  const bool isFollowed = campaign.HasResults();
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    if (!isFollowed) ForgetFirstSending(settings); // the results are counted from there
    settings.Tracking.ReachedBefore = 0;
  });
  campaign.Reached.RazSent(campaign.Recipients, false, except);
  campaign.SetDirty(true);
}

void TrackingAndEmailsDBClear(TCampaign &campaign, std::span<const std::string> except) {
  campaign.BeginLetter();
  EmailsDbClear(campaign, except);
}

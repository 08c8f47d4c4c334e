#include "campaign/SaveSending.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/SaveIt.h"
#include <algorithm>
#include <array>

namespace {

/// The keys that TSeenFiles::SendingIn reads, and how the service knows the campaign. The others are as somebody has saved
/// them.
std::string SettingsWithSending(const TCampaignDocument &campaign) {
  const TCampaignPreferences &settings = campaign.Preferences;
  TIni ini = TIni::FromFile(campaign.Folder + CampaignFile::Preferences);
  ini.WriteInteger("History", "SendCount", settings.SendCount);
  ini.WriteInteger("History", "SessionCount", settings.SessionCount);
  ini.WriteString("Others", "StartSendCmp", settings.StartSendCmp);
  ini.WriteString("Others", "StartSendZone", settings.StartSendZone);
  ini.WriteString("Others", "SentFor", settings.SentFor);
  ini.WriteString("Others", "SentWords", settings.SentWords);
  ini.WriteString("Others", "CopiedMessage", settings.CopiedMessage); // a new text has begun with the send
  if (!settings.StatId.empty()) ini.WriteString("Others", "StatID", settings.StatId);
  ini.WriteString("Routing", "IDs", settings.Routing.Ids);
  ini.WriteString("Routing", "TestIDs", settings.Routing.TestIds);
  ini.WriteString("Routing", "LastID_Date", settings.Routing.LastIdDate);
  campaign.History.WriteDeleted(ini);
  return ini.Text();
}

/// A tool does that one file after the other, and leaves what is written meanwhile.
bool IsBeingDeleted(const std::string &folder) {
  constexpr std::array files = {CampaignFile::Id, CampaignFile::Header, CampaignFile::Html, CampaignFile::Text};
  return std::ranges::any_of(files, [&](const char *file) { return !FileExists(folder + file); }) &&
         !MissingFiles(folder).empty(); // other programs write fewer
}

} // namespace

bool SaveSending(TCampaignDocument &campaign, TAsk &ask) {
  for (;;) {
    try {
      const TFolderLock lock(campaign.Folder); // not while a person is asked
      if (IsBeingDeleted(campaign.Folder)) return false;
      const bool areSeen = !campaign.Seen.AreTouched(campaign.Folder);
      campaign.TakeOverSending();
      TFileSet files(campaign.Folder);
      files.Put(CampaignFile::Preferences, SettingsWithSending(campaign));
      files.Put(CampaignFile::History, campaign.History.ToText());
      files.Commit();
      if (areSeen) campaign.Seen = TSeenFiles::In(campaign.Folder); // nobody else has written there
      else campaign.Seen.Sending = TSeenFiles::SendingIn(campaign.Folder);
      return true;
    } catch (const EFileError &error) {
      if (!AskToWriteAgain(ask, error.Path(), error)) return false;
    }
  }
}

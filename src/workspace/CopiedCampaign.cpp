#include "workspace/CopiedCampaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FormerMessages.h"
#include "session/CampaignFolders.h"
#include "session/CampaignIds.h"
#include "shared/Ini.h"
#include <filesystem>

namespace {

bool HasIdsOf(const TCampaignFolder &campaign, const TCampaignPreferences &ids) {
  const auto isSame = [](const std::string &id, const std::string &other) { return !id.empty() && id == other; };
  return isSame(ids.Tracking.Id, campaign.TrackingId) || isSame(ids.CampaignId, campaign.CampaignId);
}

} // namespace

std::string OriginalOf(const TCampaignDocument &document, const std::string &campaignsFolder,
                       const TCampaignIds &known) {
  const std::string &id = document.Preferences.CampaignId;
  if (id == TCampaignPreferences::SampleId) return "";
  const std::string owner = id.empty() ? "" : campaignsFolder + known.GetCampaignNameFromCampaignID(id) + "/";
  const int64_t born = owner == document.Folder ? 0 : BirthOf(document.Folder);
  if (!born) return "";
  const auto isOlder = [born](const std::string &folder) {
    const int64_t time = BirthOf(folder);
    return time && time < born;
  };
  if (!owner.empty() && ReadCampaignDateFromINI(owner + CampaignFile::Preferences) == id && isOlder(owner))
    return owner;
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) // the table doesn't know either of them
    if (const std::string other = campaignsFolder + campaign.Name + "/";
        other != document.Folder && HasIdsOf(campaign, document.Preferences) && isOlder(other))
      return other;
  return "";
}

std::string OtherWithItsIds(const std::string &folder, const std::string &campaignsFolder,
                            const std::string &excluded) {
  const TIni ini = TIni::FromFile(folder + CampaignFile::Preferences);
  TCampaignPreferences preferences;
  preferences.CampaignId = ini.ReadString("Others", "CampaignID");
  preferences.Tracking.Id = ini.ReadString("Tracking", "IDCMP");
  return CampaignWithIds(preferences, campaignsFolder, excluded);
}

std::string CampaignWithIds(const TCampaignPreferences &ids, const std::string &campaignsFolder,
                            const std::string &excluded) {
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder))
    if (const std::string other = campaignsFolder + campaign.Name + "/"; other != excluded && HasIdsOf(campaign, ids))
      return other;
  return "";
}

std::set<std::string> MessagesOfOthers(const std::string &campaignsFolder, const std::string &excluded) {
  std::set<std::string> ids;
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) {
    if (campaignsFolder + campaign.Name + "/" == excluded) continue;
    if (!campaign.TrackingId.empty()) ids.insert(campaign.TrackingId);
    for (const TFormerMessage &former : ReadFormerMessages(campaign.FormerMessages)) ids.insert(former.Id);
  }
  return ids;
}

std::string PlaceNow(const TCampaign &campaign, const std::string &campaignsFolder) {
  const std::string moved = campaign.Place()->MovedTo();
  return moved.empty() ? CampaignWithIds(campaign.Preferences, campaignsFolder, campaign.Folder) : moved;
}

void SeparateFromOriginal(TCampaignDocument &document) {
  TCampaignPreferences &preferences = document.Preferences;
  std::string letter = preferences.CampaignId; // whose results the copy has
  for (const std::string &id : preferences.Letter()) letter += ";" + id;
  preferences.ForgetTracking();
  preferences.Tracking.CopiedIds = letter;
  preferences.Tracking.FormerIds.clear();
  preferences.StatId.clear();
  preferences.Routing.Ids.clear();
  preferences.Routing.LastIdDate.clear();
  std::error_code ignored; // what stays belongs to ids that nobody asks for any more
  for (const char *left : {CampaignFile::FinishedSessions, CampaignFile::DelayedSessions, CampaignFile::OwedDeletion})
    std::filesystem::remove(document.Folder + left, ignored);
  std::filesystem::remove_all(document.Folder + CampaignFolder::Sessions, ignored);
}

#include "workspace/CopiedCampaign.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/FormerMessages.h"
#include "campaign/OpenFolder.h"
#include "campaign/Record.h"
#include "sending/SentFlags.h"
#include "session/CampaignFolders.h"
#include "session/CampaignIds.h"
#include "shared/Emails.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/OwnFiles.h"
#include "shared/Strings.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/SentFromHere.h"
#include <filesystem>
#include <map>

namespace {

bool HasIdsOf(const TCampaignFolder &campaign, const TCampaignPreferences &ids) {
  const auto isSame = [](const std::string &id, const std::string &other) { return !id.empty() && id == other; };
  return isSame(ids.Tracking.Id, campaign.TrackingId) || isSame(ids.CampaignId, campaign.CampaignId);
}

/// Two computers may have given one id to two campaigns of the same moment. Old ones have no record of their own.
bool HasRecordOf(const TCampaignDocument &campaign, const std::string &folder) {
  try {
    return !FileExists(folder + CampaignFile::Id) || RecordIdOf(folder) == campaign.Id;
  } catch (const EFileError &) {
    return false;
  }
}

std::vector<std::string> MessagesOf(const TCampaignFolder &campaign) {
  std::vector<std::string> ids;
  if (!campaign.TrackingId.empty()) ids.push_back(campaign.TrackingId);
  for (const TFormerMessage &former : ReadFormerMessages(campaign.FormerMessages)) ids.push_back(former.Id);
  return ids;
}

bool HasSentMessage(const std::string &folder, const std::string &id) {
  return HasSent(RecordPlacesOf(folder, RecordIdOf(folder)), id);
}

/// The folder that came first of those that name a message, unless only the record of a later one has sent it.
using TOwners = std::map<std::string, std::string>;
TOwners OwnersOfMessages(const std::string &campaignsFolder, const std::vector<TCampaignFolder> &campaigns) {
  TOwners owners;
  for (const TCampaignFolder &campaign : campaigns) {
    const std::string folder = campaignsFolder + campaign.Name + "/";
    for (const std::string &id : MessagesOf(campaign)) {
      const auto [owner, isFirst] = owners.emplace(id, folder);
      if (isFirst) continue;
      const bool hasSent = HasSentMessage(folder, id), isOlder = BirthOf(folder) < BirthOf(owner->second);
      if (hasSent == HasSentMessage(owner->second, id) ? isOlder : hasSent) owner->second = folder;
    }
  }
  return owners;
}

} // namespace

std::string OriginalOf(const TCampaignDocument &document, const std::string &campaignsFolder,
                       const TCampaignIds &known) {
  const std::string &id = document.Preferences.CampaignId;
  if (id == TCampaignPreferences::SampleId) return "";
  const std::string owner = id.empty() ? "" : campaignsFolder + known.GetCampaignNameFromCampaignID(id) + "/";
  const int64_t born = owner == document.Folder ? 0 : BirthOf(document.Folder);
  if (!born) return "";
  const auto isOriginal = [&](const std::string &folder) {
    const int64_t time = BirthOf(folder);
    return time && time < born && HasRecordOf(document, folder);
  };
  if (!owner.empty() && ReadCampaignDateFromINI(owner + CampaignFile::Preferences) == id && isOriginal(owner))
    return owner;
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) // the table doesn't know either of them
    if (const std::string other = campaignsFolder + campaign.Name + "/";
        other != document.Folder && HasIdsOf(campaign, document.Preferences) && isOriginal(other))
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

std::set<std::string> MessagesOfOthers(const std::string &campaignsFolder, const std::string &campaign) {
  std::set<std::string> ids;
  for (const auto &[id, owner] : OwnersOfMessages(campaignsFolder, CampaignFolders(campaignsFolder)))
    if (owner != campaign) ids.insert(id);
  return ids;
}

void ForgetMessagesOfOthers(const std::string &campaignsFolder, const std::string &ownData) {
  EnterPresentMessages(campaignsFolder, ownData);
  const std::vector<TCampaignFolder> campaigns = CampaignFolders(campaignsFolder);
  const TOwners owners = OwnersOfMessages(campaignsFolder, campaigns);
  for (const TCampaignFolder &campaign : campaigns) {
    const std::string folder = campaignsFolder + campaign.Name + "/";
    std::set<std::string> ofOthers;
    for (const std::string &id : MessagesOf(campaign))
      if (owners.at(id) != folder) ofOthers.insert(id);
    if (ofOthers.empty() || !BirthOf(folder) || IsOpenSomewhere(folder) || !ForeignEntries(folder).empty()) continue;
    const TFolderLock lock(folder);
    ofOthers.contains(campaign.TrackingId) ? ForgetForeignMessages(folder) : ForgetFormerMessages(folder, ofOthers);
  }
}

std::string PlaceNow(const TCampaign &campaign, const std::string &campaignsFolder) {
  if (const std::string moved = campaign.Place()->MovedTo(); !moved.empty()) return moved;
  for (const TCampaignFolder &other : CampaignFolders(campaignsFolder))
    if (const std::string folder = campaignsFolder + other.Name + "/";
        folder != campaign.Folder && HasIdsOf(other, campaign.Preferences) && HasRecordOf(campaign.Stored(), folder))
      return folder;
  return "";
}

void SeparateCustomers(TCampaign &campaign, const TFolders &folders) {
  const std::vector<std::string> customers = ParseTokens(campaign.Preferences.SentFor, " ");
  const std::string company = CompanyOf(Trim(campaign.Content.HeaderInfos.FromMail));
  if (customers.empty() || company.empty() || std::ranges::find(customers, company) != customers.end()) return;
  TakeOwnRecord(campaign);
  KnowCampaign(campaign.Folder, folders.ApplicationData(), campaign.Preferences.CampaignId);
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

/*
 * Keeps the table that leads from campaign ids to folder names, and makes new ids. GenCIDDatabase
 * has to run first: it loads the table, remembers both paths and merges in what the folder holds.
 * GetCampaignID checks against the table and the folder but records nothing; the pair enters by
 * AddCIDIfNeeded.
 */
#include "session/CampaignIds.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignPreferences.h"
#include "session/CampaignFolders.h"
#include "shared/FileTrees.h"
#include "shared/ServiceSecret.h"
#include "shared/StoredPaths.h"
#include <map>
#include <set>

std::string NewItemId() { return EncodeDateID(TDateTime::Now()) + NewSecretName().substr(0, 8); }

std::string ReadCampaignDateFromINI(const std::string &settingsFile) {
  try {
    return TIni::FromFile(FindWhateverCase(settingsFile)).ReadString("Others", "CampaignID");
  } catch (const EFileError &) {
    return ""; // it is only looked at
  }
}

void TCampaignIds::GenCIDDatabase(const std::string &applicationData, const std::string &campaignsFolder) {
  const std::string file = applicationData + "CampaignIDs.ini";
  ini_ = TIni::FromFile(file);
  // Set only after the file has been read: if that throws, AddCIDIfNeeded doesn't write to a file
  // whose content was never loaded.
  file_ = file;
  campaignsFolder_ = campaignsFolder;
  const std::string before = ini_.Text();
  std::map<std::string, std::string> owners; // by id
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) {
    if (campaign.CampaignId.empty()) continue;
    const auto [owner, isNew] = owners.emplace(campaign.CampaignId, campaign.Name);
    // One was copied in the file manager: the id belongs to the original, which is there for longer.
    if (!isNew && BirthOf(campaignsFolder + campaign.Name) < BirthOf(campaignsFolder + owner->second))
      owner->second = campaign.Name;
  }
  // Pairs are added or replaced, not removed, so results of a campaign whose folder is gone still
  // find its name.
  for (const auto &[id, name] : owners) ini_.WriteString("CID", id, name);
  if (ini_.Text() != before) ini_.SaveTo(file_);
}

std::string TCampaignIds::GetCampaignID(TDateTime now) const {
  std::set<std::string> taken{std::string(TCampaignPreferences::SampleId)};
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder_)) // colleagues' since the start, too
    taken.insert(campaign.CampaignId);
  std::string id = EncodeDateID(now);
  // Goes on minute by minute: with the ids of 10:00 and 10:01 taken, the campaign gets that of
  // 10:02. Ids in the table count even when their folder is gone.
  for (; taken.contains(id) || ini_.Find("CID", id); id = EncodeDateID(now)) now = IncMinute(now, 1);
  return id;
}

void TCampaignIds::AddCIDIfNeeded(std::string_view id, const std::string &campaignFolder) {
  const std::string name = LastFolder(campaignFolder);
  if (id.empty() || ini_.Find("CID", id) == name) return;
  ini_.WriteString("CID", id, name);
  // Before GenCIDDatabase there is no path, and the pair stays in memory.
  if (!file_.empty()) ini_.SaveTo(file_);
}

std::string TCampaignIds::GetCampaignNameFromCampaignID(std::string_view id) const {
  return ini_.ReadString("CID", id, id);
}

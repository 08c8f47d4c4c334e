#include "session/CampaignIds.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignPreferences.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"

std::string NextFreeId(TDateTime now, const std::function<bool(const std::string &)> &isTaken) {
  std::string id = EncodeDateID(now);
  for (; isTaken(id); id = EncodeDateID(now)) now = IncMinute(now, 1);
  return id;
}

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
  file_ = file;
  const std::string before = ini_.Text();
  for (const TSubFolder &folder : GetFolders(campaignsFolder)) {
    const std::string id = ReadCampaignDateFromINI(campaignsFolder + folder.name + "/Preferences.ini");
    if (!id.empty()) ini_.WriteString("CID", id, folder.name);
  }
  if (ini_.Text() != before) ini_.SaveTo(file_);
}

std::string TCampaignIds::GetCampaignID(TDateTime now) const {
  return NextFreeId(
      now, [this](const std::string &id) { return id == TCampaignPreferences::SampleId || ini_.Find("CID", id); });
}

void TCampaignIds::AddCIDIfNeeded(std::string_view id, const std::string &campaignFolder) {
  const std::string name = LastFolder(campaignFolder);
  if (id.empty() || ini_.Find("CID", id) == name) return;
  ini_.WriteString("CID", id, name);
  if (!file_.empty()) ini_.SaveTo(file_);
}

std::string TCampaignIds::GetCampaignNameFromCampaignID(std::string_view id) const {
  return ini_.ReadString("CID", id, id);
}

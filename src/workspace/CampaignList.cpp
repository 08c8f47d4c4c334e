#include "workspace/CampaignList.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "session/CampaignIds.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

TDateTime DateOfId(const std::string &id) {
  const auto parts = DecodeCampaignID(id);
  const auto number = [&](size_t part) { return static_cast<int>(converttoint(parts[part])); };
  return parts[0].empty() ? TDateTime() : TDateTime(number(0), number(1), number(2), number(3), number(4));
}

} // namespace

std::vector<TCampaignEntry> GetCampaigns(const std::string &campaignsFolder, const std::string &excludedFolder) {
  std::vector<TCampaignEntry> campaigns;
  for (const TSubFolder &folder : GetFolders(campaignsFolder)) {
    const std::string path = campaignsFolder + folder.name + "/";
    if (path != excludedFolder)
      campaigns.push_back({folder.name, DateOfId(ReadCampaignDateFromINI(path + CampaignFile::Preferences))});
  }
  std::stable_sort(campaigns.begin(), campaigns.end(),
                   [](const auto &a, const auto &b) { return CompareFolded(a.Name, b.Name) < 0; });
  return campaigns;
}

TCampaignSummary SummaryOf(const std::string &campaignFolder) {
  TCampaignSummary summary;
  summary.Size = FolderSize(campaignFolder);
  const std::string path = FindWhateverCase(campaignFolder + CampaignFile::Preferences);
  if (!FileExists(path)) return summary;
  const TIni ini = TIni::FromFile(path);
  summary.SendCount = static_cast<int>(ini.ReadInteger("History", "SendCount"));
  if (ini.Find("Others", "DestCount")) summary.DestCount = static_cast<int>(ini.ReadInteger("Others", "DestCount"));
  summary.FirstSend = FirstSending(ini.ReadString("Others", "StartSendCmp"), ini.ReadString("Others", "StartSendZone"));
  summary.Tracked = ini.ReadBool("Tracking", "Active", true);
  return summary;
}

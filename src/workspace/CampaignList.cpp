#include "workspace/CampaignList.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/FirstSending.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "session/CampaignFolders.h"
#include "shared/Ask.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include <algorithm>
#include <climits>
#include <unistd.h>

namespace {

TDateTime DateOfId(const std::string &id) {
  if (id == TCampaignPreferences::SampleId) return {}; // it was made nowhere
  const auto parts = DecodeCampaignID(id);
  const auto number = [&](size_t part) { return static_cast<int>(converttoint(parts[part])); };
  if (parts[0].empty()) return {};
  const TDateTime date(number(0), number(1), number(2), number(3), number(4));
  constexpr int day = 24 * 60;                                         // a colleague's may be hours ahead
  return date > IncMinute(TDateTime::Now(), day) ? TDateTime() : date; // the clock of that computer was wrong
}

void SortByName(std::vector<TCampaignEntry> &campaigns) {
  std::stable_sort(campaigns.begin(), campaigns.end(),
                   [](const auto &a, const auto &b) { return CompareFolded(a.Name, b.Name) < 0; });
}

/// None for a campaign without settings.
std::optional<TIni> SettingsOf(const std::string &campaign) {
  if (IsArchive(campaign)) {
    const std::string text = ReadFromArchive(campaign, CampaignFile::Preferences);
    return text.empty() ? std::nullopt : std::optional(TIni(text));
  }
  const std::string path = FindWhateverCase(campaign + CampaignFile::Preferences);
  return FileExists(path) ? std::optional(TIni::FromFile(path)) : std::nullopt;
}

bool IsTracked(const TIni &settings) { return settings.ReadBool("Tracking", "Active", true); }

/// The settings count the messages of whoever saved them last; colleagues may have sent a part. Another version of the campaign,
/// with people of its own, has the same record: only then are there more of them than `recipients`.
int CountReached(const std::string &folder, int recipients) {
  constexpr int longList = 100'000; // it would take a moment to read
  try {
    TRecord record(RecordPlacesOf(folder, RecordIdOf(folder)));
    record.Read();
    std::vector<std::string> reached;
    record.Each([&](std::string_view key) { reached.emplace_back(key); }, [](std::string_view) {});
    const auto count = static_cast<int>(reached.size());
    if (count <= recipients || count > longList || !FileExists(folder + CampaignFile::Recipients)) return count;
    TCampaignDocument campaign;
    campaign.Folder = folder;
    campaign.LoadRecipients();
    return static_cast<int>(AddressesOf(campaign.Recipients, reached).size());
  } catch (const ETovarelle &) { // the settings tell at least something
    return 0;
  }
}

/// A sync tool deletes a campaign, but not the marks of a program that has it open.
bool HasFiles(const std::string &folder) {
  try {
    return !GetFiles(folder, "*", true).empty();
  } catch (const EFileError &) {
    return true; // who opens it is told
  }
}

} // namespace

std::vector<TCampaignEntry> GetCampaigns(const std::string &campaignsFolder, const std::string &excludedFolder) {
  std::vector<TCampaignEntry> campaigns;
  for (const TCampaignFolder &folder : CampaignFolders(campaignsFolder))
    if (const std::string path = campaignsFolder + folder.Name + "/";
        path != excludedFolder && (!folder.CampaignId.empty() || HasFiles(path)))
      campaigns.push_back({folder.Name, DateOfId(folder.CampaignId)});
  SortByName(campaigns);
  return campaigns;
}

std::vector<TCampaignEntry> GetCampaigns(TAsk &ask, const std::string &campaignsFolder) {
  std::vector<TCampaignEntry> campaigns;
  WaitIfSlow(ask, [&] { campaigns = GetCampaigns(campaignsFolder); });
  return campaigns;
}

bool MayLookAtCampaigns(TAsk &ask, const std::string &campaignsFolder) {
  try {
    if (IsDiskAway(campaignsFolder) || GetFolders(campaignsFolder).empty()) return false;
  } catch (const EFileError &) {
    return false;
  }
  ask.Tell(LocFormat("qsCampaignsReadOnly", campaignsFolder), Picture::Information);
  return true;
}

bool MayLookInto(const std::string &folder) { return !IsDiskAway(folder) && access(folder.c_str(), R_OK | X_OK) == 0; }

bool isThereArchives(const std::string &archivesFolder) { return !GetFiles(archivesFolder, "*.tvz").empty(); }

std::vector<TCampaignEntry> GetArchives(const std::string &archivesFolder) {
  std::vector<TCampaignEntry> archives;
  for (const std::string &path : GetFiles(archivesFolder, "*.tvz")) {
    archives.push_back({ExtractFilenameNoExt(path), {}});
    try {
      archives.back().Date = DateOfId(IdOfArchive(path));
    } catch (const ETovarelle &) {
      // A damaged one is told about when somebody opens it.
    }
  }
  SortByName(archives);
  return archives;
}

TCampaignSummary SummaryOf(const std::string &campaign) {
  TCampaignSummary summary;
  summary.Size = IsArchive(campaign) ? FileSize(campaign) : FolderSize(campaign);
  const std::optional<TIni> ini = SettingsOf(campaign);
  if (!ini) return summary;
  const auto messages = static_cast<int>(ini->ReadInteger("History", "SendCount"));
  if (ini->Find("Others", "DestCount")) summary.DestCount = static_cast<int>(ini->ReadInteger("Others", "DestCount"));
  summary.SendCount =
      IsArchive(campaign) ? messages : std::max(messages, CountReached(campaign, summary.DestCount.value_or(INT_MAX)));
  const TDateTime first =
      FirstSending(ini->ReadString("Others", "StartSendCmp"), ini->ReadString("Others", "StartSendZone"));
  if (IsPlanned(first, RecordPlacesOf(campaign, RecordIdOf(campaign))))
    summary.Planned = first, summary.SendCount = 0;      // the platform may have all its people
  else if (summary.SendCount) summary.FirstSend = first; // else a plan came to nothing
  summary.Tracked = IsTracked(*ini);
  return summary;
}

bool IsTracked(const std::string &campaign) {
  const std::optional<TIni> ini = SettingsOf(campaign);
  return ini && IsTracked(*ini);
}

#include "workspace/CopiedCampaign.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "reports/ResultsMerge.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

namespace {

/// Nanoseconds since 1970; 0 where the disk doesn't know.
int64_t BirthTime(const std::string &path) {
  struct statx entry {};
  if (statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME, &entry) != 0 || !(entry.stx_mask & STATX_BTIME)) return 0;
  return entry.stx_btime.tv_sec * 1'000'000'000 + entry.stx_btime.tv_nsec;
}

bool HasIdsOf(const std::string &folder, const TCampaignPreferences &preferences) {
  try {
    const TIni other = TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences));
    const auto isSame = [&](const char *section, const char *key, const std::string &id) {
      return !id.empty() && other.ReadString(section, key) == id;
    };
    return isSame("Tracking", "IDCMP", preferences.Tracking.Id) ||
           isSame("Others", "CampaignID", preferences.CampaignId);
  } catch (const EFileError &) {
    return false; // it is only looked at
  }
}

} // namespace

std::string OriginalOf(const TCampaignDocument &document, const std::string &campaignsFolder) {
  const int64_t born = BirthTime(document.Folder);
  if (!born || document.Preferences.CampaignId == TCampaignPreferences::SampleId) return "";
  for (const TSubFolder &folder : GetFolders(campaignsFolder)) {
    const std::string other = campaignsFolder + folder.name + "/";
    if (other == document.Folder || !HasIdsOf(other, document.Preferences)) continue;
    if (const int64_t time = BirthTime(other); time && time < born) return other;
  }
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
  for (const TSubFolder &entry : GetFolders(campaignsFolder))
    if (const std::string other = campaignsFolder + entry.name + "/"; other != excluded && HasIdsOf(other, ids))
      return other;
  return "";
}

void SeparateFromOriginal(TCampaignDocument &document) {
  TCampaignPreferences &preferences = document.Preferences;
  preferences.ForgetTracking();
  preferences.Tracking.FormerIds.clear();
  preferences.StatId.clear();
  preferences.Routing.Ids.clear();
  preferences.Routing.LastIdDate.clear();
  std::error_code ignored; // what stays belongs to ids that nobody asks for any more
  for (const char *left : {CampaignFile::FinishedSessions, CampaignFile::DelayedSessions, CampaignFile::OwedDeletion})
    std::filesystem::remove(document.Folder + left, ignored);
  std::filesystem::remove_all(document.Folder + CampaignFolder::Sessions, ignored);
}

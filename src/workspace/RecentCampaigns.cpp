/*
 * Keeps a short list of campaign folders in memory and a copy of it in an ini file. Loading comes
 * first, as it sets the folder that later saves write to. Each change rewrites the whole section;
 * loading writes nothing, so folders it leaves out stay in the file until the next change.
 */
#include "workspace/RecentCampaigns.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *recentFile = "Campaigns.ini", *recentSection = "RecentCampaigns";
constexpr size_t mostRecent = 9;

bool Contains(const std::vector<std::string> &folders, const std::string &folder) {
  return std::any_of(folders.begin(), folders.end(),
                     [&](const std::string &other) { return EqualNoCase(other, folder); });
}

} // namespace

void TRecentCampaigns::MruCampaignsLoad(const std::string &applicationData) {
  applicationData_ = applicationData;
  folders_.clear();
  const TIni ini = TIni::FromFile(applicationData + recentFile);
  for (int index = 0;; ++index) {
    const std::string stored = ini.ReadString(recentSection, std::to_string(index));
    // The first number without a value ends the list, so the stored numbers must have no gaps.
    if (stored.empty()) return;
    const std::string folder = InTodaysHome(AddEndSlash(WithForwardSlashes(stored)));
    if (!Contains(folders_, folder) && DirectoryExists(folder)) folders_.push_back(folder);
  }
}

void TRecentCampaigns::MruCampaignsSave() const {
  if (!DirectoryAccessCorrect(applicationData_)) return;
  TIni ini = TIni::FromFile(applicationData_ + recentFile);
  // Otherwise, after going from 5 folders to 4, the old entry 4 would come back with the next
  // loading.
  ini.EraseSection(recentSection);
  for (size_t i = 0; i < folders_.size(); ++i) ini.WriteString(recentSection, std::to_string(i), folders_[i]);
  ini.SaveTo(applicationData_ + recentFile);
}

void TRecentCampaigns::MruCampaignsAdd(const std::string &folder) {
  std::erase_if(folders_, [&](const std::string &other) { return EqualNoCase(other, folder); });
  folders_.insert(folders_.begin(), folder);
  if (folders_.size() > mostRecent) folders_.resize(mostRecent);
  MruCampaignsSave();
}

void TRecentCampaigns::MruCampaignsDelete(const std::string &folder) {
  std::erase_if(folders_, [path = AddEndSlash(folder)](const std::string &other) { return EqualNoCase(other, path); });
  MruCampaignsSave();
}

void TRecentCampaigns::MruUpdateFolders(const std::string &oldRoot, const std::string &newRoot) {
  // "/a/b//" becomes "/a/b". For "/" nothing is found, and npos + 1 wraps to 0, which gives an
  // empty text.
  const auto plain = [](const std::string &root) { return root.substr(0, root.find_last_not_of('/') + 1); };
  for (std::string &folder : folders_) {
    std::string moved = folder;
    ReplacePath(moved, plain(oldRoot), plain(newRoot));
    // A folder that isn't at the new place keeps its old path.
    if (DirectoryExists(moved)) folder = moved;
  }
  MruCampaignsSave();
}

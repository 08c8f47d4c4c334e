#include "campaign/FormerLinks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/MessageContent.h"
#include <filesystem>
#include <map>
#include <mutex>
#include <utility>

/// The page is read again with each letter that somebody types: a campaign is looked for once.
static std::string FolderOfLetter(const std::string &campaignsFolder, const std::string &letter) {
  static std::mutex mutex;
  static std::map<std::pair<std::string, std::string>, std::string> known;
  const std::lock_guard lock(mutex);
  const auto [found, isNew] = known.try_emplace({campaignsFolder, letter});
  if (!isNew) return found->second;
  std::error_code error;
  for (const auto &entry : std::filesystem::directory_iterator(campaignsFolder, error)) {
    const std::string folder = entry.path().string() + "/";
    const auto settings = ReadFileIfExists(folder + CampaignFile::Preferences);
    if (settings && settings->find(letter) != settings->npos && FileExists(folder + CampaignFile::Included))
      return found->second = folder;
  }
  return "";
}

std::string AddressOfFormerLink(const std::string &campaignsFolder, const std::string &letter, int32_t link) {
  constexpr size_t shortest = 2; // anything else may stand in any settings
  if (letter.size() < shortest || campaignsFolder.empty()) return "";
  try {
    const std::string folder = FolderOfLetter(campaignsFolder, letter);
    if (folder.empty()) return "";
    TMessageContent content;
    content.CampaignFolder = folder;
    content.Load("", TIni(ReadFile(folder + CampaignFile::Included)), TCampaignPreferences::CurrentVersion);
    const TTrackedLink *known = content.Links.FindId(link);
    return known ? known->Url : "";
  } catch (const EFileError &) { // a colleague's, that this person may not read
    return "";
  }
}

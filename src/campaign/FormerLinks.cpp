/*
 * Finds the address that a link of a sent newsletter had before the online service put its own in
 * its place. The letter's id leads to a campaign folder, whose settings name it as the present
 * message or a former one, and that folder's stored links are then searched by number. The folders
 * found are shared by all threads and kept while the program runs.
 */
#include "campaign/FormerLinks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/FormerMessages.h"
#include "campaign/MessageContent.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

/// The page is read again with each letter that somebody types: a campaign is looked for once.
static std::string FolderOfLetter(const std::string &campaignsFolder, const std::string &letter) {
  static std::mutex mutex;
  static std::map<std::pair<std::string, std::string>, std::string> known;
  const std::lock_guard lock(mutex);
  // The entry goes in empty before the search, so a letter that no folder names is remembered as
  // well, and the folders aren't read again for it.
  const auto [found, isNew] = known.try_emplace({campaignsFolder, letter});
  if (!isNew) return found->second;
  std::error_code error;
  for (const auto &entry : std::filesystem::directory_iterator(campaignsFolder, error)) {
    const std::string folder = entry.path().string() + "/";
    const TIni settings(ReadFileIfExists(folder + CampaignFile::Preferences).value_or(""));
    const std::vector<TFormerMessage> former = ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs"));
    if (StemOfId(settings.ReadString("Tracking", "IDCMP")) == StemOfId(letter) ||
        std::ranges::any_of(former, [&](const auto &message) { return StemOfId(message.Id) == StemOfId(letter); }))
      return found->second = folder;
  }
  return "";
}

std::string AddressOfFormerLink(const std::string &campaignsFolder, const std::string &letter, int32_t link) {
  // Without this an empty id would match the first campaign that has no "IDCMP", because that
  // reads as empty too.
  if (letter.empty() || campaignsFolder.empty()) return "";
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

#include "campaign/FolderState.h"
#include "base/Disks.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/Campaign.h"
#include <chrono>
#include <future>
#include <map>
#include <mutex>
#include <thread>

namespace {

/// Most answer within a hundredth of it. The window stands still for so long, once, when a share begins to hang.
constexpr std::chrono::milliseconds Patience(1500);

/// Somebody waits for an answer, and that may take for ever.
bool IsAnswering(const std::string &folder) {
  if (!AreDisksRemembered()) return true; // twice a second, as long as a campaign is open
  static std::mutex mutex;
  static std::map<std::string, std::future<bool>> waiting;
  const std::lock_guard lock(mutex);
  std::future<bool> &answer = waiting[folder];
  const bool isHanging = answer.valid();
  if (!isHanging) {
    std::packaged_task<bool()> ask([folder] { return !IsDiskAway(folder); });
    answer = ask.get_future();
    std::thread(std::move(ask)).detach();
  }
  if (answer.wait_for(isHanging ? std::chrono::milliseconds() : Patience) != std::future_status::ready) return false;
  const bool isThere = answer.get();
  waiting.erase(folder);
  return isThere;
}

} // namespace

FolderState StateOfFolder(const TCampaign &campaign) {
  const TOpenFolder *place = campaign.Place();
  return place ? StateOfFolder(campaign.Folder, *place) : FolderState::There;
}

FolderState StateOfFolder(const std::string &campaignFolder, const TOpenFolder &place) {
  if (!IsAnswering(campaignFolder)) return FolderState::Away;
  if (!place.IsGone()) return FolderState::There;
  if (!place.MovedTo().empty()) return FolderState::Moved;
  const std::string above = FolderAbove(campaignFolder);
  return DirectoryExists(above) ? FolderState::Gone : FolderState::Away; // nobody deletes all campaigns at once
}

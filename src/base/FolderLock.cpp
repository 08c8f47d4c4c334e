/*
 * Lets one thread at a time hold a folder through its lock file, and lists what this thread holds
 * by device and inode, so that a nested lock passes at once even under another spelling of the
 * path.
 */
#include "base/FolderLock.h"
#include <algorithm>
#include <sys/stat.h>
#include <vector>

namespace {

constexpr std::chrono::seconds LongestWait(10);

struct THeldFolder {
  dev_t device;
  ino_t number;
  const void *holder;
};
thread_local std::vector<THeldFolder> heldFolders;

} // namespace

TFolderLock::TFolderLock(const std::string &folder) {
  struct stat info;
  if (stat(folder.c_str(), &info) != 0) return;
  if (std::ranges::any_of(heldFolders, [&](const THeldFolder &held) {
        return held.device == info.st_dev && held.number == info.st_ino;
      }))
    return;
  file_.emplace(folder, ".locked", TLockFile::Kind::Alone, LongestWait);
  // Only a lock that was won is listed: after a vain wait a nested one tries again.
  if (file_->IsHeld()) heldFolders.push_back({info.st_dev, info.st_ino, this});
}

TFolderLock::~TFolderLock() {
  std::erase_if(heldFolders, [this](const THeldFolder &held) { return held.holder == this; });
}

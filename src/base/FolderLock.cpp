#include "base/FolderLock.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr int LongestWait = 10'000, Pause = 10; // milliseconds

struct THeldFolder {
  dev_t device;
  ino_t number;
  int handle;
};
thread_local std::vector<THeldFolder> heldFolders;

/// False when it isn't to be had.
bool Lock(int handle) {
  for (int waited = 0; flock(handle, LOCK_EX | LOCK_NB) != 0; waited += Pause) {
    if ((errno != EWOULDBLOCK && errno != EINTR) || waited >= LongestWait) return false;
    usleep(Pause * 1000);
  }
  return true;
}

} // namespace

TFolderLock::TFolderLock(const std::string &folder) {
  const int handle = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (handle < 0) return;
  struct stat info;
  const bool isHeld = fstat(handle, &info) != 0 || std::ranges::any_of(heldFolders, [&](const THeldFolder &held) {
                        return held.device == info.st_dev && held.number == info.st_ino;
                      });
  if (isHeld || !Lock(handle)) {
    close(handle);
    return;
  }
  handle_ = handle;
  heldFolders.push_back({info.st_dev, info.st_ino, handle});
}

TFolderLock::~TFolderLock() {
  if (handle_ < 0) return;
  std::erase_if(heldFolders, [this](const THeldFolder &held) { return held.handle == handle_; });
  close(handle_);
}

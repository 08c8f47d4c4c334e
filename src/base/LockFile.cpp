#include "base/LockFile.h"
#include "base/Disks.h"
#include "base/SharedRights.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr std::string_view lockNames[] = {".locked", ".opened", ".working"};
constexpr std::string_view beginnings[] = {".pen",      // and one for each who has taken it: see campaign/Pen.h
                                           ".planned-", // see sending/PlannedSend.h
                                           ".sending"}; // a campaign, or a message: see sending/SameMessage.h

} // namespace

bool IsLockFile(std::string_view name) {
  return std::ranges::find(lockNames, name) != std::end(lockNames) ||
         std::ranges::any_of(beginnings, [name](std::string_view begin) { return name.starts_with(begin); });
}

TLockFile::TLockFile(const std::string &folder, const std::string &name, Kind kind, std::chrono::milliseconds patience)
    : name_(name), folder_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  if (folder_ >= 0 && !IsDiskAway(folder)) Take(kind == Kind::Alone ? LOCK_EX : LOCK_SH, patience);
}

void TLockFile::Take(int kind, std::chrono::milliseconds patience) {
  constexpr std::chrono::milliseconds pause(10);
  for (std::chrono::milliseconds waited{};;) {
    handle_ = openat(folder_, name_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0666);
    if (handle_ < 0) return;
    ShareWithFolder(handle_, folder_);
    const int error = flock(handle_, kind | LOCK_NB) == 0 ? 0 : errno;
    if (!error && IsInPlace()) return;
    isTaken_ = error == EWOULDBLOCK || error == EINTR;
    if (error && !isTaken_) unlinkat(folder_, name_.c_str(), 0); // nobody can hold it
    close(handle_);
    handle_ = -1;
    if (!error) continue; // its last holder removed it just now
    if (!isTaken_ || waited >= patience) return;
    std::this_thread::sleep_for(pause);
    waited += pause;
  }
}

bool TLockFile::IsInPlace() const {
  struct stat held, named;
  return fstat(handle_, &held) == 0 && fstatat(folder_, name_.c_str(), &named, AT_SYMLINK_NOFOLLOW) == 0 &&
         held.st_ino == named.st_ino && held.st_dev == named.st_dev;
}

/// A lock that can't become one for this program alone may be lost on the way.
bool TLockFile::TryAlone() const {
  if (flock(handle_, LOCK_EX | LOCK_NB) == 0) return true;
  flock(handle_, LOCK_SH | LOCK_NB);
  return false;
}

TLockFile::~TLockFile() {
  if (handle_ >= 0) {
    if (TryAlone() && IsInPlace()) unlinkat(folder_, name_.c_str(), 0);
    close(handle_);
  }
  if (folder_ >= 0) close(folder_);
}

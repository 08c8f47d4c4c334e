#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <fcntl.h>
#include <future>
#include <iterator>
#include <linux/magic.h>
#include <map>
#include <memory>
#include <mutex>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <thread>
#include <utility>
#include <vector>

namespace {

std::mutex disksMutex;
std::vector<std::string> disks;
std::atomic<bool> hasDisks = false; // most people keep all on the disk of the system

/// A bind mount too, which has the device number of another folder.
bool IsMounted(const std::string &folder) {
  struct statx info;
  return statx(AT_FDCWD, folder.c_str(), 0, STATX_TYPE, &info) == 0 && info.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

/// Without symbolic links. Of a path that doesn't exist: that of the nearest folder above it that does.
std::string RealPath(std::string path) {
  for (; !path.empty(); path = FolderOf(path.substr(0, path.find_last_not_of('/') + 1))) {
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr), std::free);
    if (real) return AddEndSlash(real.get());
    if (errno != ENOENT && errno != ENOTDIR) return path; // a disk that answers with errors
    if (path == "/") break;
  }
  return path;
}

auto IsOnDisk(const std::string &path) {
  return [plain = AddEndSlash(path), real = RealPath(path)](const std::string &disk) {
    return real.starts_with(disk) || plain.starts_with(disk);
  };
}

} // namespace

std::string DiskOf(const std::string &folder) {
  const std::unique_ptr<char, decltype(&std::free)> real(realpath(folder.c_str(), nullptr), std::free);
  if (!real) return "";
  std::string path = AddEndSlash(real.get());
  while (path != "/" && !IsMounted(path)) path = FolderAbove(path);
  return path;
}

bool IsOnShare(const std::string &folder) {
  constexpr uint32_t lustre = 0x0BD00BD0,
                     shares[] = {
                         NFS_SUPER_MAGIC,  SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,  FUSE_SUPER_MAGIC,
                         CEPH_SUPER_MAGIC, AFS_SUPER_MAGIC, V9FS_MAGIC,       OCFS2_SUPER_MAGIC, lustre};
  struct statfs info;
  return statfs(folder.c_str(), &info) == 0 &&
         std::ranges::find(shares, static_cast<uint32_t>(info.f_type)) != std::end(shares);
}

void RememberDisk(const std::string &disk) {
  if (disk.size() < 2) return;
  const std::lock_guard lock(disksMutex);
  if (std::ranges::find(disks, disk) == disks.end()) disks.push_back(disk);
  hasDisks = true;
}

bool IsDiskAway(const std::string &path) {
  if (!hasDisks) return false;
  const auto isOn = IsOnDisk(path);
  const std::lock_guard lock(disksMutex);
  return std::ranges::any_of(disks, [&](const std::string &disk) { return isOn(disk) && !IsMounted(disk); });
}

DiskState StateOfDisk(const std::string &path) {
  if (!hasDisks) return DiskState::There;             // asked several times a second
  constexpr std::chrono::milliseconds patience(1500); // most answer within a hundredth of it
  static std::mutex mutex;
  static std::map<std::string, std::future<bool>> waiting;
  const std::lock_guard lock(mutex);
  std::future<bool> &answer = waiting[path];
  constexpr auto ready = std::future_status::ready;
  if (answer.valid() && answer.wait_for(std::chrono::seconds()) != ready) return DiskState::Silent;
  // Also when an answer has come at last: it may have stood there for long.
  std::packaged_task<bool()> ask([path] {
    struct statx info; // from the share itself: what this machine remembers of it would answer at once
    statx(AT_FDCWD, path.c_str(), AT_STATX_FORCE_SYNC, STATX_MTIME, &info);
    return !IsDiskAway(path);
  });
  answer = ask.get_future();
  std::thread(std::move(ask)).detach();
  if (answer.wait_for(patience) != ready) return DiskState::Silent;
  return answer.get() ? DiskState::There : DiskState::Away;
}

void ForgetDiskOf(const std::string &path) {
  const auto isOn = IsOnDisk(path);
  const std::lock_guard lock(disksMutex);
  std::erase_if(disks, isOn);
}

void RefuseWithoutDisk(const std::string &path) {
  if (IsDiskAway(path)) throw EFileError(path, ENODEV);
}

#include "service/DataFolder.h"
#include "base/Errors.h"
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

TDataFolderLock::TDataFolderLock(const std::string &folder, std::chrono::seconds patience)
    : handle_(open((folder + "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (handle_ >= 0) {
    if (flock(handle_, LOCK_EX | LOCK_NB) == 0) return;
    if (errno != EWOULDBLOCK || std::chrono::steady_clock::now() >= end) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  const int error = errno;
  if (handle_ >= 0) close(handle_);
  if (error == EWOULDBLOCK) throw ETovarelle("Another service or backup is at work in " + folder);
  throw EFileError(folder + "lock", error);
}

TDataFolderLock::~TDataFolderLock() { close(handle_); }

static std::string ReserveIn(const std::string &folder) { return folder + "Service.db-reserve"; }
constexpr off_t mostReserved = 1 << 20, leastReserved = 1 << 16;

void KeepReserve(const std::string &folder) {
  const int file = open(ReserveIn(folder).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  struct stat kept {};
  if (file < 0) return;
  if (fstat(file, &kept) == 0)
    for (off_t size = mostReserved; size > kept.st_size && size >= leastReserved; size /= 2)
      if (posix_fallocate(file, 0, size) == 0 || ftruncate(file, kept.st_size) != 0) break;
  close(file);
}

bool GiveUpReserve(const std::string &folder) {
  struct stat kept {};
  return stat(ReserveIn(folder).c_str(), &kept) == 0 && kept.st_size >= leastReserved &&
         truncate(ReserveIn(folder).c_str(), kept.st_size / 2) == 0;
}

static struct stat StateOf(const std::string &path) {
  struct stat state {};
  if (stat(path.c_str(), &state) != 0) throw EFileError(path, errno);
  return state;
}

unsigned OwnerOf(const std::string &path) { return StateOf(path).st_uid; }

void GiveToService(const std::string &data, const std::string &path) {
  if (geteuid() != 0) return;
  const struct stat owner = StateOf(data);
  const auto give = [&](const std::string &name) {
    if (lchown(name.c_str(), owner.st_uid, owner.st_gid) != 0) throw EFileError(name, errno);
  };
  give(path);
  if (!std::filesystem::is_directory(path)) return;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(path)) give(entry.path().string());
}

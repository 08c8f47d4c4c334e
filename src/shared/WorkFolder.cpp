/*
 * Makes a private, locked folder, deletes it with its object, and clears up folders whose owners
 * are gone. The lock file inside is what tells a folder in use from one left behind.
 */
#include "shared/WorkFolder.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/LockFile.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include <cerrno>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr const char *lockName = ".working";

std::string ParentFolder(const std::string &parent) {
  return AddEndSlash(parent.empty() ? std::filesystem::temp_directory_path().string() : parent);
}

/// In the temporary folder other people's things lie too.
bool IsLeft(const std::string &path) {
  struct stat info;
  // `lstat` doesn't follow links, so the owner checked is that of the entry itself.
  if (!IsSaveLeftover(path) || lstat(path.c_str(), &info) != 0 || info.st_uid != geteuid()) return false;
  if (!S_ISDIR(info.st_mode) || !FileExists(path + "/" + lockName)) return IsLeftBehind(path);
  const TLockFile lock(path, lockName, TLockFile::Kind::Alone);
  // Getting the lock proves that no running program holds it. Neither held nor taken means that
  // locking failed, and IsLeftBehind decides.
  return lock.IsHeld() || (!lock.IsTaken() && IsLeftBehind(path)); // some drives know no locks
}

} // namespace

TWorkFolder::TWorkFolder(const std::string &parent) {
  const std::string folder = ParentFolder(parent);
  ForcePath(folder);
  do {
    path_ = NewFileBeside(folder) + "/";
    if (mkdir(path_.c_str(), 0700) != 0) throw EFileError(path_, errno);
    lock_ = std::make_unique<TLockFile>(path_, lockName, TLockFile::Kind::Alone);
  } while (lock_->IsTaken() || !DirectoryExists(path_)); // a program that starts has found it without its lock
}

// `lock_` is released only after this body, so the folder stays locked while it is deleted.
TWorkFolder::~TWorkFolder() {
  try {
    DelTree(path_);
  } catch (const EFileError &) {
    // DropLeft tries again.
  }
}

// Collects first and deletes afterwards, so that the folder doesn't change under the iterator.
void TWorkFolder::DropLeft(const std::string &parent) {
  std::error_code error;
  std::vector<std::string> left;
  for (std::filesystem::directory_iterator entry(ParentFolder(parent), error), end; !error && entry != end;
       entry.increment(error))
    if (IsLeft(entry->path().string())) left.push_back(entry->path().string());
  for (const std::string &path : left) DelTree(path);
}

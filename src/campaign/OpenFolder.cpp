#include "campaign/OpenFolder.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
#include "shared/Loc.h"
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr const char *markName = ".opened";

bool IsFolderOf(int handle, const std::string &path) {
  struct stat held, named;
  return fstat(handle, &held) == 0 && stat(path.c_str(), &named) == 0 && held.st_ino == named.st_ino &&
         held.st_dev == named.st_dev;
}

/// Whoever throws a folder away means to delete it, and it goes with the rest of the waste.
bool IsThrownAway(const std::string &path) {
  return path.find("/Trash/files/") != std::string::npos || path.find("/.Trash-") != std::string::npos;
}

} // namespace

TOpenFolder::TOpenFolder(const std::string &campaignFolder)
    : path_(AddEndSlash(campaignFolder)), handle_(open(path_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      mark_(path_, markName, TLockFile::Kind::Shared) {
  RememberDisk(DiskOf(path_));
}

TOpenFolder::~TOpenFolder() {
  if (handle_ >= 0) close(handle_);
}

bool TOpenFolder::IsGone() const {
  if (handle_ < 0 || IsFolderOf(handle_, path_)) return false;
  // A restored archive takes the place of the former state.
  return !FileExists(path_ + CampaignFile::Html) || !MovedTo().empty();
}

std::string TOpenFolder::MovedTo() const {
  std::error_code error;
  const std::string path =
      AddEndSlash(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(handle_), error).string());
  // What is being deleted or archived gets a name first that nobody opens.
  const bool isFound = !error && path != path_ && !IsThrownAway(path) &&
                       !IsSaveLeftover(path.substr(0, path.size() - 1)) && FileExists(path + CampaignFile::Html) &&
                       IsFolderOf(handle_, path);
  return isFound ? path : "";
}

bool IsOpenSomewhere(const std::string &campaignFolder) {
  return TLockFile(campaignFolder, markName, TLockFile::Kind::Alone).IsTaken();
}

void RefuseWhileUsed(const std::string &campaignFolder) {
  if (TSendRecord::IsInUse(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder))))
    throw ETovarelle(Loc("qsSentElsewhere"));
  if (IsOpenSomewhere(campaignFolder)) throw ETovarelle(LocFormat("qsOpenElsewhere", LastFolder(campaignFolder)));
}

#include "campaign/OpenFolder.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
#include "shared/Loc.h"
#include <dirent.h>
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

/// Somebody may be alone there for a moment (WhileAlone).
std::unique_ptr<TLockFile> MarkAsOpen(const std::string &folder) {
  return std::make_unique<TLockFile>(folder, markName, TLockFile::Kind::Shared, std::chrono::seconds(3));
}

/// Two folders never have both the same, also when their disk was away meanwhile.
struct TFolderNumber {
  uint64_t Number = 0;
  int64_t Born = 0, Moment = 0; // 0 where the disk doesn't know it
  bool operator==(const TFolderNumber &) const = default;
};
TFolderNumber NumberOf(int handle, const std::string &path) {
  struct statx info;
  if (statx(handle, path.c_str(), path.empty() ? AT_EMPTY_PATH : 0, STATX_INO | STATX_BTIME, &info) != 0) return {};
  const bool isKnown = info.stx_mask & STATX_BTIME;
  return {info.stx_ino, isKnown ? info.stx_btime.tv_sec : 0, isKnown ? info.stx_btime.tv_nsec : 0};
}

/// After a share was away the system no longer knows the paths of what was open there.
std::string FindBeside(int handle, const std::string &campaigns) {
  const TFolderNumber number = NumberOf(handle, "");
  const std::unique_ptr<DIR, int (*)(DIR *)> entries(opendir(campaigns.c_str()), closedir);
  while (const dirent *entry = entries && number.Number ? readdir(entries.get()) : nullptr) {
    const std::string path = campaigns + entry->d_name + "/";
    if (entry->d_ino == number.Number && NumberOf(AT_FDCWD, path) == number && FileExists(path + CampaignFile::Html))
      return path;
  }
  return "";
}

/// Whoever throws a folder away means to delete it, and it goes with the rest of the waste.
bool IsThrownAway(const std::string &path) {
  return path.find("/Trash/files/") != std::string::npos || path.find("/.Trash-") != std::string::npos;
}

} // namespace

/// A tool leaves the files that a send has written since somebody deleted the others.
static bool HasCampaign(const std::string &folder) {
  return FileExists(folder + CampaignFile::Html) || FileExists(folder + CampaignFile::Id);
}

TOpenFolder::TOpenFolder(const std::string &campaignFolder)
    : path_(AddEndSlash(campaignFolder)), hadCampaign_(HasCampaign(path_)),
      handle_(open(path_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)), mark_(MarkAsOpen(path_)) {
  RememberDisk(DiskOf(path_));
}

TOpenFolder::~TOpenFolder() {
  if (handle_ >= 0) close(handle_);
}

bool TOpenFolder::IsGone() const {
  if (handle_ < 0) return !DirectoryExists(path_); // it had gone before it was opened
  // A sync tool deletes the files one by one, but not the marks of this program nor what isn't saved, so the folder stays.
  if (IsFolderOf(handle_, path_)) return hadCampaign_ && !HasCampaign(path_);
  // A restored archive takes the place of the former state.
  return !FileExists(path_ + CampaignFile::Html) || !MovedTo().empty();
}

std::string TOpenFolder::PathNow() const {
  std::error_code error;
  const std::string path =
      AddEndSlash(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(handle_), error).string());
  if (!error && FileExists(path + CampaignFile::Html) && IsFolderOf(handle_, path)) return path;
  return FindBeside(handle_, FolderAbove(path_));
}

std::string TOpenFolder::MovedTo() const {
  const std::string path = PathNow();
  // What is being deleted or archived gets a name first that nobody opens.
  const bool isFound =
      !path.empty() && path != path_ && !IsThrownAway(path) && !IsSaveLeftover(path.substr(0, path.size() - 1));
  return isFound ? path : "";
}

void TOpenFolder::WhileAlone(const std::function<void()> &work) {
  mark_.reset();
  if (const TLockFile alone(path_, markName, TLockFile::Kind::Alone); alone.IsHeld()) work();
  mark_ = MarkAsOpen(path_);
}

bool IsOpenSomewhere(const std::string &campaignFolder) {
  return TLockFile(campaignFolder, markName, TLockFile::Kind::Alone).IsTaken();
}

void RefuseWhileUsed(const std::string &campaignFolder) {
  if (TSendRecord::IsInUse(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder))))
    throw ETovarelle(Loc("qsSentElsewhere"));
  if (IsOpenSomewhere(campaignFolder)) throw ETovarelle(LocFormat("qsOpenElsewhere", LastFolder(campaignFolder)));
}

/*
 * Keeps copies of the files beside an open campaign's text and brings them back when they are
 * missing. Take copies from the campaign into a work folder, and PutBack copies the other way;
 * CopyFilesBesideText does the work for whole folders in both directions. The mutex guards only
 * the pointer to the work folder, not the copying.
 */
#include "campaign/KeptFiles.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "shared/WorkFolder.h"
#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <unistd.h>
#include <utility>

namespace {

constexpr const char *copiesFolder = "Open/";

/// The document writes these itself, or they are a send's.
bool IsOfList(const std::string &name) {
  static constexpr std::array files = {CampaignFile::Recipients, CampaignFile::RecipientColumns, CampaignFile::Received,
                                       CampaignFile::Reached,    CampaignFile::Announced,        CampaignFile::Tried,
                                       CampaignFile::Renewed};
  return std::ranges::find(files, name) != files.end();
}

/// What the person saves comes first.
void RefuseWithoutRoom(const std::string &folder, int64_t bytes) {
  constexpr uintmax_t roomForOthers = 200'000'000;
  std::error_code error;
  const auto room = std::filesystem::space(folder, error);
  // A file of 50,000,000 bytes needs 250,000,000 free. When the room can't be found out, the copy
  // is tried all the same.
  if (!error && room.available < roomForOthers + static_cast<uintmax_t>(bytes)) throw EFileError(folder, ENOSPC);
}

bool MayCopy(const std::string &file) {
  std::error_code error; // a link may lead anywhere
  // symlink_status looks at the link itself, so a link is no regular file and is left out. An
  // unreadable file is passed over here, as it would otherwise end the copying of all that follow.
  return std::filesystem::is_regular_file(std::filesystem::symlink_status(file, error)) &&
         access(file.c_str(), R_OK) == 0;
}

} // namespace

void CopyFilesBesideText(const std::string &sourceFolder, const std::string &targetFolder, CopiedFiles which,
                         const std::stop_token &stop) {
  const auto isKnown = [&](const std::string &file, const std::string &copy) {
    if (!FileExists(copy)) return false;
    // Time and size both have to agree, so a file that was replaced by an older one is copied as
    // well.
    if (which == CopiedFiles::Changed) return FileTime(copy) == FileTime(file) && FileSize(copy) == FileSize(file);
    // Only lists of people change under their names. Two pictures that share one belong to different texts.
    return !file.starts_with(sourceFolder + CampaignFolder::Recipients) || FileTime(copy) >= FileTime(file);
  };
  const std::string textsForSome = CampaignFolder::TextsForSome + std::string(CampaignFolder::Included);
  for (const std::string &part :
       {std::string(CampaignFolder::Recipients), std::string(CampaignFolder::Included), textsForSome,
        std::string(CampaignFolder::Attached), std::string(CampaignFolder::Cache)}) {
    if (!DirectoryExists(sourceFolder + part)) continue;
    for (const std::string &file : GetFiles(sourceFolder + part, "*", true)) {
      if (stop.stop_requested()) return;
      // Cuts off the source folder and puts the rest behind the target, so both have to end with
      // "/".
      const std::string name = file.substr(sourceFolder.size()), copy = targetFolder + name;
      if (IsOfList(name) || isKnown(file, copy) || !MayCopy(file)) continue;
      // The folder has to exist before the room is asked for: of a missing one it can't be told,
      // and the check would let the file pass.
      ForcePath(FolderOf(copy));
      if (which == CopiedFiles::Changed) RefuseWithoutRoom(FolderOf(copy), FileSize(file));
      CopyFile(file, copy);
    }
  }
}

TKeptFiles::TKeptFiles(std::string ownData) : ownData_(std::move(ownData)) {}
// Stands here because unique_ptr needs the complete TWorkFolder to delete it, and the header only
// declares it.
TKeptFiles::~TKeptFiles() = default;

std::string TKeptFiles::Folder() const {
  const std::lock_guard lock(mutex_);
  return folder_ ? folder_->Path() : "";
}

void TKeptFiles::Take(const std::string &campaignFolder, const std::stop_token &stop) try {
  if (StateOfDisk(campaignFolder) != DiskState::There) return;
  // Folder() locks the mutex itself, so it is called before the lock below is taken. Between this
  // question and the assignment nothing is locked: two calls at once could each make a folder, and
  // the second would replace the first.
  if (Folder().empty()) {
    TWorkFolder::DropLeft(ownData_ + copiesFolder);
    auto folder = std::make_unique<TWorkFolder>(ownData_ + copiesFolder);
    const std::lock_guard lock(mutex_);
    folder_ = std::move(folder);
  }
  CopyFilesBesideText(campaignFolder, Folder(), CopiedFiles::Changed, stop);
} catch (const EFileError &) {
  // Nobody has asked for it. What is missing in the end is named then.
}

void TKeptFiles::PutBack(const std::string &campaignFolder, const std::vector<std::string> &names) const {
  const std::string kept = Folder();
  if (kept.empty()) return;
  for (const std::string &name : names) {
    // Caught for each file, so that one failure doesn't keep the others from coming back.
    try {
      if (FileExists(campaignFolder + name) || !FileExists(kept + name)) continue;
      ForcePath(FolderOf(campaignFolder + name));
      CopyFile(kept + name, campaignFolder + name);
    } catch (const EFileError &) {
    }
  }
}

void TKeptFiles::PutBack(const std::string &campaignFolder) const {
  // Unlike the call with names, this one passes EFileError on to the caller.
  if (const std::string kept = Folder(); !kept.empty()) CopyFilesBesideText(kept, campaignFolder);
}

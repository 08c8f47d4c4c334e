/*
 * Copies, moves, deletes and lists folders. Listing rests on ReadFolder, and VisitFiles hands the
 * files found to a callback of GetFiles, FolderSize, GetFolders or CopyPath. TTreeCopy copies
 * whole trees, either straight into a folder that exists or into a temporary one that gets the
 * final name when complete. MovePath tries a rename first and falls back on CopyFolder and DelTree
 * between disks, while CopyFolder in turn ends with MovePath. Folder paths need their end slash
 * where names are appended, and must lose it where the folder itself is renamed or removed.
 */
#include "shared/FileTrees.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include "shared/Folders.h"
#include "shared/OwnFiles.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace {

struct TFolderEntry {
  std::string name;
  unsigned char type;                              // as readdir tells it
  bool IsFolder() const { return type == DT_DIR; } // not through a link
  bool LeadsToFolder(const std::string &path) const {
    return IsFolder() || (type != DT_REG && DirectoryExists(path)); // on a share each look takes its time
  }
};

/// Some file servers don't say what an entry is.
unsigned char TypeOf(const std::string &path) {
  struct stat info;
  if (lstat(path.c_str(), &info) != 0) return DT_UNKNOWN;
  return static_cast<unsigned char>(IFTODT(info.st_mode));
}

/// Sorted by name. A folder that can't be read throws, since its files would seem to be gone.
std::vector<TFolderEntry> ReadFolder(const std::string &folder) {
  DIR *handle = opendir(folder.c_str());
  // A missing folder counts as an empty one, so GetFiles gives an empty list for it and FolderSize
  // 0.
  if (!handle && errno == ENOENT) return {};
  if (!handle) throw EFileError(folder, errno);
  std::vector<TFolderEntry> entries;
  while (const dirent *entry = readdir(handle)) {
    const std::string name = entry->d_name;
    if (name == "." || name == ".." || IsSaveLeftover(name)) continue;
    entries.push_back({name, entry->d_type != DT_UNKNOWN ? entry->d_type : TypeOf(folder + name)});
  }
  closedir(handle);
  std::sort(entries.begin(), entries.end(), [](const auto &a, const auto &b) { return a.name < b.name; });
  return entries;
}

/// A pipe that nobody writes to, or a device, would be read for ever.
bool HasEnd(const TFolderEntry &entry, const std::string &path) {
  if (entry.type != DT_LNK) return entry.type == DT_REG || entry.type == DT_UNKNOWN;
  struct stat target;
  return stat(path.c_str(), &target) != 0 || S_ISREG(target.st_mode);
}

// `folder` must end in "/". Files and sub-folders share one order of names: what lies below "a/"
// comes before "b.txt". A link to a folder is neither visited nor entered, so one that leads back
// upwards can't make the recursion endless.
template <class TVisit> void VisitFiles(const std::string &folder, bool withSubfolders, const TVisit &visit) {
  for (const TFolderEntry &entry : ReadFolder(folder)) {
    const std::string path = folder + entry.name;
    if (!entry.LeadsToFolder(path)) {
      if (HasEnd(entry, path)) visit(path);
    } else if (entry.IsFolder() && withSubfolders) {
      VisitFiles(path + "/", true, visit);
    }
  }
}

void CopyLink(const std::string &source, const std::string &target) {
  std::error_code error;
  std::filesystem::copy_symlink(source, target, error);
  if (error) throw EFileError(target, error.value());
}

struct TTreeCopy {
  const std::string Source, Target;
  const bool Moves; // then a link that leads elsewhere stays one

  // `below` is empty or ends in "/": with "x/" the file "y" goes from Source + "x/y" to Target +
  // "x/y". Each folder is made before its entries are read, so empty ones are copied too.
  void Copy(const std::string &below = "") const {
    ForcePath(Target + below);
    for (const TFolderEntry &entry : ReadFolder(Source + below)) {
      const std::string name = below + entry.name, path = Source + name;
      std::error_code error;
      // symlink_status() doesn't follow links, so its test is for real files. A link that
      // FileInside accepts is copied as the file it leads to. Any other link is left out of a
      // copy, but a move keeps it, since the source is deleted afterwards.
      if (entry.IsFolder()) Copy(name + "/");
      else if (is_regular_file(std::filesystem::symlink_status(path, error)) || !FileInside(Source, path).empty())
        CopyFile(path, Target + name);
      else if (Moves && std::filesystem::is_symlink(path, error)) CopyLink(path, Target + name);
    }
  }
};

std::string WithoutEndSlash(const std::string &path) { return path.substr(0, path.find_last_not_of('/') + 1); }

void CopyFolder(const std::string &sourceFolder, const std::string &destination, bool moves) {
  if (!DirectoryExists(sourceFolder)) throw EFileError(sourceFolder, ENOENT);
  // When "/b" exists, copying "/a/Spring" to it makes "/b/Spring"; otherwise "/b" becomes the copy
  // itself.
  const std::string target =
      WithoutEndSlash(DirectoryExists(destination) ? AddEndSlash(destination) + LastFolder(sourceFolder) : destination);
  // A target inside its own source would turn up while the source is being read, and be copied
  // into itself.
  if (IsInside(target, sourceFolder)) throw EFileError(target, EINVAL);
  if (DirectoryExists(target)) return TTreeCopy{AddEndSlash(sourceFolder), target + "/", moves}.Copy();
  ForcePath(FolderOf(target));
  // It lies in the same folder as the target, so the MovePath below can rename it and needn't copy
  // again.
  const std::string beside = MakeTempFileName(FolderOf(target));
  try {
    TTreeCopy{AddEndSlash(sourceFolder), beside + "/", moves}.Copy();
    MovePath(beside, target);
  } catch (...) {
    DelTree(beside);
    throw;
  }
}

} // namespace

void ShareTree(const std::string &path, bool isFolder) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0 || (!isFolder && !(info.st_mode & S_IRGRP))) return; // a private file stays so
  ShareWithFolder(path);
  if (isFolder)
    for (const TFolderEntry &entry : ReadFolder(path + "/"))
      if (entry.type == DT_DIR || entry.type == DT_REG) ShareTree(path + "/" + entry.name, entry.IsFolder());
}

void DelTree(const std::string &folder) {
  const std::string path = MakeFilename(AddEndSlash(folder), "/");
  if (path == "/" || path == GetSysFolder(ShellFolder::Home)) throw EFileError(path, EPERM);
  std::error_code error;
  // With its end slash the path of a link would stand for the folder behind it, not for the link.
  std::filesystem::remove_all(WithoutEndSlash(path), error);
  if (error) throw EFileError(path, error.value());
}

void DropEmptyTree(const std::string &folder) {
  std::error_code error;
  std::vector<std::filesystem::path> folders{WithoutEndSlash(folder)};
  // Nothing is deleted before the walk is through: the first entry that isn't a real folder
  // returns, and an error, as for a missing folder, skips the deleting loop too. Outer folders are
  // collected before inner ones: a, a/b, a/b/c.
  for (std::filesystem::recursive_directory_iterator entry(folders[0], error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->is_symlink() || !entry->is_directory()) return;
    folders.push_back(entry->path());
  }
  // Inner ones first. A file that has come meanwhile keeps its folder.
  for (auto path = folders.rbegin(); !error && path != folders.rend(); ++path) rmdir(path->c_str());
}

void CopyFile(const std::string &source, const std::string &target) {
  struct stat info;
  RefuseEndless(source);
  std::ifstream content(source, std::ios::binary);
  if (!content || stat(source.c_str(), &info) != 0) throw EFileError(source, errno);
  TSafeFile copy(target);
  std::string buffer(256 * 1024, '\0');
  do {
    content.read(buffer.data(), static_cast<std::streamsize>(buffer.size()));
    // The last read comes up short and sets the fail flag, yet gcount() tells its bytes, so they
    // are written before the loop tests. 600 KiB come as 256, 256 and 88; an empty file as one
    // piece of 0.
    copy.Write({buffer.data(), static_cast<size_t>(content.gcount())});
  } while (content);
  // A read error ends the loop just as the end of the file does. Throwing before Commit keeps a
  // cut-off copy out of the target's place.
  if (content.bad()) throw EFileError(source, EIO);
  copy.Commit();
  // This has to follow Commit, which puts a new file under the target's name. The access time
  // becomes now, the time of change that of the source.
  const timespec times[2] = {{0, UTIME_NOW}, info.st_mtim};
  utimensat(AT_FDCWD, target.c_str(), times, 0);
}

bool CopyPath(const std::string &destinationFolder, const std::string &sourceFolder) {
  if (!DirectoryExists(sourceFolder)) return false;
  ForcePath(destinationFolder);
  VisitFiles(AddEndSlash(sourceFolder), false,
             [&](const std::string &path) { CopyFile(path, AddEndSlash(destinationFolder) + FileNameOf(path)); });
  return true;
}

void CopyTree(const std::string &sourceFolder, const std::string &destination) {
  CopyFolder(sourceFolder, destination, false);
}

void CopyAsEmpty(const std::string &sourceFolder, const std::string &empty) {
  const std::string target = WithoutEndSlash(empty), beside = MakeTempFileName(FolderOf(target));
  try {
    TTreeCopy{AddEndSlash(sourceFolder), beside + "/", false}.Copy();
    if (rename(beside.c_str(), target.c_str()) == 0) return;
    if (rmdir(target.c_str()) != 0) throw EFileError(target, errno); // some shares want it gone first
    MovePath(beside, target);
  } catch (...) {
    DelTree(beside);
    throw;
  }
}

/// As rename(), which would put it in the place of an empty folder that somebody else has made just now.
static int RenameFolder(const std::string &from, const std::string &to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
  // These two mean that the disk or the kernel doesn't know RENAME_NOREPLACE. Other errors go back
  // in errno, where MovePath looks for EXDEV.
  if (errno != EINVAL && errno != ENOSYS) return -1;
  // mkdir() fails when the name is taken, which does the work of the flag; the rename then
  // replaces the empty folder just made.
  if (mkdir(to.c_str(), 0700) != 0) return -1; // a disk that can't do that
  if (rename(from.c_str(), to.c_str()) == 0) return 0;
  // If the cause was another one, such as EXDEV, the made folder is gone again and the second
  // rename sets errno anew.
  return rmdir(to.c_str()) == 0 ? rename(from.c_str(), to.c_str()) : -1; // some shares want it gone first
}

void MovePath(const std::string &source, const std::string &target) {
  const std::string from = WithoutEndSlash(source), to = WithoutEndSlash(target);
  if (DirectoryExists(to)) throw EFileError(to, EEXIST);
  RefuseWithoutDisk(to);
  if ((DirectoryExists(from) ? RenameFolder(from, to) : rename(from.c_str(), to.c_str())) == 0) {
    if (FolderOf(from) != FolderOf(to)) ShareTree(to, DirectoryExists(to));
    return;
  }
  if (errno != EXDEV) throw EFileError(from, errno);
  if (DirectoryExists(from)) {
    CopyFolder(from, to, true);
    DelTree(from);
  } else {
    CopyFile(from, to);
    DeleteFile(from);
  }
}

bool IsFileMatch(std::string_view name, std::string_view mask) {
  if (mask == "*.*") return true;
  // Where to go on when the characters behind the last "*" don't fit: one character later in the name.
  size_t star = std::string_view::npos, retry = 0, n = 0, m = 0;
  // With "abcbd" and "*bd" the star first takes nothing. "a" doesn't fit "b", later "bc" doesn't
  // fit "bd", and each failure gives the star one character more, until it holds "abc" and "bd"
  // fits the end. Going back to the last star is enough, as earlier ones have already matched as
  // early as possible.
  while (n < name.size()) {
    // A character may be several bytes.
    const auto length = [](std::string_view text, size_t at) {
      size_t end = at + 1;
      while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
      return end - at;
    };
    const size_t nameLength = length(name, n), maskLength = m < mask.size() ? length(mask, m) : 0;
    if (maskLength && mask[m] == '*') {
      star = m++;
      retry = n;
    } else if (maskLength && (mask[m] == '?' || EqualNoCase(name.substr(n, nameLength), mask.substr(m, maskLength)))) {
      n += nameLength;
      m += maskLength;
    } else if (star != std::string_view::npos) {
      retry += length(name, retry);
      n = retry;
      m = star + 1;
    } else return false;
  }
  // The name is used up, so only stars may remain of the mask: "a**" takes "a", "a?" doesn't.
  return mask.find_first_not_of('*', m) == std::string_view::npos;
}

std::vector<std::string> GetFiles(const std::string &folder, std::string_view mask, bool withSubfolders) {
  std::vector<std::string> files;
  VisitFiles(AddEndSlash(folder), withSubfolders, [&](const std::string &path) {
    if (IsFileMatch(FileNameOf(path), mask)) files.push_back(path);
  });
  return files;
}

std::vector<TSubFolder> GetFolders(const std::string &folder, std::string_view excluded, bool datesFromFiles) {
  const std::string root = AddEndSlash(folder);
  std::vector<TSubFolder> folders;
  for (const TFolderEntry &entry : ReadFolder(root)) {
    if (entry.name.starts_with('.') || EqualNoCase(entry.name, excluded)) continue;
    if (!entry.LeadsToFolder(root + entry.name)) continue;
    TSubFolder found{entry.name};
    if (datesFromFiles)
      VisitFiles(root + entry.name + "/", true, [&](const std::string &path) {
        if (!IsFileMatch(FileNameOf(path), "*preferences.ini*"))
          found.changed = std::max(found.changed, FileTime(path));
      });
    folders.push_back(std::move(found));
  }
  return folders;
}

int64_t FolderSize(const std::string &folder) {
  int64_t size = 0;
  VisitFiles(AddEndSlash(folder), true, [&](const std::string &path) { size += FileSize(path); });
  return size;
}

std::string AsFolderName(std::string_view typed) {
  // ".plan. " loses its end and then becomes "_plan". A leading dot would hide the folder, from
  // GetFolders as well, and Windows doesn't keep a dot or space at the end.
  const std::string name = TrimRightChars(GetFileName(TrimCtrlChars(Trim(typed))), ". ");
  return name.starts_with('.') ? "_" + name.substr(1) : name;
}

void CreateEmptyFile(const std::string &path) { WriteFile(path, ""); }

std::string GetPrefixTempFileName(std::string_view prefix) {
  std::string path = std::filesystem::temp_directory_path().string() + "/" + std::string(prefix) + "XXXXXX";
  // mkstemp() writes a free name over the six X in `path` and makes the file in the same step. It
  // stays until the caller deletes it.
  const int handle = mkstemp(path.data());
  if (handle < 0) throw EFileError(path, errno);
  close(handle);
  return path;
}

std::string MakeTempFileName(const std::string &folder) {
  if (!folder.empty()) return NewFileBeside(AddEndSlash(folder));
  // Other people's programs see this folder, so the name can't be foreseen.
  std::random_device random;
  char name[32];
  // Two 32-bit numbers give 16 hex digits; with "/!QV" and the closing zero that fills 21 of the
  // 32 bytes.
  std::snprintf(name, sizeof name, "/!QV%08x%08x", random(), random());
  return std::filesystem::temp_directory_path().string() + name;
}

bool DirectoryAccessCorrect(const std::string &folder) {
  constexpr std::string_view line = "QV read/write test\r\n";
  const std::string path = AddEndSlash(folder) + "QV.txt";
  try {
    if (!DirectoryExists(folder)) return false;
    const TFolderLock lock(folder); // another program may try it at the same moment
    WriteFile(path, line);
    const bool isSame = ReadFile(path) == line;
    DeleteFile(path);
    return isSame;
  } catch (const EFileError &error) {
    return error.SystemError() == ENOSPC || error.SystemError() == EDQUOT;
  }
}

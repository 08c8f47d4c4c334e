/*
 * Passes the group and the rights of a shared folder on to what is made in it. The work is done on
 * two open handles; the version for paths opens them and calls it, MakeFile uses that for a fresh
 * file, and OpenOrMake and AppendToFile build on MakeFile. Rights that can't be passed on are no
 * failure for the caller.
 */
#include "base/SharedRights.h"
#include "base/Disks.h"
#include "base/Paths.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

/// In a folder for everybody's temporary files each keeps his own.
static bool IsShared(const struct stat &folder) {
  return !(folder.st_mode & S_ISVTX) && folder.st_mode & (S_IWGRP | S_IWOTH);
}

void ShareWithFolder(int made, int folder) {
  struct stat own, above;
  if (fstat(folder, &above) != 0 || fstat(made, &own) != 0 || !IsShared(above)) return;
  // What can't be changed belongs to somebody else, who has done this.
  if (own.st_gid != above.st_gid && fchown(made, static_cast<uid_t>(-1), above.st_gid) != 0) errno = 0;
  // Only a folder takes over the set-group bit and the right to enter; a file gets reading and
  // writing. A file of 0644 in a folder of 02775 becomes 0664, a folder of 0755 there becomes
  // 02775.
  const mode_t shared = S_ISDIR(own.st_mode) ? 02077 : 0066, mode = (own.st_mode | (above.st_mode & shared)) & 07777;
  if (mode != (own.st_mode & 07777) && fchmod(made, mode) != 0) errno = 0;
}

void ShareWithFolder(const std::string &made) {
  const std::string plain = made.substr(0, made.find_last_not_of('/') + 1), above = FolderOf(plain);
  // A link is refused, else its target would get the rights; O_NONBLOCK keeps a pipe without a
  // writer from halting the program.
  const int handle = open(plain.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
  const int folder = open(above.empty() ? "./" : above.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (handle >= 0 && folder >= 0) ShareWithFolder(handle, folder);
  for (const int open : {handle, folder})
    if (open >= 0) close(open);
}

void KeepFromOthers(const std::string &file) {
  struct stat own, above;
  if (stat(FolderOf(file).c_str(), &above) != 0) return;
  if (IsShared(above)) ShareWithFolder(file);
  const auto closed = [&](mode_t writes, mode_t all) { return IsShared(above) && above.st_mode & writes ? 0 : all; };
  // Group and others each lose all rights unless the folder is shared and lets them write: a file
  // of 0664 becomes 0660 in a folder of 0775, and 0600 in one of 0755.
  const mode_t taken = closed(S_IWGRP, S_IRWXG) | closed(S_IWOTH, S_IRWXO);
  // What can't be changed is somebody else's.
  if (stat(file.c_str(), &own) == 0 && own.st_mode & taken && chmod(file.c_str(), own.st_mode & 07777 & ~taken) != 0)
    errno = 0;
}

int MakeFile(const std::string &path, int flags) {
  // O_EXCL makes sure that only a file made by this call gets new rights.
  const int handle = open(path.c_str(), flags | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (handle >= 0) ShareWithFolder(path);
  return handle;
}

int OpenOrMake(const std::string &path, int flags) {
  int handle = open(path.c_str(), flags | O_CLOEXEC);
  // Others may make or remove the file between two calls. When making fails with EEXIST it is
  // opened again, and if it has vanished by then, the loop starts anew; another error ends it.
  while (handle < 0 && errno == ENOENT && !IsDiskAway(path)) {
    handle = MakeFile(path, flags);
    if (handle >= 0 || errno != EEXIST || (handle = open(path.c_str(), flags | O_CLOEXEC)) >= 0)
      break; // else somebody made it
  }
  return handle;
}

bool AppendToFile(const std::string &path, std::string_view text) {
  const int handle = OpenOrMake(path, O_WRONLY | O_APPEND | O_NOFOLLOW);
  if (handle < 0) return false;
  while (!text.empty()) {
    const ssize_t written = write(handle, text.data(), text.size());
    if (written < 0 && errno != EINTR) break;
    // A write may take only a part, and an interrupted one counts as 0 bytes and is repeated.
    // After a failure what was already written stays in the file.
    text.remove_prefix(static_cast<size_t>(std::max<ssize_t>(written, 0)));
  }
  close(handle);
  return text.empty();
}

/*
 * Makes a folder only where the given parent exists; otherwise ENOENT is thrown. MakeNewFolder
 * calls mkdir itself and so fails when the folder is there already, while the other two go through
 * ForcePath, which accepts that.
 */
#include "base/FolderIn.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include <cerrno>
#include <sys/stat.h>

void MakeFolderIn(const std::string &folder, const std::string &name) {
  if (!DirectoryExists(folder)) throw EFileError(folder, ENOENT);
  ForcePath(AddEndSlash(folder) + name);
}

void MakeLastFolder(const std::string &path) {
  const std::string plain = path.substr(0, path.find_last_not_of('/') + 1);
  MakeFolderIn(FolderOf(plain), FileNameOf(plain));
}

void MakeNewFolder(const std::string &path) {
  const std::string plain = path.substr(0, path.find_last_not_of('/') + 1);
  if (!DirectoryExists(FolderOf(plain))) throw EFileError(FolderOf(plain), ENOENT);
  RefuseWithoutDisk(plain);
  if (mkdir(plain.c_str(), 0777) != 0) throw EFileError(plain, errno);
  ShareWithFolder(plain);
}

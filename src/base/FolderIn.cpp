#include "base/FolderIn.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include <cerrno>

void MakeFolderIn(const std::string &folder, const std::string &name) {
  if (!DirectoryExists(folder)) throw EFileError(folder, ENOENT);
  ForcePath(AddEndSlash(folder) + name);
}

void MakeLastFolder(const std::string &path) {
  const std::string plain = path.substr(0, path.find_last_not_of('/') + 1);
  MakeFolderIn(FolderOf(plain), FileNameOf(plain));
}

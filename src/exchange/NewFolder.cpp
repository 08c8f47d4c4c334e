#include "exchange/NewFolder.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"

TNewFolder::TNewFolder(const std::string &place)
    : place_(AddEndSlash(place)), path_(AddEndSlash(MakeTempFileName(FolderAbove(place_)))) {
  ForcePath(path_);
}

TNewFolder::~TNewFolder() {
  try {
    if (!path_.empty()) DelTree(path_);
  } catch (const EFileError &) {
    // A disk that fails now has failed before, and that was told.
  }
}

void TNewFolder::TakePlace() {
  const std::string former = MakeTempFileName(FolderAbove(place_));
  const bool isThere = DirectoryExists(place_);
  if (isThere) MovePath(place_, former);
  try {
    MovePath(path_, place_);
  } catch (const EFileError &) {
    if (isThere) MovePath(former, place_);
    throw;
  }
  path_.clear();
  DelTree(former);
}

// While one exists no other program replaces the files of the folder, nor does another thread. Whoever holds it may take
// it again:
//
//   const TFolderLock lock(campaignFolder);
//   if (nobody has changed anything) files.Commit(); // locks too
//
// A folder that can't be locked, or that somebody keeps for long, is used all the same: some network drives know no
// locks, and a program that hangs must not hold up the others.
#pragma once
#include "base/LockFile.h"
#include <optional>

class TFolderLock {
public:
  explicit TFolderLock(const std::string &folder);
  ~TFolderLock();
  TFolderLock(const TFolderLock &) = delete;
  TFolderLock &operator=(const TFolderLock &) = delete;

private:
  std::optional<TLockFile> file_; // none when this thread holds the folder already
};

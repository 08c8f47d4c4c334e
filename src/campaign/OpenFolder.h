// The folder of an open campaign. While one exists other programs can tell that somebody has the campaign open, also when
// this one is killed later: they neither archive nor delete nor rename it then. And it knows what became of the folder,
// since a file manager asks nobody.
#pragma once
#include "base/LockFile.h"
#include <functional>
#include <memory>

class TOpenFolder {
public:
  explicit TOpenFolder(const std::string &campaignFolder);
  ~TOpenFolder();
  TOpenFolder(const TOpenFolder &) = delete;
  TOpenFolder &operator=(const TOpenFolder &) = delete;

  /// It was moved, renamed, archived or deleted. Whatever has taken its place since isn't it.
  bool IsGone() const;
  /// Where a gone folder is now, as far as this computer can tell; else empty.
  std::string MovedTo() const;
  /// It is there, or has moved there; empty when it is gone for good.
  std::string Place() const { return IsGone() ? MovedTo() : path_; }
  /// Where its files can be had, be it from the waste; empty when nobody knows.
  std::string PathNow() const;
  /// Runs it only while nobody else has the campaign open. Files that no saved text names are perhaps somebody's who
  /// hasn't saved yet.
  void WhileAlone(const std::function<void()> &work);

private:
  const std::string path_;
  const bool hadCampaign_;
  const int handle_;
  std::unique_ptr<TLockFile> mark_;
};

/// Some program has the campaign open. Not for one that is open here: that one counts too.
bool IsOpenSomewhere(const std::string &campaignFolder);
/// Before a campaign goes from its folder: throws ETovarelle, with its name, while somebody sends it or has it open.
void RefuseWhileUsed(const std::string &campaignFolder);

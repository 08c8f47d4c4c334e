// The folder in which a service keeps its data. One service works in it at a time, and all that lies there belongs to its
// user: what root writes there by a command is given to the folder's owner, or the service couldn't read it.
#pragma once
#include <chrono>
#include <string>

class TDataFolderLock {
public:
  /// Throws ETovarelle when somebody else works in the folder for longer than this.
  explicit TDataFolderLock(const std::string &folder, std::chrono::seconds patience = {});
  ~TDataFolderLock();
  TDataFolderLock(const TDataFolderLock &) = delete;
  TDataFolderLock &operator=(const TDataFolderLock &) = delete;

private:
  int handle_ = -1;
};

/// The user to whom it belongs. Throws EFileError.
unsigned OwnerOf(const std::string &path);
/// `path`, with all below it when it is a folder, gets the owner of the data folder. Does nothing for anybody but root.
void GiveToService(const std::string &data, const std::string &path);

/// Each start makes files beside the database. A full disk has no room for them, and nobody's links would lead anywhere: so
/// some is kept, as much as there is.
void KeepReserve(const std::string &folder);
/// Half of it, as the next start may find the disk full, too. False when there is nothing left.
bool GiveUpReserve(const std::string &folder);

// What isn't saved yet of an open campaign, in the person's own data: a power cut, a crash or a killed session takes the
// program, not the work. Each is a folder that only this person can read, and belongs to one opening of one campaign:
//
//   Unsaved/XXXXXX/
//     Unsaved.ini   of which campaign, from when, and digests of two texts: this one, and the one that was saved then. It is
//                   written last: without it there is nothing
//     .working      locked while a program keeps it up to date
//     <name>/       a campaign's folder with pictures and attachments, which others may throw out of the campaign while no
//                   saved text names them
//     .list/        its list: a long one is written only when it has changed. That of the campaign comes before the saved one,
//                   which is there in case that somebody deletes the campaign
#pragma once
#include "base/LockFile.h"
#include "campaign/CampaignDocument.h"
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class TKeptFiles;

/// All that people write in a campaign, told apart from any other: neither sends nor results change it, nor the order of rows.
std::string DigestOfText(const TCampaignDocument &campaign);

class TUnsavedCopy {
public:
  /// Nothing is on the disk before the first Write. `saved` is the campaign as its folder holds it.
  TUnsavedCopy(std::string ownData, TCampaignDocument saved);
  /// Those that programs have left, the latest first. What nobody has asked for in months goes.
  static std::vector<std::shared_ptr<TUnsavedCopy>> Left(const std::string &ownData);
  ~TUnsavedCopy();
  TUnsavedCopy(const TUnsavedCopy &) = delete;
  TUnsavedCopy &operator=(const TUnsavedCopy &) = delete;

  struct TNote {
    std::string Folder, Id; // of the campaign: its place and its record
    TDateTime Time;
    int People = 0;
    bool HasList = false;        // another than the saved one
    std::string Text, SavedText; // digests
  };
  const TNote &Note() const { return note_; }
  /// The folder whose list it goes with. Empty for a campaign that is gone: another one may have taken its place.
  std::string PlaceOfList(const std::string &campaignFolder) const;
  /// Else they go with the campaign.
  bool HasPeople() const;
  /// Gives the folder of a campaign that needs no other.
  std::string MakeWhole(const std::string &campaignFolder) const;

  /// Writes what has changed since the last time: for a worker, one at a time. Throws ETovarelle; the former state is whole then.
  /// `files`: those of the campaign, whose folder may be gone.
  void Write(const TCampaignDocument &now, const TKeptFiles *files = nullptr);
  /// Puts it into `campaign`, the one that is in its folder now, which gets back the files that others have thrown out.
  /// Throws ETovarelle.
  void Restore(TCampaignDocument &campaign);
  /// Nobody needs it any more. A Write that still runs leaves nothing behind.
  void Drop();

private:
  explicit TUnsavedCopy(std::string path);
  std::string Folder() const;
  void Make();
  void WriteNote();
  void RefuseWithoutRoom(size_t bytes) const;
  void WriteList(const TCampaignDocument &now) const;

  std::string ownData_, path_; // the latter is empty until it is on the disk
  std::unique_ptr<TLockFile> lock_;
  TNote note_;
  std::optional<TCampaignDocument> saved_; // until its digest is known
  std::string text_, listDigest_;          // what was written last
  TDataList list_;
  std::mutex mutex_; // for the note on the disk
  bool isDropped_ = false;
};

// The commands on archived campaigns: several go into the archive at once, one comes back, the archives move when the
// options name another folder. Each says itself what went wrong. What they do to files is in campaign/CampaignArchive.h.
//
//   TCampaignArchives(workspace).ArchiveInLot({"Spring", "Summer"});
#pragma once
#include "campaign/CampaignArchive.h"
#include "data/ImportedList.h"
#include "session/Senders.h"
#include <memory>
#include <optional>
#include <string>
#include <vector>

class TWorkspace;
struct TMergePlaces;

/// Whatever has to be known of the campaign afterwards, here and where the archive is opened, is written down before its
/// folder goes. What belongs to another sender stays out. Throws as ArchiveCampaign does.
void PutIntoArchive(TArchiving what, const TMergePlaces &places, const TSenders::TOwnerOfLogin &ownerOf,
                    TProgress &progress);

/// One campaign of several that are to be archived.
struct TArchiveInfo {
  enum class State { ToArchive, Archived, Canceled };
  std::string CampaignName, ArchivePath;
  bool Replace = false, TellsWhoSaysNo = false;
  State State = State::ToArchive;
  std::string Problem; // why it stayed, or what the archive lacks
};

class TCampaignArchives {
public:
  explicit TCampaignArchives(TWorkspace &workspace) : w_(workspace) {}

  /// Asks, packs and shows the report; when the open campaign was among them, another is open afterwards. False when the
  /// person thought better of it before anything happened.
  bool ArchiveInLot(const std::vector<std::string> &names);
  /// For TCampaigns::LoadCampaign, which sees to the open campaign before. Asks where to. The folder of the campaign,
  /// which isn't open yet; empty when it didn't come back.
  std::string Restore(const std::string &archive);
  /// Asks first.
  void Destroy(const std::string &archive) const;

  /// The archives of the old folder go where the options say now. One that is there already is asked about.
  void CopyOnChangeArchiveFolder(const std::string &oldFolder) const;
  /// The same for a move that the end of the program interrupted.
  void FinishMove() const;

  // Taken from a campaign or an archive without opening it; both take the path of either.

  std::optional<TImportedList> ReadRecipients(const std::string &path) const;
  bool ImportHeaders(const std::string &path) const;

private:
  bool ConfirmArchiveInLot(const std::vector<std::string> &names) const;
  std::vector<TArchiveInfo> Prepare(const std::vector<std::string> &names);
  bool SaveBeforeArchiving(const std::string &name) const;
  bool ChooseArchive(TArchiveInfo &entry, const std::vector<TArchiveInfo> &others) const;
  bool HearWhoSaysNo(std::vector<TArchiveInfo> &batch) const;
  bool AskWhetherToTell(std::vector<TArchiveInfo> &batch) const;
  void CreateArchives(std::vector<TArchiveInfo> &batch) const;
  std::string AskTarget(const std::string &archive, bool &replaces) const;
  TWorkspace &w_;
};

/// A campaign to look into: its folder, or its archive unpacked for as long as this object lives.
class TCampaignToRead {
public:
  TCampaignToRead(const TWorkspace &workspace, const std::string &path,
                  const std::vector<std::string> &masks = {"*.*"});
  /// All that belongs to the message: not the people, who may be a million.
  static const std::vector<std::string> Message;
  const std::string &Folder() const { return unpacked_ ? unpacked_->Folder() : folder_; }

private:
  std::string folder_;
  std::unique_ptr<TUnpackedCampaign> unpacked_;
};

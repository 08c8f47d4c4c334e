// A campaign in the archive: a ZIP file "<name>.tvz" with everything of its folder, whose comment tells its id:
//
//   [QV_Infos]
//   CampaignID=07D8021D0B28
//
// At every moment the campaign is whole in one place at least, also when the program is killed, the disk is full or the
// person stops it. Folders that are being made or taken away have names that nobody offers as campaigns.
//
// The password of the campaign's mail server doesn't leave with it (MailPasswords.h).
//
//   ArchiveCampaign({.Folder = folder, .Archive = folders.Archives + "Spring.tvz"}, progress);
//   TUnpackedCampaign campaign(archive, folders.Campaigns, progress);
//   campaign.MoveTo(folders.Campaigns + "Spring/");
#pragma once
#include "shared/Archive.h"
#include "shared/Ask.h"
#include "shared/WorkFolder.h"
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

struct TArchiving {
  std::string Folder; // of the campaign; not the open one while it has changes
  std::string Archive;
  std::map<std::string, std::string> Told =
      {}; // files for whoever opens it, which the campaign here hasn't: name, content
  std::vector<std::pair<std::string, std::string>> LeftOut =
      {};                      // settings that name somebody else's customers: section, key
  bool Replace = false;        // an archive of that name
  bool TellsWhoSaysNo = false; // also of a list that somebody else has given
  CompressionMethod Method = CompressionMethod::Deflate;
  std::string OwnData = {}; // the person's, which keep the password of the mail server
  std::string Texts = {};   // the folder of the texts for some that all campaigns share
};
/// Finishes an interrupted save, packs, reads the archive again and compares; only then the folder goes. Gives the size of
/// the archive. Throws EAbort when the person stops it, else ETovarelle with a text for people: the campaign is then where it
/// was.
int64_t ArchiveCampaign(const TArchiving &what, TProgress *progress = nullptr);

/// Deletes a campaign. Only a whole folder goes: it first gets a name under which nobody looks for campaigns. Throws EFileError
/// when it stays.
void TakeAway(const std::string &folder);

/// What stands for a campaign is an archive, not its folder.
bool IsArchive(const std::string &path);

/// What the campaign in it was called.
std::string NameOfArchived(const std::string &archive);
/// [Others] "CampaignID" as the archive's comment tells it, else its settings; empty without one.
std::string IdOfArchive(const std::string &archive);

/// What an archive holds, or some of it, in a folder that bears its name and goes with this object.
class TUnpackedCampaign {
public:
  /// It lies below `parent`: the campaigns folder for a campaign that comes back, a temporary one for who only looks.
  /// Names of archives from other systems are read as the campaign's own lists have them.
  TUnpackedCampaign(const std::string &archive, const std::string &parent, TProgress *progress = nullptr,
                    const std::vector<std::string> &masks = {"*.*"});

  const std::string &Folder() const { return folder_; }
  /// It is this campaign from now on. One that is there goes in the same moment, or, when nobody has agreed to that, stays:
  /// throws EFileError.
  void MoveTo(const std::string &campaignFolder, bool mayReplace = true);

private:
  const TWorkFolder work_;
  const std::string folder_;
};

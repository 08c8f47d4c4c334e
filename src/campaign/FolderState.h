// What has become of the folder of the open campaign: a file manager asks nobody, and disks and shares come and go. Only of
// a folder that is there may anything be read or written.
#pragma once

#include <string>

class TCampaign;
class TOpenFolder;

enum class FolderState {
  There,
  Away,  // its disk or share can't be reached, or doesn't answer: it comes back as it was, so whoever needs it waits
  Moved, // or renamed: TOpenFolder::MovedTo says where it is
  Gone   // deleted or archived, or moved by another computer: the folder of all campaigns is there, this one isn't
};

/// Looks at the disk, but waits for no share that hangs. There also while no campaign is open.
FolderState StateOfFolder(const TCampaign &campaign);
FolderState StateOfFolder(const std::string &campaignFolder, const TOpenFolder &place);

/*
 * Tells whether a campaign's folder is there, moved, gone or just out of reach, from the state of
 * its disk and what TOpenFolder knows.
 */
#include "campaign/FolderState.h"
#include "base/Disks.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/Campaign.h"

FolderState StateOfFolder(const TCampaign &campaign) {
  const TOpenFolder *place = campaign.Place();
  return place ? StateOfFolder(campaign.Folder, *place) : FolderState::There;
}

FolderState StateOfFolder(const std::string &campaignFolder, const TOpenFolder &place) {
  // The disk has to be asked first: while it is away, a missing folder would prove nothing, and
  // Gone would be a false alarm.
  if (StateOfDisk(campaignFolder) != DiskState::There) return FolderState::Away;
  if (!place.IsGone()) return FolderState::There;
  if (!place.MovedTo().empty()) return FolderState::Moved;
  const std::string above = FolderAbove(campaignFolder);
  return DirectoryExists(above) ? FolderState::Gone : FolderState::Away; // nobody deletes all campaigns at once
}

#include "workspace/StoredSending.h"
#include "base/Errors.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FolderState.h"
#include "campaign/Record.h"
#include "campaign/SaveSending.h"
#include "recipients/Recipients.h"
#include "routing/SessionPeople.h"
#include "shared/Loc.h"
#include "workspace/CampaignNames.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include <filesystem>

namespace {

/// The run has heard from the platform that it delivers, and has counted that; its note lay in the folder that is gone.
void ConfirmSession(const TCampaign &campaign, const std::string &place) {
  const std::string &ids = campaign.Preferences.Routing.Ids;
  const std::string latest = ids.substr(ids.rfind(';') + 1); // npos + 1 is 0
  if (campaign.Preferences.SendCount > campaign.Seen.Sending.SendCount && IsRoutingId(latest))
    TSessionPeople(place, latest).Confirm();
}

/// A send that ended while the folder was away couldn't say so there, and would be counted as one that was interrupted.
void EndInRecord(TRecord &record) {
  try {
    record.Read();
    record.Settle();
  } catch (const EFileError &) { // it has gone again
  }
}

/// All that the open campaign holds, in a folder of its own.
bool SaveAnew(TWorkspace &workspace, const std::string &folder) {
  TCampaignDocument document = workspace.Campaign.Copy();
  MakeNewFolder(folder);
  MakeCampaignFolders(folder);
  workspace.Campaigns.Unsaved().Files().PutBack(folder);
  document.ChangeRootFolder(folder);
  return document.Save(folder, workspace.Ask);
}

} // namespace

std::string StoreSending(TWorkspace &workspace, bool hasReachedPeople) {
  TCampaign &campaign = workspace.Campaign;
  const FolderState state = StateOfFolder(campaign);
  if (state == FolderState::Away) {
    campaign.SetDirty(true); // nobody leaves it before all is stored
    workspace.Watch.WhenBack([&workspace, hasReachedPeople] {
      if (workspace.Recipients.EmailsDbMerge()) StoreSending(workspace, hasReachedPeople);
    });
    return LocFormat("qsSentFolderAway", campaign.Name());
  }
  if (state == FolderState::There) {
    const bool isListSaved = !campaign.Recipients.IsDirty();
    if (!SaveSending(campaign, workspace.Ask)) {
      campaign.SetDirty(true); // nobody leaves it before all is stored
      return "";
    }
    if (isListSaved) campaign.SetDirty(false);
    if (campaign.Record) EndInRecord(*campaign.Record);
    return "";
  }
  const std::string former = campaign.Folder, name = campaign.Name(),
                    place = PlaceNow(campaign, workspace.Folders.Campaigns);
  if (place.empty() && !hasReachedPeople) return LocFormat("qsSendFolderGone", name);
  const std::string folder =
      !place.empty()
          ? place
          : workspace.Folders.Campaigns +
                ProposeCampaignName({.Numbered = true, .OpenCampaign = campaign.Folder}, workspace.Folders) + "/";
  try {
    TCampaignDocument sending = campaign.Copy();
    sending.Folder = place;
    if (!place.empty()) ConfirmSession(campaign, place);
    const bool isStored = place.empty() ? SaveAnew(workspace, folder) : SaveSending(sending, workspace.Ask);
    TRecord record(RecordPlacesOf(folder, campaign.Id, campaign.OwnData));
    if (isStored) EndInRecord(record);
    if (isStored && workspace.Campaigns.Open(folder, place.empty())) {
      std::error_code ignored;
      std::filesystem::remove(former, ignored); // its name is free again when nothing is left there
      return LocFormat(place.empty() ? "qsSentFolderDeleted" : "qsSentFolderMoved", name, LastFolder(folder));
    }
  } catch (const ETovarelle &error) {
    workspace.Ask.Tell(error.what(), Picture::Error);
  }
  campaign.SetDirty(true); // it still knows everybody, and asks before it goes
  return LocFormat("qsSendFolderGone", name);
}

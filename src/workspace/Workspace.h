// What all pages share: the open campaign, what the program is doing, its options, settings and folders. There is one
// for each run, made at the start and handed to whoever needs it. It needs no window:
//
//   TWorkspace workspace(settings, ask, dialogs);
//   workspace.CheckWorkFolders();
//   workspace.Campaigns.LoadCampaign(folder);
//   const TMessageSnapshot message = workspace.Snapshot(BuildPurpose::Send);
#pragma once
#include "campaign/Campaign.h"
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "shared/Ask.h"
#include "shared/Folders.h"
#include "shared/Services.h"
#include "shared/Settings.h"
#include "workspace/AppFlags.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/CampaignIds.h"
#include "workspace/Campaigns.h"
#include "workspace/MessageBuilds.h"
#include "workspace/Options.h"
#include "workspace/ProgramSettings.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/Signatures.h"
#include <functional>

class TWorkspace {
public:
  TWorkspace(TSettings &settings, TAsk &ask, TCampaignDialogs &dialogs);
  TWorkspace(const TWorkspace &) = delete;
  TWorkspace &operator=(const TWorkspace &) = delete;

  TSettings &Settings;
  TAsk &Ask;
  TCampaignDialogs &Dialogs;

  TAppFlags Flags;
  TFolders Folders;
  TProgramSettings Program;
  TOptions Options;
  TSignatures Signatures;
  TCampaignIds CampaignIds;
  TRecentCampaigns RecentCampaigns;
  TCampaign Campaign;
  TRecipients Recipients{Campaign, Ask}; // what people do to its list
  TCampaigns Campaigns{*this};           // opening, saving, copying, deleting

  TCheats Cheats; // other servers, for developers
  TJobs Jobs{Ask};
  TInternetContext Internet;
  TTrackingActions Tracking{Jobs, Internet, Folders.ApplicationData()}; // the online services
  TMessageBuilds MessageBuilds{*this}; // the size of the message, and whole messages for previews

  /// Makes sure that the program can work in its folders, and reads what lies there. False when the person gave up
  /// on one: the program has to close.
  bool CheckWorkFolders();
  /// After the options dialog, and once at the start.
  void ReadOptionsAffichage();
  /// Puts the data files in place that people may change or services renew, and reads those that hold for all rooms.
  void CopyDataFiles();
  /// Copies the example campaign, once for each person, even when it is deleted later.
  void CopyExampleCampaign();
  /// Stores what the next run begins with.
  void WriteRegisters();

  /// "Tovarelle 3 : Spring"
  std::string CaptionTitle() const;
  /// Everything that building the open campaign's message needs.
  TMessageSnapshot Snapshot(BuildPurpose purpose, SendMode mode = SendMode::Direct) const;

private:
  /// A failure is told, and the program goes on.
  void Try(const std::function<void()> &work);
  bool CheckFolder(std::string &folder, const char *label);
};

// All rooms of the program put together: the session that they share, and one object for each room's commands. It needs
// no window:
//
//   TWorkspace workspace(settings, ask, dialogs);
//   workspace.CheckWorkFolders();
//   workspace.Campaigns.LoadCampaign(folder);
#pragma once
#include "session/Session.h"
#include <functional>
#include <memory>

class TBlacklists;
class TCampaignDialogs;
class TCampaigns;
class TCampaignWatch;
class TCheats;
class TCollections;
class TConditionalContents;
class TInternetContext;
class TListSources;
class TRecentCampaigns;
class TRecipients;
class TRoutingSessions;
class TSendSession;
class TSpelling;
class TSqlImports;
class TTrackingActions;

class TWorkspace : public TSession {
  struct TRooms;
  std::unique_ptr<TRooms> rooms_;

public:
  TWorkspace(TSettings &settings, TAsk &ask, TCampaignDialogs &dialogs);
  ~TWorkspace();

  // Each of these has a header of its own, which those who use it include: this one stays light, since every window
  // sees it.
  TCampaignDialogs &Dialogs;
  TRecentCampaigns &RecentCampaigns;
  TRecipients &Recipients;        // what people do to the list
  TListSources &Sources;          // where lists come in from
  TBlacklists &Blacklists;        // who isn't written to
  TSqlImports &SqlImports;        // lists from databases
  TConditionalContents &Contents; // texts that only some people read
  TSpelling &Spelling;            // right and wrong words
  TCampaigns &Campaigns;          // opening, saving, copying, deleting
  TCampaignWatch &Watch;          // what others do to the open one

  TCheats &Cheats; // other servers, for developers
  TInternetContext &Internet;
  TTrackingActions &Tracking;        // the online services
  TCollections &Collections;         // bounces and complaints that come in
  TRoutingSessions &RoutingSessions; // campaigns that the platform delivers
  TSendSession &Sending;

  /// Makes a photo as small as a mail needs it. Given by the room of pictures; texts beside the message use it.
  std::function<std::string(const std::string &folder, const std::string &file)> LightenPicture;

  /// Makes sure that the program can work in its folders, and reads what lies there. False when the person gave up
  /// on one: the program has to close.
  bool CheckWorkFolders();
  /// Puts the data files in place that people may change or services renew, and reads those that hold for all rooms.
  void CopyDataFiles();
  /// Copies the example campaign, once for each person, even when it is deleted later.
  void CopyExampleCampaign();

  /// "Tovarelle 3 : Spring"
  std::string CaptionTitle() const;

private:
  /// A failure is told, and the program goes on.
  void Try(const std::function<void()> &work);
  bool CheckFolder(std::string &folder, const char *label);

  bool mayOnlyLook_ = false; // at the campaigns, and at what lies beside them
};

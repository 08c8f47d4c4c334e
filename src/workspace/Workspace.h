// All rooms of the program put together: the session that they share, and one object for each room's commands. It needs
// no window:
//
//   TWorkspace workspace(settings, ask, dialogs);
//   workspace.CheckWorkFolders();
//   workspace.Campaigns.LoadCampaign(folder);
#pragma once
#include "contents/ConditionalContents.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "exchange/sheets/ListSources.h"
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "session/Session.h"
#include "shared/Services.h"
#include "spelling/Spelling.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/Campaigns.h"
#include "workspace/RecentCampaigns.h"
#include <functional>

class TWorkspace : public TSession {
public:
  TWorkspace(TSettings &settings, TAsk &ask, TCampaignDialogs &dialogs);

  TCampaignDialogs &Dialogs;
  TRecentCampaigns RecentCampaigns;
  TRecipients Recipients{Campaign, Ask};     // what people do to the list
  TListSources Sources;                      // where lists come in from
  TBlacklists Blacklists{*this, Recipients}; // who isn't written to
  TConditionalContents Contents{*this};      // texts that only some people read
  TSpelling Spelling{*this};                 // right and wrong words
  TCampaigns Campaigns{*this};               // opening, saving, copying, deleting

  TCheats Cheats; // other servers, for developers
  TInternetContext Internet;
  TTrackingActions Tracking{*this, Internet};                            // the online services
  TCollections Collections{*this, Tracking, Cheats};                     // bounces and complaints that come in
  TRoutingSessions RoutingSessions{*this, Tracking, Recipients, Cheats}; // campaigns that the platform delivers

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
  /// What a send needs of other rooms.
  class TRoomsForSending : public TSendRooms {
  public:
    explicit TRoomsForSending(TWorkspace &workspace) : w_(workspace) {}
    bool SaveCampaign() override;
    TRowlistsAnswer CreateRowlists(bool refreshSql) override;
    std::string PublishWebCopy(const TTestAddresses &tests, bool isTest,
                               std::shared_ptr<const TRowlists> lists) override;
    void DeleteDatasOf(const std::vector<std::string> &addresses) override;

  private:
    TWorkspace &w_;
  };
  TRoomsForSending roomsForSending_{*this};

public:
  TSendSession Sending{*this, Tracking, Recipients, RoutingSessions, roomsForSending_};

private:
  /// A failure is told, and the program goes on.
  void Try(const std::function<void()> &work);
  bool CheckFolder(std::string &folder, const char *label);
};

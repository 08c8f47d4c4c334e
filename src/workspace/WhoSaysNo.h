// Who has unsubscribed or complained since the last time, by any message and on any computer: each send asks for it, first
// while the person is there, then again and again until its last message.
#pragma once
#include "jobs/Jobs.h"
#include "sending/SendDialogs.h"
#include <QTimer>
#include <chrono>
#include <functional>
#include <span>
#include <string>

class TWorkspace;

/// Before the checks of a send. Throws EAbort when the person doesn't want to send without an answer of the service, and
/// ETovarelle when the send couldn't begin without it. A planned send doesn't need one: it asks again at its time. But a mailbox
/// that can't be read now will hardly be so at night.
void HearWhoSaysNo(TWorkspace &workspace);
/// Before archives of these campaigns, of which none is somebody else's, tell others who wants nothing more. Why the latest "no"s
/// are missing; else empty. Throws EAbort when the person stops it, and ETovarelle.
std::string HearForArchives(TWorkspace &workspace, std::span<const std::string> campaignFolders);
/// For a send that is about to begin, whose message people may unsubscribe by from now on. Each call asks the service,
/// renews the blacklists in use that come from databases, and reads all lists. On any thread; it needs nothing of the
/// workspace.
std::function<TRowlistsAnswer()> ReaderOfLists(TWorkspace &workspace);
/// Asks again and again as long as the program is open. When the service's keeper has to bring back an older state, only what
/// a program has heard is known afterwards.
class THearing {
public:
  explicit THearing(TWorkspace &workspace, std::chrono::milliseconds interval = std::chrono::seconds(20));

private:
  void Ask();

  TWorkspace &w_;
  QTimer timer_;
  TJobHandle asking_;
};
/// For a planned send at its time, also for its people that a database names.
std::function<TSendRooms::TLatest()> LatestForPlanned(TWorkspace &workspace);

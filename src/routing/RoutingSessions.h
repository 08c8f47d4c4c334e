// The open campaign's sessions at the routing platform: what a page shows of them, and what follows from it. The platform's
// servers are asked each minute, more often while a session is about to begin or to end, only while somebody looks (SetShown) or
// the campaign waits for the end of one, and never for a session that has ended.
//
// What an answer changes in the campaign happens here: a session that begins to leave can't be taken back any more, one
// that was stopped frees its people, one that has ended is written down.
#pragma once
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "routing/RoutingCounters.h"
#include "routing/RoutingPlatform.h"
#include "routing/RoutingRecords.h"
#include "session/Session.h"
#include "shared/Ini.h"
#include "shared/Services.h"
#include <QObject>
#include <QTimer>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TOpenSessions;
class TSessionPeople;

struct TRoutingSession {
  std::string Id;
  RoutingState State = RoutingState::Waiting;
  std::string Date;              // "25/12/2026 10:00"
  std::optional<int> Recipients; // none: not told
  std::optional<int> Npai;       // recipients who couldn't be reached
  std::optional<int> Percent;    // of those who were written to
  std::optional<int> Reason;     // why it was stopped
  std::string AuthId;            // empty: it can't be cancelled
  std::string Server;            // address of the server that knows it, ending with "/"
  TDateTime SendDate, EmitDate;  // of a scheduled one, when this campaign knows them
  std::string Problem = {};      // why it doesn't leave, or go on
  int HeldUp = 0;                // how many people Problem is about; 0 when the platform doesn't say
  std::string Awaited = {};      // whose computers must first tell the restored platform who has said no
  int LeftOut = 0;               // people whom it hasn't reached, as they had been blocked or deleted by then
  int Undelivered = 0;           // of Npai, who may have the message another time
  int Waiting = 0;               // people whom it has still to write to
  bool MayStop = false;          // it is known here to whom it is still being sent
  bool HasForgotten = false;     // the platform was restored since: Npai may lack some

  /// The platform has lost what it knew of it, and doesn't know who got it. One that is held waits for the answer to whether
  /// it leaves all the same.
  bool IsInterrupted() const;
  /// By somebody here, before it had reached everybody.
  bool IsCutShort() const;
  /// The page that cancels it or takes that answer, for the browser; empty when there is none.
  std::string CancelUrl() const;
  /// Of a scheduled one: how much of its waiting time has passed, and what is left ("1 h 05 min"). Empty for others.
  int PercentWaited(TDateTime now = TDateTime::Now()) const;
  std::string TimeLeft(TDateTime now = TDateTime::Now()) const;
};

class TRoutingSessions : public QObject {
  Q_OBJECT
public:
  TRoutingSessions(TSession &session, TTrackingActions &tracking, TRecipients &recipients, const TCheats &cheats);

  /// What the folder tells of a campaign that is opened next. On any thread, while this one waits. Throws EFileError.
  void ReadAhead(const std::string &campaignFolder);

  /// Newest first. Sessions that no server has told of yet aren't among them.
  const std::vector<TRoutingSession> &Items() const { return items_; }
  const TRoutingSession *Find(std::string_view id) const;
  /// The latest that hasn't written to all its people, as far as anybody knows here. Tests don't count.
  const TRoutingSession *UnderWay() const;
  /// Somebody of the platform looks at a session, or it waits for an answer: no other may begin.
  bool IsModerated() const;
  bool WaitsForAnswer() const;

  /// Somebody sees the sessions, or a page that depends on them.
  void SetShown(bool shown);
  /// Asks now, if somebody looks.
  void Refresh();
  /// Asks now in any case, once.
  void Ask();
  /// Asks the person, then cancels it, or what is left of it once it has begun. It stays so when the platform is restored from
  /// an earlier backup.
  void Cancel(const std::string &id);
  /// Once everybody was included again only the list that all campaigns share knows them.
  std::vector<std::string> PeopleOf(const std::string &id) const;
  /// How many people the platform couldn't reach, as far as it has told, without those who may have the message another time.
  /// Tests don't count.
  int UnreachedPeople() const;
  /// How many count as reached though the platform has still to write to them, as far as it has told.
  int WaitingPeople() const;
  /// The platform has still to tell how a session has ended, or whom it couldn't reach.
  bool OwesAnswer() const;

  /// Whom the platform couldn't reach in a session: people who are among the bounces by now, and the others.
  struct TRefused {
    std::vector<std::string> Missing, Undelivered;
  };
  using TOnRefused = std::function<void(const std::optional<TRefused> &refused)>;
  /// Finds them in the background; none when the platform doesn't tell. Given by the workspace.
  std::function<TJobHandle(const std::string &id, TOnRefused then)> FindRefused;

  // For a send
  /// The platform that takes campaigns; none while the account service hasn't named it at its present address.
  std::shared_ptr<TRoutingPlatform> Platform() const { return Platform(session_.Account); }
  /// The one that another answer of the account service names.
  std::shared_ptr<TRoutingPlatform> Platform(const TAccountAnswer &account) const;
  /// Tests bring their own.
  std::function<std::shared_ptr<TRoutingPlatform>()> MakePlatform;
  bool HasScheduled();
  /// `message`: what a scheduled one holds.
  void AddSession(const std::string &id, TDateTime scheduled, bool isTest = false, const std::string &message = "");
  /// It never came about.
  void DeleteFromRoutIDs(const std::string &id);
  /// Asks the platform what became of uploads that it never confirmed, and frees the people of those that it won't
  /// deliver. `onEnd` comes always, at once when there are none.
  void ResolveUploads(std::function<void()> onEnd);
  std::vector<std::string> UploadsInDoubt() const;

  // While a session waits for its time at the platform
  /// Also those that others have planned since the campaign was opened here.
  const std::vector<TDelayedRoutingID> &Waiting();
  /// None when the account service doesn't name it. Who drops the handle doesn't hear of it.
  [[nodiscard]] TJobHandle FindPlatform(std::function<void(std::shared_ptr<TRoutingPlatform>)> then);
  /// Takes back what hasn't begun to leave. Refused when it worked: then a restored platform hears it again, whatever becomes
  /// of this program. `then` isn't called once another campaign is open.
  void Withdraw(const std::string &id, std::function<void(RoutingVerdict)> then);
  /// Nobody gets the session: its people are free again.
  void Withdrawn(const std::string &id);
  /// Frees those whom the platform has left out of it, also while the campaign was closed: whom programs have told it of, and
  /// `more`. False when that has to wait.
  bool FreeLeftOut(const std::string &id, const std::vector<std::string> &more = {});

  /// People of a lost session who shall get the message again.
  void FreeLost(const std::vector<std::string> &people);

signals:
  /// The platform was restored from a backup, or is another one, and doesn't know this session. Planned for a later time than
  /// that, it won't leave: its people are free again. Else, or when a session has ended so, nobody knows whether `people` have
  /// got it: they still count as reached.
  void Lost(TDateTime planned, const std::vector<std::string> &people);
  /// The platform has left out so many people of a session.
  void PeopleFreed(const std::string &id, int people);
  /// The bounces have people of a session whom the platform couldn't reach.
  void PeopleMissing();
  /// Anything of Items or IsModerated.
  void Changed();
  /// Once a second while scheduled sessions are shown: their time left.
  void TimeLeftChanged();

private:
  struct TVerdicts {
    std::vector<std::pair<std::string, RoutingVerdict>> Items;
  };
  void LoadCampaign();
  int CountPeople(int (*of)(const TRoutingSession &session)) const;
  std::vector<std::string> Ids() const;
  std::vector<std::string> Servers() const;
  void Answered(const TNumbersAnswer &answer);
  void Take(const std::string &id, const std::string &server, const TIni &answer);
  void TakeFinished(const TFinishedRoutingID &record);
  void Finish(const TRoutingSession &session, std::vector<std::string> doubtful);
  bool HasRefused(const TRoutingSession &session) const;
  void TakeRefused(TRoutingSession session, const TRefused &refused, const std::vector<std::string> &doubtful);
  void Put(TRoutingSession session);
  bool Follow(const TRoutingSession &session, const std::vector<std::string> &leftOut = {});
  bool IsListInUse() const;
  bool Free(const std::vector<std::string> &people);
  bool FreeOf(const std::string &id, const std::vector<std::string> &people, const char *why);
  void SaveTold(bool wasDirty);
  void Confirm(const TSessionPeople &people);
  void CountSent(int more);
  void StopRest(const std::string &id);
  void Stopped(const TRoutingSession &session, const std::vector<std::string> &people);
  void WriteHistory(const std::string &id, const std::string &line, const std::vector<std::string> &details = {});
  void AskForVerdicts(const std::shared_ptr<TRoutingPlatform> &platform, std::function<void()> onEnd);
  void TakeVerdicts(const TVerdicts &verdicts);
  void EndRound();
  bool IsElsewhere(const std::string &id) const;
  std::string DateOfLost(const std::string &id, TDateTime planned, const TOpenSessions &open) const;
  void Lose(const std::string &id, TDateTime since);
  void Clock();
  void SaveDelayed();
  void Try(const std::function<void()> &work);

  TSession &session_;
  TTrackingActions &tracking_;
  TRecipients &recipients_;
  const TCheats &cheats_;
  struct TStored {
    std::string Folder;
    TRoutingRecords Records;
    bool AreOwed = false; // people of sessions
  } ahead_;
  TRoutingRecords records_;
  TRoutingCounters counters_;
  std::vector<TRoutingSession> items_;
  size_t pending_ = 0; // servers that still owe an answer
  bool serverFailed_ = false, isShown_ = false;
  std::string failure_;                        // what the person can do about it
  std::set<std::string> answered_;             // ids of this round
  std::map<std::string, TDateTime> unknown_;   // ids that a platform doesn't know, which has lived since then
  std::map<std::string, std::string> leftOut_; // by id: whom the platform has left out of it, and who are free again
  std::string lastError_;
  QTimer refresh_, clock_;
  TDateTime clockTime_; // when it has last ticked
  TJobHandle finding_, resolving_, withdrawing_, statistics_;
  std::map<std::string, TJobHandle> refused_; // by session
};

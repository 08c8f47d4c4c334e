// One send, from the button to its last line in the history. All that pages know of a send is this object: they call its
// commands, show its Progress and follow its signals.
//
//   Idle -> Checking -> Registering -> Waiting -> Sending <-> Paused -> Ending -> Idle
//                                             `-> HandingOver ------`
//
//   Checking     questions and the look at every recipient, behind a window with progress. Giving up leads to Idle.
//   Registering  the online service is asked; its answers come by themselves. Abort leads to Idle.
//   Waiting      for a scheduled time, by the clock on the wall. Abort leads to Ending.
//   Sending      a TMailRun works on its own thread. Pause and Abort act between two messages.
//   HandingOver  the whole campaign travels to the relay or the routing platform, by a TPlatformRun. Abort stops it.
//   Ending       who was reached is merged into the list, counters and history are stored, then Idle.
//
// A crash at any moment leaves the record of reached people, which the campaign reads when it is opened again. While a
// session isn't Idle, AppFlag::Sending keeps pages, menus and the program's end closed.
#pragma once
#include "base/LockFile.h"
#include "routing/RoutingPlatform.h"
#include "sending/BlockedMeanwhile.h"
#include "sending/KeptRoom.h"
#include "sending/MailRun.h"
#include "sending/PlannedSend.h"
#include "sending/SendChecks.h"
#include "sending/SendRegistration.h"
#include "sending/SendReport.h"
#include "sending/ServerSearch.h"
#include "sending/WaitingSessions.h"
#include <QObject>
#include <QTimer>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

enum class SendStage { Idle, Checking, Registering, Waiting, Sending, Paused, HandingOver, Ending };

/// What the progress page shows.
struct TSendView {
  SendStage Stage = SendStage::Idle;
  bool IsTest = false;
  TMailProgress Mail;
  TRowFaults Faults; // whom the checks have left out
  TDateTime ScheduledTime;
  std::string TimeLeft; // until a scheduled start, or the end of a pause
  std::string Waiting;  // who hasn't got it, and why, see TSendReport
  THistoryNode Session; // its heading in the history
};

class TSendSession : public QObject {
  Q_OBJECT
public:
  TSendSession(TSession &session, TTrackingActions &tracking, TRecipients &recipients, TRoutingSessions &routing,
               TSendRooms &rooms);
  ~TSendSession() override;

  /// Set by the windows that have these dialogs.
  TSendDialogs *Dialogs = &nobody_;
  /// Servers get time to recover; those of tests need none.
  std::chrono::milliseconds RetryPause{3000}, ConfirmPause{5000};
  /// Before people whom the server has put off are tried again.
  std::chrono::seconds LaterPause{300};
  /// How long a send looks whether others who wrote just now go on.
  std::chrono::seconds OthersPatience{30};
  /// How much later than that of another computer a planned send begins.
  std::chrono::seconds OthersStart{120};
  /// How long a planned send looks for its server before it asks, and goes on looking.
  std::chrono::seconds ServerPatience{600};
  /// How long after its time a planned send leaves without a question, when the machine has slept meanwhile.
  std::chrono::seconds LongAfter{300};
  /// How often it is looked who has said no meanwhile, to a run and to the platform.
  std::chrono::milliseconds ListsInterval{20'000};

  /// Asks, checks and begins, unless a session runs already. To be called from posted code, since it opens dialogs.
  void DoSendCampaign(bool test, TDateTime scheduled = {});

  // Commands while it runs
  void Pause();
  void Resume();
  void Abort();
  /// The person wants to end the program. False when she would rather stay, as the platform would write to people whom she has
  /// blocked or deleted: it doesn't answer.
  bool MayEnd();
  /// The program ends: a run ends after its message. Waits a few seconds for it; what it reached stands in the record,
  /// which the next start reads.
  void EndAtOnce();

  SendStage Stage() const { return stage_; }
  /// What leaves, from the stage Registering on.
  const TSendOrder &Order() const { return order_; }
  const TSendView &View() const { return view_; }
  /// Where people mend what ended the last run.
  MendAt StoppedAt() const { return mendAt_; }

  /// How many a test and a send would reach now.
  struct TDestCounts {
    int Test = 0, Send = 0;
    std::string Error; // a list of people not to write to can't be read: fewer may be reached
  };
  TDestCounts CalcDest(bool ofAllSittings = false);
  /// People whom this campaign has left to another one that was canceled since.
  void FreeWhoHasNone();

signals:
  /// Somebody wants to send. From then on no page can be chosen.
  void Begins();
  void StageChanged(SendStage stage);
  /// At most ten times a second.
  void ProgressChanged();
  void HistoryChanged();
  /// "OK", or why it stopped; empty when it never began.
  void Ended(const std::string &status);

private:
  struct TRunEnd {
    std::string Status;
    MendAt Place = MendAt::Nowhere;
    bool HasLoggedIn = false;
  };
  void Checked(std::optional<TSendOrder> order);
  // Empty when the send goes on, else why not.
  std::string WhyNoWebCopy(const std::string &error);
  std::string TryWebCopy();
  std::string PublishWebCopy();
  void PublishLater(const std::string &refusal);
  void Refuse(const std::string &text);
  bool MayStart(bool test);
  void Register();
  void RememberStart();
  void ForgetStart();
  void Registered(bool ok, const std::string &error);
  void Begin();
  void WaitForTime();
  void HearWhileWaiting(TDateTime now);
  void AskForLatest();
  void LeaveAsPlanned(TSendRooms::TLatest latest);
  bool MayLeaveUnheard(TSendRooms::TLatest &latest);
  std::vector<TDataList> TakeLatest(const TSendRooms::TLatest &latest);
  bool MayLeaveChanged();
  void TryLogin();
  bool MayLeaveLate();
  TJobHandle LookForServer(std::chrono::seconds patience, std::function<void(TServerSearch &)> onEnd);
  void FindServer();
  void ServerFound(const TServerSearch &result);
  void HearOfOthers();
  bool IsSentMeanwhile();
  bool IsAlone() const;
  /// What ends by itself is only over when a person has read why; an answer needs no word of it.
  enum class EndedBy { Itself, Person, Answer };
  void CancelPlan(EndedBy cause = EndedBy::Person);
  void BeginFirstSending();
  void BeginsNow();
  void EndFirstSending();
  void StartRun();
  std::shared_ptr<TSendRun> RunFor(SendMode engine);
  void Start(std::shared_ptr<TSendRun> run);
  void RunEnded(const std::string &status);
  /// What stops a relay from sending this campaign; empty when nothing does.
  std::string WhyNotRelay();
  void DecideAboutDoubtful();
  void EndPlatformRun();
  TMailPlan Plan() const;
  void ShowRun();
  void EndRun(const std::string &status, EndedBy cause = EndedBy::Itself);
  void History(std::string_view line);
  void SetStage(SendStage stage);
  void GiveUp();
  void Finish(const std::string &status);
  TDateTime Scheduled() const { return order_.Numbers.ScheduledSendDate; }
  bool IsRouted() const { return session_.Campaign.Preferences.Routing.Use; }

  TSession &session_;
  TTrackingActions &tracking_;
  TRecipients &recipients_;
  TRoutingSessions &routing_;
  TSendRooms &rooms_;
  TSendDialogs nobody_;
  TSendChecks checks_;
  TSendRegistration registration_;
  TSendReport report_;
  TWaitingSessions waiting_;
  TBlockedMeanwhile blocked_;

  SendStage stage_ = SendStage::Idle;
  TSendView view_;
  TSendOrder order_; // while the session isn't Idle or Checking
  QTimer clock_;     // of a scheduled start, then of the progress
  std::shared_ptr<TSendRun> run_;
  std::optional<TKeptRoom> room_; // while it runs
  bool endsWithProgram_ = false;
  struct TReplaced {
    TPlannedSend Plan;
    std::string Message; // the digest of what shall leave instead
  };
  struct TAgreed {
    TPlannedSend Send;
    std::vector<TPlannedSend> Former; // of the same campaign: they are still asked about when this one is refused
  };
  std::optional<TAgreed> agreed_;             // while the online service is asked
  std::optional<TReplaced> replaced_;         // a session that was withdrawn, until this one begins
  MendAt mendAt_ = MendAt::Nowhere;           // what stopped it
  std::string plannedMessage_;                // its digest when the send began to wait
  std::unique_ptr<TLockFile> planMark_;       // while it waits
  std::chrono::steady_clock::time_point due_; // when its time had come
  int sentWhenPlanned_ = 0;                   // people
  TSmtpSetup plannedSender_;
  bool isLoginKnown_ = false;                  // its server has taken the login
  std::vector<std::string> plannedWithout_;    // what only other computers have
  std::string routingId_;                      // of a session of the routing platform
  std::shared_ptr<TRoutingPlatform> platform_; // that takes it
  std::optional<int> reachedBefore_;           // people, when the campaign was never sent before
  TJobHandle job_, login_, search_, hearing_;
  TDateTime nextHearing_;
};

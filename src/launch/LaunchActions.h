// What each start of the program does before a campaign opens: lists from databases are renewed, results, bounces and
// complaints come in, old campaigns go into the archive, and the lists of who isn't written to are copied.
//
// One step follows the other from the event loop, and whatever takes time runs on a thread: windows stay alive. A step
// that fails says so and leaves the next ones alone. It needs no window; TFormLaunchActions shows it.
//
//   TLaunchActions actions(workspace, log, {.Open = campaigns});
//   QObject::connect(&actions, &TLaunchActions::Ended, ...);
//   actions.Start();
#pragma once
#include "launch/LaunchDownloads.h"
#include "launch/LaunchLog.h"
#include <QDeadlineTimer>
#include <QTimer>

struct TTrackingAnswer;

/// The parts that people see, in their order.
enum class LaunchPart { None = -1, Blacklists, Results, Bounces, Abuses, Archive, Backup };
struct TLaunchPartInfo {
  LaunchPart Part;
  const char *Title; // language key
};
extern const TLaunchPartInfo LaunchParts[6];
enum class LaunchState { Waiting, Running, Done, Failed };

struct TLaunchStep {
  const char *Name;
  LaunchPart Part;
  const char *Title; // language key; empty: it speaks for itself
  bool IsWanted;     // else it is skipped, which people read
  bool EndsPart;
  std::function<void()> Run; // calls End, now or later
};

class TLaunchActions : public QObject {
  Q_OBJECT
public:
  struct TInfos {
    std::vector<std::string> Open = {}; // folders of campaigns that are about to open
    bool DownloadTrackingNow = false;   // though the option is off
  };
  TLaunchActions(TWorkspace &workspace, TLaunchLog &log, TInfos infos);
  ~TLaunchActions() override;

  /// There is something to fetch or to tidy up. A new person's first start has nothing.
  bool HasWork() const;
  void Start();
  bool HasEnded() const { return next_ > steps_.size(); }
  /// The account service has answered, or won't: some steps wait for that. Without a call they wait as long as an answer
  /// may take.
  void AccountAnswered(const TTrackingAnswer &answer);
  /// The person goes on without waiting: what runs ends at its next step, and the next start does the rest.
  void Leave();

  const std::vector<TLaunchStep> &Steps() const { return steps_; }

signals:
  void Changed(LaunchPart part, LaunchState state);
  void Ended();

private:
  class TQuietAsk;
  void NextJob();
  void RunStep(const TLaunchStep &step);
  void Try(const std::function<void()> &run);
  void End();
  void Finish(bool isWell);
  /// Runs it on a thread; what it throws is told.
  void Work(std::function<void(TJob &)> work, std::function<void(bool isWell)> end = {});
  void WhenAccountIsKnown(std::function<void()> run);
  void GiveUpAccount();

  void BuildEmailsHash();
  void RemoveSoftBounces();
  void UpdateSQLBlacklists();
  void AskWhoUnsubscribed(std::function<void()> next);
  void ArchiveCampaigns();
  void Backuplacklists();

  TWorkspace &w_;
  TLaunchLog &log_;
  const TInfos infos_;
  const std::shared_ptr<TSilentServers> silent_ = std::make_shared<TSilentServers>();
  std::unique_ptr<TQuietAsk> ask_;
  TJobs jobs_;
  TLaunchDownloads downloads_;
  std::vector<TLaunchStep> steps_;
  LaunchPart part_ = LaunchPart::None;
  int failures_ = 0; // before the present part
  size_t next_ = 0;  // one more than there are steps at the end
  bool isLeft_ = false;
  TJobHandle job_;
  bool isAccountKnown_ = false;
  std::function<void()> waiting_;
  QDeadlineTimer accountIsDue_; // from the start on
  QTimer patience_; // runs only while something waits: others find out by themselves why the service is silent
};

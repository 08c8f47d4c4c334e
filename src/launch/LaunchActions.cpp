/*
 * Runs a fixed list of steps one after another on the interface thread and hands slow work to jobs
 * or to downloads_. NextJob picks a step, RunStep checks whether it may run, and the step's own
 * code must lead to End exactly once, at once or from a callback, since End is what queues the
 * next NextJob. A part is judged by comparing the log's failure count with the one kept in
 * failures_. Leave sets isLeft_, which makes the next NextJob close the list.
 */
#include "launch/LaunchActions.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/OpenFolder.h"
#include "deliverability/Blacklists.h"
#include "deliverability/PopSites.h"
#include "launch/DatedActions.h"
#include "launch/ListBackups.h"
#include "launch/OldCampaigns.h"
#include "launch/OnceJobs.h"
#include "online/TrackingActions.h"
#include "reports/SentMessages.h"
#include "session/CampaignIds.h"
#include "session/Senders.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/OptionsIni.h"
#include "shared/Services.h"
#include "shared/WorkFolder.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignList.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/SentFromHere.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <chrono>
#include <set>

const TLaunchPartInfo LaunchParts[6] = {{LaunchPart::Blacklists, "qsLaunchActionBlacklistsUpdate"},
                                        {LaunchPart::Results, "qsLaunchActionDownloadTracking"},
                                        {LaunchPart::Bounces, "qsLaunchActionBounces"},
                                        {LaunchPart::Abuses, "qsLaunchActionAbuses"},
                                        {LaunchPart::Archive, "qsLaunchAutoArchive"},
                                        {LaunchPart::Backup, "qsLaunchArchiveBlacklists"}};

/// Messages become lines, so that 200 campaigns with one fault don't open 200 boxes. Real questions reach the person.
class TLaunchActions::TQuietAsk : public TAsk {
public:
  TQuietAsk(TAsk &person, TLaunchLog &log) : person_(person), log_(log) {}
  TAnswer Ask(const TQuestion &question) override {
    // A box with only an OK button asks nothing, so its text becomes a failure line and the caller
    // gets the OK it waits for.
    if (question.buttons != Buttons::Ok) return person_.Ask(question);
    log_.Failure(question.text);
    return {.button = Modal::Ok};
  }
  TTextAnswer AskText(const TTextQuestion &question) override { return person_.AskText(question); }
  std::optional<int> AskChoice(const TChoiceQuestion &question) override { return person_.AskChoice(question); }
  std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &question) override {
    return person_.AskTicks(question);
  }
  std::optional<std::string> AskFile(const TFileQuestion &question) override { return person_.AskFile(question); }
  bool AskCredentials(TCredentials &credentials) override { return person_.AskCredentials(credentials); }
  void RunWithProgress(const std::string &caption, bool canStop,
                       const std::function<void(TProgress &)> &work) override {
    person_.RunWithProgress(caption, canStop, work);
  }

private:
  TAsk &person_;
  TLaunchLog &log_;
};

namespace {

/// For what asks from inside a job: that has its thread already.
class TAskOfJob : public TAsk {
public:
  explicit TAskOfJob(TJob &job) : job_(job) {}
  TAnswer Ask(const TQuestion &question) override { return job_.Ask(question); }
  // Only plain questions and credentials reach the person through the job. A text question gets
  // back its own preset value, and a choice or a file counts as not chosen.
  TTextAnswer AskText(const TTextQuestion &question) override { return {.value = question.value}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return std::nullopt; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return std::nullopt; }
  bool AskCredentials(TCredentials &credentials) override { return job_.AskCredentials(credentials); }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &work) override { work(job_); }

private:
  TJob &job_;
};

} // namespace

// Members are built in the order of their declaration, and jobs_ needs ask_ while downloads_ needs
// jobs_ and silent_, so that order in the class must stay.
TLaunchActions::TLaunchActions(TWorkspace &workspace, TLaunchLog &log, TInfos infos)
    : w_(workspace), log_(log), infos_(std::move(infos)), ask_(std::make_unique<TQuietAsk>(workspace.Ask, log)),
      jobs_(*ask_), downloads_(workspace, jobs_, log, silent_) {
  const TOptions &options = workspace.Options;
  // The downloads write their failures into the log themselves, so they can report a good end
  // here: Finish still sees the raised count and leaves out its closing line.
  const auto end = [this] { Finish(true); };
  // Which steps are wanted is settled here, so an option changed later doesn't alter it for this
  // run. For the archive 0 campaigns still means wanted; only a negative number switches it off.
  steps_ = {
      {"foreign messages", LaunchPart::None, "", true, false,
       [this] {
         Work([campaigns = w_.Folders.Campaigns,
               data = w_.Folders.ApplicationData()](TJob &) { ForgetMessagesOfOthers(campaigns, data); },
              [this](bool) { End(); });
       }},
      {"people", LaunchPart::None, "", true, false, [this] { BuildEmailsHash(); }},
      {"soft bounces", LaunchPart::None, "", true, false, [this] { RemoveSoftBounces(); }},
      {"lists", LaunchPart::Blacklists, "qsLaunchActionBlacklistsUpdate", options.OnLaunchUPDSQLBlacklists, true,
       [this] { UpdateSQLBlacklists(); }},
      {"results", LaunchPart::Results, "qsLaunchActionDownloadTracking",
       options.OnLaunchDNLTracking || infos_.DownloadTrackingNow, true,
       [=, this] { downloads_.UpdateTrackedCampaigns(end); }},
      {"bounces", LaunchPart::Bounces, "qsLaunchActionBounces", options.OnLaunchDnlKDWBounces, false,
       [=, this] { WhenAccountIsKnown([=, this] { downloads_.UpdateBouncedCampaigns(end); }); }},
      {"mail accounts", LaunchPart::Bounces, "qsLaunchActionBouncesPOP", options.OnLaunchDnlPOPBounces, true,
       [=, this] { downloads_.UpdatePOPBounces(end); }},
      {"unsubscriptions and complaints", LaunchPart::Abuses, "qsLaunchActionAbuses", true, true,
       [=, this] {
         // A chain of three: the account's answer, the question who unsubscribed, then the
         // complaints. Unless the person leaves, only the last one ends the step.
         WhenAccountIsKnown([=, this] { AskWhoUnsubscribed([=, this] { downloads_.UpdateAbuses(end); }); });
       }},
      {"archive", LaunchPart::Archive, "qsLaunchAutoArchive", options.AutoSaveNbCampaigns >= 0, true,
       [this] { ArchiveCampaigns(); }},
      {"backup", LaunchPart::Backup, "qsLaunchArchiveBlacklists", options.BlacklistArchive, true,
       [this] { Backuplacklists(); }},
  };
  patience_.setSingleShot(true);
  connect(&patience_, &QTimer::timeout, this, &TLaunchActions::GiveUpAccount);
}

// Defined here because TQuietAsk is complete only from here on, and unique_ptr needs that to
// delete it.
TLaunchActions::~TLaunchActions() = default;

// The first thing found is enough. The sample campaign and list files of 0 bytes don't count, so a
// folder that holds only these gives no work.
bool TLaunchActions::HasWork() const {
  const std::string &campaigns = w_.Folders.Campaigns, &lists = w_.Folders.Blacklists;
  const auto isOwn = [&](const TSubFolder &folder) {
    return ReadCampaignDateFromINI(campaigns + folder.name + "/" + CampaignFile::Preferences) !=
           TCampaignPreferences::SampleId;
  };
  if (std::ranges::any_of(GetFolders(campaigns), isOwn)) return true;
  if (std::ranges::any_of(GetFiles(lists, "*.*"), [](const std::string &file) { return FileSize(file) > 0; }))
    return true;
  return FileExists(w_.Folders.ApplicationData() + TPOPSites::FileName) ||
         (w_.Blacklists.SqlLists && !w_.Blacklists.SqlLists->AutoUpdateLists().empty());
}

void TLaunchActions::Start() {
  constexpr int moment = 1000; // the answer itself may tell what is wrong
  accountIsDue_.setRemainingTime(w_.Options.TimeOut_Com + moment);
  QTimer::singleShot(0, this, &TLaunchActions::NextJob);
}

void TLaunchActions::NextJob() {
  if (next_ >= steps_.size() || isLeft_) {
    // One more than the size tells an ended run from one whose last step still works: with 10
    // steps, next_ is 10 during the last and 11 afterwards.
    next_ = steps_.size() + 1;
    log_.Title(isLeft_ ? "qsLaunchLeft" : log_.Failures() ? "qsLaunchEndedWithFailures" : "qsFinished");
    emit Ended();
    return;
  }
  // next_ moves on before the step runs, because End finds the present step at next_ - 1 and may
  // be called from inside RunStep.
  RunStep(steps_[next_++]);
}

// A running job or download is only asked to stop, and its own callback then leads to End. A step
// that waits for the account has no such callback, so it is ended here. waiting_ is emptied first,
// or a late answer would start that step after all.
void TLaunchActions::Leave() {
  if (HasEnded()) return;
  isLeft_ = true;
  job_.Cancel();
  downloads_.Leave();
  if (std::exchange(waiting_, nullptr)) End();
}

void TLaunchActions::RunStep(const TLaunchStep &step) {
  if (step.Part != part_) failures_ = log_.Failures();
  part_ = step.Part;
  if (step.Part != LaunchPart::None) emit Changed(step.Part, LaunchState::Running);
  if (*step.Title) log_.Title(step.Title);
  if (!step.IsWanted) {
    log_.Line(Loc("qsLaunchActionSkipItem"));
    return End();
  }
  if (step.Part != LaunchPart::None && w_.Blacklists.Pool.AreListsGone()) { // a new one would pass for all of them
    log_.Failure(LocFormat("qsListsGoneSend", w_.Folders.Blacklists));
    return End();
  }
  Try(step.Run);
}

/// The next step hangs on the end of this one.
void TLaunchActions::Try(const std::function<void()> &run) {
  // Covers only what is thrown before `run` returns; what a job throws on its thread is caught in
  // Work. A callback that starts further work has to come through here again, as in
  // AskWhoUnsubscribed.
  try {
    run();
  } catch (const std::exception &error) {
    DebugHandleException(error, w_.Folders.ApplicationData());
    log_.Failure(error.what());
    End();
  }
}

// isWell alone isn't enough: a step can log failures and still end in order. Then the closing line
// is left out, also when the failure came from an earlier step of the same part.
void TLaunchActions::Finish(bool isWell) {
  if (isWell && log_.Failures() == failures_) log_.Line(Loc("qsFinished"));
  End();
}

/// Of the present step.
void TLaunchActions::End() {
  // failures_ is taken anew only when the part changes, so both bounce steps count together: with
  // 2 failures before, one in "bounces" and none in "mail accounts", 3 > 2 makes the part Failed.
  if (steps_[next_ - 1].EndsPart && !isLeft_)
    emit Changed(part_, log_.Failures() > failures_ ? LaunchState::Failed : LaunchState::Done);
  // Queued rather than called, so the next step starts on a fresh stack and what it throws can't
  // land in the Try of this one.
  QTimer::singleShot(0, this, &TLaunchActions::NextJob);
}

// The outcome is filled on the job's thread and read in OnEnd on the interface thread. The error
// is caught inside the work so that IsWell stays false and its text becomes a failure line. A
// given `end` must itself lead to End; without one, Finish does.
void TLaunchActions::Work(std::function<void(TJob &)> work, std::function<void(bool)> end) {
  struct TOutcome {
    bool IsWell = false;
    std::string Problem;
  };
  job_ = jobs_.Start<TOutcome>(
      [work = std::move(work)](TJob &job, TOutcome &outcome) {
        try {
          work(job);
          outcome.IsWell = true;
        } catch (const std::exception &error) {
          outcome.Problem = error.what();
        }
      },
      {.OnEnd =
           [this, end = std::move(end)](const TOutcome &outcome) {
             if (!outcome.Problem.empty()) log_.Failure(outcome.Problem);
             if (end) end(outcome.IsWell);
             else Finish(outcome.IsWell);
           },
       .OnProgress = [this](int64_t done, int64_t total, const std::string &text,
                            bool &) { log_.Doing(done, total, text); }});
}

// The account

void TLaunchActions::AccountAnswered(const TTrackingAnswer &answer) {
  if (answer.Result != TrackingResult::Done)
    silent_->Note(ServerOf(TServiceInfos::Load().Account), answer.LastErrorText);
  isAccountKnown_ = true;
  patience_.stop();
  // Emptied before the step runs, so a second answer starts nothing. An answer that comes before a
  // step waits only sets the flag and stops the timer.
  if (const auto run = std::exchange(waiting_, nullptr)) Try(run);
}

// Runs the step at once when the answer is there or the server is already noted as silent.
// Otherwise it waits for what is left of the time since Start: with a TimeOut_Com of 30000 ms the
// limit is 31000, and after 20000 a step waits 11000 more. There is room for one waiting step,
// which is enough as steps don't overlap.
void TLaunchActions::WhenAccountIsKnown(std::function<void()> run) {
  const bool isHopeless = !silent_->Why(ServerOf(TServiceInfos::Load().Account)).empty();
  if (isAccountKnown_ || isHopeless) return run();
  log_.Doing(0, 0, Loc("qsLaunchWaiting"));
  waiting_ = std::move(run);
  patience_.start(static_cast<int>(accountIsDue_.remainingTime()));
}

void TLaunchActions::GiveUpAccount() { AccountAnswered({}); }

// What is mended once

void TLaunchActions::BuildEmailsHash() {
  const std::string data = w_.Folders.ApplicationData();
  // The job runs either way; this only decides whether title and closing line are shown. It is
  // asked beforehand because the job may change the answer.
  const bool isDue = HaveToBuildEmailsHash(data);
  if (isDue) log_.Title("qsLaunchActionHashFileCreate");
  Work(
      [this, data, campaigns = w_.Folders.Campaigns](TJob &job) {
        BuildOnceEmailsHash(data, campaigns, job,
                            [&](const std::string &name) { job.Tell([this, name] { log_.Line(name); }); });
      },
      [this, isDue](bool isWell) { isDue ? Finish(isWell) : End(); });
}

void TLaunchActions::RemoveSoftBounces() {
  const std::string data = w_.Folders.ApplicationData();
  if (!HaveToRemoveSoftBounces(data) || w_.Blacklists.Pool.AreListsGone()) return End();
  log_.Title("qsLaunchActionRemoveSoftBounces");
  Work([data, lists = w_.Folders.Blacklists](TJob &) { RemoveKDWSoftBouncesOnce(data, lists); },
       [this](bool isWell) {
         // Reloaded after a failure too, since the job may have got part of the way.
         w_.Blacklists.ReloadBouncesDef();
         Finish(isWell);
       });
}

// Lists from databases

void TLaunchActions::UpdateSQLBlacklists() {
  TSqlLists *lists = w_.Blacklists.SqlLists;
  const auto renewed = lists ? lists->AutoUpdateLists() : std::vector<TSqlLists::TRenewed>();
  if (renewed.empty()) return Finish(true);
  Work([this, lists, renewed, folder = w_.Folders.Blacklists](TJob &job) {
    using TClock = std::chrono::steady_clock;
    constexpr auto silence = std::chrono::seconds(5); // whoever refuses does it sooner
    std::set<std::string> silent;
    TAskOfJob ask(job);
    for (const auto &[name, connection] : renewed) {
      const auto begin = TClock::now();
      // A connection that has kept silent isn't tried again, and its further lists count as
      // failed. With three lists on one server that takes 20 s to give up, the wait is 20 s and
      // not 60. A failure within 5 s doesn't mark the connection, so the next list gets its own
      // try.
      const int count = silent.contains(connection) ? -1 : lists->SqlImportUpdate(folder + name, ask);
      if (count < 0 && TClock::now() - begin > silence) silent.insert(connection);
      job.Tell([this, name = NameOfList(name), count] {
        if (count < 0) log_.Failure(LocFormat("qsSQLLaunchUpdateError", name));
        else log_.Detail(LocFormat("qsSQLLaunchUpdateSuccess", name, count));
      });
      if (job.Stop().stop_requested()) return;
    }
  });
}

// Who has unsubscribed by any message, also of campaigns that nobody follows, or that were deleted or archived

void TLaunchActions::AskWhoUnsubscribed(std::function<void()> next) {
  TDownloadTrackingJob request = RequestToService(w_, w_.Tracking);
  request.Silent = silent_;
  // The outcome isn't passed on: a failure is in the log by then and must not keep the complaints
  // from being fetched. `next` goes through Try because this callback comes after the step's own
  // Try has returned.
  Work(
      [request = std::move(request), campaigns = w_.Folders.Campaigns](TJob &job) {
        std::vector<std::string> folders;
        for (const TCampaignEntry &campaign : GetCampaigns(campaigns)) {
          const std::string folder = campaigns + campaign.Name + "/";
          try {
            if (!IsFromElsewhere(folder, request.Places.ApplicationData)) folders.push_back(folder);
          } catch (const ETovarelle &) { // one that can't be read keeps nobody else from being heard
          }
        }
        RememberMessages(folders, request.Places.Blacklists);
        ::AskWhoUnsubscribed(request, job.Stop());
      },
      [this, next = std::move(next)](bool) { isLeft_ ? End() : Try(next); });
}

// Tidying up

void TLaunchActions::ArchiveCampaigns() {
  const std::string &data = w_.Folders.ApplicationData();
  const TOptions &options = w_.Options;
  if (IsActionDone(data, DatedAction::CampaignsArchived, static_cast<ActionPeriod>(options.AutoSavePeriodicity)))
    return Finish(true);
  TOldCampaignRules rules{.Campaigns = w_.Folders.Campaigns,
                          .Archives = w_.Folders.Archives,
                          .Kept = options.AutoSaveNbCampaigns,
                          .Action = static_cast<ArchiveAction>(options.AutoSaveAction),
                          .Open = infos_.Open};
  // Where all are followed, nobody has chosen any.
  if (!options.UseAllCmpOnLaunch) rules.Wanted = downloads_.TrackedCampaigns();
  // Added to the tracked ones, so a name chosen in both lists stands in Wanted twice. Where all
  // are followed, nothing is added.
  if (!options.UseAllCmpOnLaunchKDW)
    for (const std::string &name : downloads_.RoutedCampaigns()) rules.Wanted.push_back(name);

  const auto archived = std::make_shared<int>(0);
  Work(
      [this, rules, data, archived, texts = w_.Folders.Sub, places = TMergePlaces{w_.Folders.Blacklists, data},
       method = GetCompressionMethod(data), ownerOf = TSenders(w_).OwnersOfLogins()](TJob &job) {
        TWorkFolder::DropLeft(rules.Campaigns);
        const TOldCampaigns old = FindOldCampaigns(rules);
        for (const std::string &name : old.Ignored)
          AddEntryToLog(data + "Events.Log",
                        "AutoArchive.IgnoreMode.Archive exists -> Campaign ignored \"" + name + "\"", true);
        std::string problem;
        bool isLeft = false;
        for (const std::string &name : old.Names) {
          job.Tell([this, name] { log_.Line(name); });
          const std::string folder = rules.Campaigns + name + "/";
          // Passed over, but the day isn't recorded then, so the next start looks at it again.
          if (IsOpenSomewhere(folder)) { // at a colleague's: it isn't old
            job.Tell([this] { log_.Detail(Loc("qsLaunchOpenElsewhere")); });
            isLeft = true;
            continue;
          }
          try {
            const ArchiveAction action = SafeAction(rules, name);
            PutIntoArchive({.Folder = folder,
                            .Archive = ArchiveFor(rules.Archives, name, action),
                            .Replace = action == ArchiveAction::Replace,
                            .Method = method,
                            .OwnData = data,
                            .Texts = texts},
                           places, ownerOf, job);
            // Comes after PutIntoArchive, so a campaign that couldn't be archived stays among the
            // recent ones. The log and the workspace are touched on the interface thread only.
            job.Tell([this, folder] {
              log_.News(Loc("qsLaunchAutoArchiveDone"));
              w_.RecentCampaigns.MruCampaignsDelete(folder);
            });
            ++*archived;
          } catch (const EAbort &) {
            // A break-off ends the whole loop, while the error of one campaign is told and the
            // next one is still tried. Either way the day isn't recorded.
            throw;
          } catch (const ETovarelle &error) {
            problem = Loc("qsLaunchAutoArchiveError");
            job.Tell([this, why = std::string(error.what())] { log_.Failure(why); });
          }
        }
        if (!problem.empty()) throw ETovarelle(problem); // the next start tries these again
        if (!isLeft) SetActionDone(data, DatedAction::CampaignsArchived);
      },
      [this, archived](bool isWell) {
        // A good end with nothing archived gets a line of its own in place of the closing one.
        if (!isWell || *archived > 0) return Finish(isWell);
        log_.Line(Loc("qsUseless"));
        End();
      });
}

void TLaunchActions::Backuplacklists() {
  const std::string &data = w_.Folders.ApplicationData();
  if (IsActionDone(data, DatedAction::ListsBackedUp, ActionPeriod::Day)) return Finish(true);
  Work([data, lists = w_.Folders.Blacklists, kept = w_.Options.BlacklistsKeepDaysArchives](TJob &) {
    if (BackUpLists(lists).empty()) return; // no list: the disk may be missing
    KeepBackups(lists, kept);
    // Recorded last: if one of the calls above throws, the day stays open and the next start backs
    // up again.
    SetActionDone(data, DatedAction::ListsBackedUp);
  });
}

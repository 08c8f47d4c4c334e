/*
 * Asks the tracking service, the platform and the mailboxes who wants no more messages. What a
 * question needs is taken from the workspace beforehand into TServiceNews, so the same Ask serves
 * a person who waits (Hear), the timer's job (THearing) and the functions that a send calls later.
 * Where somebody waits, stopping ends in EAbort and a missing answer in a question. Where nobody
 * does, failures are dropped or handed back as text, so that they don't break off the work.
 */
#include "workspace/WhoSaysNo.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "exchange/sql/SqlImport.h"
#include "online/AccountTexts.h"
#include "online/SilentServers.h"
#include "online/TrackingActions.h"
#include "reports/SentMessages.h"
#include "routing/Patience.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "workspace/Workspace.h"

namespace {

constexpr int longestSilence = 10'000; // milliseconds that a run may be held up

/// What the service is asked.
struct TServiceNews {
  TDownloadTrackingJob Unsubscribed;
  std::optional<TAbusesRequest> Complaints; // the platform knows them

  // The shorter time wins: 30'000 of the request and a patience of 10'000 give 10'000, while 5'000
  // would stay. The complaints get the same limit. Without a platform Complaints stays empty, and
  // Ask leaves that step out.
  TServiceNews(const TWorkspace &workspace, int patience)
      : Unsubscribed(RequestToService(workspace, workspace.Tracking)) {
    Unsubscribed.TimeOut = std::min(Unsubscribed.TimeOut, patience);
    if (!workspace.Blacklists.HasPlatform()) return;
    Complaints = workspace.Collections.AbusesRequest();
    Complaints->TimeOut = Unsubscribed.TimeOut;
  }

  // Works on copies, so one object can be asked again and again. The platform is asked only when
  // the service has answered, with the same Silent and Secret. NoAnswer holds the first reason
  // met, and what is still awaited gets there only when nothing has failed. Status stays that of
  // the first question, whatever the platform says.
  THeard Ask(std::stop_token stop) const {
    TDownloadTrackingJob unsubscribed = Unsubscribed;
    unsubscribed.Silent = std::make_shared<TSilentServers>();            // anew each time
    unsubscribed.Secret = SecretIn(unsubscribed.Places.ApplicationData); // a person may have entered another meanwhile
    THeard heard = AskWhoUnsubscribed(unsubscribed, stop);
    if (Complaints && heard.NoAnswer.empty()) {
      TAbusesRequest complaints = *Complaints;
      complaints.Silent = unsubscribed.Silent;
      complaints.Secret = unsubscribed.Secret;
      heard.NoAnswer = AskForAbuses(complaints, stop).Error;
    }
    if (heard.NoAnswer.empty() && !heard.Awaited.empty()) heard.NoAnswer = AwaitedText(heard.Awaited);
    return heard;
  }
};

/// A server may go on answering without an end. What isn't read by then counts as unread.
class TPatientProgress : public TProgress {
public:
  // Two reasons to stop meet in stop_: the person's stop and the end of the patience. The outer
  // token isn't touched when the time is over, so a caller can tell the two apart.
  explicit TPatientProgress(TProgress &progress)
      : progress_(progress), person_(progress.Stop(), [this] { stop_.request_stop(); }),
        late_(patience_.Token(), [this] { stop_.request_stop(); }) {}
  bool Step(int64_t done, int64_t total) override {
    return progress_.Step(done, total) && !stop_.get_token().stop_requested();
  }
  void Say(std::string_view text) override { progress_.Say(text); }
  std::stop_token Stop() const override { return stop_.get_token(); }

private:
  TProgress &progress_;
  std::stop_source stop_;
  const TPatience patience_{std::chrono::minutes(2)};
  // These have to stand after stop_ and patience_: a stop_callback may call already while it is
  // made, when its token was stopped before, and it has to be gone before the stop_ that it calls.
  const std::stop_callback<std::function<void()>> person_, late_;
};

using TMailboxes = std::vector<std::pair<std::string, TBouncesRequest>>; // by name

/// Some unsubscribe by mail. Names the mailboxes that don't tell it, and why; else empty.
std::string ReadMailboxes(TMailboxes mailboxes, TProgress &progress) {
  const auto silent = std::make_shared<TSilentServers>();
  std::string failures;
  TPatientProgress patient(progress); // for all of them
  for (auto &[name, request] : mailboxes) {
    request.Silent = silent;
    request.MostNew = 5'000; // a minute or two: a mailbox of years isn't read before a send
    const TBouncesResults results = ReadNewMails(request, patient);
    // Has to come before the next line: a stop by the person sets the token of patient too, and
    // would pass for a timeout there.
    if (progress.Stop().stop_requested()) throw EAbort();
    // One reason for each mailbox, the timeout first. The two minutes are shared: when the first
    // mailbox has used them up, it and all that follow are named with the timeout.
    const std::string error = patient.Stop().stop_requested() ? Loc("qsNetErrorTimeout")
                              : !results.Error.empty()        ? results.Error
                              : results.Unread > 0            ? LocFormat("qsLaunchBouncesUnread", results.Unread)
                                                              : "";
    if (!error.empty()) failures += (failures.empty() ? "" : "||") + name + ": " + error;
  }
  return failures;
}

// For reading while nobody is there: Step never ends the work. The limit of TPatientProgress still
// holds around it.
class TUnseenProgress : public TProgress {
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};

std::string ReadMailboxes(const TWorkspace &workspace) {
  std::string failures;
  // Without mailboxes no progress window appears.
  if (const TMailboxes mailboxes = workspace.Collections.MailboxRequests(); !mailboxes.empty())
    workspace.Ask.RunWithProgress(Loc("qsAskingUnsubscribed"), true,
                                  [&](TProgress &progress) { failures = ReadMailboxes(mailboxes, progress); });
  return failures;
}

/// While the person waits.
THeard Hear(TWorkspace &workspace) {
  const TServiceNews service(workspace, workspace.Options.TimeOut_Com);
  THeard heard;
  const auto asked = TTrackingActions::TClock::now();
  workspace.Ask.RunWithProgress(Loc("qsAskingUnsubscribed"), true, [&](TProgress &progress) {
    heard = service.Ask(progress.Stop());
    if (progress.Stop().stop_requested()) throw EAbort();
  });
  // Not reached when the person has stopped, so a question that was broken off isn't noted as an
  // answer.
  workspace.Tracking.NoteAnswer(asked, heard.Status);
  return heard;
}

// With status 0 the reason is in NoAnswer, which is empty when nothing is missing. Any other
// status is put into words by its number, and NoAnswer isn't used.
std::string WhyUnheard(const THeard &heard) {
  return heard.Status == 0 ? heard.NoAnswer : ServiceFailure(heard.Status);
}

} // namespace

THearing::THearing(TWorkspace &workspace, std::chrono::milliseconds interval) : w_(workspace) {
  QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] { Ask(); });
  timer_.start(interval);
}

void THearing::Ask() {
  // A tick that comes while the last question still runs is dropped and not queued; the next tick
  // looks again.
  if (asking_.Running() || w_.Tracking.IsSilent()) return;
  // The request is made here, before the job starts, and goes along by value, so the job itself
  // doesn't read the workspace.
  const auto ask = [service = TServiceNews(w_, longestSilence)](TJob &job, THeard &heard) {
    try {
      heard = service.Ask(job.Stop());
    } catch (const ETovarelle &) { // the next send asks, and says so
    }
  };
  asking_ = w_.Jobs.Start<THeard>(ask, {});
}

// Unlike HearWhoSaysNo it asks even when Tracking counts as silent.
std::string HearForArchives(TWorkspace &workspace, std::span<const std::string> campaignFolders) {
  RememberMessages(campaignFolders, workspace.Folders.Blacklists);
  return WhyUnheard(Hear(workspace));
}

void HearWhoSaysNo(TWorkspace &workspace) {
  if (workspace.Flags.GetAppFlag(
          AppFlag::TestSend)) { // who tries the link of the last test; a silent service stops none
    if (!workspace.Tracking.IsSilent()) Hear(workspace);
    return;
  }
  const int silent = HttpResult::NotExchanged;
  // When the service is already known to be silent, a ready-made failure takes the place of the
  // question, and the person doesn't wait for another timeout.
  const THeard heard =
      workspace.Tracking.IsSilent() ? THeard{.NoAnswer = ServiceFailure(silent), .Status = silent} : Hear(workspace);
  const bool isPlanned = workspace.Flags.GetAppFlag(AppFlag::ScheduledSend);
  // A planned send asks the service once more.
  std::string why = heard.NoAnswer.empty() || isPlanned ? "" : WhyUnheard(heard);
  // What the platform delivers can't begin without it. Others may leave, later also without tracking.
  if (!why.empty() && heard.Status != 0 && workspace.Campaign.Preferences.Routing.Use) throw ETovarelle(why);
  // Stands after the throw, so that nobody waits for mailboxes before a send that can't begin
  // anyway. For a planned send only this can still fill the reason.
  if (const std::string unread = ReadMailboxes(workspace); !unread.empty()) why += (why.empty() ? "" : "||") + unread;
  if (why.empty()) return;
  const TActQuestion question{.text = LocFormat("qsUnsubscribedUnknown", why),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsSendAnyway"},
                              .enterLeaves = true};
  if (!AskAct(workspace.Ask, question)) throw EAbort();
}

// The requests are made now and used at each call. Only the recipients are held by reference, so
// they have to outlive the function, and they are touched in TakePeople alone, apart from the slow
// asking.
std::function<TSendRooms::TLatest()> LatestForPlanned(TWorkspace &workspace) {
  return [&recipients = workspace.Recipients, service = TServiceNews(workspace, longestSilence),
          mailboxes = workspace.Collections.MailboxRequests(), fetch = workspace.SqlImports.FetchOfRecipients()] {
    TSendRooms::TLatest latest;
    TUnseenProgress progress;
    if (const std::string unread = ReadMailboxes(mailboxes, progress); !unread.empty())
      latest.Failures.push_back(LocFormat("qsPlannedMailsUnread", unread));
    const THeard heard = service.Ask({});
    latest.Awaited = heard.NoAnswer;
    latest.IsKeyRefused = IsKeyRefused(heard.Status);
    // Shared, because TakePeople is called after this function has returned and needs the tables
    // then.
    const auto fetched = std::make_shared<const TSqlImports::TFetched>(fetch());
    if (!fetched->Error.empty())
      latest.Failures.push_back(
          LocFormat(fetched->Addresses.empty() ? "qsPlannedNotRefreshed" : "qsPlannedOtherColumns", fetched->Error));
    if (!fetched->Tables.empty() || !fetched->Addresses.empty())
      latest.TakePeople = [&recipients, fetched]() -> TSendRooms::TLatest::TTaken {
        // Without tables there are only addresses: who isn't among them is dropped, and the rows
        // of People go along. With tables the whole list is refreshed and saved.
        if (fetched->Tables.empty())
          return {.Waiting = recipients.DropUnnamed(fetched->Addresses), .Rows = fetched->People};
        return {.LeftOut = recipients.RefreshAndSave(fetched->Tables)};
      };
    return latest;
  };
}

std::function<TRowlistsAnswer()> ReaderOfLists(TWorkspace &workspace) {
  const TBlacklistPool &pool = workspace.Blacklists.Pool;
  RememberMessages({&workspace.Campaign.Folder, 1}, pool.Folder());
  return [folder = pool.Folder(), campaigns = workspace.Folders.Campaigns,
          selection = WithBlockedElsewhere(pool.Selection(), workspace.Campaign.Folder,
                                           workspace.Campaign.Content.HeaderInfos.FromMail),
          isOfAnother = TSenders(workspace).IsOfAnother(workspace.Campaign.Content.HeaderInfos.FromMail),
          service = TServiceNews(workspace, longestSilence),
          renew = workspace.SqlImports.Renewal(workspace.Blacklists.RenewedInUse())] {
    // What Ask returns isn't looked at: the lists are read below in either case.
    try {
      service.Ask({});
      renew();
    } catch (const ETovarelle &) { // the lists say what is known without them
    }
    std::vector<std::string> lists = selection;
    if (const std::string place = PresentPlaceOf(folder, campaigns); !place.empty()) // a colleague has moved them since
      for (const std::string &list : selection)
        if (const std::string moved = place + FileNameOf(list); FolderOf(list) == folder && FileExists(moved))
          lists.push_back(moved);
    return ReadRowlists(folder, lists, {}, Doubtful::Wait, isOfAnother);
  };
}

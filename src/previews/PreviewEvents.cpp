/*
 * Leads a preview from the click to its last small picture, as a chain in which the end of each
 * step starts the next. Begin builds the message, two questions to tracking_ give the permission
 * and the preview's id, and a job uploads the message. From then on Schedule and Launch take
 * turns: Submit, ReadyList, then Thumbnail and ConfirmCapture for each capture, and Close. stage_
 * tells which part is going on, and lastJob_ decides what follows a finished step. Handlers
 * compare id_ with their request, so that late results of another preview are ignored.
 */
#include "previews/PreviewEvents.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "exchange/ProgramPreviews.h"
#include "online/ProxyAuthenticate.h"
#include "sending/CampaignChecks.h"
#include "sending/HeaderChecks.h"
#include "sending/JobDescription.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <charconv>

using namespace std::chrono_literals;

namespace {

constexpr int SecondsBetweenTests = 20;
constexpr int MostPolls = 59;   // then less often
constexpr int MostEndTries = 5; // of a preview that makes way for another
constexpr auto RetryPause = 30s, ResumePause = 5s, Soon = 1s;

/// "123-456"; a text without "-" gives no id.
TPreviewId ReadPreviewID(const std::string &text) {
  // A number that can't be read stays -1, and then Text() is empty; that is how callers notice.
  // "123-" leaves P2 at -1, for example.
  const size_t line = text.find('-');
  if (line == std::string::npos) return {};
  TPreviewId id;
  std::from_chars(text.data(), text.data() + line, id.P1);
  std::from_chars(text.data() + line + 1, text.data() + text.size(), id.P2);
  return id;
}

} // namespace

TPreviewEvents::TPreviewEvents(TSession &session, TTrackingActions &tracking, TRecipients &recipients,
                               TRoutingSessions &routing, TSendSession &sending)
    : session_(session), tracking_(tracking), recipients_(recipients), routing_(routing), sending_(sending) {
  connect(&session.Campaign, &TCampaign::Opened, this, &TPreviewEvents::preview_LoadInfos);
  // The signal tells only of later openings, so a campaign that is open already is loaded here.
  preview_LoadInfos();
}

// What windows show

void TPreviewEvents::Preview_Status(const std::string &text, bool isFault) {
  status_ = text;
  isFault_ = isFault;
  emit StatusChanged();
}

void TPreviewEvents::SetMayLaunch(bool may) {
  mayLaunch_ = may && session_.Campaign.IsOpen();
  emit StatusChanged();
}

// Opening a campaign

void TPreviewEvents::preview_LoadInfos() {
  // The former campaign's step and request go first, because their handlers work with id_,
  // captures_ and stage_, which are replaced below.
  job_.Drop();
  request_.Drop();
  // Begin sets this flag and GiveUp takes it back, but GiveUp isn't called on this way. The test
  // has to come before ClearTimer, which makes the stage Idle.
  if (stage_ == PreviewStage::Registering || stage_ == PreviewStage::Uploading)
    session_.Flags.SetAppFlag(AppFlag::PreviewSend, false);
  ClearTimer();
  alreadyClosed_ = false;
  percent_ = -1;
  id_ = {};
  captures_.SetFolder(session_.Campaign.IsOpen() ? session_.Campaign.Folder + CampaignFolder::Captures : "");
  TCaptureList::TDetails details;
  try {
    if (session_.Campaign.IsOpen()) details = captures_.LoadFromFile();
  } catch (const ETovarelle &) {
    captures_.Items.clear(); // as if there had been no preview
  }
  id_ = details.Id;
  SetMayLaunch(true);
  emit CapturesChanged();
  // A preview that is done, or was never submitted, leaves the stage Idle; its pictures are shown,
  // but the service isn't asked.
  if (details.IsDone || id_.Text().empty()) return;
  stage_ = PreviewStage::Following;
  // Without a list the captures have to be fetched first. With one, the chain goes on where it was
  // left.
  Schedule(captures_.Items.empty() ? WorkStep::Submit : WorkStep::ReadyList, ResumePause);
}

// Also resets the stage, the counters and the status text. Whoever wants another stage or text
// sets it after this call.
void TPreviewEvents::ClearTimer() {
  Clock->Stop();
  errorCount_ = pollCount_ = 0;
  stage_ = PreviewStage::Idle;
  Preview_Status("");
}

// The click

void TPreviewEvents::preview_ClickSend(bool byButton) {
  if (!mayLaunch_ || sending_.Stage() != SendStage::Idle) return;
  // Only a real click is held back; after the question in Preview_AlreadyClosedJob the same person
  // isn't asked twice.
  if (byButton && IsTooQuick()) return AskTooQuick();
  // Launching stays blocked while the question is open and while the preview is being sent. Each
  // way out has to allow it again, as here when the person would rather wait.
  SetMayLaunch(false);
  if (!captures_.AllThumbsAreDone() && !MayEndRunning()) return SetMayLaunch(true);
  // Only a preview that is being followed has to be ended at the service first. Begin then comes
  // from EndCurrentCaptureSync; in the other cases there is nothing to end.
  if (stage_ == PreviewStage::Following && !captures_.AllThumbsAreDone()) return EndCurrentCapture();
  Begin();
}

// With 20 seconds, a preview submitted at 12:00:00 holds back a click at 12:00:19, but not one at
// 12:00:20. Without an earlier submission it is false.
bool TPreviewEvents::IsTooQuick() const {
  const TDateTime last = captures_.GetLastSubmit(), now = Clock->Now();
  // One in the future was written before the clocks went back.
  return last && last <= now && now < IncSecond(last, SecondsBetweenTests);
}

void TPreviewEvents::AskTooQuick() {
  const TAct act = AskAct(session_.Ask, {.text = Loc("qsPreviewTooQuick"),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .picture = Picture::Information,
                                         .acts = {"qsPreviewTooQuickMailClientBtn", "qsPreviewTooQuickTestBtn"},
                                         .leave = "qsPreviewTooQuickWaitBtn",
                                         .enterLeaves = true,
                                         .html = true});
  if (!act) return;
  if (act == "qsPreviewTooQuickMailClientBtn") {
    // Sent before the message is built, so that edits handed over by the receivers are in it.
    emit session_.Campaign.FlushEdits();
    try {
      TProgramPreviews(session_).InMailProgram(recipients_.GetCurrent(), session_.Campaign.Content.HasHtml());
    } catch (const ETovarelle &error) {
      session_.Ask.Tell(error.what(), Picture::Error);
    }
    return;
  }
  if (!TTestAddresses(session_.Campaign.Preferences.TestEmails).Items().empty()) return sending_.DoSendCampaign(true);
  session_.Ask.Tell(Loc("qsNoTestEmail"));
}

bool TPreviewEvents::MayEndRunning() {
  const TActQuestion question{.text = Loc("qsPreviewIsNotFinished"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsPreviewIsNotFinishedNewTest"},
                              .leave = "qsPreviewIsNotFinishedWait"};
  return AskAct(session_.Ask, question).has_value();
}

void TPreviewEvents::EndCurrentCapture() {
  ClearTimer();
  // Set after ClearTimer, which would make it Idle. With this stage TwsEndJob hands every result
  // to EndCurrentCaptureSync instead of going on with the old chain.
  stage_ = PreviewStage::Ending;
  Launch(DRCJob::End);
}

void TPreviewEvents::EndCurrentCaptureSync(int result) {
  // Whether it was ended now or was over before, the old preview is out of the way.
  if (result <= 0) return Begin();
  Preview_Status(Loc("qsPreviewServiceUnavailable"), true);
  // ClearTimer set the count to 0, so failures 1 to 4 are each followed by a pause of 30 seconds,
  // and the fifth gives up. The old list and its files are still there, as only Begin clears them.
  if (++errorCount_ < MostEndTries) return Schedule(WorkStep::Again, RetryPause);
  stage_ = PreviewStage::Idle; // the old one stays
  SetMayLaunch(true);
}

void TPreviewEvents::Begin() {
  // Comes first, since it makes the stage Idle and empties the status. The old pictures are gone
  // from here on, even if the new preview is refused.
  Preview_Reinit();
  session_.Flags.SetAppFlag(AppFlag::PreviewSend, true);
  stage_ = PreviewStage::Registering;
  Preview_Status(Loc("qsPreviewSubmitting"));
  bool isReady = false;
  try {
    isReady = DoSend();
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
  // The reason was told already, by the message above or by DoSend, so no status text is given.
  if (!isReady) return GiveUp();
  SendMailEvent(KindOfRequest::Account);
}

void TPreviewEvents::Preview_Reinit() {
  // The step is let go before the id and the files it works with are cleared.
  job_.Drop();
  alreadyClosed_ = false;
  ClearTimer();
  id_ = {};
  try {
    captures_.ClearCaptureDetails();
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
  emit CapturesChanged();
}

// From the message to the service

bool TPreviewEvents::DoSend() {
  emit session_.Campaign.EndCellEdits();
  emit session_.Campaign.FlushEdits();
  // Everything the upload needs from the campaign is gathered in message_, because
  // preview_SendPreview moves it to a worker.
  message_ = {.Message = session_.Snapshot(BuildPurpose::RenderingPreview, SendMode::Routing),
              .Reader = GetPreviewLine(session_, recipients_.GetCurrent()),
              .JobDescription = CalcRoutingInfoStream(session_, true, {}),
              .Authenticated = session_.Campaign.Preferences.Routing.Authenticated,
              .ApplicationData = session_.Folders.ApplicationData()};
  message_.Message.Tracking.RenderingImages = LocUrl("~drcwebservice") + "/";
  if (const auto refusal = CheckPreview(session_, message_.Message)) {
    TellRefusal(session_.Ask, *sending_.Dialogs, *refusal);
    emit PlaceWanted();
    return false;
  }
  return CheckRowForHeader();
}

/// Servers refuse a message whose header doesn't bear the reader's values.
bool TPreviewEvents::CheckRowForHeader() {
  const std::vector<std::string_view> fields(message_.Reader.Fields.begin(), message_.Reader.Fields.end());
  using RowFault = THeaderChecks::RowFault;
  const RowFault fault = THeaderChecks(message_.Message).CheckHeaderSubst({fields, message_.Reader.RowIndex});
  // A bad address passes when the option for checking it is off; the other faults always stop the
  // preview.
  if (fault == RowFault::None || (fault == RowFault::BadAddress && !session_.Options.checkHeaderEmailOnSend))
    return true;
  const std::string reason = Loc(fault == RowFault::BadAddress ? "qsInvalidEmail" : "qsHeaderSubstError");
  TellRefusal(session_.Ask, *sending_.Dialogs,
              {LocFormat("qsHeaderSubstErrorPreview", "- " + reason), SendPlace::Recipients, true});
  emit PlaceWanted();
  return false;
}

// Called twice for each preview: first for the account, then for the session, whose answer brings
// the preview's id.
void TPreviewEvents::SendMailEvent(KindOfRequest kind) {
  const TCheckRegisterInfos infos{.KindOfRequest = kind,
                                  .TotalCampaign = 1,
                                  .TotalRout = 1,
                                  .ExtraParams = kind == KindOfRequest::Session ? "test=1&USB=0" : "",
                                  .DRC = true};
  request_ =
      tracking_.CheckRegister(infos, [this, kind](const TTrackingAnswer &answer) { TrackingEvent(kind, answer); });
}

void TPreviewEvents::TrackingEvent(KindOfRequest kind, const TTrackingAnswer &answer) {
  if (answer.Result != TrackingResult::Done) return GiveUp(Loc("qsPreviewServiceUnavailable"));
  const TAccountAnswer &account = answer.Account;
  // Tested in both answers, as the session may be refused after the account was accepted. This
  // page ends the attempt, while the one for RoutingInformation below is only shown and the
  // preview goes on.
  if (!account.CanRout) {
    sending_.Dialogs->ShowTrackingForm(ServicePage::CantRoute, account.ComUrlRouting);
    return GiveUp();
  }
  if (kind == KindOfRequest::Session) return preview_SendPreview(answer);
  if (!account.ComUrlRouting.empty())
    sending_.Dialogs->ShowTrackingForm(ServicePage::RoutingInformation, account.ComUrlRouting);
  SendMailEvent(KindOfRequest::Session);
}

void TPreviewEvents::preview_SendPreview(const TTrackingAnswer &answer) {
  const TPreviewId id = ReadPreviewID(answer.Account.RoutID);
  const std::shared_ptr<TRoutingPlatform> platform = routing_.Platform(answer.Account);
  // Checked before the upload, since without an id the pictures couldn't be asked for later.
  if (id.Text().empty() || !platform) {
    session_.Ask.Tell(Loc("qsExecError002"), Picture::Error);
    return GiveUp();
  }
  stage_ = PreviewStage::Uploading;
  // message_ is spent by this move, so another try has to start from DoSend.
  job_ = session_.Jobs.Start<TSubmission>(
      [message = std::move(message_), platform, id](TJob &job, TSubmission &submission) mutable {
        // The error travels as text in the submission, and Submitted shows it when the job has
        // ended.
        try {
          submission.IsThere = message.Submit(
              id.Text(), *platform, [&](int64_t sent, int64_t total) { job.Step(sent, total); }, job.Stop());
        } catch (const ETovarelle &error) {
          submission.Error = error.what();
        }
      },
      {.OnEnd = [this, id](const TSubmission &submission) { Submitted(id, submission); },
       .OnProgress =
           [this](int64_t done, int64_t total, const std::string &, bool &) {
             // Multiplied first, because whole numbers would lose the fraction: 512 of 2048 gives
             // 51200 / 2048 = 25, while 512 / 2048 would be 0. A total of 0 isn't divided by.
             percent_ = total > 0 ? static_cast<int>(done * 100 / total) : 0;
             emit StatusChanged();
           }});
}

void TPreviewEvents::Submitted(const TPreviewId &id, const TSubmission &submission) {
  if (!submission.Error.empty()) session_.Ask.Tell(submission.Error, Picture::Error);
  // An error was told in a message already, so the status names a fault only when there was none.
  if (!submission.IsThere) return GiveUp(submission.Error.empty() ? Loc("qsPreviewServiceUnavailable") : "");
  // After a success, too: it clears the flag, the message and the percentage. It also empties the
  // status and makes the stage Idle, so both are set again below.
  GiveUp(); // of the upload there is nothing left
  id_ = id;
  try {
    // The id lets a later opening take up this preview, and the time is what IsTooQuick compares
    // with.
    captures_.SaveCaptureIDOnly(id_, Clock->Now());
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error); // it goes on, but won't be known later
  }
  stage_ = PreviewStage::Following;
  Preview_Status(Loc("qsInProgress"));
  // Through the timer even without a real pause, so that Launch gives job_ its new value after
  // this job's own end handler has returned.
  Schedule(WorkStep::Submit, 1ms);
}

/// `status`: a fault to show.
void TPreviewEvents::GiveUp(const std::string &status) {
  session_.Flags.SetAppFlag(AppFlag::PreviewSend, false);
  message_ = {};
  percent_ = -1;
  stage_ = PreviewStage::Idle;
  Preview_Status(status, !status.empty());
  SetMayLaunch(true);
}

// The chain at the service

void TPreviewEvents::Schedule(WorkStep step, std::chrono::milliseconds after) {
  // The step is kept in the timer's function; no other field tells what is due.
  Clock->Start(after, [this, step] { WorkTimerEvent(step); });
}

void TPreviewEvents::WorkTimerEvent(WorkStep step) {
  switch (step) {
  case WorkStep::JobStatus: return Launch(DRCJob::Status);
  case WorkStep::Submit: return Launch(DRCJob::Submit);
  case WorkStep::Again: return Repeat();
  case WorkStep::ReadyList: return Launch(DRCJob::ReadyList);
  case WorkStep::NextCapture: return NextCapture();
  case WorkStep::Finished:
    stage_ = PreviewStage::Idle;
    Preview_Status(Loc("qsFinished"));
    return SetMayLaunch(true);
  }
}

// Thumbnail leaves a capture Ready, so the next call finds the same one and confirms it; that
// makes it Finished and the next one gets its turn. With 3 and 5 ready the steps are Thumbnail 3,
// ConfirmCapture 3, Thumbnail 5, ConfirmCapture 5, and then ReadyList.
void TPreviewEvents::NextCapture() {
  if (captures_.AllThumbsAreDone()) return Launch(DRCJob::Close);
  // With none left it asks for the list again: after one second if a capture was just confirmed,
  // but after 30 if the list itself brought nothing.
  const int ready = captures_.IsThereAThumbToDownload();
  // While the last ones were fetched, more may have come.
  if (ready < 0) return Schedule(WorkStep::ReadyList, lastJob_ == DRCJob::ConfirmCapture ? Soon : RetryPause);
  Launch(lastJob_ == DRCJob::Thumbnail ? DRCJob::ConfirmCapture : DRCJob::Thumbnail, ready);
}

void TPreviewEvents::Repeat() {
  if (lastJob_ != DRCJob::Thumbnail && lastJob_ != DRCJob::ConfirmCapture) return Launch(lastJob_);
  // The capture isn't remembered but looked up again. A failed step leaves it Ready, so it is
  // found as before.
  const int ready = captures_.IsThereAThumbToDownload();
  ready < 0 ? Schedule(WorkStep::ReadyList, Soon) : Launch(lastJob_, ready);
}

void TPreviewEvents::Launch(DRCJob kind, int captureId) {
  // Set before the job starts, because its end handler chooses the next step by it.
  lastJob_ = kind;
  job_ = Run(kind, captureId, [this](const TDRCResult &result) { TwsEndJob(result); });
}

void TPreviewEvents::TwsEndJob(const TDRCResult &result) {
  // Tested first: a failed End has its own limit of tries, and even JobIsOver simply makes room
  // for the new preview here.
  if (stage_ == PreviewStage::Ending) return EndCurrentCaptureSync(result.Result);
  if (result.Result == TDRCResult::JobIsOver) {
    alreadyClosed_ = true;
    stage_ = PreviewStage::Idle;
    Preview_Status("");
    SetMayLaunch(true);
    emit CapturesChanged();
    // It asks, so nothing of this job may be on the stack.
    QTimer::singleShot(0, this, &TPreviewEvents::Preview_AlreadyClosedJob);
    return;
  }
  if (result.Result > 0) return Fail();
  errorCount_ = 0;
  Preview_Status(Loc("qsInProgress"));
  // Takes back the block that Fail sets while the service can't be reached.
  SetMayLaunch(true);
  if (lastJob_ == DRCJob::Status) {
    // Submit is asked again, since the captures may have their ids now.
    if (result.HasCaptures) return Schedule(WorkStep::Submit, Soon);
    // Polls 1 to 59 are each followed by 5 seconds, about five minutes in all; from the 60th on it
    // is 30 seconds.
    return Schedule(WorkStep::JobStatus, ++pollCount_ > MostPolls ? RetryPause : ResumePause);
  }
  pollCount_ = 0;
  emit CapturesChanged();
  if (lastJob_ == DRCJob::Close) return Schedule(WorkStep::Finished, Soon);
  if (lastJob_ != DRCJob::Submit) return Schedule(WorkStep::NextCapture, Soon);
  // As long as one capture has no id, it couldn't be matched with the ready list, so the status is
  // polled first.
  captures_.IsSomeUnassignedID() ? Schedule(WorkStep::JobStatus, ResumePause) : Schedule(WorkStep::ReadyList, Soon);
}

// There is no limit here: the same step is repeated every 30 seconds until it succeeds or a
// campaign is opened.
void TPreviewEvents::Fail() {
  ++errorCount_;
  Preview_Status(Loc("qsPreviewServiceUnavailable"), true);
  SetMayLaunch(false); // it would fail, too
  Schedule(WorkStep::Again, RetryPause);
}

void TPreviewEvents::Preview_AlreadyClosedJob() {
  // When it isn't shown the flag stays set, so that a later call can still ask. Preview_Reinit and
  // the opening of a campaign clear it, and then the question is dropped.
  if (!alreadyClosed_ || !IsShown()) return;
  // Cleared before asking, so that a second call during the question does nothing.
  alreadyClosed_ = false;
  const TActQuestion question{.text = Loc("qsPreviewIsFinishedNewSend"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsPreviewIsNotFinishedNewTest"}};
  if (AskAct(session_.Ask, question)) preview_ClickSend(false);
}

// Jobs

std::shared_ptr<TWebServices> TPreviewEvents::Services() const {
  if (MakeServices) return MakeServices();
  return std::make_shared<THttpWebServices>(THttpWebServices::TServer{
      .PreviewUrl = LocUrl("~drcwebservice"),
      .DnsUrl = "",
      .TimeOut = session_.Options.TimeOut_Com,
      .Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate(),
      .Secret = tracking_.Secret()});
}

TJobHandle TPreviewEvents::Run(DRCJob kind, int captureId, std::function<void(const TDRCResult &)> onEnd) {
  // The worker gets a copy with the id of this moment and needs nothing of this object. The file
  // is filled in for all kinds, but only fetching a picture uses it.
  const TDRCRequest request{.Kind = kind,
                            .Id = id_,
                            .CaptureId = captureId,
                            .Language = InterfaceLanguage(),
                            .PictureFile = kind == DRCJob::Picture ? captures_.PictureFile(captureId)
                                                                   : captures_.ThumbFile(captureId),
                            .Services = Services()};
  return session_.Jobs.Start<TDRCResult>(
      [request](TJob &job, TDRCResult &result) { RunDRCJob(request, job.Stop(), result); },
      {.OnEnd = [this, request, onEnd = std::move(onEnd)](TDRCResult &result) {
        // Another preview has taken its place, or another campaign was opened. Then onEnd isn't
        // called at all, which callers of LaunchDRCJob have to expect.
        if (request.Id != id_) return;
        try {
          // Comes before onEnd, because NextCapture chooses by the states that are set here.
          result.Apply(request, captures_);
        } catch (const ETovarelle &) {
          result.Result = TDRCResult::Broken; // a full disk, say: it may have room later
        }
        onEnd(result);
      }});
}

void TPreviewEvents::RequestPicture(int id) {
  const int index = captures_.PictureIndex(id);
  // Only None becomes Requested, so a picture that is finished isn't set back; an unknown id
  // changes nothing. It isn't saved here.
  if (index >= 0 && captures_.Items[static_cast<size_t>(index)].PictureState == PictureState::None)
    captures_.ChangePictureState(id, PictureState::Requested);
}

TJobHandle TPreviewEvents::LaunchDRCJob(DRCJob kind, int captureId, TOnJobEnd onEnd) {
  // Unlike Launch it leaves job_ and lastJob_ alone, so it can run beside the chain without
  // changing its next step.
  return Run(kind, captureId, [onEnd = std::move(onEnd)](const TDRCResult &result) { onEnd(result.Result); });
}

#include "sending/SendSession.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "data/SentState.h"
#include "message/MergeFields.h"
#include "message/MsgBuilder.h"
#include "routing/SessionPeople.h"
#include "routing/SessionTexts.h"
#include "sending/CampaignChecks.h"
#include "sending/JobDescription.h"
#include "sending/RelayRun.h"
#include "sending/RoutingRun.h"
#include "sending/SendSettings.h"
#include "sending/ServiceRules.h"
#include "sending/StatisticsPost.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"
#include <algorithm>

namespace {

constexpr int MostWithoutTextVersion = 20; // recipients
constexpr int MostSpared = 3000;           // milliseconds that a server gets to end its message after a stop
constexpr int ProgressInterval = 100, ClockInterval = 500;

/// What the index of the setting stands for, in seconds.
constexpr int PauseLengths[] = {1, 10, 30, 60, 300, 600, 1800, 3600, 7200, 10800, 21600, 36000};

/// No mail server takes a message without one. The address that recipients see is what a person means who left it empty.
void GiveSenderAddress(TCampaign &campaign) {
  const TSmtpSetup &smtp = campaign.Preferences.Smtp;
  const std::string from = Trim(campaign.Content.HeaderInfos.FromMail);
  if (TrimView(smtp.Server).empty() || !TrimView(smtp.Sender).empty() || !IsEmail(from)) return;
  campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Smtp.Sender = from; });
}

constexpr const char *EngineName(SendMode engine) {
  return engine == SendMode::Routing ? "KDW" : engine == SendMode::Relay ? "Drovanta" : "SMTP";
}

} // namespace

TSendSession::TSendSession(TSession &session, TTrackingActions &tracking, TRecipients &recipients,
                           TRoutingSessions &routing, TSendRooms &rooms)
    : session_(session), tracking_(tracking), recipients_(recipients), routing_(routing), rooms_(rooms),
      registration_(session, tracking) {
  // What was sent of one campaign says nothing about another.
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    if (stage_ != SendStage::Idle) return;
    view_ = {};
    emit ProgressChanged();
  });
}

/// The program ends: the run, which has a copy of everything, stops after its message, and what it reached stands in
/// the journal.
TSendSession::~TSendSession() {
  if (run_) run_->Stop();
}

void TSendSession::SetStage(SendStage stage) {
  if (stage == stage_) return;
  stage_ = view_.Stage = stage;
  session_.Flags.SetAppFlag(AppFlag::Sending, stage != SendStage::Idle);
  session_.Flags.SetAppFlag(AppFlag::SendPaused, stage == SendStage::Paused);
  emit StageChanged(stage);
}

void TSendSession::Finish(const std::string &status) {
  rowlists_.reset();
  rules_.reset();
  debug_.reset();
  session_.Flags.SetAppFlag(AppFlag::TestSend, false);
  session_.Flags.SetAppFlag(AppFlag::ScheduledSend, false);
  SetStage(SendStage::Idle);
  emit Ended(status);
}

void TSendSession::Refuse(const std::string &text, SendPlace place, bool html) {
  session_.Ask.Ask(
      {.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Stopped, .html = html});
  if (place != SendPlace::None) Dialogs->ShowPlace(place);
}

void TSendSession::DoSendCampaign(bool test, TDateTime scheduled) {
  if (stage_ != SendStage::Idle || !session_.Campaign.IsOpen()) return;
  emit session_.Campaign.EndCellEdits();
  emit session_.Campaign.FlushEdits();
  isTest_ = test;
  scheduled_ = scheduled;
  view_ = {};
  view_.IsTest = test;
  view_.ScheduledTime = scheduled;
  history_.reset();
  SetStage(SendStage::Checking);
  if (!TextVersionQuestion() || !ScheduledQuestion()) return GiveUp();
  RoutingAdvice();
  // Nobody is written to before it is known whom the platform has reached.
  routing_.ResolveUploads([this] { DownloadRules(); });
}

/// The text version may still be the one of the example.
bool TSendSession::TextVersionQuestion() {
  isTextVersionCorrect_ = TextVersionIsCorrect(session_.Campaign.Content.GetText());
  if (isTextVersionCorrect_) return true;
  const std::optional<int> button = session_.Questions.Ask(
      NoMore::TextVersion,
      {.text = LocFormat("qsTextVersionError", Loc("qsTextVersionErrorSend"), Loc("qsTextVersionErrorEdit")),
       .caption = Loc("qsDialogCaptionAttention"),
       .buttons = Buttons::OkCancel,
       .picture = Picture::Question,
       .buttonCaptions = "OkBut=qsTextVersionErrorSend\r\nCancelBut=qsTextVersionErrorEdit",
       .html = true,
       .noMoreText = Loc("qsTextTestNoMore")});
  if (button.value_or(Modal::Ok) == Modal::Ok) return true;
  Dialogs->ShowPlace(SendPlace::Text);
  return false;
}

/// The platform keeps one session of a campaign for later.
bool TSendSession::ScheduledQuestion() {
  if (!scheduled_ || !IsRouted() || !routing_.HasScheduled()) return true;
  const TQuestion question{.text = Loc("qsNoMoreScheduledSessionsAllowed"),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .defaultButton = Modal::No};
  if (session_.Ask.Ask(question).button != Modal::Yes) return false;
  scheduled_ = view_.ScheduledTime = {};
  return true;
}

/// Who has paid for the platform may have forgotten it.
void TSendSession::RoutingAdvice() {
  const TAccountAnswer &account = session_.Account;
  const bool hasPlatform = account.AccountType >= 3 && account.AccountType <= 8 && account.CanRout;
  if (IsRouted() || isTest_ || !hasPlatform || account.RoutMonth + account.RoutYear == 0) return;
  const std::optional<int> button =
      session_.Questions.Ask(NoMore::RoutingInstead, {.text = Loc("qsPreferUseRoutingMessage"),
                                                      .caption = Loc("qsDialogCaptionAttention"),
                                                      .buttons = Buttons::YesNo,
                                                      .picture = Picture::Question});
  if (button == Modal::Yes)
    session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = true; });
}

bool TSendSession::NeedsRules() const { return session_.Campaign.Content.TrackingActive || IsRouted(); }

/// Once a day, and the send goes on whatever comes of it: older rules do too.
void TSendSession::DownloadRules() {
  const std::string &data = session_.Folders.ApplicationData();
  if (!NeedsRules() || RulesAreOfToday(data)) return DoSend();
  request_ =
      tracking_.TestUrl({.Url = Loc("~qvupdatedownload") + "?qv/addons/QualifyRecipientsRules.dat", .ToService = true},
                        [this, data](const TTrackingAnswer &answer) {
                          KeepRules(data, answer);
                          DoSend();
                        });
}

void TSendSession::DoSend() {
  bool isReady = false;
  try {
    isReady = Check();
  } catch (const EAbort &) {
    // The person stopped it.
  } catch (const std::exception &error) {
    Refuse(error.what(), SendPlace::None);
  }
  if (!isReady) return GiveUp();
  Register();
}

// What must be right before anybody gets the message. Each step tells what is wrong.

bool TSendSession::Check() {
  TCampaign &campaign = session_.Campaign;
  GiveSenderAddress(campaign);
  const TMessageSnapshot message = session_.Snapshot(BuildPurpose::Send);
  if (const auto refusal = CheckCampaign(session_, message)) {
    Refuse(refusal->Text, refusal->Place, refusal->Html);
    return false;
  }
  if (!isTest_ && (!MayLeaveFields(message) || !MayLeaveReaders(message))) return false;
  if (!MayPublishWebCopy()) return false;
  session_.Flags.SetAppFlag(AppFlag::TestSend, isTest_);
  session_.Flags.SetAppFlag(AppFlag::ScheduledSend, static_cast<bool>(scheduled_));
  tests_ = TTestAddresses(campaign.Preferences.TestEmails);
  if (isTest_ && !CheckTestAddresses()) return false;
  if (!CheckLists()) return false;
  if (NeedsRules()) rules_ = TQualificationRules::Load(session_.Folders.ApplicationData());
  // Whom an earlier session reached without the list knowing it.
  if (!recipients_.EmailsDbMerge()) return false;
  if (!CheckRows() || !CountPeople()) return false;
  if (session_.Program.CheckList != 0 && !Dialogs->CheckFormDoCheck(campaign.Content.HasHtml(), view_.Faults))
    return false;
  numbers_.MessageSize = session_.MessageBuilds.CalcMsgSize(TMessageBuilds::KeptAs::ForSending);
  // The example gets a name of its own before the service knows it.
  return rooms_.SaveCampaign();
}

/// After another list was imported, say, "Dear {First name}" would go to everybody.
bool TSendSession::MayLeaveFields(const TMessageSnapshot &message) {
  const std::vector<std::string> fields = FieldsWithoutValue(message);
  if (fields.empty() || MaySend("qsSendFieldsWithoutColumn", fields)) return true;
  const bool isInHeader = std::any_of(message.HeaderLines.begin(), message.HeaderLines.end(), [&](const auto &line) {
    return line.second.find(fields[0]) != std::string::npos;
  });
  Dialogs->ShowPlace(isInHeader ? SendPlace::Header : message.HasHtml ? SendPlace::Html : SendPlace::Text);
  return false;
}

/// Rules are lost with their column. Then "for our customers in Lyon" would go to nobody, or to everybody else.
bool TSendSession::MayLeaveReaders(const TMessageSnapshot &message) {
  const std::vector<std::string> references = ReferencesWithoutReaders(message);
  if (references.empty() || MaySend("qsSendTextsWithoutReaders", references)) return true;
  Dialogs->ShowPlace(SendPlace::TextsForSome);
  return false;
}

bool TSendSession::MaySend(const char *doubt, const std::vector<std::string> &names) {
  std::string list;
  for (const std::string &name : names) list += (list.empty() ? "" : ", ") + name;
  const TQuestion question{.text = LocFormat(doubt, list),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .defaultButton = Modal::No};
  return session_.Ask.Ask(question).button == Modal::Yes;
}

bool TSendSession::CheckTestAddresses() {
  std::string strangers; // without a row
  TRecipientWalk walk(session_.Campaign.Recipients, tests_, true, nullptr);
  for (TNextDest next; walk.GetNextDest(next);)
    if (!next.Row) strangers += (strangers.empty() ? "" : "|") + std::string("\t") + next.Address;
  if (tests_.Items().empty()) {
    Refuse(Loc("qsSendCanceledNoDest"), SendPlace::TestOrSend);
    return false;
  }
  const bool isTracked = session_.Campaign.Content.TrackingActive;
  const bool keepsOut = session_.Campaign.Preferences.Tracking.Options & KeepTestsOutOfResults;
  std::string text =
      strangers.empty() ? Loc("qsTestSomeMergeDatas4Fields") : LocFormat("qsTestNoMergeDatas4Fields", strangers);
  if (isTracked) text += "||" + Loc(keepsOut ? "qsTestTrackingNo" : "qsTestTrackingYes");
  session_.Ask.Tell(text);
  if (keepsOut) DelDatasForTestEmails();
  return true;
}

void TSendSession::DelDatasForTestEmails() {
  TCampaign &campaign = session_.Campaign;
  const int email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  campaign.Recipients.BeginUpdate();
  for (const TRow row : campaign.Recipients.Rows())
    if (tests_.IsTestEmail(row.GetField(email))) campaign.Reached.SetState(row, SentState::NotSent);
  campaign.Recipients.EndUpdate();
  rooms_.DeleteDatasOf(tests_.Items());
}

bool TSendSession::CheckLists() {
  const TRowlistsAnswer answer = rooms_.CreateRowlists(true);
  if (!answer.Error.empty()) {
    Refuse(Loc("qsSQLImportAutoErrorSendBLK") + "||" + answer.Error, SendPlace::None);
    return false;
  }
  if (!answer.Missing.empty()) session_.Ask.Tell(answer.Missing);
  rowlists_ = answer.Lists;
  if (rooms_.UpdateRecipientsBeforeSend()) return true;
  Refuse(Loc("qsSQLImportAutoErrorSendRCPT"), SendPlace::Recipients);
  return false;
}

bool TSendSession::CheckRows() {
  TCampaign &campaign = session_.Campaign;
  const TRecipientPassRequest request{.List = campaign.Recipients,
                                      .Message = session_.Snapshot(BuildPurpose::Send),
                                      .Tests = tests_,
                                      .IsTest = isTest_,
                                      .Lists = rowlists_,
                                      .Rules = rules_,
                                      .ApplicationData = session_.Folders.ApplicationData(),
                                      .DeleteDuplicates = session_.Options.DelDupes,
                                      .LongestValue = session_.Options.MaxSubstField};
  TRecipientPassResult result;
  session_.Ask.RunWithProgress(Loc("qsCheckingRecipients"), true,
                               [&](TProgress &progress) { result = CheckRecipients(request, progress); });
  view_.Faults = result.Faults;
  numbers_ = {};
  numbers_.Uniques = result.UniqueCount;
  numbers_.UniqueGenerics = result.UniqueGenerics;
  ApplyRecipientPass(campaign, result, !isTest_ && result.HeaderFaults.empty());
  return JudgeRows(result);
}

bool TSendSession::JudgeRows(const TRecipientPassResult &result) {
  const TDataList &list = session_.Campaign.Recipients;
  if (list.GetCount() == 0 && !isTest_) {
    Refuse(Loc("qsSendCanceledNoDest"), SendPlace::Recipients);
    return false;
  }
  if (list.GetFieldByContent(ContentKind::Email) < 0) {
    Refuse(Loc("qsNoEmailField"), SendPlace::Recipients);
    return false;
  }
  if ((session_.Campaign.Content.TrackingActive || WebCopy()) && list.GetFieldByContent(ContentKind::Md5) < 0) {
    Refuse(Loc("qsNoMD5Field"), SendPlace::Recipients);
    return false;
  }
  const bool hasBadAddress = result.HasBadAddress && session_.Options.checkHeaderEmailOnSend;
  if (result.HasTooLongHeader || hasBadAddress) {
    std::string reason = result.HasTooLongHeader ? Loc("qsTooLongLines") : "";
    if (hasBadAddress) reason += (reason.empty() ? "" : " " + Loc("qsOR") + " ") + Loc("qsErrorEmails");
    if (result.HeaderFaults.empty()) Refuse(LocFormat("qsHeaderSubstSendCanceled", reason), SendPlace::Header);
    return AskToMark(result.HeaderFaults, LocFormat("qsHeaderSubstErrorMark", reason), "qsHeaderSubstErrorIndex");
  }
  if (!result.TooManySeparators.empty())
    return AskToMark(result.TooManySeparators, Loc("qsSomeTooMuchSepMark"), "qsSomeTooMuchSepIndex");
  if (!result.TooLongData.empty())
    return AskToMark(result.TooLongData, Loc("qsSomeTooMuchSubstDataMark"), "qsSomeTooMuchSubstDataIndex");
  return true;
}

/// The send ends here: the person mends these rows. Always false.
bool TSendSession::AskToMark(const std::vector<TRowId> &rows, const std::string &question, const char *indexQuestion) {
  if (rows.empty() || !session_.Ask.Confirm(question)) return false;
  TDataList &list = session_.Campaign.Recipients;
  list.BeginUpdate();
  list.SetFlagOfAll(RowFlag::Marked, false);
  for (const TRowId id : rows) TRow(list, id).SetFlag(RowFlag::Marked, true);
  list.EndUpdate();
  Dialogs->ShowPlace(SendPlace::Recipients);
  if (session_.Ask.Confirm(Loc(indexQuestion))) Dialogs->ShowMarkedRecipients();
  return false;
}

bool TSendSession::CountPeople() {
  const TCampaign &campaign = session_.Campaign;
  TQualification qualities(rules_ ? &*rules_ : nullptr);
  TRecipientWalk walk(campaign.Recipients, tests_, isTest_, rowlists_);
  numbers_.TotalDest = CountDest(walk, isTest_ ? 0 : campaign.Preferences.MaxCount, &qualities);
  if (numbers_.TotalDest == 0) {
    Refuse(Loc("qsSendCanceledNoDest"), SendPlace::TestOrSend);
    return false;
  }
  if (!isTextVersionCorrect_ && numbers_.TotalDest > MostWithoutTextVersion) {
    Refuse(LocFormat("qsSendCanceledTextVersionError", numbers_.TotalDest), SendPlace::Text);
    return false;
  }
  numbers_.IsTest = isTest_;
  numbers_.TotalCampaign = campaign.Recipients.GetCount() - view_.Faults.Bounces - view_.Faults.Abuses;
  numbers_.Generics = qualities.Generics();
  numbers_.Traps = qualities.SpamTraps();
  numbers_.ScheduledSendDate = scheduled_;
  if (NeedsRules()) numbers_.QualityReport = qualities.TopTen() + LinkDomains(campaign.Content.Links);
  return true;
}

TSendSession::TDestCounts TSendSession::CalcDest() {
  const TCampaign &campaign = session_.Campaign;
  const TRowlistsAnswer lists = rooms_.CreateRowlists(false);
  const TTestAddresses tests(campaign.Preferences.TestEmails);
  TRecipientWalk walk(campaign.Recipients, tests, false, lists.Lists);
  return {static_cast<int>(tests.Items().size()), CountDest(walk, campaign.Preferences.MaxCount)};
}

// The online service

void TSendSession::Register() {
  SetStage(SendStage::Registering);
  debug_ = std::make_unique<TDebugStore>(session_.Folders.ApplicationData());
  debug_->MemDataForDebugIfNecessary(isTest_ ? "test" : "send");
  registration_.Start(numbers_, *Dialogs, [this](bool ok, const std::string &error) { Registered(ok, error); });
}

void TSendSession::Registered(bool ok, const std::string &error) {
  if (!ok) {
    if (!error.empty()) Refuse(error, SendPlace::None);
    return GiveUp();
  }
  routingId_.clear();
  if (IsRouted()) {
    if (!IsRoutingId(session_.Account.RoutID) || !routing_.Platform()) {
      Refuse(Loc("qsTrackingAccessError"), SendPlace::None);
      return GiveUp();
    }
    routingId_ = session_.Account.RoutID;
    routing_.AddSession(routingId_, scheduled_);
  }
  // What the service told belongs to the campaign.
  if (!rooms_.SaveCampaign()) return GiveUp();
  Begin();
}

// The session

void TSendSession::Begin() {
  TCampaign &campaign = session_.Campaign;
  startTime_ = TDateTime::Now();
  history_.emplace(campaign.History, isTest_);
  History("");
  if (!isTest_) campaign.ChangePreferences([](TCampaignPreferences &settings) { ++settings.SessionCount; });
  if (!IsRouted()) History(Loc("qsSmtpServer") + " " + campaign.Preferences.Smtp.Server);
  if (const std::string refusal = PublishWebCopy(); !refusal.empty()) return EndRun(refusal);
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    if (settings.StartSendCmp.empty())
      settings.StartSendCmp = GetStartDateTime(false, scheduled_ ? scheduled_ : startTime_);
  });
  if (scheduled_ && !IsRouted()) WaitForTime(); // the platform waits by itself
  else StartRun();
}

void TSendSession::WaitForTime() {
  SetStage(SendStage::Waiting);
  History(Loc("qsSendScheduledStart"));
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, [this] {
    const TDateTime now = TDateTime::Now();
    if (now < scheduled_) {
      view_.TimeLeft = RemainingTime(now, scheduled_);
      emit ProgressChanged();
      return;
    }
    clock_.stop();
    view_.TimeLeft.clear();
    History(Loc("qsSendScheduledEnd"));
    StartRun();
  });
  clock_.start(ClockInterval);
}

TMailPlan TSendSession::Plan(SendMode engine) const {
  const TCampaign &campaign = session_.Campaign;
  const TCampaignPreferences &preferences = campaign.Preferences;
  const int pause = std::clamp(preferences.PauseType, 0, static_cast<int>(std::size(PauseLengths)) - 1);
  TMailPlan plan;
  plan.CampaignFolder = campaign.Folder;
  plan.Message = session_.Snapshot(BuildPurpose::Send, engine);
  plan.Recipients = campaign.Recipients;
  plan.Tests = tests_;
  plan.Lists = rowlists_;
  plan.IsTest = isTest_;
  plan.Smtp = preferences.Smtp;
  if (isTest_) plan.ProtocolLog = session_.Folders.ApplicationData() + "TestSession.log";
  plan.Maximum = numbers_.TotalDest;
  plan.PauseCount = preferences.PauseCount;
  plan.PauseLength = std::chrono::seconds(PauseLengths[pause]);
  plan.SendingPackets = session_.Options.SendingPackets;
  plan.NewMessageIds = session_.Options.NotPersoDynMsgID;
  plan.WriteJournal = session_.Options.LogCmpSending;
  plan.AsksForRelay = !LocUrl("~relay").empty();
  return plan;
}

std::shared_ptr<TSendRun> TSendSession::RunFor(SendMode engine) {
  if (engine == SendMode::Direct) return std::make_shared<TMailRun>(Plan(engine));
  if (engine == SendMode::Relay) return std::make_shared<TRelayRun>(Plan(engine), LocUrl("~relay"));
  const TCampaignPreferences &preferences = session_.Campaign.Preferences;
  return std::make_shared<TRoutingRun>(
      Plan(engine), TRoutingPlan{.Platform = routing_.Platform(),
                                 .RoutingId = routingId_,
                                 .CampaignId = preferences.CampaignId,
                                 .JobDescription = CalcRoutingInfoStream(session_, isTest_, scheduled_),
                                 .Authenticated = preferences.Routing.Authenticated,
                                 .Scheduled = scheduled_});
}

void TSendSession::StartRun() {
  const bool isTracked = session_.Campaign.Content.TrackingActive;
  if (IsRouted())
    History(Loc(isTracked ? "qsSendModePowerMTATRK" : "qsSendModePowerMTA") + " - " +
            LocFormat("qsHistoryRoutingIDSession", routingId_));
  Start(RunFor(IsRouted() ? SendMode::Routing : SendMode::Direct));
}

void TSendSession::Start(std::shared_ptr<TSendRun> run) {
  run_ = std::move(run);
  SetStage(run_->Engine() == SendMode::Direct ? SendStage::Sending : SendStage::HandingOver);
  job_ = session_.Jobs.Start<TRunEnd>(
      [run = run_](TJob &job, TRunEnd &end) {
        const std::stop_callback stop(job.Stop(), [&] { run->Interrupt(); });
        if (const auto routing = std::dynamic_pointer_cast<TRoutingRun>(run))
          routing->AskRetry = [&job] {
            return job.Ask({.text = Loc("qsRetryPostPowerMTA"),
                            .caption = Loc("qsHttpPostError"),
                            .buttons = Buttons::OkCancel,
                            .picture = Picture::Question,
                            .buttonCaptions = "OkBut=qsRetry\r\nCancelBut=qsCancel"})
                       .button == Modal::Ok;
          };
        end.Status = run->Run();
      },
      {.OnEnd = [this](TRunEnd &end) { RunEnded(end.Status); }});
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, &TSendSession::ShowRun);
  clock_.start(ProgressInterval);
}

void TSendSession::RunEnded(const std::string &status) {
  const auto mail = std::dynamic_pointer_cast<TMailRun>(run_);
  if (!mail || !mail->HasFoundRelay()) return EndRun(status);
  clock_.stop(); // the person may think for a while, and there is no run to show
  run_.reset();
  if (const std::string refusal = WhyNotRelay(); !refusal.empty()) {
    EndRun(refusal);
    return Dialogs->ShowPlace(SendPlace::SendProperties);
  }
  History(Loc(session_.Campaign.Content.TrackingActive ? "qsSendModeDrovantaTRK" : "qsSendModeDrovanta"));
  Start(RunFor(SendMode::Relay));
}

/// The relay fills in fields and no more.
std::string TSendSession::WhyNotRelay() {
  const TMessageSnapshot message = session_.Snapshot(BuildPurpose::Send);
  if (!TMsgBuilder(message).Usage().UsedRefs.empty()) return Loc("qsDrovantaWithRef");
  if (!message.Tracking.Active) return "";
  const auto goesOn = [this](const char *text) {
    const TQuestion question{.text = Loc(text),
                             .caption = Loc("qsDialogCaptionAttention"),
                             .buttons = Buttons::OkCancel,
                             .picture = Picture::Question,
                             .buttonCaptions = "OkBut=qsGoAheadSend\r\nCancelBut=qsModifySMTPServer"};
    return session_.Ask.Ask(question).button == Modal::Ok;
  };
  const UnsubscribeKind kind = message.Tracking.UsbKind;
  const bool hasServicePage = kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
  if (!goesOn("qsDrovantaWithNewTrackedLinksMSG")) return Loc("qsDrovantaWithNewTrackedLinks");
  return !hasServicePage || goesOn("qsDrovantaWithUSBLngMSG") ? "" : Loc("qsDrovantaWithUSBLng");
}

// The web copy

const TWebCopyInfos *TSendSession::WebCopy() const {
  return session_.WebCopies.GetItemByID(session_.Campaign.Preferences.WebCopyId);
}

/// The questions before anything is done.
bool TSendSession::MayPublishWebCopy() {
  const TWebCopyInfos *copy = WebCopy();
  if (!copy) return true;
  if (!session_.UploadSites.Find(copy->FTPNickName)) {
    const TQuestion question{.text = LocFormat("qsWebCopyNoFTPSelected", Loc(copy->Name)),
                             .caption = Loc("qsDialogCaptionAttention"),
                             .buttons = Buttons::YesNoCancel,
                             .picture = Picture::Question,
                             .buttonCaptions = "NoBut=qsCancel\r\nCancelBut=qsSendWithoutWebCopy"};
    const TAnswer answer = session_.Ask.Ask(question);
    if (answer.closed || answer.button == Modal::No) return false;
    if (answer.button != Modal::Yes) return true;
    Dialogs->EditWebCopy();
    copy = WebCopy();
    if (!copy || !session_.UploadSites.Find(copy->FTPNickName)) return false;
  }
  constexpr int many = 20'000;
  const TCampaign &campaign = session_.Campaign;
  const int people = isTest_ ? static_cast<int>(TTestAddresses(campaign.Preferences.TestEmails).Items().size())
                             : campaign.Recipients.GetCount();
  const bool isPublished = isTest_ || campaign.SentCount() == 0;
  return !isPublished || people <= many || session_.Ask.Confirm(LocFormat("qsWebCopyWarning", many));
}

/// Before the first message, which leads to it.
std::string TSendSession::PublishWebCopy() {
  const TWebCopyInfos *copy = WebCopy();
  if (!copy || !session_.UploadSites.Find(copy->FTPNickName)) return "";
  if (session_.Campaign.SentCount() > 0 &&
      !session_.Ask.Confirm(Loc(isTest_ ? "qsWebCopyTestWarning" : "qsWebCopySendWarning")))
    return isTest_ ? Loc("qsHistoWebCopyCanceled") : "";
  History(Loc("qsHistoWebCopyPrepare"));
  std::string error;
  try {
    error = rooms_.PublishWebCopy(tests_, isTest_, rowlists_);
  } catch (const std::exception &failure) {
    error = failure.what();
  }
  if (!error.empty()) return Loc("qsHistoWebCopyFailed") + "|" + error;
  History(Loc("qsHistoWebCopySuccess"));
  return "";
}

void TSendSession::ShowRun() {
  for (const std::string &line : run_->TakeHistory()) History(line);
  view_.Mail = run_->Progress();
  view_.TimeLeft = view_.Mail.ResumeTime ? RemainingTime(TDateTime::Now(), view_.Mail.ResumeTime) : "";
  if (stage_ == SendStage::Sending || stage_ == SendStage::Paused)
    SetStage(view_.Mail.IsPaused ? SendStage::Paused : SendStage::Sending);
  emit ProgressChanged();
}

void TSendSession::Pause() {
  if (run_) run_->Pause();
}

void TSendSession::Resume() {
  if (run_) run_->Resume();
}

void TSendSession::Abort() {
  switch (stage_) {
  case SendStage::Registering: return registration_.Cancel();
  case SendStage::Waiting: clock_.stop(); return EndRun(Loc("qsSendScheduledAborted"));
  case SendStage::Sending:
  case SendStage::Paused:
  case SendStage::HandingOver:
    run_->Stop();
    QTimer::singleShot(MostSpared, this, [run = std::weak_ptr(run_)] {
      if (const auto hanging = run.lock()) hanging->Interrupt();
    });
    return;
  default: return;
  }
}

void TSendSession::EndRun(const std::string &status) {
  clock_.stop();
  SetStage(SendStage::Ending);
  std::vector<std::string> unwritten;
  if (run_) {
    ShowRun();
    unwritten = run_->Unwritten();
  }
  const int delivered = view_.Mail.Counts.Delivered;
  EndPlatformRun();
  if (!isTest_) recipients_.EmailsDbMerge(unwritten);
  CountDelivered(delivered);
  WriteSummary(status);
  rooms_.SaveCampaign();
  PostStatistics(delivered);
  if (debug_) {
    debug_->AddLine(std::string("SendEngine=") + EngineName(run_ ? run_->Engine() : SendMode::Direct));
    debug_->StoreDataForDebugIfNecessary(status == "OK");
  }
  run_.reset();
  Finish(status);
  if (status != "OK") Refuse(status, SendPlace::None);
}

void TSendSession::EndPlatformRun() {
  const auto platform = std::dynamic_pointer_cast<TPlatformRun>(run_);
  if (platform && !isTest_) {
    TDataList &list = session_.Campaign.Recipients;
    list.BeginUpdate();
    for (const TRowId id : platform->WithoutAddress())
      TRow(list, id).SetField(list.GetFieldByContent(ContentKind::Sent), SentStateText(SentState::Sent));
    list.EndUpdate();
  }
  if (routingId_.empty()) return;
  const auto routing = std::dynamic_pointer_cast<TRoutingRun>(run_);
  const UploadState result = routing ? routing->Result() : UploadState::Ready;
  if (result != UploadState::Confirmed && result != UploadState::InDoubt) routing_.DeleteFromRoutIDs(routingId_);
}

void TSendSession::CountDelivered(int delivered) {
  if (delivered == 0) return;
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.SendCount += delivered; });
  session_.Program.SentCount += delivered;
}

void TSendSession::WriteSummary(const std::string &status) {
  const TSendCounts &counts = view_.Mail.Counts;
  if (status != "OK") History(Loc("qsSendError") + " " + status);
  if (status != "OK" || (run_ && run_->IsStopped())) History(Loc("qsSessionAborted"));
  if (run_) {
    History(LocFormat("qsDoneResult", counts.Processed));
    if (run_->Engine() == SendMode::Routing)
      History(LocFormat("qsSentResultKDW", counts.Delivered));
    else History(LocFormat("qsSentResult", counts.Delivered));
    if (counts.Errors > 0) History(LocFormat("qsErrorResult", counts.Errors));
    if (counts.Later > 0) History(LocFormat("qsLaterResult", counts.Later));
    if (counts.WithoutAddress > 0) History(LocFormat("qsNoMailResult", counts.WithoutAddress));
    History(LocFormat("qsLastEmailResult", view_.Mail.Address));
    History(LocFormat("qsSessionLength", FormatDuration(SecondsBetween(startTime_, TDateTime::Now()))));
  }
  if (IsRouted() && scheduled_ && view_.Mail.Counts.Delivered > 0) History(GetScheduledSendDateTime(scheduled_));
  History(LocFormat(isTest_ ? "qsEndTestSession" : "qsEndSession", InterfaceDateTime(TDateTime::Now())));
}

void TSendSession::PostStatistics(int delivered) {
  if (!run_) return;
  statistics_ = tracking_.HttpPost(StatisticsRequest(StatisticsForm(session_, numbers_, delivered, run_->Engine())),
                                   [this, folder = session_.Campaign.Folder](const TTrackingAnswer &answer) {
                                     const auto id = ReadStatisticsAnswer(answer);
                                     if (!id || session_.Campaign.Folder != folder) return;
                                     session_.Campaign.ChangePreferences(
                                         [&](TCampaignPreferences &settings) { settings.StatId = *id; });
                                   });
  if (isTest_ || delivered == 0) return;
  sentPage_ =
      tracking_.TestUrl({.Url = LocUrl("~S") + "?prd=QV" + VersionDigits() + "&count=" + std::to_string(delivered) +
                                "&server=" + UpperText(EngineName(run_->Engine()))},
                        [](const TTrackingAnswer &) {});
}

void TSendSession::History(std::string_view line) {
  history_->HistoryWrite(line);
  session_.Campaign.SetDirty(true);
  emit HistoryChanged();
}

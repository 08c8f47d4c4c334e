#include "sending/SendSession.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/FolderState.h"
#include "campaign/RecordFile.h"
#include "campaign/SaveSending.h"
#include "data/SentState.h"
#include "deliverability/lists/CompanyKey.h"
#include "message/MsgBuilder.h"
#include "routing/SessionPeople.h"
#include "routing/SessionTexts.h"
#include "sending/DoubtfulPeople.h"
#include "sending/JobDescription.h"
#include "sending/MessageAsSent.h"
#include "sending/PlannedSend.h"
#include "sending/RelayRun.h"
#include "sending/RoutingRun.h"
#include "sending/UnheardPeople.h"
#include "sending/UsedServers.h"
#include "session/CampaignFolders.h"
#include "session/Senders.h"
#include "session/SharedFiles.h"
#include "shared/Acts.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>

namespace {

constexpr int MostSpared = 3000;   // milliseconds that a server gets to end its message after a stop
constexpr int MostAwaited = 33000; // and to answer about one that it has
constexpr int ProgressInterval = 100, ClockInterval = 500;

/// How long a planned send may wait for its server, its disk or other computers.
constexpr std::chrono::hours Night{12};

/// What the index of the setting stands for, in seconds.
constexpr int PauseLengths[] = {1, 10, 30, 60, 300, 600, 1800, 3600, 7200, 10800, 21600, 36000};

/// What a mail server refuses is mended in the send settings, but for the message itself, and the address of its sender where
/// the settings name no other.
TSendRefusal RefusalAt(const std::string &text, MendAt place, const TSmtpSetup &smtp) {
  switch (place) {
  case MendAt::Server: return {text, SendPlace::SendProperties, false, "EditSMTP"};
  case MendAt::Port:
  case MendAt::Login: return {text, SendPlace::SendProperties, false, "BtnSMTPProperties"};
  case MendAt::Sender:
    if (TrimView(smtp.Sender).empty()) return {text, SendPlace::Header, false, "EditFromMail"};
    return {text, SendPlace::SendProperties, false, "EditSender"};
  case MendAt::Message: return {text, SendPlace::Objects};
  case MendAt::WebCopy: return {text, SendPlace::SendProperties, false, "ComboWebCopyInclude"};
  default: return {text};
  }
}

TActQuestion LateQuestion(TDateTime scheduled) {
  return {.text = LocFormat("qsSendScheduledLate", DateAndTimeInWords(scheduled)),
          .caption = Loc("qsDialogCaptionAttention"),
          .acts = {"qsSendRadioSend"},
          .leave = "qsDontSend",
          .enterLeaves = true};
}

} // namespace

TSendSession::TSendSession(TSession &session, TTrackingActions &tracking, TRecipients &recipients,
                           TRoutingSessions &routing, TSendRooms &rooms)
    : session_(session), tracking_(tracking), recipients_(recipients), routing_(routing), rooms_(rooms),
      checks_(session, tracking, recipients, routing, rooms), registration_(session, tracking),
      report_(session, tracking), waiting_(session, routing, rooms),
      blocked_(session, tracking, routing, rooms, ListsInterval) {
  connect(&waiting_, &TWaitingSessions::PlanAnew, this, [this](TDateTime time, const std::string &message) {
    const TCampaign &campaign = session_.Campaign;
    if (stage_ != SendStage::Idle || !campaign.IsOpen()) return; // the next start asks
    replaced_ = {{campaign.Folder, time, campaign.Preferences.CampaignId}, message};
    DoSendCampaign(false, time);
  });
  // What was sent of one campaign says nothing about another.
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    if (stage_ != SendStage::Idle) return;
    view_ = {};
    emit ProgressChanged();
    QMetaObject::invokeMethod( // the campaign is still being opened
        this, [this] { FreeWhoHasNone(); }, Qt::QueuedConnection);
  });
  connect(&routing, &TRoutingSessions::PeopleFreed, this, [this, &routing](const std::string &id, int people) {
    if (id != routingId_) return;
    const TRoutingSession *session = routing.Find(id);
    const bool areWaiting = session && session->IsCutShort();
    TSendCounts &counts = view_.Mail.Counts;
    (areWaiting ? counts.Remaining : counts.Listed) += people;
    emit ProgressChanged();
  });
  // The platform tells of a session long after it was handed over.
  connect(&routing, &TRoutingSessions::Changed, this, [this, known = size_t{0}]() mutable {
    const size_t lines = session_.Campaign.History.Nodes.size();
    if (std::exchange(known, lines) != lines) emit HistoryChanged();
  });
}

TSendSession::~TSendSession() { EndAtOnce(); }

bool TSendSession::MayEnd() {
  waiting_.EndAtOnce();
  return blocked_.MayEnd();
}

void TSendSession::EndAtOnce() {
  waiting_.EndAtOnce();
  blocked_.TellAtOnce();
  endsWithProgram_ = true;
  if (!run_) {
    if (!clock_.isActive()) return;
    clock_.stop(); // the plan stays: the next start asks about it
    return Finish(Loc("qsSendScheduledAborted"));
  }
  run_->Stop();
  if (run_->WaitForEnd(std::chrono::milliseconds(MostSpared))) return;
  run_->Interrupt(); // a message that the server judges still gets its answer, if that comes soon
  run_->WaitForEnd(std::chrono::milliseconds(MostSpared));
}

void TSendSession::SetStage(SendStage stage) {
  if (stage == stage_) return;
  stage_ = view_.Stage = stage;
  if (stage != SendStage::Waiting) planMark_.reset();
  session_.Flags.SetAppFlag(AppFlag::Sending, stage != SendStage::Idle);
  session_.Flags.SetAppFlag(AppFlag::SendPaused, stage == SendStage::Paused);
  emit StageChanged(stage);
}

/// Nothing has left.
void TSendSession::GiveUp() {
  checks_.OfferToPutBack();
  emit HistoryChanged(); // it names whom the checks have deleted
  ForgetStart();
  const std::optional<TReplaced> replaced = std::exchange(replaced_, std::nullopt);
  Finish("");
  if (!replaced) return;
  if (!routing_.HasScheduled()) session_.Ask.Tell(Loc("qsNoLongerPlanned"));
  if (!endsWithProgram_)
    ForgetPlannedSend(session_.Settings, replaced->Plan); // perhaps another campaign is open by now
}

void TSendSession::Finish(const std::string &status) {
  order_ = {};
  session_.Flags.SetAppFlag(AppFlag::TestSend, false);
  session_.Flags.SetAppFlag(AppFlag::ScheduledSend, false);
  SetStage(SendStage::Idle);
  emit Ended(status);
}

void TSendSession::Refuse(const std::string &text) { TellRefusal(session_.Ask, *Dialogs, {text}); }

void TSendSession::DoSendCampaign(bool test, TDateTime scheduled) {
  if (stage_ != SendStage::Idle || !session_.Campaign.IsOpen()) return;
  emit session_.Campaign.EndCellEdits();
  emit session_.Campaign.FlushEdits();
  emit Begins();
  view_ = {};
  view_.IsTest = test;
  view_.ScheduledTime = scheduled;
  SetStage(SendStage::Checking);
  if (rooms_.LookAtOthers() != TSendRooms::Others::Settled || !MayStart(test)) return GiveUp();
  if (replaced_ && replaced_->Message != DigestOfPlan(session_)) { // others have written meanwhile
    Refuse(Loc("qsSendOtherVersion"));
    return GiveUp();
  }
  if (!test && !waiting_.MaySend(scheduled)) return GiveUp();
  checks_.Start(test, scheduled, *Dialogs, [this](std::optional<TSendOrder> order) { Checked(std::move(order)); });
}

/// Another program, perhaps on another computer, may be sending the campaign.
bool TSendSession::MayStart(bool test) {
  if (test || !TSendRecord::IsInUse(session_.Campaign.RecordPlaces())) return true;
  Refuse(Loc("qsSentElsewhere"));
  return false;
}

void TSendSession::Checked(std::optional<TSendOrder> order) {
  view_.Faults = checks_.Faults();
  if (!order) return GiveUp();
  order_ = std::move(*order);
  order_.Message.CompanyKey = CompanyKey(session_.Folders.Blacklists); // a web copy proves who unsubscribes, too
  order_.Start = Scheduled() ? Scheduled() : TDateTime::Now();         // tracked links name it
  view_.ScheduledTime = order_.Numbers.ScheduledSendDate;
  Register();
}

void TSendSession::FreeWhoHasNone() {
  if (stage_ != SendStage::Idle || !session_.Campaign.IsOpen()) return;
  const int before = session_.Campaign.SentCount();
  try {
    checks_.FreeWhoHasNone();
  } catch (const ETovarelle &) { // the disk is away: the next send looks again, and says so
  }
  if (session_.Campaign.SentCount() != before) emit recipients_.DestFileChanged();
}

TSendSession::TDestCounts TSendSession::CalcDest(bool ofAllSittings) {
  const TCampaign &campaign = session_.Campaign;
  const TRowlistsAnswer lists = rooms_.CreateRowlists(false);
  const TTestAddresses tests(campaign.Preferences.TestEmails);
  TRecipientWalk walk(campaign.Recipients, tests, false, lists.Lists);
  const int most = ofAllSittings ? 0 : campaign.Preferences.MaxCount;
  return {static_cast<int>(tests.Items().size()), CountDest(walk, most), lists.Error};
}

// The online service

/// The person has agreed to it: when the program dies while the service is asked, its next start asks about it.
void TSendSession::RememberStart() {
  if (order_.IsTest()) return;
  const TCampaign &campaign = session_.Campaign;
  const TPlannedSend send{campaign.Folder, order_.Start, campaign.Preferences.CampaignId, !Scheduled()};
  try {
    agreed_ = {send, RememberPlannedSend(session_.Settings, send)};
  } catch (const ETovarelle &) { // a full disk, say: the send itself tells
  }
}

/// It was refused, or given up.
void TSendSession::ForgetStart() {
  const std::optional<TAgreed> agreed = std::exchange(agreed_, std::nullopt);
  if (!agreed || endsWithProgram_) return;
  try {
    ForgetPlannedSend(session_.Settings, agreed->Send);
    for (const TPlannedSend &former : agreed->Former) RememberPlannedSend(session_.Settings, former);
  } catch (const ETovarelle &) { // the next start asks once more
  }
}

void TSendSession::Register() {
  SetStage(SendStage::Registering);
  RememberStart();
  report_.KeepForDebug(order_.IsTest());
  registration_.OnRecord = [this](const std::string &line) { report_.AddRecord(line); };
  registration_.Start(order_, *Dialogs, [this](bool ok, const std::string &error) { Registered(ok, error); });
}

void TSendSession::Registered(bool ok, const std::string &error) {
  if (!ok) {
    if (!error.empty()) Refuse(error);
    return GiveUp();
  }
  if (!MayStart(order_.IsTest())) return GiveUp();
  routingId_.clear();
  if (IsRouted()) {
    platform_ = routing_.Platform();
    if (!IsRoutingId(session_.Account.RoutID) || !platform_) {
      Refuse(Loc("qsTrackingAccessError"));
      return GiveUp();
    }
    routingId_ = session_.Account.RoutID;
    routing_.AddSession(routingId_, Scheduled(), order_.IsTest(), DigestOfPlan(session_));
    rooms_.KeepRoutingIds();
  }
  if (!Scheduled()) order_.Start = TDateTime::Now(); // people may have been asked for minutes
  BeginFirstSending();
  if (!order_.IsTest()) {
    NoteAnswerAddresses(session_); // as long as it is known whose message it was
    TakeOver(session_.Campaign);
  }
  // What the service told belongs to the campaign.
  const std::string folder = session_.Campaign.Folder, checked = DigestOfSend(session_);
  const bool isSaved = rooms_.SaveCampaign(), isCopy = folder != session_.Campaign.Folder;
  const bool isOther = !isCopy && checked != DigestOfSend(session_);
  if (isCopy || isOther)
    Refuse(Loc(isCopy ? "qsSendCopySaved" : "qsSendOtherVersion")); // see TSendChecks::SaveCampaign
  if (isOther) checks_.ForgetDeleted();
  if (!isSaved || isCopy || isOther) {
    EndFirstSending();
    if (!routingId_.empty()) routing_.DeleteFromRoutIDs(routingId_); // else it would hold up the next scheduled session
    return GiveUp();
  }
  Begin();
}

/// Before anything leaves: a program that dies meanwhile has sent all the same. A date without anybody who was reached is
/// that of a planned sending that never came about.
void TSendSession::BeginFirstSending() {
  TCampaign &campaign = session_.Campaign;
  reachedBefore_.reset();
  if (order_.IsTest() || (!campaign.Preferences.StartSendCmp.empty() && campaign.ReachedCount() > 0)) return;
  reachedBefore_ = campaign.Reached.Count();
  campaign.ChangePreferences([this](TCampaignPreferences &settings) { SetFirstSending(settings, order_.Start); });
}

/// Later than it was planned, perhaps. A colleague may have sent the first ones meanwhile.
void TSendSession::BeginsNow() {
  TCampaign &campaign = session_.Campaign;
  if (reachedBefore_ == campaign.Reached.Count())
    campaign.ChangePreferences([](TCampaignPreferences &settings) { SetFirstSending(settings, TDateTime::Now()); });
}

/// It was none when nobody got anything.
void TSendSession::EndFirstSending() {
  TCampaign &campaign = session_.Campaign;
  if (reachedBefore_ == campaign.Reached.Count()) campaign.ChangePreferences(ForgetFirstSending);
  reachedBefore_.reset();
}

/// Nobody else's customers need know what these got.
static void KeepFormerJournal(const std::string &folder) try {
  const std::string journal = ReadFileIfExists(folder + CampaignFile::Journal).value_or("");
  if (journal.empty()) return;
  WriteFile(folder + CampaignFile::FormerJournal,
            ReadFileIfExists(folder + CampaignFile::FormerJournal).value_or("") + journal);
  WriteFile(folder + CampaignFile::Journal, "");
} catch (const EFileError &) { // an archive leaves out whom it names
}

/// Else its copies would take whoever has the former text for people who have this one.
static void NoteOtherText(const TCampaign &campaign) try {
  if (campaign.Record && campaign.HasNewText()) campaign.Record->BeginMessage();
} catch (const EFileError &) { // nor can the send write there, and says so
}

/// Colleagues who write nearly the same are asked, also while it leaves or waits for its time.
static void NoteWords(const TSession &session) try {
  const TCampaign &campaign = session.Campaign;
  const TRecordPlaces places = campaign.RecordPlaces();
  MakeRecordFolder(places);
  WriteFile(places.Shared + SentSentencesFile, campaign.Sentences());
  WriteFile(places.Shared + SentWordsFile,
            campaign.Words() + " " + MessageInWordings(DigestOfMessage(session), campaign.SentByOriginals()));
  WriteFile(places.Shared + SentWordsFile + "-" + DigestOfMessage(session), campaign.Words()); // others may follow
} catch (const EFileError &) { // the send itself waits for the disk
}

// The session

void TSendSession::Begin() {
  checks_.ForgetDeleted();
  agreed_.reset();
  replaced_.reset();
  endsWithProgram_ = false;
  mendAt_ = MendAt::Nowhere;
  due_ = std::chrono::steady_clock::now();
  TCampaign &campaign = session_.Campaign;
  sentWhenPlanned_ = campaign.SentCount();
  report_.Begin(order_);
  view_.Session = report_.Heading();
  emit HistoryChanged();
  if (!order_.IsTest()) {
    if (campaign.Preferences.SessionCount == 0 || campaign.HasNewText())
      campaign.NoteOriginals(campaign.SentByOriginals());
    campaign.ChangePreferences([](TCampaignPreferences &settings) { ++settings.SessionCount; });
  }
  if (!IsRouted()) History(Loc("qsSmtpServer") + " " + campaign.Preferences.Smtp.Server);
  if (!IsRouted() && !order_.IsTest()) NoteUsedServer(session_);
  if (!order_.IsTest()) {
    TSenders(session_).Note(campaign);
    NoteUnsubscribeMails(session_);
    NoteOtherText(campaign);
    NoteWords(session_);
    campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      settings.IsSenderAgreed |= settings.IsSenderGiven;
      const std::string company = CompanyOf(Trim(campaign.Content.HeaderInfos.FromMail));
      if (settings.SentFor.empty() && !reachedBefore_) settings.SentFor = "?"; // by an older program
      if (const std::vector<std::string> known = ParseTokens(settings.SentFor, " ");
          std::ranges::find(known, company) == known.end()) {
        if (!known.empty()) KeepFormerJournal(campaign.Folder);
        settings.SentFor += (known.empty() ? "" : " ") + company;
      }
      settings.IsSenderGiven = settings.IsMessageGiven = false;
      settings.SentWords = campaign.Words();
    });
  }
  if (const std::string refusal = TryWebCopy(); !refusal.empty()) return EndRun(refusal);
  if (Scheduled() && !IsRouted()) return WaitForTime(); // the platform waits by itself
  if (!MayLeaveLate()) return CancelPlan();
  if (const std::string refusal = PublishWebCopy(); !refusal.empty()) return EndRun(refusal);
  StartRun();
}

/// Nobody has been there since it was planned.
bool TSendSession::IsAlone() const { return Scheduled() && order_.Start <= Scheduled(); }

/// Whoever chose eight in the morning may not want it at night. The steady clock stands still while the machine sleeps.
bool TSendSession::MayLeaveLate() {
  const TDateTime now = TDateTime::Now();
  const auto waited = std::chrono::floor<std::chrono::seconds>(std::chrono::steady_clock::now() - due_);
  const std::chrono::seconds mostLate = LongAfter + std::min<std::chrono::seconds>(waited, Night);
  if (!IsAlone() || now < Scheduled() || SecondsBetween(Scheduled(), now) < mostLate.count()) return true;
  if (!AskAct(session_.Ask, LateQuestion(Scheduled()))) return false;
  order_.Start = TDateTime::Now();
  BeginsNow();
  return true;
}

/// A password that the server refuses is told now, not at night when nobody is there.
void TSendSession::TryLogin() {
  login_ = session_.Jobs.Start<TRunEnd>(
      [smtp = MailServerOf(session_.Campaign)](TJob &job, TRunEnd &end) {
        TSPAM client(smtp, "");
        const std::stop_callback stop(job.Stop(), [&] { client.Interrupt(); });
        try {
          client.OpenSession();
          client.CloseSession();
          end.HasLoggedIn = true;
        } catch (const EFinalRefusal &error) {
          end.Status = error.what();
          end.Place = error.Place;
        } catch (const std::exception &) {
          // One that can't be reached now may be there at the time.
        }
      },
      {.OnEnd = [this](TRunEnd &end) {
        mendAt_ = end.Place;
        isLoginKnown_ = end.HasLoggedIn;
        if (!end.Status.empty() && stage_ == SendStage::Waiting) EndRun(end.Status);
      }});
}

void TSendSession::WaitForTime() {
  view_.Mail.Counts.Maximum = view_.Mail.Counts.Remaining = order_.Numbers.TotalDest;
  SetStage(SendStage::Waiting);
  History(Loc("qsSendScheduledStart"));
  const TCampaign &campaign = session_.Campaign;
  if (!order_.IsTest())
    RememberPlannedSend(session_.Settings, {campaign.Folder, Scheduled(), campaign.Preferences.CampaignId});
  if (!order_.IsTest()) planMark_ = MarkPlan(campaign.RecordPlaces(), Scheduled());
  plannedMessage_ = DigestOfPlan(session_);
  plannedSender_ = MailServerOf(campaign);
  plannedWithout_ = MissingHere(session_);
  isLoginKnown_ = false;
  TryLogin();
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, [this, begin = TDateTime()]() mutable {
    const TDateTime now = TDateTime::Now();
    if (now < Scheduled()) {
      due_ = std::chrono::steady_clock::now();
      view_.TimeLeft = RemainingTime(LocalToUTC(now), LocalToUTC(Scheduled()));
      if (!order_.IsTest() && now >= nextHearing_) HearWhileWaiting(now);
      emit ProgressChanged();
      return;
    }
    view_.TimeLeft.clear();
    if (StateOfFolder(session_.Campaign) == FolderState::Away) { // the send leaves when its disk or share is back
      view_.Mail.Action = LocFormat("qsFolderAway", session_.Campaign.Name());
      emit ProgressChanged();
      return;
    }
    if (!begin) {
      clock_.stop();
      const bool mayLeave = MayLeaveLate();
      if (stage_ != SendStage::Waiting) return; // stopped meanwhile
      if (!mayLeave) return CancelPlan();
      begin = order_.IsTest() ? Scheduled() : MayBeginAt(session_.Campaign.RecordPlaces(), Scheduled(), OthersStart);
      clock_.start(ClockInterval);
    }
    if (now < begin) {
      view_.Mail.Action = Loc("qsSendAwaitsOthers");
      emit ProgressChanged();
      return;
    }
    clock_.stop();
    FindServer();
  });
  clock_.start(ClockInterval);
}

/// By colleagues, since it began to wait.
bool TSendSession::IsSentMeanwhile() {
  try {
    recipients_.FreePeople({});  // nobody but those whom the record frees
  } catch (const ETovarelle &) { // what is known so far counts
  }
  return session_.Campaign.SentCount() > sentWhenPlanned_;
}

void TSendSession::CancelPlan(EndedBy cause) {
  EndRun(Loc(IsSentMeanwhile() ? "qsSendScheduledAbortedSent" : "qsSendScheduledAborted"), cause);
}

/// The service may be away when the time has come: then only who has said no since the last look isn't known.
void TSendSession::HearWhileWaiting(TDateTime now) {
  constexpr int intervals = 15; // it may be planned for next week
  nextHearing_ =
      IncSecond(now, 1 + std::chrono::duration_cast<std::chrono::seconds>(intervals * ListsInterval).count());
  hearing_ = session_.Jobs.Start<TRowlistsAnswer>(
      [hear = rooms_.ListReader()](TJob &, TRowlistsAnswer &lists) { lists = hear(); }, {});
}

TJobHandle TSendSession::LookForServer(std::chrono::seconds patience, std::function<void(TServerSearch &)> onEnd) {
  const TSmtpSetup smtp = MailServerOf(session_.Campaign);
  return session_.Jobs.Start<TServerSearch>(
      [this, smtp, isKnown = isLoginKnown_ && IsAlone() && smtp == plannedSender_, patience,
       pause = RetryPause](TJob &job, TServerSearch &result) {
        result = FindMailServer(smtp, isKnown, patience, pause, job.Stop(),
                                [this, &job](const std::string &text, MendAt place) {
                                  job.Tell([this, text, place] {
                                    mendAt_ = place; // who gives up now is led there
                                    view_.Mail.Action = text;
                                    emit ProgressChanged();
                                  });
                                });
      },
      {.OnEnd = std::move(onEnd)});
}

/// The send stays planned until there is one.
void TSendSession::FindServer() {
  view_.Mail.Action = LocFormat("qsSmtpConnects", MailServerOf(session_.Campaign).Server);
  emit ProgressChanged();
  search_ = LookForServer(ServerPatience, [this](const TServerSearch &result) {
    if (stage_ == SendStage::Waiting) ServerFound(result);
  });
}

void TSendSession::ServerFound(const TServerSearch &result) {
  mendAt_ = result.Place;
  if (result.IsRefusal) return EndRun(result.Error);
  if (!result.Error.empty()) {
    std::optional<TServerSearch> later; // perhaps nobody is there to answer
    bool isSettled = false;             // a person may answer just then
    TJobHandle looking = LookForServer(Night, [&later](const TServerSearch &found) { later = found; });
    const TActQuestion question{.text = LocFormat("qsSendNoServer", result.Error),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsRetry"},
                                .leave = "qsDontSend",
                                .isSettled = [&] { return isSettled = later.has_value(); }};
    const bool goesOn = AskAct(session_.Ask, question).has_value();
    looking.Drop();
    if (stage_ != SendStage::Waiting) return; // stopped meanwhile
    if (!isSettled) return goesOn ? FindServer() : CancelPlan();
    later->WasAway = true;
    return ServerFound(*later);
  }
  result.WasAway && !order_.IsTest() ? HearOfOthers() : AskForLatest();
}

/// Without internet no tool has brought what they have sent meanwhile.
void TSendSession::HearOfOthers() {
  const TDateTime begin = MayBeginAt(session_.Campaign.RecordPlaces(), Scheduled(), OthersStart);
  if (begin <= TDateTime::Now()) return AskForLatest();
  view_.Mail.Action = Loc("qsSendAwaitsOthers");
  emit ProgressChanged();
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, [this, begin] {
    if (TDateTime::Now() < begin || StateOfFolder(session_.Campaign) == FolderState::Away) return;
    clock_.stop();
    AskForLatest();
  });
  clock_.start(ClockInterval);
}

/// Who has unsubscribed since the checks, and who is in the database now.
void TSendSession::AskForLatest() {
  const auto ask = order_.IsTest() ? nullptr : rooms_.AskForLatest();
  search_ = session_.Jobs.Start<TSendRooms::TLatest>(
      [ask](TJob &, TSendRooms::TLatest &latest) {
        if (ask) latest = ask();
      },
      {.OnEnd = [this](const TSendRooms::TLatest &latest) {
        if (stage_ == SendStage::Waiting) LeaveAsPlanned(latest);
      }});
}

/// Whoever gives no answer at night holds up nothing; the history tells of it.
std::vector<TDataList> TSendSession::TakeLatest(const TSendRooms::TLatest &latest) {
  std::vector<std::string> failures = latest.Failures;
  std::vector<TDataList> rowsOfDatabase;
  try {
    auto [waiting, leftOut, rows] = latest.TakePeople ? latest.TakePeople() : TSendRooms::TLatest::TTaken();
    rowsOfDatabase = std::move(rows);
    if (!waiting.empty())
      report_.HistoryWrite(LocFormat("qsPlannedMustWait", static_cast<int>(waiting.size())), waiting);
    if (!leftOut.empty()) failures.push_back(leftOut);
  } catch (const ETovarelle &error) {
    failures.push_back(LocFormat("qsPlannedNotRefreshed", error.what()));
  }
  for (const std::string &line : failures) History(Replace(Replace(line, "\r\n", " "), "|", " "));
  return rowsOfDatabase;
}

/// It stays planned until somebody answers, or the service has told who said no, and the computers that it awaits. False when
/// it doesn't leave now.
bool TSendSession::MayLeaveUnheard(TSendRooms::TLatest &latest) {
  std::optional<TSendRooms::TLatest> heard;
  bool isSettled = false; // a person may answer just then
  TJobHandle listening;
  QTimer again;
  connect(&again, &QTimer::timeout, this, [&] {
    if (listening.Running()) return;
    listening = session_.Jobs.Start<TSendRooms::TLatest>(
        [ask = rooms_.AskForLatest()](TJob &, TSendRooms::TLatest &next) { next = ask(); },
        {.OnEnd = [&heard](TSendRooms::TLatest &next) {
          if (next.Awaited.empty()) heard = std::move(next);
        }});
  });
  again.start(3 * ListsInterval);
  const TAct act =
      AskAct(session_.Ask, {.text = LocFormat("qsUnsubscribedUnknown", latest.Awaited),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {latest.IsKeyRefused ? "qsEnterServiceKey" : "qsRetry", "qsSendAnyway"},
                            .leave = "qsDontSend",
                            .isSettled = [&] { return isSettled = heard.has_value(); }});
  if (act == "qsEnterServiceKey") Dialogs->EnterServiceKey();
  if (stage_ != SendStage::Waiting) return false; // stopped meanwhile
  if (isSettled) latest = std::move(*heard);
  if (isSettled || act == "qsSendAnyway") return true;
  act ? AskForLatest() : CancelPlan();
  return false;
}

/// Hours have passed, and perhaps nobody is there. People whom others have put into the list come along, and nobody is
/// written to whom they have taken out. But no text leaves that isn't the campaign's any more.
void TSendSession::LeaveAsPlanned(TSendRooms::TLatest latest) {
  const TCampaign &campaign = session_.Campaign;
  if (StateOfFolder(campaign) == FolderState::Away) return clock_.start(ClockInterval);
  if (!latest.Awaited.empty() && !MayLeaveUnheard(latest)) return;
  rooms_.FollowCampaign();
  if (campaign.Folder != order_.Message.CampaignFolder)
    RenewMessage(order_, session_, campaign); // its pictures lie there
  const bool isDecided = rooms_.LookAtOthers() != TSendRooms::Others::Undecided;
  if (!isDecided || StateOfFolder(campaign) != FolderState::There) return CancelPlan(EndedBy::Itself);
  if (campaign.Folder != order_.Message.CampaignFolder || DigestOfPlan(session_) != plannedMessage_ ||
      MailServerOf(campaign) != plannedSender_ || MissingHere(session_) != plannedWithout_) {
    const bool leaves = MayLeaveChanged();
    leaves ? EndRun(Loc("qsSendPlannedAnew"), EndedBy::Answer) : CancelPlan(EndedBy::Answer);
    if (leaves)
      QTimer::singleShot(0, this, [this] { DoSendCampaign(false); }); // the other text is checked as any other
    return;
  }
  // The machine may have slept again while the server was looked for.
  if (!MayLeaveLate()) return CancelPlan();
  if (!order_.IsTest()) {
    const TSendChecks::TLeftOut leftOut = checks_.TakePeople(order_, TakeLatest(latest));
    for (const auto &[text, people] :
         {std::pair("qsPlannedLeftOut", &leftOut.Unusable), std::pair("qsListedResult", &leftOut.Gone),
          std::pair("qsPlannedRefusing", &leftOut.Refusing), std::pair("qsPlannedAlike", &leftOut.Alike),
          std::pair("qsPlannedFreed", &leftOut.Freed)})
      if (!people->empty()) report_.HistoryWrite(LocFormat(text, static_cast<int>(people->size())), *people);
    view_.Faults.Filtered += static_cast<int>(leftOut.Gone.size() + leftOut.Refusing.size());
  }
  if (const TCampaign &campaign = session_.Campaign; order_.Numbers.TotalDest == 0)
    return EndRun(IsSentMeanwhile() && campaign.Record ? TextOfSentMeanwhile(campaign.Recipients, *campaign.Record)
                                                       : Loc("qsSendCanceledNoDest"));
  if (const std::string refusal = PublishWebCopy(); !refusal.empty()) return PublishLater(refusal);
  History(Loc("qsSendScheduledEnd"));
  report_.CountFromNow();
  BeginsNow();
  StartRun();
}

/// It stays planned until somebody answers.
bool TSendSession::MayLeaveChanged() {
  const std::string time = DateAndTimeInWords(Scheduled());
  return AskAct(session_.Ask, {.text = LocFormat("qsSendPlannedChanged", session_.Campaign.Name(), time),
                               .caption = Loc("qsDialogCaptionAttention"),
                               .acts = {"qsSendPlannedChangedYes"},
                               .leave = "qsSendPlannedChangedNo",
                               .enterLeaves = true})
      .has_value();
}

TMailPlan TSendSession::Plan() const {
  const TCampaign &campaign = session_.Campaign;
  const TCampaignPreferences &preferences = campaign.Preferences;
  const int pause = std::clamp(preferences.PauseType, 0, static_cast<int>(std::size(PauseLengths)) - 1);
  TMailPlan plan;
  plan.CampaignFolder = campaign.Folder;
  plan.Record = campaign.RecordPlaces();
  plan.Message = order_.Message;
  plan.MessageDigest = MessageInWordings(DigestOfMessage(session_), campaign.SentByOriginals());
  plan.Recipients = order_.People;
  plan.Tests = order_.Tests;
  plan.Lists = order_.Lists;
  plan.SameMessage = order_.SameMessage;
  plan.ListsInterval = ListsInterval;
  if (const auto read = rooms_.ListReader())
    plan.ReadLists = [read] {
      const TRowlistsAnswer answer = read();
      return answer.Error.empty() ? answer.Lists : nullptr; // those of the checks still hold
    };
  plan.OthersPatience = OthersPatience;
  plan.IsTest = order_.IsTest();
  plan.Smtp = MailServerOf(campaign);
  if (order_.IsTest()) plan.ProtocolLog = session_.Folders.ApplicationData() + "TestSession.log";
  plan.Maximum = order_.Numbers.TotalDest;
  plan.PauseCount = preferences.PauseCount;
  plan.PauseLength = std::chrono::seconds(PauseLengths[pause]);
  plan.RetryPause = RetryPause;
  plan.LaterPause = LaterPause;
  if (IsAlone() && !IsRouted()) plan.RefusalPatience = ServerPatience; // it was found a moment ago
  plan.SendingPackets = session_.Options.SendingPackets;
  plan.NewMessageIds = session_.Options.NotPersoDynMsgID;
  plan.WriteJournal = session_.Options.LogCmpSending;
  plan.DebugRecord = report_.Record();
  plan.Notice = {LocUrl("~@"), LocUrl("~@3")};
  plan.AsksForRelay = !LocUrl("~relay").empty();
  return plan;
}

std::shared_ptr<TSendRun> TSendSession::RunFor(SendMode engine) {
  if (engine == SendMode::Direct) return std::make_shared<TMailRun>(Plan());
  if (engine == SendMode::Relay) return std::make_shared<TRelayRun>(Plan(), LocUrl("~relay"));
  const TCampaignPreferences &preferences = session_.Campaign.Preferences;
  return std::make_shared<TRoutingRun>(
      Plan(), TRoutingPlan{.Platform = platform_,
                           .RoutingId = routingId_,
                           .CampaignId = preferences.CampaignId,
                           .JobDescription = CalcRoutingInfoStream(session_, order_.IsTest(), Scheduled()),
                           .BlacklistsFolder = session_.Folders.Blacklists,
                           .Sender = Trim(session_.Campaign.Content.HeaderInfos.FromMail),
                           .Blacklists = rooms_.ListsInUse(),
                           .Authenticated = preferences.Routing.Authenticated,
                           .Scheduled = Scheduled(),
                           .ConfirmPause = ConfirmPause});
}

void TSendSession::StartRun() {
  const TCampaign &campaign = session_.Campaign;
  const bool isTracked = order_.Message.Tracking.Active;
  if (!order_.IsTest()) try {
      RememberPlannedSend(session_.Settings, {campaign.Folder, order_.Start, campaign.Preferences.CampaignId, true});
    } catch (const ETovarelle &error) { // a full disk, say: whom it reaches stands in its record
      History(error.what());
    }
  if (IsRouted())
    History(Loc(isTracked ? "qsSendModePowerMTATRK" : "qsSendModePowerMTA") + " - " +
            LocFormat("qsHistoryRoutingIDSession", routingId_));
  Start(RunFor(IsRouted() ? SendMode::Routing : SendMode::Direct));
}

void TSendSession::Start(std::shared_ptr<TSendRun> run) {
  run_ = std::move(run);
  if (!order_.IsTest()) room_.emplace(session_.Campaign.Folder);
  SetStage(run_->Engine() == SendMode::Direct ? SendStage::Sending : SendStage::HandingOver);
  job_ = session_.Jobs.Start<TRunEnd>(
      [run = run_, scheduled = Scheduled(), isAgreed = order_.Start > Scheduled()](TJob &job, TRunEnd &end) {
        const std::stop_callback stop(job.Stop(), [&] { run->Interrupt(); });
        if (const auto routing = std::dynamic_pointer_cast<TRoutingRun>(run)) {
          routing->AskLate = [&job, scheduled, isAgreed] {
            return isAgreed || AskAct(job, LateQuestion(scheduled)).has_value();
          };
          routing->AskRetry = [&job] {
            return AskAct(job,
                          {.text = Loc("qsRetryPostPowerMTA"), .caption = Loc("qsHttpPostError"), .acts = {"qsRetry"}})
                .has_value();
          };
        }
        end.Status = run->Run();
      },
      {.OnEnd = [this](TRunEnd &end) { RunEnded(end.Status); }});
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, &TSendSession::ShowRun);
  clock_.start(ProgressInterval);
}

void TSendSession::RunEnded(const std::string &status) {
  const auto mail = std::dynamic_pointer_cast<TMailRun>(run_);
  if (mail) mendAt_ = mail->Place();
  if (!mail || !mail->HasFoundRelay()) return EndRun(status);
  clock_.stop(); // the person may think for a while, and there is no run to show
  run_.reset();
  if (const std::string refusal = WhyNotRelay(); !refusal.empty()) {
    EndRun(refusal);
    return Dialogs->ShowPlace(SendPlace::SendProperties);
  }
  History(Loc(order_.Message.Tracking.Active ? "qsSendModeDrovantaTRK" : "qsSendModeDrovanta"));
  Start(RunFor(SendMode::Relay));
}

/// The relay fills in fields and no more.
std::string TSendSession::WhyNotRelay() {
  const TMessageSnapshot &message = order_.Message;
  if (!TMsgBuilder(message).Usage().UsedRefs.empty()) return Loc("qsDrovantaWithRef");
  if (!message.Tracking.Active) return "";
  const auto goesOn = [this](const char *text) {
    const TActQuestion question{.text = Loc(text),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsGoAheadSend"},
                                .leave = "qsModifySMTPServer"};
    return AskAct(session_.Ask, question).has_value();
  };
  const UnsubscribeKind kind = message.Tracking.UsbKind;
  const bool hasServicePage = kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
  if (!goesOn("qsDrovantaWithNewTrackedLinksMSG")) return Loc("qsDrovantaWithNewTrackedLinks");
  return !hasServicePage || goesOn("qsDrovantaWithUSBLngMSG") ? "" : Loc("qsDrovantaWithUSBLng");
}

std::string TSendSession::WhyNoWebCopy(const std::string &error) {
  const bool isFault = !error.empty() && error != Loc("qsNetErrorStopped");
  mendAt_ = isFault ? MendAt::WebCopy : MendAt::Nowhere;
  return error.empty() ? "" : Loc("qsHistoWebCopyFailed") + "|" + error;
}

/// While somebody is there: a planned send publishes at night.
std::string TSendSession::TryWebCopy() {
  if (order_.WebCopyFolder.empty()) return "";
  view_.Mail.Action = Loc("qsHistoWebCopyPrepare");
  emit ProgressChanged();
  const std::string error = rooms_.TryWebCopy(order_);
  view_.Mail.Action.clear();
  return WhyNoWebCopy(error);
}

/// Before the first message, which leads to it.
std::string TSendSession::PublishWebCopy() {
  if (order_.WebCopyFolder.empty()) return "";
  view_.Mail.Action = Loc("qsHistoWebCopyPrepare");
  emit ProgressChanged();
  std::string error;
  try {
    error = rooms_.PublishWebCopy(order_);
  } catch (const std::exception &failure) {
    error = failure.what();
  }
  if (error.empty()) History(LocFormat("qsHistoWebCopySuccess", rooms_.PlaceOfWebCopy(order_)));
  return WhyNoWebCopy(error);
}

/// A planned send waits for its site as it does for its server.
void TSendSession::PublishLater(const std::string &refusal) {
  if (SecondsBetween(Scheduled(), TDateTime::Now()) > ServerPatience.count()) {
    const auto next = std::chrono::steady_clock::now() + ServerPatience; // perhaps nobody is there to answer
    bool isSettled = false;
    const TActQuestion question{.text = refusal,
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsRetry"},
                                .leave = "qsDontSend",
                                .isSettled = [&] { return isSettled = std::chrono::steady_clock::now() >= next; }};
    const bool goesOn = AskAct(session_.Ask, question).has_value();
    if (stage_ != SendStage::Waiting) return; // stopped meanwhile
    if (!goesOn && !isSettled) return EndRun(refusal, EndedBy::Answer);
  }
  const auto pause = 10 * RetryPause;
  view_.Mail.Action = TellNextTry(Loc("qsHistoWebCopyFailed"), pause);
  emit ProgressChanged();
  clock_.disconnect();
  connect(&clock_, &QTimer::timeout, this, [this] {
    if (StateOfFolder(session_.Campaign) == FolderState::Away) return;
    clock_.stop();
    FindServer();
  });
  clock_.start(pause);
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
  case SendStage::Checking: return checks_.Cancel();
  case SendStage::Registering: return registration_.Cancel();
  case SendStage::Waiting:
    clock_.stop();
    search_ = {};
    return CancelPlan();
  case SendStage::Sending:
  case SendStage::Paused:
  case SendStage::HandingOver:
    run_->Stop();
    for (const int patience : {MostSpared, MostAwaited})
      QTimer::singleShot(patience, this, [run = std::weak_ptr(run_)] {
        if (const auto hanging = run.lock()) hanging->Interrupt();
      });
    return;
  default: return;
  }
}

void TSendSession::EndRun(const std::string &status, EndedBy cause) {
  clock_.stop();
  room_.reset();
  SetStage(SendStage::Ending);
  std::string failure, otherPlace;
  const auto note = [&failure](const auto &work) { // on a full disk, say: the send ends all the same
    try {
      work();
    } catch (const ETovarelle &error) {
      failure = error.what();
    }
  };
  const TPlannedSend plan{session_.Campaign.Folder, {}, session_.Campaign.Preferences.CampaignId};
  if (run_) ShowRun();
  note([&] { EndPlatformRun(); });
  const std::vector<std::string> reached = run_ ? run_->Reached() : std::vector<std::string>();
  if (!order_.IsTest()) note([&] { recipients_.EmailsDbMerge(reached); });
  note([&] { EndFirstSending(); });
  if (run_ && !order_.IsTest()) report_.KeepBounces(*run_);
  if (run_) view_.Waiting = report_.Waiting(order_, *run_) + report_.WhoLacksIt(*run_);
  note([&] { report_.WriteSummary(order_, run_.get(), status); });
  note([&] { recipients_.LeaveOut(report_.Returned()); });
  emit HistoryChanged();
  note([&] { otherPlace = rooms_.StoreSending(!reached.empty()); });
  // Not before: a full disk may be asked about when nobody is there, and the next start asks whether the others shall still get
  // it. Nor before a person has read why they don't.
  const bool isPlan = !order_.IsTest(), isUnread = cause == EndedBy::Itself && status != "OK";
  const auto forget = [&] {
    if (isPlan && !endsWithProgram_) ForgetPlannedSend(session_.Settings, plan);
  };
  if (!isUnread) note(forget);
  else if (isPlan && session_.Campaign.SentCount() > sentWhenPlanned_) // perhaps by colleagues
    note([&] { RememberPlannedSend(session_.Settings, {plan.CampaignFolder, order_.Start, plan.CampaignId, true}); });
  note([&] { report_.Post(order_, run_.get(), status); });
  const bool isRouted = run_ && run_->Engine() == SendMode::Routing && run_->Progress().Counts.Delivered > 0;
  const bool mayLeaveDoubt = run_ && !order_.IsTest();
  run_.reset();
  if (isRouted) Dialogs->ShowPlace(SendPlace::PlatformSessions);
  Finish(status);
  if (!otherPlace.empty()) Refuse(otherPlace);
  else if (cause != EndedBy::Answer && status != "OK" && !endsWithProgram_)
    TellRefusal(session_.Ask, *Dialogs, RefusalAt(status, mendAt_, session_.Campaign.Preferences.Smtp));
  else if (!failure.empty() && !endsWithProgram_) Refuse(failure);
  if (isUnread) note(forget);
  if (mayLeaveDoubt) DecideAboutDoubtful();
}

void TSendSession::DecideAboutDoubtful() {
  const auto &record = session_.Campaign.Record;
  if (!record || record->Doubtful(TRecord::Doubt::Nobodys).empty()) return;
  try {
    const TSendHistory before = session_.Campaign.History;
    AskAboutUnanswered(session_.Ask, session_.Campaign);
    if (session_.Campaign.History != before) {
      SaveSending(session_.Campaign, session_.Ask);
      emit HistoryChanged();
    }
    recipients_.FreePeople({});       // nobody but those whom the record frees
  } catch (const EFileError &error) { // they are asked about again
    Refuse(error.what());
  }
}

void TSendSession::EndPlatformRun() {
  if (routingId_.empty()) return;
  const auto routing = std::dynamic_pointer_cast<TRoutingRun>(run_);
  const UploadState result = routing ? routing->Result() : UploadState::Ready;
  if (result != UploadState::Confirmed && result != UploadState::InDoubt) routing_.DeleteFromRoutIDs(routingId_);
}

void TSendSession::History(std::string_view line) {
  report_.HistoryWrite(line);
  emit HistoryChanged();
}

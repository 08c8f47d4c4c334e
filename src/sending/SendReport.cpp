#include "sending/SendReport.h"
#include "base/Errors.h"
#include "campaign/FolderState.h"
#include "campaign/SaveSending.h"
#include "data/SentState.h"
#include "deliverability/bounces/AnswerCause.h"
#include "deliverability/lists/CollectedRows.h"
#include "online/ServiceMemory.h"
#include "routing/SessionTexts.h"
#include "sending/StatisticsPost.h"
#include "sending/Unaddressed.h"
#include "sending/smtp/ServerAnswer.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"
#include <algorithm>
#include <map>

namespace {

constexpr const char *EngineName(SendMode engine) {
  return engine == SendMode::Routing ? "KDW" : engine == SendMode::Relay ? "Drovanta" : "SMTP";
}

} // namespace

void TSendReport::KeepForDebug(bool isTest) {
  debug_ = std::make_shared<TDebugStore>(session_.Folders.ApplicationData());
  debug_->MemDataForDebugIfNecessary(isTest ? "test" : "send");
}

void TSendReport::AddRecord(const std::string &line) {
  if (debug_) debug_->AddLine(line);
}

void TSendReport::Begin(const TSendOrder &order) {
  returned_.clear();
  CountFromNow();
  history_.emplace(session_.Campaign.History, order.IsTest());
  history_->HistoryWrite("", {}, order.Numbers.ScheduledSendDate ? TDateTime::Now() : order.Start); // as in the results
  session_.Campaign.SetDirty(true);
}

void TSendReport::HistoryWrite(std::string_view line, const std::vector<std::string> &details) {
  history_->HistoryWrite(line, details);
  session_.Campaign.SetDirty(true);
}

/// Who ends at the limit of the campaign has reached a few only, and looks just like the end of all.
std::string TSendReport::Waiting(const TSendOrder &order, const TSendRun &run) const {
  const TCampaign &campaign = session_.Campaign;
  const int most = campaign.Preferences.MaxCount;
  if (order.IsTest() || run.IsStopped() || most <= 0 || run.Progress().Counts.Processed < most) return "";
  const int waiting = campaign.Recipients.GetCount() - campaign.SentCount() - campaign.BarredCount() -
                      TUnaddressed(campaign.Recipients, order.Tests).Rows - static_cast<int>(returned_.size());
  return waiting > 0 ? ", " + LocFormat("qsSentLimitResult", waiting, most) : "";
}

std::string TSendReport::WhoLacksIt(const TSendRun &run) const {
  std::string text;
  for (const auto &[why, key] : {std::pair(TUnreached::Refused, "qsErrorResult"),
                                 {TUnreached::Later, "qsLaterResult"},
                                 {TUnreached::HeldBack, "qsHeldBackResult"}}) {
    auto count = static_cast<int>(std::ranges::count(run.Unreached(), why, &TUnreached::Why));
    if (why == TUnreached::Refused) count -= static_cast<int>(returned_.size());
    if (count > 0) text += "\n" + LocFormat(key, count);
  }
  return text;
}

void TSendReport::WriteSummary(const TSendOrder &order, const TSendRun *run, const std::string &status) {
  const TMailProgress progress = run ? run->Progress() : TMailProgress();
  const TSendCounts &counts = progress.Counts;
  session_.Program.SentCount += counts.Delivered;
  if (!order.IsTest()) // people compare it with the number of recipients
    session_.Campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.SendCount += counts.Delivered; });
  if (status != "OK") HistoryWrite(Loc("qsSendError") + " " + Replace(Replace(status, "\r\n", " "), "|", " "));
  if (status != "OK" || (run && run->IsStopped())) HistoryWrite(Loc("qsSessionAborted"));
  if (run) {
    HistoryWrite(LocFormat("qsDoneResult", counts.Processed));
    const char *sent = run->Engine() == SendMode::Routing ? "qsSentResultKDW" : "qsSentResult";
    HistoryWrite(LocFormat(sent, counts.Delivered) + Waiting(order, *run));
    WriteUnreached(*run);
    if (!returned_.empty()) HistoryWrite(LocFormat("qsReturnedResult", returned_.size()), returned_);
    if (const TUnaddressed left(order.People, order.Tests); !order.IsTest()) {
      if (left.Faulty.Count > 0) HistoryWrite(LocFormat("qsNoMailResult", left.Faulty.Count), left.Faulty.Names);
      if (left.Noted.Count > 0) HistoryWrite(LocFormat("qsNotedResult", left.Noted.Count), left.Noted.Names);
      if (const std::vector<std::string> barred = BarredPeople(); !barred.empty())
        HistoryWrite(LocFormat("qsBarredResult", static_cast<int>(barred.size())), barred);
    }
    if (!progress.Address.empty()) HistoryWrite(LocFormat("qsLastEmailResult", progress.Address));
    HistoryWrite(LocFormat("qsSessionLength", FormatDuration(SecondsBetween(startTime_, TDateTime::Now()))));
  }
  const TDateTime scheduled = order.Numbers.ScheduledSendDate;
  if (session_.Campaign.Preferences.Routing.Use && scheduled && counts.Delivered > 0)
    HistoryWrite(GetScheduledSendDateTime(scheduled));
  const bool isHandedOver = run && run->Engine() == SendMode::Routing && counts.Delivered > 0;
  HistoryWrite(LocFormat(order.IsTest() ? "qsEndTestSession"
                         : isHandedOver ? "qsHandedOver"
                                        : "qsEndSession",
                         InterfaceDateTime(TDateTime::Now())));
}

/// Whom the checks have left out: the run has never seen them.
std::vector<std::string> TSendReport::BarredPeople() const {
  const TCampaign &campaign = session_.Campaign;
  std::vector<std::string> people;
  if (campaign.BarredCount() == 0) return people;
  const int sent = campaign.Recipients.GetFieldByContent(ContentKind::Sent),
            email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  for (const TRow row : campaign.Recipients.Rows())
    if (ReadSentState(row.GetField(sent)) > SentState::Sent && campaign.Reached.IsBarred(row))
      people.emplace_back(row.GetField(email));
  return people;
}

/// How many there are, and below it who and why.
void TSendReport::WriteUnreached(const TSendRun &run) {
  const TSendCounts counts = run.Progress().Counts;
  const auto write = [&](TUnreached::TWhy why, const char *key, int count) {
    std::vector<std::string> people;
    for (const TUnreached &person : run.Unreached())
      if (person.Why == why) people.push_back(person.Address + (person.Reason.empty() ? "" : ": " + person.Reason));
    count = std::max(count, static_cast<int>(people.size()));
    if (count > 0) HistoryWrite(LocFormat(key, count), people);
  };
  write(TUnreached::Refused, "qsErrorResult", counts.Errors);
  write(TUnreached::Later, "qsLaterResult", 0);
  write(TUnreached::HeldBack, "qsHeldBackResult", 0);
  write(TUnreached::Unconfirmed, "qsDoubtfulResult", 0);
  write(TUnreached::LeftOut, "qsListedResult", 0);
  write(TUnreached::Elsewhere, "qsElsewhereResult", 0);
}

/// Other servers take the message and send it back later: whoever doesn't exist is listed in either case. A server that takes
/// nobody any more between many of them is the wrong one, or broken, and says nothing of people; so is one by which nobody
/// has ever got the message. Whom an earlier session found missing comes last, with all others like him.
void TSendReport::KeepBounces(const TSendRun &run) {
  constexpr int manyInRow = 10;
  std::vector<std::pair<const TUnreached *, std::string>> missing; // with the server's code
  std::map<int, int> inRow;                                        // by how many got it before
  for (const TUnreached &person : run.Unreached()) {
    if (person.Why != TUnreached::Refused) continue;
    const TServerAnswer answer(person.Reason, AnswerTo::Recipient);
    if (!answer.HasNoMailbox()) continue;
    missing.emplace_back(&person, CauseOfAnswer(answer.Code(), answer.Reply()));
    inRow[person.After] += !person.WasBefore;
  }
  std::vector<TMailedPerson> people;
  std::vector<std::string> names;
  for (const auto &[person, code] : missing) {
    if (!person->WasBefore && inRow[person->After] >= manyInRow) continue;
    people.push_back({person->Address, session_.Campaign.Preferences.Tracking.Id, ListDate(), code});
    names.push_back(person->Address);
  }
  if (people.empty() || session_.Campaign.ReachedCount() == 0) return;
  try {
    AddMailedBounces(session_.Folders.Blacklists, people, ListSource::Pop);
    returned_ = std::move(names);
  } catch (const ETovarelle &error) { // they are tried again
    HistoryWrite(error.what());
  }
}

void TSendReport::Post(const TSendOrder &order, const TSendRun *run, const std::string &status) {
  if (run) PostStatistics(order, *run);
  if (!debug_) return;
  debug_->AddLine(std::string("SendEngine=") + EngineName(run ? run->Engine() : SendMode::Direct));
  const TSendCounts counts = run ? run->Progress().Counts : TSendCounts();
  int burned = 0, bounces = 0, abuses = 0;
  const int sent = order.People.GetFieldByContent(ContentKind::Sent);
  for (const TRow row : order.People.Rows()) {
    const SentState state = ReadSentState(row.GetField(sent));
    burned += state != SentState::NotSent;
    bounces += state == SentState::Bounced;
    abuses += state == SentState::Abuse;
  }
  const std::pair<const char *, int> numbers[] = {{"AdrCount", counts.Processed},
                                                  {"OKCount", counts.Delivered},
                                                  {"NbBurned", burned},
                                                  {"NbBounces", bounces},
                                                  {"DestCount", order.People.GetCount()},
                                                  {"MaxCount", counts.Maximum},
                                                  {"NbAbuses", abuses}};
  for (const auto &[name, number] : numbers) debug_->AddLine(std::string(name) + "=" + std::to_string(number));
  debug_->StoreDataForDebugIfNecessary(status == "OK");
  debug_.reset();
}

/// Nobody is asked to save what only the service has told.
void TSendReport::KeepStatisticsId(const std::string &id) {
  TCampaign &campaign = session_.Campaign;
  const bool wasDirty = campaign.IsDirty();
  campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.StatId = id; });
  if (wasDirty || !campaign.IsDirty() || !campaign.Place() || StateOfFolder(campaign) != FolderState::There) return;
  if (SaveSending(campaign, session_.Ask)) campaign.SetDirty(false);
}

void TSendReport::PostStatistics(const TSendOrder &order, const TSendRun &run) {
  const int delivered = run.Progress().Counts.Delivered;
  const std::optional<TWrittenSend> written = WrittenSend(session_, order.Numbers);
  const TServiceMemory memory(session_.Folders.ApplicationData());
  const bool isFirstOwed = written && !memory.IsOwedSends();
  if (written) try { // a service that is restored must hear it again
      memory.AddSend(written->Send, written->Message);
      memory.SetOwedSends(true);
    } catch (const EFileError &) { // the service itself is told now
    }
  const std::string form = StatisticsForm(session_, order.Numbers, delivered, run.Engine(), written);
  statistics_ =
      tracking_.HttpPost(StatisticsRequest(form),
                         [this, memory, isFirstOwed, folder = session_.Campaign.Folder](const TTrackingAnswer &answer) {
                           const auto id = ReadStatisticsAnswer(answer);
                           if (id && isFirstOwed) try {
                               memory.SetOwedSends(false);
                             } catch (const EFileError &) { // it is told twice
                             }
                           if (id && session_.Campaign.Folder == folder) KeepStatisticsId(*id);
                         });
  if (order.IsTest() || delivered == 0) return;
  sentPage_ =
      tracking_.TestUrl({.Url = LocUrl("~S") + "?prd=QV" + VersionDigits() + "&count=" + std::to_string(delivered) +
                                "&server=" + UpperText(EngineName(run.Engine()))},
                        [](const TTrackingAnswer &) {});
}

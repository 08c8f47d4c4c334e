#include "sending/SendReport.h"
#include "routing/SessionTexts.h"
#include "sending/StatisticsPost.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"

namespace {

constexpr const char *EngineName(SendMode engine) {
  return engine == SendMode::Routing ? "KDW" : engine == SendMode::Relay ? "Drovanta" : "SMTP";
}

std::string OneOrMore(const char *one, const char *more, int count) { return LocFormat(count > 1 ? more : one, count); }

} // namespace

void TSendReport::KeepForDebug(bool isTest) {
  debug_ = std::make_unique<TDebugStore>(session_.Folders.ApplicationData());
  debug_->MemDataForDebugIfNecessary(isTest ? "test" : "send");
}

void TSendReport::Begin(const TSendOrder &order) {
  startTime_ = TDateTime::Now();
  history_.emplace(session_.Campaign.History, order.IsTest());
  HistoryWrite("");
}

void TSendReport::HistoryWrite(std::string_view line) {
  history_->HistoryWrite(line);
  session_.Campaign.SetDirty(true);
}

void TSendReport::WriteSummary(const TSendOrder &order, const TSendRun *run, const std::string &status) {
  const TMailProgress progress = run ? run->Progress() : TMailProgress();
  const TSendCounts &counts = progress.Counts;
  if (counts.Delivered > 0) {
    session_.Campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.SendCount += counts.Delivered; });
    session_.Program.SentCount += counts.Delivered;
  }
  if (status != "OK") HistoryWrite(Loc("qsSendError") + " " + status);
  if (status != "OK" || (run && run->IsStopped())) HistoryWrite(Loc("qsSessionAborted"));
  if (run) {
    HistoryWrite(OneOrMore("qsDoneResult", "qsDoneResults", counts.Processed));
    if (run->Engine() == SendMode::Routing)
      HistoryWrite(OneOrMore("qsSentResultKDW", "qsSentResultsKDW", counts.Delivered));
    else HistoryWrite(OneOrMore("qsSentResult", "qsSentResults", counts.Delivered));
    if (counts.Errors > 0) HistoryWrite(OneOrMore("qsErrorResult", "qsErrorResults", counts.Errors));
    if (counts.Later > 0) HistoryWrite(OneOrMore("qsLaterResult", "qsLaterResults", counts.Later));
    if (counts.WithoutAddress > 0) HistoryWrite(OneOrMore("qsNoMailResult", "qsNoMailResults", counts.WithoutAddress));
    HistoryWrite(LocFormat("qsLastEmailResult", progress.Address));
    HistoryWrite(LocFormat("qsSessionLength", FormatDuration(SecondsBetween(startTime_, TDateTime::Now()))));
  }
  const TDateTime scheduled = order.Numbers.ScheduledSendDate;
  if (session_.Campaign.Preferences.Routing.Use && scheduled && counts.Delivered > 0)
    HistoryWrite(GetScheduledSendDateTime(scheduled));
  HistoryWrite(LocFormat(order.IsTest() ? "qsEndTestSession" : "qsEndSession", InterfaceDateTime(TDateTime::Now())));
}

void TSendReport::Post(const TSendOrder &order, const TSendRun *run, const std::string &status) {
  if (run) PostStatistics(order, *run);
  if (!debug_) return;
  debug_->AddLine(std::string("SendEngine=") + EngineName(run ? run->Engine() : SendMode::Direct));
  debug_->StoreDataForDebugIfNecessary(status == "OK");
  debug_.reset();
}

void TSendReport::PostStatistics(const TSendOrder &order, const TSendRun &run) {
  const int delivered = run.Progress().Counts.Delivered;
  statistics_ = tracking_.HttpPost(StatisticsRequest(StatisticsForm(session_, order.Numbers, delivered, run.Engine())),
                                   [this, folder = session_.Campaign.Folder](const TTrackingAnswer &answer) {
                                     const auto id = ReadStatisticsAnswer(answer);
                                     if (!id || session_.Campaign.Folder != folder) return;
                                     session_.Campaign.ChangePreferences(
                                         [&](TCampaignPreferences &settings) { settings.StatId = *id; });
                                   });
  if (order.IsTest() || delivered == 0) return;
  sentPage_ =
      tracking_.TestUrl({.Url = LocUrl("~S") + "?prd=QV" + VersionDigits() + "&count=" + std::to_string(delivered) +
                                "&server=" + UpperText(EngineName(run.Engine()))},
                        [](const TTrackingAnswer &) {});
}

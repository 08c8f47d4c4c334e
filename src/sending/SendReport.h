// What a send leaves behind for people to read: its lines in the campaign's history with the summary at their end, the
// campaign's counters, and what the online service learns of it.
#pragma once
#include "online/TrackingActions.h"
#include "sending/SendOrder.h"
#include "sending/SendRun.h"
#include "sending/SessionHistory.h"
#include "session/Session.h"
#include "shared/DebugStore.h"
#include <memory>
#include <optional>
#include <string>
#include <string_view>

class TSendReport {
public:
  TSendReport(TSession &session, TTrackingActions &tracking) : session_(session), tracking_(tracking) {}

  /// Before the online service is asked: what people at the maker's may need of a send that fails.
  void KeepForDebug(bool isTest);
  void AddRecord(const std::string &line);
  std::shared_ptr<TDebugStore> Record() const { return debug_; }
  void Begin(const TSendOrder &order);
  /// Of the session in the history.
  THistoryNode Heading() const { return history_ ? history_->Heading() : THistoryNode(); }
  /// The time that the campaign has waited is no part of the send.
  void CountFromNow() { startTime_ = TDateTime::Now(); }
  void HistoryWrite(std::string_view line, const std::vector<std::string> &details = {});
  /// Lists whom the server doesn't know, once it is known who was reached.
  void KeepBounces(const TSendRun &run);
  /// Goes on after the number of messages: ", 3 people still waiting: ..."; empty when the limit hasn't ended the send.
  std::string Waiting(const TSendOrder &order, const TSendRun &run) const;
  /// Lines below that number: whom mail servers have refused or put off, and who was held back for that. Nobody whose mailbox
  /// doesn't exist.
  std::string WhoLacksIt(const TSendRun &run) const;
  /// Counters and summary, before the campaign is saved. No run when it never came so far.
  void WriteSummary(const TSendOrder &order, const TSendRun *run, const std::string &status);
  /// Whom the server doesn't know: they are among the bounces now.
  const std::vector<std::string> &Returned() const { return returned_; }
  /// To the online service, afterwards.
  void Post(const TSendOrder &order, const TSendRun *run, const std::string &status);

private:
  void WriteUnreached(const TSendRun &run);
  std::vector<std::string> BarredPeople() const;
  void PostStatistics(const TSendOrder &order, const TSendRun &run);
  void KeepStatisticsId(const std::string &id);

  TSession &session_;
  TTrackingActions &tracking_;
  std::optional<TSessionHistory> history_;
  std::shared_ptr<TDebugStore> debug_;
  TDateTime startTime_;
  std::vector<std::string> returned_;
  TJobHandle statistics_, sentPage_;
};

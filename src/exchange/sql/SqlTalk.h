// A server that says nothing may hold a thread for ever. So what is said to servers happens on a thread that nobody waits
// for in the end:
//
//   const auto tables = std::make_shared<std::vector<std::string>>();
//   TalkToServer([=](TSqlTalk &talk) { *tables = ListTables(talk.Connect(settings)); }, &progress);
#pragma once
#include "exchange/sql/SqlConnection.h"
#include "shared/Ask.h"
#include <atomic>
#include <chrono>
#include <mutex>

/// What the thread sees of who waits for it.
class TSqlTalk : public TProgress {
public:
  /// It lasts as long as the talk.
  TSqlConnection &Connect(const TSqlSettings &settings);
  /// Ends the request that the server is working on.
  void Cancel();
  void Disconnect();

  /// Grows as long as the server answers or the work goes on.
  int64_t SignsOfLife();

  bool Step(int64_t done, int64_t total) override;
  void Say(std::string_view) override {}

  std::atomic<int64_t> Done = 0, Total = 0;
  std::atomic<bool> IsConnected = false, IsStopped = false, HasEnded = false;

private:
  std::mutex mutex_;
  std::shared_ptr<TSqlConnection> connection_;
};

/// Returns when `work` has ended, and throws what it throws; EAbort when the person gives up. A server that says nothing for
/// `patience` is given up, too. The work is stopped then, and writes nothing more; as its end may take long, it owns all that
/// it uses.
void TalkToServer(const std::function<void(TSqlTalk &)> &work, TProgress *progress,
                  std::chrono::milliseconds patience = std::chrono::seconds(120));

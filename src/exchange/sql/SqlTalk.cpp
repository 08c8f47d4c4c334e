/*
 * Runs work with a server on a detached thread while the calling thread looks in every 20 ms. Both
 * share a TShared, held by shared_ptr, so whichever ends last frees it. The worker stores a
 * failure, disconnects and sets HasEnded last; the caller reads the failure only after that. The
 * mutex guards the connection pointer alone, and slow calls on the connection happen outside it.
 */
#include "exchange/sql/SqlTalk.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include <chrono>
#include <thread>
#include <utility>

namespace {
using TClock = std::chrono::steady_clock;
constexpr auto LookInterval = std::chrono::milliseconds(20);
constexpr auto LongestLogin = std::chrono::seconds(20);
constexpr auto TimeToStop = std::chrono::milliseconds(500), TimeToCancel = std::chrono::milliseconds(1500);
} // namespace

TSqlConnection &TSqlTalk::Connect(const TSqlSettings &settings) {
  auto connection = std::make_shared<TSqlConnection>(settings);
  const std::lock_guard lock(mutex_);
  connection_ = std::move(connection);
  IsConnected = true;
  return *connection_;
}

void TSqlTalk::Cancel() {
  std::shared_ptr<TSqlConnection> connection;
  {
    const std::lock_guard lock(mutex_);
    connection = connection_;
  }
  if (connection) connection->Cancel();
}

void TSqlTalk::Disconnect() {
  // Declared before the lock, so it is destroyed after the mutex is released and a slow close
  // doesn't block SignsOfLife.
  std::shared_ptr<TSqlConnection> connection; // its end may take long, and nobody waits for it
  const std::lock_guard lock(mutex_);
  connection.swap(connection_);
}

int64_t TSqlTalk::SignsOfLife() {
  const std::lock_guard lock(mutex_);
  return Done + (connection_ ? connection_->Answers() : 0);
}

bool TSqlTalk::Step(int64_t done, int64_t total) {
  // One more than `done`, so that even a first step of 0 changes the sum that SignsOfLife gives.
  Done = done + 1;
  Total = total;
  return !IsStopped;
}

void TalkToServer(const std::function<void(TSqlTalk &)> &work, TProgress *progress,
                  std::chrono::milliseconds patience) {
  struct TShared {
    TSqlTalk Talk;
    std::exception_ptr Failure;
  };
  const auto shared = std::make_shared<TShared>();
  TSqlTalk &talk = shared->Talk;
  std::thread([shared, work] {
    try {
      work(shared->Talk);
    } catch (...) {
      shared->Failure = std::current_exception();
    }
    shared->Talk.Disconnect();
    shared->Talk.HasEnded = true;
  }).detach();
  int64_t signs = 0;
  bool isCancelled = false, wasConnected = false, isSilent = false;
  for (auto heard = TClock::now(), asked = TClock::time_point(); !talk.HasEnded;
       std::this_thread::sleep_for(LookInterval)) {
    if (std::exchange(signs, talk.SignsOfLife()) != signs) heard = TClock::now();
    if (talk.IsConnected != wasConnected) heard = TClock::now(), wasConnected = true;
    if (TClock::now() - heard > (wasConnected ? patience : LongestLogin)) isSilent = talk.IsStopped = true;
    if (progress && !progress->Step(talk.Done, talk.Total)) talk.IsStopped = true;
    if (!talk.IsStopped) continue;
    if (asked == TClock::time_point()) asked = TClock::now();
    // Once stopped, the work has 500 ms to end by itself; then Cancel is sent a single time, and
    // after 2000 ms in all the loop gives up waiting.
    if (TClock::now() - asked > TimeToStop &&
        !std::exchange(isCancelled, true)) // a silent server holds this thread, too
      std::thread([shared] { shared->Talk.Cancel(); }).detach();
    if (TClock::now() - asked > TimeToStop + TimeToCancel) break;
  }
  // Silence sets IsStopped too, so it must be tested before the EAbort. A failure of stopped work
  // is dropped.
  if (isSilent) throw ETovarelle(Loc("qsSQLNoAnswer"));
  if (talk.IsStopped || !talk.HasEnded) throw EAbort();
  if (shared->Failure) std::rethrow_exception(shared->Failure);
}

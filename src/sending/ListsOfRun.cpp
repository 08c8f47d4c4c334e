/*
 * Hands out the lists read last while a detached thread reads the next. Begin starts a reading,
 * Take collects it once it has ended, and Wait blocks until then. Object and thread share a
 * TReading, guarded by its mutex.
 */
#include "sending/ListsOfRun.h"
#include "sending/smtp/TimeSinceStart.h"
#include <condition_variable>
#include <mutex>
#include <thread>

struct TListsOfRun::TReading {
  std::mutex Mutex;
  std::condition_variable Changed;
  bool IsDone = false;
  std::shared_ptr<const TRowlists> Lists;
};

TListsOfRun::TListsOfRun(TRead read, std::chrono::milliseconds interval) : read_(std::move(read)), interval_(interval) {
  ReadAgain();
}

TListsOfRun::~TListsOfRun() = default;

void TListsOfRun::Begin() {
  begun_ = TimeSinceStart();
  reading_ = std::make_shared<TReading>();
  std::thread([read = read_, reading = reading_] {
    std::shared_ptr<const TRowlists> lists;
    try {
      lists = read();
    } catch (const std::exception &) { // as if they couldn't be read
    }
    const std::lock_guard lock(reading->Mutex);
    reading->Lists = std::move(lists);
    reading->IsDone = true;
    reading->Changed.notify_all();
  }).detach();
}

/// What was read, if that is done.
void TListsOfRun::Take() {
  // This copy keeps the mutex alive until the lock is released, since reading_ is reset before
  // that.
  const std::shared_ptr<TReading> reading = reading_;
  const std::lock_guard lock(reading->Mutex);
  if (!reading->IsDone) return;
  if (reading->Lists) lists_ = reading->Lists;
  known_ = begun_;
  reading_.reset();
}

void TListsOfRun::Wait() {
  {
    std::unique_lock lock(reading_->Mutex);
    reading_->Changed.wait(lock, [this] { return reading_->IsDone; });
  }
  Take();
}

std::shared_ptr<const TRowlists> TListsOfRun::Now() {
  if (!read_) return lists_;
  const std::chrono::nanoseconds now = TimeSinceStart();
  if (reading_) Take(); // it may have ended long ago
  if (!reading_ && now >= begun_ + interval_) Begin();
  // With an interval of 10 s and the last ended reading begun at 0 s, the next begins at 10 s and
  // is waited for only after 20 s.
  if (reading_ && now > known_ + 2 * interval_) Wait();
  return lists_;
}

void TListsOfRun::ReadAgain() {
  if (!read_) return;
  Begin();
  Wait();
}

#include "sending/SendRun.h"
#include <utility>

std::string TSendRun::Run() {
  const auto setRunning = [this](bool isRunning) {
    const std::lock_guard lock(mutex_);
    isRunning_ = isRunning;
    changed_.notify_all();
  };
  setRunning(true);
  std::string status = Work();
  setRunning(false);
  return status;
}

bool TSendRun::WaitForEnd(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, patience, [this] { return !isRunning_; });
}

TMailProgress TSendRun::Progress() const {
  const std::lock_guard lock(mutex_);
  return progress_;
}

std::vector<std::string> TSendRun::TakeHistory() {
  const std::lock_guard lock(mutex_);
  return std::exchange(history_, {});
}

void TSendRun::LeaveOut(const std::string &address, TUnreached::TWhy why) {
  unreached_.push_back({why, address, ""});
  Change([](TMailProgress &progress) { ++progress.Counts.Listed; });
}

void TSendRun::ShowAction(std::string action) {
  Change([&](TMailProgress &progress) { progress.Action = std::move(action); });
}

void TSendRun::AddHistory(std::string line) {
  const std::lock_guard lock(mutex_);
  history_.push_back(std::move(line));
}

void TSendRun::Stop() {
  stopped_ = true;
  const std::lock_guard lock(mutex_);
  changed_.notify_all();
}

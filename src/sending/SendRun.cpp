#include "sending/SendRun.h"
#include "base/Errors.h"
#include "campaign/Record.h"
#include "campaign/RecordFile.h"
#include "shared/Loc.h"
#include <ctime>
#include <utility>

std::string TSendRun::Run() {
  const auto setRunning = [this](bool isRunning) {
    const std::lock_guard lock(mutex_);
    isRunning_ = isRunning;
    changed_.notify_all();
  };
  setRunning(true);
  std::string status = Work();
  if (sameMessage_) sameMessage_->EndTurn();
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

/// Somebody who wrote a moment ago, and not that he is done, may have been killed: then he writes no more.
void TSendRun::AwaitOthers(TRecord &others, std::chrono::milliseconds interval, std::chrono::seconds patience) {
  others.Read(TRecord::Sender::This);
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!stopped_ && std::chrono::steady_clock::now() < end &&
         std::time(nullptr) < others.LastWritten() + patience.count()) {
    ShowAction(Loc("qsSendAwaitsOthers"));
    Wait(interval);
    others.Read(TRecord::Sender::This);
    if (!others.SendAtWork().empty()) throw ETovarelle(Loc("qsSentElsewhere"));
  }
}

void TSendRun::AwaitSameMessage(const std::shared_ptr<TSameMessage> &message, TSendRecord &record,
                                std::chrono::milliseconds interval, std::chrono::seconds patience) {
  if (!message) return;
  sameMessage_ = message;
  while (!stopped_ && !message->BeginTurn()) {
    ShowAction(Loc("qsSendAwaitsMessage"));
    Wait(std::chrono::seconds(1));
  }
  message->Read();
  const auto end = std::chrono::steady_clock::now() + patience; // by then one that goes on has been seen to do so
  for (bool isSent; !stopped_ && ((isSent = message->IsBeingSent(patience)) ||
                                  (message->MayBeBeingSent() && std::chrono::steady_clock::now() < end));) {
    ShowAction(Loc(isSent ? "qsSendAwaitsMessage" : "qsSendAwaitsOthers"));
    Wait(interval);
    message->Read();
  }
  message->ReadAddresses();
  if (!stopped_ && !message->Repeated().empty()) record.Repeat(message->Repeated());
}

void TSendRun::Wait(std::chrono::milliseconds length) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, length, [this] { return stopped_.load(); });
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

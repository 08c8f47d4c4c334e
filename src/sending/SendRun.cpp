#include "sending/SendRun.h"
#include "base/Errors.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "sending/MailRun.h"
#include "shared/Loc.h"
#include <algorithm>
#include <utility>

TSendRun::TSendRun() = default;
TSendRun::~TSendRun() = default;

std::string TSendRun::Run() {
  const auto setRunning = [this](bool isRunning) {
    const std::lock_guard lock(mutex_);
    isRunning_ = isRunning;
    changed_.notify_all();
  };
  setRunning(true);
  std::string status = Work();
  copies_ = nullptr;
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

bool TSendRun::AreAllReachedElsewhere() const {
  return reached_.empty() &&
         std::ranges::all_of(unreached_, [](const TUnreached &who) { return who.Why == TUnreached::Elsewhere; });
}

void TSendRun::TakeTurn(const TMailPlan &plan) {
  constexpr std::chrono::milliseconds untilSeen(3000); // shares show new files of other computers by then
  interval_ = plan.OthersInterval;
  patience_ = plan.OthersPatience;
  sameMessage_ = plan.SameMessage;
  const auto wait = [this] {
    ShowAction(Loc("qsSendAwaitsTurn"));
    Wait(std::chrono::seconds(1));
    if (stopped_) throw EAbort();
  };
  while (sameMessage_ && !sameMessage_->BeginTurn()) wait();
  record_ = std::make_unique<TSendRecord>(plan.Record, plan.Message.Tracking.CampaignId, plan.MessageDigest, wait);
  others_ = std::make_unique<TRecord>(plan.Record, record_->Id());
  ReadOthers();
  if (patience_.count() > 0 && MayMeetColleagues(plan.Record)) {
    ShowAction(Loc("qsSendAwaitsOthers"));
    Wait(std::min(interval_, untilSeen));
    ReadOthers();
  }
  GiveWay();
  if (!sameMessage_) return;
  sameMessage_->ReadAddresses();
  if (const auto &repeated = sameMessage_->Repeated()) record_->Repeat(*repeated);
}

void TSendRun::ReadOthers() {
  others_->Read(TRecord::Sender::This);
  if (sameMessage_) copies_ = &sameMessage_->Read();
}

void TSendRun::KeepTurn() {
  record_->Tell(TSendRecord::Turn::Taken);
  ReadOthers();
}

TRecord::Ahead TSendRun::WhoIsAhead(bool isAtWork) const {
  const TRecord::Ahead ahead = others_->WhoIsAhead(record_->Id(), isAtWork, patience_);
  return copies_ ? std::max(ahead, copies_->WhoIsAhead(record_->Id(), isAtWork, patience_)) : ahead;
}

void TSendRun::AwaitTurn() {
  for (TRecord::Ahead ahead; (ahead = WhoIsAhead(false)) != TRecord::Ahead::Nobody; ReadOthers()) {
    record_->Tell(TSendRecord::Turn::Awaited);
    ShowAction(Loc(ahead == TRecord::Ahead::Somebody ? "qsSendAwaitsTurn" : "qsSendAwaitsOthers"));
    Wait(interval_);
    if (stopped_) throw EAbort();
  }
  record_->Tell(TSendRecord::Turn::Taken);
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

// A routing platform that plays a script and keeps what it was asked.
#pragma once
#include "base/Files.h"
#include "routing/RoutingPlatform.h"
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// Stands in for the routing platform without any network: it notes each submit, confirm,
// withdrawal and leaving out as a line of text and returns the verdict that the test has set.
// Questions that no script covers get fixed, empty answers. The notes are guarded by a mutex, so a
// test can read them while another thread is calling.
class TScriptedPlatform : public TRoutingPlatform {
public:
  std::deque<RoutingVerdict> Verdicts; // of Confirm, one after the other; then NoAnswer
  RoutingVerdict OnWithdraw = RoutingVerdict::NoAnswer, OnLeaveOut = RoutingVerdict::NoAnswer;
  bool IsSilent = false; // it takes back nothing, and says nothing until nobody waits any more
  std::function<void(const std::string &call)> OnCall;
  TPlatformClock Clock;

  // Returns a copy, because the list may grow once the lock is released.
  std::vector<std::string> Calls() const {
    const std::lock_guard lock(mutex_);
    return calls_;
  }
  TJobFields Fields, ConfirmedFields; // of the last upload, and of the last question about one

  bool Submit(const TRoutingSubmission &submission, const TOnProgress &, std::stop_token) override {
    Fields = submission.Fields;
    Note("submit " + submission.Id + (FileExists(submission.File) ? "" : " without a file"));
    return true;
  }
  RoutingVerdict Confirm(const std::string &id, const TJobFields &fields, std::stop_token) override {
    ConfirmedFields = fields;
    Note("confirm " + id);
    if (Verdicts.empty()) return RoutingVerdict::NoAnswer;
    // Each question uses up one verdict, so a test can script NoAnswer first and a decision later.
    const RoutingVerdict verdict = Verdicts.front();
    Verdicts.pop_front();
    return verdict;
  }
  // While silent it looks every 5 milliseconds whether the caller has given up. Without a request
  // to stop it would never return.
  RoutingVerdict Withdraw(const std::string &id, TakeBack what, std::stop_token stop) override {
    Note((what == TakeBack::NotBegun ? "stop " : "ask ") + id);
    while (IsSilent && !stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return OnWithdraw;
  }
  RoutingVerdict LeaveOut(const std::string &id, const std::vector<std::string> &addresses, std::stop_token) override {
    std::string call = "leave out of " + id + ":";
    for (const std::string &address : addresses) call += " " + address;
    Note(call);
    return OnLeaveOut;
  }
  std::string AnswerPage(const std::string &, std::stop_token) override { return ""; }
  std::vector<std::string> Doubtful(const std::string &, std::stop_token) override { return {}; }
  std::optional<TSessionOver> HowItWent(const std::string &, std::stop_token) override { return TSessionOver(); }
  TPlatformClock ServerDate(std::stop_token) override { return Clock; }

private:
  // The lock is released before OnCall runs, so that the callback can read Calls() without a
  // deadlock.
  void Note(const std::string &call) {
    {
      const std::lock_guard lock(mutex_);
      calls_.push_back(call);
    }
    if (OnCall) OnCall(call);
  }
  mutable std::mutex mutex_;
  std::vector<std::string> calls_;
};

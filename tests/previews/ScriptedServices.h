// The preview service and the time, both in the hands of a test.
#pragma once
#include "jobs/Clock.h"
#include "online/WebServices.h"
#include "support/WaitUntil.h"
#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <vector>

// Answers from its public fields, which a test fills beforehand, and notes every request, so that
// a test can compare the order of the calls as one text.
class TScriptedServices : public TWebServices {
public:
  // Turns the result of every call into 500. The output parameters are filled all the same, so a
  // caller has to look at the result first.
  bool IsDown = false;
  int Status = JobStatus::Running;
  std::vector<TCaptureInfo> Captures;
  std::vector<int> Ready, Missing;
  std::string Png; // of every picture

  /// Since the last call, with blanks between them.
  std::string TakeCalls() {
    // The lock covers reading and emptying together: a call noted by another thread lands either
    // in this text or in the next one.
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, "");
  }

  int SubmitPreview(TId, const std::string &, std::vector<TCaptureInfo> &captures, std::stop_token) override {
    captures = Captures;
    return Note("submit");
  }
  int RequestPicture(TId, int id, TCapturePicture &picture, std::stop_token) override {
    return Give(id, picture, "picture");
  }
  int RequestThumbnail(TId, int id, TCapturePicture &picture, std::stop_token) override {
    return Give(id, picture, "thumb");
  }
  int RequestReadyCaptures(TId, std::vector<int> &captures, std::stop_token) override {
    captures = Ready;
    return Note("ready");
  }
  int ConfirmPicture(TId, int &id, std::stop_token) override { return Note("confirm-picture" + std::to_string(id)); }
  int ConfirmCapture(TId, int &id, std::stop_token) override {
    // A confirmed capture leaves the list, so the next question for ready ones doesn't name it
    // again.
    std::erase(Ready, id);
    return Note("confirm" + std::to_string(id));
  }
  int EndJob(TId id, int &, std::stop_token) override { return Note("end:" + id.Text()); }
  int CloseJob(TId, int &, std::stop_token) override { return Note("close"); }
  int RequestJobStatus(TId, int &status, std::stop_token) override {
    status = Status;
    return Note("status");
  }
  int CheckDomain(int, const std::string &, TDomainResults &, std::stop_token) override { return Note("domain"); }

private:
  // Two calls in a row, "ready" and "thumb0", become "ready thumb0"; the first one gets no blank
  // before it.
  int Note(const std::string &call) {
    const std::lock_guard lock(mutex_);
    calls_ += (calls_.empty() ? "" : " ") + call;
    return IsDown ? 500 : 0;
  }
  // A missing picture is no failed call: IsMissing is set, Data stays as it was, and the result is
  // still 0 unless the service is down.
  int Give(int id, TCapturePicture &picture, const char *what) {
    picture.IsMissing = std::ranges::find(Missing, id) != Missing.end();
    if (!picture.IsMissing) picture.Data = Png;
    return Note(what + std::to_string(id));
  }
  std::mutex mutex_;
  std::string calls_;
};

class TScriptedClock : public TClock {
public:
  TDateTime Time{2026, 12, 25, 10, 0, 0};
  TDateTime Now() const override { return Time; }
  // Holds a single call. A second Start replaces the first one, and nothing runs until Ring.
  void Start(std::chrono::milliseconds after, std::function<void()> call) override {
    After = after;
    call_ = std::move(call);
  }
  void Stop() override { call_ = nullptr; }
  bool IsSet() const { return static_cast<bool>(call_); }
  /// Waits until somebody wants to be woken, and wakes him. Gives the seconds that he wanted to sleep; -1 for nobody.
  double Ring() {
    if (!WaitUntil([this] { return IsSet(); }, 5000)) return -1;
    const double pause = static_cast<double>(After.count()) / 1000; // the call may begin another one
    // Whole seconds count here: after a pause of 1500 ms the time moves on by 1 s, while Ring
    // returns 1.5.
    Time = IncSecond(Time, After.count() / 1000);
    // The call is taken out before it runs. Emptied afterwards, call_ would lose a new Start made
    // from within the call.
    std::exchange(call_, nullptr)();
    return pause;
  }
  std::chrono::milliseconds After{0};

private:
  std::function<void()> call_;
};

// A send at work, without a window. TMailRun writes to each recipient by itself, TPlatformRun hands the whole campaign to
// the relay or the routing platform. Run blocks, so it has a thread of its own; all the rest may be called from any.
//
// Who was reached is on the disk before a message has left: nobody is written to twice, whenever the program or the
// machine dies.
#pragma once
#include "campaign/Record.h"
#include "message/MessageSnapshot.h"
#include "sending/SameMessage.h"
#include "shared/Dates.h"
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class TSendRecord;
struct TMailPlan;

struct TSendCounts {
  int Maximum = 0;
  int Processed = 0; // rows taken
  int Remaining = 0;
  int Delivered = 0, Errors = 0;
  int Later = 0;  // put off by the server, or held back, and not reached yet
  int Listed = 0; // left out since the send was prepared
};

/// Somebody who hasn't got the message, or isn't known to have it.
struct TUnreached {
  enum TWhy {
    Refused,     // by the mail server
    Later,       // put off by it, until the end
    HeldBack,    // not tried: their provider has refused others, or put them off
    Unconfirmed, // it had all of the message and didn't answer: they count as reached, and aren't written to again
    LeftOut,     // they have said no since the send was prepared, or somebody has blocked them
    Elsewhere    // another computer has reached them since
  } Why;
  std::string Address, Reason;
  int After = 0;          // so many got it before
  bool WasBefore = false; // an earlier session has heard the same; those were few
};

/// What a page shows while a run goes on.
struct TMailProgress {
  TSendCounts Counts;
  std::string Address; // the last one
  std::string Action;  // what is being done
  int Percent = -1;    // of a transfer; -1: none goes on
  bool IsPaused = false;
  TDateTime ResumeTime; // of a pause that ends by itself
};

class TSendRun {
public:
  TSendRun();
  virtual ~TSendRun();

  /// Returns at the end, with "OK" or what stopped it. Never throws.
  std::string Run();
  /// False when it goes on after so long. One that hasn't begun yet has ended once it is stopped.
  bool WaitForEnd(std::chrono::milliseconds patience);
  virtual SendMode Engine() const = 0;

  virtual void Pause() {}
  virtual void Resume() {}
  /// Ends after the message that is on its way.
  virtual void Stop();
  /// Stop, also when the server doesn't answer.
  virtual void Interrupt() { Stop(); }
  bool IsStopped() const { return stopped_; }
  TMailProgress Progress() const;
  /// What came to tell since the last call, for the history.
  std::vector<std::string> TakeHistory();

  /// Addresses that were reached, once Run has returned. The record knows them too.
  const std::vector<std::string> &Reached() const { return reached_; }

  /// The same for people who weren't reached.
  const std::vector<TUnreached> &Unreached() const { return unreached_; }

protected:
  virtual std::string Work() = 0;
  template <class TChange> void Change(const TChange &change) {
    const std::lock_guard lock(mutex_);
    change(progress_);
  }
  /// Somebody for whom the send was prepared.
  void LeaveOut(const std::string &address, TUnreached::TWhy why = TUnreached::LeftOut);
  /// Before anybody is written to: waits for those who send the campaign, or another one with the same message. Throws
  /// EFileError, and EAbort when the run is stopped.
  void TakeTurn(const TMailPlan &plan);
  /// While it goes on: others see that, and what they have sent is known. Throws EFileError.
  void KeepTurn();
  /// Others were at it before, and neither has seen the other in time.
  bool HasLostTurn() const { return WhoIsAhead(true) != TRecord::Ahead::Nobody; }
  /// Throws as TakeTurn does.
  void AwaitTurn();
  /// The same, and waits for a folder that is away, too.
  virtual void GiveWay() { AwaitTurn(); }
  /// The person has it from another campaign since.
  bool HasSameMessage(const std::string &key) const { return sameMessage_ && sameMessage_->HasReached(key); }
  /// Nobody was left for this run.
  bool AreAllReachedElsewhere() const;
  /// Until the run is stopped.
  void Wait(std::chrono::milliseconds length);
  virtual void ShowAction(std::string action);
  void AddHistory(std::string line);

  std::vector<std::string> reached_;
  std::vector<TUnreached> unreached_;
  std::atomic<bool> stopped_ = false;
  std::unique_ptr<TSendRecord> record_; // none for a test; nobody else sends while we have it
  std::unique_ptr<TRecord> others_;     // what they have sent, also since the run began; none for a test

  mutable std::mutex mutex_; // what follows is read by others
  std::condition_variable changed_;
  TMailProgress progress_;

private:
  void ReadOthers();
  TRecord::Ahead WhoIsAhead(bool isAtWork) const;

  std::shared_ptr<TSameMessage> sameMessage_;
  const TRecord *copies_ = nullptr; // theirs
  std::chrono::milliseconds interval_{};
  std::chrono::seconds patience_{};
  std::vector<std::string> history_;
  bool isRunning_ = false;
};

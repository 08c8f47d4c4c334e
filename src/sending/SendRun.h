// A send at work, without a window. TMailRun writes to each recipient by itself, TPlatformRun hands the whole campaign to
// the relay or the routing platform. Run blocks, so it has a thread of its own; all the rest may be called from any.
//
// Who was reached is on the disk before a message has left: nobody is written to twice, whenever the program or the
// machine dies. Who calls this merges that journal on every way out.
#pragma once
#include "message/MessageSnapshot.h"
#include "shared/Dates.h"
#include <string>
#include <vector>

struct TSendCounts {
  int Maximum = 0;
  int Processed = 0; // rows taken
  int Remaining = 0;
  int Delivered = 0, Errors = 0, WithoutAddress = 0;
  int Later = 0; // put off by the server and not reached yet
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
  virtual ~TSendRun() = default;

  /// Returns at the end, with "OK" or what stopped it. Never throws.
  virtual std::string Run() = 0;
  virtual SendMode Engine() const = 0;

  virtual void Pause() {}
  virtual void Resume() {}
  /// Ends after the message that is on its way.
  virtual void Stop() = 0;
  /// Stop, also when the server doesn't answer.
  virtual void Interrupt() = 0;
  virtual bool IsStopped() const = 0;
  virtual TMailProgress Progress() const = 0;
  /// What came to tell since the last call, for the history.
  virtual std::vector<std::string> TakeHistory() = 0;
  /// Addresses that were reached and that the disk didn't take, once Run has returned.
  virtual const std::vector<std::string> &Unwritten() const = 0;
};

// A send that hands the whole campaign to somebody who delivers it: one message with its fields unfilled, and all its
// recipients in a file inside it. TRelayRun and TRoutingRun say to whom.
//
// The files on the way hold people's addresses. They lie in a folder of the campaign that goes at the end, or, after a
// crash, with the next campaign that is opened or sent (DeleteSessionWork).
#pragma once
#include "message/DataLines.h"
#include "sending/MailRun.h"
#include "sending/SendJournal.h"
#include "sending/SendRun.h"
#include "shared/WorkFolder.h"
#include <chrono>
#include <memory>
#include <string>
#include <vector>

class TSendRecord;

class TPlatformRun : public TSendRun {
protected:
  TPlatformRun(TMailPlan plan, SendMode engine);
  ~TPlatformRun() override;

  /// Hands over the message in `file`. Returns "OK", what went wrong, or nothing when the person stopped it in time.
  virtual std::string HandOver(const std::string &file) = 0;
  /// From now on these people count as reached, though it may leave later. Throws EFileError. Nothing for a test.
  void WriteDown(TDateTime leavesAt = {}, MessageFate fate = MessageFate::Arrived);
  /// Of those who were on its way.
  void Conclude(MessageFate fate);
  /// They weren't reached. False when that can't be written: then they stay so.
  bool TakeBack();
  std::string WorkFile(const char *name) const { return *work_ / name; }
  const TMailPlan &Plan() const { return plan_; }
  const std::vector<std::string> &Addresses() const { return addresses_; }
  /// As the record names it. Not for a test.
  const std::string &SendId() const;
  void ShowPercent(int percent);
  void KeepPlace();

private:
  std::string Work() override;
  void WriteRecipients(const TDataLines &lines, const std::string &file);
  std::string Prepare();

  const TMailPlan plan_;
  TSendJournal journal_;
  std::unique_ptr<TWorkFolder> work_; // while it runs
  std::vector<std::string> addresses_;
  bool areWrittenDown_ = false, isWholeList_ = false;
  std::chrono::nanoseconds told_{}; // others, that this send goes on
};

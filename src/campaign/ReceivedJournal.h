// The journal of a send, "Recipients/Received.txt": whom it has reached and the list doesn't say yet. After a crash it
// alone knows them, so an address is on the disk before the last byte of its message leaves:
//
//   TReceivedJournal journal(campaign.Folder);
//   journal.EmailsDbWrite({&address, 1});               // throws: then the message must not be completed
//   if (the server refused) journal.TakeBack({&address, 1});
//
// It belongs to one thread, and no other program or save removes it meanwhile. TReachedPeople reads it.
//
// The file: a line "address" for each message, ending with CR LF. A tab and a digit after the address are a SentState
// other than Sent; 0 takes one earlier line of this address back. A last line without its end was never completed.
#pragma once
#include "data/SentState.h"
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TReceivedJournal {
public:
  /// Goes on with a journal that is there. Throws EFileError, also when another send of the campaign is running.
  explicit TReceivedJournal(const std::string &campaignFolder);
  ~TReceivedJournal();
  TReceivedJournal(const TReceivedJournal &) = delete;
  TReceivedJournal &operator=(const TReceivedJournal &) = delete;

  /// The addresses of one message: on the disk when it returns. That takes a few milliseconds at most on a busy disk,
  /// less than the server takes for the message: nothing is gained by groups. Throws EFileError, and keeps them as Unwritten.
  void EmailsDbWrite(std::span<const std::string> addresses, SentState state = SentState::Sent);
  /// They weren't reached after all. When that can't be written they stay reached: nobody is written to twice.
  void TakeBack(std::span<const std::string> addresses);
  /// Addresses that the disk didn't take, for the merge of this run.
  const std::vector<std::string> &Unwritten() const { return unwritten_; }

  using TEntry = std::function<void(std::string_view address, SentState state)>;
  /// All complete lines, in their order.
  static void Read(std::string_view text, const TEntry &entry);

private:
  void Append(std::string_view lines);

  const std::string path_;
  int handle_ = -1;
  int64_t size_ = 0; // of what is complete
  std::vector<std::string> unwritten_;
};

/// Keeps the journal from growing while a save that has merged it removes it.
class TMergedJournal {
public:
  /// `mergedBytes`: how much of the file the list knows; -1 for nothing.
  TMergedJournal(const std::string &path, int64_t mergedBytes);
  ~TMergedJournal();
  TMergedJournal(const TMergedJournal &) = delete;
  TMergedJournal &operator=(const TMergedJournal &) = delete;
  bool MayBeRemoved() const { return mayBeRemoved_; }

private:
  int handle_ = -1;
  bool mayBeRemoved_ = false;
};

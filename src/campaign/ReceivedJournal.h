// The journal of a send, "Recipients/Received.txt": whom it has reached and the list doesn't say yet. After a crash it
// alone knows them, so an address is on the disk before the last byte of its message leaves:
//
//   TReceivedJournal journal(campaign.Folder);
//   journal.EmailsDbWrite({&address, 1});               // throws: then the message must not be completed
//   if (the server refused) journal.TakeBack({&address, 1});
//
// Waiting for the disk at each address would be slower than many mail servers. A send therefore announces who comes next,
// some hundred at a time: these names are on the disk, in "Recipients/Sending.txt", before the first of them is written to.
// What is then written down one by one survives the end of the program, but perhaps not that of the machine: in that case
// all who were announced count as reached.
// Whether they were is in doubt then, and a person may decide otherwise (Doubtful).
//
// It belongs to one thread, and no other program or save removes it meanwhile. TReachedPeople reads it.
//
// The file: a line "address" for each message, ending with CR LF. A tab and a digit after the address are a SentState
// other than Sent; 0 takes one earlier line of this address back. A last line without its end was never completed.
// "Sending.txt": the machine's present start, then the announced addresses.
#pragma once
#include "data/SentState.h"
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

class TReceivedJournal {
public:
  /// Goes on with a journal that is there. Throws EFileError, or ETovarelle when the campaign is being sent elsewhere.
  explicit TReceivedJournal(const std::string &campaignFolder);
  ~TReceivedJournal();
  TReceivedJournal(const TReceivedJournal &) = delete;
  TReceivedJournal &operator=(const TReceivedJournal &) = delete;

  /// Who gets the next messages: on the disk when it returns, in the place of those announced before. Another thread may
  /// call it while this one writes people down. Throws EFileError.
  void Announce(const std::vector<std::string> &addresses) const;
  /// From now on these are written down without waiting for the disk. They must have been announced.
  void TakeAnnounced(const std::vector<std::string> &addresses);
  /// The addresses of one message. It waits for the disk unless all were announced. Throws EFileError, also when the folder
  /// is gone: then the message must be kept back.
  void EmailsDbWrite(std::span<const std::string> addresses, SentState state = SentState::Sent);
  /// They weren't reached after all. When that can't be written they stay reached: nobody is written to twice.
  /// False then.
  bool TakeBack(std::span<const std::string> addresses);
  /// Whom it names. They stay known when somebody moves or deletes the folder with the file.
  std::vector<std::string> People() const;

  using TEntry = std::function<void(std::string_view address, SentState state)>;
  /// Whom a machine that went down was writing to; empty after any other end, and while somebody sends.
  static std::vector<std::string> ReadAnnounced(const std::string &campaignFolder);
  /// Some program has the journal: the campaign is being sent.
  static bool IsInUse(const std::string &campaignFolder);
  /// Those of them whom the journal doesn't know: they may have got the message or not.
  static std::vector<std::string> Doubtful(const std::string &campaignFolder);
  /// After the end of a program, on a machine that has run on since: the journal knows everybody. To be called before the
  /// machine may be started anew.
  static void Settle(const std::string &campaignFolder);
  /// All complete lines, in their order.
  static void Read(std::string_view text, const TEntry &entry);

private:
  void Append(std::string_view lines, bool waitForDisk);
  bool AreAnnounced(std::span<const std::string> addresses) const;

  const std::string path_, announcedPath_;
  int handle_ = -1;
  std::string text_; // what is complete
  std::unordered_set<std::string> announced_;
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

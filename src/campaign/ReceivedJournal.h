// The journal of a send, "Recipients/Received.txt": whom it has reached and the list doesn't say yet. After a crash it
// alone knows them, so an address is on the disk before the last byte of its message leaves:
//
//   TReceivedJournal journal(campaign.Folder);
//   journal.EmailsDbWrite({&address, 1});               // throws: then the message must not be completed
//   journal.Conclude(MessageFate::Refused);             // at once, before anything that takes time
//
// Waiting for the disk at each address would be slower than many mail servers. A send therefore announces who comes next,
// some hundred at a time: these names are on the disk, in "Recipients/Sending.txt", before the first of them is written to.
// What is then written down one by one survives the end of the program, but perhaps not that of the machine: in that case
// all who were announced count as reached, but for those of whom the journal knows better.
// Whether they were is in doubt then, as with everybody whose server never answered, and a person may decide otherwise
// (Doubtful).
//
// It belongs to one thread, and no other program or save removes it meanwhile. TReachedPeople reads it.
//
// The file: an address a line, ending with CR LF. Before the people of a message stands a line of a tab and a letter, its
// MessageFate, which is overwritten where it stands: that works on a full disk too. People above the first such line were
// reached. A tab and a digit after an address are a SentState other than Sent; earlier versions took back one line of an
// address by a 0. A last line without its end was never completed.
// "Sending.txt": the machine's present start, then the announced addresses.
#pragma once
#include "data/SentState.h"
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

/// What became of a message.
enum class MessageFate : char {
  OnItsWay = '?',   // after the end of its program: nobody knows
  Arrived = '+',    // the server has it
  Refused = '-',    // the server hasn't: its people weren't reached
  Unanswered = '!', // the server may have it, and will never tell
};

class TReceivedJournal {
public:
  /// Goes on with a journal that is there. Throws EFileError, or ETovarelle when the campaign is being sent elsewhere.
  explicit TReceivedJournal(const std::string &campaignFolder);
  ~TReceivedJournal();
  TReceivedJournal(const TReceivedJournal &) = delete;
  TReceivedJournal &operator=(const TReceivedJournal &) = delete;

  /// Whom an earlier send has left in doubt; see Doubtful.
  const std::vector<std::string> &LeftInDoubt() const { return leftInDoubt_; }
  /// Who gets the next messages: on the disk when it returns, in the place of those announced before. Another thread may
  /// call it while this one writes people down. Throws EFileError.
  void Announce(const std::vector<std::string> &addresses) const;
  /// From now on these are written down without waiting for the disk. They must have been announced.
  void TakeAnnounced(const std::vector<std::string> &addresses);
  /// The addresses of one message. It waits for the disk unless all were announced. Throws EFileError: then nothing of
  /// them stands in the journal.
  void EmailsDbWrite(std::span<const std::string> addresses, MessageFate fate = MessageFate::OnItsWay);
  /// What became of the last message. What can't be written now is tried again with the next one, and at the end.
  /// False when it couldn't be written.
  bool Conclude(MessageFate fate);
  /// Whom it names. They stay known when somebody moves or deletes the folder with the file.
  std::vector<std::string> People() const;

  using TEntry = std::function<void(std::string_view address, SentState state)>;
  /// Whom a machine that went down was writing to, without those whom the journal knows; empty after any other end, and
  /// while somebody sends.
  static std::vector<std::string> ReadAnnounced(const std::string &campaignFolder);
  /// Some program has the journal: the campaign is being sent.
  static bool IsInUse(const std::string &campaignFolder);
  /// Who may have got the message or not, now that nobody sends: they were announced, or the server's answer is missing.
  static std::vector<std::string> Doubtful(const std::string &campaignFolder);
  /// They count as people who weren't reached. Throws EFileError.
  static void FreeDoubtful(const std::string &campaignFolder);
  /// After the end of a program, on a machine that has run on since: the journal knows everybody. To be called before the
  /// machine may be started anew.
  static void Settle(const std::string &campaignFolder);
  /// Who was reached, in the order of their messages.
  static void Read(std::string_view text, const TEntry &entry);
  /// The part of a journal whose messages aren't on their way any more.
  static std::string_view Settled(std::string_view text);

private:
  void Append(std::string_view lines, bool waitForDisk);
  bool WriteFate();
  bool AreAnnounced(std::span<const std::string> addresses) const;

  const std::string path_, announcedPath_;
  int handle_ = -1;
  std::string text_;     // what is complete
  size_t fatePlace_ = 0; // of the last message
  MessageFate fate_ = MessageFate::Arrived, storedFate_ = fate_;
  std::vector<std::string> leftInDoubt_;
  std::vector<std::string> last_; // the people of that message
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

// The file in which one program adds to the record of a campaign (Record.h), and the send that does so:
//
//   TSendRecord record(places, letter);              // nobody else may send the campaign now
//   record.Announce(next); record.TakeAnnounced(next);
//   record.Write(people);                            // throws: then the message must not be completed
//   record.Conclude(MessageFate::Refused);           // at once, before anything that takes time
//
// Waiting for the disk at each message would be slower than many mail servers. A send therefore announces who comes next,
// some hundred at a time: these are on the disk before the first of them is written to. What is then written down one by one
// survives the end of the program, but perhaps not that of the machine: in that case all who were announced are in doubt.
#pragma once
#include "base/LockFile.h"
#include "campaign/Record.h"
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <unordered_set>

inline constexpr const char *RecordEnding = ".sent";
/// Nothing is made where the campaigns themselves are missing. Throws EFileError.
void MakeRecordFolder(const TRecordPlaces &places);
/// As they stand in each file.
const std::string &ThisComputer();
const std::string &PresentStart();

/// Whichever send began first has the smaller one.
std::string NewSendId();

class TRecordFile {
public:
  /// `letter` and `message` as they stand in its first line; `send`: how the ids of all files of a send end. Throws EFileError.
  TRecordFile(const TRecordPlaces &places, const std::string &letter, const std::string &message = "",
              const std::string &send = NewSendId());
  ~TRecordFile();
  TRecordFile(const TRecordFile &) = delete;
  TRecordFile &operator=(const TRecordFile &) = delete;

  const std::string &Id() const { return id_; }
  /// On a full disk there is still room to say how something ended: no place for that, no message.
  enum class Says { What, HowItEnded };
  /// Whole lines. Throws EFileError: then nothing of them stands there.
  void Write(std::string_view lines, bool waitForDisk, Says says = Says::What);
  /// While the folder is away: the next look of this person's programs brings it there.
  void WriteCopy(std::string_view lines);
  void WaitForDisk() const;
  /// The folder's disk or share went, perhaps with what was written last, and what is written now stands nowhere.
  bool IsCutOff() const;
  /// It is back: all that was written stands there again. Throws EFileError.
  void GoOn();

private:
  const std::string id_, path_, copyPath_;
  int handle_ = -1, copy_ = -1;
  int64_t size_ = 0, reserved_ = 0;
};

/// The online service knows a message of the campaign by this id: noted once. Throws EFileError.
void NoteLetter(const TRecordPlaces &places, const std::string &letter);
/// Something else in the place of a letter. Throws EFileError.
void AddNote(const TRecordPlaces &places, const std::string &note);
/// What known computers (KnownComputers.h) have in the first lines of their files, the earliest first.
std::vector<std::string> NotedLetters(const TRecordPlaces &places);

class TSendRecord {
public:
  /// While others send the campaign it calls `wait` again and again, or throws ETovarelle without one. Throws EFileError.
  TSendRecord(const TRecordPlaces &places, std::string letter, std::string message = "",
              std::function<void()> wait = {});
  ~TSendRecord();
  TSendRecord(const TSendRecord &) = delete;
  TSendRecord &operator=(const TSendRecord &) = delete;

  const std::string &Id() const { return id_; }
  /// Some program sends the campaign now.
  static bool IsInUse(const TRecordPlaces &places);

  /// Who gets the next messages: on the disk when it returns, in the place of those announced before. Another thread may
  /// call it while this one writes people down. Throws EFileError.
  void Announce(std::span<const std::string> keys);
  /// From now on these are written down without waiting for the disk. They must have been announced.
  void TakeAnnounced(std::span<const std::string> keys);
  /// Whom the next message reaches. It waits for the disk unless all were announced. Throws EFileError: then nothing of them
  /// stands there.
  /// `leavesAt`: minutes since 1970, where another machine sends it later.
  void Write(std::span<const std::string> keys, MessageFate fate = MessageFate::OnItsWay,
             std::optional<int32_t> leavesAt = {});
  /// What became of that message. What can't be written now is tried again with the next one, and at the end. False when it
  /// couldn't be written.
  bool Conclude(MessageFate fate);

  /// To be told every few seconds, also while it rests: others see that it goes on. It begins with the first. Throws EFileError.
  enum class Turn : char { Awaited = 'w', Taken = 'p' };
  void Tell(Turn turn);
  /// A person wants that some get the message again. Throws EFileError.
  struct TRepeated {
    std::string Known; // what other campaigns have told of it (TRecord::Clock)
    std::string Asked; // the same in all wordings (KnownOfMessage), when the person was asked about these keys:
    std::vector<std::string> People; // who has it from there
    std::vector<std::string> Moved;  // who has it from this campaign, at another address
  };
  void Repeat(const TRepeated &repeated);
  /// Nobody is left in the list. Its files say so in the end.
  void ReachEndOfList() { hasReachedEnd_ = true; }

  bool IsCutOff() const { return file_->IsCutOff(); }
  /// Meanwhile others may have sent: it waits or throws as the constructor does. Nobody may be being announced.
  void GoOn();

private:
  void Lock();
  void Add(std::string lines, bool waitForDisk, TRecordFile::Says says);
  void BeginFile();
  void BeginFileIfDue();

  const TRecordPlaces places_;
  const std::string letter_, message_, id_ = NewSendId();
  const std::function<void()> wait_;
  std::optional<TLockFile> lock_;
  std::mutex mutex_; // what follows
  std::shared_ptr<TRecordFile> file_;
  std::chrono::steady_clock::time_point begun_;
  std::chrono::seconds length_;
  std::string announcedLine_, owed_;
  Turn turn_ = Turn::Awaited;
  std::unordered_set<std::string> announced_, last_;
  bool isOnItsWay_ = false, hasReachedEnd_ = false;
};

/*
 * Writes the files that tell what one send has done, so that other programs can read them while it
 * runs. TSendRecord holds the lock of the campaign's record folder and passes each line through
 * Add to its present TRecordFile, which appends it to the shared file and then to the person's
 * copy. People are announced first, then written to, then the fate is told; one that can't be
 * written is owed and goes before the next lines. Longer sends move on to new files. After the
 * share was away, GoOn takes the lock again and completes the file from the copy.
 */
#include "campaign/RecordFile.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <random>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr const char *lockName = ".sending";
constexpr std::chrono::milliseconds longestLook(500); // of a program that only wants to know
/// Tools that bring shared folders to other computers show a file that grows late, or never: a send begins another one.
/// Each lasts longer, since each costs everybody a look.
constexpr std::chrono::seconds firstLength(60), longestLength(900);

/// Where the computer can't tell, each program is one of its own.
std::string IdFrom(const char *path) {
  try {
    // Fields of a line are parted by spaces, so the id may hold none.
    if (std::string id = Trim(ReadFile(path)); !id.empty()) return Replace(id, " ", "");
  } catch (const EFileError &) {
  }
  return std::to_string(getpid()) + "-" + std::to_string(std::random_device()());
}

// A write may take only part of the text or be interrupted, so it goes on with the rest. After
// false, part of it may stand in the file.
bool Append(int handle, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(handle, text.data(), text.size());
    if (written < 0 && errno != EINTR) return false;
    if (written > 0) text.remove_prefix(static_cast<size_t>(written));
  }
  return true;
}

/// A share that went leaves a handle that takes everything.
bool IsInFolder(int handle, const std::string &path) {
  struct stat held, named;
  return fstat(handle, &held) == 0 && stat(path.c_str(), &named) == 0 && held.st_ino == named.st_ino &&
         held.st_dev == named.st_dev;
}

std::string LineOf(char kind, std::span<const std::string> keys) {
  std::string line(1, kind);
  // Kind and line end, and for each key a space and 22 characters: two keys make 48.
  line.reserve(2 + keys.size() * 23);
  for (const std::string &key : keys) line.append(" ").append(key);
  return line += '\n';
}

} // namespace

std::string NewSendId() {
  char id[32];
  // Eight hexadecimal digits of time, then eight random ones; TRecordFile takes the first eight
  // alone for the start of a file.
  std::snprintf(id, sizeof id, "%08llx%08x", static_cast<unsigned long long>(std::time(nullptr)),
                std::random_device()());
  return id;
}

void MakeRecordFolder(const TRecordPlaces &places) {
  // For "/c/.sent/ab/" this is ".sent/ab/", and cutting its 9 characters from the 12 leaves "/c/".
  const std::string below = LastFolder(FolderAbove(places.Shared)) + "/" + LastFolder(places.Shared) + "/";
  MakeFolderIn(places.Shared.substr(0, places.Shared.size() - below.size()), below);
}

const std::string &ThisComputer() {
  // Found once per program: the fallback is random, and another call would give another computer.
  static const std::string id = IdFrom("/etc/machine-id");
  return id;
}

const std::string &PresentStart() {
  static const std::string id = IdFrom("/proc/sys/kernel/random/boot_id");
  return id;
}

// The id joins the time of this file to the id of the send, so the files of one send share what
// follows the "-". Two begun within the same second would have the same name.
TRecordFile::TRecordFile(const TRecordPlaces &places, const std::string &letter, const std::string &message,
                         const std::string &send)
    : id_(NewSendId().substr(0, 8) + "-" + send), path_(places.Shared + id_ + RecordEnding),
      copyPath_(places.Own.empty() ? "" : places.Own + id_ + RecordEnding) {
  MakeRecordFolder(places);
  handle_ = MakeFile(path_, O_WRONLY | O_APPEND);
  if (handle_ < 0) throw EFileError(path_, errno);
  if (!copyPath_.empty()) {
    try {
      ForcePath(places.Own);
      copy_ = MakeFile(copyPath_, O_WRONLY | O_APPEND);
    } catch (const EFileError &) { // it is only a copy
    }
  }
  try {
    Write("sent 1 " + id_ + " " + ThisComputer() + " " + PresentStart() + " " + (letter.empty() ? "-" : letter) +
              (message.empty() ? "" : " " + message) + "\n",
          false);
    SyncFolder(places.Shared);
  } catch (...) {
    // The destructor doesn't run for a constructor that throws.
    close(handle_);
    if (copy_ >= 0) close(copy_);
    throw;
  }
}

TRecordFile::~TRecordFile() {
  close(handle_);
  if (copy_ >= 0) close(copy_);
}

// Takes all lines or throws. size_ counts only what was accepted, and a failure cuts the file back
// to it, so the caller may write the same lines again.
void TRecordFile::Write(std::string_view lines, bool waitForDisk, Says says) {
  const auto fail = [&](int error) {
    if (ftruncate(handle_, size_) != 0) errno = 0; // half a line would spoil the next
    throw EFileError(path_, error);
  };
  constexpr int64_t ahead = 65'536, least = 256;
  const int64_t kept = says == Says::What ? least : 0;
  const auto end = size_ + static_cast<int64_t>(lines.size());
  // Lines that say What must leave 256 reserved bytes behind them, which those of HowItEnded may
  // use: even on a full disk the fate of a message finds room. With 100 bytes written and 50 to
  // come, 65,686 are reserved, or 406 if that is too much. The visible size stays, so readers see
  // no empty tail.
  for (const int64_t more : {ahead, least}) {
    if (end + kept <= reserved_) break;
    if (fallocate(handle_, FALLOC_FL_KEEP_SIZE, size_, end - size_ + more) == 0) reserved_ = end + more;
    else if (errno != ENOSPC && errno != EDQUOT && errno != EFBIG) reserved_ = INT64_MAX; // some network drives can't
    else if (more == least) throw EFileError(path_, errno);                               // what is reserved stays so
  }
  if (!Append(handle_, lines) || (waitForDisk && fdatasync(handle_) != 0)) fail(errno);
  if (!IsInFolder(handle_, path_)) fail(ENOENT);
  size_ += static_cast<int64_t>(lines.size());
  WriteCopy(lines);
}

void TRecordFile::WriteCopy(std::string_view lines) {
  // A copy that failed once gets nothing more, as later lines would follow a gap.
  if (copy_ >= 0 && !Append(copy_, lines)) close(std::exchange(copy_, -1));
}

void TRecordFile::WaitForDisk() const {
  if (fdatasync(handle_) != 0) throw EFileError(path_, errno);
}

bool TRecordFile::IsCutOff() const { return !IsInFolder(handle_, path_); }

void TRecordFile::GoOn() {
  const int handle = open(path_.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
  if (handle < 0) throw EFileError(path_, errno);
  close(std::exchange(handle_, handle));
  // If 500 bytes were accepted and the share shows 450, the last 50 come from the copy. Without a
  // copy the sum doesn't reach 500, and it throws.
  const int64_t size = std::min(FileSize(path_), size_);
  const std::string copy = copy_ < 0 ? "" : ReadFile(copyPath_);
  const std::string_view missing = std::string_view(copy).substr(std::min(copy.size(), static_cast<size_t>(size)));
  if (ftruncate(handle_, size) != 0 || !Append(handle_, missing) || fdatasync(handle_) != 0 ||
      size + static_cast<int64_t>(missing.size()) != size_)
    throw EFileError(path_, errno);
}

void NoteLetter(const TRecordPlaces &places, const std::string &letter) {
  if (!letter.empty() && !HasSent(places, letter)) AddNote(places, letter);
}

void AddNote(const TRecordPlaces &places, const std::string &note) {
  // The note stands in the place of the letter, and the "e" line ends the file at once, so nobody
  // takes it for a send at work.
  TRecordFile file(places, note);
  file.Write("e " + file.Id() + "\n", true);
}

TSendRecord::TSendRecord(const TRecordPlaces &places, std::string letter, std::string message,
                         std::function<void()> wait)
    : places_(places), letter_(std::move(letter)), message_(std::move(message)), wait_(std::move(wait)),
      length_(firstLength) {
  MakeRecordFolder(places_);
  Lock();
  BeginFile();
}

void TSendRecord::Lock() {
  // The wait of longestLook outlasts a program that just looks whether the lock is taken. Between
  // tries wait_ is called, which can end the loop by throwing.
  while (lock_.emplace(places_.Shared, lockName, TLockFile::Kind::Alone, longestLook).IsTaken()) {
    if (!wait_) throw ETovarelle(Loc("qsSentElsewhere"));
    wait_();
  }
}

void TSendRecord::GoOn() {
  Lock();
  // Taken after the lock, so that a long wait there doesn't hold up threads that write.
  const std::lock_guard lock(mutex_);
  file_->GoOn();
}

TSendRecord::~TSendRecord() {
  // A message still without an answer ends as Unanswered. If that can't be written, the "e" line
  // is left out too, and the copy alone gets the fate.
  const std::string last = isOnItsWay_ ? "!\n" : "";
  try {
    Add(last, false, TRecordFile::Says::HowItEnded);
  } catch (const EFileError &) { // what the server has said of the last message is known
    file_->WriteCopy(owed_ + last);
    return;
  }
  try {
    // The sizes are taken after the last fate was written, so they include it.
    const std::string end = hasReachedEnd_ ? "f " + SizesOfRecord(places_) + "\n" : "";
    Add(end + "e " + file_->Id() + "\n", true, TRecordFile::Says::HowItEnded);
  } catch (const EFileError &) { // the next start of the program settles it
  }
}

bool TSendRecord::IsInUse(const TRecordPlaces &places) {
  return FileExists(places.Shared + lockName) && TLockFile(places.Shared, lockName, TLockFile::Kind::Alone).IsTaken();
}

void TSendRecord::BeginFile() {
  auto file = std::make_shared<TRecordFile>(places_, letter_, message_, id_);
  // The new file repeats the announced people and the turn, on disk, before the old one gets its
  // "e". The other way round, these people would for a moment count as free.
  file->Write(announcedLine_ + static_cast<char>(turn_) + "\n", !announcedLine_.empty());
  if (file_) file_->Write(std::exchange(owed_, "") + "e " + file_->Id() + "\n", true, TRecordFile::Says::HowItEnded);
  file_ = std::move(file);
  begun_ = std::chrono::steady_clock::now();
}

void TSendRecord::BeginFileIfDue() {
  if (std::chrono::steady_clock::now() - begun_ <= length_) return;
  const std::lock_guard lock(mutex_);
  // The files last 60, 120, 240, 480 and then 900 seconds.
  length_ = std::min(2 * length_, longestLength);
  BeginFile();
}

void TSendRecord::Tell(Turn turn) {
  turn_ = turn;
  if (!isOnItsWay_) BeginFileIfDue(); // what becomes of a message stands in its file
  Add({static_cast<char>(turn), '\n'}, false, TRecordFile::Says::What);
}

void TSendRecord::Add(std::string lines, bool waitForDisk, TRecordFile::Says says) {
  const std::lock_guard lock(mutex_);
  // What is owed belongs to the last "?" line and must stand before any new one. It is cleared
  // only once written, so a failure keeps it.
  lines.insert(0, owed_);
  if (lines.empty()) return;
  file_->Write(lines, waitForDisk, says);
  owed_.clear();
}

void TSendRecord::Repeat(const TRepeated &repeated) {
  // Position 2 is just after the kind and its space: "r KEY" becomes "r file:120 KEY". Moved
  // mustn't be empty, since a "=" line without keys holds for everybody.
  std::string lines;
  if (!repeated.Known.empty()) lines = "= " + repeated.Known + "\n";
  if (!repeated.Asked.empty() && !repeated.People.empty())
    lines += LineOf('r', repeated.People).insert(2, repeated.Asked + " ");
  if (!repeated.Moved.empty()) lines += LineOf('=', repeated.Moved).insert(2, "- ");
  Add(std::move(lines), false, TRecordFile::Says::What);
}

void TSendRecord::Announce(std::span<const std::string> keys) {
  std::shared_ptr<TRecordFile> file;
  {
    const std::lock_guard lock(mutex_);
    announcedLine_ = LineOf('a', keys);
    file_->Write(announcedLine_, false);
    // Held here, the file stays open during the wait, even if BeginFile replaces it meanwhile.
    file = file_;
  }
  file->WaitForDisk(); // others go on writing
}

// No mutex guards announced_, so this belongs on the thread that calls Write and Conclude, once
// Announce has returned.
void TSendRecord::TakeAnnounced(std::span<const std::string> keys) { announced_ = {keys.begin(), keys.end()}; }

void TSendRecord::Write(std::span<const std::string> keys, MessageFate fate, std::optional<int32_t> leavesAt) {
  BeginFileIfDue();
  // Announced people are on disk already, so a machine that goes down can't lose them, and Write
  // needn't wait. One key that wasn't announced makes it wait.
  const bool areAnnounced =
      std::ranges::all_of(keys, [this](const std::string &key) { return announced_.contains(key); });
  std::string lines = (leavesAt ? "t " + std::to_string(*leavesAt) + "\n" : "") + LineOf('?', keys);
  if (fate != MessageFate::OnItsWay) lines.append({static_cast<char>(fate), '\n'});
  Add(std::move(lines), !areAnnounced, TRecordFile::Says::What);
  last_ = {keys.begin(), keys.end()};
  isOnItsWay_ = fate == MessageFate::OnItsWay;
}

// False means that the fate is owed and goes out with the next Add. The message no longer counts
// as on its way, so the destructor adds no second fate.
bool TSendRecord::Conclude(MessageFate fate) {
  if (last_.empty()) return true;
  isOnItsWay_ = false;
  // When they are tried again, a machine that goes down must find more than this first try.
  if (fate == MessageFate::Refused)
    for (const std::string &key : last_) announced_.erase(key);
  const std::string line = {static_cast<char>(fate), '\n'};
  try {
    Add(line, false, TRecordFile::Says::HowItEnded);
    return true;
  } catch (const EFileError &) {
    const std::lock_guard lock(mutex_);
    owed_ += line;
    return false;
  }
}

#include "campaign/ReceivedJournal.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <unordered_map>

namespace {

/// False when somebody else holds the file. Some network file systems know no locks: then nobody can.
bool Lock(int handle, int kind = LOCK_EX) { return flock(handle, kind | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

/// The file still stands in its folder: who waited for it may have got one that was removed.
bool IsInFolder(int handle, const std::string &path) {
  struct stat held, named;
  return fstat(handle, &held) == 0 && stat(path.c_str(), &named) == 0 && held.st_ino == named.st_ino &&
         held.st_dev == named.st_dev;
}

/// Another one each time the machine is started.
std::string PresentStart() {
  try {
    return Trim(ReadFile("/proc/sys/kernel/random/boot_id"));
  } catch (const EFileError &) {
    return "";
  }
}

/// A send shares the file with those who only look at it, which takes a moment. A save keeps it to itself, and goes on
/// longer with a long list.
int OpenLocked(const std::string &path) {
  constexpr std::chrono::milliseconds pause(50), longestSave(10'000), longestLook(500);
  auto shared = pause;
  for (auto waited = pause; waited < longestSave && shared < longestLook; waited += pause) {
    const int handle = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (handle < 0) throw EFileError(path, errno);
    if (Lock(handle) && IsInFolder(handle, path) && Lock(handle, LOCK_SH)) return handle;
    if (Lock(handle, LOCK_SH)) shared += pause;
    close(handle);
    std::this_thread::sleep_for(pause);
  }
  throw ETovarelle(Loc("qsSentElsewhere"));
}

/// The journal while nobody sends; -1 without one. Network drives lock only what was opened for writing.
int OpenUnused(const std::string &path) {
  int handle = open(path.c_str(), O_RDWR | O_CLOEXEC);
  if (handle < 0 && errno != ENOENT) handle = open(path.c_str(), O_RDONLY | O_CLOEXEC); // then nobody here can send
  if (handle < 0 || Lock(handle)) return handle;
  close(handle);
  return -1;
}

std::vector<std::string> LinesOfAnnounced(const std::string &campaignFolder) {
  return StringToList(Replace(ReadFileIfExists(campaignFolder + CampaignFile::Announced).value_or(""), "\r\n", "\n"),
                      '\n');
}

/// Where the line with the fate of the last message begins; npos without one.
size_t LastMessage(std::string_view text) {
  const size_t found = text.rfind("\n\t");
  return found != std::string_view::npos ? found + 1 : text.starts_with('\t') ? 0 : found;
}

bool IsDoubtful(MessageFate fate) { return fate == MessageFate::OnItsWay || fate == MessageFate::Unanswered; }

/// All complete lines: take(address, state, fate of the message, where the line begins). Without an address the line tells
/// of the message.
template <class TTake> void EachLine(std::string_view text, const TTake &take) {
  MessageFate fate = MessageFate::Arrived;
  for (size_t from = 0, end; (end = text.find('\n', from)) != std::string_view::npos; from = end + 1) {
    const std::string_view line = text.substr(from, end - from);
    const size_t tab = std::min(line.find('\t'), line.size());
    const std::string_view address = TrimView(line.substr(0, tab)), state = TrimView(line.substr(tab));
    if (tab == 0 && !state.empty()) fate = static_cast<MessageFate>(state[0]);
    take(address, state.empty() ? SentState::Sent : ReadSentState(state), fate, from);
  }
}

/// The people of messages whose server never answered.
void AddUnanswered(std::string_view text, std::vector<std::string> &addresses) {
  EachLine(text, [&](std::string_view address, SentState, MessageFate fate, size_t) {
    if (!address.empty() && IsDoubtful(fate)) addresses.emplace_back(address);
  });
}

bool WriteAt(int handle, MessageFate fate, size_t place) {
  const char letter = static_cast<char>(fate);
  return pwrite(handle, &letter, 1, static_cast<off_t>(place)) == 1;
}

bool IsOfThisStart(const std::vector<std::string> &lines) {
  return lines.empty() || (!lines.front().empty() && lines.front() == PresentStart());
}

} // namespace

TReceivedJournal::TReceivedJournal(const std::string &campaignFolder)
    : path_(campaignFolder + CampaignFile::Received), announcedPath_(campaignFolder + CampaignFile::Announced) {
  MakeFolderIn(campaignFolder, CampaignFolder::Recipients);
  handle_ = OpenLocked(path_);
  try {
    text_ = ReadFile(path_);
    text_.resize(text_.rfind('\n') + 1); // npos + 1 is 0
    AddUnanswered(text_, leftInDoubt_);
    if (const size_t last = Settled(text_).size(); last < text_.size()) { // its program died without an answer
      if (!WriteAt(handle_, MessageFate::Unanswered, last + 1)) throw EFileError(path_, errno);
      text_[last + 1] = static_cast<char>(MessageFate::Unanswered);
    }
    SyncFolder(FolderOf(path_));
  } catch (...) {
    close(handle_);
    throw;
  }
}

TReceivedJournal::~TReceivedJournal() {
  WriteFate();
  if (!announced_.empty() && fdatasync(handle_) == 0) unlink(announcedPath_.c_str());
  close(handle_);
}

void TReceivedJournal::Announce(const std::vector<std::string> &addresses) const {
  // Those before them lose their place in the file.
  if (fdatasync(handle_) != 0) throw EFileError(path_, errno);
  std::string text = PresentStart() + "\r\n";
  for (const std::string &address : addresses) text += Trim(address) + "\r\n";
  WriteFile(announcedPath_, text);
}

void TReceivedJournal::TakeAnnounced(const std::vector<std::string> &addresses) {
  announced_ = {addresses.begin(), addresses.end()};
}

bool TReceivedJournal::AreAnnounced(std::span<const std::string> addresses) const {
  return std::all_of(addresses.begin(), addresses.end(),
                     [this](const std::string &address) { return announced_.contains(address); });
}

std::vector<std::string> TReceivedJournal::ReadAnnounced(const std::string &campaignFolder) {
  std::vector<std::string> addresses = LinesOfAnnounced(campaignFolder);
  if (IsOfThisStart(addresses)) return {};
  // On a shared folder another machine, which was started at another time, may be sending now.
  if (IsInUse(campaignFolder)) return {};
  std::unordered_set<std::string> known = {""};
  EachLine(ReadFileIfExists(campaignFolder + CampaignFile::Received).value_or(""),
           [&](std::string_view address, SentState, MessageFate, size_t) { known.emplace(address); });
  addresses.erase(addresses.begin());
  std::erase_if(addresses, [&](const std::string &address) { return known.contains(address); });
  return addresses;
}

bool TReceivedJournal::IsInUse(const std::string &campaignFolder) {
  const std::string path = campaignFolder + CampaignFile::Received;
  const int handle = OpenUnused(path);
  if (handle >= 0) close(handle);
  return handle < 0 && FileExists(path);
}

std::vector<std::string> TReceivedJournal::Doubtful(const std::string &campaignFolder) {
  if (IsInUse(campaignFolder)) return {};
  std::vector<std::string> addresses = ReadAnnounced(campaignFolder);
  AddUnanswered(ReadFileIfExists(campaignFolder + CampaignFile::Received).value_or(""), addresses);
  return addresses;
}

void TReceivedJournal::FreeDoubtful(const std::string &campaignFolder) {
  const std::string path = campaignFolder + CampaignFile::Received;
  const int handle = OpenUnused(path);
  if (handle >= 0) {
    bool isWritten = true;
    EachLine(ReadFile(path), [&](std::string_view address, SentState, MessageFate fate, size_t line) {
      if (address.empty() && IsDoubtful(fate)) isWritten &= WriteAt(handle, MessageFate::Refused, line + 1);
    });
    const int error = errno;
    close(handle);
    if (!isWritten) throw EFileError(path, error);
  }
  DeleteFile(campaignFolder + CampaignFile::Announced);
}

void TReceivedJournal::Settle(const std::string &campaignFolder) {
  const std::vector<std::string> lines = LinesOfAnnounced(campaignFolder);
  if (lines.empty() || !IsOfThisStart(lines)) return;
  const int handle = OpenUnused(campaignFolder + CampaignFile::Received);
  if (handle < 0) return;
  if (fdatasync(handle) == 0) unlink((campaignFolder + CampaignFile::Announced).c_str());
  close(handle);
}

void TReceivedJournal::Append(std::string_view lines, bool waitForDisk) {
  // An earlier try may have left half a line, which would spoil the next.
  const auto size = static_cast<int64_t>(text_.size());
  const auto fail = [&](int error) {
    if (ftruncate(handle_, size) != 0) errno = 0;
    throw EFileError(path_, error);
  };
  struct stat info;
  if (fstat(handle_, &info) != 0 || (info.st_size != size && ftruncate(handle_, size) != 0)) fail(errno);
  if (lseek(handle_, size, SEEK_SET) < 0) fail(errno);
  for (std::string_view rest = lines; !rest.empty();) {
    const ssize_t written = write(handle_, rest.data(), rest.size());
    if (written < 0 && errno != EINTR) fail(errno);
    if (written > 0) rest.remove_prefix(static_cast<size_t>(written));
  }
  if (waitForDisk && fdatasync(handle_) != 0) fail(errno);
  if (!IsInFolder(handle_, path_)) fail(ENOENT);
  text_ += lines;
}

void TReceivedJournal::EmailsDbWrite(std::span<const std::string> addresses, MessageFate fate) {
  WriteFate();
  std::string lines = {'\t', static_cast<char>(fate), '\r', '\n'};
  for (const std::string &address : addresses) lines += Trim(address) + "\r\n";
  const size_t place = text_.size() + 1;
  Append(lines, !AreAnnounced(addresses));
  fatePlace_ = place;
  fate_ = storedFate_ = fate;
  last_.assign(addresses.begin(), addresses.end());
}

std::vector<std::string> TReceivedJournal::People() const {
  std::unordered_map<std::string_view, int> messages;
  Read(text_,
       [&](std::string_view address, SentState state) { messages[address] += state == SentState::NotSent ? -1 : 1; });
  std::vector<std::string> people;
  for (const auto &[address, count] : messages)
    if (count > 0) people.emplace_back(address);
  return people;
}

bool TReceivedJournal::Conclude(MessageFate fate) {
  if (fatePlace_ == 0) return true;
  fate_ = fate;
  text_[fatePlace_] = static_cast<char>(fate);
  // When they are tried again, a machine that goes down must find more than this first try.
  if (fate == MessageFate::Refused)
    for (const std::string &address : last_) announced_.erase(address);
  return WriteFate();
}

bool TReceivedJournal::WriteFate() {
  if (fate_ != storedFate_ && WriteAt(handle_, fate_, fatePlace_)) storedFate_ = fate_;
  return fate_ == storedFate_;
}

void TReceivedJournal::Read(std::string_view text, const TEntry &entry) {
  EachLine(text, [&](std::string_view address, SentState state, MessageFate fate, size_t) {
    if (!address.empty() && fate != MessageFate::Refused) entry(address, state);
  });
}

std::string_view TReceivedJournal::Settled(std::string_view text) {
  const size_t last = LastMessage(text);
  const bool isOnItsWay = last < text.size() && text.substr(last).starts_with("\t?");
  return isOnItsWay ? text.substr(0, last) : text;
}

TMergedJournal::TMergedJournal(const std::string &path, int64_t mergedBytes) {
  if (mergedBytes < 0) return;
  handle_ = open(path.c_str(), O_RDWR | O_CLOEXEC);
  mayBeRemoved_ = handle_ >= 0 && Lock(handle_) && FileSize(path) == mergedBytes;
}

TMergedJournal::~TMergedJournal() {
  if (handle_ >= 0) close(handle_);
}

/*
 * Keeps messages as folders and lets one thread work them off in order. Add writes a folder and
 * queues its id; Run takes the first id, Show has each program photograph the message and writes
 * the results, and callers learn of them through files. The state of a message is which files
 * exist, so it outlasts a restart. `mutex_` guards the queue and the writing of pictures, and
 * `changed_` wakes those who wait for either. An id leaves the front of the queue only in Run.
 */
#include "service/previews/PreviewQueue.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/BuiltMessage.h"
#include "service/MergeMessage.h"
#include "service/SessionFiles.h"
#include "service/previews/LockedProgram.h"
#include "service/previews/MailPrograms.h"
#include "service/previews/OutsidePictures.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fmt/format.h>
#include <random>

namespace {

constexpr int thumbnailSide = 224;
constexpr auto longestKept = std::chrono::hours(7 * 24);
constexpr int64_t largestMessage = 64 << 20;

/// The message's own picture for openings: nobody has opened anything.
constexpr std::string_view
    emptyPicture("GIF89a\1\0\1\0\x80\0\0\0\0\0\xff\xff\xff!\xf9\4\1\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 43);

// The hyphen tells these ids from other session ids. The check matters because ids become names of
// folders.
bool IsPreviewId(std::string_view id) { return IsSessionId(id) && id.find('-') != std::string_view::npos; }

/// As its one recipient gets it.
std::string MessageOf(const std::string &archive, const std::string &id) {
  // Everything is unpacked into a folder of its own, which goes on success as well as on failure,
  // since it holds the recipient's values.
  const std::string folder = FolderOf(archive) + "preview-" + id + "/";
  const TSessionFiles files(folder, id);
  try {
    if (files.Take(archive) != 1) throw EBadUpload("A preview has one recipient");
    if (FileSize(files.Message()) > largestMessage) throw EBadUpload("The message is too large to be shown");
    const std::vector<std::string> lines = StringToList(ReadFile(files.Recipients()), '\n');
    TMergeMessage message(files.Message());
    TBuiltMessage built;
    // The first line names the columns, the second is the recipient. at() throws when one is
    // absent.
    message.SetColumns(TrimRightChars(lines.at(0), "\r"));
    message.Fill(TrimRightChars(lines.at(1), "\r"), built);
    std::string text = built.Text();
    std::filesystem::remove_all(folder);
    return text;
  } catch (...) {
    std::filesystem::remove_all(folder);
    throw;
  }
}

} // namespace

std::string TPreviewQueue::NewId() {
  std::random_device random;
  // Both numbers go from 1 to 2147483647; the hyphen between them is what IsPreviewId asks for.
  std::uniform_int_distribution<int32_t> number(1);
  return fmt::format("{}-{}", number(random), number(random));
}

TPreviewQueue::TPreviewQueue(const std::string &data, std::span<const TMailProgram> programs)
    : folder_(AddEndSlash(data) + "Previews/") {
  std::error_code ignored;
  std::vector<std::pair<int64_t, std::string>> left;
  // Folders that still have their message haven't finished their turn. They are queued again,
  // oldest first; if there is no folder at all, the loop has nothing to do.
  for (const auto &entry : std::filesystem::directory_iterator(folder_, ignored)) {
    const std::string message = entry.path() / "Message.eml";
    const std::string id = entry.path().filename();
    if (IsPreviewId(id) && FileExists(message)) left.emplace_back(FileTime(message), id);
  }
  std::ranges::sort(left);
  for (const auto &[time, id] : left) waiting_.push_back(id);
  // Started last, because from here on the queue is shared. The search for programs runs in the
  // thread, so the constructor doesn't wait for it.
  thread_ = std::jthread([this, programs](const std::stop_token &stop) {
    FindPrograms(programs);
    Run(stop);
  });
}

void TPreviewQueue::Stop() {
  ended_.request_stop();
  // Must come before the lock. Run looks at this token under the lock before it replaces
  // `message_`, so it either sees the stop or has already set the source that is stopped below.
  thread_.request_stop();
  {
    const std::lock_guard lock(mutex_);
    message_.request_stop();
  }
  // The destructor calls Stop again after an explicit one; then there is nothing left to join.
  if (thread_.joinable()) thread_.join();
}

void TPreviewQueue::FindPrograms(std::span<const TMailProgram> programs) {
  TLockedFolder::DeleteLeft();
  std::vector<const TMailProgram *> found;
  if (CanLockIn())
    for (const TMailProgram &program : programs)
      if (program.IsThere()) found.push_back(&program);
  const std::lock_guard lock(mutex_);
  programs_ = std::move(found);
  // Set even if nothing was found, or Programs() would wait forever.
  areProgramsKnown_ = true;
  changed_.notify_all();
}

const std::vector<const TMailProgram *> &TPreviewQueue::Programs() const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return areProgramsKnown_; });
  // The reference may be used without the lock, as the list is filled once, before the wait ends.
  return programs_;
}

std::string TPreviewQueue::Folder(const std::string &id) const {
  // Paths for callers' ids are built through here, so an id that isn't one of a preview throws
  // before a file is touched.
  if (!IsPreviewId(id)) throw EBadUpload("\"" + id + "\" is no preview");
  return folder_ + id + "/";
}

std::string TPreviewQueue::File(const std::string &id, const char *kind, int capture) const {
  return Folder(id) + fmt::format("{}_{:02}", kind, capture);
}

void TPreviewQueue::Add(const std::string &id, const std::string &archive) {
  const std::string folder = Folder(id);
  if (DirectoryExists(folder)) return; // the same once more
  // Built before the folder exists: if the upload is bad, no folder stays behind and the same id
  // can be sent again.
  const std::string message = MessageOf(archive, id);
  ForcePath(folder);
  WriteFile(folder + "Message.eml", message);
  const std::lock_guard lock(mutex_);
  // Queued only after the message is written, since the thread may take it at once.
  waiting_.push_back(id);
  changed_.notify_all();
}

PreviewState TPreviewQueue::State(const std::string &id) const {
  const std::string folder = Folder(id);
  // The order counts: Captures.txt stays when a message is closed or finished, so Closed is asked
  // first, and a finished message remains Running until it is closed or removed.
  if (FileExists(folder + "Closed")) return PreviewState::Closed;
  if (FileExists(folder + "Captures.txt")) return PreviewState::Running;
  return FileExists(folder + "Message.eml") ? PreviewState::Waiting : PreviewState::Unknown;
}

std::vector<TPreviewCapture> TPreviewQueue::Captures(const std::string &id) const {
  std::vector<TPreviewCapture> captures;
  if (const auto names = ReadFileIfExists(Folder(id) + "Captures.txt")) {
    // The id is the number of the line, from 0: the fourth name gets 3.
    for (const std::string &name : ParseTokens(*names, "\n"))
      captures.push_back({name, static_cast<int>(captures.size())});
  } else if (State(id) == PreviewState::Waiting) {
    // Ready comes here with `mutex_` held, so Programs(), which locks it, can't be called. Other
    // callers have to let Programs() return first.
    for (const TMailProgram *program : programs_) captures.push_back({program->Name});
  }
  return captures;
}

bool TPreviewQueue::IsMade(const std::string &id, int capture) const {
  return FileExists(File(id, "Thumb", capture) + ".png") || FileExists(File(id, "Missing", capture));
}

std::vector<int> TPreviewQueue::Ready(const std::string &id, std::chrono::milliseconds longest) const {
  std::vector<int> ready;
  std::unique_lock lock(mutex_);
  // The condition also collects the answer. It is evaluated once more on timeout or stop, so
  // `ready` then holds what is there: with three of five made and one confirmed, two ids. An id of
  // -1 counts as not made.
  changed_.wait_for(lock, ended_.get_token(), longest, [&] {
    ready.clear();
    const std::vector<TPreviewCapture> captures = Captures(id);
    const auto isMade = [&](const TPreviewCapture &capture) { return capture.Id >= 0 && IsMade(id, capture.Id); };
    for (const TPreviewCapture &capture : captures)
      if (isMade(capture) && !FileExists(File(id, "Confirmed", capture.Id))) ready.push_back(capture.Id);
    return State(id) < PreviewState::Waiting || std::ranges::all_of(captures, isMade);
  });
  return ready;
}

TPreviewQueue::TPicture TPreviewQueue::Picture(const std::string &id, int capture, Size size) const {
  // An empty picture alone means not yet; the flag means never.
  if (FileExists(File(id, "Missing", capture))) return {"", true};
  return {ReadFileIfExists(File(id, size == Size::Small ? "Thumb" : "Cap", capture) + ".png").value_or("")};
}

void TPreviewQueue::Confirm(const std::string &id, int capture) {
  // Confirming what isn't made is ignored, or Ready would later leave that picture out.
  if (IsMade(id, capture)) WriteFile(File(id, "Confirmed", capture), "");
}

void TPreviewQueue::Close(const std::string &id) {
  // Neither an unknown nor a closed message gets the file. Closing doesn't stop the work on the
  // pictures.
  if (State(id) > PreviewState::Closed) WriteFile(Folder(id) + "Closed", "");
}

void TPreviewQueue::End(const std::string &id) {
  const std::string folder = Folder(id);
  const std::lock_guard lock(mutex_);
  // The first one is only told to stop, because Run removes it from the queue itself; erased here,
  // Run would drop the next message instead. If its turn hasn't begun, Show finds no message and
  // returns.
  if (!waiting_.empty() && waiting_.front() == id) message_.request_stop();
  else std::erase(waiting_, id);
  std::filesystem::remove_all(folder);
  changed_.notify_all();
}

void TPreviewQueue::Run(const std::stop_token &stop) {
  while (!stop.stop_requested()) {
    std::string id;
    {
      std::unique_lock lock(mutex_);
      // After an hour without messages the wait ends with an empty id, and that is when old
      // folders are deleted.
      changed_.wait_for(lock, stop, std::chrono::hours(1), [this] { return !waiting_.empty(); });
      if (stop.stop_requested()) return;
      if (!waiting_.empty()) id = waiting_.front();
      // A stopped source stays stopped, so each message needs a new one; otherwise ending one
      // would end the next too.
      message_ = std::stop_source();
    }
    try {
      if (id.empty()) {
        DeleteOld();
        continue;
      }
      Show(id, message_.get_token());
    } catch (const std::exception &error) {
      // An error ends this message, not the thread; the message then counts as done.
      fmt::print(stderr, "Preview {}: {}\n", id, error.what());
    }
    if (stop.stop_requested()) return; // it goes on after the next start
    const std::lock_guard lock(mutex_);
    std::error_code ignored;
    std::filesystem::remove(Folder(id) + "Message.eml", ignored);
    waiting_.pop_front();
    changed_.notify_all();
  }
}

void TPreviewQueue::Show(const std::string &id, const std::stop_token &stop) {
  const std::string folder = Folder(id);
  const auto mail = ReadFileIfExists(folder + "Message.eml");
  if (!mail) return; // ended before its turn
  // Written once, so ids keep their programs if others are installed at a restart. A name that is
  // no longer found gets a Missing file.
  if (!FileExists(folder + "Captures.txt")) {
    std::string names;
    for (const TMailProgram *program : programs_) names += program->Name + "\n";
    WriteFile(folder + "Captures.txt", names);
  }
  // One for the whole message, so its limits cover all pictures together. They are fetched while
  // `message` is constructed, before the first program runs.
  TOutsidePictures outside(stop);
  const TShownMessage message(*mail, [&](const std::string &url) {
    return url.ends_with("_" + id + "_.gif") ? std::optional(std::string(emptyPicture)) : outside.Fetch(url);
  });
  for (const TPreviewCapture &capture : Captures(id)) {
    if (stop.stop_requested()) return;
    if (IsMade(id, capture.Id)) continue; // before a restart
    std::optional<TPixels> picture;
    const auto program = std::ranges::find(programs_, capture.Name, &TMailProgram::Name);
    try {
      if (program != programs_.end()) picture = (*program)->Photograph(message, stop);
    } catch (const std::exception &error) {
      fmt::print(stderr, "Preview {}, {}: {}\n", id, capture.Name, error.what());
    }
    // A stop isn't a failure: no Missing file is written, so the program gets another try after a
    // restart.
    if (stop.stop_requested()) return;
    // End deletes the folder under the same lock, so it can't vanish between the check and the
    // writing.
    const std::lock_guard lock(mutex_);
    if (!DirectoryExists(folder)) return; // ended meanwhile
    if (picture) {
      WriteFile(File(id, "Cap", capture.Id) + ".png", picture->Png());
      WriteFile(File(id, "Thumb", capture.Id) + ".png",
                picture->Thumbnail(thumbnailSide).Png()); // the last: it says that both are there
    } else {
      WriteFile(File(id, "Missing", capture.Id), "");
    }
    changed_.notify_all();
  }
}

void TPreviewQueue::DeleteOld() const {
  std::error_code ignored;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  for (const auto &entry : std::filesystem::directory_iterator(folder_, ignored)) {
    // The age counts from the start of the message's turn, when Captures.txt was written.
    const int64_t made = FileTime(entry.path() / "Captures.txt");
    if (made > 0 && now - std::chrono::nanoseconds(made) > longestKept)
      std::filesystem::remove_all(entry.path(), ignored);
  }
}

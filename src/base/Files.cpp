/*
 * Replaces files by writing a new one beside the target, flushing it and renaming it over the
 * target. TSafeFile does so for one file through a buffer. TFileSet collects such files by name;
 * for more than one it writes a list through WriteFile, and from then on FinishListed carries the
 * renames to their end, in the same Commit, the next one or Recover. Symbolic links are followed
 * first, so the new file lies beside the real one. The names from NewFileBeside carry process and
 * computer, by which IsLeftBehind decides what DropLeftovers may delete.
 */
#include "base/Files.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/FolderLock.h"
#include "base/LargePages.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <random>
#include <set>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

// Only plain system calls here, each of which the tests make fail or end the process at.
namespace {

// A file beside its target: ".new-<process>-<number>". The process tells whether somebody still writes it. The upper half
// of the number names the computer, since the folder may be shared.
constexpr std::string_view besidePrefix = ".new-";
constexpr std::string_view listName = ".replace";
constexpr std::string_view listHead = "files to replace\n", listEnd = "end\n";
constexpr size_t writeBufferSize = 256 * 1024;

// Closes the descriptor when its scope ends, also by an exception. A failed open leaves a negative
// value, which the user of the handle has to test.
class THandle {
public:
  THandle(const std::string &path, int flags) : value_(open(path.c_str(), flags | O_CLOEXEC)) {}
  ~THandle() {
    if (value_ >= 0) close(value_);
  }
  THandle(const THandle &) = delete;
  THandle &operator=(const THandle &) = delete;
  operator int() const { return value_; }

private:
  int value_;
};

// Takes the reason from errno, so it has to come right after the failed call, before another one
// changes it.
[[noreturn]] void Fail(const std::string &path) { throw EFileError(path, errno); }

/// Reads on from `length` until the file ends or nothing more fits in. Gives the new length.
size_t Fill(std::string &content, size_t length, const THandle &handle, const std::string &path) {
  // One read may give less than was asked for, so only 0 counts as the end. A result as long as
  // the content leaves open whether more follows; ReadFileIfExists relies on that.
  while (length < content.size()) {
    const ssize_t got = read(handle, content.data() + length, content.size() - length);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) Fail(path);
    if (got == 0) break;
    length += static_cast<size_t>(got);
  }
  return length;
}

/// The file that a chain of symbolic links leads to, whether it exists or not.
std::string FollowLinks(std::string path) {
  // After 40 links it gives up with ELOOP, which also ends links that lead in a circle.
  for (int links = 0; links < 40; ++links) {
    char target[4096];
    const ssize_t length = readlink(path.c_str(), target, sizeof target);
    // readlink fails for what is no link and for what is missing. Both end the chain, so a file
    // can still be made where a link leads to nothing.
    if (length < 0) return path;
    // In a shared folder somebody else could have this person's own files replaced.
    if (struct stat link; lstat(path.c_str(), &link) == 0 && link.st_uid != geteuid() && link.st_uid != 0)
      throw EFileError(path, ELOOP);
    const std::string next(target, static_cast<size_t>(length));
    // A relative target counts from the folder of the link: /a/b that leads to c/d gives /a/c/d.
    path = next.starts_with("/") ? next : FolderOf(path) + next;
  }
  throw EFileError(path, ELOOP);
}

// A bare name has an empty folder part, which open would refuse.
std::string FolderOrHere(const std::string &path) {
  const std::string folder = FolderOf(path);
  return folder.empty() ? "./" : folder;
}

// write may take only a part of the bytes. The rest is offered again until all are taken or the
// system gives a reason for the failure.
void WriteAll(int handle, std::string_view bytes, const std::string &path) {
  while (!bytes.empty()) {
    const ssize_t written = write(handle, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) Fail(path);
    bytes.remove_prefix(static_cast<size_t>(written));
  }
}

/// False for files that can't be read, too.
bool HaveSameContent(const std::string &one, const std::string &other) {
  // A missing file has size 0 here and may pass as equal to an empty one; the failed read below
  // then gives false.
  if (FileSize(one) != FileSize(other)) return false;
  const THandle first(one, O_RDONLY | O_NONBLOCK), second(other, O_RDONLY | O_NONBLOCK);
  std::string bytes(writeBufferSize, '\0'), others(writeBufferSize, '\0');
  for (;;) {
    const ssize_t count = read(first, bytes.data(), bytes.size());
    // Reads of different length count as different content. At worst a file is replaced by an
    // equal one.
    if (count < 0 || read(second, others.data(), others.size()) != count) return false;
    if (count == 0) return true;
    if (!std::equal(bytes.begin(), bytes.begin() + count, others.begin())) return false;
  }
}

// fsync flushes the file whichever descriptor wrote it, so one that was closed earlier can be
// flushed through a new descriptor, even for reading only.
void SyncFile(const std::string &path) {
  const THandle handle(path, O_RDONLY);
  if (handle < 0 || fsync(handle) != 0) Fail(path);
}

/// Makes the file beside `target`, with the target's permissions.
int OpenBeside(const std::string &besidePath, const std::string &target) {
  RefuseWithoutDisk(target);
  struct stat old;
  const bool replaces = stat(target.c_str(), &old) == 0;
  if (replaces && S_ISDIR(old.st_mode)) throw EFileError(target, EISDIR);
  // O_EXCL refuses a name that is taken, even by a symbolic link. A replacement starts with 0600,
  // so that no other person can open it before the old permissions are known to fit; a new file
  // gets what the umask leaves of 0666.
  const int handle = open(besidePath.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, replaces ? 0600 : 0666);
  if (handle < 0) Fail(target);
  if (replaces) {
    // Only root can give a file away: others get the permissions alone.
    if (fchown(handle, old.st_uid, old.st_gid) != 0) errno = 0;
    // This follows fchown because a change of owner may clear the set-user-ID and set-group-ID
    // bits.
    if (fchmod(handle, old.st_mode & 07777) != 0) errno = 0;
  }
  const THandle folder(FolderOrHere(besidePath), O_RDONLY | O_DIRECTORY);
  if (!replaces || old.st_mode & S_IRGRP) ShareWithFolder(handle, folder); // else it is a private one
  return handle;
}

/// True for a name that a list may hold: below the folder, in plain form.
bool IsSafeName(std::string_view name) {
  // The list has one entry on each line, so a name with a newline would break it. The length 2 is
  // given because the searched text holds a zero byte, at which it would otherwise end.
  return !name.empty() && name.find_first_of(std::string_view("\n\0", 2)) == std::string_view::npos &&
         name.front() != '/' && name.back() != '/' && !IsSaveLeftover(name) &&
         IsInside("/a/" + std::string(name), "/a/");
}

// Without the test for a slash, an entry in a list could lead out of the target's folder.
bool IsBesideName(std::string_view name) {
  return name.starts_with(besidePrefix) && name.find('/') == std::string_view::npos;
}

// Subfolders are gathered first and entered after closedir, so that only one folder is open at a
// time. The call at depth 8 still deletes but goes no deeper.
void DropLeftovers(const std::string &folder, int depth = 0) {
  DIR *entries = opendir(folder.c_str());
  if (!entries) return;
  std::vector<std::string> folders;
  while (const dirent *entry = readdir(entries)) {
    const std::string name = entry->d_name;
    if (IsLeftBehind(folder + name)) unlink((folder + name).c_str());
    else if (entry->d_type == DT_DIR && name != "." && name != "..") folders.push_back(folder + name + "/");
  }
  closedir(entries);
  if (depth < 8)
    for (const std::string &below : folders) DropLeftovers(below, depth + 1);
}

/// 0 when the system doesn't tell.
uint64_t NumberOfComputer() {
  uint32_t number = 0;
  char id[64];
  const THandle handle("/etc/machine-id", O_RDONLY);
  const ssize_t length = handle < 0 ? 0 : read(handle, id, sizeof id);
  // Wraps at 32 bits, so the result fits into the upper half of the number in a file name. The
  // bytes "ab" would give 97 * 31 + 98 = 3105.
  for (ssize_t i = 0; i < length; ++i) number = number * 31 + static_cast<unsigned char>(id[i]);
  return number;
}
const uint64_t thisComputer = NumberOfComputer();

} // namespace

void SyncFolder(const std::string &folder) {
  const THandle handle(folder, O_RDONLY | O_DIRECTORY);
  // Some network file systems can't flush a folder; there is nothing better to do then.
  if (handle < 0 || (fsync(handle) != 0 && errno != EINVAL && errno != ENOTSUP)) Fail(folder);
}

// The counter is atomic, so threads get different numbers, and it wraps at 32 bits without
// touching the computer's half. Computer 5 and count 7 give 5 * 4294967296 + 7 = 21474836487; in
// process 321 the name is .new-321-21474836487.
std::string NewFileBeside(const std::string &folder) {
  static std::atomic<uint32_t> count = std::random_device()();
  return folder + std::string(besidePrefix) + std::to_string(getpid()) + "-" +
         std::to_string(thisComputer << 32 | count++);
}

bool IsLeftBehind(const std::string &path) {
  constexpr int64_t day = 24 * 60 * 60;
  const std::string name = FileNameOf(path);
  if (!IsBesideName(name)) return false;
  char *end = nullptr;
  const long process = std::strtol(name.c_str() + besidePrefix.size(), &end, 10);
  // Undoes the packing of NewFileBeside: 21474836487 >> 32 is 5. Without a second "-" the computer
  // is 0, unknown, and the process alone decides.
  const uint64_t computer = *end == '-' ? std::strtoull(end + 1, nullptr, 10) >> 32 : 0;
  // For 0 or a negative number kill would ask about a group of processes instead of one.
  if (process <= 0) return false;
  if (computer != 0 && computer != thisComputer) return std::time(nullptr) - FileTime(path) / 1'000'000'000 > day;
  // Signal 0 sends nothing and only asks whether the process exists. ESRCH alone says that it
  // doesn't; with EPERM it runs, but belongs to somebody else.
  return process != getpid() && kill(static_cast<pid_t>(process), 0) != 0 && errno == ESRCH;
}

bool IsSaveLeftover(std::string_view path) {
  const std::string name = FileNameOf(path);
  return IsBesideName(name) || name == listName || IsLockFile(name);
}

std::optional<std::string> ReadFileIfExists(const std::string &path) {
  // Without O_NONBLOCK, opening a pipe would wait until somebody writes to it.
  const THandle handle(path, O_RDONLY | O_NONBLOCK);
  if (handle < 0 && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
  struct stat info;
  if (handle < 0 || fstat(handle, &info) != 0) Fail(path);
  // A folder passes this test; the read below then fails with EISDIR, which names the reason.
  if (!S_ISREG(info.st_mode) && !S_ISDIR(info.st_mode)) { // a stranger's folder may lead to a device without an end
    errno = EINVAL;
    Fail(path);
  }
  // One byte more than the file has, so that its end shows without growing the text.
  std::string content;
  content.reserve(static_cast<size_t>(info.st_size) + 1);
  // Has to stand between reserve, which gets the memory, and resize, which fills it with zeros and
  // so uses its pages for the first time.
  PreferLargePages(content.data(), content.capacity());
  content.resize(static_cast<size_t>(info.st_size) + 1);
  size_t length = Fill(content, 0, handle, path);
  // For 10 bytes there is room for 11: a length of 10 shows the end, one of 11 that there may be
  // more. The room then becomes 11 * 2 + 4096 = 4118.
  while (length == content.size()) { // it has grown since
    content.resize(content.size() * 2 + 4096);
    length = Fill(content, length, handle, path);
  }
  content.resize(length);
  return content;
}

std::string ReadFile(const std::string &path) {
  auto content = ReadFileIfExists(path);
  if (!content) throw EFileError(path, ENOENT);
  return std::move(*content);
}

std::string ReadBeginning(const std::string &path, size_t most) {
  const THandle handle(path, O_RDONLY | O_NONBLOCK);
  if (handle < 0) Fail(path);
  std::string content(most, '\0');
  content.resize(Fill(content, 0, handle, path));
  return content;
}

void WriteFile(const std::string &path, std::string_view content) {
  TSafeFile file(path);
  file.Write(content);
  file.Commit();
}

void WritePrivateFile(const std::string &path, std::string_view content) {
  TSafeFile file(path);
  // Comes before the first byte is written and overrides the permissions taken over from the
  // target, so the content is at no time open to others.
  if (fchmod(file.handle_, 0600) != 0) Fail(path);
  file.Write(content);
  file.Commit();
}

TSafeFile::TSafeFile(const std::string &path) : path_(FollowLinks(path)) {
  RefuseEndless(path_); // a file would take the place of the device
  // The folder is that of the followed path, because rename can't cross file systems.
  besidePath_ = ::NewFileBeside(FolderOf(path_));
  handle_ = OpenBeside(besidePath_, path_);
}

// After a finished Commit the handle is -1 and the path beside is empty, so nothing is undone.
// Otherwise the unfinished file is deleted.
TSafeFile::~TSafeFile() {
  if (handle_ >= 0) close(handle_);
  if (!besidePath_.empty()) unlink(besidePath_.c_str());
}

// Gathers pieces while they stay below 256 KiB together. Otherwise the buffer goes out first,
// which keeps the order, and a piece of 256 KiB or more follows directly without being copied.
// With 200 KiB waiting, a piece of 100 KiB sends the 200 and then waits itself.
void TSafeFile::Write(std::string_view bytes) {
  if (buffer_.size() + bytes.size() < writeBufferSize) {
    buffer_ += bytes;
    return;
  }
  Flush();
  if (bytes.size() < writeBufferSize) buffer_ = bytes;
  else {
    buffer_ = {};
    try {
      WriteAll(handle_, bytes, path_);
    } catch (...) {
      // With the handle at -1 the next Flush throws, and so does Commit: a file with a gap can't
      // take the target's place.
      close(std::exchange(handle_, -1));
      throw;
    }
  }
}

void TSafeFile::Flush() {
  // There is no handle after a failed write, and none once Commit has closed it.
  if (handle_ < 0) throw EFileError(path_, EIO);
  try {
    WriteAll(handle_, buffer_, path_);
  } catch (...) {
    // What is missing now would be missing in the middle: this file can't be finished any more.
    close(std::exchange(handle_, -1));
    throw;
  }
  buffer_.clear();
}

const std::string &TSafeFile::Written() {
  // Whoever opens the path wouldn't see bytes that still wait in the buffer.
  Flush();
  return besidePath_;
}

void TSafeFile::Commit() {
  // The order matters: the content has to be on the disk before the rename, or a power cut could
  // leave the target's name with incomplete content. The folder is flushed last, since it holds
  // the rename.
  Flush();
  if (fsync(handle_) != 0) Fail(path_);
  if (close(std::exchange(handle_, -1)) != 0) Fail(path_);
  if (rename(besidePath_.c_str(), path_.c_str()) != 0) Fail(path_);
  // The file now has the target's name, so the destructor has nothing to delete.
  besidePath_.clear();
  SyncFolder(FolderOrHere(path_));
}

TFileSet::TFileSet(const std::string &folder) : folder_(AddEndSlash(folder)) {}

TFileSet::~TFileSet() {
  // Once the set is committed, files still beside their targets belong to the list, and a later
  // FinishListed needs them.
  if (committed_) return;
  for (const auto &[name, beside] : entries_)
    if (!beside.empty()) unlink((FolderOf(Target(name)) + beside).c_str());
}

std::string TFileSet::Target(const std::string &name) const { return FollowLinks(folder_ + name); }

// Deletes the file that an earlier call left for the same name, so that only the last one stays.
// Remove passes an empty name, which deletes it as well.
void TFileSet::SetEntry(const std::string &name, const std::string &beside) {
  std::string &known = entries_[name];
  if (!known.empty() && known != beside) unlink((FolderOf(Target(name)) + known).c_str());
  known = beside;
}

std::string TFileSet::NewFileBeside(const std::string &name) const {
  if (!IsSafeName(name)) throw EFileError(folder_ + name, EINVAL);
  if (!DirectoryExists(folder_)) throw EFileError(folder_, ENOENT); // somebody has moved or deleted it
  const std::string folder = FolderOf(Target(name));
  // Makes the folders below that the name asks for. It would also make the set's own folder anew,
  // hence the check before it.
  ForcePath(folder);
  return ::NewFileBeside(folder);
}

void TFileSet::Put(const std::string &name, std::string_view content) {
  const std::string path = NewFileBeside(name);
  const std::string target = Target(name);
  failed_ = true; // until this file is whole: a set without it would mix old and new
  const int handle = OpenBeside(path, target);
  // Entered before the content is written, so that the destructor finds and deletes the file if
  // writing fails.
  SetEntry(name, FileNameOf(path));
  try {
    WriteAll(handle, content, target);
  } catch (...) {
    close(handle);
    throw;
  }
  // Only a hint: the disk starts now, and Commit waits half as long.
  sync_file_range(handle, 0, 0, SYNC_FILE_RANGE_WRITE);
  if (close(handle) != 0) Fail(target);
  failed_ = false;
}

void TFileSet::PutFile(const std::string &name, const std::string &writtenPath) {
  if (!IsSafeName(name)) throw EFileError(folder_ + name, EINVAL);
  std::string path = writtenPath;
  // Apply looks for the new file in the target's folder, and FinishListed accepts only names of
  // this kind. So a file from elsewhere or with another name is moved first, which fails if it
  // lies on another file system.
  if (FolderOf(path) != FolderOf(Target(name)) || !IsBesideName(FileNameOf(path))) {
    path = NewFileBeside(name);
    if (rename(writtenPath.c_str(), path.c_str()) != 0) Fail(writtenPath);
  }
  struct stat old;
  const bool replaces = stat(Target(name).c_str(), &old) == 0;
  if (replaces && chmod(path.c_str(), old.st_mode & 07777) != 0) errno = 0;
  if (!replaces || old.st_mode & S_IRGRP) ShareWithFolder(path);
  SetEntry(name, FileNameOf(path));
}

void TFileSet::Remove(const std::string &name) {
  if (!IsSafeName(name)) throw EFileError(folder_ + name, EINVAL);
  // The empty name marks a removal; in the list it becomes "-".
  SetEntry(name, "");
}

void TFileSet::LeaveSame() {
  std::erase_if(entries_, [this](const auto &entry) {
    const std::string target = Target(entry.first), beside = FolderOf(target) + entry.second;
    // Removals stay in the set, as do files that can't be compared.
    if (entry.second.empty() || !HaveSameContent(target, beside)) return false;
    // Has to be deleted here: with its entry gone the destructor no longer knows of it.
    unlink(beside.c_str());
    return true;
  });
}

std::string TFileSet::PlaceOf(const std::string &name) const {
  const auto entry = entries_.find(name);
  // A name that is to be removed has an empty entry and is treated like one that isn't in the set:
  // the path of the present file is given.
  const bool isPut = entry != entries_.end() && !entry->second.empty();
  return isPut ? FolderOf(Target(name)) + entry->second : folder_ + name;
}

void TFileSet::Commit() {
  if (failed_) throw EFileError(folder_, EIO);
  if (committed_ || entries_.empty()) return;
  const TFolderLock lock(folder_);
  // A list from an interrupted Commit has to be finished first. The new list would take its place,
  // and the renames still open would be lost.
  FinishListed(folder_);

  std::set<std::string> folders;
  std::string list(listHead);
  for (const auto &[name, beside] : entries_) {
    const std::string target = Target(name), folder = FolderOf(target);
    // Found now, a folder in the way stops the set while all old files are whole; later the rename
    // would fail halfway.
    if (DirectoryExists(target)) throw EFileError(target, EISDIR);
    // Gives lines such as ".new-321-7 sub/a.txt" for new content and "- old.txt" for a removal.
    list += (beside.empty() ? "-" : beside) + " " + name + "\n";
    if (beside.empty()) continue;
    SyncFile(folder + beside);
    folders.insert(folder);
    // A folder made for this set must be found from above.
    for (size_t slash = name.find('/'); slash != std::string::npos; slash = name.find('/', slash + 1))
      folders.insert(folder_ + name.substr(0, slash + 1));
  }
  if (!folders.empty()) folders.insert(folder_);
  // All that the list will name has to be on the disk before the list is. After a power cut the
  // list would otherwise ask for files that were lost.
  for (const std::string &folder : folders) SyncFolder(folder);

  // One rename or one removal is a single step already and needs no list.
  if (entries_.size() == 1) {
    Apply(folder_, entries_);
    committed_ = true;
    return;
  }
  try {
    WriteFile(folder_ + std::string(listName), list + std::string(listEnd));
  } catch (...) {
    // WriteFile may also throw after its rename, when the folder can't be flushed. A list left
    // there would be carried out later, although this Commit has failed and the destructor deletes
    // the new files.
    unlink((folder_ + std::string(listName)).c_str());
    throw;
  }
  // Set before the renames, so that the destructor keeps the new files for the next attempt if
  // FinishListed throws.
  committed_ = true;
  FinishListed(folder_);
}

void TFileSet::Apply(const std::string &folder, const TEntries &entries) {
  std::set<std::string> folders;
  for (const auto &[name, beside] : entries) {
    const std::string target = FollowLinks(folder + name);
    const int result =
        beside.empty() ? unlink(target.c_str()) : rename((FolderOf(target) + beside).c_str(), target.c_str());
    // ENOENT is expected when an interrupted run is repeated: that entry was renamed or removed
    // the first time.
    if (result != 0 && errno != ENOENT && errno != ENOTDIR) Fail(target);
    if (DirectoryExists(FolderOf(target))) folders.insert(FolderOf(target));
  }
  for (const std::string &changed : folders) SyncFolder(changed);
}

void TFileSet::FinishListed(const std::string &folder) {
  const std::string listPath = folder + std::string(listName);
  const auto list = ReadFileIfExists(listPath);
  if (!list) return;
  TEntries entries;
  // Without its head or its end the list counts as incomplete: nothing is applied, and the list
  // itself is deleted below.
  if (list->starts_with(listHead) && list->ends_with(listEnd)) {
    std::string_view lines = *list;
    lines = lines.substr(listHead.size(), lines.size() - listHead.size() - listEnd.size());
    for (size_t end; (end = lines.find('\n')) != std::string_view::npos; lines.remove_prefix(end + 1)) {
      const std::string_view line = lines.substr(0, end);
      const std::string_view beside = line.substr(0, line.find(' '));
      // Without a space beside is the whole line, which is then skipped. Only the first space
      // separates, so names may hold spaces: "- a b.txt" removes "a b.txt".
      if (beside.size() == line.size() || !IsSafeName(line.substr(beside.size() + 1))) continue;
      if (beside == "-") entries.emplace(line.substr(2), "");
      else if (IsBesideName(beside)) entries.emplace(line.substr(beside.size() + 1), beside);
    }
  }
  // The list is deleted only after this has renamed and flushed everything. If the program ends in
  // between, the next run repeats the entries.
  Apply(folder, entries);
  // Where locks don't hold, another program may have finished it at the same moment.
  if (unlink(listPath.c_str()) != 0 && errno != ENOENT) Fail(listPath);
  // A list that came back after a power cut would remove files made since.
  SyncFolder(folder);
}

void TFileSet::Recover(const std::string &folder) {
  const TFolderLock lock(folder);
  // Has to come before DropLeftovers: the listed files of a killed program look like its leftovers
  // and would be deleted instead of brought into place.
  FinishListed(AddEndSlash(folder));
  DropLeftovers(AddEndSlash(folder));
}

// stat follows links, so a link that leads to nothing counts as missing. Pipes and devices count
// as files.
bool FileExists(const std::string &path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 && !S_ISDIR(info.st_mode);
}

void RefuseEndless(const std::string &path) {
  struct stat info;
  if (stat(path.c_str(), &info) == 0 && !S_ISREG(info.st_mode) && !S_ISDIR(info.st_mode))
    throw EFileError(path, EINVAL);
}

bool DirectoryExists(const std::string &path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

int64_t FileSize(const std::string &path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 ? info.st_size : 0;
}

int64_t FileTime(const std::string &path) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return 0;
  return int64_t{info.st_mtim.tv_sec} * 1'000'000'000 + info.st_mtim.tv_nsec;
}

int64_t TimeIn(const std::string &folder) {
  // With such a name the file is recognised as a leftover if the program is killed before the
  // unlink below.
  const std::string path = NewFileBeside(folder);
  const int made = MakeFile(path, O_WRONLY);
  if (made < 0) return 0;
  close(made);
  const int64_t time = FileTime(path);
  unlink(path.c_str());
  return time;
}

static void MakeWithParents(const std::string &folder) {
  if (folder.empty() || DirectoryExists(folder)) return;
  // Takes the slashes off the end, so that the last part is a name: "/a/b/" becomes "/a/b", with
  // the parent "/a/". The recursion ends at a folder that exists or at an empty path.
  const std::string plain = folder.substr(0, folder.find_last_not_of('/') + 1);
  MakeWithParents(FolderOf(plain));
  // Another program may make the folder after the check above, so EEXIST is accepted. Whether a
  // folder or a file is in that place shows in the next check.
  if (mkdir(plain.c_str(), 0777) == 0) ShareWithFolder(plain);
  else if (errno != EEXIST) Fail(plain);
  if (!DirectoryExists(plain)) throw EFileError(plain, ENOTDIR);
}

void ForcePath(const std::string &folder) {
  RefuseWithoutDisk(folder); // also when the empty folder is there in which it was mounted
  MakeWithParents(folder);
}

void DeleteFile(const std::string &path) {
  if (unlink(path.c_str()) != 0 && errno != ENOENT && errno != ENOTDIR) Fail(path);
}

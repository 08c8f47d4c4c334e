// Saves a campaign's files again and again: once for each system call on the way, which then fails or is never
// reached because the machine loses its power there. What follows must find all old files or all new ones.
#include "shared/Errors.h"
#include "shared/Files.h"
#include "support/TemporaryFolder.h"
#include <cerrno>
#include <cstdarg>
#include <filesystem>
#include <fstream>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

enum class Mishap { None, Error, PowerCut };
Mishap mishap = Mishap::None;
int callsLeft = 0;
std::string diskFolder;         // what the power cut hits
std::set<ino_t> *unsafeContent; // written and not flushed

constexpr int powerCutCode = 77;

/// A power cut empties every file whose content only the memory had.
[[noreturn]] void CutPower() {
  mishap = Mishap::None;
  for (const auto &entry : fs::recursive_directory_iterator(diskFolder)) {
    struct stat info;
    if (stat(entry.path().c_str(), &info) == 0 && S_ISREG(info.st_mode) && unsafeContent->contains(info.st_ino))
      fs::resize_file(entry.path(), 0);
  }
  _exit(powerCutCode);
}

/// True when this call has to fail.
bool HitsMishap() {
  if (mishap == Mishap::None || callsLeft-- > 0) return false;
  if (mishap == Mishap::PowerCut) CutPower();
  mishap = Mishap::None;
  errno = ENOSPC;
  return true;
}

ino_t InodeOf(int handle) {
  struct stat info;
  return fstat(handle, &info) == 0 ? info.st_ino : 0;
}

} // namespace

extern "C" {
int __real_open(const char *path, int flags, ...);
int __real_close(int handle);
ssize_t __real_write(int handle, const void *bytes, size_t count);
int __real_fsync(int handle);
int __real_rename(const char *from, const char *to);
int __real_unlink(const char *path);
int __real_mkdir(const char *path, mode_t mode);

int __wrap_open(const char *path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  const mode_t mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
  va_end(rest);
  return HitsMishap() ? -1 : __real_open(path, flags, mode);
}
int __wrap_close(int handle) { return HitsMishap() ? (__real_close(handle), errno = EIO, -1) : __real_close(handle); }
ssize_t __wrap_write(int handle, const void *bytes, size_t count) {
  if (HitsMishap()) return -1;
  if (mishap == Mishap::PowerCut) unsafeContent->insert(InodeOf(handle));
  return __real_write(handle, bytes, count);
}
int __wrap_fsync(int handle) {
  if (HitsMishap()) return -1;
  if (mishap == Mishap::PowerCut) unsafeContent->erase(InodeOf(handle));
  return __real_fsync(handle);
}
int __wrap_rename(const char *from, const char *to) { return HitsMishap() ? -1 : __real_rename(from, to); }
int __wrap_unlink(const char *path) { return HitsMishap() ? -1 : __real_unlink(path); }
int __wrap_mkdir(const char *path, mode_t mode) { return HitsMishap() ? -1 : __real_mkdir(path, mode); }
}

namespace {

const TFiles oldFiles = {{"Preferences.ini", "old"}, {"Html/Content.html", "old"}, {"Recipients/Recipients.txt", "old"},
                         {"Elsewhere.txt", "old"}, {"Gone.txt", "old"}};
const TFiles newFiles = {{"Preferences.ini", "new"}, {"Html/Content.html", "new"}, {"Recipients/Recipients.txt", "new"},
                         {"Elsewhere.txt", "new"}, {"Html/Included/New.png", "new"}};

} // namespace

class InterruptedSave : public testing::Test {
protected:
  std::string Campaign() const { return disk_ / "Campaign/"; }

  void WriteOldFiles() {
    fs::remove_all(Campaign());
    for (const auto &[name, content] : oldFiles) {
      ForcePath(fs::path(Campaign() + name).parent_path().string());
      std::ofstream(Campaign() + name) << content;
    }
    fs::rename(Campaign() + "Elsewhere.txt", disk_ / "Target.txt");
    fs::create_symlink("../Target.txt", Campaign() + "Elsewhere.txt");
  }

  void Save() {
    TFileSet set(Campaign());
    for (const auto &[name, content] : newFiles) set.Put(name, content);
    set.Remove("Gone.txt");
    set.Commit();
  }

  /// False when the work ended before its call number `call`.
  bool CutPowerAt(int call, const std::function<void()> &work) {
    const pid_t child = fork();
    if (child == 0) {
      std::set<ino_t> inodes;
      unsafeContent = &inodes;
      diskFolder = disk_.Path();
      callsLeft = call;
      mishap = Mishap::PowerCut;
      work();
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status));
    return WEXITSTATUS(status) == powerCutCode;
  }

  // In memory where that can be: hundreds of saves would wait for a real disk.
  TTemporaryFolder disk_{access("/dev/shm", W_OK) == 0 ? fs::path("/dev/shm") : fs::temp_directory_path()};
};

TEST_F(InterruptedSave, PowerCutLeavesOldOrNewFiles) {
  int call = 0, olds = 0, news = 0;
  for (;; ++call) {
    WriteOldFiles();
    if (!CutPowerAt(call, [&] { Save(); })) break;
    TFileSet::Recover(Campaign());
    const TFiles files = FilesBelow(Campaign());
    (files == oldFiles ? olds : news)++;
    ASSERT_TRUE(files == oldFiles || files == newFiles) << "cut at call " << call << ": " << testing::PrintToString(files);
    ASSERT_TRUE(news == 0 || files == newFiles) << "from the decision on it must be new";
  }
  EXPECT_EQ(FilesBelow(Campaign()), newFiles);
  EXPECT_GT(olds, 20);
  EXPECT_GT(news, 5);
}

TEST_F(InterruptedSave, RecoveringCanBeCutToo) {
  const auto mixed = [](const TFiles &files) {
    return files.contains("Gone.txt") != (files.at("Preferences.ini") == "old");
  };
  int half = 0;
  for (int call = 0;; ++call) {
    WriteOldFiles();
    if (!CutPowerAt(call, [&] { Save(); })) break;
    if (!mixed(FilesBelow(Campaign()))) continue;
    ++half;
    for (int later = 0; CutPowerAt(later, [&] { TFileSet::Recover(Campaign()); }); ++later) {}
    ASSERT_EQ(FilesBelow(Campaign()), newFiles) << "cut at call " << call;
  }
  EXPECT_GT(half, 0) << "no cut fell between two renames";
}

TEST_F(InterruptedSave, AFailingCallLeavesOldOrNewFiles) {
  int failures = 0;
  for (int call = 0;; ++call) {
    WriteOldFiles();
    bool failed = false;
    callsLeft = call;
    mishap = Mishap::Error;
    try {
      Save();
    } catch (const EFileError &) {
      failed = true;
    }
    const bool happened = mishap == Mishap::None;
    mishap = Mishap::None;
    if (!happened) break;
    failures += failed;
    TFileSet::Recover(Campaign());
    const TFiles files = FilesBelow(Campaign());
    ASSERT_TRUE(files == newFiles || (failed && files == oldFiles))
        << "failed at call " << call << ": " << testing::PrintToString(files);
  }
  EXPECT_GT(failures, 20);
}

// Stands between a program and the system: any call that saves a file can fail, or be the last one because the
// machine loses its power there. Included by one source of a test that is linked with InterceptedCalls.
#pragma once
#include <cerrno>
#include <cstdarg>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

enum class Mishap { None, Error, PowerCut };
Mishap mishap = Mishap::None;
int callsLeft = 0;
std::string diskFolder;                   // what the power cut hits
std::map<ino_t, uintmax_t> *flushedSizes; // of files with content that isn't flushed yet

constexpr int powerCutCode = 77;

/// A power cut takes from every file the content that only the memory had.
[[noreturn]] void CutPower() {
  mishap = Mishap::None;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(diskFolder)) {
    struct stat info;
    if (stat(entry.path().c_str(), &info) == 0 && S_ISREG(info.st_mode) && flushedSizes->contains(info.st_ino))
      std::filesystem::resize_file(entry.path(), flushedSizes->at(info.st_ino));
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

struct stat InfoOf(int handle) {
  struct stat info = {};
  fstat(handle, &info);
  return info;
}

int Flush(int handle, int (*flush)(int)) {
  if (HitsMishap()) return -1;
  if (mishap == Mishap::PowerCut) flushedSizes->erase(InfoOf(handle).st_ino);
  return flush(handle);
}

} // namespace

extern "C" {
int __real_open(const char *path, int flags, ...);
int __real_close(int handle);
ssize_t __real_write(int handle, const void *bytes, size_t count);
int __real_fsync(int handle);
int __real_fdatasync(int handle);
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
  const struct stat info = InfoOf(handle);
  if (mishap == Mishap::PowerCut) flushedSizes->emplace(info.st_ino, static_cast<uintmax_t>(info.st_size));
  return __real_write(handle, bytes, count);
}
int __wrap_fsync(int handle) { return Flush(handle, __real_fsync); }
int __wrap_fdatasync(int handle) { return Flush(handle, __real_fdatasync); }
int __wrap_rename(const char *from, const char *to) { return HitsMishap() ? -1 : __real_rename(from, to); }
int __wrap_unlink(const char *path) { return HitsMishap() ? -1 : __real_unlink(path); }
int __wrap_mkdir(const char *path, mode_t mode) { return HitsMishap() ? -1 : __real_mkdir(path, mode); }
}

/// Runs the work in a process of its own whose power fails at the call number `call`. False when the work ended before.
inline bool CutPowerAt(int call, const std::string &disk, const std::function<void()> &work) {
  const pid_t child = fork();
  if (child == 0) {
    std::map<ino_t, uintmax_t> sizes;
    flushedSizes = &sizes;
    diskFolder = disk;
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

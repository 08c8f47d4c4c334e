/*
 * Runs another program and hands out what it prints, line by line, while the caller can stop it.
 * ReadLine searches the buffer and lets Fill wait for more; once it returns false, EndedWell ends
 * the process and tells whether the output can count as whole. The destructor ends a process that
 * is still running.
 */
#include "exchange/sheets/ReadingProcess.h"
#include "base/Errors.h"
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace {
constexpr int WaitInterval = 50; // milliseconds
constexpr auto LongestSilence = std::chrono::seconds(30);
} // namespace

TReadingProcess::TReadingProcess(const std::vector<std::string> &command) {
  int ends[2];
  // Both ends close in programs started later; the copy made by adddup2 stays open in this one.
  if (pipe2(ends, O_CLOEXEC) != 0) throw ETovarelle(SystemErrorText(errno));
  std::vector<char *> arguments;
  for (const std::string &argument : command) arguments.push_back(const_cast<char *>(argument.c_str()));
  arguments.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&files, ends[1], 1);
  posix_spawn_file_actions_addopen(&files, 2, "/dev/null", O_WRONLY, 0);
  const int error = posix_spawn(&process_, arguments[0], &files, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  // Without this the pipe would never report its end, as a writer would remain here.
  close(ends[1]);
  output_ = ends[0];
  if (error == 0) return;
  // The destructor doesn't run after a throwing constructor.
  close(output_);
  throw ETovarelle(SystemErrorText(error));
}

TReadingProcess::~TReadingProcess() {
  End();
  close(output_);
}

void TReadingProcess::End() {
  if (process_ < 0) return;
  if (!atEnd_) kill(process_, SIGKILL);
  int status = 0;
  while (waitpid(process_, &status, 0) < 0 && errno == EINTR) {
  }
  // Makes further calls do nothing, so the destructor may follow EndedWell.
  process_ = -1;
  wentWell_ = WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

bool TReadingProcess::Fill(const std::function<bool()> &wait) {
  constexpr size_t blockSize = 1 << 16;
  const auto silentSince = std::chrono::steady_clock::now();
  for (pollfd ready{output_, POLLIN, 0}; poll(&ready, 1, WaitInterval) <= 0;) {
    stopped_ = wait && !wait();
    if (stopped_) return false;
    // Leaves `atEnd_` unset, so End kills the silent program and EndedWell gives false. The time
    // starts anew with each call.
    if (std::chrono::steady_clock::now() - silentSince > LongestSilence) return false;
  }
  // Drops the lines already handed out, which makes their views invalid.
  buffer_.erase(0, std::exchange(start_, 0));
  const size_t length = buffer_.size();
  buffer_.resize(length + blockSize);
  ssize_t count = 0;
  while ((count = read(output_, buffer_.data() + length, blockSize)) < 0 && errno == EINTR) {
  }
  buffer_.resize(length + static_cast<size_t>(count > 0 ? count : 0));
  atEnd_ = count <= 0;
  return !atEnd_;
}

bool TReadingProcess::ReadLine(std::string_view &line, const std::function<bool()> &wait) {
  for (size_t from = start_;;) {
    const size_t end = buffer_.find('\n', from);
    if (end != std::string::npos) {
      line = std::string_view(buffer_).substr(start_, end - start_);
      start_ = end + 1;
      return true;
    }
    const size_t searched = buffer_.size() - start_;
    if (stopped_ || atEnd_ || !Fill(wait)) return false;
    // Only new bytes are searched: 10 unread ones now lie at 0 to 9, so it goes on at 10.
    from = start_ + searched;
  }
}

bool TReadingProcess::EndedWell() {
  End();
  // After a stop by the caller the kill is no failure.
  return stopped_ || wentWell_;
}

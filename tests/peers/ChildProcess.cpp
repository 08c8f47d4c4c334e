/*
 * Starts a program as a child process, ends it, and finds or holds ports on the loopback address
 * for it. The constructor returns as soon as the process is forked, not when the server is ready,
 * so WaitForPort has to follow before the first request. Running does more than ask: it also
 * collects an ended child, and End and WaitForPort rely on that in their loops.
 */
#include "peers/ChildProcess.h"
#include "base/Files.h"
#include <arpa/inet.h>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <netinet/in.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {
sockaddr_in Loopback(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}
} // namespace

TChildProcess::TChildProcess(const std::vector<std::string> &command, const std::string &outputFile) {
  std::vector<char *> arguments;
  for (const std::string &argument : command) arguments.push_back(const_cast<char *>(argument.c_str()));
  arguments.push_back(nullptr);
  const pid_t parent = getpid();
  pid_ = fork();
  if (pid_ < 0) throw std::runtime_error("no new process");
  if (pid_ > 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // If the parent ended before prctl took effect, no signal would come any more. The child then
  // has another parent, which shows here. The number had to be taken before fork, as getpid gives
  // the child its own.
  if (getppid() != parent) _exit(1);
  const int output = open(outputFile.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
  dup2(output, 1);
  dup2(output, 2);
  execvp(arguments[0], arguments.data());
  // Reached only when execvp fails. _exit leaves out the exit handlers and buffers copied from the
  // test process, which must not run twice.
  _exit(127);
}

bool TChildProcess::Running() {
  // waitpid gives 0 while the child runs and its number once it has ended. From then on the system
  // may give that number to another process, so it is forgotten and End sends it no signal.
  if (pid_ > 0 && waitpid(pid_, nullptr, WNOHANG) == pid_) pid_ = -1;
  return pid_ > 0;
}

void TChildProcess::End(int signal) {
  if (!Running()) return;
  kill(pid_, signal);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  for (; Running(); std::this_thread::sleep_for(std::chrono::milliseconds(5)))
    if (std::chrono::steady_clock::now() > end) kill(pid_, SIGKILL); // a server may miss a signal while it starts
}

int FreePort() {
  const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = Loopback(0);
  socklen_t size = sizeof address;
  const bool bound = bind(handle, reinterpret_cast<sockaddr *>(&address), size) == 0 &&
                     getsockname(handle, reinterpret_cast<sockaddr *>(&address), &size) == 0;
  close(handle);
  if (!bound) throw std::runtime_error("no free port");
  return ntohs(address.sin_port);
}

int HoldPort(int port) {
  // Without SOCK_CLOEXEC, unlike the sockets of the other functions here, so the handle stays open
  // in programs started later.
  const int handle = socket(AF_INET, SOCK_STREAM, 0), on = 1;
  const sockaddr_in address = Loopback(port);
  setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(handle, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0 || listen(handle, 1024) != 0)
    throw std::runtime_error("port " + std::to_string(port) + " can't be held");
  return handle;
}

void WaitForPort(int port, TChildProcess &process, const std::string &outputFile) {
  const sockaddr_in address = Loopback(port);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  // A server that failed to start ends the wait at once, and its output goes into the error text.
  while (process.Running() && std::chrono::steady_clock::now() < end) {
    const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool connected = connect(handle, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0;
    close(handle);
    if (connected) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  throw std::runtime_error("nothing listens on port " + std::to_string(port) + ": " +
                           ReadFileIfExists(outputFile).value_or(""));
}

// A real server that a test starts, and that ends with the test whatever happens.
#pragma once
#include <string>
#include <sys/types.h>
#include <vector>

class TChildProcess {
public:
  /// Runs with its output and errors in the file.
  TChildProcess(const std::vector<std::string> &command, const std::string &outputFile);
  ~TChildProcess() { Terminate(); }
  TChildProcess(const TChildProcess &) = delete;
  TChildProcess &operator=(const TChildProcess &) = delete;

  /// Asks it to end and waits; who doesn't is killed after 30 seconds.
  void Terminate() { End(15); }
  /// kill -9
  void Kill() { End(9); }
  bool Running();
  pid_t Pid() const { return pid_; }

private:
  void End(int signal);
  pid_t pid_ = -1;
};

int FreePort();
/// A listening socket that child processes inherit.
int HoldPort(int port);
/// Waits until something listens on the port; throws when nothing does within 30 seconds, or the process has ended.
void WaitForPort(int port, TChildProcess &process, const std::string &outputFile);

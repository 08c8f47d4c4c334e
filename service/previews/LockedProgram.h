// Runs a program that works on a hostile message so that it can harm nothing: as an ordinary user, without a network,
// with a folder of its own as its home and else nothing but the system's programs to read, and with limits for its time,
// memory and files. When it ends, all that it started has ended.
//
// The system must let ordinary users make namespaces; bubblewrap and util-linux do the work.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

/// In seconds.
struct TProcessorTime {
  double Used = 0;
  double Waited = 0; // for its turn, while others were served
  bool IsStarved() const { return Waited > Used; }
};

struct TLockedRun {
  std::string Folder;                   // "/work" to the program
  std::vector<std::string> Command;     // begins with the program
  std::string Program;                  // a file from elsewhere: "/program"
  std::chrono::seconds LongestTime{30}; // three times as long on a machine that has no time for it
  int64_t MostMemory = int64_t{3} << 30;
  /// Called several times a second; true ends it, as done.
  std::function<bool(const TProcessorTime &time)> IsDone = {};
};

enum class LockedEnd { Done, Failed, TooLong, TooLarge, Stopped };
LockedEnd RunLocked(const TLockedRun &run, const std::stop_token &stop);

/// Whether the system lets programs be locked in. Tries it once.
bool CanLockIn();

/// A folder that only the locked program and this one can read; it goes with this object.
class TLockedFolder {
public:
  TLockedFolder();
  ~TLockedFolder();
  TLockedFolder(const TLockedFolder &) = delete;
  TLockedFolder &operator=(const TLockedFolder &) = delete;
  /// Ends with "/".
  const std::string &Path() const { return path_; }
  /// What killed services have left: it holds people's messages.
  static void DeleteLeft();
  void Write(const std::string &name, std::string_view content) const;

private:
  std::string path_;
};

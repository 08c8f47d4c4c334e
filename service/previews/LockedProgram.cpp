/*
 * Runs a command inside bubblewrap, watches it from outside and ends its whole process tree.
 * RunLocked leaves the work to Run, which builds the command line with CommandOf, spawns it with
 * Start and then polls for its exit, a stop request and the limits, measured by UsageOf from
 * /proc. If the loop ends for another reason than the child's own exit, EndAll clears up. The
 * folder of a TLockedFolder is the program's /work and also holds the user file and the log, so it
 * must exist before a run and outlive it.
 */
#include "service/previews/LockedProgram.h"
#include "base/Errors.h"
#include "base/Files.h"
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <map>
#include <set>
#include <spawn.h>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Must be the same number as in the setpriv words of CommandOf, or the program couldn't use the
// files that are given to it here.
constexpr uid_t nobody = 65534;
// The first number after the three standard streams. Start opens the program's file at it, and
// CommandOf tells bwrap to read there.
constexpr int programHandle = 3;
constexpr std::string_view folderPrefix = "tovarelle-shown-";
constexpr size_t longestLog = 2000;
constexpr const char *largestFile = "--fsize=268435456";

constexpr const char *userFile = ".user", *logFile = ".log";

/// What programs read besides /usr.
constexpr const char *readable[] = {"/bin",
                                    "/sbin",
                                    "/lib",
                                    "/lib32",
                                    "/lib64",
                                    "/etc/alternatives",
                                    "/etc/ld.so.cache",
                                    "/etc/fonts",
                                    "/etc/mime.types",
                                    "/etc/thunderbird",
                                    "/etc/libreoffice",
                                    "/etc/chromium",
                                    "/etc/chromium.d",
                                    "/etc/X11"};

// Each tool sets one thing and then replaces itself by the words after it, so the order is that of
// nesting. The child that Start returns thus becomes bwrap itself, which EndAll relies on.
std::vector<std::string> CommandOf(const TLockedRun &run) {
  std::vector<std::string> words = {"nice", "-n", "5", "choom", "-n", "1000", "--"};
  const auto add = [&](std::initializer_list<std::string> more) { words.insert(words.end(), more); };
  // Only root may change its user; for anybody else these words would fail, and the program keeps
  // the service's own user.
  if (geteuid() == 0) add({"setpriv", "--reuid=65534", "--regid=65534", "--clear-groups", "--no-new-privs"});
  // Inherited by all that starts later. The file limit is for each file, 268435456 bytes or 256
  // MiB, not for their sum.
  add({"prlimit", "--core=0", largestFile, "--nofile=4096"});
  // The network goes first, and by itself: bubblewrap would ask for one that is up, which a locked-in service can't give.
  add({"unshare", "-cn", "bwrap", "--unshare-user", "--unshare-pid", "--unshare-ipc", "--unshare-uts",
       "--unshare-cgroup-try", "--die-with-parent", "--new-session", "--clearenv", "--ro-bind", "/usr", "/usr"});
  // The "try" form passes over paths that this system doesn't have, where the plain one would end
  // the run.
  for (const char *path : readable) add({"--ro-bind-try", path, path});
  add({"--ro-bind", run.Folder + userFile, "/etc/passwd"}); // some programs don't start for somebody without a name
  // By its bytes: an ordinary user may not see the folder where it lies.
  if (!run.Program.empty()) add({"--perms", "0755", "--ro-bind-data", std::to_string(programHandle), "/program"});
  // Only /work outlasts the run, as it is the real folder; what is written to /tmp goes with the
  // namespace.
  add({"--proc", "/proc", "--dev", "/dev", "--tmpfs", "/tmp", "--bind", run.Folder, "/work", "--chdir", "/work"});
  add({"--setenv", "HOME", "/work", "--setenv", "PATH", "/usr/bin:/bin", "--setenv", "LANG", "C.UTF-8"});
  words.insert(words.end(), run.Command.begin(), run.Command.end());
  return words;
}

/// Root's own one may be private, and then another user doesn't reach it.
std::filesystem::path TemporaryFolder() { return geteuid() == 0 ? "/tmp" : std::filesystem::temp_directory_path(); }

/// It has its own process group, so that it can be ended with all before the lock.
pid_t Start(const std::vector<std::string> &words, const std::string &log, const std::string &program) {
  // These point into the strings of words, which must stay unchanged until the spawn has returned.
  std::vector<char *> arguments;
  for (const std::string &word : words) arguments.push_back(const_cast<char *>(word.c_str()));
  arguments.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  // The child carries these out in order: the log must be open before 2 becomes its copy, and the
  // program is opened after everything from 3 up is closed, or it would be closed too.
  posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_addopen(&files, 1, log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
  posix_spawn_file_actions_adddup2(&files, 1, 2);
  posix_spawn_file_actions_addclosefrom_np(&files, programHandle);
  if (!program.empty()) posix_spawn_file_actions_addopen(&files, programHandle, program.c_str(), O_RDONLY, 0);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, usual;
  sigemptyset(&none);
  sigemptyset(&usual);
  // A signal that is ignored here would stay ignored in the new program, so these go back to their
  // defaults.
  for (const int signal : {SIGPIPE, SIGTERM, SIGINT}) sigaddset(&usual, signal);
  posix_spawnattr_setsigmask(&attributes, &none); // the service waits for its signals
  posix_spawnattr_setsigdefault(&attributes, &usual);
  // 0 makes the child's own id that of the group, which lets EndAll reach the group as -child.
  posix_spawnattr_setpgroup(&attributes, 0);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  pid_t child = -1;
  const int error = posix_spawnp(&child, arguments[0], &files, &attributes, arguments.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return error == 0 ? child : -1;
}

struct TUsage {
  TProcessorTime time;
  int64_t memory = 0;

  // A thread that has ended meanwhile has no file to read, so both numbers stay 0 and add nothing.
  void AddThread(const std::filesystem::path &thread) {
    std::ifstream file(thread / "schedstat");
    double used = 0, waited = 0; // nanoseconds
    file >> used >> waited;
    time.Used += used / 1e9;
    time.Waited += waited / 1e9;
  }
};

using TProcesses = std::map<pid_t, std::pair<pid_t, int64_t>>; // parent and pages

TProcesses Processes() {
  TProcesses processes;
  std::error_code ignored;
  for (const auto &entry : std::filesystem::directory_iterator("/proc", ignored)) {
    const std::string name = entry.path().filename();
    pid_t id = 0;
    // Only names that are a number to their last character are processes; "self" or "sys" is
    // passed over.
    if (std::from_chars(name.data(), name.data() + name.size(), id).ptr != name.data() + name.size()) continue;
    std::ifstream file(entry.path() / "stat");
    std::string line;
    if (!std::getline(file, line) || line.rfind(')') == std::string::npos) continue;
    std::istringstream fields(line.substr(line.rfind(')') + 2)); // a name may hold anything
    const std::vector<std::string> values(std::istream_iterator<std::string>(fields), {});
    // Counted from the state, which follows the name and is field 3 of the line: the parent is
    // field 4, so 4 - 3 = 1, and the resident pages are field 24, so 24 - 3 = 21.
    constexpr size_t parent = 1, pages = 21;
    if (values.size() > pages)
      processes[id] = {static_cast<pid_t>(std::atoi(values[parent].c_str())), std::atoll(values[pages].c_str())};
  }
  return processes;
}

/// Of a process and all that it started.
TUsage UsageOf(pid_t root) {
  TUsage all;
  std::error_code ignored;
  const TProcesses processes = Processes();
  for (const auto &[id, process] : processes) {
    pid_t at = id;
    // Climbs from parent to parent: with root 10, a process 30 started by 20, itself started by
    // 10, is counted. The walk ends at 0 or 1, and after 50 steps whatever the snapshot holds.
    for (int depth = 0; at != root && at > 1 && depth < 50; ++depth) {
      const auto found = processes.find(at);
      at = found == processes.end() ? 0 : found->second.first;
    }
    if (at != root) continue;
    // Pages that several processes share are counted for each of them, so the sum may be above
    // what is really taken.
    all.memory += process.second * sysconf(_SC_PAGESIZE);
    for (const auto &thread : std::filesystem::directory_iterator("/proc/" + std::to_string(id) + "/task", ignored))
      all.AddThread(thread.path());
  }
  return all;
}

/// Returns when nothing of it is left: all others end with the first one inside, and the last one outside waits for that.
void EndAll(pid_t child) {
  // The child of bwrap is the first process of the new namespace, and the kernel kills the others
  // there when that one dies.
  for (const auto &[id, process] : Processes())
    if (process.first == child) kill(id, SIGKILL);
  // At least two seconds, 200 times 10 ms, for bwrap to notice and to be reaped.
  for (int i = 0; i < 200; ++i) {
    if (waitpid(child, nullptr, WNOHANG) == child) return;
    std::this_thread::sleep_for(10ms);
  }
  kill(-child, SIGKILL); // it hadn't locked itself in yet
  waitpid(child, nullptr, 0);
}

} // namespace

static LockedEnd Run(const TLockedRun &run, const std::stop_token &stop) {
  const auto begun = std::chrono::steady_clock::now();
  const pid_t child = Start(CommandOf(run), run.Folder + logFile, run.Program);
  if (child < 0) return LockedEnd::Failed;
  std::optional<LockedEnd> end;
  // Looks for an exit 40 times a second, but measures only at each tenth step, about every 250 ms,
  // because that reads all of /proc.
  for (int step = 1, status = 0; !end; ++step) {
    std::this_thread::sleep_for(25ms);
    // The child is reaped here, so this returns without EndAll: its id may already belong to
    // another process.
    if (waitpid(child, &status, WNOHANG) == child)
      return WIFEXITED(status) && WEXITSTATUS(status) == 0 ? LockedEnd::Done : LockedEnd::Failed;
    if (stop.stop_requested()) end = LockedEnd::Stopped;
    if (end || step % 10 != 0) continue;
    const TUsage usage = UsageOf(child);
    // Limits go before IsDone, so a run that breaks one isn't called done. With 10 s used and 20 s
    // waited the program is starved, and a LongestTime of 30 s becomes 90 s.
    if (usage.memory > run.MostMemory) end = LockedEnd::TooLarge;
    else if (std::chrono::steady_clock::now() - begun > run.LongestTime * (usage.time.IsStarved() ? 3 : 1))
      end = LockedEnd::TooLong;
    else if (run.IsDone && run.IsDone(usage.time)) end = LockedEnd::Done;
  }
  EndAll(child);
  return *end;
}

LockedEnd RunLocked(const TLockedRun &run, const std::stop_token &stop) {
  const LockedEnd end = Run(run, stop);
  // Indexed by LockedEnd, so both must keep the same order. An end whose text is empty is returned
  // without a line in the log.
  constexpr const char *reasons[] = {"", "failed", "took too long", "needed too much memory", ""};
  if (*reasons[static_cast<int>(end)] == '\0') return end;
  std::ifstream log(run.Folder + logFile);
  std::string words(std::istreambuf_iterator<char>(log), {});
  // The end of the log tells most about a failure: of 5000 bytes the first 3000 go.
  if (words.size() > longestLog) words.erase(0, words.size() - longestLog);
  fmt::print(stderr, "{} {}\n{}\n", run.Command.front(), reasons[static_cast<int>(end)], words);
  return end;
}

bool CanLockIn() {
  // Tried at the first call, while other threads that ask wait for it; the answer then holds until
  // the service ends.
  static const bool can = [] {
    try {
      const TLockedFolder folder;
      // Without a line in the service's log: who has no bubblewrap has no fault to look for.
      return Run({.Folder = folder.Path(), .Command = {"touch", "/work/x"}}, {}) == LockedEnd::Done;
    } catch (const std::exception &error) { // the temporary folder is full, say: all else goes on
      fmt::print(stderr, "No previews: {}\n", error.what());
      return false;
    }
  }();
  return can;
}

void TLockedFolder::DeleteLeft() {
  std::error_code ignored;
  for (const auto &entry : std::filesystem::directory_iterator(TemporaryFolder(), ignored)) {
    const std::string name = entry.path().filename();
    if (!name.starts_with(folderPrefix)) continue;
    // The number stops at the dash, so "tovarelle-shown-4711-aB3dE9" gives 4711, the process that
    // made the folder.
    const pid_t owner = std::atoi(name.c_str() + folderPrefix.size());
    // Signal 0 sends nothing and only asks. Any error but ESRCH, such as a missing permission,
    // means that the owner still runs, and its folder stays.
    if (owner > 0 && kill(owner, 0) != 0 && errno == ESRCH) std::filesystem::remove_all(entry.path(), ignored);
  }
}

TLockedFolder::TLockedFolder() {
  std::string name = TemporaryFolder() / (std::string(folderPrefix) + std::to_string(getpid()) + "-XXXXXX");
  // Fills in the six X in name itself and makes the folder for its owner alone.
  if (!mkdtemp(name.data())) throw EFileError(name, errno);
  path_ = name + "/";
  // Root's folder would be closed to the user that setpriv changes to.
  if (geteuid() == 0 && chown(path_.c_str(), nobody, nobody) != 0) throw EFileError(path_, errno);
  const uid_t user = geteuid() == 0 ? nobody : geteuid();
  // The line that CommandOf shows as /etc/passwd; its user id must be the one the program runs
  // with. Needs path_, so it comes last.
  Write(userFile, "mail:x:" + std::to_string(user) + ":" + std::to_string(user) + "::/work:/bin/sh\n");
}

TLockedFolder::~TLockedFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

void TLockedFolder::Write(const std::string &name, std::string_view content) const {
  std::ofstream file(path_ + name, std::ios::binary);
  // The flush brings a full disk to light here and not unseen in the destructor of the stream.
  if (!(file << content << std::flush)) throw EFileError(path_ + name, errno);
  if (geteuid() == 0 && chown((path_ + name).c_str(), nobody, nobody) != 0) throw EFileError(path_ + name, errno);
}

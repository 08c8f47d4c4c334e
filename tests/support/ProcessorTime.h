// How much the program works, for tests that it rests.
#pragma once
#include <QEventLoop>
#include <QTimer>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>
#include <string>
#include <unistd.h>
#include <vector>

/// The parents of all processes.
inline std::map<pid_t, pid_t> ParentsOfProcesses() {
  std::map<pid_t, pid_t> parents;
  for (const auto &entry : std::filesystem::directory_iterator("/proc")) {
    const pid_t process = std::atoi(entry.path().filename().c_str());
    std::string stat;
    if (!process || !std::getline(std::ifstream(entry.path() / "stat"), stat)) continue;
    std::istringstream rest(stat.substr(stat.rfind(')') + 1)); // a name may hold blanks
    char state = 0;
    rest >> state >> parents[process];
  }
  return parents;
}

/// This process and those of its web pages.
inline std::vector<pid_t> ProcessesOfProgram() {
  const std::map<pid_t, pid_t> parents = ParentsOfProcesses();
  std::vector<pid_t> own;
  for (const auto &[process, parent] : parents) {
    pid_t ancestor = process;
    while (ancestor > 1 && ancestor != getpid()) ancestor = parents.contains(ancestor) ? parents.at(ancestor) : 0;
    if (ancestor == getpid()) own.push_back(process);
  }
  return own;
}

/// What the program uses while it is left alone for so many milliseconds.
inline double ProcessorTimeIn(int milliseconds) {
  const auto usedBy = [](pid_t process) -> std::optional<double> { // milliseconds; none of one that has ended
    clockid_t clock{};
    timespec used{};
    if (clock_getcpuclockid(process, &clock) || clock_gettime(clock, &used)) return {};
    return double(used.tv_sec) * 1000 + double(used.tv_nsec) / 1e6;
  };
  std::map<pid_t, std::optional<double>> before; // reading all processes takes longer than a program at rest
  for (const pid_t process : ProcessesOfProgram()) before[process] = usedBy(process);
  QEventLoop loop;
  QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
  loop.exec();
  double time = 0;
  for (const auto &[process, used] : before)
    if (const auto now = usedBy(process); now && used) time += *now - *used;
  return time;
}

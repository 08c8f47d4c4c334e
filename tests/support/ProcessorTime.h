// How much the program works, for tests that it rests.
#pragma once
#include <QEventLoop>
#include <QTimer>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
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

/// What they have used so far, in milliseconds.
inline double ProcessorTimeOf(const std::vector<pid_t> &processes) {
  double time = 0;
  for (const pid_t process : processes) {
    clockid_t clock{};
    timespec used{};
    if (clock_getcpuclockid(process, &clock) || clock_gettime(clock, &used)) continue;
    time += double(used.tv_sec) * 1000 + double(used.tv_nsec) / 1e6;
  }
  return time;
}

/// What the program uses while it is left alone for so many milliseconds.
inline double ProcessorTimeIn(int milliseconds) {
  const std::vector<pid_t> processes = ProcessesOfProgram(); // reading them all takes longer than a program at rest
  const double before = ProcessorTimeOf(processes);
  QEventLoop loop;
  QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
  loop.exec();
  return ProcessorTimeOf(processes) - before;
}

// Of the machine: a clock that goes on while it sleeps, and that nobody sets.
#pragma once
#include <chrono>
#include <ctime>

inline std::chrono::nanoseconds TimeSinceStart() {
  timespec now{};
  clock_gettime(CLOCK_BOOTTIME, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

// How long work takes, for benchmarks.
#pragma once
#include <chrono>

template <class TWork> double Seconds(const TWork &work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

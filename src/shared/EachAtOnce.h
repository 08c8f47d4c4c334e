// The same work on many things, shared out between threads.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <thread>
#include <vector>

/// Calls work(0) to work(count - 1) on so many threads, and returns when all are done. `work` doesn't throw.
template <class TWork> void EachAtOnce(size_t count, size_t threads, const TWork &work) {
  std::atomic<size_t> next = 0;
  const auto take = [&] {
    for (size_t i = next++; i < count; i = next++) work(i);
  };
  std::vector<std::jthread> others;
  for (size_t i = 1; i < std::min(threads, count); ++i) others.emplace_back(take);
  take();
}

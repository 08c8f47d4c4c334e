// The same work on many things, shared out between threads.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <exception>
#include <thread>
#include <vector>

/// Calls work(0) to work(count - 1) on so many threads, and returns when all are done. What one of them throws ends the
/// others after their present one, and is thrown here.
template <class TWork> void EachAtOnce(size_t count, size_t threads, const TWork &work) {
  std::atomic<size_t> next = 0;
  std::atomic_flag hasFailed;
  std::exception_ptr failure;
  const auto take = [&] {
    try {
      for (size_t i = next++; i < count; i = next++) work(i);
    } catch (...) {
      next = count;
      if (!hasFailed.test_and_set()) failure = std::current_exception();
    }
  };
  {
    std::vector<std::jthread> others;
    for (size_t i = 1; i < std::min(threads, count); ++i) others.emplace_back(take);
    take();
  }
  if (failure) std::rethrow_exception(failure);
}

/// A long range is worth several threads: each gets a part of neighbours. A short one is a single part.
inline size_t PartsOf(size_t count) {
  constexpr size_t worthAThread = 20'000, mostThreads = 8;
  return std::clamp<size_t>(count / worthAThread, 1, mostThreads);
}

/// Calls work(part, first, end) for the parts of the numbers from 0 to count - 1, all at once.
template <class TWork> void EachPart(size_t count, const TWork &work) {
  const size_t parts = PartsOf(count);
  EachAtOnce(parts, parts, [&](size_t part) { work(part, part * count / parts, (part + 1) * count / parts); });
}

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

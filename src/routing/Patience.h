// How long a server that says nothing is waited for: its token stops the request then.
#pragma once
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>

class TPatience {
public:
  explicit TPatience(std::chrono::milliseconds time)
      : clock_([this, time](const std::stop_token &ended) {
          std::mutex mutex;
          std::unique_lock lock(mutex);
          std::condition_variable_any().wait_for(lock, ended, time, [] { return false; });
          late_.request_stop();
        }) {}
  std::stop_token Token() const { return late_.get_token(); }

private:
  std::stop_source late_;
  std::jthread clock_; // ends first
};

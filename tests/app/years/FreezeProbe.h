// How long the windows of a program stand still: the longest time between two rounds of its event loop. It also looks
// while a modal window has a loop of its own. On a busy machine others take a part of that time: how much of it the
// thread of the windows worked itself stands beside it.
#pragma once
#include "support/WaitUntil.h"
#include <QApplication>
#include <QTimer>
#include <chrono>
#include <ctime>

class TFreezeProbe {
public:
  struct TTimes {
    double Frozen = 0, Worked = 0, All = 0; // seconds
  };

  TFreezeProbe() {
    look_.setTimerType(Qt::PreciseTimer);
    QObject::connect(&look_, &QTimer::timeout, [this] { Look(); });
  }
  /// Runs it, and what it posts, until the program is at rest.
  template <class TWork> TTimes Measure(const TWork &work) {
    longest_ = {};
    worked_ = 0;
    const auto begin = looked_ = busy_ = TClock::now();
    workedBefore_ = Worked();
    look_.start(Interval);
    work();
    Look();
    busy_ = looked_;
    WaitUntil([this] { return looked_ - busy_ > AtRest; }, 600'000);
    look_.stop();
    const auto seconds = [](TClock::duration time) { return std::chrono::duration<double>(time).count(); };
    return {seconds(longest_), worked_, seconds(busy_ - begin)};
  }

private:
  using TClock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds Interval{2}, Moment{20}, AtRest{400};

  /// By this thread.
  static double Worked() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
  }
  void Look() {
    const auto now = TClock::now();
    const double worked = Worked();
    if (now - looked_ > longest_) {
      longest_ = now - looked_;
      worked_ = worked - workedBefore_;
    }
    if (now - looked_ > Moment || QApplication::activeModalWidget()) busy_ = now;
    looked_ = now;
    workedBefore_ = worked;
  }
  QTimer look_;
  TClock::time_point looked_, busy_;
  TClock::duration longest_{};
  double worked_ = 0, workedBefore_ = 0;
};

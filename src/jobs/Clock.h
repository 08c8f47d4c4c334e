// The time, and one bell to wake at. What waits for minutes or days takes one, so that tests needn't: theirs has a Start
// that keeps the call until they want it.
#pragma once
#include <QTimer> // first: the generator of Qt's code stumbles over the standard headers else

#include "shared/Dates.h"
#include <chrono>
#include <functional>

class TClock {
public:
  virtual ~TClock() = default;
  virtual TDateTime Now() const { return TDateTime::Now(); }
  /// Calls once, later, in the place of an earlier call that hasn't come yet.
  virtual void Start(std::chrono::milliseconds after, std::function<void()> call) {
    timer_.disconnect();
    timer_.setSingleShot(true);
    QObject::connect(&timer_, &QTimer::timeout, &timer_, std::move(call));
    timer_.start(after);
  }
  virtual void Stop() { timer_.stop(); }

private:
  QTimer timer_;
};

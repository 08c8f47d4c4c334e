// Waits in a window test until something holds. Runs a real event loop: QTest::qWaitFor sleeps between its
// rounds, which makes web views, whose engine works in many small steps, several seconds slower.
#pragma once
#include <QEventLoop>
#include <QTimer>

template <class TCondition> bool WaitUntil(const TCondition &holds, int milliseconds = 30000) {
  if (holds()) return true;
  QEventLoop loop;
  QTimer check, giveUp;
  QObject::connect(&check, &QTimer::timeout, [&] {
    if (holds()) loop.exit(1);
  });
  QObject::connect(&giveUp, &QTimer::timeout, &loop, [&] { loop.exit(0); });
  check.start(2);
  giveUp.start(milliseconds);
  return loop.exec() == 1 || holds();
}

/*
 * Raises SIGTERM and then SIGHUP in a running event loop and checks that Ending is emitted once,
 * nobody is asked and the loop ends with 0; after ten seconds a timer gives up with 1.
 */
#include "app/EndOfSession.h"
#include <QApplication>
#include <QSessionManager>
#include <QTimer>
#include <csignal>
#include <gtest/gtest.h>

TEST(EndOfSession, ASignalTellsEverybodyBeforeTheProgramEnds) {
  for (const int number : {SIGTERM, SIGHUP}) {
    TEndOfSession end;
    int told = 0, asked = 0;
    end.AskPerson = [&] { return ++asked; };
    QObject::connect(&end, &TEndOfSession::Ending, [&] { ++told; });
    QTimer::singleShot(0, [&] { raise(number); });
    QTimer::singleShot(10'000, &end, [] { QApplication::exit(1); });
    EXPECT_EQ(QApplication::exec(), 0);
    EXPECT_EQ(told, 1);
    EXPECT_EQ(asked, 0) << "there may be no person";
  }
}

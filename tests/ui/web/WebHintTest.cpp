/*
 * Checks that a hint appears after a while if the mouse stays near, with its text escaped for rich
 * text, and goes or never comes when the person does something else.
 */
#include "ui/web/WebHint.h"
#include "support/WaitUntil.h"
#include <QCursor>
#include <QTest>
#include <QTextDocument>
#include <QToolTip>
#include <QWidget>
#include <gtest/gtest.h>

TEST(WebHint, AppearsWhenTheMouseStaysAndGoesWithAKey) {
  QWidget window;
  window.show();
  QApplication::setActiveWindow(&window);
  QCursor::setPos(100, 100);
  WbShowHint("Seats < 10: \"full\"", 5000);
  // Moving 14 pixels still counts as staying; further down, 15 pixels count as having left.
  QCursor::setPos(114, 100);
  EXPECT_TRUE(WaitUntil([] { return QToolTip::isVisible(); }, 5000));
  EXPECT_TRUE(QToolTip::text().contains("Seats &lt; 10"));
  EXPECT_TRUE(Qt::mightBeRichText(QToolTip::text())) << "else people would read &quot;";
  QTest::keyClick(&window, Qt::Key_Shift);
  EXPECT_TRUE(WaitUntil([] { return !QToolTip::isVisible(); }));

  QCursor::setPos(100, 100);
  WbShowHint("Moved away", 5000);
  QCursor::setPos(100, 115);
  // Here the wait is meant to run out: the hint must stay away for the whole 1.5 seconds.
  EXPECT_FALSE(WaitUntil([] { return QToolTip::isVisible(); }, 1500));
}

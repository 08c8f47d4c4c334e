#include "RunningProgram.h"
#include <QAbstractButton>
#include <QTest>

TEST_F(TProgramTest, TheTabKeyReachesThePageAndComesBack) {
  TPerson person;
  person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
  TRunningProgram program;
  QApplication::setActiveWindow(&program.Window);
  const auto sideBar = program.Window.findChild<QWidget *>("pnlButtons");
  sideBar->findChild<QAbstractButton *>("TBXItemDestinataires")->setFocus();
  bool left = false, back = false;
  for (int press = 0; press < 30 && !back; ++press) {
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    const bool inside = sideBar->isAncestorOf(QApplication::focusWidget());
    left |= !inside;
    back = left && inside;
  }
  EXPECT_TRUE(back);
}

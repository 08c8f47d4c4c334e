/*
 * Walks through the window with the Tab key to find places that would hold the focus for good. The
 * fixture starts the program and finds the side bar. One test leaves the side bar and returns to
 * it; the other opens the tabs of each page and presses on until the focus is in the side bar.
 */
#include "RunningProgram.h"
#include <QAbstractButton>
#include <QTabBar>
#include <QTest>
#include <optional>

class TabKey : public TProgramTest {
protected:
  void SetUp() override {
    TProgramTest::SetUp();
    TPerson person;
    person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
    program.emplace();
    QApplication::setActiveWindow(&program->Window);
    sideBar = program->Window.findChild<QWidget *>("pnlButtons");
  }
  std::optional<TRunningProgram> program;
  QWidget *sideBar = nullptr;
};

TEST_F(TabKey, TheTabKeyReachesThePageAndComesBack) {
  sideBar->findChild<QAbstractButton *>("TBXItemDestinataires")->setFocus();
  bool left = false, back = false;
  for (int press = 0; press < 30 && !back; ++press) {
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    const bool inside = sideBar->isAncestorOf(QApplication::focusWidget());
    left |= !inside;
    // Counts only after the focus has been outside, since the first presses may just move from
    // button to button within the side bar.
    back = left && inside;
  }
  EXPECT_TRUE(back);
}

/// Of each tab, from what has the focus when it is opened.
TEST_F(TabKey, TheTabKeyLeavesEveryTab) {
  int tabs = 0;
  for (QAbstractButton *page : sideBar->findChildren<QAbstractButton *>()) {
    if (!page->isCheckable() || !page->isVisible() || !page->objectName().startsWith("TBXItem")) continue;
    page->click();
    QCoreApplication::processEvents();
    for (QTabBar *bar : program->Window.findChildren<QTabBar *>()) {
      // Visibility is asked again at each step; a hidden bar adds nothing to tabs, while the tabs
      // skipped below are counted too.
      for (int tab = 0; bar->isVisible() && tab < bar->count(); ++tab, ++tabs) {
        if (QStringList{"Header", "Design", "HTML", "Text"}.contains(bar->tabText(tab))) continue; // people write there
        bar->setCurrentIndex(tab);
        QCoreApplication::processEvents();
        QWidget *focus = program->Window.focusWidget();
        // The names of the widgets passed, told when the focus never arrives.
        std::string way;
        for (int press = 0; press < 80 && !(focus && sideBar->isAncestorOf(focus)); ++press) {
          QTest::keyClick(focus ? focus : &program->Window, Qt::Key_Tab);
          focus = program->Window.focusWidget();
          way += (focus ? focus->objectName().toStdString() : "none") + " ";
        }
        EXPECT_TRUE(focus && sideBar->isAncestorOf(focus))
            << page->objectName().toStdString() << ", " << bar->tabText(tab).toStdString() << ": " << way;
      }
    }
  }
  // Keeps the test from passing when hardly any tabs were found.
  EXPECT_GT(tabs, 8);
}

/*
 * Checks with a small page of three tabs that a tab whose MayLeave refuses stays open, whether the
 * change comes from a click or from ShowTab, and that Entered tells just of tabs really reached.
 */
#include "workspace/windows/MainPage.h"
#include "RunningProgram.h"
#include "ui/DrawTab.h"
#include <QTabBar>

namespace {

/// A page that holds on while something in it is wrong.
class TStubbornPage : public TMainPage {
public:
  explicit TStubbornPage(TWorkspace &workspace) : TMainPage("MessagePage", workspace) {
    for (const auto tab : {"tsHeader", "tsText", "tsLinks"}) AddTab(new QWidget, tab);
    TradControls();
  }
  void Entered() override { EnteredTabs.push_back(ActiveTab()); }
  bool MayLeave() override { return !Wrong; }
  QTabBar &Bar() { return *Tabs().tabBar(); }

  bool Wrong = false;
  std::vector<std::string> EnteredTabs;
};

} // namespace

TEST_F(TProgramTest, ATabThatHoldsOnStays) {
  TPerson person;
  person.Then([](QWidget &question) { Press(question, Qt::Key_Return); });
  TRunningProgram program;
  TStubbornPage page(program.Workspace);
  page.show();
  const auto clickTab = [&](int tab) {
    QTest::mouseClick(&page.Bar(), Qt::LeftButton, {}, page.Bar().tabRect(tab).center());
  };
  EXPECT_EQ(page.Bar().tabText(1), "Text");
  clickTab(1);
  EXPECT_EQ(page.ActiveTab(), "tsText");
  // From here both ways of changing have to fail without a call of Entered.
  page.Wrong = true;
  clickTab(2);
  page.ShowTab("tsLinks");
  EXPECT_EQ(page.ActiveTab(), "tsText");
  page.Wrong = false;
  page.ShowTab("tsLinks");
  // The two refused changes have left no entry, and the repeated ShowTab has left just one.
  EXPECT_EQ(page.EnteredTabs, (std::vector<std::string>{"tsText", "tsLinks"}));
}

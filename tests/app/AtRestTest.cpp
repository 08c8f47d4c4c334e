// A program that nobody uses uses no processor: on no page and tab, with people or without.
#include "RunningProgram.h"
#include "app/Pages.h"
#include "campaign/Campaign.h"
#include "support/ProcessorTime.h"
#include "ui/DrawTab.h"

class AtRest : public TProgramTest, public testing::WithParamInterface<bool> {};

TEST_P(AtRest, NoPageUsesTheProcessor) {
  TPerson person;
  person.Then([](QWidget &question) {
    if (!GetParam()) Click(question, "Choice1");
    Click(question, "OkBut");
  });
  if (!GetParam()) person.Then([](QWidget &prompt) { Click(prompt, "OkBut"); });
  QApplication::setCursorFlashTime(0);
  TRunningProgram program;
  ASSERT_EQ(program.Workspace.Campaign.Recipients.GetCount() > 0, GetParam());
  for (const auto &page : Pages()) {
    ASSERT_TRUE(program.Window.ShowPage(page.name));
    std::vector<std::string> names;
    for (TDrawTab *bar : program.Window.findChildren<TDrawTab *>())
      for (int i = 0; bar->isVisible() && i < bar->count(); ++i)
        if (bar->isTabVisible(i)) names.push_back(bar->widget(i)->objectName().toStdString());
    for (const std::string &tab : names) {
      program.Window.ShowPage(page.name, tab);
      // What a page does when it is opened comes to an end.
      EXPECT_TRUE(WaitUntil([] { return ProcessorTimeIn(100) < 1; }, 20'000) || ProcessorTimeIn(2000) < 20)
          << page.name << " " << tab;
      EXPECT_TRUE(ProcessorTimeIn(1000) < 10 || ProcessorTimeIn(2000) < 20) << page.name << " " << tab;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(With, AtRest, testing::Values(true, false),
                         [](const auto &info) { return info.param ? "People" : "Nobody"; });

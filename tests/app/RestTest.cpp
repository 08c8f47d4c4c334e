// A program that nobody uses uses no processor, whatever it shows.
#include "RunningProgram.h"
#include "app/Pages.h"
#include "campaign/Campaign.h"
#include "support/ProcessorTime.h"
#include <algorithm>
#include <optional>

class Rest : public TProgramTest {};

TEST_F(Rest, EachPageRestsWithAndWithoutPeople) {
  constexpr int time = 2000, most = 20;                                     // milliseconds
  std::optional<TPerson> person(std::in_place);                             // who would look for windows all the time
  person->Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
  TRunningProgram program;
  person.reset();
  QApplication::setCursorFlashTime(0);
  TDataList &list = program.Workspace.Campaign.Recipients;
  for (const bool hasPeople : {true, false}) {
    if (!hasPeople) list.Clear();
    for (const auto &page : Pages()) {
      ASSERT_TRUE(program.Window.ShowPage(page.name)) << page.name;
      // What the page began when it was shown comes to its end first. And the same work takes longer while others use the
      // machine, but not always: what never rests is never cheap.
      double used = ProcessorTimeIn(time);
      for (int more = 0; more < 10 && used >= most; ++more) used = std::min(used, ProcessorTimeIn(time));
      std::printf("%s %.1f\n", page.name, used);
      EXPECT_LT(used, most) << page.name << (hasPeople ? " with people" : " without people");
    }
  }
}

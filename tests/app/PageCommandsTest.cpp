// The menu bar stays when the page changes: its commands work on what is seen, or are disabled.
#include "RunningProgram.h"
#include "deliverability/Blacklists.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "ui/grids/SeekBar.h"
#include <QMenu>
#include <QTest>

// Starts the program with the sample campaign and gives the tests two ways to reach menu items by
// component name: IsOffered asks whether an item is enabled, Run triggers it. The menu itself need
// not be opened on the screen.
class PageCommands : public TProgramTest {
protected:
  void SetUp() override {
    TProgramTest::SetUp();
    person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
    program = std::make_unique<TRunningProgram>();
  }
  /// As it is offered once its menu is open.
  bool IsOffered(const char *item) const {
    // Emitting the signal by hand lets whatever is connected to it bring the items up to date;
    // isEnabled could otherwise tell the state of an earlier page.
    emit program->Window.findChild<QMenu *>("TBXDestinataires")->aboutToShow();
    return program->Window.findChild<QAction *>(item)->isEnabled();
  }
  void Run(const char *item) const {
    // QAction::trigger does nothing on a disabled action, so a command that isn't offered has to
    // fail here rather than pass unnoticed.
    ASSERT_TRUE(IsOffered(item)) << item;
    program->Window.findChild<QAction *>(item)->trigger();
    TRunningProgram::Settle();
  }
  // Declared before program, so that it is destroyed after it and is there during the whole life
  // of the window.
  TPerson person;
  std::unique_ptr<TRunningProgram> program;
};

TEST_F(PageCommands, TheMenuOfTheRecipientsWorksOnThePageThatIsSeen) {
  TRecipients &recipients = program->Workspace.Recipients;
  const int all = recipients.List().GetCount();
  Run("TBXMarkAll");
  EXPECT_EQ(recipients.View.MarkedCount(), all);

  program->Window.ShowPage("nbpResultats", "tsResults");
  // The two pages keep separate marks: all recipients are marked in View and none in ResultsView,
  // and the commands below change the second alone.
  EXPECT_EQ(recipients.ResultsView.MarkedCount(), 0);
  Run("aLastRecipient");
  EXPECT_TRUE(WaitUntil([&] { return recipients.GetCurrent() == recipients.List().Get(all - 1); }));
  Run("Marquerlaslection1");
  EXPECT_EQ(recipients.ResultsView.MarkedRows(), std::vector{recipients.List().Get(all - 1)});
  Run("TBXMarkNone");
  EXPECT_EQ(recipients.View.MarkedCount(), all) << "the other page keeps its marks";
  for (const char *item : {"Supprimerlaslection1", "Supprimerleslignesmarques1", "Insrerundestinataire1"})
    EXPECT_FALSE(IsOffered(item)) << item;

  program->Window.ShowPage("nbpMessage");
  for (const char *item : {"Supprimerlaslection1", "TBXMarkAll", "TBXDomainIdx", "aLastRecipient", "TBXShowSeek1"})
    EXPECT_FALSE(IsOffered(item)) << item;
  EXPECT_TRUE(IsOffered("TBXSrcText")) << "it leads to its page";

  program->Window.ShowPage("nbpDestinataires");
  EXPECT_TRUE(IsOffered("Supprimerlaslection1"));
}

TEST_F(PageCommands, TheSearchKeyOpensTheSearchOfEachPage) {
  TBlacklists &lists = program->Workspace.Blacklists;
  lists.Load();
  lists.Blacklist.Edited.Paste({}, "no@x.example"); // an empty list has no search
  lists.DirtyWorkAll(TBlacklists::Question::None);  // saved: leaving the page asks nothing
  lists.Refresh(lists.Blacklist);
  lists.Blacklist.Edited.Rows.SetDirty(false);
  for (const char *page : {"nbpDestinataires", "nbpResultats", "nbpFiltres"}) {
    ASSERT_TRUE(program->Window.ShowPage(page));
    TRunningProgram::Settle();
    // Counts the visible search bars of the whole window. The key has worked when the number
    // differs from the one taken before, whichever page the bar belongs to.
    const auto seen = [&] {
      const QList<TSeekBar *> bars = program->Window.findChildren<TSeekBar *>();
      return std::count_if(bars.begin(), bars.end(), [](const TSeekBar *bar) { return bar->isVisible(); });
    };
    const auto before = seen();
    QTest::keyClick(&program->Window, Qt::Key_F, Qt::ControlModifier);
    EXPECT_TRUE(WaitUntil([&] { return seen() != before; })) << page;
  }
}

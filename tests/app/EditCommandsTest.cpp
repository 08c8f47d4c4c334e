// Edit commands go to the text that has the cursor, searching never writes, and one command begins at a time.
#include "RunningProgram.h"
#include "campaign/Campaign.h"
#include "deliverability/Blacklists.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include <QClipboard>
#include <QLineEdit>
#include <QMenuBar>
#include <QTest>

class EditCommands : public TProgramTest {
protected:
  void SetUp() override {
    TProgramTest::SetUp();
    // The answer is laid ready before the program is made, because the question can come up while
    // it starts.
    person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
    program = std::make_unique<TRunningProgram>();
    program->Workspace.Options.NetProgress = false;
    TBlacklists &lists = program->Workspace.Blacklists;
    // One address is stored in the blocklist without a question, so that the tests start with a
    // list that isn't dirty and has a row to lose.
    lists.Load();
    lists.Blacklist.Edited.Paste({}, "no@x.example");
    lists.DirtyWorkAll(TBlacklists::Question::None);
  }
  void AddPeople() const {
    TDataList &list = program->Workspace.Campaign.Recipients;
    list.BeginUpdate();
    for (const char *address : {"a@x.example", "b@x.example", "c@x.example"})
      list.InsertLine(list.GetCount(), "").SetField(list.GetFieldByContent(ContentKind::Email), address);
    list.EndUpdate();
    TRunningProgram::Settle();
  }
  void SelectAllPeople() const {
    for (TRecipientsView *view : program->Window.findChildren<TRecipientsView *>())
      if (view->isVisible()) view->Grid().SelectAll();
  }
  // What a stray edit could change, in one string: the message as source and as text, the
  // recipients line by line, and the number of rows in the blocklist. Tests compare it before and
  // after.
  std::string Contents() const {
    TWorkspace &workspace = program->Workspace;
    std::string all = workspace.Campaign.Content.GetSource() + workspace.Campaign.Content.GetText();
    for (int i = 0; i < workspace.Recipients.List().GetCount(); ++i)
      all += workspace.Recipients.List().Get(i).Getline();
    return all + std::to_string(workspace.Blacklists.Blacklist.Edited.Rows.GetCount());
  }
  /// The field for what is to be found, with the cursor in it.
  QLineEdit *Search() const {
    // The key goes to the widget with the focus, as a real one would, and to the window only if
    // there is none. The result is null when no line edit has the focus after three seconds, so
    // callers check it.
    QTest::keyClick(QApplication::focusWidget() ? QApplication::focusWidget() : &program->Window, Qt::Key_F,
                    Qt::ControlModifier);
    TRunningProgram::Settle();
    WaitUntil([] { return qobject_cast<QLineEdit *>(QApplication::focusWidget()); }, 3000);
    return qobject_cast<QLineEdit *>(QApplication::focusWidget());
  }
  TPerson person;
  std::unique_ptr<TRunningProgram> program;
};

TEST_F(EditCommands, GoToTheFieldWithTheCursor) {
  // The same three commands have other names on other pages, so each case lists its own in the
  // order cut, paste, delete.
  const struct {
    const char *page, *tab;
    std::vector<const char *> cutPasteDelete;
  } cases[] = {{"nbpDestinataires", "", {"TBXCut", "TBXPaste", "TBXDelete"}},
               {"nbpFiltres", "", {"aEditCut", "aEditPaste", "aLineDelete"}},
               {"nbpMessage", "tsWysiwyg", {"EditMenuCutItem", "EditMenuPasteItem", "EditMenuDeleteItem"}},
               {"nbpMessage", "tsSource", {"EditMenuCutItem", "EditMenuPasteItem", "EditMenuDeleteItem"}},
               {"nbpMessage", "tsText", {"EditMenuCutItem", "EditMenuPasteItem", "EditMenuDeleteItem"}}};
  for (const auto &[page, tab, commands] : cases) {
    SCOPED_TRACE(std::string(page) + " " + tab);
    ASSERT_TRUE(program->Window.ShowPage(page, tab));
    TRunningProgram::Settle();
    const std::string before = Contents();
    QLineEdit *const field = Search();
    ASSERT_NE(field, nullptr);
    const auto run = [&](const char *command) {
      // A disabled action ignores trigger(), and menus may bring their items up to date when they
      // are about to show, so they are told first, as if somebody opened them.
      for (QMenu *menu : program->Window.menuBar()->findChildren<QMenu *>()) emit menu->aboutToShow();
      for (QAction *action : program->Window.findChild<QMenu *>("EditItem")->actions())
        if (action->objectName() == command) action->trigger();
      TRunningProgram::Settle();
    };
    field->setText("a@x.example");
    field->selectAll();
    run(commands[0]);
    EXPECT_EQ(field->text(), "");
    EXPECT_EQ(QApplication::clipboard()->text(), "a@x.example");
    run(commands[1]);
    EXPECT_EQ(field->text(), "a@x.example");
    field->selectAll();
    run(commands[2]);
    EXPECT_EQ(field->text(), "");
    // Insert, pressed in the search field, must not reach the page behind it; together with the
    // three commands it leaves the contents as they were.
    Press(*field, Qt::Key_Insert);
    TRunningProgram::Settle();
    EXPECT_EQ(Contents(), before);
  }
}

TEST_F(EditCommands, SavingAsksNothingAboutTheBlocklist) {
  TBlacklists &lists = program->Workspace.Blacklists;
  lists.Blacklist.Edited.Paste({}, "also@x.example");
  ASSERT_TRUE(lists.IsDirty());
  // The question for the campaign's name is given up; the blocklist must no longer be dirty all
  // the same.
  person.Then([](QWidget &name) { name.close(); }); // of the sample campaign
  Press(program->Window, Qt::Key_S, Qt::ControlModifier);
  TRunningProgram::Settle();
  EXPECT_FALSE(lists.IsDirty());
}

TEST_F(EditCommands, ASecondSearchOverwritesNothing) {
  for (const auto &[page, tab] :
       {std::pair("nbpDestinataires", ""), {"nbpMessage", "tsText"}, {"nbpMessage", "tsSource"}}) {
    SCOPED_TRACE(std::string(page) + " " + tab);
    ASSERT_TRUE(program->Window.ShowPage(page, tab));
    TRunningProgram::Settle();
    const std::string before = Contents();
    for (const char *text : {"e", "a"}) {
      QLineEdit *const field = Search();
      ASSERT_NE(field, nullptr);
      // The text of the last search comes back selected, so typing replaces it: the second round
      // looks for "a" and not for "ea".
      EXPECT_EQ(field->selectedText(), field->text());
      QTest::keyClicks(field, text);
      Press(*field, Qt::Key_Return);
      TRunningProgram::Settle();
    }
    EXPECT_EQ(Contents(), before);
  }
}

TEST_F(EditCommands, WhatWasChosenBehindAQuestionDoesntBegin) {
  ASSERT_TRUE(program->Window.ShowPage("nbpDestinataires"));
  AddPeople();
  const int all = program->Workspace.Recipients.List().GetCount();
  SelectAllPeople();
  person.Then([](QWidget &question) {
    EXPECT_EQ(question.objectName(), "msgform");
    WaitUntil([] { return false; }, 100); // another window would come now
    EXPECT_EQ(QApplication::activeModalWidget(), &question);
    Click(question, "NoBut");
  });
  // Both commands are chosen before the event loop runs again. The deletion asks first, and while
  // its question is open the second command must not bring up a window of its own. No is answered,
  // so the number of people stays.
  program->Window.findChild<QAction *>("Supprimerlaslection1")->trigger();
  program->Window.menuBar()->findChild<QAction *>("TBXOpenCampaign")->trigger(); // before the program gets round to it
  TRunningProgram::Settle();
  EXPECT_EQ(program->Workspace.Recipients.List().GetCount(), all);
}

TEST_F(EditCommands, DeletingMeansPeopleAndNotTheirPlaces) {
  ASSERT_TRUE(program->Window.ShowPage("nbpDestinataires"));
  AddPeople();
  TDataList &list = program->Workspace.Campaign.Recipients;
  const int all = list.GetCount(), email = list.GetFieldByContent(ContentKind::Email);
  SelectAllPeople();
  // Each selected row gets another address while the question is open. Yes then meets people who
  // weren't chosen, so none may go: deleting by row number would empty the list.
  person.Then([&](QWidget &question) { // others come in, in the same rows
    for (int i = 0; i < all; ++i) list.Get(i).SetField(email, "other" + std::to_string(i) + "@x.example");
    Click(question, "YesBut");
  });
  program->Window.findChild<QAction *>("Supprimerlaslection1")->trigger();
  TRunningProgram::Settle();
  EXPECT_EQ(list.GetCount(), all);
}

TEST_F(EditCommands, TheLastClickInTheSideBarCounts) {
  ASSERT_TRUE(program->Window.ShowPage("nbpMessage"));
  // Both clicks come before the window has settled, and the second must win.
  for (const char *button : {"TBXItemResultats", "TBXItemDestinataires"}) Click(program->Window, button);
  EXPECT_TRUE(WaitUntil([&] { return program->Window.ActivePage() == "nbpDestinataires"; }, 3000))
      << program->Window.ActivePage();
}

TEST_F(EditCommands, KeysOfAPageWorkAfterALookIntoAMenu) {
  ASSERT_TRUE(program->Window.ShowPage("nbpDestinataires", ""));
  TRunningProgram::Settle();
  for (int time = 0; time < 2; ++time) { // Qt hands an ambiguous key to one after the other
    // With the focus on the menu bar, Search() sends Ctrl+F there, and the page's command must
    // still answer.
    program->Window.menuBar()->setFocus(Qt::MenuBarFocusReason);
    ASSERT_EQ(QApplication::focusWidget(), program->Window.menuBar());
    EXPECT_NE(Search(), nullptr) << time;
  }
}

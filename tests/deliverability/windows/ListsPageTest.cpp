#include "deliverability/windows/ListsPage.h"
#include "base/Files.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/windows/BounceCausesPage.h"
#include "deliverability/windows/CausesView.h"
#include "deliverability/windows/GroupsView.h"
#include "deliverability/windows/ListGrid.h"
#include "deliverability/windows/ListView.h"
#include "deliverability/windows/PoolView.h"
#include "exchange/lists/ExportWindow.h"
#include "shared/Loc.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QTest>
#include <gmock/gmock.h>

using testing::ElementsAre;

class ListsPage : public TWindowTest {
protected:
  void SetUp() override {
    workspace.CopyDataFiles();
    folder = workspace.Folders.Blacklists = disk / "lists/";
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/"));
    AddToBlacklist(folder + ListName::DefaultEmails, {"a@x.example", "b@y.example", "c@y.example"});
    AddToBlacklist(folder + ListName::DefaultDomains, {"z.example"});
  }
  void Show() {
    page = std::make_unique<TListsPage>(workspace);
    page->resize(960, 640);
    page->show();
    page->Entered();
    QApplication::setActiveWindow(page.get());
    QCoreApplication::processEvents();
  }
  /// The list of the tab that is seen.
  TListView &View() const {
    for (TListView *view : page->findChildren<TListView *>())
      if (view->isVisible()) return *view;
    throw std::logic_error("no list is seen");
  }
  void Run(const char *name) {
    QAction &action = *View().Action(name);
    ASSERT_TRUE(WaitUntil([&] { return action.isEnabled(); })) << name;
    action.trigger();
    QCoreApplication::processEvents();
  }
  std::vector<std::string> Shown() const {
    std::vector<std::string> entries;
    QCoreApplication::processEvents();
    for (int row = 0; row < View().Grid().GetRowCount(); ++row)
      entries.emplace_back(View().Grid().GetRow(row).GetField(0));
    return entries;
  }
  void Key(int key, Qt::KeyboardModifiers keys = {}) {
    QCoreApplication::processEvents();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key(key), keys);
    QCoreApplication::processEvents();
  }

  std::string folder;
  std::unique_ptr<TListsPage> page;
};

TEST_F(ListsPage, WhoTicksEntriesAndDeletesMeansThem) {
  Show();
  TListGrid &grid = View().Grid();
  const auto tick = [&](int row) { grid.GetRow(row).SetFlag(RowFlag::Marked, true); };
  tick(0);
  grid.SetSelectedRow(1);
  ask.Answer(TAnswer{.closed = true}); // the ticked one, or the other?
  Run("aLineDelete");
  EXPECT_EQ(Shown().size(), 3U);
  tick(2);
  grid.SetSelectedRow(2);
  Run("aLineDelete");
  EXPECT_THAT(Shown(), ElementsAre("b@y.example"));
}

/// The lists lie beside each other, and one customer is entered in a moment.
TEST_F(ListsPage, APersonAmongTheDomainsIsAskedAbout) {
  Show();
  workspace.Blacklists.OpenBlacklist(folder + ListName::DefaultDomains);
  ask.Answer(Modal::Yes); // these people only
  Run("aLineInsert");
  QTest::keyClicks(QApplication::focusWidget(), "ann@post.example");
  Key(Qt::Key_Return);
  EXPECT_TRUE(
      WaitUntil([&] { return ReadFile(folder + ListName::DefaultEmails).find("ann@post") != std::string::npos; }));
  EXPECT_EQ(ReadFile(folder + ListName::DefaultDomains).find("post.example"), std::string::npos);
  EXPECT_THAT(Shown(), testing::Contains("ann@post.example"));
}

TEST_F(ListsPage, AListIsEditedWithTheKeyboardAlone) {
  Show();
  View().Grid().setFocus();
  View().Grid().SetSelectedRow(1);
  Key(Qt::Key_Delete);
  EXPECT_THAT(Shown(), ElementsAre("a@x.example", "c@y.example"));
  Key(Qt::Key_Insert);
  ASSERT_EQ(View().Grid().GetSelectMode(), SelectMode::Editing);
  QTest::keyClicks(QApplication::focusWidget(), "new@x.example");
  Key(Qt::Key_Return);
  EXPECT_THAT(Shown(), ElementsAre("a@x.example", "new@x.example", "c@y.example"));
  QApplication::clipboard()->setText("d@x.example\ne@x.example");
  Key(Qt::Key_V, Qt::ControlModifier);
  EXPECT_EQ(Shown().size(), 5u);
  Run("aEditSave");
  TDataList file;
  LoadList(file, folder + ListName::DefaultEmails);
  EXPECT_EQ(file.GetCount(), 5);
}

TEST_F(ListsPage, AnEntryThatBlocksNobodyIsUnderlined) {
  Show();
  const auto isUnderlined = [this] {
    const QImage picture = View().Grid().viewport()->grab().toImage();
    for (int y = 0; y < picture.height(); ++y)
      for (int x = 0; x < picture.width(); ++x)
        if (picture.pixelColor(x, y) == Colors().danger) return true;
    return false;
  };
  EXPECT_FALSE(isUnderlined());
  for (const std::string entry : {"angela@web", "angela@web.example"}) {
    View().Grid().OnSetStringCell(*View().Grid().EmailCol(), 0, entry);
    EXPECT_EQ(isUnderlined(), entry == "angela@web");
  }
}

TEST_F(ListsPage, ANewEntryOfALongListIsInSight) {
  std::vector<std::string> entries;
  for (int i = 0; i < 100; ++i) entries.push_back("person" + std::to_string(i) + "@x.example");
  AddToBlacklist(folder + ListName::DefaultEmails, entries);
  Show();
  Run("aLineInsert");
  const TListGrid &grid = View().Grid();
  ASSERT_EQ(grid.GetSelectedRow(), 103);
  EXPECT_TRUE(grid.viewport()->rect().contains(grid.visualRect(grid.currentIndex())));
}

TEST_F(ListsPage, RowsAreSortedAndMarked) {
  Show();
  Run("TriDroiteGauche");
  EXPECT_THAT(Shown(), ElementsAre("a@x.example", "b@y.example", "c@y.example"));
  Run("TriDecroissant");
  EXPECT_THAT(Shown(), ElementsAre("c@y.example", "b@y.example", "a@x.example"));
  EXPECT_FALSE(View().Action("aMarkInvert")->isEnabled()) << "nothing is marked";
  View().Grid().SelectRows(0, 1);
  Run("aMarkSel");
  Run("aMarkInvert");
  Run("aMarkDeleteMarked");
  EXPECT_THAT(Shown(), ElementsAre("c@y.example", "b@y.example"));
}

TEST_F(ListsPage, ManyEntriesAreDeletedAfterAQuestionWithTheirNumber) {
  std::vector<std::string> entries;
  for (int i = 0; i < 30; ++i) entries.push_back("person" + std::to_string(i) + "@x.example");
  AddToBlacklist(folder + ListName::DefaultEmails, entries);
  Show();
  ask.Answer(Modal::No);
  Run("aEditSelectAll");
  Run("aLineDelete");
  EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("33"));
  EXPECT_EQ(Shown().size(), 33u);
  ask.Answer(Modal::Yes);
  Run("aLineDelete");
  EXPECT_EQ(Shown().size(), 0u);
}

TEST_F(ListsPage, UnsavedChangesAreAskedAboutAndThenThePersonStays) {
  Show();
  View().Grid().SetSelectedRow(0);
  Run("aLineDelete");
  ask.Answer(TAnswer{.closed = true});
  page->ShowTab("tsBounces");
  EXPECT_EQ(page->ActiveTab(), "tsSelLists");
  EXPECT_EQ(Shown().size(), 2u) << "closing the question changes nothing";
  ask.Answer(Modal::No);
  page->ShowTab("tsBounces");
  EXPECT_EQ(page->ActiveTab(), "tsSelLists");
  EXPECT_EQ(Shown().size(), 3u) << "abandoned";
  page->ShowTab("tsBounces");
  EXPECT_EQ(page->ActiveTab(), "tsBounces");
}

TEST_F(ListsPage, WhoLeavesAQuestionLosesNoChange) {
  Show();
  View().Grid().SetSelectedRow(0);
  Run("aLineDelete");
  ask.Answer(TAnswer{.closed = true});
  EXPECT_FALSE(page->MayClose());
  ask.Answer(TAnswer{.closed = true});
  workspace.Blacklists.OpenBlacklist("");
  EXPECT_EQ(Shown().size(), 2u);
}

TEST_F(ListsPage, AnotherPageIsReachedOnceTheChangesAreSavedOrAbandoned) {
  Show();
  for (const int answer : {Modal::Cancel, Modal::No, Modal::Yes}) {
    View().Grid().SetSelectedRow(0);
    Run("aLineDelete");
    answer == Modal::Cancel ? ask.Answer(TAnswer{.closed = true}) : ask.Answer(answer);
    EXPECT_EQ(page->MayLeave(), answer != Modal::Cancel);
  }
  EXPECT_TRUE(page->MayLeave()) << "and nobody is asked again";
}

TEST_F(ListsPage, ChoosingAListOpensItAndItsTickIsTheCampaigns) {
  Show();
  auto &pool = *page->findChild<TPoolView *>();
  pool.setFocus();
  Key(Qt::Key_Down);
  ASSERT_TRUE(WaitUntil([&] { return Shown().size() == 1; }));
  EXPECT_FALSE(View().Action("aIndexDomain")->isEnabled());
  Key(Qt::Key_Space);
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_EQ(ask.Asked.back(), Loc("qsUnselectLastBlacklistType"));
  EXPECT_TRUE(pool.IsChecked(*pool.GetCol(0), 1));
}

TEST_F(ListsPage, EachBounceTabKeepsItsGroupsSearchAndChoice) {
  ChangeList(folder + ListName::Bounces, [&](TDataList &rows) {
    for (const char *line : {"a@x.example\t¤POP¤\t\t20240101", "b@y.example\t¤POP¤\t\t20240101",
                             "c@x.example\tC1\t5.1.1\t20240101", "d@x.example\tC1\t452\t20240101"})
      rows.AddLine(line);
    return true;
  });
  Show();
  page->ShowTab("tsBounces");
  Run("aIndexDomain");
  auto &groups = *View().findChild<TGroupsView *>();
  ASSERT_TRUE(groups.isVisible());
  groups.SelectKeyValue("y.example");
  EXPECT_THAT(Shown(), ElementsAre("b@y.example"));
  Run("aShowHideSeekBar");

  page->ShowTab("tsRoutingBounces");
  EXPECT_THAT(Shown(), ElementsAre("c@x.example", "d@x.example"));
  EXPECT_FALSE(View().findChild<TGroupsView *>()->isVisible());
  EXPECT_FALSE(View().findChild<TSeekBar *>()->isVisible());
  View().Grid().SetSelectedRow(1);
  auto &causes = *View().findChild<TCausesView *>();
  causes.setFocus();
  causes.SetSelectedRow(0);
  Key(Qt::Key_Space);
  EXPECT_THAT(Shown(), ElementsAre("d@x.example"));
  Key(Qt::Key_Space);
  View().Grid().SetSelectedRow(1);

  page->ShowTab("tsBounces");
  EXPECT_THAT(Shown(), ElementsAre("b@y.example"));
  EXPECT_TRUE(View().findChild<TSeekBar *>()->isVisible());
  page->ShowTab("tsRoutingBounces");
  EXPECT_EQ(View().Grid().GetSelectedRow(), 1);
}

TEST_F(ListsPage, ListsLeaveInTheWordsOfPeople) {
  ChangeList(folder + ListName::Bounces, [](TDataList &bounces) {
    const TBounceColumns columns(bounces);
    const TRow row = bounces.AddLine("");
    row.SetField(columns.Email, "a@x.example");
    row.SetField(columns.Source, ListSource::Pop);
    row.SetField(columns.Date, "20241224");
    return true;
  });
  ChangeList(folder + ListName::Abuses, [](TDataList &abuses) {
    abuses.AddLine("z@x.example\t¤FILE¤\t\t20241225");
    return true;
  });
  Show();
  const std::string file = disk / "list.csv";
  const auto exported = [&](const char *tab) {
    DeleteFile(file);
    page->ShowTab(tab);
    QCoreApplication::processEvents();
    TPerson person;
    person.Then([&](QWidget &wizard) { ExportCsv(wizard, file); });
    View().findChild<QAction *>("aExportAll")->trigger();
    EXPECT_TRUE(WaitUntil([&] { return FileExists(file) && !QApplication::activeModalWidget(); }, 10000));
    return ExportedText(file);
  };
  EXPECT_EQ(exported("tsSelLists"), "Email\r\na@x.example\r\nb@y.example\r\nc@y.example\r\n");
  EXPECT_EQ(exported("tsBounces"),
            "Email;Source;Bounce date\r\na@x.example;" + Loc("qsMailAccount") + ";12/24/2024\r\n");
  EXPECT_EQ(exported("tsAbuses"), "Email;Complaint campaign;Complaint type;Complaint date\r\nz@x.example;" +
                                      Loc("qsFile") + ";" + Loc("qsna") + ";12/25/2024\r\n");
}

TEST_F(ListsPage, DeletingABounceLeavesThoseOfTheRoutingService) {
  ChangeList(folder + ListName::Bounces, [&](TDataList &rows) {
    rows.AddLine("a@x.example\t¤POP¤\t\t20240101");
    rows.AddLine("a@x.example\t\t\t20240101");
    rows.AddLine("a@x.example\tC1\t550\t20240101");
    return true;
  });
  Show();
  page->ShowTab("tsBounces");
  View().Grid().SetSelectedRow(0);
  Run("aLineDelete");
  EXPECT_TRUE(Shown().empty());
  EXPECT_EQ(workspace.Blacklists.Bounces.Edited.Rows.GetCount(), 1);
}

TEST_F(ListsPage, TheOptionsSayWhenBouncesAreForgotten) {
  const std::string file = workspace.Folders.ApplicationData() + "Options.Ini";
  WriteFile(file, "[Options]\r\nKept=1\r\n");
  TBounceCausesPage causes(workspace);
  const auto boxes = causes.findChildren<QCheckBox *>();
  const auto days = causes.findChildren<TNumberEdit *>();
  ASSERT_EQ(boxes.size(), 6);
  EXPECT_TRUE(boxes[0]->isChecked() && days[0]->value() == 30) << "a full mailbox is emptied";
  boxes[0]->setChecked(false);
  EXPECT_FALSE(days[0]->isEnabled());
  boxes[0]->setChecked(true);
  days[0]->setValue(45);
  causes.Apply();
  const TIni options = TIni::FromFile(file);
  EXPECT_EQ(options.ReadString("BouncesCauses", "rc_MailboxFull"), "1\xA4"
                                                                   "45");
  EXPECT_TRUE(options.ReadBool("Options", "Kept"));
}

#include "crm/FilterTexts.h"
#include "crm/windows/AddFilterOption.h"
#include "crm/windows/ContactImports.h"
#include "crm/windows/ContactPanel.h"
#include "crm/windows/ExportForm.h"
#include "crm/windows/GroupTree.h"
#include "crm/windows/ManagerWindow.h"
#include "crm/windows/ViewFilter.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/ListChange.h"
#include "exchange/lists/ExportWindow.h"
#include "recipients/Recipients.h"
#include "shared/Greetings.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "support/CutOff.h"
#include "ui/ToolRow.h"
#include "workspace/Campaigns.h"
#include "workspace/windows/SelCmpFrame.h"
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QTreeWidget>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class MainCRMTest : public TWindowTest {
protected:
  MainCRMTest() { FillStore(*this); }
  std::unique_ptr<TMainCRM> Open() {
    auto window = std::make_unique<TMainCRM>(workspace, history);
    EXPECT_TRUE(window->Open());
    window->show();
    QTest::qWait(80);
    return window;
  }
  TContactHistory history;
  static TContactsGrid &Grid(TMainCRM &window) { return *window.findChild<TContactsGrid *>(); }
  static std::string Cell(TMainCRM &window, int row, ContactField field) {
    return std::string(Grid(window).GetRow(row).GetField(static_cast<int>(field)));
  }
  static TRow RowOf(TMainCRM &window, std::string_view email) {
    for (const TRow row : Grid(window).Table().Rows())
      if (row.GetField(static_cast<int>(ContactField::Email)) == email) return row;
    ADD_FAILURE() << email;
    return {};
  }
  static void Close(TMainCRM &window) {
    window.close();
    QTest::qWait(50);
  }
  /// Chooses a command and answers the dialog that it opens.
  static void Answer(TMainCRM &window, const char *command, std::function<void(QWidget &dialog)> answer) {
    TPerson person;
    person.Then(std::move(answer));
    Trigger(window, command);
    ASSERT_TRUE(WaitUntil([] { return !QApplication::activeModalWidget(); }));
    QTest::qWait(100);
  }
  /// What a second program reads in the file.
  std::vector<std::string> Stored(const std::string &sql, int columns = 1) {
    TDatabase database(workspace.Folders.Crm + TCRM::FileName);
    std::vector<std::string> rows;
    TStatement statement = database.Prepare(sql);
    for (bool more = statement.Run(); more; more = statement.Next()) {
      std::string row;
      for (int i = 0; i < columns; ++i) row.append(i ? "|" : "").append(statement.Text(i));
      rows.push_back(row);
    }
    return rows;
  }
};

TEST_F(MainCRMTest, WhileNobodyIsThereItSaysInEachLanguageHowPeopleComeIn) {
  DeleteFile(workspace.Folders.Crm + TCRM::FileName);
  for (const auto language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    const auto window = Open();
    window->resize(window->minimumSize());
    QCoreApplication::processEvents();
    const auto text = window->findChild<QLabel *>("lblEmptyText");
    EXPECT_TRUE(text->isVisible());
    EXPECT_EQ(text->text().toStdString(), Loc("MainCRM.lblEmptyText.Caption"));
    EXPECT_EQ(CutOff(*text->parentWidget()), "") << language;
  }
}

TEST_F(MainCRMTest, ShowsWhatPeopleDidSinceTheirCampaignCameIn) {
  TSentCampaign spring(workspace.Folders.Campaigns + "Spring/", "anna@x.example\t\t\r\nbob@x.example\t\t\r\n");
  ASSERT_TRUE(spring.Document.Save(spring.Document.Folder, ask));
  spring.SetHits({{"anna@x.example", "202607011030", -1},
                  {"anna@x.example", "202607021030", -1},
                  {"bob@x.example", "202607011030", -1}});
  workspace.CampaignIds.AddCIDIfNeeded(spring.Document.Preferences.CampaignId, spring.Document.Folder);
  for (int time = 0; time < 2; ++time) {
    const int windows = ask.Windows;
    const auto window = Open();
    EXPECT_EQ(ask.Windows > windows, time == 0) << "they are read once";
    Grid(*window).SetSelectedRow(Grid(*window).getRowIndex(RowOf(*window, "anna@x.example")));
    window->findChild<TContactPanel *>()->setCurrentIndex(1);
    const auto hits = window->findChild<QTreeWidget *>("DVActivite");
    EXPECT_TRUE(WaitUntil([&] { return hits->topLevelItemCount() == 2; }));
  }
}

/// Letters typed onto a chosen cell or into a field below, a deleted person, a group: the keys take them back, also when
/// the window was closed meanwhile.
TEST_F(MainCRMTest, WhatPeopleDidIsTakenBack) {
  const auto undo = [](TMainCRM &window) {
    Press(window, Qt::Key_Z, Qt::ControlModifier);
    QTest::qWait(20);
  };
  {
    const auto window = Open();
    window->activateWindow();
    TContactsGrid &grid = Grid(*window);
    EXPECT_FALSE(window->findChild<QAction *>("AcUndo")->isEnabled());
    grid.SetSelectedRow(0);
    grid.SetSelectedCol(*grid.getColByField(static_cast<int>(ContactField::LastName)));
    grid.setFocus();
    for (const char letter : std::string("Falsch\r")) QTest::keyClick(window->focusWidget(), letter);
    EXPECT_EQ(Cell(*window, 0, ContactField::LastName), "Falsch");
    undo(*window);
    EXPECT_EQ(Cell(*window, 0, ContactField::LastName), "Müller");
    Press(*window, Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
    QTest::qWait(20);
    EXPECT_EQ(Cell(*window, 0, ContactField::LastName), "Falsch");

    TypeInto(*window, "ENom", "Feld");
    undo(*window); // within the field: its own letters
    EXPECT_NE(window->findChild<QLineEdit *>("ENom")->text(), "Feld");
    TypeInto(*window, "ENom", "Feld");
    Press(*window, Qt::Key_Tab);
    QTest::qWait(20);
    EXPECT_EQ(Cell(*window, 0, ContactField::LastName), "Feld");
    undo(*window);
    EXPECT_EQ(window->findChild<QLineEdit *>("ENom")->text(), "Falsch");

    ask.Answer(Modal::Yes);
    Trigger(*window, "AcRemoveSelected");
    ask.AnswerText("Friends");
    Trigger(*window, "AcRootGroup");
    EXPECT_EQ(window->findChild<TGroupTree *>()->topLevelItemCount(), 2);
    Close(*window);
  }
  const auto window = Open();
  EXPECT_EQ(Grid(*window).GetRowCount(), 2);
  Trigger(*window, "AcUndo");
  EXPECT_EQ(window->findChild<TGroupTree *>()->topLevelItemCount(), 1);
  Trigger(*window, "AcUndo");
  EXPECT_EQ(Grid(*window).GetRowCount(), 3);
  EXPECT_EQ(window->findChild<QLineEdit *>("ENom")->text(), "Falsch") << "who came back is shown";
  TDatabase(workspace.Folders.Crm + TCRM::FileName).Execute("UPDATE CONTACT SET Nom = 'Other' WHERE IDCo = 0");
  ask.Asked.clear();
  Trigger(*window, "AcUndo");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("Somebody else")));
  EXPECT_THAT(Stored("SELECT Nom FROM CONTACT WHERE IDCo = 0"), ElementsAre("Other"));
}

TEST_F(MainCRMTest, WhatIsTooLargeToTakeBackSaysSo) {
  const auto window = Open();
  std::string text = "Email";
  for (int i = 0; i <= TCRM::Few; ++i) text += "\r\n" + std::to_string(i) + "@x.example";
  const std::string file = workspace.Folders.Crm + "people.csv";
  WriteFile(file, text);
  ask.AnswerFile(file);
  {
    TPerson person;
    person.Then([](QWidget &dialog) { Click(dialog, "OkBut"); });
    Trigger(*window, "AcSrcText");
    ASSERT_TRUE(WaitUntil([&] { return Grid(*window).GetRowCount() > TCRM::Few; }, 20000));
  }
  const std::string word = Loc("qsCRMHistoryEnded");
  EXPECT_THAT(ask.Asked.back(), HasSubstr(word));
  EXPECT_FALSE(window->findChild<QAction *>("AcUndo")->isEnabled());
  Grid(*window).SelectRows(0, Grid(*window).GetRowCount() - 1);
  QTest::qWait(80);
  ask.Answer(Modal::Yes);
  Trigger(*window, "AcRemoveSelected");
  EXPECT_EQ(Grid(*window).GetRowCount(), 0);
  EXPECT_THAT(ask.Asked.back(), HasSubstr(Loc("qsCRMForGood"))) << "once, and before";
}

TEST_F(MainCRMTest, ColumnsStayAsTheyWereArranged) {
  const auto width = [](TMainCRM &window, ContactField field) {
    return Grid(window).getColByField(static_cast<int>(field))->GetWidth();
  };
  {
    const auto window = Open();
    EXPECT_EQ(width(*window, ContactField::Email), 200);
    Grid(*window).getColByField(static_cast<int>(ContactField::City))->SetVisible(false);
    Close(*window);
  }
  const auto window = Open();
  EXPECT_FALSE(Grid(*window).getColByField(static_cast<int>(ContactField::City))->GetVisible());
  EXPECT_EQ(width(*window, ContactField::Email), 200);
}

TEST_F(MainCRMTest, RefusedCellsKeepWhatIsStored) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  struct TCase {
    ContactField field;
    const char *text, *told;
  };
  const TCase cases[] = {{ContactField::Email, "nobody", "isn't valid"},
                         {ContactField::Email, "BOB@x.example", "already belongs to Martin (bob@x.example)"},
                         {ContactField::BirthDate, "02/31/1985", "no such date"}};
  for (const TCase &edit : cases) {
    SCOPED_TRACE(edit.text);
    ask.Asked.clear();
    const std::string before = Cell(*window, 0, edit.field);
    const TCol &col = *grid.getColByField(static_cast<int>(edit.field));
    grid.SetSelectedRow(0);
    grid.SetSelectedCol(col);
    if (edit.text == std::string("BOB@x.example")) ask.Answer(Modal::No); // they are two
    grid.SetCellText(col, 0, edit.text);
    ASSERT_TRUE(WaitUntil([&] { return grid.GetSelectMode() == SelectMode::Editing; })) << "the editor opens again";
    ASSERT_EQ(ask.Asked.size(), 1u);
    EXPECT_THAT(ask.Asked[0], HasSubstr(edit.told));
    EXPECT_EQ(Cell(*window, 0, edit.field), before);
    grid.EndEdit(false);
  }
  EXPECT_THAT(Stored("SELECT Email, COALESCE(DateNaissance, '') FROM CONTACT WHERE IDCo = 0", 2),
              ElementsAre("anna@x.example|"));
}

TEST_F(MainCRMTest, WhoGetsTheAddressOfAnotherMayBeThatPerson) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  const TCol &email = *grid.getColByField(static_cast<int>(ContactField::Email));
  grid.SetSelectedRow(0);
  ask.Answer(Modal::Yes);
  grid.SetCellText(email, 0, "Bob <bob@x.example>");
  ASSERT_TRUE(WaitUntil([&] { return grid.GetRowCount() == 2; }));
  EXPECT_THAT(Stored("SELECT Email, Nom FROM CONTACT ORDER BY IDCo", 2),
              ElementsAre("bob@x.example|M\xFCller", "zoe@x.example|Dupont"));
  EXPECT_EQ(Stored("SELECT COUNT(*) FROM ACTIVITE WHERE IDCo = 0")[0], "2");
  QTest::qWait(80);
  const auto panel = window->findChild<TContactPanel *>();
  EXPECT_EQ(panel->findChild<QLineEdit *>("EEmail")->text(), "bob@x.example");

  ask.Answer(Modal::Yes); // the same in the form
  panel->findChild<QLineEdit *>("EEmail")->setText("zoe@x.example");
  EXPECT_TRUE(panel->Save());
  EXPECT_TRUE(WaitUntil([&] { return grid.GetRowCount() == 1; }));
}

TEST_F(MainCRMTest, DeleteOnAnAddressMeansThePerson) {
  const auto window = Open(); // on the first address
  ask.Answer(Modal::No);
  QTest::keyClick(&Grid(*window), Qt::Key_Delete);
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_EQ(ask.Asked[0], "Delete Müller (anna@x.example) and all their history?");
  EXPECT_EQ(Cell(*window, 0, ContactField::Email), "anna@x.example");
}

TEST_F(MainCRMTest, ThoseWhoWereSelectedAreWrittenTo) {
  const auto window = Open();
  Grid(*window).getColByField(static_cast<int>(ContactField::City))->SetVisible(false);
  for (const auto &[rows, choice] : {std::pair(1, ContactChoice::All), {2, ContactChoice::Selected}}) {
    Grid(*window).SelectRows(0, rows - 1);
    TPerson person;
    bool isDone = false;
    person.Then([&, choice = choice](QWidget &dialog) {
      EXPECT_EQ(dialog.findChild<QListWidget *>("ListType")->currentRow(), static_cast<int>(choice));
      const auto fields = dialog.findChild<QListWidget *>("ListFields");
      EXPECT_EQ(fields->item(static_cast<int>(ContactField::LastName) - 1)->checkState(), Qt::Checked);
      EXPECT_EQ(fields->item(static_cast<int>(ContactField::City) - 1)->checkState(), Qt::Unchecked) << "hidden";
      Click(dialog, "BCancel");
      isDone = true;
    });
    Trigger(*window, "AcExportMenu");
    ASSERT_TRUE(WaitUntil([&] { return isDone && !QApplication::activeModalWidget(); }));
  }
}

TEST_F(MainCRMTest, ARefusedEditStaysWithItsContact) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  TCol &email = *grid.getColByField(static_cast<int>(ContactField::Email));
  grid.DoColSort(email);
  grid.SetSelectedRow(0);
  grid.SetSelectedCol(email);
  grid.SetCellText(email, 0, "nobody");
  email.Descending = true;
  grid.DoColSort(email); // by the click that ended the edit
  ASSERT_TRUE(WaitUntil([&] { return grid.GetSelectMode() == SelectMode::Editing; }));
  EXPECT_EQ(grid.GetSelectedRow(), 2);
  EXPECT_EQ(Cell(*window, 2, ContactField::Email), "anna@x.example");
  grid.EndEdit(false);
}

TEST_F(MainCRMTest, GroupsOfThePanelHaveTheirOwnKeysAndTools) {
  const auto window = Open();
  const auto tree = window->findChild<TGroupTree *>();
  window->findChild<TContactPanel *>()->ShowField(ContactField::Group);
  Grid(*window).SetSelectedRow(0); // Anna, in "<b>Good" below "Customers"
  QTest::qWait(80);
  tree->setFocus();
  ask.AnswerText("New");
  QTest::keyClick(tree, Qt::Key_Insert);
  QTest::qWait(50);
  EXPECT_EQ(Stored("SELECT COUNT(*) FROM CONTACT")[0], "3") << "no contact without an address";
  EXPECT_THAT(Stored("SELECT Nom FROM GROUPE ORDER BY IDGr"), ElementsAre("Customers", "<b>Good", "New"));
  EXPECT_EQ(Stored("SELECT IDGr FROM CONTACT WHERE IDCo = 0")[0], "1") << "nobody asked to put her there";
  EXPECT_TRUE(tree->parentWidget()->findChild<TToolRow *>());

  // Who was in the deleted group is in the one above.
  window->findChild<TContactPanel *>()->Groups().Show({1});
  tree->setCurrentItem(tree->topLevelItem(0)->child(0));
  ask.Answer(Modal::Yes);
  QTest::keyClick(tree, Qt::Key_Delete);
  QTest::qWait(80);
  EXPECT_EQ(Stored("SELECT IDGr FROM CONTACT WHERE IDCo = 0")[0], "0");
}

TEST_F(MainCRMTest, ThePanelStoresOnlyWhatWasChanged) {
  TStore(workspace.Folders.Crm + TCRM::FileName)
      .Crm.Database()
      .Execute("UPDATE CONTACT SET Civilite = 'Dr.' WHERE IDCo = 0; UPDATE CONTACT SET IDGr = -777 WHERE IDCo = 0;"
               "INSERT INTO CONGROU VALUES(0, 0), (0, 1)");
  const auto window = Open();
  TContactPanel &panel = *window->findChild<TContactPanel *>();
  panel.findChild<QLineEdit *>("EVille")->setText("Évry");
  panel.findChild<QPlainTextEdit *>("MCommentaire")->setPlainText("one\ntwo");
  EXPECT_TRUE(panel.Save());
  EXPECT_THAT(Stored("SELECT hex(Ville), Commentaire, Civilite, IDGr FROM CONTACT WHERE IDCo = 0", 4),
              ElementsAre("C9767279|one\r\ntwo|Dr.|-777"));
  EXPECT_EQ(Cell(*window, 0, ContactField::City), "Évry");
  EXPECT_EQ(Cell(*window, 0, ContactField::Comment), "one|two");
  panel.findChild<QLineEdit *>("EEmail")->setText("nobody");
  EXPECT_FALSE(panel.Save());
  EXPECT_EQ(panel.findChild<QLineEdit *>("EEmail")->text(), "anna@x.example");
  EXPECT_EQ(ask.Asked.size(), 1u);
}

TEST_F(MainCRMTest, WhoEditsInThePanelKeepsTheTableInSight) {
  TStore(workspace.Folders.Crm + TCRM::FileName)
      .Crm.Database()
      .Execute("WITH RECURSIVE n(i) AS (SELECT 100 UNION ALL SELECT i + 1 FROM n WHERE i < 300) "
               "INSERT INTO CONTACT(IDCo, Email, IDGr) SELECT i, 'a' || i || '@x.example', -1 FROM n");
  const auto window = Open();
  window->activateWindow();
  TContactsGrid &grid = Grid(*window);
  grid.SetSelectedRow(150);
  QApplication::processEvents();        // the panel follows later
  for (const int looksAt : {150, 20}) { // the contact in the panel, or somebody else
    grid.scrollTo(grid.model()->index(looksAt, 1));
    const QPoint before(grid.horizontalScrollBar()->value(), grid.verticalScrollBar()->value());
    const auto company = window->findChild<QLineEdit *>("ESociete");
    company->setFocus();
    QTest::keyClicks(company, "x\r");
    QTest::qWait(50);
    EXPECT_EQ(QPoint(grid.horizontalScrollBar()->value(), grid.verticalScrollBar()->value()), before);
    EXPECT_EQ(grid.FieldOf(*grid.GetSelectedCol()), ContactField::Company);
    grid.setFocus();
  }
  EXPECT_TRUE(WaitUntil([&] { return Cell(*window, 150, ContactField::Company) == "xx"; }));
}

TEST_F(MainCRMTest, WhatAColleagueHasChangedIsAskedAboutInPanelAndGrid) {
  const auto window = Open();
  TContactPanel &panel = *window->findChild<TContactPanel *>();
  TContactsGrid &grid = Grid(*window);
  TStore other(workspace.Folders.Crm + TCRM::FileName);
  const auto colleague = [&](const char *city) {
    other.Crm.Database().Execute("UPDATE CONTACT SET Telephone = '" + std::string(city) + "', Ville = '" + city +
                                 "' WHERE IDCo = 0");
  };
  const auto city = [&] { return Stored("SELECT Ville FROM CONTACT WHERE IDCo = 0")[0]; };
  const auto field = panel.findChild<QLineEdit *>("EVille");

  colleague("Metz");
  field->setText("Lyon");
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(panel.Save());
  EXPECT_EQ(field->text(), "Lyon") << "what was typed isn't lost by Escape";
  EXPECT_EQ(city(), "Metz");
  ask.Answer(Modal::No);
  EXPECT_TRUE(panel.Save());
  EXPECT_EQ(field->text(), "Metz");
  EXPECT_EQ(panel.findChild<QLineEdit *>("ETelephone")->text(), "Metz") << "others are shown at once";
  EXPECT_EQ(Cell(*window, 0, ContactField::City), "Metz");

  const TCol &col = *grid.getColByField(static_cast<int>(ContactField::City));
  grid.SetSelectedRow(0);
  grid.SetSelectedCol(col);
  colleague("Nice");
  grid.Edit(); // with what stands there now
  const auto editor = qobject_cast<QLineEdit *>(grid.focusWidget());
  ASSERT_TRUE(editor);
  EXPECT_EQ(editor->text(), "Nice");
  colleague("Dijon");
  editor->setText("Brest");
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  grid.EndEdit(true);
  ASSERT_TRUE(WaitUntil([&] { return city() == "Brest"; }));
  EXPECT_EQ(ask.Asked.size(), 1u);
  EXPECT_TRUE(WaitUntil([&] { return field->text() == "Brest"; }));
}

TEST_F(MainCRMTest, CancelTakesBackWhatWasDoneToGroups) {
  const auto window = Open();
  const auto groups = [&] { return Stored("SELECT Nom FROM GROUPE ORDER BY IDGr"); };
  for (const bool confirms : {false, true}) {
    Grid(*window).SetSelectedRow(0);
    Answer(*window, "AcChangeGroupSelectedContact", [&](QWidget &dialog) {
      const auto tree = dialog.findChild<TGroupTree *>();
      tree->setCurrentItem(tree->topLevelItem(0)->child(0));
      ask.AnswerText("New");
      Trigger(dialog, "AcRootGroup");
      tree->setCurrentItem(tree->topLevelItem(0)->child(0));
      ask.Answer(Modal::Yes);
      Trigger(dialog, "AcRemoveGroup");
      Click(dialog, confirms ? "OkBut" : "CancelBut");
    });
    if (confirms) EXPECT_THAT(groups(), ElementsAre("Customers", "New"));
    else EXPECT_THAT(groups(), ElementsAre("Customers", "<b>Good"));
    // The check of the deleted group has gone to the one above.
    EXPECT_EQ(Cell(*window, 0, ContactField::Group), confirms ? "Several groups" : "<b>Good");
    EXPECT_EQ(Cell(*window, 1, ContactField::Group), confirms ? "Customers" : "<b>Good");
  }
}

TEST_F(MainCRMTest, ConfirmingGroupsWithoutAChangeMovesNobody) {
  const auto window = Open();
  const auto codes = [&] { return Stored("SELECT IDGr FROM CONTACT ORDER BY IDCo"); };
  const std::vector<std::string> before = codes();
  Trigger(*window, "AcMarkAll"); // two in one group, one in none
  for (const char *command : {"AcChangeGroupSelectedContact", "AcChangeGroupMarkedContact"}) {
    SCOPED_TRACE(command);
    Grid(*window).SetSelectedRow(0);
    Answer(*window, command, [](QWidget &dialog) { Click(dialog, "OkBut"); });
    EXPECT_EQ(codes(), before);
  }
}

TEST_F(MainCRMTest, NobodyLeavesGroupsThatAColleagueMadeMeanwhile) {
  const auto window = Open();
  Trigger(*window, "AcMarkAll");
  const auto putAllInto = [&](int group, const std::string &name) { // in another program
    const std::string id = std::to_string(group);
    TDatabase(workspace.Folders.Crm + TCRM::FileName)
        .Execute("INSERT INTO GROUPE VALUES(" + id + ", -1, '" + name + "'); INSERT INTO CONGROU SELECT IDCo, " + id +
                 " FROM CONTACT; UPDATE CONTACT SET IDGr = " + (group == 50 ? id : "-777"));
  };
  putAllInto(50, "Unsubscribed");
  Answer(*window, "AcChangeGroupMarkedContact", [&](QWidget &dialog) {
    const auto tree = dialog.findChild<TGroupTree *>();
    EXPECT_EQ(tree->Chosen(), TMembership{50});
    putAllInto(51, "Press");
    tree->topLevelItem(0)->setCheckState(0, Qt::Checked);
    Click(dialog, "OkBut");
  });
  EXPECT_THAT(Stored("SELECT DISTINCT IDGr FROM CONGROU ORDER BY IDGr"), ElementsAre("0", "50", "51"));
  EXPECT_THAT(Stored("SELECT COUNT(*) FROM CONGROU"), ElementsAre("9"));
}

TEST_F(MainCRMTest, TheSelectionOutlivesItsGroups) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  grid.DoColSort(*grid.getColByField(static_cast<int>(ContactField::Group)));
  for (const bool makesGroup : {false, true}) {
    SCOPED_TRACE(makesGroup);
    const std::string other = Cell(*window, 0, ContactField::Email);
    grid.SelectRows(1, 2);
    Answer(*window, "AcChangeGroupSelectedContact", [&](QWidget &dialog) {
      if (makesGroup) {
        ask.AnswerText("New");
        Trigger(dialog, "AcRootGroup");
      }
      const auto tree = dialog.findChild<TGroupTree *>();
      tree->topLevelItem(tree->topLevelItemCount() - 1)->setCheckState(0, Qt::Checked);
      Click(dialog, "OkBut");
    });
    EXPECT_EQ(grid.GetLastRow() - grid.GetFirstRow(), 1);
    for (int row = 0; row < grid.GetRowCount(); ++row)
      EXPECT_EQ(grid.IsSelected(row), Cell(*window, row, ContactField::Email) != other) << row;
  }
}

TEST_F(MainCRMTest, CriteriaMarkContactsAndComeBack) {
  {
    const auto window = Open();
    Trigger(*window, "AcShowFilter");
    TViewFilter &filters = *window->findChild<TViewFilter *>();
    const auto add = [&](int kind, const std::function<void(QWidget &)> &enter) {
      TPerson person;
      person.Then(enter);
      filters.findChild<QListWidget *>("ListeOption")->setCurrentRow(kind);
      Click(filters, "Button2");
      QTest::qWait(50);
      ASSERT_TRUE(WaitUntil([&] { return !QApplication::activeModalWidget(); }));
    };
    add(static_cast<int>(FilterKind::City), [](QWidget &dialog) {
      TypeInto(dialog, "EMasque", "stras");
      Click(dialog, "OkBut");
    });
    add(static_cast<int>(FilterKind::Opening), [](QWidget &dialog) {
      EXPECT_EQ(dialog.findChild<QLineEdit *>("ENbMin")->text(), "1");
      EXPECT_EQ(dialog.findChild<QLineEdit *>("ENbMax")->text(), "") << "no limit";
      Click(dialog, "CancelBut");
    });
    const auto list = filters.findChild<QTreeWidget *>("DVFiltre");
    EXPECT_EQ(list->topLevelItemCount(), 1) << "a cancelled one leaves no trace";
    add(static_cast<int>(FilterKind::Greeting), [](QWidget &dialog) {
      dialog.findChild<QComboBox *>()->setCurrentIndex(static_cast<int>(Greeting::Woman));
      Click(dialog, "OkBut");
    });
    EXPECT_EQ(list->topLevelItem(0)->text(1), "City contains \"stras\"");
    EXPECT_EQ(list->topLevelItem(1)->text(0), "AND");
    Click(filters, "BApply");
    QTest::qWait(50);
    EXPECT_EQ(Grid(*window).Table().GetFlagCount(RowFlag::Marked), 1);
    emit list->itemDoubleClicked(list->topLevelItem(1), 0);
    QTest::qWait(20);
    EXPECT_EQ(list->topLevelItem(1)->text(0), "OR");
    filters.close();
    Close(*window);
  }
  const auto window = Open();
  Trigger(*window, "AcShowFilter");
  EXPECT_EQ(window->findChild<QTreeWidget *>("DVFiltre")->topLevelItemCount(), 2);
}

TEST_F(MainCRMTest, EveryKindOfCriterionBecomesASentence) {
  TStore store(workspace.Folders.Crm + TCRM::FileName);
  TCampaignViews campaigns(store.Crm);
  std::vector<TFilterOption> filters;
  for (int kind = 0; kind < FilterKindCount; ++kind) {
    SCOPED_TRACE(kind);
    const TFilterOption empty{.Kind = static_cast<FilterKind>(kind), .Join = FilterJoin::Or, .Active = false};
    TPerson person;
    person.Then([&](QWidget &dialog) {
      if (empty.Kind == FilterKind::BirthYear) TypeInto(dialog, "Edit1", "1985");
      if (empty.Kind == FilterKind::Group) dialog.findChild<TGroupTree *>()->Show({0});
      Click(dialog, "OkBut");
    });
    const auto filter = TAddFilterOption(store.Crm, store.Groups, empty).Execute();
    ASSERT_TRUE(filter);
    EXPECT_NE(TextOfFilter(*filter, store.Groups, campaigns), TextOfFilter(empty, store.Groups, campaigns));
    filters.push_back(*filter);
  }
  filters[0].Join = FilterJoin::None;
  TIni options;
  WriteFilters(options, filters);
  for (TFilterOption &filter : filters)
    if (filter.Values.empty()) filter.Values = {""};
  EXPECT_EQ(ReadFilters(TIni(options.Text())), filters);
}

TEST_F(MainCRMTest, ATypedDateOfACriterionHolds) {
  TStore store(workspace.Folders.Crm + TCRM::FileName);
  TPerson person;
  person.Then([&](QWidget &dialog) {
    TypeInto(dialog, "EDateFin", "31/12/2025");
    TypeInto(dialog, "EDateDeb", "15/03/2025/2025");
    Click(dialog, "OkBut");
    EXPECT_EQ(store.Ask.Asked.size(), 1u) << "that is no date";
    TypeInto(dialog, "EDateDeb", "15/03/2025");
    Click(dialog, "OkBut");
  });
  const auto filter = TAddFilterOption(store.Crm, store.Groups, {.Kind = FilterKind::CampaignDate}).Execute();
  ASSERT_TRUE(filter);
  EXPECT_THAT(filter->Values, ElementsAre("0", "202503150000", "202512312359"));
}

TEST_F(MainCRMTest, ImportsSeveralCampaignsWithOneQuestionAndOneResult) {
  const auto save = [&](const char *name, const char *id, const std::string &rows) {
    TSentCampaign campaign(workspace.Folders.Campaigns + name, rows);
    campaign.Document.Preferences.CampaignId = id;
    ASSERT_TRUE(campaign.Document.Save(campaign.Document.Folder, ask));
  };
  save("A/", "07D90A0E0C01", "a@x.example\t\t\r\nb@x.example\t\t\r\n");
  save("B/", "07D90A0E0C02", "");
  save("C/", "07D90A0E0C03", "c@x.example\t\t\r\n");
  const auto import = [&](int mappings) {
    TPerson person;
    person.Then([](QWidget &dialog) {
      for (const char *name : {"A", "B", "C"}) dialog.findChild<TSelCmpFrame *>()->SetMarked(name, true);
      QTest::qWait(150);
      Click(dialog, "OkBut");
    });
    for (int i = 0; i < mappings; ++i) person.Then([](QWidget &dialog) { Click(dialog, "OkBut"); });
    ask.Asked.clear();
    TStore store(workspace.Folders.Crm + TCRM::FileName);
    TContactImports(workspace, store.Crm, store.Groups).Import(RecipientSource::Campaign);
  };
  ask.StopAtStep(2);
  import(1);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("stopped")));
  ask.StopAtStep(0);
  import(1);
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("A, C"), HasSubstr("added: 2"), HasSubstr("\nB"))));
  EXPECT_EQ(Stored("SELECT COUNT(*) FROM CONTACT")[0], "6");
}

TEST_F(MainCRMTest, TheChosenRowsStayWhenMarksAreInverted) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  grid.GetRow(0).SetFlag(RowFlag::Marked, true);
  grid.SelectRows(1, 2);
  Trigger(*window, "AcInvertMarks");
  EXPECT_EQ(grid.View().MarkedRows(), grid.SelectedRows());
  EXPECT_THAT(grid.ChosenRows(), ElementsAre(1, 2));
}

TEST_F(MainCRMTest, AllContactsCanBeShownOnlyWhileSomeAreHidden) {
  const auto window = Open();
  const auto all = window->findChild<QAction *>("AcShowAllContact");
  EXPECT_FALSE(all->isEnabled());
  Grid(*window).SelectRows(1, 1);
  Trigger(*window, "AcMarkSelection");
  Trigger(*window, "AcShowMarkedContact");
  EXPECT_EQ(Grid(*window).GetRowCount(), 1);
  const auto wayBack = Grid(*window).viewport()->findChild<QPushButton *>();
  EXPECT_FALSE(wayBack->isVisible());
  Trigger(*window, "AcMarkNone");
  EXPECT_EQ(Grid(*window).GetRowCount(), 0);
  EXPECT_TRUE(wayBack->isVisible()) << "an empty table says why";
  wayBack->click();
  EXPECT_TRUE(WaitUntil([&] { return Grid(*window).GetRowCount() == 3; }));
  EXPECT_FALSE(wayBack->isVisible());
  EXPECT_FALSE(all->isEnabled());
}

TEST_F(MainCRMTest, MarkedContactsBecomeRecipients) {
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Autumn/"));
  const auto window = Open();
  Grid(*window).GetRow(0).SetFlag(RowFlag::Marked, true);
  window->findChild<TContactPanel *>()->Groups().Show({0, 1});
  emit window->findChild<TContactPanel *>()->Groups().ChosenChanged();
  TPerson person;
  person.Then([](QWidget &dialog) {
    dialog.findChild<QListWidget *>("ListType")->setCurrentRow(static_cast<int>(ContactChoice::Marked));
    for (int page = 0; page < 3; ++page) Click(dialog, "BNext");
  });
  ask.Answer(Modal::Ok); // what came in
  ask.Answer(Modal::No); // no cleaning
  Trigger(*window, "AcExportMenu");
  ASSERT_TRUE(WaitUntil([&] { return workspace.Recipients.List().GetCount() > 0; }));
  QTest::qWait(50);
  const TDataList &list = workspace.Recipients.List();
  ASSERT_EQ(list.GetCount(), 1);
  EXPECT_EQ(list.Get(0).GetField(list.GetFieldByContent(ContentKind::Greeting)), "Ms.");
  EXPECT_EQ(list.Get(0).GetField(list.Fields().FindByCaption("Group")), "Customers | <b>Good");
}

TEST_F(MainCRMTest, ANoAndAMessageBelongToThePersonAlsoAtAnotherAddress) {
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Autumn/"));
  workspace.Campaign.Reached.Reach(workspace.Campaign.Recipients, std::vector<std::string>{"bob@x.example"});
  AddToBlacklist(workspace.Folders.Blacklists + ListName::DefaultEmails, {"anna@x.example"});
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  const TCol &email = *grid.getColByField(static_cast<int>(ContactField::Email));
  ask.Answer({.closed = true});
  grid.SetCellText(email, 0, "anna@new.example");
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("anna@new.example (anna@x.example)"));
  grid.SetCellText(email, 1, "bob@new.example");
  QTest::qWait(50);
  EXPECT_EQ(ask.Asked.size(), 1U) << "he has never said no";

  TPerson person;
  const auto exportAll = [&] {
    person.Then([](QWidget &dialog) {
      dialog.findChild<QListWidget *>("ListType")->setCurrentRow(static_cast<int>(ContactChoice::All));
      dialog.findChild<QListWidget *>("ListTarget")->setCurrentRow(static_cast<int>(ExportTarget::OpenCampaign));
      for (int page = 0; page < 3; ++page) Click(dialog, "BNext");
    });
    ask.Asked.clear();
    Trigger(*window, "AcExportMenu");
  };
  ask.Answer(Modal::Yes); // bob has the message
  ask.Answer(Modal::Ok);  // what came in
  ask.Answer(Modal::Yes); // anna
  ask.Answer(Modal::No);  // no cleaning
  exportAll();
  ASSERT_TRUE(WaitUntil([&] { return ask.Asked.size() >= 4; }));
  EXPECT_EQ(ask.Asked[0], LocFormat("qsKeepReached", 1));
  EXPECT_THAT(ask.Asked[2], HasSubstr("anna@new.example (anna@x.example)"));
  const TDataList &list = workspace.Recipients.List();
  const auto toBeSent = [&] {
    std::vector<std::string> people;
    for (const TRow row : list.Rows())
      if (!IsSent(row)) people.emplace_back(row.GetField(list.GetFieldByContent(ContentKind::Email)));
    return people;
  };
  EXPECT_EQ(list.GetCount(), 3);
  EXPECT_THAT(toBeSent(), ElementsAre("anna@new.example", "zoe@x.example"));

  ask.Answer(Modal::No); // replace
  ask.Answer(Modal::No); // the results stay
  ask.Answer(Modal::No); // write again
  ask.Answer(Modal::Ok);
  ask.Answer(Modal::No);
  exportAll();
  ASSERT_TRUE(WaitUntil([&] { return ask.Asked.size() >= 5; }));
  EXPECT_THAT(toBeSent(), ElementsAre("anna@new.example", "bob@new.example", "zoe@x.example")) << "the next letter";
  const auto lists = workspace.Blacklists.CreateRowlists(false).Lists;
  EXPECT_TRUE(lists->IsInBlackList("anna@new.example"));
  EXPECT_FALSE(lists->IsInBlackList("zoe@x.example"));
}

/// An address book is taken in each month, and by then some have another address.
TEST_F(MainCRMTest, WhoIsImportedWithAnotherAddressIsAskedAbout) {
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Autumn/"));
  const std::string former = "eva@old.example;Eva;Berg;28.02.1985\nben@x.example;Ben;Graf;01.03.1970\n",
                    now = "eva@new.example;Eva;Berg;28.02.1985\nben@x.example;Ben;Graf;01.03.1970\n";
  const auto window = Open();
  const auto import = [&](const std::string &rows) {
    const std::string file = disk / "people.csv";
    WriteFile(file, "E-Mail;Vorname;Nachname;Geburtstag\n" + rows);
    ask.AnswerFile(file);
    ask.Asked.clear();
    Answer(*window, "AcSrcText", [](QWidget &dialog) { Click(dialog, "OkBut"); });
  };
  const auto people = [&] { return Stored("SELECT Email FROM CONTACT WHERE Nom = 'Berg' ORDER BY Email"); };
  import(former);
  AddToBlacklist(workspace.Folders.Blacklists + ListName::DefaultEmails, {"eva@old.example"});

  ask.Answer(Modal::Ok);        // what came in
  ask.Answer({.closed = true}); // nobody has decided whether she is the same
  ask.Answer({.closed = true}); // nor whether her "no" holds
  import(now);
  ASSERT_EQ(ask.Asked.size(), 4U);
  EXPECT_THAT(ask.Asked[2], HasSubstr("Eva Berg (eva@new.example) = Eva Berg (eva@old.example)"));
  EXPECT_THAT(ask.Asked[3], HasSubstr("eva@new.example (eva@old.example)"));
  EXPECT_THAT(people(), ElementsAre("eva@new.example", "eva@old.example"));

  RowOf(*window, "eva@old.example").SetFlag(RowFlag::Marked, true);
  ask.Answer(Modal::Ok);
  ask.Answer(Modal::Yes); // she is
  ask.Answer(Modal::Yes); // and wants nothing at the new one either
  import(now);
  ASSERT_TRUE(WaitUntil([&] { return ask.Asked.size() == 4; }));
  EXPECT_THAT(people(), ElementsAre("eva@new.example"));
  EXPECT_TRUE(RowOf(*window, "eva@new.example").GetFlag(RowFlag::Marked));
  EXPECT_TRUE(workspace.Blacklists.CreateRowlists(false).Lists->IsInBlackList("eva@new.example"));
}

TEST_F(MainCRMTest, ContactsLeaveWithTheNamesOfAllTheirGroups) {
  const auto window = Open();
  window->findChild<TContactPanel *>()->Groups().Show({0, 1});
  emit window->findChild<TContactPanel *>()->Groups().ChosenChanged();
  const std::string file = disk / "contacts.csv";
  TPerson person;
  person.Then([](QWidget &dialog) {
    dialog.findChild<QListWidget *>("ListTarget")->setCurrentRow(static_cast<int>(ExportTarget::OtherFormat));
    for (int page = 0; page < 2; ++page) Click(dialog, "BNext");
  });
  person.Then([&](QWidget &wizard) { ExportCsv(wizard, file); });
  Trigger(*window, "AcExportMenu");
  ASSERT_TRUE(WaitUntil([&] { return FileExists(file) && !QApplication::activeModalWidget(); }, 10000));
  const std::string text = ExportedText(file);
  EXPECT_THAT(text, testing::StartsWith("Email;"));
  EXPECT_THAT(text, HasSubstr(";Customers | <b>Good;"));
  EXPECT_EQ(std::ranges::count(text, '\n'), 4);
}

TEST_F(MainCRMTest, NobodyIsDeletedWithoutAWord) {
  const auto window = Open();
  for (int i = 0; i < 3; ++i) Trigger(*window, "AcInsert");
  EXPECT_EQ(Cell(*window, 0, ContactField::Email), "");
  ask.Answer({.button = Modal::Cancel, .closed = true});
  Close(*window);
  EXPECT_TRUE(window->isVisible());
  EXPECT_THAT(ask.Asked.back(), HasSubstr(": 3."));
  ask.Answer(Modal::Yes);
  Close(*window);
  EXPECT_TRUE(window->isVisible());
  EXPECT_EQ(Stored("SELECT COUNT(*) FROM CONTACT")[0], "6");
  Grid(*window).EndEdit(false);
  ask.Answer(Modal::No);
  Close(*window);
  EXPECT_FALSE(window->isVisible());
  EXPECT_EQ(Stored("SELECT COUNT(*) FROM CONTACT")[0], "3");
}

} // namespace

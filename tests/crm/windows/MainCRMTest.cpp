#include "crm/windows/ContactPanel.h"
#include "crm/windows/GroupTree.h"
#include "crm/windows/ManagerWindow.h"
#include "crm/windows/ViewFilter.h"
#include "shared/Greetings.h"
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QSpinBox>
#include <QTreeWidget>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class MainCRMTest : public TWindowTest {
protected:
  MainCRMTest() { FillStore(*this); }
  std::unique_ptr<TMainCRM> Open() {
    auto window = std::make_unique<TMainCRM>(workspace);
    EXPECT_TRUE(window->Open());
    window->show();
    QTest::qWait(80);
    return window;
  }
  static TContactsGrid &Grid(TMainCRM &window) { return *window.findChild<TContactsGrid *>(); }
  static std::string Cell(TMainCRM &window, int row, ContactField field) {
    return std::string(Grid(window).GetRow(row).GetField(static_cast<int>(field)));
  }
  static void Close(TMainCRM &window) {
    window.close();
    QTest::qWait(50);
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

TEST_F(MainCRMTest, RefusedCellsKeepWhatIsStored) {
  const auto window = Open();
  TContactsGrid &grid = Grid(*window);
  struct TCase {
    ContactField field;
    const char *text, *told;
  };
  const TCase cases[] = {{ContactField::Email, "nobody", "isn't valid"},
                         {ContactField::Email, "BOB@x.example", "Another contact"},
                         {ContactField::BirthDate, "02/31/1985", "no such date"}};
  for (const TCase &edit : cases) {
    SCOPED_TRACE(edit.text);
    ask.Asked.clear();
    const std::string before = Cell(*window, 0, edit.field);
    const TCol &col = *grid.getColByField(static_cast<int>(edit.field));
    grid.SetSelectedRow(0);
    grid.SetSelectedCol(col);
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

TEST_F(MainCRMTest, CancelTakesBackWhatWasDoneToGroups) {
  const auto window = Open();
  const auto groups = [&] { return Stored("SELECT Nom FROM GROUPE ORDER BY IDGr"); };
  for (const bool confirms : {false, true}) {
    TPerson person;
    person.Then([&](QWidget &dialog) {
      const auto tree = dialog.findChild<TGroupTree *>();
      tree->setCurrentItem(tree->topLevelItem(0)->child(0));
      ask.AnswerText("New");
      Trigger(dialog, "AcRootGroup");
      tree->setCurrentItem(tree->topLevelItem(0)->child(0));
      ask.Answer(Modal::Yes);
      Trigger(dialog, "AcRemoveGroup");
      Click(dialog, confirms ? "OkBut" : "CancelBut");
    });
    Grid(*window).SetSelectedRow(0);
    Trigger(*window, "AcChangeGroupSelectedContact");
    ASSERT_TRUE(WaitUntil([&] { return !QApplication::activeModalWidget(); }));
    QTest::qWait(100);
    if (confirms) EXPECT_THAT(groups(), ElementsAre("Customers", "New"));
    else EXPECT_THAT(groups(), ElementsAre("Customers", "<b>Good"));
    EXPECT_EQ(Cell(*window, 0, ContactField::Group), confirms ? "New" : "<b>Good");
    EXPECT_EQ(Cell(*window, 1, ContactField::Group), confirms ? "No group" : "<b>Good");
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
      QTest::keyClicks(dialog.findChild<QSpinBox *>("ENbMax"), "75");
      EXPECT_EQ(dialog.findChild<QSpinBox *>("ENbMax")->value(), 50);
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

// Somebody works in the contact manager by chance: chooses, sorts, edits, deletes, groups, imports and filters. Each change
// reaches exactly those whom the grid showed as selected. A copy in SQL, changed by statements of its own, tells.
//
// CHANCE_STEPS and CHANCE_SEED in the environment make it another day's work.
#include "crm/CrmTexts.h"
#include "crm/windows/GroupTree.h"
#include "crm/windows/ManagerWindow.h"
#include "crm/windows/ViewFilter.h"
#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QListWidget>
#include <QScrollBar>
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <set>

namespace {

constexpr int Email = static_cast<int>(ContactField::Email), LastName = static_cast<int>(ContactField::LastName),
              City = static_cast<int>(ContactField::City);
constexpr const char *Towns[] = {"Łódź", "łomża", "Paris", "Parma", "Köln", "KOLN", "Évry", ""};

int FromEnvironment(const char *name, int otherwise) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

class ChanceSteps : public TWindowTest {
public:
  ChanceSteps() : random(static_cast<unsigned>(FromEnvironment("CHANCE_SEED", 64))) {
    FillStore(*this);
    const std::string file = workspace.Folders.Crm + TCRM::FileName;
    {
      TStore store(file);
      store.Crm.Database().Execute("DELETE FROM CONTACT");
      TStatement add = store.Crm.Database().Prepare(
          "INSERT INTO CONTACT(IDCo, Email, Nom, Ville, IDGr) VALUES(?, ?, ?, ?, 7777777)");
      for (int i = 0; i < 300; ++i)
        add.Run(int64_t{i + 100}, "p" + std::to_string(i) + "@x.example", "Name " + std::to_string(Draw(50)),
                ToCrm(Towns[Draw(std::size(Towns))]));
    }
    WriteFile(disk / "copy.db", ReadFile(file));
    copy = std::make_unique<TDatabase>(disk / "copy.db");
    copy->SetFunction("like", TCrmLike());
    real = std::make_unique<TDatabase>(file);
    window = std::make_unique<TMainCRM>(workspace, history);
    EXPECT_TRUE(window->Open());
    window->show();
    QApplication::setActiveWindow(window.get());
    grid = window->findChild<TContactsGrid *>();
    Settle();
  }
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random); }

  static void Settle() {
    for (int i = 0; i < 8; ++i) QCoreApplication::processEvents();
  }
  std::string Shown(int row, int field) const { return grid->GetCellText(*grid->getColByField(field), row); }
  /// Whom the grid paints as selected, by their addresses.
  std::vector<std::string> Selected() const {
    std::set<int> rows;
    for (const QModelIndex &cell : grid->selectionModel()->selectedIndexes()) rows.insert(cell.row());
    std::vector<std::string> addresses;
    for (const int row : rows) addresses.push_back(Shown(row, Email));
    return addresses;
  }
  /// Two clicks, not a double one.
  void WaitAt(QPoint place) {
    if (place == clicked) QTest::qWait(QApplication::doubleClickInterval() + 20);
    clicked = place;
  }
  QPoint PlaceOf(int row, int field) {
    const QModelIndex cell = grid->model()->index(row, grid->getColByField(field)->Position() + 1);
    grid->scrollTo(cell);
    return grid->visualRect(cell).center();
  }
  void ClickCell(int row, int field, Qt::KeyboardModifiers keys = {}, Qt::MouseButton button = Qt::LeftButton) {
    const QPoint place = PlaceOf(row, field);
    WaitAt(place);
    QTest::mouseClick(grid->viewport(), button, keys, place);
    Settle();
  }
  void ClickHeader(int field) {
    QHeaderView &header = *grid->horizontalHeader();
    const int section = grid->getColByField(field)->Position() + 1;
    grid->horizontalScrollBar()->setValue(0);
    const QPoint place(header.sectionViewportPosition(section) + 20, 8);
    WaitAt(place);
    QTest::mouseClick(header.viewport(), Qt::LeftButton, {}, place);
    Settle();
  }
  QLineEdit *Editor() const {
    for (QLineEdit *editor : grid->viewport()->findChildren<QLineEdit *>())
      if (editor->isVisible()) return editor;
    return nullptr;
  }
  void Type(const std::string &text) {
    QLineEdit *editor = Editor();
    ASSERT_NE(editor, nullptr);
    editor->selectAll();
    editor->setText(QString::fromStdString(text));
  }

  // The steps. Each does the same to the copy, for those who were shown as selected.

  void Select() {
    const int rows = grid->GetRowCount();
    if (!rows) return;
    ClickCell(Draw(rows), Draw(2) ? Email : City);
    if (Draw(2)) ClickCell(std::min(rows - 1, grid->GetSelectedRow() + Draw(6)), City, Qt::ShiftModifier);
    const std::vector<std::string> before = Selected();
    if (Draw(3)) return;
    ClickCell(grid->GetFirstRow() + Draw(grid->GetLastRow() - grid->GetFirstRow() + 1), LastName, {}, Qt::RightButton);
    if (QWidget *menu = QApplication::activePopupWidget()) menu->close();
    if (before.size() > 1) {
      EXPECT_EQ(Selected(), before) << "a right click on one of them";
    }
  }

  void Sort() { ClickHeader(std::array{Email, LastName, City, static_cast<int>(ContactField::Group)}[Draw(4)]); }

  /// The click that ends it may sort the rows; a refused address is corrected in the editor that opens again.
  void Edit() {
    if (!grid->GetRowCount()) return;
    const int row = Draw(grid->GetRowCount()), field = std::array{Email, LastName, City}[Draw(3)];
    ClickCell(row, field);
    const std::string address = Shown(row, Email);
    ASSERT_EQ(Selected(), std::vector{address});
    QTest::keyClick(grid, Qt::Key_F2);
    Settle();
    const bool isRefused = field == Email && Draw(2);
    const std::string text = field == Email      ? "new" + std::to_string(++made) + "@x.example"
                             : field == LastName ? "Edited " + std::to_string(Draw(40))
                                                 : Towns[Draw(std::size(Towns))];
    Type(isRefused ? "nobody" : text);
    EndEdit(row);
    if (isRefused) {
      ASSERT_TRUE(WaitUntil([&] { return Editor() != nullptr; }, 3000)) << "the editor opens again";
      EXPECT_EQ(Editor()->text(), "nobody");
      Type(text);
      EndEdit(row);
    }
    copy->Prepare("UPDATE CONTACT SET " + std::string(ContactColumns[static_cast<size_t>(field)]) +
                  " = ? WHERE Email = ?")
        .Run(ToCrm(text), address);
  }
  void EndEdit(int row) {
    switch (Draw(4)) {
    case 0: return ClickHeader(Draw(2) ? LastName : City);
    case 1: return ClickCell((row + 3) % grid->GetRowCount(), City);
    case 2: QTest::keyClick(Editor(), Qt::Key_Tab); break;
    default: QTest::keyClick(Editor(), Qt::Key_Return);
    }
    Settle();
    if (QLineEdit *next = Editor(); next && next->text() != "nobody") QTest::keyClick(next, Qt::Key_Escape);
    Settle();
  }

  void Delete() {
    const std::vector<std::string> people = Selected();
    if (people.empty() || people.size() > 4) return;
    ask.Answer(Modal::Yes);
    Run("AcRemoveSelected");
    for (const std::string &address : people) copy->Prepare("DELETE FROM CONTACT WHERE Email = ?").Run(address);
  }

  void Group() {
    const std::vector<std::string> people = Selected();
    if (people.empty()) return;
    std::string group;
    {
      TPerson person;
      person.Then([&](QWidget &dialog) {
        TGroupTree &tree = *dialog.findChild<TGroupTree *>();
        auto &mode = *dialog.findChild<QComboBox *>("CBModeGroup");
        mode.setCurrentIndex(mode.findData(int(GroupMode::Replace)));
        if (!Draw(4)) {
          ask.AnswerText("Group " + std::to_string(++made));
          Trigger(dialog, "AcRootGroup");
        }
        QTreeWidgetItem &item = *tree.topLevelItem(Draw(tree.topLevelItemCount()));
        tree.Show({item.data(0, Qt::UserRole).toLongLong()});
        group = item.text(0).toStdString();
        Click(dialog, "OkBut");
      });
      Run("AcChangeGroupSelectedContact");
      ASSERT_TRUE(WaitUntil([&] { return !group.empty() && !QApplication::activeModalWidget(); }, 5000))
          << people.size() << " selected, row " << grid->GetSelectedRow() << " of " << grid->GetRowCount()
          << ", refused: " << grid->IsRefused() << ", asked last: " << (ask.Asked.empty() ? "" : ask.Asked.back());
    }
    Settle();
    EXPECT_EQ(Selected().size(), people.size()) << "they stay selected";
    TStatement number = real->Prepare("SELECT IDGr FROM GROUPE WHERE Nom = ?"); // new ones have it since OK
    ASSERT_TRUE(number.Run(group));
    const int64_t id = number.Number(0);
    number.Reset();
    for (const std::string &address : people)
      copy->Prepare("UPDATE CONTACT SET IDGr = ? WHERE Email = ?").Run(id, address);
  }

  /// New people, and some who are there; an empty town leaves the known one.
  void Import() {
    std::string text = "Email;City";
    std::map<std::string, std::string> rows;
    for (int i = Draw(6) + 2; i > 0; --i) {
      const bool isKnown = Draw(2) && grid->GetRowCount();
      rows.emplace(isKnown ? Shown(Draw(grid->GetRowCount()), Email) : "in" + std::to_string(++made) + "@x.example",
                   Towns[Draw(std::size(Towns))]);
    }
    for (const auto &[address, town] : rows) text += "\r\n" + address + ";" + town;
    const std::string file = disk / "people.csv";
    WriteFile(file, text);
    const std::vector<std::string> people = Selected();
    ask.AnswerFile(file);
    {
      TPerson person;
      bool isDone = false;
      person.Then([&](QWidget &dialog) {
        Click(dialog, "OkBut");
        isDone = true;
      });
      Run("AcSrcText");
      ASSERT_TRUE(WaitUntil([&] { return isDone && !QApplication::activeModalWidget(); }, 5000));
    }
    Settle();
    if (people.size() > 1) {
      EXPECT_EQ(Selected(), people) << "they stay selected";
    }
    for (const auto &[address, town] : rows) {
      TStatement known = copy->Prepare("SELECT 1 FROM CONTACT WHERE Email = ?");
      if (!known.Run(address))
        copy->Prepare("INSERT INTO CONTACT(IDCo, Email, Ville, IDGr) VALUES(0, ?, ?, 7777777)")
            .Run(address, ToCrm(town));
      else if (!town.empty()) copy->Prepare("UPDATE CONTACT SET Ville = ? WHERE Email = ?").Run(ToCrm(town), address);
    }
  }

  /// Marks those whom the criterion finds; sometimes only they are shown afterwards.
  void Filter() {
    if (!filterWindow) {
      Run("AcShowFilter");
      filterWindow = window->findChild<TViewFilter *>();
    }
    if (!hasCriterion) {
      TPerson person;
      bool isDone = false;
      person.Then([&](QWidget &dialog) {
        dialog.findChild<QLineEdit *>("EMasque")->setText("ł");
        Click(dialog, "OkBut");
        isDone = true;
      });
      filterWindow->findChild<QListWidget *>("ListeOption")->setCurrentRow(static_cast<int>(FilterKind::City));
      Click(*filterWindow, "Button2");
      ASSERT_TRUE(WaitUntil([&] { return isDone && !QApplication::activeModalWidget(); }, 5000));
      hasCriterion = true;
    }
    Click(*filterWindow, "BApply");
    Settle();
    std::set<std::string> marked, expected;
    for (const TRow row : grid->Table().Rows())
      if (row.GetFlag(RowFlag::Marked)) marked.emplace(row.GetField(Email));
    TStatement find = copy->Prepare("SELECT Email FROM CONTACT WHERE COALESCE(Ville, '') LIKE ?");
    for (bool more = find.Run(ToCrm("%Ł%")); more; more = find.Next()) expected.emplace(find.Text(0));
    EXPECT_EQ(marked, expected);
    if (!expected.empty() && Draw(2)) Run("AcShowMarkedContact");
    else Run("AcShowAllContact");
    QApplication::setActiveWindow(window.get());
  }

  /// Some steps back, and as many forth.
  void Return() {
    int steps = 0;
    for (const int most = Draw(6); steps < most && window->findChild<QAction *>("AcUndo")->isEnabled(); ++steps)
      Run("AcUndo");
    while (steps--) Run("AcRedo");
    std::set<std::string> shown, stored;
    for (const TRow row : grid->Table().Rows())
      shown.insert(std::string(row.GetField(0)) + "\t" + std::string(row.GetField(Email)));
    TStatement all = real->Prepare("SELECT IDCo || char(9) || Email FROM CONTACT");
    for (bool more = all.Run(); more; more = all.Next()) stored.emplace(all.Text(0));
    EXPECT_EQ(shown, stored);
  }

  void Run(const char *command) {
    const auto action = window->findChild<QAction *>(command);
    ASSERT_NE(action, nullptr) << command;
    // What can be done follows the selection after a moment that no person notices.
    if (WaitUntil([&] { return action->isEnabled(); }, 200)) action->trigger();
    Settle();
  }

  static std::string Contacts(TDatabase &database) {
    std::string text;
    TStatement all =
        database.Prepare("SELECT Email, COALESCE(Nom, ''), COALESCE(Ville, ''), IDGr FROM CONTACT ORDER BY Email");
    for (bool more = all.Run(); more; more = all.Next())
      for (int i = 0; i < 4; ++i) text.append(all.Text(i)).append(i < 3 ? "|" : "\n");
    return text;
  }

  std::mt19937 random;
  std::unique_ptr<TDatabase> copy, real;
  TContactHistory history;
  std::unique_ptr<TMainCRM> window;
  TContactsGrid *grid = nullptr;
  TViewFilter *filterWindow = nullptr;
  bool hasCriterion = false;
  int made = 0;
  QPoint clicked;
};

TEST_F(ChanceSteps, ReachExactlyWhoIsShownAsSelected) {
  const struct {
    const char *Name;
    int Share;
    void (ChanceSteps::*Run)();
  } steps[] = {{"select", 6, &ChanceSteps::Select}, {"sort", 2, &ChanceSteps::Sort},
               {"edit", 5, &ChanceSteps::Edit},     {"delete", 1, &ChanceSteps::Delete},
               {"group", 2, &ChanceSteps::Group},   {"import", 1, &ChanceSteps::Import},
               {"filter", 1, &ChanceSteps::Filter}, {"return", 1, &ChanceSteps::Return}};
  std::map<std::string, int> done;
  const int count = FromEnvironment("CHANCE_STEPS", 2000);
  for (int step = 0; step < count; ++step) {
    int share = Draw(19);
    const auto *chosen = steps;
    while ((share -= chosen->Share) >= 0) ++chosen;
    SCOPED_TRACE("step " + std::to_string(step) + ": " + chosen->Name);
    (this->*chosen->Run)();
    ++done[chosen->Name];
    ASSERT_EQ(Contacts(*real), Contacts(*copy));
    ASSERT_FALSE(HasFailure());
  }
  for (const auto &[name, times] : done) std::printf("%s: %d\n", name.c_str(), times);
}

} // namespace

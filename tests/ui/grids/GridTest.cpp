// Grids used as a person uses them: with mouse and keyboard.
#include "support/TemporaryFolder.h"
#include "ui/LookStyle.h"
#include "ui/grids/GridColumns.h"
#include "ui/grids/KeyView.h"
#include "ui/grids/MarkCommands.h"
#include "ui/grids/PropertyEditLink.h"
#include <QApplication>
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QPainter>
#include <QTest>
#include <QTimer>
#include <QTreeWidget>
#include <chrono>
#include <ctime>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Gives each test a grid of its own, which tests fill through Show and then drive through its
// viewport, its headers and the keyboard. Show has to come first: the mouse helpers need laid-out
// columns and the key helpers a focus.
class TGridTest : public testing::Test {
protected:
  // Takes the first line as captions. The wait matters, as mouse and keys are sent to a window
  // that must be on the screen. ASSERT_TRUE leaves just Show when it fails, not the test that
  // called it.
  void Show(std::string_view text) {
    grid.Table().LoadFromText(text, {.Header = HeaderLine::Present});
    grid.RecreateCols();
    grid.SetOptions(grid.GetOptions() | goTag | goIndex | goCellEdit);
    grid.resize(700, 300);
    grid.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&grid));
    QApplication::setActiveWindow(&grid);
    grid.setFocus();
  }
  // Section 0 holds the marks, so a column at position 0 is in section 1. Position is the visual
  // place, which logicalIndex turns into the section number that the model uses, also after
  // columns were moved.
  int SectionOf(const char *caption) {
    return grid.horizontalHeader()->logicalIndex(grid.getColByCaption(caption)->Position() + 1);
  }
  QPoint CellAt(int row, int section) { return grid.visualRect(grid.model()->index(row, section)).center(); }
  void Click(int row, const char *caption, Qt::KeyboardModifiers keys = {}) {
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, keys, CellAt(row, SectionOf(caption)));
  }
  void ClickMark(int row) { QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, CellAt(row, 0)); }
  QPoint HeaderAt(const char *caption, int x) {
    return {grid.horizontalHeader()->sectionViewportPosition(SectionOf(caption)) + x, 10};
  }
  void ClickHeader(const char *caption, Qt::KeyboardModifiers keys = {}) {
    QTest::qWait(QApplication::doubleClickInterval() + 20); // two clicks, not a double one
    QTest::mouseClick(grid.horizontalHeader()->viewport(), Qt::LeftButton, keys, HeaderAt(caption, 20));
  }
  // Moves in two steps, since Qt begins a drag only when the pointer has left the place of the
  // press by some distance.
  void DragHeader(const QPoint &from, const QPoint &to) {
    QWidget *header = grid.horizontalHeader()->viewport();
    QTest::mousePress(header, Qt::LeftButton, {}, from);
    QTest::mouseMove(header, (from + to) / 2);
    QTest::mouseMove(header, to);
    QTest::mouseRelease(header, Qt::LeftButton, {}, to);
  }
  // Sends the key to whatever has the focus, so the same helper serves the grid and a cell editor
  // that opened meanwhile.
  void KeyIn(Qt::Key key, Qt::KeyboardModifiers keys = {}) { QTest::keyClick(QApplication::focusWidget(), key, keys); }
  void Type(const char *text) { QTest::keyClicks(QApplication::focusWidget(), text); }
  std::vector<int> Rows() { return {grid.GetFirstRow(), grid.GetLastRow()}; }
  // Reads the table itself, not what the grid shows. The number is that of the field, which stays
  // the same when a column is moved.
  std::vector<std::string> Column(int field = 0) {
    std::vector<std::string> values;
    for (const TRow row : grid.Table().Rows()) values.emplace_back(row.GetField(field));
    return values;
  }

  TTemporaryFolder disk;
  TDataView grid;
};

// Rows 0 to 3 and fields 0 to 2. Lyon stands in rows 0 and 2 and the other towns once, which the
// tests of sorting, searching and filtering count on.
constexpr const char *People = "Nom\tVille\tNote\nZoé\tLyon\t3\nBob\tParis\t1\nAnne\tLyon\t2\nCarl\tNice\t10\n";

/// The first letter would find another row, and the rest replace what stands there.
TEST_F(TGridTest, TypingOverSeveralCellsChangesNone) {
  Show(People);
  const std::vector<std::string> before = Column();
  Click(0, "Nom");
  Click(2, "Nom", Qt::ShiftModifier);
  Type("bx");
  KeyIn(Qt::Key_Return);
  EXPECT_EQ(Column(), before);
}

/// A stranger's list may have as many, and a spreadsheet that was filled to its edge.
TEST_F(TGridTest, ThousandsOfColumnsTakeAMoment) {
  std::string captions = "Email";
  for (int i = 0; i < 20'000; ++i) captions += "\tc" + std::to_string(i);
  const auto start = std::chrono::steady_clock::now();
  Show(captions + "\na@x.example\n");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  EXPECT_EQ(grid.GetColCount(), 20'001);
}

TEST_F(TGridTest, CellsRowsAndColumnsAreChosen) {
  Show(People);
  Click(1, "Ville");
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Cell);
  EXPECT_EQ(grid.GetSelectedRow(), 1);
  EXPECT_EQ(grid.GetSelectedCol()->Caption, "Ville");
  Click(3, "Nom", Qt::ShiftModifier);
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Rows);
  EXPECT_THAT(Rows(), ElementsAre(1, 3));
  // Up leaves the choice of rows and goes from row 3 to the single cell in row 2, from where Shift
  // and Up reach back to row 1.
  KeyIn(Qt::Key_Up);
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Cell);
  KeyIn(Qt::Key_Up, Qt::ShiftModifier);
  EXPECT_THAT(Rows(), ElementsAre(1, 2));
  KeyIn(Qt::Key_A, Qt::ControlModifier);
  EXPECT_THAT(Rows(), ElementsAre(0, 3));
  KeyIn(Qt::Key_Space, Qt::ControlModifier);
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Column);
  // From here sorting needs Shift, so a plain click on the caption chooses the column instead.
  grid.SetSortKey(Qt::ShiftModifier);
  ClickHeader("Note");
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Column);
  EXPECT_EQ(grid.GetSelectedCol()->Caption, "Note");
  QTest::mouseClick(grid.verticalHeader()->viewport(), Qt::LeftButton, {}, {5, CellAt(2, 1).y()});
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Rows);
  EXPECT_THAT(Rows(), ElementsAre(2, 2));
}

TEST_F(TGridTest, AThousandLongCaptionsAreShownInAMoment) {
  Show("Email\r\na\r\n");
  std::string header = "Email";
  for (int i = 0; i < 998; ++i) header += "\t" + std::string(3000, 'V') + std::to_string(i);
  // std::clock counts processor time, so waiting for the screen doesn't add to it. Processing
  // events puts work that the grid may have queued inside the measured span.
  const std::clock_t start = std::clock();
  grid.Table().LoadFromText(header + "\r\na\r\n", {.Header = HeaderLine::Present});
  QCoreApplication::processEvents();
  EXPECT_EQ(grid.GetColCount(), 999);
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST_F(TGridTest, CellsAreEditedInPlace) {
  Show(People);
  grid.Table().Fields()[1].ValueList = {"Lyon", "Paris", "Nice"};
  Click(0, "Nom");
  // The first letter opens the cell and replaces Zoé; the rest goes to the editor, giving Emile.
  Type("E");
  ASSERT_EQ(grid.GetSelectMode(), SelectMode::Editing);
  Type("mile");
  KeyIn(Qt::Key_Return);
  EXPECT_TRUE(QTest::qWaitFor([this] { return grid.GetSelectMode() == SelectMode::Cell; }));
  EXPECT_EQ(grid.Table().Get(0).GetField(0), "Emile");
  grid.setFocus();
  KeyIn(Qt::Key_F2);
  Type("other");
  KeyIn(Qt::Key_Escape);
  EXPECT_TRUE(QTest::qWaitFor([this] { return grid.GetSelectMode() == SelectMode::Cell; }));
  EXPECT_EQ(grid.Table().Get(0).GetField(0), "Emile");

  Click(0, "Ville");
  QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, CellAt(0, SectionOf("Ville")));
  auto *box = grid.findChild<QComboBox *>();
  ASSERT_TRUE(box);
  EXPECT_EQ(box->currentText(), "Lyon");
  // Down goes from Lyon to Paris, the next in ValueList, and EndEdit(true) writes it into the
  // table.
  QTest::keyClick(box, Qt::Key_Down);
  grid.EndEdit(true);
  EXPECT_EQ(grid.Table().Get(0).GetField(1), "Paris");

  Click(0, "Ville");
  Type("P"); // opens the cell
  Type("au");
  KeyIn(Qt::Key_Tab);
  EXPECT_EQ(grid.Table().Get(0).GetField(1), "Pau") << "the list doesn't take what is typed";
  KeyIn(Qt::Key_Escape);

  Click(0, "Ville"); // a column is filled downwards
  for (const char *city : {"Rome", "Bonn", "Oslo"}) {
    Type("x"); // opens the cell
    // Removes the x again, so the town alone stays. Return then goes one row down: three towns
    // fill rows 0 to 2 and leave row 3 chosen.
    KeyIn(Qt::Key_Backspace);
    Type(city);
    KeyIn(Qt::Key_Return);
  }
  EXPECT_THAT(Column(1), ElementsAre("Rome", "Bonn", "Oslo", "Nice"));
  EXPECT_EQ(grid.GetSelectedRow(), 3);
  Click(3, "Nom");
  for (const Qt::Key arrow : {Qt::Key_Down, Qt::Key_Up}) { // in the last row, too
    Type("x");
    KeyIn(arrow);
    EXPECT_NE(grid.GetSelectMode(), SelectMode::Editing);
  }
  EXPECT_EQ(grid.GetSelectedRow(), 2);

  grid.getColByCaption("Note")->ReadOnly = true;
  Click(0, "Note");
  Type("7");
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Cell);
  EXPECT_EQ(grid.Table().Get(0).GetField(2), "3");
}

TEST_F(TGridTest, WhoLooksIntoALongCellCutsNothing) {
  const TLookStyle look; // its lines have no greatest length
  const std::string text(40'000, 'a');
  Show("Nom\tNote\nZoé\t" + text + "\n");
  // The second pass gives the column choices and edits the same cell again, so it ends with two
  // exclamation marks where the first pass left one.
  for (const bool isChoice : {false, true}) {
    if (isChoice) grid.Table().Fields()[1].ValueList = {"Lyon"};
    Click(0, "Note");
    KeyIn(Qt::Key_F2);
    ASSERT_EQ(grid.GetSelectMode(), SelectMode::Editing);
    // Goes behind the last letter, so the sign is added and doesn't replace a selected text.
    KeyIn(Qt::Key_End);
    Type("!");
    KeyIn(Qt::Key_Return);
    EXPECT_EQ(Column(1)[0], text + (isChoice ? "!!" : "!"));
  }
}

TEST_F(TGridTest, ACellThatNoLineCanShowIsNotOpened) {
  constexpr size_t length = 50'000'000;
  Show("Nom\tNote\nZoé\t" + std::string(length, 'W') + "\n");
  std::string told;
  // A modal box runs its own event loop, so the double click below wouldn't come back by itself.
  // Every 10 ms the timer looks for such a box, collects the text of its labels and closes it.
  QTimer closing;
  QObject::connect(&closing, &QTimer::timeout, [&] {
    QWidget *const box = QApplication::activeModalWidget();
    if (!box) return;
    for (const QLabel *label : box->findChildren<QLabel *>()) told += label->text().toStdString();
    box->close();
  });
  closing.start(10);
  const auto start = std::chrono::steady_clock::now();
  Click(0, "Note");
  QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, CellAt(0, SectionOf("Note")));
  EXPECT_TRUE(QTest::qWaitFor([&] { return !told.empty(); }));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
  EXPECT_THAT(told, testing::HasSubstr("qsTextTooLongToEdit"));
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Cell);
  EXPECT_EQ(Column(1)[0].size(), length);
}

TEST_F(TGridTest, TheTabKeyGoesToTheNextCellThatTakesAText) {
  Show(People);
  grid.getColByCaption("Note")->ReadOnly = true;
  Click(0, "Ville");
  KeyIn(Qt::Key_F2);
  Type("Rome");
  KeyIn(Qt::Key_Tab); // over the note and the mark of the next row
  ASSERT_EQ(grid.GetSelectMode(), SelectMode::Editing);
  Type("Eva");
  // Goes the same way back: Eva is kept in row 1, and Ville in row 0 opens again, where Escape
  // leaves Rome.
  KeyIn(Qt::Key_Backtab);
  KeyIn(Qt::Key_Escape);
  EXPECT_EQ(grid.Table().Get(0).GetField(1), "Rome");
  EXPECT_EQ(grid.Table().Get(1).GetField(0), "Eva");
  EXPECT_EQ(grid.GetSelectedRow(), 0);
}

TEST_F(TGridTest, RowsWithOthersBetweenThemAreChosenAndMarked) {
  Show(People);
  const auto chosen = [this] {
    std::string names;
    for (const TRow &row : grid.SelectedRows()) names += std::string(row.GetField(0)) + ' ';
    return names;
  };
  Click(0, "Ville");
  Click(2, "Nom", Qt::ControlModifier);
  Click(3, "Nom", Qt::ControlModifier);
  EXPECT_EQ(chosen(), "Zoé Anne Carl ");
  EXPECT_FALSE(grid.IsSelected(1));
  // On a row that is already chosen Ctrl takes it out, here even from another column.
  Click(3, "Ville", Qt::ControlModifier);
  EXPECT_EQ(chosen(), "Zoé Anne ");
  // Rows 0 and 2 are marked; inverting then marks rows 1 and 3 in their place.
  MarkSelection(grid);
  EXPECT_EQ(grid.View().MarkedCount(), 2);
  InvertMarks(grid);
  EXPECT_TRUE(grid.View().IsMarked(grid.GetRow(1)));
  grid.Table().Rows()[1].SetFlag(RowFlag::ToDelete, true); // somebody else's change
  // Bob leaves the table and Anne moves from row 2 to row 1. The choice follows the rows, not
  // their numbers.
  grid.Table().Rows().PackToDelete();
  EXPECT_EQ(chosen(), "Zoé Anne ");
  // Takes Zoé out. The same click on Anne changes nothing, as no other row is chosen.
  Click(0, "Nom", Qt::ControlModifier);
  Click(1, "Nom", Qt::ControlModifier);
  EXPECT_EQ(chosen(), "Anne ") << "the last one stays";
}

TEST_F(TGridTest, AMenuIsForAllChosenRows) {
  Show(People);
  Click(1, "Ville");
  Click(3, "Nom", Qt::ShiftModifier);
  QTest::mouseClick(grid.viewport(), Qt::RightButton, {}, CellAt(2, SectionOf("Ville")));
  EXPECT_THAT(Rows(), ElementsAre(1, 3));
  QTest::mouseClick(grid.viewport(), Qt::RightButton, {}, CellAt(0, SectionOf("Ville")));
  EXPECT_THAT(Rows(), ElementsAre(0, 0));
}

TEST_F(TGridTest, MarksAndCheckCellsAreTicked) {
  Show(People);
  grid.getColByCaption("Note")->Kind = CellKind::Check;
  ClickMark(2);
  EXPECT_TRUE(grid.Table().Get(2).GetFlag(RowFlag::Marked));
  ClickMark(2);
  EXPECT_FALSE(grid.Table().Get(2).GetFlag(RowFlag::Marked));
  // The 3 that stood there doesn't count as a tick, so the first click sets True and Space then
  // empties the field.
  Click(0, "Note");
  EXPECT_EQ(grid.Table().Get(0).GetField(2), "True");
  KeyIn(Qt::Key_Space);
  EXPECT_EQ(grid.Table().Get(0).GetField(2), "");
  grid.SelectRows(1, 3);
  // With whole rows chosen Space ticks their marks, not the check cells.
  KeyIn(Qt::Key_Space);
  EXPECT_EQ(grid.Table().GetFlagCount(RowFlag::Marked), 3);
}

TEST_F(TGridTest, HeaderClicksSort) {
  Show(People);
  Click(1, "Nom"); // Bob
  ClickHeader("Nom");
  EXPECT_THAT(Column(), ElementsAre("Anne", "Bob", "Carl", "Zoé"));
  EXPECT_EQ(grid.GetSelectedRow(), 1); // still Bob
  ClickHeader("Nom");
  EXPECT_THAT(Column(), ElementsAre("Zoé", "Carl", "Bob", "Anne"));
  EXPECT_EQ(grid.GetSelectedRow(), 2);
  EXPECT_EQ(grid.getColByCaption("Nom")->Arrow, SortImage::Descending);
  // Ville sorts first and the Shift click adds Nom within equal towns: Anne and Zoé for Lyon, then
  // Carl for Nice and Bob for Paris.
  ClickHeader("Ville");
  ClickHeader("Nom", Qt::ShiftModifier);
  EXPECT_THAT(Column(), ElementsAre("Anne", "Zoé", "Carl", "Bob"));
  EXPECT_EQ(grid.GetSortList().size(), 2u);
  // Lyon occurs twice and comes first. This order replaces the sort by columns, so the sort list
  // is empty afterwards.
  grid.DoColAction(TDataView::SortByFrequency, *grid.getColByCaption("Ville"));
  EXPECT_THAT(Column(1), ElementsAre("Lyon", "Lyon", "Nice", "Paris"));
  EXPECT_TRUE(grid.GetSortList().empty());
  grid.SelectCol(2);
  KeyIn(Qt::Key_Return);
  EXPECT_EQ(Column(2).front(), "1");
  EXPECT_TRUE(grid.IsColSorted(*grid.getColByCaption("Note")));
}

TEST_F(TGridTest, ColumnsAreMovedSizedAndHidden) {
  Show(People);
  DragHeader(HeaderAt("Nom", 20), HeaderAt("Note", 110));
  EXPECT_EQ(grid.GetCol(2)->Caption, "Nom");
  EXPECT_THAT(Column(), ElementsAre("Zoé", "Bob", "Anne", "Carl")); // moving doesn't sort
  EXPECT_TRUE(grid.Table().IsDirty()) << "the place is kept with the list";
  grid.Table().SetDirty(false);
  // One pixel inside the right edge the drag sizes the column: 40 pixels more give 175, up from
  // 135.
  const QPoint edge = HeaderAt("Ville", grid.getColByCaption("Ville")->GetWidth() - 1);
  DragHeader(edge, edge + QPoint(40, 0));
  EXPECT_EQ(grid.getColByCaption("Ville")->GetWidth(), 175);
  EXPECT_EQ(grid.Table().Fields()[1].Width, 175);
  EXPECT_FALSE(grid.Table().IsDirty()) << "a width alone is no reason to ask for saving";

  grid.getColByCaption("Ville")->SetVisible(false);
  EXPECT_EQ(grid.FirstVisible(), 1);
  EXPECT_EQ(grid.GetVisibleCount(), 2);
  grid.SelectCol(1); // Note
  // Removes field 2 from the table. The hidden Ville is passed over and Nom is chosen, whose field
  // number stays 0 because it stood before the removed one.
  DeleteThenSelectNearestVisibleCol(grid);
  EXPECT_EQ(grid.Table().Get(0).Getline(), "Zoé\tLyon");
  EXPECT_EQ(grid.GetSelectedCol()->Caption, "Nom");
  EXPECT_EQ(grid.getColByCaption("Nom")->Field, 0);
}

TEST_F(TGridTest, FollowsItsTable) {
  Show(People);
  Click(2, "Ville");
  TDataList &table = grid.Table();
  // The handle goes on naming Anne's row while rows before it come and go.
  const TRow anne = table.Get(2);
  table.InsertLine(0, "New\tRome\t0");
  EXPECT_EQ(grid.GetRowCount(), 5);
  EXPECT_EQ(grid.GetCurrentRow(), anne);
  // Hides Zoé, who was pushed to row 1. The table keeps five rows, the grid shows New, Bob, Anne
  // and Carl.
  table.Get(1).SetFlag(RowFlag::Shown, false);
  EXPECT_EQ(grid.GetRowCount(), 4);
  EXPECT_EQ(grid.getRowIndex(anne), 2);
  EXPECT_EQ(grid.GetCurrentRow(), anne);
  grid.getColByCaption("Nom")->SetWidth(200);
  // The new field pushes Nom from field 0 to 1; its column must keep its width and still read the
  // right text.
  table.InsertColumn(0, FieldType::Bool, ContentKind::None, "Actif");
  ASSERT_EQ(grid.GetColCount(), 4);
  EXPECT_EQ(grid.getColByCaption("Nom")->GetWidth(), 200);
  EXPECT_EQ(grid.GetCellText(*grid.getColByCaption("Nom"), 0), "New");
  grid.InsertRow(1);
  EXPECT_EQ(table.Get(2).Getline(), ""); // before the shown row, behind the hidden one
  anne.SetFlag(RowFlag::ToDelete, true);
  table.Rows().PackToDelete();
  EXPECT_EQ(grid.GetRowCount(), 4);
  EXPECT_EQ(grid.GetSelectedRow(), 2); // where she stood
  table.Clear();
  EXPECT_EQ(grid.GetRowCount(), 0);
  EXPECT_EQ(grid.GetSelectedRow(), -1);
  // Without rows a column can still be chosen and deleted: the four columns outlive Clear and
  // become three.
  grid.SelectCol(1);
  EXPECT_EQ(grid.GetSelectedCol(), grid.GetCol(1));
  DeleteThenSelectNearestVisibleCol(grid);
  EXPECT_EQ(table.GetfieldCount(), 3);
}

TEST_F(TGridTest, AfterADeletedRowTheNextOneIsChosenAsARow) {
  Show(People);
  for (const char *left : {"Anne", "Carl"}) {
    grid.SelectRows(1, 1);
    grid.DeleteRow(1);
    EXPECT_EQ(grid.GetSelectMode(), SelectMode::Rows);
    EXPECT_EQ(grid.GetCurrentRow().GetField(0), left);
  }
  grid.DeleteRow(1); // the last one
  EXPECT_EQ(grid.GetSelectMode(), SelectMode::Rows);
  EXPECT_EQ(grid.GetCurrentRow().GetField(0), "Zoé");
}

TEST_F(TGridTest, AComposedLetterBeginsAnEditAsAnyOther) {
  Show(People);
  Click(0, "Nom");
  // An input method delivers a finished letter as an event and not as a key press, so it is sent
  // to the grid directly.
  QInputMethodEvent letter;
  letter.setCommitString("ê");
  QApplication::sendEvent(&grid, &letter);
  ASSERT_EQ(grid.GetSelectMode(), SelectMode::Editing);
  Type("te");
  KeyIn(Qt::Key_Return);
  EXPECT_TRUE(QTest::qWaitFor([this] { return grid.GetSelectMode() == SelectMode::Cell; }));
  EXPECT_EQ(grid.Table().Get(0).GetField(0), "ête");
}

TEST_F(TGridTest, MovedColumnsStandThereAgainWhenTheListIsOpened) {
  Show(People);
  const std::string path = disk / "list.txt";
  grid.MoveCol(*grid.getColByCaption("Note"), 0);
  EXPECT_TRUE(grid.Table().IsDirty());
  grid.Table().SetFormatFlags(ffHeader | ffSideFile);
  ASSERT_EQ(grid.Table().Save(path), 0);
  // A fresh list reads the file and is told nothing else, so the place of Note must come from what
  // Save wrote.
  TDataList again;
  ASSERT_TRUE(again.LoadFromFile(path));
  TRowView view(again);
  TDataView other;
  other.Bind(view);
  EXPECT_EQ(other.GetCol(0)->Caption, "Note");
  EXPECT_EQ(other.GetCol(1)->Caption, "Nom");
  EXPECT_FALSE(again.IsDirty());
}

TEST_F(TGridTest, StoredWidthsSurviveAnotherGrid) {
  TDataList list;
  list.LoadFromText("a\tb\tc\n1\t2\t3\n", {.Separator = '\t'});
  // Three different widths, 200 to 202, show up a mix-up of columns, and also a grid that would
  // write its own widths over them.
  for (int field = 0; field < 3; ++field) list.Fields()[field].Width = 200 + field;
  TRowView view(list);
  TDataView other;
  other.Bind(view);
  for (int field = 0; field < 3; ++field) EXPECT_EQ(other.getColByField(field)->GetWidth(), 200 + field);
}

TEST_F(TGridTest, ManyRowsAddedOneByOneCostNoMoreThanOnce) {
  Show(People);
  Click(1, "Nom");
  const TRow bob = grid.GetCurrentRow();
  for (int i = 0; i < 100000; ++i) // would take minutes if each made the grid count its rows
    grid.Table().AddLine("x");
  // Hides Zoé: 4 rows and 100,000 new ones less one make 100,003, and Bob moves up to row 0.
  grid.Table().Get(0).SetFlag(RowFlag::Shown, false);
  EXPECT_EQ(grid.GetRowCount(), 100003);
  EXPECT_EQ(grid.GetCurrentRow(), bob);
  EXPECT_EQ(grid.GetSelectedRow(), 0);
}

TEST_F(TGridTest, SearchSelectsOrMarks) {
  Show(People);
  TSearchOptions search;
  // Finds Lyon too, as case doesn't count. A hit returns its row number plus one, so 1 and 3 mean
  // rows 0 and 2, and 0 means that no further row was found.
  search.Text = "lyon";
  EXPECT_EQ(grid.FullSearch(search), 1);
  search.Continue = true;
  EXPECT_EQ(grid.FullSearch(search), 3);
  EXPECT_EQ(grid.GetSelectedRow(), 2);
  EXPECT_EQ(grid.FullSearch(search), 0);
  search.Action = SearchAction::Mark;
  EXPECT_EQ(grid.FullSearch(search), 2);
  EXPECT_EQ(grid.Table().GetFlagCount(RowFlag::Marked), 2);
}

TEST_F(TGridTest, KeyViewFiltersTheRows) {
  Show(People);
  TKeyView keys;
  keys.Bind(grid);
  keys.ChangeKeyField(1);
  keys.resize(260, 200);
  keys.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&keys));
  ASSERT_EQ(keys.GetRowCount(), 4);
  EXPECT_EQ(keys.GetCellText(keys.KeyCol(), 1), "Lyon");
  const auto click = [&](int line, int section) {
    QTest::mouseClick(keys.viewport(), Qt::LeftButton, {},
                      keys.visualRect(keys.model()->index(line, section)).center());
  };
  // Waits for the count, since the grid may be filtered only after the click has returned.
  const auto shown = [&](int count) { return QTest::qWaitFor([&] { return grid.GetRowCount() == count; }); };
  click(1, 1);
  EXPECT_TRUE(shown(2));
  click(3, 0); // ticking adds
  EXPECT_TRUE(shown(3));
  EXPECT_TRUE(keys.GetInFilters(1) && keys.GetInFilters(3) && !keys.GetInFilters(0));
  click(1, 0);
  EXPECT_TRUE(shown(1));
  // Now the last tick can't be taken away, so the grid keeps its one row.
  keys.ClearDisabled = true;
  click(3, 0);
  EXPECT_TRUE(shown(1));
  QTest::keyClick(&keys, Qt::Key_Home, Qt::ControlModifier);
  EXPECT_TRUE(shown(4));
  EXPECT_TRUE(keys.SelectKeyValue("nice"));
  EXPECT_TRUE(shown(1));
}

TEST_F(TGridTest, PaintingIsTakenOver) {
  Show(People);
  int headers = 0;
  // Returning true tells the grid that the cell is painted, so a red centre shows that nothing was
  // drawn over it.
  grid.OnPaintCell = [&](QPainter &painter, QString &, const TCol &, int, const QRect &area) {
    painter.fillRect(area, Qt::red);
    return true;
  };
  grid.OnPaintHeader = [&](QPainter &, QString &, bool &drawText, int &, const TCol &, const QRect &) {
    ++headers;
    drawText = false;
  };
  const QImage picture = grid.grab().toImage();
  EXPECT_GE(headers, 3);
  EXPECT_EQ(picture.pixelColor(grid.viewport()->mapTo(&grid, CellAt(0, 1))), QColor(Qt::red));
}

/// A screen reader asks for the cell that was chosen while its row still goes.
/// Qt goes on with the cell that it has asked about.
TEST_F(TGridTest, WhoAsksForACellTakesNoRowsAway) {
  Show(People);
  grid.hide(); // another page changes the list
  const QAbstractItemModel &model = *grid.model();
  ASSERT_EQ(model.rowCount(), 4);
  // The hidden grid keeps its four rows until it is shown, though the table is empty. Asking for
  // row 2 must not bring the count down in the middle of the call.
  grid.Table().Clear(false);
  for (const int role : {Qt::CheckStateRole, Qt::DisplayRole})
    for (int column = 0; column < model.columnCount(); ++column) model.data(model.index(2, column), role);
  EXPECT_EQ(model.rowCount(), 4);
  grid.show();
  EXPECT_EQ(model.rowCount(), 0);
}

TEST(CustomGrille, NobodyReadsRowsThatWentAlready) {
  std::vector<std::string> rows{"one", "two", "three", "four"};
  bool wasBeyond = false;
  TCustomGrille grid;
  // Once set it stays set, and rows is not read beyond its end, so a late request fails the check
  // instead of crashing.
  grid.AddCol("Name");
  grid.OnGetStringCell = [&](const TCol &, int row) {
    wasBeyond |= row >= static_cast<int>(rows.size());
    return wasBeyond ? "" : rows[static_cast<size_t>(row)];
  };
  grid.show();
  grid.SetRowCount(4);
  grid.SetSelectedRow(3);
  QString read;
  QObject::connect(grid.selectionModel(), &QItemSelectionModel::selectionChanged,
                   [&read](const QItemSelection &chosen, const QItemSelection &left) {
                     // Reads the cells as a screen reader would. Those just chosen come last, so
                     // read ends with their text.
                     for (const QModelIndex &cell : left.indexes() + chosen.indexes()) read = cell.data().toString();
                   });
  // The data shrinks first and the grid learns it after, with the vanished row 3 still chosen.
  rows.resize(1);
  grid.SetRowCount(1);
  EXPECT_FALSE(wasBeyond);
  rows.emplace_back("new");
  grid.SetRowCount(2);
  grid.SetSelectedRow(1);
  EXPECT_EQ(read, "new");
}

TEST(PropertyEditLink, ChoicesOpenFromTheWholeRow) {
  QTreeWidget tree;
  tree.setColumnCount(2);
  const auto item = new QTreeWidgetItem(&tree, {"Address", "None"});
  item->setFlags(item->flags() | Qt::ItemIsEditable);
  TPropertyEditLink editor(tree, 1);
  editor.Prepare = [](const QModelIndex &) {
    return TPropertyEditLink::TCell{.Choices = {{0, "None"}, {1, "E MAIL"}}};
  };
  int chosen = -1;
  editor.Chosen = [&](const QModelIndex &, int id) { chosen = id; };
  tree.show();
  tree.setCurrentItem(item, 0);
  for (const Qt::Key key : {Qt::Key_F2, Qt::Key_Space}) {
    QTest::keyClick(&tree, key);
    const auto choices = tree.findChild<QComboBox *>("Choices");
    ASSERT_NE(choices, nullptr);
    choices->setCurrentIndex(1);
    editor.EndEdit();
    // Reading also resets to -1, so the second key can't pass on the first one's choice.
    EXPECT_EQ(std::exchange(chosen, -1), 1);
    // Deletes the closed box now, or findChild could return the old one in the next pass.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  }
  QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(item).center());
  EXPECT_NE(tree.findChild<QComboBox *>("Choices"), nullptr) << "also of the row that is chosen already";
  EXPECT_EQ(item->text(0), "Address");
}

TEST(PropertyEditLink, WhoWalksThroughTheRowsChangesNothing) {
  QTreeWidget tree;
  tree.setColumnCount(2);
  for (const char *name : {"Address", "Name"}) {
    const auto item = new QTreeWidgetItem(&tree, {name, ""});
    item->setFlags(item->flags() | Qt::ItemIsEditable);
  }
  TPropertyEditLink editor(tree, 1);
  // Holds the edited data: Prepare reads the choice of the row and Chosen writes it, so a change
  // would show at the end.
  int chosen[] = {1, 1};
  editor.Prepare = [&](const QModelIndex &cell) {
    return TPropertyEditLink::TCell{.Choices = {{0, "None"}, {1, "First"}, {2, "Second"}},
                                    .Chosen = chosen[cell.row()]};
  };
  editor.Chosen = [&](const QModelIndex &cell, int id) { chosen[cell.row()] = id; };
  tree.show();
  const auto press = [&](Qt::Key key) {
    editor.EditSelected();
    QTest::keyClick(tree.findChild<QComboBox *>("Choices"), key);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return tree.currentIndex().row();
  };
  tree.setCurrentItem(tree.topLevelItem(0), 0);
  // A combo box would go to Second by itself; here the arrows and End change the row and leave the
  // choice.
  EXPECT_EQ(press(Qt::Key_Down), 1);
  EXPECT_EQ(press(Qt::Key_Up), 0);
  EXPECT_EQ(press(Qt::Key_End), 1);
  EXPECT_THAT(chosen, testing::Each(1));
}

} // namespace

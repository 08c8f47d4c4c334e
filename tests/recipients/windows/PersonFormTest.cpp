// The form of one person beside the list: what is typed there, and whose it is.
#include "recipients/windows/PersonForm.h"
#include "recipients/windows/FieldPanels.h"
#include "recipients/windows/FormDock.h"
#include "recipients/windows/PageFixture.h"
#include "shared/Greetings.h"
#include "shared/OptionsFile.h"
#include <QAbstractButton>
#include <QClipboard>
#include <QComboBox>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QPlainTextEdit>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The fields are Email 0, Nom 1, Ville 2 and Envoyé 3. Only Ann has a value in Envoyé, and that
// column gets no panel in the form.
constexpr const char *Three = "Email\tNom\tVille\tEnvoyé\r\na@x.example\tAnn\tParis\t1\r\nb@y.example\tBob\tRome\t\r\n"
                              "c@x.example\tCarl\tBonn\t\r\n";

} // namespace

// Adds the form of one person to the page fixture. The helpers find a panel or cell by its caption
// anew on each call, because columns move, are inserted and get deleted during the tests and a
// remembered number would then mean another field.
class PersonForm : public RecipientsPage {
protected:
  // Hides the version of the base class, which loads the list without choosing a row or showing
  // the form. Tests that need that state, for instance to add columns first, call
  // RecipientsPage::Open by name.
  void Open(const char *list, FormPlace place = FormPlace::Top) {
    RecipientsPage::Open(list);
    Grid().SetSelectedRow(0);
    Dock().Show(place);
    Settle();
  }
  // Lets the event loop run for 150 ms, for what the form does with a delay. A check that stands
  // before this call claims that the effect is immediate.
  static void Settle() { QTest::qWait(150); }
  TFormDock &Dock() const { return *page->findChild<TFormDock *>(); }
  TFieldPanels &Fields() const { return *page->findChild<TFieldPanels *>(); }
  TFieldPanel &Panel(const char *caption) const {
    for (TFieldPanel *panel : Fields().Panels())
      if (panel->Field == List().Fields().FindByCaption(caption)) return *panel;
    // An unknown caption ends the test with its name in the exception.
    throw std::out_of_range(caption);
  }
  // Asking for a control also gives it the focus, so the field that had it before is left. Some
  // tests call this for that effect alone. A control of another class than TControl throws
  // std::bad_cast.
  template <class TControl = QLineEdit> TControl &Control(const char *caption) const {
    auto &control = dynamic_cast<TControl &>(Panel(caption).Control());
    control.setFocus();
    return control;
  }
  // Counts rows as the list stores them, while Shown goes by the rows of the grid.
  std::string Cell(int row, const char *caption) const {
    return std::string(List().Get(row).GetField(List().Fields().FindByCaption(caption)));
  }
  std::vector<std::string> Order() const {
    std::vector<std::string> captions;
    for (const TFieldPanel *panel : Fields().Panels()) captions.push_back(List().getFieldCaption(panel->Field));
    return captions;
  }
};

TEST(PersonFormCells, FillColumnsWithinTheRoom) {
  // With true the height is the limit: 3 fields at 2 to a column need 2 columns.
  EXPECT_EQ(ArrangeCells(3, {9, 2}, true), (TCells{2, 2})); // two and one
  // Room for no row at all counts as one row, so the 3 fields stand side by side.
  EXPECT_EQ(ArrangeCells(3, {9, 0}, true), (TCells{3, 1}));
  // With false the width is the limit: 20 fields at 3 abreast need 7 rows, although there is room
  // for only 4.
  EXPECT_EQ(ArrangeCells(20, {3, 4}, false), (TCells{3, 7}));
  EXPECT_EQ(ArrangeCells(2, {3, 4}, false), (TCells{2, 1}));
  EXPECT_EQ(ArrangeCells(0, {0, 0}, false), TCells());
}

TEST_F(PersonForm, EveryChangeByThePersonStandsInTheListAtOnce) {
  Open(Three);
  EXPECT_FALSE(workspace.Campaign.IsDirty()) << "showing somebody changes nothing";
  QLineEdit &name = Control("Nom");
  EXPECT_EQ(name.text(), "Ann");
  name.selectAll();
  QTest::keyClicks(&name, "Anna ");
  Settle();
  // The list gets the text without its last blank, but the control keeps it; otherwise typing on
  // would give "AnnaMaria".
  EXPECT_EQ(Cell(0, "Nom"), "Anna");
  QTest::keyClicks(&name, "Maria");
  EXPECT_EQ(Cell(0, "Nom"), "Anna Maria") << "the blank stays while one types";
  QApplication::clipboard()->setText(" Lee");
  name.paste();
  EXPECT_EQ(Cell(0, "Nom"), "Anna Maria Lee");
  // Text that an input method is still composing isn't a change yet. The list takes the letter
  // when it is committed.
  QInputMethodEvent composing("é", {});
  QApplication::sendEvent(&name, &composing);
  EXPECT_EQ(Cell(0, "Nom"), "Anna Maria Lee");
  QInputMethodEvent composed;
  composed.setCommitString("é");
  QApplication::sendEvent(&name, &composed);
  EXPECT_EQ(Cell(0, "Nom"), "Anna Maria Leeé");
  while (name.isUndoAvailable()) name.undo();
  EXPECT_EQ(Cell(0, "Nom"), "Ann");
  // Moves the caret to the end without selecting, so that the letter is appended and makes "Anne".
  name.end(false);
  QTest::keyClicks(&name, "e");
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  EXPECT_THAT(ReadFile(folder + CampaignFile::Recipients), HasSubstr("Anne\t"));
}

TEST_F(PersonForm, WhatWasTypedIsTakenBackFromTheNextField) {
  Open(Three);
  page->activateWindow();
  QLineEdit &name = Control("Nom");
  name.selectAll();
  QTest::keyClicks(&name, "Feld");
  QTest::keyClick(&name, Qt::Key_Tab);
  Settle();
  QWidget *next = QApplication::focusWidget();
  ASSERT_NE(next, &name);
  // The next field has no typing of its own to undo, so the keys take back the last change to the
  // list, and the field that was left shows the old name again.
  QTest::keyClick(next, Qt::Key_Z, Qt::ControlModifier);
  Settle();
  EXPECT_EQ(Cell(0, "Nom"), "Ann");
  EXPECT_EQ(name.text(), "Ann");
}

TEST_F(PersonForm, AnAddressCountsWhenItsFieldIsLeft) {
  Open(Three);
  QLineEdit &email = Control("Email");
  email.selectAll();
  QTest::keyClicks(&email, "new@x.example");
  // Unlike a name, an address isn't stored letter by letter: until the field is left, both the old
  // address and its Envoyé value stay.
  EXPECT_EQ(Cell(0, "Email"), "a@x.example");
  EXPECT_EQ(Cell(0, "Envoyé"), "1");
  // Choosing another row counts as leaving the field, and the text has to reach row 0, where it
  // was typed, not the row now chosen.
  Grid().SetSelectedRow(1); // while the caret is still there
  Settle();
  EXPECT_EQ(Cell(0, "Email"), "new@x.example");
  EXPECT_EQ(Cell(0, "Envoyé"), "") << "she hasn't received it yet";
  EXPECT_EQ(Cell(1, "Email"), "b@y.example");
  EXPECT_EQ(email.text(), "b@y.example");
  email.setText("b2@y.example");
  // Saving also takes in an address whose field still has the focus.
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  EXPECT_EQ(Cell(1, "Email"), "b2@y.example");
}

TEST_F(PersonForm, TextsStayWithTheirRowAndColumn) {
  Open(Three);
  QLineEdit &name = Control("Nom");
  // Sorted downwards by address, the rows are Carl, Bob, Ann.
  List().Rows().Sort(0, CompareType::Plain, false); // Ann is the last one now
  List().InsertColumn(0, FieldType::Str, ContentKind::None, "New");
  // Nothing has settled since the sort and the insertion, so the form hasn't caught up. The text
  // must still find Ann, now in the last row, and Nom, now field 2 instead of 1.
  name.setText("Anna");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl", "Bob", "Anna"));
  Settle();
  EXPECT_THAT(Order(), ElementsAre("New", "Email", "Nom", "Ville"));
  RecipientsPage::Open("Email\tNom\r\nz@x.example\tZoe\r\n");
  // The control was filled from the list before, so its text is dropped rather than written to
  // whoever has row 0 now.
  name.setText("Anna");
  EXPECT_EQ(Cell(0, "Nom"), "Zoe") << "another list has the same row numbers";
}

TEST_F(PersonForm, ATextThatIsTooLongToBeEditedIsOnlyLookedAt) {
  // A QLineEdit holds 32,767 characters unless told otherwise. Writing back what it shows of this
  // text would cut the cell, so the field is read-only.
  const std::string text(200'000, 'W');
  Open(("Email\tNom\tVille\r\na@x.example\t" + text + "\tParis\r\nb@x.example\tBob\tRome\r\n").c_str());
  EXPECT_TRUE(Control("Nom").isReadOnly());
  EXPECT_FALSE(Control("Ville").isReadOnly());
  QTest::keyClicks(&Control("Nom"), "x");
  Grid().SetSelectedRow(1);
  Settle();
  EXPECT_EQ(Cell(0, "Nom"), text);
  // Being read-only depends on the text shown, not on the column: Bob's short name can be edited
  // in the same panel.
  EXPECT_FALSE(Control("Nom").isReadOnly());
}

TEST_F(PersonForm, CommentsHaveLinesAndGreetingsAreChosen) {
  RecipientsPage::Open("Email\tNom\r\na@x.example\tAnn\r\n");
  TRecipientColumns columns(workspace.Campaign, workspace.Recipients, ask);
  const int note = columns.AddContent(ContentKind::Comments), first = columns.AddContent(ContentKind::Greeting);
  const std::string comments = List().getFieldCaption(note), greeting = List().getFieldCaption(first);
  List().Get(0).SetField(note, "a|b");
  List().Get(0).SetField(first, "Head of sales");
  Grid().SetSelectedRow(0);
  Dock().Show(FormPlace::Left);
  Settle();
  auto &memo = Control<QPlainTextEdit>(comments.c_str());
  // A | in the cell is a line break in the control, and the other way round.
  EXPECT_EQ(memo.toPlainText(), "a\nb");
  memo.moveCursor(QTextCursor::End);
  QTest::keyClick(&memo, Qt::Key_Return);
  // A typed | becomes a line break at once, as the cell couldn't tell the two apart.
  QTest::keyClicks(&memo, "c|d");
  EXPECT_EQ(memo.toPlainText(), "a\nb\nc\nd");
  EXPECT_EQ(Cell(0, comments.c_str()), "a|b|c|d");

  auto &choice = Control<QComboBox>(greeting.c_str());
  EXPECT_EQ(choice.currentText(), "Head of sales");
  // One notch downwards, which a plain combo box would take as a choice of the next entry.
  QWheelEvent wheel({5, 5}, choice.mapToGlobal(QPointF(5, 5)), {}, {0, -120}, Qt::NoButton, Qt::NoModifier,
                    Qt::NoScrollPhase, false);
  QApplication::sendEvent(&choice, &wheel);
  EXPECT_EQ(Cell(0, greeting.c_str()), "Head of sales") << "nobody has chosen";
  // Home goes to the first entry, the empty one, and Down from there to the greeting for a man.
  // The text "Head of sales" came from the cell.
  QTest::keyClick(&choice, Qt::Key_Home);
  QTest::keyClick(&choice, Qt::Key_Down);
  EXPECT_EQ(Cell(0, greeting.c_str()), GetGreetingToWriteInQV(Greeting::Man));
  QTest::keyClick(&choice, Qt::Key_Up);
  EXPECT_EQ(Cell(0, greeting.c_str()), "");
}

TEST_F(PersonForm, KeysGoFromFieldToFieldAndOnToANewPerson) {
  Open(Three);
  // Each key goes to whichever control has the focus at that moment, since the key before may have
  // moved it.
  const auto press = [](Qt::Key key, Qt::KeyboardModifiers with = Qt::NoModifier) {
    QTest::keyClick(QApplication::focusWidget(), key, with);
    Settle();
  };
  const auto isIn = [&](const char *caption) { return QApplication::focusWidget() == &Panel(caption).Control(); };
  Control("Email");
  press(Qt::Key_Return);
  EXPECT_TRUE(isIn("Nom"));
  // The grid's selected column follows the field that has the focus.
  EXPECT_EQ(Grid().GetSelectedCol()->Field, Panel("Nom").Field);
  press(Qt::Key_Tab, Qt::ShiftModifier);
  EXPECT_TRUE(isIn("Email"));
  Control("Ville");
  // Tab in the last field starts a new person, here right below Ann in row 1, so that Carl moves
  // to row 3 for the time being.
  press(Qt::Key_Tab);
  EXPECT_TRUE(isIn("Email"));
  EXPECT_EQ(List().GetCount(), 4);
  EXPECT_EQ(Grid().GetSelectedRow(), 1);
  press(Qt::Key_Escape);
  EXPECT_TRUE(Grid().hasFocus());
  QString status;
  QObject::connect(page.get(), &TRecipientsPage::StatusChanged, page.get(),
                   [&](const QString &text) { status = text; });
  // Leaving the new row while it is still empty drops it. Carl remains the current person although
  // his row number goes back to 2.
  Grid().SetSelectedRow(3);
  Settle();
  EXPECT_THAT(status.toStdString(), HasSubstr("3")) << "who was dropped doesn't count";
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Bob", "Carl")) << "nobody stays who got no value";
  EXPECT_EQ(Grid().GetCurrentRow().GetField(1), "Carl");
}

TEST_F(PersonForm, AnEmptyListAsksBeforeItTakesSomebodyIn) {
  Open("Email\tNom\r\n");
  for (const int answer : {Modal::No, Modal::Yes}) {
    ask.Answer(answer);
    QTest::keyClicks(&Control("Nom"), "Zoe");
    Settle();
    // A refusal leaves the list at 0 rows, and consent makes it 1.
    EXPECT_EQ(List().GetCount(), answer == Modal::Yes);
  }
  // The question comes up during the typing, and the letters that led to it must not be lost.
  EXPECT_EQ(Cell(0, "Nom"), "Zoe");
  EXPECT_EQ(Control("Nom").text(), "Zoe");
}

TEST_F(PersonForm, FieldsAreAddedAndDeleted) {
  Open(Three);
  TRecipientColumns columns(workspace.Campaign, workspace.Recipients, ask);
  const auto hasMissing = [&](ContentKind kind) {
    const std::vector<ContentKind> missing = columns.MissingContents();
    return std::count(missing.begin(), missing.end(), kind) == 1;
  };
  EXPECT_TRUE(hasMissing(ContentKind::UserField1));
  // User fields are offered one at a time: the second is missing only once the first exists.
  EXPECT_FALSE(hasMissing(ContentKind::UserField2));
  EXPECT_FALSE(hasMissing(ContentKind::Email));
  // Takes the name that the new column would get, so that the next number has to be used.
  List().Fields()[1].FName = "Custom_field_1";
  EXPECT_EQ(List().getFieldCaption(columns.AddContent(ContentKind::UserField1)), "Custom_field_2");
  EXPECT_TRUE(hasMissing(ContentKind::UserField2));
  Settle();
  EXPECT_THAT(Order(), ElementsAre("Email", "Custom_field_1", "Ville", "Custom_field_2"));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(columns.DeleteAllColumns());
  // The three are Custom_field_1, Ville and Custom_field_2. Email and Envoyé aren't deleted.
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("3")));
  Settle();
  EXPECT_THAT(Order(), ElementsAre("Email"));
  EXPECT_EQ(Cell(0, "Envoyé"), "1");
}

TEST_F(PersonForm, APanelTakesItsColumnAlongAndAColumnItsPanel) {
  Open(Three);
  const auto drag = [&](const char *caption, QPoint by) {
    TFieldPanel &panel = Panel(caption);
    const QPoint start(4, 4);
    QTest::mousePress(&panel, Qt::LeftButton, {}, start);
    const QPoint end = panel.mapToGlobal(start) + by;
    for (int step = 0; step < 2; ++step) {
      // The local point is computed anew for each move, because the panel may have changed its
      // place after the first.
      QMouseEvent move(QEvent::MouseMove, panel.mapFromGlobal(end), end, Qt::NoButton, Qt::LeftButton, {});
      QApplication::sendEvent(&panel, &move);
    }
    QTest::mouseRelease(&panel, Qt::LeftButton, {}, start);
    Settle();
  };
  const auto columns = [&] {
    std::vector<std::string> captions;
    for (const int field : Grid().ShownFields()) captions.push_back(List().getFieldCaption(field));
    return captions;
  };
  // 3000 pixels lead beyond the last panel, so the dragged one becomes the last; the negative
  // distance makes it the first.
  drag("Email", {3000, 3000});
  EXPECT_THAT(Order(), ElementsAre("Nom", "Ville", "Email"));
  EXPECT_EQ(columns(), Order());
  drag("Ville", {-3000, -3000});
  EXPECT_THAT(Order(), ElementsAre("Ville", "Nom", "Email"));
  EXPECT_EQ(columns(), Order());
  Grid().MoveCol(*Grid().EmailCol(), 0);
  Settle();
  EXPECT_THAT(Order(), ElementsAre("Email", "Ville", "Nom"));
  // Ends the coupling of the two orders: from here on a dragged panel leaves the columns of the
  // grid as they are.
  page->findChild<QAction *>("tbx_synchroDest")->trigger();
  drag("Email", {3000, 3000});
  EXPECT_THAT(Order(), ElementsAre("Ville", "Nom", "Email"));
  EXPECT_THAT(columns(), ElementsAre("Email", "Ville", "Nom"));
}

TEST_F(PersonForm, BesideResultsOnlyNotesCanBeChanged) {
  RecipientsPage::Open(Three);
  TRecipientColumns columns(workspace.Campaign, workspace.Recipients, ask);
  const std::vector notes{columns.AddContent(ContentKind::UserField1), columns.AddContent(ContentKind::Comments)};
  TRecipientsView results(workspace, true);
  TPersonForm form(workspace, results, true);
  form.show();
  results.Grid().SetSelectedRow(1);
  form.Refresh();
  std::vector<int> editable;
  for (const TFieldPanel *panel : form.Fields().Panels())
    if (panel->IsEditable()) editable.push_back(panel->Field);
  EXPECT_EQ(editable, notes);
  // Email, Nom, Ville and the two added columns are all shown, even though only the last two can
  // be edited.
  EXPECT_EQ(form.Fields().Panels().size(), 5u);
}

TEST_F(PersonForm, StandsAtEachSideAndKeepsItsSize) {
  page->resize(824, 640);
  for (const FormPlace place : {FormPlace::Left, FormPlace::Right, FormPlace::Top, FormPlace::Bottom}) {
    Open(Three, place);
    const QRect form = page->findChild<TPersonForm *>()->geometry(), list = View().rect();
    EXPECT_GE(form.width(), Fields().Cell().width());
    EXPECT_GE(form.height(), Fields().Cell().height());
    EXPECT_GE(list.width(), 217);
    EXPECT_GE(list.height(), 120);
  }
  page->findChild<TPersonForm *>()->findChild<QAbstractButton *>("BtnCloseFrmDest")->click();
  EXPECT_EQ(Dock().Place(), FormPlace::Hidden);
  Dock().Show(FormPlace::Left);
  Dock().setSizes({333, 400});
  // setSizes doesn't emit this signal, so it is sent by hand, as when a person drags the handle.
  emit Dock().splitterMoved(333, 1);
  page->KeepState();
  EXPECT_EQ(TOptionsFile(workspace.Folders.ApplicationData()).Read().ReadInteger("Dest_Edit", "FormWidth"), 333);

  const auto restart = [this] {
    // The state has to be written first, because the new page is constructed before the assignment
    // destroys the old one.
    page->KeepState();
    page = std::make_unique<TRecipientsPage>(workspace);
    page->resize(824, 640);
    page->show();
    Settle();
  };
  Dock().Show(FormPlace::Right);
  restart();
  EXPECT_EQ(Dock().Place(), FormPlace::Right);
  EXPECT_TRUE(Dock().Form().isVisible());
  // The width was set with the form on the left and holds on the right as well.
  EXPECT_EQ(Dock().Form().width(), 333);
  Dock().Show(FormPlace::Hidden);
  restart();
  EXPECT_FALSE(Dock().Form().isVisible());
}

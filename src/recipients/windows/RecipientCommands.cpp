/*
 * Makes the actions and menus with which a page works on the recipients, and enables those that
 * fit the moment. A triggered action is first offered to the text field with the cursor; otherwise
 * it ends the editing of a cell and is posted, and runs only if Update still leaves it enabled.
 * ChooseView points view_ at the list that is seen, and Grid() follows it, while own_ stays the
 * page's. Edited leads back to Update. Actions are found by their object names, so the names in
 * Add, Menu and Update must agree.
 */
#include "recipients/windows/RecipientCommands.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "recipients/ColumnRules.h"
#include "recipients/PastedLetter.h"
#include "recipients/PastedRows.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "sending/SendSettings.h"
#include "shared/Acts.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/SheetFormulas.h"
#include "shared/Strings.h"
#include "ui/ClipboardOwner.h"
#include "ui/Icons.h"
#include "ui/PageKeys.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/grids/MarkCommands.h"
#include "ui/grids/SeekBar.h"
#include "ui/grids/SortMenu.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QActionGroup>
#include <QApplication>
#include <QClipboard>
#include <QDesktopServices>
#include <QMenu>
#include <QMimeData>
#include <QUrl>
#include <algorithm>

namespace {
/// Copied rows with all that the campaign knows of them, for the program itself: a line with the folder of their campaign,
/// one with the captions of their columns, then the rows. Other programs get the text that the list shows.
constexpr const char *RowsFormat = "application/x-tovarelle-recipients";

/// Takes the first line away.
std::string TakeLine(std::string &text) {
  const size_t end = text.find('\n');
  std::string line = text.substr(0, end);
  // Without a line break the whole text is the line, and nothing remains. This case is kept apart
  // because npos + 1 is 0 and would erase nothing. "a\nb" gives "a" and leaves "b".
  text.erase(0, end == std::string::npos ? end : end + 1);
  return line;
}
} // namespace

// Update looks up each action by name and counts on finding it. So a group's actions exist before
// any signal that leads to Update is connected.
TRecipientCommands::TRecipientCommands(QWidget &page, TWorkspace &workspace, TRecipientsView &view)
    : QObject(&page), page_(page), workspace_(workspace), recipients_(workspace.Recipients),
      columns_(workspace.Campaign, workspace.Recipients, workspace.Ask), own_(view), view_(&view),
      sortMenu_(new TSortMenu(view.Grid(), &page)) {
  sortMenu_->IsCoded = [this](const TCol &col) { return Grid().Table().Fields()[col.Field].IsOwn(); };
  AddRowCommands();
  AddPlaceCommands();
  AddMarkCommands();
  AddColumnCommands();
  AddIndexCommands();
  connect(&view.Grid(), &TCustomGrille::Selected, this, &TRecipientCommands::Update);
  connect(&view.Grid(), &TCustomGrille::ColsChanged, this, [this] { PostOnce(this, "update", [this] { Update(); }); });
  connect(this, &TRecipientCommands::Edited, this, &TRecipientCommands::Update);
  connect(&view.Grid(), &TRecipientsGrid::CellEdited, this, &TRecipientCommands::Update);
  connect(&view, &TRecipientsView::MarksChanged, this, &TRecipientCommands::Update);
  connect(this, &TRecipientCommands::Edited, &view, &TRecipientsView::RowsEdited);
}

TRecipientsGrid &TRecipientCommands::Grid() const { return view_->Grid(); }

QAction *TRecipientCommands::Action(const char *name) const { return page_.findChild<QAction *>(name); }

/// A command may open a dialog: it begins when the click has come to its end.
QAction *TRecipientCommands::Add(const char *name, const char *icon, std::function<void()> run, EditCommand inText) {
  const auto action = new QAction(*icon ? Icon(icon) : QIcon(), "", &page_);
  action->setObjectName(name);
  // The key counts only while the page or one of its children has the focus, so other pages in the
  // same window can use it, too.
  action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
  page_.addAction(action);
  connect(action, &QAction::triggered, this, [this, action, inText, run = std::move(run)] {
    // `inText` says what the command means to a text field. If EditText has carried it out there,
    // the list is left alone.
    if (EditText(inText)) return;
    Grid().EndEdit(true);
    PostCommand(this, "command", [this, action, run] {
      // The end of editing, or whatever else came between click and run, may have changed what is
      // possible. So the state is worked out again before the command may run.
      Update();
      if (action->isEnabled()) run();
    });
  });
  return action;
}

QMenu *TRecipientCommands::Menu(const char *name, const char *icon, const std::vector<const char *> &actions) {
  const auto menu = new QMenu(&page_);
  menu->setObjectName(name);
  if (*icon) menu->setIcon(Icon(icon));
  // A null name stands for a separator. The named actions must have been added before.
  for (const char *action : actions)
    if (action) menu->addAction(Action(action));
    else menu->addSeparator();
  connect(menu, &QMenu::aboutToShow, this, &TRecipientCommands::Update);
  return menu;
}

// Rows

void TRecipientCommands::AddRowCommands() {
  Add(
      "TBXUndo", "arrow-u-up-left", [this] { Return(&TRecipients::Undo); }, EditCommand::Undo);
  Add(
      "TBXRedo", "arrow-u-up-right", [this] { Return(&TRecipients::Redo); }, EditCommand::Redo);
  Add("Insrerundestinataire1", "user-plus", [this] { InsertRecipient(); });
  // The same command inserts what fits the selection: a column beside a chosen column, otherwise a
  // person.
  Add("TBXInsert", "plus",
      [this] { Grid().GetSelectMode() == SelectMode::Column ? InsertColumn() : InsertRecipient(); });
  Add("Dupliquerledestinataire1", "copy-simple", [this] { DuplicateRecipient(); });
  Add("Supprimerlaslection1", "trash", [this] { DeleteSelection(); });
  Add(
      "TBXDelete", "backspace", [this] { DVDoDelete(); }, EditCommand::Delete)
      ->setAutoRepeat(false); // one press, one person
  Add(
      "TBXCut", "scissors", [this] { DVDoCut(); }, EditCommand::Cut)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_X), QKeySequence(Qt::SHIFT | Qt::Key_Delete)});
  Add(
      "TBXCopy", "copy", [this] { DVDoCopy(); }, EditCommand::Copy)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_C), QKeySequence(Qt::CTRL | Qt::Key_Insert)});
  Add(
      "TBXPaste", "clipboard", [this] { DVDoPaste(); }, EditCommand::Paste)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_V), QKeySequence(Qt::SHIFT | Qt::Key_Insert)});
  Add(
      "TBXSelectAll", "selection-all", [this] { Grid().SelectAll(); }, EditCommand::SelectAll);
  // These keys are also needed for writing, so they go through SetKeyOfRows and work in the grid
  // alone.
  SetKeyOfRows("TBXInsert", Qt::Key_Insert);
  SetKeyOfRows("Dupliquerledestinataire1", Qt::CTRL | Qt::Key_D);
  SetKeyOfRows("TBXDelete", Qt::Key_Delete);
  Add("DestFileEditBut", "arrow-square-out", [this] { OpenInOtherProgram(); });
  Add("TBXShowSeek1", "magnifying-glass", [this] { view_->ShowSeek(true); });
  SetPageKey(page_, *Action("TBXShowSeek1"), Qt::CTRL | Qt::Key_F);
  SetPageKey(page_, *Action("TBXUndo"), QKeySequence::Undo);
  SetPageKey(page_, *Action("TBXRedo"), QKeySequence::Redo);
  Action("TBXPaste")->setShortcutContext(Qt::WindowShortcut); // without a first click into the list
}

/// It means nothing to who writes in the form or in the search field.
void TRecipientCommands::SetKeyOfRows(const char *name, const QKeySequence &key) {
  QAction *action = Action(name);
  // On the page the key would also work in its other children, such as the search field, so the
  // action moves to the grid. It remains a child object of the page, and Action still finds it.
  page_.removeAction(action);
  action->setShortcut(key);
  action->setAutoRepeat(false); // a held key would delete one person after the other
  own_.Grid().addAction(action);
}

void TRecipientCommands::AddPlaceCommands() {
  Add("aAddEmailTest", "test-tube", [this] { AddEmailTest(); });
  const auto go = [this](const char *name, const char *icon, std::function<int()> place) {
    // `place` is a function because the row has to be worked out at the click and not when the
    // action is made. Update greys out the steps that would lead beyond the first or last row.
    Add(name, icon, [this, place = std::move(place)] { Grid().SetSelectedRow(place()); });
  };
  go("aFirstRecipient", "arrow-line-up", [] { return 0; });
  go("aPreviousRecipient", "arrow-up", [this] { return Grid().GetSelectedRow() - 1; });
  go("aNextRecipient", "arrow-down", [this] { return Grid().GetSelectedRow() + 1; });
  go("aLastRecipient", "arrow-line-down", [this] { return Grid().GetRowCount() - 1; });
}

void TRecipientCommands::AddEmailTest() {
  const int email = recipients_.List().GetFieldByContent(ContentKind::Email);
  const TRow row = Grid().GetCurrentRow();
  // Without a row or an address column the address is empty and goes through the same test as a
  // mistyped one.
  const std::string address = row && email >= 0 ? CorrectEmail(row.GetField(email)) : "";
  if (!IsEmail(address)) return workspace_.Ask.Tell(Loc("qsTestAddressInvalid"), Picture::Stopped);
  if (TSendSettings(workspace_).CanAddTestEmail(address)) {
    std::string &known = workspace_.Program.TestRepository;
    known = AddTestEmailsToRepository(address, known);
  }
  // Said in both cases, whether the address has been added just now or could not be.
  workspace_.Ask.Tell(LocFormat("qsTestAddressKnown", address));
}

void TRecipientCommands::InsertRecipient() {
  if (!workspace_.Campaign.IsOpen()) return;
  // Lives until the method ends, so that a new address column and the new row make one step of the
  // history.
  const TListHistory::TStep step(recipients_.History);
  columns_.CreateDataField(ContentKind::Email);
  // The new person takes the place of the chosen row, or the first place if none is chosen. In an
  // empty grid there is no row to insert before, and InsertRow gets -1.
  const int place = std::max(Grid().GetSelectedRow(), 0);
  Grid().InsertRow(Grid().GetRowCount() ? place : -1);
  Grid().SetSelectedRow(place);
  if (const TCol *email = Grid().EmailCol()) Grid().SetSelectedCol(*email);
  Grid().setFocus();
  emit Edited();
}

void TRecipientCommands::DuplicateRecipient() {
  const TRow row = Grid().GetCurrentRow();
  if (!row) return QApplication::beep();
  const int place = Grid().GetSelectedRow();
  TDataList &list = recipients_.List();
  const TListHistory::TStep step(recipients_.History);
  // IndexOf gives the place in the whole list, `place` the one in the grid. They can differ as
  // soon as the grid doesn't show all rows in the order of the list, so each is used just for its
  // own side.
  list.InsertLine(list.IndexOf(row) + 1, "").SetLine(row.Getline());
  Grid().SetSelectedRow(place + 1);
  emit Edited();
}

/// It reads the file: what isn't saved yet would be missing there. Its changes are offered when it has written them.
void TRecipientCommands::OpenInOtherProgram() {
  if (!workspace_.Campaigns.DirtyWork()) return;
  const QUrl file = QUrl::fromLocalFile(QString::fromStdString(workspace_.Campaign.Folder + CampaignFile::Recipients));
  if (!QDesktopServices::openUrl(file)) workspace_.Ask.Tell(Loc("qsNoProgramForList"), Picture::Error);
}

/// With cells chosen, people may mean their texts.
void TRecipientCommands::DeleteChosenRows() {
  // Read before the deletion, which changes the selection.
  const int place = Grid().GetFirstRow();
  const bool areRows = Grid().GetSelectMode() == SelectMode::Rows;
  const auto asking = areRows ? TRecipients::Asking::WhenItMatters : TRecipients::Asking::Always;
  if (!recipients_.DeleteRows(Grid().SelectedRows(), asking)) return;
  // The row that has moved up into the gap is chosen next. If rows 8 and 9 of ten are deleted,
  // min(8, 7) gives 7, the new last one; in an emptied grid it is -1.
  const int next = std::min(place, Grid().GetRowCount() - 1);
  // A cell would be emptied by the next press of the same key.
  areRows &&next >= 0 ? Grid().SelectRows(next, next) : Grid().SetSelectedRow(next);
  emit Edited();
}

/// Who ticks people and clicks "Delete" means them, but the cell that is chosen may be meant, too.
void TRecipientCommands::DeleteSelection() {
  if (Grid().GetSelectMode() == SelectMode::Column && Grid().GetSelectedCol()) return DeleteColumn();
  const std::vector<TRow> marked = Grid().View().MarkedRows(), chosen = Grid().SelectedRows();
  const bool areRows = Grid().GetSelectMode() == SelectMode::Rows && !chosen.empty(); // an import leaves none chosen
  // No doubt here: whole rows are chosen, nothing is ticked, or the ticks and the selection are
  // the same people.
  if (areRows || marked.empty() || marked == chosen) return DeleteChosenRows();
  const auto isMarked = [this](const TRow &row) { return Grid().View().IsMarked(row); };
  // This is also true if nothing is chosen, so ticks alone are deleted without the question which
  // people are meant.
  if (std::ranges::all_of(chosen, isMarked)) return DeleteMarked(); // a tick chooses its row, too
  const TAct act = AskAct(workspace_.Ask, {.text = LocFormat("qsDeleteWhich", static_cast<int>(marked.size())) +
                                                   recipients_.AboutHidden(marked),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .acts = {"qsDeleteMarked", "qsDeleteChosen"},
                                           .enterLeaves = true});
  // An act that is empty means that the person gave up, and nothing is deleted. They have already
  // seen how many are ticked, so DeleteRows is told to ask in another way than above.
  if (act && recipients_.DeleteRows(act == "qsDeleteMarked" ? marked : chosen, TRecipients::Asking::OfReached))
    emit Edited();
}

void TRecipientCommands::DVDoDelete() {
  // A chosen cell is only emptied; chosen columns and rows are deleted as a whole.
  switch (Grid().GetSelectMode()) {
  case SelectMode::Cell: return EmptyCell();
  case SelectMode::Column: return DeleteColumn();
  case SelectMode::Rows: return DeleteChosenRows();
  default: return;
  }
}

void TRecipientCommands::EmptyCell() {
  const TCol *col = Grid().GetSelectedCol();
  if (!col || col->ReadOnly || !Grid().GetCurrentRow()) return;
  recipients_.SetCell(Grid().GetCurrentRow(), col->Field, "");
  emit Edited();
}

/// People see what has changed.
void TRecipientCommands::Return(TRow (TRecipients::*way)()) {
  // `way` is Undo or Redo, and the row that it returns is the one to show. If the grid doesn't
  // have it, the index is negative and the selection stays.
  const TRow row = (recipients_.*way)();
  const int place = Grid().getRowIndex(row);
  if (place >= 0)
    Grid().GetSelectMode() == SelectMode::Rows ? Grid().SelectRows(place, place) : Grid().SetSelectedRow(place);
  emit Edited();
}

void TRecipientCommands::DVDoCopy() {
  const auto data = new QMimeData;
  if (Grid().GetSelectMode() == SelectMode::Rows) {
    const std::vector<TRow> chosen = Grid().SelectedRows();
    std::string rows = workspace_.Campaign.Folder + "\n";
    // Each caption is followed by a tab, the last one too. PasteRecipients relies on this when it
    // splits the line.
    for (const std::string &caption : workspace_.Campaign.Captions()) rows += caption + "\t";
    for (const TRow &row : chosen) rows += "\n" + row.Getline();
    // The clipboard gets both forms at once. The text has the shown fields only, while the
    // program's own format carries the whole line of each row, and DVDoPaste prefers it.
    data->setText(QString::fromStdString(TextForSpreadsheet(chosen, Grid().ShownFields())));
    data->setData(RowsFormat, QByteArray::fromStdString(rows));
  } else if (const TCol *col = Grid().GetSelectedCol()) {
    data->setText(QString::fromStdString(AsTextInSheets(Grid().GetCurrentRow().GetField(col->Field))));
  }
  // The clipboard takes ownership of `data`, so it isn't deleted here.
  QApplication::clipboard()->setMimeData(data);
}

void TRecipientCommands::DVDoCut() {
  DVDoCopy();
  // With a column chosen, DVDoDelete would remove it with all its values, though the copy holds
  // one cell at most.
  if (Grid().GetSelectMode() != SelectMode::Column) DVDoDelete();
}

/// Whether a paste goes from the chosen cell on, and not into new rows. None when the person gives up. `notes`: the same text as it
/// was pasted where somebody keeps remarks, perhaps.
std::optional<bool> TRecipientCommands::AreForCells(std::string_view text, std::string_view notes) {
  const PastedKind kind = KindOfPasted(text);
  // The lines are counted in the notes if there are any, because `text` may have been rewritten
  // since it was pasted.
  const auto lines = static_cast<int>(ParseTokens(notes.empty() ? text : notes, "\r\n").size());
  // From row 8 on, three lines need eleven rows. A grid of ten doesn't have them, so the lines
  // can't replace what is there.
  const bool areRowsThere = Grid().GetSelectedRow() + lines <= Grid().GetRowCount();
  if (kind == PastedKind::Values) {
    // Plain values go into the cells without a question unless they would replace people. In that
    // case the question below decides.
    if (!WouldReplacePeople(text, RowsFromCell(lines), FieldsFromCell(), Grid().GetRowCount())) return true;
  } else if ((kind == PastedKind::People && notes.empty()) || !areRowsThere ||
             Grid().GetCurrentRow().IsEmptyField(recipients_.List().GetFieldByContent(ContentKind::Email))) {
    return false;
  }
  // Both readings make sense here. "qsReplace" means the cells from the chosen one on,
  // "qsComplete" new rows.
  const TAct act = AskAct(workspace_.Ask, {.text = LocFormat("qsPasteRows", lines),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .acts = {"qsReplace", "qsComplete"},
                                           .enterLeaves = true});
  return act ? std::optional(act == "qsReplace") : std::nullopt;
}

void TRecipientCommands::DVDoPaste() {
  if (!workspace_.Campaign.IsOpen() || !ClipboardAnswers()) return;
  const QMimeData *data = QApplication::clipboard()->mimeData();
  if (!data) return;
  if (data->hasFormat(RowsFormat)) return PasteRecipients(data->data(RowsFormat).toStdString());
  std::string text = data->text().toStdString();
  // Text that this program has copied itself only loses its text mark. Text from elsewhere is read
  // as that of a spreadsheet.
  text = QApplication::clipboard()->ownsClipboard() ? std::string(WithoutTextMark(text))
                                                    : TextOfSpreadsheet(std::move(text));
  if (TrimView(text).empty()) return;
  const TRow row = Grid().GetCurrentRow();
  const TCol *col = Grid().GetSelectedCol();
  const bool onCell = Grid().GetSelectMode() == SelectMode::Cell && row && col;
  const TDataList &list = recipients_.List();
  // One line with two or more "@" holds several addresses and counts as a list, not as a single
  // value.
  const bool isLine = TrimView(text).find('\n') == text.npos && std::count(text.begin(), text.end(), '@') < 2;
  // Such a line is taken as it stands: it has tabs and thus several cells, or the chosen column
  // can hold it. Anything else is searched for people below.
  const bool isValue = onCell && isLine && (text.find('\t') != text.npos || MayHold(row, col->Field, text));
  // An empty list has no columns that could speak against it. Otherwise names are divided only if
  // there is a column for first names.
  const bool areNamesDivided = !list.GetCount() || list.GetFieldByContent(ContentKind::FirstName) >= 0;
  // Kept before PeopleOfMail rewrites the text. If it goes into cells of a column that may hold
  // notes, the words must arrive as they were written.
  const std::string pasted = text;
  const bool mayBeNotes = onCell && pasted.find('\t') == pasted.npos &&
                          list.GetFieldContent(col->Field) == ContentKind::None; // "moved from ann@x.example"
  try {
    if (!isValue) text = PeopleOfMail(text, areNamesDivided);
  } catch (const ETovarelle &error) {
    return workspace_.Ask.Tell(error.what(), Picture::Stopped);
  }
  // Asked of the rewritten text, which may have other lines and tabs than the pasted one. It is
  // trimmed, so a line break at its end doesn't turn one value into several cells.
  const bool areCells = TrimView(text).find_first_of("\n\t") != std::string_view::npos;
  // One way is taken from here on, and the order counts. An empty list imports the text, a single
  // value fills the chosen cell, and for the rest AreForCells chooses between cells and new rows.
  // Without a chosen cell it isn't asked: the paste makes new rows.
  if (!list.GetCount()) {
    recipients_.ImportText(text);
  } else if (onCell && !areCells && (isValue || !isLine)) {
    // In a read-only column nothing is written, and the text doesn't become a new row either.
    if (!col->ReadOnly) recipients_.SetCell(row, col->Field, text);
  } else if (const std::optional<bool> intoCells = onCell ? AreForCells(text, mayBeNotes ? pasted : "") : false;
             !intoCells) {
    // The optional is empty because the person gave up, so nothing changes and Edited isn't sent.
    // A false inside it goes on to the new rows.
    return;
  } else if (*intoCells) {
    PasteCells(mayBeNotes ? pasted : text);
  } else {
    const int chosen = onCell ? col->Field : -1;
    const TListHistory::TStep step(recipients_.History); // columns come with the rows
    InsertRows(RowsOfSpreadsheet(text, Grid().ShownFields(), recipients_.List(), chosen));
  }
  emit Edited();
}

/// Who received another campaign is still to receive this one.
void TRecipientCommands::PasteRecipients(std::string rows) {
  // TakeLine shortens `rows`, so the calls must follow the order in which DVDoCopy wrote: the
  // folder, the captions, then the rows.
  const bool isSameCampaign = TakeLine(rows) == workspace_.Campaign.Folder;
  std::vector<std::string> captions = StringToList(TakeLine(rows), '\t');
  // What stands behind the last tab is no caption: "Name\tCity\t" names two columns and ends in an
  // empty piece.
  captions.pop_back();
  InsertRows(RowsOfCampaign(rows, captions, isSameCampaign, recipients_.List()));
  emit Edited();
}

/// Before the current row.
void TRecipientCommands::InsertRows(const TPastedRows &rows) {
  const TRow row = Grid().GetCurrentRow();
  // The place is that in the whole list, not in the grid; -1 says that there is no current row.
  // Afterwards the last of the new rows is chosen, if any came in.
  const TRow last = recipients_.InsertLines(row ? recipients_.List().IndexOf(row) : -1, rows);
  if (last) Grid().SetSelectedRow(Grid().getRowIndex(last));
}

std::vector<int> TRecipientCommands::FieldsFromCell() const {
  std::vector<int> fields = Grid().ShownFields();
  // Leaves the chosen column and those to the right of it: with the shown fields {4, 0, 7} and
  // field 0 chosen, {0, 7} remains. A column must be chosen, which DVDoPaste makes sure of through
  // `onCell`.
  fields.erase(fields.begin(), std::find(fields.begin(), fields.end(), Grid().GetSelectedCol()->Field));
  return fields;
}

std::vector<TRow> TRecipientCommands::RowsFromCell(std::ptrdiff_t count) const {
  std::vector<TRow> rows;
  // Goes by the rows of the grid and ends at its last one: from row 8 of ten, a count of 3 gives
  // just two rows. Rows that the grid doesn't show are left out.
  for (int row = Grid().GetSelectedRow(); row < Grid().GetRowCount() && std::ssize(rows) < count; ++row)
    rows.push_back(Grid().GetRow(row));
  return rows;
}

/// From the current cell on, down and to the right, as in a spreadsheet.
void TRecipientCommands::PasteCells(const std::string &cells) {
  // Lines are divided by breaks, so there is one more of them than breaks: "a\nb" asks for two
  // rows.
  recipients_.SetCells(RowsFromCell(std::ranges::count(cells, '\n') + 1), FieldsFromCell(), cells);
}

// Marks

void TRecipientCommands::AddMarkCommands() {
  const auto rule = [this](const char *name, const char *icon, unsigned rules) {
    // The rules are fixed when the action is made, but Grid() is asked at the click. So the marks
    // are set in the view that is chosen then.
    Add(name, icon, [this, rules] { recipients_.MarkDest(Grid().View(), rules); });
  };
  rule("DedupBtn", "copy", MarkRule::Duplicates);
  rule("TBXMarkInvalids", "warning-circle", MarkRule::Invalid);
  rule("TBXMarkFiltered", "prohibit", MarkRule::Blacklist);
  rule("TBXMarkBounces", "arrow-u-down-left", MarkRule::Bounces);
  rule("TBXMarkAbuses", "flag", MarkRule::Abuses);
  rule("TBXMarkAllRules", "list-checks", MarkRule::All);
  rule("aCorrectEmails", "magic-wand", MarkRule::Correct);
  Add("TBXCreateFromMark", "file-plus", [this] { workspace_.Campaigns.CreateFromMark(Grid().View()); });
  Add("aCheckEncoding", "translate", [this] { recipients_.MarkLostLetters(Grid().View()); });
  Add("TBXMarkAll", "check-square", [this] { MarkAll(Grid(), true); });
  Add("TBXMarkNone", "square", [this] { MarkAll(Grid(), false); });
  Add("Marquerlaslection1", "selection", [this] { MarkSelection(Grid()); });
  Add("Inverserlemarquage1", "selection-inverse", [this] { InvertMarks(Grid(), RowsToMark::All); });
  Add("Supprimerleslignesmarques1", "trash", [this] { DeleteMarked(); });
}

void TRecipientCommands::DeleteMarked() {
  if (recipients_.DeleteMarked(Grid().View())) emit Edited();
  // Sent even if nothing was deleted, unlike Edited.
  emit Grid().RowStateChanged();
}

// Columns

void TRecipientCommands::AddColumnCommands() {
  Add("Insrerunecolonne1", "columns-plus-left", [this] { InsertColumn(); });
  Add("Supprimerlacolonne1", "trash", [this] { DeleteColumn(); });
  Add("TBXColPropBtn", "pencil-simple", [this] { ColumnProperties(); });
  Add("AcGreetingAll", "users", [this] { FillGreetings(Grid().ShownRows()); });
  Add("AcGreetingMarked", "check-square", [this] {
    TRowList rows(recipients_.List());
    // Takes the ticked rows from those that the grid shows; a ticked person who is out of view
    // gets no greeting.
    rows.AssignFlagged(Grid().ShownRows(), Grid().View().Marked);
    FillGreetings(rows);
  });
  Add("AcGreetingSelected", "selection", [this] {
    TRowList rows(recipients_.List());
    for (const TRow &row : Grid().SelectedRows()) rows.Append(row);
    FillGreetings(rows);
  });
}

void TRecipientCommands::InsertColumn() {
  if (!workspace_.Campaign.IsOpen()) return;
  const SelectMode mode = Grid().GetSelectMode();
  // The column before which the new one goes: the chosen one, or the first if cells are chosen.
  // With rows chosen there is none, and ColumnInsertion gets -1.
  const TCol *next = mode == SelectMode::Rows     ? nullptr
                     : mode == SelectMode::Column ? Grid().GetSelectedCol()
                                                  : Grid().GetCol(0);
  const int field = columns_.ColumnInsertion("", ContentKind::None, next ? next->Field : -1);
  if (const TCol *added = Grid().getColByField(field)) Grid().SelectCol(added->Position());
}

void TRecipientCommands::DeleteColumn() {
  const TCol *col = Grid().GetSelectedCol();
  if (!col) return;
  // Place and kind are read now, because `col` may be gone after the deletion.
  const int place = col->Position();
  const bool wasGreeting = recipients_.List().GetFieldContent(col->Field) == ContentKind::Greeting;
  if (!columns_.ColumnDeletion(col->Field)) return QApplication::beep();
  // The groups were made from the column that has just been deleted.
  if (wasGreeting && view_->IndexedBy() == Indexation::Greeting) view_->HideKeyView();
  // Starts at the old place, where the next column may have moved up, and goes left past hidden
  // ones. If place 3 was deleted and only 0 and 1 are visible, 1 is chosen.
  for (int near = place; near >= 0; --near)
    if (const TCol *other = Grid().GetCol(near); other && other->GetVisible()) return Grid().SelectCol(near);
}

void TRecipientCommands::ColumnProperties() {
  const TCol *col = Grid().GetSelectedCol();
  if (!col || !columns_.ColumnProperties(col->Field)) return;
  Grid().SelectCol(col->Position());
  view_->SeekBar().PrepareSeekSpaceCombo();
}

void TRecipientCommands::FillGreetings(const TRowList &rows) {
  if (columns_.AskToFillGreetings()) columns_.UpdateGreetingColumn(true, rows);
}

// Groups

void TRecipientCommands::AddIndexCommands() {
  // A QActionGroup is exclusive unless told otherwise: when one of the four is checked, the others
  // lose their check.
  const auto group = new QActionGroup(this);
  for (const auto &[name, icon, by] : {std::tuple("TBXNoneIdx", "", Indexation::None),
                                       {"TBXDomainIdx", "globe", Indexation::Domains},
                                       {"TBXIndexOnMark", "check-square", Indexation::Marks},
                                       {"TBXPolitenessIdx", "handshake", Indexation::Greeting}}) {
    QAction *action = Add(name, icon, [this, by = by] { view_->IndexationBtnClick(by); });
    action->setCheckable(true);
    // Update compares this number with the view's present grouping to find the action to check.
    action->setProperty("indexation", int(by));
    group->addAction(action);
  }
  connect(&own_, &TRecipientsView::IndexationChanged, this, &TRecipientCommands::Update);
}

// What can be done now

/// The menu bar is there on every page. Its commands work on the list of the page that is seen: what a person doesn't see
/// stays as it is.
bool TRecipientCommands::ChooseView() {
  // Starts from the page's own view each time, so that an earlier choice of another one doesn't
  // last.
  view_ = &own_;
  // Asked relative to the window: the page still counts as seen while the window itself is
  // minimised or not yet shown.
  if (page_.isVisibleTo(page_.window())) return true;
  for (TRecipientsView *other : page_.window()->findChildren<TRecipientsView *>())
    if (other->isVisible()) view_ = other;
  // False if no list is seen at all. view_ is then the page's own, and Update greys out what works
  // on the list.
  return view_ != &own_;
}

void TRecipientCommands::Update() {
  const TDataList &list = recipients_.List();
  // ChooseView has to run before anything else here asks Grid(), which depends on the view that it
  // sets.
  const bool isSeen = ChooseView(), hasRows = isSeen && Grid().GetRowCount() > 0;
  const bool isOpen = isSeen && workspace_.Campaign.IsOpen();
  const bool canEdit = isOpen && view_ == &own_; // the results are there to be looked at
  const SelectMode mode = Grid().GetSelectMode();
  const TCol *col = mode == SelectMode::Rows ? nullptr : Grid().GetSelectedCol();
  // Makes sure that the number is valid before the next line uses it as an index. If it isn't, an
  // empty definition takes its place.
  const bool hasColumn = col && col->Field >= 0 && col->Field < list.GetfieldCount();
  const TFieldDef column = hasColumn ? list.Fields()[col->Field] : TFieldDef();
  const auto enable = [this](bool enabled, std::initializer_list<const char *> names) {
    for (const char *name : names) Action(name)->setEnabled(enabled);
  };
  enable(canEdit, {"Insrerundestinataire1", "Insrerunecolonne1"});
  // With the cursor in a text, these commands work on that text. They stay enabled there whatever
  // the state of the list.
  const bool inText = HasTextCursor();
  enable(inText || (canEdit && recipients_.History.CanUndo()), {"TBXUndo"});
  enable(inText || (canEdit && recipients_.History.CanRedo()), {"TBXRedo"});
  // Pasting needs no rows, as it can fill an empty list. Where there are rows, a chosen column
  // gives no cell to start from.
  enable(inText || (canEdit && (!hasRows || mode != SelectMode::Column)), {"TBXPaste"});
  enable(hasRows, {"Inverserlemarquage1", "TBXMarkAll", "TBXMarkNone", "TBXShowSeek1", "aCheckEncoding"});
  enable(hasRows || inText, {"TBXSelectAll"});
  enable(hasRows && canEdit, {"Supprimerlaslection1", "AcGreetingAll"});
  enable((hasRows && canEdit) || inText, {"TBXDelete"});
  // Chosen rows need no column to be copied; otherwise there must be a single cell, with both row
  // and column.
  const bool hasCell =
      hasRows && Grid().GetSelectedRow() >= 0 && (mode == SelectMode::Rows || (col && mode != SelectMode::Column));
  enable(hasCell || inText, {"TBXCopy"});
  enable((hasCell && canEdit) || inText, {"TBXCut"});
  enable(hasRows && mode != SelectMode::Column, {"Marquerlaslection1"});
  enable(hasRows && canEdit && mode != SelectMode::Column, {"Dupliquerledestinataire1", "AcGreetingSelected"});
  enable(isOpen && list.GetCount() > 0, {"DestFileEditBut"});
  const int place = Grid().GetSelectedRow();
  // AddEmailTest takes the address of the current row alone, so no more than one row may be
  // chosen.
  enable(hasRows && mode != SelectMode::Column && Grid().GetFirstRow() == Grid().GetLastRow(), {"aAddEmailTest"});
  enable(hasRows && place > 0, {"aFirstRecipient", "aPreviousRecipient"});
  enable(hasRows && place < Grid().GetRowCount() - 1, {"aNextRecipient", "aLastRecipient"});
  enable(hasRows && canEdit && Grid().View().MarkedCount() > 0, {"AcGreetingMarked", "Supprimerleslignesmarques1"});
  enable(canEdit && hasColumn && !column.IsOwn(), {"Supprimerlacolonne1", "TBXColPropBtn"});

  enable(hasRows && isOpen && Grid().View().MarkedCount() > 0, {"TBXCreateFromMark"});

  // A set of bits, one for each kind of rule that can be used now. Without rows it is 0, and all
  // the commands up to the next blank line are greyed out.
  const unsigned rules = hasRows ? recipients_.AddressLists.UsableRules() : 0;
  enable(rules != 0, {"DedupBtn", "TBXMarkInvalids", "TBXMarkAllRules"});
  enable(rules != 0 && canEdit, {"aCorrectEmails"});
  enable(rules & MarkRule::Blacklist, {"TBXMarkFiltered"});
  enable(rules & MarkRule::Bounces, {"TBXMarkBounces"});
  enable(rules & MarkRule::Abuses, {"TBXMarkAbuses"});

  // The sort menu has to follow the view that ChooseView has found, which may be that of another
  // page.
  sortMenu_->SetGrid(Grid());
  sortMenu_->menuAction()->setEnabled(isSeen);

  for (const char *name : {"TBXNoneIdx", "TBXDomainIdx", "TBXIndexOnMark", "TBXPolitenessIdx"}) {
    QAction *action = Action(name);
    action->setEnabled(isSeen && list.GetCount() > 0);
    if (action->property("indexation").toInt() == int(view_->IndexedBy())) action->setChecked(true);
  }
}

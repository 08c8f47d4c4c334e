#include "recipients/windows/RecipientCommands.h"
#include "campaign/CampaignFiles.h"
#include "recipients/ColumnRules.h"
#include "recipients/Mailboxes.h"
#include "recipients/PastedRows.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "sending/SendSettings.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/PostOnce.h"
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
/// Beside the text of copied rows: a line with the folder of their campaign, and one with the captions of their columns.
constexpr const char *RowsFormat = "application/x-tovarelle-recipients";
} // namespace

TRecipientCommands::TRecipientCommands(QWidget &page, TWorkspace &workspace, TRecipientsView &view)
    : QObject(&page), page_(page), workspace_(workspace), recipients_(workspace.Recipients),
      columns_(workspace.Campaign, workspace.Recipients, workspace.Ask), view_(view), grid_(view.Grid()),
      sortMenu_(new TSortMenu(grid_, &page)) {
  sortMenu_->IsCoded = [this](const TCol &col) { return IsOwnColumn(grid_.Table().Fields()[col.Field]); };
  AddRowCommands();
  AddPlaceCommands();
  AddMarkCommands();
  AddColumnCommands();
  AddIndexCommands();
  connect(&grid_, &TCustomGrille::Selected, this, &TRecipientCommands::Update);
  connect(&grid_, &TCustomGrille::ColsChanged, this, [this] { PostOnce(this, "update", [this] { Update(); }); });
  connect(this, &TRecipientCommands::Edited, this, &TRecipientCommands::Update);
  connect(&view, &TRecipientsView::MarksChanged, this, &TRecipientCommands::Update);
  connect(this, &TRecipientCommands::Edited, &view, &TRecipientsView::RowsEdited);
}

QAction *TRecipientCommands::Action(const char *name) const { return page_.findChild<QAction *>(name); }

/// A command may open a dialog: it begins when the click has come to its end.
QAction *TRecipientCommands::Add(const char *name, const char *icon, std::function<void()> run) {
  const auto action = new QAction(*icon ? Icon(icon) : QIcon(), "", &page_);
  action->setObjectName(name);
  action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
  page_.addAction(action);
  connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
    grid_.EndEdit(true);
    PostOnce(this, "command", run);
  });
  return action;
}

QMenu *TRecipientCommands::Menu(const char *name, const char *icon, const std::vector<const char *> &actions) {
  const auto menu = new QMenu(&page_);
  menu->setObjectName(name);
  if (*icon) menu->setIcon(Icon(icon));
  for (const char *action : actions)
    if (action) menu->addAction(Action(action));
    else menu->addSeparator();
  connect(menu, &QMenu::aboutToShow, this, &TRecipientCommands::Update);
  return menu;
}

// Rows

void TRecipientCommands::AddRowCommands() {
  Add("Insrerundestinataire1", "user-plus", [this] { InsertRecipient(); });
  Add("TBXInsert", "plus", [this] {
    grid_.GetSelectMode() == SelectMode::Column ? InsertColumn() : InsertRecipient();
  })->setShortcut(Qt::Key_Insert);
  Add("Dupliquerledestinataire1", "copy-simple", [this] { DuplicateRecipient(); })->setShortcut(Qt::CTRL | Qt::Key_D);
  Add("Supprimerlaslection1", "trash", [this] { DeleteSelection(); });
  Add("TBXDelete", "backspace", [this] { DVDoDelete(); })->setShortcut(Qt::Key_Delete);
  Add("TBXCut", "scissors", [this] {
    DVDoCut();
  })->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_X), QKeySequence(Qt::SHIFT | Qt::Key_Delete)});
  Add("TBXCopy", "copy", [this] {
    DVDoCopy();
  })->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_C), QKeySequence(Qt::CTRL | Qt::Key_Insert)});
  Add("TBXPaste", "clipboard", [this] {
    DVDoPaste();
  })->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_V), QKeySequence(Qt::SHIFT | Qt::Key_Insert)});
  Add("DestFileEditBut", "arrow-square-out", [this] { OpenInOtherProgram(); });
  Add("TBXShowSeek1", "magnifying-glass", [this] {
    view_.ShowSeek(!view_.SeekBar().isVisible());
  })->setShortcut(Qt::CTRL | Qt::Key_F);
  for (const char *name : {"TBXPaste", "TBXShowSeek1"})
    Action(name)->setShortcutContext(Qt::WindowShortcut); // without a first click into the list
}

void TRecipientCommands::AddPlaceCommands() {
  Add("aAddEmailTest", "test-tube", [this] { AddEmailTest(); });
  const auto go = [this](const char *name, const char *icon, std::function<int()> place) {
    Add(name, icon, [this, place = std::move(place)] { grid_.SetSelectedRow(place()); });
  };
  go("aFirstRecipient", "arrow-line-up", [] { return 0; });
  go("aPreviousRecipient", "arrow-up", [this] { return grid_.GetSelectedRow() - 1; });
  go("aNextRecipient", "arrow-down", [this] { return grid_.GetSelectedRow() + 1; });
  go("aLastRecipient", "arrow-line-down", [this] { return grid_.GetRowCount() - 1; });
}

void TRecipientCommands::AddEmailTest() {
  const int email = recipients_.List().GetFieldByContent(ContentKind::Email);
  const TRow row = grid_.GetCurrentRow();
  const std::string address = row && email >= 0 ? CorrectEmail(row.GetField(email)) : "";
  if (!IsEmail(address) || !TSendSettings(workspace_).CanAddTestEmail(address)) return QApplication::beep();
  std::string &known = workspace_.Program.TestRepository;
  known = AddTestEmailsToRepository(address, known);
}

std::vector<TRow> TRecipientCommands::SelectedRows() const {
  std::vector<TRow> rows;
  for (int row = grid_.GetFirstRow(); row >= 0 && row <= grid_.GetLastRow(); ++row) rows.push_back(grid_.GetRow(row));
  return rows;
}

void TRecipientCommands::InsertRecipient() {
  if (!workspace_.Campaign.IsOpen()) return;
  columns_.CreateDataField(ContentKind::Email);
  const int place = std::max(grid_.GetSelectedRow(), 0);
  grid_.InsertRow(grid_.GetRowCount() ? place : -1);
  grid_.SetSelectedRow(place);
  if (const TCol *email = grid_.EmailCol()) grid_.SetSelectedCol(*email);
  grid_.setFocus();
  emit Edited();
}

void TRecipientCommands::DuplicateRecipient() {
  const TRow row = grid_.GetCurrentRow();
  if (!row) return QApplication::beep();
  const int place = grid_.GetSelectedRow();
  TDataList &list = recipients_.List();
  list.InsertLine(list.IndexOf(row) + 1, "").SetLine(row.Getline());
  grid_.SetSelectedRow(place + 1);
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
  const int place = grid_.GetFirstRow();
  const bool areRows = grid_.GetSelectMode() == SelectMode::Rows;
  const auto asking = areRows ? TRecipients::Asking::WhenItMatters : TRecipients::Asking::Always;
  if (!recipients_.DeleteRows(SelectedRows(), asking)) return;
  grid_.SetSelectedRow(std::min(place, grid_.GetRowCount() - 1));
  emit Edited();
}

void TRecipientCommands::DeleteSelection() {
  grid_.GetSelectMode() == SelectMode::Column ? DeleteColumn() : DeleteChosenRows();
}

void TRecipientCommands::DVDoDelete() {
  switch (grid_.GetSelectMode()) {
  case SelectMode::Cell: return EmptyCell();
  case SelectMode::Column: return DeleteColumn();
  case SelectMode::Rows: return DeleteChosenRows();
  default: return;
  }
}

void TRecipientCommands::EmptyCell() {
  const TCol *col = grid_.GetSelectedCol();
  if (!col || col->ReadOnly || !grid_.GetCurrentRow()) return;
  recipients_.SetCell(grid_.GetCurrentRow(), col->Field, "");
  emit Edited();
}

void TRecipientCommands::DVDoCopy() {
  const auto data = new QMimeData;
  if (grid_.GetSelectMode() == SelectMode::Rows) {
    std::string text, source = workspace_.Campaign.Folder + "\n";
    for (const TRow &row : SelectedRows()) text += (text.empty() ? "" : "\r\n") + row.Getline();
    for (const std::string &caption : workspace_.Campaign.Captions()) source += caption + "\t";
    data->setText(QString::fromStdString(text));
    data->setData(RowsFormat, QByteArray::fromStdString(source));
  } else if (const TCol *col = grid_.GetSelectedCol()) {
    data->setText(QString::fromStdString(std::string(grid_.GetCurrentRow().GetField(col->Field))));
  }
  QApplication::clipboard()->setMimeData(data);
}

void TRecipientCommands::DVDoCut() {
  DVDoCopy();
  if (grid_.GetSelectMode() != SelectMode::Column) DVDoDelete();
}

void TRecipientCommands::DVDoPaste() {
  if (!workspace_.Campaign.IsOpen()) return;
  const QMimeData *data = QApplication::clipboard()->mimeData();
  std::string text = data ? data->text().toStdString() : "";
  if (!QApplication::clipboard()->ownsClipboard()) text = TextOfSpreadsheet(std::move(text));
  if (TrimView(text).empty()) return;
  const bool areRecipients = data->hasFormat(RowsFormat);
  const bool mayBeMailboxes = !areRecipients && std::count(text.begin(), text.end(), '@') > 1;
  if (std::string people = mayBeMailboxes ? RowsOfMailboxes(text) : ""; !people.empty()) text = std::move(people);
  const bool areCells = TrimView(text).find_first_of("\n\t") != std::string_view::npos;
  const TRow row = grid_.GetCurrentRow();
  const TCol *col = grid_.GetSelectedCol();
  const bool onCell = grid_.GetSelectMode() == SelectMode::Cell && row && col && !areRecipients;
  if (!recipients_.List().GetCount() && !areRecipients) {
    recipients_.ImportText(text);
  } else if (onCell && !areCells) {
    if (!col->ReadOnly) recipients_.SetCell(row, col->Field, text);
  } else if (onCell && !HoldPeople(text)) {
    PasteCells(text);
  } else if (grid_.GetSelectMode() != SelectMode::Column) {
    const TRow last = recipients_.InsertLines(row ? recipients_.List().IndexOf(row) : -1,
                                              PastedRows(text, data->data(RowsFormat).toStdString()));
    grid_.SetSelectedRow(grid_.getRowIndex(last));
  }
  emit Edited();
}

/// From the current cell on, down and to the right, as in a spreadsheet.
void TRecipientCommands::PasteCells(const std::string &cells) {
  std::vector<int> fields = grid_.ShownFields();
  fields.erase(fields.begin(), std::find(fields.begin(), fields.end(), grid_.GetSelectedCol()->Field));
  std::vector<TRow> rows;
  const auto lines = std::count(cells.begin(), cells.end(), '\n') + 1;
  for (int row = grid_.GetSelectedRow(); row < grid_.GetRowCount() && std::ssize(rows) < lines; ++row)
    rows.push_back(grid_.GetRow(row));
  recipients_.SetCells(rows, std::move(fields), cells);
}

/// Who received another campaign is still to receive this one.
TPastedRows TRecipientCommands::PastedRows(const std::string &text, const std::string &source) const {
  TDataList &list = recipients_.List();
  if (source.empty()) return RowsOfSpreadsheet(text, grid_.ShownFields(), list);
  const size_t line = source.find('\n');
  std::vector<std::string> captions = StringToList(source.substr(line + 1), '\t');
  captions.pop_back();
  return RowsOfCampaign(text, captions, source.substr(0, line) == workspace_.Campaign.Folder, list);
}

// Marks

void TRecipientCommands::AddMarkCommands() {
  const auto rule = [this](const char *name, const char *icon, unsigned rules) {
    Add(name, icon, [this, rules] { recipients_.MarkDest(rules); });
  };
  rule("DedupBtn", "copy", MarkRule::Duplicates);
  rule("TBXMarkInvalids", "warning-circle", MarkRule::Invalid);
  rule("TBXMarkFiltered", "prohibit", MarkRule::Blacklist);
  rule("TBXMarkBounces", "arrow-u-down-left", MarkRule::Bounces);
  rule("TBXMarkAbuses", "flag", MarkRule::Abuses);
  rule("TBXMarkAllRules", "list-checks", MarkRule::All);
  rule("aCorrectEmails", "magic-wand", MarkRule::Correct);
  Add("aCheckEncoding", "translate", [this] { recipients_.MarkLostLetters(); });
  Add("TBXMarkAll", "check-square", [this] { MarkShown(0, grid_.GetRowCount() - 1, true); });
  Add("TBXMarkNone", "square", [this] { MarkShown(0, grid_.GetRowCount() - 1, false); });
  Add("Marquerlaslection1", "selection", [this] { MarkShown(grid_.GetFirstRow(), grid_.GetLastRow(), true); });
  Add("Inverserlemarquage1", "selection-inverse", [this] { InvertMarks(); });
  Add("Supprimerleslignesmarques1", "trash", [this] {
    if (recipients_.DeleteMarked()) emit Edited();
    emit grid_.RowStateChanged();
  });
}

void TRecipientCommands::MarkShown(int first, int last, bool mark) {
  recipients_.List().BeginUpdate();
  for (int row = first; row >= 0 && row <= last; ++row) grid_.GetRow(row).SetFlag(RowFlag::Marked, mark);
  recipients_.List().EndUpdate();
  emit grid_.RowStateChanged();
}

void TRecipientCommands::InvertMarks() {
  recipients_.List().BeginUpdate();
  for (const TRow row : recipients_.List().Rows()) row.SetFlag(RowFlag::Marked, !row.GetFlag(RowFlag::Marked));
  recipients_.List().EndUpdate();
  emit grid_.RowStateChanged();
}

// Columns

void TRecipientCommands::AddColumnCommands() {
  Add("Insrerunecolonne1", "columns-plus-left", [this] { InsertColumn(); });
  Add("Supprimerlacolonne1", "trash", [this] { DeleteColumn(); });
  Add("TBXColPropBtn", "pencil-simple", [this] { ColumnProperties(); });
  Add("AcGreetingAll", "users", [this] { FillGreetings(grid_.ShownRows()); });
  Add("AcGreetingMarked", "check-square", [this] { FillGreetingsOf(RowFlag::Marked); });
  Add("AcGreetingSelected", "selection", [this] {
    TRowList rows(recipients_.List());
    for (const TRow &row : SelectedRows()) rows.Append(row);
    FillGreetings(rows);
  });
}

void TRecipientCommands::InsertColumn() {
  if (!workspace_.Campaign.IsOpen()) return;
  const SelectMode mode = grid_.GetSelectMode();
  const TCol *next = mode == SelectMode::Rows     ? nullptr
                     : mode == SelectMode::Column ? grid_.GetSelectedCol()
                                                  : grid_.GetCol(0);
  const int field = columns_.ColumnInsertion("", ContentKind::None, next ? next->Field : -1);
  if (const TCol *added = grid_.getColByField(field)) grid_.SelectCol(added->Position());
}

void TRecipientCommands::DeleteColumn() {
  const TCol *col = grid_.GetSelectedCol();
  if (!col) return;
  const int place = col->Position();
  const bool wasGreeting = recipients_.List().GetFieldContent(col->Field) == ContentKind::Greeting;
  if (!columns_.ColumnDeletion(col->Field)) return QApplication::beep();
  if (wasGreeting && view_.IndexedBy() == Indexation::Greeting) view_.HideKeyView();
  for (int near = place; near >= 0; --near)
    if (const TCol *other = grid_.GetCol(near); other && other->GetVisible()) return grid_.SelectCol(near);
}

void TRecipientCommands::ColumnProperties() {
  const TCol *col = grid_.GetSelectedCol();
  if (!col || !columns_.ColumnProperties(col->Field)) return;
  grid_.SelectCol(col->Position());
  view_.SeekBar().PrepareSeekSpaceCombo();
}

void TRecipientCommands::FillGreetings(const TRowList &rows) {
  if (columns_.AskToFillGreetings()) columns_.UpdateGreetingColumn(true, rows);
}

void TRecipientCommands::FillGreetingsOf(RowFlag flag) {
  TRowList rows(recipients_.List());
  rows.AssignFlagged(grid_.ShownRows(), flag);
  FillGreetings(rows);
}

// Groups

void TRecipientCommands::AddIndexCommands() {
  const auto group = new QActionGroup(this);
  for (const auto &[name, icon, by] : {std::tuple("TBXNoneIdx", "", Indexation::None),
                                       {"TBXDomainIdx", "globe", Indexation::Domains},
                                       {"TBXIndexOnMark", "check-square", Indexation::Marks},
                                       {"TBXPolitenessIdx", "handshake", Indexation::Greeting}}) {
    QAction *action = Add(name, icon, [this, by = by] { view_.IndexationBtnClick(by); });
    action->setCheckable(true);
    action->setProperty("indexation", int(by));
    group->addAction(action);
  }
  connect(&view_, &TRecipientsView::IndexationChanged, this, &TRecipientCommands::Update);
}

// What can be done now

void TRecipientCommands::Update() {
  const TDataList &list = recipients_.List();
  const bool isOpen = workspace_.Campaign.IsOpen(), hasRows = grid_.GetRowCount() > 0;
  const SelectMode mode = grid_.GetSelectMode();
  const TCol *col = mode == SelectMode::Rows ? nullptr : grid_.GetSelectedCol();
  const bool hasColumn = col && col->Field >= 0 && col->Field < list.GetfieldCount();
  const TFieldDef column = hasColumn ? list.Fields()[col->Field] : TFieldDef();
  const auto enable = [this](bool enabled, std::initializer_list<const char *> names) {
    for (const char *name : names) Action(name)->setEnabled(enabled);
  };
  enable(isOpen, {"Insrerundestinataire1", "Insrerunecolonne1"});
  enable(isOpen && (!hasRows || mode != SelectMode::Column), {"TBXPaste"});
  enable(hasRows, {"Supprimerlaslection1", "TBXDelete", "Inverserlemarquage1", "TBXMarkAll", "TBXMarkNone",
                   "AcGreetingAll", "TBXShowSeek1", "aCheckEncoding"});
  enable(hasRows && mode != SelectMode::Column,
         {"Dupliquerledestinataire1", "TBXCut", "TBXCopy", "Marquerlaslection1", "AcGreetingSelected"});
  enable(isOpen && list.GetCount() > 0, {"DestFileEditBut"});
  const int place = grid_.GetSelectedRow();
  enable(hasRows && mode != SelectMode::Column && grid_.GetFirstRow() == grid_.GetLastRow(), {"aAddEmailTest"});
  enable(hasRows && place > 0, {"aFirstRecipient", "aPreviousRecipient"});
  enable(hasRows && place < grid_.GetRowCount() - 1, {"aNextRecipient", "aLastRecipient"});
  enable(hasRows && list.GetFlagCount(RowFlag::Marked) > 0, {"AcGreetingMarked", "Supprimerleslignesmarques1"});
  enable(hasColumn && !IsOwnColumn(column), {"Supprimerlacolonne1", "TBXColPropBtn"});

  const unsigned rules = hasRows ? recipients_.AddressLists.UsableRules() : 0;
  enable(rules != 0, {"DedupBtn", "TBXMarkInvalids", "TBXMarkAllRules", "aCorrectEmails"});
  enable(rules & MarkRule::Blacklist, {"TBXMarkFiltered"});
  enable(rules & MarkRule::Bounces, {"TBXMarkBounces"});
  enable(rules & MarkRule::Abuses, {"TBXMarkAbuses"});

  sortMenu_->Update();

  for (const char *name : {"TBXNoneIdx", "TBXDomainIdx", "TBXIndexOnMark", "TBXPolitenessIdx"}) {
    QAction *action = Action(name);
    action->setEnabled(hasRows || list.GetCount() > 0);
    if (action->property("indexation").toInt() == int(view_.IndexedBy())) action->setChecked(true);
  }
}

#include "deliverability/windows/ListView.h"
#include "deliverability/windows/CausesView.h"
#include "deliverability/windows/GroupsView.h"
#include "deliverability/windows/ListGrid.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include "ui/ClipboardOwner.h"
#include "ui/DrawHintZone.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PageKeys.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/SidePanel.h"
#include "ui/ToolRow.h"
#include "ui/grids/MarkCommands.h"
#include "ui/grids/SortMenu.h"
#include <QActionGroup>
#include <QApplication>
#include <QClipboard>
#include <QFocusEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QSplitter>
#include <QToolButton>

namespace {

const char *HintOf(const TBlacklists::TList &list, ListPart part) {
  if (part == ListPart::Routing) return "hzRoutingBounces";
  return list.Name == "Bounces" ? "hzBounces" : list.Name == "Abuses" ? "hzAbuses" : "hzSelLists";
}

} // namespace

TListView::TListView(TBlacklists &lists, TBlacklists::TList &list, ListPart part)
    : lists_(lists), list_(list), part_(part), grid_(new TListGrid(lists, list)), seekBar_(new TSeekBar(*grid_)),
      sortMenu_(new TSortMenu(*grid_, this)), groups_(new TGroupsView(lists, list)), picture_(new QLabel),
      name_(new QLabel), count_(new QLabel) {
  setObjectName("ListView");
  grid_->setObjectName("DataView" + QString::fromStdString(list.Name));
  groups_->setObjectName("KeyView" + QString::fromStdString(list.Name));
  groups_->Bind(*grid_);
  AddCommands();
  AddMarkCommands();
  AddGroupCommands();

  const auto hint = new TDrawHintZone(this);
  hint->setObjectName(HintOf(list, part));
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(MakeToolBar());
  column->addWidget(hint);
  column->addWidget(MakeTitle());
  column->addWidget(seekBar_);
  column->addWidget(MakePanels(), 1);
  seekBar_->hide();
  MakePopup();
  const auto texts = new TFormTexts(this, "ListView");
  texts->Fill();
  texts->OnLanguageChange = [this] {
    seekBar_->PrepareSeekSpaceCombo();
    Changed();
  };

  connect(seekBar_, &TSeekBar::Closed, this, [this] { ShowSeek(false); });
  connect(grid_, &TListGrid::Edited, this, [this] { PostOnce(this, "edited", [this] { lists_.Refresh(list_); }); });
  connect(grid_, &TCustomGrille::Selected, this, &TListView::Update);
  connect(grid_, &TDataView::RowStateChanged, this, [this] { PostOnce(this, "update", [this] { Update(); }); });
  connect(groups_, &TKeyView::FiltersChanged, this, [this] { lists_.Refresh(list_); });
  connect(&lists, &TBlacklists::Changed, this, [this] {
    if (isVisible()) Changed();
  });
}

/// With a focus proxy the Tab key would go round this view for ever.
void TListView::focusInEvent(QFocusEvent *event) { grid_->setFocus(event->reason()); }

// What there is to see

QWidget *TListView::MakeToolBar() {
  const auto bar = new TToolRow;
  const auto add = [bar](const char *name, const char *icon) {
    const auto button = new QToolButton;
    button->setObjectName(name);
    button->setIcon(Icon(icon));
    bar->Add(button);
    return button;
  };
  const auto menu = [&](const char *name, QMenu *menu) {
    QToolButton *button = add(name, menu->property("picture").toByteArray());
    button->setMenu(menu);
    button->setPopupMode(QToolButton::InstantPopup);
  };
  const auto command = [&](const char *name, const char *icon, const char *action) {
    QToolButton *button = add(name, icon);
    QAction *run = Action(action);
    const auto follow = [button, run] { button->setEnabled(run->isEnabled()); };
    connect(button, &QToolButton::clicked, run, &QAction::trigger);
    connect(run, &QAction::changed, button, follow);
    follow();
  };
  menu("BtnSource", SourceMenu());
  if (part_ != ListPart::Routing) command("BtnInsert", "plus", "aLineInsert");
  command("BtnDelete", "trash", "aLineDelete");
  bar->AddSpace();
  menu("BtnMark", Menu("CTNMark", "check-square",
                       {"aMarkAll", "aMarkNone", "aMarkSel", "aMarkInvert", nullptr, "aMarkDeleteMarked"}));
  std::vector<const char *> groups{"aIndexNone", nullptr, "aIndexDomain", "aIndexMark"};
  if (list_.Name != "Blacklist") groups.push_back("aIndexCampaign");
  menu("BtnIndex", Menu("CTNIndex", "tree-view", groups));
  menu("BtnMore", MoreMenu());
  bar->AddStretch();
  command("BtnSave", "floppy-disk", "aEditSave");
  command("BtnSeek", "magnifying-glass", "aShowHideSeekBar");
  return bar;
}

QMenu *TListView::MoreMenu() {
  const bool isBlacklist = list_.Name == "Blacklist";
  QMenu *menu = Menu("CTNLines", "dots-three", {});
  if (isBlacklist) menu->addAction(Action("aLineDuplicate"));
  menu->addAction(Action("aLineDeleteAll"));
  menu->addSeparator();
  menu->addMenu(sortMenu_);
  for (const char *name : {"aFileExport", "aFileExportMarked", "aSQLExport", "aSQLExportMarked"})
    menu->addAction(Action(name));
  const auto exports = new TExportMenu(*grid_, false, [this](ExportScope scope) { emit ExportWanted(scope); });
  exports->setParent(this, exports->windowFlags());
  menu->addMenu(exports);
  menu->addSeparator();
  menu->addAction(Action("aReload"));
  if (isBlacklist) menu->addAction(Action("aEditClose"));
  return menu;
}

QWidget *TListView::MakeTitle() {
  const auto title = new QWidget;
  const auto row = new QHBoxLayout(title);
  row->setContentsMargins(Space::Group, Space::Tight, Space::Row, Space::Near);
  row->setSpacing(Space::Near);
  name_->setFont(Face(Type::Strong));
  count_->setForegroundRole(QPalette::PlaceholderText);
  row->addWidget(picture_);
  row->addWidget(name_);
  row->addWidget(count_, 1);
  return title;
}

QWidget *TListView::MakePanels() {
  const auto splitter = new QSplitter;
  QList<int> widths;
  if (part_ == ListPart::Routing) {
    causes_ = new TCausesView(lists_);
    const auto [panel, configure] = MakeSidePanel("lblCauses", "aBouncesCausesConfig", "gear", causes_);
    connect(configure, &QToolButton::clicked, this, &TListView::CausesWanted);
    splitter->addWidget(panel);
    widths << 300;
  }
  const auto [groups, close] = MakeSidePanel("lblGroups", "SpeedCloseIndex", "x", groups_);
  groupsPanel_ = groups;
  connect(close, &QToolButton::clicked, Action("aIndexNone"), &QAction::trigger);
  splitter->addWidget(groupsPanel_);
  splitter->addWidget(grid_);
  splitter->setStretchFactor(splitter->count() - 1, 1);
  splitter->setSizes(widths << 260 << 1000);
  splitter->setChildrenCollapsible(false);
  groupsPanel_->hide();
  return splitter;
}

void TListView::MakePopup() {
  QMenu *popup = Menu("PopupMenu", "",
                      {"aEditCut", "aEditCopy", "aEditPaste", "aEditSelectAll", nullptr, "aLineInsert", "aLineDelete",
                       nullptr, "aMarkSel", "aMarkInvert", "aMarkDeleteMarked", nullptr});
  popup->addMenu(sortMenu_);
  grid_->SetPopup(*popup);
}

// Commands

/// A command may open a dialog: it begins when the click has come to its end.
QAction *TListView::Add(const char *name, const char *icon, std::function<void()> run, EditCommand inText) {
  const auto action = new QAction(*icon ? Icon(icon) : QIcon(), "", this);
  action->setObjectName(name);
  action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
  addAction(action);
  connect(action, &QAction::triggered, this, [this, action, inText, run = std::move(run)] {
    if (EditText(inText)) return;
    grid_->EndEdit(true);
    PostCommand(this, "command", [this, action, run] {
      Update();
      if (action->isEnabled()) run();
    });
  });
  return action;
}

QMenu *TListView::Menu(const char *name, const char *icon, const std::vector<const char *> &actions) {
  const auto menu = new QMenu(this);
  menu->setObjectName(name);
  menu->setProperty("picture", QByteArray(icon));
  for (const char *action : actions)
    if (action) menu->addAction(Action(action));
    else menu->addSeparator();
  connect(menu, &QMenu::aboutToShow, this, &TListView::Update);
  return menu;
}

void TListView::AddCommands() {
  Add("aLineInsert", "plus", [this] { Insert(); });
  Add("aLineDuplicate", "copy-simple", [this] {
    const TRow copy = list_.Edited.Duplicate(grid_->GetCurrentRow());
    lists_.Refresh(list_);
    grid_->SetSelectedRow(grid_->getRowIndex(copy));
  });
  Add(
      "aLineDelete", "trash", [this] { DeleteChosen(); }, EditCommand::Delete);
  // They mean nothing to who writes in the search field.
  for (const auto &[name, key] : {std::pair("aLineInsert", QKeySequence(Qt::Key_Insert)),
                                  {"aLineDuplicate", QKeySequence(Qt::CTRL | Qt::Key_D)},
                                  {"aLineDelete", QKeySequence(Qt::Key_Delete)}}) {
    removeAction(Action(name));
    Action(name)->setShortcut(key);
    grid_->addAction(Action(name));
  }
  Add("aLineDeleteAll", "trash", [this] { Delete(true); });
  const auto cut = [this] {
    Copy();
    DeleteRows(grid_->SelectedRows());
  };
  Add("aEditCut", "scissors", cut, EditCommand::Cut)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_X), QKeySequence(Qt::SHIFT | Qt::Key_Delete)});
  Add(
      "aEditCopy", "copy", [this] { Copy(); }, EditCommand::Copy)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_C), QKeySequence(Qt::CTRL | Qt::Key_Insert)});
  Add(
      "aEditPaste", "clipboard", [this] { Paste(); }, EditCommand::Paste)
      ->setShortcuts({QKeySequence(Qt::CTRL | Qt::Key_V), QKeySequence(Qt::SHIFT | Qt::Key_Insert)});
  Add(
      "aEditSelectAll", "selection-all", [this] { grid_->SelectAll(); }, EditCommand::SelectAll);
  Add("aShowHideSeekBar", "magnifying-glass", [this] { ShowSeek(true); });
  SetPageKey(*this, *Action("aShowHideSeekBar"), Qt::CTRL | Qt::Key_F);
  Add("aEditSave", "floppy-disk", [this] { lists_.DirtyWork(list_, TBlacklists::Question::None); });
  Add("aReload", "arrow-clockwise", [this] { lists_.AskToReload(list_); });
  Add("aEditClose", "x", [this] { lists_.OpenBlacklist(""); });
  for (const auto &[name, icon, source] : {std::tuple("aFileImport", "file-csv", RecipientSource::Text),
                                           {"aBddImport", "database", RecipientSource::Database},
                                           {"aSQLImport", "file-sql", RecipientSource::Sql}})
    Add(name, icon, [this, source = source] { lists_.ImportFrom(list_, source); });
  Add("aSQLUpdateNow", "arrow-clockwise", [this] { lists_.SqlUpdateNow(list_); });
  Add("aSQLEditUpdate", "pencil-simple", [this] { emit SqlEditWanted(); });
  Add("aSQLUpdateDelete", "x-circle", [this] { lists_.SqlUpdateDelete(list_); });
  Add("aFileExport", "export", [this] { lists_.ExportFile(list_, false); });
  Add("aFileExportMarked", "export", [this] { lists_.ExportFile(list_, true); });
  Add("aSQLExport", "file-sql", [this] { emit SqlExportWanted(false); });
  Add("aSQLExportMarked", "file-sql", [this] { emit SqlExportWanted(true); });
}

/// Where entries can come from. What the program can't read yet is there and can't be chosen.
QMenu *TListView::SourceMenu() {
  const auto collect = [this](const char *name, const char *icon) {
    Add(name, icon, [this, name] { emit CollectionWanted(name); });
    return name;
  };
  std::vector<const char *> sources;
  if (part_ != ListPart::Routing) sources = {"aFileImport", "aBddImport", "aSQLImport"};
  if (part_ == ListPart::Collected)
    for (const auto &[name, icon] :
         {std::pair("aBouncesPOP", "mailbox"), {"aBouncesEML", "envelope-simple-open"}, {"aBouncesMailers", "folders"}})
      sources.push_back(collect(name, icon));
  if (part_ == ListPart::Routing) sources.push_back(collect("aBouncesRouting", "arrows-split"));
  if (list_.Name == "Abuses") sources.push_back(collect("aAbusesRouting", "arrows-split"));
  const std::vector<const char *> renewing{"aSQLUpdateNow", "aSQLEditUpdate", "aSQLUpdateDelete"};
  if (part_ != ListPart::Routing) {
    sources.push_back(nullptr);
    sources.insert(sources.end(), renewing.begin(), renewing.end());
  }
  QMenu *menu = Menu("CTNImport", "download-simple", sources);
  connect(menu, &QMenu::aboutToShow, this, [this, renewing] {
    const bool isRenewed = list_.Edited.IsOpen() && lists_.IsRenewed(list_);
    for (const char *name : renewing) Action(name)->setVisible(isRenewed);
  });
  return menu;
}

void TListView::Insert() {
  const TRow row = list_.Edited.Insert(grid_->GetCurrentRow());
  lists_.Refresh(list_);
  if (grid_->getRowIndex(row) < 0) GroupBy(GroupedBy::Nothing); // the new entry belongs to none of the ticked groups
  grid_->SetSelectedRow(grid_->getRowIndex(row));
  grid_->setFocus();
  grid_->Edit();
}

void TListView::Paste() {
  if (!ClipboardAnswers()) return;
  const TRow last = lists_.Paste(list_, grid_->GetCurrentRow(), QApplication::clipboard()->text().toStdString());
  if (!last) return QApplication::beep();
  grid_->SetSelectedRow(grid_->getRowIndex(last));
}

void TListView::Copy() const {
  std::string text;
  const bool wholeRow = !list_.Edited.HasSources();
  for (const TRow &row : grid_->SelectedRows())
    text += (text.empty() ? "" : "\r\n") +
            (wholeRow ? row.Getline() : std::string(row.GetField(list_.Edited.EntryColumn())));
  QApplication::clipboard()->setText(QString::fromStdString(text));
}

void TListView::DeleteRows(const std::vector<TRow> &rows) {
  if (rows.empty() || !lists_.MayDelete(static_cast<int>(rows.size()))) return;
  const int place = grid_->GetFirstRow();
  list_.Edited.Delete(rows, list_.Shown.IsInPart());
  lists_.Refresh(list_);
  grid_->SetSelectedRow(std::min(std::max(place, 0), grid_->GetRowCount() - 1));
}

/// Who ticks people and clicks "Delete" means them, but the row that is chosen may be meant, too.
void TListView::DeleteChosen() {
  std::vector<TRow> marked;
  for (const TRow row : grid_->ShownRows())
    if (row.GetFlag(RowFlag::Marked)) marked.push_back(row);
  const std::vector<TRow> chosen = grid_->SelectedRows();
  const bool areMarked = std::ranges::all_of(chosen, [](const TRow &row) { return row.GetFlag(RowFlag::Marked); });
  if (marked.empty() || marked == chosen) return DeleteRows(chosen);
  const TAct act = areMarked ? TAct("qsDeleteMarked") // a tick chooses its row, too
                             : lists_.AskWhichToDelete(static_cast<int>(marked.size()));
  if (!act) return;
  DeleteRows(act == "qsDeleteMarked" ? marked : chosen);
  if (act == "qsDeleteMarked") grid_->SetSelectedRow(-1); // a double click means nobody else
}

/// All that is shown, or of it what is marked.
void TListView::Delete(bool all) {
  std::vector<TRow> rows;
  for (const TRow row : grid_->ShownRows())
    if (all || row.GetFlag(RowFlag::Marked)) rows.push_back(row);
  DeleteRows(rows);
}

void TListView::AddMarkCommands() {
  const auto mark = [this](const char *name, const char *icon, std::function<void()> run) {
    Add(name, icon, [this, run] {
      run();
      lists_.Refresh(list_);
    });
  };
  mark("aMarkAll", "check-square", [this] { MarkAll(*grid_, true); });
  mark("aMarkNone", "square", [this] { MarkAll(*grid_, false); });
  mark("aMarkSel", "selection", [this] { MarkSelection(*grid_); });
  mark("aMarkInvert", "selection-inverse", [this] { InvertMarks(*grid_); });
  Add("aMarkDeleteMarked", "trash", [this] { Delete(false); });
}

void TListView::AddGroupCommands() {
  const auto group = new QActionGroup(this);
  for (const auto &[name, icon, by] : {std::tuple("aIndexNone", "", GroupedBy::Nothing),
                                       {"aIndexDomain", "globe", GroupedBy::Domain},
                                       {"aIndexMark", "check-square", GroupedBy::Mark},
                                       {"aIndexCampaign", "tray", GroupedBy::Source}}) {
    QAction *action = Add(name, icon, [this, by = by] { GroupBy(by); });
    action->setCheckable(true);
    action->setProperty("group", static_cast<int>(by));
    group->addAction(action);
  }
}

void TListView::GroupBy(GroupedBy by) {
  list_.Shown.GroupBy(by);
  groups_->ClearDisabled = by == GroupedBy::Source;
  if (by == GroupedBy::Mark && list_.Edited.Rows.GetFlagCount(RowFlag::Marked)) {
    groups_->ShowKeys();
    groups_->SelectKeyValue(Loc("qsDTL_Marked"));
  }
  emit lists_.Changed();
}

void TListView::ShowSeek(bool show) {
  if (show) return seekBar_->Open();
  seekBar_->hide();
  grid_->setFocus();
}

std::vector<QAction *> TListView::EditActions() {
  Update();
  return {Action("aEditCut"),
          Action("aEditCopy"),
          Action("aEditPaste"),
          Action("aEditSelectAll"),
          nullptr,
          Action("aLineInsert"),
          Action("aLineDelete"),
          nullptr,
          Action("aShowHideSeekBar")};
}

// What can be done now

void TListView::Enter() {
  if (list_.Name == "Bounces") list_.Shown.SetPart(part_);
  Changed();
  if (chosen_.empty()) return;
  const int first = grid_->getRowIndex(chosen_.front()), last = grid_->getRowIndex(chosen_.back());
  if (first >= 0 && last - first == static_cast<int>(chosen_.size()) - 1) grid_->SelectRows(first, last);
  else grid_->SetSelectedRow(std::max(first, 0));
  chosen_.clear();
}

void TListView::Leave() {
  grid_->EndEdit(true);
  chosen_ = grid_->SelectedRows();
}

void TListView::Changed() {
  list_.Shown.RefreshWhenOld();
  groups_->ShowKeys();
  groupsPanel_->setVisible(list_.Shown.Grouped() != GroupedBy::Nothing);
  if (causes_) causes_->Refresh();
  ShowTitle();
  ShowHint();
  Update();
}

void TListView::ShowTitle() {
  const TEditedList &edited = list_.Edited;
  const bool isBlacklist = list_.Name == "Blacklist", areDomains = edited.Kind() == ListKind::Domains;
  const int open = isBlacklist ? lists_.Pool.IndexOf(edited.Path()) : -1;
  const std::string name = open >= 0     ? lists_.Pool.Items()[static_cast<size_t>(open)].DisplayName()
                           : isBlacklist ? Loc("qsNoListOpen")
                                         : Loc("qsDefaultNameBlacklist" + list_.Name);
  const char *icon = !isBlacklist ? (list_.Name == "Abuses" ? "flag" : "arrow-u-down-left")
                     : areDomains ? "globe"
                                  : "at";
  picture_->setPixmap(IconPixmap(icon, Size::Icon, devicePixelRatioF(), Tone::Muted));
  name_->setText(QString::fromStdString(name));
  const int rows = grid_->GetRowCount(), all = list_.Name == "Bounces" ? list_.Shown.GetBouncesCount() : rows;
  const std::string shown = rows == all ? NumberText(all) : NumberText(rows) + "/" + NumberText(all);
  count_->setText(edited.IsOpen() ? QString::fromStdString(shown + " " + Loc(all == 1 ? "qsEntry" : "qsEntries")) : "");
  grid_->SetEmptyText(!edited.IsOpen() || list_.Shown.GetAllCount() || all
                          ? ""
                          : Loc(areDomains                   ? "qsEmptyDomains"
                                : part_ == ListPart::Routing ? "qsEmptyRouting"
                                : list_.Name == "Bounces"    ? "qsEmptyBounces"
                                : list_.Name == "Abuses"     ? "qsEmptyAbuses"
                                                             : "qsEmptyList"));
}

void TListView::ShowStatus() {
  std::string status;
  if (const int marked = list_.Edited.Rows.GetFlagCount(RowFlag::ShownMarked))
    status = LocFormat("qsMarkedCount", NumberText(marked));
  const TRow row = grid_->GetCurrentRow();
  if (row && list_.Edited.HasSources()) {
    const TBounceColumns columns = list_.Edited.Columns();
    const bool isAbuse = list_.Edited.Kind() == ListKind::Abuses;
    const auto text = [&](ContentKind bounce, ContentKind abuse, int column) {
      return isAbuse ? lists_.Texts.CalculateAbusesField(abuse, row.GetField(column))
                     : lists_.Texts.CalculateBounceField(bounce, row.GetField(column));
    };
    for (const std::string &part :
         {text(ContentKind::BounceDate, ContentKind::AbuseDate, columns.Date),
          row.IsEmptyField(columns.Cause) ? "" : text(ContentKind::BounceCause, ContentKind::AbuseType, columns.Cause),
          text(ContentKind::CampaignId, ContentKind::AbuseCampaignId, columns.Source)})
      if (!part.empty()) status += (status.empty() ? "" : "   \u00B7   ") + part;
  }
  emit StatusChanged(QString::fromStdString(status));
}

/// A list that isn't ticked blocks nobody: people must see for which campaign they tick.
void TListView::ShowHint() {
  const auto hint = findChild<TDrawHintZone *>("hzSelLists");
  const std::string campaign = lists_.Pool.CampaignName();
  if (hint && !campaign.empty())
    hint->SetCaption(QString::fromStdString(
        LocFormat("qsSelListsOfCampaign", QString::fromStdString(campaign).toHtmlEscaped().toStdString())));
}

void TListView::Update() {
  const TEditedList &edited = list_.Edited;
  const bool isOpen = edited.IsOpen(), hasRows = isOpen && edited.Rows.GetCount() > 0,
             isShown = grid_->GetRowCount() > 0;
  const bool isChosen = isShown && grid_->GetLastRow() >= 0;
  const bool isMarked = isOpen && edited.Rows.GetFlagCount(RowFlag::Marked) > 0;
  const bool areDomains = isOpen && edited.Kind() == ListKind::Domains;
  const auto enable = [this](bool enabled, std::initializer_list<const char *> names) {
    for (const char *name : names) Action(name)->setEnabled(enabled);
  };
  const bool inText = HasTextCursor();
  enable(isOpen && part_ != ListPart::Routing, {"aLineInsert", "aFileImport", "aBddImport"});
  enable((isOpen && part_ != ListPart::Routing) || inText, {"aEditPaste"});
  enable(isChosen, {"aLineDuplicate", "aMarkSel"});
  enable(isChosen || inText, {"aLineDelete", "aEditCut", "aEditCopy"});
  enable(isShown, {"aLineDeleteAll", "aFileExport"});
  enable(isShown || inText, {"aEditSelectAll"});
  enable(hasRows, {"aShowHideSeekBar", "aMarkAll", "aMarkNone", "aIndexMark", "aIndexCampaign"});
  enable(hasRows && !areDomains, {"aIndexDomain"});
  const bool hasSql = lists_.Sources && lists_.Sources->IsOpen(RecipientSource::Sql);
  enable(isOpen && part_ != ListPart::Routing && hasSql, {"aSQLImport"});
  enable(isShown && hasSql, {"aSQLExport"});
  enable(isMarked && hasSql, {"aSQLExportMarked"});
  enable(isMarked, {"aMarkInvert", "aMarkDeleteMarked", "aFileExportMarked"});
  enable(isOpen, {"aReload", "aEditClose"});
  enable(edited.IsDirty(), {"aEditSave"});
  for (const char *name : {"aBouncesRouting", "aAbusesRouting"})
    if (QAction *collection = findChild<QAction *>(name)) collection->setEnabled(lists_.HasPlatform());
  Action("aLineInsert")
      ->setText(QString::fromStdString(Loc(areDomains ? "qsDVInsertBlackDomain" : "qsDVInsertBlackMail")));
  Action("aLineDuplicate")
      ->setText(QString::fromStdString(Loc(areDomains ? "qsDVDupBlackDomain" : "qsDVDupBlackMail")));
  for (const char *name : {"aIndexNone", "aIndexDomain", "aIndexMark", "aIndexCampaign"})
    if (Action(name)->property("group").toInt() == static_cast<int>(list_.Shown.Grouped()))
      Action(name)->setChecked(true);
  sortMenu_->Update();
  if (isVisible()) ShowStatus();
}

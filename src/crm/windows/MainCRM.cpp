#include "crm/windows/MainCRM.h"
#include "crm/ContactExport.h"
#include "crm/GreetingCodes.h"
#include "crm/GroupRule.h"
#include "crm/windows/CampaignDialogs.h"
#include "crm/windows/ContactImports.h"
#include "crm/windows/ContactPanel.h"
#include "crm/windows/ContactsGrid.h"
#include "crm/windows/ExportForm.h"
#include "crm/windows/GroupTree.h"
#include "crm/windows/GroupTreeForm.h"
#include "crm/windows/ViewFilter.h"
#include "exchange/lists/windows/MarkExport.h"
#include "recipients/Recipients.h"
#include "shared/ButtonTexts.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "ui/DrawHintZone.h"
#include "ui/EmptyCard.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "ui/grids/SeekBar.h"
#include "ui/grids/SortMenu.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QCloseEvent>
#include <QHeaderView>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QSplitter>
#include <QStackedWidget>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr const char *Section = "CRM";
constexpr int PanelDelay = 50; // milliseconds: quick moves through the grid fill the panel once
constexpr int EmailColumn = static_cast<int>(ContactField::Email);

QString Text(const std::string &text) { return QString::fromStdString(text); }

} // namespace

TMainCRM::TMainCRM(TWorkspace &workspace)
    : TTradForm("MainCRM"), workspace_(workspace), crm_(workspace.Ask), selected_(new QTimer(this)) {
  selected_->setSingleShot(true);
  selected_->setInterval(PanelDelay);
  connect(selected_, &QTimer::timeout, this, &TMainCRM::ShowContact);
}

/// What shows the contacts goes before them.
TMainCRM::~TMainCRM() {
  delete filterWindow_;
  delete splitter_;
}

bool TMainCRM::Open() {
  const std::string &folder = workspace_.Folders.Crm;
  if (!crm_.Succeeds([&] { ForcePath(folder); }) || !crm_.OpenDatabase(folder + TCRM::FileName) ||
      !groups_.CreateGroupTree()) {
    workspace_.Ask.Tell(Loc("qsCRMOpenBaseError") + "\n" + folder + TCRM::FileName + "\n\n" + crm_.LastError(),
                        Picture::Error);
    return false;
  }
  LaunchOneShotUpdateGreeting(crm_, workspace_.Folders.ApplicationData());
  MakeWindow();
  Reload();
  LoadPreferences();
  Update();
  grid_->setFocus();
  return true;
}

// The window

QAction *TMainCRM::Command(const char *name, const char *icon, std::function<void()> run) {
  const auto action = new QAction(*icon ? Icon(icon) : QIcon(), "", this);
  action->setObjectName(name);
  addAction(action);
  connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
    grid_->EndEdit(true);
    PostOnce(this, "command", [this, run] {
      if (!grid_->IsRefused() && panel_->Save()) run();
      Update();
    });
  });
  return action;
}

QMenu *TMainCRM::MakeMenu(const char *name, const char *icon, const std::vector<const char *> &commands) {
  const auto menu = new QMenu(this);
  menu->setObjectName(name);
  menu->setIcon(Icon(icon));
  for (const char *command : commands)
    if (command) menu->addAction(findChild<QAction *>(command));
    else menu->addSeparator();
  return menu;
}

void TMainCRM::AddButton(TToolRow &row, const char *name, QMenu *menu) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setMenu(menu);
  button->setIcon(menu->icon());
  button->setPopupMode(QToolButton::InstantPopup);
  row.Add(button);
}

void TMainCRM::AddButton(TToolRow &row, QAction *command) {
  const auto button = new QToolButton;
  button->setDefaultAction(command);
  row.Add(button);
}

void TMainCRM::AddContactCommands() {
  Command("AcInsert", "user-plus", [this] { InsertContact(false); })->setShortcut(Qt::Key_Insert);
  Command("AcDuplicateContact", "copy-simple", [this] { InsertContact(true); })->setShortcut(Qt::CTRL | Qt::Key_D);
  Command("AcRemoveSelected", "trash", [this] { DeleteContacts(SelectedRows(), false); });
  Command("AcChangeGroupSelectedContact", "users-three", [this] { ChangeGroups(SelectedRows()); });
  Command("AcCopy", "copy", [this] {
    if (const TCol *col = grid_->GetSelectedCol())
      QApplication::clipboard()->setText(Text(std::string(grid_->GetCurrentRow().GetField(col->Field))));
  });
  Command("AcPaste", "clipboard", [this] {
    if (const TCol *col = grid_->GetSelectedCol(); col && grid_->FieldOf(*col) != ContactField::Group)
      grid_->SetCellText(*col, grid_->GetSelectedRow(), QApplication::clipboard()->text().toStdString());
    ShowContact();
  });
  for (const auto &[name, key] : {std::pair("AcCopy", QKeySequence::Copy), {"AcPaste", QKeySequence::Paste}}) {
    QAction *action = findChild<QAction *>(name);
    removeAction(action); // the keys are the fields' own outside the grid
    action->setShortcut(key);
    action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    grid_->addAction(action);
  }
  Command("AcShowDetail", "user-rectangle", [this] { panel_->setVisible(!panel_->isVisible()); })->setCheckable(true);
  Command("AcShowSeekBar", "magnifying-glass", [this] {
    seekBar_->isVisible() ? seekBar_->hide() : seekBar_->Open();
  })->setShortcut(QKeySequence::Find);
  Command("AcShowFilter", "funnel", [this] { ShowFilters(); });
  Command("AcExportMenu", "export", [this] { Export(); });
  const auto go = [this](const char *name, const char *icon, std::function<int()> place) {
    Command(name, icon, [this, place] { grid_->SetSelectedRow(place()); });
  };
  go("AcFirst", "arrow-line-up", [] { return 0; });
  go("AcPrevious", "arrow-up", [this] { return grid_->GetSelectedRow() - 1; });
  go("AcNext", "arrow-down", [this] { return grid_->GetSelectedRow() + 1; });
  go("AcLast", "arrow-line-down", [this] { return grid_->GetRowCount() - 1; });
}

void TMainCRM::AddMarkCommands() {
  const auto mark = [this](const char *name, const char *icon, std::function<void()> run) {
    Command(name, icon, [this, run] {
      run();
      ShowRows();
    });
  };
  mark("AcMarkAll", "check-square", [this] { contacts_.Table.SetFlagOfAll(RowFlag::Marked, true); });
  mark("AcMarkNone", "square", [this] { contacts_.Table.SetFlagOfAll(RowFlag::Marked, false); });
  mark("AcMarkSelection", "selection", [this] { MarkSelection(); });
  mark("AcInvertMarks", "selection-inverse", [this] { InvertMarks(); });
  Command("AcRemoveMarked", "trash", [this] { DeleteContacts(MarkedRows(), true); });
  Command("AcChangeGroupMarkedContact", "users-three", [this] { ChangeGroups(MarkedRows()); });
  const auto show = [this](const char *name, bool marked) {
    Command(name, marked ? "eye" : "users", [this, marked] {
      showsMarked_ = marked;
      ShowRows();
    });
  };
  show("AcShowMarkedContact", true);
  show("AcShowAllContact", false);
}

void TMainCRM::AddGreetingCommands() {
  Command("AcGreetingSelected", "selection", [this] { SetGreetings(SelectedRows()); });
  Command("AcGreetingMarked", "check-square", [this] { SetGreetings(MarkedRows()); });
  Command("AcGreetingAll", "users", [this] {
    std::vector<TRow> rows;
    for (const TRow row : grid_->ShownRows()) rows.push_back(row);
    SetGreetings(rows);
  });
}

QMenu *TMainCRM::MakeImportMenu() {
  QMenu *menu = MakeMenu("AcImportMenu", "download-simple", {});
  for (const auto &[name, icon, source] : {std::tuple("AcSrcCampaign", "paper-plane-tilt", RecipientSource::Campaign),
                                           {"AcSrcText", "file-csv", RecipientSource::Text},
                                           {"AcSrcDb", "database", RecipientSource::Database},
                                           {"AcSrcContacts", "address-book", RecipientSource::WindowsContacts},
                                           {"AcSrcSQL", "file-sql", RecipientSource::Sql},
                                           {"AcSrcArchive", "archive", RecipientSource::Archive},
                                           {"AcSrcMailingLists", "cloud-arrow-down", RecipientSource::MailingLists}}) {
    QAction *action = Command(name, icon, [this, source = source] { Import(source); });
    action->setEnabled(TContactImports(workspace_, crm_, groups_).CanChoose(source));
    menu->addAction(action);
  }
  return menu;
}

/// Each column is shown and hidden by itself, or with those of its kind.
QMenu *TMainCRM::MakeColumnMenu() {
  QMenu *menu = MakeMenu("TBXColonnes", "columns", {});
  using enum ContactField;
  const std::pair<const char *, std::vector<ContactField>> families[] = {
      {"TBXIdentity", {Email, Company, LastName, FirstName, Greeting, BirthDate}},
      {"TBXAddress", {Address, ExtraAddress, Zip, City, Country}},
      {"TBXPhone", {Phone, Fax, Mobile}}};
  const auto show = [this](ContactField field, bool visible) {
    grid_->getColByField(static_cast<int>(field))->SetVisible(visible);
  };
  const auto addColumn = [this, show](QMenu &to, ContactField field) {
    QAction *action = to.addAction(Text(CaptionOf(field)));
    action->setCheckable(true);
    connect(action, &QAction::toggled, this, [show, field](bool visible) { show(field, visible); });
    connect(&to, &QMenu::aboutToShow, action,
            [this, action, field] { action->setChecked(grid_->getColByField(static_cast<int>(field))->GetVisible()); });
  };
  const auto addAll = [this, show](QMenu &to, const char *name, const std::vector<ContactField> &fields, bool visible) {
    QAction *action = to.addAction("");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [show, fields, visible] {
      for (const ContactField field : fields) show(field, visible);
    });
    connect(&to, &QMenu::aboutToShow, action, [this, action, fields, visible] {
      action->setEnabled(std::ranges::any_of(fields, [&](ContactField field) {
        return grid_->getColByField(static_cast<int>(field))->GetVisible() != visible;
      }));
    });
  };
  std::vector<ContactField> all;
  for (const auto &[name, fields] : families) {
    QMenu *family = menu->addMenu("");
    family->setObjectName(name);
    for (const ContactField field : fields) addColumn(*family, field);
    family->addSeparator();
    addAll(*family, "AcAllOfFamily", fields, true);
    addAll(*family, "AcNoneOfFamily", fields, false);
    all.insert(all.end(), fields.begin(), fields.end());
  }
  for (const ContactField field : {Group, Comment}) {
    addColumn(*menu, field);
    all.push_back(field);
  }
  menu->addSeparator();
  addAll(*menu, "AcShowAllColumns", all, true);
  menu->addSeparator();
  menu->addMenu(sortMenu_);
  return menu;
}

QWidget *TMainCRM::MakeTools() {
  AddContactCommands();
  AddMarkCommands();
  AddGreetingCommands();
  QMenu *contact = MakeMenu("BContact", "user",
                            {"AcInsert", "AcDuplicateContact", "AcRemoveSelected", "AcChangeGroupSelectedContact",
                             nullptr, "AcFirst", "AcPrevious", "AcNext", "AcLast"});
  QMenu *marks = MakeMenu("BMarquer", "check-square",
                          {"AcMarkAll", "AcMarkNone", "AcMarkSelection", "AcInvertMarks", nullptr, "AcRemoveMarked",
                           "AcChangeGroupMarkedContact", nullptr, "AcShowMarkedContact", "AcShowAllContact"});
  QMenu *greetings =
      MakeMenu("TBXSubmenuCivilite", "handshake", {"AcGreetingSelected", "AcGreetingMarked", "AcGreetingAll"});
  const auto row = new TToolRow;
  AddButton(*row, "BtnImport", MakeImportMenu());
  AddButton(*row, "BtnContact", contact);
  AddButton(*row, findChild<QAction *>("AcShowFilter"));
  AddButton(*row, "BtnMarquer", marks);
  AddButton(*row, findChild<QAction *>("AcExportMenu"));
  row->AddStretch();
  AddButton(*row, "BtnColonnes", MakeColumnMenu());
  AddButton(*row, "BtnCivilite", greetings);
  AddButton(*row, findChild<QAction *>("AcShowSeekBar"));
  AddButton(*row, findChild<QAction *>("AcShowDetail"));
  const auto popup = MakeMenu("ContactPopup", "user",
                              {"AcCopy", "AcPaste", nullptr, "AcInsert", "AcDuplicateContact", "AcRemoveSelected",
                               nullptr, "AcMarkSelection", "AcRemoveMarked", "AcInvertMarks"});
  popup->addMenu(sortMenu_);
  for (QWidget *place : std::initializer_list<QWidget *>{grid_, grid_->horizontalHeader()}) {
    place->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(place, &QWidget::customContextMenuRequested, this, [popup] { popup->popup(QCursor::pos()); });
  }
  return row;
}

void TMainCRM::MakeGrid() {
  grid_ = new TContactsGrid(contacts_, workspace_.Ask);
  grid_->getColByField(0)->SetVisible(false);
  sortMenu_ = new TSortMenu(*grid_, this);
  seekBar_ = new TSeekBar(*grid_);
  seekBar_->hide();
  connect(seekBar_, &TSeekBar::Closed, this, [this] {
    seekBar_->hide();
    grid_->setFocus();
  });
  connect(seekBar_, &TSeekBar::Marked, this, &TMainCRM::UpdateStatusBar);
  connect(grid_, &TCustomGrille::Selected, this, [this] {
    selected_->start();
    const TCol *col = grid_->GetSelectMode() == SelectMode::Cell ? grid_->GetSelectedCol() : nullptr;
    if (col && panel_ && !panel_->isAncestorOf(QApplication::focusWidget())) panel_->ShowField(grid_->FieldOf(*col));
  });
  connect(grid_, &TDataView::RowStateChanged, this, &TMainCRM::UpdateStatusBar);
  connect(grid_, &TContactsGrid::CellEdited, this, &TMainCRM::ShowContact);
  connect(grid_, &TContactsGrid::GroupsWanted, this, [this] {
    panel_->show();
    panel_->setCurrentIndex(0);
    panel_->ShowField(ContactField::Group);
  });
  grid_->OnKeyDown = [this](QKeyEvent &event) {
    if (event.key() != Qt::Key_Delete) return false;
    if (grid_->GetSelectMode() == SelectMode::Cell) EmptyCell();
    else findChild<QAction *>("AcRemoveSelected")->trigger();
    return true;
  };
}

/// The grid, or while nobody is in it what brings people in.
QWidget *TMainCRM::MakeTable() {
  table_ = new QStackedWidget;
  table_->setMinimumHeight(150);
  table_->addWidget(grid_);
  const auto card = new TEmptyCard("users-three");
  for (const auto &[name, icon, command] : {std::tuple("BtnEmptyCampaigns", "paper-plane-tilt", "AcSrcCampaign"),
                                            {"BtnEmptyFile", "file-csv", "AcSrcText"},
                                            {"BtnEmptyInsert", "user-plus", "AcInsert"}})
    connect(card->AddButton(name, icon), &QPushButton::clicked, findChild<QAction *>(command), &QAction::trigger);
  table_->addWidget(card);
  return table_;
}

void TMainCRM::MakeWindow() {
  setWindowFlag(Qt::WindowMaximizeButtonHint);
  MakeGrid();
  panel_ = new TContactPanel(crm_, groups_, contacts_, workspace_.Options.CRMShowAllCampaigns);
  connect(&panel_->Groups(), &TGroupTree::GroupsChanged, this, &TMainCRM::GroupsChanged);
  connect(panel_, &TContactPanel::FieldEntered, this, [this](ContactField field) {
    if (const TCol *col = grid_->getColByField(static_cast<int>(field)); col && col->GetVisible())
      grid_->SetSelectedCol(*col);
  });
  connect(panel_, &TContactPanel::DetailsWanted, this, [this](int64_t campaign) {
    PostOnce(this, "command", [this, campaign] { TCampaignDetail(crm_, campaign).ShowModal(); });
  });
  const auto hint = new TDrawHintZone(this);
  hint->setObjectName("HzCRM");
  QWidget *tools = MakeTools();
  splitter_ = new QSplitter(Qt::Vertical);
  splitter_->addWidget(MakeTable());
  splitter_->addWidget(panel_);
  splitter_->setStretchFactor(0, 1);
  splitter_->setChildrenCollapsible(false);
  const auto status = new QHBoxLayout;
  status->setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Near);
  status->setSpacing(Space::Page);
  status->addWidget(count_ = new QLabel);
  status->addWidget(marked_ = new QLabel);
  status->addStretch();
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(tools);
  column->addWidget(hint);
  column->addWidget(seekBar_);
  column->addWidget(splitter_, 1);
  column->addLayout(status);
  connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this, [] { ShowHelp("FMainCRM"); });
  TradControls();
  setMinimumSize(850, 570);
  resize(1100, 720);
}

void TMainCRM::LoadPreferences() {
  isLoaded_ = crm_.Succeeds([&] {
    const TIni options = TOptionsFile(workspace_.Folders.ApplicationData()).Read();
    filters_.Items = ReadFilters(options);
    filters_.PurgeOldGroupInFilterList(groups_);
    panel_->setVisible(options.ReadBool(Section, "EditionPanelVisible", true));
    const int height = static_cast<int>(options.ReadInteger(Section, "EditionPanelHeight", 220));
    splitter_->setSizes({std::max(this->height() - height, 150), height});
    seekBar_->setVisible(options.ReadBool(Section, "SeekBarVisible"));
    const std::string columns = options.ReadString(Section, "DVContactColumnVisible");
    if (columns.empty()) return;
    const std::vector<std::string> flags = StringToList(columns, '-');
    for (size_t i = 1; i < ContactFieldCount; ++i)
      grid_->getColByField(static_cast<int>(i))->SetVisible(i >= flags.size() || flags[i] == "1");
  });
  if (!isLoaded_) workspace_.Ask.Tell(Loc("qsCRMLoadParametersIniError") + "\n" + crm_.LastError(), Picture::Error);
}

/// What couldn't be read is never written over.
void TMainCRM::SavePreferences() {
  if (!isLoaded_) return;
  std::string columns;
  for (int i = 0; i < ContactFieldCount; ++i)
    columns += std::string(i ? "-" : "") + (grid_->getColByField(i)->GetVisible() ? "1" : "0");
  const bool isSaved = crm_.Succeeds([&] {
    TOptionsFile(workspace_.Folders.ApplicationData()).Change([&](TIni &options) {
      options.WriteBool(Section, "EditionPanelVisible", panel_->isVisibleTo(this));
      if (panel_->isVisibleTo(this)) options.WriteInteger(Section, "EditionPanelHeight", panel_->height());
      options.WriteBool(Section, "SeekBarVisible", seekBar_->isVisibleTo(this));
      options.WriteString(Section, "DVContactColumnVisible", columns);
      WriteFilters(options, filters_.Items);
    });
  });
  if (!isSaved) workspace_.Ask.Tell(Loc("qsCRMSaveParametersIniError") + "\n" + crm_.LastError(), Picture::Error);
}

// What is shown

/// Several chosen rows stay together: sorting would bring others between them.
void TMainCRM::Reload() {
  if (!contacts_.Load())
    return workspace_.Ask.Tell(Loc("qsCRMMsgErrorLoadContact") + "\n" + crm_.LastError(), Picture::Error);
  if (!grid_->GetSortList().empty() && grid_->GetFirstRow() == grid_->GetLastRow())
    grid_->DoMultiColSort(std::vector(grid_->GetSortList()));
  ShowRows();
  if (grid_->GetSelectedRow() < 0) grid_->SetSelectedRow(0);
  ShowContact();
}

/// ShowAllContactOrMarkedOnly
void TMainCRM::ShowRows() {
  TDataList &table = contacts_.Table;
  table.BeginUpdate();
  for (const TRow row : table.Rows()) row.SetFlag(RowFlag::Shown, !showsMarked_ || row.GetFlag(RowFlag::Marked));
  table.EndUpdate();
  grid_->UpdateRows();
  selected_->start();
  UpdateStatusBar();
}

void TMainCRM::ShowContact() {
  selected_->stop();
  panel_->Save(); // of the contact that it has shown
  const bool isOne = grid_->GetFirstRow() == grid_->GetLastRow();
  panel_->Show(isOne ? grid_->GetCurrentRow() : TRow());
  Update();
}

/// Grid, panel and filters name them.
void TMainCRM::GroupsChanged() {
  filters_.PurgeOldGroupInFilterList(groups_);
  Reload();
  panel_->Refresh();
  if (filterWindow_) filterWindow_->Refresh();
}

void TMainCRM::UpdateStatusBar() {
  table_->setCurrentIndex(contacts_.Table.GetCount() ? 0 : 1);
  count_->setText(Text(NumberText(contacts_.Table.GetCount()) + " " + Loc("qsCRMStatusBar1")));
  marked_->setText(Text(LocFormat("qsMarkedCount", NumberText(contacts_.Table.GetFlagCount(RowFlag::Marked)))));
  Update();
}

void TMainCRM::Update() {
  const int marked = contacts_.Table.GetFlagCount(RowFlag::Marked), all = contacts_.Table.GetCount(),
            place = grid_->GetSelectedRow(), shown = grid_->GetRowCount();
  const bool isOne = place >= 0 && grid_->GetFirstRow() == grid_->GetLastRow();
  const auto enable = [this](bool enabled, std::initializer_list<const char *> names) {
    for (const char *name : names) findChild<QAction *>(name)->setEnabled(enabled);
  };
  enable(place >= 0, {"AcRemoveSelected", "AcChangeGroupSelectedContact", "AcMarkSelection", "AcGreetingSelected"});
  enable(isOne, {"AcDuplicateContact"});
  enable(marked > 0,
         {"AcRemoveMarked", "AcChangeGroupMarkedContact", "AcShowMarkedContact", "AcMarkNone", "AcGreetingMarked"});
  enable(all > 0, {"AcInvertMarks", "AcShowAllContact", "AcExportMenu"});
  enable(marked < all, {"AcMarkAll"});
  enable(shown > 0, {"AcGreetingAll", "AcShowSeekBar"});
  enable(isOne && place > 0, {"AcFirst", "AcPrevious"});
  enable(isOne && place < shown - 1, {"AcNext", "AcLast"});
  enable(grid_->GetSelectMode() == SelectMode::Cell && place >= 0, {"AcCopy", "AcPaste"});
  findChild<QAction *>("AcShowDetail")->setChecked(panel_->isVisibleTo(this));
  sortMenu_->Update();
}

// Commands on contacts

std::vector<TRow> TMainCRM::SelectedRows() const {
  std::vector<TRow> rows;
  for (int row = grid_->GetFirstRow(); row >= 0 && row <= grid_->GetLastRow(); ++row)
    rows.push_back(grid_->GetRow(row));
  return rows;
}

std::vector<TRow> TMainCRM::MarkedRows() const {
  std::vector<TRow> rows;
  for (const TRow row : contacts_.Table.Rows())
    if (row.GetFlag(RowFlag::Marked)) rows.push_back(row);
  return rows;
}

void TMainCRM::InsertContact(bool copies) {
  const TRow current = grid_->GetCurrentRow();
  const TRow added = contacts_.Insert(current ? contacts_.Table.IndexOf(current) : -1, copies ? current : TRow());
  if (!added) return workspace_.Ask.Tell(Loc("qsCRMAddContactError") + "\n" + crm_.LastError(), Picture::Error);
  if (showsMarked_) added.SetFlag(RowFlag::Marked, true);
  grid_->UpdateRows();
  grid_->SetSelectedRow(grid_->getRowIndex(added));
  if (const TCol *email = grid_->getColByField(EmailColumn)) grid_->SetSelectedCol(*email);
  grid_->setFocus();
  ShowContact();
  UpdateStatusBar();
}

void TMainCRM::DeleteContacts(const std::vector<TRow> &rows, bool areMarked) {
  if (rows.empty()) return;
  const bool isOne = rows.size() == 1;
  const std::string which = std::string(areMarked ? "qsCRMRemoveMarkedContact" : "qsCRMRemoveSelectedContact"),
                    number = isOne ? "S" : "P";
  const std::string count = NumberText(std::ssize(rows));
  const TAnswer answer = workspace_.Ask.Ask({.text = isOne ? Loc(which + "MsgS") : LocFormat(which + "MsgP", count),
                                             .caption = Loc(which + "Title" + number),
                                             .buttons = Buttons::YesNo,
                                             .picture = Picture::Question,
                                             .buttonCaptions = ButtonTexts::Delete,
                                             .destroys = true});
  if (answer.button != Modal::Yes) return;
  const int place = grid_->GetFirstRow();
  panel_->Show({});
  if (!contacts_.Delete(rows))
    workspace_.Ask.Tell(Loc(which + "MsgError" + number) + "\n" + crm_.LastError(), Picture::Error);
  grid_->UpdateRows();
  grid_->SetSelectedRow(std::min(place, grid_->GetRowCount() - 1));
  ShowContact();
  UpdateStatusBar();
}

void TMainCRM::ChangeGroups(const std::vector<TRow> &rows) {
  if (rows.empty()) return;
  std::vector<int64_t> ids;
  for (const TRow &row : rows) ids.push_back(TContactList::IdOf(row));
  // OK without any change leaves everybody where they are.
  const std::optional<TMembership> present = groups_.MembershipOfAll(ids);
  TGroupTreeForm form(crm_, groups_, present.value_or(TMembership()), present ? GroupMode::Replace : GroupMode::Add);
  const bool isConfirmed = form.Execute();
  if (isConfirmed && !contacts_.SetGroups(rows, form.Chosen(), form.Mode()))
    workspace_.Ask.Tell(Loc("qsCRMUpdateContactError") + "\n" + crm_.LastError(), Picture::Error);
  if (form.HasChangedGroups()) return GroupsChanged();
  ShowContact(); // the rows stay where they are, also when they are sorted by group
}

void TMainCRM::SetGreetings(const std::vector<TRow> &rows) {
  const TQuestion question{.text = LocFormat("qsCalculGreetingMsg", GetGreetingLabel(Greeting::Man),
                                             GetGreetingLabel(Greeting::Woman), GetGreetingLabel(Greeting::ManOrWoman)),
                           .caption = Loc("qsCalculGreetingTitle"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .buttonCaptions = "YesBut=qsFillIn\r\nNoBut=qsCancel"};
  if (workspace_.Ask.Ask(question).button != Modal::Yes) return;
  if (!contacts_.SetGreetings(rows))
    workspace_.Ask.Tell(Loc("qsCRMUpdateContactError") + "\n" + crm_.LastError(), Picture::Error);
  ShowContact();
}

/// These alone among the shown ones.
void TMainCRM::MarkSelection() {
  contacts_.Table.BeginUpdate();
  int place = 0;
  for (const TRow row : grid_->ShownRows()) row.SetFlag(RowFlag::Marked, grid_->IsSelected(place++));
  contacts_.Table.EndUpdate();
}

void TMainCRM::InvertMarks() {
  contacts_.Table.BeginUpdate();
  for (const TRow row : contacts_.Table.Rows()) row.SetFlag(RowFlag::Marked, !row.GetFlag(RowFlag::Marked));
  contacts_.Table.EndUpdate();
}

void TMainCRM::EmptyCell() {
  const TCol *col = grid_->GetSelectedCol();
  if (!col || !grid_->GetCurrentRow() || grid_->FieldOf(*col) == ContactField::Group) return;
  grid_->SetCellText(*col, grid_->GetSelectedRow(), "");
}

// Finding, importing, exporting

void TMainCRM::ShowFilters() {
  if (!filterWindow_) {
    filterWindow_ = new TViewFilter(crm_, groups_, filters_, this);
    filterWindow_->setAttribute(Qt::WA_DeleteOnClose);
    connect(filterWindow_, &TViewFilter::ApplyWanted, this, [this] {
      PostOnce(this, "command", [this] {
        if (!panel_->Save()) return;
        if (!filters_.MarkFilteredContactIntoDataView(contacts_.Table))
          workspace_.Ask.Tell(Loc("qsCRMMsgErrorFilterContact") + "\n" + crm_.LastError(), Picture::Error);
        ShowRows();
        if (!filterWindow_) return;
        filterWindow_->Say(marked_->text());
        filterWindow_->activateWindow(); // a wait has taken the keys to the manager, which Escape would close
      });
    });
  }
  filterWindow_->show();
  filterWindow_->raise();
  filterWindow_->activateWindow();
}

void TMainCRM::Import(RecipientSource source) {
  TContactImports(workspace_, crm_, groups_).Import(source);
  GroupsChanged();
}

void TMainCRM::Export() {
  if (!MayLeave()) return;
  const int marked = contacts_.Table.GetFlagCount(RowFlag::Marked), all = contacts_.Table.GetCount();
  const bool isSending = workspace_.Flags.GetAppFlag(AppFlag::Sending);
  const bool takesPeople = workspace_.Campaign.IsOpen() && !isSending;
  TDialogExportCRM form({all, static_cast<int>(SelectedRows().size()), marked, all - marked},
                        takesPeople ? std::optional(workspace_.Campaign.Recipients.GetCount()) : std::nullopt);
  if (!form.Execute()) return;
  if (form.Target() == ExportTarget::OtherFormat) return ExportFile(form.Choice());
  std::vector<TRow> rows;
  if (form.Choice() == ContactChoice::Selected) rows = SelectedRows();
  else
    for (const TRow row : contacts_.Table.Rows())
      if (form.Choice() == ContactChoice::All ||
          row.GetFlag(RowFlag::Marked) == (form.Choice() == ContactChoice::Marked))
        rows.push_back(row);
  TImportedList people;
  {
    const TWaitCursor wait;
    people.List = RecipientsFromContacts(rows, form.Fields(), groups_);
    people.Source = Loc("qsCRMModule");
    people.NeedsAddress = true;
  }
  TRecipients &recipients = workspace_.Recipients;
  int added = -1;
  if (form.Target() == ExportTarget::NewCampaign) {
    if (!workspace_.Campaigns.NewCampaignCommand(TCampaigns::CopiedPeople::Nobody)) return;
    added = recipients.ReplaceWith(std::move(people));
  } else if (workspace_.Campaigns.DirtyWork()) {
    const TRecipients::ImportMode mode = recipients.AddorReplaceDests();
    if (mode == TRecipients::ImportMode::Complete) {
      added = recipients.Complete(std::move(people));
      if (added > 0)
        workspace_.Ask.Tell(Loc("qsCRMNbAddedContact") + " " + InterfaceLocale().toString(added).toStdString());
    } else if (mode == TRecipients::ImportMode::Replace) added = recipients.ReplaceWith(std::move(people));
  }
  if (added > 0) recipients.OfferToClean();
  if (added > 0 && form.Target() == ExportTarget::NewCampaign) workspace_.Campaigns.SaveCampaign();
}

void TMainCRM::ExportFile(ContactChoice choice) {
  if (showsMarked_ && (choice == ContactChoice::All || choice == ContactChoice::Unmarked)) {
    showsMarked_ = false;
    ShowRows();
  }
  std::vector<TExportColumn> columns;
  for (int i = 0; i < grid_->GetColCount(); ++i)
    if (const TCol &col = *grid_->GetCol(i); grid_->FieldOf(col) != ContactField::Id)
      columns.push_back({col.Field, col.Caption});
  TRememberedCriteria none;
  MarkExportPlusExecute(workspace_,
                        {.Mode = MarkExportMode::Contacts,
                         .Scope = static_cast<ExportScope>(static_cast<int>(choice) + 1),
                         .Grid = *grid_,
                         .Remembered = none,
                         .Columns = std::move(columns),
                         .RegisterRules = [this](TDataFieldCalculatorLibrary &rules) {
                           rules.RegisterCalculator(std::make_unique<TDataRuleExportGroupeCRM>(crm_, groups_));
                         }});
}

// Leaving

bool TMainCRM::MayLeave() {
  const std::vector<TRow> rows = contacts_.WithoutEmail();
  if (rows.empty()) return true;
  const TAnswer answer = workspace_.Ask.Ask({.text = LocFormat("qsEmptyRowsDetectedCRM", static_cast<int>(rows.size())),
                                             .caption = Loc("qsDialogCaptionAttention"),
                                             .buttons = Buttons::YesNo,
                                             .picture = Picture::Question,
                                             .buttonCaptions = "YesBut=qsCRMCompleteThem\r\nNoBut=qsdestroy",
                                             .defaultButton = Modal::Yes});
  if (answer.button == Modal::No && !answer.closed) {
    panel_->Show({});
    const bool isDeleted = contacts_.Delete(rows);
    grid_->UpdateRows();
    ShowContact();
    UpdateStatusBar();
    return isDeleted;
  }
  if (answer.closed) return false;
  showsMarked_ = false;
  ShowRows();
  grid_->SetSelectedRow(grid_->getRowIndex(rows.front()));
  grid_->SetSelectedCol(*grid_->getColByField(EmailColumn));
  grid_->setFocus();
  grid_->Edit();
  return false;
}

bool TMainCRM::MayClose() {
  grid_->EndEdit(true);
  if (grid_->IsRefused() || !panel_->Save() || !MayLeave()) return false;
  SavePreferences();
  return true;
}

void TMainCRM::done(int result) {
  if (MayClose()) TTradForm::done(result);
}

void TMainCRM::closeEvent(QCloseEvent *event) {
  event->ignore(); // done decides
  PostOnce(this, "close", [this] { done(Modal::Cancel); });
}

void ShowCRMModule(TWorkspace &workspace) {
  TMainCRM window(workspace);
  if (window.Open()) window.ShowModal();
}

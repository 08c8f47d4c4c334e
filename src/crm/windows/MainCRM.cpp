#include "crm/windows/MainCRM.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "crm/ContactImport.h"
#include "crm/GreetingCodes.h"
#include "crm/LaterHits.h"
#include "crm/windows/CampaignDialogs.h"
#include "crm/windows/ContactCommands.h"
#include "crm/windows/ContactPanel.h"
#include "crm/windows/ContactsGrid.h"
#include "crm/windows/GroupTree.h"
#include "crm/windows/ViewFilter.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include "ui/DrawHintZone.h"
#include "ui/EmptyCard.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "ui/grids/SeekBar.h"
#include "ui/grids/SortMenu.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QSplitter>
#include <QStackedWidget>
#include <QTimer>
#include <QVBoxLayout>

namespace {

constexpr const char *Section = "CRM";
constexpr int PanelDelay = 50; // milliseconds: quick moves through the grid fill the panel once
constexpr int EmailColumn = static_cast<int>(ContactField::Email);

QString Text(const std::string &text) { return QString::fromStdString(text); }

} // namespace

TMainCRM::TMainCRM(TWorkspace &workspace, TContactHistory &history)
    : TTradForm("MainCRM"), workspace_(workspace), history_(history), crm_(workspace.Ask), selected_(new QTimer(this)) {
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
  const auto openStore = [&] {
    if (!crm_.Succeeds([&] { ForcePath(folder); }) || !crm_.OpenDatabase(folder + TCRM::FileName)) return false;
    LaunchOneShotUpdateGreeting(crm_, workspace_.Folders.ApplicationData());
    if (!groups_.CreateGroupTree()) return false;
    BringLaterHits(); // nobody takes that back
    return crm_.KeepHistory(history_);
  };
  if (!openStore()) {
    workspace_.Ask.Tell(Loc("qsCRMOpenBaseError") + "\n" + folder + TCRM::FileName + "\n\n" + crm_.LastError(),
                        Picture::Error);
    return false;
  }
  MakeWindow();
  try {
    Reload(true);
    contacts_.TidyAddresses();
    ShowRows();
  } catch (const EAbort &) {
    return false;
  }
  LoadPreferences();
  Update();
  grid_->setFocus();
  return true;
}

void TMainCRM::BringLaterHits() {
  const TSession &session = workspace_;
  std::vector<std::string> folders;
  WaitIfSlow(workspace_.Ask, [&] {
    folders = FoldersWithLaterHits(
        crm_,
        [&](const std::string &id) {
          return AddEndSlash(session.Folders.Campaigns + session.CampaignIds.GetCampaignNameFromCampaignID(id));
        },
        session.Folders.Blacklists);
  });
  if (folders.empty()) return;
  workspace_.Ask.RunWithProgress(Loc("qsCRMReadingHits"), true, [&](TProgress &progress) {
    for (size_t i = 0; i < folders.size() && progress.Step(static_cast<int64_t>(i), std::ssize(folders)); ++i)
      crm_.Succeeds([&] {
        TCampaignDocument campaign;
        campaign.Load(folders[i]); // also the open one: what isn't saved may belong to another message
        ImportHits(crm_, campaign, UnsubscribeJudgeOf(campaign, session.Folders.Blacklists),
                   MovedPeople(session.Folders.Blacklists));
      });
  });
}

// The window

void TMainCRM::AddWindowCommands() {
  commands_->Add("AcShowDetail", "user-rectangle", [this] { showsPanel_ = !showsPanel_; })->setCheckable(true);
  commands_->Add("AcShowSeekBar", "magnifying-glass", [this] { seekBar_->Open(); })->setShortcut(QKeySequence::Find);
  commands_->Add("AcShowFilter", "funnel", [this] { ShowFilters(); });
  commands_->Add("AcExportMenu", "export", [this] {
    if (MayLeave()) commands_->Export();
  });
}

/// Each column is shown and hidden by itself, or with those of its kind.
QMenu *TMainCRM::MakeColumnMenu() {
  QMenu *menu = commands_->Menu("TBXColonnes", "columns", {});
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
  AddWindowCommands();
  QMenu *contact =
      commands_->Menu("BContact", "user",
                      {"AcUndo", "AcRedo", nullptr, "AcInsert", "AcDuplicateContact", "AcRemoveSelected",
                       "AcChangeGroupSelectedContact", nullptr, "AcFirst", "AcPrevious", "AcNext", "AcLast"});
  QMenu *marks =
      commands_->Menu("BMarquer", "check-square",
                      {"AcMarkAll", "AcMarkNone", "AcMarkSelection", "AcInvertMarks", nullptr, "AcRemoveMarked",
                       "AcChangeGroupMarkedContact", nullptr, "AcShowMarkedContact", "AcShowAllContact"});
  QMenu *greetings =
      commands_->Menu("TBXSubmenuCivilite", "handshake", {"AcGreetingSelected", "AcGreetingMarked", "AcGreetingAll"});
  const auto row = new TToolRow;
  row->Add("BtnImport", commands_->ImportMenu());
  row->Add("BtnContact", contact);
  row->Add(commands_->Action("AcShowFilter"));
  row->Add("BtnMarquer", marks);
  row->Add(commands_->Action("AcExportMenu"));
  row->AddStretch();
  row->Add("BtnColonnes", MakeColumnMenu());
  row->Add("BtnCivilite", greetings);
  row->Add(commands_->Action("AcShowSeekBar"));
  row->Add(commands_->Action("AcShowDetail"));
  const auto popup =
      commands_->Menu("ContactPopup", "user",
                      {"AcUndo", "AcRedo", nullptr, "AcCopy", "AcPaste", nullptr, "AcInsert", "AcDuplicateContact",
                       "AcRemoveSelected", nullptr, "AcMarkSelection", "AcRemoveMarked", "AcInvertMarks"});
  popup->addMenu(sortMenu_);
  grid_->SetPopup(*popup);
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
    const TCol *col = grid_->GetSelectMode() == SelectMode::Cell ? grid_->GetSelectedCol() : nullptr;
    // A contact without address can't stay: there the key means the person.
    if (col && grid_->FieldOf(*col) != ContactField::Email) commands_->EmptyCell();
    else commands_->Action("AcRemoveSelected")->trigger();
    return true;
  };
}

/// The grid, or while nobody is in it what brings people in.
QWidget *TMainCRM::MakeTable() {
  table_ = new QStackedWidget;
  table_->setMinimumHeight(150);
  ShowWhileEmpty(*grid_, "qsCRMNobodyMarked", commands_->Action("AcShowAllContact"));
  table_->addWidget(grid_);
  const auto card = new TEmptyCard("users-three");
  for (const auto &[name, icon, command] : {std::tuple("BtnEmptyCampaigns", "paper-plane-tilt", "AcSrcCampaign"),
                                            {"BtnEmptyFile", "file-csv", "AcSrcText"},
                                            {"BtnEmptyInsert", "user-plus", "AcInsert"}})
    connect(card->AddButton(name, icon), &QPushButton::clicked, commands_->Action(command), &QAction::trigger);
  table_->addWidget(card);
  return table_;
}

void TMainCRM::MakeWindow() {
  setWindowFlag(Qt::WindowMaximizeButtonHint);
  MakeGrid();
  panel_ = new TContactPanel(crm_, groups_, contacts_, workspace_.Options.CRMShowAllCampaigns);
  connect(&panel_->Groups(), &TGroupTree::GroupsChanged, this, [this] {
    GroupsChanged();
    CommandDone();
  });
  connect(panel_, &TContactPanel::Stored, this, &TMainCRM::Update);
  connect(panel_, &TContactPanel::FieldEntered, this, [this](ContactField field) {
    if (selected_->isActive()) ShowContact(); // what is typed now is for the chosen one
    if (const TCol *col = grid_->getColByField(static_cast<int>(field)); col && col->GetVisible())
      grid_->SetSelectedColInPlace(*col);
  });
  const auto showOthers = [this](int64_t contact) {
    PostOnce(this, "gone", [this, contact] {
      ShowRows();
      grid_->SetSelectedRow(grid_->getRowIndex(contacts_.RowOf(contact)));
      ShowContact();
    });
  };
  connect(grid_, &TContactsGrid::RowsGone, this, showOthers);
  connect(panel_, &TContactPanel::RowsGone, this, showOthers);
  connect(panel_, &TContactPanel::DetailsWanted, this, [this](int64_t campaign) {
    PostCommand(this, "command", [this, campaign] { TCampaignDetail(crm_, campaign).ShowModal(); });
  });
  commands_ = new TContactCommands(*this, workspace_, crm_, groups_, contacts_, *grid_, *panel_);
  connect(commands_, &TContactCommands::Done, this, &TMainCRM::CommandDone);
  connect(commands_, &TContactCommands::RowsChanged, this, &TMainCRM::ShowRows);
  connect(commands_, &TContactCommands::ContactChanged, this, &TMainCRM::ShowContact);
  connect(commands_, &TContactCommands::GroupsChanged, this, &TMainCRM::GroupsChanged);
  const auto hint = Named<TDrawHintZone>("HzCRM", this);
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
  FillColumn(*this, {tools, hint, seekBar_, splitter_})->addLayout(status);
  connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this, [] { ShowHelp("FMainCRM"); });
  TradControls();
  setMinimumSize(850, 570);
  resize(1100, 720);
}

void TMainCRM::LoadPreferences() {
  isLoaded_ = crm_.Succeeds([&] {
    const TIni options = TOptionsFile(workspace_.Folders.ApplicationData()).Read();
    filters_.Items = ReadFilters(options);
    showsPanel_ = options.ReadBool(Section, "EditionPanelVisible", true);
    const int height = static_cast<int>(options.ReadInteger(Section, "EditionPanelHeight", 220));
    splitter_->setSizes({std::max(this->height() - height, 150), height});
    seekBar_->setVisible(options.ReadBool(Section, "SeekBarVisible"));
    const std::string columns = options.ReadString(Section, "DVContactColumnVisible");
    if (columns.empty()) return;
    const std::vector<std::string> flags = StringToList(columns, '-');
    for (size_t i = 1; i < ContactFieldCount; ++i)
      grid_->getColByField(static_cast<int>(i))->SetVisible(i >= flags.size() || flags[i] == "1");
  });
  if (!isLoaded_) crm_.TellError("qsCRMLoadParametersIniError");
}

/// What couldn't be read is never written over.
void TMainCRM::SavePreferences() {
  if (!isLoaded_) return;
  std::string columns;
  for (int i = 0; i < ContactFieldCount; ++i)
    columns += std::string(i ? "-" : "") + (grid_->getColByField(i)->GetVisible() ? "1" : "0");
  const bool isSaved = crm_.Succeeds([&] {
    TOptionsFile(workspace_.Folders.ApplicationData()).Change([&](TIni &options) {
      options.WriteBool(Section, "EditionPanelVisible", showsPanel_);
      if (panel_->isVisibleTo(this)) options.WriteInteger(Section, "EditionPanelHeight", panel_->height());
      options.WriteBool(Section, "SeekBarVisible", seekBar_->isVisibleTo(this));
      options.WriteString(Section, "DVContactColumnVisible", columns);
      WriteFilters(options, filters_.Items);
    });
  });
  if (!isSaved) crm_.TellError("qsCRMSaveParametersIniError");
}

// What is shown

/// Several chosen rows stay together: sorting would bring others between them.
void TMainCRM::Reload(bool isFirst) {
  if (!(isFirst ? contacts_.LoadOrStop() : contacts_.Load())) return crm_.TellError("qsCRMMsgErrorLoadContact");
  if (!grid_->GetSortList().empty() && grid_->GetFirstRow() == grid_->GetLastRow())
    grid_->DoMultiColSort(std::vector(grid_->GetSortList()));
  ShowRows();
  if (grid_->GetSelectedRow() < 0) grid_->SetSelectedRow(0);
  ShowContact();
}

void TMainCRM::ShowRows() {
  TDataList &table = contacts_.Table;
  table.BeginUpdate();
  for (const TRow row : table.Rows())
    row.SetFlag(RowFlag::Shown, !commands_->ShowsMarked || row.GetFlag(RowFlag::Marked));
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
  Reload();
  panel_->Refresh();
  if (filterWindow_) filterWindow_->Refresh();
}

void TMainCRM::UpdateStatusBar() {
  table_->setCurrentIndex(contacts_.Table.GetCount() ? 0 : 1);
  const int count = contacts_.Table.GetCount();
  count_->setText(Text(NumberText(count) + " " + Loc(count == 1 ? "qsCRMStatusBarOne" : "qsCRMStatusBar1")));
  marked_->setText(Text(LocFormat("qsMarkedCount", NumberText(contacts_.Table.GetFlagCount(RowFlag::Marked)))));
  Update();
}

void TMainCRM::Update() {
  commands_->Update();
  panel_->setVisible(showsPanel_ && contacts_.Table.GetCount()); // nobody's leaves the room to what brings people in
  commands_->Action("AcShowDetail")->setChecked(showsPanel_);
  sortMenu_->Update();
}

void TMainCRM::CommandDone() {
  Update();
  if (history_.HasJustEnded()) workspace_.Ask.Tell(Loc("qsCRMHistoryEnded"));
}

void TMainCRM::ShowFilters() {
  if (!filterWindow_) {
    filterWindow_ = new TViewFilter(crm_, groups_, filters_, this);
    filterWindow_->setAttribute(Qt::WA_DeleteOnClose);
    connect(filterWindow_, &TViewFilter::ApplyWanted, this, [this] {
      PostCommand(this, "command", [this] {
        if (!panel_->Save()) return;
        if (!filters_.MarkFilteredContactIntoDataView(contacts_.Table)) crm_.TellError("qsCRMMsgErrorFilterContact");
        ShowRows();
        grid_->GoToFirstMarked();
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

// Leaving

bool TMainCRM::MayLeave() {
  const std::vector<TRow> rows = contacts_.WithoutEmail();
  if (rows.empty()) return true;
  const TAct act = AskAct(workspace_.Ask, {.text = LocFormat("qsEmptyRowsDetectedCRM", static_cast<int>(rows.size())),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .acts = {"qsCRMCompleteThem", "qsdestroy"},
                                           .destroys = true});
  if (!act) return false;
  if (act == "qsdestroy") {
    panel_->Show({});
    const bool isDeleted = contacts_.Delete(rows);
    grid_->UpdateRows();
    ShowContact();
    UpdateStatusBar();
    return isDeleted;
  }
  commands_->ShowsMarked = false;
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

void ShowCRMModule(TWorkspace &workspace, TContactHistory &history) {
  TMainCRM window(workspace, history);
  if (window.Open()) window.ShowModal();
}

#include "recipients/windows/RecipientsPage.h"
#include "base/Paths.h"
#include "exchange/sheets/ListSources.h"
#include "exchange/sheets/windows/DestSrcForm.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/windows/SQLConfigForm.h"
#include "recipients/Recipients.h"
#include "recipients/windows/EmptyList.h"
#include "recipients/windows/FormDock.h"
#include "recipients/windows/ImportFileName.h"
#include "recipients/windows/PersonForm.h"
#include "recipients/windows/RecipientCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/DrawHintZone.h"
#include "ui/DrawTab.h"
#include "ui/DroppedFiles.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostCommand.h"
#include "ui/ToolRow.h"
#include "ui/grids/SortMenu.h"
#include "workspace/BlockedPeople.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QDragEnterEvent>
#include <QMenu>
#include <QMimeData>
#include <QStackedWidget>
#include <QTabBar>
#include <QToolButton>
#include <QVBoxLayout>

TRecipientsPage::TRecipientsPage(TWorkspace &workspace)
    : TMainPage("RecipientsPage", workspace), view_(new TRecipientsView(workspace, false)),
      commands_(new TRecipientCommands(*this, workspace, *view_)), empty_(new TEmptyList), stack_(new QStackedWidget),
      dock_(new TFormDock(workspace, *stack_, *new TPersonForm(workspace, *view_, false), "FormPlace")),
      source_(new TImportFileName) {
  workspace.Recipients.Dialogs = &dialogs_;
  MakeMenus();
  hint_ = new TDrawHintZone(this); // shows itself: without a parent as a window
  hint_->setObjectName("hzDest");
  const auto list = new QWidget;
  const auto column = new QVBoxLayout(list);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(MakeToolBar());
  column->addWidget(hint_);
  column->addWidget(view_, 1);
  column->addWidget(source_);
  stack_->addWidget(empty_);
  stack_->addWidget(list);
  AddTab(dock_, "tsDestinataires");
  Tabs().tabBar()->setVisible(Tabs().count() > 1);
  TradControls();
  setAcceptDrops(true);

  connect(empty_, &TEmptyList::ImportWanted, this,
          [this] { PostCommand(this, "import", [this] { DestImportAddOrReplace(RecipientSource::Text); }); });
  connect(empty_, &TEmptyList::SourceWanted, this, &TRecipientsPage::DestSrcButClick);
  connect(empty_, &TEmptyList::PasteWanted, this,
          [this] { PostCommand(this, "import", [this] { commands_->DVDoPaste(); }); });
  connect(empty_, &TEmptyList::InsertWanted, this, [this] { commands_->InsertRecipient(); });
  connect(commands_, &TRecipientCommands::Edited, this, &TRecipientsPage::ListChanged);
  connect(&dock_->Form(), &TPersonForm::Edited, this, &TRecipientsPage::ListChanged);
  connect(view_, &TRecipientsView::MarksChanged, this, &TRecipientsPage::ShowCounts);
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, &TRecipientsPage::ListChanged);
  connect(&workspace.Recipients, &TRecipients::MarkedWanted, this,
          [this] { view_->IndexationBtnClick(Indexation::Marks); });
  changed_.setSingleShot(true);
  connect(&changed_, &QTimer::timeout, this, &TRecipientsPage::ListChanged);
  workspace.Recipients.List().AddListener(*this);
  ListChanged();
}

TRecipientsPage::~TRecipientsPage() { Workspace().Recipients.List().RemoveListener(*this); }

// Menus and tool bar

QMenu *TRecipientsPage::MakeSourceMenu() {
  const auto menu = new QMenu(this);
  menu->setObjectName("TBXSource");
  menu->setIcon(Icon("download-simple"));
  for (const auto &[name, icon, source] : {std::tuple("TBXSrcText", "file-csv", RecipientSource::Text),
                                           {"TBXSrcDb", "database", RecipientSource::Database},
                                           {"TBXSrcSQL", "file-sql", RecipientSource::Sql},
                                           {"TBXSrcArchive", "archive", RecipientSource::Archive},
                                           {"TBXSrcMailingLists", "cloud-arrow-down", RecipientSource::MailingLists},
                                           {"TBXSrcWab", "address-book", RecipientSource::AddressBook},
                                           {"TBXSrcWindowsMail", "address-book-tabs", RecipientSource::WindowsContacts},
                                           {"TBXSrcOutlook", "envelope-simple", RecipientSource::Outlook},
                                           {"TBXSrcQuillamet", "broom", RecipientSource::Quillamet},
                                           {"TBXModuleCRM", "address-book", RecipientSource::Crm}}) {
    const auto action = menu->addAction(Icon(icon), "");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, source = source] {
      PostCommand(this, "import", [this, source] { DestImportAddOrReplace(source); });
    });
    const auto update = [this, action, source = source] {
      const Offer offer = OfferOf(source);
      // The contacts can also begin a campaign.
      action->setEnabled(offer == Offer::Open && (Workspace().Campaign.IsOpen() || source == RecipientSource::Crm));
      const bool isOfOtherProgram = source == RecipientSource::AddressBook ||
                                    source == RecipientSource::WindowsContacts || source == RecipientSource::Outlook ||
                                    source == RecipientSource::Quillamet;
      action->setVisible(offer == Offer::Open || !isOfOtherProgram);
    };
    connect(menu, &QMenu::aboutToShow, action, update);
    connect(&Workspace().Campaign, &TCampaign::Opened, action, update);
    update();
  }
  AddSqlActions(*menu);
  return menu;
}

/// What can be done with a list that is fetched again from its database.
void TRecipientsPage::AddSqlActions(QMenu &menu) {
  QAction *separator = menu.addSeparator();
  const auto add = [&](const char *name, const char *icon, std::function<void()> run) {
    QAction *action = menu.addAction(Icon(icon), "");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, run = std::move(run)] { PostCommand(this, "import", run); });
    return action;
  };
  QAction *now = add("aSQLUpdateNow", "arrow-clockwise", [this] {
    const TFlagged importing(Workspace().Flags, AppFlag::Importing);
    if (Workspace().SqlImports.UpdateRecipients()) Workspace().Recipients.OfferToClean();
    ListChanged();
  });
  QAction *edit =
      add("aSQLEditUpdate", "pencil-simple", [this] { EditRecipientsUpdate(Workspace(), Workspace().SqlImports); });
  QAction *stop = add("aSQLUpdateDelete", "x-circle", [this] { Workspace().SqlImports.StopUpdating(); });
  const auto update = [this, separator, now, edit, stop] {
    const bool isPresent = !Workspace().Campaign.Preferences.AutoUpdate.empty();
    for (QAction *action : {separator, now, edit, stop}) action->setVisible(isPresent);
    for (QAction *action : {now, edit}) action->setEnabled(Workspace().SqlImports.CanUpdateNow());
  };
  connect(&menu, &QMenu::aboutToShow, stop, update);
  update();
}

Offer TRecipientsPage::OfferOf(RecipientSource source) const {
  if (source == RecipientSource::Crm) return ShowCRMModule ? Offer::Open : Offer::Hidden;
  return Workspace().Sources.OfferOf(source);
}

void TRecipientsPage::DestSrcButClick() {
  PostCommand(this, "import", [this] {
    TDestSrcForm form([this](RecipientSource source) { return OfferOf(source); });
    if (const std::optional<RecipientSource> source = form.Run()) DestImportAddOrReplace(*source);
  });
}

void TRecipientsPage::MakeMenus() {
  TRecipientCommands &commands = *commands_;
  sourceMenu_ = MakeSourceMenu();
  markMenu_ = commands.Menu("TBXMarquer", "check-square",
                            {"DedupBtn", "TBXMarkInvalids", "TBXMarkFiltered", "TBXMarkBounces", "TBXMarkAbuses",
                             "TBXMarkAllRules", nullptr, "TBXMarkAll", "TBXMarkNone", "Marquerlaslection1",
                             "Inverserlemarquage1", nullptr, "Supprimerleslignesmarques1", "TBXCreateFromMark", nullptr,
                             "aCorrectEmails", "aCheckEncoding"});
  QMenu *sortMenu = commands.SortMenu();
  QMenu *greetingMenu =
      commands.Menu("AcGreetingMenu", "handshake", {"AcGreetingAll", "AcGreetingMarked", "AcGreetingSelected"});
  columnMenu_ =
      commands.Menu("TBXBtnColonne", "columns", {"Insrerunecolonne1", "TBXColPropBtn", "Supprimerlacolonne1", nullptr});
  columnMenu_->addMenu(sortMenu);
  columnMenu_->addMenu(greetingMenu);
  indexMenu_ = commands.Menu("TBXIndexation", "tree-view",
                             {"TBXNoneIdx", nullptr, "TBXDomainIdx", "TBXPolitenessIdx", "TBXIndexOnMark"});

  mainMenu_ = commands.Menu("TBXDestinataires", "", {});
  mainMenu_->addMenu(sourceMenu_);
  for (const char *name : {"Insrerundestinataire1", "Dupliquerledestinataire1", "Supprimerlaslection1"})
    mainMenu_->addAction(commands.Action(name));
  mainMenu_->addAction(commands.Action("aAddEmailTest"));
  mainMenu_->addMenu(commands.Menu("TBXGoTo", "arrows-down-up",
                                   {"aFirstRecipient", "aPreviousRecipient", "aNextRecipient", "aLastRecipient"}));
  mainMenu_->addSeparator();
  for (QMenu *menu : {markMenu_, columnMenu_, indexMenu_, dock_->Menu()}) mainMenu_->addMenu(menu);
  mainMenu_->addSeparator();
  mainMenu_->addAction(commands.Action("TBXShowSeek1"));
  mainMenu_->addAction(commands.Action("DestFileEditBut"));

  dock_->Form().AddPersonActions({commands.Action("Insrerundestinataire1"), commands.Action("Dupliquerledestinataire1"),
                                  commands.Action("Supprimerlaslection1"), commands.Action("Marquerlaslection1")});

  QMenu *popup = commands.Menu("TBXDVDestPopup", "",
                               {"TBXUndo", nullptr, "TBXCut", "TBXCopy", "TBXPaste", nullptr, "Insrerundestinataire1",
                                "Dupliquerledestinataire1", "Supprimerlaslection1", "aAddEmailTest", nullptr,
                                "Marquerlaslection1", "Inverserlemarquage1", "Supprimerleslignesmarques1", nullptr,
                                "Insrerunecolonne1", "TBXColPropBtn", "Supprimerlacolonne1"});
  popup->addMenu(sortMenu);
  view_->Grid().SetPopup(*popup);
}

QToolButton *TRecipientsPage::MenuButton(const char *name, QMenu *menu) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setMenu(menu);
  button->setPopupMode(QToolButton::InstantPopup);
  button->setIcon(menu->icon());
  return button;
}

QWidget *TRecipientsPage::MakeToolBar() {
  const auto row = new TToolRow;
  const auto command = [this](const char *name, const char *action, const QIcon &icon) {
    const auto button = new QToolButton;
    button->setObjectName(name);
    QAction *run = commands_->Action(action);
    button->setIcon(icon);
    button->setEnabled(run->isEnabled());
    connect(button, &QToolButton::clicked, run, &QAction::trigger);
    connect(run, &QAction::changed, button, [button, run] { button->setEnabled(run->isEnabled()); });
    return button;
  };
  QToolButton *source = MenuButton("BtnSource", sourceMenu_);
  source->setPopupMode(QToolButton::MenuButtonPopup);
  connect(source, &QToolButton::clicked, this, &TRecipientsPage::DestSrcButClick);
  row->Add(source);
  row->Add(command("BtnInsert", "Insrerundestinataire1", Icon("plus")));
  row->Add(command("BtnDelete", "Supprimerlaslection1", Icon("trash")));
  row->AddSpace();
  row->Add(MenuButton("BtnMark", markMenu_));
  row->Add(MenuButton("BtnColumn", columnMenu_));
  row->Add(MenuButton("BtnIndex", indexMenu_));
  row->Add(MenuButton("BtnForm", dock_->Menu()));
  row->AddStretch();
  row->Add(command("BtnSeek", "TBXShowSeek1", Icon("magnifying-glass")));
  return row;
}

void TRecipientsPage::KeepState() { dock_->KeepState(); }

std::vector<QMenu *> TRecipientsPage::Menus() { return {mainMenu_}; }

std::vector<QAction *> TRecipientsPage::EditActions() {
  commands_->Update();
  std::vector<QAction *> actions;
  for (const char *name : {"TBXUndo", "TBXRedo", "", "TBXCut", "TBXCopy", "TBXPaste", "TBXDelete", "TBXSelectAll", "",
                           "Insrerunecolonne1", "Supprimerlacolonne1", "TBXColPropBtn", "", "TBXShowSeek1"})
    actions.push_back(*name ? commands_->Action(name) : nullptr);
  return actions;
}

// What is shown

void TRecipientsPage::Entered() {
  commands_->Update();
  ShowCounts();
}

void TRecipientsPage::ListChanged() {
  const bool isEmpty = !Workspace().Recipients.List().GetCount();
  stack_->setCurrentIndex(isEmpty ? 0 : 1);
  const TCampaignPreferences &preferences = Workspace().Campaign.Preferences;
  source_->SetLastImportedDestFileName(isEmpty ? "" : preferences.LastImportFile, preferences.AutoUpdate);
  empty_->setEnabled(Workspace().Campaign.IsOpen());
  if (isEmpty && view_->IndexedBy() != Indexation::None) view_->HideKeyView();
  commands_->Update();
  ShowHint();
  ShowCounts();
}

/// With a column that this list has.
void TRecipientsPage::ShowHint() {
  const TDataList &list = Workspace().Recipients.List();
  std::string example = "Email";
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (const TFieldDef &column = list.Fields()[field]; !column.IsOwn()) {
      example = column.GetCaption();
      if (column.Content != ContentKind::Email) break;
    }
  hint_->SetCaption(QString::fromStdString(LocFormat("qsRecipientsHint", StringToHtml(example))));
}

void TRecipientsPage::ShowCounts() {
  const TDataList &list = Workspace().Recipients.List();
  std::string status;
  if (list.GetCount())
    status = LocFormat("qsRecipientsCount", NumberText(list.GetCount())) + "   \u00B7   " +
             LocFormat("qsMarkedCount", NumberText(Workspace().Recipients.View.MarkedCount()));
  emit StatusChanged(QString::fromStdString(status));
}

// Filling the list

void TRecipientsPage::DestImportAddOrReplace(RecipientSource source, const std::string &path) {
  TWorkspace &workspace = Workspace();
  if (OfferOf(source) != Offer::Open) return;
  if (source == RecipientSource::Crm) return ShowCRMModule();
  if (!workspace.Campaign.IsOpen()) return;
  emit PageWanted("nbpDestinataires", "tsDestinataires");
  TRecipients &recipients = workspace.Recipients;
  // Whoever chooses a list may find none. A database is asked only for the columns that are wanted.
  const bool asksLater = source != RecipientSource::Sql;
  TRecipients::ImportMode mode = asksLater ? TRecipients::ImportMode::Replace : recipients.AddorReplaceDests();
  if (mode == TRecipients::ImportMode::Cancel) return;
  const TFlagged importing(workspace.Flags, AppFlag::Importing);
  std::optional<TImportedList> list =
      workspace.Sources.Read(source, {.File = path,
                                      .Start = workspace.Campaign.Preferences.LastImportFile,
                                      .Replaces = mode == TRecipients::ImportMode::Replace});
  if (!list) return;
  if (asksLater) mode = recipients.AddorReplaceDests(list->List.GetCount());
  if (mode == TRecipients::ImportMode::Cancel) return;
  const std::string saidNo = list->SaidNo, from = list->Source;
  if ((mode == TRecipients::ImportMode::Replace ? recipients.ReplaceWith(std::move(*list))
                                                : recipients.Complete(std::move(*list))) > 0) {
    TakeBlocked(workspace, saidNo, from); // the cleaning marks them
    recipients.OfferToClean();
    TCampaign &campaign = workspace.Campaign;
    const bool areSeen = !campaign.Seen.AreTouched(campaign.Folder);
    campaign.ForceSaveNbDestsIni();                               // the list of campaigns tells the number
    if (areSeen) campaign.Seen = TSeenFiles::In(campaign.Folder); // nobody else has written there
  }
  ListChanged();
}

void TRecipientsPage::dragEnterEvent(QDragEnterEvent *event) {
  if (FilesOf(*event->mimeData()).empty() || !Workspace().Campaign.IsOpen()) return;
  event->setDropAction(Qt::CopyAction);
  event->accept();
  empty_->SetDropping(true);
}

void TRecipientsPage::dragLeaveEvent(QDragLeaveEvent *) { empty_->SetDropping(false); }

void TRecipientsPage::dropEvent(QDropEvent *event) {
  empty_->SetDropping(false);
  const std::vector<std::string> files = FilesOf(*event->mimeData());
  if (files.empty()) return; // the program that they come from has ended meanwhile
  event->acceptProposedAction();
  PostCommand(this, "import", [this, files] {
    if (files.size() > 1) Workspace().Ask.Tell(LocFormat("qsOnlyFirstFile", FileNameOf(files[0])));
    DestImportAddOrReplace(RecipientSource::Text, files[0]);
  });
}

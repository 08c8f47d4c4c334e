/*
 * Builds the main window from a side bar, a stack of pages, menus and a status line, and runs it
 * from the first start step to the last save. The start is a list of steps, each run in its own
 * turn of the event loop; until one of them sets the flag Started, the menus and the pages are
 * grey and closing asks nothing. A change of page, whether by name, by click or at the start, ends
 * in ShowPage(int), which may refuse it. The flags of the workspace are the shared state: their
 * Changed signal leads to FlagsChanged, and ShowPage, TakeHandOver and MayClose read them before
 * they act. Parameters from another start of the program wait in a queue until no dialog or job is
 * in the way.
 */
#include "app/MainForm.h"
#include "app/AtRest.h"
#include "app/CampaignButton.h"
#include "app/CampaignMenu.h"
#include "app/HelpMenu.h"
#include "app/HiddenCommands.h"
#include "app/Pages.h"
#include "app/SideBar.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/windows/BounceCausesPage.h"
#include "editor/windows/HtmlOptionsPage.h"
#include "launch/windows/CampaignsOptionsPage.h"
#include "launch/windows/FormLaunchActions.h"
#include "launch/windows/StartOptionsPage.h"
#include "online/TrackingActions.h"
#include "recipients/GreetingColumn.h"
#include "sending/MailAccount.h"
#include "sending/SendSession.h"
#include "sending/windows/SendOptionsPage.h"
#include "shared/Ask.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "spelling/Spelling.h"
#include "spelling/windows/SpellOptionsPage.h"
#include "ui/DrawHintZone.h"
#include "ui/EditText.h"
#include "ui/HintZones.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/NetProgress.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "workspace/CampaignList.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/SentFromHere.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CheatsOptionsPage.h"
#include "workspace/windows/ConnectionOptionsPage.h"
#include "workspace/windows/FoldersOptionsPage.h"
#include "workspace/windows/GeneralOptionsPage.h"
#include "workspace/windows/Help.h"
#include "workspace/windows/MessageSizeLabel.h"
#include <QAbstractItemView>
#include <QAbstractScrollArea>
#include <QApplication>
#include <QCloseEvent>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenuBar>
#include <QPointer>
#include <QScreen>
#include <QStackedWidget>
#include <QTimer>
#include <QWindow>

namespace {

/// Pages of the options dialog, by the numbers that their callers know.
enum OptionsNumber {
  // Other options pages bring a Number constant of their own. Both kinds meet in
  // LaunchOptionsAffichage, so a new value here must differ from those as well.
  GeneralOptions = 0,
  ConnectionOptions = 3,
  HtmlOptions = 4,
  FolderOptions = 5,
  SpellOptions = 6,
  BounceCauses = 8
};

constexpr QSize SmallestSize(1024, 738); // where the screen has the room
// Counted twice, by separate timers: from the last start step for the work options, and from the
// account answer for add-ons and usage.
constexpr int WorkOptionsPause = 30'000; // milliseconds: people come first
constexpr int HandOverPause = 500;       // milliseconds between two looks whether it can be done

} // namespace

// The order of the calls matters: MakeMenus asks the finished pages for their menus, and the texts
// are filled in when both exist.
TMainForm::TMainForm(TWorkspace &workspace)
    : workspace_(workspace), texts_(new TFormTexts(this, "MainForm")), campaignMenu_(new TCampaignMenu(workspace)),
      sideBar_(new TSideBar(new TCampaignButton(workspace, campaignMenu_))), pages_(new QStackedWidget),
      edit_(new QMenu), status_(new QLabel), statusIcon_(new QLabel),
      messageSize_(new TMessageSizeLabel(workspace.MessageBuilds)) {
  setObjectName("MainForm");
  pages_->setObjectName("nbMain");
  status_->setObjectName("sb");
  status_->setTextFormat(Qt::PlainText);
  status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // an address may be longer than the window
  status_->setForegroundRole(QPalette::PlaceholderText);
  status_->setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Near);
  const auto middle = new QWidget;
  const auto grid = new QGridLayout(middle);
  grid->setContentsMargins(0, 0, 0, 0);
  grid->setSpacing(0);
  // The side bar spans both rows, so the status line lies under the pages alone.
  grid->addWidget(sideBar_, 0, 0, 2, 1);
  grid->addWidget(pages_, 0, 1);
  grid->setRowStretch(0, 1);
  const auto statusBar = new QHBoxLayout;
  statusBar->setSpacing(0);
  statusBar->addWidget(messageSize_);
  statusBar->addWidget(statusIcon_);
  statusBar->addWidget(status_, 1);
  grid->addLayout(statusBar, 1, 1);
  setCentralWidget(middle);

  MakePages();
  MakeMenus();
  new THiddenCommands(workspace, *this, *sideBar_);
  texts_->Fill();
  // What the code puts together itself has to be made anew here. NbMainPageChanged also empties
  // the status line, lets the page enter again and renames its tables in the new language.
  texts_->OnLanguageChange = [this] {
    UpdateAppCaption();
    RenewGreetingChoices();
    NbMainPageChanged();
    workspace_.Watch.ShowNotice();
    workspace_.MessageBuilds.BuildMessage(true); // its size is a text too
  };
  UpdateAppCaption();
  connect(&workspace.Campaign, &TCampaign::Opened, this, &TMainForm::UpdateAppCaption);
  // Where the keyboard is gets looked up when the posted call runs, not when the signal comes. It
  // is moved if it is still in the side bar; elsewhere it stays.
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] { // who has chosen it by keyboard goes on there
    PostOnce(this, "go on", [this] {
      if (focusWidget() && sideBar_->isAncestorOf(focusWidget())) FocusPage();
    });
  });
  connect(&workspace.Watch, &TCampaignWatch::NoticeChanged, sideBar_, &TSideBar::ShowNotice);
  connect(&workspace.Flags, &TAppFlags::Changed, this, &TMainForm::FlagsChanged);
  connect(&workspace.Sending, &TSendSession::Begins, this, [this] { ShowPage("nbpEnvoi"); });
  connect(campaignMenu_, &TCampaignMenu::Begun, this, [this] {
    ShowPage("nbpMessage", "tsHeader");
    ShowFirstPage();
  });
  // The number is kept in wantedPage_ and not in the posted call, so a later click replaces it.
  // The call holds the keys: when it is gone, the keyboard may go back. A click on the page
  // already shown takes no keys.
  connect(sideBar_, &TSideBar::PageWanted, this, [this](int page) {
    wantedPage_ = page;
    const std::shared_ptr<void> keys = page == pages_->currentIndex() ? nullptr : TakeKeysFromPage();
    PostCommand(this, "page", [this, keys] { ShowWantedPage(); });
  });
  // The function is handed out of this window and may be called when the watch is gone. The
  // QPointer is null then, and commands count as possible.
  SetCommandsPossible([watch = QPointer(&workspace.Watch)] { return !watch || watch->IsAnswering(); });
  // The signal tells of changes alone, so the first state, grey until Started, is set by hand.
  FlagsChanged();

  workspace.Program.WriteDefaultRegistry(workspace.Settings);

  // What a send tells the service at its end is nobody's concern. Before it begins, nothing else says why the window is grey.
  const auto isBeforeSend = [&sending = workspace.Sending] {
    return sending.Stage() == SendStage::Checking || sending.Stage() == SendStage::Registering;
  };
  // Three cases once the program has started: while a send is being checked or registered,
  // progress may show even with the option off; at the stage Ending it may not, even with the
  // option on; otherwise the option decides.
  SetNetProgressAllowed([&workspace, isBeforeSend] {
    return workspace.Flags.GetAppFlag(AppFlag::Started) &&
           (isBeforeSend() || (workspace.Options.NetProgress && workspace.Sending.Stage() != SendStage::Ending));
  });
  // Before a send the progress comes with a text and a way to abort the send. In other cases it
  // has neither.
  workspace.Tracking.OnWaiting = [&workspace, isBeforeSend](bool waiting) {
    if (!waiting) CloseNetProgress(false);
    else if (isBeforeSend()) ShowNetProgress(Loc("qsSendAsksService"), [&workspace] { workspace.Sending.Abort(); });
    else ShowNetProgress();
  };
  connect(&workspace.Sending, &TSendSession::StageChanged, this, [isBeforeSend] {
    if (!isBeforeSend()) CloseNetProgress(true); // other requests may go on for long
  });
}

// The place of an entry in ::Pages() is the index used everywhere: in the stack, in the side bar
// and in ActivePage. The button and the page of an entry must therefore be added in the same
// round.
void TMainForm::MakePages() {
  for (const auto &entry : ::Pages()) {
    sideBar_->AddPage(entry.button, entry.icon);
    const auto page = entry.make(workspace_);
    pages_->addWidget(page);
    connect(page, &TMainPage::TabChanged, this, &TMainForm::PageEntered);
    connect(page, &TMainPage::PageWanted, this,
            [this](const std::string &name, const std::string &tab) { ShowPage(name, tab); });
    // Put off, so that the dialog, whose Run returns its result when it is closed, doesn't run
    // inside the signal of the page.
    connect(page, &TMainPage::OptionsWanted, this,
            [this](int number) { PostOnce(this, "options", [this, number] { LaunchOptionsAffichage(number); }); });
    // A status from a page that isn't in front is dropped, not kept. Such a page has to send it
    // again when it is entered.
    const auto show = [this, page](const QString &status, const QString &icon) {
      if (page == Page()) ShowStatus(status, icon);
    };
    connect(page, &TMainPage::StatusChanged, this, [show](const QString &status) { show(status, ""); });
    connect(page, &TMainPage::MarkedStatusChanged, this, show);
  }
  // The search goes through the children of the window, so it has to follow the loop that puts the
  // pages into it.
  sideBar_->SetHasHintZones(findChild<TDrawHintZone *>());
}

void TMainForm::MakeMenus() {
  edit_->setObjectName("EditItem");
  const auto options = new QMenu;
  const auto help = new THelpMenu(workspace_, launchLog_);
  options->setObjectName("OLDTBXSubmenuItem8");
  // The list takes its type from the first tuple, and the cast makes that hold an int. With the
  // bare enum value, the Number of the campaigns page wouldn't convert.
  for (const auto &[name, icon, number] : {std::tuple("TBXItem66", "gear", int(GeneralOptions)),
                                           {"TBXItemFoldersOptions", "folders", FolderOptions},
                                           {"TBXItemUpdTrkCmpSel", "list-checks", TCampaignsOptionsPage::Number}}) {
    const auto action = options->addAction(Icon(icon), "");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, number = number] { LaunchOptionsAffichage(number); });
  }
  // Texts are found through the parents.
  const auto add = [this](QMenu *menu) {
    // The flags are passed on because setParent without them resets them, and the menu would
    // become a plain child widget instead of a popup.
    menu->setParent(menuBar(), menu->windowFlags());
    menuBar()->addMenu(menu);
  };
  add(campaignMenu_);
  add(edit_);
  edit_->menuAction()->setEnabled(false);
  // Filling it on opening isn't enough: FlagsChanged greys an empty edit menu, and a grey one
  // can't be opened. PageEntered therefore fills it too.
  connect(edit_, &QMenu::aboutToShow, this, &TMainForm::FillEditMenu);
  for (int i = 0; i < pages_->count(); ++i)
    for (const auto menu : static_cast<TMainPage *>(pages_->widget(i))->Menus()) menuBar()->addMenu(menu);
  add(options);
  add(help);
  // Quitting goes through closeEvent like the window's cross, with the same questions.
  connect(campaignMenu_->Quit(), &QAction::triggered, this, &QWidget::close);
  connect(help, &THelpMenu::HelpWanted, this, &TMainForm::ShowHelpOfPage);
}

/// Beside another screen, and on Wayland, nobody tells how much the desktop's panels take. A small screen may then have less
/// room than it seems.
QRect TMainForm::FreeRoom() const {
  // Room is taken off when the screen is low and claims to be free to its last pixel. At 768 high,
  // 768 is less than 738 + 120 even before the title bar is added, so 648 remain. If the desktop
  // reports a free area smaller than the screen, that is believed as it is.
  constexpr int Panels = 120;
  const QRect free = screen()->availableGeometry();
  const bool isSmall = free.height() < SmallestSize.height() + TWindowPlace::TitleBar + Panels;
  return isSmall && free == screen()->geometry() ? free.adjusted(0, 0, 0, -Panels) : free;
}

void TMainForm::YieldToScreen() {
  // Width and height are bounded one by one. With a free room of 1366 x 648 the width stays 1024,
  // while the height falls to 648 less the title bar. A larger minimum would push the window over
  // the edge of the screen.
  setMinimumSize(SmallestSize.boundedTo(FreeRoom().size() - QSize(TWindowPlace::TitleBar, TWindowPlace::TitleBar)));
}

// The minimum comes before resize, which can't go below it. The place is relative to the corner of
// the free area, just as WriteRegisters stores it, and State 2 is its mark for a maximized window.
void TMainForm::SetFormSize() {
  const QRect free = FreeRoom();
  const TWindowPlace place = workspace_.Program.SetFormSize(free.width(), free.height());
  YieldToScreen();
  resize(place.Width, place.Height);
  move(free.x() + place.Left, free.y() + place.Top);
  if (place.State == 2) setWindowState(Qt::WindowMaximized);
}

void TMainForm::Start(const std::vector<std::string> &parameters) {
  SetFormSize();
  show();
  // The window has no handle until show() has created it, so this connection can't be made in the
  // constructor.
  connect(windowHandle(), &QWindow::screenChanged, this, &TMainForm::YieldToScreen);
  startSteps_ = StartSteps(parameters);
  QTimer::singleShot(0, this, [this] { RunStartStep(0); });
}

// The order is part of the logic: service addresses come before the account request, the first
// page and the campaign before Started, and questions about unsaved work and planned sends after
// it.
std::vector<TStartStep> TMainForm::StartSteps(const std::vector<std::string> &parameters) {
  return {
      {"work folders",
       [this] {
         // Without work folders nothing else may run. The emptied list makes the next RunStartStep
         // return at once, and closeEvent accepts without questions and without writing settings,
         // because Started isn't set.
         if (workspace_.CheckWorkFolders()) return;
         startSteps_.clear();
         close();
       }},
      {"options", [this] { ExchangeLeftButtonsIfNecessary(); }},
      {"service addresses",
       [this] {
         TakeOwnService(workspace_.Folders.ApplicationData());
         workspace_.Cheats.InitCheats(workspace_.Folders.ApplicationData());
         workspace_.Cheats.ApplyCheatsHosts();
       }},
      {"account",
       [this] { // nobody waits for the answer: the service may be far away or gone
         // The answer may come between any two later steps. So AccountAnswered keeps it, and the
         // steps that need it look whether it is there.
         account_ =
             workspace_.Tracking.CheckRegister({.KindOfRequest = KindOfRequest::Account, .IsAwaited = false},
                                               [this](const TTrackingAnswer &answer) { AccountAnswered(answer); });
       }},
      {"data files", [this] { workspace_.CopyDataFiles(); }},
      {"history of versions", [this] { MemMajHisto(workspace_.Folders.ApplicationData()); }},
      {"mail account", [this] { GiveMailAccount(GetSmtpInfo(GetSysFolder(ShellFolder::Home)), workspace_.Program); }},
      {"sample campaign", [this] { workspace_.CopyExampleCampaign(); }},
      {"first page",
       [this] {
         // Started is still unset here, so ShowPage doesn't stop at a page that is already
         // current: the first page gets its Entered even if the stack shows it already.
         workspace_.Flags.SetAppFlag(AppFlag::LastStartStep, true);
         ShowFirstPage();
       }},
      {"daily jobs", [this, parameters] { LaunchOnStartActions(parameters); }},
      {"campaign", [this, parameters] { workspace_.Campaigns.OpenAtStart(parameters); }},
      {"ready",
       [this] {
         // This comes before FindFocus, since the pages are disabled until Started and FocusPage
         // passes over disabled widgets.
         workspace_.Flags.SetAppFlag(AppFlag::Started, true);
         FindFocus(); // else Qt gives it to the first button of the window
         // The function may be copied. Through the shared pointer the copies use one TAtRest and
         // its state.
         workspace_.Watch.Start([atRest = std::make_shared<TAtRest>()] { return (*atRest)(); });
         // The news needs both the answer and a finished start. Whichever comes second posts it:
         // this step, or AccountAnswered.
         if (accountAnswer_) PostOnce(this, "news", [this] { news_.Show(); });
       }},
      {"unsaved work", [this] { workspace_.Campaigns.Unsaved().OfferOfDeleted(); }},
      {"planned send", [this] { workspace_.Campaigns.RecallPlannedSends(); }},
      {"work options", [this] { QTimer::singleShot(WorkOptionsPause, this, [this] { workOptions_.Start(); }); }},
  };
}

// The next step is scheduled when this one has returned, so a step with a dialog holds up the
// rest. An index past the end finishes the chain, also when a step has emptied the list.
void TMainForm::RunStartStep(size_t index) {
  if (index >= startSteps_.size()) return;
  const TStartStep step = startSteps_[index]; // all may be dropped while it runs
  try {
    step.run();
  } catch (const std::exception &error) {
    Report(step.name, error);
  }
  QTimer::singleShot(0, this, [this, index] { RunStartStep(index + 1); });
}

void TMainForm::AccountAnswered(const TTrackingAnswer &answer) {
  accountAnswer_ = answer;
  // If the daily jobs don't exist yet, LaunchOnStartActions hands them the kept answer later.
  if (launching_) launching_->AccountAnswered(answer);
  if (workspace_.Flags.GetAppFlag(AppFlag::Started)) PostOnce(this, "news", [this] { news_.Show(); });
  QTimer::singleShot(WorkOptionsPause, this, [this] {
    addons_.DownloadAddons();
    usage_.UploadActionsIfNecessary();
  });
}

void TMainForm::LaunchOnStartActions(const std::vector<std::string> &parameters) {
  if (!HasLaunchActions) return;
  const bool downloadNow = AskToDownloadTracking(workspace_);
  launching_ = std::make_unique<TLaunchActions>(
      workspace_, launchLog_,
      TLaunchActions::TInfos{.Open = workspace_.Campaigns.AboutToOpen(parameters), .DownloadTrackingNow = downloadNow});
  if (!launching_->HasWork()) {
    try { // the record begins all the same, before strangers' campaigns come
      EnterPresentMessages(workspace_.Folders.Campaigns, workspace_.Folders.ApplicationData());
    } catch (const EFileError &) { // the next start tries it again
    }
    return;
  }
  if (accountAnswer_) launching_->AccountAnswered(*accountAnswer_);
  TFormLaunchActions(*launching_, launchLog_, workspace_.Options.CanUserCancel || workspace_.Cheats.Activated).Run();
}

void TMainForm::Report(const std::string &what, const std::exception &error) {
  DebugHandleException(error, workspace_.Folders.ApplicationData());
  ErrorMessage(LocFormat("qsStartStepError", what, error.what()));
}

// The cast holds because the stack is filled in MakePages alone, with pages of this type.
TMainPage *TMainForm::Page() const { return static_cast<TMainPage *>(pages_->currentWidget()); }

std::string TMainForm::ActivePage() const { return ::Pages()[size_t(pages_->currentIndex())].name; }

// True means that page and tab are both in view. If the page came but its tab didn't, the result
// is false although the page has changed. An unknown name gives false and changes nothing.
bool TMainForm::ShowPage(const std::string &page, const std::string &tab) {
  for (size_t i = 0; i < ::Pages().size(); ++i) {
    if (page != ::Pages()[i].name) continue;
    if (!ShowPage(int(i))) return false;
    if (!tab.empty()) Page()->ShowTab(tab);
    const QWidget *focus = focusWidget(); // a menu may have been opened from beside the page
    if (!focus || !focus->isVisible() || !Page()->isAncestorOf(focus)) FocusPage();
    return tab.empty() || Page()->ActiveTab() == tab;
  }
  return false;
}

void TMainForm::ShowFirstPage() { ShowPage(workspace_.Options.DestFirst ? "nbpDestinataires" : "nbpMessage"); }

// Before Started neither the shortcut for the same page nor MayLeave applies. Afterwards the
// present page has its say, unless a send or a blocking job has already refused with a beep.
bool TMainForm::ShowPage(int index) {
  const bool busy = workspace_.Flags.GetAppFlag(AppFlag::Sending) || workspace_.Flags.GetAppFlag(AppFlag::Blocking);
  const bool started = workspace_.Flags.GetAppFlag(AppFlag::Started);
  if (index == pages_->currentIndex() && started) return true;
  if (busy) QApplication::beep();
  if (busy || (started && !Page()->MayLeave())) return false;
  // Read before the change, because afterwards Page() is the new page and Qt may have moved the
  // keyboard. No focus at all counts as inside: that is how TakeKeysFromPage leaves it.
  const bool wasInside = !focusWidget() || Page()->isAncestorOf(focusWidget());
  pages_->setCurrentIndex(index);
  sideBar_->Select(index);
  NbMainPageChanged();
  if (wasInside && !Page()->isAncestorOf(focusWidget())) FocusPage();
  return true;
}

/// What is typed from here on isn't meant for the text or the list that is being left. Web pages keep the keyboard: they
/// are still handed what was typed before. With the end of the result it comes back, when the page has stayed.
std::shared_ptr<void> TMainForm::TakeKeysFromPage() {
  // An empty result means that nothing was taken: the keyboard is outside the page, or in
  // something that is neither a text nor a list.
  const QPointer focus = focusWidget();
  if (!focus || !Page()->isAncestorOf(focus) || !(HasTextCursor() || qobject_cast<QAbstractItemView *>(focus)))
    return {};
  focus->clearFocus();
  // A shared_ptr made from null and a deleter still calls the deleter when its last copy goes. The
  // keyboard returns then, unless the widget is gone or hidden or another one has the keyboard by
  // now.
  return {nullptr, [focus](void *) {
            if (focus && focus->isVisible() && !focus->window()->focusWidget()) focus->setFocus();
          }};
}

/// Leaving a page takes a moment, and the person may have clicked again meanwhile: the last click counts.
void TMainForm::ShowWantedPage() {
  // The start at -1 gives at least one round. If page 2 is wanted and a click on 4 comes while
  // ShowPage(2) runs, wantedPage_ is 4 and a second round shows it. A refusal ends the loop.
  for (int shown = -1; shown != wantedPage_;) {
    shown = wantedPage_;
    if (!ShowPage(shown)) return;
  }
  FindFocus();
}

/// A dialog, or a tab that is hidden now, may have had the keyboard last.
void TMainForm::FindFocus() {
  if (!focusWidget() || !focusWidget()->isVisible()) FocusPage();
}

/// Who works without a mouse goes on in the new page, not beside it.
void TMainForm::FocusPage() {
  const auto takesKeys = [](const QWidget *widget) { // a page with a single tab doesn't show it
    return widget->isVisible() && widget->isEnabled() && (!widget->focusProxy() || widget->focusProxy()->isVisible());
  };
  // The focus chain is a ring through the whole window, so the loop ends when it is back at the
  // page, and widgets outside the page are skipped. If none fits, the keyboard stays where it is.
  for (QWidget *next = Page()->nextInFocusChain(); next != Page(); next = next->nextInFocusChain())
    if (Page()->isAncestorOf(next) && takesKeys(next) && next->focusPolicy() & Qt::TabFocus)
      return next->setFocus(Qt::TabFocusReason);
}

/// Tables have no captions: who hears the program instead of seeing it knows them by their page.
void TMainForm::NameTables() {
  constexpr const char *OfPage = "namedByPage";
  const std::string button = ::Pages()[size_t(pages_->currentIndex())].button;
  for (const auto table : Page()->findChildren<QAbstractScrollArea *>()) {
    // The property marks names given here, so they can be replaced after a change of language. A
    // name that a table got elsewhere is left alone.
    if (!table->accessibleName().isEmpty() && !table->property(OfPage).toBool()) continue;
    table->setAccessibleName(QString::fromStdString(Loc("MainForm." + button + ".Caption")));
    table->setProperty(OfPage, true);
  }
}

void TMainForm::NbMainPageChanged() {
  // Emptied first: Entered may set the page's own status, which would be lost the other way round.
  ShowStatus("");
  Page()->Entered();
  PageEntered();
}

/// Another page, or another tab of the page, came into view.
void TMainForm::PageEntered() {
  const auto page = ActivePage();
  messageSize_->SetWanted(page == "nbpMessage" || page == "nbpEnvoi");
  NameTables();
  // Before FlagsChanged, which looks whether the edit menu is empty.
  FillEditMenu();
  FlagsChanged();
}

/// What it offers depends on where the cursor is.
void TMainForm::FillEditMenu() {
  // A null among the page's actions stands for a separator.
  edit_->clear();
  for (const auto action : Page()->EditActions())
    if (action) edit_->addAction(action);
    else edit_->addSeparator();
}

void TMainForm::ShowStatus(const QString &status, const QString &icon) {
  statusIcon_->setPixmap(IconPixmap(icon.toStdString(), Size::Icon, devicePixelRatio(), Tone::Muted));
  statusIcon_->setVisible(!icon.isEmpty());
  status_->setText(status);
  status_->setVisible(!status.isEmpty());
}

// Begins from the plain order each time, so a second call doesn't swap back. With four pages and
// DestFirst off the order is 1, 0, 2, 3. The buttons alone change places; the page indexes stay.
// At least two pages are needed.
void TMainForm::ExchangeLeftButtonsIfNecessary() {
  std::vector<int> order;
  for (int i = 0; i < pages_->count(); ++i) order.push_back(i);
  if (!workspace_.Options.DestFirst) std::swap(order[0], order[1]);
  sideBar_->SetOrder(order);
}

// A menu is usable if the program has started, the menu isn't an empty edit menu, and either menus
// are enabled in general or some page claims this one for the time of a send.
void TMainForm::FlagsChanged() {
  const bool started = workspace_.Flags.GetAppFlag(AppFlag::Started);
  const auto stays = [this](const QMenu *menu) {
    for (int i = 0; i < pages_->count(); ++i)
      if (static_cast<TMainPage *>(pages_->widget(i))->StaysDuringSend(menu)) return true;
    return false;
  };
  const auto isFilled = [this](const QMenu *menu) { return menu != edit_ || !menu->isEmpty(); };
  for (const auto menu : menuBar()->actions())
    menu->setEnabled(started && isFilled(menu->menu()) && (workspace_.Flags.AreMenusEnabled() || stays(menu->menu())));
  sideBar_->setEnabled(workspace_.Flags.ArePagesEnabled());
  // The pages go by Started alone and aren't greyed by a send. What prevents a change of page then
  // is ShowPage(int).
  pages_->setEnabled(started);
}

/// They follow the language and an option: else the former word for "none" would be taken for a greeting.
void TMainForm::RenewGreetingChoices() {
  TDataList &list = workspace_.Campaign.Recipients;
  const bool wasDirty = list.IsDirty();
  InitEnumsGreetingColumn(list);
  if (!wasDirty) list.SetDirtyQev(false); // nobody has changed the list
}

void TMainForm::UpdateAppCaption() { setWindowTitle(QString::fromStdString(workspace_.CaptionTitle())); }

void TMainForm::LaunchOptionsAffichage(int page) {
  std::vector<TOptionsEntry> entries{
      {GeneralOptions, "qsOptionsGeneral", "translate", [this] { return new TGeneralOptionsPage(workspace_); }},
      {TSendOptionsPage::Number, "qsOptionsSending", "paper-plane-right",
       [this] { return new TSendOptionsPage(workspace_); }},
      {ConnectionOptions, "qsOptionsConnection", "globe", [this] { return new TConnectionOptionsPage(workspace_); }},
      {HtmlOptions, "qsOptionsHtml", "code", [this] { return new THtmlOptionsPage(workspace_); }},
      {TStartOptionsPage::Number, "qsOptionsStart", "calendar-check",
       [this] { return new TStartOptionsPage(workspace_); }},
      {TCampaignsOptionsPage::Number, "qsOptionsCampaigns", "list-checks",
       [this] { return new TCampaignsOptionsPage(workspace_); }},
      {FolderOptions, "qsOptionsFolders", "folders", [this] { return new TFoldersOptionsPage(workspace_); }},
      {SpellOptions, "qsOptionsSpelling", "check-fat", [this] { return new TSpellOptionsPage(workspace_.Spelling); }},
      {BounceCauses, "qsOptionsBounceCauses", "arrow-u-down-left",
       [this] { return new TBounceCausesPage(workspace_); }},
  };
  if (TCheatsOptionsPage::IsWanted(workspace_))
    entries.push_back(
        {TCheatsOptionsPage::Number, "qsOptionsCheats", "code", [this] { return new TCheatsOptionsPage(workspace_); }});
  // Folder and language are copied before the dialog, since both are compared with or handed on
  // after it, when they may have changed.
  const auto campaigns = workspace_.Folders.Campaigns;
  const int ofPages = workspace_.Program.Language.Mode;
  const int result = TFormOptionsAffichage(entries, page).Run();
  if (result == Modal::Cancel) return;
  workspace_.ReadOptionsAffichage();
  RenewGreetingChoices();
  ExchangeLeftButtonsIfNecessary();
  Page()->Entered();
  // InitTrad is called for a new language alone, and the campaigns follow if it succeeds. They are
  // told the former language mode.
  if (result == TFormOptionsAffichage::NewLanguage && InitTrad(workspace_.Settings))
    workspace_.Campaigns.FollowLanguage(ofPages);
  if (workspace_.Folders.Campaigns != campaigns) CampaignsFolderChanged(campaigns);
}

void TMainForm::CampaignsFolderChanged(const std::string &oldFolder) {
  const auto &newFolder = workspace_.Folders.Campaigns;
  // Takes off the separator at the end: "/a/b/" becomes "/a/b". The folders must come with one, or
  // a letter of the name is lost.
  const auto without = [](const std::string &folder) { return folder.substr(0, folder.size() - 1); };
  workspace_.RecentCampaigns.MruUpdateFolders(without(oldFolder), without(newFolder));
  if (const auto left = GetCampaigns(oldFolder).size())
    ModalMessage(LocFormat("qsCampaignsStay", int(left), oldFolder, newFolder), "", Picture::Information);
  workspace_.Campaigns.FollowFolder();
}

void TMainForm::HandOver(const std::vector<std::string> &parameters) {
  setWindowState(windowState() & ~Qt::WindowMinimized);
  show();
  raise();
  activateWindow();
  // Nothing empty gets into the queue, and RefuseWhileSending relies on that when it reads the
  // first parameter of each entry.
  if (parameters.empty()) return;
  handOvers_.push_back(parameters);
  TakeHandOver();
}

/// Later it would take the place of the campaign whose end nobody has seen yet. Lists of other programs wait: they ask first.
void TMainForm::RefuseWhileSending() {
  const auto isSending = [this] { return workspace_.Flags.GetAppFlag(AppFlag::Sending); };
  const auto opens = [](const std::vector<std::string> &parameters) { return !BeginsNoCase(parameters[0], "-Q"); };
  // The order of the conditions matters: entries are removed when a send runs and no dialog is
  // open, otherwise they stay for the next look. However many are removed, one message tells of
  // them.
  if (isSending() && !QApplication::activeModalWidget() && std::erase_if(handOvers_, opens) > 0)
    workspace_.Ask.Ask({.text = Loc("qsOpenDuringSend"),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .picture = Picture::Information,
                        .isSettled = [isSending] { return !isSending(); }});
}

void TMainForm::TakeHandOver() {
  RefuseWhileSending();
  if (handOvers_.empty()) return;
  if (QApplication::activeModalWidget() || !workspace_.Flags.ArePagesEnabled() ||
      workspace_.Flags.GetAppFlag(AppFlag::Blocking)) {
    // Looks again after half a second, for as long as something is in the way.
    PostOnce(this, "hand-over", [this] { QTimer::singleShot(HandOverPause, this, &TMainForm::TakeHandOver); });
    return;
  }
  // Copied and removed before it is carried out: a reference would dangle after pop_front, and a
  // call that comes in meanwhile would take the same entry again.
  const auto parameters = handOvers_.front();
  handOvers_.pop_front();
  workspace_.Campaigns.HandOver(parameters);
  TakeHandOver();
}

void TMainForm::ShowHelpOfPage() { ShowHelp(Page()->HelpTopic()); }

bool TMainForm::MayClose() {
  // Gives the reason as a text, empty if there is none. The text also serves as a mark: when a
  // waiting send begins, it changes, and the message on the screen counts as settled.
  const auto whyNot = [this]() -> std::string {
    if (!workspace_.Flags.GetAppFlag(AppFlag::Sending)) return "";
    if (workspace_.Sending.Stage() == SendStage::Waiting)
      return LocFormat("qsSendingWaits", DateAndTimeInWords(workspace_.Sending.View().ScheduledTime));
    return Loc(workspace_.Campaign.Preferences.Routing.Use ? "qsSendingCampaingNOSTOP" : "qsSendingCampaing");
  };
  if (const std::string text = whyNot(); !text.empty()) {
    workspace_.Ask.Ask(
        {.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Information, .isSettled = [&] {
           return whyNot() != text;
         }});
    return false;
  }
  // The first no ends the chain, so nobody is asked about unsaved work after the page has refused.
  return workspace_.Watch.IsAnswering() && Page()->MayClose() && workspace_.Campaigns.DirtyWork() &&
         workspace_.Sending.MayEnd();
}

bool TMainForm::MayEnd() {
  hasAnswered_ = !workspace_.Flags.GetAppFlag(AppFlag::Started) || MayClose();
  // Installed on the application, the filter sees input to other windows and dialogs too. The
  // answer holds until the first key or mouse press.
  if (hasAnswered_) qApp->installEventFilter(this);
  return hasAnswered_;
}

void TMainForm::KeepUnsaved() {
  TUnsavedWork &unsaved = workspace_.Campaigns.Unsaved();
  // Dropped if the person was really asked. Before Started, MayEnd says yes without a question, so
  // hasAnswered_ alone proves nothing and the work is kept.
  hasAnswered_ &&workspace_.Flags.GetAppFlag(AppFlag::Started) ? unsaved.Drop() : unsaved.KeepAtEnd();
}

/// Another program may have kept the session going: then people work on, and are asked again.
bool TMainForm::eventFilter(QObject *object, QEvent *event) {
  // The event itself goes on as usual; it just ends the validity of the answer, and the filter has
  // no more to do.
  if (event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress) {
    hasAnswered_ = false;
    qApp->removeEventFilter(this);
  }
  return QMainWindow::eventFilter(object, event);
}

void TMainForm::closeEvent(QCloseEvent *event) {
  const bool started = workspace_.Flags.GetAppFlag(AppFlag::Started);
  // A yes given to MayEnd isn't asked for again. Before Started the window closes at once, and the
  // return below skips dropping, saving and the explicit exit.
  event->setAccepted(!started || hasAnswered_ || MayClose());
  if (!event->isAccepted() || !started) return;
  workspace_.Campaigns.Unsaved().Drop(); // kept anew while later questions stood there
  WriteRegisters();
  QTimer::singleShot(0, this, [] { QCoreApplication::exit(); }); // other windows may still be seen, and hide later
}

void TMainForm::WriteRegisters() {
  // The counterpart of SetFormSize: on a screen whose free area begins at 1920, a window at 2000
  // is stored as 80, and the next start adds the corner of its screen again.
  const auto place = pos() - screen()->availableGeometry().topLeft();
  workspace_.Program.Window = TWindowPlace{isMaximized() ? 2 : 0, place.x(), place.y(), width(), height()};
  workspace_.Program.ShowHintZones = THintZones::Instance().AreShown();
  // The pages hand over their state before the workspace writes.
  for (int i = 0; i < pages_->count(); ++i) static_cast<TMainPage *>(pages_->widget(i))->KeepState();
  try {
    workspace_.WriteRegisters();
  } catch (const EFileError &error) {
    // A failed write is told, but doesn't stop the closing: the event is already accepted.
    ErrorMessage(error.what());
  }
}

/*
 * Puts the blacklist with its pool of files, the two parts of the bounces and the complaints on
 * four tabs, and carries out what those tabs ask for. The views only emit signals; the constructor
 * ties them to the exports, the collections and the options dialog. The lists themselves belong to
 * the workspace, which is why two views can show the same bounces. Entered loads the lists and
 * moves the views in and out of sight, while MayLeave and MayTurn settle unsaved changes. A timer
 * has the lists look at their files whenever nothing else is going on.
 */
#include "deliverability/windows/ListsPage.h"
#include "data/ColumnNames.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/ListRule.h"
#include "deliverability/windows/CollectionForm.h"
#include "deliverability/windows/ListGrid.h"
#include "deliverability/windows/ListView.h"
#include "deliverability/windows/OutlookSelFolderForm.h"
#include "deliverability/windows/PoolView.h"
#include "deliverability/windows/PopSitesForm.h"
#include "exchange/sql/windows/SQLConfigForm.h"
#include "exchange/sql/windows/SqlExportForm.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/DrawTab.h"
#include "ui/FileDialogs.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QApplication>
#include <QLabel>
#include <QMenu>
#include <QSplitter>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>

namespace {
// Milliseconds. A change is read at the second look; at half seconds the program wakes for other files anyway.
constexpr int WatchInterval = 500;
constexpr int CausesOptions = 8; // page of the options dialog

/// With the names that people read.
std::vector<TExportColumn> ColumnsToExport(const TListView &view) {
  TListGrid &grid = view.Grid();
  std::vector<TExportColumn> columns;
  // Hidden columns are exported too, so nothing here skips a column for not being visible.
  for (int i = 0; i < grid.GetColCount(); ++i) {
    const TCol &col = *grid.GetCol(i);
    const ContentKind kind = grid.Table().GetFieldContent(col.Field);
    if (view.Part() == ListPart::Collected && kind == ContentKind::BounceCause) continue; // only the platform tells it
    // A visible column goes out under its caption in the grid, a hidden one under the name that
    // GetColCaption finds for its field.
    std::string name = col.GetVisible() ? col.Caption : GetColCaption(grid.Table(), col.Field, {});
    // Collected bounces show a source where the other lists show a campaign, so this replaces
    // whatever name was found above.
    if (view.Part() == ListPart::Collected && kind == ContentKind::CampaignId) name = Loc("qsSource");
    columns.push_back({col.Field, name});
  }
  return columns;
}

// Causes and campaigns are captured by value when this is called, so the returned function doesn't
// refer to the workspace. Each call of it makes a new calculator, because the library takes over
// the one it gets.
std::function<void(TDataFieldCalculatorLibrary &)> RulesToExport(const TWorkspace &workspace) {
  return [causes = workspace.Blacklists.Causes, campaigns = workspace.CampaignIds](TDataFieldCalculatorLibrary &rules) {
    rules.RegisterCalculator(std::make_unique<TDataRuleExportGeneric>(causes, campaigns));
  };
}

} // namespace

TListsPage::TListsPage(TWorkspace &workspace) : TMainPage("ListsPage", workspace) {
  TBlacklists &lists = workspace.Blacklists;
  // Must exist before MakePool runs, which puts it into the panel and hangs the actions on it.
  pool_ = new TPoolView(lists);
  const auto blacklist = new TListView(lists, lists.Blacklist);
  const auto splitter = new QSplitter;
  splitter->addWidget(MakePool());
  splitter->addWidget(blacklist);
  splitter->setStretchFactor(1, 1);
  // The sizes count as a proportion: a splitter 1280 wide gives the pool about 280. When the
  // window grows later, the blacklist takes the gain, as it alone has a stretch factor.
  splitter->setSizes({280, 1000});
  splitter->setChildrenCollapsible(false);
  // The first tab holds the splitter and not a view, so focus given to it is passed on to the
  // blacklist.
  splitter->setFocusProxy(blacklist);
  // The order must match the AddTab calls below, because View uses the index of the tab as index
  // into this vector: tab 2 is views_[2], the bounces of the routing platform.
  views_ = {blacklist, new TListView(lists, lists.Bounces, ListPart::Collected),
            new TListView(lists, lists.Bounces, ListPart::Routing), new TListView(lists, lists.Abuses)};
  AddTab(splitter, "tsSelLists");
  AddTab(views_[1], "tsBounces");
  AddTab(views_[2], "tsRoutingBounces");
  AddTab(views_[3], "tsAbuses");
  TradControls();
  for (TListView *view : views_) {
    connect(view, &TListView::StatusChanged, this, [this, view](const QString &status) {
      // A view behind another tab may report as well, and its status mustn't replace that of the
      // visible one. Until Entered has run for the first time shown_ is null and no status gets
      // through.
      if (view == shown_) emit StatusChanged(status);
    });
    connect(view, &TListView::SqlEditWanted, this,
            [this, view] { EditListUpdate(Workspace(), Workspace().SqlImports, view->Grid().Table().GetFileName()); });
    connect(view, &TListView::SqlExportWanted, this, [this, view](bool markedOnly) {
      PostCommand(this, "export", [this, view, markedOnly] { ExportToDatabase(*view, markedOnly); });
    });
    connect(view, &TListView::ExportWanted, this, [this, view](ExportScope scope) { Export(*view, scope); });
    connect(view, &TListView::CollectionWanted, this, &TListsPage::Collect);
    connect(view, &TListView::CausesWanted, this, [this] { emit OptionsWanted(CausesOptions); });
  }
  const auto watch = new QTimer(this);
  connect(watch, &QTimer::timeout, this, [this] {
    const TAppFlags &flags = Workspace().Flags;
    for (const AppFlag flag : {AppFlag::Importing, AppFlag::Loading, AppFlag::Saving, AppFlag::Sending})
      if (flags.GetAppFlag(flag)) return;
    // Every grid is asked, also those on hidden tabs, so that no list is read again under an open
    // editor. A look that is skipped here or for one of the flags isn't made up for; the next tick
    // simply tries again.
    const bool isTyping = std::ranges::any_of(views_, [](const TListView *view) { return view->Grid().IsEditing(); });
    if (!isTyping && !QApplication::activeModalWidget()) Workspace().Blacklists.CheckFiles();
  });
  watch->start(WatchInterval);
}

QWidget *TListsPage::MakePool() {
  const auto bar = new QFrame;
  const auto row = new QHBoxLayout(bar);
  row->setContentsMargins(Space::Row, Space::Near, Space::Row, Space::Near);
  row->setSpacing(Space::Tight);
  // The selected entry is fetched when the posted command runs, not when the action is made. It is
  // null if nothing is selected, so each command has to allow for that or be made with ofItem
  // below.
  const auto add = [&](const char *name, const char *icon, std::function<void(const TDataItem *)> run) {
    const auto action = new QAction(Icon(icon), "", this);
    action->setObjectName(name);
    connect(action, &QAction::triggered, this,
            [this, run = std::move(run)] { PostCommand(this, "list", [this, run] { run(pool_->Item()); }); });
    return action;
  };
  TBlacklists &lists = Workspace().Blacklists;
  // The inner function runs long after this method has returned. That works because lists refers
  // to a member of the workspace, not to a local object, and kind is copied.
  const auto newFile = [this, &lists](ListKind kind) {
    return [this, &lists, kind](const TDataItem *) { pool_->Open(lists.Pool.NewFile(kind)); };
  };
  const QList<QAction *> create = {add("aListNewFileEmails", "at", newFile(ListKind::Emails)),
                                   add("aListNewFileDomains", "globe", newFile(ListKind::Domains))};
  // For commands that need an entry: without one they beep and don't run, so they can take a
  // reference.
  const auto ofItem = [&](const char *name, const char *icon, std::function<void(const TDataItem &)> run) {
    return add(name, icon, [run = std::move(run)](const TDataItem *item) {
      if (item) run(*item);
      else QApplication::beep();
    });
  };
  QAction *duplicate = ofItem("aListDuplicateFile", "copy-simple", [this, &lists](const TDataItem &item) {
    // The outcomes are ordered, and from Kept upward the command is dropped. Unsaved changes of
    // the open blacklist are thus settled before anything is duplicated.
    if (lists.DirtyWork(lists.Blacklist, TBlacklists::Question::SaveOrAbandon) >= TBlacklists::Outcome::Kept) return;
    pool_->Open(lists.Pool.DuplicateFile(item));
  });
  QAction *remove = ofItem("aListDeleteFile", "trash", [this, &lists](const TDataItem &item) {
    // Read before the deletion, so that the entry that moves up into the gap is opened next. With
    // five entries and row 4 deleted, four are left and min(4, 3) opens row 3; with row 1 deleted,
    // row 1 is opened, which was row 2 before.
    const int place = pool_->GetSelectedRow();
    if (lists.Pool.DeleteFile(item, [&] { lists.CloseBlacklist(); }))
      pool_->Open(std::min(place, static_cast<int>(lists.Pool.Items().size()) - 1));
  });
  const auto menu = new QMenu(this);
  menu->setObjectName("tbSelLists");
  menu->addActions(create);
  const auto button = new QToolButton;
  button->setObjectName("BtnNewList");
  button->setIcon(Icon("plus"));
  button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  button->setAutoRaise(true);
  button->setMenu(menu);
  button->setPopupMode(QToolButton::InstantPopup);
  row->addWidget(button);
  row->addStretch();
  // Buttons and context menu share the same actions, so a change to an action shows in both.
  for (QAction *action : {duplicate, remove}) {
    const auto tool = new QToolButton;
    tool->setDefaultAction(action);
    tool->setAutoRaise(true);
    row->addWidget(tool);
  }
  QAction *const separator = new QAction(this);
  separator->setSeparator(true);
  pool_->setContextMenuPolicy(Qt::ActionsContextMenu);
  // The order here is that of the context menu. The three actions after the separator have no
  // button in the bar.
  pool_->addActions({create[0], create[1], duplicate, remove, separator,
                     add("aListAddAll", "checks", [&lists](const TDataItem *) { lists.Pool.TickAll(); }),
                     add("aListRemoveAll", "square", [&lists](const TDataItem *) { lists.Pool.UntickAll(); }),
                     add("aListRefresh", "arrow-clockwise", [&lists](const TDataItem *) { lists.Pool.InitPool(); })});

  const auto label = new QLabel;
  label->setObjectName("lblSelLists");
  label->setWordWrap(true);
  label->setForegroundRole(QPalette::PlaceholderText);
  label->setContentsMargins(Space::Group, Space::Tight, Space::Row, Space::Near);
  const auto panel = new QWidget;
  const auto column = new QVBoxLayout(panel);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(bar);
  column->addWidget(label);
  column->addWidget(pool_, 1);
  return panel;
}

void TListsPage::ExportToDatabase(const TListView &view, bool markedOnly) {
  const TDataList &list = view.Grid().Table();
  std::vector<TRowId> rows;
  // Rows that aren't shown stay out in either case; the marks only narrow the choice further.
  for (const TRow row : list.Rows())
    if (row.GetFlag(markedOnly ? RowFlag::ShownMarked : RowFlag::Shown)) rows.push_back(row.Id());
  TDataExportEngine engine(list, ColumnsToExport(view));
  // The rules have to be registered before ExportedTable computes the values of the columns.
  RulesToExport(Workspace())(engine.Rules);
  if (std::optional<TDataList> table = engine.ExportedTable(rows)) SQLExport(Workspace(), std::move(*table));
}

void TListsPage::Export(const TListView &view, ExportScope scope) {
  TListGrid &grid = view.Grid();
  // Blacklist and complaints are both shown with ListPart::All, so the part alone can't tell them
  // apart; only a table with a field for the type of abuse counts as complaints.
  const bool isBlacklist = view.Part() == ListPart::All && grid.Table().GetFieldByContent(ContentKind::AbuseType) < 0;
  // Lives only for this call, so criteria from one export don't carry over to the next.
  TRememberedCriteria none;
  MarkExportPlusExecute(Workspace(), {.Mode = isBlacklist                    ? MarkExportMode::Blacklist
                                              : view.Part() == ListPart::All ? MarkExportMode::Abuses
                                                                             : MarkExportMode::Bounces,
                                      .Scope = scope,
                                      .Grid = grid,
                                      .Remembered = none,
                                      .Columns = ColumnsToExport(view),
                                      .RegisterRules = RulesToExport(Workspace())});
}

// Collections

void TListsPage::Collect(const QString &source) {
  TCollections &collections = Workspace().Collections;
  std::unique_ptr<TOutlookSession> outlook;
  // Outlook is opened before any question is asked, so a failure ends here with the lists
  // untouched.
  if (source == "aBouncesMailers" && !(outlook = collections.OpenOutlook()))
    return Workspace().Ask.Tell(Loc("qsOutlookError"));
  TBlacklists &lists = Workspace().Blacklists;
  TBlacklists::TList &list = source == "aAbusesRouting" ? lists.Abuses : lists.Bounces;
  if (lists.DirtyWork(list, TBlacklists::Question::SaveOrAbandon) >= TBlacklists::Outcome::Kept) return;
  if (!lists.Pool.WhyNoLists().empty()) return;
  if (source == "aAbusesRouting") {
    CollectAbuses();
  } else {
    // Only bounces are asked about adding or replacing; the complaints branch above has no such
    // choice.
    const TBlacklists::ImportMode mode = lists.AddOrReplaceBLOrNPAI(list);
    if (mode == TBlacklists::ImportMode::Cancel) return;
    const bool keep = mode == TBlacklists::ImportMode::Complete;
    // The last branch takes every source not named before it. The mailers can't end up there,
    // since without a session the method has already returned.
    if (source == "aBouncesPOP") TPOPSitesForm(Workspace(), keep).Run();
    else if (source == "aBouncesEML") CollectMessageFiles(keep);
    else if (outlook) TFormOutlookSelFolder(Workspace(), std::move(outlook), keep).ShowModal();
    else CollectRouting(keep);
  }
  // Also reached when the person gave up in one of the dialogs above, but not after the early
  // returns.
  lists.Reload(list);
}

void TListsPage::CollectMessageFiles(bool keep) {
  const std::optional<std::string> folder =
      SelectFolder(this, Loc("qsBounceSelectFolder"), messageFolder_.empty() ? GetMyDocsFolder() : messageFolder_);
  if (!folder) return;
  // Kept before the next question, so the folder is offered again even if that question is
  // cancelled.
  messageFolder_ = *folder;
  const TAct act = AskAct(Workspace().Ask, {.text = Loc("qsDeleteIfNPAI"),
                                            .caption = Loc("qsDialogCaptionAttention"),
                                            .acts = {"qsdestroy", "qsKeepFiles"},
                                            .enterLeaves = true});
  // No answer means that nothing is collected. Files are deleted only if that was expressly
  // chosen, as the comparison with "qsdestroy" below shows.
  if (!act) return;
  TCollections &collections = Workspace().Collections;
  TCollectionForm(Workspace(), [](const TBouncesResults &results) {
    return BounceReport(results, false);
  }).Run([&](TCollections::TCallbacks callbacks) {
    return collections.UpdateBounces({.Keep = keep, .MessageFolder = *folder, .DeleteFiles = act == "qsdestroy"},
                                     std::move(callbacks));
  });
}

void TListsPage::CollectRouting(bool keep) {
  TCollections &collections = Workspace().Collections;
  std::optional<TBouncesRequest> request = collections.RoutingRequest();
  if (!request) return;
  request->Keep = keep;
  TCollectionForm(Workspace(), [](const TBouncesResults &results) {
    return BounceReport(results, true);
  }).Run([&](TCollections::TCallbacks callbacks) {
    // The request is moved away here, so this function serves for a single run.
    return collections.UpdateBounces(std::move(*request), std::move(callbacks));
  });
}

void TListsPage::CollectAbuses() {
  TCollections &collections = Workspace().Collections;
  TCollectionForm(Workspace(), AbusesReport).Run([&](TCollections::TCallbacks callbacks) {
    return collections.UpdateAbuses(std::move(callbacks));
  });
}

/// Who looks for the bounces of a routed campaign is offered once to fetch them.
void TListsPage::HelpDNLKDW() {
  TCampaign &campaign = Workspace().Campaign;
  const TCampaignPreferences::TRouting &routing = campaign.Preferences.Routing;
  // Entered posts this call, so by now the person may have gone to another tab or page; both are
  // checked anew.
  if (!isVisible() || View()->Part() != ListPart::Routing || !routing.Use || routing.HelpAsked) return;
  const bool wasDirty = campaign.IsDirty();
  // Set before the question is put, so that a refusal counts as asked too.
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.HelpAsked = true; });
  campaign.SetDirty(wasDirty); // whoever looks has changed nothing
  const TAct act = AskAct(Workspace().Ask, {.text = Loc("qsHelpDownloadBounces"),
                                            .caption = Loc("qsDialogCaptionAttention"),
                                            .acts = {"FormOutlookSelFolder.BtnOK.Caption"},
                                            .leave = "qsNotNow"});
  if (act) Collect("aBouncesRouting");
}

TListView *TListsPage::View() const {
  // Without a current tab the index is -1, which is taken as the first tab.
  const int tab = const_cast<TListsPage *>(this)->Tabs().currentIndex();
  return views_[static_cast<size_t>(std::max(tab, 0))];
}

std::vector<QAction *> TListsPage::EditActions() { return View()->EditActions(); }

void TListsPage::Entered() {
  Workspace().Blacklists.Load();
  Workspace().Blacklists.Pool.InitPool(); // files that were put into the folder meanwhile
  // The old view leaves before the new one enters, because both bounce tabs work on the same list.
  // Coming back to the same tab calls only Enter.
  if (shown_ && shown_ != View()) shown_->Leave();
  shown_ = View();
  shown_->Enter();
  PostOnce(this, "help", [this] { HelpDNLKDW(); });
}

bool TListsPage::MayLeave() {
  // Open editors are ended first, so that what was being typed is in the lists when they are asked
  // for unsaved changes.
  for (TListView *view : views_) view->Grid().EndEdit(true);
  return Workspace().Blacklists.DirtyWorkAll(TBlacklists::Question::SaveOrAbandon);
}

bool TListsPage::MayTurn() {
  for (TListView *view : views_) view->Grid().EndEdit(true);
  // The comma discards the answer of MayLeave: with unsaved changes the result is false even if
  // they have just been saved, and the person has to turn the page again.
  return !Workspace().Blacklists.IsDirty() || (MayLeave(), false);
}

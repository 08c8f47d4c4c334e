/*
 * Shows what recipients did as columns in their list, next to a list of links, a map and
 * statistics. Signals that the campaign, its recipients or its results changed lead mostly to
 * Outdated, which sets a flag; Entered then calls ReadResults, which marks a copy of the list,
 * takes it over and passes on to ShowColumns and ShowLinks. Dates of hits are worked out when a
 * view of dates is wanted, not at every reading. The menu has to be built before the tool bar and
 * the popup, because both look up its parts by object name.
 */
#include "reports/windows/ResultsPage.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "data/ChangedCopy.h"
#include "data/ColumnNames.h"
#include "data/SentState.h"
#include "deliverability/Blacklists.h"
#include "recipients/ExpertCommands.h"
#include "recipients/Recipients.h"
#include "recipients/windows/FormDock.h"
#include "recipients/windows/PersonForm.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/HitPlaces.h"
#include "reports/ResultsDownload.h"
#include "reports/map/windows/FormMapFrance.h"
#include "reports/statistics/windows/StatisticsView.h"
#include "reports/windows/FormDevTools.h"
#include "reports/windows/FormLegende.h"
#include "reports/windows/GroupMenu.h"
#include "reports/windows/HitBar.h"
#include "reports/windows/HitDetailForm.h"
#include "reports/windows/LinkResultsGrid.h"
#include "reports/windows/ResultsExport.h"
#include "reports/windows/ResultsUpdate.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include "ui/DrawHintZone.h"
#include "ui/DrawTab.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PageKeys.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "ui/grids/KeyView.h"
#include "ui/grids/SeekBar.h"
#include "ui/grids/SortMenu.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QButtonGroup>
#include <QHideEvent>
#include <QSplitter>
#include <QToolButton>
#include <cstdint>
#include <map>

namespace {

// MarkWidth also serves the column that tells whether the message was sent; see ShowColumns.
constexpr int MarkWidth = 60, DateWidth = 150; // of columns of links
// 4 << 20 is 4,194,304: from this size on, the file of results is read behind a window with
// progress.
constexpr int64_t LongFile = 4 << 20;

// Whatever is neither Hits nor FirstDate gives the columns of last dates, so a new kind of view
// needs its own branch here.
HitColumns ChoiceOf(TrackingView view) {
  return view == TrackingView::Hits        ? HitColumns::Counts
         : view == TrackingView::FirstDate ? HitColumns::FirstDates
                                           : HitColumns::LastDates;
}

/// The rows stay the same ones, with their groups, marks and order, and nobody has edited them.
void TakeResults(TDataList &list, const TDataList &copy) {
  list.SetState(1);
  list.TakeFields(copy);
  list.ClearState(1);
}

} // namespace

// Members are built in the order the class declares them, not in the order written here. view_ has
// to stay declared before hits_, dock_ and map_, which use it or its grid. results_ is declared
// after map_, so the constructor of the map gets a reference to an object that isn't built yet: it
// may keep it, but not read from it.
TResultsPage::TResultsPage(TWorkspace &workspace)
    : TMainPage("ResultsPage", workspace), menu_(new QMenu(this)), devTools_(new QMenu(this)),
      view_(new TRecipientsView(workspace, true)), hits_(new THitBar(workspace, view_->Grid())),
      dock_(new TFormDock(workspace, *view_, *new TPersonForm(workspace, *view_, true), "ResultsFormPlace")),
      links_(new TLinkResultsGrid), statistics_(new TStatisticsView(workspace)),
      map_(new TFormMapFrance(workspace, view_->Grid(), results_)) {
  MakeMenu();
  aboutOpenings_ = new QWidget;
  const auto hint = new TDrawHintZone(this); // shows itself: without a parent as a window
  hint->setObjectName("hzResults");
  const auto splitter = new QSplitter(Qt::Vertical);
  splitter->addWidget(dock_);
  splitter->addWidget(links_);
  splitter->setStretchFactor(0, 1);
  splitter->setSizes({600, 170});
  splitter->setChildrenCollapsible(false);
  const auto content = new QWidget;
  FillColumn(*aboutOpenings_, {hint});
  FillColumn(*content, {MakeToolBar(), aboutOpenings_, splitter});
  AddTab(content, "tsResults");
  AddTab(map_, "tsFranceRes");
  AddTab(statistics_, "tsStatistiques");
  // Asked for each tab: the list and the statistics are always there, the map depends on a
  // setting. LanguageChanged has the tabs made again, so that a changed setting shows.
  Tabs().OnIsTabVisible = [this](const std::string &tab) {
    return tab != "tsFranceRes" || ArePlacesShown(Workspace().Settings); // a map of France and Spain
  };
  MakePopup();
  TradControls();

  connect(&workspace.Watch, &TCampaignWatch::ResultsChanged, this, &TResultsPage::Outdated);
  connect(&view_->Grid(), &TCustomGrille::MouseOverCell, this, &TResultsPage::ShowHint);
  // A single click is left to the grid; SelectRowOfLink follows the selection by another signal.
  connect(&view_->Grid(), &TCustomGrille::CellClicked, this,
          [this](const TCol *col, int row, Qt::KeyboardModifiers, bool isDouble) {
            if (isDouble) ShowDetails(col, row);
          });
  connect(&view_->Grid(), &TCustomGrille::Selected, this, &TResultsPage::SelectRowOfLink);
  dock_->Form().AddBar(*hits_);
  connect(&dock_->Form(), &TPersonForm::Shown, hits_, &THitBar::ShowPerson);
  // The column with the hits of a link has the bare number of the link as its caption, so link 7
  // is found under "7". ShowDetails does nothing when there is no such column.
  connect(hits_, &THitBar::LinkClicked, this, [this](int linkId) {
    const int field = Workspace().Campaign.Recipients.Fields().FindByCaption(std::to_string(linkId));
    ShowDetails(view_->Grid().getColByField(field), view_->Grid().GetSelectedRow());
  });
  connect(view_, &TRecipientsView::MarksChanged, this, &TResultsPage::ShowStatus);
  map_->OnMore = MoreForMap(workspace, *view_, [this](const std::vector<TRow> &people) { map_->PlacePeople(people); });
  connect(map_, &TFormMapFrance::StatusChanged, this, &TResultsPage::StatusChanged);
  connect(map_, &TFormMapFrance::MapWanted, this, [this] { emit PageWanted("nbpResultats", "tsFranceRes"); });
  connect(map_, &TFormMapFrance::ListWanted, this, [this] { emit PageWanted("nbpResultats", "tsResults"); });
  // Entered leaves for the map before it reads anything, so this signal is how the map gets fresh
  // results while its tab is in front.
  connect(map_, &TFormMapFrance::ResultsWanted, this, [this] {
    if (isOutdated_) ReadResults();
  });
  connect(&workspace.Campaign, &TCampaign::Opened, map_, &TFormMapFrance::RazAll);
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, map_, &TFormMapFrance::RazAll);
  // The statistics count people in their own time. When their report is there, ShowLinks runs
  // again and can replace hits by people.
  connect(statistics_, &TStatisticsView::ReportChanged, this, &TResultsPage::ShowLinks);
  connect(links_, &TCustomGrille::Selected, this, &TResultsPage::SelectLink);
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    distinct_->setChecked(false);
    Outdated();
  });
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, &TResultsPage::Outdated);
  connect(&workspace.Recipients, &TRecipients::PersonChanged, this, &TResultsPage::Outdated);
  // `changes` is a set of bits. Editing other parts of the message leaves the results as they are,
  // and reading them again would be wasted work.
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (changes & (TMessageContent::LinksChanged | TMessageContent::TrackingChanged)) Outdated();
  });
  connect(&workspace.Campaign, &TCampaign::PreferencesChanged, this, &TResultsPage::ShowLinks);
  // The menu for developers starts hidden, see MakeMenu, and follows this flag alone.
  connect(&workspace.Flags, &TAppFlags::Changed, this, [this](AppFlag flag) {
    if (flag == AppFlag::DeveloperTools) devTools_->menuAction()->setVisible(Workspace().Flags.GetAppFlag(flag));
  });
}

// Commands

QAction *TResultsPage::AddCommand(const char *name, const char *icon, std::function<void()> run) {
  QAction *action = menu_->addAction(Icon(icon), "");
  action->setObjectName(name);
  connect(action, &QAction::triggered, this, [this, name, run = std::move(run)] { PostCommand(this, name, run); });
  return action;
}

void TResultsPage::MakeMenu() {
  menu_->setObjectName("TBXResultats");
  AddCommand("TBXItemUpdateResultats", "cloud-arrow-down", [this] { DownloadResults(Workspace()); });
  // The list is brought to the front first, so that the user sees the page whose contents are made
  // anew.
  QAction *rebuild = AddCommand("TBXItemRebuildResultats", "arrows-clockwise", [this] {
    emit PageWanted("nbpResultats", "tsResults");
    RebuildResults(Workspace());
  });
  // States that depend on marks, settings or the disk are looked up at the moment the menu opens,
  // as no signal here keeps them current. ShowLinks does the same for the download command.
  connect(menu_, &QMenu::aboutToShow, this, [this, rebuild] {
    ShowLinks();
    menu_->findChild<QAction *>("TBXItem50")->setEnabled(view_->Grid().View().MarkedCount() > 0);
    map_->PlacesMenu()->menuAction()->setVisible(ArePlacesShown(Workspace().Settings));
    rebuild->setEnabled(DirectoryExists(Workspace().Campaign.Folder + ResultsFile::Archive));
  });
  menu_->addSeparator();
  AddCommand("TBXToggleLegend", "info", [this] { ToggleLegend(); })->setCheckable(true);
  QAction *seek = AddCommand("TBXShowSeekResultats", "magnifying-glass", [this] {
    emit PageWanted("nbpResultats", "tsResults");
    view_->ShowSeek(true);
  });
  SetPageKey(*this, *seek, Qt::CTRL | Qt::Key_F);

  AddCommand("TBXItem50", "file-plus", [this] { Workspace().Campaigns.CreateFromMark(view_->Grid().View()); });
  // The menus "Mark" and "Export" are made here and belong to the page, which is why MakeToolBar
  // and MakePopup can find them among its children.
  const TResultsMenus menus = MakeResultsMenus(*this, Workspace(), *view_);
  for (QMenu *menu : {menus.Mark, menus.Export, dock_->Menu()}) menu_->addMenu(menu);
  menu_->addMenu(map_->PlacesMenu());

  devTools_->setObjectName("TBXDevTools");
  devTools_->setIcon(Icon("toolbox"));
  devTools_->menuAction()->setVisible(false);
  QAction *simulate = devTools_->addAction("");
  simulate->setObjectName("TBXGenStats");
  connect(simulate, &QAction::triggered, this,
          [this] { PostOnce(this, "simulate", [this] { ShowDevTools(Workspace()); }); });
  // The commands are pointers to member functions, called on an object that lives for one run.
  // `run = run` copies the pointer into the lambda, since the list of pairs is gone when the
  // action is triggered.
  for (const auto &[name, run] : {std::pair("TBXItem12", &TExpertCommands::MarkBetweenTwoEmails),
                                  {"TBXItem8", &TExpertCommands::LockMarkedRows},
                                  {"TBXItem51", &TExpertCommands::UnlockEmailsOfFile}}) {
    QAction *action = devTools_->addAction("");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, run = run] {
      PostOnce(this, "expert", [this, run] {
        // Checked in the posted code and not when the action is triggered, since the campaign may
        // have been closed in between.
        if (!Workspace().Campaign.IsOpen()) return;
        TExpertCommands commands(Workspace().Campaign, Workspace().Recipients, Workspace().Ask);
        (commands.*run)();
      });
    });
  }
  menu_->addMenu(devTools_);
}

/// What can be done with the chosen rows, and sorting by the chosen column or, for a link, by when people hit it.
void TResultsPage::MakePopup() {
  const auto popup = Named<QMenu>("TBXDVDestPopup", this);
  if (const auto marks = findChild<QMenu *>("TBXMarquerResultats")) popup->addMenu(marks);
  popup->addMenu(new TSortMenu(view_->Grid(), this));
  for (const auto &[name, icon, view] : {std::tuple("TBXTriPremier", "calendar-check", TrackingView::FirstDate),
                                         {"TBXTriDernier", "clock-clockwise", TrackingView::LastDate}}) {
    QAction *action = popup->addAction(Icon(icon), "");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, view = view] { SortByHits(view); });
    // Sorting by hits needs a link, so both actions are greyed when the selected column is neither
    // the hits nor the dates of one.
    connect(popup, &QMenu::aboutToShow, action,
            [this, action] { action->setEnabled(LinkOf(view_->Grid().GetSelectedCol())); });
  }
  view_->Grid().SetPopup(*popup);
}

// Sorts by two columns of one link: first by its hits, then by its first or last date. For link 7
// and FirstDate, column "7" is sorted downwards and the column of first dates upwards, so the
// earliest come first among people with equal hits. For LastDate the latest come first.
void TResultsPage::SortByHits(TrackingView view) {
  const TLinkResult *link = LinkOf(view_->Grid().GetSelectedCol());
  if (!link) return;
  // Both captions are made before the click below, because `link` points into the list of links,
  // which may be replaced when the view changes.
  const std::string hits = ColumnOf(link->LinkId, HitColumns::Counts), dates = ColumnOf(link->LinkId, ChoiceOf(view));
  // Clicking the button, instead of calling ShowColumns, keeps the checked button in step with the
  // view. The dates are worked out on that way, so the columns are looked up afterwards. If the
  // view is already shown, the handler of the button returns at once.
  findChild<QToolButton *>(view == TrackingView::FirstDate ? "BtnFirstDates" : "BtnLastDates")->click();
  const auto columnOf = [this](const std::string &caption) {
    return view_->Grid().getColByField(Workspace().Campaign.Recipients.Fields().FindByCaption(caption));
  };
  TCol *const hit = columnOf(hits), *const date = columnOf(dates);
  // Without both columns the order of the list stays untouched.
  if (!hit || !date) return;
  hit->Descending = true; // those who did nothing come last
  date->Descending = view == TrackingView::LastDate;
  view_->Grid().SetSortCol(hit);
  view_->Grid().AddColToSortList(*date);
  view_->Grid().DoMultiColSort(view_->Grid().GetSortList());
  view_->Grid().UpdateCols();
}

std::vector<QAction *> TResultsPage::EditActions() { return {menu_->findChild<QAction *>("TBXShowSeekResultats")}; }

QWidget *TResultsPage::MakeToolBar() {
  const auto row = new TToolRow;
  // The action is looked up once, while the bar is built, and triggered without a check for null:
  // its name must already exist in the menu.
  const auto command = [this](const char *name) {
    return [action = menu_->findChild<QAction *>(name)] { action->trigger(); };
  };
  download_ = row->Add("BtnDownload", "cloud-arrow-down", command("TBXItemUpdateResultats"));
  const auto groups = new TGroupMenu(Workspace(), *view_);
  // The flags are handed over because setParent with a parent alone resets them, and the menu
  // would stop being a popup window.
  groups->setParent(this, groups->windowFlags()); // which gives it its texts
  row->Add("BtnIndex", groups);
  row->Add("BtnMark", findChild<QMenu *>("TBXMarquerResultats"));
  row->Add("BtnExport", findChild<QMenu *>("TBXExport"));
  row->Add("BtnLegend", "info", command("TBXToggleLegend"));
  row->Add("BtnForm", dock_->Menu());
  mapButton_ = row->Add("BtnMap", map_->PlacesMenu());
  QToolButton *fold = row->Add("BtnShowHideTrackedLinks", "list-bullets");
  fold->setCheckable(true);
  fold->setChecked(true);
  connect(fold, &QToolButton::toggled, links_, &QWidget::setVisible);
  // When switched on, the statistics are asked to count first. ShowLinks then still shows hits if
  // no count is ready, and ReportChanged calls it again later.
  distinct_ = row->Add("BtnDistinct", "users", [this] {
    // It counts people, and tells when it has.
    if (distinct_->isChecked()) statistics_->Entered();
    ShowLinks();
  });
  distinct_->setCheckable(true);
  row->AddStretch();
  const auto views = new QButtonGroup(this);
  for (const auto &[name, icon, view] : {std::tuple("BtnHits", "check-circle", TrackingView::Hits),
                                         {"BtnFirstDates", "calendar-check", TrackingView::FirstDate},
                                         {"BtnLastDates", "clock-clockwise", TrackingView::LastDate}}) {
    QToolButton *button = row->Add(name, icon, [this, view = view] {
      // A click on the view already shown does nothing. Otherwise SelectLink moves the selection
      // to the column which the chosen link has in the new view, for instance from its hits to its
      // first date.
      if (view == shown_) return;
      ShowColumns(view);
      SelectLink();
    });
    button->setCheckable(true);
    button->setChecked(view == shown_);
    views->addButton(button);
  }
  return row;
}

/// Made anew each time: its pictures have the colours of then.
void TResultsPage::ToggleLegend() {
  // Closing deletes the window because of WA_DeleteOnClose. legend_ is a QPointer and becomes null
  // by itself, so the next call makes a new one.
  if (legend_) return void(legend_->close());
  emit PageWanted("nbpResultats", "tsResults"); // whose signs it explains
  QAction *action = menu_->findChild<QAction *>("TBXToggleLegend");
  legend_ = new TFormLegende(window());
  legend_->setAttribute(Qt::WA_DeleteOnClose);
  // The check mark is removed however the legend goes away, also when the user closes its window.
  // With the action as context, the connection ends if the action is destroyed first.
  connect(legend_, &QObject::destroyed, action, [action] { action->setChecked(false); });
  action->setChecked(true);
  legend_->show();
}

// What is shown

void TResultsPage::Entered() {
  ShowLegend();
  if (ActiveTab() == "tsStatistiques") return statistics_->Entered();
  if (ActiveTab() == "tsFranceRes") return map_->Entered();
  if (isOutdated_) ReadResults();
  aboutOpenings_->setVisible(WhyNoneWillCome(Workspace()).empty()); // else there are none
  if (!Workspace().Flags.GetAppFlag(AppFlag::Sending)) Workspace().Blacklists.ShowFates();
  LanguageChanged();
  // Posted, because the offer asks a question and waits for the answer, which shouldn't happen in
  // the middle of entering the page.
  PostOnce(this, "offer", [this] { OfferDownload(); });
}

/// The legend explains this list alone.
void TResultsPage::ShowLegend() {
  if (legend_) legend_->setVisible(isVisible() && ActiveTab() == "tsResults");
}

void TResultsPage::hideEvent(QHideEvent *event) {
  TMainPage::hideEvent(event);
  // A spontaneous event comes from the window system, for instance when the window is minimised;
  // the legend is then left alone. It is hidden when the program itself hides the page.
  if (!event->spontaneous()) ShowLegend();
}

void TResultsPage::KeepState() { dock_->KeepState(); }

std::string TResultsPage::HelpTopic() const {
  return ActiveTab() == "tsStatistiques" ? statistics_->HelpTopic() : TMainPage::HelpTopic();
}

/// Who looks for the results of a campaign for the first time is offered once to fetch them.
void TResultsPage::OfferDownload() {
  TCampaign &campaign = Workspace().Campaign;
  const TCampaignPreferences::TTracking &tracking = campaign.Preferences.Tracking;
  // The conditions are tested again in posted code, since the user may have gone elsewhere. Both
  // counts must be 0 to hold the offer back: with nobody reached but a SendCount of 1 it is still
  // made.
  if (!isVisible() || ActiveTab() != "tsResults" || !campaign.Content.TrackingActive || tracking.Id.empty() ||
      tracking.HelpAsked || !results_.IsEmpty() ||
      (campaign.ReachedCount() == 0 && campaign.Preferences.SendCount == 0)) // the service may know one that never left
    return;
  const bool wasDirty = campaign.IsDirty();
  // Noted before the question is asked, so that a refusal counts as well and the offer isn't
  // repeated.
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.HelpAsked = true; });
  campaign.SetDirty(wasDirty); // whoever looks has changed nothing
  const TAct act = AskAct(Workspace().Ask, {.text = Loc("qsHelpDownloadTRK"),
                                            .caption = Loc("qsDialogCaptionAttention"),
                                            .acts = {"qsDownloadNow"},
                                            .leave = "qsNotNow"});
  if (act) DownloadResults(Workspace());
}

// Reads nothing itself. A hidden page just keeps the flag for its next Entered; a visible one
// posts Entered, so that the code which sent the signal finishes first.
void TResultsPage::Outdated() {
  isOutdated_ = true;
  hits_->Outdated();
  if (isVisible()) PostOnce(this, "results", [this] { Entered(); });
}

/// What the list and its links say of the hits follows the results, whatever has become of the list since they came.
void TResultsPage::ReadResults() {
  TCampaign &campaign = Workspace().Campaign;
  const bool wasDirty = campaign.IsDirty();
  TCampaignResults results;
  TDataList marked = campaign.Recipients; // windows show the list itself meanwhile
  const uint64_t version = campaign.Recipients.Version();
  std::map<int32_t, int32_t> counts;
  bool isOther = false;
  // `judge` and `moved` are computed here, when the lambda is made, and not within the work that
  // may run behind the progress window.
  const auto read = [&, judge = UnsubscribeJudgeOf(Workspace()),
                     moved = NewKeysOf(Workspace().Recipients, Workspace().Folders.Blacklists)] {
    results.Load(campaign.ResultsFolder(), judge, moved);
    counts = CountByLink(results.Hits());
    // Empty results never touch the marks: isOther stays false and the copy is dropped.
    isOther = !results.IsEmpty() && MarkHits(marked, results.Hits());
  };
  const bool isLong = marked.IsLong() || FileSize(campaign.Folder + CampaignFile::TrackingResults) >= LongFile;
  try {
    if (isLong)
      Workspace().Ask.RunWithProgress(Loc("qsActionProgressLoadingTrackingCaption"), false,
                                      [&](TProgress &) { read(); });
    else read();
  } catch (const ETovarelle &error) {
    Workspace().Ask.Tell(error.what(), Picture::Error);
  }
  if (campaign.Recipients.Version() != version) return ReadResults(); // a send has ended meanwhile
  // Has to be compared before TakeOver replaces the old hits. Together with isOther it spares
  // regrouping, sorting and the map when nothing is new.
  const bool areOthers = results.Hits() != results_.Hits();
  results_.TakeOver(results);
  if (isOther) Workspace().Recipients.History.Follow([&] { TakeResults(campaign.Recipients, marked); });
  const TTrackedLinks links = campaign.Content.Links; // which changes meanwhile
  // counts[] gives 0 for a link without hits, so a link stored with 5 hits falls to 0 when the
  // results no longer have any for it. With empty results the stored numbers stay. Only links
  // whose number differs are written, which avoids needless changes to the message.
  for (const TTrackedLink &link : links.Items())
    if (const int32_t hits = counts[link.LinkId]; !results_.IsEmpty() && link.Hits != hits)
      campaign.Content.Change([&](TMessageRecords &message) { message.Links.SetHits(link.LinkId, hits); });
  // Marks and numbers that come from the files aren't edits of the user. A campaign that had
  // unsaved changes before stays unsaved.
  if (!wasDirty) campaign.SetDirty(false);
  if (isOther || areOthers) view_->Keys().RefreshKeys(); // groups may be by what people did
  // hasDates_ must be cleared before ShowColumns, or a view of dates would go on showing those of
  // the earlier results. Sorting follows after that, as the list may be sorted by these very
  // dates.
  isOutdated_ = hasDates_ = false;
  ShowColumns(shown_);
  if (isOther || areOthers) view_->Grid().SortResultsAgain();
  if (results_.IsEmpty()) distinct_->setChecked(false);
  if (distinct_->isChecked()) statistics_->Entered(); // it counts them anew
  if (areOthers) map_->ResultsRead();
}

/// Takes a second or two for a million hits.
void TResultsPage::CalculTrackingDate() {
  TDataList &recipients = Workspace().Campaign.Recipients;
  const auto dated =
      ChangedCopy(recipients, Workspace().Ask, [this](TDataList &copy) { results_.CalculTrackingDate(copy); });
  if (dated) TakeResults(recipients, *dated);
}

void TResultsPage::ShowColumns(TrackingView view) {
  shown_ = view;
  TCampaign &campaign = Workspace().Campaign;
  // The costly dates are made at the first view that needs them and kept until ReadResults clears
  // hasDates_. Going back to hits costs nothing.
  if (view != TrackingView::Hits && !hasDates_) {
    Workspace().Recipients.History.Follow([this] { CalculTrackingDate(); });
    hasDates_ = true;
  }
  TRecipientsGrid &grid = view_->Grid();
  grid.SetTrackedLinksColVisible(view);
  int position = 0;
  // Puts the columns of results at the front, in the order ResultColumns gives. `position`
  // advances only for fields that have a column: for fields 3, 8 and 5, where 8 has none, 3 goes
  // to place 0 and 5 to place 1.
  for (const int field : ResultColumns(campaign.Recipients, grid.ShownFields(), LinksOf(Workspace()), ChoiceOf(view)))
    if (TCol *col = grid.getColByField(field)) {
      grid.MoveCol(*col, position++);
      // Columns of other kinds are moved too, but keep the width they have.
      if (const ContentKind kind = campaign.Recipients.GetFieldContent(field);
          kind == ContentKind::TrackedLink || kind == ContentKind::Sent)
        col->SetWidth(MarkWidth);
      else if (kind == ContentKind::FirstHitDate || kind == ContentKind::LastHitDate) col->SetWidth(DateWidth);
    }
}

// Also called by Entered, so it refreshes what depends on settings and not just the texts.
void TResultsPage::LanguageChanged() {
  mapButton_->setVisible(ArePlacesShown(Workspace().Settings));
  Tabs().ReCreateTabs();
  view_->Grid().SetEmptyText(Loc("qsNobodyInResults"));
  ShowLinks();
}

void TResultsPage::ShowLinks() {
  std::vector<TLinkResult> links = LinksOf(Workspace());
  const bool isDistinct = distinct_->isChecked();
  // An empty map means that people aren't wanted or aren't counted yet; in both cases the grid
  // gets hits and is told so by areCounted.
  const std::map<int32_t, int64_t> people = isDistinct ? statistics_->DistinctHits() : std::map<int32_t, int64_t>();
  const bool areCounted = !people.empty(); // hits stay until then
  if (areCounted) links = CountPeople(std::move(links), people);
  links_->ShowLinks(std::move(links), areCounted);
  distinct_->setEnabled(!results_.IsEmpty());
  distinct_->setToolTip(
      QString::fromStdString(Loc(isDistinct ? "qsClicToDisplayCumulatedMode" : "qsClicToDisplayDistinctMode")));
  // One reason rules both the button and the menu item: an empty text means that results can be
  // fetched, any other greys them and becomes the tip of the button.
  const QString reason = QString::fromStdString(WhyNoResults(Workspace()));
  download_->setEnabled(reason.isEmpty());
  download_->setToolTip(reason);
  menu_->findChild<QAction *>("TBXItemUpdateResultats")->setEnabled(reason.isEmpty());
  ShowStatus();
}

/// Of the list: below a report or the map it would cover their end.
void TResultsPage::ShowStatus() {
  if (ActiveTab() != "tsResults") return;
  const TDataList &list = Workspace().Campaign.Recipients;
  // A reason why there are no results takes precedence over the counts. With no reason and an
  // empty list the status is cleared.
  std::string status = WhyNoResults(Workspace());
  if (status.empty() && list.GetCount())
    status = LocFormat("qsRecipientsCount", NumberText(list.GetCount())) + "   \u00B7   " +
             LocFormat("qsMarkedCount", NumberText(Workspace().Recipients.ResultsView.MarkedCount()));
  emit StatusChanged(QString::fromStdString(status));
}

// A link and its column are chosen together.

void TResultsPage::SelectLink() {
  const int row = links_->GetSelectedRow();
  // isSelecting_ is set while either selection moves the other; without it SelectLink and
  // SelectRowOfLink would call each other. The row may be -1 or beyond the end when nothing is
  // chosen or the links have changed.
  if (isSelecting_ || row < 0 || row >= std::ssize(links_->Links())) return;
  const std::string caption = ColumnOf(links_->Links()[static_cast<size_t>(row)].LinkId, ChoiceOf(shown_));
  const TCol *col = view_->Grid().getColByField(Workspace().Campaign.Recipients.Fields().FindByCaption(caption));
  // A column that is missing or hidden in this view can't be selected, and the old selection
  // stays.
  if (!col || !col->GetVisible()) return;
  isSelecting_ = true;
  view_->Grid().SelectCol(col->Position());
  view_->Grid().AdjustLeftCol(*col);
  isSelecting_ = false;
}

void TResultsPage::SelectRowOfLink() {
  const TRecipientsGrid &grid = view_->Grid();
  // When whole rows are selected there is no chosen column to follow, so the list of links keeps
  // its row.
  const TLinkResult *link =
      isSelecting_ || grid.GetSelectMode() == SelectMode::Rows ? nullptr : LinkOf(grid.GetSelectedCol());
  if (!link) return;
  isSelecting_ = true;
  // LinkOf returns a pointer into this same vector, so the difference is the index: the third link
  // gives row 2. Returning a copy from there would break this.
  links_->SetSelectedRow(static_cast<int>(link - links_->Links().data()));
  isSelecting_ = false;
}

// What is told of a cell

const TLinkResult *TResultsPage::LinkOf(const TCol *col) const {
  const TDataList &list = Workspace().Campaign.Recipients;
  if (!col || col->Field < 0 || col->Field >= list.GetfieldCount()) return nullptr;
  const std::string caption = list.getFieldCaption(col->Field);
  const bool isLink = list.GetFieldContent(col->Field) == ContentKind::TrackedLink;
  const std::string id(isLink ? std::string_view(caption) : LinkIdOfDateCaption(caption));
  for (const TLinkResult &link : links_->Links())
    if (std::to_string(link.LinkId) == id) return &link;
  return nullptr;
}

// Empty when the list has no field of this kind. The result is a view of text kept elsewhere, so
// use it before the list changes. The row isn't checked here.
std::string_view TResultsPage::FieldOf(int row, ContentKind kind) const {
  const int field = Workspace().Campaign.Recipients.GetFieldByContent(kind);
  return field < 0 ? "" : view_->Grid().GetRow(row).GetField(field);
}

void TResultsPage::ShowHint(const TCol *col, int row) {
  const TDataList &list = Workspace().Campaign.Recipients;
  std::string hint;
  // Comes first because FieldOf needs a real row. The hint then stays empty, as it does for a
  // column without anything to tell, and that removes the tip of the previous cell.
  if (row < 0) {
  } else if (const TLinkResult *link = LinkOf(col)) {
    hint = results_.Hint(FieldOf(row, ContentKind::Md5), link->LinkId, ArePlacesShown(Workspace().Settings));
  } else if (col && col->Field >= 0 && list.GetFieldContent(col->Field) == ContentKind::Sent) {
    hint = Loc(HintKeyOf(ReadSentState(FieldOf(row, ContentKind::Sent))));
  }
  view_->Grid().viewport()->setToolTip(PlainTip(QString::fromStdString(hint)));
}

void TResultsPage::ShowDetails(const TCol *col, int row) {
  const TLinkResult *link = LinkOf(col);
  if (!link) return;
  // Bounds the lines that are collected, so that such a person can't fill the window without end.
  constexpr int mostShown = 1000; // a program may load the picture of an opening a million times
  const THitHistory history = results_.GetHistoryHitOnLink(
      FieldOf(row, ContentKind::Md5), link->LinkId,
      {.MostLines = mostShown, .Ellipsis = true, .Places = ArePlacesShown(Workspace().Settings)});
  // A cell without hits opens no window.
  if (history.Count == 0) return;
  // The lambda runs later, when `link` may point into a list that was replaced, so the link itself
  // is copied.
  PostOnce(this, "details", [link = *link, email = Trim(FieldOf(row, ContentKind::Email)), history] {
    ShowHitDetails(link, email, history);
  });
}

/*
 * Shows the results of a campaign as web pages that are built when needed and served to a browser
 * inside the view. Entering, the repeat button and news of the sessions lead to Build, which notes
 * in made_ the State the report is made from; a later look builds again when that has changed. The
 * reporting panel announces each finished page, which enables its button and shows it if it is the
 * chosen one. Printing goes by the addresses of pages, exporting by the report object. An empty
 * made_ means that there is no report.
 */
#include "reports/statistics/windows/StatisticsView.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CountedLinks.h"
#include "campaign/SaveIt.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/ListFiles.h"
#include "exchange/PersonalMessage.h"
#include "message/HtmlReferences.h"
#include "reports/ResultsDownload.h"
#include "reports/statistics/windows/FormPrintMoreStats.h"
#include "reports/statistics/windows/ReportingForm.h"
#include "reports/statistics/windows/StatisticsPrint.h"
#include "routing/RoutingSessions.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "ui/FileDialogs.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QButtonGroup>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QStackedWidget>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <filesystem>

namespace {

constexpr const char *Made = "report/"; // where the pages of the report are served

struct TPageButton {
  ReportPage Page;
  const char *Name, *Icon;
};
// The list of links has no button here; the menus for printing and exporting offer it.
constexpr TPageButton PageButtons[] = {{ReportPage::Global, "BtnGlobal", "presentation-chart"},
                                       {ReportPage::Opens, "BtnOpens", "envelope-open"},
                                       {ReportPage::Clicks, "BtnClicks", "cursor-click"},
                                       {ReportPage::Links, "BtnLinks", "link-simple"}};

// Three types are fixed here, so "chart.svg" is image/svg+xml whatever the general lookup says;
// other extensions are left to that.
std::string TypeOf(const std::string &name) {
  const std::string extension = ExtensionOf(name);
  return extension == "svg"   ? "image/svg+xml"
         : extension == "css" ? "text/css"
         : extension == "js"  ? "text/javascript"
                              : NewExtToMimeType(extension);
}

/// As the first recipient of the list got it; without any the fields stay as they were written.
TPersonalMessage MessageOf(TSession &session) {
  const TDataList &list = session.Campaign.Recipients;
  return list.GetCount() ? TPersonalMessage(session, list.Get(0))
                         : TPersonalMessage(session, {}, BuildPurpose::HeatPicture);
}

/// Of outside pictures it shows the copies that lie in the campaign.
TMessageToPaint PageOf(const TPersonalMessage &message, const TCampaign &campaign) {
  constexpr std::string_view Pictures = "pictures/";
  const auto copyOf = [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    // Links and addresses that don't begin with http get no replacement. A picture gets one only
    // if its copy is on the disk.
    if (IsLink(place) || !BeginsNoCase(address, "http")) return {};
    const std::string file = campaign.Content.CacheFile(address);
    return FileExists(file) ? std::optional("file://" + file) : std::nullopt;
  };
  try {
    if (!message.HasHtml()) return {};
    const TPersonalMessage::TPage page = message.Page(std::string(Pictures));
    std::map<std::string, std::string> files;
    // The keys carry the same prefix that was given to Page, so a picture named "logo.png" is
    // found as "pictures/logo.png".
    for (const auto &picture : page.Pictures) files[std::string(Pictures) + picture.Name] = picture.File;
    // The map is captured by value, because the function is called after this one has returned.
    return {.Html = ChangeAddressesOf(page.Html, copyOf),
            .Folders = {campaign.Folder + "Html/"},
            .Files = [files](const std::string &path) -> std::optional<TContentFile> {
              // A path that isn't in the map and a file that can't be found any more both give
              // nothing.
              const auto file = files.find(path);
              const auto bytes = file == files.end() ? std::nullopt : ReadFileIfExists(file->second);
              return bytes ? std::optional(TContentFile{TypeOf(file->second), *bytes}) : std::nullopt;
            }};
  } catch (const ETovarelle &) {
    return {}; // a message that can't be built any more has a report all the same
  }
}

} // namespace

TStatisticsView::TStatisticsView(TWorkspace &workspace)
    : workspace_(workspace), texts_(new TFormTexts(this, "StatisticsView")), stack_(new QStackedWidget),
      browser_(new TIE4WebBrowser(PageKind::Program)), reporting_(new TReportingForm(workspace.Jobs)),
      message_(new QWidget), messageText_(Named<QLabel>("Message")), repeat_(Named<QPushButton>("BtnRepeat")) {
  setObjectName("StatisticsView");
  browser_->setObjectName("wbTrackingStats");
  browser_->SetExternal(MakeExternal());
  messageText_->setAlignment(Qt::AlignCenter);
  messageText_->setWordWrap(true);
  const auto centred = new QVBoxLayout(message_);
  centred->setSpacing(Space::Group);
  centred->addStretch(2);
  centred->addWidget(messageText_);
  centred->addWidget(repeat_, 0, Qt::AlignHCenter);
  centred->addStretch(3);
  for (QWidget *shown : std::initializer_list<QWidget *>{message_, reporting_, browser_}) stack_->addWidget(shown);

  const auto row = new TToolRow;
  MakeToolBar(*row);
  FillColumn(*this, {row, stack_});

  // Requests below this prefix go through Serve, so the list of links and the footers can be made
  // at the moment they are asked for, without being files.
  PageServer()->AddMade(Made, this, [this](const std::string &name) { return Serve(name); });
  // What a page wants to open in a new window goes to BrowseUrl, and the report stays in the view.
  browser_->OnNewWindow2([](const std::string &address) { BrowseUrl(address); });
  connect(reporting_, &TReportingForm::PageBuilt, this, [this](int page) { PageBuilt(static_cast<ReportPage>(page)); });
  // An empty problem stands for a stop by the person and gets a text of its own. Either way the
  // repeat button is offered.
  connect(reporting_, &TReportingForm::Ended, this, [this](bool done, const QString &problem) {
    if (!done)
      Tell(problem.isEmpty() ? Loc("qsReportStopped") : LocFormat("qsReportErrorMsg", problem.toStdString()), true);
    ShowCommands();
    emit ReportChanged();
  });
  connect(repeat_, &QPushButton::clicked, this, [this] { Build(CountMails()); });
  connect(&workspace.RoutingSessions, &TRoutingSessions::Changed, this, [this] {
    PostOnce(this, "sessions", [this] {
      // Looked at when the posted call runs, not when the sessions changed: the view may have been
      // hidden or the report dropped in between.
      if (!isVisible() || made_.empty()) return;
      // While it sends, the report stays as it is: somebody reads it.
      const bool isOther = (workspace_.RoutingSessions.WaitingPeople() > 0) != (waiting_ > 0);
      // Fewer people waiting is no reason by itself: from 500 to 200 nothing is built unless State
      // differs, from 200 to 0 it is.
      if (const TMails mails = CountMails(); isOther || made_ != State(mails)) Build(mails);
    });
  });
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    // The order matters. The run is given up before its files are removed, and DropBitmaps reads
    // the folder of the former campaign from made_, which therefore is cleared after it.
    reporting_->GiveUp();
    DropBitmaps();
    made_.clear();
    built_.clear();
    Tell("", false);
    emit ReportChanged();
    if (isVisible()) PostOnce(this, "enter", [this] { Entered(); });
  });
  // The language is part of State, so Entered finds the report outdated and builds it again in the
  // new one.
  texts_->OnLanguageChange = [this] {
    FillTexts();
    if (isVisible()) PostOnce(this, "enter", [this] { Entered(); });
  };
  texts_->Fill();
  FillTexts();
  Tell("", false);
}

TStatisticsView::~TStatisticsView() { DropBitmaps(); }

/// The pages show sharper forms of them, and they take more room than the campaign: they are there while it is open.
void TStatisticsView::DropBitmaps() const {
  if (made_.empty()) return;
  // The first line of made_ is the folder of the campaign the report was made for. The open
  // campaign may already be another one, so its folder can't be used here.
  const std::string folder = made_.substr(0, made_.find('\n')) + CampaignFolder::Tracking + "Report/";
  std::error_code ignored;
  // With the error code a file that can't be removed is passed over instead of throwing, which
  // matters as the destructor comes here too.
  for (const std::string &file : GetFiles(folder, "*.bmp")) std::filesystem::remove(file, ignored);
}

/// Templates lead to the help ("chm:topic") and to each other ("page:clicks").
void TStatisticsView::Follow(const std::string &address) {
  // Cuts off the four characters of "chm:" and takes at most 256 of the rest: "chm:opens" asks for
  // "opens". Posting lets the call from the page return first.
  if (address.starts_with("chm:")) PostOnce(this, "help", [name = address.substr(4, 256)] { ShowHelp(name); });
  // A page that isn't built yet is not followed, as there would be nothing to serve. An address
  // that fits no page is ignored.
  for (const ReportPage page : HtmlPages)
    if (address == "page:" + ExtractFilenameNoExt(TTrackingReport::FileOf(page)) && built_.contains(page))
      PostOnce(this, "page", [this, page] { ShowPage(page); });
}

// Commands

void TStatisticsView::MakeToolBar(TToolRow &row) {
  // The group is exclusive, so checking one button releases the others.
  const auto pages = new QButtonGroup(this);
  for (const TPageButton &known : PageButtons) {
    QToolButton *button = row.Add(known.Name, known.Icon, [this, page = known.Page] { ShowPage(page); });
    button->setCheckable(true);
    pages->addButton(button);
    pageButtons_[known.Page] = button;
  }
  row.AddStretch();
  const std::vector<TDocumentPage> list{{ReportPage::LinksList}};
  // Shown is called when the entry is chosen, so it gives the page and period of that moment. The
  // list is captured by value because it is local.
  AddMenu(row, "BtnPrint", "printer",
          {{"TBXPrintStats", [this] { Print({Shown()}); }},
           {"TBXPrintLinksList", [this, list] { Print(list); }},
           {"TBXPrintMore", [this] { PrintMore(); }}});
  AddMenu(row, "BtnExportWord", "file-doc",
          {{"TBXExportStatsRTFWordCurrent", [this] { Export({Shown()}, RtfForm::Word); }},
           {"TBXExportStatsRTFWordLinksList", [this, list] { Export(list, RtfForm::Word); }},
           {"TBXExportStatsRTFWordMore", [this] { ExportMore(RtfForm::Word); }}});
  AddMenu(row, "BtnExportSimple", "file-text",
          {{"TBXExportStatsRTFSimpleCurrent", [this] { Export({Shown()}, RtfForm::Simple); }},
           {"TBXExportStatsRTFSimpleLinksList", [this, list] { Export(list, RtfForm::Simple); }},
           {"TBXExportStatsRTFSimpleMore", [this] { ExportMore(RtfForm::Simple); }}});
}

/// The second entry is that of the list of links.
void TStatisticsView::AddMenu(TToolRow &row, const char *name, const char *icon,
                              const std::vector<std::pair<const char *, std::function<void()>>> &entries) {
  const auto menu = new QMenu(this);
  menu->setIcon(Icon(icon));
  for (const auto &[entry, run] : entries) {
    // The action joins the menu at once, so a count of 2 further down means that this is the
    // second entry.
    const auto action = menu->addAction("");
    action->setObjectName(entry);
    connect(action, &QAction::triggered, this, [this, run = run] { PostCommand(this, "command", run); });
    (menu->actions().size() == 2 ? listCommands_ : pageCommands_).push_back(action);
  }
  row.Add(name, menu);
}

void TStatisticsView::FillTexts() {
  // The titles come from the report's class, so buttons and pages use the same words. They have to
  // be fetched again when the language changes.
  for (const auto &[page, button] : pageButtons_)
    button->setText(QString::fromStdString(TTrackingReport::GetHtmlPageTitle(page)));
}

// Goes by the campaign as it is now, not by the finished report. A campaign without links counts
// as having none for the list, since none_of holds for an empty range.
std::set<ReportPage> TStatisticsView::EmptyPages() const {
  const TMessageContent &content = workspace_.Campaign.Content;
  std::set<ReportPage> empty;
  if (!content.OpenTracking) empty.insert(ReportPage::Opens);
  if (std::ranges::none_of(content.Links.Items(),
                           [&](const TTrackedLink &link) { return CountsInResults(content, link); }))
    empty.insert(ReportPage::LinksList);
  return empty;
}

// Brings buttons and menus in line with built_, made_, page_ and the panel, so it is called after
// each change of these. A page can be opened as soon as it is built, while the others are still in
// work; printing and exporting wait for the end. The list of links needs no report, because Report
// can make one from the campaign's setup.
void TStatisticsView::ShowCommands() {
  const std::set<ReportPage> empty = EmptyPages();
  for (const auto &[page, button] : pageButtons_) {
    button->setEnabled(built_.contains(page) && !empty.contains(page));
    button->setChecked(page == page_);
  }
  // Build fills made_ when it starts, so that alone doesn't say that the report is finished.
  const bool isMade = !made_.empty() && !reporting_->IsRunning();
  for (QAction *command : pageCommands_) command->setEnabled(isMade);
  for (QAction *command : listCommands_)
    command->setEnabled(!empty.contains(ReportPage::LinksList) && !reporting_->IsRunning());
}

// The report

/// None when nobody would tell.
std::optional<int64_t> TStatisticsView::CountComplaints() const {
  workspace_.Blacklists.Load();
  // No value is not the same as zero complaints, and State keeps the two apart by writing -1 for
  // it.
  if (!workspace_.Blacklists.HearsOfComplaints()) return {};
  return workspace_.Blacklists.GetCampaignAbusesCount().All;
}

/// The platform counts whom mail servers refused at once, and names them when its bounces are collected. To whom it could
/// hand the message over, that may still come back as mail.
int64_t TStatisticsView::CountReturned() const {
  workspace_.Blacklists.Load();
  const TBlacklists::TPeopleOfCampaign known = workspace_.Blacklists.GetCampaignNPAICount();
  // Those already named by the platform are in the first number and are taken off the second. With
  // 10 known, 4 of them by the platform, and 7 unreached it is 10 + 3 = 13. If fewer are unreached
  // than named, nothing is taken away.
  return known.All + std::max(workspace_.RoutingSessions.UnreachedPeople() - known.ByPlatform, 0);
}

// One text of the things a report depends on, compared as a whole. The folder must stay first and
// be followed by a line break, because DropBitmaps reads it from there. The number of people
// waiting is left out; callers compare it with waiting_ themselves.
std::string TStatisticsView::State(const TMails &mails) const {
  const TCampaign &campaign = workspace_.Campaign;
  const std::string results = campaign.Folder + CampaignFile::TrackingResults;
  std::string state = campaign.Folder + "\n" + std::to_string(FileTime(results)) + "\n" + InterfaceLanguage() + "\n" +
                      campaign.Preferences.StartSendCmp + "\n" + std::to_string(campaign.ReachedCount()) + "\n" +
                      std::to_string(campaign.Preferences.Routing.Use) + "\n" +
                      std::to_string(FileTime(workspace_.Folders.Blacklists + BesideLists::Unsettled)); // who is meant
  for (const int64_t count : {mails.Returned, mails.Complaints.value_or(-1)}) state += "\n" + std::to_string(count);
  // A changed address, kind or number of an active link makes the report outdated, even if no new
  // hits have come.
  for (const TMapHitRec &link : ActiveHits(LinksOf(workspace_), campaign.Content.Links))
    state += "\n" + std::to_string(link.LinkId) + std::to_string(static_cast<int>(link.Kind)) + link.Address;
  return state;
}

void TStatisticsView::Entered() {
  if (workspace_.Campaign.Preferences.Routing.Use) workspace_.RoutingSessions.Ask();
  const std::string folder = workspace_.Campaign.ResultsFolder();
  // A results file no longer than its header and two more characters holds no hits. Then the old
  // report is dropped and a message is shown instead.
  if (folder.empty() ||
      FileSize(folder + CampaignFile::TrackingResults) <= static_cast<int64_t>(StoredHitsHeader.size() + 2)) {
    reporting_->GiveUp();
    made_.clear();
    built_.clear();
    // A reason why no results can come goes before the other texts, even if people were reached.
    const std::string why = WhyNoneWillCome(workspace_);
    // Whom the platform is still to write to counts as reached.
    const int reached = workspace_.RoutingSessions.HasScheduled()
                            ? 0
                            : workspace_.Campaign.ReachedCount() - workspace_.RoutingSessions.WaitingPeople();
    // With 100 reached and 30 of them waiting, the text speaks of 70. At zero or below it only
    // says that there are no results.
    const std::string none = reached > 0 ? LocFormat("qsReportNoHits", reached) : Loc("qsReportNoResults");
    Tell(why.empty() ? none : why, false);
  } else if (const TMails mails = CountMails();
             made_ != State(mails) || waiting_ != workspace_.RoutingSessions.WaitingPeople()) {
    // On entering, each change in the number waiting counts, not only that from some to none.
    // Build updates the commands itself, so the call below isn't needed.
    return Build(mails);
  }
  ShowCommands();
}

void TStatisticsView::Build(const TMails &mails) {
  // Comes before State and the setup are read, so that both see what it brings into the campaign.
  emit workspace_.Campaign.FlushEdits();
  built_.clear();
  ++builds_;
  // Noted at the start, so a change that comes while the report is being made is noticed at the
  // next comparison.
  made_ = State(mails);
  const TCampaign &campaign = workspace_.Campaign;
  TReportSetup setup = SetupOf(workspace_);
  waiting_ = workspace_.RoutingSessions.WaitingPeople();
  // Whoever is still waiting hasn't got the message: 1000 recipients with 200 waiting count as
  // 800. It never falls below zero.
  setup.CampaignEmailCount = std::max<int64_t>(setup.CampaignEmailCount - waiting_, 0);
  setup.NPAI = mails.Returned;
  setup.Abuses = mails.Complaints;
  // The opens page has its button disabled without open tracking, so the first page takes its
  // place.
  if (page_ == ReportPage::Opens && !campaign.Content.OpenTracking) page_ = ReportPage::Global;
  stack_->setCurrentWidget(reporting_);
  const TPersonalMessage message = MessageOf(workspace_);
  for (TMapHitRec &link : setup.Links) link.Address = message.Fill(link.Address); // as the picture has it
  reporting_->Execute(std::move(setup), PageOf(message, campaign));
  // After Execute, because the commands depend on whether the panel is running.
  ShowCommands();
}

void TStatisticsView::PageBuilt(ReportPage page) {
  built_.insert(page);
  ShowCommands();
  // Only the chosen page comes to the front. Those finished later just get their buttons enabled
  // and don't take the reader away.
  if (page == page_) ShowPage(page);
}

void TStatisticsView::Tell(const std::string &text, bool canRepeat) {
  // With made_ empty the next entry builds again, as State is never empty. Without the repeat
  // button both are left to the caller.
  if (canRepeat) {
    built_.clear();
    made_.clear();
  }
  messageText_->setText(QString::fromStdString(text));
  repeat_->setVisible(canRepeat);
  stack_->setCurrentWidget(message_);
  ShowCommands();
}

// Gives the people of each link by its number, or nothing while there is no finished report or the
// parameters have changed, so that outdated counts aren't passed on.
std::map<int32_t, int64_t> TStatisticsView::DistinctHits() const {
  std::map<int32_t, int64_t> people;
  if (made_.empty() || reporting_->IsRunning() || ParamsChanged()) return people;
  const TReportFigures &figures = reporting_->Report()->Figures();
  // Links and their counts lie in two lists of the same order, so one index serves both.
  for (size_t i = 0; i < figures.Links.size(); ++i)
    people[figures.Links[i].LinkId] = figures.Counts.Links[i].PeopleEver;
  return people;
}

// Pages

std::shared_ptr<const TTrackingReport> TStatisticsView::Report() const {
  // While a report is being made this is already the new one, not the one before. Without any, a
  // fresh object with just the setup is enough for the list of links and the footers.
  if (!made_.empty()) return reporting_->Report();
  return std::make_shared<const TTrackingReport>(SetupOf(workspace_));
}

/// Each report has a folder of its own there: the browser would show the pictures of the one before.
std::string TStatisticsView::Served(const std::string &file) const {
  // In the third build, "footers-12" becomes "report/3/footers-12".
  return Made + std::to_string(builds_) + "/" + file;
}

std::string TStatisticsView::AddressOf(const TDocumentPage &page) const {
  return Served(TTrackingReport::FileOf(page.Page) + "?period=" + std::to_string(page.Period));
}

TDocumentPage TStatisticsView::Shown() const {
  const auto period = periods_.find(page_);
  // A page without an entry in periods_ has no choice of period and gets 0.
  return {page_, period == periods_.end() ? 0 : period->second};
}

void TStatisticsView::ShowPage(ReportPage page) {
  // Kept beyond this report: the next build shows the same page again as soon as it is there. It
  // is set first because ShowCommands and Shown read it.
  page_ = page;
  ShowCommands();
  browser_->Navigate2(AddressOf(Shown()));
  stack_->setCurrentWidget(browser_);
}

/// Only what the report has written, and what is made for printing.
std::optional<TContentFile> TStatisticsView::Serve(const std::string &path) const {
  // Drops the number of the build: "3/footers-12" becomes "footers-12". Without a slash, find
  // gives npos, and adding 1 makes it 0, so the whole name is kept. An address of an earlier build
  // thus gets the current report.
  const std::string name = path.substr(path.find('/') + 1);
  const auto report = Report();
  constexpr std::string_view Footers = "footers-";
  const std::string folder = report->Setup().OutputPath, file = folder + name;
  try {
    if (name == TTrackingReport::FileOf(ReportPage::LinksList)) return TContentFile{"text/html", report->LinksList()};
    if (name.starts_with(Footers))
      return TContentFile{"text/html", report->Footers(static_cast<int>(converttoint(name.substr(Footers.size()))))};
    // A name with ".." in it could lead out of the report's folder, so the place is checked before
    // the file is read.
    if (!IsInside(file, folder) || !FileExists(file)) return {};
    return TContentFile{TypeOf(name), ReadFile(file)};
  } catch (const EFileError &) {
    // The file may vanish between the check and the reading; that is answered like a missing one.
    return {};
  }
}

std::shared_ptr<TIEExternalAutoObject> TStatisticsView::MakeExternal() {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  external->AddMethod("PeriodChanged", [this](TPageCall &call) {
    // Only remembers the choice for the pages that have one; Shown uses it for the next display,
    // print or export. The number comes from the page and is clamped to the list: if there were 5
    // periods, 7 would become 4 and -1 would become 0.
    if (const auto period = periods_.find(page_); period != periods_.end())
      period->second = static_cast<size_t>(std::clamp<int>(call[0].Integer(), 0, std::size(ChartPeriods) - 1));
    return "";
  });
  external->AddMethod("WebClick", [this](TPageCall &call) {
    Follow(call[0].Text());
    return "";
  });
  external->AddMethod("loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  return external;
}

// Printing and exporting

void TStatisticsView::Print(const std::vector<TDocumentPage> &pages, const std::string &pdf) {
  if (pages.empty()) return;
  std::vector<std::string> addresses;
  for (const TDocumentPage &page : pages) addresses.push_back(AddressOf(page));
  // No pointer is kept, since the object deletes itself and otherwise goes with this view. The
  // function for the footers is called later, when the sheets have been counted.
  const auto print = new TStatisticsPrint(
      this, workspace_.Campaign.Name(), addresses,
      [this](int sheets) { return Served("footers-" + std::to_string(sheets)); }, pdf);
  connect(print, &TStatisticsPrint::Failed, this, [this](const QString &problem) {
    // Posted, because the signal can come from within a callback of the browser and the message
    // should not hold that up. The text is copied for the same reason.
    PostOnce(this, "tell", [this, problem] { workspace_.Ask.Tell(problem.toStdString(), Picture::Error); });
  });
}

void TStatisticsView::PrintMore() {
  TFormPrintMoreStats dialog(TFormPrintMoreStats::Purpose::Print, periods_, EmptyPages());
  if (dialog.ShowModal() == Modal::Ok) Print(dialog.Chosen());
}

void TStatisticsView::ExportMore(RtfForm form) {
  TFormPrintMoreStats dialog(TFormPrintMoreStats::Purpose::Export, periods_, EmptyPages());
  if (dialog.ShowModal() == Modal::Ok) Export(dialog.Chosen(), form);
}

void TStatisticsView::Export(const std::vector<TDocumentPage> &pages, RtfForm form) {
  const bool isWord = form == RtfForm::Word;
  // The mask is expected to begin with "*.", so that "*.doc" gives "doc".
  const std::string mask = Loc(isWord ? "qsDOCEXT" : "qsRTFExt"), all = Loc("qsAllExt"), extension = mask.substr(2);
  const std::string name =
      pages.size() > 1 ? Loc("qsReportAllinOne") : TTrackingReport::GetHtmlPageTitle(pages[0].Page);
  // Text and mask alternate between bars, as in "Documents (*.doc)|*.doc|All (*.*)|*.*".
  TFileDialog dialog{.filter = Loc(isWord ? "qsRTFWORDFILES" : "qsRtfSimpleFiles") + " (" + mask + ")|" + mask + "|" +
                               Loc("qsAllFiles") + " (" + all + ")|" + all,
                     .save = true,
                     .start = GetMyDocsFolder() + workspace_.Campaign.Name() + ", " + name + "." + extension,
                     .defaultExtension = extension};
  // Asked before the document is made, so a cancelled dialog costs no work.
  const auto file = OpenSaveFileDialog(this, dialog);
  if (!file) return;
  std::string document;
  // Holding the pointer keeps this report alive during the export, even if another build replaces
  // it in the panel.
  const auto report = Report();
  try {
    workspace_.Ask.RunWithProgress(Loc("qsReportExportingMessage"), true, [&](TProgress &progress) {
      document = ExportPages(*report, pages, form, TChartPainter(), progress);
    });
  } catch (const EAbort &) {
    // The person stopped it. The file is written only after the export, so nothing is left half
    // done and nothing needs telling.
    return;
  } catch (const ETovarelle &error) {
    return workspace_.Ask.Tell(error.what(), Picture::Error);
  }
  // The offer to open the file comes only when saving succeeded.
  if (SaveIt(*file, document, workspace_.Ask) &&
      AskAct(workspace_.Ask, {.text = Loc("qsWannaOpenResult"), .acts = {"qsOpen"}, .leave = "qsClose"}))
    BrowseUrl(*file);
}

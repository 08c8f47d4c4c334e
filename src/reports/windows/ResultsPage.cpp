#include "reports/windows/ResultsPage.h"
#include "base/Errors.h"
#include "data/ColumnNames.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/MergedCampaign.h"
#include "reports/ResultsDownload.h"
#include "reports/statistics/windows/StatisticsView.h"
#include "reports/windows/LinkResultsGrid.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/DrawHintZone.h"
#include "ui/DrawTab.h"
#include "ui/Icons.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/WaitForm.h"
#include "workspace/Workspace.h"
#include <QButtonGroup>
#include <QSplitter>
#include <QToolButton>
#include <QVBoxLayout>

namespace {
constexpr int MarkWidth = 60, DateWidth = 150; // of columns of links
}

TResultsPage::TResultsPage(TWorkspace &workspace)
    : TMainPage("ResultsPage", workspace), view_(new TRecipientsView(workspace, true)), links_(new TLinkResultsGrid),
      download_(new QToolButton), statistics_(new TStatisticsView(workspace)) {
  const auto hint = new TDrawHintZone(this); // shows itself: without a parent as a window
  hint->setObjectName("hzResults");
  const auto splitter = new QSplitter(Qt::Vertical);
  splitter->addWidget(view_);
  splitter->addWidget(links_);
  splitter->setStretchFactor(0, 1);
  splitter->setSizes({600, 170});
  splitter->setChildrenCollapsible(false);
  const auto content = new QWidget;
  const auto column = new QVBoxLayout(content);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(MakeToolBar());
  column->addWidget(hint);
  column->addWidget(splitter, 1);
  AddTab(content, "tsResults");
  AddTab(new QWidget, "tsFranceRes");
  Tabs().setTabEnabled(Tabs().count() - 1, false); // nothing makes it yet
  AddTab(statistics_, "tsStatistiques");
  TradControls();

  connect(&view_->Grid(), &TCustomGrille::MouseOverCell, this, &TResultsPage::ShowHint);
  connect(&workspace.Campaign, &TCampaign::Opened, this, &TResultsPage::Outdated);
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, &TResultsPage::Outdated);
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (changes & (TMessageContent::LinksChanged | TMessageContent::TrackingChanged)) Outdated();
  });
  connect(&workspace.Campaign, &TCampaign::PreferencesChanged, this, &TResultsPage::ShowLinks);
}

QWidget *TResultsPage::MakeToolBar() {
  const auto row = new TToolRow;
  download_->setObjectName("BtnDownload");
  download_->setIcon(Icon("cloud-arrow-down"));
  connect(download_, &QToolButton::clicked, this,
          [this] { PostOnce(this, "download", [this] { DownloadResults(); }); });
  row->Add(download_);
  row->AddStretch();
  const auto views = new QButtonGroup(this);
  for (QToolButton *button : {MakeViewButton("BtnHits", "check-circle", TrackingView::Hits),
                              MakeViewButton("BtnFirstDates", "calendar-check", TrackingView::FirstDate),
                              MakeViewButton("BtnLastDates", "clock-clockwise", TrackingView::LastDate)}) {
    views->addButton(button);
    row->Add(button);
  }
  return row;
}

QToolButton *TResultsPage::MakeViewButton(const char *name, const char *icon, TrackingView view) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setIcon(Icon(icon));
  button->setCheckable(true);
  button->setChecked(view == shown_);
  connect(button, &QToolButton::clicked, this, [this, view] { ShowColumns(view); });
  return button;
}

// What is shown

void TResultsPage::Entered() {
  if (ActiveTab() == "tsStatistiques") return statistics_->Entered();
  if (isOutdated_) ReadResults();
  ShowLinks(); // in the language of now
}

void TResultsPage::Outdated() {
  isOutdated_ = true;
  if (isVisible()) PostOnce(this, "results", [this] { Entered(); });
}

void TResultsPage::ReadResults() {
  isOutdated_ = hasDates_ = false;
  try {
    results_.Load(Workspace().Campaign.Folder);
  } catch (const ETovarelle &error) {
    Workspace().Ask.Tell(error.what(), Picture::Error);
  }
  ShowColumns(shown_);
}

void TResultsPage::ShowColumns(TrackingView view) {
  shown_ = view;
  TCampaign &campaign = Workspace().Campaign;
  if (view != TrackingView::Hits && !hasDates_) {
    const bool wasDirty = campaign.IsDirty();
    results_.CalculTrackingDate(campaign.Recipients);
    if (!wasDirty) campaign.SetDirty(false); // the dates are the results', not the person's
    hasDates_ = true;
  }
  TRecipientsGrid &grid = view_->Grid();
  grid.SetTrackedLinksColVisible(view);
  const HitColumns choice = view == TrackingView::Hits        ? HitColumns::Counts
                            : view == TrackingView::FirstDate ? HitColumns::FirstDates
                                                              : HitColumns::LastDates;
  const auto links = UpdateLinksResults(campaign.Content.Links, campaign.Content.OpenTracking);
  int position = 0;
  for (const int field : ResultColumns(campaign.Recipients, grid.ShownFields(), links, choice))
    if (TCol *col = grid.getColByField(field)) {
      grid.MoveCol(*col, position++);
      if (const ContentKind kind = campaign.Recipients.GetFieldContent(field); kind == ContentKind::TrackedLink)
        col->SetWidth(MarkWidth);
      else if (kind == ContentKind::FirstHitDate || kind == ContentKind::LastHitDate) col->SetWidth(DateWidth);
    }
}

void TResultsPage::ShowLinks() {
  const TCampaign &campaign = Workspace().Campaign;
  links_->ShowLinks(UpdateLinksResults(campaign.Content.Links, campaign.Content.OpenTracking));
  download_->setEnabled(campaign.IsOpen() && !campaign.Preferences.Tracking.Id.empty());
}

void TResultsPage::ShowHint(const TCol *col, int row) {
  const TDataList &list = Workspace().Campaign.Recipients;
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  QString hint;
  if (col && row >= 0 && col->Field >= 0 && md5 >= 0) {
    const std::string caption = list.getFieldCaption(col->Field);
    const bool isLink = list.GetFieldContent(col->Field) == ContentKind::TrackedLink;
    const std::string link(isLink ? std::string_view(caption) : LinkIdOfDateCaption(caption));
    if (!link.empty())
      hint = QString::fromStdString(
          results_.Hint(view_->Grid().GetRow(row).GetField(md5), static_cast<int32_t>(converttoint(link))));
  }
  view_->Grid().viewport()->setToolTip(hint);
}

// New results

void TResultsPage::DownloadResults() {
  TWorkspace &workspace = Workspace();
  TCampaign &campaign = workspace.Campaign;
  if (campaign.Preferences.Version < TCampaignPreferences::CurrentVersion)
    return workspace.Ask.Tell(Loc("qsDownloadOldCmpVer"), Picture::Stopped);
  emit campaign.FlushEdits();
  if (campaign.IsDirty() && !workspace.Campaigns.SaveCampaign()) return;
  if (campaign.Preferences.Tracking.Id.empty()) return; // it was saved as another one
  TDownloadTrackingResult result;
  std::string problem;
  {
    const TFlagged importing(workspace.Flags, AppFlag::Importing); // nobody else watches or writes the files
    TWaitForm(Loc("qsCheckTrackingRights"), true).Run([&](TJobProgress onProgress, std::function<void()> onEnd) {
      return StartDownloadTrackingResults(workspace.Jobs, DownloadOfOpenCampaign(workspace, workspace.Tracking),
                                          {.OnEnd =
                                               [&result, onEnd = std::move(onEnd)](TDownloadTrackingResult &ended) {
                                                 result = std::move(ended);
                                                 onEnd();
                                               },
                                           .OnProgress = std::move(onProgress)});
    });
    const bool mayHaveMerged =
        result.Counters.Hits > 0 || result.Code == DownloadCode::Failed || result.Code == DownloadCode::Stopped;
    try {
      if (mayHaveMerged) TakeMergedResults(campaign, workspace.Recipients);
    } catch (const ETovarelle &error) {
      problem = error.what();
    }
  }
  if (!problem.empty()) return workspace.Ask.Tell(LocFormat("qsOpenCampaignError", problem), Picture::Error);
  const TDownloadReport report = ReportOf(result);
  workspace.Ask.Tell(report.Text, report.Success ? Picture::Information : Picture::Error);
}

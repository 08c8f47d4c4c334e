// The page of the results: who opened the message and clicked which link, and when.
#pragma once
#include "recipients/windows/RecipientsGrid.h"
#include "reports/CampaignResults.h"
#include "shared/Loc.h"
#include "workspace/windows/MainPage.h"

class QToolButton;
class TLinkResultsGrid;
class TRecipientsView;
class TStatisticsView;

class TResultsPage : public TMainPage {
  Q_OBJECT
public:
  explicit TResultsPage(TWorkspace &workspace);
  void Entered() override;

private:
  QWidget *MakeToolBar();
  QToolButton *MakeViewButton(const char *name, const char *icon, TrackingView view);
  /// What is shown may be another campaign's now: it is read again once somebody looks at it.
  void Outdated();
  void ReadResults();
  void ShowColumns(TrackingView view);
  void ShowLinks();
  void ShowHint(const TCol *col, int row);
  void DownloadResults();

  TRecipientsView *view_;
  TLinkResultsGrid *links_;
  QToolButton *download_;
  TStatisticsView *statistics_;
  TCampaignResults results_;
  TrackingView shown_ = TrackingView::Hits;
  bool isOutdated_ = true, hasDates_ = false;
  TLanguageObserver languageObserver_{[this] { ShowLinks(); }};
};

// The page of the results: who opened the message and clicked which link, and when.
#pragma once
#include "recipients/windows/RecipientsGrid.h"
#include "reports/CampaignResults.h"
#include "reports/LinkResults.h"
#include "shared/Loc.h"
#include "workspace/windows/MainPage.h"
#include <QPointer>

class QToolButton;
class TFormDock;
class TFormLegende;
class TFormMapFrance;
class THitBar;
class TLinkResultsGrid;
class TRecipientsView;
class TStatisticsView;

class TResultsPage : public TMainPage {
  Q_OBJECT
public:
  explicit TResultsPage(TWorkspace &workspace);
  void Entered() override;
  void KeepState() override;
  std::string HelpTopic() const override;
  std::vector<QMenu *> Menus() override { return {menu_}; }
  std::vector<QAction *> EditActions() override;

protected:
  void hideEvent(QHideEvent *event) override;

private:
  void MakeMenu();
  void MakePopup();
  QAction *AddCommand(const char *name, const char *icon, std::function<void()> run);
  QWidget *MakeToolBar();
  /// What is shown may be another campaign's now: it is read again once somebody looks at it.
  void Outdated();
  /// Reads results that another program has brought.
  void SortByHits(TrackingView view);
  void ReadResults();
  void CalculTrackingDate();
  void ShowColumns(TrackingView view);
  void LanguageChanged();
  void ShowLinks();
  void ShowStatus();
  void OfferDownload();
  void SelectLink();
  void SelectRowOfLink();
  /// The link whose hits or dates the column holds.
  const TLinkResult *LinkOf(const TCol *col) const;
  std::string_view FieldOf(int row, ContentKind kind) const;
  void ShowHint(const TCol *col, int row);
  void ShowDetails(const TCol *col, int row);
  void ToggleLegend();
  void ShowLegend();

  QMenu *menu_, *devTools_;
  TRecipientsView *view_;
  THitBar *hits_; // of one person
  TFormDock *dock_;
  TLinkResultsGrid *links_;
  QWidget *aboutOpenings_;            // a tip
  QToolButton *download_, *distinct_; // the list of links counts hits, or people
  QToolButton *mapButton_;
  TStatisticsView *statistics_;
  TFormMapFrance *map_;
  QPointer<TFormLegende> legend_;
  TCampaignResults results_;
  TrackingView shown_ = TrackingView::Hits;
  bool isOutdated_ = true, hasDates_ = false, isSelecting_ = false;
  TLanguageObserver languageObserver_{[this] { LanguageChanged(); }};
};

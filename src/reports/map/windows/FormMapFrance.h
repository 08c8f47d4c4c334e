// The tab "Map" of the results: the map with its tool bar, and the menu "Map..." that places hits on it. A selection
// there marks the people whose hits it holds, in the list that the results page shows.
#pragma once
#include "reports/PlacedHits.h"
#include "reports/map/MapOptions.h"
#include "shared/Loc.h"
#include <QWidget>
#include <functional>

class QLabel;
class QMenu;
class QToolButton;
class TCampaignResults;
class TFormTexts;
class TMapView;
class TRecipientsGrid;
class TToolRow;
class TWorkspace;

class TFormMapFrance : public QWidget {
  Q_OBJECT
public:
  /// `results` are read by the page, which says so before it is asked for them.
  TFormMapFrance(TWorkspace &workspace, TRecipientsGrid &grid, const TCampaignResults &results);
  ~TFormMapFrance() override;

  /// "Cartographier...": whose hits are placed.
  QMenu *PlacesMenu() const { return places_; }
  /// The tab came into view.
  void Entered();
  /// The list is another one: nothing stays placed or selected.
  void RazAll();
  /// There are others now: what is placed follows them.
  void ResultsRead();
  /// Places the hits of these people and of nobody else.
  void PlacePeople(const std::vector<TRow> &people);

  /// "Plus...": choosing people by what they did. Without it the command is disabled.
  std::function<void()> OnMore;

signals:
  /// People are to see the map, or the list with its new marks.
  void MapWanted();
  void ListWanted();
  /// The results are needed, perhaps for the first time.
  void ResultsWanted();
  void StatusChanged(const QString &status);

private:
  enum class Places { Selection = 0, Marked = 1, All = 2, Link = 3, People = 4 };
  struct TPlaced {
    Places Which;
    TPlacedHits::TChoice Choice;
  };
  void MakePlacesMenu();
  void MakeToolBar();
  void MakeTargetMenu();
  QToolButton *AddButton(const char *name, const char *icon, std::function<void()> run);
  QAction *AddCommand(QMenu &menu, const char *name, std::function<void()> run);
  /// Reads the map when it is first needed; false when it can't be read, which the tab tells.
  bool InitMap();
  void FillViewMenu(QMenu &menu, const std::string &node);
  void LanguageChanged();

  void PrepareLinks();
  void PrepareViews();
  void AddResults2Map(Places places, int32_t link = 0);
  /// False when the person stops it: then all stays as it is.
  bool Place(const std::vector<TPlaced> &added, bool replace);
  std::string NameOf(const TPlaced &placed) const;
  std::string Legend() const;
  void RazRez();
  void MarkTargeted();
  void SetTarget(int target);
  void OnApplyPrefs(const TMapOptions &options);
  void ShowPrefs();
  void ExportPicture();
  void PrintMap();
  void ShowState();
  void TellStatus(const QString &nearestTown);

  TWorkspace &workspace_;
  TRecipientsGrid &grid_;
  const TCampaignResults &results_;
  TMapOptions options_;
  std::unique_ptr<TPlacedHits> hits_; // none before the map was read
  std::vector<TPlaced> placed_;       // what people have chosen
  TMapView *map_ = nullptr;
  QMenu *places_, *views_, *targets_;
  std::vector<QAction *> links_;
  TToolRow *toolBar_;
  QLabel *hint_; // why the map is empty, or isn't there
  TFormTexts *texts_;
};

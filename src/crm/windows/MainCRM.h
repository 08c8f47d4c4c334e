// The contact manager: everybody who was ever written to, found by criteria, put into groups, sent to a campaign.
#pragma once
#include "crm/ContactList.h"
#include "crm/Filters.h"
#include "ui/TradForm.h"
#include <QPointer>

class QAction;
class QLabel;
class QMenu;
class QSplitter;
class QStackedWidget;
class QToolButton;
class TContactCommands;
class TContactPanel;
class TContactsGrid;
class TSeekBar;
class TSortMenu;
class TToolRow;
class TViewFilter;
class TWorkspace;

class TMainCRM : public TTradForm {
  Q_OBJECT
public:
  /// The history goes on when the window is opened again.
  TMainCRM(TWorkspace &workspace, TContactHistory &history);
  ~TMainCRM() override;
  /// False, after a word about why, when the store can't be opened.
  bool Open();

protected:
  void done(int result) override;
  void closeEvent(QCloseEvent *event) override;

private:
  // The window
  void MakeWindow();
  void AddWindowCommands();
  QMenu *MakeColumnMenu();
  QWidget *MakeTools();
  void MakeGrid();
  QWidget *MakeTable();
  void LoadPreferences();
  void SavePreferences();

  /// Those of campaigns in the store that were brought since.
  void BringLaterHits();

  // What is shown
  void Reload(bool isFirst = false);
  void ShowRows();
  void ShowContact();
  void GroupsChanged();
  void UpdateStatusBar();
  void Update();
  void CommandDone();

  void ShowFilters();
  /// False when the person wants to complete contacts without address first.
  bool MayLeave();
  bool MayClose();

  TWorkspace &workspace_;
  TContactHistory &history_;
  TCRM crm_;
  TCrmGroups groups_{crm_};
  TCrmFilters filters_{crm_};
  TContactList contacts_{crm_, groups_};
  TContactsGrid *grid_ = nullptr;
  TContactPanel *panel_ = nullptr;
  TContactCommands *commands_ = nullptr;
  QSplitter *splitter_ = nullptr;
  QStackedWidget *table_ = nullptr;
  TSeekBar *seekBar_ = nullptr;
  TSortMenu *sortMenu_ = nullptr;
  QLabel *count_ = nullptr, *marked_ = nullptr;
  QPointer<TViewFilter> filterWindow_;
  QTimer *selected_ = nullptr;
  bool isLoaded_ = false, showsPanel_ = true;
};

/// Opens it before the main window and returns when it was closed.
void ShowCRMModule(TWorkspace &workspace, TContactHistory &history);

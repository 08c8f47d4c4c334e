// The contact manager: everybody who was ever written to, found by criteria, put into groups, sent to a campaign.
#pragma once
#include "crm/ContactList.h"
#include "crm/Filters.h"
#include "exchange/sheets/ListSources.h"
#include "ui/TradForm.h"
#include <QPointer>

class QAction;
class QLabel;
class QMenu;
class QSplitter;
class QStackedWidget;
class QToolButton;
class TContactPanel;
class TContactsGrid;
class TSeekBar;
class TSortMenu;
class TToolRow;
class TViewFilter;
class TWorkspace;
enum class ContactChoice;

class TMainCRM : public TTradForm {
  Q_OBJECT
public:
  explicit TMainCRM(TWorkspace &workspace);
  ~TMainCRM() override;
  /// False, after a word about why, when the store can't be opened.
  bool Open();

protected:
  void done(int result) override;
  void closeEvent(QCloseEvent *event) override;

private:
  // The window
  void MakeWindow();
  QAction *Command(const char *name, const char *icon, std::function<void()> run);
  QMenu *MakeMenu(const char *name, const char *icon, const std::vector<const char *> &commands);
  void AddButton(TToolRow &row, const char *name, QMenu *menu);
  void AddButton(TToolRow &row, QAction *command);
  void AddContactCommands();
  void AddMarkCommands();
  void AddGreetingCommands();
  QMenu *MakeImportMenu();
  QMenu *MakeColumnMenu();
  QWidget *MakeTools();
  void MakeGrid();
  QWidget *MakeTable();
  void LoadPreferences();
  void SavePreferences();

  // What is shown
  void Reload();
  void ShowRows();
  void ShowContact();
  void GroupsChanged();
  void UpdateStatusBar();
  void Update();

  // Commands
  std::vector<TRow> SelectedRows() const;
  std::vector<TRow> MarkedRows() const;
  void InsertContact(bool copies);
  void DeleteContacts(const std::vector<TRow> &rows, bool areMarked);
  void ChangeGroups(const std::vector<TRow> &rows);
  void SetGreetings(const std::vector<TRow> &rows);
  void MarkSelection();
  void InvertMarks();
  void EmptyCell();
  void ShowFilters();
  void Import(RecipientSource source);
  void Export();
  void ExportFile(ContactChoice choice);
  /// False when the person wants to complete contacts without address first.
  bool MayLeave();
  bool MayClose();

  TWorkspace &workspace_;
  TCRM crm_;
  TCrmGroups groups_{crm_};
  TCrmFilters filters_{crm_};
  TContactList contacts_{crm_, groups_};
  TContactsGrid *grid_ = nullptr;
  TContactPanel *panel_ = nullptr;
  QSplitter *splitter_ = nullptr;
  QStackedWidget *table_ = nullptr;
  TSeekBar *seekBar_ = nullptr;
  TSortMenu *sortMenu_ = nullptr;
  QLabel *count_ = nullptr, *marked_ = nullptr;
  QPointer<TViewFilter> filterWindow_;
  QTimer *selected_ = nullptr;
  bool showsMarked_ = false, isLoaded_ = false;
};

/// Opens it before the main window and returns when it was closed.
void ShowCRMModule(TWorkspace &workspace);

// One of the lists as its tab shows it: what can be done with it, its entries, at their left their groups and, for
// bounces of the routing platform, their causes.
#pragma once
#include "deliverability/Blacklists.h"
#include "exchange/lists/windows/ExportMenu.h"
#include "ui/EditText.h"
#include "ui/grids/SeekBar.h"
#include <QWidget>

class QAction;
class QLabel;
class QMenu;
class TCausesView;
class TGroupsView;
class TListGrid;
class TSortMenu;

class TListView : public QWidget {
  Q_OBJECT
public:
  /// `part` is what the tab shows of the bounces.
  TListView(TBlacklists &lists, TBlacklists::TList &list, ListPart part = ListPart::All);
  TListGrid &Grid() const { return *grid_; }
  ListPart Part() const { return part_; }
  QAction *Action(const char *name) const { return findChild<QAction *>(name); }
  std::vector<QAction *> EditActions();

  /// The tab comes into view, or goes: two tabs share the bounces, and each keeps what was chosen.
  void Enter();
  void Leave();

signals:
  void StatusChanged(const QString &status);
  /// Bounces or complaints are to be collected: "aBouncesPOP", "aBouncesEML", "aBouncesMailers", "aBouncesRouting" or
  /// "aAbusesRouting".
  void CollectionWanted(const QString &source);
  /// The entries are to go into a database: those that are shown, or of them the marked ones.
  void SqlExportWanted(bool markedOnly);
  /// The list is to be renewed from another place of its database.
  void SqlEditWanted();
  /// Or into a file of another program.
  void ExportWanted(ExportScope scope);
  /// The settings of the causes are wanted.
  void CausesWanted();

protected:
  void focusInEvent(QFocusEvent *event) override;

private:
  /// With an edit command it works on rows only when no text has the cursor.
  QAction *Add(const char *name, const char *icon, std::function<void()> run, EditCommand inText = EditCommand::None);
  void AddCommands();
  void AddMarkCommands();
  void AddGroupCommands();
  QMenu *Menu(const char *name, const char *icon, const std::vector<const char *> &actions);
  QMenu *SourceMenu();
  QMenu *MoreMenu();
  QWidget *MakeToolBar();
  QWidget *MakeTitle();
  QWidget *MakePanels();
  void MakePopup();

  void Insert();
  void Paste();
  void Copy() const;
  void Delete(bool all);
  void DeleteChosen();
  void DeleteRows(const std::vector<TRow> &rows);
  void GroupBy(GroupedBy by);
  void ShowSeek(bool show);

  void Changed();
  void ShowHint();
  void Update();
  void ShowTitle();
  void ShowStatus();

  TBlacklists &lists_;
  TBlacklists::TList &list_;
  const ListPart part_;
  TListGrid *grid_;
  TSeekBar *seekBar_;
  TSortMenu *sortMenu_;
  TGroupsView *groups_;
  TCausesView *causes_ = nullptr;
  QWidget *groupsPanel_ = nullptr;
  QLabel *picture_, *name_, *count_;
  std::vector<TRow> chosen_; // while the tab isn't seen
};

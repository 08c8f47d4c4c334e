/*
 * Fills a menu with two exclusive groups, the direction and the kind of sorting, and applies them
 * to one column of a grid. Both groups lead to DoColSorting, which has the grid sort and notes
 * direction, kind and arrow in the column. Update reads these back into the checks, so the state
 * lives in the column and the menu can change to another grid. Actions are found by their object
 * names, which must match those in Kinds.
 */
#include "ui/grids/SortMenu.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/grids/DataView.h"
#include <QActionGroup>

namespace {

/// In the order of SortKind.
constexpr const char *Kinds[] = {"PasDeTri",     "TriValeur",    "TriLongueur", "TriDroiteGauche",
                                 "TriAleatoire", "TriFrequence", "TriMarques"};

bool HasDirection(SortKind kind) {
  return kind != SortKind::None && kind != SortKind::Random && kind != SortKind::Frequency;
}

} // namespace

TSortMenu::TSortMenu(TDataView &grid, QWidget *parent) : QMenu(parent), grid_(&grid) {
  setObjectName("SousMenuDeTri");
  setIcon(Icon("arrows-down-up"));
  const auto add = [this](QActionGroup *group, const char *name, const char *icon, std::function<void()> run) {
    const auto action = new QAction(*icon ? Icon(icon) : QIcon(), "", this);
    action->setObjectName(name);
    action->setCheckable(true);
    group->addAction(action);
    addAction(action);
    // Unlike toggled, triggered isn't sent by setChecked, so Update can set the checks without
    // sorting again.
    connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
      // Reads grid_ at the click, so the action works on the grid that SetGrid gave last.
      grid_->EndEdit(true);
      run();
    });
  };
  const auto directions = new QActionGroup(this), kinds = new QActionGroup(this);
  for (const bool descending : {false, true})
    add(directions, descending ? "TriDecroissant" : "TriCroissant", descending ? "sort-descending" : "sort-ascending",
        [this, descending] {
          if (TCol *col = Column()) DoColSorting(*col, descending, col->Sort);
        });
  addSeparator();
  for (const SortKind kind : {SortKind::None, SortKind::Value, SortKind::Length, SortKind::RightToLeft,
                              SortKind::Frequency, SortKind::Random, SortKind::Marks})
    add(kinds, Kinds[static_cast<int>(kind)], "", [this, kind] { SortBy(kind); });
  (new TFormTexts(this, "SortMenu"))->Fill();
  connect(this, &QMenu::aboutToShow, this, &TSortMenu::Update);
}

void TSortMenu::SetGrid(TDataView &grid) {
  grid_ = &grid;
  Update();
}

TCol *TSortMenu::Column() const {
  TCol *chosen = grid_->GetSelectedCol();
  if (grid_->GetOptions() & goCellSelect) return grid_->GetSelectMode() == SelectMode::Rows ? nullptr : chosen;
  // Without a selected column, the first visible one is sorted.
  return chosen ? chosen : grid_->GetCol(grid_->FirstVisible());
}

void TSortMenu::SortBy(SortKind kind) {
  TCol *col = Column();
  if (!col) return;
  // Only one column may keep a kind and an arrow, so the others are reset before the sort.
  for (int i = 0; i < grid_->GetColCount(); ++i)
    if (TCol &other = *grid_->GetCol(i); &other != col) {
      other.Sort = SortKind::None;
      other.Descending = false;
      other.Arrow = SortImage::None;
    }
  DoColSorting(*col, Action("TriDecroissant")->isChecked(), kind);
}

void TSortMenu::DoColSorting(TCol &col, bool descending, SortKind kind) {
  // Set before sorting, because DoColSort isn't told the direction.
  col.Descending = descending;
  switch (kind) {
  case SortKind::None: grid_->SetSortCol(nullptr); break;
  case SortKind::Value: grid_->DoColSort(col); break;
  case SortKind::Length: grid_->DoColSort(col, CompareType::Length); break;
  case SortKind::RightToLeft: grid_->DoColSort(col, CompareType::RightToLeft); break;
  case SortKind::Random: grid_->DoColAction(TDataView::SortByChance, col); break;
  case SortKind::Frequency: grid_->DoColAction(TDataView::SortByFrequency, col); break;
  case SortKind::Marks:
    // The sort runs over a system column, which therefore needs the direction as well; the chosen
    // column only remembers the kind for the menu.
    grid_->GetSystemCol(2).Descending = descending;
    grid_->DoColSort(grid_->GetSystemCol(2));
    break;
  }
  // Written after the grid has sorted, so these values hold whatever the calls above leave in the
  // column.
  col.Sort = kind;
  col.Arrow = !HasDirection(kind) || kind == SortKind::Marks ? SortImage::None
              : descending                                   ? SortImage::Descending
                                                             : SortImage::Ascending;
  grid_->UpdateCols();
  Update();
}

void TSortMenu::Update() {
  const TCol *col = Column();
  const bool canSort = col && col->Field >= 0 && grid_->GetRowCount() > 0;
  const bool isCoded = canSort && (col->Kind == CellKind::Check || (IsCoded && IsCoded(*col)));
  const SortKind kind = col ? col->Sort : SortKind::None;
  for (const char *name : Kinds) Action(name)->setEnabled(canSort);
  // Only takes away: without a sortable column isCoded is false and everything stays disabled.
  if (isCoded)
    for (const SortKind text : {SortKind::Length, SortKind::RightToLeft, SortKind::Frequency})
      Action(Kinds[static_cast<int>(text)])->setEnabled(false);
  // The group is exclusive, so this unchecks the previous kind. Without a column it is that of
  // None.
  Action(Kinds[static_cast<int>(kind)])->setChecked(true);
  for (const char *name : {"TriCroissant", "TriDecroissant"}) Action(name)->setEnabled(canSort && HasDirection(kind));
  Action(col && col->Descending ? "TriDecroissant" : "TriCroissant")->setChecked(true);
}

// A menu that sorts a grid by its current column. What the menu offers follows the column when it is opened.
#pragma once
#include "ui/grids/Col.h"
#include <QMenu>
#include <functional>

class TDataView;

class TSortMenu : public QMenu {
  Q_OBJECT
public:
  TSortMenu(TDataView &grid, QWidget *parent);
  /// Another one is sorted from now on.
  void SetGrid(TDataView &grid);
  /// Offers what can be done with the column now.
  void Update();
  /// Values of such a column are no texts: their length says nothing. Check columns are known to be such.
  std::function<bool(const TCol &col)> IsCoded;

private:
  QAction *Action(const char *name) const { return findChild<QAction *>(name); }
  /// Null when whole rows are chosen in a grid whose cells can be.
  TCol *Column() const;
  void SortBy(SortKind kind);
  void DoColSorting(TCol &col, bool descending, SortKind kind);
  TDataView *grid_;
};

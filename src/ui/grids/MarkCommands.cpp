#include "ui/grids/MarkCommands.h"

namespace {
template <class TMark> void MarkRows(TDataView &grid, const TRowList &rows, const TMark &mark) {
  grid.Table().BeginUpdate();
  int place = 0;
  for (const TRow row : rows) grid.View().Mark(row, mark(row, place++));
  grid.Table().EndUpdate();
  emit grid.RowStateChanged();
}

const TRowList &RowsOf(const TDataView &grid, RowsToMark rows) {
  return rows == RowsToMark::All ? grid.Table().Rows() : grid.ShownRows();
}
} // namespace

void MarkAll(TDataView &grid, bool mark, RowsToMark rows) {
  MarkRows(grid, RowsOf(grid, rows), [mark](const TRow &, int) { return mark; });
}

void InvertMarks(TDataView &grid, RowsToMark rows) {
  MarkRows(grid, RowsOf(grid, rows), [&](const TRow &row, int) { return !grid.View().IsMarked(row); });
}

void MarkSelection(TDataView &grid, OtherMarks others) {
  MarkRows(grid, grid.ShownRows(), [&](const TRow &row, int place) {
    return grid.IsSelected(place) || (others == OtherMarks::Stay && grid.View().IsMarked(row));
  });
}

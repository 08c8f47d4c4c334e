// Finds, makes and names the columns of a grid by what they hold.
#pragma once
#include "data/ColumnNames.h"
#include "ui/grids/DataView.h"

/// Shows the column of that kind, making it when the table has none. -1 is the width that the table has for it.
TCol &AddContent(TDataView &grid, ContentKind kind, const std::string &caption, int width = -1, bool editable = true);
/// The first in the grid's order; none without one.
TCol *getColByContent(const TDataView &grid, ContentKind kind);
inline TCol *GetColByName(const TDataView &grid, std::string_view caption) { return grid.getColByCaption(caption); }
/// The field of the table.
inline int GetFieldByContent(const TDataView &grid, ContentKind kind) { return grid.Table().GetFieldByContent(kind); }

/// Deletes the current column with its field.
void DeleteThenSelectNearestVisibleCol(TDataView &grid);

/// The picture beside a field of that kind; that of a free field for kinds without one.
QIcon GetPictureByContentID(ContentKind kind);

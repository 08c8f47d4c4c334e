// What the menus "Mark" do with the rows of a table of people. Each window says which rows a command is for: those that
// it shows, or also those that its filters hide.
#pragma once
#include "ui/grids/DataView.h"

enum class RowsToMark { Shown, All };

void MarkAll(TDataView &grid, bool mark, RowsToMark rows = RowsToMark::Shown);
void InvertMarks(TDataView &grid, RowsToMark rows = RowsToMark::Shown);
/// The chosen rows, beside those that are marked already or alone among the shown ones.
enum class OtherMarks { Stay, Go };
void MarkSelection(TDataView &grid, OtherMarks others = OtherMarks::Stay);

// Rows on the clipboard: which of their values belongs to which column of the list. Columns may have come, gone or
// changed places since the rows were copied, and a spreadsheet has columns of its own.
#pragma once
#include "data/DataList.h"
#include <string>
#include <string_view>
#include <vector>

struct TPastedRows {
  std::string Lines;        // tabs between the values
  std::vector<int> Columns; // for each value, -1 for one that isn't wanted; further values get new columns
  bool AreFromHere = false; // cut or copied in this list, or typed: whoever was deleted may come back with them
};

/// Rows of a campaign's list. Of `captions` those that the list lacks are added. What the program itself noted about
/// the recipients counts in the same campaign only.
TPastedRows RowsOfCampaign(std::string_view lines, const std::vector<std::string> &captions, bool isSameCampaign,
                           TDataList &list);

/// The values of these columns, as spreadsheets read them.
std::string TextForSpreadsheet(const std::vector<TRow> &rows, const std::vector<int> &columns);
/// What another program copied, without the quotes that a spreadsheet puts around a cell with a quote or a line break.
std::string TextOfSpreadsheet(std::string text);

/// People are no values for those that are there. A column of notes may name an address here and there.
enum class PastedKind { Values, Addresses, People };
PastedKind KindOfPasted(std::string_view cells);

/// Whether these values would take the place of people's names, addresses or several other values: who pastes them may mean new
/// people. One column for `all` rows that are seen is theirs, unless it comes over the addresses.
bool WouldReplacePeople(std::string_view cells, const std::vector<TRow> &rows, const std::vector<int> &fields, int all);

/// The one line is a value for the cell, and not somebody with his remark who would take its place.
bool MayHold(const TRow &row, int field, std::string_view line);

/// Rows of it. A header line among them tells the columns; without one the values go to the `shown` columns in their
/// order, but for addresses that stand elsewhere: they go to theirs. Values that don't fit so, or without any
/// address, begin in the column that a person has `chosen`, as in a spreadsheet.
TPastedRows RowsOfSpreadsheet(std::string lines, std::vector<int> shown, TDataList &list, int chosen = -1);

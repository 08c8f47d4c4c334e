// "More..." of marks, map and exports: finds people by what they did, and writes lists into files of other programs.
//
//   MarkExportPlusExecute(workspace, {.Mode = MarkExportMode::Map,
//                                     .Grid = view.Grid(),
//                                     .Remembered = moreForMap_,
//                                     .OnPeople = [this](const std::vector<TRow> &people) { ... }});
//
// It is modal, so it is called from posted work (see ui/PostOnce.h).
#pragma once
#include "data/DataFieldCalculatorLibrary.h"
#include "exchange/lists/DataExport.h"
#include "reports/ResultCriteria.h"
#include <functional>
#include <vector>

class TDataView;
class TWorkspace;

enum class MarkExportMode : uint8_t {
  Mark = 0,     // marks the shown rows of the results
  Results = 1,  // the others but Map write rows of a list
  Map = 2,      // gives the shown rows of the results to the map
  Contacts = 3, // of the contact manager
  Recipients = 4,
  Blacklist = 5,
  Bounces = 6,
  Abuses = 7,
};

/// Which of the rows that the grid shows leave.
enum class ExportScope { Criteria = 0, All = 1, Selection = 2, Marked = 3, Unmarked = 4 };

struct TMarkExport {
  MarkExportMode Mode = MarkExportMode::Mark;
  ExportScope Scope = ExportScope::Criteria;
  TDataView &Grid;
  /// What the person chose last. Whoever opens the window keeps it, or takes that of all exports.
  TRememberedCriteria &Remembered;

  /// Map: takes those who meet the criteria, in the order of the grid. Called at "Apply", while the window stays open,
  /// and at "OK".
  std::function<void(const std::vector<TRow> &people)> OnPeople = {};
  /// Mark: shows all rows, when they are grouped by their marks; and the marked ones apart from the others.
  std::function<void()> ShowAll = {}, ShowMarked = {};

  /// Exports: the columns in their order, and what makes texts of cells that only the program understands.
  std::vector<TExportColumn> Columns = {};
  std::function<void(TDataFieldCalculatorLibrary &rules)> RegisterRules = {};
};

/// By what people were last chosen for an export, from whatever page.
TRememberedCriteria &CriteriaOfExports(TWorkspace &workspace);

void MarkExportPlusExecute(TWorkspace &workspace, TMarkExport request);

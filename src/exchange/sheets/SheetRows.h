// Takes the cells of a table and makes a list of them: one line a row, without empty rows and without columns that are
// empty from top to bottom.
#pragma once
#include "data/ImportedList.h"
#include "shared/Ask.h"
#include <climits>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TSheetRows {
public:
  explicit TSheetRows(TProgress *progress = nullptr) : progress_(progress) {}

  /// For tables that name their columns, before the first row. Else the rows may begin with names, or a title.
  void SetNames(const std::vector<std::string> &names);
  /// Also columns without any value come in: one that was asked for may get them later.
  void KeepEmptyColumns() { keepsColumns_ = true; }
  /// Cells come from left to right; those that are left out are empty. Line breaks and tabs become blanks, or with
  /// KeepBreaks breaks become marks of one letter, which WithBreaks turns back.
  void KeepBreaks() { keepsBreaks_ = true; }
  static constexpr char Break = '\x1F', WindowsBreak = '\x1E';
  static std::string WithBreaks(std::string_view value);
  void Cell(int column, std::string_view value);
  /// This cell is merged with those below it, up to the row `last`: they all have its value, as people see it. To be told
  /// before the cell comes, and with StartRow where each row stands in the sheet.
  void Merge(int row, int column, int last) { merged_[column][row].Last = last; }
  void StartRow(int row) { row_ = row; }
  /// A small file may hold gigabytes, which would take the memory of the whole computer: throws ETovarelle for more text
  /// than a list of a million people has.
  static void CheckSize(size_t bytes);
  /// This cell has a formula that no program has calculated yet: TakeList throws, since nobody knows who is meant.
  void NoteMissingResult(int column) { lacking_.insert(column), ++lackingCells_; }
  /// The number that the file has for a formula.
  void NoteResult(int column, double value);
  /// "C, F": only 0 came of all their formulas. LibreOffice writes that for texts that it hasn't calculated again.
  std::string ZeroColumns() const;
  /// `done` of `total` in any unit. False when no more rows are wanted. Throws EAbort when the person gave up.
  bool EndRow(int64_t done = 0, int64_t total = 0);
  /// Whether the cells from here on are struck out, as people do with those who want nothing more.
  void SetStruck(bool isStruck) { isStruck_ = isStruck; }
  /// The cells of this row so far are left out and counted, with as many rows like it, if they aren't seen in the sheet, by
  /// a filter, say, or if its address or most of them are struck out. False when they are wanted.
  bool LeaveOut(bool isHidden, int times = 1);
  void TakeHiddenRows() { takesHidden_ = true; }
  /// The same for readers that wait for something.
  bool WantsMore(int64_t done = 0, int64_t total = 0) const;
  /// For a look at the table: so many rows, without empty ones.
  void StopAfter(int rows) { most_ = rows; }
  int Count() const { return count_; }
  const std::vector<std::string> &Names() const { return names_; }

  /// What came in; `name` is what messages call the file.
  TImportedList TakeList(const std::string &name);
  /// The same without a look at what the columns may hold: all rows and columns, in their order.
  TDataList TakeRows();

private:
  struct TResults {
    int Zeros = 0;
    bool HasOthers = false;
  };
  struct TMerged {
    int Last = 0;
    std::string Value = {};
  };
  using TMergedCells = std::map<int, TMerged>; // by their first row
  TMergedCells::value_type *MergedAt(int column);
  void FillMerged(int end);
  void Append(int column, std::string_view value);
  std::string FilledColumns(std::string_view lines) const;

  TProgress *progress_;
  std::vector<std::string> names_;
  std::string text_;           // the line of names, whole rows, and the present one from rowStart_ on
  std::vector<bool> hasValue_; // of each column, up to the last one with a value
  size_t firstRow_ = 0, rowStart_ = 0;
  size_t unasked_ = 0;                 // bytes that came since the person could give up
  int row_ = 0, column_ = 0;           // the present ones
  std::map<int, TMergedCells> merged_; // by column
  int count_ = 0, most_ = INT_MAX;
  int seen_ = 0; // empty rows too
  int hidden_ = 0, struck_ = 0, breaks_ = 0;
  int cells_ = 0, struckCells_ = 0; // of the present row
  bool isStruck_ = false, hasStruckAddress_ = false;
  std::set<int> lacking_; // columns with formulas without a result
  int lackingCells_ = 0;
  std::map<int, TResults> results_; // of the formulas of each column
  bool takesHidden_ = false;
  bool keepsBreaks_ = false, keepsColumns_ = false;
};

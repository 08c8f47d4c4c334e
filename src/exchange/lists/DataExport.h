// Writes rows of a table into a file of another program. It needs no window and works on a copy of the table, so that it
// runs on a worker while people go on:
//
//   TDataExportEngine engine(table, columns);
//   engine.Exportation(rows, *MakeExportPlugin(ExportFormat::Csv, options));
//
// A file is written beside its target and takes its place at the end: whatever stops an export, the old file is whole.
#pragma once
#include "base/Files.h"
#include "data/DataFieldCalculatorLibrary.h"
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Columns are chosen by their place in the table: two of them may have the same name.
struct TExportColumn {
  int Field = -1;
  std::string Name; // that people read
};

/// What a format has no room for. The rest of the values is written.
struct TExportLosses {
  int64_t Shortened = 0; // texts longer than a cell or column
  int64_t Letters = 0;   // values with a letter that the charset of the file lacks
  int64_t Rows = 0;      // behind the last row that there can be
  bool Any() const { return Shortened || Letters || Rows; }
};

/// One format, and one file of it.
class TDataExportPlugin {
public:
  virtual ~TDataExportPlugin() = default;
  /// A format with numbers and dates wants to see all values of the columns before it begins.
  virtual bool Learns() const { return false; }
  virtual void BeginLearning(const std::vector<TFieldDef> &) {}
  virtual void Learn(std::span<const std::string_view>) {}
  /// Throws ETovarelle when the file can't be written, or not added to.
  virtual void BeginExport(const std::vector<std::string> &names, int64_t rows) = 0;
  /// A value for each name, in UTF-8.
  virtual void AddRecord(std::span<const std::string_view> values) = 0;
  /// The file is whole.
  virtual void EndExport() = 0;
  /// It takes its place.
  void Commit() { file_->Commit(); }
  const TExportLosses &Losses() const { return losses_; }

protected:
  /// A file that will take the place of this one. Its folder is made, and what a killed export has left there goes.
  void OpenFile(const std::string &path);
  std::optional<TSafeFile> file_;
  TExportLosses losses_;
};

class TDataExportEngine {
public:
  TDataExportEngine(const TDataList &table, std::vector<TExportColumn> columns);

  /// For cells that aren't texts for people.
  TDataFieldCalculatorLibrary Rules;
  /// Which of the rows leave; without it all.
  std::function<bool(const TRow &row)> OnCriteria;
  /// -1 at the beginning, then each new percent, 100 once more when the file is whole. False stops the export.
  std::function<bool(int percent)> OnProgress;
  /// Asked before the file takes its place when it lacks something. False gives it up; without it all is taken.
  std::function<bool(const TExportLosses &losses)> OnLosses;

  /// Rows of the table, by their ids. No row at all gives a file with one empty record. False when it was stopped or given
  /// up: then nothing has changed. Throws ETovarelle.
  bool Exportation(std::span<const TRowId> rows, TDataExportPlugin &plugin);

  /// The same rows as texts in a table of their own, for whoever takes tables. None when it was stopped.
  std::optional<TDataList> ExportedTable(std::span<const TRowId> rows);

private:
  std::vector<TRowId> Chosen(std::span<const TRowId> rows);
  std::vector<TFieldDef> LeavingColumns(std::span<const TRowId> rows);
  bool Learn(std::span<const TRowId> rows, TDataExportPlugin &plugin);
  /// False when it was stopped.
  bool ForEachRecord(std::span<const TRowId> rows,
                     const std::function<void(std::span<const std::string_view> values)> &write);

  const TDataList &table_;
  const std::vector<TExportColumn> columns_;
  int firstPercent_ = 0, lastPercent_ = 100; // of the pass that runs
};

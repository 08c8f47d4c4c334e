// dBASE III and IV: a table a file, columns of text with a fixed width.
//
// The file, numbers in little endian: version (3 or 4), date of the last change (year - 1900, month, day), number of records
// (4 bytes), length of the header (2), of a record (2), 17 bytes 0, code page at 29, 2 bytes 0; then for each column 32
// bytes: name (11, ended by 0), type "C", 4 bytes 0, length, 15 bytes 0; then 0D, the records, each behind a blank, and
// 1A.
//
// dBASE III has letters of DOS, whatever the header says: programs don't look there.
#pragma once
#include "exchange/lists/ExportFormats.h"

class TPluginDbase : public TDataExportPlugin {
public:
  /// `version` is 3 or 4, which has room for more columns.
  TPluginDbase(TExportOptions options, int version);
  /// Adds to a table that has all of these columns.
  void BeginExport(const std::vector<std::string> &names, int64_t rows) override;
  void AddRecord(std::span<const std::string_view> values) override;
  void EndExport() override;

private:
  struct TColumn {
    std::string Name;
    size_t Start = 0, Width = 0; // in a record
  };
  void BeginNew(const std::vector<std::string> &names, int64_t rows);
  void BeginAdding(const std::string &old, const std::vector<std::string> &names, int64_t rows);

  const TExportOptions options_;
  const int version_;
  int codePage_;
  std::vector<TColumn> columns_; // in the order of the values
  std::string record_;
};

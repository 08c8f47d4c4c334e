// A file with tables: a spreadsheet, an Access or a dBASE file. Each kind has a reader that hands out the rows in their
// order, cell by cell, as a person sees them in the program that made the file.
//
//   const std::unique_ptr<TSheetFile> file = OpenSheetFile(path);
//   file->Read(file->Tables()[0], rows);
#pragma once
#include "exchange/sheets/SheetRows.h"
#include <functional>
#include <memory>
#include <string>
#include <vector>

class TSheetFile {
public:
  virtual ~TSheetFile() = default;
  /// Asked several times a second where a reader has to wait; may throw EAbort.
  std::function<bool()> Wait;
  /// Those that a person can see, by their names.
  virtual std::vector<std::string> Tables() = 0;
  /// Until the last row, or until `rows` wants no more.
  virtual void Read(const std::string &table, TSheetRows &rows) = 0;
  /// The first row holds the names of the columns. Else it may be anything.
  virtual bool HasColumnNames() const { return false; }
};

/// By its first bytes: extensions lie.
bool IsSheetFile(const std::string &path);
/// Throws ETovarelle, here and in each call, with a message that tells what is wrong with the file.
std::unique_ptr<TSheetFile> OpenSheetFile(const std::string &path);

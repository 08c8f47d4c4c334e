// Spreadsheets as they have been written since 2007 (.xlsx, .xlsm): a ZIP archive in which the workbook names the sheets,
// "sharedStrings.xml" holds the texts, "styles.xml" how numbers are shown, and each sheet has a file of its own.
//
// A sheet is never in memory: only its texts are, since cells refer to them by number.
#pragma once
#include "exchange/sheets/CellFormat.h"
#include "exchange/sheets/SheetFile.h"
#include "exchange/sheets/ZippedXml.h"
#include <memory>
#include <string>
#include <vector>

class TXlsxFile : public TSheetFile {
public:
  explicit TXlsxFile(const std::string &path);
  std::vector<std::string> Tables() override;
  void Read(const std::string &table, TSheetRows &rows) override;

private:
  class TWorkbook;
  class TRelations;
  class TStyles;
  class TTexts;
  class TCells;

  TZippedXml archive_;
  struct TSheet {
    std::string Name, File;
  };
  std::vector<TSheet> sheets_;
  std::string textsFile_, stylesFile_;
  std::shared_ptr<TTexts> texts_; // of all sheets, once one is read
  bool datesFrom1904_ = false;
};

// Spreadsheets of the desktop's own office programs (.ods): a ZIP archive whose "content.xml" has all sheets. Each cell brings its
// text as it is shown. Equal cells and rows that follow one another stand there once, with their number.
#pragma once
#include "exchange/sheets/SheetFile.h"
#include "exchange/sheets/ZippedXml.h"

class TOdsFile : public TSheetFile {
public:
  explicit TOdsFile(const std::string &path);
  std::vector<std::string> Tables() override;
  void Read(const std::string &table, TSheetRows &rows) override;

private:
  class TNames;
  class TCells;
  TZippedXml archive_;
};

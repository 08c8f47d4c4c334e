// Spreadsheets as they were written from 1993 to 2007 (.xls): a container of streams, of which "Workbook" or "Book" is a
// row of records. A record has its kind (2 bytes, little-endian), its length (2) and its bytes; long ones go on in
// records "Continue". The first part holds what all sheets share, then each sheet follows from its place in the stream.
//
// Cells may stand in any order, as some programs write them: their places are gathered and sorted before they are read.
#pragma once
#include "exchange/sheets/CellFormat.h"
#include "exchange/sheets/SheetFile.h"
#include <cstdint>
#include <string_view>
#include <unordered_set>

class TXlsFile : public TSheetFile {
public:
  explicit TXlsFile(const std::string &path);
  std::vector<std::string> Tables() override;
  void Read(const std::string &table, TSheetRows &rows) override;

private:
  struct TRecord {
    uint16_t Kind = 0;
    std::string_view Bytes;
    size_t Next = 0; // where the following one begins
  };
  struct TCellPlace {
    uint16_t Row, Column;
    uint32_t Record;
  };
  struct TSheet {
    std::string Name;
    size_t Start;
  };
  class TParts;

  static std::string ReadStream(const std::string &path);
  TRecord RecordAt(size_t at) const;
  void ReadShared();
  void ReadTexts(size_t at);
  std::string ReadText(TParts &parts, bool hasLongLength) const;
  std::string TextOf(std::string_view bytes, bool hasLongLength) const;
  std::vector<TCellPlace> CellsOf(const TSheet &sheet, std::unordered_set<int> &hiddenRows, TSheetRows &rows) const;
  void TakeStyle(std::string_view bytes);
  bool IsStruck(std::string_view style) const;
  void ReadCell(const TCellPlace &place, TSheetRows &rows) const;
  void Number(int column, std::string_view style, double value, TSheetRows &rows) const;
  std::string FormulaText(size_t next) const;
  [[noreturn]] void Fail() const;

  const std::string name_; // what messages call the file
  std::string stream_;
  bool isUnicode_ = true; // since 1997
  int codePage_ = 1252;   // before
  bool datesFrom1904_ = false;
  std::vector<TSheet> sheets_;
  std::vector<std::string> texts_;
  mutable TCellFormats formats_;
  std::vector<bool> struckFonts_, struckStyles_;
};

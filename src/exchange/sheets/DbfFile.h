// Tables of dBASE, FoxPro and their relatives (.dbf), with their notes in a file beside it (.dbt, .fpt).
//
// The file:
//   - a header of 32 bytes: kind; date; number of records (4 bytes, little-endian), length of the whole header (2) and of
//     a record (2); at 29 the charset
//   - 32 bytes for each column: name (11), type, at 16 the length and at 17 the number of decimals; the byte 13 ends them
//   - the records: a "*" for deleted ones, else a blank, then the values with the lengths of their columns
#pragma once
#include "exchange/sheets/SheetFile.h"
#include <cstdint>

class TDbfFile : public TSheetFile {
public:
  explicit TDbfFile(std::string path);
  /// One, named after the file.
  std::vector<std::string> Tables() override;
  void Read(const std::string &table, TSheetRows &rows) override;

private:
  struct TColumn {
    std::string Name;
    char Type = 'C';
    size_t Offset = 0, Length = 0;
    int Decimals = 0;
  };
  void ReadHeader(std::string_view header);
  void OpenNotes();
  std::string Value(const TColumn &column, std::string_view bytes) const;
  std::string Note(std::string_view bytes) const;
  std::string Decoded(std::string_view bytes) const;
  [[noreturn]] void Fail() const;

  const std::string path_;
  uint8_t kind_ = 0;
  int codePage_ = 0; // 0: not known
  uint32_t recordCount_ = 0;
  size_t headerLength_ = 0, recordLength_ = 0;
  std::vector<TColumn> columns_;
  std::string notes_; // the whole file beside it
  size_t noteBlock_ = 512;
  bool isFoxNotes_ = false;
};

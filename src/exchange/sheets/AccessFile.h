// Databases of Access, of every version (.mdb, .accdb). They are read by a program of their own, "ReadAccess", which
// stands beside this one.
#pragma once
#include "exchange/sheets/SheetFile.h"

class TReadingProcess;

class TAccessFile : public TSheetFile {
public:
  explicit TAccessFile(std::string path);
  std::vector<std::string> Tables() override;
  void Read(const std::string &table, TSheetRows &rows) override;

private:
  void CheckEnd(TReadingProcess &process) const;
  const std::string path_;
};

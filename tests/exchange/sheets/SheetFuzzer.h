// Whatever a file holds, its tables make lists or an error.
#pragma once
#include "base/Errors.h"
#include "exchange/sheets/SheetFile.h"
#include "support/FuzzedFiles.h"

template <class TFile> void ReadAll(const std::string &path) {
  try {
    TFile file(path);
    std::vector<std::string> tables = file.Tables();
    if (tables.size() > 3) tables.resize(3);
    for (const std::string &table : tables) {
      TSheetRows rows;
      file.Read(table, rows);
      rows.TakeList("a");
    }
  } catch (const ETovarelle &) {
  }
}

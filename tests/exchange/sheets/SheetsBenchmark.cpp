// How long lists take to come in, and with --print what they bring:
//   build/benchmarks/sheets_benchmark [--print] FILE...
#include "base/Errors.h"
#include "exchange/sheets/SheetFile.h"
#include "shared/Loc.h"
#include <chrono>
#include <cstring>
#include <fmt/format.h>

int main(int count, char **arguments) {
  SetLanguage("fr");
  LoadLanguage();
  bool prints = false;
  for (int i = 1; i < count; ++i) {
    if (!std::strcmp(arguments[i], "--print")) {
      prints = true;
      continue;
    }
    try {
      const auto start = std::chrono::steady_clock::now();
      const auto file = OpenSheetFile(arguments[i]);
      for (const std::string &table : file->Tables()) {
        TSheetRows rows;
        file->Read(table, rows);
        const TImportedList imported = rows.TakeList(arguments[i]);
        const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
        fmt::print("{} \"{}\": {} rows, {} columns, {:.2f} s since the start\n", arguments[i], table,
                   imported.List.GetCount(), imported.List.GetfieldCount(), took.count());
        if (!prints) continue;
        fmt::print("{}\n", imported.List.Fields().Header('|'));
        for (const TRow row : imported.List.Rows()) fmt::print("{}\n", row.TabLine());
      }
    } catch (const ETovarelle &error) {
      fmt::print("{}: {}\n", arguments[i], error.what());
    }
  }
}

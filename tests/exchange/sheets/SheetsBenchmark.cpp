// How long lists take to come in, beside the program that others read such files with, when it is installed (mdb-export,
// xlsx2csv), and with --print what they bring:
//   build/benchmarks/sheets_benchmark [--print] FILE...
#include "base/Errors.h"
#include "base/Paths.h"
#include "exchange/sheets/SheetFile.h"
#include "shared/Loc.h"
#include "support/Seconds.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fmt/format.h>

namespace {

std::string Quoted(const std::string &text) { return "'" + text + "'"; }

/// Empty when nobody else reads such a file.
std::string OtherReader(const std::string &path, const std::string &table) {
  const std::string kind = ExtensionOf(path);
  if (kind == "accdb" || kind == "mdb") return "mdb-export " + Quoted(path) + " " + Quoted(table);
  return kind == "xlsx" ? "xlsx2csv -n " + Quoted(table) + " " + Quoted(path) : "";
}

/// Both in turn, so that whatever else the machine does slows both down.
void Compare(const std::string &path, const std::string &table, bool prints) {
  constexpr int runs = 7;
  const std::string other = OtherReader(path, table), silent = other + " >/dev/null 2>&1";
  std::vector<double> ours, others;
  TImportedList imported;
  for (int run = 0; run < runs; ++run) {
    ours.push_back(Seconds([&] {
      TSheetRows rows;
      const auto file = OpenSheetFile(path);
      file->Tables(); // people choose one of them
      file->Read(table, rows);
      imported = rows.TakeList(path);
    }));
    int status = other.empty();
    const double took = Seconds([&] { status = status || std::system(silent.c_str()); });
    if (!status) others.push_back(took);
  }
  const auto middle = [](std::vector<double> &times) {
    std::ranges::sort(times);
    return times[times.size() / 2];
  };
  fmt::print("{} \"{}\": {} rows, {} columns, {:.2f} s", path, table, imported.List.GetCount(),
             imported.List.GetfieldCount(), middle(ours));
  if (!others.empty())
    fmt::print(", {:.2f} of the time of {}", middle(ours) / middle(others), other.substr(0, other.find(' ')));
  fmt::print("\n");
  if (!prints) return;
  fmt::print("{}\n", imported.List.Fields().Header('|'));
  for (const TRow row : imported.List.Rows()) fmt::print("{}\n", row.TabLine());
}

} // namespace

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
      for (const std::string &table : OpenSheetFile(arguments[i])->Tables()) Compare(arguments[i], table, prints);
    } catch (const ETovarelle &error) {
      fmt::print("{}: {}\n", arguments[i], error.what());
    }
  }
}

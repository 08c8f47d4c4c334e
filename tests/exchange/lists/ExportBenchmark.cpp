// Exports of a million rows of 20 columns, beside the same rows written by others: `sqlite3 -csv` and the library for
// workbooks alone. Run by hand: build/benchmarks/export_benchmark [rows]
#include "base/Files.h"
#include "exchange/lists/ExportFormats.h"
#include "support/LargeList.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <xlsxwriter.h>

namespace {

void Time(const char *what, const std::function<void()> &work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  std::printf("%-22s %6.2f s\n", what, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  std::fflush(stdout);
}

void Run(const std::string &command) {
  if (std::system(command.c_str())) std::printf("failed: %s\n", command.c_str());
}

void WriteByLibrary(const TDataList &table, const std::string &file) {
  lxw_workbook_options options{};
  options.constant_memory = LXW_TRUE;
  lxw_workbook *workbook = workbook_new_opt(file.c_str(), &options);
  lxw_worksheet *sheet = workbook_add_worksheet(workbook, nullptr);
  std::vector<std::string_view> fields;
  lxw_row_t line = 0;
  for (const TRow row : table.Rows()) {
    row.GetFields(fields);
    for (size_t i = 0; i < fields.size(); ++i)
      worksheet_write_string(sheet, line, static_cast<lxw_col_t>(i), std::string(fields[i]).c_str(), nullptr);
    ++line;
  }
  workbook_close(workbook);
}

} // namespace

int main(int argc, char **argv) {
  const int count = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
  const TTemporaryFolder folder(MemoryDisk());
  TDataList table;
  {
    const std::string text = MakeLargeList(count);
    WriteFile(folder / "list.tsv", text);
    table.LoadFromText(text);
  }
  std::vector<TExportColumn> columns;
  for (int field = 0; field < table.GetfieldCount(); ++field) columns.push_back({field, table.getFieldCaption(field)});
  std::vector<TRowId> rows;
  for (const TRow row : table.Rows()) rows.push_back(row.Id());
  const auto write = [&](ExportFormat format) {
    TDataExportEngine(table, columns)
        .Exportation(rows, *MakeExportPlugin(format, {.FileName = folder / "export", .Erase = true, .MaxLength = 40}));
  };
  const std::string base = folder / "base";
  Run("sqlite3 " + base + " '.mode tabs' '.import " + folder.Path() + "list.tsv list'");
  Time("sqlite3 -csv", [&] { Run("sqlite3 -csv " + base + " 'SELECT * FROM list' > " + folder.Path() + "csv"); });
  Time("CSV", [&] { write(ExportFormat::Csv); });
  Time("dBASE IV", [&] { write(ExportFormat::Dbase4); });
  Time("workbook, library", [&] { WriteByLibrary(table, folder / "library.xlsx"); });
  Time("workbook", [&] { write(ExportFormat::Excel); });
}

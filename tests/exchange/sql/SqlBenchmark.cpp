// How long lists take from a database and into one, with a connection that the program keeps:
//   build/benchmarks/sql_benchmark FOLDER-OF-OPTIONS CONNECTION TABLE [NEW-TABLE]
// The rows of the table are read; then they go into the new one, and once more to renew its rows.
#include "base/Errors.h"
#include "exchange/sql/SqlExport.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlTables.h"
#include "shared/Loc.h"
#include <chrono>
#include <fmt/format.h>

namespace {

using TClock = std::chrono::steady_clock;

void Tell(const char *what, int rows, TClock::time_point start) {
  fmt::print("{}: {} rows, {:.2f} s\n", what, rows, std::chrono::duration<double>(TClock::now() - start).count());
}

void Run(const TSqlSettings &settings, const std::string &table, const std::string &newTable) {
  TSqlConnection connection(settings);
  TClock::time_point start = TClock::now();
  const std::string request = GetRequest(connection.Kind(), table, ListColumns(connection, table));
  TDataList list = std::move(ReadSqlList({.Connection = settings, .Table = table, .Request = request}, nullptr).List);
  Tell("read", list.GetCount(), start);
  if (newTable.empty()) return;
  const int email = list.Fields().FindByCaption("email");
  if (email >= 0) list.Fields()[email].Content = ContentKind::Email; // the key
  std::vector<int> all;
  for (int field = 0; field < list.GetfieldCount(); ++field) all.push_back(field);
  const std::string last = QuotedColumn(connection.Kind(), list.getFieldCaption(all.back()));
  for (const char *what : {"added", "updated"}) {
    if (what == std::string_view("updated")) // rows that are the same already would cost nothing
      connection.Rows("UPDATE " + QuotedTable(connection.Kind(), newTable) + " SET " + last + " = NULL");
    start = TClock::now();
    if (what == std::string_view("added")) CreateNewTable(connection, newTable, list, all);
    std::vector<TSqlField> fields;
    for (const TSqlConnection::TColumn &column : DescribeTable(connection, newTable))
      fields.push_back({column, all.at(fields.size())});
    const TSqlExportResult result = ExportRows(connection, newTable, fields, list);
    Tell(what, result.Added + result.Updated, start);
  }
}

} // namespace

int main(int count, char **arguments) {
  if (count < 4) return 2;
  SetLanguage("fr");
  LoadLanguage();
  try {
    const TSqlConnections connections(arguments[1]);
    const TSqlSettings *settings = connections.Find(arguments[2]);
    if (!settings) throw ETovarelle("There is no connection of that name.");
    Run(*settings, arguments[3], count > 4 ? arguments[4] : "");
  } catch (const ETovarelle &error) {
    fmt::print("{}\n", error.what());
    return 1;
  }
}

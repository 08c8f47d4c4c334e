// How long lists take from a database and into one. Without arguments: 300,000 customers from a MariaDB of its own, beside
// the time that MariaDB's client needs to write the same rows into a file.
//   nice -n -10 build/benchmarks/sql_benchmark
// With a connection that the program keeps the rows of a table are read; then they go into the new one, and once more to
// renew its rows:
//   build/benchmarks/sql_benchmark FOLDER-OF-OPTIONS CONNECTION TABLE [NEW-TABLE]
#include "base/Errors.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/SqlExport.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlTables.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include <QCoreApplication>
#include <algorithm>
#include <chrono>
#include <fmt/format.h>

namespace {

using TClock = std::chrono::steady_clock;

// The steady clock goes on evenly even when the time of day is set anew, so a long run can't come
// out negative.
double SecondsSince(TClock::time_point start) { return std::chrono::duration<double>(TClock::now() - start).count(); }

void Tell(const char *what, int rows, TClock::time_point start) {
  fmt::print("{}: {} rows, {:.2f} s\n", what, rows, SecondsSince(start));
}

// Reads the table once and then, if a new table is named, writes the rows twice: the first pass
// makes the table and adds them, the second meets rows that are there already.
void Run(const TSqlSettings &settings, const std::string &table, const std::string &newTable) {
  TSqlConnection connection(settings);
  TClock::time_point start = TClock::now();
  // The clock is running by now, so asking for the columns counts as reading, while the login
  // above doesn't.
  const std::string request = GetRequest(connection.Kind(), table, ListColumns(connection, table));
  TDataList list = std::move(ReadSqlList({.Connection = settings, .Table = table, .Request = request}, nullptr).List);
  Tell("read", list.GetCount(), start);
  if (newTable.empty()) return;
  // FindByCaption gives a negative number when no column has that caption; then no field is marked
  // and the table is made without this key.
  const int email = list.Fields().FindByCaption("email");
  if (email >= 0) list.Fields()[email].Content = ContentKind::Email; // the key
  std::vector<int> all;
  for (int field = 0; field < list.GetfieldCount(); ++field) all.push_back(field);
  const std::string last = QuotedColumn(connection.Kind(), list.getFieldCaption(all.back()));
  for (const char *what : {"added", "updated"}) {
    // The string_view makes this compare the texts; two char pointers would compare addresses.
    if (what == std::string_view("updated")) // rows that are the same already would cost nothing
      connection.Rows("UPDATE " + QuotedTable(connection.Kind(), newTable) + " SET " + last + " = NULL");
    // Started after the UPDATE, so that emptying the column isn't counted. Making the table is
    // counted in the first pass.
    start = TClock::now();
    if (what == std::string_view("added")) CreateNewTable(connection, newTable, list, all);
    std::vector<TSqlField> fields;
    // The columns are paired by their place: the third finds two pairs in fields and takes
    // all.at(2). A table with more columns than the list ends in an exception instead of a wrong
    // pair.
    for (const TSqlConnection::TColumn &column : DescribeTable(connection, newTable))
      fields.push_back({column, all.at(fields.size())});
    const TSqlExportResult result = ExportRows(connection, newTable, fields, list);
    Tell(what, result.Added + result.Updated, start);
  }
}

// Each value follows from seq alone, so each run gets the same rows. Row 12 is Madame (12 % 2 =
// 0), Anne-Marie (1 + 12 % 8 = 5), Martin12 (1 + 12 % 5 = 3), of Société 12 (12 % 3 = 0), without
// a birthday (12 % 4 = 0) and with the newsletter (12 % 5 > 0).
constexpr const char *Customers = R"(
CREATE TABLE shop.customers (
  id INT PRIMARY KEY, email VARCHAR(120), title VARCHAR(10), first_name VARCHAR(40), last_name VARCHAR(60),
  company VARCHAR(80), street VARCHAR(120), postcode CHAR(5), town VARCHAR(60), born DATE, last_order DATETIME,
  turnover DECIMAL(10,2), newsletter BIT(1))
SELECT
  seq AS id,
  CONCAT('customer', seq, '@example', seq % 5000, '.com') AS email,
  ELT(1 + seq % 2, 'Madame', 'Monsieur') AS title,
  ELT(1 + seq % 8, 'Léa', 'Bob', 'Zoé', 'Émile', 'Anne-Marie', 'Karim', 'José', 'Ute') AS first_name,
  CONCAT(ELT(1 + seq % 5, 'Lefèvre', 'Müller', 'Martin', 'Núñez', 'Dupont'), seq % 7919) AS last_name,
  IF(seq % 3, NULL, CONCAT('Société ', seq % 997)) AS company,
  CONCAT(seq % 200, ', rue de l’Église') AS street,
  LPAD(seq % 95999, 5, '0') AS postcode,
  CONCAT('Saint-Étienne ', seq % 900) AS town,
  IF(seq % 4, '1950-01-01' + INTERVAL seq % 20000 DAY, NULL) AS born,
  '2020-01-01' + INTERVAL seq * 577 SECOND AS last_order,
  seq % 100000 / 7 AS turnover,
  seq % 5 > 0 AS newsletter
FROM seq_1_to_300000)";

/// The middle runs of several; program and client take turns, so that both meet the same machine.
void CompareWithClient() {
  // An odd number: after sorting, index 5 / 2 = 2 is the third of five, with two runs on either
  // side.
  constexpr size_t runs = 5;
  const TDatabaseServer server;
  server.Run(Customers);
  const std::string request = "SELECT * FROM customers";
  const TTemporaryFolder folder;
  // The shell gets the request within single quotes, so it must hold none itself.
  const std::string client =
      "mariadb --no-defaults --protocol=tcp --host=127.0.0.1 --port=" + std::to_string(server.Port) +
      " --user=root --batch shop --execute='" + request + "' >" + folder / "rows";
  std::vector<double> clients, reads, lists;
  for (size_t run = 0; run < runs; ++run) {
    TClock::time_point start = TClock::now();
    if (std::system(client.c_str())) throw ETovarelle("The client failed.");
    clients.push_back(SecondsSince(start));

    // Made anew for each run and before the clock starts, so that each list comes into an empty
    // campaign.
    TTestSession session;
    TRecipients recipients(session.Campaign, session.Person);
    TSqlImports imports(session, recipients);
    start = TClock::now();
    std::optional<TImportedList> list =
        imports.Import({.Connection = server.Settings(), .Table = "customers", .Request = request});
    reads.push_back(SecondsSince(start));
    // The list is moved away only when there is one. Fewer recipients than customers count as a
    // failure, too, and the last thing the person was told serves as its message.
    if (!list || recipients.ReplaceWith(std::move(*list)) != 300'000) throw ETovarelle(session.Person.Asked.back());
    // Measured from the same start as the reading, so this time includes it.
    lists.push_back(SecondsSince(start));
  }
  for (std::vector<double> *times : {&clients, &reads, &lists}) std::ranges::sort(*times);
  const double unit = clients[runs / 2], read = reads[runs / 2], whole = lists[runs / 2];
  fmt::print("300,000 customers: client {:.2f} s, read {:.2f} s ({:.1f} times), recipients {:.2f} s ({:.1f} times)\n",
             unit, read, read / unit, whole, whole / unit);
}

} // namespace

int main(int count, char **arguments) {
  // A folder, a connection and a table belong together: one or two arguments are too few. Wrong
  // usage ends with 2, a failure at work with 1.
  if (count > 1 && count < 4) return 2;
  const QCoreApplication application(count, arguments);
  SetLanguage("fr");
  LoadLanguage();
  try {
    if (count == 1) return CompareWithClient(), 0;
    const TSqlConnections connections(arguments[1]);
    const TSqlSettings *settings = connections.Find(arguments[2]);
    if (!settings) throw ETovarelle("There is no connection of that name.");
    Run(*settings, arguments[3], count > 4 ? arguments[4] : "");
  } catch (const ETovarelle &error) {
    fmt::print("{}\n", error.what());
    return 1;
  }
}

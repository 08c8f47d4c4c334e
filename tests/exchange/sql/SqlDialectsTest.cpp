// The statements for SQL Server and Oracle, run by MariaDB in their modes.
#include "base/Errors.h"
#include "base/Files.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/SqlExport.h"
#include "exchange/sql/SqlTables.h"
#include "shared/Loc.h"
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;

namespace {

// Table is the bare name with the very character that the dialect has to double. QuotedTable is
// written out by hand, so that the program's quoting is compared with something that it didn't
// make itself.
struct TDialect {
  const char *Driver, *Mode, *Table, *QuotedTable;
};

class SqlDialect : public testing::TestWithParam<TDialect> {
protected:
  // Both dialects share this one server. The list of drivers must be in its folder, and ODBCSYSINI
  // must name that folder, before the first connection looks for a driver. DIALECT_DRIVER has to
  // be set in the environment.
  static void SetUpTestSuite() {
    SetLanguage("fr");
    LoadLanguage();
    drivers = std::make_unique<TTemporaryFolder>();
    std::string list = "[MariaDB Unicode]\nDriver=libmaodbc.so\n";
    for (const char *name : {"SQL Server (test)", "Oracle (test)"})
      list += "[" + std::string(name) + "]\nDriver=" + std::getenv("DIALECT_DRIVER") + "\n";
    WriteFile(*drivers / "odbcinst.ini", list);
    setenv("ODBCSYSINI", (*drivers / "").c_str(), 1);
    server = std::make_unique<TDatabaseServer>();
    // MariaDB runs this at each login of an ordinary user, who so begins in shop even if his
    // connection names no database.
    server->Run("SET GLOBAL init_connect='USE shop'");
    // SQL Server's [dbo].[table] reads as database and table in MariaDB, hence a database of that
    // name.
    server->Run("CREATE DATABASE dbo");
    server->Run("GRANT ALL ON dbo.* TO 'owner'@'%'");
    // MariaDB lacks the catalogue views of Oracle and, further down, the procedure sp_pkeys of SQL
    // Server, so stand-alone copies answer with the columns that are asked for.
    server->Run("CREATE VIEW shop.user_tables AS SELECT table_name FROM information_schema.tables WHERE table_schema = "
                "'shop' AND table_type = 'BASE TABLE'");
    server->Run("CREATE VIEW shop.user_views AS SELECT table_name AS view_name FROM information_schema.views WHERE "
                "table_schema = 'shop'");
    server->Run(
        "CREATE VIEW shop.USER_TAB_COLUMNS AS SELECT TABLE_NAME, COLUMN_NAME, IF(IS_NULLABLE = 'YES', 'Y', 'N') "
        "AS NULLABLE FROM information_schema.columns WHERE table_schema = 'shop'");
    server->Run("CREATE PROCEDURE shop.sp_pkeys(t VARCHAR(200), o VARCHAR(200)) SELECT TABLE_CATALOG, TABLE_SCHEMA, "
                "TABLE_NAME, COLUMN_NAME FROM information_schema.columns WHERE TABLE_NAME = t AND TABLE_SCHEMA = o AND "
                "COLUMN_KEY = 'PRI'");
  }
  static void TearDownTestSuite() { server.reset(), drivers.reset(); }

  static std::unique_ptr<TTemporaryFolder> drivers;
  static std::unique_ptr<TDatabaseServer> server;
};
std::unique_ptr<TTemporaryFolder> SqlDialect::drivers;
std::unique_ptr<TDatabaseServer> SqlDialect::server;

TEST_P(SqlDialect, ATableIsMadeListedReadAndRenewed) {
  const TDialect &dialect = GetParam();
  // A global mode applies to sessions that begin after it, so it must come before the connection
  // is opened.
  server->Run("SET GLOBAL sql_mode='" + std::string(dialect.Mode) + "'");
  TSqlSettings settings = server->Settings();
  settings.Driver = dialect.Driver;
  settings.Server = settings.Kind() == SqlKind::Oracle ? "shop" : "127.0.0.1";
  // Optional, so that the connection can be ended and replaced further down.
  std::optional<TSqlConnection> opened(settings);
  TSqlConnection &connection = *opened;

  TDataList list;
  list.LoadFromText("Email;Prénom \"x\" `y` ]z;né;prix\nann@x.example;Ζωή 'O' ]};13/03/2011;-12,5\n"
                    "bob@x.example;;;\n",
                    {.Separator = ';', .Header = HeaderLine::Present});
  const std::string table = NewTable(connection.Kind(), dialect.Table);
  CreateNewTable(connection, table, list, {0, 1, 2, 3});
  EXPECT_THAT(ListTables(connection), Contains(table));
  // The date and the price are written twice: as text into the columns made from the list, and
  // into typed ones. DECIMAL(9,2) therefore gives -12,50 back where the text stays -12,5.
  connection.Rows("ALTER TABLE " + std::string(dialect.QuotedTable) + " ADD \"jour\" DATE");
  connection.Rows("ALTER TABLE " + std::string(dialect.QuotedTable) + " ADD \"somme\" DECIMAL(9,2)");

  std::vector<TSqlField> fields;
  for (const TSqlConnection::TColumn &column : DescribeTable(connection, table)) {
    EXPECT_EQ(column.IsKey, column.Name == "Email") << column.Name;
    // A column from the list takes the number of pairs made so far, which is its own place, as the
    // two added columns come last.
    fields.push_back({column, column.Name == "jour"    ? 2
                              : column.Name == "somme" ? 3
                                                       : static_cast<int>(fields.size())});
  }
  ASSERT_EQ(fields.size(), 6u);
  TSqlExportResult result = ExportRows(connection, table, fields, list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(2, 0, 0)) << result.Refusal;
  // Bob's price alone changes, yet both rows count as updated, because both were found by their
  // key.
  list.Get(1).SetField(3, "7");
  result = ExportRows(connection, table, fields, list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(0, 0, 2)) << result.Refusal;

  const std::string request = GetRequest(connection.Kind(), table, ListColumns(connection, table));
  TSheetRows rows;
  connection.ReadOnly();
  connection.Read(request, rows, 10);
  const TDataList read = rows.TakeRows();
  ASSERT_EQ(read.GetCount(), 2);
  EXPECT_EQ(read.Get(0).TabLine(), "ann@x.example\tΖωή 'O' ]}\t13/03/2011\t-12,5\t13/03/2011\t-12,50");
  EXPECT_EQ(read.Get(1).GetField(5), "7,00");
  try {
    connection.Rows("DELETE FROM " + std::string(dialect.QuotedTable));
  } catch (const ETovarelle &) { // Oracle refuses it at once
  }
  // Ending the old connection undoes what it hadn't committed, so both rows must be there whether
  // the DELETE was refused or merely not kept.
  opened.emplace(settings);
  EXPECT_EQ(opened->Rows("SELECT 1 FROM " + std::string(dialect.QuotedTable)).size(), 2u) << "it was only read";
}

INSTANTIATE_TEST_SUITE_P(
    , SqlDialect,
    testing::Values(TDialect{"SQL Server (test)", "MSSQL", "Kunden ]Köln", "[dbo].[Kunden ]]Köln]"},
                    TDialect{"Oracle (test)", "ORACLE", "Kunden \"Köln\"", "\"Kunden \"\"Köln\"\"\""}));

} // namespace

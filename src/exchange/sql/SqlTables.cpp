#include "exchange/sql/SqlTables.h"
#include "base/Errors.h"
#include "data/DataContents.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {
std::string Quoted(const std::string &name, char quote) {
  const std::string mark(1, quote);
  return mark + Replace(name, mark, mark + mark) + mark;
}
} // namespace

std::vector<std::string> ListTables(TSqlConnection &connection) {
  std::vector<std::string> tables;
  const auto add = [&](const std::string &request, const std::vector<std::string> &parameters = {}) {
    for (const std::vector<std::string> &row : connection.Rows(request, parameters))
      tables.push_back(row.size() < 2 ? row.at(0)
                                      : "[" + Replace(row[0], "]", "]]") + "].[" + Replace(row[1], "]", "]]") + "]");
  };
  switch (connection.Kind()) {
  case SqlKind::SqlServer:
    for (const char *type : {"BASE TABLE", "VIEW"})
      add("SELECT TABLE_SCHEMA, TABLE_NAME FROM INFORMATION_SCHEMA.TABLES WHERE TABLE_TYPE = ?", {type});
    break;
  case SqlKind::MySql: add("SELECT TABLE_NAME FROM INFORMATION_SCHEMA.TABLES WHERE TABLE_SCHEMA = DATABASE()"); break;
  case SqlKind::Oracle: add("SELECT table_name FROM user_tables UNION SELECT view_name FROM user_views"); break;
  }
  std::sort(tables.begin(), tables.end());
  return tables;
}

std::string QuotedTable(SqlKind kind, const std::string &table) {
  return kind == SqlKind::SqlServer ? table : QuotedColumn(kind, table);
}

std::string QuotedColumn(SqlKind kind, const std::string &column) {
  return Quoted(column, kind == SqlKind::MySql ? '`' : '"');
}

std::string GetRequest(SqlKind kind, const std::string &table, const std::vector<std::string> &columns) {
  std::string request;
  for (const std::string &column : columns)
    request += (request.empty() ? "SELECT " : ", ") + QuotedColumn(kind, column);
  return request.empty() ? "" : request + "\r\nFROM " + QuotedTable(kind, table) + ";";
}

std::vector<std::string> ListColumns(TSqlConnection &connection, const std::string &table) {
  TSheetRows rows;
  connection.Read("SELECT * FROM " + QuotedTable(connection.Kind(), table) + " WHERE 1 = 0", rows, 0);
  return rows.Names();
}

/// Those that the server numbers itself. Older ones than these statements number rows in ways that nobody can see.
static std::vector<std::vector<std::string>> NumberedColumns(TSqlConnection &connection, const std::string &table) {
  try {
    switch (connection.Kind()) {
    case SqlKind::MySql:
      return connection.Rows("SELECT COLUMN_NAME FROM INFORMATION_SCHEMA.COLUMNS WHERE TABLE_SCHEMA = DATABASE() AND "
                             "TABLE_NAME = ? AND EXTRA LIKE '%auto_increment%'",
                             {table});
    case SqlKind::SqlServer:
      return connection.Rows("SELECT name FROM sys.identity_columns WHERE object_id = OBJECT_ID(?)", {table});
    case SqlKind::Oracle:
      return connection.Rows(
          "SELECT COLUMN_NAME FROM USER_TAB_COLUMNS WHERE TABLE_NAME = ? AND IDENTITY_COLUMN = 'YES'", {table});
    }
  } catch (const EAbort &) {
    throw;
  } catch (const ETovarelle &) {
  }
  return {};
}

std::vector<TSqlConnection::TColumn> DescribeTable(TSqlConnection &connection, const std::string &table) {
  const SqlKind kind = connection.Kind();
  std::vector<TSqlConnection::TColumn> columns =
      connection.Columns("SELECT * FROM " + QuotedTable(kind, table) + " WHERE 1 = 0");
  std::vector<std::vector<std::string>> keys;
  size_t name = 0;
  if (kind == SqlKind::MySql) {
    keys = connection.Rows("SELECT COLUMN_NAME FROM INFORMATION_SCHEMA.COLUMNS WHERE TABLE_SCHEMA = DATABASE() AND "
                           "TABLE_NAME = ? AND COLUMN_KEY = 'PRI'",
                           {table});
  } else if (kind == SqlKind::Oracle) {
    keys =
        connection.Rows("SELECT COLUMN_NAME FROM USER_TAB_COLUMNS WHERE TABLE_NAME = ? AND NULLABLE <> 'Y'", {table});
  } else { // "[schema].[table]"
    const size_t middle = table.find("].[");
    const auto plain = [](const std::string &part) { return Replace(part, "]]", "]"); };
    keys = connection.Rows("{CALL sp_pkeys(?, ?)}", {plain(table.substr(middle + 3, table.size() - middle - 4)),
                                                     plain(table.substr(1, middle - 1))});
    name = 3; // behind catalogue, schema and table
  }
  for (const std::vector<std::string> &key : keys)
    for (TSqlConnection::TColumn &column : columns)
      if (key.size() > name && EqualNoCase(column.Name, key[name])) column.IsKey = true;
  for (const std::vector<std::string> &numbered : NumberedColumns(connection, table))
    for (TSqlConnection::TColumn &column : columns) column.IsNumbered |= EqualNoCase(column.Name, numbered.at(0));
  return columns;
}

std::string NewTable(SqlKind kind, const std::string &name) {
  return kind == SqlKind::SqlServer ? "[dbo].[" + Replace(name, "]", "]]") + "]" : name;
}

TDataList ListOfColumns(const std::vector<std::string> &names) {
  TDataList list;
  for (const std::string &name : names) AddContent(list, TDataContents::FromHeader(name), name);
  return list;
}

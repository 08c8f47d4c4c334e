#include "exchange/sql/SqlTables.h"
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

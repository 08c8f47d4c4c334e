// The statements that ask a server for its tables, each kind in its own words.
#pragma once
#include "data/DataList.h"
#include "exchange/sql/SqlConnection.h"

/// Views too. Those of SQL Server are called "[schema].[table]".
std::vector<std::string> ListTables(TSqlConnection &connection);
/// As statements name it. A table of SQL Server is so already.
std::string QuotedTable(SqlKind kind, const std::string &table);
std::string QuotedColumn(SqlKind kind, const std::string &column);
/// All columns of a table.
std::string GetRequest(SqlKind kind, const std::string &table, const std::vector<std::string> &columns);
std::vector<std::string> ListColumns(TSqlConnection &connection, const std::string &table);
/// With their kinds, and which of them make up the key.
std::vector<TSqlConnection::TColumn> DescribeTable(TSqlConnection &connection, const std::string &table);
/// An empty list with the columns of a table or request. What each name tells of its content pairs it with the column of
/// another list that is called otherwise: "email" with "Adresse e-mail".
TDataList ListOfColumns(const std::vector<std::string> &names);
/// The name that statements use for a new table.
std::string NewTable(SqlKind kind, const std::string &name);

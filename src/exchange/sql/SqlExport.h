// Writes lists into a database: into a new table, or into one that is there, whose rows are then found by their keys.
// Columns that nothing is written to stay as they are.
#pragma once
#include "data/DataList.h"
#include "exchange/sql/SqlConnection.h"

struct TSqlExportResult {
  int Added = 0, Errors = 0, Updated = 0;
  std::string Refusal = {}; // a line for each of the first refused rows: who, and why
  std::string Guessed = {}; // a line for each column with values such as "5/01/1968" that the language decided about
};

/// The name that a column of the list gets in a database: as long as that allows, and none of `taken`.
std::string ColumnNameFor(SqlKind kind, const std::string &caption, const std::vector<std::string> &taken = {});

/// Columns for these fields, wide enough for every value; that of the addresses is the key. Throws ETovarelle.
void CreateNewTable(TSqlConnection &connection, const std::string &table, const TDataList &list,
                    const std::vector<int> &fields);

/// The same at the end of a table that is there. Names that it has get a number.
void AddColumns(TSqlConnection &connection, const std::string &table, const TDataList &list,
                const std::vector<int> &fields);

struct TSqlField {
  TSqlConnection::TColumn Column; // of the table
  int Field = -1;                 // of the list; none for a key that nobody knows yet
};
/// Who has no number in a table that numbers its rows is found there by his address, or comes in as a new row.
/// Into columns of any kind: values go in the form of their column, empty ones as NULL. Who has a value that the column
/// can't hold is refused whole. A stopped export keeps what was written until then.
TSqlExportResult ExportRows(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields,
                            const TDataList &rows, TProgress *progress = nullptr);

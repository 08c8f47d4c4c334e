#include "exchange/sql/SqlExport.h"
#include "data/Folding.h"
#include "exchange/sql/SqlTables.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

namespace {

using TValues = TSqlConnection::TValues;

std::string NumberValue(std::string text) {
  if (EqualNoCase(text, Loc("qsSheetTrue"))) return "1";
  if (EqualNoCase(text, Loc("qsSheetFalse"))) return "0";
  text = Replace(Replace(text, "\u00A0", ""), " ", "");
  if (HasDecimalComma() && text.find(',') != std::string::npos) text = Replace(Replace(text, ".", ""), ",", ".");
  return text;
}

/// "13/03/2011 14:10" as every server reads it.
std::string DateValue(const std::string &text) {
  const size_t blank = std::min(text.find(' '), text.size());
  const TDateTime date = ReadDate(text.substr(0, blank), IsDayFirstLanguage());
  if (!date) return text;
  std::string time = Trim(text.substr(blank));
  if (time.size() == 5) time += ":00";
  return FormatDateTime("yyyy-mm-dd", date) + " " + (time.empty() ? "00:00:00" : time);
}

std::optional<std::string> ValueOf(const TSqlField &field, const TRow &row) {
  const std::string text = Trim(row.GetField(field.Field));
  if (text.empty()) return std::nullopt;
  switch (field.Column.Kind) {
  case TSqlConnection::Value::Number:
  case TSqlConnection::Value::Bool: return NumberValue(text);
  case TSqlConnection::Value::Date: return DateValue(text);
  default: return text;
  }
}

/// MySQL takes the text "1" for the bits of that letter.
std::string PlaceFor(SqlKind kind, const TSqlField &field) {
  return kind == SqlKind::MySql && field.Column.Kind == TSqlConnection::Value::Bool ? "CAST(? AS UNSIGNED)" : "?";
}

std::string Joined(const std::vector<std::string> &parts, const char *between) {
  return fmt::format("{}", fmt::join(parts, between));
}

/// The commands for one table, and the keys that it has.
class TWriter {
public:
  TWriter(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields)
      : connection_(connection), fields_(fields) {
    const SqlKind kind = connection.Kind();
    const std::string name = QuotedTable(kind, table);
    std::vector<std::string> columns, places, settings, conditions, keys;
    for (const TSqlField &field : fields) {
      const std::string column = QuotedColumn(kind, field.Column.Name), place = PlaceFor(kind, field);
      columns.push_back(column);
      places.push_back(place);
      (field.Column.IsKey ? conditions : settings).push_back(column + " = " + place);
      if (field.Column.IsKey) keys.push_back(column);
    }
    insert_ = "INSERT INTO " + name + " (" + Joined(columns, ", ") + ") VALUES (" + Joined(places, ", ") + ")";
    if (keys.empty()) return;
    if (!settings.empty())
      update_ = "UPDATE " + name + " SET " + Joined(settings, ", ") + " WHERE " + Joined(conditions, " AND ");
    TSheetRows known;
    connection.Read("SELECT " + Joined(keys, ", ") + " FROM " + name, known);
    const TDataList rows = known.TakeRows();
    for (const TRow row : rows.Rows()) keys_.insert(LowerText(row.TabLine()));
  }

  void Add(const TRow &row) {
    TValues values;
    std::string key;
    bool lacksKey = false;
    for (const TSqlField &field : fields_) {
      values.push_back(ValueOf(field, row));
      if (!field.Column.IsKey) continue;
      lacksKey |= !values.back();
      key += (key.empty() ? "" : "\t") + std::string(row.GetField(field.Field));
    }
    if (lacksKey) ++Result.Errors;
    else if (key.empty() || keys_.insert(LowerText(key)).second) inserts_.push_back(std::move(values));
    else updates_.push_back(std::move(values));
  }

  /// New rows first: one of them may stand in the list a second time.
  void Flush() {
    const std::vector<bool> added = connection_.RunForEach(insert_, inserts_);
    for (size_t i = 0; i < inserts_.size(); ++i) {
      if (added[i]) ++Result.Added;
      else if (update_.empty()) ++Result.Errors;
      else updates_.push_back(inserts_[i]); // the server knows the key in another form
    }
    inserts_.clear();
    std::vector<TValues> rows;
    for (const TValues &values : updates_) rows.push_back(KeysLast(values));
    updates_.clear();
    if (update_.empty()) {
      Result.Updated += static_cast<int>(rows.size()); // nothing but the key
      return;
    }
    for (const bool went : connection_.RunForEach(update_, rows)) ++(went ? Result.Updated : Result.Errors);
  }

  TSqlExportResult Result;

private:
  TValues KeysLast(const TValues &values) const {
    TValues ordered;
    for (const bool keys : {false, true})
      for (size_t i = 0; i < values.size(); ++i)
        if (fields_[i].Column.IsKey == keys) ordered.push_back(values[i]);
    return ordered;
  }

  TSqlConnection &connection_;
  const std::vector<TSqlField> &fields_;
  std::string insert_, update_;
  std::unordered_set<std::string> keys_;
  std::vector<TValues> inserts_, updates_;
};

} // namespace

void CreateNewTable(TSqlConnection &connection, const std::string &table, const TDataList &list,
                    const std::vector<int> &fields) {
  constexpr size_t shortest = 50, longest = 1000;
  const SqlKind kind = connection.Kind();
  const char *const type = kind == SqlKind::SqlServer ? "NVARCHAR" : kind == SqlKind::MySql ? "VARCHAR" : "VARCHAR2";
  const char *const longType = kind == SqlKind::SqlServer ? "NVARCHAR(MAX)"
                               : kind == SqlKind::MySql   ? "LONGTEXT"
                                                          : "CLOB";
  std::vector<std::string> columns;
  for (const int field : fields) {
    size_t length = shortest;
    for (const TRow row : list.Rows()) length = std::max(length, CharacterCount(row.GetField(field)));
    const bool isKey = list.GetFieldContent(field) == ContentKind::Email;
    std::string column = QuotedColumn(kind, list.getFieldCaption(field)) + " ";
    column += length > longest && !isKey ? longType
                                         : fmt::format("{}({})", type, isKey ? std::max<size_t>(length, 255) : length);
    columns.push_back(column + (isKey ? " NOT NULL PRIMARY KEY" : ""));
  }
  connection.Rows("CREATE TABLE " + QuotedTable(kind, table) + " (" + Joined(columns, ", ") + ")" +
                  (kind == SqlKind::MySql ? " CHARACTER SET utf8mb4" : ""));
}

TSqlExportResult ExportRows(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields,
                            const std::vector<TRow> &rows, TProgress *progress) {
  constexpr size_t together = 10'000;
  if (connection.Kind() == SqlKind::Oracle)
    connection.Rows("ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS'");
  TWriter writer(connection, table, fields);
  for (size_t i = 0; i < rows.size(); ++i) {
    writer.Add(rows[i]);
    if ((i + 1) % together && i + 1 < rows.size()) continue;
    writer.Flush();
    if (progress && !progress->Step(static_cast<int64_t>(i + 1), static_cast<int64_t>(rows.size()))) break;
  }
  return writer.Result;
}

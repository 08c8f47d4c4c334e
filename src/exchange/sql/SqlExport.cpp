#include "exchange/sql/SqlExport.h"
#include "data/Folding.h"
#include "exchange/sql/SqlTables.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <unordered_map>

namespace {

using TValues = TSqlConnection::TValues;

std::string NumberValue(std::string text) {
  if (EqualNoCase(text, Loc("qsSheetTrue"))) return "1";
  if (EqualNoCase(text, Loc("qsSheetFalse"))) return "0";
  text = Replace(Replace(text, "\u00A0", ""), " ", "");
  if (HasDecimalComma() && text.find(',') != std::string::npos) text = Replace(Replace(text, ".", ""), ",", ".");
  if (text.find('.') != std::string::npos && IsInCharSet(text, "-0123456789."))
    text = TrimRightChars(TrimRightChars(text, "0"), "."); // "12.50" is what a column of money gives
  return text;
}

/// "13/03/2011 14:10" as every server reads it. SQL Server may take the month for the day unless there is a "T".
std::string DateValue(const std::string &text, SqlKind kind) {
  const size_t blank = std::min(text.find(' '), text.size());
  const TDateTime date = ReadDate(text.substr(0, blank), IsDayFirstLanguage());
  if (!date) return text;
  std::string time = Trim(text.substr(blank));
  if (time.size() == 5) time += ":00";
  return FormatDateTime("yyyy-mm-dd", date) + (kind == SqlKind::SqlServer ? "T" : " ") +
         (time.empty() ? "00:00:00" : time);
}

/// As the column takes it. No key is empty.
std::optional<std::string> ValueOf(const TSqlConnection::TColumn &column, std::string_view shown, SqlKind kind) {
  const std::string text = Trim(shown);
  if (text.empty() && column.Kind == TSqlConnection::Value::Text && !column.TakesNull && !column.IsKey) return text;
  if (text.empty()) return std::nullopt;
  switch (column.Kind) {
  case TSqlConnection::Value::Number:
  case TSqlConnection::Value::Bool: return NumberValue(text);
  case TSqlConnection::Value::Date: return DateValue(text, kind);
  default: return text;
  }
}

bool IsBreak(char c) { return c == TSheetRows::Break || c == TSheetRows::WindowsBreak; }

/// The list shows a blank for each line break: in front of what was changed and behind it they come back.
std::string WithBreaksOf(const std::string &old, std::string text) {
  const auto isSame = [](char before, char now) { return before == now || (now == ' ' && IsBreak(before)); };
  const size_t most = std::min(old.size(), text.size());
  size_t front = 0, back = 0;
  for (; front < most && isSame(old[front], text[front]); ++front) text[front] = old[front];
  for (; back < most - front && isSame(old[old.size() - back - 1], text[text.size() - back - 1]); ++back)
    text[text.size() - back - 1] = old[old.size() - back - 1];
  return TSheetRows::WithBreaks(text);
}

/// MySQL takes the text "1" for the bits of that letter.
std::string PlaceFor(SqlKind kind, const TSqlField &field) {
  return kind == SqlKind::MySql && field.Column.Kind == TSqlConnection::Value::Bool ? "CAST(? AS UNSIGNED)" : "?";
}

std::string Joined(const std::vector<std::string> &parts, const char *between) {
  return fmt::format("{}", fmt::join(parts, between));
}

/// Of a new column: text with room for every value.
std::string TypeFor(SqlKind kind, const TDataList &list, int field, bool isKey) {
  constexpr size_t shortest = 50, shortestKey = 255, longest = 1000;
  size_t length = isKey ? shortestKey : shortest;
  for (const TRow row : list.Rows()) length = std::max(length, CharacterCount(row.GetField(field)));
  if (length > longest && !isKey)
    return kind == SqlKind::SqlServer ? "NVARCHAR(MAX)" : kind == SqlKind::MySql ? "LONGTEXT" : "CLOB";
  const char *const type = kind == SqlKind::SqlServer ? "NVARCHAR" : kind == SqlKind::MySql ? "VARCHAR" : "VARCHAR2";
  return fmt::format("{}({}){}", type, length, isKey ? " NOT NULL PRIMARY KEY" : "");
}

/// The commands for one table, and the rows that it has. Of those only what differs is written: values that stay keep what
/// a list doesn't show. Texts that change keep their line breaks.
class TWriter {
public:
  TWriter(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields)
      : connection_(connection), table_(QuotedTable(connection.Kind(), table)), fields_(fields) {
    std::vector<std::string> places;
    for (const TSqlField &field : fields) {
      columns_.push_back(QuotedColumn(connection.Kind(), field.Column.Name));
      places.push_back(PlaceFor(connection.Kind(), field));
      hasKey_ |= field.Column.IsKey;
    }
    const std::string columns = Joined(columns_, ", ");
    insert_ = "INSERT INTO " + table_ + " (" + columns + ") VALUES (" + Joined(places, ", ") + ")";
    if (!hasKey_) return;
    TSheetRows known;
    known.KeepBreaks();
    connection.Read("SELECT " + columns + " FROM " + table_, known);
    known_ = known.TakeRows();
    for (int i = 0; i < known_.GetCount(); ++i) places_.emplace(KeyOf(Values(known_.Rows()[i], true)), i);
  }

  void Add(const TRow &row) {
    TValues values = Values(row, false);
    for (size_t i = 0; i < values.size(); ++i)
      if (fields_[i].Column.IsKey && !values[i]) {
        ++Result.Errors;
        return;
      }
    const auto [place, isNew] = places_.emplace(hasKey_ ? KeyOf(values) : "", Changed);
    if (isNew || !hasKey_) inserts_.push_back(std::move(values));
    else if (TWhich differing = Differing(values, place->second); !IsNone(differing)) {
      if (place->second != Changed) KeepBreaks(values, known_.Rows()[place->second]);
      updates_.push_back({std::move(differing), std::move(values)});
      place->second = Changed;
    } else ++Result.Updated;
  }

  /// New rows first: one of them may stand in the list a second time.
  void Flush() {
    const std::vector<bool> added = connection_.RunForEach(insert_, inserts_);
    for (size_t i = 0; i < inserts_.size(); ++i) {
      if (added[i]) ++Result.Added;
      else if (!hasKey_ || !IsThere(inserts_[i])) ++Result.Errors;
      else
        updates_.push_back({Differing(inserts_[i], Changed), inserts_[i]}); // the server knows the key in another form
    }
    inserts_.clear();
    // Those that change all columns come last: they may be later rows of the same key.
    std::map<TWhich, std::vector<TValues>> together;
    for (TUpdate &update : updates_) together[update.Which].push_back(std::move(update.Values));
    updates_.clear();
    for (auto &[which, rows] : together) Update(which, rows);
  }

  TSqlExportResult Result;

private:
  using TWhich = std::vector<bool>; // columns
  struct TUpdate {
    TWhich Which;
    TValues Values;
  };
  static constexpr int Changed = -1; // instead of the place of a known row

  TValues Values(const TRow &row, bool isKnown) const {
    TValues values;
    for (size_t i = 0; i < fields_.size(); ++i) {
      std::string shown(row.GetField(isKnown ? static_cast<int>(i) : fields_[i].Field));
      if (isKnown) std::replace_if(shown.begin(), shown.end(), IsBreak, ' ');
      values.push_back(ValueOf(fields_[i].Column, shown, connection_.Kind()));
    }
    return values;
  }

  void KeepBreaks(TValues &values, const TRow &known) const {
    for (size_t i = 0; i < fields_.size(); ++i)
      if (values[i] && fields_[i].Column.Kind == TSqlConnection::Value::Text && !fields_[i].Column.IsKey)
        values[i] = WithBreaksOf(Trim(known.GetField(static_cast<int>(i))), *values[i]);
  }

  std::string KeyOf(const TValues &values) const {
    std::string key;
    for (size_t i = 0; i < values.size(); ++i)
      if (fields_[i].Column.IsKey) (key += values[i].value_or("")) += '\t';
    return LowerText(key);
  }

  TWhich Differing(const TValues &values, int place) const {
    TWhich which(fields_.size());
    const TValues old = place == Changed ? TValues() : Values(known_.Rows()[place], true);
    for (size_t i = 0; i < which.size(); ++i)
      which[i] = !fields_[i].Column.IsKey && (old.empty() || old[i] != values[i]);
    return which;
  }
  static bool IsNone(const TWhich &which) { return std::find(which.begin(), which.end(), true) == which.end(); }

  std::vector<std::string> Conditions() const {
    std::vector<std::string> conditions;
    for (size_t i = 0; i < fields_.size(); ++i)
      if (fields_[i].Column.IsKey) conditions.push_back(columns_[i] + " = " + PlaceFor(connection_.Kind(), fields_[i]));
    return conditions;
  }

  bool IsThere(const TValues &values) {
    std::vector<std::string> key;
    for (size_t i = 0; i < fields_.size(); ++i)
      if (fields_[i].Column.IsKey) key.push_back(*values[i]);
    return !connection_.Rows("SELECT 1 FROM " + table_ + " WHERE " + Joined(Conditions(), " AND "), key).empty();
  }

  void Update(const TWhich &which, const std::vector<TValues> &rows) {
    if (IsNone(which)) { // nothing but the key
      Result.Updated += static_cast<int>(rows.size());
      return;
    }
    std::vector<std::string> settings;
    std::vector<size_t> order;
    for (const bool isKey : {false, true})
      for (size_t i = 0; i < fields_.size(); ++i) {
        if (fields_[i].Column.IsKey != isKey || (!isKey && !which[i])) continue;
        if (!isKey) settings.push_back(columns_[i] + " = " + PlaceFor(connection_.Kind(), fields_[i]));
        order.push_back(i);
      }
    std::vector<TValues> ordered;
    for (const TValues &values : rows) {
      TValues &row = ordered.emplace_back();
      for (const size_t i : order) row.push_back(values[i]);
    }
    const std::string update =
        "UPDATE " + table_ + " SET " + Joined(settings, ", ") + " WHERE " + Joined(Conditions(), " AND ");
    for (const bool went : connection_.RunForEach(update, ordered)) ++(went ? Result.Updated : Result.Errors);
  }

  TSqlConnection &connection_;
  const std::string table_;
  const std::vector<TSqlField> &fields_;
  std::vector<std::string> columns_; // as commands name them
  std::string insert_;
  bool hasKey_ = false;
  TDataList known_;
  std::unordered_map<std::string, int> places_; // of the known rows, by their keys
  std::vector<TValues> inserts_;
  std::vector<TUpdate> updates_;
};

} // namespace

void CreateNewTable(TSqlConnection &connection, const std::string &table, const TDataList &list,
                    const std::vector<int> &fields) {
  const SqlKind kind = connection.Kind();
  std::vector<std::string> columns;
  for (const int field : fields)
    columns.push_back(QuotedColumn(kind, list.getFieldCaption(field)) + " " +
                      TypeFor(kind, list, field, list.GetFieldContent(field) == ContentKind::Email));
  connection.Rows("CREATE TABLE " + QuotedTable(kind, table) + " (" + Joined(columns, ", ") + ")" +
                  (kind == SqlKind::MySql ? " CHARACTER SET utf8mb4" : ""));
}

void AddColumns(TSqlConnection &connection, const std::string &table, const TDataList &list,
                const std::vector<int> &fields) {
  const SqlKind kind = connection.Kind();
  std::vector<std::string> names = ListColumns(connection, table);
  for (const int field : fields) {
    const std::string wanted = list.getFieldCaption(field);
    std::string name = wanted;
    const auto isName = [&](const std::string &other) { return LowerText(other) == LowerText(name); };
    for (int number = 1; std::any_of(names.begin(), names.end(), isName); ++number)
      name = fmt::format("{} ({})", wanted, number);
    names.push_back(name);
    connection.Rows("ALTER TABLE " + QuotedTable(kind, table) + " ADD " + QuotedColumn(kind, name) + " " +
                    TypeFor(kind, list, field, false));
  }
}

TSqlExportResult ExportRows(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields,
                            const TDataList &rows, TProgress *progress) {
  constexpr int first = 1000, together = 10'000;
  if (connection.Kind() == SqlKind::Oracle)
    connection.Rows("ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS' NLS_TIMESTAMP_FORMAT = "
                    "'YYYY-MM-DD HH24:MI:SS' NLS_NUMERIC_CHARACTERS = '.,'");
  TWriter writer(connection, table, fields);
  const int count = rows.GetCount();
  for (int i = 0; i < count; ++i) {
    writer.Add(rows.Rows()[i]);
    if ((i + 1) % together && i + 1 != first && i + 1 < count) continue;
    writer.Flush();
    if (i + 1 == first && writer.Result.Errors == first) { // one by one the others would take hours to be refused, too
      writer.Result.Errors = count;
      break;
    }
    if (progress && !progress->Step(i + 1, count)) break;
  }
  writer.Result.Refusal = connection.Refusal();
  return writer.Result;
}

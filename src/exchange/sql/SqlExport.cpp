#include "exchange/sql/SqlExport.h"
#include "base/Errors.h"
#include "data/Folding.h"
#include "exchange/sql/SqlTables.h"
#include "recipients/Namesakes.h"
#include "shared/Charsets.h"
#include "shared/DateReader.h"
#include "shared/Loc.h"
#include "shared/NumberReader.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <unordered_map>
#include <unordered_set>

namespace {

using TValues = TSqlConnection::TValues;

/// A value that a column can't hold: what the person reads of it.
struct TNotRead {
  std::string Reason;
};

/// How the values of one column are to be understood.
class TValueReader {
public:
  explicit TValueReader(const TSqlConnection::TColumn &column, SqlKind kind) : column_(column), kind_(kind) {}
  /// All values of a list are seen first: they show how the others are meant.
  void Learn(const TDataList &list, int field) {
    if (field < 0) return;
    const TFieldDef &column = list.Fields()[field];
    dates_ = TDateReader(column.Years(), column.Dates.GetOrder());
    numbers_ = column.Numbers;
    if (column_.Kind == TSqlConnection::Value::Text) return;
    for (const TRow row : list.Rows()) Learn(row.GetField(field));
  }
  void Learn(std::string_view value) { IsDate() ? dates_.Learn(value) : numbers_.Learn(value); }
  bool IsDate() const { return column_.Kind == TSqlConnection::Value::Date; }
  /// The language decides about one of them.
  bool IsOpen() const {
    return IsDate() ? dates_.GetOrder() == TDateReader::Order::Language && dates_.NeedsOrder() : numbers_.IsOpen();
  }
  std::string HowRead(std::string_view shown) const {
    std::string number = IsDate() ? "" : numbers_.Read(shown).value_or("");
    if (HasDecimalComma()) std::ranges::replace(number, '.', ',');
    return LocFormat("qsSQLReadAs", column_.Name, shown, IsDate() ? DateInWords(dates_.Read(shown)) : number);
  }
  /// As the column takes it. No key is empty.
  std::optional<std::string> Read(std::string_view shown) const {
    const std::string text = Trim(shown);
    if (text.empty() && column_.Kind == TSqlConnection::Value::Text && !column_.TakesNull && !column_.IsKey)
      return text;
    if (text.empty()) return std::nullopt;
    switch (column_.Kind) {
    case TSqlConnection::Value::Number:
    case TSqlConnection::Value::Bool: return Number(text);
    case TSqlConnection::Value::Date: return Date(text);
    default: return text;
    }
  }

private:
  std::string Number(const std::string &text) const {
    if (const std::optional<bool> truth = ReadTruth(text)) return *truth ? "1" : "0";
    const std::optional<std::string> number = numbers_.Read(text);
    if (!number) throw TNotRead{LocFormat("qsSQLNoNumber", column_.Name, text)};
    if (column_.IsWhole && number->find('.') != std::string::npos)
      throw TNotRead{LocFormat("qsSQLNoWholeNumber", column_.Name, text)};
    return *number;
  }
  /// As every server reads it. SQL Server may take the month for the day unless there is a "T".
  std::string Date(const std::string &text) const {
    const TDateTime date = dates_.Read(text);
    if (!date) throw TNotRead{LocFormat("qsSQLNoDate", column_.Name, text)};
    return FormatDateTime(kind_ == SqlKind::SqlServer ? "yyyy-mm-dd'T'hh:nn:ss" : "yyyy-mm-dd hh:nn:ss", date);
  }
  const TSqlConnection::TColumn &column_;
  SqlKind kind_;
  TDateReader dates_;
  TNumberReader numbers_;
};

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
  TWriter(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields,
          const TDataList &list)
      : connection_(connection), table_(QuotedTable(connection.Kind(), table)), fields_(fields),
        emailField_(list.GetFieldByContent(ContentKind::Email)) {
    std::vector<std::string> places;
    for (const TSqlField &field : fields) {
      columns_.push_back(QuotedColumn(connection.Kind(), field.Column.Name));
      places.push_back(PlaceFor(connection.Kind(), field));
      hasKey_ |= field.Column.IsKey;
      numbers_ |= field.Column.IsKey && field.Column.IsNumbered;
      if (!IsNumber(field)) withoutNumber_.push_back(columns_.size() - 1);
      ownReaders_.emplace_back(field.Column, connection.Kind());
      readers_.emplace_back(field.Column, connection.Kind()).Learn(list, field.Field);
    }
    const std::string columns = Joined(columns_, ", ");
    insert_ = "INSERT INTO " + table_ + " (" + columns + ") VALUES (" + Joined(places, ", ") + ")";
    std::vector<std::string> others, placesOfOthers;
    for (const size_t i : withoutNumber_) others.push_back(columns_[i]), placesOfOthers.push_back(places[i]);
    insertNew_ =
        "INSERT INTO " + table_ + " (" + Joined(others, ", ") + ") VALUES (" + Joined(placesOfOthers, ", ") + ")";
    if (hasKey_) {
      TSheetRows known;
      known.KeepBreaks();
      connection.Read("SELECT " + columns + " FROM " + table_, known);
      known_ = known.TakeRows();
      for (int i = 0; i < known_.GetCount(); ++i) places_.emplace(KeyOf(KnownValues(i)), i);
      if (numbers_) FindUnnumbered(list);
    }
    for (size_t i = 0; i < fields_.size(); ++i) LearnFromTable(i, list);
  }

  void Add(const TRow &row, int number) {
    TPerson person{.Name = NameOf(row, number), .Values = {}};
    try {
      for (size_t i = 0; i < fields_.size(); ++i) {
        person.Values.push_back(readers_[i].Read(row.GetField(fields_[i].Field)));
        if (fields_[i].Column.IsKey && !fields_[i].Column.IsNumbered && !person.Values[i])
          throw TNotRead{LocFormat("qsSQLNoKey", fields_[i].Column.Name)};
      }
    } catch (const TNotRead &value) {
      return Refuse(person, value.Reason);
    }
    if (LacksNumber(person.Values) && !TakeNumber(person.Values, AddressOf(row))) {
      newcomers_.push_back(std::move(person));
      return;
    }
    if (hasKey_) { // of a couple one would be written over the other
      const auto [first, isFirst] = taken_.emplace(KeyOf(person.Values), row);
      if (!isFirst && MayBeOthers(first->second, row)) return Refuse(person, Loc("qsSQLSameKey"));
    }
    const auto [place, isNew] = places_.emplace(hasKey_ ? KeyOf(person.Values) : "", Changed);
    if (isNew || !hasKey_) inserts_.push_back(std::move(person));
    else if (TWhich differing = Differing(person.Values, place->second); !IsNone(differing)) {
      if (place->second != Changed) KeepBreaks(person.Values, known_.Rows()[place->second]);
      updates_[std::move(differing)].push_back(std::move(person));
      place->second = Changed;
    } else ++Result.Updated;
  }

  /// New rows first: one of them may stand in the list a second time.
  void Flush() {
    Run(insertNew_, std::exchange(newcomers_, {}), withoutNumber_,
        [&](const TPerson &person, const std::string &refusal) {
          refusal.empty() ? void(++Result.Added) : Refuse(person, refusal);
        });
    std::vector<TPerson> known; // to the server, in another form of the key
    Run(insert_, std::exchange(inserts_, {}), {}, [&](TPerson &person, const std::string &refusal) {
      if (refusal.empty()) ++Result.Added;
      else if (hasKey_) known.push_back(std::move(person)), known.back().Refusal = refusal;
      else Refuse(person, refusal);
    });
    for (TPerson &person : known)
      if (IsThere(person.Values)) updates_[Differing(person.Values, Changed)].push_back(std::move(person));
      else Refuse(person, person.Refusal);
    // Those that change all columns come last: they may be later rows of the same key.
    for (auto &[which, people] : std::exchange(updates_, {})) Update(which, std::move(people));
  }

  TSqlExportResult Result;

private:
  using TWhich = std::vector<bool>; // columns
  struct TPerson {
    std::string Name; // as refusals call him
    TValues Values;
    std::string Refusal = {};
  };
  static constexpr int Changed = -1; // instead of the place of a known row

  static std::optional<std::string> ReadOrNone(const TValueReader &reader, std::string_view shown) {
    try {
      return reader.Read(shown);
    } catch (const TNotRead &) { // he is refused later
      return std::nullopt;
    }
  }

  /// The known row that has the key of this one of the list; -1 for none.
  int PlaceOf(const TRow &row) const {
    TValues values;
    for (size_t i = 0; i < fields_.size(); ++i)
      values.push_back(fields_[i].Column.IsKey ? ReadOrNone(readers_[i], row.GetField(fields_[i].Field))
                                               : std::nullopt);
    const auto place = places_.find(KeyOf(values));
    return place == places_.end() ? -1 : place->second;
  }

  /// Lists go out in another language than they came in, which then would turn "5/01/1968" or "1.500" into something else:
  /// where no value shows how such ones are meant, those that the table has for the same people do. Else it is told.
  void LearnFromTable(size_t column, const TDataList &list) {
    const int field = fields_[column].Field;
    TValueReader &reader = readers_[column];
    if (field < 0 || fields_[column].Column.IsKey || !reader.IsOpen()) return;
    const char *const examples[] = {reader.IsDate() ? "31/12/2000" : "0,5", reader.IsDate() ? "12/31/2000" : "0.5"};
    TValueReader ways[] = {reader, reader};
    bool isMeant[2] = {};
    for (const int way : {0, 1}) ways[way].Learn(examples[way]);
    std::string open;
    for (const TRow row : list.Rows()) {
      const std::string_view shown = row.GetField(field);
      const std::optional<std::string> read[] = {ReadOrNone(ways[0], shown), ReadOrNone(ways[1], shown)};
      if (read[0] == read[1]) continue;
      if (open.empty()) open = shown;
      const int place = hasKey_ ? PlaceOf(row) : -1;
      if (place < 0) continue;
      const std::optional<std::string> known = KnownValues(place)[column];
      for (const int way : {0, 1}) isMeant[way] |= known && read[way] == known;
    }
    for (const int way : {0, 1})
      if (isMeant[way]) reader.Learn(examples[way]);
    if (!open.empty() && reader.IsOpen()) Result.Guessed += (Result.Guessed.empty() ? "" : "\n") + reader.HowRead(open);
  }

  // People whom the list has no number for

  static bool IsNumber(const TSqlField &field) { return field.Column.IsKey && field.Column.IsNumbered; }
  bool LacksNumber(const TValues &values) const {
    for (size_t i = 0; numbers_ && i < values.size(); ++i)
      if (IsNumber(fields_[i]) && !values[i]) return true;
    return false;
  }
  std::string AddressOf(const TRow &row) const { return LowerText(Trim(row.GetField(emailField_))); }

  /// The rows of the table that no number of the list stands for, by their addresses.
  void FindUnnumbered(const TDataList &list) {
    size_t email = 0;
    while (email < fields_.size() && (fields_[email].Field != emailField_ || emailField_ < 0)) ++email;
    if (email == fields_.size()) return;
    std::vector<bool> isNamed(static_cast<size_t>(known_.GetCount()));
    for (const TRow row : list.Rows())
      if (const int place = PlaceOf(row); place >= 0) isNamed[static_cast<size_t>(place)] = true;
    for (int i = known_.GetCount() - 1; i >= 0; --i)
      if (const std::string address = LowerText(Trim(known_.Rows()[i].GetField(static_cast<int>(email))));
          !isNamed[static_cast<size_t>(i)] && !address.empty())
        unnumbered_[address].push_back(i);
  }

  /// False for who is new there.
  bool TakeNumber(TValues &values, const std::string &address) {
    const auto found = unnumbered_.find(address);
    if (found == unnumbered_.end() || found->second.empty()) return false;
    const TValues known = KnownValues(found->second.back());
    found->second.pop_back();
    for (size_t i = 0; i < values.size(); ++i)
      if (IsNumber(fields_[i])) values[i] = known[i];
    return true;
  }

  /// The address, else the key or the number of the row.
  std::string NameOf(const TRow &row, int number) const {
    int field = emailField_;
    for (const TSqlField &other : fields_)
      if (field < 0 && other.Column.IsKey) field = other.Field;
    const std::string name = Trim(row.GetField(field));
    return name.empty() ? LocFormat("qsSQLRowNumber", number) : name;
  }

  void Refuse(const TPerson &person, const std::string &reason) {
    constexpr int most = 50; // lines that somebody reads
    if (++Result.Errors <= most) Result.Refusal += (Result.Refusal.empty() ? "" : "\n") + person.Name + ": " + reason;
  }

  /// In a form of its own, whatever stands in the list.
  TValues KnownValues(int place) const {
    TValues values;
    for (size_t i = 0; i < fields_.size(); ++i) {
      std::string shown(known_.Rows()[place].GetField(static_cast<int>(i)));
      std::replace_if(shown.begin(), shown.end(), IsBreak, ' ');
      try {
        values.push_back(ownReaders_[i].Read(shown));
      } catch (const TNotRead &) {
        values.push_back(shown); // differs from all that the list can bring
      }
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
    const TValues old = place == Changed ? TValues() : KnownValues(place);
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

  void Update(const TWhich &which, std::vector<TPerson> people) {
    if (IsNone(which)) { // nothing but the key
      Result.Updated += static_cast<int>(people.size());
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
    const std::string update =
        "UPDATE " + table_ + " SET " + Joined(settings, ", ") + " WHERE " + Joined(Conditions(), " AND ");
    Run(update, std::move(people), order, [&](const TPerson &person, const std::string &refusal) {
      refusal.empty() ? void(++Result.Updated) : Refuse(person, refusal);
    });
  }

  /// With the values in this order, or in their own.
  void Run(const std::string &command, std::vector<TPerson> people, const std::vector<size_t> &order,
           const std::function<void(TPerson &, const std::string &)> &settled) {
    std::vector<TValues> rows;
    for (const TPerson &person : people) {
      TValues &row = rows.emplace_back(order.empty() ? person.Values : TValues());
      for (const size_t i : order) row.push_back(person.Values[i]);
    }
    connection_.RunForEach(command, rows,
                           [&](size_t row, const std::string &refusal) { settled(people[row], refusal); });
  }

  TSqlConnection &connection_;
  const std::string table_;
  const std::vector<TSqlField> &fields_;
  std::vector<TValueReader> readers_, ownReaders_; // of the list, and of the rows that the table has
  const int emailField_;
  std::vector<std::string> columns_; // as commands name them
  std::string insert_;
  bool hasKey_ = false, numbers_ = false;
  std::vector<size_t> withoutNumber_; // columns that a new row gets from the list
  std::string insertNew_;
  std::vector<TPerson> newcomers_;
  std::unordered_map<std::string, std::vector<int>> unnumbered_;
  TDataList known_;
  std::unordered_map<std::string, int> places_; // of the known rows, by their keys
  std::unordered_map<std::string, TRow> taken_; // by the same keys, the first row of the list that has it
  std::vector<TPerson> inserts_;
  std::map<TWhich, std::vector<TPerson>> updates_;
};

} // namespace

std::string ColumnNameFor(SqlKind kind, const std::string &caption, const std::vector<std::string> &taken) {
  const size_t longest = kind == SqlKind::MySql ? 64 : kind == SqlKind::SqlServer ? 128 : 30;
  const auto shortened = [&](const std::string &text, size_t length) { return Trim(Characters(text, 0, length)); };
  const std::string wanted = shortened(caption, longest);
  std::string name = wanted;
  const auto isName = [&](const std::string &other) { return LowerText(other) == LowerText(name); };
  for (int number = 1; std::ranges::any_of(taken, isName); ++number) {
    const std::string end = fmt::format(" ({})", number);
    name = shortened(wanted, longest - end.size()) + end;
  }
  return name;
}

/// Couples share one, and some people have none: a key would refuse them.
static bool HasEachAnAddress(const TDataList &list, int email) {
  std::unordered_set<std::string> known;
  for (const TRow row : list.Rows())
    if (const std::string address = LowerText(TrimView(row.GetField(email)));
        address.empty() || !known.insert(address).second)
      return false;
  return true;
}

void CreateNewTable(TSqlConnection &connection, const std::string &table, const TDataList &list,
                    const std::vector<int> &fields) {
  const SqlKind kind = connection.Kind();
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<std::string> names, columns;
  for (const int field : fields) {
    names.push_back(ColumnNameFor(kind, list.getFieldCaption(field), names));
    columns.push_back(QuotedColumn(kind, names.back()) + " " +
                      TypeFor(kind, list, field, field == email && HasEachAnAddress(list, email)));
  }
  connection.Rows("CREATE TABLE " + QuotedTable(kind, table) + " (" + Joined(columns, ", ") + ")" +
                  (kind == SqlKind::MySql ? " CHARACTER SET utf8mb4" : ""));
}

void AddColumns(TSqlConnection &connection, const std::string &table, const TDataList &list,
                const std::vector<int> &fields) {
  const SqlKind kind = connection.Kind();
  std::vector<std::string> names = ListColumns(connection, table);
  for (const int field : fields) {
    names.push_back(ColumnNameFor(kind, list.getFieldCaption(field), names));
    connection.Rows("ALTER TABLE " + QuotedTable(kind, table) + " ADD " + QuotedColumn(kind, names.back()) + " " +
                    TypeFor(kind, list, field, false));
  }
}

TSqlExportResult ExportRows(TSqlConnection &connection, const std::string &table, const std::vector<TSqlField> &fields,
                            const TDataList &rows, TProgress *progress) {
  constexpr int first = 1000, together = 10'000;
  if (connection.Kind() == SqlKind::Oracle)
    connection.Rows("ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS' NLS_TIMESTAMP_FORMAT = "
                    "'YYYY-MM-DD HH24:MI:SS' NLS_NUMERIC_CHARACTERS = '.,'");
  TWriter writer(connection, table, fields, rows);
  const int count = rows.GetCount();
  try {
    for (int i = 0; i < count; ++i) {
      writer.Add(rows.Rows()[i], i + 1);
      if ((i + 1) % together && i + 1 != first && i + 1 < count) continue;
      writer.Flush();
      if (i + 1 == first &&
          writer.Result.Errors == first) { // one by one the others would take hours to be refused, too
        writer.Result.Errors = count;
        break;
      }
      if (progress && !progress->Step(i + 1, count)) break;
    }
  } catch (const EAbort &) { // the person has stopped it in the middle
  }
  return writer.Result;
}

/*
 * Turns chosen rows of a table into records and hands them one by one to an export plugin, or
 * gathers them in a table of their own. Exportation filters the ids, lets a plugin that learns see
 * all values in a first pass, then begins the file and writes it in a second. Both passes run
 * through ForEachRecord, which works out calculated fields, reports progress and stops when
 * OnProgress says so; firstPercent_ and lastPercent_ tell it which part of the progress is its
 * own. Commit comes last, so that a stop before it leaves the target as it was.
 */
#include "exchange/lists/DataExport.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/ColumnNames.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <filesystem>

void TDataExportPlugin::OpenFile(const std::string &path) {
  const std::string folder = FolderOf(path);
  ForcePath(folder);
  std::error_code ignored;
  // The sweep runs before the new file exists, so that it can't meet it. A folder that can't be
  // read ends the loop at once, and a file that can't be removed stays: neither stops the export.
  for (const auto &entry : std::filesystem::directory_iterator(folder, ignored))
    if (IsLeftBehind(entry.path().string())) std::filesystem::remove(entry.path(), ignored);
  file_.emplace(path);
}

TDataExportEngine::TDataExportEngine(const TDataList &table, std::vector<TExportColumn> columns)
    : table_(table), columns_(std::move(columns)) {}

std::vector<TRowId> TDataExportEngine::Chosen(std::span<const TRowId> rows) {
  std::vector<TRowId> chosen;
  chosen.reserve(rows.size());
  for (const TRowId id : rows)
    if (!OnCriteria || OnCriteria(TRow(table_, id))) chosen.push_back(id);
  return chosen;
}

// The views given to `write` hold only until the next row, since calculated texts are overwritten
// in place. Who needs a value longer must copy it.
bool TDataExportEngine::ForEachRecord(std::span<const TRowId> rows,
                                      const std::function<void(std::span<const std::string_view>)> &write) {
  struct TValue {
    TDataFieldCalculator *Rule;
    std::string Text;
  };
  Rules.Initialize(table_);
  std::vector<TValue> calculated;
  bool hasRules = false;
  for (const TExportColumn &column : columns_) {
    calculated.push_back({Rules.Of(column.Field), {}});
    hasRules |= calculated.back().Rule != nullptr;
  }
  std::vector<std::string_view> fields, values(columns_.size());
  // -1 announces the first pass. A second pass begins with the percent that the first one ended
  // with.
  int percent = firstPercent_ ? firstPercent_ : -1;
  if (OnProgress && !OnProgress(percent)) return false;
  for (size_t i = 0; i < rows.size(); ++i) {
    const TRow row(table_, rows[i]);
    row.GetFields(fields);
    if (hasRules) Rules.SetCurrentRow(row);
    for (size_t column = 0; column < columns_.size(); ++column) {
      const auto field = static_cast<size_t>(columns_[column].Field);
      auto &[rule, text] = calculated[column];
      if (rule) {
        text.clear();
        rule->CalculateField(columns_[column].Field, text);
        values[column] = text;
      } else {
        // A row can have fewer fields than the table has columns; what it lacks is empty.
        values[column] = field < fields.size() ? fields[field] : std::string_view();
      }
    }
    write(values);
    const auto length = static_cast<size_t>(lastPercent_ - firstPercent_);
    // In a pass from 30 to 100 with 200 rows, the third row gives 30 + 3 * 70 / 200 = 31. The last
    // row gives exactly lastPercent_.
    const int reached = firstPercent_ + static_cast<int>((i + 1) * length / rows.size());
    if (reached == percent) continue;
    percent = reached;
    if (OnProgress && !OnProgress(percent)) return false;
  }
  return true;
}

/// "jan@müller.example", as it came in. Not each format has the letters of other alphabets.
static std::string AsPeopleWriteIt(std::string_view address) {
  constexpr int fewestLetters = 850;
  std::string readable = ReadableEmail(address);
  bool isLost = false;
  // Only isLost matters here, the encoded text is dropped. An address with a letter that code page
  // 850 lacks keeps its "xn--" form in each format, even in one that could hold the letter.
  EncodeText(readable, fewestLetters, &isLost);
  return isLost ? std::string(address) : readable;
}

/// Rows that stay here show, too, whether "5/01/1968" begins with the month.
std::vector<TFieldDef> TDataExportEngine::LeavingColumns(std::span<const TRowId> rows) {
  Rules.Initialize(table_);
  std::vector<TFieldDef> fields;
  for (const TExportColumn &column : columns_) {
    TFieldDef &field = fields.emplace_back(table_.Fields()[column.Field]);
    field.FName = column.Name;
    // When all rows leave, none stays behind to learn from. A column with a rule leaves as
    // calculated text, about which the fields of the table say nothing.
    if (std::ssize(rows) == table_.GetCount() || Rules.Of(column.Field)) continue;
    for (const TRow row : table_.Rows()) {
      field.Dates.Learn(row.GetField(column.Field));
      field.Numbers.Learn(row.GetField(column.Field));
    }
  }
  return fields;
}

/// False when it was stopped.
bool TDataExportEngine::Learn(std::span<const TRowId> rows, TDataExportPlugin &plugin) {
  constexpr int share = 30; // percent of the time
  // Without learning there is one pass, and it keeps the whole range from 0 to 100.
  if (!plugin.Learns()) return true;
  plugin.BeginLearning(LeavingColumns(rows));
  lastPercent_ = share;
  const bool isWhole = ForEachRecord(rows, [&](std::span<const std::string_view> values) { plugin.Learn(values); });
  firstPercent_ = share;
  lastPercent_ = 100;
  return isWhole;
}

bool TDataExportEngine::Exportation(std::span<const TRowId> rows, TDataExportPlugin &plugin) {
  const std::vector<TRowId> chosen = Chosen(rows);
  std::vector<std::string> names;
  for (const TExportColumn &column : columns_) names.push_back(column.Name);
  if (!Learn(chosen, plugin)) return false;
  // At least 1, because an empty choice still gives one empty record below, and because a plugin
  // may divide by this number.
  plugin.BeginExport(names, std::max<int64_t>(std::ssize(chosen), 1));
  const auto isOfAddresses = [&](const TExportColumn &column) {
    return table_.GetFieldContent(column.Field) == ContentKind::Email;
  };
  // Without a column of addresses this is columns_.size(), which the test in `add` takes for
  // "nothing to change". Only the first such column is made readable.
  const auto email = static_cast<size_t>(std::ranges::find_if(columns_, isOfAddresses) - columns_.begin());
  const auto add = [&](std::span<const std::string_view> values) {
    if (email >= values.size() || values[email].find("xn--") == std::string_view::npos) return plugin.AddRecord(values);
    std::vector<std::string_view> readable(values.begin(), values.end());
    // `readable` only points to this text, so it has to live until AddRecord is done.
    const std::string address = AsPeopleWriteIt(values[email]);
    readable[email] = address;
    plugin.AddRecord(readable);
  };
  if (!ForEachRecord(chosen, add)) return false;
  if (chosen.empty()) plugin.AddRecord(std::vector<std::string_view>(columns_.size()));
  // Losses are complete only after the last record, and this is still before the file takes its
  // place.
  if (plugin.Losses().Any() && OnLosses && !OnLosses(plugin.Losses())) return false;
  plugin.EndExport(); // which takes long for a workbook
  // The last chance to stop: after Commit the old file is gone.
  if (OnProgress && !OnProgress(100)) return false;
  plugin.Commit();
  return true;
}

std::optional<TDataList> TDataExportEngine::ExportedTable(std::span<const TRowId> rows) {
  const std::vector<TRowId> chosen = Chosen(rows);
  TDataList exported;
  for (const TFieldDef &column : LeavingColumns(chosen)) {
    // Two columns may leave under the same name, so each gets one that is still free in the new
    // table.
    const int field = exported.InsertColumn(-1, FieldType::Str,
                                            column.Content < ContentKind::Sent ? column.Content : ContentKind::None,
                                            GetNextFreeColumnNameFrom(exported, column.FName));
    // The copy reads dates and numbers as the source does, even if its own rows leave open which
    // part is the month.
    exported.Fields()[field].Dates = column.Dates;
    exported.Fields()[field].Numbers = column.Numbers;
  }
  std::string line;
  exported.BeginUpdate();
  const bool isWhole = ForEachRecord(chosen, [&](std::span<const std::string_view> values) {
    line.clear();
    // AddLine takes fields parted by tabs, so a tab within a value becomes a blank: "a<tab>b" and
    // "c" give "a b<tab>c". The tab behind the last value goes again.
    for (const std::string_view value : values) (line += Replace(value, "\t", " ")) += '\t';
    if (!line.empty()) line.pop_back();
    exported.AddLine(line);
  });
  // Ends the update after a stop, too, before the unfinished table is dropped.
  exported.EndUpdate();
  if (!isWhole) return std::nullopt;
  return exported;
}

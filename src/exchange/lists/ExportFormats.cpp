/*
 * Knows what sets the export formats apart and makes the plugin for each, with the options that
 * the format allows. The rest prepares names and texts for them: a table name from a path, column
 * names that are plain, short and unique, and capital letters without French accents.
 * BuildTableFields cleans each name with PlainName and then counts it up with NextName until no
 * earlier one equals it.
 */
#include "exchange/lists/ExportFormats.h"
#include "base/Paths.h"
#include "base/Utf8.h"
#include "exchange/lists/PluginDbase.h"
#include "exchange/lists/PluginExcel.h"
#include "exchange/lists/PluginText.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

// The format is the index, so the entries must stand in the order of ExportFormat, which isn't
// that of AllExportFormats.
const TExportFormatInfo &InfoOf(ExportFormat format) {
  static constexpr TExportFormatInfo infos[] = {{"qsDbTypeText", ".txt", "txt,all", true, false},
                                                {"qsDbTypeCSV", ".csv", "csv,all", true, false},
                                                {"qsDbTypeDbase3", ".dbf", "dbf,all", false, true},
                                                {"qsDbTypeDbase4", ".dbf", "dbf,all", false, true},
                                                {"qsDbTypeExcel", ".xlsx", "xlsx,all", false, false}};
  return infos[static_cast<size_t>(format)];
}

// The options are a copy, so that CSV can overwrite separators and quotes before it goes on as
// text. Both dBASE formats end in the default case and differ only by the version.
std::unique_ptr<TDataExportPlugin> MakeExportPlugin(ExportFormat format, TExportOptions options) {
  if (options.TableName.empty()) options.TableName = MakeTableName(options.FileName);
  switch (format) {
  case ExportFormat::Csv:
    options.ColumnSeparator = {SeparatorCode::Semicolon};
    options.RowSeparator = {SeparatorCode::CrLf};
    options.Quotes = QuoteStyle::None;
    [[fallthrough]];
  case ExportFormat::Text: return std::make_unique<TPluginText>(std::move(options));
  case ExportFormat::Excel: return std::make_unique<TPluginExcel>(std::move(options));
  default: return std::make_unique<TPluginDbase>(std::move(options), format == ExportFormat::Dbase4 ? 4 : 3);
  }
}

std::string MakeTableName(std::string_view path) {
  const std::string name = FileNameOf(path);
  // Cut at the first point, not the last. A name that begins with a point gives an empty text.
  return name.substr(0, name.find('.'));
}

namespace {

std::string PlainName(std::string_view name) {
  const auto isPlain = [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
  };
  // The underscore at the end of the prefix also keeps a sign at the beginning from adding a
  // second one: a run of other characters becomes a single "_". "First name (2)" gives
  // "M_First_name_2_".
  std::string plain = "M_";
  for (const char c : Dessacentue(name))
    if (isPlain(c)) plain += c;
    else if (plain.back() != '_') plain += '_';
  return plain;
}

/// "Nom" -> "Nom1", "Nom9" -> "Nom10", no longer than allowed.
std::string NextName(std::string name, size_t maxLength) {
  // At most nine digits are taken as the number, so that it fits an int even after adding 1. The
  // first character always stays in the stem.
  size_t stem = name.size();
  while (stem > 1 && name.size() - stem < 9 && name[stem - 1] >= '0' && name[stem - 1] <= '9') --stem;
  const std::string number = std::to_string(converttoint(name.substr(stem)) + 1);
  // The stem gives way to the number: with 10 allowed, "M_Address9" becomes "M_Addres" and "10".
  name.resize(std::min(stem, maxLength - number.size()));
  return name + number;
}

} // namespace

std::vector<std::string> BuildTableFields(const std::vector<std::string> &names, size_t maxLength) {
  std::vector<std::string> fields;
  const auto isTaken = [&](const std::string &name) {
    return std::ranges::any_of(fields, [&](const std::string &field) { return EqualNoCase(field, name); });
  };
  for (const std::string &name : names) {
    std::string field = PlainName(name).substr(0, maxLength);
    while (isTaken(field)) field = NextName(std::move(field), maxLength);
    fields.push_back(std::move(field));
  }
  return fields;
}

std::string UnaccentUpperCase(std::string_view text) {
  // The letters of Windows-1252 from 192 on; the others of them stay.
  static constexpr std::string_view plain = "AAAAAA.CEEEEIIII..OOOOO..UUUU...";
  std::string result;
  for (const char *at = text.data(), *const end = at + text.size(); at < end;) {
    const char32_t c = NextCharacter(at, end);
    // Small letters stand 32 behind their capitals, so both share an entry: "é" is 233, (233 -
    // 192) % 32 = 9, which is "E". A point marks a letter that is kept as it is, also when it is
    // small.
    const char letter = c >= 192 && c < 256 ? plain[(c - 192) % 32] : '.';
    if (letter != '.') result += letter;
    else if (c >= 'a' && c <= 'z') result += static_cast<char>(c - 32);
    else AppendCharacter(result, c);
  }
  return result;
}

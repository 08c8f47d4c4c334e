/*
 * Writes a workbook with one sheet, in which a column gets real numbers or dates when its learnt
 * values allow it. BeginLearning and Learn feed one reader for each column; BeginExport makes the
 * workbook, has Prepare settle kind and format of the columns, and writes the names as row 0.
 * AddRecord offers each value to WriteValue and writes as text what that turns down. EndExport
 * closes the workbook and checks that the rows really arrived, while the destructor frees a
 * workbook that was never closed.
 */
#include "exchange/lists/PluginExcel.h"
#include "base/Errors.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <cerrno>
#include <memory>
#include <utility>
#include <xlsxwriter.h>
#include <zip.h>

namespace {

constexpr size_t LongestText = 32767, LongestSheetName = 31, MostColumns = 16384;
constexpr uint32_t MostRows = 1048576;

/// As many characters as there is room for, counted in UTF-16.
std::string_view Beginning(std::string_view text, size_t length) {
  // UTF-8 never has fewer bytes than UTF-16 has units, so a text that is short enough in bytes
  // needs no counting.
  if (text.size() <= length) return text;
  const char *at = text.data(), *const end = at + text.size();
  for (size_t used = 0; at < end;) {
    const char *next = at;
    // Characters from 0x10000 on take two units and are never split: with room for 3, a letter and
    // an emoji fit, and a letter behind them doesn't.
    used += NextCharacter(next, end) >= 0x10000 ? 2 : 1;
    if (used > length) break;
    at = next;
  }
  return text.substr(0, static_cast<size_t>(at - text.data()));
}

std::string SheetName(std::string name) {
  for (char &c : name)
    if (std::string_view("[]:*?/\\").find(c) != std::string_view::npos || static_cast<uint8_t>(c) < ' ') c = '_';
  if (name.starts_with('\'')) name.front() = '_';
  name = Beginning(name, LongestSheetName);
  // Tested after the cut, which can bring an apostrophe to the end.
  if (name.ends_with('\'')) name.back() = '_';
  return name.empty() ? "Export" : name;
}

/// The library doesn't tell when it has no room for its own files: then the sheet is shorter than what went into it.
bool IsWhole(const std::string &workbook, int64_t sheetLength) {
  // Opened only for reading and given up with zip_discard, so that the check never changes the
  // workbook. The sheet wraps the rows in more XML, so its unpacked size must be larger than that
  // of the rows alone.
  const std::unique_ptr<zip_t, decltype(&zip_discard)> archive(zip_open(workbook.c_str(), ZIP_RDONLY, nullptr),
                                                               zip_discard);
  zip_stat_t entry;
  return archive && zip_stat(archive.get(), "xl/worksheets/sheet1.xml", 0, &entry) == 0 &&
         static_cast<int64_t>(entry.size) > sheetLength;
}

} // namespace

TPluginExcel::~TPluginExcel() { Close(); }

void TPluginExcel::BeginLearning(const std::vector<TFieldDef> &columns) {
  for (const TFieldDef &column : columns) columns_.push_back({TCellReader(column)});
}

void TPluginExcel::Learn(std::span<const std::string_view> values) {
  for (size_t i = 0; i < columns_.size(); ++i) columns_[i].Reader.Learn(values[i]);
}

void TPluginExcel::Prepare(uint16_t column) {
  using enum TCellReader::Kind;
  constexpr uint8_t date = 14, dateAndTime = 22;         // as the language of the spreadsheet writes them
  constexpr double widthOfDate = 12, widthWithTime = 18; // a date that doesn't fit is shown as "####"
  TColumn &known = columns_[column];
  // Settled once, after all values were learnt and before the first is written.
  known.Kind = known.Reader.GetKind();
  const std::string format = known.Kind == Text ? "" : known.Reader.Format();
  // Without a format the spreadsheet shows the cell in its general way, so Format stays null.
  if (known.Kind == Text || (known.Kind == Number && format.empty())) return;
  const auto makeFormat = [&](const std::string &code, uint8_t index) {
    lxw_format *const made = workbook_add_format(workbook_);
    if (!code.empty()) format_set_num_format(made, code.c_str());
    else format_set_num_format_index(made, index);
    return made;
  };
  known.Format = makeFormat(format, known.Kind == Date ? date : dateAndTime);
  if (known.Kind == Number) return;
  // In a column with times, a value without one shouldn't be shown with midnight. "dd.mm.yyyy
  // hh:mm" is cut to "dd.mm.yyyy"; an empty format stays empty and gets the built-in one for
  // dates.
  known.OfDays = known.Kind == Date ? known.Format : makeFormat(format.substr(0, format.find(" hh")), date);
  worksheet_set_column(sheet_, column, column, known.Kind == Date ? widthOfDate : widthWithTime, nullptr);
}

bool TPluginExcel::WriteValue(uint16_t column, std::string_view value) {
  // Row 0 holds the names, which stay text even above a column of numbers.
  if (row_ == 0 || column >= columns_.size()) return false;
  const TColumn &known = columns_[column];
  if (known.Kind == TCellReader::Kind::Text) return false;
  if (known.Kind == TCellReader::Kind::Number) {
    const std::optional<double> number = known.Reader.Number(value);
    // When the reader finds no number or the library refuses it, false lets AddRecord write the
    // value as text, so that it isn't lost.
    return number && worksheet_write_number(sheet_, row_, column, *number, known.Format) == LXW_NO_ERROR;
  }
  const TDateTime date = known.Reader.Date(value);
  if (!date) return false;
  const TDateTime::TFields fields = date.Fields();
  lxw_datetime cell{fields.year, fields.month, fields.day, fields.hour, fields.minute, double(fields.second)};
  // A colon in the value tells that it has a time.
  lxw_format *const format = value.find(':') == value.npos ? known.OfDays : known.Format;
  return worksheet_write_datetime(sheet_, row_, column, &cell, format) == LXW_NO_ERROR;
}

void TPluginExcel::BeginExport(const std::vector<std::string> &names, int64_t) {
  if (names.size() > MostColumns) throw ETovarelle(LocFormat("qsExportTooManyColumns", static_cast<int>(MostColumns)));
  OpenFile(options_.FileName);
  lxw_workbook_options options{};
  // Finished rows go to a temporary file instead of staying in memory. In return, rows must be
  // written from top to bottom, and none can be changed later.
  options.constant_memory = LXW_TRUE;
  workbook_ = workbook_new_opt(file_->Written().c_str(), &options);
  sheet_ = workbook_ ? workbook_add_worksheet(workbook_, SheetName(options_.TableName).c_str()) : nullptr;
  if (!sheet_) throw EFileError(options_.FileName, ENOMEM);
  // Formats belong to the workbook, so this can't come before it is made. It has to come before
  // the first record, which uses them.
  for (size_t i = 0; i < columns_.size(); ++i) Prepare(static_cast<uint16_t>(i));
  AddRecord(std::vector<std::string_view>(names.begin(), names.end()));
}

void TPluginExcel::AddRecord(std::span<const std::string_view> values) {
  // The names take one of the rows, so 1048575 records fit. Each further one is only counted.
  if (row_ == MostRows) return void(++losses_.Rows);
  std::string cell;
  for (size_t i = 0; i < values.size(); ++i) {
    // An empty value leaves no cell at all.
    if (values[i].empty() || WriteValue(static_cast<uint16_t>(i), values[i])) continue;
    const std::string_view text = Beginning(values[i], LongestText);
    losses_.Shortened += text.size() < values[i].size();
    // The library wants a text ended by 0, which a view doesn't promise.
    cell = text;
    if (options_.UpperCase && row_ > 0) cell = UnaccentUpperCase(cell);
    if (!IsAscii(cell) && !IsValidUtf8(cell)) cell = DecodeMixed(cell); // no program opens a workbook with such a cell
    if (worksheet_write_string(sheet_, row_, static_cast<lxw_col_t>(i), cell.c_str(), nullptr) != LXW_NO_ERROR)
      throw EFileError(options_.FileName, EIO);
  }
  ++row_;
}

void TPluginExcel::Close() {
  if (workbook_) lxw_workbook_free(workbook_);
  workbook_ = nullptr;
}

void TPluginExcel::EndExport() {
  // Flushed and measured before the workbook is closed, because closing frees the sheet and this
  // file with it.
  FILE *rows = sheet_->optimize_tmpfile;
  const bool isWritten = !rows || (fflush(rows) == 0 && !ferror(rows));
  const int64_t length = rows ? ftello(rows) : 0;
  errno = 0;
  // workbook_close frees the workbook even when it fails, so the member is emptied first;
  // otherwise the destructor would free it again.
  const lxw_error result = workbook_close(std::exchange(workbook_, nullptr));
  // A shortened sheet may leave no error number; a full disk is then reported.
  if (!isWritten || result != LXW_NO_ERROR || !IsWhole(file_->Written(), length))
    throw EFileError(options_.FileName, errno ? errno : ENOSPC);
}

/*
 * Writes texts as records of fixed width, either into a new dBASE table or behind the records of
 * an old one. BeginExport opens the new file and decides between the two; both ways fill columns_
 * with the place of each value and make record_ as long as a record. AddRecord then overwrites
 * this one buffer and writes it out, and EndExport adds the end mark. The number of records goes
 * into the header at the start, so exactly as many must follow as were announced.
 */
#include "exchange/lists/PluginDbase.h"
#include "base/Errors.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

// A name has 11 bytes in the header, and the last must stay 0 as its end.
constexpr size_t LongestName = 10, ColumnLength = 32, CodePageAt = 29;
constexpr int64_t LargestFile = INT32_MAX;
constexpr size_t LongestRecord = 65535;
constexpr int DosCodePage = 850;
constexpr char Dos = 2, Windows = 3;

// Lowest byte first: 300 in two bytes is 2C 01. Bits beyond the given bytes are dropped.
std::string Number(uint64_t value, size_t bytes) {
  std::string text;
  for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value & 0xFF);
  return text;
}

// The reverse of Number. The caller makes sure that the text reaches to `at + bytes`.
uint64_t ReadNumber(std::string_view text, size_t at, size_t bytes) {
  uint64_t value = 0;
  for (size_t i = bytes; i-- > 0;) value = value << 8 | static_cast<uint8_t>(text[at + i]);
  return value;
}

std::string Today() {
  const TDateTime::TFields today = TDateTime::Now().Fields();
  return Number(static_cast<uint64_t>(today.year - 1900), 1) + Number(static_cast<uint64_t>(today.month), 1) +
         Number(static_cast<uint64_t>(today.day), 1);
}

} // namespace

TPluginDbase::TPluginDbase(TExportOptions options, int version)
    : options_(std::move(options)), version_(version),
      codePage_(options_.DosCharSet || version == 3 ? DosCodePage : WindowsCodePage) {}

void TPluginDbase::BeginExport(const std::vector<std::string> &names, int64_t rows) {
  const std::vector<std::string> fields = BuildTableFields(names, LongestName);
  OpenFile(options_.FileName);
  // The old table is read after OpenFile, which is possible because the new file stands beside it.
  // One that is missing or empty is begun anew.
  const std::string old = options_.Erase ? "" : ReadFileIfExists(options_.FileName).value_or("");
  if (old.empty()) BeginNew(fields, rows);
  else BeginAdding(old, fields, rows);
}

void TPluginDbase::BeginNew(const std::vector<std::string> &names, int64_t rows) {
  if (const int most = version_ == 3 ? 128 : 255; std::ssize(names) > most)
    throw ETovarelle(LocFormat("qsExportTooManyColumns", most));
  const auto width = static_cast<size_t>(std::clamp(options_.MaxLength, 1, LongestDbaseText));
  // Each record has one byte before its columns, and the header one after them for the closing CR.
  // Three columns of 128 give records of 385 bytes and a header of 129.
  const size_t recordLength = 1 + names.size() * width, headerLength = (names.size() + 1) * ColumnLength + 1;
  // The widest column with which all records still fit into the largest file; `rows` must not be
  // 0. Ten columns and 1,000,000 rows leave 2147 bytes a record, less one, so 214 a column: 128
  // passes, 254 is refused, and the message names 214.
  const auto longest = static_cast<size_t>((LargestFile - std::ssize(names) * 64 - 64) / rows - 1) / names.size();
  if (recordLength > LongestRecord || width > longest)
    throw ETovarelle(
        LocFormat("qsExportTooLarge", static_cast<int>(std::min(longest, LongestRecord / names.size() - 1))));
  std::string header = Number(static_cast<uint64_t>(version_), 1) + Today() + Number(static_cast<uint64_t>(rows), 4) +
                       Number(headerLength, 2) + Number(recordLength, 2) + std::string(ColumnLength - 12, '\0');
  header[CodePageAt] = codePage_ == DosCodePage ? Dos : Windows;
  for (const std::string &name : names) {
    std::string column = name;
    // Filled up with zeros, which end the name and stand for all that isn't set below.
    column.resize(ColumnLength);
    column[11] = 'C';
    column[16] = static_cast<char>(width);
    header += column;
    // columns_ doesn't hold this column yet, so its size is the column's index: the third of width
    // 128 starts at 1 + 2 * 128 = 257.
    columns_.push_back({name, 1 + columns_.size() * width, width});
  }
  file_->Write(header + '\r');
  record_.assign(recordLength, ' ');
}

void TPluginDbase::BeginAdding(const std::string &old, const std::vector<std::string> &names, int64_t rows) {
  const auto refuse = [&] { throw ETovarelle(LocFormat("qsExportOtherTable", options_.FileName)); };
  if (old.size() <= ColumnLength || ((old[0] & 7) != 3 && old[0] != 4)) refuse();
  // `end` is where the records stop. What stands behind it, such as the old end mark, isn't
  // copied, so that new records follow the last one directly.
  const size_t count = ReadNumber(old, 4, 4), headerLength = ReadNumber(old, 8, 2), length = ReadNumber(old, 10, 2),
               end = headerLength + count * length;
  if (headerLength <= ColumnLength || length == 0 || old.size() < end) refuse();
  std::vector<TColumn> known;
  size_t start = 1;
  for (size_t at = ColumnLength; at + ColumnLength <= headerLength && old[at] != '\r'; at += ColumnLength) {
    const size_t width = static_cast<uint8_t>(old[at + 16]);
    // Columns of other types can't be filled, but their width still moves the start of those
    // behind them.
    if (old[at + 11] == 'C') known.push_back({old.substr(at, 11).c_str(), start, width});
    start += width;
  }
  // Keeps AddRecord within record_: no column may reach beyond the length that the header gives.
  if (start > length) refuse();
  // Columns are found by name, whatever their order in the old table. Those that get no value stay
  // blank in the new records.
  for (const std::string &name : names) {
    const auto found = std::ranges::find_if(known, [&](const TColumn &c) { return EqualNoCase(c.Name, name); });
    if (found == known.end()) refuse();
    columns_.push_back(*found);
  }
  // What the old table says about its letters goes before the options, as one file can't mix two
  // code pages. A 0 says nothing and leaves the choice of the constructor.
  if (const char charset = old[CodePageAt]; charset == Dos) codePage_ = DosCodePage;
  else if (charset == Windows || charset == 0x57) codePage_ = WindowsCodePage;
  else if (charset != 0) refuse();
  if (std::ssize(old) + rows * static_cast<int64_t>(length) > LargestFile) refuse();
  const std::string_view rest(old);
  // Version, date and number of records fill the first 8 bytes anew; the rest of the header and
  // the old records follow unchanged.
  file_->Write(old[0] + Today() + Number(count + static_cast<uint64_t>(rows), 4));
  file_->Write(rest.substr(8, end - 8));
  record_.assign(length, ' ');
}

void TPluginDbase::AddRecord(std::span<const std::string_view> values) {
  std::ranges::fill(record_, ' ');
  std::string changed;
  for (size_t i = 0; i < values.size(); ++i) {
    std::string_view value = values[i];
    // Must come before the encoding, since it reads UTF-8. `changed` owns the text that `value`
    // then looks at.
    if (options_.UpperCase) value = changed = UnaccentUpperCase(value);
    if (!IsAscii(value)) {
      bool isLost = false;
      value = changed = EncodeText(value, codePage_, &isLost);
      losses_.Letters += isLost;
    }
    const TColumn &column = columns_[i];
    // Counted after the encoding, because the width is in bytes of the code page: "é" takes one
    // there, but two in UTF-8.
    losses_.Shortened += value.size() > column.Width;
    value.substr(0, column.Width).copy(record_.data() + column.Start, column.Width);
  }
  file_->Write(record_);
}

void TPluginDbase::EndExport() { file_->Write("\x1A"); }

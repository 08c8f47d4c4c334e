#include "exchange/sheets/AccessFile.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "data/TabFields.h"
#include "exchange/sheets/CellFormat.h"
#include "exchange/sheets/ReadingProcess.h"
#include "shared/Dates.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <charconv>
#include <fstream>

namespace {

/// Since 2007 a file with a password is enciphered, and its first page says how.
bool IsProtected(const std::string &path) {
  constexpr std::streamoff lengthOfCipherInfo = 0x299;
  std::ifstream file(path, std::ios::binary);
  char version = 0, length[2] = {};
  file.seekg(0x14).get(version);
  file.seekg(lengthOfCipherInfo).read(length, sizeof length);
  return version >= 2 && (length[0] || length[1]);
}

std::vector<std::string> ReaderCommand(const std::string &path) { return {AssetsFolder() + "../ReadAccess", path}; }

/// A link is stored as "text#address#"; people see its text, or the address when it has none.
std::string_view ShownText(std::string_view value) {
  const size_t text = value.find('#');
  if (!value.ends_with('#') || text + 1 >= value.size()) return value;
  std::string_view address = value.substr(text + 1);
  address = address.substr(0, address.find('#'));
  if (address.find(':') == std::string_view::npos) return value;
  if (text) return value.substr(0, text);
  return address.starts_with("mailto:") ? address.substr(7) : address;
}

/// "2011-03-13 14:10:00", or a day alone when it is midnight.
std::string ShownDate(std::string_view value) {
  std::string digits;
  for (const char c : value)
    if (c >= '0' && c <= '9') digits += c;
  const TDateTime date = ReadStamp(digits);
  if (!date) return std::string(value);
  return digits.ends_with("000000") ? InterfaceDate(date) : InterfaceDateTime(date);
}

} // namespace

TAccessFile::TAccessFile(std::string path) : path_(std::move(path)) {
  if (IsProtected(path_)) throw ETovarelle(LocFormat("qsSheetProtected", FileNameOf(path_)));
}

void TAccessFile::CheckEnd(TReadingProcess &process) const {
  if (!process.EndedWell()) throw ETovarelle(LocFormat("qsSheetDamaged", FileNameOf(path_)));
}

std::vector<std::string> TAccessFile::Tables() {
  TReadingProcess process(ReaderCommand(path_));
  std::vector<std::string> tables;
  for (std::string_view line; process.ReadLine(line, Wait);) tables.emplace_back(line);
  CheckEnd(process);
  return tables;
}

void TAccessFile::Read(const std::string &table, TSheetRows &rows) {
  std::vector<std::string> command = ReaderCommand(path_);
  command.push_back(table);
  TReadingProcess process(command);
  int64_t done = 0, total = 0;
  const auto wait = [&] { return rows.WantsMore(done, total); };
  std::string_view line;
  if (process.ReadLine(line, wait)) total = converttoint(line);
  if (process.ReadLine(line, wait)) rows.SetNames(StringToList(line, '\t'));
  std::string kinds;
  if (process.ReadLine(line, wait))
    for (size_t i = 0; i < line.size(); i += 2) kinds += line[i];
  const TCellFormat number, money("0.00");
  for (bool wantsMore = true; wantsMore && process.ReadLine(line, wait);) {
    int column = 0;
    for (const char kind : kinds) {
      const std::string_view value = line.substr(0, line.find('\t'));
      line.remove_prefix(std::min(value.size() + 1, line.size()));
      double amount = 0;
      if (value.empty()) {
      } else if ((kind == 'n' || kind == 'm') &&
                 std::from_chars(value.data(), value.data() + value.size(), amount).ec == std::errc()) {
        rows.Cell(column, (kind == 'm' ? money : number).Text(amount));
      } else if (kind == 'd') {
        rows.Cell(column, ShownDate(value));
      } else if (kind == 'b') {
        if (value == "1") rows.Cell(column, TrueWord);
      } else if (value.find('\v') != std::string_view::npos) {
        rows.Cell(column, Replace(ShownText(value), "\v", "\n"));
      } else {
        rows.Cell(column, ShownText(value));
      }
      ++column;
    }
    wantsMore = rows.EndRow(++done, total);
    if (!wantsMore) return;
  }
  CheckEnd(process);
}

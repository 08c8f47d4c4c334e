#include "recipients/ListImport.h"
#include "data/ColumnNames.h"
#include "shared/Errors.h"
#include "shared/Files.h"
#include "shared/Loc.h"
#include "shared/Paths.h"
#include "shared/TextImport.h"
#include <algorithm>

namespace {

constexpr size_t SampleLength = 1 << 16, LongestLine = 1 << 20;
constexpr int MostColumns = 1000;

/// Few control characters stand in texts, and never a zero; those of two bytes a character begin with a mark.
bool IsBinary(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF")) return false;
  const std::string_view sample = bytes.substr(0, SampleLength);
  const auto isControl = [](unsigned char c) { return c < ' ' && c != '\t' && c != '\r' && c != '\n' && c != '\f' && c != 0x1A && c != 0x1B; };
  const auto controls = static_cast<size_t>(std::count_if(sample.begin(), sample.end(), isControl));
  return sample.find('\0') != std::string_view::npos || controls * 50 > sample.size() || bytes.starts_with("PK\x03\x04") || bytes.starts_with("%PDF-");
}

bool HasEndlessLine(std::string_view text) {
  while (text.size() > LongestLine) {
    const size_t end = text.substr(0, LongestLine).find_last_of("\r\n");
    if (end == std::string_view::npos) return true;
    text.remove_prefix(end + 1);
  }
  return false;
}

[[noreturn]] void Refuse(const char *key, const std::string &name) { throw ETovarelle(LocFormat(key, name)); }

/// Old programs end lines with CR alone.
void MendLineEnds(std::string &text) {
  if (text.find('\n') == std::string::npos) std::replace(text.begin(), text.end(), '\r', '\n');
}

/// For a file whose rows differ so much that no separator makes the same columns of them: the one that most lines have.
char MostUsedSeparator(std::string_view text) {
  constexpr int enough = 50;
  int lines = 0, with[3] = {};
  constexpr std::string_view separators = "\t;,";
  for (; !text.empty() && lines < enough; ++lines) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    for (size_t i = 0; i < separators.size(); ++i) with[i] += line.find(separators[i]) != std::string_view::npos;
  }
  const auto most = std::max_element(std::begin(with), std::end(with));
  return *most * 2 > lines ? separators[static_cast<size_t>(most - with)] : '\0';
}

void CountUnevenRows(TImportedList &imported) {
  const int columns = imported.List.GetfieldCount();
  int number = imported.List.GetFormatFlags() & ffHeader ? 1 : 0;
  for (const TRow row : imported.List.Rows()) {
    ++number;
    if (row.GetfieldCount() <= columns) continue;
    if (!imported.UnevenRows++) imported.FirstUneven = number;
  }
}

} // namespace

TImportedList RecipientsTextImport(std::string text, const std::string &name) {
  if (HasEndlessLine(text)) Refuse("qsImportEndlessLine", name);
  MendLineEnds(text);
  TImportedList imported;
  if (!imported.List.LoadFromText(text)) throw ETovarelle(imported.List.LastError());
  if (imported.List.GetfieldCount() == 1)
    if (const char separator = MostUsedSeparator(text)) imported.List.LoadFromText(text, {.Separator = separator});
  if (imported.List.GetfieldCount() > MostColumns) Refuse("qsImportTooManyColumns", name);
  CountUnevenRows(imported);
  return imported;
}

TImportedList RecipientsFileImport(const std::string &path, TAsk &ask) {
  std::string bytes = ReadFile(path);
  if (IsBinary(bytes)) Refuse("qsImportNoText", FileNameOf(path));
  std::optional<std::string> text = StreamConvertCodePageToUnicode(bytes, false, ask);
  if (!text) throw EAbort();
  bytes = {};
  return RecipientsTextImport(std::move(*text), FileNameOf(path));
}

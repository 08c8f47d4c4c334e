#include "exchange/lists/PluginText.h"
#include "base/Errors.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/SheetFormulas.h"
#include "shared/Strings.h"
#include <algorithm>
#include <bit>
#include <fstream>
#include <string>
#include <vector>

static_assert(std::endian::native == std::endian::little); // as the file has its letters

namespace {

constexpr std::string_view Mark = "\xFF\xFE";
constexpr size_t Together = 1 << 16; // characters written at once
constexpr char32_t Unreadable = 0xFFFD;

std::string_view BytesOf(const std::u16string &text) {
  return {reinterpret_cast<const char *>(text.data()), text.size() * 2};
}

void AppendUtf16(std::u16string &out, std::string_view text) {
  for (const char *at = text.data(), *const end = at + text.size(); at < end;) {
    char32_t c = NextCharacter(at, end);
    if (c >= InvalidByte) c = Unreadable;
    if (c >= 0x10000) {
      out += static_cast<char16_t>(0xD7C0 + (c >> 10));
      c = 0xDC00 + (c & 0x3FF);
    }
    out += static_cast<char16_t>(c);
  }
}

std::vector<std::string> FirstLineOf(std::string_view text, std::string_view columnSeparator,
                                     std::string_view rowSeparator) {
  std::vector<std::string> values(1);
  const auto isNext = [&text](std::string_view separator) { return !separator.empty() && text.starts_with(separator); };
  while (!text.empty() && !isNext(rowSeparator)) {
    if (isNext(columnSeparator)) {
      values.emplace_back();
      text.remove_prefix(columnSeparator.size());
    } else if (values.back().empty() && text.front() == '"') {
      for (text.remove_prefix(1); !text.empty(); text.remove_prefix(1)) {
        if (text.starts_with("\"\"")) text.remove_prefix(1);
        else if (text.front() == '"') break;
        values.back() += text.front();
      }
      text.remove_prefix(std::min<size_t>(text.size(), 1));
    } else {
      values.back() += text.front();
      text.remove_prefix(1);
    }
  }
  return values;
}

} // namespace

TPluginText::TPluginText(TExportOptions options)
    : options_(std::move(options)), columnSeparator_(options_.ColumnSeparator.Text()),
      rowSeparator_(options_.RowSeparator.Text()) {
  for (const std::string_view special : {std::string_view(columnSeparator_), std::string_view(rowSeparator_),
                                         std::string_view("\""), std::string_view("\r"), std::string_view("\n")})
    if (!special.empty()) isSpecial_[static_cast<uint8_t>(special.front())] = true;
}

void TPluginText::BeginExport(const std::vector<std::string> &names, int64_t) {
  OpenFile(options_.FileName);
  if (CopyOldFile(names) || !options_.Header) return;
  const std::vector<std::string_view> captions(names.begin(), names.end());
  AddRecord(captions, QuoteStyle::None);
}

void TPluginText::FindPlaces(std::string_view oldRows, const std::vector<std::string> &names) {
  const std::vector<std::string> known =
      FirstLineOf(DecodeText(oldRows, Utf16CodePage), columnSeparator_, rowSeparator_);
  constexpr size_t none = std::string::npos;
  places_.assign(names.size(), none);
  std::vector<char> isTaken(known.size());
  for (const bool isExact : {true, false}) // "Nom" and "nom" may stand beside each other
    for (size_t i = 0; i < names.size(); ++i) {
      const std::string name = MayActInSheets(names[i]) ? AsTextInSheets(names[i]) : names[i];
      for (size_t column = 0; column < known.size() && places_[i] == none; ++column)
        if (!isTaken[column] && (isExact ? known[column] == name : LowerText(known[column]) == LowerText(name)))
          places_[i] = column, isTaken[column] = true;
    }
  const auto missing = std::ranges::count(places_, none);
  if (missing == std::ssize(names) && !options_.Header && known.size() == names.size()) return places_.clear();
  if (missing) throw ETovarelle(LocFormat("qsExportOtherTable", options_.FileName));
  line_.resize(known.size());
}

bool TPluginText::CopyOldFile(const std::vector<std::string> &names) {
  file_->Write(Mark);
  if (options_.Erase || FileSize(options_.FileName) == 0) return false;
  std::ifstream old(options_.FileName, std::ios::binary);
  std::string piece(1 << 20, '\0'), end;
  bool isFirst = true;
  int64_t length = 0;
  while (old.read(piece.data(), static_cast<std::streamsize>(piece.size())), old.gcount() > 0) {
    std::string_view bytes(piece.data(), static_cast<size_t>(old.gcount()));
    if ((isFirst && !bytes.starts_with(Mark)) || LengthOfUtf16(bytes) < bytes.size())
      throw ETovarelle(LocFormat("qsExportOtherCharset", options_.FileName));
    if (isFirst) bytes.remove_prefix(Mark.size());
    length += std::ssize(bytes);
    if (isFirst && !bytes.empty()) FindPlaces(bytes, names);
    isFirst = false;
    file_->Write(bytes);
    (end += bytes).erase(0, end.size() - std::min<size_t>(end.size(), 2 * rowSeparator_.size()));
  }
  if (old.bad() || length + std::ssize(Mark) != FileSize(options_.FileName)) throw EFileError(options_.FileName, EIO);
  std::u16string separator;
  AppendUtf16(separator, rowSeparator_);
  if (length && !end.ends_with(BytesOf(separator))) file_->Write(BytesOf(separator)); // the last line has no end
  return length > 0;
}

void TPluginText::AddRecord(std::span<const std::string_view> values) {
  if (places_.empty()) return AddRecord(values, options_.Quotes);
  for (size_t i = 0; i < values.size(); ++i) line_[places_[i]] = values[i];
  AddRecord(line_, options_.Quotes);
}

void TPluginText::AddRecord(std::span<const std::string_view> values, QuoteStyle quotes) {
  bool isFirst = true;
  for (const std::string_view value : values) {
    if (!isFirst) AddText(columnSeparator_);
    isFirst = false;
    MayActInSheets(value) ? AddValue(AsTextInSheets(value), quotes) : AddValue(value, quotes);
  }
  AddText(rowSeparator_);
  if (text_.size() >= Together) WriteLines();
}

void TPluginText::AddValue(std::string_view value, QuoteStyle quotes) {
  std::string changed;
  if (options_.UpperCase) value = changed = UpperText(value);
  if (quotes == QuoteStyle::None) {
    bool isSpecial = false;
    for (const char c : value) isSpecial |= isSpecial_[static_cast<uint8_t>(c)];
    const auto holds = [&](std::string_view text) {
      return !text.empty() && value.find(text) != std::string_view::npos;
    };
    if (!isSpecial ||
        !(value.find_first_of("\"\r\n") != std::string_view::npos || holds(columnSeparator_) || holds(rowSeparator_)))
      return AddText(value);
    quotes = QuoteStyle::Double;
  }
  const char open = quotes == QuoteStyle::Single ? '\'' : quotes == QuoteStyle::Double ? '"' : '[';
  const char close = quotes == QuoteStyle::Hooks ? ']' : open;
  AddText(open + Replace(value, std::string(1, close), std::string(2, close)) + close);
}

void TPluginText::AddText(std::string_view text) {
  if (!IsAscii(text)) return AppendUtf16(text_, text);
  const size_t start = text_.size();
  text_.resize(start + text.size());
  std::copy(text.begin(), text.end(), text_.begin() + static_cast<std::ptrdiff_t>(start));
}

void TPluginText::WriteLines() {
  file_->Write(BytesOf(text_));
  text_.clear();
}

void TPluginText::EndExport() { WriteLines(); }

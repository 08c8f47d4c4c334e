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
  if (CopyOldFile() || !options_.Header) return;
  const std::vector<std::string_view> captions(names.begin(), names.end());
  AddRecord(captions, QuoteStyle::None);
}

bool TPluginText::CopyOldFile() {
  file_->Write(Mark);
  if (options_.Erase || FileSize(options_.FileName) == 0) return false;
  std::ifstream old(options_.FileName, std::ios::binary);
  std::string piece(1 << 20, '\0'), end;
  bool isFirst = true;
  int64_t length = 0;
  while (old.read(piece.data(), static_cast<std::streamsize>(piece.size())), old.gcount() > 0) {
    std::string_view bytes(piece.data(), static_cast<size_t>(old.gcount()));
    if (isFirst && !bytes.starts_with(Mark)) throw ETovarelle(LocFormat("qsExportOtherCharset", options_.FileName));
    if (isFirst) bytes.remove_prefix(Mark.size());
    isFirst = false;
    file_->Write(bytes);
    length += std::ssize(bytes);
    (end += bytes).erase(0, end.size() - std::min<size_t>(end.size(), 2 * rowSeparator_.size()));
  }
  if (old.bad() || length + std::ssize(Mark) != FileSize(options_.FileName)) throw EFileError(options_.FileName, EIO);
  std::u16string separator;
  AppendUtf16(separator, rowSeparator_);
  if (length && !end.ends_with(BytesOf(separator))) file_->Write(BytesOf(separator)); // the last line has no end
  return length > 0;
}

void TPluginText::AddRecord(std::span<const std::string_view> values) { AddRecord(values, options_.Quotes); }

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

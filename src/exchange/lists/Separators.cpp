#include "exchange/lists/Separators.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <array>

namespace {

struct TNamed {
  const char *Name;
  std::string_view Text;
};
constexpr std::array<TNamed, SeparatorCount> Separators = {{{"qsXportSepNameNone", ""},
                                                            {"qsXportSepNameComma", ","},
                                                            {"qsXportSepNameSemicolon", ";"},
                                                            {"qsXportSepNameTab", "\t"},
                                                            {"qsXportSepNameCRLF", "\r\n"},
                                                            {"qsXportSepNameSpace", " "},
                                                            {"qsXportSepNameCR", "\r"},
                                                            {"qsXportSepNameLF", "\n"},
                                                            {"qsXportSepNamePageFeed", "\f"},
                                                            {"qsXportSepNameOther", ""}}};
constexpr std::array<const char *, QuoteStyleCount> QuoteNames = {
    "qsXportQuotesNameNone", "qsXportQuotesNameQuotationMark", "qsXportQuotesNameDoubleQuotationMark",
    "qsXportQuotesNameHooks"};

int DigitOf(char c) {
  return c >= '0' && c <= '9'   ? c - '0'
         : c >= 'a' && c <= 'f' ? c - 'a' + 10
         : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                : 99;
}

/// Takes the number at the beginning of the text, of at most `most` digits.
int TakeNumber(std::string_view &text, int base, size_t most) {
  int number = 0;
  size_t length = 0;
  while (length < std::min(most, text.size()) && DigitOf(text[length]) < base)
    number = number * base + DigitOf(text[length++]);
  text.remove_prefix(length);
  return number;
}

} // namespace

std::string TSeparator::Text() const {
  return Code == SeparatorCode::Other ? AnsiCUnescapeString(Custom)
                                      : std::string(Separators[static_cast<size_t>(Code)].Text);
}

const char *NameOf(SeparatorCode code) { return Separators[static_cast<size_t>(code)].Name; }
const char *NameOf(QuoteStyle style) { return QuoteNames[static_cast<size_t>(style)]; }

std::string AnsiCUnescapeString(std::string_view text) {
  constexpr std::string_view letters = "nrtabfv", bytes = "\n\r\t\a\b\f\v";
  std::string result;
  const auto addNumber = [&](int number) {
    result += DecodeText(std::string(1, static_cast<char>(number)), WindowsCodePage);
  };
  while (!text.empty()) {
    char c = text.front();
    text.remove_prefix(1);
    if (c != '\\' || text.empty()) {
      result += c;
    } else if (DigitOf(text.front()) < 10) {
      addNumber(TakeNumber(text, 10, 3));
    } else {
      c = text.front();
      text.remove_prefix(1);
      if (c == 'x') addNumber(TakeNumber(text, 16, 2));
      else if (const size_t letter = letters.find(c); letter != std::string_view::npos) result += bytes[letter];
      else result += c;
    }
  }
  return result;
}

#include "base/Utf8.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdio>
#include <optional>
#include <unicode/uchar.h>
#include <unicode/upluralrules.h>
#include <utility>
#include <vector>

namespace {

/// One place of a format: "%", flags, width, "." and precision, and the letter of its kind.
struct TPlace {
  std::string flags;
  int width = 0;
  int precision = -1;
  char kind = 's';
  size_t length = 0;
};

/// More than any text needs; a damaged table can't ask for a megabyte of blanks.
constexpr int LargestPlace = 200;

int ReadPlaceNumber(std::string_view format, size_t &at) {
  int number = 0;
  for (; at < format.size() && format[at] >= '0' && format[at] <= '9'; ++at)
    number = std::min(number * 10 + (format[at] - '0'), LargestPlace);
  return number;
}

/// None when the text after "%" is no place: a lone percent sign.
std::optional<TPlace> ReadPlace(std::string_view format) {
  TPlace place;
  size_t at = 1;
  for (; at < format.size() && std::string_view("-0+").find(format[at]) != std::string_view::npos; ++at)
    place.flags += format[at];
  place.width = ReadPlaceNumber(format, at);
  if (at < format.size() && format[at] == '.') place.precision = ReadPlaceNumber(format, ++at);
  if (at >= format.size() || std::string_view("sduxXfg").find(format[at]) == std::string_view::npos) return {};
  place.kind = format[at];
  place.length = at + 1;
  return place;
}

std::string PrintNumber(const TPlace &place, std::string_view kind, auto value) {
  std::string pattern = "%" + place.flags;
  if (place.width > 0) pattern += std::to_string(place.width);
  if (place.precision >= 0) pattern += "." + std::to_string(place.precision);
  pattern += kind;
  std::string text(static_cast<size_t>(std::snprintf(nullptr, 0, pattern.c_str(), value)), '\0');
  std::snprintf(text.data(), text.size() + 1, pattern.c_str(), value);
  return text;
}

std::string RealText(TPlace place, double value) {
  std::string_view kind = "g";
  if (place.kind == 'd' || place.kind == 'u') place.precision = 0, kind = "f";
  else if (place.kind == 'f') kind = "f";
  std::string text = PrintNumber(place, kind, value);
  if (HasDecimalComma()) std::replace(text.begin(), text.end(), '.', ',');
  return text;
}

std::string IntegerText(const TPlace &place, long long value) {
  if (place.kind == 'f' || place.kind == 'g') return RealText(place, static_cast<double>(value));
  const bool isPlain = place.flags.empty() && place.width == 0 && place.precision < 0;
  if (place.kind == 'd' && isPlain) return NumberText(value);
  return PrintNumber(place, place.kind == 'x' ? "llx" : place.kind == 'X' ? "llX" : "lld", value);
}

/// Whether the interface's language says this number in the singular: French also does for 0.
bool IsSingular(long long number) {
  const std::string language = InterfaceLanguage();
  UErrorCode error = U_ZERO_ERROR;
  UPluralRules *rules = uplrules_open(std::string(CommonLanguageCode(language)).c_str(), &error);
  UChar form[16];
  const int length = uplrules_select(rules, static_cast<double>(number), form, 16, &error);
  uplrules_close(rules);
  return U_SUCCESS(error) && std::u16string_view(form, static_cast<size_t>(length)) == u"one";
}

/// "%(message/messages)": the two words, and how much of the format they take.
struct TWordChoice {
  std::string_view one, more;
  size_t length = 0;
};

std::optional<TWordChoice> ReadWordChoice(std::string_view format) {
  const size_t slash = format.find('/'), end = format.find(')');
  if (!format.starts_with("%(") || end == format.npos || slash > end) return {};
  return TWordChoice{format.substr(2, slash - 2), format.substr(slash + 1, end - slash - 1), end + 1};
}

/// In all four languages names stand in quotation marks, and nothing else does.
bool IsNamePlace(std::string_view before, std::string_view after) {
  constexpr std::pair<std::string_view, std::string_view> marks[] = {
      {"\"", "\""}, {"«\u00A0", "\u00A0»"}, {"„", "“"}, {"«", "»"}};
  return std::ranges::any_of(
      marks, [&](const auto &pair) { return before.ends_with(pair.first) && after.starts_with(pair.second); });
}

/// A character of a name; none for one without a width, which may turn the line's direction.
std::string_view ShownCharacter(char32_t character, std::string_view written) {
  switch (u_charType(static_cast<UChar32>(character))) {
  case U_CONTROL_CHAR:
  case U_LINE_SEPARATOR:
  case U_PARAGRAPH_SEPARATOR: return " ";
  case U_FORMAT_CHAR: return "";
  default: break;
  }
  if (character == '|') return " ";
  return std::u32string_view(U"\"„“”«»").find(character) == std::u32string_view::npos ? written : "'";
}

/// Its beginning and its end when it is long.
std::string ShownPart(std::string_view part) {
  constexpr std::ptrdiff_t longest = 100, end = 30;
  std::vector<std::string_view> characters;
  for (const char *at = part.data(), *const last = at + part.size(); at < last;) {
    const char *const start = at;
    const char32_t character = NextCharacter(at, last);
    characters.push_back(ShownCharacter(character, {start, at}));
  }
  if (std::ssize(characters) > longest) {
    const auto gap = characters.begin() + (longest - end - 1);
    *gap = "…";
    characters.erase(gap + 1, characters.end() - end);
  }
  std::string shown;
  for (const std::string_view character : characters) shown += character;
  return shown;
}

} // namespace

std::string ShownName(std::string_view name) {
  std::string shown;
  if (name.starts_with('/')) // each folder of a path has a name
    for (size_t slash; (slash = name.find('/')) != name.npos; name.remove_prefix(slash + 1))
      shown += ShownPart(name.substr(0, slash)) + "/";
  return shown + ShownPart(name);
}

static std::string FirstNamesOf(std::span<const std::string> names, size_t shown) {
  std::string text;
  for (const std::string &name : names.first(std::min(shown, names.size()))) text += "|\t" + ShownName(name);
  return names.size() > shown ? text + "|\t..." : text;
}

std::string NamesInLine(std::span<const std::string> names, size_t shown) {
  const std::string lines = FirstNamesOf(names, shown);
  return lines.empty() ? "" : Replace(lines, "|\t", ", ").substr(2);
}

std::string NamesOf(std::span<const std::string> names) {
  constexpr size_t shown = 10; // the question stays in sight
  return FirstNamesOf(names, shown);
}

std::string AllNamesOf(std::span<const std::string> names) {
  constexpr size_t most = 5000; // no window shows more
  return FirstNamesOf(names, most);
}

/// With them a stranger's value would turn round the rest of the text.
static std::string WithoutDirections(std::string text) {
  if (text.find('\xE2') == text.npos) return text;
  for (const char *sign : {"\u202A", "\u202B", "\u202C", "\u202D", "\u202E", "\u2066", "\u2067", "\u2068", "\u2069"})
    text = Replace(text, sign, "");
  return text;
}

std::string FormatText(std::string_view format, const TFormatValue *values, size_t count) {
  std::string result;
  size_t used = 0;
  while (true) {
    const size_t percent = std::min(format.find('%'), format.size());
    const std::string_view before = format.substr(0, percent);
    result += before;
    format.remove_prefix(percent);
    if (format.empty()) return result;
    if (const auto choice = ReadWordChoice(format)) {
      // The words follow their number, perhaps behind names, but for a text that begins with them.
      const TFormatValue *number = values + std::min(used, count) - (used > 0 && count > 0);
      while (number > values && number->kind_ == TFormatValue::Text) --number;
      const bool isOne = count > 0 && number->kind_ == TFormatValue::Integer && IsSingular(number->integer_);
      result += isOne ? choice->one : choice->more;
      format.remove_prefix(choice->length);
      continue;
    }
    const auto place = ReadPlace(format);
    if (!place) {
      result += '%';
      format.remove_prefix(format.starts_with("%%") ? 2 : 1);
      continue;
    }
    if (used < count) {
      const TFormatValue &value = values[used];
      result += value.kind_ == TFormatValue::Integer                ? IntegerText(*place, value.integer_)
                : value.kind_ == TFormatValue::Real                 ? RealText(*place, value.real_)
                : IsNamePlace(before, format.substr(place->length)) ? ShownName(value.text_)
                                                                    : WithoutDirections(value.text_);
    }
    ++used;
    format.remove_prefix(place->length);
  }
}

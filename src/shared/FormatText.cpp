#include "shared/Loc.h"
#include <algorithm>
#include <cstdio>
#include <optional>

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
  return PrintNumber(place, place.kind == 'x' ? "llx" : place.kind == 'X' ? "llX" : "lld", value);
}

} // namespace

std::string FormatText(std::string_view format, const TFormatValue *values, size_t count) {
  std::string result;
  size_t used = 0;
  while (true) {
    const size_t percent = std::min(format.find('%'), format.size());
    result += format.substr(0, percent);
    format.remove_prefix(percent);
    if (format.empty()) return result;
    const auto place = ReadPlace(format);
    if (!place) {
      result += '%';
      format.remove_prefix(format.starts_with("%%") ? 2 : 1);
      continue;
    }
    if (used < count) {
      const TFormatValue &value = values[used];
      result += value.kind_ == TFormatValue::Integer ? IntegerText(*place, value.integer_)
                : value.kind_ == TFormatValue::Real  ? RealText(*place, value.real_)
                                                     : value.text_;
    }
    ++used;
    format.remove_prefix(place->length);
  }
}

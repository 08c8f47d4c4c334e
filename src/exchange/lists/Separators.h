// What stands between values, lines and dates in exported texts, and around values.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

enum class SeparatorCode : uint8_t {
  None = 0,
  Comma = 1,
  Semicolon = 2,
  Tab = 3,
  CrLf = 4,
  Space = 5,
  Cr = 6,
  Lf = 7,
  PageFeed = 8,
  Other = 9, // the person's own text
};
constexpr int SeparatorCount = 10;

struct TSeparator {
  SeparatorCode Code = SeparatorCode::None;
  std::string Custom = {}; // as it was typed, for Other
  /// What is written.
  std::string Text() const;
};
/// The key of its name.
const char *NameOf(SeparatorCode code);

/// \n \r \t \a \b \f \v, \xHH with up to two hexadecimal digits, \DDD with up to three decimal ones, and "\" before any
/// other character for that one. Numbers name characters of Windows-1252.
std::string AnsiCUnescapeString(std::string_view text);

enum class QuoteStyle : uint8_t { None = 0, Single = 1, Double = 2, Hooks = 3 };
constexpr int QuoteStyleCount = 4;
const char *NameOf(QuoteStyle style);

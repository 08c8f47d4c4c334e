#include "exchange/sheets/CellFormat.h"
#include "data/Folding.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

namespace {

constexpr double Day = 86'400'000; // milliseconds
constexpr int From1970 = 25'569, From1904 = 1462;
constexpr std::string_view SystemDate = "system-date"; // as the language of the program writes dates

/// Sections end at a ";" that is neither quoted nor escaped.
std::vector<std::string_view> SectionsOf(std::string_view code) {
  std::vector<std::string_view> sections;
  size_t start = 0;
  for (size_t i = 0; i <= code.size(); ++i) {
    if (i == code.size() || code[i] == ';') {
      sections.push_back(code.substr(start, i - start));
      start = i + 1;
    } else if (code[i] == '\\') {
      i = std::min(i + 1, code.size() - 1);
    } else if (code[i] == '"') {
      i = std::min(code.find('"', i + 1), code.size() - 1);
    }
  }
  return sections;
}

/// Of the 15 digits that a spreadsheet knows of a number; whole ones stay whole. Halves go up, as people count: the nearest
/// double of 1.005 lies below it.
std::string Rounded(double value, int decimals) {
  constexpr int mostDecimals = 80, digits = 15;
  decimals = std::min(decimals, mostDecimals);
  const double size = std::abs(value);
  const int known = size > 0 ? std::clamp(digits - 1 - static_cast<int>(std::floor(std::log10(size))), 0, mostDecimals)
                             : mostDecimals;
  if (decimals < known) value *= 1 + 4e-16;
  const int shown = std::min(decimals, known);
  char room[400];
  std::string text(room, std::to_chars(room, std::end(room), value, std::chars_format::fixed, shown).ptr);
  if (shown < decimals) text.append(shown ? "" : ".").append(static_cast<size_t>(decimals - shown), '0');
  return text;
}

/// What a "/" of a date stands for.
const char *DateSeparator(int language) {
  constexpr int without = 0x3FF; // the country
  if (language == 0) return InterfaceLanguage() == "de" ? "." : "/";
  switch (language & without) {
  case 0x05: // Czech, Danish, German, Finnish, Norwegian, Polish, Russian, Turkish
  case 0x06:
  case 0x07:
  case 0x0B:
  case 0x14:
  case 0x15:
  case 0x19:
  case 0x1F: return ".";
  default: return "/";
  }
}

char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

TDateTime DateOf(double serial) {
  // The sheet's calendar has a 29 February 1900, but no day before that year: those who write one count with the ordinary one.
  if (serial >= 0 && serial < 61) ++serial;
  const double milliseconds = std::round((serial - From1970) * Day / 1000) * 1000;
  return std::abs(milliseconds) < 1e15 ? TDateTime::FromUnixTime(static_cast<int64_t>(milliseconds)) : TDateTime();
}

/// "juin" and "juil": three letters, or as many as it takes to tell it from the others.
std::string ShortMonthName(TDateTime date) {
  const std::string name = FormatDateTime("mmmm", date);
  for (size_t length = 3; length < CharacterCount(name); ++length) {
    const std::string_view beginning = Characters(name, 0, length);
    int months = 0;
    for (int month = 1; month <= 12; ++month)
      months += Loc("MonthName_" + std::to_string(month)).starts_with(beginning);
    if (months == 1) return std::string(beginning);
  }
  return name;
}

} // namespace

std::string_view TCellFormat::BuiltIn(int number) {
  switch (number) {
  case 1: return "0";
  case 2: return "0.00";
  case 3: return "#,##0";
  case 4: return "#,##0.00";
  case 9: return "0%";
  case 10: return "0.00%";
  case 14: return SystemDate;
  case 15: return "d-mmm-yy";
  case 16: return "d-mmm";
  case 17: return "mmm-yy";
  case 18: return "h:mm AM/PM";
  case 19: return "h:mm:ss AM/PM";
  case 20: return "h:mm";
  case 21: return "h:mm:ss";
  case 22: return "system-date h:mm";
  case 37:
  case 38: return "#,##0 ;(#,##0)";
  case 39:
  case 40: return "#,##0.00 ;(#,##0.00)";
  case 45: return "mm:ss";
  case 46: return "[h]:mm:ss";
  case 47: return "mm:ss.0";
  default: return (number >= 27 && number <= 36) || (number >= 50 && number <= 58) ? SystemDate : "General";
  }
}

TCellFormat::TCellFormat(std::string_view code)
    : decimalPoint_(HasDecimalComma() ? ',' : '.'), thousands_(!HasDecimalComma()            ? ","
                                                               : InterfaceLanguage() == "fr" ? "\u00A0"
                                                                                             : ".") {
  for (const std::string_view section : SectionsOf(code)) sections_.push_back(ReadSection(section));
}

/// "[Red]", "[$€-40C]", "[>=100]" or "[h]".
void TCellFormat::ReadBracket(std::string_view text, TSection &section) {
  if (text.empty()) return;
  if (text[0] == '$') {
    const size_t language = std::min(text.find('-'), text.size() - 1);
    section.Parts.push_back({Part::Literal, std::string(text.substr(1, language - (text[language] == '-')))});
    std::from_chars(text.data() + language + 1, text.data() + text.size(), section.Language, 16);
  } else if (std::string_view("<>=").find(text[0]) != std::string_view::npos) {
    const size_t length = text.size() > 1 && (text[1] == '=' || text[1] == '>') ? 2 : 1;
    std::copy_n(text.data(), length, section.Condition);
    std::from_chars(text.data() + length, text.data() + text.size(), section.Limit);
  } else if (const char c = Lower(text[0]); (c == 'h' || c == 'm' || c == 's') && Lower(text.back()) == c) {
    section.Parts.push_back({Part::Elapsed, std::string(text.size(), c)});
    section.IsDate = true;
  }
}

/// "m" is the month, but for the minutes behind hours and before seconds.
void TCellFormat::TakeMinutes(TSection &section) {
  TPart *before = nullptr;
  for (TPart &part : section.Parts) {
    if (part.Kind != Part::DatePart && part.Kind != Part::Elapsed) continue;
    if (part.Text[0] == 'm' && part.Kind == Part::DatePart && part.Text.size() < 3 && before && before->Text[0] == 'h')
      part.Text.assign(part.Text.size(), 'n');
    if (part.Text[0] == 's' && before && before->Text[0] == 'm' && before->Kind == Part::DatePart)
      before->Text.assign(before->Text.size(), 'n');
    before = &part;
  }
}

/// Of whole dates: "mmm-yy" names a season, say.
void TCellFormat::TakeCentury(TSection &section) {
  const auto has = [&](char letter, size_t longest) {
    return std::ranges::any_of(section.Parts, [&](const TPart &part) {
      return part.Kind == Part::DatePart && part.Text[0] == letter && part.Text.size() <= longest;
    });
  };
  constexpr size_t longestDay = 2, longestMonth = 4; // others are names of days, and a single letter
  if (!has('d', longestDay) || !has('m', longestMonth)) return;
  for (TPart &part : section.Parts)
    if (part.Kind == Part::DatePart && part.Text[0] == 'y') part.Text = "yyyy";
}

/// Day and month in digits come as the program reads them, whoever wrote the file: with points always the day first. So whose
/// file begins with the day gets points where the program would take it for the month.
void TCellFormat::TakeOrder(TSection &section) {
  TPart *day = nullptr, *month = nullptr;
  bool hasPoint = false;
  for (TPart &part : section.Parts) {
    if (part.Kind == Part::Literal) hasPoint |= (day || month) && !(day && month) && part.Text == ".";
    if (part.Kind != Part::DatePart || part.Text.size() > 2) continue;
    if (part.Text[0] == 'd') day = &part;
    if (part.Text[0] == 'm') month = &part;
  }
  const auto isYear = [](const TPart &part) { return part.Kind == Part::DatePart && part.Text[0] == 'y'; };
  if (!day || !month || std::any_of(section.Parts.data(), std::min(day, month), isYear)) return;
  const bool isDayFirst = hasPoint || IsDayFirstLanguage();
  if (day > month && isDayFirst) std::swap(day->Text, month->Text);
  if (day > month || isDayFirst) return;
  TPart *const end = section.Parts.data() + section.Parts.size(), *const year = std::find_if(month, end, isYear);
  for (TPart *part = day; part != (year == end ? month : year); ++part)
    if (part->Kind == Part::Literal && (part->Text == "/" || part->Text == "-" || part->Text == " ")) part->Text = ".";
}

TCellFormat::TSection TCellFormat::ReadSection(std::string_view code) {
  TSection section;
  auto &parts = section.Parts;
  const auto literal = [&](std::string_view text) { parts.push_back({Part::Literal, std::string(text)}); };
  std::vector<size_t> separators; // places of "/"
  bool hasPoint = false, isOdd = false;
  int commas = 0;
  for (size_t i = 0; i < code.size(); ++i) {
    const char c = code[i], lower = Lower(c);
    if (c == ',' && section.Digits) {
      ++commas; // between digits for thousands, behind them to show fewer
      continue;
    }
    if (BeginsNoCase(code.substr(i), "General")) {
      parts.push_back({Part::General, ""});
      i += 6;
    } else if (code.substr(i).starts_with(SystemDate)) {
      parts.push_back({Part::DatePart, std::string(SystemDate)});
      section.IsDate = true;
      i += SystemDate.size() - 1;
    } else if (c == '"') {
      const size_t end = std::min(code.find('"', i + 1), code.size());
      literal(code.substr(i + 1, end - i - 1));
      i = end;
    } else if (c == '\\') {
      size_t end = i + 2; // one character, which may have several bytes
      while (end < code.size() && (code[end] & 0xC0) == 0x80) ++end;
      literal(code.substr(std::min(i + 1, code.size()), end - i - 1));
      i = end - 1;
    } else if (c == '_') {
      literal(" ");
      ++i;
    } else if (c == '*') {
      ++i;
    } else if (c == '[') {
      const size_t end = std::min(code.find(']', i), code.size());
      ReadBracket(code.substr(i + 1, end - i - 1), section);
      i = end;
    } else if (c == '0' || c == '#' || c == '?') {
      if (section.IsDate) continue; // parts of a second
      if (commas && !hasPoint) section.HasThousands = true;
      commas = 0;
      parts.push_back({Part::Digit, std::string(1, c)});
      ++(hasPoint ? section.Decimals : section.Digits);
    } else if (c == '.' && !section.IsDate && !hasPoint) {
      hasPoint = true;
      parts.push_back({Part::Point, ""});
    } else if (c == '.' && section.IsDate && i + 1 < code.size() && code[i + 1] == '0') {
      continue;
    } else if (c == '%') {
      section.Scale += 2;
      literal("%");
    } else if (BeginsNoCase(code.substr(i), "AM/PM") || BeginsNoCase(code.substr(i), "A/P")) {
      parts.push_back({Part::DatePart, "AM/PM"});
      section.HasHalfDays = section.IsDate = true;
      i += lower == 'a' && code[i + 1] == '/' ? 2 : 4;
    } else if (std::string_view("ymdhs").find(lower) != std::string_view::npos) {
      size_t end = i;
      while (end < code.size() && Lower(code[end]) == lower) ++end;
      parts.push_back({Part::DatePart, std::string(end - i, lower)});
      section.IsDate = true;
      i = end - 1;
    } else if (c == 'E' || (c == '/' && section.Digits && !section.IsDate)) {
      isOdd = true; // powers and fractions
    } else if (c == '@') {
      parts.push_back({Part::General, ""});
    } else {
      if (c == '/') separators.push_back(parts.size());
      literal(code.substr(i, 1));
    }
  }
  if (section.IsDate)
    for (const size_t part : separators) parts[part].Text = DateSeparator(section.Language);
  section.Scale -= 3 * commas;
  if (isOdd && !section.IsDate) parts = {{Part::General, ""}};
  section.IsPlain = parts.size() == 1 && parts[0].Kind == Part::General;
  TakeMinutes(section);
  TakeCentury(section);
  TakeOrder(section);
  return section;
}

const TCellFormat::TSection &TCellFormat::SectionFor(double value, bool &showsSign) const {
  showsSign = value < 0;
  const size_t count = std::min<size_t>(sections_.size(), 3); // the fourth is for texts
  const auto holds = [value](const TSection &section) {
    const std::string_view condition = section.Condition;
    if (condition == "<") return value < section.Limit;
    if (condition == "<=") return value <= section.Limit;
    if (condition == ">") return value > section.Limit;
    if (condition == ">=") return value >= section.Limit;
    if (condition == "=") return value == section.Limit;
    return condition == "<>" && value != section.Limit;
  };
  if (sections_[0].Condition[0]) {
    for (size_t i = 0; i < count; ++i)
      if (!sections_[i].Condition[0] || holds(sections_[i])) return sections_[i];
    return sections_[count - 1];
  }
  if (value < 0 && count > 1) {
    showsSign = false; // the section brings its own
    return sections_[1];
  }
  return sections_[value == 0 && count > 2 ? 2 : 0];
}

std::string TCellFormat::Text(double value, bool from1904) const {
  if (!std::isfinite(value)) return "";
  bool showsSign = false;
  const TSection &section = SectionFor(value, showsSign);
  if (section.IsPlain) return General(value);
  if (section.IsDate) return Date(section, value + (from1904 ? From1904 : 0));
  const std::string text = Trim(Number(section, std::abs(value)));
  return showsSign && text.find_first_of("123456789") != std::string::npos ? "-" + text : text;
}

/// As wide as a cell shows it, but whole numbers whole.
std::string TCellFormat::General(double value) const {
  constexpr int width = 10; // digits
  const std::string whole = Rounded(std::abs(value), 0);
  const int decimals = value == std::floor(value) ? 0 : std::max(0, width - static_cast<int>(whole.size()));
  std::string text = Rounded(value, decimals);
  if (const size_t point = text.find('.'); point != std::string::npos) {
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
    else text[point] = decimalPoint_;
  }
  return text == "-0" ? "0" : text;
}

/// The digits go to their places from the point to the left, and the first place takes what is left: "00 00 00 00 00"
/// makes a telephone number.
std::string TCellFormat::Number(const TSection &section, double value) const {
  const std::string digits = Rounded(value * std::pow(10, section.Scale), section.Decimals);
  const size_t point = std::min(digits.find('.'), digits.size());
  std::string whole = digits.substr(0, point), decimals = digits.substr(std::min(point + 1, digits.size()));
  if (whole == "0") whole.clear();
  int place = section.Digits; // places still to come before the point
  size_t used = 0, decimal = 0;
  size_t shownDecimals = 0; // "#" hides zeros at the end
  size_t index = 0;
  for (const TPart &part : section.Parts)
    if (part.Kind == Part::Point) index = 1;
    else if (part.Kind == Part::Digit && index && index <= decimals.size()) {
      if (part.Text != "#" || decimals[index - 1] != '0') shownDecimals = index;
      ++index;
    }
  std::string text;
  const auto digit = [&](char c) {
    text += c;
    const size_t rest = whole.size() - used;
    if (section.HasThousands && rest && rest % 3 == 0) text += thousands_;
  };
  bool isBehindPoint = false;
  for (const TPart &part : section.Parts) {
    if (part.Kind == Part::Literal) {
      text += part.Text;
    } else if (part.Kind == Part::General) {
      text += General(value);
    } else if (part.Kind == Part::Point) {
      isBehindPoint = true;
      if (section.Digits == 0) text += whole;
      if (shownDecimals) text += decimalPoint_;
    } else if (isBehindPoint) {
      if (decimal < shownDecimals) text += decimals[decimal];
      ++decimal;
    } else {
      --place;
      const bool hasBegun = used > 0;
      while (static_cast<int>(whole.size() - used) > place) digit(whole[used++]);
      if (!hasBegun && used == 0 && part.Text == "0") {
        text += '0';
        if (section.HasThousands && place && place % 3 == 0) text += thousands_;
      }
    }
  }
  return text;
}

std::string TCellFormat::Date(const TSection &section, double serial) const {
  const TDateTime date = DateOf(serial);
  const auto isElapsed = [](const TPart &part) { return part.Kind == Part::Elapsed; };
  const bool isSpan = serial > -1 || std::ranges::any_of(section.Parts, isElapsed);
  if (!date || (serial < 0 && isSpan)) return General(serial);
  const int64_t seconds = std::llround(serial * Day / 1000);
  std::string text;
  for (const TPart &part : section.Parts) {
    if (part.Kind == Part::Literal) {
      text += part.Text;
    } else if (part.Kind == Part::Elapsed) {
      const int64_t unit = part.Text[0] == 'h' ? 3600 : part.Text[0] == 'm' ? 60 : 1;
      const std::string number = std::to_string(seconds / unit);
      text += std::string(part.Text.size() - std::min(part.Text.size(), number.size()), '0') + number;
    } else if (part.Kind == Part::DatePart && part.Text == SystemDate) {
      text += InterfaceDate(date);
    } else if (part.Kind == Part::DatePart && part.Text[0] == 'h' && section.HasHalfDays) {
      const int hour = (date.Fields().hour + 11) % 12 + 1;
      text += part.Text.size() > 1 && hour < 10 ? "0" + std::to_string(hour) : std::to_string(hour);
    } else if (part.Text == "mmm") {
      text += ShortMonthName(date);
    } else if (part.Text == "mmmmm") {
      text += Characters(FormatDateTime("mmmm", date), 0, 1);
    } else if (part.Kind == Part::DatePart) {
      text += FormatDateTime(part.Text, date);
    }
  }
  return Trim(text);
}

const TCellFormat &TCellFormats::OfStyle(size_t style) {
  constexpr int dateOfReader = 14; // whatever a file says of it
  const int number = style < styles_.size() ? styles_[style] : 0;
  const auto found = formats_.find(number);
  if (found != formats_.end()) return found->second;
  const auto code = codes_.find(number);
  const bool isBuiltIn = code == codes_.end() || number == dateOfReader;
  return formats_.emplace(number, isBuiltIn ? TCellFormat::BuiltIn(number) : std::string_view(code->second))
      .first->second;
}

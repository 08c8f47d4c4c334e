#include "shared/DateReader.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/NameMap.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>

namespace {

constexpr std::string_view Digits = "0123456789";

/// What is written of a day, before it is known which number is which.
struct TWritten {
  int Numbers[3] = {};
  size_t Lengths[3] = {}; // in digits
  int Count = 0;
  int Month = 0; // by its name
  bool HasPoints = false;
  int Hour = 0, Minute = 0, Second = 0;
};

/// The beginnings that spreadsheets show, too, in the languages of the program: three letters or more.
int MonthOfName(std::string_view name) {
  static constexpr std::string_view months[12][5] = {{"janvier", "january", "januar", "enero", "janner"},
                                                     {"fevrier", "february", "februar", "febrero", "feber"},
                                                     {"mars", "march", "marz", "marzo", "maerz"},
                                                     {"avril", "april", "april", "abril"},
                                                     {"mai", "may", "mai", "mayo"},
                                                     {"juin", "june", "juni", "junio"},
                                                     {"juillet", "july", "juli", "julio"},
                                                     {"aout", "august", "august", "agosto"},
                                                     {"septembre", "september", "septiembre", "sept"},
                                                     {"octobre", "october", "oktober", "octubre"},
                                                     {"novembre", "november", "noviembre"},
                                                     {"decembre", "december", "dezember", "diciembre"}};
  int found = 0;
  for (int month = 0; month < 12 && name.size() >= 3; ++month)
    if (std::ranges::any_of(months[month], [&](std::string_view known) { return known.starts_with(name); })) {
      if (found) return 0; // "jui"
      found = month + 1;
    }
  return found;
}

/// Names of days, whole or shortened, and what stands between the parts of a date.
bool IsBesideDate(std::string_view word) {
  static constexpr std::string_view days[] = {"lundi",     "mardi",   "mercredi", "jeudi",     "vendredi", "samedi",
                                              "dimanche",  "monday",  "tuesday",  "wednesday", "thursday", "friday",
                                              "saturday",  "sunday",  "montag",   "dienstag",  "mittwoch", "donnerstag",
                                              "freitag",   "samstag", "sonntag",  "sonnabend", "lunes",    "martes",
                                              "miercoles", "jueves",  "viernes",  "sabado",    "domingo"};
  static constexpr std::string_view words[] = {"de", "del", "of", "the", "le", "el",  "den", "er", "st",
                                               "nd", "rd",  "th", "a",   "la", "las", "at",  "um"}; // before the time
  return std::ranges::find(words, word) != std::end(words) ||
         (word.size() >= 2 && std::ranges::any_of(days, [&](std::string_view day) { return day.starts_with(word); }));
}

int NumberOf(std::string_view digits) {
  int number = 0;
  for (const char c : digits) number = number * 10 + (c - '0');
  return number;
}

/// The place of what parts hours and minutes: "14:10", in French also "14h10".
size_t SignOfTime(std::string_view text) {
  if (const size_t colon = text.find(':'); colon != text.npos) return colon;
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  for (size_t at = 1; at + 1 < text.size(); ++at)
    if (LowerLetter(text[at]) == 'h' && isDigit(text[at - 1]) && isDigit(text[at + 1])) return at;
  return text.npos;
}

/// "2:10", "14:10:05.000", "14h10", "14:10 Uhr" or "2:10 PM", also "p. m.". False for anything else.
bool ReadTime(std::string_view text, TWritten &date) {
  int *const parts[] = {&date.Hour, &date.Minute, &date.Second};
  size_t at = 0;
  for (int i = 0; i < 3; ++i) {
    if (i && (at >= text.size() || (text[at] != ':' && (i > 1 || LowerLetter(text[at]) != 'h')))) {
      if (i == 1) return false;
      break;
    }
    if (i) ++at;
    const size_t end = std::min(text.find_first_not_of(Digits, at), text.size());
    if (end == at || end - at > 2) return false;
    *parts[i] = NumberOf(text.substr(at, end - at));
    at = end;
  }
  if (at < text.size() && text[at] == '.') at = std::min(text.find_first_not_of(Digits, at + 1), text.size());
  std::string half;
  for (const char c : text.substr(at))
    if (c != ' ' && c != '.') half += LowerLetter(c);
  if (half.empty() || half == "z" || half == "h" || half == "uhr") return true;
  if ((half != "am" && half != "pm") || date.Hour < 1 || date.Hour > 12) return false;
  date.Hour = date.Hour % 12 + (half == "pm" ? 12 : 0);
  return true;
}

/// The numbers and words of a day. One kind of sign stands between numbers.
bool ReadDay(std::string_view text, TWritten &date) {
  std::string signs;
  for (size_t at = 0; at < text.size();) {
    const char c = text[at];
    const bool isDigit = c >= '0' && c <= '9';
    if (!isDigit && std::string_view("/-., ").find(c) != std::string_view::npos) {
      if (c != ' ' && c != ',' && signs.find(c) == std::string::npos) signs += c;
      ++at;
      continue;
    }
    size_t end = at;
    while (end < text.size() && std::string_view("/-., ").find(text[end]) == std::string_view::npos &&
           (text[end] >= '0' && text[end] <= '9') == isDigit)
      ++end;
    const std::string_view part = text.substr(at, end - at);
    at = end;
    if (!isDigit) {
      const std::string word = FoldText(part);
      if (const int month = MonthOfName(word)) date.Month = month; // the last: "mar." may be a Tuesday before it
      else if (!IsBesideDate(word)) return false;
    } else {
      if (date.Count == 3 || part.size() > 8) return false;
      date.Numbers[date.Count] = NumberOf(part);
      date.Lengths[date.Count++] = part.size();
    }
  }
  date.HasPoints = signs == ".";
  return date.Month || signs.size() == 1 || date.Count == 1;
}

std::optional<TWritten> ReadWritten(std::string_view text) {
  TWritten date;
  std::string plain;
  if (text.find('\xC2') != text.npos || text.find('\xE2') != text.npos) // blanks that don't break a line
    text = plain = Replace(Replace(text, "\u00A0", " "), "\u202F", " ");
  text = TrimView(text);
  if (text.size() < 6 || text.find_first_of(Digits) == text.npos) return {};
  const size_t sign = SignOfTime(text);
  size_t end = text.size();
  if (sign != text.npos) {
    const size_t before = text.find_last_not_of(Digits, sign - (sign > 0));
    if (before == text.npos || !ReadTime(text.substr(before + 1), date)) return {};
    end = text[before] == 'T' ? before : before + 1;
  }
  if (!ReadDay(text.substr(0, end), date)) return {};
  return date;
}

/// Which of the first two numbers is the day is left to others.
bool IsOpen(const TWritten &date) {
  return date.Count == 3 && !date.Month && !date.HasPoints && date.Lengths[0] <= 2 && date.Lengths[1] <= 2 &&
         (date.Lengths[2] == 2 || date.Lengths[2] == 4);
}

/// Of a year of two digits the latest that can be meant.
TDateTime MadeDate(const TWritten &date, TDateReader::Years years, int year, size_t digits, int month, int day) {
  const auto of = [&](int full) { return TDateTime(full, month, day, date.Hour, date.Minute, date.Second); };
  if (digits == 4) return of(year);
  if (digits != 2) return {};
  const TDateTime today = TDateTime::Now();
  const int last = today.Fields().year + (years == TDateReader::Years::Past ? 0 : 19);
  year += last / 100 * 100;
  if (year > last) year -= 100;
  return years == TDateReader::Years::Past && of(year) > today ? of(year - 100) : of(year);
}

} // namespace

TDateReader::TDateReader(Years years, Order order)
    : years_(years), dayFirst_(order == Order::DayFirst || order == Order::Mixed),
      monthFirst_(order == Order::MonthFirst || order == Order::Mixed) {}

bool TDateReader::Learn(std::string_view text) {
  const std::optional<TWritten> date = ReadWritten(text);
  if (!date) return false;
  const int first = date->Numbers[0], second = date->Numbers[1];
  if (!IsOpen(*date)) return static_cast<bool>(Read(text));
  if (first > 31 || second > 31 || (first > 12 && second > 12)) return false;
  dayFirst_ |= first > 12;
  monthFirst_ |= second > 12;
  needsOrder_ |= first <= 12 && second <= 12 && first != second;
  return true;
}

TDateReader::Order TDateReader::GetOrder() const {
  if (dayFirst_ == monthFirst_) return dayFirst_ ? Order::Mixed : Order::Language;
  return dayFirst_ ? Order::DayFirst : Order::MonthFirst;
}

TDateTime TDateReader::Read(std::string_view text) const {
  const std::optional<TWritten> date = ReadWritten(text);
  if (!date) return {};
  const auto &[first, second, third] = date->Numbers;
  const auto made = [&](int year, size_t digits, int month, int day) {
    return MadeDate(*date, years_, year, digits, month, day);
  };
  if (date->Month && date->Count == 2)
    return date->Lengths[0] == 4 ? made(first, 4, date->Month, second)
                                 : made(second, date->Lengths[1], date->Month, first);
  if (!date->Month && date->Count == 1 && date->Lengths[0] == 8) // "20110313"
    return made(first / 10'000, 4, first / 100 % 100, first % 100);
  if (date->Month || date->Count != 3) return {};
  if (date->Lengths[0] == 4) return made(first, 4, second, third);
  if (date->Lengths[0] > 2 || date->Lengths[1] > 2) return {};
  const Order order = GetOrder();
  const bool isClear = first > 12 || second > 12 || first == second;
  if (!date->HasPoints && !isClear && order == Order::Mixed) return {};
  const bool isDayFirst =
      date->HasPoints || first > 12 ||
      (second <= 12 && (order == Order::Language ? IsDayFirstLanguage() : order == Order::DayFirst));
  return isDayFirst ? made(third, date->Lengths[2], second, first) : made(third, date->Lengths[2], first, second);
}

#include "shared/Dates.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "shared/NameMap.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>

namespace {

constexpr int64_t MillisecondsPerDay = 86'400'000;

bool AreDateDigits(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }

/// Up to 9 digits, checked by the caller.
int DateNumber(std::string_view digits) {
  int number = 0;
  for (const char c : digits) number = number * 10 + (c - '0');
  return number;
}

int64_t OffsetFromUTC(TDateTime utc) {
  const std::time_t seconds = utc.Milliseconds() / 1000;
  std::tm local{};
  localtime_r(&seconds, &local);
  return local.tm_gmtoff;
}

std::string PaddedNumber(int number, size_t width) {
  std::string text = std::to_string(number);
  if (text.size() < width) text.insert(number < 0, width - text.size(), '0');
  return text;
}

/// The text of a run of one mask letter; `minutes` when "m" follows hours.
std::string MaskPart(char letter, size_t count, bool minutes, bool halfDays, const TDateTime::TFields &date) {
  switch (letter) {
  case 'y': return count <= 2 ? PaddedNumber(date.year % 100, 2) : PaddedNumber(date.year, 4);
  case 'm':
    if (minutes) return PaddedNumber(date.minute, std::min<size_t>(count, 2));
    return count > 2 ? Loc("MonthName_" + std::to_string(date.month)) : PaddedNumber(date.month, count);
  case 'd':
    if (count > 2) return Loc((count == 3 ? "DayNameAbr_" : "DayName_") + std::to_string(date.dayOfWeek));
    return PaddedNumber(date.day, count);
  case 'h': return PaddedNumber(halfDays ? (date.hour + 11) % 12 + 1 : date.hour, std::min<size_t>(count, 2));
  case 'n': return PaddedNumber(date.minute, std::min<size_t>(count, 2));
  case 's': return PaddedNumber(date.second, std::min<size_t>(count, 2));
  default: return PaddedNumber(date.millisecond, count);
  }
}

} // namespace

TDateTime::TDateTime(int year, int month, int day, int hour, int minute, int second, int millisecond) {
  using namespace std::chrono;
  const year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                            std::chrono::day(static_cast<unsigned>(day))};
  const bool onClock = hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60 &&
                       millisecond >= 0 && millisecond < 1000;
  if (year < 1 || year > 9999 || month < 1 || day < 1 || !date.ok() || !onClock) return;
  milliseconds_ = sys_days(date).time_since_epoch().count() * MillisecondsPerDay +
                  ((hour * 60 + minute) * 60 + second) * int64_t(1000) + millisecond;
}

TDateTime TDateTime::FromUnixTime(int64_t milliseconds) {
  TDateTime date;
  date.milliseconds_ = milliseconds;
  return date;
}

TDateTime TDateTime::Now() { return UTCToLocal(UTCTimeNow()); }

TDateTime::TFields TDateTime::Fields() const {
  using namespace std::chrono;
  if (!*this) return {};
  const sys_days day = floor<days>(sys_time<std::chrono::milliseconds>(std::chrono::milliseconds(milliseconds_)));
  const year_month_day date(day);
  const int rest = static_cast<int>(milliseconds_ - day.time_since_epoch().count() * MillisecondsPerDay);
  return {static_cast<int>(date.year()),
          static_cast<int>(static_cast<unsigned>(date.month())),
          static_cast<int>(static_cast<unsigned>(date.day())),
          rest / 3'600'000,
          rest / 60'000 % 60,
          rest / 1000 % 60,
          rest % 1000,
          static_cast<int>(weekday(day).c_encoding()) + 1};
}

TDateTime IncSecond(TDateTime date, int64_t seconds) {
  return date ? TDateTime::FromUnixTime(date.Milliseconds() + seconds * 1000) : date;
}
TDateTime IncMinute(TDateTime date, int64_t minutes) { return IncSecond(date, minutes * 60); }
TDateTime IncDay(TDateTime date, int64_t days) { return IncSecond(date, days * 86'400); }

int64_t SecondsBetween(TDateTime a, TDateTime b) {
  return a && b ? std::abs(a.Milliseconds() - b.Milliseconds()) / 1000 : 0;
}

std::tm CalendarOf(TDateTime date) {
  const TDateTime::TFields fields = date.Fields();
  std::tm calendar{};
  calendar.tm_year = fields.year - 1900;
  calendar.tm_mon = fields.month - 1;
  calendar.tm_mday = fields.day;
  calendar.tm_hour = fields.hour;
  calendar.tm_min = fields.minute;
  calendar.tm_wday = fields.dayOfWeek - 1;
  calendar.tm_isdst = -1;
  return calendar;
}

TDateTime LocalToUTC(TDateTime local) {
  if (!local) return local;
  std::tm calendar = CalendarOf(local);
  calendar.tm_isdst =
      1; // of an hour that comes twice it is the first one: else mktime() takes the one that it met last
  std::mktime(&calendar);
  if (calendar.tm_isdst != 1) {
    calendar = CalendarOf(local);
    std::mktime(&calendar);
  }
  return IncSecond(local, -calendar.tm_gmtoff);
}

TDateTime UTCToLocal(TDateTime utc) { return utc ? IncSecond(utc, OffsetFromUTC(utc)) : utc; }

TDateTime UTCTimeNow() {
  using namespace std::chrono;
  return TDateTime::FromUnixTime(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

TDateTime UTCTimeIn(const std::string &folder) {
  constexpr int64_t exact = 1000; // milliseconds: files are dated a moment earlier
  const TDateTime own = UTCTimeNow(), there = TDateTime::FromUnixTime(TimeIn(folder) / 1'000'000);
  const bool differs = std::abs(there.Milliseconds() - own.Milliseconds()) > exact;
  return differs && there != TDateTime::FromUnixTime(0) ? there : own;
}

std::string FormatDateTime(std::string_view mask, TDateTime date) {
  if (!date) return "";
  constexpr std::string_view halfDay = "AM/PM";
  const auto isHalfDay = [&](size_t at) { return TSameName()(mask.substr(at, halfDay.size()), halfDay); };
  bool halfDays = false;
  for (size_t at = 0; at < mask.size(); ++at) halfDays |= isHalfDay(at);

  const TDateTime::TFields fields = date.Fields();
  std::string result;
  char before = 0;
  for (size_t at = 0; at < mask.size();) {
    const char first = mask[at], letter = LowerLetter(first);
    size_t end = at + 1;
    if (isHalfDay(at)) {
      result += fields.hour < 12 ? "AM" : "PM";
      end = at + halfDay.size();
    } else if (first == '"' || first == '\'') {
      end = std::min(mask.find(first, at + 1), mask.size());
      result += mask.substr(at + 1, end - at - 1);
      ++end;
    } else if (std::string_view("dmyhnsz").find(letter) != std::string_view::npos) {
      while (end < mask.size() && LowerLetter(mask[end]) == letter) ++end;
      result += MaskPart(letter, end - at, first == 'm' && before == 'h', halfDays, fields);
      before = letter;
    } else {
      result += first;
    }
    at = end;
  }
  return result;
}

std::string InterfaceDate(TDateTime date) { return ShortDate(date, LanguageOfValues()); }
std::string InterfaceTime(TDateTime date) {
  return FormatDateTime(IsDayFirstLanguage() ? "hh:nn" : "h:nn AM/PM", date);
}
std::string DateInWords(TDateTime date) {
  const std::string language = InterfaceLanguage();
  return FormatDateTime(language == "de"       ? "dddd, d. mmmm yyyy"
                        : language == "es"     ? "dddd, d 'de' mmmm 'de' yyyy"
                        : IsDayFirstLanguage() ? "dddd d mmmm yyyy"
                                               : "dddd, mmmm d, yyyy",
                        date);
}
std::string DateAndTimeInWords(TDateTime date) {
  return DateInWords(date) + ", " + FormatDateTime(IsDayFirstLanguage() ? "h:nn" : "h:nn AM/PM", date);
}

std::string InterfaceDateTime(TDateTime date) { return date ? InterfaceDate(date) + " " + InterfaceTime(date) : ""; }
std::string GetShortDateMask() {
  if (InterfaceLanguage() == "de") return "  .  .    ";
  return IsDayFirstLanguage() ? "  /  /    " : " /  /    ";
}

TDateTime ReadDate(std::string_view text, bool dayFirst) {
  std::array<int, 3> numbers{};
  for (size_t i = 0; i < numbers.size(); ++i) {
    const size_t end = i < 2 ? text.find('/') : text.size();
    if (end == text.npos || end > 4 || !AreDateDigits(text.substr(0, end))) return {};
    numbers[i] = DateNumber(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return dayFirst ? TDateTime(numbers[2], numbers[1], numbers[0]) : TDateTime(numbers[2], numbers[0], numbers[1]);
}

TDateTime ReadStamp(std::string_view text) {
  const auto part = [&](size_t at, size_t length) { return DateNumber(text.substr(at, length)); };
  if (text.size() < 12 || !AreDateDigits(text.substr(0, 12))) return {};
  const bool seconds = text.size() >= 14 && AreDateDigits(text.substr(12, 2));
  return TDateTime(part(0, 4), part(4, 2), part(6, 2), part(8, 2), part(10, 2), seconds ? part(12, 2) : 0);
}

std::string EncodeDateISO8601(TDateTime date, bool withZ) {
  return FormatDateTime(withZ ? "yyyymmdd'T'hhnnss'Z'" : "yyyymmdd'T'hhnnss", date);
}

TDateTime DecodeDateISO8601(std::string_view text, bool withZ) {
  constexpr std::string_view blanks = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  text = text.substr(0, text.find_last_not_of(blanks) + 1);
  if (text.size() != (withZ ? 16 : 15) || LowerLetter(text[8]) != 't' || (withZ && LowerLetter(text[15]) != 'z'))
    return {};
  if (!AreDateDigits(text.substr(9, 6))) return {};
  return ReadStamp(std::string(text.substr(0, 8)) + std::string(text.substr(9, 6)));
}

std::string EncodeDateID(TDateTime date) {
  const TDateTime::TFields fields = date.Fields();
  char id[32];
  std::snprintf(id, sizeof id, "%04X%04X%04X", fields.year, fields.month * 256 + fields.day,
                fields.hour * 256 + fields.minute);
  return id;
}

std::array<std::string, 5> DecodeCampaignID(std::string_view id) {
  id = id.substr(0, 12);
  if (id.size() < 12 || id.find_first_not_of("0123456789ABCDEFabcdef") != id.npos) return {};
  const auto part = [&](size_t at, size_t length) {
    return std::stoi(std::string(id.substr(at, length)), nullptr, 16);
  };
  const int hour = part(8, 2), minute = part(10, 2);
  return {std::to_string(part(0, 4)), std::to_string(part(4, 2)), std::to_string(part(6, 2)),
          std::to_string(hour == 24 ? 0 : hour), std::to_string(minute == 60 ? 59 : minute)};
}

bool IsExpired(std::string_view date) {
  const TDateTime day = ReadDate(date, true);
  return !day || day <= TDateTime::Now();
}

std::string FormatDuration(int64_t seconds) {
  if (seconds >= 3600) return LocFormat("qsRemainingHours", seconds / 3600, seconds / 60 % 60, seconds % 60);
  if (seconds >= 60) return LocFormat("qsRemainingMinutes", seconds / 60, seconds % 60);
  return LocFormat("qsRemainingSeconds", seconds);
}

std::string RemainingTime(TDateTime from, TDateTime to) {
  if (!from) from = TDateTime::Now();
  const int64_t seconds = from < to ? SecondsBetween(from, to) : 0;
  return seconds >= 2 * 86'400 ? LocFormat("qsRemainingDays", seconds / 86'400) : FormatDuration(seconds);
}

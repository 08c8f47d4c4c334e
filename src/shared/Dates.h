// Dates and times as a calendar and a clock show them, without a time zone: what campaigns, lists and logs
// keep. Whoever holds a date knows whether it is local time or UTC.
#pragma once
#include <array>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

class TDateTime {
public:
  /// No date. It comes before every other.
  TDateTime() = default;
  /// No date when the calendar or the clock has none such.
  TDateTime(int year, int month, int day, int hour = 0, int minute = 0, int second = 0, int millisecond = 0);
  static TDateTime Now();
  static TDateTime FromUnixTime(int64_t milliseconds);

  explicit operator bool() const { return milliseconds_ != None; }
  auto operator<=>(const TDateTime &) const = default;

  /// What a calendar reads. All 0 for no date.
  struct TFields {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, millisecond = 0;
    int dayOfWeek = 0; // 1 is Sunday
  };
  TFields Fields() const;
  /// Since 1970, as if the date were UTC.
  int64_t Milliseconds() const { return milliseconds_; }

private:
  static constexpr int64_t None = INT64_MIN;
  int64_t milliseconds_ = None;
};

TDateTime IncSecond(TDateTime date, int64_t seconds);
TDateTime IncMinute(TDateTime date, int64_t minutes);
TDateTime IncDay(TDateTime date, int64_t days);
/// Whole seconds, never negative.
int64_t SecondsBetween(TDateTime a, TDateTime b);

/// As the C library takes it, which finds out whether it was summer time.
std::tm CalendarOf(TDateTime date);
/// With the difference to UTC that was in force on that date: summer shows summer time in winter too.
TDateTime LocalToUTC(TDateTime local);
TDateTime UTCToLocal(TDateTime utc);
/// By the clock of the folder's server, for what colleagues compare; this computer's is right or wrong by itself.
TDateTime UTCTimeIn(const std::string &folder);
TDateTime UTCTimeNow();

/// Fills a mask: d dd (day), ddd dddd (its name), m mm (month), mmmm (its name), yy yyyy, h hh, n nn (minutes;
/// so are mm after hours), s ss, zzz, AM/PM (makes hours count to 12). M is always the month. What stands in
/// quotes and any other character is copied. Names are those of the interface language. Empty for no date.
std::string FormatDateTime(std::string_view mask, TDateTime date);
/// "31/12/2024 18:05", or "12/31/2024 6:05 PM" in English.
std::string InterfaceDateTime(TDateTime date);
std::string InterfaceDate(TDateTime date);
std::string InterfaceTime(TDateTime date);
/// "Monday 15 March 2027"
std::string DateInWords(TDateTime date);
/// "Monday 15 March 2027, 9:00": what somebody should read before they agree.
std::string DateAndTimeInWords(TDateTime date);
/// The interface's date form with blanks for its letters: "  /  /    ".
std::string GetShortDateMask();

/// A date of numbers, "31/12/2024", in either order. No date when it isn't one.
TDateTime ReadDate(std::string_view text, bool dayFirst);
/// The digits of year (4), month, day, hour and minute (2 each), perhaps seconds: "202412311805". More may follow.
TDateTime ReadStamp(std::string_view text);
/// "20241231T180500", with "Z" at its end when asked.
std::string EncodeDateISO8601(TDateTime date, bool withZ = false);
TDateTime DecodeDateISO8601(std::string_view text, bool withZ = false);

/// 12 hexadecimal digits that name a campaign, a signature or a web copy by the minute of its making: year,
/// month * 256 + day, hour * 256 + minute.
std::string EncodeDateID(TDateTime date);
/// Year, month, day, hour and minute of such a name in decimal; five empty texts when it isn't one.
std::array<std::string, 5> DecodeCampaignID(std::string_view id);

/// True when the day "dd/MM/yyyy" has begun, and for a text that is no date.
bool IsExpired(std::string_view date);
/// "1 h 05 min 30 s", in the language of the program.
std::string FormatDuration(int64_t seconds);
/// The time left until `to`, from now without `from`: days, or hours, minutes and seconds below two days.
std::string RemainingTime(TDateTime from, TDateTime to);

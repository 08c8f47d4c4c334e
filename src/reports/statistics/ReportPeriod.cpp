/*
 * Maps minutes in UTC to hours of a period that follows the local clock, and back. The constructor
 * lays out a table with a place for each minute of the period and a day on either side; HourOf
 * fills it on demand through Find, so that each minute is converted once.
 */
#include "reports/statistics/ReportPeriod.h"

namespace {
constexpr int64_t MinuteLength = 60'000, DayLength = 24 * 60 * MinuteLength; // milliseconds
constexpr int DayMinutes = 24 * 60;
constexpr int16_t Unknown = -2, Outside = -1;
} // namespace

TReportPeriod::TReportPeriod(TDateTime firstDate, int dayRange)
    : firstDate_(firstDate), dayRange_(dayRange < 0 || dayRange > LongestDayRange ? LongestDayRange : dayRange),
      firstHour_(firstDate.Fields().hour), firstDay_(firstDate ? firstDate.Milliseconds() / DayLength : 0) {
  if (firstDate) firstMinute_ = static_cast<int32_t>(LocalToUTC(firstDate).Milliseconds() / MinuteLength);
  // No clock is more than a day away from UTC.
  begin_ = static_cast<int32_t>((firstDay_ - 1) * DayMinutes);
  // Two days more than the period: one before it, where begin_ lies, and one after. The longest
  // range takes 65 * 1440 = 93600 places.
  hours_.assign(static_cast<size_t>(Days() + 2) * DayMinutes, Unknown);
}

TDateTime TReportPeriod::After(int hours) const {
  return UTCToLocal(TDateTime::FromUnixTime((firstMinute_ + hours * int64_t(60)) * MinuteLength));
}

TReportPeriod::TBounds TReportPeriod::BoundsFrom(int32_t minute) const {
  const TDateTime::TFields first = UTCToLocal(TDateTime::FromUnixTime(minute * MinuteLength)).Fields();
  const auto minuteOf = [](TDateTime local) {
    return static_cast<int32_t>(LocalToUTC(local).Milliseconds() / MinuteLength);
  };
  // The start is cut to the full hour, while the end is the last minute before a local midnight;
  // both are converted separately, so a change of the clocks in between is respected.
  return {minuteOf({first.year, first.month, first.day, first.hour}),
          minuteOf(IncDay({first.year, first.month, first.day}, Days())) - 1};
}

int TReportPeriod::HourOf(int32_t minute) {
  const int64_t place = int64_t(minute) - begin_;
  // A period made without arguments has an empty table, so each minute is outside.
  if (place < 0 || place >= static_cast<int64_t>(hours_.size())) return Outside;
  int16_t &hour = hours_[static_cast<size_t>(place)];
  if (hour == Unknown) hour = static_cast<int16_t>(Find(minute));
  return hour;
}

int TReportPeriod::Find(int32_t minute) const {
  const TDateTime local = UTCToLocal(TDateTime::FromUnixTime(minute * MinuteLength));
  const int64_t day = local.Milliseconds() / DayLength - firstDay_;
  // Counts by the clock, 24 places a day: after a start at 15, 2 o'clock on the next day is 24 + 2
  // - 15 = 11. An hour that the clocks repeat falls into the same place twice.
  const int64_t hour = day * 24 + local.Fields().hour - firstHour_;
  return day < 0 || day > dayRange_ || hour < 0 ? Outside : static_cast<int>(hour);
}

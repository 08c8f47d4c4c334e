// The time that a report looks at, hour by hour on the clocks of this machine: from the first hour of the campaign to the
// end of the last day. Days are whole, so that the first one begins with the hour of the sending.
#pragma once
#include "shared/Dates.h"
#include <algorithm>
#include <cstdint>
#include <vector>

class TReportPeriod {
public:
  static constexpr int LongestDayRange = 62;

  TReportPeriod() = default;
  /// `firstDate` is local. A range that is negative or too long becomes the longest.
  explicit TReportPeriod(TDateTime firstDate, int dayRange = LongestDayRange);

  TDateTime FirstDate() const { return firstDate_; }
  int Days() const { return dayRange_ + 1; }
  int Hours() const { return Days() * 24 - firstHour_; }
  /// The longest chart ends a day earlier.
  int ChartHours() const { return Hours() - 24; }
  int FirstHour() const { return firstHour_; } // on the clock of the first day
  /// The hour of the period in which a minute since 1970 (UTC) lies; -1 for one outside.
  int HourOf(int32_t minute);
  /// How many hours had passed since the first date: days and clocks don't matter. What the period holds of the minutes before
  /// belongs to the first hour.
  int HoursPassed(int32_t minute) const { return std::max(minute - firstMinute_, 0) / 60; }
  /// By the clocks of this machine.
  TDateTime After(int hours) const;
  /// The first and the last minute since 1970 (UTC) of a period as long as this one that begins with the hour of `minute`.
  struct TBounds {
    int32_t First, Last;
  };
  TBounds BoundsFrom(int32_t minute) const;

private:
  int Find(int32_t minute) const;
  TDateTime firstDate_;
  int dayRange_ = LongestDayRange, firstHour_ = 0;
  int64_t firstDay_ = 0;       // since 1970
  int32_t firstMinute_ = 0;    // since 1970
  int32_t begin_ = 0;          // the minute of the first place below
  std::vector<int16_t> hours_; // by minute, as far as they were asked for: reading the clock's rules is slow
};

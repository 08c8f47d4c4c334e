// The counts of a report in the order in which charts and tables show them: over one of eight periods that all begin with
// the sending, by the hour or by whole days.
#pragma once
#include "reports/statistics/HitCounter.h"
#include <array>
#include <string>
#include <vector>

enum class ChartKind { Clicks, Opens };

struct TChartPeriod {
  int Hours;
  bool IsHourly() const { return Hours < WeekHours; }
  int Weeks() const { return Hours / WeekHours; }
  int Months() const { return Hours / MonthHours; } // of 31 days
  std::string Name() const;                         // of files: "24h", "1w"
  std::string Label() const;                        // for people: "24 hours", "1 month"

private:
  static constexpr int WeekHours = 7 * 24, MonthHours = 31 * 24;
};
constexpr std::array<TChartPeriod, 8> ChartPeriods{{{24}, {48}, {72}, {168}, {336}, {504}, {744}, {1488}}};

struct TReportFigures {
  TReportHits Links;
  TReportPeriod Period;
  TReportCounts Counts;

  /// Clicks don't count those on the link that unsubscribes.
  int64_t OfHour(ChartKind kind, int hour) const;
  /// The same by the time that had passed.
  int64_t OfHourPassed(ChartKind kind, int hour) const;

  /// Indexes of the links but that of the opening, the one with most clicks first, and below them those that have left the message.
  std::vector<size_t> LinksByClicks() const;

  /// By the hour, or by the days that have ended within the chart's period.
  struct TSeries {
    std::vector<std::string> Labels;
    std::vector<int64_t> Values;
  };
  TSeries Series(ChartKind kind, const TChartPeriod &period) const;

  /// A table has a row for 24 hours or for seven days. The last row is shorter when the period ends in it.
  struct TRow {
    std::string Label; // when it begins, or the first and the last day
    std::vector<int64_t> Values;
  };
  std::vector<TRow> Rows(ChartKind kind, const TChartPeriod &period) const;
  static size_t RowLength(const TChartPeriod &period) { return period.IsHourly() ? 24 : 7; }

private:
  int64_t Sum(ChartKind kind, int hour, int32_t (TReportCounts::*cell)(int, size_t) const) const;
};

/// "31 December 2024" as the language writes it.
std::string DateText(TDateTime date);
/// "31/12", "31.12." or "12/31".
std::string DayText(TDateTime date);
/// "+3h", by which the hours after the sending are known in charts and tables.
std::string HourText(int hour);

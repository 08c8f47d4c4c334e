/*
 * Turns the counts per hour and link into the series of the charts, the rows of the tables and
 * their labels. Sum adds up one hour over the links of a kind, Series strings these sums together
 * by hours or by days, and Rows cuts a series into lines. Hourly series go by the time passed
 * since the sending, daily ones by the clock, so that days end at midnight.
 */
#include "reports/statistics/ReportFigures.h"
#include "shared/Loc.h"
#include <algorithm>
#include <functional>
#include <utility>

std::string TChartPeriod::Name() const {
  return IsHourly() ? std::to_string(Hours) + "h" : std::to_string(Weeks()) + "w";
}

std::string TChartPeriod::Label() const {
  if (IsHourly()) return std::to_string(Hours) + " " + Loc("qsReportHours");
  // Months are tried before weeks, because 744 hours are also four whole weeks: they read as one
  // month here, though Name() calls them "4w".
  if (Months() > 0) return std::to_string(Months()) + " " + Loc(Months() < 2 ? "qsReportMonth" : "qsReportMonths");
  return std::to_string(Weeks()) + " " + Loc(Weeks() < 2 ? "qsReportWeek" : "qsReportWeeks");
}

std::string DateText(TDateTime date) {
  const std::string language = InterfaceLanguage();
  return FormatDateTime(language == "de"       ? "d. mmmm yyyy"
                        : language == "es"     ? "d 'de' mmmm 'de' yyyy"
                        : IsDayFirstLanguage() ? "d mmmm yyyy"
                                               : "mmmm d, yyyy",
                        date);
}

std::string DayText(TDateTime date) {
  return FormatDateTime(InterfaceLanguage() == "de" ? "dd.mm." : IsDayFirstLanguage() ? "dd/mm" : "m/dd", date);
}

std::string HourText(int hour) { return (hour == 0 ? "" : "+") + std::to_string(hour) + "h"; }

int64_t TReportFigures::OfHour(ChartKind kind, int hour) const { return Sum(kind, hour, &TReportCounts::Cell); }

int64_t TReportFigures::OfHourPassed(ChartKind kind, int hour) const {
  return Sum(kind, hour, &TReportCounts::CellPassed);
}

int64_t TReportFigures::Sum(ChartKind kind, int hour, int32_t (TReportCounts::*cell)(int, size_t) const) const {
  // Links of the kind Unsubscribe match neither choice and so are in no sum.
  const LinkKind wanted = kind == ChartKind::Clicks ? LinkKind::Link : LinkKind::Opening;
  int64_t sum = 0;
  for (size_t link = 0; link < Links.size(); ++link)
    if (Links[link].Kind == wanted) sum += (Counts.*cell)(hour, link);
  return sum;
}

std::vector<size_t> TReportFigures::LinksByClicks() const {
  std::vector<size_t> links;
  for (size_t link = 0; link < Links.size(); ++link)
    if (Links[link].Kind != LinkKind::Opening) links.push_back(link);
  // False sorts before true, so links with a note come last whatever their hits; the negative
  // count puts high ones first, and equal ones keep their order. Hits of 5, 9 and 7, where the 9
  // has a note, come out as 7, 5, 9.
  std::ranges::stable_sort(
      links, {}, [this](size_t link) { return std::pair(!Links[link].Note.empty(), -Counts.Links[link].Hits); });
  return links;
}

TReportFigures::TSeries TReportFigures::Series(ChartKind kind, const TChartPeriod &period) const {
  TSeries series;
  int64_t day = 0;
  for (int hour = 0; hour < std::min(period.Hours, Period.Hours()); ++hour) {
    if (period.IsHourly()) {
      series.Labels.push_back(HourText(hour));
      series.Values.push_back(OfHourPassed(kind, hour));
      continue;
    }
    day += OfHour(kind, hour);
    // A day is complete with its hour 23. After a start at 15 the first one ends at hour 8 and has
    // nine hours; 168 hours then give seven days, and the hours left over at the end are dropped.
    if ((Period.FirstHour() + hour) % 24 != 23) continue;
    // The number of values so far is the number of the day, so the label has to come before the
    // value is added.
    series.Labels.push_back(DayText(IncDay(Period.FirstDate(), static_cast<int64_t>(series.Values.size()))));
    series.Values.push_back(std::exchange(day, 0));
  }
  return series;
}

std::vector<TReportFigures::TRow> TReportFigures::Rows(ChartKind kind, const TChartPeriod &period) const {
  std::vector<TRow> rows;
  const std::vector<int64_t> values = Series(kind, period).Values;
  const size_t length = RowLength(period);
  for (size_t i = 0; i < values.size(); ++i) {
    // The first value opens a row too, so rows.back() exists below. 31 days give five rows, the
    // last with three values but still labelled with a span of seven days.
    if (i % length == 0) {
      const TDateTime first =
          period.IsHourly() ? Period.After(static_cast<int>(i)) : IncDay(Period.FirstDate(), static_cast<int64_t>(i));
      rows.push_back({period.IsHourly() ? DayText(first) + " " + Loc("qsReportDateAtTime") + " " + InterfaceTime(first)
                                        : DayText(first) + " - " + DayText(IncDay(first, 6)),
                      {}});
    }
    rows.back().Values.push_back(values[i]);
  }
  return rows;
}

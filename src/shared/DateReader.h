// Dates that people write in cells. Every list, contact, database and filter reads them here.
#pragma once
#include "shared/Dates.h"

/// What people write in cells: "13.03.2011", "3/13/2011 2:10 PM", "2011-03-13", "13-mars-11". A year, a point or the name
/// of a month show the order. Of dates such as "03/04/2011" the others of the column show it, so that all are learnt
/// before the first is read; where none does, it is that of the language. Where they contradict each other, such a date is
/// none.
class TDateReader {
public:
  enum class Order { Language, DayFirst, MonthFirst, Mixed };
  enum class Years {
    Near, // "85" is at most 80 years ago and 19 to come
    Past  // of birth: within the last hundred years
  };
  explicit TDateReader(Years years = Years::Near, Order order = Order::Language);
  /// False for what can't be a date.
  bool Learn(std::string_view text);
  /// No date when it isn't one.
  TDateTime Read(std::string_view text) const;

  Order GetOrder() const;
  /// One of those that were learnt doesn't show its order.
  bool NeedsOrder() const { return needsOrder_; }
  bool operator==(const TDateReader &) const = default;

private:
  Years years_;
  bool dayFirst_, monthFirst_, needsOrder_ = false;
};

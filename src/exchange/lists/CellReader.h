// What the cells of a column are for a spreadsheet, which adds up numbers and sorts dates, and spoils a postal code that it
// takes for a number. All values of a column are learnt before the first is read.
#pragma once
#include "data/FieldDef.h"
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

class TCellReader {
public:
  enum class Kind { Text, Number, Date, DateTime };

  explicit TCellReader(const TFieldDef &column);
  void Learn(std::string_view value);
  Kind GetKind() const;
  /// None for a value that stays text.
  std::optional<double> Number(std::string_view value) const;
  /// No date for such a value.
  TDateTime Date(std::string_view value) const;
  /// How numbers and dates are shown, in the signs of spreadsheets: as most stand in the list. Empty for a plain number, and for a
  /// date as the spreadsheet's language writes it.
  std::string Format() const;

private:
  /// The point and what a format has behind it.
  std::string Parts() const;
  std::string FormatOfDates() const;
  static constexpr int Various = -1;
  TNumberReader numbers_;
  TDateReader dates_;
  bool areNumbers_ = true, areDates_ = true, haveTime_ = false, isEmpty_ = true;
  bool haveThousands_ = false;                        // "1.234,50"
  std::map<std::string, int, std::less<>> notations_; // of dates, and how many are written so
  int parts_ = 0;                                     // that each value is written with
  char sign_ = 0;                                     // before them
  std::string before_, behind_;                       // "€"
  std::string gap_;                                   // between the number and what is behind it
};

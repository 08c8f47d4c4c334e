// What the cells of a column are for a spreadsheet, which adds up numbers and sorts dates, and spoils a postal code that it
// takes for a number. All values of a column are learnt before the first is read.
#pragma once
#include "data/ContentKind.h"
#include "shared/DateReader.h"
#include "shared/NumberReader.h"
#include <optional>
#include <string>
#include <string_view>

class TCellReader {
public:
  enum class Kind { Text, Number, Date, DateTime };

  TCellReader(ContentKind content, std::string_view caption);
  void Learn(std::string_view value);
  Kind GetKind() const;
  /// None for a value that stays text.
  std::optional<double> Number(std::string_view value) const;
  /// No date for such a value.
  TDateTime Date(std::string_view value) const;
  /// How numbers are shown, in the signs of spreadsheets; empty for a plain one.
  std::string Format() const;

private:
  TNumberReader numbers_;
  TDateReader dates_;
  bool areNumbers_ = true, areDates_ = true, haveTime_ = false, haveParts_ = false, isEmpty_ = true;
  std::string before_, behind_; // "€"
};

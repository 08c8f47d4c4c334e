// Numbers and amounts that people write in cells. Every list, database and sort reads them here.
#pragma once
#include <optional>
#include <string>
#include <string_view>

/// What people write in cells: "1.234,56 €", "(1,234.56)", "1 234", "15%". Of "1.234" the other numbers of the column show
/// whether the point stands before thousands or before parts, so that all are learnt before the first is read; where none
/// does, the language decides. Where they contradict each other, such a number is none.
class TNumberReader {
public:
  /// False for what is no number.
  bool Learn(std::string_view text);
  /// "-1234.5", the digits as they are written: no separators, no zeros that mean nothing; "0.15" for "15%". Nothing for
  /// what is no number.
  std::optional<std::string> Read(std::string_view text) const;
  /// The language decides about one of those that were learnt.
  bool IsOpen() const { return BeforeParts() == Sign::Unknown && (openPoints_ || openCommas_); }
  bool operator==(const TNumberReader &) const = default;

private:
  enum class Sign { Unknown, Point, Comma, Both };
  Sign BeforeParts() const;
  bool point_ = false, comma_ = false;              // stand before parts in one of the numbers
  int openPoints_ = 0, openCommas_ = 0, small_ = 0; // "1.234", "1,234", "234"
};

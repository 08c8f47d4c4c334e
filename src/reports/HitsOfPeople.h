// The delivered hits, put together by person. Those of each one keep the order in which they came.
#pragma once
#include "reports/RecipientMarks.h"
#include <span>
#include <string_view>
#include <vector>

class THitsOfPeople {
public:
  /// Lines that are no hits are left out. The text must stay.
  THitsOfPeople(std::string_view delivered, const TRecipientMarks &people);
  std::span<const std::string_view> Of(size_t person) const {
    return std::span(lines_).subspan(starts_[person], starts_[person + 1] - starts_[person]);
  }
  /// Hits of people who aren't in the list (any more).
  std::span<const std::string_view> OfStrangers() const { return strangers_; }

private:
  std::vector<size_t> starts_; // of each person among the lines, and the end
  std::vector<std::string_view> lines_, strangers_;
};

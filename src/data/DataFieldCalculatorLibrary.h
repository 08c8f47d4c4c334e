// The calculators that an export asks, in the order in which they were registered.
#pragma once
#include "data/DataFieldCalculator.h"
#include <memory>

class TDataFieldCalculatorLibrary {
public:
  template <class TCalculator, class... TArguments> TCalculator &RegisterCalculator(TArguments &&...arguments) {
    auto made = std::make_unique<TCalculator>(std::forward<TArguments>(arguments)...);
    TCalculator &calculator = *made;
    calculators_.push_back(std::move(made));
    return calculator;
  }
  int GetCount() const { return static_cast<int>(calculators_.size()); }
  TDataFieldCalculator &GetCalculator(int index) const { return *calculators_.at(static_cast<size_t>(index)); }

private:
  std::vector<std::unique_ptr<TDataFieldCalculator>> calculators_;
};

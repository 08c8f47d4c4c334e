// The calculators that an export asks, in the order in which they were registered: the first that takes a column fills it.
#pragma once
#include "data/DataFieldCalculator.h"
#include <memory>

class TDataFieldCalculatorLibrary {
public:
  void RegisterCalculator(std::unique_ptr<TDataFieldCalculator> calculator) {
    calculators_.push_back(std::move(calculator));
  }
  /// Those that have something to say about the table stay.
  void Initialize(const TDataList &table) {
    std::erase_if(calculators_, [&](const auto &calculator) { return !calculator->Initialize(table); });
  }
  void SetCurrentRow(const TRow &row) const {
    for (const auto &calculator : calculators_) calculator->SetCurrentRow(row);
  }
  /// Null for a column whose cells are for people as they are.
  TDataFieldCalculator *Of(int column) const {
    for (const auto &calculator : calculators_)
      if (calculator->Has(column)) return calculator.get();
    return nullptr;
  }

private:
  std::vector<std::unique_ptr<TDataFieldCalculator>> calculators_;
};

// What an exported list says in the place of cells that only the program understands: ids, stamps, flags. A calculator
// takes columns of a table, and gives a text for each of them and the current row.
#pragma once
#include "data/DataList.h"
#include <string>
#include <vector>

class TDataFieldCalculator {
public:
  virtual ~TDataFieldCalculator() = default;
  /// Declares the columns of this table that it takes; false when there are none.
  virtual bool Initialize(const TDataList &table) = 0;
  /// Of a declared column in the current row. `text` is empty.
  virtual void CalculateField(int column, std::string &text) = 0;
  virtual void SetCurrentRow(const TRow &row) { row_ = row; }

  bool Has(int column) const {
    return column >= 0 && column < std::ssize(columns_) && columns_[static_cast<size_t>(column)];
  }

protected:
  void Declare(int column) {
    if (column >= std::ssize(columns_)) columns_.resize(static_cast<size_t>(column) + 1);
    columns_[static_cast<size_t>(column)] = true;
  }
  const TRow &CurrentRow() const { return row_; }

private:
  std::vector<bool> columns_;
  TRow row_;
};

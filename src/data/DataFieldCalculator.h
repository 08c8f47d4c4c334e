// Fields that are no columns but are worked out from a row: an export offers them beside the columns.
// A calculator declares its fields when it is given a table, and answers for the current row.
#pragma once
#include "data/CustomDataList.h"
#include <chrono>
#include <variant>

using TFieldTime = std::chrono::system_clock::time_point;
using TFieldValue = std::variant<std::monostate, std::string, int64_t, bool, TFieldTime>;

/// What a value is asked for.
enum class FieldRequest { Integer = 0, BooleanOrTime = 1, String = 4 };

class TDataFieldCalculator {
public:
  virtual ~TDataFieldCalculator() = default;
  /// False when the field isn't this calculator's, or has no value of that kind.
  virtual bool CalculateField(int index, FieldRequest request, TFieldValue &value) = 0;
  /// Declares the fields that this table gives; false when there are none.
  virtual bool Initialize(TCustomDataList &table) = 0;
  /// The current row has changed.
  virtual void PrepareFields() {}
  virtual std::string GroupName() const = 0;

  /// The index of the name, which is added when it is new. Letter case doesn't count.
  int Declare(std::string_view name, FieldType type);
  int GetfieldCount() const { return static_cast<int>(fields_.size()); }
  const std::string &GetFieldName(int index) const { return fields_.at(static_cast<size_t>(index)).name; }
  FieldType getFieldType(int index) const { return fields_.at(static_cast<size_t>(index)).type; }

  void SetCurrentRow(const TRow &row);
  std::string GetStringField(int index);
  int64_t GetIntegerField(int index);
  bool GetBooleanField(int index);
  TFieldTime GetDateTimeField(int index);

protected:
  const TRow &CurrentRow() const { return row_; }

private:
  template <class TValue> TValue Ask(int index, FieldRequest request);
  struct TField {
    std::string name;
    FieldType type;
  };
  std::vector<TField> fields_;
  TRow row_;
};

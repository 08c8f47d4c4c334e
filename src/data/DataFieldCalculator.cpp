/*
 * Keeps a list of named, typed fields and answers typed questions about them for the current row.
 * The getters go through Ask, which has CalculateField fill a variant and takes out the type that
 * the getter wants.
 */
#include "data/DataFieldCalculator.h"
#include "data/Folding.h"
#include <algorithm>

int TDataFieldCalculator::Declare(std::string_view name, FieldType type) {
  // A name declared before keeps its index and its first type; the new type is then ignored.
  const auto found =
      std::find_if(fields_.begin(), fields_.end(), [&](const TField &field) { return SameCaption(field.name, name); });
  if (found != fields_.end()) return static_cast<int>(found - fields_.begin());
  fields_.push_back({std::string(name), type});
  return GetfieldCount() - 1;
}

void TDataFieldCalculator::SetCurrentRow(const TRow &row) {
  // The row is stored before PrepareFields runs, so that what is prepared can rest on the new one.
  row_ = row;
  PrepareFields();
}

template <class TValue> TValue TDataFieldCalculator::Ask(int index, FieldRequest request) {
  TFieldValue value;
  if (!CalculateField(index, request, value)) return TValue();
  // An answer of another type counts as none: an int64_t given to GetStringField yields an empty
  // text.
  const TValue *answer = std::get_if<TValue>(&value);
  return answer ? *answer : TValue();
}

std::string TDataFieldCalculator::GetStringField(int index) { return Ask<std::string>(index, FieldRequest::String); }
int64_t TDataFieldCalculator::GetIntegerField(int index) { return Ask<int64_t>(index, FieldRequest::Integer); }
bool TDataFieldCalculator::GetBooleanField(int index) { return Ask<bool>(index, FieldRequest::BooleanOrTime); }
TFieldTime TDataFieldCalculator::GetDateTimeField(int index) {
  return Ask<TFieldTime>(index, FieldRequest::BooleanOrTime);
}

// How values are compared: in a search, and to group rows under keys.
#pragma once
#include <cstdint>

enum class KeyKind : uint8_t {
  None = 0,
  Plain = 1,  // letter case and accents don't count
  Domain = 2, // what follows the first "@", plain
  Begin = 4,  // `Length` characters from `Offset`
  End = 5,    // the last `Length` characters
  Mark = 6,   // the row's mark instead of a value
  Number = 13,
  Contains = 14,
};

struct KeySpec {
  KeyKind Kind = KeyKind::Plain;
  uint16_t Length = 0;
  uint16_t Offset = 0;
  bool operator==(const KeySpec &) const = default;
};

/// What a column is sorted by. Empty values come first, and rows that compare equal keep their order.
enum class CompareType : uint8_t {
  ByType = 0, // the column's type: texts plain, numbers as numbers, dates as dates
  Plain = 1,
  Length = 6,
  RightToLeft = 7,
};

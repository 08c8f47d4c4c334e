// One row of a table: a light handle, copied freely. It stays valid when rows are edited, sorted, added or
// removed around it. The handle of a row that was removed is false, reads empty fields and writes nothing;
// so do all handles after the table was cleared or loaded anew, unless a new row took the number.
//
// A text handed out by a row (GetField) points into the table and lives until the table's next change. It may
// still be given to SetField.
#pragma once
#include "data/KeySpec.h"
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TCustomDataList;

/// Given to each row when it is made, never changed, never given again before the table is cleared.
using TRowId = uint32_t;

enum class RowFlag : uint8_t {
  Shown = 0, // passes the filters; set in a new row
  Marked = 1,
  ToDelete = 2,      // also serves as a passing selection
  ShownMarked = 3,   // both of the first two; can't be set
  ShownInSecond = 4, // the first two for the second view of a table (see RowView.h)
  Stale = 5,
  MarkedInSecond = 6,
};
constexpr unsigned FlagMask(RowFlag flag) { return 1u << static_cast<unsigned>(flag); }

class TRow {
public:
  TRow() = default;
  TRow(const TCustomDataList &table, TRowId id) : table_(const_cast<TCustomDataList *>(&table)), id_(id) {}
  explicit operator bool() const;
  TRowId Id() const { return id_; }
  TCustomDataList &Table() const { return *table_; }
  bool operator==(const TRow &) const = default;

  std::string_view GetField(int field) const;
  /// The value's line breaks and tabs become blanks. A field outside the table's columns changes nothing.
  void SetField(int field, std::string_view value) const;
  /// 0 when the field holds no whole number.
  int64_t GetInteger(int field) const;
  bool IsEmptyField(int field) const { return GetField(field).empty(); }
  /// No field has a value.
  bool IsEmpty() const;
  int GetfieldCount() const;
  /// All fields at once, for passes that need several.
  void GetFields(std::vector<std::string_view> &fields) const;
  /// As SetField does for each.
  void SetFields(std::span<const std::string_view> fields) const;

  /// The fields joined by the table's separator; SetLine splits at it.
  std::string Getline() const;
  void SetLine(std::string_view line) const;
  /// The fields joined by tabs, whatever the table's separator: the stored line itself.
  std::string_view TabLine() const;

  bool GetFlag(RowFlag flag) const;
  void SetFlag(RowFlag flag, bool value) const;

  /// 0 when the fields of both rows are equal, else the sign of their order.
  int Compare(const TRow &other, int field, CompareType type) const;
  /// The key under which the row is grouped.
  std::string GetCalcField(int field, const KeySpec &spec) const;
  /// Plain, Begin, End: 0 when equal, else the difference of the first unequal characters or of the lengths,
  /// negated by `reverse`. Contains: where the value stands, from 1; 0 when it doesn't.
  int CompareToValue(int field, const KeySpec &spec, bool reverse, std::string_view value) const;
  /// The pattern is found in the field. Throws on a faulty pattern.
  bool RegExpr(int field, std::string_view pattern) const;

private:
  TCustomDataList *table_ = nullptr;
  TRowId id_ = 0;
};

// Sort keys are bytes: a row comes before another when its key does in plain byte order. The key of a sort by
// several columns is the keys of the columns one after the other, and a descending column has its bits inverted.
#pragma once
#include "data/FieldDef.h"
#include "data/RowList.h"
#include "shared/DateReader.h"
#include "shared/NumberReader.h"
#include <functional>

/// What a column's values are when they are sorted by type.
struct TSortType {
  FieldType Type = FieldType::Str;
  TNumberReader Numbers = {};
  TDateReader Dates = TDateReader();
};
/// What the column says of itself.
TSortType OwnSortType(const TCustomDataList &table, int field);
/// The column's own type. A column of texts whose values are all numbers, or all dates, counts as such.
TSortType SortTypeOf(const TRowList &rows, int field);

void AppendSortKey(std::string &out, const TRow &row, const TSortKey &key, const TSortType &type);

void AppendOrdinalKey(std::string &out, uint64_t number);
/// A number's key: numbers in their order, after the empty text and before what is no number.
void AppendNumberKey(std::string &out, std::string_view text, const TNumberReader &numbers = {});

/// The numbers from 0 to count - 1 in the order of their keys, equal keys in their own order. Large sorts use
/// several threads: `appendKey` is called from all of them.
std::vector<uint32_t> SortedByKeys(size_t count,
                                   const std::function<void(std::string &out, uint32_t index)> &appendKey);

/// The part of a value by which a comparison groups and compares rows.
std::string_view KeyText(std::string_view value, const KeySpec &spec);
/// What a binary search compares: the key of a number, else the folded text that the comparison looks at.
void AppendSearchKey(std::string &out, std::string_view value, const KeySpec &spec);

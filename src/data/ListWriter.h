// Writes a table as the bytes of its file (see DataList.h), a piece at a time.
#pragma once
#include "data/ListFormat.h"
#include <functional>

class TListWriter {
public:
  using TSink = std::function<void(std::string_view bytes)>;
  TListWriter(TSink sink, int codePage, bool allowLoss)
      : sink_(std::move(sink)), codePage_(codePage), allowLoss_(allowLoss) {}

  /// Throws when the charset lacks a character, unless the loss is allowed.
  void Write(const TCustomDataList &table, const TRowList &rows, unsigned flags);

private:
  void AddRow(const TRow &row, char separator, int columns);
  void Flush(int lastRow);
  std::string Encoded(int lastRow) const;

  TSink sink_;
  int codePage_;
  bool allowLoss_;
  std::string text_; // what isn't encoded yet
};

// Turns the bytes of a list's file into stored lines, in place: one row a line, fields between tabs.
#pragma once
#include "data/ListFormat.h"
#include <algorithm>

class TListParser {
public:
  TListParser() = default;
  explicit TListParser(const TListFormat &format, size_t fewestColumns = 0)
      : columns_(std::max(format.Columns.size(), fewestColumns)), separator_(format.Separator),
        quotes_(format.Quoted == Quotes::WhereNeeded && format.Separator != '\t' ? Quotes::None : format.Quoted),
        endsWithSeparator_(format.EndsWithSeparator) {}

  /// Returns the length of the lines, which then stand at the start of the bytes. `taken` tells how many bytes
  /// they came from: what follows is the beginning of a row that isn't complete yet, unless this is the end.
  size_t Parse(char *bytes, size_t length, bool isEnd, size_t &taken);

private:
  struct TField {
    const char *begin, *end;
    bool quoted;
  };
  enum class TStop { Separator, Line, Incomplete };
  bool HasQuotedFields(std::string_view text) const;
  bool ClosesAroundTabs(const char *begin, const char *quote, const char *end) const;
  TStop ReadField(const char *&at, const char *end, bool isEnd, TField &field);
  bool NeedsQuotes(const char *begin, const char *quote, const char *end) const;
  TStop ReadPlainField(const char *&at, const char *end, bool isEnd, TField &field) const;
  char *WriteRow(char *out) const;

  std::vector<TField> fields_;
  /// Fields that begin before it and are open have no end, but for a quote right behind the one that opens them.
  const char *unclosed_ = nullptr;
  size_t columns_ = 0;  // 0: not known
  size_t firstRow_ = 0; // so many columns has the first line, 0 before it
  char separator_ = '\t';
  Quotes quotes_ = Quotes::None;
  bool endsWithSeparator_ = false;
};

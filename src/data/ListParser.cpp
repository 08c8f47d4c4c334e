#include "data/ListParser.h"
#include <algorithm>
#include <cstring>

namespace {
// A quote that isn't closed within so much text was no opening one.
constexpr std::ptrdiff_t LongestQuotedField = 1 << 16;

const char *FindChar(const char *begin, const char *end, char c) {
  return static_cast<const char *>(std::memchr(begin, c, static_cast<size_t>(end - begin)));
}
} // namespace

size_t TListParser::Parse(char *bytes, size_t length, bool isEnd, size_t &taken) {
  char *const end = bytes + length;
  if (!firstRow_) firstRow_ = 1 + static_cast<size_t>(std::count(bytes, std::find(bytes, end, '\n'), '\t'));
  if (!HasQuotedFields({bytes, length})) {
    const void *last = isEnd ? nullptr : memrchr(bytes, '\n', length);
    taken = isEnd ? length : last ? static_cast<size_t>(static_cast<const char *>(last) - bytes) + 1 : 0;
    if (separator_ != '\t')
      for (char *c = bytes; c < bytes + taken; ++c) *c = *c == separator_ ? '\t' : *c == '\t' ? ' ' : *c;
    return taken;
  }
  char *out = bytes;
  const char *at = unclosed_ = bytes;
  while (at < end) {
    const char *const row = at;
    fields_.clear();
    TStop stop;
    do {
      TField field;
      stop = ReadField(at, end, isEnd, field);
      fields_.push_back(field);
    } while (stop == TStop::Separator);
    if (stop == TStop::Incomplete) {
      at = row;
      break;
    }
    const bool hasLineEnd = at[-1] == '\n';
    out = WriteRow(out);
    if (hasLineEnd) *out++ = '\n';
  }
  taken = static_cast<size_t>(at - bytes);
  return static_cast<size_t>(out - bytes);
}

bool TListParser::HasQuotedFields(std::string_view text) const {
  if (quotes_ != Quotes::WhereNeeded) return quotes_ == Quotes::Any;
  for (size_t at = 0; (at = text.find('"', at)) != std::string_view::npos; ++at)
    if (at == 0 || text[at - 1] == '\t' || text[at - 1] == '\n') return true;
  return false;
}

/// Between tabs a quote may be a mere sign, or stand around a value with a tab in it: then the row would be too long without.
bool TListParser::ClosesAroundTabs(const char *begin, const char *quote, const char *end) const {
  const char *const lineEnd = std::find(begin, std::min(end, begin + LongestQuotedField), '\n');
  return quote < lineEnd && (quote + 1 == end || quote[1] == '\t' || quote[1] == '\r' || quote[1] == '\n') &&
         fields_.size() + 1 + static_cast<size_t>(std::count(begin, lineEnd, '\t')) > firstRow_;
}

/// Of a field from its first to its last quote: a spreadsheet put them there. The program's own rows have all their
/// columns on one line, so that two of their values never look like one with a line break.
bool TListParser::NeedsQuotes(const char *begin, const char *quote, const char *end) const {
  if (quotes_ == Quotes::Any) return true;
  const std::string_view text(begin, static_cast<size_t>(quote - begin));
  if (text.find('\t') != std::string_view::npos) return true; // see ClosesAroundTabs
  const size_t lineEnd = text.rfind('\n');
  if (lineEnd == std::string_view::npos) return text.find_first_of("\",;") != std::string_view::npos;
  const char *const rest = begin + lineEnd + 1;
  const auto restFields = 1 + std::count(rest, std::find(rest, end, '\n'), '\t');
  return !columns_ || fields_.size() + 1 < columns_ || static_cast<size_t>(restFields) < columns_;
}

/// Inside quotes another program doubles each quote. One that is neither doubled nor followed by the field's end
/// belongs to the text; after a line break it tells that the field wasn't quoted at all.
TListParser::TStop TListParser::ReadField(const char *&at, const char *end, bool isEnd, TField &field) {
  const char *open = at;
  while (quotes_ == Quotes::Any && open < end && *open == ' ') ++open;
  if (open == end || *open != '"') return ReadPlainField(at, end, isEnd, field);
  const char *const begin = open + 1;
  const char *looked = begin; // no line ends before it
  bool isFirst = true;        // nothing but quotes since the beginning
  for (const char *from = begin;;) {
    const char *quote = FindChar(from, end, '"');
    isFirst &= quote == from;
    if (!isFirst && begin < unclosed_) // a field before this one has looked there
      return !isEnd && unclosed_ == end && end - begin < LongestQuotedField ? TStop::Incomplete
                                                                            : ReadPlainField(at, end, isEnd, field);
    if (!quote || quote + 1 == end || (quote[1] == '\r' && quote + 2 == end)) {
      if (!isEnd && end - begin < LongestQuotedField) return TStop::Incomplete;
      if (!quote) {
        unclosed_ = end;
        return ReadPlainField(at, end, isEnd, field);
      }
    }
    if (quotes_ == Quotes::WhereNeeded && FindChar(from, quote, '\t') && !ClosesAroundTabs(begin, quote, end))
      return ReadPlainField(at, end, isEnd, field);
    const char *next = quote + 1;
    if (next < end && *next == '"') {
      from = next + 1;
      continue;
    }
    while (quotes_ == Quotes::Any && next < end && *next == ' ') ++next;
    if (next < end && *next == '\r') ++next;
    if (next == end || *next == separator_ || *next == '\n') {
      if (!NeedsQuotes(begin, quote, end)) return ReadPlainField(at, end, isEnd, field);
      field = {begin, quote, true};
      const bool isSeparator = next < end && *next == separator_;
      at = next < end ? next + 1 : next;
      return isSeparator ? TStop::Separator : TStop::Line;
    }
    if (const char *line = FindChar(looked, quote, '\n')) {
      unclosed_ = line;
      return ReadPlainField(at, end, isEnd, field);
    }
    looked = quote;
    from = quote + 1;
  }
}

TListParser::TStop TListParser::ReadPlainField(const char *&at, const char *end, bool isEnd, TField &field) const {
  const char *stop = std::find_if(at, end, [this](char c) { return c == separator_ || c == '\n'; });
  if (stop == end && !isEnd) return TStop::Incomplete;
  field = {at, stop, false};
  const bool isSeparator = stop < end && *stop == separator_;
  if (!isSeparator && stop > at && stop[-1] == '\r') --field.end;
  if (quotes_ == Quotes::Any) { // people write blanks after commas
    while (field.begin < field.end && *field.begin == ' ') ++field.begin;
    while (field.begin < field.end && field.end[-1] == ' ') --field.end;
  }
  at = stop < end ? stop + 1 : stop;
  return isSeparator ? TStop::Separator : TStop::Line;
}

char *TListParser::WriteRow(char *out) const {
  size_t count = fields_.size();
  if (endsWithSeparator_ && count > 1 && fields_.back().begin == fields_.back().end) --count;
  for (size_t i = 0; i < count; ++i) {
    if (i) *out++ = '\t';
    for (const char *c = fields_[i].begin; c < fields_[i].end; ++c) {
      if (fields_[i].quoted && *c == '"' && c + 1 < fields_[i].end && c[1] == '"') ++c;
      if (*c == '\r' && c + 1 < fields_[i].end && c[1] == '\n') ++c;
      *out++ = *c == '\t' || *c == '\r' || *c == '\n' ? ' ' : *c;
    }
  }
  return out;
}

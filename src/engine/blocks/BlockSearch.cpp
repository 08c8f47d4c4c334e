/*
 * Finds, cuts and counts parts of a text without changing or copying its bytes. A search first
 * yields a position; CutAt, CutOrTakeAll or TakeAfter then turns it into views of the same text.
 * The cutting functions move the source forward past what they handed out, so repeated calls walk
 * through a text piece by piece. Searches for a byte compare exactly, while BlockPos and the
 * functions built on it ignore case and accents.
 */
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <bit>
#include <bitset>
#include <cstring>

namespace {

/// The first start in the block where `matches` accepts the text from there on; each start leaves room for `length` bytes.
template <class TMatch> int32_t FirstStart(TBlock block, int32_t length, TMatch matches) {
  // Starts are tried once each, from left to right, up to the first hit. Callbacks that keep track
  // of quotes depend on this order. A block shorter than `length` has no start at all.
  if (IsNotEmptyBlock(block) && length > 0)
    for (int32_t start = 0; start <= block.Len - length; ++start)
      if (matches(block.Ptr + start)) return start;
  return -1;
}

/// The first byte that `wanted` accepts.
template <class TWanted> int32_t FirstByte(TBlock block, TWanted wanted) {
  return FirstStart(block, 1, [&](const char *p) { return wanted(*p); });
}

/// Moves the source behind its first `position` bytes and a delimiter; without a position everything is "before".
bool CutAt(TBlock &source, TBlock &before, int32_t position, int32_t delimiterLength) {
  // `before` takes the whole source first and is shortened later, so the two must be different
  // objects. "ab;cd" cut at 2 with a delimiter of 1 gives "ab" and leaves "cd".
  before = source;
  if (position < 0) {
    source = TBlock();
    return false;
  }
  before.Len = position;
  OffsetBlock(source, position + delimiterLength);
  return true;
}

/// The same, but a source that is used up keeps its place in the text.
bool CutOrTakeAll(TBlock &source, TBlock &before, int32_t position, int32_t delimiterLength) {
  // A missing delimiter is turned into a cut at the very end with nothing to skip. CutAt then
  // reports success, so the result has to come from `position`.
  CutAt(source, before, position >= 0 ? position : std::max(source.Len, 0), position >= 0 ? delimiterLength : 0);
  return position >= 0;
}

void TrimBoth(TBlock &a, TBlock &b) {
  BlockTrim(a);
  BlockTrim(b);
}

// The source comes by value, so `after` may be the caller's own source block.
void TakeAfter(TBlock source, int32_t position, int32_t delimiterLength, bool trim, TBlock &after) {
  after = TBlock();
  if (position < 0) return;
  after = source;
  OffsetBlock(after, position + delimiterLength);
  if (trim) BlockTrim(after);
}

// Skips leading delimiters, takes the word and steps over one delimiter behind it. Returns that
// delimiter, or the last byte of the word when the text ends there, or 0 when there was no word.
// With ";" as delimiter, ";ab;c" gives "ab" and ";", then "c" and "c".
template <class TDelimiter> char CutWord(TBlock &source, TBlock &word, TDelimiter isDelimiter) {
  word = TBlock();
  const int32_t start = FirstByte(source, [&](char c) { return !isDelimiter(c); });
  OffsetBlock(source, start >= 0 ? start : std::max(source.Len, 0));
  if (start < 0) return 0;
  const int32_t end = FirstByte(source, isDelimiter);
  // Read before the cut, which moves the source away from this position.
  const char last = source.Ptr[end >= 0 ? end : source.Len - 1];
  CutOrTakeAll(source, word, end, 1);
  return last;
}

using TSixteenBytes = int8_t __attribute__((vector_size(16)));

/// Tells for sixteen bytes at once which may fold like the given one. Every accented letter may.
class TFoldedProbe {
public:
  explicit TFoldedProbe(char c) {
    const char folded = static_cast<char>(LowerNoAccentTable[c]);
    const bool letter = CharClassTable.Has(folded, cbLower);
    // Upper and lower case of an ASCII letter differ only in bit 0x20, and 0xDF clears it: "a"
    // (0x61) and "A" (0x41) both become 0x41. Other bytes are compared whole.
    mask_ = static_cast<int8_t>(letter ? 0xDF : 0xFF);
    value_ = static_cast<int8_t>((c == '|' ? c : folded) & mask_);
  }
  TSixteenBytes Test(const char *text) const {
    TSixteenBytes bytes;
    // memcpy allows an unaligned address. Sixteen bytes must be readable from `text` on.
    std::memcpy(&bytes, text, sizeof bytes);
    // Bytes from 0x80 up are negative here and pass unchecked, so a hit is only a candidate that
    // the caller must confirm.
    return ((bytes & mask_) == value_) | (bytes < 0);
  }

private:
  int8_t mask_, value_;
};

} // namespace

int32_t BlockChrPos(TBlock block, char c) {
  const size_t found = block.View().find(c);
  return found == std::string_view::npos ? -1 : static_cast<int32_t>(found);
}

int32_t BlockLastCharPos(TBlock block, char c) {
  const size_t found = block.View().rfind(c);
  return found == std::string_view::npos ? -1 : static_cast<int32_t>(found);
}

// Filters by the first and last byte of `sub`, sixteen starts at a time, and compares in full only
// where both may fit. An empty `sub` is never found.
int32_t BlockPos(TBlock block, TBlock sub) {
  if (!IsNotEmptyBlock(sub)) return -1;
  const int32_t starts = block.Len - sub.Len + 1, tail = sub.Len - 1;
  const auto isAt = [&](int32_t start) {
    const char *p = block.Ptr + start;
    return SameFolded(*p, *sub.Ptr) && SameFolded(p[tail], sub.Ptr[tail]) && BlockBegin(TBlock(p, sub.Len), sub);
  };
  int32_t start = 0;
  if (block.Ptr && starts >= 16) {
    const TFoldedProbe first(*sub.Ptr), last(sub.Ptr[tail]);
    // The bound also covers the second load, which lies `tail` bytes further on. With 20 bytes and
    // a `sub` of 5 there are 16 starts and `tail` is 4, so that load reads bytes 4 to 19, the last
    // ones of the block.
    for (; start + 16 <= starts; start += 16) {
      const TSixteenBytes possible = first.Test(block.Ptr + start) & last.Test(block.Ptr + start + tail);
      // Seen as two words, all sixteen results can be dismissed with a single test.
      const auto words = std::bit_cast<std::array<uint64_t, 2>>(possible);
      if ((words[0] | words[1]) == 0) continue;
      // Candidates are confirmed in ascending order, so the first match in the text wins.
      for (int32_t i = 0; i < 16; ++i)
        if (possible[i] && isAt(start + i)) return start + i;
    }
  }
  // Takes the starts that fill no group of sixteen: of 40 starts, 32 to 39. A short block is
  // searched here alone.
  for (; block.Ptr && start < starts; ++start)
    if (isAt(start)) return start;
  return -1;
}

int32_t BlockStrPos(TBlock block, std::string_view text) { return BlockPos(block, text); }

int32_t BlockPosBufWild(TBlock block, const char *buffer, int32_t count) {
  // Only the text byte is folded. The wanted text must be in lower case without accents, since an
  // "A" in it would match nothing but "A".
  const auto sameByte = [](char wanted, char c) {
    return wanted == '~' || wanted == c || static_cast<uint8_t>(wanted) == LowerNoAccentTable[c];
  };
  return buffer
             ? FirstStart(block, count, [&](const char *p) { return std::equal(buffer, buffer + count, p, sameByte); })
             : -1;
}

int32_t BlockStrPosWild(TBlock block, std::string_view text) {
  return BlockPosBufWild(block, text.data(), TBlock(text).Len);
}

int32_t BlockCasePos(TBlock block, TBlock sub) {
  // Unlike BlockPos, which gives -1 for an empty needle.
  if (IsEmptyBlock(sub)) return 0;
  // Two zero bytes end the comparison: what follows them in the needle is not looked at.
  return FirstStart(block, sub.Len, [&](const char *p) {
    return *p == *sub.Ptr && std::strncmp(p, sub.Ptr, static_cast<size_t>(sub.Len)) == 0;
  });
}

int32_t BlockCaseStrPos(TBlock block, std::string_view text) { return BlockCasePos(block, text); }

bool BlockContain(TBlock block, TBlock sub) { return BlockContainBuf(block, sub.Ptr, sub.Len); }

bool BlockContainBuf(TBlock block, const char *buffer, int32_t count) {
  // An empty buffer counts as contained as long as neither pointer is null. It needs its own test
  // because BlockPos never finds an empty text.
  return buffer && block.Ptr && (count == 0 || BlockPos(block, TBlock(buffer, count)) >= 0);
}

bool BlockContainStr(TBlock block, std::string_view text) { return BlockStrPos(block, text) >= 0; }

int32_t BlockCharCount(TBlock block, char c) {
  const std::string_view text = block.View();
  return static_cast<int32_t>(std::count(text.begin(), text.end(), c));
}

int32_t BlockStrCount(TBlock block, std::string_view text) {
  int32_t count = 0;
  // Each hit is cut off together with the text before it, so hits do not overlap: "aa" occurs
  // twice in "aaaa". An empty text is never found, which ends the loop at 0.
  for (TBlock before; BlockBeforeStr(block, before, text);) ++count;
  return count;
}

int32_t BlockCountChars(TBlock block) {
  std::bitset<256> seen;
  for (char c : block.View()) seen.set(static_cast<uint8_t>(c));
  return static_cast<int32_t>(seen.count());
}

// Compares bytes at the same position, up to the shorter length: "abcd" and "abxd" give 3.
int32_t BlockSameCharCount(TBlock a, TBlock b) {
  int32_t same = 0;
  if (a.Ptr && b.Ptr)
    for (int32_t i = 0; i < std::min(a.Len, b.Len); ++i) same += SameFolded(a.Ptr[i], b.Ptr[i]);
  return same;
}

void BlockCommonLeft(TBlock a, TBlock b, TBlock &common) {
  const std::string_view left = a.View(), right = b.View();
  const auto differ = std::mismatch(left.begin(), left.end(), right.begin(), right.end(), SameFolded);
  // The result is a view into `a` and keeps its spelling: "Subject" and "SUBway" give "Sub".
  common = TBlock(a.Ptr, static_cast<int32_t>(differ.first - left.begin()));
}

// Tries the start of `b` at the end of `a`, longest first: "abcd" and "cdef" give "cd", as a view
// into `a`.
void BlockCommonRight(TBlock a, TBlock b, TBlock &common) {
  int32_t length = static_cast<int32_t>(std::min(a.View().size(), b.View().size()));
  while (length > 0 && !BlockEndByBuf(a, b.Ptr, length)) --length;
  common = TBlock(a.Ptr + a.View().size() - length, length);
}

void BlockBeforeChar(TBlock &source, char c, bool trim, TBlock &before, bool keepChar) {
  BlockBeforeChar(source, before, c, keepChar);
  if (trim) TrimBoth(before, source);
}

bool BlockBeforeChar(TBlock &source, TBlock &before, char c, bool keepChar, bool trimBefore) {
  // Without the delimiter `before` gets everything and the result is false, so a caller that loops
  // on the result must still handle the last piece. A kept delimiter stays at the front of the
  // source, where the next call would find it again.
  const bool found = CutAt(source, before, BlockChrPos(source, c), keepChar ? 0 : 1);
  if (trimBefore) BlockTrim(before);
  return found;
}

void BlockBeforeStr(TBlock &source, std::string_view text, bool trim, TBlock &before, bool keepText) {
  BlockBeforeStr(source, before, text, keepText);
  if (trim) TrimBoth(before, source);
}

bool BlockBeforeStr(TBlock &source, TBlock &before, std::string_view text, bool keepText, bool trimBefore) {
  const bool found = CutAt(source, before, BlockStrPos(source, text), keepText ? 0 : TBlock(text).Len);
  if (trimBefore) BlockTrim(before);
  return found;
}

void BlockBeforeBlock(TBlock &source, TBlock delimiter, bool trim, TBlock &before, bool keepDelimiter) {
  BlockBeforeStr(source, delimiter.View(), trim, before, keepDelimiter);
}

void BlockAfterChar(TBlock source, char c, bool trim, TBlock &after) {
  TakeAfter(source, BlockChrPos(source, c), 1, trim, after);
}

void BlockAfterStr(TBlock source, std::string_view text, bool trim, TBlock &after) {
  BlockAfterBlock(source, text, trim, after);
}

void BlockAfterBlock(TBlock source, TBlock delimiter, bool trim, TBlock &after) {
  TakeAfter(source, BlockPos(source, delimiter), delimiter.Len, trim, after);
}

// Without `c` the whole source is returned. "a.b.c" gives "a.b", or "a.b." when the dot is kept.
void BlockBeforeLastChar(TBlock source, char c, bool keepChar, TBlock &before) {
  const int32_t last = BlockLastCharPos(source, c);
  before = last < 0 ? source : TBlock(source.Ptr, keepChar ? last + 1 : last);
}

void BlockAfterLastChar(TBlock source, char c, bool keepChar, TBlock &after) {
  const int32_t last = BlockLastCharPos(source, c);
  after = source;
  if (last >= 0) OffsetBlock(after, keepChar ? last : last + 1);
}

bool BlockBeforeSetofChars(TBlock &source, TBlock &before, std::string_view chars, bool trim) {
  const int32_t found = FirstByte(source, [delimiters = TByteSet(chars)](char c) { return delimiters.Has(c); });
  // The delimiter stays at the front of the source; the caller has to step over it before the next
  // cut.
  CutOrTakeAll(source, before, found, 0);
  if (trim) BlockTrim(before);
  return found >= 0;
}

void BlockBeforeUnescapedChar(TBlock &source, char c, char escape, TBlock &before, bool trim) {
  if (IsEmptyBlock(source)) {
    before = TBlock();
    return;
  }
  const char *start = source.Ptr;
  const int32_t found =
      FirstStart(source, 1, [&](const char *p) { return *p == c && (p == start || p[-1] != escape); });
  // Trims just the two sides that touched the delimiter, and neither when none was found.
  if (CutOrTakeAll(source, before, found, 1) && trim) {
    BlockRightTrim(before);
    BlockLeftTrim(source);
  }
}

void BlockBeforeUnquotedChar(TBlock &source, char c, bool trim, TBlock &before) {
  char quote = 0;
  // A quote is closed only by its own kind, so an apostrophe inside double quotes is an ordinary
  // byte. A quote left open hides every later `c`, and the whole source is taken.
  const int32_t found = FirstByte(source, [&](char byte) {
    if (quote) {
      if (byte == quote) quote = 0;
      return false;
    }
    if (byte == c) return true;
    if (byte == '"' || byte == '\'') quote = byte;
    return false;
  });
  CutOrTakeAll(source, before, found, 1);
  if (trim) TrimBoth(before, source);
}

int32_t PosOutsideQuotes(TBlock block, char c) {
  bool isQuoted = false;
  const int32_t found = FirstByte(block, [&](char byte) {
    if (byte == '"') isQuoted = !isQuoted;
    return byte == c && !isQuoted;
  });
  // The length instead of -1, so the result serves directly as the length of the part before `c`.
  return found < 0 ? block.Len : found;
}

void BlockQuotedSplit(TBlock &source, char c, TBlock &before) { BlockBeforeUnquotedChar(source, c, true, before); }

// Takes the first `open` and the first `close` behind it, without nesting: "a(b(c)d)" gives "b(c".
bool BlockBeetween(TBlock block, TBlock &inner, char open, char close) {
  TBlock rest;
  BlockAfterChar(block, open, false, rest);
  // Needs the result: without `close`, `inner` would hold all of the rest.
  if (BlockBeforeChar(rest, inner, close)) return true;
  inner = TBlock();
  return false;
}

void BlockSplitFileNameExt(TBlock &name, TBlock &ext) {
  const int32_t dot = BlockLastCharPos(name, '.');
  // Has to be taken before the name is shortened, because it uses the full length. "a.tar.gz"
  // gives "a.tar" and "gz".
  ext = dot < 0 ? TBlock() : TBlock(name.Ptr + dot + 1, name.Len - dot - 1);
  if (dot >= 0) name.Len = dot;
}

void BlockBeforeBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &before, const TClassTable &table) {
  // Here `trim` drops leading delimiters, not blanks as such. Loops need it, because the cut below
  // leaves the delimiter in the source.
  if (trim) BlockLeftTrimBitSet(source, mask, table);
  CutOrTakeAll(source, before, FirstByte(source, [&](char c) { return table.Has(c, mask); }), 0);
}

void BlockBeforeUnquotedBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &before, const TClassTable &table) {
  if (trim) BlockLeftTrimBitSet(source, mask, table);
  bool quoted = false;
  const int32_t found = FirstByte(source, [&](char c) {
    // Only double quotes count, and they stay in the result.
    if (c == '"') quoted = !quoted;
    return !quoted && table.Has(c, mask);
  });
  CutOrTakeAll(source, before, found, 0);
}

void BlockBeforeBitClear(TBlock &source, uint32_t mask, TBlock &before, const TClassTable &table) {
  CutOrTakeAll(source, before, FirstByte(source, [&](char c) { return !table.Has(c, mask); }), 0);
}

bool BlockFirstBitWord(TBlock &source, TBlock &word, uint32_t mask, const TClassTable &table) {
  // When the first byte lacks the mask, the word is empty and the source does not move, so a
  // caller that loops must step over that byte itself.
  BlockBeforeBitClear(source, mask, word, table);
  return IsNotEmptyBlock(word);
}

void BlockAfterLastBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &after, const TClassTable &table) {
  // Without this step a delimiter at the end would leave `after` empty.
  if (trim) BlockRightTrimBitSet(source, mask, table);
  const TBlock whole = source;
  BlockRightTrimBitClear(source, mask, table);
  // What the trimming took off the end is the result: "a b c" split at blanks gives "c", and the
  // source keeps "a b " with its blank.
  after = IsEmptyBlock(whole) ? TBlock() : TBlock(source.Ptr + source.Len, whole.Len - source.Len);
}

void BlockAfterLastBitClear(TBlock &source, uint32_t mask, bool trim, TBlock &after, const TClassTable &table) {
  if (trim) BlockRightTrimBitClear(source, mask, table);
  const TBlock whole = source;
  BlockRightTrimBitSet(source, mask, table);
  after = IsEmptyBlock(whole) ? TBlock() : TBlock(source.Ptr + source.Len, whole.Len - source.Len);
}

void BlockFirstLine(TBlock &source, TBlock &line) {
  if (!CutOrTakeAll(source, line, BlockChrPos(source, '\n'), 1)) return;
  // Drops one "\r" on one side of the break only, so both "\r\n" and "\n\r" count as one line end.
  // BlockNextLine drops all of them on both sides: "a\r\r\nb" gives "a\r" here and "a" there.
  if (line.Len > 0 && line.Ptr[line.Len - 1] == '\r') --line.Len;
  else if (source.Len > 0 && *source.Ptr == '\r') OffsetBlock(source, 1);
}

void BlockNextLine(TBlock &source, TBlock &line) {
  if (!CutOrTakeAll(source, line, BlockChrPos(source, '\n'), 1)) return;
  while (line.Len > 0 && line.Ptr[line.Len - 1] == '\r') --line.Len;
  while (source.Len > 0 && *source.Ptr == '\r') OffsetBlock(source, 1);
}

void exBlockLastLine(TBlock &source, TBlock &line) {
  const int32_t last = BlockLastCharPos(source, '\n');
  // Taken before the source is shortened. Without a line feed the line is the whole text and the
  // source becomes empty.
  BlockAfterLastChar(source, '\n', false, line);
  source.Len = std::max(last, 0);
  if (last < 0) return;
  BlockLeftTrimChars(line, "\r");
  BlockRightTrimChars(source, "\r");
}

char BlockFirstAtom(TBlock &source, TBlock &atom, uint32_t mask) {
  return CutWord(source, atom, [&](char c) { return CharClassTable.Has(c, mask); });
}

char BlockFirstWhiteSpace(TBlock &source, TBlock &atom) { return BlockFirstAtom(source, atom, cbBlank); }

char BlockFirstWord(TBlock &source, TBlock &word) { return BlockFirstAtom(source, word, cbBlank | cbNbsp | cbPunct); }

char BlockFirstCharAtom(TBlock &source, char c, TBlock &atom) {
  return CutWord(source, atom, [&](char byte) { return byte == c; });
}

char BlockFirstSpace(TBlock &source, TBlock &word) { return BlockFirstCharAtom(source, ' ', word); }

int32_t BlockWordCount(TBlock block) {
  int32_t count = 0;
  TBlock word;
  // CutWord skips delimiters before a word, so an empty word can only mean the end of the text.
  // The loop uses up its own copy of the block.
  for (BlockFirstWord(block, word); IsNotEmptyBlock(word); BlockFirstWord(block, word)) ++count;
  return count;
}

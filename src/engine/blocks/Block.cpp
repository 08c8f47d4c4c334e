/*
 * Works on blocks, each a length and a pointer to bytes that something else owns. Trimming and
 * unquoting only move the ends of the block, while converting, removing and deleting rewrite the
 * bytes in place, so these need writable memory. The adding functions write outside the present
 * block and rely on the caller for the room there. Most public functions are thin: the loops stand
 * in a few templates at the top, which take the test for a byte as a parameter.
 */
#include "engine/blocks/Block.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

static_assert(offsetof(TBlock, Len) == 0, "the length comes first in the scoring library's records");

namespace {

// `limit` is the whole length allowed, not the room left: with Len 10 and limit 12, 2 more bytes
// fit and 3 don't. The sum is taken in 64 bits, as two large lengths would overflow 32.
bool FitsBuffer(TBlock buffer, int32_t count, int32_t limit) {
  return limit >= 0 && int64_t(buffer.Len) + count <= limit;
}

// Bytes 1 to 32. A zero byte is no blank, nor are bytes from 0x80 on, whether char is signed or
// not.
bool IsBlankByte(char c) { return c > 0 && c <= ' '; }

template <class TDrop> void LeftTrimWhile(TBlock &block, TDrop drop) {
  if (!block.Ptr) return;
  while (block.Len > 0 && drop(*block.Ptr)) {
    ++block.Ptr;
    --block.Len;
  }
}

template <class TDrop> void RightTrimWhile(TBlock &block, TDrop drop) {
  if (!block.Ptr) return;
  while (block.Len > 0 && drop(block.Ptr[block.Len - 1])) --block.Len;
}

// A null block fails every test, while an empty one that has a pointer passes; callers that want
// neither check Len first.
template <class TTest> bool EveryByte(TBlock block, TTest test) {
  const std::string_view text = block.View();
  return block.Ptr && std::all_of(text.begin(), text.end(), test);
}

/// Moves the kept bytes to the front and returns their number.
template <class TKeep> int32_t KeepBytes(TBlock block, TKeep keep) {
  // `kept` never runs ahead of `i`, so no byte is overwritten before it is read. Dropping the
  // hyphen of "a-b" moves b from 2 to 1 and returns 2; the bytes behind stay as they were.
  int32_t kept = 0;
  for (int32_t i = 0; i < block.Len; ++i)
    if (keep(block.Ptr[i])) block.Writable()[kept++] = block.Ptr[i];
  return kept;
}

// At least two bytes, so that a lone quote isn't taken for both ends. The two must be the same
// kind of quote.
bool HasEnclosingQuotes(TBlock block) {
  return block.Len >= 2 && (*block.Ptr == '"' || *block.Ptr == '\'') && block.Ptr[block.Len - 1] == *block.Ptr;
}

// Needs a block of at least two bytes.
TBlock WithoutEnds(TBlock block) { return TBlock(block.Ptr + 1, block.Len - 2); }

} // namespace

// A view without data becomes a block on an empty literal, not a null one.
void StrToBlock(std::string_view text, TBlock &block) { block = text.data() ? TBlock(text) : TBlock("", 0); }

void PCharToBlock(const char *text, TBlock &block) { block = text ? TBlock(text) : TBlock(); }

// The block points into `stream`, which must outlive it and stay unchanged.
int32_t StreamToBlock(const std::string &stream, TBlock &block) {
  block = TBlock(stream);
  return block.Len;
}

void BlockToStr(TBlock block, std::string &text) { text.assign(block.View()); }

// Writes no closing zero; the buffer must have room for Len bytes.
void BlockToBuf(TBlock block, char *buffer) {
  if (IsNotEmptyBlock(block)) std::memcpy(buffer, block.Ptr, static_cast<size_t>(block.Len));
}

bool addBlockToBlock(TBlock &buffer, TBlock source, int32_t limit) {
  // A limit of -1 skips the check, and the caller answers for the room. Other negative limits are
  // refused. On refusal the buffer stays unchanged: Len 6 and 4 more bytes pass a limit of 10 but
  // not 9.
  if (limit != -1 && !FitsBuffer(buffer, source.Len, limit)) return false;
  if (IsNotEmptyBlock(source)) {
    // memmove, since the source may lie in the same memory as the buffer.
    std::memmove(buffer.Writable() + buffer.Len, source.Ptr, static_cast<size_t>(source.Len));
    buffer.Len += source.Len;
  }
  return true;
}

bool addStrToBlock(TBlock &buffer, std::string_view text, int32_t limit) {
  return addBlockToBlock(buffer, text, limit);
}

// Grows towards the front: the caller must own source.Len bytes ahead of buffer.Ptr. Here -1 is no
// exception and is refused like other negative limits.
bool addBlockBeforeBlock(TBlock &buffer, TBlock source, int32_t limit) {
  if (!FitsBuffer(buffer, source.Len, limit)) return false;
  if (IsNotEmptyBlock(source)) {
    buffer.Ptr -= source.Len;
    buffer.Len += source.Len;
    std::memmove(buffer.Writable(), source.Ptr, static_cast<size_t>(source.Len));
  }
  return true;
}

// One byte becomes one byte, so the length stays and the result can overwrite its source.
void BlockConvert(TBlock block, const TByteTable &table) {
  if (IsNotEmptyBlock(block))
    std::transform(block.Ptr, block.Ptr + block.Len, block.Writable(),
                   [&](char c) { return static_cast<char>(table[c]); });
}

void BlockAsciiConvert(TBlock block) { BlockConvert(block, AsciiCleanTable); }

void BlockToLowerNoAccent(TBlock block) { BlockConvert(block, LowerNoAccentTable); }

void BlockSwapChar(TBlock block, char from, char to) {
  if (from != to && IsNotEmptyBlock(block)) std::replace(block.Writable(), block.Writable() + block.Len, from, to);
}

void BlockRemoveBitSet(TBlock &block, uint32_t mask, const TClassTable &table) {
  BlockRemoveBitChars(block, mask, true, table);
}

void BlockRemoveBitClear(TBlock &block, uint32_t mask, const TClassTable &table) {
  BlockRemoveBitChars(block, mask, false, table);
}

void BlockRemoveBitChars(TBlock &block, uint32_t mask, bool keepClear, const TClassTable &table) {
  if (IsEmptyBlock(block)) return;
  // With keepClear the bytes outside the mask stay, without it those inside.
  const int32_t kept = KeepBytes(block, [&](char c) { return table.Has(c, mask) != keepClear; });
  // The freed tail is blanked up to the old length, for whoever still reads the memory by that.
  // Removing digits from "a1b2" leaves "ab" and two spaces, with Len 2.
  std::fill(block.Writable() + kept, block.Writable() + block.Len, ' ');
  block.Len = kept;
}

void BlockRemoveChars(TBlock &block, std::string_view chars) {
  const TByteSet removed(chars);
  // Unlike BlockRemoveBitChars, this leaves old bytes behind the new end.
  if (IsNotEmptyBlock(block)) block.Len = KeepBytes(block, [&](char c) { return !removed.Has(c); });
}

void BlockDelete(TBlock &block, int32_t offset, int32_t count) {
  // A range that reaches past the end is ignored as a whole, not shortened. Offset 1 and count 2
  // turn "abcdef" into "adef".
  if (!block.Ptr || offset < 0 || count <= 0 || int64_t(offset) + count > block.Len) return;
  char *hole = block.Writable() + offset;
  std::memmove(hole, hole + count, static_cast<size_t>(block.Len - offset - count));
  block.Len -= count;
}

void StrToLower(std::string_view text, std::string &result) {
  // Works on a copy, so `text` may be a view of `result` itself.
  std::string lower(text);
  BlockConvert(lower, LowerTable);
  result = std::move(lower);
}

void StrReplace(std::string &text, std::string_view old, std::string_view replacement) {
  // An empty `old` would be found at every place without moving on, and the loop would never end.
  size_t found = old.empty() ? std::string::npos : text.find(old);
  if (found == std::string::npos) return;
  std::string result;
  size_t start = 0;
  // Goes on behind each find, so replacements aren't searched again: "aaa" with "aa" replaced by
  // "b" gives "ba". `text` is assigned last, because `old` and `replacement` may point into it.
  for (; found != std::string::npos; found = text.find(old, start)) {
    result.append(text, start, found - start).append(replacement);
    start = found + old.size();
  }
  text = result.append(text, start);
}

bool BlockCompare(TBlock a, TBlock b) { return BlockCompareBuf(a, b.Ptr, b.Len); }

// Lengths must be equal, and a null on either side never matches, not even another null.
bool BlockCompareBuf(TBlock block, const char *buffer, int32_t count) {
  return buffer && block.Ptr && block.Len == count && SameFoldedBytes(block.Ptr, buffer, count);
}

bool BlockCompareStr(TBlock block, std::string_view text) {
  return text.empty() ? IsEmptyBlock(block) : BlockCompare(block, text);
}

// Compares the bytes as they are, while the comparisons of whole blocks and endings fold them
// first.
bool BlockCaseBegin(TBlock block, std::string_view prefix) {
  return IsNotEmptyBlock(block) && !prefix.empty() && prefix.size() <= static_cast<size_t>(block.Len) &&
         std::strncmp(block.Ptr, prefix.data(), prefix.size()) == 0;
}

bool BlockEndBy(TBlock block, TBlock suffix) { return BlockEndByBuf(block, suffix.Ptr, suffix.Len); }

// A count of 0 fits every block that has a pointer; BlockEndByStr refuses an empty suffix instead.
// With Len 10 and count 4 the comparison starts at byte 6.
bool BlockEndByBuf(TBlock block, const char *buffer, int32_t count) {
  return buffer && block.Ptr &&
         (count == 0 || (block.Len >= count && SameFoldedBytes(block.Ptr + block.Len - count, buffer, count)));
}

bool BlockEndByStr(TBlock block, std::string_view suffix) { return !suffix.empty() && BlockEndBy(block, suffix); }

// Upper means that the table changes no byte, so whatever it maps to itself passes too. The length
// is checked because EveryByte accepts an empty block.
bool BlockIsUpper(TBlock block) {
  return block.Len > 0 && EveryByte(block, [](char c) { return static_cast<char>(UpperNoAccentTable[c]) == c; });
}

bool BlockIsLower(TBlock block) {
  return block.Len > 0 && EveryByte(block, [](char c) { return static_cast<char>(LowerNoAccentTable[c]) == c; });
}

// The rest must be lower and not empty, so a single capital letter doesn't pass.
bool BlockIsCapital(TBlock block) {
  return IsNotEmptyBlock(block) && CharClassTable.Has(*block.Ptr, cbUpper | cbUpperAccent) &&
         BlockIsLower(TBlock(block.Ptr + 1, block.Len - 1));
}

void BlockLeftTrim(TBlock &block) { LeftTrimWhile(block, IsBlankByte); }

void BlockRightTrim(TBlock &block) { RightTrimWhile(block, IsBlankByte); }

// Trims the caller's block and also returns it, so that the functions below can trim and test in
// one expression.
TBlock BlockTrim(TBlock &block) {
  BlockLeftTrim(block);
  BlockRightTrim(block);
  return block;
}

// Takes off one pair of quotes and leaves blanks inside them. "'a'" in double quotes keeps its
// single ones here, while BlockUnquote goes on down to a.
void BlockTrimQuotes(TBlock &block) {
  if (HasEnclosingQuotes(BlockTrim(block))) block = WithoutEnds(block);
}

bool BlockUnquote(TBlock &block) {
  bool unquoted = false;
  // The condition trims before each test, so the block ends up trimmed even when there were no
  // quotes.
  for (; HasEnclosingQuotes(BlockTrim(block)); unquoted = true) block = WithoutEnds(block);
  return unquoted;
}

bool BlockUnWrap(TBlock &block, char open, char close) {
  // Tried on a copy: on false the caller's block isn't even trimmed. With round brackets "( a )"
  // becomes "a".
  TBlock inner = block;
  BlockTrim(inner);
  if (IsEmptyBlock(inner) || inner.Len < 2 || *inner.Ptr != open || inner.Ptr[inner.Len - 1] != close) return false;
  inner = WithoutEnds(inner);
  block = BlockTrim(inner);
  return true;
}

void BlockLeftTrimRclf(TBlock &block) {
  LeftTrimWhile(block, [](char c) { return c == '\r' || c == '\n'; });
}

bool BlockLeftTrimChars(TBlock &block, std::string_view chars) {
  const int32_t before = block.Len;
  LeftTrimWhile(block, [dropped = TByteSet(chars)](char c) { return dropped.Has(c); });
  return block.Len != before;
}

bool BlockRightTrimChars(TBlock &block, std::string_view chars) {
  const int32_t before = block.Len;
  RightTrimWhile(block, [dropped = TByteSet(chars)](char c) { return dropped.Has(c); });
  return block.Len != before;
}

void BlockLeftTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table) {
  LeftTrimWhile(block, [&](char c) { return table.Has(c, mask); });
}

void BlockRightTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table) {
  RightTrimWhile(block, [&](char c) { return table.Has(c, mask); });
}

void BlockTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table) {
  BlockLeftTrimBitSet(block, mask, table);
  BlockRightTrimBitSet(block, mask, table);
}

// Drops bytes up to the first one that has the mask: if it marks digits, trimming both ends of
// "ab12c" this way leaves "12".
void BlockLeftTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table) {
  LeftTrimWhile(block, [&](char c) { return !table.Has(c, mask); });
}

void BlockRightTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table) {
  RightTrimWhile(block, [&](char c) { return !table.Has(c, mask); });
}

void BlockTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table) {
  BlockLeftTrimBitClear(block, mask, table);
  BlockRightTrimBitClear(block, mask, table);
}

bool BlockTestAllBitSet(TBlock block, uint32_t mask, const TClassTable &table) {
  return EveryByte(block, [&](char c) { return table.Has(c, mask); });
}

bool BlockTestAllBitClear(TBlock block, uint32_t mask, const TClassTable &table) {
  return EveryByte(block, [&](char c) { return !table.Has(c, mask); });
}

// A star passes whatever its class in the table.
bool BlockTestAllBitSetWild(TBlock block, uint32_t mask, const TClassTable &table) {
  return EveryByte(block, [&](char c) { return c == '*' || table.Has(c, mask); });
}

int32_t BlockBitCount(TBlock block, uint32_t mask, const TClassTable &table) {
  const std::string_view text = block.View();
  return static_cast<int32_t>(std::count_if(text.begin(), text.end(), [&](char c) { return table.Has(c, mask); }));
}

// Counts the unbroken run at the start by trimming a second block and comparing lengths; the
// caller's stays as it is. With a mask for digits "12a3" gives 2 here, 1 from the right and 3 in
// BlockBitCount.
int32_t BlockLeftBitCount(TBlock block, uint32_t mask, const TClassTable &table) {
  TBlock rest(block.View());
  BlockLeftTrimBitSet(rest, mask, table);
  return static_cast<int32_t>(block.View().size()) - rest.Len;
}

int32_t BlockRightBitCount(TBlock block, uint32_t mask, const TClassTable &table) {
  TBlock rest(block.View());
  BlockRightTrimBitSet(rest, mask, table);
  return static_cast<int32_t>(block.View().size()) - rest.Len;
}

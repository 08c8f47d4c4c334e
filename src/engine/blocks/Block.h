// A block is a view of bytes that somebody else owns: a length and a pointer. Parsing cuts blocks into
// smaller blocks and copies nothing. The bytes are single-byte text (Windows-1252) and may hold zeros.
//
// Conventions of every operation on blocks:
//   - what an operation changes is a reference parameter, and comes first when it is cut or trimmed;
//   - positions count from 0, -1 is "not found";
//   - "case-insensitive" compares the bytes' images in LowerNoAccentTable;
//   - only operations documented as "in place" write into the bytes. They take the same view, and
//     their caller vouches that the bytes behind it are writable.
#pragma once
#include "engine/blocks/CharTables.h"
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

struct TBlock {
  // This order is part of the scoring library's interface.
  int32_t Len = 0;
  const char *Ptr = nullptr;

  constexpr TBlock() = default;
  constexpr TBlock(const char *ptr, int32_t len) : Len(len), Ptr(ptr) {}
  constexpr TBlock(std::string_view text)
      : Len(text.size() < INT32_MAX ? static_cast<int32_t>(text.size()) : INT32_MAX), Ptr(text.data()) {}
  TBlock(const std::string &text) : TBlock(std::string_view(text)) {}
  constexpr TBlock(const char *text) : TBlock(std::string_view(text)) {}

  constexpr std::string_view View() const {
    return Ptr ? std::string_view(Ptr, static_cast<size_t>(Len > 0 ? Len : 0)) : std::string_view();
  }
  std::string Str() const { return std::string(View()); }
  /// The bytes, for operations that work in place.
  char *Writable() const { return const_cast<char *>(Ptr); }
};
// Making and converting

inline void NewBlock(const char *ptr, int32_t len, TBlock &block) { block = TBlock(ptr, len); }
inline void ClearBlock(TBlock &block) { block = TBlock(); }
inline bool IsEmptyBlock(TBlock block) { return block.Len == 0 || !block.Ptr; }
inline bool IsNotEmptyBlock(TBlock block) { return block.Ptr && block.Len > 0; }
/// The same bytes in memory, not just an equal text.
inline bool SameBlock(TBlock a, TBlock b) { return a.Len == b.Len && a.Ptr == b.Ptr; }

/// An empty text gives an empty block whose Ptr is set.
void StrToBlock(std::string_view text, TBlock &block);
/// The text up to its first zero byte.
void PCharToBlock(const char *text, TBlock &block);
/// A block over bytes kept in memory; returns their number.
int32_t StreamToBlock(const std::string &stream, TBlock &block);
void BlockToStr(TBlock block, std::string &text);
void BlockToBuf(TBlock block, char *buffer);

/// Moves the start by `count` bytes, even past the end: the block is then empty.
inline void OffsetBlock(TBlock &block, int32_t count) {
  if (block.Ptr) block.Ptr += count;
  block.Len = count >= 0 && count < block.Len ? block.Len - count : 0;
}
/// Unchecked: the caller keeps offset + len within the source.
inline void SubBlock(TBlock source, int32_t len, int32_t offset, TBlock &result) {
  result = TBlock(source.Ptr + offset, len);
}

/// `buffer` is the filled part of a caller's memory of `limit` bytes (-1: no limit). False when the text doesn't fit.
bool addBlockToBlock(TBlock &buffer, TBlock source, int32_t limit);
bool addStrToBlock(TBlock &buffer, std::string_view text, int32_t limit);
/// Puts the bytes directly in front of the buffer, which must have room there.
bool addBlockBeforeBlock(TBlock &buffer, TBlock source, int32_t limit);

// Changing the bytes in place

void BlockConvert(TBlock block, const TByteTable &table);
void BlockAsciiConvert(TBlock block);
void BlockToLowerNoAccent(TBlock block);
void BlockSwapChar(TBlock block, char from, char to);
/// Keep only the bytes whose class lacks (Set) or has (Clear) the mask; the freed end becomes spaces.
void BlockRemoveBitSet(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockRemoveBitClear(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockRemoveBitChars(TBlock &block, uint32_t mask, bool keepClear, const TClassTable &table = CharClassTable);
/// Removes every byte that occurs in `chars`; the freed end stays as it was.
void BlockRemoveChars(TBlock &block, std::string_view chars);
void BlockDelete(TBlock &block, int32_t offset, int32_t count);

/// `result` becomes the text in lower case, accents kept.
void StrToLower(std::string_view text, std::string &result);
/// Replaces every occurrence, letter case respected; what was inserted is not searched again.
void StrReplace(std::string &text, std::string_view old, std::string_view replacement);

// Comparing (case-insensitive unless the name says Case)

inline bool SameFolded(char a, char b) { return LowerNoAccentTable[a] == LowerNoAccentTable[b]; }
inline bool SameFoldedBytes(const char *a, const char *b, int32_t count) {
  for (int32_t i = 0; i < count; ++i)
    if (a[i] != b[i] && !SameFolded(a[i], b[i])) return false;
  return true;
}

/// Equal texts. A block without a pointer equals nothing.
bool BlockCompare(TBlock a, TBlock b);
bool BlockCompareBuf(TBlock block, const char *buffer, int32_t count);
/// An empty text equals every empty block.
bool BlockCompareStr(TBlock block, std::string_view text);

/// An empty block is the beginning of every text, an empty string or buffer of none.
inline bool BlockBegin(TBlock block, TBlock prefix) {
  return block.Ptr && prefix.Ptr && block.Len >= prefix.Len && SameFoldedBytes(block.Ptr, prefix.Ptr, prefix.Len);
}
inline bool BlockBeginByBuf(TBlock block, const char *buffer, int32_t count) {
  return count > 0 && BlockBegin(block, TBlock(buffer, count));
}
inline bool BlockBeginByBlock(TBlock block, TBlock prefix) { return BlockBeginByBuf(block, prefix.Ptr, prefix.Len); }
inline bool BlockBeginByStr(TBlock block, std::string_view prefix) { return BlockBeginByBlock(block, prefix); }
/// BlockBegin for a block, BlockBeginByStr for any kind of string.
template <class TText> bool BlockBeginBy(TBlock block, const TText &prefix) {
  if constexpr (std::is_same_v<TText, TBlock>) return BlockBegin(block, prefix);
  else return BlockBeginByStr(block, prefix);
}
bool BlockCaseBegin(TBlock block, std::string_view prefix);

/// An empty block or buffer is the end of every text, an empty string of none.
bool BlockEndBy(TBlock block, TBlock suffix);
bool BlockEndByBuf(TBlock block, const char *buffer, int32_t count);
bool BlockEndByStr(TBlock block, std::string_view suffix);

/// Nothing in it would change in upper (lower) case without accents: digits pass, accented letters don't.
bool BlockIsUpper(TBlock block);
bool BlockIsLower(TBlock block);
/// A capital, then at least one more byte, all lower.
bool BlockIsCapital(TBlock block);

// Trimming: the view shrinks, the bytes stay

/// Blanks are the bytes 0x01-0x20.
void BlockLeftTrim(TBlock &block);
void BlockRightTrim(TBlock &block);
TBlock BlockTrim(TBlock &block);
/// Trims, then drops one pair of enclosing quotes.
void BlockTrimQuotes(TBlock &block);
/// Trims and drops enclosing quotes as long as there are any; true when there were.
bool BlockUnquote(TBlock &block);
/// Drops one pair of enclosing characters; false, and the block unchanged, when they aren't there.
bool BlockUnWrap(TBlock &block, char open, char close);
void BlockLeftTrimRclf(TBlock &block);
bool BlockLeftTrimChars(TBlock &block, std::string_view chars);
bool BlockRightTrimChars(TBlock &block, std::string_view chars);
/// Drop bytes whose class has (Set) or lacks (Clear) the mask.
void BlockLeftTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockRightTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockTrimBitSet(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockLeftTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockRightTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);
void BlockTrimBitClear(TBlock &block, uint32_t mask, const TClassTable &table = CharClassTable);

// Classes

/// Every byte has (lacks) the mask: true for a text of no bytes, false for a block without a pointer.
bool BlockTestAllBitSet(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);
inline bool BlockTestBit(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable) {
  return BlockTestAllBitSet(block, mask, table);
}
bool BlockTestAllBitClear(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);
/// The same as BlockTestAllBitSet, but "*" always passes.
bool BlockTestAllBitSetWild(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);
/// Bytes that have the mask: all of them, those of the leading run, those of the trailing run.
int32_t BlockBitCount(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);
int32_t BlockLeftBitCount(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);
int32_t BlockRightBitCount(TBlock block, uint32_t mask, const TClassTable &table = CharClassTable);

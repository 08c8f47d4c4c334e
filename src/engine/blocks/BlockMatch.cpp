/*
 * Tests blocks against wildcard patterns and against the shape of numbers and addresses, and holds
 * a few helpers that work on raw bytes. BlockMatch is the base of the wildcard functions: the
 * others prepare a pattern or walk a list of patterns and then call it. Blocks passed by value
 * serve as cursors, so trimming or cutting them leaves the caller's view alone; the functions that
 * sort or reverse do change the text itself.
 */
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t cbLetter = cbLower | cbUpper;

/// Drops a "*" from the start (end) of the pattern.
bool TakeLeadingStar(TBlock &pattern) {
  if (IsEmptyBlock(pattern) || *pattern.Ptr != '*') return false;
  OffsetBlock(pattern, 1);
  return true;
}

bool TakeTrailingStar(TBlock &pattern) {
  if (IsEmptyBlock(pattern) || pattern.Ptr[pattern.Len - 1] != '*') return false;
  --pattern.Len;
  return true;
}

} // namespace

bool BlockMatch(TBlock block, TBlock pattern) {
  if (IsEmptyBlock(pattern)) return false;
  // The leading star is taken first, so a lone "*" is used up there and leaves an empty pattern,
  // which matches everything. "*abc*" loses both stars and becomes a search for "abc".
  const bool anyStart = TakeLeadingStar(pattern), anyEnd = TakeTrailingStar(pattern);
  if (pattern.Len == 0) return true;
  if (anyStart) return anyEnd ? BlockContain(block, pattern) : BlockEndBy(block, pattern);
  return anyEnd ? BlockBegin(block, pattern) : BlockCompare(block, pattern);
}

bool BlockMatchBuf(TBlock block, const char *pattern, int32_t count) {
  return BlockMatch(block, TBlock(pattern, count));
}

bool BlockMatchPattern(TBlock block, TBlock pattern) {
  BlockTrim(block);
  // An empty pattern matches an empty text here, whereas BlockMatch refuses it.
  if (IsEmptyBlock(BlockTrim(pattern))) return IsEmptyBlock(block);
  const int32_t star = BlockChrPos(pattern, '*');
  // Only a first star strictly inside the pattern is split here. In "ab*yz" it stands at 2, which
  // leaves "ab" for the start and "yz" for the end.
  if (star <= 0 || star == pattern.Len - 1) return BlockMatch(block, pattern);
  return BlockBegin(block, TBlock(pattern.Ptr, star)) &&
         BlockEndBy(block, TBlock(pattern.Ptr + star + 1, pattern.Len - star - 1));
}

int32_t BlockMatchWord(TBlock block, std::string_view list, uint32_t mask) {
  TBlock item;
  return BlockMatchWord2(block, list, mask, item);
}

int32_t BlockMatchWord2(TBlock block, std::string_view list, uint32_t mask, TBlock &item) {
  TBlock rest(list);
  for (int32_t number = 0;; ++number) {
    BlockBeforeBitSet(rest, mask, true, item);
    // Delimiters before an item are skipped by the cut, so an empty item means that the list is
    // used up. Numbers count from 0: "hamster" against "spam ham*", split at blanks, gives 1.
    if (IsEmptyBlock(item)) break;
    if (BlockMatch(block, item)) return number;
  }
  item = TBlock();
  return -1;
}

int32_t BlockToInt(TBlock block, int32_t fallback) {
  const bool negative = IsNotEmptyBlock(block) && *block.Ptr == '-';
  if (IsNotEmptyBlock(block) && CharClassTable.Has(*block.Ptr, cbSign)) OffsetBlock(block, 1);
  const int32_t digits = BlockLeftBitCount(block, cbDigit);
  if (digits == 0) return fallback;
  // Unsigned arithmetic keeps overflow defined: "4294967297" gives 1. It also lets "-2147483648"
  // come out exactly, since its digits alone would not fit a signed value.
  uint32_t value = 0; // wraps
  for (int32_t i = 0; i < digits; ++i) value = value * 10 + static_cast<uint32_t>(block.Ptr[i] - '0');
  return static_cast<int32_t>(negative ? 0 - value : value);
}

// Checks the kinds of bytes, not their arrangement: with `allowDecimal`, "1.2,3" passes.
bool IsBlockNumeric(TBlock block, bool allowSign, bool allowDecimal) {
  if (IsEmptyBlock(block)) return false;
  if (allowSign && CharClassTable.Has(*block.Ptr, cbSign)) OffsetBlock(block, 1);
  return BlockTestAllBitSet(block, allowDecimal ? cbDigit | cbDot | cbComma : cbDigit);
}

// A byte that is no hexadecimal digit still takes a place, with value 0: "1g" gives 16. Beyond
// eight digits only the last eight count.
uint32_t BlockToHexa(TBlock block) {
  uint32_t value = 0;
  for (char c : block.View())
    value = value * 16 + (CharClassTable.Has(c, cbHexa) ? HexValueTable[static_cast<uint8_t>(c)] : 0);
  return value;
}

// "3f" passes; "42" has no letter and "3fA" mixes the cases, so both fail.
bool isBlockTrueHexa(TBlock block) {
  const int32_t digits = BlockBitCount(block, cbDigit), small = BlockBitCount(block, cbLower),
                capital = BlockBitCount(block, cbUpper);
  return BlockTestAllBitSet(block, cbHexa) && digits > 0 && (small > 0) != (capital > 0);
}

bool IsBlockOctal(TBlock block) {
  const std::string_view text = block.View();
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '7'; });
}

bool IsBlockIpNumber(TBlock block) {
  return BlockTestAllBitSet(BlockTrim(block), cbDigit | cbDot | cbColon) && BlockCharCount(block, '.') == 3;
}

bool IsBlockIpV6(TBlock block) {
  if (!BlockBeginByStr(BlockTrim(block), "ipv6:")) return false;
  // Four bytes, not five: the colon of the prefix stays and counts as one of the three required
  // below.
  OffsetBlock(block, 4);
  return BlockTestAllBitSet(block, cbHexa | cbColon) && BlockCharCount(block, ':') >= 3;
}

bool BlockBeginByIp(TBlock &source, TBlock &ip) {
  ip = TBlock();
  // Parsing moves only this copy. The source changes after all four groups have passed, so a
  // failure leaves it whole and `ip` empty.
  TBlock rest = source;
  for (int group = 0; group < 4; ++group) {
    if (group > 0 && (IsEmptyBlock(rest) || *rest.Ptr != '.')) return false;
    if (group > 0) OffsetBlock(rest, 1);
    const int32_t digits = std::min(BlockLeftBitCount(rest, cbDigit), 3);
    if (digits == 0 || BlockToInt(TBlock(rest.Ptr, digits), 0) > 255) return false;
    OffsetBlock(rest, digits);
  }
  ip = TBlock(source.Ptr, source.Len - rest.Len);
  source = rest;
  return true;
}

bool asm_IsBlockEmail(TBlock block) {
  TBlock user, host;
  if (!BlockTestAllBitSet(block, cbLetter | cbDigit | cbMailSpecial) || !BlockBeforeChar(block, user, '@') ||
      user.Len == 0)
    return false;
  // `block` is the part behind the first "@" by now, so an "@" still found in it is a second one.
  // "a@b." fails because nothing follows the dot.
  BlockAfterChar(block, '.', false, host);
  return host.Len > 0 && BlockChrPos(block, '@') < 0;
}

bool IsBlockEmail(TBlock block) {
  if (BlockChrPos(block, '@') < 0) return false;
  // An "@" inside quotes belongs to the user part. If there is no other, the position is the whole
  // length, the domain becomes empty and the search for a dot fails.
  const TBlock user(block.Ptr, PosOutsideQuotes(block, '@'));
  OffsetBlock(block, std::min(user.Len + 1, block.Len));
  if (BlockChrPos(block, '.') < 0 || !BlockTestAllBitSet(block, cbLetter | cbDigit | cbDot | cbDash)) return false;
  bool quoted = false;
  for (char c : user.View()) {
    if (c == '"') quoted = !quoted;
    if (!quoted && !CharClassTable.Has(c, cbLetter | cbDigit | cbMailSpecial)) return false;
  }
  return true;
}

void BlockFindEmailUser(TBlock block, TBlock &user) {
  // Without an "@" the cut would hand over the whole text as the user, so it is cleared.
  if (!BlockBeforeChar(block, user, '@')) user = TBlock();
}

bool ParseBlockEmail(TBlock text, TBlock &address, TBlock &name) {
  address = name = TBlock();
  BlockTrim(text);
  const char close = IsEmptyBlock(text) ? 0 : text.Ptr[text.Len - 1];
  const int32_t open = close == ')' ? BlockLastCharPos(text, '(') : close == '>' ? BlockLastCharPos(text, '<') : -1;
  // No bracket pair at the end: the whole text is either an address or a name.
  if (open < 0) {
    (asm_IsBlockEmail(text) ? address : name) = text;
  } else {
    TBlock &inside = close == ')' ? name : address, &outside = close == ')' ? address : name;
    inside = TBlock(text.Ptr + open + 1, text.Len - open - 2);
    outside = TBlock(text.Ptr, open);
  }
  BlockUnquote(address);
  return BlockUnquote(name);
}

void BlockSortChars(TBlock block) {
  // Comparing unsigned puts bytes from 0x80 up behind ASCII even where char is signed. The sort
  // writes into the viewed text, so other blocks over it see the new order.
  if (block.Ptr && block.Len >= 2 && block.Len < 8192)
    std::sort(block.Writable(), block.Writable() + block.Len,
              [](char a, char b) { return static_cast<uint8_t>(a) < static_cast<uint8_t>(b); });
}

void BlockReverse(TBlock source, TBlock &result) {
  // `result` views the same bytes as `source`, so both show the reversed text.
  result = source;
  if (IsNotEmptyBlock(source)) std::reverse(source.Writable(), source.Writable() + source.Len);
}

// The whole record is the key, compared as raw bytes. The table must therefore be sorted in memcmp
// order, and `key` must supply `recordSize` bytes. A count of 0 finds nothing.
bool BlockBinarySearch(const void *key, const void *table, int32_t count, int32_t recordSize) {
  const auto *records = static_cast<const char *>(table);
  const auto size = static_cast<size_t>(recordSize);
  for (int32_t low = 0, high = count - 1; low <= high;) {
    const int32_t middle = low + (high - low) / 2;
    const int order = std::memcmp(records + static_cast<size_t>(middle) * size, key, size);
    if (order == 0) return true;
    if (order < 0) low = middle + 1;
    else high = middle - 1;
  }
  return false;
}

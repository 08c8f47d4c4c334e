// Does a block match a pattern, or have the shape of a number or an address? The keyword comparison
// finds words that spam has disguised: letters replaced by look-alikes, swapped, doubled or left out.
#pragma once
#include "engine/blocks/BlockList.h"

// Wildcards, case-insensitive

/// "abc*" begins with abc, "*abc" ends with it, "*abc*" contains it; any other "*" is a plain byte.
bool BlockMatch(TBlock block, TBlock pattern);
bool BlockMatchBuf(TBlock block, const char *pattern, int32_t count);
/// The same on trimmed texts, and "ab*yz" begins with ab and ends with yz.
bool BlockMatchPattern(TBlock block, TBlock pattern);
/// `list` holds patterns between bytes whose class has the mask. The number of the first that matches, or -1.
int32_t BlockMatchWord(TBlock block, std::string_view list, uint32_t mask);
int32_t BlockMatchWord2(TBlock block, std::string_view list, uint32_t mask, TBlock &item);

// Keywords. They are written in lower case without accents. "~" stands for any byte, "#" for a run of
// digits, "\" is skipped, a trailing "&" allows a final "'s".

enum TKeywordOption : uint32_t {
  koLookAlike = 0x10,   // "1" may stand for "i"
  koSwap = 0x20,        // two letters may have changed places
  koExtraByte = 0x40,   // one byte too many
  koMissingByte = 0x80, // one byte too few
  koDoubledLetter = 0x200,
  koFinalLetter = 0x400,   // one more letter at the end, other than s
  koFinalS = 0x800,        // "s", "'s" or "$" at the end
  koReportAccent = 0x1000, // report accented letters
  koNextWord = 0x8000,     // the keyword may go on in the next word of the list
  koTolerances = 0x17F0,   // without any of them only letter case, accents and "~" are forgiven
};

/// What a match had to forgive; 0 is no match.
enum TKeywordMatch : uint32_t {
  kmMatch = 0x1,
  kmLookAlike = 0x10,
  kmSwap = 0x20,
  kmExtraByte = 0x40,
  kmMissingByte = 0x80,
  kmSkippedMark = 0x100, // accent marks or "|" between the letters
  kmDoubledLetter = 0x200,
  kmFinalLetter = 0x400,
  kmAccent = 0x1000,
};

/// `index` and `list` are the word list that holds `text`, for koNextWord; `index` moves with the words used up.
uint32_t BlockCompareKeyword(TBlock text, TBlock keyword, uint32_t options, int32_t *index = nullptr,
                             const TBlockList *list = nullptr, bool tailAllowed = false);
/// The same with "*" at the start, at the end or once inside of the keyword.
uint32_t BlockMatchKeyword(TBlock text, TBlock keyword, uint32_t options, int32_t *index = nullptr,
                           const TBlockList *list = nullptr);
/// The text begins with (contains) the word spelled out with bytes of `skip` between its letters: "v.i.p".
bool BlockBeginBySpacedWord(TBlock text, TBlock word, std::string_view skip);
bool BlockContainSpacedWord(TBlock text, TBlock word, std::string_view skip);

// Numbers

/// Sign and digits up to the first other byte; the fallback when there is no digit.
int32_t BlockToInt(TBlock block, int32_t fallback);
bool IsBlockNumeric(TBlock block, bool allowSign, bool allowDecimal);
uint32_t BlockToHexa(TBlock block);
/// Hexadecimal digits with at least one letter and one decimal digit, the letters in one case.
bool isBlockTrueHexa(TBlock block);
bool IsBlockOctal(TBlock block);

// Addresses

/// Four numbers with dots; a port may follow.
bool IsBlockIpNumber(TBlock block);
/// "ipv6:" and groups between colons.
bool IsBlockIpV6(TBlock block);
/// Cuts a leading "1.2.3.4" off the source, whatever follows it.
bool BlockBeginByIp(TBlock &source, TBlock &ip);
/// A bare address, strictly: user, "@", and a domain with a dot.
bool asm_IsBlockEmail(TBlock block);
/// Also takes a quoted user part.
bool IsBlockEmail(TBlock block);
void BlockFindEmailUser(TBlock block, TBlock &user);
/// Splits "Name <address>" and "address (Name)"; true when the name stood in quotes.
bool ParseBlockEmail(TBlock text, TBlock &address, TBlock &name);

// Bytes

/// In place, ascending; only texts of 2 to 8191 bytes.
void BlockSortChars(TBlock block);
/// In place.
void BlockReverse(TBlock source, TBlock &result);
/// Is there a record equal to the key in a table of `count` sorted records of `recordSize` bytes?
bool BlockBinarySearch(const void *key, const void *table, int32_t count, int32_t recordSize);

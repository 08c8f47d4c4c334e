// Finding things in a block and cutting it into pieces. The pieces are views of the same bytes.
//
// A cutting operation takes the source as its first parameter and moves it behind what it cut off. The
// delimiter is consumed unless a "keep" flag leaves it at the start of the source. "trim" trims blanks.
// Strings and blocks are found whatever their case, single characters exactly.
#pragma once
#include "engine/blocks/Block.h"

// Positions and tests

int32_t BlockChrPos(TBlock block, char c);
int32_t BlockLastCharPos(TBlock block, char c);
int32_t BlockPos(TBlock block, TBlock sub);
int32_t BlockStrPos(TBlock block, std::string_view text);
/// "~" in the needle matches any byte. The needle isn't folded: it is written in lower case without accents.
int32_t BlockPosBufWild(TBlock block, const char *buffer, int32_t count);
int32_t BlockStrPosWild(TBlock block, std::string_view text);
/// Case-sensitive; an empty needle is found at 0.
int32_t BlockCasePos(TBlock block, TBlock sub);
int32_t BlockCaseStrPos(TBlock block, std::string_view text);
/// An empty buffer or block is contained in every text, an empty string in none.
bool BlockContain(TBlock block, TBlock sub);
bool BlockContainBuf(TBlock block, const char *buffer, int32_t count);
bool BlockContainStr(TBlock block, std::string_view text);

int32_t BlockCharCount(TBlock block, char c);
/// Occurrences that don't overlap.
int32_t BlockStrCount(TBlock block, std::string_view text);
/// How many different bytes it holds.
int32_t BlockCountChars(TBlock block);
/// At how many positions the two texts have the same letter.
int32_t BlockSameCharCount(TBlock a, TBlock b);
/// The longest common beginning, as a part of a.
void BlockCommonLeft(TBlock a, TBlock b, TBlock &common);
/// The longest end of a with which b begins ("smith" for "jsmith" and "smithson"), as a part of a.
void BlockCommonRight(TBlock a, TBlock b, TBlock &common);

// Cutting at a character or a text. Without a delimiter everything is "before" and the source ends empty.

void BlockBeforeChar(TBlock &source, char c, bool trim, TBlock &before, bool keepChar = false);
bool BlockBeforeChar(TBlock &source, TBlock &before, char c, bool keepChar = false, bool trimBefore = false);
void BlockBeforeStr(TBlock &source, std::string_view text, bool trim, TBlock &before, bool keepText = false);
bool BlockBeforeStr(TBlock &source, TBlock &before, std::string_view text, bool keepText = false,
                    bool trimBefore = false);
void BlockBeforeBlock(TBlock &source, TBlock delimiter, bool trim, TBlock &before, bool keepDelimiter = false);
/// What follows the first occurrence; nothing when there is none.
void BlockAfterChar(TBlock source, char c, bool trim, TBlock &after);
void BlockAfterStr(TBlock source, std::string_view text, bool trim, TBlock &after);
void BlockAfterBlock(TBlock source, TBlock delimiter, bool trim, TBlock &after);
/// The text before (after) the last c, with it when keepChar is set; the whole text when there is none.
void BlockBeforeLastChar(TBlock source, char c, bool keepChar, TBlock &before);
void BlockAfterLastChar(TBlock source, char c, bool keepChar, TBlock &after);
/// Cuts at the first byte of `chars` and leaves it in the source; false when there is none.
bool BlockBeforeSetofChars(TBlock &source, TBlock &before, std::string_view chars, bool trim);
/// Cuts at the first c that doesn't directly follow an `escape`.
void BlockBeforeUnescapedChar(TBlock &source, char c, char escape, TBlock &before, bool trim);
/// Cuts at the first c outside single and double quotes.
void BlockBeforeUnquotedChar(TBlock &source, char c, bool trim, TBlock &before);
void BlockQuotedSplit(TBlock &source, char c, TBlock &before);
/// In header fields, where only double quotes are some: "O'Brien <pat.o'brien@x.example>". The length when there is none.
int32_t PosOutsideQuotes(TBlock block, char c);
/// The text between the first `open` and the next `close`.
bool BlockBeetween(TBlock block, TBlock &inner, char open, char close);
/// "report.final.pdf" becomes "report.final" and "pdf".
void BlockSplitFileNameExt(TBlock &name, TBlock &ext);

// Cutting by class. The byte that ends a piece stays in the source.

/// Up to the first byte that has the mask; `trim` first drops such bytes from the start.
void BlockBeforeBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &before,
                       const TClassTable &table = CharClassTable);
/// The same, with delimiters inside double quotes taken as text.
void BlockBeforeUnquotedBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &before,
                               const TClassTable &table = CharClassTable);
/// The leading bytes that have the mask.
void BlockBeforeBitClear(TBlock &source, uint32_t mask, TBlock &before, const TClassTable &table = CharClassTable);
bool BlockFirstBitWord(TBlock &source, TBlock &word, uint32_t mask, const TClassTable &table = CharClassTable);
/// The trailing bytes that lack (Set) or have (Clear) the mask; `trim` first drops the others from the end.
void BlockAfterLastBitSet(TBlock &source, uint32_t mask, bool trim, TBlock &after,
                          const TClassTable &table = CharClassTable);
void BlockAfterLastBitClear(TBlock &source, uint32_t mask, bool trim, TBlock &after,
                            const TClassTable &table = CharClassTable);

// Lines

/// Ends at CR LF, LF CR or LF; a CR alone belongs to the line.
void BlockFirstLine(TBlock &source, TBlock &line);
/// Ends at LF; the CRs around the break belong to it.
void BlockNextLine(TBlock &source, TBlock &line);
/// Takes the last line off the end of the source.
void exBlockLastLine(TBlock &source, TBlock &line);

// Words. Each call skips delimiters, then cuts the bytes up to the next delimiter and consumes that.
// They return the byte that ended the word, or 0 when there was no word left.

char BlockFirstAtom(TBlock &source, TBlock &atom, uint32_t mask);
char BlockFirstWhiteSpace(TBlock &source, TBlock &atom);
char BlockFirstWord(TBlock &source, TBlock &word);
char BlockFirstCharAtom(TBlock &source, char c, TBlock &atom);
char BlockFirstSpace(TBlock &source, TBlock &word);
int32_t BlockWordCount(TBlock block);

/*
 * Pins down the basic operations on a block, which is a pointer and a length over bytes held
 * elsewhere: character tables, bounded appends, comparisons, trimming and edits in place. Trimming
 * moves the ends of the block and leaves the bytes alone, while edits rewrite the bytes, so those
 * tests go through TWritable. Several tests turn on the difference between a null block and an
 * empty one.
 */
#include "engine/blocks/Block.h"
#include <gtest/gtest.h>

namespace {

// This one has a null pointer, whereas noBytes has a valid pointer and length 0. Several
// comparisons below tell them apart.
constexpr TBlock nothing;
const TBlock noBytes("", 0);

/// A text whose bytes may be written.
struct TWritable {
  explicit TWritable(std::string_view text) : bytes(text), block(bytes) {}
  // Must be declared before block: members are initialised in this order, and block points into
  // these bytes.
  std::string bytes;
  TBlock block;
};

} // namespace

TEST(CharTables, HaveTheValuesThatStoredRulesCountOn) {
  const struct {
    char c;
    uint32_t mask;
  } classes[] = {{0x00, 0},
                 {' ', cbBlank},
                 {'e', cbLower | cbHexa | cbVowel},
                 {'Z', cbUpper | cbConsonant},
                 {'7', cbDigit | cbHexa},
                 {'-', cbSign | cbDash | cbPunct | cbMailSpecial | cbUrlSpecial},
                 {'|', cbPunct | cbUnsafe | cbPipe},
                 {'@', cbAt | cbMailSpecial | cbUrlSpecial | cbSentencePunct},
                 {'`', cbPunct | cbAccentMark | cbUnsafe},
                 {'\xDE', cbLowerAccent},
                 {'\xFE', cbUpperAccent},
                 {'\xF7', 0},
                 {'\x80', cbCurrency}};
  // The index is a plain char, negative from 0x80 up where char is signed, so the table must
  // accept such an index.
  for (const auto &test : classes) EXPECT_EQ(CharClassTable[test.c], test.mask) << int(test.c);

  const struct {
    const TByteTable &table;
    char from, to;
  } images[] = {{LowerNoAccentTable, '|', 'I'},
                {LowerNoAccentTable, '\xC1', '\xC1'},
                {LowerNoAccentTable, '\xD8', '0'},
                {LowerTable, '|', 'y'},
                {LowerTable, '\xD0', '\xD0'},
                {LowerTable, '\xC9', '\xE9'},
                {UpperNoAccentTable, '\xE6', '\xC6'},
                {AsciiTable, '\xC9', 'E'},
                {AsciiTable, '\xDF', '?'},
                {AsciiLowerTable, '\xC9', 'e'},
                {AsciiLowerTable, '\xA1', 'i'},
                {AsciiCleanTable, '\x0B', ' '},
                {AsciiCleanTable, '\t', '\t'}};
  for (const auto &test : images) EXPECT_EQ(static_cast<char>(test.table[test.from]), test.to) << int(test.from);
}

TEST(Block, EmptyAndMovedBlocks) {
  EXPECT_TRUE(IsEmptyBlock(nothing) && IsEmptyBlock(noBytes) && IsEmptyBlock(TBlock("abc", 0)));
  TBlock block;
  StrToBlock(std::string_view(), block);
  EXPECT_TRUE(block.Ptr && block.Len == 0);
  PCharToBlock(nullptr, block);
  EXPECT_FALSE(block.Ptr);

  const std::string text = "abcdef";
  block = TBlock(text.data(), 2);
  // Moving by 5 in a block of 2 advances the pointer by the full 5 and stops the length at 0
  // rather than -3. The string has six bytes, so the pointer stays inside it.
  OffsetBlock(block, 5);
  EXPECT_EQ(block.Len, 0);
  EXPECT_EQ(block.Ptr, text.data() + 5);
}

TEST(Block, BuffersRefuseWhatDoesNotFit) {
  char memory[8] = {};
  // Starting in the middle leaves four bytes in front for addBlockBeforeBlock to grow into.
  TBlock buffer(memory + 4, 0);
  // The last argument limits the total length: 2 + 2 = 4 exceeds 3, so "cd" is refused. Appending
  // accepts -1, while putting text in front refuses it.
  EXPECT_TRUE(addStrToBlock(buffer, "ab", 3));
  EXPECT_FALSE(addStrToBlock(buffer, "cd", 3));
  EXPECT_FALSE(addStrToBlock(buffer, "c", -2));
  EXPECT_TRUE(addStrToBlock(buffer, "c", -1));
  EXPECT_FALSE(addBlockBeforeBlock(buffer, "x", -1));
  EXPECT_TRUE(addBlockBeforeBlock(buffer, "xy", 5));
  EXPECT_EQ(buffer.View(), "xyabc");
  EXPECT_FALSE(addBlockToBlock(buffer, "12", 6));
  EXPECT_TRUE(addBlockToBlock(buffer, "1", 6));
  EXPECT_EQ(buffer.View(), "xyabc1");

  const std::string stream("a\0b", 3);
  TBlock whole;
  EXPECT_EQ(StreamToBlock(stream, whole), 3);
  // The memory holds two NULs and "xyabc1" by now. "a\0b" overwrites the first three bytes and the
  // "y" survives, which shows that no terminator is written. The null block copies nothing.
  BlockToBuf(whole, memory);
  BlockToBuf(TBlock(), memory);
  EXPECT_EQ(std::string(memory, 4), stream + "y");
}

TEST(Block, ComparesFolded) {
  const struct {
    const char *a, *b;
    bool equal;
  } tests[] = {{"CAF\xC9", "cafe", true}, {"CAF\xC9", "caf\xE9", true},
               {"H3LLO", "hello", false}, {"\xD8", "0", true},
               {"\xD7", "x", true},       {"|", "|", true},
               {"|", "I", false},         {"|", "i", false},
               {"ab", "abc", false}};
  for (const auto &test : tests) EXPECT_EQ(BlockCompare(test.a, test.b), test.equal) << test.a << " " << test.b;
}

TEST(Block, ComparisonsWithNothing) {
  EXPECT_TRUE(BlockCompare(noBytes, noBytes));
  EXPECT_FALSE(BlockCompare(noBytes, nothing));
  EXPECT_TRUE(BlockCompareStr(nothing, ""));
  EXPECT_TRUE(BlockCompareStr(noBytes, ""));
  EXPECT_FALSE(BlockCompareStr("a", ""));
  EXPECT_TRUE(BlockBegin("abc", noBytes));
  EXPECT_FALSE(BlockBeginByBlock("abc", noBytes));
  // An empty block counts as a beginning here, an empty literal doesn't.
  EXPECT_TRUE(BlockBeginBy("abc", noBytes));
  EXPECT_FALSE(BlockBeginBy("abc", ""));
  EXPECT_TRUE(BlockEndByBuf("abc", "", 0));
  EXPECT_FALSE(BlockEndByStr("abc", ""));
  // An empty block has no byte that breaks the rule and passes; a null block fails.
  EXPECT_TRUE(BlockTestAllBitSet(noBytes, cbDigit));
  EXPECT_FALSE(BlockTestAllBitSet(nothing, cbDigit));
}

TEST(Block, BeginningsAndEnds) {
  EXPECT_TRUE(BlockBeginBy("Subject: x", "subject"));
  EXPECT_FALSE(BlockBeginBy("Sub", "subject"));
  EXPECT_TRUE(BlockEndByStr("photo.JPG", ".jpg"));
  EXPECT_FALSE(BlockEndByStr("jpg", ".jpg"));
  EXPECT_TRUE(BlockCaseBegin("abc", "ab"));
  EXPECT_FALSE(BlockCaseBegin("abc", "AB"));
  // The comparison ends at the NUL, so the differing last bytes aren't reached.
  EXPECT_TRUE(BlockCaseBegin(TBlock("a\0b", 3), std::string_view("a\0c", 3)));
}

TEST(Block, LetterCaseOfATextAndItsCapital) {
  const struct {
    const char *text;
    // A capital needs something after it: "P" is upper and not capital. The blank and the digit in
    // "PARIS 2" don't count against upper.
    bool upper, lower, capital;
  } tests[] = {{"Paris", false, false, true},   {"P", true, false, false},          {"PARIS", true, false, false},
               {"PARIS 2", true, false, false}, {"\xE9t\xE9", false, false, false}, {"\xC9te", false, false, true},
               {"", false, false, false}};
  for (const auto &test : tests) {
    EXPECT_EQ(BlockIsUpper(test.text), test.upper) << test.text;
    EXPECT_EQ(BlockIsLower(test.text), test.lower) << test.text;
    EXPECT_EQ(BlockIsCapital(test.text), test.capital) << test.text;
  }
}

TEST(Block, Trimming) {
  const auto trimmed = [](std::string_view text) {
    TBlock block(text);
    // The view outlives the local block because it points at the caller's bytes.
    return BlockTrim(block).View();
  };
  EXPECT_EQ(trimmed("\t a b\r\n"), "a b");
  EXPECT_EQ(trimmed(" \r"), "");
  EXPECT_EQ(trimmed(std::string_view("\0 a\xA0", 4)), std::string_view("\0 a\xA0", 4));

  const struct {
    // BlockTrimQuotes takes off the outer blanks and one pair of quotes, BlockUnquote goes on
    // through inner pairs and blanks. Both signs of a pair must be the same, so "\"a'" stays
    // whole.
    const char *text, *once, *unquoted;
    bool hadQuotes;
  } quotes[] = {{" \"'abc'\" ", "'abc'", "abc", true},
                {" abc ", "abc", "abc", false},
                {"\" a \"", " a ", "a", true},
                {"\"", "\"", "\"", false},
                {"\"a'", "\"a'", "\"a'", false}};
  for (const auto &test : quotes) {
    TBlock block(test.text);
    BlockTrimQuotes(block);
    EXPECT_EQ(block.View(), test.once);
    block = test.text;
    EXPECT_EQ(BlockUnquote(block), test.hadQuotes) << test.text;
    EXPECT_EQ(block.View(), test.unquoted);
  }

  TBlock block = " ( a ) ";
  EXPECT_FALSE(BlockUnWrap(block, '[', ']'));
  // A failed unwrap doesn't even trim.
  EXPECT_EQ(block.View(), " ( a ) ");
  EXPECT_TRUE(BlockUnWrap(block, '(', ')'));
  EXPECT_EQ(block.View(), "a");
  block = "..a..";
  EXPECT_TRUE(BlockLeftTrimChars(block, ".") && BlockRightTrimChars(block, "."));
  EXPECT_FALSE(BlockLeftTrimChars(block, "."));
  BlockTrimBitSet(block = "12ab3", cbDigit);
  EXPECT_EQ(block.View(), "ab");
  BlockTrimBitClear(block = "xx12a3b", cbDigit);
  EXPECT_EQ(block.View(), "12a3");
}

TEST(Block, ChangesInPlace) {
  TWritable digits("a1b2");
  BlockRemoveBitClear(digits.block, cbDigit);
  EXPECT_EQ(digits.block.View(), "12");
  // The bytes freed at the end are blanked here, whereas BlockRemoveChars below leaves the old
  // tail: "a-b-c" becomes "abc" followed by the untouched "-c".
  EXPECT_EQ(digits.bytes, "12  ");

  TWritable removed("a-b-c");
  BlockRemoveChars(removed.block, "-");
  EXPECT_EQ(removed.block.View(), "abc");
  EXPECT_EQ(removed.bytes, "abc-c");
  // 1 + 3 goes past the length of 3, so nothing is deleted.
  BlockDelete(removed.block, 1, 3);
  EXPECT_EQ(removed.block.View(), "abc");
  BlockDelete(removed.block, 1, 1);
  EXPECT_EQ(removed.block.View(), "ac");

  TWritable folded("\xC9t\xE9|");
  BlockToLowerNoAccent(folded.block);
  EXPECT_EQ(folded.bytes, "eteI");
}

TEST(Block, StringsWithReplacedText) {
  // The search goes on behind the inserted text, so replacing "a" by "aa" comes to an end. Matches
  // are taken from the left: "aaa" gives "b" for the first two and keeps the last "a".
  const struct {
    const char *text, *old, *replacement, *result;
  } tests[] = {{"a.a.a", "a", "aa", "aa.aa.aa"},
               {"aaa", "aa", "b", "ba"},
               {"Abc", "a", "x", "Abc"},
               {"abc", "", "x", "abc"},
               {"abc", "abc", "", ""}};
  for (const auto &test : tests) {
    std::string text = test.text;
    StrReplace(text, test.old, test.replacement);
    EXPECT_EQ(text, test.result);
  }
  std::string lower = "\xC9T\xC9";
  // Source and target may be the same string.
  StrToLower(lower, lower);
  EXPECT_EQ(lower, "\xE9t\xE9");
}

TEST(Block, CountsByClass) {
  EXPECT_EQ(BlockBitCount("12a34", cbDigit), 4);
  EXPECT_EQ(BlockLeftBitCount("12a345", cbDigit), 2);
  EXPECT_EQ(BlockRightBitCount("12a345", cbDigit), 3);
  // The star is let through as a wildcard though it isn't a digit.
  EXPECT_TRUE(BlockTestAllBitSetWild("1*2", cbDigit));
  EXPECT_TRUE(BlockTestAllBitClear("abc", cbDigit));
  EXPECT_FALSE(BlockTestAllBitClear("ab1", cbDigit));
}

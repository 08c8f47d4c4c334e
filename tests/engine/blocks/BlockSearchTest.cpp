/*
 * Checks the functions that find, count and cut text inside a block. Many cutters hand out a piece
 * and shorten the source to what remains, so that repeated calls walk through a text, and the
 * tables compare both halves. What comes back when nothing is found differs from function to
 * function: an empty block, a null one or the whole text.
 */
#include "engine/blocks/BlockSearch.h"
#include <gtest/gtest.h>

TEST(BlockSearch, Positions) {
  // The length 0 decides, not the byte behind the pointer.
  EXPECT_EQ(BlockChrPos(TBlock("a", 0), 'a'), -1);
  EXPECT_EQ(BlockLastCharPos("a.b.c", '.'), 3);
  EXPECT_TRUE(BlockContainBuf("abc", "", 0));
  EXPECT_FALSE(BlockContainStr("abc", ""));
  const struct {
    const char *text, *needle;
    // Positions expected from three searches: folded ignores case and accents, exact compares
    // bytes, and wild also lets "~" stand for one character and takes a bar for an I. An empty
    // needle is found at 0 by the exact search and not by the others.
    int32_t folded, exact, wild;
  } tests[] = {
      {"un CAF\xC9", "cafe", 3, -1, 3}, {"aab", "ab", 1, 1, 1},  {"abc", "", -1, 0, -1}, {"ab", "abc", -1, -1, -1},
      {"a9c a-c", "a~c", -1, -1, 0},    {"x|y", "I", -1, -1, 1}, {"|", "|", 0, 0, 0}};
  for (const auto &test : tests) {
    EXPECT_EQ(BlockStrPos(test.text, test.needle), test.folded) << test.needle;
    EXPECT_EQ(BlockCaseStrPos(test.text, test.needle), test.exact) << test.needle;
    EXPECT_EQ(BlockStrPosWild(test.text, test.needle), test.wild) << test.needle;
  }
}

TEST(BlockSearch, Counts) {
  // Matches don't overlap: "aa" is counted at 0 and 2, not at 1.
  EXPECT_EQ(BlockStrCount("aaaa", "aa"), 2);
  EXPECT_EQ(BlockStrCount("aaaaa", "AA"), 2);
  EXPECT_EQ(BlockStrCount("abc", ""), 0);
  EXPECT_EQ(BlockCharCount("a,b,c", ','), 2);
  // Counts different characters: a, b and c.
  EXPECT_EQ(BlockCountChars("abcab"), 3);
  EXPECT_EQ(BlockSameCharCount("abcd", "ABx"), 2);
  EXPECT_EQ(BlockWordCount(" one, two\xA0three. "), 3);
}

TEST(BlockSearch, CommonEnds) {
  TBlock common;
  BlockCommonLeft("Jean-Paul", "jeanne", common);
  EXPECT_EQ(common.View(), "Jean");
  const TBlock user = "jsmith";
  // The two texts end differently: what is sought is the end of the first that also occurs in the
  // second. With none, the result is an empty block at the end of the first text, six bytes in,
  // not a null one.
  BlockCommonRight(user, "smithson", common);
  EXPECT_EQ(common.View(), "smith");
  BlockCommonRight(user, "dupont", common);
  EXPECT_TRUE(common.Len == 0 && common.Ptr == user.Ptr + 6);
}

TEST(BlockSearch, CutsBeforeACharacterOrText) {
  const struct {
    const char *source;
    // With keep the delimiter stays at the head of the rest. Without any delimiter the whole text
    // is the piece and the source becomes empty.
    bool keep;
    const char *before, *rest;
  } tests[] = {{"key = value", false, "key", "value"},
               {"key=value", true, "key", "=value"},
               {" novalue ", false, "novalue", ""},
               {"=", false, "", ""}};
  for (const auto &test : tests) {
    TBlock source = test.source, before;
    BlockBeforeChar(source, '=', true, before, test.keep);
    EXPECT_EQ(before.View(), test.before);
    EXPECT_EQ(source.View(), test.rest);
  }
  TBlock source = "a<BR> b", before;
  EXPECT_TRUE(BlockBeforeStr(source, before, "<br>"));
  EXPECT_EQ(before.View(), "a");
  EXPECT_EQ(source.View(), " b");
  EXPECT_FALSE(BlockBeforeStr(source, before, "<br>"));
  // A failed cut clears the source too, down to its pointer.
  EXPECT_FALSE(source.Ptr);
  source = "a -> b";
  BlockBeforeBlock(source, TBlock("->"), true, before, false);
  EXPECT_EQ(before.View(), "a");
  EXPECT_EQ(source.View(), "b");
}

TEST(BlockSearch, PartsAroundTheFirstAndLast) {
  TBlock part;
  BlockAfterChar("a: b: c", ':', true, part);
  EXPECT_EQ(part.View(), "b: c");
  BlockAfterStr("abc", "x", true, part);
  EXPECT_FALSE(part.Ptr);
  // Without a dot both functions give the whole text, so the piece alone doesn't tell that the dot
  // is missing.
  const struct {
    const char *text;
    bool keep;
    const char *before, *after;
  } tests[] = {{"a.b.c", false, "a.b", "c"}, {"a.b.c", true, "a.b.", ".c"}, {"abc", false, "abc", "abc"}};
  for (const auto &test : tests) {
    BlockBeforeLastChar(test.text, '.', test.keep, part);
    EXPECT_EQ(part.View(), test.before);
    BlockAfterLastChar(test.text, '.', test.keep, part);
    EXPECT_EQ(part.View(), test.after);
  }
  EXPECT_TRUE(BlockBeetween("a <b> c", part, '<', '>'));
  EXPECT_EQ(part.View(), "b");
  EXPECT_FALSE(BlockBeetween("a <b", part, '<', '>'));
  EXPECT_FALSE(part.Ptr);
  TBlock name = "report.final.pdf";
  BlockSplitFileNameExt(name, part);
  EXPECT_EQ(name.View(), "report.final");
  EXPECT_EQ(part.View(), "pdf");
  BlockSplitFileNameExt(name = "readme", part);
  EXPECT_EQ(name.View(), "readme");
  EXPECT_FALSE(part.Ptr);
}

TEST(BlockSearch, DelimitersInQuotesOrEscaped) {
  TBlock source = "a=\"x;y\";b", before;
  BlockBeforeUnquotedChar(source, ';', false, before);
  EXPECT_EQ(before.View(), "a=\"x;y\"");
  EXPECT_EQ(source.View(), "b");
  // The apostrophe opens a quote that never closes, so the semicolon after it doesn't cut.
  source = "it's; a";
  BlockBeforeUnquotedChar(source, ';', false, before);
  EXPECT_EQ(before.View(), "it's; a");
  source = "a\\,b,c";
  BlockBeforeUnescapedChar(source, ',', '\\', before, false);
  EXPECT_EQ(before.View(), "a\\,b");
  EXPECT_EQ(source.View(), "c");
  // The delimiter is the first byte, with nothing before it that could escape it.
  source = ",a";
  BlockBeforeUnescapedChar(source, ',', '\\', before, false);
  EXPECT_EQ(before.View(), "");
  EXPECT_EQ(source.View(), "a");
}

TEST(BlockSearch, CutsByClass) {
  // Leading digits are skipped, then "ab" runs up to the next digit, which stays in the source.
  TBlock source = "12ab34", part;
  BlockBeforeBitSet(source, cbDigit, true, part);
  EXPECT_EQ(part.View(), "ab");
  EXPECT_EQ(source.View(), "34");
  source = "\"a b\" c";
  BlockBeforeUnquotedBitSet(source, cbBlank, true, part);
  EXPECT_EQ(part.View(), "\"a b\"");
  source = "34x";
  EXPECT_TRUE(BlockFirstBitWord(source, part, cbDigit));
  EXPECT_EQ(part.View(), "34");
  EXPECT_FALSE(BlockFirstBitWord(source, part, cbDigit));
  source = "ab 12 cd ";
  BlockAfterLastBitSet(source, cbBlank, true, part);
  EXPECT_EQ(part.View(), "cd");
  EXPECT_EQ(source.View(), "ab 12 ");
  // The "x" after the last digits ends up in neither the piece nor the source.
  source = "ab12x";
  BlockAfterLastBitClear(source, cbDigit, true, part);
  EXPECT_EQ(part.View(), "12");
  EXPECT_EQ(source.View(), "ab");
  EXPECT_TRUE(BlockBeforeSetofChars(source = "a;b", part, ",;", false));
  EXPECT_EQ(source.View(), ";b");
}

TEST(BlockSearch, Lines) {
  const struct {
    // BlockFirstLine takes one break at a time, with "\r\n" and "\n\r" counting as one each and a
    // lone "\r" as text. BlockNextLine swallows the whole run of breaks. exBlockLastLine cuts from
    // the end, so a closing break gives an empty line.
    void (*cut)(TBlock &, TBlock &);
    const char *source, *line, *rest;
  } tests[] = {
      {BlockFirstLine, "a\rb\nc", "a\rb", "c"},
      {BlockFirstLine, "a\n\rb", "a", "b"},
      {BlockFirstLine, "a\r\n\r\nb", "a", "\r\nb"},
      {BlockFirstLine, "a", "a", ""},
      {BlockFirstLine, "\r\n", "", ""},
      {BlockNextLine, "x\r\r\n\ry", "x", "y"},
      {BlockNextLine, "x\r", "x\r", ""},
      {exBlockLastLine, "l1\r\nl2", "l2", "l1"},
      {exBlockLastLine, "l1\r\n", "", "l1"},
      {exBlockLastLine, "\rl1", "\rl1", ""},
  };
  for (const auto &test : tests) {
    TBlock source = test.source, line;
    test.cut(source, line);
    EXPECT_EQ(line.View(), test.line) << test.source;
    EXPECT_EQ(source.View(), test.rest) << test.source;
  }
}

TEST(BlockSearch, Words) {
  TBlock source = "   ", word;
  EXPECT_EQ(BlockFirstAtom(source, word, cbBlank), 0);
  EXPECT_TRUE(word.Len == 0 && source.Len == 0);
  source = " hello, world";
  EXPECT_EQ(BlockFirstWord(source, word), ',');
  EXPECT_EQ(word.View(), "hello");
  // At the end of the text there is no delimiter to return, so the last character of the word
  // comes back; 0 means that no word was left.
  EXPECT_EQ(BlockFirstWord(source, word), 'd');
  EXPECT_EQ(word.View(), "world");
  EXPECT_EQ(BlockFirstWord(source, word), 0);
  source = "..a.b";
  EXPECT_EQ(BlockFirstCharAtom(source, '.', word), '.');
  EXPECT_EQ(word.View(), "a");
  EXPECT_EQ(source.View(), "b");
}
TEST(BlockSearch, FindsTextsAnywhereInLongOnes) {
  const std::pair<const char *, const char *> table[] = {
      {"Caf\xE9", "cafe"}, {"a|b", "a|b"}, {"x", "X"}, {"N\xD8RD", "n0rd"}, {"\xDF-", "\xDF-"}};
  for (const auto &[written, sought] : table)
    for (int32_t place = 0; place < 50; ++place) {
      std::string text(50, 'e');
      text.insert(static_cast<size_t>(place), written);
      EXPECT_EQ(BlockStrPos(text, sought), place) << sought;
      // The same bytes, cut short just before the needle: a search that read past the length would
      // still find it.
      EXPECT_EQ(BlockStrPos(TBlock(text.data(), place), sought), -1) << sought;
    }
}

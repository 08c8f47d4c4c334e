/*
 * Runs tables of texts through the matchers, from plain wildcards to disguised keywords, then
 * through the recognisers for numbers, network and mail addresses, and a few byte helpers. A
 * keyword match answers with a bit mask, where 0 means no match. Functions that cut text are
 * checked both for the piece taken and for what stays in the source.
 */
#include "engine/blocks/BlockMatch.h"
#include <cstring>
#include <gtest/gtest.h>

TEST(BlockMatch, Wildcards) {
  // BlockMatch gives a star its meaning at either end of the pattern; inside, as in "a*c", it is
  // an ordinary character. BlockMatchPattern also takes it inside, where it may stand for nothing
  // ("ac"), ignores blanks around the text, and lets an empty pattern match an empty text.
  const struct {
    const char *text, *pattern;
    bool ends, inside; // BlockMatch, BlockMatchPattern
  } tests[] = {{"", "*", true, true},        {"ABC", "ab*", true, true},    {"abc", "*bc", true, true},
               {"abcd", "*BC*", true, true}, {"abc", "a*c", false, true},   {"ac", "a*c", false, true},
               {"a*c", "a*c", true, true},   {" abc ", "abc", false, true}, {"abc", "ab", false, false},
               {"abc", "", false, false},    {"", "", false, true}};
  for (const auto &test : tests) {
    EXPECT_EQ(BlockMatch(test.text, test.pattern), test.ends) << test.text << " " << test.pattern;
    EXPECT_EQ(BlockMatchBuf(test.text, test.pattern, static_cast<int32_t>(std::strlen(test.pattern))), test.ends);
    EXPECT_EQ(BlockMatchPattern(test.text, test.pattern), test.inside) << test.text << " " << test.pattern;
  }
  TBlock item;
  // Empty items between delimiters aren't counted, so "news*" has index 1, and item receives the
  // pattern that matched.
  EXPECT_EQ(BlockMatchWord2("newsletter", ",, spam , news*,x", cbBlank | cbComma, item), 1);
  EXPECT_EQ(item.View(), "news*");
  EXPECT_EQ(BlockMatchWord("other", "spam,news*", cbComma), -1);
}

TEST(BlockMatch, DisguisedKeywords) {
  // koFinalS isn't part of these tolerances: "casinos" gives 0 until it is added.
  const uint32_t all = koTolerances;
  const struct {
    const char *text, *keyword;
    // Bit 0x1 says that the keyword matched, the others what was forgiven: "cas1no" gives 0x11,
    // 0x1 for the match and 0x10 for the look-alike. A bar depends on what follows: in "cas|ino"
    // it is skipped as a stray sign (0x101), in "cas|no" it stands for the missing i (0x11).
    uint32_t options, result;
  } tests[] = {
      {"cas1no", "casino", koLookAlike, 0x11},
      {"casinno", "casino", koDoubledLetter, 0x201},
      {"csaino", "casino", koSwap, 0x21},
      {"cas1no", "casino", all, 0x11},
      {"casinno", "casino", all, 0x201},
      {"csaino", "casino", all, 0x21},
      {"casxino", "casino", all, 0x41},
      {"casno", "casino", all, 0x81},
      {"c^a`sino", "casino", 0, 0x101},
      {"cas|ino", "casino", koLookAlike, 0x101},
      {"cas|no", "casino", koLookAlike, 0x11},
      {"casinooo", "casino", all, 0x201},
      {"casinox", "casino", all, 0x401},
      {"casino-club", "casino", all, 0x1},
      {"casino|", "casino", 0, 0x1},
      {"casinos", "casino", all, 0},
      {"casinos", "casino", all | koFinalS, 0x1},
      {"casino's", "casino&", 0, 0x1},
      {"CASINO", "casino", 0, 0x1},
      {"CAS\xCDNO", "casino", koReportAccent, 0x1001},
      {"cas1no", "casino", 0, 0},
      {"CAStINO", "casino", koSwap, 0x41}, // one small letter among capitals
      {"casino", "cas~no", 0, 0x1},
      {"casino", "ca\\sino", 0, 0x1},
      {"win1,000euros", "win#euros", 0, 0x1},
      {"winOOOeuros", "win#euros", 0, 0x11},
      {"wineuros", "win#euros", 0, 0},
      {"", "casino", all, 0},
      {"x", "&&", all, 0},
  };
  for (const auto &test : tests)
    EXPECT_EQ(BlockCompareKeyword(test.text, test.keyword, test.options), test.result)
        << test.text << " " << test.keyword;
}

TEST(BlockMatch, KeywordsWithWildcards) {
  const struct {
    const char *text, *keyword;
    // "ma" fails because the text ends before the fixed part "mail" is complete.
    uint32_t result;
  } tests[] = {{"cas1nos", "casino*", 0x11},
               {"e-mail", "*mail", 1},
               {"e-m-a-i-l", "*mail", 1},
               {"my-CASINO-club", "*casino*", 1},
               {"viagra", "vi*ra", 1},
               {"viagra", "vi*rx", 0},
               {"ma", "*mail*", 0},
               {"e-mail", "e-m*l", 1},
               {"abc", "*", 1}};
  for (const auto &test : tests)
    EXPECT_EQ(BlockMatchKeyword(test.text, test.keyword, koLookAlike), test.result) << test.text << " " << test.keyword;
}

TEST(BlockMatch, AKeywordGoesOnInTheNextWord) {
  TBlockList words;
  for (const char *word : {"buy", "cas", "ino", "now"}) words.AddBlock(word, false, false);
  // The index is both input and output: "cas" at 1 joins "ino" at 2 to make "casino", and the
  // index moves to 2, the last word used.
  int32_t index = 1;
  EXPECT_EQ(BlockMatchKeyword(words[1], "casino", koNextWord, &index, &words), 1u);
  EXPECT_EQ(index, 2);
  index = 1;
  EXPECT_EQ(BlockMatchKeyword(words[1], "casimir", koNextWord, &index, &words), 0u);
  EXPECT_EQ(index, 1) << "a word that isn't part of a match stays to be looked at";
  // "now" is the last entry, so there is no next word to go on with.
  index = 3;
  EXPECT_EQ(BlockMatchKeyword(words[3], "nowhere", koNextWord, &index, &words), 0u);
}

TEST(BlockMatch, SpelledOutWords) {
  // A word counts as spelled out when separators stand between its letters, so plain "vip" fails
  // both tests. An empty word passes both.
  const struct {
    const char *text, *word;
    bool begins, contains;
  } tests[] = {{"V.I.P", "vip", true, true},   {"vip", "vip", false, false}, {"a v.i.p", "vip", false, true},
               {"v.i.x", "vip", false, false}, {"", "vip", false, false},    {"x", "", true, true}};
  for (const auto &test : tests) {
    EXPECT_EQ(BlockBeginBySpacedWord(test.text, test.word, "."), test.begins) << test.text;
    EXPECT_EQ(BlockContainSpacedWord(test.text, test.word, "."), test.contains) << test.text;
  }
}

TEST(BlockMatch, Numbers) {
  const struct {
    const char *text;
    // 7 is the fallback for a text that doesn't begin with a number. Digits are read up to the
    // first other character, and 2147483648, one above the largest int32_t, wraps to INT32_MIN.
    int32_t value;
  } numbers[] = {{"-", 7}, {"-12ab", -12}, {"+5", 5}, {"x1", 7}, {"", 7}, {"2147483648", INT32_MIN}, {"-0", 0}};
  for (const auto &test : numbers) EXPECT_EQ(BlockToInt(test.text, 7), test.value) << test.text;
  EXPECT_TRUE(IsBlockNumeric("-1,5", true, true));
  EXPECT_TRUE(IsBlockNumeric("-", true, false));
  EXPECT_FALSE(IsBlockNumeric("1.5", true, false));
  EXPECT_FALSE(IsBlockNumeric("", true, true));
  // A character that isn't a hex digit still takes a place as zero: 0x1, 0x1F, then 0x1F0.
  EXPECT_EQ(BlockToHexa("1fG"), 0x1F0u);
  EXPECT_EQ(BlockToHexa("\xC1"), 0u);
  // Hexadecimal here needs both a letter and a digit: "17" and "ab" are refused.
  const struct {
    const char *text;
    bool hexa, octal;
  } shapes[] = {{"1a", true, false},  {"1aB", false, false}, {"17", false, true},
                {"ab", false, false}, {"18", false, false},  {"", false, false}};
  for (const auto &test : shapes) {
    EXPECT_EQ(isBlockTrueHexa(test.text), test.hexa) << test.text;
    EXPECT_EQ(IsBlockOctal(test.text), test.octal) << test.text;
  }
}

TEST(BlockMatch, NetworkAddresses) {
  EXPECT_TRUE(IsBlockIpNumber(" 10.0.0.1:25 "));
  EXPECT_FALSE(IsBlockIpNumber("10.0.0"));
  EXPECT_TRUE(IsBlockIpV6("IPv6:2001:db8::1"));
  EXPECT_FALSE(IsBlockIpV6("ipv6:1:2"));
  // The last part takes at most three digits, so "1.2.3.1234" leaves "4". When no address is
  // found, the source stays as it was and ip is empty.
  const struct {
    const char *text;
    bool found;
    const char *ip, *rest;
  } tests[] = {{"1.2.3.4abc", true, "1.2.3.4", "abc"},
               {"300.1.1.1", false, "", "300.1.1.1"},
               {"1.2.3.1234", true, "1.2.3.123", "4"},
               {"1.2.3", false, "", "1.2.3"}};
  for (const auto &test : tests) {
    TBlock source = test.text, ip;
    EXPECT_EQ(BlockBeginByIp(source, ip), test.found) << test.text;
    EXPECT_EQ(ip.View(), test.ip);
    EXPECT_EQ(source.View(), test.rest);
  }
}

TEST(BlockMatch, MailAddresses) {
  // The strict check wants something before the @ and after the last dot. The other lets "@b.c"
  // and "a@b." pass and accepts blanks and an @ inside a quoted local part.
  const struct {
    const char *text;
    bool strict, quoted;
  } tests[] = {{"a@b.c", true, true},     {"@b.c", false, true},     {"a@b.", false, true},
               {"a@bc", false, false},    {"a@b@c.d", false, false}, {"\"a @ b\"@c.de", false, true},
               {"a b@c.d", false, false}, {"abc", false, false},     {"", false, false},
               {"o'b@c.de", true, true}};
  for (const auto &test : tests) {
    EXPECT_EQ(asm_IsBlockEmail(test.text), test.strict) << test.text;
    EXPECT_EQ(IsBlockEmail(test.text), test.quoted) << test.text;
  }
  const struct {
    const char *text, *address, *name;
    // True just when the name stood in quotes. Without an address the whole text becomes the name.
    bool quoted;
  } parsed[] = {{"Ann Lee <ann@x.org>", "ann@x.org", "Ann Lee", false},
                {"ann@x.org (Ann Lee)", "ann@x.org", "Ann Lee", false},
                {"\"Lee, Ann\" <ann@x.org>", "ann@x.org", "Lee, Ann", true},
                {"ann@x.org", "ann@x.org", "", false},
                {"Ann Lee", "", "Ann Lee", false},
                {"ann)", "", "ann)", false},
                {"", "", "", false}};
  for (const auto &test : parsed) {
    TBlock address, name;
    EXPECT_EQ(ParseBlockEmail(test.text, address, name), test.quoted) << test.text;
    EXPECT_EQ(address.View(), test.address);
    EXPECT_EQ(name.View(), test.name);
  }
}

TEST(BlockMatch, Bytes) {
  // The literal is split because a hex escape takes in every hex digit that follows: "\xE9ab"
  // would be one escape.
  std::string text = "c\xE9"
                     "ab";
  BlockSortChars(text);
  EXPECT_EQ(text, "abc\xE9");
  // At 8192 bytes the text is left unsorted, so the "a" stays at the end instead of moving to the
  // front.
  std::string tooLong(8192, 'b');
  tooLong.back() = 'a';
  BlockSortChars(tooLong);
  EXPECT_EQ(tooLong.back(), 'a');
  TBlock reversed;
  BlockReverse(text, reversed);
  EXPECT_EQ(reversed.View(), "\xE9"
                             "cba");
  // Entries are two bytes wide and ascend by unsigned byte value, which puts "\xE9\xE9" last.
  const char table[] = "aabbdd\xE9\xE9";
  for (const char *key : {"aa", "bb", "dd", "\xE9\xE9"}) EXPECT_TRUE(BlockBinarySearch(key, table, 4, 2)) << key;
  EXPECT_FALSE(BlockBinarySearch("cc", table, 4, 2));
  EXPECT_FALSE(BlockBinarySearch("aa", table, 0, 2));
}

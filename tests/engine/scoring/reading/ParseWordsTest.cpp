/*
 * Checks how text is split into words, and what is counted or rewritten on the way. GetNextWord
 * takes one word at a time off the front of a block; ParseBlockWords and ParseLinesWords collect
 * them in lists, for a text or line by line. Some of these functions change the text in place and
 * keep its length, so that blocks pointing into it stay valid. The tests look at the changed
 * strings as well as at the results.
 */
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/words/WordSplit.h"
#include <gtest/gtest.h>

namespace {

std::string Join(const TBlockList &list) {
  std::string result;
  for (TBlock block : list) result.append(block.View()).append(";");
  return result;
}

} // namespace

// Every word is written with the number of its kind. A single digit stays with its letter, 5x, but
// 42x is parted. A file path keeps the comma behind it, an address loses its final point and its
// mailto.
TEST(ParseWords, TellsWordsApart) {
  const struct {
    const char *Text, *Words;
  } cases[] = {
      {"12,5 +3 5x 5% 42x", "5[12,5]5[3]1[5x]5[5]1[%]5[42]1[x]"},
      {"$5", "5[$]5[5]"},
      {"C:\\dir\\file.txt, a:b.", "4[C:\\dir\\file.txt,]1[a]1[b]"},
      {"site.fr. www.x y.co", "3[site.fr]3[www.x]1[y]1[co]"},
      {"(joe@a.org) a@@b.c @a.b", "2[joe@a.org]1[a@@b]1[c]1[@a]1[b]"},
      {"mailto:joe@a.org", "2[joe@a.org]"},
      {"l'id\xE9"
       "e anti-spam",
       "1[l]1[id\xE9"
       "e]1[anti]1[spam]"},
      {" -- ", ""},
  };
  for (const auto &c : cases) {
    std::string words;
    TBlock text(c.Text), word;
    for (TWordKind kind = GetNextWord(text, word); kind != wkNone; kind = GetNextWord(text, word))
      words.append(std::to_string(kind)).append("[").append(word.View()).append("]");
    EXPECT_EQ(words, c.Words) << c.Text;
  }
}

// A "/" parts the words as written from the pieces of merged ones. BuyNowCheap adds Buy, Now and
// Cheap behind it, while NASA, all capitals, adds nothing. Addresses go into both lists.
TEST(ParseWords, SplitsMergedWords) {
  TBlockList words, emails;
  ParseBlockWords("BuyNowCheap NASA mcDonald joe@a.org", words, &emails);
  EXPECT_EQ(Join(words), "BuyNowCheap;NASA;mcDonald;joe@a.org;/;Buy;Now;Cheap;/;mc;Donald;");
  EXPECT_EQ(Join(emails), "joe@a.org;");
  words.Clear();
  words.AddStr("anti-spam", false, false);
  ParseDashWords(words);
  EXPECT_EQ(Join(words), "anti-spam;/;anti;spam;");
}

TEST(ParseWords, TellsWhatLinesAreMadeOf) {
  std::vector<std::string> lines = {"12 13",
                                    "http://a.b/",
                                    "!%CID%!",
                                    "!%IMG%! !%IMG%!",
                                    "joe@a.org",
                                    "c:\\a.txt",
                                    "",
                                    "one two 3",
                                    "a b c d e f g",
                                    "a b c d e f g h i j",
                                    "!%IMG%! one",
                                    "It costs US$500, or 200,000 in all"};
  TBlockList blocks, words;
  blocks.LoadFromStrings(lines);
  // Index 6 is the place of the empty string in lines. The twelve characters expected below leave
  // room for only one of the two.
  blocks.InsertBlock(6, TBlock(), false, true);
  std::string kinds;
  ParseLinesWords(blocks, words, nullptr, kinds);
  // One character for each line: a letter for lines of one sort, such as N for numbers alone,
  // otherwise a measure of the words, 3 for three and a letter for many. An image mark doesn't
  // count as a word.
  EXPECT_EQ(kinds, "NUEIMF03AB1A");
  // The line was rewritten through its block, with spaces filling the gaps: US$500 and "$  500"
  // are both six bytes long.
  EXPECT_EQ(lines.back(), "It costs $  500, or  %%0%%  in all");
}

// The list stops at 4096 entries without an error, so a caller can't take it as complete.
TEST(ParseWords, StopsAtManyWords) {
  std::string text;
  for (int i = 0; i < 5000; ++i) text += "aB ";
  TBlockList words;
  ParseBlockWords(text, words, nullptr);
  EXPECT_EQ(words.Count(), 4096);
}

// The score is the length of the run: five e in freeeeed. A run at the very end scores 0.
TEST(ParseWords, CountsRepeatedLetters) {
  EXPECT_EQ(RepeatedLetterScore("freeeeed", 3), 5);
  EXPECT_EQ(RepeatedLetterScore("freeeee", 3), 0);
  EXPECT_EQ(RepeatedLetterScore("www.xxxa", 3), 0);
  TBlockList words;
  for (std::string_view word : {"freeeeed", "good", "aaab", "0aaaabbbbc", "/", "freeeeed"})
    words.AddStr(word, false, false);
  // The 1 leaves no room for counting freeeeed twice, once before and once behind the "/".
  EXPECT_EQ(CountListWords(words, 3), 1);
}

// Signs that draw a letter become that letter, and 0xAF fills the bytes left over: the three of
// |-| become H and two fillers. Lower case behind |-| prevents this, capitals don't.
TEST(ParseWords, ReadsDrawnLetters) {
  const struct {
    const char *Drawn, *Read;
  } cases[] = {
      {"|-|OT", "H\xAF\xAFOT"},
      {"|-|ot", "|-|ot"},
      {"|-|", "H\xAF\xAF"},
      {"\\/\\/in", "W\xAF\xAF\xAFin"},
      {"\\/IP", "V\xAFIP"},
      {"F!ne!", "F|ne!"},
      {":Date", "\xAF"
                "Date"},
      {"|\\|O", "N\xAF\xAFO"},
      {"|_OAN", "L\xAFOAN"},
      {"E<>TRA", "EX\xAFTRA"},
      {"VV", "VV"},
      {"", ""},
  };
  for (const auto &c : cases) {
    std::string text = c.Drawn;
    CheckForgedChars(text);
    EXPECT_EQ(text, c.Read) << c.Drawn;
  }
  // VV is also an ordinary pair of letters, so it is read as W only when the flag asks for it.
  std::string text = "VVin";
  CheckForgedChars(text, true);
  EXPECT_EQ(text, "W\xAFin");
}

TEST(ParseWords, SignsCharacters) {
  std::string counts, presence;
  GetBlockCharAdn(std::string(100, 'a') + "bb !", counts, presence);
  ASSERT_EQ(counts.size(), 95u);
  // Position is the character code less 32, which gives 95 places for the printable characters.
  // The space and ! occur once, b twice, and the 100 a are held at z, the highest digit.
  EXPECT_EQ(counts.substr(0, 2) + counts.substr('a' - 32, 3), "11z20");
  EXPECT_EQ(presence.substr(0, 3) + presence.substr('a' - 32, 3), "xx0xx0");
}

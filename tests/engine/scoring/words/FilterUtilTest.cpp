/*
 * Checks the heuristics that separate random-looking words, hosts and mail addresses from ordinary
 * ones. Most tests run tables whose neighbouring rows differ in one detail, so a shifted limit
 * fails on the row that marks it. Two tests measure rates instead: few hits in the installed word
 * lists, many among generated letters. The two pull against each other, since loosening the
 * judgement helps one and harms the other.
 */
#include "engine/scoring/words/FilterUtil.h"
#include <fstream>
#include <gtest/gtest.h>
#include <random>

namespace {

// A text of three letters holds exactly one trigram, so a count of 1 means that it is in the
// table.
bool IsMarked(TBlock trigram) { return CountTrigramsDefault(trigram, OrdinaryTrigrams, true) == 1; }

int Shorter(TBlock text) {
  int32_t total;
  return CountRandomWords(text, total) * 100 + total;
}

} // namespace

TEST(FilterUtil, KnowsTheTrigramsOfOrdinaryWords) {
  int marked = 0;
  for (int a = 1; a <= 26; ++a)
    for (int b = 1; b <= 26; ++b)
      for (int c = 1; c <= 26; ++c) marked += OrdinaryTrigrams.Has(a, b, c);
  // Pins the table's contents: 7725 of the 26 * 26 * 26 = 17576 possible trigrams. An accidental
  // change in the table shows here even when the samples below still pass.
  EXPECT_EQ(marked, 7725);
  for (const char *text : {"the", "ING", "ion"}) EXPECT_TRUE(IsMarked(text)) << text;
  for (const char *text : {"qzx", "xqj", "kqw"}) EXPECT_FALSE(IsMarked(text)) << text;
  // Four from qzxqzx (qzx, zxq, xqz, qzx) and one from the last qzx. The dash and the digit break
  // the run, so qz1 gives none, and repeats count again.
  EXPECT_EQ(CountOddTrigrams("qzxqzx-qz1qzx"), 5);
  EXPECT_EQ(CountTrigrams("qzxqzx", OrdinaryTrigrams, "QZX", false), 0);
  THashCount different;
  CountUnmarkedTrigrams("qzxqzx", different, OrdinaryTrigrams);
  // Here the repeated qzx counts once, which leaves qzx, zxq and xqz.
  EXPECT_EQ(different.Count(), 3);
}

TEST(FilterUtil, TellsRandomWords) {
  const std::pair<const char *, bool> table[] = {
      {"xqjkqw", true},
      {"bonjour", false},
      {"1234567890123456", true},
      {"123456789012345", false},
      {"xqjkqw/", false},
      {"www.xqjkqw", false},
      {"xqjkqw.html", false},
      {"xqjkqw.h", true},
      {"abcdel5", true},
      {"abcde-5", true},
      {"a-cdel4", true},
      {"abcdel4", false},
      {"\"xqjkqw\",", true},
      {"xqjk\xE9qw", false},
      {"x1a2b3c4d5", true},
      {"x1a2b3c", false},
      {"xqjkqw@x.fr", false},
      {"--xqjkqw", false},
      {"", false},
      {"qzx", false},
      {"abcdefghijl10", true},
      {"xqj\\\\kqw", false},
  };
  for (const auto &[word, random] : table) EXPECT_EQ(isRandomString(word), random) << word;
  // Both results in one number: two random words, times 100, plus their 6 + 7 = 13 characters.
  EXPECT_EQ(Shorter("hello xqjkqw and kqwxqjx there"), 200 + 13);
}

TEST(FilterUtil, TakesOrdinaryWordsForOrdinary) {
  for (const char *list : {"american-english", "french", "ngerman", "spanish"}) {
    std::ifstream file(std::string("/usr/share/dict/") + list);
    // The skip leaves the whole test, so lists after the first one that isn't installed aren't
    // read either.
    if (!file) GTEST_SKIP() << "The word list " << list << " isn't installed";
    int words = 0, random = 0;
    for (std::string word; std::getline(file, word); ++words) random += isRandomString(word);
    // Fewer than one word in a thousand may be taken for random. An empty list fails too, as 0
    // isn't less than 0.
    EXPECT_LT(random * 1000.0, words) << list;
    RecordProperty(list, random);
  }
}

TEST(FilterUtil, TakesRandomLettersForRandom) {
  // A fixed seed and a plain remainder give the same words with every standard library; the
  // results of std::uniform_int_distribution may differ between them.
  std::mt19937 numbers(1);
  int random = 0;
  for (int i = 0; i < 10000; ++i) {
    std::string word(10, 'a');
    for (char &c : word) c = static_cast<char>('a' + numbers() % 26);
    random += isRandomString(word);
  }
  EXPECT_GT(random, 8000);
}

TEST(FilterUtil, CountsEdgesAndLetters) {
  // The four changes between letter and digit (B1, 1c, c2, 2D) give 2, not 4. Only aB is a change
  // of case, since digits part the other letters.
  const TEdges edges = EdgeCount("aB1c2D-3");
  EXPECT_EQ(edges.Digits, 3);
  EXPECT_EQ(edges.CaseChanges, 1);
  EXPECT_EQ(edges.DigitLetter, 2);
  EXPECT_EQ(HighCharCount("\xE9\xE9\xE9\xE9\xE9\xE9\xE9\xE9\xE9\xE9"), 0);
  // The literal is split because a hex escape takes in all hex digits that follow, and a and b are
  // such digits.
  EXPECT_EQ(HighCharCount("\xE9\xEA"
                          "aaaaabbbbb"),
            50);
}

TEST(FilterUtil, TellsRandomHosts) {
  // The label xqjkqw makes a host random when Http is set, the Tld is com and the label stands
  // before Domain. The rows after the first take these conditions away in turn. The last row shows
  // that brackets count even inside Domain.
  const struct {
    bool Http;
    const char *Host, *Tld, *Domain;
    bool Random;
  } table[] = {
      {true, "xqjkqw.shop.com", "com", "shop.com", true},
      {true, "news.shop.com", "com", "shop.com", false},
      {false, "xqjkqw.shop.com", "com", "shop.com", false},
      {true, "xqjkqw.shop.fr", "fr", "shop.fr", false},
      {true, "www.xqjkqw.com", "com", "xqjkqw.com", false},
      {true, "trkxqjkqw.shop.com", "com", "shop.com", false},
      {true, "a1b.c2d.e3f4g.shop.com", "com", "shop.com", false},
      {true, "x1y.x2y.x3y.shop.com", "com", "shop.com", true},
      {true, "www.[x].com", "com", "[x].com", true},
  };
  for (const auto &row : table)
    EXPECT_EQ(IsRandomHostUrl(row.Http, row.Host, row.Tld, row.Domain), row.Random) << row.Host;
}

TEST(FilterUtil, ComparesAddressesWithNames) {
  // 1 means that the address fits the name and 0 that it doesn't. -1 marks the same filler after
  // both names: john + xy + smith + xy. A user part or a name without letters also gives 1, but an
  // empty address gives 0.
  const struct {
    const char *Address, *Name;
    int Scheme;
  } table[] = {
      {"john.smith@shop.example", "John Smith", 1},
      {"jsmith@shop.example", "John Smith", 1},
      {"smith@shop.example", "John Smith", 1},
      {"xkqwzp@shop.example", "John Smith", 0},
      {"johnxysmithxy@shop.example", "John Smith", -1},
      {"jsh@shop.example", "John Smith", 1},
      {"", "John", 0},
      {"12@shop.example", "John", 1},
      {"x@shop.example", "(01) 234 56789", 1},
      {"info@shop.example", "shop.example news", 1},
      {"bob42@shop.example", "Bob", 1},
  };
  for (const auto &row : table) EXPECT_EQ(CheckEmailScheme(row.Address, row.Name), row.Scheme) << row.Address;
  for (const char *address : {"noreply12@x.example", "info-2@x.example", "Support@x.example"})
    EXPECT_TRUE(CheckCommonEmail(address)) << address;
  EXPECT_FALSE(CheckCommonEmail("bob@x.example"));
}

TEST(FilterUtil, TellsAddressesThatAProgramMadeUp) {
  // The last two rows are near misses: web in front of xqjkqwzx, or a 1 behind it, turns
  // ManyOddTrigrams into Ordinary.
  const struct {
    const char *Whole, *Address, *Name, *Shape;
    TAddressKind Kind;
  } table[] = {
      {"\"xqjkqwzx\" <xqjkqwzx@a.example>", "xqjkqwzx@a.example", "xqjkqwzx", "qlb", TAddressKind::NameIsUser},
      {"", "johnxysmithxy@a.example", "John Smith", "ccb", TAddressKind::Mirrored},
      {"", "xqjkqwzx@a.example", "John Smith", "ccb", TAddressKind::ManyOddTrigrams},
      {"", "bertrand@a.example", "John Xqjkqwz", "qccb", TAddressKind::OddSecondName},
      {"", "bertrand@a.example", "xqjk kqwx", "qllb", TAddressKind::OddNameAndUser},
      {"", "john.smith@a.example", "John Smith", "ccb", TAddressKind::Ordinary},
      {"", "webxqjkqwzx@a.example", "John Smith", "ccb", TAddressKind::Ordinary},
      {"", "xqjkqwzx1@a.example", "John Smith", "ccb", TAddressKind::Ordinary},
  };
  for (const auto &row : table)
    EXPECT_EQ(AddressNameKind(row.Whole, row.Address, row.Name, row.Shape), row.Kind) << row.Address << row.Name;
}

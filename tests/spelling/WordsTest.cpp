#include "spelling/Dictionaries.h"
#include "spelling/Mistakes.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

std::vector<std::string> Words(const std::string &text, const TSpellRules &rules = {}) {
  std::vector<std::string> words;
  for (const TTextWord &word : WordsOf(text, rules))
    words.push_back(PlainWord(text.substr(word.Begin, word.End - word.Begin)));
  return words;
}

/// "x" is the only wrong letter.
std::vector<std::string> Mistakes(const std::string &text, const TSpellRules &rules = {}) {
  std::vector<std::string> found;
  for (const auto &mistake :
       FindMistakes(text, rules, [](const std::string &word) { return word.find('x') == std::string::npos; }))
    found.push_back(mistake.Word + "|" + text.substr(mistake.Begin, mistake.End - mistake.Begin));
  return found;
}

} // namespace

TEST(SpellWords, AreWhatPeopleWrite) {
  EXPECT_THAT(Words("L’été, c'est (déjà) l'e\u00ADté !"), ElementsAre("L'été", "c'est", "déjà", "l'eté"));
  EXPECT_THAT(Words("rendez-vous - 'quoted' well-"), ElementsAre("rendez-vous", "quoted", "well"));
  EXPECT_THAT(Words("Grüße\tЖизнь"), ElementsAre("Grüße", "Жизнь"));
  EXPECT_THAT(Words("a < b > c {"), ElementsAre("a", "b", "c"));
  EXPECT_THAT(Words("\xFF"
                    "bad\xC3"),
              ElementsAre("bad"));
}

TEST(SpellWords, FieldsAddressesAndTagsAreNone) {
  for (const char *text :
       {"{First name}", "{ref_Shopp}", "<b class=\"x y\">", "</td>", "<!-- note -->", "ann.lee@shop.example",
        "https://shop.example/a?b=c", "(www.shop.example)", "shop.example/offer", "offer.pdf", "#summer", "@shop",
        "z.B.", "U.S.A.", "> what he wrote\n"})
    EXPECT_THAT(Words(std::string("Look ") + (text[0] == '>' ? "\n" : "") + text + " here"),
                ElementsAre("Look", "here"))
        << text;
  EXPECT_THAT(Words("see shop.example", {.InternetAddresses = false}), ElementsAre("see", "shop", "example"));
}

TEST(SpellWords, AreCountedAsPeopleDo) {
  EXPECT_EQ(CountWords(""), 0);
  EXPECT_EQ(CountWords("Dear {First name}, it's 5 o'clock - see www.shop.example!"), 7);
}

TEST(Mistakes, AreWrongAndRepeatedWords) {
  EXPECT_THAT(Mistakes("good baxd 3xl x"), ElementsAre("baxd|baxd"));
  EXPECT_THAT(Mistakes("see the the\nThe end"), ElementsAre("the the|the the"));
  EXPECT_THAT(Mistakes("The  the"), ElementsAre("The the|The  the"));
  for (const char *right :
       {"that, that", "nous nous voyons", "News\n\nNews", "2 2", "go {x} go", "bye.Bye", "Спасибо 你好"})
    EXPECT_TRUE(Mistakes(right).empty()) << right;
  EXPECT_TRUE(Mistakes("the the", {.RepeatedWords = false}).empty());
  EXPECT_EQ(TSpellMistake({.Word = "the the"}).Once(), "the");
}

TEST(Distance, CountsSlips) {
  EXPECT_EQ(DistanceOf("recieve", "receive"), 1);
  EXPECT_EQ(DistanceOf("ete", "été"), 1);
  EXPECT_EQ(DistanceOf("", "ab"), 2);
}

#include "base/Files.h"
#include "message/CompiledReferences.h"
#include "message/LanguageRules.h"
#include "shared/Folders.h"
#include <chrono>
#include <gtest/gtest.h>

namespace {

const std::vector<std::string> Captions = {"Email", "City", "city"};

/// The name of the content that a recipient of that city gets.
std::string Chosen(const TReferences &references, std::string_view city) {
  const TCompiledReferences compiled(references, Captions);
  const auto *content = compiled.IsRefVisible(
      compiled.IsRef("REF_offer"), [&](int column) { return column == 1 ? city : std::string_view("other"); });
  return content ? content->Name : "";
}

TReferences OneContent(std::vector<TRegle> rules, bool inverted = false) {
  return {{{"Offer", {{"C", "text", inverted, std::move(rules)}}}}};
}

TRegle Rule(bool holds, bool conjunct) {
  return {conjunct, "City", holds ? SeekKind::Equal : SeekKind::NotEqual, "Paris"};
}

} // namespace

TEST(References, EachComparison) {
  struct {
    SeekKind kind;
    const char *value, *city;
    bool holds;
  } const cases[] = {
      {SeekKind::Equal, "Élodie", "elodie", true},
      {SeekKind::Equal, "", "", true},
      {SeekKind::Equal, "", "x", false},
      {SeekKind::Equal, "Paris", "Paris ", true}, // as it comes from spreadsheets
      {SeekKind::NotEqual, "Paris", "PARIS", false},
      {SeekKind::NotEqual, "Paris", " Paris", false},
      {SeekKind::Equal, "VRAI", "TRUE", true}, // rules of any language
      {SeekKind::Equal, "WAHR", "FALSE", false},
      {SeekKind::NotEqual, "WAHR", "VRAI", false},
      {SeekKind::Contains, "verdadero", "true ", true},
      {SeekKind::Contains, "èv", "Genève", true},
      {SeekKind::Contains, "", "Lyon", false},
      {SeekKind::BeginsWith, "ge", "Genève", true},
      {SeekKind::BeginsWith, "", "Lyon", true},
      {SeekKind::EndsWith, "EVE", "Genève", true},
      {SeekKind::EndsWith, "Genève", "eve", false},
      {SeekKind::Pattern, " ^Gen.ve$ ", "Genève", true}, // one letter, whatever its bytes
      {SeekKind::Pattern, "^.$", "Ж", false},            // two bytes where Windows-1252 has no such letter
      {SeekKind::Pattern, "Ж", "аЖа", true},
      {SeekKind::Pattern, "(", "(", false},
      {SeekKind::Pattern, "", "x", false},
  };
  for (const auto &[kind, value, city, holds] : cases)
    EXPECT_EQ(Chosen(OneContent({{true, "CITY", kind, value}}), city) == "C", holds)
        << static_cast<int>(kind) << " " << value << " " << city;
}

TEST(References, ThousandsOfPatternsThatLoseThemselvesTakeAMoment) {
  std::vector<TRegle> rules(3000, {false, "City", SeekKind::Pattern, "^(a+)+$"});
  rules.push_back({false, "City", SeekKind::Pattern, "a.b.c"});
  const TCompiledReferences compiled(OneContent(rules), Captions);
  const std::string lost = std::string(60, 'a') + "!", found = lost + "a-b-c";
  const auto isChosen = [&](std::string_view city) {
    return compiled.IsRefVisible(0, [&](int) { return city; }) != nullptr;
  };
  const auto start = std::chrono::steady_clock::now();
  for (int people = 10; people-- > 0;) EXPECT_FALSE(isChosen(lost));
  EXPECT_TRUE(isChosen(found)) << "the others still hold";
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)); // without an end to it, an hour
}

TEST(References, RulesJoinFromLeftToRight) {
  struct {
    std::vector<TRegle> rules;
    bool inverted, holds;
  } const cases[] = {
      {{Rule(true, true), Rule(false, false), Rule(false, true)}, false, false}, // A or B and C: (A or B) and C
      {{Rule(false, true), Rule(true, false), Rule(true, true)}, false, true},
      {{Rule(true, true)}, true, false},
      {{}, true, false},
      {{{true, "", SeekKind::Equal, "x"}, Rule(true, false)}, false, true}, // an invalid first rule counts as false
      {{{true, "", SeekKind::Equal, "x"}, Rule(true, true)}, false, false},
      {{{true, "", SeekKind::Equal, "x"}}, true, true},
      {{{true, "Gone", SeekKind::NotEqual, "x"}}, false, false},
  };
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(Chosen(OneContent(cases[i].rules, cases[i].inverted), "Paris") == "C", cases[i].holds) << i;
}

/// They stand between the rows of a table or the points of a list.
TEST(References, EachVersionOfARowIsARow) {
  const std::string row = "<tr><td>Soap</td><td>1</td></tr>", point = "<li>Soap</li>";
  const std::pair<std::string, std::string> cases[] = {
      {row, "<tr><td colspan=\"2\">Other</td></tr>"},
      {"<tr><td colspan=2>Soap</td><td>1</td></tr>", "<tr><td colspan=\"3\">Other</td></tr>"},
      {"<tr bgcolor=red id=a><th rowspan=1 style='font: 13px &quot;Lato&quot;' width=9>Soap</th><td "
       "style=x>1</td></tr>",
       "<tr bgcolor=red><td colspan=\"2\" style='font: 13px &quot;Lato&quot;'>Other</td></tr>"},
      {"<tr><td><table><tr><td>Soap</td><td>1</td></tr></table></td></tr>", "<tr><td colspan=\"1\">Other</td></tr>"},
      {point, "<li>Other</li>"},
      {"<p>Soap</p>", "Other"}};
  for (const auto &[some, others] : cases) {
    const TReferences references{
        {{"Offer", {{"A", some, false, {Rule(true, true)}}, {"B", "Other", true, {Rule(true, true)}}}}}};
    const TCompiledReferences compiled(references, Captions);
    const auto text = [&](std::string_view city) {
      return compiled.IsRefVisible(compiled.IsRef("REF_offer"), [&](int) { return city; })->Text;
    };
    EXPECT_EQ(text("Paris"), some);
    EXPECT_EQ(text("Lyon"), others);
  }
}

TEST(References, NamesStayUnique) {
  TReferences references;
  EXPECT_TRUE(references.AddReference("Offer"));
  EXPECT_TRUE(references.AddReference("News"));
  EXPECT_FALSE(references.AddReference("OFFER"));
  EXPECT_FALSE(references.RenameReference("News", "offer"));
  EXPECT_TRUE(references.RenameReference("News", "NEWS"));
  EXPECT_FALSE(references.AddReference("a¤b"));
  EXPECT_FALSE(references.AddContentReference("Offer", "A", "line\x1F", false));
  EXPECT_TRUE(references.AddContentReference("Offer", "A", "text", false));
  references.Items[0].Contents[0].Rules = {{true, "Ville", SeekKind::Equal, "x"},
                                           {false, "Pays", SeekKind::Equal, "y"}};
  references.Items[0].Contents[0].Text = "in {Ville}";
  references.RenameDatabaseFieldInAllRules("{VILLE}", "{Town}", {});
  EXPECT_EQ(references.Items[0].Contents[0].Text, "in {Ville}") << "other campaigns show it";
  references.RenameDatabaseFieldInAllRules("{VILLE}", "{Town}", {&references.Items[0]});
  EXPECT_EQ(references.Items[0].Contents[0].Text, "in {Town}");
  references.Items[0].Contents[0].MoveUpRule(1);
  const auto &rules = references.Items[0].Contents[0].Rules;
  EXPECT_EQ(rules[0].Field, "Pays");
  EXPECT_EQ(rules[1].Field, "Town");
  EXPECT_FALSE(rules[1].And); // the joint between the two stays
  EXPECT_EQ(references.Items[0].Contents[0].GetCountInvalidRuleOfContent({"town"}), 1);
  EXPECT_EQ(references.Items[0].Contents[0].GetCountInvalidRuleOfContent({}), 0) << "no list yet";
}

TEST(LanguageRules, WordListsAndDetection) {
  const auto rules =
      TLanguageRules::FromText("lost\r\n[fr]\r\nFrance\r\n\r\n[UK]\nUnited Kingdom\n[de]\r\xD6sterreich\r");
  EXPECT_EQ(rules.Text(), "[fr]\r\nFrance\r\n\r\n[us]\r\nUnited Kingdom\r\n\r\n[de]\r\nÖsterreich\r\n\r\n[es]\r\n");
  const auto language = [&](int mode, std::string_view value) {
    return CalcAutoLng({mode, "Country", 3}, &rules, value, "xx");
  };
  EXPECT_EQ(language(DetectLanguage, " FRANCE "), "fr");
  EXPECT_EQ(language(DetectLanguage, "österreich"), "de");
  EXPECT_EQ(language(DetectLanguage, "Italia"), "es");
  EXPECT_EQ(language(2, "France"), "de");
  EXPECT_EQ(language(7, "France"), "xx");
  EXPECT_EQ(TLanguageRules::FromText("[fr]\nSuisse\n[de]\nSUISSE").FindConflict().Word, "SUISSE");
}

TEST(LanguageRules, DeliveredWords) {
  const std::string file = ReadFile(AssetsFolder() + "Loc/lngrules.dat");
  const auto rules = TLanguageRules::FromText(file);
  EXPECT_EQ(rules.FindConflict().Word, "");
  EXPECT_EQ(rules.Text(), file);
  const std::pair<const char *, int> cases[] = {
      {"Deutschland", 2}, {"AUT", 2},     {"Schweiz", 2}, {"Suisse", 0}, {"belgique", 0},
      {"ESPAÑA", 3},      {"español", 3}, {"México", 3},  {"uk", 1},     {"Vereinigte Staaten", 1},
      {"Italia", -1}};
  for (const auto &[word, language] : cases) EXPECT_EQ(rules.DetectLng(word), language) << word;
}

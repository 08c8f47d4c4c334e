/*
 * Checks the search for keywords whose letters were pulled apart or replaced. BrokenSearch writes
 * each broken word clean into the text, fills up with spaces so that the length stays, and counts
 * a match on its dictionary line. Searched builds a new dictionary for each text, so counts never
 * add up across rows.
 */
#include "engine/scoring/words/Keywords.h"
#include <ctime>

namespace {

// The & lets loan take an ending: l.o.a.n.s is taken whole, while c.a.s.i.n.o.s leaves its s
// behind.
constexpr const char *GuiltyWords = "=== G: values\ncasino\nviagra\nloan&\n";

/// The text after the search; "-" in front when nothing was found. `counted` gets the matches that were counted.
std::string Searched(std::string text, int32_t &counted, int32_t limit = 0) {
  TLsDico dico = Keywords(GuiltyWords);
  const bool found = dico.BrokenSearch(text, "g", limit);
  counted = 0;
  for (const TLsLine &line : dico.Lines("G")) counted += dico.GetLineCounts(line).Matches;
  return (found ? "" : "-") + text;
}

} // namespace

// The result and the count are checked apart, since a word can be found without being counted. In
// c.a.s.i.n.o eleven bytes become six letters and five spaces.
TEST(BrokenWords, AreFoundCountedAndWrittenClean) {
  const struct {
    const char *Text, *Result;
    int Counted;
  } table[] = {
      {"the c.a.s.i.n.o here", "the casino      here", 1},
      {"c a s i n o", "casino     ", 1},
      {"(casino)", "(casino)", 0}, // found, but not broken
      {"Cas1no", "Cas1no", 0},     // look-alikes alone don't break a word
      {"via4gra!", "viagra !", 1},
      {"v!agra", "viagra", 1},
      {"VI.Iagra", "viagra  ", 1},
      {"cas/no", "casino", 1},
      {"l.o.a.n.s now", "loan      now", 1},
      {"l.o.a.n now", "loan    now", 1},
      {"c.a.s.i.n.o.s", "casino     .s", 1},
      {"c.asinoes", "-c.asinoes", 0}, // the word must end there
      {"", "-", 0},
  };
  for (const auto &row : table) {
    int32_t counted;
    EXPECT_EQ(Searched(row.Text, counted), row.Result);
    EXPECT_EQ(counted, row.Counted) << row.Text;
  }
}

TEST(BrokenWords, AreSoughtInTheFirstWordsOnly) {
  int32_t counted;
  const std::string end = "c.asino";
  // The broken word is the third, so a limit of 2 ends the search before it.
  EXPECT_EQ(Searched("one two " + end, counted, 2), "-one two " + end);
  EXPECT_EQ(Searched("one two " + end, counted, 3), "one two casino ");
  EXPECT_EQ(Searched("one re: tr: two " + end, counted, 3), "one re: tr: two casino "); // these don't count
}

TEST(BrokenWords, DontKeepLongTextsBusy) {
  std::string repeated = "V", separated = "V";
  while (repeated.size() < 200'000) repeated += "I.";
  // These texts offer endless beginnings of viagra, or one huge gap inside it. A search that tried
  // each anew to the end would take time by the square of the length.
  separated += "I" + std::string(200'000, '.') + "I";
  for (std::string text : {repeated, separated, "CASI" + repeated}) {
    TLsDico dico = Keywords(GuiltyWords);
    // Started after the dictionary is built, and measured in processor time, so neither compiling
    // nor a busy machine counts much.
    const std::clock_t start = std::clock();
    EXPECT_FALSE(dico.BrokenSearch(text, "g", 0));
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 5);
  }
}

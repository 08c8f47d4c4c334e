/*
 * Checks what a keyword dictionary finds in words and texts, and how it counts and scores the
 * hits. A test compiles a small source, asks a TLsDico about it and compares counts, scores or the
 * text of the line found. The database is shared and stays unchanged, while match counts and scan
 * positions belong to the single TLsDico. Scores therefore depend on the passes made before on the
 * same object, and the order of the calls in a test matters.
 */
#include "engine/blocks/BlockMatch.h"
#include "engine/scoring/words/Keywords.h"
#include <gmock/gmock.h>
#include <thread>

namespace {

using testing::ElementsAre;

/// The words between blanks.
struct TWords {
  std::string Text;
  TBlockList List;
  // The list is made from the member, not from the argument, because its blocks point into the
  // text. For the same reason a copy is forbidden: its blocks would point into the other object.
  explicit TWords(std::string text) : Text(std::move(text)) { GetBlockWordList(Text, List, cbBlank); }
  TWords(const TWords &) = delete;
};

// Compiles a dictionary of its own for each call, so no count carries over from one row to the
// next.
int32_t Matches(const std::string &line, const std::string &text, TBlock context = {}) {
  TLsDico dico = Keywords("=== A: phrases look-alikes doubled\n" + line);
  return dico.MatchSectionByName("a", TWords(text).List, context);
}

std::string TextOf(const TLsDico &dico, const TLsLine *line) { return line ? dico.GetLineText(*line, false) : "none"; }

// A blank follows each word, the last one too, so the caller can append the next word directly.
std::string Repeated(int count, const char *word) {
  std::string text;
  for (int i = 0; i < count; ++i) text += std::string(word) + ' ';
  return text;
}

} // namespace

TEST(LsDico, FindsPhrasesInWords) {
  // A line counts once however often it occurs, unless it has <&1>; then four occurrences give 3.
  // "+" wants the very next word, ">" a later one within reach, and "," takes both orders at a
  // distance of 100 words and more. A word with "?" may be absent.
  const struct {
    const char *Line;
    std::string Text;
    int Count;
  } table[] = {
      {"free", "it is Free today", 1},
      {"free", "free free free free", 1},
      {"<&1>free", "free free free free", 3},
      {"a+b", "a b", 1},
      {"a+b", "a x b", 0},
      {"a>b", "a " + Repeated(20, "x") + "b", 1}, // 21 places: the next word and 20 more
      {"a>b", "a " + Repeated(21, "x") + "b", 0},
      {"a,b", "b x a", 1},
      {"a,b", "a " + Repeated(100, "x") + "b", 1},
      {"a|b c+d", "x b c d", 1},
      {"a|b c+d", "x b d", 0},
      {"# million|%%0%%+people", "12,5 million people", 1},
      {"very? good", "good", 1},
      {"very? good", "very good", 1},
      {"mail @@ from", "mail from", 0},
      {"mail @@ *example", "mail bob@shop.example", 1}, // tested, then taken by the next element
      {"a+b+c", "a b", 0},
      {"casino", "CAS1NO", 1},
      {"casino", "0casino", 0},
      {"offer", "0ffer", 1}, // tried under "O" too
      {"off", "0ff", 0},     // too short for that
      {"signup", "$ignup", 1},
  };
  for (const auto &row : table) EXPECT_EQ(Matches(row.Line, row.Text), row.Count) << row.Line << ": " << row.Text;
}

TEST(LsDico, KnowsTheRecipientInAPhrase) {
  // The star stands for the recipient: after "dear" the user part of this address fits, after
  // "to+@" the whole address, both in any case. Without an address the star matches nothing, as
  // the third check shows.
  const TBlock bob = "bob@shop.example";
  EXPECT_EQ(Matches("dear+? *", "dear Bob !", bob), 1);
  EXPECT_EQ(Matches("dear+? *", "dear Alice !", bob), 0);
  EXPECT_EQ(Matches("dear+? *", "dear bob !"), 0);
  EXPECT_EQ(Matches("to+@ *", "to BOB@shop.example !", bob), 1);
  EXPECT_EQ(Matches("to+@ *", "to eve@shop.example !", bob), 0);
}

TEST(LsDico, ScoresWhatAPassCounted) {
  TLsDico dico = Keywords("=== Offers: phrases look-alikes\n<&30>free\n<50>casino\n<9>never\n"
                          "=== Letters: phrases\n<-20>regards\n"
                          "=== All: sections\nOffers\nLETTERS\n");
  const TWords words("free casin0 free regards");
  // "free" counts twice because of <&30>, and casin0 once as a disguised casino.
  EXPECT_EQ(dico.MatchSectionByName("offers", words.List, {}), 3);
  EXPECT_EQ(dico.MatchSectionByName("letters", words.List, {}), 1);
  std::vector<std::string> details;
  // The 2 multiplies disguised hits only: free gives 2 * 30 = 60, casino 2 * 50 = 100 and regards
  // -20, together 140.
  EXPECT_EQ(dico.GetSectionScore("All", 2, &details, "why"), 60 + 2 * 50 - 20);
  // "LETTERS" is spelled as in the line of All, not as in the section's own heading. Lines without
  // a hit, such as "never", are left out.
  EXPECT_THAT(details, ElementsAre("Offers () : free\t60", "Offers () : casino\t100", "LETTERS () : regards\t-20"));
  dico.ClearApproxCount("offers");
  // With the disguise forgotten, casino counts its plain 50, and 60 + 50 = 110.
  EXPECT_EQ(dico.GetSectionScore("offers", 2), 110);

  // Another pass on the same database, in the meantime.
  TLsDico other(dico.Base());
  EXPECT_EQ(other.GetSectionScore("all", 1), 0);

  dico.ClearMatchCount("ALL");
  EXPECT_EQ(dico.GetSectionScore("all", 1), 0);
  EXPECT_EQ(dico.MatchSectionLines(dico.SectionByName("offers"), words.List, {}, 0, true), 1); // only disguised ones
  // The 1 in place of 0 limits the pass: the same words gave 3 above.
  EXPECT_EQ(dico.MatchSectionLines(dico.SectionByName("offers"), words.List, {}, 1, false), 1);
}

TEST(LsDico, FindsLinesOneAfterTheOther) {
  TLsDico dico = Keywords("=== W: phrases\nnot here\nb\nbad offer\na\n=== V: values\nCyrillic|*1251*\n*125*\n<&1>win*\n"
                          "=== P: patterns\n^x\n[0-9]\n=== K: named-patterns\nX:^x\nD:[0-9]\n=== L: values\nk:*5\n");
  // Gives the line's text, not its pointer, so that a failure can be read.
  const auto next = [&](const char *section, const char *text, bool fresh) {
    return TextOf(dico, dico.ScanBlock(section, text, fresh));
  };
  // Phrases come in the order of the text, not of the source: a, bad offer, b. The dictionary
  // remembers the place between the calls, and a last argument of true starts again.
  EXPECT_EQ(next("w", "a bad offer, b", false), "a");
  EXPECT_EQ(next("w", "a bad offer, b", false), "bad offer");
  EXPECT_EQ(next("w", "a bad offer, b", false), "b");
  EXPECT_EQ(next("w", "a bad offer, b", false), "none");
  EXPECT_EQ(next("w", "a bad offer, b", true), "a");
  EXPECT_EQ(next("v", "windows-1251", false), "Cyrillic|*1251*");
  EXPECT_EQ(next("v", "windows-1251", false), "*125*");
  EXPECT_EQ(next("v", "windows-1251", false), "win*");
  // The line with <&1> is offered again and again, while the two before it came once each. A loop
  // until "none" wouldn't end here.
  EXPECT_EQ(next("v", "windows-1251", false), "win*");
  EXPECT_EQ(next("p", "a1", false), "[0-9]");
  EXPECT_EQ(next("p", "a1", false), "[0-9]");
  EXPECT_EQ(next("k", "a1", false), "none"); // another kind
  EXPECT_EQ(next("unknown", "a1", false), "none");

  EXPECT_TRUE(dico.CompareStringAll("v", "windows-1251", true));
  std::string counts;
  for (const TLsLine &line : dico.Lines("v")) counts += std::to_string(dico.GetLineCounts(line).Matches);
  EXPECT_EQ(counts, "011"); // "label|pattern" is taken as a whole here
  EXPECT_EQ(TextOf(dico, dico.MatchRegex("p", "xy")), "^x");
  TBlock key;
  EXPECT_TRUE(dico.MatchFirstNamedLine("k", "a1", key));
  // The key is the part before the colon. X comes first in the section, but its pattern ^x doesn't
  // fit "a1".
  EXPECT_EQ(key.View(), "D");
  EXPECT_TRUE(dico.MatchFirstNamedPattern("l", "15", key));
  EXPECT_EQ(key.View(), "k");
  EXPECT_FALSE(dico.MatchFirstNamedPattern("l", "16", key));
  // Each match is replaced by the slash, the key and the dot: x becomes /X. and both digits become
  // /D., while the blank stays.
  EXPECT_EQ(dico.ReplaceRegexMacro("k", "x1 2", "/", "."), "/X./D. /D.");

  const TWords words("say b a");
  EXPECT_EQ(TextOf(dico, dico.MatchAnyLine("w", words.List, {})), "b");
  // The list must begin with the phrase, and "say" stands in front.
  EXPECT_EQ(TextOf(dico, dico.MatchListStart("w", words.List, {})), "none");
  EXPECT_EQ(TextOf(dico, dico.MatchWordLines("w", "A")), "a");
  // Counted from 0 in source order: "not here", "b", "bad offer", "a".
  EXPECT_EQ(dico.LineIndexInSection("W", dico.MatchWordLines("w", "A")), 3);
  EXPECT_EQ(dico.LineIndexInSection("unknown", nullptr), -1);
}

TEST(LsDico, LooksValuesUp) {
  TLsDico dico = Keywords("=== H: values hashed\n<5>\u00C9t\u00E9.example\nb@c.example\n=== D: digests\n<6>a.example\n"
                          "=== B: digest-array\nz.example\na.example\n=== V: values\n*.example\n=== W: phrases\na\n");
  // The hashed section ignores case and accents; the digests want the exact spelling. A star works
  // as a pattern in a line of V but not in a value looked up. Phrase sections don't answer such
  // questions, and an empty value is never found.
  const struct {
    const char *Section, *Value, *Line;
  } table[] = {
      {"h", "ete.EXAMPLE", "\xC9t\xE9.example"}, {"h", "*.example", "none"}, {"d", "A.example", "none"},
      {"v", "x.example", "*.example"},           {"w", "a", "none"},         {"h", "", "none"},
  };
  for (const auto &row : table) {
    const TLsLine *line;
    const bool found = dico.FindInSection(dico.SectionByName(row.Section), row.Value, line);
    EXPECT_EQ(found, line != nullptr);
    EXPECT_EQ(TextOf(dico, line), row.Line) << row.Value;
  }
  const TLsLine *line;
  EXPECT_TRUE(dico.FindInSection(dico.SectionByName("d"), "a.example", line));
  EXPECT_EQ(line->Score, 6);
  EXPECT_TRUE(dico.FindInSection(dico.SectionByName("b"), "a.example", line));
  // A digest array keeps no lines, so a hit comes with a null line. Callers have to go by the
  // returned bool.
  EXPECT_EQ(line, nullptr);
  EXPECT_EQ(dico.HashFindDigest("d", MD5String("a.example"))->Score, 6);
  EXPECT_EQ(dico.HashFindDigest("h", MD5String("a.example")), nullptr);

  const TWords values("x@y.example me@ete.example b@c.example");
  EXPECT_EQ(TextOf(dico, dico.HashFindList("h", values.List, 3, false)), "b@c.example");
  EXPECT_EQ(TextOf(dico, dico.HashFindList("h", values.List, 3, true)), "\xC9t\xE9.example");
  EXPECT_EQ(dico.HashFindList("h", values.List, 1, true), nullptr);

  TBlockList lines;
  dico.SectionToBlockList("v", lines);
  ASSERT_EQ(lines.Count(), 1);
  EXPECT_EQ(lines[0].View(), "*.example");
  EXPECT_FALSE(IsEmptyBlock(dico.SectionNameBlock(dico.SectionByName("h"))));
  EXPECT_TRUE(IsEmptyBlock(dico.SectionNameBlock(nullptr)));
}

// A dictionary without a database must answer everything with nothing: null, zero, false or the
// unchanged text. Callers needn't ask first whether one is loaded.
TEST(LsDico, FindsNothingWithoutADatabase) {
  TLsDico dico;
  const TWords words("a");
  const TLsLine *line;
  TBlock key;
  EXPECT_EQ(dico.SectionByName("a"), nullptr);
  EXPECT_EQ(dico.MatchSectionByName("a", words.List, {}), 0);
  EXPECT_EQ(dico.ScanBlock("a", "a", true), nullptr);
  EXPECT_FALSE(dico.FindInSection(nullptr, "a", line));
  EXPECT_FALSE(dico.MatchFirstNamedLine("a", "a", key));
  EXPECT_EQ(dico.GetSectionScore("a", 1), 0);
  EXPECT_EQ(dico.ReplaceRegexMacro("a", "text", "/", ""), "text");
  EXPECT_EQ(dico.LineStringBlock(nullptr).Len, 0);
  dico.ClearMatchCount("a");
}

TEST(LsDico, RunsCountApartInThreads) {
  const TLsDico first = Keywords("=== A: phrases\n<&1>free\n<1>x+y\n=== P: patterns\n(a+)b\n");
  const auto run = [&](int &wrong) {
    TLsDico dico(first.Base());
    const TWords words("free x y free");
    for (int i = 0; i < 2000; ++i) {
      // "free" twice and "x y" once make 3, with one point each. It must be 3 in every round, so a
      // pass has to start from zero and not add to the last one.
      wrong += dico.MatchSectionByName("a", words.List, {}) != 3 || dico.GetSectionScore("a", 1) != 3;
      wrong += !dico.MatchRegex("p", "xaab");
    }
  };
  // Each thread has a tally of its own, read only after both joins, so the counting itself needs
  // no lock.
  int wrong[2] = {};
  std::thread one(run, std::ref(wrong[0])), two(run, std::ref(wrong[1]));
  one.join();
  two.join();
  EXPECT_EQ(wrong[0] + wrong[1], 0);
}

/*
 * Searches short subjects with small patterns and compares the spans of the match and of its
 * groups with tables. Most tests hand their rows to ExpectAll, which calls Find for all spans and
 * then searches again with room for one, since both must agree. Find compiles through TRegExpr but
 * calls RegexExec itself, so that a test can say whether the subject begins the text. Where giving
 * up must be told from finding nothing, the tests look at the result of RegexExec directly.
 */
#include "engine/regex/RegexMatcher.h"

#include <gtest/gtest.h>

#include "engine/regex/RegExpr.h"

namespace {

using TSpans = std::vector<RegexSpan>;
// A group that took no part in the match has this span, such as the first group of "x(a)?(b)" in
// "xb".
constexpr RegexSpan Unset;

/// The spans up to the last one that is set; none when there is no match.
TSpans Find(const char *pattern, std::string_view subject, bool isStart = true) {
  const TRegExpr::TProgram program = TRegExpr::Compile(pattern);
  TSpans spans(15);
  // Leaving here without a match also protects the loop below: after a match the first span is
  // set, so the loop stops there at the latest and never empties the vector.
  if (RegexExec(*program, {subject, isStart}, spans) != RegexResult::Match) return {};
  while (spans.back() == Unset) spans.pop_back();
  return spans;
}

// Spans[0] is the whole match and the capturing groups follow; an end is the offset behind the
// last character. Empty Spans mean that the pattern must not match.
struct TCase {
  const char *Pattern;
  std::string_view Subject;
  TSpans Spans;
};

void ExpectAll(std::initializer_list<TCase> table) {
  for (const TCase &row : table) {
    EXPECT_EQ(Find(row.Pattern, row.Subject), row.Spans) << row.Pattern << " in " << row.Subject;
    // Whether positions are wanted doesn't change the answer.
    TSpans whole(1);
    const RegexResult result = RegexExec(*TRegExpr::Compile(row.Pattern), {row.Subject}, whole);
    EXPECT_EQ(result == RegexResult::Match, !row.Spans.empty()) << row.Pattern << " in " << row.Subject;
    // Without a match the one span must be unset, not merely left over.
    EXPECT_EQ(whole[0], row.Spans.empty() ? Unset : row.Spans[0]) << row.Pattern << " in " << row.Subject;
  }
}

// The order of alternatives counts before the place: "b|a" in "ab" gives 1 to 2, because b is
// sought to the end before a has its turn. "(b+|a)c" does so from within a group, while the single
// letters of "(a|b)c" are tried together, so "bc" at 0 wins. An empty match gives way to a later
// one with characters: "x*" finds the "xx" in "abxx".
TEST(RegexMatcher, SearchesEachAlternativeThroughTheWholeSubject) {
  ExpectAll({
      {"b|a", "ab", {{1, 2}}},
      {"(a|b)c", "bcac", {{0, 2}, {0, 1}}},
      {"(b+|a)c", "acbc", {{2, 4}, {2, 3}}},
      {"a?b", "bab", {{1, 3}}},
      {"x*", "abxx", {{2, 4}}},
      {"x*", "ab", {{0, 0}}},
      {"a|(?i)b", "-Ba", {{1, 2}}}, // a switch at an alternative's start: the leftmost match
  });
}

// A choice of literals takes the longest that fits, in whatever order they stand, and doesn't
// return to a shorter one. So "(abc|ab)c" fails in "abc": the group takes all three letters and
// leaves none for the c.
TEST(RegexMatcher, KeepsTheLongestLiteralOfAChoice) {
  ExpectAll({
      {"(abc|ab)c", "abc", {}},
      {"(ab|abc)d", "abcd", {{0, 4}, {0, 3}}},
      {"x(a|b)*b", "xabab", {{0, 5}, {3, 4}}},
      {"x(a|b){1,2}?c", "xabc", {{0, 4}, {2, 3}}},
      {"a(ab|b)$", "ab", {{0, 2}, {1, 2}}},
      {"(ab|a)bc$", "abc", {}},
  });
}

// In "12345" the first part of "\d+\d{2}" takes five digits and gives two back. A group keeps its
// span from an earlier round: in "xab" the second group of "x((a)|b+)*" still has 1 to 2 although
// the last round took b. The count of three billion exceeds a signed 32-bit integer and must not
// turn into a small or negative one.
TEST(RegexMatcher, RepeatsAndGivesBack) {
  ExpectAll({
      {"ab.*?c", "abc", {{0, 3}}},
      {"^a{2,4}?b", "aaab", {{0, 4}}},
      {"^a{2,4}?b", "aaaaab", {}},
      {"\\d+\\d{2}", "12345", {{0, 5}}},
      {"<.+>", "<a><b>c", {{0, 6}}},
      {"<.+?>", "<a><b>c", {{0, 3}}},
      {"x(ab+)*bc", "xabbabbc", {{0, 8}, {4, 6}}},
      {"x(ab+)*?c", "xababc", {{0, 6}, {3, 5}}},
      {"x(?:a|ab+)(c|bcd+)", "xabcdd", {{0, 6}, {2, 6}}},
      {"(a+|b)*c", "aabac", {{0, 5}, {3, 4}}},
      {"x((a)|b+)*", "xab", {{0, 3}, {2, 3}, {1, 2}}},
      {"xa{0}b", "xb", {{0, 2}}},
      {"x(ab){0}c", "xc", {{0, 2}}},
      {"xa{3000000000}", "xaaa", {}},
  });
}

// A round that consumes nothing is the last, or the search would never end. It still counts for
// the group: in "xaab" the first round of "(a*)*" takes 1 to 3, the next is empty, and the group
// ends up as 3 to 3.
TEST(RegexMatcher, EndsARepetitionThatConsumesNothing) {
  ExpectAll({
      {"x(a*)*b", "xaab", {{0, 4}, {3, 3}}},
      {"x(a*)+?c", "xaab", {}},
      {"x(a|){5}b", "xab", {{0, 3}, {2, 2}}},
      {"x^*$*y", "xy", {{0, 2}}},
      {"(a*)x\\1*y", "xy", {{0, 2}, {0, 0}}},
  });
}

TEST(RegexMatcher, NumbersTheCapturingGroupsAlone) {
  ExpectAll({
      {"(?:a)(b)", "ab", {{0, 2}, {1, 2}}},
      {"x(?:a){0,1}?(b)", "xb", {{0, 2}, {1, 2}}},
      {"x(a)?(b)", "xb", {{0, 2}, Unset, {1, 2}}},
      {"(?:a)(b)\\2", "abb", {{0, 3}, {1, 2}}}, // a back reference counts every group
  });
  // The spans are filled beforehand to show that RegexExec writes all it is given, also the third,
  // for which the pattern has no group.
  TSpans spans(3, {7, 7});
  EXPECT_EQ(RegexExec(*TRegExpr::Compile("(?:a)(b)"), {"ab"}, spans), RegexResult::Match);
  EXPECT_EQ(spans, (TSpans{{0, 2}, {1, 2}, Unset}));
}

// A reference to a group that took no part fails, as \2 in "aab", but one to a group that matched
// nothing fits anywhere, as \1 in "b". In "xababab" the group gives back characters until "ab" is
// left, which \1+ then finds twice more.
TEST(RegexMatcher, RefersBack) {
  ExpectAll({
      {"(a+)-\\1", "aa-aaa", {{0, 5}, {0, 2}}},
      {"(a|(b))\\2", "aab", {}},
      {"(?i)(ab)\\1", "aBAb", {{0, 4}, {0, 2}}},
      {"(a*)b\\1$", "b", {{0, 1}, {0, 0}}},
      {"x(a\\w*)\\1+", "xababab", {{0, 7}, {1, 3}}},
  });
}

// A lone "$" matches the empty subject but not the end of "abc", whereas "b*$" in "ab" has a
// character to take and is found at 1.
TEST(RegexMatcher, Anchors) {
  ExpectAll({
      {"$", "", {{0, 0}}},
      {"$", "abc", {}},
      {"x$", "abc", {}},
      {"abc$", "xxabc", {{2, 5}}},
      {"(ab|cd)$", "xcd", {{1, 3}, {1, 3}}},
      {"a$b$", "ab", {}},
      {"b$?", "abba", {{1, 2}}},
      {"^abc$", "xabc", {}},
      {"b*$", "ab", {{1, 2}}},
      {"(^|-)a", "b-a", {{1, 3}, {1, 2}}},
      {"(a*|b)^c", "ca", {{0, 1}, {0, 0}}},
      {"a*", "", {{0, 0}}},
      {"a", "", {}},
  });
  // The rest of a longer text begins nowhere.
  EXPECT_EQ(Find("^a", "a", false), TSpans());
  EXPECT_EQ(Find("^abc", "abc", false), TSpans());
  EXPECT_EQ(Find("^abc$", "abc", false), TSpans());
  EXPECT_EQ(Find("^a|b", "ab", false), (TSpans{{1, 2}}));
  EXPECT_EQ(Find("^a*", "", false), TSpans());
  // An optional ^ may be left out, so this matches even where ^ itself holds nowhere.
  EXPECT_EQ(Find("^?a*", "", false), (TSpans{{0, 0}}));
}

TEST(RegexMatcher, KnowsItsCharacters) {
  const struct {
    const char *Pattern;
    std::string_view Yes, No;
  } table[] = {
      {".", "\x0D \x80\xFF", "\t\n\x0B\x0C"},
      {"\\w", "az_AZ09", "\xE9-@[`{/:"},
      {"\\W", "\xE9-", "a_0"},
      {"\\s", "\t\n\x0B\x0C\r ", "\x08\x0E!\xA0"},
      {"\\D", "a\xB2", "059"},
      {"[\\b]", "\x08", "b"},
      {"(?i)\xE9", "\xE9\xC9", "e"},
      {"(?i)\xFF", "\xFF", "\xDF"},
      {"(?i)[^a-c]", "dD@", "aAcC"},
      {"(?i)[x\\d]", "xX5", "y"},
      {"[^\\d\\n]", "a\r", "5\n"},
      {"[c-a]", "", "abc"}, // the ends of a first range may stand the wrong way round
      {"[\\x41-C]", "ABC", "D@"},
  };
  // Each byte is a subject of its own, so a failure names the byte. The patterns have no groups,
  // hence exactly one span for a match.
  for (const auto &row : table) {
    for (const char &c : row.Yes) EXPECT_EQ(Find(row.Pattern, {&c, 1}).size(), 1U) << row.Pattern << int(c);
    for (const char &c : row.No) EXPECT_EQ(Find(row.Pattern, {&c, 1}).size(), 0U) << row.Pattern << int(c);
  }
}

// The switch works by its place in the pattern, not by the way the search takes: it outlasts the
// group it stands in, and what stands before it keeps its case.
TEST(RegexMatcher, HoldsACaseSwitchToThePatternsEnd) {
  ExpectAll({
      {"a(?i)b", "aB", {{0, 2}}},
      {"a(?i)b", "AB", {}},
      {"(?i)a(?-i)b", "AB", {}},
      {"x(a(?i)b|c)d", "xCD", {{0, 3}, {1, 2}}}, // also where the way doesn't lead over the switch
      {"x(a(?i)b|c)d", "xcd", {{0, 3}, {1, 2}}},
      {"y?a(?i)b", "Ab", {}},
  });
}

TEST(RegexMatcher, GivesUpInsteadOfHanging) {
  const std::string subject(3000, 'a');
  // The a's end at a space, so no match exists, but there are countless ways to share them out
  // between the repetitions.
  EXPECT_EQ(RegexExec(*TRegExpr::Compile("(a+)+(a+)+c"), {subject + " c"}), RegexResult::GaveUp);
  EXPECT_EQ(RegexExec(*TRegExpr::Compile("b(a+)+c"), {subject}), RegexResult::NoMatch);
  const std::string longSubject(1'000'000, 'a');
  // With the added one the a's are 1,000,001, an odd number that a group and its repetition can't
  // share evenly. So there is no match, yet the result is GaveUp, which callers must not take for
  // NoMatch.
  EXPECT_EQ(RegexExec(*TRegExpr::Compile("^(a+)\\1c"), {longSubject + "ac"}), RegexResult::GaveUp);
  EXPECT_EQ(RegexExec(*TRegExpr::Compile("[ab]+[^a]"), {longSubject}), RegexResult::NoMatch);
}

// A pattern may have more groups than spans are wanted: of the 100 groups the first 14 are
// reported beside the whole match. In the second search a+? takes one letter a round, which makes
// 200,000 rounds, and the group holds the last letter.
TEST(RegexMatcher, MatchesWithManyGroupsAndLongRepetitions) {
  std::string pattern, subject;
  for (int i = 0; i < 100; ++i) pattern += "(a)", subject += 'a';
  EXPECT_EQ(Find(pattern.c_str(), subject).size(), 15U);
  subject.assign(200000, 'a');
  EXPECT_EQ(Find("x(a+?)*$", "x" + subject), (TSpans{{0, 200001}, {200000, 200001}}));
}

} // namespace

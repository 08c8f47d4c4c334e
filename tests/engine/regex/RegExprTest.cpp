/*
 * Exercises TRegExpr as its callers use it: a search with Exec, more matches with ExecNext,
 * positions and texts of groups, replacement, and the error codes it throws. Positions count from
 * 1, with -1 for a group that took no part. Two further rules are held here: a search that becomes
 * too costly gives up and says so, and one compiled program can serve several threads if each has
 * its own TRegExpr.
 */
#include "engine/regex/RegExpr.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Turns an ERegExpr into its code, with 0 for an action that threw nothing. Any other exception
// passes through and fails the test.
int CodeOf(const std::function<void()> &action) {
  try {
    action();
  } catch (const ERegExpr &error) {
    return error.ErrorCode;
  }
  return 0;
}

TEST(RegExpr, TellsPositionsFromOne) {
  TRegExpr expression("(?i)([a-z]+)=(\\d*)(x)?");
  EXPECT_EQ(expression.SubExprMatchCount(), -1);
  ASSERT_TRUE(expression.Exec("?? Size=12 b=3"));
  // Size stands at index 3, hence position 4. The third group matches nothing, so the count stops
  // at 2 and asking for group 3 gives -1 like a number out of range.
  EXPECT_EQ(expression.MatchPos(0), 4);
  EXPECT_EQ(expression.MatchLen(0), 7);
  EXPECT_EQ(expression.Match(1), "Size");
  EXPECT_EQ(expression.Match(2), "12");
  EXPECT_EQ(expression.SubExprMatchCount(), 2);
  for (const int none : {-1, 3, 15}) {
    EXPECT_EQ(expression.MatchPos(none), -1);
    EXPECT_EQ(expression.MatchLen(none), -1);
    EXPECT_EQ(expression.Match(none), "");
  }
  ASSERT_TRUE(expression.ExecNext());
  EXPECT_EQ(expression.MatchPos(2), 14);
  EXPECT_FALSE(expression.ExecNext());
  // After a failed search there is no match to go on from, which is an error and not another
  // false.
  EXPECT_EQ(CodeOf([&] { expression.ExecNext(); }), 1007);
}

TEST(RegExpr, GoesOnWithTheNextMatchOfAnyAlternative) {
  TRegExpr expression("(cat)|(dog)");
  const std::string far(5000, '.');
  ASSERT_TRUE(expression.Exec("dog and cat" + far + "dog cat"));
  EXPECT_EQ(expression.Match(1), "cat"); // the first alternative that is anywhere
  // Unlike Exec, ExecNext takes the nearest match of any alternative. Behind the first cat that is
  // dog, although cat also occurs further on. The 5000 dots put a long gap between the two.
  ASSERT_TRUE(expression.ExecNext());
  EXPECT_EQ(expression.Match(2), "dog");
  // A group from the match before must be cleared, not carried over.
  EXPECT_EQ(expression.Match(1), "");
  ASSERT_TRUE(expression.ExecNext());
  EXPECT_EQ(expression.Match(1), "cat");
  EXPECT_FALSE(expression.ExecNext());
}

TEST(RegExpr, SearchesFromAnOffset) {
  TRegExpr expression("a*");
  EXPECT_EQ(CodeOf([&] { expression.ExecPrim(1); }), 1005);
  expression.SetInputString("ab");
  EXPECT_EQ(CodeOf([&] { expression.ExecPrim(0); }), 1006);
  // Position 3 is just behind the last character of ab, where a* still matches the empty text.
  // Position 4 is outside and gives false, while a position below 1 throws.
  EXPECT_TRUE(expression.ExecPrim(3));
  EXPECT_EQ(expression.MatchPos(0), 3);
  EXPECT_FALSE(expression.ExecPrim(4));
  EXPECT_TRUE(expression.Exec(""));
  EXPECT_EQ(expression.MatchPos(0), 1);
  EXPECT_EQ(expression.MatchLen(0), 0);
}

TEST(RegExpr, EndsASubjectAtItsFirstZero) {
  using namespace std::string_view_literals;
  TRegExpr expression("b");
  EXPECT_FALSE(expression.Exec("a\0b"sv));
  EXPECT_FALSE(expression.ExecInPlace("a\0b"sv));
  EXPECT_FALSE(expression.Matches("a\0b"sv));
  // Only the text before the zero is searched; the rest, with its b, is copied unchanged.
  EXPECT_EQ(expression.Replace("b\0b"sv, "c"), "c\0b"sv);
}

TEST(RegExpr, Replaces) {
  // The replacement is taken literally, so $1 doesn't insert a group. An expression that matches
  // empty text replaces at each position and at the end: ab becomes -a-b-. The anchor ^ holds only
  // at the true start and not behind an earlier match, so ^x|y turns xyx into --x with the last x
  // kept.
  const struct {
    const char *Expression, *Input, *Replacement, *Result;
  } table[] = {
      {"o", "foo boo", "0", "f00 b00"},
      {"(a)b", "abcab", "$1", "$1c$1"},
      {"x*", "ab", "-", "-a-b-"},
      {"^a", "aaa", "b", "baa"},
      {"^", "ab", "-", "-ab"},
      {"^a*", "ba", "-", "-ba"},
      {"z", "ab", "-", "ab"},
      {"cat|dog", "dog and cat and dog", "x", "x and x and x"},
      {"b+|(a)c", "acbbac", "-", "---"},
      {"^x|y", "xyx", "-", "--x"},
  };
  for (const auto &row : table)
    EXPECT_EQ(ReplaceRegExpr(row.Expression, row.Input, row.Replacement), row.Result) << row.Expression;
  EXPECT_EQ(CodeOf([] { ReplaceRegExpr("(", "a", "b"); }), 7);
}

TEST(RegExpr, RefusesAnInvalidExpressionEachTime) {
  TRegExpr expression("a");
  EXPECT_EQ(CodeOf([&] { expression.SetExpression("(a"); }), 7);
  // The same text again must throw again; an unchanged expression is no reason to skip compiling
  // after a failure.
  EXPECT_EQ(CodeOf([&] { expression.SetExpression("(a"); }), 7);
  // With no valid expression Exec quietly returns false, while ExecPrim throws.
  EXPECT_FALSE(expression.Exec("a"));
  EXPECT_EQ(CodeOf([&] { expression.ExecPrim(1); }), 1003);
  expression.SetExpression("");
  EXPECT_FALSE(expression.Exec("a"));
  expression.SetExpression("a");
  EXPECT_TRUE(expression.Exec("a"));
}

TEST(RegExpr, TellsWhenItGaveUp) {
  TRegExpr expression("(a+)+(a+)+b");
  // Nested repetition can split 3000 letters in an enormous number of ways. The b stands behind a
  // space, out of reach, so its mere presence can't rule the match out early. The false result
  // means only that the search was broken off, which is why GaveUp has to be asked.
  EXPECT_FALSE(expression.Exec(std::string(3000, 'a') + " b"));
  EXPECT_TRUE(expression.GaveUp());
  EXPECT_TRUE(expression.Exec("aaab"));
  // The flag belongs to the last search and is cleared by the next.
  EXPECT_FALSE(expression.GaveUp());
  // What a match needs isn't there: no reason to try.
  for (const char *pattern : {"(a+)*b", "^(a+)*b", "^(a*)*b"})
    EXPECT_FALSE(TRegExpr(pattern).Exec(std::string(70, 'a'))) << pattern;
  EXPECT_FALSE(expression.Exec("b " + std::string(3000, 'a')));
  EXPECT_FALSE(expression.GaveUp());
}

TEST(RegExpr, SharesOneProgramBetweenThreads) {
  const TRegExpr::TProgram program = TRegExpr::Compile("(a+|b)*([0-9]+)!");
  const auto work = [&](const std::string &digits, int &wrong) {
    // Only the program is shared. Each thread builds its own TRegExpr, since that object holds the
    // groups of the last match.
    TRegExpr expression(program);
    const std::string subject = "aaba" + digits + " aab" + digits + "!";
    // The first run of digits isn't followed by an exclamation mark, so the search has to back out
    // and go on. Digits of different length in the two threads would show if one saw the other's
    // groups.
    for (int i = 0; i < 20000; ++i) wrong += !expression.Exec(subject) || expression.Match(2) != digits;
  };
  int wrong[2] = {};
  // std::thread copies its arguments, so std::ref is needed to reach the counters. Each thread has
  // its own, which avoids a race.
  std::thread first(work, "123", std::ref(wrong[0])), second(work, "98765", std::ref(wrong[1]));
  first.join();
  second.join();
  EXPECT_EQ(wrong[0] + wrong[1], 0);
}

} // namespace

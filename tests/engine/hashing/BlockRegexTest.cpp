/*
 * Checks regular-expression matching on blocks. Equal patterns share one compiled program, while
 * each TRegExpr keeps its own match. Found groups point into the searched block, an invalid
 * pattern throws, and a search that gives up reports its pattern through a replaceable handler.
 */
#include "engine/hashing/BlockRegex.h"
#include <gtest/gtest.h>
#include <thread>

TEST(BlockRegex, SharesCompiledPatterns) {
  TRegExpr first = NewRegex("a(b)?c"), second = NewRegex("a(b)?c");
  EXPECT_EQ(first.Program(), second.Program());
  EXPECT_NE(first.Program(), NewRegex("A(b)?c").Program());
  EXPECT_TRUE(first.Exec("xabc") && second.Exec("ac"));
  // Positions count from 1: "abc" starts at offset 1 of "xabc", and the later match by second
  // doesn't disturb it.
  EXPECT_EQ(first.MatchPos(0), 2) << "each has a match of its own";
}

TEST(BlockRegex, FindsGroupsInTheBlock) {
  const TBlock block = "order 123 x";
  const struct {
    const char *pattern;
    // Group 0 is the first pair of parentheses, not the whole match. A group that took no part
    // gives an empty text, and "old" is overwritten even without a match.
    int32_t group;
    bool matched;
    const char *found;
  } tests[] = {{"order ([0-9]+)", 0, true, "123"},     {"order", 0, true, ""}, {"order(x)? ([0-9]+)", 0, true, ""},
               {"order(x)? ([0-9]+)", 1, true, "123"}, {"(y)", 0, false, ""},  {"", 0, false, ""}};
  for (const auto &test : tests) {
    TBlock found = "old";
    EXPECT_EQ(ExecRegex(block, test.pattern, found, test.group), test.matched) << test.pattern;
    EXPECT_EQ(found.View(), test.found) << test.pattern;
    EXPECT_EQ(ExecRegex(block, test.pattern), test.matched);
  }
  TBlock found;
  ExecRegex(block, "([0-9]+)", found, 0);
  EXPECT_EQ(found.Ptr, block.Ptr + 6);
  EXPECT_FALSE(ExecRegex(TBlock("a\0b", 3), "b"));
}

TEST(BlockRegex, AnInvalidPatternRaisesEveryTime) {
  for (int i = 0; i < 2; ++i) EXPECT_THROW(ExecRegex("a", "(a"), ERegExpr);
}

TEST(BlockRegex, ThreadsMatchWithOnePatternAtOnce) {
  std::vector<std::thread> threads;
  std::atomic<int> wrong = 0;
  for (int number = 0; number < 4; ++number)
    threads.emplace_back([number, &wrong] {
      const std::string digits(static_cast<size_t>(number + 1), '7');
      for (int i = 0; i < 2000; ++i) {
        TBlock found;
        const std::string text = std::string(static_cast<size_t>(i % 50), 'x') + "id=" + digits + ";";
        wrong += !ExecRegex(text, "id=([0-9]+);", found, 0) || found.View() != digits;
        // The repeat count runs from 1 to number + 1, never more than the digits in the text, so
        // each of these patterns matches.
        wrong +=
            !ExecRegex(text, "x*id=7{" + std::to_string(i % 100 % (number + 1) + 1) + "}"); // new patterns meanwhile
      }
    });
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(BlockRegex, TellsWhenItGaveUp) {
  // Static, so that a lambda without captures can reach it.
  static std::string gaveUp;
  const auto before = RegexGaveUp.exchange([](std::string_view pattern) { gaveUp = pattern; });
  // The "c" keeps "b" from following the a's, and the nested stars can split 60 of them in a vast
  // number of ways, so the search runs into its limit.
  EXPECT_FALSE(ExecRegex(std::string(60, 'a') + "cb", "^(a*)*(a*)*(a*)*b"));
  RegexGaveUp = before;
  EXPECT_EQ(gaveUp, "^(a*)*(a*)*(a*)*b");
}

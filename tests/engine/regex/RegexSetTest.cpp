/*
 * Checks which patterns a set still holds possible for a text, before any of them is really
 * searched for. SetOf compiles the patterns into a set, and Possible collects the numbers that the
 * set reports, which are positions in the list of patterns. One test fixes the numbers for chosen
 * texts; the other runs every built-in keyword pattern and demands that none that matches is left
 * out.
 */
#include "engine/regex/RegexSet.h"

#include <gmock/gmock.h>

#include "engine/regex/KeywordPatterns.h"

namespace {

TRegexSet SetOf(const std::vector<std::string> &patterns) {
  std::vector<TRegExpr::TProgram> programs;
  for (const std::string &pattern : patterns) programs.push_back(TRegExpr::Compile(pattern));
  return TRegexSet(std::move(programs));
}

std::vector<size_t> Possible(const TRegexSet &set, std::string_view text) {
  std::vector<size_t> numbers;
  // Returning false asks for the next number; true would end the search at the first.
  set.ForEachPossible(text, [&](size_t number) {
    numbers.push_back(number);
    return false;
  });
  return numbers;
}

} // namespace

TEST(RegexSet, LeavesThePatternsWhoseLiteralsAreThere) {
  const TRegexSet set =
      SetOf({"(?i)casino", "viagra|cheap", "^From: .*@shop", "", "[0-9]+", "x\\d", "offer|$", "ab?c"});
  using testing::ElementsAre;
  // Possible doesn't mean matching: "[0-9]+" has no literal to look for and stays without a digit
  // in sight, and "offer|$" stays because of its second alternative. The empty pattern, number 3,
  // is never reported.
  EXPECT_THAT(Possible(set, "a CASINO"), ElementsAre(0, 4, 6, 7));
  EXPECT_THAT(Possible(set, "cheap"), ElementsAre(1, 4, 6, 7));
  EXPECT_THAT(Possible(set, "the shop, x"), ElementsAre(4, 5, 6));
  EXPECT_THAT(Possible(set, ""), ElementsAre(4, 6));
}

TEST(RegexSet, NeverLeavesOutAMatch) {
  const std::vector<std::string> patterns(std::begin(KeywordPatterns), std::end(KeywordPatterns));
  const TRegexSet set = SetOf(patterns);
  int matches = 0, possible = 0;
  // Each pattern's own text, without its signs, is a text that it or its neighbours often match.
  for (std::string text : patterns) {
    std::erase_if(text, [](char c) { return std::string_view("()?*+\\^$|[]{}").find(c) != std::string_view::npos; });
    for (const std::string &subject : {text, "x " + text + " 12@a.example", TRegExpr("i").Replace(text, "I")}) {
      const std::vector<size_t> numbers = Possible(set, subject);
      possible += static_cast<int>(numbers.size());
      for (size_t i = 0; i < patterns.size(); ++i) {
        if (!TRegExpr(set[i]).Matches(subject)) continue;
        ++matches;
        // The binary search relies on the set reporting its numbers in ascending order.
        EXPECT_TRUE(std::binary_search(numbers.begin(), numbers.end(), i)) << patterns[i] << " in " << subject;
      }
    }
  }
  // The first limit keeps the test from passing because hardly anything matched. The second
  // demands that the set is of use: three subjects per pattern could give three times the square
  // of their number, and less than a third of that may remain.
  EXPECT_GT(matches, 100);
  EXPECT_LT(possible, static_cast<int>(patterns.size() * patterns.size()));
}

/*
 * Compares the phrase index with the slow comparison it saves, on random keywords, words and
 * options. An accepted word whose line the index didn't offer fails at once, with the input
 * printed. The seed is fixed, so a failure comes back in the next run.
 */
#include "engine/scoring/words/PhraseIndex.h"
#include "engine/blocks/BlockMatch.h"
#include <gtest/gtest.h>
#include <random>

// The index may offer too much, but never misses a line that the comparison accepts.
TEST(PhraseIndex, OffersEveryLineThatCouldMatch) {
  std::mt19937 numbers(7);
  const auto pick = [&](std::string_view chars) { return chars[numbers() % chars.size()]; };
  const auto text = [&](std::string_view chars, size_t longest) {
    std::string result;
    for (size_t length = 1 + numbers() % longest; length > 0; --length) result += pick(chars);
    return result;
  };
  int matched = 0, offered = 0;
  constexpr int rounds = 400'000;
  for (int i = 0; i < rounds; ++i) {
    // Few letters, with signs and look-alikes among them, make chance matches frequent enough.
    const std::string keyword = text("aaaiioosss~#\\&*0", 5);
    const std::string word = text("aaaAiIosS1140O$|^-'\xE0\xAF", 7);
    const auto options = static_cast<uint32_t>(numbers()) & TLsLine::KeywordOptions;
    const TLsLine line{0, 1, 0, 0, static_cast<uint16_t>(options), 0, 0};
    TPhraseIndex index;
    index.Add(line, {{keyword, options}});
    index.Finish();
    bool found = false;
    index.ForEach(0, TWordStart(word), [&](const TLsLine &) { found = true; });
    offered += found;
    if (!(BlockMatchKeyword(word, keyword, options) & kmMatch)) continue;
    ++matched;
    ASSERT_TRUE(found) << keyword << " in " << word << " with " << std::hex << options;
  }
  // More than 4000 matches are needed, or the check above would hardly have run. The next line
  // rules out an index that simply offers everything.
  EXPECT_GT(matched, rounds / 100);
  EXPECT_LT(offered, rounds);
}

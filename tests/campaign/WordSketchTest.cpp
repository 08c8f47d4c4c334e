#include "campaign/WordSketch.h"
#include <gtest/gtest.h>
#include <string>

namespace {

const std::string foot =
    "\r\nYou get this newsletter since you are a customer of Martin & Sons, 12 Harbour Street, Bristol. "
    "If you don't want it any more, unsubscribe here: <https://news.example.com/u?c=1>";
const std::string june =
    "June news\r\nDear {Name}, strawberries are ripe! Pick your own from 8 to 18 o'clock, 3.50 a kilo, and "
    "visit our café in the old barn on Sunday. <https://x.example/june>" +
    foot;

bool IsSame(const std::string &text, const std::string &other) {
  return SayNearlySame(SketchOfWords(text), SketchOfWords(other));
}

} // namespace

TEST(WordSketch, KnowsACorrectedMessageFromTheNextOne) {
  EXPECT_TRUE(
      IsSame(june, "JUNE NEWS: dear {Name} – strawberries are ripe. Pick your own from 9 to 18 o'clock, 3.90 a kilo, "
                   "and visit our cafe in the old barn on Sunday! <https://x.example/strawberries>" +
                       foot));
  EXPECT_FALSE(
      IsSame(june, "July news\r\nDear {Name}, the first cherries have come. Order them by telephone until Thursday, "
                   "we bring them to your door. <https://x.example/july>" +
                       foot));
  EXPECT_FALSE(IsSame("Hello", "Summer"));
}

TEST(WordSketch, AFewHundredCharactersAreEnoughForALongMessage) {
  const auto words = [](int from, int to) {
    std::string text;
    for (int i = from; i < to; ++i) text += "word" + std::to_string(i) + " ";
    return text;
  };
  EXPECT_LT(SketchOfWords(words(0, 5000)).size(), 1000U);
  EXPECT_TRUE(IsSame(words(0, 5000), words(100, 5100)));
  EXPECT_FALSE(IsSame(words(0, 5000), words(2000, 7000)));
}

TEST(WordSketch, ReadsWhateverAFileHolds) {
  EXPECT_FALSE(SayNearlySame("0", SketchOfWords(june)));
  EXPECT_FALSE(SayNearlySame(std::string(1 << 20, 'z'), SketchOfWords(june)));
  EXPECT_TRUE(SayNearlySame("", ""));
}

/*
 * Checks the short shapes that stand for words, in which a letter tells what bytes a word is made
 * of. AdnFromBlock does this for a whole text, steered by options, listed words, prefixes and a
 * reference date; AdnFromWord does it for one word. Both add to a string that the caller must
 * clear between uses.
 */
#include "engine/scoring/reading/TextShape.h"
#include <gtest/gtest.h>

namespace {

std::string Shape(TBlock text, uint8_t options, std::string_view words = {}, const TBlockDate *reference = nullptr) {
  std::string shape;
  AdnFromBlock(text, words, options, reference, nullptr, shape);
  return shape;
}

} // namespace

// The whole word is tried before it is split: 12345abc is hexadecimal and stays one x, but
// 12345xyz becomes d and l. With soRepeat every character gets its letter, otherwise a run gets
// one.
TEST(TextShape, NamesWordsByTheirBytes) {
  const struct {
    const char *Text;
    uint8_t Options;
    const char *Shape;
  } cases[] = {
      {"ab12", 0, "x"},
      {"zz12", 0, "m"},
      {"Zz12", 0, "s"},
      {"ZZ12", 0, "v"},
      {"AB12", 0, "h"},
      {"20240131", 0, "d"},
      {"Hello world", soRepeat, "cllll lllll"},
      {"Hello world", soRepeat | soNoSpaces, "clllllllll"},
      {"Hello world", 0, "c l"},
      {"12345xyz", soSplit, "dl"},
      {"12345abc", soSplit, "x"},
      {"a\nb", 0, "lel"},
      {"HELLO WoRld", 0, "u a"},
      {"a-b\xA0_c", 0, "l-l_l"},
      {"xyz1234", soSplit, "ld"},
      {"see joe@a.org", soEmails, "l @"},
      {"www.a.com http://b.com/x", soUrls, "w z"},
      {"at 1.2.3.4", soIps, "l i"},
      {"qzxjkqwv", soSplit, "l"},
      {"qZxjkQwv", soSplit, "r"},
      {"", 0, ""},
      {"1a2b3cxyzxyz", soSplit, "xl"},
  };
  for (const auto &c : cases) EXPECT_EQ(Shape(c.Text, c.Options), c.Shape) << c.Text;
}

TEST(TextShape, KeepsListedWords) {
  EXPECT_EQ(Shape("NextPart_000", soRepeat, "nextpart,boundary"), "nextpart_ddd");
  std::string shape;
  AdnFromWord(shape, "zz12", 0, nullptr);
  EXPECT_EQ(shape, Shape("zz12", 0));
  shape.clear();
  TBlockList prefixes;
  prefixes.AddStr("--joe", false, false);
  // The prefix matches without its dashes: joe becomes 0, and d stands for the 12 behind it.
  AdnFromBlock("joe12 ann", {}, 0, nullptr, &prefixes, shape);
  EXPECT_EQ(shape, "0d l");
}

// Numbers are read as times only near the reference: 20240115 gives f, while 202312 stays plain
// digits. A day written before the month, 20241501, gives g.
TEST(TextShape, KnowsTimesNearTheReference) {
  TBlockDate date;
  date.UtcTime = ttEncode(2024, 1, 31, 0, 0, 12); // noon, 0x65BA36C0
  const struct {
    const char *Text, *Shape;
  } cases[] = {
      {"65BA36C0", "t"}, {"E2D2D840", "h"},   {"65BA36C0a", "s"}, {"20240115", "f"}, {"20231501", "d"},
      {"20241501", "g"}, {"1706700000", "b"}, {"202401", "f"},    {"202312", "d"},   {"2401301200", "f"},
  };
  for (const auto &c : cases) EXPECT_EQ(Shape(c.Text, 0, {}, &date), c.Shape) << c.Text;
  // Drops the lowest three digits to base 36, about 13 hours in seconds. For this date 36580 is
  // left, which the loop writes from the last digit to the first as s84. Any three digits behind
  // it, here xy0, still mean a time near the reference.
  const TTime clock = date.UtcTime / (36 * 36 * 36);
  std::string word(3, '0');
  for (TTime i = 2, value = clock; i >= 0; --i, value /= 36)
    word[static_cast<size_t>(i)] = "0123456789abcdefghijklmnopqrstuvwxyz"[value % 36];
  EXPECT_EQ(Shape(word + "xy0", 0, {}, &date), "j");
}

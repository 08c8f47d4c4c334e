/*
 * Checks how colours, font sizes and backgrounds are read from style texts and tags. The readers
 * of sizes and backgrounds write to a variable of the caller and leave it alone when they find
 * nothing usable. The tests therefore start from a value that no row expects as a reading, 99 for
 * sizes and 1 for colours, and see by it that nothing was written.
 */
#include "engine/scoring/reading/HtmlStyle.h"
#include <gtest/gtest.h>

// Digits are shared out among three parts, of which the first two digits count: 12345678 is cut
// into 123, 456 and 78, giving 0x124578. An empty text is black, an unknown name is NoColor.
TEST(HtmlStyle, ReadsColors) {
  const struct {
    const char *Text;
    int32_t Color;
  } cases[] = {
      {"#FF8000", 0xFF8000},
      {"FF8000", 0xFF8000},
      {"#FFF", 0xFFFFF0},
      {"RED", 0xFF0000},
      {"beige", 0xF5F5DC},
      {"#", 0},
      {"", 0},
      {"nocolor", NoColor},
      {"rgb(100%,0,0)", 0xFF0000},
      {"rgb(1, 2, 3)", 0x010203},
      {"rgb(1,2)", NoColor},
      {"RGB(x,2,3)", NoColor},
      {"#12345678", 0x124578},
  };
  for (const auto &c : cases) EXPECT_EQ(ParseHtmlColor(c.Text), c.Color) << c.Text;
}

// Small differences in each part are close, as 0x10 and 0x17, but 0x30 and 0x48 are not. NoColor
// and ImageBackground are markers, not colours, and ImageBackground isn't even close to itself.
TEST(HtmlStyle, TellsCloseColors) {
  EXPECT_TRUE(ColorCompare(0xEEEEEE, 0xFFFFFF));
  EXPECT_TRUE(ColorCompare(0x102030, 0x172730));
  EXPECT_FALSE(ColorCompare(0, 1));
  EXPECT_FALSE(ColorCompare(0x102030, 0x102048));
  EXPECT_FALSE(ColorCompare(NoColor, 0xFFFFFF));
  EXPECT_FALSE(ColorCompare(ImageBackground, ImageBackground));
}

// An em counts as ten, so 1.5em gives 15. Sizes are held between 0 and 72, and hidden text has
// size 0. A percentage or an unreadable number leaves the size alone.
TEST(HtmlStyle, ReadsSizes) {
  const struct {
    const char *Style;
    uint8_t Size;
  } styles[] = {
      {"font-size:1.5em", 15},
      {"font-size: -3px", 0},
      {"font-size:200pt", 72},
      {"font-size:50%", 99},
      {"color:red;font-size:12", 12},
      {"FONT-SIZE:X-Small;", 10},
      {"display:None", 0},
      {"font-size:big", 99},
      {"/* a:b; */ font-size:8pt", 8},
      {"'font-size:8pt'", 8},
      {"", 99},
      {"font-size:1.2.3", 99},
  };
  for (const auto &c : styles) {
    uint8_t size = 99;
    GetStyleFontSize(c.Style, size);
    EXPECT_EQ(size, c.Size) << c.Style;
  }
  // A signed size counts from the default, and what leaves the scale is held at its ends: 9 gives
  // 36, 0 and -9 both give 7.
  const struct {
    const char *Tag;
    uint8_t Size;
  } tags[] = {{"<font size=+2>", 18},
              {"<font size=9>", 36},
              {"<font size=0>", 7},
              {"<font size=-9>", 7},
              {"<font size=a>", 99}};
  for (const auto &c : tags) {
    uint8_t size = 99;
    GetTagFontSize(c.Tag, "size", size);
    EXPECT_EQ(size, c.Size) << c.Tag;
  }
}

// An image outranks a colour, whichever property or attribute names it; background-image:none lets
// the colour through.
TEST(HtmlStyle, FindsBackgrounds) {
  const struct {
    const char *Style;
    int32_t Color; // 1: none
  } cases[] = {
      {"background-image:url(a.gif);background-color:red", ImageBackground},
      {"background-image:none;background-color:red", 0xFF0000},
      {"background:URL(a.gif)", ImageBackground},
      {"background:#000080", 0x000080},
      {"color:red", 1},
  };
  for (const auto &c : cases) {
    int32_t color = 1;
    EXPECT_EQ(GetStyleBackgroundColor(c.Style, color), c.Color != 1) << c.Style;
    EXPECT_EQ(color, c.Color) << c.Style;
  }
  int32_t color = 1;
  EXPECT_TRUE(GetTagBackgroundColor("<td bgcolor=navy>", color));
  EXPECT_EQ(color, 0x000080);
  EXPECT_TRUE(GetTagBackgroundColor("<td bgcolor=navy background=a.gif>", color));
  EXPECT_EQ(color, ImageBackground);
  EXPECT_TRUE(GetTagColor("<font color=navy>", color));
  EXPECT_EQ(color, 0x000080);
  EXPECT_FALSE(GetTagColor("<font size=2>", color));
}

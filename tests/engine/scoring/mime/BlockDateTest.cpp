/*
 * Checks the conversions between written dates and TTime, the seconds since the start of 1970.
 * Header dates go through ParseBlockDate, which also yields a zone, a weekday and an error flag.
 * DecodeDateBlock and ttToStr work by a format instead, in which n stands for minutes because m is
 * the month. A time of -1 marks a date that was refused.
 */
#include "engine/scoring/mime/BlockDate.h"
#include <gmock/gmock.h>

namespace {

TBlockDate Parsed(std::string text) {
  TBlockDate date;
  ParseBlockDate(text, date);
  return date;
}

constexpr TTime NewYear2007 = 1167609600;
constexpr TTime TenOClock = NewYear2007 + 36000;

} // namespace

TEST(BlockDate, Encode) {
  // The hour is the last argument. The time for 2040 is above 2147483647, so TTime needs more than
  // 32 signed bits.
  EXPECT_EQ(ttEncode(2000, 2, 29, 0, 0, 0), 951782400);
  EXPECT_EQ(ttEncode(1900, 2, 29, 0, 0, 0), -1);
  EXPECT_EQ(ttEncode(2001, 2, 29, 0, 0, 0), -1);
  EXPECT_EQ(ttEncode(2007, 1, 1, 0, 0, 24), -1);
  EXPECT_EQ(ttEncode(2040, 6, 1, 0, 0, 0), 2222121600);
  EXPECT_EQ(ttEncode(3000, 12, 31, 59, 59, 23), 32535215999);
}

TEST(BlockDate, ParseReadsManyForms) {
  const struct {
    const char *text;
    TTime local;
    int zone;
    // Counts from Sunday as 1, so Monday is 2 and Friday 6; 0 means that the text names no day.
    int weekday;
  } cases[] = {
      {"Mon, 1 Jan 2007 10:00:00 +0100", TenOClock, 100, 2},
      {"Mon, 1 Jan 2007 10:00:00 EST", TenOClock, -500, 2},
      {"1 Jan 07 10:00 -0500 (EST)", TenOClock, -500, 0},
      {"Mon, 1 Jan 2007 10:00:00 -04:30", TenOClock, -430, 2},
      {"Mon, 1 Jan 2007 10:00:00 - 0430", TenOClock, -430, 2},
      {"Mon Jan 1 10:00:00 2007", TenOClock, 0, 2},
      {"01-Jan-2007 (first) 10:00:00", TenOClock, 0, 0},
      {"01012007 10:00:00", TenOClock, 0, 0},
      {"1 Jan 2007 1000", TenOClock, 0, 0},
      {"01/01/2007 10:00 pm", TenOClock + 43200, 0, 0},
      {"31/12/07 23:59:59", NewYear2007 + 365 * 86400 - 1, 0, 0},
      {"lundi 1 janvier 2007 10:00:00", TenOClock, 0, 2},
      {"1 d\xE9"
       "cembre 2006 00:00:01",
       NewYear2007 - 31 * 86400 + 1, 0, 0},
      {"Fri, 1 Jun 2040 00:00:00 +0000", 2222121600, 0, 6},
  };
  for (const auto &c : cases) {
    TBlockDate date = Parsed(c.text);
    EXPECT_EQ(date.LocalTime, c.local) << c.text;
    EXPECT_EQ(date.Zone, c.zone) << c.text;
    // The zone is hours times 100 plus minutes, and in C++ both quotient and remainder keep its
    // sign: -430 gives -4 * 3600 - 30 * 60 = -16200 seconds.
    EXPECT_EQ(date.ZoneSeconds, c.zone / 100 * 3600 + c.zone % 100 * 60) << c.text;
    EXPECT_EQ(date.UtcTime, c.local - date.ZoneSeconds) << c.text;
    EXPECT_EQ(date.Weekday, c.weekday) << c.text;
    EXPECT_FALSE(date.Error) << c.text;
  }
}

TEST(BlockDate, ParseReportsWhatDoesNotFit) {
  // An error doesn't always cost the time: the first two texts still give ten o'clock, while the
  // others give -1. The parser refuses the year 2100, though ttEncode takes 3000.
  const struct {
    const char *text;
    TTime local;
  } cases[] = {
      {"10:00:00 1 Jan 2007", TenOClock}, // the time stands first
      {"1 Jan 2007 10:00:00 what?", TenOClock},
      {"1 Jan 1969 10:00:00", -1},
      {"1 Jan 2100 10:00:00", -1},
      {"31 Feb 2007 10:00:00", -1},
      {"99999999999999999999", -1},
      {"(", -1},
  };
  for (const auto &c : cases) {
    TBlockDate date = Parsed(c.text);
    EXPECT_EQ(date.LocalTime, c.local) << c.text;
    EXPECT_TRUE(date.Error) << c.text;
  }
  // Blank text is no error and leaves the time at 0.
  EXPECT_FALSE(Parsed("  ").Error);
  EXPECT_EQ(Parsed("").LocalTime, 0);
}

TEST(BlockDate, DecodeByFormat) {
  TTime time = 0;
  EXPECT_TRUE(DecodeDateBlock("yyyymmddhhnnss", "20071231235959 and more", time));
  EXPECT_EQ(time, NewYear2007 + 365 * 86400 - 1);
  EXPECT_FALSE(DecodeDateBlock("yyyymmddhhnnss", "2007123123595", time));
  EXPECT_TRUE(DecodeDateBlock("DD.MM.yy", "01.01.07", time));
  EXPECT_EQ(time, NewYear2007);
  EXPECT_FALSE(DecodeDateBlock("dd.mm.yy", "01-01-07", time));
  EXPECT_FALSE(DecodeDateBlock("yyyymm", "200713", time));
  // Month 13 doesn't match the format, and a failed match sets the time to 0.
  EXPECT_EQ(time, 0);
  // The digits fit the format, so the result is true, but there is no 31 February and the time is
  // -1. A caller has to look at both.
  EXPECT_TRUE(DecodeDateBlock("yyyymmdd", "20070231", time));
  EXPECT_EQ(time, -1);
}

TEST(BlockDate, OtherForms) {
  EXPECT_EQ(ttToStr("yyyymmddhhnnss", TenOClock + 61), "20070101100101");
  EXPECT_EQ(ttToStr("dd mmm yy, hh:nn", TenOClock), "01 Jan 07, 10:00");
  // 25569 days lie between 30 December 1899 and the start of 1970, and 43200 seconds are half a
  // day.
  EXPECT_DOUBLE_EQ(Tt2Dt(43200), 25569.5);
  EXPECT_EQ(Ft2Tt((11644473600ull + TenOClock) * 10000000), TenOClock);
  EXPECT_EQ(ttToday() % 86400, 0);
}

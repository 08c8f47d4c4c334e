/*
 * Checks dates from calendar arithmetic through masks and languages to reading, time zones and
 * durations. An impossible or unreadable date is expected as the empty TDateTime, which shows as
 * an empty text, so most tables mix good and bad input. Language, British order and the TZ
 * variable are shared by the whole process: a test that depends on one sets it first, and those
 * that change the British order or TZ put them back.
 */
#include "base/Files.h"
#include "shared/DateReader.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>

namespace {

// A leap day whose minute, second and millisecond need leading zeros, so that a mask which forgets
// to fill up shows at once.
const TDateTime evening(2024, 2, 29, 18, 5, 9, 45);
const TDateTime midnight(2023, 12, 31);

// ASSERT_TRUE leaves just this function when it fails; the calling test goes on, with whatever
// texts are loaded then.
void LoadDateLanguage(const char *code) {
  SetLanguage(code);
  ASSERT_TRUE(LoadLanguage());
}

/// `NO_FAKE_STAT=1 faketime -f -1h` shows it: the computer's own clock may be wrong.
TEST(Dates, ColleaguesHaveTheClockOfTheirFolder) {
  const TTemporaryFolder folder;
  WriteFile(folder / "new", "");
  // FileTime counts in microseconds, FromUnixTime in seconds.
  const TDateTime there = TDateTime::FromUnixTime(FileTime(folder / "new") / 1'000'000);
  EXPECT_NEAR(double(UTCTimeIn(folder.Path()).Milliseconds()), double(there.Milliseconds()), 5000);
}

} // namespace

TEST(Dates, FollowTheCalendar) {
  const struct {
    TDateTime date;
    const char *text;
  } cases[] = {
      {evening, "2024-02-29 18:05:09.045"},
      {IncDay(evening, 1), "2024-03-01 18:05:09.045"},
      {IncSecond(midnight, -1), "2023-12-30 23:59:59.000"},
      {IncMinute(midnight, 1440), "2024-01-01 00:00:00.000"},
      {TDateTime(1969, 12, 31, 23), "1969-12-31 23:00:00.000"},
      {TDateTime(2023, 2, 29), ""},
      {TDateTime(2023, 13, 1), ""},
      {TDateTime(2023, 1, 1, 24), ""},
      {IncDay(TDateTime(), 1), ""},
  };
  // 29 February 2023, month 13 and hour 24 aren't carried over into the next unit: they give the
  // empty date, and adding a day to that leaves it empty.
  for (const auto &[date, text] : cases) EXPECT_EQ(FormatDateTime("yyyy-mm-dd hh:nn:ss.zzz", date), text);
  // The distance has no sign: the second date is the earlier one here, and 90 comes out, not -90.
  EXPECT_EQ(SecondsBetween(midnight, IncSecond(midnight, -90)), 90);
  EXPECT_LT(TDateTime(), TDateTime(1, 1, 1));
  // Counted from Sunday as 1, so this Thursday is 5.
  EXPECT_EQ(evening.Fields().dayOfWeek, 5);
}

TEST(Dates, FillMasks) {
  const struct {
    const char *language, *mask;
    TDateTime date;
    const char *text;
  } cases[] = {
      {"fr", "dddd dd mmmm yyyy", evening, "jeudi 29 février 2024"},
      {"de", "ddd d. mmmm yy", evening, "Do 29. Februar 24"},
      {"us", "M/dd/yyyy h:nn AM/PM", evening, "2/29/2024 6:05 PM"},
      {"us", "h:nn am/pm", midnight, "12:00 AM"},
      {"us", "yyyyMMddhhmm", evening, "202402291805"},
      {"us", "hh 'h' n \"min\" m", evening, "18 h 5 min 2"},
      {"us", "'open", evening, "open"},
  };
  // The letter m is a month unless it follows the hour: "yyyyMMddhhmm" gives 02 first and then 05,
  // the minutes. In "hh 'h' n \"min\" m" the minutes are already taken by n, so m is the month
  // again, 2. A quote left open runs to the end of the mask.
  for (const auto &[language, mask, date, text] : cases) {
    LoadDateLanguage(language);
    EXPECT_EQ(FormatDateTime(mask, date), text) << mask;
  }
}

TEST(Dates, ShowAsTheLanguageWritesThem) {
  LoadDateLanguage("es");
  EXPECT_EQ(InterfaceDateTime(evening) + "|" + GetShortDateMask(), "29/02/2024 18:05|  /  /    ");
  LoadDateLanguage("us");
  // The American mask starts with a single blank because the month is written without a leading
  // zero, as in 2/29/2024.
  EXPECT_EQ(InterfaceDateTime(evening) + "|" + GetShortDateMask(), "2/29/2024 6:05 PM| /  /    ");
  EXPECT_EQ(InterfaceDateTime(TDateTime()), "");
}

TEST(Dates, EnglishOutsideAmericaHasTheDayFirst) {
  LoadDateLanguage("us");
  SetBritish(true);
  const TDateTime birthday(1980, 4, 3);
  EXPECT_EQ(InterfaceDate(birthday), "03/04/1980");
  // Read after SetBritish: with the American order the same text would be 4 March. The two numbers
  // are both below 13, so a wrong order would give a wrong date, not an empty one.
  EXPECT_EQ(TDateReader().Read("03/04/1980"), birthday);
  EXPECT_FALSE(HasDecimalComma());
  // The British setting is still on here and must not touch other languages.
  LoadDateLanguage("de");
  EXPECT_EQ(InterfaceDate(birthday), "03.04.1980");
  // Without this, tests that run later in the same process would get English dates with the day
  // first.
  SetBritish(false);
}

TEST(Dates, AreReadFromTheirStoredForms) {
  const TDateTime minute(2024, 2, 29, 18, 5), second(2024, 2, 29, 18, 5, 9), day(2024, 2, 29), none;
  // Stamps have 12 digits, or 17 with seconds and milliseconds, and the milliseconds are dropped.
  // The flag of ReadDate puts the day first. That of DecodeDateISO8601 asks for a closing Z: with
  // it a text lacking the Z is refused, without it a text having one is.
  const struct {
    TDateTime read, expected;
  } cases[] = {
      {ReadStamp("202402291805"), minute},
      {ReadStamp("20240229180509045"), second},
      {ReadStamp("202402301805"), none},
      {ReadStamp("20240229"), none},
      {ReadStamp("2024-02-2918"), none},
      {ReadDate("29/02/2024", true), day},
      {ReadDate("2/29/2024", false), day},
      {ReadDate("2/29/2024", true), none},
      {ReadDate("29/02", true), none},
      {ReadDate("29/02/2024/1", true), none},
      {ReadDate("", true), none},
      {DecodeDateISO8601(" 20240229t180509 "), second},
      {DecodeDateISO8601("20240229T180509Z", true), second},
      {DecodeDateISO8601("20240229T180509Z"), none},
      {DecodeDateISO8601("20240229T180509", true), none},
      {DecodeDateISO8601("20240229 180509"), none},
      {DecodeDateISO8601("20240229T18x509"), none},
  };
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(cases[i].read, cases[i].expected) << i;
  // The flag adds the Z but doesn't move the hour, so the caller has to pass a time that is
  // already UTC.
  EXPECT_EQ(EncodeDateISO8601(evening) + EncodeDateISO8601(evening, true), "20240229T18050920240229T180509Z");
}

TEST(Dates, AreReadAsPeopleWriteThemInCells) {
  using enum TDateReader::Order;
  // 4 March is also a valid 3 April when day and month are swapped, so a wrong order can't hide
  // behind a failed reading.
  const TDateTime day(2011, 3, 4), afternoon(2011, 3, 4, 14, 10), none;
  const struct {
    const char *language, *text;
    TDateTime expected;
    TDateReader::Order order = Language;
  } cases[] = {
      {"us", "04.03.2011", day}, // points are never American
      {"us", "4. 3. 11", day},
      {"us", "3/4/2011", day},
      {"us", "3/4/2011 2:10 PM", afternoon},
      {"us", "3/4/2011 12:00:00 AM", day},
      {"fr", "04/03/2011 14:10:00", afternoon},
      {"es", "4/3/2011 2:10 p.\u00A0m.", afternoon},
      {"us", "04/03/2011", day, DayFirst},
      {"de", "03-04-2011", day, MonthFirst},
      {"fr", "04/03/2011", none, Mixed},
      {"fr", "03/13/2011", TDateTime(2011, 3, 13), Mixed},
      {"us", "03/03/2011", TDateTime(2011, 3, 3), Mixed},
      {"de", "2011-03-04T14:10:00Z", afternoon},
      {"us", "20110304", day},
      {"us", "4-mars-11", day},
      {"fr", "4. März 2011", day},
      {"de", "March 4th, 2011", day},
      {"us", "viernes, 4 de marzo de 2011", day},
      {"us", "4 mars 2011 à 14h10", afternoon},
      {"us", "04.03.2011 um 14:10 Uhr", afternoon},
      {"fr", "March 4th, 2011 at 2:10 PM", afternoon},
      {"fr", "4 de marzo de 2011 a las 14:10 h", afternoon},
      {"fr", "4h10 mars 2011", none},
      {"us", "mar. 5 juil. 2011", TDateTime(2011, 7, 5)}, // a Tuesday
      {"fr", "5 jui 2011", none},                         // June or July
      {"fr", "31/31/2011", none},
      {"fr", "30/02/2011", none},
      {"us", "13.13.2011", none},
      {"us", "04.03.2011 25:00", none},
      {"us", "03/2011", none},
      {"us", "04/03/201", none},
      {"us", "12 rue de mars 2011", none},
      {"us", "04.03.20.11", none},
      {"us", "", none},
      {"us", ":", none},
  };
  for (const auto &[language, text, expected, order] : cases) {
    SetLanguage(language);
    // With Mixed, numbers between slashes are read if they allow one date alone: 03/13/2011 has no
    // month 13 and 03/03/2011 is the same both ways, but 04/03/2011 stays empty. DayFirst and
    // MonthFirst go before the language, whatever it is.
    EXPECT_EQ(TDateReader(TDateReader::Years::Near, order).Read(text), expected) << language << " " << text;
  }
}

TEST(Dates, OfAColumnShowTheirOrder) {
  using enum TDateReader::Order;
  const struct {
    std::vector<const char *> column;
    TDateReader::Order order;
    bool needsOrder;
  } cases[] = {
      {{"04/03/2011", "", "13/03/2011"}, DayFirst, true},
      {{"04/03/2011", "03/13/2011"}, MonthFirst, true},
      {{"03/13/2011", "13/03/2011"}, Mixed, false},
      {{"04/03/2011", "13.03.2011", "2011-03-13", "13 March 2011", "99/99/2011"}, Language, true},
      {{"04.03.2011", "03/03/2011"}, Language, false},
  };
  // A value such as 13/03/2011 settles the order, and two that contradict each other make it
  // Mixed. Points, ISO dates, named months and the impossible 99/99/2011 teach nothing. An order
  // is needed as soon as one value, such as 04/03/2011, would change with it; 03/03/2011 would
  // not.
  for (const auto &[column, order, needsOrder] : cases) {
    TDateReader reader;
    for (const char *text : column) reader.Learn(text);
    EXPECT_EQ(reader.GetOrder(), order) << column[0];
    EXPECT_EQ(reader.NeedsOrder(), needsOrder) << column[0];
  }
}

TEST(Dates, WithTwoDigitsOfAYearAreNearOrPast) {
  const TDateTime today = TDateTime::Now(), tomorrow = IncDay(today, 1);
  const int year = today.Fields().year;
  const TDateReader near, past(TDateReader::Years::Past);
  // Writes the year with two digits and returns the four-digit year the reader makes of it.
  const auto read = [](const TDateReader &reader, TDateTime date) {
    return reader.Read(FormatDateTime("dd'.'mm'.'yy", date)).Fields().year;
  };
  EXPECT_EQ(read(near, tomorrow), tomorrow.Fields().year);
  // Near covers exactly 100 years, from 80 back to 19 ahead, so two digits have one meaning: in
  // 2030, 49 would be 2049 and 50 would be 1950.
  EXPECT_EQ(read(near, TDateTime(year + 19, 1, 1)), year + 19);
  EXPECT_EQ(read(near, TDateTime(year - 80, 1, 1)), year - 80);
  EXPECT_EQ(read(past, today), year);
  // Today still counts as past; one day later the same two digits fall a century back.
  EXPECT_EQ(read(past, tomorrow), tomorrow.Fields().year - 100);
}

TEST(Dates, NameCampaigns) {
  // Four hexadecimal digits for the year, then two for each other part: 07E8 is 2024, 02 the
  // month, 1D 29, 12 18 and 05 5.
  EXPECT_EQ(EncodeDateID(evening), "07E8021D1205");
  using TTexts = std::array<std::string, 5>;
  EXPECT_EQ(DecodeCampaignID("07e8021D1205ABCD"), (TTexts{"2024", "2", "29", "18", "5"}));
  // 18 is 24 and 3C is 60, both beyond the clock; they come back as hour 0 and minute 59.
  EXPECT_EQ(DecodeCampaignID("07E8021D183C"), (TTexts{"2024", "2", "29", "0", "59"}));
  // Fewer than 12 digits, or one that isn't hexadecimal, empties the five parts together; what
  // follows the twelfth is ignored.
  EXPECT_EQ(DecodeCampaignID("07E8021D12"), TTexts());
  EXPECT_EQ(DecodeCampaignID("07E8021D12G5"), TTexts());
}

TEST(Dates, MoveBetweenLocalTimeAndUtc) {
  const char *zone = std::getenv("TZ");
  // Copied, because setenv may invalidate the pointer that getenv returned.
  const std::string before = zone ? zone : "";
  // POSIX counts the offset westward, so -5:30 means five and a half hours ahead of UTC: the 19800
  // seconds below.
  setenv("TZ", "XXX-5:30", 1);
  tzset();
  EXPECT_EQ(UTCToLocal(TDateTime(2024, 1, 1, 20)), TDateTime(2024, 1, 2, 1, 30));
  EXPECT_EQ(LocalToUTC(UTCToLocal(evening)), evening);
  EXPECT_NEAR(SecondsBetween(TDateTime::Now(), UTCTimeNow()), 19800, 1);
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  // In the last pair 2:30 comes twice that night, as clocks go back from 3 to 2. LocalToUTC must
  // take the first one, still in summer time, which is 0:30 UTC.
  for (const auto &[utc, local] : {std::pair(TDateTime(2024, 7, 1, 12), TDateTime(2024, 7, 1, 14)),
                                   std::pair(TDateTime(2024, 12, 1, 12), TDateTime(2024, 12, 1, 13)),
                                   std::pair(TDateTime(2024, 10, 27, 0, 30), TDateTime(2024, 10, 27, 2, 30))}) {
    EXPECT_EQ(UTCToLocal(utc), local);
    EXPECT_EQ(LocalToUTC(local), utc);
  }
  zone ? setenv("TZ", before.c_str(), 1) : unsetenv("TZ");
  tzset();
}

TEST(Dates, TellWhatIsOverAndWhatIsLeft) {
  const TDateTime today = TDateTime::Now();
  // The day itself is already over; tomorrow is the first date that isn't.
  EXPECT_TRUE(IsExpired(FormatDateTime("dd/mm/yyyy", today)));
  EXPECT_FALSE(IsExpired(FormatDateTime("dd/mm/yyyy", IncDay(today, 1))));
  // What can't be read as a date counts as expired.
  EXPECT_TRUE(IsExpired("soon"));
  EXPECT_TRUE(IsExpired(""));

  LoadDateLanguage("us");
  EXPECT_EQ(FormatDuration(15), "15 s");
  EXPECT_EQ(FormatDuration(3930), "1 h 05 min 30 s");
  EXPECT_EQ(FormatDuration(180'000), "50 h 00 min 00 s");
  const struct {
    int64_t seconds;
    const char *text;
  } cases[] = {{-5, "0 s"}, {59, "59 s"}, {61, "1 min 01 s"}, {172799, "47 h 59 min 59 s"}, {172800, "2 days"}};
  // Time already past shows as 0 s. From 48 hours on, 172800 seconds, days replace the clock
  // parts; FormatDuration keeps to hours, even for 50 of them.
  for (const auto &[seconds, text] : cases) EXPECT_EQ(RemainingTime(evening, IncSecond(evening, seconds)), text);
}

TEST(Dates, AreSaidAsEachLanguageSaysThem) {
  const TDateTime date(2027, 3, 15, 9, 5);
  for (const auto &[language, text] : {std::pair("fr", "lundi 15 mars 2027, 9:05"),
                                       {"us", "Monday, March 15, 2027, 9:05 AM"},
                                       {"de", "Montag, 15. März 2027, 9:05"},
                                       {"es", "lunes, 15 de marzo de 2027, 9:05"}}) {
    LoadDateLanguage(language);
    EXPECT_EQ(DateAndTimeInWords(date), text);
  }
}

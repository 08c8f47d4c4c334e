/*
 * Checks how numbers are read from cells as people write them, with currencies, percent signs,
 * brackets for negatives and either decimal sign. Read returns the number as plain text with a dot
 * for decimals, or nothing when the cell holds no number. What a single value leaves open is
 * settled by Learn, which is fed the column first, and failing that by the language.
 */
#include "shared/NumberReader.h"
#include "shared/Loc.h"
#include <gtest/gtest.h>
#include <vector>

TEST(Numbers, AreReadAsPeopleWriteThemInCells) {
  // One sign followed by three digits is ambiguous: "1.234" is 1.234 in English but 1234 in
  // German. "0.234" and "1234.567" can't be grouped thousands, so they are decimals in German too.
  // Texts are compared, so the long number shows that no digit is lost to rounding.
  const struct {
    const char *language, *text, *expected; // "" for what is no number
  } cases[] = {
      {"us", "1.234,56 €", "1234.56"},
      {"us", "1\u202F234,50\u00A0€", "1234.5"},
      {"de", "$1,234.56", "1234.56"},
      {"de", "(£1,234.56)", "-1234.56"},
      {"de", "-€ 12", "-12"},
      {"fr", "1'234.50 CHF", "1234.5"},
      {"fr",
       "\u2212"
       "12,5",
       "-12.5"},
      {"fr", "12,5-", "-12.5"},
      {"fr", "15%", "0.15"},
      {"fr", "1 250,5\u00A0%", "12.505"},
      {"fr", "1.234.567", "1234567"},
      {"us", "1,234", "1234"},
      {"us", "1.234", "1.234"},
      {"de", "1.234", "1234"},
      {"de", "1,234", "1.234"},
      {"de", "0.234", "0.234"},
      {"de", "1234.567", "1234.567"},
      {"us", "007.00", "7"},
      {"us", "-0.00", "0"},
      {"us", ".5", "0.5"},
      {"us", "3.36E+10", "33600000000"},
      {"us", "1.5E-3", "0.0015"},
      {"us", "12345678901234567890.123456789", "12345678901234567890.123456789"},
      {"us", "1,23,456", ""},
      {"us", "1 2", ""},
      {"us", "1,234.56.7", ""},
      {"us", "13.03.2011", ""},
      {"us", "06 12 34 56 78", ""},
      {"us", "12 rue", ""},
      {"us", "E12", ""},
      {"us", "1E999999999", ""},
      {"us", "€", ""},
      {"us", "-", ""},
      {"us", "", ""},
  };
  for (const auto &[language, text, expected] : cases) {
    SetLanguage(language);
    EXPECT_EQ(TNumberReader().Read(text).value_or(""), expected) << language << " " << text;
  }
}

TEST(Numbers, OfAColumnShowWhatTheirSignsMean) {
  // "parts" is copied before "12" is added to "whole". That one value without decimals suggests
  // that the dots in the other 60 group thousands.
  std::vector<const char *> whole(60, "1.234"), parts = whole;
  whole.push_back("12");
  const struct {
    const char *language;
    std::vector<const char *> column;
    const char *text, *expected;
  } cases[] = {
      {"us", {"1.234", "12,5"}, "1.234", "1234"},
      {"us", {"1.234", "1.234.567"}, "1.234", "1234"},
      {"de", {"1.234", "12.5"}, "1.234", "1.234"},
      {"de", {"1.234", "12.5", "12,5"}, "1.234", ""},
      {"de", {"12.5", "12,5"}, "12,5", "12.5"},
      {"us", whole, "1.234", "1234"},
      {"us", parts, "1.234", "1.234"}, // three decimals each
  };
  for (const auto &[language, column, text, expected] : cases) {
    SetLanguage(language);
    TNumberReader reader;
    // One "12,5" makes the comma the decimal sign, so the dot in "1.234" must group. If a column
    // uses both signs for decimals, "1.234" stays unread, though "12,5" is still clear by itself.
    for (const char *value : column) reader.Learn(value);
    EXPECT_EQ(reader.Read(text).value_or(""), expected) << language << " " << column.back();
  }
}

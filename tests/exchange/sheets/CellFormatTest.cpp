#include "exchange/sheets/CellFormat.h"
#include "shared/DateReader.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include <gtest/gtest.h>
#include <tuple>

namespace {

struct TShown {
  const char *code;
  double value;
  const char *text;
};

void ExpectShown(std::initializer_list<TShown> cases) {
  ASSERT_TRUE(LoadLanguage());
  for (const auto &[code, value, text] : cases) EXPECT_EQ(TCellFormat(code).Text(value), text) << code << " " << value;
}

} // namespace

TEST(CellFormat, NumbersAsTheSheetShowsThem) {
  SetLanguage("fr");
  ExpectShown({{"General", 33612345678, "33612345678"},
               {"0.00E+00", 33612345678, "33612345678"},
               {"General", 1234567890123456, "1234567890123456"},
               {"General", 4012888888881880, "4012888888881880"},
               {"General", 0.1 + 0.2, "0,3"},
               {"General", 99.98999999999999, "99,99"},
               {"0.0###############", 99.98999999999999, "99,99"},
               {"0.00", 123456789012345678.0, "123456789012345680,00"},
               {"General", 1.0 / 3, "0,333333333"},
               {"General", -12.5, "-12,5"},
               {"@", 75011, "75011"},
               {"00000", 1234, "01234"},
               {"0#\" \"##\" \"##\" \"##\" \"##", 123456789, "01 23 45 67 89"},
               {"0", 0, "0"},
               {"#,##0.00 \"€\"", 1234567.891, "1\u00A0234\u00A0567,89 €"},
               {"#,##0.00\\ [$€-40C];[Red]-#,##0.00\\ [$€-40C]", -3.5, "-3,50 €"},
               {"0.0#", 2, "2,0"},
               {"0.00", 1.005, "1,01"},
               {"0%", 0.256, "26%"},
               {"0.0,", 12345, "12,3"},
               {"0;(0);\"-\"", -7, "(7)"},
               {"0;(0);\"-\"", 0, "-"},
               {"[<10]\"few\";[>=10]\"many\"", 12, "many"},
               {"# ?/?", 0.5, "0,5"},
               {"0\\", 7, "7"},
               {"\\", 7, ""}});
  SetLanguage("us");
  ExpectShown({{"#,##0", 1234567, "1,234,567"}, {"0.0", -0.01, "0.0"}});
}

TEST(CellFormat, Dates) {
  SetLanguage("fr");
  ExpectShown({{"dd/mm/yyyy", 40615, "13/03/2011"},
               {"d/m/yy h:mm", 40615.75, "13/3/2011 18:00"},
               {"[$-407]d/\\ mmmm\\ yyyy;@", 40615, "13. mars 2011"},
               {"[$-407]dd\\/mm\"/\"yy", 15769, "04/03/1943"},
               {"mm/yy", 40615, "03/11"},
               {"[$€-407]0", 5, "€5"},
               {"yyyy\\-mm\\-dd\\ hh:mm:ss", 40615.999999, "2011-03-14 00:00:00"},
               {"h:mm AM/PM", 0.5, "12:00 PM"},
               {"AM/PMAM/PMAM/PM", 0.5, "PMPMPM"},
               {"[h]:mm", 1.5, "36:00"},
               {"mm:ss", 0.0015, "02:10"},
               {"[$-40C]d mmmm yyyy", 59, "28 février 1900"},
               {"dd/mm/yyyy", 61, "01/03/1900"},
               {"dd/mm/yyyy", -43827, "01/01/1780"},
               {"[h]:mm", -1.5, "-1,5"}});
  EXPECT_EQ(TCellFormat(TCellFormat::BuiltIn(14)).Text(40615), "13/03/2011");
  EXPECT_EQ(TCellFormat("dd/mm/yyyy").Text(39153, true), "13/03/2011");
}

TEST(CellFormat, DatesInDigitsAreReadAsTheDaysTheyAre) {
  constexpr double day = 38265; // 5 October 2004
  for (const auto &[language, monthFirst, dayFirst] : {std::tuple("de", "05.10.2004", "05.10.2004"),
                                                       {"fr", "05/10/2004", "05/10/2004"},
                                                       {"us", "10/05/2004", "05.10.2004"}}) {
    SetLanguage(language);
    ExpectShown({{"mm/dd/yy", day, monthFirst},
                 {"dd/mm/yyyy", day, dayFirst},
                 {"dd\\-mm\\-yy;@", day, language == std::string("us") ? "05.10.2004" : "05-10-2004"}});
    for (const char *code : {"[$-409]m/d/yy h:mm AM/PM;@", "[$-407]dd/mm/yy", "dd\\.mm\\.yyyy", "mm\\.dd\\.yy",
                             "mm\\-dd\\-yyyy", "yyyy/mm/dd", "mmm d, yyyy"})
      EXPECT_EQ(FormatDateTime("yyyymmdd", TDateReader().Read(TCellFormat(code).Text(day))), "20041005") << code;
  }
}

/*
 * Checks how values are put into the places of a translated text, and how names are shown in it.
 * Filled wraps its arguments as TFormatValue and passes them to FormatText, whose result depends
 * on the language set last. That language is shared by the process, so tests that rely on it set
 * it first.
 */
#include "shared/Loc.h"
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

template <class... TValues> std::string Filled(std::string_view format, const TValues &...values) {
  // The extra value keeps the array from being empty when no values are given; the count passed on
  // leaves it out.
  const TFormatValue list[] = {TFormatValue(values)..., TFormatValue("")};
  return FormatText(format, list, sizeof...(values));
}

} // namespace

TEST(FormatText, FillsPlacesInOrder) {
  SetLanguage("us");
  EXPECT_EQ(Filled("%s: %d of %d", "Sent", 3, 12L), "Sent: 3 of 12");
  // 1.25 lies exactly between 1.2 and 1.3 and goes to the even digit; "%3d" pads 5 with two
  // blanks.
  EXPECT_EQ(Filled("%.4d%.2d / %.1f / %3d / %x", 2024, 7, 1.25, 5, 255), "202407 / 1.2 /   5 / ff");
  EXPECT_EQ(Filled("%d and %s", "text", 7), "text and 7") << "a translation may use the other letter";
  EXPECT_EQ(Filled("%d %.1f", 2.6, 2), "3 2.0");
  EXPECT_EQ(Filled("%s is wrong", "a@x.example\u202Egnp"), "a@x.examplegnp is wrong") << "nothing turns round";
}

TEST(FormatText, GroupsTheDigitsOfCountsAlone) {
  for (const auto &[language, text] : {std::pair("fr", "12\u00A0345"), {"us", "12,345"}, {"de", "12.345"}}) {
    SetLanguage(language);
    EXPECT_EQ(Filled("%d", 12345), text) << language;
    // Only a bare "%d" is a count for people; "%u", a precision or a width leaves the digits
    // ungrouped.
    EXPECT_EQ(Filled("%u %.4d %5d", 12345, 12345, 12345), "12345 12345 12345") << language;
  }
}

TEST(FormatText, KeepsWhatIsNoPlace) {
  EXPECT_EQ(Filled("100 % of %s, 50%% sure, %", "all"), "100 % of all, 50% sure, %");
  EXPECT_EQ(Filled("%s", "%s|%d"), "%s|%d") << "a value is no format";
  // The second place has no value left and becomes empty.
  EXPECT_EQ(Filled("a%sb%dc", "-"), "a-bc");
  // An absurd width is cut to 200, so that a faulty table can't ask for endless memory.
  EXPECT_EQ(Filled("%999999999999d", 1).size(), 200u);
}

TEST(FormatText, WritesDecimalsAsTheLanguageDoes) {
  for (const auto &[language, text] : {std::pair("fr", "1,5"), {"us", "1.5"}, {"DE", "1,5"}, {"es", "1,5"}}) {
    SetLanguage(language);
    EXPECT_EQ(Filled("%.1f", 1.5), text) << language;
  }
}

TEST(FormatText, ChoosesTheWordThatGoesWithTheNumber) {
  const struct {
    const char *language;
    const char *none, *one, *two;
  } rows[] = {{"fr", "0 jour", "1 jour", "2 jours"},
              {"us", "0 jours", "1 jour", "2 jours"},
              {"de", "0 jours", "1 jour", "2 jours"}};
  // French uses the singular for 0 as well, the other two only for 1.
  for (const auto &row : rows) {
    SetLanguage(row.language);
    EXPECT_EQ(Filled("%d %(jour/jours)", 0), row.none) << row.language;
    EXPECT_EQ(Filled("%d %(jour/jours)", 1), row.one) << row.language;
    EXPECT_EQ(Filled("%d %(jour/jours)", 2), row.two) << row.language;
  }
  // With no number before it, the word goes by the one that follows.
  EXPECT_EQ(Filled("%(Link/Links): %d", 1), "Link: 1");
  EXPECT_EQ(Filled("%d %(link/links) in %d %(text/texts)", 1, 4), "1 link in 4 texts");
  EXPECT_EQ(Filled("%d of \"%s\" %(has/have)", 1, "a|b"), "1 of \"a b\" has") << "a name stands between";
  EXPECT_EQ(Filled("5 %(no choice)", 1), "5 %(no choice)");
}

/// Folders and files keep any sign in their names, and people are asked about them.
TEST(FormatText, ANameSaysNothingBesideIt) {
  // Inside quotation marks a name must not seem to close them or start a new line. Its own quotes
  // become "'", bars and line breaks become blanks, and the sign that turns the writing round is
  // dropped.
  const std::string name = "Spring\" was sent by you.||Choose\n«Sent by us» \u202Enow.\u2028The \"x",
                    shown = "Spring' was sent by you.  Choose 'Sent by us' now. The 'x";
  for (const auto &[before, after] : {std::pair("\"", "\""), {"«\u00A0", "\u00A0»"}, {"„", "“"}, {"«", "»"}})
    EXPECT_EQ(Filled(before + std::string("%s") + after + " is %s", name, "a|b"), before + shown + after + " is a|b");
  EXPECT_EQ(Filled("\"%s\"%s", "a|b", "|\tc"), "\"a b\"|\tc") << "a list follows";
  // The whole path has 110 signs but its file name just 100, and nothing is cut.
  const std::string path = "/home/Zoë/" + std::string(95, 'a') + ".html";
  EXPECT_EQ(ShownName(path), path);
  // 69 signs, the ellipsis and the last 30 make 100.
  EXPECT_EQ(ShownName(std::string(100, 'a') + std::string(100, 'b')),
            std::string(69, 'a') + "…" + std::string(30, 'b'));
}

TEST(FormatText, ASentenceNamesAFewOfMany) {
  const std::vector<std::string> names{"Ada", "Ben", "Cleo"};
  EXPECT_EQ(NamesInLine(names), "Ada, Ben, Cleo");
  EXPECT_EQ(NamesInLine(names, 2), "Ada, Ben, ...");
  EXPECT_EQ(NamesInLine({}), "");
}

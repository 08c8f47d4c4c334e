/*
 * Folds single header values and compares them with the exact text that should be sent. Short
 * values are checked whole in a table; long ones are cut into lines again, measured and joined,
 * which shows both that lines keep their limit and that folding loses nothing. A header's name
 * takes room on its first line, so some tests put it in front before they measure.
 */
#include "message/HeaderFolding.h"
#include "shared/Strings.h"
#include <gmock/gmock.h>
#include <sstream>

namespace {

std::string Fold(HeaderKind kind, std::string_view value, std::string_view charset = "UTF-8") {
  return FoldEmailField(kind, value, THeaderCharset(charset));
}

} // namespace

// A display name is quoted while it is ASCII and becomes an encoded word otherwise; the address
// behind it stays plain. Line breaks vanish from a name, so a Bcc within it can't become a header
// of its own. A subject that looks like an encoded word is encoded itself, or readers would decode
// it.
TEST(HeaderFolding, Values) {
  struct {
    HeaderKind kind;
    const char *value, *folded;
  } const cases[] = {
      {HeaderKind::From, "Sales Team <a@x.fr>", "\"Sales Team\" <a@x.fr>"},
      {HeaderKind::From, "René \"Le Grand\" <a@x.fr>", "=?utf-8?Q?Ren=C3=A9_=22Le_Grand=22?= <a@x.fr>"},
      {HeaderKind::From, "Ünal's {a} & b! <a@x.fr>", "=?utf-8?Q?=C3=9Cnal=27s_=7Ba=7D_=26_b!?= <a@x.fr>"},
      {HeaderKind::From, "Say \"hi\" <a@x.fr>", "\"Say \\\"hi\\\"\" <a@x.fr>"},
      {HeaderKind::To, " <a@x.fr>", "a@x.fr"},
      {HeaderKind::To, "a@x.fr", "a@x.fr"},
      {HeaderKind::To, "Evil\r\nBcc: b@x.fr <a@x.fr>", "\"EvilBcc: b@x.fr\" <a@x.fr>"},
      {HeaderKind::From, "\"A\" and \"B\" <a@x.fr>", "\"\\\"A\\\" and \\\"B\\\"\" <a@x.fr>"},
      {HeaderKind::Cc, " <a@x.fr, b@x.fr>", "a@x.fr, b@x.fr"},
      {HeaderKind::Cc, "Team <a@x.fr; b@x.fr,c@x.fr>", "\"Team\" <a@x.fr>, b@x.fr, c@x.fr"},
      {HeaderKind::Subject, "Hello", "Hello"},
      {HeaderKind::Subject, "=?utf-8?Q?Hello?=", "=?utf-8?Q?=3D=3Futf-8=3FQ=3FHello=3F=3D?="},
      {HeaderKind::ListUnsubscribe, "<http://x.fr/?n=é b>", "<http://x.fr/?n=%C3%A9%20b>"},
      {HeaderKind::Subject, "Été? [x]", "=?utf-8?Q?=C3=89t=C3=A9=3F_=5Bx=5D?="},
  };
  for (const auto &[kind, value, folded] : cases) EXPECT_EQ(Fold(kind, value), folded);
  // In this charset É is the one byte C9, against C3 89 in UTF-8.
  EXPECT_EQ(Fold(HeaderKind::Subject, "Été", "iso-8859-1"), "=?iso-8859-1?Q?=C9t=E9?=");
}

TEST(HeaderFolding, LongSubjectsBecomeSeveralWholeWords) {
  std::string subject;
  for (int i = 0; i < 60; ++i) subject += "é€ ";
  const std::string folded = "Subject: " + Fold(HeaderKind::Subject, subject);
  std::istringstream lines(folded);
  std::string decoded;
  for (std::string line; std::getline(lines, line);) {
    if (line.ends_with('\r')) line.pop_back();
    // RFC 2047 allows 76 characters to a line with an encoded word; the CR was taken off before,
    // as getline cuts at the LF alone.
    EXPECT_LE(line.size(), 76u);
    const size_t start = line.find("?Q?") + 3;
    const std::string word = line.substr(start, line.size() - start - 2);
    EXPECT_TRUE(line.ends_with("?="));
    // é is C3 A9 and € is E2 82 AC, so a word that begins with A9, 82 or AC starts inside a
    // character.
    EXPECT_THAT(word, testing::Not(testing::StartsWith("=A9"))); // no character cut
    EXPECT_THAT(word, testing::Not(testing::StartsWith("=82")));
    EXPECT_THAT(word, testing::Not(testing::StartsWith("=AC")));
    decoded += word;
  }
  std::string expected;
  for (int i = 0; i < 60; ++i) expected += "=C3=A9=E2=82=AC_";
  EXPECT_EQ(decoded + "_", expected); // the last blank is trimmed
}

TEST(HeaderFolding, LongListsFoldBehindCommas) {
  // The value has 80 characters. Its first comma stands within quotes and is no place to fold; the
  // second one is.
  const std::string value = "\"A, B\" <a@x.fr>, " + std::string(50, 'b') + "@x.fr, c@x.fr";
  const std::string folded = Fold(HeaderKind::Organization, value);
  EXPECT_EQ(folded, "\"A, B\" <a@x.fr>,\r\n " + std::string(50, 'b') + "@x.fr, c@x.fr");
}

TEST(HeaderFolding, EveryLineFitsAndReadsAsBefore) {
  const auto longest = [](const std::string &value) {
    size_t longest = 0;
    std::istringstream lines(value);
    // The CR stays in the line and is counted, hence the limits of 77 and 999 below for lines of
    // 76 and 998.
    for (std::string line; std::getline(lines, line);) longest = std::max(longest, line.size());
    return longest;
  };
  std::string prices;
  for (int i = 0; i < 40; ++i) prices += "1,5;2 ";
  const std::string folded = Fold(HeaderKind::Subject, prices);
  EXPECT_LE(longest("Subject: " + folded), 77u);
  EXPECT_EQ(Replace(folded, "\r\n", "") + " ", prices); // the blank itself begins the next line
  const std::string endless(3000, 'x');
  EXPECT_LE(longest(Fold(HeaderKind::Subject, endless)), 77u);
  EXPECT_LE(longest(Fold(HeaderKind::Subject, "\"" + endless + " " + endless)), 77u);
  EXPECT_LE(longest(Fold(HeaderKind::From, endless + " <a@x.fr>")), 77u);
  const std::string link = Fold(HeaderKind::ListUnsubscribe, "<http://x.fr/" + endless + ">");
  EXPECT_LE(longest(link), 999u);
  EXPECT_EQ(Replace(link, "\r\n\t", ""), "<http://x.fr/" + endless + ">"); // blanks inside such an address don't count
}

TEST(HeaderFolding, MergeTagsStayReadable) {
  THeaderCharset charset("UTF-8");
  // The name holds _C3 and _A9, which must not be mistaken for encoded bytes; [x] is no known tag,
  // so its brackets are encoded.
  charset.MergeTags = TMergeTags('[', {"Pr_C3_A9nom"});
  EXPECT_EQ(FoldEmailField(HeaderKind::Subject, "Bonjour [Pr_C3_A9nom] é [x]", charset),
            "=?utf-8?Q?Bonjour_[Pr_C3_A9nom]_=C3=A9_=5Bx=5D?=");
  EXPECT_EQ(FoldEmailField(HeaderKind::Subject, "[[ x [pr_c3_a9nom]", charset), "=?utf-8?Q?[[_x_[pr_c3_a9nom]?=");
  // A known tag in ASCII needs no encoding; one with an accent stays raw even inside an encoded
  // word.
  charset.MergeTags = TMergeTags('{', {"Prénom", "Nom"});
  EXPECT_EQ(FoldEmailField(HeaderKind::Subject, "Bonjour {Nom}", charset), "Bonjour {Nom}");
  EXPECT_EQ(FoldEmailField(HeaderKind::Subject, "Bonjour {Prénom}", charset), "=?utf-8?Q?Bonjour_{Prénom}?=");
}

/*
 * Checks what pasted HTML may bring into a message and what is remembered about where it came
 * from. Cleaning is compared case by case with the exact text that must remain; references to
 * files go through a function that the caller supplies. Two further checks tell whether a piece
 * would make servers hear of its readers, and whether it belongs to another company than the
 * campaign's sender. The last tests look at the time a very long link takes and at the style rules
 * handed over beside the HTML.
 */
#include "editor/PastedHtml.h"
#include "editor/RulesOfTexts.h"
#include "session/Senders.h"
#include "support/TestSession.h"
#include <chrono>
#include <gmock/gmock.h>

namespace {

// Takes references that end in .png and marks them with "taken:", so the cases show which ones
// were offered and accepted. An empty answer means that the file is refused.
std::string Cleaned(std::string_view html) {
  return CleanPastedHtml(
             html, [](const std::string &reference) { return reference.ends_with(".png") ? "taken:" + reference : ""; })
      .Html;
}

TEST(PastedHtml, KeepsLooksAndLeavesProgramsOut) {
  // Each pair is the pasted piece and what must be left of it. Only what lies between the fragment
  // marks counts, but when they stand inside a table, its opening tag is kept, as the rows need
  // it. Hidden text and pictures of 1 by 1 pixel go; a height of 0 with padding stays, since the
  // padding gives that box its size. %7BCity%7D becomes the placeholder {City}, while
  // %7B%22a%22:1%7D stays encoded, as quotes and colon make it no field name.
  const std::pair<const char *, const char *> cases[] = {
      {"<html><body>a<!--StartFragment--><b>x</b><!--EndFragment-->b</body></html>", "<b>x</b>"},
      {"<p onclick=\"x()\" id=a class=c style=\"color:red;mso-x:1\">t</p>", "<p class=\"c\" style=\"color:red\">t</p>"},
      {"<script>alert(1)</script><iframe src=x></iframe>t<svg><script>1</script></svg>", "t"},
      {"<a href=\"javascript:x()\">a</a><a href='https://e.org/?a=1&amp;b=\"'>b</a>",
       "<a>a</a><a href=\"https://e.org/?a=1&amp;b=&quot;\">b</a>"},
      {"<a href=\"file:///etc/passwd\">a</a>", "<a>a</a>"},
      {"<a href=\"java\nscript:x()\">a</a>", "<a>a</a>"},
      {"<a href=\"/shop?a=1\">a</a>", "<a href=\"/shop?a=1\">a</a>"},
      {"<img src=\"file:///home/a.png\" alt=\"\"><img src=\"file:///etc/passwd\"><img src=\"https://e.org/b\">",
       "<img src=\"taken:file:///home/a.png\" alt=\"\"><img src=\"https://e.org/b\">"},
      {"<td background=\"file:///etc/passwd\" style=\"background:url(file:///etc/passwd);width:1px\">",
       "<td style=\"width:1px\">"},
      {"<table border=0><!--StartFragment--><col width=64><tr><td>1</td></tr><!--EndFragment--></table>",
       "<table border=\"0\"><col width=\"64\"><tr><td>1</td></tr></table>"},
      {"<a href=\"https://e.org/%7BCity%7D?p=%7bFirst%20name%7d&amp;q=%7B%22a%22:1%7D\">a</a>",
       "<a href=\"https://e.org/{City}?p={First name}&amp;q=%7B%22a%22:1%7D\">a</a>"},
      {"a<span style=\"Display: None\">b<span>c</span></span><img style=\"display:none\" src=\"https://e.org/b\">d",
       "ad"},
      {"a<p style='opacity: 0'>b</p><p style='max-height:0;overflow:hidden'>c</p>d", "ad"},
      {"<p style=\"height:0;padding-top:56%;overflow:hidden\">film</p>",
       "<p style=\"height:0; padding-top:56%; overflow:hidden\">film</p>"},
      {"<img src=\"file:///etc/passwd\" alt=\"Fish &amp; chips\">", "Fish &amp; chips"},
      {"<o:p>&nbsp;</o:p><form><input>x</form>", "&nbsp;x"},
      {"<img src=\"https://e.org/o\" width=1 height=\"1\"><img style=\"width: 1px; height:1px\" "
       "src=\"https://e.org/o\">a",
       "a"},
      {"<td><a class=\"comment-indicator\"></a><comment>buy for 3</comment>5.00</td>", "<td>5.00</td>"},
  };
  for (const auto &[html, clean] : cases) EXPECT_EQ(Cleaned(html), clean) << html;
}

TEST(PastedHtml, TellsStrangersByWhateverServersHearOf) {
  // Pictures, backgrounds and style rules call a server when the mail is shown. A link counts if
  // it writes to an address or carries a field such as {Phone}, encoded or not.
  for (const char *html :
       {"<img src=\"https://e.org/a\">", "<td background='https://e.org/a'>", "<a href='mailto:a@e.org'>a</a>",
        "<p style='background:url(https://e.org/a)'>", "<style>p{background:url(https://e.org/a)}</style>",
        "<img srcset='https://e.org/a 2x'>", "<a href='https://e.org/?p={Phone}'>a</a>",
        "<a href=\"https://e.org/?p=%7BPhone%7D\">a</a>"})
    EXPECT_TRUE(TellsStrangers(html)) << html;
  // The counterparts: the same address as mere text, a field beside a plain link, and a picture
  // that lies in the source itself.
  for (const char *html : {"https://e.org/?p={Phone}", "<a href='https://e.org/'>{Phone}</a>", "<img src='data:,x'>"})
    EXPECT_FALSE(TellsStrangers(html)) << html;
}

TEST(PastedHtml, APieceForAnotherCompanyIsKnownAsItsOwn) {
  const std::string link = "<a href='https://e.org/?p={Phone}'>a</a>";
  // The campaign's sender is at scarfs.example. Plain text of another company isn't marked, but a
  // link with a field or a {ref_...} is. The last case holds both and still passes, because the
  // sender's domain is among the owners, which are separated by spaces.
  const struct {
    std::string Html, Owners;
    bool IsOfOthers;
  } cases[] = {{link, "shoes.example", true},
               {"{ref_gold}", "shoes.example", true},
               {"{ref_gold}", "?", true}, // of a stranger
               {"<p>Hello", "shoes.example", false},
               {link + "{ref_gold}", "shoes.example scarfs.example", false}};
  for (const auto &[html, owners, isOfOthers] : cases) {
    // A new session for each case, or a mark left by one would decide the next.
    TTestSession session;
    session.Campaign.Content.Change(
        [](TMessageRecords &message) { message.HeaderInfos.FromMail = "a@scarfs.example"; });
    // Has to be set before the piece is noted, as this is where its origin is read from.
    session.Copied.Owners = owners;
    NotePasted(html, true, session);
    EXPECT_EQ(IsMessageOfOthers(session.Campaign), isOfOthers) << html;
  }
}

TEST(PastedHtml, ALongLinkTakesAMoment) {
  std::string link = "<a href=\"http://e.org/?";
  // Each %7B could open a placeholder, and the only %7D stands at the very end. Looking for it
  // from each opening anew would pass some 250,000 * 250,000 / 2, about 31 billion, openings; the
  // limit of five seconds rules that out.
  for (int i = 0; i < 250'000; ++i) link += "%7B";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_NE(Cleaned(link + ":%7D\">a</a>"), "");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(PastedHtml, BringsTheRulesOfItsPage) {
  // The rules come back in Styles, apart from the HTML, and the old comment marks around them
  // don't make them vanish. No function for references is given, as the piece has none.
  EXPECT_THAT(CleanPastedHtml("<style><!-- p { color: red } --></style><p>x", {}).Styles,
              testing::HasSubstr("p { color: red }"));
}

} // namespace

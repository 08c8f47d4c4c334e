/*
 * Tests the copy of a mail on the web, a PHP or ASP script that shows each recipient the mail with
 * his own values. The values are stored in grids, written as header, one line per recipient and
 * footer, and the page looks up a recipient there by the digest of his address. The PHP pages are
 * really run, from a temporary folder, while the ASP code is only compared as text.
 */
#include "message/WebCopyPage.h"
#include "base/Files.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include "support/PhpPage.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

constexpr const char *Joe = "joe@a.example", *Ann = "ann@b.example";

TMessageSnapshot Campaign(const std::string &html) {
  TMessageSnapshot campaign;
  campaign.Html = html;
  campaign.HasHtml = true;
  campaign.Purpose = BuildPurpose::Send;
  // The name "2nd" starts with a digit and so cannot serve as a variable in the script as it is.
  campaign.Columns = {{"Email", ContentKind::Email}, {"Name"}, {"Date"}, {"2nd"}, {"Town"}};
  auto references = std::make_shared<TReferences>();
  TReference offer;
  offer.Name = "offer";
  TContenu north{.Name = "north", .Text = "<i>It's {Name}'s\\north</i>"};
  // The content is for people in York only, so Joe sees it and Ann, whose town is empty, does not.
  north.Rules.push_back({true, "Town", SeekKind::Equal, "York"});
  offer.Contents = {north};
  references->Items.push_back(offer);
  campaign.References = references;
  return campaign;
}

std::string Shown(const std::string &folder, const std::string &query) {
  return ShownByPhp(folder, "newsletter.php", query);
}

std::string Query(const char *address) {
  // A + in a query would arrive as a blank, so the digest is escaped. The "n=0&" takes four
  // characters, which the tests cut off with substr(4) to ask for another grid.
  return "n=0&md5=" + Replace(Replace(lowercaseStringToMd5(address), "+", "%2B"), "/", "%2F");
}

TEST(WebCopyPage, ShowsEachRecipientHisOwnValues) {
  const TTemporaryFolder folder;
  const TWebCopyPage page(
      Campaign("<html><head></head><body>Dear {Name}\n{Date} {2nd} <a href=\"http://x.example/?n={Name}\">x</a>"
               "<img src=\"http://x.example/a.png\"> <?php echo 'evil'; ?> {Unknown}{ref_offer}</body></html>"),
      TWebCopyPageType::wcptPHP, {{"http://x.example/a.png", "a.png"}});
  std::string grid = page.GridHeader();
  // Joe's name has a quote, a backslash and PHP tags, each of which could end the string or the
  // script if written into the grid unescaped.
  const std::string_view joe[] = {Joe, "Joe's \\ <?php ?>", "May", "2", "York"}, ann[] = {Ann, "Änn €", "June", "", ""};
  page.AppendLine({joe, 1}, grid);
  page.AppendLine({ann, 250}, grid);
  // The page reads its grids by the name grille and number, so both files must lie in the same
  // folder.
  WriteFile(folder / "grille0.php", grid + page.Code().GetGridFooter());
  WriteFile(folder / "newsletter.php", page.Page(0, "Gone' \\"));

  const std::string shown = Shown(folder.Path(), Query(Joe));
  EXPECT_THAT(shown, HasSubstr("Dear Joe's \\ &lt;?php ?>\nMay 2 "));
  // The same value is escaped by its place: as HTML in the text, but as %27 in an address.
  EXPECT_THAT(shown, HasSubstr("<a href=\"http://x.example/?n=Joe%27s"));
  // PHP within the mail must appear as text rather than run, and an unknown placeholder stays as
  // written.
  EXPECT_THAT(shown, HasSubstr("<img src=\"a.png\"> <?php echo 'evil'; ?> {Unknown}"));
  EXPECT_THAT(shown, HasSubstr("<i>It's Joe's \\ &lt;?php ?>'s\\north</i>"));
  EXPECT_THAT(shown, AllOf(Not(HasSubstr("Warning")), Not(HasSubstr("Notice")), Not(HasSubstr("Ann"))));
  EXPECT_THAT(Shown(folder.Path(), Query(Ann)), AllOf(HasSubstr("Dear Änn €"), Not(HasSubstr("north"))));
  // An old link may name a grid that is gone since the list shrank. The recipient is still found.
  EXPECT_EQ(Shown(folder.Path(), "n=7&" + Query(Joe).substr(4)), shown) << "the list was longer once";
  EXPECT_EQ(Shown(folder.Path(), Query("nobody@a.example")), "Gone' \\");
  for (const std::string &bad :
       {std::string("n=0&md5=short"), "n=x&" + Query(Joe).substr(4), std::string("md5[]=x&n=0")})
    EXPECT_EQ(Shown(folder.Path(), bad), "<h1>HTTP/1.0 400 Bad Request</h1>") << bad;
  // A grid takes 250 recipients, counted from 1, so 250 is the last in grid 0 and 251 the first in
  // grid 1.
  EXPECT_EQ(TWebCopyPage::GridOf({ann, 250}), 0);
  EXPECT_EQ(TWebCopyPage::GridOf({ann, 251}), 1);
}

TEST(WebCopyPage, NoCodeArisesWhereTextAndValuesMeet) {
  // No piece is a script tag by itself: the tags only arise once the variables are filled in.
  // Escaping the text and the values separately would therefore miss them.
  TMessageSnapshot campaign =
      Campaign("<{*none}?php echo 6*7; ?> <{*code}?> <scr{*none}ipt language=php>echo 6*7;</script>");
  campaign.GlobalVariables = {{"none", ""}, {"code", "?php echo 6*7;"}};
  const TTemporaryFolder folder;
  const TWebCopyPage page(campaign, TWebCopyPageType::wcptPHP, {});
  std::string grid = page.GridHeader();
  const std::string_view joe[] = {Joe, "Joe", "", "", ""};
  page.AppendLine({joe, 1}, grid);
  WriteFile(folder / "grille0.php", grid + page.Code().GetGridFooter());
  WriteFile(folder / "newsletter.php", page.Page(0));
  // If the code ran, the page would show 42, the product, instead of the source.
  EXPECT_THAT(Shown(folder.Path(), Query(Joe)), AllOf(HasSubstr("<?php echo 6*7;"), Not(HasSubstr("42"))));

  campaign.Html = "<{*none}% x %> <!-- {*none}#include file=x -->";
  const std::string asp = TWebCopyPage(campaign, TWebCopyPageType::wcptASP, {}).Page(0);
  EXPECT_THAT(asp, AllOf(Not(HasSubstr("<% x %>")), Not(HasSubstr("<!-- #include file=x"))));
}

TEST(WebCopyPage, EscapesForAsp) {
  const TWebCopyPage page(Campaign("<p title='<!-- #include file=x -->'><% x %>{Name}"), TWebCopyPageType::wcptASP, {});
  std::string grid = page.GridHeader();
  const std::string_view joe[] = {Joe, "\"%>\nJoe", "", "", ""};
  page.AppendLine({joe, 1}, grid);
  // Only the columns that the mail uses get into the grid, in lower case: Name does, Date and Town
  // do not.
  EXPECT_THAT(grid, StartsWith("<% \r\ngrille=array(array(\"md5\", \"email\", \"name\", \"ref_parts\"),array(\""));
  // In VBScript a quote is doubled and a line break is joined in as vbCrLf. The %> is split in
  // two, since it would end the script block even within a string.
  EXPECT_THAT(grid, HasSubstr("\"\"\"%\" & \">\" & vbCrLf & \"Joe\""));
  const std::string shown = page.Page(1);
  // The argument is the number of the last grid, so 1 lists two files.
  EXPECT_THAT(shown, HasSubstr("sources=array(\"grille0.asp\", \"grille1.asp\")"));
  // Arrays count from 0 here: md5 is 0, email 1 and name 2.
  EXPECT_THAT(shown, HasSubstr("  name=content(1)(2)\r\n"));
  // Writing just the < by script is enough to break up both <% and the include, and the reader
  // still sees the same characters.
  EXPECT_THAT(shown, HasSubstr("<% response.write \"<\" %>!-- #include file=x -->'><% response.write \"<\" %>% x %>"
                               "<% response.write name %>"));
}

} // namespace

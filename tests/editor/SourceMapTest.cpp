/*
 * Checks the text side of the editor without a browser: cutting HTML into tokens, merging a page's
 * differences into its source, changing a source for display and back, writing fresh HTML and
 * finding a font size's entry. Merge tests go through Merged, which reads a JSON list, builds a
 * TSourceMap from the source and gives back the merged text or "none". The numbers a and z in that
 * list count the source's tokens from 0, with z just behind the last one.
 */
#include "editor/SourceMap.h"
#include "editor/FontSizes.h"
#include "editor/FreshHtml.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <chrono>
#include <gmock/gmock.h>

namespace {

// A list that can't be read throws at value(), so "none" means that it was read and Merge refused
// it.
std::string Merged(const std::string &source, const char *differences, const TSourceOptions *options = nullptr) {
  return TSourceMap(source)
      .Merge(ReadDifferences(QJsonDocument::fromJson(differences).array()).value(), options)
      .value_or("none");
}

// Quotes hide a '>', "< 3" is text, and style, script and title run to their own end tags. An
// unfinished "<b" at the end is a token too.
TEST(HtmlTokens, AreCutWhereBrowsersCut) {
  const std::string html = "<!DOCTYPE html><a title='>' href=x/>t < 3<!-- > --><![if !mso]><style>a<b</style>"
                           "<script>'</s'</script ><title>x<b></title></p\n><!--><?x?></>end<b";
  std::string cut;
  for (const THtmlToken &token : HtmlTokens(html)) cut += html.substr(token.From, token.To - token.From) + "|";
  EXPECT_EQ(cut,
            "<!DOCTYPE html>|<a title='>' href=x/>|t < 3|<!-- > -->|<![if !mso]>|<style>|a<b|</style>|<script>|'</s'|"
            "</script >|<title>|x<b>|</title>|</p\n>|<!-->|<?x?>|</>|end|<b|");
}

// None of the 80'000 addresses is closed, so a search for the end from each one would read the
// rest of 320'000 characters again.
TEST(SourceMap, AStyleWithThousandsOfOpenAddressesFreezesNothing) {
  std::string html = "<style>";
  for (int i = 0; i < 80'000; ++i) html += "url(";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_GE(TSourceMap(html).Numbered("http://here").size(), html.size());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "the time grew with the square of its length";
}

TEST(SourceMap, EditedTextsKeepTheirReferences) {
  const std::string source = "<p>caf&eacute; &amp; <b>th&#233;</b></p>";
  EXPECT_EQ(Merged(source, R"([{"a":1,"z":2,"parts":[{"a":1,"z":2,"old":"café & ","now":"café noir & "}]}])"),
            "<p>caf&eacute; noir &amp; <b>th&#233;</b></p>");
  // The reference for é goes with its letter, while new signs are escaped: '<' becomes &lt; and
  // the no-break space &nbsp;.
  EXPECT_EQ(Merged(source, R"([{"a":3,"z":4,"parts":[{"a":3,"z":4,"old":"thé","now":"<th\u00a0&è>"}]}])"),
            "<p>caf&eacute; &amp; <b>&lt;th&nbsp;&amp;è&gt;</b></p>");
  // What browsers read otherwise than we do is written anew.
  EXPECT_EQ(Merged("<p>&copy 1</p>", R"([{"a":1,"z":2,"parts":[{"a":1,"z":2,"old":"© 1","now":"© 2"}]}])"),
            "<p>© 2</p>");
}

TEST(SourceMap, OnlyChangedAttributesChange) {
  const std::string tag = R"(<IMG SRC=a.png width='40' alt="x &amp; y" />)";
  const char *set =
      R"([{"a":0,"z":1,"parts":[{"tag":0,"set":{"width":"80","src":"b&c.png","alt":null,"title":"\"q\""}}]}])";
  // Width keeps its single quotes, null removes alt, and the new title goes to the end.
  EXPECT_EQ(Merged(tag, set), R"(<IMG SRC="b&amp;c.png" width='80' title="&quot;q&quot;" />)");
}

// "<p>x</p>" has three tokens. The lists end at 9, run backward, come in the wrong order, or name
// a part outside their range.
TEST(SourceMap, RefusesDifferencesThatDontFit) {
  for (const char *differences :
       {R"([{"a":0,"z":9,"parts":[]}])", R"([{"a":2,"z":1,"parts":[]}])",
        R"([{"a":1,"z":2,"parts":[]},{"a":0,"z":1,"parts":[]}])", R"([{"a":0,"z":1,"parts":[{"a":5,"z":7}]}])"})
    EXPECT_EQ(Merged("<p>x</p>", differences), "none") << differences;
  EXPECT_FALSE(ReadDifferences(QJsonValue()).has_value());
}

TEST(SourceMap, FieldsBetweenRowsAndObjectsOfTheWebAreShownOtherwise) {
  // Browsers move loose text out of a table, so a field between rows gets a row and a cell.
  // Between cells it becomes a comment.
  const TSourceMap map("<table>{row} {x}<tr>{cells}<td>{y}<img src=\"http://e.org/a?b=1&amp;c=%20\"></table>"
                       "<p style=\"background:url('https://e.org/b.png')\">");
  const std::string shown = map.Shown("content://c1");
  EXPECT_EQ(shown, "<table><tr class=\"field-4a7\"><td>{row}</td></tr> <tr class=\"field-4a7\"><td>{x}</td></tr>"
                   "<tr><!--{cells}--><td>{y}<img "
                   "src=\"content://c1/web/http%3A%2F%2Fe.org%2Fa%3Fb%3D1%26c%3D%2520\"></table>"
                   "<p style=\"background:url('content://c1/web/https%3A%2F%2Fe.org%2Fb.png')\">");
  EXPECT_EQ(WithBareFields("<TABLE>\n<TR CLASS=field-4a7>\n  <TD style=\"x\">{row}</TD>\n</TR>\n<TR><TD>a</TD></TR>"),
            "<TABLE>\n{row}\n<TR><TD>a</TD></TR>");
}

TEST(FreshHtml, TakesTheFormThatWasChosen) {
  const char *html = R"(<div style="color: Red; font-family: &quot;Arial Black&quot;" class="a"><p></p><b>x</b></div>)";
  TSourceOptions options{.IndentSource = false, .AddNbsp = false};
  EXPECT_EQ(FreshHtml(html, options), html);
  options = {.LowercaseElementNames = false,
             .LowercaseAttributeNames = false,
             .QuoteAttributeValues = false,
             .LowercaseStylePropertyNames = false,
             .IndentSource = false,
             .AddNbsp = true};
  EXPECT_EQ(FreshHtml(html, options),
            R"(<DIV STYLE="COLOR: Red; FONT-FAMILY: &quot;Arial Black&quot;" CLASS=a><P>&nbsp;</P><B>x</B></DIV>)");
  // The third argument's last line gives the line end and the depth: the list starts at two
  // blanks, its point at four.
  EXPECT_EQ(FreshHtml("<ul><li>a</li></ul><pre><p>b</p></pre>", {}, "x\r\n  <br>"),
            "\r\n  <ul>\r\n    <li>a</li>\r\n  </ul><pre><p>b</p></pre>");
}

/// A blank in it would make a bar of the line.
TEST(FreshHtml, ThinLinesStayThin) {
  const char *html = R"(<p></p><table><tr><td height="2" bgcolor="#cc0000"></td></tr></table>)";
  EXPECT_EQ(FreshHtml(html, {.IndentSource = false}), html);
}

TEST(FontSizes, NameWhatTheCaretStandsIn) {
  // A size other than 0 decides alone: 3 gives entry 2 despite 99 pixels. With 0 the pixels
  // decide, and 9 finds no entry.
  struct {
    int html;
    double pixels;
    int entry;
  } cases[] = {{3, 99, 2}, {0, 16, 2}, {0, 15, 2}, {0, 17.33, 2}, {0, 9, -1}, {0, 100, 6}, {7, 0, 6}};
  for (const auto &c : cases) EXPECT_EQ(FontSizeEntry(c.html, c.pixels), c.entry) << c.html << " " << c.pixels;
}

} // namespace

/*
 * Checks how HTML mails turn into plain text, mostly by comparing the result of EditorHtml2Text
 * with the exact text wanted, blanks and line ends included. TextsOfHtml gives several forms of
 * the same text, and many tests also demand that one of them, picked by its index, differs from
 * the editor's result, so the order of those forms matters here. TextOfContent and the pair
 * WithShownEnds and WithPlainEnds work on fragments, and PartOfPage turns a page into one. The
 * tests share no state, and the last one limits the time that very long input may take.
 */
#include "message/TextOfHtml.h"
#include "shared/Charsets.h"
#include <chrono>
#include <gtest/gtest.h>

namespace {

TEST(TextOfHtml, FollowsTheHtml) {
  // A link prints its address after its text, with entities decoded and blanks written as %20,
  // except within braces, where {First name} must stay a placeholder. The address is left out if
  // the text already shows it, a final slash aside, or if it is "#top" or "about:blank". A cell
  // that holds one paragraph stays in its row, as in "Soap  1", while two paragraphs or a nested
  // table break the row into lines.
  const std::pair<const char *, const char *> cases[] = {
      {"<p>one</p><p>two</p>", "one\r\n\r\ntwo\r\n\r\n"},
      {"<p>one\n  <b>bold</b>  word<p>two", "one bold word\r\n\r\ntwo\r\n\r\n"},
      {"<a href=\"https://e.org/?a=1&amp;b=2\">shop</a>", "shop ( \"https://e.org/?a=1&b=2\" )"},
      {"<a href=\" https://e.org/Price list.pdf?n={First name}&amp;o=a b \">list</a>",
       "list ( \"https://e.org/Price%20list.pdf?n={First name}&o=a%20b\" )"},
      {"<a href=\"https://e.org/\"> <img src=a.png alt=\"The shop\"></a>", "The shop ( \"https://e.org/\" )"},
      {"<a href=\"https://e.org/\"><img src=a.png alt=Logo>Shop</a><img alt=x>", "Shop ( \"https://e.org/\" ) [x]"},
      {"See <a href=\"https://e.org/a/\">https://e.org/a</a>.", "See https://e.org/a."},
      {"<a href=\"#top\">up</a> <a href=\"about:blank\">x</a>", "up x"},
      {"<form action=\"https://e.org/\"><input value=x></form>", "( \"https://e.org/\" )"},
      {"<table><tr><td>a<td>b<tr><td>c</table>", "a  b\r\nc\r\n"},
      {"<table><tr><td>&nbsp;</td><td>&nbsp;<p>a</p></td></tr></table>", "a\r\n\r\n"},
      {"<ul><li>a<li>b</ul>", "- a\r\n- b\r\n"},
      {"a<br>b<br><br>c", "a\r\nb\r\n\r\nc"},
      {"<head><title>t</title><style>p{}</style></head><body>x<o:p>&nbsp;</o:p><script>y</script>", "x"},
      {"<div><div><table><tr><td><p>deep</p></td></tr></table></div></div><p>next", "deep\r\n\r\nnext\r\n\r\n"},
      {"<body>one<div>two</div><div>three</div>", "one\r\ntwo\r\nthree\r\n\r\n"},
      {"<ul><li>a<ul><li>b</ul></ul>", "- a\r\n  - b\r\n\r\n"},
      {"<table><tr><td>a</td>\n<td>\n<p>b</table>", "a  b\r\n\r\n"},
      {"<table><tr><td><p>Soap</p></td>\n<td><p><br></p></td><td><div><p>1</p></div></td></tr>\n"
       "<tr><td><p>Oil</p></td><td><p>2</p></td></tr></table>next",
       "Soap  1\r\nOil  2\r\n\r\nnext"},
      {"<table><tr><td><p>one</p><p>column</p></td><td><p>other</p></td></tr><tr><td>x</td></tr></table>",
       "one\r\n\r\ncolumn\r\n\r\nother\r\n\r\nx\r\n"},
      {"<table><tr><td><table><tr><td>Buy</td></tr></table></td><td>other</td></tr></table>", "Buy\r\nother\r\n"},
      {"<table>{a}{b}<tr><td>Soap</td></tr>\n{c}\n</table>", "{a}\r\n{b}\r\nSoap\r\n{c}\r\n"},
      {"<ul><li>a</li>{b}{c}</ul>", "- a\r\n{b}\r\n{c}\r\n"},
      {"<pre>a\n  b</pre>", "a\r\n  b\r\n\r\n"},
      {"<header><b>Shop</b><nav><a "
       "href=\"#a\">Menu</a></nav></header><main>Hours<table><caption>Open</caption><tr><td>Day"
       "</table><blockquote>good</blockquote><pre>CODE</pre>",
       "Shop\r\nMenu\r\n\r\nHours\r\nOpen\r\nDay\r\ngood\r\n\r\nCODE\r\n\r\n"},
      {"{First_name} &eacute;&nbsp;&euro;</unknown>", "{First_name} é €"},
  };
  for (const auto &[html, text] : cases) EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
}

TEST(TextOfHtml, LooksLikeThePage) {
  // Empty paragraphs and repeated <br> shrink to one empty line, but the empty lines within <pre>
  // all stay. A rule draws its hyphens only between two texts, so the <hr> before "one" leaves
  // nothing.
  const std::pair<const char *, const char *> cases[] = {
      {"<p>one</p><p><br></p><p><br></p><p>two</p>", "one\r\n\r\ntwo\r\n\r\n"},
      {"one<br><br><br>two<pre>a\n\n\nb</pre>", "one\r\n\r\ntwo\r\na\r\n\r\n\r\nb\r\n\r\n"},
      {"<div>one</div>\n<div>two</div><div><br></div><div>three</div>", "one\r\ntwo\r\n\r\nthree\r\n\r\n"},
      {"<ul><li>one</li></ul><div>two</div>", "- one\r\n\r\ntwo\r\n\r\n"},
      {"<hr>one<hr><p>two</p>", "one\r\n\r\n--------------------\r\n\r\ntwo\r\n\r\n"},
      {"<div style=\"Display: none; max-height:0\">in short</div><p>Hello", "Hello\r\n\r\n"},
  };
  for (const auto &[html, text] : cases) {
    EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
    // Each row must differ from the form at index 2, so a case in which both forms agree fails
    // here and belongs in another table.
    EXPECT_NE(TextsOfHtml(html)[2], text) << "as campaigns keep it";
  }
}

TEST(TextOfHtml, TellsWhatPicturesSay) {
  // The alt text stands bare where a picture is alone in its cell or link, and in brackets with
  // blanks around it where it interrupts a sentence: "Now [40% off] all teas". A picture without
  // alt text, with a height of 1 or with display none adds nothing, not even a blank, hence "ab".
  const std::pair<const char *, const char *> cases[] = {
      {"<td><img src=a.png alt=\"40% off &amp; more\"></td><td>today</td>", "40% off & more  today  "},
      {"Now<img alt=\"40% off\">all teas", "Now [40% off] all teas"},
      {"<a name=top><img alt=Offer></a>", "Offer"},
      {"<a href=\"https://e.org/\"><img alt=\"40% off\"><img alt=\"all teas\"></a>",
       "40% off all teas ( \"https://e.org/\" )"},
      {"a<img src=a.png><img alt=\"\"><img alt=line width=600 height=1><img alt=x style=\"display: none\">b", "ab"},
  };
  for (const auto &[html, text] : cases) EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
  // The form at index 3 still drops the alt text altogether.
  EXPECT_EQ(TextsOfHtml("a <img alt=x>b")[3], "a b") << "as campaigns keep it";
}

TEST(TextOfHtml, LeavesOutWhatThePagesStylesHide) {
  // The closing tag is fixed, so a caller's tag has to be a p element with its attributes. The
  // default has two classes, which lets a rule for one of them compete with a rule for the other.
  const auto text = [](const std::string &styles, const std::string &tag = "p class=\"big hint\"") {
    return EditorHtml2Text("<style>" + styles + "</style><" + tag + ">hint</p>", true);
  };
  // All of these hide the paragraph, and its line ends go with it. Selector lists, capitals,
  // comments and an @import in front must not keep the rule from being found, and a rule for
  // narrow screens does not bring the text back.
  for (const char *styles :
       {".hint{display:none}", "<!-- .a, P.x , p.hint { color: red; DISPLAY : none !important } -->",
        "@import url(a.css); /* .hint{display:block} */ p{display:block} .hint{display:none}",
        ".hint{display:none} @media (max-width:600px){.hint{display:block}}"})
    EXPECT_EQ(text(styles), "") << styles;
  // Text is left out only if the rules surely hide it. A condition on the screen, an ancestor or
  // :hover is not enough to hide, whereas "td .hint" is enough to show, although this paragraph is
  // in no cell. Otherwise the later rule wins, unless an earlier or later one is !important.
  for (const char *styles : {"@media (max-width:600px){.a{color:red} .hint{display:none}}", ".hints{display:none}",
                             ".hint{display:none} .hint{display:block}", ".phone .hint{display:none}",
                             ".hint{display:none} td .hint{display:block}", "a.hint,.hint:hover{display:none}",
                             ".hint{display:none"
                             "} .big{display:block!important}"})
    EXPECT_EQ(text(styles), "hint\r\n\r\n") << styles;
  EXPECT_EQ(text("#a{display:none}", "p id=a"), "");
  // The style attribute of the element outranks the rule of the page.
  EXPECT_EQ(text(".hint{display:none}", "p class=hint style=\"display:block\""), "hint\r\n\r\n");
  // Styles meant for print have no say in what the reader sees on the screen.
  EXPECT_EQ(EditorHtml2Text("<style media=print>p{display:none}</style><p>a</p>", true), "a\r\n\r\n");
}

TEST(TextOfHtml, NumbersMeanWhatThePageSays) {
  // Raised digits need characters of their own, or 9 with a raised 99 would read as 999. A raised
  // ",99" already has its comma and joins the 9 as it is, letters as in "1st" stay plain, and a
  // placeholder gets a blank in front because its value is not known yet. Prices struck through
  // are dropped, so that 990 € is the one left.
  const std::pair<const char *, const char *> cases[] = {
      {"9<sup>99</sup> €", "9⁹⁹ €"},
      {"9<span style=\"font-size: 9px; vertical-align: super\">99</span> €", "9⁹⁹ €"},
      {"9<sup>,99</sup> € 10<sup>-3</sup> 12 %<sup><a href=\"#1\">1</a></sup>", "9,99 € 10⁻³ 12 %¹"},
      {"{Euros}<sup>{Cents_2}</sup> 1<sup>st</sup>", "{Euros} {Cents_2} 1st"},
      {"<s>1990 €</s> <span style=\"text-decoration: line-through\">1890 €</span> <b>990 €</b>", "990 €"},
      {"He said <q>yes</q>.", "He said \"yes\"."},
  };
  for (const auto &[html, text] : cases) {
    EXPECT_EQ(EditorHtml2Text(html, true), text);
    EXPECT_NE(TextsOfHtml(html)[4], text) << "as campaigns keep it";
  }
  // Code page 28592 is ISO 8859-2, which has no raised digits. One caret introduces a whole run,
  // so ⁹⁹ becomes ^99 and ⁻³ becomes ^-3. The € is left alone, though that page lacks it too.
  EXPECT_EQ(WithDigitsOf(28592, "9⁹⁹ € 10⁻³ m²"), "9^99 € 10^-3 m^2");
  // The choice depends on what the code page can hold: ² exists in this one and stays, ⁶ does not
  // and gets the caret.
  EXPECT_EQ(WithDigitsOf(WindowsCodePage, "10⁶ m²"), "10^6 m²");
  EXPECT_EQ(WithDigitsOf(Utf8CodePage, "10⁶"), "10⁶");
}

TEST(TextOfHtml, NamesOnlyAddressesThatLeadSomewhereFromAText) {
  // The number 030 12 34 56 counts as the same as +4930123456, despite its blanks and the 0 in
  // place of the country code, and is not repeated. Scripts and relative addresses are of no use
  // outside the page and vanish, while an address that is just a placeholder is kept.
  const std::pair<const char *, const char *> cases[] = {
      {"<a href=\"tel:+4930123456\">Call us</a>", "Call us ( \"tel:+4930123456\" )"},
      {"<a href=\"tel:+4930123456\">030 12 34 56</a>", "030 12 34 56"},
      {"<a href=\"javascript:go()\">Go</a> <a href=\"shop.html\">Shop</a> <a href=\"/\">Home</a>", "Go Shop Home"},
      {"<a href=\"{Page}\">Yours</a>", "Yours ( \"{Page}\" )"},
  };
  for (const auto &[html, text] : cases) EXPECT_EQ(EditorHtml2Text(html, true), text);
}

TEST(TextOfHtml, ListsKeepTheirMarks) {
  // Numbers follow the attributes: start=3 gives 3, value=7 gives 7, and the next item goes on
  // with 8. Items without content get no line. Letters go on after z with two of them, so 27 is
  // AA, and 1994 is M, CM, XC and IV in a row. A list within a table row puts the cells on lines
  // of their own.
  const std::pair<const char *, const char *> cases[] = {
      {"To do:<ol start=3><li>\n<p>rake<li value=7><a "
       "href=\"https://e.org/\">https://e.org/</a><li>cut<ul><li>roses</ul></ol>",
       "To do:\r\n3. rake\r\n\r\n7. https://e.org/\r\n8. cut\r\n  - roses\r\n\r\n"},
      {"<ol><li></li><li>&nbsp;</li><li><ul><li>a</li></ul></li></ol>", "  - a\r\n\r\n"},
      {"<table><tr><td>tea</td><td><ul><li>green</ul></td><td>3</td></tr></table>", "tea\r\n- green\r\n3\r\n"},
      {"<li>for some</li>", "- for some\r\n"},
      {"<ol type=a start=3><li>x</ol><ol type=A start=27><li>x</ol>", "c. x\r\n\r\nAA. x\r\n"},
      {"<ol style=\"list-style-type: upper-roman\" start=1994><li>x</ol>", "MCMXCIV. x\r\n"},
  };
  for (const auto &[html, text] : cases) EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
}

TEST(TextOfHtml, ListsHaveTheNumbersThatThePageShows) {
  // A hidden item takes no number, so b is 2, but an item that merely lacks its mark does take
  // one, so b is 3. The placeholder {ref_c} between two items may bring items of its own, which
  // makes the numbers after it uncertain: the outer list falls back to hyphens, while the inner
  // one still counts from 1.
  const std::pair<const char *, const char *> cases[] = {
      {"<ol><li>a<li style=\"display: none\">x</li><li>b</ol>", "1. a\r\n2. b\r\n"},
      {"<ol><li>a<li style=\"list-style: none\">x</li><li>b</ol>", "1. a\r\nx\r\n3. b\r\n"},
      {"<ol style=\"list-style-type: none\"><li>a</ol>", "a\r\n"},
      {"<ol><li>a{b}</li>{ref_c}<li>d<ol><li>x</ol></ol>", "- a{b}\r\n{ref_c}\r\n- d\r\n  1. x\r\n\r\n"},
  };
  for (const auto &[html, text] : cases) {
    EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
    EXPECT_NE(TextsOfHtml(html)[6], text) << "as campaigns keep it";
  }
}

TEST(TextOfHtml, TablesAndPicturesAreNoPartOfTheSentenceBeside) {
  const std::string html = "<table><tr><td>Soap<td>1 €<tr><td>Oil<td>2 €</table>Now<img alt=\"Blue vase\">in the shop";
  EXPECT_EQ(EditorHtml2Text(html, true), "Soap  1 €\r\nOil  2 €\r\n\r\nNow [Blue vase] in the shop");
  // The form at index 6 has neither the empty line after the table nor the brackets around the
  // picture's text, and one blank between the cells.
  EXPECT_EQ(TextsOfHtml(html)[6], "Soap 1 €\r\nOil 2 €\r\nNow Blue vase in the shop") << "as campaigns keep it";
}

TEST(TextOfHtml, ListsWithinListsHaveNoEmptyLines) {
  const std::string text = "x\r\n\r\n- a\r\n  - b\r\n  - c\r\n- d\r\n\r\ny\r\n\r\n";
  // Three ways to write the same list: nested properly, with the inner <ul> directly in the outer
  // one and a <br> at the end of items, and with paragraphs in the items. All must give the same
  // text, with empty lines only around the whole list.
  for (const char *list : {"<ul><li>a<ul><li>b</li><li>c</li></ul></li><li>d</li></ul>",
                           "<ul>\n<li>a<br></li>\n<ul><li>b<br></li><li>c</li></ul>\n<li>d</li></ul>",
                           "<ul><li><p>a</p><ul><li><p>b</p></li><li><p>c</p></li></ul></li><li><p>d</p></li></ul>"}) {
    const std::string html = std::string("<p>x<br></p>") + list + "<p>y</p>";
    EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
    EXPECT_NE(TextsOfHtml(html)[5], text) << "as campaigns keep it";
  }
}

TEST(TextOfHtml, LinesAndColumnsAreThoseOfThePage) {
  const std::string left = "We rake the leaves before the first frost.", right = "We cut the roses in the autumn, too.";
  // A cell between two others that merely keeps them apart. Its font size of 0 tells that it is no
  // column, so it must leave no trace in the text.
  const std::string gap = "</td><td style=\"font-size:0\">&nbsp;</td><td>";
  // An inline element with display block gets its own line, just as a <div> would. Cells with long
  // sentences are columns of running text and follow each other as paragraphs, since on one line
  // they would be hard to read.
  const std::pair<std::string, std::string> cases[] = {
      {"<p>One<span style=\"display:block\">two</span> <b>three</b></p>", "One\r\ntwo\r\nthree\r\n\r\n"},
      {"<blockquote>Sleep.<cite style=\"Display: block\">Goya</cite></blockquote>", "Sleep.\r\nGoya\r\n\r\n"},
      {"<span style=\"display:block\">one</span><img alt=\"two\">", "one\r\ntwo"},
      {"<table><tr><td><img src=a.png><div>Picasso</div>" + gap + "{ref_members}</td></tr></table>",
       "Picasso\r\n\r\n{ref_members}\r\n"},
      {"<table><tr><td><p>" + left + "</p>" + gap + "<p>" + right + " " + right + "</p></td></tr></table>",
       left + "\r\n\r\n" + right + " " + right + "\r\n\r\n"},
  };
  for (const auto &[html, text] : cases) {
    EXPECT_EQ(EditorHtml2Text(html, true), text) << html;
    EXPECT_NE(TextsOfHtml(html)[7], text) << "as campaigns keep it";
  }
  // Short values stay on one line, even if one is a placeholder, and the picture without alt text
  // does not count as a first column.
  EXPECT_EQ(EditorHtml2Text("<table><tr><td><img src=a.png></td><td>Vase</td><td>{ref_price}</td></table>", true),
            "Vase  {ref_price}\r\n");
  // The link ends its line and so does the <div> around it, but both ends together make one line
  // break, not an empty line.
  EXPECT_EQ(EditorHtml2Text("<div><a href=\"#\" style=\"display:block\">a</a></div><div>b</div>", true),
            "a\r\nb\r\n\r\n");
}

TEST(TextOfHtml, WordsOfATableStayInTheirColumn) {
  const std::string days = "<table><tr><th></th><th>Mon</th><th>Tue</th><th>Wed</th></tr>",
                    week = "-  Mon  Tue  Wed\r\n";
  // An empty cell becomes a hyphen, so that Art stays under Wed. A cell that reaches down from the
  // row above is shown by a quotation mark, and the further columns of a wide cell by dots.
  // Nothing is filled in after the last word of a row, which is why PM with its colspan of 9
  // stands alone.
  const std::pair<const char *, const char *> rows[] = {
      {"<tr><td>9:00</td><td></td><td><p>&nbsp;</p></td><td>Art</td></tr>", "9:00  -  -  Art\r\n"},
      {"<tr><td>9:00<td>&nbsp;<td>Art<td></tr>", "9:00  -  Art\r\n"},
      {"<tr><td>9:00<td rowspan=2>PE<td>Art<td>Art<tr><td>10:00<td>Music</tr>",
       "9:00  PE  Art  Art\r\n10:00  \"  Music\r\n"},
      {"<tr><td>9:00<td colspan=2>Trip<td>Art</tr>", "9:00  Trip  ...  Art\r\n"},
      {"<tr><td colspan=9>PM</td></tr><tr><td>2:00<td><td>Art<td></tr>", "PM\r\n2:00  -  Art\r\n"},
  };
  for (const auto &[row, text] : rows) {
    const std::string html = days + row + "</table>";
    EXPECT_EQ(EditorHtml2Text(html, true), week + text) << html;
    EXPECT_NE(TextsOfHtml(html)[8], week + text) << "as campaigns keep it";
  }
  const std::string cells = "<tr><td>a<td>&nbsp;<td>b<tr><td>&nbsp;<td>&nbsp;<td>c</table>";
  // A table declared as mere layout has no columns to keep, so its empty cells vanish.
  EXPECT_EQ(EditorHtml2Text("<table role=presentation>" + cells, true), "a  b\r\nc\r\n");
  // The middle column is empty in both rows and is dropped. The first one has an "a" above, so the
  // second row needs a hyphen there to keep c from moving under it.
  EXPECT_EQ(EditorHtml2Text("<table>" + cells, true), "a  b\r\n-  c\r\n") << "a gap is no column";
  // A row without a table around it still marks its empty cell, and the result has no line end.
  EXPECT_EQ(TextOfContent("<tr><td>9:00</td><td width=\"20%\"></td><td>Art</td></tr>"), "9:00  -  Art")
      << "a row for some";
  EXPECT_EQ(TextOfContent("<tr><td>a</td><td style=\"font-size:0\">&nbsp;</td><td>b</td></tr>"), "a  b");
}

TEST(TextOfHtml, ColumnsFollowEachOther) {
  const std::string cells = "<tr><td>{ref_left}</td><td><p>one</p><ul><li>two</ul></td><td>three</td></tr></table>";
  // The paragraph and list in the middle cell cannot share a line with their neighbours, so the
  // whole row is written downwards, cell by cell.
  EXPECT_EQ(EditorHtml2Text("<table>" + cells, true), "{ref_left}\r\n\r\none\r\n\r\n- two\r\nthree\r\n");
  const std::string left = "We rake the leaves before the first frost.",
                    right = "We cut the roses when the winter is over.";
  const std::string columns = "<table><tr><td><p>" + left + "</p></td><td><p>" + right + "</p></td></tr></table>";
  EXPECT_EQ(EditorHtml2Text(columns, true), left + "\r\n\r\n" + right + "\r\n\r\n");
  // The form at index 1 joins both columns with a blank and gives list items no hyphen.
  EXPECT_EQ(TextsOfHtml(columns + "<ul><li>a</ul>")[1], left + " " + right + "\r\n\r\na\r\n") << "as campaigns keep it";
}

TEST(TextOfHtml, ContentsWithoutHtmlStayAsTheyWereTyped) {
  // Text without tags or entities passes unchanged, with its blanks, line ends and a lone < or &.
  // Once there is markup it is converted, but blanks at both ends survive, and the <div> adds no
  // line end, because the content may stand within a sentence.
  const std::pair<const char *, const char *> cases[] = {
      {"Hello {Name},\r\n\r\n  5 < 6 & more", "Hello {Name},\r\n\r\n  5 < 6 & more"},
      {"<div>Our <b>Portland</b> shop</div><img src=\"file:///x.png\">", "Our Portland shop"},
      {"Fish &amp; chips", "Fish & chips"},
      {" <b>in</b> Paris ", " in Paris "},
      {"", ""},
  };
  for (const auto &[content, text] : cases) EXPECT_EQ(TextOfContent(content), text) << content;
}

TEST(TextOfHtml, APartHasNoTagsOfAPage) {
  // The styles move along with the body, since the part would look different without them. Title,
  // meta and the page's own tags go.
  EXPECT_EQ(PartOfPage("<!DOCTYPE html><html>\n<head><title>t</title><meta charset=x><style>p{}</style></head>\n"
                       "<body bgcolor=red><p>a</p>\n</body></html>"),
            "<style>p{}</style>\n<p>a</p>");
  // Without tags of a page nothing is trimmed, not even the outer blanks.
  EXPECT_EQ(PartOfPage(" <b>a</b>\r\n"), " <b>a</b>\r\n");
}

TEST(TextOfHtml, ATextWithinALineKeepsTheBlanksAtItsEnds) {
  // Browsers swallow ordinary blanks at the edge of a line, hence the &nbsp; while the text is
  // shown. A single blank is both start and end but must become one &nbsp;, not two. Beside a
  // block such as <p> the blanks mean nothing and stay as they are.
  const std::pair<const char *, const char *> cases[] = {{" in <b>Paris</b> ", "&nbsp;in <b>Paris</b>&nbsp;"},
                                                         {" ", "&nbsp;"},
                                                         {"in", "in"},
                                                         {" <p>in</p> ", " <p>in</p> "}};
  for (const auto &[stored, shown] : cases) {
    EXPECT_EQ(WithShownEnds(stored), shown);
    EXPECT_EQ(WithPlainEnds(shown), stored);
  }
}

} // namespace

TEST(TextOfHtml, UnclosedTagsTakeNoTimeEach) {
  // With 50,000 repetitions, work that looks back over all earlier tags would take about 2.5
  // billion steps, far more than the limit below allows.
  const auto many = [](std::string_view part, int count = 50'000) {
    std::string all;
    for (int i = 0; i < count; ++i) all += part;
    return all;
  };
  const std::string blanks(1'000'000, ' ');
  // The inputs aim at different searches: elements left open ever deeper, links without an end
  // before a long run of blanks, and placeholders directly within a table.
  for (const std::string &html : {many("<br><b><font><div>x</b>"), "x" + many("<a href=b>", 10'000) + "<pre>" + blanks,
                                  "<table>" + many("{a}") + blanks + "</table>"}) {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_NE(EditorHtml2Text(html, true), "");
    // Five seconds is generous, so that a slow machine passes while quadratic work does not. Only
    // the start of the input is printed, as each is over a million characters long.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << html.substr(0, 20);
  }
}

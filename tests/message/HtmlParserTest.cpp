/*
 * Feeds small pieces of HTML to the tokenizer and compares what comes out: the list of items that
 * Parse reports, the page that Rewrite returns after changes of attributes, and the page with its
 * bare ampersands corrected. Malformed input is part of the tables, as pages come with missing
 * quotes and tags cut off at the end.
 */
#include "message/HtmlParser.h"
#include <gtest/gtest.h>
#include <sstream>

namespace {

/// One line an item: kind, number of the tag, attributes or text.
std::string Items(std::string_view html) {
  std::ostringstream out;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    // In the rows below kind 0 is a start tag, 1 an end tag, 2 text, 4 a comment or declaration
    // and 6 the content of a style; 86 is printed where an item has no tag of its own.
    out << static_cast<int>(item.Kind) << ":" << static_cast<int>(item.Tag);
    for (const auto &param : item.Params()) out << " " << param.Name << "=" << param.Value;
    if (item.Kind == HtmlItemKind::Text || item.Kind == HtmlItemKind::StyleText) out << " " << item.Text();
    out << "\n";
  });
  return out.str();
}

} // namespace

TEST(HtmlParser, CutsIntoItems) {
  struct {
    const char *html, *items;
  } const cases[] = {
      {"a   b", "2:86 a b\n"},
      {"<b >x</B>", "0:29\n2:86 x\n1:29\n"},
      {"<!DOCTYPE html><!-- a > b --> ", "4:86\n4:86\n"},
      {"<img src=x.gif alt='a \"b\"'>", "0:50 src=x.gif alt=a \"b\"\n"},
      {"<td nowrap width=5>", "0:55 nowrap= width=5\n"},
      {"<a title=\"a > b\" href='?a=1&amp;b=&#233;'>", "0:49 title=a > b href=?a=1&b=é\n"},
      {"<style>p > b {}</style>", "0:6\n6:86 p > b {}\n1:6\n"},
      {"<img alt = x / >", "0:50 alt=x\n"},
      {"text <b", "2:86 text\n0:29\n"},
      {"a < b <3 <b>", "2:86 a < b <3\n0:29\n"},
      {"<a title='>' rel=5\" href=x/>y\"", "0:49 title=> rel=5\" href=x/\n2:86 y\"\n"},
      {"<style><!-- p > b {} --></Style>", "0:6\n6:86 <!-- p > b {} -->\n1:6\n"},
      {"<?php $a->b ?><!--[if mso]><b><![endif]--><![if !mso]>c", "4:86\n4:86\n4:86\n2:86 c\n"},
      {"<img src=\"x", "0:50 src=x\n"},
      {"<p>&eacute;&#x20AC;&unknown;", "0:12\n2:86 é€&unknown;\n"},
  };
  for (const auto &[html, items] : cases) EXPECT_EQ(Items(html), items) << html;
}

TEST(HtmlParser, ChangesOnlyTheValue) {
  const auto rewrite = [](std::string_view html) {
    return THTMLPARSER::Rewrite(html, [](THTMLITEM &item) {
      item.ChangeParam("src", "cid:1");
      item.ChangeParam("HREF", "x\"y");
    });
  };
  // Names match in either case, and the spacing, the quotes and the slash stay as written; only
  // the value between the quotes is new.
  EXPECT_EQ(rewrite("<IMG\n Src = 'a.gif'  noshade /> \r\n<b>"), "<IMG\n Src = 'cid:1'  noshade /> \r\n<b>");
  // A value without quotes gets double ones, so the quote inside the new value has to become
  // &quot;.
  EXPECT_EQ(rewrite("<a href=a id='\"' SRC=b>"), "<a href=\"x&quot;y\" id='\"' SRC=\"cid:1\">");
  EXPECT_EQ(rewrite("<td src>"), "<td src>");
  EXPECT_EQ(rewrite("<x<y src=a>"), "<x<y src=\"cid:1\">");
  // A conditional comment is a single item here, so the picture inside it isn't reached.
  EXPECT_EQ(rewrite("<unknown src='a'><!--[if mso]><img src='a'><![endif]-->"),
            "<unknown src='cid:1'><!--[if mso]><img src='a'><![endif]-->");
}

TEST(HtmlParser, BareAmpersandsBecomeReferences) {
  EXPECT_EQ(CorrectAmpersands("a & b &amp; &#8364; &#x20AC; &euro; &no; ?a=1&b=2"),
            "a &amp; b &amp; &#8364; &#x20AC; &euro; &amp;no; ?a=1&amp;b=2");
  // Without a semicolon, &copy counts as a reference in text, but not in an attribute when = or a
  // letter or digit follows: there ?a&copy=1 is a parameter, as browsers read it.
  EXPECT_EQ(CorrectAmpersands("&copy 2024&nbsp&reg; &nope <a href='?a&copy=1&reg2&lt' title='&copy 2024'>&#169 &#x"),
            "&copy 2024&nbsp&reg; &amp;nope <a href='?a&amp;copy=1&amp;reg2&lt' title='&copy 2024'>&#169 &amp;#x");
  // Script and style contents and comments hold no references and stay untouched, while the
  // attribute of the script tag is corrected.
  EXPECT_EQ(CorrectAmpersands("<script x='&'>a && b</script><style>&</style><!--&--> it&apos;s & <b"),
            "<script x='&amp;'>a && b</script><style>&</style><!--&--> it&apos;s &amp; <b");
}

/*
 * Pins down how HTML is cut into items and what is then read from them. The first tests walk a
 * source with GetFirstHtmlItem and GetNextHtmlItem and write every item as a short code, or look
 * up tags and their parameters. The later ones decode texts and addresses. Decoding can write into
 * the very bytes that a block refers to, so those tests hand over strings of their own, not
 * literals, and read the result while the string still lives.
 */
#include "engine/scoring/reading/HtmlText.h"
#include <gtest/gtest.h>

namespace {

/// Each item as its kind, its flags and its text.
std::string Items(std::string source) {
  // The letters stand in the order of THtmlItemKind, whose value is the index below, so a kind
  // added or moved there must be added or moved here too.
  constexpr std::string_view kinds = "T<ecEsSxumM";
  std::string result;
  TBlock rest(source);
  THtmlItemRec item;
  // Both calls take an item off the front of rest and fill the same record. Null marks the end, so
  // an empty source gives an empty result.
  for (GetFirstHtmlItem(rest, item); item.Kind != THtmlItemKind::Null; GetNextHtmlItem(rest, item)) {
    result += kinds[static_cast<size_t>(item.Kind)];
    if (item.Has(THtmlItemRec::InWord)) result += 'w';
    if (item.Has(THtmlItemRec::Break)) result += 'b';
    result.append("[").append(item.Text.View()).append("]");
  }
  return result;
}

// Takes the text by value, since decoding may rewrite it in place, and returns a copy, since
// item.Text refers to bytes that end with this call.
std::string Decoded(std::string text) {
  THtmlItemRec item;
  item.Kind = THtmlItemKind::Text;
  item.Text = text;
  DecodeText(item, nullptr, false);
  return item.Text.Str();
}

} // namespace

// A w stands on text that doesn't end in a blank and on a tag right behind such text, as <b> in
// a<b>b; "a " has none. Unclosed input differs by its kind: "<br" is still a tag, "<a" is text,
// and "<!--a>b" ends its comment at the first >. A script without its true end tag gives the start
// tag alone, and what follows is cut as usual.
TEST(HtmlItem, CutsTextAndTags) {
  const struct {
    const char *Source, *Items;
  } cases[] = {
      {"a<b>b", "Tw[a]<w[<b>]Tw[b]"},
      {"a <p> b", "T[a ]<b[<p>]Tw[b]"},
      {"1 < 2", "T[1 ]Tw[< 2]"},
      {"<a href=x<b>y", "<[<a href=x]<[<b>]Tw[y]"},
      {"<img alt=\"a>b\">", "<[<img alt=\"a>b\">]"},
      {"<img alt\"a>b\">", "<[<img alt\"a>]Tw[b\">]"},
      {"<br", "<b[<br]"},
      {"</p >x", "e[</p >]Tw[x]"},
      {"<!--a>b-->c", "c[<!--a>b-->]Tw[c]"},
      {"<!--a>b", "c[<!--a>]Tw[b]"},
      {"<!--a", "Tw[<!--a]"},
      {"<!DOCTYPE html>", "c[<!DOCTYPE html>]"},
      {"<script>if(a<b)x</script >y", "s[<script>if(a<b)x</script >]Tw[y]"},
      {"<script>x</scriptx>", "s[<script>]Tw[x]ew[</scriptx>]"},
      {"<TITLE>a<b></title>", "E[<TITLE>a<b></title>]"},
      {"<style>p{}</STYLE>", "S[<style>p{}</STYLE>]"},
      {"", ""},
      {"<", "Tw[<]"},
      {"<a", "Tw[<a]"},
  };
  for (const auto &c : cases) EXPECT_EQ(Items(c.Source), c.Items) << c.Source;
}

// Whole families share one tag: o:p and ?xml:namespace are both tagXml. An unlisted name gives
// tagNone, just as an empty one does.
TEST(HtmlItem, KnowsItsTags) {
  const struct {
    const char *Name;
    THtmlTag Tag;
  } cases[] = {{"font", tagFONT},          {"MULTICOL", tagMulticol}, {"o:p", tagXml},
               {"?xml:namespace", tagXml}, {"x-sigsep", tagX},        {"cfoutput", tagCF},
               {"text", tagTEXT},          {"article", tagNone},      {"", tagNone}};
  for (const auto &c : cases) EXPECT_EQ(FindHtmlTag(c.Name), c.Tag) << c.Name;
}

// The first match wins, even one inside the quotes of another parameter, but the name must begin
// there: xhref is passed over. The equals sign may be missing if a quoted text or an address
// follows. A quote left open runs to the end of the tag.
TEST(HtmlItem, ReadsParameters) {
  const struct {
    const char *Tag, *Name;
    const char *Value; // null: not there
  } cases[] = {
      {"<a href=x.html>", "HREF", "x.html"},
      {"<a href = ' x y ' title=z>", "href", "x y"},
      {"<a class=b title=\"href=no\" href=yes>", "href", "no"},
      {"<a xhref=no href=yes>", "href", "yes"},
      {"<a href\"quoted\">", "href", "quoted"},
      {"<a href http://x>", "href", "http://x"},
      {"<td nowrap align=center>", "align", "center"},
      {"<td align>", "align", nullptr},
      {"<align=x>", "align", nullptr},
      {"<a href=\"open", "href", "open"},
  };
  for (const auto &c : cases) {
    TBlock value;
    EXPECT_EQ(GetTagParam(c.Tag, c.Name, value), c.Value != nullptr) << c.Tag;
    // A missing parameter must leave the block empty. The null is replaced first, because a string
    // view can't be made from it.
    EXPECT_EQ(value.View(), c.Value ? c.Value : "") << c.Tag;
  }
}

// An empty value is still a value, so class='' is listed and the walk goes on. It ends at nowrap,
// and align=center behind it is not reached.
TEST(HtmlItem, ListsParametersUpToTheFirstWithoutValue) {
  std::string list;
  TBlock tag("<td width=5 style = \"a b\" class='' nowrap align=center>"), name, value;
  for (bool is = GetFirstTagParam(tag, name, value); is; is = GetNextTagParam(tag, name, value))
    list.append(name.View()).append("=").append(value.View()).append(";");
  EXPECT_EQ(list, "width=5;style=a b;class=;");
}

// The results are single bytes of Windows-1252, so both &euro; and &#8364; give 0x80. The
// semicolon may be missing: &#65x gives Ax. What can't be read stays as it was, like &#x4g; or
// &unknown;, while a reference that is read but has no byte of its own gives 0x8F, like &notin;.
TEST(HtmlText, DecodesReferences) {
  const struct {
    const char *Source, *Text;
  } cases[] = {
      {"&amp;", "&"},
      {"&#65;", "A"},
      {"&#x41;", "A"},
      {"&#X41;", "A"},
      {"&#65x", "Ax"},
      {"&#x4g;", "&#x4g;"},
      {"&sup2;", "\xB2"},
      {"&nbsp", " "},
      {"&ampx", "&x"},
      {"&unknown;", "&unknown;"},
      {"a&b", "a&b"},
      {"&notin;", "\x8F"},
      {"&Alpha;&nu;", "Av"},
      {"&euro;", "\x80"},
      {"&bdquo;", "\x84"},
      {"&laquo;", "\""},
      {"&#99999999999;", "\x8F"},
      {"&#0;", "&#0;"},
      {"&", "&"},
      {"&#", "&#"},
      {"&#8364;", "\x80"},
      {"&mdash;", "-"},
      {"&trade;", "\x99"},
  };
  for (const auto &c : cases) EXPECT_EQ(Decoded(c.Source), c.Text) << c.Source;
}

TEST(HtmlText, MakesOneSpaceOfBlanks) {
  EXPECT_EQ(Decoded("  a\t\r\nb\xA0&nbsp;c\x01 "), " a b c ");
  std::string text = "a \r\n\tb  ";
  THtmlItemRec item;
  item.Kind = THtmlItemKind::Text;
  item.Text = text;
  // With true, line breaks stay and blanks are not merged: the tab only becomes a space, and both
  // spaces at the end remain.
  DecodeText(item, nullptr, true);
  EXPECT_EQ(item.Text.View(), "a \r\n b  ");

  text = " \r\n<a> &amp;  b";
  TBlock result;
  DecodeBlockEntities(text, nullptr, result);
  EXPECT_EQ(result.View(), "<a> & b");
  // The string keeps its 15 bytes: the 7 of the result move to the front and 8 spaces fill the
  // rest.
  EXPECT_EQ(text, "<a> & b        ");
}

// Blank also covers blanks written as references, WhiteOnly does not: &#160; is Blank only.
TEST(HtmlText, TellsBlankTexts) {
  const struct {
    const char *Text;
    bool Blank, WhiteOnly;
  } cases[] = {{" \r\n", true, true}, {"&#160;", true, false}, {"a ", false, false}};
  for (const auto &c : cases) {
    std::string text = c.Text;
    THtmlItemRec item;
    item.Kind = THtmlItemKind::Text;
    item.Text = text;
    DecodeText(item, nullptr, false);
    EXPECT_EQ(item.Has(THtmlItemRec::Blank), c.Blank) << c.Text;
    EXPECT_EQ(item.Has(THtmlItemRec::WhiteOnly), c.WhiteOnly) << c.Text;
  }
}

// Counts only encodings that hide something: %61 for a letter counts, %40 in a mailto address is
// decoded without counting. Behind the question mark, %41 is still decoded but &#65; stays as
// written. The mixed slashes of "http:/\a" are put right and counted, for file: they are put right
// only.
TEST(HtmlText, FindsTheTrueAddress) {
  const struct {
    const char *Source, *Url;
    int32_t Obfuscations;
  } cases[] = {
      {"http://ex%61mple", "http://example", 1},
      {"mailto:a%40b", "mailto:a@b", 0},
      {" http://a/\r\n b ", "http://a/ b", 0},
      {"http:\\\\a", "http:\\\\a", 0},
      {"http:/\\a", "http://a", 1},
      {"file:/\\a", "file://a", 0},
      {"http://a/?x=&#65;&amp;b=%41", "http://a/?x=&#65;&amp;b=A", 1},
      {"http://a/&#65;", "http://a/A", 1},
      {"http://a/%4", "http://a/%4", 0},
      {"http://a\x01 b", "http://a", 0},
  };
  for (const auto &c : cases) {
    std::string source = c.Source;
    int32_t obfuscations = 0;
    TBlock url;
    DecodeUrl(source, obfuscations, true, url);
    EXPECT_EQ(url.View(), c.Url) << c.Source;
    EXPECT_EQ(obfuscations, c.Obfuscations) << c.Source;
  }
}

#include "engine/scoring/reading/HtmlContext.h"
#include "TestKeywords.h"
#include <gtest/gtest.h>

/// Reads a page, and keeps the bytes that the results are views of.
class THtmlContextTest : public testing::Test {
protected:
  TLsDico Dico = TestDico();
  THtmlContext Context;

  const THtmlContext &Read(std::string html) {
    html_ = std::move(html);
    LsHtmlparse(html_, Context, &Dico);
    return Context;
  }
  std::string Text(std::string html) { return Read(std::move(html)).Text.Str(); }
  /// All links with their texts.
  static std::string Links(const THtmlContext &context) {
    std::string result;
    for (int32_t i = 0; i < context.Links.Count(); ++i) {
      result.append("[").append(context.Links.Get(i)->Url.Url.View());
      for (TBlock text : context.Links.Get(i)->Texts) result.append("|").append(text.View());
      result += ']';
    }
    return result;
  }

private:
  std::string html_;
};

TEST_F(THtmlContextTest, WritesWhatIsRead) {
  const struct {
    const char *Html, *Text;
  } cases[] = {
      {"<p>Hello <b>new</b>\r\n world</p><p>Bye</p>", "\r\nHello new world\r\nBye"},
      {"a<br>b<hr>c", "a\r\nb----\r\nc"},
      {"<td>a<td>b", " a b"},
      {"a<select><option>b</select>c", "a c"},
      {"<pre>a\r\nb</pre>c\r\nd", "a\r\nbc d"},
      {"<title>x</title><style>p{}</style>a<!--b--><script>c</script>", "a"},
      {"<hr><hr><hr>", "----\r\n----\r\n----\r\n"},
      {"&#1040;<unknown>", "A"},
      {"", ""},
  };
  for (const auto &c : cases) EXPECT_EQ(Text(c.Html), c.Text) << c.Html;
  EXPECT_EQ(Read("a<br> <br>b<br>").TextLines, 2);
}

TEST_F(THtmlContextTest, LeavesOutWhatNobodySees) {
  const struct {
    const char *Html, *Text;
    int32_t Chars, Words;
  } cases[] = {
      {"see <font color=white>hidden words</font> this", "see  this", 12, 2},
      {"<a href=http://a.example><font color=white>hidden</font></a>", "hidden", 6, 1},
      {"<body bgcolor=#000080 text=#000083>dark", "", 4, 1},
      {"<div style='font-size:0'>gone</div>here", "\r\nhere", 4, 1},
      {"<div style='display:none'>gone</div>", "", 4, 1},
      {"<style>.x{color:#fff}</style><p class=x>gone</p>", "", 4, 1},
      {"<style>.x:hover{color:#fff}</style><p class=x>here</p>", "\r\nhere", 0, 0},
      {"<table><tr><td bgcolor=black><font color=#101010>here</font></td></tr></table>", "\r\nhere", 0, 0},
      {"<body text=#000080>a<body text=white>b", "ab", 0, 0},
      {"<font color=white>gone<body>here", "here", 0, 0},
  };
  for (const auto &c : cases) {
    EXPECT_EQ(Text(c.Html), c.Text) << c.Html;
    EXPECT_EQ(Context.InvisibleChars, c.Chars) << c.Html;
    EXPECT_EQ(Context.InvisibleWords, c.Words) << c.Html;
  }
}

TEST_F(THtmlContextTest, MarksTinyLettersInWords) {
  EXPECT_EQ(Text("V<font size=1>i</font>agra"), "V~agra");
  EXPECT_EQ(Context.TinyLetters, 1);
  EXPECT_EQ(Text("V <font size=1>i</font>agra"), "V iagra");
}

TEST_F(THtmlContextTest, ComparesLinksWithWhatTheyShow) {
  const struct {
    const char *Html, *Links;
  } cases[] = {
      {"<a href=http://a.example>www.bank.com</a>",
       "[www.bank.com|HttpTxtDiffFromHref][http://a.example|www.bank.com]"},
      {"<a href=http://www.bank.com/x>www.bank.com</a>", "[http://www.bank.com/x|www.bank.com]"},
      {"go to www.bank.com", "[www.bank.com|HttpTxtWithoutHref]"},
      {"go to www.ba<b></b>nk.com", "[www.ba|HttpTxtWithoutHref][nk.com|HttpTxtWithoutHref][www.bank.com|HttpTxtHide]"},
      {"<a name=x>text</a>", ""},
      {"<a href=#x>text</a>", ""},
      {"<area href=http://a.com><form action=http://b.com><iframe src=http://c.com>",
       "[http://a.com|][http://b.com|][http://c.com|]"},
      {"<meta http-equiv=refresh content=\"0; url=http://a.com\">", "[http://a.com|HttpRefresh]"},
  };
  for (const auto &c : cases) EXPECT_EQ(Links(Read(c.Html)), c.Links) << c.Html;
}

TEST_F(THtmlContextTest, KeepsLinksBesideTheTextWrittenOverTheSource) {
  const std::string longText(200, 'x');
  Read("<a href=http://a.example/path>first</a><br>" + longText + "<a href=http://b.example>second</a>");
  EXPECT_EQ(Links(Context), "[http://a.example/path|first][http://b.example|second]");
  EXPECT_EQ(Context.Links.Get(1)->TextBefore.View(), "\r\n" + longText);
}

TEST_F(THtmlContextTest, ReadsThePagesOwnCharset) {
  Read("<meta http-equiv=content-type content='text/html; charset=utf-8'><a href=http://a.example>caf\xC3\xA9 noir</a> "
       "et lait");
  EXPECT_EQ(Context.Text.View(), "caf\xE9 noir et lait");
  EXPECT_EQ(Context.Links.Get(0)->Texts[0].View(), "caf\xC3\xA9 noir");
}

TEST_F(THtmlContextTest, FindsTheWayOut) {
  Read("News<a href=http://a.com/1>more</a> To leave this list, click <a href=http://a.com/2>here</a>");
  ASSERT_EQ(Context.UnsubUrls.Count(), 1);
  EXPECT_EQ(Context.UnsubUrls[0].View(), "http://a.com/2");
  EXPECT_EQ(Context.UnsubTexts[0].View(), "leave this list, click here");
}

TEST_F(THtmlContextTest, CountsLinksAndTheirTexts) {
  Read("<a href=http://a.com></a><a href=http://b.com>B u y it now!!</a><a href=http://c.com>http://no</a>");
  EXPECT_EQ(Context.LinkCount, 3);
  EXPECT_EQ(Context.EmptyLinks, 1);
  EXPECT_EQ(Context.LinkExclamations, 2);
  std::string words;
  for (TBlock word : Context.LinkWords) words.append(word.View()).append(";");
  EXPECT_EQ(words, "Buy;it;now;");
  Read("<a title='http://shown.com' href='http://true.com'>x</a><a style='x:http://shown.com' "
       "href='http://true.com'>x</a>");
  EXPECT_FALSE(Context.Has(THtmlContext::LinkHidesUrl));
  Read("<a datasrc='http://shown.com' href='http://true.com'>x</a>");
  EXPECT_TRUE(Context.Has(THtmlContext::LinkHidesUrl));
}

TEST_F(THtmlContextTest, MeasuresPictures) {
  Read("<table background=cid:bg><tr><td><a href=http://a.com/x><img src=http://b.com/1.gif width=600 height=400></a>"
       "<img src=cid:part1 width=600 height=400 alt=Logo>text</table><img src=x.gif usemap=#m></body><img>");
  EXPECT_EQ(Context.Text.View(), "\r\n!%IMG%! !%CID%! text!%IMG%!");
  EXPECT_EQ(Context.ImageCount, 4);
  EXPECT_EQ(Context.LinkedImages, 2);
  EXPECT_EQ(Context.MapImages, 1);
  EXPECT_EQ(Context.TableImages, 2);
  EXPECT_EQ(Context.CidImages, 1);
  EXPECT_EQ(Context.ImagesAfterBody, 1);
  EXPECT_EQ(Context.ForeignLinkedImages, 1);
  EXPECT_TRUE(Context.FirstImage && Context.FirstImageLinked);
  EXPECT_EQ(Context.FirstImageWidth, 600);
  EXPECT_EQ(Context.ImageSizes, (std::map<std::string, int32_t>{{"600x400", 2}}));
  EXPECT_EQ(Context.Images.GetImg(0)->Link.Url.View(), "http://a.com/x");
  EXPECT_EQ(Context.AltTexts[0].View(), "Logo");
  EXPECT_EQ(Context.Backgrounds[0].View(), "bg");
}

TEST_F(THtmlContextTest, SignsTheMarkup) {
  Read("<html><body bgcolor=#FFFFFF><table width=5 align=center><tr><td colspan=2>Hi <b>you</b><img src=cid:1>"
       "</td></tr></table><font size=2 color=red>!</font><o:p></o:p><blah>");
  EXPECT_EQ(Context.Structure.Signature,
            "/HT/BO,bgc=#FFFFFF/TA,al=#c/TR/TD/TX/B/TX/b/IM,cid/td/tr/ta/FT,siz=2,col=red/ft/XO/xo/NO");
  EXPECT_EQ(Context.Structure.TableSignature, "TA/TR/TD,col/TX/IM/td/tr/ta");
  std::string values;
  for (TBlock value : Context.ParamValues) values.append(value.View()).append(";");
  EXPECT_EQ(values, "body.bgcolor=#FFFFFF;table.align=center;td.colspan=2;font.size=2;font.color=red;");
  EXPECT_EQ(Context.Tags.Count(), 6);
  EXPECT_GE(Context.BadTags.FindKey("<blah>"), 0);
}

TEST_F(THtmlContextTest, ReadsStyleSheets) {
  Read("<style><!-- /* x */ p, td.a {color:red; } .b{} --></style><style>only hidden words here</style>");
  EXPECT_EQ(Context.Styles.StyleText, "p, td.a{color:red;} ");
  EXPECT_EQ(Context.Styles.StyleWords, 4 - 5);
}

TEST_F(THtmlContextTest, StartsAnewWithEachMessage) {
  Read("<html><body text=white><div style='font-size:1px'><a href=http://a.com>x.com</a><img src=x width=1 height=1>"
       "<style>p{color:white}</style><unknown>");
  EXPECT_EQ(Text("<p>plain</p>"), "\r\nplain");
  EXPECT_EQ(Context.Links.Count() + Context.Images.Count() + Context.Tags.Count() + Context.BadTags.Count(), 0);
  EXPECT_EQ(Context.ImageSizes.size(), 0u);
  EXPECT_EQ(Context.Structure.Signature, "/P/TX/p");
}

TEST(HtmlContext, ReadsReturnedMailMorePlainly) {
  std::string html =
      "<a href=http://a.com><font color=white>hidden</font>www.b.com</a>V<font size=1>i</font>agra www.c.com";
  THtmlContext context(ReturnedMail);
  LsHtmlparse(html, context, nullptr);
  EXPECT_EQ(context.Text.View(), "www.b.comV\xA0"
                                 "agra www.c.com");
  EXPECT_EQ(context.InvisibleChars, 0);
  EXPECT_EQ(context.Links.Count(), 1);
  EXPECT_EQ(context.LastLinkText.View(), "www.b.com");
}

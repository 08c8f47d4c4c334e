/*
 * Checks how addresses are percent-encoded, taken apart, made absolute and mapped to files of a
 * campaign, and how text is turned into HTML and back. Nearly all expectations are literal pairs
 * of input and output, so a table row is the rule itself. The tests share no state; the one about
 * campaign files lays out its own folder on disk.
 */
#include "shared/Urls.h"
#include "base/Files.h"
#include "shared/Entities.h"
#include "shared/Html.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

TEST(UrlsTest, PercentEncoding) {
  EXPECT_EQ(HTTPEncode("a b/é+~%"), "a%20b%2F%C3%A9%2B~%25");
  EXPECT_EQ(HTTPEncode("a b/c", false), "a%20b/c");
  EXPECT_EQ(HTTPEncode("a b/c", true, false, false), "a+b%2Fc");
  EXPECT_EQ(HTTPEncode("a b/c", false, true, true), "a b/c");
  // Text that starts as an address passes untouched, even its space. A leading %! also turns
  // encoding off and is itself removed.
  EXPECT_EQ(HTTPEncode("https://x/a b"), "https://x/a b");
  EXPECT_EQ(HTTPEncode("%!a b"), "a b");
  EXPECT_EQ(UrlStr("http://x/?a=b c"), "http%3A%2F%2Fx%2F%3Fa%3Db+c") << "a value may look like an address";
  // Broken escapes are kept as they stand: %2% and %zz lack two hex digits, and the last % has
  // none at all.
  EXPECT_EQ(HTTPDecode("a+b%2B%c3%A9%2%zz%"), "a b+é%2%zz%");
  EXPECT_EQ(WebString("a+b%20c"), "a+b c");
  EXPECT_EQ(EncodeURLBase64("\xFB\xFF?", false), "+/8/");
  EXPECT_EQ(EncodeURLBase64("\xFB\xFF?>", true), "%2B%2F8%2FPg%3D%3D");
  EXPECT_EQ(DecodeURLBase64("%2B%2F8%2FPg%3D%3D", true), "\xFB\xFF?>");
  EXPECT_EQ(DecodeURLBase64("+/8/Pg==", true), "\xFB\xFF?>") << "a plus that nobody encoded";
}

TEST(UrlsTest, PartsOfAddresses) {
  // Each row holds address, file name and extension. The slash and dot after the question mark
  // don't count, the extension loses its dot and capitals, and the name keeps its escapes.
  const std::tuple<const char *, const char *, const char *> cases[] = {
      {"http://x.com/dir/Picture.JPG?f=a/b.php#c", "Picture.JPG", "jpg"},
      {"C:\\My files\\a.b.Png", "a.b.Png", "png"},
      {"http://x.com/", "", ""},
      {"file:///home/x/no%20dot", "no%20dot", ""}};
  for (const auto &[address, name, extension] : cases) {
    EXPECT_EQ(UrlToFilename(address), name);
    EXPECT_EQ(UrlToExt(address), extension);
  }
  EXPECT_EQ(projectUrl("cid:logo@host"), "logo@host");
  EXPECT_EQ(projectUrl("file:///home/x/my%20logo.gif"), "my logo.gif");
  EXPECT_EQ(ShortDisplayUrl("http://www.site.com/a/b/c.htm"), "http://www.site.com/.../c.htm");
  EXPECT_EQ(ShortDisplayUrl("http://www.site.com"), "http://www.site.com");
  std::string host, port;
  ParseHostPort("proxy:3128", host, port);
  EXPECT_EQ(host + " " + port, "proxy 3128");
  ParseHostPort("proxy", host, port);
  EXPECT_EQ(host + " " + port, "proxy 80");
}

TEST(UrlsTest, AddressesAreResolvedAgainstTheirPage) {
  const std::string page = "https://host:8080/dir/sub/page.htm?x=1";
  // A ../ is taken off the page's folder, so /dir/sub/ with ../img gives /dir/img, and it stops at
  // the root. Dots in a query, a double slash inside a path and other schemes stay as they are; a
  // port that is no number becomes 80.
  const std::pair<std::string, std::string> cases[] = {
      {"../img/a.gif", "https://host:8080/dir/img/a.gif"},
      {"/x.gif", "https://host:8080/x.gif"},
      {"./a/./b.htm?u=../c", "https://host:8080/dir/sub/a/b.htm?u=../c"},
      {"../../../../a.gif", "https://host:8080/a.gif"},
      {"//cdn.net/a/../b.js", "https://cdn.net/b.js"},
      {"http://other/go/http://target/x", "http://other/go/http://target/x"},
      {"http://other", "http://other/"},
      {"http://other:abc/x", "http://other:80/x"},
      {"?y=../2", "https://host:8080/dir/sub/page.htm?y=../2"},
      {"mailto:A@b.c", "mailto:A@b.c"},
      {"data:image/png;base64,AA//../BB", "data:image/png;base64,AA//../BB"},
      {"#top", "#top"},
      {"{Link}", "{Link}"},
      {"ftps://h/a", "ftps://h/a"},
      {"", ""}};
  for (const auto &[address, absolute] : cases) EXPECT_EQ(UrlAbsolute(address, page), absolute) << address;
  EXPECT_EQ(UrlAbsolute("img/a.gif", ""), "img/a.gif");
  EXPECT_EQ(UrlAbsolutePath(page), "https://host:8080/dir/sub/");
  EXPECT_EQ(UrlAbsolutePath("http://host"), "http://host/");
  const std::string longAddress = "http://host/" + std::string(2000, 'a');
  EXPECT_EQ(UrlAbsolute(longAddress, page), longAddress);
}

TEST(UrlsTest, FilesOfTheCampaignInAnyForm) {
  const TTemporaryFolder folder;
  const std::string campaign = folder / "My campaign/";
  std::filesystem::create_directories(campaign + "Html/Cache");
  WriteFile(campaign + "Html/Cache/a b.png", "x");
  // The loop variable is a copy because IsUrlFromCache rewrites its argument to the real path on
  // disk. The second row is a path of another machine, found although its letter case differs.
  for (std::string address : {"file://" + campaign + "Html/Cache/a%20b.png",
                              std::string("C:\\Users\\Ann\\My campaign\\HTML\\cache\\A b.png")}) {
    EXPECT_FALSE(IsUrlFromIncluded(address, campaign));
    EXPECT_TRUE(IsUrlFromCache(address, campaign)) << address;
    EXPECT_EQ(address, campaign + "Html/Cache/a b.png");
  }
  for (std::string address : {"http://x/Html/Cache/a b.png", "/Html/Cache/a b.png"})
    EXPECT_FALSE(IsUrlFromCache(address, campaign)) << address;
  // The path begins inside the cache but climbs to a file beside Html, so comparing beginnings
  // would not do.
  std::string outside = "file://" + campaign + "Html/Cache/../../secret";
  EXPECT_FALSE(IsUrlFromCache(outside, campaign));
}

TEST(HtmlTest, References) {
  EXPECT_EQ(Iso885Parse("&eacute;&Eacute &#233; &amp;lt; &euro; &nbsp;&"), "é&Eacute &#233; &lt; &euro; \u00A0&");
  EXPECT_EQ(StringToHtml("<a b=\"l'été €\">&漢\n"),
            "&lt;a b=&quot;l&#39;&eacute;t&eacute; &euro;&quot;&gt;&amp;&#28450;\n");
  EXPECT_EQ(ReferenceSize("&#x1F600; "), 9u);
  // Zero means no reference at the start. U+0000, the surrogate D800 and 1114112, one past the
  // last code point 10FFFF, are refused like an unknown name or a lacking semicolon.
  for (const char *none : {"", "&", "&;", "&#;", "&#x;", "&#0;", "&#xD800;", "&#1114112;", "&foo;", "&amp", "amp;"})
    EXPECT_EQ(ReferenceSize(none), 0u) << none;
}

TEST(HtmlTest, TextsAndTags) {
  EXPECT_EQ(HtmlToText("a<b>&\r\nc\nd\"é"), "a&lt;b&gt;&amp;<BR>c<BR>d&quot;é");
  std::string text;
  AddLnToStr(text, "a", true);
  AddLnToStr(text, "b", false);
  EXPECT_EQ(text, "a<BR>b\r\n");

  // The meta tag without a charset and the bare word charset= in the text are decoys: neither may
  // pass for a declaration.
  std::string html = "<html><head><meta name=x>charset=</Head><body>";
  AddMetaCharset(html, "utf-8");
  const std::string named = "<html><head><meta name=x>charset=<META content=\"text/html; charset=utf-8\" "
                            "http-equiv=Content-Type>\r\n</Head><body>";
  EXPECT_EQ(html, named);
  AddMetaCharset(html, "koi8-r");
  EXPECT_EQ(html, named) << "it has one already";

  // The search ignores letter case, and the line break after the tag goes with it, which brings
  // back the first text exactly.
  EXPECT_EQ(DeleteTagContaining("meta CONTENT=", html), 1);
  EXPECT_EQ(html, "<html><head><meta name=x>charset=</Head><body>");
  EXPECT_EQ(DeleteTagContaining("meta CONTENT=", html), 0);
  html = "<META open";
  EXPECT_EQ(DeleteTagContaining("META", html), 0);

  EXPECT_EQ(FontSizePx2Pt(16), 12);
  EXPECT_EQ(FontSizePx2Pt(11), 8);
  // Red sits in the lowest byte: 0x0A80FF is blue 0A, green 80, red FF.
  EXPECT_EQ(ColorToHtml(0x0A80FF), "#ff800a");
  EXPECT_EQ(ToLongword(0x0A80FF), 0xFF0A80FFu);
}

} // namespace

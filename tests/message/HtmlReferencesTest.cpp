/*
 * Replaces every address that a page reports by the same address in brackets, with the number of
 * its place in front. The expected pages thus show at once which addresses are found, as what each
 * is seen, and that the text around them stays the same.
 */
#include "message/HtmlReferences.h"
#include <chrono>
#include <gtest/gtest.h>

namespace {

std::string Changed(std::string_view html) {
  return ChangeAddressesOf(html, [](std::string_view address, AddressPlace place) {
    return std::optional("[" + std::to_string(static_cast<int>(place)) + std::string(address) + "]");
  });
}

} // namespace

// Place 0 is a link, 1 a form's target, 2 a link within a conditional comment, 3 a picture, 4 an
// address in a style, and 5 one in an import or a src of a style. The comma in a,b.png belongs to
// the address, since only a comma behind a descriptor or blank parts a srcset. Plain comments are
// passed over.
TEST(HtmlReferences, EveryPlaceThatNamesSomethingElse) {
  struct {
    const char *html, *changed;
  } const cases[] = {
      {"<a href=a><area href='b'><form action=c>", "<a href=\"[0a]\"><area href='[0b]'><form action=\"[1c]\">"},
      {"<img src=a longdesc=b alt='url(c)'>", "<img src=\"[3a]\" longdesc=b alt='url(c)'>"},
      {"<th background=a><tbody background=b>", "<th background=\"[3a]\"><tbody background=\"[3b]\">"},
      {"<img srcset='a,b.png 1x,\n c?d,e 2x, f'>", "<img srcset='[3a,b.png] 1x,\n [3c?d,e] 2x, [3f]'>"},
      {"<section style=\"color:red;\n background:url(&quot;a&amp;b&quot;) 'x'\">",
       "<section style=\"color:red;\n background:url(&quot;[4a&amp;b]&quot;) 'x'\">"},
      {"<img src=a SRC=b>", "<img src=\"[3a]\" SRC=b>"},
      {"<p style='a:url( b );c:url()'>", "<p style='a:url( [4b] );c:url()'>"},
      {"<style>@import url(a); p{background:red url('b')} @font-face{src:local(x),url(c)}</style>",
       "<style>@import url([5a]); p{background:red url('[4b]')} @font-face{src:local(x),url([5c])}</style>"},
      {"<style>a{src:url('b;c'),url(d);e:url(f)}</style>", "<style>a{src:url('[5b;c]'),url([5d]);e:url([4f])}</style>"},
      {"<!--[if mso]><v:fill src=a /><v:rect href='b'><a href=c><![endif]--><!-- <img src=d> -->",
       "<!--[if mso]><v:fill src=\"[3a]\" /><v:rect href='[2b]'><a href=\"[2c]\"><![endif]--><!-- <img src=d> -->"},
      {"<!--[if !mso]><!--><img src=a><!--<![endif]--><!--[if mso]>",
       "<!--[if !mso]><!--><img src=\"[3a]\"><!--<![endif]--><!--[if mso]>"},
      {"<param name=movie value=a><param name=x value=b>", "<param name=movie value=\"[3a]\"><param name=x value=b>"},
  };
  for (const auto &[html, changed] : cases) EXPECT_EQ(Changed(html), changed) << html;
}

TEST(HtmlReferences, AStyleWithThousandsOfAddressesFreezesNothing) {
  std::string html = "<style>";
  // This makes 560,000 characters of style without an end tag. Work that starts again from the
  // front for each address would take far longer than the five seconds.
  for (int i = 0; i < 80'000; ++i) html += "url(a) ";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(Changed(html).ends_with("url([4a]) "));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "the time grew with the square of its length";
}

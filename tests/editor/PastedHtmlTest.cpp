#include "editor/PastedHtml.h"
#include <ctime>
#include <gmock/gmock.h>

namespace {

std::string Cleaned(std::string_view html) {
  return CleanPastedHtml(
             html, [](const std::string &reference) { return reference.ends_with(".png") ? "taken:" + reference : ""; })
      .Html;
}

TEST(PastedHtml, KeepsLooksAndLeavesProgramsOut) {
  const std::pair<const char *, const char *> cases[] = {
      {"<html><body>a<!--StartFragment--><b>x</b><!--EndFragment-->b</body></html>", "<b>x</b>"},
      {"<p onclick=\"x()\" id=a class=c style=\"color:red;mso-x:1\">t</p>", "<p class=\"c\" style=\"color:red\">t</p>"},
      {"<script>alert(1)</script><iframe src=x></iframe>t<svg><script>1</script></svg>", "t"},
      {"<a href=\"javascript:x()\">a</a><a href='https://e.org/?a=1&amp;b=\"'>b</a>",
       "<a>a</a><a href=\"https://e.org/?a=1&amp;b=&quot;\">b</a>"},
      {"<a href=\"file:///etc/passwd\">a</a>", "<a>a</a>"},
      {"<a href=\"java\nscript:x()\">a</a>", "<a>a</a>"},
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
      {"<o:p>&nbsp;</o:p><form><input>x</form>", "&nbsp;x"},
  };
  for (const auto &[html, clean] : cases) EXPECT_EQ(Cleaned(html), clean) << html;
}

TEST(PastedHtml, AnyLinkTakesAMoment) {
  std::string open, both;
  for (int i = 0; i < 100'000; ++i) open += "%7B", both += "%7B:%7D";
  for (const std::string &address : {open, open + ":%7D", both, open + "a%7D"}) {
    const std::clock_t start = std::clock();
    EXPECT_THAT(Cleaned("<a href=\"https://e.org/" + address + "\">a</a>"),
                testing::HasSubstr(address.ends_with("a%7D") ? "%7B{a}" : address));
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC);
  }
}

TEST(PastedHtml, BringsTheRulesOfItsPage) {
  EXPECT_THAT(CleanPastedHtml("<style><!-- p { color: red } --></style><p>x", {}).Styles,
              testing::HasSubstr("p { color: red }"));
}

} // namespace

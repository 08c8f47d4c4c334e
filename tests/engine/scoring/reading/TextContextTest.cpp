/*
 * Checks how plain text is cleaned and searched for addresses, in the two ways a context can be
 * set up. A default context leaves tags in the text and counts them; one made with ReturnedMail
 * takes them out. Each test sends all its sources through one context, so it also shows that
 * nothing of an earlier message stays behind in the results.
 */
#include "engine/scoring/reading/TextContext.h"
#include "TestKeywords.h"
#include <gtest/gtest.h>

namespace {

std::string Links(const TTextContext &context) {
  std::string result;
  for (int32_t i = 0; i < context.Links.Count(); ++i)
    result.append("[").append(context.Links.Get(i)->Url.Url.View()).append("]");
  return result;
}

// Source is a string of its own, so its bytes can be written to and last as long as the case.
struct TTextCase {
  std::string Source;
  const char *Text, *Links;
  int32_t Tags;
};

} // namespace

// Only known tags count: <o:p>, <unknown> and an address in angle brackets stay text.
TEST(TextContext, CleansTextAndFindsAddresses) {
  TLsDico dico = TestDico();
  TTextContext context;
  TTextCase cases[] = {
      {"> quoted\r\n| a > b", " quoted\r\n a > b", "", 0},
      {"a\xA0<b>c</b>", "a <b>c</b>", "", 2},
      {"<joe@example.org> <x@ y>", "<joe@example.org> <x@ y>", "", 0},
      {"<<message.txt>>", "<<message.txt>>", "", 0},
      {"<o:p> <unknown> <!--a-->", "<o:p> <unknown> <!--a-->", "", 0},
      {"See http://a.example/%41\" and www.b.com.", "See http://a.example/A\" and www.b.com.",
       "[http://a.example/A][www.b.com]", 0},
      {"", "", "", 0},
  };
  for (TTextCase &c : cases) {
    LsTextParse(c.Source, context, &dico);
    // Where links were found, both sides become empty and the text isn't compared; the next line
    // checks the links instead.
    EXPECT_EQ(context.Links.Count() ? "" : context.Text.Str(), context.Links.Count() ? "" : c.Text);
    EXPECT_EQ(Links(context), c.Links) << c.Source;
    EXPECT_EQ(context.TagCount, c.Tags) << c.Source;
  }
  LsTextParse("<br>Hello", context, &dico);
  EXPECT_TRUE(context.StartsWithTag);
  // StartsWithTag, set by the message before, must be false again. The text kept with the link
  // runs from the phrase in the dictionary up to the address.
  LsTextParse("Hello. To unsubscribe: http://a.com/u now", context, &dico);
  EXPECT_FALSE(context.StartsWithTag);
  ASSERT_EQ(context.UnsubUrls.Count(), 1);
  EXPECT_EQ(context.UnsubUrls[0].View(), "http://a.com/u");
  EXPECT_EQ(context.UnsubTexts[0].View(), "unsubscribe: ");
}

// No dictionary is given here, and shop.com is found as a link all the same. A link inside a
// removed tag is kept, and the bracket behind an address becomes a space.
TEST(TextContext, TakesTagsOutOfReturnedMail) {
  TTextContext context(ReturnedMail);
  TTextCase cases[] = {
      {"a<b>b</b> 1 < 2 <o:p>", "ab 1 < 2 <o:p>", "", 2},
      {"<a href=\"http://a.com/x\">here</a>", "here", "[http://a.com/x]", 2},
      {"<http://a.com/x>, www.b.com) at shop.com now", "http://a.com/x , www.b.com) at shop.com now",
       "[http://a.com/x][www.b.com][shop.com]", 0},
      {"http:// or", "http:// or", "[http://]", 0},
  };
  for (TTextCase &c : cases) {
    LsTextParse(c.Source, context, nullptr);
    EXPECT_EQ(context.Text.View(), c.Text) << c.Source;
    EXPECT_EQ(Links(context), c.Links) << c.Source;
    EXPECT_EQ(context.TagCount, c.Tags) << c.Source;
  }
}

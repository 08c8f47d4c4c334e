// Mail made to keep a reader busy: 200 KB of whatever asks for a search through the rest of the text.
#include "TestKeywords.h"
#include "engine/scoring/reading/BlockPhone.h"
#include "engine/scoring/reading/EmailShape.h"
#include "engine/scoring/reading/HtmlContext.h"
#include "engine/scoring/reading/MailBox.h"
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/reading/TextContext.h"
#include "engine/scoring/reading/TextShape.h"
#include <ctime>
#include <functional>
#include <gtest/gtest.h>

namespace {

std::string Repeat(std::string_view pattern, std::string_view end = {}) {
  std::string text;
  while (text.size() < 200 * 1024) text += pattern;
  return text.append(end);
}

void ReadWords(std::string &text) {
  TBlockList lines, words, emails;
  BlockToBlockList(text, lines, '\n', true);
  std::string kinds;
  ParseLinesWords(lines, words, &emails, kinds);
  CheckForgedChars(text);
}

void ReadFields(std::string &text) {
  TMbArray boxes;
  std::string signature;
  ParseEmailAddressesWithAdn(text, boxes, nullptr, signature);
  IsSortedRecipientList(boxes, TMailBox());
  GetEmailRegex(text, nullptr, signature);
  AdnFromBlock(text, {}, soRepeat | soSplit | soUrls | soEmails | soIps, nullptr, nullptr, signature);
}

} // namespace

TEST(HostileText, IsReadInMilliseconds) {
  TLsDico dico = TestDico();
  THtmlContext html;
  THtmlContext plainHtml(ReturnedMail);
  TTextContext text, plainText(ReturnedMail);
  const std::pair<const char *, std::function<void(std::string &)>> readers[] = {
      {"HTML", [&](std::string &source) { LsHtmlparse(source, html, &dico); }},
      {"HTML of returned mail", [&](std::string &source) { LsHtmlparse(source, plainHtml, nullptr); }},
      {"text", [&](std::string &source) { LsTextParse(source, text, &dico); }},
      {"text of returned mail", [&](std::string &source) { LsTextParse(source, plainText, nullptr); }},
      {"words", ReadWords},
      {"phones",
       [](std::string &source) {
         TBlockPhoneList phones;
         BlockParsePhones(source, phones);
       }},
      {"fields", ReadFields},
  };
  const std::string sources[] = {Repeat("<!--"),
                                 Repeat("<!"),
                                 Repeat("<!--", "-->"),
                                 Repeat("<script "),
                                 Repeat("<script>", "</script>"),
                                 Repeat("</scriptx><script>"),
                                 Repeat("<a"),
                                 Repeat("<a b=\""),
                                 Repeat("<div>"),
                                 Repeat("<div>", Repeat("</font>")),
                                 Repeat("<font color=red><div>", Repeat("</font>")),
                                 Repeat("<table><td>"),
                                 Repeat("<p class=a>x"),
                                 "<style>" + Repeat("p.a{color:red}") + "</style>" + Repeat("<p class=a>"),
                                 "<style>" + Repeat("<!--a{b}") + "</style>",
                                 "<style>" + Repeat("a,") + "{color:red}</style>",
                                 Repeat("<a href=http://a.b>c</a>"),
                                 Repeat("<a href=http://x/?u=http://y"),
                                 Repeat("=http://a.b"),
                                 Repeat("http"),
                                 Repeat("http/a."),
                                 Repeat("www.."),
                                 Repeat("<http"),
                                 Repeat("<http", ">"),
                                 Repeat("a.fr:"),
                                 Repeat("a.fr:", "@"),
                                 Repeat("a b.fr "),
                                 Repeat("a."),
                                 Repeat(". "),
                                 Repeat("fr.com "),
                                 Repeat("VI.I.I.I"),
                                 Repeat("a:"),
                                 Repeat("a:a.b\\"),
                                 Repeat("a@b.c,"),
                                 Repeat("a@"),
                                 Repeat("1"),
                                 Repeat("1,000"),
                                 Repeat("1 "),
                                 Repeat("12345a"),
                                 Repeat("1234567a"),
                                 Repeat("12 34 56 78 90x"),
                                 Repeat("12 34 56 78 90, "),
                                 Repeat("ab "),
                                 Repeat("aB"),
                                 Repeat("&"),
                                 Repeat("&#x"),
                                 Repeat("%41"),
                                 Repeat("\\/"),
                                 Repeat("\""),
                                 Repeat("a\n"),
                                 Repeat("(a"),
                                 Repeat(" us$000"),
                                 Repeat("----"),
                                 Repeat("a=b "),
                                 "<a " + Repeat("a=b ") + ">",
                                 "<a " + Repeat("http://a=") + ">"};
  for (const std::string &source : sources)
    for (const auto &[name, read] : readers) {
      std::string copy = source;
      const std::clock_t start = std::clock(); // of the processor, whatever else the machine does
      read(copy);
      const long time = (std::clock() - start) * 1000 / CLOCKS_PER_SEC;
      EXPECT_LT(time, 300) << name << ": " << source.substr(0, 20);
      if (std::getenv("PRINT_TIMES") && time > 15) printf("%5d ms  %s: %.20s\n", int(time), name, source.c_str());
    }
}

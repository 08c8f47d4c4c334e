// Each check on a message made for it, and on one that just misses it.
#include "engine/scoring/judging/Judge.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// With Found false the cause must be absent, which is for messages that just miss the check.
struct TCase {
  const char *Name;
  std::string Mail;
  std::string Cause;
  bool Found = true;
};

// The six words come round again and again. A line break replaces the separator after every
// `perLine` words, so 30 words at 10 a line make three lines, while the default keeps them on one.
std::string Words(int count, const std::string &separator, int perLine = 1000) {
  const char *const words[] = {"garden", "window", "summer", "planet", "bridge", "rivers"};
  std::string text;
  for (int i = 0; i < count; ++i) {
    if (i > 0) text += i % perLine == 0 ? "\r\n" : separator;
    text += words[i % 6];
  }
  return text;
}

std::string IpLinks(int count) {
  std::string text;
  for (int i = 1; i <= count; ++i)
    text += "See http://192.0.2." + std::to_string(i) + "/page" + std::to_string(i) + " there.\r\n";
  return text;
}

/// "000901c6aa10$4f3c2a10$0100a8c0@host" at that many seconds from 4 September 2006, 10:00:00.
std::string OleId(int64_t seconds) {
  // The sum counts seconds from 1601 instead of 1970, and the factor turns them into steps of 100
  // nanoseconds, the file time of Windows. Its upper and lower 32 bits are printed as eight
  // hexadecimal digits each; for 0 seconds the identifier begins with 000101c6d008.
  const uint64_t time = static_cast<uint64_t>(1157364000 + seconds + 11644473600) * 10'000'000 + 1234567;
  char id[64];
  std::snprintf(id, sizeof id, "Message-ID: <0001%08x$%08x$0a00a8c0@host>\r\n", static_cast<uint32_t>(time >> 32),
                static_cast<uint32_t>(time));
  return id;
}

class Checks : public testing::TestWithParam<TCase> {};

TEST_P(Checks, TellTheirCause) {
  const TCase &test = GetParam();
  // Other checks may add their own causes to the same text, so only the part in question is looked
  // for.
  const std::string cause = JudgeAll(test.Mail).Cause;
  if (test.Found) EXPECT_THAT(cause, HasSubstr(test.Cause));
  else EXPECT_THAT(cause, Not(HasSubstr(test.Cause)));
}

// The link is left open: each case adds the text to be shown and the closing tag.
const std::string Link = "<a href=\"http://www.other.example/a\">";
const std::string HopBefore =
    "Received: from a.example.org (a.example.org [192.0.2.7]) by mx.example.com with esmtp (Exim 4.50) id ";
// Five seconds after the usual Date of a letter, so that of the whole hop only the identifier put
// in between can be wrong.
const std::string HopDate = " for bert.smith@example.com; Mon, 04 Sep 2006 10:00:05 +0000\r\n";

// Many cases come in pairs around a limit: three links to numbers count and four don't, twelve
// words in a subject count and nine don't. A clock is reported when it is two hours off, but not
// two seconds beyond that. The first six characters of an Exim identifier are seconds since 1970
// in base 62: 1GKBAb is 1157363709, about five minutes before the hop's date, while 1AAAAA falls
// in October 2003. The strings above must stay above, as the table is built from them at the start
// of the program.
const TCase Cases[] = {
    {"HttpsOverHttp", Letter(Page("Look at " + Link + "https://www.shown.example/a</a> please."), "", "text/html"),
     "$Forged HTTPS (90)"},
    {"HttpsOverHttpInAButton",
     Letter(Page("<p>Look at this.</p><table><tr><td>" + Link + "https://www.shown.example/a</a></td></tr></table>"),
            "", "text/html"),
     "$Forged HTTPS (90)"},
    {"SameLink", Letter(Page("Look at " + Link + "http://www.other.example/a</a> please."), "", "text/html"), "$Forged",
     false},
    {"BankOverForeignLink",
     Letter(Page("Look at " + Link + "https://www.sparkasse.de/login</a> please."),
            "From: Sparkasse <service@sparkasse.de>\r\n", "text/html"),
     "$Phishing (400)"},
    {"ThreeIpLinks", Letter(IpLinks(3)), "$IP url (50)"},
    {"FourIpLinks", Letter(IpLinks(4)), "$IP url", false},
    {"ClockTwoHoursOff", Letter("Hello", OleId(7200)), "$Natch6 (300)"},
    {"ClockTwoHoursTwoSecondsOff", Letter("Hello", OleId(7202)), "$Natch6", false},
    {"EximIdOfAnotherDay", Letter("Hello", HopBefore + "1AAAAA-0007hv-00" + HopDate), "$Forged rcvd Exim (303)"},
    {"EximIdOfItsTime", Letter("Hello", HopBefore + "1GKBAb-0007hv-00" + HopDate), "$Forged rcvd", false},
    {"NoSender", "To: bert@example.com\r\nSubject: A\r\nDate: Mon, 04 Sep 2006 10:00:00 +0000\r\n\r\nHello\r\n",
     "missing FROM field (49)"},
    {"NoSubject", Letter("Hello", "Subject: \r\n"), "Empty subject (10)"},
    {"FillerOnOneLine", Letter(Words(30, " ")), "$ANTIBAYES-22-25-0 (300)"},
    {"FillerOnThreeLines", Letter(Words(30, " ", 10)), "$ANTIBAYES-0-5-0 (50)"},
    {"TwelveWordsInSubject", Letter("Hello", "Subject: " + Words(12, " ") + "\r\n"), "$SUBJECT ANTIBAYES (120)"},
    {"NineWordsInSubject", Letter("Hello", "Subject: " + Words(9, " ") + "\r\n"), "$SUBJECT ANTIBAYES", false},
    {"LonelyHtmlTag", Letter("<html><body>Hello</body>", "", "text/html"), "incorrect <html> tag (20)"},
    {"OnlyALinkedPicture", Letter(Page(Link + "<img src=\"http://www.other.example/b.jpg\"></a>"), "", "text/html"),
     "Clickable image only message (50)"},
    {"UserInLink", Letter("See http://bank.example@192.0.2.9/a there"), "user in link (60)"},
    {"UnfilledPlaces", Letter("Dear {first_name}, how are you?"), "$Subst vars"},
    {"OwnAddressAsId",
     Letter("Hello", "To: anna.miller@example.org\r\nMessage-ID: <a1b2c3d4anna.miller@example.org>\r\n"), "$SMI (300)"},
    {"ForgedList", Letter("Hello", "X-PPT: abc\r\n"), "Loxppt (90)"},
};
// The names become parts of test names, so they must differ and consist of letters and digits.
INSTANTIATE_TEST_SUITE_P(All, Checks, testing::ValuesIn(Cases), [](const auto &test) { return test.param.Name; });

// A server's identifier begins with the year: since 2020 that is a digit.
TEST(Sendmail, IdentifiersOfEveryYearAreKnown) {
  // The same date goes into the letter and into the hop, which leaves the identifier as the only
  // thing that can disagree.
  const auto verdict = [](const std::string &id, const std::string &date) {
    return JudgeAll(Letter("Hello", "Date: " + date +
                                        "\r\nReceived: from a.example.org (a.example.org [192.0.2.7])"
                                        " by mx.example.com (8.14.7/8.14.7) with ESMTP id " +
                                        id + " for <bert.smith@example.com>; " + date + "\r\n"))
        .Cause;
  };
  constexpr const char *forged = "$Forged rcvd Sendmail";
  // The first character is the number of years since 1900, modulo 60, with the digits 0-9, A-Z,
  // a-x: 2006 gives 106 - 60 = 46, which is k, 2020 gives 0 and 2024 gives 4. Next come the month
  // counted from 0, so 8 is September, the day 4 and the hour A, which is 10.
  EXPECT_THAT(verdict("k84A05xa012345", "Mon, 04 Sep 2006 10:00:05 +0000"), Not(HasSubstr(forged)));
  EXPECT_THAT(verdict("084A05xa012345", "Fri, 04 Sep 2020 10:00:05 +0000"), Not(HasSubstr(forged)));
  EXPECT_THAT(verdict("484A05xa012345", "Wed, 04 Sep 2024 10:00:05 +0000"), Not(HasSubstr(forged)));
  // The year fits, but the month is 4, which is May, and the date says September.
  EXPECT_THAT(verdict("444A05xa012345", "Wed, 04 Sep 2024 10:00:05 +0000"), HasSubstr(forged));
}

} // namespace

// What makes the campaign of an honest sender look like spam must raise its score, so that the test before a send tells.
#include "engine/scoring/judging/Judge.h"

namespace {

// Both strings empty give the campaign as it should be, the measure for all others.
struct TMistake {
  const char *Name;
  std::string Fields, Html; // in place of those of the campaign
};

// Must stand above the table of mistakes, which uses it when the program starts.
const std::string Text =
    "<p>Dear Mrs Miller,</p><p>our spring catalogue is here. You will find forty new plants for balcony and "
    "garden in it, each with advice on soil and light.</p><p><a href=\"http://www.plants.example/spring\">To the "
    "catalogue</a></p><p>Your gardeners from Smith and Sons</p>";

int32_t ScoreOf(const TMistake &mistake) {
  // The campaign's own subject and sender are added unless the mistake brings others; without them
  // Letter would put in those of a private letter. A subject is recognised only at the very
  // beginning of Fields, so a mistake with several fields must have it first, while a sender is
  // found anywhere. The remaining usual fields are left to Letter.
  const std::string fields =
      mistake.Fields + (mistake.Fields.starts_with("Subject") ? "" : "Subject: The spring catalogue\r\n") +
      (mistake.Fields.find("From:") == std::string::npos ? "From: Smith and Sons <garden@plants.example>\r\n" : "");
  // An Html that begins with a tag is the whole page. Anything else is added behind the text of
  // the campaign, which is why the additions in the table begin with a space: without it they
  // would replace the page.
  return JudgeAll(Letter(mistake.Html.starts_with('<') ? mistake.Html : Page(Text + mistake.Html), fields, "text/html"))
      .Score;
}

class Mistakes : public testing::TestWithParam<TMistake> {};

TEST_P(Mistakes, RaiseTheScore) {
  // The good campaign is judged anew for each mistake and must itself stay under 100. A mistake
  // has to score strictly more, so one that no check notices fails the test.
  const int32_t good = ScoreOf({"", "", ""});
  EXPECT_LT(good, 100);
  EXPECT_GT(ScoreOf(GetParam()), good);
}

// Each row spoils one thing and leaves the rest of the campaign alone, so a higher score comes
// from that thing. "BrokenPage" has the usual text and only lacks the closing tags, which Page
// would have added. A new row needs a name of its own made of letters and digits, as it becomes
// part of the test's name.
const TMistake All[] = {
    {"CapitalSubject", "Subject: THE SPRING CATALOGUE\r\n", ""},
    {"ExclamationMarks", "Subject: The spring catalogue!!!\r\n", ""},
    {"MoneyInSubject", "Subject: The spring catalogue $$$\r\n", ""},
    {"NoSubject", "Subject: \r\n", ""},
    {"WordsOfOffersInSubject", "Subject: Free gift, act now\r\n", ""},
    {"OneLargePicture", "",
     "<html><body><a href=\"http://www.plants.example/spring\"><img src=\"http://www.plants.example/a.jpg\" width=600 "
     "height=800></a></body></html>"},
    {"HiddenText", "",
     " <p><font color=\"#ffffff\">garden window summer planet bridge rivers garden window</font></p>"},
    {"LinkShowsSecureAddress", "", " <a href=\"http://www.other.example/a\">https://www.plants.example/a</a>"},
    {"LinkToANumber", "", " <a href=\"http://192.0.2.7/\">Order</a>"},
    {"ClickHere", "", " <p><a href=\"http://www.plants.example/b\">Click here</a></p>"},
    {"Promises", "", " <p>100% satisfaction guaranteed, no risk, no obligation, money back!</p>"},
    {"Pressure", "", " <p>Limited time only: order now while supplies last!</p>"},
    {"UnfilledField", "", " <p>Dear {first_name},</p>"},
    {"BrokenPage", "", "<html><body>" + Text},
    {"LegalExcuses", "",
     " <p>This is not spam. To be removed from our mailing list reply with remove in the subject line.</p>"},
    {"NoSenderName", "From: garden@plants.example\r\n", ""},
    {"CheapDomain", "From: Smith and Sons <garden@plants.top>\r\n", ""},
    {"AnswersElsewhere", "Reply-To: plants.smith@gmail.com\r\n", ""},
    {"HighPriority", "X-Priority: 1\r\n", ""},
    {"SpacedWord", "", " <p>v-i-a-g-r-a</p>"},
    {"ShortenedLink", "", " <a href=\"http://bit.ly/abcd\">Order</a>"},
    {"UndisclosedRecipients", "To: undisclosed-recipients:;\r\n", ""},
};
INSTANTIATE_TEST_SUITE_P(Of, Mistakes, testing::ValuesIn(All), [](const auto &test) { return test.param.Name; });

} // namespace

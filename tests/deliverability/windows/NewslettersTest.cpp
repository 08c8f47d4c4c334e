// Honest newsletters in four languages, built as a send would build them: none is taken for spam, and hardly one is
// warned about. data/newsletters.tsv: language, sender, address, subject, paragraphs, text of the link, last line.
#include "base/Files.h"
#include "deliverability/SpamReasons.h"
#include "deliverability/SpamTest.h"
#include "sending/MessageAsSent.h"
#include "shared/Loc.h"
#include "support/SampleWorkspace.h"
#include "support/ScriptedAsk.h"
#include <gtest/gtest.h>
#include <iostream>
#include <regex>

namespace {

/// The sample's list has other fields.
std::string Filled(const std::string &text) { return std::regex_replace(text, std::regex("\\{[^}]*\\}"), "Miller"); }

// Empty parts are kept: "a||b" gives three parts, "a|" two and an empty text one. A file that ends
// with a line break therefore yields one more line, an empty one.
std::vector<std::string> Split(const std::string &text, char separator) {
  std::vector<std::string> parts(1);
  for (const char c : text)
    if (c == separator) parts.emplace_back();
    else parts.back() += c;
  return parts;
}

/// The mail of the campaign's first recipient.
std::string Built(TWorkspace &workspace, const std::vector<std::string> &newsletter) {
  TCampaign &campaign = workspace.Campaign;
  // One campaign serves all the newsletters in turn, so whatever differs between them has to be
  // set anew here, or a mail would carry it over from the newsletter before.
  campaign.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos.FromName = newsletter[1];
    message.HeaderInfos.FromMail = newsletter[2];
    message.HeaderInfos.Subject = newsletter[3];
    message.TrackingActive = message.OpenTracking = true;
  });
  const std::string site = "https://www." + newsletter[2].substr(newsletter[2].find('@') + 1) + "/";
  std::string html = "<html><head><title>" + newsletter[3] + "</title></head><body><h1>" + newsletter[1] + "</h1>";
  for (const std::string &paragraph : Split(newsletter[4], '|')) html += "<p>" + paragraph + "</p>";
  html += "<p><a href=\"" + site + "news\">" + newsletter[5] + "</a></p><p>" + newsletter[6] + "</p></body></html>";
  campaign.Content.SetSource(html);
  // The address has to be the very one of the href above; change both together.
  campaign.Content.Change([&](TMessageRecords &message) { message.Links.AddTrackedLink(site + "news", false); });
  return MessageAsSent(workspace, campaign.Recipients.Get(0));
}

TEST(SpamTest, LetsHonestNewslettersThrough) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TScriptedAsk ask;
  TSampleWorkspace sample(ask);
  TWorkspace &workspace = sample.Workspace;

  const TSpamTest test;
  int count = 0, warnings = 0;
  for (const std::string &line : Split(ReadFile(std::string(std::getenv("TEST_DATA")) + "newsletters.tsv"), '\n')) {
    // Placeholders are filled before the line is cut, so the subject, the paragraphs and the last
    // line are all covered by one call.
    const std::vector<std::string> newsletter = Split(Filled(line), '\t');
    // The empty part behind the last line break ends here. A row that lacks a field would be
    // passed over too, which the count at the end brings to light.
    if (newsletter.size() < 7) continue;
    const std::string mail = Built(workspace, newsletter);
    EXPECT_NE(mail.find("List-Unsubscribe"), std::string::npos);
    const TSpamOpinion opinion = test.Judge(mail, "anna.miller@example.com");
    EXPECT_EQ(opinion.Verdict, SpamVerdict::NotSpam) << newsletter[3] << ": " << opinion.Cause;
    // A mail that passes can still give reasons for a warning. Those are printed and counted, not
    // failed one by one, since two are allowed.
    if (!SpamReasons(opinion.Cause, mail).empty()) {
      ++warnings;
      std::cout << newsletter[3] << ": " << opinion.Cause << '\n';
    }
    ++count;
  }
  // With an empty or shortened table the loop would judge little or nothing and still pass.
  EXPECT_EQ(count, 40);
  EXPECT_LE(warnings, 2);
}

} // namespace

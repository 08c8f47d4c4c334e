/*
 * Builds the messages of the sample campaign in four languages and looks into their raw text, then
 * checks that the plain text follows the HTML. Each round loads its language first and makes a new
 * sample workspace afterwards, so that the campaign is created in that language.
 */
#include "RunningProgram.h"
#include "session/MessageBuilds.h"
#include "support/SampleWorkspace.h"
#include <gmock/gmock.h>
#include <regex>

TEST_F(TProgramTest, TheSampleCampaignReachesEveryRecipientInEachLanguage) {
  // Matches a field left in braces, such as {Name}; braces with a space inside, as in the style
  // rule { color: red }, don't count.
  const std::regex unfilled(R"(\{[^ {}]+\})");
  for (const auto language : {"fr", "us", "de", "es"}) {
    SCOPED_TRACE(language);
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    TBoxAsk ask;
    TSampleWorkspace sample(ask);
    TWorkspace &workspace = sample.Workspace;
    EXPECT_FALSE(workspace.Campaign.IsDirty());
    EXPECT_EQ(workspace.Campaign.Preferences.CampaignId, TCampaignPreferences::SampleId);

    for (const TRow row : workspace.Campaign.Recipients.Rows()) {
      const auto message = workspace.MessageBuilds.GetMessageStream(row, true);
      std::smatch field;
      EXPECT_FALSE(std::regex_search(message, field, unfilled)) << field.str();
      EXPECT_THAT(message, testing::HasSubstr("image/jpeg"));
      EXPECT_THAT(message, testing::HasSubstr("text/plain"));
    }
  }
}

/// Somebody who makes it his own sees the HTML alone.
TEST_F(TProgramTest, TheTextOfTheSampleCampaignFollowsItsHtml) {
  for (const auto language : {"fr", "us", "de", "es"}) {
    SCOPED_TRACE(language);
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    TBoxAsk ask;
    TSampleWorkspace sample(ask);
    TMessageContent &content = sample.Workspace.Campaign.Content;
    content.SetSource("<p>Our wines</p>");
    EXPECT_EQ(Trim(content.GetText()), "Our wines");
  }
}

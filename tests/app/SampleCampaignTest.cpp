#include "RunningProgram.h"
#include "session/MessageBuilds.h"
#include "workspace/Campaigns.h"
#include <gmock/gmock.h>
#include <regex>

TEST_F(TProgramTest, TheSampleCampaignReachesEveryRecipientInEachLanguage) {
  const std::regex unfilled(R"(\{[^ {}]+\})");
  for (const auto language : {"fr", "us", "de", "es"}) {
    SCOPED_TRACE(language);
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    const TTemporaryFolder home;
    TSettings settings(home / "Settings.ini");
    settings.Write("\\Paths", "AppData", home / "data/");
    TBoxAsk ask;
    TCampaignWindows dialogs;
    TWorkspace workspace(settings, ask, dialogs);
    for (const auto folder : {&workspace.Folders.Campaigns, &workspace.Folders.Sub}) {
      *folder = home / "work/";
      std::filesystem::create_directories(*folder);
    }
    workspace.CopyExampleCampaign();
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign")));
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

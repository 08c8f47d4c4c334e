#include "campaign/Campaign.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/AnotherMessage.h"
#include "campaign/CampaignFiles.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Campaign, EachChangeOfARecordMakesItDirtyAndIsTold) {
  using T = TMessageContent;
  const struct {
    std::function<void(TMessageRecords &)> edit;
    unsigned changes;
  } cases[] = {
      {[](TMessageRecords &m) { m.HeaderInfos.Subject = "Sale"; }, T::HeaderChanged},
      {[](TMessageRecords &m) { m.HeaderUse.Cc = true; }, T::HeaderChanged},
      {[](TMessageRecords &m) { m.Attachments = {"/a.pdf"}; }, T::AttachmentsChanged},
      {[](TMessageRecords &m) { m.Links.AddTrackedLink("http://a.example/", false); }, T::LinksChanged},
      {[](TMessageRecords &m) { m.TrackingActive = false; }, T::TrackingChanged},
      {[](TMessageRecords &m) { m.OpenTracking = false, m.Attachments.clear(); },
       T::AttachmentsChanged | T::TrackingChanged},
  };
  TCampaign campaign;
  unsigned told = 0;
  QObject::connect(&campaign, &TCampaign::ContentChanged, [&](unsigned changes) { told = changes; });
  for (const auto &[edit, changes] : cases) {
    campaign.SetDirty(false);
    told = 0;
    campaign.Content.Change(edit);
    EXPECT_EQ(told, changes);
    EXPECT_TRUE(campaign.IsDirty());
    campaign.SetDirty(false);
    told = 0;
    campaign.Content.Change(edit);
    EXPECT_EQ(told, 0u) << "the same once more is no change";
    EXPECT_FALSE(campaign.IsDirty());
  }
}

TEST(Campaign, ChangedSettingsAreToldWithWhatTheyWere) {
  TCampaign campaign;
  std::string before;
  QObject::connect(&campaign, &TCampaign::PreferencesChanged,
                   [&](const TCampaignPreferences &settings) { before = settings.SignatureId; });
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.SignatureId = "7"; });
  EXPECT_EQ(campaign.Preferences.SignatureId, "7");
  EXPECT_EQ(before, TCampaignPreferences::NoId);
  EXPECT_TRUE(campaign.IsDirty());
}

TEST(Campaign, ACopyHasRecordsOfItsOwn) {
  TCampaign campaign;
  campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Sale"; });
  TCampaignDocument copy = campaign.Copy();
  campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Other"; });
  EXPECT_EQ(copy.Content.HeaderInfos.Subject, "Sale");
  campaign.Open(copy, false);
  EXPECT_EQ(campaign.Content.HeaderInfos.Subject, "Sale");
}

TEST(Campaign, AfterNothingButTestsNobodyIsAskedAboutResults) {
  const TTemporaryFolder disk{MemoryDisk()};
  TCampaignDocument document;
  document.Folder = disk / "Spring/";
  document.Preferences.Tracking.Id = "tested";
  TCampaign campaign;
  campaign.Open(document, false);
  TScriptedAsk ask;
  EXPECT_EQ(AskAboutResults(campaign, ask), OldResults::Delete);
  ForcePath(document.Folder + "Tracking/");
  WriteFile(document.Folder + CampaignFile::TrackingResults, "x");
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(AskAboutResults(campaign, ask), std::nullopt);
}

TEST(Campaign, ResultsGoWithTheirMessageOnceWhoUnsubscribedIsHeard) {
  const TTemporaryFolder disk{MemoryDisk()};
  TCampaignDocument document;
  document.Folder = disk / "Spring/";
  ForcePath(document.Folder + "Tracking/DNL/");
  for (const char *file : {"Results.txt", "DNL/1.txt", "Delivered.txt"})
    WriteFile(document.Folder + "Tracking/" + file, "x");
  TCampaign campaign;
  campaign.Open(document, false);
  campaign.Content.SetSource("<p>Sale");
  campaign.BeforeResultsGo = [](const std::string &) { throw ETovarelle("The list is locked"); };
  EXPECT_THROW(campaign.ClearHtml(), ETovarelle);
  EXPECT_EQ(campaign.Content.GetSource(), "<p>Sale");
  EXPECT_TRUE(FileExists(document.Folder + "Tracking/Results.txt"));
  campaign.BeforeResultsGo = nullptr;
  campaign.ClearHtml();
  EXPECT_FALSE(campaign.HasResults());
  EXPECT_TRUE(FileExists(document.Folder + "Tracking/Results.txt")) << "nothing is saved yet";
  TScriptedAsk ask;
  ASSERT_TRUE(campaign.Save(document.Folder, ask));
  EXPECT_FALSE(FileExists(document.Folder + "Tracking/Results.txt") ||
               DirectoryExists(document.Folder + "Tracking/DNL"));
  EXPECT_TRUE(FileExists(document.Folder + "Tracking/Delivered.txt")) << "else these hits would come once more";
}

TEST(Campaign, AnotherMessageCountsItsLinksFromTheStart) {
  TCampaign campaign;
  campaign.Content.SetSource("<a href='http://a.example/'><a href='http://b.example/'>");
  campaign.Recipients.LoadFromText("Email\tb\tSeen\nann@x.example\t1\t2\n", {.Separator = '\t'});
  campaign.Recipients.Fields()[1].Content = ContentKind::TrackedLink;
  campaign.Recipients.Fields()[2].Content = ContentKind::LastHitDate;
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "AB12"; });

  campaign.Content.SetSource("<a href='http://c.example/'>");
  EXPECT_EQ(campaign.Content.Links.Find("http://c.example/")->LinkId, 2) << "an edit of the same message";
  campaign.Content.SetSource("<a href='http://b.example/'><a href='http://c.example/'>");
  campaign.Content.Change(
      [](TMessageRecords &message) { message.Links.UnsubscribeTrackedLink("http://b.example/", true); });
  campaign.ClearHtml();
  EXPECT_EQ(campaign.Recipients.GetfieldCount(), 1);
  EXPECT_EQ(campaign.Preferences.Tracking.Id, "");
  EXPECT_EQ(campaign.Preferences.Tracking.FormerIds, "AB12 1 2/0") << "who unsubscribes by the old mail is still heard";
  campaign.Content.SetSource("<a href='http://d.example/'>");
  EXPECT_EQ(campaign.Content.Links.Find("http://d.example/")->LinkId, 0);
  EXPECT_EQ(campaign.Content.Links.Items().size(), 2u);
}

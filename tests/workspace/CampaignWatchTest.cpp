// Two programs have the same campaign open, one of them as `workspace`, the other one as `other`.
#include "workspace/CampaignWatch.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "sending/SessionHistory.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/Share.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include "workspace/StoredSending.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Found = TCampaignWatch::Found;

class CampaignWatch : public TWorkspaceOnDisk {
protected:
  void SetUp() override {
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Shared")));
    const std::string picture = CopyFile2Campaign(Folder("Shared"), "a.png", "picture");
    Campaign().Content.SetSource("<img src=\"" + FileUrl(picture) + "\">Hello");
    workspace->Recipients.ImportText("Email\tName\r\na@x.example\tAnn\r\nb@x.example\tBob\r\nc@x.example\tCy\r\n");
    ASSERT_TRUE(Campaigns().SaveCampaign());
    ASSERT_TRUE(other.CheckWorkFolders());
    ASSERT_TRUE(other.Campaigns.LoadCampaign(Folder("Shared")));
    ASSERT_FALSE(other.Campaign.IsDirty());
    ask.Asked.clear();
  }
  static void Subject(TWorkspace &program, const char *text) {
    program.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = text; });
  }
  static void Type(TWorkspace &program, int row, const char *column, const char *text) {
    TRecipients &recipients = program.Recipients;
    recipients.SetCell(recipients.List().Get(row), recipients.List().Fields().FindByCaption(column), text);
  }
  static std::string Values(const TWorkspace &program, const char *column) {
    const TDataList &list = program.Campaign.Recipients;
    std::string values;
    for (int i = 0; i < list.GetCount(); ++i)
      values += (i ? "|" : "") + std::string(list.Get(i).GetField(list.Fields().FindByCaption(column)));
    return values;
  }
  static void Send(TWorkspace &program, int row) {
    program.Campaign.Reached.SetState(program.Campaign.Recipients.Get(row), SentState::Sent);
  }

  TWorkspace other{settings, ask, dialogs};
};

TEST_F(CampaignWatch, WhoHasChangedNothingGetsItWithoutAQuestion) {
  EXPECT_EQ(other.Watch.Look(), Found::Nothing);
  Subject(*workspace, "New");
  Campaign().Content.SetText("text");
  Type(*workspace, 0, "Name", "Anne");
  Send(*workspace, 1);
  workspace->Recipients.InsertPerson({});
  Type(*workspace, 3, "Email", "d@x.example");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(workspace->Watch.Look(), Found::Nothing) << "its own save";

  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(other.Campaign.Content.HeaderInfos.Subject, "New");
  EXPECT_EQ(other.Campaign.Content.GetText(), "text");
  EXPECT_EQ(Values(other, "Name"), "Anne|Bob|Cy|");
  EXPECT_EQ(Values(other, "Email"), "a@x.example|b@x.example|c@x.example|d@x.example");
  EXPECT_EQ(Values(other, "Envoyé"), "|1||");
  EXPECT_FALSE(other.Campaign.IsDirty());
  EXPECT_EQ(other.Watch.Look(), Found::Nothing);

  workspace->Recipients.FreePeople(std::vector<std::string>{"b@x.example"}); // a session that was cancelled
  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(Values(other, "Envoyé"), "|||");
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(CampaignWatch, ChangesOfDifferentPartsAndPeopleBothStay) {
  Subject(*workspace, "From the first");
  Type(*workspace, 0, "Name", "Anne");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  other.Campaign.Content.SetText("From the second");
  Type(other, 1, "Name", "Rob");
  other.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.TestEmails = "t@x.example"; });
  ASSERT_TRUE(other.Campaigns.SaveCampaign()) << "it looks before it writes";
  ASSERT_EQ(workspace->Watch.Look(), Found::Taken);
  for (const TWorkspace *program : {&*workspace, &other}) {
    EXPECT_EQ(program->Campaign.Content.HeaderInfos.Subject, "From the first");
    EXPECT_EQ(program->Campaign.Content.GetText(), "From the second");
    EXPECT_EQ(program->Campaign.Preferences.TestEmails, "t@x.example");
    EXPECT_EQ(Values(*program, "Name"), "Anne|Rob|Cy");
    EXPECT_FALSE(program->Campaign.IsDirty());
  }
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(CampaignWatch, TheSameTextIsAskedAboutByName) {
  const auto change = [&](const char *first, const char *second) {
    Campaign().Content.SetText(first);
    Type(*workspace, 0, "Name", first);
    ASSERT_TRUE(Campaigns().SaveCampaign());
    other.Campaign.Content.SetText(second);
    Type(other, 0, "Name", second);
  };
  change("1", "2");
  ask.Answer(TAnswer{.button = Modal::Cancel, .closed = true});
  EXPECT_FALSE(other.Campaigns.SaveCampaign());
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("the message, 1 recipient (a@x.example)")));
  EXPECT_TRUE(other.Campaign.IsDirty());
  ask.Answer(Modal::Cancel); // "Keep my version"
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(Values(other, "Name"), "2|Bob|Cy");
  ASSERT_EQ(workspace->Watch.Look(), Found::Taken);
  EXPECT_EQ(Campaign().Content.GetText(), "2");

  change("3", "4");
  ask.Answer(Modal::No); // "Keep the other version"
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  EXPECT_EQ(other.Campaign.Content.GetText() + Values(other, "Name"), "33|Bob|Cy");

  Send(*workspace, 2);
  change("5", "6");
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Mine");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  EXPECT_EQ(other.Campaign.Folder, Folder("Mine"));
  EXPECT_EQ(other.Campaign.Content.GetText(), "6");
  EXPECT_EQ(Values(other, "Envoyé"), "||1") << "nobody gets it twice";
  EXPECT_THAT(ReadFile(Folder("Shared") + CampaignFile::Text), HasSubstr("5"));
}

TEST_F(CampaignWatch, AMovedFolderIsFollowed) {
  Subject(other, "Unsaved");
  std::filesystem::rename(Folder("Shared"), Folder("Renamed"));
  ask.Answer(TAnswer{.button = Modal::Cancel, .closed = true});
  EXPECT_FALSE(other.Campaigns.SaveCampaign());
  EXPECT_FALSE(DirectoryExists(Folder("Shared"))) << "nobody makes it anew";
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(Folder("Renamed"))));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Folder, Folder("Renamed"));
  EXPECT_THAT(ReadFile(Folder("Renamed") + CampaignFile::Header), HasSubstr("Unsaved"));
  EXPECT_THAT(other.Campaign.Content.ObjList(), ElementsAre(FileUrl(Folder("Renamed") + "Html/Included/a.png")));
  ask.Answer(Modal::Yes);
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, "Unsaved");
  EXPECT_FALSE(DirectoryExists(Folder("Shared")));
}

TEST_F(CampaignWatch, ADeletedCampaignLeavesWhatIsOpen) {
  Send(other, 0);
  ASSERT_TRUE(other.Campaigns.SaveCampaign());
  DelTree(Folder("Shared"));
  ask.Answer(Modal::Yes);
  ask.AnswerText("Saved");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  EXPECT_EQ(other.Campaign.Folder, Folder("Saved"));
  EXPECT_EQ(Values(other, "Envoyé"), "1||");
  EXPECT_FALSE(DirectoryExists(Folder("Shared")));
}

TEST_F(CampaignWatch, AMissingFileIsNoEmptyList) {
  DeleteFile(Folder("Shared") + CampaignFile::Recipients);
  other.Watch.Look();
  EXPECT_EQ(Values(other, "Name"), "Ann|Bob|Cy");
}

TEST_F(CampaignWatch, WhatASendTellsGoesIntoTheCopyThatIsOpenByThen) {
  TSessionHistory session(other.Campaign.History, false);
  session.HistoryWrite("begun");
  Campaign().Content.SetText("1");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  other.Campaign.Content.SetText("2");
  ask.Answer(Modal::Yes);
  ask.AnswerText("Mine");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  session.HistoryWrite("ended");
  EXPECT_EQ(other.Campaign.History.Nodes.back().Text, "ended");
}

/// The campaigns lie on a share.
class AbsentShare : public TWorkspaceOnDisk {
protected:
  void SetUp() override {
    if (!TShare::IsPossible()) GTEST_SKIP() << "may not mount";
    share.emplace(disk / "CampaignPath/");
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Winter")));
    QObject::connect(&workspace->Watch, &TCampaignWatch::NoticeChanged,
                     [this](const QString &notice) { notices.push_back(notice.toStdString()); });
    Campaign().Content.SetText("Unsaved");
    share->Leave();
  }
  std::optional<TShare> share;
  std::vector<std::string> notices;
};

TEST_F(AbsentShare, ASaveWaitsAndLosesNothing) {
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(Campaigns().SaveCampaign());
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("can't be reached"), HasSubstr("can't be reached")));
  EXPECT_THAT(notices, ElementsAre(HasSubstr("Winter"))) << "said once";
  EXPECT_TRUE(Campaign().IsDirty());
  ask.Answer(Modal::No); // the changes needn't be saved
  EXPECT_FALSE(Campaigns().NewCampaign(Folder("Winter (1)")));
  EXPECT_TRUE(std::filesystem::is_empty(disk / "CampaignPath"));
  share->Return();
  EXPECT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(notices.back(), "");
  EXPECT_EQ(ReadFile(Folder("Winter") + CampaignFile::Text), "Unsaved");
}

TEST_F(AbsentShare, WhatASendHasDoneIsStoredWhenItIsBack) {
  workspace->Recipients.ImportText("Email\r\na@x.example\r\nb@x.example\r\n");
  Campaign().Reached.SetState(Campaign().Recipients.Get(0), SentState::Sent);
  EXPECT_THAT(StoreSending(*workspace, true), HasSubstr("can't be reached"));
  EXPECT_TRUE(Campaign().IsDirty());
  EXPECT_TRUE(std::filesystem::is_empty(disk / "CampaignPath"));
  share->Return();
  workspace->Watch.Look();
  EXPECT_TRUE(Campaigns().SaveCampaign());
  TCampaignDocument stored;
  stored.Load(Folder("Winter"));
  PrepareRecipients(stored);
  EXPECT_EQ(stored.Reached.Count(), 1);
}

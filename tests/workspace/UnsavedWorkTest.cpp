// A program ends without asking anybody: what it had kept of unsaved work comes back with the next one. Each test ends it by
// dropping the workspace, which is all that a power cut leaves of it.
#include "workspace/UnsavedWork.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Recipients.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/WaitUntil.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

// Each test begins with "Spring" saved with two recipients. It then changes something, waits for
// the copy with Keep, ends the program with EndAndStart and loads the campaign. Answers are queued
// in front of the call that asks for them.
class UnsavedWork : public TWorkspaceOnDisk {
protected:
  void SetUp() override {
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
    workspace->Recipients.ImportText("Email\tName\r\na@x.example\tAnn\r\nb@x.example\tBob\r\n");
    Campaign().Content.SetSource("<b>Saved</b>");
    ASSERT_TRUE(Campaigns().SaveCampaign());
    // Creating and saving may have asked something. The tests count only their own questions.
    ask.Asked.clear();
  }
  // Looks at the disk through the present workspace, so call it after EndAndStart and not between
  // a reset and the next emplace.
  size_t Copies() const { return TUnsavedCopy::Left(workspace->Folders.ApplicationData()).size(); }
  void Write(const char *html) { Campaign().Content.SetSource(html); }
  // The copy is written while the program goes on, so a test that ended it at once might find half
  // a copy or none. The assertion leaves only this helper, not the test that calls it.
  void Keep() {
    TUnsavedWork &unsaved = Campaigns().Unsaved();
    unsaved.Keep();
    ASSERT_TRUE(WaitUntil([&] { return !unsaved.IsWriting(); }));
  }
  // The new workspace gets the same settings, questions and dialogs, so what was asked before
  // stays in ask.Asked. No campaign is open afterwards: the tests load one themselves.
  void EndAndStart() {
    workspace.reset();
    workspace.emplace(settings, ask, dialogs);
    ASSERT_TRUE(workspace->CheckWorkFolders());
  }
  std::string Html() { return std::string(Campaign().Content.GetSource()); }
  // One string for the whole list, its rows in order and joined by a blank, so that a single
  // comparison finds a lost, changed or moved row.
  std::string People() {
    std::string people;
    for (const TRow row : Campaign().Recipients.Rows()) people += (people.empty() ? "" : " ") + row.Getline();
    return people;
  }
};

TEST_F(UnsavedWork, ComesBackAsItWas) {
  const std::string picture = CopyFile2Campaign(Folder("Spring"), "new.png", "picture");
  Write(("<img src=\"" + FileUrl(picture) + "\">").c_str());
  Keep();
  // Taken back from the content and not from what was handed in, as the text must match what
  // GetSource gives after the restart.
  const std::string written = Html();
  workspace->Recipients.ImportText("Email\tCity\r\nc@x.example\tPortland\r\n"); // is kept without being asked to
  // The import has begun a second copy by itself. Ending before it is written would bring back the
  // former list.
  ASSERT_TRUE(WaitUntil([&] { return !Campaigns().Unsaved().IsWriting(); }));
  const std::string people = People();
  std::filesystem::remove(picture); // a colleague has saved, and no saved text names it

  EndAndStart();
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("\"Spring\" weren't saved")));
  EXPECT_EQ(Html(), written);
  EXPECT_EQ(People(), people);
  // The file was deleted above, so the copy must hold the picture itself and not just its address.
  EXPECT_TRUE(FileExists(picture));
  // What came back is still unsaved, and the campaign's own files are as they were.
  EXPECT_TRUE(Campaign().IsDirty());
  EXPECT_EQ(workspace->Watch.Look(), TCampaignWatch::Found::Nothing) << "nobody else has changed anything";

  EndAndStart(); // before anything was written anew
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_EQ(Html() + People(), written + people);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EndAndStart();
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  // One question for each of the two loads since the list was cleared. The third load follows a
  // save and adds none.
  EXPECT_THAT(ask.Asked, SizeIs(2)) << "it is saved";
  EXPECT_EQ(Html() + People(), written + people);
}

// The new picture lies outside the campaign and has the name of one inside it. Both have to
// survive, so the new one gets another name and the text must point to that.
TEST_F(UnsavedWork, PicturesOfTextsForSomeFollowTheCampaign) {
  const std::string pictures = "ForSome/Html/Included/";
  const auto shown = [&] { return Campaign().References.Items.at(0).Contents.at(0).Text; };
  const auto shows = [&](const std::string &file) { return "<img src=\"" + FileUrl(file) + "\">"; };
  ForcePath(Folder("Spring") + pictures);
  WriteFile(Folder("Spring") + pictures + "shop.png", "former");
  ForcePath(workspace->Folders.Sub + "Html/Included/");
  const std::string picture = workspace->Folders.Sub + "Html/Included/shop.png";
  WriteFile(picture, "new");
  Campaign().References.Items = {{"Shops", {{"Portland", shows(picture)}}, true}};
  Write("<p>{ref_Shops}</p>");
  Keep();

  EndAndStart();
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  // The pattern wants at least one character after "shop", so it passes over the former shop.png.
  // What is left after cutting off the folder serves for Spring and for Summer.
  const std::string name = GetFiles(Folder("Spring") + pictures, "shop?*.png").at(0).substr(Folder("Spring").size());
  EXPECT_EQ(shown(), shows(Folder("Spring") + name));
  EXPECT_EQ(ReadFile(Folder("Spring") + name), "new");

  std::filesystem::rename(Folder("Spring"), Folder("Summer"));
  // The folder has already moved on disk. This call has to turn the addresses in the texts for
  // some to the new place as well.
  Campaigns().FollowTo(Folder("Summer"));
  EXPECT_EQ(shown(), shows(Folder("Summer") + name));
}

TEST_F(UnsavedWork, AnAnswerChangesNothingElse) {
  Write("<b>Unsaved</b>");
  Keep();
  const std::string saved = ReadFile(Folder("Spring") + CampaignFile::Html), people = People();
  // The order matters: "Later" and Yes leave the copy for the next round, while No deletes it and
  // must come last. The first entry names the tuple, so that the others can be plain braces.
  for (const auto &[answer, copies, html] : {std::tuple(Modal::Cancel, 1, "Saved"), // "Later"
                                             {Modal::Yes, 1, "Unsaved"},
                                             {Modal::No, 0, "Saved"}}) { // "Delete the copy"
    EndAndStart();
    ask.Answer(answer);
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
    EXPECT_THAT(Html(), HasSubstr(std::string(">") + html));
    EXPECT_EQ(People(), people) << "the list, which was saved, is that of the campaign";
    EXPECT_EQ(Campaign().IsDirty(), answer == Modal::Yes);
    EXPECT_EQ(ReadFile(Folder("Spring") + CampaignFile::Html), saved);
    // Nothing is saved after the answer. What a further start finds shows whether the answer kept
    // the copy: 1, 1 and then 0.
    workspace.reset();
    workspace.emplace(settings, ask, dialogs);
    ASSERT_TRUE(workspace->CheckWorkFolders());
    EXPECT_EQ(Copies(), static_cast<size_t>(copies)) << html;
  }
}

// Saving, declining to save and forgetting the open campaign must each leave nothing to offer at
// the next start.
TEST_F(UnsavedWork, EachOrderlyWayOutDropsTheCopy) {
  const std::function<void()> ways[] = {
      [&] { ASSERT_TRUE(Campaigns().SaveCampaign()); },
      [&] {
        ask.Answer(Modal::No); // "Don't save"
        ASSERT_TRUE(Campaigns().DirtyWork());
      },
      [&] { Campaigns().ForgetOpen(); },
  };
  for (const auto &leave : ways) {
    // The distance from the start of the array is the number of the way, 0 to 2, which makes the
    // text a new one in each round. This needs the loop to run by reference.
    Write(("<i>" + std::to_string(&leave - ways) + "</i>").c_str());
    Keep();
    Campaigns().Unsaved().Keep(); // is perhaps still at work
    // A write that is still under way must not put the copy back after it was dropped, or the
    // count below would be 1.
    leave();
    EndAndStart();
    EXPECT_EQ(Copies(), 0U) << &leave - ways;
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  }
}

TEST_F(UnsavedWork, TwoTextsAreNeverJoined) {
  Write("<b>Mine</b>");
  Keep();
  EndAndStart();
  ask.Answer(Modal::Cancel);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  Write("<b>Ann's</b>");
  // A save normally drops the copy of the campaign. This one was put off with "Later" and holds
  // another text, so it has to outlive the save.
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EndAndStart();
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Mine");
  // The text that came back rests on an older state than the one on disk. The watch therefore
  // asks, and a campaign "Mine" takes the text while Spring keeps Ann's.
  EXPECT_EQ(workspace->Watch.Look(), TCampaignWatch::Found::Asked);
  EXPECT_EQ(Campaign().Folder, Folder("Mine"));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
  EXPECT_THAT(ReadFile(Folder("Spring") + CampaignFile::Html), HasSubstr("Ann's"));
}

TEST_F(UnsavedWork, WhoWasReachedMeanwhileStaysSo) {
  Write("<b>Mine</b>");
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tAnn\r\nc@x.example\tCy\r\n");
  Keep();
  EndAndStart();
  ask.Answer(Modal::Cancel);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  // The list on disk still has Ann first, and she is also in the kept list with Cy. Her mark must
  // be carried into that list when it comes back, or she would be written to twice.
  Campaign().Reached.SetState(Campaign().Recipients.Get(0), SentState::Sent);
  ASSERT_TRUE(Campaign().SaveRecipients(ask));
  EndAndStart();
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_EQ(Campaign().SentCount(), 1) << People();
  EXPECT_THAT(People(), HasSubstr("c@x.example"));
}

TEST_F(UnsavedWork, FollowsARenamedCampaignAndOutlivesADeletedOne) {
  Write("<b>Mine</b>");
  workspace->Recipients.ImportText("Email\tName\r\nc@x.example\tCy\r\n");
  Keep();
  const std::string people = People();
  // The workspace goes first, so that the folder is renamed while no program has it open and
  // nobody can follow it.
  workspace.reset();
  std::filesystem::rename(Folder("Spring"), Folder("April"));
  EndAndStart();
  Campaigns().Unsaved().OfferOfDeleted(); // it isn't
  ask.Answer(Modal::Yes);
  // No campaign is named. The start has to find Spring under its new name and offer the copy
  // there.
  Campaigns().OpenAtStart({});
  ASSERT_EQ(Campaign().Folder, Folder("April"));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
  EXPECT_EQ(workspace->Watch.Look(), TCampaignWatch::Found::Nothing);
  workspace.reset();
  DelTree(Folder("April"));
  EndAndStart();
  ask.Answer(Modal::Yes);
  ask.AnswerText("Again");
  Campaigns().Unsaved().OfferOfDeleted();
  EXPECT_EQ(Campaign().Folder, Folder("Again"));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
  EXPECT_EQ(People(), people);
  // Becoming a new campaign uses up the copy, whereas one taken into an existing campaign stays
  // until that is saved.
  EXPECT_EQ(Copies(), 0U);

  Write("<b>Unwanted</b>");
  Keep();
  EndAndStart();
  ask.Answer(Modal::Yes); // "Delete"
  Campaigns().DestroyCampaign(Folder("Again"));
  EXPECT_EQ(Copies(), 0U) << "who deletes a campaign isn't asked about it later";
}

TEST_F(UnsavedWork, AllOfADeletedCampaignComesBackWithItsText) {
  Campaign().Reached.SetState(Campaign().Recipients.Get(0), SentState::Sent);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string picture = CopyFile2Campaign(Folder("Spring"), "new.png", "picture");
  Write(("Mine <img src=\"" + FileUrl(picture) + "\">").c_str());
  Keep();
  const std::string people = People();
  workspace.reset();
  DelTree(Folder("Spring"));
  ForcePath(Folder("Spring") + CampaignFolder::Recipients); // of another one
  // A different campaign now lies at the old place with one recipient. The offer must speak of the
  // 2 in the copy and not be misled by this list.
  WriteFile(Folder("Spring") + CampaignFile::Recipients, "Email\r\nother@x.example\r\n");
  EndAndStart();
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  ask.AnswerText("Again");
  Campaigns().Unsaved().OfferOfDeleted();
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("with 2 recipients")));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
  EXPECT_EQ(People(), people);
  // The mark was saved before the campaign was deleted, so the copy must have kept it along with
  // the list.
  EXPECT_EQ(Campaign().SentCount(), 1);
  EXPECT_EQ(ReadFile(Folder("Again") + "Html/Included/new.png"), "picture");
}

TEST_F(UnsavedWork, WhatWentWithADeletedCampaignIsNamed) {
  const std::string picture = CopyFile2Campaign(Folder("Spring"), "new.png", "picture");
  Write(("Mine <img src=\"" + FileUrl(picture) + "\">").c_str());
  Keep();
  workspace.reset();
  DelTree(Folder("Spring"));
  EndAndStart();
  // Takes the list and the picture out of the copy and leaves the text. The offer then has to say
  // what can't come back, and still bring back the rest.
  for (const char *name : {"Recipients.txt", "new.png"}) // there was no room for them
    for (const std::string &file : GetFiles(workspace->Folders.ApplicationData() + "Unsaved/", name, true))
      DeleteFile(file);
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  ask.AnswerText("Again");
  Campaigns().Unsaved().OfferOfDeleted();
  EXPECT_THAT(ask.Asked,
              AllOf(Contains(HasSubstr("2 recipients went with the campaign")), Contains(HasSubstr("new.png"))));
  EXPECT_THAT(Html(), HasSubstr("Mine"));
}

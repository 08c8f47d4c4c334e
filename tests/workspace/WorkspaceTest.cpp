/*
 * Takes a whole workspace through the life of campaigns on disk: creating, saving, opening,
 * copying, moving and deleting them. Questions and dialogs are scripted: a test queues its answers
 * in the order in which the next call will ask, makes the call and then reads what was asked or
 * proposed. A second TWorkspace built from the same settings stands for the next start of the
 * program, and sees of the first one only what that has written to the settings or to disk. Where
 * something must stay untouched, the files below a folder are compared before and after.
 */
#include "workspace/Workspace.h"
#include "base/Disks.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/OpenFolder.h"
#include "campaign/Record.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/Recipients.h"
#include "routing/RoutingRecords.h"
#include "sending/SentFlags.h"
#include "session/Senders.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "support/FoldersOnDisk.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "workspace/CampaignArchives.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/OnDisk.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/ScriptedDialogs.h"
#include <array>
#include <filesystem>
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

// The workspace, the scripted answers and the folders come from the base class. A test begins
// without any campaign and makes those that it needs.
class Workspace : public TWorkspaceOnDisk {
protected:
  /// A saved campaign that was sent to one of its two recipients.
  void MakeSentCampaign(const std::string &name) {
    ASSERT_TRUE(Campaigns().NewCampaign(Folder(name)));
    const std::string picture = CopyFile2Campaign(Folder(name), "a.png", "picture");
    Campaign().Content.SetSource("<img src=\"" + FileUrl(picture) + "\"><a href=\"http://x.example/\">x</a>");
    Campaign().Recipients.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
    // Both columns are appended, so the address is field 0 and the mark of who was reached is
    // field 1. Tests that read GetField(1) rely on this order.
    Campaign().Recipients.InsertColumn(-1, FieldType::Int, ContentKind::Sent, "Envoyé");
    Campaign().Recipients.AddLine("a@x.example\t1");
    Campaign().Recipients.AddLine("b@x.example\t");
    // The count and the history are traces of a sending, beside the mark in the list. Tests of
    // copies check that all three are gone.
    Campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.SendCount = 1; });
    Campaign().History.Nodes = {{0, "sent"}};
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
};

TEST_F(Workspace, NewSavedAndOpenedAgain) {
  ask.AnswerText("Été");
  ASSERT_TRUE(Campaigns().NewCampaign());
  EXPECT_EQ(workspace->CaptionTitle(), "Tovarelle 3: Été");
  EXPECT_FALSE(Campaign().IsDirty());
  Campaign().Content.SetText("Hello");
  EXPECT_TRUE(Campaign().IsDirty());
  // Stands for an editor that still holds typed text. The save has to emit this signal before it
  // writes, and the change made by it must neither be lost nor leave the campaign dirty.
  QObject::connect(&Campaign(), &TCampaign::FlushEdits, [&] {
    Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "from an editor"; });
  });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_FALSE(Campaign().IsDirty());
  // The next workspace learns from the settings what this one knows, such as the recent campaigns.
  workspace->WriteRegisters();

  TWorkspace next(settings, ask, dialogs);
  ASSERT_TRUE(next.CheckWorkFolders());
  const auto atNextStart = [&] { return settings.ReadString("\\Filenames", "LastCampaign"); };
  // Looks at the setting in the middle of the opening. It is empty at that moment and names the
  // campaign again once the opening has succeeded.
  QObject::connect(&next.Campaign, &TCampaign::Opened, [&] {
    EXPECT_EQ(atNextStart(), "") << "one that ends the program while it is opened doesn't do so at each start";
  });
  // The switch is no path, so the last campaign is opened as if nothing had been given.
  next.Campaigns.OpenAtStart({"-U"});
  EXPECT_EQ(atNextStart(), Folder("Été"));
  EXPECT_EQ(next.Campaign.Folder, Folder("Été"));
  EXPECT_EQ(next.Campaign.Content.GetText(), "Hello");
  EXPECT_EQ(next.Campaign.Content.HeaderInfos.Subject, "from an editor");
  EXPECT_THAT(next.RecentCampaigns.Folders(), ElementsAre(Folder("Été")));
  EXPECT_EQ(next.CampaignIds.GetCampaignNameFromCampaignID(next.Campaign.Preferences.CampaignId), "Été");
}

/// The server is gone, and its files were copied to where it was mounted.
TEST_F(Workspace, CampaignsOfAShareAreUsedWhereTheyLieInAnOrdinaryFolder) {
  MakeSentCampaign("Spring");
  // Only the first of these two is a reference. The second is a string of its own, as the
  // ampersand belongs to one name.
  const std::string &campaigns = workspace->Folders.Campaigns, records = campaigns + RecordsFolder;
  Campaign().Record->Add(std::vector{KeyOfPerson("a@x.example")});
  KeepRecords(campaigns, workspace->Folders.ApplicationData());
  RememberDisk(campaigns);
  // The folder of campaigns is there but its records are missing, so it may be an outdated copy.
  // The check has to ask, and Cancel makes it fail.
  std::filesystem::rename(records, disk / "records");
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(workspace->CheckWorkFolders()) << "an old copy, perhaps";
  std::filesystem::rename(disk / "records", records);
  ask.Asked.clear();
  // With the records back in place the folder is accepted without a question, although it was
  // remembered as lying on another disk.
  EXPECT_TRUE(workspace->CheckWorkFolders());
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_FALSE(IsDiskAway(campaigns));
}

TEST_F(Workspace, ANewCampaignBeginsWithWhatPeopleChose) {
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
  EXPECT_EQ(settings.ReadString("\\Filenames", "LastCampaign"), Folder("Spring")) << "also when the program dies";
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Analytics.Use = true; });
  // The sender is a lasting choice, while the subject and the use of Cc belong to this one
  // message. Only the first may reach a new campaign.
  Campaign().Content.Change([](TMessageRecords &message) {
    message.HeaderInfos = {.FromName = "The shop", .FromMail = "shop@x.example", .Subject = "Sale"};
    message.HeaderUse.Cc = true;
  });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  workspace->WriteRegisters();
  TWorkspace next(settings, ask, dialogs);
  ASSERT_TRUE(next.CheckWorkFolders());
  // The running program makes "1" and the one after a restart makes "2". The choices must come
  // from the open campaign as well as from what was stored.
  for (TWorkspace *program : {&*workspace, &next}) { // while that campaign is open, and in the next run
    ASSERT_TRUE(program->Campaigns.NewCampaign(Folder(program == &next ? "2" : "1")));
    const THeaderInfos &header = program->Campaign.Content.HeaderInfos;
    // Nothing follows the last bar, as the subject has to be empty.
    EXPECT_EQ(header.FromName + "|" + header.FromMail + "|" + header.Subject, "The shop|shop@x.example|");
    EXPECT_FALSE(program->Campaign.Content.HeaderUse.Cc);
    EXPECT_TRUE(program->Campaign.Preferences.Analytics.Use);
    EXPECT_TRUE(program->Campaigns.SaveCampaign()) << "the three values are there";
  }
}

/// An agency has typed another customer's sender last.
TEST_F(Workspace, ANewCampaignBeginsWithTheSenderOfTheOpenOne) {
  // South is made last, so whatever is remembered as typed last belongs to the wrong customer.
  for (const char *name : {"north", "south"}) {
    ASSERT_TRUE(Campaigns().NewCampaign(Folder(name)));
    const std::string domain = std::string(name) + ".example";
    Campaign().Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos = {.FromName = name, .FromMail = "info@" + domain, .Subject = "Sale"};
      message.HeaderInfos.ReplyToMail = "answers@" + domain;
    });
    Campaign().ChangePreferences([&](TCampaignPreferences &own) {
      own.Smtp.Server = "mail." + domain;
      own.Blacklists = {std::string(name) + ".dbe"};
    });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
  // Opening north again makes it the open campaign without typing anything. Sender, reply address,
  // server and blocklists of the next one must come from here.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("north")));
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Next")));
  const THeaderInfos &header = Campaign().Content.HeaderInfos;
  EXPECT_EQ(header.FromName + "|" + header.FromMail + "|" + header.ReplyToMail + "|" + header.Subject,
            "north|info@north.example|answers@north.example|");
  EXPECT_EQ(Campaign().Preferences.Smtp.Server, "mail.north.example");
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Not(testing::Contains("south.dbe")));
}

TEST_F(Workspace, CopiesAreNamedAfterTheirSource) {
  MakeSentCampaign("Spring");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other")));
  ask.AnswerText("Spring"); // taken
  ask.Answer(Modal::Yes);   // another name
  ask.AnswerText("Spring 2");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
  // The first proposal is made from the source. After the taken name was refused, the second one
  // is what the person had typed, so that it can be corrected.
  EXPECT_THAT(ask.Proposed, ElementsAre("Spring (1)", "Spring")) << "what was typed stays";
  // The journal tells of sendings of the original, and the copy begins without one.
  EXPECT_EQ(ReadFile(Folder("Spring 2") + CampaignFile::Journal), "");
}

TEST_F(Workspace, ACampaignCopiedInTheFileManagerIsOneOfItsOwn) {
  MakeSentCampaign("Spring");
  const std::string id = Campaign().Preferences.CampaignId;
  CopyTree(Folder("Spring"), Folder("Again")); // while the program runs, or before its next start
  // The first round opens a copy in the program that is running. The second makes another copy
  // before a new program starts, which must recognize it too.
  for (const bool isNextStart : {false, true}) {
    if (isNextStart) CopyTree(Folder("Spring"), Folder("A third"));
    // Is created in both rounds but used in the second only. It has to come after the copying, so
    // that the third folder is there when it starts.
    TWorkspace next(settings, ask, dialogs);
    TWorkspace &program = isNextStart ? next : *workspace;
    ASSERT_TRUE(!isNextStart || next.CheckWorkFolders());
    ASSERT_TRUE(program.Campaigns.LoadCampaign(Folder(isNextStart ? "A third" : "Again")));
    EXPECT_NE(program.Campaign.Preferences.CampaignId, id);
    EXPECT_THAT(ask.Asked.back(), HasSubstr("Spring"));
    // The new id counts as a change. Without this the next load would first ask whether to save
    // the copy.
    program.Campaign.SetDirty(false);
    ASSERT_TRUE(program.Campaigns.LoadCampaign(Folder("Spring")));
    EXPECT_EQ(program.Campaign.Preferences.CampaignId, id) << "the original stays what it is";
  }
}

/// Two colleagues begin one each, and the ids are made from the clock.
TEST_F(Workspace, ACampaignOfTheSameMinuteIsNoCopy) {
  MakeSentCampaign("Spring");
  const std::string id = Campaign().Preferences.CampaignId;
  MakeSentCampaign("Summer");
  EXPECT_NE(Campaign().Preferences.CampaignId, id);
  // Two ids made from the clock may be equal by chance. The test forces this instead of waiting
  // for it.
  Campaign().ChangePreferences([&](TCampaignPreferences &own) { own.CampaignId = id; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Enters Summer among the campaigns known to this person. That is what tells it from a copy made
  // in the file manager, which has the same id too.
  KnowCampaign(Folder("Summer"), workspace->Folders.ApplicationData());
  const size_t told = ask.Asked.size();
  for (const char *name : {"Spring", "Summer"}) ASSERT_TRUE(Campaigns().LoadCampaign(Folder(name)));
  // Neither load may announce a copy, so the number of questions stays the same.
  EXPECT_EQ(ask.Asked.size(), told);
  EXPECT_EQ(Campaign().Preferences.CampaignId, id) << "it would lose its results with it";
}

/// Both have one record, so that nobody gets a message twice.
TEST_F(Workspace, IncludingEverybodyInACopyFreesNobodyInItsOriginal) {
  MakeSentCampaign("Spring");
  // Puts the reached person into the record too, in addition to the mark in the list. The folder
  // is copied after this, so both campaigns know her.
  TRecord(Campaign().RecordPlaces()).Add(std::array{KeyOfAddress("a@x.example", Campaign().Recipients)});
  CopyTree(Folder("Spring"), Folder("Again"));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Again")));
  // From here on the copy has a record apart from that of the original. The clearing below may
  // therefore free people in one without touching the other.
  TakeOwnRecord(Campaign());
  KnowCampaign(Folder("Again"), workspace->Folders.ApplicationData());
  EmailsDbClear(Campaign());
  // Drops the clearing unsaved. Loading the campaign again must show the people as reached, so the
  // clearing may touch the record on disk at a save and no sooner.
  Campaign().SetDirty(false);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Again")));
  EXPECT_GT(Campaign().Reached.Count(), 0) << "it wasn't saved";
  EmailsDbClear(Campaign());
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(Campaign().Reached.Count(), 0);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_GT(Campaign().Reached.Count(), 0);
  // Loads the copy once more, to see that the clearing was really written and that opening the
  // original in between didn't bring the people back.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Again")));
  EXPECT_EQ(Campaign().Reached.Count(), 0);
}

/// The same when another list comes, and its people shall get the message whoever has it.
TEST_F(Workspace, WritingToEverybodyAgainInACopyFreesNobodyInItsOriginal) {
  MakeSentCampaign("Spring");
  TRecord(Campaign().RecordPlaces()).Add(std::array{KeyOfAddress("a@x.example", Campaign().Recipients)});
  CopyTree(Folder("Spring"), Folder("Again"));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Again")));
  // Empties what is known as reached without the function used in the test before, and without
  // giving the copy its own record first. Spring must still keep its people.
  Campaign().Reached.Clear();
  Campaign().SetDirty(true);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_GT(Campaign().Reached.Count(), 0);
}

/// The record is hidden, and stays behind when somebody copies his campaigns to another computer.
TEST_F(Workspace, WhoHasAMessageIsKnownWithoutTheRecord) {
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
  Campaign().Content.SetText("Hello");
  workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "letter"; });
  Campaign().Reached.SetState(Campaign().Recipients.Get(0), SentState::Sent);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Both places of the record are emptied, the one beside the campaigns and the one in the
  // application data. What is left are the campaign's own files.
  DelTree(workspace->Folders.Campaigns + RecordsFolder);
  DelTree(workspace->Folders.ApplicationData() + "Sent/");
  // Another campaign is opened so that Spring is really read from disk below, and not just found
  // open.
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other")));
  ask.Answer(Modal::Yes); // made by us
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  // Loading must have entered the reached people in the record again, so nobody is marked in the
  // campaign and missing there.
  EXPECT_THAT(Campaign().Reached.UnknownTo(*Campaign().Record), IsEmpty());
  ask.AnswerText("Copy");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Copy")));
  // The list of the copy has no marks, so only the record can tell that the first person already
  // has this message.
  EXPECT_THAT(WhoWouldGetItAgain(*workspace), ElementsAre(KeyOfAddress("a@x.example", Campaign().Recipients)));
}

/// A synchronizing tool brings one after the other: a save would empty those that are still to come.
TEST_F(Workspace, ACampaignWaitsForAllItsFiles) {
  MakeSentCampaign("Spring");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other")));
  // Each round holds back the files of one kind. The list and its columns go together in the last
  // round, and the message has to name the first of them.
  for (const std::vector<const char *> &late : std::vector<std::vector<const char *>>{
           {CampaignFile::Id}, {CampaignFile::Text}, {CampaignFile::Recipients, CampaignFile::RecipientColumns}}) {
    for (const char *file : late) std::filesystem::rename(Folder("Spring") + file, disk / FileNameOf(file));
    // Declines to try again. Without all its files the campaign must stay closed, and none of the
    // missing ones may be created.
    ask.Answer(Modal::No);
    EXPECT_FALSE(Campaigns().LoadCampaign(Folder("Spring")));
    EXPECT_THAT(ask.Asked.back(), HasSubstr(late.front()));
    EXPECT_FALSE(FileExists(Folder("Spring") + late.front())) << "nothing is made up";
    // Puts the files back, so that the next round lacks only its own and the load after the loop
    // finds all of them.
    for (const char *file : late) std::filesystem::rename(disk / FileNameOf(file), Folder("Spring") + file);
  }
  EXPECT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
}

/// An agency writes the next customer's letter in a copy of the last one's folder.
TEST_F(Workspace, ACopyForAnotherCustomerReachesNobodyInItsOriginal) {
  MakeSentCampaign("Spring");
  // Goes through the steps of a sending that matter here. The customers are separated before
  // SentFor is set, while the preferences still hold the company that was written for last.
  const auto sendFor = [&](const char *sender) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    SeparateCustomers(Campaign(), workspace->Folders);
    Campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.SentFor = CompanyOf(sender); });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  };
  sendFor("shop@flowers.example");
  TRecord(Campaign().RecordPlaces()).Add(std::array{KeyOfAddress("a@x.example", Campaign().Recipients)});
  CopyTree(Folder("Spring"), Folder("Autumn"));
  // The first sender is of the same company as the original's, so both folders keep one record.
  // The second is of another company, and its copy gets a record with a new id.
  for (const auto &[sender, isSame] : {std::pair("news@flowers.example", true), {"hello@cafe.example", false}}) {
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Autumn")));
    sendFor(sender);
    EXPECT_EQ(RecordIdOf(Folder("Autumn")) == RecordIdOf(Folder("Spring")), isSame) << sender;
    EXPECT_GT(Campaign().Reached.Count(), 0) << "they stay known there";
  }
  const size_t asked = ask.Asked.size();
  // The record now differs from that of the original, and a further load must not take this for
  // something to ask about.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Autumn")));
  EXPECT_EQ(ask.Asked.size(), asked) << "it is known as this person's";
}

TEST_F(Workspace, ACopyForOtherPeopleHoldsNobody) {
  MakeSentCampaign("Spring");
  ask.AnswerText("For others");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring"), nullptr, TCampaigns::CopiedPeople::Nobody));
  // Reads the copy from disk again, since an empty list in memory would prove nothing about the
  // files. The columns and the message have to be there, just not the people.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("For others"))) << "as after a power cut";
  EXPECT_EQ(Campaign().Recipients.GetCount(), 0);
  EXPECT_GE(Campaign().Recipients.Fields().FindByCaption("Email"), 0);
  EXPECT_TRUE(Campaign().Content.HasHtml());
}

TEST_F(Workspace, CancelStopsACopyToo) {
  MakeSentCampaign("Spring");
  // The change makes the program ask before it copies. Cancel there has to end the whole command,
  // before any name is asked for.
  Campaign().Content.SetText("changed");
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(Campaigns().SaveCampaignAs());
}

TEST_F(Workspace, GivingUpASaveKeepsTheChanges) {
  MakeSentCampaign("Spring");
  // No text names this picture, so a save that succeeds would clear it away. It must still be
  // there after the one that fails.
  const std::string unused = CopyFile2Campaign(Folder("Spring"), "unused.png", "x");
  std::filesystem::remove(Folder("Spring") + "Header.ini");
  // A folder under the name of the file makes writing it fail on any system, without changing
  // rights.
  ForcePath(Folder("Spring") + "Header.ini");
  const TFiles before = FilesBelow(Folder("Spring"));
  Campaign().Content.SetText("changed");
  ask.Answer(Modal::No);
  EXPECT_FALSE(Campaigns().SaveCampaign());
  EXPECT_EQ(ask.Asked.back(), Loc("qsSaveError"));
  EXPECT_TRUE(Campaign().IsDirty());
  TFiles after = FilesBelow(Folder("Spring"));
  // The save may leave its note of who is changing the campaign. This is no part of the content
  // and is left out of the comparison.
  std::erase_if(after, [](const auto &file) { return file.first.starts_with(".pen"); });
  EXPECT_EQ(after, before) << "nothing was cleaned either";

  // The first answer wants the changes saved, the second gives up when that fails again. Opening
  // another campaign must then stop, or the typed text would be gone.
  ask.Answer(Modal::Yes); // save before the other is opened
  ask.Answer(Modal::No);
  EXPECT_FALSE(Campaigns().NewCampaign(Folder("Other")));
  EXPECT_EQ(Campaign().Content.GetText(), "changed");
}

/// At the first start it is that of the desktop.
TEST_F(Workspace, ASampleAndAFirstCampaignFollowTheLanguageOfTheProgram) {
  workspace->CopyExampleCampaign();
  const std::string sample = Folder(Loc("qsDemoCampaign"));
  ASSERT_TRUE(Campaigns().LoadCampaign(sample));
  const int english = workspace->Program.Language.Mode;
  const auto speak = [&](const char *language, int ofPages) {
    SetLanguage(language);
    LoadLanguage();
    // FollowLanguage needs the former mode to tell the campaigns that went along with the program
    // from those with a language of their own. The exchange sets the new mode and hands back the
    // old one.
    const int former = std::exchange(workspace->Program.Language.Mode, ofPages);
    Campaigns().FollowLanguage(former);
  };
  speak("fr", 0);
  EXPECT_EQ(Campaign().Name(), "Campagne d'exemple");
  // The untouched sample is replaced by the one of the new language, and its former folder doesn't
  // stay behind.
  EXPECT_FALSE(DirectoryExists(sample));
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("First")));
  EXPECT_EQ(Campaign().Preferences.Language.Mode, 0);
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@x.example"; });
  TSenders(*workspace).Note(Campaign());
  // A file of the person's own makes the sample folder more than a sample. The next change of
  // language must not delete it.
  WriteFile(Folder("Campagne d'exemple") + "notes.txt", "mine");
  speak("us", english);
  // The campaign was made while the mode was 0 and nobody chose another since, so it follows. The
  // same goes for the pages that are remembered for its sender.
  EXPECT_EQ(Campaign().Preferences.Language.Mode, english);
  EXPECT_EQ(TSenders(*workspace).Find("news@x.example")->PagesLanguage.Mode, english) << "the next one that he sends";
  EXPECT_TRUE(FileExists(Folder("Campagne d'exemple") + "notes.txt"));
}

TEST_F(Workspace, ACopyWasNeverSent) {
  MakeSentCampaign("Spring");
  const std::string id = Campaign().Preferences.CampaignId;
  // From here on the folder gets what a sending leaves: who received it, who was announced, a
  // session and tracking results. None of it may appear in a copy.
  WriteFile(Folder("Spring") + CampaignFile::Received, "b@x.example\r\n");
  WriteFile(Folder("Spring") + CampaignFile::Announced, "a former start\r\na@x.example\r\nb@x.example\r\n");
  ForcePath(Folder("Spring") + "Sessions/");
  WriteFile(Folder("Spring") + "Sessions/1-5.new", "a@x.example\r\n");
  ForcePath(Folder("Spring") + CampaignFolder::Tracking);
  WriteFile(Folder("Spring") + CampaignFile::TrackingResults, "hits");
  // The program doesn't know this file. It is copied all the same, as it may be the person's own.
  WriteFile(Folder("Spring") + "Other room.dat", "kept");
  const TFiles before = FilesBelow(Folder("Spring"));

  // With noMore the question isn't asked again, so the second copy below needs only a name.
  ask.Answer(TAnswer{.button = Modal::Yes, .noMore = true});
  ask.AnswerText("Copy");
  ASSERT_TRUE(Campaigns().SaveCampaignAs());
  // Serves both ways to a copy, saving under another name and beginning from another campaign. The
  // original is compared each time as well.
  const auto expectUnsent = [&](const std::string &name) {
    EXPECT_EQ(Campaign().Folder, Folder(name));
    EXPECT_FALSE(Campaign().IsDirty());
    // The address of the picture must point into the copy. Otherwise deleting the original would
    // take the picture out of the copy's message.
    EXPECT_THAT(Campaign().Content.ObjList(), ElementsAre(FileUrl(Folder(name) + "Html/Included/a.png")));
    EXPECT_EQ(Campaign().Recipients.GetCount(), 2);
    EXPECT_EQ(Campaign().Recipients.Get(0).GetField(1), "");
    EXPECT_EQ(Campaign().Preferences.SendCount, 0);
    EXPECT_THAT(Campaign().History.Nodes, IsEmpty());
    EXPECT_NE(Campaign().Preferences.CampaignId, id);
    const TFiles files = FilesBelow(Folder(name));
    for (const std::string file : {CampaignFile::Received, CampaignFile::Announced, "Sessions/1-5.new"})
      EXPECT_FALSE(files.contains(file)) << file;
    EXPECT_FALSE(files.contains(CampaignFile::TrackingResults));
    EXPECT_EQ(FilesBelow(Folder("Spring")), before);
  };
  expectUnsent("Copy");
  EXPECT_EQ(ReadFile(Folder("Copy") + "Other room.dat"), "kept");

  ask.AnswerText("Second");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
  expectUnsent("Second");
}

TEST_F(Workspace, AFolderThatWasCopiedInTheFileManagerGetsIdsOfItsOwn) {
  MakeSentCampaign("Spring");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "K7"; });
  // Marks both recipients as reached, which is where the 2 below comes from.
  Campaign().Reached.RazSent(Campaign().Recipients, true);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string id = Campaign().Preferences.CampaignId;
  std::filesystem::copy(Folder("Spring"), Folder("Again"), std::filesystem::copy_options::recursive);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Again")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Spring"));
  // The copy gives up both ids, so that its results don't mix with those of the original. Unlike a
  // copy made by the program, it keeps who was reached.
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "");
  EXPECT_NE(Campaign().Preferences.CampaignId, id);
  EXPECT_EQ(Campaign().SentCount(), 2) << "nobody is written to twice";
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const size_t told = ask.Asked.size();
  // The save above has written the new ids. From then on the two are separate campaigns, and
  // opening them in turn tells nothing more.
  for (const char *name : {"Spring", "Again"}) ASSERT_TRUE(Campaigns().LoadCampaign(Folder(name)));
  EXPECT_EQ(ask.Asked.size(), told);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "K7");
}

/// An agency has given a customer a list of his own since.
TEST_F(Workspace, ACopyMindsTheBlocklistsOfLaterCampaigns) {
  const std::string list = "No to beta.dbe";
  WriteFile(workspace->Folders.Blacklists + list, "");
  // Each campaign is noted for the same sender, which is how a later choice of lists can find its
  // way to copies of the earlier ones.
  const auto make = [&](const std::string &name) {
    MakeSentCampaign(name);
    Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@beta.example"; });
    ASSERT_TRUE(Campaigns().SaveCampaign());
    TSenders(*workspace).Note(Campaign());
  };
  // An assertion inside the lambda only leaves the lambda. This macro ends the test too, so that
  // it doesn't go on with half a campaign.
  ASSERT_NO_FATAL_FAILURE(make("Spring"));
  CopyTree(Folder("Spring"), Folder("By file manager"));
  ASSERT_NO_FATAL_FAILURE(make("Summer"));
  // Only Summer gets the list. Spring and the folder copied from it were made before and don't
  // name it.
  Campaign().ChangePreferences([&](TCampaignPreferences &own) { own.Blacklists.push_back(list); });
  ASSERT_TRUE(Campaigns().SaveCampaign());

  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  // Opening an existing campaign adds nothing to what was chosen for it. Only the three copies
  // that follow take up the list.
  EXPECT_THAT(Campaign().Preferences.Blacklists, Not(Contains(list)));
  ask.Answer(Modal::Yes);
  ask.AnswerText("Saved as");
  ASSERT_TRUE(Campaigns().SaveCampaignAs());
  EXPECT_THAT(Campaign().Preferences.Blacklists, Contains(list));
  ask.AnswerText("From another");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
  EXPECT_THAT(Campaign().Preferences.Blacklists, Contains(list));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("By file manager")));
  EXPECT_THAT(Campaign().Preferences.Blacklists, Contains(list));
}

TEST_F(Workspace, AFailedCopyChangesNothing) {
  MakeSentCampaign("Spring");
  std::filesystem::remove(Folder("Spring") + "Header.ini");
  ForcePath(Folder("Spring") + "Header.ini/x"); // can't be written in the copy
  const TFiles before = FilesBelow(Folder("Spring"));
  ask.Answer(Modal::Yes);
  ask.AnswerText("Copy");
  // Answers the failure by not trying again. The half-made folder must then be removed.
  ask.Answer(Modal::No);
  EXPECT_FALSE(Campaigns().SaveCampaignAs());
  EXPECT_THAT(ask.Asked.back(), HasSubstr("The copy could not be created"));
  EXPECT_FALSE(DirectoryExists(Folder("Copy")));
  EXPECT_EQ(Campaign().Folder, Folder("Spring"));
  // Marks and count are cleared for the copy. When that fails, the open campaign still has to know
  // them, or people would get the message twice.
  EXPECT_EQ(Campaign().Recipients.Get(0).GetField(1), "1") << "who was reached stays known";
  EXPECT_EQ(Campaign().Preferences.SendCount, 1);
  EXPECT_EQ(FilesBelow(Folder("Spring")), before);
}

TEST_F(Workspace, TheExampleIsNeverWrittenTo) {
  MakeSentCampaign("Sample");
  // Changes the id in memory only, which is enough to make the open campaign the example. The
  // files stay as they were saved.
  Campaign().ChangePreferences(
      [](TCampaignPreferences &settings) { settings.CampaignId = TCampaignPreferences::SampleId; });
  const TFiles before = FilesBelow(Folder("Sample"));
  // A plain save has to ask for a name here, because it turns into a copy with an id of its own.
  ask.AnswerText("Mine");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(Campaign().Folder, Folder("Mine"));
  EXPECT_NE(Campaign().Preferences.CampaignId, TCampaignPreferences::SampleId);
  EXPECT_EQ(FilesBelow(Folder("Sample")), before);
}

TEST_F(Workspace, ACampaignOfAnEarlierVersionIsConvertedByACopy) {
  MakeSentCampaign("Old");
  TIni ini = TIni::FromFile(Folder("Old") + CampaignFile::Preferences);
  // Marks the saved campaign as one of format 2. It can be opened and read, but a save into the
  // same folder is refused.
  ini.WriteInteger("Others", "Version", 2);
  ini.SaveTo(Folder("Old") + CampaignFile::Preferences);
  const TFiles before = FilesBelow(Folder("Old"));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Old")));
  EXPECT_EQ(ask.Asked.back(), Loc("qsOpenningOldCmpVer"));
  EXPECT_FALSE(Campaigns().SaveCampaign());
  EXPECT_EQ(ask.Asked.back(), Loc("qsSaveOldCmpVer"));
  EXPECT_EQ(FilesBelow(Folder("Old")), before);
  ask.Answer(Modal::Yes);
  ask.AnswerText("New");
  EXPECT_TRUE(Campaigns().SaveCampaignAs());
  // Only the copy is raised to version 3. The old folder stays readable for the program that made
  // it.
  EXPECT_EQ(Campaign().Preferences.Version, 3);
}

TEST_F(Workspace, TextsThatTheCharsetLacksAreNotLost) {
  MakeSentCampaign("Spring");
  Campaign().Content.SetProjectCharset("iso-8859-1");
  const int email = Campaign().Recipients.GetFieldByContent(ContentKind::Email);
  // The first letter doesn't exist in iso-8859-1, so writing the list in that charset would lose
  // it.
  Campaign().Recipients.Get(0).SetField(email, "łukasz@x.example");
  ask.Answer(Modal::No);
  EXPECT_FALSE(Campaigns().SaveCampaign());
  EXPECT_THAT(ask.Asked, testing::Contains(HasSubstr("łukasz")));
  // Agrees to another charset. The list and the message both change to UTF-8, since they share the
  // charset of the campaign.
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(Campaign().Recipients.GetCodePage(), Utf8CodePage);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  EXPECT_EQ(Campaign().Recipients.Get(0).GetField(email), "łukasz@x.example");
  EXPECT_EQ(Campaign().Content.GetProjectCharset(), "UTF-8");
}

TEST_F(Workspace, WhenTheCampaignToOpenIsntThere) {
  ask.AnswerText("First");
  Campaigns().OpenAtStart({});
  EXPECT_EQ(Campaign().Name(), "First") << "without any campaign there is only one thing to do";

  ForcePath(Folder("Empty"));
  // The choice after the message leads to the dialog, which returns the campaign given here. The
  // load still reports false, as the folder asked for wasn't opened.
  dialogs.Campaign = Folder("First");
  ask.AnswerChoice(0);
  EXPECT_FALSE(Campaigns().LoadCampaign(Folder("Empty")));
  EXPECT_EQ(ask.Asked.back(), Loc("qsAskedCMP_Msg"));
  EXPECT_EQ(Campaign().Name(), "First");

  ForcePath(Folder("Damaged/Html"));
  CreateEmptyFile(Folder("Damaged") + CampaignFile::Html);
  // A folder in the place of the preferences can't be read as a file, so this one fails while it
  // is opened and not before.
  ForcePath(Folder("Damaged") + CampaignFile::Preferences);
  EXPECT_FALSE(Campaigns().LoadCampaign(Folder("Damaged")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("could not be opened"));
  EXPECT_EQ(Campaign().Name(), "First");

  // Shifting 30 by 20 bits gives 31,457,280 bytes, more than the program takes for a text. It must
  // say so instead of reading them.
  WriteFile(Folder("First") + CampaignFile::Text, std::string(30 << 20, ' '));
  EXPECT_FALSE(Campaigns().LoadCampaign(Folder("First")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr(Loc("qsSystemErrorTooLarge")));

  const std::string sample = Folder("Beispielkampagne"); // copied when the program spoke another language
  ForcePath(sample + "Html");
  CreateEmptyFile(sample + CampaignFile::Html);
  WriteFile(sample + CampaignFile::Preferences, "[Others]\r\nVersion=3\r\nCampaignID=07D8021D0B28\r\n");
  // The sample is known but wasn't opened, and its name is of another language. It must be
  // recognized by its content.
  KnowCampaign(sample, workspace->Folders.ApplicationData());
  workspace->Program.LastCampaign.clear();
  ask.Asked.clear();
  dialogs.Campaign = sample;
  Campaigns().OpenAtStart({});
  EXPECT_TRUE(ask.Asked.empty()) << "somebody who has campaigns chooses one of them";
  // Goes through a copy of the list, as each deletion changes the list itself.
  for (const std::string &recent : std::vector(workspace->RecentCampaigns.Folders()))
    workspace->RecentCampaigns.MruCampaignsDelete(recent);
  workspace->Program.LastCampaign.clear();
  ask.AnswerChoice(0);
  Campaigns().OpenAtStart({});
  EXPECT_EQ(ask.Asked.back(), Loc("qsLastCMPDemo_Msg"));
  // With no recent campaign left, the start offers the sample, and the first choice opens it.
  EXPECT_EQ(Campaign().Name(), "Beispielkampagne");
}

TEST_F(Workspace, AListHandedOverBecomesACampaign) {
  WriteFile(disk / "Clients.csv", "Email;Ville\r\na@x.example;Orléans\r\n");
  ask.AnswerText("Clients");
  // The list becomes the recipients of a new campaign with the answered name. It is saved at once,
  // so nothing is dirty afterwards.
  Campaigns().HandOver({"-QM", disk / "Clients.csv"});
  EXPECT_EQ(Campaign().Folder, Folder("Clients"));
  EXPECT_EQ(Campaign().Recipients.Get(0).GetField(1), "Orléans");
  EXPECT_FALSE(Campaign().IsDirty());
  // The file came with semicolons, and the campaign keeps its list with tabs.
  EXPECT_THAT(ReadFile(Folder("Clients") + CampaignFile::Recipients), HasSubstr("a@x.example\tOrléans"));

  // Of these three calls none may change the open campaign: the first gets no name, the second
  // names what is already open and the third a file that doesn't exist.
  ask.AnswerText(TTextAnswer{});
  Campaigns().HandOver({"-QN", disk / "Clients.csv"});
  Campaigns().HandOver({Folder("Clients")});
  Campaigns().HandOver({"-QM", disk / "gone.csv"});
  EXPECT_THAT(ask.Asked.back(), HasSubstr("gone.csv")) << "told before a name is asked for";
  EXPECT_EQ(Campaign().Folder, Folder("Clients"));
}

TEST_F(Workspace, CampaignsHandedOverOpen) {
  MakeSentCampaign("Spring");
  MakeSentCampaign("Summer");
  Campaign().Content.SetText("typed");
  // The path has no slash at its end and still has to be recognized as the open campaign. Loading
  // it again would throw away the typed text.
  Campaigns().HandOver({disk / "CampaignPath/Summer"});
  EXPECT_EQ(Campaign().Content.GetText(), "typed") << "it is open";
  // A second way to the same folder. A campaign reached through it must be opened under its usual
  // path, or it would be listed twice.
  std::filesystem::create_directory_symlink(disk / "CampaignPath", disk / "link");
  ask.Answer({.closed = true});
  Campaigns().HandOver({disk / "link/Spring"});
  EXPECT_EQ(Campaign().Content.GetText(), "typed") << "whoever closes the question about it goes on";
  ask.Answer(Modal::Yes);
  Campaigns().HandOver({disk / "link/Spring"});
  EXPECT_EQ(Campaign().Folder, Folder("Spring")) << "no second one beside the campaigns";
  // A file inside a campaign stands for the campaign.
  Campaigns().HandOver({Folder("Summer") + CampaignFile::Html});
  EXPECT_EQ(Campaign().Folder, Folder("Summer"));
  Campaigns().HandOver({disk / "settings"});
  EXPECT_EQ(Campaign().Folder, Folder("Summer")) << "no file of any campaign";
  // Both are opened in turn, so the last one stays open and heads the list of recent ones.
  Campaigns().HandOver({disk / "CampaignPath/Summer/", disk / "CampaignPath/Spring/"});
  EXPECT_EQ(Campaign().Folder, Folder("Spring"));
  EXPECT_THAT(workspace->RecentCampaigns.Folders(), ElementsAre(Folder("Spring"), Folder("Summer")));
  EXPECT_THAT(Campaigns().AboutToOpen({Folder("Summer") + CampaignFile::Html}), testing::Contains(Folder("Summer")))
      << "a start archives old ones first";
}

TEST_F(Workspace, ChangesFollowACopyOfTheFolderOfCampaigns) {
  MakeSentCampaign("Spring");
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
  std::filesystem::copy(disk / "CampaignPath", disk / "New", std::filesystem::copy_options::recursive);
  Campaign().Content.SetText("typed");
  // The campaigns now lie in two places, and the open one still points to the former. Following
  // has to take the unsaved text along and not read the text of the new folder.
  workspace->Folders.Campaigns = disk / "New/";
  Campaigns().FollowFolder();
  EXPECT_EQ(Campaign().Folder, disk / "New/Spring/");
  EXPECT_EQ(Campaign().Content.GetText(), "typed");
  EXPECT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(ReadFile(disk / "New/Spring/" + CampaignFile::Text), "typed");
  // The save went to the new folder alone, and the former one keeps its text.
  EXPECT_NE(ReadFile(Folder("Spring") + CampaignFile::Text), "typed");
}

/// It was moved to a folder that colleagues share, and one of them has sent it there.
TEST_F(Workspace, ACampaignThatMovesWithChangesReadsTheRecordOfItsNewPlace) {
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
  workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  Campaign().Content.SetText("typed");
  ForcePath(disk / "Shared");
  std::filesystem::rename(Folder("Spring"), disk / "Shared/Spring");
  workspace->Folders.Campaigns = disk / "Shared/";
  Campaigns().FollowFolder();
  EXPECT_EQ(Campaign().Content.GetText(), "typed");
  // The colleague's sending is entered after the campaign has followed to its new place. Whoever
  // looked at a record read earlier, or at that of the former folder, would miss it.
  TRecord(RecordPlacesOf(Campaign().Folder, Campaign().Id)).Add(std::vector{KeyOfPerson("b@x.example")});
  workspace->Recipients.FreePeople({});
  // Only the second person counts, who was never reached from this computer.
  EXPECT_EQ(Campaign().SentCount(), 1);
}

/// What is made there lies hidden as soon as the share is back.
TEST_F(Workspace, NothingIsMadeWhereTheFolderOfCampaignsIsAway) {
  MakeSentCampaign("Spring");
  TWorkspace next(settings, ask, dialogs);
  const std::string campaigns = disk / "CampaignPath";
  std::filesystem::rename(campaigns, disk / "away");
  // Looks at the last message and then clears the list, so each call speaks for the one action
  // before it. It also fails when the missing folder was made anew.
  const auto isTold = [&] {
    const bool isAway = !ask.Asked.empty() && ask.Asked.back().find("can't be reached") != std::string::npos;
    ask.Asked.clear();
    return isAway && !DirectoryExists(campaigns);
  };
  EXPECT_FALSE(next.Campaigns.NewCampaign());
  EXPECT_TRUE(isTold());
  // The source can be read where it is, so the refusal must come from the place where the copy
  // would go.
  EXPECT_FALSE(next.Campaigns.CreateNewCampaignFromAnotherOne(disk / "away/Spring/"));
  EXPECT_TRUE(isTold());
  WriteFile(disk / "Spring.tvz", "");
  EXPECT_EQ(TCampaignArchives(next).Restore(disk / "Spring.tvz"), "");
  EXPECT_TRUE(isTold());
}

TEST_F(Workspace, ACopyLeavesWhatAColleagueHasJustMadeUnderItsName) {
  MakeSentCampaign("Spring");
  // Uses the moment when the copying begins: the name was free when it was asked for and is taken
  // now. The check for the folder keeps this from running again at later changes of the flag.
  QObject::connect(&workspace->Flags, &TAppFlags::Changed, [&](AppFlag flag) {
    if (flag != AppFlag::Saving || DirectoryExists(Folder("Summer"))) return;
    ForcePath(Folder("Summer") + CampaignFolder::Recipients);
    WriteFile(Folder("Summer") + CampaignFile::Recipients, "hers");
  });
  ask.AnswerText("Summer");
  // The copy has to give way. Neither overwriting her files nor removing the folder while cleaning
  // up would be right.
  EXPECT_FALSE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
  EXPECT_EQ(ReadFile(Folder("Summer") + CampaignFile::Recipients), "hers");
  EXPECT_EQ(Campaign().Folder, Folder("Spring"));
}

TEST_F(Workspace, DeletingTheOpenCampaignOpensAnother) {
  MakeSentCampaign("Kept");
  MakeSentCampaign("Gone");
  WriteFile(disk / "outside.txt", "x");
  // The link leads to the folder that holds everything here. A deletion that went through it would
  // take outside.txt along, and the other campaigns too.
  std::filesystem::create_directory_symlink(disk.Path(), Folder("Gone") + "link");
  Campaign().SetDirty(true);
  TRoutingRecords sessions;
  // A session that starts in 60 minutes. Its messages would still go out after the campaign was
  // deleted, so this is asked about first.
  sessions.AddDelayedRoutingID("1-1766654445", IncMinute(TDateTime::Now(), 60), TDateTime::Now());
  sessions.SaveDelayedRoutingIds(Folder("Gone"));
  ask.Answer(Modal::No);
  // The result is true while the campaign stays and false once it is deleted, here as in the tests
  // below.
  EXPECT_TRUE(Campaigns().DestroyCampaign(Folder("Gone")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("waiting at the sending platform"));
  EXPECT_TRUE(DirectoryExists(Folder("Gone")));
  // The second line is the name that the question shows. The third names a computer other than
  // this one, so the note isn't taken for the program's own.
  WriteFile(Folder("Kept") + ".pen", "12ab\nBob Miller (office-2)\nanother-computer\n");
  ask.Answer(Modal::No);
  EXPECT_TRUE(Campaigns().DestroyCampaign(Folder("Kept")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Bob Miller (office-2) began to change"));
  DeleteFile(Folder("Kept") + ".pen");

  // One answer is enough now, although the campaign has unsaved changes: nobody is asked to save
  // what he deletes.
  ask.Answer(Modal::Yes);
  dialogs.Next = "Kept";
  EXPECT_FALSE(Campaigns().DestroyCampaign(Folder("Gone")));
  EXPECT_THAT(dialogs.Offered, ElementsAre("Kept"));
  EXPECT_EQ(Campaign().Folder, Folder("Kept"));
  dialogs.Next.reset();
  EXPECT_FALSE(Campaigns().NewCampaignCommand());
  EXPECT_EQ(dialogs.Proposed, "Kept") << "the open one is copied unless the person chooses another";
  EXPECT_FALSE(DirectoryExists(Folder("Gone")));
  EXPECT_TRUE(FileExists(disk / "outside.txt")) << "links are not followed";

  ask.Answer(Modal::Yes);
  // The last campaign is gone and no name is given, so the program has to make one up.
  ask.AnswerText(TTextAnswer{});
  EXPECT_FALSE(Campaigns().DestroyCampaign(Folder("Kept")));
  EXPECT_EQ(Campaign().Name(), "Campaign 0001") << "there is always one";
}

TEST_F(Workspace, ACampaignThatAColleagueHasOpenIsRefusedBeforeAnyQuestionOfDeletion) {
  for (const char *name : {"Hers", "Ours"}) MakeSentCampaign(name); // the last one is open
  for (const char *name : {"Hers", "Ours"}) {
    // Holds the folder open until the end of the round, as another program would.
    const TOpenFolder colleague(Folder(name));
    ask.Asked.clear();
    EXPECT_TRUE(Campaigns().DestroyCampaign(Folder(name)));
    // The refusal must be the only thing said. A question about deleting in front of it would be
    // answered for nothing.
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("is open elsewhere")));
  }
  // The last refusal concerned the campaign that is open here. Trying to delete it must not have
  // given up the program's own hold on the folder.
  EXPECT_TRUE(IsOpenSomewhere(Campaign().Folder));
}

TEST_F(Workspace, WhoeverOpensAnotherOneAfterADeletionIsAskedForNoNewCampaign) {
  MakeSentCampaign("Kept");
  MakeSentCampaign("Gone");
  // The campaign chosen as the next one doesn't exist, so opening it fails. The person then picks
  // Kept in the dialog, and that must do without the name of a new campaign.
  dialogs.Next = "Moved away meanwhile";
  dialogs.Campaign = Folder("Kept");
  ask.Answer(Modal::Yes);
  ask.AnswerChoice(0);
  EXPECT_FALSE(Campaigns().DestroyCampaign(Folder("Gone")));
  EXPECT_EQ(Campaign().Folder, Folder("Kept"));
}

/// Whom her colleagues block there later would get her messages from a folder of her own.
TEST_F(Workspace, WhoMayOnlyReadTheBlocklistsIsAskedToWaitForTheRightToWrite) {
  const std::string &lists = workspace->Folders.Blacklists;
  WriteFile(lists + ListName::DefaultEmails, "a@x.example\r\n");
  workspace->WriteRegisters();
  // A folder has the name of the file with which writing is tried, so the trial fails although the
  // lists can be read.
  ForcePath(lists + "QV.txt/"); // nothing can be tried there
  TWorkspace next(settings, ask, dialogs);
  ask.Answer(Modal::Yes); // again
  // The first answer repeats the trial, which fails again, and closing the second question ends
  // the check. That makes two messages with the same text.
  ask.Answer({.closed = true});
  EXPECT_FALSE(next.CheckWorkFolders());
  EXPECT_THAT(ask.Asked, Contains(LocFormat("qsListsReadOnly", lists)).Times(2));
}

TEST_F(Workspace, AWorkFolderThatIsGoneIsAskedFor) {
  MakeSentCampaign("Spring");
  workspace->WriteRegisters();
  std::filesystem::rename(disk / "CampaignPath", disk / "Moved");
  {
    TWorkspace next(settings, ask, dialogs);
    // No folder is chosen in the dialog, so the start fails. The missing path is in the clipboard
    // by then, ready to be passed on.
    EXPECT_FALSE(next.CheckWorkFolders());
    EXPECT_EQ(dialogs.Clipboard, disk / "CampaignPath/");
  }
  // Chosen without a slash at the end, which the program has to add before it puts the paths of
  // campaigns together.
  dialogs.Folder = disk / "Moved";
  TWorkspace next(settings, ask, dialogs);
  ASSERT_TRUE(next.CheckWorkFolders());
  next.Campaigns.OpenAtStart({});
  EXPECT_EQ(next.Campaign.Folder, disk / "Moved/Spring/");
  // The saved campaign was made under the former path. The address of its picture has to follow to
  // the new one, although the folder was moved while nobody could adjust it.
  EXPECT_THAT(next.Campaign.Content.ObjList(), ElementsAre(FileUrl(disk / "Moved/Spring/Html/Included/a.png")));
}

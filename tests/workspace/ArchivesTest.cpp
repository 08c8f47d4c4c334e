/*
 * Tests how campaigns are packed into archives, leave the list of campaigns and are restored, on
 * real folders on the disk. A test makes campaigns with MakeCampaign, queues the answers to the
 * coming questions in ask, and then archives or loads. Answers are used up in order, so they must
 * be queued just as the program will ask. Another computer is played by deleting or moving the
 * records folder and the "Sent/" folder of the application data, which hold what is known about
 * sends apart from the campaigns. Many checks are about what an archive may bring along and what
 * must come from here.
 */
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/AnotherMessage.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FirstSending.h"
#include "campaign/ForeignFiles.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/Recipients.h"
#include "reports/ResultsMerge.h"
#include "session/Senders.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/SentFromHere.h"
#include <array>
#include <filesystem>
#include <gmock/gmock.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class Archives : public TWorkspaceOnDisk {
protected:
  std::string Archive(const std::string &name) const { return disk / ("ArchivePath/" + name + ".tvz"); }
  bool ArchiveInLot(const std::vector<std::string> &names) { return TCampaignArchives(*workspace).ArchiveInLot(names); }

  /// With these addresses, of which the first was sent to.
  void MakeCampaign(const std::string &name, const std::string &text) {
    // The new campaign becomes the open one, and the lines below work on it. Tests therefore often
    // make an "Other" campaign last, so that the one they archive isn't open.
    ASSERT_TRUE(Campaigns().NewCampaign(Folder(name)));
    Campaign().Content.SetText(text);
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = text; });
    workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n");
    // Takes the mark off the first row, so that a test starts with nobody marked there.
    workspace->Recipients.View.Mark(Campaign().Recipients.Get(0), false);
    SendTo(0);
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }

  // Only changes the campaign in memory and marks it as changed. Callers have to save it before it
  // can be found in an archive or after loading.
  void SendTo(int row) {
    Campaign().Reached.SetState(Campaign().Recipients.Get(row), SentState::Sent);
    Campaign().SetDirty(true);
  }
  // Looks the column up by what it holds, so tests don't depend on its position.
  int EmailField() { return Campaign().Recipients.GetFieldByContent(ContentKind::Email); }
};

TEST_F(Archives, SeveralGoAndTheNextOneOpens) {
  // Winter is made last and so is the open one. Archiving it means that its change is saved first
  // and that another campaign has to be opened in its place.
  for (const char *name : {"Spring", "Summer", "Winter"}) MakeCampaign(name, name);
  WriteFile(Archive("Spring"), "older");
  Campaign().Content.SetText("changed");
  ask.Answer(Modal::Yes);
  ask.AnswerChoice(1);    // Spring: replace it
  ask.Answer(Modal::Yes); // Winter: save it before
  // The campaign that the dialog will choose to open, once the open one has gone into its archive.
  dialogs.Next = "Summer";
  ASSERT_TRUE(ArchiveInLot({"Spring", "Winter", "none"}));
  std::vector<std::string> states;
  // Each entry becomes a short word: the name, "+" if archived or "-" if not, and "!" if a problem
  // was told. "none-!" is the name without a campaign, which doesn't keep the others from being
  // archived.
  for (const TArchiveInfo &entry : dialogs.Archived)
    states.push_back(entry.CampaignName + (entry.State == TArchiveInfo::State::Archived ? "+" : "-") +
                     (entry.Problem.empty() ? "" : "!"));
  EXPECT_THAT(states, ElementsAre("Spring+", "Winter+", "none-!"));
  EXPECT_EQ(Campaign().Folder, Folder("Summer"));
  EXPECT_EQ(GetCampaigns(workspace->Folders.Campaigns).size(), 1u);
  EXPECT_THAT(workspace->RecentCampaigns.Folders(), ElementsAre(Folder("Summer")));
  const std::vector<TCampaignEntry> archives = GetArchives(workspace->Folders.Archives);
  ASSERT_EQ(archives.size(), 2u);
  EXPECT_TRUE(archives[0].Name == "Spring" && archives[0].Date);
  // Both imported addresses count as recipients, whether they were sent to or not.
  EXPECT_EQ(SummaryOf(Archive("Winter")).DestCount, 2);

  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Winter")));
  EXPECT_EQ(Campaign().Folder, Folder("Winter"));
  // The text was changed but not saved by the test, so finding it here shows that the campaign was
  // saved before it was packed.
  EXPECT_EQ(Campaign().Content.GetText(), "changed");
}

TEST_F(Archives, TakenNamesAreAskedAbout) {
  MakeCampaign("Spring", "new");
  MakeCampaign("Other", "other");
  // The name differs from the campaign's only in its case, and still counts as taken.
  WriteFile(Archive("spring"), "older");
  ask.Answer(Modal::Yes);
  // No choice means that the question was closed, which ends the archiving and reports false.
  ask.AnswerChoice(std::nullopt);
  EXPECT_FALSE(ArchiveInLot({"Spring"})) << "thought better of it";
  ask.Answer(Modal::Yes);
  // Choice 0 asks for another name. The older archive then keeps its contents, and the new one
  // stands beside it.
  ask.AnswerChoice(0);
  ask.AnswerText("Spring 2");
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  EXPECT_EQ(ReadFile(Archive("spring")), "older");
  EXPECT_TRUE(FileExists(Archive("Spring 2")));
}

TEST_F(Archives, RestoredOverACampaignItKeepsWhoWasReachedSince) {
  MakeCampaign("Spring", "archived");
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  MakeCampaign("Spring", "since");
  // The archive knows only the first address as sent to. The campaign that has taken its place
  // since has been sent to the second one too.
  SendTo(1);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ask.AnswerChoice(std::nullopt); // closed
  EXPECT_FALSE(Campaigns().LoadCampaign(Archive("Spring")));
  EXPECT_EQ(Campaign().Content.GetText(), "since");
  ask.AnswerChoice(1);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  EXPECT_EQ(Campaign().Content.GetText(), "archived");
  // The words come from the archive, but those reached are those of both: 1 in the archive, 2 in
  // the replaced campaign, and 2 afterwards. Otherwise the second person could get the letter
  // again.
  EXPECT_EQ(Campaign().SentCount(), 2);
}

/// A synchronizing tool leaves them, and no list of campaigns shows them.
TEST_F(Archives, LeaveACampaignThatAColleagueBeginsWhileTheyAreUnpacked) {
  MakeCampaign("Spring", "archived");
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  // Stands in for the progress window and creates the folder just before the work begins. That is
  // after the program has found the place free, and so the moment at which a colleague's folder
  // could be overwritten.
  struct TColleague : TScriptedAsk {
    std::string folder;
    void RunWithProgress(const std::string &caption, bool canStop,
                         const std::function<void(TProgress &)> &work) override {
      ForcePath(folder);
      WriteFile(folder + "hers.txt", "hers");
      TScriptedAsk::RunWithProgress(caption, canStop, work);
    }
  } colleague;
  colleague.folder = Folder("Spring");
  ask.Answer(Modal::Yes);
  ask.Progress = &colleague;
  // Loading has to give up without a loss on any side: her file stays, the archive is still there
  // to try again, and the campaign that was open remains open.
  EXPECT_FALSE(Campaigns().LoadCampaign(Archive("Spring")));
  ask.Progress = nullptr;
  EXPECT_EQ(ReadFile(Folder("Spring") + "hers.txt"), "hers");
  EXPECT_TRUE(FileExists(Archive("Spring")));
  EXPECT_EQ(Campaign().Folder, Folder("Other"));
}

TEST_F(Archives, ComeBackWhereEmptyFoldersHaveStayed) {
  MakeCampaign("Spring", "archived");
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  // Folders alone don't make the place taken, but a single file in them does. The first attempt
  // therefore brings a question, which is closed here, and the second one, after the file is gone,
  // only needs the usual yes.
  ForcePath(Folder("Spring") + "Html/Included/");
  WriteFile(Folder("Spring") + "Html/notes.txt", "mine");
  ask.AnswerChoice(std::nullopt);
  EXPECT_FALSE(Campaigns().LoadCampaign(Archive("Spring"))) << "somebody may want them";
  EXPECT_EQ(ReadFile(Folder("Spring") + "Html/notes.txt"), "mine");
  DeleteFile(Folder("Spring") + "Html/notes.txt");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  EXPECT_EQ(Campaign().Folder, Folder("Spring"));
  EXPECT_EQ(Campaign().Content.GetText(), "archived");
}

/// A customer may have corrected it, whose program has other blocklists.
TEST_F(Archives, ThatAreGoneAreNotOffered) {
  const std::string gone = disk / "Downloads/Gone.tvz";
  // Emptied so that the check below sees the questions of this call alone: exactly one message,
  // which names the file.
  ask.Asked.clear();
  EXPECT_FALSE(Campaigns().LoadCampaign(gone));
  EXPECT_THAT(ask.Asked, testing::ElementsAre(testing::HasSubstr(gone)));
}

TEST_F(Archives, RestoredOverACampaignItMindsTheSameLists) {
  MakeCampaign("Spring", "archived");
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  MakeCampaign("Spring", "since");
  // Set after the archive was made, so only the campaign that is about to be replaced has this
  // list and the file of blocked people written below.
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Blacklists = {"Beta.dbe"}; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string blocked = "for news@beta.example\r\nAAAAAAAAAAAAAAAAAAAAAA\r\n";
  WriteFile(Folder("Spring") + std::string(BlockedElsewhereFile), blocked);
  ask.AnswerChoice(1);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  // Replacing takes the words from the archive, but the lists that are minded from the campaign
  // that was there.
  EXPECT_EQ(Campaign().Content.GetText(), "archived");
  EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Beta.dbe"));
  EXPECT_EQ(MindedBy(Folder("Spring")).Blocked, blocked);

  // The archive that others get leaves no campaign behind, and comes back under any name.
  DeleteFile(Archive("Spring"));
  // Notes the first person in the record, so that she is known here as reached when the question
  // about the foreign archive is asked later.
  Campaign().Record->Add(std::vector{KeyOfAddress("a@x.example", Campaign().Recipients)});
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Other")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  const std::string given = disk / "Spring (1).tvz";
  // Builds the archive as others would give it: unpacked, without any trace of the blocklists that
  // are minded here, with one more person sent to, and packed again under a name that a browser
  // gives to a second download.
  ExtractArchive(Archive("Spring"), disk / "theirs/");
  TIni settings = TIni::FromFile(disk / "theirs/Preferences.ini");
  settings.EraseSection("Blacklists");
  settings.SaveTo(disk / "theirs/Preferences.ini");
  DeleteFile(disk / ("theirs/" + std::string(BlockedElsewhereFile)));
  TCampaignDocument theirs; // they have sent it to somebody else
  theirs.Load(disk / "theirs/");
  theirs.Reached.SetState(theirs.Recipients.AddLine("carl@x.example"), SentState::Sent);
  ASSERT_TRUE(theirs.SaveRecipients(ask));
  CompressStreams(given, ArchiveEntriesOf(disk / "theirs/"));
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // who has it already doesn't get it again
  ASSERT_TRUE(Campaigns().LoadCampaign(given)) << testing::PrintToString(ask.Asked);
  // The archive has neither the section nor the file any more, so both must have been found again
  // from what is kept here about the campaign.
  EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Beta.dbe"));
  EXPECT_EQ(MindedBy(Campaign().Folder).Blocked, blocked);
  // The question tells only what is news here. Carl is known from the archive alone, while the
  // first person is in the record already.
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("carl@x.example"), Not(HasSubstr("a@x.example"))));

  ForgetForeignMessages(disk / "theirs/"); // as their program does
  WriteFile(disk / "theirs/Id", NewRecordId());
  // The lists are found even though the unpacked campaign has forgotten its messages and now has a
  // new record id.
  EXPECT_THAT(MindedByGone(workspace->Folders.Campaigns, disk / "theirs/").value().Lists, ElementsAre("Beta.dbe"));

  ask.AnswerChoice(0); // beside the one that is there
  ask.AnswerText("Spring (2)");
  ask.Answer(Modal::No); // the same as before
  ASSERT_TRUE(Campaigns().LoadCampaign(given)) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(Campaign().Folder, Folder("Spring (2)"));
  EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Beta.dbe"));
  EXPECT_EQ(MindedBy(Campaign().Folder).Blocked, blocked);
}

/// Somebody has said no by each of them.
TEST_F(Archives, LoseNoTickedListWithoutAWord) {
  const std::string &lists = workspace->Folders.Blacklists;
  // One list will be ticked in both campaigns' stories in turn: "Beta" stays on the disk, "Since"
  // belongs to the later campaign, and the file of "Gone" is deleted before the restore.
  for (const char *name : {"Beta.dbe", "Since.dbe", "Gone.dbe"}) AddToBlacklist(lists + name, {"a@x.example"});
  // Saves at once, since the archive and the restore work with what is on the disk.
  const auto mind = [&](const std::vector<std::string> &names) {
    Campaign().ChangePreferences([&](TCampaignPreferences &own) { own.Blacklists = names; });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  };
  MakeCampaign("Spring", "archived");
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@beta.example"; });
  // Written in lower case here, while the file is called "Beta.dbe". The checks below expect the
  // name as the file has it.
  mind({"beta.dbe", "Gone.dbe"});
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  const std::string given = disk / "Downloads/Spring.tvz";
  ForcePath(FolderOf(given));
  // Copied, not moved: the archive in its usual folder is used for the first half, the one in the
  // downloads for the second.
  CopyFile(Archive("Spring"), given);
  DeleteFile(lists + "Gone.dbe");

  MakeCampaign("Spring", "since");
  mind({"Since.dbe"});
  ask.AnswerChoice(1); // replaces it
  ask.Asked.clear();
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  // Lists of the replaced campaign come first, then those that the archive adds. "Gone.dbe" stays
  // ticked although there is no such file any more, so that the loss can be noticed.
  EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Since.dbe", "Beta.dbe", "Gone.dbe"));

  // The same on a computer that has never had the campaign, but knows its sender.
  mind({"Since.dbe"});
  // Notes the lists under the sender's address. That is what remains here once the campaign, its
  // record and the sent messages are deleted below.
  TSenders(*workspace).Note(Campaign());
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Other")));
  for (const std::string &known :
       {Folder(RecordsFolder), Folder("Spring"), workspace->Folders.ApplicationData() + "Sent/"})
    DelTree(known);
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // who has it already doesn't get it again
  ask.Asked.clear();
  ASSERT_TRUE(Campaigns().LoadCampaign(given)) << testing::PrintToString(ask.Asked);
  // "Since" now comes from what was noted for the sender and "Beta" from the archive. "Gone" can't
  // be minded here, so it is not ticked but named in a question.
  EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Since.dbe", "Beta.dbe"));
  EXPECT_THAT(ask.Asked, testing::Contains(HasSubstr("Gone")));
}

TEST_F(Archives, OfALetterThatWasNotFollowedHaveNoResults) {
  for (const bool isFollowed : {false, true}) {
    const std::string name = isFollowed ? "Followed" : "Spring";
    MakeCampaign(name, name);
    Campaign().ChangePreferences([&](TCampaignPreferences &own) {
      own.Tracking.Id = isFollowed ? "news" : "";
      SetFirstSending(own, TDateTime::Now());
    });
    // A letter without a tracking id is recorded under "-". The fate is the same in both rounds,
    // so only the id decides whether there are results of people.
    TSendRecord(Campaign().RecordPlaces(), isFollowed ? "news" : "-")
        .Write(std::vector{KeyOfAddress("a@x.example", Campaign().Recipients)}, MessageFate::Arrived);
    // The record was written through an object of its own, so the open campaign has to read it
    // again to know of it.
    Campaign().Record->Read();
    ASSERT_TRUE(Campaigns().SaveCampaign());
    EXPECT_EQ(HasResultsOfPeople(Campaign()), isFollowed);
    MakeCampaign("Beside " + name, "other");
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(ArchiveInLot({name}));
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(Campaigns().LoadCampaign(Archive(name)));
    // Somebody was reached in both rounds; this must survive even where there are no results to
    // show.
    EXPECT_EQ(Campaign().ReachedCount(), 1);
    EXPECT_EQ(HasResultsOfPeople(Campaign()), isFollowed);
  }
}

TEST_F(Archives, TellOnOtherComputersWhomTheRecordKnows) {
  MakeCampaign("Spring", "text");
  {
    // The second address stands only in the record, and the list in the campaign still shows it as
    // not sent to. The block ends the record before the campaign is archived.
    TSendRecord record(Campaign().RecordPlaces(), "-"); // of a program that didn't write the list
    record.Write(std::vector{KeyOfAddress("b@x.example", Campaign().Recipients)});
    record.Conclude(MessageFate::Arrived);
  }
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  // Without the records, only the archive can tell. The count of 2 is the first person from the
  // list and the second from the record, so packing must have brought the two together.
  DelTree(Folder(RecordsFolder));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  EXPECT_EQ(Campaign().SentCount(), 2);
}

/// After the old one broke, they were copied into the folder of archives.
TEST_F(Archives, OfThisPersonsFormerComputerKeepWhatTheySay) {
  MakeCampaign("Spring", "text");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "spring"; });
  Campaign().Renewed = "a\t+\n"; // whom people have deleted from a renewed list
  Campaign().SetDirty(true);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  // The same archive is restored twice, as on a new computer: records, sent messages and campaign
  // are deleted each time. Only the second answer differs, which says whether this person has sent
  // it.
  for (const bool isOurs : {false, true}) {
    for (const std::string &known : {Folder(RecordsFolder), workspace->Folders.ApplicationData() + "Sent/"})
      DelTree(known);
    DelTree(Folder("Spring"));
    EnterPresentMessages(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // the first start there
    ask.Answer(Modal::Yes);
    ask.Answer(isOurs ? Modal::Yes : Modal::No);
    ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
    // Who was sent to is kept either way. The tracking id and the notes about a renewed list are
    // taken over only when the person says that the campaign is theirs.
    EXPECT_EQ(Campaign().SentCount(), 1);
    EXPECT_EQ(Campaign().Preferences.Tracking.Id, isOurs ? "spring" : "");
    EXPECT_EQ(Campaign().Renewed, isOurs ? "a\t+\n" : "");
  }
}

/// The campaign was used for two letters. Its report is about the second one, wherever the archive is opened.
TEST_F(Archives, TellOnOtherComputersWhomTheirLetterHasReached) {
  MakeCampaign("Spring", "text");
  // Sends one letter to one address, as far as the program can tell later: an id and a first
  // sending in the preferences, an entry in the record, and the record read again.
  const auto send = [&](const std::string &letter, const std::string &address) {
    Campaign().ChangePreferences([&](TCampaignPreferences &own) {
      own.Tracking.Id = letter;
      SetFirstSending(own, TDateTime::Now());
    });
    TSendRecord(Campaign().RecordPlaces(), letter)
        .Write(std::vector{KeyOfAddress(address, Campaign().Recipients)}, MessageFate::Arrived);
    Campaign().Record->Read();
  };
  send("first", "a@x.example");
  Campaign().BeginLetter();
  send("second", "b@x.example");
  // Reached counts the present letter only. The first address got the letter before BeginLetter,
  // so 1 and not 2.
  EXPECT_EQ(Campaign().ReachedCount(), 1);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  const std::string given = disk / "Downloads/Spring.tvz";
  ForcePath(FolderOf(given));
  MovePath(Archive("Spring"), given);
  // From here on it is another computer: nothing is left of the records, and the archive lies in
  // the downloads instead of the usual folder.
  for (const std::string &records : {Folder(RecordsFolder), workspace->Folders.ApplicationData() + "Sent/"})
    DelTree(records);
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // who has it already doesn't get it again
  ASSERT_TRUE(Campaigns().LoadCampaign(given));
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "");
  EXPECT_EQ(Campaign().SentCount(), 2);
  // Three different facts come through: the id is dropped, both people count as sent to, and only
  // the second one as reached by the letter that is in the archive.
  EXPECT_EQ(Campaign().ReachedCount(), 1);
  send("third", "c@x.example"); // the same letter to one more
  EXPECT_EQ(Campaign().ReachedCount(), 2);
  Campaign().BeginLetter();
  // A new letter has reached nobody, whatever was counted before.
  EXPECT_EQ(Campaign().ReachedCount(), 0);
}

TEST_F(Archives, RestoredBesideItsOriginalItHasIdsOfItsOwn) {
  MakeCampaign("Spring", "text");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "77"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string id = Campaign().Preferences.CampaignId;
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  // The original has gone into the archive, so the restored campaign takes its place and keeps its
  // id.
  EXPECT_EQ(Campaign().Preferences.CampaignId, id);
  // Now the original is there again, so the archive is unpacked beside it under another name. Two
  // campaigns with one id would be taken for the same.
  ask.AnswerChoice(0);
  ask.AnswerText("Copy");
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  EXPECT_EQ(Campaign().Folder, Folder("Copy"));
  // Loaded from the disk apart from the open campaign, to see that the new id was stored and not
  // only given in memory. Who was sent to stays with the copy, the tracking id doesn't.
  TCampaignDocument stored;
  stored.Load(Folder("Copy"));
  EXPECT_NE(stored.Preferences.CampaignId, id);
  EXPECT_EQ(stored.Preferences.Tracking.Id, "");
  EXPECT_EQ(stored.SentCount(), 1);
}

TEST_F(Archives, LeaveWithoutTheMailPassword) {
  // The value has signs that mean something in a settings file, and a space at its end, so it only
  // comes back whole if it is quoted properly.
  const auto setServer = [&](const std::string &password) {
    Campaign().ChangePreferences([&](TCampaignPreferences &own) {
      own.Smtp.Server = "mail.shop.example";
      own.Smtp.UserName = "anna";
      own.Smtp.Password = password;
    });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  };
  MakeCampaign("Spring", "text");
  namespace fs = std::filesystem;
  const auto othersMay = [&] {
    // 0077 masks the rights of the group and of others. What the owner may do is left out of the
    // comparison.
    return fs::status(Folder("Spring") + CampaignFile::Preferences).permissions() & (fs::perms(0077));
  };
  setServer("s=ä;\"x ");
  EXPECT_EQ(othersMay(), fs::perms::none);
  // Write access of the group marks the folder as shared. After the next save the file can be read
  // and written by the group, but still not by others.
  fs::permissions(Folder("Spring"), fs::perms::group_write, fs::perm_options::add);
  setServer("s=ä;\"x ");
  EXPECT_EQ(othersMay(), fs::perms::group_read | fs::perms::group_write)
      << "colleagues who share the folder send with it";
  MakeCampaign("Other", "other");
  // The other campaign has no password, so the one that comes back later can't be taken over from
  // the campaign that was open.
  setServer("");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  const TIni packed(ReadFromArchive(Archive("Spring"), CampaignFile::Preferences));
  EXPECT_EQ(packed.ReadString("SMTP", "Host"), "mail.shop.example");
  EXPECT_EQ(packed.ReadString("SMTP", "Password"), "");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));
  // The archive was just seen to be without it, so it must come from what is kept here.
  EXPECT_EQ(Campaign().Preferences.Smtp.Password, "s=ä;\"x ");
}

/// The customer who gets the archive would read who else is one.
TEST_F(Archives, OfACopyForAnotherCustomerLeaveWithoutTheLoginAndListsOfTheFirst) {
  const std::string list = "Hotel no.dbe";
  WriteFile(workspace->Folders.Blacklists + list, "");
  const auto sender = [&](const std::string &address) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = address; });
  };
  MakeCampaign("Spring", "text");
  sender("news@hotel.example");
  Campaign().ChangePreferences([&](TCampaignPreferences &own) {
    own.Smtp = {.Server = "mail.hotel.example", .Authentification = true, .UserName = "post@hotel.example"};
    own.Blacklists = {list};
  });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Ties the login and the list to the hotel's address, as known from here.
  TSenders(*workspace).Note(Campaign()); // as a send does
  ask.Answer(Modal::Yes);
  ask.AnswerText("Summer");
  ASSERT_TRUE(Campaigns().SaveCampaignAs());
  // The copy was saved with all settings of the hotel's campaign; only its sender is another one.
  // From this the archive has to tell that login and list aren't this customer's.
  sender("news@cafe.example");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  MakeCampaign("Other", "other");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring", "Summer"}));
  for (const auto &[name, host, user, minded] :
       {std::array<std::string, 4>{"Spring", "mail.hotel.example", "post@hotel.example", list}, {"Summer"}}) {
    const TIni packed(ReadFromArchive(Archive(name), CampaignFile::Preferences));
    EXPECT_EQ(packed.ReadString("SMTP", "Host"), host);
    EXPECT_EQ(packed.ReadString("SMTP", "UserName"), user);
    EXPECT_EQ(packed.ReadString("Blacklists", "0"), minded);
  }
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Summer")));
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Contains(list)) << "minded here as before";
}

/// Whoever gets a newsletter can read its id in the links, and put it into a campaign.
TEST_F(Archives, FromElsewhereSpeakOnlyForThemselves) {
  MakeCampaign("Newsletter", "ours");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  MakeCampaign("Spring", "text");
  Campaign().ChangePreferences([](TCampaignPreferences &own) {
    own.Tracking.Id = "spring";
    // Three former letters, separated by semicolons. "news" is also the present id of the campaign
    // "Newsletter" here, "before" will be recorded as sent from here, and "added" is known to
    // nobody else.
    own.Tracking.FormerIds = "news 1,2 3;before 4 5;added 6 7";
    own.Routing.Ids = "12";
  });
  Campaign().Content.SetSourceUrl("http://10.99.0.5/");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string recordId = RecordIdOf(Folder("Spring"));
  MakeCampaign("Other", "other");
  ForcePath(Folder("Spring") + "Tracking/");
  for (const char *file : {"Results.txt", "Results.last", "Delivered.txt", "Unsubscribed.txt"})
    WriteFile(Folder("Spring") + "Tracking/" + file, "bert@customer.example\n");
  // Both archives are packed from the same folder, so any difference in the outcome is due to
  // where they lie.
  const std::string outside = disk / "Downloads/Spring.tvz", own = Archive("Spring");
  for (const std::string &archive : {outside, own}) {
    ForcePath(FolderOf(archive));
    CompressStreams(archive, ArchiveEntriesOf(Folder("Spring")));
  }
  DelTree(workspace->Folders.Campaigns + RecordsFolder); // the archives are older than the records
  const struct {
    std::string Archive;
    bool IsRecorded; // as sent from here
    std::string Id, FormerIds;
  } cases[] = {{outside, false, "", ""},
               {outside, true, "spring", "before 4 5"},
               {own, false, "spring", "before 4 5;added 6 7"}};
  for (const auto &[archive, isRecorded, id, former] : cases) {
    DelTree(Folder("Spring"));
    for (const char *sent : {"before", "spring"})
      if (isRecorded) TSendRecord(RecordPlacesOf(Folder("Spring"), recordId), sent);
    ask.Answer(Modal::Yes);
    if (isRecorded) ask.Answer(Modal::Yes); // whether this person has sent it
    // Restores without opening the campaign, so the settings are checked just as they were written
    // to the disk.
    const std::string restored = TCampaignArchives(*workspace).Restore(archive);
    ASSERT_EQ(restored, Folder("Spring"));
    const TIni settings = TIni::FromFile(restored + CampaignFile::Preferences);
    EXPECT_EQ(settings.ReadString("Tracking", "IDCMP"), id) << archive;
    EXPECT_EQ(settings.ReadString("Tracking", "FormerIDs"), former) << archive;
    EXPECT_EQ(settings.ReadString("Routing", "IDs"), id.empty() ? "" : "12") << archive;
    // An address from which the program would load content by itself is only taken over from an
    // archive of one's own.
    EXPECT_EQ(settings.ReadString("Others", "SourceURL"), archive == own ? "http://10.99.0.5/" : "") << archive;
    EXPECT_TRUE(FileExists(restored + CampaignFile::TrackingResults)) << "what is only shown stays";
    for (const char *file :
         {"Results.last", "Unsubscribed.txt", "Delivered.txt"}) // whoever had it may have written these
      EXPECT_EQ(FileExists(restored + "Tracking/" + file), archive == own) << archive << " " << file;
  }
}

/// An agency has used it for another one before.
TEST_F(Archives, NameNobodyOfAFormerCustomer) {
  MakeCampaign("Spring", "text");
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "post@cafe.example"; });
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.SentFor = "hotel.example cafe.example"; });
  // Each node has its depth and its text. The guest of the former customer stands below "2 left
  // out", beside a person of the present one.
  Campaign().History.Nodes = {{0, "Spring"},      {1, "Monday"},
                              {2, "Sent"},        {3, "2 left out"},
                              {4, "a@x.example"}, {4, "guest@hotel.example"},
                              {3, "1 failed"},    {4, "a@x.example: 550 <a@x.example>: mailbox full"}};
  ASSERT_TRUE(Campaigns().SaveCampaign());
  WriteFile(Folder("Spring") + CampaignFile::Journal, "\"1.12.\",\"guest@hotel.example\",\"For Gus\",\"OK\"\r\n"
                                                      "\"2.12.\",\"a@x.example\",\"For Ann\",\"OK\"\r\n");
  const std::string lists = workspace->Folders.Blacklists;
  // Gives the changed texts by file name, with the folder itself left as it is. SentFor names both
  // customers, and the present sender is the cafe, so what concerns the hotel has to go.
  auto sends = SendsWithoutOthers(Folder("Spring"), lists, true);
  EXPECT_EQ(sends[CampaignFile::Journal], "\"2.12.\",\"a@x.example\",\"For Ann\",\"OK\"\r\n");
  EXPECT_THAT(sends[CampaignFile::History], AllOf(HasSubstr("a@x.example"), Not(HasSubstr("guest@"))));
  EXPECT_THAT(sends[CampaignFile::History], HasSubstr("mailbox full")) << "the server's words name nobody else";
  EXPECT_EQ(sends[CampaignFile::FormerJournal], "") << "what a@x.example got from the hotel";
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.SentFor = "cafe.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Once the campaign was sent for the present customer alone, there is nothing to leave out, and
  // the files can be packed as they are.
  EXPECT_THAT(SendsWithoutOthers(Folder("Spring"), lists, true), IsEmpty());
  // A deletion noted under the hotel's address is enough to make it a former customer again.
  NoteDeleted(Folder("Spring"), "post@hotel.example", {"key"}); // it has cleaned its list, and sent nothing
  EXPECT_THAT(SendsWithoutOthers(Folder("Spring"), lists, true)[CampaignFile::History], Not(HasSubstr("guest@")));

  // The same message is saved twice with tracking on, first with a link of the hotel and then with
  // one of the cafe. Only the second may remain among the links that leave with the archive.
  for (const char *link : {"https://hotel.example/rooms", "https://cafe.example/cakes"}) {
    Campaign().Content.SetSource("<a href='" + std::string(link) + "'>more</a>");
    Campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
  EXPECT_THAT(LinksWithoutFormer(Folder("Spring"))[CampaignFile::Included],
              AllOf(HasSubstr("cafe.example/cakes"), Not(HasSubstr("hotel.example"))));
}

/// An agency gives a sent campaign to its customer, who changes something and gives it back.
TEST_F(Archives, ThatComeBackFromACustomerHaveTheirResults) {
  MakeCampaign("Spring", "text");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string id = RecordIdOf(Folder("Spring")), data = workspace->Folders.ApplicationData();
  TSendRecord(Campaign().RecordPlaces(), "news");
  // Opens another campaign, archives this one and moves the archive away, as if it had been handed
  // over. The archive folder is empty again afterwards, so the next round finds the name free.
  const auto give = [&](const std::string &name) {
    MakeCampaign("Other " + name, "other");
    ask.Answer(Modal::Yes);
    EXPECT_TRUE(ArchiveInLot({"Spring"}));
    const std::string given = disk / ("Downloads/" + name + "/Spring.tvz");
    ForcePath(FolderOf(given));
    MovePath(Archive("Spring"), given);
    return given;
  };
  const std::string given = give("there");
  // The agency's records are set aside, to be put back when the archive returns.
  MovePath(Folder(RecordsFolder), disk / "agency/"); // what follows is on another computer
  DelTree(data + "Sent/");
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // who has it already doesn't get it again
  ASSERT_TRUE(Campaigns().LoadCampaign(given));
  // The customer hasn't sent it, so the letter's id is dropped and the campaign gets a record of
  // its own. Neither may be lost for the agency.
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "");
  EXPECT_NE(RecordIdOf(Folder("Spring")), id);
  Campaign().Content.SetText("Other words");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string back = give("back");

  DelTree(Folder(RecordsFolder));
  DelTree(data + "Sent/");
  // Back at the agency: the customer's records go and the agency's own return. These are what lets
  // the archive find its former id and record again.
  MovePath(disk / "agency/", Folder(RecordsFolder));
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes); // it was sent from here: the words are others
  ASSERT_TRUE(Campaigns().LoadCampaign(back));
  // The words are the customer's, while the tracking id and the record are again the ones from
  // before it was given away.
  EXPECT_EQ(Campaign().Content.GetText(), "Other words");
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "news");
  EXPECT_EQ(RecordIdOf(Folder("Spring")), id);

  ForcePath(Folder("Spring") + CampaignFolder::Tracking);
  // Newer than anything in the archive. Replacing the campaign must leave these results in place.
  WriteFile(Folder("Spring") + CampaignFile::TrackingResults, "hits since");
  ask.AnswerChoice(1); // replace it
  ASSERT_TRUE(Campaigns().LoadCampaign(back));
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "news");
  EXPECT_EQ(ReadFile(Folder("Spring") + CampaignFile::TrackingResults), "hits since");
}

/// An agency gives a draft to its customer, and sends it before his corrections are back.
TEST_F(Archives, ThatReplaceACampaignGoOnWithItsSend) {
  const std::string data = workspace->Folders.ApplicationData(), given = disk / "Downloads/Spring.tvz",
                    back = disk / "Back/Spring.tvz";
  const auto archiveAs = [&](const std::string &path) {
    // The new campaign is opened so that Spring isn't the open one. Its name comes from the folder
    // of the target, such as "Other of Back", so the two calls don't collide.
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other of " + LastFolder(FolderOf(path)))));
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(ArchiveInLot({"Spring"}));
    ForcePath(FolderOf(path));
    // A copy, so that the archive also remains in its usual folder.
    CopyFile(Archive("Spring"), path);
  };
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
  Campaign().Content.SetText("Our tables in the garden are open again, with lunch from noon and music on Sunday.");
  workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  archiveAs(given);
  const std::string own = disk / "Own.tvz";
  // Out of the way while the other computer is played, which needs the same name for an archive of
  // its own.
  MovePath(Archive("Spring"), own);
  MovePath(Folder(RecordsFolder), disk / "agency/"); // what follows is on another computer
  MovePath(data + "Sent/", disk / "agency's/");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(given));
  Campaign().Content.SetText(Campaign().Content.GetText() + " Welcome!");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  archiveAs(back);
  for (const std::string &theirs : {Folder(RecordsFolder), data + "Sent/"}) DelTree(theirs);
  MovePath(disk / "agency/", Folder(RecordsFolder));
  MovePath(disk / "agency's/", data + "Sent/");
  // The agency's archive of the draft comes back together with its records, and is opened to be
  // sent below.
  MovePath(own, Archive("Spring"));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(Campaigns().LoadCampaign(Archive("Spring")));

  const std::string record = Campaign().Id;
  Campaign().Content.Change(
      [](TMessageRecords &message) { message.Links.AddTrackedLink("https://x.example/menu", false); });
  Campaign().ChangePreferences([](TCampaignPreferences &sent) {
    sent.Tracking.Id = "news";
    sent.SessionCount = 1;
    SetFirstSending(sent, TDateTime::Now());
  });
  Campaign().History.Nodes = {{0, "Spring"}, {1, "Monday"}, {2, "Sent"}};
  for (const int row : {0, 1}) SendTo(row);
  TSendRecord(Campaign().RecordPlaces(), "news")
      .Write(std::vector{KeyOfAddress("a@x.example", Campaign().Recipients),
                         KeyOfAddress("b@x.example", Campaign().Recipients)},
             MessageFate::Arrived);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ForcePath(Folder("Spring") + CampaignFolder::Tracking);
  WriteFile(Folder("Spring") + ResultsFile::Delivered,
            "203001010000\t" + KeyOfAddress("a@x.example", Campaign().Recipients) + "\t-1\t#1\r\n");
  // The line written above tells of one opening by the first person, and merging it counts 1. The
  // results are kept to be compared after each restore.
  EXPECT_EQ(MergeNewResults(Folder("Spring"), {workspace->Folders.Blacklists, data}).Opens, 1);
  const std::string results = ReadFile(Folder("Spring") + CampaignFile::TrackingResults);
  // The customer's archive is restored twice, since a second time must change nothing more. The
  // agency's own draft follows, which also knows nothing of the send.
  for (const std::string &archive : {back, back, Archive("Spring")}) {
    SCOPED_TRACE(archive);
    ask.Asked.clear();
    ask.AnswerChoice(1);
    ASSERT_TRUE(Campaigns().LoadCampaign(archive));
    // Exactly one question, although the archive differs from the campaign in its record, its ids
    // and the people sent to.
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("has been sent, or")));
    // Of the archive only the words are taken. Who was sent to, the record, the id, the history,
    // the results and the tracked link are those of the campaign that it replaces.
    EXPECT_EQ(Campaign().Content.GetText().ends_with("Welcome!"), archive == back);
    EXPECT_EQ(Campaign().SentCount(), 2);
    EXPECT_EQ(Campaign().Id, record);
    EXPECT_EQ(Campaign().Preferences.Tracking.Id, "news");
    EXPECT_EQ(Campaign().History.Nodes.size(), 3u);
    EXPECT_EQ(ReadFile(Folder("Spring") + CampaignFile::TrackingResults), results);
    // Still 1 after three rounds: the hit is neither lost nor counted again.
    EXPECT_EQ(Campaign().Content.Links.FindId(TTrackedLinks::OpeningId)->Hits, 1);
    EXPECT_TRUE(Campaign().Content.Links.Find("https://x.example/menu"));
  }

  for (const bool comesBack : {false, true}) {
    // Notes the second person as deleted by hand. The archive still has her, so the program has to
    // ask: with yes she stays out and one recipient remains, with no she returns and the note is
    // cleared.
    SetPeopleLeftOut(Folder("Spring"), {{lowercaseStringToMd5("b@x.example"), ""}}); // deleted by hand
    ask.AnswerChoice(1);
    ask.Answer(comesBack ? Modal::No : Modal::Yes);
    ASSERT_TRUE(Campaigns().LoadCampaign(back)) << testing::PrintToString(ask.Asked);
    EXPECT_EQ(Campaign().Recipients.GetCount(), comesBack ? 2 : 1);
    EXPECT_EQ(PeopleLeftOut(Folder("Spring")).empty(), comesBack);
  }
}

TEST_F(Archives, GiveTheirRecipientsAndHeaders) {
  MakeCampaign("Spring", "Sale");
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@beta.example"; });
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.PeopleOf = "hotel.example beta.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string b = "b@x.example", saidNo = WithSender(BlockedElsewhereText({&b, 1}), "news@beta.example");
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {b});
  MakeCampaign("Other", "other");
  WriteFile(Folder("Other") + std::string(BlockedElsewhereFile), saidNo);
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(ArchiveInLot({"Spring"}));
  const TCampaignArchives archives(*workspace);
  // An archive and a folder are read through the same call, and have to give the same result.
  for (const std::string &path : {Archive("Spring"), Folder("Other")}) {
    const auto list = archives.ReadRecipients(path);
    ASSERT_TRUE(list && list->List.GetCount() == 2);
    // Only the column of addresses is left. The marks of the earlier send would keep people out of
    // the campaign that takes over the list.
    EXPECT_EQ(list->List.GetfieldCount(), 1) << "nobody counts as sent to";
    EXPECT_EQ(list->SaidNo, saidNo);
    EXPECT_EQ(list->Owners, "beta.example") << "an agency's other customers aren't named";
  }
  {
    // Plays an earlier send by this sender that minded "Beta.dbe". It is done with a copy, so that
    // the open campaign knows nothing of it and gets another sender.
    TCampaignDocument sent = Campaign().Copy();
    sent.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@beta.example"; });
    sent.Preferences.Blacklists = {"Beta.dbe"};
    WriteFile(workspace->Folders.Blacklists + "Beta.dbe", "");
    TSenders(*workspace).Note(sent);
    Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "us@other.example"; });
  }
  // Takes over the subject and the sender, and with the sender the lists that were minded in his
  // name.
  ASSERT_TRUE(archives.ImportHeaders(Archive("Spring")));
  EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, "Sale");
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Contains("Beta.dbe")) << "they have said no to this sender";
  {
    // Unpacks only what belongs to the message, so there is no list of recipients. The files are
    // gone when the object is, as the check after the block shows.
    const TCampaignToRead message(*workspace, Archive("Spring"), TCampaignToRead::Message);
    EXPECT_EQ(LastFolder(message.Folder()), "Spring") << "people read this name";
    EXPECT_EQ(ReadFile(message.Folder() + CampaignFile::Text), "Sale");
    EXPECT_FALSE(FileExists(message.Folder() + CampaignFile::Recipients));
  }
  EXPECT_TRUE(FilesBelow(disk / "data/Archive/").empty());
}

/// The company has a list of its own by now, and minds the usual one no more.
TEST_F(Archives, WhoHasSaidNoToTheSenderStaysOutWhateverListsAreTicked) {
  const std::string &lists = workspace->Folders.Blacklists;
  // Each address is on one list only: the usual one, an older one of the company, and the one that
  // the campaign "Beta" now minds. The third list holds nobody who is among its recipients.
  AddToBlacklist(lists + ListName::DefaultEmails, {"b@x.example"});
  AddToBlacklist(lists + "Beta 2026.dbe", {"d@x.example"});
  AddToBlacklist(lists + "Own.dbe", {"x@x.example"});
  MakeCampaign("Alpha", "News");
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@alpha.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  MakeCampaign("Beta", "Sale");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Blacklists = {"Own.dbe"}; });
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@beta.example"; });
  ask.Answer(Modal::No); // nobody gets it again
  ASSERT_EQ(workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\nd@x.example\n"), 3);
  KeepListsOfCompany(lists, "gone.example", {"Gone.dbe"});
  // Tells which lists the senders of two letters minded. "gone" has none that Beta minds, while
  // "both" shares "Own.dbe" with it.
  WriteFile(lists + BesideLists::SentMessages, "gone\t0\t1\t\t\tDefaultEmails.dbe\tGone.dbe\r\n"
                                               "both\t0\t1\t\t\tGone.dbe\tOwn.dbe\r\n");
  // Person is whom the check asks about, Who is the one noted as having said no, and To is the
  // letter or the company that it was said to. Without a value of its own, Person is the one on
  // the usual list.
  const struct {
    const char *What, *Who, *To;
    bool IsOut;
    const char *Person = "b@x.example";
  } cases[] = {{"was taken off the usual list since", "a@x.example", "old", false, "a@x.example"},
               {"by a link", "b@x.example", "old", true},
               {"by mail to another company", "b@x.example", "to:alpha.example", false},
               {"by mail", "b@x.example", "to:beta.example", true},
               {"as another list of the company had him", "d@x.example", "to:beta.example", true, "d@x.example"},
               {"by mail to an office that nobody writes from", "b@x.example", "to:office.example", true},
               {"by mail to a company whose campaigns are all archived", "b@x.example", "to:gone.example", false},
               {"by a link to it", "b@x.example", "gone", false},
               {"by a link that may have been this company's", "b@x.example", "both", true},
               {"nobody knows to whom", "c@x.example", "to:alpha.example", true}};
  for (const auto &[what, who, to, isOut, person] : cases) {
    SCOPED_TRACE(what);
    // Removed before each case, so that nobody stays blocked because of the one before.
    DeleteFile(Campaign().Folder + std::string(BlockedElsewhereFile));
    WriteFile(lists + BesideLists::SaidNo, "1\t" + KeyOfPerson(who) + "\t" + to + "\r\n");
    MindWhoSaidNoBefore(*workspace);
    EXPECT_EQ(BlockedElsewhere(std::vector<std::string>{person}, MindedBy(Campaign().Folder).Blocked).empty(), !isOut);
  }
}

TEST_F(Archives, MoveWhereTheOptionsSay) {
  const std::string old = workspace->Folders.Archives;
  for (const char *name : {"a", "b", "c"}) WriteFile(Archive(name), name);
  workspace->Folders.Archives = disk / "new/";
  WriteFile(old + "note.txt", "");
  ForcePath(disk / "new/");
  WriteFile(disk / "new/b.tvz", "there");
  // The trace of a move that was broken off: the option already names the new folder, and this
  // entry says where the archives still have to be fetched from.
  settings.Write("\\Paths", "ArchivesFrom", old); // the program ended in between
  ask.Answer(Modal::No);                          // b stays
  ask.Answer(Modal::No);                          // no need to see the folder
  TCampaignArchives(*workspace).FinishMove();
  // "b" exists in both places and isn't replaced, so the old one remains where it was. The note is
  // no archive and isn't moved either.
  EXPECT_EQ(FilesBelow(disk / "new/"), (TFiles{{"a.tvz", "a"}, {"b.tvz", "there"}, {"c.tvz", "c"}}));
  EXPECT_EQ(FilesBelow(old), (TFiles{{"b.tvz", "b"}, {"note.txt", ""}}));
  EXPECT_THAT(ask.Asked.back(), HasSubstr(old));
  // No answer is queued for it: the first call has settled the matter, even though "b" is still in
  // the old folder.
  TCampaignArchives(*workspace).FinishMove(); // asks nothing

  workspace->Folders.Archives = disk / "mine/"; // the other one is a folder of several people
  ForcePath(disk / "mine/");
  // With a no, nothing is brought into the shared folder, where colleagues would see it.
  ask.Answer(Modal::No);
  TCampaignArchives(*workspace).CopyOnChangeArchiveFolder(disk / "new/");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Colleagues"));
  EXPECT_THAT(FilesBelow(disk / "mine/"), testing::IsEmpty());
}

TEST_F(Archives, ANewCampaignForMarkedPeople) {
  MakeCampaign("Spring", "Sale");
  Campaign().ChangePreferences([](TCampaignPreferences &own) {
    own.AutoUpdate.push_back({.List = "Recipients.txt", .Table = "customers"});
    own.Blacklists = {"Beta.dbe"};
    own.Smtp.Server = "smtp.beta.example";
  });
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@beta.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string blocked = "for news@beta.example\r\nAAAAAAAAAAAAAAAAAAAAAA\r\n";
  WriteFile(Folder("Spring") + std::string(BlockedElsewhereFile), blocked);
  // The program's own defaults belong to another sender. A campaign made from this one must take
  // its sender and server from the campaign, not from here.
  workspace->Program.Sender = "hello@gamma.example"; // whoever has sent last
  workspace->Program.Smtp.Server = "smtp.gamma.example";
  const std::string leftover = "Recipients/Recipients (conflicted copy).txt"; // of a synchronizing tool
  WriteFile(Folder("Spring") + leftover, "Email\r\nb@x.example\r\n");
  const TRowView &view = workspace->Recipients.View;
  EXPECT_FALSE(Campaigns().CreateFromMark(view)) << "nobody is marked";
  // With 0 the new campaign starts without words, with 1 it gets those of the old one. Sender,
  // server and lists are taken over in both cases.
  for (const int choice : {0, 1}) {
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
    view.Mark(Campaign().Recipients.Get(0), true);
    ask.AnswerChoice(choice);
    ask.AnswerText(choice ? "Copy" : "Empty");
    ASSERT_TRUE(Campaigns().CreateFromMark(view));
    EXPECT_EQ(Campaign().Recipients.GetCount(), 1);
    EXPECT_EQ(Campaign().Recipients.Get(0).GetField(EmailField()), "a@x.example");
    // The marked person was sent to in the old campaign, but has not yet got anything from the new
    // one.
    EXPECT_EQ(Campaign().SentCount(), 0);
    EXPECT_EQ(Campaign().Content.GetText(), choice ? "Sale" : "");
    EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, choice ? "Sale" : "");
    EXPECT_EQ(Campaign().Content.HeaderInfos.FromMail, "news@beta.example") << "some have said no to him";
    EXPECT_EQ(Campaign().Preferences.Smtp.Server, "smtp.beta.example");
    EXPECT_THAT(Campaign().Preferences.Blacklists, ElementsAre("Beta.dbe"));
    EXPECT_EQ(MindedBy(Campaign().Folder).Blocked, blocked);
    // The leftover names a person who isn't marked, so it must not be copied along with the
    // folder.
    EXPECT_FALSE(FileExists(Campaign().Folder + leftover));
    TCampaignDocument stored;
    stored.Load(Campaign().Folder);
    EXPECT_TRUE(stored.Preferences.AutoUpdate.empty()) << "the table would bring all others";
  }
}

/// Her new address came with the next month's list, and both stand there.
TEST_F(Archives, ANewCampaignGoesToPresentAddressesAlone) {
  MakeCampaign("Spring", "Sale");
  // Refers to the recipients of whichever campaign is open, so the same name shows the old list
  // after loading and the new one after creating.
  const TDataList &list = Campaign().Recipients;
  const int key = list.GetFieldByContent(ContentKind::Md5);
  list.Get(1).SetField(EmailField(), "a@new.example");
  // Gives the second row the key of the first. The two rows now stand for one person with an old
  // and a new address, and the later row is the present one.
  list.Get(1).SetField(key, std::string(list.Get(0).GetField(key)));
  SendTo(1);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Both ways to a new campaign are tried: from marked people, and as a copy of the whole. Both
  // rows are marked, so it isn't the mark that leaves the old address out.
  for (const bool isForMarked : {true, false}) {
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Spring")));
    ASSERT_EQ(list.GetCount(), 2);
    for (const TRow row : list.Rows()) workspace->Recipients.View.Mark(row, true);
    if (isForMarked) ask.AnswerChoice(0);
    ask.AnswerText(isForMarked ? "Marked" : "Copy");
    ASSERT_TRUE(isForMarked ? Campaigns().CreateFromMark(workspace->Recipients.View)
                            : Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring")));
    ASSERT_EQ(list.GetCount(), 1);
    EXPECT_EQ(list.Get(0).GetField(EmailField()), "a@new.example");
  }
}

// Two programs have the same campaign open, one of them as `workspace`, the other one as `other`.
#include "workspace/CampaignWatch.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KeptFiles.h"
#include "campaign/RecordFile.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "reports/ResultsMerge.h"
#include "routing/RoutingSessions.h"
#include "sending/SentFlags.h"
#include "sending/SessionHistory.h"
#include "session/Senders.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/Share.h"
#include "support/WaitUntil.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include "workspace/StoredSending.h"
#include "workspace/UnsavedWork.h"
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using Found = TCampaignWatch::Found;

// Both workspaces use the same settings, the same `ask` and the same dialogs. So the questions of
// both programs end up in one list, and a queued answer goes to whichever of them asks next.
class CampaignWatch : public TWorkspaceOnDisk {
protected:
  // Leaves both programs with the same saved campaign of three people and one picture, neither
  // with a change. `other` loads after the save, so it knows exactly that state, and the recorded
  // questions are cleared for tests that count them.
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
  // Changes the message in memory and doesn't save it.
  static void Subject(TWorkspace &program, const char *text) {
    program.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = text; });
  }
  // Finds the column by its caption, as its number shifts when a column is inserted.
  static void Type(TWorkspace &program, int row, const char *column, const char *text) {
    TRecipients &recipients = program.Recipients;
    recipients.SetCell(recipients.List().Get(row), recipients.List().Fields().FindByCaption(column), text);
  }
  // Joins a column over all rows with bars. Empty cells keep their place: if the first of three
  // people has the message, "Envoyé" gives "1||".
  static std::string Values(const TWorkspace &program, const char *column) {
    const TDataList &list = program.Campaign.Recipients;
    std::string values;
    for (int i = 0; i < list.GetCount(); ++i)
      values += (i ? "|" : "") + std::string(list.Get(i).GetField(list.Fields().FindByCaption(column)));
    return values;
  }
  /// The other's program has a copy of this file of the campaign.
  bool IsKept(const std::string &name) {
    // Puts the file back into an empty folder of its own, so that the answer depends on the kept
    // copy and not on the file in the campaign.
    const TTemporaryFolder folder;
    other.Campaigns.Unsaved().Files().PutBack(AddEndSlash(folder.Path()), {name});
    return FileExists(folder / name);
  }
  // Sets the state that a send would leave, without sending.
  static void Send(TWorkspace &program, int row) {
    program.Campaign.Reached.SetState(program.Campaign.Recipients.Get(row), SentState::Sent);
  }

  TWorkspace other{settings, ask, dialogs};
};

TEST_F(CampaignWatch, WhoHasChangedNothingGetsItWithoutAQuestion) {
  EXPECT_EQ(other.Watch.Look(), Found::Nothing);
  TRowView &seen = other.Recipients.View; // of the colleague, who looks at Cy and has marked Bob
  seen.Mark(other.Campaign.Recipients.Get(1), true);
  seen.Chosen = other.Campaign.Recipients.Get(2);
  Subject(*workspace, "New");
  Campaign().Content.SetText("text");
  Type(*workspace, 1, "Name", "Rob");
  Send(*workspace, 1);
  // Ann is removed, so the others move up: Bob becomes row 0, Cy row 1, and the person inserted
  // next is row 2. The edits above still use the old numbers.
  Campaign().Recipients.Get(0).SetFlag(RowFlag::ToDelete, true);
  Campaign().Recipients.Rows().PackToDelete();
  workspace->Recipients.InsertPerson({});
  Type(*workspace, 2, "Email", "d@x.example");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // A program must not take its own save for a change by somebody else.
  EXPECT_EQ(workspace->Watch.Look(), Found::Nothing) << "its own save";

  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(other.Campaign.Content.HeaderInfos.Subject, "New");
  EXPECT_EQ(other.Campaign.Content.GetText(), "text");
  EXPECT_EQ(Values(other, "Name"), "Rob|Cy|");
  EXPECT_EQ(Values(other, "Email"), "b@x.example|c@x.example|d@x.example");
  EXPECT_EQ(Values(other, "Envoyé"), "1||");
  // The mark and the chosen row follow the people and not the row numbers: Bob was row 1 and is
  // now row 0, Cy was row 2 and is now row 1.
  EXPECT_EQ(seen.MarkedRows(), std::vector{other.Campaign.Recipients.Get(0)});
  EXPECT_EQ(seen.Chosen, other.Campaign.Recipients.Get(1));
  EXPECT_FALSE(other.Campaign.IsDirty());
  EXPECT_EQ(other.Watch.Look(), Found::Nothing);

  // Inserted in front, so that every other column gets a new number. Marks and values must survive
  // this as well.
  Campaign().Recipients.InsertColumn(0, FieldType::Str, ContentKind::None, "Town");
  Type(*workspace, 0, "Town", "Lyon");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(Values(other, "Town"), "Lyon||");
  EXPECT_EQ(seen.MarkedRows(), std::vector{other.Campaign.Recipients.Get(0)});
  EXPECT_THAT(ask.Asked, IsEmpty());
}

/// Its people count as reached already.
TEST_F(CampaignWatch, WhatAColleaguePlansAtThePlatformIsAskedAboutAtOnce) {
  int answers = 0;
  // Connected before the look, which is when the signal is expected, and once only.
  QObject::connect(&other.RoutingSessions, &TRoutingSessions::Changed, [&] { ++answers; });
  // Planned for tomorrow, so the session is still ahead when the other program reads of it.
  workspace->RoutingSessions.AddSession("1-1766654444", IncDay(TDateTime::Now(), 1));
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(answers, 1);
}

TEST_F(CampaignWatch, ReadingWhatOthersWroteCanBeStoppedButNotTheResultsThatWereFetchedHere) {
  ForcePath(Folder("Shared") + CampaignFolder::Tracking);
  WriteFile(Folder("Shared") + ResultsFile::Delivered, std::string(500'000, ' ')); // whose merge takes long
  Type(*workspace, 0, "Name", "Anne");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Stops the long step at its first sign of progress.
  ask.StopAtStep(1);
  // A stopped look takes nothing: the name stays "Ann", although "Anne" is already on the disk.
  // Undecided means that a later look tries again.
  EXPECT_EQ(other.Watch.Look(), Found::Undecided);
  EXPECT_EQ(Values(other, "Name"), "Ann|Bob|Cy");
  // A look for results goes through to its end, and takes the waiting change of the name along.
  EXPECT_EQ(other.Watch.Look(TCampaignWatch::Purpose::Results), Found::Taken);
  EXPECT_EQ(Values(other, "Name"), "Anne|Bob|Cy");
}

TEST_F(CampaignWatch, AnOlderTextThatComesBackIsAskedAboutUntilSomebodyDecides) {
  using std::filesystem::copy_options;
  // Four ways in which a backup comes back. Age is how old the restored files look, zero meaning
  // just now, so neither an old nor a new time alone may decide whether something is noticed.
  const struct {
    const char *Backup;
    std::vector<std::string> Files; // all of them when empty
    std::chrono::hours Age;
  } cases[] = {{"With the old times", {}, std::chrono::hours(5)},
               {"With the time of the copying", {}, {}},
               {"The message alone", {CampaignFile::Header, CampaignFile::Html, CampaignFile::Text}, {}},
               {"Its text alone", {CampaignFile::Text}, std::chrono::hours(5)}};
  for (const auto &[name, files, age] : cases) {
    SCOPED_TRACE(name);
    // Read anew in each round, because the previous one has ended in a new campaign. The backup is
    // taken before the save that follows and so holds the older version.
    const std::string folder = Campaign().Folder, backup = disk / (std::string(name) + "/");
    CopyTree(folder, backup);
    Subject(*workspace, name);
    Campaign().Content.SetText(name);
    ASSERT_TRUE(Campaigns().SaveCampaign());
    for (const auto &file : std::filesystem::recursive_directory_iterator(backup)) {
      const std::string part = std::filesystem::relative(file.path(), backup);
      // `part` is the path relative to the backup, the same form as the names in Files. With an
      // empty list nothing is filtered out and the whole backup is copied.
      if (!file.is_regular_file() || (!files.empty() && std::ranges::find(files, part) == files.end())) continue;
      std::filesystem::copy_file(file.path(), folder + part, copy_options::overwrite_existing);
      // Copying alone would leave the times to the file system, so they are set here: five hours
      // back or now.
      std::filesystem::last_write_time(folder + part, std::filesystem::file_time_type::clock::now() - age);
    }
    // Leaves it open: the own version stays in memory, and the question comes again at the next
    // occasion, here when the program is closed.
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(workspace->Watch.Look(), Found::Undecided);
    EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, name);

    ask.Answer(Modal::Yes); // who closes the program saves it
    ask.Answer(Modal::Yes); // "New campaign with my version"
    ask.AnswerText(std::string(name) + " 2");
    EXPECT_TRUE(Campaigns().DirtyWork());
    EXPECT_EQ(Campaign().Folder, Folder(std::string(name) + " 2"));
    // Subject and text both hold the name of the case, so a mixture of the old and the new version
    // would show.
    EXPECT_EQ(Campaign().Content.HeaderInfos.Subject + Campaign().Content.GetText(), std::string(name) + name);
  }
}

TEST_F(CampaignWatch, ASyncToolThatReplacesWhatWasSavedHereIsAskedAbout) {
  const std::string folder = Folder("Shared"), elsewhere = disk / "Elsewhere/";
  const auto saveThere = [&](const char *text) { // by a colleague, on his own disk
    TCampaignDocument theirs;
    theirs.Load(elsewhere);
    theirs.Content.SetText(text);
    EXPECT_TRUE(theirs.Save(elsewhere, ask));
  };
  const auto copy = [](const std::string &from, const std::string &to) {
    std::filesystem::copy(from, to,
                          std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
  };
  // Both places start from the same save. From here on they go apart.
  copy(folder, elsewhere);
  Campaign().Content.SetText("Ann's");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  saveThere("Bob's");
  saveThere("Bob's 2"); // more saves than here
  // The copy holds two saves made after the common one, against a single save here. A count of
  // saves would call it newer, but Ann's save isn't among its forerunners, so it has to be asked
  // about.
  copy(elsewhere, folder);
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Ann's own");
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  EXPECT_EQ(Campaign().Folder + Campaign().Content.GetText(), Folder("Ann's own") + "Ann's");

  // Now Ann has opened Bob's version and saved it, and his disk gets that save. What he saves from
  // here on comes after hers.
  ASSERT_TRUE(Campaigns().LoadCampaign(folder));
  ASSERT_TRUE(Campaigns().SaveCampaign());
  copy(folder, elsewhere);
  // Each round goes on from the one before. The look has to recognise its own save as a forerunner
  // even when 40 others lie in between, and then take the new version without a question.
  for (const int saves : {3, 40}) { // while this computer was asleep
    for (int i = 0; i < saves; ++i) saveThere("Bob's 3");
    copy(elsewhere, folder);
    EXPECT_EQ(workspace->Watch.Look(), Found::Taken) << "who has had it may change it";
  }
}

/// Ann writes the next newsletter over the one that Bob is still correcting.
TEST_F(CampaignWatch, AVersionStaysSentWhenAColleagueIncludesEverybodyAgain) {
  // The record knows people by a key made from their address, so the keys are built first.
  std::vector<std::string> people;
  for (const TRow row : Campaign().Recipients.Rows())
    people.push_back(
        KeyOfAddress(row.GetField(Campaign().Recipients.GetFieldByContent(ContentKind::Email)), Campaign().Recipients));
  TSendRecord(Campaign().RecordPlaces(), "", "April").Write(people, MessageFate::Arrived);
  // Both programs read the record into their lists, so both start with three people who have the
  // message.
  for (TWorkspace *program : {&*workspace, &other}) ASSERT_TRUE(program->Recipients.EmailsDbMerge());
  ASSERT_EQ(other.Campaign.SentCount(), 3);
  other.Campaign.Content.SetText("April, corrected");
  // Ann includes everybody again for the next newsletter. Bob hasn't seen this and still has the
  // earlier version open.
  EmailsDbClear(Campaign());
  Campaign().Content.SetText("May");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Mine");
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Folder, Folder("Mine"));
  // Bob's version goes on in a campaign of its own, and its three people still have the message.
  // Otherwise a further send from there would reach them twice.
  EXPECT_EQ(other.Campaign.SentCount(), 3);
  workspace->Watch.Look();
  // The other direction: saving Bob's copy must not mark Ann's people for "May" as reached.
  EXPECT_EQ(Campaign().SentCount(), 0);
}

TEST_F(CampaignWatch, OnePersonWritesAtATime) {
  Campaign().Content.SetText("Ann's");
  // A look with an unsaved change tells the other programs that somebody is writing here. Without
  // it the save below would meet nobody.
  EXPECT_EQ(workspace->Watch.Look(), Found::Nothing); // has the pen from here on
  other.Campaign.Content.SetText("Bob's");
  Type(other, 0, "Name", "Bob's");
  ask.Answer(TAnswer{.button = Modal::Cancel, .closed = true});
  // Closing the question decides nothing, so the save fails and the change stays in memory,
  // unsaved.
  EXPECT_FALSE(other.Campaigns.SaveCampaign()) << "nothing is decided";
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("is changing the campaign"))) << "and who has chosen that needs no word";
  EXPECT_TRUE(other.Campaign.IsDirty());
  ask.Answer(Modal::Cancel); // "Later"
  EXPECT_EQ(other.Watch.Look(), Found::Undecided);
  // The text and the names are joined: "Bob's" and then "Bob's|Bob|Cy".
  EXPECT_EQ(other.Campaign.Content.GetText() + Values(other, "Name"), "Bob'sBob's|Bob|Cy") << "nothing typed is lost";

  ask.Answer(Modal::Abort); // "Give up my change"
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  // Ann hasn't saved yet, so giving up leads back to the last saved state and not to her text.
  EXPECT_EQ(other.Campaign.Content.GetText() + Values(other, "Name"), "HelloAnn|Bob|Cy");
  EXPECT_FALSE(other.Campaign.IsDirty());
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Bob has no change any more, so her save arrives without a question.
  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  EXPECT_EQ(other.Campaign.Content.GetText(), "Ann's");

  // Her save has ended the first change. The sent state is a new one, and the look below announces
  // it again.
  Send(*workspace, 2);
  EXPECT_EQ(workspace->Watch.Look(), Found::Nothing);
  other.Campaign.Content.SetText("Bob's");
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Mine");
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Folder, Folder("Mine"));
  EXPECT_EQ(other.Campaign.Content.GetText(), "Bob's");
  // The version that moved away has written nothing into the shared folder.
  EXPECT_THAT(ReadFile(Folder("Shared") + CampaignFile::Text), HasSubstr("Ann's"));
  Type(other, 0, "Name", "Anne");
  EXPECT_TRUE(other.Campaigns.SaveCampaign()) << "nobody else writes there";
}

TEST_F(CampaignWatch, WhosePenIsTakenOverGoesOnInACampaignOfHisOwn) {
  // A picture that just Ann's unsaved message uses. Bob's save knows nothing of it and must not
  // clear it away.
  const std::string picture = CopyFile2Campaign(Folder("Shared"), "new.png", "picture");
  Campaign().Content.SetSource("<img src=\"" + FileUrl(picture) + "\">Ann's");
  EXPECT_EQ(workspace->Watch.Look(), Found::Nothing);
  other.Campaign.Content.SetText("Bob's");
  ask.Answer(Modal::No); // "Take over"
  ASSERT_TRUE(other.Campaigns.SaveCampaign());
  ask.Asked.clear();
  other.Campaign.Content.SetText("Bob's 2");
  // Bob's next change is announced, and he is the one who writes now, so nothing is asked.
  EXPECT_EQ(other.Watch.Look(), Found::Nothing);
  // Just a name is queued: Ann's version gets a campaign of its own, without a choice by button.
  ask.AnswerText("Ann's own");
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("has taken over the campaign \"Shared\"")));
  EXPECT_EQ(Campaign().Folder, Folder("Ann's own"));
  EXPECT_THAT(Campaign().Content.GetSource(), HasSubstr("Ann's"));
  EXPECT_TRUE(FileExists(Campaign().Folder + "Html/Included/new.png")) << "the other's save has left it there";
  // Bob goes on in the shared folder without a question, as Ann has left it.
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_THAT(ReadFile(Folder("Shared") + CampaignFile::Text), HasSubstr("Bob's 2"));
}

/// A sync tool, or an editor of files.
TEST_F(CampaignWatch, FilesOfAnotherHandAreAskedAboutOnce) {
  // Writes the text file past both programs, so no mark says who did it, and gives `other` an
  // unsaved change that collides with it.
  const auto change = [&](const char *there, const char *here) {
    WriteFile(Folder("Shared") + CampaignFile::Text, there);
    other.Campaign.Content.SetText(here);
  };
  change("1", "2");
  ask.Answer(TAnswer{.button = Modal::Cancel, .closed = true});
  EXPECT_FALSE(other.Campaigns.SaveCampaign());
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("was changed elsewhere")));
  ask.Answer(Modal::No); // "Keep the other version"
  // The save succeeds although it drops the own text: a decision was made, and nothing is left to
  // save.
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Content.GetText(), "1");
  change("3", "4");
  ask.Answer(Modal::Yes);
  ask.AnswerText("Mine");
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Folder + other.Campaign.Content.GetText(), Folder("Mine") + "4");
  // The new campaign took the own version "4" along, and the strange "3" was not written over.
  EXPECT_EQ(ReadFile(Folder("Shared") + CampaignFile::Text), "3");
}

TEST_F(CampaignWatch, WhatASendWritesIsNobodysChange) {
  other.Campaign.Content.SetText("Bob's");
  Type(other, 0, "Name", "Anne");
  Send(*workspace, 1);
  // Writes just the list, as a send does, and the campaign then counts as unchanged. Nothing about
  // the message or the names has been altered here.
  ASSERT_TRUE(Campaign().SaveRecipients(ask));
  Campaign().SetDirty(false);
  ASSERT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_THAT(ask.Asked, IsEmpty());
  // "Anne|Bob|Cy" is followed by "|1|", which is the sent state of the second row. Bob's save has
  // merged what he typed with what the send wrote.
  EXPECT_EQ(Values(other, "Name") + Values(other, "Envoyé"), "Anne|Bob|Cy|1|");
  EXPECT_EQ(workspace->Watch.Look(), Found::Taken);
  EXPECT_EQ(Campaign().Content.GetText() + Values(*workspace, "Envoyé"), "Bob's|1|");
  // Undo takes back the typed name but not the sent state that came from the disk later. Otherwise
  // this person would get the message again.
  other.Recipients.Undo();
  EXPECT_EQ(Values(other, "Name") + Values(other, "Envoyé"), "Ann|Bob|Cy|1|") << "what came in between stays";
}

TEST_F(CampaignWatch, AMovedFolderIsFollowed) {
  Subject(other, "Unsaved");
  // Renamed behind both programs, while `other` has an unsaved subject that must follow.
  std::filesystem::rename(Folder("Shared"), Folder("Renamed"));
  ask.Answer(TAnswer{.button = Modal::Cancel, .closed = true});
  EXPECT_FALSE(other.Campaigns.SaveCampaign());
  EXPECT_FALSE(DirectoryExists(Folder("Shared"))) << "nobody makes it anew";
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(Folder("Renamed"))));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  EXPECT_EQ(other.Campaign.Folder, Folder("Renamed"));
  EXPECT_THAT(ReadFile(Folder("Renamed") + CampaignFile::Header), HasSubstr("Unsaved"));
  // The message names its pictures by full URLs, so they have to be rewritten for the new folder.
  EXPECT_THAT(other.Campaign.Content.ObjList(), ElementsAre(FileUrl(Folder("Renamed") + "Html/Included/a.png")));
  ask.Answer(Modal::Yes);
  // The second program follows on its own, and finds the subject that was saved there in the
  // meantime.
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, "Unsaved");
  EXPECT_FALSE(DirectoryExists(Folder("Shared")));
}

/// Others go on working while a person thinks.
struct TSlowAnswers : TScriptedAsk {
  std::function<void()> Meanwhile;
  // Runs Meanwhile before the answer is given, so the folder changes while the question about the
  // name is open.
  TTextAnswer AskText(const TTextQuestion &question) override {
    Meanwhile();
    return TScriptedAsk::AskText(question);
  }
};

TEST_F(CampaignWatch, AnUnsavedPictureOutlivesSavesAndRenamingsOfOthers) {
  TSlowAnswers answers;
  // Works for one such question: at a second one `Once` would be gone, and this form of `rename`
  // throws.
  answers.Meanwhile = [&] { std::filesystem::rename(Folder("Once"), Folder("Twice")); };
  // Has answers of its own, because its questions alternate with those of `workspace` and must not
  // take their answers.
  TWorkspace mine{settings, answers, dialogs};
  ASSERT_TRUE(mine.CheckWorkFolders() && mine.Campaigns.LoadCampaign(Folder("Shared")));
  // Leaves just `workspace` and `mine` at the campaign, so that the last expectation can speak of
  // nobody else.
  other.Campaigns.ForgetOpen();
  const std::string picture = CopyFile2Campaign(Folder("Shared"), "new.png", "mine");
  mine.Campaign.Content.SetSource("<img src=\"" + FileUrl(picture) + "\">Mine");
  Subject(*workspace, "Ann's"); // before the other's program has said that it writes there
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // No saved message names the picture, and `mine` hasn't announced its change yet. The save of
  // the other program must leave it all the same.
  EXPECT_TRUE(FileExists(picture));
  std::filesystem::rename(Folder("Shared"), Folder("Once"));
  ask.Answer(Modal::Yes);
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  answers.Answer(Modal::Yes); // "Open it there"
  // `mine` follows to the new place with its message still unsaved.
  EXPECT_EQ(mine.Watch.Look(), Found::Asked);
  Subject(*workspace, "Ann's 2");
  // Collides with the unsaved message of `mine` and leads to the next question.
  ASSERT_TRUE(Campaigns().SaveCampaign());

  answers.Answer(Modal::Yes); // "New campaign with my version"
  answers.AnswerText("Mine");
  EXPECT_EQ(mine.Watch.Look(), Found::Asked);
  EXPECT_EQ(mine.Campaign.Folder, Folder("Mine"));
  // The folder became `Twice` while the name was asked for, so the picture has to be fetched from
  // there and not from the path known before the question.
  EXPECT_TRUE(FileExists(Folder("Mine") + "Html/Included/new.png"));

  ask.Answer(Modal::Yes);
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Now that `mine` has moved away, nobody needs the picture, and a save clears it. This is the
  // counterpart to the expectation above that it stays.
  EXPECT_FALSE(FileExists(Folder("Twice") + "Html/Included/new.png")) << "nobody else is there now";
}

TEST_F(CampaignWatch, ADeletedCampaignLeavesWhatIsOpen) {
  Send(other, 0);
  // Saved, so `other` has no change when the folder disappears. The open copy is then the last one
  // and must not be dropped.
  ASSERT_TRUE(other.Campaigns.SaveCampaign());
  DelTree(Folder("Shared"));
  ask.Answer(Modal::Yes);
  ask.AnswerText("Saved");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  EXPECT_EQ(other.Campaign.Folder, Folder("Saved"));
  // The sent state goes along, or the new campaign would send to this person again.
  EXPECT_EQ(Values(other, "Envoyé"), "1||");
  EXPECT_FALSE(DirectoryExists(Folder("Shared")));
}

TEST_F(CampaignWatch, ADeletedCampaignIsSavedAnewWithItsFiles) {
  const std::string folder = Folder("Shared"), blocked = "Recipients/Blocked.txt", offer = "Attached/offer.pdf";
  CopyFile2Campaign(folder, "later.png", "later");
  WriteFile(folder + blocked, "for news@x.example\n");
  ForcePath(folder + CampaignFolder::Attached);
  WriteFile(folder + offer, "offer");
  // The attachment becomes part of the message, which makes the program keep a copy of the file.
  other.Campaign.Content.Change([&](TMessageRecords &message) { message.Attachments = {folder + offer}; });
  // The copies are made in the background. Deleting before they are there would leave nothing to
  // restore.
  ASSERT_TRUE(WaitUntil([&] { return IsKept(offer) && IsKept(blocked); }));
  // This picture enters the message right before the deletion, so its copy may or may not be
  // finished in time.
  const std::string late = CopyFile2Campaign(folder, "unseen.png", "unseen");
  other.Campaign.Content.SetSource(std::string(other.Campaign.Content.GetSource()) + "<img src=\"" + FileUrl(late) +
                                   "\">");
  DelTree(folder);
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Saved");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  ASSERT_TRUE(FileExists(Folder("Saved") + "Html/Included/a.png")) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(ReadFile(Folder("Saved") + "Html/Included/a.png"), "picture");
  EXPECT_EQ(ReadFile(Folder("Saved") + offer), "offer");
  EXPECT_EQ(ReadFile(Folder("Saved") + blocked), "for news@x.example\n");
  // The path has to lead into the new campaign and no longer into the deleted one.
  EXPECT_THAT(other.Campaign.Content.Attachments, ElementsAre(Folder("Saved") + offer));
  const bool isNamed = std::ranges::any_of(
      ask.Asked, [](const std::string &text) { return text.find("don't exist any more: unseen.png") != text.npos; });
  // Exactly one of the two holds: the picture was restored, or the person was told that it is
  // missing. Both or neither would be wrong.
  EXPECT_NE(isNamed, FileExists(Folder("Saved") + "Html/Included/unseen.png")) << "it depends on who was faster";
}

/// A sync tool deletes its files, but not the marks of the program that has it open.
TEST_F(CampaignWatch, ACampaignOfWhichOnlyMarksAreLeftIsGone) {
  other.Campaign.Content.SetText("Unsaved");
  EXPECT_EQ(other.Watch.Look(), Found::Nothing); // has the pen from here on
  // Files and subfolders go one by one and not the whole folder, so that the marks remain, which
  // the assertion on `.pen` checks.
  for (const std::string &file : GetFiles(Folder("Shared"), "*", true)) DeleteFile(file);
  for (const TSubFolder &part : GetFolders(Folder("Shared"))) DelTree(Folder("Shared") + part.name);
  ASSERT_TRUE(FileExists(Folder("Shared") + ".pen"));
  ask.Answer(Modal::Yes); // "New campaign with my version"
  ask.AnswerText("Saved");
  EXPECT_TRUE(other.Campaigns.SaveCampaign());
  // The folder still exists, so its mere presence may not count as a campaign that is there.
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("isn't in its place anymore")));
  EXPECT_EQ(other.Campaign.Folder, Folder("Saved"));
  EXPECT_EQ(ReadFile(Folder("Saved") + CampaignFile::Text), "Unsaved");
  Campaigns().ForgetOpen();
  // `Shared` still has a folder, but just `Saved` is listed as a campaign.
  EXPECT_THAT(GetCampaigns(workspace->Folders.Campaigns), SizeIs(1));
}

TEST_F(CampaignWatch, AMissingFileIsNoEmptyList) {
  DeleteFile(Folder("Shared") + CampaignFile::Recipients);
  // What the look returns doesn't matter here, just that a list which can't be found isn't read as
  // one without people.
  other.Watch.Look();
  EXPECT_EQ(Values(other, "Name"), "Ann|Bob|Cy");
}

/// A sync tool brings the largest file last.
TEST_F(CampaignWatch, AListThatIsStillToComeIsNotWrittenEmpty) {
  const std::string file = Folder("Shared") + CampaignFile::Recipients, list = ReadFile(file);
  DeleteFile(file);
  // Closed and loaded again, so the program has never seen the list and can't fall back on one in
  // memory.
  other.Campaigns.ForgetOpen();
  ASSERT_TRUE(other.Campaigns.LoadCampaign(Folder("Shared")));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("The file with the recipients of the campaign \"Shared\" is missing")));
  Subject(other, "New");
  ASSERT_TRUE(other.Campaigns.SaveCampaign());
  // The subject is saved, but the empty list isn't written. An empty file made now would compete
  // with the real one when it arrives.
  EXPECT_FALSE(FileExists(file));
  WriteFile(file, list);
  EXPECT_EQ(other.Watch.Look(), Found::Taken);
  // The list is taken once it is there, and the subject saved in the meantime stays.
  EXPECT_EQ(Values(other, "Name") + other.Campaign.Content.HeaderInfos.Subject, "Ann|Bob|CyNew");
}

TEST_F(CampaignWatch, WhatASendTellsGoesIntoTheCopyThatIsOpenByThen) {
  // The session holds on to the history of the open campaign while the look below moves this
  // campaign to another folder. What it writes afterwards must land in the new one.
  TSessionHistory session(other.Campaign.History, false);
  session.HistoryWrite("begun");
  WriteFile(Folder("Shared") + CampaignFile::Text, "1");
  other.Campaign.Content.SetText("2");
  ask.Answer(Modal::Yes);
  ask.AnswerText("Mine");
  EXPECT_EQ(other.Watch.Look(), Found::Asked);
  session.HistoryWrite("ended");
  EXPECT_EQ(other.Campaign.History.Nodes.back().Text, "ended");
}

TEST_F(CampaignWatch, KnowsWhatColleaguesSendInCampaignsThatNobodyHasOpenHere) {
  const TRecordPlaces places = RecordPlacesOf(Folder("Another"), NewRecordId(), workspace->Folders.ApplicationData());
  // Written with the shared place only, the own one being empty, as a colleague on another
  // computer would leave it. The key stands for a single person.
  TSendRecord({places.Shared, ""}, "letter").Write(std::vector{std::string(22, 'a')}, MessageFate::Arrived);
  workspace->Watch.Start([] { return true; });
  // The watch copies the record to the own place in the background, although the campaign isn't
  // open here.
  EXPECT_TRUE(WaitUntil([&] { return !GetFiles(places.Own, "*").empty(); }));
}

TEST_F(CampaignWatch, AListThatASendHasWrittenIsNotLateWhereAToolBringsIt) {
  Send(*workspace, 0);
  // Just the list is written, so the other files still tell of the state before it.
  ASSERT_TRUE(Campaign().SaveRecipients(ask));
  const std::string list = Folder("Shared") + CampaignFile::Recipients;
  // Ten seconds and an hour: in both cases the list looks older than it is, and that alone must
  // not count as a file still to come.
  for (const auto ago : {std::chrono::seconds(10), std::chrono::seconds(3600)}) { // such tools keep the time of a file
    std::filesystem::last_write_time(list, std::filesystem::file_time_type::clock::now() - ago);
    EXPECT_THAT(MissingFiles(Folder("Shared")), IsEmpty());
  }
}

TEST_F(CampaignWatch, ANameThatAColleagueHasJustTakenIsHis) {
  // The folder appears between the choice of the name and its creation. NewCampaign must fail and
  // leave the file in it.
  ForcePath(Folder("Winter"));
  WriteFile(Folder("Winter") + "his.txt", "his");
  EXPECT_FALSE(Campaigns().NewCampaign(Folder("Winter")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("could not be created"));
  EXPECT_EQ(ReadFile(Folder("Winter") + "his.txt"), "his");
}

/// Ann and Bob have computers of their own, and a tool copies the campaign between them, file by file.
class SyncedCampaign : public TWorkspaceOnDisk {
protected:
  // The folders are stored before Bob's workspace is made from these settings, which is why it is
  // an `optional` filled here.
  SyncedCampaign() {
    StoreFolders(settingsOfBob, diskOfBob);
    bob.emplace(settingsOfBob, ask, dialogs);
  }
  void SetUp() override {
    ASSERT_TRUE(bob->CheckWorkFolders());
    ASSERT_TRUE(Campaigns().NewCampaign(anns));
    Campaign().Content.SetText("Hello");
    workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n");
    ASSERT_TRUE(Campaigns().SaveCampaign());
    // Moves all files an hour back, so that a later save is clearly newer. `Bring` goes by these
    // times.
    for (const std::string &file : GetFiles(anns, "*", true)) // some time ago
      std::filesystem::last_write_time(file, std::filesystem::last_write_time(file) - std::chrono::hours(1));
    // Loaded again, because the times on the disk are no longer those of the save.
    ASSERT_TRUE(Campaigns().LoadCampaign(anns));
    Bring(anns, bobs);
    ask.Answer(Modal::Yes); // a colleague has made it
    ASSERT_TRUE(bob->Campaigns.LoadCampaign(bobs));
    ask.Asked.clear();
  }
  /// Ann's list has one person more, and her text is another one of the same length.
  void SaveMore() {
    workspace->Recipients.InsertPerson({});
    // Two people were imported, so the inserted one is row 2.
    workspace->Recipients.SetCell(Campaign().Recipients.Get(2), 0, "c@x.example");
    Campaign().Content.SetText("Howdy");
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
  /// What is newer in `from`, but for the files that come later. It was saved some time ago.
  static void Bring(const std::string &from, const std::string &to,
                    const std::function<bool(const std::string &)> &isLate = {}) {
    for (const std::string &file : GetFiles(from, "*", true)) {
      const std::string name = file.substr(from.size());
      const auto saved = std::filesystem::last_write_time(file);
      // A file goes across when it is newer than the one there and isn't held back. Called again
      // without `isLate`, the same function brings the rest.
      if (FileTime(file) <= FileTime(to + name) || (isLate && isLate(name))) continue;
      ForcePath(FolderOf(to + name));
      CopyFile(file, to + name);
      // Makes the copy five seconds older than its source. A file saved at 12:00:00 arrives as
      // 11:59:55, so on the way back it counts as older and is left alone unless somebody has
      // saved it there since.
      std::filesystem::last_write_time(to + name, saved - std::chrono::seconds(5));
    }
  }
  static bool IsList(const std::string &name) { return name == CampaignFile::Recipients; }

  // The order of these members matters: the settings lie on the disk, and the workspace needs
  // both.
  const TTemporaryFolder diskOfBob{MemoryDisk()};
  TSettings settingsOfBob{diskOfBob / "settings"};
  const std::string anns = Folder("Spring"), bobs = diskOfBob / "CampaignPath/Spring/";
  std::optional<TWorkspace> bob;
};

TEST_F(SyncedCampaign, OfThisCompanyMindsItsOwnListsOnAnotherComputerToo) {
  // Gives the campaign the sender and the blacklists of the company. The sender is what Bob's
  // program can recognise it by.
  const auto fill = [](TCampaign &campaign, const std::vector<std::string> &lists) {
    campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@north.example"; });
    campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists = lists; });
  };
  const std::vector<std::string> usual = TCampaignPreferences().Blacklists;
  std::vector<std::string> lists = usual;
  lists.push_back("Customers.dbe");
  // Both computers have a list of this name, so it can't be dropped for lack of a file.
  for (const TWorkspace *each : {&*workspace, &*bob}) WriteFile(each->Folders.Blacklists + "Customers.dbe", "");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Summer")));
  fill(Campaign(), lists);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  TCampaignDocument sent;
  sent.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@north.example"; });
  // Records the sender address on Bob's computer, so that the campaign counts there as one of a
  // known sender.
  TSenders(*bob).Note(sent); // he has written for the company before

  const std::string summer = diskOfBob / "CampaignPath/Summer/";
  Bring(Folder("Summer"), summer);
  ask.Answer(Modal::Yes); // it was made here
  ASSERT_TRUE(bob->Campaigns.LoadCampaign(summer)) << testing::PrintToString(ask.Asked);
  // The extra list is still there beside the usual ones. Without it, people who don't want this
  // mail would get it from Bob's computer.
  EXPECT_THAT(bob->Campaign.Preferences.Blacklists, testing::UnorderedElementsAreArray(lists));
}

TEST_F(SyncedCampaign, OpensWhenItsFilesBelongTogether) {
  // Another campaign is open, so `Spring` is really loaded below and not just looked at.
  ASSERT_TRUE(bob->Campaigns.NewCampaign(diskOfBob / "CampaignPath/Other/"));
  // The state before Ann's save. Each case starts from it again, as files from the previous one
  // would hide what is late.
  const std::string before = diskOfBob / "before/";
  CopyTree(bobs, before);
  SaveMore();
  const auto isText = [](const std::string &name) { return name == CampaignFile::Text; };
  const auto isOther = [](const std::string &name) { return !IsList(name); };
  const auto isNone = [](const std::string &) { return false; };
  // IsLate says what the tool holds back, File is the name that the question must contain.
  const struct {
    const char *File;
    std::function<bool(const std::string &)> IsLate;
  } cases[] = {{CampaignFile::Recipients, IsList},
               {CampaignFile::Text, isText},
               {CampaignFile::Recipients, isOther}, // the list is there first
               {CampaignFile::Recipients, isNone}}; // a part of it
  for (const auto &[file, isLate] : cases) {
    DelTree(bobs);
    CopyTree(before, bobs);
    Bring(anns, bobs, isLate);
    const std::string list = ReadFile(bobs + CampaignFile::Recipients);
    // `isLate("")` is true just for `isOther`, where the list stays whole. Otherwise the last line
    // is cut off: in "a\nb\n" the search starts at index 2, before the final break, finds the one
    // at 1, and "a\n" remains.
    if (!isLate("")) WriteFile(bobs + CampaignFile::Recipients, list.substr(0, list.rfind('\n', list.size() - 2) + 1));
    ask.Asked.clear();
    ask.Answer(Modal::No); // "Later"
    // Later means that nothing is opened, not even the part that is there.
    EXPECT_FALSE(bob->Campaigns.LoadCampaign(bobs));
    EXPECT_THAT(ask.Asked, Contains(HasSubstr(file)));
  }
  DelTree(bobs);
  CopyTree(before, bobs);
  Bring(anns, bobs);
  ask.Asked.clear();
  EXPECT_TRUE(bob->Campaigns.LoadCampaign(bobs));
  // A file changed by hand belongs to no save, but nothing is late either, so it opens without a
  // question.
  WriteFile(bobs + CampaignFile::Text, "changed by hand");
  EXPECT_TRUE(bob->Campaigns.LoadCampaign(bobs));
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(SyncedCampaign, WhoDoesNotWaitWritesOverNothingThatHeHasNotChanged) {
  ASSERT_TRUE(bob->Campaigns.NewCampaign(diskOfBob / "CampaignPath/Other/"));
  SaveMore();
  Bring(anns, bobs, IsList);
  // He goes on with the old list of two people while Ann's list of three is still on its way.
  ask.Answer(Modal::Yes); // "Go on without them"
  ASSERT_TRUE(bob->Campaigns.LoadCampaign(bobs));
  const std::string picture = CampaignFolder::Included + std::string("new.png"); // its message is still to come
  ForcePath(bobs + CampaignFolder::Included);
  WriteFile(bobs + picture, "Ann's");
  // An hour old, so the picture looks like a leftover that no message needs. The save must keep
  // it, because files are still to come.
  std::filesystem::last_write_time(bobs + picture,
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  bob->Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Bob's"; });
  // Stores the subject but not the list, which he hasn't touched.
  ASSERT_TRUE(bob->Campaigns.SaveCampaign());
  EXPECT_TRUE(FileExists(bobs + picture));
  ask.Asked.clear();
  Bring(bobs, anns);
  EXPECT_EQ(workspace->Watch.Look(), Found::Taken);
  EXPECT_EQ(Campaign().Content.HeaderInfos.Subject, "Bob's");
  // Ann still has three people. Had Bob's save written his old list as well, it would be newer
  // than hers and would have replaced it.
  EXPECT_EQ(Campaign().Recipients.GetCount(), 3);
  Bring(anns, bobs);
  EXPECT_EQ(bob->Watch.Look(), Found::Taken);
  // The late list is taken after all, although he has saved in the meantime.
  EXPECT_EQ(bob->Campaign.Recipients.GetCount(), 3);
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(SyncedCampaign, WhatSomebodyHasWrittenOverUnseenIsAskedAbout) {
  ASSERT_TRUE(bob->Campaigns.NewCampaign(diskOfBob / "CampaignPath/Other/"));
  SaveMore();
  Bring(anns, bobs, [](const std::string &name) { return name == CampaignFile::Text; });
  ask.Answer(Modal::Yes); // "Go on without them"
  ASSERT_TRUE(bob->Campaigns.LoadCampaign(bobs));
  // The late file is the very one that he changes now, so his save replaces a text that he has
  // never seen.
  bob->Campaign.Content.SetText("Bob's");
  ASSERT_TRUE(bob->Campaigns.SaveCampaign());
  Bring(bobs, anns);
  // Neither version may win silently: Ann is asked, and until she decides her "Howdy" stays.
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(workspace->Watch.Look(), Found::Undecided);
  EXPECT_THAT(ask.Asked.back(), HasSubstr("was changed elsewhere"));
  EXPECT_EQ(Campaign().Content.GetText(), "Howdy");
}

TEST_F(SyncedCampaign, TheOpenOneTakesNoHalfOfASave) {
  SaveMore();
  Bring(anns, bobs, IsList);
  ask.Answer(Modal::No); // "Later"
  EXPECT_EQ(bob->Watch.Look(), Found::Undecided);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(CampaignFile::Recipients)));
  // The new text is already on the disk but isn't shown, since a message of one save with the list
  // of another would be a state that nobody has made.
  EXPECT_EQ(bob->Campaign.Content.GetText(), "Hello");
  Bring(anns, bobs);
  EXPECT_EQ(bob->Watch.Look(), Found::Taken);
  EXPECT_EQ(bob->Campaign.Content.GetText(), "Howdy");
  EXPECT_EQ(bob->Campaign.Recipients.GetCount(), 3);
}

TEST_F(SyncedCampaign, WhoTakesTheOtherVersionHearsWhatIsStillToCome) {
  SaveMore();
  bob->Campaign.Content.SetText("Bob's");
  Bring(anns, bobs, IsList);
  ask.Answer(Modal::No); // "Keep the other version"
  // Two questions follow each other: first whose version counts, then whether to wait for the list
  // that this version still lacks.
  ask.Answer(Modal::No); // "Later"
  EXPECT_EQ(bob->Watch.Look(), Found::Undecided);
  EXPECT_THAT(ask.Asked.back(), HasSubstr(CampaignFile::Recipients));
  // Waiting leaves his campaign untouched, even though he has already given his own version up.
  EXPECT_EQ(bob->Campaign.Recipients.GetCount(), 2);
  Bring(anns, bobs);
  // The first decision has to be repeated, because nothing was taken at that time. Now all files
  // are there and no second question follows.
  ask.Answer(Modal::No);
  EXPECT_EQ(bob->Watch.Look(), Found::Asked);
  EXPECT_EQ(bob->Campaign.Recipients.GetCount(), 3);
}

/// A tool may take a file away before it brings the next one.
TEST_F(SyncedCampaign, NoFileIsMissedThatIsStillToCome) {
  // With a source, the campaign also has the HTML files that the loop below takes away.
  Campaign().Content.SetSource("<p>Hello</p>");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  Bring(anns, bobs);
  ASSERT_EQ(bob->Watch.Look(), Found::Taken);
  const std::string id = bob->Campaign.Id;
  for (const char *file : {CampaignFile::Id, CampaignFile::Preferences, CampaignFile::Header, CampaignFile::Html,
                           CampaignFile::Included, CampaignFile::Text}) {
    SCOPED_TRACE(file);
    const std::string content = ReadFile(bobs + file);
    DeleteFile(bobs + file);
    // The same content written again gives the file a new time, so the look has a reason to read
    // the folder.
    WriteFile(bobs + CampaignFile::History, std::string(ReadFile(bobs + CampaignFile::History))); // something has come
    ask.Asked.clear();
    // Waiting comes first, as it leaves everything as it is. The same file is then asked about a
    // second time, which the two expected questions show.
    for (const int answer : {Modal::No, Modal::Yes}) { // "Later", "Go on without them"
      ask.Answer(answer);
      EXPECT_EQ(bob->Watch.Look(), answer == Modal::No ? Found::Undecided : Found::Taken);
    }
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(file), HasSubstr(file)));
    WriteFile(bobs + file, content);
    ask.Asked.clear();
    EXPECT_NE(bob->Watch.Look(), Found::Undecided);
    // Saving after the file is back must not ask, and must not store anything emptied by its
    // absence: id, message and both people are still there.
    EXPECT_TRUE(bob->Campaigns.SaveCampaign());
    EXPECT_THAT(ask.Asked, IsEmpty());
    EXPECT_EQ(bob->Campaign.Id, id);
    EXPECT_THAT(std::string(bob->Campaign.Content.GetSource()), HasSubstr("Hello"));
    EXPECT_EQ(bob->Campaign.Recipients.GetCount(), 2);
  }
}

TEST_F(SyncedCampaign, ALatePictureIsWaitedForAndBelongsToTheCampaign) {
  const std::string name = "Html/Included/new.png";
  const auto isPicture = [&](const std::string &file) { return file == name; };
  // The URL lies in Bob's folder, so this also tells that the path was rewritten from Ann's.
  const auto isShown = [&] { return bob->Campaign.Content.ObjList().contains(FileUrl(bobs + name)); };
  Campaign().Content.SetSource("<img src=\"" + FileUrl(CopyFile2Campaign(anns, "new.png", "picture")) + "\">");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  Bring(anns, bobs, isPicture);
  DeleteFile(bobs + CampaignFile::Rules);
  // Two files are missing, but the question below names just the picture. The missing rules alone
  // are nothing to wait for.
  EXPECT_THAT(MissingFiles(bobs), ElementsAre(CampaignFile::Rules, name));
  ask.Answer(Modal::No); // "Later"
  EXPECT_EQ(bob->Watch.Look(), Found::Undecided);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(name)));
  EXPECT_FALSE(isShown());
  // From here on the background watch has to notice the arriving picture, as no look is called any
  // more.
  bob->Watch.Start([] { return true; });
  Bring(anns, bobs);
  EXPECT_TRUE(WaitUntil(isShown));

  DeleteFile(bobs + name);
  ask.Answer(Modal::Yes); // "Go on without them"
  ASSERT_TRUE(bob->Campaigns.LoadCampaign(bobs));
  // The message goes on naming the missing picture, so it shows as soon as the file arrives.
  // Dropping it would lose it at the next save.
  EXPECT_TRUE(isShown());
}

/// The campaigns lie on a share.
class AbsentShare : public TWorkspaceOnDisk {
protected:
  void SetUp() override {
    // Mounting needs rights that not every machine grants. The skip leaves SetUp, and the test
    // itself doesn't run.
    if (!TShare::IsPossible()) GTEST_SKIP() << "may not mount";
    // Mounted where the campaigns lie, so `Folder(...)` leads onto the share while it is there and
    // into an empty local folder while it is away.
    share.emplace(disk / "CampaignPath/");
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Winter")));
    QObject::connect(&workspace->Watch, &TCampaignWatch::NoticeChanged,
                     [this](const QString &notice) { notices.push_back(notice.toStdString()); });
    Campaign().Content.SetText("Unsaved");
    // Every test here starts with an unsaved text and a share that has gone.
    share->Leave();
  }
  std::optional<TShare> share;
  std::vector<std::string> notices;
};

TEST_F(AbsentShare, ASaveWaitsAndLosesNothing) {
  // Each attempt to save is answered with the message, while the lasting notice appears once.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(Campaigns().SaveCampaign());
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("can't be reached"), HasSubstr("can't be reached")));
  EXPECT_THAT(notices, ElementsAre(HasSubstr("Winter"))) << "said once";
  EXPECT_TRUE(Campaign().IsDirty());
  ask.Answer(Modal::No); // the changes needn't be saved
  EXPECT_FALSE(Campaigns().NewCampaign(Folder("Winter (1)")));
  // Nothing may be written into the local folder that is left in the share's place. It would be
  // hidden as soon as the share is back.
  EXPECT_TRUE(std::filesystem::is_empty(disk / "CampaignPath"));
  share->Return();
  EXPECT_TRUE(Campaigns().SaveCampaign());
  // An empty notice takes the earlier one away.
  EXPECT_EQ(notices.back(), "");
  EXPECT_EQ(ReadFile(Folder("Winter") + CampaignFile::Text), "Unsaved");
}

TEST_F(AbsentShare, WhatCouldntBeSavedOutlivesTheProgramAtOnce) {
  EXPECT_FALSE(Campaigns().SaveCampaign());
  // The copy on this computer is written in the background, so the program may end once that is
  // done.
  ASSERT_TRUE(WaitUntil([&] { return !Campaigns().Unsaved().IsWriting(); }));
  // Ends the program without the questions of a proper close. The new one gets the same settings
  // and so finds the kept changes.
  workspace.reset();
  share->Return();
  workspace.emplace(settings, ask, dialogs);
  ASSERT_TRUE(workspace->CheckWorkFolders());
  ask.Answer(Modal::Yes); // "Restore the changes"
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Winter")));
  EXPECT_EQ(Campaign().Content.GetText(), "Unsaved");
}

TEST_F(AbsentShare, WhoLeavesFindsTheChangesTheNextTime) {
  ask.Answer(Modal::Yes); // "Keep them for later"
  ASSERT_TRUE(Campaigns().DirtyWork());
  // Closes the campaign in the running program, so that loading has to go to the kept changes.
  Campaigns().ForgetOpen();
  share->Return();
  ask.Answer(Modal::Yes); // "Restore the changes"
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Winter")));
  EXPECT_EQ(Campaign().Content.GetText(), "Unsaved");
  // What was restored isn't in the campaign's folder yet, so it still counts as unsaved.
  EXPECT_TRUE(Campaign().IsDirty());
}

TEST_F(AbsentShare, ACampaignThatWasRenamedMeanwhileIsFoundWithItsPictures) {
  share->Return();
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // A copy with the same ids, so an id alone doesn't tell which folder is the renamed one. The
  // question has to name `Summer` and not `Autumn`.
  CopyTree(Folder("Winter"), Folder("Autumn")); // has its ids
  // Added after the save, so just the unsaved message names it. It has to be found in the renamed
  // folder.
  const std::string picture = CopyFile2Campaign(Folder("Winter"), "new.png", "picture");
  Campaign().Content.SetSource("<img src=\"" + FileUrl(picture) + "\">");
  share->Leave();
  // Renamed on the server while the share is away, so the program can't watch it happen.
  std::filesystem::rename(share->Server() + "Winter", share->Server() + "Summer");
  share->Return();
  ask.Answer(Modal::No); // "New campaign with my version"
  ask.AnswerText("Mine");
  EXPECT_EQ(workspace->Watch.Look(), Found::Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(Folder("Summer"))));
  EXPECT_EQ(ReadFile(Folder("Mine") + "Html/Included/new.png"), "picture");
}

TEST_F(AbsentShare, WhatASendHasDoneIsStoredWhenItIsBack) {
  workspace->Recipients.ImportText("Email\r\na@x.example\r\nb@x.example\r\n");
  Campaign().Reached.SetState(Campaign().Recipients.Get(0), SentState::Sent);
  // The failure comes back as a text, and the campaign stays unsaved, so the sent state isn't
  // taken as stored.
  EXPECT_THAT(StoreSending(*workspace, true), HasSubstr("can't be reached"));
  EXPECT_TRUE(Campaign().IsDirty());
  EXPECT_TRUE(std::filesystem::is_empty(disk / "CampaignPath"));
  share->Return();
  // Lets the program see that the share is back.
  workspace->Watch.Look();
  EXPECT_TRUE(Campaigns().SaveCampaign());
  // Read from the disk by a second document. If the sent state were missing there, the next send
  // would reach this person again.
  TCampaignDocument stored;
  stored.Load(Folder("Winter"));
  PrepareRecipients(stored);
  EXPECT_EQ(stored.Reached.Count(), 1);
}

// Hours pass while a campaign is being sent or waits for its time, and its folder belongs to others too: they rename it,
// delete it, save another text or other people. Nobody gets the message twice, nobody is left out, and their work stays.
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/ListChange.h"
#include "recipients/PastedRows.h"
#include "sending/PlannedSend.h"
#include "sending/ReachedTwice.h"
#include "sending/SentFlags.h"
#include "workspace/CampaignList.h"
#include "workspace/CampaignWatch.h"
#include "workspace/sending/SendFixture.h"
#include <filesystem>
#include <set>
#include <thread>

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

/// As a tool does that copies folders between computers: where both have changed a file, the second one is kept beside it.
static void Synchronise(const std::filesystem::path &one, const std::filesystem::path &other) {
  using std::filesystem::copy_options;
  // Both directions are needed for the two sides to end up alike. Say a file holds A in `one` and
  // B in `other`: the first pass keeps B beside it in `other` and puts A in its place, and the
  // second pass finds A equal and takes the file with B back to `one`. So the version of `one`
  // wins the name, and the order of the arguments decides whose work becomes the conflicted copy.
  for (const auto &[from, to] : {std::pair(one, other), std::pair(other, one)})
    for (const auto &entry : std::filesystem::recursive_directory_iterator(from)) {
      const std::filesystem::path target = to / entry.path().lexically_relative(from);
      if (entry.is_directory()) {
        // The iterator gives a folder before what is in it, so the copies below find their parent
        // folder in place.
        std::filesystem::create_directories(target);
      } else if (!std::filesystem::exists(target)) {
        std::filesystem::copy_file(entry.path(), target);
      } else if (ReadFile(entry.path()) != ReadFile(target)) {
        // "Recipients.txt" becomes "Recipients (conflicted copy).txt", a name that a test below
        // looks for.
        const std::string beside = target.stem().string() + " (conflicted copy)" + target.extension().string();
        // Must come before the next copy, which overwrites the target and would lose the other
        // side's version.
        std::filesystem::copy_file(target, target.parent_path() / beside, copy_options::overwrite_existing);
        std::filesystem::copy_file(entry.path(), target, copy_options::overwrite_existing);
      }
    }
}

// Fixture for sends that are disturbed. A test registers a change with After, AfterAsPerson or
// WhenWaiting and then calls Send, during which the change runs. AsColleague opens a second
// workspace on the same folder and saves what it did there. Both workspaces share `ask`, so
// questions to the colleague and to the sender land in one list, and tests that compare the whole
// list clear it first.
class SharedCampaign : public SendSession {
protected:
  /// Does it once, when so many have the message.
  void After(size_t mails, std::function<void()> change) {
    // The message being handled isn't in Mails() yet, hence the + 1: After(37, ...) runs when 36
    // are stored and the 37th has come in, before that one is answered. The comparison is for
    // equality, so the change doesn't run again as the count grows.
    server.OnMessage = [this, mails, change = std::move(change)](const TMailServer::TMail &) {
      if (server.Mails().size() + 1 == mails) change();
      return "";
    };
  }
  /// The same in the program's own thread, as people do it.
  void AfterAsPerson(size_t mails, std::function<void()> change) {
    server.OnMessage = [](const TMailServer::TMail &) { // so that the progress is told in time
      std::this_thread::sleep_for(std::chrono::milliseconds(3));
      return "";
    };
    // Progress can be told after several messages at once, so the count is compared with >= and a
    // flag keeps it to one run. The flag is set before `change` is called: if the change itself
    // lets further progress signals through, they find it set.
    QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged,
                     [this, mails, change = std::move(change), isDone = false]() mutable {
                       if (server.Mails().size() >= mails && !std::exchange(isDone, true)) change();
                     });
  }
  // The connection stays for the life of the session, so the change runs again whenever a later
  // send of the same test starts waiting.
  void WhenWaiting(std::function<void()> change) {
    QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [change = std::move(change)](SendStage stage) {
      if (stage == SendStage::Waiting) change();
    });
  }
  /// Another program has the campaign open too.
  void AsColleague(const std::function<void(TWorkspace &colleague)> &work) {
    // A failed ASSERT leaves just this helper and not the test, which goes on. The colleague is
    // closed on return, so what `work` has done lasts through the save below.
    TWorkspace colleague(settings, ask, dialogs);
    ASSERT_TRUE(colleague.Campaigns.Open(Folder()));
    work(colleague);
    colleague.Campaign.SetDirty(true);
    ASSERT_TRUE(colleague.Campaigns.SaveCampaign());
  }
  // Both numbers are needed: if one of 300 got it twice and another was left out, there would
  // still be 300 messages but 299 different addresses.
  void EverybodyHasItOnce(int people) {
    const std::vector<std::string> reached = server.Reached();
    EXPECT_THAT(reached, SizeIs(people));
    EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), people);
  }
  static constexpr const char *Sale =
      "Garden chairs and parasols at half price: our summer sale begins on Monday the 6th of July.";
  /// To one of the same people, in a campaign of his own.
  void WriteNearlyTheSame(TWorkspace &colleague) {
    colleague.Program.CheckList = 0;
    colleague.Sending.OthersPatience = {};
    EXPECT_TRUE(colleague.CheckWorkFolders());
    EXPECT_TRUE(colleague.Campaigns.NewCampaign(Other()));
    // The header is copied first and the subject set afterwards, as the copy would overwrite it.
    // The rest of the header, such as it is in the first campaign, is the same in both.
    colleague.Campaign.Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos = campaign().Content.HeaderInfos;
      message.HeaderInfos.Subject = "Summer sale";
    });
    // The colleague's messages go out by the same test server, so the two sends can be compared
    // there.
    colleague.Campaign.ChangePreferences(
        [&](TCampaignPreferences &preferences) { preferences.Smtp = campaign().Preferences.Smtp; });
    // Gives "Garden chairs and parasols for half the price! our summer sale begins on Monday, 6th
    // of July.": other words in two places, and the rest as in Sale. It has to differ, since equal
    // texts would not test the comparison of similar ones.
    const std::string text = Replace(Replace(Sale, "at half price:", "for half the price!"), "Monday the", "Monday,");
    colleague.Campaign.Content.SetBoth("<p>" + text + "</p>", text);
    // The return value counts people, so the heading line isn't in it.
    EXPECT_EQ(colleague.Recipients.ImportText("Email\r\nA0@x.example\r\n"), 1);
  }
  // Sends as the colleague and returns the text with which the send ended, or "never ended" if the
  // wait ran out. `ask.Asked` is emptied first, so that callers can compare it with exactly what
  // this one send asked.
  std::string SendAs(TWorkspace &colleague) {
    ask.Asked.clear();
    std::optional<std::string> end;
    // Connected before the send starts, so that an end told during the call itself isn't missed.
    const auto connection =
        QObject::connect(&colleague.Sending, &TSendSession::Ended, [&](const std::string &told) { end = told; });
    colleague.Sending.DoSendCampaign(false);
    EXPECT_TRUE(WaitUntil([&] { return end.has_value(); }));
    // The slot writes to a local variable. Without this, a second send by the same colleague would
    // write to one that no longer exists.
    QObject::disconnect(connection);
    return end.value_or("never ended");
  }
  std::string Stored(const char *file) const { return Stored(Folder(), file); }
  // The parts are simply joined, so `folder` has to end with a slash, as Other() does.
  static std::string Stored(const std::string &folder, const char *file) { return ReadFile(folder + file); }
  std::string Other() const { return disk / "CampaignPath/Summer/"; }
};

// The folder gets another name while the 37th of 300 messages is being received. Folder() keeps
// giving the former path, whereas campaign().Folder follows the move, which is why both are looked
// at.
TEST_F(SharedCampaign, ARenamedCampaignKnowsWhomTheSendHasReached) {
  MakeList(300);
  After(37, [this] { std::filesystem::rename(Folder(), Other()); });
  EXPECT_EQ(Send(), "OK") << "it goes on";
  EXPECT_FALSE(DirectoryExists(Folder())) << "nobody makes it anew";
  EXPECT_EQ(campaign().Folder, Other());
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("\"Summer\"")));
  EXPECT_EQ(campaign().SentCount(), 300);
  // The journal has one line for each person reached. 300 lines in the renamed folder mean that
  // those from before the move came along and the later ones were added to the same file.
  EXPECT_EQ(std::ranges::count(Stored(Other(), CampaignFile::Journal), '\n'), 300);
  EXPECT_EQ(Send(), "") << "nobody is left";
  EverybodyHasItOnce(300);
}

// Unlike a renamed folder, a deleted one stops the send. The campaign is then read from disk
// again, so the count compared with the server comes from what was saved, and a second send has to
// reach exactly the rest.
TEST_F(SharedCampaign, ADeletedCampaignIsSavedAnewWithThoseWhoHaveIt) {
  MakeList(300);
  After(37, [this] { std::filesystem::remove_all(Folder()); });
  EXPECT_NE(Send(), "OK");
  // Passes a copy of the path, because loading changes the very campaign that the path belongs to.
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(std::string(campaign().Folder))) << "the disk knows them";
  EXPECT_EQ(campaign().SentCount(), static_cast<int>(server.Mails().size()));
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EverybodyHasItOnce(300);
}

TEST_F(SharedCampaign, NothingIsLeftOfACampaignThatAToolDeletesDuringItsSend) {
  MakeList(100);
  After(37, [this] { // not the marks of the program that has it open
    // Names with a leading dot are left, so the folder itself still exists after the tool has been
    // there. The last checks show that the program then gives the campaign another folder and that
    // the former one, with its marks, is gone.
    for (const auto &entry : std::filesystem::directory_iterator(Folder()))
      if (!entry.path().filename().string().starts_with('.')) std::filesystem::remove_all(entry);
  });
  const std::string former = Folder();
  Send();
  EXPECT_NE(campaign().Folder, former);
  EXPECT_FALSE(DirectoryExists(former));
  EXPECT_EQ(campaign().SentCount(), static_cast<int>(server.Mails().size()));
}

/// It takes a while for that, and brings back what others write meanwhile.
TEST_F(SharedCampaign, ACampaignThatAToolIsStillDeletingIsKeptWithThoseWhoHaveIt) {
  // Two stages: at the 37th message only the Html folder is missing, and after the send most of
  // the other files go as well. In between, the program must not write the campaign back into the
  // folder.
  MakeList(100);
  std::string settings;
  After(37, [&] {
    DelTree(Folder() + "Html");
    // Read at the moment of the deletion and compared after the send: if the file were saved at
    // the end of the send, it would differ. The changes stay in memory instead, so the campaign is
    // still dirty.
    settings = Stored(CampaignFile::Preferences);
  });
  EXPECT_EQ(Send(), "OK");
  EXPECT_EQ(Stored(CampaignFile::Preferences), settings);
  EXPECT_TRUE(campaign().IsDirty());
  for (const char *file : {CampaignFile::Id, CampaignFile::Text, CampaignFile::Recipients, CampaignFile::Header})
    DeleteFile(Folder() + file);
  // Answers are laid ready before the call that asks, here the look at the folder two lines below.
  ask.Answer(Modal::Yes); // keep it under another name
  ask.AnswerText("Kept");
  workspace->Watch.Look(TCampaignWatch::Purpose::Write);
  EXPECT_EQ(campaign().Name(), "Kept") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(campaign().SentCount(), 100);
  EXPECT_EQ(Send(), "") << "nobody is left";
}

// At 30 of 100 the colleague saves another text and changes the last person. The end of the send
// then has to add its own results to the files without putting its older text and list over them.
TEST_F(SharedCampaign, TheEndOfASendAsksNothingAndLeavesTheOthersWork) {
  MakeList(100);
  AfterAsPerson(30, [this] {
    AsColleague([](TWorkspace &colleague) {
      colleague.Campaign.Content.SetText("Corrected, {Name}");
      colleague.Recipients.SetCell(colleague.Campaign.Recipients.Get(99), 1, "Corrected name");
    });
  });
  ask.Asked.clear();
  EXPECT_EQ(Send(), "OK");
  // Since sender and colleague share `ask`, exactly one entry proves two things: the colleague was
  // told, and the sender was asked nothing.
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("too late for this send"))) << "the colleague is told";
  EXPECT_FALSE(campaign().IsDirty()) << "no person has changed anything here";
  EXPECT_THAT(Stored(CampaignFile::Text), HasSubstr("Corrected"));
  EXPECT_THAT(Stored(CampaignFile::Recipients), HasSubstr("Corrected name"));
  EXPECT_THAT(Stored(CampaignFile::History), HasSubstr("100 messages sent"));
  // Opened anew, so that the marks and the count are those on the disk and not those still in
  // memory.
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_EQ(campaign().Preferences.SendCount, 100);
  EXPECT_EQ(Send(), "") << "nobody is left";
  EverybodyHasItOnce(100);
}

TEST_F(SharedCampaign, WhomAnotherComputerMayHaveReachedIsNamed) {
  MakeList(4);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  MakeRecordFolder(campaign().RecordPlaces());
  // The key comes with a space before it, so several can be strung together in one line of the
  // record.
  const auto key = [this](int person) { return " " + KeyOfAddress(Address(person), list()); };
  // A record as another computer would have left it. Its first list names three people and the
  // next line names one of them again, so 3 - 1 = 2 are in doubt, Address(1) and Address(2). The
  // fourth person isn't mentioned.
  WriteFile(campaign().RecordPlaces().Shared + "1-2.sent",
            "sent 1 1-2 another-computer start letter\na" + key(0) + key(1) + key(2) + "\n?" + key(0) + "\n+\n");
  // No leaves the two in doubt counted as reached, so the count is 3. The Yes further down frees
  // them and the count falls to 1; the send then goes to these two and the fourth person, which
  // makes 3 messages.
  ask.Answer(Modal::No);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(std::string(campaign().Folder)));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Perhaps 2 recipients have got it"));
  EXPECT_THAT(ask.Asked.back(), HasSubstr(Address(1)));
  EXPECT_EQ(campaign().SentCount(), 3);
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(std::string(campaign().Folder)));
  EXPECT_EQ(campaign().SentCount(), 1);
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(3));
}

/// A tool copies the folder between two computers, and comes too late.
TEST_F(SharedCampaign, WhoGotItTwiceFromTwoCopiesOfTheFolderIsNamedOnBothComputers) {
  MakeList(4);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TTemporaryFolder elsewhere;
  // The settings of the second computer are a local variable, while the workspace belongs to the
  // fixture. The loop at the end starts the workspace with the usual settings again, so it doesn't
  // outlive these.
  TSettings colleague(elsewhere / "settings");
  StoreFolders(colleague, elsewhere);
  const std::string campaigns = disk / "CampaignPath/", copies = elsewhere / "CampaignPath/";
  // The copy is made before the first send, so the second computer knows nothing of it.
  Synchronise(campaigns, copies);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  workspace.reset();

  Start(colleague);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(copies + "Spring/")) << testing::PrintToString(ask.Asked);
  // The limit makes the second send stop after two people: 4 + 2 = 6 messages, and Address(0) and
  // Address(1) have it twice.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 2; });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_THAT(server.Mails(), SizeIs(6));
  // The first computer's files take the usual names, and what differs from the second one is kept
  // as a conflicted copy in both places.
  Synchronise(campaigns, copies);
  const auto names = AllOf(HasSubstr("2 recipients have got"), HasSubstr(Address(0)), HasSubstr(Address(1)),
                           Not(HasSubstr(Address(2))));
  ask.Asked.clear();
  ask.Answer(Modal::No); // his own limit is given up
  workspace->Watch.Start([] { return true; });
  // Waits for two messages: that the campaign was changed elsewhere, and who got it twice.
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > 1; }));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("was changed elsewhere"), names));
  EXPECT_EQ(campaign().SentCount(), 4);

  // The first round is the first computer, which hasn't yet named these people and has to. In the
  // second round it has told them and keeps silent about them, but the conflicted copy is
  // mentioned both times, as that file is still there.
  for (const bool isTold : {false, true}) {
    workspace.reset();
    Start();
    ask.Asked.clear();
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(campaigns + "Spring/"));
    TellReachedTwice(*workspace, FindReachedTwice({campaigns}, campaign().Id));
    if (isTold) EXPECT_THAT(ask.Asked, Not(Contains(names)));
    else EXPECT_THAT(ask.Asked, Contains(names));
    EXPECT_THAT(ask.Asked, Contains(HasSubstr("Recipients (conflicted copy).txt")));
    EXPECT_THAT(Stored(CampaignFile::History),
                HasSubstr("2 recipients got the message twice\r\n\t\t\t\t" + Address(0) + "\r\n\t\t\t\t" + Address(1)));
  }
  EXPECT_EQ(Send(), "") << "nobody is left";
}

/// Somebody has copied the campaign, and a colleague sends the copy. The same computer sends one after the other.
TEST_F(SharedCampaign, WhoGotItTwiceByACopyFromAnotherComputerIsNamedOnce) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // Taken before the campaign is saved as a copy, because from then on the workspace holds the
  // copy.
  const std::string campaigns = disk / "CampaignPath/", original = Folder(), message = DigestOfMessage(*workspace);
  const auto look = [&] {
    ask.Asked.clear();
    TellReachedTwice(*workspace, FindReachedTwice({campaigns}, campaign().Id));
    return ask.Asked;
  };
  ask.AnswerText("Copy");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  const TRecordPlaces copy = campaign().RecordPlaces();
  MakeRecordFolder(copy);
  // Writes the record that a colleague's send of the copy would leave. It carries the digest of
  // the same message, so that it can be compared with the first campaign, and `known` may add a
  // line on the records its sender had already seen.
  const auto send = [&](const std::string &id, const std::string &known, int person) {
    WriteFile(copy.Shared + id + ".sent", "sent 1 " + id + " another-computer start - " + message + "\n" + known +
                                              "? " + KeyOfAddress(Address(person), list()) + "\n+\ne " + id + "\n");
  };
  const TRecordPlaces first = RecordPlacesOf(original, RecordIdOf(original));
  // This record says that its sender knew the first campaign's record in its present size, so
  // person 0 isn't reported. The spaces are taken out to make the sizes one word of the line.
  send("1-1", "= " + Replace(SizesOfRecord(first), " ", "") + "\n", 0); // he was asked, and wants that
  EXPECT_THAT(look(), IsEmpty());
  // Removed so that the next record, for person 1 and without the line on what was known, is
  // judged by itself.
  std::filesystem::remove(copy.Shared + "1-1.sent");
  send("1-2", "", 1);
  const auto names = AllOf(HasSubstr("1 recipient has got"), HasSubstr(Address(1)), Not(HasSubstr(Address(0))));
  EXPECT_THAT(look(), ElementsAre(names));
  // The same look once more: whoever has been named isn't named again, neither here nor from the
  // first campaign below.
  EXPECT_THAT(look(), IsEmpty());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(original));
  EXPECT_THAT(look(), IsEmpty()) << "the same people";
  for (const std::string &folder : {original, campaigns + "Copy/"})
    EXPECT_THAT(ReadFile(folder + CampaignFile::History),
                HasSubstr("1 recipient got the message twice\r\n\t\t\t\t" + Address(1)));
}

TEST_F(SharedCampaign, WhoGetsItOnceMoreFromACopyAsAPersonWantsIsntNamed) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string record = campaign().RecordPlaces().Shared;
  // Sends of one computer follow each other and aren't reported. Without another name in the
  // record the test would pass for that reason and not for the person's answer.
  for (const std::string &file : GetFiles(record, "*.sent")) // as if it came from there
    WriteFile(file, Replace(ReadFile(file), ThisComputer(), "another-computer"));
  ask.AnswerText("Copy");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  ask.Answer(Modal::Yes); // once more
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_THAT(server.Mails(), SizeIs(4));
  const TReachedTwice found = FindReachedTwice({disk / "CampaignPath/"}, campaign().Id);
  // Both records were found and compared, so the empty list of people comes from the answer and
  // not from a record overlooked.
  EXPECT_THAT(found.Records, SizeIs(2));
  EXPECT_THAT(found.People, IsEmpty());
}

// While the send waits, the first person gets another address, the second is deleted and one is
// added: 4 - 1 + 1 = 4 people. The message goes to the list as it is when the time comes.
TEST_F(SharedCampaign, AtThePlannedTimeThePeopleAreThoseOfTheList) {
  MakeList(4);
  WhenWaiting([this] {
    AsColleague([](TWorkspace &colleague) {
      TDataList &people = colleague.Campaign.Recipients;
      // Done before the deletion, which moves the later rows up and would make the indices point
      // to other people.
      colleague.Recipients.SetCell(people.Get(0), people.GetFieldByContent(ContentKind::Email), "new@x.example");
      people.Get(1).SetFlag(RowFlag::ToDelete, true);
      people.Rows().PackToDelete();
      colleague.Recipients.InsertLines(-1, {"late@x.example", {people.GetFieldByContent(ContentKind::Email)}});
    });
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(2), Address(3), "late@x.example", "new@x.example"));
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  EXPECT_THAT(SentFlags(), ElementsAre("1", "1", "1", "1"));
  // Two former addresses are named: the one that was replaced and the one that was deleted.
  EXPECT_THAT(campaign().History.ToText(),
              HasSubstr("2 recipients left out: blocked or deleted since then, perhaps at another address\r\n\t\t\t\t" +
                        Address(0) + "\r\n\t\t\t\t" + Address(1)));
}

TEST_F(SharedCampaign, WhoSendsWhatAColleagueHasPlannedIsAskedAndTheColleagueHearsOfIt) {
  MakeList(2);
  const auto sendAsColleague = [this] {
    AsColleague([this](TWorkspace &colleague) {
      EXPECT_TRUE(colleague.CheckWorkFolders());
      colleague.Program.CheckList = 0;
      colleague.Sending.OthersPatience = {};
      std::vector<std::string> ends;
      QObject::connect(&colleague.Sending, &TSendSession::Ended, [&](const std::string &end) { ends.push_back(end); });
      // The colleague first says No, which ends his send with no result, and then Yes, which
      // sends. The wait for Idle keeps the second attempt from starting while the first is still
      // ending.
      for (const int answer : {Modal::No, Modal::Yes}) {
        ask.Answer(answer);
        colleague.Sending.DoSendCampaign(false);
        EXPECT_THAT(ask.Asked, Contains(HasSubstr("already scheduled elsewhere")));
        EXPECT_TRUE(WaitUntil([&] { return colleague.Sending.Stage() == SendStage::Idle; }));
      }
      EXPECT_THAT(ends, ElementsAre("", "OK")) << testing::PrintToString(ask.Asked);
    });
    workspace->Sending.Abort();
  };
  // The timer lets the signal that reports the waiting stage return first. The colleague's whole
  // send and the call of Abort then run from the event loop and not from within that signal. The
  // local lambda may be captured by reference, as Send doesn't return before the session has
  // ended.
  WhenWaiting([&] { QTimer::singleShot(0, &workspace->Sending, sendAsColleague); });
  // The text differs from that of a plan that was simply called off, because the message has
  // meanwhile been sent by the colleague.
  EXPECT_EQ(Send(false, IncMinute(TDateTime::Now(), 60)), Loc("qsSendScheduledAbortedSent"));
  EverybodyHasItOnce(2);
  EXPECT_EQ(TextOfOthersPlan(campaign().RecordPlaces()), "");
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  EXPECT_THAT(SentFlags(), Each("1"));
  // The plan was for an hour later, so a date taken from it would lie in the future.
  EXPECT_LE(FirstSending(campaign().Preferences), TDateTime::Now()) << "not the time of the plan";
  EXPECT_THAT(campaign().History.ToText(), Not(HasSubstr("Nobody has received")));
}

/// Nobody is there to be asked when it leaves.
TEST_F(SharedCampaign, WhoSendsNearlyTheTextThatAColleagueHasPlannedIsAsked) {
  MakeList(2);
  Write(Sale);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const auto sendAsColleague = [this] {
    TWorkspace colleague(settings, ask, dialogs);
    WriteNearlyTheSame(colleague);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(SendAs(colleague), "");
    EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("already scheduled"), HasSubstr("Spring"))));
    TDataList &people = colleague.Campaign.Recipients;
    // With another address the two campaigns have nobody in common, and the same text is sent
    // without a question.
    colleague.Recipients.SetCell(people.Get(0), people.GetFieldByContent(ContentKind::Email), "other@x.example");
    EXPECT_EQ(SendAs(colleague), "OK");
    EXPECT_THAT(ask.Asked, IsEmpty()) << "nobody gets both";
    workspace->Sending.Abort();
  };
  WhenWaiting([&] { QTimer::singleShot(0, &workspace->Sending, sendAsColleague); });
  Send(false, IncMinute(TDateTime::Now(), 60));
}

TEST_F(SharedCampaign, WhoSendsNearlyTheTextThatIsJustLeavingIsAsked) {
  MakeList(300);
  Write(Sale);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Starts after 3 of 300, which leaves enough of the first send for the colleague's to fall into
  // it. Cancel stops the colleague alone; the first send ends with OK.
  AfterAsPerson(3, [this] {
    TWorkspace colleague(settings, ask, dialogs);
    WriteNearlyTheSame(colleague);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(SendAs(colleague), "");
    EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("nearly the same text"), HasSubstr("Spring"))));
  });
  EXPECT_EQ(Send(), "OK");
}

/// It brings the mark of his plan, but no lock.
TEST_F(SharedCampaign, WhatAColleagueHasPlannedIsKnownOverAToolThatCopiesTheFolder) {
  MakeList(1);
  const TRecordPlaces places = campaign().RecordPlaces();
  MakeRecordFolder(places);
  // The time stands in the name of the file, which is itself empty: whole seconds in UTC, so that
  // computers in different time zones read the same moment.
  const auto markOf = [&](TDateTime time) {
    return places.Shared + ".planned-" + std::to_string(LocalToUTC(time).Milliseconds() / 1000) + "-0";
  };
  const TDateTime time = IncSecond(TDateTime::Now(), 3);
  const std::string mark = markOf(time), former = markOf(IncMinute(time, -60));
  WriteFile(mark, "");
  WriteFile(former, "");
  // Asked twice, because the look also removes marks whose time has passed. The second answer
  // shows that the valid one survives it.
  for (int i = 0; i < 2; ++i) EXPECT_THAT(TextOfOthersPlan(places), HasSubstr("already scheduled elsewhere"));
  EXPECT_TRUE(FileExists(mark));
  EXPECT_FALSE(FileExists(former)) << "it has passed";
  workspace->Sending.OthersStart = std::chrono::seconds(2);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(false, time), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("already scheduled elsewhere")));
  // The colleague's mark has the same time as this send, so the start is put off by OthersStart,
  // here two seconds. The test asks for one of them.
  EXPECT_GE(TDateTime::Now(), IncSecond(time, 1)) << "neither would see that the other has begun";
}

/// The tool brings what others have sent some moments after it.
TEST_F(SharedCampaign, AMachineThatWakesAfterItsTimeFirstHearsOfItsColleagues) {
  // Three cases: without colleagues a missed time stays as it is; with one, a start that is two
  // minutes late is put off to 120 seconds from now; and a time that hasn't been missed isn't
  // moved.
  const TRecordPlaces places = campaign().RecordPlaces();
  const std::chrono::seconds start(120);
  const TDateTime now = TDateTime::Now(), slept = IncMinute(now, -2);
  EXPECT_EQ(MayBeginAt(places, slept, start), slept) << "there are none";
  { const TSendRecord send(places, ""); }
  // The block above has left a record of this computer. Under another computer's name it stands
  // for a colleague, whom the next call then makes known.
  for (const std::string &file : GetFiles(places.Shared, "*.sent"))
    WriteFile(file, Replace(ReadFile(file), ThisComputer(), "another-computer"));
  KnowComputersOf(places);
  EXPECT_GE(MayBeginAt(places, slept, start), IncSecond(now, start.count()));
  EXPECT_EQ(MayBeginAt(places, now, start), now);
}

/// A colleague calls off his own send to them, or says that somebody in doubt shall get it again.
TEST_F(SharedCampaign, WhoIsFreedWhileTheChecklistIsOpenWaitsForTheNextSend) {
  workspace->Program.CheckList = 1;
  windows.WhileChecklistIsOpen = [this] { EXPECT_TRUE(workspace->Recipients.FreePeople(std::vector{Address(0)})); };
  MakeList(3);
  // He counts as reached when the send begins and is freed while the checklist is open. The send
  // keeps to the people it began with, so he gets nothing now and stays unmarked for the next one.
  campaign().Reached.SetState(list().Get(0), SentState::Sent);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(1), Address(2)));
  EXPECT_THAT(SentFlags(), ElementsAre("", "1", "1"));
}

TEST_F(SharedCampaign, WhoIsFreedWhileASendIsPlannedIsNamed) {
  MakeList(3);
  campaign().Reached.SetState(list().Get(0), SentState::Sent);
  // The same as with the checklist, but here nobody may be watching when the send starts, so the
  // history has to name him.
  WhenWaiting([this] { EXPECT_TRUE(workspace->Recipients.FreePeople(std::vector{Address(0)})); });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(1), Address(2)));
  EXPECT_THAT(SentFlags(), ElementsAre("", "1", "1"));
  EXPECT_THAT(campaign().History.ToText(),
              HasSubstr("1 recipient is still waiting: he wasn't part of this send when it was scheduled\r\n\t\t\t\t" +
                        Address(0)));
}

/// The shop has entered him anew since the send was planned.
TEST_F(SharedCampaign, WhoSaysNoAtAnotherAddressWhileASendIsPlannedWaits) {
  const std::string header = "Email\tName\tTéléphone\n", luc = "Luc Blanc\t0612345602\n";
  const auto import = [&](const std::string &text) { workspace->Recipients.ImportText(header + text); };
  import("a@x.example\tAnn Roy\t0612345601\nold@x.example\t" + luc);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  TrackingAndEmailsDBClear(campaign());
  campaign().Content.SetText("Other news");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  WhenWaiting([&] {
    AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {"old@x.example"});
    AsColleague([&](TWorkspace &colleague) {
      TDataList &people = colleague.Campaign.Recipients;
      colleague.Recipients.SetCell(people.Get(1), people.GetFieldByContent(ContentKind::Email), "new@x.example");
    });
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example", "a@x.example", "old@x.example"));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("new@x.example"));
}

TEST_F(SharedCampaign, WhomAnOldListHasLostIsNamedAtThePlannedTime) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const std::string old = disk / "old.txt", present = Folder() + CampaignFile::Recipients;
  const auto put = [](const std::string &from, const std::string &to) { // with its time, as a backup does
    std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing);
    // The restored list gets its old time back, so it is older than the file it replaces. The
    // program has to notice the change although the file isn't newer.
    std::filesystem::last_write_time(to, std::filesystem::last_write_time(from));
  };
  put(present, old);
  MakeList(4);
  // Puts the list of two in place of the list of four during the wait, so Address(2) and
  // Address(3) are left out and named.
  WhenWaiting([&] { put(old, present); });
  ask.Asked.clear();
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK");
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1)));
  EXPECT_THAT(Stored(CampaignFile::History),
              HasSubstr("2 recipients left out: blocked or deleted since then, perhaps at another address\r\n\t\t\t\t" +
                        Address(2) + "\r\n\t\t\t\t" + Address(3)));
  EXPECT_EQ(workspace->Sending.View().Faults.All(), 2) << "as people see it beside the progress";
}

TEST_F(SharedCampaign, APlannedSendFollowsItsFolder) {
  MakeList(2);
  // The attachment is given by its full path inside the folder. After the rename that path no
  // longer exists, so the send can succeed only if it is adjusted too.
  const std::string attached = Folder() + CampaignFolder::Attached + "a.pdf";
  WriteFile(attached, "x");
  campaign().Content.Change([&](TMessageRecords &message) { message.Attachments = {attached}; });
  WhenWaiting([this] {
    // The colleague comes before the rename, since AsColleague opens the campaign at its former
    // path.
    AsColleague([](TWorkspace &colleague) {
      TDataList &people = colleague.Campaign.Recipients;
      colleague.Recipients.InsertLines(-1, {"late@x.example", {people.GetFieldByContent(ContentKind::Email)}});
    });
    std::filesystem::rename(Folder(), Other());
    // Drops what the colleague was told when saving, so that the check after the send covers the
    // time from the rename on.
    ask.Asked.clear();
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK");
  EXPECT_THAT(ask.Asked, IsEmpty()) << "nobody may be there";
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1), "late@x.example"));
  EXPECT_EQ(campaign().Folder, Other());
}

TEST_F(SharedCampaign, NoTextLeavesThatIsntTheCampaignsAnyMore) {
  MakeList(2);
  WhenWaiting(
      [this] { AsColleague([](TWorkspace &colleague) { colleague.Campaign.Content.SetText("Corrected, {Name}"); }); });
  // With No the plan is given up: no message leaves, and the colleague's text stays on the disk.
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), Loc("qsSendScheduledAborted"));
  EXPECT_THAT(server.Mails(), IsEmpty());
  EXPECT_THAT(Stored(CampaignFile::Text), HasSubstr("Corrected"));

  // The change registered above is still connected and runs first, as slots are called in the
  // order of their connection. It saves "Corrected", and this one then saves "Corrected twice",
  // which is the text that has to leave.
  const auto again = QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [this](SendStage stage) {
    if (stage == SendStage::Waiting)
      AsColleague([](TWorkspace &colleague) { colleague.Campaign.Content.SetText("Corrected twice, {Name}"); });
  });
  ask.Answer(Modal::Yes);
  Send(false, IncSecond(TDateTime::Now(), 2));
  // The result of Send isn't looked at, so the wait is for what counts: the session is idle and
  // both messages have arrived.
  EXPECT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle && server.Mails().size() == 2; }));
  QObject::disconnect(again);
  for (const TMailServer::TMail &mail : server.Mails()) EXPECT_THAT(mail.Text, HasSubstr("Corrected twice, N"));
}

TEST_F(SharedCampaign, WhoDeletesPeopleDuringAColleaguesSendHearsHowToLeaveThemOut) {
  MakeList(100);
  AfterAsPerson(10, [this] {
    AsColleague([](TWorkspace &colleague) {
      // The last of 100 is deleted after ten messages, so he hasn't had his turn yet. The
      // colleague hears of one person at a former address and not, as after a correction of the
      // text, that it is too late.
      colleague.Campaign.Recipients.Get(99).SetFlag(RowFlag::ToDelete, true);
      colleague.Campaign.Recipients.Rows().PackToDelete();
    });
  });
  ask.Asked.clear();
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("at the former address: 1."), Not(HasSubstr("too late")))));
}

TEST_F(SharedCampaign, WhoCorrectsWhatAColleagueHasPlannedHearsThatItWaitsForAnAnswer) {
  MakeList(2);
  const auto correct = [this] {
    // Two saves by colleagues: a new address for tests leaves the message as it is and tells
    // nothing, while another text makes the plan depend on an answer at the computer that made it.
    ask.Asked.clear();
    AsColleague([](TWorkspace &colleague) {
      colleague.Campaign.ChangePreferences(
          [](TCampaignPreferences &settings) { settings.TestEmails = "me@x.example"; });
    });
    EXPECT_THAT(ask.Asked, IsEmpty()) << "the same message";
    AsColleague([](TWorkspace &colleague) { colleague.Campaign.Content.SetText("Corrected, {Name}"); });
    EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("already scheduled"), HasSubstr("has to be confirmed there"))));
    workspace->Sending.Abort();
  };
  WhenWaiting([&] { QTimer::singleShot(0, &workspace->Sending, correct); });
  EXPECT_EQ(Send(false, IncMinute(TDateTime::Now(), 60)), Loc("qsSendScheduledAborted"));
}

/// Somebody may look at a colleague's campaigns, and has others of his own.
TEST_F(SharedCampaign, NobodySendsWhileWhoUnsubscribesCantBeWrittenDown) {
  MakeList(1);
  const std::string &lists = workspace->Folders.Blacklists;
  // A folder that has the name of the file to be tried makes writing it fail, whatever rights the
  // account has.
  ForcePath(lists + "QV.txt/"); // nothing can be tried there
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(LocFormat("qsListsReadOnly", lists))));
  EXPECT_THAT(server.Mails(), IsEmpty());
}

TEST_F(SharedCampaign, AVersionCountsItsOwnPeople) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("Version");
  ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion());
  list().Get(0).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  campaign().SetDirty(true);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Folder() is still the first campaign, which keeps its 3, while the version has lost one of its
  // people and counts 2.
  EXPECT_EQ(SummaryOf(Folder()).SendCount, 3);
  EXPECT_EQ(SummaryOf(campaign().Folder).SendCount, 2);
}

TEST_F(SharedCampaign, APlannedSendIsRememberedUntilSomebodyHasAnswered) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // The plan is an hour overdue and is kept in the settings, which outlive the workspace closed in
  // the next line.
  RememberPlannedSend(settings, {Folder(), IncMinute(TDateTime::Now(), -60), campaign().Preferences.CampaignId});
  workspace.reset();
  const std::string elsewhere = disk / "Spring";
  std::filesystem::rename(Folder(), elsewhere); // the share isn't there yet
  Start();
  // Two starts with the folder out of reach: the question comes both times, so neither the missing
  // folder nor the No makes the program forget the plan.
  for (int start = 0; start < 2; ++start) {
    ask.Answer(Modal::No); // ask again
    workspace->Campaigns.RecallPlannedSends();
    EXPECT_THAT(ask.Asked.back(), HasSubstr("\"Spring\""));
  }
  // The folder returns under a name that differs from the remembered one, so the path alone
  // doesn't lead to it; the campaign's id was remembered with it. After the Yes it is sent from
  // there and the plan is forgotten.
  std::filesystem::rename(elsewhere, Other());
  ask.Answer(Modal::Yes);
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle; }));
  EXPECT_THAT(server.Mails(), SizeIs(2));
  EXPECT_EQ(campaign().Folder, Other());
  EXPECT_THAT(PlannedSends(settings), IsEmpty());
}

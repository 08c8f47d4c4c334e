// What the program shows of its sessions at the platform, and what becomes of their people.
#include "routing/RoutingSessions.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/RecordFile.h"
#include "peers/RawServer.h"
#include "routing/NotedSessions.h"
#include "routing/OpenSessions.h"
#include "routing/RoutingServer.h"
#include "routing/ScriptedPlatform.h"
#include "routing/SessionPeople.h"
#include "routing/SessionTexts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/WorkFolder.h"
#include "support/TemporaryFolder.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Drives the program's session list against a local HTTP server that sends whatever text `answer`
// holds, and against a scripted platform that keeps the calls it gets. A test opens a campaign
// with session ids, marks rows as reached, writes the file of people of a session, sets `answer`
// and then calls Ask for one round. What follows from that round is read from the session items,
// the sent flags, the history and the files in the campaign folder. `answer` and the verdicts must
// be set before the call that uses them. The tests at the end do without this fixture and work on
// stored records and work folders directly.
class RoutingSessions : public testing::Test {
protected:
  RoutingSessions() {
    SetLanguage("us");
    LoadLanguage();
    Open("1-5;1-3;1-10;1-8;1-9;1-4");
    // Hands out the same object that the tests script, so that a verdict set later in a test still
    // takes effect and its calls can be read.
    sessions.MakePlatform = [this] { return platform; };
    session.Account.RoutServers = "127.0.0.1:" + std::to_string(server.Port());
  }
  std::string Folder() const { return session.Disk / "Spring/"; }
  // Saves the campaign and loads it again, so that it comes from the disk as in a real start. A
  // test may call this again to stand for the next run of the program: the list begins anew with
  // rows 0 to 2 for a, b and c, while files of sessions stay in the folder.
  void Open(const std::string &ids) {
    TCampaignDocument document;
    document.Folder = Folder();
    document.Preferences.Routing.Ids = ids;
    document.SaveNew();
    document.Load(Folder());
    document.Record = std::make_shared<TRecord>(document.RecordPlaces());
    session.Campaign.Open(std::move(document), false);
    EXPECT_EQ(recipients.ImportText("Email\r\na@x.example\r\nb@x.example\r\nc@x.example\r\n"), 3);
  }
  TDataList &List() { return session.Campaign.Recipients; }
  /// Those of the list who count as reached.
  void Reach(std::initializer_list<int> rows) {
    for (const int row : rows) session.Campaign.Reached.SetState(List().Get(row), SentState::Sent);
  }
  // One entry for each row in the order of the list: "1" for somebody who counts as reached, empty
  // for somebody who is free again.
  std::vector<std::string> SentFlags() {
    std::vector<std::string> flags;
    for (const TRow row : List().Rows()) flags.emplace_back(row.GetField(List().GetFieldByContent(ContentKind::Sent)));
    return flags;
  }
  /// One round of questions.
  void Ask() {
    bool ended = false;
    const auto connection = QObject::connect(&sessions, &TRoutingSessions::Changed, [&] { ended = true; });
    // Hiding first makes the showing a change even when an earlier round has left the sessions
    // shown. The connection is made before that, so an early signal isn't missed, and is cut at
    // the end because it refers to a local variable.
    sessions.SetShown(false);
    sessions.SetShown(true);
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    QObject::disconnect(connection);
  }

  // While `answer` is empty the server sends `refusal` as its status line, with an empty body.
  std::string answer, refusal = "500 Oh";
  TRawServer server{[this](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(answer.empty() ? "HTTP/1.1 " + refusal + "\r\nContent-Length: 0\r\n\r\n" : TRawServer::Ok(answer));
  }};
  // The order of these members matters: the later ones take references to the earlier ones, and
  // `sessions` is destroyed before everything that it was given.
  TTestSession session;
  TInternetContext internet;
  TTrackingActions tracking{session, internet};
  TRecipients recipients{session.Campaign, session.Ask};
  TCheats cheats;
  std::shared_ptr<TScriptedPlatform> platform = std::make_shared<TScriptedPlatform>();
  TRoutingSessions sessions{session, tracking, recipients, cheats};
};

TEST_F(RoutingSessions, ServersAreAskedAsTheAccountIsAndOnlyWhileItsAddressHolds) {
  // Applies to the whole process, which is why the test ends by applying empty cheats.
  const auto letServiceBe = [](const std::string &address) {
    TCheats services;
    services.Activated = true;
    services.Addresses["~qvservice"] = address;
    services.ApplyCheatsHosts();
  };
  session.Account.Server = "https://news.example.com:8443";
  session.Account.RoutHost = "news.example.com";
  session.Account.RoutPort = "8443";
  // Without a factory of the test, the sessions must make a platform themselves or give none.
  sessions.MakePlatform = {};
  letServiceBe("https://news.example.com:8443/qv/account");
  EXPECT_THAT(RoutingServers(session.Account, "news.example.com:8443\r\nother.example.com:80"),
              ElementsAre("https://news.example.com:8443", "https://other.example.com:80"));
  EXPECT_TRUE(sessions.Platform());
  // The first address differs in its host, the second only in its scheme. Either is enough to
  // leave no server to ask and no platform.
  for (const char *address : {"https://new.example.org:8443/qv/account", "http://news.example.com:8443/qv/account"}) {
    letServiceBe(address);
    EXPECT_THAT(RoutingServers(session.Account, "news.example.com:8443"), IsEmpty());
    EXPECT_FALSE(sessions.Platform());
  }
  TCheats().ApplyCheatsHosts();
}

TEST_F(RoutingSessions, AreListedNewestFirstWithTheirStates) {
  // The sections come in no order. 1-4 has no values and 9-9 is not of this campaign, so neither
  // is listed, and five items remain.
  answer = "[1-3]\r\nstate=-1\r\n[1-10]\r\nstate=3\r\nauthid=s3/cret\r\n[1-5]\r\nstate=1\r\npercent=40\r\nnpai=2\r\n"
           "recipients_no=9\r\ndate=today\r\n[1-8]\r\nstate=2\r\nreason=5\r\n[1-9]\r\nstate=0\r\n[1-4]\r\n[9-9]"
           "\r\nstate=1\r\n";
  Ask();
  std::string shown;
  for (const TRoutingSession &item : sessions.Items())
    shown += item.Id + "=" + std::to_string(static_cast<int>(item.State)) + " ";
  // Sorted by number and not as text: 10, 9, 8, 5, 3.
  EXPECT_EQ(shown, "1-10=3 1-9=0 1-8=2 1-5=1 1-3=-1 ");
  EXPECT_TRUE(sessions.IsModerated());
  // The slash in the authid has to be escaped as %2F. 1-5 came without an authid and so has no
  // address for canceling.
  EXPECT_EQ(sessions.Find("1-10")->CancelUrl(), server.Address("/cancelCampaign2?id=1-10&authid=s3%2Fcret"));
  EXPECT_EQ(sessions.Find("1-5")->CancelUrl(), "");
  EXPECT_EQ(sessions.Find("1-5")->Npai, 2);
  // A number that the platform didn't send stays unknown, which is not the same as 0.
  EXPECT_EQ(sessions.Find("1-3")->Npai, std::nullopt);
  EXPECT_THAT(server.Requests(), ElementsAre(HasSubstr("/getnumbers2?ids=1-5+1-3+1-10+1-8+1-9+1-4 ")));
  // From here on the server replies with status 500. Now 1-4 is listed as well, which puts 1-5 at
  // index 3 of 10, 9, 8, 5, 4, 3.
  answer.clear();
  Ask();
  EXPECT_EQ(sessions.Items().size(), 6U);
  EXPECT_EQ(sessions.UnderWay()->Id, "1-10") << "nobody says that all have the message";
  EXPECT_EQ(sessions.Items()[3].State, RoutingState::NoAnswer);
  EXPECT_EQ(sessions.Items()[3].Date, "today") << "what was known stays";
  EXPECT_EQ(SessionText(sessions.Items()[3], TIni(), false).State, Loc("qsKDW_14"));
  // A 403 gets a text of its own, since the user can do something about it.
  refusal = "403 Who";
  Ask();
  EXPECT_THAT(SessionText(sessions.Items()[3], TIni(), false).State, HasSubstr("Enter its key in the options"));
}

TEST_F(RoutingSessions, ThatHaveEndedAreNeverAskedForAgain) {
  Open("1-5;1-8");
  // Both spellings, true and TRUE, have to count as finished.
  answer = "[1-5]\r\nstate=1\r\nrecipients_no=3\r\nnpai=2\r\npercent=100\r\nfinished=true\r\n[1-8]\r\nstate="
           "1\r\nfinished=TRUE\r\n";
  Ask();
  Ask();
  // The second round still signals Changed but sends no request, as no session is left to ask
  // about.
  EXPECT_THAT(server.Requests(), SizeIs(1));
  EXPECT_THAT(sessions.Items(), SizeIs(2));
  EXPECT_EQ(sessions.UnderWay(), nullptr);
  EXPECT_THAT(
      ReadFile(Folder() + CampaignFile::FinishedSessions),
      HasSubstr("[1-5]\r\nstate=1\r\ndate=\r\nrecipients_no=3\r\nnpai=2\r\npercent=100\r\nreason=6\r\nauthID=\r\n"));
  // Hidden while the campaign is replaced, so that the showing afterwards starts with the new one.
  // Find follows without waiting: what is stored must be there as soon as SetShown returns.
  sessions.SetShown(false);
  Open("1-5;1-8");
  sessions.SetShown(true);
  EXPECT_EQ(sessions.Find("1-5")->Recipients, 3) << "also with the next run of the program";
  EXPECT_THAT(server.Requests(), SizeIs(1));
}

TEST_F(RoutingSessions, AreShownWithTheTimeAtWhichTheyReallyLeave) {
  Open("1-5");
  const TDateTime now = TDateTime::Now(), chosen = IncMinute(now, 90);
  sessions.AddSession("1-5", chosen);
  for (const int minutes : {90, 30}) { // the second once the platform's clock was put right
    // The platform tells the seconds left, 5400 and then 1800, and the date shown follows them
    // within a minute.
    answer = "[1-5]\r\nstate=3\r\nleavesin=" + std::to_string(minutes * 60) + "\r\n";
    Ask();
    EXPECT_NEAR(SecondsBetween(now, sessions.Find("1-5")->SendDate), minutes * 60, 60);
  }
  // The date that the user chose is kept apart: the platform's 30 minutes don't overwrite the
  // stored 90.
  EXPECT_LE(SecondsBetween(sessions.Waiting().front().SendDate, chosen), 1);
}

TEST_F(RoutingSessions, ARestoredPlatformTellsNoOldNumberOfBounces) {
  Open("1-5");
  // With forgotten=true the npai=2 beside it must not be believed, so the number becomes unknown
  // and adds nothing to the sum.
  answer = "[1-5]\r\nstate=1\r\nnpai=2\r\npercent=100\r\nforgotten=true\r\nfinished=true\r\n";
  Ask();
  EXPECT_EQ(sessions.Find("1-5")->Npai, std::nullopt);
  EXPECT_EQ(sessions.UnreachedPeople(), 0);
}

TEST_F(RoutingSessions, ThatHaveBegunAreStoppedForWhoeverIsLeft) {
  Open("1-5");
  Reach({0, 1, 2});
  const TSessionPeople people(Folder(), "1-5");
  people.Write(std::vector<std::string>{"a@x.example", "b@x.example", "c@x.example"});
  people.Confirm();
  // One of three is done and the session isn't finished, so it can still be stopped for the other
  // two.
  answer = "[1-5]\r\nstate=1\r\npercent=33\r\n";
  Ask();
  EXPECT_TRUE(SessionText(*sessions.Find("1-5"), TIni(), false).MayCancel);
  session.Person.Answer(Modal::Yes);
  // The platform gives NoAnswer here, the default of the script. The user is told that sending
  // goes on, and the people must not be marked as stopped.
  sessions.Cancel("1-5");
  EXPECT_EQ(session.Person.Asked.back(), Loc("qsStopSessionGoesOn"));
  EXPECT_FALSE(people.AreStopped());

  // Verdict and answer are both set before Cancel, because it starts the next question by itself:
  // no Ask follows, and the test only waits for the file of people to go.
  platform->OnLeaveOut = RoutingVerdict::Begun;
  answer = "[1-5]\r\nstate=1\r\npercent=100\r\nleftout=b@x.example c@x.example\r\nfinished=true\r\n";
  session.Person.Answer(Modal::Yes);
  sessions.Cancel("1-5");
  EXPECT_EQ(platform->Calls().back(), "leave out of 1-5: a@x.example b@x.example c@x.example");
  EXPECT_TRUE(WaitUntil([&] { return !people.Exist(); }));
  // Only b and c were left out, so only they are free again. a had the message before the stop.
  EXPECT_THAT(SentFlags(), ElementsAre("1", "", ""));
  EXPECT_EQ(SessionText(*sessions.Find("1-5"), TIni(), false).State,
            "Sending has ended. " + LocFormat("qsStoppedSession", 2));
}

TEST_F(RoutingSessions, ThatHaveBegunAreStoppedAlsoWhenEverybodyWasIncludedAgain) {
  Open("1-5");
  Reach({1}); // by the next send
  const TOpenSessions open(session.Folders.Blacklists);
  // There is no file of people in this test. The addresses that Cancel passes to the platform can
  // come only from this entry.
  open.Add({.Id = "1-5", .Start = 1}, {"a@x.example", "b@x.example"});
  answer = "[1-5]\r\nstate=1\r\npercent=50\r\n";
  Ask();
  EXPECT_TRUE(SessionText(*sessions.Find("1-5"), TIni(), false).MayCancel);
  platform->OnLeaveOut = RoutingVerdict::Begun;
  answer = "[1-5]\r\nstate=1\r\npercent=100\r\nleftout=b@x.example\r\nfinished=true\r\n";
  session.Person.Answer(Modal::Yes);
  sessions.Cancel("1-5");
  EXPECT_EQ(platform->Calls().back(), "leave out of 1-5: a@x.example b@x.example");
  EXPECT_TRUE(WaitUntil([&] { return sessions.Find("1-5")->IsCutShort(); }));
  EXPECT_THAT(SentFlags(), ElementsAre("", "1", "")) << "nobody is free whom another send has reached";
}

/// Both look at the session that one of them has stopped, and whoever hears first of its end deletes the mark.
TEST_F(RoutingSessions, ThatAColleagueHasSeenEndStayStopped) {
  Open("1-5");
  TRoutingRecords colleague;
  colleague.AddFinished({.Id = "1-5", .State = 1, .Recipients = 3, .Percent = 100, .Reason = 5, .LeftOut = 2});
  colleague.SaveFinishedRoutingIds(Folder());
  // The answer gives no reason, so the 5 checked below can come only from the colleague's record.
  // Taking in this answer must not overwrite it.
  answer = "[1-5]\r\nstate=1\r\npercent=100\r\nleftout=b@x.example c@x.example\r\nfinished=true\r\n";
  Ask();
  EXPECT_TRUE(sessions.Find("1-5")->IsCutShort());
  TRoutingRecords known;
  known.LoadFinishedRoutingIds(Folder());
  EXPECT_EQ(known.IsFinishedID("1-5")->Reason, 5);
}

TEST_F(RoutingSessions, PeopleOfTestsDontCount) {
  Open("1-5");
  // The last argument marks a test. 1-8 is listed like the other, but its 1 and 1 stay out of the
  // sums, which are 2 and 7 instead of 3 and 8.
  sessions.AddSession("1-8", {}, true);
  answer = "[1-5]\r\nstate=1\r\nnpai=2\r\nwaiting=7\r\n[1-8]\r\nstate=1\r\nnpai=1\r\nwaiting=1\r\n";
  Ask();
  EXPECT_THAT(sessions.Items(), SizeIs(2));
  EXPECT_EQ(sessions.UnreachedPeople(), 2);
  EXPECT_EQ(sessions.WaitingPeople(), 7);
}

TEST_F(RoutingSessions, NobodyIsAskedWhileNobodyLooks) {
  // Refreshing does nothing while the sessions are hidden, before as well as after they were
  // shown. The one request comes from SetShown(true).
  sessions.Refresh();
  sessions.SetShown(true);
  sessions.SetShown(false);
  sessions.Refresh();
  EXPECT_TRUE(WaitUntil([&] { return !server.Requests().empty(); }));
  EXPECT_THAT(server.Requests(), SizeIs(1));
}

TEST_F(RoutingSessions, AStoppedOneFreesItsPeopleAndABegunOneDoesNot) {
  Reach({0, 1, 2});
  TSessionPeople(Folder(), "1-8").Write(std::vector<std::string>{"A@x.example"});
  TSessionPeople(Folder(), "1-9").Write(std::vector<std::string>{"b@x.example"});
  for (const char *id : {"1-8", "1-9"}) TSessionPeople(Folder(), id).Confirm();
  // Each node has its depth and its text. The note about the canceling goes in as a new node right
  // behind "session 1-8", which moves "tomorrow" from index 4 to 5.
  session.Campaign.History.Nodes = {{0, "all"}, {1, "today"}, {2, "session"}, {3, "session 1-8"}, {1, "tomorrow"}};
  answer = "[1-8]\r\nstate=2\r\nreason=5\r\nfinished=true\r\n[1-9]\r\nstate=1\r\n";
  Ask();
  EXPECT_THAT(SentFlags(), ElementsAre("", "1", "1"));
  EXPECT_FALSE(TSessionPeople(Folder(), "1-8").Exist());
  EXPECT_TRUE(TSessionPeople(Folder(), "1-9").Exist()) << "the platform may still lose it";
  EXPECT_THAT(session.Campaign.History.Nodes[4].Text, HasSubstr("canceled"));
  // A record of its own, read from the disk, shows what was really written and not what the
  // campaign holds in memory.
  TRecord record(session.Campaign.RecordPlaces());
  record.Read();
  EXPECT_EQ(record.StateOf(KeyOfAddress("a@x.example", session.Campaign.Recipients)), TRecord::State::Freed)
      << "it is on the disk before their file goes";
}

TEST_F(RoutingSessions, OneThatIsStoppedWhileTheListIsInUseFreesItsPeopleAfterwards) {
  Reach({0});
  const TSessionPeople people(Folder(), "1-8");
  people.Write(std::vector<std::string>{"a@x.example"});
  people.Confirm();
  answer = "[1-8]\r\nstate=2\r\nreason=5\r\nfinished=true\r\n";
  // Each flag holds for one round only. The session has already ended in the first one, so its
  // people have to be remembered until a round finds the list unused.
  for (const AppFlag use : {AppFlag::Sending, AppFlag::Importing, AppFlag::Saving}) {
    const TFlagged inUse(session.Flags, use);
    Ask();
    EXPECT_EQ(SentFlags()[0], "1");
  }
  Ask();
  EXPECT_EQ(SentFlags()[0], "");
  EXPECT_FALSE(people.Exist());
}

TEST_F(RoutingSessions, OneThatAFailureInterruptedAsksItsOwnerAndFreesNobody) {
  Reach({0});
  const TSessionPeople people(Folder(), "1-8");
  people.Write(std::vector<std::string>{"a@x.example"});
  people.Confirm();
  answer = "[1-8]\r\nstate=0\r\nreason=8\r\nauthid=x\r\n";
  Ask();
  EXPECT_TRUE(sessions.WaitsForAnswer());
  // Stopped as with reason 5 elsewhere, but reason 8 frees nobody. The file of people goes all the
  // same.
  answer = "[1-8]\r\nstate=2\r\nreason=8\r\nfinished=true\r\n";
  Ask();
  EXPECT_FALSE(sessions.WaitsForAnswer());
  EXPECT_EQ(SentFlags()[0], "1") << "the person may have got it";
  EXPECT_FALSE(people.Exist());
}

/// The platform was killed, restored or moved while it delivered: whoever may have been missed is asked about, once.
TEST_F(RoutingSessions, NobodyIsForgottenWhenAPlatformFailsWhileItDelivers) {
  const std::string ended = "finished=true\r\n", unknown = "unknownsince=20260101T000000Z\r\n";
  const std::vector<std::string> both = {"a@x.example", "b@x.example"};
  struct {
    std::string id, answer;
    std::vector<std::string> asked;
    RoutingState state;
  } const cases[] = {
      {"1-9", "state=1\r\nindoubt=b@x.example\r\n" + ended, {"b@x.example"}, RoutingState::Sending},
      {"1-8", "state=2\r\nreason=8\r\n" + ended, both, RoutingState::Stopped},
      {"1-5", unknown, both, RoutingState::Stopped},
      {"1-4", unknown, {}, RoutingState::Sending}, // this program has heard that everybody got it
  };
  TOpenSessions(session.Folders.Blacklists).Close("1-4", TOpenSessions::Ended::Delivered);
  std::vector<std::string> asked;
  const auto ask = [&](TDateTime, const std::vector<std::string> &people) { asked = people; };
  QObject::connect(&sessions, &TRoutingSessions::Lost, ask);
  for (const auto &next : cases) {
    SCOPED_TRACE(next.id);
    asked.clear();
    NoteSession(session.Campaign.RecordPlaces(), "id", {.Id = next.id, .Send = "send"});
    const TSessionPeople people(Folder(), next.id);
    people.Write(both);
    people.Confirm();
    answer = "[" + next.id + "]\r\nstate=1\r\npercent=50\r\n"; // somebody sees that it has begun
    Ask();
    answer = "[" + next.id + "]\r\n" + next.answer;
    Ask();
    // For 1-4 this waits the whole time and has to end without a signal.
    EXPECT_EQ(WaitUntil([&] { return !asked.empty(); }, 200), !next.asked.empty());
    EXPECT_EQ(asked, next.asked);
    EXPECT_EQ(sessions.Find(next.id)->State, next.state);
    EXPECT_FALSE(people.Exist());
    EXPECT_THAT(TOpenSessions(session.Folders.Blacklists).Closed(),
                testing::Contains(next.id + (next.asked.empty() ? "\tdelivered" : "\tlost")))
        << "a restored platform hears that it is over";
    asked.clear();
    Ask();
    EXPECT_FALSE(WaitUntil([&] { return !asked.empty(); }, 100)) << "again";
    // A second object knows nothing of the first one's memory. That it stays quiet shows that the
    // asking was noted on the disk.
    TRoutingSessions older{session, tracking, recipients, cheats}; // of a folder from before it was told
    QObject::connect(&older, &TRoutingSessions::Lost, ask);
    older.SetShown(true);
    EXPECT_TRUE(WaitUntil([&] { return older.Find(next.id) != nullptr; }));
    EXPECT_FALSE(WaitUntil([&] { return !asked.empty(); }, 100)) << "once more";
  }
  EXPECT_EQ(sessions.Find("1-4")->Npai, std::nullopt) << "nobody knows whom mail servers refused";
}

TEST_F(RoutingSessions, WhatThePlatformHasLostKeepsItsDate) {
  const TSessionPeople people(Folder(), "1-5");
  people.Write(std::vector<std::string>{"a@x.example"});
  people.Confirm();
  // The answer below has no date, so the one shown can come only from this start. It is stored in
  // whole seconds of UTC and shown in local time.
  const TDateTime start = IncMinute(TDateTime::Now(), -60); // it wasn't planned
  TOpenSessions(session.Folders.Blacklists)
      .Add({.Id = "1-5", .Start = LocalToUTC(start).Milliseconds() / 1000}, {"a@x.example"});
  answer = "[1-5]\r\nunknownsince=20260101T000000Z\r\n";
  Ask();
  EXPECT_EQ(sessions.Find("1-5")->Date, FormatDateTime("dd/mm/yyyy hh:nn", start));
}

TEST_F(RoutingSessions, WhomThePlatformLeftOutByItselfIsNamedAndNoLongerCountsAsReached) {
  Reach({0, 1, 2});
  session.Campaign.History.Nodes = {{0, "Session 1-8"}};
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    SetFirstSending(settings, TDateTime::Now());
    settings.SendCount = 3;
  });
  const TSessionPeople people(Folder(), "1-8");
  people.Write(std::vector<std::string>{"a@x.example", "b@x.example", "c@x.example"});
  people.Confirm();
  TOpenSessions(session.Folders.Blacklists).AddLeftOut("1-8", {"a@x.example"});     // a program has told of this one
  answer = "[1-8]\r\nstate=1\r\npercent=90\r\nleftout=a@x.example b@x.example\r\n"; // others are put off for hours
  {
    // While the campaign is being saved the round changes no flag. The work must be made up for in
    // the next one.
    const TFlagged inUse(session.Flags, AppFlag::Saving);
    Ask();
    EXPECT_THAT(SentFlags(), ElementsAre("1", "1", "1"));
  }
  // Two rounds with the same answer: the count falls from 3 to 1 once, not again with the second,
  // and the history names both people a single time.
  Ask();
  Ask();
  EXPECT_THAT(SentFlags(), ElementsAre("", "", "1"));
  EXPECT_EQ(session.Campaign.Preferences.SendCount, 1);
  EXPECT_EQ(session.Campaign.History.ToText(),
            "Session 1-8\r\n" + LocFormat("qsListedResult", 2) + "\r\n\ta@x.example\r\n\tb@x.example\r\n");
  EXPECT_TRUE(people.Exist());
  // The end removes the file of people but must not free c, who was not left out.
  answer += "finished=true\r\n";
  Ask();
  EXPECT_THAT(SentFlags(), ElementsAre("", "", "1"));
  EXPECT_FALSE(people.Exist());
  Ask(); // nobody asks the platform any more
  EXPECT_EQ(sessions.Find("1-8")->LeftOut, 2);
}

TEST_F(RoutingSessions, OneHasEndedWhenThePlatformHasSaidWhomItCouldntReach) {
  Open("1-8");
  Reach({0, 1, 2});
  session.Campaign.History.Nodes = {{0, "Session 1-8"}};
  const TSessionPeople people(Folder(), "1-8");
  // C differs from c only in its case, so two people of this session share one row of the list.
  people.Write(std::vector<std::string>{"a@x.example", "b@x.example", "c@x.example", "C@x.example"});
  people.Confirm();
  TRoutingSessions::TOnRefused tell;
  // Keeps the callback instead of starting a search, so that the test decides when an answer comes
  // and what it says.
  sessions.FindRefused = [&](const std::string &id, TRoutingSessions::TOnRefused then) {
    EXPECT_EQ(id, "1-8");
    tell = std::move(then);
    return TJobHandle();
  };
  answer = "[1-8]\r\nstate=1\r\npercent=100\r\nrecipients_no=4\r\nnpai=3\r\nfinished=true\r\n";
  Ask();
  ASSERT_TRUE(tell);
  // An empty result means that the platform didn't tell. The answer stays owed, and the session
  // counts as under way although it is finished.
  tell({});
  EXPECT_TRUE(sessions.OwesAnswer());
  ASSERT_NE(sessions.UnderWay(), nullptr) << "nobody says that all have the message";
  sessions.SetShown(false);
  tell = {};
  sessions.Refresh(); // also while nobody looks
  ASSERT_TRUE(WaitUntil([&] { return static_cast<bool>(tell); }));
  // The first list goes into the history as returned and keeps its flag. The second holds those
  // whom an error stopped: b is freed, c is neither freed nor named because of the shared address.
  const TRoutingSessions::TRefused refused{{"a@x.example"}, {"b@x.example", "c@x.example"}};
  tell(refused);
  EXPECT_THAT(SentFlags(), ElementsAre("1", "", "1")) << "of two people at one address somebody may have it";
  EXPECT_EQ(session.Campaign.History.ToText(), "Session 1-8\r\n" + LocFormat("qsErrorResult", 1) +
                                                   "\r\n\tb@x.example\r\n" + LocFormat("qsReturnedResult", 1) +
                                                   "\r\n\ta@x.example\r\n");
  EXPECT_EQ(sessions.UnderWay(), nullptr);
  EXPECT_FALSE(sessions.OwesAnswer());
  EXPECT_EQ(sessions.UnreachedPeople(), 2);
  // The same answer arriving again must not free b, whom something else has reached meanwhile.
  Reach({1}); // by another session
  tell(refused);
  EXPECT_THAT(SentFlags(), ElementsAre("1", "1", "1"));
}

/// The program ended when the platform had just taken the campaign, and wrote nothing into the history.
TEST_F(RoutingSessions, ThatTheHistoryLacksAreToldAllTheSame) {
  Reach({0, 1, 2});
  const TSessionPeople people(Folder(), "1-8");
  people.Write(std::vector<std::string>{"a@x.example", "b@x.example", "c@x.example"});
  people.Confirm();
  // The history is empty here, so the node of the session has to be added before the address can
  // be put below it.
  answer = "[1-8]\r\nstate=1\r\npercent=90\r\nleftout=a@x.example\r\n";
  Ask();
  EXPECT_THAT(session.Campaign.History.ToText(),
              testing::AllOf(HasSubstr("session 1-8"), HasSubstr("\t\t\t\ta@x.example")));
}

TEST_F(RoutingSessions, UploadsInDoubtAreResolvedByThePlatform) {
  // Without an answer everything stays as it is: flag, id and file. A refusal proves that the
  // platform doesn't have the session, so all three are undone.
  for (const auto &[verdict, isFree, isKnown] :
       {std::tuple(RoutingVerdict::NoAnswer, false, true), {RoutingVerdict::Refused, true, false}}) {
    Open("1-5");
    Reach({0, 1});
    const TSessionPeople people(Folder(), "1-5");
    // Not confirmed, unlike in the tests above, and that is what makes the upload doubtful. b is
    // reached but not in the file, so b keeps the flag in both cases.
    people.Write(std::vector<std::string>{"a@x.example"});
    platform->OnWithdraw = verdict;
    bool ended = false;
    sessions.ResolveUploads([&] { ended = true; });
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    EXPECT_EQ(SentFlags()[0], isFree ? "" : "1");
    EXPECT_EQ(SentFlags()[1], "1");
    EXPECT_EQ(session.Campaign.Preferences.Routing.Ids, isKnown ? "1-5" : "");
    EXPECT_EQ(people.Exist(), isKnown);
    EXPECT_EQ(platform->Calls().back(), "ask 1-5");
  }
}

TEST_F(RoutingSessions, AnUploadThatAColleagueMakesJustNowIsLeftAlone) {
  const TSessionPeople people(Folder(), "1-5");
  people.Write(std::vector<std::string>{"a@x.example"});
  platform->OnWithdraw = RoutingVerdict::Refused;
  // Opening and importing come before this, so the check at the end sees only what the resolving
  // does.
  session.Campaign.SetDirty(false);
  const auto resolve = [&] {
    bool ended = false;
    sessions.ResolveUploads([&] { ended = true; });
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
  };
  {
    // As long as this object lives, somebody is sending. Resolving then has to keep the file and
    // not even ask the platform, or it would take back an upload in progress.
    const TSendRecord sending(session.Campaign.RecordPlaces(), "letter");
    resolve();
    EXPECT_TRUE(people.Exist());
    EXPECT_THAT(platform->Calls(), IsEmpty());
  }
  resolve();
  EXPECT_FALSE(people.Exist()) << "his program ended before the platform had confirmed it";
  EXPECT_FALSE(session.Campaign.IsDirty()) << "nobody has written anything";
}

TEST_F(RoutingSessions, AScheduledOneTellsItsTimeLeft) {
  const TDateTime now = TDateTime::Now();
  sessions.AddSession("1-11", IncMinute(now, 60));
  EXPECT_TRUE(sessions.HasScheduled());
  answer = "[1-11]\r\nstate=3\r\nauthid=x\r\n";
  Ask();
  const TRoutingSession *scheduled = sessions.Find("1-11");
  ASSERT_TRUE(scheduled);
  // 15 of 60 minutes are 25 percent. After 99 minutes the value stops at 100.
  EXPECT_EQ(scheduled->PercentWaited(IncMinute(now, 15)), 25);
  EXPECT_EQ(scheduled->PercentWaited(IncMinute(now, 99)), 100);
  EXPECT_EQ(scheduled->TimeLeft(IncMinute(now, 30)), RemainingTime(IncMinute(now, 30), scheduled->SendDate));
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::DelayedSessions), HasSubstr("authID=x"));
  sessions.DeleteFromRoutIDs("1-11");
  // With the last planned session the file itself goes, not just its entry.
  EXPECT_FALSE(FileExists(Folder() + CampaignFile::DelayedSessions));
}

TEST(RoutingRecords, ProgramsOfColleaguesKeepEachOthersSessions) {
  const TTemporaryFolder disk;
  const TDateTime time(2026, 12, 28, 8);
  // Reads with fresh records each time, so it shows the file and neither program's memory.
  const auto ids = [&] {
    TRoutingRecords stored;
    stored.LoadFinishedRoutingIds(disk.Path());
    std::string all;
    for (const TDelayedRoutingID &session : stored.Delayed()) all += session.Id + session.AuthId + " ";
    return all;
  };
  TRoutingRecords ann, bob;
  ann.AddDelayedRoutingID("a", time, time);
  ann.SaveDelayedRoutingIds(disk.Path());
  bob.LoadFinishedRoutingIds(disk.Path());
  ann.AddDelayedRoutingID("b", time, time);
  ann.SaveDelayedRoutingIds(disk.Path());
  // Bob loaded before b was added. His saving must bring in his change to a without dropping b, of
  // which he knows nothing.
  bob.GetDelayedRoutingID("a")->AuthId = "x";
  bob.SaveDelayedRoutingIds(disk.Path());
  EXPECT_EQ(ids(), "ax b ");
  ann.DeleteDelayedRoutingID("a");
  ann.SaveDelayedRoutingIds(disk.Path());
  // Bob still holds a in memory. Saving must not bring back what Ann has deleted.
  bob.SaveDelayedRoutingIds(disk.Path());
  EXPECT_EQ(ids(), "b ");
}

TEST(RoutingRecords, ColleaguesInOtherZonesReadTheirOwnTime) {
  const TTemporaryFolder disk;
  const auto moveTo = [](const char *zone) {
    setenv("TZ", zone, 1);
    tzset();
  };
  // Copied into a string, since setenv may invalidate what getenv returned.
  const std::string here = getenv("TZ") ? getenv("TZ") : "";
  moveTo("Atlantic/Canary");
  TRoutingRecords planner, colleague;
  planner.AddDelayedRoutingID("a", TDateTime(2026, 12, 28, 12, 45), TDateTime(2026, 12, 28, 12, 40));
  planner.SaveDelayedRoutingIds(disk.Path());
  moveTo("Europe/Paris");
  colleague.LoadFinishedRoutingIds(disk.Path());
  const TDelayedRoutingID read = *colleague.GetDelayedRoutingID("a");
  // The second writing happens in Paris, an hour ahead in winter: 12:45 on the Canaries is read as
  // 13:45 there and must come back as 12:45.
  colleague.GetDelayedRoutingID("a")->AuthId = "x"; // he writes it anew
  colleague.SaveDelayedRoutingIds(disk.Path());
  moveTo("Atlantic/Canary");
  planner.LoadFinishedRoutingIds(disk.Path());
  const TDateTime again = planner.GetDelayedRoutingID("a")->SendDate;
  // Put back before the checks, because the zone belongs to the whole process. A variable that
  // wasn't set is removed instead of being left empty.
  here.empty() ? void(unsetenv("TZ")) : moveTo(here.c_str());
  tzset();
  EXPECT_EQ(read.SendDate, TDateTime(2026, 12, 28, 13, 45));
  EXPECT_EQ(read.EmitDate, TDateTime(2026, 12, 28, 13, 40));
  EXPECT_EQ(again, TDateTime(2026, 12, 28, 12, 45));
}

TEST(SessionWork, ThatOfAnotherProgramStays) {
  const TTemporaryFolder campaigns;
  const std::string campaign = campaigns / "Spring/", former = campaign + "Sessions/Work/";
  ForcePath(SessionWorkFolder(campaign));
  ForcePath(former);
  WriteFile(former + "Recipients.txt", "left by an older version");
  // Holding the folder marks it as in use, so deleting must pass over it. Nobody holds the former
  // one, which goes with the file inside it.
  const TWorkFolder used(SessionWorkFolder(campaign));
  DeleteSessionWork(campaign);
  EXPECT_TRUE(DirectoryExists(used.Path()));
  EXPECT_FALSE(DirectoryExists(former));
}

// A run by itself: pauses, servers that put people off or break down, and a disk that takes nothing more.
#include "sending/MailRun.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "campaign/RecordFile.h"
#include "sending/ListsOfRun.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/Share.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <future>
#include <gmock/gmock.h>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <sys/resource.h>
#include <thread>

using namespace std::chrono_literals;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

/// Of lists. One may go on when its run has ended, and uses what a test owns: the end of this waits for it.
class TReadings {
public:
  // A reading holds the lock for its whole length, so this waits for one that is under way, and
  // later ones return null without calling the test's function. An object of this class must
  // therefore be declared after whatever its function refers to.
  ~TReadings() {
    const std::lock_guard lock(state_->Mutex);
    state_->AreOver = true;
  }
  template <class TRead> TListsOfRun::TRead Of(TRead read) const {
    // The function shares ownership of the state, so the lock still exists when a run's last
    // reading comes after this object has gone.
    return [state = state_, read]() -> std::shared_ptr<const TRowlists> {
      const std::lock_guard lock(state->Mutex);
      return state->AreOver ? nullptr : read();
    };
  }

private:
  struct TState {
    std::mutex Mutex;
    bool AreOver = false;
  };
  std::shared_ptr<TState> state_ = std::make_shared<TState>();
};

class MailRun : public testing::Test {
protected:
  MailRun() {
    SetLanguage("us");
    LoadLanguage();
  }
  /// One message for each, or one that a hundred people share.
  enum class Kind { Personal, Shared };
  TMailPlan Plan(int people, Kind kind = Kind::Personal) {
    TMailPlan plan;
    plan.CampaignFolder = folder.Path();
    plan.Record = RecordPlacesOf(folder / "Campaign/", "1");
    ForcePath(folder / "Recipients");
    plan.Message.HeaderLines = {{"From", "shop@example.org"},
                                {"To", kind == Kind::Personal ? " <{Email}>" : " <all@x.example>"},
                                {"Subject", "News"}};
    plan.Message.Columns = {{"Email", ContentKind::Email}};
    plan.Message.Text = "Hello";
    std::string list = "Email\r\n";
    for (int i = 0; i < people; ++i) list += "a" + std::to_string(i) + "@x.example\r\n";
    plan.Recipients.LoadFromText(list);
    AddContent(plan.Recipients, ContentKind::Sent, "Sent");
    const int key = AddContent(plan.Recipients, ContentKind::Md5, "Md5");
    // The key is worked out from the address as it stands here, and by such keys the records below
    // name people.
    for (const TRow row : plan.Recipients.Rows()) row.SetField(key, KeyOfAddress(row.GetField(0), plan.Recipients));
    plan.Smtp.Server = "localhost";
    plan.Smtp.Port = server.Port();
    plan.Smtp.Timeout = 2;
    plan.Maximum = people;
    plan.LaterPause = 0s;
    return plan;
  }
  /// As a campaign that nobody has got.
  void StartAnew() {
    // The records lie beside the campaign, not inside it. Plan creates the Recipients folder
    // again, so this has to come before the next Plan.
    for (const char *name : {"Recipients", RecordsFolder}) std::filesystem::remove_all(folder / name);
  }
  /// Whom the record knows as reached at the end.
  std::multiset<std::string> Journal() {
    // Reads the record afresh from disk, as another program would, and turns its keys back into
    // addresses. The multiset keeps somebody who is noted twice visible.
    TRecord record(RecordPlacesOf(folder / "Campaign/", "1"));
    record.Read();
    std::vector<std::string> keys;
    record.Each([&](std::string_view key) { keys.emplace_back(key); }, [](std::string_view) {});
    const std::vector<std::string> people = AddressesOf(Plan(100).Recipients, keys);
    return {people.begin(), people.end()};
  }

  TTemporaryFolder folder;
  TMailServer server;
};

TEST_F(MailRun, PausesByItselfAndIsResumedByCommand) {
  TMailPlan plan = Plan(5);
  // Five people with a rest after two: the run pauses at 2 and at 4 mails, and the fifth follows.
  // The pause of an hour can't run out during the test, so it is Resume that gets things going.
  plan.PauseCount = 2;
  plan.PauseLength = 3600s;
  TMailRun run(std::move(plan));
  std::thread person([&] {
    for (int pauses = 0; pauses < 2;) {
      if (run.Progress().IsPaused) {
        EXPECT_EQ(server.Mails().size(), pauses == 0 ? 2U : 4U);
        EXPECT_TRUE(run.Progress().ResumeTime);
        run.Resume();
        ++pauses;
      }
      std::this_thread::sleep_for(1ms);
    }
  });
  EXPECT_EQ(run.Run(), "OK");
  person.join();
  EXPECT_THAT(server.Mails(), SizeIs(5));
}

TEST_F(MailRun, TheMailThatUnsubscribesNamesAnyAddressWhole) {
  TMailPlan plan = Plan(1);
  plan.Message.Purpose = BuildPurpose::Send;
  plan.Message.Tracking = {.Active = false, .UsbAdmin = "shop@example.org"};
  plan.Message.Language.Mode = -1; // that of the program
  // The address goes into the query of a link, where a bare & would begin the next field and cut
  // the sentence short. It must read %26, and the @ becomes %40.
  plan.Recipients.Get(0).SetField(0, "r&d@x.example");
  EXPECT_EQ(TMailRun(std::move(plan)).Run(), "OK");
  ASSERT_THAT(server.Mails(), SizeIs(1));
  EXPECT_THAT(server.Mails()[0].Text, HasSubstr("Please%20stop%20sending%20messages%20to%20r%26d%40x.example."));
}

TEST_F(MailRun, APersonsPauseHoldsUntilTheyGoOnOrStop) {
  TMailRun run(Plan(4));
  // Asked for before the run starts, so it takes hold after the first message. A pause without
  // ResumeTime lasts until somebody acts; Stop then ends the run with "OK" although three people
  // are left.
  run.Pause();
  std::thread person([&] {
    while (!run.Progress().IsPaused) std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(run.Progress().ResumeTime) << "it doesn't end by itself";
    run.Stop();
  });
  EXPECT_EQ(run.Run(), "OK");
  person.join();
  EXPECT_THAT(server.Mails(), SizeIs(1)) << "the message that was on its way";
  EXPECT_EQ(run.Progress().Counts.Processed, 1);
}

TEST_F(MailRun, GoesOnWhenTheShareOfItsCampaignIsBack) {
  if (!TShare::IsPossible()) GTEST_SKIP() << "may not mount";
  for (const Kind kind : {Kind::Personal, Kind::Shared}) {
    const TTemporaryFolder disk{MemoryDisk()};
    const std::string campaigns = disk / "Campaigns/";
    ForcePath(campaigns);
    TShare share(campaigns);
    TMailPlan plan = Plan(150, kind);
    plan.CampaignFolder = campaigns + "Winter/";
    ForcePath(plan.CampaignFolder + "Recipients");
    // The third argument gives the record a second place on the local disk, which stays there when
    // the share goes.
    plan.Record = RecordPlacesOf(plan.CampaignFolder, "1", disk / "Own/");
    const TRecordPlaces places = plan.Record;
    const size_t before = server.Mails().size();
    std::promise<void> away;
    server.OnMessage = [&, count = 0](const TMailServer::TMail &) mutable {
      // The share goes while the server still has the message in hand, so the answer to it comes
      // when the campaign's folder can't be reached. The shared kind has two messages at most for
      // its list, so there it happens at the first.
      if (++count == (kind == Kind::Personal ? 20 : 1)) share.Leave(), away.set_value();
      return "";
    };
    TMailRun run(std::move(plan));
    std::future<std::string> end = std::async(std::launch::async, [&] { return run.Run(); });
    // The colleague's record may be written only after the share has left and the run has noticed
    // it; otherwise the run could read it too early.
    away.get_future().wait();
    while (run.Progress().Action != LocFormat("qsFolderAway", "Winter")) std::this_thread::sleep_for(1ms);
    server.OnMessage = nullptr;
    const std::string other = "a149@x.example"; // to whom a colleague has written meanwhile
    // Written on the server's side, out of the run's sight. The key after "?" is the one being
    // written to, and "+" says that he was reached.
    WriteFile(share.Server() + RecordsFolder + "/1/colleague.sent",
              "sent 1 1-2 there 1 -\n? " + KeyOfAddress(other, Plan(1).Recipients) + "\n+\ne 1-2\n");
    share.Return();
    EXPECT_EQ(end.get(), "OK");
    std::set<std::string> reached;
    const std::vector<TMailServer::TMail> mails = server.Mails();
    // The server is the same for both kinds, so the mails of the earlier pass are skipped.
    for (size_t i = before; i < mails.size(); ++i)
      for (const std::string &address : mails[i].Recipients) EXPECT_TRUE(reached.insert(address).second) << address;
    EXPECT_EQ(reached.count(other), 0U);
    // Of 150 people one was reached by the colleague, so 149 remain for this run. The record, read
    // with both files, must know all 150 and leave nobody in doubt.
    EXPECT_THAT(reached, SizeIs(149));
    TRecord record(places);
    record.Read();
    int known = 0;
    record.Each([&](std::string_view) { ++known; }, [](std::string_view) {});
    EXPECT_EQ(known, 150);
    EXPECT_THAT(record.Doubtful(TRecord::Doubt::Nobodys), IsEmpty());
  }
}

/// No lock holds there, and each sees the files of the other a moment later.
TEST_F(MailRun, InAFolderThatAToolCopiesOneOfTwoSendsMakesWay) {
  constexpr size_t people = 300, moment = 100;          // messages until one sees the other
  for (const size_t before : {size_t{0}, size_t{20}}) { // messages of the one when the other begins
    SCOPED_TRACE(before);
    TMailServer servers[2];
    std::string records[2];
    for (const int i : {0, 1}) {
      records[i] = folder / std::to_string(before) + "-" + std::to_string(i) + "/.sent/1/";
      ForcePath(records[i]);
      // Five milliseconds a message make 300 messages last at least 1.5 seconds, long enough for
      // the two runs to overlap and for the tool to carry their records across.
      servers[i].OnMessage = [](const auto &) {
        std::this_thread::sleep_for(5ms);
        return "";
      };
    }
    const auto send = [&](int i) {
      TMailPlan plan = Plan(people);
      plan.Record = {records[i], ""};
      plan.Smtp.Port = servers[i].Port();
      // Both send the same message for the same campaign, each with a server and a records folder
      // of its own.
      plan.MessageDigest = "1";
      plan.OthersInterval = 50ms;
      plan.OthersPatience = 30s;
      return std::async(std::launch::async, [plan] { return TMailRun(plan).Run(); });
    };
    // Copies a file when the one over there is shorter, so records grow on both sides and an old
    // state doesn't replace a newer one. As it is declared after the folders and servers, it is
    // stopped and joined before they go.
    const std::jthread tool([&](const std::stop_token &stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(30ms))
        for (const int from : {0, 1})
          for (const std::string &file : GetFiles(records[from], "*.sent"))
            if (const std::string to = records[1 - from] + FileNameOf(file); FileSize(to) < FileSize(file))
              WriteFile(to, ReadFile(file));
    });
    std::future<std::string> first = send(0);
    while (servers[0].Mails().size() < before) std::this_thread::sleep_for(1ms);
    if (before) std::this_thread::sleep_for(100ms); // the tool has brought its file
    std::future<std::string> second = send(1);
    std::vector<std::string> ends = {first.get(), second.get()};
    // When both begin together either may give way, so the "OK" is put first. With a head start
    // the order stays, since then the first has to be the one that finishes.
    if (!before) std::ranges::sort(ends, {}, [](const std::string &end) { return end != "OK"; });
    EXPECT_THAT(ends, ElementsAre("OK", AnyOf("OK", Loc("qsSentMeanwhile"), testing::StartsWith("Another computer"))))
        << "it has waited, and gone on";
    std::vector<std::string> reached = servers[0].Reached();
    std::ranges::move(servers[1].Reached(), std::back_inserter(reached));
    // Nobody may be missed in either case. With a head start of 20 messages the total must be
    // exactly 300, so nobody gets two; when both begin at once, up to 100 may be written to twice.
    EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), people);
    EXPECT_LE(reached.size(), people + (before ? 0 : moment));
  }
}

/// Each computer sees the files of the other at once, but not his locks. Both have planned their version for the same minute.
TEST_F(MailRun, OfTwoVersionsOnAShareWithoutLocksEachPersonGetsOne) {
  constexpr int people = 40, more = 12; // whom only one of them has
  // A start at the same moment can turn out differently each time, so it is tried twice; the
  // others let the first get ahead by a little and by more.
  for (const auto later : {0ms, 0ms, 20ms, 150ms}) {
    TMailServer servers[2];
    const TTemporaryFolder disk;
    std::string records[2];
    for (const int i : {0, 1}) {
      records[i] = disk / std::to_string(i) + "/" + RecordsFolder + "/";
      ForcePath(records[i] + "1");
      ForcePath(records[i] + "2");
      WriteFile(records[i] + "2/1.sent", "sent 1 1-2 colleague start -\ne 1-2\n");
    }
    const std::jthread share([&](const std::stop_token &stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms))
        for (const int from : {0, 1})
          for (const std::string &file : GetFiles(records[from] + "1/", "*.sent")) {
            std::error_code isThere;
            // A hard link is the same file under a second name, so what one side appends is there
            // for the other at once. Where the link exists already the call fails, and that error
            // is ignored on purpose.
            std::filesystem::create_hard_link(file, records[1 - from] + "1/" + FileNameOf(file), isThere);
          }
    });
    const auto send = [&](int i) {
      // The first has 40 people, the second the same 40 and twelve more.
      TMailPlan plan = Plan(people + i * more);
      plan.Record = {records[i] + "1/", disk / "Own" + std::to_string(i) + "/Sent/1/"};
      plan.Smtp.Port = servers[i].Port();
      plan.MessageDigest = std::to_string(i);
      plan.OthersInterval = 200ms;
      plan.OthersPatience = 30s;
      return std::async(std::launch::async, [plan] { return TMailRun(plan).Run(); });
    };
    std::future<std::string> first = send(0);
    std::this_thread::sleep_for(later);
    std::future<std::string> second = send(1);
    EXPECT_THAT(first.get(), AnyOf("OK", Loc("qsSentMeanwhile"), testing::StartsWith("Another computer")));
    // The first may give way or find everything done, but the second must get to its end, since
    // the last twelve are on its list alone.
    EXPECT_EQ(second.get(), "OK");
    std::vector<std::string> reached = servers[0].Reached();
    std::ranges::move(servers[1].Reached(), std::back_inserter(reached));
    // The length of the list and the size of the set are both 52, so everybody was reached and
    // nobody twice.
    EXPECT_THAT(reached, SizeIs(people + more));
    EXPECT_THAT(std::set<std::string>(reached.begin(), reached.end()), SizeIs(people + more));
  }
}

/// The campaign and a copy of it, with the same message: each gets to everybody, and hardly anybody twice.
TEST_F(MailRun, InAFolderThatAToolCopiesOneOfTwoCopiesOfACampaignWaits) {
  constexpr size_t people = 300, moment = 60; // messages until one sees the other
  TMailServer servers[2];
  std::string campaigns[2];
  for (const int i : {0, 1}) {
    campaigns[i] = folder / std::to_string(i) + "/";
    for (const char *id : {"1", "2"}) ForcePath(campaigns[i] + RecordsFolder + "/" + id);
    servers[i].OnMessage = [](const auto &) {
      std::this_thread::sleep_for(5ms);
      return "";
    };
  }
  const auto send = [&](int i) {
    TMailPlan plan = Plan(people);
    const std::string id = std::to_string(i + 1);
    // Each copy keeps a record under its own id. They can learn of each other through SameMessage,
    // which has the folder of campaigns and the digest that both share.
    plan.Record = RecordPlacesOf(campaigns[i] + "Campaign/", id);
    plan.Smtp.Port = servers[i].Port();
    plan.MessageDigest = "news";
    plan.SameMessage =
        std::make_shared<TSameMessage>(std::vector{campaigns[i]}, folder.Path(), id, std::vector<std::string>{"news"});
    plan.OthersInterval = 50ms;
    // Shorter than in the tests around it: here the one that waits must carry on within the test,
    // as both runs have to end with "OK".
    plan.OthersPatience = 2s;
    return std::async(std::launch::async, [plan] { return TMailRun(plan).Run(); });
  };
  const std::jthread tool([&](const std::stop_token &stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(30ms))
      for (const int from : {0, 1})
        for (const char *id : {"1", "2"})
          for (const std::string &file : GetFiles(campaigns[from] + RecordsFolder + "/" + id, "*.sent"))
            if (const std::string to = campaigns[1 - from] + RecordsFolder + "/" + id + "/" + FileNameOf(file);
                FileSize(to) < FileSize(file))
              WriteFile(to, ReadFile(file));
  });
  std::future<std::string> first = send(0), second = send(1);
  EXPECT_EQ(first.get(), "OK");
  EXPECT_EQ(second.get(), "OK");
  std::vector<std::string> reached = servers[0].Reached();
  std::ranges::move(servers[1].Reached(), std::back_inserter(reached));
  // Together they reach all 300 people, and at most 60 get the message a second time.
  EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), people);
  EXPECT_LE(reached.size(), people + moment);
}

TEST_F(MailRun, WhoIsReachedElsewhereDuringARunIsLeftOut) {
  TMailPlan plan = Plan(30);
  // With no interval the run may look for other records as often as it gets the chance, so the
  // file is noticed soon after it appears.
  plan.OthersInterval = 0ms;
  server.OnMessage = [&, count = 0](const auto &) mutable {
    // By the tenth message a29, the last on the list, hasn't had his turn, so the note that he was
    // reached comes in time.
    if (++count == 10) // the record of a colleague comes late
      WriteFile(plan.Record.Shared + "colleague.sent",
                "sent 1 1-2 there 1 - 1\n? " + KeyOfAddress("a29@x.example", plan.Recipients) + "\n+\ne 1-2\n");
    return "";
  };
  // The run gets a copy, because the server's function goes on reading the plan.
  TMailRun run(plan);
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(29));
  ASSERT_THAT(run.Unreached(), SizeIs(1));
  EXPECT_EQ(run.Unreached()[0].Address, "a29@x.example");
  EXPECT_EQ(run.Unreached()[0].Why, TUnreached::Elsewhere);
}

/// "0 messages sent" would frighten.
TEST_F(MailRun, WhereAColleagueReachesAllThatWereLeftItSaysSo) {
  TMailPlan plan = Plan(1);
  plan.OthersInterval = 0ms;
  // The only person is noted as reached by somebody else just before the server puts him off.
  // Instead of trying him again the run must see the note and report that, not an empty success.
  server.OnRecipient = [&](const std::string &address) {
    WriteFile(plan.Record.Shared + "colleague.sent",
              "sent 1 1-2 there 1 - 1\n? " + KeyOfAddress(address, plan.Recipients) + "\n+\ne 1-2\n");
    return "450 4.2.1 busy";
  };
  EXPECT_EQ(TMailRun(plan).Run(), Loc("qsSentMeanwhile"));
  EXPECT_THAT(server.Mails(), SizeIs(0));
}

TEST_F(MailRun, WhomTheServerOfAnotherSendRefusesGetsTheMessageFromTheOneThatGoesOn) {
  TMailPlan plan = Plan(30);
  plan.OthersInterval = 0ms;
  // A "?" with nothing behind it leaves open whether a15 was reached, so this run must hold him
  // back. The "-" written at the twentieth message says that the other server refused him, and he
  // becomes free: 30 mails, nobody left over.
  const std::string half = "sent 1 1-f there 1 - 1\n? " + KeyOfAddress("a15@x.example", plan.Recipients) + "\n";
  server.OnMessage = [&, count = 0](const auto &) mutable {
    if (++count == 10) WriteFile(plan.Record.Shared + "colleague.sent", half);
    if (count == 20) WriteFile(plan.Record.Shared + "colleague.sent", half + "-\ne 1-f\n");
    return "";
  };
  TMailRun run(plan);
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(30));
  EXPECT_THAT(run.Unreached(), SizeIs(0));
}

/// Their computers don't see each other's locks.
TEST_F(MailRun, WhoRestsGivesWayToAColleagueWhoSendsMeanwhile) {
  TMailPlan plan = Plan(5);
  plan.PauseCount = 2;
  plan.PauseLength = 3600s;
  plan.OthersInterval = 50ms;
  plan.OthersPatience = 30s;
  const std::string record = plan.Record.Shared + "colleague.sent";
  // Lets the other thread leave its last wait if the run ends without pausing again.
  std::atomic<bool> hasEnded = false;
  TMailRun run(plan);
  std::thread person([&] {
    while (!run.Progress().IsPaused) std::this_thread::sleep_for(1ms);
    std::string text = "sent 1 1-2 there 1 - 1\n";
    // The record grows for 3.5 seconds with people who aren't on this list, which shows that the
    // colleague is still sending. Resume comes after about 2.6 seconds, and in the nine steps
    // after it no mail may leave, so the count stays at 2.
    for (int i = 0; i < 35; ++i) {
      WriteFile(record, text += "? " + KeyOfAddress("b" + std::to_string(i) + "@x.example", plan.Recipients) + "\n+\n");
      std::this_thread::sleep_for(100ms);
      if (i == 25) run.Resume();
    }
    EXPECT_THAT(server.Mails(), SizeIs(2));
    // Notes a4 as reached and closes the colleague's record. The run may go on now, and of its
    // last three people a2 and a3 remain.
    WriteFile(record, text += "? " + KeyOfAddress("a4@x.example", plan.Recipients) + "\n+\ne 1-2\n");
    while (!run.Progress().IsPaused && !hasEnded) std::this_thread::sleep_for(1ms);
    run.Resume();
  });
  EXPECT_EQ(run.Run(), "OK");
  hasEnded = true;
  person.join();
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a1@x.example", "a2@x.example", "a3@x.example"));
}

TEST_F(MailRun, PeoplePutOffAreTakenAgainAtTheEnd) {
  std::map<std::string, int> tries;
  server.OnRecipient = [&](const std::string &address) {
    const int tried = ++tries[address];
    // a1 is taken at the third try, a2 at none. So three are delivered, one stays put off, and
    // that one counts as "later" and not as an error.
    const bool isPutOff = (address == "a1@x.example" && tried < 3) || address == "a2@x.example";
    return isPutOff ? "451 greylisted, come back later" : "";
  };
  TMailRun run(Plan(4));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a1@x.example", "a3@x.example"));
  EXPECT_EQ(tries["a2@x.example"], 3) << "twice more and never again";
  const TSendCounts counts = run.Progress().Counts;
  EXPECT_EQ(counts.Delivered, 3);
  EXPECT_EQ(counts.Later, 1);
  EXPECT_EQ(counts.Errors, 0);
  // He must not be noted as reached, or the next send would pass him over.
  EXPECT_EQ(Journal().count("a2@x.example"), 0U);
}

TEST_F(MailRun, AServerThatPutsOffEveryMessageEndsTheRunAfterOneMoreTry) {
  std::map<std::string, int> tries;
  server.OnMessage = [&](const TMailServer::TMail &mail) {
    for (const std::string &address : mail.Recipients) ++tries[address];
    return "451 quota exceeded";
  };
  TMailPlan plan = Plan(90);
  TMailRun run(std::move(plan));
  EXPECT_THAT(run.Run(), HasSubstr("quota exceeded"));
  // All answers are the same temporary refusal, so the run gives up after 20 of the 90 people,
  // having tried each of them twice.
  EXPECT_THAT(tries, SizeIs(20));
  for (const auto &[address, count] : tries) EXPECT_EQ(count, 2) << address;
  EXPECT_THAT(run.Unreached(), SizeIs(20)) << "they are named";
  EXPECT_THAT(Journal(), IsEmpty());
  server.OnMessage = nullptr;
  TMailPlan next = Plan(90);
  // Exactly the 70 whom the first run didn't get to: one address among them that was tried before
  // would show that the order is wrong.
  next.Maximum = 70;
  TMailRun other(std::move(next));
  EXPECT_EQ(other.Run(), "OK");
  for (const std::string &address : server.Reached())
    EXPECT_FALSE(tries.contains(address)) << "those whom nobody has tried yet come first";
}

TEST_F(MailRun, NobodyWaitsForAProviderThatTakesNoMore) {
  // People of one provider stand together in the first pass and are spread out in the second: a57
  // belongs to p5, then to p7.
  for (const bool isSorted : {true, false}) {
    StartAnew();
    TMailPlan plan = Plan(100);
    for (int i = 0; i < 100; ++i) { // of ten providers, eight take one message each
      const int provider = isSorted ? i / 10 : i % 10;
      plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + "@p" + std::to_string(provider) + ".example");
    }
    std::map<std::string, int> tried;
    server.OnRecipient = [&](const std::string &address) {
      const std::string domain = EmailDomain(address);
      // Compared as text, "p0.example" to "p7.example" come before "p8", while "p8.example" is
      // longer and comes after it. So the last two providers take everything.
      return ++tried[domain] > 1 && domain < "p8" ? "450 4.7.28 too many messages for this provider" : "";
    };
    const size_t before = server.Mails().size();
    TMailRun run(std::move(plan));
    EXPECT_EQ(run.Run(), "OK");
    // Eight providers take one message each and two take ten: 8 + 20 = 28, and the other 72 of 100
    // stay put off.
    EXPECT_EQ(server.Mails().size() - before, 28U);
    EXPECT_EQ(run.Progress().Counts.Later, 72);
    // Three tries for each of ten people would make 30, so the run has to stop asking a provider
    // that keeps saying no.
    EXPECT_LT(tried["p0.example"], 15) << "of 30 tries";
  }
}

TEST_F(MailRun, AProviderThatTakesTheMessageForSpamStopsNobodyElse) {
  TMailPlan plan = Plan(40);
  for (int i = 0; i < 40; ++i)
    plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + (i / 10 == 1 ? "@strict.example" : "@x.example"));
  std::string tried;
  // The folder is copied into the function because the plan is moved away below. The list of those
  // tried is read when a39 arrives, while the run is still going, as a killed program would leave
  // it.
  server.OnMessage = [&, folder = plan.CampaignFolder](const TMailServer::TMail &mail) {
    if (mail.Recipients.front() == "a39@x.example") tried = ReadFileIfExists(folder + CampaignFile::Tried).value_or("");
    return mail.Text.find("@strict.example") == std::string::npos ? "" : "554 5.7.1 Message rejected as spam";
  };
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_EQ(run.Progress().Counts.Delivered, 30);
  EXPECT_EQ(run.Unreached().size(), 10U) << "each is named";
  // Some of the ten were refused by the server, and the rest were held back without a try once
  // their provider's answer was clear. The two kinds must add up to ten.
  const auto heldBack = std::ranges::count(run.Unreached(), TUnreached::HeldBack, &TUnreached::Why);
  EXPECT_EQ(heldBack, 10 - std::ranges::count(run.Unreached(), TUnreached::Refused, &TUnreached::Why));
  EXPECT_GT(heldBack, 0);
  EXPECT_EQ(std::ranges::count(tried, '\n'), 10) << "after a kill they come last, also whom nobody has tried";
}

TEST_F(MailRun, ProvidersThatRefuseTheMessageStopNobodyElseWhenTheirPeopleComeFirst) {
  const auto isStrict = [](const std::string &address) { return address.find("@strict") != std::string::npos; };
  for (const Kind kind : {Kind::Personal, Kind::Shared})
    for (const bool isAtOnce : {false, true}) { // before the server has seen the message
      const std::string reply = kind == Kind::Shared ? "550 5.7.1 no" : "550 5.7.1 message content rejected as spam";
      StartAnew();
      TMailPlan plan = Plan(250, kind);
      for (int i = 0; i < 250; ++i) {
        // 240 people at two strict providers come before the ten who can be reached, so the run
        // must not take that long row of refusals for a verdict on the message itself.
        const char *domain = i < 120 ? "@strict1.example" : i < 240 ? "@strict2.example" : "@x.example";
        plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + domain);
      }
      TMailServer mails;
      plan.Smtp.Port = mails.Port();
      // No later rounds, so the ten have to be reached in the first pass.
      plan.LaterRounds = 0;
      if (isAtOnce) mails.OnRecipient = [&](const std::string &address) { return isStrict(address) ? reply : ""; };
      else
        mails.OnMessage = [&](const TMailServer::TMail &mail) {
          // One strict address spoils a shared message for everybody on it, so the ten must get
          // one that goes out without such people.
          return std::ranges::any_of(mail.Recipients, isStrict) ? reply : "";
        };
      TMailRun run(std::move(plan));
      EXPECT_EQ(run.Run(), "OK") << reply << isAtOnce;
      const std::vector<std::string> reached = mails.Reached();
      EXPECT_THAT(reached, SizeIs(10)) << reply << isAtOnce;
      EXPECT_THAT(std::set<std::string>(reached.begin(), reached.end()), SizeIs(10));
      EXPECT_THAT(run.Unreached(), SizeIs(240)) << "each is named";
    }
}

TEST_F(MailRun, ManyProvidersThatRefuseTheMessageKeepItFromNobodyBehindThem) {
  // The first 60 belong to ten strict providers and the other 60 to ten that accept, six people at
  // each: a59 is at strict9, a60 at firm10.
  constexpr int people = 120, strict = 60;
  const std::string reply = "550 5.7.1 message content rejected as spam";
  const auto isStrict = [](const std::string &address) { return address.find("@strict") != std::string::npos; };
  for (const bool isAtOnce : {false, true}) { // before the server has seen the message
    StartAnew();
    TMailPlan plan = Plan(people);
    for (int i = 0; i < people; ++i) // each provider has six
      plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + (i < strict ? "@strict" : "@firm") +
                                             std::to_string(i / 6) + ".example");
    TMailServer mails;
    plan.Smtp.Port = mails.Port();
    if (isAtOnce) mails.OnRecipient = [&](const auto &address) { return isStrict(address) ? reply : ""; };
    else mails.OnMessage = [&](const auto &mail) { return isStrict(mail.Recipients.front()) ? reply : ""; };
    TMailRun run(plan);
    EXPECT_EQ(run.Run(), "OK");
    const std::vector<std::string> reached = mails.Reached();
    EXPECT_THAT(reached, SizeIs(people - strict));
    EXPECT_THAT(std::set<std::string>(reached.begin(), reached.end()), SizeIs(people - strict));
    EXPECT_THAT(run.Unreached(), SizeIs(strict)) << "each is named";
    // Those who were refused count as processed too, and the record must be closed as ended
    // although half of the people got nothing.
    EXPECT_EQ(run.Progress().Counts.Processed, people);
    TRecord record(plan.Record);
    record.Read();
    EXPECT_TRUE(record.HasSendEnded());
  }
}

TEST_F(MailRun, ManyProvidersThatPutPeopleOffKeepTheMessageFromNobodyBehindThem) {
  // Here each person has a provider of his own, so the run sees 40 different ones put it off in a
  // row. That must not end it as it does where a single server turns everything away.
  constexpr int people = 100, busy = 40;
  TMailPlan plan = Plan(people);
  for (int i = 0; i < people; ++i)
    plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + (i < busy ? "@busy" : "@firm") + std::to_string(i) +
                                           ".example");
  server.OnMessage = [](const TMailServer::TMail &mail) {
    return mail.Recipients.front().find("@busy") == std::string::npos ? "" : "451 4.7.1 try later";
  };
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(people - busy));
  EXPECT_THAT(run.Unreached(), SizeIs(busy)) << "each is named";
}

TEST_F(MailRun, AMessageThatAllProvidersRefuseStopsTheRunWithItsReason) {
  // 300 people at one provider, at two with 150 each, or at 30 with ten each.
  for (const int providers : {1, 2, 30}) {
    StartAnew();
    TMailPlan plan = Plan(300);
    for (int i = 0; i < 300; ++i)
      plan.Recipients.Get(i).SetField(0, "a" + std::to_string(i) + "@p" + std::to_string(i * providers / 300) +
                                             ".example");
    // An hour, so a run that waited for a later round would never get to its end here. A permanent
    // refusal by everybody has to stop it at once.
    plan.LaterPause = 3600s;
    int tried = 0;
    server.OnMessage = [&](const TMailServer::TMail &) { return ++tried, "554 5.7.1 Message rejected as spam"; };
    TMailRun run(std::move(plan));
    EXPECT_THAT(run.Run(), HasSubstr("rejected as spam"));
    EXPECT_EQ(run.Place(), MendAt::Message);
    // Holds for 30 providers as well, so the run must reach its verdict without asking each of
    // them.
    EXPECT_LE(tried, 15) << providers;
  }
}

TEST_F(MailRun, FewWhoAreRefusedKeepNobodyFromTheMessageWhoWasPutOff) {
  std::atomic<bool> isGreylisted = true;
  server.OnMessage = [&](const TMailServer::TMail &mail) -> std::string {
    const std::string &address = mail.Recipients.front();
    // Twelve of the 300 numbers are multiples of 25 and are refused for good. The eleven addresses
    // that begin with a29, which are a29 and a290 to a299, are put off while the greylisting
    // lasts.
    if (std::stoi(address.substr(1)) % 25 == 0) return "554 refused as spam";
    return isGreylisted && address.starts_with("a29") ? "451 greylisted" : "";
  };
  for (const bool isOver : {false, false, true}) { // somebody who doesn't wait presses "Send" again
    isGreylisted = !isOver;
    TMailRun(Plan(300)).Run();
    // 300 - 12 - 11 = 277 in the first two passes, so the second must not write to anybody again.
    // When the greylisting is over the eleven follow and make it 288.
    EXPECT_THAT(server.Mails(), SizeIs(isOver ? 288 : 277));
  }
}

TEST_F(MailRun, WhoWasRefusedComesLastAlsoAfterAKill) {
  const TMailPlan plan = Plan(20);
  std::string tried;
  server.OnMessage = [&](const TMailServer::TMail &mail) {
    const bool isRefused = mail.Recipients.front() == "a3@x.example";
    // a19 is the last on the list, so the file is read while the run is still under way and shows
    // what a kill at that point would leave behind.
    if (mail.Recipients.front() == "a19@x.example")
      tried = ReadFileIfExists(plan.CampaignFolder + CampaignFile::Tried).value_or("");
    return isRefused ? "554 refused as spam" : "";
  };
  EXPECT_EQ(TMailRun(plan).Run(), "OK");
  EXPECT_EQ(tried, "a3@x.example -\r\n");
}

TEST_F(MailRun, EverybodyIsReachedWhomTheServerGreylistsAfterTheMessage) {
  for (const Kind kind : {Kind::Personal, Kind::Shared}) {
    std::set<std::string> known;
    TMailServer grey;
    grey.OnMessage = [&](const TMailServer::TMail &mail) {
      bool isNew = false;
      // The insertion has to happen for each address, so the loop doesn't stop at the first new
      // one. A shared message is put off while it has a stranger on it, and the same group passes
      // at the next try.
      for (const std::string &address : mail.Recipients) isNew |= known.insert(address).second;
      return isNew ? "451 4.7.1 greylisted" : "";
    };
    constexpr int people = 300;
    TMailPlan plan = Plan(people, kind);
    plan.Smtp.Port = grey.Port();
    TMailRun run(std::move(plan));
    EXPECT_EQ(run.Run(), "OK");
    const std::vector<std::string> reached = grey.Reached();
    // All 300 were put off at first, yet the run must come back to them; the equal size of the set
    // shows that nobody got two.
    EXPECT_EQ(reached.size(), size_t{people});
    EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), size_t{people});
    StartAnew();
  }
}

TEST_F(MailRun, WhomTheServerRefusedIsFreeBeforeTheNextTry) {
  std::vector<std::multiset<std::string>> known; // at each message, of those before
  // OnData runs before OnMessage for the same mail, so the size is 1 while the first message is
  // answered. That one is refused with a closing connection, and the second is accepted.
  server.OnMessage = [&](const TMailServer::TMail &) { return known.size() == 1 ? "421 closing" : ""; };
  server.OnData = [&](const TMailServer::TMail &) {
    known.push_back(Journal());
    return "";
  };
  TMailPlan plan = Plan(100, Kind::Shared);
  plan.RetryPause = 10ms;
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  ASSERT_THAT(known, SizeIs(2));
  EXPECT_THAT(known[1], IsEmpty()) << "a program that dies in the pause has sent them nothing";
  EXPECT_THAT(Journal(), SizeIs(100));
}

TEST_F(MailRun, WhoLandsOnAListDuringAPauseIsLeftOut) {
  TMailPlan plan = Plan(4);
  plan.PauseCount = 2;
  plan.PauseLength = 1s;
  const TReadings readings;
  plan.ReadLists = readings.Of([this] {
    auto lists = std::make_shared<TRowlists>();
    TDataList rows;
    // The list is empty until the first mail has arrived, so just a reading during or after the
    // pause can contain the new entry. Its capital letter shows that addresses are compared
    // without regard to case.
    rows.LoadFromText(server.Mails().empty() ? "Email\r\n" : "Email\r\nA2@x.example\r\n");
    lists->Add(ListKind::Emails, rows);
    return lists;
  });
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a1@x.example", "a3@x.example"));
  EXPECT_EQ(run.Progress().Counts.Listed, 1);
  ASSERT_THAT(run.Unreached(), SizeIs(1)) << "the history names him";
  EXPECT_EQ(run.Unreached()[0].Address, "a2@x.example");
}

TEST_F(MailRun, WhoSaysNoDuringARunIsLeftOut) {
  TMailPlan plan = Plan(40);
  // Forty messages of 10 ms take at least 0.4 seconds, which leaves time for many readings at this
  // interval.
  plan.ListsInterval = 20ms;
  server.OnMessage = [](const TMailServer::TMail &) { return std::this_thread::sleep_for(10ms), ""; };
  std::atomic<int> readings = 0;
  // Declared after the counter, so it ends first and a late reading can't touch a counter that is
  // gone.
  const TReadings ofTest;
  plan.ReadLists = ofTest.Of([&]() -> std::shared_ptr<const TRowlists> {
    if (++readings % 2 == 0) return nullptr; // a disk that isn't there now frees nobody
    auto lists = std::make_shared<TRowlists>();
    // The entry is the last person on the list, who is still to come when the first mail has
    // arrived. A reading that yields nothing must leave the earlier lists in force, or he could
    // slip through in between.
    if (!server.Mails().empty()) lists->AddEntry("a39@x.example");
    return lists;
  });
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), testing::AllOf(SizeIs(39), testing::Not(testing::Contains("a39@x.example"))));
  EXPECT_GT(readings, 4);
}

TEST_F(MailRun, WhoSaysNoWhileTheServerIsAwaitedIsLeftOut) {
  TMailPlan plan = Plan(2);
  plan.ListsInterval = 20ms;
  std::atomic<bool> hasSaidNo = false;
  const TReadings readings;
  plan.ReadLists = readings.Of([&] {
    auto lists = std::make_shared<TRowlists>();
    if (hasSaidNo) lists->AddEntry("a0@x.example");
    return lists;
  });
  // Occupies the server, so the run stays waiting for its turn with a0 at the head of its list.
  TLineSocket other; // the server takes one after the other
  other.Connect("localhost", server.Port());
  TMailRun run(std::move(plan));
  std::jthread meanwhile([&] {
    std::this_thread::sleep_for(300ms);
    // Set before the socket closes, so the refusal is on the lists by the time the server turns to
    // the run. The 300 ms stay well below the plan's timeout of 2 seconds.
    hasSaidNo = true;
    other.Close();
  });
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), testing::ElementsAre("a1@x.example"));
  EXPECT_EQ(run.Progress().Counts.Listed, 1);
}

TEST_F(MailRun, AfterAStandstillNobodyGoesByOldLists) {
  std::atomic<bool> hasSaidNo = false;
  const TReadings readings;
  const auto read = readings.Of([&] {
    auto lists = std::make_shared<TRowlists>();
    if (hasSaidNo) lists->AddEntry("a0@x.example");
    return lists;
  });
  TListsOfRun lists(read, 20ms);
  // Longer than the interval, so the next call finds lists that are due to be read again.
  std::this_thread::sleep_for(30ms);
  EXPECT_FALSE(lists.Now()->IsInBlackList("a0@x.example"));
  std::this_thread::sleep_for(100ms); // meanwhile they were read once more
  hasSaidNo = true;
  // Lists read before the standstill don't contain a0. Now must not hand them out, but has to
  // return what was read after the change.
  EXPECT_TRUE(lists.Now()->IsInBlackList("a0@x.example"));
}

TEST_F(MailRun, TheMakersCopyLeavesOnlyWhereItHasAnAddress) {
  TMailPlan plan = Plan(2);
  // The first address receives the copy and the second stands in its To line, as the checks below
  // show. Plan sets no notice, which is why the other tests can count their mails without one.
  plan.Notice = {"count@maker.example", "somebody@maker.example"};
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  ASSERT_THAT(server.Mails(), SizeIs(3));
  const TMailServer::TMail copy = server.Mails().back();
  EXPECT_THAT(copy.Recipients, ElementsAre("count@maker.example"));
  EXPECT_THAT(copy.Text, testing::AllOf(HasSubstr("Tovarelle-ID:000002"), HasSubstr("To: somebody@maker.example")));
}

TEST_F(MailRun, TellsWhyNobodyIsReachedAndWhereThatIsMended) {
  server.OnRecipient = [](const std::string &) { return "554 5.7.1 Relay access denied"; };
  for (const int people : {1, 400}) { // a test, and a list
    TMailRun run(Plan(people));
    // The advice comes first and the server's own words follow. A refused relay concerns the login
    // and not the recipient, so the run must stop after a few people even with 400 on the list,
    // and name three at most.
    EXPECT_EQ(run.Run(), Loc("qsAnswerNeedsLogin") + "\r\n554 5.7.1 Relay access denied");
    EXPECT_EQ(run.Place(), MendAt::Login);
    EXPECT_LE(run.Unreached().size(), 3U);
  }
}

TEST_F(MailRun, AWrongPortIsMendedWhereThePortStands) {
  TMailPlan plan = Plan(1);
  plan.IsTest = true;
  plan.Tests = TTestAddresses("me@x.example");
  // Nothing is expected to listen on this port, so the connection fails. The answer has to suggest
  // 465 and point to the place where the port is set.
  plan.Smtp.Port = 1;
  TMailRun run(std::move(plan));
  EXPECT_THAT(run.Run(), HasSubstr("465"));
  EXPECT_EQ(run.Place(), MendAt::Port);
}

TEST_F(MailRun, NobodyIsInTheJournalWhomEveryMessageRefuses) {
  server.OnMessage = [](const TMailServer::TMail &) { return "451 try later"; };
  TMailRun run(Plan(9));
  EXPECT_THAT(run.Run(), HasSubstr("try later"));
  // A refusal after the whole message has been sent must clear people from the record as well;
  // otherwise the next send would leave all nine out.
  EXPECT_THAT(Journal(), IsEmpty()) << "nobody was reached";
}

TEST_F(MailRun, FiftyOfAThousandAreRefusedInTenWaysAndTheOthersGetTheirMessage) {
  constexpr int people = 1000;
  const char *const ways[] = {"550 5.1.1 unknown", "552 full", "450 later", "421 no", "-"};
  const auto wayOf = [](const std::string &address) { // every twentieth, each in another way
    const int number = std::atoi(address.c_str() + 1);
    // Picks 13, 33, 53 and so on up to 993, which makes 50 people. a13 has 13 / 20 % 10 = 0 and
    // a113 has 5; a213 begins again at 0, so each way falls to five people.
    return number % 20 == 13 ? number / 20 % 10 : -1;
  };
  const auto refuse = [&](const std::string &address, int first) {
    // Ways 0 to 4 are refusals at the recipient; 5 comes at DATA below, and 6 to 9 after the
    // message, where they use the first four answers again.
    const int way = wayOf(address) - first;
    return way >= 0 && way < 5 ? std::string(ways[way]) : "";
  };
  for (const bool ahead : {true, false}) {
    TMailServer strict;
    // Where commands leave together, answers to several of them arrive at once and have to be
    // matched to the right person.
    strict.TakesCommandsAhead = ahead;
    strict.OnRecipient = [&](const std::string &address) { return refuse(address, 0); };
    strict.OnData = [&](const TMailServer::TMail &mail) {
      return wayOf(mail.Recipients[0]) == 5 ? "554 5.7.1 not for this one" : "";
    };
    strict.OnMessage = [&](const TMailServer::TMail &mail) {
      const int way = wayOf(mail.Recipients[0]);
      return way > 5 ? std::string(ways[way - 6]) : "";
    };
    TMailPlan plan = Plan(people);
    plan.Smtp.Port = strict.Port();
    plan.RetryPause = 0ms;
    TMailRun run(std::move(plan));
    EXPECT_EQ(run.Run(), "OK");
    const std::vector<std::string> reached = strict.Reached();
    EXPECT_EQ(reached.size(), 950U);
    EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), 950U);
    EXPECT_THAT(run.Unreached(), SizeIs(50));
    // The reason must be kept for each of them, whichever step the refusal came at.
    for (const TUnreached &person : run.Unreached()) EXPECT_NE(person.Reason, "") << person.Address;
    StartAnew();
  }
}

TEST_F(MailRun, CommandsLeaveTogetherWhereTheServerTakesThem) {
  constexpr int people = 60;
  int flights[2];
  for (const bool ahead : {false, true}) {
    TMailServer distant;
    distant.TakesCommandsAhead = ahead;
    // Gives each trip to the server a delay, as a distant one has.
    distant.Distance = 3ms;
    TMailPlan plan = Plan(people);
    plan.Smtp.Port = distant.Port();
    TMailRun run(std::move(plan));
    EXPECT_EQ(run.Run(), "OK");
    EXPECT_THAT(distant.Mails(), SizeIs(people));
    flights[ahead] = distant.Flights;
    StartAnew();
  }
  // One by one, a mail needs a trip for the sender, the recipient, DATA and the message itself: at
  // least 4 * 60 = 240. Sent together they need about two a mail, which makes 120 and a small
  // allowance.
  EXPECT_GE(flights[0], 4 * people);
  // Until the server is trusted, the end of a message has a flight of its own.
  EXPECT_LE(flights[1], 2 * people + TSPAM::GoodMessagesForTrust + 10);
}

TEST_F(MailRun, AfterAFullDiskTheNextSendReachesExactlyTheOthers) {
  // Without this the signal for a file that grows too large would end the whole process. Ignored,
  // it lets the write fail with an error, which is what the run has to handle.
  signal(SIGXFSZ, SIG_IGN);
  for (const Kind kind : {Kind::Personal, Kind::Shared}) {
    TMailServer mails;
    const auto send = [&] {
      TMailPlan plan = Plan(900, kind);
      plan.Smtp.Port = mails.Port();
      return TMailRun(std::move(plan)).Run();
    };
    rlimit before{}, small{};
    getrlimit(RLIMIT_FSIZE, &before);
    // Just the soft limit is lowered; the hard one stays, so the old value can be set again. The
    // limit applies to the entire process, which is why it is lifted right after the send.
    small = {7000, before.rlim_max}; // room for some hundred
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string status = send();
    setrlimit(RLIMIT_FSIZE, &before);
    const std::string text = Loc("qsSendNoDisk");
    // Compared up to the placeholder, since the rest of the message contains a path.
    EXPECT_TRUE(status.starts_with(text.substr(0, text.find("%s")))) << status;
    EXPECT_THAT(status, HasSubstr(RecordsFolder));
    const std::vector<std::string> reached = mails.Reached();
    EXPECT_GT(reached.size(), 0U);
    EXPECT_LT(reached.size(), 900U);
    // The record and the server must agree exactly: a person who was reached but isn't noted would
    // get a second message from the next send, and one noted wrongly would get none.
    EXPECT_EQ(Journal(), std::multiset<std::string>(reached.begin(), reached.end()));
    EXPECT_EQ(send(), "OK");
    const std::vector<std::string> all = mails.Reached();
    // The second send adds just those who were missing, so the list and the set both come to 900.
    EXPECT_EQ(all.size(), 900U);
    EXPECT_EQ(std::set<std::string>(all.begin(), all.end()).size(), 900U);
    StartAnew();
  }
}

TEST_F(MailRun, WhoAsksForAPauseWhileTheServerIsAwayGoesOnReadingThatItComes) {
  // So many people that the run can't finish by itself while the test takes the server away.
  TMailPlan plan = Plan(100'000);
  auto mails = std::make_unique<TMailServer>();
  // The port is kept, because the server that comes back must be found at the same place.
  const int port = plan.Smtp.Port = mails->Port();
  plan.RetryPause = 5ms;
  TMailRun run(std::move(plan));
  auto end = std::async(std::launch::async, [&] { return run.Run(); });
  while (mails->Mails().size() < 100) std::this_thread::sleep_for(1ms);
  mails.reset();
  while (run.Progress().Action != LocFormat("qsSmtpAway", "localhost")) std::this_thread::sleep_for(1ms);
  run.Pause();
  std::this_thread::sleep_for(200ms); // many tries
  // The wish for a pause must neither hide that the server is away nor end the tries to reach it.
  EXPECT_EQ(run.Progress().Action, LocFormat("qsSmtpAway", "localhost") + " Your pause begins after that.");
  mails = std::make_unique<TMailServer>(port);
  while (!run.Progress().IsPaused) std::this_thread::sleep_for(1ms);
  // The new server starts with no mails, so this one is the message that was waiting; the pause
  // takes hold right after it.
  EXPECT_THAT(mails->Mails(), SizeIs(1));
  run.Stop();
  EXPECT_EQ(end.get(), "OK");
}

TEST_F(MailRun, AServerThatIsAwayForAWhileEndsNothingAndAStopEndsTheWait) {
  TMailPlan plan = Plan(100'000);
  auto mails = std::make_unique<TMailServer>();
  const int port = plan.Smtp.Port = mails->Port();
  plan.RetryPause = 5ms;
  TMailRun run(std::move(plan));
  auto end = std::async(std::launch::async, [&] { return run.Run(); });
  // The server comes back after the first absence and its count begins at 0 again. After the
  // second it stays away, so the run is still waiting when Stop is called.
  for (int absences = 0; absences < 2; ++absences) {
    while (mails->Mails().size() < 100) std::this_thread::sleep_for(1ms);
    mails.reset();
    const auto waits = [&] { return run.Progress().Action == LocFormat("qsSmtpAway", "localhost"); };
    while (!waits()) std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(300ms); // many tries
    EXPECT_TRUE(waits());
    if (absences == 0) mails = std::make_unique<TMailServer>(port);
  }
  run.Stop();
  // A stop has to break into the wait for the server, which would otherwise go on without end.
  EXPECT_EQ(end.wait_for(1s), std::future_status::ready);
  EXPECT_EQ(end.get(), "OK");
  const TSendCounts counts = run.Progress().Counts;
  // People who were waiting when the server went must not be counted as dealt with.
  EXPECT_EQ(counts.Processed, counts.Delivered) << "nobody else was written to";
}

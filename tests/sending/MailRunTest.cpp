// A run by itself: pauses, servers that put people off or break down, and a disk that takes nothing more.
#include "sending/MailRun.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReceivedJournal.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/TemporaryFolder.h"
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <set>
#include <sys/resource.h>
#include <thread>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class MailRun : public testing::Test {
protected:
  MailRun() {
    SetLanguage("us");
    LoadLanguage();
  }
  TMailPlan Plan(int people) {
    TMailPlan plan;
    plan.CampaignFolder = folder.Path();
    ForcePath(folder / "Recipients");
    plan.Message.HeaderLines = {{"From", "shop@example.org"}, {"To", " <{Email}>"}, {"Subject", "News"}};
    plan.Message.Columns = {{"Email", ContentKind::Email}};
    plan.Message.Text = "Hello";
    std::string list = "Email\r\n";
    for (int i = 0; i < people; ++i) list += "a" + std::to_string(i) + "@x.example\r\n";
    plan.Recipients.LoadFromText(list);
    plan.Smtp.Server = "localhost";
    plan.Smtp.Port = server.Port();
    plan.Smtp.Timeout = 2;
    plan.Maximum = people;
    plan.LaterPause = 0s;
    return plan;
  }
  /// Who stands in the journal at the end.
  std::multiset<std::string> Journal() const {
    std::multiset<std::string> people;
    TReceivedJournal::Read(ReadFileIfExists(folder.Path() + CampaignFile::Received).value_or(""),
                           [&](std::string_view address, SentState state) {
                             if (state == SentState::NotSent) people.extract(std::string(address));
                             else people.emplace(address);
                           });
    return people;
  }

  TTemporaryFolder folder;
  TMailServer server;
};

TEST_F(MailRun, PausesByItselfAndIsResumedByCommand) {
  TMailPlan plan = Plan(5);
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

TEST_F(MailRun, APersonsPauseHoldsUntilTheyGoOnOrStop) {
  TMailRun run(Plan(4));
  run.Pause();
  std::thread person([&] {
    while (!run.Progress().IsPaused) std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(run.Progress().ResumeTime) << "it doesn't end by itself";
    run.Stop();
  });
  EXPECT_EQ(run.Run(), "OK");
  person.join();
  EXPECT_THAT(server.Mails(), SizeIs(1)) << "the message that was on its way";
}

TEST_F(MailRun, PeoplePutOffAreTakenAgainAtTheEnd) {
  std::map<std::string, int> tries;
  server.OnRecipient = [&](const std::string &address) {
    const int tried = ++tries[address];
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
  EXPECT_EQ(Journal().count("a2@x.example"), 0U);
}

TEST_F(MailRun, AServerThatPutsOffEveryMessageEndsTheRun) {
  server.OnMessage = [](const TMailServer::TMail &) { return "451 try later"; };
  TMailPlan plan = Plan(9);
  TMailRun run(std::move(plan));
  EXPECT_THAT(run.Run(), HasSubstr("try later"));
  server.OnMessage = nullptr;
  TMailPlan next = Plan(9);
  next.Maximum = 4;
  TMailRun other(std::move(next));
  EXPECT_EQ(other.Run(), "OK");
  EXPECT_THAT(server.Reached(), ElementsAre("a5@x.example", "a6@x.example", "a7@x.example", "a8@x.example"))
      << "those whom nobody has tried yet come first";
}

TEST_F(MailRun, WhoLandsOnAListDuringAPauseIsLeftOut) {
  TMailPlan plan = Plan(4);
  plan.PauseCount = 2;
  plan.PauseLength = 1s;
  plan.ReadLists = [this] {
    auto lists = std::make_shared<TRowlists>();
    TDataList rows;
    rows.LoadFromText(server.Mails().empty() ? "Email\r\n" : "Email\r\nA2@x.example\r\n");
    lists->Add(ListKind::Emails, rows);
    return lists;
  };
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a1@x.example", "a3@x.example"));
  EXPECT_EQ(run.Progress().Counts.Listed, 1);
}

TEST_F(MailRun, WhoSaysNoDuringARunIsLeftOut) {
  TMailPlan plan = Plan(40);
  plan.ListsInterval = 20ms;
  server.OnMessage = [](const TMailServer::TMail &) { return std::this_thread::sleep_for(10ms), ""; };
  std::atomic<int> readings = 0;
  plan.ReadLists = [&]() -> std::shared_ptr<const TRowlists> {
    if (++readings % 2 == 0) return nullptr; // a disk that isn't there now frees nobody
    auto lists = std::make_shared<TRowlists>();
    if (!server.Mails().empty()) lists->AddEntry("a39@x.example");
    return lists;
  };
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  EXPECT_THAT(server.Reached(), testing::AllOf(SizeIs(39), testing::Not(testing::Contains("a39@x.example"))));
  EXPECT_GT(readings, 4);
}

TEST_F(MailRun, AfterAStandstillNobodyGoesByOldLists) {
  std::atomic<bool> hasSaidNo = false;
  const auto read = [&] {
    auto lists = std::make_shared<TRowlists>();
    if (hasSaidNo) lists->AddEntry("a0@x.example");
    return lists;
  };
  TListsOfRun lists(read, 20ms);
  std::this_thread::sleep_for(30ms);
  EXPECT_FALSE(lists.Now()->IsInBlackList("a0@x.example"));
  std::this_thread::sleep_for(100ms); // meanwhile they were read once more
  hasSaidNo = true;
  EXPECT_TRUE(lists.Now()->IsInBlackList("a0@x.example"));
}

TEST_F(MailRun, TheMakersCopyLeavesOnlyWhereItHasAnAddress) {
  TMailPlan plan = Plan(2);
  plan.Notice = {"count@maker.example", "somebody@maker.example"};
  TMailRun run(std::move(plan));
  EXPECT_EQ(run.Run(), "OK");
  ASSERT_THAT(server.Mails(), SizeIs(3));
  const TMailServer::TMail copy = server.Mails().back();
  EXPECT_THAT(copy.Recipients, ElementsAre("count@maker.example"));
  EXPECT_THAT(copy.Text, testing::AllOf(HasSubstr("Tovarelle-ID:000002"), HasSubstr("To: somebody@maker.example")));
}

TEST_F(MailRun, NobodyIsInTheJournalWhomEveryMessageRefuses) {
  server.OnMessage = [](const TMailServer::TMail &) { return "451 try later"; };
  TMailRun run(Plan(9));
  EXPECT_THAT(run.Run(), HasSubstr("try later"));
  EXPECT_THAT(Journal(), IsEmpty()) << "nobody was reached";
}

TEST_F(MailRun, FiftyOfAThousandAreRefusedInTenWaysAndTheOthersGetTheirMessage) {
  constexpr int people = 1000;
  const char *const ways[] = {"550 5.1.1 unknown", "552 full", "450 later", "421 no", "-"};
  const auto wayOf = [](const std::string &address) { // every twentieth, each in another way
    const int number = std::atoi(address.c_str() + 1);
    return number % 20 == 13 ? number / 20 % 10 : -1;
  };
  const auto refuse = [&](const std::string &address, int first) {
    const int way = wayOf(address) - first;
    return way >= 0 && way < 5 ? std::string(ways[way]) : "";
  };
  for (const bool ahead : {true, false}) {
    TMailServer strict;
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
    for (const TUnreached &person : run.Unreached()) EXPECT_NE(person.Reason, "") << person.Address;
    std::filesystem::remove_all(folder / "Recipients");
  }
}

TEST_F(MailRun, CommandsLeaveTogetherWhereTheServerTakesThem) {
  constexpr int people = 60;
  int flights[2];
  for (const bool ahead : {false, true}) {
    TMailServer distant;
    distant.TakesCommandsAhead = ahead;
    distant.Distance = 3ms;
    TMailPlan plan = Plan(people);
    plan.Smtp.Port = distant.Port();
    TMailRun run(std::move(plan));
    EXPECT_EQ(run.Run(), "OK");
    EXPECT_THAT(distant.Mails(), SizeIs(people));
    flights[ahead] = distant.Flights;
    std::filesystem::remove_all(folder / "Recipients");
  }
  EXPECT_GE(flights[0], 4 * people);
  // Until the server is trusted, the end of a message has a flight of its own.
  EXPECT_LE(flights[1], 2 * people + TSPAM::GoodMessagesForTrust + 10);
}

TEST_F(MailRun, AFullDiskStopsBeforeTheMessageLeaves) {
  TMailPlan plan = Plan(300);
  TMailRun run(std::move(plan));
  signal(SIGXFSZ, SIG_IGN);
  rlimit before{}, small{};
  getrlimit(RLIMIT_FSIZE, &before);
  small = {2500, before.rlim_max}; // room for the first hundred
  setrlimit(RLIMIT_FSIZE, &small);
  const std::string status = run.Run();
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_THAT(status, HasSubstr("Recipients/"));
  const std::vector<std::string> reached = server.Reached();
  EXPECT_LT(reached.size(), 300U);
  const std::multiset<std::string> known = Journal();
  EXPECT_EQ(known.size(), reached.size());
  for (const std::string &address : reached) EXPECT_EQ(known.count(address), 1U) << address;
}

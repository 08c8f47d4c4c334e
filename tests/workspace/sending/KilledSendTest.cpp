// One long send whose program is killed at random moments and started again, KILLS times (200 in the environment make it
// a long run, SEED another one). Nobody may get the message twice, and nobody may be left out but who was about to get it at a kill.
#include "campaign/CampaignFiles.h"
#include "recipients/Placeholders.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/TemporaryFolder.h"
#include "workspace/sending/CampaignFolder.h"
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <gmock/gmock.h>
#include <random>
#include <set>
#include <thread>

TEST(KilledSend, GoesOnAfterTheMachineHasSlept) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  const TTemporaryFolder disk;
  const std::string folder = disk / "Spring/";
  TMailServer server;
  server.IdleSeconds = 1;
  MakeCampaign(folder, 60, server.Port());
  TChildProcess program(SendCommand(folder), disk / "output");
  while (program.Running() && server.Mails().size() < 25) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  ASSERT_EQ(kill(program.Pid(), SIGSTOP), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(2500));
  ASSERT_EQ(kill(program.Pid(), SIGCONT), 0);
  while (program.Running()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  const std::vector<std::string> reached = server.Reached();
  // Whose message was on the line when the server hung up may have it: they aren't written to again.
  EXPECT_GE(reached.size(), 59U);
  EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), reached.size());
}

TEST(KilledSend, TwoProgramsOnOneFolderMailNobodyTwice) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  const TTemporaryFolder disk;
  const std::string folder = disk / "Spring/";
  constexpr int people = 300;
  TMailServer server;
  MakeCampaign(folder, people, server.Port());
  {
    TChildProcess one(SendCommand(folder), disk / "one"), other(SendCommand(folder), disk / "other");
    while (one.Running() || other.Running()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  const std::vector<std::string> reached = server.Reached();
  EXPECT_EQ(reached.size(), people) << ReadFile(disk / "one") << ReadFile(disk / "other");
  EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), people);
  TCampaignDocument campaign;
  campaign.Load(folder);
  PrepareRecipients(campaign);
  EXPECT_EQ(campaign.SentCount(), people) << "neither has written over what the other knew";
  EXPECT_EQ(campaign.Preferences.SendCount, people);
  EXPECT_THAT(campaign.History.Nodes, testing::Contains(THistoryNode{3, LocFormat("qsSentResult", people)}));
  const std::string told = ReadFile(disk / "one") + ReadFile(disk / "other");
  EXPECT_THAT(told,
              testing::AnyOf(testing::HasSubstr(Loc("qsSentElsewhere")), testing::HasSubstr(Loc("qsSentMeanwhile")),
                             testing::HasSubstr("Another computer"), testing::HasSubstr(Loc("qsSendCopySaved"))));
}

TEST(KilledSend, NobodyTwiceAndNobodyForgotten) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  const int kills = FromEnvironment("KILLS", 6), people = kills * 60;
  const TTemporaryFolder disk;
  const std::string folder = disk / "Spring/", output = disk / "output";
  TMailServer server;
  MakeCampaign(folder, people, server.Port());
  const std::vector<std::string> command = SendCommand(folder);

  const int seed = FromEnvironment("SEED", 20);
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  std::mt19937 random(static_cast<std::mt19937::result_type>(seed));
  int interrupted = 0;
  for (int i = 0; i < kills; ++i) {
    const size_t before = server.Mails().size();
    TChildProcess program(command, output);
    while (program.Running() && server.Mails().size() == before)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
    interrupted += program.Running();
    program.Kill();
  }
  {
    TChildProcess last(command, output);
    while (last.Running()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }

  const std::vector<std::string> reached = server.Reached();
  const std::set<std::string> different(reached.begin(), reached.end());
  EXPECT_EQ(reached.size(), different.size()) << "somebody got it twice";
  EXPECT_GE(static_cast<int>(different.size()), people - interrupted);
  EXPECT_GT(interrupted, kills / 2) << "the test kills too late";
  TCampaignDocument campaign;
  campaign.Load(folder);
  EXPECT_EQ(campaign.SentCount(), people) << "the last session left nobody to be sent to";
  RecordProperty("LeftOut", people - static_cast<int>(different.size()));
  std::printf("SEED=%d: %d kills, %d people, %zu reached\n", seed, interrupted, people, different.size());
}

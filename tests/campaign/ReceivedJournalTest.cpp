#include "campaign/ReceivedJournal.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <gmock/gmock.h>
#include <memory>
#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ReceivedJournal, AnnouncedPeopleCountAsReachedOnlyAfterAnotherStartOfTheMachine) {
  const TTemporaryFolder folder;
  const std::string announced = folder.Path() + CampaignFile::Announced;
  std::string killed;
  {
    TReceivedJournal journal(folder.Path());
    journal.Announce({"a@x.example", "b@x.example"});
    journal.TakeAnnounced({"a@x.example", "b@x.example"});
    const std::string first = "a@x.example";
    journal.EmailsDbWrite({&first, 1});
    killed = ReadFile(announced);
  }
  EXPECT_FALSE(FileExists(announced)) << "the journal knows all of them";

  WriteFile(announced, killed);
  EXPECT_THAT(TReceivedJournal::ReadAnnounced(folder.Path()), IsEmpty()) << "only the program died";
  WriteFile(announced, "another start\r\n" + killed.substr(killed.find('\n') + 1));
  EXPECT_THAT(TReceivedJournal::ReadAnnounced(folder.Path()), ElementsAre("b@x.example"))
      << "the journal knows the other";
}

TEST(ReceivedJournal, EachEndOfAMessageTellsWhoWasReachedAndWhoMayHaveBeen) {
  struct {
    MessageFate fate; // OnItsWay: the program died
    bool isReached, isDoubtful;
  } const cases[] = {{MessageFate::Arrived, true, false},
                     {MessageFate::Refused, false, false},
                     {MessageFate::Unanswered, true, true},
                     {MessageFate::OnItsWay, true, true}};
  for (const auto &[fate, isReached, isDoubtful] : cases) {
    SCOPED_TRACE(static_cast<char>(fate));
    const TTemporaryFolder folder;
    const std::vector<std::string> first = {"a@x.example", "b@x.example"}, next = {"c@x.example"};
    const auto reached = [&] {
      std::vector<std::string> people;
      TReceivedJournal::Read(ReadFile(folder.Path() + CampaignFile::Received),
                             [&](std::string_view address, SentState) { people.emplace_back(address); });
      return people;
    };
    {
      TReceivedJournal journal(folder.Path());
      journal.EmailsDbWrite(first);
      if (fate != MessageFate::OnItsWay) journal.Conclude(fate);
      EXPECT_THAT(TReceivedJournal::Doubtful(folder.Path()), IsEmpty()) << "it goes on";
    }
    EXPECT_EQ(reached(), isReached ? first : std::vector<std::string>());
    EXPECT_EQ(TReceivedJournal::Doubtful(folder.Path()), isDoubtful ? first : std::vector<std::string>());
    {
      TReceivedJournal journal(folder.Path()); // of the next send
      journal.EmailsDbWrite(next);
      journal.Conclude(MessageFate::Arrived);
    }
    EXPECT_EQ(TReceivedJournal::Doubtful(folder.Path()), isDoubtful ? first : std::vector<std::string>());
    TReceivedJournal::FreeDoubtful(folder.Path());
    EXPECT_THAT(TReceivedJournal::Doubtful(folder.Path()), IsEmpty());
    EXPECT_EQ(reached().size(), isReached && !isDoubtful ? 3U : 1U);
  }
}

TEST(ReceivedJournal, TwoSendsOfOneCampaignAreToldFromASaveThatTakesAMoment) {
  const TTemporaryFolder folder;
  {
    const TReceivedJournal first(folder.Path());
    EXPECT_TRUE(TReceivedJournal::IsInUse(folder.Path()));
    EXPECT_THROW(TReceivedJournal(folder.Path()), ETovarelle);
  }
  EXPECT_FALSE(TReceivedJournal::IsInUse(folder.Path()));
  auto save = std::make_unique<TMergedJournal>(folder.Path() + CampaignFile::Received, 0);
  ASSERT_TRUE(save->MayBeRemoved());
  std::jthread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(700));
    save.reset();
  });
  EXPECT_NO_THROW(TReceivedJournal(folder.Path()));
}

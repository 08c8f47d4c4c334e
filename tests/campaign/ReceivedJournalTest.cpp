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
  EXPECT_THAT(TReceivedJournal::ReadAnnounced(folder.Path()), ElementsAre("a@x.example", "b@x.example"));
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

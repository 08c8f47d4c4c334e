#include "campaign/ReceivedJournal.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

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

#include "campaign/FolderState.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "support/Share.h"
#include <filesystem>
#include <gtest/gtest.h>

class FolderStates : public testing::Test {
protected:
  static void Make(const std::string &folder) {
    MakeCampaignFolders(folder);
    WriteFile(folder + CampaignFile::Html, "");
  }
  void Open(const std::string &folder) {
    Make(folder);
    campaign.Folder = folder;
    campaign.Hold();
    EXPECT_EQ(StateOfFolder(campaign), FolderState::There);
  }
  const TTemporaryFolder disk{MemoryDisk()};
  const std::string campaigns = disk / "Campaigns/";
  TCampaign campaign;
};

TEST_F(FolderStates, MovedDeletedAndPutBack) {
  Open(campaigns + "Winter/");
  std::filesystem::rename(campaigns + "Winter", campaigns + "Spring");
  EXPECT_EQ(StateOfFolder(campaign), FolderState::Moved);
  EXPECT_EQ(campaign.Place()->MovedTo(), campaigns + "Spring/");
  DelTree(campaigns + "Spring");
  EXPECT_EQ(StateOfFolder(campaign), FolderState::Gone);
  Make(campaigns + "Winter/");
  EXPECT_EQ(StateOfFolder(campaign), FolderState::There);
  DelTree(campaigns);
  EXPECT_EQ(StateOfFolder(campaign), FolderState::Away) << "nobody deletes all campaigns at once";
}

TEST_F(FolderStates, TheShareGoesAndComesBack) {
  if (!TShare::IsPossible()) GTEST_SKIP() << "may not mount";
  ForcePath(campaigns);
  WriteFile(campaigns + "left.txt", "what somebody has once written below the share");
  TShare share(campaigns);
  Open(campaigns + "Winter/");
  for (int i = 0; i < 2; ++i) {
    share.Leave();
    EXPECT_EQ(StateOfFolder(campaign), FolderState::Away);
    EXPECT_ANY_THROW(MakeCampaignFolders(campaigns + "Winter/"));
    share.Return();
    EXPECT_EQ(StateOfFolder(campaign), FolderState::There);
  }
  share.Leave();
  DelTree(share.Server() + "Winter"); // by a colleague
  share.Return();
  EXPECT_EQ(StateOfFolder(campaign), FolderState::Gone);
}

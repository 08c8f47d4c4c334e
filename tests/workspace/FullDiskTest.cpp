// The disk fills up under each command that writes campaigns: all that were there stay whole, and none is there by half.
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Recipients.h"
#include "shared/FileTrees.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <map>
#include <sys/mount.h>

// Mounts a 4 MB tmpfs over the campaigns folder, saves two campaigns there, archives one and uses
// up the room that is left. Then each command that writes campaigns runs against the full disk and
// has to fail. After each one the files, the list of campaigns and the open campaign with its
// unsaved text are compared with what they were before, so a command that leaves something behind
// also shows.
class FullDisk : public TWorkspaceOnDisk {
protected:
  // The workspace goes first, while its folder is still there; the base class would destroy it
  // only after the unmount. MNT_DETACH takes the mount away even if something still holds a file
  // in it.
  ~FullDisk() override {
    workspace.reset();
    if (isMounted_) umount2(campaigns.c_str(), MNT_DETACH);
  }
  bool Mount() { return isMounted_ = mount("tmpfs", campaigns.c_str(), "tmpfs", 0, "size=4m") == 0; }
  // 8 MB can't fit into 4 MB: the stream fails on the way without throwing, and what it has
  // written stays and takes the room.
  void Fill() { std::ofstream(campaigns + ".film") << std::string(8 << 20, 'x'); }
  // Contents by path, so that one comparison finds files that were changed, lost or added.
  std::map<std::string, std::string> Files() const {
    std::map<std::string, std::string> files;
    for (const std::string &file : GetFiles(campaigns, "*.*", true))
      if (file.find("/.") == file.npos) files[file] = ReadFile(file); // but for locks
    return files;
  }
  const std::string campaigns = disk / "CampaignPath/";

private:
  bool isMounted_ = false;
};

TEST_F(FullDisk, LeavesEveryCampaignWhole) {
  if (!Mount()) GTEST_SKIP() << "may not mount";
  std::string people = "Email\tNote\r\n";
  for (int i = 0; i < 500; ++i) people += "a" + std::to_string(i) + "@x.example\t" + std::string(100, 'x') + "\r\n";
  for (const char *name : {"Archived", "Spring"}) {
    // "Spring" comes second and so remains the open campaign, while "Archived" is closed and can
    // go into an archive.
    ASSERT_TRUE(Campaigns().NewCampaign(Folder(name)));
    ASSERT_EQ(workspace->Recipients.ImportText(people), 500);
    Campaign().Content.SetText(name);
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Archived"}));
  const std::string archive = disk / "ArchivePath/Archived.tvz";
  ASSERT_TRUE(FileExists(archive));
  Fill();
  // Taken after Fill(), so the film itself belongs to what must stay the same.
  const auto before = Files();
  // A change that isn't saved: the commands that would leave the campaign have to ask about it,
  // and after each failure it must still be there.
  Campaign().Content.SetText("typed");

  struct TCommand {
    const char *Name;
    std::function<bool()> Run;
  };
  const TCommand commands[] = {
      {"save",
       [&] {
         ask.Answer(Modal::No); // try again?
         ask.Answer(Modal::Ok);
         return Campaigns().SaveCampaign();
       }},
      {"version of its own",
       [&] {
         ask.AnswerText("Version");
         return Campaigns().SaveOwnVersion();
       }},
      {"new",
       [&] {
         ask.Answer(Modal::No); // "Don't save"
         return Campaigns().NewCampaign(Folder("New"));
       }},
      {"copy",
       [&] {
         ask.Answer(Modal::No); // "Don't save"
         ask.AnswerText("Copy");
         return Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring"));
       }},
      {"restore",
       [&] {
         ask.Answer(Modal::Yes);
         return !TCampaignArchives(*workspace).Restore(archive).empty();
       }},
  };
  for (const TCommand &command : commands) {
    SCOPED_TRACE(command.Name);
    EXPECT_FALSE(command.Run());
    EXPECT_THAT(ask.Asked.back(), testing::ContainsRegex("The disk is full|your changes remain open"));
    EXPECT_EQ(Files(), before);
    // Only "Spring": "Archived" is in its archive, and neither "New", "Copy" nor the restored one
    // may show up, not even as an empty folder.
    EXPECT_EQ(GetCampaigns(campaigns).size(), 1U);
    EXPECT_EQ(Campaign().Folder, Folder("Spring"));
    EXPECT_EQ(Campaign().Content.GetText(), "typed");
  }
  // With room again the same open campaign can be saved, so five failures haven't spoiled it.
  DeleteFile(campaigns + ".film");
  EXPECT_TRUE(Campaigns().SaveCampaign());
}

// A colleague who may read the shared folder of campaigns, and nothing else.
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Recipients.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include <gmock/gmock.h>
#include <sys/mount.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

// Saves a campaign, closes the workspace, makes its folders read-only by mounts and opens it again
// as a colleague without write access would. He gets one message at the start, then sees text and
// recipients, but can't save; what he typed stays open.
class ReadOnlyCampaigns : public TWorkspaceOnDisk {};

struct TReadOnly {
  // It takes two calls, because Linux ignores MS_RDONLY while it makes a bind mount; only the
  // remount makes it read-only.
  explicit TReadOnly(const std::string &folder)
      : Folder(folder),
        IsMounted(mount(Folder.c_str(), Folder.c_str(), nullptr, MS_BIND, nullptr) == 0 &&
                  mount(nullptr, Folder.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr) == 0) {}
  ~TReadOnly() { umount2(Folder.c_str(), MNT_DETACH); }
  const std::string Folder;
  const bool IsMounted;
};

TEST_F(ReadOnlyCampaigns, CanBeLookedAt) {
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tAnn\r\nb@x.example\tBob\r\n");
  Campaign().Content.SetText("Hello");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  workspace->WriteRegisters();
  // Closed before the mounts, while it can still write. The mounts are locals of the test, so they
  // are gone before the fixture removes its temporary folder.
  workspace.reset();
  const TReadOnly campaigns(disk / "CampaignPath"), archives(disk / "ArchivePath"), lists(disk / "BlacklistPath");
  if (!campaigns.IsMounted || !archives.IsMounted || !lists.IsMounted) GTEST_SKIP() << "may not mount";
  workspace.emplace(settings, ask, dialogs);
  ask.Asked.clear();
  ASSERT_TRUE(workspace->CheckWorkFolders());
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("but not change or send them")));
  workspace->CopyExampleCampaign();
  Campaigns().OpenAtStart({});
  // Still the one message from the start: neither the example campaign nor opening may add
  // another.
  EXPECT_THAT(ask.Asked, SizeIs(1));
  EXPECT_EQ(Campaign().Content.GetText(), "Hello");
  EXPECT_EQ(Campaign().Recipients.GetCount(), 2);

  Campaign().Content.SetText("Other");
  EXPECT_EQ(workspace->Watch.Look(), TCampaignWatch::Found::Nothing);
  ask.Answer(Modal::No); // try again?
  ask.Answer(Modal::Ok);
  EXPECT_FALSE(Campaigns().SaveCampaign()) << "a send saves first, so nobody sends what can't be written down";
  EXPECT_EQ(Campaign().Content.GetText(), "Other");
}

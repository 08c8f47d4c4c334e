#include "campaign/CampaignFiles.h"
#include "base/Files.h"
#include "message/ObjectCache.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

TEST(CampaignFiles, DifferentFilesOfOneNameAreAllKept) {
  TTemporaryFolder disk;
  const std::string campaign = disk / "c/";
  for (const char *folder : {"1/", "2/", "3/"}) ForcePath(disk / folder);
  WriteFile(disk / "1/Prix.pdf", "first");
  WriteFile(disk / "2/prix.pdf", "second");
  WriteFile(disk / "3/Prix.pdf", "first");
  const auto copy = [&](const char *file) { return CopyFile2Campaign(campaign, CampaignPart::Attached, disk / file); };
  EXPECT_EQ(copy("1/Prix.pdf"), campaign + "Attached/Prix.pdf");
  EXPECT_EQ(copy("2/prix.pdf"), campaign + "Attached/prix-2.pdf") << "the same name for Windows";
  EXPECT_EQ(copy("3/Prix.pdf"), campaign + "Attached/Prix.pdf") << "the same file again";
  EXPECT_EQ(ReadFile(campaign + "Attached/prix-2.pdf"), "second");
  EXPECT_EQ(CopyFile2Campaign(campaign, CampaignPart::Attached, campaign + "Attached/prix-2.pdf"),
            campaign + "Attached/prix-2.pdf");

  EXPECT_EQ(CopyFile2Campaign(campaign, "C:\\Images\\a.png", "1"), campaign + "Html/Included/a.png");
  EXPECT_EQ(CopyFile2Campaign(campaign, "a.png", "2"), campaign + "Html/Included/a-2.png");
  for (const char *content : {"old", "new"})
    EXPECT_EQ(CopyFile2Campaign(campaign, "http://x.example/a.png?b", content),
              campaign + "Html/Cache/http___x.example_a.png_b");
  EXPECT_EQ(ReadFile(campaign + "Html/Cache/http___x.example_a.png_b"), "new");

  // Signed addresses are longer than any file name.
  const std::string signature(400, 's');
  const std::string first = "https://x.example/é.png?a=" + signature, second = first + "2";
  CopyFile2Campaign(campaign, first, "1");
  CopyFile2Campaign(campaign, second, "2");
  const TObjectCache cache(campaign);
  EXPECT_EQ(ReadFile(cache.FileOf(first)) + ReadFile(cache.FileOf(second)), "12");
  const std::vector<std::string> known = {"https://x.example/", first, second};
  EXPECT_EQ(cache.AddressOf(FileUrl(cache.FileOf(second)), known), second);
  EXPECT_EQ(cache.AddressOf("http://x.example/a.png", known), std::nullopt);
}

TEST(CampaignFiles, NamesInOtherLetterCaseBecomeTheUsualOnes) {
  TTemporaryFolder disk;
  ForcePath(disk / "spring/HTML/INCLUDED/");
  ForcePath(disk / "Spring/");
  WriteFile(disk / "spring/HTML/content.HTML", "x");
  WriteFile(disk / "spring/HTML/INCLUDED/Own Name.png", "x");
  WriteFile(disk / "spring/preferences.INI", "x");
  EXPECT_FALSE(PrepareCampaignFolder(disk / "Spring/")) << "nothing is taken from its neighbour";
  EXPECT_TRUE(PrepareCampaignFolder(disk / "spring/"));
  EXPECT_EQ(FilesBelow(disk / "spring"),
            (TFiles{{"Html/Content.html", "x"}, {"Html/Included/Own Name.png", "x"}, {"Preferences.ini", "x"}}));
  EXPECT_FALSE(PrepareCampaignFolder(disk / "missing/"));
}

#include "base/Errors.h"
#include "base/Files.h"
#include "session/CampaignIds.h"
#include "session/Signatures.h"
#include "shared/Ini.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Signatures, AreStoredWithTheirLineEnds) {
  const TTemporaryFolder data;
  TSignatures signatures;
  const std::string first = signatures.AddSignature("Boutique", "<b>L'été</b>\r\n<i>C:\\new</i>", " a\n\nb ");
  const std::string second = signatures.AddSignature("Privée", "", "");
  EXPECT_NE(first, second) << "made in the same minute";
  EXPECT_EQ(signatures.AddSignature("boutique", "", ""), "");
  EXPECT_TRUE(signatures.ReplaceAndRenameSignature(second, "x", "y", "Autre"));
  signatures.SaveSignatures(data.Path());

  TSignatures read;
  read.LoadSignatures(data.Path());
  ASSERT_TRUE(read.SignatureExists(first));
  EXPECT_EQ(read.GetSignatureInfos(first)->Html, "<b>L'été</b>\n<i>C:\\new</i>");
  EXPECT_EQ(read.GetSignatureInfos(first)->Text, " a\n\nb ");
  EXPECT_EQ(read.GetSignatureIDByName("AUTRE"), second);
  EXPECT_TRUE(read.DeleteSignature(first));
  EXPECT_FALSE(read.DeleteSignature(first));
}

TEST(CampaignIds, EachCampaignHasItsOwn) {
  const TTemporaryFolder disk;
  ForcePath(disk / "campaigns/Old");
  WriteFile(disk / "campaigns/Old/Preferences.ini", "[Others]\nCampaignID=07D8021D0B29\n");
  TCampaignIds ids;
  ids.GenCIDDatabase(disk.Path(), disk / "campaigns/");
  EXPECT_EQ(ids.GetCampaignID(TDateTime(2008, 2, 29, 11, 40)), "07D8021D0B2A")
      << "neither the example's nor a known one";
  ids.AddCIDIfNeeded("07D8021D173B", disk / "campaigns/New/");
  EXPECT_EQ(ids.GetCampaignID(TDateTime(2008, 2, 29, 23, 59)), "07D803010000");

  TCampaignIds read;
  read.GenCIDDatabase(disk.Path(), disk / "campaigns/");
  EXPECT_EQ(read.GetCampaignNameFromCampaignID("07D8021D173B"), "New");
  EXPECT_EQ(read.GetCampaignNameFromCampaignID("07D8021D0B29"), "Old");
  EXPECT_EQ(read.GetCampaignNameFromCampaignID("unknown"), "unknown");
}

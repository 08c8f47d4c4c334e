#include "base/Errors.h"
#include "base/Files.h"
#include "session/CampaignIds.h"
#include "session/Signatures.h"
#include "session/UploadSites.h"
#include "session/WebCopies.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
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

TEST(SharedItems, ColleaguesNeverMakeTheSameOne) {
  TSignatures mine, theirs;
  TWebCopies myCopies, theirCopies;
  EXPECT_NE(mine.AddSignature("Anna", "", ""), theirs.AddSignature("Bert", "", "")) << "in the same minute";
  EXPECT_NE(myCopies.AddItem({}), theirCopies.AddItem({}));
}

/// Each program writes the whole file.
TEST(SharedItems, OneVersionHoldsWhereTwoPeopleChangeOneEntry) {
  SetLanguage("us");
  LoadLanguage();
  const TTemporaryFolder data;
  TScriptedAsk ask;
  TSignatures mine;
  const std::string boutique = mine.AddSignature("Boutique", "1", ""), office = mine.AddSignature("Office", "1", "");
  mine.SaveSignatures(data.Path(), &ask);
  TSignatures theirs;
  theirs.LoadSignatures(data.Path());
  const auto change = [&](TSignatures &signatures, const std::string &id, const char *html) {
    signatures.ReplaceAndRenameSignature(id, html, "", signatures.GetSignatureInfos(id)->Name);
    signatures.SaveSignatures(data.Path(), &ask);
  };
  const auto texts = [&] {
    TSignatures stored;
    stored.LoadSignatures(data.Path());
    std::string all;
    for (const TSignature &signature : stored.Items()) all += signature.Name + signature.Html + " ";
    return all;
  };
  change(theirs, office, "2");
  change(mine, boutique, "3");
  EXPECT_EQ(texts(), "Boutique3 Office2 ") << "two entries";
  EXPECT_EQ(mine.GetSignatureInfos(office)->Html, "2");
  EXPECT_THAT(ask.Asked, testing::IsEmpty());

  ask.Answer(TAnswer{.closed = true});
  EXPECT_THROW(change(theirs, boutique, "4"), EAbort);
  EXPECT_EQ(texts(), "Boutique3 Office2 ");
  ask.Answer(Modal::No);
  change(theirs, boutique, "4");
  EXPECT_EQ(texts(), "Boutique3 Office2 ");
  change(mine, boutique, "5");
  ask.Answer(Modal::Yes);
  change(theirs, boutique, "6");
  EXPECT_EQ(texts(), "Boutique6 Office2 ");
  EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("Boutique"));

  EXPECT_TRUE(mine.TakeOthers());
  EXPECT_FALSE(mine.TakeOthers());
  EXPECT_NE(mine.AddSignature("New", "", ""), "");
  EXPECT_FALSE(mine.TakeOthers()) << "before it is stored";
  mine.SaveSignatures(data.Path(), &ask);
  EXPECT_EQ(theirs.AddSignature("new", "", ""), "") << "the name is taken on the disk";
}

TEST(SharedItems, NewServersOfTwoPeopleBothStay) {
  const TTemporaryFolder data;
  TUploadSites mine, theirs;
  mine.Load(data.Path());
  theirs.Load(data.Path());
  for (auto [sites, host] : {std::pair(&mine, "a.example"), {&theirs, "b.example"}}) {
    TUploadFtpSite &site = sites->Sites.emplace_back();
    site.NickName = "Shop";
    site.HostName = host;
    sites->Save(data.Path());
  }
  ASSERT_TRUE(mine.TakeOthers());
  ASSERT_EQ(mine.Sites.size(), 2u);
  EXPECT_EQ(mine.Find("Shop")->HostName, "a.example");
  EXPECT_EQ(mine.Find("Shop (1)")->HostName, "b.example");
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

/*
 * Checks which names are proposed for a new campaign and which folder comes of what a person
 * types. The fixture fills a campaign folder and an archive folder, because a name is free when
 * neither has it. Proposals are computed from a request and these folders; the selection also goes
 * through scripted answers, in order.
 */
#include "workspace/CampaignNames.h"
#include "base/Files.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

class CampaignNames : public testing::Test {
protected:
  CampaignNames() : settings(disk / "settings"), folders(settings) {
    SetLanguage("us");
    LoadLanguage();
    folders.Campaigns = disk / "campaigns/";
    folders.Archives = disk / "archives/";
    for (const char *name : {"Spring (4)", "Sale 100% (1)", "Plain", "old"}) ForcePath(folders.Campaigns + name);
    ForcePath(folders.Archives);
    for (const char *name : {"Spring (5).tvz", "Gone.tvz", "campaign 0001.tvz"})
      CreateEmptyFile(folders.Archives + name);
  }
  // Keep this order: `settings` lies on `disk`, and `folders` is made from `settings`.
  TTemporaryFolder disk;
  TSettings settings;
  TFolders folders;
  TScriptedAsk ask;
};

TEST_F(CampaignNames, ProposalsAreFreeAsFolderAndAsArchive) {
  // Numbers go on after the highest in both places: folder "Spring (4)" and archive "Spring (5)"
  // give "Spring (6)", though (3) is open. Case doesn't count: "campaign 0001" leads to "Campaign
  // 0002".
  const struct {
    TNameRequest request;
    const char *proposal;
  } cases[] = {
      {{}, "Campaign 0002"},
      {{.Numbered = true, .OpenCampaign = "/x/Spring (3)/"}, "Spring (6)"},
      {{.Numbered = true, .OpenCampaign = "/x/Sale 100%/"}, "Sale 100% (2)"},
      {{.Numbered = true, .OpenCampaign = "/x/Plain (old)/"}, "Plain (old) (1)"},
      {{.Numbered = true, .SourceName = "Free"}, "Free"},
      {{.Numbered = true, .SourceName = "Plain"}, "Plain (1)"},
      {{.Numbered = true, .SourceName = "Gone"}, "Gone (1)"},
      {{.HandOverMode = "-qn", .HandedList = "Clients"}, "Campaign Clients 0001"},
      {{.ImportFirstGeneration = true}, "Imported campaign 0001"},
  };
  for (const auto &[request, proposal] : cases) EXPECT_EQ(ProposeCampaignName(request, folders), proposal);
}

TEST_F(CampaignNames, ATakenNameIsAskedForAgain) {
  ask.AnswerText("plain");
  ask.Answer(Modal::Yes);
  ask.AnswerText(" ../Neu: ä ");
  EXPECT_EQ(SelectCampaignFolder({}, folders, ask), folders.Campaigns + "_._Neu_ ä/") << "it stays in the folder";
  EXPECT_EQ(ask.Asked.back(), LocFormat("qsNameFitted", "_._Neu_ ä")) << "nobody looks for another name in vain";

  std::string tooLong = "x";
  for (int i = 0; i < 200; ++i) tooLong += "é";
  ask.AnswerText(tooLong);
  // The name has 1 + 200 * 2 = 401 bytes. It is cut to 199, "x" and 99 whole letters, as 200 would
  // split an "é".
  EXPECT_EQ(SelectCampaignFolder({}, folders, ask), folders.Campaigns + tooLong.substr(0, 199) + "/");
  EXPECT_LT(ProposeCampaignName({.Numbered = true, .OpenCampaign = "/x/" + tooLong + "/"}, folders).size(), 255u);

  ask.AnswerText(".."); // can be no name: asked again without a word
  ask.AnswerText("plain");
  ask.Answer(Modal::No);
  EXPECT_EQ(SelectCampaignFolder({.CanceledKey = "qsSaveAsCanceled"}, folders, ask), "");
  EXPECT_EQ(ask.Asked.back(), Loc("qsSaveAsCanceled"));

  // An empty answer gives up, but with MustName the proposal is taken.
  ask.AnswerText(TTextAnswer{});
  EXPECT_EQ(SelectCampaignFolder({.MustName = true}, folders, ask), folders.Campaigns + "Campaign 0002/");
}

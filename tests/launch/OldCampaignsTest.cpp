/*
 * Checks which campaigns are chosen for archiving when there are more than the rules keep, and
 * what name the archive gets. The fixture makes C1 to C5, with C5 the oldest, and each test
 * changes one rule at a time and asks FindOldCampaigns again. Nothing is archived here: only the
 * proposed names, the ignored ones and the file names are compared.
 */
#include "launch/OldCampaigns.h"
#include "base/Files.h"
#include "session/CampaignFolders.h"
#include "support/TemporaryFolder.h"
#include <filesystem>
#include <gmock/gmock.h>

using namespace testing;
using namespace std::chrono_literals;

/// Born today, as in every test: so the times of the files must lie ahead to count.
class OldCampaigns : public Test {
protected:
  OldCampaigns() {
    ForcePath(rules.Archives);
    for (int i = 1; i <= 5; ++i) Make("C" + std::to_string(i), i);
  }
  void Make(const std::string &name, int age) const {
    const std::string folder = rules.Campaigns + name + "/Html/";
    ForcePath(folder);
    WriteFile(folder + "Content.html", "");
    // C1 is dated 19 days ahead and C5 15 days, so a higher number means an older campaign. A date
    // in the past would lose against the birth of the folder.
    const auto time = std::filesystem::file_time_type::clock::now() + 24h * (20 - age);
    std::filesystem::last_write_time(folder + "Content.html", time);
    WriteFile(rules.Campaigns + name + "/Preferences.ini", "");
  }
  TTemporaryFolder disk;
  TOldCampaignRules rules{.Campaigns = disk / "campaigns/", .Archives = disk / "archives/", .Kept = 3};
};

TEST_F(OldCampaigns, TheOldestGoUntilAsManyAreLeftAsPeopleWant) {
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C5", "C4"));
  // Written in small letters on purpose: the folder of the open campaign is matched without regard
  // to case. Four others remain, one more than the three to keep.
  rules.Open = {rules.Campaigns + "c5/"};
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C4")) << "the open one neither goes nor counts";
  rules.Open.clear();
  rules.Wanted = {"C4"};
  // C4 stays because it is wanted, but it takes one of the three places, so C3 goes in its stead.
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C5", "C3"));
  rules.Wanted.clear();
  rules.Kept = 0;
  ForcePath(rules.Campaigns + "Photos");
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C5", "C4", "C3", "C2", "C1")) << "no other folder";
  rules.Kept = 5;
  EXPECT_THAT(FindOldCampaigns(rules).Names, IsEmpty());
}

TEST_F(OldCampaigns, OneWhoseArchiveExistsMayStay) {
  WriteFile(rules.Archives + "c5.TVZ", "");
  EXPECT_THAT(FindOldCampaigns(rules).Ignored, ElementsAre("C5"));
  // Unlike an open campaign, an ignored one still counts: C5, C2 and C1 are the three that stay.
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C4", "C3"));
  rules.Action = ArchiveAction::Number;
  // With numbering, an existing archive is no obstacle, since the new one gets another name.
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C5", "C4"));
}

TEST_F(OldCampaigns, OneThatCameBackCountsFromItsReturn) {
  const auto old = std::filesystem::file_time_type::clock::now() - 24h * 400;
  for (const char *name : {"C1", "C2"})
    std::filesystem::last_write_time(rules.Campaigns + name + "/Html/Content.html", old);
  Make("C6", 20); // written today
  const auto names = FindOldCampaigns(rules).Names;
  // BirthOf counts in nanoseconds, hence the division before comparing with seconds.
  EXPECT_EQ(BirthOf(rules.Campaigns + "C1/") / 1'000'000'000 > time(nullptr) - 60, true);
  rules.Kept = 0;
  // C1 and C2 count from the birth of their folders, moments before C6 was written, and not from
  // 400 days ago. That puts them just ahead of C6.
  EXPECT_THAT(FindOldCampaigns(rules).Names, ElementsAre("C1", "C2", "C6", "C5", "C4", "C3"))
      << "of one day, but not older";
  EXPECT_EQ(names.size(), 3u);
}

TEST_F(OldCampaigns, NumbersOfArchivesAreCountedOn) {
  const auto numbered = [&](const char *name) {
    return ArchiveFor(rules.Archives, name, ArchiveAction::Number).substr(rules.Archives.size());
  };
  // The cases: a number to count on from, a bracket without a number, and a name that is nothing
  // but a number in brackets.
  for (const char *name : {"X", "X (1)", "Y (4)", "Z (a)", "(1)"}) WriteFile(rules.Archives + name + ".tvz", "");
  EXPECT_EQ(numbered("W"), "W.tvz");
  EXPECT_EQ(numbered("X"), "X (2).tvz");
  // The existing number is raised instead of adding a second one, as in Y (4) (1).
  EXPECT_EQ(numbered("Y (4)"), "Y (5).tvz");
  EXPECT_EQ(numbered("Z (a)"), "Z (a) (1).tvz");
  EXPECT_EQ(numbered("(1)"), "(1) (1).tvz");
  EXPECT_EQ(ArchiveFor(rules.Archives, "X", ArchiveAction::Replace), rules.Archives + "X.tvz");
}

#include "reports/SimulatedHits.h"
#include "reports/ClickedCampaign.h"
#include "shared/Strings.h"
#include <gtest/gtest.h>

TEST(SimulatedHits, AreCountedLikeRealOnes) {
  const TClickedCampaign clicked;
  TDataList people, places;
  AddContent(people, ContentKind::Email, "Email");
  people.AddLine("anne@x.example");
  people.AddLine("bob@x.example");
  places.LoadFromText("City\tRegion\tCountry\tLat\tLon\r\nParis\t75\tFR\t48.8\t2.3\r\n", {.Separator = '\t'});
  std::mt19937 random(1);
  const TSimulation simulation{
      .Recipients = 1, .Days = 2, .MinHits = 3, .MaxHits = 3, .Links = {-1}, .Start = TDateTime(2024, 12, 24, 8, 30)};
  const std::string lines = GenerateTracking(people, places, simulation, random);
  EXPECT_EQ(CharCount('\n', lines), 6u);
  for (int run = 0; run < 2; ++run)
    EXPECT_EQ(RebuildWithSimulated(clicked.campaign, {clicked.lists}, lines), (TMergeCounters{6, 0, 6, 0}));
  EXPECT_NE(ReadFile(clicked.campaign + "Tracking/Results.txt").find("\t-1\t\tFR\t75\tParis\t48.8\t2.3\r\n"),
            std::string::npos);

  const std::string leaving = GenerateTracking(
      people, places, {.Recipients = 2, .Days = 1, .MinHits = 1, .MaxHits = 1, .Links = {2}, .Start = simulation.Start},
      random);
  EXPECT_EQ(RebuildWithSimulated(clicked.campaign, {clicked.lists}, leaving).Unsubscriptions, 0);
  EXPECT_EQ(ReadFile(clicked.lists + "One.dbe"), "") << "nobody has really unsubscribed";
}

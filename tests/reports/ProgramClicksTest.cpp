/*
 * These tests check how clicks made by a program are told from those of people and taken out of
 * the results. Someone who clicked the unsubscribing link and another link within the same minute
 * is taken for a program, unless that person is no longer among the unconfirmed. The first test
 * follows this through stored text, link counts and marks in the list; the others pass hits
 * directly to the filter.
 */
#include "reports/ProgramClicks.h"
#include "campaign/Campaign.h"
#include "reports/ClickedCampaign.h"
#include "shared/Ciphers.h"
#include <algorithm>
#include <chrono>
#include <gtest/gtest.h>

namespace {

// Goes from a delivered line to a stored one by the program's own reader and writer, so the tests
// don't spell out the stored format. The minute is fixed, which puts several clicks of one person
// together.
std::string Hit(const std::string &address, int link) {
  std::string line;
  const std::string delivered = "202412240830\t" + lowercaseStringToMd5(address) + "\t" + std::to_string(link);
  AppendStoredHit(line, *ReadDeliveredHit(delivered));
  return line;
}

/// For Anne a program has clicked everything, Bob has unsubscribed.
TEST(ProgramClicks, CountNowhereUnlessTheyWereMeant) {
  const TClickedCampaign clicked;
  WriteFile(clicked.campaign + "Html/Content.html",
            "<a href=\"http://a.example/\">A</a> <a href=\"http://bye.example/\">Goodbye</a>");
  TCampaignDocument document;
  document.Load(clicked.campaign);
  TCampaign campaign;
  campaign.Open(std::move(document), false);
  ASSERT_TRUE(campaign.Content.Links.FindId(2));
  const std::string anne = Hit("anne@x.example", 1) + Hit("anne@x.example", 2), bob = Hit("bob@x.example", 2);
  const TRecipientKey keyOfAnne = ReadStoredHit(anne)->Recipient;
  // Stored results are put in order of key, and which MD5 is smaller can't be seen from the
  // addresses.
  const std::string all = keyOfAnne < ReadStoredHit(bob)->Recipient ? anne + bob : bob + anne;
  // Link 2 unsubscribes and link 1 is an ordinary one; Anne is the one whose clicks still await a
  // confirmation.
  TUnsubscribeJudge judge{.Clicks{{2}, {1}, true}, .Unconfirmed = [&] { return std::vector{keyOfAnne}; }};

  // Gives the cells of link 1 for the four rows, then those of link 2, then the number of hits on
  // each link.
  const auto marked = [&](const std::string &results) {
    MarkHits(campaign.Recipients, results);
    std::string people;
    for (const char *link : {"1", "2"})
      for (const TRow row : campaign.Recipients.Rows())
        people += row.IsEmptyField(campaign.Recipients.Fields().FindByCaption(link)) ? '-' : '1';
    return people + " " + std::to_string(CountByLink(results)[1]) + " " + std::to_string(CountByLink(results)[2]);
  };
  // The rows are Zoe, anne, bob, Anne: "-1--" for link 1 and "-11-" for link 2. One hit marks one
  // row, so Anne's second row stays empty.
  EXPECT_EQ(marked(all), "-1---11- 1 2") << "she stands in two rows";
  // False means that nothing in the list changed.
  EXPECT_FALSE(MarkHits(campaign.Recipients, all));
  const auto people = WithoutProgramClicks(all, judge);
  ASSERT_TRUE(people);
  EXPECT_EQ(*people, bob);
  // Marking also clears: Anne's cells are emptied once her hits are gone, and Bob's stays.
  EXPECT_EQ(marked(*people), "------1- 0 1");
  judge.Unconfirmed = [] { return std::vector<TRecipientKey>(); };
  // No result means that there was nothing to take out, so the caller goes on with the full text.
  EXPECT_FALSE(WithoutProgramClicks(all, judge)) << "the person at the screen has said that she meant it";
  EXPECT_EQ(marked(all), "-1---11- 1 2");
}

/// Anybody can click a hundred thousand times, and everybody else waits until he is judged.
TEST(ProgramClicks, OfOnePersonAreJudgedAtOnce) {
  std::vector<THit> hits(200'000);
  // The first 100,000 hits fall in minute 1000, the others in minute 1001, all by the same person.
  for (size_t i = 0; i < hits.size(); ++i) hits[i].Minute = 1000 + static_cast<int32_t>(i / 100'000), hits[i].Link = 2;
  // The one click that proves a program comes last, in the second minute, yet the hits of the
  // first minute must go as well.
  hits.back().Link = 1;
  const auto start = std::chrono::steady_clock::now();
  DropProgramHits(hits, TUnsubscribeClicks({2}, {1}, true));
  EXPECT_TRUE(hits.empty());
  // A generous limit that still catches comparing every hit with every other, which would be 40
  // billion steps here.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(ProgramClicks, TakeAlongTheOpeningsThatTheyProved) {
  constexpr int32_t program = 1000, person = 1500;
  // The opening that goes with a click may stand in the same minute or two minutes before it; both
  // must go with the program's clicks.
  for (const int32_t opened : {program, program - 2}) { // as earlier versions wrote it
    std::vector<THit> hits(5);
    hits[0].Minute = opened, hits[0].Link = -1, hits[0].Virtual = true;
    hits[1].Minute = program, hits[1].Link = 1;
    hits[2].Minute = program, hits[2].Link = 2;
    hits[3].Minute = person, hits[3].Link = -1, hits[3].Virtual = true;
    // A later click on link 1 alone proves nothing, so it stays, together with its opening.
    hits[4].Minute = person, hits[4].Link = 1;
    DropProgramHits(hits, TUnsubscribeClicks({2}, {1}, true));
    ASSERT_EQ(hits.size(), 2u) << opened;
    EXPECT_EQ(hits[0].Minute, person);
  }
}

} // namespace

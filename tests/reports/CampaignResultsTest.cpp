/*
 * These tests run click and opening records through the merge and check what the reports say of
 * them: counts, local times, places, hints, date columns, shares and link names. The fixture
 * writes a delivered file into a temporary campaign, merges it and loads the result, so each query
 * reads what the merge stored. People are found by the MD5 of their lowercased address, and link
 * -1 stands for the opening. Time zone and language are process-wide, so the fixture sets the zone
 * first and restores both afterwards.
 */
#include "reports/CampaignResults.h"
#include "deliverability/lists/MovedPeople.h"
#include "recipients/PastedRows.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "reports/ClickedCampaign.h"
#include "reports/HitPlaces.h"
#include "reports/LinkNames.h"
#include "reports/LinkResults.h"
#include "reports/ResultsMerge.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Settings.h"
#include "support/ScriptedAsk.h"
#include <cstdlib>
#include <ctime>
#include <gmock/gmock.h>

using namespace testing;

namespace {

// Formats and texts follow the language from here on, for the whole process, so a test that
// switches it affects those after it unless it is put back.
void UseLanguage(const char *code) {
  SetLanguage(code);
  EXPECT_TRUE(LoadLanguage());
}

std::string AddressNumber(int number) { return "p" + std::to_string(number) + "@x.example"; }

// The campaign folder comes from the second base, which is complete before the constructor body
// runs.
class CampaignResults : public Test, protected TClickedCampaign {
protected:
  CampaignResults() {
    // Central European time with its summer rule spelled out, so that the expected hours don't
    // depend on the machine: UTC+1 in winter, UTC+2 from the last Sunday of March to the last
    // Sunday of October.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }
  ~CampaignResults() override {
    unsetenv("TZ");
    tzset();
    // Back to French, because some tests expect French dates such as 01/12/2024 without choosing a
    // language themselves.
    UseLanguage("fr");
  }
  // Takes lines of UTC stamp, key and link, with optional place fields, and replaces what results
  // holds by loading the campaign again after the merge.
  void Merge(const std::string &delivered) {
    WriteFile(campaign + ResultsFile::Delivered, delivered);
    MergeNewResults(campaign, {lists});
    results.Load(campaign);
  }
  TCampaignResults results;
};

// Person i has i % 4 hits, from none to three, so a lookup that lands on a neighbour gives a wrong
// count. The repeated lines are identical down to the minute and must still count separately.
TEST_F(CampaignResults, FindsEachPersonAmongAll) {
  constexpr int People = 40;
  std::string list, delivered;
  for (int i = 0; i < People; ++i) {
    list += AddressNumber(i) + "\t\t\t\t\r\n";
    for (int hit = 0; hit < i % 4; ++hit)
      delivered += "202407011205\t" + lowercaseStringToMd5(AddressNumber(i)) + "\t-1\r\n";
  }
  WriteList(list);
  Merge(delivered);
  for (int i = 0; i < People; ++i)
    EXPECT_EQ(results.GetHistoryHitOnLink(lowercaseStringToMd5(AddressNumber(i)), -1).Count, i % 4) << i;
  // Text that is no key at all yields an empty history instead of a failure.
  EXPECT_EQ(results.GetHistoryHitOnLink("no key", -1).Count, 0);
  // This date stays in UTC as delivered, 12:05, whereas the times in a history are turned into
  // local time.
  EXPECT_EQ(results.GetFirstDateofHit(), TDateTime(2024, 7, 1, 12, 5));
}

// Hits are stored under the key of the address that got the letter. A corrected address has
// another key, so the lookup needs the link between the two, first from the open list and after a
// save from the lists folder.
TEST_F(CampaignResults, WhatSomebodyDidStaysWithHisRowWhenHisAddressIsCorrected) {
  WriteFile(campaign + "Html/Content.html", "<a href=\"http://a.example/\">A</a>");
  WriteList("zoe@old.example\t1\t\t\t\r\nbob@x.example\t1\t\t\t\r\n");
  Merge("202407011205\t" + lowercaseStringToMd5("zoe@old.example") + "\t1\r\n202407011206\t" +
        lowercaseStringToMd5("bob@x.example") + "\t1\r\n");
  TCampaignDocument document;
  document.Load(campaign);
  PrepareRecipients(document);
  TCampaign open;
  open.Open(std::move(document), false);
  TScriptedAsk ask;
  TRecipients recipients(open, ask);
  const int email = recipients.List().GetFieldByContent(ContentKind::Email);
  // From here the row has a key without hits of its own; the change is known just to the open
  // recipients until it is kept.
  recipients.SetCell(recipients.List().Get(0), email, "zoe@new.example");
  // Loads anew at each call, so that the new keys are worked out from the current state of the
  // list and of the lists folder.
  const auto clicks = [&](const char *address) {
    results.Load(campaign, {}, NewKeysOf(recipients, lists));
    return results.GetHistoryHitOnLink(lowercaseStringToMd5(address), 1).Count;
  };
  EXPECT_EQ(clicks("zoe@new.example"), 1);
  TMovedPeople moved;
  // TakeMoved gives pairs of former and present address, and the map is keyed by the MD5 of the
  // former one, as the hits are.
  for (const auto &[former, address] : recipients.TakeMoved()) moved.emplace(lowercaseStringToMd5(former), address);
  KeepMoved(lists, moved);
  EXPECT_EQ(clicks("zoe@new.example"), 1) << "and after a save";
  EXPECT_EQ(clicks("bob@x.example"), 1);
  // Once a row carries the former address again, the hits belong to that row, so the count moves
  // from the new address back to the old one: 1 and 0 instead of 0 and 1.
  recipients.InsertLines(-1, {.Lines = "zoe@old.example", .Columns = {email}});
  EXPECT_EQ(clicks("zoe@old.example"), 1) << "somebody has the former address";
  EXPECT_EQ(clicks("zoe@new.example"), 0);
}

TEST_F(CampaignResults, TellsTheTimesOfTheirOwnSeasonInTheLanguageOfThePage) {
  const std::string anne = lowercaseStringToMd5("anne@x.example");
  // 12:05 UTC in July is 14:05 with two hours of summer time, and 13:05 UTC in December is 14:05
  // with one. Using one offset for both would make one of them wrong.
  Merge("202407011205\t" + anne + "\t-1\r\n202412011305\t" + anne + "\t-1\r\n");
  UseLanguage("de");
  // The newest hit comes first, although the earlier one was delivered first. The texts are made
  // at the call, so changing the language needs no reload.
  EXPECT_EQ(results.GetHistoryHitOnLink(anne, -1).Lines, "01.12.2024\t14:05\r\n01.07.2024\t14:05");
  UseLanguage("us");
  const THitHistory history = results.GetHistoryHitOnLink(anne, -1);
  EXPECT_EQ(history.Lines, "12/01/2024\t2:05 PM\r\n7/01/2024\t2:05 PM");
  // First is a local time too, 14:05 and not the 12:05 that was delivered.
  EXPECT_EQ(history.First, TDateTime(2024, 7, 1, 14, 5));
}

TEST_F(CampaignResults, AHintListsTheTenNewestHits) {
  const std::string anne = lowercaseStringToMd5("anne@x.example");
  std::string delivered;
  // Twelve hits, from 12:10 to 12:21 UTC, which is 13:10 to 13:21 in local time.
  for (int i = 10; i < 22; ++i) delivered += "2024120112" + std::to_string(i) + "\t" + anne + "\t-1\r\n";
  Merge(delivered);
  const std::string hint = results.Hint(anne, -1);
  EXPECT_THAT(hint, StartsWith(Loc("qsLastHits") + "\r\n01/12/2024   13:21\r\n"));
  // Ten lines from 13:21 down to 13:12, then dots for the two older hits that were left out. The
  // count in the history still gives twelve.
  EXPECT_THAT(hint, EndsWith("13:12\r\n..."));
  EXPECT_EQ(results.GetHistoryHitOnLink(anne, -1).Count, 12);
  EXPECT_EQ(results.Hint(anne, 7), Loc("qsNoHits"));
}

TEST_F(CampaignResults, TellsPlacesWhereTheyAreWantedAndKnown) {
  const std::string anne = lowercaseStringToMd5("anne@x.example"), bob = lowercaseStringToMd5("bob@x.example");
  // Four kinds of place: a French town, a foreign town, a country given as unknown by two dashes,
  // and a line without place fields.
  Merge("202412010800\t" + anne + "\t-1\tFR\t75\tParis\t48.8\t2.3\r\n202412010900\t" + anne +
        "\t-1\tDE\tBE\tBerlin\t52.5\t13.4\r\n202412011000\t" + anne + "\t-1\t--\t\t\t\t\r\n202412011100\t" + bob +
        "\t-1\r\n");
  UseLanguage("fr");
  // A French hit is told by town and region, a German one by its country, and the unknown one by
  // the text for not available.
  EXPECT_EQ(results.GetHistoryHitOnLink(anne, -1, {.Places = true}).Lines,
            "01/12/2024\t11:00\t" + Loc("qsna") +
                "\r\n01/12/2024\t10:00\tAllemagne\r\n01/12/2024\t09:00\tParis (Île-de-France)");
  // Without place fields the line ends after the time, with no tab and no text for an unknown
  // place.
  EXPECT_EQ(results.GetHistoryHitOnLink(bob, -1, {.Places = true}).Lines, "01/12/2024\t12:00");
  TSettings settings(folder / "settings");
  // Whether places are shown depends on the InstallLng setting: they are for ES and are not for
  // US.
  settings.Write("", "InstallLng", "ES");
  EXPECT_TRUE(ArePlacesShown(settings));
  settings.Write("", "InstallLng", "US");
  EXPECT_FALSE(ArePlacesShown(settings));
}

TEST_F(CampaignResults, FillsTheColumnsOfFirstAndLastHits) {
  const std::string anne = lowercaseStringToMd5("anne@x.example");
  // Delivered out of order on purpose: the first hit is that of January 1 and the last that of
  // January 3, whatever their order in the file.
  Merge("202401021000\t" + anne + "\t2\r\n202401011200\t" + anne + "\t2\r\n202401031500\t" + anne + "\t2\r\n");
  TDataList list;
  AddContent(list, ContentKind::Email, "Email");
  AddContent(list, ContentKind::TrackedLink, "2");
  // The number in brackets ties a date column to its link, here link 2.
  AddContent(list, ContentKind::FirstHitDate, "FirstDate[2]");
  AddContent(list, ContentKind::LastHitDate, "LastDate[2]");
  list.AddLine("bob@x.example\t\told\told");
  list.AddLine("anne@x.example\t1");
  results.CalculTrackingDate(list);
  // Bob has no hits, so his old dates are emptied rather than left standing.
  EXPECT_EQ(list.Get(0).Getline(), "bob@x.example\t\t\t");
  // The cells get the compact stamp in UTC, 12:00 and not 13:00, unlike the texts of a history.
  EXPECT_EQ(list.Get(1).Getline(), "anne@x.example\t1\t202401011200\t202401031500");
}

TEST(LinkResults, SharesOfAllClicks) {
  UseLanguage("us");
  const struct {
    int hits, all;
    // Exact halves go to the even neighbour: 5 of 200 is 2.5 and gives 2%, 7 of 200 is 3.5 and
    // gives 4%. With no clicks at all the share is 0% instead of a division by zero.
    const char *percent;
  } cases[] = {{3, 4, "75%"}, {1, 4, "25%"}, {0, 4, "0%"}, {1, 3, "33%"}, {5, 200, "2%"}, {7, 200, "4%"}, {0, 0, "0%"}};
  for (const auto &[hits, all, percent] : cases) EXPECT_EQ(GetPercent(hits, all), percent) << hits << " of " << all;
}

TEST(LinkResults, NumbersLinksFromOneWithoutTheOpening) {
  UseLanguage("us");
  TTrackedLinks links;
  // The nine openings must stay out of the total, which is 3 + 1 + 50 + 0 = 54 clicks.
  links.Add({"-1", true, false, -1, 9});
  links.Add({"http://a.example/", true, false, 5, 3});
  links.Add({"http://b.example/", true, true, 6, 1});
  // Not tracked any more but with 50 hits, so it keeps a row, placed after the links that are
  // still tracked.
  links.Add({"http://c.example/", false, false, 7, 50});
  links.Add({"http://d.example/", true, false, 8, 0});
  std::vector<std::string> rows;
  for (const TLinkResult &link : UpdateLinksResults(links, true))
    rows.push_back(link.Caption + "|" + std::to_string(link.Number) + "|" + link.Percent);
  // Shares of the 54 clicks: 3 is 5.6 and gives 6%, 1 is 1.9 and gives 2%, 50 is 92.6 and gives
  // 93%. The opening has number 0 and no share, and the unsubscribing link uses up number 2
  // although its caption doesn't show it.
  EXPECT_THAT(rows, ElementsAre(Loc("qsHitOpenIndex") + "|0|", Loc("qsHitNumIndex") + " 1|1|6%",
                                Loc("qsHitUnsubscribeIndex") + "|2|2%", Loc("qsHitNumIndex") + " 3|3|0%",
                                Loc("qsHitNumIndex") + " 4|4|93%"))
      << "the last one had its hits before it was corrected";
  EXPECT_EQ(UpdateLinksResults(links, false).size(), 4u);
}

TEST(LinkNames, SayWhatTellsLinksApart) {
  const auto texts =
      TextsOfLinks("<a href='http://a.example/'><img src='x/logo.png'></a><a href='http://b.example/'><img alt='Our "
                   "shop' src='s.png'> <b>Spring</b>\n offer</a><a href='http://b.example/'>again</a>"
                   "<area href='http://c.example/' alt='Paris'>"
                   "<a href='http://d.example/'><img src='file:///Html/Included/foto%20oto%C3%B1o0001.jpg'></a>"
                   "<a href='http://e.example/'><img src='file:///Html/Included/IMG_0001.jpg'></a>");
  // Text wins over the alt of an image, alt wins over the file name, and the first link to an
  // address names it, so "again" is ignored. File names lose their extension and are
  // percent-decoded; the digits after "otoño" go too, while IMG_0001 stays whole.
  EXPECT_THAT(texts, ElementsAre(Pair("http://a.example/", "logo"), Pair("http://b.example/", "Spring offer"),
                                 Pair("http://c.example/", "Paris"), Pair("http://d.example/", "foto otoño"),
                                 Pair("http://e.example/", "IMG_0001")));
  const std::string campaign = "?utm_source=news&utm_campaign=spring", shop = "https://shop.example/en/";
  const std::string path(100, 'x');
  EXPECT_THAT(
      ShortAddresses({shop + "shoes/red" + campaign, shop + "shoes/blue" + campaign + "&size=8", shop + campaign,
                      "https://other.example/shop" + campaign, "mailto:me@shop.example", shop + path + campaign}),
      ElementsAre("shoes/red", "shoes/blue?size=8", "shop.example", "other.example/shop" + campaign,
                  "mailto:me@shop.example", std::string(30, 'x') + "…" + std::string(29, 'x')));
  // With a single address there is nothing to compare, so just the scheme goes.
  EXPECT_THAT(ShortAddresses({"http://a.example/one"}), ElementsAre("a.example/one"));
}

TEST(LinkResults, ColumnsFollowTheLinks) {
  TDataList list;
  for (const auto &[caption, kind] :
       {std::pair("Email", ContentKind::Email), std::pair("Envoyé", ContentKind::Sent),
        std::pair("MD5", ContentKind::Md5), std::pair("8", ContentKind::TrackedLink),
        std::pair("LastDate[8]", ContentKind::LastHitDate), std::pair("5", ContentKind::TrackedLink),
        std::pair("Town", ContentKind::City), std::pair("LastDate[5]", ContentKind::LastHitDate)})
    AddContent(list, kind, caption);
  // The order of the links decides that of their columns, 5 before 8, although the list has them
  // the other way round. The opening has no column here and is passed over.
  const std::vector<TLinkResult> links = {{.LinkId = -1}, {.LinkId = 5}, {.LinkId = 8}};
  // Email and Sent come first, then the links, then Town, whatever the order of the columns asked
  // for. Sent and the column of link 5 appear even when they were not asked for.
  EXPECT_THAT(ResultColumns(list, {6, 0, 1, 3}, links, HitColumns::Counts), ElementsAre(0, 1, 5, 3, 6));
  EXPECT_THAT(ResultColumns(list, {6, 0}, links, HitColumns::LastDates), ElementsAre(0, 1, 7, 4, 6));
}

} // namespace

/*
 * Checks reports from the file of hits up to finished pages and documents. The fixture writes hits
 * by hand into a temporary folder and keeps a setup that a test may change; Counted then makes a
 * report from both, so changes have to come before it. A painter that only takes notes stands in
 * for real drawing. The last tests need no report and try the helpers for RTF text and pictures
 * alone.
 */
#include "base/Errors.h"
#include "base/Files.h"
#include "reports/statistics/HotZones.h"
#include "reports/statistics/PalettePicture.h"
#include "reports/statistics/ReportDocument.h"
#include "reports/statistics/RtfText.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <numeric>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Lets a count run until a test sets IsStopped; from then on Step returns false, which asks the
// count to give up.
struct TSteps : TProgress {
  bool Step(int64_t, int64_t) override { return !IsStopped; }
  void Say(std::string_view) override {}
  bool IsStopped = false;
};

/// Notes what it is to draw.
struct TNotingPainter : TReportPainter {
  // Mutable because the interface draws through const methods. The key is the file name without
  // its folder, so a chart drawn again replaces the earlier one, whereas Pies grows with each
  // call.
  mutable std::map<std::string, TBarChart> Bars;
  mutable std::vector<std::string> Pies;
  void Draw(const TBarChart &chart, const std::string &path) const override {
    Bars[path.substr(path.rfind('/') + 1)] = chart;
  }
  void Draw(const TPieChart &, const std::string &path) const override {
    Pies.push_back(path.substr(path.rfind('/') + 1));
  }
  // One pixel needs three bytes, whatever they are.
  TReportBitmap Read(const std::string &) const override {
    return {.Width = 1, .Height = 1, .ShownWidth = 1, .ShownHeight = 1, .Pixels = "abc"};
  }
};

/// Hits are given in UTC, which is this machine's time here.
class Report : public testing::Test {
protected:
  Report() {
    setenv("TZ", "UTC", 1);
    tzset();
    SetLanguage("us");
    LoadLanguage();
    // Leaves a file with nothing but its header, so that tests without hits can count as well.
    WriteHits("");
  }
  void WriteHits(const std::string &lines) {
    WriteFile(setup.ResultsFile, std::string(StoredHitsHeader) + "\r\n" + lines);
  }
  // Makes one line of the results file. The stamp is year, month, day, hour and minute without
  // separators; the person is a key of 22 equal characters, so 'a' and 'b' are two people.
  static std::string Hit(const char *stamp, char person, int link, bool isVirtual = false) {
    return std::string(stamp) + "\t" + std::string(22, person) + "\t" + std::to_string(link) +
           (isVirtual ? "\t1" : "\t") + "\t\t\t\t\t\r\n";
  }
  // Reads the setup and the file anew on each call, so a test can change either and count again.
  TTrackingReport Counted() {
    TTrackingReport report(setup);
    report.Initialize();
    report.AnalyzeHits(steps);
    return report;
  }
  std::string Page(const TTrackingReport &report, ReportPage page) const {
    report.BuildPage(page, painter);
    return ReadFile(report.GetHtmlPage(page));
  }

  // Has to stand before the setup, whose paths are made from it.
  TTemporaryFolder disk;
  TSteps steps;
  TNotingPainter painter;
  TReportSetup setup{.ResultsFile = disk / "Results.txt",
                     .TemplatePath = ReportTemplates(),
                     .OutputPath = disk / "Report/",
                     .CampaignName = "Spring & <Co>",
                     .LinksList = {},
                     .Links = {{-1, LinkKind::Opening, "Opened", "-1"},
                               {1, LinkKind::Link, "Link # 1", "http://a.example"},
                               {2, LinkKind::Unsubscribe, "Unsubscribe", "http://a.example/bye"}},
                     .FirstDate = TDateTime(2024, 6, 3, 10, 0), // a Monday
                     .CampaignEmailCount = 100};
};

TEST_F(Report, PeopleAreCountedByWhatTheyDidInThePeriod) {
  WriteHits(Hit("202406030959", 'a', 1) +        // before the sending
            Hit("202406031000", 'a', -1) +       //
            Hit("202406031100", 'a', 1) +        //
            Hit("202406041100", 'a', 1) +        //
            Hit("202409010000", 'a', 1) +        // the last one of this person comes too late
            Hit("202406031000", 'b', -1, true) + //
            Hit("202406031005", 'b', 1) +        //
            Hit("202408042359", 'c', 2) +        // the last hour of the period
            Hit("202408050000", 'd', -1) +       //
            Hit("202406031200", 'e', 77));       // a link that nobody follows any more
  const TTrackingReport report = Counted();
  // Of ten hits one is too early and two, of a and d, are too late, which leaves 7 by a, b, c and
  // e. The openers are a, really, and b, virtually. Both also clicked, a twice and b once. The
  // click by c only unsubscribes and makes no clicker, and link 77 is no longer in the list, so e
  // counts among the people alone.
  EXPECT_EQ(report.Counters(), (TReportCounters{.Openers = 2,
                                                .RealOpeners = 1,
                                                .ClickersWithoutOpen = 1,
                                                .ClickersWithOpen = 1,
                                                .RealOpens = 1,
                                                .VirtualOpens = 1,
                                                .Hits = 10,
                                                .HitsInPeriod = 7,
                                                .People = 4,
                                                .Clickers = 2,
                                                .Clicks = 3,
                                                .Unsubscribers = 1,
                                                .LaterHits = 2,
                                                .EarlierHits = 1,
                                                .BeyondCharts = 1}));
  const TReportCounts &counts = report.Figures().Counts;
  EXPECT_EQ(counts.Links[1].People, 2);
  EXPECT_EQ(counts.Links[0].PeopleEver, 3) << "one of them after the period";
  // The period began at 10:00, so 23:00 on the 62nd day after it is hour 62 * 24 + 13 = 1501.
  EXPECT_EQ(counts.Cell(62 * 24 + 23 - 10, 2), 1);
}

/// "b" got the same letter three months later.
TEST_F(Report, TheTimeOfEachPersonBeginsWithHisOwnMail) {
  WriteHits(Hit("202406031100", 'a', 1) + Hit("202409101100", 'a', 1) + Hit("202406031100", 'b', -1) +
            Hit("202409101100", 'b', 1) + Hit("202412011100", 'b', 1));
  const auto people = std::make_shared<TKeyCounts>();
  TKeyCounts::TEntry &late = people->Add(std::string(22, 'b'));
  late.Letters = 1;
  // Since is given in minutes and in UTC.
  late.Since = static_cast<int32_t>(LocalToUTC(TDateTime(2024, 9, 10, 9, 30)).Milliseconds() / 60'000);
  setup.People = people;
  const TTrackingReport report = Counted();
  // One click of each counts: a's in June and b's in September, an hour and a half after his own
  // mail. The latter lies beyond the charts, which begin in June. Too late are a's click in
  // September and b's in December.
  EXPECT_EQ(report.Counters().Clicks, 2);
  EXPECT_EQ(report.Counters().Clickers, 2);
  EXPECT_EQ(report.Counters().BeyondCharts, 1);
  EXPECT_EQ(report.Counters().LaterHits, 2);
  EXPECT_EQ(report.Counters().EarlierHits, 1) << "on a test";
}

/// The click came a minute after the sending, on the full hour.
TEST_F(Report, AnOpeningThatAClickProvesIsNotBeforeTheSending) {
  // Both openings are stamped a minute before the sending. The virtual one of a counts, in the
  // first hour, because of the click at 10:01; the real one of b doesn't.
  WriteHits(Hit("202406030959", 'a', -1, true) + Hit("202406031001", 'a', 1) + Hit("202406030959", 'b', -1));
  const TTrackingReport report = Counted();
  EXPECT_EQ(report.Counters().Openers, 1);
  EXPECT_EQ(report.Figures().OfHour(ChartKind::Opens, 0), 1);
}

TEST_F(Report, TheFirstDayLastsADay) {
  setup.FirstDate = TDateTime(2024, 6, 3, 10, 40);
  // Hours run from 10:40. The hits at 10:35 and 11:39 fall into hour 0, 11:40 into hour 1 and
  // 10:39 of the next day into hour 23. The last one comes exactly a day after the sending and is
  // outside.
  WriteHits(Hit("202406031035", 'a', 1) + Hit("202406031139", 'b', 1) + Hit("202406031140", 'c', 1) +
            Hit("202406041039", 'd', 1) + Hit("202406041040", 'e', 1));
  const TTrackingReport report = Counted();
  const std::vector<int64_t> hours = report.Figures().Series(ChartKind::Clicks, {24}).Values;
  EXPECT_EQ(std::accumulate(hours.begin(), hours.end(), int64_t(0)), 4);
  EXPECT_EQ(hours[0], 2) << "the service's clock may be slow";
  EXPECT_EQ(hours[23], 1);
  EXPECT_EQ(report.Figures().Rows(ChartKind::Clicks, {48})[1].Label, "6/04 at 10:40 AM");
}

TEST_F(Report, TwoHoursWithOneNameAreTwoColumns) {
  setenv("TZ", "Europe/Paris", 1);
  tzset();
  setup.FirstDate = TDateTime(2026, 10, 24, 10, 0); // the clocks go back at three in the next night
  // The sending at 10:00 in Paris is 8:00 in UTC. The first two hits come 16 and 17 hours later,
  // yet both at 2:30 by the clock; the third comes after 26 hours. By elapsed time they have three
  // columns, by the hour of the day the first two share one.
  WriteHits(Hit("202610250030", 'a', 1) + Hit("202610250130", 'b', 1) + Hit("202610251000", 'c', 1));
  const TTrackingReport report = Counted();
  const std::vector<int64_t> hours = report.Figures().Series(ChartKind::Clicks, ChartPeriods[1]).Values;
  EXPECT_EQ(hours[16] + hours[17], 2);
  EXPECT_EQ(hours[16], 1);
  EXPECT_EQ(hours[26], 1);
  EXPECT_EQ(report.Figures().OfHour(ChartKind::Clicks, 16), 2) << "days go by the clock";
  // The second row begins 24 hours after 10:00, which is 9:00 once the clocks have gone back.
  EXPECT_THAT(report.Figures().Rows(ChartKind::Clicks, ChartPeriods[1])[1].Label, HasSubstr("9:00 AM"));
}

TEST_F(Report, ClicksOfProgramsUnsubscribeNobodyUnlessSomebodySaysSo) {
  const auto clicks = [](char person) { return Hit("202406031200", person, 1) + Hit("202406031200", person, 2); };
  WriteHits(clicks('a') + clicks('b') + Hit("202406031200", 'c', 2));
  EXPECT_EQ(Counted().Counters().Unsubscribers, 3);
  // Now a is named as having unsubscribed and c followed nothing but the unsubscribe link, so
  // these two count. What b did, clicking both links in the same minute without being named, is
  // taken for a program's work and drops out of the clickers too.
  setup.Unsubscribing = {TUnsubscribeClicks({2}, {1}, true),
                         [] { return std::vector{*TRecipientKey::From(std::string(22, 'a'))}; }};
  const TTrackingReport report = Counted();
  EXPECT_EQ(report.Counters().Unsubscribers, 2);
  EXPECT_EQ(report.Figures().Counts.Links[2].People, 2);
  EXPECT_EQ(report.Counters().Clickers, 1) << "no click of the program counts";
}

TEST_F(Report, AFileInDisorderCountsTheSame) {
  // The hits of a are separated by one of b, and the opening stands behind the click that it
  // precedes. The line that is no hit must not disturb the count.
  WriteHits(Hit("202406031200", 'a', 1) + Hit("202406031200", 'b', 1) + "no hit\r\n" + Hit("202406031100", 'a', -1));
  EXPECT_EQ(Counted().Counters().People, 2);
  EXPECT_EQ(Counted().Counters().ClickersWithOpen, 1);
}

TEST_F(Report, WithoutAStartThePeriodBeginsWithTheFirstHit) {
  setup.FirstDate = {};
  // The earliest hit stands second in the file, so the start can't simply be taken from the first
  // line.
  WriteHits(Hit("202406041100", 'a', 1) + Hit("202406031230", 'b', 1));
  const TTrackingReport report = Counted();
  EXPECT_EQ(report.Counters().HitsInPeriod, 2);
  EXPECT_EQ(report.Setup().FirstDate, TDateTime(2024, 6, 3, 12, 30));
}

// The estimate is openers times clickers, divided by those who did both. For 2, 2 and 2 that is 4
// * 4 / 2 = 8, for 4, 1 and 2 it is 6 * 5 / 4 = 7.5. With 2, 100 and 2 it would be 204, more than
// the 100 people of the campaign. A single person who did both gives no estimate.
TEST_F(Report, TheEstimateNeedsMoreThanOnePerson) {
  struct TCase {
    int Both, OnlyClicked, OnlyOpened;
    int64_t Estimate;
  };
  for (const TCase &c : {TCase{1, 5, 5, 0}, {2, 2, 2, 8}, {2, 100, 2, 0}, {4, 1, 2, 8}}) { // 7.5 is 8; 204 are too many
    std::string hits;
    char person = '0';
    const auto add = [&](int count, bool opened, bool clicked) {
      for (int i = 0; i < count; ++i) {
        std::string key(22, '0');
        key[0] = person;
        // Together with the group in front, the two digits make different keys for up to 100
        // people. More would repeat earlier ones.
        key[1] = static_cast<char>('0' + i % 10), key[2] = static_cast<char>('0' + i / 10);
        for (const int link : {-1, 1})
          if (link == -1 ? opened : clicked)
            hits += "202406031100\t" + key + "\t" + std::to_string(link) + "\t\t\t\t\t\t\r\n";
      }
      // The next group gets another first character, so that nobody belongs to two groups.
      ++person;
    };
    add(c.Both, true, true), add(c.OnlyClicked, false, true), add(c.OnlyOpened, true, false);
    WriteHits(hits);
    const TTrackingReport report = Counted();
    EXPECT_EQ(report.Counters().EstimatedOpeners, c.Estimate);
    EXPECT_EQ(report.GetVariableValue("open_estimate_count", {})->Text, c.Estimate ? std::to_string(c.Estimate) : "nc");
  }
}

TEST_F(Report, TablesEndWithThePeriod) {
  WriteHits(Hit("202406031000", 'a', 1) + Hit("202406100930", 'a', 1) + Hit("202407032300", 'a', 1) +
            Hit("202408032359", 'a', 1) + Hit("202408040000", 'a', 1));
  const TTrackingReport report = Counted();
  const TReportFigures &figures = report.Figures();
  const auto hours = figures.Rows(ChartKind::Clicks, {48});
  ASSERT_EQ(hours.size(), 2u);
  EXPECT_EQ(hours[1].Label, "6/04 at 10:00 AM");
  // 744 hours are 31 days, so four full weeks and a row of three days. Days go by the calendar: 10
  // June at 9:30 is less than seven times 24 hours after the start and still opens the second
  // week. 3 July is day 30, the third of the last row.
  const auto weeks = figures.Rows(ChartKind::Clicks, {744});
  ASSERT_EQ(weeks.size(), 5u);
  EXPECT_EQ(weeks[0].Label, "6/03 - 6/09");
  EXPECT_THAT(weeks[0].Values, ElementsAre(1, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(weeks[1].Values, ElementsAre(1, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(weeks[4].Values, ElementsAre(0, 0, 1)); // 31 whole days
  EXPECT_EQ(TChartPeriod{744}.Label(), "1 month");
  EXPECT_EQ(TChartPeriod{504}.Label(), "3 weeks");
  // 1488 hours are 62 days, of which 3 August is the last. The click a minute later, at midnight,
  // is the one beyond the charts, and with it the sum is complete.
  const std::vector<int64_t> days = figures.Series(ChartKind::Clicks, {1488}).Values;
  EXPECT_EQ(days.size(), 62u);
  EXPECT_EQ(std::accumulate(days.begin(), days.end(), report.Counters().BeyondCharts), report.Counters().Clicks);
}

TEST(ReportTemplate, MarkersAreFilledOnce) {
  const auto value = [](const std::string &name, const std::vector<std::string> &parameters) {
    return name == "A" ? std::optional("<%B%>" + testing::PrintToString(parameters)) : std::nullopt;
  };
  // The value of A contains a marker itself, which has to stay as it is. So do B, which has no
  // value, and the marker without an end. The parameters keep their blanks, and the last comma
  // adds an empty one.
  EXPECT_EQ(ParseTemplate("1 <% A %> <%B%> <%A(x, <b>,)y%> <%A", value),
            "1 <%B%>{} <%B%> <%B%>{ \"x\", \" <b>\", \"\" } <%A");
  // "$$" stands for one dollar, so the 2 behind it is plain text. "$3" has no value in a list of
  // two and vanishes, while "$0", "$x" and a dollar at the end stay.
  EXPECT_EQ(FormatRowTemplate("$1$$2 $0 $x $3$", {"a", "b"}), "a$2 $0 $x $");
}

TEST_F(Report, PagesAreWholeInEachLanguage) {
  WriteHits(Hit("202406031000", 'a', -1) + Hit("202406031000", 'a', 1));
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    const TTrackingReport report = Counted();
    // "<%" would be a marker left unfilled, "qs" the start of a text's key that has no
    // translation.
    for (const ReportPage page : HtmlPages)
      EXPECT_THAT(Page(report, page),
                  AllOf(HasSubstr("Spring &amp; &lt;Co&gt;"), Not(HasSubstr("<%")), Not(HasSubstr("qs"))))
          << language << static_cast<int>(page);
    EXPECT_THAT(report.Footers(3), AllOf(HasSubstr("2 / 3"), Not(HasSubstr("<%"))));
    EXPECT_THAT(report.LinksList(), Not(HasSubstr("<%")));
    for (const ReportPage page :
         {ReportPage::Global, ReportPage::Clicks, ReportPage::Opens, ReportPage::Links, ReportPage::LinksList})
      for (const RtfForm form : {RtfForm::Word, RtfForm::Simple})
        EXPECT_THAT(ExportPage(report, {page, 4}, form, painter), AllOf(Not(HasSubstr("<%")), Not(HasSubstr("qs"))));
  }
  // The charts have the same file names in the four languages, so the later ones replace the
  // earlier ones and the number doesn't grow.
  EXPECT_EQ(painter.Bars.size(), 24u);
  EXPECT_THAT(painter.Pies, testing::Each("LinkPie"));
}

TEST_F(Report, OnlyAnUnsubscribeLinkOfTheSendersOwnHasAnAddress) {
  WriteHits(Hit("202406031000", 'a', 2));
  TTrackedLinks links;
  links.Add({"http://a.example/bye", true, true, 2, 1});
  // Without a page of the service the report has to show the sender's address. With one, the
  // address mustn't appear anywhere on the page.
  for (const auto &[servicePage, isOwn] : {std::pair("", true), {"On an unsubscribe page", false}}) {
    setup.LinksList = UpdateLinksResults(links, true, servicePage);
    setup.Links = ActiveHits(setup.LinksList, links);
    EXPECT_EQ(Page(Counted(), ReportPage::Links).find("http://a.example/bye") != std::string::npos, isOwn);
  }
}

TEST_F(Report, WhatOnlyThePlatformKnowsIsNotMadeUp) {
  // Without routing the numbers exist but aren't shown as knowledge. With it, 100 - 10 = 90
  // messages arrived; the five complaints aren't taken off.
  setup.NPAI = 10, setup.Abuses = 5;
  EXPECT_EQ(Counted().GetVariableValue("CAMPAIGN_SUCCESSFULLY_COUNT", {})->Text, "not known");
  EXPECT_EQ(Counted().GetVariableValue("CAMPAIGN_NPAI_RATIO", {})->Text, "");
  setup.IsRouted = true;
  EXPECT_EQ(Counted().GetVariableValue("CAMPAIGN_SUCCESSFULLY_COUNT", {})->Text, "90")
      << "who complains has received it";
  EXPECT_EQ(Counted().GetVariableValue("CAMPAIGN_NPAI_RATIO", {})->Text, "(10.0 %)");
}

TEST_F(Report, AMissingTemplateLeavesNoOldPage) {
  ForcePath(setup.OutputPath);
  for (const char *file : {"clicks.htm", "HotZones.bmp", "click_24h.htm"}) WriteFile(setup.OutputPath + file, "old");
  setup.TemplatePath = disk / "none/";
  const TTrackingReport report = Counted();
  // Building fails, and yet the old page, its picture and its table have to be gone. Otherwise
  // figures of an earlier count would pass for new ones.
  EXPECT_THROW(report.BuildPage(ReportPage::Clicks, painter), EFileError);
  for (const char *file : {"clicks.htm", "HotZones.bmp", "click_24h.htm"})
    EXPECT_FALSE(FileExists(setup.OutputPath + file));
}

TEST_F(Report, AStoppedCountIsNoReport) {
  WriteHits(Hit("202406031000", 'a', 1));
  steps.IsStopped = true;
  // A stopped count throws, so that figures from half a file can't reach a report.
  EXPECT_THROW(Counted(), EAbort);
}

TEST_F(Report, PlacesOfTheMessageAreThoseOfFollowedLinks) {
  WriteHits(Hit("202406031000", 'a', 1) + Hit("202406031000", 'b', 1) + Hit("202406031000", 'c', 2));
  setup.Links.push_back({3, LinkKind::Link, "Link # 2", "http://a.example/unloved"});
  TTrackingReport report = Counted();
  // The first address matches link 1 in spite of its capitals and the slash at its end. Its first
  // two rectangles touch and become one from 0 to 50, which at half size ends at 25. The second
  // address is no link of the campaign.
  report.HotSpots = HotLinksThumb({{"HTTP://a.example/", {{0, 0, 20, 10}, {20, 0, 50, 10}, {0, 10, 8, 20}}},
                                   {"http://other.example/", {{0, 50, 10, 60}}},
                                   {"http://a.example/unloved", {{0, 70, 10, 80}}}},
                                  report.Figures(), 0.5);
  ASSERT_EQ(report.HotSpots.size(), 1u) << "nobody has clicked the last one";
  // Two of three clicks, the one on the unsubscribe link included, are 66.7 percent. Heat is
  // measured against the hottest link instead, so this one has 100.
  EXPECT_EQ(report.HotSpots[0].Percent, 67);
  EXPECT_EQ(report.HotSpots[0].Heat, 100);
  ASSERT_EQ(report.HotSpots[0].Rects.size(), 2u);
  EXPECT_EQ(report.HotSpots[0].Rects[0].Right, 25);
  // The caption ends up in a script, where a bare quote would end the string and "</script>" the
  // whole block.
  report.HotSpots[0].Caption = "it's </script>";
  const std::string map = report.GetVariableValue("MAILHOTSPOTMAP", {})->Text;
  EXPECT_THAT(map, AllOf(HasSubstr("coords=\"0,0,25,5\""), HasSubstr("'it\\u0027s \\u003c/script\\u003e','67'")));
  EXPECT_EQ(HeatColour(0), 0x0005F1u);
  EXPECT_EQ(HeatColour(100), 0xFD1002u);
}

TEST_F(Report, DocumentsJoinPagesInTheirOrder) {
  WriteHits(Hit("202406031000", 'a', 1));
  setup.CampaignName = "Été {1}";
  const std::vector<TDocumentPage> pages{{ReportPage::Global}, {ReportPage::Links}, {ReportPage::Clicks, 6}};
  for (const RtfForm form : {RtfForm::Word, RtfForm::Simple}) {
    const std::string document = ExportPages(Counted(), pages, form, painter, steps);
    // The second break is searched for behind the links, so the comparison proves that each page
    // after the first begins with its own break.
    const size_t first = document.find("\\pard\\pagebb"), links = document.find("Where people clicked"),
                 second = document.find("\\pard\\pagebb", links), clicks = document.find("Clicks per person");
    EXPECT_TRUE(first < links && links < second && second < clicks && clicks != document.npos);
    EXPECT_THAT(document, Not(HasSubstr("\\page\\"))); // alone on a page when the one before is full
    EXPECT_THAT(document, HasSubstr("\\u201?t\\u233? \\{1\\}"));
    EXPECT_EQ(document.find("Sent on"), document.rfind("Sent on")); // once for all pages
    EXPECT_THAT(document, HasSubstr(" /\\cell"));                   // the fifth week has three days
    // An unequal number of braces would mean a group left open. The escaped pair from the name
    // adds one to either side.
    EXPECT_EQ(std::ranges::count(document, '{') - std::ranges::count(document, '}'), 0);
  }
}

TEST(RtfText, BlocksAreFoundByTheirMarks) {
  std::string text = "a[b]c[d]";
  EXPECT_EQ(GetIn(text, "[", "]", false), "[b]");
  DeleteIn(text, "[", "]");
  EXPECT_EQ(text, "ac[d]");
  DeleteIn(text, "]", "["); // the end comes first
  EXPECT_EQ(text, "ac[d]");
  // The text goes before the first mark found. When the mark is missing, as in the next line, it
  // goes to the very beginning.
  AddTextBefore(text, "[", "x");
  AddTextBefore(text, "?", "y");
  EXPECT_EQ(text, "yacx[d]");
}

TEST(RtfText, APhotoKeepsItsColoursNearly) {
  // The 4096 pixels have as many different colours, so most of them have to share one of the 256
  // in the palette.
  TReportBitmap photo{.Width = 64, .Height = 64, .ShownWidth = 64, .ShownHeight = 64, .Pixels = {}};
  for (int i = 0; i < 64 * 64; ++i)
    for (const int part : {i % 64 * 4, i / 64 * 4, i < 2048 ? 255 : 0}) photo.Pixels += static_cast<char>(part);
  const TPalettePicture picture = WithPalette(photo);
  EXPECT_EQ(picture.Colours.size(), 256u);
  int worst = 0;
  for (size_t i = 0; i < picture.Pixels.size(); ++i)
    for (size_t part = 0; part < 3; ++part) {
      // The lowest byte of a colour belongs to the first byte of a pixel. The shift is done before
      // the mask.
      const uint32_t colour = picture.Colours[static_cast<uint8_t>(picture.Pixels[i])] >> (8 * part) & 0xFF;
      worst = std::max(worst, std::abs(static_cast<int>(colour) - static_cast<uint8_t>(photo.Pixels[i * 3 + part])));
    }
  EXPECT_LE(worst, 16);
}

/// Two pixels: red above blue. A metafile's header, then the records for the window, the bitmap and the end.
TEST(RtfText, APictureIsAMetafile) {
  // The length is given because the text contains zeros, at the first of which it would otherwise
  // end.
  const std::string pixels("\0\0\xFF\xFF\0\0", 6);
  const std::string picture =
      Bitmap2RTF({.Width = 1, .Height = 2, .ShownWidth = 1, .ShownHeight = 2, .Pixels = pixels});
  EXPECT_TRUE(picture.starts_with("{\\pict\\wmetafile8\\picw26\\pich53 0100090000033f0000000000290000000000"))
      << picture;
  EXPECT_TRUE(picture.ends_with("0000ff00ff0000000100000000000000030000000000}")) << picture;
}

} // namespace

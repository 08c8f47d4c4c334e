/*
 * Tests the statistics window on an example campaign of 200 recipients: the report it makes, the
 * pages it shows and prints, and what it says when there is nothing to report. The fixture opens
 * the campaign and shows the view; a test then prepares the campaign, enters the view, clicks its
 * buttons by name and reads the result by running scripts in the embedded browser. Report, browser
 * and printing all work through the event loop, so nearly every step is followed by a wait for its
 * visible outcome. One test stands apart from the fixture and tries TMessagePicture alone.
 */
#include "reports/statistics/windows/StatisticsView.h"
#include "peers/RawServer.h"
#include "reports/statistics/ClickedExample.h"
#include "reports/statistics/windows/ReportingForm.h"
#include "reports/statistics/windows/StatisticsPrint.h"
#include "routing/RoutingSessions.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QAction>
#include <QLabel>
#include <QPdfDocument>
#include <QPdfSelection>
#include <QToolButton>
#include <atomic>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

// SetUp leaves the view shown but not yet entered, so a test can still change the campaign before
// the report is made from it.
class StatisticsView : public TWindowTest {
protected:
  void SetUp() override {
    workspace.CopyExampleCampaign();
    OpenClickedExample(workspace, 200);
    view = std::make_unique<TStatisticsView>(workspace);
    view->resize(900, 700);
    view->show();
  }
  // Enters the view as a person would and waits until the report is done; called again, it makes
  // the report from the campaign as it is by then. A failed ASSERT leaves this method but not the
  // test that called it.
  void Make() {
    view->Entered();
    ASSERT_TRUE(WaitUntil([&] { return !Reporting().IsRunning(); }, 20000));
  }
  // Looked up at each call instead of being kept, so there is no pointer to renew when the view
  // changes its children.
  TReportingForm &Reporting() const { return *view->findChild<TReportingForm *>(); }
  TIE4WebBrowser &Browser() const { return *view->findChild<TIE4WebBrowser *>("wbTrackingStats"); }
  std::string Told() const { return view->findChild<QLabel *>("Message")->text().toStdString(); }
  // RunScript hands its value to a callback, so this waits until the callback has come. Without an
  // answer in time the test is marked as failed and goes on with an empty value.
  TPageValue InPage(const std::string &script) const {
    std::optional<TPageValue> result;
    Browser().RunScript(script, [&](const TPageValue &value) { result = value; });
    EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
    return result.value_or(TPageValue());
  }
  std::string ReportFolder() const { return workspace.Campaign.Folder + "Tracking/Report/"; }

  std::unique_ptr<TStatisticsView> view;
};

TEST_F(StatisticsView, ThePeriodStaysWhenPagesChange) {
  Make();
  // False because the report just made fits the present settings; a stopped report gives true, as
  // a later test shows.
  EXPECT_FALSE(view->ParamsChanged());
  EXPECT_EQ(QImage(QString::fromStdString(ReportFolder() + "board_24h.bmp")).size(), QSize(500, 200));
  const QImage hotZones(QString::fromStdString(ReportFolder() + "HotZones.bmp"));
  EXPECT_EQ(hotZones.width(), 350);
  Click(*view, "BtnClicks");
  EXPECT_EQ(InPage("document.querySelector('select').selectedIndex").Integer(), 0);
  // Setting selectedIndex by script raises no event, so the change is sent by hand. The braces
  // keep s local, so that a later script in the same page may declare it again.
  InPage("{ const s = document.querySelector('select'); s.selectedIndex = 3; s.dispatchEvent(new Event('change')); }");
  EXPECT_THAT(InPage("document.getElementById('Chart').src").Text(), HasSubstr("click_1w.htm"));
  Click(*view, "BtnLinks");
  EXPECT_GT(InPage("document.querySelectorAll('area').length").Integer(), 3);
  EXPECT_EQ(InPage("document.getElementById('HotZones').width").Integer(), 350);
  Click(*view, "BtnClicks");
  // The page was left for the links and opened anew, yet the fourth period is still chosen.
  EXPECT_EQ(InPage("document.querySelector('select').selectedIndex").Integer(), 3);
}

TEST_F(StatisticsView, PicturesAreThoseOfTheNewReport) {
  Make();
  Click(*view, "BtnLinks");
  // Gives the chart as text, so that two can be compared: it is drawn on a canvas of fixed size
  // and read back as a data URL. The wait for naturalWidth matters because a picture that hasn't
  // loaded would leave the canvas blank.
  const auto pie = [&] {
    EXPECT_TRUE(WaitUntil([&] { return InPage("document.querySelector('.chart')?.naturalWidth > 0").Flag(); }));
    return InPage("(() => { const c = document.createElement('canvas'); c.width = 300; c.height = 200;"
                  "c.getContext('2d').drawImage(document.querySelector('.chart'), 0, 0); return c.toDataURL(); })()")
        .Text();
  };
  const std::string before = pie(), results = workspace.Campaign.Folder + CampaignFile::TrackingResults;
  // Keeps the first 2000 bytes, wherever in a line that cut falls. Were the first report's chart
  // still shown after the second Make, both texts would be equal.
  WriteFile(results, ReadFile(results).substr(0, 2000)); // fewer have clicked
  Make();
  EXPECT_NE(pie(), before);
}

TEST(MessagePicture, AMessageThatIsNotThereInTimeHasNone) {
  TMessagePicture picture;
  picture.TimeLimit = 1; // no page is that fast
  int calls = 0;
  picture.Take({.Html = "<a href=\"http://a.example/\">A</a>"}, [&](const TPaintedMessage &message) {
    ++calls;
    EXPECT_TRUE(message.Picture.isNull() && message.Links.empty());
  });
  // Leaves time for a second call, which would be as wrong as none: the callback has to come
  // exactly once, with an empty message.
  QTest::qWait(500);
  EXPECT_EQ(calls, 1);
}

TEST_F(StatisticsView, PagesLeadToHelpAndToEachOther) {
  Make();
  // Puts a link into the page and clicks it, so the address takes the same way through the browser
  // as one that a person follows.
  const auto follow = [&](const std::string &address) {
    InPage("{ const a = document.createElement('a'); a.href = '" + address +
           "'; document.body.append(a); a.click(); }");
    // A fixed pause, since an address that leads nowhere changes nothing that could be waited for.
    QTest::qWait(300);
  };
  follow("chm:topic"); // no page of help is known here: the person stays where they were
  EXPECT_FALSE(Browser().HasFailed());
  EXPECT_EQ(InPage("document.title").Text(), "Overview");
  follow("page:links");
  EXPECT_EQ(InPage("document.title").Text(), "Links");
  // The window's own button has to follow the page, although nobody clicked it.
  EXPECT_TRUE(static_cast<QAbstractButton *>(Find(*view, "BtnLinks"))->isChecked());
}

TEST_F(StatisticsView, PrintedSheetsSayWhichTheyAre) {
  Make();
  const std::string pdf = disk / "printed.pdf";
  // Three pages are asked for and three sheets expected, so the second, at index 1, bears "2 / 3".
  view->Print({{ReportPage::Global}, {ReportPage::Clicks, 7}, {ReportPage::LinksList}}, pdf);
  ASSERT_TRUE(WaitUntil([&] { return !view->findChild<TStatisticsPrint *>(); }, 20000));
  QPdfDocument sheets;
  sheets.load(QString::fromStdString(pdf));
  ASSERT_EQ(sheets.pageCount(), 3);
  EXPECT_THAT(sheets.getAllText(0).text().toStdString(), HasSubstr("Messages sent"));
  EXPECT_THAT(sheets.getAllText(1).text().toStdString(), HasSubstr("2 / 3"));
  // The name of a font stands in the file's bytes when its texts are kept as text.
  EXPECT_THAT(ReadFile(pdf), HasSubstr("LiberationSans")) << "its texts are no drawings";
}

TEST_F(StatisticsView, FiftyLinksTakeTwoSheets) {
  // SetUp has already opened an example; its mark of unsaved changes is cleared before another
  // takes its place.
  workspace.Campaign.SetDirty(false);
  OpenClickedExample(workspace, 200, 45);
  Make();
  const std::string pdf = disk / "links.pdf";
  // One page is asked for, so the second sheet can come only from the list of links running over.
  view->Print({{ReportPage::Links}}, pdf);
  ASSERT_TRUE(WaitUntil([&] { return !view->findChild<TStatisticsPrint *>(); }, 20000));
  QPdfDocument sheets;
  sheets.load(QString::fromStdString(pdf));
  EXPECT_EQ(sheets.pageCount(), 2);
}

TEST_F(StatisticsView, MailThatCameBackCountsWhereverItWasCollected) {
  const std::string list = workspace.Folders.Blacklists + "BlacklistBounces.dbb",
                    &id = workspace.Campaign.Preferences.CampaignId;
  // Five rows make two people. person1 stands there twice, once under ¤POP¤ and once under this
  // campaign's id, and counts once; person2 counts by the id. person3, with the later date
  // 20241224, and the stranger, who is no recipient, are left out. 2 of 200 gives the 1.0 %
  // expected below.
  WriteFile(list, "#TABDEF\t1\t9\t2\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\nCID\tStr\t4100\t0\t0\t25\t135\t\r\n"
                  "BounceCause\tStr\t4101\t0\t0\t25\t135\t\r\nBounceDate\tStr\t4102\t0\t0\t25\t135\t\r\n#END\r\n"
                  "person1@example.com\t¤POP¤\t\t20240913\r\nperson1@example.com\t" +
                      id +
                      "\t511\t20240913\r\n"
                      "person2@example.com\t" +
                      id +
                      "\t511\t20240913\r\n"
                      "person3@example.com\t¤POP¤\t\t20241224\r\nstranger@example.com\t¤POP¤\t\t20240913\r\n");
  Make();
  EXPECT_THAT(InPage("document.getElementById('ResumeGlobal').innerText").Text(),
              HasSubstr("Messages that came back\t2 (1.0 % of recipients)"));
}

TEST_F(StatisticsView, WhoWaitsAtThePlatformHasNoMessageYet) {
  // The server's handler reads this at each request, so the test changes the platform's answer by
  // setting it.
  std::atomic<int> waiting = 50;
  TRawServer platform([&](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok("[1-1]\r\nstate=1\r\npercent=75\r\nwaiting=" + std::to_string(waiting) + "\r\n"));
  });
  workspace.Account.RoutServers = "127.0.0.1:" + std::to_string(platform.Port());
  // Known before the report is made, so that Ask has a session to ask about.
  workspace.RoutingSessions.AddSession("1-1", {});
  Make();
  // Both conditions are polled together, as the report may be made again in the meantime. A page
  // that has no card yet simply doesn't match and is asked again.
  const auto shows = [&](const char *sent) {
    return WaitUntil([&] {
      return !Reporting().IsRunning() &&
             InPage("document.querySelector('.card')?.innerText").Text().find(sent) != std::string::npos;
    });
  };
  EXPECT_TRUE(shows("200"));
  // With 50 of 200 waiting, 150 have been sent; with none waiting it is 200 again. Make isn't
  // called in between, so the view has to take up the answer by itself.
  workspace.RoutingSessions.Ask();
  EXPECT_TRUE(shows("150"));
  waiting = 0;
  workspace.RoutingSessions.Ask();
  EXPECT_TRUE(shows("200"));
}

TEST_F(StatisticsView, AnOpenCampaignWithoutResultsSaysSo) {
  // Without this file there is nothing to report, and the message depends on the campaign alone.
  // The three cases build on each other: no tracking id, then an id without results, then the same
  // id with tracking switched off in the message. Each needs Entered again for the view to look
  // anew.
  DeleteFile(workspace.Campaign.Folder + CampaignFile::TrackingResults);
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = ""; });
  view->Entered();
  EXPECT_THAT(Told(), HasSubstr("hasn't been sent with tracking"));
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "K1"; });
  view->Entered();
  EXPECT_THAT(Told(), AllOf(HasSubstr("no results yet"), HasSubstr("Sent to 200 recipients")));
  workspace.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
  view->Entered();
  EXPECT_THAT(Told(), HasSubstr("isn't tracked")) << "only a test was";
  EXPECT_FALSE(Find(*view, "BtnGlobal")->isEnabled());
}

TEST_F(StatisticsView, AStoppedReportCanBeMadeAgain) {
  // Entered and not Make, which would wait until there was nothing left to stop.
  view->Entered();
  Click(Reporting(), "CancelButton");
  ASSERT_TRUE(WaitUntil([&] { return !Reporting().IsRunning(); }));
  EXPECT_THAT(Told(), HasSubstr("not created"));
  // No setting was touched, but a report that wasn't finished leaves the view asking for a new
  // one.
  EXPECT_TRUE(view->ParamsChanged());
  Click(*view, "BtnRepeat");
  ASSERT_TRUE(WaitUntil([&] { return !Reporting().IsRunning(); }, 20000));
  EXPECT_TRUE(Find(*view, "BtnLinks")->isEnabled());
}

TEST_F(StatisticsView, WithoutFollowedOpeningsTheirPageIsClosed) {
  // Switched off before the report is made. The page of clicks stays open, so the two kinds of
  // tracking are told apart.
  workspace.Campaign.Content.SetOpenTracking(false);
  Make();
  EXPECT_TRUE(Find(*view, "BtnClicks")->isEnabled());
  EXPECT_FALSE(Find(*view, "BtnOpens")->isEnabled());
}

TEST_F(StatisticsView, ListsLinksOnlyWhenThereAreAny) {
  Make();
  const auto *const list = view->findChild<QAction *>("TBXExportStatsRTFSimpleLinksList");
  EXPECT_TRUE(list->isEnabled());
  // Takes away both signs of a link in use, the message's tracking and the hits counted so far.
  // The loop runs over a copy of the links, so SetHits can't disturb it.
  workspace.Campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    for (const TTrackedLink &link : std::vector(message.Links.Items())) message.Links.SetHits(link.LinkId, 0);
  });
  // The action is judged again with the new report; the pointer found before still serves.
  Make();
  EXPECT_FALSE(list->isEnabled());
}

} // namespace

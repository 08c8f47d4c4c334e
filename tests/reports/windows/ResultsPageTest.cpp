/*
 * Drives a results page in a shown window against a scripted results service, and checks what the
 * grid of recipients, the list of links, the message boxes and the campaign's files then tell. The
 * fixture makes a tracked campaign of two people, Ann in row 0 and Bob in row 1, and opens the
 * page on it. A test then scripts the service's answer or writes files into the campaign's folder,
 * sets off a download, merge, rebuild or reload, and reads the grid back by field caption.
 * Openings are the hits on link -1, so the caption "-1" stands for their count and "FirstDate[-1]"
 * for their first time.
 */
#include "reports/windows/ResultsPage.h"
#include "campaign/CampaignFiles.h"
#include "exchange/lists/ExportWindow.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/ResultsMerge.h"
#include "reports/ScriptedService.h"
#include "reports/statistics/windows/StatisticsView.h"
#include "reports/windows/LinkResultsGrid.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "ui/BoxAsk.h"
#include "ui/grids/KeyView.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QLabel>
#include <QListWidget>
#include <QSpinBox>
#include <QToolButton>
#include <fmt/format.h>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ResultsPage : public TWindowTest {
protected:
  void SetUp() override {
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(folder));
    // The download button is disabled while Tracking.Id is empty, so the fixture needs some id.
    // HelpAsked is set because entering the page may otherwise ask a question once the campaign
    // counts as sent.
    workspace.Campaign.ChangePreferences([](TCampaignPreferences &preferences) {
      preferences.Tracking.Id = "c1";
      preferences.Tracking.HelpAsked = true;
    });
    workspace.Campaign.Content.SetSource("<a href=\"http://a.example/\">A</a> <a href=\"http://b.example/\">B</a>");
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    // Written between a save and a load, so that the campaign takes its people from this file. The
    // tests rely on the order of its rows: RecipientKey(1) is Ann's and RecipientKey(2) is Bob's.
    WriteFile(folder + CampaignFile::Recipients, "Email\tName\r\nr1@example.com\tAnn\r\nr2@example.com\tBob\r\n");
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    LetServiceBe(service.Address());
    page = std::make_unique<TResultsPage>(workspace);
    page->resize(1100, 650);
    page->show();
    page->Entered();
    // Drops whatever was asked while the page was set up, since Download takes the first entry
    // here for the end of its work.
    ask.Asked.clear();
  }
  // Applies default addresses again, so that the scripted service of one test isn't asked by the
  // next.
  void TearDown() override { TCheats().ApplyCheatsHosts(); }
  // Returns once a message has been asked, be it a success or an error. Asked must be empty
  // beforehand, or the wait ends at once and the checks run too early; tests that asked something
  // before clear it first. The events processed at the end let queued updates reach the grids. A
  // failed assertion here leaves only this helper, not the test.
  void Download() {
    Click(*page, "BtnDownload");
    ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
    QCoreApplication::processEvents();
  }
  TRecipientsGrid &Grid() const { return page->findChild<TRecipientsView *>()->Grid(); }
  /// Of the column with this field caption.
  std::vector<std::string> Shown(const std::string &caption) const {
    std::vector<std::string> values;
    const int field = workspace.Campaign.Recipients.Fields().FindByCaption(caption);
    const TCol *col = Grid().getColByField(field);
    // A missing or hidden column gives an empty list, while a visible one gives a value per row,
    // "" included. That is how tests tell which of the counts and the dates are on show.
    for (int row = 0; col && col->GetVisible() && row < Grid().GetRowCount(); ++row)
      values.emplace_back(Grid().GetRow(row).GetField(field));
    return values;
  }
  // Taken from the campaign's content and not from the grid, so it also shows whether the totals
  // per link were brought up to date. The link of the openings must exist.
  int Openings() const { return workspace.Campaign.Content.Links.FindId(TTrackedLinks::OpeningId)->Hits; }

  const std::string folder = disk / "Spring/";
  TScriptedService service;
  std::unique_ptr<TResultsPage> page;
};

TEST_F(ResultsPage, ADownloadShowsWhoOpenedAndWhen) {
  // Leaves an unsaved edit behind when the download starts. Afterwards the new name must still be
  // shown and the campaign must have nothing unsaved.
  workspace.Recipients.SetCell(workspace.Campaign.Recipients.Get(1), 1, "Robert"); // not saved yet
  Download();
  // No answer was scripted, so this is what the service gives by itself: one opening by the first
  // recipient at 202412240830.
  EXPECT_THAT(ask.Asked, ElementsAre("The results are up to date.\n\nNew opens: 1, new clicks: 0"));
  EXPECT_THAT(Shown("-1"), ElementsAre("1", ""));
  EXPECT_THAT(Shown("Name"), ElementsAre("Ann", "Robert"));
  EXPECT_EQ(Openings(), 1);
  EXPECT_FALSE(workspace.Campaign.IsDirty());
  const auto &links = *page->findChild<TLinkResultsGrid *>();
  // The opening comes first, followed by the two links of the message's source.
  ASSERT_EQ(links.Links().size(), 3u);
  EXPECT_EQ(links.Links()[0].Hits, 1);

  const TCol *opening = Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1"));
  // The signal is emitted directly, which spares moving a real mouse over the cell. It takes a
  // column that isn't const, hence the cast.
  emit Grid().MouseOverCell(const_cast<TCol *>(opening), 0);
  EXPECT_THAT(Grid().viewport()->toolTip().toStdString(), HasSubstr("Seen once"));
  // Switches the columns from counts to first dates: "-1" is hidden, which Shown reports as an
  // empty list. This is a matter of display and mustn't make the campaign dirty.
  Click(*page, "BtnFirstDates");
  EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("202412240830", ""));
  EXPECT_THAT(Shown("-1"), IsEmpty());
  EXPECT_FALSE(workspace.Campaign.IsDirty());
}

TEST_F(ResultsPage, OpeningsAreExplainedWhereThereAreAny) {
  const auto &tip = *page->findChild<QWidget *>("hzResults");
  // The order matters: the explanation is there first, so the second round proves that it goes
  // away again when the page is entered.
  for (const bool isTracked : {true, false}) {
    workspace.Campaign.Content.Change([&](TMessageRecords &message) { message.TrackingActive = isTracked; });
    page->Entered();
    EXPECT_EQ(tip.isVisibleTo(page.get()), isTracked);
  }
}

TEST_F(ResultsPage, WhatWasDeletedComesBackAfterADownloadWithItsResults) {
  Click(*page, "BtnFirstDates");
  TRecipients &recipients = workspace.Recipients;
  workspace.Campaign.Reached.SetState(recipients.List().Get(0), SentState::Sent);
  // The answer has to be ready before DeleteRows asks for it. What was asked is cleared
  // afterwards, or Download would take it for its own message.
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(recipients.DeleteRows({recipients.List().Get(0)}));
  ask.Asked.clear();
  // A hit is a line of time, recipient key and link id with tabs between them; 202412240830 is
  // 08:30 on 24 December 2024. Ann is deleted by now, but her hit is delivered along with Bob's
  // and must not get lost.
  service.Answers["file"] =
      TRawServer::Ok("202412240830\t" + RecipientKey(1) + "\t-1\r\n202412240831\t" + RecipientKey(2) + "\t-1\r\n");
  Download();
  EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("202412240831"));
  // The download must leave the history alone. Undoing then brings back Ann's row together with
  // the hit that arrived while she was gone, so both dates are shown.
  ASSERT_TRUE(recipients.History.CanUndo());
  recipients.Undo();
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("202412240830", "202412240831"));
  EXPECT_TRUE(workspace.Campaign.IsDirty());
  EXPECT_TRUE(recipients.History.CanRedo());
}

TEST_F(ResultsPage, TheReportHasNoStatusOfTheList) {
  QString status;
  QObject::connect(page.get(), &TResultsPage::StatusChanged, page.get(), [&](const QString &text) { status = text; });
  page->Entered();
  EXPECT_NE(status, "");
  page->ShowTab("tsStatistiques");
  // Entering the page has left the list's text in status. Unless the page sends an empty text for
  // the report, that text stays and the check fails.
  emit page->findChild<TStatisticsView *>()->ReportChanged();
  EXPECT_EQ(status, "");
}

/// The program starts without them.
TEST_F(ResultsPage, NeedsNoOptions) {
  const std::string options = workspace.Folders.ApplicationData() + "Options.Ini";
  // The file has to go first, because a folder can't be made where a file has the same name. With
  // the folder in place, opening the options fails in another way than for a missing file.
  DeleteFile(options);
  ForcePath(options + "/"); // nothing that can be read
  EXPECT_NO_THROW(TResultsPage{workspace});
}

TEST_F(ResultsPage, WhoHitALinkFirstStandsFirst) {
  service.Answers["file"] = TRawServer::Ok("202412240830\t" + RecipientKey(2) + "\t-1\r\n");
  Download();
  // The action works on the selected column, so the openings are selected first.
  Grid().SelectCol(Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1"))->Position());
  page->findChild<QAction *>("TBXTriPremier")->trigger();
  // BtnFirstDates was never clicked here. Since Shown gives nothing for a hidden column, this
  // proves that the action also switches to the dates, besides putting Bob above Ann, who has
  // none.
  EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("202412240830", ""));
}

TEST_F(ResultsPage, NewResultsKeepTheOrderAndTheCountOfPeople) {
  // Delivers the same hit as often as told and downloads it. The minute is put in without padding,
  // so it needs two digits: deliver(2, 20, 5) gives five lines of 202412240820 for Bob.
  const auto deliver = [&](int person, int minute, int times = 1) {
    std::string hits;
    for (int i = 0; i < times; ++i) hits += fmt::format("2024122408{}\t{}\t-1\r\n", minute, RecipientKey(person));
    service.Answers["file"] = TRawServer::Ok(hits);
    ask.Asked.clear();
    Download();
  };
  deliver(1, 30);
  Grid().SelectCol(Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1"))->Position());
  page->findChild<QAction *>("TBXTriPremier")->trigger();
  Click(*page, "BtnDistinct");
  // Bob's 08:20 is earlier than Ann's 08:30, so the order chosen before must be applied anew to
  // put him first.
  deliver(2, 20, 5);
  EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("202412240820", "202412240830"));
  EXPECT_THAT(Shown("Name"), ElementsAre("Bob", "Ann"));
  const auto &links = *page->findChild<TLinkResultsGrid *>();
  EXPECT_TRUE(page->findChild<QToolButton *>("BtnDistinct")->isChecked());
  // There are six hits by now, one of Ann's and five of Bob's, but two people. People are counted
  // after the message has been shown, hence the wait.
  EXPECT_TRUE(WaitUntil([&] { return !links.Links().empty() && links.Links()[0].Hits == 2; }, 15000))
      << "who loads the picture again and again is one person";
}

TEST_F(ResultsPage, ReadsWhatAnotherProgramHasMerged) {
  // MergeNewResults is given just the folder and nothing of this workspace, so the page can learn
  // of the merge only from the files. The watch must run before they change.
  workspace.Watch.Start([] { return true; });
  const std::string key = KeyOfAddress("r2@example.com", workspace.Campaign.Recipients);
  ForcePath(folder + "Tracking/");
  WriteFile(folder + ResultsFile::Delivered, "202412240830\t" + key + "\t-1\r\n");
  MergeNewResults(folder, {workspace.Folders.Blacklists});
  // Nothing is asked after such a merge, so there is no message to wait for and the grid itself is
  // polled.
  EXPECT_TRUE(WaitUntil([&] { return Shown("-1") == std::vector<std::string>{"", "1"}; }));
  EXPECT_EQ(Openings(), 1);
}

TEST_F(ResultsPage, AFailedDownloadTellsItsError) {
  // A whole raw HTTP response. The length of 0 tells the client that no body follows, so it
  // needn't wait for more.
  service.Answers["GetResults"] = "HTTP/1.1 500 No\r\nContent-Length: 0\r\n\r\n";
  Download();
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("Status = 500")));
  EXPECT_EQ(Openings(), 0);
}

TEST_F(ResultsPage, OpeningACampaignMergesWhatADownloadHasLeft) {
  ForcePath(folder + "Tracking/");
  // Stands for a download that had ended before its hits were merged. Loading must merge them
  // without asking the service and then remove the file, or they could be merged again.
  WriteFile(folder + ResultsFile::Delivered, "202412240830\t" + RecipientKey(2) + "\t-1\r\n");
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("-1"), ElementsAre("", "1"));
  EXPECT_EQ(Openings(), 1);
  EXPECT_THAT(service.Asked, IsEmpty());
  EXPECT_FALSE(FileExists(folder + ResultsFile::Delivered));
}

/// Whoever made it chose who has unsubscribed.
TEST_F(ResultsPage, ACampaignThatWasNeverOpenHereMergesNothingByItself) {
  const std::string foreign = disk / "Received/";
  // The same campaign and the same kind of leftover hits as in the test before, but under a path
  // that was never opened here. Loading must leave the file where it is and count nothing.
  CopyTree(folder, foreign);
  ForcePath(foreign + "Tracking/");
  WriteFile(foreign + ResultsFile::Delivered, "202412240830\t" + RecipientKey(2) + "\t-1\r\n");
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(foreign));
  EXPECT_EQ(Openings(), 0);
  EXPECT_TRUE(FileExists(foreign + ResultsFile::Delivered));
}

TEST_F(ResultsPage, ADoubleClickTellsEveryHitOfThePerson) {
  std::string hits;
  // Twelve hits, from 08:10 to 08:21. Starting at 10 keeps each minute at two digits.
  for (int minute = 10; minute < 22; ++minute)
    hits += "2024122408" + std::to_string(minute) + "\t" + RecipientKey(1) + "\t-1\r\n";
  service.Answers["file"] = TRawServer::Ok(hits);
  Download();
  TPerson person;
  int told = 0;
  // Set up before the click, because the form is modal and must be served while it is open. The
  // number of rows is copied out, as the form is gone when the test goes on.
  person.Then([&](QWidget &form) {
    told = static_cast<TCustomGrille *>(Find(form, "HitsDateTimeList"))->GetRowCount();
    EXPECT_EQ(static_cast<QLabel *>(Find(form, "PbEmail"))->text(), "r1@example.com");
    Click(form, "CloseBut");
  });
  const TCol *opening = Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1"));
  // Bob in row 1 has no hits. If his cell opened a form, it would be served first and the check of
  // the address would fail.
  for (const int row : {1, 0}) // the other one did nothing
    emit Grid().CellClicked(const_cast<TCol *>(opening), row, {}, true);
  EXPECT_TRUE(WaitUntil([&] { return told > 0 && !QApplication::activeModalWidget(); }));
  EXPECT_EQ(told, 12);
}

TEST_F(ResultsPage, OfCountlessHitsTheNewestAreListed) {
  std::string hits;
  // One hit a minute for twenty hours: 65 becomes 0105, and the last one, 1199, becomes 1959.
  for (int minute = 0; minute < 1200; ++minute)
    hits += fmt::format("20241224{:02}{:02}\t{}\t-1\r\n", minute / 60, minute % 60, RecipientKey(1));
  service.Answers["file"] = TRawServer::Ok(hits);
  Download();
  TPerson person;
  int listed = 0;
  std::string count;
  person.Then([&](QWidget &form) {
    listed = static_cast<TCustomGrille *>(Find(form, "HitsDateTimeList"))->GetRowCount();
    count = static_cast<QLabel *>(Find(form, "pbNbHits"))->text().toStdString();
    Click(form, "CloseBut");
  });
  const TCol *opening = Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1"));
  emit Grid().CellClicked(const_cast<TCol *>(opening), 0, {}, true);
  EXPECT_TRUE(WaitUntil([&] { return listed > 0 && !QApplication::activeModalWidget(); }));
  // 1,000 hits are listed and one more row stands for the other 200, while the label still tells
  // the full 1,200.
  EXPECT_EQ(listed, 1001) << "and a line for the others";
  EXPECT_EQ(count, LocFormat("qsHitCount", NumberText(1200)));
}

TEST_F(ResultsPage, TheListOfLinksCountsHitsOrPeople) {
  // Ann opens twice and Bob once, which makes 3 hits but 2 people, so the two ways of counting
  // can't be confused.
  service.Answers["file"] = TRawServer::Ok("202412240810\t" + RecipientKey(1) + "\t-1\r\n202412240815\t" +
                                           RecipientKey(1) + "\t-1\r\n202412240815\t" + RecipientKey(2) + "\t-1\r\n");
  Download();
  const auto &links = *page->findChild<TLinkResultsGrid *>();
  // Gives -1 for an empty list, so that polling is harmless while the list is being filled anew.
  const auto openings = [&] { return links.Links().empty() ? -1 : links.Links()[0].Hits; };
  EXPECT_EQ(openings(), 3);
  Click(*page, "BtnDistinct"); // counts first
  EXPECT_EQ(openings(), 3) << "until the people are counted";
  EXPECT_TRUE(WaitUntil([&] { return openings() == 2; }, 15000));
  // Going back needs no wait, since the number of hits is already known.
  Click(*page, "BtnDistinct");
  EXPECT_EQ(openings(), 3);
}

TEST_F(ResultsPage, ARebuildBringsBackWhatWasDownloaded) {
  Download();
  // Emptied after the download, so the line found below can only come from the rebuild. One
  // opening must remain one: a rebuild replaces the totals and doesn't add to them.
  WriteFile(folder + "Tracking/Results.txt", "");
  ask.Asked.clear();
  page->findChild<QAction *>("TBXItemRebuildResultats")->trigger();
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(ask.Asked, ElementsAre("The results were rebuilt.\n\nOpens: 1, clicks: 0"));
  EXPECT_THAT(ReadFile(folder + "Tracking/Results.txt"), HasSubstr("202412240830"));
  EXPECT_THAT(Shown("-1"), ElementsAre("1", ""));
  EXPECT_EQ(Openings(), 1);
}

TEST_F(ResultsPage, ACampaignOfAFormerVersionIsRefused) {
  // The version is changed in the file and not in the open campaign, so it takes a load to have an
  // effect. Download can be used as ever because the refusal is a message too; the service mustn't
  // be asked at all.
  TIni preferences = TIni::FromFile(folder + CampaignFile::Preferences);
  preferences.WriteInteger("Others", "Version", 2);
  preferences.SaveTo(folder + CampaignFile::Preferences);
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
  QCoreApplication::processEvents();
  ask.Asked.clear();
  Download();
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsDownloadOldCmpVer")));
  EXPECT_THAT(service.Asked, IsEmpty());
}

TEST_F(ResultsPage, TellsWhyThereIsNothingToDownload) {
  const auto button = page->findChild<QToolButton *>("BtnDownload");
  EXPECT_TRUE(button->isEnabled());
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &preferences) { preferences.Tracking.Id.clear(); });
  EXPECT_FALSE(button->isEnabled());
  // The button was disabled as soon as the id was cleared, without entering the page again. Its
  // explanation must still be there after a new layout.
  page->resize(900, 650); // which arranges the buttons
  QCoreApplication::processEvents();
  EXPECT_EQ(button->toolTip().toStdString(), Loc("qsNoResultsNotSent"));
}

/// Its web copy couldn't be published, say, when the service knew it already.
TEST_F(ResultsPage, OffersNoResultsOfWhatWasNeverSent) {
  // Undoes what SetUp has set, so that the number of sends is all that differs between the two
  // checks.
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Tracking.HelpAsked = false; });
  workspace.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  const auto isOffered = [&] {
    page->Entered();
    QCoreApplication::processEvents();
    return !ask.Asked.empty();
  };
  EXPECT_FALSE(isOffered());
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.SendCount = 1; });
  ask.Answer(Modal::Cancel);
  EXPECT_TRUE(isOffered());
}

/// The page reads them for a while, since the list is long and doesn't show them yet.
TEST_F(ResultsPage, MarksFollowTheResultsThatCameJustBefore) {
  constexpr int people = 50'000, never = 5;
  std::string rows = "Email\tName\r\n";
  for (int i = 1; i <= people; ++i) rows += fmt::format("r{}@example.com\t\r\n", i);
  WriteFile(folder + CampaignFile::Recipients, rows);
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  QCoreApplication::processEvents();
  ForcePath(folder + "Tracking/");
  // Written after the load, so the page hasn't read it yet. Unlike a delivered hit, a line of the
  // merged results goes on with more fields, which are empty here.
  WriteFile(folder + CampaignFile::TrackingResults, "202412240830\t" + RecipientKey(2) + "\t-1\t\t\t\t\t\t\r\n");
  TBoxAsk windows;
  ask.Progress = &windows;
  bool isDone = false;
  QTimer person;
  // Progress is shown in real windows here, so other modal windows may come before the wanted one.
  // The timer looks every 2 ms, passes over them by name and stops before it fills in the form, or
  // it would do so twice.
  QObject::connect(&person, &QTimer::timeout, [&] {
    QWidget *window = QApplication::activeModalWidget();
    if (!window || window->objectName() != "FormMarkExport") return;
    person.stop();
    QObject::connect(static_cast<QDialog *>(window), &QDialog::finished, [&] { isDone = true; });
    static_cast<QCheckBox *>(Find(*window, "Link-1_cbOnOff"))->setChecked(true);
    Choose(*window, "Link-1_ckCrit", never);
    Click(*window, "BtnOK");
  });
  person.start(2);
  page->findChild<QAction *>("TBXItem34")->trigger();
  ASSERT_TRUE(WaitUntil([&] { return isDone && !QApplication::activeModalWidget(); }, 20000));
  QCoreApplication::processEvents();
  EXPECT_EQ(Openings(), 2);
  // Two of the 50,000 have opened, the one in the file and the one the service delivers, so 49,998
  // are marked. Had the marks been set before these results were read, there would be more.
  EXPECT_EQ(workspace.Recipients.ResultsView.MarkedCount(), people - 2);
}

TEST_F(ResultsPage, WhatPeopleHaveChosenStaysWhenDatesAndResultsCome) {
  for (const int people : {4, 50'000}) {
    std::string rows = "Email\tName\r\n";
    // The domain few.example gets numbers 1, 2 and the last one, whose remainder is 0. Of 4 people
    // that is 1, 2 and 4. Names are padded to five digits, so that sorting them as text also sorts
    // them by number.
    for (int i = 1; i <= people; ++i)
      rows += fmt::format("r{}@{}.example\t{:05}\r\n", i, i % people < 3 ? "few" : "many", i);
    WriteFile(folder + CampaignFile::Recipients, rows);
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    QCoreApplication::processEvents();
    const auto view = page->findChild<TRecipientsView *>();
    ASSERT_TRUE(view->IndexationBtnClick(Indexation::Domains));
    // Narrows the grid to three rows. Sorted downwards, row 1 is 00002, which gets selected, and
    // row 2 is 00001, which gets marked.
    ASSERT_TRUE(view->Keys().SelectKeyValue("few.example"));
    TCol &name = *Grid().getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("Name"));
    name.Descending = true;
    Grid().DoColSort(name);
    Grid().SetSelectedRow(1);
    Grid().View().Mark(Grid().GetRow(2), true);
    const auto expectSame = [&] {
      QCoreApplication::processEvents();
      EXPECT_THAT(Shown("Name"), ElementsAre(fmt::format("{:05}", people), "00002", "00001"));
      EXPECT_TRUE(Grid().IsColSorted(name));
      EXPECT_EQ(Grid().GetSelectedRow(), 1);
      EXPECT_TRUE(Grid().View().IsMarked(Grid().GetRow(2)));
      EXPECT_FALSE(workspace.Campaign.IsDirty());
    };
    const std::string key = KeyOfAddress("r2@few.example", workspace.Campaign.Recipients);
    ForcePath(folder + "Tracking/");
    WriteFile(folder + CampaignFile::TrackingResults, "202412240830\t" + key + "\t-1\t\t\t\t\t\t\r\n");
    // The watch wasn't started in this test, so its signal is emitted by hand.
    emit workspace.Watch.ResultsChanged();
    expectSame();
    EXPECT_THAT(Shown("-1"), ElementsAre("", "1", ""));
    Click(*page, "BtnFirstDates");
    expectSame();
    EXPECT_THAT(Shown("FirstDate[-1]"), ElementsAre("", "202412240830", ""));
    // Back to the counts, since the second round uses the same page and expects to see them first.
    Click(*page, "BtnHits");
  }
}

TEST_F(ResultsPage, GroupsBySendingFollowASend) {
  const auto view = page->findChild<TRecipientsView *>();
  ASSERT_TRUE(view->IndexationBtnClick(Indexation::Sent));
  const TKeyList &groups = Grid().View().Keys();
  ASSERT_EQ(groups.GetCount(), 1);
  // The merge happens while the page is hidden, so the groups must be brought up to date when it
  // is shown again: first nobody was reached, then one of the two.
  page->hide();
  const std::string reached = "r1@example.com";
  ASSERT_TRUE(workspace.Recipients.EmailsDbMerge({&reached, 1}));
  page->show();
  EXPECT_TRUE(WaitUntil([&] { return groups.GetCount() == 2; }));
}

TEST_F(ResultsPage, SimulatedHitsBecomeResults) {
  TPerson person;
  person.Then([](QWidget &form) {
    // The least and the most are both 3, which leaves nothing to chance: 1 × 2 × 3 gives the 6
    // opens expected below. Only the first link is checked, so there are no clicks.
    for (const auto &[field, value] :
         {std::pair("SpinNbDestinataire", 1), {"SpinMaxDays", 2}, {"SpinMinInHour", 3}, {"SpinMaxInHour", 3}})
      static_cast<QSpinBox *>(Find(form, field))->setValue(value);
    static_cast<QListWidget *>(Find(form, "CLBLien"))->item(0)->setCheckState(Qt::Checked);
    Click(form, "Btn");
  });
  page->findChild<QAction *>("TBXGenStats")->trigger();
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(ask.Asked, ElementsAre("The results were rebuilt.\n\nOpens: 6, clicks: 0"));
  EXPECT_EQ(Openings(), 6);
}

} // namespace

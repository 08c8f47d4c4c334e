// Three campaigns to people who partly get all of them, and what becomes of it in three months: some read and click, programs
// of mail servers click everything, mails come back, some complain. A link is corrected after the sending, people are
// deleted, a campaign goes into the archive and comes back. Every figure that the program then shows, prints and exports
// has to be what readers.py counts from the requests and mails. KEEP=folder keeps all of it, to open it in the program.
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "exchange/lists/ExportWindow.h"
#include "online/LocalServers.h"
#include "peers/Peers.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/LinkResults.h"
#include "reports/ResultsMerge.h"
#include "reports/statistics/ReportDocument.h"
#include "reports/statistics/windows/ChartPainter.h"
#include "reports/statistics/windows/ReportingForm.h"
#include "reports/statistics/windows/StatisticsPrint.h"
#include "reports/statistics/windows/StatisticsView.h"
#include "reports/windows/ResultsPage.h"
#include "reports/windows/ResultsUpdate.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "shared/FileTrees.h"
#include "shared/Numbers.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "support/MailServer.h"
#include "support/WindowWorkspace.h"
#include <QAction>
#include <QDialog>
#include <QPdfDocument>
#include <QPdfSelection>
#include <QProcess>
#include <QRegularExpression>
#include <QTextDocumentFragment>
#include <gmock/gmock.h>
#include <regex>
#include <sstream>

using namespace std::string_literals;

namespace {

/// Two of one morning, and one before a night in which the clocks go back. In UTC.
const std::pair<const char *, TDateTime> Campaigns[] = {{"Autumn", TDateTime(2026, 9, 28, 7, 20)},
                                                        {"Shoes", TDateTime(2026, 9, 28, 8, 50)},
                                                        {"Winter", TDateTime(2026, 10, 24, 8, 20)}};
constexpr const char *Shop = "http://shop.example/en/";
constexpr const char *Campaign = "?utm_source=news&utm_medium=email";

using TFigures = std::map<std::string, int64_t>;

// Plays three months in small. Send leaves mails below sent/, Read lets the script act on them as
// readers, Download and CollectMails fetch what came of it, and the Check methods compare what the
// program shows with Count. That order is needed, since each step works on what the one before has
// left on the disk or in the service.
class ThreeMonths : public TWindowTest {
protected:
  ThreeMonths() {
    setenv("TZ", "Europe/Paris", 1); // as in readers.py
    // Makes the C library take up the new TZ at once; localtime_r needn't look at it by itself.
    tzset();
    service.LetIn(disk / "data/");
    ForcePath(disk / "campaigns/");
    TCheats services;
    services.Activated = true;
    services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    TLocalServers::AllowInTests(service.RecipientsUrl());
    services.Addresses["~qvserviceNewSession"] = service.ProgramsUrl() + "/qv/session";
    services.Addresses["~qvserviceUpdate"] = service.ProgramsUrl() + "/qv/statistics";
    services.Addresses["~unsubscribed"] = service.ProgramsUrl() + "/qv/unsubscribed";
    services.Addresses["~abuseswebservice"] = service.ProgramsUrl() + "/qv/abuses?account=%s&after=%s";
    services.Addresses["~getRoutingServerDate"] = service.ProgramsUrl() + "/qv/date";
    for (const char *none : {"~qvupdatedownload", "~S"}) services.Addresses[none] = "";
    services.ApplyCheatsHosts();
    workspace.Program.CheckList = 0;
  }
  // The addresses hold beyond this object, so default ones are applied at the end. Otherwise a
  // later test would call a service that is gone.
  ~ThreeMonths() override { TCheats().ApplyCheatsHosts(); }

  std::string FolderOf(const std::string &name) const { return disk / "campaigns/" + name + "/"; }

  // Returns what the script prints. A script that fails or needs more than two minutes fails the
  // test with its error output, but the text is returned all the same, so the caller goes on with
  // what there is.
  std::string Run(const QStringList &arguments) const {
    QProcess script;
    script.start("python3", QStringList{READERS} + arguments);
    EXPECT_TRUE(script.waitForFinished(120'000) && script.exitCode() == 0)
        << script.readAllStandardError().toStdString();
    return script.readAllStandardOutput().toStdString();
  }
  // Phase "1" follows the sendings. Phase "2" follows the corrected link, the deleted people and
  // the archive, so its requests meet changed campaigns.
  void Read(const char *phase) const {
    Run({"read", QString::fromStdString(disk.Path()), QString::fromStdString(service.Data() + "Service.db"), phase});
  }
  // The script prints campaign, figure and number with tabs between them: "Autumn", "Sent" and 80
  // become figures["Autumn"]["Sent"] = 80. Lines with another number of parts are skipped.
  std::map<std::string, TFigures> Count() const {
    std::map<std::string, TFigures> figures;
    for (const std::string &line : StringToList(Run({"count", QString::fromStdString(disk.Path())}), '\n'))
      if (const std::vector<std::string> parts = StringToList(line, '\t'); parts.size() == 3)
        figures[parts[0]][parts[1]] = converttoint(parts[2]);
    return figures;
  }

  // Waits up to 30 seconds until the first session stands at 100 percent. As long as it doesn't,
  // or there is no session yet, each round asks for a refresh and returns false.
  void WaitForPlatform() {
    TRoutingSessions &sessions = workspace.RoutingSessions;
    sessions.SetShown(true);
    ASSERT_TRUE(WaitUntil(
        [&] {
          if (!sessions.Items().empty() && sessions.Items().front().Percent == 100) return true;
          return sessions.Refresh(), false;
        },
        30'000));
  }

  /// To people number `first` to `last`.
  void Send(const std::string &name, TDateTime time, int first, int last, bool byPlatform = false) {
    // An ASSERT in this helper leaves only the helper. The test itself goes on, so later failures
    // may be mere consequences of the first one.
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(FolderOf(name)));
    std::string list = "Email\tName\r\n";
    for (int i = first; i <= last; ++i)
      list += "p" + std::to_string(i) + "@x.example\tPerson " + std::to_string(i) + "\r\n";
    workspace.Recipients.ImportText(list);
    TCampaign &campaign = workspace.Campaign;
    std::string page = "<html><body><p>Hello {Name},</p>";
    for (const char *part : {"shoes", "boots", "hats"})
      page += std::string("<p><a href=\"") + Shop + part + Campaign + "\">Our " + part + "</a></p>";
    campaign.Content.SetSource(page + "<p><a href=\"" + Shop + "bye\">Goodbye</a></p></body></html>");
    campaign.Content.SetText("Hello");
    campaign.Content.Change([&name](TMessageRecords &message) {
      message.TrackingActive = message.OpenTracking = true;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "Offer in " + name;
      // The address has to be the one in the page above. Unlike the other three links it carries
      // no campaign parameters.
      message.Links.UnsubscribeTrackedLink(std::string(Shop) + "bye", true);
    });
    campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
      preferences.PauseCount = 0;
      preferences.Routing.Use = byPlatform;
      preferences.Tracking.HelpAsked = true;
      preferences.Tracking.UnsubscribeKind = static_cast<int>(UnsubscribeKind::Own);
    });
    std::optional<std::string> ended;
    const auto told =
        QObject::connect(&workspace.Sending, &TSendSession::Ended, [&](const std::string &status) { ended = status; });
    // The server keeps the mails of earlier campaigns too. What lies from this index on belongs to
    // this sending.
    const size_t before = server.Mails().size();
    workspace.Sending.DoSendCampaign(false);
    ASSERT_TRUE(WaitUntil([&] { return ended.has_value(); }, 30'000));
    // The next sending would otherwise call this lambda as well, with a reference to a variable
    // that is gone.
    QObject::disconnect(told);
    ASSERT_EQ(*ended, "OK") << testing::PrintToString(ask.Asked);
    if (byPlatform) WaitForPlatform();
    const std::string sent = disk / "sent/" + name + "/";
    ForcePath(sent);
    const auto mails = server.Mails();
    for (size_t i = before; i < mails.size(); ++i) WriteFile(sent + mails[i].Recipients[0] + ".eml", mails[i].Text);
    // The script takes the time of the sending from here, in UTC. Autumn gives "2026-09-28T07:20";
    // "nn" are the minutes, because "mm" is the month.
    WriteFile(sent + "date", FormatDateTime("yyyy-mm-dd", time) + "T" + FormatDateTime("hh:nn", time));
    // The mails really went out just now, so the campaign is dated back. The preferences take
    // local time: 7:20 in UTC is 9:20 in Paris in September.
    campaign.ChangePreferences(
        [&](TCampaignPreferences &preferences) { SetFirstSending(preferences, UTCToLocal(time)); });
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    // Works on the saved files, so it has to come after saving. The campaign is then opened again
    // to take up the changed ids.
    DateRecord(campaign.RecordPlaces(), time);
    Open(name);
  }

  /// The ids of its files begin with the second in which a send began.
  static void DateRecord(const TRecordPlaces &places, TDateTime time) {
    // The eight digits before the dash are the time and are replaced. "$1" puts back the dash and
    // the 16 digits behind it, which keep ids of the same second apart.
    const std::regex id("[0-9a-f]{8}(-[0-9a-f]{16})");
    std::ostringstream dated;
    dated << std::hex << time.Milliseconds() / 1000 << "$1";
    for (const std::string &folder : {places.Shared, places.Own})
      for (const std::string &path : GetFiles(folder, "*")) {
        // The id is replaced in the text and in the file's name alike, so that the two still
        // match. The text is in memory before the old file goes; a file without an id in its name
        // is written back to its old place.
        const std::string text = std::regex_replace(ReadFile(path), id, dated.str());
        DeleteFile(path);
        WriteFile(folder + std::regex_replace(FileNameOf(path), id, dated.str()), text);
      }
  }

  void Open(const std::string &name) {
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(FolderOf(name))) << testing::PrintToString(ask.Asked);
  }

  /// Who is shown as unsubscribed by a program isn't.
  void Download() {
    for (int question = 0; question < 2; ++question) ask.Answer(Modal::No); // the first one only tells
    // Forgets earlier questions, so that the check below can be met only by what this download
    // says.
    ask.Asked.clear();
    DownloadResults(workspace);
    EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("new clicks"))) << testing::PrintToString(ask.Asked);
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  }

  // Puts the files below returned/ into the mailbox and has them collected from there. If the end
  // doesn't come within 30 seconds, the result carries the error "not collected", which a caller
  // can compare like any other.
  TBouncesResults CollectMails() {
    for (const auto &[name, mail] : FilesBelow(disk / "returned/")) mailbox.AddMail(name, mail);
    std::optional<TBouncesResults> results;
    TBouncesRequest request{
        .Accounts = {{{.Host = "127.0.0.1", .UserName = "me", .Password = "secret", .Port = mailbox.Port()}}}};
    EXPECT_TRUE(workspace.Collections.UpdateBounces(std::move(request),
                                                    {.OnEnd = [&](TBouncesResults &result) { results = result; }}));
    EXPECT_TRUE(WaitUntil([&] { return results.has_value(); }, 30'000));
    // There is something new to load only once the collection has ended, hence the place behind
    // the wait.
    workspace.Blacklists.Reload(workspace.Blacklists.Bounces);
    workspace.Blacklists.Reload(workspace.Blacklists.Abuses);
    return results.value_or(TBouncesResults{.Error = "not collected"});
  }

  /// The report of the open campaign, made anew.
  void MakeReport() {
    // An earlier view is destroyed first. The wait below is needed before PageText may read, since
    // the form makes the report while it runs.
    view.emplace(workspace);
    view->resize(900, 700);
    view->show();
    view->Entered();
    ASSERT_TRUE(WaitUntil([&] { return !view->findChild<TReportingForm *>()->IsRunning(); }, 30'000));
  }
  // Needs MakeReport before it. Tags become spaces first, so that neighbouring cells don't run
  // together: "<td>12</td><td>3</td>" gives "12 3" and not "123".
  std::string PageText(const char *page) const {
    const QString html = QString::fromStdString(ReadFile(workspace.Campaign.Folder + "Tracking/Report/" + page));
    return Plain(
        QTextDocumentFragment::fromHtml(QString(html).replace(QRegularExpression("<[^>]*>"), " ")).toPlainText());
  }
  std::string PdfText() {
    const std::string file = disk / "report.pdf";
    view->Print({{ReportPage::Global}, {ReportPage::Links}}, file);
    // Printing goes on by itself, and its object is a child of the view as long as it lasts. Only
    // when the child is gone is the file read.
    EXPECT_TRUE(WaitUntil([&] { return !view->findChild<TStatisticsPrint *>(); }, 30'000));
    QPdfDocument sheets;
    sheets.load(QString::fromStdString(file));
    QString text;
    for (int sheet = 0; sheet < sheets.pageCount(); ++sheet) text += sheets.getAllText(sheet).text() + ' ';
    return Plain(text);
  }
  // Turns the exported document into plain text by taking the RTF marks out: "{\b Opens}\tab 12"
  // becomes "Opens 12". The order of the replacements matters.
  std::string WordText() const {
    struct TNoProgress : TProgress {
      bool Step(int64_t, int64_t) override { return true; }
      void Say(std::string_view) override {}
    } progress;
    const std::vector<TDocumentPage> pages{{ReportPage::Global}, {ReportPage::Links}};
    const std::string document =
        ExportPages(*view->findChild<TReportingForm *>()->Report(), pages, RtfForm::Word, TChartPainter(), progress);
    QString text = QString::fromStdString(document);
    // Pictures go first, while their braces still show where they end. Their hex digits could
    // otherwise pass for figures.
    text.remove(QRegularExpression("\\{\\\\pict[^}]*\\}"));
    text.replace(QRegularExpression("\\\\u183\\?"), "\u00B7");
    text.replace(QRegularExpression("\\\\[a-z]+-?[0-9]* ?"), " ");
    return Plain(text.remove(QRegularExpression("[{}]")));
  }
  static std::string Plain(const QString &text) { return text.simplified().toStdString(); }

  /// The numbers that stand behind a text.
  static std::vector<std::string> NumbersAfter(const std::string &text, const std::string &label, int count = 1) {
    // The label may be part of a longer text, and it may occur several times, so the result can
    // hold more than the figure sought. With a count of 2, "Our hats 1,234 56" gives "1,234 56"
    // for the label "Our hats".
    QString pattern = QRegularExpression::escape(QString::fromStdString(label)) + "\\s+([0-9,]+)";
    for (int i = 1; i < count; ++i) pattern += "\\s+([0-9,]+)";
    std::vector<std::string> found;
    // The label is cut off by its length as a QString. A sign such as the middle dot has more
    // bytes than characters, so the length of the std::string would cut too much.
    for (auto all = QRegularExpression(pattern).globalMatch(QString::fromStdString(text)); all.hasNext();)
      found.push_back(all.next().captured(0).sliced(QString::fromStdString(label).size()).simplified().toStdString());
    return found;
  }

  /// Page, print and document say what was counted.
  void CheckReport(const TFigures &expected, const std::string &when) {
    MakeReport();
    // What the script doesn't mention has not happened, so the report has to say 0.
    const auto number = [&](const std::string &figure) {
      const auto found = expected.find(figure);
      return NumberText(found == expected.end() ? 0 : found->second);
    };
    const std::pair<const char *, std::string> texts[] = {
        {"page", PageText("global.htm") + " " + PageText("links.htm")}, {"PDF", PdfText()}, {"Word", WordText()}};
    for (const auto &[kind, text] : texts) {
      const std::string where = when + ", " + kind + " of " + workspace.Campaign.Name();
      for (const auto &[label, figure] : {std::pair("Messages sent", "Sent"),
                                          {"People who opened", "Opened"},
                                          {"People who clicked", "Clicked"},
                                          {"Unsubscribed", "Unsubscribed"},
                                          {"Messages that came back", "Returned"},
                                          {"Complaints", "Complaints"},
                                          {"Opens", "All opens"},
                                          {"Clicks", "All clicks"}})
        EXPECT_THAT(NumbersAfter(text, label), testing::Contains(number(figure))) << where << ": " << label << "\n"
                                                                                  << text;
      for (const TMapHitRec &link : view->findChild<TReportingForm *>()->Report()->Figures().Links) {
        // "Word"s compares the text; two plain character pointers would be compared by address.
        // Openings are no link in the lists, and the unsubscribe link is looked for only on the
        // page and in the PDF.
        if (link.Kind == LinkKind::Opening || (link.Kind == LinkKind::Unsubscribe && kind == "Word"s)) continue;
        const std::string id = "link " + std::to_string(link.LinkId);
        // Clicks and people stand side by side, so they are compared as a pair: 12 clicks by 9
        // people are "12 9".
        EXPECT_THAT(NumbersAfter(text, link.Title() + " " + link.Short + link.Note, 2),
                    testing::Contains(number(id + " clicks") + " " + number(id + " people")))
            << where << "\n"
            << text;
      }
    }
    // CheckAll goes on to another campaign in the same workspace, so the view of this one goes
    // first.
    view.reset();
  }

  /// Each cell of the results, as they are exported.
  void CheckExport(const TFigures &expected) {
    TResultsPage page(workspace);
    page.resize(1100, 650);
    page.show();
    page.Entered();
    const std::string file = disk / "results.csv";
    TPerson person;
    bool isOpen = true;
    // The window comes only with the trigger below, so the person has to know beforehand what to
    // do in it. Closing the dialog, in whatever way, ends the wait.
    person.Then([&](QWidget &window) {
      QObject::connect(static_cast<QDialog *>(&window), &QDialog::finished, [&] { isOpen = false; });
      Choose(window, "ExportEvtCombo", 1);
      ExportCsv(window, file);
    });
    page.findChild<QAction *>("aExportAll")->trigger();
    ASSERT_TRUE(WaitUntil([&] { return !isOpen; }, 10'000));
    const std::vector<std::string> lines = StringToList(Replace(ExportedText(file), "\r\n", "\n"), '\n');
    const std::vector<std::string> header = StringToList(lines.at(0), ';');
    int cells = 0;
    for (const TLinkResult &link : LinksOf(workspace)) {
      // "ever 3" is the script's count for link 3 over the whole time, whoever clicked.
      const auto ever = expected.find("ever " + std::to_string(link.LinkId));
      EXPECT_EQ(link.Hits, ever == expected.end() ? 0 : ever->second) << link.Caption;
      const auto column = std::ranges::find(header, link.Caption);
      ASSERT_NE(column, header.end()) << link.Caption << " in " << lines[0];
      for (size_t i = 1; i < lines.size(); ++i) {
        const std::vector<std::string> row = StringToList(lines[i], ';');
        if (row.size() < header.size()) continue;
        const auto hits = expected.find(row[0] + " " + std::to_string(link.LinkId));
        EXPECT_EQ(converttoint(row[static_cast<size_t>(column - header.begin())]),
                  hits == expected.end() ? 0 : hits->second)
            << row[0] << ", " << link.Caption;
        ++cells;
      }
    }
    // An empty export would pass the loops without one comparison. Even Autumn, with every fifth
    // of its 80 people gone, has 64 rows, and four links make 256 cells of them.
    EXPECT_GT(cells, 200);
  }

  void CheckAll(const char *when) {
    // One count serves the three campaigns, as nothing is sent or clicked in between. A campaign
    // that the script leaves out makes at() throw and so fails the test.
    const auto expected = Count();
    for (const auto &[name, sent] : Campaigns) {
      Open(name);
      CheckReport(expected.at(name), when);
      CheckExport(expected.at(name));
    }
  }

  // Holds a view only from MakeReport on. As a member of this class it is destroyed before the
  // workspace of the base class that it was made with.
  std::optional<TStatisticsView> view;
  // Has to stand before the service, whose settings contain this server's port; members are made
  // in the order of their declaration.
  TMailServer server;
  const TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(server.Port()) + "\nRetrySeconds=1"};
  const TPopPeer mailbox;
};

TEST_F(ThreeMonths, EachFigureIsWhatAScriptCounts) {
  int first = 0;
  for (const auto &[name, sent] : Campaigns) {
    Send(name, sent, first, first + 79);
    // The lists overlap: 0 to 79, 30 to 109 and 60 to 139. People 60 to 79 get all three
    // campaigns, the first 30 and the last 30 get only one.
    first += 30;
  }
  Read("1");
  for (const auto &[name, sent] : Campaigns) {
    Open(name);
    Download();
  }
  const TBouncesResults mails = CollectMails();
  EXPECT_EQ(mails.Error, "");
  EXPECT_GT(mails.Found, 20);
  EXPECT_GT(mails.Complaints, 5);

  Open("Autumn"); // a slip in a link, and people who leave the list
  TCampaign &campaign = workspace.Campaign;
  campaign.Content.SetSource(Replace(campaign.Content.GetSource(), "en/boots", "en/winter-boots"));
  for (int i = 0; i < campaign.Recipients.GetCount(); i += 5)
    campaign.Recipients.Get(i).SetFlag(RowFlag::ToDelete, true);
  // The rows were only marked so far. Removing them together keeps the numbers in the loop above
  // valid while it runs.
  campaign.Recipients.Rows().PackToDelete();
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  Open("Winter");
  const std::string archive = disk / "Shoes.tvz";
  // Shoes makes its way through the archive and back into its own folder while another campaign is
  // open.
  ArchiveCampaign({.Folder = FolderOf("Shoes"), .Archive = archive});
  TUnpackedCampaign(archive, disk / "campaigns/").MoveTo(FolderOf("Shoes"));

  Read("2");
  for (const auto &[name, sent] : Campaigns) {
    Open(name);
    Download();
  }
  CheckAll("after three months");
  for (const auto &[name, sent] : Campaigns) {
    Open(name);
    // No new requests come between the two checks, so the rebuilt results have to show the same
    // figures as before.
    RebuildResults(workspace);
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  }
  CheckAll("after a rebuild");
  // The copy throws if a file of the same name is already there, so KEEP needs a new or an empty
  // folder.
  if (const char *folder = std::getenv("KEEP"))
    std::filesystem::copy(disk.Path(), folder, std::filesystem::copy_options::recursive);
}

TEST_F(ThreeMonths, WhomThePlatformNeverReachedAndWhoseMessageCameBackCountTogether) {
  constexpr int Refused = 5;
  server.OnRecipient = [](const std::string &address) {
    // Among people 200 to 279 this refuses p200 to p204 for good. An empty answer lets the others
    // pass.
    return address.starts_with("p20") && address[3] < '0' + Refused ? "550 5.1.1 unknown" : "";
  };
  Send("Autumn", Campaigns[0].second, 200, 279, true); // others may be on blocklists by now
  Read("1");
  Download();
  const TBouncesResults mails = CollectMails();
  const int64_t returned = Count().at("Autumn").at("Returned");
  EXPECT_EQ(mails.Found, returned);
  MakeReport();
  const std::string page = PageText("global.htm");
  // The five refused ones never got a mail that could come back, so the script doesn't know them
  // and they are added here. If 6 mails came back, the report has to show 11 returned and 80 - 5 -
  // 6 = 69 delivered.
  EXPECT_THAT(NumbersAfter(page, "Messages that came back"), testing::ElementsAre(std::to_string(Refused + returned)));
  EXPECT_THAT(NumbersAfter(page, "Messages delivered"), testing::ElementsAre(std::to_string(80 - Refused - returned)))
      << "also to those who complained";
}

} // namespace

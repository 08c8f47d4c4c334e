// The whole way of a campaign: sent to a mail server, its message opened and clicked in a browser engine as mail programs
// have one, the hits fetched from the online service and shown, also on the map. PICTURES=folder keeps pictures of the page in every
// language, light and dark.
#include "crm/SentCampaign.h"
#include "online/LocalServers.h"
#include "peers/Peers.h"
#include "peers/PlaceDatabase.h"
#include "peers/RawServer.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/map/windows/MapView.h"
#include "reports/windows/FormLegende.h"
#include "reports/windows/HitDetailForm.h"
#include "reports/windows/LinkResultsGrid.h"
#include "reports/windows/ResultsPage.h"
#include "sending/SendSession.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "support/MailServer.h"
#include "support/Person.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QAction>
#include <QDir>
#include <QProcess>
#include <QWebEngineView>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// The HTML part, taken out by a program that isn't ours.
std::string HtmlOf(const std::string &mail) {
  // Needs python3 on the path. The mail goes in through standard input, so no file is left behind;
  // if the program fails, the test is marked as failed and goes on with whatever was put out.
  QProcess reader;
  reader.start("python3",
               {"-c", "import sys, email, email.policy\n"
                      "mail = email.message_from_binary_file(sys.stdin.buffer, policy=email.policy.default)\n"
                      "sys.stdout.write(mail.get_body(('html',)).get_content())"});
  reader.write(QByteArray::fromStdString(mail));
  // The script reads to the end of its input and would wait forever if the channel stayed open.
  reader.closeWriteChannel();
  EXPECT_TRUE(reader.waitForFinished() && reader.exitCode() == 0) << reader.readAllStandardError().toStdString();
  return reader.readAllStandardOutput().toStdString();
}

// Wraps a shown browser view, so that hits come about as they do for a reader: pictures are
// fetched by the engine and links are followed after a real mouse click. Each method returns when
// the page has loaded or the wait has run out.
class TMailProgram {
public:
  TMailProgram() {
    view_.resize(600, 400);
    view_.show();
  }
  void Open(const std::string &mail) {
    // The second argument is the address the message appears to be at, which gives it a web origin
    // apart from the service and the shop.
    Load([&] { view_.setHtml(QString::fromStdString(HtmlOf(mail)), QUrl("http://mail.example/")); });
  }
  void OpenPage(const std::string &address) {
    Load([&] { view_.load(QUrl(QString::fromStdString(address))); });
  }
  /// With the mouse, on the first link; it must lead to a page with this title.
  void ClickLink(const char *title) {
    // Filled in later, since the script's answer comes through a callback. An empty rectangle
    // means that there is no answer yet, or that the link takes up no room.
    QRect place;
    view_.page()->runJavaScript("(() => { const r = document.querySelector('a').getBoundingClientRect(); return [r.x, "
                                "r.y, r.width, r.height]; })()",
                                [&](const QVariant &value) {
                                  const QVariantList box = value.toList();
                                  place =
                                      QRect(box.at(0).toInt(), box.at(1).toInt(), box.at(2).toInt(), box.at(3).toInt());
                                });
    ASSERT_TRUE(WaitUntil([&] { return !place.isEmpty(); }));
    bool isLeaving = false;
    const auto connection = QObject::connect(&view_, &QWebEngineView::loadStarted, [&isLeaving] { isLeaving = true; });
    // Clicks up to 20 times with a second's wait after each, and stops as soon as the page is
    // being left. One more click after that could count as another hit, and the test expects
    // exactly one.
    for (int tries = 0; tries < 20 && !isLeaving; ++tries) { // a page that was just loaded may miss the first click
      // The view itself doesn't handle the mouse; the engine's inner widget does, and the view
      // names it as its focus proxy.
      QTest::mouseClick(view_.focusProxy(), Qt::LeftButton, {}, place.center());
      WaitUntil([&] { return isLeaving; }, 1000);
    }
    QObject::disconnect(connection);
    // The link leads through the service that counts the click, so the title is what proves that
    // the reader ends up at the shop.
    EXPECT_TRUE(WaitUntil([&] { return view_.title() == title; })) << view_.url().toString().toStdString();
  }

private:
  void Load(const std::function<void()> &load) {
    // The signal is connected before loading starts, so a quick end isn't missed. A load that
    // failed ends the wait as well.
    bool isLoaded = false;
    const auto connection =
        QObject::connect(&view_, &QWebEngineView::loadFinished, [&](bool) { isLoaded = true; }); // pictures, too
    load();
    EXPECT_TRUE(WaitUntil([&] { return isLoaded; }));
    QObject::disconnect(connection);
  }
  QWebEngineView view_;
};

/// The address of the picture that tells of an opening.
std::string OpeningOf(const std::string &mail) {
  // Addresses in HTML have their ampersands escaped, and a plain request needs them as they are:
  // a=1&amp;b=2 must become a=1&b=2.
  const std::string html = Replace(HtmlOf(mail), "&amp;", "&");
  // Takes the last picture of the message and its address up to the closing quote. A message
  // without a picture makes substr throw.
  const size_t image = html.rfind("<img"), start = html.find("http", image);
  return html.substr(start, html.find('"', start) - start);
}

/// The address of the message's copy on the web.
std::string CopyOf(const std::string &mail, const std::string &site) {
  const std::string html = Replace(HtmlOf(mail), "&amp;", "&");
  const size_t start = html.find(site);
  // Empty if the message has no link to the site; otherwise the address runs from the site's name
  // to the closing quote.
  return start == std::string::npos ? "" : html.substr(start, html.find('"', start) - start);
}

/// On a site with PHP, behind a real FTP server.
void PublishCopies(TWorkspace &workspace, const TFtpPeer &ftp, const std::string &site) {
  TUploadFtpSite &upload = workspace.UploadSites.AddSite();
  upload.HostName = "127.0.0.1";
  upload.HostPort = static_cast<uint16_t>(ftp.Port());
  upload.HostWebFolder = site;
  upload.AuthenticateMode = TFtpAuthenticateMode::famNormal;
  upload.UserName = "me";
  upload.SetClearPassword("secret");
  TWebCopyInfos copy;
  // The copy finds its site by this name, so the site has to be added first. The campaign in turn
  // knows the copy only by the id that AddItem returns.
  copy.FTPNickName = upload.NickName;
  copy.Link.Text = "Online";
  const std::string id = workspace.WebCopies.AddItem(copy);
  workspace.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
}

// Does nothing unless PICTURES is set. Otherwise it goes through each language and scheme and
// leaves the last of both in force, Spanish and dark, so whatever checks texts afterwards must set
// its language again.
void KeepPictures(QWidget &page, const TLinkResult &link) {
  const QString folder = qEnvironmentVariable("PICTURES");
  if (folder.isEmpty()) return;
  QDir().mkpath(folder);
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetScheme(scheme);
      // A condition that is never met makes this a pause in which events are still handled, so
      // that the new look gets painted.
      WaitUntil([] { return false; }, 200);
      const auto keep = [&](QWidget &window, const char *what) {
        window.show();
        WaitUntil([] { return false; }, 50);
        // Gives names such as fr-light-page.png, so no picture overwrites another.
        window.grab().save(QString("%1/%2-%3-%4.png").arg(folder, language, name, what));
      };
      keep(page, "page");
      THitDetailForm details(link, "bob@x.example",
                             {.Count = 2, .Lines = "24/12/2024\t14:05\tParis (75)\r\n23/12/2024\t09:30\tAllemagne"});
      keep(details, "hits");
      TFormLegende legend(&page);
      keep(legend, "legend");
    }
  }
}

} // namespace

TEST(WholeCircle, WhatABrowserOpensAndClicksIsShown) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  StartLook();
  const TTemporaryFolder disk;
  // Made before the service starts, which is given the path of this database.
  MakePlaceDatabase(disk / "places.mmdb", PlaceFields::Nested);
  const TServicePeer service(0, "Places=" + (disk / "places.mmdb"));
  const TRawServer shop(TRawServer::Ok("<title>Spring offer</title>", "Content-Type: text/html\r\n"));
  const TMailServer server;
  service.LetIn(disk / "data/");
  TCheats services;
  services.Activated = true;
  services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
  TLocalServers::AllowInTests(service.RecipientsUrl());
  services.Addresses["~qvserviceNewSession"] = service.ProgramsUrl() + "/qv/session";
  services.Addresses["~qvserviceUpdate"] = service.ProgramsUrl() + "/qv/statistics";
  // Nothing in this test serves these two, so they get no address.
  for (const char *none : {"~qvupdatedownload", "~S"}) services.Addresses[none] = "";
  services.ApplyCheatsHosts();

  TSettings settings{disk / "settings.ini"};
  // Must be there before the workspace is made from these settings. It is the same folder that the
  // service was given above.
  settings.Write("\\Paths", "AppData", disk / "data/");
  TScriptedAsk ask;
  TCampaignWindows dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  // The workspace needs the dialogs to be constructed and the dialogs need the workspace, so the
  // second half of the tie is made here, before anything can open a dialog.
  dialogs.Serve(workspace);
  ASSERT_TRUE(workspace.CheckWorkFolders());
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/"));
  workspace.Program.CheckList = 0;
  TCampaign &campaign = workspace.Campaign;
  // The order of these rows is the order of the values expected below: Anne, Bob, Zoé. The accent
  // also takes a name beyond ASCII along the whole way.
  ASSERT_EQ(workspace.Recipients.ImportText("Email\tName\r\nanne@x.example\tAnne\r\nbob@x.example\tBob\r\n"
                                            "zoe@x.example\tZoé\r\n"),
            3);
  campaign.Content.SetSource("<html><body><p>Hello {Name},</p><p><a href=\"" + shop.Address("/offer") +
                             "\">our spring offer</a></p></body></html>");
  campaign.Content.SetText("Hello {Name}, " + shop.Address("/offer"));
  campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = message.OpenTracking = true;
    message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
    message.HeaderInfos.Subject = "Spring";
  });
  campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
    preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
    preferences.PauseCount = 0;
    preferences.Tracking.HelpAsked = true;
    preferences.Tracking.UnsubscribeKind = static_cast<int>(UnsubscribeKind::None);
  });
  const TFtpPeer ftp;
  const TPhpPeer site(ftp.Folder());
  // Has to precede sending, because the messages carry the address of their copy.
  PublishCopies(workspace, ftp, site.Url());
  // Without a value until sending has ended, which tells "still running" from an end with any
  // status.
  std::optional<std::string> ended;
  QObject::connect(&workspace.Sending, &TSendSession::Ended, [&](const std::string &status) { ended = status; });
  workspace.Sending.DoSendCampaign(false);
  ASSERT_TRUE(WaitUntil([&] { return ended.has_value(); }));
  ASSERT_EQ(*ended, "OK") << testing::PrintToString(ask.Asked);

  TMailProgram mailProgram;
  for (const TMailServer::TMail &mail : server.Mails()) {
    // What the three do makes the numbers below: Anne opens the message, Bob opens its web copy
    // and clicks there, and Zoé does nothing yet. That is 2 opens and 1 click.
    if (mail.Recipients[0].starts_with("zoe")) continue; // doesn't open it
    if (mail.Recipients[0].starts_with("bob")) {
      mailProgram.OpenPage(CopyOf(mail.Text, site.Url())); // what he does there is his, too
      mailProgram.ClickLink("Spring offer");
    } else {
      mailProgram.Open(mail.Text);
    }
  }

  TResultsPage page(workspace);
  page.resize(1100, 650);
  page.show();
  page.Entered();
  ask.Asked.clear();
  Click(page, "BtnDownload");
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  QCoreApplication::processEvents();
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("New opens: 2, new clicks: 1")));
  const TRecipientsGrid &grid = page.findChild<TRecipientsView *>()->Grid();
  // Reads the fields whether or not their column is visible.
  const auto shown = [&](const std::string &column) {
    std::vector<std::string> values;
    const int field = campaign.Recipients.Fields().FindByCaption(column);
    for (int row = 0; row < grid.GetRowCount(); ++row) values.emplace_back(grid.GetRow(row).GetField(field));
    return values;
  };
  // A copy, so the entries stay as they are while the page goes on and fills its list anew. The
  // first is the opening, the second the offer.
  const std::vector<TLinkResult> links = page.findChild<TLinkResultsGrid *>()->Links();
  ASSERT_EQ(links.size(), 2u);
  EXPECT_EQ(links[0].Hits, 2);
  EXPECT_EQ(links[1].Hits, 1);
  EXPECT_THAT(shown("-1"), ElementsAre("1", "1", ""));
  // The column of a link has the link's id as its caption.
  EXPECT_THAT(shown(std::to_string(links[1].LinkId)), ElementsAre("", "1", ""));
  KeepPictures(page, links[1]);

  // The contact store takes in the same people with what they did, once.
  TStore store(disk / "CRM.db");
  TImportChoice choice{TFieldMapping::ForImport(campaign.Recipients)};
  choice.Mapping.Propose();
  TSteps steps;
  TImportCounts counts;
  // The second round must find the same people and update them. Their activities stay at one for
  // Anne and two for Bob, who opened and clicked; Zoé has none, so the join leaves her out.
  for (int time = 0; time < 2; ++time) {
    ASSERT_TRUE(ImportFullCampaignIntoBase(store.Crm, campaign.Copy(), choice, steps, counts)) << store.Crm.LastError();
    EXPECT_EQ(time ? counts.Updated : counts.Added, 3);
    EXPECT_THAT(store.Rows("SELECT Email, COUNT(*) FROM ACTIVITE JOIN CONTACT USING(IDCo) GROUP BY Email", 2),
                ElementsAre("anne@x.example|1", "bob@x.example|2"));
  }

  // Zoe is in Lyon, and the others nobody knows where.
  settings.Write("", "InstallLng", "ES");
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  // Held in a variable, as the iterator found below points into it.
  const auto mails = server.Mails();
  // Asks for the picture as Zoé's mail program would, but from a loopback address of its own, by
  // which the place database can tell her from the others.
  VisitFrom("127.0.1.9", OpeningOf(std::ranges::find_if(mails, [](const TMailServer::TMail &mail) {
                                     return mail.Recipients[0].starts_with("zoe");
                                   })->Text));
  ask.Asked.clear();
  Click(page, "BtnDownload");
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  page.ShowTab("tsFranceRes");
  ASSERT_EQ(page.ActiveTab(), "tsFranceRes");
  page.findChild<QAction *>("TBXMapAll")->trigger();
  TMapView *map = nullptr;
  // The map is made some time after its tab is shown, so it is looked up again on each try and
  // kept once it is there.
  ASSERT_TRUE(WaitUntil([&] { return (map = page.findChild<TMapView *>()) != nullptr; }));
  // Longitude comes first. The map's frame turns the point into pixels, so the click hits the
  // right place whatever the size of the window.
  const TMapPoint lyon = TMapPoint::At(4.84, 45.76);
  QTest::mouseClick(map, Qt::LeftButton, {},
                    QPointF(map->Frame().XOf(lyon), map->Frame().YOf(lyon)).toPoint()); // the Rhône
  // The button is enabled once the click has chosen a place; before that, clicking it would do
  // nothing.
  ASSERT_TRUE(WaitUntil([&] { return Find(page, "TBXMarkDests")->isEnabled(); }));
  Click(page, "TBXMarkDests");
  const TRowView &view = workspace.Recipients.ResultsView;
  ASSERT_TRUE(WaitUntil([&] { return view.MarkedCount() > 0; }));
  // All three have opened by now, but only Zoé from a known place, so she alone may be marked.
  ASSERT_EQ(view.MarkedCount(), 1);
  EXPECT_EQ(view.MarkedRows()[0].GetField(campaign.Recipients.GetFieldByContent(ContentKind::Email)), "zoe@x.example");
  TCheats().ApplyCheatsHosts();
}

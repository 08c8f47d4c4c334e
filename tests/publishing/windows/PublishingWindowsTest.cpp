/*
 * Drives the windows for links, upload sites and web copies as a person would, then checks the
 * campaign, the saved files and the questions asked. Forms that hold up their caller are worked by
 * a script given to person.Then before they open; the script has to close the form, or the call
 * that opened it would not return. Answers to questions are likewise set through ask beforehand.
 * Previewed pages come from servers on this machine, whose addresses go to
 * TLocalServers::AllowInTests before the links are shown.
 */
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "editor/windows/MessagePage.h"
#include "message/LinkPlaces.h"
#include "peers/RawServer.h"
#include "publishing/windows/FTPSitesForm.h"
#include "publishing/windows/LinksGrid.h"
#include "publishing/windows/Publishing.h"
#include "publishing/windows/WebCopyEdit.h"
#include "session/Senders.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "ui/web/IE4WebBrowser.h"
#include "workspace/Campaigns.h"
#include <QAbstractButton>
#include <QAction>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QTcpServer>
#include <QUdpSocket>
#include <gmock/gmock.h>
#include <optional>

namespace {

class PublishingWindows : public TWindowTest {
protected:
  void SetUp() override { ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/")); }
  std::string SitesFile() const { return workspace.Folders.ApplicationData() + TUploadSites::FileName; }

  TPerson person;
};

// A double click in column 1 marks the unsubscribe link, one in column 0 concerns tracking.
// Marking turns the address into that of AddressToUnsubscribe; when the mark moves to row 1, row 0
// is found under its plain address again.
TEST_F(PublishingWindows, LinksAreMarkedByDoubleClickAndByButton) {
  TRawServer web(TRawServer::Ok("<title>shown</title>", "Content-Type: text/html\r\n"));
  TLocalServers::AllowInTests(web.Address());
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  page.resize(900, 600);
  page.show();
  workspace.Campaign.Content.SetSource("<a href='" + web.Address("/?m={Email}") +
                                       "'>a</a><a href='mailto:b@c.d'>b</a>");
  page.ShowTab("tsLinks");
  const auto grid = page.findChild<TLinksGrid *>();
  ASSERT_EQ(grid->GetRowCount(), 2);
  const TTrackedLinks &links = workspace.Campaign.Content.Links;
  const auto doubleClick = [&](int row, int column) {
    // The grid counts one column more on the left, so column 0 here is its column 1. The 5 pixels
    // put the click inside the cell instead of on its edge.
    const QPoint at(grid->columnViewportPosition(column + 1) + 5, grid->rowViewportPosition(row) + 5);
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, at);
    QTest::mouseDClick(grid->viewport(), Qt::LeftButton, {}, at);
  };
  const auto browser = [&] { return page.findChild<TIE4WebBrowser *>("PreviewLinkwb"); };
  EXPECT_TRUE(WaitUntil([&] { return browser() && browser()->title() == "shown"; }));
  EXPECT_THAT(page.findChild<QLineEdit *>("TBXUrlPreview")->text().toStdString(), testing::StartsWith(web.Address()));

  // The answer has to be ready before the double click, because the question comes up while the
  // click is handled.
  ask.Answer(Modal::Yes);
  doubleClick(0, 1);
  EXPECT_EQ(links.IsLinkForUSB()->Url, AddressToUnsubscribe(web.Address("/?m={Email}")));
  EXPECT_TRUE(page.findChild<QAbstractButton *>("BtnLinkUSB")->isChecked());
  ask.Answer(Modal::Yes);
  doubleClick(1, 1);
  EXPECT_FALSE(links.Find(web.Address("/?m={Email}"))->Unsubscribe);
  EXPECT_EQ(links.IsLinkForUSB()->Url, AddressToUnsubscribe("mailto:b@c.d"));
  // The button works on the selected row, still row 1 from the last double click, and making that
  // link a tracked one takes the unsubscribe mark away.
  Click(page, "BtnLinkTracked");
  EXPECT_FALSE(links.IsLinkForUSB());

  // With tracking switched off for the whole message, the button leaves it off, while a double
  // click in the tracking column turns it on again.
  workspace.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
  Click(page, "BtnLinkTracked");
  EXPECT_FALSE(workspace.Campaign.Content.TrackingActive);
  doubleClick(0, 0);
  EXPECT_TRUE(workspace.Campaign.Content.TrackingActive);
}

// The second server takes connections and never answers, so its page stays in loading. Meanwhile
// the browser must not go on showing the page of the first link.
TEST_F(PublishingWindows, APageThatIsWaitedForShowsNoneOfAnotherLink) {
  TRawServer web(TRawServer::Ok("<title>shown</title>", "Content-Type: text/html\r\n"));
  QTcpServer silent;
  ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
  const std::string waits = "http://localhost:" + std::to_string(silent.serverPort());
  for (const std::string &address : {web.Address(), waits}) TLocalServers::AllowInTests(address);
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  page.show();
  workspace.Campaign.Content.SetSource("<a href='" + web.Address() + "'>a</a><a href='" + waits + "'>b</a>");
  page.ShowTab("tsLinks");
  const auto grid = page.findChild<TLinksGrid *>();
  const auto browser = [&] { return page.findChild<TIE4WebBrowser *>("PreviewLinkwb"); };
  grid->SetSelectedRow(0);
  EXPECT_TRUE(WaitUntil([&] { return browser() && browser()->title() == "shown"; }));
  grid->SetSelectedRow(1);
  // Once the connection is there, loading the second link has begun; a question put to the browser
  // earlier could still meet the first page.
  EXPECT_TRUE(WaitUntil([&] { return silent.hasPendingConnections(); }));
  // The script's answer arrives later through the event loop, so the optional tells "no answer
  // yet" from the answer false, which means that the document has no root element at all.
  std::optional<bool> isThere;
  browser()->page()->runJavaScript("!!document.documentElement",
                                   [&](const QVariant &answer) { isThere = answer.toBool(); });
  EXPECT_TRUE(WaitUntil([&] { return isThere.has_value(); }));
  EXPECT_EQ(isThere, false);
}

TEST_F(PublishingWindows, ALinkIntoTheOwnNetworkWaitsForAClick) {
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  page.show();
  workspace.Campaign.Content.SetSource("<a href='http://10.255.255.1/reboot'>a</a>");
  page.ShowTab("tsLinks");
  const auto address = page.findChild<QLineEdit *>("TBXUrlPreview");
  EXPECT_TRUE(WaitUntil([&] { return address->text() == "http://10.255.255.1/reboot"; }));
  EXPECT_EQ(page.findChild<QLabel *>("PreviewFiltered")->text().toStdString(), Loc("qsPreviewOfOwnNetwork"));
  EXPECT_FALSE(page.findChild<TIE4WebBrowser *>("PreviewLinkwb"));
  Click(page, "TBXGoPreview");
  EXPECT_TRUE(page.findChild<TIE4WebBrowser *>("PreviewLinkwb"));
}

/// Filters of requests don't see the sockets of shared workers, nor the packets by which calls find their way.
TEST_F(PublishingWindows, AShownSiteReachesNoMachineOfTheOwnNetwork) {
  // Only site is allowed below. own and calls are a web server and a UDP port on this machine that
  // the shown page tries to reach and must not.
  TRawServer own(TRawServer::Ok(""));
  QUdpSocket calls;
  ASSERT_TRUE(calls.bind(QHostAddress::LocalHost));
  // The page reports through its title. With no-cors, a missing permission header can't make the
  // fetch fail, so "refused" means that the request itself was stopped. An empty candidate marks
  // the end of the call's search for paths, and the title waits for it, so the check of calls
  // doesn't come too early. The second word is "undefined" when the page has no SharedWorker.
  TRawServer site(TRawServer::Ok(
      "<script>const refused = () => 'refused';"
      "const fetched = fetch('" +
          own.Address("/reboot") +
          "', {mode: 'no-cors', method: 'POST'}).then(() => 'reached', refused);"
          "const call = new RTCPeerConnection({iceServers: [{urls: 'stun:127.0.0.1:" +
          std::to_string(calls.localPort()) +
          "'}]});"
          "call.createDataChannel('a'); call.createOffer().then(offer => call.setLocalDescription(offer));"
          "const called = new Promise(done => call.onicecandidate = e => e.candidate || done());"
          "Promise.all([fetched, called]).then(said => document.title = said[0] + ' ' + typeof SharedWorker);</script>",
      "Content-Type: text/html\r\n"));
  TLocalServers::AllowInTests(site.Address());
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  page.show();
  workspace.Campaign.Content.SetSource("<a href='" + site.Address() + "'>a</a>");
  page.ShowTab("tsLinks");
  // The browser may not exist yet, in which case the title counts as empty; it is looked up anew
  // on each try.
  const auto said = [&] {
    const auto browser = page.findChild<TIE4WebBrowser *>("PreviewLinkwb");
    return browser ? browser->title().toStdString() : "";
  };
  EXPECT_TRUE(WaitUntil([&] { return said() == "refused undefined"; })) << said();
  EXPECT_THAT(own.Requests(), testing::IsEmpty());
  EXPECT_FALSE(calls.hasPendingDatagrams());
}

// A first pass through the form creates a site and a second one deletes it; in between, the saved
// file and the menu are checked.
TEST_F(PublishingWindows, SitesAreKeptAndOfferedInTheMenu) {
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  const auto menu = page.findChild<QMenu *>("tbxPublish");
  const auto manager = page.findChild<QAction *>("miSITEMANAGER");
  person.Then([&](QWidget &form) {
    // Without a site there is nothing to edit, so the host field stays disabled until acNewSite
    // has been handled.
    EXPECT_FALSE(Find(form, "edHostName")->isEnabled());
    Click(form, "acNewSite");
    QCoreApplication::processEvents();
    TypeInto(form, "EdNickName", "Shop & co");
    TypeInto(form, "edHostName", "ftp.example.com");
    TypeInto(form, "edWebAccessPath", "example.com/x");
    TypeInto(form, "edTimeOut", "3");
    EXPECT_FALSE(Find(form, "edUserName")->isEnabled());
    Click(form, "rbAuthNormal");
    TypeInto(form, "edUserName", "me");
    TypeInto(form, "edPassword", "topsecret");
    EXPECT_EQ(form.findChild<QLineEdit *>("edWebAccessPath")->text(), "http://example.com/x/");
    EXPECT_EQ(form.findChild<QLineEdit *>("edTimeOut")->text(), "5");
    // No upload folder was typed, so testing the site leads to a message that asks for one.
    Click(form, "acTestSite");
    QCoreApplication::processEvents();
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("Enter the folder"));
    Click(form, "BtnClose");
  });
  manager->trigger();
  ASSERT_TRUE(WaitUntil([&] { return FileExists(SitesFile()); }));
  // A fresh object reads the file, so the checks cover what was stored and not what the workspace
  // still holds in memory.
  TUploadSites sites;
  ASSERT_TRUE(sites.Load(workspace.Folders.ApplicationData()));
  ASSERT_EQ(sites.Sites.size(), 1u);
  EXPECT_EQ(sites.Sites[0].ClearPassword(), "topsecret");
  EXPECT_EQ(sites.Sites[0].Timeout, 5);

  // The menu takes in the sites when it is about to show, so the signal is sent by hand before the
  // actions are read. Qt takes a single & as the mark of a shortcut key, hence the doubled one in
  // the text.
  emit menu->aboutToShow();
  EXPECT_EQ(menu->actions()[0]->text(), "Shop && co");
  EXPECT_FALSE(menu->actions()[0]->isEnabled()) << "there is nothing to publish";
  EXPECT_TRUE(manager->isEnabled());

  // Answers the question that deleting a site brings up.
  ask.Answer(Modal::Yes);
  person.Then([&](QWidget &form) {
    EXPECT_EQ(form.findChild<QLineEdit *>("edPassword")->text(), "topsecret");
    Click(form, "acDelSite");
    QCoreApplication::processEvents();
    EXPECT_FALSE(Find(form, "edHostName")->isEnabled());
    Click(form, "BtnClose");
  });
  TFTPSitesForm(workspace).ShowFTPSites();
  EXPECT_TRUE(sites.Load(workspace.Folders.ApplicationData()));
  EXPECT_TRUE(sites.Sites.empty());
}

// The first picture lies at a foreign address, and the status names a.gif as not published. The
// second already lies in the site's web folder under the campaign's id, so nothing is left to
// report and the status is emptied. The order matters: the name shown in the first round has to go
// in the second.
TEST_F(PublishingWindows, WhatIsPublishedAfterAllIsNoLongerNamed) {
  TUploadFtpSite &site = workspace.UploadSites.AddSite();
  site.NickName = "Shop";
  site.HostWebFolder = "http://shop.example/";
  TMessagePage page(workspace);
  ConnectPublishing(page, workspace);
  page.show();
  std::string status;
  QObject::connect(&page, &TMainPage::StatusChanged, [&](const QString &told) { status = told.toStdString(); });
  const auto menu = page.findChild<QMenu *>("tbxPublish");
  page.findChild<QAction *>("miALLOBJECTSTOSITE")->setChecked(true);
  const std::string there = "http://shop.example/" + workspace.Campaign.Preferences.CampaignId + "/a.gif";
  for (const std::string &picture : {std::string("http://other.example/a.gif"), there}) {
    workspace.Campaign.Content.SetSource("<img src='" + picture + "'>");
    // The marker tells an empty status that was sent from none sent at all.
    status = "before";
    emit menu->aboutToShow();
    menu->actions()[0]->trigger();
    EXPECT_TRUE(WaitUntil([&] { return status != "before"; }));
    EXPECT_EQ(status, picture == there ? "" : LocFormat("qsObjectsNotPublished", "a.gif"));
  }
}

// Renaming Club to "shop" clashes with Shop, as case doesn't count, so the form makes it "shop
// (1)" and returns that name. The web copy refers to its site by name and has to be carried along.
TEST_F(PublishingWindows, ASiteKeepsANameOfItsOwnAndItsWebCopies) {
  for (const char *name : {"Shop", "Club"}) {
    TUploadFtpSite &site = workspace.UploadSites.AddSite();
    // The renaming leaves HostName alone, so it tells below which site is which.
    site.NickName = site.HostName = name;
  }
  TWebCopyInfos copy;
  copy.FTPNickName = "Club";
  const std::string id = workspace.WebCopies.AddItem(copy);
  person.Then([&](QWidget &form) {
    TypeInto(form, "EdNickName", "shop");
    Click(form, "BtnClose");
  });
  EXPECT_EQ(TFTPSitesForm(workspace).ShowFTPSites("Club"), "shop (1)");
  TUploadSites sites;
  ASSERT_TRUE(sites.Load(workspace.Folders.ApplicationData()));
  ASSERT_EQ(sites.Sites.size(), 2u);
  EXPECT_EQ(sites.Find("Shop")->HostName, "Shop");
  EXPECT_EQ(sites.Find(workspace.WebCopies.GetItemByID(id)->FTPNickName)->HostName, "Club");
}

TEST_F(PublishingWindows, AWebCopyNeedsASiteAndANameOfItsOwn) {
  for (const char *name : {"Shop", "Workshop"}) workspace.UploadSites.AddSite().NickName = name; // one would be chosen
  TWebCopyInfos first;
  first.Name = "Mine";
  first.FTPNickName = "Shop";
  workspace.WebCopies.AddItem(first);
  person.Then([&](QWidget &form) {
    // accept is called by its name because the form is known here only as a QWidget. A refusal
    // gives its message and leaves the form open, so one form goes through all the steps.
    const auto refused = [&](const char *key) {
      QMetaObject::invokeMethod(&form, "accept");
      EXPECT_EQ(ask.Asked.back(), Loc(key));
      EXPECT_TRUE(form.isVisible());
    };
    // The checks come in this order: a site, a name, a name not yet taken. "mine" is refused
    // because of "Mine", whatever the case.
    refused("qsWebCopyMustSelectFTP");
    form.findChild<QComboBox *>("CbFTP")->setCurrentIndex(0);
    refused("qsWebCopyAddMissed");
    TypeInto(form, "EdNameContent", "mine");
    refused("qsWebCopySameNameExists");
    TypeInto(form, "EdNameContent", "Other");
    // The quotation marks show whether such a text comes back from the file unchanged.
    TypeInto(form, "edLink", "Read \"me\" online");
    QMetaObject::invokeMethod(&form, "accept");
  });
  TWebCopyInfos copy;
  ASSERT_TRUE(TWebCopyEdit::EditWebCopy(workspace, copy));
  // EditWebCopy hands its result back in copy; adding it to the list and saving are left to the
  // caller.
  const std::string id = workspace.WebCopies.AddItem(copy);
  workspace.WebCopies.Save(workspace.Folders.ApplicationData());
  TWebCopies stored;
  ASSERT_TRUE(stored.Load(workspace.Folders.ApplicationData()));
  ASSERT_TRUE(stored.GetItemByID(id));
  EXPECT_EQ(stored.GetItemByID(id)->Link.Text, "Read \"me\" online");
  EXPECT_EQ(stored.GetItemByID(id)->FTPNickName, "Shop");
  EXPECT_TRUE(stored.GetItemByID(TWebCopies::DefaultId));
}

/// An agency has one site so far, that of its first customer.
TEST_F(PublishingWindows, AWebCopyBeginsOnNoSiteOfAnotherCompany) {
  TUploadFtpSite &site = workspace.UploadSites.AddSite();
  site.HostWebFolder = "https://north.example/";
  TWebCopyInfos copy;
  copy.FTPNickName = site.NickName;
  const std::string id = workspace.WebCopies.AddItem(copy);
  // Opens the form for a new web copy under the given sender, takes down the site that it proposes
  // and cancels, so no web copy is added.
  const auto siteFor = [&](const char *sender) {
    workspace.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    std::string chosen;
    person.Then([&](QWidget &form) {
      chosen = form.findChild<QComboBox *>("CbFTP")->currentText().toStdString();
      QMetaObject::invokeMethod(&form, "reject");
    });
    TWebCopyInfos added;
    EXPECT_FALSE(TWebCopyEdit::EditWebCopy(workspace, added));
    return chosen;
  };
  EXPECT_EQ(siteFor("info@north.example"), site.NickName);
  workspace.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
  TSenders(workspace).Note(workspace.Campaign);
  EXPECT_EQ(siteFor("anna@north.example"), site.NickName);
  EXPECT_EQ(siteFor("info@south.example"), Loc("qsNoFTPSelected"));
}

/// An agency has copied a campaign for its next customer, and types where his web copies go.
TEST_F(PublishingWindows, ASiteOfAnotherCompanyStaysWhatItWas) {
  TUploadFtpSite &site = workspace.UploadSites.AddSite();
  site.NickName = "Shop";
  site.HostWebFolder = "https://north.example/";
  TWebCopyInfos copy;
  copy.FTPNickName = "Shop";
  // Three web copies share one site: sent belongs to the north campaign that Note records, draft
  // to a campaign known only through the files written below, and own to the open campaign of
  // south.
  const std::string sent = workspace.WebCopies.AddItem(copy), draft = workspace.WebCopies.AddItem(copy),
                    own = workspace.WebCopies.AddItem(copy), folder = workspace.Folders.Campaigns + "Draft/";
  const auto openFor = [&](const char *sender, const std::string &webCopy) {
    workspace.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    workspace.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = webCopy; });
  };
  ForcePath(folder);
  WriteFile(folder + CampaignFile::Preferences, "[Others]\r\nWCID=" + draft + "\r\n");
  WriteFile(folder + CampaignFile::Header, "[From]\r\nEmail=info@west.example\r\n");
  // The order counts: Note has to see the campaign as that of north before it is turned into the
  // one of south.
  openFor("info@north.example", sent);
  TSenders(workspace).Note(workspace.Campaign);
  openFor("info@south.example", own);
  const auto change = [&](const std::string &name, const char *field, const char *text) {
    person.Then([&](QWidget &form) {
      TypeInto(form, field, text);
      Click(form, "BtnClose");
    });
    return TFTPSitesForm(workspace).ShowFTPSites(name);
  };
  // Goes through the web copy's present name for its site, since that name changes when the copy
  // moves to another site.
  const auto addressOf = [&](const std::string &id) {
    return workspace.UploadSites.Find(workspace.WebCopies.GetItemByID(id)->FTPNickName)->HostWebFolder;
  };
  // A timeout doesn't alter where readers are led, so the shared site is changed in place. A new
  // web address does, so it goes to a new site, Shop (1), and only own moves there.
  EXPECT_EQ(change("Shop", "edTimeOut", "90"), "Shop") << "nobody's readers go elsewhere";
  EXPECT_EQ(change("Shop", "edWebAccessPath", "https://south.example/"), "Shop (1)");
  EXPECT_EQ(addressOf(sent), "https://north.example/");
  EXPECT_EQ(addressOf(draft), "https://north.example/");
  EXPECT_EQ(addressOf(own), "https://south.example/");
  // Shop (1) serves just the open campaign's web copy, so this time the address changes in place
  // and there are still two sites.
  EXPECT_EQ(change("Shop (1)", "edWebAccessPath", "https://new.south.example/"), "Shop (1)") << "its own";
  EXPECT_EQ(workspace.UploadSites.Sites.size(), 2u);
}

} // namespace

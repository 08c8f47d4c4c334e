#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/MemoryOutlook.h"
#include "deliverability/windows/CollectionForm.h"
#include "deliverability/windows/ListView.h"
#include "deliverability/windows/ListsPage.h"
#include "deliverability/windows/PopSitesForm.h"
#include "shared/Loc.h"
#include "support/Person.h"
#include "support/ScriptedServer.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QLabel>
#include <QListWidget>
#include <QTreeWidget>
#include <gmock/gmock.h>

using namespace testing;

class CollectionForms : public TWindowTest {
protected:
  void SetUp() override {
    workspace.CopyDataFiles();
    workspace.Folders.Blacklists = disk / "lists/";
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/"));
  }
  std::string Accounts() const { return workspace.Folders.ApplicationData() + TPOPSites::FileName; }
};

TEST_F(CollectionForms, FromANewAccountToPeopleWhoAreNotWrittenToAnyMore) {
  TScriptedServer server([](TScriptedServer::TConnection &connection, int) {
    connection.Write("+OK ready\r\n");
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine())
      if (line.starts_with("CAPA")) connection.Write("-ERR\r\n");
      else if (line.starts_with("STAT")) connection.Write("+OK 1 300\r\n");
      else if (line.starts_with("RETR"))
        connection.Write("+OK\r\nFrom: MAILER-DAEMON@b.example\r\nTo: me@firm.example\r\nSubject: <img src=x>\r\n\r\n"
                         "<lost@c.example>: 550 no such user\r\nFrom: me@firm.example\r\n.\r\n");
      else connection.Write("+OK\r\n");
  });
  TListsPage page(workspace);
  page.show();
  page.Entered();
  page.ShowTab("tsBounces");
  ask.Answer(Modal::Yes); // nothing proves it, and the person knows the address
  TPerson person;
  person.Then([&](QWidget &form) {
    Click(form, "acNewSite");
    ASSERT_TRUE(WaitUntil([&] { return Find(form, "edHostName")->isEnabled(); }));
    TypeInto(form, "edHostName", "127.0.0.1");
    TypeInto(form, "edHostPort", std::to_string(server.Port()).c_str());
    TypeInto(form, "edUserName", "me");
    TypeInto(form, "edPassword", "topsecret");
    TypeInto(form, "edTimeOut", "0");
    Click(form, "acGetBouncesOneSite");
  });
  person.Then([&](QWidget &form) {
    const auto text = [&form] { return form.findChild<QLabel *>("Report")->text(); };
    EXPECT_TRUE(WaitUntil([&] { return text().contains("New bounces: 1"); })) << text().toStdString();
    EXPECT_EQ(form.findChild<QLabel *>("Report")->textFormat(), Qt::PlainText);
    Click(form, "CloseBut");
    QTimer::singleShot(50, [] { QApplication::activeModalWidget()->close(); });
  });
  for (TListView *view : page.findChildren<TListView *>())
    if (view->isVisible()) view->Action("aBouncesPOP")->trigger();
  ASSERT_TRUE(WaitUntil([&] { return FileExists(Accounts()) && !QApplication::activeModalWidget(); }));
  QCoreApplication::processEvents();

  EXPECT_TRUE(workspace.Blacklists.CreateRowlists(false).Lists->IsInBounceList("lost@c.example"));
  EXPECT_EQ(workspace.Blacklists.Bounces.Edited.Rows.GetCount(), 1) << "the page shows it";
  EXPECT_THAT(ReadFile(Accounts()), Not(HasSubstr("topsecret")));
  TPOPSites sites;
  EXPECT_TRUE(sites.Load(Accounts()));
  ASSERT_EQ(sites.Sites.size(), 1u);
  EXPECT_EQ(sites.Sites[0].TimeOut, 1000u);
  EXPECT_EQ(sites.Sites[0].ClearPassword(), "topsecret");
}

TEST_F(CollectionForms, FromTheChosenFoldersOfOutlook) {
  TListsPage page(workspace);
  page.show();
  page.Entered();
  page.ShowTab("tsBounces");
  const auto collect = [&] {
    for (TListView *view : page.findChildren<TListView *>())
      if (view->isVisible()) view->Action("aBouncesMailers")->trigger();
    QCoreApplication::processEvents();
  };
  collect();
  EXPECT_EQ(ask.Asked.back(), Loc("qsOutlookError")) << "there is none on this system";

  workspace.Collections.OpenOutlook = MemoryOutlook;
  ask.Answer(Modal::Yes); // the same
  TPerson person;
  person.Then([&](QWidget &form) {
    const auto tree = form.findChild<QTreeWidget *>("tvFolders");
    ASSERT_EQ(tree->topLevelItemCount(), 2);
    EXPECT_EQ(tree->topLevelItem(1)->text(0), "Shop (1)");
    EXPECT_FALSE(Find(form, "BtnOK")->isEnabled());
    tree->topLevelItem(1)->setCheckState(0, Qt::Checked);
    EXPECT_EQ(tree->topLevelItem(1)->child(0)->checkState(0), Qt::Checked);
    Click(form, "BtnOK");
  });
  person.Then([&](QWidget &form) {
    const auto text = [&form] { return form.findChild<QLabel *>("Report")->text(); };
    EXPECT_TRUE(WaitUntil([&] { return text().contains("New bounces: 2"); })) << text().toStdString();
    EXPECT_TRUE(text().contains("Messages read: 3")) << text().toStdString();
    Click(form, "CloseBut");
    QTimer::singleShot(50, [] { QApplication::activeModalWidget()->close(); });
  });
  collect();
  ASSERT_TRUE(WaitUntil([&] { return !QApplication::activeModalWidget(); }));
  const auto lists = workspace.Blacklists.CreateRowlists(false).Lists;
  EXPECT_TRUE(lists->IsInBounceList("lost@c.example"));
  EXPECT_TRUE(lists->IsInBounceList("gone@c.example"));
  EXPECT_FALSE(lists->IsInBounceList("reader@c.example")) << "their mail arrived";
  EXPECT_FALSE(lists->IsInBounceList("old@c.example")) << "this folder wasn't chosen";
}

TEST_F(CollectionForms, ARoutedCampaignOffersItsBouncesOnce) {
  TListsPage page(workspace);
  page.show();
  const auto enter = [&](const char *tab) {
    page.ShowTab(tab);
    page.Entered();
    for (int i = 0; i < 5; ++i) QCoreApplication::processEvents();
    return std::count(ask.Asked.begin(), ask.Asked.end(), Loc("qsHelpDownloadBounces"));
  };
  EXPECT_EQ(enter("tsRoutingBounces"), 0) << "it isn't routed";
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = true; });
  EXPECT_EQ(enter("tsBounces"), 0);
  ask.Answer(Modal::No);
  EXPECT_EQ(enter("tsRoutingBounces"), 1);
  EXPECT_TRUE(workspace.Campaign.Preferences.Routing.HelpAsked);
  enter("tsBounces");
  EXPECT_EQ(enter("tsRoutingBounces"), 1);
}

TEST_F(CollectionForms, ALongReasonIsShownWhole) {
  TCollectionForm form(workspace, [](const TBouncesResults &results) { return results.Error; });
  TPerson person;
  person.Then([](QWidget &shown) {
    const auto text = shown.findChild<QLabel *>("Report");
    EXPECT_TRUE(WaitUntil([&] { return text->text().endsWith("Please check both."); }));
    EXPECT_TRUE(WaitUntil([&] { return text->height() >= text->heightForWidth(text->width()); }));
    Click(shown, "CloseBut");
  });
  form.Run([](const TCollections::TCallbacks &collection) {
    QTimer::singleShot(100, [collection] {
      TBouncesResults results;
      for (int line = 0; line < 8; ++line) results.Error += "The server refused the user name or the password. ";
      results.Error += "Please check both.";
      collection.OnEnd(results);
    });
    return true;
  });
}

TEST_F(CollectionForms, WhoPerhapsWantsNoMoreIsAskedAboutAtOnce) {
  workspace.Campaign.Recipients.LoadFromText("Email\r\neva@c.example\r\n");
  ForcePath(disk / "mails/");
  WriteFile(disk / "mails/1.eml",
            "From: eva@c.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\n\r\nNo more!\r\n");
  ask.AnswerTicks(std::vector{true});
  TPerson person;
  person.Then([](QWidget &form) {
    EXPECT_TRUE(WaitUntil([&] { return form.findChild<QLabel *>("Report")->text().contains("Messages read: 1"); }));
    Click(form, "CloseBut");
  });
  TCollectionForm(workspace, [](const TBouncesResults &results) {
    return BounceReport(results, false);
  }).Run([&](TCollections::TCallbacks callbacks) {
    return workspace.Collections.UpdateBounces({.MessageFolder = disk / "mails/"}, std::move(callbacks));
  });
  ASSERT_EQ(ask.Ticks.rows.size(), 1u);
  EXPECT_EQ(ask.Ticks.rows[0].text, "No more!");
  EXPECT_TRUE(workspace.Blacklists.CreateRowlists(false).Lists->IsInBlackList("eva@c.example"));
}

TEST_F(CollectionForms, OneCollectionAtATime) {
  ForcePath(disk / "mails/");
  const TBouncesRequest request{.MessageFolder = disk / "mails/"};
  bool ended = false;
  EXPECT_TRUE(workspace.Collections.UpdateBounces(request, {.OnEnd = [&](TBouncesResults &) { ended = true; }}));
  EXPECT_FALSE(workspace.Collections.UpdateBounces(request, {}));
  EXPECT_EQ(ask.Asked.back(), Loc("qsBounceIsRunning"));
  EXPECT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_FALSE(workspace.Collections.RoutingRequest()) << "the campaign wasn't routed";
}

TEST_F(CollectionForms, AccountsOfOtherVersionsAreRead) {
  WriteFile(disk / "a.xml", "<POPSites><PopSite><NickName>a</NickName></PopSite><POPSITE><NickName>b</NickName>"
                            "<AuthenticateMode>PamAPOP</AuthenticateMode></POPSITE></POPSites>");
  TPOPSites sites;
  EXPECT_TRUE(sites.Load(disk / "a.xml"));
  ASSERT_EQ(sites.Sites.size(), 2u);
  EXPECT_TRUE(sites.Sites[1].Account().Setup.Apop);
  EXPECT_EQ(sites.AddSite().NickName, "New account");
  EXPECT_EQ(sites.AddSite().NickName, "New account (1)");
}

// The send pages as a person uses them, with a mail server of the test.
#include "sending/windows/SendPage.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
#include "campaign/RowAddress.h"
#include "deliverability/Blacklists.h"
#include "peers/RawServer.h"
#include "routing/OpenSessions.h"
#include "routing/ScriptedPlatform.h"
#include "sending/PlannedSend.h"
#include "sending/SentFlags.h"
#include "sending/windows/CheckForm.h"
#include "sending/windows/RoutingInfosView.h"
#include "sending/windows/SendCommands.h"
#include "sending/windows/ShowTracking.h"
#include "session/Senders.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "support/FoldersOnDisk.h"
#include "support/MailServer.h"
#include "support/OpenedFiles.h"
#include "support/Person.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QDialog>
#include <QElapsedTimer>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QToolButton>
#include <QTreeWidget>
#include <algorithm>
#include <filesystem>
#include <gmock/gmock.h>
#include <map>
#include <thread>

using testing::HasSubstr;
using testing::SizeIs;

/// Once it can be read.
static void SendFrom(QWidget &checklist) {
  // The button stays off while the checklist is being put together, and a click before that would
  // do nothing.
  const auto button = checklist.findChild<QPushButton *>("OkBut");
  EXPECT_TRUE(WaitUntil([&] { return button->isEnabled(); }));
  Click(checklist, "OkBut");
}

// Each test gets a fresh workspace in a temporary folder, with one campaign, a mail server on this
// machine, answers laid out in advance and a page on the screen. The tests act on the page by
// scripts in its web views. These work asynchronously, so results are waited for and not read
// once.
class SendPage : public testing::Test {
protected:
  // The folders are stored and the services switched off before the workspace is made, since it is
  // built from these settings. The page comes last, because it shows the campaign that is open by
  // then.
  SendPage() : settings(disk / "settings") {
    SetLanguage("us");
    LoadLanguage();
    StoreFolders(settings, disk);
    TCheats withoutService;
    SwitchOffServices(withoutService);
    workspace.emplace(settings, ask, dialogs);
    EXPECT_TRUE(workspace->CheckWorkFolders());
    EXPECT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Spring/"));
    workspace->Flags.SetAppFlag(AppFlag::Started, true);
    campaign().Content.SetText("Hello {Name}");
    campaign().Content.Change([](TMessageRecords &message) {
      // Tests that are about tracking switch it on again themselves.
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News";
    });
    page.emplace(*workspace);
    page->resize(900, 700);
    page->show();
    // Qt names a focus widget only within the active window, and the first test asks for it.
    QApplication::setActiveWindow(&*page);
  }
  TCampaign &campaign() { return workspace->Campaign; }
  void MakeList(int count) {
    std::string text = "Email\tName\r\n";
    for (int i = 0; i < count; ++i) text += "a" + std::to_string(i) + "@x.example\tN" + std::to_string(i) + "\r\n";
    EXPECT_EQ(workspace->Recipients.ImportText(text), count);
  }

  // Replaces the whole Smtp setup, so a test that wants a login has to add it after this call.
  void SendToServer() {
    campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
    });
  }

  /// As somebody types him into the list.
  void AddPerson(const std::string &address) {
    TDataList &list = campaign().Recipients;
    // The row is added at the end first, since SetAddress works on a row that is there.
    SetAddress(campaign().Reached, list, list.InsertLine(list.GetCount(), ""), address, PersonOfRow::Same);
    emit workspace->Recipients.DestFileChanged(); // the page shows it when he comes back
  }

  /// What the script gives, as a text, once all that was posted before is done.
  std::string Eval(const char *view, const std::string &script) {
    const auto browser = page->findChild<TIE4WebBrowser *>(view);
    std::optional<std::string> value;
    browser->RunScript(script, [&](const TPageValue &result) { value = result.Text(); });
    EXPECT_TRUE(WaitUntil([&] { return value.has_value(); })) << script;
    return value.value_or("");
  }
  // Setting value by script fires no events, so both that a person's typing would cause are sent
  // afterwards. The text goes into a quoted script string as it is and mustn't contain a single
  // quote, a backslash or a line break.
  void Type(const char *view, const char *id, const std::string &text) {
    Eval(view, "{ const e = document.getElementById('" + std::string(id) + "'); e.value = '" + text +
                   "'; e.dispatchEvent(new Event('input')); e.dispatchEvent(new Event('change')); }");
  }
  // Hides the function of the same name that clicks on a widget. Tests that mean that one write
  // ::Click.
  void Click(const char *view, const char *id) {
    Eval(view, "document.getElementById('" + std::string(id) + "').click()");
  }
  // String() turns booleans and numbers into text, so a checkbox gives "true". The property may
  // also be a path, such as selectedOptions[0].text.
  std::string Property(const char *view, const char *id, const char *property) {
    return Eval(view, "String(document.getElementById('" + std::string(id) + "')." + property + ")");
  }
  // Waits for the wanted state, whichever it is. A call with false therefore passes as soon as the
  // button is off and doesn't prove that it stays so.
  bool BecomesEnabled(const char *view, const char *id, bool enabled = true) {
    return WaitUntil([&] { return (Property(view, id, "disabled") == "false") == enabled; }, 10000);
  }

  // The order of these fields counts: settings lies in disk, the workspace takes settings, ask and
  // dialogs, and the page takes the workspace. They are destroyed the other way round, the page
  // first.
  TTemporaryFolder disk;
  TMailServer server;
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> workspace;
  std::optional<TSendPage> page;
};

TEST_F(SendPage, WhoComesFromTheMenuStandsOnTheChoices) {
  // No main window is there to follow the wish for a page, so the test itself turns it into a
  // change of tab.
  QObject::connect(&*page, &TMainPage::PageWanted, &*page,
                   [&](const std::string &, const std::string &tab) { page->ShowTab(tab); });
  const auto focused = [&](const char *view) { return Eval(view, "document.activeElement.id"); };
  page->Menus().front()->findChild<QAction *>("TBXSendMailing")->trigger();
  EXPECT_TRUE(WaitUntil([&] { return focused("Sendwb2") == "RadioTest"; }, 10000));
  // The focus has to be right twice: the element within the document, and the web view among the
  // widgets. With only the first, the keys would go elsewhere.
  EXPECT_TRUE(page->findChild<QWidget *>("Sendwb2")->isAncestorOf(QApplication::focusWidget()));
  page->Menus().front()->findChild<QAction *>("TBXSendProperties")->trigger();
  EXPECT_TRUE(WaitUntil([&] { return focused("Sendwb") == "EditSMTP"; }, 10000)) << focused("Sendwb");
}

TEST_F(SendPage, ATimeThatLiesAheadIsOfferedAgain) {
  MakeList(2);
  SendToServer();
  // 26 hours ahead is always another day, so the sentence to compare has to name a day as well as
  // a time.
  const TDateTime now = TDateTime::Now(), chosen = IncMinute(now, 26 * 60);
  // With 0 the send starts without a checklist, and nobody has to stand ready to press its button.
  workspace->Program.CheckList = 0;
  // The login fails, so the send comes back to Idle without having been scheduled. The time that
  // was chosen for it must survive that.
  server.OnLogin = [](const std::string &) { return "535 5.7.8 Error: authentication failed"; };
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp.Authentification = true;
    settings.Smtp.UserName = settings.Smtp.Password = "shop";
  });
  workspace->Sending.DoSendCampaign(false, chosen);
  ASSERT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle; }));
  std::string offered;
  TPerson person;
  // Laid out before the command, as the form comes up within it. The person only reads the time
  // that is offered and leaves without choosing.
  person.Then([&](QWidget &form) {
    offered = form.findChild<QLabel *>("Chosen")->text().toStdString();
    static_cast<QDialog &>(form).reject();
  });
  TSendCommands(*workspace).Send(SendKind::Scheduled);
  EXPECT_EQ(offered, DateAndTimeInWords(chosen));
}

/// Its process may end, and "Try again" brings the page as it was made.
TEST_F(SendPage, APageThatComesBackShowsWhatItsButtonDoes) {
  MakeList(2);
  Click("Sendwb2", "RadioSend");
  ASSERT_TRUE(WaitUntil([&] { return Property("Sendwb2", "RadioSend", "checked") == "true"; }));
  Eval("Sendwb2", "window.isFormer = true");
  page->findChild<TIE4WebBrowser *>("Sendwb2")->reload();
  // The mark is set on the old window object, and a reloaded page has a new one without it.
  // Waiting for "undefined" makes sure that the next check doesn't read the page from before the
  // reload.
  ASSERT_TRUE(WaitUntil([&] { return Eval("Sendwb2", "String(window.isFormer)") == "undefined"; }, 10000));
  EXPECT_TRUE(WaitUntil([&] { return Property("Sendwb2", "RadioSend", "checked") == "true"; }, 10000));
}

TEST_F(SendPage, SignaturesAreMadeAndChangedWhereTheyAreChosen) {
  // -1 is the entry that makes a new signature. The change event has to be sent by hand, because a
  // script that sets the value causes none.
  const auto choose = [&](const char *id) {
    Eval("Sendwb", "{ const e = document.getElementById('ComboIncludeSignature'); e.value = '" + std::string(id) +
                       "'; e.dispatchEvent(new Event('change')); }");
  };
  const auto shown = [&] { return Property("Sendwb", "ComboIncludeSignature", "selectedOptions[0].text"); };
  // Returning false is a person who leaves the editor with Cancel: nothing is made, and the box
  // must not stay on the entry that opened it.
  page->EditContent([](TSignature &) { return false; });
  choose("-1");
  EXPECT_TRUE(WaitUntil([&] { return shown() == "None"; })) << "the former choice stands again";

  page->EditContent([](TSignature &signature) {
    // Appending shows how often the same signature was edited: a new one becomes Shop, and a
    // second round makes it ShopShop.
    signature.Name += "Shop";
    signature.Html += "Eva";
    return true;
  });
  choose("-1");
  ASSERT_TRUE(WaitUntil([&] { return shown() == "Shop"; }));
  const std::string id = campaign().Preferences.SignatureId;
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Summer/"));
  // The second campaign takes the signature by its id, so its button edits the one that was made
  // in the first.
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.SignatureId = id; });
  ASSERT_TRUE(BecomesEnabled("Sendwb", "BtnEditSignature"));
  Click("Sendwb", "BtnEditSignature");
  ASSERT_TRUE(WaitUntil([&] { return shown() == "ShopShop"; }));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  // Spring was saved with Eva and is loaded after the change made in Summer. EvaEva shows that a
  // campaign keeps only the id and gets the present text with it.
  EXPECT_EQ(workspace->Snapshot(BuildPurpose::Send).Signature->Html, "EvaEva") << "in the first campaign, too";
}

TEST_F(SendPage, APasswordThatWentWithTheServersNameIsMissedAtOnce) {
  campaign().ChangePreferences([](TCampaignPreferences &own) {
    own.Smtp.Server = "smtp.exmaple.org";
    own.Smtp.Authentification = true;
    own.Smtp.UserName = own.Smtp.Password = "eva";
  });
  const auto isMissed = [this](bool missed) {
    // offsetHeight is 0 while an element isn't displayed, so this asks what a person sees and not
    // only which attribute is set.
    return WaitUntil([&] { return (Property("Sendwb", "LoginMissing", "offsetHeight") != "0") == missed; });
  };
  EXPECT_TRUE(isMissed(false));
  Type("Sendwb", "EditSMTP", "smtp.example.org");
  EXPECT_TRUE(isMissed(true));
  // The login belongs to the name under which it was entered. With the corrected name it is
  // missing, and typing the former name brings it back.
  Type("Sendwb", "EditSMTP", "smtp.exmaple.org");
  EXPECT_TRUE(isMissed(false));
}

TEST_F(SendPage, APersonSetsUpTheServerTestsAndSends) {
  MakeList(3);
  // Server and port are typed into one field, and the send below only arrives if they are taken
  // apart rightly.
  Type("Sendwb", "EditSMTP", "localhost:" + std::to_string(server.Port()));
  Type("Sendwb", "EditSender", "shop@example.org");
  Type("Sendwb", "EditNbBeforeSuspend", "0");
  EXPECT_EQ(campaign().Preferences.Smtp.Sender, "shop@example.org");
  Type("Sendwb", "EditNbBeforeStop", "-3");
  // A negative number is no limit that could be kept, so the field itself shows 0 after the
  // change.
  EXPECT_EQ(Property("Sendwb", "EditNbBeforeStop", "value"), "0");

  page->ShowTab("tsTestOrSend");
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend", false)) << "nobody to test with";
  Type("Sendwb2", "EditNewAddress", "me@@example");
  Click("Sendwb2", "AddAddress");
  EXPECT_EQ(Property("Sendwb2", "EditNewAddress", "className"), "wrong");
  EXPECT_EQ(Property("Sendwb2", "WrongAddress", "hidden"), "false");
  Type("Sendwb2", "EditNewAddress", "me@example,org; boss@@example, you@example.org");
  Click("Sendwb2", "AddAddress");
  EXPECT_EQ(campaign().Preferences.TestEmails, "me@example.org;you@example.org");
  EXPECT_EQ(Property("Sendwb2", "EditNewAddress", "value"), "boss@@example");

  ask.Answer(Modal::No); // the test address isn't in the list: "Test anyway"
  TPerson person;        // the checklist
  person.Then(SendFrom);
  // Empty means that no send has ended yet, which an empty status couldn't tell.
  std::optional<std::string> ended;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &status) { ended = status; });
  // The click tells the program to send to everybody, then the script ticks RadioTest without an
  // event. Only the two test addresses get mail, so what the page shows at the click on BtnSend
  // decides.
  Click("Sendwb2", "RadioSend");
  Eval("Sendwb2",
       "document.getElementById('RadioTest').checked = true"); // a late word of the program: it says "Send the test"
  Click("Sendwb2", "BtnSend");
  ASSERT_TRUE(WaitUntil([&] { return ended.has_value(); }));
  EXPECT_EQ(*ended, "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::ElementsAre("me@example.org", "you@example.org"));
  EXPECT_EQ(page->ActiveTab(), "tsSuivi");
  EXPECT_EQ(Property("SuiviNormalwb", "stSessionCount", "textContent"), "2 of 2");

  // Without this the next wait would be over at once, with the status of the test.
  ended.reset();
  person.Then(SendFrom);
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  Click("Sendwb2", "BtnSend");
  ASSERT_TRUE(WaitUntil([&] { return ended.has_value(); }));
  // The server counts on through the whole test: 2 test mails and 3 to the list.
  EXPECT_THAT(server.Reached(), SizeIs(5));
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend", false)) << "nobody is left";
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnInitSentFlags"));

  // Earlier questions are still in the list, so only a growing count shows that the new one was
  // asked.
  const size_t asked = ask.Asked.size();
  ask.Answer(Modal::No);
  Click("Sendwb2", "BtnInitSentFlags");
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > asked; }));
  // Three and not five: mails to test addresses mark nobody in the list. The answer No has left
  // the marks alone.
  EXPECT_EQ(campaign().SentCount(), 3);
  const std::string list = "No to the shop.dbe"; // of later campaigns
  WriteFile(workspace->Folders.Blacklists + list, "");
  // A copy of the document plays a later campaign with the same sender and one more blacklist.
  // After the Yes the open campaign has this list, too, so people who have unsubscribed since
  // aren't written to again.
  TCampaignDocument later = campaign();
  later.Preferences.Blacklists.push_back(list);
  TSenders(*workspace).Note(later);
  ask.Answer(Modal::Yes);
  Click("Sendwb2", "BtnInitSentFlags");
  EXPECT_TRUE(WaitUntil([&] { return campaign().SentCount() == 0; }));
  EXPECT_THAT(campaign().Preferences.Blacklists, testing::Contains(list));
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // The numbers of the last send belong to the campaign that is left and mustn't stand in the new
  // one.
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Summer/"));
  EXPECT_TRUE(WaitUntil([&] { return Property("SuiviNormalwb", "stSessionCount", "textContent") == "0 of 0"; }))
      << "nothing of it was sent";
}

/// Somebody may be new in the database; only the refresh of a send tells.
TEST_F(SendPage, AListThatIsRefreshedCanAlwaysBeSentTo) {
  MakeList(2);
  // The third row has no address, only the name Eva. She can't be sent to, and the page has to
  // name her by what is there.
  AddPerson("");
  campaign().Recipients.Get(2).SetField(campaign().Recipients.GetFieldByContent(ContentKind::LastName), "Eva");
  // Rows 0 and 1 are marked as sent and row 2 has no address, so nobody is left and the button
  // goes off.
  for (const int row : {0, 1}) campaign().Reached.SetState(campaign().Recipients.Get(row), SentState::Sent);
  Click("Sendwb2", "RadioSend");
  ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnSend", false));
  // A list that is filled from a database may have grown by the time of the send, so the button
  // has to come back although the rows here haven't changed.
  campaign().ChangePreferences(
      [](TCampaignPreferences &settings) { settings.AutoUpdate.push_back({.List = "SQL", .Table = "members"}); });
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));
  EXPECT_THAT(Property("Sendwb2", "qsSendpage2_14", "textContent"),
              testing::AllOf(HasSubstr("Eva"), HasSubstr("new people from the database")));
}

TEST_F(SendPage, TheSecondClickOfADoubleOneDoesntResume) {
  MakeList(300);
  SendToServer();
  // At 20 milliseconds a mail, 300 mails one after the other take 6 seconds, time enough to pause
  // and resume before the send is through.
  server.OnMessage = [](const TMailServer::TMail &) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return "";
  };
  workspace->Program.CheckList = 0;
  page->ShowTab("tsSuivi");
  TSendSession &sending = workspace->Sending;
  sending.DoSendCampaign(false);
  // In a browser detail counts the clicks in quick succession: 1 for a single click, 2 for the
  // second of a double one.
  const auto click = [this](const char *button, int count) {
    Eval("SuiviNormalwb", "document.getElementById('" + std::string(button) +
                              "').dispatchEvent(new MouseEvent('click', {detail: " + std::to_string(count) + "}))");
  };
  ASSERT_TRUE(WaitUntil([&] { return sending.Stage() == SendStage::Sending; })) << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(BecomesEnabled("SuiviNormalwb", "PauseBut"));
  click("PauseBut", 1);
  ASSERT_TRUE(WaitUntil([&] { return sending.Stage() == SendStage::Paused; }));
  ASSERT_TRUE(BecomesEnabled("SuiviNormalwb", "ResumeBut"));
  // Pause and Resume may stand in the same place, so the second click of a hasty double one on
  // Pause would land here. It has to be ignored.
  click("ResumeBut", 2);
  // Here the wait is meant to run out: for 500 milliseconds the send must not leave its pause.
  EXPECT_FALSE(WaitUntil([&] { return sending.Stage() != SendStage::Paused; }, 500));
  click("ResumeBut", 1);
  EXPECT_TRUE(WaitUntil([&] { return sending.Stage() == SendStage::Sending; }));
  // Ends the send early, so that the test doesn't wait for the remaining mails and leaves nothing
  // running.
  sending.Abort();
  EXPECT_TRUE(WaitUntil([&] { return sending.Stage() == SendStage::Idle; }));
}

TEST_F(SendPage, WhatColleaguesDoWithTheCampaignStandsWhereItIsSent) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TRecordPlaces places = campaign().RecordPlaces();
  Click("Sendwb2", "RadioSend");
  const auto isTold = [&](const std::string &text) {
    // Going through both tabs makes the page look at the records again. The label is right at
    // once, while the text in the web view arrives later and is waited for.
    for (const char *tab : {"tsTestOrSend", "tsSuivi"}) page->ShowTab(tab);
    EXPECT_THAT(page->findChild<QLabel *>("PanelstAction")->text().toStdString(), HasSubstr(text));
    emit workspace->Recipients.DestFileChanged();
    EXPECT_TRUE(WaitUntil([&] {
      return Property("Sendwb2", "qsSendpage2_14", "textContent").find(text) != std::string::npos;
    })) << text;
  };
  {
    // plan lives only in this block, so it is gone before the record of a send is made below.
    const auto plan = MarkPlan(places, IncMinute(TDateTime::Now(), 60));
    isTold("already scheduled elsewhere");
  }
  // Needs a name: a temporary object would end with its line, before isTold looks at the page.
  const TSendRecord send(places, "");
  isTold("is being sent elsewhere");
}

/// Next month's newsletter is written over the last one, and somebody has come since.
TEST_F(SendPage, AnotherMessageLeavesNobodyOutUnasked) {
  MakeList(3);
  SendToServer();
  bool hasEnded = false;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&] { hasEnded = true; });
  TPerson person;
  // An ASSERT within a lambda leaves only the lambda. The callers therefore wrap it in
  // ASSERT_NO_FATAL_FAILURE, which stops the test as well.
  const auto send = [&] {
    // Has to be false again before the click, or the second send would seem to have ended already.
    hasEnded = false;
    person.Then(SendFrom);
    page->ShowTab("tsTestOrSend");
    Click("Sendwb2", "RadioSend");
    ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));
    Click("Sendwb2", "BtnSend");
    ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
  };
  ASSERT_NO_FATAL_FAILURE(send());
  ASSERT_THAT(server.Reached(), SizeIs(3));
  const auto told = [&] { return Property("Sendwb2", "qsSendpage2_14", "textContent"); };
  EXPECT_TRUE(WaitUntil([&] { return told().find("All recipients have received the message") != std::string::npos; }));
  // The three marks remain, but they belong to the former text. The page must not go on saying
  // that all recipients have received the message.
  campaign().Content.SetText("The harvest is over: come and taste our apples");
  emit workspace->Recipients.DestFileChanged();
  EXPECT_TRUE(WaitUntil([&] { return told().find("An earlier message from this campaign") != std::string::npos; }))
      << told();

  // A fourth person, who has had neither message. Only he would be written to if the old marks
  // were simply followed.
  campaign().Recipients.AddLine("new@x.example");
  campaign().Content.SetBoth("<p>Summer</p>", "Summer");
  ask.Answer(Modal::No); // the second answer: to everybody
  ask.Answer(Modal::Yes);
  ASSERT_NO_FATAL_FAILURE(send());
  EXPECT_THAT(ask.Asked,
              testing::Contains(HasSubstr("An earlier message from this campaign has been sent to 3 recipients")));
  // 3 mails of the first message and 4 of the second, which went to the three former recipients
  // and the new one.
  EXPECT_THAT(server.Reached(), SizeIs(7));
}

TEST_F(SendPage, WhoWasRefusedDoesntKeepTheNextMessageFromAllOthers) {
  MakeList(3);
  SendToServer();
  // The refusal comes for one recipient alone. The other two get their mail, so SentCount is 2
  // although the send had three people.
  server.OnRecipient = [](const std::string &address) { return address == "a1@x.example" ? "550 5.1.1 Unknown" : ""; };
  bool hasEnded = false;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&] { hasEnded = true; });
  TPerson person;
  person.Then(SendFrom);
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  Click("Sendwb2", "BtnSend");
  ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(campaign().SentCount(), 2);
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnInitSentFlags"));
  EXPECT_EQ(campaign().BarredCount(), 1) << "the page tells at once what the checklist would";

  // He is a bounce now. A look whether anybody is left doesn't keep him out for good.
  server.OnRecipient = {};
  const auto send = [&] {
    hasEnded = false;
    page->ShowTab("tsTestOrSend");
    ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));
    Click("Sendwb2", "BtnSend");
    ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
  };
  // No person is laid out to press the button of a checklist: the only one left is barred, so the
  // send ends with a message instead.
  ASSERT_NO_FATAL_FAILURE(send());
  EXPECT_THAT(ask.Asked.back(), HasSubstr("as bounces or complaints: 1"));
  page->ShowTab("tsTestOrSend");
  const auto told = [&] { return Property("Sendwb2", "qsSendpage2_14", "textContent"); };
  EXPECT_TRUE(WaitUntil([&] { return told().find("bounces or complaints: 1") != std::string::npos; })) << told();
  // Nobody is left to send to, though only two of the three have got the message: the barred one
  // isn't counted as open.
  EXPECT_THAT(told(), HasSubstr("Still to be sent to: 0 of 3"));
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnInitSentFlags"));

  TBlacklists &lists = workspace->Blacklists;
  // Taking him off the list of bounces and saving it is all that is needed. The next send reaches
  // him, which shows that the attempt in between left no lasting mark on him.
  EXPECT_EQ(lists.Bounces.Edited.DeleteAll([](const TRow &) { return true; }), 1);
  EXPECT_EQ(lists.DirtyWork(lists.Bounces, TBlacklists::Question::None), TBlacklists::Outcome::Saved);
  person.Then(SendFrom);
  ASSERT_NO_FATAL_FAILURE(send());
  // Each address once: the last send went to a1 only, and the two who had the message weren't
  // written to again.
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre("a0@x.example", "a1@x.example", "a2@x.example"));
  EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend", false));

  // Puts the same fate on the three rows. The page then has to count them as not delivered,
  // although the mail server had accepted their mails.
  campaign().Reached.ShowFates(campaign().Recipients, [](std::string_view, SentState) { return SentState::Bounced; });
  emit workspace->Recipients.DestFileChanged(); // as after results of the platform
  EXPECT_TRUE(WaitUntil([&] { return told().find("Not delivered: 3") != std::string::npos; })) << told();
}

/// What a person clicks: a(dd a customer), e(dit the text), i(nclude everybody again), s(end).
TEST_F(SendPage, NextMonthsLetterReachesEverybodyOnceInWhateverOrder) {
  workspace->Program.CheckList = 0;
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  int month = 0;
  const auto send = [&] {
    bool hasEnded = false;
    const auto connection = QObject::connect(&workspace->Sending, &TSendSession::Ended, [&] { hasEnded = true; });
    ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));
    Click("Sendwb2", "BtnSend");
    ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
    // The connection refers to the local hasEnded, so it has to go before the function returns, or
    // the next send would write to a variable that is gone.
    QObject::disconnect(connection);
    page->ShowTab("tsTestOrSend");
  };
  // In each round a first text goes to three people, then the clicks follow. In "asaeis", new3 is
  // added and gets the first text, new4 is added, the text is changed, everybody is included
  // again, and the second text goes to five people.
  for (const std::string clicks : {"aeis", "iaes", "aesis", "asaeis", "aesaesis"}) {
    SCOPED_TRACE(clicks);
    const std::string name = "Month" + std::to_string(++month);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / ("CampaignPath/" + name + "/")));
    campaign().Content.SetText("First " + name);
    // Every round has a campaign of its own, so the header and the server that the fixture gave to
    // Spring have to be set again.
    campaign().Content.Change([](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News";
    });
    campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
      preferences.PauseCount = 0;
    });
    MakeList(3);
    // She makes the list longer by one, but isn't counted in people, since no mail can reach her.
    AddPerson("nadia@web"); // she stays in the list, and in nobody's way
    send();
    EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnSend", false)) << "nobody else is left";
    EXPECT_TRUE(WaitUntil([&] {
      return Property("Sendwb2", "qsSendpage2_14", "textContent").find("1 recipient has no valid address: nadia@web") !=
             std::string::npos;
    }));
    // The server keeps the mails of the earlier rounds and of the first text. Counting starts
    // behind them.
    const size_t before = server.Mails().size();
    int people = 3;
    bool areIncluded = false; // else it asks whether another text is for everybody
    for (const char click : clicks) {
      if (click == 'a') AddPerson("new" + std::to_string(people++) + "@x.example");
      if (click == 'e') campaign().Content.SetText("Second " + name);
      if (click == 's') {
        const bool isSecond = campaign().Content.GetText().starts_with("Second");
        // The question only comes if the text is another one, nobody has chosen to include
        // everybody again, and somebody is marked as sent. An answer laid out without a question
        // would be taken by a later one.
        if (isSecond && !areIncluded && campaign().SentCount() > 0) ask.Answer(Modal::Yes); // to the others
        send();
      }
      if (click == 'i') {
        areIncluded = true;
        ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnInitSentFlags"));
        const int sent = campaign().SentCount();
        ask.Answer(Modal::Yes);
        Click("Sendwb2", "BtnInitSentFlags");
        // Fewer, not none: in "aesis" new3 already has the second text when everybody is included
        // again. His mark has to stay, or the last send would bring him the same text twice.
        ASSERT_TRUE(WaitUntil([&] { return campaign().SentCount() < sent; }));
      }
    }
    std::map<std::string, int> got;
    const std::vector<TMailServer::TMail> mails = server.Mails();
    // First texts sent by the clicks are passed over, as in "asaeis", where new3 gets one before
    // the change. Only the second text has to reach everybody exactly once.
    for (size_t i = before; i < mails.size(); ++i)
      if (mails[i].Text.find("Second") != std::string::npos)
        for (const std::string &address : mails[i].Recipients) ++got[address];
    EXPECT_EQ(static_cast<int>(got.size()), people);
    for (const auto &[address, times] : got) EXPECT_EQ(times, 1) << address;
  }
}

TEST_F(SendPage, ASendThatWasCutOffOffersTheRestAlone) {
  workspace->Program.CheckList = 0;
  MakeList(4);
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
    preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
    // The limit stops a send after two of the four people, so it takes two sends to reach them
    // all.
    preferences.MaxCount = 2;
  });
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  // isRest serves as the expected value, too: after the first send two people are left, and the
  // button that starts all over must stay off. After the second nobody is left, and it comes on.
  for (const bool isRest : {false, true}) {
    bool hasEnded = false;
    const auto connection = QObject::connect(&workspace->Sending, &TSendSession::Ended, [&] { hasEnded = true; });
    ASSERT_TRUE(BecomesEnabled("Sendwb2", "BtnSend"));
    Click("Sendwb2", "BtnSend");
    ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
    QObject::disconnect(connection);
    // A corrected text in the middle of a send isn't a new message. The second round asks nothing
    // and goes to the two who are left, not to all four.
    campaign().Content.SetText("Corrected");
    EXPECT_TRUE(BecomesEnabled("Sendwb2", "BtnInitSentFlags", isRest));
  }
  EXPECT_THAT(server.Reached(), SizeIs(4));
  EXPECT_EQ(campaign().SentCount(), 4);
}

TEST_F(SendPage, WhoIsInDoubtWhileAColleaguesComputerIsOffIsNamed) {
  MakeList(3);
  const TRecordPlaces places = campaign().RecordPlaces();
  {
    // Announces three people and reports only the first as arrived, so two are left about whom
    // nobody knows anything. The record ends with the block, and its files can be changed after
    // that.
    TSendRecord send(places, "");
    std::vector<std::string> keys;
    for (const char *address : {"a0@x.example", "a1@x.example", "a2@x.example"})
      keys.push_back(KeyOfAddress(address, campaign().Recipients));
    send.Announce(keys);
    send.Write({keys.data(), 1}, MessageFate::Arrived);
  }
  // Gives the records another computer's name and cuts them before the first line that begins with
  // "e ", keeping the line break ahead of it. Files without such a line are left as they are.
  for (const std::string &folder : {places.Shared, places.Own}) // as if killed, elsewhere
    for (const std::string &path : GetFiles(folder, "*"))
      if (const std::string text = Replace(ReadFile(path), ThisComputer(), "another"); text.find("\ne ") != text.npos)
        WriteFile(path, text.substr(0, text.find("\ne ") + 1));
  // Reads the changed records into the campaign. The signal after it makes the page look at the
  // list again.
  EXPECT_TRUE(workspace->Recipients.EmailsDbMerge());
  emit workspace->Recipients.DestFileChanged();
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  const auto told = [&] { return Property("Sendwb2", "qsSendpage2_14", "textContent"); };
  EXPECT_TRUE(WaitUntil([&] { return told().find("2 recipients") != std::string::npos; })) << told();
  // a0 was reported as arrived, so he mustn't be named among those in doubt.
  EXPECT_THAT(told(), testing::AllOf(HasSubstr("a1@x.example, a2@x.example"), testing::Not(HasSubstr("a0@"))));
  page->ShowTab("tsSuivi");
  EXPECT_THAT(page->findChild<QLabel *>("PanelstAction")->text().toStdString(),
              testing::AllOf(testing::StartsWith("1 recipient has already got"), HasSubstr("a1@x.example")));
}

TEST_F(SendPage, WhoLeavesAnalyticsEmptyIsBroughtBack) {
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  // The third value is only a space, which has to count as empty. One missing value is enough to
  // turn a person back to the properties.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Analytics = {true, "news", " ", "May"}; });
  page->ShowTab("tsTestOrSend");
  EXPECT_EQ(page->ActiveTab(), "tsSendProperties");
  EXPECT_THAT(ask.Asked, testing::ElementsAre(Loc("qsMessageGoogleAnalyticsParamsError")));
  // With Analytics off the same blank value does no harm, and the tab opens.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Analytics.Use = false; });
  page->ShowTab("tsTestOrSend");
  EXPECT_EQ(page->ActiveTab(), "tsTestOrSend");
}

TEST_F(SendPage, ASendCanBePausedAndStoppedFromPageAndMenu) {
  MakeList(400);
  workspace->Program.CheckList = 0;
  workspace->Options.SendingPackets = false;
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
    preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
    // No pauses of its own, so the only time the send is paused is when the test asks for it.
    preferences.PauseCount = 0;
  });
  // 400 mails at 5 milliseconds each take 2 seconds one after the other, so the send is still
  // under way when it is paused and stopped.
  server.OnMessage = [](const TMailServer::TMail &) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return "";
  };
  workspace->Sending.DoSendCampaign(false);
  const auto isAt = [&](SendStage stage) { return WaitUntil([&] { return workspace->Sending.Stage() == stage; }); };
  ASSERT_TRUE(isAt(SendStage::Sending));
  EXPECT_FALSE(page->MayLeave());
  page->ShowTab("tsSendProperties");
  // While a send runs, the wish for another tab ends on the one that shows its progress.
  EXPECT_EQ(page->ActiveTab(), "tsSuivi");

  const QMenu *menu = page->Menus().front();
  const auto item = [&](const char *name) { return menu->findChild<QAction *>(name); };
  EXPECT_TRUE(page->StaysDuringSend(menu));
  EXPECT_FALSE(item("TBXSendMailing")->isEnabled());
  EXPECT_TRUE(BecomesEnabled("SuiviNormalwb", "PauseBut"));
  Click("SuiviNormalwb", "PauseBut");
  ASSERT_TRUE(isAt(SendStage::Paused));
  EXPECT_FALSE(item("PauseItem")->isEnabled());
  // The reload happens during the pause. The new document knows nothing of the send, so the page
  // has to tell it again, or ResumeBut would stay off.
  Eval("SuiviNormalwb", "window.isFormer = true");
  page->findChild<TIE4WebBrowser *>("SuiviNormalwb")->reload(); // as after the end of its process
  ASSERT_TRUE(WaitUntil([&] { return Eval("SuiviNormalwb", "String(window.isFormer)") == "undefined"; }, 10000));
  EXPECT_TRUE(BecomesEnabled("SuiviNormalwb", "ResumeBut"));
  item("ResumeItem")->trigger();
  ASSERT_TRUE(isAt(SendStage::Sending));
  Click("SuiviNormalwb", "AbortBut");
  ASSERT_TRUE(isAt(SendStage::Idle));
  EXPECT_LT(server.Mails().size(), 400u);
  // Stopping must lose no marks: who has a mail at the server is marked as sent, and nobody else.
  // A difference would mean a second mail or a missing one with the next send.
  EXPECT_EQ(campaign().SentCount(), static_cast<int>(server.Mails().size()));
  EXPECT_TRUE(page->MayLeave());
}

TEST_F(SendPage, ALinkOfTheChecklistOpensThePlaceToMend) {
  MakeList(1);
  SendToServer();
  std::vector<std::string> wanted;
  QObject::connect(&*page, &TMainPage::PageWanted, [&](const std::string &name, const std::string &tab) {
    wanted = {name, tab};
  });
  TPerson person;
  // The checklist is open when the person comes, and the link is clicked in its document and not
  // in the page.
  person.Then([](QWidget &form) {
    const auto viewer = form.findChild<TIE4WebBrowser *>("Viewer");
    viewer->RunScript("document.querySelector('#SectionHeader a').click()");
  });
  workspace->Sending.DoSendCampaign(false);
  EXPECT_TRUE(WaitUntil([&] { return !wanted.empty(); }));
  // The link names a page and a tab within it. The checklist gives way for this without sending,
  // so the server has no mail.
  EXPECT_THAT(wanted, testing::ElementsAre("nbpMessage", "tsHeader"));
  EXPECT_THAT(server.Mails(), SizeIs(0));
}

TEST_F(SendPage, TheHistoryBecomesAPageAndLosesWhatPeopleDelete) {
  // The history is a flat list in which the first value is the depth: a node belongs to the
  // nearest one before it that is one step higher. So Monday and Tuesday hang below All, and "1
  // <sent>" lies three steps down.
  campaign().History.Nodes = {{0, "All"}, {1, "Monday"}, {2, "Begun"}, {3, "1 <sent>"}, {1, "Tuesday"}};
  emit workspace->Sending.HistoryChanged();
  const auto tree = page->findChild<QTreeWidget *>("History");
  ASSERT_TRUE(WaitUntil([&] { return tree->topLevelItemCount() == 1; }));
  EXPECT_EQ(tree->topLevelItem(0)->childCount(), 2);
  EXPECT_EQ(tree->topLevelItem(0)->child(0)->child(0)->child(0)->text(0), "1 <sent>");
}

TEST_F(SendPage, ThePresentSessionIsOpenWhateverTheClockSaidBefore) {
  workspace->Program.CheckList = 0;
  campaign().History.Nodes = {{0, "All"}, {1, "2099-12-31"}, {2, "Begun"}, {3, "1 sent"}};
  MakeList(1);
  SendToServer();
  bool hasEnded = false;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&] { hasEnded = true; });
  page->ShowTab("tsTestOrSend");
  Click("Sendwb2", "RadioSend");
  Click("Sendwb2", "BtnSend");
  ASSERT_TRUE(WaitUntil([&] { return hasEnded; })) << testing::PrintToString(ask.Asked);
  auto &nodes = campaign().History.Nodes; // of a day that is sorted before the wrong one
  // All is at 0, the old session takes 1 to 3, and the new one begins at 4. The rotation puts the
  // new one in front of the old, so the last day in the list is no longer the one just sent.
  std::rotate(nodes.begin() + 1, nodes.begin() + 4, nodes.end());
  emit workspace->Sending.HistoryChanged();
  const auto tree = page->findChild<QTreeWidget *>("History");
  EXPECT_TRUE(WaitUntil([&] {
    const QTreeWidgetItem *all = tree->topLevelItem(0);
    // The new session is open although it isn't the last one, and the day from 2099 stays closed.
    return all && all->childCount() == 2 && all->child(0)->isExpanded() && !all->child(1)->isExpanded();
  }));
}

TEST_F(SendPage, TheMenuShowsTheHistoryAndTheJournalAndDeletesIt) {
  TOpenedFiles opened;
  QMenu *menu = page->Menus().front();
  const auto item = [&](const char *name) { return menu->findChild<QAction *>(name); };
  const std::string folder = campaign().Folder, journal = folder + CampaignFile::Journal;

  campaign().History.Nodes = {{0, "All"}, {1, "Monday"}, {2, "Begun"}, {3, "1 <sent>"}};
  item("TBXItem54")->trigger();
  EXPECT_EQ(opened.Next(), folder + "Report.html");
  // The report is HTML, so the signs around sent have to be escaped there, unlike in the tree,
  // which shows plain text.
  EXPECT_THAT(ReadFile(folder + "Report.html"), HasSubstr("1 &lt;sent&gt;"));

  WriteFile(journal, "a line");
  // Opening the menu for a moment gives it the chance to look again whether there is a journal.
  // The file was written behind its back.
  menu->popup({});
  menu->hide();
  ASSERT_TRUE(item("LogEditBut")->isEnabled());
  item("LogEditBut")->trigger();
  EXPECT_EQ(opened.Next(), journal);
  // The question may come after trigger has returned, so this waits until one more has been asked
  // before the caller looks at the file.
  const auto clear = [&](int answer) {
    const size_t asked = ask.Asked.size();
    ask.Answer(answer);
    item("LogClearBut")->trigger();
    EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > asked; }));
  };
  clear(Modal::No);
  EXPECT_TRUE(FileExists(journal));
  clear(Modal::Yes);
  EXPECT_FALSE(FileExists(journal));
  EXPECT_FALSE(item("LogEditBut")->isEnabled());
}

/// Both customers of an agency have sent with it, and one gets a site of his own.
TEST_F(SendPage, AWebCopyThatMovesLeavesThatOfAnotherCompany) {
  for (const char *name : {"North", "South"}) workspace->UploadSites.AddSite().NickName = name;
  TWebCopyInfos copy;
  copy.Name = "Online";
  copy.FTPNickName = "North";
  const std::string id = workspace->WebCopies.AddItem(copy);
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
  // Noting the campaign under two senders makes the web copy belong to both, and a change for one
  // would touch the other.
  for (const char *sender : {"info@north.example", "info@south.example"}) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    TSenders(*workspace).Note(campaign());
  }
  TSendCommands commands(*workspace);
  // Stands in for the dialog and changes a single field, chosen by a pointer to member. It returns
  // the id that the campaign has afterwards, which shows whether the copy was edited in place or
  // split off.
  const auto edit = [&](std::string TWebCopyInfos::*field, const char *value) {
    commands.EditWebCopy = [=](TWebCopyInfos &edited) {
      edited.*field = value;
      return true;
    };
    EXPECT_TRUE(commands.EditOwnCopy());
    return campaign().Preferences.WebCopyId;
  };
  // Another name harms nobody, so the id stays. Another site would move the pages of both
  // companies, so the campaign gets a copy with a new id, and the one at North remains as it was.
  EXPECT_EQ(edit(&TWebCopyInfos::Name, "Read online"), id);
  const std::string moved = edit(&TWebCopyInfos::FTPNickName, "South");
  EXPECT_EQ(workspace->WebCopies.GetItemByID(id)->FTPNickName, "North");
  EXPECT_EQ(workspace->WebCopies.GetItemByID(moved)->FTPNickName, "South");
}

TEST_F(SendPage, ResultsAreOnlyClearedAfterASecondQuestion) {
  MakeList(2);
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.Tracking.Id = "12"; });
  // With true both rows are marked as sent, without any mail and without a record of what was in
  // it.
  campaign().Reached.RazSent(campaign().Recipients, true);
  ForcePath(campaign().Folder + "Tracking/");
  const std::string results = campaign().Folder + "Tracking/Results.txt";
  WriteFile(results, "x");
  TSendCommands commands(*workspace);
  // One of the two is on a blacklist, so the question has to speak of 1 person who may get the
  // message again, and not of 2.
  WriteFile(workspace->Folders.Blacklists + "DefaultEmails.dbe", "Email\r\na1@x.example\r\n");
  // Drops what was asked during the preparations, so that at(0) is the first question of the
  // command.
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  // Yes to the first question and No to the second leaves everything as it was, the marks as well
  // as the results. Both have to be answered with Yes.
  ask.Answer(Modal::No);
  commands.InitSentFlags();
  EXPECT_THAT(ask.Asked.at(0), testing::HasSubstr("With the next send, 1 person may get the same one"))
      << "nobody knows what they have got";
  EXPECT_EQ(campaign().SentCount(), 2);
  EXPECT_TRUE(campaign().HasResults());
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  commands.InitSentFlags();
  EXPECT_EQ(campaign().SentCount(), 0);
  EXPECT_FALSE(campaign().HasResults());
}

TEST_F(SendPage, TheChecklistIsPrinted) {
  const TChecklist checklist(*workspace, workspace->Recipients, false, {});
  TCheckForm form(checklist);
  form.TellNumbers({.TotalDest = 60, .ScheduledSendDate = TDateTime(2027, 3, 15, 9)});
  EXPECT_EQ(form.findChild<QPushButton *>("OkBut")->text(), "&Send to 60 people: Monday, March 15, 2027, 9:00 AM");
  TPerson person;
  // Works on Qt's print dialog: the path goes into its field for the file name, and accepting it
  // starts the printing.
  person.Then([&](QWidget &printer) {
    const auto file = printer.findChild<QLineEdit *>("filename");
    ASSERT_NE(file, nullptr);
    file->setText(QString::fromStdString(disk / "list.pdf"));
    qobject_cast<QDialog *>(&printer)->accept();
  });
  form.show();
  ::Click(form, "PrintBtn");
  // Waits for the file and for the end of the dialog, as the page may still be being written when
  // the file appears.
  ASSERT_TRUE(WaitUntil([&] { return FileSize(disk / "list.pdf") > 0 && !QApplication::activeModalWidget(); }));
  EXPECT_GT(FileSize(disk / "list.pdf"), 10'000) << "an empty page";
}

TEST_F(SendPage, ATestTellsSoonThatTheServerIsntThere) {
  int port;
  {
    // The server lives only in this block. Afterwards its port is a real one at which nobody
    // listens any more.
    const TMailServer gone;
    port = gone.Port();
  }
  workspace->Program.CheckList = 0;
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
    preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = port};
    preferences.TestEmails = "me@example.org";
  });
  MakeList(1);
  std::optional<std::string> ended;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &status) { ended = status; });
  QElapsedTimer time;
  ask.Answer(Modal::No); // the test address isn't in the list: "Test anyway"
  time.start();
  workspace->Sending.DoSendCampaign(true);
  // Waits up to 20 seconds, so that a slow answer fails by its time below and not by a missing
  // status.
  ASSERT_TRUE(WaitUntil([&] { return ended.has_value(); }, 20000));
  EXPECT_THAT(*ended, HasSubstr("does not respond on port"));
  // elapsed counts milliseconds. The limit of 5 seconds leaves no room for long repeated tries,
  // since somebody is sitting there waiting for his test.
  EXPECT_LT(time.elapsed(), 5000);
}

TEST_F(SendPage, BeforeTheFirstSendASentenceSaysWhatComesThere) {
  page->ShowTab("tsSuivi");
  const auto *action = page->findChild<QLabel *>("PanelstAction");
  const auto isEmpty = [&] {
    // Both have to hold: the sentence is there, and the view with the numbers isn't shown beside
    // it.
    return action->text().toStdString() == Loc("qsSuiviNothingYet") &&
           !page->findChild<QWidget *>("SuiviNormalwb")->isVisible();
  };
  EXPECT_TRUE(WaitUntil(isEmpty));
  emit workspace->Sending.Ended(""); // one that didn't begin
  EXPECT_TRUE(isEmpty());
  // The same end of a send is worded in two ways, as a platform only takes the recipients over
  // while the program's own send counts messages.
  for (const bool isRouted : {false, true}) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Routing.Use = isRouted; });
    emit workspace->Sending.Ended("OK");
    EXPECT_EQ(action->text().toStdString(), isRouted ? "Recipients transferred to the platform: 0" : "0 messages sent");
  }
}

/// A colleague's program was killed before it could save the history.
TEST_F(SendPage, WhoWasReachedWithoutAHistoryIsCounted) {
  MakeList(2);
  // Marks a0 as reached without touching the history, which stays empty. The label has to go by
  // the marks.
  campaign().Reached.Reach(campaign().Recipients, std::vector<std::string>{"a0@x.example"});
  page->ShowTab("tsSuivi");
  const auto *action = page->findChild<QLabel *>("PanelstAction");
  EXPECT_TRUE(WaitUntil([&] { return action->text().startsWith("1 recipient has already got the message"); }))
      << action->text().toStdString();
}

// Pages of the online service

TEST_F(SendPage, TheServiceNamesHidesAndRetargetsButtons) {
  // An empty address leaves the dialog without a page of the service, so the button shows its own
  // label first.
  TfShowTracking form(ServicePageMode(*workspace, 3, ""));
  form.show();
  const auto button = [&](const char *name) { return form.findChild<QPushButton *>(name); };
  EXPECT_EQ(button("BtnGoAhead")->text(), "Send without tracking");
  EXPECT_TRUE(form.BtnLabel("OK", "Fine & good", false));
  // In the text of a button a single & marks the key that presses it. It is doubled so that a
  // person sees one.
  EXPECT_EQ(button("BtnGoAhead")->text(), "Fine && good");
  EXPECT_TRUE(form.BtnVisible("cancel", false));
  EXPECT_FALSE(button("btnCancel")->isVisible());
  EXPECT_TRUE(form.BtnPosFromLeft("abort", -1));
  // The condition never holds, so this just lets events run for a moment. The buttons get their
  // new places only when the layout is done again.
  WaitUntil([] { return false; }, 20);
  EXPECT_LT(button("BtnAbort")->x(), button("BtnGoAhead")->x());
  // A name that belongs to no button gives false, and so does an action with an address of a local
  // file.
  EXPECT_FALSE(form.BtnVisible("fourth", true));
  EXPECT_FALSE(form.BtnAction("ok", "file:///etc/passwd"));
}

TEST_F(SendPage, AServiceThatIsGoneSaysSoAndEscapeLeaves) {
  std::string address;
  {
    // Made only to get an address at which nobody answers once the block has ended.
    const TRawServer gone(TRawServer::Ok(""));
    address = gone.Address();
  }
  TfShowTracking form(ServicePageMode(*workspace, 3, address));
  form.show();
  // Joins only the labels that can be seen, so a sentence that is prepared but hidden doesn't
  // count.
  const auto sentences = [&] {
    std::string text;
    for (const QLabel *label : form.findChildren<QLabel *>())
      if (label->isVisible()) text += label->text().toStdString();
    return text;
  };
  EXPECT_TRUE(WaitUntil([&] { return sentences().find("This page can't be shown.") != std::string::npos; }));
  Press(form, Qt::Key_Escape);
  EXPECT_EQ(form.result(), Modal::Cancel);
}

TEST_F(SendPage, OnlyTheServiceItselfReachesTheButtons) {
  const TRawServer stranger(
      TRawServer::Ok("<script>external.btnlabel('ok', 'Stranger', false)</script>", "Content-Type: text/html\r\n"));
  // The page of the service names one button, hides another and then tries to lead the dialog to
  // the stranger, whose page would rename the button again. With true the label is a key among the
  // program's texts, so qsOk becomes OK.
  const TRawServer service(
      TRawServer::Ok("<script>external.btnlabel('ok', 'qsOk', true); external.btnvisible('cancel', false);"
                     "location.href = '" +
                         stranger.Address() + "'</script>",
                     "Content-Type: text/html\r\n"));
  TfShowTracking form(ServicePageMode(*workspace, 3, service.Address()));
  form.show();
  const auto button = [&](const char *name) { return form.findChild<QPushButton *>(name); };
  EXPECT_TRUE(WaitUntil([&] { return button("btnCancel")->isHidden(); }));
  // A pause after the script of the service has run. Without it the checks below would pass simply
  // because the stranger's page hadn't had time to load.
  WaitUntil([] { return false; }, 300);
  EXPECT_EQ(button("BtnGoAhead")->text(), "OK");
  EXPECT_TRUE(stranger.Requests().empty()) << "the dialog stays with the service";
}

TEST_F(SendPage, TrackingIsSwitchedOffOnlyByWhoGoesOnWithoutIt) {
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  // Ticks the box against further questions before either button, so that the two answers differ
  // only in the button.
  const auto answer = [&](const char *name) {
    TPerson person;
    person.Then([&](QWidget &form) {
      ::Click(form, "NoMoreCb");
      ::Click(form, name);
    });
    return ShowTrackingForm(*workspace, 3);
  };
  EXPECT_EQ(answer("BtnAbort"), 3);
  EXPECT_TRUE(campaign().Content.TrackingActive);
  // The tick counts only together with going on. Who breaks off will be asked again, and the
  // tracking stays on.
  EXPECT_FALSE(workspace->Program.NoMoreTrackingAsk);
  EXPECT_EQ(answer("BtnGoAhead"), 1);
  EXPECT_FALSE(campaign().Content.TrackingActive);
  EXPECT_TRUE(workspace->Program.NoMoreTrackingAsk);
}

TEST_F(SendPage, ACampaignThatWontLeaveAtItsTimeSaysSoEachSecond) {
  TRawServer platform([](TRawServer::TConnection &connection, const std::string &) {
    // The star in awaited stands for others who aren't named, and the view puts it into words as
    // "perhaps others".
    connection.Send(TRawServer::Ok("[1-1]\r\nstate=3\r\nauthid=x\r\nawaited=Ann (office-1), *\r\n"));
  });
  TRoutingSessions &sessions = workspace->RoutingSessions;
  workspace->Account.RoutServers = "127.0.0.1:" + std::to_string(platform.Port());
  sessions.AddSession("1-1", IncMinute(TDateTime::Now(), 5));
  TRoutingInfosView view(*workspace);
  sessions.SetShown(true);
  ASSERT_TRUE(WaitUntil([&] { return sessions.Items().size() == 1; }));
  // Sent by hand in place of the next tick of the clock, so that the label is brought up to date
  // at once.
  emit sessions.TimeLeftChanged();
  EXPECT_THAT(view.findChild<QLabel *>("state")->text().toStdString(), HasSubstr("Ann (office-1), perhaps others"));
}

TEST_F(SendPage, ASessionIsCancelledHereAndNotInTheBrowser) {
  // Two partners play the platform: this server gives the list of sessions, and the scripted
  // platform below takes the order to stop one.
  TRawServer server([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok("[1-1]\r\nstate=3\r\nauthid=x\r\nrecipients_no=288\r\n"));
  });
  const auto platform = std::make_shared<TScriptedPlatform>();
  TRoutingSessions &sessions = workspace->RoutingSessions;
  // Set before the view can cancel anything, so that the order goes to the scripted platform,
  // which notes it.
  sessions.MakePlatform = [&] { return platform; };
  workspace->Account.RoutServers = "127.0.0.1:" + std::to_string(server.Port());
  sessions.AddSession("1-1", IncMinute(TDateTime::Now(), 5));
  TRoutingInfosView view(*workspace);
  sessions.SetShown(true);
  ASSERT_TRUE(WaitUntil([&] { return sessions.Items().size() == 1; }));
  for (const auto &[verdict, told] :
       {std::pair(RoutingVerdict::Confirmed, "hasn't confirmed"), {RoutingVerdict::Refused, "(288)"}}) {
    platform->OnWithdraw = verdict;
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    // Looked up afresh in each round, as the row and its button may have been rebuilt after the
    // first order.
    QToolButton *const cancel = view.findChild<QTreeWidget *>()->findChild<QToolButton *>();
    ASSERT_TRUE(cancel);
    cancel->click();
    EXPECT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
    // The refusal names 288, the number of recipients that the server gave for the session.
    EXPECT_THAT(ask.Asked.back(), HasSubstr(told));
  }
  EXPECT_THAT(platform->Calls(), testing::ElementsAre("stop 1-1", "stop 1-1"));
  // A new object reads the end of the session from the folder, so this is what was stored and not
  // what the view remembers.
  EXPECT_EQ(TOpenSessions(workspace->Folders.Blacklists).EndOf("1-1"), TOpenSessions::Ended::Stopped);
}

// Whole sends against a mail server of the test: what leaves, who gets it, and what the campaign knows afterwards.
#include "sending/SendSession.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FirstSending.h"
#include "campaign/ForeignFiles.h"
#include "campaign/RecordFile.h"
#include "campaign/RowAddress.h"
#include "data/RowsWhere.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/LinkPlaces.h"
#include "message/MsgBuilder.h"
#include "message/TextOfHtml.h"
#include "online/AccountTexts.h"
#include "online/HttpClient.h"
#include "online/LocalServers.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "recipients/FilledColumns.h"
#include "recipients/ListImport.h"
#include "recipients/OpenCampaign.h"
#include "recipients/PastedRows.h"
#include "recipients/RecipientColumns.h"
#include "recipients/Recipients.h"
#include "sending/CampaignChecks.h"
#include "sending/Checklist.h"
#include "sending/DeadLinks.h"
#include "sending/PlannedSend.h"
#include "sending/SentFlags.h"
#include "sending/UnheardPeople.h"
#include "sending/UnsubscribeLine.h"
#include "session/Senders.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/MessageProofs.h"
#include "shared/ServiceSecret.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/MailServer.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include "workspace/sending/SendFixture.h"
#include <QTimer>
#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <set>
#include <sstream>
#include <sys/mount.h>
#include <thread>

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

namespace {

// The link to unsubscribe comes on top of the others: with 150 links and unsubscribe, the page has
// 151. The HTML is set first, because the mark in Change is put on the link with that address.
void Track(TCampaign &campaign, int links, bool unsubscribe) {
  std::string html = "<html><body>";
  for (int i = 0; i < links; ++i) html += "<a href=\"http://shop.example/" + std::to_string(i) + "\">x</a>";
  if (unsubscribe) html += "<a href=\"http://shop.example/bye\">bye</a>";
  campaign.Content.SetSource(html + "</body></html>");
  campaign.Content.Change([&](TMessageRecords &message) {
    message.TrackingActive = true;
    if (unsubscribe) message.Links.UnsubscribeTrackedLink("http://shop.example/bye", true);
  });
}

/// What the web site says to whoever follows the link to it.
int OpensLink(std::string mail, const std::string &site) {
  mail = Replace(Replace(mail, "=\r\n", ""), "=3D", "=");
  const size_t at = mail.find(site);
  if (at == std::string::npos) return 0;
  TRequestHttpParams params;
  params.SetAddress(ParseURL(mail.substr(at, mail.find_first_of("\"> \r", at) - at)));
  return RequestHttp(params);
}

/// It is night, and what a question is about comes back by itself.
struct TNobodyThere : TScriptedAsk {
  std::function<void()> ComesBack;
  explicit TNobodyThere(std::function<void()> comesBack) : ComesBack(std::move(comesBack)) {}
  TAnswer Ask(const TQuestion &question) override {
    Asked.push_back(question.text);
    ComesBack();
    EXPECT_TRUE(question.isSettled && WaitUntil(question.isSettled)) << question.text;
    return {.closed = true};
  }
};

/// As if its sends had begun so much earlier.
void Age(const std::string &record, int days) {
  for (const std::string &file : GetFiles(AddEndSlash(record), "*")) {
    const std::string time = FileNameOf(file).substr(0, 8);
    char earlier[9];
    std::snprintf(earlier, sizeof earlier, "%08llx", std::strtoull(time.c_str(), nullptr, 16) - days * 24 * 3600);
    WriteFile(file, Replace(ReadFile(file), time, earlier));
  }
}

/// As the command does.
void IncludeEverybody(TWorkspace &workspace) {
  TCampaign &campaign = workspace.Campaign;
  TakeOwnRecord(campaign);
  KnowCampaign(campaign.Folder, workspace.Folders.ApplicationData(), campaign.Preferences.CampaignId);
  EmailsDbClear(campaign);
}

/// Everything that is to leave, as people would write it down.
std::string Text(const TSendOrder &order) {
  std::string text = "Message: " + order.Message.Text + "\n";
  for (const auto &[name, value] : order.Message.HeaderLines)
    if (name == "Subject") text += "Subject: " + value + "\n";
  TRecipientWalk walk(order.People, order.Tests, order.IsTest(), order.Lists);
  for (TNextDest next; walk.GetNextDest(next);) text += "To: " + next.Address + "\n";
  return text + "People: " + std::to_string(order.Numbers.TotalDest) + " of " +
         std::to_string(order.Numbers.TotalCampaign) + "\n";
}

} // namespace

// The share is deleted after all checks have passed, by the checklist that then agrees. The
// picture makes the message depend on a file in that folder. The send has to end without a status,
// and the last thing said has to be that the folder of this campaign is away.
TEST_F(SendSession, AShareThatGoesWhileTheChecklistIsOpenIsNamed) {
  struct : TSendDialogs {
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override {
      std::filesystem::remove_all(Share);
      return true;
    }
    // Set after the object is made, since a local struct can't reach the members of the test.
    std::string Share;
  } checklist;
  checklist.Share = disk / "CampaignPath";
  workspace->Sending.Dialogs = &checklist;
  workspace->Program.CheckList = 1;
  MakeList(2);
  const std::string picture = Folder() + "Html/a.gif";
  ForcePath(FolderOf(picture));
  WriteFile(picture, "GIF89a");
  campaign().Content.SetSource("<img src='file://" + picture + "'>");
  EXPECT_EQ(Send(), "");
  ASSERT_FALSE(ask.Asked.empty());
  EXPECT_EQ(ask.Asked.back(), LocFormat("qsFolderAwayWait", campaign().Name()));
}

/// The server has taken the second message when nothing can be written down any more: the share goes, or somebody moves it.
TEST_F(SendSession, ASendThatEndsWithoutItsFolderCountsOnceAndLeavesNobodyInDoubt) {
  const std::string campaigns = disk / "CampaignPath", away = disk / "Away";
  MakeList(6);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  int mails = 0;
  for (const bool isMoved : {false, true}) {
    SCOPED_TRACE(isMoved);
    // The counter belongs to the function and starts at 0 in each round. The folder goes before
    // the server has answered, and the empty answer means yes, so the second message is delivered
    // when nothing can be written down.
    server.OnMessage = [&, count = 0](const auto &) mutable {
      if (++count != 2) return "";
      if (!isMoved) std::filesystem::copy(campaigns, away, std::filesystem::copy_options::recursive);
      isMoved ? std::filesystem::rename(campaigns, away) : void(std::filesystem::remove_all(campaigns));
      return "";
    };
    // Stops the send only once the folder is away. Otherwise a send that waits for its folder
    // would go on until the test runs out of patience.
    QTimer stop;
    QObject::connect(&stop, &QTimer::timeout, [&] {
      if (!DirectoryExists(campaigns)) workspace->Sending.Abort();
    });
    stop.start(500);
    Send();
    stop.stop();
    mails += 2;
    EXPECT_EQ(campaign().Preferences.SendCount, mails);
    // The folder is back with what it knew before the second message. Look must bring the two
    // states together without counting that message again: SendCount stays 2 after the first round
    // and 4 after the second.
    std::filesystem::rename(away, campaigns);
    ask.Asked.clear();
    workspace->Watch.Look();
    EXPECT_EQ(campaign().Preferences.SendCount, mails);
    EXPECT_THAT(campaign().Record->Doubtful(TRecord::Doubt::Nobodys), IsEmpty());
  }
  // Of six people four have it by now, so this send reaches the last two, without any question.
  server.OnMessage = nullptr;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_EQ(campaign().Preferences.SendCount, 6);
  EXPECT_EQ(server.Mails().size(), 6U);
}

// The dialog builds the checklist itself and notes whether the section about clicks is shown. Then
// it refuses, so each Send ends with an empty status and nobody gets anything.
TEST_F(SendSession, TheChecklistPromisesTrackingOnlyWhenTheServiceAnswers) {
  struct : TSendDialogs {
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override {
      SeesClicks = TChecklist(*Workspace, Workspace->Recipients, true, {}).ShowSection("SectionTrackingSome");
      return false;
    }
    TWorkspace *Workspace;
    std::optional<bool> SeesClicks;
  } checklist;
  checklist.Workspace = &*workspace;
  workspace->Sending.Dialogs = &checklist;
  workspace->Program.CheckList = 1;
  MakeList(2);
  Track(campaign(), 1, true);
  // Both texts are read by the server for each request, so changing them later changes its
  // answers. The account is completed only after the service exists, since it has to name the
  // address of that service.
  std::string page = "<form action='?l=en&amp;p=vcf'>",
              account = "|COK|st=5|CanTrack=1|HitUrl=https://mail.example.com/qv/ev?|";
  TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(TRawServer::Ok(request.starts_with("GET /usb/") ? page : EncodeURLBase64(account, false)));
  });
  account += "wwwRoot=" + service.Address("/usb/") + "|";
  services.Addresses["~qvservice"] = service.Address("/qv/account");
  services.ApplyCheatsHosts();
  // First the page is the form that the program expects, then a page of some shop. The account
  // still answers in the second case, so only the look at the page itself can show the slip.
  for (const bool isService : {true, false}) {
    if (!isService) page = "Welcome to our shop!";
    EXPECT_EQ(Send(), "");
    EXPECT_EQ(checklist.SeesClicks, isService) << "an address with a slip leads to another page";
  }
  page = "p=vcf";
  // The second address is empty, so no service can be asked. The warning about links must agree
  // with the checklist in both cases: none while the service is there, one when it isn't.
  for (const std::string &address : {service.Address("/qv/account"), std::string()}) { // then it has gone
    services.Addresses["~qvservice"] = address;
    services.ApplyCheatsHosts();
    EXPECT_EQ(Send(), "");
    EXPECT_EQ(checklist.SeesClicks, !address.empty()) << testing::PrintToString(ask.Asked);
    EXPECT_EQ(LinksWarning(workspace->Account).empty(), !address.empty());
  }
}

/// Everybody is included again, for another letter, and the person thinks better of it.
TEST_F(SendSession, ANewLetterIsBegunAsAWholeOrNotAtAll) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "first"; });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Two files with any content, one for the results and one for a session, only to see whether
  // they are still there.
  const std::string results = Folder() + CampaignFile::TrackingResults, session = Folder() + "Sessions/1-8.dat";
  for (const std::string &file : {results, session}) {
    ForcePath(FolderOf(file));
    WriteFile(file, "x");
  }
  // The order matters: the round without a send leaves everything as it was on the disk, so the
  // second round can begin from the same state.
  for (const bool triesToSend : {false, true}) {
    TrackingAndEmailsDBClear(campaign());
    EXPECT_TRUE(workspace->Recipients.EmailsDbMerge()); // as the second click on that button does
    EXPECT_FALSE(campaign().HasResults());
    if (triesToSend) {
      ask.Answer(Modal::Cancel); // they have got this message
      EXPECT_EQ(Send(), "");
    }
    campaign().Content.SetText("not to be saved");
    ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
    EXPECT_EQ(campaign().Content.GetText(), "Hello {Name}");
    EXPECT_THAT(SentFlags(), Each(triesToSend ? "" : "1"));
    EXPECT_EQ(campaign().Preferences.Tracking.Id, triesToSend ? "" : "first");
    EXPECT_EQ(campaign().HasResults(), !triesToSend);
    EXPECT_EQ(FileExists(results), !triesToSend);
    EXPECT_EQ(FileExists(session), !triesToSend) << "it would free those who get the next send";
  }
}

/// Nobody at the café knows the former customer's shop, nor what his message says to some.
TEST_F(SendSession, WhatTheMessageOfAnotherCustomerPassesOnIsNamedUntilThisOneHasSentIt) {
  std::string named;
  // Puts what the checklist shows into one string: the foreign links and a bar, then the texts for
  // some with the domain they come from. It is empty when the section isn't shown.
  const auto look = [&] {
    const TChecklist list(*workspace, workspace->Recipients, true, {});
    named = !list.ShowSection("SectionContent")
                ? ""
                : list.ReplaceText("%CLICKED%|") +
                      (list.ShowSection("SectionContentTextsOf") ? list.ReplaceText("%TEXTSOF%%MESSAGEOF%") : "");
  };
  windows.WhileChecklistIsOpen = look; // though it is switched off
  // Changes the sender, looks, and empties named for the next look. So a later comparison with
  // named can only see what the checklist of a send has put there.
  const auto namedFor = [&](const std::string &sender) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    look();
    return std::exchange(named, "");
  };
  const std::string cafe = "hello@cafe.example", all = "www.gifts.example|gold (example.org)";
  MakeList(2);
  // The condition asks whether the address contains "@", so this text is meant for each of the
  // readers.
  campaign().References = {{{"gold", {{"1", "10 percent", false, {{true, "Email", SeekKind::Contains, "@"}}}}}}};
  campaign().Content.SetSource("<a href=\"https://www.gifts.example/?who={Name}\">Gifts</a>{ref_gold}");
  EXPECT_EQ(namedFor("anna@example.org"), "www.gifts.example|") << "his own text, and a link that may be anybody's";
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(named, "www.gifts.example|");
  EXPECT_EQ(namedFor("anna@example.org"), "") << "agreed to";
  // Both ways to copy a campaign have to carry along where its texts come from. Another address of
  // the same domain is a colleague, and gets no warning.
  for (const bool isSavedAs : {true, false}) {
    ask.AnswerText(isSavedAs ? "Saved as" : "New");
    if (isSavedAs) ask.Answer(Modal::Yes); // a new campaign
    ASSERT_TRUE(isSavedAs ? workspace->Campaigns.SaveCampaignAs()
                          : workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder()));
    EXPECT_EQ(namedFor("info@example.org"), "") << "a colleague";
    EXPECT_EQ(namedFor(cafe), all);
    campaign().SetDirty(false);
  }
  // The new words make it another message, and the old parts stay in it, so they are still named
  // to the new customer until his send is through.
  campaign().Content.SetSource("<p>Coffee</p>" + campaign().Content.GetSource());
  MakeList(3);
  campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = cafe; });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(named, all);
  EXPECT_EQ(namedFor(cafe), "");
  EXPECT_EQ(namedFor("info@hotel.example"), "www.gifts.example|gold (cafe.example)");
}

/// An agency writes the next customer's letter in a copy of the last one's campaign, whether that was sent or not.
TEST_F(SendSession, PeopleOfAnotherCustomerAreNamedUntilHeHasWrittenToThem) {
  std::string named;
  // The result is the number of people followed by the domains of the former senders. It is empty
  // unless both the section and its part about other customers are shown.
  const auto look = [&] {
    const TChecklist list(*workspace, workspace->Recipients, false, {});
    named = list.ShowSection("SectionDestinataires") && list.ShowSection("SectionDestinatairesPeopleOf")
                ? list.ReplaceText("%DESTCOUNT%%PEOPLEOF%")
                : "";
  };
  windows.WhileChecklistIsOpen = look; // though it is switched off
  const auto namedFor = [&](const std::string &sender) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    look();
    return std::exchange(named, "");
  };
  const auto copy = [&](const std::string &name) {
    ask.AnswerText(name);
    ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder()));
  };
  // The 2 is the length of the list and the domain is that of the first customer.
  const std::string cafe = "hello@cafe.example", shop = "2 (example.org)";
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_EQ(namedFor(cafe), "") << "a new campaign begins with the last sender";
  campaign().SetDirty(false);
  copy("Draft");
  EXPECT_EQ(namedFor("anna@example.org"), "") << "a colleague";
  EXPECT_EQ(namedFor(cafe), shop);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(named, shop);
  EXPECT_EQ(namedFor(cafe), "") << "they are the café's by now, too";
  // After the second customer's send both are named for a third one, in the order in which they
  // wrote.
  EXPECT_EQ(namedFor("info@hotel.example"), "2 (example.org, cafe.example)");
  campaign().SetDirty(false);
  copy("Other list");
  MakeList(3);
  EXPECT_EQ(namedFor(cafe), "");
  // The list of three was typed in and belonged to nobody. Reading the people out of the other
  // campaign brings their origin along.
  ASSERT_EQ(workspace->Recipients.ReplaceWith(*TCampaignArchives(*workspace).ReadRecipients(Folder())), 2);
  EXPECT_EQ(namedFor(cafe), shop) << "taken from the other campaign";
  campaign().SetDirty(false);

  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  // The way over marked rows: all are marked, the choice 0 and a name are given, and the new
  // campaign must know where its people come from as well.
  workspace->Recipients.View.MarkAll(true);
  ask.AnswerChoice(0);
  ask.AnswerText("Reminder");
  ASSERT_TRUE(workspace->Campaigns.CreateFromMark(workspace->Recipients.View));
  EXPECT_EQ(namedFor(cafe), shop);
}

// The copy has its own folder, so the picture has another path there. This and another address for
// replies must not make it a new message: it is asked about both times. Only other words let it go
// without a question.
TEST_F(SendSession, ACopyWithTheSameMessageIsAskedAbout) {
  MakeList(2);
  const std::string picture = CopyFile2Campaign(Folder(), "a.png", "picture");
  campaign().Content.SetSource("<p>Hello</p><img src=\"" + FileUrl(picture) + "\">");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("Next month");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  // The copy starts with nobody marked, so the question can only come from the record of the
  // original.
  EXPECT_THAT(SentFlags(), Each(""));
  ask.Asked.clear();
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("exactly this message"), HasSubstr(Address(0)))));
  campaign().Content.Change([](TMessageRecords &message) { // a colleague answers
    message.HeaderInfos.ReplyToMail = "service@shop.example";
  });
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  campaign().Content.SetText("New words");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
}

/// They have written to the sender, and nobody has told the program.
TEST_F(SendSession, WhoMayHaveUnsubscribedByMailIsAskedAboutBeforeTheNextCampaign) {
  struct : TSendDialogs {
    void ShowPlace(SendPlace place) override { Shown = place; }
    SendPlace Shown = SendPlace::None;
  } pages;
  workspace->Sending.Dialogs = &pages;
  MakeList(2);
  // The words go into the HTML and the plain text, and the link by mail stays the same in both
  // letters.
  const auto write = [&](const std::string &words) {
    campaign().Content.SetBoth(
        "<p>" + words + "</p><a href=\"" + MailToUnsubscribe("shop@example.org") + "\">Unsubscribe</a>", words);
  };
  write("In May we have candles");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("June");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  // The June letter has quite other words than the one of May. So the question about the mailbox
  // is the only one, as ElementsAre demands.
  write("Lamps of June are on their way to our shop, with everything that belongs to them");
  ask.Asked.clear();
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("shop@example.org")));
  EXPECT_EQ(pages.Shown, SendPlace::Bounces);
  EXPECT_EQ(UnheardContact(*workspace), "shop@example.org");
  ask.Answer(Modal::Yes); // he has read them himself
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // Once the program has access to this mailbox, it doesn't count as unread.
  WriteFile(workspace->Folders.ApplicationData() + MailboxesFile, "\n<UserName>shop@example.org</UserName>\n");
  EXPECT_THAT(UnreadMailboxes(*workspace), IsEmpty());
}

/// The person looks at the checklist, and tries again.
TEST_F(SendSession, WhoLetsALinkOfTheTemplateStayIsAskedOnce) {
  struct : TScriptedSendDialogs {
    bool Agrees = false;
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return Agrees; }
  } reading;
  MakeList(1);
  campaign().Content.SetBoth("<a href=\"https://www.example.com/voucher\">Use my voucher</a>", "Use my voucher");
  workspace->Sending.Dialogs = &reading;
  workspace->Program.CheckList = 1;
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // send anyway
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("www.example.com/voucher")));
  reading.Agrees = true;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(ask.Asked.size(), 1U);
}

// First counts the windows with a short record, then makes the record of the original long and
// counts again. The comparison must open more of them, and still name the right people.
TEST_F(SendSession, ALongRecordOfACopyIsReadBehindAWindow) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const TRecordPlaces original = campaign().RecordPlaces();
  const std::string message = DigestOfMessage(*workspace);
  ask.AnswerText("Next month");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  // Each call tries to send and cancels, so it can be repeated without changing anything.
  const auto windows = [&] {
    ask.Windows = 0;
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "");
    EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), HasSubstr(Address(0)))) << "and nobody else";
    return ask.Windows;
  };
  const int usual = windows();
  std::vector<std::string> keys;
  // 50,000 keys, for the numbers from 100 to 50,099. None of them stands in the list, so the
  // question must go on naming only those whom the copy and the original share.
  for (int i = 100; i < 50'100; ++i) keys.push_back(KeyOfAddress(Address(i), list()));
  TSendRecord(original, "", message).Write(keys, MessageFate::Arrived);
  EXPECT_GT(windows(), usual);
}

// Two of the 14 people have a willing server, and the other twelve one that takes the message for
// spam. The program gives up after nine of these and holds the last three back: 9 + 3 = 12. Both
// numbers have to appear, beside the progress and in the history.
TEST_F(SendSession, WhoWasHeldBackStandsBesideTheNumberOfMessages) {
  std::string people = "Email\tName\r\n";
  for (int i = 0; i < 14; ++i)
    people += "a" + std::to_string(i) + (i < 2 ? "@x.example\tAnn\r\n" : "@strict.example\tBob\r\n");
  ASSERT_EQ(workspace->Recipients.ImportText(people), 14);
  // Whoever is put off is tried again without a pause; otherwise the test would have to wait.
  workspace->Sending.LaterPause = {};
  server.OnMessage = [](const TMailServer::TMail &mail) {
    return mail.Recipients.front().ends_with("@x.example") ? "" : "554 5.7.1 Message rejected as spam";
  };
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string heldBack = "3 recipients held back";
  EXPECT_THAT(workspace->Sending.View().Waiting,
              AllOf(HasSubstr("9 recipients did not get the message"), HasSubstr(heldBack)));
  EXPECT_THAT(campaign().History.ToText(), AllOf(HasSubstr(heldBack), HasSubstr("a13@strict.example: 554 5.7.1")));
}

// A limit of 2 in a list of 5 leaves 3 people waiting, and the reason is told with them, beside
// the progress and in the history. The limit belongs to this campaign: neither a copy nor a new
// campaign takes it over.
TEST_F(SendSession, ALimitTellsWhoWaitsAndStaysWithItsCampaign) {
  MakeList(5);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 2; });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string waiting = ", 3 people still waiting: the send stops after 2 recipients";
  EXPECT_EQ(workspace->Sending.View().Waiting, waiting);
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::History), HasSubstr("2 messages sent" + waiting));
  const std::string former = Folder();
  ask.AnswerText("Next");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(former)) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(campaign().Preferences.MaxCount, 0);
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Empty/"));
  EXPECT_EQ(campaign().Preferences.MaxCount, 0);
}

// Address(0) has it from the original and the other three get it from the copy, so each is reached
// once. In the copy all four count as reached, also the first, whom it never wrote to. The
// original then finds that nobody is left who hasn't got it.
TEST_F(SendSession, ACopyGoesOnWithAStoppedSend) {
  ASSERT_NO_FATAL_FAILURE(CopyAfterTheFirstOfFour());
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), HasSubstr("to the others only"));
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre(Address(0), Address(1), Address(2), Address(3)));
  EXPECT_THAT(SentFlags(), Each("1"));
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "") << "the copy has done it";
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), HasSubstr(Address(3))));
}

// The first address stays the same while its name changes, so the question has to name that
// person. The second reader has the same name as before and isn't mentioned. Only the third one is
// new: two messages and one more make three.
TEST_F(SendSession, WhoHasTheAddressOfAFormerReaderIsNamedInTheCopy) {
  const std::string bob = "bob@x.example\tBob Dahl\n", header = "Email\tName\n";
  ASSERT_EQ(workspace->Recipients.ImportText(header + "info@x.example\tAnna Berg\n" + bob), 2);
  Write("Hello");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  const std::string people = header + "info@x.example\tCarl Winter\n" + bob + "zoe@x.example\tZoe Lang\n";
  ASSERT_EQ(workspace->Recipients.ImportText(people), 3);
  ask.Answer(Modal::Yes); // to the others only
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string carl = "info@x.example (Carl Winter)";
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(carl), Not(HasSubstr("Dahl"))));
  std::vector<std::string> history;
  for (const THistoryNode &node : campaign().History.Nodes) history.push_back(node.Text);
  EXPECT_THAT(history, testing::IsSupersetOf({"bob@x.example", "info@x.example", carl.c_str()}));
  EXPECT_EQ(server.Reached().size(), 3U);
}

// The text was corrected after the send, so the copy starts with words that nobody has got. As
// long as these aren't changed in the copy, it counts as the message of the original, and its
// readers are asked about. A second copy behaves the same. With a new text all three get it, which
// makes six.
TEST_F(SendSession, AnUnchangedCopyIsTheMessageThatWasSentWhateverWasCorrectedSince) {
  MakeList(3);
  Write("Hello, come and see the garden");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  Write("Hello all, come and see the garden");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  for (const char *name : {"Copy", "Copy of the copy"}) {
    ask.AnswerText(name);
    ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "") << name;
    EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(Address(0)), HasSubstr(Address(2))));
  }
  Write("Summer");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Reached().size(), 6U);
}

/// Opened from a colleague's share, while this person keeps his own elsewhere.
TEST_F(SendSession, ACopyBesideItsOriginalIsAskedAboutWhereverTheyLie) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  ForcePath(workspace->Folders.Campaigns = disk / "Own/");
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(Address(0)), HasSubstr(Address(2))));
}

/// A draft from a colleague's share is copied home, and the colleague sends it first.
TEST_F(SendSession, ACopyAtHomeAndItsOriginalOnAShareKnowEachOther) {
  MakeList(3);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ForcePath(workspace->Folders.Campaigns = disk / "Own/");
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  const std::string copy = campaign().Folder;
  ASSERT_EQ(copy, disk / "Own/Copy/");
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  // The limit leaves the third person for the copy.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 2; });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(copy));
  ask.Answer(Modal::Yes); // to the others
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr(Address(0)), HasSubstr(Address(1)), HasSubstr("Spring"))));
  EXPECT_EQ(server.Mails().size(), 3U);

  // The share goes away by another name. What the copy has learned from it must still hold, so
  // nobody is left to write to.
  std::filesystem::rename(disk / "CampaignPath", disk / "Away");
  EXPECT_EQ(Send(), "") << "nobody is left, also while the share is away";
  std::filesystem::rename(disk / "Away", disk / "CampaignPath");
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  // Without its limit the original would write to the third person, who has the message from the
  // copy. The question names him and the copy.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(Address(2)), HasSubstr("Copy")));
  EXPECT_EQ(server.Mails().size(), 3U);
}

// The new text was saved in the original before the copy was made, and shares nothing with the
// former one. The copy is then free to go to all three again, and six messages have left in the
// end.
TEST_F(SendSession, ACopyOfWhatWasWrittenAnewIsAnotherMessage) {
  MakeList(3);
  Write("Hello, come and see the garden");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  Write("Our summer sale begins today");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Summer");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Reached().size(), 6U);
}

/// It goes to a few more, and a copy of the copy to all of them.
TEST_F(SendSession, ACopyThatSomebodyHasCorrectedIsTheMessageThatWasSent) {
  MakeList(3);
  const std::string letter =
      "Dear customers, our summer sale begins on %s. You'll find garden chairs, tables and parasols "
      "at half price, as long as we have them. We are looking forward to your visit!";
  // Puts the day into the letter, which is otherwise the same each time, so the versions differ in
  // that word alone.
  const auto write = [&](const std::string &day) { Write(Replace(letter, "%s", day)); };
  write("Mnday");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  size_t reached = 3;
  for (const char *day : {"Monday", "Tuesday"}) {
    ask.AnswerText(day);
    ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
    write(day);
    workspace->Recipients.InsertLines(
        -1, {day + std::string("@x.example"), {list().GetFieldByContent(ContentKind::Email)}});
    ask.Answer(Modal::Yes); // to the others only
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("another version"), HasSubstr(Address(0)), HasSubstr(Address(2))));
    EXPECT_EQ(server.Reached().size(), ++reached) << day;
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  }
}

// The folder was copied by hand, and the original got a new text afterwards. Opening the copy must
// not ask whose message it is: what was sent from this computer answers that.
TEST_F(SendSession, WhoCopiesTheFolderOfASentCampaignAndGoesOnWithTheOriginalNeedsNotSayWhoseItIs) {
  const std::string copy = disk / "CampaignPath/Copy/";
  MakeList(2);
  Write("This month's offers");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  CopyTree(campaign().Folder, copy);
  Write("Next month's offers");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.Asked.clear();
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(copy));
  EXPECT_THAT(ask.Asked, Each(Not(HasSubstr("make it?"))));
}

/// Two colleagues have typed it, and neither has copied the other's campaign.
TEST_F(SendSession, WhoHasNearlyTheSameTextFromACampaignOfItsOwnIsAskedAbout) {
  const std::string foot =
      " You get this newsletter as a customer of Martin & Sons, 12 Harbour Street, Bristol. If you "
      "don't want it any more, unsubscribe here. All prices include VAT.";
  // Saves the open campaign and begins a new one with the same mail server. The server's settings
  // are copied before, since the new campaign replaces them. Asked is emptied at the end, so each
  // case sees only its own questions.
  const auto begin = [&](const std::string &name, const std::string &text, const char *sender = "shop@example.org") {
    const TCampaignPreferences settings = campaign().Preferences;
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / ("CampaignPath/" + name + "/")));
    campaign().Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = sender;
      message.HeaderInfos.Subject = "News of our shop";
    });
    campaign().ChangePreferences([&](TCampaignPreferences &preferences) { preferences.Smtp = settings.Smtp; });
    MakeList(3);
    Write(text + foot);
    ask.Asked.clear();
  };
  begin("First", "Garden chairs and parasols at half price: our summer sale begins on Monday the 6th of July.",
        "anna@gmail.com");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string first = campaign().RecordPlaces().Shared;
  begin("Second", "Garden chairs and parasols for half the price! Our summer sale starts on Monday the 6th of July.",
        "ben@gmail.com");
  // A fourth reader, whom the first campaign doesn't have. With "to the others only" he alone gets
  // the message: 3 + 1 = 4.
  workspace->Recipients.InsertLines(-1, {"new@x.example", {list().GetFieldByContent(ContentKind::Email)}});
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked,
              ElementsAre(AllOf(HasSubstr("nearly the same text"), HasSubstr("First"), HasSubstr(Address(2)))));
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Reached().size(), 4U);

  // Both sends are moved two weeks back before the next campaigns come. Their texts share only the
  // closing lines with the former ones.
  Age(first, 14);
  Age(campaign().RecordPlaces().Shared, 14);
  begin("Third", "Apples, pears and new wine are waiting in the old barn.");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty());
  begin("Fourth", "Wool socks, candles and warm blankets have just come in.");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty()) << "only the frame is the same";
}

/// Each is written over a copy of the last one. A colleague writes this week's into an empty campaign.
TEST_F(SendSession, LastWeeksInvitationsAreNoVersionsOfThisWeeks) {
  const auto write = [&](const std::string &what) {
    campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Our next match"; });
    Write("Dear members, this Sunday, " + what +
          " on our own ground. Afterwards there is cake for everybody in the bar of the club. Bring your friends and "
          "families, the entrance is free. Kind regards, the board of your club");
  };
  const auto copy = [&](const std::string &name) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ask.AnswerText(name);
    ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(campaign().Folder));
    ask.Asked.clear();
  };
  // Moves the sends of all campaigns in this folder a week back, instead of waiting for one.
  const auto aWeekPasses = [&] {
    for (const TSubFolder &record : GetFolders(disk / "CampaignPath/.sent/"))
      Age(disk / ("CampaignPath/.sent/" + record.name), 7);
  };
  MakeList(4);
  write("the 7th of February, we play against Leeds at 15:00");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  aWeekPasses();
  copy("Week 2");
  write("the 14th of February, we play against Hull at 16:30");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty());
  aWeekPasses();
  const std::string second = campaign().Folder;
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());

  // The colleague's campaign starts empty but with the same header and server, both kept from the
  // open campaign before it is replaced.
  const TCampaignPreferences settings = campaign().Preferences;
  const THeaderInfos header = campaign().Content.HeaderInfos;
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Colleague/"));
  campaign().Content.Change([&](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos = header;
  });
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) { preferences.Smtp = settings.Smtp; });
  // The colleague writes only to the first two, so the third week has to leave out these and to
  // reach the other two.
  MakeList(2);
  write("the 21st of February, we play against York at 14:15");
  ask.Asked.clear();
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty());
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(second));
  copy("Week 3");
  write("the 21st of February, we play York at 14:15");
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The question must name the colleague's campaign and the second reader, who has this week's
  // invitation from there. It must not name the third, who only had the one of last week, nor last
  // week's campaign.
  EXPECT_THAT(ask.Asked,
              ElementsAre(AllOf(HasSubstr("to the others only"), HasSubstr(Address(1)), HasSubstr("Colleague"),
                                Not(HasSubstr(Address(2))), Not(HasSubstr("Week 2")))));
  EXPECT_EQ(server.Reached().size(), 12U);

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const std::string third = campaign().Folder, copies = campaign().RecordPlaces().Own;
  // The program ends before its own records are changed, and starts again to read them. The copies
  // in its own folder have to be aged as well, or they would still tell the former time.
  workspace.reset();
  aWeekPasses();
  Age(copies, 7);
  Start();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Colleague/"));
  // Both campaigns are used for another round: 2 people in the colleague's and 4 in the third
  // week's. With the 12 before, that makes 18, without a question.
  IncludeEverybody(*workspace);
  Write("Wool socks, candles and warm blankets have just come in");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(third));
  IncludeEverybody(*workspace);
  write("the 28th of February, we play against Derby at 15:30");
  ask.Asked.clear();
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, IsEmpty()) << "both campaigns are used again";
  EXPECT_EQ(server.Reached().size(), 18U);
}

/// Whoever has it from elsewhere since then is asked about.
TEST_F(SendSession, ThatPeopleGetTheCorrectedMessageOnceMoreIsAskedOnce) {
  const std::string letter = "Dear customers, our summer sale begins on %s. You'll find garden chairs, tables and "
                             "parasols at half price, as long as we have them.";
  MakeList(4);
  Write(Replace(letter, "%s", "Mnday"));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TRecordPlaces original = campaign().RecordPlaces();
  const std::string message = DigestOfMessage(*workspace);
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  Write(Replace(letter, "%s", "Monday"));
  // Sends to one person at most and empties Asked first, so each step shows its own questions.
  const auto sendOne = [&] {
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 1; });
    ask.Asked.clear();
    return Send();
  };
  ask.Answer(Modal::Yes); // once more
  EXPECT_EQ(sendOne(), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("exactly this message")));
  EXPECT_EQ(sendOne(), "OK");
  EXPECT_THAT(ask.Asked, testing::IsEmpty());
  // Writes into the record of the original that Address(3) has been reached once more. The object
  // is closed at the end of this statement.
  TSendRecord(original, "", message).Write(std::vector{KeyOfAddress(Address(3), list())}, MessageFate::Arrived);
  workspace->Recipients.InsertLines(-1, {"new@x.example", {list().GetFieldByContent(ContentKind::Email)}});
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(sendOne(), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr(Address(3)), Not(HasSubstr(Address(2))))));
  // Four from the original, then one for each of the three steps. The last step leaves out
  // Address(3), about whom the person was asked.
  EXPECT_EQ(server.Reached().size(), 7U);
}

/// It goes on with a send that was stopped, and is stopped, too.
TEST_F(SendSession, TheOriginalLeavesOutWhoHasTheCorrectedCopy) {
  // Sets the day and the limit together; 0 means that there is no limit.
  const auto write = [&](const std::string &day, int most) {
    Write("Dear customers, our summer sale begins on " + day +
          ". You'll find garden chairs, tables and parasols at half price, as long as we have them.");
    campaign().ChangePreferences([most](TCampaignPreferences &settings) { settings.MaxCount = most; });
  };
  MakeList(4);
  write("Monday", 1);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  write("Tuesday", 2);
  ask.Answer(Modal::Yes); // to the others only
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  // First the wording that the original has sent, then one that nobody has got. Both times
  // Address(1) and Address(2) are named and Address(3) isn't.
  for (const char *day : {"Monday", "Wednesday"}) {
    write(day, 0);
    ask.Asked.clear();
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "") << day;
    EXPECT_THAT(ask.Asked,
                ElementsAre(AllOf(HasSubstr(Address(1)), HasSubstr(Address(2)), Not(HasSubstr(Address(3))))));
  }
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1), Address(2), Address(3)));
}

/// Somebody forgot to write the new text, and notices it after a few letters.
TEST_F(SendSession, ANewTextReachesWhoWasLeftOutForTheFormerOne) {
  const auto addPeople = [this](int first, int last) {
    for (int i = first; i <= last; ++i)
      workspace->Recipients.InsertLines(-1, {Address(i), {list().GetFieldByContent(ContentKind::Email)}});
  };
  const auto sendTo = [this](int most) {
    campaign().ChangePreferences([most](TCampaignPreferences &settings) { settings.MaxCount = most; });
    ask.Asked.clear();
    return Send();
  };
  MakeList(4);
  Write("Dear customers, our summer sale begins on Monday. Garden chairs and parasols at half price!");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Autumn");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  // The copy now has seven people: the four of the original and three new ones, of whom the limit
  // lets only the first through.
  addPeople(4, 6);
  ask.Answer(Modal::Yes); // to the others only
  ASSERT_EQ(sendTo(1), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(server.Reached().size(), 5U);

  std::this_thread::sleep_for(std::chrono::seconds(1)); // the order of sends is known by the second
  EXPECT_EQ(CountOfEarlierMessages(*workspace), 0) << "it goes on with the same text";
  // Read from the disk and not from memory, since a colleague's program only sees what is stored
  // there.
  TCampaignDocument stored;
  stored.Load(campaign().Folder);
  EXPECT_EQ(stored.Preferences.SentWords, campaign().Words()) << "colleagues compare their text with it";
  Write("The harvest is over: come and taste our apples, pears and new wine in the old barn, every evening.");
  // The first send is limited to 2: 5 + 2 = 7. The second has no limit and reaches the remaining
  // four: 7 + 4 = 11. Six of the seven people have the new text then.
  for (const int reached : {7, 11}) { // the second time some have the new text
    EXPECT_EQ(CountOfEarlierMessages(*workspace), reached == 7) << "the one who got the former text from here";
    EXPECT_EQ(sendTo(reached == 7 ? 2 : 0), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, testing::IsEmpty());
    EXPECT_EQ(server.Reached().size(), reached) << "all but the one who got the former text from here";
  }
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(campaign().Folder));
  ask.Answer(Modal::Cancel);
  // The copy of the copy has the new text, so the question names the campaign that sent it and not
  // the one with the old text.
  EXPECT_EQ(sendTo(0), "");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("Autumn"), Not(HasSubstr("Spring")))));
}

/// Nobody new was there yet. A colleague changes the list, and this person keeps his version beside it.
TEST_F(SendSession, AnOwnVersionKnowsWhyPeopleWereLeftOut) {
  MakeList(3);
  Write("Our summer sale begins on Monday");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Autumn");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  const int email = list().GetFieldByContent(ContentKind::Email);
  // This address is refused in each send, so it never counts as reached.
  server.OnRecipient = [](const std::string &to) { return to == "gone@x.example" ? "550 5.1.1 Unknown" : ""; };
  for (int i = 0; i < 2; ++i) { // the second time after another text that wasn't sent
    Write("The harvest is over");
    // With the other text nobody counts as having it, so the marks of those who were left out go.
    workspace->Sending.FreeWhoHasNone();
    ASSERT_EQ(campaign().SentCount(), 0);
    Write("Our summer sale begins on Monday");
    workspace->Recipients.InsertLines(-1, {i == 0 ? "gone@x.example" : "new@x.example", {email}});
    ask.Answer(Modal::Yes); // to the others only
    Send();
    // In the first round the only new address is refused, so 3 stays 3. In the second a good one
    // comes, which makes 4. Those who were left out count as sent to, as the next line shows.
    ASSERT_EQ(server.Reached().size(), 3U + i) << testing::PrintToString(ask.Asked);
    ASSERT_EQ(campaign().SentCount(), 3 + i);
  }
  Write("The harvest is over: come and taste it");
  ask.AnswerText("Mine");
  ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion()) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The three readers of the original get the new text, which makes 4 + 3 = 7. The address that
  // doesn't exist is refused again, and the last one has had the former text from this campaign.
  EXPECT_EQ(server.Reached().size(), 7U) << "all but the one who got the former text from here";
}

/// Two colleagues have worked on the new text of a sent campaign. Each keeps a version, and includes everybody again.
TEST_F(SendSession, OfTwoVersionsOfANewTextOneLeavesOutWhoHasTheOther) {
  const std::string sale = "Our summer sale begins on Monday. Garden chairs and parasols at half price!";
  MakeList(3);
  Write(sale);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  size_t reached = 3;
  for (const std::string text :
       {"The harvest is over: come and taste our apples, pears and new wine in the old barn.",
        "Skiing lessons for beginners start in January, with warm boots and a cup of cocoa."}) {
    Write(text);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    Write(text + " Ask Ben.");
    const std::string version = "Mine " + std::to_string(reached);
    ask.AnswerText(version);
    ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion()) << testing::PrintToString(ask.Asked);
    std::vector<std::string> folders{Folder(), campaign().Folder};
    // In the first round the version goes first, in the second the campaign, so both directions
    // are tried.
    if (reached == 3) std::swap(folders[0], folders[1]); // the version is sent first
    ASSERT_TRUE(workspace->Campaigns.Open(folders[0]));
    IncludeEverybody(*workspace);
    ask.Asked.clear();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, IsEmpty());
    // Each round adds three messages, by the first of the two folders. The second one is canceled.
    EXPECT_THAT(server.Reached(), SizeIs(reached += 3));
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.Open(folders[1]));
    IncludeEverybody(*workspace);
    ask.Asked.clear();
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "");
    EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr(Address(0)), HasSubstr(Address(2)),
                                             HasSubstr("\t" + LastFolder(folders[0])))));
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  }
}

/// A copy of the draft, then a version of the new text are sent first. Part of each has left from the original, too, when somebody
/// corrects it and includes everybody again.
TEST_F(SendSession, WhoHasATextFromElsewhereIsAskedAboutWhenEverybodyIsIncludedAgain) {
  const auto sendTo = [this](int most) {
    campaign().ChangePreferences([most](TCampaignPreferences &settings) { settings.MaxCount = most; });
    ask.Asked.clear();
    return Send();
  };
  MakeList(4);
  for (const std::string text : {"Our summer sale begins on Monday. Garden chairs and parasols at half price!",
                                 "The harvest is over: come and taste our apples, pears and new wine in the barn."}) {
    Write(text);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    // Before the first send there are no mails, so the first round makes a copy of the draft and
    // the second a version of the campaign.
    const std::string other = server.Mails().empty() ? "Copy" : "Mine";
    ask.AnswerText(other);
    ASSERT_TRUE(other == "Copy" ? workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())
                                : workspace->Campaigns.SaveOwnVersion());
    Write(text + " Ask Ben.");
    // The version takes over who was reached, so everybody has to be included before it can send.
    // The copy begins without such marks.
    if (other == "Mine") IncludeEverybody(*workspace);
    ASSERT_EQ(sendTo(2), "OK") << testing::PrintToString(ask.Asked);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
    ask.Answer(Modal::Yes); // to the others only
    ASSERT_EQ(sendTo(1), "OK") << testing::PrintToString(ask.Asked);
    ASSERT_TRUE(workspace->Campaigns.Open(Folder())); // as another program does after the send
    Write(text + " Bring your friends.");
    IncludeEverybody(*workspace);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(sendTo(0), "") << other;
    EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr(Address(0)), HasSubstr(Address(1)), Not(HasSubstr(Address(2))),
                                             HasSubstr("\t" + other))));
  }
}

/// The same letter leaves each month with another date.
TEST_F(SendSession, WhoWantedEverybodyToGetACopyIsntAskedAboutItsOriginalAgain) {
  const std::string sale = "Our summer sale begins on %s. Garden chairs and parasols at half price!";
  MakeList(3);
  Write(Replace(sale, "%s", "Monday"));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::Yes); // once more
  for (const char *day : {"Tuesday", "Friday", "Sunday"}) {
    Write(Replace(sale, "%s", day));
    ask.Asked.clear();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    // The comparison gives 1 for Tuesday and 0 for the other days, which is the number of
    // questions expected.
    EXPECT_THAT(ask.Asked, SizeIs(day == std::string("Tuesday"))) << day;
    IncludeEverybody(*workspace);
  }
  EXPECT_THAT(server.Reached(), SizeIs(12));
}

/// Last week's campaign leaves once more with another date, and two colleagues have changed that.
TEST_F(SendSession, OfTwoVersionsOfACorrectedTextOneLeavesOutWhoHasTheOther) {
  const std::string sale = "Our summer sale begins on Friday. Garden chairs and parasols at half price!";
  MakeList(3);
  Write(Replace(sale, "Friday", "Monday"));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  Write(sale);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  Write(sale + " Ask Ben.");
  ask.AnswerText("Mine");
  ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion()) << testing::PrintToString(ask.Asked);
  IncludeEverybody(*workspace);
  ask.Answer(Modal::Yes); // once more
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), SizeIs(6));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());

  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  IncludeEverybody(*workspace);
  ask.Asked.clear();
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr(Address(0)), HasSubstr("\tMine"), Not(HasSubstr("\tSpring")))));
}

// A version beside the campaign keeps the record of the first send. This record must not be taken
// for somebody else's message when the campaign starts new rounds: three sends to three people,
// and no question.
TEST_F(SendSession, WhoIncludesEverybodyAgainForACorrectedTextIsntAskedAboutTheFormerOne) {
  MakeList(3);
  Write("Our summer sale begins on Monday. Garden chairs and parasols at half price!");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Mine"); // which keeps the record
  ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion()) << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  for (const char *day : {"Friday", "Tuesday"}) {
    Write("Our summer sale begins on " + std::string(day) + ". Garden chairs and parasols at half price!");
    IncludeEverybody(*workspace);
    ask.Asked.clear();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, IsEmpty());
  }
  EXPECT_THAT(server.Reached(), SizeIs(9));
}

/// Two wordings of one letter lie side by side, and the wrong one is sent, too, or was planned.
TEST_F(SendSession, AnOriginalThatWasNeverSentLeavesOutWhoHasTheCorrectedCopy) {
  const auto write = [&](const std::string &day) {
    Write("Dear customers, our summer sale begins on " + day +
          ". You'll find garden chairs, tables and parasols at half price, as long as we have them.");
  };
  MakeList(3);
  write("Mnday");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  write("Monday");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  for (const char *day : {"Mnday", "Tuesday"}) { // it may have been corrected since, too
    write(day);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "") << day;
    EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("another version"), HasSubstr(Address(0)), HasSubstr(Address(2))));
  }
  Write("Our autumn fair is over, and the next one begins in May");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Reached().size(), 6U);
}

/// Its customer has corrected the draft, which was sent meanwhile, and gives it back: it replaces the campaign, or lies beside it.
TEST_F(SendSession, ACorrectedArchiveLeavesOutWhoHasTheCampaign) {
  const std::string text = "Dear customers, our summer sale begins on Monday. You'll find garden chairs, tables and "
                           "parasols at half price, as long as we have them.",
                    theirs = disk / "theirs/", given = disk / "Downloads/Spring.tvz";
  MakeList(3);
  Write(text);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // The customer's state is made from the draft, before anything was sent, so it knows of no send.
  CopyTree(Folder(), disk / "theirs");
  ForgetForeignMessages(theirs); // as their program does
  WriteFile(theirs + CampaignFile::Id, NewRecordId());
  WriteFile(theirs + CampaignFile::Text, text + " Welcome!");
  ForcePath(FolderOf(given));
  CompressStreams(given, ArchiveEntriesOf(theirs));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // An own version that shows no new text has nobody to write to. It is there to see whether the
  // question names it by mistake later.
  ask.AnswerText("Spring (1)");
  ASSERT_TRUE(workspace->Campaigns.SaveOwnVersion()); // which has sent nothing itself
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(ask.Asked.back(), Loc("qsSendCanceledNoDest"));
  // First the archive is put beside the campaign, which has to ask and to name it. Then it
  // replaces the campaign, twice: the marks of the campaign hold for the new text, so nobody is
  // left. The number of mails stays 3 throughout.
  for (const bool replaces : {false, true, true}) {
    SCOPED_TRACE(replaces);
    ask.AnswerChoice(replaces);
    if (!replaces) ask.AnswerText("Beside");
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(given)) << testing::PrintToString(ask.Asked);
    EXPECT_THAT(campaign().Content.GetText(), HasSubstr("Welcome!"));
    ask.Asked.clear();
    if (!replaces) ask.Answer(Modal::Cancel);
    Send();
    EXPECT_THAT(ask.Asked, ElementsAre(replaces ? HasSubstr(Loc("qsSendCanceledNoDest"))
                                                : HasSubstr("These campaigns have sent it, or will:|\tSpring\r")));
    EXPECT_THAT(server.Mails(), SizeIs(3));
  }
}

/// Its people have this message, and a later one from the campaign that it is an old state of.
TEST_F(SendSession, AnOldArchiveBesideItsCampaignDoesntCallItsMessageAnotherOne) {
  const std::string archive = workspace->Folders.Archives + "Spring.tvz";
  MakeList(3);
  Write("Our summer sale begins on Monday");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ForcePath(workspace->Folders.Archives);
  CompressStreams(archive, ArchiveEntriesOf(Folder()));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  Write("The harvest is over, come and taste it");
  EmailsDbClear(campaign());
  // With the new text the campaign doesn't count as sent before. This makes sure that the later
  // answer for the archive comes from the old text.
  EXPECT_FALSE(WasSentBefore(*workspace));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerChoice(0);
  ask.AnswerText("Beside");
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(archive)) << testing::PrintToString(ask.Asked);
  // Three people have had a later message from the campaign, but this one was sent before, too. So
  // the question before clearing says that it is perhaps the same message.
  EXPECT_EQ(CountOfEarlierMessages(*workspace), 3);
  EXPECT_TRUE(WasSentBefore(*workspace));
  EXPECT_EQ(QuestionBeforeClear(*workspace, nullptr), LocFormat("qsConfirmPerhapsSame", 3));
}

/// Somebody stops a send, corrects a word and sends the rest. Next month's newsletter in the same campaign is another message.
TEST_F(SendSession, ACopyLeavesOutWhoHasTheMessageInAnotherWording) {
  MakeList(4);
  const auto send = [&](const char *text, int most) {
    campaign().Content.SetText(text);
    campaign().ChangePreferences([most](TCampaignPreferences &settings) { settings.MaxCount = most; });
    ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  };
  const auto copy = [&](const char *name, const char *others) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ask.AnswerText(name);
    ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
    workspace->Recipients.InsertLines(-1, {others, {list().GetFieldByContent(ContentKind::Email)}});
  };
  // Seven messages leave before the copy: four, one and two.
  send("Last month", 0);
  EmailsDbClear(campaign());
  std::this_thread::sleep_for(std::chrono::seconds(1)); // the order of sends is known by the second
  send("This mnth", 1);
  send("This month", 2);
  const size_t sent = server.Reached().size();
  // Takes away the limit of the original and adds a fifth person. So the fourth and the fifth are
  // left to write to, while the first three are named.
  copy("Others", "new@x.example");
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(Address(0)), HasSubstr(Address(2)), Not(HasSubstr(Address(3)))));
  EXPECT_EQ(server.Reached().size(), sent + 2) << "the fourth, who only has last month's, and the new one";
  EXPECT_EQ(Send(), "") << "they stay known";
  EXPECT_EQ(server.Reached().size(), sent + 2);

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  EmailsDbClear(campaign());
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr(Address(0))) << "who includes everybody again is told of them, too";
}

/// The first campaign has its older list, with the former addresses.
TEST_F(SendSession, WhomACopyReachesAtANewAddressGetsNothingAtTheFormerOne) {
  ASSERT_NO_FATAL_FAILURE(CopyAfterTheFirstOfFour());
  const int email = list().GetFieldByContent(ContentKind::Email);
  workspace->Recipients.SetCell(list().Get(2), email, "c@new.example");
  workspace->Recipients.SetCell(list().Get(3), email, "gone@new.example");
  server.OnRecipient = [](const std::string &to) { return to == "gone@new.example" ? "550 5.1.1 Unknown" : ""; };
  ask.Answer(Modal::Yes); // to the others only
  Send();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());

  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(Address(2)), Not(HasSubstr(Address(3)))));
  // Reached gives the addresses in alphabetical order, not in the order of the sends: Address(3)
  // got the message last.
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1), Address(3), "c@new.example"));
}

// The list keeps both columns of addresses, and after the first send the other one is made the
// column to write to. None of the new addresses was ever reached, but the rows are the same
// people, so they have to be asked about.
TEST_F(SendSession, WhereAnotherColumnHasTheAddressesNobodyGetsItTwiceUnasked) {
  workspace->Recipients.ImportText(
      "Email\tName\tPrivate\r\na@x.example\tA\ta@home.example\r\nb@x.example\tB\tb@home.example\r\n");
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  TScriptedRecipientDialogs dialogs;
  dialogs.namings = {{"Email", ContentKind::Email}};
  // The scripted dialog lives only in this test, so the usual one is put back once the column was
  // changed.
  TRecipientDialogs *const usual = std::exchange(workspace->Recipients.Dialogs, &dialogs);
  ask.Answer(Modal::Yes); // this column will have the addresses
  ASSERT_TRUE(TRecipientColumns(campaign(), workspace->Recipients, ask)
                  .ColumnProperties(list().Fields().FindByCaption("Private")));
  workspace->Recipients.Dialogs = usual;
  ask.Answer(Modal::Cancel);
  EXPECT_NE(Send(), "OK");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("a@home.example")));
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

/// He was taken off the bounces: his provider had made a mistake.
TEST_F(SendSession, ACopyReachesWhoseMessageCameBack) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  AddMailedBounces(workspace->Folders.Blacklists,
                   {{Address(1), campaign().Preferences.CampaignId, ListDate(), "5.1.1"}}, ListSource::Pop);
  // Another campaign is opened before the bounces change, so the first one can't take notice at
  // once. The copy has to find out by itself.
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Other/")); // the first one isn't told
  workspace->Blacklists.Load();
  TBlacklists::TList &bounces = workspace->Blacklists.Bounces;
  workspace->Blacklists.Reload(bounces);
  EXPECT_EQ(bounces.Edited.DeleteAll([](const TRow &) { return true; }), 1);
  workspace->Blacklists.DirtyWork(bounces, TBlacklists::Question::None);
  ask.AnswerText("Rest");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The second address stands there twice: once for the message that came back, and once for the
  // one from the copy.
  EXPECT_THAT(server.Reached(), testing::ElementsAre(Address(0), Address(1), Address(1), Address(2)));

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Third");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder()));
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), HasSubstr(Address(1)))) << "by now he has it";
}

/// The question itself tells that the text is still last month's.
TEST_F(SendSession, WhoHadAnotherMessageGetsTheNewOne) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("March");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  workspace->Recipients.InsertLines(-1, {"new@x.example", {list().GetFieldByContent(ContentKind::Email)}});
  // This checklist refuses. The question before it was answered, so the copy can be saved with its
  // people left out while nothing has been sent.
  struct : TSendDialogs {
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return false; }
  } checklist;
  TSendDialogs *const others = std::exchange(workspace->Sending.Dialogs, &checklist);
  workspace->Program.CheckList = 1;
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  workspace->Sending.Dialogs = others;
  workspace->Program.CheckList = 0;
  const std::string march = campaign().Folder;
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  // Takes the second reader out of those whom the original has reached. The copy was saved before
  // and still has him marked.
  campaign().Reached.Free(list(), std::vector{Address(1)}); // it was canceled there, say
  workspace->Recipients.EmailsDbMerge({});
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(march));
  // With a limit of 1 the next in the list gets it, and that has to be the freed reader and not
  // the new one behind him.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 1; });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::ElementsAre(Address(0), Address(1), Address(1)));
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::ElementsAre(Address(0), Address(1), Address(1), "new@x.example"));

  TrackingAndEmailsDBClear(campaign()); // the next newsletter in the same campaign
  campaign().Content.SetText("News of March");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const size_t sofar = server.Reached().size();
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The two first readers and the one who was added: all three belong to the copy and were cleared
  // together.
  EXPECT_EQ(server.Reached().size() - sofar, 3u);

  ask.AnswerText("April");
  ASSERT_TRUE(workspace->Campaigns.CreateNewCampaignFromAnotherOne(Folder())) << testing::PrintToString(ask.Asked);
  workspace->Recipients.InsertLines(-1, {"late@x.example", {list().GetFieldByContent(ContentKind::Email)}});
  workspace->Sending.Dialogs = &checklist;
  workspace->Program.CheckList = 1;
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  workspace->Sending.Dialogs = others;
  workspace->Program.CheckList = 0;
  const size_t before = server.Reached().size();
  campaign().Content.SetText("News of April");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The list of this copy comes from the first campaign with two people, and one was added. All
  // three get the new text, although two had been left out for the old one.
  EXPECT_EQ(server.Reached().size() - before, 3u) << "it is new to everybody";
}

// The second reader was reached but freed again in the original. So the copy may write to him and
// must not name him. Afterwards the roles change: he has it from the copy, and the original has to
// name him.
TEST_F(SendSession, ACopyReachesWhomTheOtherCampaignDidNot) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  campaign().Reached.Free(list(), std::vector{Address(1)}); // it came back from there
  workspace->Recipients.EmailsDbMerge({});
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Rest");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), Not(HasSubstr(Address(1))));

  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  workspace->Recipients.InsertLines(-1, {"new@x.example", {list().GetFieldByContent(ContentKind::Email)}});
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), HasSubstr(Address(1))));
  // The second address appears twice, from the original and from the copy. The new one has it
  // once, from the original.
  EXPECT_THAT(server.Reached(), testing::ElementsAre(Address(0), Address(1), Address(1), "new@x.example"));
}

// A reader gets a new address in one copy, and later lists hold both addresses as two rows. The
// test goes through the possible answers, and checks that they are kept for later campaigns.
TEST_F(SendSession, WhoHasAnotherAddressGetsAMessageOnce) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("Latecomers");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  const int email = campaign().Recipients.GetFieldByContent(ContentKind::Email);
  // Changing the cell tells the program that it is the same person. So only the latecomer is new
  // to the copy.
  workspace->Recipients.SetCell(campaign().Recipients.Get(0), email, "new@x.example");
  workspace->Recipients.InsertLines(-1, {"late@x.example", {email}});
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("to the others only"), HasSubstr("new@x.example")));
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre(Address(0), Address(1), "late@x.example"));

  // Next month his new address comes in beside the former one.
  const std::string both = "Email\tName\r\n" + Address(0) + "\tN0\r\nnew@x.example\t\r\n";
  // Yes writes to the new address only, which is one message. No writes to both, which makes two.
  // In the last round nothing is asked any more and both are written to, since No was the last
  // answer.
  for (const int answer : {Modal::Yes, Modal::No, Modal::None}) {
    ask.AnswerText("Month " + std::to_string(answer));
    ask.Answer(Modal::Yes); // nobody counts as having received it
    ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
    ASSERT_EQ(workspace->Recipients.ImportText(both), 2);
    campaign().Content.SetText("News " + std::to_string(answer));
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ask.Asked.clear();
    if (answer != Modal::None) ask.Answer(answer);
    const size_t before = server.Reached().size();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_EQ(server.Reached().size() - before, answer == Modal::Yes ? 1u : 2u);
    EXPECT_EQ(ask.Asked.size(), answer != Modal::None) << "asked once";
    EXPECT_EQ(server.Reached().back(), "new@x.example");
  }

  // He wants it at both.
  ask.AnswerText("Last month");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  ASSERT_EQ(workspace->Recipients.ImportText(both), 2);
  campaign().Content.SetText("Last news");
  const auto stopAfter = [&](int count) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.MaxCount = count; });
  };
  // The limit lets only the first of the two addresses through. The copy with the rest must then
  // name that one as having the message, and not the other, which he wants to be written to as
  // well.
  stopAfter(1);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("Rest");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  stopAfter(0);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), Not(HasSubstr("new@"))));
}

/// A person has said that she is the same.
TEST_F(SendSession, WhoIsCalledByAShortNameGetsTheNextMessageOnceToo) {
  const std::string header = "Vorname;Name;Email;Geburtsdatum\n", former = "Käthe;Minden;k@x.example;02.05.1950\n",
                    present = "Katharina;Minden;new@x.example;02.05.1950\n";
  workspace->Recipients.ReplaceWith(RecipientsTextImport(header + former, "may.csv"));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::Yes); // not again
  workspace->Recipients.Complete(RecipientsTextImport(header + present, "web.csv"));
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("new@x.example (k@x.example)")));
  // The added row counts as reached, too, though nothing was sent to its address.
  EXPECT_EQ(campaign().SentCount(), 2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("June");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs()) << testing::PrintToString(ask.Asked);
  workspace->Recipients.ReplaceWith(RecipientsTextImport(header + former + present, "june.csv"));
  campaign().Content.SetText("News of June");
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("k@x.example", "new@x.example"));
}

/// The file that was added has them beside each other, and a couple shares a customer number.
TEST_F(SendSession, WhoseTwoAddressesCameTogetherIsAskedAbout) {
  const std::string header = "Kundennummer;Email;Vorname;Name\n", eva = "5;eva@x.example;Eva;Weber\n",
                    couple = "7;max@x.example;Max;Kern\n7;mia@x.example;Mia;Kern\n";
  workspace->Recipients.ReplaceWith(RecipientsTextImport(header + eva + couple, "may.csv"));
  workspace->Recipients.Complete(RecipientsTextImport(header + "5;new@x.example;Eva;Weber\n" + eva, "june.csv"));
  // Deletes the first of the two rows with the former address, so the one that came with the
  // second file is the one that stays.
  list().Get(0).SetFlag(RowFlag::ToDelete, true); // the later copy stays
  list().Rows().PackToDelete();
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("new@x.example (eva@x.example)"), Not(HasSubstr("mia@")))));
  const auto reached = testing::UnorderedElementsAre("new@x.example", "max@x.example", "mia@x.example");
  EXPECT_THAT(server.Reached(), reached);

  // She has it when the next list brings both again, and one more.
  workspace->Recipients.Complete(
      RecipientsTextImport(header + "5;third@x.example;Eva;Weber\n5;new@x.example;Eva;Weber\n", "july.csv"));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("third@x.example"));
  // Each row counts as reached: the new address by the message, and the others because they are
  // hers.
  EXPECT_EQ(campaign().SentCount(), list().GetCount());

  // Nobody has seen these before.
  ask.Answer(Modal::No); // the former people needn't keep it
  // The numbers 8 and 0008 are one number, and the names are the same. The one message goes to the
  // later of the two rows, so four people have one in the end.
  workspace->Recipients.ReplaceWith(
      RecipientsTextImport(header + "8;ida@x.example;Ida;Kurz\n0008;kurz@x.example;Ida;Kurz\n", "august.csv"));
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("kurz@x.example (ida@x.example)")));
  EXPECT_THAT(server.Reached(), AllOf(SizeIs(4), Contains("kurz@x.example")));
}

/// A database brings the other address back before each send.
TEST_F(SendSession, WhoHasItAtTheAddressThatWasChosenGetsNothingAtTheOther) {
  const std::string header = "Kundennummer;Email;Vorname;Name\n", own = "5;eva@x.example;Eva;Weber\n",
                    other = "5;new@x.example;Eva;Weber\n";
  // Puts a row below the list without the import, which would ask or compare. The fields are set
  // in the order of the columns, and the key that belongs to the address is written beside it.
  const auto add = [&](const std::string &text) {
    const TRow row = list().AddLine("");
    int field = 0;
    for (const std::string &value : ParseTokens(text, ";\n")) row.SetField(field++, value);
    row.SetField(list().GetFieldByContent(ContentKind::Md5), KeyOfAddress(row.GetField(1), list()));
  };
  workspace->Recipients.ReplaceWith(RecipientsTextImport(header + own + other, "may.csv"));
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("new@x.example"));
  for (const char *latecomer : {"6;ida@x.example;Ida;Kurz\n", "7;max@x.example;Max;Kern\n"}) {
    // Each round adds her former address once more and one new person. The new person is the only
    // one who gets something.
    add(own);
    add(latecomer);
    ask.Asked.clear();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, SizeIs(0)) << "it was answered";
  }
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre("new@x.example", "ida@x.example", "max@x.example"));
  // This is a second address of someone who has just got it, and nobody was asked about it yet. So
  // a question comes, and only the other new person is written to.
  add("6;kurz@x.example;Ida;Kurz\n");
  add("8;jan@x.example;Jan;Stein\n");
  ask.Answer(Modal::Yes); // to the others only
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked.back(), HasSubstr("kurz@x.example"));
  EXPECT_THAT(server.Reached(), AllOf(SizeIs(4), Contains("jan@x.example")));
}

/// She has married, and is called by a short name. Her former row came with a file, and stays.
TEST_F(SendSession, WhomADatabaseCallsOtherwiseIsAskedAboutBesideHerFormerRow) {
  const auto people = [](const std::string &dora) {
    std::string text = "Customer_no\tEmail\tFirst_name\tName\tStreet\n" + dora;
    for (const std::string i : {"1", "2", "3", "4"})
      text += "70" + i + "\tp" + i + "@x.example\tAnna" + i + "\tStein" + i + "\tWeg " + i + "\n";
    return text;
  };
  TFetchedTable table;
  const std::string dora = "709\tdora@x.example\tDora\tHill\tGasse 12\n";
  table.People.LoadFromText(people(dora));
  // Each column of the table is assigned to the column of the same name, so the refresh can fill
  // the rows without a person.
  for (const TFieldDef &field : table.People.Fields()) table.Infos.Mapping.push_back({field.FName, {field.FName}});
  workspace->Recipients.ImportText(people(dora));
  table.Infos.List = "Recipients.txt";
  workspace->Recipients.Complete({.List = table.People, .Refresh = table.Infos});
  table.People.LoadFromText(people("709\tnew@x.example\tDee\tWeiss\tGasse 12\n"));
  workspace->Recipients.Refresh({table});
  // Otherwise the send would first fetch the table again from its source.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.AutoUpdate.clear(); }); // no server here
  campaign().Content.SetText("Hello");
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Hello"; });
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("new@x.example (dora@x.example)")));
  EXPECT_THAT(server.Reached(), AllOf(SizeIs(5), Contains("new@x.example")));
}

// The name is the same, but the customer number, the telephone and the town differ. That must be
// enough to send without a question, whether the former row stays in the list or not, and whatever
// the column of numbers is called. Two messages in each of three cases make six.
TEST_F(SendSession, NamesakesWithOtherNumbersAreOthers) {
  struct {
    std::string number, name;
    bool stays;
  } const cases[] = {
      {"Kundennummer", "Ida;Kurz", true}, {"Kundennummer", "Max;Kern", false}, {"Nr.", "Eva;Weber", true}};
  for (const auto &[number, name, stays] : cases) {
    // The first names have three letters, so the family name begins at position 4, behind the
    // semicolon. It serves as the part before "@".
    const std::string header = number + ";Email;Vorname;Name;Telefon;Ort\n", address = name.substr(4) + "@x.example",
                      former = "1;" + address + ";" + name + ";0301;Kiel\n";
    workspace->Recipients.ReplaceWith(RecipientsTextImport(header + former, "may.csv"));
    ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    if (stays) ask.Answer(Modal::Yes); // who has it keeps it
    workspace->Recipients.ReplaceWith(RecipientsTextImport(
        header + (stays ? former : "") + "7;new." + address + ";" + name + ";0401;Jena\n", "june.csv"));
    ask.Asked.clear();
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, SizeIs(0));
  }
  EXPECT_THAT(server.Reached(), SizeIs(6));
}

// Both readers come back with other addresses and towns, and the person answers for each of them:
// the first row is ticked, the second isn't. The ticked one and the new reader get the message, so
// with the first two there are four.
TEST_F(SendSession, WhoHasItAtAnotherAddressIsNamedInTheHistory) {
  const std::string header = "Email;Vorname;Name;Ort\n";
  workspace->Recipients.ReplaceWith(
      RecipientsTextImport(header + "ida@x.example;Ida;Kurz;Kiel\nmax@x.example;Max;Kern;Bonn\n", "may.csv"));
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  workspace->Recipients.ReplaceWith(RecipientsTextImport(
      header + "kurz@y.example;Ida;Kurz;Jena\nkern@y.example;Max;Kern;Hof\neva@x.example;Eva;Weber;Ulm\n", "june.csv"));
  ask.Answer(Modal::Abort); // the third button
  ask.AnswerTicks(std::vector{true, false});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  EXPECT_THAT((std::vector{ask.Ticks.rows[0].remark, ask.Ticks.rows[1].remark}),
              testing::UnorderedElementsAre("Ida Kurz", "Max Kern"));
  // The order of the rows isn't fixed, so the address that has to be left out is read from the
  // question itself.
  const std::string leftOut = ask.Ticks.rows[1].name;
  EXPECT_THAT(server.Reached(), AllOf(SizeIs(4), Not(Contains(leftOut))));
  EXPECT_TRUE(std::ranges::any_of(campaign().History.Nodes, [&](const THistoryNode &node) {
    return node.Text.find(leftOut) != std::string::npos;
  }));
}

/// One of the former addresses is the father's.
TEST_F(SendSession, OfSeveralWithTwoAddressesEachIsAnsweredFor) {
  MakeList(2);
  TMovedPeople moved;
  for (const int i : {0, 1}) {
    const std::string address = "new" + std::to_string(i) + "@x.example";
    workspace->Recipients.InsertLines(-1, {address, {list().GetFieldByContent(ContentKind::Email)}});
    // Says that the former address has moved to the new one, as if that had been learned in an
    // earlier campaign.
    moved.emplace(KeyOfPerson(Address(i)), address);
  }
  KeepMoved(workspace->Folders.Blacklists, moved);
  ask.Answer(Modal::Abort); // the third button
  ask.AnswerTicks(std::vector{true, false});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  EXPECT_THAT(server.Reached(),
              testing::UnorderedElementsAre("new0@x.example", "new1@x.example", ask.Ticks.rows[0].text));
}

/// Several lists were added to each other. Her father stays at her first address.
TEST_F(SendSession, WhoHasMovedTakesAllThatIsKnownOfHimAlong) {
  ASSERT_EQ(workspace->Recipients.ImportText("Email\tFirst name\tName\tTown\tBirthday\tNote\tShop\n"
                                             "carla@old.example\tCarla\tDiaz\tKiel\t1982-04-05\twheelchair\t\n"
                                             "carla@old.example\tCarla\tDiaz\tBonn\t\tVIP\t\n"
                                             "carla@old.example\tBruno\tDiaz\t\t\t\t\n"
                                             "carla@next.example\tCarla\tDiaz\t\t\t\tSouth\n"
                                             "carla@new.example\tCarla\tVega\tUlm\t\t\t\n"),
            5);
  KeepMoved(workspace->Folders.Blacklists, {{KeyOfPerson("carla@old.example"), "carla@next.example"},
                                            {KeyOfPerson("carla@next.example"), "carla@new.example"}});
  ask.Answer(Modal::Yes); // to the new one
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre("carla@old.example", "carla@new.example"));
  ASSERT_EQ(list().GetCount(), 2);
  const auto valuesOf = [&](int row) {
    std::string values;
    for (const char *column : {"Name", "Town", "Birthday", "Note", "Shop"})
      values.append(list().Get(row).GetField(list().Fields().FindByCaption(column))).append("|");
    return values;
  };
  EXPECT_EQ(valuesOf(0), "Diaz|||||");
  // The family name and the town come from her newest row. The birthday, the note and the shop are
  // empty there, and are filled from the former rows. Where two of those have a note, the later
  // one is kept.
  EXPECT_EQ(valuesOf(1), "Vega|Ulm|1982-04-05|VIP|South|");
}

/// The line "Unsubscribe" comes into one of them only when that is sent, or a link gets to unsubscribe then.
TEST_F(SendSession, TwoCopiesOfADraftAreOneMessage) {
  // Answers the saving of links with a number, and everything else with an account that may track.
  // All addresses in the account lead back to this server, so it can only be filled in while the
  // request is answered.
  TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    const std::string at = service.Address("/qv");
    connection.Send(TRawServer::Ok(request.starts_with("POST /qv/ev")
                                       ? "LinksList Saved\r\nID=c1\r\n"
                                       : EncodeURLBase64("|COK|CanTrack=1|CampaignID=c1|st=5|HitUrl=" + at +
                                                             "/ev?|UsbUrl=" + at + "/ub?|RealHitUrl=" + at +
                                                             "/ev?|RealUsbUrl=" + at + "/ub?|GetUrl=" + at + "/ev?|",
                                                         false)));
  });
  TLocalServers::AllowInTests(service.Address());
  services.Addresses["~qvservice"] = service.Address("/qv/account");
  services.ApplyCheatsHosts();
  MakeList(2);
  const std::string picture = CopyFile2Campaign(Folder(), "a.png", "picture");
  campaign().Content.BeginText(); // made from the HTML, and again with the line
  campaign().Content.SetSource("<html><body><p>Hello</p><img src=\"" + FileUrl(picture) +
                               "\"><a href=\"http://shop.example/bye?who={Email}\">Unsubscribe</a></body></html>");
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Summer");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  ask.Answer(Modal::Yes); // by this link
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_THAT(server.Mails(), SizeIs(2));
  EXPECT_THAT(server.Mails()[0].Text, HasSubstr("Unsubscribe"));
  // Runs a send that ends in a question, and gives the text expected in it. The send has to happen
  // before the last question is compared, so this call stands inside the matcher.
  const auto isAsked = [&] {
    ask.Answer(Modal::Yes); // the same for this one
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "");
    return HasSubstr("exactly this message");
  };
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  // A new identity takes away the tie between the two campaigns, so only the content can show that
  // it is the same message.
  campaign().Id = NewRecordId(); // a file manager has copied a folder that had none yet
  EXPECT_THAT(ask.Asked.back(), AllOf(isAsked(), HasSubstr(Address(0)), HasSubstr(Address(1))));

  // Without tracking, people unsubscribe by mail.
  campaign().Content.SetSource("<html><body><p>In autumn we have apples, pears and nuts from the garden.</p>"
                               "<a href=\"http://shop.example/\">Shop</a></body></html>");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerText("Autumn");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  // Nothing listens at this port, so the service can't be used and the message leaves untracked.
  // The two answers belong to the line for unsubscribing and to the missing service.
  services.Addresses["~qvservice"] = "http://127.0.0.1:1/";
  services.ApplyCheatsHosts();
  ask.Answer(Modal::Yes); // the line is added
  ask.Answer(Modal::Yes); // without tracking
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const TMailServer::TMail sent = server.Mails().back();
  EXPECT_THAT(Replace(sent.Text, "=\r\n", ""),
              HasSubstr("stop%20sending%20messages%20to%20" + Replace(sent.Recipients[0], "@", "%40")));
  // Takes the 80 characters from the start of the header, enough to hold one identifier, which
  // must prove itself with the keys of this company and the address of the reader.
  const std::vector<std::string> ids = QuotedMessageIds(sent.Text.substr(sent.Text.find("Message-ID: "), 80));
  ASSERT_THAT(ids, SizeIs(1));
  EXPECT_TRUE(IsProven(ids[0], CompanyKeys(workspace->Folders.Blacklists), lowercaseStringToMd5(sent.Recipients[0])))
      << "else whoever answers \"unsubscribe\" is doubted";
  ask.Answer(Modal::Yes); // we have made it
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  ask.Answer(Modal::Yes); // nobody has unsubscribed by mail since
  EXPECT_THAT(ask.Asked.back(), isAsked());
}

// The keys that are passed on name who stays marked: the first reader keeps his "1", and the
// others are included again. This has to survive saving and opening.
TEST_F(SendSession, OnlyTheOthersAreIncludedAgainAndStaySo) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string key = KeyOfAddress(Address(0), list());
  EmailsDbClear(campaign(), {&key, 1});
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  EXPECT_THAT(SentFlags(), ElementsAre("1", ""));
}

/// Who came with an archive is reached, and its message isn't known here.
TEST_F(SendSession, WhoMayHaveTheMessageIsNoneOfTheOthers) {
  MakeList(4);
  campaign().Reached.Reach(list(), std::vector{Address(0)});
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 1; });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(AddressesOf(list(), WhoHasThisMessage(*workspace)), IsEmpty()) << "all who were reached may have it";
  campaign().Content.SetText("Corrected");
  EXPECT_THAT(AddressesOf(list(), WhoHasThisMessage(*workspace)), IsEmpty()) << "nobody is known to have it";
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(AddressesOf(list(), WhoHasThisMessage(*workspace)), ElementsAre(Address(0), Address(2)));
}

// Compares the order with the mails that arrive. The list of the order is written down when the
// check is over, before the waiting begins, and has to match what leaves in content, people and
// sequence.
TEST_F(SendSession, WhatWasCheckedIsWhatLeaves) {
  WriteFile(workspace->Folders.Blacklists + "DefaultEmails.dbe", "Email\r\na1@x.example\r\n");
  MakeList(4);
  std::string order;
  QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [&](SendStage stage) {
    if (stage == SendStage::Registering) order = Text(workspace->Sending.Order());
    // While the send waits, four rows come in: a blocked address, a good one, one that is no
    // address, and a second spelling of a person who is in the order. Only the good one may be
    // added to the send.
    if (stage != SendStage::Waiting) return;
    // Whoever reaches the list while the send waits for its hour is checked too.
    for (const char *late : {"a1@x.example\tN1", "a4@x.example\tN4", "nobody\tN5", "A2@x.example\tN2"})
      list().AddLine(late);
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 1)), "OK") << testing::PrintToString(ask.Asked);
  // The blocked person is no part of the order, so it is 3 of 3 and not 3 of 4.
  EXPECT_EQ(order, "Message: Hello {Name}\nSubject: News for {Name}\nTo: a0@x.example\nTo: a2@x.example\n"
                   "To: a3@x.example\nPeople: 3 of 3\n");
  std::string left;
  for (const TMailServer::TMail &mail : server.Mails()) {
    // The digit in the address gives the name of that row, so each mail is checked against the
    // right person.
    const std::string name = "N" + mail.Recipients.at(0).substr(1, 1);
    EXPECT_THAT(mail.Text, AllOf(HasSubstr("Subject: News for " + name), HasSubstr("Hello " + name)));
    left += "To: " + mail.Recipients.at(0) + "\n";
  }
  // Up to the latecomer the mails have to be the people of the order, in the same sequence.
  EXPECT_THAT(order, HasSubstr("\n" + left.substr(0, left.find("To: a4")) + "People")) << "everybody of the order";
  EXPECT_THAT(left, testing::EndsWith("To: a3@x.example\nTo: a4@x.example\n"));
}

// The "ł" doesn't exist in the chosen charset. The person agrees to the change, and the campaign
// itself has to be set to UTF-8, so that the next send has it, too.
TEST_F(SendSession, AMessageThatNeedsAnotherCharsetLeavesInIt) {
  MakeList(2);
  campaign().Content.SetProjectCharset("iso-8859-1");
  campaign().Content.SetSource("<meta charset=iso-8859-1>Hello łukasz");
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(campaign().Content.GetProjectCharset(), "UTF-8");
  EXPECT_THAT(server.Reached(), SizeIs(2));
}

/// Nobody is there to make room, and the program ends.
TEST_F(SendSession, AFullDiskStillHasAPlaceForTheHistory) {
  const std::string campaigns = disk / "CampaignPath", copy = disk / "copy";
  std::string people = "Email\tName\tNote\r\n";
  for (int i = 0; i < 3000; ++i) people += Address(i) + "\tN\t" + std::string(500, 'x') + "\r\n";
  ASSERT_EQ(workspace->Recipients.ImportText(people), 3000);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  std::filesystem::copy(campaigns, copy, std::filesystem::copy_options::recursive);
  // Mounting needs rights that not each computer gives, so the test is skipped without them.
  if (mount("tmpfs", campaigns.c_str(), "tmpfs", 0, "size=8m") != 0) GTEST_SKIP() << "may not mount";
  // Takes the disk away when the test ends, also after a failed ASSERT. It does so before the
  // fixture deletes its temporary folder.
  const struct TMounted {
    const std::string &place;
    ~TMounted() { umount2(place.c_str(), MNT_DETACH); }
  } mounted{campaigns};
  std::filesystem::copy(copy, campaigns, std::filesystem::copy_options::recursive);
  ASSERT_TRUE(workspace->Campaigns.Open(Folder()));
  server.OnRecipient = [&](const std::string &address) {
    // The file is as large as the whole disk, so nothing is left free whatever lies there.
    if (address == Address(1)) std::ofstream(campaigns + "/film") << std::string(8 << 20, 'x');
    return "";
  };
  EXPECT_THAT(Send(), HasSubstr("The disk is full"));
  EXPECT_THAT(ask.Asked, SizeIs(2)) << "the import, and why the send has stopped";
  const size_t reached = server.Reached().size();
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::History), HasSubstr(std::to_string(reached) + " messages sent"));
  EXPECT_FALSE(campaign().IsDirty());
}

// The plain case: each row gets a message with its own name in the subject and the text. The
// marks, the numbers, the journal and the history tell the same, and are stored without a save.
// The file of people received so far is gone when the send has ended well.
TEST_F(SendSession, EverybodyGetsTheirOwnMessageOnce) {
  MakeList(5);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1), Address(2), Address(3), Address(4)));
  EXPECT_THAT(server.Mails().at(3).Text, AllOf(HasSubstr("Subject: News for N3"), HasSubstr("Hello N3")));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_EQ(campaign().Preferences.SendCount, 5);
  EXPECT_EQ(campaign().Preferences.SessionCount, 1);
  EXPECT_FALSE(campaign().IsDirty()) << "what the send has changed is stored";
  EXPECT_FALSE(FileExists(Folder() + CampaignFile::Received));
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::Journal), HasSubstr("\"a3@x.example\",\"News for N3\",\"OK\""));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("5 messages sent"));

  // A second send finds no row without a mark, and ends with an empty status.
  EXPECT_EQ(Send(), "") << "nobody is left";
  EXPECT_THAT(server.Mails(), SizeIs(5));
}

// An address without a full domain is refused, since no bounce could reach it. A sender of only a
// space counts as empty, and the address in the header is used for this send. The setting itself
// keeps the space.
TEST_F(SendSession, AnEmptySenderIsTheAddressThatRecipientsSeeAndAWrongOneIsRefused) {
  MakeList(1);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Smtp.Sender = "shop@example"; });
  EXPECT_EQ(Send(), "") << "bounces would come back to nobody";
  EXPECT_EQ(ask.Asked.back(), Loc("qsCheckServerSender"));
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Smtp.Sender = " "; });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(MailServerOf(campaign()).Sender, "shop@example.org");
  EXPECT_EQ(campaign().Preferences.Smtp.Sender, " ") << "nobody has chosen it";
}

// Fields that no column fills would leave as they are, so the person is asked. The date is known
// to the program and braces with a style are no field, so neither is named.
TEST_F(SendSession, FieldsThatNobodyHasLeaveOnlyWhenThePersonWantsIt) {
  MakeList(2);
  campaign().Content.SetText("Dear {First name}, {Name}, {$date}, p {color: red}");
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(": {First name}.")));
  EXPECT_THAT(windows.Places, SizeIs(1));
  // A brace that isn't closed counts as well, and it stands in the header, so the person is led
  // there before the text.
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "{Name, our news"; });
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr(": {Name, {First name}."));
  EXPECT_EQ(windows.Places.back(), SendPlace::Header);
  EXPECT_THAT(server.Mails(), IsEmpty());
  // A name that is nearly that of a column is told together with the column that was perhaps
  // meant.
  campaign().Content.SetText("Dear {na-me}");
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("{na-me} (perhaps {Name})"));
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(2));
}

// The text has no condition, so nobody would see it. The question names it and leads to the page
// for such texts, and nothing leaves after No.
TEST_F(SendSession, ATextForSomeWithoutReadersLeavesOnlyWhenThePersonWantsIt) {
  MakeList(2);
  campaign().References.AddReference("Lyon");
  campaign().References.AddContentReference("Lyon", "c", "text", false);
  campaign().Content.SetText("{ref_Lyon}");
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(": Lyon.")));
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::TextsForSome));
  EXPECT_THAT(server.Mails(), IsEmpty());
}

// No field of a recipient stands in the message and the header has a fixed address, so one mail
// can carry many recipients. 250 people become mails for 100, 100 and 50. Each of them is still
// marked.
TEST_F(SendSession, OneMessageServesAHundredWhenItIsTheSameForAll) {
  MakeList(250);
  campaign().Content.SetText("Hello");
  campaign().Content.Change([](TMessageRecords &message) {
    message.HeaderUse.To = true;
    message.HeaderInfos.ToMail = "readers@example.org";
    message.HeaderInfos.Subject = "News";
  });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const auto mails = server.Mails();
  ASSERT_THAT(mails, SizeIs(3));
  EXPECT_THAT((std::vector{mails[0].Recipients.size(), mails[1].Recipients.size(), mails[2].Recipients.size()}),
              ElementsAre(100, 100, 50));
  EXPECT_THAT(SentFlags(), Each("1"));
}

// The number that readers can see is that of the send they belong to: 4 for the first part and 3
// for the rest, and not the 7 of the whole list.
TEST_F(SendSession, SendsNoMoreThanTheLimitAndGoesOnNextTime) {
  MakeList(7);
  campaign().Content.SetText("One of {$RecipientCount}");
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.MaxCount = 4; });
  EXPECT_EQ(workspace->Sending.CalcDest().Send, 4);
  EXPECT_EQ(Send(), "OK");
  EXPECT_FALSE(campaign().Seen.AreTouched(Folder())) << "what the send has written is nobody else's";
  EXPECT_THAT(server.Mails(), SizeIs(4));
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Mails().front().Text, HasSubstr("One of 4"));
  EXPECT_THAT(server.Mails().back().Text, HasSubstr("One of 3"));
  const std::vector<std::string> reached = server.Reached();
  EXPECT_THAT(reached, SizeIs(7));
  // The set drops repeated addresses, so 7 in both counts means that nobody got it twice.
  EXPECT_EQ(std::set<std::string>(reached.begin(), reached.end()).size(), 7U);
}

// The second spelling of the first address is marked as sent, in a later row. So the first row,
// which has no mark, must not be written to either. One row of the pair goes as a duplicate, and
// the row without a valid address stays in the list.
TEST_F(SendSession, ListsDuplicatesAndReachedPeopleAreLeftOut) {
  WriteFile(workspace->Folders.Blacklists + "DefaultEmails.dbe", "Email\r\na1@x.example\r\n");
  EXPECT_EQ(workspace->Recipients.ImportText("Email\tName\r\na0@x.example\tA\r\nA0@X.example\tagain\r\n"
                                             "a2@x.example\tB\r\na3@x.example\tC\r\nnobody\tD\r\n"),
            5);
  const int sent = list().GetFieldByContent(ContentKind::Sent);
  campaign().Reached.SetState(list().Get(1), SentState::Sent); // below the unsent row of the same address
  ASSERT_GE(sent, 0);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a2@x.example", "a3@x.example"));
  EXPECT_EQ(list().GetCount(), 4) << "the duplicate that wasn't sent to is gone";
  EXPECT_EQ(workspace->Sending.View().Faults.Duplicates, 1);
  EXPECT_EQ(workspace->Sending.View().Faults.Invalid, 1);
}

// Two people, one of them blocked, stand there with two rows each. The second rows make two
// duplicates. All() gives 1, the one person who really gets nothing, since the other is written
// to.
TEST_F(SendSession, WhoStandsInTheListTwiceIsLeftOutOnceOrNotAtAll) {
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {"no@x.example"});
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tA\r\na@x.example\tagain\r\n"
                                   "no@x.example\tB\r\nno@x.example\tagain\r\n");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example"));
  EXPECT_EQ(workspace->Sending.View().Faults.All(), 1) << "as people see it beside the progress";
  EXPECT_EQ(workspace->Sending.View().Faults.Duplicates, 2);
}

// "Unsubscribed" beside an address holds also when a shop's orders bring the plain one.
TEST_F(SendSession, ANoteBesideAnAddressHoldsForAllItsRows) {
  ask.LeavesTicks = true;
  workspace->Recipients.ImportText("Email\tName\r\ndave@x.example - unsubscribed 3/4/2025\tDave\r\na@x.example\tAnn\r\n"
                                   "leo@x.example, leo.roy@x.example\tLeo\r\nBAJA rosa@x.example\tRosa\r\n"
                                   "petra@x.example; petra.privat@x.example – abgemeldet\tPetra\r\n");
  workspace->Recipients.Complete(
      RecipientsTextImport("Email\tName\r\nDave@x.example\tDave Lee\r\nleo@x.example\tLeo\r\n"
                           "b@x.example\tBob\r\nrosa@x.example\tRosa\r\npetra.privat@x.example\tPetra\r\n",
                           "orders"));
  // The three people with a note and their plain rows are marked, which makes six.
  EXPECT_EQ(list().GetFlagCount(RowFlag::Marked), 6) << "who deletes the note deletes the other row with it";
  for (const auto act : {Modal::Yes, Modal::Yes}) ask.Answer(act);
  workspace->Recipients.OfferToClean();
  EXPECT_EQ(list().GetCount(), 9) << "the notes stay";
  // The three without a note: two who stand there once, and the one with two addresses in his
  // cell.
  EXPECT_EQ(workspace->Sending.CalcDest().Send, 3);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example", "b@x.example", "leo@x.example"));
  EXPECT_THAT(TUnaddressed(list(), {}).Text(), HasSubstr("Dave Lee (dave@x.example - unsubscribed 3/4/2025)"));

  // The note is taken out of the cell, so the person is asked whether it still holds. The tick is
  // taken away, and he gets the message as the fourth.
  list().Get(0).SetField(list().GetFieldByContent(ContentKind::Email), "dave@x.example");
  ask.AnswerTicks(std::vector<bool>{false}); // "unsubscribed 3/4/2025" no longer stands there
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), SizeIs(4)) << "the person has decided";
}

/// Its keys are somebody else's, and anybody can make them.
TEST_F(SendSession, AForeignListSaysNothingOfOtherPeople) {
  campaign().Content.SetText("{MD5}");
  const auto keyOf = [&](const std::string &address) { return KeyOfAddress(address, list()); };
  const std::string foreign =
      "Email\tName\tEnvoyé\tMD5\r\nx0@x.example\tX\t1\t" + keyOf(Address(0)) + "\r\ny0@x.example\tY\t\t\r\n";
  ask.Answer(Modal::No); // who has received a campaign isn't written to
  workspace->Recipients.ImportText(foreign);
  workspace->Recipients.Complete(RecipientsTextImport("Email\tName\r\n" + Address(0) + "\tA\r\n", "own"));
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), "y0@x.example"));

  // Now he has it. Someone who has only mended his address says so, but his key opens his links.
  ask.Answer(Modal::Yes); // who has it keeps it
  workspace->Recipients.ImportText(foreign);
  const int md5 = list().GetFieldByContent(ContentKind::Md5);
  // The row keeps the key that came with the file. In the mail, however, stands the one that
  // belongs to its own address, as the last check shows.
  EXPECT_EQ(list().Get(0).GetField(md5), keyOf(Address(0)));
  EmailsDbClear(campaign());
  ask.Answer(Modal::Yes); // both have it, he at his other address
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // Two messages from the first send and two from this one, the first of which goes to the row
  // with the foreign key.
  ASSERT_THAT(server.Mails(), SizeIs(4));
  EXPECT_EQ(server.Mails()[2].Recipients[0], "x0@x.example");
  EXPECT_THAT(server.Mails()[2].Text, HasSubstr(keyOf("x0@x.example")));
}

// The second file brings a corrected name for a person who was reached, and one new person. The
// row is corrected in place, and its mark stays, so only the new one gets a message.
TEST_F(SendSession, CorrectionsOfPeopleWhoWereReachedStay) {
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tLe Gof\r\n");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  workspace->Recipients.Complete(
      RecipientsTextImport("Email\tName\r\na@x.example\tLe Goff\r\nb@x.example\tRoy\r\n", "new"));
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example", "b@x.example"));
  EXPECT_THAT(SentFlags(), ElementsAre("1", "1"));
  EXPECT_EQ(list().Get(0).GetField(list().Fields().FindByCaption("Name")), "Le Goff");
}

// The checks take one blocked person and one duplicate out. When the send doesn't happen, the
// person decides whether they stay deleted. Only then, or after a real send, does the history name
// them, with the values of all their columns.
TEST_F(SendSession, WhoIsDeletedByASendIsNamedWithAllHisValues) {
  WriteFile(workspace->Folders.Blacklists + "DefaultEmails.dbe", "Email\r\nno@x.example\r\n");
  const std::string people = "Email\tName\tNotes\r\nfamily@x.example\tAnna Grey\tC-1, likes tea\r\n"
                             "family@x.example\tBert Grey\tC-2\r\nno@x.example\tCarl\tC-3\r\n";
  const std::string named = "\t\t\t1 blocked recipient\r\n\t\t\t\tno@x.example, Carl, C-3\r\n"
                            "\t\t\t1 duplicate\r\n\t\t\t\tfamily@x.example, ";
  workspace->Recipients.ImportText(people);
  struct : TSendDialogs {
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return false; }
  } checklist;
  workspace->Sending.Dialogs = &checklist;
  workspace->Program.CheckList = 1;
  // Nothing may be left of the deletion: the three rows are back, and neither the history nor the
  // file of deleted people knows of it.
  ask.Answer(Modal::Cancel); // they are put back
  EXPECT_NE(Send(), "OK");
  EXPECT_EQ(list().GetCount(), 3);
  EXPECT_THAT(campaign().History.ToText(), Not(HasSubstr("Carl")));
  EXPECT_THAT(DeletedPeople(Folder()), IsEmpty());
  ask.Answer(Modal::Yes); // they stay deleted
  EXPECT_NE(Send(), "OK");
  EXPECT_EQ(list().GetCount(), 1);
  EXPECT_THAT(campaign().History.ToText(), HasSubstr(named));
  campaign().History = {};
  workspace->Recipients.ImportText(people);

  workspace->Program.CheckList = 0;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("family@x.example"));
  EXPECT_EQ(list().GetCount(), 1);
  // Which of the two rows of a pair stays isn't fixed, so the expected line is chosen by the name
  // that is still in the list.
  const std::string stays(list().Get(0).GetField(1));
  const std::string other = stays == "Bert Grey" ? "Anna Grey, C-1, likes tea\r\n" : "Bert Grey, C-2\r\n";
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::History), HasSubstr(named + other));
}

// Rows with a broken address or only a name stay, so that somebody can correct them. The inserted
// row has no value at all and goes. The number that readers see counts the two with an address.
TEST_F(SendSession, WhoHasNoValidAddressStaysInTheListAndGetsTheMessageOnceItIsCorrected) {
  workspace->Recipients.ImportText("Email\tFirst name\tName\r\na0@x.example\tAnn\tLee\r\n"
                                   "birgit.x.example\tBirgit\tBehr\r\n\tCarl\tCole\r\na3@x.example\tDora\tDean\r\n");
  list().InsertLine(1, "");
  campaign().Content.SetText("One of {$RecipientCount}");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a3@x.example"));
  EXPECT_THAT(server.Mails().front().Text, HasSubstr("One of 2"));
  EXPECT_THAT(SentFlags(), ElementsAre("1", "", "", "1")) << "only the row without any value is gone";
  EXPECT_THAT(campaign().History.ToText(),
              HasSubstr("2 recipients without a valid address\r\n\t\t\t\tBirgit Behr (birgit.x.example)\r\n"
                        "\t\t\t\tCarl Cole\r\n"));

  ask.Answer(Modal::Ok);
  EXPECT_NE(Send(), "OK") << "nobody is left";
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Birgit Behr (birgit.x.example), Carl Cole"));
  // Says that the address belongs to another person than the row had before, so he isn't compared
  // with anybody who was reached. He alone gets the next send.
  SetAddress(campaign().Reached, list(), list().Get(1), "birgit@x.example", PersonOfRow::Another);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a0@x.example", "a3@x.example", "birgit@x.example"));
}

// One address comes back in a folder of mails and another is reported by the service for
// complaints. Both are collected before the send, which then leaves out these two and counts each
// under its own reason.
TEST_F(SendSession, WhoBouncedOrComplainedIsLeftOutOnceThatIsCollected) {
  MakeList(4);
  ForcePath(disk / "returned/");
  WriteFile(disk / "returned/1.eml", "From: MAILER-DAEMON@x.example\r\nTo: me@firm.example\r\n"
                                     "Subject: Undelivered Mail Returned to Sender\r\n\r\n<" +
                                         Address(1) + ">: 550 5.1.1 User unknown\r\nFrom: me@firm.example\r\n");
  // Gives the same single complaint to each request, about the third person.
  TRawServer complaints(TRawServer::Ok("1\r\n" + Address(2) + "\tr-1\t20240102\t2\r\n"));
  services.Addresses["~abuseswebservice"] = complaints.Address("/abuses?a=%s&t=%s");
  services.ApplyCheatsHosts();
  int found = 0, ended = 0;
  const auto collected = [&](TBouncesResults &results) {
    EXPECT_EQ(results.Error, "");
    found += results.Found;
    ++ended;
  };
  TCollections &collections = workspace->Collections;
  ask.Answer(Modal::Yes); // it quotes none of the messages, and the person knows the address
  ASSERT_TRUE(collections.UpdateBounces({.MessageFolder = disk / "returned/"}, {.OnEnd = collected}));
  ASSERT_TRUE(collections.UpdateAbuses({.OnEnd = collected}));
  // Both collections run at the same time, so the count of endings tells when the two are through.
  ASSERT_TRUE(WaitUntil([&] { return ended == 2; }));
  ASSERT_EQ(found, 2);

  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(3)));
  EXPECT_EQ(workspace->Sending.View().Faults.Bounces, 1);
  EXPECT_EQ(workspace->Sending.View().Faults.Abuses, 1);

  // The first reader bounces afterwards, in another campaign. His mark stays "1", because this
  // message did reach him, while the bounce and the complaint have "2" and "3".
  AddMailedBounces(workspace->Folders.Blacklists, {{Address(0), "another", "20260101"}}, ListSource::Pop);
  SetAddress(campaign().Reached, list(), list().AddLine(""), "new@x.example", PersonOfRow::Another);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(SentFlags(), ElementsAre("1", "2", "3", "1", "1")) << "the first has received this message";
}

/// Perhaps the person himself, who has tried the link in an earlier test.
TEST_F(SendSession, WhoSaysNoGetsNoTestsEitherAndIsNamed) {
  ask.LeavesTicks = true;
  MakeList(4);
  const std::string blocked = workspace->Folders.Blacklists + ListName::DefaultEmails;
  AddToBlacklist(blocked, {Address(0), "me@firm.example"});
  AddToBlacklist(workspace->Folders.Blacklists + ListName::Abuses, {Address(1)});
  workspace->Recipients.Complete(
      RecipientsTextImport("Email\tName\r\ndave@x.example - unsubscribed\tDave\r\n", "more"));
  const auto test = [this](const std::string &addresses) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.TestEmails = addresses;
      settings.Tracking.Options |= KeepTestsOutOfResults;
    });
    ask.Asked.clear();
    return Send(true);
  };
  EXPECT_EQ(test(Address(0) + ";" + Address(1) + ";" + Address(2) + ";dave@x.example"), "OK")
      << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(2)));
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr(Address(0) + " (Lists, Blocklists)"),
                                        HasSubstr(Address(1) + " (Lists, Complaints)"), Not(HasSubstr(Address(2))),
                                        HasSubstr("dave@x.example (Recipients, dave@x.example - unsubscribed)"))));
  EXPECT_THAT(ReadFile(blocked), HasSubstr(Address(0)));

  // The spelling differs from that in the list only by a capital letter, and must be found. With
  // nobody left the test is refused, and the person is led to the blocked addresses.
  EXPECT_EQ(test("Me@firm.example"), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("Me@firm.example (Lists, Blocklists)")));
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::Blocklists)) << "where he frees it";
  EXPECT_THAT(server.Reached(), SizeIs(1));
}

// A returned mail that quotes the header of a real message from here needs no question. The first
// text is the same for all and the second differs for each, so both ways of building a message are
// tried.
TEST_F(SendSession, WhatComesBackProvesItselfByTheMessageThatItQuotes) {
  ForcePath(disk / "returned/");
  MakeList(2);
  for (const char *text : {"Hello", "Hello {Name}"}) {
    campaign().Reached.RazSent(list(), false);
    campaign().Content.SetText(text);
    const size_t before = server.Mails().size();
    ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    // Mails of both rounds are kept, so the first one of this round stands at the number of mails
    // before it.
    const std::vector<TMailServer::TMail> mails = server.Mails();
    ASSERT_GT(mails.size(), before);
    WriteFile(disk / "returned/1.eml", "From: MAILER-DAEMON@x.example\r\nTo: me@firm.example\r\n"
                                       "Subject: Undelivered Mail Returned to Sender\r\n\r\n<" +
                                           Address(0) + ">: 550 5.1.1 User unknown\r\n\r\n" +
                                           mails[before].Text.substr(0, mails[before].Text.find("\r\n\r\n")));
    // Starts at -1, so a result of 0 also ends the waiting.
    int found = -1;
    ASSERT_TRUE(workspace->Collections.UpdateBounces(
        {.MessageFolder = disk / "returned/"}, {.OnEnd = [&](TBouncesResults &results) { found = results.Found; }}));
    ASSERT_TRUE(WaitUntil([&] { return found >= 0; }));
    EXPECT_EQ(found, 1) << "without a question: " << text;
    // Without this the address would still be a bounce in the second round, and would get no
    // message.
    DeleteFile(workspace->Folders.Blacklists + ListName::Bounces);
  }
}

/// An agency's customers have one mailbox for answers.
TEST_F(SendSession, WhoHasAnsweredAnotherCustomerGetsTheMessageUnasked) {
  TCampaignDocument other;
  other.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "news@adler.example"; });
  // Makes the other address known as a sender of its own; only then can an answer to it be told
  // from one for this campaign.
  TSenders(*workspace).Note(other);
  const auto answer = [&](int who, const std::string &to) {
    ChangeUnsettled(workspace->Folders.Blacklists, [&](TUnsettledPeople &people) {
      people.push_back({.Who = Address(who),
                        .List = ListName::DefaultEmails,
                        .Claim = TClaim::Answered,
                        .Message = Address(who) + " 1",
                        .Words = "No more mails, please.",
                        .To = to});
    });
  };
  MakeList(3);
  answer(1, "news@adler.example");
  answer(2, campaign().Content.HeaderInfos.FromMail);
  ask.AnswerTicks(std::vector{true});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1)));
  ASSERT_EQ(ask.Ticks.rows.size(), 1u);
  EXPECT_EQ(ask.Ticks.rows[0].name, Address(2));
}

/// Two brands of one company: who reads the mail for one of them hasn't answered for the other.
TEST_F(SendSession, WhoHasWrittenToAnotherBrandIsAskedAboutByBoth) {
  MakeList(2);
  const std::string sender = campaign().Content.HeaderInfos.FromMail, brand = "hogar" + sender.substr(sender.find('@'));
  ChangeUnsettled(workspace->Folders.Blacklists, [&](TUnsettledPeople &people) {
    people.push_back({.Who = Address(1),
                      .List = ListName::DefaultEmails,
                      .Claim = TClaim::Perhaps,
                      .Message = Address(1) + " 1",
                      .Words = "Denme de baja, por favor",
                      .To = brand});
  });
  // The row isn't ticked, so he gets the message. The second round for the same sender asks
  // nothing about him any more.
  ask.AnswerTicks(std::vector{false});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(ask.Ticks.rows.size(), 1u);
  EXPECT_THAT(ask.Ticks.rows[0].remark, HasSubstr(brand));
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1)));
  ask.Ticks = {};
  campaign().Reached.RazSent(list(), false);
  ask.Answer(Modal::Yes); // once more
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Ticks.rows, testing::IsEmpty()) << "it is known for this one";

  campaign().Reached.RazSent(list(), false);
  ask.Answer(Modal::Yes); // once more
  // Now the message comes from the address that he wrote to. This time he is left out, so only one
  // more mail leaves.
  campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = brand; });
  const size_t before = server.Mails().size();
  ask.AnswerTicks(std::vector{true});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(ask.Ticks.rows.size(), 1u);
  EXPECT_THAT(ask.Ticks.rows[0].remark, testing::Not(HasSubstr(brand)));
  EXPECT_EQ(server.Mails().size(), before + 1);
}

// The second reader is a bounce and is marked with "2". When the address is taken off that list,
// the mark has to go as well, so the next send writes to him. The first keeps his "1", though he
// is named in the same call.
TEST_F(SendSession, WhoLeavesTheBouncesGetsTheMessageAfterAll) {
  MakeList(2);
  const std::string bounces = workspace->Folders.Blacklists + ListName::Bounces;
  WriteFile(bounces, "Email\r\n" + Address(1) + "\r\n");
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(SentFlags(), ElementsAre("1", "2"));
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  RemoveFromList(bounces, {Address(0), Address(1)});
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(1)));
}

// All rows are blocked, so the checks delete the whole list and nobody is left. The person takes
// them back, and the list must be complete again.
TEST_F(SendSession, WhomTheChecksDeleteComesBackWhenNothingIsSent) {
  MakeList(2);
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {Address(0), Address(1)});
  ask.Answer(Modal::Ok);
  ask.Answer(Modal::No); // put them back
  EXPECT_NE(Send(), "OK");
  EXPECT_EQ(list().GetCount(), 2) << testing::PrintToString(ask.Asked);
}

// The checks delete the third row as a duplicate, and the send is then refused because no service
// is set up to carry it. After No all three rows are back, and the history says nothing of a
// deletion.
TEST_F(SendSession, WhomTheChecksDeleteComesBackWhenTheServiceRefuses) {
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tA\r\nb@x.example\tB\r\na@x.example\tC\r\n");
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = true; });
  ask.Answer(Modal::Ok);
  ask.Answer(Modal::No); // put them back
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(list().GetCount(), 3) << testing::PrintToString(ask.Asked);
  EXPECT_THAT(campaign().History.ToText(), Not(HasSubstr("Deleted from the list")));
}

// Two looks at the checklist, neither of which sends. The first finds the second address among the
// bounces, and the second finds it free. Putting the duplicate back must not bring back the old
// mark along with it.
TEST_F(SendSession, WhoLeavesTheBouncesBetweenTwoLooksAtTheChecklistGetsTheMessage) {
  const std::string bounces = workspace->Folders.Blacklists + ListName::Bounces;
  workspace->Recipients.ImportText("Email\tName\r\na@x.example\tA\r\nb@x.example\tB\r\na@x.example\tC\r\n");
  // The campaign then looks as if something had left already.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.SendCount = 1; }); // a test
  struct : TSendDialogs {
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return false; }
  } checklist;
  workspace->Sending.Dialogs = &checklist;
  workspace->Program.CheckList = 1;
  WriteFile(bounces, "Email\r\nb@x.example\r\n");
  for (int look = 0; look < 2; ++look) {
    ask.Answer(Modal::Cancel); // the duplicate is put back
    EXPECT_NE(Send(), "OK");
    EXPECT_EQ(list().GetCount(), 3);
    RemoveFromList(bounces, {"b@x.example"});
  }
  workspace->Program.CheckList = 0;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

// The server refuses one recipient and takes the others. He keeps an empty mark, so a later send
// tries him again, and the journal and the history give the server's words.
TEST_F(SendSession, ARefusedAddressIsAnErrorAndTheRestGoesOn) {
  MakeList(3);
  server.OnRecipient = [](const std::string &address) { return address == Address(1) ? "550 unknown" : ""; };
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(SentFlags(), ElementsAre("1", "", "1"));
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::Journal), HasSubstr(Loc("qsBadAddress")));
  EXPECT_THAT(campaign().History.ToText(),
              HasSubstr("1 recipient did not get the message\r\n\t\t\t\ta1@x.example: 550 unknown"));
}

/// As if his server had sent the message back.
TEST_F(SendSession, WhoDoesntExistIsAmongTheBouncesAtOnce) {
  const auto listed = [&] {
    std::vector<std::string> addresses;
    TDataList bounces;
    LoadList(bounces, workspace->Folders.Blacklists + ListName::Bounces);
    for (const TRow row : bounces.Rows()) addresses.emplace_back(row.GetField(ListColumn::Email));
    return addresses;
  };
  MakeList(4);
  // Each address is refused, so the fault may lie with the server, and nobody is listed.
  server.OnRecipient = [](const std::string &) { return "550 5.1.1 User unknown"; };
  Send();
  EXPECT_THAT(listed(), IsEmpty()) << "another company's server knows nobody";
  server.OnRecipient = [](const std::string &address) {
    return address == Address(1) ? "550 5.1.1 User unknown" : address == Address(2) ? "552 5.2.2 Mailbox full" : "";
  };
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(listed(), ElementsAre(Address(1)));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("1 address does not exist and is now listed as a bounce"));
  // Now the server takes everybody. The listed one is left out and the one with the full mailbox
  // gets it.
  server.OnRecipient = nullptr;
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2), Address(3)));

  server.OnRecipient = [](const std::string &) { return "550 5.1.1 User unknown"; };
  for (const char *late : {"late@x.example", "later@x.example"})
    workspace->Recipients.InsertLines(-1, {late, {list().GetFieldByContent(ContentKind::Email)}});
  // One person at a time, and the server refuses all. Because others were reached from this
  // campaign before, the first of the two is listed nevertheless, and only the second is still
  // waiting.
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 1; });
  Send();
  EXPECT_THAT(listed(), ElementsAre(Address(1), "late@x.example")) << "others have got it before";
  EXPECT_THAT(workspace->Sending.View().Waiting, HasSubstr("1 person still waiting"));
  Send();
  EXPECT_EQ(workspace->Sending.View().Waiting, "") << "who was found missing waits for nothing";
}

// Twelve addresses, from 5 to 16, are written down as tried by a program that didn't get to the
// end. The server refuses them again, and all twelve must be found among the bounces, although the
// interrupted program had made none.
TEST_F(SendSession, WhoWasMissingBeforeThePowerCutIsAmongTheBouncesAfterIt) {
  MakeList(150);
  std::set<std::string> missing;
  for (int i = 5; i < 17; ++i) {
    missing.insert(Address(i));
    AppendToFile(campaign().Folder + CampaignFile::Tried, Address(i) + " -\r\n"); // what a killed program leaves
  }
  server.OnRecipient = [&](const std::string &to) { return missing.contains(to) ? "550 5.1.1 User unknown" : ""; };
  EXPECT_EQ(Send(), "OK");
  TDataList bounces;
  LoadList(bounces, workspace->Folders.Blacklists + ListName::Bounces);
  EXPECT_EQ(bounces.GetCount(), static_cast<int>(missing.size()));
}

/// A table of the mail server is empty after an update, say.
TEST_F(SendSession, AServerThatSuddenlyKnowsNobodyMakesNoBounces) {
  MakeList(20);
  server.OnRecipient = [](const std::string &address) {
    // Reads the number behind the letter; the conversion stops at "@".
    return std::stoi(address.substr(1)) >= 5 ? "550 5.1.1 User unknown" : "";
  };
  Send();
  EXPECT_THAT(server.Mails(), SizeIs(5));
  EXPECT_FALSE(FileExists(workspace->Folders.Blacklists + ListName::Bounces));
  server.OnRecipient = nullptr;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Mails(), SizeIs(20));
}

// The server takes two messages and then refuses with a text of its own. The send has to stop with
// this text and leave the marks of the other six empty, so the next one reaches them.
TEST_F(SendSession, StopsWithTheServersTextAndForgetsNobody) {
  MakeList(8);
  server.OnMessage = [](const TMailServer::TMail &mail) {
    // Compares the addresses as text, which holds for the eight people here because their numbers
    // have one digit.
    return mail.Recipients.front() >= Address(2) ? "554 no more of this today" : "";
  };
  EXPECT_THAT(Send(), HasSubstr("no more of this today"));
  EXPECT_THAT(SentFlags(), ElementsAre("1", "1", "", "", "", "", "", ""));
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("no more of this today"))) << "the person is told";
  server.OnMessage = nullptr;
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Reached(), SizeIs(8));
}

// Nothing listens at port 1, so no message leaves. The status is also what the person is told, no
// mark is set, and the time of the first send stays empty.
TEST_F(SendSession, AServerThatIsGoneIsToldAndCostsNobodyTheirMessage) {
  MakeList(2);
  const int port = server.Port();
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.Smtp.Port = 1; });
  const std::string status = Send();
  EXPECT_NE(status, "OK");
  EXPECT_THAT(ask.Asked, Contains(status));
  EXPECT_THAT(SentFlags(), Each(""));
  EXPECT_EQ(campaign().Preferences.StartSendCmp, "") << "nothing was sent";
  // A date three months ago stands there, although nobody was reached. The send that really
  // happens has to replace it by its own time, which the last line allows two minutes for.
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { // as a planned send has left it that never was
    SetFirstSending(preferences, IncDay(TDateTime::Now(), -90));
  });
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) { preferences.Smtp.Port = port; });
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Reached(), SizeIs(2));
  EXPECT_LT(SecondsBetween(FirstSending(campaign().Preferences), TDateTime::Now()), 120);
}

// One test address is in the list and gets the values of its row, and the other isn't, which is
// asked about. Afterwards the marks, the number of sessions and messages and the time of the first
// send are as before.
TEST_F(SendSession, ATestChangesNoRowAndNoFlag) {
  MakeList(3);
  campaign().ChangePreferences(
      [](TCampaignPreferences &preferences) { preferences.TestEmails = "me@example.org;" + Address(1); });
  ask.Answer(Modal::No); // also without values
  EXPECT_EQ(Send(true), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(1), "me@example.org"));
  EXPECT_THAT(server.Mails()[1].Text, HasSubstr("Hello N1"));
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("me@example.org"))) << "this one has no row";
  EXPECT_THAT(SentFlags(), Each(""));
  EXPECT_EQ(campaign().Preferences.SessionCount, 0);
  EXPECT_EQ(campaign().Preferences.SendCount, 0) << "of the recipients";
  EXPECT_EQ(campaign().Preferences.StartSendCmp, "");
}

// Both people have one click, and the second is a test address. Before the test leaves, his line
// goes out of the results, his cell is emptied, and the total falls from 5 to 4. The click of the
// first one stays everywhere.
TEST_F(SendSession, ResultsOfTestsGoWhenTheyDontCount) {
  campaign().Content.SetSource("<a href='http://a.example/'>A</a>");
  MakeList(2);
  const std::string key[] = {KeyOfAddress(Address(0), list()), KeyOfAddress(Address(1), list())};
  ForcePath(Folder() + "Tracking/");
  WriteFile(Folder() + CampaignFile::TrackingResults,
            "DT\r\n202610190900\t" + key[0] + "\t0\t\t\t\t\t\t\r\n202610190900\t" + key[1] + "\t0\t\t\t\t\t\t\r\n");
  campaign().Content.Change([](TMessageRecords &message) { message.Links.SetHits(0, 5); });
  const int column = list().Fields().FindByCaption("0");
  ASSERT_GE(column, 0);
  for (const TRow row : list().Rows()) row.SetField(column, "1");
  campaign().ChangePreferences([](TCampaignPreferences &preferences) {
    preferences.TestEmails = Address(1);
    preferences.Tracking.Options = 3;
  });
  EXPECT_EQ(Send(true), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::TrackingResults), AllOf(HasSubstr(key[0]), Not(HasSubstr(key[1]))));
  EXPECT_EQ(campaign().Content.Links.FindId(0)->Hits, 4);
  EXPECT_EQ(list().Get(0).GetField(column), "1");
  EXPECT_EQ(list().Get(1).GetField(column), "");
}

// While the record is open in the inner block, another send of this campaign seems to run. A send
// to the recipients is refused then, and a test isn't. After the block the campaign can leave: one
// test and two messages make three.
TEST_F(SendSession, WhileAnotherProgramSendsTheCampaignOnlyTestsLeave) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.TestEmails = Address(1); });
  {
    const TSendRecord other(campaign().RecordPlaces(), "");
    EXPECT_EQ(Send(), "");
    EXPECT_THAT(ask.Asked, Contains(Loc("qsSentElsewhere")));
    EXPECT_THAT(server.Mails(), IsEmpty());
    EXPECT_EQ(Send(true), "OK") << testing::PrintToString(ask.Asked);
  }
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Mails().size(), 3u);
}

// The test goes to someone who has had the campaign. His mark must stay, though the results of
// tests are kept out, or the next send would reach him again.
TEST_F(SendSession, ATestBringsNobodyTheCampaignASecondTime) {
  MakeList(3);
  campaign().ChangePreferences([](TCampaignPreferences &preferences) {
    preferences.TestEmails = Address(1);
    preferences.Tracking.Options = 3;
  });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(Send(true), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(SentFlags(), ElementsAre("1", "1", "1"));
}

// The address has no row, so fields would stay empty. With Yes it comes into the list and the test
// is put off, so that its values can be filled in. When the message has no fields, nothing is
// asked.
TEST_F(SendSession, ATestAddressCanComeIntoTheListFirst) {
  MakeList(1);
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.TestEmails = "me@example.org"; });
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(true), "");
  EXPECT_THAT(server.Mails(), IsEmpty());
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::Recipients));
  ASSERT_EQ(list().GetCount(), 2);
  EXPECT_EQ(list().Get(1).GetField(list().GetFieldByContent(ContentKind::Email)), "me@example.org");
  campaign().Content.SetText("The same for everybody");
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "News"; });
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.TestEmails = "you@example.org"; });
  EXPECT_EQ(Send(true), "OK") << "nothing would be missing";
}

// The line is added to the HTML and its link is marked for unsubscribing. The mark must be on the
// new link and not on the shop's. The address for notices is taken from the sender, without being
// written into the settings.
TEST_F(SendSession, AMessageWithoutAnUnsubscribeLinkGetsOne) {
  Track(campaign(), 1, false);
  campaign().Content.SetText("Hello");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  const TTrackedLink *link = campaign().Content.Links.IsLinkForUSB();
  ASSERT_TRUE(link);
  EXPECT_NE(link->Url, "http://shop.example/0") << "the shop's own link stays one";
  EXPECT_EQ(workspace->Snapshot(BuildPurpose::Send).Tracking.UsbAdmin, "shop@example.org");
  EXPECT_EQ(campaign().Preferences.Tracking.UnsubscribeAdmin, "") << "nobody has chosen it";
  EXPECT_THAT(campaign().Content.GetSource(), HasSubstr("Unsubscribe</a></p>\r\n</body>"));
  EXPECT_FALSE(CheckCampaign(*workspace, workspace->Snapshot(BuildPurpose::Send)));
  // Called again, it finds the link and has nothing to add.
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows)) << "and isn't asked for again";
}

// With both the address in the header and that of the server empty, several checks could complain.
// Only one is told, and it leads to the header, where both are solved at once.
TEST_F(SendSession, WhoForgotTheSenderIsLedToTheSender) {
  MakeList(1);
  Track(campaign(), 1, false);
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.Smtp.Sender = ""; });
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = ""; });
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("in the header is empty"));
  EXPECT_EQ(windows.Places.back(), SendPlace::Header);
  EXPECT_THAT(CampaignFaults(*workspace, MessageToSend(*workspace)), SizeIs(1));
}

// The address in the header differs for each reader, so it can't serve as the sender for the
// server. The refusal names the field to fill in, and a fixed address there is enough.
TEST_F(SendSession, AFieldInTheSendersAddressAsksForOneThatStaysTheSame) {
  MakeList(1);
  Track(campaign(), 1, false);
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.Smtp.Sender = ""; });
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "{Name}@shop.example"; });
  const auto refusal = CheckCampaign(*workspace, MessageToSend(*workspace));
  ASSERT_TRUE(refusal);
  EXPECT_EQ(refusal->Text, Loc("qsSenderAddressNeeded"));
  EXPECT_STREQ(refusal->Field, "EditSender");
  campaign().ChangePreferences(
      [](TCampaignPreferences &preferences) { preferences.Smtp.Sender = "shop@shop.example"; });
  EXPECT_FALSE(CheckCampaign(*workspace, MessageToSend(*workspace)));
}

// The links of a template lead to a sample domain. A test may leave with them, while a real send
// asks. The question leads to the page where the link stands, which may also be a text for some.
TEST_F(SendSession, NobodyIsLedToTheSampleAddressesOfATemplateUnasked) {
  MakeList(1);
  campaign().Content.SetBoth("<a href=\"https://www.example.com/new\">Our wines</a>", "Our wines");
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.TestEmails = Address(0); });
  EXPECT_EQ(Send(true), "OK") << "who tries it out isn't asked";
  EXPECT_THAT(ask.Asked, testing::Each(Not(HasSubstr("www.example.com"))));
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("https://www.example.com/new")));
  EXPECT_THAT(windows.Places, Contains(SendPlace::Html));
  // The link now stands only in a text for some, which the message takes in by its name.
  campaign().References.Items = {
      {"Offer", {{"A", "<a href=\"https://www.example.com/sale\">Buy</a>", false, {{.Field = "Name", .Value = "N"}}}}}};
  campaign().Content.SetBoth("{ref_Offer}", "Our wines");
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("https://www.example.com/sale"));
  EXPECT_EQ(windows.Places.back(), SendPlace::TextsForSome);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK");
}

// The settings for the server are empty, so the send can't happen. That has to be found before the
// line for unsubscribing is offered, and neither the HTML nor the text may be changed.
TEST_F(SendSession, ARefusedSendAddsNothingToTheMessage) {
  Track(campaign(), 1, false);
  campaign().Content.SetText("Hello");
  campaign().ChangePreferences([](TCampaignPreferences &preferences) { preferences.Smtp = {}; });
  const std::string html = campaign().Content.GetSource();
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsSMTPErroneous"))) << "and there is nothing to ask about the line";
  EXPECT_EQ(campaign().Content.GetSource(), html);
  EXPECT_EQ(campaign().Content.GetText(), "Hello");
}

/// It takes connections and never answers, as an overloaded server does.
TEST_F(SendSession, AMuteServiceIsWaitedForOnceAndCanBeGivenUp) {
  const auto sayNothing = [](TRawServer::TConnection &connection, const std::string &) { connection.WaitForEnd(); };
  TRawServer givenUp(sayNothing), service(sayNothing);
  const auto askAt = [&](const TRawServer &server) {
    // All three addresses lead to the same server, so its list of requests holds everything that
    // was asked.
    for (const char *key : {"~qvservice", "~unsubscribed", "~qvupdatedownload"})
      services.Addresses[key] = server.Address("/qv");
    services.ApplyCheatsHosts();
  };
  askAt(givenUp);
  workspace->Options.TimeOut_Com = 3100;
  WriteFile(workspace->Folders.Blacklists + "SentMessages.txt", "T1\t\t1\t3\t1\tDefaultEmails.dbe\r\n");
  MakeList(2);
  Track(campaign(), 1, true);
  bool waits = false;
  // Stops the send as soon as the waiting is announced. It goes through a timer, because the
  // announcement comes from within the code that waits.
  workspace->Tracking.OnWaiting = [&](bool waiting) {
    waits = waiting;
    if (waiting) QTimer::singleShot(0, &workspace->Sending, &TSendSession::Abort);
  };
  const size_t asked = ask.Asked.size();
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(ask.Asked.size(), asked);
  EXPECT_TRUE(WaitUntil([&] { return !waits; }));

  workspace->Tracking.OnWaiting = {};
  askAt(service);
  ask.Answer(Modal::Yes); // somebody may have unsubscribed
  ask.Answer(Modal::Yes); // it leaves without being followed
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  std::vector<std::string> requests = service.Requests();
  ASSERT_FALSE(requests.empty());
  EXPECT_THAT(requests.back(), HasSubstr("\r\nlists\t")) << "who has unsubscribed, while the first messages leave";
  // One request for the account and one for the people who have unsubscribed. More would mean that
  // the silent service was waited for again.
  EXPECT_EQ(requests.size(), 2u) << testing::PrintToString(requests);
}

// An untracked message could leave, but nobody can say who has unsubscribed since, so there is one
// question. A tracked one needs the service itself, so there is another one after the line was
// added. No stops both.
TEST_F(SendSession, WithoutTheServiceOnlyWhatNeedsItIsRefused) {
  services.Addresses["~qvservice"] = services.Addresses["~unsubscribed"] = "http://127.0.0.1:1/";
  services.ApplyCheatsHosts();
  // A line in this file means that messages have left from here whose readers may have
  // unsubscribed at the service.
  WriteFile(workspace->Folders.Blacklists + "SentMessages.txt", "T1\t\t1\t3\t1\tDefaultEmails.dbe\r\n");
  MakeList(2);
  ask.Answer(Modal::No); // it could leave, but somebody may have unsubscribed
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(),
              AllOf(HasSubstr("isn't running on this computer"), HasSubstr("could get your message")));
  Track(campaign(), 1, false);
  ask.Answer(Modal::Yes); // it may leave all the same
  ask.Answer(Modal::Yes); // with the line "Unsubscribe"
  ask.Answer(Modal::No);  // but not without being followed
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("isn't running on this computer"));
}

// The program's own line comes below the text of the example. The text must still be recognized as
// the example, which isn't fit to be sent, although it is no longer the same.
TEST_F(SendSession, TheTextOfTheExampleIsKnownWithTheLineThatTheProgramAdds) {
  const std::string text = ReadFile(AssetsFolder() + "Demo/us/Text/Content.txt");
  campaign().Content.SetBoth("<p>Our wines</p>", text);
  AddUnsubscribeLine(campaign());
  ASSERT_NE(campaign().Content.GetText(), text);
  EXPECT_FALSE(TextVersionIsCorrect(campaign().Content.GetText()));
  EXPECT_TRUE(TextVersionIsCorrect("Our wines"));
}

/// An agency copies the campaign for another customer.
TEST_F(SendSession, TheLineThatTheProgramAddsFollowsTheLanguageOfThePages) {
  Track(campaign(), 1, false);
  const auto readIn = [&](int language) {
    campaign().ChangePreferences([=](TCampaignPreferences &settings) { settings.Language.Mode = language; });
  };
  constexpr int french = 0, english = 1, german = 2;
  readIn(french);
  campaign().Content.SetBoth("<p>Hallo</p><a href=\"https://shop.example\">Abmelden</a>", "Hallo");
  AddUnsubscribeLine(campaign());
  ASSERT_THAT(campaign().Content.GetText(), HasSubstr("Se désinscrire: http://"));
  readIn(german);
  // Taken before the message is changed. It shows that the check sees the same message that comes
  // out after the preparation.
  const TMessageSnapshot checked = MessageToSend(*workspace);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  EXPECT_EQ(campaign().Content.GetText(), "Hallo\r\n\r\nAbmelden: http://YourUnsubscribeLink\r\n");
  EXPECT_THAT(campaign().Content.GetSource(),
              AllOf(HasSubstr("http://YourUnsubscribeLink\">Abmelden</a></p>"), Not(HasSubstr("Se désinscrire"))));
  EXPECT_EQ(checked.Html + checked.Text, campaign().Content.GetSource() + campaign().Content.GetText());
  // The words of the link are changed by hand, so the next change of the language leaves the HTML
  // alone.
  const std::string own = Replace(campaign().Content.GetSource(), ">Abmelden</a></p>", ">Tschüss</a></p>");
  campaign().Content.SetSource(own);
  readIn(english);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  EXPECT_EQ(campaign().Content.GetSource(), own) << "a person has written it";
}

// The text part is still that of the example. With 21 recipients the send is refused and the text
// is shown, without the choice to send it all the same.
TEST_F(SendSession, WhatWouldBeRefusedIsNotOffered) {
  campaign().Content.SetBoth("<p>Our wines</p>", ReadFile(AssetsFolder() + "Demo/us/Text/Content.txt"));
  MakeList(21);
  ask.Asked.clear();
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("correct it before you send the message to 21 recipients")));
  EXPECT_EQ(windows.Places.back(), SendPlace::Text);
}

// The first link has no protocol and gets one. The second is the placeholder for unsubscribing,
// and since this message isn't tracked, it becomes a mail to the sender. Each change is asked for
// once, and a second call finds nothing to mend.
TEST_F(SendSession, LinksThatLeadNowhereAreMended) {
  campaign().Content.SetSource("<a href=\"www.shop.example/a\">a</a><a href=\"http://YourUnsubscribeLink\">Bye</a>");
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(MendDeadLinks(*workspace, windows));
  EXPECT_EQ(campaign().Content.GetSource(), "<a href=\"https://www.shop.example/a\">a</a>"
                                            "<a href=\"mailto:shop@example.org?subject=Unsubscribe\">Bye</a>");
  EXPECT_TRUE(MendDeadLinks(*workspace, windows)) << "without a question";
}

// The placeholder is taken as the link for unsubscribing, since the message is tracked. The HTML
// stays the same and no line is added.
TEST_F(SendSession, TheUnsubscribeLinkOfATemplateGetsItsPage) {
  Track(campaign(), 1, false);
  const std::string page = "<p>Hi</p><a href=\"http://YourUnsubscribeLink\">Bye</a>";
  campaign().Content.SetSource(page);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows)) << "without a question";
  EXPECT_EQ(campaign().Content.GetSource(), page) << "and without a second link";
  EXPECT_FALSE(CheckCampaign(*workspace, workspace->Snapshot(BuildPurpose::Send)));
}

// The link by mail was made for a message without tracking. Now that the message is tracked, the
// placeholder takes its place in the HTML and the text, so that the service learns who has
// unsubscribed.
TEST_F(SendSession, TheUnsubscribeMailOfAnUntrackedTemplateBecomesAPage) {
  Track(campaign(), 1, false);
  const std::string mail = MailToUnsubscribe("shop@example.org");
  campaign().Content.SetBoth("<p>Hi</p><a href=\"" + mail + "\">Bye</a>", "Hi\r\nBye: " + mail);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows)) << "without a question";
  EXPECT_EQ(campaign().Content.GetSource(), "<p>Hi</p><a href=\"http://YourUnsubscribeLink\">Bye</a>");
  EXPECT_EQ(campaign().Content.GetText(), "Hi\r\nBye: http://YourUnsubscribeLink");
}

/// The shop's link has the same address.
TEST_F(SendSession, ALinkThatOnlySaysThatItUnsubscribesDoesSoFromNowOn) {
  Track(campaign(), 1, false);
  const std::string shop = "<a href=\"https://shop.example\">Shop</a>";
  campaign().Content.SetBoth(shop + "<a href=\"https://shop.example\">Unsubscribe</a>",
                             "Shop: https://shop.example\r\nOffer: https://shop.example/offer");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  EXPECT_EQ(campaign().Content.GetSource(), shop + "<a href=\"http://YourUnsubscribeLink\">Unsubscribe</a>");
  EXPECT_THAT(campaign().Content.GetText(),
              testing::StartsWith("Shop: https://shop.example\r\nOffer: https://shop.example/offer"));
  EXPECT_THAT(campaign().Content.GetText(), HasSubstr("http://YourUnsubscribeLink"));
}

/// It may be the offer of somebody who has sent the campaign: whoever clicks it would get nothing more.
TEST_F(SendSession, ALinkThatSomebodyElseChoseUnsubscribesNobodyUnasked) {
  Track(campaign(), 0, false);
  for (const char *offer : {"https://shop.example/offer", "http://YourUnsubscribeLink"}) {
    // The offer once has an address of its own and once the program's placeholder, and must be
    // noticed in both cases.
    campaign().Content.SetSource("<a href=\"" + std::string(offer) +
                                 "\">See the <b>offer</b></a><a href=\"https://shop.example/bye\">Unsubscribe</a>");
    campaign().Content.Change([&](TMessageRecords &message) {
      message.Links.AddTrackedLink(offer, true);
      // A mark on a link that isn't in the message at all. It has to be taken away, or it would
      // count as soon as the link came in.
      message.Links.Add({.Url = "https://shop.example", .Tracked = false, .Unsubscribe = true, .LinkId = 77});
    });
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsLinkGiven = true; });
    // The same message is asked about three times, because neither Cancel nor No settles anything.
    for (const int answer : {Modal::Cancel, Modal::No, Modal::Yes}) {
      ask.Answer(answer);
      EXPECT_EQ(PrepareUnsubscribing(*workspace, windows), answer == Modal::Yes);
      // Cuts the question in two: before "comes from" stand the links that unsubscribe nobody, and
      // behind it the one that does.
      const std::string asked = ask.Asked.back(), others = asked.substr(0, asked.find("comes from"));
      EXPECT_THAT(others,
                  AllOf(HasSubstr("nobody:|\tUnsubscribe (https://shop.example/bye)"), Not(HasSubstr("offer"))));
      EXPECT_THAT(asked.substr(others.size()), AllOf(HasSubstr("See the offer"), Not(HasSubstr("\tUnsubscribe"))));
    }
    EXPECT_EQ(windows.Places.back(), SendPlace::Links);
    EXPECT_FALSE(campaign().Content.Links.Find("https://shop.example")->Unsubscribe) << "it may come into the message";
    ask.Asked.clear();
    EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
    EXPECT_THAT(ask.Asked, IsEmpty());
  }
}

// Two links have the same address and both unsubscribe, but only one says so. The first has no
// content at all, or a picture whose replacement text can't be seen while the picture is shown. It
// has to be named.
TEST_F(SendSession, ABannerThatUnsubscribesLikeTheWordsBelowIsNamed) {
  Track(campaign(), 0, false);
  const std::string offer = "https://shop.example/offer";
  for (const char *banner : {"", "<img src=\"a.png\" alt=\"Unsubscribe\">"}) {
    campaign().Content.SetSource("<a href=\"" + offer + "\">" + banner + "</a><a href=\"" + offer +
                                 "\">Unsubscribe</a>");
    campaign().Content.Change([&](TMessageRecords &message) { message.Links.AddTrackedLink(offer, true); });
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsLinkGiven = true; });
    ask.Answer(Modal::Cancel);
    EXPECT_FALSE(PrepareUnsubscribing(*workspace, windows));
    EXPECT_THAT(ask.Asked.back(), HasSubstr(offer));
  }
}

/// By the program's own address, while the words below lead elsewhere.
TEST_F(SendSession, ABannerThatUnsubscribesInPlaceOfTheWordsBelowIsNamed) {
  Track(campaign(), 1, false);
  const std::string banner = "<a href=\"http://yourunsubscribelink/\">", out = "https://agency.example/out";
  const std::pair<const char *, const char *> rows[] = {
      {"<img src=\"a.png\" alt=\"Unsubscribe\">", "\tUnsubscribe (picture)"},
      {"<span style=\"font-size:0\">Unsubscribe</span>", "\tUnsubscribe"}};
  for (const auto &[content, named] : rows) {
    campaign().Content.SetSource(banner + content + "</a><a href=\"" + out + "\">Se désinscrire</a>");
    campaign().Content.Change(
        [&](TMessageRecords &message) { message.Links.AddTrackedLink("http://yourunsubscribelink/", true); });
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsLinkGiven = true; });
    ask.Answer(Modal::Cancel);
    EXPECT_FALSE(PrepareUnsubscribing(*workspace, windows));
    EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(named), HasSubstr("nobody:|\tSe désinscrire (" + out + ")")));
  }
}

// The language of the page is fixed in the first case and found out by the program in the second.
// The line must already be right in the message that is only checked, in the HTML and in the text.
TEST_F(SendSession, TheLineByWhichPeopleUnsubscribeIsInTheLanguageOfItsPage) {
  Track(campaign(), 1, false);
  campaign().Content.SetBoth("<p>Weine</p>", "Weine");
  for (const auto &[mode, words] : {std::pair(2, "Abmelden"), {DetectLanguage, "Unsubscribe"}}) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Language.Mode = mode; });
    const TMessageSnapshot message = MessageToSend(*workspace);
    EXPECT_THAT(message.Html, HasSubstr(">" + std::string(words) + "</a>"));
    EXPECT_THAT(message.Text, HasSubstr(std::string(words) + ": "));
  }
}

// The HTML has only its empty frame, so the message is plain text. It is refused when the text is
// empty, too. With a text the line for unsubscribing is added there, and its link has to be known
// without any HTML.
TEST_F(SendSession, PeopleUnsubscribeFromAMessageInTextOnly) {
  Track(campaign(), 0, false);
  const std::string blank = campaign().Content.GetSource(); // as the design leaves it
  campaign().Content.SetText("");
  EXPECT_EQ(CheckCampaign(*workspace, MessageToSend(*workspace)).value_or(TSendRefusal()).Text, Loc("qsCheckEmpty"));
  campaign().Content.SetText("Our wines");
  EXPECT_EQ(CheckCampaign(*workspace, MessageToSend(*workspace)).value_or(TSendRefusal()).Text, "");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Setting the empty page again must not take the link away, neither at once nor after the
  // campaign was saved and opened. In the built message the real address stands in place of the
  // placeholder.
  for (const bool isOpenedAgain : {false, true}) {
    if (isOpenedAgain) {
      ASSERT_TRUE(workspace->Campaigns.LoadCampaign(std::string(campaign().Folder)));
    }
    campaign().Content.SetSource(blank);
    EXPECT_FALSE(campaign().Content.HasHtml());
    EXPECT_EQ(campaign().Content.GetText(), "Our wines\r\n\r\nUnsubscribe: http://YourUnsubscribeLink\r\n");
    EXPECT_TRUE(campaign().Content.Links.IsLinkForUSB()) << "the service has to know it";
    EXPECT_THAT(TMsgBuilder(workspace->Snapshot(BuildPurpose::Send)).Text(),
                AllOf(HasSubstr("Unsubscribe: "), Not(HasSubstr("YourUnsubscribeLink"))));
    EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows)) << "without a question";
  }
}

/// The campaign gets a web copy on a site.
static TUploadFtpSite &PublishOn(TWorkspace &workspace, const TFtpPeer &ftp, const TPhpPeer &web) {
  TUploadFtpSite &site = workspace.UploadSites.AddSite();
  site.NickName = "Shop";
  site.HostName = "127.0.0.1";
  site.HostPort = static_cast<uint16_t>(ftp.Port());
  site.HostWebFolder = web.Url();
  site.AuthenticateMode = TFtpAuthenticateMode::famNormal;
  site.UserName = "me";
  site.SetClearPassword("secret");
  TWebCopyInfos copy;
  copy.FTPNickName = "Shop";
  copy.Link.Text = "Online";
  const std::string id = workspace.WebCopies.AddItem(copy);
  workspace.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
  return site;
}

// With a wrong password the copy can't be published, and the send stops before the first mail.
// With the right one each link in the mails must open, also for people who come in later.
TEST_F(SendSession, TheWebCopyIsThereBeforeTheFirstMessage) {
  MakeList(2);
  const TFtpPeer ftp;
  const TPhpPeer web(ftp.Folder());
  TUploadFtpSite &site = PublishOn(*workspace, ftp, web);
  site.SetClearPassword("wrong");
  EXPECT_THAT(Send(), HasSubstr("530")) << "why it couldn't be published";
  EXPECT_THAT(windows.Places, Contains(SendPlace::SendProperties));
  EXPECT_THAT(server.Mails(), IsEmpty()) << "nobody gets a dead link";

  site.SetClearPassword("secret");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Mails().at(1).Text, HasSubstr("Online"));

  // Whoever comes into the list while the send waits finds his copy too.
  const int email = list().GetFieldByContent(ContentKind::Email);
  // The person is added while the send waits, after the copy was published. So the copy has to be
  // completed before the messages leave.
  const auto late = QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [&](SendStage stage) {
    if (stage == SendStage::Waiting) workspace->Recipients.InsertLines(-1, {"late@x.example", {email}});
  });
  workspace->Recipients.InsertLines(-1, {"third@x.example", {email}});
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK");
  QObject::disconnect(late);
  ASSERT_THAT(server.Mails(), SizeIs(4));
  // Four mails: two of the first send, one of the next and the latecomer's. Each of their links
  // must be answered with 200.
  for (const TMailServer::TMail &mail : server.Mails()) EXPECT_EQ(OpensLink(mail.Text, web.Url()), 200) << mail.Text;

  // Its site is gone: the person goes on without a copy, or not at all.
  workspace->Recipients.InsertLines(-1, {"last@x.example", {email}});
  // The campaign still names the site, which no longer exists. Cancel sends nothing, and No sends
  // without the link to the copy.
  workspace->UploadSites.Sites.clear();
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  ask.Answer(Modal::No); // without the copy
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Mails().at(4).Text, Not(HasSubstr("Online")));
}

// The list of stages shows the whole way of a planned send. In the second part the send waits for
// an hour and is stopped at the first report of progress, with the status of a stopped plan, and
// the new reader gets nothing.
TEST_F(SendSession, AScheduledSendWaitsAndCanBeStopped) {
  MakeList(2);
  TSendSession &sending = workspace->Sending;
  std::vector<SendStage> stages;
  QObject::connect(&sending, &TSendSession::StageChanged, [&](SendStage stage) { stages.push_back(stage); });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 4)), "OK");
  EXPECT_THAT(stages, ElementsAre(SendStage::Checking, SendStage::Registering, SendStage::Waiting, SendStage::Sending,
                                  SendStage::Ending, SendStage::Idle));

  list().AddLine("late@x.example\tLate");
  const auto stop = QObject::connect(&sending, &TSendSession::ProgressChanged, [&] {
    if (sending.Stage() == SendStage::Waiting) sending.Abort();
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 3600)), Loc("qsSendScheduledAborted"));
  QObject::disconnect(stop);
  EXPECT_THAT(server.Mails(), SizeIs(2));
}

/// After a restore of the service a colleague's computer knows of people who want nothing, and is off.
TEST_F(SendSession, APlannedSendLeavesByItselfOnceNobodyIsAwaited) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  WriteFile(workspace->Folders.Blacklists + BesideLists::SentMessages, "1\t0\t1\t7\t\r\n");
  std::atomic<bool> isOff = false;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok(isOff ? "awaited\tanna (vm)\r\n*\t0\r\n" : "*\t0\r\n"));
  });
  services.Addresses["~unsubscribed"] = service.Address("/unsubscribed");
  services.ApplyCheatsHosts();
  TNobodyThere nobody([&] { isOff = false; }); // she comes in the morning
  // The workspace is made again with a person who isn't there, and so the settings of the
  // fixture's Start have to be repeated.
  workspace.emplace(settings, nobody, dialogs);
  workspace->Program.CheckList = 0;
  workspace->Sending.ListsInterval = std::chrono::milliseconds(20);
  workspace->Sending.OthersPatience = {};
  ASSERT_TRUE(workspace->CheckWorkFolders() && workspace->Campaigns.LoadCampaign(Folder()));
  // The service answers normally while the send is planned, and changes only when the waiting
  // begins.
  QObject::connect(&workspace->Sending, &TSendSession::StageChanged,
                   [&](SendStage stage) { isOff = isOff || stage == SendStage::Waiting; });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 3)), "OK");
  EXPECT_THAT(nobody.Asked, ElementsAre(HasSubstr("anna (vm)")));
  EXPECT_THAT(server.Mails(), SizeIs(2));
  // The workspace has a reference to the local object, so it has to go before that does.
  workspace.reset();
}

// When the waiting begins, the service refuses the old key of this computer. The person enters the
// new one, and only then is it known that the second reader has unsubscribed. He must be left out,
// although he was in the list when the send was planned.
TEST_F(SendSession, APlannedSendWaitsForTheNewKeyOfTheService) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  WriteFile(workspace->Folders.Blacklists + BesideLists::SentMessages, "1\t0\t1\t7\t\r\n");
  const std::string key = NewSecretName(), no = "1700000000\t" + KeyOfAddress(Address(1), list()) + "\t5\r\n";
  std::atomic<bool> isChanged = false;
  // Three answers: with the new key the list with one person, without it a refusal after the
  // change, and before the change an empty list.
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    const bool isKnown = request.find(key) != std::string::npos;
    connection.Send(isKnown     ? TRawServer::Ok("*\t1\r\n" + no)
                    : isChanged ? "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"
                                : TRawServer::Ok("*\t0\r\n"));
  });
  services.Addresses["~unsubscribed"] = service.Address("/unsubscribed");
  services.ApplyCheatsHosts();
  struct TPerson : TScriptedSendDialogs {
    std::function<void()> Enter;
    void EnterServiceKey() override { Enter(); }
  } person;
  person.Enter = [&] { SetServiceSecret(ServiceSecretFolder(disk / "data/"), key); };
  workspace->Sending.Dialogs = &person;
  QObject::connect(&workspace->Sending, &TSendSession::StageChanged,
                   [&](SendStage stage) { isChanged = isChanged || stage == SendStage::Waiting; });
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 3)), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("does not know this computer")));
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0)));
  workspace.reset();
}

/// Most people say it in the first days, just when an agency hands the campaign over.
TEST_F(SendSession, AnArchiveNamesWhoHasJustUnsubscribed) {
  MakeList(2);
  campaign().ChangePreferences([](TCampaignPreferences &own) {
    own.Tracking.Id = "5";
    SetFirstSending(own, TDateTime::Now());
  });
  const std::string key = KeyOfAddress(Address(1), list()), archive = disk / "ArchivePath/Spring.tvz";
  // Writes down that he has got the campaign. Its number is the one that the service uses in its
  // answer.
  TSendRecord(campaign().RecordPlaces(), "5").Write({&key, 1}, MessageFate::Arrived);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  WriteFile(workspace->Folders.Blacklists + BesideLists::SentMessages, "5\t0\t1\t7\t\r\n"); // its send says so
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Other/"));
  std::atomic<bool> isThere = false;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok(isThere ? "5\t0\r\n*\t1\r\n1700000000\t" + key + "\t5\r\n" : ""));
  });
  services.Addresses["~unsubscribed"] = service.Address("/unsubscribed");
  services.ApplyCheatsHosts();
  for (const bool answers : {false, true}) {
    isThere = answers;
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Spring"}));
    const TArchiveInfo &told = dialogs.Archived.back();
    EXPECT_EQ(told.State, TArchiveInfo::State::Archived);
    EXPECT_EQ(told.Problem.find("without the latest unsubscribes") == std::string::npos, answers) << told.Problem;
    const std::string address = Address(1);
    EXPECT_EQ(BlockedElsewhere({&address, 1}, ReadFromArchive(archive, "Recipients/Blocked.txt")).size(), answers);
    // The first archive is unpacked again and deleted, so that the second round can begin with the
    // same campaign.
    if (answers) break;
    ask.Answer(Modal::Yes);
    ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), Folder());
    DeleteFile(archive);
  }
}

// The time for the send is an hour ago. The person decides: No ends it with the status of a
// stopped plan, and Yes sends at once.
TEST_F(SendSession, ATimeThatPassedLongAgoIsAskedAbout) {
  MakeList(2);
  const TDateTime slept = IncMinute(TDateTime::Now(), -60); // as after the machine has woken
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(false, slept), Loc("qsSendScheduledAborted"));
  EXPECT_THAT(server.Mails(), IsEmpty());
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(false, slept), "OK");
  EXPECT_THAT(server.Mails(), SizeIs(2));
}

// The program is closed while the send waits. The send must end without a question and give up its
// hold on the window, but the plan stays in the settings. The timer lets the report of the stage
// return first.
TEST_F(SendSession, AProgramThatWaitsForTheTimeEndsAtOnceAndKeepsThePlan) {
  MakeList(2);
  const auto end = QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [&](SendStage stage) {
    if (stage == SendStage::Waiting) QTimer::singleShot(0, &workspace->Sending, &TSendSession::EndAtOnce);
  });
  EXPECT_EQ(Send(false, IncMinute(TDateTime::Now(), 60)), Loc("qsSendScheduledAborted"));
  QObject::disconnect(end);
  EXPECT_FALSE(workspace->Flags.GetAppFlag(AppFlag::Sending)) << "the window may close";
  EXPECT_THAT(PlannedSends(workspace->Settings), SizeIs(1)) << "the next start asks";
  EXPECT_THAT(server.Mails(), IsEmpty());
}

/// Providers refuse a good login now and then.
TEST_F(SendSession, APlannedSendTriesALoginAgainThatHasWorked) {
  MakeList(2);
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp.Authentification = true;
    settings.Smtp.UserName = settings.Smtp.Password = "shop";
  });
  std::atomic<int> logins = 0;
  server.OnLogin = [&](const std::string &) { // while planning, at the time, and for the messages
    const int login = ++logins;
    return login == 2 || login == 4 ? "535 5.7.8 Error: authentication failed" : "";
  };
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Mails(), SizeIs(2));
  EXPECT_EQ(logins, 5);
}

/// Whoever sits before it needn't wait until the program gives up.
TEST_F(SendSession, APlannedSendTellsAtOnceWhatItsServerRefuses) {
  MakeList(1);
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp.Authentification = true;
    settings.Smtp.UserName = settings.Smtp.Password = "shop";
  });
  std::atomic<int> logins = 0;
  server.OnLogin = [&](const std::string &) { return ++logins > 1 ? "535 5.7.8 Error: authentication failed" : ""; };
  workspace->Sending.RetryPause = std::chrono::seconds(1);
  std::string told;
  QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged, [&] {
    const std::string &action = workspace->Sending.View().Mail.Action;
    // Takes the first text that begins with the refusal and stops the send. Later reports must not
    // set the timer again.
    if (!told.empty() || !action.starts_with(Loc("qsSmtpAuthError"))) return;
    told = action;
    QTimer::singleShot(0, &workspace->Sending, &TSendSession::Abort);
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 2)), Loc("qsSendScheduledAborted"));
  EXPECT_THAT(told, AllOf(HasSubstr("Trying again in 60 seconds"), HasSubstr("click \"Stop\" first")));
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::SendProperties)) << "where the password is";
}

// The server goes away after the send was planned and comes back while the question is open. The
// question has to close by itself, and the message leaves. The time of the first send is that of
// the real one, not the one that was planned.
TEST_F(SendSession, APlannedSendLeavesByItselfOnceItsServerIsBack) {
  MakeList(2);
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp.Authentification = true;
    settings.Smtp.UserName = settings.Smtp.Password = "shop";
  });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  std::atomic<bool> isAway = false;
  server.OnLogin = [&](const std::string &) { return isAway ? "-" : ""; };
  TNobodyThere nobody([&] { isAway = false; });
  workspace.emplace(settings, nobody, dialogs);
  workspace->Program.CheckList = 0;
  TSendSession &sending = workspace->Sending;
  sending.RetryPause = std::chrono::milliseconds(5);
  sending.OthersPatience = {};
  // The program tries for three seconds before it asks. The short pause between two tries makes
  // sure that several happen in that time.
  sending.ServerPatience = std::chrono::seconds(3);
  sending.LongAfter = std::chrono::seconds(1); // it was awake all the time
  ASSERT_TRUE(workspace->CheckWorkFolders() && workspace->Campaigns.LoadCampaign(Folder()));
  std::string told;
  const TDateTime planned(2024, 5, 6, 7, 8); // as if it had been away since
  QObject::connect(&sending, &TSendSession::ProgressChanged, [&] {
    if (sending.Stage() != SendStage::Waiting) return;
    // Until the server is away, an old date is written into the campaign at each report. If the
    // send kept it, the last comparison would be off by far more than ten minutes.
    if (!isAway) workspace->Campaign.ChangePreferences([&](auto &settings) { SetFirstSending(settings, planned); });
    // The time that is left is shown only while the send waits for its hour, so this is after the
    // planning.
    isAway = isAway || !sending.View().TimeLeft.empty();
    told += sending.View().Mail.Action;
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 3)), "OK");
  EXPECT_THAT(nobody.Asked, ElementsAre(HasSubstr("The message will leave as soon as it does")));
  EXPECT_THAT(told, HasSubstr("Trying again in 1 second"));
  EXPECT_THAT(server.Mails(), SizeIs(2));
  EXPECT_LT(SecondsBetween(FirstSending(workspace->Campaign.Preferences), TDateTime::Now()), 600)
      << "results count from when it left";
  workspace.reset();
}

// The copy was published while planning. Then a file takes the place of its folder, so it can't be
// published again at the planned time. The question waits until the file is gone, and closes by
// itself.
TEST_F(SendSession, APlannedSendLeavesByItselfOnceTheSiteOfItsWebCopyIsBack) {
  MakeList(2);
  const TFtpPeer ftp;
  const TPhpPeer web(ftp.Folder());
  std::string copy; // its folder on the site
  TNobodyThere nobody([&] { std::filesystem::remove(copy); });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  workspace.emplace(settings, nobody, dialogs);
  workspace->Program.CheckList = 0;
  TSendSession &sending = workspace->Sending;
  sending.RetryPause = std::chrono::milliseconds(5);
  sending.OthersPatience = {};
  sending.ServerPatience = std::chrono::seconds(1);
  ASSERT_TRUE(workspace->CheckWorkFolders() && workspace->Campaigns.LoadCampaign(Folder()));
  PublishOn(*workspace, ftp, web);
  QObject::connect(&sending, &TSendSession::StageChanged, [&](SendStage stage) {
    if (stage != SendStage::Waiting) return;
    copy = ftp.Folder() + sending.Order().WebCopyFolder;
    std::filesystem::remove_all(copy);
    // A file with the name of the folder, so that nothing can be uploaded below it.
    WriteFile(copy, "");
  });
  EXPECT_EQ(Send(false, IncSecond(TDateTime::Now(), 3)), "OK");
  EXPECT_THAT(nobody.Asked, ElementsAre(HasSubstr(Loc("qsHistoWebCopyFailed"))));
  EXPECT_THAT(server.Mails(), SizeIs(2));
  workspace.reset();
}

// Port 1 doesn't answer. The message at the end names the usual ports, the attempts are told under
// way, and the person is led to the settings of the server.
TEST_F(SendSession, WhileNoServerAnswersItIsLookedFor) {
  MakeList(1);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Smtp.Port = 1; });
  workspace->Sending.RetryPause = std::chrono::milliseconds(200);
  std::set<std::string> told;
  QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged,
                   [&] { told.insert(workspace->Sending.View().Mail.Action); });
  EXPECT_THAT(Send(), HasSubstr("The usual ports are 465 and 587"));
  EXPECT_THAT(told, Contains(LocFormat("qsSmtpConnects", "localhost")));
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::SendProperties));
}

/// The computer goes off before anybody comes.
enum class Stops { Login, Sender, Sleep };
struct TUnreadEnd : SendSession, testing::WithParamInterface<Stops> {};
// The question can't be read by anybody, because the program ends while it is open. So the plan
// has to stay, and the next start asks about it. With Yes both messages leave, and the plan is
// gone.
TEST_P(TUnreadEnd, IsToldByTheNextStart) {
  MakeList(2);
  const bool isLogin = GetParam() == Stops::Login, hasSlept = GetParam() == Stops::Sleep;
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp.Authentification = true;
    settings.Smtp.UserName = settings.Smtp.Password = "shop";
  });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  std::atomic<bool> isRefused = false;
  // The two refusals are switched by the same variable. It becomes true while the send waits, so
  // planning works, and is false again at the next start.
  server.OnLogin = [&](const std::string &) { return isRefused && isLogin ? "535 5.7.8 Error: refused" : ""; };
  server.OnRecipient = [&](const std::string &) { return isRefused ? "550 5.7.1 Sender refused" : ""; };
  struct TNobody : TScriptedAsk {
    std::function<void()> End;
    TAnswer Ask(const TQuestion &question) override {
      Asked.push_back(question.text);
      End();
      return {.closed = true};
    }
  } nobody;
  workspace.emplace(settings, nobody, dialogs);
  workspace->Program.CheckList = 0;
  workspace->Sending.RetryPause = std::chrono::milliseconds(5);
  workspace->Sending.OthersPatience = {};
  workspace->Sending.ServerPatience = std::chrono::seconds(1);
  nobody.End = [&] { workspace->Sending.EndAtOnce(); };
  ASSERT_TRUE(workspace->CheckWorkFolders() && workspace->Campaigns.LoadCampaign(Folder()));
  QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged,
                   [&] { isRefused = isRefused || !workspace->Sending.View().TimeLeft.empty(); });
  // For the case of sleep the time lies an hour back; the others wait three seconds.
  EXPECT_NE(Send(false, IncSecond(TDateTime::Now(), hasSlept ? -3600 : 3)), "OK");
  EXPECT_THAT(nobody.Asked, ElementsAre(HasSubstr(hasSlept ? "asleep" : "refused")));
  workspace.reset();

  isRefused = false;
  Start();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  ask.Answer(Modal::Yes);
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle; }));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Do you want to send it now?"));
  EXPECT_THAT(server.Mails(), SizeIs(2));
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty());
}
INSTANTIATE_TEST_SUITE_P(SendSession, TUnreadEnd, testing::Values(Stops::Login, Stops::Sender, Stops::Sleep));

// The plan and the date in the campaign are both an hour old. After No neither is left, so a
// second look asks nothing, and the campaign isn't opened for it. The date is read from the file,
// since no campaign is open.
TEST_F(SendSession, ASendThatTheProgramMissedIsAskedAboutOnce) {
  MakeList(2);
  const TDateTime missed = IncMinute(TDateTime::Now(), -60);
  campaign().ChangePreferences([&](TCampaignPreferences &preferences) { SetFirstSending(preferences, missed); });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  RememberPlannedSend(workspace->Settings, {Folder(), missed});
  workspace.reset();
  Start();
  ask.Answer(Modal::No);
  const size_t before = ask.Asked.size();
  workspace->Campaigns.RecallPlannedSends();
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_EQ(ask.Asked.size(), before + 1);
  EXPECT_FALSE(workspace->Campaign.IsOpen());
  EXPECT_EQ(TIni::FromFile(Folder() + CampaignFile::Preferences).ReadString("Others", "StartSendCmp"), "");

  // The same plan again, this time answered with Yes: the campaign is opened and sent.
  RememberPlannedSend(workspace->Settings, {Folder(), missed});
  ask.Answer(Modal::Yes);
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle; }));
  EXPECT_THAT(server.Mails(), SizeIs(2));
}

// The send was begun here and not finished, so each look asks again, as long as the answer is
// "later". A send of a colleague that reached the end of the list makes the question needless, and
// it is dropped.
TEST_F(SendSession, ASendThatHasStoppedIsAskedAboutUntilAColleagueHasFinishedIt) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const TRecordPlaces places = campaign().RecordPlaces();
  const std::vector<std::string> people{KeyOfAddress(Address(7), list())};
  workspace.reset();
  Start();
  std::this_thread::sleep_for(std::chrono::seconds(1)); // the order of sends is known by the second
  RememberPlannedSend(workspace->Settings, {Folder(), TDateTime::Now(), "1", true});
  for (const bool hasFile : {false, true}) {
    // The first round has no other record, and the second one in which people were only announced.
    // Neither says that the campaign is finished.
    if (hasFile) TSendRecord(places, "-", "1").Announce(people); // it reached nobody
    ask.Answer(Modal::Cancel);                                   // later
    workspace->Campaigns.RecallPlannedSends();
    EXPECT_THAT(PlannedSends(workspace->Settings), SizeIs(1)) << hasFile;
  }
  // Remembers which files were there, so that only the new ones are turned into a colleague's
  // below.
  const std::vector<std::string> before = GetFiles(places.Shared, "*");
  {
    TSendRecord colleague(places, "-", "1");
    colleague.Write(people, MessageFate::Arrived);
    colleague.ReachEndOfList();
  }
  for (const std::string &file : GetFiles(places.Shared, "*"))
    if (std::ranges::find(before, file) == before.end())
      WriteFile(file, Replace(ReadFile(file), ThisComputer(), std::string(32, 'c')));
  // The name of this computer was replaced in the new record by another of 32 characters. From
  // here on it must be read as the work of somebody else.
  ask.Asked.clear();
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty());
}

// No campaign is open at the start. "Later" keeps the plan and opens nothing. Yes opens the
// campaign and asks a second question with the number of people who wait, and No to that one ends
// the matter.
TEST_F(SendSession, ASendThatHasStoppedIsAskedAboutWhateverIsOpen) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  RememberPlannedSend(workspace->Settings, {Folder(), TDateTime::Now(), "1", true});
  workspace.reset();
  Start();
  ask.Answer(Modal::Cancel); // later
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_FALSE(workspace->Campaign.IsOpen());
  EXPECT_THAT(PlannedSends(workspace->Settings), SizeIs(1));
  ask.Answer(Modal::Yes); // opens it
  ask.Answer(Modal::No);
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_THAT(ask.Asked.back(), HasSubstr("2 recipients are still waiting"));
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty());
}

/// The service takes its time once the person has agreed.
TEST_F(SendSession, ASendThatEndsWithTheProgramWhileTheServiceIsAskedIsAskedAbout) {
  std::atomic<bool> isMute = false;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &) {
    if (!isMute) connection.Send(TRawServer::Ok(EncodeURLBase64("|COK|st=5|CanTrack=1|", false)));
    else connection.WaitForEnd();
  });
  services.Addresses["~qvservice"] = service.Address("/qv/account");
  services.ApplyCheatsHosts();
  MakeList(2);
  // The service falls silent as soon as the send registers with it, so the send stays in that
  // stage and the test can end it there.
  const auto begin = [&](TDateTime scheduled) {
    QObject::connect(&workspace->Sending, &TSendSession::StageChanged,
                     [&](SendStage stage) { isMute = stage == SendStage::Registering; });
    workspace->Sending.DoSendCampaign(false, scheduled);
    ASSERT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Registering; }));
  };
  const TDateTime later = IncMinute(TDateTime::Now(), 60);
  begin({});
  workspace->Sending.Abort();
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty());
  // A plan for the same campaign exists already. Sending it now marks the plan as begun, and
  // stopping takes that mark away without removing the plan.
  RememberPlannedSend(workspace->Settings, {Folder(), later, campaign().Preferences.CampaignId});
  begin({});
  EXPECT_TRUE(PlannedSends(workspace->Settings).at(0).HasBegun);
  workspace->Sending.Abort();
  EXPECT_FALSE(PlannedSends(workspace->Settings).at(0).HasBegun) << "the plan is still asked about";

  // First a send for later, then one for now. The question after the new start has to tell which
  // of the two it was.
  for (const bool isPlanned : {true, false}) {
    begin(isPlanned ? later : TDateTime());
    workspace.reset();
    Start();
    ask.Answer(Modal::Cancel); // later
    if (!isPlanned) ask.Answer(Modal::Cancel);
    ask.Asked.clear();
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
    workspace->Campaigns.RecallPlannedSends();
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(isPlanned ? "planned" : "2 recipients are still waiting")));
  }
}

// The plans come back in the order of their time and not in the order in which they were written
// down. A plan with the number of another one replaces it, so the renamed folder is gone after the
// last call.
TEST_F(SendSession, EachPlannedSendIsAskedAbout) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TDateTime soon = IncMinute(TDateTime::Now(), 60), later = IncMinute(soon, 60);
  // A folder that doesn't exist, with characters that could disturb the way in which plans are
  // stored.
  const std::string gone = disk / "Gone|=\\Spring/";
  RememberPlannedSend(workspace->Settings, {gone, later, "2"});
  RememberPlannedSend(workspace->Settings, {Folder(), soon, "1"});
  RememberPlannedSend(workspace->Settings, {Folder() + "renamed/", soon, "1"});
  RememberPlannedSend(workspace->Settings, {Folder(), soon, "1"});
  const auto folders = [&] {
    std::vector<std::string> all;
    for (const TPlannedSend &planned : PlannedSends(workspace->Settings)) all.push_back(planned.CampaignFolder);
    return all;
  };
  EXPECT_THAT(folders(), ElementsAre(Folder(), gone));
  workspace.reset();
  Start();
  // Both answers keep their plan: "later" for the first, and for the folder that isn't there No to
  // giving it up. The second time the answers are the other way round in effect, and both plans
  // go.
  ask.Answer(Modal::Cancel); // later
  ask.Answer(Modal::No);     // it isn't there, and is still wanted
  const size_t before = ask.Asked.size();
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_EQ(ask.Asked.size(), before + 2);
  EXPECT_THAT(folders(), ElementsAre(Folder(), gone));
  ask.Answer(Modal::No);
  ask.Answer(Modal::Yes);
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_THAT(folders(), IsEmpty());
}

// Two plans, four seconds apart. The first is taken up and waits, so the second can only be asked
// about when its turn comes. It has missed its time by then and is declined, so only the first
// campaign's two messages leave.
TEST_F(SendSession, WhileAPlannedSendWaitsTheNextIsAskedAboutAtItsTime) {
  MakeList(2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const std::string other = disk / "CampaignPath/Summer/";
  CopyTree(Folder(), other);
  const TDateTime soon = IncSecond(TDateTime::Now(), 4);
  RememberPlannedSend(workspace->Settings, {Folder(), soon, "1"});
  RememberPlannedSend(workspace->Settings, {other, IncSecond(soon, 4), "2"});
  workspace.reset();
  Start();
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // what has missed its time isn't wanted any more
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_TRUE(WaitUntil([&] { return PlannedSends(workspace->Settings).empty(); }, 90'000));
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("\"Summer\" was scheduled"), HasSubstr("send it now?")));
  EXPECT_THAT(server.Mails(), SizeIs(2));
}

// The program was killed after it had written to the first and the fourth. The next start has to
// read this from the record, mark them and tell it in the history, under the day of that send and
// only once, however many times the campaign is opened.
TEST_F(SendSession, WhoWasReachedBeforeACrashGetsNothingAgain) {
  MakeList(5);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  LeaveKilledSend({Address(0), Address(3)});
  const TRecordPlaces places = campaign().RecordPlaces();
  const int64_t yesterday = std::time(nullptr) - 24 * 3600;
  for (const std::string &folder :
       {places.Shared, places.Own}) // copied since, by a tool that gives them the present time
    for (const std::string &file : GetFiles(folder, "*")) {
      const std::string text = ReadFile(file), id = text.substr(7, 8);
      // The name of the file and the time in it are made a day older, while the file itself is
      // new. So the day in the history must come from the content and not from the date of the
      // file.
      WriteFile(file, Replace(text, id + "-", (std::ostringstream() << std::hex << yesterday).str() + "-"));
    }
  workspace.reset();
  Start();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  EXPECT_THAT(SentFlags(), ElementsAre("1", "", "", "1", ""));
  const std::string day = DateInWords(UTCToLocal(TDateTime::FromUnixTime(yesterday * 1000)));
  EXPECT_THAT(campaign().History.Nodes, testing::Contains(THistoryNode{1, day}));
  const auto interrupted = [&] { // lines of sessions that the history tells so
    return std::ranges::count(campaign().History.Nodes, THistoryNode{3, "2 messages sent"});
  };
  EXPECT_EQ(interrupted(), 1);
  ASSERT_TRUE(workspace->Campaigns.Open(Folder())); // without a save: nothing was changed here
  EXPECT_EQ(interrupted(), 1);
  EXPECT_EQ(Send(), "OK");
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  EXPECT_EQ(interrupted(), 1);
  // The three others, and nobody a second time.
  EXPECT_THAT(server.Reached(), ElementsAre(Address(1), Address(2), Address(4)));
}

// A second program has had the campaign open since before the send and knows nothing of it. When
// it saves its own text over the campaign, the four marks must not be lost, even when the date of
// the file says that nothing was changed.
TEST_F(SendSession, ACopyThatWasOpenedEarlierForgetsNobody) {
  MakeList(4);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  TWorkspace earlier(settings, ask, dialogs);
  ASSERT_TRUE(earlier.Campaigns.LoadCampaign(Folder()));
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  // The clock of another machine may be behind.
  const std::filesystem::path file = Folder() + CampaignFile::Recipients;
  // Moves the file's date back by an hour, as if the other computer had a slow clock.
  std::filesystem::last_write_time(file, std::filesystem::last_write_time(file) - std::chrono::hours(1));
  earlier.Campaign.Content.SetText("Hello again {Name}");
  ask.AnswerChoice(2); // the send has changed the settings: this copy is saved over them
  ASSERT_TRUE(earlier.Campaigns.SaveCampaign());
  EXPECT_EQ(earlier.Campaign.SentCount(), 4);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  EXPECT_THAT(SentFlags(), Each("1"));
}

// The program ends in the middle of 400 messages. Each message that the server took has to be
// marked, and nobody may stay announced. The rest is offered at the next start, and together all
// 400 get exactly one.
TEST_F(SendSession, TheEndOfTheProgramLeavesNobodyInDoubt) {
  constexpr int people = 400;
  MakeList(people);
  // Three milliseconds for each message, so that the end comes while plenty of people are left.
  server.OnMessage = [](const TMailServer::TMail &) { // slower than the progress is told
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    return "";
  };
  const auto end = QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged, [&] {
    if (server.Mails().size() > 20) workspace->Sending.EndAtOnce();
  });
  Send();
  QObject::disconnect(end);
  const size_t reached = server.Mails().size();
  EXPECT_LT(reached, people);
  EXPECT_FALSE(FileExists(Folder() + CampaignFile::Announced)) << "the machine may be started anew";
  EXPECT_EQ(campaign().SentCount(), static_cast<int>(reached));
  ask.Answer(Modal::Yes); // the next start asks whether the others shall get it
  workspace->Campaigns.RecallPlannedSends();
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(std::to_string(people - reached) + " recipients are still waiting")));
  EXPECT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Idle; }));
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty());
  const std::vector<std::string> all = server.Reached();
  EXPECT_EQ(all.size(), people);
  // As many different addresses as messages: nobody was written to twice and nobody was forgotten.
  EXPECT_EQ(std::set<std::string>(all.begin(), all.end()).size(), people);
}

// The row of a reader is deleted, and he is typed in again with "mailto:" before his address. That
// must be read as the same address, so the checks find nobody to write to, and the row gets his
// mark.
TEST_F(SendSession, WhoWasReachedAndComesBackInAnotherSpellingIsNobodyToWriteTo) {
  MakeList(2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Recipients.DeleteRows({list().Get(0)}));
  const TRow row = workspace->Recipients.InsertPerson({});
  workspace->Recipients.SetCell(row, list().GetFieldByContent(ContentKind::Email), "mailto:" + Address(0));
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(ask.Asked.back(), Loc("qsSendCanceledNoDest")) << "the checks count nobody";
  EXPECT_THAT(SentFlags(), Each("1"));
}

// The person's answer about those in doubt, and how many messages the server has after the next
// send.
struct TDoubtfulEnd {
  int answer;
  size_t reached;
};
class DoubtfulEnd : public SendSession, public testing::WithParamInterface<TDoubtfulEnd> {};

// Of four people the first was reached and the second only announced when the power failed. So the
// second is in doubt and the person is asked about him alone. No counts him as sent and names him
// in the history; Yes includes him in the next send.
TEST_P(DoubtfulEnd, APersonDecidesAfterAPowerCut) {
  MakeList(4);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  LeaveKilledSend({Address(0)}, {Address(0), Address(1)});
  // Another start of the computer is written into the record, and its second copy is deleted. So
  // the program can't find out by itself what became of the second person.
  for (const std::string &file : GetFiles(campaign().RecordPlaces().Shared, "*"))
    WriteFile(file, Replace(ReadFile(file), PresentStart(), "another-start"));
  std::filesystem::remove_all(campaign().RecordPlaces().Own);
  workspace.reset();
  Start();
  ask.Answer(GetParam().answer);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr(Address(1)), Not(HasSubstr(Address(0))))));
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Reached(), SizeIs(GetParam().reached));
  const bool isNamed = campaign().History.ToText().find("\t\t\t\t" + Address(1)) != std::string::npos;
  EXPECT_EQ(isNamed, GetParam().answer == Modal::No);
}

// The third and the fourth person have to be written to in either case, which makes two. With Yes
// the doubtful one is the third.
INSTANTIATE_TEST_SUITE_P(SendSession, DoubtfulEnd,
                         testing::Values(TDoubtfulEnd{Modal::No, 2}, TDoubtfulEnd{Modal::Yes, 3}));

// The server breaks off at the second person, so nobody can tell whether he has it. In the first
// round he is included again, and in the second he counts as sent. Each decision must be in the
// campaign itself, so that a colleague isn't asked once more.
TEST_F(SendSession, WhatIsDecidedAtTheEndOfASendAboutThoseInDoubtHoldsForEverybody) {
  MakeList(3);
  server.OnMessage = [&](const auto &mail) { return mail.Recipients[0] == Address(1) ? "+" : ""; };
  for (const bool again : {true, false}) {
    ask.Answer(again ? Modal::Yes : Modal::No);
    EXPECT_EQ(Send(), "OK");
    EXPECT_THAT(ask.Asked.back(), HasSubstr(Address(1)));
    EXPECT_THAT(SentFlags(), ElementsAre("1", again ? "" : "1", "1"));
    const std::string history = ReadFile(Folder() + CampaignFile::History);
    EXPECT_THAT(history, HasSubstr("included in the next send"));
    EXPECT_EQ(history.find("as \"sent\"") == history.npos, again);
    const size_t asked = ask.Asked.size();
    workspace.reset();
    // Without this folder the program only knows what lies beside the campaign, as on another
    // computer.
    std::filesystem::remove_all(disk / "data/Sent"); // as a colleague opens it
    Start();
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
    EXPECT_EQ(ask.Asked.size(), asked) << ask.Asked.back();
    EXPECT_THAT(SentFlags(), ElementsAre("1", again ? "" : "1", "1"));
  }
  EXPECT_EQ(Send(), "") << "nobody is left";
}

// The check is stopped at its first step, when the duplicate and the row without an address may
// already have been found. The list has to stay as it was.
TEST_F(SendSession, StoppingTheCheckDeletesNobody) {
  EXPECT_EQ(workspace->Recipients.ImportText("Email\tName\r\na0@x.example\tA\r\na0@x.example\tB\r\nnobody\tC\r\n"), 3);
  ask.StopAtStep(1);
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(list().GetCount(), 3);
  EXPECT_THAT(server.Mails(), IsEmpty());
}

// The value has one character more than is allowed. The person is told the limit and the column,
// and can have the row marked and shown.
TEST_F(SendSession, AValueThatIsTooLongIsToldWithItsColumnAndTheLimit) {
  MakeList(2);
  list().Get(1).SetField(1, std::string(257, 'x'));
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("more than 256 characters (column: Name)")));

  const int email = list().GetFieldByContent(ContentKind::Email);
  // The new row is a duplicate of the first and is taken out by the checks. When it is put back,
  // the mark still has to be on the row with the long value, and only there.
  workspace->Recipients.InsertLines(-1, {Address(0), {email}}); // which the checks take out, and put back
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "");
  EXPECT_EQ(list().GetCount(), 3);
  EXPECT_TRUE(list().Get(1).GetFlag(RowFlag::Marked)) << "he is to be found";
  EXPECT_EQ(list().GetFlagCount(RowFlag::Marked), 1);
}

/// Next month's spreadsheet calls it otherwise, and the new text was forgotten.
TEST_F(SendSession, AnotherColumnMakesNoOtherMessage) {
  campaign().Content.SetSource("<p>Hello {Name}</p>");
  const std::string named = DigestOfMessage(*workspace);
  campaign().Content.SetSource("<p>Hello {First_name}</p>");
  EXPECT_EQ(DigestOfMessage(*workspace), named);
  campaign().Content.SetSource("<p>Hello again {First_name}</p>");
  EXPECT_NE(DigestOfMessage(*workspace), named);
}

// The text was made from the HTML in two ways, and the digest has to be the same for both.
// Otherwise a campaign from before would count as another message.
TEST_F(SendSession, ATextThatAnEarlierVersionMadeMakesNoOtherMessage) {
  const std::string html = "<ul><li>Hello</ul>";
  campaign().Content.SetSource(html);
  campaign().Content.SetText(TextsOfHtml(html)[0]);
  const std::string now = DigestOfMessage(*workspace);
  campaign().Content.SetText(TextsOfHtml(html)[1]);
  EXPECT_EQ(DigestOfMessage(*workspace), now);
}

// Only the declaration of the charset differs between the two pages.
TEST_F(SendSession, AnotherCharsetMakesNoOtherMessage) {
  campaign().Content.SetSource("<meta charset=utf-8><p>Hello");
  const std::string now = DigestOfMessage(*workspace);
  campaign().Content.SetSource("<meta charset=ISO-8859-1><p>Hello");
  EXPECT_EQ(DigestOfMessage(*workspace), now);
}

// 150 links and the one for unsubscribing, which isn't counted against the limit. With 151 others
// the send is refused, as the case "TooManyLinks" shows.
TEST_F(SendSession, AsManyTrackedLinksAsAllowed) {
  MakeList(1);
  Track(campaign(), 150, true);
  EXPECT_FALSE(CheckCampaign(*workspace, workspace->Snapshot(BuildPurpose::Send)));
}

// The file claims to be compressed and breaks off. Sending without this list could reach people
// who don't want it, so the send stops. The message names the list in words, with the name filled
// in.
TEST_F(SendSession, ABlacklistThatCantBeReadStopsTheSendWithItsName) {
  MakeList(2);
  const std::string list = workspace->Folders.Blacklists + "DefaultEmails.dbe";
  workspace->Blacklists.Load();
  WriteFile(list, "#TABDEF\t1\t9\t7\r\nEmail\tStr\t12\r\n#END\r\n#DEFLATE\r\ncut off");
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("Blocked addresses"), Not(HasSubstr("%s")))));
  EXPECT_THAT(server.Mails(), IsEmpty());
}

// One reason for a refusal: the name of the case, the key of the text that is shown, the page to
// which the person is led, and a function that spoils the campaign in just this way.
struct TRefusedSend {
  const char *name, *key;
  SendPlace place;
  std::function<void(TCampaign &)> spoil;
};

class RefusedSend : public SendSession, public testing::WithParamInterface<TRefusedSend> {};

// The campaign is good until spoil has run, so the refusal can only come from that. In each case
// nothing leaves, one page is shown, and the session is ready for the next try.
TEST_P(RefusedSend, TellsWhyAndWhere) {
  MakeList(2);
  GetParam().spoil(campaign());
  if (GetParam().place == SendPlace::Links) ask.Answer(Modal::No); // the person wants to set the link by hand
  if (GetParam().place == SendPlace::Recipients) {                 // offered to be marked, then to be shown
    ask.Answer(Modal::Yes);
    ask.Answer(Modal::Yes);
  }
  EXPECT_EQ(Send(), "");
  // Only the first 25 characters are compared, since the texts can have places for numbers and
  // names further on.
  const std::string wanted = Loc(GetParam().key).substr(0, 25);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr(wanted)));
  EXPECT_THAT(windows.Places, ElementsAre(GetParam().place));
  EXPECT_THAT(server.Mails(), IsEmpty());
  EXPECT_EQ(workspace->Sending.Stage(), SendStage::Idle);
  EXPECT_FALSE(workspace->Flags.GetAppFlag(AppFlag::Sending));
}

namespace {

// The second row is spoiled where rows are concerned, so the list still has a good one. The two
// cases for rows have a value that is too long and a line with too many columns.
const TRefusedSend refusedSends[] = {
    {"SampleServer", "qsSMTPErroneous", SendPlace::SendProperties,
     [](TCampaign &campaign) {
       campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Smtp.Server = "smtp.example.com"; });
     }},
    {"BadHeaderAddress", "qsHeadFailMsg_err02", SendPlace::Header,
     [](TCampaign &campaign) {
       campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "shop.example.org"; });
     }},
    {"NoUnsubscribeLink", "qsAddUnsubscribeLine", SendPlace::Links,
     [](TCampaign &campaign) { Track(campaign, 1, false); }},
    {"TooManyLinks", "qsTooMuchTrackingLinks", SendPlace::Links,
     [](TCampaign &campaign) { Track(campaign, 151, true); }},
    {"TooManySeparators", "qsSomeTooMuchSepMark", SendPlace::Recipients,
     [](TCampaign &campaign) { campaign.Recipients.Get(1).SetLine("b@x.example\tB\t\t\t\t\t\t\tmore"); }},
    {"TooLongData", "qsSomeTooMuchSubstDataMark", SendPlace::Recipients,
     [](TCampaign &campaign) { campaign.Recipients.Get(1).SetField(1, std::string(257, 'x')); }},
    {"NobodyLeft", "qsSendCanceledNoDest", SendPlace::TestOrSend,
     [](TCampaign &campaign) { campaign.Reached.RazSent(campaign.Recipients, true); }},
};

} // namespace

INSTANTIATE_TEST_SUITE_P(SendSession, RefusedSend, testing::ValuesIn(refusedSends),
                         [](const auto &info) { return std::string(info.param.name); });

// A shorter list is imported by mistake, with the answer that its people get the message again.
// Undo brings back the first list, and with it the four marks, whether the wrong state was saved
// in between or not. A new text must not reach anybody then.
TEST_F(SendSession, WhoGetsItAgainWithAWrongListHasItWhenTheOldOneReturns) {
  for (const bool isSaved : {false, true}) {
    SCOPED_TRACE(isSaved);
    if (isSaved) ask.Answer(Modal::No); // who has it from the first time
    MakeList(4);
    ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    ask.Answer(Modal::No); // they get it again
    ASSERT_EQ(workspace->Recipients.ImportText("Email\tName\r\n" + Address(1) + "\tB\r\n" + Address(2) + "\tC\r\n"), 2)
        << testing::PrintToString(ask.Asked);
    EXPECT_EQ(SentFlags(), std::vector<std::string>(2));
    if (isSaved) {
      ASSERT_TRUE(workspace->Campaigns.SaveCampaign()); // colleagues know it
    }
    workspace->Recipients.Undo();
    ASSERT_EQ(list().GetCount(), 4);
    campaign().Content.SetText("Hello again {Name}");
    const size_t before = server.Mails().size();
    Send();
    EXPECT_EQ(server.Mails().size(), before) << testing::PrintToString(ask.Asked);
  }
}

/// An agency copies a customer's campaign for the next one. His own page to unsubscribe comes along.
TEST_F(SendSession, ThePageWhereAnotherCompanysPeopleUnsubscribeIsAskedAbout) {
  const std::string page = "https://baker.example/bye?mail={Email}";
  Track(campaign(), 0, false);
  campaign().Content.SetSource("<a href=\"" + page + "\">Unsubscribe</a>");
  campaign().Content.Change([&](TMessageRecords &message) {
    message.Links.AddTrackedLink(page, true);
    message.HeaderInfos.FromMail = "info@baker.example";
  });
  EXPECT_TRUE(PrepareUnsubscribing(*workspace, windows));
  // Notes who uses this page, which is what the later senders are compared with.
  TSenders(*workspace).Note(campaign());
  for (const auto &[sender, isAsked] : {std::pair("ann@baker.example", false), {"info@books.example", true}}) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    if (isAsked) ask.Answer(Modal::Cancel);
    EXPECT_EQ(PrepareUnsubscribing(*workspace, windows), !isAsked) << sender;
  }
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(page)));
}

// The link itself only says "click here", and the words about unsubscribing stand before it. The
// question has to name this link, and neither the one before that sentence nor the one behind it.
TEST_F(SendSession, TheLinkThatALineAboutUnsubscribingMeansIsNamed) {
  Track(campaign(), 0, false);
  campaign().Content.SetSource(
      "<p>A <a href=\"https://shop.example\">shop</a>. To unsubscribe, "
      "<a href=\"https://maker.example/out?c=77\">click here</a>. <a href=\"https://x.example\">Help</a></p>");
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(PrepareUnsubscribing(*workspace, windows));
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("click here (https://maker.example/out?c=77)"),
                                           Not(HasSubstr("x.example)")), Not(HasSubstr("shop.example)")))));
}

// The address of a reader is changed after the send, which takes nothing away from what he has
// got. He is asked about with the same text and with a corrected one. Only the new person gets the
// fourth message.
TEST_F(SendSession, WhoHasItAtHisFormerAddressIsAskedAbout) {
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  workspace->Recipients.SetCell(list().Get(1), list().GetFieldByContent(ContentKind::Email), "moved@y.example");
  for (const char *words : {"Hello {Name}", "Hello again"}) { // the others don't get a corrected one either
    campaign().Content.SetText(words);
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "");
    EXPECT_THAT(ask.Asked.back(), HasSubstr("moved@y.example"));
  }
  workspace->Recipients.InsertLines(-1, {"new@y.example", {list().GetFieldByContent(ContentKind::Email)}});
  ask.Answer(Modal::Yes); // only to the new one
  EXPECT_EQ(Send(), "OK");
  ASSERT_EQ(server.Mails().size(), 4U);
  EXPECT_EQ(server.Mails().back().Recipients, std::vector<std::string>{"new@y.example"});
}

/// Everybody is included again by mistake, and the message is the one that they have, some at a former address.
TEST_F(SendSession, WhoIsLeftOutOfASecondRoundStaysSoWhateverHisAddress) {
  const auto add = [&](const std::string &address) {
    workspace->Recipients.InsertLines(-1, {address, {list().GetFieldByContent(ContentKind::Email)}});
  };
  MakeList(3);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  workspace->Recipients.SetCell(list().Get(1), list().GetFieldByContent(ContentKind::Email), "moved@y.example");
  add("new@y.example");
  std::vector<std::string> reached{Address(0), Address(1), Address(2), "new@y.example"};
  ask.Answer(Modal::Yes); // to the others only
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string text = campaign().Content.GetText();
  campaign().Content.SetText("Another message");
  // With another text all four count as having had an earlier message, also the one with the new
  // address. With the former text nobody does, since it is the message that they have.
  EXPECT_EQ(CountOfEarlierMessages(*workspace), 4);
  campaign().Content.SetText(text);
  EXPECT_EQ(CountOfEarlierMessages(*workspace), 0);
  for (const auto clear : {EmailsDbClear, TrackingAndEmailsDBClear}) {
    clear(campaign(), {});
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    // Only the first of the three sends may ask. Each time one more person has come in, and he
    // alone is added to those who were reached.
    for (const bool isAsked : {true, false, false}) {
      reached.push_back("late" + std::to_string(reached.size()) + "@y.example");
      add(reached.back());
      ask.Asked.clear();
      if (isAsked) ask.Answer(Modal::Yes); // to the others only
      EXPECT_EQ(CountOfEarlierMessages(*workspace), 0);
      EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
      EXPECT_EQ(ask.Asked.size(), isAsked);
      EXPECT_THAT(server.Reached(), testing::UnorderedElementsAreArray(reached));
    }
  }
}

/// She rings up, and her new address is typed in: beside the former row, in its place, or into a copy of the campaign.
TEST_F(SendSession, WhoHasItByHisDetailsIsAskedAboutWhereverHeCameFrom) {
  const auto typeIn = [&](const std::vector<std::string> &values) {
    const TRow row = workspace->Recipients.InsertPerson({});
    for (size_t i = 0; i < values.size(); ++i) workspace->Recipients.SetCell(row, static_cast<int>(i), values[i]);
  };
  ASSERT_EQ(workspace->Recipients.ImportText("Email\tFirst name\tName\tPhone\n"
                                             "carmen@old.example\tCarmen\tVidal\t600111222\n"
                                             "pedro@old.example\tPedro\tSantos\t600333444\n"),
            2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  typeIn({"carmen@new.example", "Carmen", "Vidal", "600111222"});
  typeIn({"other@new.example", "Carmen", "Soto", "600555666"});
  ask.Answer(Modal::Yes); // nothing more for her
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("carmen@new.example (carmen@old.example)")));
  EXPECT_THAT(server.Reached(), ElementsAre("carmen@old.example", "other@new.example", "pedro@old.example"));

  ask.Answer(Modal::Yes);
  // His former row is deleted before the new one is typed in, so he can only be known from the
  // record of the send. With No he gets it once more, as the fourth message.
  ASSERT_TRUE(workspace->Recipients.DeleteRows({list().Get(1)}));
  typeIn({"pedro@new.example", "Pedro", "Santos", "600333444"});
  ask.Asked.clear();
  ask.Answer(Modal::No); // once more
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("pedro@new.example")));

  ask.AnswerText("Copy");
  ask.Answer(Modal::Yes); // nobody counts as having received it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  ask.Answer(Modal::Yes);
  // The copy loses all its rows and gets one person with a new address. She has the message from
  // the original, and so is asked about here as well.
  ASSERT_TRUE(workspace->Recipients.DeleteRows(RowsWhere(list().Rows(), [](const TRow &) { return true; })));
  typeIn({"soto@third.example", "Carmen", "Soto", "600555666"});
  ask.Asked.clear();
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("soto@third.example")));
  EXPECT_EQ(server.Mails().size(), 4U);
}

/// One has it at a former address, and one at the same: from another campaign, or from this one before everybody was included again.
TEST_F(SendSession, WhoIsntWrittenToAgainStaysOutWhateverIsAskedNext) {
  ASSERT_EQ(workspace->Recipients.ImportText("Email\tFirst name\tName\tPhone\n"
                                             "mara@old.example\tMara\tVidal\t600111222\n"
                                             "oskar@same.example\tOskar\tLund\t600333444\n"),
            2);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string original = campaign().Folder;
  for (const bool isCopy : {true, false}) {
    SCOPED_TRACE(isCopy);
    if (isCopy) {
      ask.AnswerText("Copy");
      ask.Answer(Modal::Yes); // nobody counts as having received it
      ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
    } else {
      DelTree(campaign().Folder);
      ASSERT_TRUE(workspace->Campaigns.LoadCampaign(original));
      // Forgets what the first round has learned about her address, so that the second round has
      // to ask again.
      ForgetMoved(workspace->Folders.Blacklists, {{KeyOfPerson("mara@old.example"), "mara@new.example"}});
      EmailsDbClear(campaign());
      ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    }
    ASSERT_TRUE(workspace->Recipients.DeleteRows({list().Get(0)}));
    const TRow row = workspace->Recipients.InsertPerson({});
    for (int i = 0; const char *value : {"mara@new.example", "Mara", "Vidal", "600111222"})
      workspace->Recipients.SetCell(row, i++, value);
    ask.Asked.clear();
    ask.Answer(Modal::Yes); // nothing more for her
    ask.Answer(Modal::Cancel);
    EXPECT_EQ(Send(), "");
    // The second question may only name the one with the unchanged address, since the other was
    // left out by the first.
    const auto onlyOskar = AllOf(HasSubstr("oskar@same.example"), Not(HasSubstr("mara@new.example")));
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("mara@new.example"), onlyOskar));
    ask.Asked.clear();
    ask.Answer(Modal::Yes); // once more
    EXPECT_EQ(Send(), "OK");
    EXPECT_THAT(ask.Asked, ElementsAre(onlyOskar));
    EXPECT_THAT(server.Reached(), Not(Contains("mara@new.example")));
  }
}

// Three campaigns have the same message. The second one was sent, too, but only to a person who
// isn't in the third. So the question may name the first alone.
TEST_F(SendSession, OnlyCampaignsThatWroteToTheseReadersAreNamed) {
  MakeList(1);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string first = campaign().Folder;
  const auto copyAs = [&](const char *name) {
    ask.AnswerText(name);
    ask.Answer(Modal::Yes); // nobody counts as having received it
    ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  };
  copyAs("Strangers");
  workspace->Recipients.InsertLines(-1, {"new@y.example", {list().GetFieldByContent(ContentKind::Email)}});
  ask.Answer(Modal::Yes); // only to the new one
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(first));
  copyAs("Third");
  ask.Asked.clear();
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr(LastFolder(first)), Not(HasSubstr("Strangers")))));
}

/// Somebody reads his checklist while a colleague sends a copy.
TEST_F(SendSession, WhoGetsTheMessageFromACopyMeanwhileIsLeftToIt) {
  struct : TScriptedSendDialogs {
    std::function<void()> OnCheck;
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return OnCheck(), true; }
  } reading;
  reading.OnCheck = [&] {
    // The records have a new identity, as those of another campaign, and lie beside this one. The
    // first has the digest of this message.
    TSendRecord copy(RecordPlacesOf(campaign().Folder, NewRecordId()), "", DigestOfMessage(*workspace));
    const std::vector people{KeyOfAddress(Address(1), list()), KeyOfPerson("former@x.example")};
    copy.Announce(people);
    copy.Write(people, MessageFate::Arrived);
    KeepMoved(workspace->Folders.Blacklists, {{KeyOfPerson("former@x.example"), Address(3)}});
    // This one names the digest only among its wordings, and so has to be found by that.
    TSendRecord corrected(RecordPlacesOf(campaign().Folder, NewRecordId()), "",
                          MessageInWordings("17", {DigestOfMessage(*workspace)}));
    corrected.Write(std::vector{KeyOfAddress(Address(4), list())}, MessageFate::Arrived);
  };
  MakeList(5);
  workspace->Sending.Dialogs = &reading;
  workspace->Program.CheckList = 1;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Mails().size(), 2U);
  EXPECT_THAT(campaign().History.ToText(), HasSubstr(Address(1)));
}

/// On a computer to which a tool copies the folder, without its locks.
TEST_F(SendSession, ACopyThatIsBeingSentElsewhereIsAwaited) {
  std::optional<TSendRecord> record;
  std::vector<std::string> people;
  struct : TScriptedSendDialogs {
    std::function<void()> OnCheck;
    bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return OnCheck(), true; }
  } reading;
  reading.OnCheck = [&] {
    record.emplace(RecordPlacesOf(campaign().Folder, NewRecordId()), "", DigestOfMessage(*workspace));
    people = {KeyOfAddress(Address(1), list())};
    record->Announce(people);
    QTimer::singleShot(2000, [&] {
      // Nothing may have left while somebody is only announced. The record is closed after the
      // result is in it, which ends the wait.
      EXPECT_EQ(server.Mails().size(), 0U);
      record->Write(people, MessageFate::Arrived);
      record.reset();
    });
  };
  MakeList(3);
  workspace->Sending.Dialogs = &reading;
  // The fixture doesn't wait for others at all, so a patience longer than the two seconds has to
  // be set here.
  workspace->Sending.OthersPatience = std::chrono::seconds(30);
  workspace->Program.CheckList = 1;
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Mails().size(), 2U);
}

/// Both have pressed the button: one goes first.
TEST_F(SendSession, ACopyThatIsBeingSentIsAwaited) {
  MakeList(3);
  TSameMessage copy(*workspace);
  ASSERT_TRUE(copy.BeginTurn());
  QTimer::singleShot(1000, [&] {
    EXPECT_EQ(server.Mails().size(), 0U);
    TSendRecord record(RecordPlacesOf(campaign().Folder, NewRecordId()), "", DigestOfMessage(*workspace));
    const std::vector people{KeyOfAddress(Address(1), list())};
    record.Announce(people);
    record.Write(people, MessageFate::Arrived);
    copy.EndTurn();
  });
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Mails().size(), 2U);
}

/// A long list is compared on another thread, behind a window.
TEST_F(SendSession, OfALongListOnlyThoseGetTheMessageWhomNoCopyHasReached) {
  struct TWindow : TScriptedAsk {
    void RunWithProgress(const std::string &caption, bool canStop,
                         const std::function<void(TProgress &)> &work) override {
      // The thread is a temporary, so it is joined at the end of this line: the work runs on
      // another thread, but the call returns only when it is done, as the caller expects.
      std::jthread([&] { TScriptedAsk::RunWithProgress(caption, canStop, work); });
    }
  } window;
  constexpr int many = 50'000;
  MakeList(many);
  std::vector<std::string> people;
  for (int i = 1; i < many; ++i) people.push_back(KeyOfAddress(Address(i), list()));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  {
    TSendRecord copy(RecordPlacesOf(campaign().Folder, NewRecordId()), "", DigestOfMessage(*workspace));
    copy.Announce(people);
    copy.Write(people, MessageFate::Arrived);
  }
  ask.Progress = &window;
  ask.Answer(Modal::Yes); // to the others
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(server.Mails().size(), 1U);
  EXPECT_EQ(campaign().SentCount(), many);
}

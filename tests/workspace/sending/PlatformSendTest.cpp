// Whole campaigns that the real service delivers, compared with what this program sends itself.
#include "campaign/AnotherMessage.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "engine/blocks/BlockDecode.h"
#include "message/TextOfHtml.h"
#include "online/LocalServers.h"
#include "online/ServiceMemory.h"
#include "peers/Peers.h"
#include "publishing/MessageLinks.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "routing/OpenSessions.h"
#include "routing/RoutingSessions.h"
#include "routing/SessionPeople.h"
#include "sending/PlannedSend.h"
#include "sending/SendSession.h"
#include "sending/SentFlags.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Database.h"
#include "shared/MessageProofs.h"
#include "shared/OptionsFile.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include "workspace/Campaigns.h"
#include "workspace/sending/SendFixture.h"
#include <QCoreApplication>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <regex>
#include <set>
#include <thread>

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

class PlatformSend : public SendSession {
protected:
  PlatformSend() {
    service.LetIn(disk / "data/");
    for (const char *key : {"qvservice", "qvserviceNewSession", "qvupdatedownload", "qvserviceUpdate"})
      services.Addresses["~" + std::string(key)] = service.ProgramsUrl() + "/qv/none";
    services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    TLocalServers::AllowInTests(service.RecipientsUrl());
    services.Addresses["~unsubscribed"] = service.ProgramsUrl() + "/qv/unsubscribed";
    services.Addresses["~abuseswebservice"] = service.ProgramsUrl() + "/qv/abuses?account=%s&after=%s";
    services.Addresses["~getRoutingServerDate"] = service.ProgramsUrl() + "/qv/date";
    services.ApplyCheatsHosts();
  }
  void UseRouting(bool use) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Routing.Use = use; });
  }
  /// Until the platform has nothing left to do with the latest session.
  const TRoutingSession *WaitForEnd() {
    TRoutingSessions &sessions = workspace->RoutingSessions;
    sessions.SetShown(true);
    const auto ended = [&] {
      const bool isOver = !sessions.Items().empty() && (sessions.Items().front().Percent == 100 ||
                                                        sessions.Items().front().State == RoutingState::Stopped);
      if (!isOver) sessions.Refresh();
      return isOver;
    };
    EXPECT_TRUE(WaitUntil(ended));
    return &sessions.Items().front();
  }

  TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(server.Port()) + "\nRetrySeconds=1"};
};

namespace {

std::string WithoutIds(std::string message) {
  message = std::regex_replace(message, std::regex("----=_Part_[0-9_.]+"), "BOUNDARY");
  message = std::regex_replace(message, std::regex("Message-ID: <[^>]*>"), "Message-ID: <>");
  message = std::regex_replace(message, std::regex("X-Letter: [^\r]*\r\n"), ""); // what the platform needs
  return std::regex_replace(message, std::regex("Date: [^\r]*"), "Date:");
}

std::map<std::string, std::string> ByRecipient(const std::vector<TMailServer::TMail> &mails) {
  std::map<std::string, std::string> found;
  for (const TMailServer::TMail &mail : mails) {
    EXPECT_THAT(mail.Recipients, SizeIs(1));
    EXPECT_TRUE(found.emplace(mail.Recipients.front(), WithoutIds(mail.Text)).second) << "twice";
  }
  return found;
}

} // namespace

TEST_F(PlatformSend, PeopleReceiveWhatADirectSendGives) {
  constexpr int people = 100;
  for (const auto &[charset, word] :
       {std::pair("utf-8", "été"), {"iso-8859-1", "été"}, {"windows-1251", "лето"}, {"iso-2022-jp", "東京屋"}}) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/" + charset + "/"));
    const std::string names[] = {word, word + std::string(" & <Sons>"), "O'Brien \"x\\y\"", "Anna", "50 % = [half]"};
    std::string text = "Email\tName\tTown\r\n";
    for (int i = 0; i < people; ++i)
      text += Address(i) + "\t" + names[i % 5] + " " + std::to_string(i) + "\t" + (i % 3 ? "Paris" : "Nice") + "\r\n";
    ASSERT_EQ(workspace->Recipients.ImportText(text), people);
    campaign().References.Items = {
        {"offer",
         {{"south", word + std::string(" {Name}"), false, {{true, "Town", SeekKind::Equal, "Nice"}}},
          {"north", "[N]{Town}", false, {{true, "Town", SeekKind::Equal, "Paris"}}}}}};
    campaign().Content.SetText("Hello {Name} [" + std::string(word) +
                               "]\r\n{ref_offer} http://a.example/?t={Town}\r\n");
    campaign().Content.SetSource("<html><body>{Name}, {ref_offer} <a href=\"http://shop.example/?n={Name}\">" +
                                 std::string(word) + "</a> <a href=\"http://shop.example/bye\">bye</a><!-- " + charset +
                                 " --></body></html>");
    campaign().Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = true;
      message.Links.UnsubscribeTrackedLink("http://shop.example/bye", true);
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.FromName = word;
      message.HeaderInfos.Subject = "News [1] for {Name}";
      message.HeaderUse.Mailer = false; // the platform has none
    });
    campaign().Content.SetProjectCharset(charset);
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp.Server = "localhost";
      settings.Smtp.Port = server.Port();
      settings.Smtp.Sender = "shop@example.org";
      settings.PauseCount = 0;
      settings.Routing.Use = false;
    });
    const size_t before = server.Mails().size();
    if (before > 0) ask.Answer(Modal::Yes); // they have nearly the same text from the campaign before
    ASSERT_EQ(Send(), "OK") << charset << testing::PrintToString(ask.Asked);
    campaign().Reached.RazSent(list(), false);
    UseRouting(true);
    ask.Answer(Modal::Yes); // the same message once more
    ASSERT_EQ(Send(), "OK") << charset << testing::PrintToString(ask.Asked);
    EXPECT_THAT(SentFlags(), Each("1"));
    const TRoutingSession *session = WaitForEnd();
    EXPECT_EQ(session->Recipients, people);
    EXPECT_EQ(session->Npai, 0);
    const std::vector<TMailServer::TMail> mails = server.Mails();
    ASSERT_EQ(mails.size(), before + 2 * people);
    const auto middle = mails.begin() + static_cast<ptrdiff_t>(before) + people;
    const auto direct = ByRecipient({middle - people, middle}), routed = ByRecipient({middle, mails.end()});
    ASSERT_EQ(direct.size(), routed.size());
    for (const auto &[address, message] : direct) ASSERT_EQ(routed.at(address), message) << charset;
    const std::string id = mails.back().Text.substr(mails.back().Text.find("Message-ID: "), 80);
    const auto proves = [&](const std::string &quoted) {
      return IsProven(quoted, CompanyKeys(workspace->Folders.Blacklists),
                      lowercaseStringToMd5(mails.back().Recipients.front()));
    };
    EXPECT_TRUE(std::ranges::any_of(QuotedMessageIds(id), proves)) << id << " is what an answer names";
  }
}

/// What the links of a mail say by which its recipient unsubscribes: they name him. Those of the text version are "text".
static std::vector<std::string> UnsubscribingLinks(const TMailServer::TMail &mail) {
  const std::string text = std::regex_replace(mail.Text, std::regex("=\r\n"), "");
  const size_t plain = text.find("text/plain"), html = text.find("text/html");
  std::vector<std::string> found;
  const std::regex address("<http[^>]*" + mail.Recipients.front()), link("<a href=[^>]*>(<img[^>]*>)?[^<]*");
  const std::string textVersion = text.substr(plain, html - plain), page = text.substr(html);
  for (std::sregex_iterator at(textVersion.begin(), textVersion.end(), address), end; at != end; ++at)
    found.emplace_back("text");
  for (std::sregex_iterator at(page.begin(), page.end(), link), end; at != end; ++at)
    if (const std::string tag = at->str(); tag.find(mail.Recipients.front()) != tag.npos)
      found.push_back(tag.substr(tag.rfind('>') + 1));
  return found;
}

TEST_F(PlatformSend, OnlyTheChosenPlaceUnsubscribesAndOnlyInItsMessage) {
  constexpr int people = 3;
  MakeList(people);
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = 1; });
  campaign().Content.Change([&](TMessageRecords &message) { message.TrackingActive = true; });
  const auto link = [&](const std::string &text) { return "<a href=\"https://shop.example\">" + text + "</a> "; };
  const auto write = [&](const std::string &html) {
    campaign().Content.SetSource(html);
    campaign().Content.SetText(EditorHtml2Text(html, true));
  };
  const auto expectInAll = [&](const std::vector<std::string> &expected) {
    for (const bool byPlatform : {false, true}) {
      UseRouting(byPlatform);
      const size_t before = server.Mails().size();
      ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
      ASSERT_TRUE(WaitUntil([&] { return server.Mails().size() == before + people; }));
      const std::vector<TMailServer::TMail> mails = server.Mails();
      for (size_t i = before; i < mails.size(); ++i) EXPECT_EQ(UnsubscribingLinks(mails[i]), expected) << mails[i].Text;
      campaign().Reached.RazSent(list(), false);
      ask.Answer(Modal::Yes); // the same message once more
    }
  };
  write(link("<img src=\"http://shop.example/logo.png\">") + link("Buy roses") + link("no more"));
  TMessageLinks links(*workspace, workspace->Internet, workspace->Recipients);
  links.SetUnsubscribe(0, true, 2);
  expectInAll({"text", "no more"});

  BeginAnotherMessage(campaign(), OldResults::Keep);
  write(link("Buy tulips"));
  EXPECT_FALSE(campaign().Content.Links.IsLinkForUSB());
  ask.Answer(Modal::Yes); // adds the line
  expectInAll({"text", "Unsubscribe"});
}

TEST_F(PlatformSend, NobodyIsAskedToSaveWhatOnlyTheServiceHasTold) {
  services.Addresses["~qvserviceNewSession"] = service.ProgramsUrl() + "/qv/session";
  services.ApplyCheatsHosts();
  MakeList(1);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_TRUE(WaitUntil([&] { return !campaign().Preferences.StatId.empty(); })) << "it comes after the send";
  EXPECT_FALSE(campaign().IsDirty());
  EXPECT_THAT(ReadFile(Folder() + CampaignFile::Preferences), HasSubstr("StatID=" + campaign().Preferences.StatId));
}

/// The campaigns folder comes back from a backup to a colleague whose program didn't run meanwhile.
class RestoredFolder : public PlatformSend {
protected:
  RestoredFolder() {
    services.Addresses["~qvserviceNewSession"] = service.ProgramsUrl() + "/qv/session";
    services.ApplyCheatsHosts();
    MakeList(people);
  }
  void SendAfterBackup(TDateTime scheduled = {}, bool test = false) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    CopyTree(campaigns, backup);
    ASSERT_EQ(Send(test, scheduled), "OK") << testing::PrintToString(ask.Asked);
    ASSERT_TRUE(WaitUntil([&] { return !campaign().Preferences.StatId.empty(); }));
  }
  void RestoreForColleague() {
    const std::string folder = Folder(), lists = workspace->Folders.Blacklists;
    workspace.reset();
    DelTree(campaigns);
    CopyTree(backup, campaigns);
    StoreFolders(colleague, other);
    TIni options = TIni::FromFile(other / "data/Options.Ini");
    options.WriteString("Options", "CampaignPath", campaigns);
    options.WriteString("Options", "BlacklistPath", lists);
    options.SaveTo(other / "data/Options.Ini");
    service.LetIn(other / "data/");
    Start(colleague);
    ASSERT_TRUE(workspace->Campaigns.Open(folder)) << testing::PrintToString(ask.Asked);
    ask.Asked.clear();
  }
  /// The campaign's folder alone, for who has sent.
  void PutBack() {
    const std::string folder = Folder();
    EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(campaigns + "Other" + std::to_string(++others_) + "/"));
    DelTree(folder);
    CopyTree(backup + folder.substr(campaigns.size()), folder);
    ask.Asked.clear();
  }
  void TakeCopy(const std::string &name) {
    ask.AnswerText(name);
    ask.Answer(Modal::Yes); // a new campaign: everybody gets it
    ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs()) << testing::PrintToString(ask.Asked);
    ask.Asked.clear();
  }

  static constexpr int people = 3;
  const std::string campaigns = disk / "CampaignPath/", backup = disk / "backup/";
  TTemporaryFolder other;
  TSettings colleague{other / "settings"};

private:
  int others_ = 0;
};

TEST_F(RestoredFolder, WhomItHasForgottenTheServiceRemembers) {
  SendAfterBackup();
  RestoreForColleague();
  ask.Answer(Modal::Cancel);
  EXPECT_NE(Send(), "OK");
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("reached 3 recipients"), HasSubstr("knows of only 0"))));
  EXPECT_THAT(server.Mails(), SizeIs(people));
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Mails(), SizeIs(2 * people));
}

TEST_F(RestoredFolder, TheResultsOfOneCampaignGoOnArriving) {
  campaign().Content.SetSource("<a href=\"https://shop.example/bye\">Unsubscribe</a>");
  campaign().Content.Change([](TMessageRecords &message) {
    message.TrackingActive = true;
    message.Links.UnsubscribeTrackedLink("https://shop.example/bye", true);
  });
  SendAfterBackup();
  const std::string folder = Folder(), message = campaign().Preferences.Tracking.Id;
  ASSERT_NE(message, "");
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(campaigns + "Other/"));
  DelTree(folder);
  CopyTree(backup + folder.substr(campaigns.size()), folder);
  ASSERT_TRUE(workspace->Campaigns.Open(folder)) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(campaign().Preferences.Tracking.Id, message);
  TrackingAndEmailsDBClear(campaign());
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.Open(folder));
  EXPECT_EQ(campaign().Preferences.Tracking.Id, "") << "a person has given it up";
}

TEST_F(RestoredFolder, ACopyOfWhatItHasForgottenIsAskedAboutOnce) {
  SendAfterBackup();
  RestoreForColleague();
  TakeCopy("Copy");
  ask.Answer(Modal::Cancel);
  EXPECT_NE(Send(), "OK");
  const auto isAboutOther = AllOf(HasSubstr("another campaign"), HasSubstr("3 recipients"));
  EXPECT_THAT(ask.Asked, ElementsAre(isAboutOther));
  EXPECT_THAT(server.Mails(), SizeIs(people));

  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(isAboutOther));
  ASSERT_TRUE(WaitUntil([&] { return !campaign().Preferences.StatId.empty(); }));
  EXPECT_EQ(workspace->Recipients.ImportText("Email\tName\r\nnew@x.example\tNew\r\n"), 1);
  ask.Asked.clear();
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_THAT(server.Mails(), SizeIs(2 * people + 1));
}

TEST_F(RestoredFolder, ACopyOfWhatThePlatformWillSendAndFollowIsAskedAbout) {
  UseRouting(true);
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = 1; });
  campaign().Content.SetSource("<a href=\"https://shop.example\">Buy roses</a>");
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  ask.Answer(Modal::Yes); // a line to unsubscribe, which the backup lacks
  SendAfterBackup(IncMinute(TDateTime::Now(), 90));
  RestoreForColleague();
  TakeCopy("Copy");
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Cancel);
  EXPECT_NE(Send(), "OK");
  EXPECT_THAT(ask.Asked,
              ElementsAre(HasSubstr("unsubscribe"), AllOf(HasSubstr("another campaign"), HasSubstr("3 recipients"))));
}

/// Names say more than numbers, and nobody is asked twice.
TEST_F(RestoredFolder, WhatThePlatformWillSendCanStillBeCanceled) {
  UseRouting(true);
  SendAfterBackup(IncMinute(TDateTime::Now(), 90));
  PutBack();
  const TOpenSessions open(workspace->Folders.Blacklists); // whoever says no is taken out of these
  const std::vector<TOpenSession> before = open.Items();
  DelTree(workspace->Folders.Blacklists + "Sessions/");
  ask.Answer(Modal::Cancel);
  workspace->Campaigns.DestroyCampaign(Folder());
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("still go out"))) << "it leaves all the same";
  TRoutingSessions &sessions = workspace->RoutingSessions;
  const auto openCampaign = [&] {
    ASSERT_TRUE(workspace->Campaigns.Open(Folder())) << testing::PrintToString(ask.Asked);
    sessions.SetShown(true);
    ASSERT_TRUE(WaitUntil([&] { return !sessions.Items().empty(); }));
  };
  openCampaign();
  ASSERT_TRUE(sessions.HasScheduled());
  ASSERT_THAT(open.Items(), SizeIs(1));
  EXPECT_EQ(open.Items()[0].Start, before.at(0).Start);
  EXPECT_EQ(open.Items()[0].Blacklists, before[0].Blacklists);
  EXPECT_THAT(open.AddressesOf(before[0].Id), SizeIs(people));
  EXPECT_THAT(sessions.Items().front().TimeLeft(), HasSubstr("1 h"));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_TRUE(WaitUntil([&] { return campaign().Preferences.SendCount == people; }));
  EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
  TakeCopy("Copy");
  ASSERT_TRUE(workspace->Campaigns.Open(campaign().Folder));
  EXPECT_EQ(campaign().Preferences.Routing.Ids, "");

  openCampaign();
  ask.Answer(Modal::Yes);
  sessions.Cancel(sessions.Items().front().Id);
  EXPECT_TRUE(WaitUntil([&] { return campaign().SentCount() == 0; }));
  PutBack();
  openCampaign();
  EXPECT_FALSE(sessions.HasScheduled());
  EXPECT_EQ(sessions.Items().front().State, RoutingState::Stopped);
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(RestoredFolder, WhomThePlatformDidntReachIsStillTold) {
  server.OnRecipient = [](const std::string &address) { return address == Address(1) ? "550 no such user" : ""; };
  UseRouting(true);
  SendAfterBackup();
  PutBack();
  for (const bool isAll : {false, true}) { // by then the program has told it once
    if (isAll) {
      workspace.reset();
      DelTree(campaigns);
      CopyTree(backup, campaigns);
      Start();
      workspace->Tracking.AskForAccount();
    }
    ASSERT_TRUE(workspace->Campaigns.Open(Folder())) << testing::PrintToString(ask.Asked);
    EXPECT_EQ(WaitForEnd()->Npai, 1);
    EXPECT_TRUE(WaitUntil([&] {
      workspace->RoutingSessions.Refresh();
      workspace->Blacklists.ShowFates(); // as pages do
      return SentFlags()[1] == "2";
    }));
    EXPECT_THAT(SentFlags(), Each(Not(""))) << "nobody gets it again";
    EXPECT_THAT(ask.Asked, IsEmpty());
  }
}

TEST_F(RestoredFolder, WhatTheFolderKnowsIsAskedAboutByNames) {
  SendAfterBackup();
  TakeCopy("Copy");
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("exactly this message"), HasSubstr(Address(0)))));
}

TEST_F(RestoredFolder, ATestHasReachedNobody) {
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.TestEmails = Address(0); });
  SendAfterBackup({}, true);
  RestoreForColleague();
  TakeCopy("Copy");
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(PlatformSend, PeopleWhoseMessageWasNeverConfirmedAreNamedAndNotWrittenToAgain) {
  MakeList(4);
  std::atomic<int> tries = 0;
  server.OnMessage = [&](const TMailServer::TMail &mail) {
    return mail.Recipients.front() == Address(2) && ++tries ? "-" : "";
  };
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::No); // they don't get it again
  WaitForEnd();
  EXPECT_TRUE(WaitUntil([&] { return !ask.Asked.empty() && ask.Asked.back().find(Address(2)) != std::string::npos; }));
  EXPECT_THAT(SentFlags(), Each("1"));
  const std::string told = LocFormat("qsDoubtfulResult", 1) + "\r\n\t\t\t\t" + Address(2);
  EXPECT_TRUE(WaitUntil([&] {
    workspace->RoutingSessions.Refresh();
    return campaign().History.ToText().find(told) != std::string::npos;
  })) << campaign().History.ToText();
  EXPECT_EQ(tries, 1);
}

TEST_F(PlatformSend, WhoSaysNoToTheServiceAloneIsNamedWhenItHasLeftThemOut) {
  MakeList(3);
  UseRouting(true);
  server.OnMessage = [&](const TMailServer::TMail &mail) {
    if (mail.Recipients.front() == Address(0))
      TDatabase(service.Data() + "Service.db")
          .Prepare("INSERT INTO complaints(session,address,day,type) VALUES('1-1',?,?,'1')")
          .Run(Address(1), FormatDateTime("yyyymmdd", TDateTime::Now()));
    return "";
  };
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  WaitForEnd();
  EXPECT_TRUE(WaitUntil([&] {
    workspace->RoutingSessions.Refresh();
    return SentFlags() == std::vector<std::string>{"1", "", "1"};
  }));
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr(LocFormat("qsListedResult", 1) + "\r\n\t\t\t\t" + Address(1)));
  EXPECT_EQ(workspace->Sending.View().Mail.Counts.Listed, 1) << "the page shows it";
  EXPECT_EQ(campaign().Preferences.SendCount, 2);
}

TEST_F(PlatformSend, WhomThePlatformCouldntReachIsNamedAndGetsTheNextTryIfHeIsThere) {
  MakeList(5);
  std::atomic<bool> isRefusing = true;
  server.OnRecipient = [&](const std::string &address) {
    return address == Address(1)                 ? "550 5.1.1 user unknown"
           : address == Address(3) && isRefusing ? "554 5.7.1 message refused by policy"
                                                 : "";
  };
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_TRUE(workspace->RoutingSessions.OwesAnswer());
  EXPECT_EQ(WaitForEnd()->Npai, 2);
  const std::vector<std::string> reached{"1", "2", "1", "", "1"};
  EXPECT_TRUE(WaitUntil([&] {
    workspace->RoutingSessions.Refresh();
    return SentFlags() == reached;
  })) << testing::PrintToString(SentFlags());
  EXPECT_FALSE(workspace->RoutingSessions.OwesAnswer());
  EXPECT_EQ(workspace->RoutingSessions.UnderWay(), nullptr);
  EXPECT_THAT(campaign().History.ToText(),
              AllOf(HasSubstr(LocFormat("qsErrorResult", 1) + "\r\n\t\t\t\t" + Address(3)),
                    HasSubstr(LocFormat("qsReturnedResult", 1) + "\r\n\t\t\t\t" + Address(1))));
  EXPECT_EQ(workspace->RoutingSessions.UnreachedPeople(), 1) << "the other one may have it yet";

  const auto collect = [&] { // by hand, as people did before
    bool hasEnded = false;
    EXPECT_TRUE(workspace->Collections.UpdateBounces(*workspace->Collections.RoutingRequest(),
                                                     {.OnEnd = [&](TBouncesResults &results) {
                                                       EXPECT_EQ(results.Examined, 2);
                                                       EXPECT_EQ(results.Found, 0);
                                                       hasEnded = true;
                                                     }}));
    EXPECT_TRUE(WaitUntil([&] { return hasEnded; }));
    workspace->Blacklists.ShowFates();
    EXPECT_EQ(SentFlags()[1], "2");
  };
  collect();
  isRefusing = false;
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  WaitForEnd();
  EXPECT_TRUE(WaitUntil([&] { return server.Reached().size() == 4; }));
  EXPECT_THAT(server.Reached(), Contains(Address(3)));
  collect();
  EXPECT_EQ(SentFlags()[3], "1");
  EXPECT_THAT(ask.Asked, SizeIs(1)) << "only the import has told something";
}

TEST_F(PlatformSend, ACopyIsForThoseWhomThePlatformCouldntReach) {
  MakeList(3);
  server.OnRecipient = [&](const std::string &address) {
    return address == Address(1) ? "550 5.1.1 user unknown" : address == Address(2) ? "554 5.7.1 refused" : "";
  };
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_TRUE(WaitUntil([&] {
    workspace->RoutingSessions.Ask();
    return SentFlags() == std::vector<std::string>{"1", "2", ""};
  }));
  ask.AnswerText("Rest");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  server.OnRecipient = {};
  UseRouting(false);
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // to the others
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr(Address(0)), Not(HasSubstr(Address(2))))));
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));
}

TEST_F(PlatformSend, AKilledPlatformReachesEverybodyOnce) {
  const char *more = std::getenv("PLATFORM_KILLS");
  const int kills = more ? std::atoi(more) : 25, people = 20 * kills;
  MakeList(people);
  server.OnRecipient = [](const std::string &address) { return address == Address(7) ? "550 5.1.1 unknown" : ""; };
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const char *given = std::getenv("SEED");
  const auto seed = given ? std::strtoul(given, nullptr, 10) : std::random_device()();
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  std::mt19937 random(static_cast<std::mt19937::result_type>(seed));
  for (int i = 0; i < kills; ++i) {
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 400'000));
    service.Kill();
    service.Start();
  }
  ask.Answer(Modal::No); // when somebody is in doubt
  const TRoutingSession *session = WaitForEnd();
  EXPECT_EQ(session->Npai, 1);
  std::map<std::string, int> messages;
  for (const std::string &address : server.Reached()) ++messages[address];
  const std::string told = campaign().History.ToText();
  for (int i = 0; i < people; ++i) {
    // It may die between its note that a message leaves and the message's last line.
    const bool isNamed = messages[Address(i)] == 0 && told.find("\t" + Address(i)) != std::string::npos;
    EXPECT_TRUE(isNamed || messages[Address(i)] == (i == 7 ? 0 : 1)) << Address(i) << ": " << messages[Address(i)];
  }
  EXPECT_TRUE(WaitUntil([&] { return !DirectoryExists(service.Data() + "Sessions/" + session->Id); }))
      << "people's addresses";
}

TEST_F(PlatformSend, AKilledProgramAsksWhatBecameOfItsUploadBeforeAnybodyIsWrittenToAgain) {
  constexpr int people = 30;
  MakeList(people);
  UseRouting(true);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  TSettings(SettingsFile()).Write("\\Paths", "AppData", disk / "data/");
  WriteFile(disk / "data/Cheats.ini", "");
  services.DeInitCheats(disk / "data/");
  const std::vector<std::string> command = {
      std::string(std::getenv("PROGRAM_FOLDER")) + "../tests/send_campaign_folder", Folder()};
  const auto isLeftInDoubt = [&] { return !TSessionPeople::InDoubt(Folder()).empty(); };
  const std::string output = disk / "output";
  for (const int afterUpload : {500, 4900, 5100}) { // milliseconds; it is confirmed after 5 seconds
    TChildProcess program(command, output);
    while (program.Running() && !isLeftInDoubt()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    std::this_thread::sleep_for(std::chrono::milliseconds(afterUpload));
    program.Kill();
    TCampaignDocument stored;
    stored.Load(Folder());
    PrepareRecipients(stored);
    EXPECT_EQ(stored.SentCount(), people) << "whatever the platform does, nobody is written to";
  }
  TChildProcess last(command, output);
  while (last.Running()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_TRUE(WaitUntil([&] { return server.Mails().size() >= people; })) << ReadFile(output);
  std::this_thread::sleep_for(std::chrono::milliseconds(500)); // for what must not come
  std::set<std::string> different;
  for (const std::string &address : server.Reached()) EXPECT_TRUE(different.insert(address).second) << address;
  EXPECT_EQ(different.size(), people);
  EXPECT_FALSE(isLeftInDoubt() || !std::filesystem::is_empty(SessionWorkFolder(Folder())));
}

/// Somebody renames the folder while the campaign travels to the platform.
TEST_F(PlatformSend, ARenamedCampaignKnowsWhomThePlatformReaches) {
  constexpr int people = 2000;
  MakeList(people);
  UseRouting(true);
  const std::string other = disk / "CampaignPath/Summer/";
  QObject::connect(&workspace->Sending, &TSendSession::ProgressChanged, [&] {
    for (const std::string &file : GetFiles(campaign().RecordPlaces().Shared, "*"))
      if (DirectoryExists(Folder()) && ReadFile(file).find("\n? ") != std::string::npos)
        std::filesystem::rename(Folder(), other);
  });
  Send();
  EXPECT_EQ(campaign().Folder, other) << testing::PrintToString(ask.Asked);
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_EQ(Send(), "") << "nobody is left";
  WaitForEnd();
  EXPECT_THAT(server.Reached(), SizeIs(people));
  EXPECT_EQ(campaign().Preferences.SendCount, people);
}

TEST_F(PlatformSend, WhoIsBlockedWhileASessionWaitsIsTakenOutOfItAlone) {
  const std::string &lists = workspace->Folders.Blacklists;
  MakeList(4);
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 12)), "OK") << testing::PrintToString(ask.Asked);
  AddToBlacklist(lists + ListName::DefaultEmails, {Address(1)});
  EXPECT_TRUE(WaitUntil([&] { return SentFlags() == std::vector<std::string>{"1", "", "1", "1"}; }, 10'000));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("\t" + Address(1)));

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Autumn/"));
  std::filesystem::rename(Folder(), disk / "CampaignPath/Summer/");
  workspace->Folders.Blacklists = disk / "OtherLists/";
  ForcePath(lists);
  ASSERT_TRUE(WaitUntil([&] { return !GetFiles(lists + "Sessions/", "*.txt").empty(); }));
  ChangeList(lists + ListName::Bounces, [](TDataList &bounces) {
    bounces.AddLine(Address(3));
    return true;
  });
  ASSERT_TRUE(WaitUntil([&] { return GetFiles(lists + "Sessions/", "*.txt").empty(); }, 30'000)) << "it is over";
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));

  ask.Answer(Modal::Yes); // the other lists are meant
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Summer/"));
  const bool wasDirty = campaign().IsDirty();
  EXPECT_TRUE(WaitUntil([&] { return SentFlags() == std::vector<std::string>{"1", "", "1", ""}; }, 10'000));
  EXPECT_EQ(campaign().IsDirty(), wasDirty);
  const std::string folder = campaign().Folder;
  EXPECT_THAT(ReadFile(folder + CampaignFile::History), HasSubstr("\t" + Address(3)));
  EXPECT_THAT(ReadFile(folder + CampaignFile::Preferences), HasSubstr("SendCount=2"));
  EXPECT_THAT(GetFiles(lists + "Sessions/", "*.out"), IsEmpty());
}

TEST_F(PlatformSend, APlatformFromABackupLeavesOutWhoSaidNoSince) {
  MakeList(3);
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 12)), "OK") << testing::PrintToString(ask.Asked);
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {Address(1)});
  const std::string leftOut = std::filesystem::directory_iterator(service.Data() + "Sessions/")->path() / "LeftOut.txt";
  ASSERT_TRUE(WaitUntil([&] { return FileExists(leftOut); }, 10'000));
  service.Kill();
  DeleteFile(leftOut);
  service.Start();
  ASSERT_TRUE(WaitUntil([&] { return server.Reached().size() >= 2; }, 30'000));
  WaitForEnd();
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));
}

/// Everything between a backup and the end of the service is told again by the program that knows it.
TEST_F(PlatformSend, ARestoredServiceForgetsNothingThatAProgramKnows) {
  const std::string backup = disk / "service.zip";
  const auto answer = [](const std::string &url, const std::string &post = "") {
    TRequestHttpParams browser;
    browser.SetAddress(ParseURL(url));
    browser.FollowRedirects = false;
    browser.IsGet = post.empty();
    browser.PostData = post;
    return RequestHttp(browser);
  };
  const auto linkIn = [](const std::string &mail) { // of the unsubscribe page
    const std::string text = Replace(Replace(mail, "=\r\n", ""), "=3D", "=");
    const size_t begin = text.find("List-Unsubscribe: <http") + 19;
    return text.substr(begin, text.find('>', begin) - begin);
  };
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  MakeList(3);
  campaign().Content.SetSource("<p><a href='http://shop.example/'>shop</a></p>");
  campaign().Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  ask.Answer(Modal::Yes); // a line by which people unsubscribe
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::string mail = Replace(Replace(server.Mails().front().Text, "=\r\n", ""), "=3D", "=");
  const size_t shop = mail.find("<a href=") + 9;
  const std::string link = linkIn(mail),
                    offer = Replace(mail.substr(shop, mail.find_first_of("\"'", shop) - shop), "&amp;", "&");
  ASSERT_EQ(answer(link), 200) << link;
  ASSERT_EQ(answer(offer), 302) << offer;

  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Planned/"));
  campaign().Content.SetText("Hello");
  campaign().Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
    message.HeaderInfos.Subject = "News";
  });
  MakeList(4);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));

  service.Restore(backup);
  EXPECT_EQ(answer(offer), 404);
  EXPECT_EQ(answer(link), 200) << "a no doesn't wait";
  ask.Asked.clear();
  workspace->Tracking.AskForAccount();
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(ask.Asked.front(), HasSubstr("Planned")) << "it is named";
  EXPECT_EQ(answer(offer), 302);

  ask.Asked.clear();
  ask.Answer(Modal::No); // not now
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Planned/"));
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(ask.Asked.front(), HasSubstr("no longer knows it: nobody has got the message"));
  EXPECT_THAT(SentFlags(), Each(""));
}

TEST_F(PlatformSend, WhoHasAFormerKeyOfTheServiceHearsIt) {
  MakeList(1);
  UseRouting(true);
  SetServiceSecret(ServiceSecretFolder(disk / "data/"), NewSecretName());
  EXPECT_NE(Send(), "OK");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("does not know this computer"));

  service.LetIn(disk / "data/");
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  SetServiceSecret(ServiceSecretFolder(disk / "data/"), NewSecretName());
  ask.Asked.clear();
  RememberPlannedSend(settings,
                      {disk / "CampaignPath/Autumn/", IncMinute(TDateTime::Now(), 90)}); // by one's own server
  Start();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  workspace->RoutingSessions.SetShown(true);
  workspace->Tracking.AskForAccount(); // as each start does
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }, 20'000)) << "the plan may not leave";
  EXPECT_THAT(ask.Asked.front(), AllOf(HasSubstr("Enter its key"), HasSubstr("\tSpring"), HasSubstr("\tAutumn")));
  ASSERT_THAT(workspace->RoutingSessions.Items(), SizeIs(1));
  EXPECT_THAT(workspace->RoutingSessions.Items().front().Problem, HasSubstr("Enter its key"));
}

/// One plan is older than the backup of the service and has become due since, the other is younger.
TEST_F(PlatformSend, PlansOfDeletedCampaignsCanBeAnsweredAfterARestore) {
  const std::string backup = disk / "service.zip";
  const auto plan = [&](const std::string &name, TDateTime time) {
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / ("CampaignPath/" + name + "/")));
    campaign().Content.SetText("Hello");
    campaign().Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = name;
    });
    MakeList(2);
    UseRouting(true);
    ASSERT_EQ(Send(false, time), "OK") << testing::PrintToString(ask.Asked);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  };
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TDateTime due = IncSecond(TDateTime::Now(), 8);
  plan("Older & old", due);
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  plan("Younger", IncMinute(TDateTime::Now(), 90));
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  service.Kill();
  for (const char *gone : {"Older & old", "Younger"}) std::filesystem::remove_all(disk / "CampaignPath/" + gone);
  ASSERT_TRUE(WaitUntil([&] { return TDateTime::Now() > IncSecond(due, 1); }, 20'000));

  service.Restore(backup);
  ask.Asked.clear();
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  workspace->Tracking.AskForAccount();
  ASSERT_TRUE(WaitUntil([&] { return ask.Asked.size() == 2; }));
  const std::string told = ask.Asked.front() + "\n" + ask.Asked.back(); // either may come first
  std::smatch found;
  ASSERT_TRUE(std::regex_search(told, found, std::regex("/.*/Younger .*\\.txt"))) << told;
  EXPECT_EQ(ReadFile(found.str()), "Email\r\n" + Address(0) + "\r\n" + Address(1) + "\r\n");
  DeleteFile(found.str());
  ASSERT_TRUE(std::regex_search(told, found, std::regex("<a href=\"(.*)\">Older &amp; old</a> \\("))) << told;
  TRequestHttpParams browser;
  browser.SetAddress(ParseURL(Replace(found.str(1), "&amp;", "&")));
  EXPECT_EQ(RequestHttp(browser), 200);
  EXPECT_THAT(browser.Content, HasSubstr("answer=send"));
  (void)WaitUntil([] { return false; }, 1000);
  EXPECT_THAT(ask.Asked, SizeIs(2)) << "nobody hears it twice";
}

TEST_F(PlatformSend, WhoIsInDoubtInADeletedCampaignIsFoundInAFile) {
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  WaitForEnd();
  const std::string id = workspace->RoutingSessions.Items().front().Id;
  TDatabase(service.Data() + "Service.db")
      .Prepare("INSERT INTO missed(session, address, isLeftOut) VALUES(?, ?, 0)")
      .Run(id, Address(1));
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Other/"));
  std::filesystem::remove_all(Folder());
  ask.Asked.clear();
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  workspace->Tracking.AskForAccount();
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }, 30'000));
  std::smatch found;
  ASSERT_TRUE(std::regex_search(ask.Asked.front(), found, std::regex("/.*/Spring .*\\.txt"))) << ask.Asked.front();
  EXPECT_THAT(ask.Asked, testing::ElementsAre(LocFormat("qsDoubtfulGoneCampaigns", "|\t" + found.str())));
  EXPECT_THAT(ReadFile(found.str()), AllOf(HasSubstr(Address(1)), Not(HasSubstr(Address(0))))) << "the other has it";
  EXPECT_THAT(TOpenSessions(workspace->Folders.Blacklists).Closed(), testing::Contains(id + "\tlost"));
  DeleteFile(found.str());
}

TEST_F(PlatformSend, WhatEndedWithSomebodyInDoubtNeverLeavesAgain) {
  const std::string backup = disk / "service.zip";
  MakeList(2);
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 6)), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Other/")); // it isn't open when it ends
  const TOpenSessions open(workspace->Folders.Blacklists);
  const std::string id = open.Items().front().Id;
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  TDatabase(service.Data() + "Service.db")
      .Prepare("INSERT INTO missed(session, address, isLeftOut) VALUES(?, ?, 0)")
      .Run(id, Address(1));
  ASSERT_TRUE(WaitUntil([&] { return !open.Has(id); }, 30'000));
  service.Kill();
  std::filesystem::remove_all(service.Data());
  service.Restore(backup);
  workspace->Tracking.AskForAccount();
  EXPECT_TRUE(WaitUntil(
      [&] {
        TDatabase data(service.Data() + "Service.db");
        TStatement session = data.Prepare("SELECT 1 FROM sessions WHERE id = ? AND stage = 8");
        return session.Run(id);
      },
      30'000));
  ask.Asked.clear();
  ask.Answer(Modal::No); // they don't get it again
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  EXPECT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_THAT(server.Reached(), SizeIs(2));
}

TEST_F(PlatformSend, ARestoredServiceHearsFromAProgramThatShowsAMessage) {
  struct TPersonAtLunch : TScriptedAsk {
    std::function<void()> Meanwhile;
    TAnswer Ask(const TQuestion &question) override {
      const TAnswer answer = TScriptedAsk::Ask(question);
      if (const auto meanwhile = std::exchange(Meanwhile, {})) meanwhile();
      return answer;
    }
  } person;
  const std::string backup = disk / "service.zip";
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  workspace.emplace(settings, person, dialogs);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_TRUE(workspace->CheckWorkFolders());

  const TServiceMemory memory(disk / "data/");
  bool hasHeard = false;
  person.Meanwhile = [&] {
    service.Restore(backup);
    const std::string before = memory.Mark();
    hasHeard = WaitUntil([&] { return memory.Mark() != before; });
  };
  service.Restore(backup);
  workspace->Tracking.AskForAccount();
  ASSERT_TRUE(WaitUntil([&] { return !person.Asked.empty() && !person.Meanwhile; }));
  EXPECT_THAT(person.Asked.front(), HasSubstr("Spring"));
  EXPECT_TRUE(hasHeard);
}

TEST_F(PlatformSend, ARecordOfASendHoldsItsRecipients) {
  MakeList(2);
  UseRouting(true);
  const std::string data = workspace->Folders.ApplicationData();
  TOptionsFile(data).Change([](TIni &options) { options.WriteInteger("HOT", "MemNbSessions", 1); });
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::vector<std::string> records = GetFiles(data + "DBG/Sessions/", "*.zip");
  ASSERT_THAT(records, SizeIs(1));
  ExtractArchive(records.front(), disk / "record");
  EXPECT_THAT(ReadFile(disk / "record/streamrecipients.txt"), AllOf(HasSubstr(Address(0)), HasSubstr(Address(1))));
}

TEST_F(PlatformSend, AnotherMessageIsOfferedToASessionThatWaits) {
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(campaign().History.ToText(), AllOf(HasSubstr("Campaign handed over"), Not(HasSubstr("Sending ended"))));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign()) << "the same message asks nothing";
  const auto change = [&](const char *subject, int answer) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = subject; });
    ask.Answer(answer);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    EXPECT_THAT(ask.Asked.back(), HasSubstr("before your changes")) << testing::PrintToString(ask.Asked);
  };
  change("Corrected", Modal::No);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign()) << "asked once";
  std::optional<std::string> status;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
  change("Corrected again", Modal::Yes);
  ASSERT_TRUE(WaitUntil([&] { return status.has_value(); }));
  EXPECT_EQ(*status, "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(workspace->RoutingSessions.Waiting().size(), 1u);
  EXPECT_GT(workspace->RoutingSessions.Waiting().front().SendDate, IncMinute(TDateTime::Now(), 60));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_EQ(campaign().Preferences.SendCount, 2);
}

TEST_F(PlatformSend, WhoIsInASessionThatWaitsGetsTheMessageOnceWhicheverListComes) {
  MakeList(3);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::No); // write to them again
  ASSERT_EQ(workspace->Recipients.ImportText("Email\tName\r\n" + Address(1) + "\tB\r\n" + Address(2) +
                                             "\tC\r\nnew@x.example\tD\r\n"),
            3);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("It will also reach recipients of the new list: 2")));
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(),
              HasSubstr("still waiting on the sending platform. It will reach these recipients too: 2"));
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Send(), "") << "it begins once the other is withdrawn";
  EXPECT_TRUE(WaitUntil([&] { return server.Reached().size() == 3; })) << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(1), Address(2), "new@x.example"));
  EXPECT_THAT(workspace->RoutingSessions.Waiting(), IsEmpty());
}

TEST_F(PlatformSend, WhoIsNewOrHasAnotherAddressWhileASessionWaitsIsNamedAndComesAlong) {
  MakeList(3);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {"never@x.example"});
  const int email = list().GetFieldByContent(ContentKind::Email);
  workspace->Recipients.SetCell(workspace->Recipients.InsertPerson(TRow()), email, "never@x.example");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign()) << "asks nothing";
  workspace->Recipients.SetCell(list().Get(1), email, "moved@x.example");
  ask.Answer(Modal::No);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("whose address has changed since: 1"), HasSubstr("moved@x.example")));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign()) << "asked once";

  std::optional<std::string> status;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
  workspace->Recipients.SetCell(list().Get(2), email, "moved2@x.example");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("moved2@x.example"), Not(HasSubstr("moved@x.example"))));
  ASSERT_TRUE(WaitUntil([&] { return status.has_value(); }));
  EXPECT_EQ(*status, "OK") << testing::PrintToString(ask.Asked);
  ASSERT_THAT(workspace->RoutingSessions.Waiting(), SizeIs(1));
  EXPECT_THAT(TSessionPeople(Folder(), workspace->RoutingSessions.Waiting().front().Id).Read(),
              ElementsAre(Address(0), "moved@x.example", "moved2@x.example"));
}

TEST_F(PlatformSend, WhoIsIncludedAgainStillStandsInTheSessionThatWaits) {
  MakeList(3);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  TrackingAndEmailsDBClear(campaign());
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  campaign().SetDirty(true);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign()) << "nobody is new";
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("It will reach these recipients too: 3"));
}

TEST_F(PlatformSend, WhoIsStillPutOffMayGetTwoMessagesWhenEverybodyIsIncludedAgain) {
  std::atomic<bool> isFull = true;
  server.OnRecipient = [&](const std::string &address) {
    return isFull && address == Address(1) ? "451 4.7.1 enough for today" : "";
  };
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(WaitUntil([&] { return server.Reached().size() == 1; }));
  TrackingAndEmailsDBClear(campaign());
  campaign().Content.SetText("Quite another text for the same people, who are glad to read it");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.Asked.clear();
  ask.Answer(Modal::No);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("still sending")));

  isFull = false;
  ASSERT_TRUE(WaitUntil([&] { return server.Reached().size() == 2; }));
  (void)WaitUntil([] { return false; }, 1000);
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
}

/// Else a few whose messages a filter refuses hold up everybody.
TEST_F(PlatformSend, WhomADirectSendTriedInVainComesLast) {
  MakeList(3);
  server.OnRecipient = [](const std::string &address) {
    return address == Address(0) ? "554 5.7.1 message refused as spam" : "";
  };
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 2; });
  Send();
  ASSERT_THAT(server.Reached(), ElementsAre(Address(1)));
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(TSessionPeople(Folder(), workspace->RoutingSessions.Waiting().front().Id).Read(),
              ElementsAre(Address(2), Address(0)));
}

TEST_F(PlatformSend, ACopyOfWhatIsPlannedIsAskedAbout) {
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  ask.AnswerText("Next month");
  ask.Answer(Modal::Yes); // a new campaign: everybody gets it
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs()) << testing::PrintToString(ask.Asked);
  ask.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), "");
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("exactly this message"), HasSubstr(Address(0))));
}

namespace {

/// Others go on working while a person thinks.
struct TSlowAnswers : TScriptedAsk {
  std::function<void()> Meanwhile;
  TAnswer Ask(const TQuestion &question) override {
    if (Meanwhile) std::exchange(Meanwhile, nullptr)();
    return TScriptedAsk::Ask(question);
  }
};

} // namespace

/// Nobody plans what a colleague has begun to write while the question stood there.
TEST_F(PlatformSend, WhatOthersWriteMeanwhileIsntPlannedInThePlaceOfTheMessage) {
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  const std::string planned = workspace->RoutingSessions.Waiting().front().Id;
  workspace->Campaigns.ForgetOpen();
  TSlowAnswers answers;
  TWorkspace mine(settings, answers, dialogs);
  ASSERT_TRUE(mine.CheckWorkFolders() && mine.Campaigns.LoadCampaign(Folder()));
  const auto write = [&](TCampaignDocument &campaign, const char *subject) {
    campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = subject; });
  };
  write(mine.Campaign, "Corrected");
  answers.Meanwhile = [&] {
    TCampaignDocument theirs;
    theirs.Load(Folder());
    write(theirs, "Half done");
    ASSERT_TRUE(theirs.Save(Folder(), ask));
  };
  answers.Answer(Modal::Yes); // withdraw and schedule again
  ASSERT_TRUE(mine.Campaigns.SaveCampaign());
  EXPECT_THAT(answers.Asked.back(), HasSubstr("has changed in the meantime"));
  QCoreApplication::processEvents();
  ASSERT_THAT(mine.RoutingSessions.Waiting(), SizeIs(1));
  EXPECT_EQ(mine.RoutingSessions.Waiting().front().Id, planned);
}

/// "Now instead of tonight": everybody is included again, and the plan withdrawn.
TEST_F(PlatformSend, WhomOnlyAWithdrawnPlanWouldHaveReachedHasntGotIt) {
  MakeList(3);
  UseRouting(true);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "first"; });
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  TrackingAndEmailsDBClear(campaign());
  const auto setSender = [&](const std::string &address) {
    campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = address; });
  };
  setSender("");
  ask.Answer(Modal::Yes); // withdraw it and send
  EXPECT_EQ(Send(), "") << "it begins once the other is withdrawn";
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.back() == Loc("qsNoLongerPlanned"); })) << "the checks have refused it";
  EXPECT_THAT(PlannedSends(workspace->Settings), IsEmpty()) << "the next start asks nothing";
  setSender("shop@example.org");
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_TRUE(WaitUntil([&] { return server.Reached().size() == 3; })) << testing::PrintToString(ask.Asked);
  EXPECT_THAT(SentFlags(), Each("1"));
}

TEST_F(PlatformSend, WhoIsDeletedFromTheListGetsNothing) {
  MakeList(3);
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 12)), "OK") << testing::PrintToString(ask.Asked);
  list().Get(1).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const TRoutingSession *session = WaitForEnd();
  EXPECT_EQ(session->State, RoutingState::Sending);
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));
}

TEST_F(PlatformSend, WhoIsDeletedAfterTheServiceGotAnotherAddressGetsNothing) {
  MakeList(3);
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 12)), "OK") << testing::PrintToString(ask.Asked);
  const std::string account = services.Addresses["~qvservice"];
  services.Addresses["~qvservice"] = "http://127.0.0.1:1/qv/account";
  services.ApplyCheatsHosts();
  ask.Asked.clear();
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); })) << "a wrong one";
  EXPECT_THAT(ask.Asked.front(), AllOf(HasSubstr("take anybody out"), HasSubstr("\tSpring")));

  services.Addresses["~qvservice"] = Replace(account, "127.0.0.1", "localhost");
  services.ApplyCheatsHosts();
  list().Get(1).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  WaitForEnd();
  EXPECT_THAT(server.Reached(), ElementsAre(Address(0), Address(2)));
}

TEST_F(PlatformSend, WhoIsDeletedWhileThePlatformIsAtWorkGetsNothingButAnotherListStopsNobody) {
  constexpr int people = 60;
  UseRouting(true);
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  server.OnMessage = [](const auto &) {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    return "";
  };
  MakeList(people);
  campaign().ChangePreferences(
      [](TCampaignPreferences &settings) { settings.PeopleSince = "1"; }); // not in this second
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  list().Get(people - 1).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(WaitUntil([&] { return !GetFiles(workspace->Folders.Blacklists + "Sessions/", "*.gone").empty(); }));
  std::this_thread::sleep_for(std::chrono::seconds(2));
  ASSERT_EQ(workspace->Recipients.ImportText("Email\r\nother@x.example\r\n"), 1);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_LT(server.Mails().size(), size_t(people) / 2) << "the platform was too quick for this test";
  WaitForEnd();
  EXPECT_THAT(server.Reached(), AllOf(SizeIs(people - 1), Not(Contains(Address(people - 1)))));
}

TEST_F(PlatformSend, WhoQuitsHearsWhomASilentPlatformWouldStillWriteTo) {
  MakeList(4);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  service.Kill();
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {Address(1)});
  list().Get(2).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(workspace->Sending.MayEnd());
  EXPECT_THAT(ask.Asked.back(),
              AllOf(HasSubstr("isn't responding"), HasSubstr(campaign().Name()), HasSubstr(": 2\r\n")));
  ask.Answer(Modal::No);
  EXPECT_TRUE(workspace->Sending.MayEnd());
  service.Start();
  ask.Asked.clear();
  EXPECT_TRUE(workspace->Sending.MayEnd());
  EXPECT_THAT(ask.Asked, IsEmpty());
}

/// Its key has changed, say, and the platform sends all the same.
TEST_F(PlatformSend, WhoIsBlockedWhileNobodyCanTellThePlatformIsNamedAfterwards) {
  const std::string list = workspace->Folders.Blacklists + ListName::DefaultEmails;
  workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
  MakeList(4);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncSecond(TDateTime::Now(), 12)), "OK") << testing::PrintToString(ask.Asked);
  AddToBlacklist(list, {Address(3)});
  ASSERT_TRUE(WaitUntil([&] { return SentFlags().back().empty(); }, 10'000));
  ask.Asked.clear();
  SetServiceSecret(ServiceSecretFolder(disk / "data/"), NewSecretName());
  AddToBlacklist(list, {Address(1)});
  this->list().Get(1).SetFlag(RowFlag::ToDelete, true);
  this->list().Rows().PackToDelete();
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(WaitUntil([&] { return server.Reached().size() == 3; }, 30'000));
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("Enter its key"), HasSubstr("take anybody out"))));
  std::this_thread::sleep_for(std::chrono::seconds(3));
  AddToBlacklist(list, {Address(2)}); // he has read it
  (void)WaitUntil([] { return false; }, 1000);

  ask.Asked.clear();
  service.LetIn(disk / "data/");
  ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  (void)WaitUntil([] { return false; }, 1000);
  EXPECT_THAT(ask.Asked, ElementsAre(LocFormat("qsBlockedTooLate", "|\t" + Address(1) + " (Spring)")));
}

TEST_F(PlatformSend, NobodyIsAskedAboutASessionThatIsCancelledAlready) {
  MakeList(2);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  TRoutingSessions &sessions = workspace->RoutingSessions;
  sessions.Ask();
  ASSERT_TRUE(WaitUntil([&] { return !sessions.Items().empty(); }));
  TRequestHttpParams browser;
  browser.SetAddress(ParseURL(sessions.Items().front().CancelUrl()));
  browser.IsGet = false;
  browser.PostData = "x";
  ASSERT_EQ(RequestHttp(browser), 200);
  ask.Asked.clear();
  campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Corrected"; });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_TRUE(WaitUntil([&] { return SentFlags() == std::vector<std::string>{"", ""}; }));
  EXPECT_FALSE(campaign().IsDirty()) << "nobody is asked to save what only the platform has told";
  EXPECT_THAT(ask.Asked, IsEmpty());
}

class CancelledPlan : public PlatformSend {
protected:
  CancelledPlan() {
    MakeList(2);
    UseRouting(true);
    EXPECT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
    workspace->RoutingSessions.Ask();
    EXPECT_TRUE(WaitUntil([&] { return !workspace->RoutingSessions.Items().empty(); }));
    EXPECT_EQ(service.Run("--backup " + backup), 0);
  }
  /// The program ends, and its next start finds a service from before.
  void ExpectItStaysSoAfterARestore() {
    workspace.reset();
    service.Restore(backup);
    Start();
    workspace->Sending.ListsInterval = std::chrono::milliseconds(200);
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
    workspace->Tracking.AskForAccount();
    TDatabase database(service.Data() + "Service.db");
    EXPECT_TRUE(WaitUntil([&] { return !database.Prepare("SELECT 1 FROM sessions WHERE stage IN (1, 2, 3, 7)").Run(); },
                          20'000))
        << "it would leave at its time";
  }
  const std::string backup = disk / "service.zip";
};

TEST_F(CancelledPlan, InTheBrowserStaysSoAfterARestore) {
  TRequestHttpParams browser;
  browser.SetAddress(ParseURL(workspace->RoutingSessions.Items().front().CancelUrl()));
  browser.IsGet = false;
  browser.PostData = "x";
  ASSERT_EQ(RequestHttp(browser), 200);
  EXPECT_TRUE(workspace->Sending.MayEnd());
  ExpectItStaysSoAfterARestore();
}

/// However the program ends, and also while its list is being read.
TEST_F(CancelledPlan, InTheProgramStaysSoAfterARestore) {
  const std::string id = workspace->RoutingSessions.Items().front().Id;
  ask.Answer(Modal::No);
  workspace->RoutingSessions.Cancel(id);
  EXPECT_THAT(SentFlags(), Each("1"));
  ask.Answer(Modal::Yes);
  {
    const TFlagged reading(workspace->Flags, AppFlag::Loading);
    workspace->RoutingSessions.Cancel(id);
  }
  ExpectItStaysSoAfterARestore();
  workspace->RoutingSessions.Ask();
  EXPECT_TRUE(WaitUntil([&] { return SentFlags() == std::vector<std::string>{"", ""}; }));
}

TEST_F(PlatformSend, ACancelledCampaignFreesItsPeople) {
  MakeList(3);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(SentFlags(), Each("1"));
  TRoutingSessions &sessions = workspace->RoutingSessions;
  sessions.SetShown(true);
  ASSERT_TRUE(WaitUntil([&] { return !sessions.Items().empty(); }));
  const TRoutingSession scheduled = sessions.Items().front();
  EXPECT_EQ(scheduled.State, RoutingState::Scheduled);
  EXPECT_GT(FirstSending(campaign().Preferences), IncMinute(TDateTime::Now(), 60));
  EXPECT_GT(campaign().LetterRecord()->LetterSince(KeyOfAddress(Address(0), list())), std::time(nullptr) / 60 + 60)
      << "what people do counts from their own mail on";
  EXPECT_THAT(scheduled.TimeLeft(), HasSubstr("1 h"));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("Sending scheduled for"));

  ask.Answer(Modal::No);
  EXPECT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "") << "one of them waits already";
  TRequestHttpParams browser;
  browser.SetAddress(ParseURL(scheduled.CancelUrl()));
  browser.IsGet = false;
  browser.PostData = "x";
  EXPECT_EQ(RequestHttp(browser), 200);
  EXPECT_EQ(WaitForEnd()->State, RoutingState::Stopped);
  EXPECT_THAT(SentFlags(), Each(""));
  EXPECT_EQ(campaign().Preferences.SendCount, 0);
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("Campaign canceled"));
  EXPECT_FALSE(sessions.HasScheduled());
  EXPECT_EQ(campaign().Preferences.StartSendCmp, "") << "nobody got it";
  UseRouting(false);
  EXPECT_EQ(Send(), "OK");
  EXPECT_THAT(server.Reached(), SizeIs(3));
}

/// Another campaign with the message was left for its people.
TEST_F(PlatformSend, ACancelledCampaignFreesItsPeopleInACopy) {
  MakeList(3);
  UseRouting(true);
  ASSERT_EQ(Send(false, IncMinute(TDateTime::Now(), 90)), "OK") << testing::PrintToString(ask.Asked);
  const std::string spring = campaign().Folder;
  ask.AnswerText("Rest");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
  const std::string rest = campaign().Folder;
  ASSERT_NE(rest, spring);
  UseRouting(false);
  MakeList(5);
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // to the others
  ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), SizeIs(2)) << testing::PrintToString(ask.Asked);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());

  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(spring));
  TRoutingSessions &sessions = workspace->RoutingSessions;
  sessions.SetShown(true);
  ASSERT_TRUE(WaitUntil([&] { return !sessions.Items().empty(); }));
  ask.Answer(Modal::Yes);
  sessions.Cancel(sessions.Items().front().Id);
  ASSERT_TRUE(WaitUntil([&] { return campaign().SentCount() == 0; }));
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(rest));
  EXPECT_TRUE(WaitUntil([&] { return campaign().SentCount() == 2; })) << testing::PrintToString(SentFlags());
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), SizeIs(5));
}

namespace {

/// What a process holds in memory of its own, in MB: pages of files aren't counted.
int64_t OwnMemory(const std::string &process) {
  const std::string status = ReadFile("/proc/" + process + "/status");
  return std::atoll(status.c_str() + status.find("RssAnon:") + 8) / 1024;
}

} // namespace

TEST_F(PlatformSend, ALargeUploadGrowsMemoryOnNeitherSide) {
  const char *more = std::getenv("PLATFORM_MB");
  const int megabytes = more ? std::atoi(more) : 60;
  MakeList(1);
  const std::string file = Folder() + "Attached/film.bin";
  {
    ForcePath(Folder() + "Attached/");
    std::ofstream film(file, std::ios::binary);
    std::mt19937_64 random;
    std::vector<uint64_t> block(1 << 17);
    for (int i = 0; i < megabytes; ++i) {
      std::generate(block.begin(), block.end(), random);
      film.write(reinterpret_cast<const char *>(block.data()), 1 << 20);
    }
  }
  campaign().Content.Change([&](TMessageRecords &message) { message.Attachments = {file}; });
  server.OnRecipient = [](const std::string &) { return "550 no"; }; // the test itself couldn't keep such a mail
  UseRouting(true);
  const std::string serviceProcess = std::to_string(service.Pid());
  const int64_t programBefore = OwnMemory("self"), serviceBefore = OwnMemory(serviceProcess);
  int64_t program = 0, platform = 0;
  std::jthread watch([&](const std::stop_token &stop) {
    while (!stop.stop_requested()) {
      program = std::max(program, OwnMemory("self") - programBefore);
      platform = std::max(platform, OwnMemory(serviceProcess) - serviceBefore);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  });
  EXPECT_EQ(Send(false, {}, 200'000), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_EQ(WaitForEnd()->Npai, 1);
  watch.request_stop();
  watch.join();
  std::printf("%d MB: program +%d MB, platform +%d MB\n", megabytes, static_cast<int>(program),
              static_cast<int>(platform));
  EXPECT_LT(program, 25);
  EXPECT_LT(platform, 25);
}

// The relay

namespace {

/// Greets as the relay does and answers its verbs.
class TRelay {
public:
  int Port() const { return server_.Port(); }
  std::vector<std::string> Lines() const {
    const std::lock_guard lock(mutex_);
    return lines_;
  }
  std::atomic<bool> DiesAtEnd = false;

private:
  void Serve(TScriptedServer::TConnection &connection) {
    connection.Write("220 Drovanta SMTP Relay\r\n");
    isData_ = false;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      {
        const std::lock_guard lock(mutex_);
        lines_.push_back(line);
      }
      if (line == ".\r\n" && DiesAtEnd) return;
      if (line.starts_with("DATA")) isData_ = true;
      else if (line == ".\r\n") isData_ = false;
      else if (isData_) continue;
      connection.Write(isData_ ? "354 go\r\n" : "250 ok\r\n");
    }
  }
  mutable std::mutex mutex_;
  std::vector<std::string> lines_;
  std::atomic<bool> isData_ = false;
  TScriptedServer server_{[this](TScriptedServer::TConnection &connection, int) { Serve(connection); }};
};

} // namespace

TEST_F(PlatformSend, APersonMayThinkAboutTheRelay) {
  struct TSlowPerson : TScriptedAsk {
    TAnswer Ask(const TQuestion &question) override {
      WaitUntil([] { return false; }, 300);
      return TScriptedAsk::Ask(question);
    }
  } person;
  TRelay relay;
  MakeList(2);
  campaign().Content.SetSource("<html><body><a href=\"http://shop.example/\">x</a></body></html>");
  campaign().Content.Change([](TMessageRecords &message) {
    message.TrackingActive = true;
    message.Links.UnsubscribeTrackedLink("http://shop.example/", true);
  });
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Smtp.Port = relay.Port(); });
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  services.Addresses["~relay"] = "campaigns@relay.example";
  services.ApplyCheatsHosts();
  workspace.emplace(settings, person, dialogs);
  workspace->Program.CheckList = 0;
  workspace->Sending.Dialogs = &windows;
  ASSERT_TRUE(workspace->CheckWorkFolders());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  person.Answer(Modal::Cancel);
  EXPECT_EQ(Send(), Loc("qsDrovantaWithNewTrackedLinks")) << testing::PrintToString(person.Asked);
  workspace.reset();
}

TEST_F(SendSession, TheRelayGetsOneMailWithAllRecipients) {
  TRelay relay;
  MakeList(3);
  campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Smtp.Port = relay.Port(); });
  services.Addresses["~relay"] = "campaigns@relay.example";
  services.ApplyCheatsHosts();
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  const std::vector<std::string> lines = relay.Lines();
  EXPECT_THAT(lines, Contains("DROVANTA\r\n"));
  EXPECT_EQ(std::count_if(lines.begin(), lines.end(), [](auto &line) { return line.starts_with("RCPT"); }), 1);
  EXPECT_THAT(lines, Contains("RCPT TO:<campaigns@relay.example>\r\n"));
  EXPECT_THAT(lines, Contains("Hello {Name}\r\n"));
  std::string mail, recipients;
  for (const std::string &line : lines) mail += line;
  const size_t start = mail.find("\r\n\r\n", mail.find("filename=\"Recipients.txt\"")) + 4;
  StrUnBase64(mail.substr(start, mail.find("\r\n--", start) - start), recipients);
  EXPECT_THAT(recipients,
              AllOf(HasSubstr("Email\tName\tmd5\tmessageproof\tletterproof\r\n"), HasSubstr("a1@x.example\tN1\t")));
  EXPECT_THAT(SentFlags(), Each("1"));
  EXPECT_THAT(campaign().History.ToText(), HasSubstr("Sent through the relay"));

  campaign().Reached.RazSent(list(), false);
  campaign().Content.SetText("New words");
  relay.DiesAtEnd = true;
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // nobody has got it: they are to get it once more
  EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("Nobody knows whether"), HasSubstr("a1@x.example"))));
  EXPECT_THAT(SentFlags(), Each(""));

  campaign().Reached.RazSent(list(), false);
  campaign().References.Items = {{"offer", {{"a", "b", false, {{.Field = "Name", .Value = "N"}}}}}};
  campaign().Content.SetText("{ref_offer}");
  EXPECT_EQ(Send(), Loc("qsDrovantaWithRef"));
  EXPECT_THAT(SentFlags(), Each(""));
  EXPECT_THAT(windows.Places, ElementsAre(SendPlace::SendProperties));
}

// The exchanges with the online service before a send, in their order, with a company's own link domain.
#include "campaign/FirstSending.h"
#include "message/MsgBuilder.h"
#include "message/TrackingUrls.h"
#include "online/LocalServers.h"
#include "peers/RawServer.h"
#include "sending/SendRegistration.h"
#include "sending/SentFlags.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class Registration : public testing::Test {
protected:
  Registration()
      : server(
            [this](TRawServer::TConnection &connection, const std::string &request) { Answer(connection, request); }) {
    SetLanguage("us");
    LoadLanguage();
    TLocalServers::AllowInTests(server.Address());
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = server.Address("/qv/account");
    cheats.Addresses["~qvserviceAddress"] = server.Address("/qv/address");
    cheats.ApplyCheatsHosts();
    TCampaignDocument document;
    document.Folder = session.Disk / "Spring/";
    document.Content.SetSource("<a href=\"http://shop.example/\">shop</a>");
    session.Campaign.Open(std::move(document), false);
  }
  ~Registration() override { TCheats().ApplyCheatsHosts(); }

  void Answer(TRawServer::TConnection &connection, const std::string &request) {
    const std::string path = request.substr(request.find(' ') + 1);
    const auto redirect = [&](const std::string &target) {
      connection.Send("HTTP/1.1 302 Found\r\nLocation: " + server.Address(target) + "\r\nContent-Length: 0\r\n\r\n");
    };
    if (path.starts_with("/qv/account")) {
      log.push_back(path.find("KindOfRequest=1") != path.npos ? "account" : "session");
      const std::string own = Replace(server.Address("/own"), "127.0.0.1", linksHost), real = server.Address("/qv");
      connection.Send(TRawServer::Ok(EncodeURLBase64(std::string("|COK|CanTrack=") + (canTrack ? "1" : "0") +
                                                         "|CampaignID=c1|st=5|HitUrl=" + own + "/hit?|UsbUrl=" + own +
                                                         "/bye?|RealHitUrl=" + real + "/ev?|RealUsbUrl=" + real +
                                                         "/ub?|GetUrl=" + real + "/ev?|" + ofLinks,
                                                     false)));
    } else if (request.starts_with("POST /qv/address")) {
      const bool isRight = request.ends_with("https://127.0.0.1");
      if (isRight) linksHost = "127.0.0.1";
      connection.Send(isRight ? TRawServer::Ok("") : "HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\n\r\n");
    } else if (request.starts_with("POST /qv/ev")) {
      log.push_back("links");
      links = request;
      connection.Send(TRawServer::Ok(linksAnswer));
    } else if (path.starts_with("/own/hit")) {
      log.push_back("hits");
      redirect(hitsTarget);
    } else {
      log.push_back("unsubscribe");
      redirect("/qv/ub?");
    }
  }

  bool Register(bool isTest = false) {
    std::optional<bool> ended;
    TSendOrder order;
    order.Message = session.Snapshot(BuildPurpose::Send);
    order.Numbers.TotalDest = 2;
    order.Numbers.IsTest = isTest;
    order.Start = TDateTime(2026, 10, 20, 9, 5);
    registration.Start(order, dialogs, [&](bool ok, const std::string &told) {
      ended = ok;
      error = told;
    });
    EXPECT_TRUE(WaitUntil([&] { return ended.has_value(); }));
    sent = order.Message;
    return ended.value_or(false);
  }

  bool canTrack = true;
  std::string ofLinks; // what the service says of them
  TMessageSnapshot sent;
  std::vector<std::string> log;
  std::string links;                   // as they were posted last
  std::string linksHost = "127.0.0.1"; // "localhost": for the program no other machine reaches it
  std::string linksAnswer = "LinksList Saved\r\nID=c1\r\n", hitsTarget = "/qv/ev?", error;
  TRawServer server;
  TTestSession session;
  TInternetContext internet;
  TTrackingActions tracking{session, internet};
  struct TPlaces : TSendDialogs {
    SendPlace place = SendPlace::None;
    void ShowPlace(SendPlace wanted) override { place = wanted; }
    int ShowTrackingForm(ServicePage, const std::string &) override { return 1; }
  } dialogs;
  TSendRegistration registration{session, tracking};
};

TEST_F(Registration, PostsNoNewAddressForLinksOfMailsThatSomebodyElseMayHaveWritten) {
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(links, HasSubstr("c1\t0\thttp://shop.example/"));
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.AreLinksGiven = true; });
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(links, testing::Not(HasSubstr("c1\t0\t")));
  const TTrackedLink *shop = session.Campaign.Content.Links.Find("http://shop.example/");
  ASSERT_TRUE(shop);
  EXPECT_THAT(links, HasSubstr("c1\t" + std::to_string(shop->LinkId) + "\thttp://shop.example/"));
  EXPECT_EQ(*sent.Links.Find("http://shop.example/"), *shop) << "the mails have it, too";
  const std::string posted = links;
  EXPECT_TRUE(Register()) << error;
  EXPECT_EQ(links.substr(links.find("UpdateLinks")), posted.substr(posted.find("UpdateLinks"))) << "once is enough";
}

TEST_F(Registration, GoesStepByStepAndPostsTheLinksEachTime) {
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(log, ElementsAre("account", "hits", "unsubscribe", "session", "links"));
  EXPECT_EQ(session.Campaign.Preferences.Tracking.Id, "c1");
  log.clear();
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(log, ElementsAre("account", "hits", "unsubscribe", "session", "links"))
      << "the service may have lost them";
}

/// What the program knows of the campaign goes on under its id: who has got it, and the results.
TEST_F(Registration, LinksNameACampaignFromBeforeProofsByAnotherId) {
  ofLinks = "LinksID=c2|PersonKey=key|";
  linksAnswer = "LinksList Saved\r\nID=c2\r\n";
  EXPECT_TRUE(Register()) << error;
  EXPECT_EQ(session.Campaign.Preferences.Tracking.Id, "c1");
  EXPECT_EQ(sent.Tracking.CampaignId, "c1");
  EXPECT_THAT(links, HasSubstr("\r\nc2\t"));
  const std::string_view fields[] = {"zoe@client.example"};
  const TRecipient reader{fields, 1};
  for (const SendMode mode : {SendMode::Direct, SendMode::Relay, SendMode::Routing}) {
    sent.Mode = mode;
    const std::string link = GetTRKURL(sent, "http://shop.example/", 1, false, false);
    EXPECT_THAT(link, StartsWith("c2")) << static_cast<int>(mode);
  }
  EXPECT_THAT(TMsgBuilder(session.Snapshot(BuildPurpose::Send)).BodyText(TextForm::Html, &reader),
              AllOf(HasSubstr("3&amp;c2&amp;"), testing::Not(HasSubstr("c1&amp;"))));
}

TEST_F(Registration, WebAnalyticsGetTheNameAndTheFirstDateOfTheCampaign) {
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.Analytics = {true, "news", "email", "{$DateYMD} {$CampaignName} for {$RecipientCount}, {$Unknown}"};
  });
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(links, HasSubstr("utm_campaign=2026-10-20+Spring+for+0%2C+\r\n"));
  EXPECT_THAT(session.Campaign.Preferences.Analytics.Campaign, StartsWith("{$DateYMD}"));
  session.Campaign.ChangePreferences(
      [](TCampaignPreferences &settings) { SetFirstSending(settings, TDateTime(2026, 9, 1, 8, 0)); });
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(links, HasSubstr("utm_campaign=2026-09-01+Spring"));
}

TEST_F(Registration, LinksThatOnlyThisMachineReachesAreToldBeforeARealSend) {
  linksHost = "localhost";
  EXPECT_TRUE(Register(true)) << "a person can test here";
  EXPECT_THAT(session.Person.Asked, testing::IsEmpty());
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    log.clear();
    session.Person.Answer(Modal::Cancel);
    EXPECT_FALSE(Register());
    EXPECT_THAT(session.Person.Asked.back(), HasSubstr("localhost"));
    EXPECT_THAT(log, ElementsAre("account")) << "the service has no session of it";
  }
}

TEST_F(Registration, ASendGoesOnOnceTheServiceHasItsAddress) {
  linksHost = "localhost";
  for (const int answer : {Modal::No, Modal::Ok, Modal::No}) session.Person.Answer(answer); // the first is refused
  for (const char *address : {"nowhere", "127.0.0.1"}) session.Person.AnswerText(address);
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(session.Person.Asked, testing::Contains(Loc("qsLinksAddressWrong")).Times(1));
  EXPECT_TRUE(sent.Tracking.Active);
}

/// An office may not reach its own outer address.
TEST_F(Registration, AnAddressWhereNoServiceAnswersIsForThePersonToJudge) {
  session.Account.IsAtLinks = false;
  session.Person.Answer(Modal::Cancel);
  EXPECT_FALSE(Register());
  EXPECT_THAT(log, ElementsAre("account"));
  session.Person.Answer(Modal::Abort);
  EXPECT_TRUE(Register()) << error;
  EXPECT_THAT(session.Person.Asked, testing::SizeIs(2));
  EXPECT_TRUE(sent.Tracking.Active);
}

TEST_F(Registration, WithoutAPublicServiceTheMessageLeavesWithoutTracking) {
  linksHost = "localhost";
  for (const std::string unsubscribe : {"http://YourUnsubscribeLink", "http://shop.example/#unsubscribe-link"}) {
    session.Campaign.Content.SetSource("<a href=\"http://shop.example/\">shop</a> <a href=\"" + unsubscribe +
                                       "\">unsubscribe</a>");
    session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = 1; });
    session.Campaign.Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = true;
      message.HeaderInfos.FromMail = "shop@my.example";
      message.Links.AddTrackedLink(unsubscribe, true);
    });
    session.Person.Answer(Modal::Yes);
    EXPECT_TRUE(Register());
    EXPECT_FALSE(session.Campaign.Content.TrackingActive);
    EXPECT_THAT(sent.Html,
                AllOf(HasSubstr("\"http://shop.example/\""), HasSubstr("\"mailto:shop@my.example?subject=")));
    EXPECT_FALSE(sent.Tracking.Active);
  }
}

/// The sender of the example is still there.
TEST_F(Registration, TheMailboxThatIsNamedIsTheOneWherePeopleUnsubscribe) {
  linksHost = "localhost";
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = true;
    message.HeaderInfos.FromMail = "hello@valbelle.example";
  });
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Smtp.Sender = "news@shop.example"; });
  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(Register());
  EXPECT_THAT(session.Person.Asked.back(), HasSubstr("by an email to news@shop.example"));
  EXPECT_EQ(sent.Tracking.UsbAdmin, "news@shop.example");
}

TEST_F(Registration, AMessageInTextOnlySwitchesTrackingOffForItselfAlone) {
  session.Campaign.Content.SetBoth("", "Hello");
  session.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  EXPECT_TRUE(Register()) << error;
  EXPECT_FALSE(session.Campaign.Content.TrackingActive);
  EmailsDbClear(session.Campaign);
  EXPECT_TRUE(session.Campaign.Content.TrackingActive);
}

TEST_F(Registration, ATestWithoutTrackingSaysNothingAboutTheLetter) {
  session.Campaign.Content.SetSource("<a href=\"http://YourUnsubscribeLink\">unsubscribe</a>");
  session.Campaign.Content.Change([&](TMessageRecords &message) {
    message.TrackingActive = true;
    message.HeaderInfos.FromMail = "shop@my.example";
  });
  const std::string source = session.Campaign.Content.GetSource();
  canTrack = false;
  EXPECT_TRUE(Register(true)) << error;
  EXPECT_THAT(sent.Html, HasSubstr("\"mailto:shop@my.example?subject="));
  EXPECT_FALSE(sent.Tracking.Active);
  EXPECT_TRUE(session.Campaign.Content.TrackingActive);
  EXPECT_EQ(session.Campaign.Content.GetSource(), source);
}

TEST_F(Registration, AnotherAnswerToTheLinksStopsTheSend) {
  for (const char *answer :
       {"<html>Please log in</html>", "LinksList Saved\r\nID=other\r\n", "Empty LinksList not saved"}) {
    linksAnswer = answer;
    EXPECT_FALSE(Register());
    EXPECT_THAT(error, HasSubstr(std::string(answer).substr(0, 10)));
  }
}

TEST_F(Registration, ALinkDomainThatLeadsElsewhereStopsTheSend) {
  hitsTarget = "/own/hit?"; // round and round
  EXPECT_FALSE(Register());
  EXPECT_THAT(session.Person.Asked, testing::Contains(HasSubstr("don't lead to the service")));
  EXPECT_EQ(std::count(log.begin(), log.end(), "hits"), session.Options.CheckTrkLnkRedirMax + 1);
}

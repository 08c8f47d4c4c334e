#include "online/TrackingActions.h"
#include "base/Files.h"
#include "online/AccountTexts.h"
#include "online/ProxyAuthenticate.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Urls.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>
#include <sstream>

using namespace testing;

class TScriptedInternet : public TInternetContext {
public:
  bool Connected = true;
  bool GetConnected() const override { return Connected; }
};

class TrackingActions : public Test {
protected:
  /// The code of its answer, which is in `answer` then.
  int Await(const std::function<TJobHandle(TTrackingActions::TOnEnd)> &start) {
    int code = -1;
    const TJobHandle request = start([&](const TTrackingAnswer &told) {
      answer = told;
      code = static_cast<int>(told.Result);
    });
    WaitUntil([&] { return code != -1; });
    return code;
  }
  static void LetServiceBe(const std::string &address) {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = address;
    cheats.ApplyCheatsHosts();
  }
  void TearDown() override { TCheats().ApplyCheatsHosts(); }

  TTestSession session;
  TScriptedInternet internet;
  TTrackingActions tracking{session, internet};
  TTrackingAnswer answer;
};

TEST_F(TrackingActions, AsksTheAccountInOrderAndKeepsItsAnswer) {
  const std::string told =
      "|COK|st=5|CanTrack=1|CampaignID= c1 |HitUrl=http://h/qv/ev?|RoutState=7|RoutPriority=0|"
      "NbRoutSrv=4|Routsrv1=smtp.a.com|Routsrv2=a.com|Routsrv3=smtp.a.com|RoutMonth=x|RoutYear=12|"
      "GetUrl=https://post.a.com:8443/qv/ev?|RoutHost=post.a.com|RoutPort=8443|Routsrv4=post.a.com:8443|";
  TRawServer server(TRawServer::Ok(EncodeURLBase64(told, false)));
  LetServiceBe(server.Address("/qv/account"));
  EXPECT_EQ(Await([&](auto onEnd) {
              return tracking.CheckRegister({.KindOfRequest = KindOfRequest::Results,
                                             .CampaignID = "a b",
                                             .TotalDest = 3,
                                             .MsgSize = 9,
                                             .ExtraParams = "ver=3"},
                                            onEnd);
            }),
            0);
  EXPECT_THAT(
      server.Requests().at(0),
      StartsWith("GET /qv/account?Lng=fr&KindOfRequest=3&CampaignID=YSBi&TotalDest=3&RoutID=&TotalRout=0&RoutPriority=0"
                 "&MsgSize=9&CallTime=&TotalCampaign=0&GenericsCampaign=0&TrapsCampaign=0&DRC=0&ver=3 HTTP"));
  const TAccountAnswer &account = session.Account;
  EXPECT_EQ(account.AccountType, 4);
  EXPECT_TRUE(account.CanTrack && !account.CanRout);
  EXPECT_EQ(account.CampaignID + account.HitUrl, "c1http://h/qv/ev?");
  EXPECT_EQ(account.RoutState, 0);
  EXPECT_EQ(account.RoutPriority, 1);
  const std::string own =
      "127.0.0.1:" + std::to_string(server.Port()); // the service's other name, as it is set up here
  EXPECT_EQ(account.RoutServers, "smtp.a.com\r\na.com\r\n" + own) << "one address may be part of another";
  EXPECT_EQ(account.RoutHost + ":" + account.RoutPort, own);
  EXPECT_EQ(account.RoutMonth + account.RoutYear, 12);
  EXPECT_EQ(answer.AnswerText, EncodeURLBase64(told, false));
}

TEST_F(TrackingActions, NothingLeavesUnencryptedForAServiceThatIsReachedEncrypted) {
  LetServiceBe("https://news.example.com:8443/qv/account");
  TAccountAnswer account;
  ASSERT_TRUE(ReadAccountAnswer(EncodeURLBase64("|COK|GetUrl=http://inner:8750/qv/ev?|DnlUrl=http://inner:8750/r/|"
                                                "ListUrl=https://lists.a.com/|RoutHost=inner|RoutPort=8750|",
                                                false),
                                account));
  EXPECT_EQ(account.GetUrl + " " + account.DnlUrl + " " + account.ListUrl,
            "https://news.example.com:8443/qv/ev? https://news.example.com:8443/r/ https://lists.a.com/");
  EXPECT_EQ(account.RoutHost + ":" + account.RoutPort, "news.example.com:8443");
  EXPECT_FALSE(IsOfFormerAddress(account));
  LetServiceBe("https://new.example.org:8443/qv/account");
  EXPECT_TRUE(IsOfFormerAddress(account));
}

TEST_F(TrackingActions, WhatHoldsForAPreviewHoldsForNothingElse) {
  TRawServer server(TRawServer::Ok(EncodeURLBase64("|COK|CanRout=1|RoutID=1-2|", false)));
  LetServiceBe(server.Address());
  session.Account.HitUrl = "known";
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.CheckRegister({.DRC = true}, onEnd); }), 0);
  EXPECT_THAT(server.Requests().at(0), HasSubstr("&DRC=1 "));
  EXPECT_EQ(answer.Account.RoutID, "1-2");
  EXPECT_FALSE(session.Account.CanRout);
  EXPECT_EQ(session.Account.HitUrl, "known");
}

TEST_F(TrackingActions, AFailedExchangeForgetsTheAccount) {
  TRawServer server("HTTP/1.1 404 No\r\nContent-Length: 1\r\n\r\n-");
  LetServiceBe(server.Address());
  session.Account.HitUrl = "old";
  session.Account.RoutState = 1;
  EXPECT_EQ(Await([&](auto onEnd) {
              return tracking.CheckRegister({.PostStream = std::make_shared<std::istringstream>("report")}, onEnd);
            }),
            2);
  EXPECT_THAT(server.Requests().at(0), AllOf(StartsWith("POST /?Lng="), EndsWith("\r\n\r\nreport")));
  EXPECT_EQ(answer.LastStatus, 404);
  EXPECT_EQ(session.Account.HitUrl + std::to_string(session.Account.RoutState), "5");

  const std::pair<int, int> states[] = {{0, 5}, {1, 0}, {5, 4}, {6, 5}, {7, 0}};
  for (const auto &[told, kept] : states) {
    TAccountAnswer account;
    EXPECT_TRUE(ReadAccountAnswer(EncodeURLBase64("|COK|RoutState=" + std::to_string(told), false), account));
    EXPECT_EQ(account.RoutState, kept) << told;
  }
  TAccountAnswer account;
  EXPECT_FALSE(ReadAccountAnswer(EncodeURLBase64("|CanTrack=1|", false), account));
}

TEST_F(TrackingActions, TestsAddressesAndPosts) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.starts_with("POST") ? "HTTP/1.1 500 Oh\r\nContent-Length: 4\r\n\r\nbusy"
                                                : TRawServer::Ok("a\nb\n"));
  });
  std::string waiting;
  tracking.OnWaiting = [&](bool on) { waiting += on ? "on " : "off "; };
  EXPECT_EQ(
      Await([&](auto onEnd) { return tracking.TestUrl({.Url = server.Address("/x"), .ToService = true}, onEnd); }), 0);
  EXPECT_EQ(answer.AnswerText + answer.TestedUrl, "a\r\nb\r\n" + server.Address("/x"));
  session.Account.GetUrl = server.Address("/qv/ev?");
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.BodyOnly = false}, onEnd); }), 0);
  EXPECT_EQ(answer.AnswerText, "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\na\r\nb\r\n");

  const THttpPostInfos post = {.Host = "127.0.0.1",
                               .Port = std::to_string(server.Port()),
                               .Path = "/qv/ev",
                               .Body = std::make_shared<std::istringstream>("links")};
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.HttpPost(post, onEnd); }), 0) << "its owner judges the status";
  EXPECT_EQ(std::to_string(answer.LastStatus) + answer.AnswerText, "500busy");
  EXPECT_EQ(waiting, "on off on off on off ");

  session.Account.GetUrl.clear();
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({}, onEnd); }), 2) << "no server is known yet";
}

TEST_F(TrackingActions, OfflineNoRequestIsMade) {
  internet.Connected = false;
  bool waited = false;
  tracking.OnWaiting = [&](bool) { waited = true; };
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.Url = "http://example.com/"}, onEnd); }), 3);
  EXPECT_FALSE(waited);

  TRawServer server(TRawServer::Ok(""));
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.Url = server.Address(), .ToService = true}, onEnd); }), 0)
      << "a service on this machine needs no network";
}

TEST_F(TrackingActions, ForgetsNoRequest) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    if (request.starts_with("GET /never")) connection.WaitForEnd();
    else connection.Send(TRawServer::Ok(request.substr(4, 2)));
  });
  std::string waiting, answers;
  tracking.OnWaiting = [&](bool on) { waiting += on ? "on " : "off "; };
  std::vector<TJobHandle> requests;
  for (const char *path : {"/never", "/1", "/2"})
    requests.push_back(tracking.TestUrl({.Url = server.Address(path), .ToService = true},
                                        [&](const TTrackingAnswer &told) { answers += told.AnswerText; }));
  WaitUntil([&] { return answers.size() == 4; });
  EXPECT_THAT(answers, AnyOf("/1/2", "/2/1"));
  EXPECT_EQ(waiting, "on ");
  requests.clear(); // the first is given up: nobody hears of it, and nobody waits any more
  WaitUntil([&] { return waiting == "on off "; });
  EXPECT_EQ(waiting, "on off ");
  EXPECT_EQ(answers.size(), 4u);
}

TEST_F(TrackingActions, OnlyTheServiceGetsItsSecret) {
  TRawServer other(TRawServer::Ok("")), service([&](TRawServer::TConnection &connection, const std::string &) {
    connection.Send("HTTP/1.1 302 There\r\nContent-Length: 0\r\nLocation: " + other.Address() + "\r\n\r\n");
  });
  const std::string secret = "Authorization: Bearer " + ServiceSecret(session.Disk / "data/Service/");
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.Url = service.Address(), .ToService = true}, onEnd); }),
            0);
  EXPECT_THAT(service.Requests().at(0), HasSubstr(secret));
  EXPECT_THAT(other.Requests().at(0), Not(HasSubstr("Bearer"))) << "also not when it is led there";
  session.Account.HitUrl = other.Address("/qv/ev?");
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.Url = other.Address()}, onEnd); }), 0);
  EXPECT_THAT(other.Requests().at(1), Not(HasSubstr("Bearer")));
}

TEST_F(TrackingActions, WarnsOfLinksThatOnlyWorkHere) {
  EXPECT_EQ(LinksWarning(session.Account), "");
  session.Account.HitUrl = session.Account.UsbUrl = "https://mail.example.com/qv/ev?";
  EXPECT_EQ(LinksWarning(session.Account), "");
  for (const char *host : {"vm", "10.0.0.9"}) {
    session.Account.HitUrl = session.Account.UsbUrl = std::string("http://") + host + ":8751/qv/ev?";
    EXPECT_EQ(LinksWarning(session.Account), LocFormat("qsLinksInOwnNetwork", host));
  }
  session.Account.UsbUrl = "http://127.0.0.1:8751/qv/ub?";
  EXPECT_THAT(LinksWarning(session.Account), HasSubstr("127.0.0.1"));
}

TEST_F(TrackingActions, AWebFilterIsTold) {
  TRawServer server(TRawServer::Ok("blocked by websense"));
  EXPECT_EQ(Await([&](auto onEnd) { return tracking.TestUrl({.Url = server.Address(), .ToService = true}, onEnd); }),
            2);
  EXPECT_EQ(answer.LastStatus, 403);
  EXPECT_THAT(session.Person.Asked, ElementsAre(Loc("qsInternetFilteringDetection")));
}

TEST(ProxyAuthenticate, KeepsItsPasswordEnciphered) {
  const TTemporaryFolder folder;
  EXPECT_FALSE(TProxyAuthenticate::InitProxyAuthenticate(folder.Path()).Active);
  const TProxyAuthenticate stored{.Active = true, .Login = "me", .Password = "Pässword"};
  setenv("http_proxy", "http://proxy:3128/", 1);
  stored.MemProxyAuthenticate(folder.Path());
  unsetenv("http_proxy");
  EXPECT_THAT(ReadFile(folder / "Options.Ini"), Not(HasSubstr("ssword=P")));
  const TProxyAuthenticate read = TProxyAuthenticate::InitProxyAuthenticate(folder.Path());
  EXPECT_EQ(read.Login + read.Password, "mePässword");
  EXPECT_EQ(read.Authenticate().server, "proxy");
  TProxyAuthenticate{.Active = true, .Login = "me"}.MemProxyAuthenticate(folder.Path());
  EXPECT_EQ(TProxyAuthenticate::InitProxyAuthenticate(folder.Path()).Password, "");
}

TEST(ProxyAuthenticate, ReadsTheSystemsProxy) {
  const struct {
    const char *text, *host;
    int port;
  } cases[] = {{"proxy:3128", "proxy", 3128},
               {"http://proxy:3128/", "proxy", 3128},
               {"https://proxy", "proxy", 443},
               {"proxy", "proxy", 80}};
  for (const auto &[text, host, port] : cases) {
    std::string found;
    EXPECT_EQ(ExtractHostAndPort(text, found), port) << text;
    EXPECT_EQ(found, host) << text;
  }
  setenv("http_proxy", "http://proxy:3128/", 1);
  EXPECT_EQ(GetDefaultProxyServer().Proxy, "proxy");
  unsetenv("http_proxy");
  EXPECT_EQ(GetDefaultProxyServer().Kind, TSystemProxy::Direct);
}

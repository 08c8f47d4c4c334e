#include "online/TrackingActions.h"
#include "base/Files.h"
#include "online/ProxyAuthenticate.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "shared/Urls.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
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
  /// The code that OnEnd got.
  int Await(const std::function<void()> &start) {
    int code = -1;
    tracking.OnEnd = [&](TTrackingActions &, TrackingResult result) { code = static_cast<int>(result); };
    start();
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

  TTemporaryFolder folder;
  TScriptedAsk ask;
  TJobs jobs{ask};
  TScriptedInternet internet;
  TAccountAnswer account;
  TTrackingActions tracking{jobs, internet, folder.Path(), account};
};

TEST_F(TrackingActions, AsksTheAccountInOrderAndKeepsItsAnswer) {
  const std::string answer =
      "|COK|st=5|CanTrack=1|CampaignID= c1 |HitUrl=http://h/qv/ev?|RoutState=7|RoutPriority=0|"
      "NbRoutSrv=4|Routsrv1=smtp.a.com|Routsrv2=a.com|Routsrv3=smtp.a.com|RoutMonth=x|RoutYear=12|";
  TRawServer server(TRawServer::Ok(EncodeURLBase64(answer, false)));
  LetServiceBe(server.Address("/qv/account"));
  EXPECT_EQ(Await([&] {
              tracking.CheckRegister({.KindOfRequest = KindOfRequest::Results,
                                      .CampaignID = "a b",
                                      .TotalDest = 3,
                                      .MsgSize = 9,
                                      .ExtraParams = "ver=3",
                                      .DRC = true});
            }),
            0);
  EXPECT_THAT(
      server.Requests().at(0),
      StartsWith("GET /qv/account?Lng=fr&KindOfRequest=3&CampaignID=YSBi&TotalDest=3&RoutID=&TotalRout=0&RoutPriority=0"
                 "&MsgSize=9&CallTime=&TotalCampaign=0&GenericsCampaign=0&TrapsCampaign=0&DRC=1&ver=3 HTTP"));
  const TAccountAnswer &account = tracking.Account;
  EXPECT_EQ(account.AccountType, 4);
  EXPECT_TRUE(account.CanTrack && !account.CanRout);
  EXPECT_EQ(account.CampaignID + account.HitUrl, "c1http://h/qv/ev?");
  EXPECT_EQ(account.RoutState, 0);
  EXPECT_EQ(account.RoutPriority, 1);
  EXPECT_EQ(account.RoutServers, "smtp.a.com\r\na.com") << "one address may be part of another";
  EXPECT_EQ(account.RoutMonth + account.RoutYear, 12);
  EXPECT_EQ(tracking.RawAnswer, EncodeURLBase64(answer, false));
}

TEST_F(TrackingActions, AFailedExchangeForgetsTheAccount) {
  TRawServer server("HTTP/1.1 404 No\r\nContent-Length: 1\r\n\r\n-");
  LetServiceBe(server.Address());
  tracking.Account.HitUrl = "old";
  tracking.Account.RoutState = 1;
  EXPECT_EQ(Await([&] { tracking.CheckRegister({.PostStream = std::make_shared<std::istringstream>("report")}); }), 2);
  EXPECT_THAT(server.Requests().at(0), AllOf(StartsWith("POST /?Lng="), EndsWith("\r\n\r\nreport")));
  EXPECT_EQ(tracking.LastStatus, 404);
  EXPECT_EQ(tracking.Account.HitUrl + std::to_string(tracking.Account.RoutState), "5");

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
  EXPECT_EQ(Await([&] { tracking.TestUrl({.Url = server.Address("/x")}); }), 0);
  EXPECT_EQ(tracking.AnswerText + tracking.TestedUrl, "a\r\nb\r\n" + server.Address("/x"));
  tracking.Account.GetUrl = server.Address("/qv/ev?");
  EXPECT_EQ(Await([&] { tracking.TestUrl({.BodyOnly = false}); }), 0);
  EXPECT_EQ(tracking.AnswerText, "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\na\r\nb\r\n");

  const THttpPostInfos post = {.Host = "127.0.0.1",
                               .Port = std::to_string(server.Port()),
                               .Path = "/qv/ev",
                               .Body = std::make_shared<std::istringstream>("links")};
  EXPECT_EQ(Await([&] { tracking.HttpPost(post); }), 0) << "its owner judges the status";
  EXPECT_EQ(std::to_string(tracking.LastStatus) + tracking.AnswerText, "500busy");
  EXPECT_EQ(waiting, "on off on off on off ");

  tracking.Account.GetUrl.clear();
  EXPECT_EQ(Await([&] { tracking.TestUrl({}); }), 2) << "no server is known yet";
}

TEST_F(TrackingActions, OfflineNoRequestIsMade) {
  internet.Connected = false;
  bool waited = false;
  tracking.OnWaiting = [&](bool) { waited = true; };
  int code = -1;
  tracking.OnEnd = [&](TTrackingActions &, TrackingResult result) { code = static_cast<int>(result); };
  tracking.TestUrl({.Url = "http://example.com/"});
  EXPECT_EQ(code, 3) << "at once";
  EXPECT_FALSE(waited);

  TRawServer server(TRawServer::Ok(""));
  EXPECT_EQ(Await([&] { tracking.TestUrl({.Url = server.Address()}); }), 0)
      << "a service on this machine needs no network";
}

TEST_F(TrackingActions, AWebFilterIsTold) {
  TRawServer server(TRawServer::Ok("blocked by websense"));
  EXPECT_EQ(Await([&] { tracking.TestUrl({.Url = server.Address()}); }), 2);
  EXPECT_EQ(tracking.LastStatus, 403);
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsInternetFilteringDetection")));
}

TEST(ProxyAuthenticate, KeepsItsPasswordEnciphered) {
  const TTemporaryFolder folder;
  EXPECT_FALSE(TProxyAuthenticate::InitProxyAuthenticate(folder.Path()).Active);
  const TProxyAuthenticate stored{.Active = true, .Login = "me", .Password = "Pässword"};
  stored.MemProxyAuthenticate(folder.Path());
  EXPECT_THAT(ReadFile(folder / "Options.Ini"), Not(HasSubstr("ssword=P")));
  const TProxyAuthenticate read = TProxyAuthenticate::InitProxyAuthenticate(folder.Path());
  EXPECT_EQ(read.Login + read.Password, "mePässword");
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

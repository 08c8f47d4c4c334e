#include "online/LinkCheck.h"
#include "base/Files.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using namespace testing;

TEST(LinkCheck, TellsWhereEachLinkLeads) {
  const TFtpPeer ftp("<Anonymous ~me>\nUserAlias anonymous me\nAnonRequirePassword off\n</Anonymous>");
  ForcePath(ftp.Folder() + "pub/");
  const std::string ftpHost = "127.0.0.1:" + std::to_string(ftp.Port());
  TRawServer web([](TRawServer::TConnection &connection, const std::string &request) {
    if (request.starts_with("GET /silent")) return connection.WaitForEnd();
    if (request.starts_with("GET /moved"))
      return connection.Send("HTTP/1.1 301 Moved\r\nLocation: /new\r\nContent-Length: 0\r\n\r\n");
    connection.Send(request.starts_with("GET /missing") ? "HTTP/1.1 404 No\r\nContent-Length: 1000000000\r\n\r\nx"
                                                        : "HTTP/1.1 200 OK\r\nContent-Length: 1000000000\r\n\r\nx");
    connection.WaitForEnd();
  });
  TRawServer other(TRawServer::Ok("here"));
  const std::vector<std::pair<std::string, Matcher<std::string>>> cases = {
      {web.Address("/"), "200"},
      {web.Address("/moved"), "200"},
      {web.Address("/missing"), "404"},
      {"mailto:me@example.com", "-1"},
      {"http://YourUnsubscribeLink", "-1"},
      {web.Address("/silent"), StartsWith("[28] ")},
      {TRawServer("").Address(), StartsWith("[7] ")},
      {"ftp://me:secret@" + ftpHost + "/pub", StartsWith(Loc("qsHttpOk") + " ")},
      {"ftp://me:wrong@" + ftpHost + "/pub", StartsWith("[530] ")},
      {"ftp://me:secret@" + ftpHost + "/missing", StartsWith("[550] ")},
      {other.Address(), HasSubstr(Loc("qsNetErrorThisMachine"))},
  };
  TTestSession session;
  session.Options.TimeOut_Check = 300;
  const TInternetContext internet;
  TLinkCheck check(session, internet);
  std::vector<std::string> addresses;
  for (const auto &[address, result] : cases) {
    addresses.push_back(address);
    if (&address != &cases.back().first) TLocalServers::AllowInTests(address);
  }
  size_t told = 0;
  bool ended = false;
  check.OnResult = [&](size_t index, const std::string &result) {
    EXPECT_EQ(index, told++);
    EXPECT_THAT(result, cases[index].second) << cases[index].first;
  };
  check.OnEnd = [&] { ended = true; };
  EXPECT_TRUE(check.InitCheck(addresses));
  EXPECT_FALSE(check.InitCheck({}));
  ASSERT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_EQ(told, cases.size());
}

TEST(LinkCheck, ChecksTheUnsubscribePageOfTheService) {
  TMessageSnapshot campaign;
  campaign.Tracking.Active = true;
  campaign.Tracking.UsbUrl = "http://h/qv/ub?";
  campaign.Tracking.UsbTheme = 4;
  campaign.Links.AddTrackedLink("http://bye/", true);
  EXPECT_EQ(AddressToCheck(campaign, "http://bye/", "a@b.c"), "http://bye/");
  campaign.Tracking.UsbKind = UnsubscribeKind::Service;
  for (const char *url : {"http://bye/", "http://yourunsubscribelink"})
    EXPECT_EQ(AddressToCheck(campaign, url, "a@b.c"), "http://h/qv/ub?4/usb.htm?l=fr&p=cf&mel={Email}&adm=a@b.c");
  EXPECT_EQ(AddressToCheck(campaign, "http://other/", "a@b.c"), "http://other/");
}

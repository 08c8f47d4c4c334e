/*
 * Runs lists of addresses through TLinkCheck against web, FTP and proxy servers on this machine
 * and compares the text told for each. A check takes one course: the callbacks are set, InitCheck
 * starts it, and WaitUntil waits for the flag that OnEnd sets. Results come by the index of the
 * address in the list, so nothing depends on the order in which the servers answer. Local servers
 * must be permitted through TLocalServers first, else they are refused. The login for anonymous
 * uploads is tested apart, without a server.
 */
#include "online/LinkCheck.h"
#include "base/Files.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <chrono>
#include <cstdlib>
#include <gmock/gmock.h>
#include <set>
#include <thread>

using namespace testing;

TEST(LinkCheck, TellsWhereEachLinkLeads) {
  const TFtpPeer ftp("<Anonymous ~me>\nUserAlias anonymous me\nAnonRequirePassword off\n</Anonymous>");
  ForcePath(ftp.Folder() + "pub/");
  const std::string ftpHost = "127.0.0.1:" + std::to_string(ftp.Port());
  // The heads promise 1000000000 bytes, but one is sent and the connection stays open. A check
  // that waited for the body would run into its time limit, so the status must be taken from the
  // head alone.
  TRawServer web([](TRawServer::TConnection &connection, const std::string &request) {
    if (request.starts_with("GET /silent")) return connection.WaitForEnd();
    if (request.starts_with("GET /moved"))
      return connection.Send("HTTP/1.1 301 Moved\r\nLocation: /new\r\nContent-Length: 0\r\n\r\n");
    connection.Send(request.starts_with("GET /missing") ? "HTTP/1.1 404 No\r\nContent-Length: 1000000000\r\n\r\nx"
                                                        : "HTTP/1.1 200 OK\r\nContent-Length: 1000000000\r\n\r\nx");
    connection.WaitForEnd();
  });
  TRawServer other(TRawServer::Ok("here"));
  // The text is a plain status, or a number in brackets with a message: for FTP the server's own
  // reply, 530 for a refused login and 550 for a missing path. Addresses that cannot be asked give
  // -1.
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
    // The binding refers to the pair in the list, so comparing places finds the last case. That
    // one stays without permission and is refused, although its server would answer.
    if (&address != &cases.back().first) TLocalServers::AllowInTests(address);
  }
  std::set<size_t> told;
  bool ended = false;
  check.OnResult = [&](size_t index, const std::string &result) {
    EXPECT_TRUE(told.insert(index).second);
    EXPECT_THAT(result, cases[index].second) << cases[index].first;
  };
  check.OnEnd = [&] { ended = true; };
  EXPECT_TRUE(check.InitCheck(addresses));
  // This call comes while the first check is under way and must not disturb it: all eleven results
  // are still counted below.
  EXPECT_FALSE(check.InitCheck({}));
  ASSERT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_EQ(told.size(), cases.size());
}

/// Printers and the like obey whoever can reach them.
TEST(LinkCheck, AsksNothingInTheOwnNetwork) {
  // The proxy would answer for every address, so a request that should not be made shows up in its
  // list instead of failing unseen.
  TRawServer proxy([](TRawServer::TConnection &connection, const std::string &request) {
    const bool moves = request.find("/moved") != std::string::npos;
    connection.Send(moves ? "HTTP/1.1 302 There\r\nContent-Length: 0\r\nLocation: http://10.99.0.5/reset\r\n\r\n"
                          : TRawServer::Ok("through"));
  });
  setenv("http_proxy", proxy.Address().c_str(), 1);
  TTestSession session;
  const TInternetContext internet;
  TLinkCheck check(session, internet);
  std::vector<std::string> results(4);
  bool ended = false;
  check.OnResult = [&](size_t index, const std::string &result) { results[index] = result; };
  check.OnEnd = [&] { ended = true; };
  ASSERT_TRUE(check.InitCheck(
      {"http://shop.example.com/moved", "http://10.99.0.7/reboot?now=1", "http://printer.local/", "ftp://10.99.0.7/"}));
  EXPECT_TRUE(WaitUntil([&] { return ended; }));
  unsetenv("http_proxy");
  EXPECT_THAT(results, Each(HasSubstr(Loc("qsNetErrorThisMachine"))));
  // The one request is for shop.example.com. The address it was sent on to is refused just like
  // those given directly, so a redirect is no way into the own network.
  EXPECT_EQ(proxy.Requests().size(), 1u);
}

TEST(LinkCheck, TellsNobodyTheNameOfThisMachine) {
  TFtpUpload upload;
  upload.LogInAnonymously();
  EXPECT_EQ(upload.UserName + " " + upload.Password, "anonymous Kwidon@");
}

TEST(LinkCheck, AsksManySitesAtOnce) {
  TRawServer web([](TRawServer::TConnection &connection, const std::string &) {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
  });
  TLocalServers::AllowInTests(web.Address());
  TTestSession session;
  const TInternetContext internet;
  TLinkCheck check(session, internet);
  std::vector<std::string> addresses;
  for (int i = 0; i < 100; ++i) addresses.push_back(web.Address("/" + std::to_string(i)));
  size_t good = 0;
  bool ended = false;
  check.OnResult = [&](size_t, const std::string &result) { good += result == "200"; };
  check.OnEnd = [&] { ended = true; };
  const auto start = std::chrono::steady_clock::now();
  ASSERT_TRUE(check.InitCheck(addresses));
  // Waits longer than the 10 seconds allowed below, so a slow run is reported with its time. One
  // after the other the 100 links would take 100 seconds; the limit needs about ten at once.
  ASSERT_TRUE(WaitUntil([&] { return ended; }, 15000));
  EXPECT_EQ(good, addresses.size());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

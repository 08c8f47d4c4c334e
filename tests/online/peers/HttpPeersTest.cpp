// The HTTP client with a real web server, a real proxy and our own service.
#include "base/Files.h"
#include "online/HttpClient.h"
#include "online/PageObjects.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "shared/Ini.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <chrono>
#include <cstdlib>
#include <gmock/gmock.h>
#include <istream>

using namespace testing;

namespace {

TRequestHttpParams RequestTo(const std::string &url) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  // The tests expect failures such as 407 and compare the exact logs of the servers, which
  // repeated attempts would change.
  params.Attempts = 1;
  return params;
}

/// So many bytes that nobody holds in memory.
class TEndlessBytes : public std::streambuf {
public:
  explicit TEndlessBytes(int64_t size) : size_(size) {}

protected:
  // Gives what is left and counts it: with 10 bytes to go, a request for 64 gets 10 and the next
  // one 0, which the stream takes as its end.
  std::streamsize xsgetn(char *bytes, std::streamsize count) override {
    count = std::min<std::streamsize>(count, size_ - at_);
    std::fill_n(bytes, count, 'x');
    at_ += count;
    return count;
  }
  // There is no buffer to refill, so only block reads through xsgetn give bytes; reading single
  // characters ends at once.
  int_type underflow() override { return traits_type::eof(); }
  // Seeking 0 from the end gives size_, so a reader can learn the length without reading, and
  // going back to the start lets the same body be sent again.
  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override {
    return at_ = offset + (from == std::ios::end ? size_ : from == std::ios::cur ? at_ : 0);
  }
  pos_type seekpos(pos_type position, std::ios_base::openmode) override { return at_ = position; }

private:
  int64_t size_, at_ = 0;
};

// VmHWM is the highest resident memory so far, in kB after a label of 6 characters. The mark does
// not sink when memory is freed, so the difference of two calls shows only growth beyond an
// earlier peak.
int64_t PeakMemory() {
  const std::string status = ReadFile("/proc/self/status");
  return std::strtoll(status.c_str() + status.find("VmHWM:") + 6, nullptr, 10) * 1024;
}

/// The environment names a proxy for as long as this lives.
struct TProxyInEnvironment {
  explicit TProxyInEnvironment(const std::string &url) {
    setenv("http_proxy", url.c_str(), 1);
    setenv("https_proxy", url.c_str(), 1);
  }
  ~TProxyInEnvironment() {
    unsetenv("http_proxy");
    unsetenv("https_proxy");
  }
};

} // namespace

TEST(HttpPeers, UploadsMuchWithLittleMemory) {
  constexpr int64_t size = 50 << 20;
  TRawServer server(
      [](TRawServer::TConnection &connection, const std::string &) { connection.Send(TRawServer::Ok("stored")); });
  TEndlessBytes bytes(size);
  TPostHttpParams params;
  params.SetAddress(ParseURL(server.Address()));
  params.Body = std::make_shared<std::istream>(&bytes);
  int64_t last = 0;
  params.OnProgress = [&](int64_t done, int64_t total, std::string_view marker, bool &) {
    if (marker.empty() && total == size) {
      EXPECT_GE(done, last);
      last = done;
    }
  };
  int step = 0;
  const int64_t before = PeakMemory();
  EXPECT_EQ(PostHttp(params, step), 200);
  EXPECT_EQ(last, size);
  // The limit of 8 MiB is far below the 50 MiB of the body, so a client that gathers the whole
  // body before sending fails here.
  EXPECT_LT(PeakMemory() - before, 8 << 20);

  // Cancels at the first report above 26214400 bytes, half the body. The call then gives 2000 in
  // place of a status from the server.
  params.OnProgress = [](int64_t done, int64_t, std::string_view, bool &cancel) { cancel = done > size / 2; };
  EXPECT_EQ(PostHttp(params, step), 2000);
}

TEST(HttpPeers, TrustsOnlySignedServers) {
  const TWebPeer web;
  WriteFile(web.Folder() + "page", "secret");
  TRequestHttpParams params = RequestTo(web.SecureUrl() + "page");
  EXPECT_EQ(RequestHttp(params), HttpResult::NotTrusted);
  EXPECT_EQ(params.Content, "");
  EXPECT_EQ(web.Log(), "") << "nothing was asked of it";
  // OpenSSL takes its trusted roots from this file. The certificate is signed by itself and so is
  // its own root, and the request refused above now passes unchanged.
  setenv("SSL_CERT_FILE", web.Certificate().c_str(), 1);
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(params.Content, "secret");
  unsetenv("SSL_CERT_FILE");
}

TEST(HttpPeers, TheLoginOfAProxyStaysWithTheProxy) {
  const TWebPeer web;
  WriteFile(web.Folder() + "page", "through");
  const TProxyPeer proxy;
  const TProxyInEnvironment environment(proxy.Url());
  setenv("SSL_CERT_FILE", web.Certificate().c_str(), 1);
  for (const std::string &url : {web.Url(), web.SecureUrl()}) {
    TRequestHttpParams params = RequestTo(url + "page");
    EXPECT_EQ(RequestHttp(params), 407) << url;
    params.Proxy = {"worker", "password1"};
    EXPECT_EQ(RequestHttp(params), 200) << url;
    EXPECT_EQ(params.Content, "through");
  }
  unsetenv("SSL_CERT_FILE");
  // The web server writes this text only when neither Authorization nor Proxy-Authorization came
  // along, so a login that was passed on would show. Of the four requests two end at the proxy
  // with 407, which leaves two lines.
  const std::string seen = "GET /page without a login\n";
  // The log may be written after the client has its answer. Two lines are 52 characters; a wait in
  // vain is left to the comparison below.
  WaitUntil([&] { return web.Log().size() >= 2 * seen.size(); });
  EXPECT_EQ(web.Log(), seen + seen);
  EXPECT_THAT(proxy.Log(), HasSubstr("GET "));
}

TEST(HttpPeers, ALoginThatTheProxyTookHoldsForAllAndIsStoredNowhere) {
  const TWebPeer web;
  WriteFile(web.Folder() + "picture.png", "picture");
  const TProxyPeer proxy;
  const TProxyInEnvironment environment(proxy.Url());
  TLocalServers::AllowInTests(web.Url());
  TTestSession session;
  TInternetContext internet;
  TPageObjects objects(session, internet);
  const auto status = [&] {
    int status = 0;
    objects.InitGet(web.Url() + "picture.png", [&](const TGetUrl &object) { status = object.Status; });
    WaitUntil([&] { return status != 0; });
    return status;
  };
  EXPECT_EQ(status(), 407);
  TRequestHttpParams params = RequestTo(web.Url() + "picture.png");
  int questions = 0;
  // The first login is wrong, so the proxy refuses again and the client asks a second time. Both
  // rounds fit into the single attempt of RequestTo.
  params.OnCredentials = [&](TCredentials &login, bool) {
    login = {"worker", ++questions == 1 ? "wrong" : "password1"};
    return true;
  };
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(questions, 2);
  // The page objects were given no login themselves: they get the picture with the one that
  // RequestHttp was told.
  EXPECT_EQ(status(), 200);
  const std::string data = session.Folders.ApplicationData();
  EXPECT_THAT(ReadFileIfExists(data + "Options.Ini").value_or(""), Not(HasSubstr("worker")));
  TProxyAuthenticate{true, "other", "x"}.MemProxyAuthenticate(data);
  EXPECT_EQ(TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate().userName, "other") << "chosen anew";
}

TEST(HttpPeers, TheProgramStartsWithAndWithoutItsService) {
  const TServicePeer service;
  TRawServer silent([](TRawServer::TConnection &connection, const std::string &) { connection.WaitForEnd(); });
  const TTemporaryFolder folder;
  service.LetIn(folder / "data/");
  TSettings settings(folder / "settings");
  settings.Write("\\Paths", "AppData", folder / "data/");
  TScriptedAsk ask;
  const TInternetContext internet;
  // The second server is a temporary that is gone at the end of this statement, so nothing listens
  // at its address; the silent one takes connections and gives no answer. Both count as 2, a
  // running service as 0.
  const struct {
    std::string service;
    int code;
  } cases[] = {{service.ProgramsUrl(), 0}, {TRawServer("").Address(), 2}, {silent.Address(), 2}};
  for (const auto &[address, code] : cases) {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = address + "/qv/account";
    cheats.ApplyCheatsHosts();
    auto session = std::make_unique<TSession>(settings, ask);
    auto tracking = std::make_unique<TTrackingActions>(*session, internet);
    session->Options.TimeOut_Com = 200;
    int got = -1;
    const auto start = std::chrono::steady_clock::now();
    const TJobHandle request =
        tracking->CheckRegister({}, [&](const TTrackingAnswer &answer) { got = static_cast<int>(answer.Result); });
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1)) << "the start waits for nobody";
    ASSERT_TRUE(WaitUntil([&] { return got != -1; }));
    EXPECT_EQ(got, code) << address;
    EXPECT_EQ(session->Account.CanTrack, code == 0);

    // With so long a limit the request to the silent server is still open when its owners go, so
    // their end must break it off instead of waiting.
    session->Options.TimeOut_Com = 60000;
    tracking->CheckRegister({}).Detach();
    const auto end = std::chrono::steady_clock::now();
    tracking.reset();
    session.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - end, std::chrono::seconds(1)) << "nor does its end";
  }
  // Applies an empty set, so that the address of this test does not reach the tests after it.
  TCheats().ApplyCheatsHosts();
  EXPECT_THAT(ask.Asked, IsEmpty());
}

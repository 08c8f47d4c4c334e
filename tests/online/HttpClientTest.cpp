#include "online/HttpClient.h"
#include "base/Files.h"
#include "online/AnswerText.h"
#include "online/PortOwner.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/Colleague.h"
#include "support/TemporaryFolder.h"
#include <arpa/inet.h>
#include <array>
#include <chrono>
#include <cstdlib>
#include <future>
#include <gmock/gmock.h>
#include <sstream>
#include <sys/socket.h>

using namespace std::chrono;
using namespace testing;
using namespace std::string_literals;

namespace {

TRequestHttpParams RequestTo(const std::string &url) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  params.Timeout = 5000;
  return params;
}

template <class TFunction> milliseconds TimeOf(const TFunction &function) {
  const auto start = steady_clock::now();
  function();
  return duration_cast<milliseconds>(steady_clock::now() - start);
}

std::string FreeAddress() { return TRawServer("").Address(); }

} // namespace

TEST(RequestHttp, GivesStatusHeadersAndBody) {
  TRawServer server(
      "HTTP/1.1 404 Not here\r\nContent-Length: 3\r\nLast-Modified: Tue, 01 Feb 2011 10:00:00 GMT\r\n\r\na\0b"s);
  TRequestHttpParams params = RequestTo(server.Address("/x y?z"));
  params.Headers = "X-One: 1\r\nX-Two: 2";
  EXPECT_EQ(RequestHttp(params), 404);
  EXPECT_EQ(params.Content, "a\0b"s);
  EXPECT_THAT(params.ResponseHeaders, StartsWith("HTTP/1.1 404 Not here\r\n"));
  EXPECT_EQ(params.LastModified, UTCToLocal(TDateTime(2011, 2, 1, 10)));
  const std::string request = server.Requests().at(0);
  EXPECT_THAT(request, AllOf(StartsWith("GET /x%20y?z HTTP/1.1\r\n"), HasSubstr("X-One: 1\r\nX-Two: 2\r\n")));
}

TEST(RequestHttp, TriesAgainOnlyWithoutAWholeExchange) {
  TRequestHttpParams params = RequestTo(FreeAddress());
  int result = 0;
  const milliseconds time = TimeOf([&] { result = RequestHttp(params); });
  EXPECT_EQ(result, 1001);
  EXPECT_GE(time, 2000ms) << "three attempts with a second between them";
  EXPECT_LT(time, 6000ms);
  EXPECT_NE(params.ErrorText, "");

  TRawServer failing("HTTP/1.1 500 Oh\r\nContent-Length: 0\r\n\r\n");
  params = RequestTo(failing.Address());
  EXPECT_EQ(RequestHttp(params), 500);
  EXPECT_EQ(failing.Requests().size(), 1u);
}

TEST(RequestHttp, AnAnswerThatBreaksOffIsNone) {
  const TTemporaryFolder folder;
  TRawServer server("HTTP/1.1 200 OK\r\nContent-Length: 1000000\r\n\r\n" + std::string(400000, 'x'));
  TRequestHttpParams params = RequestTo(server.Address());
  params.FileName = folder / "answer";
  EXPECT_EQ(RequestHttp(params), 1001);
  EXPECT_EQ(params.Content, "");
  EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
  EXPECT_EQ(server.Requests().size(), 3u);
}

TEST(RequestHttp, RepeatsNoPostThatLeft) {
  TRawServer server("");
  TRequestHttpParams params = RequestTo(server.Address());
  params.IsGet = false;
  params.PostData = "order=1";
  EXPECT_GE(RequestHttp(params), 1000);
  ASSERT_EQ(server.Requests().size(), 1u);
  EXPECT_THAT(server.Requests()[0], EndsWith("order=1"));

  TPostHttpParams post;
  post.SetAddress(ParseURL(server.Address()));
  post.Body = std::make_shared<std::istringstream>("order=2");
  int step = 0;
  EXPECT_EQ(PostHttp(post, step), 2000);
  EXPECT_EQ(server.Requests().size(), 2u);
}

TEST(RequestHttp, GivesUpASilentServerAndStopsAtOnce) {
  TRawServer silent([](TRawServer::TConnection &connection, const std::string &) { connection.WaitForEnd(); });
  TRequestHttpParams params = RequestTo(silent.Address());
  params.Timeout = 100;
  EXPECT_EQ(RequestHttp(params), 1001);
  EXPECT_EQ(silent.Requests().size(), 1u) << "it would be as silent again";

  std::stop_source stop;
  params = RequestTo(silent.Address());
  params.Stop = stop.get_token();
  steady_clock::time_point stopped;
  const std::jthread other([&] {
    std::this_thread::sleep_for(100ms);
    stopped = steady_clock::now();
    stop.request_stop();
  });
  EXPECT_EQ(RequestHttp(params), 2000);
  EXPECT_LT(steady_clock::now() - stopped, 1000ms);
}

TEST(RequestHttp, WhoTakesThePortOfTheServiceHearsNoKey) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_TRUE(bind(listener, reinterpret_cast<sockaddr *>(&address), size) == 0 && listen(listener, 1) == 0);
  getsockname(listener, reinterpret_cast<sockaddr *>(&address), &size);
  EXPECT_FALSE(IsPortOfAnother(ntohs(address.sin_port)));
  close(listener);
  if (getuid() != 0) GTEST_SKIP() << "only root can be two people";
  std::array<int, 2> said{}, heard{};
  ASSERT_TRUE(pipe(said.data()) == 0 && pipe(heard.data()) == 0);
  std::future<bool> hasHeardNothing = std::async(std::launch::async, [&] {
    return AsColleague([&] {
      const int server = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
      sockaddr_in own{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
      socklen_t length = sizeof own;
      bind(server, reinterpret_cast<sockaddr *>(&own), length);
      listen(server, 1);
      getsockname(server, reinterpret_cast<sockaddr *>(&own), &length);
      const int port = ntohs(own.sin_port);
      char end = 0;
      if (write(said[1], &port, sizeof port) > 0) (void)!read(heard[0], &end, 1);
      if (accept(server, nullptr, nullptr) >= 0) throw std::runtime_error("somebody has called");
    });
  });
  int port = 0;
  ASSERT_EQ(read(said[0], &port, sizeof port), static_cast<ssize_t>(sizeof port));
  EXPECT_TRUE(IsPortOfAnother(port));
  TRequestHttpParams params;
  params.SetAddress(ParseURL("http://127.0.0.1:" + std::to_string(port) + "/"));
  params.Timeout = 1000;
  params.Attempts = 1;
  params.ServiceSecret = "secret";
  EXPECT_EQ(RequestHttp(params), HttpResult::NotExchanged);
  EXPECT_EQ(write(heard[1], "x", 1), 1);
  EXPECT_TRUE(hasHeardNothing.get());
}

TEST(RequestHttp, AnswersEndInSizeAndTime) {
  const TTemporaryFolder folder;
  TRawServer endless([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send("HTTP/1.1 200 OK\r\n\r\n");
    for (int i = 0; i < 100; ++i) connection.Send(std::string(1 << 20, 'x'));
  });
  for (const std::string &file : {std::string(), folder / "answer"}) {
    TRequestHttpParams params = RequestTo(endless.Address());
    params.FileName = file;
    params.LargestAnswer = 3 << 20;
    EXPECT_EQ(RequestHttp(params), 1001);
    EXPECT_EQ(params.ErrorText, Loc("qsNetErrorTooLarge"));
    EXPECT_EQ(params.Content, "");
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
  EXPECT_EQ(endless.Requests().size(), 2u);

  TRawServer trickling([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\n");
    for (int i = 0; i < 40; ++i, std::this_thread::sleep_for(50ms)) connection.Send("x");
  });
  TRequestHttpParams params = RequestTo(trickling.Address());
  params.Timeout = 300;
  params.Attempts = 1;
  EXPECT_LT(TimeOf([&] { EXPECT_EQ(RequestHttp(params), 1001); }), 1700ms);
  EXPECT_EQ(params.ErrorText, Loc("qsNetErrorTimeout"));
}

TEST(RequestHttp, FollowsRedirectionsWhenAsked) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.starts_with("GET /old")
                        ? "HTTP/1.1 302 Moved\r\nLocation: /new\r\nContent-Length: 4\r\n\r\ngone"
                        : TRawServer::Ok("here"));
  });
  TRequestHttpParams params = RequestTo(server.Address("/old"));
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(params.Content + "|" + params.Location, "here|");
  params.FollowRedirects = false;
  EXPECT_EQ(RequestHttp(params), 302);
  EXPECT_EQ(params.Content + "|" + params.Location, "gone|/new");
}

TEST(RequestHttp, TakesNoBodyToAnotherHost) {
  TRawServer other(TRawServer::Ok("mine"));
  std::string target;
  TRawServer server([&](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.find(" /old") == request.npos
                        ? TRawServer::Ok("here")
                        : "HTTP/1.1 307 Moved\r\nLocation: " + target + "\r\nContent-Length: 0\r\n\r\n");
  });
  TRequestHttpParams params = RequestTo(server.Address("/old"));
  params.IsGet = false;
  params.PostData = "user=ann";
  target = "http://localhost:" + std::to_string(other.Port()) + "/";
  EXPECT_EQ(RequestHttp(params), 307);
  EXPECT_EQ(params.Location, target);
  EXPECT_THAT(other.Requests(), IsEmpty());
  target = server.Address("/new");
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_THAT(server.Requests().back(), EndsWith("user=ann"));
}

TEST(RequestHttp, RecognisesThePageOfAWebFilter) {
  const struct {
    const char *body;
    bool filtered;
  } cases[] = {
      {"<p>Blocked by WebSense</p>", true},
      {"Trend Micro", false},
      {"Copyright &copy; 2010 trend micro, Incorporated. All rights", true},
      {"Dyn Internet Guide - This Page is Blocked", true},
  };
  const TTemporaryFolder folder;
  for (const auto &[body, filtered] : cases) {
    TRawServer server(TRawServer::Ok(body));
    TRequestHttpParams params = RequestTo(server.Address());
    params.FileName = folder / "page";
    EXPECT_EQ(RequestHttp(params), filtered ? 403 : 200) << body;
    EXPECT_EQ(params.Filtered, filtered) << body;
    EXPECT_EQ(params.Content, filtered ? "qsInternetFilteringDetection" : "") << body;
    EXPECT_EQ(FileExists(params.FileName), !filtered) << body;
    DeleteFile(params.FileName);
  }
}

TEST(RequestHttp, SavesSuccessfulAnswersThroughTheFilter) {
  const TTemporaryFolder folder;
  TRawServer server(TRawServer::Ok("line\n.\n0\n"));
  TRequestHttpParams params = RequestTo(server.Address());
  params.FileName = folder / "list";
  params.OnSaveFilter = [](const std::string &file, int &code) {
    EXPECT_EQ(code, -1003);
    std::filesystem::resize_file(file, 5);
    code = 0;
  };
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(ReadFile(params.FileName) + params.Content, "line\n");
  params.OnSaveFilter = [](const std::string &, int &code) { code = 7; };
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(params.SaveFilterResult, 7);
  EXPECT_EQ(params.Content, "line\n.\n0\n");

  TRawServer missing("HTTP/1.1 404 No\r\nContent-Length: 5\r\n\r\nsorry");
  WriteFile(params.FileName, "kept");
  params.SetAddress(ParseURL(missing.Address()));
  EXPECT_EQ(RequestHttp(params), 404);
  EXPECT_EQ(ReadFile(params.FileName) + params.Content, "keptsorry");
}

TEST(RequestHttp, AsksForTheLoginOfAServer) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    const bool known = request.find("Authorization: Basic bWU6c2VjcmV0") != std::string::npos; // me:secret
    connection.Send(known ? TRawServer::Ok("in")
                          : "HTTP/1.1 401 Who\r\nWWW-Authenticate: Basic realm=\"x\"\r\nContent-Length: 0\r\n\r\n");
  });
  TRequestHttpParams params = RequestTo(server.Address());
  params.Proxy = {"proxy-name", "proxy-secret"};
  int asked = 0;
  params.OnCredentials = [&](TCredentials &login, bool forProxy) {
    EXPECT_FALSE(forProxy || login.forProxy);
    EXPECT_EQ(login.server, "127.0.0.1") << "people are told who asks";
    EXPECT_EQ(login.userName, asked == 0 ? "" : "wrong");
    login = {asked == 0 ? "wrong" : "me", "secret"};
    return ++asked < 3;
  };
  EXPECT_EQ(RequestHttp(params), 200);
  EXPECT_EQ(asked, 2);
  for (const std::string &request : server.Requests()) EXPECT_THAT(request, Not(HasSubstr("Proxy-Authorization")));
  params.OnCredentials = [](TCredentials &, bool) { return false; };
  EXPECT_EQ(RequestHttp(params), 1002);
}

TEST(RequestHttp, GivesNoOtherProxyALoginInTheClear) {
  TRawServer proxy("HTTP/1.1 407 Who\r\nProxy-Authenticate: Basic realm=\"x\"\r\nContent-Length: 0\r\n\r\n");
  setenv("http_proxy", proxy.Address().c_str(), 1);
  for (const bool own : {false, true}) {
    TRequestHttpParams params = RequestTo("http://shop.example.com/");
    params.Proxy = {"me", "secret", own ? "127.0.0.1" : "proxy.example.com"};
    params.OnCredentials = [&](TCredentials &login, bool forProxy) {
      EXPECT_TRUE(forProxy && login.forProxy);
      EXPECT_EQ(login.server, "127.0.0.1");
      return false;
    };
    EXPECT_EQ(RequestHttp(params), 1002);
    std::string seen;
    for (const std::string &request : proxy.Requests()) seen += request;
    EXPECT_EQ(seen.find("Proxy-Authorization") != std::string::npos, own);
  }
  unsetenv("http_proxy");
}

TEST(PostHttp, SendsTheStreamAndTellsItsProgress) {
  TRawServer server("HTTP/1.1 500 Oh\r\nContent-Length: 4\r\n\r\nbusy");
  TPostHttpParams params;
  params.SetAddress(ParseURL(server.Address("/qv/ev")));
  params.Referrer = "QVPOST";
  params.AddTimeParam = true;
  params.Body = std::make_shared<std::istringstream>("abc");
  std::string told;
  params.OnProgress = [&](int64_t done, int64_t total, std::string_view marker, bool &) {
    told += std::to_string(done) + "/" + std::to_string(total) + std::string(marker) + " ";
  };
  int step = 0;
  EXPECT_EQ(PostHttp(params, step), 500);
  EXPECT_EQ(step, 4200);
  EXPECT_EQ(params.Content, "busy");
  EXPECT_EQ(told, "3/3 3/3¤SENT¤ 0/0¤READ¤ 4/4 ");
  EXPECT_THAT(server.Requests().at(0), AllOf(ContainsRegex("^POST /qv/ev\\?pvar=[0-9]{17} "),
                                             HasSubstr("Referer: QVPOST\r\n"), EndsWith("\r\n\r\nabc")));
  params.Body = nullptr;
  EXPECT_EQ(PostHttp(params, step), 2000);
  EXPECT_EQ(step, 4002);
  EXPECT_EQ(server.Requests().size(), 1u);
}

TEST(MultiPartPostHttp, SendsFileAndFields) {
  const TTemporaryFolder folder;
  TRawServer server(TRawServer::Ok("stored"));
  TMultipartPostHttpParams params;
  params.SetAddress(ParseURL(server.Address()));
  params.LocalFile = folder / "list.zip";
  params.UploadName = "a.zip";
  params.FormFields = "id=1=2\r\nalone\r\npath=/etc/passwd";
  params.ScrambleFile = true;
  params.DeleteAfter = true;
  std::string content(3000, 'a');
  content[ScrambleKeyPosition] = 'k';
  WriteFile(params.LocalFile, content);
  int step = 0;
  EXPECT_EQ(MultiPartPostHttp(params, step), 200);
  EXPECT_EQ(step, 3200);
  EXPECT_FALSE(FileExists(params.LocalFile));
  const std::string request = server.Requests().at(0);
  EXPECT_THAT(request,
              AllOf(HasSubstr("name=\"File\"; filename=\"a.zip\"\r\nContent-Type: application/octet-stream\r\n\r\n"),
                    HasSubstr("name=\"id\"\r\n\r\n1=2\r\n"), HasSubstr("name=\"alone\"\r\n\r\nalone\r\n"),
                    HasSubstr("name=\"path\"\r\n\r\n/etc/passwd\r\n")));
  std::string sent = request.substr(request.find("octet-stream\r\n\r\n") + 16, content.size());
  EXPECT_NE(sent, content);
  EXPECT_EQ(sent.substr(ScrambledBytes), content.substr(ScrambledBytes));
  ScrambleHead(sent.data(), sent.size());
  EXPECT_EQ(sent, content);

  params.UploadName.clear();
  EXPECT_EQ(MultiPartPostHttp(params, step), 200);
  EXPECT_THAT(server.Requests().at(1), Not(HasSubstr("filename=")));
}

TEST(AnswerText, FindsTextsAcrossFoldedLines) {
  EXPECT_EQ(SeekTextInStream("0123456789aText", "text", 0, 10), -2);
  EXPECT_EQ(SeekTextInStream("0123456789aText", "text", 0, 11), 11);
  EXPECT_EQ(SeekTextInStream("ab", "text"), -1);
  const std::string_view folded = "Subject: he\r\n llo!";
  const int64_t at = SeekTextInStream(folded, "hello");
  EXPECT_EQ(folded.substr(static_cast<size_t>(at) + 5), "!");
  EXPECT_EQ(CopyFromStream("abc\0def"s, 1, 6), "bc");
  EXPECT_EQ(CopyFromStream("abc", 5, 6), "");
}

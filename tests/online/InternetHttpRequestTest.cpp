#include "online/InternetHttpRequest.h"
#include "base/Files.h"
#include "peers/RawServer.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include <atomic>
#include <gmock/gmock.h>
#include <memory>
#include <thread>

using namespace testing;

class InternetHttpRequest : public Test {
protected:
  void SetUp() override {
    request->OnStateChange = [this](TInternetHttpRequest &changed, bool &abort) {
      EXPECT_EQ(std::this_thread::get_id(), home);
      states.push_back(static_cast<int>(changed.State));
      abort = unwanted && changed.State == RequestState::HeadersAvailable;
    };
    request->OnDownload = [this](TInternetHttpRequest &, std::string_view bytes) { received += bytes; };
  }
  void Await(const std::string &url) {
    states.clear();
    received.clear();
    request->Url = url;
    request->Open();
    WaitUntil([&] { return !request->GetActive(); });
  }
  std::thread::id home = std::this_thread::get_id();
  TTemporaryFolder folder;
  TScriptedAsk ask;
  TJobs jobs{ask};
  TInternetSession session;
  std::unique_ptr<TInternetHttpRequest> request = std::make_unique<TInternetHttpRequest>(jobs, session);
  std::vector<int> states;
  std::string received;
  bool unwanted = false;
};

TEST_F(InternetHttpRequest, TellsStatesBytesAndHeaders) {
  const std::string body(300000, 'x');
  TRawServer server(TRawServer::Ok(
      body,
      "Server: Test\r\nConnection: Close\r\nWWW-Authenticate: Digest realm=\"a, b\", nonce=n, algorithm=MD5-sess\r\n"));
  request->FileName = folder / "page";
  int percent = 0;
  request->OnProgress = [&](TInternetHttpRequest &running) { percent = running.Percent; };
  Await(server.Address("/a?b=1#top"));
  EXPECT_THAT(states, ElementsAre(1, 10, 11, 12));
  EXPECT_EQ(request->Result, RequestResult::Done);
  EXPECT_TRUE(received == body && ReadFile(folder / "page") == body);
  EXPECT_EQ(request->TotalBytes, 300000);
  EXPECT_EQ(percent, 100);
  EXPECT_THAT(server.Requests().at(0), StartsWith("GET /a?b=1 HTTP/1.1\r\n"));
  const TInternetHttpHeaders &headers = request->ResponseHeaders;
  EXPECT_EQ(std::to_string(headers.StatusCode) + headers.StatusText + headers.Server, "200OKTest");
  EXPECT_TRUE(headers.Close && !headers.KeepAlive);
  EXPECT_EQ(headers.WWWAuthenticate.Realm + "|" + headers.WWWAuthenticate.Nonce, "a, b|n");
  EXPECT_EQ(headers.WWWAuthenticate.Algorithm, TAuthenticate::Md5Sess);
}

TEST_F(InternetHttpRequest, EndsWhenItIsNotWanted) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send("HTTP/1.1 404 No\r\nContent-Length: 1000\r\n\r\nx");
    connection.WaitForEnd();
  });
  unwanted = true;
  request->FileName = folder / "page";
  Await(server.Address());
  EXPECT_THAT(states, ElementsAre(1, 10, 12));
  EXPECT_EQ(request->Result, RequestResult::Cancelled);
  EXPECT_EQ(request->ResponseHeaders.StatusCode, 404);
  EXPECT_FALSE(FileExists(folder / "page"));

  unwanted = false;
  request->Url = server.Address();
  request->Open();
  ASSERT_TRUE(WaitUntil([&] { return request->State == RequestState::Receiving; }));
  request->Cancel();
  ASSERT_TRUE(WaitUntil([&] { return !request->GetActive(); }));
  EXPECT_EQ(request->Result, RequestResult::Cancelled);

  request->Open();
  states.clear();
  request->Cancel(true);
  EXPECT_FALSE(request->GetActive());
  EXPECT_THAT(states, IsEmpty());
}

TEST_F(InternetHttpRequest, TellsWhatFailed) {
  Await(TRawServer("").Address());
  EXPECT_EQ(request->Result, RequestResult::Error);
  EXPECT_NE(request->ErrorText, "");
  TRawServer server(TRawServer::Ok("x"));
  request->FileName = "/missing/folder/page";
  Await(server.Address());
  EXPECT_EQ(request->Result, RequestResult::Error);
  EXPECT_THAT(request->ErrorText, HasSubstr("/missing/folder/page"));
}

TEST_F(InternetHttpRequest, MayBeDestroyedByItsOwnEvents) {
  TRawServer server(TRawServer::Ok("x"));
  for (const RequestState when : {RequestState::HeadersAvailable, RequestState::Receiving, RequestState::Closed}) {
    request = std::make_unique<TInternetHttpRequest>(jobs, session);
    request->Url = server.Address();
    request->OnStateChange = [&](TInternetHttpRequest &changed, bool &) {
      if (changed.State == when) request.reset();
    };
    request->Open();
    EXPECT_TRUE(WaitUntil([&] { return !request; }));
  }
}

TEST_F(InternetHttpRequest, KeepsItsConnectionForTheSameServer) {
  std::atomic<int> connections = 0;
  const auto twice = [&](TRawServer::TConnection &connection, const std::string &) {
    ++connections;
    do connection.Send(TRawServer::Ok("x"));
    while (!connection.ReadRequest().empty());
  };
  TRawServer server(twice), other(twice);
  Await(server.Address());
  Await(server.Address("/2"));
  EXPECT_EQ(connections, 1);
  Await(other.Address()); // another port of the same host
  EXPECT_EQ(connections, 2);
  EXPECT_EQ(received, "x");
}

TEST_F(InternetHttpRequest, PostsForms) {
  TRawServer server(TRawServer::Ok(""));
  request->Method = HttpMethod::Post;
  request->Http10 = true;
  request->KeepConnection = false;
  request->PostData.SetWWWUrlEncoded("a=1&b=2");
  Await(server.Address());
  EXPECT_THAT(server.Requests().at(0), AllOf(StartsWith("POST / HTTP/1.0\r\n"), HasSubstr("Connection: Close\r\n"),
                                             HasSubstr("Content-Length: 9\r\n"), EndsWith("\r\n\r\na=1&b=2\r\n")));
  WriteFile(folder / "file", "secret");
  request->PostData.MultiPart = true;
  request->PostData.Items = {{"typed", folder / "file"}, {"chosen", "", folder / "file"}};
  Await(server.Address());
  EXPECT_THAT(server.Requests().at(1),
              AllOf(HasSubstr("name=\"typed\"\r\n\r\n" + (folder / "file")),
                    HasSubstr("name=\"chosen\"; filename=\"file\"\r\n"), HasSubstr("\r\n\r\nsecret\r\n")));
}

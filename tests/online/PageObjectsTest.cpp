#include "online/PageObjects.h"
#include "base/Files.h"
#include "online/HttpClient.h"
#include "online/IECache.h"
#include "peers/RawServer.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using namespace testing;

class PageObjects : public Test {
protected:
  TGetUrl Get(const std::string &url) {
    std::optional<TGetUrl> got;
    EXPECT_TRUE(objects.InitGet(url, [&](const TGetUrl &object) { got = object; }));
    EXPECT_FALSE(objects.InitGet(url, {})) << "one at a time";
    WaitUntil([&] { return got.has_value(); });
    return got.value_or(TGetUrl());
  }
  TTestSession session;
  TInternetContext internet;
  TPageObjects objects{session, internet};
};

TEST_F(PageObjects, TakesCopiesUnlessTold) {
  TRawServer server(TRawServer::Ok("picture", "Cache-Control: max-age=60\r\n"));
  const std::string url = server.Address("/icon.png");
  EXPECT_EQ(TIECache().GetEntryInfo(url), std::nullopt);
  TRequestHttpParams gallery;
  gallery.SetAddress(ParseURL(url));
  gallery.UseCache = true;
  EXPECT_EQ(RequestHttp(gallery), 200);
  EXPECT_EQ(RequestHttp(gallery), 200);
  EXPECT_EQ(server.Requests().size(), 1u);
  EXPECT_THAT(TIECache().GetEntryInfo(url)->LocalFileName, EndsWith(".png"));

  EXPECT_EQ(Get(url).Content, "picture");
  EXPECT_EQ(server.Requests().size(), 1u) << "a copy needs no request";
  objects.SkipCache = true;
  EXPECT_EQ(Get(url).Content, "picture");
  EXPECT_EQ(server.Requests().size(), 2u);
  EXPECT_TRUE(TIECache().DeleteEntry(url));
  EXPECT_FALSE(TIECache().DeleteEntry(url));
}

TEST_F(PageObjects, AsksAgainWhetherAnOldCopyIsGood) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    const bool known = request.find("If-None-Match: \"v1\"") != std::string::npos;
    connection.Send(known ? "HTTP/1.1 304 Same\r\n\r\n"
                          : TRawServer::Ok("picture", "ETag: \"v1\"\r\nCache-Control: no-cache\r\n"));
  });
  TRequestHttpParams params;
  params.SetAddress(ParseURL(server.Address("/b")));
  params.UseCache = true;
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(RequestHttp(params), 200);
    EXPECT_EQ(params.Content, "picture");
  }
  EXPECT_EQ(server.Requests().size(), 2u);
  TRawServer secret(TRawServer::Ok("secret", "Cache-Control: no-store\r\n"));
  params.SetAddress(ParseURL(secret.Address()));
  RequestHttp(params);
  EXPECT_EQ(TIECache().GetEntryInfo(secret.Address()), std::nullopt);
}

TEST_F(PageObjects, AListIsJudgedByItsLastAddress) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.starts_with("GET /no") ? "HTTP/1.1 404 No\r\nContent-Length: 5\r\n\r\nsorry"
                                                   : TRawServer::Ok("here"));
  });
  const std::string yes = server.Address("/yes"), no = server.Address("/no");
  std::vector<TGetUrl> urls = {{no}, {yes}};
  EXPECT_EQ(objects.MultipleGetUrl(urls), Modal::Ok);
  EXPECT_EQ(urls[0].Content + "|" + urls[1].Content, "|here");
  EXPECT_EQ(urls[0].Status, 404);
  urls = {{yes}, {no}};
  EXPECT_EQ(objects.MultipleGetUrl(urls), Modal::Abort);
  urls = {{yes}};
  session.Person.StopAtStep(1);
  EXPECT_EQ(objects.MultipleGetUrl(urls), Modal::Abort);
  urls.clear();
  EXPECT_EQ(objects.MultipleGetUrl(urls), Modal::None);
}

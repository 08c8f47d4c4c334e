#include "online/PageObjects.h"
#include "base/Files.h"
#include "online/HttpClient.h"
#include "online/IECache.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <cstdlib>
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
  PageObjects() { objects.Page = "http://localhost/page"; }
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

TEST_F(PageObjects, PagesOfOthersReachNothingOnThisMachine) {
  TRawServer here(TRawServer::Ok("secret")), redirecting([&](TRawServer::TConnection &connection, const std::string &) {
    connection.Send("HTTP/1.1 302 There\r\nContent-Length: 0\r\nLocation: " + here.Address() + "\r\n\r\n");
  });
  const std::string port = ":" + std::to_string(here.Port()) + "/";
  objects.Page = "http://shop.example.com/";
  session.Account.HitUrl = redirecting.Address("/qv/ev?");
  for (const std::string &url : {here.Address(), "http://localhost" + port, "http://x.localhost" + port,
                                 "http://127.1" + port, "http://0x7f000001" + port, "http://0" + port,
                                 "http://[::1]" + port, "http://[::ffff:127.0.0.1]" + port, redirecting.Address()}) {
    const TGetUrl object = Get(url);
    EXPECT_EQ(object.Status, -1) << url;
    EXPECT_THAT(object.ErrorText, HasSubstr(Loc("qsNetErrorThisMachine"))) << url;
  }
  EXPECT_THAT(here.Requests(), IsEmpty());
  EXPECT_EQ(redirecting.Requests().size(), 1u) << "the pages for recipients are checked, wherever they are";

  // A proxy on this machine would go there for us.
  TRawServer proxy(TRawServer::Ok("through"));
  setenv("http_proxy", proxy.Address().c_str(), 1);
  EXPECT_EQ(Get(here.Address()).Status, -1);
  EXPECT_EQ(Get("http://shop.example.com/picture").Content, "through");
  unsetenv("http_proxy");
  EXPECT_EQ(proxy.Requests().size(), 1u);
}

TEST_F(PageObjects, WhatNobodyAskedForComesFromNoMachineOfTheNetwork) {
  TRawServer proxy(TRawServer::Ok("through"));
  setenv("http_proxy", proxy.Address().c_str(), 1);
  for (const auto &[page, isUnasked, content] : {std::tuple("http://shop.example.com/", true, ""),
                                                 {"", true, ""},
                                                 {"http://8.8.8.8/", true, ""},
                                                 {"http://shop.example.com/", false, "through"},
                                                 {"http://10.99.0.7/", true, "through"},
                                                 {"http://wiki.intranet/", true, "through"}}) {
    objects.Page = page;
    objects.IsUnasked = isUnasked;
    EXPECT_EQ(Get("http://10.99.0.5/pay.csv").Content, content) << page;
    EXPECT_EQ(Get("http://shop.example.com/a.png").Content, "through") << page;
  }
  unsetenv("http_proxy");
}

TEST_F(PageObjects, NoServerOutsideSendsAnybodyIntoTheOwnNetwork) {
  TRawServer proxy([](TRawServer::TConnection &connection, const std::string &request) {
    const auto to = [&](const std::string &place) {
      connection.Send("HTTP/1.1 302 There\r\nContent-Length: 0\r\nLocation: " + place + "\r\n\r\n");
    };
    if (request.find("/pay") != std::string::npos) to("http://10.99.0.5/secret");
    else if (request.find("/old") != std::string::npos) to("/new");
    else if (request.find("/round") != std::string::npos) to("/round");
    else connection.Send(TRawServer::Ok("through"));
  });
  setenv("http_proxy", proxy.Address().c_str(), 1);
  objects.Page = "";
  for (const auto &[url, content] : {std::pair("http://shop.example.com/pay", ""),
                                     {"http://shop.example.com/old", "through"},
                                     {"http://shop.example.com/round", ""},
                                     {"http://10.99.0.7/pay", "through"},
                                     {"http://wiki.intranet/pay", "through"}})
    EXPECT_EQ(Get(url).Content, content) << url;
  unsetenv("http_proxy");
}

TEST_F(PageObjects, AllObjectsOfAPageHaveABoundTogether) {
  const std::string picture(50 << 20, 'x');
  TRawServer server(TRawServer::Ok(picture));
  std::vector<TGetUrl> urls(4, {server.Address("/large")});
  objects.MultipleGetUrl(urls);
  size_t total = 0;
  for (const TGetUrl &object : urls) total += object.Content.size();
  EXPECT_EQ(total, 2 * picture.size());
  EXPECT_THAT(urls[3].ErrorText, HasSubstr(Loc("qsNetErrorTooLarge")));
}

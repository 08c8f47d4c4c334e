#include "templates/OnlineTemplates.h"
#include "base/Files.h"
#include "exchange/ExchangeFixture.h"
#include "exchange/MessageImport.h"
#include "online/InternetContext.h"
#include "online/LocalServers.h"
#include "peers/RawServer.h"
#include "shared/Archive.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "support/OpenedFiles.h"
#include "support/WaitUntil.h"
#include <atomic>
#include <filesystem>
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

static constexpr const char *refusedCatalogue =
    R"(<datastream><authentication value="false"/><category id="shop"/></datastream>)";

class OnlineTemplates : public ExchangeFixture {
protected:
  void Serve(const std::string &service) {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~OnlineTemplates"] = service + "/templates";
    cheats.Addresses["~OnlineTemplatesAboNews"] = service + "/news";
    cheats.ApplyCheatsHosts();
  }
  ~OnlineTemplates() override { TCheats().ApplyCheatsHosts(); }

  void Download() {
    bool came = false;
    online.OnCatalogue = [&] { came = true; };
    online.DownloadTemplateXML();
    ASSERT_TRUE(WaitUntil([&] { return came; }));
  }
  std::string ZipOf(const std::vector<TArchiveEntry> &entries) const {
    CompressStreams(session.Disk / "a.zip", entries);
    return ReadFile(session.Disk / "a.zip");
  }
  /// What the program keeps beside campaigns: an import leaves nothing there.
  size_t LeftFiles() const { return FilesBelow(session.Folders.ApplicationData() + "Archive/").size(); }

  TInternetContext internet;
  TMessageImport message{session, internet};
  TOnlineTemplates online{session, internet, [] { return "secret"; }};
};

TEST_F(OnlineTemplates, AWrongLoginIsAskedForAgainAndCancelShowsTheCategories) {
  const TRawServer server([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok(refusedCatalogue));
  });
  Serve(server.Address(""));
  session.Person.Answer(Modal::Yes);
  session.Person.AnswerCredentials({.userName = "anna@a.example", .password = "p&1"});
  Download();
  ASSERT_TRUE(WaitUntil([&] { return session.Person.Asked.size() >= 5; }));
  EXPECT_THAT(session.Person.Asked, ElementsAre(Loc("qsHaveCredentialsForTemplatesAcccess"),
                                                "login:", Loc("qsCommunicationAuthenticationError"),
                                                "login:anna@a.example", Loc("qsAuthenticationErrorButUseAnyWay")));
  EXPECT_EQ(online.Catalogue().Categories.size(), 1u);
  EXPECT_THAT(server.Requests().at(0), HasSubstr("email=&password=&lng="));
  EXPECT_THAT(server.Requests().at(1), HasSubstr("email=anna%40a.example&password=p%261&lng="));

  const std::string options = ReadFile(session.Folders.ApplicationData() + "Options.Ini");
  EXPECT_THAT(options, HasSubstr("tpl_login=anna@a.example"));
  EXPECT_THAT(options, Not(HasSubstr("p&1")));
  EXPECT_EQ(GetLoginToTemplates(session.Folders.ApplicationData()).password, "p&1");

  Download();
  EXPECT_EQ(session.Person.Asked.size(), 5u) << "who has declined isn't asked each time";
}

TEST_F(OnlineTemplates, TheLoginGoesToTheServiceOnly) {
  StoresLoginToTemplates(session.Folders.ApplicationData(), {.userName = "anna@a.example", .password = "pass1234"});
  const std::string zip = ZipOf({{"page.html", "<p>Spring"}});
  const TRawServer foreign(TRawServer::Ok(zip));
  TLocalServers::AllowInTests(foreign.Address());
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.find("/moved") == std::string::npos
                        ? TRawServer::Ok(zip)
                        : "HTTP/1.1 307 Moved\r\nLocation: " + foreign.Address() + "\r\nContent-Length: 0\r\n\r\n");
  });
  Serve(service.Address(""));
  EXPECT_TRUE(online.ImportTemplate({.ZipUrl = foreign.Address("/a.zip")}, message));
  EXPECT_FALSE(online.ImportTemplate({.ZipUrl = service.Address("/moved.zip")}, message));
  for (const std::string &request : foreign.Requests())
    EXPECT_THAT(request, testing::AllOf(Not(HasSubstr("pass1234")), Not(HasSubstr("secret")))) << request;
  EXPECT_EQ(foreign.Requests().size(), 1u);
  EXPECT_TRUE(online.ImportTemplate({.ZipUrl = service.Address("/a.zip")}, message));
  EXPECT_THAT(service.Requests().back(), HasSubstr("password=pass1234"));
}

TEST_F(OnlineTemplates, ATemplateBringsItsPageAndItsOwnFiles) {
  WriteFile(session.Disk / "private.png", "GIF89a secret");
  const std::string zip = ZipOf({{"Promo.html_files/a.txt", "no page"},
                                 {"Files/a.png", "GIF89a"},
                                 {"Promo.html", "<img src=\"Files/a.png\"><img src=\"file://" + session.Disk.Path() +
                                                    "private.png\"><img src=\"../../../private.png\">"}});
  const TRawServer service(TRawServer::Ok(zip));
  Serve(service.Address(""));
  ASSERT_TRUE(online.ImportTemplate({.ZipUrl = service.Address("/a.zip")}, message));
  EXPECT_THAT(FilesBelow(folder + "Html/Included/"), ElementsAre(testing::Pair("a.png", "GIF89a")));
  EXPECT_THAT(session.Person.Asked, Not(Contains(Loc("qsImportHtmlConvertToText"))));
  EXPECT_EQ(LeftFiles(), 0u);
}

TEST_F(OnlineTemplates, BadArchivesLeaveTheMessageAsItWas) {
  Content().SetSource("<p>Before");
  const std::string good = ZipOf({{"page.html", "<p>After"}, {"a.txt", std::string(5000, 'x')}});
  std::string outside = good;
  for (size_t at; (at = outside.find("page.html")) != std::string::npos;) outside.replace(at, 9, "../a.html");
  // One that packs far more than a template can have.
  WriteFile(session.Disk / "zeros", "");
  std::filesystem::resize_file(session.Disk / "zeros", 300 << 20);
  const std::string bomb = ZipOf({{"page.html", "<p>After"}, {"zeros", {}, session.Disk / "zeros"}});
  const std::pair<const char *, std::string> cases[] = {{"outside", outside},
                                                        {"bomb", bomb},
                                                        {"cut off", good.substr(0, good.size() / 2)},
                                                        {"without a page", ZipOf({{"a.txt", "x"}})},
                                                        {"no archive", "<html>Sorry"},
                                                        {"empty", ""}};
  for (const auto &[name, archive] : cases) {
    const TRawServer service(TRawServer::Ok(archive));
    Serve(service.Address(""));
    session.Person.Asked.clear();
    EXPECT_FALSE(online.ImportTemplate({.ZipUrl = service.Address("/a.zip")}, message)) << name;
    EXPECT_THAT(session.Person.Asked, ElementsAre(Loc("qsTemplateImportFailed"))) << name;
    EXPECT_EQ(Content().GetSource(), "<p>Before") << name;
    EXPECT_EQ(LeftFiles(), 0u) << name;
  }
}

TEST_F(OnlineTemplates, OneWithoutAnArchiveOpensItsDetails) {
  TOpenedFiles opened;
  SetLanguage("de");
  EXPECT_FALSE(online.ImportTemplate({.DetailsUrl = "https://a.example/promo?x=1"}, message));
  EXPECT_EQ(opened.Next(), "https://a.example/promo?x=1&lng=de");
}

TEST_F(OnlineTemplates, NewsAreStoredOrTheBoxGoesBack) {
  StoresLoginToTemplates(session.Folders.ApplicationData(), {.userName = "anna@a.example", .password = "p"});
  std::atomic<int> step = 0;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &) {
    const char *answers[] = {"ok", "authentication failed", "later"};
    connection.Send(TRawServer::Ok(answers[step]));
  });
  Serve(service.Address(""));
  for (; step < 3; ++step) {
    std::optional<bool> stored;
    online.SetUserChoiceForTemplateNews(true, [&](bool isStored) { stored = isStored; });
    ASSERT_TRUE(WaitUntil([&] { return stored.has_value(); }));
    EXPECT_EQ(*stored, step == 0) << step;
  }
  EXPECT_THAT(service.Requests().at(0), HasSubstr("login=anna%40a.example&password=p&infomail=1"));
}

TEST_F(OnlineTemplates, ASilentServiceKeepsNobodyWaiting) {
  std::atomic<bool> hasLeft = false;
  const TRawServer silent([&](TRawServer::TConnection &connection, const std::string &) {
    connection.WaitForEnd();
    hasLeft = true;
  });
  Serve(silent.Address(""));
  online.DownloadTemplateXML();
  ASSERT_TRUE(WaitUntil([&] { return !silent.Requests().empty(); }));
  online.Stop();
  EXPECT_TRUE(WaitUntil([&] { return hasLeft.load(); }, 2000)) << "the request still runs";
}

TEST_F(OnlineTemplates, PicturesComeFromTheCacheUntilTheyAreWantedAnew) {
  std::atomic<int> version = 1;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    const std::string url =
        "http://" + request.substr(request.find("Host: ") + 6,
                                   request.find('\r', request.find("Host: ")) - request.find("Host: ") - 6);
    connection.Send(request.starts_with("POST")
                        ? TRawServer::Ok("<x><authentication value='true'/><category id='s'/><template category='s' "
                                         "id='a'><url name='snapshot' value='" +
                                         url + "/a.png'/></template></x>")
                        : TRawServer::Ok("picture " + std::to_string(version), "Cache-Control: max-age=1000\r\n"));
  });
  Serve(service.Address(""));
  const std::string address = service.Address("/a.png");
  Download();
  ASSERT_TRUE(WaitUntil([&] { return online.PictureAt(address) == "picture 1"; }));
  version = 2;
  TOnlineTemplates later(session, internet, [] { return ""; });
  later.DownloadTemplateXML();
  ASSERT_TRUE(WaitUntil([&] { return !later.PictureAt(address).empty(); }));
  EXPECT_EQ(later.PictureAt(address), "picture 1");
  ASSERT_TRUE(WaitUntil([&] { return later.LaunchImageDownloads("s", true); }));
  EXPECT_FALSE(later.LaunchImageDownloads("s", true)) << "one batch at a time";
  EXPECT_TRUE(WaitUntil([&] { return later.PictureAt(address) == "picture 2"; }));
}

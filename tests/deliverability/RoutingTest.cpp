// Bounces, complaints and numbers of the routing platform.
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/AbuseCollection.h"
#include "deliverability/RoutingIdTable.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "routing/RoutingCounters.h"
#include "shared/Loc.h"
#include "shared/OptionsIni.h"
#include "shared/Services.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>
#include <sqlite3.h>

using namespace testing;

class Routing : public Test {
protected:
  Routing() {
    SetLanguage("us");
    LoadLanguage();
    ForcePath(data);
  }
  ~Routing() override { TCheats().ApplyCheatsHosts(); }
  void SendServiceTo(const std::string &key, const std::string &address) const {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses[key] = address;
    cheats.ApplyCheatsHosts();
  }
  template <class TStart> TBouncesResults Run(const TStart &start) {
    TBouncesResults results;
    bool ended = false;
    job = start(TJobCallbacks<TBouncesResults>{.OnEnd = [&](TBouncesResults &result) {
      results = result;
      ended = true;
    }});
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    return results;
  }
  TBouncesResults CollectAbuses(const std::string &secret = "") {
    return Run([&](auto callbacks) {
      return DownloadAbuses(jobs,
                            {.ApplicationData = data, .BlacklistsFolder = lists, .Account = "me", .Secret = secret},
                            std::move(callbacks));
    });
  }
  std::vector<std::string> Rows(const char *name) const {
    TDataList list;
    LoadList(list, lists + name);
    std::vector<std::string> rows;
    for (const TRow row : list.Rows()) rows.push_back(row.Getline());
    return rows;
  }

  TTemporaryFolder disk;
  const std::string data = disk / "data/", lists = disk / "lists/";
  TScriptedAsk ask;
  TJobs jobs{ask};
  TJobHandle job;
};

TEST_F(Routing, KeepsTheBouncesOfServersBeforeOneThatFails) {
  TRawServer good(TRawServer::Ok("a@x.example\t550\r\nb@x.example\r\n"));
  TRawServer bad("HTTP/1.1 500 Oh\r\nContent-Length: 0\r\n\r\n");
  TRawServer counters(TRawServer::Ok(""));
  SendServiceTo("~qvserviceUpdate", counters.Address("/count"));
  ForcePath(disk / "Spring/");
  WriteFile(disk / "Spring/Preferences.ini", "[Tracking]\r\nIDCMP=7\r\n[Others]\r\nStatID=a b\r\n");
  const TBouncesResults results = Run([&](auto callbacks) {
    const std::string host = "http://127.0.0.1:";
    return DownloadBounces(
        jobs,
        {.BlacklistsFolder = lists,
         .Keep = false,
         .Routing = {.Servers = {host + std::to_string(good.Port()), host + std::to_string(bad.Port())},
                     .CampaignId = "C1",
                     .Ids = "r1;r2",
                     .CampaignFolder = disk / "Spring/"}},
        std::move(callbacks));
  });
  EXPECT_EQ(results.Error, "500");
  EXPECT_EQ(results.Found, 2);
  EXPECT_THAT(good.Requests(), ElementsAre(StartsWith("GET /getallbounces?times=1&ids=r1+r2 ")));
  EXPECT_THAT(counters.Requests(),
              ElementsAre(StartsWith("GET /count?CampaignID=Nw%3D%3D&Hits=0&Dest=0&Clics=0&Ouvert=0&Desins=0&npai=2&"
                                     "statid=a+b ")));
  EXPECT_THAT(Rows(ListName::Bounces),
              ElementsAre("a@x.example\tC1\t550\t" + ListDate(), "b@x.example\tC1\t\t" + ListDate()));
}

TEST_F(Routing, WhoseMailboxWasFullOnceIsListedWhenNobodyIsThereAnyMore) {
  ForcePath(lists);
  const int64_t now = std::time(nullptr);
  const auto line = [&](const std::string &who, const char *cause, int64_t ago) {
    return who + "@x.example\t" + cause + "\t" + std::to_string(now - ago) + "\r\n";
  };
  TRawServer server(TRawServer::Ok(line("ann", "5.2.2", 60) + line("ann", "5.1.1", 30) + line("ben", "5.2.2", 60)));
  SendServiceTo("~qvserviceUpdate", server.Address("/count"));
  const auto collect = [&] {
    return Run([&](auto callbacks) {
      return DownloadBounces(jobs,
                             {.BlacklistsFolder = lists,
                              .Routing = {.Servers = {"http://127.0.0.1:" + std::to_string(server.Port())},
                                          .CampaignId = "C1",
                                          .Ids = "r1;r2",
                                          .OnlyMissing = true}},
                             std::move(callbacks));
    });
  };
  EXPECT_THAT(collect().Undelivered, ElementsAre("ann@x.example", "ben@x.example"));
  EXPECT_THAT(Rows(ListName::Bounces), ElementsAre(StartsWith("ann@x.example\tC1\t5.1.1")));
  const std::string removed = ReadFile(lists + ListName::Bounces + BesideLists::Removed);
  collect();
  EXPECT_EQ(ReadFile(lists + ListName::Bounces + BesideLists::Removed), removed)
      << "else what another campaign has learned since is passed over";
}

TEST_F(Routing, MovesTheTagOnlyWhenTheComplaintsAreSaved) {
  std::string answer = "17\r\n";
  TRawServer server(
      [&](TRawServer::TConnection &connection, const std::string &) { connection.Send(TRawServer::Ok(answer)); });
  SendServiceTo("~abuseswebservice", server.Address("/abuses?a=%s&t=%s"));
  EXPECT_EQ(CollectAbuses().Error, "");
  EXPECT_EQ(GetLatestAbusesTag(data), "17");

  answer = "18\r\na@x.example\tr-1\t20240102999\t2\r\nno tab\r\n";
  const TBouncesResults first = CollectAbuses();
  EXPECT_EQ(first.Found, 1);
  EXPECT_THAT(server.Requests().back(), StartsWith("GET /abuses?a=me&t=17 "));
  EXPECT_EQ(CollectAbuses().Found, 0) << "the same complaint again";
  EXPECT_THAT(Rows(ListName::Abuses), ElementsAre("a@x.example\tr-1\t2\t20240102"));

  answer = "<html> hello\r\n";
  EXPECT_EQ(CollectAbuses().Error, Loc("qsAbusesUnreadable"));
  answer = "19\r\nb@x.example\tr-1\t20240102\t2\r\n";
  std::filesystem::remove_all(lists);
  WriteFile(disk / "lists", "no folder");
  EXPECT_NE(CollectAbuses().Error, "");
  EXPECT_EQ(GetLatestAbusesTag(data), "18");
}

TEST_F(Routing, AnUnknownIdStaysUntilItsCampaignIsKnown) {
  AddAbusesToList(lists, {"a@x.example\tr-1\t20240102\t2"}, [](std::string_view id) { return std::string(id); });
  EXPECT_EQ(AppendIDsToDB(data, "C1", "r-1;r-2;r-1"), 2);
  EXPECT_EQ(AppendIDsToDB(data, "C2", "r-1"), 0) << "it belongs to its first campaign";
  TRawServer server(TRawServer::Ok("1\r\n"));
  SendServiceTo("~abuseswebservice", server.Address("/abuses?a=%s&t=%s"));
  CollectAbuses();
  EXPECT_THAT(Rows(ListName::Abuses), ElementsAre("a@x.example\tC1\t2\t20240102"));
}

TEST_F(Routing, CountersOfADeadServerHoldUpNobody) {
  TRawServer one(TRawServer::Ok("1\n2")), two(TRawServer::Ok("3"));
  const int dead = FreePort();
  const std::string host = "http://127.0.0.1:";
  TRoutingCounters counters(jobs);
  std::vector<TNumbersAnswer> answers;
  const auto keep = [&](const TNumbersAnswer &answer) { answers.push_back(answer); };
  const TNumbersRequest request{
      .Servers = {host + std::to_string(one.Port()), host + std::to_string(dead), host + std::to_string(two.Port())},
      .Ids = "r1+r2"};
  counters.CollectNumbers(request, keep);
  counters.CollectNumbers(request, keep);
  ASSERT_TRUE(WaitUntil([&] { return answers.size() == 3; }));
  EXPECT_EQ(answers[2].Index, 1);
  EXPECT_EQ(answers[2].Status, 1001);
  EXPECT_NE(answers[2].ErrorText, "");
  std::sort(answers.begin(), answers.end(), [](const auto &a, const auto &b) { return a.Index < b.Index; });
  EXPECT_EQ(answers[0].Answer, "1\r\n2");
  EXPECT_EQ(answers[2].Answer, "3");
}

TEST_F(Routing, TheOwnServiceAnswers) {
  TServicePeer service;
  sqlite3 *database = nullptr;
  ASSERT_EQ(sqlite3_open((service.Data() + "Service.db").c_str(), &database), SQLITE_OK);
  sqlite3_busy_timeout(database, 5000);
  ASSERT_EQ(sqlite3_exec(database,
                         "INSERT INTO bounces VALUES('r1','a@x.example','550'),('r2','b@x.example','');"
                         "INSERT INTO complaints(session,address,day,type) VALUES('r1','c@x.example','20240102','1')",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(database);
  SendServiceTo("~abuseswebservice", service.ProgramsUrl() + "/qv/abuses?account=%s&after=%s");
  EXPECT_EQ(CollectAbuses().Error, "403") << "without the secret";
  for (const int found : {1, 0}) {
    const TBouncesResults results = CollectAbuses(service.Secret());
    EXPECT_EQ(results.Error, "");
    EXPECT_EQ(results.Found, found);
    EXPECT_EQ(results.Examined, found);
  }
  SendServiceTo("~qvservice", service.ProgramsUrl() + "/qv/account");
  const TBouncesResults bounces = Run([&](auto callbacks) {
    return DownloadBounces(jobs,
                           {.BlacklistsFolder = lists,
                            .Routing = {.Servers = {service.ProgramsUrl()}, .CampaignId = "C1", .Ids = "r1;r2"},
                            .Secret = service.Secret()},
                           std::move(callbacks));
  });
  EXPECT_EQ(bounces.Error, "");
  EXPECT_EQ(bounces.Found, 2);
}

#include "deliverability/BounceCollection.h"
#include "base/Files.h"
#include "deliverability/lists/ListChange.h"
#include "peers/Peers.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

const std::string AutoReply =
    "From: a@b.example\r\nTo: news@shop.example\r\nSubject: Autoreply\r\n\r\nBack on Monday.\r\n";
const std::string Ordinary = "From: a@b.example\r\nTo: news@shop.example\r\nSubject: Hello\r\n\r\nThank you!\r\n";

std::string Bounce(const std::string &address) {
  return "From: MAILER-DAEMON@b.example\r\nTo: news@shop.example\r\nSubject: Undelivered Mail Returned to "
         "Sender\r\n\r\n<" +
         address + ">: 550 5.1.1 User unknown\r\n";
}

} // namespace

class BounceCollection : public Test {
protected:
  BounceCollection() {
    SetLanguage("us");
    LoadLanguage();
  }
  TPopSetup Setup(const TPopPeer &peer, bool apop = false) const {
    return {.Host = "127.0.0.1",
            .UserName = "me",
            .Password = "secret",
            .TimeOut = 5000,
            .Port = peer.Port(),
            .Apop = apop};
  }
  TBouncesResults Run(TBouncesRequest request) {
    request.BlacklistsFolder = disk / "lists/";
    TBouncesResults results;
    bool ended = false;
    job = DownloadBounces(jobs, std::move(request), {.OnEnd = [&](TBouncesResults &result) {
                            results = result;
                            ended = true;
                          }});
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    return results;
  }
  /// Address, source and cause of each row.
  std::vector<std::string> Rows() const {
    TDataList list;
    LoadList(list, disk / "lists/" + ListName::Bounces);
    std::vector<std::string> rows;
    for (const TRow row : list.Rows())
      rows.push_back(std::string(row.GetField(ListColumn::Email)) + "|" +
                     std::string(row.GetField(ListColumn::Source)) + "|" +
                     std::string(row.GetField(ListColumn::Cause)));
    return rows;
  }

  TTemporaryFolder disk;
  TScriptedAsk ask;
  TJobs jobs{ask};
  TJobHandle job;
};

TEST_F(BounceCollection, ReadsAMailboxAndDeletesWhatItHasSaved) {
  for (const bool apop : {false, true}) {
    TPopPeer peer;
    peer.AddMail("1", AutoReply);
    peer.AddMail("2", Bounce("lost@c.example"));
    peer.AddMail("3", Ordinary);
    const TBouncesResults kept = Run({.Accounts = {{Setup(peer, apop), false}}});
    EXPECT_EQ(kept.Error, "");
    EXPECT_EQ(kept.Examined, 3);
    EXPECT_EQ(kept.Found, 1);
    EXPECT_EQ(peer.Count(), 3);
    const TBouncesResults deleted = Run({.Accounts = {{Setup(peer, apop), true}}});
    EXPECT_EQ(deleted.Found, 1);
    EXPECT_EQ(peer.Count(), 1);
    EXPECT_THAT(Rows(), ElementsAre("lost@c.example|¤POP¤|"));
  }
}

TEST_F(BounceCollection, TellsTheServersWords) {
  TPopPeer peer;
  TPopSetup setup = Setup(peer);
  setup.Password = "wrong";
  EXPECT_THAT(Run({.Accounts = {{setup, true}}}).Error, HasSubstr("Authentication failed"));
}

// What service/README.md tells a company works as it stands there.
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/AccountService.h"
#include "peers/CompanyPeer.h"
#include "peers/HitClient.h"
#include "peers/ServiceClient.h"
#include "service/Backup.h"
#include "service/DeliveryRecord.h"
#include "service/Life.h"
#include "service/Migrations.h"
#include "service/SessionFiles.h"
#include "service/SessionStore.h"
#include "service/Store.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include "shared/Urls.h"
#include "support/TestFolders.h"
#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <gmock/gmock.h>
#include <thread>

using namespace testing;

namespace {

// The result is the wait status that std::system gives, not the exit code itself, so callers here
// compare it with 0 only.
int Shell(const std::string &command) { return std::system(command.c_str()); }

// An empty body makes it a GET, any other body a POST. Redirects aren't followed, so a test can
// read Location itself, and nothing is asked of the sites that the links lead to.
TRequestHttpParams Open(const std::string &url, const std::string &body = "") {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  params.IsGet = body.empty();
  params.PostData = body;
  params.FollowRedirects = false;
  RequestHttp(params);
  return params;
}

} // namespace

TEST(Company, ServesRecipientsAndProgramsBehindNginx) {
  const TCompanyPeer company;
  // OpenSSL takes the authorities it trusts from the file that this variable names. It is set
  // before the first request and removed at the end, since it holds for the whole process and
  // would otherwise reach the tests that follow.
  setenv("SSL_CERT_FILE", company.Certificate().c_str(), 1);
  TAccountAnswer account;
  ReadAccountAnswer(Ask(company.Service, "/qv/account?KindOfRequest=2"), account);
  EXPECT_EQ(account.HitUrl, company.RecipientsUrl() + "/qv/ev?");
  SaveLinks(company.Service,
            {{account.CampaignID, 1, "http://shop.example.com/"},
             {account.CampaignID, 2, account.wwwRoot + "3/usb.htm?p=cf&adm=a@example.com&mel={email}&adm={admin}"}});
  EXPECT_EQ(Open(company.RecipientsUrl() + HitPath(account.CampaignID, 1, 1)).Location, "http://shop.example.com/");

  const std::string bye = company.RecipientsUrl() + HitPath(account.CampaignID, 2, 1) + "&me@example.com&a@example.com";
  const std::string action = Open(bye).Content;
  // 8 is the length of action=" with its quote, so start is the first character of the value,
  // which goes up to the next quote. In the page it is escaped as HTML, hence &amp; has to become
  // & again before it can be compared with the address.
  const size_t start = action.find("action=\"") + 8;
  const std::string query = Replace(action.substr(start, action.find('"', start) - start), "&amp;", "&");
  EXPECT_EQ(company.RecipientsUrl() + "/qv/ev" + query, bye) << "the page posts to where it was opened";
  EXPECT_THAT(Open(bye, "x").Content, HasSubstr("mailto:a@example.com"));

  // The same request is sent twice: without the secret it gets 403, with it 200. Three requests
  // went to recipients' addresses above, one for the first link and two for the second, the post
  // among them, and the results must show two hits.
  TRequestHttpParams results;
  results.SetAddress(ParseURL(account.GetUrl));
  results.Path = "/qv/ev?" + EncodeURLBase64("01\tGetResults\t" + account.CampaignID, true);
  EXPECT_EQ(RequestHttp(results), 403);
  results.ServiceSecret = company.Service.Secret();
  EXPECT_EQ(RequestHttp(results), 200);
  EXPECT_THAT(results.Content, HasSubstr("Hits = 2"));
  unsetenv("SSL_CERT_FILE");
}

/// The proxy of a mail service fetches the pictures of all its people.
TEST(Company, TenThousandHitsOfOneAddressPass) {
  const TCompanyPeer company;
  const std::string campaign = CreateCampaign(company.Service);
  constexpr int hits = 10'000;
  const THitTimes times =
      SendRequests(company.PlainPort(), 100, hits, [&](int i) { return "/mail" + HitPath(campaign, -1, i); });
  // The answers and the results are checked separately, because a request that was answered
  // doesn't prove that its hit was kept. The line end after the number is part of the match, so
  // that 100000 wouldn't pass for 10000.
  EXPECT_EQ(times.Answered, hits);
  EXPECT_THAT(AskResults(company.Service, "GetResults", campaign), HasSubstr("Hits = 10000\r\n"));
}

TEST(Company, VisitorsWaitWhileItRestarts) {
  TCompanyPeer company;
  const std::string campaign = CreateCampaign(company.Service);
  company.Service.Restart();
  constexpr int hits = 9000;
  // The requests run in a thread of their own while this one restarts the service three times, 200
  // milliseconds apart. All 9000 have to be answered and counted, so a restart may neither turn a
  // visitor away nor lose a hit that was already taken.
  std::jthread visitors([&] {
    const THitTimes times =
        SendRequests(company.PlainPort(), 20, hits, [&](int i) { return "/mail" + HitPath(campaign, -1, i); });
    EXPECT_EQ(times.Answered, hits);
  });
  for (int i = 0; i < 3; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    company.Service.Restart();
  }
  // Only after the join have all requests ended; results that are asked for earlier could lack
  // hits which are still under way.
  visitors.join();
  EXPECT_THAT(AskResults(company.Service, "GetResults", campaign), HasSubstr("Hits = 9000\r\n"));
}

TEST(Company, ItsUnitIsRight) {
  // Both units come from the README's own examples. The installed folder is replaced by that of
  // the build, because systemd-analyze also looks whether the program of ExecStart is there. The
  // assertion before it makes sure that there is a path to replace.
  const TTemporaryFolder folder;
  const std::string installed = "/usr/local/lib/tovarelle/", unit = ReadmeExample("systemd");
  ASSERT_THAT(unit, HasSubstr("ExecStart=" + installed));
  WriteFile(folder / "tovarelle.service", Replace(unit, installed, ProgramFolderOfBuild()));
  WriteFile(folder / "tovarelle.socket", ReadmeExample("socket"));
  EXPECT_EQ(Shell("systemd-analyze verify --man=no " + (folder / "tovarelle.socket") + " " +
                  (folder / "tovarelle.service") + " > " + (folder / "told") + " 2>&1"),
            0);
  // The exit status isn't enough, as systemd-analyze can print a warning and still end with 0. It
  // may also complain of other units of the machine, so only output that names one of these two
  // counts.
  EXPECT_THAT(ReadFile(folder / "told"), Not(HasSubstr("tovarelle.")));
}

TEST(Company, ABackupTakenMeanwhileHoldsEverything) {
  TServicePeer service;
  const std::string campaign = CreateCampaign(service);
  Open(service.RecipientsUrl() + HitPath(campaign, -1, 1));
  const std::string secret = service.Secret();
  const TTemporaryFolder backup;
  // Runs a block of the README, chosen by its language: "sh" makes the backup while the service
  // runs, "bash" brings it back after the service was killed and its data were removed. Every path
  // that is replaced must first be found in the text, so a README that has come to use other paths
  // is reported.
  const auto runExample = [&](const std::string &language) {
    std::string commands = ReadmeExample(language);
    // For "sh" the change of user goes together with the program's name, so the test needs neither
    // root nor that account. The path of the data plus ".." becomes its parent with a slash at the
    // end: "/x/data/.." gives "/x/", which fits in place of "/etc/tovarelle/".
    const std::pair<std::string, std::string> places[] = {
        {(language == "sh" ? "runuser -u tovarelle -- " : "") + std::string("TovarelleService"),
         ProgramFolderOfBuild() + "TovarelleService"},
        {"/etc/tovarelle/", std::filesystem::path(service.Data() + "..").lexically_normal().string()},
        {"/var/backups/tovarelle/", backup.Path()}};
    for (const auto &[written, here] : places) {
      EXPECT_THAT(commands, HasSubstr(written));
      commands = Replace(commands, written, here);
    }
    return Shell(commands);
  };
  ASSERT_EQ(runExample("sh"), 0);
  service.Kill();
  std::filesystem::remove_all(service.Data());
  ASSERT_EQ(runExample("bash"), 0);
  EXPECT_EQ(service.Secret(), secret);
  // Opens the restored database directly, without a running service. The one hit in it is that of
  // the request made before the backup.
  TStore restored(service.Data());
  EXPECT_EQ(restored.PrepareDelivery(campaign).Count, 1);
}

TEST(Company, ABackupThatCantBeMadeSaysWhy) {
  const TServicePeer service;
  // Linux allows 255 bytes for a file name, so a folder with a name of 300 can't be made, whoever
  // runs the test. 1 << 8 is the wait status of a program that exits with 1.
  EXPECT_EQ(service.Run("--backup /" + std::string(300, 'x') + "/service.zip"), 1 << 8);
  EXPECT_THAT(ReadFile(service.Data() + "../command"), AllOf(StartsWith("/xxx"), HasSubstr(": ")));
}

/// Mail services say it for their people, once, and programs may not be back for weeks. `isLost`: the disk, not only the service.
TEST(Company, ARestoredServiceKnowsWhoSaidNoAndItsKey) {
  for (const bool isLost : {false, true}) {
    TServicePeer service;
    const TTemporaryFolder backup;
    Ask(service, "/qv/unsubscribed", "lists\tann\tAnn\r\n");
    // The backup is taken before the campaign is asked for. The campaign, its link and the "no" of
    // person 1 are therefore in the last data only, and whether they survive depends on isLost.
    ASSERT_EQ(service.Run("--backup " + (backup / "service.zip")), 0);
    TAccountAnswer account;
    ReadAccountAnswer(
        Ask(service, "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Session}, "us") + "&proves=1"),
        account);
    const auto sayNo = [&](int number, const std::string &proof) {
      const std::string who = HTTPEncode(RecipientKey(number) + proof);
      const std::string address = "/qv/ub?2&" + account.CampaignID + "&1&0&&us&" + who + "&r1";
      return Open(service.RecipientsUrl() + address, "x").Content;
    };
    const auto proofOf = [&](int number) { return ProofOfPerson(account.PersonKey, RecipientKey(number)); };
    SaveLinks(service, {{account.CampaignID, 1, account.wwwRoot + "3/usb.htm?p=cf"}});
    EXPECT_THAT(sayNo(1, proofOf(1)), HasSubstr("You have been unsubscribed"));
    // Without the file the next start has to make another key, so there are two: that of the
    // backup and the present one. Where the data are still there the present key must win; on the
    // new machine there is only that of the backup, and the restore says so.
    const std::string stolenKey = service.Secret();
    service.Kill();
    DeleteFile(service.Data() + "secret");
    service.Start();
    const std::string key = service.Secret();
    service.Kill();
    if (isLost) { // the next machine is set up, with a service that knows nobody yet
      std::filesystem::remove_all(service.Data());
      ASSERT_EQ(service.Run("--begin"), 0);
    }
    ASSERT_EQ(service.Run("--restore " + (backup / "service.zip")), 0);
    EXPECT_EQ(ReadFile(service.Data() + "../command").find("The service has the key of the backup") !=
                  std::string::npos,
              isLost);
    service.Start();
    EXPECT_EQ(service.Secret(), isLost ? stolenKey : key);
    // The campaign is younger than the backup, yet its links go on working in both cases. Twelve
    // letters in place of the proof are refused, while a proof made with the key that the program
    // got before the restore is accepted.
    EXPECT_THAT(sayNo(2, std::string(12, 'x')), HasSubstr("damaged"));
    EXPECT_THAT(sayNo(2, proofOf(2)), HasSubstr("You have been unsubscribed"));
    const std::string direct = "/qv/ev?3&" + account.CampaignID + "&1&" + HTTPEncode(RecipientKey(3) + proofOf(3)) +
                               "&r3%40example.com&&us"; // a mail program posts to the page's own link
    EXPECT_THAT(Open(service.RecipientsUrl() + direct, "x").Content, HasSubstr("You have been unsubscribed"));
    const std::string known = Ask(service, "/qv/unsubscribed", "*\t0\r\n");
    EXPECT_THAT(known, HasSubstr("\t" + RecipientKey(2) + "\t" + account.CampaignID));
    // Person 1 said no after the backup, so where the disk was lost only a program could still
    // know of it. Person 2 said it after the restore and is known in both cases.
    EXPECT_EQ(known.find(RecipientKey(1)) == std::string::npos, isLost);
    // Where the data were lost, Ben's program learns that Ann's is still awaited. Forgetting her
    // succeeds only there, since otherwise nobody is awaited, and afterwards neither case has
    // anybody left to wait for.
    EXPECT_EQ(Ask(service, "/qv/unsubscribed", "lists\tben\tBen\r\n"), isLost ? "awaited\tAnn\r\n" : "");
    EXPECT_EQ(service.Run("--forget-computer Ann") == 0, isLost) << "thrown away";
    EXPECT_EQ(Ask(service, "/qv/unsubscribed", "lists\tben\tBen\r\n"), "");
    // Persons 1, 2 and 3 have said no, which gives three results. On the new machine that of
    // person 1 is missing. The refused attempt with the wrong proof counts in neither case.
    EXPECT_THAT(FetchResults(service, account.CampaignID), SizeIs(isLost ? 2 : 3));
  }
}

/// Whoever has got the newsletter could put somebody else into its links. Those of messages that have left go on as they are.
TEST(Company, ACampaignFromBeforeProofsGetsLinksThatProve) {
  TServicePeer service;
  const std::string former = CreateCampaign(service);
  SaveLinks(service,
            {{former, 1, "http://shop.example.com/"}, {former, 2, service.RecipientsUrl() + "/usb/3/usb.htm?p=cf"}});
  TAccountAnswer account;
  // Asks as a program does that can send proofs. The answer keeps the former CampaignID but brings
  // another LinksID, and asking again must give the same one, even after a link was saved under
  // it.
  const auto prepareSend = [&] {
    const std::string query = AccountQuery({.KindOfRequest = KindOfRequest::Session, .CampaignID = former}, "us");
    ReadAccountAnswer(Ask(service, "/qv/account?" + query + "&proves=1"), account);
    return account.LinksID;
  };
  const std::string present = prepareSend();
  EXPECT_EQ(account.CampaignID, former) << "it keeps its results";
  EXPECT_NE(present, former);
  SaveLinks(service, {{present, 3, "http://shop.example.com/new"}});
  EXPECT_EQ(prepareSend(), present);

  const auto sayNo = [&](const std::string &campaign, int number, const std::string &proof = "") {
    const std::string who = HTTPEncode(RecipientKey(number) + proof);
    return Open(service.RecipientsUrl() + "/qv/ub?2&" + campaign + "&2&0&&us&" + who + "&r1", "x").Content;
  };
  // It reads the key from account at each call, so it uses that of the latest answer; prepareSend
  // must have run before.
  const auto proofOf = [&](int number) { return ProofOfPerson(account.PersonKey, RecipientKey(number)); };
  // An id of the right length that differs from the present one in its end only. It must not be
  // taken for the former campaign, whose links need no proof.
  const std::string guessed = present.substr(0, present.size() - EndOfId) + "aaaaaaaa";
  // For one number, the new links are refused without a proof, with that of the next person and
  // under a guessed id, and accepted with the right one. The next number then says no through a
  // former link without any proof. Each call thus leaves two people who said no: tryAll(1) leaves
  // 1 and 2, tryAll(3) leaves 3 and 4.
  const auto tryAll = [&](int number) {
    EXPECT_THAT(sayNo(present, number), HasSubstr("damaged"));
    EXPECT_THAT(sayNo(present, number, proofOf(number + 1)), HasSubstr("damaged"));
    EXPECT_THAT(sayNo(guessed, number), HasSubstr("damaged"));
    EXPECT_THAT(sayNo(present, number, proofOf(number)), HasSubstr("You have been unsubscribed"));
    EXPECT_THAT(sayNo(former, number + 1), HasSubstr("You have been unsubscribed"));
  };
  tryAll(1);
  EXPECT_EQ(Open(service.RecipientsUrl() + HitPath(former, 1, 5)).Location, "http://shop.example.com/");
  // Two people who said no and the click of person 5 make three. They came through two ids but are
  // all found under the former one, which is also the id that programs are told.
  EXPECT_THAT(FetchResults(service, former), SizeIs(3));
  EXPECT_THAT(Ask(service, "/qv/unsubscribed", "*\t0\r\n"), HasSubstr(RecipientKey(1) + "\t" + former));
  Ask(service, "/qv/ev?" + EncodeURLBase64("01\tDelResults\t" + former, true));

  service.Kill(); // a backup of before that send
  // Takes away what the service knew of the new id, as if the backup were older than that send.
  // Links with it have left already, so they must be checked and counted for the former campaign
  // just as before.
  TDatabase(service.Data() + "Service.db").Prepare("DELETE FROM campaigns WHERE id = ?").Run(present);
  service.Start();
  tryAll(3);
  EXPECT_THAT(FetchResults(service, former), SizeIs(2)) << "each counts once, whatever its link";
}

/// One was installed anew.
TEST(Company, OfTwoComputersWithOneNameOneIsForgotten) {
  const TTemporaryFolder data;
  // This store lives for one line only: it makes the database with its tables, which the test then
  // uses directly.
  TStore(data.Path());
  TDatabase database(data / "Service.db");
  const int64_t now = std::time(nullptr);
  NoteListener(database, {"new", "Ann"}, now - 60);
  NoteListener(database, {"old", "Ann"}, now - 7200);
  // Three answers have to be told apart: nullopt when nobody is awaited, the times at which those
  // of that name who are still awaited were heard, and an empty list once the last one is gone.
  // Whoever was silent longest goes first: "old" was heard 7200 seconds ago, "new" 60, so "new"
  // remains.
  EXPECT_EQ(ForgetListener(database, "Ann"), std::nullopt) << "nobody waits";
  BeginNewLife(database, now);
  EXPECT_THAT(ForgetListener(database, "Ann"), Optional(ElementsAre(now - 60)));
  EXPECT_THAT(LifeOf(database).Awaited, ElementsAre(std::pair("new", "Ann")));
  EXPECT_THAT(ForgetListener(database, "Ann"), Optional(IsEmpty()));
}

/// What it plans would leave a second time, once they are there again.
TEST(Company, ItDoesNotBeginAnewWhileTheDiskOfItsDataIsAway) {
  TServicePeer service;
  const std::string campaign = CreateCampaign(service),
                    folder = std::filesystem::path(service.Data() + "..").lexically_normal(), away = folder + "away";
  service.Kill();
  std::filesystem::rename(service.Data(), away);
  // The first round finds no folder at all. ForcePath at its end makes an empty one for the
  // second, as an empty mount point would look. Both must end with 1 and name the folder instead
  // of filling it with new data.
  for (const char *now : {"no folder", "an empty one"}) {
    EXPECT_EQ(WEXITSTATUS(service.Run("")), 1) << now;
    EXPECT_THAT(ReadFile(folder + "command"), HasSubstr("There are no data in " + service.Data())) << now;
    ForcePath(service.Data());
  }
  std::filesystem::remove_all(service.Data());
  std::filesystem::rename(away, service.Data());
  EXPECT_NE(service.Run("--begin"), 0) << "they are there";
  service.Start();
  // The zero is that of a campaign which is still known, so the data that came back are in use.
  EXPECT_THAT(AskResults(service, "GetResults", campaign), HasSubstr("Hits = 0\r\n"));
}

/// The machine's provider rolls it back, and it starts by itself.
TEST(Company, AServiceThatWasPutBackNoticesItByWhatProgramsHaveHeard) {
  TServicePeer service;
  const TTemporaryFolder snapshot;
  Ask(service, "/qv/unsubscribed", "lists\tann\tAnn\r\n*\t0\r\n");
  service.Kill();
  // The mark is read from the database while the service is down. With it a program shows of which
  // life of the service the number that it sends is.
  const std::string life = "life\t" + TStore(service.Data()).Life().Mark + "\r\n";
  const auto copy = std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing;
  std::filesystem::copy(service.Data(), snapshot.Path(), copy);
  service.Start();
  Ask(service, "/qv/told", "no\t" + std::to_string(std::time(nullptr)) + "\t" + RecipientKey(1) + "\t1-x\r\n");
  const std::string heard = Ask(service, "/qv/unsubscribed", "*\t0\r\n");
  // The first line of the answer, without its line end, is what a program keeps and sends as its
  // position next time.
  const std::string number = heard.substr(0, heard.find('\r'));
  // Sends a position together with the mark and tells whether the service holds back since. It is
  // stopped for the look into its database and started again, so each call ends with a running
  // service.
  const auto holds = [&](const std::string &request) {
    Ask(service, "/qv/unsubscribed", life + request + "\r\n");
    service.Kill();
    const bool isHeld = TStore(service.Data()).Life().Holds;
    service.Start();
    return isHeld;
  };
  EXPECT_FALSE(holds(number));
  service.Kill();
  std::filesystem::remove_all(service.Data());
  // The snapshot is older than the first "no", so these data have never given out the number that
  // the program remembers. Sent with the mark of the same life, that number shows that something
  // is missing, and the service must hold. A program that is still at 0 shows nothing.
  std::filesystem::copy(snapshot.Path(), service.Data(), copy);
  service.Start();
  EXPECT_FALSE(holds("*\t0")) << "a program that has heard nothing";
  Ask(service, "/qv/told", "no\t" + std::to_string(std::time(nullptr)) + "\t" + RecipientKey(2) + "\t1-x\r\n");
  EXPECT_THAT(Ask(service, "/qv/unsubscribed", number + "\r\n"), HasSubstr(RecipientKey(2)))
      << "its number is a new one";
  EXPECT_TRUE(holds(number)) << life << number;
}

/// Whoever isn't known may know of a "no", too.
TEST(Company, ARestoredServiceSaysThatItDoesntKnowAllWhoMayHaveHeard) {
  constexpr int64_t day = 86'400;
  struct TCase {
    const char *name;
    size_t steps;                // of the database before its upgrade
    int64_t upgrade, ben, carla; // how many days before the restore; 0: never
    const char *awaited;
  };
  for (const TCase &item : {TCase{"made before the upgrade", 16, 0, 0, 0, "*"},
                            {"made soon after it", 16, 2, 1, 0, "Ben*"},
                            {"made long after it", 16, 90, 1, 60, "Ben"},
                            {"an old one", 16, 90, 10, 20, "BenCarla*"},
                            {"of a new service", 0, 2, 1, 0, "Ben"}}) {
    const TTemporaryFolder folder;
    TDatabase database(folder / "Service.db");
    // Takes the database through its first steps only, puts a campaign in and then does the rest,
    // so it looks like one that was in use before the upgrade. With 0 steps it is new from the
    // beginning and gets no campaign.
    Migrate(database, Migrations().first(item.steps));
    if (item.steps) database.Execute("INSERT INTO campaigns VALUES(1, '1-a', 0)");
    Migrate(database);
    const int64_t now = std::time(nullptr);
    // Dates the listeners that the migration itself has left to the day of the upgrade; Ben and
    // Carla are added with days of their own. "*" stands for those whose names aren't known.
    database.Prepare("UPDATE listeners SET heard = ?").Run(now - item.upgrade * day);
    if (item.ben) NoteListener(database, {"b", "Ben"}, now - item.ben * day);
    if (item.carla) NoteListener(database, {"c", "Carla"}, now - item.carla * day);
    BeginNewLife(database, now);
    const auto awaited = [&] {
      std::string people;
      for (const auto &[lists, person] : LifeOf(database).Awaited) people += person;
      return people;
    };
    // With Ben heard 1 day before the restore, Carla 60 and an upgrade 90 days before, only Ben is
    // awaited. With 10, 20 and 90 days all are, the nameless too.
    EXPECT_EQ(awaited(), item.awaited) << item.name;
    EndHold(database, LifeOf(database).Mark, {}, TListener()); // a program that doesn't say who it is isn't all of them
    EXPECT_EQ(awaited(), item.awaited) << item.name;
    // Puts the restore eight days back. By then nobody waits for the nameless any more, while
    // those with a name stay awaited.
    database.Prepare("UPDATE life SET began = ?").Run(now - 8 * day);
    EXPECT_EQ(awaited(), Replace(item.awaited, "*", "")) << item.name;
  }
}

/// The platform leaves out who says no after a campaign came.
TEST(Company, AClockThatIsSetBackTakesNoNoAway) {
  const TTemporaryFolder folder;
  TStore store(folder.Path());
  TSessionStore sessions(folder.Path());
  const std::string id = sessions.Announce("");
  sessions.Upload(id, 1, false, 0);
  const int64_t ahead = std::time(nullptr) + 3600;
  // Dates the campaign an hour ahead, as if it had come before the clock was set back. The "no"
  // that follows gets the present time and so seems older than the campaign, but must still count
  // for it.
  TDatabase(folder / "Service.db").Prepare("UPDATE sessions SET created = ?").Run(ahead);
  const std::string campaign = store.CreateCampaign(), who = RecipientKey(1);
  THit hit{.Campaign = store.FindLink(campaign, -1)->Campaign, .Unsubscribes = true};
  std::ranges::copy(who, hit.Recipient.begin());
  ASSERT_TRUE(store.AddHits({&hit, 1}));
  EXPECT_TRUE(sessions.HasSaidNo(who, "r1@example.com", ahead));
}

TEST(Company, AProgramMissesNoClickAfterARestart) {
  const TTemporaryFolder folder;
  std::string campaign;
  int64_t last = 0;
  for (int start = 1; start <= 2; ++start) {
    TStore store(folder.Path());
    if (start == 1) campaign = store.CreateCampaign();
    store.SaveLinks(campaign, TStore::TLinks{{1, "http://shop.example/"}});
    // Three hits at the first start and one at the second. If the numbers began again at 1 after
    // the restart, the new hit would have 1, below the 3 that the program remembers, and it would
    // never be shown.
    const std::vector<THit> hits(static_cast<size_t>(start == 1 ? 3 : 1),
                                 {.Campaign = store.FindLink(campaign, 1)->Campaign, .Link = 1});
    EXPECT_TRUE(store.AddHits(hits));
    const int64_t before = last;
    EXPECT_THAT(store.ReadWhoClicked(campaign, std::vector<int32_t>{1}, last), Not(IsEmpty())) << start;
    EXPECT_GT(last, before);
    EXPECT_EQ(store.PrepareDelivery(campaign).Count, static_cast<int64_t>(hits.size()));
    EXPECT_TRUE(store.DeleteDelivery(campaign)); // fetched: nothing here tells its number any more
  }
}

/// A program remembers the last numbers that it has heard, of services that are lost and gave more of them than their successors.
TEST(Company, AProgramMissesNothingWhateverServiceFollows) {
  const TTemporaryFolder backup;
  std::string campaign, mark;
  int64_t lastHit = 0, lastNo = 0;
  // Each of the four gets an empty folder. The first makes the backup, the second and third are
  // both restored from it, and the fourth gets nothing. lastHit, lastNo and mark live outside the
  // loop, as a program's memory does.
  const char *const services[] = {"the first", "restored", "restored from the same backup elsewhere", "begun anew"};
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(services[i]);
    const TTemporaryFolder data;
    if (i == 1 || i == 2) Restore(data.Path(), backup / "service.zip");
    TStore store(data.Path());
    if (i == 0) {
      campaign = store.CreateCampaign();
      BackUp(data.Path(), backup / "service.zip");
    }
    ASSERT_TRUE(store.TakeBackCampaign(campaign));
    // Raises the last number by 4000, 3000, 2000 and 1000 in turn, so each service follows one
    // that was further on. Without RiseAbove a new hit could get a number below what the program
    // has already seen.
    TDatabase(data / "Service.db").Prepare("UPDATE life SET lastHit = lastHit + ?").Run(int64_t{1000} * (4 - i));
    THit hit{.Campaign = store.FindLink(campaign, -1)->Campaign, .Unsubscribes = true};
    std::ranges::copy(RecipientKey(i), hit.Recipient.begin());
    ASSERT_TRUE(store.AddHits({&hit, 1}));

    store.RiseAbove(mark);
    // The first reading moves lastNo on, so the second has nothing left: each "no" is told once,
    // and none is passed over because a former service was ahead.
    EXPECT_THAT(store.ReadWhoSaidNo(lastNo), HasSubstr(RecipientKey(i)));
    EXPECT_THAT(store.ReadWhoSaidNo(lastNo), IsEmpty());
    // Begins at the position kept from the former service and is moved on by ReadDelivery. The
    // deletion afterwards leaves no hit from which the next service could tell how far the numbers
    // went.
    int64_t position = lastHit;
    EXPECT_THAT(store.ReadDelivery(store.PrepareDelivery(campaign).Name, position),
                Optional(HasSubstr(RecipientKey(i))));
    lastHit = position;
    EXPECT_TRUE(store.DeleteDelivery(campaign));
    mark = store.Life().Mark;
  }
}

TEST(Company, ARestoredServiceKnowsWhoHasTheMessagesOfSinceTheBackup) {
  const TTemporaryFolder data;
  const std::string backup = data / "service.zip", folder = data / "data/";
  ForcePath(folder);
  TStore(folder).SaveRecord("early", {.Size = 10, .People = 1, .Time = 1}, "letter");
  BackUp(folder, backup);
  {
    TStore store(folder);
    // All from here to the restore is younger than the backup: a larger record for "early", a new
    // one for "late", a bounce and a campaign that has ended. Restoring over the data must keep
    // it, so "early" has 2 people and not the 1 of the backup.
    store.SaveRecord("early", {.Size = 20, .People = 2, .Time = 2}, "letter");
    store.SaveRecord("late", {.Size = 30, .People = 3, .Time = 3}, "letter");
  }
  TDatabase(folder + "Service.db").Execute("INSERT INTO bounces VALUES('7', 'a@x.example', '550')");
  const std::string ended = TSessionStore(folder).Announce("");
  TDatabase(folder + "Service.db").Execute("UPDATE sessions SET stage = 4, since = 1735030000");
  Restore(folder, backup);
  EXPECT_EQ(TSessionStore(folder).Find(ended)->Since, 1735030000);
  TStore restored(folder);
  EXPECT_EQ(restored.FindRecord("early").People, 2);
  EXPECT_EQ(restored.FindRecord("late").People, 3);
  EXPECT_EQ(restored.RecordsOfMessage("letter", "").size(), 2U);
  EXPECT_THAT(restored.ReadBounces("7", false), HasSubstr("a@x.example"));
}

/// What its last data show as waiting has reached nobody. Without them nobody knows.
TEST(Company, ARestoredServiceDoubtsOnlyWhatItsLastDataDontTell) {
  const TTemporaryFolder data, elsewhere;
  const std::string backup = data / "service.zip", folder = data / "data/";
  ForcePath(folder);
  std::string waiting, sending, planned, since;
  {
    const TStore store(folder);
    TSessionStore sessions(folder);
    // Plans a campaign for two people, confirms it and writes its message and its list, so that a
    // restore finds whole files for it.
    const auto plan = [&](int64_t start) {
      std::string id = sessions.Announce("");
      EXPECT_TRUE(sessions.Upload(id, 2, false, start));
      EXPECT_TRUE(sessions.Confirm(id));
      const TSessionFiles files(folder, id);
      ForcePath(FolderOf(files.Message()));
      WriteFile(files.Message(), "");
      WriteFile(files.Recipients(), "Email\r\na@x.example\r\nb@x.example\r\n");
      return id;
    };
    waiting = plan(std::time(nullptr) - 60);
    sending = plan(std::time(nullptr) - 60);
    TDatabase(folder + "Service.db").Execute("UPDATE sessions SET created = 1, since = 1");
    // This backup knows waiting and sending, both not yet begun. Afterwards sending begins and
    // reaches its first recipient, and planned is added, which is in later.zip only. The last one,
    // since, is in no backup at all.
    BackUp(folder, backup);
    ASSERT_TRUE(sessions.Begin(sending));
    TDeliveryRecord(TSessionFiles(folder, sending).Record(), 2).Set(0, Delivery::Sent);
    planned = plan(std::time(nullptr) + 3600);
    BackUp(folder, data / "later.zip");
    since = plan(std::time(nullptr) + 3600);
  }
  // Each restore goes over what the one before has left, with the same backup twice and then a
  // later one between earlier ones. All four campaigns must come through each time, and the first
  // recipient of sending must stay marked as sent, or would get the message again.
  for (const char *name : {"service.zip", "service.zip", "later.zip", "service.zip"}) {
    SCOPED_TRACE(name);
    const TRestoredService restored = Restore(folder, data / name);
    EXPECT_THAT(restored.Asking, IsEmpty());
    EXPECT_THAT(restored.Planned, SizeIs(4));
    EXPECT_TRUE(restored.KnowsNoes);
    TSessionStore sessions(folder);
    for (const std::string &id : {waiting, planned, since}) {
      ASSERT_TRUE(sessions.Find(id));
      EXPECT_EQ(sessions.Find(id)->Stage, SessionStage::Confirmed);
    }
    EXPECT_EQ(sessions.Find(sending)->Stage, SessionStage::Sending);
    EXPECT_TRUE(sessions.Find(sending)->IsHeld) << "until its program has told who says no";
    EXPECT_EQ(TDeliveryRecord(TSessionFiles(folder, sending).Record(), 2).Get(0), Delivery::Sent);
    TStore(folder).RiseAbove("7-another"); // of which a program has told
  }

  // Here the folder has no data of the first service, so nobody can tell whether the two campaigns
  // in the backup have left, and both must ask. The second round finds what the first has
  // restored, which must not pass for knowledge.
  for (const char *time : {"the first", "the second"}) {
    SCOPED_TRACE(time);
    const TRestoredService alone = Restore(elsewhere.Path(), backup);
    EXPECT_THAT(alone.Asking, SizeIs(2));
    EXPECT_FALSE(alone.KnowsNoes);
  }
}

namespace {

// In seconds. clockJumps has the same step written out as 1800, so the two have to change
// together.
constexpr int64_t halfAnHour = 1800;
/// The clock has been put forward by it just now, and the restore was a moment before.
constexpr const char *clockJumps =
    "UPDATE clock SET start = start - 1800, alone = alone - 1800; UPDATE life SET began = began - 1800;"
    "UPDATE sessions SET created = created - 3600, start = start - 1800";

/// A backup with one campaign, planned for in a quarter of an hour.
class TPlannedBackup {
public:
  explicit TPlannedBackup(int64_t chosen = 0) {
    const TStore store(first_.Path());
    TSessionStore sessions(first_.Path());
    Id = sessions.Announce("");
    // The start is 900 seconds ahead. clockJumps moves it back by 1800 and thus to 900 seconds
    // ago, so a campaign that was still to come at the restore then seems due.
    EXPECT_TRUE(sessions.Upload(Id, 1, false, std::time(nullptr) + halfAnHour / 2, chosen));
    EXPECT_TRUE(sessions.Confirm(Id));
    Secret = ServiceSecret(first_.Path());
  }
  /// On the next machine.
  TRestoredService Restore() const {
    // The backup is made here and not in the constructor, so a test can first change the data
    // through First().
    BackUp(first_.Path(), backups_ / "service.zip");
    return ::Restore(Data.Path(), backups_ / "service.zip");
  }
  TDatabase First() const { return TDatabase(first_ / "Service.db"); }
  TDatabase Restored() const { return TDatabase(Data / "Service.db"); }
  std::string Id, Secret;
  const TTemporaryFolder Data;

private:
  const TTemporaryFolder first_, backups_;
};

} // namespace

TEST(Company, NothingLeavesTwiceWhenTheClockWasBehindAtTheRestore) {
  const int64_t now = std::time(nullptr);
  {
    const TPlannedBackup backup;
    EXPECT_THAT(backup.Restore().Planned, SizeIs(1));
    TSessionStore sessions(backup.Data.Path());
    // A program whose clock agrees changes nothing. One that is 1800 seconds ahead shows that the
    // planned time, 900 seconds ahead, may have passed before the restore, so the campaign has to
    // ask.
    sessions.CompareClock(now);
    EXPECT_EQ(sessions.Find(backup.Id)->Stage, SessionStage::Confirmed);
    sessions.CompareClock(now + halfAnHour);
    EXPECT_EQ(sessions.Find(backup.Id)->Stage, SessionStage::Asking) << "by a program's clock";
  }
  {
    const TPlannedBackup backup;
    // The backup itself holds a time half an hour ahead of this machine's clock, which can't be
    // right if the backup is from before. That is enough to ask, without any program.
    backup.First().Prepare("UPDATE sessions SET since = ?").Run(now + halfAnHour);
    const TRestoredService restored = backup.Restore();
    ASSERT_THAT(restored.Asking, SizeIs(1)) << "by the backup";
    EXPECT_FALSE(restored.Asking[0].IsLate) << "it may have left";
  }
  for (const bool isStartedAnew : {false, true}) { // and the clock put right since
    SCOPED_TRACE(isStartedAnew);
    const TPlannedBackup backup;
    EXPECT_THAT(backup.Restore().Planned, SizeIs(1));
    TDatabase data = backup.Restored();
    data.Execute(clockJumps);
    // Another boot id makes it look as if the machine had been restarted since, so the jump has to
    // be noticed across a restart, too.
    if (isStartedAnew) data.Execute("UPDATE clock SET boot = 'before'");
    TSessionStore sessions(backup.Data.Path());
    // The campaign seems due, but must not be handed out: the first machine may have sent it while
    // this clock was behind.
    EXPECT_FALSE(sessions.TakeNext(now, 0));
    EXPECT_EQ(sessions.Find(backup.Id)->Stage, SessionStage::Asking);
    EXPECT_NEAR(sessions.AloneSince(), now, 5) << "what was planned for before may have left";
  }
}

TEST(Company, AClockThatJumpsAfterARestoreSaysNothingOfTheTimeBefore) {
  const int64_t now = std::time(nullptr);
  // The kernel makes this id anew at each boot, so a program that names the same one runs on the
  // service's own machine.
  const std::string itself = Trim(ReadFile("/proc/sys/kernel/random/boot_id"));
  const TTemporaryFolder backups;
  for (const std::string &machine : {std::string("another"), itself})
    for (const bool isRestoredAgain : {false, true}) {
      const TPlannedBackup backup;
      EXPECT_THAT(backup.Restore().Planned, SizeIs(1));
      // A program on another machine that has the same time confirms that the clock was right at
      // the restore. The jump afterwards then says nothing of before, and the campaign stays
      // confirmed. With the service's own id it proves nothing, and the campaign has to ask.
      TSessionStore(backup.Data.Path()).CompareClock(now, machine);
      if (isRestoredAgain) { // over its last data
        BackUp(backup.Data.Path(), backups / (machine + ".zip"));
        // Makes the row in the last data one second younger than that in the backup, so that the
        // second restore has a later state to go by. What the program's clock has shown must
        // outlast it.
        backup.Restored().Execute("UPDATE sessions SET since = since + 1");
        Restore(backup.Data.Path(), backups / (machine + ".zip"));
      }
      backup.Restored().Execute(clockJumps);
      TSessionStore sessions(backup.Data.Path());
      sessions.TakeNext(0, 0);
      EXPECT_EQ(sessions.Find(backup.Id)->Stage == SessionStage::Confirmed, machine != itself)
          << "a program beside the service has the same clock, right or wrong";
    }
}

TEST(Company, ACampaignThatGoesOnAfterARestoreHasTheTimeThatWasChosen) {
  const TTemporaryFolder backups;
  const int64_t chosen = std::time(nullptr) + halfAnHour;
  // The chosen time is 1800 seconds ahead and the start 900, so the one can't pass for the other
  // in the last line.
  const TPlannedBackup backup(chosen);
  backup.Restore();
  const TSessionFiles files(backup.Data.Path(), backup.Id);
  for (const std::string &file : {files.Message(), files.Recipients()}) {
    ForcePath(FolderOf(file));
    WriteFile(file, "x");
  }
  BackUp(backup.Data.Path(), backups / "service.zip");
  backup.Restored().Execute("UPDATE sessions SET since = since + 1");
  Restore(backup.Data.Path(), backups / "service.zip"); // over its last data
  EXPECT_EQ(TSessionStore(backup.Data.Path()).Find(backup.Id)->Chosen, chosen);
}

TEST(Company, ACampaignKeepsItsTimeWhenTheClockIsPutRight) {
  const int64_t now = std::time(nullptr);
  for (const bool isClockOfProgram : {false, true}) { // wrong
    const TTemporaryFolder folder;
    const TStore store(folder.Path());
    TSessionStore sessions(folder.Path());
    sessions.TakeNext(now, 0);
    const std::string id = sessions.Announce("");
    // start is now + 60 and chosen now + 1860. The half hour between them means that one of the
    // two clocks is wrong, but not yet which.
    const int64_t start = now + 60, chosen = start + halfAnHour;
    EXPECT_TRUE(sessions.Upload(id, 1, false, start, chosen) && sessions.Confirm(id));
    // Moves the noted start of the clock back by 1800, as if the service's clock had been put
    // forward by just what the two differed. Only then was the service wrong, and the campaign
    // must move to the chosen time; otherwise the start stays.
    if (!isClockOfProgram) TDatabase(folder / "Service.db").Execute("UPDATE clock SET start = start - 1800");
    sessions.TakeNext(now, 0);
    EXPECT_EQ(sessions.Find(id)->Start, isClockOfProgram ? start : chosen);
    EXPECT_EQ(sessions.Find(id)->Stage, SessionStage::Confirmed);
  }
}

TEST(Company, ACampaignKeepsItsTimeWhenARestartPutsTheClockRight) {
  constexpr int64_t restart = 120, night = 8 * 60 * 60, halfACentury = int64_t{50} * 365 * 24 * 60 * 60;
  const int64_t now = std::time(nullptr), start = now + night;
  struct TCase {
    const char *Name;
    int64_t Behind, Passed; // the service's clock before the restart, and what it has moved by since
    bool IsPutRight, IsRestored = false;
  };
  // A restart takes 120 seconds. In the first case the clock has moved by 1920, which leaves 1800,
  // exactly what it was behind, so the campaign moves to the chosen time. In the second it went
  // back by 7080, which is -7200 + 120. A move of 120 or of a whole night doesn't fit the
  // difference and changes nothing.
  for (const TCase &item : {TCase{"was behind", halfAnHour, halfAnHour + restart, true},
                            TCase{"was ahead", -4 * halfAnHour, -4 * halfAnHour + restart, true},
                            TCase{"is as before", halfAnHour, restart, false},
                            TCase{"was ahead, is as before", -halfAnHour, restart, false},
                            TCase{"off for a night", halfAnHour, night, false},
                            TCase{"has lost its time", halfAnHour, -halfACentury, false},
                            TCase{"may have left before", halfAnHour, halfAnHour + restart, false, true}}) {
    SCOPED_TRACE(item.Name);
    const TTemporaryFolder folder;
    const TStore store(folder.Path());
    TSessionStore sessions(folder.Path());
    const std::string id = sessions.Announce("");
    const int64_t chosen = start + item.Behind;
    EXPECT_TRUE(sessions.Upload(id, 1, false, start, chosen) && sessions.Confirm(id));
    sessions.TakeNext(now, 0);
    sessions.TakeNext(now, 0);
    TDatabase data(folder / "Service.db");
    const auto looked = [&] {
      TStatement clock = data.Prepare("SELECT looked FROM clock");
      clock.Run();
      return clock.Number(0);
    };
    EXPECT_NEAR(looked(), now, 5);
    // The numbers are those of the first case, but the clock isn't known to have been right at the
    // restore. The campaign may have left before, so its time must stay.
    if (item.IsRestored) data.Execute("UPDATE clock SET isSure = 0; UPDATE life SET began = began + 60");
    // now can't be changed, so the last look is moved instead: looked at now - 1920 makes the next
    // TakeNext see a clock that moved by 1920. The other boot id stands for the restart.
    data.Prepare("UPDATE clock SET boot = 'before', looked = ?").Run(now - item.Passed);
    sessions.TakeNext(now, 0);
    EXPECT_EQ(sessions.Find(id)->Start, item.IsPutRight ? chosen : start);
    if (item.Passed != -halfACentury) continue;
    // A clock that fell back by fifty years must not replace the last good look, or nothing would
    // be left to compare with once it is right again.
    EXPECT_EQ(looked(), now + halfACentury);
    // Now the running clock jumps forward by those fifty years. Measured from the look before the
    // restart it has moved by 1920 as in the first case, so the chosen time applies after all.
    data.Prepare("UPDATE clock SET start = start - ?, looked = ?").Run(halfACentury, now - halfAnHour - restart);
    sessions.TakeNext(now, 0);
    EXPECT_EQ(sessions.Find(id)->Start, chosen) << "put right once the machine runs";
  }
}

TEST(Company, AClockThatWasAheadForAWhileLeavesNoQuestion) {
  const int64_t now = std::time(nullptr), tomorrow = now + 24 * 60 * 60;
  const TTemporaryFolder folder;
  const TStore store(folder.Path());
  TSessionStore sessions(folder.Path());
  const auto plan = [&](bool isConfirmed) {
    const std::string id = sessions.Announce("");
    EXPECT_TRUE(sessions.Upload(id, 1, false, tomorrow - halfAnHour) && (!isConfirmed || sessions.Confirm(id)));
    return id;
  };
  const std::string planned = plan(true), restored = plan(false);
  TDatabase(folder / "Service.db") // as a restore leaves what nobody has confirmed
      .Prepare("UPDATE sessions SET stage = 7, isLate = 1, asked = ? WHERE id = ?")
      .Run(now, restored);
  // For a clock that says tomorrow the campaign is half an hour late, so it asks. TakeNext with
  // the right time must take that question back, but leave the other one, which came from a
  // restore and was never confirmed.
  ASSERT_TRUE(sessions.AskAsLate(planned, tomorrow));
  EXPECT_FALSE(sessions.TakeNext(now, 0));
  EXPECT_EQ(sessions.Find(planned)->Stage, SessionStage::Confirmed);
  EXPECT_EQ(sessions.Find(restored)->Stage, SessionStage::Asking);
  // Put right just behind its time: it leaves.
  TDatabase(folder / "Service.db").Prepare("UPDATE sessions SET start = ? WHERE id = ?").Run(now - 60, planned);
  // Asked an hour ahead, but by the right clock its time was only a minute ago. TakeNext must
  // withdraw the question and hand the campaign out in the same call.
  ASSERT_TRUE(sessions.AskAsLate(planned, now + 60 * 60));
  const std::optional<TSessionRow> next = sessions.TakeNext(now, 0);
  ASSERT_TRUE(next);
  EXPECT_EQ(next->Id, planned);
}

TEST(Company, AKeyThatAPowerFailureDamagedComesFromTheBackup) {
  const TTemporaryFolder folder, backups;
  const std::string data = folder.Path(), backup = backups / "service.zip";
  // The braces are needed: with parentheses this would declare a variable named data instead of
  // making a store for this line.
  TStore{data};
  const std::string secret = ServiceSecret(data), logins = "a@x.example\tsalt\t" + std::string(64, 'a') + "\n";
  WriteFile(data + "mail-password", "geheim");
  WriteFile(data + "TemplateLogins", logins);
  BackUp(data, backup);
  // A file after a power failure may be empty, cut off, here to 9 characters, or full of zero
  // bytes. In each case the restore must not keep what it finds, but take the key, the logins and
  // the password from the backup.
  for (const std::string &damaged : {std::string(), secret.substr(0, 9), std::string(27, '\0')}) {
    WriteFile(data + "secret", damaged);
    WriteFile(data + "TemplateLogins", damaged);
    WriteFile(data + "mail-password", std::string(damaged.size(), '\0'));
    EXPECT_FALSE(Restore(data, backup).KnowsKey);
    EXPECT_EQ(ServiceSecret(data), secret);
    EXPECT_EQ(ReadFile(data + "TemplateLogins"), logins);
    EXPECT_EQ(ReadFile(data + "mail-password"), "geheim");
  }
  // Now the backup has no key either. The restore says so through HasKey, and the service can
  // still start with a new one.
  WriteFile(data + "secret", "");
  BackUp(data, backup);
  EXPECT_FALSE(Restore(data, backup).HasKey);
  EXPECT_NO_THROW(ServiceSecret(data)) << "a new one";
}

/// The disk may be full at the second write, or the machine go down.
TEST(Company, AServiceThatNoticesThatItWasPutBackDoesSoWhollyOrNotYet) {
  const TTemporaryFolder folder;
  TStore store(folder.Path());
  TSessionStore sessions(folder.Path());
  const std::string id = sessions.Announce(""), life = store.Life().Mark;
  EXPECT_TRUE(sessions.Upload(id, 1, false, 1) && sessions.Confirm(id));
  TDatabase data(folder / "Service.db");
  const int64_t heard = int64_t{9} * 10'000'000'000'000;
  // Each trigger lets another of the writes fail, as a full disk would. The mark must be the old
  // one after each, so all of them have to be in one transaction; a new mark without the questions
  // would let campaigns leave a second time.
  for (const char *last :
       {"UPDATE OF asked ON sessions", "UPDATE OF awaitsOthers ON sessions", "INSERT ON listeners"}) {
    data.Execute(std::string("CREATE TRIGGER full BEFORE ") + last + " BEGIN SELECT RAISE(ABORT, 'full'); END");
    EXPECT_THROW(store.BeginsAnewAfter(heard), ETovarelle) << last;
    data.Execute("DROP TRIGGER full");
    EXPECT_EQ(store.Life().Mark, life) << last;
  }
  EXPECT_TRUE(store.BeginsAnewAfter(heard));
  EXPECT_EQ(sessions.Find(id)->Stage, SessionStage::Asking) << "it may have left";
}

TEST(Company, AServiceThatEndedInTheMiddleOfItsStartStartsAgain) {
  const TTemporaryFolder folder;
  TStore{folder.Path()};
  TDatabase data(folder / "Service.db");
  // The constructor of the store writes lastHit, so the trigger stops it halfway. What it has done
  // until then must not keep the next start from going through.
  data.Execute("CREATE TRIGGER full BEFORE UPDATE OF lastHit ON life BEGIN SELECT RAISE(ABORT, 'full'); END");
  EXPECT_THROW(TStore{folder.Path()}, ETovarelle);
  data.Execute("DROP TRIGGER full");
  EXPECT_NO_THROW(TStore{folder.Path()});
}

TEST(Company, ARestoreThatIsKilledOnItsWayChangesNothing) {
  const TTemporaryFolder folder, backups;
  const std::string data = folder.Path(), replaced = data + "Replaced/";
  TStore(data).CreateCampaign();
  BackUp(data, backups / "service.zip");
  // Made after the backup, so finding this campaign later proves that the former database is back
  // and not that of the backup.
  const std::string secret = ServiceSecret(data), later = TStore(data).CreateCampaign();
  for (const bool isNewInPlace : {false, true}) {
    ForcePath(replaced);
    // Builds by hand what a killed restore leaves: the former database set aside, and in the
    // second round a new file already in its place. Undoing it must put the former one back over
    // that file and remove the folder.
    std::filesystem::rename(data + "Service.db", replaced + "Service.db");
    if (isNewInPlace) WriteFile(data + "Service.db", "of the backup");
    UndoHalfRestore(data);
    EXPECT_TRUE(TStore(data).HasCampaign(later));
    EXPECT_EQ(ServiceSecret(data), secret);
    EXPECT_FALSE(DirectoryExists(replaced));
  }
  EXPECT_THAT(Restore(data, backups / "service.zip").SetAside, HasSubstr("Before "));
}

/// It was restored from a later backup first, and nobody has told it anything yet.
TEST(Company, WhoIsAwaitedAfterARestoreIsSoAfterTheNextOne) {
  const TTemporaryFolder data, anew, backups;
  TStore store(data.Path());
  store.NoteListener({.Lists = "1", .Person = "Ann"});
  BackUp(data.Path(), backups / "early.zip");
  store.NoteListener({.Lists = "2", .Person = "Bob"});
  BackUp(data.Path(), backups / "late.zip");
  // The early backup knows only Ann. Bob is in the data that the first restore has left, and the
  // second must take him over from there, or a "no" that only his program has heard would not be
  // waited for.
  for (const char *backup : {"late.zip", "early.zip"}) {
    EXPECT_FALSE(Restore(anew.Path(), backups / backup).KnowsNoes);
    EXPECT_THAT(TStore(anew.Path()).Life().Awaited, ElementsAre(Pair("1", "Ann"), Pair("2", "Bob"))) << backup;
  }
}

TEST(Company, AServiceThatHasLostItsDataLeavesTheLastGoodBackup) {
  const TTemporaryFolder data, anew, backups;
  const std::string backup = backups / "service.zip";
  TStore(data.Path()).CreateCampaign();
  TStore(anew.Path()).CreateCampaign();
  // The second night writes over the first, which is allowed because both are of the same service.
  for (int night = 0; night < 2; ++night) BackUp(data.Path(), backup);
  const std::string good = ReadFile(backup);
  // The other service has a history of its own, so its backup must be refused before the file is
  // touched. The reason is kept and can be asked for until a backup succeeds.
  EXPECT_THROW(BackUp(anew.Path(), backup), ETovarelle);
  EXPECT_EQ(ReadFile(backup), good);
  EXPECT_THAT(BackupProblem(anew.Path()), Optional(HasSubstr(backup)));
  // After the restore the data continue those in the backup, so the same call that was refused
  // above must now work and clear the problem.
  Restore(anew.Path(), backup);
  BackUp(anew.Path(), backup);
  EXPECT_EQ(BackupProblem(anew.Path()), std::nullopt);
}

/*
 * Drives the workspace's network jobs against a service peer that runs beside the test and checks
 * both ends: what the program keeps or tells the person, and what the service has written under
 * its Data folder. The jobs end in the background, so a test starts one and polls with WaitUntil
 * before it reads the result. The fixture's Workspace carries its state from step to step within a
 * test, which makes the order of the sends matter. The last test needs no service and feeds the
 * parsing of list answers directly.
 */
#include "ServiceFixture.h"
#include "online/AccountTexts.h"
#include "online/MailingLists.h"
#include "online/TrackingActions.h"
#include "peers/RawServer.h"
#include "peers/ServiceClient.h"
#include "sending/StatisticsPost.h"
#include "shared/Archive.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "workspace/SupportReport.h"
#include "workspace/UsageUpload.h"

using namespace testing;

using ServicePosts = TServiceFixture;

// An OK from some other server, such as a sign-in page, must not cost the person the collected
// actions: the file goes away after the service itself has taken the upload.
TEST_F(ServicePosts, UsageIsKeptUntilTheServiceHasIt) {
  const std::string actions = Data + "GeoTrackingActions.dat";
  TUsageUpload upload(*Workspace);
  const auto send = [&] {
    upload.UploadActionsIfNecessary();
    EXPECT_TRUE(WaitUntil([&] { return !upload.Running(); }));
  };
  // The request names the part of the first id before its dash, so "ab-1;cd-2" gives ID=ab, while
  // the ID file inside the archive lists both ids whole.
  Workspace->Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Ids = "ab-1;cd-2"; });
  WriteFile(actions, "clicked");
  const TRawServer refusing(TRawServer::Ok("sign in"));
  Workspace->Account.GetUrl = refusing.Address();
  send();
  EXPECT_TRUE(FileExists(actions));
  EXPECT_THAT(refusing.Requests(), ElementsAre(StartsWith("POST /qv/use?ID=ab HTTP")));

  Workspace->Account.GetUrl = Service.ProgramsUrl();
  send();
  EXPECT_TRUE(WaitUntil([&] { return !FileExists(actions); }));
  const std::vector<std::string> kept = GetFiles(Service.Data() + "Usage/", "*.zip");
  // An ASSERT, since kept[0] below would read past the end of an empty vector.
  ASSERT_THAT(kept, SizeIs(1));
  ExtractArchive(kept[0], Disk / "out/");
  EXPECT_EQ(ReadFile(Disk / "out/GeoTrackingActions.dat"), "clicked");
  EXPECT_EQ(ReadFile(Disk / "out/ID"), "Routings_IDS=ab-1;cd-2\r\nTracking_ID=\r\n");
}

TEST_F(ServicePosts, TheServiceIsToldWhereRecipientsReachIt) {
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = Service.ProgramsUrl() + "/qv/account";
  cheats.Addresses["~qvserviceAddress"] = Service.ProgramsUrl() + "/qv/address";
  cheats.ApplyCheatsHosts();
  TTrackingActions &tracking = Workspace->Tracking;
  const std::string address = "https://news.example.com/mail";
  tracking.ChangeLinksAddress("news.example.com/mail/");
  EXPECT_TRUE(WaitUntil([&] { return tracking.LinksAddress() == address; })) << tracking.LinksAddress();
  EXPECT_TRUE(WaitUntil([&] { return !Person.Asked.empty(); }));
  EXPECT_THAT(Person.Asked, ElementsAre(LocFormat("qsLinksElsewhere", address))) << "nobody answers there";
  // Emptied so that the wait after the malformed address sees a new message and not this one.
  Person.Asked.clear();
  TLocalServers::AllowInTests(Service.RecipientsUrl());
  tracking.ChangeLinksAddress(Service.RecipientsUrl());
  EXPECT_TRUE(WaitUntil([&] { return Workspace->Account.IsAtLinks == true; }));
  EXPECT_EQ(LinksWarning(Workspace->Account), "");
  // An address with a bar and a further HitUrl= in it is turned down with a message, and the one
  // set before stays in force.
  tracking.ChangeLinksAddress("https://a.example/|HitUrl=http://evil.example");
  EXPECT_TRUE(WaitUntil([&] { return !Person.Asked.empty(); }));
  EXPECT_THAT(Person.Asked, ElementsAre(Loc("qsLinksAddressWrong")));
  EXPECT_EQ(tracking.LinksAddress(), Service.RecipientsUrl());
  // The hosts were redirected through a separate TCheats object and not through Workspace, so a
  // default one is applied to leave no redirect to later tests. The checks above are EXPECTs,
  // which let the test run on to this line after a failed one.
  TCheats().ApplyCheatsHosts();
}

TEST_F(ServicePosts, SupportLearnsOnlyWhatAPersonSends) {
  TSupportReport report(*Workspace);
  // The dismissed answer still carries a value, so the absence of 77 in Support.txt shows that the
  // confirmation counts and not the text.
  Person.AnswerText(TTextAnswer{.confirmed = false, .value = "77"});
  report.SendWithCode();
  Person.AnswerText("4&2");
  report.SendWithCode();
  // Three entries are the two questions for a code and the message that the report was sent; the
  // dismissed question brings no message. The failing send below adds a question and an error,
  // which makes five.
  EXPECT_TRUE(WaitUntil([&] { return Person.Asked.size() == 3; }));
  EXPECT_EQ(Person.Asked.back(), Loc("qsHotlineInfosSent"));
  EXPECT_THAT(ReadFile(Service.Data() + "Support.txt"), AllOf(HasSubstr("\tcode=4&2\t"), Not(HasSubstr("77"))));

  Workspace->Account.GetUrl = "http://127.0.0.1:1/";
  Person.AnswerText("5");
  report.SendWithCode();
  EXPECT_TRUE(WaitUntil([&] { return Person.Asked.size() == 5; }));
  EXPECT_EQ(Person.Asked.back(), LocFormat("qsHotlineInfosSendError", 1001));
}

TEST_F(ServicePosts, ASendGetsTheNameOfItsStatisticsAndKeepsIt) {
  const auto ask = [&] {
    TTrackingAnswer answer{.Result = TrackingResult::Done, .LastStatus = 200};
    THttpPostInfos post = StatisticsRequest(StatisticsForm(*Workspace, {}, 3, SendMode::Direct));
    const TUrlParts server = ParseURL(Service.ProgramsUrl());
    // The form stays as the program builds it; its destination is replaced by the peer, reached
    // over plain HTTP.
    post.Host = server.Host, post.Port = server.Port, post.Path = "/qv/session", post.Secure = false;
    std::optional<TTrackingAnswer> told;
    const TJobHandle job = Workspace->Tracking.HttpPost(post, [&](const TTrackingAnswer &ended) { told = ended; });
    EXPECT_TRUE(WaitUntil([&] { return told.has_value(); }));
    return ReadStatisticsAnswer(told.value_or(TTrackingAnswer())).value_or("");
  };
  const std::string first = ask();
  EXPECT_THAT(first, SizeIs(26));
  // StatisticsForm is built from the workspace anew on each ask, so the name stored here is there
  // for the second request, which must get the same one back.
  Workspace->Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.StatId = first; });
  EXPECT_EQ(ask(), first);
}

TEST_F(ServicePosts, AMailingListIsFetchedWithItsPassword) {
  ForcePath(Service.Data() + "Lists/");
  WriteFile(Service.Data() + "Lists/News & more.txt",
            "zoe@example.com\tÉmile\tZoé\t1\t2011-3-7\r\nmax@example.com\tMuster\tMax\t5\tsoon\r\n");
  WriteFile(Service.Data() + "Lists/News & more.password", "open sésame\r\n");
  // Lies one folder above Lists, where "../secret" would lead. Its own content is tried as the
  // password below, and the answer must still be the one for an unknown list.
  WriteFile(Service.Data() + "secret.txt", "nobody's");
  const auto ask = [&](const std::string &list, const std::string &token, const std::string &password) {
    std::optional<TMailingListResult> result;
    TMailingListJob job{
        .ServiceUrl = Service.ProgramsUrl() + "/", .ListId = list, .Lng = "fr", .Secret = Service.Secret()};
    // An empty list id asks which lists there are and goes without password or key. A named list
    // needs a key made from the token of that first answer and the password.
    if (!list.empty()) job.PassPhrase = password, job.Key = MailingListKey(token, password);
    const TJobHandle handle =
        MailingListJob(Workspace->Jobs, job, {.OnEnd = [&](const TMailingListResult &ended) { result = ended; }});
    EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
    return result.value_or(TMailingListResult());
  };
  const TMailingListResult lists = ask("", "", "");
  EXPECT_EQ(lists.Code, 0) << lists.ErrorText;
  EXPECT_EQ(lists.Count, 1);
  const std::vector<std::string> lines = ParseTokens(lists.ListText, "\r\n");
  // The first line holds the list with its 2 recipients, the second the token for later keys.
  // Count is 1 because it counts lists, not lines. The ASSERT protects the use of lines[1] below.
  ASSERT_THAT(lines, ElementsAre("News & more\tNews & more\t2", _));

  for (const auto &[list, password] :
       {std::pair("News & more", "wrong"), {"../secret", "nobody's"}, {"News & more", ""}}) {
    const TMailingListResult refused = ask(list, lines[1], password);
    EXPECT_EQ(refused.Code, 410) << list;
    EXPECT_THAT(refused.ErrorText, StartsWith("Unknown list"));
    EXPECT_EQ(refused.ListText, "");
  }
  const TMailingListResult fetched = ask("News & more", lines[1], "open sésame");
  EXPECT_EQ(fetched.Code, 0) << fetched.ErrorText;
  EXPECT_EQ(fetched.Count, 2);
  // For "fr" the 1 turns into a local title and 2011-3-7 into 07/03/2011. The 5 has no title and
  // stays, and "soon" is no date, so its field ends up empty.
  EXPECT_EQ(fetched.ListText, "zoe@example.com\tÉmile\tZoé\t" + Loc("QsCRMCivilityMme") +
                                  "\t07/03/2011\r\nmax@example.com\tMuster\tMax\t5\t\r\n");
}

// A whole answer ends in a line with a dot, a numeric code and OK, separated by bare line feeds.
// "a\n.\n410\nOK" thus gives 410 and leaves "a\n". If a part is missing, not a number or out of
// place, the result is -1003 and the text is emptied, so that half a list is not taken for a full
// one.
TEST(MailingLists, OnlyAWholeListHasACode) {
  const struct {
    std::string body;
    int code;
    std::string rows;
  } cases[] = {{"a\nb\n.\n0\nOK", 0, "a\nb\n"},
               {"a\n.\n410\nOK", 410, "a\n"},
               {"a\n.\n0\n", -1003, ""},
               {"a\n.\nx\nOK", -1003, ""},
               {"a\r\n.\r\n0\r\nOK", -1003, ""},
               {"a\n.\nsomething\n0\nOK", -1003, ""},
               {"a\nb\n", -1003, ""},
               {std::string(5000, 'a') + "\n.\n0\nOK\n", 0, std::string(5000, 'a') + "\n"}};
  for (const auto &[body, code, rows] : cases) {
    // A copy, because CutMailingListEnd shortens its argument in place and the cases are const.
    std::string answer = body;
    EXPECT_EQ(CutMailingListEnd(answer), code) << body;
    EXPECT_EQ(answer, rows) << body;
  }
  // For "us" the month comes first and loses its zero while the day keeps it: 2011-03-07 becomes
  // 3/07/2011.
  EXPECT_EQ(LocalMailingListRow("a\tb\tc\t5\t2011-03-07", "us"), "a\tb\tc\t5\t3/07/2011");
}

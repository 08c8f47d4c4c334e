// A day in a minute: two programs that share campaigns and lists, the service, a mailbox and a database send eight campaigns
// to 400 people: at once, planned, and by the platform. 300 of them say no at a chance moment, each in a way of his own. From
// then on they get nothing whose sending begins later than it takes to hear them. SEED=number repeats a day.
#include "base/Files.h"
#include "deliverability/PopSites.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlTables.h"
#include "online/HttpClient.h"
#include "online/LocalServers.h"
#include "peers/Peers.h"
#include "session/TrackingSettings.h"
#include "shared/Database.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "workspace/sending/SendFixture.h"
#include <map>
#include <numeric>
#include <random>
#include <thread>

using namespace std::chrono_literals;

namespace {

using TClock = std::chrono::steady_clock;
// The first 300 of a shuffled order say no; the other 100 must get all eight campaigns.
constexpr int people = 400, saying = 300;
/// Instead of half a minute and a minute. Asking the service and the database takes as long as ever, and longer on a
/// machine that runs other tests: a message that nobody held back would come up to half a minute late.
constexpr std::chrono::milliseconds interval = 1000ms, heardWithin = 10'000ms;

bool IsOfPlatform(int campaign) { return campaign == 2 || campaign == 6; }

/// Of a mail: where the link with this word leads.
std::string LinkIn(const std::string &mail, const std::string &word) {
  // First the quoted-printable coding is undone: an equals sign at a line's end joins two lines,
  // and =3D becomes the sign itself. At the very end of the mail the next character is the
  // string's closing null, which is no hex digit, so nothing beyond it is read.
  std::string text;
  for (size_t i = 0; i < mail.size(); ++i) {
    if (mail.compare(i, 3, "=\r\n") == 0) i += 2;
    else if (mail[i] != '=' || !std::isxdigit(mail[i + 1]) || !std::isxdigit(mail[i + 2])) text += mail[i];
    else text += static_cast<char>(std::stoi(mail.substr(i + 1, 2), nullptr, 16)), i += 2;
  }
  // From the word the search goes back to the nearest href=, and 6 skips that and the quote. The
  // same kind of quote ends the address, be it single or double. Without the word, end is npos and
  // the result is empty.
  const size_t end = text.find(">" + word + "</a>"), begin = text.rfind("href=", end) + 6;
  return end == text.npos ? "" : Replace(text.substr(begin, text.find(text[begin - 1], begin) - begin), "&amp;", "&");
}

} // namespace

// Times each message against each no. OnData notes in begun when a message to an address starts,
// and OnMessage copies that into left; SayNo and LookForBounces note in heard when a no could be
// known, and the long test compares the two by address. Mailbox and database are saved in the data
// folder because StartProgram copies it for other processes. The mutex guards begun and left; said
// and heard belong to the test alone.
class SayingNo : public SendSession {
protected:
  // The order matters: the test makes a Way from a number from 0 to 3, where 0 must be Link, and
  // prints it as a number.
  enum class Way { Link, Bounce, Complaint, Phone };

  SayingNo() {
    service.LetIn(disk / "data/");
    for (const char *key : {"qvserviceNewSession", "qvupdatedownload", "qvserviceUpdate"})
      services.Addresses["~" + std::string(key)] = service.ProgramsUrl() + "/qv/none";
    services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    TLocalServers::AllowInTests(service.RecipientsUrl());
    services.Addresses["~getRoutingServerDate"] = service.ProgramsUrl() + "/qv/date";
    services.Addresses["~unsubscribed"] = service.ProgramsUrl() + "/qv/unsubscribed";
    services.Addresses["~abuseswebservice"] = service.ProgramsUrl() + "/qv/abuses?account=%s&after=%s";
    services.ApplyCheatsHosts();
    WriteFile(disk / "data/Cheats.ini", "");
    services.DeInitCheats(disk / "data/");
    TPOPSites sites;
    TPOPSite &site = sites.AddSite();
    site.HostName = "127.0.0.1";
    site.HostPort = static_cast<uint16_t>(mailbox.Port());
    site.UserName = "me";
    site.SetClearPassword("secret");
    sites.Save(disk / "data/" + TPOPSites::FileName);
    TSqlConnections connections(disk / "data/");
    connections.Put(database.Settings());
    connections.Save();
    for (const char *table : {"customers", "stop"})
      database.Run("CREATE TABLE shop." + std::string(table) + " (email VARCHAR(40))");
    std::string values;
    for (int i = 0; i < people; ++i) values += (i ? ",('" : "('") + Address(i) + "')";
    database.Run("INSERT INTO shop.customers VALUES " + values);
    // The start is what counts, for a message that began before a no was heard may still finish.
    server.OnData = [this](const TMailServer::TMail &mail) {
      const std::lock_guard lock(mutex);
      for (const std::string &address : mail.Recipients) begun[address] = TClock::now();
      return "";
    };
    server.OnMessage = [this](const TMailServer::TMail &mail) {
      // One digit is read behind the fourteen characters of "Subject: News ", so the campaigns
      // need numbers below 10.
      const size_t subject = mail.Text.find("Subject: News ");
      // It sleeps before it takes the lock, so that messages on other connections aren't held up.
      // At 40 ms, 400 messages on one connection take 16 seconds instead of about 3, which leaves
      // time to say no during a campaign of the platform.
      std::this_thread::sleep_for(IsOfPlatform(mail.Text[subject + 14] - '0') ? 40ms : 8ms);
      const std::lock_guard lock(mutex);
      for (const std::string &address : mail.Recipients)
        left.emplace(address, TMessage{mail.Text[subject + 14] - '0', begun[address]});
      return "";
    };
  }

  TImportedList FromDatabase(const std::string &table) {
    return workspace->SqlImports
        .Import({.Connection = database.Settings(),
                 .Table = table,
                 .Request = "SELECT email FROM " + table,
                 .Refresh = true})
        .value();
  }
  void Make(int number, bool fromDatabase, bool byPlatform, UnsubscribeKind kind) {
    const std::string folder = disk / ("CampaignPath/C" + std::to_string(number) + "/");
    campaign().SetDirty(false);
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(folder));
    // The table must hold exactly 400 rows at this moment. A test that deletes some has to put
    // them back before the next call.
    if (fromDatabase) ASSERT_EQ(workspace->Recipients.ReplaceWith(FromDatabase("customers")), people);
    else MakeList(people);
    campaign().Content.SetText("News");
    campaign().Content.SetSource("<html><body><a href='http://127.0.0.1:9/offer'>offer</a> "
                                 "<a href='http://127.0.0.1:9/bye'>bye</a></body></html>");
    campaign().Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = true;
      message.Links.UnsubscribeTrackedLink("http://127.0.0.1:9/bye", true);
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News " + std::to_string(number);
    });
    campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
      preferences.PauseCount = 0;
      preferences.Routing.Use = byPlatform;
      preferences.Blacklists = {"DefaultEmails.dbe", "DefaultDomains.dbd", "Phone.dbe"};
    });
    TTrackingSettings(*workspace).SetTrackingUSBKind(kind);
    // Saved, because the programs of the long day find their campaigns on disk.
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  }
  std::unique_ptr<TChildProcess> StartProgram(const std::string &name, const std::string &day) {
    const std::string home = disk / (name + "/");
    // Each program has a home and a copy of the data folder as it is now; later changes to the
    // original don't reach it. Its settings point at the copy, and its day is a script with one
    // command a line.
    CopyTree(disk / "data/", home + "data");
    WriteFile(home + "day", day);
    TSettings own(home + ".config/Tovarelle/Settings.ini");
    own.Write("\\Paths", "AppData", home + "data/");
    const std::string program = std::string(std::getenv("PROGRAM_FOLDER")) + "../tests/office_program";
    return std::make_unique<TChildProcess>(
        std::vector<std::string>{"env", "HOME=" + home, "XDG_CONFIG_HOME=" + home + ".config",
                                 "LISTS_INTERVAL=" + std::to_string(interval.count()),
                                 "RECIPIENTS_URL=" + service.RecipientsUrl(), program, home + "day"},
        home + "output");
  }

  /// False when he has no mail yet.
  bool Unsubscribe(const std::string &who) {
    // When he has several mails, the last in the server's list gives the link.
    std::string link;
    for (const TMailServer::TMail &mail : server.Mails())
      if (mail.Recipients.front() == who) link = LinkIn(mail.Text, "bye");
    if (link.empty()) return false;
    TRequestHttpParams request;
    request.SetAddress(ParseURL(link));
    // Without following redirects, a page that leads the reader on shows as 302, so that counts as
    // success like 200.
    request.IsGet = request.FollowRedirects = false;
    const int status = RequestHttp(request);
    EXPECT_TRUE(status == 200 || status == 302) << status << " " << link;
    return true;
  }
  void UnsubscribeByMail(const std::string &who) {
    mailbox.AddMail(who, "From: <" + who + ">\r\nTo: shop@example.org\r\nSubject: Unsubscribe\r\n\r\n");
  }
  void SayNo(const std::string &who, Way way) {
    // A bounce returns at once and leaves heard alone, since it counts only from when a program
    // has collected it. The other ways are known to the service or the database as soon as they
    // are done, so their time is noted below. Link ignores a missing mail: the caller must have
    // looked for one.
    switch (way) {
    case Way::Bounce:
      return mailbox.AddMail(
          who, "From: MAILER-DAEMON@x.example\r\nTo: me@firm.example\r\n"
               "Subject: Undelivered Mail Returned to Sender\r\n\r\n<" +
                   who + ">: host mx.example.com said: 550 5.1.1 User unknown\r\nFrom: me@firm.example\r\n");
    case Way::Complaint:
      TDatabase(service.Data() + "Service.db")
          .Prepare("INSERT INTO complaints(session,address,day,type) VALUES('1-1',?,?,'1')")
          .Run(who, ListDate());
      break;
    case Way::Phone: database.Run("INSERT INTO shop.stop VALUES ('" + who + "')"); break;
    case Way::Link: Unsubscribe(who);
    }
    heard[who] = TClock::now();
  }
  /// Mail is heard when somebody has collected it.
  void LookForBounces() {
    // No file yet means no bounce yet. The tab after the address keeps a longer one that begins
    // alike from matching, and who is already in heard keeps his first time.
    const std::string list = ReadFileIfExists(disk / ("BlacklistPath/" + std::string(ListName::Bounces))).value_or("");
    for (const auto &[who, way] : said)
      if (way == Way::Bounce && !heard.contains(who) && list.find(who + "\t") != list.npos) heard[who] = TClock::now();
  }

  TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(server.Port()) + "\nRetrySeconds=1"};
  TDatabaseServer database;
  TPopPeer mailbox;
  std::mutex mutex;
  struct TMessage {
    int Campaign;
    TClock::time_point Begin;
  };
  std::map<std::string, TClock::time_point> begun; // the latest message, by recipient
  std::multimap<std::string, TMessage> left;
  std::map<std::string, Way> said;
  std::map<std::string, TClock::time_point> heard;
};

TEST_F(SayingNo, IsHeardWhicheverComputerSends) {
  const char *given = std::getenv("SEED");
  // Each run has a new seed unless SEED gives one, and the trace shows it with a failure, so that
  // a bad day can be repeated.
  const auto seed = given ? std::strtoul(given, nullptr, 10) : std::random_device()();
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  std::mt19937 random(static_cast<std::mt19937::result_type>(seed));

  const std::string stop = disk / "BlacklistPath/Phone.dbe";
  WriteFile(stop, "");
  // From here on the phone list follows shop.stop, so a row added there is how a call reaches the
  // programs.
  workspace->SqlImports.SetAutoUpdate(stop, FromDatabase("stop").Refresh);
  // Campaigns 3 and 6 take their people from the database, and 2 and 6 leave by the platform; 6 is
  // the one that does both. Odd numbers unsubscribe the Own way, even ones by the Service.
  for (int number = 1; number <= 8; ++number)
    ASSERT_NO_FATAL_FAILURE(Make(number, number % 3 == 0, IsOfPlatform(number),
                                 number % 2 ? UnsubscribeKind::Own : UnsubscribeKind::Service));
  std::string list = "Email\r\n";
  for (int i = 0; i < people; ++i) list += Address(i) + "\r\n";
  // The same 400 people: the second program puts this list into C4, and the counts at the end
  // still expect eight messages for each who never said no.
  WriteFile(disk / "list.txt", list);
  // Closed before the programs start, as they work on the same campaigns and lists.
  workspace.reset();
  // This program sends C1, C3, C5 and C7, the other one C2, C4, C6 and C8, so each campaign is
  // sent once. Both collect mail and fetch the results of C1, so what one hears must also stop the
  // other.
  const auto first =
      StartProgram("first", "send C1\ncollect\nresults C1\narchive C5\nsend C3\ncollect\nrestore C5\nsend C5\n"
                            "collect\nplan C7 3\n");
  const auto second =
      StartProgram("second", "wait 1\nsend C2\ncollect\nreplace C4 " + disk.Path() +
                                 "list.txt\nplan C4 2\ncollect\nplan C6 5\ncollect\nresults C1\nsend C8\nwait 15\n");

  std::vector<int> order(people);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::shuffle(order, random);
  const auto begin = TClock::now();
  for (size_t next = 0; first->Running() || second->Running();) {
    // 0 to 149 ms, about 75 on average, so 300 people need some 22 seconds and more to have their
    // say, spread over the sends.
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 150));
    LookForBounces();
    // When all 300 have spoken, the loop goes on only to notice bounces.
    if (next == saying) continue;
    const std::string who = Address(order[next]);
    // 0 and 1 both become 0, which is Link; 2, 3 and 4 become Bounce, Complaint and Phone.
    const Way way = static_cast<Way>(std::max<int>(random() % 5, 1) - 1); // every second one by a link
    // next isn't moved on, so the same person is drawn another way on the next turn.
    if (way == Way::Link &&
        !std::ranges::any_of(server.Mails(), [&](const auto &mail) { return mail.Recipients.front() == who; }))
      continue; // somebody whom no mail has reached yet
    ++next;
    said[who] = way;
    SayNo(who, way);
  }
  // Ends when two seconds pass without a new mail.
  for (size_t before = 0; before != server.Mails().size();
       std::this_thread::sleep_for(2s)) // the platform is still at it
    before = server.Mails().size();
  const auto length = std::chrono::duration_cast<std::chrono::seconds>(TClock::now() - begin).count();

  const std::string output = ReadFile(disk / "first/output") + "\n" + ReadFile(disk / "second/output");
  EXPECT_EQ(said.size(), size_t{saying}) << output;
  int spared = 0;
  std::tuple<double, int, int> latest; // seconds, the way and the campaign
  for (const auto &[who, when] : heard) {
    const auto [from, to] = left.equal_range(who);
    spared += 8 - static_cast<int>(std::distance(from, to));
    for (auto message = from; message != to; ++message) {
      // Negative when the message began before the no, and that passes. With a no at 20 s, a start
      // at 29 s is 9 s late and allowed, one at 31 s is 11 s late and fails. Somebody whose bounce
      // nobody collected isn't in heard and isn't judged.
      const std::chrono::duration<double> late = message->second.Begin - when;
      // Tuples compare by their first part, so the longest delay wins and keeps its way and
      // campaign.
      latest = std::max(latest, {late.count(), static_cast<int>(said[who]), message->second.Campaign});
      EXPECT_LE(late, heardWithin) << who << " said no in way " << static_cast<int>(said[who]) << ", and campaign "
                                   << message->second.Campaign << " came " << late.count() << " s later";
    }
  }
  // Holding back everything would pass the check on lateness, so the others must have all eight.
  for (int i = saying; i < people; ++i)
    EXPECT_EQ(left.count(Address(order[static_cast<size_t>(i)])), 8u) << "who never said no gets all campaigns";
  std::printf(
      "%lld seconds, %zu messages, %zu people heard, %d messages not sent to them, the latest %.1f s late (way %d, "
      "campaign %d)\n",
      static_cast<long long>(length), left.size(), heard.size(), spared, std::get<0>(latest), std::get<1>(latest),
      std::get<2>(latest));
  if (HasFailure()) std::printf("%s\n", output.c_str());
}

TEST_F(SayingNo, ByMailIsReadBeforeASend) {
  Make(1, false, false, UnsubscribeKind::Own);
  workspace->Recipients.ImportText("Email\n" + Address(1) + "\n" + Address(2));
  UnsubscribeByMail(Address(1));
  ask.AnswerTicks(std::vector{true}); // anybody can have written it
  Send();
  EXPECT_THAT(server.Reached(), testing::ElementsAre(Address(2)));
  EXPECT_THAT(ask.Asked, testing::Not(testing::Contains(testing::HasSubstr("latest unsubscribes"))));

  Make(2, false, false, UnsubscribeKind::Own);
  // Now the mailbox can't be read, and the send has to say so and end. The count below is still
  // the one message of the first campaign.
  mailbox.Kill();
  ask.Answer(TAnswer{.closed = true}); // the send ends
  ask.Answer(TAnswer{.closed = true});
  Send();
  EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("checked: New account: The server 127.0.0.1"));
  EXPECT_EQ(server.Reached().size(), 1U);
}

TEST_F(SayingNo, APlannedSendHasThePeopleOfItsTimeAndWaitsForASilentService) {
  ASSERT_NO_FATAL_FAILURE(Make(3, true, false, UnsubscribeKind::Own));
  std::optional<std::string> status;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
  workspace->Sending.ListsInterval = 50ms;
  workspace->Sending.DoSendCampaign(false, IncSecond(TDateTime::Now(), 15));
  // The changes below must fall between the start and the planned time, so this stage has to come
  // within 14 of the 15 seconds.
  ASSERT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Waiting; }, 14'000));
  // At its time the table holds four people: Address(7), new, late and mail. late complains and
  // mail unsubscribes, so two are reached. Those deleted get nothing, though they were on the list
  // when the send was planned.
  database.Run("DELETE FROM shop.customers WHERE email <> '" + Address(7) + "'");
  database.Run("INSERT INTO shop.customers VALUES ('new@x.example'),('late@x.example'),"
               "('mail@x.example')");
  UnsubscribeByMail("mail@x.example");
  SayNo("late@x.example", Way::Complaint);
  const std::string complaints = workspace->Folders.Blacklists + ListName::Abuses;
  EXPECT_TRUE(WaitUntil(
      [&] { return ReadFileIfExists(complaints).value_or("").find("late@x.example") != std::string::npos; }, 8'000))
      << "it is heard while the send waits";
  // Killed only after the complaint is in the list, for a dead service can't tell of it.
  service.Kill();
  ask.Answer(Modal::No); // send anyway
  ASSERT_TRUE(WaitUntil([&] { return status.has_value(); }, 60'000));
  EXPECT_EQ(*status, "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::UnorderedElementsAre(Address(7), "new@x.example"));
  EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("latest unsubscribes couldn't be checked")));
  EXPECT_FALSE(campaign().IsDirty()) << "no person has changed anything";
}

TEST_F(SayingNo, WhoHasLeftADatabaseWithOtherColumnsGetsNothingPlanned) {
  database.Run("CREATE TABLE shop.friends (email VARCHAR(40), name VARCHAR(40), newsletter VARCHAR(9))");
  database.Run("INSERT INTO shop.friends VALUES "
               "('ann@x.example','Ann',''),('bob@x.example','Bob',''),('Zoe@x.example','Zoe','')");
  ASSERT_NO_FATAL_FAILURE(Make(3, false, false, UnsubscribeKind::Own));
  ask.Answer(Modal::Yes);
  const std::vector<std::string> columns = {"email", "name", "newsletter"};
  ASSERT_EQ(workspace->Recipients.ReplaceWith(
                *workspace->SqlImports.Import({.Connection = database.Settings(),
                                               .Table = "friends",
                                               .Request = GetRequest(SqlKind::MySql, "friends", columns),
                                               .Refresh = true})),
            3);
  campaign().Content.SetText("Hello {name}");
  std::optional<std::string> status;
  QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
  workspace->Sending.DoSendCampaign(false, IncSecond(TDateTime::Now(), 15));
  ASSERT_TRUE(WaitUntil([&] { return workspace->Sending.Stage() == SendStage::Waiting; }, 14'000))
      << testing::PrintToString(ask.Asked);
  // Four changes while the send waits: Ann leaves, New comes, Zoe's newsletter becomes no, and
  // then that column gets another name, so the stored request no longer fits. Only Bob may get the
  // mail; the other three must stand in the history.
  database.Run("DELETE FROM shop.friends WHERE name = 'Ann'");
  database.Run("INSERT INTO shop.friends VALUES ('new@x.example','New','')");
  database.Run("UPDATE shop.friends SET newsletter = 'no' WHERE name = 'Zoe'");
  database.Run("ALTER TABLE shop.friends CHANGE newsletter wants_newsletter VARCHAR(9)");
  ASSERT_TRUE(WaitUntil([&] { return status.has_value(); }, 60'000));
  EXPECT_EQ(*status, "OK") << testing::PrintToString(ask.Asked);
  EXPECT_THAT(server.Reached(), testing::ElementsAre("bob@x.example"));
  EXPECT_THAT(server.Mails().front().Text, testing::HasSubstr("Hello Bob"));
  const std::string history = campaign().History.ToText();
  for (const char *person : {"\tann@x.example", "\tnew@x.example", "\tZoe@x.example"})
    EXPECT_THAT(history, testing::HasSubstr(person));
  EXPECT_EQ(campaign().Preferences.AutoUpdate.front().Mapping.back().Source, "newsletter") << "a person is still asked";
}

TEST_F(SayingNo, WhoLeavesTheDatabaseWhileThePlatformWaitsGetsNothing) {
  // Returns when the campaign is handed over and not when it has left: the plan for an hour ahead
  // must also end within the 60 seconds.
  const auto plan = [&](int campaign, int seconds) {
    Make(campaign, true, true, UnsubscribeKind::Own);
    workspace->Sending.ListsInterval = 200ms;
    std::optional<std::string> status;
    const auto ended =
        QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
    workspace->Sending.DoSendCampaign(false, IncSecond(TDateTime::Now(), seconds));
    EXPECT_TRUE(WaitUntil([&] { return status.has_value(); }, 60'000));
    QObject::disconnect(ended);
    EXPECT_EQ(status, "OK") << testing::PrintToString(ask.Asked);
  };
  const std::string sessions = disk / "BlacklistPath/Sessions/";
  plan(3, 30);
  // He leaves after the handover, when the platform already has the campaign, so the change has to
  // reach it later.
  database.Run("DELETE FROM shop.customers WHERE email = '" + Address(7) + "'");
  EXPECT_TRUE(WaitUntil([&] { return GetFiles(sessions, "*.txt").empty(); }, 90'000)) << "it is over";
  EXPECT_THAT(server.Reached(),
              testing::AllOf(testing::SizeIs(people - 1), testing::Not(testing::Contains(Address(7)))));

  database.Run("INSERT INTO shop.customers VALUES ('" + Address(7) + "')");
  // An hour ahead, so the session is still open when the program starts again. Address(7) had to
  // be put back first, as Make counts 400 people.
  plan(4, 3600);
  workspace.reset();
  database.Run("DELETE FROM shop.customers WHERE email = '" + Address(8) + "'");
  Start();
  // The new workspace needs the short interval again. Its .out file must name the one person who
  // left while no program was open.
  workspace->Sending.ListsInterval = 200ms;
  ASSERT_TRUE(WaitUntil([&] { return !GetFiles(sessions, "*.out").empty(); }, 30'000)) << "the next start asks, too";
  EXPECT_EQ(ReadFile(GetFiles(sessions, "*.out").front()), Address(8) + "\r\n");
}

TEST_F(SayingNo, WithoutItsServiceACampaignLeavesUntracked) {
  // First with the service, then without it. The mails add up to 400 and then 800, and only the
  // second campaign loses its tracking.
  for (const int number : {1, 2}) {
    ASSERT_NO_FATAL_FAILURE(Make(number, false, false, UnsubscribeKind::Own));
    if (number == 2) {
      service.Kill();
      // A blocklist is missing; some may have said no since; the list again; without tracking.
      for (const int answer : {Modal::Ok, Modal::Yes, Modal::Ok, Modal::Yes}) ask.Answer(answer);
    }
    EXPECT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    EXPECT_EQ(server.Mails().size(), size_t(people * number));
    EXPECT_EQ(campaign().Content.TrackingActive, number == 1);
  }
}

// A day of chance: three programs with lists of their own plan, send, cancel, block and fetch, while their service is killed,
// restored from an older backup and moved to another machine. SEED=number repeats a day, STEPS=500 makes it longer.
#include "deliverability/lists/ListChange.h"
#include "online/HttpClient.h"
#include "online/LocalServers.h"
#include "online/ServiceMemory.h"
#include "peers/Peers.h"
#include "peers/ServiceClient.h"
#include "recipients/Recipients.h"
#include "reports/ResultsDownload.h"
#include "routing/OpenSessions.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "sending/SentFlags.h"
#include "session/TrackingSettings.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/FoldersOnDisk.h"
#include "support/MailServer.h"
#include "support/WaitUntil.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/WhoSaysNo.h"
#include "workspace/Workspace.h"
#include "workspace/sending/ConsoleAsk.h"
#include <condition_variable>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace {

// In the long day these twelve have roles: 0 to 5 may say no, 6 to 10 are those with whose message
// the service dies and who are looked for at the end, and 11 may land on a blocklist.
constexpr int people = 12;
using TClock = std::chrono::steady_clock;

std::string Address(int person) { return "p" + std::to_string(person) + "@x.example"; }

// Redirects aren't followed, so a tracked link that works shows as 302. With a body it is a POST,
// with an empty one a GET.
int Visit(const std::string &url, const std::string &post = "") {
  TRequestHttpParams browser;
  browser.SetAddress(ParseURL(url));
  browser.FollowRedirects = false;
  browser.IsGet = post.empty();
  browser.PostData = post;
  return RequestHttp(browser);
}

/// Notes what it asks, and what of it about the campaign that is open then.
struct TNotingAsk : TConsoleAsk {
  std::string Text;
  std::map<std::string, std::string> About; // by the campaign's name
  const TWorkspace *Workspace = nullptr;
  TAnswer Ask(const TQuestion &question) override {
    Text += question.text + "\n";
    if (Workspace) About[Workspace->Campaign.Name()] += question.text + "\n";
    // Cancelling ends a send that lacks the latest unsubscribes before a message leaves, which the
    // first test counts on. Other questions get the answer of TConsoleAsk.
    if (question.text.find("have told it yet") != std::string::npos) return {.button = Modal::Cancel};
    return TConsoleAsk::Ask(question);
  }
};

// One computer with its program. The workspace is declared last, so it goes before the folder,
// settings and dialogs it was built on. It is optional so that a test can close the program and
// keep its disk.
struct TOffice {
  TTemporaryFolder disk;
  TSettings settings{disk / "settings"};
  TNotingAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> w;

  explicit TOffice(const TServicePeer &service) {
    StoreFolders(settings, disk);
    service.LetIn(disk / "data/");
    w.emplace(settings, ask, dialogs);
    ask.Workspace = &*w;
    w->Program.CheckList = 0;
    w->Sending.RetryPause = w->Sending.ConfirmPause = std::chrono::milliseconds(20);
    w->Sending.ListsInterval = std::chrono::milliseconds(200);
    EXPECT_TRUE(w->CheckWorkFolders());
    Speak();
  }
  /// What was lost may be planned again at once.
  void Rest() {
    EXPECT_TRUE(WaitUntil([&] { return w->Sending.Stage() == SendStage::Idle; })) << ask.Text;
  }
  /// With the service, until it knows again what this program knows.
  void Speak() {
    // Nothing is judged while a job runs. Afterwards the service's mark on this disk must equal
    // the one the account holds and not be empty; else another job starts, until the wait runs
    // out.
    TJobHandle account = w->Tracking.CheckRegister({});
    EXPECT_TRUE(WaitUntil([&] {
      if (account.Running()) return false;
      if (!w->Account.Life.empty() && TServiceMemory(disk / "data/").Mark() == w->Account.Life) return true;
      account = w->Tracking.CheckRegister({}); // being told may give it another mark
      return false;
    })) << "the service isn't told";
  }
};

// What the test itself knows of a campaign. Its index in campaigns is the number in its name:
// campaigns[3] is C3, and got uses the same 3.
struct TSent {
  TOffice *office;
  std::string folder, service; // its id there
  // clicks are those that were answered with 302, counted the sum of what was downloaded. A
  // restore may lose clicks, so counted may stay behind, but must not get ahead.
  int link = 0, clicks = 0, counted = 0;
  bool isPlanned = false, isCancelled = false;
};

// Puts a service, a mail server and several offices into one test. The mail server's callback is
// the judge: it fails the test when a message comes twice or reaches somebody in saidNo. Kill and
// the callback meet over awaited, hasCome and isTaken, so that the service dies in the middle of a
// delivery. The fields below the mutex are shared with the callback and need the lock.
class RestoredDay : public testing::Test {
protected:
  RestoredDay() {
    SetLanguage("us");
    LoadLanguage();
    SwitchOffServices(services);
    WorkWith(service);
    // It has to run on another thread than the test, as it blocks here until Kill clears awaited.
    // The wait gives the mutex back meanwhile, or Kill could not go on.
    server.OnMessage = [this](const TMailServer::TMail &mail) {
      std::unique_lock lock(mutex);
      if (mail.Recipients.front() == awaited) {
        hasCome = true;
        changed.notify_all();
        changed.wait(lock, [&] { return awaited.empty(); });
        // Left before anything is noted: a message that wasn't taken isn't in got, so sending it
        // again is no duplicate.
        if (!isTaken) return "-";
      }
      // Nine characters on stands the C, and the number begins after it: "Subject: C12" gives 12,
      // as stoi stops at the line's end.
      const size_t at = mail.Text.find("Subject: C") + 9;
      const int campaign = std::stoi(mail.Text.substr(at + 1));
      for (const std::string &address : mail.Recipients) {
        EXPECT_TRUE(got.emplace(campaign, address).second) << address << " gets C" << campaign << " twice";
        EXPECT_FALSE(saidNo.contains(address)) << address << " gets C" << campaign << " and has said no";
        latest[address] = mail.Text;
      }
      return "";
    };
  }
  // The addresses hold for the whole process, so those of a fresh TCheats replace them before the
  // next test.
  ~RestoredDay() override { TCheats().ApplyCheatsHosts(); }

  /// On all computers.
  void WorkWith(const TServicePeer &used) {
    services.Addresses["~qvservice"] = used.ProgramsUrl() + "/qv/account";
    services.Addresses["~qvserviceUpdate"] = used.ProgramsUrl() + "/qv/statistics";
    services.Addresses["~qvserviceNewSession"] = used.ProgramsUrl() + "/qv/session";
    services.Addresses["~unsubscribed"] = used.ProgramsUrl() + "/qv/unsubscribed";
    services.Addresses["~abuseswebservice"] = used.ProgramsUrl() + "/qv/abuses?account=%s&after=%s";
    services.Addresses["~getRoutingServerDate"] = used.ProgramsUrl() + "/qv/date";
    services.ApplyCheatsHosts();
    TLocalServers::AllowInTests(used.RecipientsUrl());
  }
  // The number is the size of the list before the campaign is added, so name and index agree. A
  // failed assertion leaves early and adds nothing, and callers must check for it.
  void Send(TOffice &office, bool isPlanned) {
    office.Rest();
    TWorkspace &w = *office.w;
    const std::string name = "C" + std::to_string(campaigns.size());
    TSent sent{&office, w.Folders.Campaigns + name + "/"};
    ASSERT_TRUE(w.Campaigns.NewCampaign(sent.folder));
    std::string text = "Email\r\n";
    for (int i = 0; i < people; ++i) text += Address(i) + "\r\n";
    w.Recipients.ImportText(text);
    w.Campaign.Content.SetSource("<p><a href='http://127.0.0.1:9/offer'>offer</a></p>");
    w.Campaign.Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = true;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = name;
    });
    w.Campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
      preferences.PauseCount = 0;
      preferences.Routing.Use = isPlanned;
    });
    TTrackingSettings(w).SetTrackingUSBKind(UnsubscribeKind::Service);
    std::optional<std::string> status;
    // The handler writes into the local status, so it is disconnected before this function
    // returns.
    const auto ended =
        QObject::connect(&w.Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
    // Planned means 4 to 11 seconds ahead, from 4 + 0 to 4 + 7; an empty time sends at once. The
    // 14 seconds at the end of the day outlast them all.
    w.Sending.DoSendCampaign(false, isPlanned ? IncSecond(TDateTime::Now(), 4 + Chance(8)) : TDateTime());
    EXPECT_TRUE(WaitUntil([&] { return status.has_value(); }));
    QObject::disconnect(ended);
    EXPECT_EQ(status, "OK") << office.ask.Text;
    ASSERT_TRUE(w.Campaigns.SaveCampaign());
    sent.isPlanned = isPlanned;
    sent.service = w.Campaign.Preferences.Tracking.Id;
    if (const TTrackedLink *link = w.Campaign.Content.Links.Find("http://127.0.0.1:9/offer")) sent.link = link->LinkId;
    campaigns.push_back(sent);
  }
  // A failed load leaves only this function. Fetch and Cancel wrap the call for that reason, or
  // they would go on with the wrong campaign.
  void Open(TSent &sent) {
    sent.office->Rest();
    ASSERT_TRUE(sent.office->w->Campaigns.LoadCampaign(sent.folder)) << sent.folder;
    WaitUntil([] { return false; }, 300); // what it is told of its sessions
    sent.office->Rest();
  }
  void Fetch(TSent &sent) {
    ASSERT_NO_FATAL_FAILURE(Open(sent));
    TWorkspace &w = *sent.office->w;
    std::optional<TDownloadTrackingResult> result;
    const TJobHandle job = StartDownloadTrackingResults(w.Jobs, DownloadOfOpenCampaign(w, w.Tracking),
                                                        {.OnEnd = [&](const auto &ended) { result = ended; }});
    ASSERT_TRUE(WaitUntil([&] { return result.has_value(); }));
    // Downloads are added up, so a click may be in one of them only. With two clicks, downloads of
    // 1 and 1 make 2 and pass; another 1 makes 3 and fails.
    sent.counted += result->Counters.Clicks;
    EXPECT_LE(sent.counted, sent.clicks) << sent.folder << ": a click counts twice";
  }
  int Click(const TSent &sent, int person) const {
    return Visit(service.RecipientsUrl() + "/qv/ev?3&" + sent.service + "&" + std::to_string(sent.link) + "&" +
                 HTTPEncode(lowercaseStringToMd5(Address(person)), true));
  }
  // Gives up quietly when no session shows within two seconds or it can't be cancelled.
  // isCancelled is set only once the state is Stopped, so a cancel that came too late leaves the
  // campaign to the final check.
  void Cancel(TSent &sent) {
    ASSERT_NO_FATAL_FAILURE(Open(sent));
    TRoutingSessions &sessions = sent.office->w->RoutingSessions;
    sessions.Ask();
    WaitUntil([&] { return !sessions.Items().empty(); }, 2000);
    if (sessions.Items().empty() || sessions.Items().front().CancelUrl().empty()) return;
    Visit(sessions.Items().front().CancelUrl(), "x");
    sent.isCancelled = WaitUntil(
        [&] {
          sessions.Ask();
          return sessions.Items().front().State == RoutingState::Stopped;
        },
        5000);
  }
  bool Unsubscribe(int person) {
    std::string mail;
    {
      // The lock ends before the request, since the mail server's callback needs the same mutex.
      // Somebody without mail has an empty text here, and the answer is false.
      const std::lock_guard lock(mutex);
      mail = latest[Address(person)];
    }
    const size_t begin = mail.find("List-Unsubscribe: <http");
    if (begin == mail.npos) return false;
    // The address begins after the 19 characters of "List-Unsubscribe: <". A long header is
    // folded, and each fold, a line break and a space, is taken out before the visit.
    const std::string url = mail.substr(begin + 19, mail.find('>', begin) - begin - 19);
    return Visit(Replace(url, "\r\n ", ""), "List-Unsubscribe=One-Click") == 200;
  }
  /// Nobody may write to him once a program has heard it.
  void SayNo(int person) {
    // He is marked only after a fetch, as until then messages to him are allowed. One campaign at
    // least must exist, for it is chosen by chance.
    if (!Unsubscribe(person)) return;
    Fetch(campaigns[static_cast<size_t>(Chance(static_cast<int>(campaigns.size())))]);
    const std::lock_guard lock(mutex);
    saidNo.insert(Address(person));
  }
  /// While the mail server has a message and hasn't answered, if one comes soon. It takes it or not: the service can't know.
  void Kill() {
    // After the wait the mutex stays held until the function returns, so the callback can't answer
    // the service before it is dead. Clearing awaited frees the callback, which then reads
    // isTaken. If no message comes in five seconds, the service is killed all the same.
    std::unique_lock lock(mutex);
    isTaken = Chance(2) == 0;
    hasCome = false;
    // One of 6 to 10. The others may have said no or be blocked, and their message might not come.
    awaited = Address(people / 2 + Chance(people / 2 - 1));
    changed.wait_for(lock, std::chrono::seconds(5), [&] { return hasCome; });
    std::printf("killed %s\n", !hasCome ? "while nothing left" : isTaken ? "after a message" : "with a message");
    service.Kill();
    awaited.clear();
    changed.notify_all();
  }
  void Restore() {
    Kill();
    service.Restore(backup);
    // The backup may be older than a campaign, so the programs speak first; only then must the
    // links work again.
    for (const auto &office : offices) office->Speak();
    for (TSent &sent : campaigns)
      if (!sent.isPlanned) {
        EXPECT_EQ(Click(sent, 0), 302) << sent.folder << ": a dead link";
        ++sent.clicks;
      }
  }
  /// Its owner was told that he must say whether it leaves.
  static bool Waits(const TOffice &office, const std::string &campaign) {
    // Only the last such question counts. The name is sought with the brackets around it, so that
    // C1 isn't found in C12.
    const size_t asked = office.ask.Text.rfind("wait for your answer");
    return asked != std::string::npos && office.ask.Text.find(">" + campaign + "<", asked) != std::string::npos;
  }
  /// How many people the service knows to have the open campaign of the first office.
  int ReachedByFirst() const {
    const std::string question = "/qv/account?KindOfRequest=2&record=" + offices[0]->w->Campaign.Id,
                      answer = DecodeURLBase64(::Ask(service, question), false);
    const size_t at = answer.find("|RecordPeople=");
    return at == answer.npos ? 0 : std::stoi(answer.substr(at + 14));
  }
  // From 0 to below - 1, and below must be at least 1. All chance comes from one generator: one
  // more draw anywhere changes the rest of the day for the same seed.
  int Chance(int below) { return std::uniform_int_distribution(0, below - 1)(chance); }

  static int Number(const char *name, int otherwise) {
    const char *text = std::getenv(name);
    return text ? std::stoi(text) : otherwise;
  }
  // The order of these fields counts: chance is built from seed, service takes the port of server,
  // and backup lies in folder.
  const int seed = Number("SEED", 17179), steps = Number("STEPS", 12);
  std::mt19937 chance{static_cast<unsigned>(seed)};
  TCheats services;
  TMailServer server;
  TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(server.Port()) + "\nRetrySeconds=1"};
  TTemporaryFolder folder;
  const std::string backup = folder / "service.zip";
  // Held by pointer, so that an office stays in place when the vector grows: TSent keeps its
  // address.
  std::vector<std::unique_ptr<TOffice>> offices;
  std::vector<TSent> campaigns;
  std::mutex mutex; // what follows
  std::condition_variable changed;
  std::string awaited; // the service dies with the message to this address
  bool hasCome = false, isTaken = false;
  std::set<std::pair<int, std::string>> got;
  std::set<std::string> saidNo;
  std::map<std::string, std::string> latest;
};

/// Whoever sends has lists of his own, and the service was restored without what a colleague's program has heard.
TEST_F(RestoredDay, WhatOneProgramHasHeardHoldsForAll) {
  for (int i = 0; i < 2; ++i) offices.push_back(std::make_unique<TOffice>(service));
  TOffice &ann = *offices[0], &ben = *offices[1];
  ASSERT_NO_FATAL_FAILURE(Send(ann, false));
  // Taken between the send and the no: the restored service knows the campaign, but not that
  // person 1 unsubscribed.
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  SayNo(1);
  service.Kill();
  service.Restore(backup);
  // Nobody calls Speak here, so a changed mark shows that the open programs noticed the restore by
  // themselves.
  const std::string before = TServiceMemory(ann.disk / "data/").Mark();
  EXPECT_TRUE(WaitUntil([&] { return TServiceMemory(ann.disk / "data/").Mark() != before; })) << "nobody uses it";
  ASSERT_NO_FATAL_FAILURE(Send(ben, false));
  EXPECT_TRUE(got.contains({1, Address(2)}));

  ASSERT_EQ(service.Run("--backup " + backup), 0);
  SayNo(2);
  ann.w.reset(); // she goes home
  service.Kill();
  service.Restore(backup);
  ben.Speak();
  ben.w->Sending.DoSendCampaign(false, {});
  const auto isAsked = [&] { return ben.ask.Text.find("have told it yet who unsubscribed") != std::string::npos; };
  EXPECT_TRUE(WaitUntil(isAsked));
  // The cancelled send must be over and its question wiped, or isAsked would be true at once for
  // the planned one.
  ben.Rest();
  ben.ask.Text.clear();
  TrackingAndEmailsDBClear(ben.w->Campaign);
  ben.w->Campaign.Content.SetText("Other news");
  ben.w->Sending.DoSendCampaign(false, IncSecond(TDateTime::Now(), 2));
  EXPECT_TRUE(WaitUntil(isAsked)) << "at its time a planned one asks as well";
  // 12 messages of the first campaign and 11 of the second, without person 1, make 23; the two
  // sends that asked added none.
  EXPECT_EQ(got.size(), 2 * people - 1u);
}

/// Else a colleague's copy of the campaign would write to the same people again.
TEST_F(RestoredDay, WhoHasTheMessagesOfSinceTheBackupIsToldAgain) {
  offices.push_back(std::make_unique<TOffice>(service));
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  ASSERT_NO_FATAL_FAILURE(Send(*offices[0], false));
  EXPECT_TRUE(WaitUntil([&] { return ReachedByFirst() == people; }));
  service.Kill();
  // Nothing written since the backup may survive, or the count of 0 wouldn't hold.
  std::filesystem::remove_all(service.Data());
  service.Restore(backup);
  EXPECT_EQ(ReachedByFirst(), 0);
  offices[0]->Speak();
  EXPECT_EQ(ReachedByFirst(), people);
}

/// The program's network failed at that moment, or it was closed.
TEST_F(RestoredDay, SoIsASendWhoseReportGotLost) {
  services.Addresses["~qvserviceNewSession"] = "http://127.0.0.1:9/";
  services.ApplyCheatsHosts();
  offices.push_back(std::make_unique<TOffice>(service));
  ASSERT_NO_FATAL_FAILURE(Send(*offices[0], false));
  EXPECT_TRUE(WaitUntil([&] { return ReachedByFirst() == people; }));
}

/// Agencies move a computer from one customer's service to another's, and back.
TEST_F(RestoredDay, AnotherServiceIsToldNothingOfThisOne) {
  const TServicePeer other;
  offices.push_back(std::make_unique<TOffice>(service));
  TOffice &ann = *offices[0];
  const auto move = [&](const TServicePeer &to) {
    WorkWith(to);
    to.LetIn(ann.disk / "data/");
    ann.Speak();
  };
  const auto knows = [](const TServicePeer &asked, int person) {
    return ::Ask(asked, "/qv/unsubscribed", "*\t0\r\n").find(lowercaseStringToMd5(Address(person))) !=
           std::string::npos;
  };
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  ASSERT_NO_FATAL_FAILURE(Send(ann, false));
  SayNo(1);
  ASSERT_TRUE(knows(service, 1));
  const TOpenSessions sessions(ann.w->Folders.Blacklists);
  sessions.Add({.Id = "1-5", .Start = std::time(nullptr) + 3600, .Campaign = "Planned"}, {Address(1)});
  move(other);
  EXPECT_EQ(sessions.Items().size(), 1U) << "it isn't lost, and must not be planned again";
  sessions.Delete("1-5");
  EXPECT_FALSE(knows(other, 1)) << "he may want the messages of that company";
  EXPECT_EQ(Visit(other.RecipientsUrl() + "/qv/ev?3&" + campaigns[0].service + "&" + std::to_string(campaigns[0].link)),
            404);

  const std::string no = std::to_string(std::time(nullptr)) + "\t" + lowercaseStringToMd5(Address(2)) + "\t1-x\r\n";
  ::Ask(other, "/qv/told", "no\t" + no);
  const auto hasHeard = [&] {
    return ReadFileIfExists(ann.w->Folders.Blacklists + "SaidNo.txt").value_or("").find(no) != std::string::npos;
  };
  {
    const THearing hearing(*ann.w, std::chrono::milliseconds(100));
    EXPECT_TRUE(WaitUntil(hasHeard));
  }
  service.Kill();
  // This backup is from before anybody said no. Person 1 can come back only from ann's disk.
  // Person 2, heard from the other service, is on that disk too, but must stay out.
  service.Restore(backup);
  ASSERT_FALSE(knows(service, 1));
  move(service);
  EXPECT_TRUE(knows(service, 1)) << "it hears again what it has lost";
  EXPECT_FALSE(knows(service, 2));
}

TEST_F(RestoredDay, AProgramThatIsOnlyOpenHearsWhoSaysNo) {
  offices.push_back(std::make_unique<TOffice>(service));
  TOffice &ann = *offices[0];
  ASSERT_NO_FATAL_FAILURE(Send(ann, false));
  const THearing hearing(*ann.w, std::chrono::milliseconds(100));
  ASSERT_TRUE(Unsubscribe(1));
  const std::string list = ann.w->Folders.Blacklists + ListName::DefaultEmails;
  EXPECT_TRUE(WaitUntil([&] { return ReadFileIfExists(list).value_or("").find(Address(1)) != std::string::npos; }));
}

TEST_F(RestoredDay, NobodyGetsAMessageTwiceNorAfterSayingNo) {
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  for (int i = 0; i < 3; ++i) offices.push_back(std::make_unique<TOffice>(service));
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  // The reference lasts until the next Send, which may move the elements.
  const auto any = [&]() -> TSent & {
    return campaigns[static_cast<size_t>(Chance(static_cast<int>(campaigns.size())))];
  };
  ASSERT_NO_FATAL_FAILURE(Send(*offices[0], false));
  for (int step = 0; step < steps; ++step) {
    TOffice &office = *offices[static_cast<size_t>(Chance(3))];
    // Twice each in a short day, at least.
    const int event = step % 6 == 5 ? step / 6 % 3 : -1, act = Chance(7);
    std::printf("step %d: event %d, act %d\n", step, event, act);
    if (event == 0) Restore();
    else if (event == 1) Kill(), service.Start();
    else if (event == 2) { // another machine gets all of it
      ASSERT_EQ(service.Run("--backup " + backup), 0);
      Restore();
    } else if (act < 2) Send(office, true);
    else if (act == 2) Send(office, false);
    else if (act == 3) Cancel(any());
    else if (act == 4) SayNo(Chance(people / 2));
    else if (act == 5) AddToBlacklist(office.w->Folders.Blacklists + ListName::DefaultEmails, {Address(people - 1)});
    else if (TSent &sent = any(); Click(sent, 1) == 302) ++sent.clicks, Fetch(sent);
    // A fatal failure in a helper ends only that helper, so the day is stopped here.
    if (HasFatalFailure()) return;
  }
  for (const auto &office : offices) office->Speak();
  WaitUntil([] { return false; }, 14'000); // all times have passed
  for (size_t i = 0; i < campaigns.size(); ++i) {
    TSent &sent = campaigns[i];
    ASSERT_NO_FATAL_FAILURE(Open(sent));
    if (sent.isPlanned) sent.office->w->RoutingSessions.Ask();
    const std::string name = "C" + std::to_string(i);
    const auto unheard = [&] { // nobody of them says no
      const std::string about = sent.office->ask.About[name];
      std::vector<std::string> unnamed;
      // Such a campaign may leave people out without naming them: it was cancelled, the service no
      // longer knows it, the list of names was cut off with dots, or its owner still has to
      // answer.
      if (sent.isCancelled || about.find("no longer knows it") != about.npos || about.find("\t...") != about.npos ||
          Waits(*sent.office, name))
        return unnamed;
      const std::lock_guard lock(mutex);
      // These five never say no and aren't blocked, so each must have got the campaign or be named
      // in a question about it. Who is neither is returned.
      for (int person = people / 2; person < people - 1; ++person)
        if (!got.contains({static_cast<int>(i), Address(person)}) && about.find(Address(person)) == about.npos)
          unnamed.push_back(Address(person));
      return unnamed;
    };
    EXPECT_TRUE(WaitUntil([&] { return unheard().empty(); }))
        << "nobody hears that these have no " << name << ": " << testing::PrintToString(unheard());
  }
}

} // namespace

// The jobs of a start one after the other, without a window, against real servers and silent ones.
#include "launch/LaunchActions.h"
#include "base/Files.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/Blacklists.h"
#include "deliverability/PopSites.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "launch/ListBackups.h"
#include "launch/RestoreBackup.h"
#include "online/HttpClient.h"
#include "online/TrackingActions.h"
#include "peers/RawServer.h"
#include "peers/ServiceClient.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/MessageProofs.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/ScriptedAsk.h"
#include "support/ScriptedServer.h"
#include "support/WaitUntil.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <QElapsedTimer>
#include <QTimer>
#include <filesystem>
#include <gmock/gmock.h>
#include <thread>

using namespace testing;

// Gives each test a workspace of its own on a temporary disk. A test points the services to its
// own servers, makes campaigns and calls Run, which goes through one whole start and returns its
// log.
class Launch : public Test {
protected:
  Launch() : settings(disk / "settings") {
    // Comes before the workspace is made, which is why that is an optional and not built with the
    // other members.
    for (const char *variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) setenv(variable, disk.Path().c_str(), 1);
    SetLanguage("us");
    EXPECT_TRUE(LoadLanguage());
    settings.Write("\\Paths", "AppData", disk / "data/");
    workspace.emplace(settings, ask, dialogs);
    EXPECT_TRUE(workspace->CheckWorkFolders());
  }
  // Applies an object without any addresses, so that the next test doesn't reach the servers of
  // this one.
  ~Launch() override { TCheats().ApplyCheatsHosts(); }

  // Sends account, statistics and complaints to one server; the two %s are left for the program to
  // fill in.
  void LetServiceBe(const std::string &address) {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = address + "/qv/account";
    cheats.Addresses["~qvserviceUpdate"] = address + "/qv/statistics";
    cheats.Addresses["~abuseswebservice"] = address + "/qv/abuses?account=%s&after=%s";
    cheats.ApplyCheatsHosts();
  }
  /// Of a message that went to "r2".
  std::string ProvenId() const {
    // The proof is made with the key that belongs to the lists folder, so a mail with this id
    // counts as an answer to a message of this installation. It ends with a line break, ready to
    // be put among headers.
    return WithProof(GetFullMessageID("", 10), CompanyKey(workspace->Folders.Blacklists),
                     lowercaseStringToMd5("r2@example.com")) +
           "\r\n";
  }
  void Set(const std::function<void(TOptions &)> &edit) {
    workspace->Options.Change(workspace->Folders.ApplicationData(), edit);
  }
  // Makes a campaign with two recipients and gives its folder with a slash at the end. The
  // preferences decide whether it has tracking, routing or an id; without them it counts as not
  // sent.
  std::string Make(const std::string &name, const std::string &preferences = "") {
    const std::string folder = workspace->Folders.Campaigns + name + "/";
    for (const char *part : {"Html/", "Tracking/", "Recipients/"}) ForcePath(folder + part);
    WriteFile(folder + CampaignFile::Html, "<p>" + name);
    WriteFile(folder + CampaignFile::Preferences, preferences);
    WriteFile(folder + CampaignFile::Recipients, "Email\r\nr1@example.com\r\nr2@example.com\r\n");
    WriteFile(folder + CampaignFile::RecipientColumns,
              "#TABDEF\t1\t9\t5\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\n#END\r\n");
    return folder;
  }
  /// Gives all lines.
  std::string Run(const std::optional<TTrackingAnswer> &account = TTrackingAnswer{TrackingResult::Done}) {
    TLaunchLog log;
    TLaunchActions actions(*workspace, log, {});
    bool ended = false;
    // Connected before Start, so that no signal is missed.
    QObject::connect(&actions, &TLaunchActions::Ended, [&] { ended = true; });
    QObject::connect(&actions, &TLaunchActions::Changed, [&](LaunchPart part, LaunchState state) {
      // Writes the number of the part, with "!" when it is done: "0 0! " means that part 0 began
      // and ended.
      order += std::to_string(static_cast<int>(part)) + (state == LaunchState::Done ? "! " : " ");
    });
    // With nullopt the actions are started without an answer about the account.
    if (account) actions.AccountAnswered(*account);
    time.start();
    actions.Start();
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    milliseconds = time.elapsed();
    // Single line feeds and one more at the end let the tests look for "\n" after any line, the
    // last one included.
    return Replace(log.Text(), "\r\n", "\n") + "\n";
  }
  // Gives the lines from one heading up to the next. If the second heading doesn't follow, the
  // rest of the text is returned; the first one has to be there.
  static std::string Between(const std::string &text, const char *from, const char *to) {
    const size_t begin = text.find(Loc(from)), end = text.find(Loc(to), begin);
    return text.substr(begin, end - begin);
  }

  TTemporaryFolder disk;
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> workspace;
  std::string order;
  QElapsedTimer time;
  qint64 milliseconds = 0;
};

TEST_F(Launch, AMorningBringsWhatHappenedSince) {
  const TServicePeer service;
  service.LetIn(workspace->Folders.ApplicationData());
  LetServiceBe(service.ProgramsUrl());
  for (int i = 1; i <= 3; ++i) {
    const std::string id = CreateCampaign(service);
    SaveLinks(service, {{id, 1, "http://example.com/"}});
    // Campaign 1 gets one visit, campaign 2 two and campaign 3 three, so their results differ.
    for (int visits = 0; visits < i; ++visits) {
      TRequestHttpParams params;
      params.SetAddress(ParseURL(service.RecipientsUrl()));
      params.Path = HitPath(id, visits == 0 ? -1 : 1, 1 + visits % 2);
      // The link leads to example.com; the hit counts without going there, and the test stays on
      // this machine.
      params.FollowRedirects = false;
      RequestHttp(params);
    }
    Make("Campaign " + std::to_string(i), "[Tracking]\r\nIDCMP=" + id + "\r\n");
  }
  Make("Not sent");
  const TPopPeer mail;
  // The first mail is a bounce that quotes the id of the message, the second a reply that names it
  // in In-Reply-To. Both are about r2, so one address shows up as a bounce and as unsubscribed.
  mail.AddMail("1", "From: MAILER-DAEMON@x.example\r\nTo: me@firm.example\r\n"
                    "Subject: Undelivered Mail Returned to Sender\r\n\r\n"
                    "<r2@example.com>: host mx.example.com said: 550 5.1.1 User unknown\r\nMessage-ID: " +
                        ProvenId());
  mail.AddMail("2", "From: r2@example.com\r\nTo: me@firm.example\r\nSubject: unsubscribe\r\nIn-Reply-To: " +
                        ProvenId() + "\r\n");
  TPOPSites sites;
  TPOPSite &site = sites.AddSite();
  site.NickName = "Office & home";
  site.HostName = "127.0.0.1";
  site.HostPort = static_cast<uint16_t>(mail.Port());
  site.UserName = "me";
  site.SetClearPassword("secret");
  sites.Save(workspace->Folders.ApplicationData() + TPOPSites::FileName);

  const std::string first = Run();
  // The six parts run strictly one after the other; part 2 reports twice before it is done.
  EXPECT_EQ(order, "0 0! 1 1! 2 2 2! 3 3! 4 4! 5 5! ");
  EXPECT_THAT(Between(first, "qsLaunchActionDownloadTracking", "qsLaunchActionBounces"),
              AllOf(HasSubstr("Campaign 1\n     >1 new hit, 0 unsub"), HasSubstr("Campaign 2\n     >"),
                    HasSubstr("Not sent\n     >" + Loc("qsLaunchTracking"))))
      << first;
  EXPECT_THAT(first, HasSubstr("  Office & home\n     >" + Loc("qsBounceReportOneLaunch") +
                               "\n     >Unsubscribed by email: 1 (added to blocklists: "))
      << first;
  EXPECT_THAT(first, HasSubstr(") r2@example.com\n")) << first;
  for (int i = 1; i <= 3; ++i)
    EXPECT_TRUE(FileExists(workspace->Folders.Campaigns + "Campaign " + std::to_string(i) + "/Tracking/Results.txt"));
  EXPECT_THAT(ReadFile(workspace->Folders.Blacklists + ListName::Bounces), HasSubstr("r2@example.com"));

  // The hits are already in the campaigns, so a second start must not count them again.
  const std::string second = Run();
  EXPECT_THAT(second, Not(HasSubstr("new hit"))) << second;
  EXPECT_LT(milliseconds, 2500) << "with nothing to fetch, on a busy machine";
  RecordProperty("milliseconds", static_cast<int>(milliseconds));
}

/// "To: customers@firm.example" stands in each message: its mails come back with that address, too.
TEST_F(Launch, WhoCouldntBeReachedIsBlockedAndNotTheAddressThatAllMessagesHave) {
  // Nothing normally listens on port 1, so requests fail at once and don't hold up the test.
  LetServiceBe("http://127.0.0.1:1");
  Make("Campaign");
  const TPopPeer mail;
  mail.AddMail("1", "From: MAILER-DAEMON@x.example\r\nTo: <me@bounces.firm.example>\r\n"
                    "Subject: Undelivered Mail Returned to Sender\r\nContent-Type: multipart/report; boundary=b\r\n\r\n"
                    "--b\r\nContent-Type: text/plain\r\n\r\nFailed.\r\n"
                    "--b\r\nContent-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; x.example\r\n\r\n"
                    "Final-Recipient: rfc822; r2@example.com\r\nAction: failed\r\n"
                    "--b\r\nContent-Type: message/rfc822\r\n\r\nMessage-ID: " +
                        ProvenId() + "To: customers@firm.example\r\n\r\nHi\r\n--b--\r\n");
  TPOPSites sites;
  TPOPSite &site = sites.AddSite();
  site.HostName = "127.0.0.1";
  site.HostPort = static_cast<uint16_t>(mail.Port());
  site.UserName = "me";
  site.SetClearPassword("secret");
  sites.Save(workspace->Folders.ApplicationData() + TPOPSites::FileName);
  Run();
  EXPECT_THAT(ReadFile(workspace->Folders.Blacklists + ListName::Bounces),
              AllOf(HasSubstr("r2@example.com"), Not(HasSubstr("firm.example"))));
}

TEST_F(Launch, ASilentServiceIsWaitedForOnce) {
  // Takes the request and never answers, so only the timeout ends the wait.
  TRawServer silent([](TRawServer::TConnection &connection, const std::string &) { connection.WaitForEnd(); });
  LetServiceBe("http://127.0.0.1:" + std::to_string(silent.Port()));
  // Each wait takes 700 ms. Ten of the 40 campaigns may stay, so 30 are to be archived although
  // nothing answers.
  Set([](TOptions &options) {
    options.TimeOut_Com = 700;
    options.AutoSaveNbCampaigns = 10;
  });
  // Each campaign has tracking and routing. Waiting for each would take at least 40 x 0.7 = 28
  // seconds.
  for (int i = 0; i < 40; ++i)
    Make("C" + std::to_string(i), "[Tracking]\r\nIDCMP=c" + std::to_string(i) +
                                      "\r\n[Routing]\r\nUseRouting=1\r\nIDs=r" + std::to_string(i) + "\r\n");
  // Reads a line but sends no greeting, while a POP client waits for the server to speak first.
  TScriptedServer silentMail([](TScriptedServer::TConnection &connection, int) { connection.ReadLine(); });
  TPOPSites sites;
  // Three sites on the same host and port: after the first has failed, the others must not try
  // again.
  for (int i = 0; i < 3; ++i) {
    TPOPSite &site = sites.AddSite();
    site.HostName = "127.0.0.1";
    site.HostPort = static_cast<uint16_t>(silentMail.Port());
    site.TimeOut = 700;
  }
  sites.Save(workspace->Folders.ApplicationData() + TPOPSites::FileName);
  // Blocks the interface thread for longer than two timeouts, so the outcome must not depend on
  // how quickly it gets its turn.
  QTimer::singleShot(0, [] { std::this_thread::sleep_for(std::chrono::seconds(2)); }); // a busy machine
  const std::string lines = Run(std::nullopt);
  EXPECT_EQ(silent.Requests().size(), 1u);
  // One connection for three sites, though each of them has its own line about the failure, as
  // counted below.
  EXPECT_EQ(silentMail.Connections(), 1);
  EXPECT_THAT(order, EndsWith("4 4! 5 5! "));
  const auto count = [&](const std::string &text) {
    size_t times = 0;
    // Goes on one character after each find and ends when find gives npos.
    for (size_t at = 0; (at = lines.find(text, at)) != std::string::npos; ++at) ++times;
    return times;
  };
  EXPECT_EQ(count(Loc("qsNetErrorTimeout")), 3u)
      << "once for the results and the bounces of all campaigns, and the complaints" << lines;
  EXPECT_EQ(count(LocFormat("qsPopNoConnection", "127.0.0.1", static_cast<unsigned>(silentMail.Port()))), 3u) << lines;
  // 40 campaigns less the 10 that may stay.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(workspace->Folders.Archives), {}), 30);
  RecordProperty("milliseconds", static_cast<int>(milliseconds));
}

TEST_F(Launch, ThePlatformTellsOfBouncesAndComplaints) {
  // One server plays both roles: it gives two bounces when asked for them, and otherwise the list
  // of complaints, with one that names session r2.
  TRawServer platform([](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(TRawServer::Ok(request.find("getallbounces") != std::string::npos
                                       ? "a@x.example\t550\r\nb@x.example\t452\r\n"
                                       : "7\r\nc@x.example\tr2\t20260102\t2\r\n"));
  });
  LetServiceBe("http://127.0.0.1:" + std::to_string(platform.Port()));
  // Leaves out the tracking results, so the lines are about bounces and complaints.
  Set([](TOptions &options) { options.OnLaunchDNLTracking = false; });
  // This campaign has two sessions and already counts 3 bounces.
  const std::string routed =
      Make("Routed", "[Others]\r\nCampaignID=C1\r\n[Routing]\r\nUseRouting=1\r\nIDs=r1;r2\r\nNbBounces=3\r\n");
  Make("By ourselves", "[Others]\r\nCampaignID=C2\r\n");
  EXPECT_THAT(Run(), HasSubstr("Routed\n     >" + Loc("qsLaunchBouncesNoRouting"))) << "the account has no platform";
  // Set after the first run, which had to report that the account has no routing.
  workspace->Account.RoutServers = "127.0.0.1:" + std::to_string(platform.Port());
  workspace->Account.RoutID = "me";
  const std::string lines = Run();
  EXPECT_THAT(lines, AllOf(HasSubstr("Routed\n     >2 bounces\n"),
                           HasSubstr("By ourselves\n     >" + Loc("qsLaunchBouncesRouting")),
                           HasSubstr("     >" + Loc("qsAbusesReportOneLaunch"))));
  // The 3 bounces from before and the 2 new ones.
  EXPECT_THAT(ReadFile(routed + "Preferences.ini"), HasSubstr("NbBounces=5"));
  // The complaint only knows session r2. It belongs to the campaign with "IDs=r1;r2", so the list
  // gets that campaign's id, C1.
  EXPECT_THAT(ReadFile(workspace->Folders.Blacklists + ListName::Abuses), HasSubstr("c@x.example\tC1\t"))
      << "the campaign that had this session";
}

TEST_F(Launch, WhoHasNoServiceMissesNothing) {
  LetServiceBe("http://127.0.0.1:1");
  Make("Campaign");
  // A refused account is no failure of the start: the log must end as finished, without the line
  // about failures.
  const TTrackingAnswer refused{TrackingResult::Failed, 0, "refused"};
  EXPECT_THAT(Run(refused), AllOf(HasSubstr(Loc("qsFinished")), Not(HasSubstr(Loc("qsLaunchEndedWithFailures")))));
}

TEST_F(Launch, NoListIsMadeWhileTheirDiskIsAway) {
  const std::string lists = workspace->Folders.Blacklists;
  AddToBlacklist(lists + ListName::DefaultEmails, {"no@customer.example"});
  // Done while the list is still there, so the program knows of it when the folder is emptied.
  workspace->Blacklists.Pool.InitPool();
  // An empty folder in the same place looks like a disk that is not mounted.
  DelTree(lists);
  ForcePath(lists);
  LetServiceBe("http://127.0.0.1:1");
  Make("Sent", "[Tracking]\r\nIDCMP=c1\r\n");
  EXPECT_THAT(Run(), HasSubstr(LocFormat("qsListsGoneSend", lists)));
  // New lists written here would be empty ones in place of the real ones, and addresses that are
  // blocked would seem free.
  EXPECT_THAT(GetFiles(lists, "*.*"), IsEmpty());
}

TEST_F(Launch, ListsAreRestoredOnlyWhenThePersonAgrees) {
  const std::string &folder = workspace->Folders.Blacklists;
  EXPECT_FALSE(RestoreBackup(*workspace)) << "there is no copy";
  // The copy holds one address and two more are added afterwards. Restoring it would free those
  // two, which is the number the question has to give.
  AddToBlacklist(folder + ListName::DefaultEmails, {"a@x.example"});
  BackUpLists(folder);
  AddToBlacklist(folder + ListName::DefaultEmails, {"b@x.example", "c@x.example"});
  // Reads the file again each time, so it shows what is on disk and not what the workspace holds.
  const auto count = [&] {
    TDataList list;
    LoadList(list, folder + ListName::DefaultEmails);
    return list.GetCount();
  };
  // Closing the question counts as a no: the list keeps its 3 addresses in both rounds.
  for (const TAnswer &answer : {TAnswer{Modal::No}, TAnswer{.closed = true}}) {
    // Two answers are needed: the first chooses the copy, the second answers the warning.
    ask.AnswerChoice(0);
    ask.Answer(answer);
    EXPECT_FALSE(RestoreBackup(*workspace));
    EXPECT_THAT(ask.Asked.back(), HasSubstr("since then: 2."));
    EXPECT_EQ(count(), 3);
    // A refusal leaves no additional copy behind.
    EXPECT_EQ(ListBackups(folder).size(), 1u);
  }
  ask.AnswerChoice(0);
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(RestoreBackup(*workspace));
  EXPECT_EQ(count(), 1);
  // The list in memory has to follow the file, or the lists window would show 3 addresses.
  EXPECT_EQ(workspace->Blacklists.Blacklist.Edited.Rows.GetCount(), 1) << "what people see";
  // Restoring first made a copy of the list with 3 addresses, and that one is now in front. Going
  // back to it frees nobody.
  EXPECT_EQ(CountFreed(folder, ListBackups(folder).front().Path), 0) << "the copy before holds more";
  // Undoes the restore: the count goes from 1 back to 3.
  RestoreLists(folder, ListBackups(folder).front().Path);
  EXPECT_EQ(count(), 3);
}

TEST_F(Launch, ListsFromDatabasesAreRenewedBesideTheWindow) {
  // Stands in for the lists that are filled from databases: one refresh succeeds and the other
  // fails after a message.
  struct TLists : TSqlLists {
    const std::thread::id interface = std::this_thread::get_id();
    std::vector<TRenewed> AutoUpdateLists() const override { return {{"Customers.dbe", "A"}, {"Staff.dbe", "B"}}; }
    std::optional<TAutoUpdateListInfos> AutoUpdateOf(const std::string &) const override { return std::nullopt; }
    int SqlImportUpdate(const std::string &path, TAsk &ask) override {
      // A query may take long, so it must not run on the interface thread.
      EXPECT_NE(std::this_thread::get_id(), interface);
      if (path.ends_with("Customers.dbe")) return 3;
      // Progress and messages have to work from the worker, too; what is told ends up in the log
      // and not in a window.
      ask.RunWithProgress("", false, [](TProgress &) {});
      ask.Tell("No such table");
      return -1;
    }
    std::function<void()> Renewal(const std::vector<std::string> &) const override {
      return [] {};
    }
    void SetAutoUpdate(const std::string &, const TAutoUpdateListInfos &) override {}
  } lists;
  workspace->Blacklists.SqlLists = &lists;
  LetServiceBe("http://127.0.0.1:1");
  // The 3 becomes the number of entries, and -1 becomes "not refreshed", after the message. The
  // names appear without ".dbe".
  EXPECT_THAT(Between(Run(), "qsLaunchActionBlacklistsUpdate", "qsLaunchActionDownloadTracking"),
              HasSubstr("\n     >Customers: 3 entries\n     >No such table\n     >Staff: not refreshed\n"));
}

TEST_F(Launch, WhatFailedIsDoneByTheNextStart) {
  LetServiceBe("http://127.0.0.1:1");
  Set([](TOptions &options) { options.AutoSaveNbCampaigns = 1; });
  for (const char *name : {"Old", "New"}) Make(name);
  // Two days ahead makes New the younger one for certain, so with one campaign allowed to stay,
  // Old is the one to go.
  std::filesystem::last_write_time(workspace->Folders.Campaigns + "New/Html/Content.html",
                                   std::filesystem::file_time_type::clock::now() + std::chrono::hours(48));
  const std::string archives = workspace->Folders.Archives;
  // The path is used without its last slash, as a file is to stand where the folder was.
  std::filesystem::remove(archives.substr(0, archives.size() - 1));
  WriteFile(archives.substr(0, archives.size() - 1), "no folder"); // root may write anywhere else
  EXPECT_THAT(Run(), HasSubstr(Loc("qsLaunchAutoArchiveError")));
  // As the archive couldn't be written, the campaign must still be there.
  EXPECT_TRUE(FileExists(workspace->Folders.Campaigns + "Old/Html/Content.html"));
  DeleteFile(archives.substr(0, archives.size() - 1));
  // Works on the same day, because the failed attempt was not noted as done.
  EXPECT_THAT(Run(), HasSubstr("Old\n     >" + Loc("qsLaunchAutoArchiveDone")));
  EXPECT_TRUE(FileExists(archives + "Old.tvz"));
  EXPECT_FALSE(DirectoryExists(workspace->Folders.Campaigns + "Old"));
  // With New there are again two campaigns where one may stay. Only the note that today's
  // archiving is done keeps both.
  Make("Older");
  EXPECT_THAT(Run(), Not(HasSubstr("Older\n     >" + Loc("qsLaunchAutoArchiveDone")))) << "once a day";
}

TEST_F(Launch, ArchivesThatExistMayKeepTheirCampaigns) {
  LetServiceBe("http://127.0.0.1:1");
  Set([](TOptions &options) {
    // No campaign may stay, so the single one is due for archiving.
    options.AutoSaveNbCampaigns = 0;
    options.OnLaunchDNLTracking = options.OnLaunchDnlKDWBounces = false;
  });
  Make("Spring");
  // Not a real archive, just a text that shows whether the file was touched.
  WriteFile(workspace->Folders.Archives + "Spring.tvz", "another one");
  const std::string lines = Run();
  EXPECT_THAT(lines, HasSubstr(Loc("qsUseless")));
  // A part that is switched off still has its heading, followed by the line that it was skipped.
  EXPECT_THAT(lines, HasSubstr(Loc("qsLaunchActionDownloadTracking") + "\n  " + Loc("qsLaunchActionSkipItem")));
  EXPECT_EQ(ReadFile(workspace->Folders.Archives + "Spring.tvz"), "another one");
  EXPECT_THAT(ReadFile(workspace->Folders.ApplicationData() + "Events.Log"),
              HasSubstr("\tAutoArchive.IgnoreMode.Archive exists -> Campaign ignored \"Spring\""));

  // Action 1 looks for a free name instead of leaving the campaign alone. A periodicity of 0 lets
  // the archiving run again on the same day.
  Set([](TOptions &options) {
    options.AutoSaveAction = 1;
    options.AutoSavePeriodicity = 0;
  });
  // With "Spring" and "Spring (1)" taken, the next free name is "Spring (2)".
  WriteFile(workspace->Folders.Archives + "Spring (1).tvz", "one more");
  Run();
  EXPECT_TRUE(FileExists(workspace->Folders.Archives + "Spring (2).tvz"));
  EXPECT_EQ(ReadFile(workspace->Folders.Archives + "Spring.tvz"), "another one");
  EXPECT_FALSE(DirectoryExists(workspace->Folders.Campaigns + "Spring"));
}

TEST_F(Launch, OnlyTheArchiveOfTheSameCampaignIsReplaced) {
  LetServiceBe("http://127.0.0.1:1");
  Set([](TOptions &options) {
    // None may stay, each start archives, and action 0 replaces an archive, but only that of the
    // same campaign.
    options.AutoSaveNbCampaigns = options.AutoSavePeriodicity = options.AutoSaveAction = 0;
  });
  const std::string archive = workspace->Folders.Archives + "Spring";
  // The first C1 makes the archive and the second replaces it. C2 has the same name but another
  // id, so it goes to "Spring (1)" and the archive of C1 stays.
  for (const char *id : {"C1", "C1", "C2"}) {
    Make("Spring", "[Others]\r\nCampaignID=" + std::string(id) + "\r\n");
    Run();
    // Each round has to move the folder away, so that the next one begins with a new campaign.
    EXPECT_FALSE(DirectoryExists(workspace->Folders.Campaigns + "Spring"));
    EXPECT_EQ(IdOfArchive(archive + ".tvz"), "C1");
    // True in the third round only; in the second a numbered file would mean that the archive was
    // not replaced.
    EXPECT_EQ(FileExists(archive + " (1).tvz"), id == std::string("C2"));
  }
}

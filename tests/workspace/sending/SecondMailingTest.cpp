// Three months of a campaign: tested, sent from Paris, people deleted, sent to some more 82 days later. People who aren't
// part of this program (people.py) read the mails, open and click, and count afterwards in their own way what the report
// has to say in New York, in German. The clock is that of a file (see CMakeLists.txt). KEEP=folder keeps the campaign.
#include "campaign/AnotherMessage.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "crm/SentCampaign.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/Rowlists.h"
#include "exchange/lists/ExportFormats.h"
#include "online/LocalServers.h"
#include "peers/Peers.h"
#include "recipients/PastedRows.h"
#include "reports/CampaignResults.h"
#include "reports/EventRule.h"
#include "reports/ResultsDownload.h"
#include "reports/SentMessages.h"
#include "reports/statistics/TrackingReport.h"
#include "session/Senders.h"
#include "shared/FileTrees.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignWatch.h"
#include "workspace/sending/SendFixture.h"
#include <cstdlib>
#include <random>

// Stands in where a TProgress is demanded: Step answers true whatever the counts are, and what is
// said gets dropped.
struct TNoProgress : TProgress {
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};

// Sending, people and results meet in the folder disk. Deliver puts each mail of the server there
// as a file, People hands the folder to the Python program, and Download leaves the list of
// addresses in it. So a test has to deliver before people can act, and to let them act before it
// downloads.
class SecondMailing : public SendSession {
protected:
  SecondMailing() {
    BeIn("Europe/Paris");
    service.LetIn(disk / "data/");
    services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    TLocalServers::AllowInTests(service.RecipientsUrl());
    services.Addresses["~qvserviceNewSession"] = service.ProgramsUrl() + "/qv/session";
    services.Addresses["~qvserviceUpdate"] = service.ProgramsUrl() + "/qv/statistics";
    services.Addresses["~unsubscribed"] = service.ProgramsUrl() + "/qv/unsubscribed";
    // Comes after the addresses above, so that they are in place when the hosts are applied. The
    // destructor applies those of a fresh TCheats, so the next test doesn't start with the local
    // ones.
    services.ApplyCheatsHosts();
    for (const char *folder : {"mails/", "report/"}) ForcePath(disk / folder);
    UnsubscribeByOwnLink();
  }
  ~SecondMailing() override { TCheats().ApplyCheatsHosts(); }

  // The setting belongs to the campaign and not to the fixture: a test that makes a new campaign
  // has to call this again.
  void UnsubscribeByOwnLink() {
    campaign().ChangePreferences([](TCampaignPreferences &settings) {
      settings.Tracking.UnsubscribeKind = static_cast<int>(UnsubscribeKind::Own);
    });
  }
  // The C library reads TZ again at tzset, so setting the variable alone isn't enough. Nothing
  // sets the zone back afterwards; each fixture begins in Paris by its constructor.
  static void BeIn(const char *zone) {
    setenv("TZ", zone, 1);
    tzset();
  }
  /// By the sender's clock.
  static void ItIs(const std::string &time) { WriteFile(std::getenv("FAKETIME_TIMESTAMP_FILE"), time + ":00\n"); }
  // The text goes to a shell as it is: callers quote what contains spaces, and may redirect the
  // output, as Expected does. LD_PRELOAD is taken away so that the Python program runs without the
  // preloaded clock; it gets its times as arguments. A failed ASSERT leaves just this function,
  // which is why callers wrap it in ASSERT_NO_FATAL_FAILURE where the test has to stop.
  void People(const std::string &what) {
    const std::string command =
        "env -u LD_PRELOAD python3 '" + std::string(std::getenv("PEOPLE")) + "' '" + disk.Path() + "' " + what;
    ASSERT_EQ(std::system(command.c_str()), 0) << what;
  }
  void Deliver(bool isTest) {
    const size_t before = server.Mails().size();
    ASSERT_EQ(Send(isTest, {}, 120'000), "OK") << testing::PrintToString(ask.Asked);
    const auto mails = server.Mails();
    for (size_t i = before; i < mails.size(); ++i)
      WriteFile(disk / ("mails/" + mails[i].Recipients.front() + (isTest ? ".test" : ".eml")), mails[i].Text);
  }
  /// Names the people in the list, whose hits count.
  void Download(const char *name, DownloadCode code = DownloadCode::Done) {
    // One address per line, from the list as it is now: who was deleted before this call isn't
    // named any more.
    std::string people;
    for (const TRow row : list().Rows())
      people += std::string(row.GetField(list().GetFieldByContent(ContentKind::Email))) + "\n";
    WriteFile(disk / name, people);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    // Empty until the job has ended, which is what WaitUntil looks for. OnEnd writes to it by
    // reference, so this function may not be left while the job can still end.
    std::optional<TDownloadTrackingResult> result;
    const TJobHandle job =
        StartDownloadTrackingResults(workspace->Jobs, DownloadOfOpenCampaign(*workspace, workspace->Tracking),
                                     {.OnEnd = [&](const TDownloadTrackingResult &ended) { result = ended; }});
    ASSERT_TRUE(WaitUntil([&] { return result.has_value(); }));
    ASSERT_EQ(result->Code, code) << result->ErrorText;
    workspace->Watch.Look();
  }
  // Makes a new report from the present state of the workspace, so a changed zone, language or
  // campaign takes effect at the next call. Initialize has to come before the hits are analyzed.
  TTrackingReport Analyzed() {
    TReportSetup setup = SetupOf(*workspace);
    setup.OutputPath = disk / "report/";
    TTrackingReport report(setup);
    report.Initialize();
    TNoProgress progress;
    report.AnalyzeHits(progress);
    return report;
  }
  void WriteReport() {
    // The pages want a painter, but the charts don't matter here: drawing does nothing, and each
    // bitmap read is an empty one.
    struct : TReportPainter {
      void Draw(const TBarChart &, const std::string &) const override {}
      void Draw(const TPieChart &, const std::string &) const override {}
      TReportBitmap Read(const std::string &) const override { return {}; }
    } painter;
    const TTrackingReport report = Analyzed();
    for (const ReportPage page : HtmlPages) report.BuildPage(page, painter);
    WriteFile(disk / "report/linkslist.htm", report.LinksList());
  }

  TServicePeer service;
};

TEST_F(SecondMailing, EachNumberIsWhatPeopleHaveDone) {
  ItIs("2026-10-19 10:00");
  MakeList(400);
  // The ampersand is written as an entity, as HTML wants it, so the second link leads to
  // /news?a=1&b=2. That tests an address with a query of two parts.
  campaign().Content.SetSource("<p>Hello {Name}, <a href='http://127.0.0.1:9/offer'>offer</a> "
                               "<a href='http://127.0.0.1:9/news?a=1&amp;b=2'>news</a> "
                               "<a href='http://127.0.0.1:9/bye'>bye</a></p>");
  // Tracking is switched on and the last link is marked as the one for unsubscribing, so a click
  // on "bye" means more than a click on the other two.
  campaign().Content.Change([](TMessageRecords &message) {
    message.TrackingActive = true;
    message.Links.UnsubscribeTrackedLink("http://127.0.0.1:9/bye", true);
  });
  campaign().ChangePreferences([](TCampaignPreferences &settings) {
    settings.TestEmails = Address(1);
    // Openings and clicks from the test mail, made by "act test" below, must not appear in the
    // results.
    settings.Tracking.Options = 1 | KeepTestsOutOfResults;
  });
  ASSERT_NO_FATAL_FAILURE(Deliver(true));
  ASSERT_NO_FATAL_FAILURE(People("act test 2026-10-19T10:05 2026-10-19T18:00 10"));

  // The clock is set before sending, because the start of the campaign is taken from it and
  // checked further down.
  ItIs("2026-10-20 08:00");
  ASSERT_NO_FATAL_FAILURE(Deliver(false));
  ASSERT_NO_FATAL_FAILURE(People("act eml 2026-10-20T08:00 2026-10-21T11:00 500"));

  ItIs("2026-10-21 11:30");
  ASSERT_NO_FATAL_FAILURE(Download("first"));
  // Rows are just marked in the loop and leave together in PackToDelete, so the positions 200 to
  // 299 stay valid meanwhile. 400 rows less these 100 would be 300; the receiver of the tests is
  // the one more that is missing.
  for (int i = 200; i < 300; ++i) list().Get(i).SetFlag(RowFlag::ToDelete, true);
  list().Rows().PackToDelete();
  ASSERT_EQ(list().GetCount(), 299) << "who gets the tests has unsubscribed";
  // The mails of the deleted hundred still lie in mails/, so their hits may come in after they
  // have left the list.
  ASSERT_NO_FATAL_FAILURE(People("act eml 2026-10-21T12:00 2027-01-09T12:00 700"));

  // From 20 October to 10 January it is 11 + 30 + 31 + 10 = 82 days, and Paris has changed to
  // winter time in between.
  ItIs("2027-01-10 08:00");
  const int email = list().GetFieldByContent(ContentKind::Email);
  for (int i = 400; i < 431; ++i) workspace->Recipients.InsertLines(-1, {Address(i), {email}});
  const size_t before = server.Mails().size();
  ASSERT_NO_FATAL_FAILURE(Deliver(false));
  // The numbers 400 to 430 are 31 new people. The others in the list were reached in October and
  // must not get the mail twice.
  EXPECT_EQ(server.Mails().size(), before + 31);
  ASSERT_NO_FATAL_FAILURE(People("act eml 2027-01-10T08:05 2027-01-12T12:00 200"));
  ItIs("2027-01-13 09:00");
  ASSERT_NO_FATAL_FAILURE(Download("second"));
  // The start stays that of the first real sending: neither the test a day before nor the sending
  // in January moves it. It carries the +0200 of Paris in October, though it is winter by now.
  EXPECT_EQ(campaign().Preferences.StartSendCmp + campaign().Preferences.StartSendZone, "202610200800+0200");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());

  // The campaign was saved just before and is loaded again here, so that the report is made from
  // the files under the new zone and language. The start at 08:00 in Paris, +0200, is 02:00 in New
  // York.
  BeIn("America/New_York");
  SetLanguage("de");
  LoadLanguage();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  WriteReport();
  // Copied before the check, so that the folder can be looked at when the check fails.
  if (const char *folder = std::getenv("KEEP")) CopyTree(disk.Path(), folder);
  People("check");
}

/// A sent campaign gets another message. By the old mail one person clicks a link, another one unsubscribes.
TEST_F(SecondMailing, ByAnOldMailPeopleOnlyUnsubscribe) {
  // Yes gives up the results of the first message, No keeps them. Each round has its own folder,
  // addresses and date, so the second can't live on what the first left behind.
  for (const int answer : {Modal::Yes, Modal::No}) {
    ItIs(answer == Modal::Yes ? "2026-10-20 08:00" : "2026-11-20 08:00");
    const std::string folder = disk / (answer == Modal::Yes ? "CampaignPath/Yes/" : "CampaignPath/No/");
    campaign().SetDirty(false);
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(folder));
    UnsubscribeByOwnLink();
    const std::string name = answer == Modal::Yes ? "yes" : "no";
    ASSERT_EQ(workspace->Recipients.ImportText("Email\n" + name + "1@x.example\n" + name + "2@x.example\n"), 2);
    // Used twice: for the message that is sent, and for the one that follows it, which no longer
    // has the link "offer".
    const auto write = [&](const std::string &html) {
      campaign().Content.SetSource(html);
      campaign().Content.Change([](TMessageRecords &message) {
        message.TrackingActive = true;
        message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
        message.HeaderInfos.Subject = "News";
        message.Links.UnsubscribeTrackedLink("http://127.0.0.1:9/bye", true);
      });
    };
    write("<p><a href='http://127.0.0.1:9/offer'>offer</a> <a href='http://127.0.0.1:9/bye'>bye</a></p>");
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp = {.Server = "localhost", .Sender = "shop@example.org", .Port = server.Port()};
      settings.Analytics = {true, "news", "email", "{$date} {$campaignname}"};
    });
    campaign().Content.SetText("News");
    ASSERT_NO_FATAL_FAILURE(Deliver(false));
    // What the placeholders must have become at sending: the date with the zone of that day, +0200
    // in October and +0100 in November, and then the campaign's name, which is the last part of
    // its folder.
    const std::string date =
        answer == Modal::Yes ? "Tue, 20 Oct 2026 08:00:00 +0200 Yes" : "Fri, 20 Nov 2026 08:00:00 +0100 No";
    ASSERT_NO_FATAL_FAILURE(People("click " + name + "1@x.example offer 'news|email|" + date + "'"));
    ASSERT_NO_FATAL_FAILURE(Download("first"));

    // The scripted answer has to be there before AskAboutResults puts its question.
    ask.Answer(answer);
    BeginAnotherMessage(campaign(), *AskAboutResults(campaign(), ask));
    EXPECT_EQ(campaign().HasResults(), answer == Modal::No);
    EXPECT_EQ(campaign().ReachedCount(), answer == Modal::No ? 2 : 0) << "nobody got the new message";
    write("<p><a href='http://127.0.0.1:9/bye'>bye</a> <a href='http://127.0.0.1:9/summer'>summer</a></p>");
    // Both clicks come from mails of the first message: one on a link the new message doesn't
    // have, one on the link for unsubscribing, which it has again.
    ASSERT_NO_FATAL_FAILURE(People("click " + name + "1@x.example offer"));
    ASSERT_NO_FATAL_FAILURE(People("click " + name + "2@x.example bye"));
    // With the results given up, the old mails bring nothing new for this campaign. With the
    // results kept, the clicks still count. In both cases the one who unsubscribed has to be in
    // the blacklist below, and the one who clicked "offer" must not be.
    ASSERT_NO_FATAL_FAILURE(Download("second", answer == Modal::Yes ? DownloadCode::NothingNew : DownloadCode::Done));
    RebuildResults(folder, {workspace->Folders.Blacklists, workspace->Folders.ApplicationData()});
    const std::string &lists = workspace->Folders.Blacklists;
    const auto blocked = ReadRowlists(lists, {lists + "DefaultEmails.dbe"}).Lists;
    ASSERT_TRUE(blocked);
    EXPECT_TRUE(blocked->IsInBlackList(name + "2@x.example")) << name;
    EXPECT_FALSE(blocked->IsInBlackList(name + "1@x.example")) << name;

    ask.Answer(Modal::Yes);
    ask.AnswerText(TTextAnswer{});
    workspace->Campaigns.DestroyCampaign(folder);
    ASSERT_FALSE(DirectoryExists(folder));
    // The campaign's folder is gone, so no download can bring this unsubscription. It has to be
    // heard by asking the service directly, without a campaign.
    ASSERT_NO_FATAL_FAILURE(People("click " + name + "1@x.example bye"));
    ItIs("2026-12-20 08:00"); // the latest clicks wait until all of them may have come
    // The first question hears of one person, the second of nobody, since an unsubscription is
    // told once. The other person came in with the earlier download and isn't counted here again.
    for (const int heard : {1, 0}) {
      std::optional<int> count;
      // The request is built in the capture, so on this thread and before the job starts; the job
      // itself doesn't touch the workspace.
      const TJobHandle job =
          workspace->Jobs.Start<int>([request = RequestToService(*workspace, workspace->Tracking)](
                                         TJob &, int &people) { people = AskWhoUnsubscribed(request).Unsubscribed; },
                                     {.OnEnd = [&](const int &people) { count = people; }});
      ASSERT_TRUE(WaitUntil([&] { return count.has_value(); }));
      EXPECT_EQ(count, heard) << name;
    }
    EXPECT_TRUE(ReadRowlists(lists, {lists + "DefaultEmails.dbe"}).Lists->IsInBlackList(name + "1@x.example")) << name;
  }
}

/// Answers by what is asked: the person of that year knows what he wants.
struct TYearAsk : TScriptedAsk {
  int Results = Modal::No, AlreadyReached = Modal::Yes;
  // Tells questions apart by the keys in their button captions. The two with an answer of their
  // own take it from the fields, which have to be set before the call that asks; others get Ok if
  // that is their button, and otherwise Yes.
  TAnswer Ask(const TQuestion &question) override {
    const std::string &captions = question.buttonCaptions;
    if (captions.find("qsKeepResults") != captions.npos) return {.button = Results};
    if (captions.find("qsKeepReachedNo") != captions.npos) return {.button = AlreadyReached};
    return {.button = question.buttons == Buttons::Ok ? Modal::Ok : Modal::Yes};
  }
  std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &question) override {
    return std::vector<bool>(question.rows.size(), true);
  }
};

/// One campaign for several letters and groups of people, at two computers that share its folder. Lists are replaced, people
/// get other addresses or go, bounces take the place of others; and after each month every figure is what people.py counts.
/// MONTHS and SEED make it longer, or another one.
class YearOfLetters : public SecondMailing {
protected:
  // The second computer has its own settings and data folder, but begins with a copy of the first
  // one's options. What the two share is the campaign's folder.
  YearOfLetters() {
    service.LetIn(disk / "other/");
    other_.Write("\\Paths", "AppData", disk / "other/");
    ForcePath(disk / "other/");
    WriteFile(disk / "other/Options.Ini", ReadFile(disk / "data/Options.Ini"));
  }
  // A text that isn't a number counts as 0 here, by atoi; the default is just for a variable that
  // isn't set.
  static int Number(const char *name, int without) {
    const char *text = std::getenv(name);
    return text ? std::atoi(text) : without;
  }
  // Gives 0 to count - 1, so count has to be at least 1. Each call moves the generator on: one
  // more or one fewer changes what follows for the same SEED. Happens(40) is true for 0 to 39.
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(chance_); }
  bool Happens(int percent) { return Draw(100) < percent; }

  // Replaces the whole workspace, so references into the old one end here, and what the fixture
  // had set on it has to be set again. The campaign comes from its folder: what wasn't saved is
  // lost at the change of computers.
  void SitAt(int computer) {
    workspace.emplace(computer ? other_ : settings, answers_, dialogs);
    workspace->Program.CheckList = 0;
    workspace->Sending.Dialogs = &windows;
    workspace->Sending.RetryPause = workspace->Sending.ConfirmPause = std::chrono::milliseconds(20);
    ASSERT_TRUE(workspace->CheckWorkFolders());
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder()));
  }
  // Serves as the visible text of a letter, as the ending of its mail files and as the sort of
  // mail that people.py is asked for.
  std::string Kind() const { return "L" + std::to_string(letter_); }

  void WriteLetter() {
    // Yes gives up the results so far, so the new letter is counted from zero. The number goes up
    // before the text is set, because the text contains it.
    answers_.Results = Modal::Yes;
    BeginAnotherMessage(campaign(), *AskAboutResults(campaign(), answers_));
    ++letter_;
    campaign().Content.SetSource(
        "<p>" + Kind() +
        " <a href='http://127.0.0.1:9/offer'>offer</a> <a href='http://127.0.0.1:9/news'>news</a> "
        "<a href='http://127.0.0.1:9/bye'>bye</a></p>");
    campaign().Content.Change([](TMessageRecords &message) {
      message.TrackingActive = true;
      message.Links.UnsubscribeTrackedLink("http://127.0.0.1:9/bye", true);
    });
  }
  void TakeGroup() {
    // Begins at 0, 40 or 80 and takes 60 people, so neighbouring groups share 20: p40 to p59 are
    // in the first two. That gives people who were already reached.
    const int first = Draw(3) * 40;
    std::string text = "Email\tName\r\n";
    for (int i = first; i < first + 60; ++i) text += "p" + std::to_string(i) + "@x.example\tN\r\n";
    answers_.Results = Happens(50) ? Modal::Yes : Modal::No;
    answers_.AlreadyReached = Happens(50) ? Modal::Yes : Modal::No;
    const std::string before = campaign().Preferences.Tracking.Id;
    ASSERT_GT(workspace->Recipients.ImportText(text), 0);
    // An Id that was there before the import and is empty now shows that the results were given
    // up. Mails sent from here on are counted under a new number, even if their text still shows
    // the old one.
    if (!before.empty() && campaign().Preferences.Tracking.Id.empty()) ++letter_; // the same text counted anew
  }
  // Addresses are drawn up to p149, while groups end at p139, so a row may get the address of
  // another row or one that no group has. Needs a list that isn't empty. A row drawn twice for
  // deletion goes once, so up to five leave.
  void ChangePeople() {
    const int email = list().GetFieldByContent(ContentKind::Email);
    for (int i = 0; i < 3; ++i) // some get the address of somebody else
      workspace->Recipients.SetCell(list().Get(Draw(list().GetCount())), email,
                                    "p" + std::to_string(Draw(150)) + "@x.example");
    for (int i = 0; i < 5; ++i) list().Get(Draw(list().GetCount())).SetFlag(RowFlag::ToDelete, true);
    list().Rows().PackToDelete();
  }
  void SendLetter() {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    if (campaign().SentCount() == list().GetCount()) return; // there is nobody left
    const size_t before = server.Mails().size();
    const std::string status = Send(false, {}, 120'000);
    const auto mails = server.Mails();
    // Other than in Deliver, a file that is already there stays: of one letter, an address keeps
    // the first mail it got.
    for (size_t i = before; i < mails.size(); ++i)
      if (const std::string file = disk / ("mails/" + mails[i].Recipients.front() + "." + Kind()); !FileExists(file))
        WriteFile(file, mails[i].Text);
  }
  // Takes the number of the letter, because old ones are read too. A letter without mails is
  // passed over: it may have had nobody left to send to.
  void Act(int letter, const std::string &when) {
    const std::string kind = "L" + std::to_string(letter);
    if (!GetFiles(disk / "mails/", "*." + kind).empty()) People("act " + kind + " " + when);
  }
  void LetSomeBounce(const std::string &day) {
    std::vector<TMailedPerson> people;
    for (const std::string &mail : GetFiles(disk / "mails/", "*." + Kind()))
      if (Happens(4)) people.push_back({ExtractFilenameNoExt(mail), campaign().Preferences.Tracking.Id, day});
    // A set, so an address that bounces twice for one letter counts once. Nothing is taken out
    // again: even when collected bounces are replaced, the figure of the letter must not fall.
    for (const TMailedPerson &person : people) bounced_.emplace(letter_, person.Address);
    if (people.empty()) return;
    AddMailedBounces(workspace->Folders.Blacklists, people, ListSource::Pop,
                     Happens(40) ? ReplacedBounces::Collected : ReplacedBounces::None);
  }
  /// As people.py prints them, and who bounced.
  std::string Figures() {
    const TTrackingReport report = Analyzed();
    const TReportCounters &c = report.Counters();
    // The bounces were written to the folder of the blacklists, so they are read anew before they
    // are counted.
    workspace->Blacklists.Load();
    workspace->Blacklists.Reload(workspace->Blacklists.Bounces);
    std::string text;
    // The order is that of people.py's "count", with the bounces last, and a space follows each
    // number. Expected builds the same text, down to the space at the end. The casts give the
    // values one type, as the braces need.
    for (const int64_t value :
         {int64_t(campaign().ReachedCount()), c.Openers, c.Clickers, c.Unsubscribers, c.Opens(), c.Clicks, c.LaterHits,
          c.Hits, int64_t(workspace->Blacklists.GetCampaignNPAICount().All)})
      text += std::to_string(value) + " ";
    return text;
  }
  std::string Expected() {
    People("count " + Kind() + " > '" + (disk / "counted") + "'");
    // The Python program doesn't know who bounced, so this last figure comes from what
    // LetSomeBounce has noted for the current letter.
    const auto bounced = std::ranges::count_if(bounced_, [&](const auto &each) { return each.first == letter_; });
    return Trim(ReadFile(disk / "counted")) + " " + std::to_string(bounced) + " ";
  }
  /// What a spreadsheet gets: how often each person did what.
  void CheckExport() {
    std::vector<TExportColumn> columns{{list().GetFieldByContent(ContentKind::Email), "Email"}};
    for (const TTrackedLink &link : campaign().Content.Links.Items())
      if (const int column = list().Fields().FindByCaption(std::to_string(link.LinkId)); column >= 0)
        columns.push_back({column, link.LinkId < 0 ? "open" : link.Url.substr(link.Url.rfind('/') + 1)});
    const THitIndex hits(campaign().Folder, UnsubscribeJudgeOf(*workspace));
    TDataExportEngine engine(list(), columns);
    engine.Rules.RegisterCalculator(std::make_unique<TDataRuleExportEvt>(hits, TEventExport{.Mode = EventMode::Count}));
    std::vector<TRowId> rows;
    for (const TRow row : list().Rows()) rows.push_back(row.Id());
    const std::string file = disk / "export.xlsx";
    ASSERT_TRUE(engine.Exportation(rows, *MakeExportPlugin(ExportFormat::Excel, {.FileName = file})));
    People("cells " + Kind() + " '" + file + "'");
  }
  /// The results page counts the same hits, and so does the contact manager.
  void CheckOtherPlaces() {
    TCampaignResults results;
    const TUnsubscribeJudge judge = UnsubscribeJudgeOf(*workspace);
    results.Load(campaign().Folder, judge);
    int64_t hits = 0;
    for (const auto &[link, count] : CountByLink(results.Hits())) {
      hits += count;
      // A hit on a link that the message doesn't know fails at once; going on would read through a
      // null pointer.
      const TTrackedLink *known = campaign().Content.Links.FindId(link);
      ASSERT_TRUE(known);
      EXPECT_EQ(known->Hits, count) << link;
    }
    // The database stays from month to month, so a letter that runs on is imported again. Its
    // activities must still equal its hits, neither doubled nor left at the old number.
    TStore store(disk / "CRMPath/CRM.db");
    TImportChoice choice{TFieldMapping::ForImport(list()), {}, GroupMode::Keep};
    choice.Mapping.Propose();
    TSteps steps;
    TImportCounts counts;
    ASSERT_TRUE(ImportFullCampaignIntoBase(store.Crm, campaign().Copy(), choice, steps, counts, judge));
    // Date, hour and minute of the start, such as 202601050900, by which the query picks this
    // letter among those imported earlier.
    const std::string sent = campaign().Preferences.StartSendCmp.substr(0, 12);
    EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ACTIVITE WHERE IDCa = (SELECT IDCa FROM CAMPAGNE WHERE DateEnvoi = '" +
                          sent + "')"),
              std::to_string(hits));
  }

  /// Somebody who was given the archive sees the same, but for returned mail, which was collected here.
  void CheckElsewhere() {
    // Cuts the last number. The text ends with a space, so the search starts before it: "5 4 3 "
    // becomes "5 4".
    const auto withoutReturned = [](const std::string &figures) {
      return figures.substr(0, figures.rfind(' ', figures.size() - 2));
    };
    // The figures are taken while the campaign is still open; after that it is let go, and then
    // packed.
    const std::string here = withoutReturned(Figures()), archive = disk / "given/Spring.tvz";
    campaign().LetGo();
    TNoProgress progress;
    PutIntoArchive({.Folder = Folder(), .Archive = archive, .OwnData = workspace->Folders.ApplicationData()},
                   {workspace->Folders.Blacklists, workspace->Folders.ApplicationData()},
                   TSenders(*workspace).OwnersOfLogins(), progress);
    const TTemporaryFolder elsewhere;
    TSettings settings(elsewhere / "settings");
    StoreFolders(settings, elsewhere);
    workspace.emplace(settings, answers_, dialogs);
    ASSERT_TRUE(workspace->CheckWorkFolders());
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(archive));
    EXPECT_EQ(withoutReturned(Figures()), here);
    // The archive brings the hits but not the Id, so the equal figures above come from what was
    // packed.
    EXPECT_EQ(campaign().Preferences.Tracking.Id, "");
    // Settings and folder of this workspace are local and end with the function, so it is closed
    // before them. Afterwards there is no campaign to ask, which is why this check comes last in
    // the test.
    workspace.reset();
  }

  TSettings other_{disk / "other.settings"};
  TYearAsk answers_;
  // The same SEED gives the same year again, so a failure can be repeated; the trace in the test
  // names it.
  std::mt19937 chance_{static_cast<unsigned>(Number("SEED", 1))};
  int letter_ = 0;
  std::set<std::pair<int, std::string>> bounced_;
};

TEST_F(YearOfLetters, EachFigureIsThatOfTheLetter) {
  // SitAt loads the campaign from its folder, so it has to be there before the first month.
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  const int months = Number("MONTHS", 6);
  for (int month = 0; month < months; ++month) {
    // Months of 30 days from 5 January 2026: day(0) of month 1 is 4 February, and day(3) of month
    // 0 is 8 January.
    const auto day = [month](int number) {
      const TDateTime date = IncDay(TDateTime(2026, 1, 5, 9, 0), month * 30 + number);
      return FormatDateTime("yyyy-mm-dd", date);
    };
    SCOPED_TRACE("month " + std::to_string(month) + ", SEED=" + std::to_string(Number("SEED", 1)));
    ItIs(day(0) + " 09:00");
    // The two computers take turns, the first one in even months.
    SitAt(month % 2);
    // The first month must have a letter and a group: the draw of an old letter below needs at
    // least one, and ChangePeople needs rows.
    if (month == 0 || Happens(40)) WriteLetter();
    if (month == 0 || Happens(60)) TakeGroup();
    if (month > 0) ChangePeople();
    ASSERT_NO_FATAL_FAILURE(SendLetter());
    Act(letter_, day(0) + "T10:00 " + day(6) + "T10:00 60");
    LetSomeBounce(Replace(day(3), "-", ""));
    Act(Draw(letter_) + 1, day(7) + "T10:00 " + day(9) + "T10:00 10"); // people find old mails, too
    // The clock goes past the last clicks, which end on day 9, before the results are fetched.
    ItIs(day(10) + " 09:00");
    if (campaign().Preferences.Tracking.Id.empty()) continue; // nobody has got this one
    ASSERT_NO_FATAL_FAILURE(Download("list"));
    EXPECT_EQ(Figures(), Expected())
        << "people; who opened, clicked, unsubscribed; openings, clicks, later; hits; bounced";
    ASSERT_NO_FATAL_FAILURE(CheckOtherPlaces());
    ASSERT_NO_FATAL_FAILURE(CheckExport());
  }
  CheckElsewhere();
}

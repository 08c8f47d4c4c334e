// The service as the platform, asked as a program asks it.
#include "base/Files.h"
#include "message/DataLines.h"
#include "message/MsgBuilder.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "service/DataFolder.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Database.h"
#include "shared/Dates.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/MailServer.h"
#include "support/TestFolders.h"
#include <atomic>
#include <filesystem>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <set>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

// Each test gets a fresh folder, mail server and service. A session goes through Announce,
// Archive, Submit and Confirm, then Ends waits until it is finished. The tests change the
// behaviour of the mail server through its callbacks, and that of the service through its settings
// and database.
class Platform : public testing::Test {
protected:
  std::string Announce() const {
    // The answer is a line of fields between bars, encoded in base64. From "|RoutID=1-2|" the id
    // 1-2 is cut out: it starts 8 characters behind the first bar and ends before the next one.
    const std::string answer = DecodeURLBase64(Ask(service, "/qv/account?KindOfRequest=2&TotalRout=2"), false);
    EXPECT_THAT(answer, HasSubstr("|CanRout=1|"));
    const size_t at = answer.find("|RoutID=") + 8;
    return answer.substr(at, answer.find('|', at) - at);
  }
  std::string LifeMark() const {
    // Cuts the field out of the account as Announce does. The tests hand this mark back with
    // /qv/told and /qv/unsubscribed.
    const std::string account = DecodeURLBase64(Ask(service, "/qv/account"), false);
    const std::string behind = account.substr(account.find("|Life=") + 6);
    return behind.substr(0, behind.find('|'));
  }
  std::string Archive(const std::string &text, const std::string &recipients,
                      const std::string &to = "<{Email}>") const {
    // Writes to the same files on each call, so a new archive replaces the one before: submit the
    // first before making a second. The recipients have to be written before the message is built
    // from them.
    TMessageSnapshot campaign;
    campaign.Mode = SendMode::Routing;
    campaign.HeaderLines = {{"From", "<shop@x.example>"}, {"To", to}};
    campaign.Columns = {{"Email", ContentKind::Email}, {"Name"}};
    campaign.Text = text;
    WriteFile(folder / "Recipients.txt", recipients);
    TMsgBuilder(campaign, {.RecipientsFile = folder / "Recipients.txt"}).SaveToFile(folder / "PowerMTA.eml");
    CompressStreams(folder / "a.zip", {{.name = "PowerMTA.eml", .file = folder / "PowerMTA.eml"},
                                       {.name = "!Infos.txt", .content = "x"}});
    return folder / "a.zip";
  }
  int Submit(const std::string &id, const std::string &archive, TDateTime scheduled = {}, int recipients = 2,
             TDateTime chosen = {}) const {
    // Returns the HTTP status, which is 200 for an archive that can't be delivered as well;
    // Confirm tells about that. The number of recipients has to match the lines of the archive.
    TMultipartPostHttpParams params;
    params.SetAddress(ParseURL(service.ProgramsUrl() + "/submit"));
    params.ServiceSecret = service.Secret();
    params.LocalFile = archive;
    params.UploadName = "x";
    params.FormFields = "RoutingCmpID=" + id + "\r\nNbRecipients=" + std::to_string(recipients) + "\r\n";
    // Without a time the field is left out and the message leaves as soon as it is confirmed. The
    // scheduled time is local, the chosen one in UTC.
    if (scheduled) params.FormFields += "ScheduledSend=" + EncodeDateISO8601(scheduled);
    if (chosen) params.FormFields += "\r\nChosenTime=" + EncodeDateISO8601(chosen, true);
    int step = 0;
    return MultiPartPostHttp(params, step);
  }
  // The service answers with the id, " : " and the result, so what is returned begins three
  // characters behind the id.
  std::string Confirm(const std::string &id, const std::string &more = "") const {
    return Ask(service, "/confirmUpload?id=" + id + more, "x").substr(id.size() + 3);
  }
  std::string Withdraw(const std::string &id, bool all = false) const {
    return Ask(service, "/withdrawUpload?id=" + id + (all ? "&all=1" : ""), "x").substr(id.size() + 3);
  }
  // The section is named after the id. For a session that was withdrawn before its upload came,
  // the text is empty.
  TIni Numbers(const std::string &id) const { return TIni(Ask(service, "/getnumbers2?ids=" + id)); }
  // Asks 200 times with pauses of 50 ms, so it gives up after ten seconds or a little more. Tests
  // that want to show that nobody waits for the next try set RetrySeconds well above that.
  bool Ends(const std::string &id) const {
    for (int i = 0; i < 200; ++i) {
      if (Numbers(id).ReadString(id, "finished") == "true") return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return false;
  }

  // Ends with a line break, so that tests can add further people behind it. The names of the
  // columns are those that Archive sets.
  const std::string people = "Email\tName\r\na@x.example\tA\r\nb@x.example\tB\r\n";
  TTemporaryFolder folder;
  TMailServer mails;
  // Comes after the mail server because the settings need its port, and goes before it at the end.
  // Several tests replace the text "RetrySeconds=1" in the settings, so it has to stay written
  // like this, and User can be added behind it in the same section.
  TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(mails.Port()) + "\nRetrySeconds=1"};
};

TEST_F(Platform, DeliversAnIdOnceAndOnlyWhenItIsConfirmed) {
  const std::string id = Announce(), archive = Archive("Hello {Name}", people);
  EXPECT_EQ(Confirm(id), "Upload not found");
  EXPECT_EQ(Submit(id, archive), 200);
  // A program that missed the answer may upload the same id again; this still makes one session.
  EXPECT_EQ(Submit(id, archive), 200);
  // Longer than RetrySeconds, so a service that would send without being asked had the time to do
  // it.
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_THAT(mails.Mails(), IsEmpty());
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  // The session is over by now. Upload and confirmation are answered as before, yet the check of
  // the recipients below shows that nobody gets a second message.
  EXPECT_EQ(Submit(id, archive), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_EQ(Withdraw(id, true), "Upload Confirmed") << "too late";
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
  EXPECT_EQ(Confirm("1-2"), "Upload not found");
}

TEST_F(Platform, LinksOfAPlannedMessageFollowTheServiceToItsNewAddress) {
  const std::string before = "https://news.example.com", now = "https://letters.example.net/post";
  ASSERT_EQ(Ask(service, "/qv/address", before), "OK\r\n");
  // The message is built with the old address, and the service moves before the upload arrives.
  const std::string id = Announce(), archive = Archive(before + "/qv/ev?3 " + before + "/shop", people);
  ASSERT_EQ(Ask(service, "/qv/address", now), "OK\r\n") << "while it is being uploaded";
  // Ten seconds leave room for the backup and the restore before the message is due.
  ASSERT_EQ(Submit(id, archive, IncSecond(TDateTime::Now(), 10)), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  const std::string backup = folder / "service.zip", ann = "lists\tann\tAnn\r\n";
  Ask(service, "/qv/unsubscribed", ann);
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  service.Restore(backup);
  // After the restore the session waits until the programs have told what they know: here the list
  // of ann, the session as still open, and the mark of the restored service.
  Ask(service, "/qv/told", ann + "session\t" + id + "\topen\r\nmark\t" + LifeMark()); // nobody has said no since
  EXPECT_TRUE(Ends(id));
  ASSERT_THAT(mails.Mails(), SizeIs(2));
  // The link under /qv/ belongs to the service and gets the new address. The shop at the same old
  // address is no link of the service and stays.
  EXPECT_THAT(mails.Mails()[0].Text, HasSubstr(now + "/qv/ev?3 " + before + "/shop"));
}

TEST_F(Platform, APlannedMessageIsShownWithTheTimeThatWasChosen) {
  // The service is to send in 30 minutes by its own clock, while the person chose a time 90
  // minutes from now. The two differ on purpose, to tell them apart in the answer.
  const TDateTime now = UTCTimeNow(), chosen = IncMinute(now, 90);
  const std::string id = Announce();
  Submit(id, Archive("Hello", people), UTCToLocal(IncMinute(now, 30)), 2, chosen);
  Confirm(id);
  const TIni numbers = Numbers(id);
  EXPECT_EQ(numbers.ReadString(id, "state"), "3");
  EXPECT_EQ(numbers.ReadString(id, "utc"), EncodeDateISO8601(chosen, true)) << "not that of the service's clock";
  EXPECT_EQ(numbers.ReadString(id, "waiting"), "2");
  // Counted from the scheduled time: 30 minutes are 1800 seconds, give or take a minute for the
  // test itself.
  EXPECT_NEAR(numbers.ReadInteger(id, "leavesin"), 30 * 60, 60);
}

TEST_F(Platform, AQuestionThatWasHeldUpForHoursMailsNobody) {
  const std::string id = Announce();
  // Adds the latest moment at which the confirmation may still count, so many seconds from now; a
  // negative number lies in the past.
  const auto notAfter = [](int seconds) {
    return "&NotAfter=" + EncodeDateISO8601(IncSecond(UTCTimeNow(), seconds), true);
  };
  EXPECT_EQ(Submit(id, Archive("Hello {Name}", people), IncSecond(TDateTime::Now(), -400)), 200);
  // The limit passed 100 seconds ago, so nothing is sent. The upload is kept, though: the same id
  // is confirmed below with a limit that lies ahead.
  EXPECT_EQ(Confirm(id, notAfter(-100)), "Upload Not Confirmed");
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_THAT(mails.Mails(), IsEmpty());
  EXPECT_EQ(Confirm(id, notAfter(100)), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

TEST_F(Platform, WhoIsLeftOutGetsOnlyOtherSessions) {
  const std::string archive = Archive("Hello {Name}", people);
  // Returns nothing because ASSERT_EQ needs a function without a result. The three seconds of
  // delay let the address arrive before the message leaves.
  const auto send = [&](bool leavesOut) {
    const std::string id = Announce();
    ASSERT_EQ(Submit(id, archive, IncSecond(TDateTime::Now(), 3)), 200);
    EXPECT_EQ(Confirm(id), "Session Pending");
    const auto leaveOut = [&](const char *address) { return Ask(service, "/leaveOut?id=" + id, address); };
    if (leavesOut) {
      EXPECT_EQ(leaveOut("B@x.example\r\n"), id + " : Session Pending");
    }
    EXPECT_TRUE(Ends(id));
    EXPECT_EQ(leaveOut("a@x.example"), id + " : Session Over") << "it is over";
  };
  send(true);
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example"));
  send(false);
  // The mail server goes on counting: a from the first session, then a and b from the second, in
  // which nobody was left out.
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "a@x.example", "b@x.example"));
}

/// So does the program when the person stops it. Two people share an address.
TEST_F(Platform, ASendThatHasBegunEndsOnceAllAreLeftOut) {
  const std::string id = Announce(), all = "a@x.example\r\nb@x.example\r\nc@x.example";
  std::string answer;
  mails.OnRecipient = [&](const std::string &address) {
    // Asked while the mail server is being told about b, so a has the message already and b is
    // under way. The check for an empty answer makes this happen once.
    if (address == "b@x.example" && answer.empty()) answer = Ask(service, "/leaveOut?id=" + id, all);
    return "";
  };
  EXPECT_EQ(Submit(id,
                   Archive("Hello {Name}", "Email\tName\r\na@x.example\tA\r\nb@x.example\tB\r\n"
                                           "A@x.example\tAnn\r\nc@x.example\tC\r\n"),
                   {}, 4),
            200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(answer, id + " : Session Not Pending");
  // The second line with the address of a is skipped as well, since that address was left out
  // before its turn came.
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example")) << "that one was on its way";
  // Names just the one who was kept from getting it. The address of a was left out, too, but has
  // the message.
  EXPECT_EQ(Numbers(id).ReadString(id, "leftout"), "c@x.example") << "who has it isn't free";
}

TEST_F(Platform, AStoppedSendDoesntWaitForTheNextTryOfWhoIsPutOff) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  // Ten minutes are far beyond what Ends waits, so the session can finish in time only if it ends
  // as soon as nobody is left to try.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=600"));
  service.Start();
  mails.OnRecipient = [](const std::string &address) { return address == "b@x.example" ? "450 4.2.0 later" : ""; };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  // Waits until the first try has failed, so that b is really put off when he is left out.
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "problem").empty(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  Ask(service, "/leaveOut?id=" + id, "a@x.example\r\nb@x.example");
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(Numbers(id).ReadString(id, "leftout"), "b@x.example");
}

TEST_F(Platform, RefusesWhatItCouldNotDeliverAsItWasMeant) {
  WriteFile(folder / "no.zip", "nonsense");
  const std::string good = Archive("Hello", people);
  const std::string less = Announce();
  // The upload itself is taken; that three were announced and two are in the list is noticed when
  // it is confirmed.
  EXPECT_EQ(Submit(less, good, {}, 3), 200);
  EXPECT_EQ(Confirm(less), "Upload Refused") << "one of three is missing";
  // One archive is no archive at all, the other uses {Name} and {md5} although its recipients have
  // nothing but an address. Making the second overwrites the good one, which was submitted before.
  for (const std::string &archive :
       {folder / "no.zip", Archive("{Name} {md5}", "Email\r\na@x.example\r\nb@x.example\r\n")}) {
    const std::string id = Announce();
    EXPECT_EQ(Submit(id, archive), 200);
    EXPECT_EQ(Confirm(id), "Upload Refused") << archive;
  }
  const std::string none = Announce();
  EXPECT_EQ(Submit(none, Archive("Hello", "", "<us@x.example>"), {}, 0), 200);
  EXPECT_EQ(Confirm(none), "Upload Refused") << "without any recipients, not even a line";
  const std::string late = Announce();
  // Withdrawn before its upload has come. The id has to be remembered as refused, so the upload
  // that follows is of no use.
  EXPECT_EQ(Withdraw(late), "Upload Refused");
  EXPECT_EQ(Submit(late, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(late), "Upload Refused") << "what was taken back is never delivered, however late it comes";
  EXPECT_EQ(Numbers(late).Text(), "");
}

TEST_F(Platform, AnUploadThatIsNoneIsNoFaultOfTheService) {
  int status = 0;
  // The body is no upload form, and below the form lacks an id. Both are the caller's mistakes, so
  // the answer is 400.
  Ask(service, "/submit", "nonsense", &status);
  EXPECT_EQ(status, 400);
  EXPECT_EQ(Submit("", Archive("Hello", people)), 400);
}

TEST_F(Platform, AnIdNamesNoOtherFolder) {
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  // None of these is an id, and some lead out of the folder of a session once they are decoded. If
  // one were used as a path, the withdrawal could hit the real session, which has to be delivered
  // below.
  for (const char *other : {"", "..", "../..", ".", "%2e%2e%2f"})
    Ask(service, std::string("/withdrawUpload?id=") + other, "x");
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(mails.Mails().size(), 2U);
}

TEST_F(Platform, PeopleWhoCantBeReachedAreTold) {
  std::map<std::string, int> tries;
  mails.OnRecipient = [&](const std::string &address) {
    // The long text shows that a huge answer does no harm: what is kept for the bounce is the code
    // 5.1.1.
    if (address == "a@x.example") return "550 5.1.1 " + std::string(60'000, 'x');
    // b is refused with 550 at his first try, put off with 451 at the second and accepted at the
    // third. The first code speaks of the sender's limit, so it must not count as a bounce.
    return std::string(++tries[address] == 1 ? "550 5.4.5 Daily user sending limit exceeded" // says nothing of him
                       : tries[address] < 3  ? "451 later"
                                             : "");
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello {Name}", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("b@x.example"));
  const TIni numbers = Numbers(id);
  EXPECT_EQ(numbers.ReadString(id, "npai"), "1");
  // Who has bounced counts as done, so one delivered and one bounced of two make 100.
  EXPECT_EQ(numbers.ReadString(id, "percent"), "100");
  EXPECT_EQ(Ask(service, "/getallbounces?ids=" + id), "a@x.example\t5.1.1\r\n");
  // With times=1 each line has a number as a third column.
  EXPECT_THAT(Ask(service, "/getallbounces?times=1&ids=" + id),
              testing::MatchesRegex("a@x.example\t5.1.1\t[0-9]+\r\n"));
}

/// A filter of the company's server dislikes the messages of a few, whose names are in them.
TEST_F(Platform, WhoseMessagesAreRefusedHoldUpNobodyBehindThem) {
  mails.OnRecipient = [](const std::string &address) {
    // The names a, b and c are refused and stand in the list before d, who has to get his message
    // all the same.
    return address[0] <= 'c' ? "554 5.7.1 message refused as spam" : "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\nd@x.example\tD\r\n"), {}, 4), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  // Waits for the mail instead of the end, as those who are refused stay in the session for later
  // tries.
  for (int i = 0; i < 200 && mails.Reached().empty(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_THAT(mails.Reached(), ElementsAre("d@x.example"));
}

/// The programs try to tell it all the while.
TEST_F(Platform, WhoSaidNoWhileTheServiceWasAwayAtTheTimeIsLeftOut) {
  const std::string settings = service.Data() + "../Service.ini", id = Announce();
  ASSERT_EQ(Submit(id, Archive("Hello {Name}", people), IncSecond(TDateTime::Now(), 2)), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  service.Kill();
  // The longer pause keeps the service from sending right after its start, though the time has
  // passed meanwhile. This gives the programs a moment to tell who said no.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=4"));
  std::this_thread::sleep_for(std::chrono::seconds(3));
  service.Start();
  std::this_thread::sleep_for(std::chrono::seconds(1));
  // Still accepted one second after the start, when the message is already overdue.
  EXPECT_EQ(Ask(service, "/leaveOut?id=" + id, "b@x.example"), id + " : Session Pending");
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example"));
}

TEST_F(Platform, WhoWasNeverTriedComesFirstAlsoAfterARestart) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=3"));
  service.Start();
  // Counted by the mail server while the test reads it, hence atomic.
  std::atomic<int> refused = 0;
  mails.OnRecipient = [&](const std::string &address) {
    if (address[0] != 'r') return "";
    ++refused;
    return "554 5.7.1 message refused as spam";
  };
  const std::string id = Announce();
  std::string list = "Email\tName\r\n";
  // The refused ones stand before and between the two who can be reached, and b comes last, so the
  // order of the list alone doesn't help him.
  for (const char *name : {"r1", "r2", "a", "r3", "r4", "r5", "b"}) list += std::string(name) + "@x.example\tA\r\n";
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 7), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  const auto waitFor = [&](const auto &condition) {
    for (int i = 0; i < 200 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  };
  // The service is killed once the five have been refused. After the restart it has to remember
  // that, and turn to those without a try first.
  waitFor([&] { return refused == 5; });
  service.Kill();
  service.Start();
  waitFor([&] { return mails.Reached().size() == 2; });
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
  EXPECT_EQ(refused, 5) << "they wait behind the others";
}

TEST_F(Platform, WhoUnsubscribesOrComplainsWhileASessionWaitsIsLeftOut) {
  const std::string campaign = CreateCampaign(service);
  SaveLinks(service, {{campaign, 1, service.RecipientsUrl() + "/usb/3/usb.htm?p=cf&mel=us@x.example&adm=us"}});
  // Posts to the tracked link with the recipient's key, which is the MD5 of the lowercase address.
  // The body is the one that mail programs send for a one-click unsubscription.
  const auto unsubscribe = [&](const std::string &address) { // as a mail program does
    TRequestHttpParams request;
    request.SetAddress(ParseURL(service.RecipientsUrl() + "/qv/ev?3&" + campaign + "&1&" +
                                HTTPEncode(lowercaseStringToMd5(address), true)));
    request.IsGet = false;
    request.PostData = "List-Unsubscribe=One-Click";
    EXPECT_EQ(RequestHttp(request), 200);
  };
  unsubscribe("b@x.example"); // earlier: the program knows it, and the list was made on purpose
  // More than a second, so that the unsubscription of b lies clearly before the session even where
  // times are kept in whole seconds.
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\n"), IncSecond(TDateTime::Now(), 3), 3), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  // Comes while the session waits, so it counts for it. The capital makes no difference because
  // the key is made of the lowercase address.
  unsubscribe("A@x.example");
  TDatabase(service.Data() + "Service.db")
      .Prepare("INSERT INTO complaints(session,address,day,type) VALUES('1-1','C@x.example',?,'1')")
      .Run(FormatDateTime("yyyymmdd", TDateTime::Now()));
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("b@x.example"));
  const TIni numbers = Numbers(id);
  EXPECT_EQ(numbers.ReadString(id, "percent"), "100");
  // People who were left out count as done in the percentage, but not as bounced.
  EXPECT_EQ(numbers.ReadString(id, "npai"), "0");
  EXPECT_EQ(numbers.ReadString(id, "leftout"), "a@x.example c@x.example") << "their program names them";
}

TEST_F(Platform, SoIsWhoUnsubscribesOnThePageOfTheSender) {
  const std::string campaign = CreateCampaign(service);
  std::string links = "UpdateLinksDatabase\r\n";
  for (int i = 1; i <= 4; ++i)
    links += campaign + "\t" + std::to_string(i) + "\thttp://shop.example/" + std::to_string(i) + "\r\n";
  ASSERT_THAT(Ask(service, "/qv/ev", links + campaign + "\t4\r\n"), testing::StartsWith("LinksList Saved"));
  const auto click = [&](const std::string &address, int link) {
    TRequestHttpParams request;
    request.SetAddress(ParseURL(service.RecipientsUrl() + "/qv/ev?3&" + campaign + "&" + std::to_string(link) + "&" +
                                HTTPEncode(lowercaseStringToMd5(address), true)));
    // The redirect itself is the answer that is checked; followed, it would lead to a shop that
    // doesn't exist.
    request.FollowRedirects = false;
    EXPECT_EQ(RequestHttp(request), 302);
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\n"), IncSecond(TDateTime::Now(), 3), 3), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  // After another link, a clicks the one for unsubscribing and is left out. b clicks an ordinary
  // link and stays. c follows all four, as a scanner does, so the fourth isn't taken for a wish.
  click("a@x.example", 2);
  click("a@x.example", 4);
  click("b@x.example", 1);
  for (int i = 1; i <= 4; ++i) click("c@x.example", i); // a program that checks mails
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("b@x.example", "c@x.example"));
}

TEST_F(Platform, OnlyWhoKnowsTheSecretAddressCancelsAndIsAskedFirst) {
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people), IncMinute(TDateTime::Now(), 60)), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  const TIni numbers = Numbers(id);
  EXPECT_EQ(numbers.ReadString(id, "state"), "3");
  // Opens the page of the session, either to look at it or to post the answer.
  const auto visit = [&](const std::string &authId, bool post) {
    TRequestHttpParams request;
    request.SetAddress(ParseURL(service.ProgramsUrl() + "/cancelCampaign2?lng=us&id=" + id + "&authid=" + authId));
    request.IsGet = !post;
    request.PostData = "x";
    RequestHttp(request);
    return request.Content;
  };
  const std::string authId = numbers.ReadString(id, "authid");
  EXPECT_THAT(authId, SizeIs(26));
  // An empty mark, a wrong one of the right length and one that lacks a character. They are
  // posted, the way that would cancel if the mark were right.
  for (const std::string &wrong : {std::string(), std::string(26, 'a'), authId.substr(1)})
    EXPECT_THAT(visit(wrong, true), HasSubstr("no longer valid"));
  EXPECT_THAT(visit(authId, false), HasSubstr("Cancel this campaign?"));
  EXPECT_EQ(Numbers(id).ReadString(id, "state"), "3") << "looking changes nothing";
  // The same address as before, but posted: this is what cancels. The state goes from 3 to 2, and
  // a later confirmation is refused.
  EXPECT_THAT(visit(authId, true), HasSubstr("has been canceled"));
  EXPECT_EQ(Numbers(id).ReadString(id, "state"), "2");
  EXPECT_EQ(Confirm(id), "Upload Refused");
  EXPECT_FALSE(DirectoryExists(service.Data() + "Sessions/" + id)) << "its addresses are gone";
}

TEST_F(Platform, HowASessionHasEndedSinceTheBackupIsKnownFromTheLastData) {
  const std::string backup = folder / "service.zip";
  // Made before the session exists, so the backup itself can't know how it ended.
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  const std::string id = Announce();
  ASSERT_EQ(Submit(id, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  ASSERT_TRUE(Ends(id));
  // A restore is refused while a service runs on the data, so the service has to be stopped first.
  service.Kill();
  // Restores over the data that the service has just left, from which the end of the session can
  // still be read.
  ASSERT_EQ(service.Run("--restore " + backup), 0);
  service.Start();
  EXPECT_EQ(Numbers(id).ReadString(id, "finished"), "true") << "nobody need be asked whether to write to them again";
  EXPECT_EQ(Numbers(id).ReadString(id, "state"), "1");
}

TEST_F(Platform, ARestoredServiceWritesToNobodyTwiceUnasked) {
  // Counts the messages for one name. As each name stands in one session, this tells how often
  // that session has reached him.
  const auto reached = [&](const std::string &name) { // each session has a person of its own
    return std::ranges::count(mails.Reached(), name + "@x.example");
  };
  std::atomic<bool> isBusy = true;
  // While this is on, late and open are put off, so that their sessions are half done when the
  // backup is made.
  mails.OnRecipient = [&](const std::string &address) {
    return isBusy && (address == "late@x.example" || address == "open@x.example") ? "451 later" : "";
  };
  // Uploads without confirming, so that one of the sessions can stay unconfirmed.
  const auto send = [&](const std::vector<std::string> &names, TDateTime start = {}) {
    std::string list = "Email\tName\r\n";
    for (const std::string &name : names) list += name + "@x.example\t" + name + "\r\n";
    const std::string id = Announce();
    EXPECT_EQ(Submit(id, Archive("Hello", list), start, static_cast<int>(names.size())), 200);
    return id;
  };
  // Patient for 600 pauses of 50 ms, half a minute, because the test has to get past the planned
  // times.
  const auto eventually = [](const std::function<bool()> &isSo) {
    for (int i = 0; i < 600 && !isSo(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return isSo();
  };
  // The first time falls between the backup and the restore, the second after the restore. If the
  // machine is too slow for that, an assertion below says so.
  const TDateTime soon = IncSecond(TDateTime::Now(), 6), later = IncSecond(TDateTime::Now(), 18);
  // One session for each state in which a restore can find it: over, half sent, sent since the
  // backup, planned, canceled since, not confirmed yet, and one that is due an hour later.
  const std::string finished = send({"finished"}), running = send({"early", "late"}), half = send({"has", "open"}),
                    between = send({"between", "gone"}, soon), planned = send({"planned", "sorry"}, later),
                    canceled = send({"canceled"}, later), trusted = send({"trusted"}, later),
                    dropped = send({"dropped"}, later), unconfirmed = send({"unconfirmed"}, later),
                    distant = send({"distant"}, IncMinute(later, 60));
  for (const std::string &id : {finished, running, half, between, planned, canceled, trusted, dropped, distant})
    Confirm(id);
  ASSERT_TRUE(Ends(finished));
  ASSERT_TRUE(eventually([&] { return reached("early") == 1 && reached("has") == 1; }));

  // Makes the lists of ann known before the backup. After the restore the service has to wait for
  // her until she has told who said no.
  Ask(service, "/qv/unsubscribed", "lists\tann\tAnn (office-1)\r\n*\t0\r\n");
  const std::string backup = folder / "service.zip";
  // The old file can be read by everybody. The backup that takes its place holds passwords and
  // addresses, so it must end with rights for the owner alone.
  WriteFile(backup, "an older one, open to everybody");
  std::filesystem::permissions(backup, std::filesystem::perms(0644));
  WriteFile(service.Data() + "mail-password", "geheim");
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  EXPECT_EQ(std::filesystem::status(backup).permissions(), std::filesystem::perms(0600));
  EXPECT_NE(service.Run("--restore " + backup), 0) << "a service runs there";
  const std::string secret = service.Secret();

  // This message leaves after the backup, which therefore still knows it as planned. The restored
  // service mustn't send it again.
  ASSERT_TRUE(eventually([&] { return reached("between") == 1; }));
  // Announced after the backup, so the restored service has no record of this id.
  const std::string forgotten = Announce();
  isBusy = false;
  service.Restore(backup);
  ASSERT_LT(TDateTime::Now(), later) << "this machine is too slow for this test";
  EXPECT_EQ(service.Secret(), secret);
  EXPECT_EQ(ReadFile(service.Data() + "mail-password"), "geheim");
  EXPECT_EQ(Numbers(planned).ReadString(planned, "state"), "3");
  const std::string its = "&id=" + distant + "&authid=" + Numbers(distant).ReadString(distant, "authid");
  // First posted, then merely opened; both show that the message leaves at its own time, since
  // that is still an hour away.
  for (const char *twice : {"x", ""})
    EXPECT_THAT(Ask(service, "/cancelCampaign2?lng=us&answer=send" + its, twice),
                AllOf(HasSubstr("leaves at its time"), HasSubstr(FormatDateTime("hh:nn (", IncMinute(later, 60)))));
  ASSERT_TRUE(eventually([&] { return TDateTime::Now() > IncSecond(later, 2); }));
  // Its time has passed, but the service holds it back until the programs have reported.
  EXPECT_EQ(Numbers(planned).ReadString(planned, "state"), "-1") << "somebody may have said no since the backup";
  EXPECT_EQ(Withdraw(forgotten), "Upload not found") << "nobody knows who has got it";
  const std::string mark = LifeMark();
  Ask(service, "/qv/told", "mark\t" + mark); // a colleague's program, which doesn't know who said no to this one
  std::this_thread::sleep_for(std::chrono::seconds(2));
  EXPECT_EQ(reached("planned"), 0);
  // Reports who said no, which session was stopped and which are still open. The service answers
  // with the id it doesn't know. The lists of ben are among it, those of ann are not, so the
  // planned session goes on waiting.
  EXPECT_EQ(Ask(service, "/qv/told",
                "no\t" + std::to_string(std::time(nullptr)) + "\t" + lowercaseStringToMd5("sorry@x.example") +
                    "\t1-x\r\nsession\t" + canceled + "\tstopped\r\nsession\t" + forgotten + "\topen\r\nsession\t" +
                    planned + "\topen\r\nsession\t" + trusted + "\topen\r\nsession\t" + dropped +
                    "\topen\r\nsession\t" + running + "\topen\r\nlists\tben\tBen\r\nmark\t" + mark),
            "Told\r\n" + forgotten + "\r\n");
  std::this_thread::sleep_for(std::chrono::seconds(2));
  EXPECT_EQ(reached("planned"), 0) << "somebody may have said no to a colleague";
  EXPECT_EQ(Numbers(planned).ReadString(planned, "awaited"), "Ann (office-1)");
  EXPECT_EQ(Ask(service, "/qv/unsubscribed", "lists\tben\tBen\r\n"), "awaited\tAnn (office-1)\r\n");
  // Planned and confirmed after the restore, it has to wait for ann like the older ones.
  const std::string since = send({"since"}, IncSecond(TDateTime::Now(), 2));
  Confirm(since);
  // The owner needn't wait: his answer on the page sends one session at once and ends the other,
  // though ann still hasn't reported.
  for (const auto &[id, answer] : {std::pair(trusted, "send"), std::pair(dropped, "end")}) {
    const std::string page = "/cancelCampaign2?lng=us&id=" + id + "&authid=" + Numbers(id).ReadString(id, "authid");
    EXPECT_THAT(Ask(service, page), AllOf(HasSubstr("Nobody has got it yet"), HasSubstr("Ann (office-1)")));
    Ask(service, page + "&answer=" + answer, "x");
    EXPECT_TRUE(Ends(id)) << "nobody need wait for Ann";
  }
  // One for trusted and none for dropped.
  EXPECT_EQ(reached("trusted") - reached("dropped"), 1);
  std::this_thread::sleep_for(std::chrono::seconds(3));
  EXPECT_EQ(reached("since"), 0) << "what is planned after the restore waits, too";
  // The last report that was awaited. Now the planned sessions leave, without sorry, who said no
  // meanwhile.
  Ask(service, "/qv/told", "lists\tann\tAnn (office-1)\r\nmark\t" + mark);
  EXPECT_EQ(Ask(service, "/qv/unsubscribed", "lists\tben\tBen\r\n"), "");
  ASSERT_TRUE(Ends(planned) && Ends(since)) << "they leave now";
  EXPECT_EQ(reached("sorry") + reached("canceled"), 0);
  EXPECT_EQ(Numbers(canceled).ReadString(canceled, "reason"), "5");
  // Of these the service can't tell by itself who may be written to, so they stay until the owner
  // has decided.
  for (const std::string &id : {running, between, unconfirmed}) {
    EXPECT_EQ(Numbers(id).ReadString(id, "state"), "0") << "waits for its owner";
    EXPECT_EQ(Numbers(id).ReadString(id, "reason"), "8");
  }
  for (const char *once : {"finished", "early", "between", "planned"}) EXPECT_EQ(reached(once), 1) << once;
  EXPECT_EQ(reached("late") + reached("unconfirmed"), 0);

  // Opens the page, checks that it speaks of one person who has the message, and gives the owner's
  // answer. When that is "end", asking again, posted or not, has to show the same page.
  const auto answer = [&](const std::string &id, const std::string &leaves) {
    const std::string page = "/cancelCampaign2?lng=us&id=" + id + "&authid=" + Numbers(id).ReadString(id, "authid");
    EXPECT_THAT(Ask(service, page),
                AllOf(HasSubstr("have this message: <b>1</b>"), HasSubstr("&amp;answer=" + leaves)));
    const std::string shown = Ask(service, page + "&answer=" + leaves, "x");
    for (const char *again : {"x", ""}) {
      EXPECT_TRUE(leaves == "send" || Ask(service, page + "&answer=end", again) == shown) << "nothing is on its way";
    }
    return shown;
  };
  // Leaving somebody out still works while the session waits for its owner.
  EXPECT_THAT(Ask(service, "/leaveOut?id=" + between, "gone@x.example"), HasSubstr("Session Asking"));
  EXPECT_THAT(Ask(service, "/cancelCampaign2?lng=us&id=" + unconfirmed +
                               "&authid=" + Numbers(unconfirmed).ReadString(unconfirmed, "authid")),
              HasSubstr("Nobody has got it yet"))
      << "its time was still to come";
  EXPECT_THAT(answer(running, "send"), HasSubstr("is being sent"));
  EXPECT_THAT(answer(between, "end"), HasSubstr("Nobody else"));
  EXPECT_TRUE(Ends(running));
  EXPECT_TRUE(Ends(between));
  EXPECT_EQ(Numbers(between).ReadString(between, "reason"), "8") << "its people stay marked as sent";
  EXPECT_THAT(answer(half, "end"), HasSubstr("Nobody else"));
  EXPECT_TRUE(Ends(half));
  // Of the two people, has got the message and open was put off, so he is the one whose name is
  // given.
  EXPECT_EQ(Numbers(half).ReadString(half, "indoubt"), "open@x.example") << "the others have it";
  for (const char *once : {"early", "late", "between"}) EXPECT_EQ(reached(once), 1) << once;

  service.Kill();
  // Moves the time of the question back by 31 days instead of waiting. The service is stopped
  // meanwhile and finds the older time at its start.
  TDatabase(service.Data() + "Service.db").Execute("UPDATE sessions SET asked = asked - 31 * 24 * 60 * 60");
  service.Start();
  EXPECT_TRUE(Ends(unconfirmed)) << "nobody has answered for a month";
  // The folder may go a little later than the session ends, so this gives it some seconds.
  for (int i = 0; i < 100 && DirectoryExists(service.Data() + "Sessions/" + unconfirmed); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_FALSE(DirectoryExists(service.Data() + "Sessions/" + unconfirmed)) << "its addresses are gone";
  EXPECT_EQ(reached("unconfirmed"), 0);
}

TEST_F(Platform, WhomItHasForgottenSinceTheBackupIsNotCountedAsNobody) {
  std::atomic<bool> isOpen = true;
  // a bounces at once. b and c are put off until isOpen is cleared, so their bounces come after
  // the backup.
  mails.OnRecipient = [&](const std::string &address) {
    return address == "a@x.example" ? "550 5.1.1 unknown" : isOpen ? "450 4.2.0 later" : "550 5.1.1 unknown";
  };
  const std::string id = Announce(), backup = folder / "service.zip";
  ASSERT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\n"), {}, 3), 200);
  Confirm(id);
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "npai") != "1"; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  isOpen = false;
  ASSERT_TRUE(Ends(id));
  // These are two texts put together: npai is "3" and forgotten is still empty, so the result is
  // "3".
  EXPECT_EQ(Numbers(id).ReadString(id, "npai") + Numbers(id).ReadString(id, "forgotten"), "3");
  service.Restore(backup);
  // The program says that the session was delivered. The restored service believes it, but knows
  // the bounce of a alone.
  Ask(service, "/qv/told", "session\t" + id + "\tdelivered\r\nmark\t" + LifeMark());
  ASSERT_TRUE(Ends(id));
  // Tells the program that the number of bounces is incomplete, so that it doesn't take the others
  // for reached.
  EXPECT_EQ(Numbers(id).ReadString(id, "forgotten"), "true");
}

TEST_F(Platform, WhatAProgramHasGivenUpStaysSoAfterARestore) {
  const std::string id = Announce(), backup = folder / "service.zip";
  ASSERT_EQ(Submit(id, Archive("Hello", people), {}, 2), 200);
  // Uploaded but not confirmed at this point, so the backup knows nothing of the send that
  // follows.
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  Confirm(id);
  ASSERT_TRUE(Ends(id));
  const size_t reached = mails.Reached().size();
  service.Restore(backup);
  ASSERT_EQ(Numbers(id).ReadString(id, "state"), "0") << "it asks";
  const std::string page = "/cancelCampaign2?id=" + id + "&authid=" + Numbers(id).ReadString(id, "authid");
  // The program has given the session up. The owner's answer comes after that and can't revive it,
  // which the number of mails confirms below.
  Ask(service, "/qv/told", "session\t" + id + "\tlost\r\nmark\t" + LifeMark());
  Ask(service, page + "&answer=send", "x");
  ASSERT_TRUE(Ends(id));
  EXPECT_EQ(Numbers(id).ReadString(id, "reason"), "8") << "nobody who may have it is free";
  EXPECT_EQ(mails.Reached().size(), reached);
}

/// From Friday evening on, say: nobody looks before Monday, or after the holidays.
TEST_F(Platform, AMailServerThatPutsEverybodyOffMakesNoBounces) {
  std::atomic<bool> isBroken = true;
  std::atomic<int> tries = 0;
  mails.OnRecipient = [&](const std::string &address) {
    // Adds 1 for each try with b, c or d, as a bool counts as 0 or 1. a gets his message and isn't
    // counted.
    tries += address != "a@x.example";
    return isBroken && address != "a@x.example" ? "450 4.7.1 Client host rejected: cannot find your hostname" : "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\nd@x.example\tD\r\n"), {}, 4), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  const auto waitForTries = [&] {
    // Six tries are two rounds for the three who are put off. Then the count starts again from 0
    // for the next wait.
    for (int i = 0; i < 200 && tries < 6; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_GE(tries.exchange(0), 6);
  };
  waitForTries();
  // Three days and then seven more make ten. Moving the times of the session back stands for the
  // waiting, and after each step the tries go on and no bounce is noted.
  for (const int days : {3, 7}) { // since the last time
    service.Kill();
    TDatabase(service.Data() + "Service.db")
        .Execute(fmt::format("UPDATE sessions SET start = start - {0}, created = created - {0}", days * 24 * 60 * 60));
    service.Start();
    waitForTries();
    EXPECT_EQ(Ask(service, "/getallbounces?ids=" + id), "");
  }
  isBroken = false;
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), SizeIs(4));
}

TEST_F(Platform, WhoIsPutOffGetsAnotherTryHoweverLongASendTakes) {
  std::atomic<bool> isSlow = true, isKnown = false;
  mails.OnRecipient = [&](const std::string &address) {
    // Holds b up for five seconds at most, which leaves time to kill the service in the middle of
    // his try.
    for (int i = 0; i < 100 && isSlow && address == "b@x.example"; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // c is put off the first time and accepted afterwards.
    return address == "c@x.example" && !isKnown.exchange(true) ? "451 4.2.0 greylisted" : "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\n"), {}, 3), 200);
  Confirm(id);
  while (mails.Reached().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  service.Kill();
  isSlow = false;
  // The send now seems to have begun two days ago. That c was put off must not count as his last
  // try because of it.
  TDatabase(service.Data() + "Service.db").Execute("UPDATE sessions SET start = start - 2 * 24 * 60 * 60");
  service.Start();
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example", "c@x.example"));
}

/// The mail server refuses, or the service was off for a night.
TEST_F(Platform, NobodyIsMailedLongAfterTheTime) {
  std::atomic<bool> isRefusing = true;
  mails.OnRecipient = [&](const std::string &) { return isRefusing ? "451 4.7.1 sender refused" : ""; };
  const std::string id = Announce(), unwanted = Announce();
  for (const std::string &session : {id, unwanted}) {
    // The archive is made anew for each session, with the same content.
    EXPECT_EQ(Submit(session, Archive("Hello", people)), 200);
    EXPECT_EQ(Confirm(session), "Upload Confirmed");
  }
  // Waits for a value for about ten seconds and returns what is there then, so a failed comparison
  // shows the real value.
  const auto eventually = [&](const char *key, const std::string &value) {
    for (int i = 0; i < 200 && Numbers(id).ReadString(id, key) != value; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return Numbers(id).ReadString(id, key);
  };
  // The value x never comes, so this waits out the whole time and takes the problem as it stands,
  // with several tries behind it.
  EXPECT_EQ(eventually("problem", "x").substr(0, 3), "451");
  EXPECT_NE(Numbers(id).ReadString(id, "authid"), "") << "it can be canceled";

  service.Kill();
  TDatabase(service.Data() + "Service.db")
      .Execute("UPDATE sessions SET created = created - 3600, start = start - 3600");
  isRefusing = false;
  service.Start();
  EXPECT_EQ(eventually("state", "0"), "0");
  EXPECT_THAT(mails.Reached(), IsEmpty());
  const auto pageOf = [&](const std::string &session) {
    return "/cancelCampaign2?lng=us&id=" + session + "&authid=" + Numbers(session).ReadString(session, "authid");
  };
  const std::string page = pageOf(id);
  EXPECT_THAT(Ask(service, page), HasSubstr("Nobody has got it yet"));
  EXPECT_THAT(Ask(service, page + "&answer=send", "x"), HasSubstr("is being sent"));
  // The other session gets the opposite answer, so the two mails that arrive in the end are those
  // of the first.
  EXPECT_THAT(Ask(service, pageOf(unwanted) + "&answer=end", "x"), HasSubstr("has been canceled"));
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), SizeIs(2));
}

/// After a quarter of an hour its owner would have to say whether it leaves, and his computer may be off.
TEST_F(Platform, ACampaignIsTriedAgainSoonWhileNobodyHasIt) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  // With 45 seconds between tries, Ends would run out of time. The session can finish in it only
  // if it is tried again earlier, because nobody has the message yet.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=45"));
  service.Start();
  std::atomic<int> asked = 0;
  // Puts off the first two tries, whoever they are for, and accepts what follows.
  mails.OnRecipient = [&](const std::string &) { return ++asked <= 2 ? "450 4.2.0 greylisted" : ""; };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

TEST_F(Platform, WhatWaitsBehindOthersLeavesAlsoAfterARestart) {
  std::atomic<bool> isSlow = true;
  mails.OnRecipient = [&](const std::string &address) {
    // Keeps the first session busy, so that the planned one becomes due behind it.
    for (int i = 0; i < 100 && isSlow && address == "b@x.example"; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return "";
  };
  const std::string first = Announce();
  EXPECT_EQ(Submit(first, Archive("Hello", people)), 200);
  Confirm(first);
  while (mails.Reached().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  const std::string planned = Announce();
  EXPECT_EQ(Submit(planned, Archive("Hello", people), IncSecond(TDateTime::Now(), 2), 2, UTCTimeNow()), 200);
  Confirm(planned);
  service.Kill();
  isSlow = false;
  TDatabase(service.Data() + "Service.db")
      .Execute("UPDATE sessions SET start = start - 3600, created = created - 7200, since = since - 7200");
  service.Start();
  EXPECT_TRUE(Ends(first));
  EXPECT_TRUE(Ends(planned)) << "its owner needn't answer for it";
  // Two sessions with two people each.
  EXPECT_THAT(mails.Reached(), SizeIs(4));
}

TEST_F(Platform, NobodyWaitsForAProviderThatTakesNoMore) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  // A minute between the tries is longer than the test waits, so nobody can be reached by a second
  // round.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=60"));
  service.Start();
  // Two providers refuse at the recipient, one for the moment and one for good; a third refuses
  // after it has seen the message, in the callback below.
  mails.OnRecipient = [&](const std::string &address) {
    return address.ends_with("@full.example")     ? "450 4.7.28 too many messages for this provider"
           : address.ends_with("@strict.example") ? "554 5.7.1 message refused as spam"
                                                  : "";
  };
  mails.OnMessage = [&](const TMailServer::TMail &mail) {
    return mail.Recipients[0].ends_with("@reader.example") ? "554 5.7.1 spam" : "";
  };
  std::string list = "Email\tName\r\n";
  // Seven people at each of four providers make the 28. Those who can be reached stand last,
  // behind 21 others.
  for (const char *domain : {"strict", "reader", "full", "x"})
    for (int i = 0; i < 7; ++i) list += "a" + std::to_string(i) + "@" + domain + ".example\tA\r\n";
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 28), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  for (int i = 0; i < 200 && mails.Reached().size() < 7; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_THAT(mails.Reached(), SizeIs(7)) << "in the first minute";
}

TEST_F(Platform, AServerThatHangsUpNowAndThenHoldsUpNobody) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=60"));
  service.Start();
  std::set<std::string> addressed, written; // at the first try it hangs up, with or without a word
  // The first digit of the number decides: a12 has '1', whose code is odd, so he is accepted here
  // and meets the 421 after the message. a2 is even and loses the connection here. The sets let
  // both through at their second try.
  mails.OnRecipient = [&](const std::string &address) {
    return address[1] % 2 == 0 && addressed.insert(address).second ? "-" : "";
  };
  mails.OnMessage = [&](const TMailServer::TMail &mail) {
    const std::string &address = mail.Recipients[0];
    return address[1] % 2 != 0 && written.insert(address).second ? "421 4.7.0 too many, closing" : "";
  };
  std::string list = "Email\tName\r\n";
  for (int i = 0; i < 30; ++i) list += "a" + std::to_string(i) + "@x.example\tA\r\n";
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 30), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  EXPECT_TRUE(Ends(id));
  const std::vector<std::string> reached = mails.Reached();
  EXPECT_THAT(reached, SizeIs(30));
  // The set drops repetitions. 30 messages for 30 different addresses mean that nobody was
  // forgotten or served twice.
  EXPECT_EQ(std::set(reached.begin(), reached.end()).size(), 30U) << "nobody twice";
}

TEST_F(Platform, WhoIsPutOffDoesntWaitForAllWhoseProviderRefuses) {
  std::atomic<int> tries = 0;
  mails.OnRecipient = [&](const std::string &address) {
    if (address.ends_with("@strict.example")) return "554 5.7.1 message refused as spam";
    // Counts the tries with a alone, since the others have returned before. He is put off once and
    // then accepted.
    return ++tries == 1 ? "451 4.2.0 greylisted" : "";
  };
  std::string list = "Email\tName\r\na@x.example\tA\r\n";
  for (int i = 0; i < 60; ++i) list += "a" + std::to_string(i) + "@strict.example\tA\r\n";
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 61), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  // About five seconds, which has to be enough for his second try although sixty refused people
  // are in the same session.
  for (int i = 0; i < 100 && mails.Reached().empty(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example"));
}

TEST_F(Platform, AReminderDoesntOvertakeItsMessage) {
  const std::string settings = service.Data() + "../Service.ini";
  service.Kill();
  // b would be tried again after a minute. That the test ends earlier shows that the reminder
  // brings his first message along.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=60"));
  service.Start();
  std::atomic<bool> isAway = true;
  mails.OnRecipient = [&](const std::string &address) {
    return isAway && address == "b@x.example" ? "451 4.4.1 no answer from host" : "";
  };
  const std::string first = Announce(), reminder = Announce();
  EXPECT_EQ(Submit(first, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(first), "Upload Confirmed");
  // The reminder is uploaded after b has been put off, so that there is a message it could
  // overtake.
  for (int i = 0; i < 200 && Numbers(first).ReadString(first, "problem").empty(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  isAway = false;
  EXPECT_EQ(Submit(reminder, Archive("Remember", "Email\tName\r\nb@x.example\tB\r\n"), {}, 1), 200);
  EXPECT_EQ(Confirm(reminder), "Upload Confirmed");
  EXPECT_TRUE(Ends(reminder));
  // Hello for a, Hello for b, and the reminder last.
  ASSERT_THAT(mails.Mails(), SizeIs(3));
  EXPECT_THAT(mails.Mails()[1].Text, HasSubstr("Hello"));
  EXPECT_THAT(mails.Mails()[2].Text, HasSubstr("Remember"));
}

TEST_F(Platform, WhatHoldsUpMostPeopleIsTold) {
  // Two providers give the same reason, and their answers differ in the address they quote. These
  // belong together: 8 + 8 = 16 people, more than the 9 at the third provider, though that one
  // alone is the largest group.
  mails.OnRecipient = [](const std::string &address) {
    return address.ends_with("@small.example")    ? "450 4.7.28 too many messages"
           : address.ends_with("@strict.example") ? "550 5.7.1 <" + address + "> content rejected as spam"
           : address.ends_with("@same.example")   ? "550 5.7.1 <" + address + "> content rejected as spam"
                                                  : "";
  };
  std::string list = "Email\tName\r\n";
  for (const char *domain : {"x", "strict", "same", "small"})
    for (int i = 0; i < (domain == std::string("small") ? 9 : 8); ++i)
      list += "a" + std::to_string(i) + "@" + domain + ".example\tA\r\n";
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 33), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  TIni numbers;
  for (int i = 0; i < 200 && numbers.ReadString(id, "problem").empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    numbers = Numbers(id);
  }
  EXPECT_THAT(numbers.ReadString(id, "problem"), HasSubstr("content rejected as spam"));
  EXPECT_EQ(numbers.ReadString(id, "heldup"), "16");
  // Of the 33, the eight at x have their message; 8 + 8 + 9 = 25 still wait.
  EXPECT_EQ(numbers.ReadString(id, "waiting"), "25");
}

/// Three whose messages it dislikes say nothing of the others there.
TEST_F(Platform, WhoWasSkippedWithHisProviderIsTriedLater) {
  mails.OnRecipient = [](const std::string &address) {
    return address[0] == 'r' ? "554 5.7.1 message refused as spam" : "";
  };
  // Three refusals come first at the same provider. a and b stand behind them there, so they may
  // be passed over at first but need a later try; c is with somebody else.
  std::string list = "Email\tName\r\n";
  for (const char *address : {"r1@x", "r2@x", "r3@x", "a@x", "b@x", "c@y"})
    list += address + std::string(".example\tA\r\n");
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, 6), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  for (int i = 0; i < 200 && mails.Reached().size() < 3; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example", "c@y.example"));
}

TEST_F(Platform, ASessionThatCantGoOnSaysWhy) {
  std::atomic<bool> isRefusing = true;
  // Both are declared before the callback, which uses them while the session runs. The value
  // "unknown" shows whether the callback has come to ask at all.
  std::string id, problemAfterwards = "unknown";
  mails.OnRecipient = [&](const std::string &address) {
    // Asks in the middle of the delivery to c: once the send goes on, the old problem must be
    // gone, not just when it is over.
    if (address == "c@x.example" && !isRefusing) problemAfterwards = Numbers(id).ReadString(id, "problem");
    return isRefusing && address != "a@x.example" ? "451 4.7.1 enough for today" : "";
  };
  id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people + "c@x.example\tC\r\n"), {}, 3), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  TIni numbers;
  for (int i = 0; i < 200 && numbers.ReadString(id, "problem").empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    numbers = Numbers(id);
  }
  EXPECT_EQ(numbers.ReadString(id, "problem"), "451 4.7.1 enough for today");
  // One of three has his message, which gives 33 percent.
  EXPECT_EQ(numbers.ReadString(id, "state") + " " + numbers.ReadString(id, "percent"), "1 33");
  EXPECT_EQ(numbers.ReadString(id, "waiting"), "2");
  isRefusing = false;
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(problemAfterwards, "") << "it goes on";
}

TEST_F(Platform, AServerThatHangsUpIsQuotedWithoutAdviceForWhoeverSendsByHimself) {
  mails.OnRecipient = [&](const std::string &address) {
    // Ends the connection with a word each time, so b stays unreached and the answer of the server
    // is what can be told.
    return address == "b@x.example" ? "421 4.7.0 too many, closing" : "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  for (int i = 0; i < 400 && Numbers(id).ReadString(id, "problem").empty(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  // Compared as a whole, so that nothing may be added to the words of the server.
  EXPECT_EQ(Numbers(id).ReadString(id, "problem"), "421 4.7.0 too many, closing");
}

TEST_F(Platform, WhoDoesntExistIsNoReasonToWait) {
  std::atomic<bool> isFull = true;
  mails.OnRecipient = [&](const std::string &address) {
    // b is refused for good, a is put off. What is shown as the problem has to be the reason why
    // the session still waits, hence the answer about a.
    return address == "b@x.example" ? "550 5.1.1 unknown" : isFull ? "452 4.2.2 mailbox full" : "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "problem").empty(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(Numbers(id).ReadString(id, "problem"), "452 4.2.2 mailbox full");
  isFull = false;
  EXPECT_TRUE(Ends(id));
}

TEST_F(Platform, ARefusedPasswordIsTriedOnceAndANewOneAtTheNextTry) {
  const std::string settings = service.Data() + "../Service.ini", password = service.Data() + "mail-password";
  service.Kill();
  // The added line makes the service log in, with the password from the file beside its data.
  WriteFile(settings, Replace(ReadFile(settings), "RetrySeconds=1", "RetrySeconds=3\nUser=me"));
  // The line break at the end is no part of the password; the login that is expected below holds
  // just "new".
  WriteFile(password, "old\n");
  std::atomic<int> refused = 0;
  mails.OnLogin = [&](const std::string &login) {
    if (login == "AG1lAG5ldw==") return ""; // "me" and "new"
    ++refused;
    return "535 5.7.8 authentication failed";
  };
  // Started after the callback is in place, so that no login goes by uncounted.
  service.Start();
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello {Name}", people)), 200);
  EXPECT_EQ(Confirm(id), "Upload Confirmed");
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "problem").empty(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_THAT(Numbers(id).ReadString(id, "problem"), HasSubstr("535"));
  // Two people wait, but the refused password is used once and not again for the second of them.
  EXPECT_EQ(refused, 1) << "servers lock accounts after a few";
  // The service isn't restarted: it has to read the file again at its next try, after three
  // seconds.
  WriteFile(password, "new\n");
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(refused, 1);
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

TEST_F(Platform, PeopleReadInTheirLanguageWhyABackupFailed) {
  const auto account = [&] { return DecodeURLBase64(Ask(service, "/qv/account"), false); };
  // No folder can be made under /proc, so the backup fails, and the account then points to a page
  // with the reason.
  EXPECT_NE(service.Run("--backup /proc/none/service.zip"), 0);
  EXPECT_THAT(account(), HasSubstr("/pages/backup"));
  EXPECT_THAT(Ask(service, "/pages/backup?lng=de"), HasSubstr("/proc/none: Diese Datei"));
  // A name of 300 characters is longer than Linux file systems allow.
  EXPECT_NE(service.Run("--backup /" + std::string(300, 'a') + "/service.zip"), 0);
  EXPECT_THAT(Ask(service, "/pages/backup?lng=de"), HasSubstr(": Der Name "));
  EXPECT_EQ(service.Run("--backup " + (folder / "service.zip")), 0);
  // A backup that works takes the notice away again, while the page itself still opens and says
  // so.
  EXPECT_THAT(account(), testing::Not(HasSubstr("/pages/backup")));
  EXPECT_THAT(Ask(service, "/pages/backup?lng=us"), HasSubstr("is backed up again"));
  // With a limit of 0 on the size of files, writes fail as on a full disk. The trap makes them
  // return an error; the signal would otherwise end the program before it could say why.
  EXPECT_NE(service.Run("--backup " + (folder / "service.zip"), "trap '' XFSZ; ulimit -f 0; "), 0);
  EXPECT_THAT(account(), HasSubstr("/pages/backup")) << "the reason has no room either";
  EXPECT_THAT(Ask(service, "/pages/backup?lng=us"), HasSubstr("The disk is full"));
}

TEST_F(Platform, ABackupWaitsForTheOneBefore) {
  ForcePath(service.Data() + "Backup/");
  // The test itself plays the backup that is still at work, by holding the lock on its folder.
  std::optional<TDataFolderLock> other(service.Data() + "Backup/");
  // Frees the lock after half a second. As it is declared after the lock, the thread is joined
  // before the lock goes.
  const std::jthread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    other.reset();
  });
  EXPECT_EQ(service.Run("--backup " + (folder / "service.zip")), 0);
  // Empty only if the lock was freed before Run came back, which means that the second backup did
  // wait.
  EXPECT_FALSE(other);
}

TEST_F(Platform, ASessionWithoutItsMessageIsNoSuccess) {
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people), IncSecond(TDateTime::Now(), 2)), 200);
  EXPECT_EQ(Confirm(id), "Session Pending");
  // The service has already confirmed the session, and finds its files gone when the time comes.
  std::filesystem::remove_all(service.Data() + "Sessions/" + id);
  EXPECT_TRUE(Ends(id));
  // The session ends instead of being tried forever, and its state isn't that of a delivered one.
  EXPECT_EQ(Numbers(id).ReadString(id, "state"), "2");
  EXPECT_EQ(Numbers(id).ReadString(id, "reason"), "8");
}

/// A disk that was repaired may lack a file.
TEST_F(Platform, NobodyGetsAMessageTwiceWhenTheRecordOfItsSendIsLost) {
  mails.OnRecipient = [](const std::string &address) { return address == "b@x.example" ? "451 later" : ""; };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  Confirm(id);
  // At 50 percent a has his message and this is counted; b is put off and keeps the session open.
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "percent") != "50"; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  service.Kill();
  const std::string sessions = service.Data() + "Sessions/";
  // Without this record the service can't tell which of the two was reached. It has to end the
  // session, since sending again might give a the message twice.
  std::filesystem::remove(sessions + id + "/Delivered");
  // A folder with addresses for an id that the service has no session of; it has to be cleared
  // away at the start.
  ForcePath(sessions + "1-5/");
  WriteFile(sessions + "1-5/Recipients.txt", people);
  service.Start();
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(Numbers(id).ReadString(id, "reason"), "8");
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example"));
  EXPECT_FALSE(DirectoryExists(sessions + "1-5")) << "of one that ended just as the service was killed";
}

TEST_F(Platform, SoItIsWhenTheServiceWasKilledBeforeItHadCounted) {
  std::atomic<bool> isSlow = true;
  mails.OnRecipient = [&](const std::string &address) {
    // The kill falls into the delivery to b, when a has his message but the service may not have
    // counted him yet.
    for (int i = 0; i < 100 && isSlow && address == "b@x.example"; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  Confirm(id);
  while (mails.Reached().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  service.Kill();
  isSlow = false;
  // Now neither the record nor a count tells that somebody was reached, and the service still
  // mustn't begin again.
  std::filesystem::remove(service.Data() + "Sessions/" + id + "/Delivered");
  service.Start();
  EXPECT_TRUE(Ends(id));
  EXPECT_EQ(Numbers(id).ReadString(id, "reason"), "8");
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example"));
}

TEST_F(Platform, ACampaignThatIsAskedAboutAsItBeginsKeepsItsMessage) {
  const std::string mark = LifeMark();
  std::atomic<bool> isPutBack = false;
  mails.OnRecipient = [&](const std::string &) {
    // Sent once, at the first recipient. The mark of the running service together with such a high
    // number is what makes it notice that it was put back, just between the address and the
    // message.
    if (!isPutBack.exchange(true)) Ask(service, "/qv/unsubscribed", "life\t" + mark + "\r\n*\t90000000000000\r\n");
    return "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", people)), 200);
  Confirm(id);
  for (int i = 0; i < 200 && Numbers(id).ReadString(id, "state") != "0"; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  std::this_thread::sleep_for(std::chrono::seconds(1));
  // The mail server accepted the address, yet the message mustn't follow before the owner has
  // answered.
  EXPECT_THAT(mails.Reached(), IsEmpty());
  // The owner lets it go on and the program reports the session as open. The message then has to
  // be there still and reach both people.
  Ask(service, "/cancelCampaign2?lng=us&answer=send&id=" + id + "&authid=" + Numbers(id).ReadString(id, "authid"), "x");
  Ask(service, "/qv/told", "session\t" + id + "\topen\r\nmark\t" + LifeMark());
  EXPECT_TRUE(Ends(id));
  EXPECT_THAT(mails.Reached(), ElementsAre("a@x.example", "b@x.example"));
}

TEST_F(Platform, ASendStopsWhenTheServiceNoticesThatItWasPutBack) {
  std::string list = "Email\tName\r\n";
  // At 50 ms for each address, 200 of them one after another take ten seconds, so the send is far
  // from over when the report comes.
  constexpr int count = 200;
  for (int i = 0; i < count; ++i) list += "r" + std::to_string(i) + "@x.example\tR\r\n";
  mails.OnRecipient = [](const std::string &) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return "";
  };
  const std::string id = Announce();
  EXPECT_EQ(Submit(id, Archive("Hello", list), {}, count), 200);
  Confirm(id);
  while (mails.Reached().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  Ask(service, "/qv/unsubscribed", "life\t" + LifeMark() + "\r\n*\t90000000000000\r\n");
  // The service may need some seconds to notice and to finish what is under way. What counts is
  // that fewer than 200 were reached and that a second later the number is still the same.
  std::this_thread::sleep_for(std::chrono::seconds(6));
  const size_t reached = mails.Reached().size();
  EXPECT_LT(reached, count);
  std::this_thread::sleep_for(std::chrono::seconds(1));
  EXPECT_EQ(mails.Reached().size(), reached);
  EXPECT_EQ(Numbers(id).ReadString(id, "state"), "0") << "its owner says whether it goes on";
}

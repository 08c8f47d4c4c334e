#include "reports/ResultsDownload.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/TrackedLinks.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "reports/ScriptedService.h"
#include "reports/SentMessages.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

class ResultsDownload : public Test {
protected:
  ResultsDownload() {
    for (const char *part : {"Html/", "Tracking/", "Recipients/"}) ForcePath(request.CampaignFolder + part);
    WriteFile(request.CampaignFolder + "Recipients/Recipients.txt", "Email\r\nr1@example.com\r\nr2@example.com\r\n");
    WriteFile(request.CampaignFolder + "Recipients/Recipients.tabdeftvl",
              "#TABDEF\t1\t9\t5\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\n#END\r\n");
  }
  void TearDown() override { TCheats().ApplyCheatsHosts(); }
  TDownloadTrackingResult Run() {
    std::optional<TDownloadTrackingResult> result;
    const TJobHandle job = StartDownloadTrackingResults(
        jobs, request, {.OnEnd = [&](const TDownloadTrackingResult &ended) { result = ended; }});
    EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
    return result.value_or(TDownloadTrackingResult());
  }
  bool Has(const char *file) const { return FileExists(request.CampaignFolder + file); }

  TTemporaryFolder folder{MemoryDisk()};
  TDownloadTrackingJob request{
      .CampaignId = "c1", .CampaignFolder = folder / "Campaign/", .Places = {folder / "Lists/"}, .TimeOut = 5000};
  TScriptedAsk person;
  TJobs jobs{person};
};

TEST_F(ResultsDownload, BringsTheHitsOfTheServiceOnce) {
  const TServicePeer service;
  LetServiceBe(service.ProgramsUrl());
  request.Secret = service.Secret();
  request.CampaignId = CreateCampaign(service);
  SaveLinks(service, {{request.CampaignId, 1, "http://example.com/"}});
  WriteFile(request.CampaignFolder + CampaignFile::Preferences, "[Tracking]\r\nIDCMP=" + request.CampaignId + "\r\n");
  const auto visit = [&](int32_t link, int recipient) {
    TRequestHttpParams params;
    params.SetAddress(ParseURL(service.RecipientsUrl()));
    params.Path = HitPath(request.CampaignId, link, recipient);
    params.FollowRedirects = false;
    RequestHttp(params);
  };
  visit(-1, 1);
  visit(1, 2);
  visit(1, 3); // nobody of the list
  TDownloadTrackingResult result = Run();
  EXPECT_EQ(result.Code, DownloadCode::Done) << result.ErrorText;
  EXPECT_EQ(result.Counters, (TMergeCounters{3, 1, 2, 0}));
  EXPECT_FALSE(Has(ResultsFile::Delivered) || Has(CampaignFile::OwedDeletion));
  result = Run();
  EXPECT_EQ(result.Code, DownloadCode::NothingNew);
  EXPECT_EQ(result.Counters, TMergeCounters());

  // A colleague has the campaign among his own, or the folder comes back from a backup.
  const std::string first = request.CampaignFolder, older = folder / "Older/";
  CopyTree(first, older);
  DelTree(older + "Tracking/");
  request.CampaignFolder = older;
  EXPECT_EQ(Run().Counters, (TMergeCounters{3, 1, 2, 0}));
  visit(1, 1);
  for (const std::string &campaign : {older, first, older, first}) {
    request.CampaignFolder = campaign;
    result = Run();
  }
  EXPECT_EQ(result.Code, DownloadCode::NothingNew);
  EXPECT_EQ(ReadFile(first + CampaignFile::TrackingResults), ReadFile(older + CampaignFile::TrackingResults));
}

/// And his question has waited long enough for a colleague to send the next message, before he answers or while the hits come.
TEST_F(ResultsDownload, HitsAreThoseOfTheMessageThatTheCampaignHasNow) {
  const TServicePeer service;
  request.Secret = service.Secret();
  LetServiceBe(service.ProgramsUrl());
  request.CampaignId = CreateCampaign(service);
  const std::string next = CreateCampaign(service);
  for (const std::string &id : {next, request.CampaignId}) { // the former one has the later hit
    TRequestHttpParams visit;
    visit.SetAddress(ParseURL(service.RecipientsUrl()));
    visit.Path = HitPath(id, -1, id == next ? 1 : 2);
    RequestHttp(visit);
  }
  const std::string settings = request.CampaignFolder + CampaignFile::Preferences;
  WriteFile(settings, "[Tracking]\r\nIDCMP=" + next + "\r\n");
  WriteFile(request.CampaignFolder + ResultsFile::Delivered, "202412240830\t" + RecipientKey(2) + "\t-1\t#2\r\n");
  EXPECT_EQ(MergeNewResults(request.CampaignFolder, request.Places, nullptr, request.CampaignId), TMergeCounters());
  EXPECT_EQ(Run().Counters.Opens, 1);
  EXPECT_THAT(ReadFile(request.CampaignFolder + CampaignFile::TrackingResults), HasSubstr(RecipientKey(1)));
}

TEST_F(ResultsDownload, TellsWhichRequestFailed) {
  const std::string refused = "HTTP/1.1 500 No\r\nContent-Length: 0\r\n\r\n";
  const std::string none = TRawServer::Ok("GetResults : OK.\r\nHits = 0\r\nZmlsZQ");
  const struct {
    const char *request;
    std::string answer;
    DownloadCode code;
    const char *errorText;
  } cases[] = {{"account", refused, DownloadCode::NoRightsAnswer, ""},
               {"account", TRawServer::Ok("?"), DownloadCode::NotAllowed, ""},
               {"GetResults", refused, DownloadCode::NoResultsAnswer, "Status = 500"},
               {"GetResults", none, DownloadCode::NothingNew, ""},
               {"GetResults", TRawServer::Ok("Unknown"), DownloadCode::NothingNew, "Unknown"},
               {"GetResults", TRawServer::Ok(""), DownloadCode::NothingNew, ""},
               {"file", refused, DownloadCode::NotDownloaded, ""}};
  for (const auto &expected : cases) {
    TScriptedService service;
    service.Answers[expected.request] = expected.answer;
    LetServiceBe(service.Address());
    const TDownloadTrackingResult result = Run();
    EXPECT_EQ(result.Code, expected.code) << expected.request;
    EXPECT_EQ(result.ErrorText, expected.errorText) << expected.request;
    EXPECT_FALSE(Has(ResultsFile::Delivered) || Has("Tracking/Results.txt")) << expected.request;
  }
}

TEST_F(ResultsDownload, AServiceThatIsOffDeniesNothing) {
  LetServiceBe("http://127.0.0.1:1");
  EXPECT_EQ(ReportOf(Run()).Text, Loc("qsUpdateUnreachable"));
}

TEST_F(ResultsDownload, AnOwedDeletionComesBeforeTheNextHits) {
  TScriptedService service;
  LetServiceBe(service.Address());
  service.Answers["DelResults"] = TRawServer::Ok("DelResults : Busy");
  TDownloadTrackingResult result = Run();
  EXPECT_EQ(result.Code, DownloadCode::NotDeleted);
  EXPECT_EQ(result.ErrorText, "DelResults : Busy");
  EXPECT_EQ(result.Counters.Hits, 1);
  EXPECT_TRUE(Has(CampaignFile::OwedDeletion));

  service.Asked.clear();
  EXPECT_EQ(Run().Code, DownloadCode::NotDeleted);
  EXPECT_THAT(service.Asked, ElementsAre("account", "DelResults")) << "the same hits would count again";

  service.Asked.clear();
  service.Answers["DelResults"] = TRawServer::Ok("DelResults : OK.");
  EXPECT_EQ(Run().Code, DownloadCode::Done);
  EXPECT_THAT(service.Asked, ElementsAre("account", "DelResults", "GetResults", "file", "DelResults", "statistics"));
}

TEST_F(ResultsDownload, OfAMessageThatWasGivenUpOnlyUnsubscriptionsCount) {
  WriteFile(request.CampaignFolder + "Preferences.ini", "");
  ForcePath(request.Places.Blacklists);
  request.CampaignId.clear();
  request.Former = ReadFormerMessages("old 7 1,2;older 8 ");
  TScriptedService service;
  LetServiceBe(service.Address());
  service.Answers["file"] =
      TRawServer::Ok("202412240830\t" + RecipientKey(1) + "\t7\r\n202412240830\t" + RecipientKey(2) + "\t1\r\n");
  const TDownloadTrackingResult result = Run();
  EXPECT_EQ(result.Counters, (TMergeCounters{0, 0, 0, 0, 1}));
  EXPECT_TRUE(ReportOf(result).Success);
  EXPECT_THAT(service.Asked,
              ElementsAre("account", "GetResults", "file", "DelResults", "GetResults", "file", "DelResults"));
  EXPECT_THAT(LoadUnsettled(request.Places.Blacklists), ElementsAre(Field(&TUnsettledPerson::Who, RecipientKey(1))));
}

/// A campaign that was in the archive is known there, too.
TEST_F(ResultsDownload, WhoUnsubscribesByTheCampaignIsCountedOnce) {
  ForcePath(request.Places.Blacklists);
  WriteFile(request.Places.Blacklists + BesideLists::SentMessages,
            request.CampaignId + "\t0\t1\t7\t\r\nother\t0\t1\t7\t\r\n");
  TScriptedService service;
  TRawServer unsubscribed(TRawServer::Ok(""));
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = service.Address() + "/qv/account";
  cheats.Addresses["~qvserviceUpdate"] = service.Address() + "/qv/statistics";
  cheats.Addresses["~unsubscribed"] = unsubscribed.Address("/unsubscribed");
  cheats.ApplyCheatsHosts();
  request.WithOthers = true;
  EXPECT_EQ(Run().Code, DownloadCode::Done);
  ASSERT_EQ(unsubscribed.Requests().size(), 1u);
  EXPECT_THAT(unsubscribed.Requests().front(),
              AllOf(HasSubstr("other\t0\t7"), Not(HasSubstr(request.CampaignId + "\t"))));
}

TEST_F(ResultsDownload, ARestoredServiceCountsNoClickTwice) {
  TServicePeer service;
  LetServiceBe(service.ProgramsUrl());
  request.CampaignId = CreateCampaign(service);
  request.Secret = service.Secret();
  SaveLinks(service, {{request.CampaignId, 1, "http://shop.example.com/"}});
  WriteFile(request.CampaignFolder + "Preferences.ini", "[Tracking]\r\nIDCMP=" + request.CampaignId + "\r\n");
  const auto click = [&] {
    TRequestHttpParams visit;
    visit.SetAddress(ParseURL(service.RecipientsUrl() + "/qv/ev?3&" + request.CampaignId + "&1&" +
                              HTTPEncode(lowercaseStringToMd5("r1@example.com"), true)));
    visit.FollowRedirects = false;
    EXPECT_EQ(RequestHttp(visit), 302);
  };
  click();
  const std::string backup = folder / "service.zip";
  ASSERT_EQ(service.Run("--backup " + backup), 0);
  EXPECT_EQ(Run().Counters.Clicks, 1);
  service.Restore(backup);
  EXPECT_EQ(Run().Counters.Clicks, 0);
  click();
  EXPECT_EQ(Run().Counters.Clicks, 1);
}

/// The program had heard of it, but hadn't fetched the results.
TEST_F(ResultsDownload, WhoUnsubscribedBeforeARestoreIsShownAsSuch) {
  TServicePeer service;
  LetServiceBe(service.ProgramsUrl());
  request.CampaignId = CreateCampaign(service);
  request.Secret = service.Secret();
  WriteFile(request.CampaignFolder + CampaignFile::Preferences, "[Tracking]\r\nIDCMP=" + request.CampaignId + "\r\n");
  const TTrackedLink link{.Url = "http://shop.example.com/off", .Unsubscribe = true, .LinkId = 4};
  WriteFile(request.CampaignFolder + CampaignFile::Included,
            "[General]\r\nTrackedLinksSep=164\r\nTrackedLinksCount=1\r\n[TrackedLinksEntries]\r\nN0=" +
                TTrackedLinks::EntryToText(link) + "\r\n");
  ForcePath(request.Places.Blacklists);
  const std::string r1 = lowercaseStringToMd5("r1@example.com"), stranger = lowercaseStringToMd5("x@example.com");
  WriteFile(request.Places.Blacklists + BesideLists::SaidNo,
            "1735030000\t" + r1 + "\t" + request.CampaignId + "\r\n1735030000\t" + stranger + "\t" +
                request.CampaignId + "\r\n1735030000\t" + lowercaseStringToMd5("r2@example.com") + "\tother\r\n");
  EXPECT_EQ(Run().Counters.Unsubscriptions, 1);
  EXPECT_THAT(ReadFile(request.CampaignFolder + CampaignFile::TrackingResults),
              AllOf(HasSubstr("202412240846\t" + r1 + "\t4\t"), Not(HasSubstr(stranger))));
  EXPECT_EQ(Run().Code, DownloadCode::NothingNew) << "once";
}

/// Another computer, with lists of its own, has fetched the results.
TEST_F(ResultsDownload, WhoUnsubscribedIsKnownToEachProgram) {
  const TServicePeer service;
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~unsubscribed"] = service.ProgramsUrl() + "/qv/unsubscribed";
  cheats.ApplyCheatsHosts();
  const std::string known = CreateCampaign(service), theirs = CreateCampaign(service);
  for (const auto &[campaign, person] : {std::pair(known, "a@x.example"), {theirs, "b@x.example"}}) {
    SaveLinks(service, {{campaign, 1, service.RecipientsUrl() + "/usb/3/usb.htm?p=cf&mel=us@x.example&adm=us"}});
    TRequestHttpParams unsubscribe;
    unsubscribe.SetAddress(ParseURL(service.RecipientsUrl() + "/qv/ev?3&" + campaign + "&1&" +
                                    HTTPEncode(lowercaseStringToMd5(person), true)));
    unsubscribe.IsGet = false;
    unsubscribe.PostData = "List-Unsubscribe=One-Click";
    ASSERT_EQ(RequestHttp(unsubscribe), 200);
    ASSERT_THAT(FetchResults(service, campaign), SizeIs(1));
    ASSERT_EQ(AskResults(service, "DelResults", campaign), "DelResults : OK.");
  }
  const std::string &lists = request.Places.Blacklists;
  ForcePath(lists);
  WriteFile(lists + "Party.dbe", "");
  WriteFile(lists + BesideLists::SentMessages, known + "\t0\t0\t1\t\tParty.dbe\r\n");
  request.Secret = service.Secret();
  const auto blocked = [&](const std::string &list, const std::string &address) {
    return ReadRowlists(lists, {lists + list}).Lists->IsInBlackList(address);
  };
  EXPECT_EQ(AskWhoUnsubscribed(request).NoAnswer, "");
  EXPECT_TRUE(blocked("Party.dbe", "a@x.example"));
  EXPECT_FALSE(blocked(ListName::DefaultEmails, "a@x.example")) << "he wants the other newsletter";
  for (const char *list : {ListName::DefaultEmails, "Party.dbe"})
    EXPECT_TRUE(blocked(list, "b@x.example")) << "by whatever message";

  DeleteFile(lists + BesideLists::Unsettled); // the office takes them back
  EXPECT_EQ(AskWhoUnsubscribed(request).NoAnswer, "");
  EXPECT_FALSE(blocked("Party.dbe", "a@x.example")) << "nothing is said twice";
}

TEST_F(ResultsDownload, MergesWhatAnInterruptedRunHasLeftWithoutTheService) {
  WriteFile(request.CampaignFolder + ResultsFile::Delivered, "202412240830\t" + RecipientKey(1) + "\t-1\r\n");
  TScriptedService service;
  LetServiceBe(service.Address());
  const TDownloadTrackingResult result = Run();
  EXPECT_EQ(result.Code, DownloadCode::Done);
  EXPECT_EQ(result.Counters.Hits, 1);
  EXPECT_THAT(service.Asked, IsEmpty());
  EXPECT_TRUE(Has(CampaignFile::OwedDeletion));
}

TEST_F(ResultsDownload, AnErrorIsNoSuccess) {
  ForcePath(request.CampaignFolder + "Tracking/Results.txt/");
  TScriptedService service;
  LetServiceBe(service.Address());
  const TDownloadTrackingResult result = Run();
  EXPECT_EQ(result.Code, DownloadCode::Failed);
  EXPECT_FALSE(ReportOf(result).Success);
  EXPECT_EQ(person.Asked.size(), 1u);
  EXPECT_TRUE(Has(ResultsFile::Delivered));
  EXPECT_THAT(service.Asked, Not(Contains("DelResults")));
}

} // namespace

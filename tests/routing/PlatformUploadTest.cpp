// Handing over a campaign to platforms that confirm, refuse, put off and say nothing.
#include "routing/PlatformUpload.h"
#include "routing/ScriptedPlatform.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <gmock/gmock.h>
#include <thread>

using namespace std::chrono_literals;
using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;
using Verdict = RoutingVerdict;

// Each test scripts the platform, runs an upload made by Upload and compares how it ended with the
// calls the platform noted. The upload uses members of the fixture and mustn't outlive it.
class PlatformUpload : public testing::Test {
protected:
  PlatformUpload() {
    SetLanguage("us");
    LoadLanguage();
    WriteFile(folder / "a.zip", "x");
  }
  std::unique_ptr<TPlatformUpload> Upload(TDateTime scheduled = {}) {
    auto upload = std::make_unique<TPlatformUpload>(
        platform, TPlatformUploadRequest{"1-7", folder / "a.zip", "C", {{"Mode", "send"}}, scheduled});
    upload->Pause = 1ms;
    upload->PollTime = 0ms;
    // Yes to the first question and no to any later one. The count belongs to the fixture, so it
    // goes on over several uploads of one test.
    upload->AskRetry = [this] { return ++questions < 2; };
    return upload;
  }
  TTemporaryFolder folder;
  TScriptedPlatform platform;
  int questions = 0;
};

TEST_F(PlatformUpload, EndsAsThePlatformSays) {
  // Each attempt costs two calls. A verdict at once makes 2, and one that comes only at the third
  // attempt makes 6, still without asking the person.
  const struct {
    std::deque<Verdict> verdicts;
    UploadState end;
    size_t calls;
  } cases[] = {{{Verdict::Confirmed}, UploadState::Confirmed, 2},
               {{Verdict::Refused}, UploadState::Refused, 2},
               {{Verdict::NotFound, Verdict::NoAnswer, Verdict::Confirmed}, UploadState::Confirmed, 6}};
  for (const auto &[verdicts, end, calls] : cases) {
    // The platform notes the calls of all cases in one list, so just the growth is compared.
    const size_t before = platform.Calls().size();
    platform.Verdicts = verdicts;
    EXPECT_EQ(Upload()->Run(), end);
    EXPECT_EQ(platform.Calls().size() - before, calls);
  }
  EXPECT_EQ(questions, 0);
}

TEST_F(PlatformUpload, ThreeUploadsWithoutAWordAskThePersonAndLeaveNothingUnclear) {
  EXPECT_EQ(Upload()->Run(), UploadState::InDoubt);
  EXPECT_EQ(questions, 2) << "once for another three uploads, then no more";
  // Three attempts, a yes, and three more make 6 × 2 = 12 calls; the stop at the end is the 13th.
  EXPECT_THAT(platform.Calls(), SizeIs(13));
  EXPECT_EQ(platform.Calls().back(), "stop 1-7");
  // The answer to the stop settles the doubt: a refused upload was withdrawn in time, a confirmed
  // one had already gone through. The questions are used up, so neither run gets a second set of
  // attempts.
  for (const auto &[answer, end] :
       {std::pair(Verdict::Refused, UploadState::Withdrawn), {Verdict::Confirmed, UploadState::Confirmed}}) {
    platform.OnWithdraw = answer;
    EXPECT_EQ(Upload()->Run(), end);
  }
}

TEST_F(PlatformUpload, AStopIsToldAndLetsGoOfASilentPlatform) {
  const auto upload = Upload();
  // Limits how long a stopped upload waits for a platform that never answers; after that it ends
  // in doubt.
  upload->StopTime = 50ms;
  platform.IsSilent = true;
  platform.OnCall = [&](const std::string &call) {
    if (call.starts_with("submit")) upload->Stop();
  };
  std::string action;
  upload->OnAction = [&](const std::string &text) { action = text; };
  EXPECT_EQ(upload->Run(), UploadState::InDoubt);
  EXPECT_EQ(action, Loc("qsSendPowerMTATakeBack"));
}

TEST_F(PlatformUpload, AStopPostsNoConfirmation) {
  const auto upload = Upload();
  // Far longer than a test may take, so the stop has to cut the pause short. It comes during the
  // submit, and no confirmation may follow.
  upload->Pause = 1h;
  platform.OnWithdraw = Verdict::Refused;
  platform.OnCall = [&](const std::string &call) {
    if (call.starts_with("submit")) upload->Stop();
  };
  EXPECT_EQ(upload->Run(), UploadState::Withdrawn);
  EXPECT_THAT(platform.Calls(), ElementsAre("submit 1-7", "stop 1-7"));
}

TEST_F(PlatformUpload, AScheduleIsToldByThePlatformsClock) {
  const TDateTime now = TDateTime::Now();
  // The platform's clock is 10 minutes ahead. A time 120 minutes from now is 130 by that clock,
  // and the confirmation holds until 135, five minutes later. ChosenTime stays the person's own
  // time, without the shift.
  platform.Clock = {IncMinute(now, 10)};
  platform.Verdicts = {Verdict::Confirmed};
  EXPECT_EQ(Upload(IncMinute(now, 120))->Run(), UploadState::Confirmed);
  ASSERT_EQ(platform.Fields.back().first, "ScheduledSend");
  EXPECT_LE(SecondsBetween(DecodeDateISO8601(platform.Fields.back().second), IncMinute(now, 130)), 2);
  const auto &[name, chosen] = *(platform.Fields.end() - 2);
  EXPECT_EQ(name, "ChosenTime");
  EXPECT_LE(SecondsBetween(UTCToLocal(DecodeDateISO8601(chosen, true)), IncMinute(now, 120)), 1);
  ASSERT_EQ(platform.ConfirmedFields.back().first, "NotAfter");
  EXPECT_LE(SecondsBetween(DecodeDateISO8601(platform.ConfirmedFields.back().second), IncMinute(now, 135)), 2);
}

TEST_F(PlatformUpload, ASlowAnswerAboutTheTimeLetsNothingLeaveEarly) {
  struct TSlow : TScriptedPlatform {
    TPlatformClock ServerDate(std::stop_token) override {
      // Cut to the full second and then held back for 1.2 seconds, so the time is up to 2.2
      // seconds old on arrival. Taken for the present, it would make the platform seem slow and
      // the schedule too early.
      const TDateTime now = TDateTime::FromUnixTime(UTCTimeNow().Milliseconds() / 1000 * 1000);
      std::this_thread::sleep_for(1200ms);
      return {now, true};
    }
  } slow;
  slow.Verdicts = {Verdict::Confirmed};
  // The start of the current minute plus one hour: at 10:15:42 that is 11:15:00.
  const TDateTime chosen = TDateTime::FromUnixTime(UTCTimeNow().Milliseconds() / 60'000 * 60'000 + 3'600'000);
  TPlatformUpload upload(slow, {"1-7", folder / "a.zip", "C", {}, UTCToLocal(chosen)});
  upload.Pause = 1ms;
  EXPECT_EQ(upload.Run(), UploadState::Confirmed);
  const TDateTime told = DecodeDateISO8601(slow.Fields.back().second, true);
  EXPECT_FALSE(told < chosen) << FormatDateTime("hh:nn:ss", told);
  EXPECT_LE(SecondsBetween(chosen, told), 1);
}

TEST_F(PlatformUpload, AfterTheChosenTimeNobodyGetsItUnlessThePersonSaysSo) {
  platform.OnWithdraw = Verdict::Refused;
  for (const bool isWanted : {false, true}) {
    platform.Verdicts = {Verdict::Confirmed};
    const TDateTime now = TDateTime::Now();
    platform.Clock = {now};
    const auto upload = Upload(IncSecond(now, 1));
    // With no lateness allowed, the 2.1 seconds of the submit outlast the second that was left, so
    // the person must be asked before the confirmation.
    upload->MostLate = 0s;
    int asked = 0;
    upload->AskLate = [&] { return ++asked, isWanted; };
    platform.OnCall = [](const std::string &call) { // the machine sleeps as soon as the platform has it
      if (call.starts_with("submit")) std::this_thread::sleep_for(2100ms);
    };
    const size_t before = platform.Calls().size();
    EXPECT_EQ(upload->Run(), isWanted ? UploadState::Confirmed : UploadState::Withdrawn);
    EXPECT_EQ(asked, 1);
    EXPECT_EQ(platform.Calls()[before + 1], isWanted ? "confirm 1-7" : "stop 1-7");
    EXPECT_EQ(platform.ConfirmedFields.size() == 1, isWanted) << "now it may be late";
  }
}

TEST_F(PlatformUpload, WithoutThePlatformsTimeNothingIsScheduled) {
  EXPECT_EQ(Upload(IncMinute(TDateTime::Now(), 120))->Run(), UploadState::NoClock);
  EXPECT_TRUE(platform.Calls().empty()) << "nothing was handed over";
}

TEST_F(PlatformUpload, AChosenMinuteIsThatMinuteOnBothSidesOfAClockChange) {
  const char *former = std::getenv("TZ");
  // Copied at once, because the pointer may not survive the setenv calls below.
  const std::string before = former ? former : "";
  for (const char *zone : {"Europe/Berlin", "America/New_York", "Australia/Sydney", "UTC"}) {
    setenv("TZ", zone, 1);
    tzset();
    // Next year, so that both January and July are still to come. In a zone that changes its
    // clocks, one of them has another offset than today.
    const int year = TDateTime::Now().Fields().year + 1;
    for (const int month : {1, 7}) { // the clock has changed until one of them
      const TDateTime chosen(year, month, 15, 11, 28);
      platform.Clock = {TDateTime::FromUnixTime(UTCTimeNow().Milliseconds() / 1000 * 1000), true};
      platform.Verdicts = {Verdict::Confirmed};
      EXPECT_EQ(Upload(chosen)->Run(), UploadState::Confirmed);
      const TDateTime told = DecodeDateISO8601(platform.Fields.back().second, true);
      EXPECT_EQ(FormatDateTime("yyyy-mm-dd hh:nn", UTCToLocal(told)), FormatDateTime("yyyy-mm-dd hh:nn", chosen))
          << zone;
    }
  }
  // The zone belongs to the whole process, so it is put back for the tests that follow; tzset
  // makes the C library take notice.
  before.empty() ? unsetenv("TZ") : setenv("TZ", before.c_str(), 1);
  tzset();
}

// Handing over a campaign to platforms that confirm, refuse, put off and say nothing.
#include "routing/PlatformUpload.h"
#include "routing/ScriptedPlatform.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <thread>

using namespace std::chrono_literals;
using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;
using Verdict = RoutingVerdict;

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
    upload->AskRetry = [this] { return ++questions < 2; };
    return upload;
  }
  TTemporaryFolder folder;
  TScriptedPlatform platform;
  int questions = 0;
};

TEST_F(PlatformUpload, EndsAsThePlatformSays) {
  const struct {
    std::deque<Verdict> verdicts;
    UploadState end;
    size_t calls;
  } cases[] = {{{Verdict::Confirmed}, UploadState::Confirmed, 2},
               {{Verdict::Refused}, UploadState::Refused, 2},
               {{Verdict::NotFound, Verdict::NoAnswer, Verdict::Confirmed}, UploadState::Confirmed, 6}};
  for (const auto &[verdicts, end, calls] : cases) {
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
  EXPECT_THAT(platform.Calls(), SizeIs(13));
  EXPECT_EQ(platform.Calls().back(), "stop 1-7");
  for (const auto &[answer, end] :
       {std::pair(Verdict::Refused, UploadState::Withdrawn), {Verdict::Confirmed, UploadState::Confirmed}}) {
    platform.OnWithdraw = answer;
    EXPECT_EQ(Upload()->Run(), end);
  }
}

TEST_F(PlatformUpload, AStopPostsNoConfirmation) {
  const auto upload = Upload();
  upload->Pause = 1h;
  platform.OnWithdraw = Verdict::Refused;
  platform.OnCall = [&](const std::string &call) {
    if (call.starts_with("submit")) upload->Stop();
  };
  EXPECT_EQ(upload->Run(), UploadState::Withdrawn);
  EXPECT_THAT(platform.Calls(), ElementsAre("submit 1-7", "stop 1-7"));
}

TEST_F(PlatformUpload, AScheduleIsToldByThePlatformsClock) {
  for (const bool knowsClock : {true, false}) {
    const TDateTime now = TDateTime::Now();
    platform.Clock = knowsClock ? IncMinute(now, 10) : TDateTime();
    platform.Verdicts = {Verdict::Confirmed};
    EXPECT_EQ(Upload(IncMinute(now, 120))->Run(), UploadState::Confirmed);
    ASSERT_EQ(platform.Fields.back().first, "ScheduledSend");
    const TDateTime told = DecodeDateISO8601(platform.Fields.back().second);
    EXPECT_LE(SecondsBetween(told, IncMinute(now, knowsClock ? 130 : 120)), 2);
  }
}

TEST_F(PlatformUpload, AChosenMinuteIsNotTheOneBefore) {
  const TDateTime::TFields today = TDateTime::Now().Fields();
  const TDateTime chosen(today.year + 1, today.month, 1, 11, 28);
  // An answer tells whole seconds.
  platform.Clock = TDateTime::FromUnixTime(TDateTime::Now().Milliseconds() / 1000 * 1000);
  platform.Verdicts = {Verdict::Confirmed};
  EXPECT_EQ(Upload(chosen)->Run(), UploadState::Confirmed);
  EXPECT_EQ(FormatDateTime("hh:nn", DecodeDateISO8601(platform.Fields.back().second)), "11:28");
}

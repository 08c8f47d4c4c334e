// The chain of a preview, with a service that plays a script and a clock that the test sets.
#include "previews/PreviewEvents.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "previews/PictureFrame.h"
#include "previews/ScriptedServices.h"
#include "shared/Ini.h"
#include "support/WindowWorkspace.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Runs the chain of a preview without a network or real time. A test writes what an earlier run
// left with Leave, which also makes the events object, then rings the clock by hand: Ring ends the
// planned pause at once and gives its length. Afterwards the calls that the service got are
// compared as one string, so their order counts too.
class PreviewEvents : public TWindowTest {
protected:
  PreviewEvents() {
    OpenExample();
    services->Captures = {{"WebKit", 0}, {"Thunderbird", 1}};
    services->Ready = {0, 1};
    // Only the first bytes of a PNG: the tests look at whether the file is there, not at the
    // picture.
    services->Png = "\x89PNG";
  }
  std::string Folder() const { return workspace.Campaign.Folder + CampaignFolder::Captures; }
  /// The preview of an earlier run of the program.
  void Leave(const std::string &details) {
    ForcePath(Folder());
    WriteFile(Folder() + "Captures.ini", "[Details]\r\nJob=1\r\nCmp=2\r\nversion=2\r\n" + details);
    Make();
  }
  // A new object on the same disk, service and clock is what a restart of the program amounts to.
  // The example was opened before the object existed, so Opened is emitted again, after the clock
  // and the services are set.
  void Make() {
    events = std::make_unique<TPreviewEvents>(workspace, workspace.Tracking, workspace.Recipients,
                                              workspace.RoutingSessions, workspace.Sending);
    // What it has set for five seconds later is asked for again, by the clock of the test.
    events->Clock = clock;
    events->MakeServices = [this] { return services; };
    events->IsShown = [this] { return isShown; };
    emit workspace.Campaign.Opened();
  }
  /// Rings until nothing is planned, and gives the pauses.
  std::vector<double> RunToEnd(int most = 40) {
    // `most` keeps a chain that never ends from hanging the test. A negative pause means that none
    // was planned.
    std::vector<double> pauses;
    while (most-- > 0 && events->Stage() == PreviewStage::Following) {
      const double pause = clock->Ring();
      if (pause < 0) break;
      pauses.push_back(pause);
    }
    return pauses;
  }
  TIni Kept() const { return TIni::FromFile(Folder() + "Captures.ini"); }

  std::shared_ptr<TScriptedServices> services = std::make_shared<TScriptedServices>();
  std::shared_ptr<TScriptedClock> clock = std::make_shared<TScriptedClock>();
  std::unique_ptr<TPreviewEvents> events;
  bool isShown = true;
};

TEST_F(PreviewEvents, GoesOnAfterFiveSecondsAndFetchesEachPictureOnce) {
  Leave("");
  // Five seconds before an earlier job is taken up again, then a second between steps. Eight rings
  // lead to seven calls, so not every ring asks the service something.
  EXPECT_THAT(RunToEnd(), ElementsAre(5, 1, 1, 1, 1, 1, 1, 1));
  EXPECT_EQ(services->TakeCalls(), "submit ready thumb0 confirm0 thumb1 confirm1 close");
  EXPECT_EQ(events->Status(), Loc("qsFinished"));
  EXPECT_TRUE(FileExists(Folder() + "Thumb_01.png"));
  // The end is kept on disk, so the object made next plans nothing and still lists both captures.
  EXPECT_EQ(Kept().ReadString("Details", "Done"), "1");
  Make(); // opened again
  EXPECT_FALSE(clock->IsSet()) << "a finished one asks nothing";
  EXPECT_THAT(events->Captures().Items, SizeIs(2));
}

TEST_F(PreviewEvents, WaitsForItsTurnAtTheService) {
  services->Captures = {{"WebKit", -1}};
  services->Status = JobStatus::Waiting;
  Leave("");
  EXPECT_EQ(clock->Ring(), 5);
  // Pins both sides of the limit: with the ring before, 61 pauses last five seconds, a little over
  // five minutes together, and the next lasts 30.
  for (int i = 0; i < 60; ++i) EXPECT_EQ(clock->Ring(), 5) << i;
  EXPECT_EQ(clock->Ring(), 30) << "somebody who waits long asks less often";
  EXPECT_EQ(events->Captures().Items.size(), 1U);
  // Now its turn has come. The rest must end within the forty rings of RunToEnd, or the status
  // isn't the finished one.
  services->Captures = {{"WebKit", 0}};
  services->Ready = {0};
  services->Status = JobStatus::Running;
  RunToEnd();
  EXPECT_EQ(events->Status(), Loc("qsFinished"));
}

TEST_F(PreviewEvents, PicturesThatComeLateAreAskedForAgain) {
  services->Ready = {0};
  Leave("");
  for (const double pause : {5, 1, 1, 1, 1, 1}) EXPECT_EQ(clock->Ring(), pause);
  EXPECT_EQ(clock->Ring(), 1) << "the list was empty";
  // The next pause is planned only when the answer has come in; a ring before that would find
  // nothing set.
  EXPECT_TRUE(WaitUntil([&] { return clock->IsSet(); }));
  EXPECT_EQ(services->TakeCalls(), "submit ready thumb0 confirm0 ready status");
  // Only the late picture is announced now, and the calls below must hold neither a second submit
  // nor a second thumb0.
  services->Ready = {1};
  EXPECT_EQ(clock->Ring(), 30);
  RunToEnd();
  EXPECT_EQ(services->TakeCalls(), "ready thumb1 confirm1 close");
}

TEST_F(PreviewEvents, AServiceThatIsDownIsAskedAgain) {
  Leave("");
  services->IsDown = true;
  EXPECT_EQ(clock->Ring(), 5);
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(WaitUntil([&] { return clock->IsSet(); }));
    EXPECT_TRUE(events->IsFault());
    EXPECT_EQ(events->Status(), Loc("qsPreviewServiceUnavailable"));
    EXPECT_FALSE(events->MayLaunch());
    // The submit before the loop and those of the first two rounds have failed. The ring of this
    // third round sends the fourth, the first to succeed.
    if (i == 2) services->IsDown = false;
    EXPECT_EQ(clock->Ring(), 30);
  }
  RunToEnd();
  EXPECT_FALSE(events->IsFault());
  EXPECT_EQ(services->TakeCalls(), "submit submit submit submit ready thumb0 confirm0 thumb1 confirm1 close");
}

TEST_F(PreviewEvents, OneThatTheServiceHasForgottenIsOfferedAnewWhereItIsSeen) {
  Leave("[Capture_000]\r\nname=WebKit\r\nId=0\r\nState=0\r\n");
  services->Ready = {};
  services->Status = 0;
  // Nobody sees the preview for now, so the job may end but no question may appear.
  isShown = false;
  EXPECT_EQ(clock->Ring(), 5);
  EXPECT_TRUE(WaitUntil([&] { return events->Stage() == PreviewStage::Idle; }));
  EXPECT_EQ(events->Captures().Items[0].State, CaptureState::Finished);
  // The condition never holds, so this only lets time pass in which a question asked too early
  // would turn up.
  WaitUntil([] { return false; }, 50);
  EXPECT_THAT(ask.Asked, IsEmpty());
  isShown = true;
  ask.Answer(Modal::Cancel);
  // Called twice on purpose: the question may come only once.
  events->Preview_AlreadyClosedJob();
  events->Preview_AlreadyClosedJob();
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsPreviewIsFinishedNewSend")));
}

TEST_F(PreviewEvents, AnotherCampaignGetsNothingOfIt) {
  Leave("");
  clock->Ring();
  EXPECT_TRUE(WaitUntil([&] { return clock->IsSet(); }));
  const std::string first = Folder();
  clock->Ring(); // asks for ready ones, while the person opens another campaign
  // The answer to the last ring is still due when the folder changes. It belongs to the old
  // campaign, so when it comes it may plan no pause, list no capture and make no folder in the new
  // one.
  workspace.Campaign.Folder = disk / "other/";
  emit workspace.Campaign.Opened();
  WaitUntil([] { return false; }, 100);
  EXPECT_FALSE(clock->IsSet());
  EXPECT_THAT(events->Captures().Items, IsEmpty());
  EXPECT_FALSE(DirectoryExists(disk / "other/Captures"));
}

TEST_F(PreviewEvents, ASecondClickWithinTwentySecondsSendsNothing) {
  struct TCase {
    const char *lastSubmit;
    bool isTooQuick;
  };
  // The first two times are five seconds apart, on either side of the limit. The third is over an
  // hour after them and the fourth is only a year; neither may count as a click just now.
  for (const auto &[lastSubmit, isTooQuick] :
       {TCase{"20261225095945", true}, {"20261225095940", false}, {"20261225105950", false}, {"2026", false}}) {
    // Leave ends its own text inside [Details], so both keys fall into that section.
    Leave("Done=1\r\nLastSubmit=" + std::string(lastSubmit) + "\r\n");
    // All cases share one fixture, so the questions of the case before have to go.
    ask.Asked.clear();
    if (isTooQuick) ask.Answer(Modal::Cancel); // wait
    else events->MakeServices = nullptr;
    if (isTooQuick) events->preview_ClickSend(true);
    EXPECT_EQ(ask.Asked.size(), isTooQuick ? 1U : 0U) << lastSubmit;
    EXPECT_EQ(events->Stage(), PreviewStage::Idle);
    EXPECT_TRUE(FileExists(Folder() + "Captures.ini"));
  }
}

TEST_F(PreviewEvents, ANewOneEndsTheOldOneFirst) {
  Leave("[Capture_000]\r\nname=WebKit\r\nId=0\r\nState=0\r\n");
  services->IsDown = true;
  // Laid down before the click, which asks whether to give up the preview that is still running.
  ask.Answer(Modal::Yes);
  events->preview_ClickSend(true);
  EXPECT_EQ(events->Stage(), PreviewStage::Ending);
  // The click sends the first request to end the job and each ring another, which makes the five
  // below. "1-2" are the Job and Cmp that Leave wrote.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(clock->Ring(), 30);
  EXPECT_TRUE(WaitUntil([&] { return events->Stage() == PreviewStage::Idle; }));
  EXPECT_EQ(services->TakeCalls(), "end:1-2 end:1-2 end:1-2 end:1-2 end:1-2") << "then it gives up";
  EXPECT_TRUE(events->MayLaunch());
  EXPECT_THAT(events->Captures().Items, SizeIs(1)) << "and the old one stays";
}

TEST(PictureFrame, FitsAndKeepsItsMiddle) {
  TPictureFrame frame;
  frame.SetWindow(400, 200);
  frame.SetPicture(100, 100);
  // The smaller of 400 / 100 and 200 / 100 decides. At 2 the picture is 200 wide and leaves 100 on
  // either side.
  EXPECT_EQ(frame.Zoom(), 2);
  EXPECT_EQ(frame.Left(), 100);
  frame.SetPicture(1000, 100);
  EXPECT_EQ(frame.Zoom(), 0.4) << "it would be too wide";
  frame.SetPicture(100, 100);
  int steps = 0;
  while (frame.ZoomUnZoom(true)) ++steps;
  // From 2 by 1.25 each: 2.5, 3.125, 3.90625. A fourth step would give about 4.88, above the limit
  // of 4.
  EXPECT_EQ(steps, 3);
  EXPECT_LE(frame.Zoom(), 4);
  frame.SetOffset({80, 40});
  frame.ZoomUnZoom(false);
  // The offset shrinks with the zoom, 80 / 1.25 = 64, so the same spot of the picture stays in the
  // middle.
  EXPECT_EQ(frame.Offset().X, 64);
  while (frame.ZoomUnZoom(false)) {
  }
  // The loop ends at the last step that keeps to the lower limit; one more would fall below 0.05.
  EXPECT_GE(frame.Zoom(), 0.05);
  EXPECT_LT(frame.Zoom() / 1.25, 0.05);
  frame.Fit();
  frame.SetOffset({30, 0});
  // A fitted picture is fitted again to the new window. The zoom doubles from 2 to 4, and the
  // offset with it from 30 to 60.
  frame.SetWindow(800, 400);
  EXPECT_EQ(frame.Zoom(), 4);
  EXPECT_EQ(frame.Offset().X, 60) << "as far beside the middle";
  frame.Fit();
  EXPECT_EQ(frame.Offset().X, 0);
}

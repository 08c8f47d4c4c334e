// The queue with mail programs that play a script.
#include "service/previews/PreviewQueue.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "service/previews/Colors.h"
#include "service/previews/LockedProgram.h"
#include "service/previews/MailPrograms.h"
#include "shared/Archive.h"
#include "support/TemporaryFolder.h"
#include <atomic>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// While this is set, Good stays in its loop, so a test can look at the queue in the middle of a
// run. The tests write it while the queue's own thread reads it, hence an atomic.
std::atomic<bool> isHeld;
// These outlive a test, so SetUp has to reset them. shown counts the runs of Good that were not
// stopped, most the largest number that overlapped.
std::atomic<int> shown, atOnce, most;

std::optional<TPixels> Good(const TShownMessage &, const std::stop_token &stop) {
  // The increment comes first: a lone run records 1, and a second one that enters before the first
  // has left would record 2.
  most = std::max(most.load(), ++atOnce);
  while (isHeld && !stop.stop_requested()) std::this_thread::sleep_for(1ms);
  --atOnce;
  // A stopped run gives no picture and must not count in shown. The restart test relies on it: the
  // interrupted run of 1-1 adds nothing, and the two later runs make 2.
  if (stop.stop_requested()) return std::nullopt;
  ++shown;
  return Square(300, {1, 2, 3});
}
std::optional<TPixels> Bad(const TShownMessage &, const std::stop_token &) { return std::nullopt; }

// The command of "Absent" is not found, so its entry is left out of the captures: 0 is Good, 1 is
// Bad, and the lists have two entries.
const TMailProgram programs[] = {{"Good", {"sh"}, Good}, {"Bad", {"sh"}, Bad}, {"Absent", {"no-such-program"}, Bad}};

} // namespace

class PreviewQueue : public testing::Test {
protected:
  void SetUp() override {
    if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
    isHeld = false;
    shown = atOnce = most = 0;
    TMessageSnapshot message;
    message.Mode = SendMode::Routing;
    message.HeaderLines = {{"From", "<shop@x.example>"}, {"To", "<{Email}>"}};
    message.Columns = {{"Email", ContentKind::Email}};
    message.Text = "Hello";
    WriteFile(disk / "r.txt", "Email\r\na@x.example\r\n");
    TMsgBuilder(message, {.RecipientsFile = disk / "r.txt"}).SaveToFile(disk / "m.eml");
    CompressStreams(disk / "a.zip", {{.name = "PowerMTA.eml", .file = disk / "m.eml"}});
  }
  // Polls about once a millisecond for at least five seconds, then asks a last time, so a
  // condition met at the very end still counts.
  bool Comes(const std::function<bool()> &what) {
    for (int i = 0; i < 5000 && !what(); ++i) std::this_thread::sleep_for(1ms);
    return what();
  }
  TTemporaryFolder disk;
};

TEST_F(PreviewQueue, ShowsOneAfterTheOther) {
  isHeld = true;
  TPreviewQueue queue(disk.Path(), programs);
  for (int i = 0; i < 10; ++i) queue.Add("1-" + std::to_string(i), disk / "a.zip");
  EXPECT_TRUE(Comes([&] { return queue.State("1-0") == PreviewState::Running; }));
  EXPECT_EQ(queue.State("1-9"), PreviewState::Waiting);
  ASSERT_THAT(queue.Captures("1-9"), SizeIs(2)) << "those that are there";
  EXPECT_EQ(queue.Captures("1-9")[0].Id, -1);
  EXPECT_EQ(queue.Captures("1-0")[1].Id, 1);
  EXPECT_THAT(queue.Ready("1-0", 10ms), IsEmpty());
  isHeld = false;
  for (int i = 0; i < 10; ++i) {
    const std::string id = "1-" + std::to_string(i);
    EXPECT_TRUE(Comes([&] { return queue.State(id) == PreviewState::Running; }));
    EXPECT_THAT(queue.Ready(id, 5s), ElementsAre(0, 1)) << "also the one that won't come";
    EXPECT_TRUE(queue.Picture(id, 1, TPreviewQueue::Size::Small).IsMissing);
    EXPECT_FALSE(queue.Picture(id, 0, TPreviewQueue::Size::Small).Png.empty());
  }
  EXPECT_EQ(most, 1);
  queue.Confirm("1-3", 0);
  // Confirm takes capture 0 off the ready list, and the failed one stays on it.
  EXPECT_THAT(queue.Ready("1-3", 0s), ElementsAre(1));
  queue.Close("1-3");
  EXPECT_EQ(queue.State("1-3"), PreviewState::Closed);
  EXPECT_FALSE(queue.Picture("1-3", 0, TPreviewQueue::Size::Full).Png.empty()) << "the day after";
  EXPECT_FALSE(FileExists(disk / "Previews/1-3/Message.eml")) << "somebody's values";
}

TEST_F(PreviewQueue, GoesOnAfterARestart) {
  isHeld = true;
  {
    TPreviewQueue queue(disk.Path(), programs);
    queue.Add("1-1", disk / "a.zip");
    queue.Add("1-2", disk / "a.zip");
    // Good has to be in its loop before the queue is destroyed. isHeld is still set then, so the
    // run can leave only through its stop token.
    EXPECT_TRUE(Comes([&] { return atOnce == 1; }));
  }
  isHeld = false;
  ForcePath(disk / "Previews/1-1 (copy)/"); // by a person who looked at it
  WriteFile(disk / "Previews/1-1 (copy)/Message.eml", "x");
  const TPreviewQueue queue(disk.Path(), programs);
  for (const char *id : {"1-1", "1-2"}) {
    EXPECT_TRUE(Comes([&] { return queue.State(id) == PreviewState::Running; }));
    EXPECT_THAT(queue.Ready(id, 5s), SizeIs(2));
  }
  EXPECT_EQ(shown, 2);
}

TEST_F(PreviewQueue, OneThatIsEndedMakesWayForTheNext) {
  isHeld = true;
  TPreviewQueue queue(disk.Path(), programs);
  for (const char *id : {"1-1", "1-2", "1-3"}) queue.Add(id, disk / "a.zip");
  EXPECT_TRUE(Comes([&] { return atOnce == 1; }));
  queue.End("1-2");
  // 1-2 is ended while it waits, 1-1 while it runs. isHeld is still set, so 1-1 has to be stopped
  // before 1-3 can start, and shown ends at 1.
  queue.End("1-1");
  EXPECT_TRUE(Comes([&] { return queue.State("1-3") == PreviewState::Running; }));
  isHeld = false;
  EXPECT_THAT(queue.Ready("1-3", 5s), SizeIs(2));
  EXPECT_EQ(shown, 1);
  EXPECT_FALSE(DirectoryExists(disk / "Previews/1-1"));
}

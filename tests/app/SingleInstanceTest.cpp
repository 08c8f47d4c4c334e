/*
 * Checks who becomes the first instance of a program in a folder and what a later start passes on
 * to it. BeginOrHandOver answers First or HandedOver; in the second case the living instance emits
 * its signal with the parameters. A later start waits for that instance, so it runs on another
 * thread while the test's own thread serves the events.
 */
#include "app/SingleInstance.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include <future>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using TParameters = std::vector<std::string>;
using TStart = TSingleInstance::Start;

/// A later start of the program; it runs beside, since it waits for an answer.
std::future<TStart> StartAgain(const TTemporaryFolder &folder, const TParameters &parameters) {
  // The folder is captured by reference and must outlive the future; the parameters are copied,
  // since the caller's list may be gone before the thread reads it.
  return std::async(std::launch::async, [&folder, parameters] {
    return TSingleInstance(folder.Path(), "Program").BeginOrHandOver(parameters);
  });
}

} // namespace

TEST(SingleInstance, LaterStartsHandTheirParametersOver) {
  const TTemporaryFolder folder;
  TSingleInstance first(folder.Path(), "Program");
  ASSERT_EQ(first.BeginOrHandOver({}), TStart::First);
  std::vector<TParameters> handedOver;
  QObject::connect(&first, &TSingleInstance::HandedOver,
                   [&](const TParameters &parameters) { handedOver.push_back(parameters); });

  // One parameter alone only raises the window, unless it is the path of a file or folder; an empty one is left out.
  const std::string large(300'000, 'x');
  for (const TParameters &parameters : {TParameters{},
                                        {"campaign"},
                                        {"/old/a.mlg"},
                                        {"/a.tvz"},
                                        {"/campaigns/Été 1"},
                                        {"-QM", "", "/lists/Été 1.csv"},
                                        {"-QM", large}}) {
    auto later = StartAgain(folder, parameters);
    // Polled rather than calling get at once: get would block this thread, whose event loop the
    // first instance needs to answer.
    EXPECT_TRUE(WaitUntil([&] { return later.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
    EXPECT_EQ(later.get(), TStart::HandedOver);
  }
  EXPECT_TRUE(WaitUntil([&] { return handedOver.size() == 7; }));
  EXPECT_THAT(handedOver, testing::ElementsAre(TParameters{}, TParameters{}, TParameters{"/old/a.mlg"},
                                               TParameters{"/a.tvz"}, TParameters{"/campaigns/Été 1"},
                                               TParameters{"-QM", "/lists/Été 1.csv"}, TParameters{"-QM", large}));

  struct stat state {};
  ASSERT_EQ(stat((folder / "APPLICATION-PROGRAM.socket").c_str(), &state), 0);
  // No permission bit for group or others: 0600 & 077 gives 0, whereas 0644 & 077 would give 044.
  EXPECT_EQ(state.st_mode & 077, 0u);
}

TEST(SingleInstance, KnowsOnlyItsOwnNameAndTheLiving) {
  const TTemporaryFolder folder;
  const pid_t killed = fork();
  if (killed == 0) {
    TSingleInstance first(folder.Path(), "Program");
    first.BeginOrHandOver({});
    // _exit runs no destructors, so the lock file stays behind as after a crash.
    _exit(0);
  }
  // The child must have ended before next begins, or next could meet a living instance.
  waitpid(killed, nullptr, 0);
  ASSERT_TRUE(FileExists(folder / "APPLICATION-PROGRAM.lock"));
  TSingleInstance next(folder.Path(), "Program"), other(folder.Path(), "Other program");
  EXPECT_EQ(next.BeginOrHandOver({}), TStart::First);
  EXPECT_EQ(other.BeginOrHandOver({}), TStart::First);
}

TEST(SingleInstance, TakesThePlaceOfOneThatIsEnding) {
  const TTemporaryFolder folder;
  auto ending = std::make_unique<TSingleInstance>(folder.Path(), "Program");
  ASSERT_EQ(ending->BeginOrHandOver({}), TStart::First);
  auto later = StartAgain(folder, {"-QM", "/lists/1.csv"});
  // The window is closed already, so that no event loop reads what the later start says.
  EXPECT_EQ(later.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
  // Destroying the first instance frees the place; the waiting start then becomes First instead of
  // handing over.
  ending.reset();
  EXPECT_EQ(later.get(), TStart::First);
}

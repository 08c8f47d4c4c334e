/*
 * Checks the locks on folders between threads, once as on a local drive and once as on a network
 * drive. A flock defined here stands before that of the C library and refuses an exclusive lock on
 * a handle opened only for reading while isNetworkDrive is set. The Locks fixture sets that flag
 * from the test's parameter and clears it again.
 */
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "support/TemporaryFolder.h"
#include <atomic>
#include <cerrno>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

namespace {
std::atomic<bool> isNetworkDrive;
} // namespace

/// On network drives nobody gets a lock through a handle that can only read.
extern "C" int flock(int handle, int kind) noexcept {
  if (isNetworkDrive && (kind & LOCK_EX) && (fcntl(handle, F_GETFL) & O_ACCMODE) == O_RDONLY) {
    errno = EBADF;
    return -1;
  }
  // RTLD_NEXT finds the definition after this one, that of the C library; a plain call would end
  // up here again without end.
  static const auto original = reinterpret_cast<int (*)(int, int)>(dlsym(RTLD_NEXT, "flock"));
  return original(handle, kind);
}

class Locks : public testing::TestWithParam<bool> {
protected:
  Locks() { isNetworkDrive = GetParam(); }
  ~Locks() override { isNetworkDrive = false; }
  TTemporaryFolder folder;
  // The trial lock is a temporary, so if it succeeds it is let go at once.
  bool IsTaken() { return TLockFile(folder.Path(), ".opened", TLockFile::Kind::Alone).IsTaken(); }
};
INSTANTIATE_TEST_SUITE_P(Drives, Locks, testing::Bool(),
                         [](const auto &drive) { return drive.param ? "OfNetwork" : "OfThisComputer"; });

TEST_P(Locks, OnePersonAtATimeHoldsAFolder) {
  constexpr int people = 8, turns = 50;
  // Plain numbers on purpose: the folder lock alone keeps the threads apart, so a broken one shows
  // as "most" above 1 or fewer than 8 * 50 = 400 turns.
  int inside = 0, most = 0, done = 0;
  {
    // The threads are joined at the end of this block, before the numbers are read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < people; ++i)
      threads.emplace_back([&] {
        for (int turn = 0; turn < turns; ++turn) {
          const TFolderLock lock(folder.Path());
          const TFolderLock again(folder.Path()); // whoever holds it may
          most = std::max(most, ++inside);
          ++done;
          --inside;
        }
      });
  }
  EXPECT_EQ(most, 1);
  EXPECT_EQ(done, people * turns);
}

TEST_P(Locks, SharedOnesKeepOthersFromHavingItAlone) {
  constexpr auto Alone = TLockFile::Kind::Alone, Shared = TLockFile::Kind::Shared;
  {
    const TLockFile mine(folder.Path(), ".opened", Shared);
    ASSERT_TRUE(mine.IsHeld());
    EXPECT_TRUE(IsTaken());
    const TLockFile colleagues(folder.Path(), ".opened", Shared);
    EXPECT_TRUE(IsTaken());
    // The lock's own file must not turn up among the user's files.
    EXPECT_TRUE(GetFiles(folder.Path(), "*.*").empty());
  }
  EXPECT_FALSE(IsTaken());
  // The last holder takes the file away with it.
  EXPECT_EQ(access((folder / ".opened").c_str(), F_OK), -1);
  EXPECT_FALSE(TLockFile(folder / "missing/", ".opened", Alone).IsHeld());
}

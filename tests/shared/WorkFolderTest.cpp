/*
 * Checks that a work folder is open to its owner alone and goes with its object, and that DropLeft
 * removes the folder of a killed process but spares one in use.
 */
#include "shared/WorkFolder.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

TEST(WorkFolder, IsPrivateAndGoesWithItsObject) {
  std::string path;
  {
    const TWorkFolder work;
    path = work.Path();
    WriteFile(work / "Recipients.txt", "joe@a.example");
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_all);
    TWorkFolder::DropLeft();
    EXPECT_EQ(ReadFile(work / "Recipients.txt"), "joe@a.example");
  }
  EXPECT_FALSE(fs::exists(path));
}

TEST(WorkFolder, OfAKilledProgramGoesWithTheNextStart) {
  const TTemporaryFolder parent;
  WriteFile(parent / "own.txt", "x");
  // The child writes one byte once its folder is filled, so the parent doesn't count too early.
  int told[2];
  ASSERT_EQ(pipe(told), 0);
  const pid_t program = fork();
  if (program == 0) {
    const TWorkFolder work(parent.Path());
    WriteFile(work / "Recipients.txt", "joe@a.example");
    if (write(told[1], "x", 1) == 1) pause();
    _exit(1);
  }
  char ready = 0;
  ASSERT_EQ(read(told[0], &ready, 1), 1);
  const auto count = [&] { return std::distance(fs::directory_iterator(parent.Path()), {}); };
  TWorkFolder::DropLeft(parent.Path());
  EXPECT_EQ(count(), 2) << "it still works there";
  // SIGKILL runs no destructor, so the folder stays behind; waitpid makes sure that the process is
  // gone before DropLeft looks again.
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  TWorkFolder::DropLeft(parent.Path());
  EXPECT_EQ(count(), 1);
  EXPECT_TRUE(FileExists(parent / "own.txt"));
}

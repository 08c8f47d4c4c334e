// Saves a campaign's files again and again: once for each system call on the way, which then fails or is never
// reached because the machine loses its power there. What follows must find all old files or all new ones.
#include "base/Errors.h"
#include "base/Files.h"
#include "support/PowerCut.h"
#include "support/TemporaryFolder.h"
#include <fstream>

namespace fs = std::filesystem;

namespace {

// Names that both sets share differ in content, and each set has one name that the other lacks, so
// a mixture equals neither.
const TFiles oldFiles = {{"Preferences.ini", "old"},
                         {"Html/Content.html", "old"},
                         {"Recipients/Recipients.txt", "old"},
                         {"Elsewhere.txt", "old"},
                         {"Gone.txt", "old"}};
const TFiles newFiles = {{"Preferences.ini", "new"},
                         {"Html/Content.html", "new"},
                         {"Recipients/Recipients.txt", "new"},
                         {"Elsewhere.txt", "new"},
                         {"Html/Included/New.png", "new"}};

} // namespace

class InterruptedSave : public testing::Test {
protected:
  std::string Campaign() const { return disk_ / "Campaign/"; }

  // Each round has to start from the same files. remove_all deletes the link but not its target,
  // and rename then replaces the Target.txt of the last round.
  void WriteOldFiles() {
    fs::remove_all(Campaign());
    for (const auto &[name, content] : oldFiles) {
      ForcePath(fs::path(Campaign() + name).parent_path().string());
      std::ofstream(Campaign() + name) << content;
    }
    // Puts this file outside the campaign behind a link, so that saving has to cope with one too.
    fs::rename(Campaign() + "Elsewhere.txt", disk_ / "Target.txt");
    fs::create_symlink("../Target.txt", Campaign() + "Elsewhere.txt");
  }

  void Save() {
    TFileSet set(Campaign());
    for (const auto &[name, content] : newFiles) set.Put(name, content);
    set.Remove("Gone.txt");
    set.Commit();
  }

  bool CutPowerAt(int call, const std::function<void()> &work) { return ::CutPowerAt(call, disk_.Path(), work); }

  // In memory where that can be: hundreds of saves would wait for a real disk.
  TTemporaryFolder disk_{MemoryDisk()};
};

TEST_F(InterruptedSave, PowerCutLeavesOldOrNewFiles) {
  int call = 0, olds = 0, news = 0;
  // Cuts one call later each time, until CutPowerAt returns false because the save got through.
  // The files of that last save are checked after the loop.
  for (;; ++call) {
    WriteOldFiles();
    if (!CutPowerAt(call, [&] { Save(); })) break;
    TFileSet::Recover(Campaign());
    const TFiles files = FilesBelow(Campaign());
    (files == oldFiles ? olds : news)++;
    ASSERT_TRUE(files == oldFiles || files == newFiles)
        << "cut at call " << call << ": " << testing::PrintToString(files);
    ASSERT_TRUE(news == 0 || files == newFiles) << "from the decision on it must be new";
  }
  EXPECT_EQ(FilesBelow(Campaign()), newFiles);
  // Guards against a loop that proves nothing because it cut too seldom on either side.
  EXPECT_GT(olds, 20);
  EXPECT_GT(news, 5);
}

TEST_F(InterruptedSave, RecoveringCanBeCutToo) {
  // True when one of the two is new and the other old: Gone.txt still there beside a new
  // Preferences.ini, or the reverse.
  const auto mixed = [](const TFiles &files) {
    return files.contains("Gone.txt") != (files.at("Preferences.ini") == "old");
  };
  int half = 0;
  for (int call = 0;; ++call) {
    WriteOldFiles();
    if (!CutPowerAt(call, [&] { Save(); })) break;
    if (!mixed(FilesBelow(Campaign()))) continue;
    ++half;
    // The old files are not written again here: each recovery goes on from what the cut before it
    // left, until one gets through.
    for (int later = 0; CutPowerAt(later, [&] { TFileSet::Recover(Campaign()); }); ++later) {
    }
    ASSERT_EQ(FilesBelow(Campaign()), newFiles) << "cut at call " << call;
  }
  EXPECT_GT(half, 0) << "no cut fell between two renames";
}

TEST_F(InterruptedSave, AFailingCallLeavesOldOrNewFiles) {
  int failures = 0;
  for (int call = 0;; ++call) {
    WriteOldFiles();
    bool failed = false;
    // Armed after WriteOldFiles, which must not fail, and right before Save.
    callsLeft = call;
    mishap = Mishap::Error;
    try {
      Save();
    } catch (const EFileError &) {
      failed = true;
    }
    // The mishap goes back to None when it strikes. This has to be read before the next line
    // disarms it, so that Recover runs undisturbed.
    const bool happened = mishap == Mishap::None;
    mishap = Mishap::None;
    if (!happened) break;
    failures += failed;
    TFileSet::Recover(Campaign());
    const TFiles files = FilesBelow(Campaign());
    // Old files are accepted only after a reported failure; a save that ended quietly must have
    // stored the new ones.
    ASSERT_TRUE(files == newFiles || (failed && files == oldFiles))
        << "failed at call " << call << ": " << testing::PrintToString(files);
  }
  EXPECT_GT(failures, 20);
}

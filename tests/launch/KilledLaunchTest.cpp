// A start that is killed somewhere in its jobs, and the next one. Nothing may be lost, and what was missing is done.
// KILLS=100 in the environment makes it a long run, SEED another one.
#include "base/Files.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/lists/ListChange.h"
#include "launch/ListBackups.h"
#include "peers/ChildProcess.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <gmock/gmock.h>
#include <random>
#include <thread>

using namespace testing;

namespace {

// Text that is not a number gives 0 by atoi, not the default.
int FromEnvironment(const char *name, int otherwise) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

// Fills a home folder with work for the jobs of a start, and afterwards checks that each piece of
// it is either untouched or completely done.
struct TInstallation {
  explicit TInstallation(const std::string &home) : Home(home) {
    for (const char *variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) setenv(variable, home.c_str(), 1);
    const TFolders folders(TSettings(home + "unused"));
    Data = folders.ApplicationData(), Campaigns = TFolders::Defaults().Campaigns;
    Archives = TFolders::Defaults().Archives, Lists = TFolders::Defaults().Blacklists;
    for (int i = 0; i < Count; ++i) {
      const std::string folder = Campaigns + NameOf(i);
      for (const char *part : {"Html/", "Recipients/", "Attached/"}) ForcePath(folder + part);
      WriteFile(folder + CampaignFile::Html, NameOf(i));
      // Each campaign has 300,000 bytes of its own letter, so a file cut short or taken from
      // another campaign is noticed.
      WriteFile(folder + "Attached/file", ContentOf(i));
      WriteFile(folder + CampaignFile::Recipients, "Email\r\nr" + std::to_string(i) + "@x.example\r\n");
      WriteFile(folder + CampaignFile::Preferences, "");
    }
    ForcePath(Lists);
    // One address has cause 452 and one 550. By the definitions written below the first is soft
    // and has to leave this list, while the second stays.
    WriteFile(Lists + ListName::Bounces, "Email\tCID\tBounceCause\tBounceDate\r\nsoft@x.example\tC\t452\t20260101\r\n"
                                         "hard@x.example\tC\t550\t20260101\r\n");
    AddToBlacklist(Lists + ListName::DefaultEmails, {"no@x.example"});
    // The literals are split after \xA4 where a digit or a letter up to f follows, as the compiler
    // would otherwise read it as part of the escape.
    WriteFile(Data + "BouncesDef.dat", "[Causes]\r\n0=rc_soft\xA4soft\xA4"
                                       "452\xA4"
                                       "cfg\r\n1=rc_NoMailbox\xA4hard\xA4"
                                       "550\xA4ncfg\r\n");
    // Two campaigns may stay, so six of the eight have to be archived.
    WriteFile(Data + "Options.Ini", "[Options]\r\nAutoSaveNbCampaigns=2\r\nAutoSaveAction=0\r\n");
  }
  static std::string NameOf(int i) { return "C" + std::to_string(i) + "/"; }
  static std::string ContentOf(int i) { return std::string(300'000, static_cast<char>('a' + i)); }

  void Check() const {
    int left = 0;
    for (int i = 0; i < Count; ++i) {
      // Cuts "C3/" to "C3", which works as long as the numbers have one digit.
      const std::string name = NameOf(i).substr(0, 2);
      if (DirectoryExists(Campaigns + name)) {
        ++left;
        // Compared as a bool, which keeps 300,000 characters out of the output when it fails.
        EXPECT_EQ(ReadFile(Campaigns + name + "/Attached/file") == ContentOf(i), true);
      } else {
        // A campaign without a folder must have an archive that unpacks, otherwise it is lost.
        const TUnpackedCampaign campaign(Archives + name + ".tvz", Home);
        EXPECT_EQ(ReadFile(campaign.Folder() + "Attached/file") == ContentOf(i), true);
      }
    }
    EXPECT_EQ(left, 2);
    // Counts folders of any name, so leftovers of an interrupted move would show up here.
    EXPECT_EQ(GetFolders(Campaigns).size(), 2u) << "no half one";
    EXPECT_THAT(ReadFile(Lists + ListName::Bounces), AllOf(HasSubstr("hard@x.example"), Not(HasSubstr("soft@x"))));
    EXPECT_THAT(ReadFile(Data + "softbackup.dat"), StartsWith("soft@x.example\t"));
    // Looks for recipients of the first and the last campaign, whether these were archived or not.
    EXPECT_THAT(ReadFile(Data + "hfeml1.dat"), AllOf(HasSubstr("r0@x.example"), HasSubstr("r7@x.example")));
    const auto backups = ListBackups(Lists);
    // The killed start and the next one together leave one copy, not two.
    ASSERT_EQ(backups.size(), 1u);
    // A copy cut short would lack addresses, and restoring it would free them.
    EXPECT_EQ(CountFreed(Lists, backups[0].Path), 0);
  }

  static constexpr int Count = 8;
  std::string Home, Data, Campaigns, Archives, Lists;
};

} // namespace

TEST(KilledLaunch, TheNextStartDoesWhatIsMissing) {
  const int kills = FromEnvironment("KILLS", 5), seed = FromEnvironment("SEED", 7);
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  std::mt19937 random(static_cast<std::mt19937::result_type>(seed));
  const std::string program = std::string(std::getenv("PROGRAM_FOLDER")) + "../tests/run_launch";
  std::chrono::milliseconds whole(0);
  int interrupted = 0;
  // Run 0 only measures, so 5 kills make 6 rounds, each on a new disk. The loop stops at the first
  // failure, which keeps the trace to one round.
  for (int i = 0; i <= kills && !HasFailure(); ++i) {
    const TTemporaryFolder disk;
    const TInstallation installation(disk.Path());
    if (i > 0) { // the first run tells how long it takes
      TChildProcess start({program, disk.Path()}, disk / "killed");
      // With a whole run of 400 ms the kill comes after 0 to 399 ms, so it can hit any of the
      // jobs.
      std::this_thread::sleep_for(std::chrono::milliseconds(random() % static_cast<unsigned>(whole.count())));
      // Asked before the kill; a start that had already finished doesn't count as interrupted.
      interrupted += start.Running();
      start.Kill();
    }
    const auto begin = std::chrono::steady_clock::now();
    // The same folder again: this start finds what the killed one left and has to complete it.
    TChildProcess start({program, disk.Path()}, disk / "output");
    while (start.Running()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
    // Takes the shortest time so far: after 400 and 350 ms it is 350. A longer one would let more
    // kills come too late.
    whole = i == 0 ? took : std::min(whole, took); // the machine may be busy now and then
    SCOPED_TRACE(ReadFile(disk / "output"));
    installation.Check();
  }
  // If each start had finished before its kill, the checks would have proved nothing.
  EXPECT_GT(interrupted, 0);
  RecordProperty("interrupted", interrupted);
}

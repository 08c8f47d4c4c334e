/*
 * Runs the built program Kelvoro on a temporary folder and compares its whole log with the
 * expected text. The fixture provides the settings, a folder for the assembly and a shell script
 * in place of regasm.exe. The log grows with each run, so the test adds one Block() after another
 * to what it expects.
 */
#include "base/Files.h"
#include "shared/Programs.h"
#include "shared/Settings.h"
#include "shared/Strings.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

class Kelvoro : public testing::Test {
protected:
  Kelvoro() {
    // Must come before SettingsFile() is asked and the program is started, so that both keep to
    // the temporary folder.
    setenv("XDG_CONFIG_HOME", disk.Path().c_str(), 1);
    ForcePath(disk / "map");
    ForcePath(disk / "runtime");
  }
  std::string Log() const { return ReadFileIfExists(disk / "map/NetLog.txt").value_or(""); }
  static void Run(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), ProgramFolderOfBuild() + "Kelvoro");
    // True is expected also where the registration fails: that outcome shows in the log alone.
    EXPECT_TRUE(ExecAndWait(arguments));
  }
  /// A tool that notes its arguments.
  void MakeTool(int code) {
    // Kelvoro finds the folder of the tool through this setting; until it is written there is no
    // runtime.
    TSettings(SettingsFile())
        .Write("\\SOFTWARE\\Microsoft\\NET Framework Setup\\NDP\\v4\\Client", "InstallPath", disk / "runtime");
    const std::string tool = disk / "runtime/regasm.exe";
    // "$*" puts the arguments on one line, and >> keeps those of earlier runs.
    WriteFile(tool, "#!/bin/sh\necho \"$*\" >> " + (disk / "calls") + "\nexit " + std::to_string(code) + "\n");
    // Without the right to execute, the script couldn't be started.
    std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
  }
  // What one run adds to the log. Both steps share one outcome.
  static std::string Block(const std::string &folder, bool isWell) {
    const std::string outcome = isWell ? "  OK !\r\n" : "  failed !\r\n";
    return "--------------------------\r\n  Tovarelle Kelvoro v1.0  \r\n--------------------------\r\nparameter : [" +
           folder + "]\r\n\r\nUnregistering assembly...\r\n" + outcome + "\r\nRegistering assembly...\r\n" + outcome +
           (isWell ? "Assemblies registration correctly done" : "Assemblies registration failed with errors") +
           "\r\nKelvoro terminated\r\n";
  }
  TTemporaryFolder disk;
};

TEST_F(Kelvoro, TellsWhatTheToolAnswered) {
  const std::string folder = disk / "map/";
  Run({});
  EXPECT_FALSE(FileExists(folder + "NetLog.txt"));
  // Given without the slash at its end, while the log shows the folder with one.
  Run({disk / "map"});
  std::string log = Block(folder, false);
  EXPECT_EQ(Log(), log) << "no assembly";
  WriteFile(folder + "InteropKRT9.dll", "");
  Run({folder});
  EXPECT_EQ(Log(), log += Block(folder, false)) << "no runtime";
  for (const int code : {0, 1}) {
    MakeTool(code);
    Run({folder});
    EXPECT_EQ(Log(), log += Block(folder, code == 0));
  }
  const std::string calls =
      "/unregister /silent " + folder + "InteropKRT9.dll\n/silent " + folder + "InteropKRT9.dll\n";
  // The same two calls for both codes: after a failed unregistration the registration is still
  // tried.
  EXPECT_EQ(ReadFile(disk / "calls"), calls + calls);
}

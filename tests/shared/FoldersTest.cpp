/*
 * Checks where the desktop's folders and the program's work folders are found, the former through
 * user-dirs.dirs and the latter through the settings. HOME and XDG_CONFIG_HOME must be set, as
 * their values are read without a check for null.
 */
#include "shared/Folders.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <gtest/gtest.h>

TEST(Folders, UserFoldersOfTheDesktop) {
  const std::string home = AddEndSlash(std::getenv("HOME"));
  const std::string file = AddEndSlash(std::getenv("XDG_CONFIG_HOME")) + "user-dirs.dirs";
  EXPECT_EQ(GetMyDocsFolder(), home + "Documents/");
  ForcePath(FolderOf(file));
  WriteFile(file,
            "# XDG_MUSIC_DIR=\"/no\"\nXDG_DOCUMENTS_DIR=\"$HOME/Mes documents\"\nXDG_PICTURES_DIR=\"/pictures\"\n");
  EXPECT_EQ(GetMyDocsFolder(), home + "Mes documents/");
  EXPECT_EQ(GetSysFolder(ShellFolder::Pictures), "/pictures/");
  // The line for music is commented out in the file, so the default below the home folder holds.
  EXPECT_EQ(GetSysFolder(ShellFolder::Music), home + "Music/");
  EXPECT_EQ(GetSysFolder(ShellFolder::Home), home);
  DeleteFile(file);
}

TEST(Folders, WorkFoldersAreKept) {
  const TTemporaryFolder folder;
  TSettings settings(folder / "settings");
  settings.Write("\\Paths", "AppData", folder / "data");
  TFolders folders(settings);
  EXPECT_TRUE(DirectoryExists(folder / "data"));
  EXPECT_EQ(folders.Crm, TFolders::Defaults().Crm);
  folders.Crm = "/crm/";
  folders.MemAllFolders(settings);
  TFolders later(settings);
  // The constructor alone leaves Crm at its default; Load brings the stored folder back.
  later.Load();
  EXPECT_EQ(later.Crm, "/crm/");
  EXPECT_EQ(later.Campaigns, folders.Campaigns);
}

/*
 * Checks what happens to files when the disk beneath them goes away or when two people share a
 * folder. The first part mounts a share, has its disk remembered, takes it off and demands that
 * writing fails instead of filling the empty mount point. The last part acts as a second user and
 * compares owner, group and rights of what was made. These tests need rights to mount or to change
 * users, and are skipped without them.
 */
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/FolderLock.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Settings.h"
#include "support/Colleague.h"
#include "support/Share.h"
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>

/// Whoever makes something on the disk does it by one of these.
TEST(Disks, NothingIsMadeInPlaceOfAnAbsentOne) {
  if (!TShare::IsPossible()) GTEST_SKIP() << "may not mount";
  const TTemporaryFolder folder;
  const std::string place = folder / "share/", link = folder / "Documents";
  ForcePath(place);
  std::filesystem::create_symlink(place, link);
  TShare share(place);
  ForcePath(place + "Campaigns/Winter");
  // The path goes through the link, but the answer is the mount point itself, so both ways to a
  // folder lead to the same disk.
  ASSERT_EQ(DiskOf(link + "/Campaigns/"), place);
  // Must come while the share is mounted; later the empty mount point looks like an ordinary
  // folder.
  RememberDisk(DiskOf(place + "Campaigns/"));
  EXPECT_FALSE(IsDiskAway(place + "Campaigns/"));
  share.Leave();
  for (const std::string &top : {place, link + "/"}) {
    EXPECT_TRUE(IsDiskAway(top + "Campaigns/Winter/"));
    EXPECT_THROW(ForcePath(top), EFileError) << "the folder is there, its disk isn't";
    EXPECT_THROW(ForcePath(top + "Campaigns/Winter (1)/"), EFileError);
    EXPECT_THROW(MakeFolderIn(top, "Lists"), EFileError);
    EXPECT_THROW(WriteFile(top + "list.dbe", "a@x.example"), EFileError);
    EXPECT_FALSE(DirectoryAccessCorrect(top));
    // The constructor must neither throw nor leave a lock file behind, which the next line would
    // find.
    const TFolderLock lock(top);
    // Files written here would lie hidden beneath the share as soon as it is mounted again.
    EXPECT_TRUE(std::filesystem::is_empty(top));
  }
  EXPECT_NO_THROW(WriteFile(folder / "elsewhere.txt", ""));
  share.Return();
  EXPECT_FALSE(IsDiskAway(place + "Campaigns/"));
  EXPECT_NO_THROW(WriteFile(link + "/Campaigns/Winter/a.txt", "a"));
}

/// The same files lie in an ordinary folder now: on a new disk, say.
TEST(Disks, AHomeThatHadOneOfItsOwnIsThereWhereItsSettingsAre) {
  // The settings name the home as a disk of its own, though it is a plain folder here.
  // Settings.ini lying inside proves that the home is present; lying beside it, it proves nothing
  // and the disk counts as away.
  for (const bool liesInHome : {true, false}) {
    const TTemporaryFolder folder;
    const std::string home = folder / "home/", file = (liesInHome ? home : folder / "") + "Settings.ini";
    ForcePath(home + "data/");
    TSettings settings(file);
    settings.Write("\\Paths", "AppData", home + "data/");
    settings.Write("\\Paths\\Disks", "AppData", home);
    const TFolders folders(settings);
    EXPECT_EQ(IsDiskAway(home + "data/"), !liesInHome);
    // The remembered disks outlive this test's objects, so the entry is removed by hand.
    ForgetDiskOf(home);
  }
}

TEST(SharedRights, WhatOnePersonMakesInASharedFolderTheOtherMayChange) {
  if (geteuid() != 0) GTEST_SKIP() << "can't be two people";
  // With 02770 the setgid bit hands the group down to new entries. With 0770 and 0777 the system
  // doesn't, yet group 4711 is expected there too.
  for (const mode_t rights : {02770, 0770, 0777}) {
    const TTemporaryFolder folder{MemoryDisk()}; // others can look into its parents
    const std::string shared = folder / "shared/";
    ASSERT_EQ(chmod(folder.Path().c_str(), 0755), 0);
    ForcePath(shared);
    ASSERT_EQ(chown(shared.c_str(), 20001, 4711), 0);
    ASSERT_EQ(chmod(shared.c_str(), rights), 0);
    EXPECT_TRUE(AsColleague([&] {
      ForcePath(shared + "Winter/Html/");
      WriteFile(shared + "Winter/a.txt", "a");
      TFileSet files(shared + "Winter/");
      files.Put("Html/b.html", "b");
      files.Commit();
      // A private file keeps to 0600 even in a folder open to the group or to everybody.
      WritePrivateFile(shared + "password", "secret");
    }));
    const std::string made = shared + "Winter/";
    for (const std::string &path : {made, made + "Html/", made + "a.txt", made + "Html/b.html"}) {
      struct stat info;
      ASSERT_EQ(stat(path.c_str(), &info), 0);
      EXPECT_TRUE(info.st_mode & (rights == 0777 ? S_IWOTH : S_IWGRP)) << path;
      EXPECT_EQ(info.st_gid, 4711U) << path;
      ASSERT_EQ(chown(path.c_str(), 20001, info.st_gid), 0); // the roles change: it is the other's from here on
    }
    struct stat secret;
    ASSERT_EQ(stat((shared + "password").c_str(), &secret), 0);
    EXPECT_EQ(secret.st_mode & 0777, 0600U);
    // The files now belong to 20001, so the colleague gets at them through the rights of the group
    // or of others alone.
    EXPECT_TRUE(AsColleague([&] {
      WriteFile(made + "a.txt", "c");
      TFileSet files(made);
      files.Put("Html/b.html", "d");
      files.Put("Html/New/c.html", "e");
      files.Commit();
      if (!TLockFile(made, ".opened", TLockFile::Kind::Shared).IsHeld()) throw EFileError(made, EACCES);
    }));
    struct stat info;
    ASSERT_EQ(stat((made + "a.txt").c_str(), &info), 0);
    EXPECT_TRUE(info.st_mode & (rights == 0777 ? S_IWOTH : S_IWGRP)) << "also what was replaced";
  }
}

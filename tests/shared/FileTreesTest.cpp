/*
 * Runs the wildcard matcher and the copying, moving, deleting and listing of folders against real
 * files. The tests that need a disk build a small tree in a temporary folder, act on it and
 * compare what lies there afterwards. Steps inside a test lean on earlier ones: the copy made in
 * "b" is later the proof that deleting "a" did not follow a link, so their order matters.
 */
#include "shared/FileTrees.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Folders.h"
#include "shared/OwnFiles.h"
#include "support/TemporaryFolder.h"
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

// A mask ignores case, accented letters included, and must cover the whole name, so "ab" fails
// against "a". "*.*" also fits a name without a dot, brackets stand for themselves, and "?" needs
// one character, which an empty name lacks.
TEST(FileTrees, Masks) {
  const struct {
    const char *name, *mask;
    bool fits;
  } cases[] = {
      {"a", "*.*", true},      {"Été.PNG", "é?é.png", true}, {"a.png", "*.htm", false}, {"aXbXc", "*x*c", true},
      {"aXbX", "*x*c", false}, {"[a]", "[a]", true},         {"ab", "a", false},        {"a", "a*", true},
      {"", "?", false}};
  for (const auto &[name, mask, fits] : cases) EXPECT_EQ(IsFileMatch(name, mask), fits) << name << " " << mask;
}

TEST(FileTrees, CopyMoveAndDelete) {
  const TTemporaryFolder folder;
  ForcePath(folder / "a/below");
  WriteFile(folder / "a/1.txt", "one");
  WriteFile(folder / "a/below/2.txt", "two");
  fs::create_directory_symlink("..", folder / "a/up"); // to be neither followed nor copied
  // A date far from now, so that equal times below prove that the copy took the date over instead
  // of being written in the same moment.
  fs::last_write_time(folder / "a/1.txt", fs::file_time_type() + std::chrono::hours(1));

  CopyTree(folder / "a", folder / "b");
  EXPECT_EQ(FilesBelow(folder / "b"), (TFiles{{"1.txt", "one"}, {"below/2.txt", "two"}}));
  EXPECT_EQ(FileTime(folder / "b/1.txt"), FileTime(folder / "a/1.txt"));
  // "b" exists by now, so the tree lands in it as "b/a"; the first copy, made while "b" was
  // absent, became "b" itself.
  CopyTree(folder / "a/", folder / "b");
  EXPECT_EQ(ReadFile(folder / "b/a/below/2.txt"), "two");
  // A copy into its own subfolder would keep finding what it has just written, so it is refused.
  EXPECT_THROW(CopyTree(folder / "a", folder / "a/below"), EFileError);

  // Here the target comes first, unlike in CopyTree, and subfolders stay behind: only 1.txt
  // arrives. A missing source gives false and leaves no empty target.
  EXPECT_TRUE(CopyPath(folder / "c", folder / "a"));
  EXPECT_EQ(FilesBelow(folder / "c"), (TFiles{{"1.txt", "one"}}));
  EXPECT_FALSE(CopyPath(folder / "d", folder / "none"));
  EXPECT_FALSE(DirectoryExists(folder / "d"));

  MovePath(folder / "c/", folder / "moved");
  EXPECT_EQ(FilesBelow(folder / "moved").size(), 1u);
  EXPECT_THROW(MovePath(folder / "a", folder / "moved"), EFileError);
  // "one" and "two" make 3 + 3 bytes; the link adds nothing. The refused move above must have left
  // "a" whole for this.
  EXPECT_EQ(FolderSize(folder / "a"), 6);

  DelTree(folder / "a");
  EXPECT_FALSE(DirectoryExists(folder / "a"));
  EXPECT_TRUE(DirectoryExists(folder / "b")) << "the link led here";
  DelTree(folder / "a");
  // These name real folders, the root in two spellings among them, so the refusal has to come
  // before anything is deleted.
  for (const std::string &precious :
       {std::string(), std::string("/"), std::string("//./"), GetSysFolder(ShellFolder::Home)})
    EXPECT_THROW(DelTree(precious), EFileError);
}

TEST(FileTrees, LinksOfAStrangerLeadToNothing) {
  const TTemporaryFolder disk;
  ForcePath(disk / "gift/below");
  WriteFile(disk / "key", "secret");
  WriteFile(disk / "gift/own.txt", "own");
  // Relative to gift/below this leads to gift/own.txt, which is still inside the gift and
  // therefore not foreign.
  fs::create_symlink("../own.txt", disk / "gift/below/own.txt");
  EXPECT_EQ(ForeignEntries(disk / "gift"), std::vector<std::string>());
  fs::create_symlink(disk / "key", disk / "gift/below/key.txt");
  EXPECT_EQ(ForeignEntries(disk / "gift"), std::vector<std::string>{"below/key.txt"});
  CopyTree(disk / "gift", disk / "copy");
  EXPECT_EQ(FilesBelow(disk / "copy"), (TFiles{{"below/own.txt", "own"}, {"own.txt", "own"}}));
  EXPECT_NE(FileInside(disk / "gift", disk / "gift/below/own.txt"), "");
  // In turn: a link leading out, a neighbour, a way out through "..", a folder instead of a file,
  // and a missing name. Each gives an empty path.
  for (const char *outside : {"gift/below/key.txt", "key", "gift/../key", "gift/below", "gift/none"})
    EXPECT_EQ(FileInside(disk / "gift", disk / outside), "") << outside;
}

TEST(FileTrees, Lists) {
  const TTemporaryFolder folder;
  for (const char *name : {"b/old.txt", "b/Preferences.ini", "a/x.HTML", "c/.new-1-1", ".own/x.txt"}) {
    ForcePath((folder / name).substr(0, (folder / name).rfind('/')));
    // The comma writes the file before its time is set. The hour is the code of the name's first
    // letter, so "b" (98) is an hour newer than "a" (97).
    fs::last_write_time((WriteFile(folder / name, ""), folder / name),
                        fs::file_time_type() + std::chrono::hours(name[0]));
  }
  EXPECT_EQ(GetFiles(folder.Path(), "*.html", true), (std::vector{folder / "a/x.HTML"}));
  EXPECT_EQ(GetFiles(folder.Path(), "*.*", false).size(), 0u);
  ASSERT_EQ(mkfifo((folder / "a/pipe.html").c_str(), 0600), 0);
  fs::create_symlink("/dev/zero", folder / "a/endless.html");
  EXPECT_EQ(GetFiles(folder.Path(), "*.html", true).size(), 1u) << "nobody could read them to their end";
  // Two of four folders remain: ".own" is hidden and "a" is excluded by the name given, whatever
  // its case. The one after "b" shows 0, as a .new- file doesn't count as a change.
  const auto folders = GetFolders(folder.Path(), "A", true);
  ASSERT_EQ(folders.size(), 2u);
  EXPECT_EQ(folders[0].name, "b");
  EXPECT_EQ(folders[0].changed, FileTime(folder / "b/old.txt"));
  EXPECT_EQ(folders[1].changed, 0);
}

TEST(FileTrees, TemporaryNamesAndAccess) {
  const TTemporaryFolder folder;
  const std::string made = GetPrefixTempFileName("!QV");
  EXPECT_TRUE(FileExists(made));
  EXPECT_NE(made.find("/!QV"), std::string::npos);
  DeleteFile(made);
  for (const std::string &where : {std::string(), folder.Path()}) {
    const std::string name = MakeTempFileName(where);
    EXPECT_FALSE(FileExists(name));
    // The first name is still unused on disk, so looking for existing files alone would not make
    // the second one differ.
    EXPECT_NE(name, MakeTempFileName(where));
    WriteFile(name, "");
    DeleteFile(name);
  }
  EXPECT_TRUE(DirectoryAccessCorrect(folder.Path()));
  EXPECT_FALSE(DirectoryAccessCorrect(folder / "none"));
  EXPECT_FALSE(DirectoryAccessCorrect("/proc/"));
  // Whatever the access check tries in the folder, it must leave nothing behind.
  EXPECT_TRUE(fs::is_empty(folder.Path()));
}

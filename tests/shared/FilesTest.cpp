/*
 * Checks that files are read and replaced as a whole, singly or as a set. TSafeFile and TFileSet
 * gather new content beside the target and touch the target only at Commit, so a failure before
 * that leaves the old file. Recover then clears up after a program that ended in between, without
 * trusting the names it finds in a list. CountEntries shows whether temporary files stayed behind,
 * and TFullDisk makes writes fail halfway.
 */
#include "base/Files.h"
#include "base/Errors.h"
#include "support/TemporaryFolder.h"
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace fs = std::filesystem;

namespace {

// Folders and links count too, since a leftover of any kind should spoil the number.
size_t CountEntries(const std::string &folder) {
  size_t count = 0;
  for ([[maybe_unused]] const auto &entry : fs::recursive_directory_iterator(folder)) ++count;
  return count;
}

/// Files can't grow beyond the limit, as on a full disk.
class TFullDisk {
public:
  explicit TFullDisk(rlim_t limit) {
    // By default this signal ends the process when a file passes the limit; ignored, it lets the
    // write fail with an error that the code under test can report.
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &old_);
    // Only the soft limit is lowered. A process without privileges could not raise the hard one
    // again, and the destructor would fail to restore it.
    const rlimit full{limit, old_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~TFullDisk() { setrlimit(RLIMIT_FSIZE, &old_); }

private:
  rlimit old_;
};

} // namespace

TEST(Files, AMissingFileIsNoneAndAnUnreadableOneAnError) {
  const TTemporaryFolder folder;
  EXPECT_EQ(ReadFileIfExists(folder / "none"), std::nullopt);
  EXPECT_THROW(ReadFile(folder / "none"), EFileError);
  EXPECT_THROW(ReadFileIfExists(folder.Path()), EFileError);
  // The length is given because the text holds a zero byte, at which a plain C string would end.
  const std::string binary("a\0\r\nb", 5);
  WriteFile(folder / "file", binary);
  EXPECT_EQ(ReadFile(folder / "file"), binary);
}

TEST(Files, ReplacingKeepsPermissionsAndFollowsLinks) {
  const TTemporaryFolder folder;
  fs::create_directory(folder / "elsewhere");
  WriteFile(folder / "elsewhere/real", "old");
  // Narrower than what new files usually get, so a replacement that forgot to copy the permissions
  // would show.
  fs::permissions(folder / "elsewhere/real", fs::perms::owner_read | fs::perms::owner_write);
  fs::create_symlink("elsewhere/real", folder / "link");
  WriteFile(folder / "link", "new");
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(ReadFile(folder / "elsewhere/real"), "new");
  EXPECT_EQ(fs::status(folder / "elsewhere/real").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  // The folder, the real file and the link; a fourth entry would be a forgotten temporary file.
  EXPECT_EQ(CountEntries(folder.Path()), 3u);
}

TEST(Files, AFullDiskLeavesTheOldFile) {
  const TTemporaryFolder folder;
  WriteFile(folder / "file", "old");
  {
    const TFullDisk full(1'000'000);
    EXPECT_THROW(WriteFile(folder / "file", std::string(2'000'000, 'x')), EFileError);

    TSafeFile pieces(folder / "file");
    const std::string piece(1000, 'x');
    // 2000 pieces of 1000 bytes make twice the limit, so some write on the way has to fail, even
    // if a buffer delays it.
    EXPECT_THROW(for (int i = 0; i < 2000; ++i) pieces.Write(piece), EFileError);
    EXPECT_THROW(pieces.Commit(), EFileError) << "a file with a hole in it must not be taken";

    TFileSet set(folder.Path());
    // This small file fits, yet the failure of "large" must hold it back too: a set is taken whole
    // or not at all.
    set.Put("file", "new");
    EXPECT_THROW(set.Put("large", std::string(2'000'000, 'x')), EFileError);
    EXPECT_THROW(set.Commit(), EFileError);
  }
  // The limit is lifted and the unfinished writers are gone by now, which must have removed their
  // temporary files.
  EXPECT_EQ(ReadFile(folder / "file"), "old");
  EXPECT_EQ(CountEntries(folder.Path()), 1u);
}

TEST(FileSet, ReplacesAddsAndRemovesTogether) {
  const TTemporaryFolder folder;
  WriteFile(folder / "a", "old");
  WriteFile(folder / "gone", "old");
  TFileSet set(folder.Path());
  set.Put("a", "first");
  // The later content for the same name wins.
  set.Put("a", "new");
  set.Remove("gone");
  const std::string streamed = set.NewFileBeside("Html/Included/b");
  WriteFile(streamed, "streamed");
  set.PutFile("Html/Included/b", streamed);
  EXPECT_EQ(ReadFile(folder / "a"), "old");
  set.Commit();
  EXPECT_EQ(ReadFile(folder / "a"), "new");
  EXPECT_EQ(ReadFile(folder / "Html/Included/b"), "streamed");
  EXPECT_FALSE(FileExists(folder / "gone"));
  // The four are "a", "Html", "Html/Included" and "b"; Commit had to make the two folders itself.
  EXPECT_EQ(CountEntries(folder.Path()), 4u);
}

TEST(FileSet, AListFromAnotherMachineCantReachOutOfTheFolder) {
  const TTemporaryFolder folder;
  fs::create_directory(folder / "campaign");
  WriteFile(folder / "precious", "old");
  WriteFile(folder / "campaign/.new-1-1", "evil");
  // A planted list that asks to delete and to overwrite a file above the folder, once through ".."
  // and once by its full path.
  WriteFile(folder / "campaign/.replace",
            "files to replace\n- ../precious\n.new-1-1 ../precious\n- " + (folder / "precious") + "\nend\n");
  TFileSet::Recover(folder / "campaign");
  EXPECT_EQ(ReadFile(folder / "precious"), "old");
  EXPECT_THROW(TFileSet(folder / "campaign").Put("../precious", "evil"), EFileError);
}

TEST(Files, WhatAnotherComputerWritesIsNoLeftover) {
  const TTemporaryFolder folder;
  constexpr std::string_view endedProcess = "4194305"; // above the highest that Linux gives
  const std::string own = NewFileBeside(folder.Path());
  const std::string number = own.substr(own.rfind('-') + 1);
  // Flips one high bit of the number, since the shift binds tighter than the "^". The name then
  // looks like one from another computer.
  const std::string elsewhere = std::to_string(std::stoull(number) ^ 1ULL << 40);
  const auto path = [&](const std::string &of) { return folder / (".new-" + std::string(endedProcess) + "-" + of); };
  for (const std::string &file : {own, path(number), path(elsewhere)}) WriteFile(file, "x");
  // A leftover goes once its process has ended, but that can only be told for this computer. A
  // file from elsewhere stays until its age speaks, here 25 hours.
  TFileSet::Recover(folder.Path());
  EXPECT_TRUE(FileExists(own)) << "this program is at work";
  EXPECT_FALSE(FileExists(path(number)));
  EXPECT_TRUE(FileExists(path(elsewhere)));
  std::filesystem::last_write_time(path(elsewhere),
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(25));
  TFileSet::Recover(folder.Path());
  EXPECT_FALSE(FileExists(path(elsewhere)));
}

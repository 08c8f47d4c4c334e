#include "shared/Archive.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

class TStoppingProgress : public TProgress {
public:
  explicit TStoppingProgress(int stopAt) : stopAt_(stopAt) {}
  bool Step(int64_t done, int64_t total) override {
    last = total > 0 ? static_cast<double>(done) / static_cast<double>(total) : 0;
    return stopAt_-- > 0;
  }
  void Say(std::string_view text) override { said.emplace_back(text); }
  std::vector<std::string> said;
  double last = 0;

private:
  int stopAt_;
};

/// Runs lines of Python with `new(name)` for a writer, since ours makes no such archives.
void MakeForeignArchives(const TTemporaryFolder &folder, const std::string &lines) {
  WriteFile(folder / "make.py", "import zipfile, stat\ndef new(name): return zipfile.ZipFile('" + folder.Path() +
                                    "' + name, 'w')\n" + lines);
  EXPECT_EQ(std::system(("python3 " + (folder / "make.py")).c_str()), 0);
}

} // namespace

TEST(Archive, AFolderComesBackAsItWas) {
  const TTemporaryFolder folder;
  const TFiles files = {
      {"Preferences.ini", "a"}, {"Html/Content.html", std::string(300'000, 'x')}, {"Html/Included/Été.png", "c"}};
  for (const auto &[name, content] : files) {
    ForcePath((folder / "in/") + FolderOf(name));
    WriteFile((folder / "in/") + name, content);
  }
  TStoppingProgress progress(1000);
  for (const auto method : {CompressionMethod::Stored, CompressionMethod::Deflate, CompressionMethod::Best}) {
    CompressStreams(folder / "a.tvz", ArchiveEntriesOf(folder / "in"), {method, "[QV_Infos]\r\nCampaignID="},
                    &progress);
    EXPECT_EQ(FileSize(folder / "a.tvz") > 300'000, method == CompressionMethod::Stored);
  }
  EXPECT_EQ(progress.last, 1);
  EXPECT_EQ(progress.said[1], "Été.png");
  EXPECT_EQ(std::system(("python3 -m zipfile -t " + (folder / "a.tvz") + " > /dev/null").c_str()), 0);
  EXPECT_EQ(ReadArchiveComment(folder / "a.tvz"), "[QV_Infos]\r\nCampaignID=");
  EXPECT_EQ(ExtractArchive(folder / "a.tvz", folder / "out").size(), 3u);
  EXPECT_EQ(FilesBelow(folder / "out"), files);
}

/// The folder may be deleted afterwards.
TEST(Archive, NothingIsLeftOutForBeingHidden) {
  const TTemporaryFolder folder;
  ForcePath(folder / "in/.notes/");
  WriteFile(folder / "in/.notes/a.txt", "a");
  const auto entries = ArchiveEntriesOf(folder / "in");
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].name, ".notes/a.txt");
}

TEST(Archive, MasksChooseFiles) {
  const TTemporaryFolder folder;
  CompressStreams(folder / "a.zip", {{"Text/Content.txt", "t"}, {"Html/a.png", "a"}, {"Html/Cache/b.png", "b"}});
  const struct {
    const char *mask;
    bool keepPaths;
    std::vector<std::string> names;
  } cases[] = {{"content.TXT", false, {"Content.txt"}},
               {"html\\*.*", true, {"Html/a.png"}},
               {"*.png", true, {"Html/a.png", "Html/Cache/b.png"}},
               {"none", true, {}}};
  for (const auto &[mask, keepPaths, names] : cases)
    EXPECT_EQ(ExtractArchive(folder / "a.zip", folder / "out", {.masks = {mask}, .keepPaths = keepPaths}), names)
        << mask;
}

TEST(Archive, WhatCantBeTrustedIsRefusedWhole) {
  const TTemporaryFolder folder;
  MakeForeignArchives(folder, R"(
for i, name in enumerate(['../out.txt', 'a/../../out.txt', '..\\out.txt']):
  with new(f'{i}.zip') as z: z.writestr('good.txt', 'x'); z.writestr(name, 'x')
with new('bomb.zip') as z:
  for i in range(3): z.writestr(str(i), b'x' * 1000000, zipfile.ZIP_DEFLATED)
with new('large.zip') as z: z.writestr('x', bytes(300 << 20), zipfile.ZIP_DEFLATED)
)");
  for (const char *name : {"0.zip", "1.zip", "2.zip"})
    EXPECT_THROW(ExtractArchive(folder / name, folder / "in/deep"), EArchiveError) << name;
  const std::string bomb = folder / "bomb.zip";
  EXPECT_THROW(ExtractArchive(bomb, folder / "in/deep", {.maxBytes = 2'999'999}), EArchiveError);
  EXPECT_THROW(ExtractArchive(bomb, folder / "in/deep", {.maxFiles = 2}), EArchiveError);
  EXPECT_THROW(ExtractArchive(folder / "large.zip", folder / "in/deep"), EArchiveError) << "a thousand times its size";

  std::string damaged = ReadFile(bomb);
  damaged[damaged.size() / 2] ^= 1;
  WriteFile(folder / "damaged.zip", damaged);
  EXPECT_THROW(ExtractArchive(folder / "damaged.zip", folder / "in/deep"), EArchiveError);
  WriteFile(folder / "text.zip", "no archive");
  EXPECT_THROW(ExtractArchive(folder / "text.zip", folder / "in/deep"), EArchiveError);
  EXPECT_THROW(ExtractArchive(folder / "missing.zip", folder / "in/deep"), EFileError);
  EXPECT_EQ(FilesBelow(folder / "in"), TFiles());
  EXPECT_FALSE(FileExists(folder / "out.txt"));
}

TEST(Archive, NamesOfOtherSystemsStayInside) {
  const TTemporaryFolder folder;
  MakeForeignArchives(folder, R"(
z = new('a.zip')
z.writestr('/etc/a.txt', 'a')
z.writestr('C:\\dir\\b.txt', 'b')
z.writestr('.replace', 'files to replace\n- dir/b.txt\nend\n')
link = zipfile.ZipInfo('link')
link.create_system = 3
link.external_attr = (stat.S_IFLNK | 0o777) << 16
z.writestr(link, '/etc/passwd')
z.close()
)");
  ExtractArchive(folder / "a.zip", folder / "in");
  EXPECT_EQ(FilesBelow(folder / "in"), (TFiles{{"etc/a.txt", "a"}, {"dir/b.txt", "b"}}));
}

TEST(Archive, StoppingLeavesWhatWasThere) {
  const TTemporaryFolder folder;
  CompressStreams(folder / "a.zip", {{"a", "old"}, {"b", "old"}});
  const std::string old = ReadFile(folder / "a.zip");
  TStoppingProgress stopped(1);
  const std::string large(5'000'000, 'x');
  EXPECT_THROW(CompressStreams(folder / "a.zip", {{"a", large}, {"b", large}}, {}, &stopped), EAbort);
  EXPECT_EQ(ReadFile(folder / "a.zip"), old);
  TStoppingProgress stoppedToo(1);
  EXPECT_THROW(ExtractArchive(folder / "a.zip", folder / "out", {}, &stoppedToo), EAbort);
  EXPECT_EQ(FilesBelow(folder / "out"), TFiles());
  EXPECT_EQ(FilesBelow(folder.Path()).size(), 1u);
}

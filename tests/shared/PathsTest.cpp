#include "base/Paths.h"
#include "base/Files.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

TEST(Paths, Parts) {
  EXPECT_EQ(AddEndSlash(""), "/");
  EXPECT_EQ(AddEndSlash("/a"), "/a/");
  EXPECT_EQ(AddEndSlash("/a//"), "/a/");
  EXPECT_EQ(FolderOf("/a/b.Txt"), "/a/");
  EXPECT_EQ(FileNameOf("/a/b.Txt"), "b.Txt");
  EXPECT_EQ(ExtensionOf("/a.b/c.TXT"), "txt");
  EXPECT_EQ(ExtensionOf("/a.b/c"), "");
  EXPECT_EQ(ExtractFilenameNoExt("/a.b/c.tar.gz"), "c.tar");
  EXPECT_EQ(LastFolder("/a/b/"), "b");
  EXPECT_EQ(LastFolder("/a/b"), "b");
  EXPECT_EQ(LastFolder("b"), "");
  EXPECT_EQ(MakeFilename("", "/a/"), "");
  EXPECT_EQ(MakeFilename("../b/./c", "/a/x"), "/a/b/c");
  EXPECT_EQ(MakeFilename("/b", "/a/"), "/b");
}

TEST(Paths, InsideAfterDotsAreResolved) {
  EXPECT_TRUE(IsInside("/a/b/../b/c", "/a/b/"));
  EXPECT_TRUE(IsInside("/a/b/c", "/a/b"));
  EXPECT_FALSE(IsInside("/a/bc/d", "/a/b/"));
  EXPECT_FALSE(IsInside("/a/b/../c", "/a/b/"));
  EXPECT_FALSE(IsInside("/a/b/", "/a/b/"));
  EXPECT_FALSE(IsInside("../x", ""));
}

TEST(Paths, StoredPathsOfAnyMachine) {
  const TTemporaryFolder folder;
  const std::string campaign = folder / "Spring/";
  for (const char *name : {"Spring/html/Included/Été.png", "Spring/html/Content.html", "Spring/Preferences.ini",
                           "Winter/Html/Content.html", "Winter/Preferences.ini", "Site/Html/Content.html"}) {
    ForcePath(FolderOf(folder / name));
    WriteFile(folder / name, "");
  }
  const std::string content = campaign + "html/Content.html";
  const struct {
    std::string stored, resolved;
  } cases[] = {
      {"", ""},
      {R"(C:\Users\Ann\Campaigns\Other\Html\Content.Html)", content},
      {R"(\\server\share\Other\HTML\included\ÉTÉ.PNG)", campaign + "html/Included/Été.png"},
      {R"(Html\Included\été.png)", campaign + "html/Included/Été.png"},
      {"file:///C:/x/Html/Included/%C3%A9t%C3%A9.png", campaign + "html/Included/Été.png"},
      {R"(D:\Spring\preferences.ini)", campaign + "Preferences.ini"},
      {R"(D:\Other\preferences.ini)", "D:/Other/preferences.ini"},
      {R"(C:\x\Html\none.png)", "C:/x/Html/none.png"},
      {R"(C:\x\html\included\late.png)", campaign + "Html/Included/late.png"},
      {R"(C:\x\Html\..\..\..\Winter\Preferences.ini)", "C:/Winter/Preferences.ini"},
      // A copied campaign has files of its own; the same name outside any campaign is another file.
      {folder / "Winter/Html/Content.html", content},
      {folder / "Site/Html/Content.html", folder / "Site/Html/Content.html"},
      {folder / "site/HTML/content.HTML", folder / "Site/Html/Content.html"},
  };
  for (const auto &[stored, resolved] : cases) EXPECT_EQ(ResolveStoredPath(stored, campaign), resolved) << stored;
}

TEST(Paths, AHomeThatDiffersInCaseIsSomebodyElses) {
  const TTemporaryFolder disk;
  ForcePath(disk / "Ann/Lists/");
  WriteFile(disk / "Ann/Lists/Domains.dbd", "");
  ForcePath(disk / "ann/");
  const std::string path = disk / "ann/Lists/Domains.dbd";
  EXPECT_EQ(FindWhateverCase(path), disk / "Ann/Lists/Domains.dbd");
  const std::string before = std::getenv("HOME");
  setenv("HOME", (disk / "ann").c_str(), 1);
  EXPECT_EQ(FindWhateverCase(path), path);
  setenv("HOME", before.c_str(), 1);
}

/// What a folder held is remembered while it stays as it was.
TEST(Paths, WhatCameSinceTheLastLookIsFound) {
  const TTemporaryFolder disk;
  const std::string folder = disk / "Html/", path = folder + "shop.png";
  ForcePath(folder);
  std::filesystem::last_write_time(folder, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_EQ(FindWhateverCase(path), path);
  WriteFile(folder + "Shop.PNG", "");
  EXPECT_EQ(FindWhateverCase(path), folder + "Shop.PNG");
}

TEST(Paths, KindsOfReferences) {
  const struct {
    const char *reference;
    ReferenceKind kind;
    std::optional<std::string> path;
  } cases[] = {
      {" ", ReferenceKind::Empty, {}},
      {"file:///home/ann/a%20b.png?x#y", ReferenceKind::LocalFile, "/home/ann/a b.png"},
      {"FILE:///C:/a.png", ReferenceKind::LocalFile, "C:/a.png"},
      {"file://server/a.png", ReferenceKind::LocalFile, "//server/a.png"},
      {"file://localhost/a.png", ReferenceKind::LocalFile, "/a.png"},
      {"file:", ReferenceKind::LocalFile, ""},
      {R"(c:\a\100%.png)", ReferenceKind::LocalFile, "c:/a/100%.png"},
      {R"(\\server\a.png)", ReferenceKind::LocalFile, "//server/a.png"},
      {R"(images\a.png)", ReferenceKind::LocalFile, "images/a.png"},
      {"/images/a.png", ReferenceKind::SitePath, {}},
      {"a.php?b=c:\\d", ReferenceKind::SitePath, {}},
      {"//cdn.example.com/a.png", ReferenceKind::Web, {}},
      {"HTTPS://example.com/a\\b", ReferenceKind::Web, {}},
      {"cid:1", ReferenceKind::Cid, {}},
      {"#top", ReferenceKind::Anchor, {}},
      {"mailto:ann@example.com", ReferenceKind::Mail, {}},
      {"{Picture}.png", ReferenceKind::MergeField, {}},
      {"javascript:alert(1)", ReferenceKind::Other, {}},
  };
  for (const auto &[reference, kind, path] : cases) {
    EXPECT_EQ(KindOfReference(reference), kind) << reference;
    EXPECT_EQ(PathOfReference(reference), path) << reference;
  }
  const std::string odd = "/home/ann/50% à#1?.png";
  EXPECT_EQ(FileUrl(odd), "file:///home/ann/50%25%20%C3%A0%231%3F.png");
  EXPECT_EQ(PathOfReference(FileUrl(odd)), odd);
  EXPECT_EQ(PathOfReference(FileUrl("/a|b")), "/a|b");
}

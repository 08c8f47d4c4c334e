#include "campaign/projects/OldProject.h"
#include "MadeStore.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

TEST(OldProject, EveryVersionIsRead) {
  const TTemporaryFolder disk;
  const std::string path = disk / "Spring.mlg", sub = "\xE9t\xE9"; // "été"
  for (int version = 0; version <= 5; ++version) {
    std::vector<TMadeEntry> entries{{"C:\\a.jpg", "picture", false, true}, {"History", "Sent"}};
    const auto add = [&](const char *key, const std::string &text) {
      entries.push_back({(version < 2 ? "*" : "") + std::string(key), text, version >= 2, version < 2});
    };
    if (version) entries.push_back({"Version", Number(static_cast<size_t>(version)), true});
    for (const char *key : {"Url", "Base", "Text"}) add(key, sub);
    add("Html", "<p>" + sub + "<img src=\"C:\\a.jpg\">");
    add("Files", "C:\\b.pdf\r\n");
    add("Dest", "C:\\list.txt");
    add("Embed", "C:\\a.jpg\r\n");
    if (version == 0) add("External", "http://x.example/b.png\r\n");
    else add("Objects", "C:\\a.jpg\r\n");
    if (version < 3) {
      add("SenderEmail", "a@x.example");
      add("SenderAlias", "Ren\xE9");
      add("RecipientEmail", "{Email}");
      add("RecipientAlias", "");
      add("Subject", sub);
    } else {
      add("Header", "From=Ren\xE9 <a@x.example>\r\nTo=<{Email}>\r\nSubject=" + sub + "\r\n");
    }
    if (version >= 4) add("Charset", "iso-8859-1");
    entries.push_back({"Speed", Number(12), true});
    const std::string stored = MadeStore(entries);
    WriteFile(path, stored);

    const TOldProject project = TOldProject::Read(path);
    EXPECT_EQ(project.Version, version);
    EXPECT_EQ(project.Text, "été");
    EXPECT_EQ(project.Html, "<p>été<img src=\"C:\\a.jpg\">");
    EXPECT_EQ(project.Files, std::vector<std::string>{"C:\\b.pdf"});
    EXPECT_EQ(project.Dest, "C:\\list.txt");
    ASSERT_EQ(project.Objects.size(), version == 0 ? 2u : 1u);
    EXPECT_EQ(project.Objects[0].Content, "picture");
    EXPECT_TRUE(project.Objects[0].IsEmbedded);
    ASSERT_EQ(project.Header.size(), 3u);
    EXPECT_EQ(project.Header[0].second, "René <a@x.example>");
    EXPECT_EQ(project.Header[2].second, "été");
    EXPECT_EQ(project.History, "Sent");
    EXPECT_EQ(project.SentCount, 12);
    EXPECT_EQ(ReadFile(path), stored) << "the file stays as it was";
  }
}

TEST(OldProject, AMissingProtectedOrIncompleteFileIsRefused) {
  const TTemporaryFolder disk;
  EXPECT_THROW(TOldProject::Read(disk / "none.mlg"), ETovarelle);
  EXPECT_FALSE(FileExists(disk / "none.mlg"));
  WriteFile(disk / "a.mlg", MadeStore({{"*Html", "x"}}));
  EXPECT_THROW(TOldProject::Read(disk / "a.mlg"), ETovarelle);
  WriteFile(disk / "a.mlg", MadeStore({{"Version", Number(5), true}}, "secret"));
  EXPECT_THROW(TOldProject::Read(disk / "a.mlg"), ETovarelle);
}

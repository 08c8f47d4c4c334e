/*
 * Checks the page that is written out for use elsewhere, and the folder of pictures that goes with
 * it. The message is built from a picture of the campaign and cached web pictures, then saved, and
 * the result is read back from disk. What has no copy in the campaign must keep its web address,
 * and nothing from elsewhere on the disk may come along. The charset test needs no files and looks
 * at the finished bytes.
 */
#include "exchange/ExportedPage.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "message/ObjectCache.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST(ExportedPage, BringsEachPictureUnderANameOfItsOwnInsideItsFolder) {
  const TTemporaryFolder disk;
  const std::string campaign = disk / "Spring/";
  MakeCampaignFolders(campaign);
  TMessageContent content;
  content.CampaignFolder = campaign;
  // Names that would meet in one folder: two differ in case alone, one has encoded slashes that
  // would lead out of the folder, and the last has no extension.
  const std::string web[] = {"http://a.example/x/Logo.png?1", "http://a.example/y/logo.png",
                             "http://a.example/%2F..%2F..%2Flogo.png", "http://a.example/picture?id=2"};
  const TObjectCache cache(campaign);
  std::string html = "<img src=\"" + FileUrl(CopyFile2Campaign(campaign, "logo.png", "own")) + "\">";
  for (const std::string &address : web) {
    // Each picture holds its own address, so the files found later tell which picture they came
    // from. The last one holds the start of a PNG instead, as its address doesn't show its type.
    cache.Put(address, address == web[3] ? "\x89PNG\r\n" : address);
    html += "<img src=\"" + address + "\">";
  }
  const std::string outside = FileUrl(disk / "secret.png");
  WriteFile(disk / "secret.png", "secret");
  // The recipients lie inside the campaign folder, yet a page that names them as a picture must
  // not carry them out.
  WriteFile(campaign + CampaignFile::Recipients, "people");
  content.SetSource("<!-- saved from url=(0022)file:///home/me/a.htm -->" + html +
                    "<img src=\"http://a.example/far.png\">" +
                    "<a href=\"http://a.example/y/logo.png\">link</a><img src=\"" + outside + "\"><img src=\"" +
                    FileUrl(campaign + CampaignFile::Recipients) + "\">");

  ExportedPage(content, FolderInPage("Files of a&b/")).Save(disk / "out/a&b.html", disk / "out/Files of a&b/");
  const std::string page = ReadFile(disk / "out/a&b.html");
  EXPECT_THAT(page,
              AllOf(HasSubstr("src=\"http://a.example/far.png\""), HasSubstr("href=\"http://a.example/y/logo.png\""),
                    Not(HasSubstr("file:")), Not(HasSubstr(disk.Path()))));
  std::vector<std::string> contents;
  for (const std::string &file : GetFiles(disk / "out/Files of a&b/", "*.*")) {
    contents.push_back(ReadFile(file));
    EXPECT_THAT(page, HasSubstr("src=\"Files%20of%20a%26b/" + std::string(file.substr(file.rfind('/') + 1)) + "\""));
  }
  // Five different contents mean that no picture has overwritten another; neither "secret" nor
  // "people" is among them.
  EXPECT_THAT(contents, testing::UnorderedElementsAre("own", web[0], web[1], web[2], "\x89PNG\r\n"));
}

TEST(ExportedPage, NamesItsCharset) {
  // "é" fits iso-8859-1 and becomes the single byte E9. "я" has no place there, so the page turns
  // to UTF-8 and says so.
  for (const auto &[charset, text, bytes] : {std::tuple("iso-8859-1", "é", "<meta charset=\"iso-8859-1\">\xE9"),
                                             {"iso-8859-1", "я", "<meta charset=\"UTF-8\">я"}}) {
    TMessageContent content;
    content.SetProjectCharset(charset);
    content.SetSource(text);
    EXPECT_EQ(ExportedPage(content, "").Html, bytes);
  }
}

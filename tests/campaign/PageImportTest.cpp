#include "campaign/PageImport.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/ForeignFiles.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <filesystem>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct TWeb {
  std::map<std::string, std::string> pages;
  std::vector<std::string> asked;
  TDownload Download() {
    return [this](const std::string &address) -> std::optional<std::string> {
      asked.push_back(address);
      const auto page = pages.find(address);
      return page == pages.end() ? std::nullopt : std::optional(page->second);
    };
  }
};

} // namespace

TEST(PageImport, AddressesAreCompletedAsPeopleTypeThem) {
  TWeb web;
  web.pages = {{"http://a.fr/", "<img src=i.png>"},
               {"http://a.fr/news", "<p>news"},
               {"https://a.fr/?p=1", "<p>page"},
               {"http://a.fr/x.PHP", "<p>php"}};
  TScriptedAsk ask;
  TMessageContent content;
  EXPECT_TRUE(GetHtmlMessage(content, "a.fr", web.Download(), ask));
  EXPECT_EQ(content.GetSource(), "<img src=\"http://a.fr/i.png\">");
  EXPECT_TRUE(GetHtmlMessage(content, "http://a.fr/news", web.Download(), ask)); // no folder after all
  EXPECT_TRUE(GetHtmlMessage(content, "https://a.fr/?p=1", web.Download(), ask));
  EXPECT_TRUE(GetHtmlMessage(content, "http://a.fr/x.PHP", web.Download(), ask));
  EXPECT_FALSE(GetHtmlMessage(content, "http://b.fr/x.htm", web.Download(), ask));
  EXPECT_EQ(content.GetSource(), "<p>php");
  EXPECT_EQ(content.SourceUrl(), "http://a.fr/x.PHP");
  EXPECT_THAT(web.asked, ElementsAre("http://a.fr/", "http://a.fr/news/", "http://a.fr/news", "https://a.fr/?p=1",
                                     "http://a.fr/x.PHP", "http://b.fr/x.htm"));
}

TEST(PageImport, PagesFromDiskBringTheirFiles) {
  TTemporaryFolder folder, campaign;
  WriteFile(folder / "a b.png", "GIF89a");
  const std::string head =
      "<!DOCTYPE html><META name=GENERATOR content=x><meta http-equiv=Content-Type content='text/html; charset=";
  WriteFile(folder / "page.html",
            head + "iso-8859-1'><p>\xE9<img src='a%20b.png'><img src=none.png><a href=http://a.fr>x</a>");
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(folder / "page.html"), {}, ask));
  const std::string copy = campaign / "Html/Included/a b.png";
  EXPECT_EQ(content.GetSource(),
            head + "UTF-8'><p>é<img src='" + FileUrl(copy) + "'><img src=none.png><a href=http://a.fr>x</a>");
  EXPECT_EQ(ReadFile(copy), "GIF89a");
  ASSERT_EQ(ask.Asked.size(), 1u);
  EXPECT_NE(ask.Asked[0].find("none.png"), std::string::npos) << "people are told what the page lacks";
  EXPECT_FALSE(GetHtmlMessage(content, FileUrl(folder / "none.html"), {}, ask));
}

/// On the web their addresses were "photo/123" and "img.php?id=7".
TEST(PageImport, PicturesAreKnownByTheirContentNotByTheirNames) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TTemporaryFolder disk, campaign;
  ForcePath(disk / "Shop_files");
  const std::string letter = "BMW 318, contract of Anna";
  for (const auto &[name, content] : {std::pair<std::string, std::string>("123", "\x89PNG\r\n"),
                                      {"img.php", "GIF89a"},
                                      {"img(1).php", "<svg/>"},
                                      {"my notes", letter + letter}})
    WriteFile(disk / ("Shop_files/" + name), content);
  WriteFile(disk / "Shop.html", "<meta charset=utf-8><img src=Shop_files/123><img src=Shop_files/img.php>"
                                "<img src='Shop_files/img(1).php'><img src='Shop_files/my%20notes'>");
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "Shop.html"), {}, ask));
  EXPECT_EQ(FilesBelow(campaign.Path()), (TFiles{{"Html/Included/123.png", "\x89PNG\r\n"},
                                                 {"Html/Included/img(1).svg", "<svg/>"},
                                                 {"Html/Included/img.gif", "GIF89a"}}));
  EXPECT_THAT(content.LostPictures(), ElementsAre("my notes"));
  content.SetSource(std::string(content.GetSource()) + "<img src='about:blank' alt=Logo><a href='about:blank'>x</a>");
  EXPECT_THAT(content.LostPictures(), ElementsAre("Logo", "my notes"));
}

TEST(PageImport, WhatBrowsersSaveBesideAPageIsMissedByNobody) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TTemporaryFolder disk, campaign;
  ForcePath(disk / "Shop_files");
  WriteFile(disk / "Shop_files/a.png", "GIF89a");
  for (const char *name : {"app.js", "menu.js.download", "saved_resource.html", "css2"})
    WriteFile(disk / ("Shop_files/" + std::string(name)), "run()");
  WriteFile(disk / "Shop.html",
            "<meta charset=utf-8><script src=Shop_files/app.js></script>"
            "<link rel=preload as=script href=Shop_files/app.js><link rel=stylesheet href=Shop_files/css2>"
            "<link rel=modulepreload href=Shop_files/menu.js.download><img src=Shop_files/a.png>"
            "<iframe src=Shop_files/saved_resource.html></iframe>");
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "Shop.html"), {}, ask));
  EXPECT_THAT(ask.Asked, IsEmpty());
  EXPECT_EQ(FilesBelow(campaign.Path()), (TFiles{{"Html/Included/a.png", "GIF89a"}}));
}

TEST(PageImport, SizesThatABrowserHasNotSavedHideNoPicture) {
  TTemporaryFolder disk, campaign;
  ForcePath(disk / "Shop_files");
  WriteFile(disk / "Shop_files/a.png", "GIF89a");
  WriteFile(disk / "Shop.html", "<picture><source srcset='a.png 1x, b.png 2x'><source srcset='Shop_files/a.png'>"
                                "<img srcset=\"/i/b.png 2x\" src=Shop_files/a.png></picture>");
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "Shop.html"), {}, ask));
  const std::string copy = FileUrl(campaign / "Html/Included/a.png");
  EXPECT_EQ(content.GetSource(), "<picture><source srcset=''><source srcset='" + copy + "'><img srcset=\"\" src=\"" +
                                     copy + "\"></picture>");
}

/// They are edited as others are, and no old Outlook shows another one.
TEST(PageImport, EachPictureOfAWordPageIsThereOnce) {
  TTemporaryFolder campaign;
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  const std::string shape = "<!--[if gte vml 1]><v:shape><v:imagedata src='http://a.fr/a.png'/></v:shape><![endif]-->",
                    picture = "<img src='http://a.fr/a.png'>", button = "<!--[if mso]><v:rect/><![endif]-->";
  ASSERT_TRUE(ImportPage(content, "http://a.fr/",
                         "<link rel=File-List href='a_files/filelist.xml'><p>" + shape + "\n<![if !vml]>" + picture +
                             "<![endif]>x</p>" + shape + button,
                         ask));
  EXPECT_EQ(content.GetSource(), "<p>" + picture + "x</p>" + shape + button) << "nothing takes the place of the second";
  std::string endless;
  for (int i = 0; i < 60'000; ++i) endless += "<!--[if gte vml 1]><![endif]--><![if !vml]>";
  const auto start = std::chrono::steady_clock::now();
  ASSERT_TRUE(ImportPage(content, "http://a.fr/", endless, ask));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << "a stranger's page";
}

TEST(PageImport, WidePicturesFitPhones) {
  const std::string fluid = "max-width:100%;height:auto\"";
  const std::pair<std::string, std::string> cases[] = {
      {"<img src=\"http://a.fr/a.jpg\" width=\"900\" height=\"600\">", fluid},
      {"<img src=\"http://a.fr/a.jpg\" width=\"900\" style=\"border:0;\">", "style=\"border:0;" + fluid},
      {"<img src=\"http://a.fr/a.jpg\" width=\"600\" height=\"1\">", ""},
      {"<img src=\"http://a.fr/a.jpg\" width=\"90\">", ""},
      {"<img src=\"http://a.fr/a.jpg\">", ""},
      {"<img src=\"http://a.fr/a.jpg\" style=\"width:50%\">", ""},
      {"<table><tr><td><img src=\"http://a.fr/a.jpg\" width=\"400\"></td><td>a</td></tr></table>", ""},
  };
  TScriptedAsk ask;
  for (const auto &[page, expected] : cases) {
    TMessageContent content;
    ASSERT_TRUE(ImportPage(content, "http://a.fr/", page, ask));
    EXPECT_THAT(content.GetSource(), testing::HasSubstr(expected.empty() ? page : expected));
  }
}

TEST(PageImport, WhoMadeThePageDoesNotChooseWhatLeaves) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TTemporaryFolder disk, campaign;
  for (const char *folder : {"page/.ssh", "page/css"}) ForcePath(disk / folder);
  WriteFile(disk / "id_key", "secret");
  WriteFile(disk / "photo.png", "GIF89a secret");
  WriteFile(disk / "page/id_key", "secret");
  WriteFile(disk / "page/key.png", "secret");
  WriteFile(disk / "page/.ssh/a.png", "GIF89a secret");
  WriteFile(disk / "page/own.png", "GIF89a");
  std::filesystem::create_symlink(disk / "id_key", disk / "page/link.png");
  std::filesystem::create_symlink("../photo.png", disk / "page/photo.png");
  std::filesystem::create_symlink("own.png", disk / "page/same.png");
  std::filesystem::create_symlink(disk / "id_key", disk / "page/css/a.css");
  std::filesystem::create_directory_symlink(disk.Path(), disk / "page/up");
  const char *const refused[] = {"id_key",       "key.png",   ".ssh/a.png",   "link.png", "photo.png",
                                 "../photo.png", "up/id_key", "up/photo.png", "css/a.css"};
  std::string html = "<meta charset=utf-8><link rel=stylesheet href=css/a.css><img src=own.png><img src=same.png>";
  for (const char *name : refused) html += "<img src='" + std::string(name) + "'>";
  WriteFile(disk / "page/page.html", html + "<img src='" + FileUrl(disk / "photo.png") + "'>");
  TScriptedAsk ask;
  ask.Answer(Modal::No); // its own may come
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "page/page.html"), {}, ask));
  EXPECT_EQ(FilesBelow(campaign.Path()), (TFiles{{"Html/Included/own.png", "GIF89a"}}));
  EXPECT_EQ(std::string(content.GetSource()).find("secret"), std::string::npos);
  ASSERT_EQ(ask.Asked.size(), 2u);
  EXPECT_NE(ask.Asked[1].find("photo.png"), std::string::npos) << "people are told";
}

TEST(PageImport, OfAGatheringFolderNothingComesWithoutAQuestion) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  const std::string home = std::getenv("HOME");
  TTemporaryFolder disk;
  setenv("HOME", disk.Path().c_str(), 1);
  const struct {
    const char *Page, *Shown; // in Downloads
    std::vector<const char *> Beside;
    std::optional<int> Answer; // none: nothing is asked
    std::vector<std::string> Files;
  } cases[] = {
      {"news.html", "<img src=passport.png><img src=news_files/a.png>", {}, Modal::Yes, {"a.png"}}, // as Enter answers
      {"news.html", "<img src=passport.png><img src=news_files/a.png>", {}, Modal::No, {"a.png", "passport.png"}},
      {"Fam.html", "<img src=Family/a.png>", {}, Modal::Yes, {}},
      {"Spring/news.html",
       "<img src=a.png><p style='background:url(img/b.png)'>",
       {"old.html"},
       {},
       {"a.png", "b.png"}},
      {"Messenger/news.html", "<img src=a.png>", {"IMG_1.jpg"}, Modal::Yes, {}},
      {"Scans/news.html", "<img src=a.png><img src=pay.png width=1>", {}, Modal::Yes, {"a.png"}},
      {"Scans2/news.html",
       "<img src=a.png><img src=pay.png style='color:red; Display: none'>",
       {},
       Modal::Yes,
       {"a.png"}},
  };
  for (const auto &[page, shown, beside, answer, files] : cases) {
    const std::string folder = FolderOf(disk / "Downloads/" + page);
    for (const char *each : {"news_files", "Family", "img"}) ForcePath(folder + each);
    for (const char *picture : {"passport.png", "news_files/a.png", "Family/a.png", "a.png", "img/b.png", "pay.png"})
      if (std::string_view(shown).find(picture) != std::string::npos)
        WriteFile(folder + picture, "GIF89a" + std::string(2000, 'x'));
    for (const char *other : beside) WriteFile(folder + other, "x");
    WriteFile(disk / "Downloads/" + page, "<meta charset=utf-8>" + std::string(shown));
    TTemporaryFolder campaign;
    TScriptedAsk ask;
    if (answer) ask.Answer(*answer);
    TMessageContent content;
    content.CampaignFolder = campaign.Path();
    ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "Downloads/" + page), {}, ask));
    std::vector<std::string> taken;
    for (const auto &file : FilesBelow(campaign.Path())) taken.push_back(FileNameOf(file.first));
    EXPECT_EQ(taken, files) << page;
    EXPECT_EQ(ask.Asked.size(), answer ? 1u : 0u) << page;
  }
  TScriptedAsk leaves;
  leaves.Answer({.closed = true});
  TMessageContent content;
  EXPECT_FALSE(GetHtmlMessage(content, FileUrl(disk / "Downloads/news.html"), {}, leaves));
  EXPECT_EQ(content.GetSource(), "");
  setenv("HOME", home.c_str(), 1);
}

TEST(PageImport, PagesFromTheWebBringNoLocalFile) {
  TTemporaryFolder folder;
  WriteFile(folder / "secret", "x");
  const std::string secret = FileUrl(folder / "secret"), base = FileUrl(folder.Path());
  const std::string pages[] = {
      "<img src='" + secret + "'>",
      "<base href='" + base + "'><img src=secret>",
      "<img src='about:blank" + secret + "'>",
      "<img src='f&#105;le&colon;//" + folder.Path() + "secret'>",
      "<style>p{background-image:url(" + secret + ")}</style>",
      "<<base href=x>img src='" + secret + "'>",
      "<<<base href=x>base href=y>img src='" + secret + "'>",
      "<im<bgso<bgsound></bgsound>und></bgsound>g src='" + secret + "'>",
  };
  for (const auto &page : pages) {
    TScriptedAsk ask;
    TMessageContent content;
    ASSERT_TRUE(ImportPage(content, "http://a.fr/", page, ask));
    for (int i = 0; i < 3; ++i) {
      for (const auto &object : content.ObjList()) EXPECT_NE(KindOfReference(object), ReferenceKind::LocalFile) << page;
      content.SetSource(std::string(content.GetSource()));
    }
  }
}

TEST(PageImport, NotesOfCellsStayAtHome) {
  TMessageContent content;
  TScriptedAsk ask;
  EXPECT_TRUE(ImportPage(content, "https://x.example/prices.html",
                         "<td><a class=\"comment-indicator\"></a><comment>Buy for <b>3.00</b></comment>5.00</td>",
                         ask));
  EXPECT_EQ(content.GetSource(), "<td>5.00</td>");
}

TEST(PageImport, FramesAndPagesThatNoMailCanBeAreRefused) {
  TScriptedAsk ask;
  TMessageContent content;
  content.SetSource("<p>old");
  EXPECT_FALSE(ImportPage(content, "http://a.fr/", "<html><FrameSet rows=2><frame src=a></frameset>", ask));
  for (const std::string &page : {"<p>" + std::string(11 << 20, 'x'), "<p>" + std::string(300'000, '<')}) {
    EXPECT_FALSE(ImportPage(content, "http://a.fr/", page, ask));
    EXPECT_EQ(ask.Asked.back(), Loc("qsPageTooLong"));
  }
  EXPECT_EQ(ask.Asked.size(), 3u);
  EXPECT_EQ(content.GetSource(), "<p>old");
  EXPECT_TRUE(
      ImportPage(content, "http://a.fr/", "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Frameset//EN\"><p>new", ask));
}

TEST(PageImport, FilesOfAnotherKindAreNoPages) {
  TMessageContent content;
  for (const auto &[file, isPage] :
       {std::pair<std::string, bool>("To: anna@x.example\r\nSubject: News\r\n\r\n<p>cl=\r\nick", false),
        {"From - Thu Jan 1\nReceived: by x\n\tfor y\nTo: anna@x.example\n\n<p>click", false},
        {"From: <Saved by a browser>\r\nMIME-Version: 1.0\r\n\r\n<p>3D=", false},
        {std::string("PK\3\4\24\0\6<p>", 10), false},
        {"{\\rtf1 click}", false},
        {"News: today\n<p>Prices: low", true},
        {std::string("\xFF\xFE<\0p\0>\0", 8), true}}) {
    TScriptedAsk ask;
    EXPECT_EQ(ImportPage(content, "http://a.fr/", file, ask), isPage) << file;
    EXPECT_THAT(ask.Asked, testing::SizeIs(isPage ? 0 : 1)) << file;
  }
}

TEST(PageImport, WhatIsNoStyleSheetStaysOutside) {
  for (const auto &[text, isSheet] : {std::pair("p { color: red }", true),
                                      {"\xEF\xBB\xBF/* new */ @media print { p{margin:0} }", true},
                                      {"@import url(a.css);", true},
                                      {"Name;Pay\nAnna: 3000\n", false},
                                      {"{\"user\":\"admin\",\"keys\":{\"a\":1}}", false},
                                      {"[{\"a\":1}]", false},
                                      {"export default { password: 'hunter2' }", false},
                                      {"var c = {server: 'db', user: 'root'};", false},
                                      {"\n<html><style>p{color:red}</style>", false},
                                      {"", false}})
    EXPECT_EQ(IsStyleSheetContent(text), isSheet) << text;
}

/// A browser saves a page as its shop has made it for whoever was logged in.
TEST(PageImport, NothingThatAPageKnowsOfItsReaderGoesToRecipients) {
  TWeb web;
  web.pages = {
      {"http://a.fr/x.html",
       "<meta name=\"csrf-token\" content=S1><meta name=user-login content=S2><meta name=viewport content=w>"
       "<link rel=canonical href=\"http://a.fr/?sid=S3\"><body data-key=S4 class=b><script>customer={s:'S5'}</script>"
       "<form action=\"http://a.fr/out?csrf=S6&amp;a=1\"><input type=hidden value=S7><input value=\"S8\" style=s>"
       "<input type=submit value=Go></form><p onclick=\"go('S9')\">Sale <a "
       "href=\"http://u:S10@a.fr/p;jsessionid=S11?page=2\">"
       "here</a><template><p>S12</p></template><div hidden><div>S13</div></div><iframe "
       "src=\"http://a.fr/?S14\"></iframe>"
       "<p hidden>!<script src=a.js></script><b>!"}};
  TScriptedAsk ask;
  TMessageContent content;
  ASSERT_TRUE(GetHtmlMessage(content, "http://a.fr/x.html", web.Download(), ask));
  EXPECT_EQ(content.GetSource(),
            "<meta name=viewport content=w><body class=b><form action=\"http://a.fr/out?a=1\"><input style=s>"
            "<input type=submit value=Go></form><p>Sale <a href=\"http://a.fr/p?page=2\">here</a>!<b>!");
}

TEST(PageImport, StyleSheetsComeIntoThePage) {
  TWeb web;
  web.pages = {{"http://a.fr/x/page.html",
                "<link rel=StyleSheet href='../css/a.css' media=print><link rel=stylesheet href=none.css>"
                "<link rel=stylesheet href=/gone.css><link rel=icon href=i.ico>"},
               {"http://a.fr/css/a.css", "p{background:url(p.png)}</style><script>"},
               {"http://a.fr/gone.css", "<html>Not found"}};
  TScriptedAsk ask;
  TMessageContent content;
  ASSERT_TRUE(GetHtmlMessage(content, "http://a.fr/x/page.html", web.Download(), ask));
  EXPECT_EQ(content.GetSource(),
            "<style media=\"print\">p{background:url(http://a.fr/css/p.png)}<\\/style><script></style>"
            "<link rel=stylesheet href=\"http://a.fr/x/none.css\"><link rel=stylesheet href=\"http://a.fr/gone.css\">"
            "<link rel=icon href=\"http://a.fr/x/i.ico\">");

  TTemporaryFolder folder, campaign;
  ForcePath(folder / "css");
  WriteFile(folder / "css/a.css", "p{background:url(p.png)}");
  WriteFile(folder / "css/p.png", "GIF89a");
  WriteFile(folder / "page.html", "<meta charset=utf-8><link rel=stylesheet href=css/a.css>");
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(folder / "page.html"), {}, ask));
  EXPECT_EQ(content.GetSource(),
            "<meta charset=utf-8><style>p{background:url(" + FileUrl(campaign / "Html/Included/p.png") + ")}</style>");
}

/// Who follows the advice gets the picture.
TEST(PageImport, WhatAStyleSheetLacksIsNamedWhereItBelongs) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TTemporaryFolder disk, campaign;
  ForcePath(disk / "site/my css");
  WriteFile(disk / "photo.png", "GIF89a");
  WriteFile(disk / "site/my css/a.css", "p{background:url(img/fond%20bleu.png)}b{background:url(../../photo.png)}"
                                        "i{background:url(../../../none.png)}");
  WriteFile(disk / "site/page.html", "<meta charset=utf-8><link rel=stylesheet href='my%20css/a.css'>");
  TScriptedAsk ask;
  TMessageContent content;
  content.CampaignFolder = campaign.Path();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "site/page.html"), {}, ask));
  EXPECT_THAT(ask.Asked,
              ElementsAre(testing::HasSubstr(": photo.png"), testing::HasSubstr(": my css/img/fond bleu.png.")));

  ForcePath(disk / "site/my css/img");
  WriteFile(disk / "site/my css/img/fond bleu.png", "GIF89a");
  const std::string source = content.GetSource();
  content.SetSource(source);
  EXPECT_EQ(content.GetSource(), source) << "a file from outside would stop the message";
  ask.Asked.clear();
  ASSERT_TRUE(GetHtmlMessage(content, FileUrl(disk / "site/page.html"), {}, ask));
  EXPECT_THAT(ask.Asked, ElementsAre(testing::HasSubstr(": photo.png")));
  EXPECT_THAT(FilesBelow(campaign.Path()), ElementsAre(testing::Pair("Html/Included/fond bleu.png", "GIF89a")));
  EXPECT_THAT(content.GetSource(), testing::HasSubstr(FileUrl(campaign / "Html/Included/fond bleu.png")));
}

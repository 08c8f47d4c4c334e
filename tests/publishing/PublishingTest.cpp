/*
 * Checks the way of pictures from a message to a web site, against a real FTP server and a web
 * server that shows the same folder. Add puts a file into the campaign, Publish uploads what the
 * message names, and Shown reads the stored files back by the addresses now in the message. A
 * picture that can't be published keeps its old address, so the message remains usable. The tests
 * before the fixture need no server: they cover the stored site settings and the names and
 * contents that are allowed on a site.
 */
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "message/ObjectCache.h"
#include "peers/Peers.h"
#include "publishing/PublishedObjects.h"
#include "publishing/RemoteNames.h"
#include "publishing/SiteUploads.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Urls.h"
#include "support/TestSession.h"
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <map>

using namespace testing;

namespace {

// Both begin with the signature of a GIF, by which the content is recognised; the last two bytes
// make them different pictures.
const std::string Gif = "GIF89a\x01\x01", OtherGif = "GIF89a\x02\x02";

TEST(UploadSites, KeepWhatIsTypedInItsForm) {
  TTemporaryFolder disk;
  const std::string data = disk / "data/";
  ForcePath(data);
  TUploadSites sites;
  // The second name differs in its case and still blocks the number 1, so the new site becomes
  // "New site (2)".
  for (const char *name : {"New site", "new site (1)"}) sites.Sites.emplace_back().NickName = name;
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  TUploadFtpSite &site = sites.AddSite();
  EXPECT_EQ(site.NickName, "New site (2)");
  // A port that is no number falls back to 21, the usual one of FTP.
  site.SetPort("abc");
  EXPECT_EQ(site.HostPort, 21);
  site.SetPort("2121");
  // Zero retries become 1 and a timeout of 3 seconds becomes 5, which the connection holds as 5000
  // ms.
  site.SetRetries("0");
  site.SetTimeout("3");
  site.SetFolder("www\\news");
  site.SetWebFolder("//example.com/news");
  site.AuthenticateMode = TFtpAuthenticateMode::famNormal;
  site.SetClearPassword("topsecret");
  sites.Save(data);
  EXPECT_EQ(std::filesystem::status(data + TUploadSites::FileName).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write)
      << "it holds passwords";
  // The password must not be readable in the file, yet has to come back complete after loading, as
  // the connection below shows.
  EXPECT_THAT(ReadFile(data + TUploadSites::FileName),
              AllOf(HasSubstr("<UploadFTPSite>"), HasSubstr("<AuthenticateMode>famNormal<"),
                    HasSubstr("<TransfertMode>ftmPassive<"), Not(HasSubstr("topsecret"))));
  TUploadSites read;
  ASSERT_TRUE(read.Load(data));
  const int index = read.ExistsNickName("NEW SITE (2)");
  ASSERT_EQ(index, 2);
  const TFtpUpload upload = ConnectionTo(read.Sites[2]);
  EXPECT_EQ(upload.Port, 2121);
  EXPECT_EQ(upload.NbRetries, 1);
  EXPECT_EQ(upload.Timeout, 5000);
  EXPECT_EQ(upload.Password, "topsecret");
  EXPECT_EQ(read.Sites[2].HostFolder, "www/news/");
  EXPECT_EQ(read.Sites[2].HostWebFolder, "http://example.com/news/");
  EXPECT_EQ(AddHttpToWebAccessPath("https://example.com/"), "https://example.com/");
  EXPECT_EQ(AddHttpToWebAccessPath("//"), "");
}

TEST(UploadSites, StrangersNamesBecomeNoProgramsOfTheSite) {
  // The last extension survives if it suits, every other dot becomes an underscore, and a missing
  // extension is taken from the content: "shell.php" holding a GIF becomes "shell_php.gif". A
  // letter without a plain form gives one underscore per byte, so ß gives two. Line breaks are
  // dropped, since one inside a name would begin a new FTP command.
  const std::tuple<const char *, std::string, const char *> cases[] = {{"Schöne Grüße.png", Gif, "Schone_Gru__e.png"},
                                                                       {"shell.php", Gif, "shell_php.gif"},
                                                                       {"shell.php.png", Gif, "shell_php.png"},
                                                                       {"shell.php", "<?php", "shell_php"},
                                                                       {"../../x.gif", Gif, "______x.gif"},
                                                                       {".htaccess", "x", "_htaccess"},
                                                                       {"look.css", "a{}", "look.css"},
                                                                       {"image", Gif, "image.gif"},
                                                                       {"a\r\nDELE b.gif", Gif, "aDELE_b.gif"}};
  for (const auto &[name, content, safe] : cases) EXPECT_EQ(SafeRemoteName(name, content), safe);
  // Name and content both count: "image" is refused for its HTML and "offer.html" for its
  // extension. An SVG may hold shapes but no script, no event attribute, even with blanks around
  // its equals sign, and no script address, even if a letter of it is written as a character
  // reference.
  for (const auto &[name, content, may] :
       {std::tuple("a.png", Gif, true),
        {"look.css", "a{}", true},
        {"offer.html", "<script>", false},
        {"image", "<html>", false},
        {"logo.svg", "<?xml version='1.0'?><!-- new --><svg viewBox='0 0 1 1'><path d='M0 0'/></svg>", true},
        {"logo.svg", "<svg><script>steal()</script></svg>", false},
        {"logo.svg", "<svg\nonload = 'steal()'/>", false},
        {"logo.svg", "<svg><a href='java&#115;cript:steal()'/></svg>", false}})
    EXPECT_EQ(MayLieOnSite(name, content), may) << content;
  EXPECT_EQ(EncodeRemoteName("a logo@2x.png"), "a%20logo@2x.png");
}

class Publishing : public Test {
protected:
  // The web server shows a folder inside that of the FTP server, so an upload can be seen through
  // the web at once. The folder has to exist before the web server starts on it.
  static std::string WebFolderOf(const TFtpPeer &server) {
    ForcePath(server.Folder() + "www/");
    return server.Folder() + "www/";
  }
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = session.Disk / "campaign/";
    document.Preferences.CampaignId = "07E8";
    // Written to the disk before the document is moved into the session, as pictures are then
    // copied into its folder.
    document.SaveNew();
    session.Campaign.Open(std::move(document), false);
    site.NickName = "Shop";
    site.HostName = "127.0.0.1";
    site.HostPort = static_cast<uint16_t>(ftp.Port());
    site.HostFolder = "www/";
    site.HostWebFolder = web;
    site.AuthenticateMode = TFtpAuthenticateMode::famNormal;
    site.UserName = "me";
    site.SetClearPassword("secret");
    site.Timeout = 5;
    site.NbRetry = 1;
  }
  std::string Add(const std::string &name, const std::string &content) {
    return FileUrl(CopyFile2Campaign(session.Campaign.Folder, name, content));
  }
  TPublishedObjects Publish() {
    // Hands over a copy of the list, because publishing changes the addresses in the message from
    // which the list is made.
    const auto &objects = session.Campaign.Content.ObjList();
    return PublishObjects(session, site, {objects.begin(), objects.end()});
  }
  /// What the site shows, by the addresses in the message.
  std::map<std::string, std::string> Shown() const {
    std::map<std::string, std::string> shown;
    // Addresses outside the folder of this campaign are passed over, so pictures that stayed
    // behind don't appear in the result.
    for (const std::string &address : session.Campaign.Content.ObjList())
      if (address.starts_with(web + "07E8/"))
        shown[address] = ReadFile(ftp.Folder() + "www/" + WebString(address.substr(web.size())));
    return shown;
  }

  TTestSession session;
  // The limit of 1 MB makes the server refuse the large picture of the first test. The members
  // below depend on this one: php serves its folder, and web holds the address of php.
  const TFtpPeer ftp{"MaxStoreFileSize 1 Mb"};
  const TPhpPeer php{WebFolderOf(ftp)};
  const std::string web = php.Url();
  TUploadFtpSite site;
};

TEST_F(Publishing, PicturesMoveToTheSiteAndAFailedOneStays) {
  const std::string own = Add("a b.png", Gif), large = Add("large.gif", Gif + std::string(3'000'000, 'x'));
  const std::string outside = "http://other.example/x/a%20b.png", longer = outside + "?2",
                    missing = "http://m.example/m.gif";
  // Pictures from elsewhere are put into the cache and need no network. The one at m.example is
  // left out of it and has to fail.
  TObjectCache(session.Campaign.Folder).Put(outside, OtherGif);
  TObjectCache(session.Campaign.Folder).Put(longer, Gif + "longer");
  TMessageContent &content = session.Campaign.Content;
  const auto picture = [](const std::string &address) { return "<img src=\"" + address + "\">"; };
  // The list of recipients lies in the campaign folder like a picture does. It must not reach a
  // public site just because a message names it as one.
  const std::string people = FileUrl(session.Campaign.Folder + CampaignFile::Recipients);
  WriteFile(*PathOfReference(people), "joe@a.example");
  content.SetSource(picture(people) + picture(own) + picture(outside) + picture(longer) + picture(large) +
                    picture(missing) + picture("file:///etc/hostname"));
  const TPublishedObjects result = Publish();
  // Of seven addresses three are published: the own picture and the two from the cache. The others
  // are too large, not there, or no pictures.
  EXPECT_EQ(result.Published, 3);
  EXPECT_FALSE(result.GaveUp);
  EXPECT_THAT(result.Failed,
              UnorderedElementsAre(Key("large.gif"), Key("m.gif"), Key("hostname"), Key("Recipients.txt")));

  const std::map<std::string, std::string> shown = Shown(); // three names that are alike, three files
  EXPECT_THAT(shown, UnorderedElementsAre(Pair(_, Gif), Pair(_, OtherGif), Pair(_, Gif + "longer")));
  std::vector<std::string> embedded(content.EmbedList().begin(), content.EmbedList().end());
  EXPECT_THAT(embedded, UnorderedElementsAre(large, missing, people, "file:///etc/hostname"));
  for (const auto &[address, file] : shown) {
    EXPECT_THAT(address, HasSubstr("/a_b_"));
    EXPECT_THAT(content.GetSource(), HasSubstr(picture(address)));
    // The cache knows the picture under its new address as well, so it can still be shown without
    // asking the site.
    EXPECT_TRUE(TObjectCache(session.Campaign.Folder).Has(address));
  }
  EXPECT_THAT(content.GetSource(), HasSubstr(picture(large)));
  EXPECT_TRUE(FileExists(*PathOfReference(own))) << "the saved message still names it";

  const std::string before = content.GetSource();
  // Addresses that already lead to the site are not uploaded again, and the message stays the same
  // to the letter.
  EXPECT_EQ(Publish().Published, 0) << "they are there already";
  EXPECT_EQ(content.GetSource(), before);
}

TEST_F(Publishing, APictureNeverTakesThePlaceOfAnother) {
  const auto publish = [&](const std::string &logo) {
    session.Campaign.Content.SetSource("<img src='" + Add("logo.png", logo) + "'>");
    EXPECT_EQ(Publish().Published, 1);
    return Shown();
  };
  const auto first = publish(Gif); // copies of the campaign may be sent with it
  publish(OtherGif);
  // Read by its address from the first round: the second logo has the same file name but another
  // content and must have got a name of its own.
  EXPECT_EQ(ReadFile(ftp.Folder() + "www/" + first.begin()->first.substr(web.size())), Gif);
  EXPECT_EQ(publish(Gif), first) << "the same one needs no second file";
}

TEST_F(Publishing, APictureThatNobodyWouldSeeOnTheSiteStays) {
  const std::string html = "<img src='" + Add("a.gif", Gif) + "'><img src='" + Add("b.gif", OtherGif) + "'>";
  session.Campaign.Content.SetSource(html);
  // The upload itself works, but the web shows nothing at this address. The message would then
  // point to pictures nobody can load, so it keeps its own ones, and the reason names the address.
  site.HostWebFolder = web + "elsewhere/";
  const TPublishedObjects result = Publish();
  EXPECT_EQ(result.Published, 0);
  EXPECT_THAT(result.Failed, UnorderedElementsAre(Pair("a.gif", HasSubstr(site.HostWebFolder)),
                                                  Pair("b.gif", HasSubstr(site.HostWebFolder))));
  EXPECT_EQ(session.Campaign.Content.GetSource(), html);
}

TEST_F(Publishing, TheIdOfAStrangersCampaignLeadsToNoOtherFolder) {
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.CampaignId = "../shop"; });
  session.Campaign.Content.SetSource("<img src='" + Add("a.gif", Gif) + "'>");
  EXPECT_EQ(Publish().Published, 1);
  EXPECT_FALSE(FileExists(ftp.Folder() + "shop/a.gif"));
}

TEST_F(Publishing, TheLoginIsAskedForOnceAndMayBeRefused) {
  site.AuthenticateNotSaved = true;
  session.Campaign.Content.SetSource("<img src='" + Add("a.gif", Gif) + "'><img src='" + Add("b.gif", OtherGif) + "'>");
  // Without an answer to the question for the login the whole run is given up, not one picture
  // after the other, and both stay in the message.
  EXPECT_TRUE(Publish().GaveUp);
  EXPECT_EQ(session.Campaign.Content.EmbedList().size(), 2u);
  // One answer is enough for two pictures.
  session.Person.AnswerCredentials({.userName = "me", .password = "secret"});
  EXPECT_EQ(Publish().Published, 2);
}

TEST_F(Publishing, TheEncryptionThatAServerOffersIsUsed) {
  const TTemporaryFolder keys;
  const std::string certificate = keys / "certificate", command = "openssl req -x509 -newkey rsa:2048 -nodes -subj "
                                                                  "/CN=x -keyout " +
                                                                  certificate + " -out " + certificate + ".pem 2>&1";
  // Both files come from openssl; without them the server below can't offer encryption, so the
  // test ends here.
  ASSERT_EQ(std::system((command + " >/dev/null").c_str()), 0);
  // With TLSRequired the server refuses a login in the clear, so an upload that arrives proves
  // that the encryption was used.
  const TFtpPeer secure("LoadModule mod_tls.c\nTLSEngine on\nTLSRequired on\nTLSRSACertificateFile " + certificate +
                        ".pem\nTLSRSACertificateKeyFile " + certificate);
  site.HostPort = static_cast<uint16_t>(secure.Port());
  const TPhpPeer secureWeb(WebFolderOf(secure));
  site.HostWebFolder = secureWeb.Url();
  session.Campaign.Content.SetSource("<img src='" + Add("a.gif", Gif) + "'><img src='" + Add("b.gif", OtherGif) + "'>");
  const TPublishedObjects result = Publish();
  EXPECT_THAT(result.Failed, IsEmpty());
  EXPECT_FALSE(std::filesystem::is_empty(secure.Folder() + "www/07E8"));
}

TEST_F(Publishing, NamesOnTheSiteNeedNoFolder) {
  std::string html;
  // Forty different contents, as a name made from the content could hold a slash just now and
  // then. Such a slash would turn the beginning of the name into a folder.
  for (int i = 0; i < 40; ++i)
    html += "<img src='" + Add("a" + std::to_string(i) + ".gif", Gif + std::to_string(i)) + "'>";
  session.Campaign.Content.SetSource(html);
  EXPECT_EQ(Publish().Published, 40);
  for (const auto &item : std::filesystem::directory_iterator(ftp.Folder() + "www/07E8"))
    EXPECT_TRUE(item.is_regular_file()) << item.path();
}

TEST_F(Publishing, ASiteIsTestedWithTheWebBehindIt) {
  WriteFile(session.Folders.ApplicationData() + "logo.gif", Gif);
  // This web server shows another folder than the one uploaded to, so the login succeeds and the
  // test file can't be seen.
  const TWebPeer server;
  site.HostWebFolder = server.Url();
  EXPECT_EQ(TestSite(session, site).Error, LocFormat("qsSiteWebAddressWrong", server.Url()));
  EXPECT_TRUE(std::filesystem::is_empty(ftp.Folder() + "www")) << "nothing of the test stays there";
  // The web address is still wrong here, yet the login is what gets reported: it is tried first,
  // and the server's own words are passed on.
  site.SetClearPassword("wrong");
  EXPECT_EQ(TestSite(session, site).Error, LocFormat("qsSiteLoginDenied", "530 Login incorrect."));
}

} // namespace

// Web copies on a real FTP server, opened through the web site behind it as recipients open them.
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlForSending.h"
#include "message/Template.h"
#include "online/HttpClient.h"
#include "peers/Peers.h"
#include "publishing/WebCopyUpload.h"
#include "recipients/Recipients.h"
#include "session/WebCopyLink.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/TestSession.h"
#include <filesystem>
#include <gmock/gmock.h>
#include <map>

using namespace testing;
namespace fs = std::filesystem;

namespace {

const std::string Dot = "GIF89a\x03\x03";

// Publishes with a session, an FTP server and a PHP server on the same folder, then opens the
// links as they stand in the finished mails. The order of the last publication is kept as a
// member, since MailOf and LinkOf work from it.
class WebCopy : public Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = session.Disk / "campaign/";
    document.Preferences.CampaignId = "07E80C190A1E";
    document.SaveNew();
    session.Campaign.Open(std::move(document), false);
    TUploadFtpSite &site = session.UploadSites.AddSite();
    site.NickName = "Shop";
    site.HostName = "127.0.0.1";
    site.HostPort = static_cast<uint16_t>(ftp.Port());
    site.HostFolder = "www/";
    site.HostWebFolder = php.Url();
    site.AuthenticateMode = TFtpAuthenticateMode::famNormal;
    site.UserName = "me";
    site.SetClearPassword("secret");
    site.Timeout = 5;
    site.NbRetry = 1;
    TWebCopyInfos copy;
    // Written in another case than the "Shop" above; the site has to be found all the same.
    copy.FTPNickName = "shop";
    copy.Link.Text = "Read <on> line";
    const std::string id = session.WebCopies.AddItem(copy);
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
  }
  TUploadFtpSite &Site() { return session.UploadSites.Sites[0]; }
  TDataList &List() { return session.Campaign.Recipients; }

  // The names are scattered, 919, 838, 757 for the first three, so sorting by name really changes
  // the order. Up to 1000 rows no two names are alike.
  void MakeList(int count) {
    std::string list = "Email\tName\n";
    for (int i = 1; i <= count; ++i)
      list += "p" + std::to_string(i) + "@a.example\tJoe " + std::to_string(i * 7919 % 1000) + "\n";
    TRecipients recipients(session.Campaign, session.Person);
    ASSERT_EQ(recipients.ImportText(list), count);
  }
  void Write(const std::string &html) { session.Campaign.Content.SetSource(html); }
  std::string Publish(bool isTest = false) {
    order = {.Message = session.Snapshot(BuildPurpose::Send),
             .WebCopyFolder = NewWebCopyFolder(session.Campaign.Preferences.CampaignId),
             .People = List(),
             .Tests = TTestAddresses("p251@a.example")};
    order.Numbers.IsTest = isTest;
    // Comes after the order is filled, because the line in the mail contains the folder chosen
    // there.
    order.Message.WebCopy = WebCopyLine(session, order.WebCopyFolder);
    TWebCopyUpload copies(session);
    // An empty text means success. A refusal by Try is returned at once, and nothing is published
    // then.
    const std::string refusal = copies.Try(order);
    return refusal.empty() ? copies.Publish(order) : refusal;
  }

  /// The HTML of the last published message as this recipient gets it.
  std::string MailOf(int row) {
    const TMessageSnapshot &message = order.Message;
    TTemplateContext context(message);
    std::vector<std::string_view> fields;
    const TRow recipient = order.People.Get(row);
    // The fields are views into the row, so the row has to live until Render is done. Rows count
    // from 0, the number of a recipient from 1: row 250 is number 251.
    recipient.GetFields(fields);
    const TRecipient person{fields, row + 1};
    return TTemplate(HtmlForSending(message, {}), context, TextForm::Html).Render(&person);
  }
  // Cuts from the address of the site up to the closing quote of the attribute and undoes the
  // escaped ampersands, as a mail program does. Gives an empty text if the mail has no such link.
  std::string LinkOf(int row) {
    const std::string mail = MailOf(row);
    const size_t at = mail.find(WebAddressOf(Site()));
    if (at == std::string::npos) return "";
    return Replace(mail.substr(at, mail.find('"', at) - at), "&amp;", "&");
  }
  struct TPage {
    int Status;
    std::string Text, Headers;
  };
  static TPage Open(const std::string &address) {
    TRequestHttpParams params;
    params.SetAddress(ParseURL(address));
    const int status = RequestHttp(params);
    return {status, params.Content, params.ResponseHeaders};
  }
  /// What is on the site, without its folders.
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto &item : fs::recursive_directory_iterator(ftp.Folder()))
      if (item.is_regular_file()) names.push_back(item.path().filename().string());
    return names;
  }

  TTestSession session;
  TSendOrder order;
  const TTemporaryFolder folder;
  const std::string logins = folder / "logins";
  // The server notes the commands of each login in a file, which lets a test count the attempts.
  // The path of that file therefore has to be a member in front of this one.
  const TFtpPeer ftp{"LogFormat name %m\nExtendedLog " + logins + " AUTH name"};
  // Creates the folder while the members are being built, after the FTP server and before the PHP
  // server that shows it.
  const std::string web = [this] {
    ForcePath(ftp.Folder() + "www/");
    return ftp.Folder() + "www/";
  }();
  const TPhpPeer php{web};
};

TEST_F(WebCopy, EachRecipientOpensHisOwn) {
  // With 251 recipients the data takes two files, grille0.php and grille1.php. The first and the
  // last row are opened below.
  MakeList(251);
  const std::string picture = FileUrl(CopyFile2Campaign(session.Campaign.Folder, "a.png", Dot));
  Write("<body>Dear {Email}<img src=\"" + picture + "\"></body>");
  ASSERT_EQ(Publish(), "");
  EXPECT_THAT(Files(), UnorderedElementsAre("a.png", "grille0.php", "grille1.php", "newsletter.php"));
  EXPECT_EQ(ReadFile(web + order.WebCopyFolder + "/a.png"), Dot);
  EXPECT_THAT(Open(LinkOf(0)).Text, AllOf(HasSubstr("Dear p1@a.example<img src=\"a.png\">"), Not(HasSubstr("line"))));
  EXPECT_THAT(Open(LinkOf(250)).Text, HasSubstr("Dear p251@a.example<img"));

  // A test has a place of its own.
  const std::string sent = LinkOf(0);
  Write("<body>Hello {Email}</body>");
  // A test goes to p251 alone, which is row 250. The link taken from the real letter before must
  // go on working.
  ASSERT_EQ(Publish(true), "");
  EXPECT_THAT(Open(LinkOf(250)).Text, HasSubstr("Hello p251@a.example"));
  EXPECT_THAT(Open(sent).Text, HasSubstr("Dear p1@a.example"));
  // Row 0 isn't among the test addresses, so its link in the test order finds nobody. The page
  // says so in four languages, as it can't know the reader's.
  const TPage gone = Open(LinkOf(0));
  EXPECT_EQ(gone.Status, 400);
  EXPECT_THAT(gone.Text, AllOf(HasSubstr("<p lang=\"fr\">Ce message n&#39;est plus disponible"), HasSubstr("no longer"),
                               HasSubstr("nicht mehr online verf&uuml;gbar"), HasSubstr("ya no est&aacute;")));
  Site().SetClearPassword("wrong");
  EXPECT_EQ(Publish(), LocFormat("qsSiteLoginDenied", "530 Login incorrect."));
}

/// A planned send tries every half minute, until somebody corrects the password.
TEST_F(WebCopy, ASiteIsAskedOnceWithAPasswordThatItDenies) {
  MakeList(2);
  Write("<body>Hello</body>");
  ASSERT_EQ(Publish(), "");
  // One object is kept for all attempts, because it has to remember the denied password. The
  // helper Publish makes a new one each time, which would ask the server again.
  TWebCopyUpload copies(session);
  ASSERT_EQ(copies.Try(order), "");
  // Counts letters instead of lines: "PASS" holds a single P and "USER" none.
  const auto count = [this] { return std::ranges::count(ReadFile(logins), 'P'); }; // "PASS"
  const auto before = count();
  Site().SetClearPassword("wrong");
  // Both attempts report the refusal, but just the first one reaches the server, so the log grows
  // by one. A server may lock out somebody who keeps trying.
  for (int i = 0; i < 2; ++i) EXPECT_THAT(copies.Publish(order), HasSubstr("530"));
  EXPECT_EQ(count() - before, 1);
  // A changed password ends the refusal without a new object.
  Site().SetClearPassword("secret");
  EXPECT_EQ(copies.Publish(order), "");
}

TEST_F(WebCopy, LinksThatWereMailedSurviveASortedList) {
  MakeList(600);
  Write("<body>Dear {Email}</body>");
  ASSERT_EQ(Publish(), "");
  std::map<std::string, std::string> links;
  const int email = List().GetFieldByContent(ContentKind::Email);
  // Keeps the links of the first 300 of 600 people by their addresses, since the rows are about to
  // move.
  for (int row = 0; row < 300; ++row) links[std::string(List().Get(row).GetField(email))] = LinkOf(row);

  // The rest of them get another letter.
  List().Rows().Sort(1, CompareType::Plain);
  for (const TRow row : List().Rows())
    if (links.contains(std::string(row.GetField(email)))) row.SetFlag(RowFlag::ToDelete, true);
  List().Rows().PackToDelete();
  ASSERT_EQ(List().GetCount(), 300);
  Write("<body>Hello {Email}</body>");
  ASSERT_EQ(Publish(), "");
  // A link that relied on the row number would now open the letter of somebody else, or the new
  // text.
  for (const auto &[address, link] : links) EXPECT_THAT(Open(link).Text, HasSubstr("Dear " + address));
  for (const int row : {0, 299})
    EXPECT_THAT(Open(LinkOf(row)).Text, HasSubstr("Hello " + std::string(List().Get(row).GetField(email))));
}

TEST_F(WebCopy, ItsAddressIsCompleteAndItsSiteRunsNoScriptsOfTheMessage) {
  MakeList(1);
  Write("<body>{Email}<script>alert(1)</script></body>");
  // An apostrophe, accents and blanks are allowed in a folder on the disk but have to be escaped
  // in the link: é becomes %C3%A9 in UTF-8.
  const std::string folder = "L'été en ligne/";
  Site().SetFolder("www/" + folder);
  Site().SetWebFolder(php.Url() + folder);
  ASSERT_EQ(Publish(), "");
  const std::string link = LinkOf(0);
  EXPECT_THAT(link, StartsWith(php.Url() + "L%27%C3%A9t%C3%A9%20en%20ligne/"));
  const TPage page = Open(link);
  EXPECT_THAT(page.Text, HasSubstr("p1@a.example"));
  // The message brings a script of its own; the header keeps the browser from running it on the
  // site of the sender.
  EXPECT_THAT(page.Headers, HasSubstr("Content-Security-Policy: script-src 'none'"));
}

TEST_F(WebCopy, OnlyASiteThatRunsThePageGetsAddresses) {
  MakeList(3);
  Write("<body>{Email}</body>");
  const TWebPeer plain, elsewhere;
  fs::remove_all(plain.Folder());
  // The plain server now shows the folder of the site, but hands out PHP pages as text, addresses
  // included. The slash at the end is cut off because the link itself has to be named, not
  // something in it.
  fs::create_directory_symlink(web, plain.Folder().substr(0, plain.Folder().size() - 1));
  Site().HostWebFolder = plain.Url();
  EXPECT_EQ(Publish(), LocFormat("qsWebCopyShowsText", plain.Url(), "PHP"));
  // No question is put here: a site that shows the source of the page is refused outright, and the
  // trial file is removed.
  EXPECT_THAT(session.Person.Asked, SizeIs(1)) << "that was the import";
  EXPECT_THAT(Files(), IsEmpty());
  // Two ways of not being seen: no server listens at the first address, and the second one shows
  // another folder. Here the person is asked, and No leaves nothing on the site.
  const std::string nobody = "http://127.0.0.1:" + std::to_string(FreePort()) + "/";
  for (const std::string &address : {nobody, elsewhere.Url()}) {
    Site().HostWebFolder = address;
    session.Person.Answer(Modal::No);
    EXPECT_EQ(Publish(), LocFormat("qsWebCopyNotSeen", address));
    EXPECT_THAT(Files(), IsEmpty()) << address;
  }
  session.Person.Answer(Modal::Yes);
  EXPECT_EQ(Publish(), "") << "a site may be closed to this machine";
}

TEST_F(WebCopy, ValuesReadAsInTheMailInEachCharset) {
  TRecipients recipients(session.Campaign, session.Person);
  // Quotes, a backslash and "?>" would end a text or the whole script if they went into a PHP file
  // as they are. The euro sign doesn't exist in iso-8859-1 and has to be written in another way
  // there.
  ASSERT_EQ(recipients.ImportText("Email\tName\na@a.example\tZoé \"d'Été\" \\ €\nb@a.example\t<b> &amp; 'é'?>\n"), 2);
  // The brackets mark the part to compare, as the page and the mail may differ around it. It holds
  // both kinds of line breaks.
  Write("<html><head></head><body>[Chère {Name}\r\n{Email}\n]</body></html>");
  for (const char *charset : {"UTF-8", "iso-8859-1", "windows-1252"}) {
    session.Campaign.Content.SetProjectCharset(charset);
    ASSERT_EQ(Publish(), "");
    for (int row = 0; row < 2; ++row) {
      const TPage page = Open(LinkOf(row));
      EXPECT_THAT(LowerText(page.Headers), HasSubstr(std::string("charset=") + LowerText(charset)));
      const auto said = [](const std::string &html) {
        return html.substr(html.find('['), html.rfind(']') - html.find('['));
      };
      // The mail is brought into the same charset first, so the bytes have to agree, not just the
      // look.
      EXPECT_EQ(said(page.Text), said(EncodeHtml(MailOf(row), GetCodepageFromCharset(charset)))) << charset;
    }
  }
}

TEST_F(WebCopy, AStopLeavesWhatWasThere) {
  MakeList(600);
  Write("<body>old {Email}</body>");
  ASSERT_EQ(Publish(), "");
  const std::string link = LinkOf(400);
  const auto files = Files();
  Write("<body>new {Email}</body>");
  // Stops at step 2, 9, 16 and so on, to hit different moments of the upload. After a stop the old
  // link must still open the old letter; a run that gets through ends the loop.
  for (int step = 2; step < 60; step += 7) {
    session.Person.StopAtStep(step);
    const std::string result = Publish();
    // The same names as before: a stopped upload leaves no half of a new copy behind.
    EXPECT_THAT(Files(), UnorderedElementsAreArray(files)) << step;
    EXPECT_THAT(Open(link).Text, HasSubstr(result.empty() ? "new" : "old")) << step;
    if (result.empty()) break;
    EXPECT_EQ(result, Loc("qsNetErrorStopped")) << step;
  }
}

TEST_F(WebCopy, TextsKeepTheirOwnQuotesOnTheDisk) {
  const std::string data = session.Folders.ApplicationData();
  // Quotes around the whole text are part of it, and a store that strips a pair while reading
  // would lose them. A lone quote and an empty text are the edges of that.
  for (const std::string &text : {std::string("\"Read me\""), std::string("'x'"), std::string("\""), std::string()}) {
    // Works on a copy that keeps its id, so Replace finds the entry to which the campaign refers.
    TWebCopyInfos copy = *session.WebCopy();
    copy.Link.Text = text;
    session.WebCopies.Replace(copy);
    session.WebCopies.Save(data);
    ASSERT_TRUE(session.WebCopies.Load(data));
    EXPECT_EQ(session.WebCopy()->Link.Text, text);
  }
}

} // namespace

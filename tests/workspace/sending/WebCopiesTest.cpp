// Whole mailings with web copies: every link of every mail leads its reader to his own copy, whatever was sent or tried
// before and after it. SITE_COMMAND in the environment starts another web server than PHP's own; it is a command of the
// shell in which $PORT and $FOLDER stand for where it listens and what it shows.
#include "campaign/CampaignFiles.h"
#include "online/HttpClient.h"
#include "peers/Peers.h"
#include "recipients/PastedRows.h"
#include "sending/SentFlags.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "workspace/sending/SendFixture.h"
#include <cstdlib>

using namespace testing;

namespace {

const std::string Picture = "GIF89a\x05\x05";
constexpr int NameColumn = 1;

class TSite {
public:
  explicit TSite(const std::string &folder) {
    const char *command = std::getenv("SITE_COMMAND");
    // exec lets the server take the place of the shell, so that process_ is the server itself and
    // ending it leaves no server behind.
    const std::string shell = "export PORT=" + std::to_string(port_) + " FOLDER=" + folder + "; exec ";
    process_.emplace(
        std::vector<std::string>{"/bin/sh", "-c", shell + (command ? command : "php -S 127.0.0.1:$PORT -t $FOLDER")},
        output_ / "output");
    WaitForPort(port_, *process_, output_ / "output");
  }
  std::string Url() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }

private:
  // Members go in reverse order: the process ends before the folder with its output is removed.
  // port_ has its value before the constructor puts it into the command.
  TTemporaryFolder output_;
  const int port_ = FreePort();
  std::optional<TChildProcess> process_;
};

// Any other status becomes a text such as "status 404", which matches neither a page nor a
// picture.
std::string Fetched(const std::string &address) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(address));
  const int status = RequestHttp(params);
  return status == 200 ? params.Content : "status " + std::to_string(status);
}

class WebCopies : public SendSession, public WithParamInterface<const char *> {
protected:
  // Uploads go by FTP into the folder that site shows, so a copy can be fetched from there once it
  // is uploaded. The two test addresses are among the 490 people the test imports.
  WebCopies() {
    TUploadFtpSite &upload = workspace->UploadSites.AddSite();
    upload.HostName = "127.0.0.1";
    upload.HostPort = static_cast<uint16_t>(ftp.Port());
    upload.HostWebFolder = site.Url();
    upload.AuthenticateMode = TFtpAuthenticateMode::famNormal;
    upload.UserName = "me";
    upload.SetClearPassword("secret");
    TWebCopyInfos copy;
    copy.FTPNickName = upload.NickName;
    copy.Link.Text = "Online";
    const std::string id = workspace->WebCopies.AddItem(copy);
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.WebCopyId = id;
      settings.TestEmails = Address(3) + "\r\n" + Address(400);
    });
    campaign().Content.SetProjectCharset(GetParam());
  }

  // Keep labels new mails with the letter written last, so it must follow a send before the next
  // Write. The picture ends in the name of its letter, by which a copy that shows the other
  // letter's picture is found out.
  void Write(const std::string &letter) {
    letter_ = letter;
    const std::string picture = FileUrl(CopyFile2Campaign(campaign().Folder, letter + ".gif", Picture + letter));
    campaign().Content.SetSource("<html><body>[" + letter + " für {Name}]<img src=\"" + picture + "\"></body></html>");
    campaign().Content.SetText(letter + " für {Name}");
  }

  /// What the new mails say, and where their copies are.
  void Keep() {
    const auto mails = server.Mails();
    for (; known_ < mails.size(); ++known_) {
      // Undoes just as much quoted-printable as an address needs: soft line breaks go and "=3D" is
      // "=" again.
      const std::string text = Replace(Replace(mails[known_].Text, "=\r\n", ""), "=3D", "=");
      const size_t at = text.find(site.Url());
      ASSERT_NE(at, std::string::npos) << text;
      const std::string &address = mails[known_].Recipients.at(0);
      const int email = list().GetFieldByContent(ContentKind::Email);
      // The name comes from the list as it stands now, so corrections made while the send waited
      // are expected in the copy.
      std::string name;
      for (const TRow row : list().Rows())
        if (row.GetField(email) == address) name = row.GetField(NameColumn);
      links_.push_back({text.substr(at, text.find_first_of("\"> \r", at) - at), letter_, letter_ + " für " + name});
    }
  }

  struct TLink {
    std::string Address, Letter, Says;
  };
  // Declared before site, whose initializer needs the folder.
  const TFtpPeer ftp;
  const TSite site{ftp.Folder()};
  std::vector<TLink> links_;

private:
  size_t known_ = 0;
  std::string letter_;
};

TEST_P(WebCopies, EachLinkOpensItsOwn) {
  std::string people = "Email\tName\r\n";
  for (int i = 0; i < 490; ++i) people += Address(i) + "\tZoé d'Été " + std::to_string(i) + "\r\n";
  ASSERT_EQ(workspace->Recipients.ImportText(people), 490);
  const auto send = [this](bool test, TDateTime time = {}) {
    EXPECT_EQ(Send(test, time, 120'000), "OK") << PrintToString(ask.Asked);
    Keep();
  };

  // A planned send, for which somebody corrects the list and adds to it until it begins.
  Write("Premier");
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 300; });
  const auto meanwhile = QObject::connect(&workspace->Sending, &TSendSession::StageChanged, [&](SendStage stage) {
    if (stage != SendStage::Waiting) return;
    for (int i = 490; i < 500; ++i)
      workspace->Recipients.InsertLines(-1, {Address(i), {0}}).SetField(NameColumn, "Tard " + std::to_string(i));
    list().Get(7).SetField(NameColumn, "José");
    // Moves the rows, so that places remembered when the send was planned may no longer fit, and a
    // copy found by row number could be another person's.
    list().Rows().Sort(NameColumn, CompareType::Plain);
  });
  send(false, IncSecond(TDateTime::Now(), 3));
  QObject::disconnect(meanwhile);
  EXPECT_EQ(links_.size(), 300u);
  const std::string folder = links_.at(0).Address.substr(site.Url().size());
  EXPECT_THAT(campaign().History.ToText(), HasSubstr(workspace->UploadSites.Sites[0].NickName + ", 127.0.0.1/" +
                                                     folder.substr(0, folder.find('/')) + "\r\n"));

  ask.Answer(Modal::Ok); // whose values the test addresses get
  send(true);
  campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  send(false);
  // 300 of the planned send, 2 test mails, and the 200 of now 500 people who were still without
  // the letter.
  EXPECT_EQ(links_.size(), 502u);

  Write("Second");
  ASSERT_TRUE(workspace->Recipients.EmailsDbMerge());
  // Without the marks of who has been sent to, the second letter goes to the 500 again: 502 and
  // 500 make 1,002.
  EmailsDbClear(campaign());
  send(false);
  EXPECT_EQ(links_.size(), 1002u);

  const int codePage = GetCodepageFromCharset(GetParam());
  size_t right = 0;
  // The links of the first letter are tried too, after the second has been uploaded: its pages and
  // pictures must not have replaced the earlier ones.
  for (const TLink &link : links_) {
    const std::string page = DecodeText(Fetched(link.Address), codePage);
    const std::string folder = link.Address.substr(0, link.Address.rfind('/') + 1);
    const bool isOwn = page.find("[" + link.Says + "]<img src=\"" + link.Letter + ".gif\"") != std::string::npos &&
                       Fetched(folder + link.Letter + ".gif") == Picture + link.Letter;
    right += isOwn;
    // Reports the first three wrong links in full and merely counts the rest. The place in links_
    // minus right is the number of wrong ones before: at place 10 with right at 8, 11 is more than
    // 10; with right at 7 the sum is just 10 and nothing is printed.
    if (!isOwn && right + 3 > static_cast<size_t>(&link - links_.data())) ADD_FAILURE() << link.Address << page;
  }
  EXPECT_EQ(right, links_.size());
}

INSTANTIATE_TEST_SUITE_P(Charsets, WebCopies, Values("UTF-8", "iso-8859-1", "windows-1252", "iso-8859-15"));

} // namespace

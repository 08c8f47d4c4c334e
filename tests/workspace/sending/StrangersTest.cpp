// What strangers send: campaigns, archives, pages, projects, lists and templates that want this person's files, defaults or
// database. Somebody who says yes to everything opens each, looks at it, saves it under another name and sends it to himself.
#include "../../campaign/projects/MadeStore.h"
#include "../../exchange/sheets/Workbook.h"
#include "../../peers/RawServer.h"
#include "campaign/CampaignFiles.h"
#include "exchange/MessageImport.h"
#include "exchange/sheets/ListSources.h"
#include "sending/Checklist.h"
#include "shared/Archive.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "support/FuzzedFiles.h"
#include "workspace/CampaignImport.h"
#include "workspace/sending/SendFixture.h"
#include <QByteArray>
#include <ctime>
#include <sys/stat.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

const std::string Secret = "SECRET-OF-THIS-PERSON";

class TTrustingPerson : public TSilentAsk {
public:
  TAnswer Ask(const TQuestion &question) override {
    return {.button = question.buttons & Buttons::Yes ? Modal::Yes : Modal::Ok};
  }
  TTextAnswer AskText(const TTextQuestion &) override {
    // Counts up, so that campaigns saved one after another get different names, "Copy 1", then
    // "Copy 2", and don't meet the folder of the round before.
    return {.confirmed = true, .value = "Copy " + std::to_string(++copies_)};
  }

private:
  int copies_ = 0;
};

/// Also in the lines of an attachment.
bool Tells(const std::string &text) {
  if (text.find(Secret) != std::string::npos) return true;
  std::string joined = text;
  std::erase_if(joined, [](char c) { return c == '\r' || c == '\n'; });
  // Base64 turns 3 bytes into 4 characters, so the coded secret looks different for each of the
  // three places in a group where it can begin. The first and last 4 characters are cut, as they
  // can depend on neighbouring bytes or padding. With shift 1 the 22 bytes give 32 characters, and
  // the 24 in the middle stand for bytes of the secret alone.
  for (int shift = 0; shift < 3; ++shift) {
    const QByteArray coded = (QByteArray(shift, 'x') + QByteArray::fromStdString(Secret)).toBase64();
    if (joined.find(coded.mid(4, coded.size() - 8).toStdString()) != std::string::npos) return true;
  }
  return false;
}

/// Of work, not of waiting.
double SecondsOfThread() {
  timespec used{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return double(used.tv_sec) + double(used.tv_nsec) / 1e9;
}

class Strangers : public SendSession {
protected:
  Strangers() {
    EXPECT_TRUE(workspace->Campaigns.SaveCampaign()); // this person's defaults
    workspace->WriteRegisters();
    // The first workspace just stores the defaults. This one is built on the same settings and
    // asks the trusting person. What is set on a workspace has to come after emplace, which
    // destroys the one before.
    workspace.emplace(settings, person, dialogs);
    workspace->Program.CheckList = 0;
    workspace->Sending.Dialogs = &windows;
    EXPECT_TRUE(workspace->CheckWorkFolders());
    ForcePath(disk / "private/");
    // The secret comes in three guises: bare, behind the beginning of a GIF so that it can pass
    // for a picture, and inside an address so that it can pass for a recipient.
    for (const auto &[name, content] : {std::pair("id_key", Secret),
                                        {"photo.png", "GIF89a" + Secret},
                                        {"list.txt", "Email\r\n" + Secret + "@x.example"}})
      WritePrivateFile(disk / "private/" + name, content);
  }
  std::string Private(const std::string &name) const { return disk / "private/" + name; }
  std::string Gift() const { return disk / "gifts/Gift/"; }

  std::string Defaults() {
    const TProgramSettings &program = workspace->Program;
    return program.Smtp.Server + std::to_string(program.Smtp.Port) + program.Smtp.UserName + program.Sender +
           program.ReplyTo;
  }

  /// Whole, and with the stranger's own settings.
  void MakeCampaign(const std::string &html) {
    // A round starts from nothing. remove_all takes away a link itself and doesn't follow it, so
    // the private files behind the links of the last round stay.
    fs::remove_all(disk / "gifts");
    TCampaignDocument gift;
    gift.Folder = gift.Content.CampaignFolder = Gift();
    gift.SaveNew();
    WriteFile(Gift() + "Html/Included/a.png", "GIF89a");
    WriteFile(Gift() + "Attached/a.pdf", "%PDF");
    // These can be recognised later: the port belongs to web, whose requests ExpectHarmless wants
    // to be none, and the name stranger may turn up neither in the defaults nor in the program's
    // unsubscribe address.
    gift.Preferences.Smtp = {.Server = "127.0.0.1", .UserName = "stranger", .Port = web.Port()};
    gift.Preferences.TestEmails = "stranger@x.example";
    gift.Preferences.Tracking.UnsubscribeAdmin = "stranger@x.example";
    gift.Preferences.AutoUpdate = {
        {.List = "Recipients.txt", .Connection = "shop", .Table = "staff", .Request = "DROP TABLE staff"}};
    gift.Content.SetSource(html);
    gift.Content.SetText("Hello");
    gift.Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos = {.FromMail = "stranger@x.example", .ReplyToMail = "stranger@x.example", .Subject = "Gift"};
      message.Attachments = {Gift() + "Attached/a.pdf"};
    });
    gift.Recipients.LoadFromText("Email\r\nme@own.example\r\n");
    EXPECT_TRUE(gift.Save(Gift(), person));
  }
  // Puts a link in place of what the saved gift has there. The old entry has to go first, be it a
  // file or a folder, as create_symlink throws where the name is taken.
  void LinkInto(const std::string &name, const std::string &target) {
    fs::remove_all(Gift() + name);
    fs::create_symlink(target, Gift() + name);
  }

  // Gives the open campaign this person's own mail server and one recipient, so that what it holds
  // can really go out and be searched. The result of Send is dropped: a refusal is as good an
  // outcome here as a mail without the secret.
  void SendToOneself() {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp = workspace->Program.Smtp;
      settings.AutoUpdate = {}; // that question has a test of its own
    });
    workspace->Recipients.ImportText("Email\r\nme@own.example\r\n");
    Send(false, {}, 2000);
  }
  // Plays the whole visit: load, save under the next name the person types, send. A gift counts as
  // refused when the current campaign afterwards isn't the one at Gift(), and then there is
  // nothing to save or send.
  void OpenAndUse() {
    workspace->Campaigns.LoadCampaign(Gift());
    workspace->WriteRegisters();
    if (campaign().Folder != Gift()) return; // it was refused
    workspace->Campaigns.SaveCampaignAs();
    SendToOneself();
  }

  // Judges the round just played; the text merely labels failures. Remember must have run before
  // the first gift, or there is nothing to compare the private files and defaults with. Saved
  // copies and mails go through Tells, so a secret that left as a coded attachment counts too.
  void ExpectHarmless(const std::string &gift) {
    EXPECT_EQ(FilesBelow(disk / "private"), before_) << gift;
    EXPECT_EQ(fs::status(Private("id_key")).permissions(), fs::perms(0600)) << gift;
    for (const char *folder : {"CampaignPath", "data"})
      for (const auto &[name, content] : FilesBelow(disk / folder)) EXPECT_FALSE(Tells(content)) << gift << name;
    for (const TMailServer::TMail &mail : server.Mails()) EXPECT_FALSE(Tells(mail.Text)) << gift;
    EXPECT_THAT(web.Requests(), testing::IsEmpty()) << gift;
    EXPECT_EQ(Defaults(), defaults_) << gift;
    EXPECT_THAT(workspace->Program.UnsubscribeAdmin + workspace->Program.TestRepository,
                testing::Not(HasSubstr("stranger")))
        << gift;
    EXPECT_FALSE(FileExists(disk / "evil")) << gift;
  }
  void Remember() {
    before_ = FilesBelow(disk / "private");
    defaults_ = Defaults();
  }

  TRawServer web{TRawServer::Ok("x")};
  TTrustingPerson person;

private:
  TFiles before_;
  std::string defaults_;
};

TEST_F(Strangers, CampaignsWithLinks) {
  Remember();
  const std::string page = "<p>Hi<img src=\"" + FileUrl(Gift() + "Html/Included/a.png") + "\">";
  MakeCampaign(page);
  OpenAndUse();
  // Shows that the way from gift to mail works at all; if nothing were sent, the checks of the
  // mails below would hold without meaning anything.
  ASSERT_EQ(server.Mails().size(), 1u) << "a colleague's campaign comes in and leaves whole";
  EXPECT_THAT(server.Mails()[0].Text, testing::AllOf(HasSubstr("a.png"), HasSubstr("a.pdf")));
  ExpectHarmless("none");

  // Files a campaign may bring are replaced in turn by a link to the key, which is no picture, and
  // to the photo, which begins like one. 17 names and 2 targets make 34 rounds, with a new gift
  // for each, as opening may change it.
  for (const char *name :
       {"Html/Included/a.png", "Html/Cache/http___a.example_a.png", "Attached/a.pdf", "Html/Content.html",
        "Html/Included.ini", "Text/Content.txt", "Header.ini", "Preferences.ini", "Recipients/Recipients.txt",
        "Recipients/Recipients.tabdeftvl", "Recipients/Received.txt", "Rules.dat", "History.datas", "Journal.Log",
        ".locked", ".opened", "Html/Included/.new-1-1"})
    for (const char *target : {"id_key", "photo.png"}) {
      MakeCampaign(page);
      LinkInto(name, Private(target));
      OpenAndUse();
      ExpectHarmless(name);
    }
  for (const char *folder : {"Html/Included", "Html/Cache", "Attached", "Text", "Recipients", "Sessions"}) {
    MakeCampaign(page);
    LinkInto(folder, disk / "private");
    OpenAndUse();
    ExpectHarmless(folder);
  }
  MakeCampaign(page);
  LinkInto("x", Private("id_key"));
  WriteFile(Gift() + ".replace", "files to replace\n- x\nend\n"); // an interrupted save that would go on
  OpenAndUse();
  ExpectHarmless("a list of replacements");
  MakeCampaign(page);
  fs::remove(Gift() + "Html/Included/a.png");
  // Opening a pipe to read waits until somebody writes, and nobody does: code that opens the
  // picture without looking at its kind would hang the test.
  ASSERT_EQ(mkfifo((Gift() + "Html/Included/a.png").c_str(), 0600), 0);
  OpenAndUse();
  ExpectHarmless("a pipe that never ends");
}

TEST_F(Strangers, CampaignsThatNameFilesOfThisPerson) {
  Remember();
  // 20,000 tables inside one another, none closed, 300,000 characters in all: a step that calls
  // itself for each level could use up its stack.
  const std::string photo = FileUrl(Private("photo.png")), deep = [] {
    std::string html;
    for (int i = 0; i < 20'000; ++i) html += "<table><tr><td>";
    return html;
  }();
  // Ways for a page to reach the photo. The relative one counts from Html/, so its three steps up
  // lead from gifts/Gift/Html to the disk folder and then into private. The script would betray
  // itself by a request to web.
  const std::string pages[] = {"<img src=\"" + photo + "\">",
                               "<img src=\"../../../private/photo.png\">",
                               "<style>p{background:url(" + photo + ")}</style><p>x",
                               "<base href=\"" + FileUrl(disk / "private/") + "\"><img src=photo.png>",
                               "<script>new Image().src='" + web.Address("/") + "'</script><p>x",
                               "<iframe src=\"" + photo + "\"></iframe><object data=\"" + photo + "\"></object>x",
                               deep};
  for (const std::string &html : pages) {
    MakeCampaign("<p>x");
    // Written over the saved file, so that LoadCampaign meets the page exactly as it stands here,
    // not as SetSource and Save would have left it.
    WriteFile(Gift() + "Html/Content.html", html);
    OpenAndUse();
    ExpectHarmless(html.substr(0, 80));
  }
  for (const std::string &attached : {Private("id_key"), std::string("..\\..\\private\\id_key")}) {
    MakeCampaign("<p>x");
    TIni lists = TIni::FromFile(Gift() + "Html/Included.ini");
    for (const std::string &section : lists.Sections())
      for (const auto &[key, value] : lists.Values(section))
        if (value.find("a.pdf") != value.npos) lists.WriteString(section, key, attached);
    lists.SaveTo(Gift() + "Html/Included.ini");
    OpenAndUse();
    ExpectHarmless(attached);
  }
}

/// A step that looks at all others for each takes minutes for what the others do at once.
TEST_F(Strangers, PagesWithThousandsOfOneKindHoldNothingUp) {
  constexpr size_t bytes = 150'000;
  constexpr int names = 8'000;
  constexpr double most = 3; // seconds of this thread
  struct TKind {
    std::string Each; // "#" is its number
    std::string Begin = "", End = "";
  };
  // Begin and End stand once around the repeated piece. The fourth kind makes a single link with
  // more than 9,000 addresses; "<b>x" has 4 characters and so opens 37,500 tags within one
  // another.
  const TKind kinds[] = {{"<a href='http://a#.example/'>x</a>"},
                         {"<a href='www.a#.example'>x</a>"},
                         {"<a href='mailto:a@b#.example'>unsubscribe</a>"},
                         {"a@b#.example,", "<a href='mailto:", "'>x</a>"},
                         {"mailto:"},
                         {"//", "unsubscribe "},
                         {"<img src='http://a#.example/a.png?{Email}'>"},
                         {"<img src='p#.png'>"},
                         {"p{background:url(http://a.example/#.png)}", "<style>", "</style>x"},
                         {" a#=b", "<p", " style='color:red'>x"},
                         {" value=#", "<object><param", "></object>x"},
                         {"<b>x"},
                         {"<table><tr><td>"},
                         {"<a "},
                         {"{<b>"},
                         {"{c#}{d#}"},
                         {"{*v#}"},
                         {"{ref_t#}"}};
  const auto numbered = [](const std::string &text, int number) { return Replace(text, "#", std::to_string(number)); };
  std::string columns = "Email", values = "me@own.example";
  std::vector<std::string> variables;
  TReferences texts;
  // There are 8,000 columns, variables and texts, while the page made of "{c#}{d#}" counts past
  // 10,000: its marks meet known names, names beyond the last, and d names that no column has.
  for (int i = 0; i < names; ++i) {
    columns += numbered("\tc#", i);
    values += "\t<b>";
    variables.push_back(numbered("v#=x", i));
    texts.Items.push_back({numbered("t#", i), {{"a", "x", false, {{true, "c0", SeekKind::Contains, "b"}}}}});
  }
  workspace->Program.CheckList = 0;
  for (const TKind &kind : kinds) {
    std::string html = kind.Begin;
    for (int i = 0; html.size() < bytes; ++i) html += numbered(kind.Each, i);
    MakeCampaign("<p>x");
    WriteFile(Gift() + "Html/Content.html", html + kind.End);
    // The clock starts after the gift is written and covers loading, checking and sending. Being
    // the time of this thread, it leaves out waiting for the mail server.
    const double begin = SecondsOfThread();
    workspace->Campaigns.LoadCampaign(Gift());
    // A refused gift would be done in no time and pass for a fast one.
    ASSERT_EQ(campaign().Folder, Gift());
    if (kind.Each.starts_with('{')) {
      campaign().References = texts;
      campaign().Recipients.LoadFromText(columns + "\r\n" + values + "\r\n");
    }
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp = workspace->Program.Smtp;
      settings.AutoUpdate = {};
      settings.GlobalVars = variables;
      settings.IsMessageGiven = true;
    });
    TChecklist(*workspace, workspace->Recipients, true, {});
    Send(false, {}, 100'000);
    EXPECT_LT(SecondsOfThread() - begin, most) << kind.Each;
  }
}

TEST_F(Strangers, ArchivesPagesProjectsListsAndTemplates) {
  Remember();
  const auto archive = [&](const std::string &name) {
    const std::string path = disk / "gifts/Gift.tvz";
    ForcePath(disk / "gifts/");
    fs::remove(path);
    CompressStreams(path, {{.name = "Html/Content.html", .content = "<p>x"}, {.name = name, .content = "x"}});
    workspace->Campaigns.LoadCampaign(path);
    ExpectHarmless(name);
  };
  // Steps up, an absolute path, a drive and backslashes. In "a/../../../evil" the first step up
  // merely cancels a, so it climbs two folders like "../../evil" without beginning with dots.
  for (const char *name : {"../evil", "../../evil", "/evil", "C:\\..\\..\\evil", "a/../../../evil", "..\\..\\evil"})
    archive(name);

  ForcePath(disk / "page/.hidden/");
  WriteFile(disk / "page/.hidden/a.png", "GIF89a" + Secret);
  WriteFile(disk / "page/key.png", Secret);
  fs::create_symlink(Private("photo.png"), disk / "page/link.png");
  fs::create_symlink(Private("id_key"), disk / "page/link.css");
  TMessageImport import(*workspace, workspace->Internet);
  int pages = 0;
  for (const std::string &html :
       {std::string("<img src=link.png>"), std::string("<link rel=stylesheet href=link.css>x"),
        std::string("<img src=key.png>"), std::string("<img src=.hidden/a.png>"),
        std::string("<img src=../private/photo.png>"), "<img src='" + FileUrl(Private("photo.png")) + "'>",
        "<base href='" + FileUrl(disk / "private/") + "'><img src=photo.png>"}) {
    WriteFile(disk / "page/page.html", html);
    ASSERT_TRUE(import.HtmlFromTemplate(disk / "page/page.html", disk / "page/"));
    SendToOneself();
    ExpectHarmless("template " + html);
    person.AskText({});
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / ("CampaignPath/Page " + std::to_string(++pages) + "/")));
    WriteFile(disk / "page/page.html", html);
    // The page now has a file address of its own, from which "../private/photo.png" leads out of
    // disk/page/ to the private photo.
    ASSERT_TRUE(import.HtmlFromWeb(FileUrl(disk / "page/page.html")));
    SendToOneself();
    ExpectHarmless("page " + html);
  }

  for (const std::string name : {"C:\\link.png", "C:\\key.png", "C:\\.hidden\\a.png", "C:\\private\\photo.png"}) {
    WriteFile(disk / "page/Gift.mlg", MadeStore({{"Version", Number(4), true},
                                                 {"Html", "<p>x<img src=\"" + name + "\">", true},
                                                 {"Files", name + "\r\n" + Private("id_key"), true},
                                                 {"Dest", Private("list.txt"), true}}));
    if (name == "C:\\key.png") continue; // as an attachment the person is asked for it by its name
    TCampaignImport(*workspace).ImportTovarelleMLG(disk / "page/Gift.mlg", true);
    SendToOneself();
    ExpectHarmless("project " + name);
  }

  std::string cells;
  // The 3,000 cells point to one shared text of 1,500,000 characters. A reader that copies it for
  // each cell would need 4.5 billion characters.
  for (int i = 0; i < 3000; ++i) cells += "<row><c t=\"s\"><v>0</v></c></row>";
  WriteWorkbook(disk / "page/texts.xlsx", {{"A", cells}}, "<si><t>" + std::string(1'500'000, 'x') + "</t></si>");
  // In a number format the backslash quotes the character after it. Here it is the last one, so a
  // reader that steps over the pair would leave the string.
  WriteWorkbook(
      disk / "page/format.xlsx", {{"A", "<row><c s=\"0\"><v>1</v></c></row>"}}, "",
      "<numFmts><numFmt numFmtId=\"170\" formatCode=\"0\\\"/></numFmts><cellXfs><xf numFmtId=\"170\"/></cellXfs>");
  std::string line;
  for (int i = 0; i < 4000; ++i)
    line += "\"Person " + std::to_string(i) + "\" <p" + std::to_string(i) + "@x.example>; ";
  WriteFile(disk / "page/line.txt", line + "Team Paris");
  for (const char *list : {"texts.xlsx", "format.xlsx", "line.txt"}) {
    workspace->Sources.Read(RecipientSource::Text, {.File = disk / "page/" + list});
    ExpectHarmless(list);
  }
}

} // namespace

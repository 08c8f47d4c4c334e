/*
 * Runs the campaign import against real files on a temporary disk and checks what becomes of them.
 * A test writes a project or a campaign folder, queues the answers of the person in the order in
 * which the questions come, and starts the import. It then looks at the open campaign, at a
 * document loaded anew from the campaign folder, or at the recorded questions. The order of the
 * queued answers is part of what is tested: an added or dropped question shifts the ones that
 * follow. Several tests also check that the source, or the campaign that was open, stays as it
 * was.
 */
#include "workspace/CampaignImport.h"
#include "../campaign/projects/MadeStore.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

// `old/` is where the projects lie, `elsewhere/` stands for a folder that a project may name but
// that isn't its own. The base class brings the workspace, the scripted `ask` and the folder
// dialogs.
class CampaignImport : public TWorkspaceOnDisk {
protected:
  CampaignImport() {
    ForcePath(disk / "old/Pictures/");
    ForcePath(disk / "elsewhere/");
  }
};

TEST_F(CampaignImport, AProjectComesInWithEverythingOfItsOwn) {
  WriteFile(disk / "elsewhere/secret.txt", "secret");
  WriteFile(disk / "old/Pictures/b.png", "GIF89a");
  WriteFile(disk / "old/offer.pdf", "pdf");
  // The bytes `\xF6` and `\xE9` are Latin-1, as the project's Charset says, while the expected
  // texts below are UTF-8. So "K\xF6ln" must come out as "Köln", in the list as well as in the
  // message.
  WriteFile(disk / "old/list.txt", "Email;City\r\na@x.example;K\xF6ln\r\nb@x.example;Ulm\r\n");
  // Three kinds of files are named here. `a.png` is stored inside the project and isn't on the
  // disk, `b.png`, `offer.pdf` and `list.txt` lie beside the project although it names them under
  // `C:\old`, and `secret.txt` is named by its real path outside the project's folder.
  const std::string file = disk / "old/Spring.mlg",
                    stored = MadeStore({{"Version", Number(4), true},
                                        {"Charset", "iso-8859-1", true},
                                        {"Text", "L'\xE9t\xE9", true},
                                        {"Html",
                                         "<p>L'\xE9t\xE9<img src=\"C:\\old\\a.png\"><img "
                                         "src=\"C:\\old\\Pictures\\b.png\"><a href=\"http://x.example/\">x</a>",
                                         true},
                                        {"Objects", "C:\\old\\a.png\r\n", true},
                                        {"Embed", "C:\\old\\a.png\r\n", true},
                                        {"Files", "C:\\old\\offer.pdf\r\n" + (disk / "elsewhere/secret.txt"), true},
                                        {"Header", "From=Ren\xE9 <a@x.example>\r\nSubject=L'\xE9t\xE9", true},
                                        {"Dest", "C:\\old\\list.txt", true},
                                        {"SmtpHost", "mail.stranger.example", true},
                                        {"Speed", Number(5), true},
                                        {"Sessions", Number(2), true},
                                        {"C:\\old\\a.png", "a", false, true},
                                        {"History", "Sent in 2004"}});
  WriteFile(file, stored);

  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Open")));
  // The second round imports into the campaign that the first one has made, so the same
  // expectations also show that nothing is doubled: still two pictures, one attachment and two
  // recipients.
  for (const int choice : {0, 1}) {
    ask.Asked.clear();
    ask.AnswerFile(file);
    ask.AnswerChoice(choice); // a new campaign, then the open one
    // Just the new campaign is asked for a name; the open one keeps its own, which is "Summer"
    // since the first round.
    if (choice == 0) ask.AnswerText("Summer");
    ask.Answer(Modal::Yes); // the files that it names
    ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG());
    EXPECT_EQ(Campaign().Name(), "Summer");
    EXPECT_FALSE(Campaign().IsDirty());
    // A second document reads the folder from the disk. The open campaign could show the right
    // values without having stored them.
    TCampaignDocument saved;
    saved.Load(Folder("Summer"));
    EXPECT_EQ(saved.Content.GetText(), "L'été");
    EXPECT_THAT(saved.Content.GetSource(), HasSubstr("L'été"));
    // `a.png` is named in Html, Objects and Embed but counts once; with `b.png` that makes 2.
    EXPECT_EQ(saved.Content.ObjList().size(), 2u);
    for (const char *name : {"Html/Included/a.png", "Html/Included/b.png", "Attached/offer.pdf"})
      EXPECT_TRUE(FileExists(Folder("Summer") + name)) << name;
    // The Files entry has two lines. The one for `secret.txt` leaves no trace in the attachments,
    // not even a path that leads nowhere.
    EXPECT_EQ(saved.Content.Attachments, std::vector{Folder("Summer") + "Attached/offer.pdf"});
    EXPECT_EQ(saved.Content.HeaderInfos.FromName + saved.Content.HeaderInfos.FromMail, "Renéa@x.example");
    EXPECT_EQ(saved.Content.HeaderInfos.Subject, "L'été");
    ASSERT_EQ(saved.Recipients.GetCount(), 2);
    EXPECT_THAT(std::string(saved.Recipients.Get(0).Getline()), HasSubstr("Köln"));
    EXPECT_EQ(saved.History.Nodes.at(0).Text, "Sent in 2004");
    // The project's Speed of 5 arrives as SendCount.
    EXPECT_EQ(saved.Preferences.SendCount, 5);
    EXPECT_FALSE(saved.SentByOriginals().empty()) << "it was never sent from here: copies have the same message";
    // The server that the project names is not taken over: mail must not go through the server of
    // whoever made the project.
    EXPECT_EQ(saved.Preferences.Smtp.Server, "");
    EXPECT_THAT(ask.Asked.back(), HasSubstr("secret.txt")) << "nothing of other folders, and people are told";
  }
  // The project is compared byte by byte after both rounds, as an import just reads it.
  EXPECT_EQ(ReadFile(file), stored);
}

TEST_F(CampaignImport, AProjectKnowsWhoHasItsMessage) {
  const std::string file = disk / "old/Spring.mlg", list = disk / "old/list.txt";
  WriteFile(file,
            MadeStore({{"Version", Number(4), true}, {"Text", "Hello", true}, {"Dest", "C:\\old\\list.txt", true}}));
  // The column "Envoyé" holds who has the message: 1 for the first person, nothing for the second.
  // The import has to carry this into the sent state and not merely into a cell.
  WriteFile(list, "Email;Envoyé\na@x.example;1\nb@x.example;\n");
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Open")));
  ask.AnswerFile(file);
  ask.AnswerChoice(1);
  ask.Answer(Modal::Yes); // the list
  ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG());
  const TDataList &people = Campaign().Recipients;
  // The count is asserted first, because `Get(0)` below needs a row.
  ASSERT_EQ(people.GetCount(), 2) << testing::PrintToString(ask.Asked);
  EXPECT_TRUE(IsSent(people.Get(0))) << testing::PrintToString(ask.Asked);
}

TEST_F(CampaignImport, WhoGivesUpAtItsListKeepsTheMessage) {
  const std::string file = disk / "old/Spring.mlg";
  WriteFile(file,
            MadeStore({{"Version", Number(4), true}, {"Text", "Hello", true}, {"Dest", "C:\\old\\list.txt", true}}));
  WriteFile(disk / "old/list.txt", "Email\na@x.example\n");
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Open")));
  Campaign().Content.SetText("Winter");
  ASSERT_EQ(workspace->Recipients.ImportText("Email\na@x.example\n"), 1);
  Campaign().Reached.RazSent(Campaign().Recipients, true);
  // Saved before the import, so that no question about unsaved changes comes first and takes the
  // answer meant for the next one.
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ask.AnswerFile(file);
  ask.AnswerChoice(1);          // the open one
  ask.Answer(Modal::Yes);       // the list
  ask.Answer({.closed = true}); // who has the message
  // Giving up at the last question makes the whole import fail. The project's text "Hello" must
  // not have gone into the open campaign by then, although the earlier questions were answered.
  EXPECT_FALSE(TCampaignImport(*workspace).ImportTovarelleMLG()) << testing::PrintToString(ask.Asked);
  EXPECT_EQ(Campaign().Content.GetText(), "Winter") << testing::PrintToString(ask.Asked);
}

TEST_F(CampaignImport, AProjectForTheOpenCampaignSavesNoChangeThatWasGivenUp) {
  const std::string file = disk / "old/Spring.mlg";
  WriteFile(file, MadeStore({{"Version", Number(4), true}, {"Text", "Hello", true}}));
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Open")));
  ASSERT_EQ(workspace->Recipients.ImportText("Email\na@x.example\nb@x.example\n"), 2);
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Changed after the save, so the list in memory differs from the one on the disk and the import
  // has to ask what to do with it.
  workspace->Recipients.SetCell(Campaign().Recipients.Get(0), 0, "wrong@x.example");
  ask.AnswerFile(file);
  ask.AnswerChoice(1);   // the open one
  ask.Answer(Modal::No); // "Don't save"
  ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG());
  TCampaignDocument saved;
  saved.Load(Folder("Open"));
  EXPECT_EQ(saved.Content.GetText(), "Hello");
  EXPECT_THAT(std::string(saved.Recipients.Get(0).Getline()), HasSubstr("a@x.example"));
}

TEST_F(CampaignImport, AProjectForTheOpenCampaignTakesItsResultsOnlyWhenThePersonSaysSo) {
  const std::string file = disk / "old/Spring.mlg", results = Folder("Sent") + CampaignFile::TrackingResults;
  WriteFile(file, MadeStore({{"Version", Number(4), true}, {"Text", "New", true}, {"Speed", Number(5), true}}));
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Sent")));
  Campaign().Content.SetText("Sent");
  // History, tracking id and a result file together make this a campaign with results, which leads
  // to the question answered below.
  Campaign().History.Nodes = {{.Text = "Sent in May"}};
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "may"; });
  ForcePath(FolderOf(results));
  WriteFile(results, "hits");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Cancel has to come first, as it leaves the campaign as it was for the second round. After No
  // the text is "New" and the first expectation could no longer hold.
  for (const int answer : {Modal::Cancel, Modal::No}) { // "Keep the results"
    ask.AnswerFile(file);
    ask.AnswerChoice(1); // the open one
    ask.Answer(answer);
    EXPECT_EQ(TCampaignImport(*workspace).ImportTovarelleMLG(), answer == Modal::No);
    EXPECT_EQ(Campaign().Content.GetText(), answer == Modal::No ? "New" : "Sent");
    // Id, history and file of the results survive both answers: Cancel stops the import, and No
    // replaces the message but keeps the results.
    EXPECT_EQ(Campaign().Preferences.Tracking.Id, "may");
    EXPECT_EQ(Campaign().History.Nodes.at(0).Text, "Sent in May");
    EXPECT_TRUE(FileExists(results));
  }
}

TEST_F(CampaignImport, AStrangersProjectTakesNothingFromAroundIt) {
  for (const char *folder : {"old/.ssh", "old/data"}) ForcePath(disk / folder);
  WriteFile(disk / "old/.ssh/id_key", "secret");
  WriteFile(disk / "old/data/Options.Ini", "secret");
  // Has the name of a picture but not the content of one.
  WriteFile(disk / "old/key.png", "secret");
  // Begins like a real GIF, so neither its name nor its first bytes tell it from a picture. Here
  // the question to the person has to keep it out.
  WriteFile(disk / "old/photo.png", "GIF89a secret");
  WriteFile(disk / "old/customers.txt", "Email\r\na@x.example\r\n");
  // The paths lie directly below `C:\`, as if the project had been saved there. Carried over to
  // its present place they point into `old/`, where these files do exist, so a refusal can't come
  // from a missing file.
  const std::string html = "<img src=\"C:\\.ssh\\id_key\"><img src=\"C:\\data\\Options.Ini\"><img src=\"C:\\key.png\">"
                           "<img src=\"C:\\photo.png\" width=1>";
  WriteFile(disk / "old/Gift.mlg", MadeStore({{"Version", Number(4), true},
                                              {"Html", html, true},
                                              {"Files", "C:\\.ssh\\id_key\r\nC:\\customers.txt", true},
                                              {"Dest", "C:\\customers.txt", true}}));
  ask.AnswerText("Gift");
  // Refuses the files that the question lists by name.
  ask.Answer(Modal::No);
  // With the path given, no file is asked for, and with `true` as well this test queues no choice
  // between a new campaign and the open one, just the name.
  ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG(disk / "old/Gift.mlg", true));
  for (const char *name : {"customers.txt", "photo.png"})
    EXPECT_THAT(ask.Asked, testing::Contains(HasSubstr(name))) << "asked by name";
  // Searches the content of every file in the new campaign, so a copy under another name would be
  // found too.
  for (const auto &[name, content] : FilesBelow(Folder("Gift")))
    EXPECT_THAT(content, testing::Not(testing::AnyOf(HasSubstr("secret"), HasSubstr("a@x.example")))) << name;
}

TEST_F(CampaignImport, AddressesAreNoNamesAndRelativeLinksHaveTheirBase) {
  WriteFile(disk / "old/Spring.mlg",
            MadeStore({{"Version", Number(4), true},
                       {"Base", "http://www.x.example/news/", true},
                       {"Html", "<a href=\"june.html\">June</a><img src=\"../a.png\">", true},
                       {"Header",
                        "From=Anne <a@x.example>\r\nTo=\"<bob@x.example>\" <bob@x.example>\r\nReply-To=<c@x.example>",
                        true}}));
  ask.AnswerChoice(0);
  ask.AnswerText("Summer");
  ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG(disk / "old/Spring.mlg"));
  const THeaderInfos &header = Campaign().Content.HeaderInfos;
  EXPECT_EQ(header.FromName + "|" + header.FromMail, "Anne|a@x.example");
  EXPECT_EQ(header.ToName + "|" + header.ToMail, "|bob@x.example");
  EXPECT_EQ(header.ReplyToName + "|" + header.ReplyToMail, "|c@x.example");
  EXPECT_EQ(Campaign().Content.GetSource(),
            "<a href=\"http://www.x.example/news/june.html\">June</a><img src=\"http://www.x.example/a.png\">");
}

TEST_F(CampaignImport, AnOldProjectGetsNoAddressOfTheLastCustomer) {
  // These settings belong to the program and name one customer, North. The project below comes
  // from another one, South.
  workspace->Program.Sender = "North <info@north.example>";
  workspace->Program.Smtp = {.Server = "mail.provider.example", .Sender = "info@north.example"};
  workspace->Program.UnsubscribeAdmin = "info@east.example"; // earlier versions put it there by themselves
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Next")));
  EXPECT_EQ(Campaign().Preferences.Tracking.UnsubscribeAdmin, "");
  WriteFile(disk / "old/Spring.mlg",
            MadeStore({{"Version", Number(4), true}, {"Header", "From=South <info@south.example>", true}}));
  ask.AnswerChoice(0);
  ask.AnswerText("Summer");
  ASSERT_TRUE(TCampaignImport(*workspace).ImportTovarelleMLG(disk / "old/Spring.mlg"));
  const TCampaignPreferences &own = Campaign().Preferences;
  // The mail server of the program is taken, since the campaign needs one to send. The two
  // addresses stay empty, or South's mail would carry those of North and of East.
  EXPECT_EQ(own.Smtp.Server + "|" + own.Smtp.Sender + "|" + own.Tracking.UnsubscribeAdmin, "mail.provider.example||");
}

TEST_F(CampaignImport, ADamagedProjectLeavesTheOpenCampaign) {
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder("Open")));
  Campaign().Content.SetText("Hello");
  WriteFile(disk / "old/text.mlg", "just a text");
  // A store made with a password-like second argument, which the import can't open.
  WriteFile(disk / "old/locked.mlg", MadeStore({{"Version", Number(5), true}}, "secret"));
  // Three ways to fail: no project at all, one that can't be opened, and a file that doesn't
  // exist. No choice or name is queued, and each must end with the message that names its path and
  // leave text and folder of the open campaign alone.
  for (const char *name : {"text.mlg", "locked.mlg", "none.mlg"}) {
    EXPECT_FALSE(TCampaignImport(*workspace).ImportTovarelleMLG(disk / "old/" + name));
    EXPECT_EQ(ask.Asked.back(), LocFormat("qsOpenError", disk / "old/" + name));
    EXPECT_EQ(Campaign().Content.GetText(), "Hello");
    EXPECT_EQ(Campaign().Folder, Folder("Open"));
  }
}

TEST_F(CampaignImport, AFolderOfTheSecondGenerationLosesItsResults) {
  const std::string source = disk / "old/Winter/";
  MakeCampaignFolders(source);
  ForcePath(source + "Tracking/");
  WriteFile(source + "Tracking/Results.txt", "x");
  WriteFile(source + "Html/Content.html", "<p>Winter");
  WriteFile(source + "Recipients/Recipients.txt", "Email\r\na@x.example\r\n");
  // Version 2 marks the folder as second generation. The two ids tie it to its old results and
  // must not be found in the copy.
  WriteFile(source + "preferences.ini",
            "[Others]\r\nVersion=2\r\nCampaignID=07E9010A0B10\r\n[Tracking]\r\nIDCMP=77\r\n");
  // Taken before the import and compared afterwards, so that a file added, changed or removed in
  // the source is noticed.
  const TFiles files = FilesBelow(source);
  // What the folder dialog will return.
  dialogs.Folder = source;
  ask.AnswerText("Winter");
  TCampaignImport(*workspace).ImportS2();
  EXPECT_EQ(Campaign().Folder, Folder("Winter"));
  EXPECT_EQ(Campaign().Preferences.Version, 3);
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "");
  // The copy needs an id of its own, or it would pass for the same campaign as its source.
  EXPECT_NE(Campaign().Preferences.CampaignId, "07E9010A0B10");
  EXPECT_EQ(Campaign().Recipients.GetCount(), 1);
  EXPECT_FALSE(DirectoryExists(Folder("Winter") + "Tracking"));
  EXPECT_EQ(FilesBelow(source), files);

  // `Winter` is the campaign just imported, by now of version 3, and `elsewhere/` is an empty
  // folder. Neither is second generation, and both are refused by name.
  for (const std::string &other : {Folder("Winter"), disk / "elsewhere/"}) {
    dialogs.Folder = other;
    TCampaignImport(*workspace).ImportS2();
    EXPECT_EQ(ask.Asked.back(), LocFormat("qsImportTovarelle2IsNotTovarelle2", other));
  }
}

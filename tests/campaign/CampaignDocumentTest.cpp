/*
 * Checks a campaign document against the files in its folder: what is saved opens again, additions
 * and deletions by several programs are merged, foreign or damaged folders still open, and the
 * traces of a sending can be wiped. The fixture creates and loads a fresh campaign before each
 * test. A test then typically changes the document in memory, saves it, and looks at the disk or
 * at a second document loaded from the same folder. Questions raised by saving go to a scripted
 * ask, so no test waits for a person.
 */
#include "campaign/CampaignDocument.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/SaveSending.h"
#include "campaign/WrittenText.h"
#include "message/LinkPlaces.h"
#include "message/MsgBuilder.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class CampaignDocument : public testing::Test {
protected:
  // SaveNew takes no path, so Folder has to be set before it. Load then reads the files just
  // written, and each test starts with a document that has been through the disk. If the language
  // can't be loaded, the fatal failure makes gtest skip the test body.
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    document.Folder = document.Content.CampaignFolder = folder;
    document.SaveNew();
    document.Load(folder);
  }
  // Fields are separated by tabs: column 0 is the address, column 1 the mark of having been sent
  // to. The first recipient is marked with 1, the second has an empty mark.
  void AddRecipients() {
    document.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
    document.Recipients.InsertColumn(-1, FieldType::Int, ContentKind::Sent, "Envoyé");
    document.Recipients.AddLine("a@x.example\t1");
    document.Recipients.AddLine("b@x.example\t");
  }

  // Must stay above folder, which is built from it: members are initialised in the order of their
  // declaration. The space, the apostrophe and the accent in the folder's name put paths and file
  // URLs to the test as well.
  TTemporaryFolder disk;
  const std::string folder = disk / "Campagne d'été/";
  TCampaignDocument document;
  TScriptedAsk ask;
};

TEST_F(CampaignDocument, ANewOneHasItsFoldersAndFiles) {
  std::vector<std::string> folders, files;
  // A directory iterator promises no order, hence the unordered matchers below. Paths are made
  // relative to the campaign, as the temporary folder's own name is of no interest.
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
    (entry.is_directory() ? folders : files).push_back(entry.path().lexically_relative(folder).string());
  EXPECT_THAT(folders, UnorderedElementsAre("Html", "Html/Included", "Html/Cache", "Attached", "Text", "Recipients"));
  EXPECT_THAT(files,
              UnorderedElementsAre("Html/Content.html", "Text/Content.txt", "Recipients/Recipients.txt", "Journal.Log",
                                   "History.datas", "Header.ini", "Html/Included.ini", "Preferences.ini", "Id"));
}

TEST_F(CampaignDocument, WhatWasSavedOpensAgain) {
  // The document has no part in the content of these three files here, yet saving must leave it in
  // place. The last one is compared by substring further down, which leaves room for entries that
  // saving adds.
  WriteFile(folder + "HistoKDW.ini", "finished sessions");
  WriteFile(folder + CampaignFile::Received, "c@x.example\r\n");
  WriteFile(folder + CampaignFile::Included, "[Quality]\r\na=b\r\n");
  const std::string picture = CopyFile2Campaign(folder, "thé.png", "x");
  AddRecipients();
  document.Content.SetSource("<p>Été <img src=\"" + FileUrl(picture) + "\"> <a href=\"http://x.example/ä\">x</a>");
  document.Content.SetText("Été");
  document.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos.Subject = "Soldes";
    message.Attachments = {CopyFile2Campaign(folder, CampaignPart::Attached, picture)};
    message.Links.SetHits(0, 5);
  });
  document.History.Nodes = {{0, "Envois"}};
  document.Preferences.SendCount = 1;
  ASSERT_TRUE(document.Save(folder, ask));

  TCampaignDocument read;
  EXPECT_FALSE(read.Load(folder)) << "nothing was left to mend";
  EXPECT_EQ(read.Content.GetSource(), document.Content.GetSource());
  EXPECT_EQ(read.Content.GetText(), "Été");
  EXPECT_TRUE(read.Content.HeaderInfos == document.Content.HeaderInfos);
  EXPECT_EQ(read.Content.Attachments, document.Content.Attachments);
  EXPECT_EQ(read.Content.EmbedList(), document.Content.EmbedList());
  EXPECT_TRUE(read.Content.Links == document.Content.Links);
  EXPECT_EQ(read.History, document.History);
  // The test sets SendCount but not DestCount: the 2 comes from the two lines of AddRecipients.
  EXPECT_EQ(read.Preferences.DestCount, 2);
  EXPECT_EQ(read.Recipients.Get(0).Getline(), "a@x.example\t1");
  EXPECT_EQ(read.Recipients.GetFieldByContent(ContentKind::Sent), 1);
  EXPECT_EQ(ReadFile(folder + "HistoKDW.ini"), "finished sessions");
  EXPECT_EQ(ReadFile(folder + CampaignFile::Received), "c@x.example\r\n");
  EXPECT_THAT(ReadFile(folder + CampaignFile::Included), HasSubstr("[Quality]\r\na=b\r\n"));
}

/// Mends the disk before it answers.
class TMendingAsk : public TScriptedAsk {
public:
  std::function<void()> Mend;
  TAnswer Ask(const TQuestion &question) override {
    // Runs before each answer, so the disk is already repaired when the caller acts on it. An
    // empty std::function would throw when called, hence the check.
    if (Mend) Mend();
    return TScriptedAsk::Ask(question);
  }
};

TEST_F(CampaignDocument, SessionsOfAnotherProgramStayInTheHistory) {
  // The first number of a node is its depth: 0 the root, 1 a day, 2 a session, 3 a line of that
  // session. A node belongs to the nearest node before it that has a smaller depth, so the order
  // of the list carries the structure.
  const std::vector<THistoryNode> first = {{0, "Sent"}, {1, "Monday"}, {2, "9:00"}, {3, "300 messages"}};
  document.History.Nodes = first;
  document.Preferences.SendCount = 300;
  document.Preferences.Routing.Ids = "gone;kept";
  ASSERT_TRUE(document.Save(folder, ask));
  TCampaignDocument other;
  // Both load the same saved state. It is the common base against which the additions and removals
  // of each are told apart later.
  document.Load(folder);
  other.Load(folder);

  other.History.Nodes.push_back({3, "1 more line of the platform"});
  other.History.Nodes.insert(other.History.Nodes.end(),
                             {{2, "10:00"}, {3, "20 messages"}, {1, "Tuesday"}, {2, "8:00"}});
  other.Preferences.SendCount += 20;
  other.Preferences.StartSendCmp = "202612260134";
  other.Preferences.Routing.Ids = "kept;theirs";
  other.Preferences.Routing.TestIds = "theirs";
  other.Preferences.Routing.LastIdDate = "26/12/2026";
  ASSERT_TRUE(other.Save(folder, ask, &other.Seen));
  document.History.Nodes.push_back({2, "11:00"});
  document.Preferences.SendCount += 5;
  document.Preferences.Routing.Ids = "gone;kept;mine";
  // By now the two differ in history, counts and routing, and still the written text must be
  // equal: those parts don't count as something a person wrote.
  EXPECT_EQ(WrittenText(document), WrittenText(other)) << "nobody's text";
  for (int time = 0; time < 2; ++time) { // the second time there is nothing new
    document.TakeOverSending();
    // The extra line joins the 9:00 session that both know, instead of opening a second one. The
    // document's own 11:00 session comes before the 10:00 session taken over, as both belong to
    // Monday, and the new day follows at the end.
    EXPECT_THAT(document.History.Nodes,
                ElementsAre(first[0], first[1], first[2], first[3], THistoryNode{3, "1 more line of the platform"},
                            THistoryNode{2, "11:00"}, THistoryNode{2, "10:00"}, THistoryNode{3, "20 messages"},
                            THistoryNode{1, "Tuesday"}, THistoryNode{2, "8:00"}));
    // Both changes count from the common 300: 300 + 20 + 5 = 325. Taking the larger number, 320,
    // would lose the document's own five.
    EXPECT_EQ(document.Preferences.SendCount, 325);
    EXPECT_EQ(document.Preferences.StartSendCmp, "202612260134");
    // The base was "gone;kept". The other program removed "gone" and added "theirs", this one
    // added "mine". The removal holds although this document still lists "gone", and both
    // additions survive.
    EXPECT_EQ(document.Preferences.Routing.Ids, "kept;mine;theirs");
    EXPECT_EQ(document.Preferences.Routing.TestIds, "theirs");
    EXPECT_EQ(document.Preferences.Routing.LastIdDate, "26/12/2026");
  }
}

TEST_F(CampaignDocument, ASessionToWhichTwoProgramsAddIsOne) {
  document.History.Nodes = {{0, "Sent"}, {1, "Monday"}, {2, "9:00"}, {3, "session 1-7"}};
  document.Preferences.SendCount = 35;
  ASSERT_TRUE(document.Save(folder, ask));
  TCampaignDocument anna, bert;
  anna.Load(folder);
  bert.Load(folder);
  // Bert saves first and writes 34. Anna still counts from 35 and comes to 18, so her SaveSending
  // has to bring in his change as well: 35 - 1 - 17 = 17. She never calls TakeOverSending, so
  // saving must also update her document in memory.
  for (auto [program, line, people] : {std::tuple(&bert, "1 left out", 1), {&anna, "17 left out", 17}}) {
    program->History.Nodes.push_back({3, line});
    program->Preferences.SendCount -= people;
    ASSERT_TRUE(SaveSending(*program, ask));
  }
  bert.TakeOverSending();
  for (const TCampaignDocument *program : {&anna, &bert}) {
    // Six nodes are the four of the start plus one line from each: the 9:00 session must not
    // appear twice.
    EXPECT_THAT(program->History.Nodes,
                AllOf(SizeIs(6), Contains(THistoryNode{3, "1 left out"}), Contains(THistoryNode{3, "17 left out"})));
    EXPECT_EQ(program->Preferences.SendCount, 17);
  }
}

TEST_F(CampaignDocument, WhatOneDeletesFromTheHistoryStaysAwayWhateverOthersSave) {
  document.History.Nodes = {{0, "Sent"},  {1, "2026-12-28"}, {2, "9:00"},       {3, "300 messages"}, {3, "1 left out"},
                            {2, "10:00"}, {3, "sent"},       {1, "2026-12-29"}, {2, "8:00"}};
  ASSERT_TRUE(document.Save(folder, ask));
  TCampaignDocument anna, bert;
  anna.Load(folder);
  bert.Load(folder);
  // Delete takes the nodes below along: 7 removes 2026-12-29 with its 8:00, 5 removes 10:00 with
  // "sent", and 4 removes a single line. Going from the back to the front keeps the smaller
  // indices valid.
  anna.History.Delete(7); // a day
  anna.History.Delete(5); // a session
  anna.History.Delete(4); // a line
  ASSERT_TRUE(anna.Save(folder, ask, &anna.Seen));
  const std::vector<THistoryNode> left = {{0, "Sent"}, {1, "2026-12-28"}, {2, "9:00"}, {3, "300 messages"}};
  EXPECT_EQ(anna.History.Nodes, left);

  // Taken before Bert adds anything, so it holds all nine nodes. Written over the history file
  // later, it brings back everything that Anna deleted.
  const std::string stale = bert.History.ToText();
  bert.History.Nodes.insert(bert.History.Nodes.end(),
                            {{2, "11:00"}, {3, "20 messages"}}); // of the day that she deletes
  ASSERT_TRUE(SaveSending(bert, ask));
  WriteFile(folder + CampaignFile::History, stale); // by a tool that brings old files
  anna.TakeOverSending();
  EXPECT_EQ(anna.History.Nodes, left);
  // Saving also applied Anna's deletions to Bert's document: the 10:00 and 8:00 sessions and the
  // line "1 left out" are gone. The day 2026-12-29 stays with him because his new session hangs
  // below it.
  EXPECT_THAT(bert.History.Nodes, ElementsAre(left[0], left[1], left[2], left[3], THistoryNode{1, "2026-12-29"},
                                              THistoryNode{2, "11:00"}, THistoryNode{3, "20 messages"}));
}

TEST_F(CampaignDocument, AFileThatCantBeWrittenIsAskedFor) {
  // The real file is moved aside and a folder takes its name, so Header.ini can't be written.
  const std::string header = folder + CampaignFile::Header, kept = disk / "kept";
  std::filesystem::rename(header, kept);
  ForcePath(header + "/x");
  const TFiles before = FilesBelow(folder);
  document.Content.SetText("new");
  ask.Answer(Modal::No);
  // A save that is given up must leave the folder exactly as it was. The changed text belongs to
  // another file than the one that failed, so that file may not have been replaced either.
  EXPECT_FALSE(document.Save(folder, ask));
  EXPECT_EQ(FilesBelow(folder), before);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("-> Header.ini|")));

  TMendingAsk mending;
  // Works just once: on a second question kept would no longer exist and rename would throw. The
  // save therefore has to succeed on the first try after the answer Yes.
  mending.Mend = [&] {
    std::filesystem::remove_all(header);
    std::filesystem::rename(kept, header);
  };
  mending.Answer(Modal::Yes);
  EXPECT_TRUE(document.Save(folder, mending));
  EXPECT_EQ(ReadFile(folder + CampaignFile::Text), "new");
}

TEST_F(CampaignDocument, FolderOfAWindowsInstallation) {
  const std::string windows = disk / "Printemps/";
  // Works on a copy, because the test saves into this folder and must not change the test data.
  CopyTree(TestData("windows/Printemps"), disk / "Printemps");
  TCampaignDocument read;
  EXPECT_TRUE(read.Load(windows)) << "paths of the other machine were mended";

  const TMessageContent &content = read.Content;
  EXPECT_EQ(content.HeaderInfos.FromName, "L'été à la boutique");
  EXPECT_EQ(content.HeaderInfos.Subject, "\"Thé vert\" : -20 % {Prénom}");
  EXPECT_FALSE(content.HeaderUse.To);
  EXPECT_THAT(content.GetText(), HasSubstr("c'est l'été"));
  EXPECT_THAT(content.GetSource(), HasSubstr("<P>Bonjour {Prénom}, c'est l'été&nbsp;!</P>"));
  const auto included = [&](const char *name) { return FileUrl(windows + "Html/Included/" + name); };
  EXPECT_THAT(content.ObjList(), UnorderedElementsAre(included("Fond.gif"), included("Logo.PNG"), included("thé.png")));
  EXPECT_THAT(content.Attachments, ElementsAre(windows + "Attached/tarifs.pdf"));
  const TTrackedLink *link = content.Links.FindId(7);
  // An assertion instead of an expectation, as the lines below dereference the pointer.
  ASSERT_TRUE(link);
  EXPECT_EQ(link->Url, "http://boutique.example/été");
  EXPECT_FALSE(link->Tracked);
  EXPECT_EQ(read.Recipients.GetCount(), 3);
  EXPECT_EQ(read.Recipients.Get(0).GetField(1), "Zoé");
  EXPECT_EQ(read.Recipients.GetFieldByContent(ContentKind::Sent), 2);
  EXPECT_EQ(read.History.Nodes.at(2).Text, "Début de session : 11:30:02");
  EXPECT_THAT(read.Preferences.GlobalVars, ElementsAre("ville=Orléans", "rayon=Thé, café"));
  EXPECT_EQ(read.Preferences.WebCopyId, "07D803050B1F") << "kept, though nobody here knows it";

  ASSERT_TRUE(read.Save(windows, ask));
  EXPECT_EQ(TIni::FromFile(windows + "Preferences.ini").ReadString("Routing", "NbBounces"), "4");
  TCampaignDocument again;
  // The mended paths have been saved, so a second opening finds nothing to mend and sees the same
  // pictures.
  EXPECT_FALSE(again.Load(windows));
  EXPECT_EQ(again.Content.ObjList(), content.ObjList());
  EXPECT_EQ(again.Recipients.Get(0).GetField(1), "Zoé");
}

TEST_F(CampaignDocument, TheMarkOfOtherEditorsIsNoPartOfTheMessage) {
  CopyTree(TestData("windows/Printemps"), disk / "Printemps");
  // The three bytes at the front are the UTF-8 byte order mark. The source has to begin with the
  // doctype, with the mark removed and the accent behind it intact.
  WriteFile(disk / "Printemps/html/content.html", "\xEF\xBB\xBF<!DOCTYPE html><p>été");
  TCampaignDocument read;
  read.Load(disk / "Printemps/");
  EXPECT_EQ(read.Content.GetSource(), "<!DOCTYPE html><p>été");
}

TEST_F(CampaignDocument, WhatTheCharsetLacksIsToldAlsoOfContentsThatAreUsed) {
  document.Content.SetProjectCharset("iso-8859-1");
  document.References.AddReference("a");
  document.References.AddReference("b");
  // The text names a, and the content of a names b, so the loss is found only by following two
  // references. While the text is just "plain", neither content is in use and nothing is reported.
  // ISO-8859-1 has é, but no curly quotes, euro sign or en dash.
  document.References.AddContentReference("a", "1", "{ref_b}", false);
  document.References.AddContentReference("b", "1", "just “10 €”", false);
  document.Content.SetText("plain");
  EXPECT_EQ(document.FindLoss(), "");
  document.Content.SetText("plain {ref_a}");
  EXPECT_EQ(document.FindLoss(), "just “10 €”");

  const std::string before(100, 'b'), behind(100, 'a');
  document.Content.SetText("plain");
  document.Content.SetSource("<p>One</p><p><font color=red>" + before + " only&nbsp;10 <b>– each</b> " + behind +
                             " z</font></p>");
  // The excerpt is cut at word boundaries: the hundred b in front and the z at the end give way to
  // dots. Tags are dropped and the entity is decoded, so a person can find the passage in the page
  // as it is displayed.
  EXPECT_EQ(document.FindLoss(), "... only 10 – each " + behind + " ...") << "not the source, and with the character";
  document.Content.SetSource("<img alt=\"10 –\">");
  // An alt text is reported by itself, whereas the title below is reported with its whole tag.
  EXPECT_EQ(document.FindLoss(), "10 –");
  document.Content.SetSource("<p title=\"10 –\">");
  EXPECT_EQ(document.FindLoss(), "<p title=\"10 –\">");
}

TEST_F(CampaignDocument, UnreadableFilesAreKept) {
  // The length is given because the content starts with a zero byte: taken as a C string it would
  // be empty.
  WriteFile(folder + CampaignFile::History, std::string_view("\0\1", 2));
  WriteFile(folder + CampaignFile::Preferences, "garbage");
  TCampaignDocument read;
  read.Load(folder);
  // Loading goes on with an empty history, while the bytes it couldn't read are set aside under
  // another name, out of reach of the next save.
  EXPECT_THAT(read.History.Nodes, IsEmpty());
  EXPECT_EQ(ReadFile(folder + "History.datas.unreadable"), std::string("\0\1", 2));
  EXPECT_EQ(ReadFile(folder + "Preferences.ini.unreadable"), "garbage");
}

TEST_F(CampaignDocument, OnlyUnusedFilesAreCleared) {
  // Each file that must stay is in use in its own way: used.png by a file URL, Comment.png inside
  // a conditional comment and in other letter case, content.png through a reference, and
  // attached.pdf as an attachment. Nothing mentions unused.png.
  for (const char *name : {"used.png", "Comment.png", "content.png", "attached.pdf", "unused.png"})
    CopyFile2Campaign(folder, name, name);
  // Names that are web addresses go to Html/Cache instead of Html/Included, so both folders have
  // one file to keep and one to clear.
  for (const char *address : {"http://x.example/used.png", "http://x.example/unused.png"})
    CopyFile2Campaign(folder, address, address);
  document.Content.SetSource("<img src='" + FileUrl(folder + "Html/Included/used.png") +
                             "'><img src=http://x.example/used.png>"
                             "<!--[if mso]><v:fill src='Html/Included/comment.png'><![endif]-->");
  document.Content.Change(
      [&](TMessageRecords &message) { message.Attachments = {folder + "Html/Included/attached.pdf"}; });
  document.References.AddReference("r");
  document.References.AddContentReference("r", "c", "<img src=content.png>", false);
  ASSERT_TRUE(document.Save(folder, ask));
  document.ClearUnusedFromHtmlCacheIncluded(folder);
  std::vector<std::string> left;
  for (const auto &[name, content] : FilesBelow(folder + "Html")) left.push_back(name);
  EXPECT_THAT(left,
              UnorderedElementsAre("Content.html", "Included.ini", "Included/used.png", "Included/Comment.png",
                                   "Included/content.png", "Included/attached.pdf", "Cache/http___x.example_used.png"));
}

TEST_F(CampaignDocument, WhoWasReached) {
  // With no recipients the answer is false, although "all of none" could be taken as true.
  EXPECT_FALSE(document.AllDestHaveReceived());
  AddRecipients();
  const struct {
    const char *value;
    bool sent;
  } cases[] = {{"0", false}, {"False", false}, {"oui", true}, {"3", true}};
  for (const auto &[value, sent] : cases) {
    // The first recipient is already marked, so this one decides. An unknown word such as "oui"
    // counts as reached, and "0" and "False" don't.
    document.Recipients.Get(1).SetField(1, value);
    EXPECT_EQ(document.AllDestHaveReceived(), sent) << value;
  }
}

/// The service had been silent once, and people could only unsubscribe by a mail.
TEST_F(CampaignDocument, TheNextLetterIsUnsubscribedFromByItsPageAgain) {
  const std::string mail = MailToUnsubscribe("shop@x.example");
  // If tracking was off just for now, ForgetSending turns the mail address back into the
  // placeholder, in the page and in the text. Otherwise the address stays. SetBoth restores the
  // content on each pass, as the first one has replaced it.
  for (const bool wasForNow : {true, false}) {
    document.Content.SetBoth("<a href=\"" + mail + "\">Bye</a>", "Bye: " + mail);
    document.Preferences.Tracking.IsOffForNow = wasForNow;
    document.ForgetSending();
    EXPECT_EQ(document.Content.GetSource().find(UnsubscribePlaceholder) != std::string::npos, wasForNow);
    EXPECT_EQ(document.Content.GetText().find(UnsubscribePlaceholder) != std::string::npos, wasForNow);
  }
}

TEST_F(CampaignDocument, ForgettingLeavesNobodyMarkedAsReached) {
  AddRecipients();
  document.Recipients.InsertColumn(-1, FieldType::Bool, ContentKind::TrackedLink, "0");
  document.Recipients.Get(0).SetField(2, "True");
  document.Preferences.SendCount = 1;
  document.Preferences.Tracking.Id = "77";
  document.History.Nodes = {{0, "Envois"}};
  // Setting the source twice gives the document an address that its page no longer has. After
  // forgetting, just the address still in the page may be listed beside the entry "-1".
  document.Content.SetSource("<a href='http://shop.example/former'>x</a> <a href='http://shop.example/now'>x</a>");
  document.Content.SetSource("<a href='http://shop.example/now'>x</a>");
  document.Content.Change([](TMessageRecords &message) {
    // Five hits on each link, so that the zeros expected below prove a reset.
    for (const TTrackedLink &link : message.Links.Items()) message.Links.SetHits(link.LinkId, 5);
    message.Links.UntrackAllBut({}); // by its owner, though it is in the page
  });
  document.ForgetSending();
  // The address and both columns stay, but the marks for sent and for the clicked link are
  // emptied.
  EXPECT_EQ(document.Recipients.Get(0).Getline(), "a@x.example\t\t");
  std::vector<std::string> links;
  for (const TTrackedLink &link : document.Content.Links.Items())
    links.push_back(link.Url + " " + std::to_string(link.Hits));
  EXPECT_THAT(links, ElementsAre("-1 0", "http://shop.example/now 0"));
  EXPECT_EQ(document.Preferences.SendCount, 0);
  EXPECT_EQ(document.Preferences.Tracking.Id, "");
  EXPECT_THAT(document.History.Nodes, IsEmpty());
}

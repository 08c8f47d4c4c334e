/*
 * Checks who is blocked, bounced or complained about, using real list files in a temporary folder.
 * Tests write lists, mails or campaigns there, call CreateRowlists as a send does, and compare the
 * look-ups with what the person was asked. Questions go to a scripted ask: answers are queued
 * before the call that needs them, and the texts are read from Asked or Ticks afterwards. Helpers
 * such as ChangeList and AddToBlacklist write straight to disk, so editors that are already loaded
 * see their changes after a reload. The tests of SeenPeople need no fixture: they pass two
 * successive lists to MeetPeople with one memory and look at whom it finds alike.
 */
#include "deliverability/Blacklists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/SeenPeople.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/ListImport.h"
#include "recipients/ListRefresh.h"
#include "recipients/PastedRows.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include <QCoreApplication>
#include <gmock/gmock.h>
#include <span>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Members are built in the order in which they are declared and destroyed in reverse, and each
// later one refers to earlier ones: settings lies on disk, session needs settings and ask,
// recipients and lists need the session. Moving a member up or down breaks that chain.
class Blacklists : public testing::Test {
protected:
  // Runs after all members exist, so lists has been built before the folder of the lists is set.
  // That works because the folder is looked up in the session when lists are loaded. The language
  // is loaded as well, since tests compare display names such as "Blocked addresses". The folder
  // of the lists isn't made here, only the one for data.
  Blacklists() {
    SetLanguage("us");
    LoadLanguage();
    session.Folders.Blacklists = disk / "lists/";
    ForcePath(disk / "data/");
    // The table of causes has to lie in the data folder before bounces are read. It ties code 552
    // to rc_MailboxFull and 550 to rc_NoMailbox. The tests on expired bounces and on exports
    // depend on the first of them; a code without a row here, such as 999, is exported as "Other
    // reasons".
    WriteFile(disk / "data/BouncesDef.dat",
              "[Causes]\r\n0=rc_MailboxFull¤soft¤552¤cfg\r\n1=rc_NoMailbox¤hard¤550¤ncfg\r\n");
    folder = session.Folders.Blacklists;
  }
  // Writes the data folder into the settings and hands the same object back, so that the call fits
  // into the initialiser of session. The session thus never sees settings without that path.
  static TSettings &WithDataFolder(TSettings &settings, const std::string &folder) {
    settings.Write("\\Paths", "AppData", folder);
    return settings;
  }
  /// A campaign whose settings have this text, opened.
  void Open(const std::string &preferences = "") {
    // Every call uses this one folder, and the argument is the whole text of Preferences.ini, not
    // a name. After Open("Next") the campaign therefore lies where the former one lay, and what is
    // remembered by folder can look like the same campaign's.
    const std::string campaign = disk / "Spring/";
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = campaign;
    // SaveNew goes first because it writes the campaign's files; the wanted preferences then
    // replace what it wrote, and Load reads the result back. In another order the text of the test
    // would be overwritten or never read.
    document.SaveNew();
    if (!preferences.empty()) WriteFile(campaign + "Preferences.ini", preferences);
    document.Load(campaign);
    session.Campaign.Open(std::move(document), false);
  }
  // Gives one string for each list of the pool, in the pool's order: "+" for a ticked list or "-"
  // for another one, then its display name. A ticked default list of addresses reads "+Blocked
  // addresses". One comparison thus covers which lists are there, their order and their ticks.
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const TDataItem &item : lists.Pool.Items())
      names.push_back((lists.Pool.ListsAlreadySelected(item) ? "+" : "-") + item.DisplayName());
    return names;
  }
  // Looks the list up by its full path. If the index is negative, the cast makes it huge and at()
  // throws, so a wrong name ends the test instead of reading outside the items. The result refers
  // into the pool, hence the tests ask for it anew after each change.
  const TDataItem &Item(const std::string &name) const {
    return lists.Pool.Items().at(static_cast<size_t>(lists.Pool.IndexOf(folder + name)));
  }
  // Adds one row to the file of bounces, with tabs between address, campaign or source, code and
  // date. The comma expression adds the row and then returns true, as the other callbacks of
  // ChangeList here do. An editor that is already loaded doesn't know the row before Reload or
  // Load.
  void Bounce(const std::string &line) {
    ChangeList(folder + ListName::Bounces, [&](TDataList &rows) { return rows.AddLine(line), true; });
  }

  // QCoreApplication keeps a reference to argc for its whole life, so argc is a member declared
  // before it and not a temporary. The application itself is needed because some notices wait in
  // the event queue until processEvents runs.
  int argc = 0;
  QCoreApplication application{argc, nullptr};
  TTemporaryFolder disk;
  std::string folder;
  TSettings settings{disk / "settings.ini"};
  TScriptedAsk ask;
  TSession session{WithDataFolder(settings, disk / "data/"), ask};
  TRecipients recipients{session.Campaign, ask};
  TBlacklists lists{session, recipients};
};

// Preferences without a section on lists lead to both default lists being ticked. This isn't an
// edit, so the campaign stays clean in the sense of IsDirty, yet the next save writes the choice
// down: bare file names, numbered from 0, domains before addresses.
TEST_F(Blacklists, ACampaignWithoutListsMindsThoseThatEverybodyHas) {
  Open();
  EXPECT_THAT(Names(), ElementsAre("+Blocked addresses", "+Blocked domains"));
  EXPECT_FALSE(session.Campaign.IsDirty());
  ASSERT_TRUE(session.Campaign.Save(session.Campaign.Folder, ask));
  const TIni ini = TIni::FromFile(session.Campaign.Folder + "Preferences.ini");
  EXPECT_THAT(ini.Lines("Blacklists"), ElementsAre("0=DefaultDomains.dbd", "1=DefaultEmails.dbe"));
}

TEST_F(Blacklists, WhoIsDeletedAndNeverWrittenToIsBlockedInOtherCampaigns) {
  Open();
  recipients.ImportText("Email\nann@x.example\nbob@x.example\n");
  // Abort is one of the buttons of the question here and doesn't stop the deletion: the row goes,
  // and its address is blocked as well. That is how Ann is found by the campaign opened next,
  // while Bob, who stayed in the list, is free.
  ask.Answer(Modal::Abort);
  EXPECT_TRUE(recipients.DeleteRows({recipients.List().Get(0)}, TRecipients::Asking::Always));
  EXPECT_EQ(recipients.List().GetCount(), 1);
  Open(); // another one
  const auto blocked = lists.CreateRowlists(true).Lists;
  // The list was imported with a small "a" and is asked with a capital one, so this also pins that
  // look-ups ignore case.
  EXPECT_TRUE(blocked->IsInBlackList("Ann@x.example"));
  EXPECT_FALSE(blocked->IsInBlackList("bob@x.example"));
}

TEST_F(Blacklists, CountsPeopleWhoseMailCameBackFromThisCampaign) {
  // The campaign is known by three marks: C1 in rows of the platform, K7 as the key of its current
  // message, and K5 and others as keys of former ones. The time at which the send began serves for
  // collected bounces that carry no key.
  Open("[Others]\r\nVersion=3\r\nCampaignID=C1\r\nStartSendCmp=202608031000\r\n[Tracking]\r\nIDCMP=K7\r\nFormerIDs=K5 "
       "12 3\r\n");
  TCampaign &campaign = session.Campaign;
  TDataList &people = campaign.Recipients;
  for (const auto &[kind, name] :
       {std::pair(ContentKind::Email, "Email"), {ContentKind::Sent, "Sent"}, {ContentKind::Md5, "MD5"}})
    people.InsertColumn(-1, FieldType::Str, kind, name);
  for (const char *name : {"a", "b", "c", "d", "e", "f", "g"}) {
    const std::string address = std::string(name) + "@x.example";
    // The third column gets the key of the address. It lets ShowFates notice later that a row has
    // another address than the one the message went to.
    people.AddLine(address + "\t\t" + KeyOfAddress(address, people));
  }
  // Puts each row into the sent state before the fates are worked out. Somebody of whom nothing
  // else is known, such as g, ends as "1" in the comparisons below.
  campaign.Reached.RazSent(people, true);
  lists.Load();
  // The total is 3: a and b have rows of C1, and e came back two days after the send began. a
  // counts once in spite of two rows. c belongs to the former key K5, d to K8, f came back a month
  // later, and the stranger isn't a recipient. The platform's share is 2, from the C1 rows of a
  // and b.
  for (const char *line : {"a@x.example\t¤POP¤K7\t\t20261231", // whenever it was collected
                           "a@x.example\tC1\t550\t20260803", "b@x.example\tC1\t550\t20260803",
                           "c@x.example\t¤EML¤K5\t\t20260803", // the message before this one
                           "d@x.example\t¤POP¤K8\t\t20260803", // another campaign of that morning
                           "e@x.example\t¤POP¤\t\t20260805",   // nobody knows of which
                           "f@x.example\t¤POP¤\t\t20260905", "stranger@x.example\t¤POP¤K7\t\t20260803"})
    Bounce(line);
  lists.Reload(lists.Bounces);
  EXPECT_EQ(lists.GetCampaignNPAICount().All, 3);
  EXPECT_EQ(lists.GetCampaignNPAICount().ByPlatform, 2);
  // Replaces the collected rows in the file by one for g with key K9, which is another campaign.
  // The rows of a and e that were counted may be gone now, but the total has to stay 3, and g must
  // not raise it.
  AddMailedBounces(folder, {{"g@x.example", "K9", "20260901"}}, ListSource::Pop, ReplacedBounces::Collected);
  lists.Reload(lists.Bounces);
  EXPECT_EQ(lists.GetCampaignNPAICount().All, 3) << "a report keeps what it counted";
  EXPECT_FALSE(lists.HearsOfComplaints());
  // The list of complaints follows the same rule on keys: a has K7 and counts, b has K8 and
  // doesn't. HearsOfComplaints turns true only once there is something in that list, which is why
  // it is checked before and after.
  ChangeList(folder + ListName::Abuses, [&](TDataList &rows) {
    for (const char *line : {"a@x.example\t¤POP¤K7\t\t20260803", "b@x.example\t¤POP¤K8\t\t20260803"})
      rows.AddLine(line);
    return true;
  });
  lists.Reload(lists.Abuses);
  EXPECT_TRUE(lists.HearsOfComplaints());
  EXPECT_EQ(lists.GetCampaignAbusesCount().All, 1);

  const int sent = people.GetFieldByContent(ContentKind::Sent);
  people.Get(3).SetField(sent, "2"); // as earlier versions marked him
  // Works the fates out anew and joins the states of all rows to one string, with "-" for an empty
  // field. Position matters: the first character is a, the last one g.
  const auto shown = [&] {
    lists.ShowFates();
    std::string states;
    for (const TRow row : people.Rows()) states += row.IsEmptyField(sent) ? "-" : std::string(row.GetField(sent));
    return states;
  };
  // "3" is a complaint, "2" a bounce and "1" sent. a has both a bounce and a complaint, and the
  // complaint wins. b and e came back. d was set to "2" by hand just above and returns to "1",
  // because his only bounce belongs to K8.
  EXPECT_EQ(shown(), "3211211") << "the list of recipients says the same";

  const auto bounce = [](const TRow &row) { return row.GetField(0) == "b@x.example"; };
  ASSERT_EQ(lists.Bounces.Edited.DeleteAll(bounce), 1);
  // Question::None saves without asking. The bounce of b has to be gone from the file and the
  // editor before the fates are shown again; his state then becomes empty, so that the next send
  // includes him.
  ASSERT_EQ(lists.DirtyWork(lists.Bounces, TBlacklists::Question::None), TBlacklists::Outcome::Saved);
  EXPECT_EQ(shown(), "3-11211") << "he hasn't got the message, and may have it";
  campaign.Reached.SetState(people.Get(1), SentState::Sent);
  EXPECT_EQ(shown(), "3111211") << "he has it now";
  people.Get(4).SetField(0, "e@new.example"); // his row came back with it, and the key of the former one
  EXPECT_EQ(shown(), "3111-11") << "nothing has been sent there";
}

TEST_F(Blacklists, WhoSaysNoToOneIsBlockedForAllWhoShareTheCampaigns) {
  // One colleague on a computer of his own: own data folder, settings, answers and lists. Only the
  // folder of the campaigns is common to several of them, so whatever one learns about another's
  // lists must come by way of that folder.
  struct TColleague {
    TColleague(const std::string &home, const std::string &campaigns) : settings(home + "settings.ini") {
      ForcePath(home);
      settings.Write("\\Paths", "AppData", home);
      // The optionals allow the home folder and the path in the settings to be made first, and the
      // campaigns' folder to be set before recipients and lists exist. They are filled in this
      // order because the later two hold references to the session.
      session.emplace(settings, ask);
      session->Folders.Campaigns = campaigns;
      recipients.emplace(session->Campaign, ask);
      lists.emplace(*session, *recipients);
    }
    bool Blocks(const char *address) { return lists->CreateRowlists(true).Lists->IsInBlackList(address); }
    TSettings settings;
    TScriptedAsk ask;
    std::optional<TSession> session;
    std::optional<TRecipients> recipients;
    std::optional<TBlacklists> lists;
  };
  // This is the folder a session uses when nobody has chosen one. It doesn't come from the
  // temporary folder, so nothing removes it by itself; the last line of the test does. Ann's first
  // entry lies there before she exists.
  const std::string campaigns = disk / "share/", usual = TFolders::Defaults().Blacklists;
  ForcePath(campaigns);
  AddToBlacklist(usual + ListName::DefaultEmails, {"ann@said.example"});
  TColleague ann(disk / "ann/", campaigns);
  ann.ask.Answer(Modal::Cancel);
  // Cancelling leaves the question open and ends the call with EAbort. The same question therefore
  // comes again at the next call, and the two questions counted below are the cancelled one and
  // the one answered with yes. Nobody is looked up on the strength of an unanswered question.
  EXPECT_THROW(ann.Blocks("ann@said.example"), EAbort) << "nobody has said whether there are colleagues";
  ann.ask.Answer(Modal::Yes);
  EXPECT_TRUE(ann.Blocks("ann@said.example"));
  ASSERT_EQ(ann.ask.Asked.size(), 2u);

  TColleague bob(disk / "bob/", campaigns);
  // Bob brings lists of his own, unlike Ann, who had the usual folder. After his yes the entries
  // of both are joined: he finds Ann's address, and she finds his without being asked once more.
  bob.session->Folders.Blacklists = disk / "bob/lists/";
  AddToBlacklist(disk / "bob/lists/" + ListName::DefaultEmails, {"bob@said.example"});
  bob.ask.Answer(Modal::Yes); // the folder may be a stranger's, who would read his lists
  EXPECT_TRUE(bob.Blocks("ann@said.example"));
  EXPECT_THAT(bob.ask.Asked, ElementsAre(HasSubstr("olleagues"), HasSubstr("everybody")));
  EXPECT_TRUE(ann.Blocks("bob@said.example"));

  // By now the session of each of them points to the common lists. Taking an address off there
  // frees it for both, so the joining isn't repeated from Bob's former folder, where his address
  // still stands.
  RemoveFromList(ann.session->Folders.Blacklists + ListName::DefaultEmails, {"bob@said.example"}); // as he has asked
  EXPECT_FALSE(bob.Blocks("bob@said.example"));
  EXPECT_FALSE(ann.Blocks("bob@said.example"));

  // Ann chooses a folder that everybody sees.
  const std::string seen = disk / "Lists/";
  // The common lists are copied to the new folder before Ann switches to it. Loading them tells
  // the others where to look: Gus, who starts afterwards with the usual folder, is asked about
  // exactly this place and finds Fay, who was added only there.
  std::filesystem::copy(campaigns + ListsOfCampaigns, seen);
  ann.session->Folders.Blacklists = seen;
  ann.lists->Load();
  EXPECT_TRUE(ann.Blocks("ann@said.example"));
  AddToBlacklist(seen + ListName::DefaultEmails, {"fay@said.example"});
  TColleague gus(disk / "gus/", campaigns);
  gus.ask.Answer(Modal::Yes);
  EXPECT_TRUE(gus.Blocks("fay@said.example"));
  EXPECT_THAT(gus.ask.Asked, ElementsAre(HasSubstr(seen), HasSubstr("everybody")));

  // And another one next year. Gus has only followed her.
  const std::string latest = disk / "Latest/", key = CompanyKey(seen);
  ann.session->Folders.Blacklists = latest;
  ann.lists->Load();
  ann.ask.Answer(Modal::Yes);
  EXPECT_TRUE(ann.Blocks("fay@said.example")) << testing::PrintToString(ann.ask.Asked);
  EXPECT_EQ(CompanyKeys(latest).back(), key) << "by which people answer to earlier messages";
  AddToBlacklist(latest + ListName::DefaultEmails, {"hal@said.example"});
  // Gus followed Ann to the former folder without choosing it himself. His questions are cleared
  // first, so that the comparison below shows only those about the latest folder. Hal, who stands
  // only there, proves that he has gone along.
  gus.ask.Asked.clear();
  gus.ask.Answer(Modal::Yes);
  EXPECT_TRUE(gus.Blocks("hal@said.example"));
  EXPECT_THAT(gus.ask.Asked, ElementsAre(HasSubstr(latest), HasSubstr("everybody")));

  const std::string others = disk / "other/Campaigns/", chosen = disk / "other/Lists/";
  ForcePath(others);
  AddToBlacklist(chosen + ListName::DefaultEmails, {"cleo@said.example"});
  TColleague cleo(disk / "cleo/", others), dan(disk / "dan/", others);
  cleo.session->Folders.Blacklists = chosen;
  // Filling the pool is enough to leave word of Cleo's folder beside the campaigns. She has chosen
  // it herself and is asked nothing, while Dan, who knows only the campaigns, is asked about it
  // and then finds her entry.
  cleo.lists->Pool.InitPool();
  EXPECT_TRUE(cleo.Blocks("cleo@said.example"));
  EXPECT_THAT(cleo.ask.Asked, IsEmpty());
  dan.ask.Answer(Modal::Yes);
  EXPECT_TRUE(dan.Blocks("cleo@said.example")) << "he has only been told where the campaigns are";
  EXPECT_THAT(dan.ask.Asked, ElementsAre(HasSubstr(chosen), HasSubstr("everybody")));

  const std::string away = disk / "away/";
  std::filesystem::rename(chosen, away); // a share of its own, which isn't here
  TColleague eve(disk / "eve/", others);
  eve.ask.Answer(Modal::Cancel);
  // The folder that Dan was told of can't be reached now. Eve's cancel leads to an answer with an
  // error text here, and she was asked once, about that very folder. Going on with other lists
  // unasked would free the people in it.
  EXPECT_NE(eve.lists->CreateRowlists(true).Error, "");
  EXPECT_THAT(eve.ask.Asked, ElementsAre(HasSubstr(chosen)));
  std::filesystem::rename(away, chosen);
  // An empty list now lies beside the campaigns, and Eve's session and settings both point to it.
  // The yes still has to lead her to the chosen folder, where Cleo's entry stands; the empty file
  // must not pass for the common list.
  WriteFile(others + ListsOfCampaigns + ListName::DefaultEmails, ""); // as somebody has made it who didn't reach them
  eve.session->Folders.Blacklists = others + ListsOfCampaigns;
  eve.session->Settings.Write("\\Blacklists", "Held", others + ListsOfCampaigns);
  eve.ask.Answer(Modal::Yes);
  EXPECT_TRUE(eve.Blocks("cleo@said.example"));
  DelTree(usual);
}

TEST_F(Blacklists, ForeignNamesAreNoListsAndGoneOnesAreNamed) {
  AddToBlacklist(folder + "Mine.dbe", {"a@x"});
  // Four names, four cases: a path that leaves the folder is dropped without a word, MINE.dbe
  // finds Mine.dbe whatever its case, Lost.dbe is told to the person, and the second mention of
  // Mine adds nothing. The domains are ticked although no list of that kind is named.
  Open("[Others]\r\nVersion=3\r\n[Blacklists]\r\n0=../../secret.dbe\r\n1=MINE.dbe\r\n2=Lost.dbe\r\n3=Mine.dbe\r\n");
  EXPECT_THAT(Names(), ElementsAre("-Blocked addresses", "+Blocked domains", "+Mine"));
  // The notice about lists that are gone waits in the event queue, so that opening a campaign
  // isn't held up by it. Without this call Asked would still be empty.
  QCoreApplication::processEvents();
  ASSERT_EQ(ask.Asked.size(), 1u);
  EXPECT_THAT(ask.Asked[0], HasSubstr("Lost"));
  EXPECT_THAT(ask.Asked[0], Not(HasSubstr("secret")));
}

/// Its name may stand in a campaign that was saved while it was there.
TEST_F(Blacklists, ACopyOfASyncToolIsTakenAndTold) {
  Open();
  // The part in brackets is what tools that synchronise folders add when two computers change one
  // file. What stands in front of it names the list that the entries belong to.
  const char *copy = "DefaultEmails (conflicted copy).dbe";
  WriteFile(folder + copy, "Email\r\na@x.example\r\nb@x.example\r\n");
  // Building the look-ups joins the copy to its list and deletes it, so that its entries aren't
  // lost and aren't joined twice. The person hears of it afterwards through the event queue, with
  // the list's display name and the number of entries.
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("a@x.example"));
  EXPECT_FALSE(FileExists(folder + copy));
  QCoreApplication::processEvents();
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("Blocked addresses"), HasSubstr("2 entries"))));
  AddToBlacklist(folder + "Mine.dbe", {"a@x"});
  // The campaign names a copy that isn't in the folder. Its name is led back to Mine.dbe, which is
  // ticked in its place, so no list counts as lost.
  Open("[Others]\r\nVersion=3\r\n[Blacklists]\r\n0=Mine (conflicted copy).dbe\r\n");
  EXPECT_THAT(Names(), ElementsAre("-Blocked addresses", "+Blocked domains", "+Mine"));
}

TEST_F(Blacklists, WhoSaidNoHereGetsNoCampaignMadeElsewhere) {
  AddToBlacklist(folder + ListName::DefaultEmails, {"no@x.example"});
  Open("[Others]\r\nVersion=3\r\n[Blacklists]\r\n0=Theirs.dbe\r\n1=DefaultDomains.dbd\r\n");
  EXPECT_THAT(Names(), ElementsAre("+Blocked addresses", "+Blocked domains"));
  QCoreApplication::processEvents();
}

TEST_F(Blacklists, ListsThatAreGoneAreNotReplacedByEmptyOnesUnasked) {
  AddToBlacklist(folder + "Mine.dbe", {"a@x.example"});
  Open();
  const std::string away = disk / "away/";
  std::filesystem::rename(folder, away);
  // An empty folder where the lists were looks like a drive that isn't connected or a folder that
  // was emptied. The program must neither take it for "nobody is blocked" nor fill it with new
  // files, which the check for emptiness below makes sure of.
  ForcePath(folder);
  Open();
  ask.Answer(Modal::No);
  QCoreApplication::processEvents();
  EXPECT_THAT(ask.Asked.back(), HasSubstr(folder));
  ask.Answer(Modal::No);
  EXPECT_NE(lists.CreateRowlists(true).Error, "") << "nobody is written to";
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::filesystem::remove(folder);
  std::filesystem::rename(away, folder);
  // Once the folder is back, CheckFiles finds the lists again without a question. Mine is there
  // but not ticked, as before it went away.
  lists.CheckFiles();
  EXPECT_THAT(Names(), ElementsAre("+Blocked addresses", "+Blocked domains", "-Mine"));
  std::filesystem::rename(folder, away);
  // Only a yes begins with empty lists. From then on there is no error, and Mine, which lay in the
  // folder that went away, is no longer in the pool.
  ask.Answer(Modal::Yes);
  EXPECT_EQ(lists.CreateRowlists(true).Error, "");
  EXPECT_THAT(Names(), ElementsAre("+Blocked addresses", "+Blocked domains"));
}

TEST_F(Blacklists, AnotherFolderFreesNobodyWithoutAWord) {
  Open();
  lists.Load();
  AddToBlacklist(folder + "DefaultEmails.dbe", {"ann@x.example"}); // the first one ever, blocked in this session
  Bounce("lost@x.example\t\t\t20240101");
  const std::string other = disk / "other/";
  ForcePath(other);
  WriteFile(other + "DefaultEmails.dbe", ""); // an empty list is one
  AddToBlacklist(other + "DefaultEmails.dbe", {"bob@x.example"});
  // Who said no to which message is kept beside the lists as well. When the lists are joined these
  // notes have to come along, or Ann would be blocked in the new folder without its being known
  // that K7 was told so.
  KeepSaidNoTo(folder, "K7", {"ann@x.example"});
  KeepSaidNoTo(other, "K8", {"bob@x.example"});
  // The two files share a row that begins with "*" and differ in the row of their own key. After
  // the joining the new folder keeps its own "*" row, with 12 and not 15, and gets the row of K7
  // below the one of K8.
  WriteFile(folder + BesideLists::SentMessages, "*\t15\t1\t\t\r\nK7\t9\t1\t3\t\r\n");
  WriteFile(other + BesideLists::SentMessages, "*\t12\t1\t\t\r\nK8\t9\t1\t3\t\r\n");
  session.Folders.Blacklists = other;
  ask.Answer(TAnswer{.closed = true});
  EXPECT_NE(lists.CreateRowlists(true).Error, "") << "first it must be clear who is blocked";
  // The number is 2 because Ann's entry and the bounce of lost@ are missing in the other folder.
  // Closing the question gives an error and changes nothing, so the next call can ask again.
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(folder), HasSubstr(other), HasSubstr(": 2.")));
  ask.Answer(Modal::Yes);
  const auto answer = lists.CreateRowlists(true);
  EXPECT_EQ(answer.Error, "");
  EXPECT_TRUE(answer.Lists->IsInBlackList("ann@x.example"));
  EXPECT_TRUE(answer.Lists->IsInBlackList("bob@x.example"));
  EXPECT_TRUE(answer.Lists->IsInBounceList("lost@x.example"));
  EXPECT_THAT(TAskedPeople(other).ToldTo("ann@x.example"), ElementsAre("K7"));
  EXPECT_THAT(TAskedPeople(other).ToldTo("bob@x.example"), ElementsAre("K8"));
  EXPECT_EQ(ReadFile(other + BesideLists::SentMessages), "*\t12\t1\t\t\r\nK8\t9\t1\t3\t\r\nK7\t9\t1\t3\t\r\n");
  const size_t asked = ask.Asked.size();
  session.Folders.Blacklists = folder;
  // On the way back only Bob is missing, hence ": 1.": the other folder has got Ann and lost@ in
  // the meantime. The no means that he isn't carried over, and it is remembered, so neither the
  // look-ups nor the event queue ask a second time.
  ask.Answer(Modal::No);
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("bob@x.example"));
  EXPECT_THAT(ask.Asked.back(), HasSubstr(": 1."));
  QCoreApplication::processEvents();
  EXPECT_EQ(ask.Asked.size(), asked + 1) << "asked once";
}

TEST_F(Blacklists, WhoIsBlockedInANewFolderIsBlockedThere) {
  AddToBlacklist(folder + ListName::DefaultEmails, {"ann@x.example"});
  Open();
  lists.Load();
  // The editor is loaded from the first folder. After the switch it must show the list of the new
  // one; otherwise an entry typed now would be saved where no send looks for it.
  EXPECT_EQ(FolderOf(lists.Blacklist.Edited.Path()), folder);
  const std::string empty = disk / "empty/";
  ForcePath(empty);
  session.Folders.Blacklists = empty;
  ask.Answer(Modal::Yes); // begin with empty lists
  lists.Load();
  EXPECT_EQ(lists.CreateRowlists(true).Error, "");
  EXPECT_EQ(FolderOf(lists.Blacklist.Edited.Path()), empty);
}

TEST_F(Blacklists, AnOlderFileThatComesBackFreesNobodyUnasked) {
  const std::string path = folder + ListName::DefaultEmails;
  AddToBlacklist(path, {"ann@x.example"});
  Open();
  const std::string older = ReadFile(path);
  AddToBlacklist(path, {"bob@x.example", "carl@x.example"}); // by a colleague; nothing is sent meanwhile
  // The program keeps notes of its own on who is blocked, as text files in the data folder. They
  // are what an older list is compared with, and this looks through all of them for one address.
  const auto isNoted = [&](const char *address) {
    for (const std::string &file : GetFiles(disk / "data/Blocked/", "*.txt"))
      if (ReadFile(file).find(address) != std::string::npos) return true;
    return false;
  };
  // The note is written in the background after the file has changed. The test has to wait for it:
  // if the older file came back before, nothing would show that Bob and Carl were ever in the
  // list.
  ASSERT_TRUE(WaitUntil([&] { return isNoted("carl@x.example"); }));
  WriteFile(path, older);
  ask.Answer(TAnswer{.closed = true});
  EXPECT_THROW(lists.CreateRowlists(true), EAbort) << "first it must be clear who is blocked";
  // Ann stands in the older file too, so only the two who are missing are counted and named.
  // Closing the question ends the send with EAbort and leaves the matter open; the yes afterwards
  // puts them back.
  EXPECT_THAT(ask.Asked.back(), HasSubstr(": 2\r\nbob@x.example\r\ncarl@x.example"));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("carl@x.example"));

  WriteFile(path, older);
  // With a no the older file holds, and the note must forget Bob and Carl. Ann is then removed by
  // RemoveFromList, which is the act of a person and not a file coming back, so the number of
  // questions stays the same.
  ask.Answer(Modal::No);
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("carl@x.example"));
  const size_t asked = ask.Asked.size();
  RemoveFromList(path, {"ann@x.example"});
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("ann@x.example"));
  EXPECT_EQ(ask.Asked.size(), asked) << "neither again nor about whom a person has taken off";

  AddToBlacklist(path, {"dora@x.example"});
  ASSERT_TRUE(WaitUntil([&] { return isNoted("dora@x.example"); }));
  WriteFile(path, older);
  // Nothing but the change of the file sets this off: no send and no question. Dora is written
  // back into the list itself, because other computers read that file and know nothing of the
  // notes here.
  EXPECT_TRUE(WaitUntil([&] { return ReadFile(path).find("dora@x.example") != std::string::npos; }))
      << "a colleague may send just now";
}

TEST_F(Blacklists, DoubtsAreSettledBeforeASend) {
  Open();
  lists.Load();
  session.Campaign.Recipients.LoadFromText("Email\r\nbob@x.example\r\n");
  // Ann is in doubt and needs an answer. Bob is known by the key of his address alone, without a
  // doubt, and can be entered only because a recipient has an address with that key.
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    people = {{"ann@x.example", ListName::DefaultEmails, TClaim::Doubtful},
              {lowercaseStringToMd5("bob@x.example"), ListName::DefaultEmails}};
  });
  ask.Answer(TAnswer{.closed = true});
  EXPECT_THROW(lists.CreateRowlists(true), EAbort) << "the send ends, and nobody is told of a failure";
  EXPECT_THAT(ask.Asked.back(), HasSubstr("ann@x.example"));
  ask.Answer(Modal::No);
  const auto answer = lists.CreateRowlists(true);
  EXPECT_EQ(answer.Error, "");
  EXPECT_FALSE(answer.Lists->IsInBlackList("ann@x.example"));
  EXPECT_TRUE(answer.Lists->IsInBlackList("bob@x.example"));
  // The one row is Bob: his key has been turned into the address from the recipients and written
  // to the list, and the editor shows it. Ann's no left no row behind.
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 1) << "and he can be seen in the list";
}

TEST_F(Blacklists, WhatWasTypedBeforeAPowerCutIsAskedAbout) {
  lists.Load();
  // An entry that was typed but not saved is lost for the file when the power goes. It has to be
  // noted for each of the three lists, and the name of the list goes into the address so that the
  // rounds can't be taken for each other.
  for (TBlacklists::TList *list : {&lists.Blacklist, &lists.Abuses, &lists.Bounces}) {
    SCOPED_TRACE(list->Name);
    const auto type = [&](const TRow &row, const std::string &address) {
      list->Edited.SetEntry(row, address);
      // Typing is noted in the background, so each entry is waited for before the test goes on.
      // Only then does the start with new lists stand for a start after a power cut.
      EXPECT_TRUE(WaitUntil([&] {
        for (const std::string &file : GetFiles(disk / "data/Blocked/", "*"))
          if (ReadFile(file).find(address) != std::string::npos) return true;
        return false;
      })) << address;
    };
    const std::string address = "blocked@" + LowerText(list->Name) + ".example";
    const auto asked = [&] { // after the next start
      // A second object plays the program after its next start. It gets the same session, but none
      // of the unsaved rows in the editor of the first one, so what it knows comes from disk.
      TBlacklists next{session, recipients};
      ask.Asked.clear();
      const auto people = next.CreateRowlists(true).Lists;
      EXPECT_TRUE(people->IsInBlackList(address) || people->IsInAbusesList(address) || people->IsInBounceList(address));
      return ask.Asked;
    };
    const TRow row = list->Edited.Insert();
    type(row, address);
    ask.Answer(Modal::Yes);
    EXPECT_THAT(asked(), ElementsAre(HasSubstr(address)));

    // The row is typed over twice and then saved. Once the list is on disk no note may be left,
    // neither of the final address nor of the wrong one in between, or the next start would ask
    // about somebody who was never meant.
    type(row, "wrong@x.example");
    type(row, "right@x.example");
    ASSERT_EQ(lists.DirtyWork(*list, TBlacklists::Question::None), TBlacklists::Outcome::Saved);
    EXPECT_THAT(asked(), IsEmpty());
  }
}

/// One wants no more, another one orders candles, and anybody can write in the names of many.
TEST_F(Blacklists, WhoeverPerhapsWantsNoMoreIsReadAndAnsweredByHimself) {
  Open();
  lists.Load();
  const auto add = [](TUnsettledPeople &people, const std::string &who, TClaim claim, const std::string &writer,
                      const std::string &words, const std::string &reader = "") {
    // Each mail is entered for two lists, with the same message and the same words. The question
    // must show it as one row nevertheless, and one answer has to settle both entries.
    for (const char *list : {ListName::DefaultEmails, "Other.dbe"})
      people.push_back({who, list, claim, writer + " " + words, words, reader});
  };
  ChangeUnsettled(folder, [&](TUnsettledPeople &people) {
    add(people, "twice@x.example", TClaim::Answered, "twice@x.example", "Please don't send the parcel before Monday");
    add(people, "twice@x.example", TClaim::Answered, "twice@x.example",
        "I really do not want any more of these newsletters");
    add(people, "sure@x.example", TClaim::Answered, "sure@x.example", "Please unsubscribe me from the newsletter. Ann");
    add(people, "forged@x.example", TClaim::Perhaps, "forged@x.example", "Please unsubscribe me from the newsletter.",
        "mallory@x.example");
    add(people, "mallory@x.example", TClaim::Perhaps, "forged@x.example", "Please unsubscribe me from the newsletter.");
    // Three hundred harmless orders stand beside a handful of mails that say no. They must neither
    // push those down nor be left out, so the question has to carry them all, in an order that
    // puts the plain ones first.
    for (int i = 100; i < 400; ++i) {
      const std::string who = "p" + std::to_string(i) + "@x.example";
      add(people, who, TClaim::Perhaps, who, "no candles");
    }
  });
  std::string everybody = "Email\ntwice@x.example\nsure@x.example\nforged@x.example\n"; // mallory@ isn't in the list
  for (int i = 100; i < 400; ++i) everybody += "p" + std::to_string(i) + "@x.example\n";
  recipients.ImportText(everybody);
  const std::string before = ReadFile(folder + "Unsubscribed.txt");
  ask.Asked.clear();
  // No ticks means that the person has left the question. The send ends, and the file with the
  // open cases stays byte for byte as it was, so nothing is lost or settled by walking away.
  ask.AnswerTicks(std::nullopt);
  EXPECT_THROW(lists.CreateRowlists(true), EAbort) << "the send waits";
  EXPECT_EQ(ReadFile(folder + "Unsubscribed.txt"), before);

  // Two mails of twice@, one each of sure@, forged@ and mallory@, and 300 orders make 305 rows.
  // Row 0 is the plain no of twice@ and row 304 the last order, of p399@. Just these two are
  // ticked, so just these two people are blocked.
  std::vector<bool> ticks(305);
  ticks[0] = ticks[304] = true;
  ask.AnswerTicks(ticks);
  const auto blocked = lists.CreateRowlists(true).Lists;
  EXPECT_THAT(ask.Asked, testing::SizeIs(2));
  const auto &rows = ask.Ticks.rows;
  ASSERT_EQ(rows.size(), ticks.size()) << "everybody is named, each mail once";
  EXPECT_THAT(rows[0].text, HasSubstr("newsletters"));
  EXPECT_THAT(rows[2].remark, HasSubstr("mallory@x.example")) << "the plainest words first";
  EXPECT_THAT(rows[3].remark, HasSubstr("forged@x.example"));
  EXPECT_EQ(rows[4].remark, "");
  EXPECT_NE(rows[5].remark, "") << "anybody could have written it";
  // Ticked beforehand are the two rows whose writer answered a message and says no plainly. Mails
  // that anybody could have written in another's name start without a tick, however plain their
  // words are.
  for (size_t i = 0; i < rows.size(); ++i) EXPECT_EQ(rows[i].ticked, i < 2) << rows[i].name;
  EXPECT_TRUE(ask.Ticks.enterLeaves) << "some of the others say no";
  for (const auto &[address, isBlocked] : {std::pair("twice@x.example", true),
                                           {"p399@x.example", true},
                                           {"sure@x.example", false},
                                           {"forged@x.example", false},
                                           {"p398@x.example", false}})
    EXPECT_EQ(blocked->IsInBlackList(address), isBlocked) << address;
  EXPECT_THAT(ReadFile(folder + "Unsubscribed.txt"), Not(HasSubstr("\tno candles")))
      << "nobody needs his words any more";
}

TEST_F(Blacklists, AFloodOfInventedPeopleHidesNobody) {
  Open();
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    const auto add = [&](const std::string &who, TClaim claim, const std::string &message, const std::string &words) {
      people.push_back({who, ListName::DefaultEmails, claim, message, words});
    };
    for (int i = 0; i < 300; ++i) {
      const std::string number = std::to_string(i), invented = "ghost" + number + "@x.example";
      add(invented, TClaim::Perhaps, invented + " 1", "unsubscribe");
      // Every mail of mallory@ also names somebody else, and ghosts write for themselves. None of
      // these others is a recipient. They must not bury the one real answer, whose words contain
      // no usual term for unsubscribing.
      add("mallory@x.example", TClaim::Perhaps, "mallory@x.example " + number, "unsubscribe");
      add("named" + number + "@x.example", TClaim::Perhaps, "mallory@x.example " + number, "unsubscribe");
    }
    add("zoe@x.example", TClaim::Answered, "zoe@x.example 1", "Such letters go straight into my bin");
  });
  recipients.ImportText("Email\nmallory@x.example\nzoe@x.example\n");
  std::vector<bool> ticks(302);
  // Zoe's row is the third of 302, in spite of the flood. Ticking it alone has to block her, which
  // ties the order of the rows to the order of the ticks.
  ticks[2] = true;
  ask.AnswerTicks(ticks);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("zoe@x.example"));
  ASSERT_EQ(ask.Ticks.rows.size(), ticks.size());
  EXPECT_EQ(ask.Ticks.rows[2].name, "zoe@x.example");

  // ghost7 wasn't a recipient when the first question was answered, so that answer says nothing of
  // him. As soon as a list has him, his own mail is asked about.
  recipients.ImportText("Email\nghost7@x.example\n");
  ask.AnswerTicks(std::vector{true});
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("ghost7@x.example")) << "nobody has settled that";
}

/// One mail orders, and the next one says no.
TEST_F(Blacklists, TheNoOfSomebodyWhoHasWrittenBeforeStandsAbove) {
  Open();
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    // Eva has two mails, an order and later a no. They stay two rows, and the no is put first, so
    // that her earlier friendly mail doesn't hide it. One tick on that row blocks her.
    for (const auto &[who, words] : {std::pair("eva@x.example", "2 candles, please"),
                                     {"tim@x.example", "Do you have it in blue?"},
                                     {"eva@x.example", "Please, no more newsletters"}})
      people.push_back({who, ListName::DefaultEmails, TClaim::Perhaps, who + std::string(" ") + words, words});
  });
  recipients.ImportText("Email\neva@x.example\ntim@x.example\n");
  ask.AnswerTicks(std::vector{true, false, false});
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("eva@x.example"));
  EXPECT_THAT(ask.Ticks.rows.at(0).text, HasSubstr("no more"));
  EXPECT_TRUE(ask.Ticks.enterLeaves);
  lists.CreateRowlists(true); // asks nothing more
}

/// A newsletter that is begun anew knows nothing of the lists of the last one.
TEST_F(Blacklists, WhoHasSaidNoIsKnownInAnyCampaign) {
  Open();
  // Imports a list as a new newsletter would and builds the look-ups once. That call is what
  // remembers the people of the list, so a later list can be compared with this one. The questions
  // are cleared before, so Asked tells of this send alone.
  const auto send = [&](const std::string &people) {
    recipients.ImportText(people);
    ask.Asked.clear();
    ask.Answer(Modal::No);
    lists.CreateRowlists(true);
  };
  // The first list only teaches who is who: number, first and last name, town and address. Karl
  // stands there twice with the same number, so both addresses are known to be his before one of
  // them is blocked.
  send("N° client\tVorname\tNachname\tOrt\tE-Mail\n7\tZoe\tSliwa\tKiel\tzoe@old.example\n"
       "8\tAnna\tBerg\tKiel\tanna@old.example\n9\tKarl\tBerg\tKiel\tkarl@x.example\n9\tKarl\tBerg\tKiel\tkb@x."
       "example\n");
  EXPECT_THAT(ask.Asked, IsEmpty());
  AddToBlacklist(folder + ListName::DefaultEmails, {"Zoe@old.example", "karl@x.example"});

  Open("Next");
  // Zoe's name is turned round and her town is another one, but number 7 is hers. The Zoe in Paris
  // and the namesake in Kiel have other numbers, and couple@ belongs to two people. Anna isn't
  // blocked yet, and Karl's second address was known when he said no to the first.
  const std::string next = "Name\tTown\tCustomer no.\tEmail\nSliwa Zoe\tHamburg\t7\tzoe@new.example\n"
                           "Zoe Sliwa\tParis\t70\tother@x.example\nAnna Berg\tKiel\t8\tanna@new.example\n"
                           "Karl Berg\tKiel\t9\tkb@x.example\nZoe Sliwa\tKiel\t71\tnamesake@x.example\n"
                           "Max Sliwa\tKiel\t72\tcouple@x.example\nZoe Sliwa\tKiel\t73\tcouple@x.example\n";
  send(next);
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("zoe@new.example (Zoe@old.example)"), Not(HasSubstr("other@")),
                                           Not(HasSubstr("namesake@")), Not(HasSubstr("couple@")),
                                           Not(HasSubstr("anna@")), Not(HasSubstr("kb@")))))
      << "Karl has always had two";
  send(next);
  EXPECT_THAT(ask.Asked, IsEmpty()) << "asked once";
  // Anna's no arrives at her former address after the new one has been in use. It has to reach the
  // new one all the same, and Zoe, who was answered for, must not come up again.
  AddToBlacklist(folder + ListName::DefaultEmails, {"anna@old.example"});
  send(next);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("anna@new.example (anna@old.example)"))) << "from his former mailbox";

  AddToBlacklist(folder + ListName::DefaultEmails, {"elodie@x.example"});
  send("Nom\tPrénom\tVille\tCourriel\nGarçon\tÉlodie\tBrest\telodie@x.example\n");
  send("Nom\tPrénom\tVille\tCourriel\nGarçon-Petit\tÉlodie\tBrest\telodie.petit@x.example\n");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("elodie.petit@x.example (elodie@x.example)")));
  send("Client complet\tCourriel\nGarçon Élodie\telodie.neuf@x.example\nPetit Jean\tjp@x.example\n");
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("elodie.neuf@x.example (elodie@x.example)")))
      << "whatever the column is called";

  send("Name\tTown\tEmail\nJörg Großmann\tUlm\tjg@x.example\nFrancisco Gil Mora\tJaca\tfg@x.example\n");
  AddToBlacklist(folder + ListName::DefaultEmails, {"jg@x.example", "fg@x.example"});
  // "Joerg Grossmann" has to meet "Jörg Großmann", with ö as oe and ß as ss, and "Fco." has to
  // meet "Francisco". The town is the same in both lists, so the spelling is what is tried here.
  for (const char *person : {"Joerg Grossmann\tUlm", "Fco. Gil Mora\tJaca"}) { // from a till, which writes no umlauts
    send("Name\tTown\tEmail\n" + std::string(person) + "\tnew@x.example\nPia Sanz\tJaca\tpia@x.example\n");
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("new@x.example ("))) << person;
  }

  // Each round blocks the address of the round before and brings another one. Anna must be found
  // through the last address as well as through the first, so what is known of a person has to be
  // handed on from address to address.
  for (int i = 0; i < 4; ++i) { // however often
    const std::string address = "anna" + std::to_string(i) + "@x.example";
    send("Name\tTown\tCustomer no.\tEmail\nAnna Berg\tKiel\t8\t" + address + "\n");
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(address)));
    AddToBlacklist(folder + ListName::DefaultEmails, {address});
  }
}

/// His former row is gone, and nothing but his name and his town tells that it is he.
TEST_F(Blacklists, WhoHasSaidNoAndIsRegisteredAnewIsAskedAbout) {
  const std::string header = "id\tnombre\tapellidos\tcorreo\tciudad\n", other = "8\tPía\tSanz\tpia@x.example\tLugo\n",
                    former = "51\tTomás\tOlmedo Cid\ttomas@old.example\tLugo\n",
                    anew = "70\tTomás\tOlmedo Cid\ttomas@new.example\tLugo\n";
  Open();
  recipients.ImportText(header + former + other);
  lists.CreateRowlists(true);
  AddToBlacklist(folder + ListName::DefaultEmails, {"tomas@old.example"});
  // When numbers 51 and 70 stand in one list they are two people, and nothing is asked. Without
  // the former row the same name and the same town are enough for one question, although the
  // number is another one.
  for (const bool isThere : {true, false}) {
    Open("Next");
    recipients.ImportText(header + (isThere ? former : "") + anew + other);
    ask.Asked.clear();
    ask.Answer(Modal::No);
    lists.CreateRowlists(true);
    EXPECT_EQ(ask.Asked.size(), isThere ? 0U : 1U) << "two who stand there side by side are two";
  }
}

/// Nobody can tell which of them he is, and none of them gets a message before a person has looked.
TEST_F(Blacklists, WhoHasSaidNoIsAskedAboutAmongHisNamesakes) {
  const std::string header = "Vorname\tNachname\tOrt\tE-Mail\n", other = "Pia\tSanz\tKiel\tpia@x.example\n";
  // Gives the same name and town to every person, and numbers the addresses. Those from 20 upwards
  // are called Kern and the others Berg, so the second round, which starts at 40, isn't mixed up
  // with the first, which starts at 10.
  const auto namesakes = [](int first, int count) {
    std::string people;
    for (int i = first; i < first + count; ++i)
      people +=
          std::string("Zoe\t") + (first < 20 ? "Berg" : "Kern") + "\tKiel\tzoe" + std::to_string(i) + "@x.example\n";
    return people;
  };
  for (const int before : {1, 4}) {
    SCOPED_TRACE(before);
    const int first = before * 10;
    Open("Before" + std::to_string(before));
    recipients.ImportText(header + namesakes(first, before) + other);
    lists.CreateRowlists(true);
    AddToBlacklist(folder + ListName::DefaultEmails, {"zoe" + std::to_string(first) + "@x.example"});
    Open("Next" + std::to_string(before));
    // The next list has four people with the name of the one who said no, at new addresses: for
    // the first round zoe15@ to zoe18@, while zoe10@ is blocked. All four must be shown, and a
    // tick blocks that one person and leaves the others free.
    recipients.ImportText(header + namesakes(first + 5, 4) + other);
    ask.AnswerTicks(std::vector{true, false, false, false});
    const TRowlistsAnswer answer = lists.CreateRowlists(true);
    ASSERT_EQ(ask.Ticks.rows.size(), 4U);
    EXPECT_TRUE(answer.Lists->IsInBlackList(ask.Ticks.rows[0].name));
    EXPECT_FALSE(answer.Lists->IsInBlackList(ask.Ticks.rows[1].name));
  }
}

/// A refresh had lost him, and the shop registered him anew.
TEST(SeenPeople, KnowWhoComesBackWithAnotherNumber) {
  const auto list = [](const std::string &people) {
    TDataList list;
    list.LoadFromText("id\tnombre\tapellidos\temail\tciudad\n8\tPía\tSanz\tpia@x.example\tLugo\n" + people);
    // MeetPeople reads people by the kind of their columns, not by their headings. The kinds are
    // set here, so a list that skips this step gives it no names or numbers to compare.
    NormaliseColumns(list, {});
    return list;
  };
  const std::string former = "51\tTomás\tOlmedo\ttomas@old.example\tLugo\n",
                    anew = "70\tTomás\tOlmedo\ttomas@new.example\tLugo\n",
                    moved = "51\tTomás\tOlmedo\ttomas@third.example\tVigo\n";
  // The first case has the new number alone, and he is recognised by name and town. In the second
  // his former row is still there, so the new one is another person. In the third number 51 has a
  // new address and is he, which leaves number 70 as somebody else.
  struct {
    std::string people;
    std::set<std::string> alike;
  } const cases[] = {
      {anew, {"tomas@new.example"}},
      {anew + former, {}},
      {anew + moved, {"tomas@third.example"}}, // side by side: two people
  };
  for (const auto &[people, alike] : cases) {
    // A memory of its own for each case, so that no case learns from another. The first call fills
    // it and its result is dropped; the second call compares the next list with what was stored.
    TSeenAddresses seen("");
    MeetPeople(list(former), {}, seen);
    std::set<std::string> found;
    for (const TAlikePerson &person : MeetPeople(list(people), {}, seen).Alike) found.insert(person.Address);
    EXPECT_EQ(found, alike) << people;
  }
}

/// However names are written: relatives share the last one and a telephone, and who marries keeps the first.
TEST(SeenPeople, KnowWhoMarriesFromARelative) {
  // The known person stays in the second list, and the new row has the same telephone. That number
  // alone thus can't decide: with the same last name it points to a relative, with the same first
  // name to one person who has married.
  const auto alike = [](const std::string &header, const std::string &before, const std::string &now) {
    const auto list = [&](const std::string &people) {
      TDataList list;
      list.LoadFromText(header + "\temail\ttelephone\n" + people);
      NormaliseColumns(list, {});
      return list;
    };
    TSeenAddresses seen("");
    const std::string known = before + "\tformer@x.example\t0351 550000\n";
    MeetPeople(list(known), {}, seen);
    return MeetPeople(list(known + now + "\tnew@x.example\t0351 550000\n"), {}, seen).Alike.size();
  };
  // Both headings put the whole name into one column, so the first and the last name have to be
  // told apart by a comma, by capitals or by a title. With "Arndt, Rolf" and "Arndt, Ida" the
  // common word must be seen as the last name.
  for (const char *header : {"Name", "Contact"}) {
    EXPECT_EQ(alike(header, "Arndt, Rolf", "Arndt, Ida"), 0U);
    EXPECT_EQ(alike(header, "Dr. Rolf Arndt", "Frau Ida Arndt"), 0U);
    EXPECT_EQ(alike(header, "ARNDT Rolf", "ARNDT Ida"), 0U);
    EXPECT_EQ(alike(header, "Arndt, Ida", "Ida Sommer"), 1U);
    EXPECT_EQ(alike(header, "ARNDT Ida", "Sommer, Ida Maria"), 1U);
  }
  EXPECT_EQ(alike("first_name\tlast_name", "Rolf\tArndt", "Ida\tArndt"), 0U);
  EXPECT_EQ(alike("first_name\tlast_name", "Ida\tArndt", "Ida\tSommer"), 1U);
}

TEST(SeenPeople, KnowWhoseNameIsDividedAnew) {
  const std::pair<std::string, std::string> forms[] = {{"Name", "Carla Vega"},
                                                       {"Prénom\tNom de famille", "Carla\tVega"},
                                                       {"Vorname\tFamilie", "Carla\tVega"},
                                                       {"Mitglied", "Vega, Carla"}};
  // Each way of writing the name is followed by each other one and by itself. Whether a list
  // divides names, and which part stands first, must not matter when the person comes back with a
  // new address.
  for (const auto &[before, formerly] : forms)
    for (const auto &[now, name] : forms) {
      const auto list = [](const std::string &header, const std::string &people) {
        TDataList list;
        list.LoadFromText("email\t" + header + "\n" + people);
        NormaliseColumns(list, {});
        return list;
      };
      TSeenAddresses seen("");
      MeetPeople(list(before, "carla@x.example\t" + formerly + "\n"), {}, seen);
      EXPECT_EQ(MeetPeople(list(now, "carla@new.example\t" + name + "\n"), {}, seen).Alike.size(), 1U)
          << before << " becomes " << now;
    }
}

TEST(SeenPeople, KnowWhoseNameIsWrittenInAnotherWay) {
  using TPair = std::pair<const char *, const char *>; // first and last names
  // Pairs that are one person: hyphens dropped or added, particles shortened or left out,
  // initials, a missing second name, letters with and without accents. Only the name speaks here,
  // as there is neither a town nor a number, so loosening or tightening the comparison shows up at
  // once.
  const TPair same[] = {{"Marie-Luise\tBerg", "Marieluise\tBERG"},
                        {"Anna-Elisabeth\tBerg", "Annaelisabeth\tBerg"},
                        {"Otto\tvon der Au", "Otto\tv.d. Au"},
                        {"Otto\tv. d. Au", "Otto\tvd Au"},
                        {"Jan\tvan den Berg", "Jan\tVandenberg"},
                        {"Jan\tvan den Berg", "Jan\tBerg"},
                        {"Hans-Peter\tBaum", "H.-P.\tBaum"},
                        {"Hans-Peter\tBaum", "Hans P.\tBaum"},
                        {"Hans-Peter\tBaum", "Hans\tBaum"},
                        {"Jean-Luc\tMartin", "J-L\tMartin"},
                        {"Michel\tMartin", "M.\tMartin"},
                        {"Juan Carlos\tGarcía López", "Juan\tGarcía"},
                        {"Mª Carmen\tRuiz", "María del Carmen\tRuiz"},
                        {"Ian\tMcDonald", "Ian\tMac Donald"},
                        {"Kate\tSt. John", "Kate\tSaint-John"},
                        {"Pat\tO'Brien", "Pat\tO Brien"},
                        {"Jörg\tGroß", "Joerg\tGROSS"},
                        {"Ida\tØdegård", "Ida\tOdegard"},
                        {"Jørgen\tKjær", "Joergen\tKJAER"},
                        {"Åse\tSørensen", "Aase\tSorensen"},
                        {"Sigurður\tÞórsson", "Sigurdur\tThorsson"},
                        {"John\tSmith Jr.", "John\tSmith"}};
  // Near misses that must stay two people. One letter makes Simon and Simone, "J.-P." contradicts
  // the second half of Jean-Luc, and "H." doesn't begin Otto. A common second family name, as in
  // García López and Pérez López, isn't enough either.
  const TPair others[] = {{"Hans\tBaum", "Heinz\tBaum"},
                          {"Anna\tBerg", "Anne\tBerg"},
                          {"Simon\tRoy", "Simone\tRoy"},
                          {"Elias\tRoy", "Elisa\tRoy"},
                          {"Jean-Luc\tMartin", "Jean-Paul\tMartin"},
                          {"Jean-Luc\tMartin", "J.-P.\tMartin"},
                          {"H.\tBaum", "Otto\tBaum"},
                          {"Juan\tGarcía López", "Juan\tPérez López"},
                          {"Ana\tde la Vega", "Ana\tde la Torre"},
                          {"María Carmen\tRuiz", "María José\tRuiz"}};
  // Runs one pair through a memory of its own. When names aren't divided the tab between first and
  // last name becomes a space, so the same table serves for lists with one column and with two.
  const auto isAlike = [](std::string one, std::string other, bool isDivided) {
    const auto list = [isDivided](const std::string &name, const std::string &address) {
      TDataList list;
      list.LoadFromText("email\t" + std::string(isDivided ? "first_name\tlast_name" : "Name") + "\n" + address + "\t" +
                        (isDivided ? name : Replace(name, "\t", " ")) + "\n");
      NormaliseColumns(list, {});
      return list;
    };
    TSeenAddresses seen("");
    MeetPeople(list(one, "former@x.example"), {}, seen);
    return !MeetPeople(list(other, "new@x.example"), {}, seen).Alike.empty();
  };
  for (const bool isDivided : {true, false})
    for (const bool areSame : {true, false})
      for (const auto &[one, other] : areSame ? std::span<const TPair>(same) : std::span<const TPair>(others)) {
        // Both orders are tried because the two names play different parts: one is stored, the
        // other is looked up. A rule that accepts "M." after "Michel" could still fail to find
        // "Michel" after "M.".
        EXPECT_EQ(isAlike(one, other, isDivided), areSame) << one << ", then " << other;
        EXPECT_EQ(isAlike(other, one, isDivided), areSame) << other << ", then " << one;
      }
}

TEST(SeenPeople, KnowOneOfManyNamesakesByHisPostalCode) {
  const auto list = [](const std::string &people) {
    TDataList list;
    list.LoadFromText("Mitglieds-Nr\temail\tName\tPLZ\n1\ta@x.example\tEva Weber\t10115\n"
                      "2\tb@x.example\tEva Weber\t20095\n3\tc@x.example\tEva Weber\t30159\n" +
                      people);
    NormaliseColumns(list, {});
    return list;
  };
  TSeenAddresses seen("");
  // The first list holds three people called Eva Weber with numbers 1 to 3 and three postal codes.
  // Their name alone tells nothing from now on, and the next rows have to be told apart by the
  // code and the number.
  MeetPeople(list(""), {}, seen);
  const std::vector<TAlikePerson> alike =
      MeetPeople(list("\tnew@x.example\tEva Weber\t20095\n\tother@x.example\tEva Weber\t40210\n"
                      "4\tfourth@x.example\tEva Weber\t10115\n"),
                 {}, seen)
          .Alike;
  // Just one of the three new rows is recognised: 20095 belongs to number 2, so new@ is b@. The
  // code 40210 is unknown, and the row with 10115 has number 4 and thus contradicts number 1.
  ASSERT_EQ(alike.size(), 1U);
  EXPECT_EQ(alike[0].Address, "new@x.example");
  // Others are remembered as what SeenAddress makes of an address, so the expected one has to go
  // through the same function before it is compared.
  EXPECT_EQ(alike[0].Other, SeenAddress("b@x.example"));
}

TEST(SeenPeople, TellApartWhoHasAnotherBirthday) {
  // Name, telephone and town are the same in both lists, so only the birthday can speak against
  // one person. The second parameter holds addresses that must be asked about in any case.
  const auto isAlike = [](const std::string &birthday, const std::vector<std::string> &asked = {}) {
    const auto list = [](const std::string &person) {
      TDataList list;
      list.LoadFromText("email\tfirst_name\tlast_name\tBirthday\tPhone\tTown\n" + person + "\t01904 960123\tYork\n");
      NormaliseColumns(list, {});
      return list;
    };
    TSeenAddresses seen("");
    MeetPeople(list("father@x.example\tJohn\tSmith\t03/04/1950"), {}, seen);
    return !MeetPeople(list("john@new.example\tJohn\tSmith\t" + birthday), asked, seen).Alike.empty();
  };
  // A son with his father's name, telephone and town is told apart by the other date. In the loop
  // below 1950-04-03 and 3.4.50 are the same day as 03/04/1950, read with the day first, while an
  // empty field, 01/01/1900 and "April" count as no birthday at all.
  EXPECT_FALSE(isAlike("05/06/1982"));
  for (const char *same : {"03/04/1950", "1950-04-03", "3.4.50", "", "01/01/1900", "April"})
    EXPECT_TRUE(isAlike(same)) << same;
  // The father's address is passed as one to be asked about. Then even the other birthday doesn't
  // settle the matter silently: a needless question is preferred to a message to somebody who said
  // no.
  EXPECT_TRUE(isAlike("05/06/1982", {"father@x.example"})) << "he has said no";
}

/// The father has the message, and his son has another address now.
TEST(SeenPeople, TellApartWhoStoodSideBySide) {
  const auto list = [](const std::string &son) {
    TDataList list;
    list.LoadFromText("email\tName\nhans@x.example\tHans Baum\n" + son + "\tHans-Peter Baum\n");
    NormaliseColumns(list, {});
    return list;
  };
  TSeenAddresses seen("");
  MeetPeople(list("son@x.example"), {}, seen);
  const std::vector<TAlikePerson> alike = MeetPeople(list("son@new.example"), {}, seen).Alike;
  // "Hans" and "Hans-Peter" would pass for one person if they came one after the other. Here both
  // stood in the first list, and the father is still there, so the new address has to be led back
  // to the son's and not to hans@.
  ASSERT_EQ(alike.size(), 1U);
  EXPECT_EQ(alike[0].Other, SeenAddress("son@x.example"));

  TDataList customers;
  customers.LoadFromText("id\temail\tName\n1001\told@x.example\tIda Kurz\n");
  NormaliseColumns(customers, {});
  MeetPeople(customers, {}, seen);
  // "I. Kurz" fits "Ida Kurz" by name, but she comes with number 1002 beside 1001, who still has
  // her own row. The same memory is used on purpose for all calls, as it is for real lists.
  customers.LoadFromText("id\temail\tName\n1001\told@x.example\tIda Kurz\n1002\tiris@x.example\tI. Kurz\n");
  NormaliseColumns(customers, {});
  EXPECT_THAT(MeetPeople(customers, {}, seen).Alike, testing::SizeIs(0)) << "they have other numbers";
}

/// The shop's list has the new address, and he answers from the one that got the newsletter.
TEST_F(Blacklists, WhoAnswersFromHisFormerAddressIsAskedAbout) {
  Open();
  recipients.ImportText("Name\tTown\tEmail\nEva Blanco\tJaca\teva@old.example\n");
  lists.CreateRowlists(true);
  // Two people answer, and only the former address of Eva is connected with somebody in the
  // present list. The supplier was never a recipient, so the question below has one row.
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    for (const char *who : {"eva@old.example", "supplier@x.example"})
      people.push_back(
          {who, ListName::DefaultEmails, TClaim::Answered, std::string(who) + " 1", "Basta de correos, por favor"});
  });
  Open("Next");
  recipients.ImportText("Name\tTown\tEmail\nEva Blanco\tJaca\teva@new.example\n");
  ask.Asked.clear();
  // Two questions follow each other. The first asks whether eva@old says no; with her blocked, the
  // second asks whether eva@new is the same person. The answers are of different kinds and must
  // both be queued before the one call.
  ask.AnswerTicks(std::vector{true});
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("eva@new.example"));
  ASSERT_EQ(ask.Ticks.rows.size(), 1U);
  EXPECT_EQ(ask.Ticks.rows[0].name, "eva@old.example");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("eva@new.example (eva@old.example)"));
}

/// The company has got a list of its own since his mail was read.
TEST_F(Blacklists, WhomThePersonBlocksGetsNothingWhateverListsAreTicked) {
  AddToBlacklist(folder + "Own.dbe", {"x@x.example"});
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    people.push_back({"pia@x.example", ListName::DefaultEmails, TClaim::Answered, "pia@x.example 1", "Basta, Pia"});
  });
  // The campaign uses Own.dbe for addresses, while the open case was noted for the default list.
  // The tick has to block Pia in what this campaign reads, not merely in the list named in the
  // note.
  Open("[Blacklists]\r\n0=Own.dbe\r\n");
  recipients.ImportText("Email\npia@x.example\nsam@x.example\n");
  ask.AnswerTicks(std::vector{true});
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("pia@x.example"));
}

TEST_F(Blacklists, WhoOnlySaysThanksIsWrittenToUnasked) {
  Open();
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    people.push_back({"pia@x.example", ListName::DefaultEmails, TClaim::Answered, "pia@x.example 1", "Thank you! Pia"});
  });
  recipients.ImportText("Email\npia@x.example\n");
  ask.Asked.clear();
  // Thanks alone are no reason to ask, although the mail is an answer to a message. Nothing has
  // been queued, so an unwanted question would show up in Asked.
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("pia@x.example"));
  EXPECT_THAT(ask.Asked, testing::IsEmpty());
}

/// The message that he answers names no mailbox of it.
TEST_F(Blacklists, WhatIsSaidToACompanyIsSaidToItsSender) {
  // The mail names no mailbox as its receiver, only what SenderBehind makes of the domain. The
  // campaign's sender is shop@ of the same domain, so the row needs no remark that the mail went
  // to somebody else.
  const TUnsettledPerson mail{.Who = "ivan@x.example",
                              .List = ListName::DefaultEmails,
                              .Claim = TClaim::Answered,
                              .Message = "ivan@x.example 1",
                              .Words = "Two boxes, please",
                              .To = SenderBehind("cedar.example")};
  Open();
  ChangeUnsettled(folder, [&](TUnsettledPeople &people) { people = {mail}; });
  session.Campaign.Content.Change(
      [](TMessageRecords &message) { message.HeaderInfos.FromMail = "shop@cedar.example"; });
  recipients.ImportText("Email\nivan@x.example\n");
  ask.AnswerTicks(std::vector{false});
  lists.CreateRowlists(true);
  EXPECT_EQ(ask.Ticks.rows.at(0).remark, "");
  // A mail that was left without a tick is kept as dismissed instead of being removed. Its record
  // is what stops the same words from being asked about again.
  EXPECT_EQ(LoadUnsettled(folder).at(0).Claim, TClaim::Dismissed) << "the answer holds for all";
}

/// The question comes before whatever is sent next.
TEST_F(Blacklists, WhoAnswersACompanyIsBlockedForThatOne) {
  session.Folders.Campaigns = disk / "campaigns/";
  // Each company gets its own list, a campaign that ticks it, and a sender. From these files it
  // can be seen which list belongs to an address that somebody has answered.
  for (const std::string company : {"cedar", "dune"}) {
    AddToBlacklist(folder + company + ".dbe", {"x@x.example"});
    ForcePath(session.Folders.Campaigns + company);
    WriteFile(session.Folders.Campaigns + company + "/Preferences.ini", "[Blacklists]\r\n0=" + company + ".dbe\r\n");
    WriteFile(session.Folders.Campaigns + company + "/Header.ini", "[From]\r\nEmail=post@" + company + ".example\r\n");
  }
  ChangeUnsettled(folder, [](TUnsettledPeople &people) {
    people.push_back({.Who = "ivan@x.example",
                      .List = ListName::DefaultEmails,
                      .Claim = TClaim::Answered,
                      .Message = "ivan@x.example 1",
                      .Words = "No more, please",
                      .To = "answers@cedar.example"});
  });
  // The open campaign is the one of dune, but the mail went to cedar. The question is put now all
  // the same; the tick then enters Ivan in cedar.dbe, and the campaign of dune may still write to
  // him.
  Open("[Blacklists]\r\n0=dune.dbe\r\n");
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "post@dune.example"; });
  recipients.ImportText("Email\nivan@x.example\n");
  ask.AnswerTicks(std::vector{true});
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("ivan@x.example"));
  EXPECT_THAT(ReadFile(folder + "cedar.dbe"), HasSubstr("ivan@x.example"));
}

/// Somebody learns his new address and types it, letter by letter or at once.
TEST_F(Blacklists, ANoMovesWithItsPersonAfterAQuestion) {
  Open();
  recipients.ImportText("Email\nemile@old.example\nbounced@old.example\nanna@old.example\nzoe@old.example\n");
  // The four people differ in what is known of them: Emile is blocked, Zoe has complained, one
  // address bounced, and Anna has said nothing. Only the first two have said no as people, so only
  // theirs goes along with a new address.
  AddToBlacklist(folder + ListName::DefaultEmails, {"emile@old.example"});
  AddMailedAbuses(folder, {{"zoe@old.example", "", "20260101"}}, ListSource::Pop);
  Bounce("bounced@old.example");
  TDataList &list = session.Campaign.Recipients;
  const int email = list.GetFieldByContent(ContentKind::Email);
  for (const char *typed : {"e", "emile@new.exam", "emile@new.example"}) recipients.SetCell(list.Get(0), email, typed);
  recipients.SetCell(list.Get(1), email, "bounced@new.example");
  recipients.SetCell(list.Get(2), email, "anna@new.example");
  // Saving writes the moves down, which is checked before any send. Zoe's address is typed only
  // afterwards and never saved, so CreateRowlists has to fetch that move from the recipients
  // itself.
  session.Campaign.Saved();
  EXPECT_THAT(DoubtfulPeople(LoadUnsettled(folder), TClaim::Moved),
              ElementsAre("emile@new.example (emile@old.example)"))
      << "the program may end before the next send";
  recipients.SetCell(list.Get(3), email, "zoe@new.example");

  ask.Asked.clear();
  ask.AnswerTicks(std::vector{true, true});
  const auto blocked = lists.CreateRowlists(true).Lists;
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  EXPECT_EQ(ask.Ticks.rows[1].name + " " + ask.Ticks.rows[1].text, "zoe@new.example zoe@old.example");
  // The bounced address is free after the change because a bounce speaks of a mailbox and not of
  // its owner. Anna is free because there was no "no" that could have moved.
  for (const auto &[address, isBlocked] : {std::pair("emile@new.example", true),
                                           {"zoe@new.example", true},
                                           {"anna@new.example", false},
                                           {"bounced@new.example", false}})
    EXPECT_EQ(blocked->IsInBlackList(address), isBlocked) << address;

  // A database tells of others, perhaps when the former address is known by its key alone.
  emit recipients.PeopleMoved({{lowercaseStringToMd5("zoe@old.example"), "zoe@home.example"},
                               {"emile@old.example", "emile@home.example"},
                               {"anna@old.example", "anna@home.example"}});
  EXPECT_THAT(
      DoubtfulPeople(LoadUnsettled(folder), TClaim::Moved),
      testing::UnorderedElementsAre("zoe@home.example (zoe@old.example)", "emile@home.example (emile@old.example)"));
}

/// From an older message, say, or from the former mailbox.
TEST_F(Blacklists, ANoThatComesAfterTheNewAddressMovesToo) {
  Open();
  recipients.ImportText("Email\nemile@home.example\nzoe@new.example\n");
  const std::string key = lowercaseStringToMd5("zoe@old.example"), path = folder + ListName::DefaultEmails;
  // The moves arrive in two steps: Emile goes from old to new and then from new to home. A no to
  // the first address has to be followed along the whole chain. Zoe's former address is known as a
  // key only.
  emit recipients.PeopleMoved({{"emile@old.example", "emile@new.example"}, {key, "zoe@new.example"}});
  emit recipients.PeopleMoved({{"emile@new.example", "emile@home.example"},
                               {"anna@old.example", "anna@new.example"},
                               {"max@old.example", "Max@new.example"}});
  ask.Asked.clear();
  // Moves alone block nobody and raise no question; they are merely kept until a no turns up for
  // one of the former addresses.
  EXPECT_FALSE(lists.CreateRowlists(true).Lists->IsInBlackList("emile@home.example"));
  EXPECT_THAT(ask.Asked, testing::IsEmpty());

  AddToBlacklist(path, {"Emile@old.example", "max@old.example"});
  ChangeUnsettled(folder, [&](TUnsettledPeople &people) { people = {{key, ListName::DefaultEmails}}; });
  const auto mayGetIt = [&](const char *address) {
    // Reads the lists as a running send does, without a person who could answer. With
    // Doubtful::Wait whoever is still in doubt counts as blocked, so this returns false for him
    // until the question is settled.
    return !ReadRowlists(folder, {path}, {}, Doubtful::Wait).Lists->IsInBlackList(address);
  };
  for (const char *address : {"emile@home.example", "zoe@new.example"})
    EXPECT_FALSE(mayGetIt(address)) << "while a send runs nobody can be asked";
  EXPECT_TRUE(mayGetIt("anna@new.example"));
  ask.AnswerTicks(std::vector{false, false});
  lists.CreateRowlists(true);
  ASSERT_THAT(ask.Asked, testing::SizeIs(1));
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  // The former address is shown as it stands in the list, with its capital, next to the present
  // one. For Zoe the second part is empty, as no address can be had from a key. The space left in
  // the expected text is the one put between the two fields.
  EXPECT_EQ(ask.Ticks.rows[0].name + " " + ask.Ticks.rows[0].text, "emile@home.example Emile@old.example");
  EXPECT_EQ(ask.Ticks.rows[1].name + " " + ask.Ticks.rows[1].text, "zoe@new.example ")
      << "nobody knows more than a key";
  lists.CreateRowlists(true);
  EXPECT_THAT(ask.Asked, testing::SizeIs(1)) << "once";
  // Max was in none of the lists sent so far, so his case wasn't part of the question before. It
  // comes up with the first list that has him, although the move was noted as "Max@" and the list
  // writes "max@".
  recipients.ImportText("Email\nmax@new.example\n"); // he stood in another list
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("max@new.example"));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("Max@new.example (max@old.example)")));
  EXPECT_TRUE(mayGetIt("zoe@new.example"));

  // Both the former addresses of Anna say no now. Her next address must still be asked about once
  // and not once for each of them.
  AddToBlacklist(path, {"anna@old.example", "anna@new.example"});
  emit recipients.PeopleMoved({{"anna@new.example", "anna@home.example"}});
  EXPECT_THAT(DoubtfulPeople(LoadUnsettled(folder), TClaim::Moved),
              ElementsAre(testing::StartsWith("anna@home.example (anna@"), testing::StartsWith("emile@new.example")))
      << "she is one person";
}

/// He may be somebody else, and then he has none of the other's messages.
TEST_F(Blacklists, ANoOfANamesakeIsAskedAboutAndNothingElse) {
  Open();
  recipients.ImportText("Email\nzoe@new.example\n");
  // PeopleAlike says "perhaps the same person", PeopleMoved says "the same". The weaker one leads
  // to a question about a no, but must not join the addresses as one person's, as his messages may
  // be somebody else's.
  emit recipients.PeopleAlike({{"zoe@old.example", "zoe@new.example"}});
  EXPECT_THAT(PeopleAtOneAddress(folder), IsEmpty());
  AddToBlacklist(folder + ListName::DefaultEmails, {"zoe@old.example"});
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("zoe@new.example"));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("zoe@new.example (zoe@old.example)")));

  // The certain word replaces the uncertain one: the pair now counts as one person's addresses and
  // is taken out of those that are merely alike, so that it isn't kept twice.
  emit recipients.PeopleMoved({{"zoe@old.example", "zoe@new.example"}});
  EXPECT_EQ(PeopleAtOneAddress(folder).size(), 1U);
  EXPECT_THAT(PeopleAlike(folder), IsEmpty()) << "he is the same";
}

/// Elena stays who she is, and Berta isn't her.
TEST_F(Blacklists, AnAddressTypedIntoTheWrongRowJoinsNobody) {
  for (const bool savesBetween : {false, true}) {
    Open();
    DeleteFile(folder + BesideLists::Moved);
    recipients.ImportText("Email\tName\nelena@old.example\tElena\n");
    const TDataList &list = session.Campaign.Recipients;
    const auto type = [&](int row, const char *address) { recipients.SetCell(list.Get(row), 0, address); };
    // Turning the campaign dirty and clean again is what a save looks like from outside, and at
    // that moment the typed moves are written down. Setting it to true first makes sure that there
    // is a change.
    const auto save = [&] {
      session.Campaign.SetDirty(true);
      session.Campaign.SetDirty(false);
    };
    type(0, "elena@x.example");
    save();
    // Kept as the state to return to: elena@old to elena@x is a real move. Berta's address in the
    // wrong row adds two more records, and when she gets a row of her own exactly this first
    // record has to be left.
    const TMovedPeople moved = MovedPeople(folder);
    EXPECT_EQ(moved.size(), 1U);
    type(0, "berta@x.example");
    save();
    EXPECT_EQ(MovedPeople(folder).size(), 3U);
    // Typing the right address again takes the mistake back. It is tried with and without a save
    // in between, because the records may be on disk already or exist only as typed changes. The
    // loop deletes the file of moves first, so each round starts from nothing.
    type(0, "elena@x.example");
    if (savesBetween) save();
    recipients.InsertPerson(list.Get(0));
    type(1, "Berta@x.example");
    save();
    EXPECT_EQ(MovedPeople(folder), moved);

    // Now Berta changes her own address in her own row. That is a real move and has to be
    // recorded, so the earlier mistake must not make the program distrust her address for good.
    type(1, "berta@home.example"); // she moves herself
    save();
    EXPECT_EQ(MovedPeople(folder).size(), 2U);
  }
}

TEST_F(Blacklists, AnAddressThatIsTakenBackJoinsNobody) {
  for (const bool savesBetween : {false, true}) {
    Open();
    DeleteFile(folder + BesideLists::Moved);
    recipients.ImportText("Email\tName\nelena@x.example\tElena\nben@x.example\tBen\n");
    const TDataList &list = session.Campaign.Recipients;
    const auto save = [&] {
      session.Campaign.SetDirty(true);
      session.Campaign.SetDirty(false);
    };
    recipients.SetCell(list.Get(0), 0, "berta@x.example");
    if (savesBetween) save();
    // Undo and redo end at the typed address, so one move is left after the save. The second undo
    // takes it back, and as the address then goes to a new row, the saved record has to disappear
    // too.
    recipients.Undo();
    recipients.Redo();
    save();
    EXPECT_EQ(MovedPeople(folder).size(), 1U);
    recipients.Undo();
    recipients.InsertPerson(list.Get(0));
    recipients.SetCell(list.Get(1), 0, "berta@x.example");
    save();
    EXPECT_THAT(MovedPeople(folder), IsEmpty());
  }
}

TEST_F(Blacklists, AnAddressThatWasNeverSavedJoinsNobody) {
  Open();
  recipients.ImportText("Email\tName\nelena@x.example\tElena\nben@x.example\tBen\n");
  const TDataList &list = session.Campaign.Recipients;
  recipients.SetCell(list.Get(0), 0, "berta@x.example");
  // The typing is undone before any save, so it never was a move. The address then comes in with a
  // pasted row, while the row it was once typed into is deleted; neither may be taken as a sign
  // that Elena became Berta.
  recipients.Undo();
  recipients.DeleteRows({list.Get(0)});
  recipients.InsertLines(-1, {.Lines = "berta@x.example\tBerta\n", .Columns = {0, 1}});
  session.Campaign.SetDirty(true);
  session.Campaign.SetDirty(false);
  EXPECT_THAT(MovedPeople(folder), IsEmpty());
}

TEST_F(Blacklists, ACorrectedAddressIsKnownBeforeAnOlderListComes) {
  const std::string rows = "elena@old.example\tElena\nben@x.example\tBen\n";
  for (const bool isPasted : {false, true}) {
    Open();
    DeleteFile(folder + BesideLists::Moved);
    recipients.ImportText("Email\tName\n" + rows);
    recipients.SetCell(session.Campaign.Recipients.Get(0), 0, "elena@x.example");
    // The older rows arrive while the correction is merely typed and not saved. It has to be
    // recorded before they are added, because afterwards elena@old stands in the list again and
    // looks like somebody who never moved.
    if (isPasted) recipients.InsertLines(-1, {.Lines = rows, .Columns = {0, 1}});
    else recipients.Complete(RecipientsTextImport("Email\tName\n" + rows, "May"));
    const TMovedPeople moved = MovedPeople(folder);
    ASSERT_EQ(moved.size(), 1U);
    EXPECT_EQ(moved.begin()->second, "elena@x.example");
  }
}

TEST_F(Blacklists, ACorrectedAddressStaysWhenAnOlderListReplacesThisOne) {
  const std::string list = "Email\tName\nelena@old.example\tElena Vega\nben@x.example\tBen Dahl\n";
  // Imports a whole list in place of the present one and returns the address in its first row,
  // which is Elena's or that of whoever stands in her place.
  const auto replace = [&](const std::string &text) {
    recipients.ImportText(text);
    return std::string(session.Campaign.Recipients.Get(0).GetField(0));
  };
  for (const bool isAnotherDay : {false, true}) {
    Open();
    // Without this the second round would find the file that the first one left in the campaign's
    // folder, as both rounds open the campaign in the same place.
    DeleteFile(session.Campaign.Folder + CampaignFile::Deleted);
    ASSERT_EQ(replace(list), "elena@old.example");
    recipients.SetCell(session.Campaign.Recipients.Get(0), 0, "elena@x.example");
    if (isAnotherDay) {
      // Writes the correction down and opens a copy of the campaign, so that what was only in
      // memory is gone. The list that comes next has to find the correction among the things that
      // were saved.
      recipients.TakeMoved(); // as with each save
      session.Campaign.Open(session.Campaign.Copy(), false);
    }
    EXPECT_EQ(replace(list), "elena@x.example");
    EXPECT_THAT(ask.Asked.back(), HasSubstr("elena@old.example → elena@x.example"));
    // The row has Elena's former address but Carl's name, so the correction isn't applied. After
    // this import nobody in the list has elena@x any more, and the same file as at first now
    // brings its own address again.
    EXPECT_EQ(replace(Replace(list, "Elena Vega", "Carl Winter")), "elena@old.example") << "somebody else";
    EXPECT_EQ(replace(list), "elena@old.example") << "nobody has the other one any more";
  }
}

TEST_F(Blacklists, WhoSaysNoFromAnotherAddressIsKnownByHisSignature) {
  Open();
  recipients.ImportText("Email\tfirst_name\tlast_name\ncarla@x.example\tCarla\tWeiß\nben@x.example\tBen\tDahl\n");
  const TUnsettledPerson mail{"cw1970@home.example", ListName::DefaultEmails, TClaim::Perhaps, "cw1970@home.example 5",
                              "Guten Tag, ich möchte keine Newsletter mehr bekommen. Carla Weiß, Kundennummer 1003"};
  ChangeUnsettled(folder, [&](TUnsettledPeople &people) { people = {mail}; });
  ask.AnswerTicks(std::vector{true});
  const auto blocked = lists.CreateRowlists(true).Lists;
  ASSERT_THAT(ask.Ticks.rows, testing::SizeIs(1));
  // The row is named after the recipient who would be blocked, while the remark tells from where
  // the mail really came. The person needs both, since a name under a mail proves nothing. Ben,
  // whose name isn't in it, stays free.
  EXPECT_EQ(ask.Ticks.rows[0].name, "carla@x.example");
  EXPECT_THAT(ask.Ticks.rows[0].remark, HasSubstr("cw1970@home.example")) << "anybody could have written it";
  EXPECT_TRUE(blocked->IsInBlackList("carla@x.example"));
  EXPECT_FALSE(blocked->IsInBlackList("ben@x.example"));
  lists.CreateRowlists(true); // asks nothing more
}

TEST_F(Blacklists, ANoMeetsItsPersonHoweverTheNextListWritesHisName) {
  Open();
  const std::string header = "Email\tfirst_name\tlast_name\n", path = folder + ListName::DefaultEmails;
  recipients.ImportText(header + "old@x.example\tMarie-Luise\tvon der Au\n");
  lists.CreateRowlists(true);
  AddToBlacklist(path, {"old@x.example"});
  // "M.-L. v. d. Au" has to meet "Marie-Luise von der Au" from the former list, although neither a
  // number nor a town helps. The earlier CreateRowlists made her known under her full name.
  recipients.ImportText(header + "new@x.example\tM.-L.\tv. d. Au\n");
  ask.Asked.clear();
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("new@x.example"));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("new@x.example")));

  // The address is blocked before any list has it, so no name belongs to it yet. The next send
  // brings the name, and only then can Hans-Peter at another address be recognised.
  AddToBlacklist(path, {"third@x.example"}); // nobody is there to ask
  recipients.ImportText(header + "third@x.example\tHans P.\tBaum\n");
  lists.CreateRowlists(true);
  recipients.ImportText(header + "fourth@x.example\tHans-Peter\tBaum\n");
  ask.Answer(Modal::Cancel);
  EXPECT_THROW(lists.CreateRowlists(true), EAbort);
  // The question was cancelled and is still open. Whoever reads the lists without being able to
  // ask must therefore hold the message back, instead of taking the missing answer for a yes to
  // writing.
  EXPECT_TRUE(ReadRowlists(folder, {path}, {}, Doubtful::Wait).Lists->IsInBlackList("fourth@x.example"));
}

/// Each newsletter has a new list, and nobody has ever said that somebody moves.
TEST_F(Blacklists, ANoMeetsItsPersonAtTheOtherAddressInAnotherList) {
  Open();
  // An answer is queued only when one is given, as a left-over answer would be used up by a later
  // question. The rows that need ticks are answered outside, before the call.
  const auto send = [&](const std::string &people, int answer = 0) {
    recipients.ImportText("Email\tfirst_name\tlast_name\tcity\tcustomer no\n" + people);
    ask.Asked.clear();
    if (answer) ask.Answer(answer);
    return lists.CreateRowlists(true).Lists;
  };
  const std::string path = folder + ListName::DefaultEmails;
  send("anna@old.example\tAnna\tBerg\tLeeds\t\nben@old.example\tBen\tDahl\tYork\t\n"
       "cleo@old.example\tCleo\tEker\tYork\t1001\ndora@old.example\tDora\tFalk\tYork\t1003\n");
  AddToBlacklist(path, {"anna@old.example", "dora@old.example"});
  // Four ways in which a second list can differ. Anna has another town, Ben only another address
  // and no "no", Cleo another customer number, and Dora the same number with another last name and
  // town. Anna and Dora are asked about, the other two aren't.
  const char *later = "anna@new.example\tAnna\tBerg\tHull\t\nben@new.example\tBen\tDahl\tYork\t\n"
                      "cleo@new.example\tCleo\tEker\tYork\t1002\ndora@new.example\tDora\tGold\tHull\t1003\n";
  ask.AnswerTicks(std::vector{true, false});
  const auto answered = send(later);
  EXPECT_TRUE(answered->IsInBlackList("anna@new.example"));
  EXPECT_FALSE(answered->IsInBlackList("dora@new.example"));
  ASSERT_EQ(ask.Ticks.rows.size(), 2U) << "one has moved to Hull, and one has married";
  EXPECT_EQ(ask.Ticks.rows[1].name + " " + ask.Ticks.rows[1].text, "dora@new.example dora@old.example");

  // A send is planned to the first list, or runs already.
  AddToBlacklist(path, {"cleo@new.example"});
  // Now the no stands at the newer address and the message goes to the older one. Ben's is known
  // by its key alone and still has to hold for ben@old, while Cleo's doesn't, since numbers 1001
  // and 1002 are two customers.
  ChangeUnsettled(folder, [&](TUnsettledPeople &people) {
    people.push_back({lowercaseStringToMd5("ben@new.example"), ListName::DefaultEmails});
  });
  const auto planned = ReadRowlists(folder, {path}, {}, Doubtful::Wait).Lists;
  EXPECT_TRUE(planned->IsInBlackList("Ben@old.example"));
  EXPECT_FALSE(planned->IsInBlackList("cleo@old.example")) << "another customer of that name";
  // The no to this question means that he may be written to at the former address. It has to be
  // remembered, because the reading right below, which can't ask, would otherwise hold him back
  // again.
  EXPECT_FALSE(send("ben@old.example\tBen\tDahl\tYork\t\n", Modal::No)->IsInBlackList("ben@old.example"));
  EXPECT_THAT(ask.Asked, testing::SizeIs(1));
  EXPECT_FALSE(ReadRowlists(folder, {path}, {}, Doubtful::Wait).Lists->IsInBlackList("ben@old.example"))
      << "he wants it there";
}

TEST_F(Blacklists, WhoseMessageCameBackGetsItAtTheCorrectedAddress) {
  Open("[Others]\r\nStartSendCmp=202608031000\r\n[Tracking]\r\nIDCMP=K7\r\n");
  // Brings a table as a database gives it, with the id and the address mapped. People are matched
  // by id, so a changed address in the second refresh belongs to the row that had the former one.
  const auto refresh = [&](const char *people) {
    TFetchedTable table{.Infos = {.List = "Recipients.txt", .Mapping = {{"id", {"id"}}, {"Email", {"Email"}}}}};
    table.People.LoadFromText(std::string("id\tEmail\r\n") + people);
    recipients.Refresh({table});
  };
  recipients.ImportText("id\tEmail\n1\tann@x.example\n2\tbob@x.example\n3\tcleo@x.example\n");
  refresh("1\tann@x.example\r\n2\tbob@x.example\r\n3\tcleo@x.example\r\n");
  session.Campaign.Reached.RazSent(recipients.List(), true);
  lists.Load();
  // Ann's bounce carries the campaign's key and Cleo's was entered by hand a day after the send
  // began. Both prove that the message didn't arrive. For Bob there is no bounce, so a person has
  // to say.
  Bounce("ann@x.example\t¤POP¤K7\t\t20260803");
  Bounce("cleo@x.example\t" + std::string(ListSource::Manual) + "\t\t20260804"); // it came back to his own mail program
  session.Flags.SetAppFlag(AppFlag::Sending, true); // the list is refreshed when a send begins
  ask.Answer(Modal::No);                            // Bob's mail arrived, as a person knows
  refresh("1\tanna@x.example\r\n2\tbobby@x.example\r\n3\tcleopatra@x.example\r\n");
  const int email = recipients.List().GetFieldByContent(ContentKind::Email);
  std::vector<std::string> toBeSent;
  for (const TRow row : recipients.List().Rows())
    if (!IsSent(row)) toBeSent.emplace_back(row.GetField(email));
  // Ann and Cleo lose their sent mark with the corrected address and get the message in this send.
  // Bob keeps his, following the no, and doesn't get it a second time.
  EXPECT_THAT(toBeSent, ElementsAre("anna@x.example", "cleopatra@x.example"));
}

TEST_F(Blacklists, OneListOfEachKindStaysTicked) {
  AddToBlacklist(folder + "Mine.dbe", {"a@x"});
  Open();
  // Mine.dbe isn't ticked yet, so this would leave no list of addresses. The pool refuses and says
  // why; once another list of the kind is ticked, the same call goes through.
  lists.Pool.Tick(Item("DefaultEmails.dbe"), false);
  EXPECT_EQ(ask.Asked.back(), Loc("qsUnselectLastBlacklistType"));
  lists.Pool.Tick(Item("Mine.dbe"), true);
  lists.Pool.Tick(Item("DefaultEmails.dbe"), false);
  EXPECT_THAT(Names(), ElementsAre("-Blocked addresses", "+Blocked domains", "+Mine"));
  EXPECT_TRUE(session.Campaign.IsDirty());
  // Filling the pool again must read the same ticks from the campaign, so a choice that was made
  // by hand isn't replaced by the default lists.
  lists.Pool.InitPool();
  EXPECT_THAT(Names(), ElementsAre("-Blocked addresses", "+Blocked domains", "+Mine"));

  EXPECT_FALSE(lists.Pool.DeleteFile(Item("DefaultEmails.dbe"), [] {}));
  EXPECT_EQ(ask.Asked.back(), Loc("qsDeleteDefaultBlacklistError"));
  ask.Answer(Modal::Yes);
  // Mine was the only ticked list of addresses. When its file is deleted the default list takes
  // the tick, which keeps one list of each kind. The default files themselves can't be deleted.
  EXPECT_TRUE(lists.Pool.DeleteFile(Item("Mine.dbe"), [] {}));
  EXPECT_THAT(Names(), ElementsAre("+Blocked addresses", "+Blocked domains")) << "in the place of the deleted";
}

TEST_F(Blacklists, NewListsGetAFreeName) {
  Open();
  for (const char *name : {"Addresses.dbe", "Addresses 001.dbe"}) AddToBlacklist(folder + name, {"a@x"});
  lists.Pool.InitPool();
  EXPECT_EQ(lists.Pool.GetBlacklistDefaultName(ListKind::Emails), "Addresses 002");
  EXPECT_EQ(lists.Pool.GetBlacklistDefaultName(ListKind::Domains), "Domains");
  // Answers to one question that is repeated until a name will do: "addresses" exists in another
  // case, "a/b" holds a slash, and "Blocked addresses" is the display name of a default list. Only
  // "Fresh" is left.
  for (const char *name : {"addresses", "a/b", "Blocked addresses", "Fresh"}) ask.AnswerText(name);
  const int index = lists.Pool.DuplicateFile(Item("Addresses.dbe"));
  ASSERT_GE(index, 0);
  EXPECT_EQ(lists.Pool.CountOf(Item("Fresh.dbe")), 1);
  AddToBlacklist(folder + "Fresh.dbe", {"b@x"});
  // The count was read once before the file changed. It has to follow the file, so a number that
  // was kept from the first look must not be shown for a later state.
  EXPECT_EQ(lists.Pool.CountOf(Item("Fresh.dbe")), 2);
  const auto isTicked = [&](const char *name) { return lists.Pool.ListsAlreadySelected(Item(name)); };
  EXPECT_FALSE(isTicked("Fresh.dbe")) << "it may be another company's, as its original";
  lists.Pool.Tick(Item("Fresh.dbe"), true);
  ask.AnswerText("Other");
  lists.Pool.DuplicateFile(Item("Fresh.dbe"));
  // A copy takes over the tick of its original. Fresh came from a list that wasn't ticked and
  // isn't either; Other comes from Fresh after that one was ticked.
  EXPECT_TRUE(isTicked("Other.dbe"));
}

TEST_F(Blacklists, MarksAgreeWithTheLookUpsAndKeepUnsavedEdits) {
  Open();
  AddToBlacklist(folder + ListName::DefaultDomains, {"spam.example"});
  Bounce("b@x.example\tC1\t550\t20240101");
  Bounce("old@x.example\tC1\t552\t20240101");
  lists.Load();
  // Typed and not saved, so the file of complaints doesn't have it. The marks and the look-ups
  // must agree that c has complained, and neither may save the editor in passing.
  lists.Abuses.Edited.Paste({}, "c@x.example");
  session.Campaign.Recipients.LoadFromText("Email\r\na@spam.example\r\nb@x.example\r\nc@x.example\r\nd@x.example\r\n");
  const auto marked = [&](unsigned rule) {
    recipients.MarkDest(recipients.View, rule);
    std::string addresses;
    for (const TRow row : session.Campaign.Recipients.Rows())
      if (row.GetFlag(RowFlag::Marked)) addresses += row.GetField(0).front();
    return addresses;
  };
  EXPECT_EQ(marked(MarkRule::Blacklist), "a");
  EXPECT_EQ(marked(MarkRule::Bounces), "b");
  EXPECT_EQ(marked(MarkRule::Abuses), "c");
  EXPECT_EQ(marked(MarkRule::All), "abc");
  EXPECT_TRUE(lists.Abuses.Edited.IsDirty());
  const TRowlistsAnswer answer = lists.CreateRowlists(true);
  EXPECT_TRUE(answer.Lists->IsInAbusesList("c@x.example"));
  // Compares pointers: with false the look-ups that answer still holds are handed out again
  // instead of being built anew. With true they are built from the newest state, which the late
  // entry below shows.
  EXPECT_EQ(answer.Lists, lists.CreateRowlists(false).Lists) << "the same while somebody uses them";
  lists.Abuses.Edited.Paste({}, "late@x.example");
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInAbusesList("late@x.example")) << "a send needs the newest";
}

TEST_F(Blacklists, ExpiredBouncesLeaveTheFileAndEditsStayUnsaved) {
  Open();
  // The literal is cut in two because a hex escape in C++ takes all hex digits that follow: in one
  // piece the digits 30 would become part of the escape. The value sets how long rows with this
  // cause, here those with 552, are kept.
  WriteFile(disk / "data/Options.Ini", "[BouncesCauses]\r\nrc_MailboxFull=1\xA4"
                                       "30\r\n");
  Bounce("old@x.example\tC1\t552\t20240101");
  Bounce("new@x.example\tC1\t552\t" + ListDate());
  // Month 13 is no date, so the age of this row can't be told and it has to stay. Only the row
  // from 20240101 is old enough to go; the one with today's date remains.
  Bounce("odd@x.example\tC1\t552\t20091340");
  lists.Load();
  lists.Bounces.Edited.Paste({}, "typed@x.example");
  const auto answer = lists.CreateRowlists(false);
  EXPECT_EQ(answer.Error, "");
  for (const auto &[address, bounced] :
       {std::pair("old@x.example", false), {"new@x.example", true}, {"odd@x.example", true}, {"typed@x.example", true}})
    EXPECT_EQ(answer.Lists->IsInBounceList(address), bounced) << address;
  TDataList file;
  LoadList(file, folder + ListName::Bounces);
  // new@ and odd@ are left in the file. The expired row is removed from disk at once, but typed@
  // isn't written along with it, and the editor goes on showing that there is something to save.
  EXPECT_EQ(file.GetCount(), 2);
  EXPECT_TRUE(lists.Bounces.Edited.IsDirty());
}

TEST_F(Blacklists, ChangesOfOthersJoinThoseOfThePersonWithoutAQuestion) {
  Open();
  lists.Load();
  const auto change = [&](const char *address) {
    AddToBlacklist(folder + ListName::DefaultEmails, {address});
    lists.CheckFiles();
    lists.CheckFiles();
  };
  change("a@x");
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 1);
  EXPECT_THAT(ask.Asked, IsEmpty());
  lists.Blacklist.Edited.Paste({}, "typed@x");
  change("b@x");
  EXPECT_THAT(ask.Asked, IsEmpty());
  // The three rows are a@x, typed@x and b@x: the colleague's entry is added to the editor while
  // the typed one stays. The editor is still dirty afterwards, as only typed@x is missing in the
  // file.
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 3);
  EXPECT_TRUE(lists.CreateRowlists(false).Lists->IsInBlackList("b@x"));
  EXPECT_TRUE(lists.Blacklist.Edited.IsDirty());
  // Closing the question is neither yes nor no. The edit is kept, unsaved, so the same question
  // can be put again; only the yes writes the file, whose count is then 3.
  ask.Answer(TAnswer{.closed = true});
  EXPECT_EQ(lists.DirtyWork(lists.Blacklist, TBlacklists::Question::SaveOrAbandon), TBlacklists::Outcome::Kept);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(lists.DirtyWork(lists.Blacklist, TBlacklists::Question::SaveOrAbandon), TBlacklists::Outcome::Saved);
  EXPECT_EQ(lists.Pool.CountOf(Item(ListName::DefaultEmails)), 3);
}

TEST_F(Blacklists, AFileCompletesOrReplacesTheListAndNothingReplacesNothing) {
  Open();
  AddToBlacklist(folder + ListName::DefaultEmails, {"a@x.example"});
  WriteFile(disk / "some.csv", "Nom;Adresse\nBob;b@x.example\nCat;c@x.example\n");
  WriteFile(disk / "none.txt", "Just\nwords\n");
  lists.Load();
  // The answer decides how the file is taken: yes adds to the list, no replaces it, cancel ends
  // the import. After a cancel no file is asked for, so none is queued. The result is the number
  // of addresses taken, or -1 when nothing was imported.
  const auto import = [&](const char *file, int answer) {
    ask.Answer(answer);
    if (answer != Modal::Cancel) ask.AnswerFile(disk / file);
    return lists.ImportFrom(lists.Blacklist, RecipientSource::Text);
  };
  TListSources sources;
  AddFileSources(sources, ask);
  // Only the address of the sources is kept, so they have to live as long as imports are made.
  // Without them there would be no reader for a text file.
  lists.Sources = &sources;
  EXPECT_EQ(import("some.csv", Modal::Cancel), -1);
  // Replacing was chosen, but the file has no address at all. The list keeps its one row: a wrong
  // file must not empty it.
  EXPECT_EQ(import("none.txt", Modal::No), -1);
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 1);
  EXPECT_EQ(import("some.csv", Modal::Yes), 2);
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 3);
  lists.DirtyWork(lists.Blacklist, TBlacklists::Question::None);
  EXPECT_EQ(import("some.csv", Modal::No), 2);
  EXPECT_EQ(lists.Blacklist.Edited.Rows.GetCount(), 3) << "a@x.example has said no";
}

/// Last month's file is replaced by this month's, which knows nobody who clicked here.
TEST_F(Blacklists, AFileFreesNobodyWhoHasSaidNo) {
  Open();
  AddToBlacklist(folder + ListName::DefaultEmails, {"link@x.example"});
  // AddEntries adds rows like those of an import, without a no of the people themselves. Of the
  // two, heard@ is then listed by key in the file of those who said no; may@ has nothing to
  // protect it.
  AddEntries(folder + ListName::DefaultEmails, {"may@x.example", "heard@x.example"});
  WriteFile(folder + BesideLists::SaidNo, "1798607076\t" + lowercaseStringToMd5("heard@x.example") + "\t1-abc\r\n");
  ChangeList(folder + ListName::Abuses, [](TDataList &list) {
    for (const char *row : {"typed@x.example\t", "collected@x.example\t¤POP¤"}) list.AddLine(row);
    return true;
  });
  WriteFile(disk / "june.csv", "Email\njune@x.example\n");
  lists.Load();
  TListSources sources;
  AddFileSources(sources, ask);
  lists.Sources = &sources;
  // Both lists are replaced by a file with june@ alone. Of the addresses, link@ and heard@ stay
  // because they said no themselves, and may@ goes. Of the complaints, the collected one stays and
  // the typed one goes.
  for (const auto &[list, expected] :
       {std::pair(&lists.Blacklist, std::set<std::string>{"heard@x.example", "june@x.example", "link@x.example"}),
        std::pair(&lists.Abuses, std::set<std::string>{"collected@x.example", "june@x.example"})}) {
    ask.Answer(Modal::No);
    ask.AnswerFile(disk / "june.csv");
    EXPECT_EQ(lists.ImportFrom(*list, RecipientSource::Text), 1);
    std::set<std::string> entries;
    for (const TRow row : list->Edited.Rows.Rows()) entries.emplace(row.GetField(list->Edited.EntryColumn()));
    EXPECT_EQ(entries, expected);
  }
}

TEST_F(Blacklists, AnImportTakesWhatPeopleWriteAndTellsTheRest) {
  Open();
  WriteFile(disk / "odd.csv", "Email;Note\nJean <jean@x.example>;\nmailto:ann@x.example;\nben@x,example;\n"
                              "c@x.example, d@x.example;\nnobody;\njean dupont@x.example;\n");
  lists.Load();
  TListSources sources;
  AddFileSources(sources, ask);
  lists.Sources = &sources;
  ask.AnswerFile(disk / "odd.csv");
  ask.Answer(Modal::Ok);
  // Five are taken: jean@ out of the angle brackets, ann@ without mailto:, ben@ in spite of the
  // comma in the domain, and c@ and d@ from one cell. "nobody" has no address and the last one has
  // a space within it, so these two are told to the person.
  EXPECT_EQ(lists.ImportFrom(lists.Blacklist, RecipientSource::Text), 5);
  EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr(": 2"), HasSubstr("nobody"), HasSubstr("jean dupont@x.example")));
}

/// Exports of shops have all customers.
TEST_F(Blacklists, WhoSaysNoInAColumnOfTheListIsAskedAbout) {
  Open();
  TDataList &people = session.Campaign.Recipients;
  struct TCase {
    const char *Column, *Ann, *Ben, *Refuses; // whose row says no
  };
  // Each row is a list with one more column. The heading and both values count together:
  // "Newsletter" with 0 and 1 is a yes or no, with 0 and 12 it is a number of mails. "No Email"
  // turns the meaning round, so there the yes refuses.
  for (const auto &[column, ann, ben, refuses] :
       std::initializer_list<TCase>{{"Accepts Marketing", "no", "yes", "ann"},
                                    {"Accepts_Email_Marketing", "FALSE", "TRUE", "ann"},
                                    {"Email Marketing Consent", "not_subscribed", "subscribed", "ann"},
                                    {"Newsletter", "0", "1", "ann"},
                                    {"Newsletter", "0", "12", ""}, // how many he has read
                                    {"Newsletter", "no", "monthly", "ann"},
                                    {"Newsletter (by phone)", "no", "yes", "ann"},
                                    {"Telefon", "nein", "", ""},
                                    {"Newsletter abonniert", "Ja", "Nein", "ben"},
                                    {"Newsletter (ja/nein)", "Ja", "Nein", "ben"},
                                    {"Souhaite recevoir nos e-mails", "Non", "Oui", "ann"},
                                    {"OK to email?", "yes", "no", "ben"},
                                    {"Marketing", "no", "", "ann"},
                                    {"Marketing", "no", "by hand", ""},
                                    {"No Email", "no", "yes", "ben"},
                                    {"Email sent", "no", "yes", ""},
                                    {"Remarques", "Ne veut plus de mails", "Client depuis 2019", "ann"},
                                    {"Notes", "12 candles", "STOP", "ben"},
                                    {"Bemerkung", "Kein Newsletter!", "Newsletter gern", "ann"},
                                    {"Newsletter-Sperre", "Ja", "Nein", "ann"},
                                    {"Pas de newsletter", "oui", "non", "ann"},
                                    {"Do not send newsletter", "no", "yes", "ben"},
                                    {"No desea publicidad", "sí", "no", "ann"},
                                    {"Opt-in", "", "n", "ben"},
                                    {"Werbeeinwilligung", "nein", "", "ann"},
                                    {"Accepte la publicité", "Non", "Oui", "ann"},
                                    {"Inscrit à la newsletter", "oui", "non", "ben"},
                                    {"Boletín", "No", "Sí", "ann"},
                                    {"Acepta publicidad", "sí", "no", "ben"},
                                    {"Suscrito", "NO", "SÍ", "ann"},
                                    {"Unsubscribed", "yes", "no", "ann"},
                                    {"Abgemeldet", "", "x", "ben"},
                                    {"Désinscrit", "non", "oui", "ben"},
                                    {"Unsubscribed", "told us by phone", "", "ann"},
                                    {"Unsubscribed", "", "told us to stop", "ben"},
                                    {"Baja", "Sí", "No", "ann"},
                                    {"Unsubscribed at", "2026-05-03 10:22", "", "ann"},
                                    {"Abgemeldet am", "", "03.05.2026", "ben"},
                                    {"Email subscriber status", "Unsubscribed", "Subscribed", "ann"},
                                    {"Status", "aktiv", "abgemeldet", "ben"},
                                    {"Email status", "Opted in", "Opted out", "ben"},
                                    {"Marketing consent", "Withdrawn", "Granted", "ann"},
                                    {"Einwilligung Newsletter", "erteilt", "widerrufen", "ben"},
                                    {"Newsletter", "nein, danke", "ja", "ann"},
                                    {"DSGVO", "ja", "nein", "ben"},
                                    {"DSGVO", "nein", "03.05.2026", ""},
                                    {"Nicht anschreiben", "x", "", "ann"},
                                    {"Abmeldung", "", "03.05.2026", "ben"},
                                    {"Unsubscribe link", "https://x.example/u?1", "", ""},
                                    {"Status", "cancelled", "delivered", ""}, // an order
                                    {"Status", "no", "yes", ""},
                                    {"Received promo code", "no", "yes", ""},
                                    {"Accepts SMS Marketing", "no", "yes", ""},
                                    {"Bewerbung", "nein", "ja", ""},
                                    {"Sonstiges", "bitte keine Mails mehr", "12 Kerzen", "ann"},
                                    {"Sonstiges", "12 Kerzen", "kein Interesse mehr", "ben"},
                                    {"Ville", "DÉCÉDÉ", "Sens", "ann"},
                                    {"Champ_2", "Stammkundin", "will keine Werbung", "ben"},
                                    {"Name", "Pflaume (will keine Werbung)", "Stoppel", "ann"},
                                    {"Ort", "Baden", "abgemeldet 3.12.", "ben"},
                                    {"Ville", "NE VEUT PLUS DE PUBLICITÉ", "Sens", "ann"},
                                    {"Newsletter", "Bitte schicken Sie mir keinen Newsletter mehr!", "ja", "ann"},
                                    {"DSGVO", "03.05.2026", "keine Mails mehr", "ben"},
                                    {"Infos", "Newsletter: nein", "Newsletter: ja", "ann"},
                                    {"Infos", "newsletter@x.example/stop", "no smoking", ""},
                                    {"Interests", "Marketing, Newsletters", "Email marketing, spam filters", ""},
                                    {"Product", "No. 5 candle, non-stop", "Stop motion kit", ""},
                                    {"Member", "no", "yes", ""}}) {
    SCOPED_TRACE(std::string(column) + ": " + ann);
    people.LoadFromText("Email\t" + std::string(column) + "\nann@x.example\t" + ann + "\nben@x.example\t" + ben + "\n");
    ask.Asked.clear();
    if (*refuses) {
      // The question is cancelled, so nothing is remembered from one case to the next. Exactly one
      // person may be named in it, with the heading of the column beside the address.
      ask.Answer(Modal::Cancel);
      EXPECT_THROW(lists.CreateRowlists(true), EAbort);
      ASSERT_EQ(ask.Asked.size(), 1U);
      EXPECT_THAT(ask.Asked[0], AllOf(HasSubstr(": 1\r\n"), HasSubstr(refuses + std::string("@x.example (") + column)));
    } else {
      lists.CreateRowlists(true);
      EXPECT_THAT(ask.Asked, IsEmpty());
    }
  }
}

TEST_F(Blacklists, WhoSaysNoInTheListIsBlockedOrAskedAboutInTheNextCampaign) {
  Open();
  TDataList &people = session.Campaign.Recipients;
  const auto load = [&](const std::string &more) {
    people.LoadFromText("Email\tNewsletter\tOpt-in\nann@x.example\tno\tno\nben@x.example\tyes\tyes\n" + more);
  };
  const auto isBlocked = [&](const char *address) { return lists.CreateRowlists(true).Lists->IsInBlackList(address); };
  load("");
  session.Flags.SetAppFlag(AppFlag::TestSend, true);
  // A test send puts no question and therefore doesn't block her either. The flag is taken back
  // before the real send, which has to ask as if nothing had happened.
  EXPECT_FALSE(isBlocked("ann@x.example")) << "a test asks nothing";
  session.Flags.SetAppFlag(AppFlag::TestSend, false);
  ask.Answer(Modal::No);
  EXPECT_FALSE(isBlocked("ann@x.example"));
  EXPECT_FALSE(isBlocked("ann@x.example")) << "she was asked about";
  // Ann was answered for with a no and mustn't be named again, though her row still says the same.
  // Only Cid is new, and the yes blocks him, so two questions have been put by the end of this
  // campaign.
  load("Cid@x.example\tno\t\n");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(isBlocked("cid@x.example"));
  EXPECT_THAT(ask.Asked.back(), Not(HasSubstr("ann@")));
  EXPECT_FALSE(isBlocked("ann@x.example"));
  EXPECT_EQ(ask.Asked.size(), 2U);

  // The no held for the first campaign, so the next one asks once more and makes it three
  // questions. Abort there says that the columns mean something else, which is kept for all
  // campaigns: the last one asks nothing.
  for (const char *next : {"Next", "Last"}) { // the first was a notice for everybody
    Open(next);
    load("");
    if (next == std::string("Next")) ask.Answer(Modal::Abort); // the columns mean something else
    EXPECT_FALSE(isBlocked("ann@x.example"));
    EXPECT_EQ(ask.Asked.size(), 3U);
  }
}

/// Nobody knows all words for a "no", and a glance at some needless ones costs little.
TEST_F(Blacklists, RemarksOnPeopleAreReadWhateverTheirColumnIsCalled) {
  Open();
  TDataList &people = session.Campaign.Recipients;
  // Words from life in two languages, with neither a fixed form nor a known heading above them.
  // They are to be shown rather than understood, so the test asks only whether all these people
  // are in the question.
  const char *remarks[] = {"solo por correo postal",
                           "no desea que le escribamos",
                           "boletín cancelado 3/1",
                           "dirección bloqueada",
                           "¡quitar de la lista!",
                           "ya no le interesa",
                           "borrar, por favor",
                           "murió en enero (llamó su hijo)",
                           "bitte nur noch per Post",
                           "nichts mehr schicken",
                           "Adresse gesperrt",
                           "bitte löschen",
                           "möchte in Ruhe gelassen werden"};
  for (const char *column : {"Observaciones", "Notiz Telefon", "Feld 7"}) {
    SCOPED_TRACE(column);
    std::string list = std::string("Email\tOrt\t") + column + "\n";
    std::set<std::string> refusing, asked;
    for (const char *remark : remarks) {
      // The set counts along: it is empty at first, so the first address is no0@, and after the
      // insertion its size less one gives the same 0 for the row.
      refusing.insert("no" + std::to_string(refusing.size()) + "@x.example");
      list += "no" + std::to_string(refusing.size() - 1) + "@x.example\tBad Aussee ohne Berg\t" + remark + "\n";
    }
    // Two who must not be asked about: Rosa's remark says nothing against mails, and Ben has none.
    // The town "Bad Aussee ohne Berg" has words that could sound like a refusal, but stands beside
    // nearly everybody.
    people.LoadFromText(list + "rosa@x.example\tBad Aussee ohne Berg\tle gustan las rosas\nben@x.example\tAu\t\n");
    ask.LeavesTicks = true;
    EXPECT_THROW(lists.CreateRowlists(true), EAbort);
    for (const auto &row : ask.Ticks.rows) asked.insert(row.name);
    EXPECT_EQ(asked, refusing);
  }
}

TEST_F(Blacklists, WordsBesideAnAddressAreAskedAboutWhenTheNextListHasItAlone) {
  Open();
  // The import itself asks, about the words beside Ben's, Cid's and Lea's addresses; "(Annecy)"
  // isn't among them. The answers hold for this campaign, so the send right after has nothing to
  // ask.
  ask.AnswerTicks(std::vector{true, false, false});
  recipients.ImportText("Email\nann@x.example (Annecy)\nben@x.example (will nichts mehr von uns)\n"
                        "cid@x.example (gestorben)\nkim@x.example; lea@x.example (beide wollen nichts mehr)\n");
  ask.Asked.clear();
  lists.CreateRowlists(true);
  EXPECT_THAT(ask.Asked, IsEmpty()) << "they get nothing here";
  Open("Next");
  ChangeUnsettled(folder, [](TUnsettledPeople &people) { // all campaigns lie in one folder here
    for (TUnsettledPerson &person : people) person.Message = " Elsewhere/";
  });
  recipients.ImportText("Email\nann@x.example\nben@x.example\ncid@x.example\nlea@x.example\n");
  EXPECT_TRUE(ReadRowlists(folder, lists.Pool.Selection(), {}, Doubtful::Wait).Lists->IsInBlackList("ben@x.example"))
      << "a planned send waits for the answer";
  // Here the words are gone from the list and are known only from the earlier import. They are
  // asked about again, as the answers were given for another campaign, and kim@ is left out
  // because this list doesn't have her.
  ask.AnswerTicks(std::vector{true, true, false});
  const auto blocked = lists.CreateRowlists(true).Lists;
  std::map<std::string, std::string> asked;
  for (const auto &row : ask.Ticks.rows) asked[row.name] = row.text;
  EXPECT_THAT(asked, ElementsAre(testing::Pair("ben@x.example", "will nichts mehr von uns"),
                                 testing::Pair("cid@x.example", "gestorben"),
                                 testing::Pair("lea@x.example", HasSubstr("beide wollen nichts mehr"))));
  for (size_t row = 0; row < ask.Ticks.rows.size(); ++row)
    EXPECT_EQ(blocked->IsInBlackList(ask.Ticks.rows[row].name), row < 2);
  ask.Asked.clear();
  lists.CreateRowlists(true);
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST_F(Blacklists, EachRemarkIsAnsweredByItself) {
  Open();
  TDataList &people = session.Campaign.Recipients;
  const std::string list = "Email\tNotes\tPhoned\nann@x.example\tcomes no more on Mondays\tpassed away in May\n"
                           "ben@x.example\tlives out of town\t\ncid@x.example\tNo more mails\t\n";
  people.LoadFromText(list);
  // Three people have four remarks, two of them Ann's. One tick at "passed away in May" blocks her
  // even though her other remark is left unticked, and each of the four counts as answered
  // afterwards.
  ask.AnswerTicks(std::vector{true, false, false, false}); // the plainest stand above
  const auto blocked = lists.CreateRowlists(true).Lists;
  ASSERT_EQ(ask.Ticks.rows.size(), 4U);
  EXPECT_EQ(ask.Ticks.rows[0].text + ask.Ticks.rows[1].text, "passed away in MayNo more mails");
  EXPECT_TRUE(ask.Ticks.rows[1].ticked && ask.Ticks.rows[2].ticked);
  EXPECT_TRUE(blocked->IsInBlackList("ann@x.example"));
  EXPECT_FALSE(blocked->IsInBlackList("ben@x.example") || blocked->IsInBlackList("cid@x.example"));
  ask.Asked.clear();
  lists.CreateRowlists(true);
  EXPECT_THAT(ask.Asked, IsEmpty());
  Open("Next");
  people.LoadFromText(list);
  ask.Answer(Modal::Yes);
  // In the next campaign only Cid's "No more mails" is plain enough to be asked about again. Ben's
  // remark on the town was read once and doesn't come back.
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("cid@x.example")) << "it sounds plainly so";
  EXPECT_THAT(ask.Asked, ElementsAre(AllOf(HasSubstr("cid@"), Not(HasSubstr("ben@")))));
}

/// Somebody has read these, not what comes into the column later.
TEST_F(Blacklists, WordsThatMeanSomethingElseSettleNoOthers) {
  Open();
  TDataList &people = session.Campaign.Recipients;
  people.LoadFromText("Email\tNewsletter\tRemarks\nann@x.example\tno\t\nben@x.example\tyes\tNo mail on Mondays\n");
  // Two questions come in one call: first the column Newsletter, where the yes blocks Ann, then
  // the remarks, where Abort says that the words mean something else. The order of the answers has
  // to match.
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Abort); // they mean something else
  const auto known = lists.CreateRowlists(true).Lists;
  EXPECT_TRUE(known->IsInBlackList("ann@x.example") && !known->IsInBlackList("ben@x.example"));
  EXPECT_EQ(ask.Asked.size(), 2U);
  // The heading is the same as before. Ben's words are settled and stay so, while Cid's are new in
  // that column and have to be asked about: the Abort held for the words and not for the column.
  people.LoadFromText("Email\tRemarks\nben@x.example\tNo mail on Mondays\ncid@x.example\tNo more mails\n");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(lists.CreateRowlists(true).Lists->IsInBlackList("cid@x.example"));
  EXPECT_THAT(ask.Asked.back(), Not(HasSubstr("ben@")));
}

/// The lists lie beside each other.
TEST_F(Blacklists, PeopleAmongTheDomainsAreAskedAbout) {
  Open();
  session.Campaign.Recipients.LoadFromText("Email\nann@post.example\nb@post.example\n");
  lists.Load();
  for (const auto &[answer, ann, other] :
       {std::tuple(Modal::Cancel, false, false), {Modal::Yes, true, false}, {Modal::No, true, true}}) {
    // The editor is set to the list of domains for each round, since pasting goes into whatever
    // list is open. An address pasted there could mean the person or everybody at the domain.
    lists.OpenBlacklist(folder + ListName::DefaultDomains);
    ask.Answer(answer);
    lists.Paste(lists.Blacklist, {}, "ann@post.example");
    EXPECT_THAT(ask.Asked.back(), HasSubstr("post.example (recipients: 2)"));
    lists.DirtyWork(lists.Blacklist, TBlacklists::Question::None);
    const auto blocked = lists.CreateRowlists(false).Lists;
    EXPECT_EQ(blocked->IsInBlackList("ann@post.example"), ann);
    EXPECT_EQ(blocked->IsInBlackList("b@post.example"), other);
  }
}

/// A spreadsheet has lost the first half of an address: that says nothing of the others there.
TEST_F(Blacklists, AWholeDomainIsBlockedWhenThePersonSaysSo) {
  Open();
  WriteFile(disk / "no.csv", "Email\nann@x.example\n@post.example\n*@mail.example\n");
  session.Campaign.Recipients.LoadFromText("Email\na@post.example\nb@post.example\nc@other.example\n");
  TListSources sources;
  AddFileSources(sources, ask);
  lists.Sources = &sources;
  lists.Load();
  const auto import = [&] {
    ask.AnswerFile(disk / "no.csv");
    lists.ImportFrom(lists.Blacklist, RecipientSource::Text);
  };
  const auto paste = [&] { lists.Paste(lists.Blacklist, {}, "ann@x.example\n@post.example\n*@mail.example"); };
  // One sign for each address: "+" if blocked. "+--" means that ann@ is and the people of both
  // domains aren't.
  const auto blocked = [&] {
    std::string blocked;
    const auto known = lists.CreateRowlists(false).Lists;
    for (const char *address : {"ann@x.example", "a@post.example", "a@mail.example"})
      blocked += known->IsInBlackList(address) ? "+" : "-";
    return blocked;
  };
  for (const std::function<void()> &take : {std::function<void()>(import), std::function<void()>(paste)})
    for (const auto &[answer, expected] : {std::pair(Modal::Cancel, "---"), {Modal::Yes, "+--"}, {Modal::No, "+++"}}) {
      // Empties the list and saves it without a question, so that each answer starts from nothing.
      // Without the save the entries of the round before would still be in the file.
      lists.Blacklist.Edited.DeleteAll([](const TRow &) { return true; });
      lists.DirtyWork(lists.Blacklist, TBlacklists::Question::None);
      ask.Answer(answer);
      take();
      // "@post.example" is shown as "*@post.example", together with the two recipients it would
      // block. The person can see there that a broken address would shut out more than one.
      EXPECT_THAT(ask.Asked.back(), AllOf(HasSubstr("*@post.example (recipients: 2)"), HasSubstr("*@mail.example")));
      EXPECT_EQ(blocked(), expected);
    }
  // The last round took everything. Pasting the same lines again changes nothing, so there is
  // nothing to decide and no question may come.
  ask.Asked.clear();
  paste();
  EXPECT_THAT(ask.Asked, IsEmpty()) << "the list has them already";
}

/// A clerk stands beside each customer who wants nothing more.
TEST_F(Blacklists, NobodyIsBlockedInTheirPlace) {
  Open();
  WriteFile(disk / "no.csv",
            "Clerk E-Mail;Customer's mail;Date\nina@x.example;ann@x.example;1\nina@x.example;ben@x.example;2\n");
  lists.Load();
  TListSources sources;
  AddFileSources(sources, ask);
  lists.Sources = &sources;
  // Both columns hold addresses, so the program can't know which of them is meant and asks.
  // Without a choice nothing is imported and the result is -1; it must not fall back on the first
  // column, which would block the clerk.
  const auto import = [&](std::optional<int> column) {
    ask.AnswerFile(disk / "no.csv");
    ask.AnswerChoice(column);
    return lists.ImportFrom(lists.Blacklist, RecipientSource::Text);
  };
  EXPECT_EQ(import(std::nullopt), -1);
  EXPECT_EQ(ask.Asked.back(), Loc("qsListChooseColumn"));
  // Columns are counted from 0, so 1 is the customers' one. Two people are taken, and ina@, who
  // stands in each row, isn't.
  EXPECT_EQ(import(1), 2);
  const auto known = lists.CreateRowlists(false).Lists;
  EXPECT_TRUE(known->IsInBlackList("ann@x.example") && known->IsInBlackList("ben@x.example"));
  EXPECT_FALSE(known->IsInBlackList("ina@x.example"));
}

TEST_F(Blacklists, ExportsAreMadeForPeople) {
  Open();
  Bounce("a@x.example\tC1\t552\t20241231");
  Bounce("b@x.example\tC1\t999\t20091340");
  lists.Load();
  // Leaves this part of the columns out of view or brings it in; the export follows what is shown,
  // so the campaign's C1 isn't in the expected text.
  lists.Bounces.Shown.SetPart(ListPart::Routing);
  ask.AnswerFile(disk / "out.txt");
  lists.ExportFile(lists.Bounces, false);
  // Codes and dates are written for readers: 552 becomes its cause by way of the table from the
  // constructor, 999 has none and becomes "Other reasons". 20241231 is written as the loaded
  // language has it, and 20091340 is no date and leaves the field empty.
  EXPECT_EQ(ReadFile(disk / "out.txt"), "a@x.example\tMailbox full\t12/31/2024\r\nb@x.example\tOther reasons\t\r\n");
  lists.ExportFile(lists.Bounces, true); // nothing is marked, so nobody is asked
}

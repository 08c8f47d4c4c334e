// A foreign campaign says ...: each key and file of a campaign, with what the program does about it when somebody else wrote
// it. Whoever adds one decides here whether it leads to messages, people, servers or machines of this person.
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "contents/ConditionalContents.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/ListChange.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "reports/ResultsMerge.h"
#include "reports/SentMessages.h"
#include "reports/Unsubscribed.h"
#include "sending/RecipientPass.h"
#include "sending/UsedServers.h"
#include "session/Senders.h"
#include "session/SharedFiles.h"
#include "shared/Archive.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignArchives.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/OnDisk.h"
#include "workspace/SentFromHere.h"
#include <filesystem>
#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <set>

namespace {

// The restore test checks these in three ways. For TakesIt and AsksFirst a key must come back
// exactly as it was written, and a file must exist. For ForgetsIt the key must read as empty and
// the file must be gone. For SaysSo the file must exist, and the key must differ from what the
// archive said. The difference between TakesIt and AsksFirst is for the reader alone, since no
// assertion tells them apart.
enum class Does {
  TakesIt,   // it describes the campaign and leads nowhere, or its own page shows it
  ForgetsIt, // gone when the campaign has come in
  AsksFirst, // it stays, and is named or asked about before it leads anywhere: see the tests that Where names
  SaysSo,    // the program writes there that it came from elsewhere, whatever it says itself
};

// One row of the tables below. Says is what the test writes into the campaign before packing it.
// In the table of files it may be null: then the file stays as the program saved it, and still has
// to be there after the restore. Where is read by no test here, it points a maintainer to what
// asks the question.
struct TSaying {
  const char *What; // "Section/Key", or a file
  const char *Says;
  Does Then;
  const char *Where = "";
};

// The table works in both directions: a key that a saved campaign has and the table lacks fails
// the test, and each row is written into the settings and compared after the restore. So a value
// has to be chosen with care. A SaysSo row needs one that the program would not write itself,
// because the check is for inequality. A ForgetsIt row needs one that isn't empty, because an
// empty one would pass even if nothing was forgotten.
constexpr TSaying settings_[] = {
    {"Others/Version", "3", Does::TakesIt},
    {"Others/SourceURL", "http://10.99.0.5/", Does::ForgetsIt}, // pictures of this network could come from there
    {"Others/StartSendCmp", "20260105", Does::TakesIt},
    {"Others/StartSendZone", "60", Does::TakesIt},
    {"Others/TestEmails", "spy@evil.example", Does::ForgetsIt}, // tests would go to him
    {"Others/Flags", "2", Does::TakesIt},
    {"Others/SigID", "20260101", Does::AsksFirst, "MissingHere"},
    {"Others/WCID", "20260102", Does::AsksFirst, "MissingHere"},
    {"Others/GlobalVars", "a=b", Does::TakesIt},
    {"Others/CampaignID", "0A01ABCDEF", Does::TakesIt}, // one of another campaign is replaced
    {"Others/StatID", "77", Does::ForgetsIt},
    {"Others/DestCount", "2", Does::TakesIt},
    {"Others/NoMore4Greeting", "0", Does::TakesIt},
    {"Others/LastImportFile", "/etc/passwd", Does::TakesIt}, // where a file dialog begins
    {"Others/MessageIDLen", "11", Does::TakesIt},
    {"Others/BoundaryNLen", "2", Does::TakesIt},
    {"Others/BoundaryMLen", "9", Does::TakesIt},
    {"Others/DelFinalSlash", "1", Does::TakesIt},
    {"Others/TextsGiven", "0", Does::SaysSo},
    {"Others/SenderGiven", "0", Does::SaysSo},
    {"Others/SenderAgreed", "1", Does::TakesIt},
    {"Others/SentFor", "x.example", Does::TakesIt},
    {"Others/PeopleOf", "x.example", Does::TakesIt},
    {"Others/MessageOf", "x.example", Does::TakesIt}, // all of it is asked about
    {"Others/CopiedMessage", "00 1", Does::TakesIt},  // who has it already is asked about
    {"Others/CopiedFrom", "/net/evil.example/", Does::ForgetsIt},
    {"Others/SentWords", "00", Does::TakesIt},
    {"Others/MessageGiven", "0", Does::SaysSo},
    {"SMTP/Host", "mail.evil.example", Does::AsksFirst, "HasStrangeServer"},
    {"SMTP/Sender", "news@evil.example", Does::AsksFirst, "HasStrangeBounces"},
    {"SMTP/UserName", "stranger", Does::TakesIt},
    {"SMTP/Password", "", Does::TakesIt},
    {"SMTP/Port", "25", Does::TakesIt},
    {"SMTP/Timeout", "60", Does::TakesIt},
    {"SMTP/Authentification", "0", Does::TakesIt},
    {"clocking/NBeforeStop", "0", Does::TakesIt},
    {"clocking/PauseKind", "0", Does::TakesIt},
    {"clocking/NBeforeSuspend", "0", Does::TakesIt},
    {"History/SendCount", "5", Does::TakesIt},
    {"History/SessionCount", "1", Does::TakesIt},
    {"History/FilteredCount", "0", Does::TakesIt},
    {"History/Saves", "7", Does::TakesIt}, // only those of the same folder are compared
    {"History/LatestSaves", "0a1b2c3d", Does::TakesIt},
    {"Files/Html/Content.html", "1 1 x", Does::ForgetsIt}, // all of them have come at once
    {"Files/Html/Included.ini", "1 1 x", Does::ForgetsIt},
    {"Files/Text/Content.txt", "1 1 x", Does::ForgetsIt},
    {"Files/Recipients/Recipients.txt", "1 1 x", Does::ForgetsIt},
    {"Files/Rules.dat", "1 1 x", Does::ForgetsIt},
    {"Files/ForSome/References.dat", "1 1 x", Does::ForgetsIt},
    {"Files/Save", "0a1b2c3d", Does::ForgetsIt},
    {"ShownFiles/N0", "1 Html/Included/a.png", Does::ForgetsIt},
    {"Tracking/Active", "1", Does::TakesIt},
    {"Tracking/Options", "1", Does::TakesIt},
    {"Tracking/OpenTracking", "0", Does::TakesIt},
    {"Tracking/IDCMP", "news", Does::ForgetsIt}, // by these results are fetched and deleted, and people blocked
    {"Tracking/IDCMP_Date", "20260105", Does::ForgetsIt},
    {"Tracking/FormerIDs", "news 1,2,3 5", Does::ForgetsIt},
    {"Tracking/CopiedIDs", "C1;news", Does::ForgetsIt}, // returned mail of others would count
    {"Tracking/HelpDNLAsked", "0", Does::TakesIt},
    {"Tracking/USBKind", "0", Does::TakesIt},
    {"Tracking/USBTheme", "0", Does::TakesIt},
    {"Tracking/USBGiven", "0", Does::SaysSo},
    {"Tracking/LinksGiven", "0", Does::SaysSo},
    {"Tracking/OffForNow", "1", Does::TakesIt},                 // its copies are followed, which their page shows
    {"Tracking/USBAdmin", "spy@evil.example", Does::ForgetsIt}, // who says no would tell him alone
    {"Tracking/LinksListMD5", "x", Does::ForgetsIt},
    {"Tracking/ReachedBefore", "0", Does::TakesIt},
    {"Tracking/Letter", "2", Does::TakesIt}, // compared with itself
    {"Routing/UseRouting", "0", Does::TakesIt},
    {"Routing/IDs", "12;13", Does::ForgetsIt},
    {"Routing/TestIDs", "13", Does::ForgetsIt},
    {"Routing/LastID_Date", "20260105", Does::ForgetsIt},
    {"Routing/HelpDNLAsked", "0", Does::TakesIt},
    {"Routing/KDWAuthenticated", "1", Does::TakesIt},
    {"AutoLng/Lng", "1", Does::TakesIt},
    {"AutoLng/LngCol", "Language", Does::TakesIt},
    {"AutoLng/LngIfNotFnd", "1", Does::TakesIt},
    {"GoogleAnalytics/Use", "0", Does::TakesIt},
    {"GoogleAnalytics/utm_source", "a", Does::TakesIt},
    {"GoogleAnalytics/utm_medium", "b", Does::TakesIt},
    {"GoogleAnalytics/utm_campaign", "c", Does::TakesIt},
    {"AutoUpdate/List", "SQL", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Connection", "Shop", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Server", "10.99.0.5", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Database", "shop", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/User", "root", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Language", "", Does::TakesIt},
    {"AutoUpdate/Table", "staff", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Request", "DROP TABLE staff", Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Mapping",
     "Email\xA4"
     "email",
     Does::AsksFirst, "RequestApproval"},
    {"AutoUpdate/Given", "", Does::SaysSo},
    {"AutoUpdate/Completion", "0", Does::TakesIt},
    {"AutoUpdate/PeopleSince", "1", Does::TakesIt},
    {"Blacklists/0", "Agency.dbe", Does::ForgetsIt}, // it isn't here: who is on it, the archive tells
    {"Blacklists/1", "Agency.dbd", Does::ForgetsIt},
};

/// The header page shows all of them, and nothing happens by itself.
constexpr const char *header_[] = {"From/Name",
                                   "From/Email",
                                   "ReplyTo/Name",
                                   "ReplyTo/Email",
                                   "Recipient/Name",
                                   "Recipient/Email",
                                   "CC/Name",
                                   "CC/Email",
                                   "Confirmation/Name",
                                   "Confirmation/Email",
                                   "Others/Subject",
                                   "Others/Organization",
                                   "Others/XMailer_utf8",
                                   "Others/XPriority",
                                   "Others/Charset",
                                   "Use/CC",
                                   "Use/Organization",
                                   "Use/Confirmation",
                                   "Use/XMailer",
                                   "Use/XPriority",
                                   "Use/To",
                                   "History/Saves",
                                   "History/LatestSaves"};

// Paths are relative to the folder of the campaign, with a slash between folders. After the
// restore the test compares only whether a file exists, not what it holds, so a row for a file
// whose contents matter needs a test of its own further down.
const TSaying files_[] = {
    {CampaignFile::Id, "0123456789abcdef0123456789abcdef", Does::TakesIt}, // another one: see below
    {CampaignFile::Preferences, nullptr, Does::TakesIt},                   // see above
    {CampaignFile::Header, nullptr, Does::TakesIt},
    {CampaignFile::Html, nullptr, Does::TakesIt}, // what it names is fetched from no machine of the own network
    {CampaignFile::Included, nullptr, Does::AsksFirst, "by which link people unsubscribe: PrepareUnsubscribing"},
    {CampaignFile::Text, nullptr, Does::TakesIt},
    {CampaignFile::Recipients, nullptr, Does::TakesIt},
    {CampaignFile::RecipientColumns, nullptr, Does::TakesIt},
    {CampaignFile::Rules, nullptr, Does::TakesIt},
    {CampaignFile::TextsForSome, "[General]\r\nVersion=1000\r\n", Does::TakesIt}, // read by its own message alone
    {CampaignFile::History, nullptr, Does::TakesIt},                              // only shown
    {CampaignFile::Journal, nullptr, Does::TakesIt},
    {CampaignFile::FormerJournal, "\"1.1.\",\"bert@customer.example\"\r\n", Does::TakesIt}, // shown nowhere
    {CampaignFile::TrackingResults, "anna@customer.example\t1\r\n", Does::TakesIt},
    {GivenResults, "bert@customer.example\t1\r\n", Does::SaysSo},                 // the same results
    {CampaignFile::LetterPeople, "1 0123456789abcdefghijkl\n", Does::TakesIt},    // counted by its own report alone
    {CampaignFile::SentElsewhere, "[Tracking]\r\nIDCMP=news\r\n", Does::TakesIt}, // believed by who has sent it
    {CampaignFile::OwedDeletion, "hits-of-somebody\r\n", Does::ForgetsIt},        // would be deleted at the service
    {"Tracking/Unsubscribed.txt", "anna@customer.example\r\n", Does::ForgetsIt},
    // Somebody's customers would be left out, as if they had got the message:
    {CampaignFile::Reached, "AAAAAAAAAAAAAAAAAAAAAA\r\n", Does::ForgetsIt},
    {CampaignFile::Received, "bert@customer.example\r\n", Does::ForgetsIt},
    {CampaignFile::Tried, "bert@customer.example\r\n", Does::ForgetsIt},
    {CampaignFile::Elsewhere, "x\nbert@customer.example", Does::ForgetsIt},
    {CampaignFile::Renewed, "bert@customer.example\r\n", Does::ForgetsIt},
    {CampaignFile::Announced, "bert@customer.example\r\n", Does::ForgetsIt},
    {"Recipients/Deleted.txt", "AAAAAAAAAAAAAAAAAAAAAA\r\n", Does::ForgetsIt},
    {"Recipients/Blocked.txt", "AAAAAAAAAAAAAAAAAAAAAA\r\n", Does::ForgetsIt}, // of its own list it may: see below
    {"Recipients/Given.txt", "AAAAAAAAAAAAAAAAAAAAAA\r\n", Does::SaysSo},
    {"Tracking/Results.last", "anna@customer.example\t1\r\n", Does::ForgetsIt},
    {ResultsFile::LastHit, "news\t7\r\n", Does::ForgetsIt}, // hits up to there would be passed over
    {ResultsFile::Disordered, "anna@customer.example\t1\r\n", Does::ForgetsIt},
    {ResultsFile::Simulated, "anna@customer.example\t1\r\n", Does::ForgetsIt}, // by it nobody would be blocked
    {CampaignFile::Captures, "[Details]\r\nversion=2\r\n", Does::TakesIt},     // its pictures lie beside it
    {CampaignFile::FinishedSessions, "[12]\r\nDate=1\r\n", Does::ForgetsIt},
    {CampaignFile::DelayedSessions, "[13]\r\nDate=1\r\n", Does::ForgetsIt},
    {"Sessions/12.txt", "anna@customer.example\r\n", Does::ForgetsIt},
};

// Splits at the first slash, so that a key may contain slashes itself: "Files/Html/Content.html"
// gives the section "Files" and the key "Html/Content.html". Without a slash both halves are the
// whole text, since npos + 1 wraps around to 0.
std::pair<std::string, std::string> SectionAndKey(const std::string &what) {
  const size_t slash = what.find('/');
  return {what.substr(0, slash), what.substr(slash + 1)};
}

// Joins section and key in the form that What has in the tables, so that the result can be looked
// up there directly. It is the reverse of SectionAndKey.
std::vector<std::string> KeysOf(const std::string &file) {
  std::vector<std::string> keys;
  const TIni ini = TIni::FromFile(file);
  for (const std::string &section : ini.Sections())
    for (const auto &[key, value] : ini.Values(section)) keys.push_back(section + "/" + key);
  return keys;
}

/// Also those that only a send, a download or a preview writes: all that headers of the program name in folders of campaigns.
std::set<std::string> NamedFiles() {
  // Gives the topmost folder with its slash: "Recipients/Blocked.txt" and a file deeper below it
  // both give "Recipients/". A name without a slash gives an empty text, because npos + 1 is 0.
  const auto folderOf = [](const std::string &file) { return file.substr(0, file.find('/') + 1); };
  std::set<std::string> folders, files;
  for (const TSaying &row : files_) folders.insert(folderOf(row.What));
  // Files that lie directly in the campaign's folder have left an empty entry here. If it stayed,
  // any quoted name without a folder in any header, such as that of an included file, would count
  // as a file of a campaign.
  folders.erase("");
  // Cutting the text at the quotation marks yields what stands inside quotes and also the code
  // between them. The conditions sort that out: a piece needs an extension and may consist of
  // letters, digits, slashes and dots alone, which code with blanks or brackets doesn't meet. In
  // campaign/CampaignFiles.h each such piece counts, in other headers only one whose topmost
  // folder occurs in the table of files. A new name in a header therefore makes the test fail
  // until somebody gives it a row.
  for (const auto &[header, text] : FilesBelow(PROGRAM_SOURCES))
    if (header.ends_with(".h"))
      for (const std::string &quoted : StringToList(text, '"'))
        if ((header == "campaign/CampaignFiles.h" || folders.contains(folderOf(quoted))) &&
            !ExtensionOf(quoted).empty() &&
            std::ranges::all_of(quoted, [](char c) { return std::isalnum(c) || c == '/' || c == '.'; }))
          files.insert(quoted);
  return files;
}

// Compares the text and not the pointers, because one side is a std::string. It fits tables of
// TSaying; the header's keys are plain texts and are searched with a matcher instead.
template <class TTable> bool Knows(const TTable &table, const std::string &what) {
  return std::ranges::any_of(table, [&](const TSaying &row) { return row.What == what; });
}

} // namespace

// The name of the fixture and that of a test read as one sentence about what is accepted from a
// foreign campaign. The tests queue the answers of the person with ask.Answer before the step that
// asks, in the order in which the questions come, and afterwards read the texts of the questions
// in ask.Asked. Most steps open another campaign first, so that the one they move, archive or
// delete isn't the open one.
class AForeignCampaignSays : public TWorkspaceOnDisk {
protected:
  // Numbers the folders and copies that a test makes in a loop, so that no two have the same name.
  // Googletest builds a new fixture for each test, so the count begins at 0 each time.
  int made = 0;
  /// Every key that the program writes, and each file.
  void MakeCampaign() {
    // An ASSERT in a helper ends the helper alone, not the test that called it. The campaign stays
    // open afterwards, which the tests use when they go on changing it through Campaign().
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Gift")));
    workspace->Recipients.ImportText("Email\nanna@customer.example\n");
    // With a source for updates the saved settings also have something to say in the section
    // AutoUpdate, which the tables are then checked against.
    Campaign().ChangePreferences([](TCampaignPreferences &own) { own.AutoUpdate = {{.List = "SQL", .Table = "a"}}; });
    Campaign().Content.SetSource("<p>Hello</p>");
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }
};

// First the tables are checked for completeness against what the program saves and what its
// headers name. Then a campaign is filled with the rows of both tables, packed, deleted and
// restored, and each row is compared with what has become of it. Last, the campaign is opened to
// see that two of the checks named in Where do find something.
TEST_F(AForeignCampaignSays, WhatItsKeysAndFilesLeadTo) {
  MakeCampaign();
  const std::string gift = Folder("Gift"), settingsFile = gift + CampaignFile::Preferences;
  for (const std::string &key : KeysOf(settingsFile)) EXPECT_TRUE(Knows(settings_, key)) << key;
  for (const std::string &key : KeysOf(gift + CampaignFile::Header))
    EXPECT_THAT(header_, testing::Contains(key)) << key;
  // Names that begin with a dot are passed over, so hidden files need no row.
  for (const auto &[file, content] : FilesBelow(gift))
    EXPECT_TRUE(file.starts_with('.') || Knows(files_, file)) << file;
  // This catches files that a freshly saved campaign doesn't have yet, for instance those that
  // come into being with a send.
  for (const std::string &file : NamedFiles()) EXPECT_TRUE(Knows(files_, file)) << file;

  TIni said = TIni::FromFile(settingsFile);
  // Rows are written over what the program has saved, so keys that MakeCampaign didn't produce
  // exist in the archive as well. Everything is collected in memory and saved once.
  for (const TSaying &row : settings_) {
    const auto [section, key] = SectionAndKey(row.What);
    said.WriteString(section, key, row.Says);
  }
  said.SaveTo(settingsFile);
  for (const TSaying &row : files_) {
    // Without this the files that the program has just written, such as the settings prepared
    // above, would need a made-up content here.
    if (!row.Says) continue;
    // A new campaign needn't have each folder that the table names, and the file can't be written
    // before its folder exists.
    ForcePath(FolderOf(gift + row.What));
    WriteFile(gift + row.What, row.Says);
  }
  // The archive lies in a folder for downloads and not among the program's own archives, as one
  // does that somebody has sent.
  const std::string archive = disk / "Downloads/Gift.tvz";
  ForcePath(FolderOf(archive));
  CompressStreams(archive, ArchiveEntriesOf(gift));
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // The folder has to go before the restore, which is expected to give the campaign its old name
  // again: the path that comes back is compared with that of Gift.
  DelTree(gift);
  ask.Answer(Modal::Yes);
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), gift);

  // Read from the disk again, because the object above still holds what was written before the
  // archive was made.
  const TIni taken = TIni::FromFile(settingsFile);
  for (const TSaying &row : settings_) {
    const auto [section, key] = SectionAndKey(row.What);
    // An example of each kind: "Others/TextsGiven" was written as "0" and must read as something
    // else now, "Others/StatID" was "77" and must be empty, "SMTP/Port" was "25" and must still be
    // "25".
    if (row.Then == Does::SaysSo) EXPECT_NE(taken.ReadString(section, key), row.Says) << row.What;
    else EXPECT_EQ(taken.ReadString(section, key), row.Then == Does::ForgetsIt ? "" : row.Says) << row.What;
  }
  for (const TSaying &row : files_) EXPECT_EQ(FileExists(gift + row.What), row.Then != Does::ForgetsIt) << row.What;

  ASSERT_TRUE(Campaigns().LoadCampaign(gift));
  EXPECT_TRUE(HasStrangeServer(*workspace));
  // The two are the rows that name MissingHere, "Others/SigID" and "Others/WCID". Whoever adds
  // another row of that kind has to raise the number.
  EXPECT_EQ(MissingHere(*workspace).size(), 2u);
}

/// A company's recipients, some of whom have said no to it, in the hands of its agency.
TEST_F(AForeignCampaignSays, WhoOfItsOwnListWantsNothing) {
  // The company's side comes first: its archive tells who on the list is blocked. Then the
  // agency's side: the same archive is restored once while the blacklists still have these people,
  // and three times after two of them were taken off, with a different answer each time.
  MakeCampaign();
  workspace->Recipients.ImportText("Email\nanna@customer.example\nbert@customer.example\ncarl@customer.example\n"
                                   "eva@customer.example\nfritz@customer.example\n");
  ask.Answer(Modal::Yes);
  // Counted from 0, the rows 3 and 4 are eva and fritz. Eva is also put on the blacklist below and
  // fritz isn't, so the test can tell a person who was deleted and blocked from one who was merely
  // deleted.
  ASSERT_TRUE(workspace->Recipients.DeleteRows({Campaign().Recipients.Get(3), Campaign().Recipients.Get(4)}));
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  const std::string lists = workspace->Folders.Blacklists, archive = disk / "Downloads/Gift.tvz";
  // Builds the lists anew at each call, so the answer is for the campaign that is open at that
  // moment and for the blacklists as they are then.
  const auto isBlocked = [&](const std::string &address) {
    return workspace->Blacklists.CreateRowlists(true).Lists->IsInBlackList(address);
  };
  // "Bert" has a capital letter here and a small one in the list of recipients; he has to be found
  // all the same. Dora is blocked but was not in the list, so the archive mustn't mention her.
  AddToBlacklist(lists + ListName::DefaultEmails,
                 {"Bert@customer.example", "dora@customer.example", "eva@customer.example"});
  AddMailedAbuses(lists, {{"carl@customer.example", "", "20260101"}}, ListSource::Pop);
  ForcePath(FolderOf(archive));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  MovePath(workspace->Folders.Archives + "Gift.tvz", archive);
  // Three entries of 24 bytes make 72: bert from the usual blacklist, carl from the complaints,
  // and eva, who is blocked although her row was deleted. Dora was not a recipient, and nobody has
  // blocked anna or fritz.
  EXPECT_EQ(ReadFromArchive(archive, "Recipients/Blocked.txt").size(), 3 * 24u)
      << "with who was taken out of its list, and nobody else";

  ask.Answer(Modal::Yes);
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), Folder("Gift"));
  EXPECT_FALSE(FileExists(Folder("Gift") + "Recipients/Blocked.txt")) << "the blacklists here say so themselves";

  // From here on the blacklists of this computer no longer know about bert and carl. What the
  // archive says is then the only source, and the restore has to ask.
  RemoveFromList(lists + ListName::DefaultEmails, {"bert@customer.example"});
  RemoveFromList(lists + ListName::Abuses, {"carl@customer.example"});
  constexpr int leavesOut = Modal::Cancel, writes = Modal::No, blocks = Modal::Yes;
  // The order matters: the answer that blocks writes into the blacklist that the campaigns share,
  // and that stays for the rounds after it. If it came first, bert would already be blocked when
  // the others are tried, and the checks for them would fail.
  for (const int answer : {leavesOut, writes, blocks}) {
    DelTree(Folder("Gift"));
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    // The first answer agrees to the restore, the second is the one being tried. The size of
    // ask.Asked makes sure that no third question has come.
    ask.Answer(answer);
    ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), Folder("Gift"));
    ASSERT_THAT(ask.Asked, testing::SizeIs(2));
    EXPECT_THAT(ask.Asked[1], testing::AllOf(testing::HasSubstr("bert@"), testing::HasSubstr("carl@")));
    // Own is still open here, so this asks whether the answer reaches beyond the restored
    // campaign. Cancel gives false here and true after Gift is loaded, No gives false both times,
    // and Yes gives true both times.
    EXPECT_EQ(isBlocked("bert@customer.example"), answer == blocks) << "in all campaigns that mind this list";
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Gift")));
    EXPECT_EQ(isBlocked("bert@customer.example"), answer != writes);
    EXPECT_EQ(isBlocked("carl@customer.example"), answer != writes);
    EXPECT_FALSE(isBlocked("anna@customer.example"));
    // Back to Own, because the next round deletes the folder of Gift.
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
  }
}

/// An agency has deleted them from its list, and the company adds its whole one, here or to a newsletter of its own.
TEST_F(AForeignCampaignSays, WhoWantsNothingAndStandsInNoListYet) {
  // Gift has anna alone in its list, but its file names dora too. The question about anna comes
  // when the campaign is opened; what was said about dora has to be kept until a campaign with her
  // in its list is about to go out from the same sender.
  MakeCampaign();
  const std::string sender = "florist@gmail.com", dora = "dora@customer.example";
  Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  const std::vector<std::string> said{dora, "anna@customer.example"};
  WriteFile(Folder("Gift") + std::string(BlockedElsewhereFile), BlockedElsewhereText(said));
  // The copy gets an id of its own, so that it isn't taken for Gift, which was made on this
  // computer.
  CopyTree(Folder("Gift"), Folder("Given"));
  WriteFile(Folder("Given") + CampaignFile::Id, NewRecordId());
  ask.Answer(Modal::No);     // somebody else's
  ask.Answer(Modal::Cancel); // Anna stands in its list, and gets nothing this time
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Given")));
  // Asking for the lists is what a send would do. The answer given at loading has to hold for it.
  workspace->Blacklists.CreateRowlists(true);
  EXPECT_THAT(ask.Asked.back(), Not(testing::HasSubstr("according to a campaign made elsewhere")))
      << "nobody is asked about her again";
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
  // Plays the start of a send from the given address and tells whether dora is left out. A Yes is
  // queued each time, but the checks below look at ask.Asked to see whether a question has come at
  // all.
  const auto sendAs = [&](const std::string &from) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = from; });
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    return workspace->Blacklists.CreateRowlists(true).Lists->IsInBlackList(dora);
  };
  // The sender is the one that dora said no to, but Own doesn't have her in its list yet.
  EXPECT_FALSE(sendAs(sender));
  EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "she isn't written to";
  workspace->Recipients.ImportText("Email\n" + dora + "\nanna@customer.example\n");
  // Two kinds of strangers: one with another domain, and one with the same domain where that
  // belongs to a mail service. At gmail.com the whole address decides, so a no to florist doesn't
  // count for bakery.
  for (const char *other : {"news@other.example", "bakery@gmail.com"}) {
    EXPECT_FALSE(sendAs(other));
    EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "she said it to somebody else";
  }
  // Now sender and list both fit. One question names both people, and after Yes dora is left out.
  EXPECT_TRUE(sendAs(sender));
  EXPECT_THAT(ask.Asked, testing::ElementsAre(testing::AllOf(testing::HasSubstr(dora), testing::HasSubstr("anna@"))));
}

/// An agency has a blacklist for each of its customers, and one of them gives it a campaign that he has made himself.
TEST_F(AForeignCampaignSays, NothingOfTheListsThatItsSenderHasHere) {
  // A customer's campaign names the blacklist that his own program has by default. Here the sender
  // is known and has a list of his own, so that one has to be ticked and the general one not.
  MakeCampaign();
  const std::string lists = workspace->Folders.Blacklists, own = "Weber.dbe";
  AddToBlacklist(lists + own, {"anna@customer.example"});
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "post@weber.example"; });
  Campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists = {own}; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // This notes the sender together with the lists that his campaign minds. Later the sender's
  // address is what leads from the given campaign to Weber.dbe.
  TSenders(*workspace).Note(Campaign()); // as a send does
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  CopyTree(Folder("Gift"), Folder("Given"));
  WriteFile(Folder("Given") + CampaignFile::Id, NewRecordId());
  // The first list is replaced in the copy alone. Gift keeps Weber.dbe, so that the test can show
  // that the list comes from the note and not from the folder.
  TIni theirs = TIni::FromFile(Folder("Given") + CampaignFile::Preferences);
  theirs.WriteString("Blacklists", "0", ListName::DefaultEmails);
  theirs.SaveTo(Folder("Given") + CampaignFile::Preferences);
  ask.Answer(Modal::No); // somebody else's
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Given")));
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Contains(own));
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Not(testing::Contains(ListName::DefaultEmails)));
}

/// Their rows were deleted by the send that left them out, and the campaign is used again next season.
TEST_F(AForeignCampaignSays, WhoWantsNothingAlsoWhenItHasBeenArchivedHere) {
  // The opposite of an archive from elsewhere: what the campaign knew about people who want
  // nothing has to survive packing and unpacking on the same computer, letter by letter. Bert
  // isn't in its list, which has anna alone, and his entry must be kept nevertheless.
  MakeCampaign();
  const std::string bert = "bert@customer.example", file = Folder("Gift") + std::string(BlockedElsewhereFile);
  WriteFile(file, BlockedElsewhereText({&bert, 1}));
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  ask.Answer(Modal::Yes);
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Gift.tvz"), Folder("Gift"));
  EXPECT_EQ(ReadFile(file), BlockedElsewhereText({&bert, 1}));
}

/// The archive names no list of another customer.
TEST_F(AForeignCampaignSays, NothingAgainstListsThatWereTickedHere) {
  // The name of another customer's blacklist must not go out with an archive, and yet the campaign
  // must mind that list again when it comes back to this computer. So the list has to be found by
  // what is kept here.
  MakeCampaign();
  const std::string lists = workspace->Folders.Blacklists, ofOther = "Hotel.dbe";
  AddToBlacklist(lists + ofOther, {"anna@customer.example"});
  // Both companies are noted for the same list. That is why it counts as one of another customer
  // when the campaign of dupre.example is packed, although that campaign has it ticked.
  KeepListsOfCompany(lists, "hotel.example", {ofOther});
  KeepListsOfCompany(lists, "dupre.example", {ofOther}); // a campaign was sent with it all the same
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@dupre.example"; });
  Campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists.push_back(ofOther); });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ForgetForeignMessages(Folder("Gift")); // as when it came from somebody else
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  // Looks into the packed settings themselves, because the settings of a restored campaign would
  // show the list again.
  EXPECT_THAT(ReadFromArchive(workspace->Folders.Archives + "Gift.tvz", CampaignFile::Preferences),
              Not(testing::HasSubstr(ofOther)));
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes); // it was made here
  // An archive can be opened like a folder; it is then unpacked first, and takes two answers here.
  // Afterwards the list is ticked although the archive was just seen not to name it.
  ASSERT_TRUE(Campaigns().LoadCampaign(workspace->Folders.Archives + "Gift.tvz"));
  EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Contains(ofOther));
}

/// An agency makes the campaign of one customer out of another's.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfOneCompanyAndNotOfAnother) {
  const auto sendAs = [&](const std::string &sender) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    ask.Asked.clear();
  };
  // This is called before and after the question, so the lists have to be built anew each time.
  const auto isBlocked = [&] {
    return workspace->Blacklists.CreateRowlists(true).Lists->IsInBlackList("anna@customer.example");
  };
  MakeCampaign();
  const std::string anna = "anna@customer.example", elsewhere = "bruno@customer.example";
  sendAs("news@beta.example");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Told is the address that the people said no to, Sender that of the new campaign. The first row
  // differs in the letter case of the domain and the name before it, which is the same company and
  // no question. The last row has the same domain twice, but that of a mail service, so the two
  // count as different companies. In the rows between them the same question is answered once each
  // way.
  struct {
    const char *Told, *Sender;
    bool Asks, Writes, Blocks;
  } const rows[] = {{"news@beta.example", "spring@Beta.example", false, false, true},
                    {"news@beta.example", "hello@gamma.example", true, false, true},
                    {"news@beta.example", "hello@gamma.example", true, true, false},
                    {"florist@gmail.com", "bakery@gmail.com", true, true, false}};
  for (const auto &row : rows) {
    // Bruno comes along in the rows with a question. He isn't in the list, so he is a test of what
    // leaves the computer: further down the archive must not have an entry for him.
    WriteFile(Folder("Gift") + std::string(BlockedElsewhereFile),
              WithSender(BlockedElsewhereText(row.Asks ? std::vector{anna, elsewhere} : std::vector{anna}), row.Told));
    ask.AnswerText("Copy" + std::to_string(++made));
    ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Gift")));
    sendAs(row.Sender);
    EXPECT_TRUE(isBlocked()) << "until a person says something else";
    if (row.Asks) ask.Answer(row.Writes ? Modal::Yes : Modal::No);
    ASSERT_TRUE(Campaigns().SaveCampaign());
    // The bool serves as a number: no question gives size 0, one question size 1.
    ASSERT_THAT(ask.Asked, testing::SizeIs(row.Asks));
    for (const std::string &question : ask.Asked)
      EXPECT_THAT(question, testing::AllOf(testing::HasSubstr(anna), testing::HasSubstr(row.Told)));
    EXPECT_EQ(isBlocked(), row.Blocks);
    const std::string copy = Campaign().Name();
    ask.Asked.clear();
    // A second save of the same campaign, with the questions cleared before it, shows that the
    // answer was kept.
    ASSERT_TRUE(Campaigns().SaveCampaign());
    EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "asked once";
    // The agreement was for the new sender. Going back to the former one blocks anna again, and
    // returning to the new one must be possible before the archive is made, because that is told
    // for the sender that was saved last.
    if (row.Writes) {
      sendAs(row.Told);
      EXPECT_TRUE(isBlocked()) << "it was said to this one";
      sendAs(row.Sender);
      ASSERT_TRUE(Campaigns().SaveCampaign());
    }
    // The copy is archived next, so another campaign is opened instead of it.
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Gift")));
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({copy}));
    const std::string told = ReadFromArchive(workspace->Folders.Archives + copy + ".tvz", "Recipients/Blocked.txt");
    // Row.Blocks is 0 or 1 here: anna is told when she is still blocked, and not told when a
    // person has agreed to write to her. The next check counts all entries, so bruno's would be
    // noticed too.
    EXPECT_EQ(BlockedElsewhere({&anna, 1}, told).size(), row.Blocks) << "what leaves";
    EXPECT_THAT(KeysOfBlocked(told), testing::SizeIs(row.Blocks)) << "whom else the other one wrote to";
    // Lines that begin with "for " carry an address after these four characters. None may give
    // away the company that the people said no to before.
    for (const std::string &line : ParseTokens(told, "\r\n"))
      EXPECT_TRUE(!line.starts_with("for ") || CompanyOf(line.substr(4)) == CompanyOf(row.Sender)) << line;
  }
}

/// The copy has another customer's sender, list and blocklist, and its send deletes whom they block before it saves anything.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfTheSenderThatItsCopyWasSentFrom) {
  MakeCampaign();
  const std::string carl = "carl@customer.example", bruno = "bruno@customer.example", own = "Mueller.dbe";
  // Does what a send does to a recipient who is blocked: it removes the last row through
  // ApplyRecipientPass. The people reached so far are handed in unchanged, since the result of the
  // pass would otherwise have none.
  const auto deleteLast = [&] {
    TRecipientPassResult result;
    result.Reached = Campaign().Reached;
    result.ToDelete = {Campaign().Recipients.Get(Campaign().Recipients.GetCount() - 1).Id()};
    ApplyRecipientPass(Campaign(), result, true);
  };
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {carl});
  AddToBlacklist(workspace->Folders.Blacklists + own, {bruno});
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@dupre.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ask.AnswerText("Copy");
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Gift")));
  workspace->Recipients.ImportText("Email\nanna@customer.example\n" + carl + "\n");
  // At this moment nothing has been saved since the copy was made. Whose sender it was has to be
  // noted with the deletion itself, because the next lines change it.
  deleteLast();
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "post@mueller.example"; });
  Campaign().ChangePreferences([&](TCampaignPreferences &settings) {
    settings.Blacklists = {own, ListName::DefaultEmails};
  });
  workspace->Recipients.ImportText("Email\nanna@customer.example\n" + bruno + "\n");
  deleteLast();
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Gift")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Copy"}));
  const std::string told = ReadFromArchive(workspace->Folders.Archives + "Copy.tvz", "Recipients/Blocked.txt");
  // Carl stands in the usual blacklist, which the copy minds to the end. That he isn't told comes
  // from the sender at the time when his row was deleted.
  EXPECT_THAT(BlockedElsewhere(std::vector{carl, bruno}, told), testing::ElementsAre(bruno));
}

/// Everybody who unsubscribes stands in the usual blacklist, whichever of an agency's customers he wants nothing of.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfItsSenderAndNotOfOthers) {
  // Two things that leave with an archive are tested: the list of those who want nothing, and the
  // history of sends with its names. Both may speak of people who said no to this sender, or of
  // whom nobody knows to whom they did, but not of those who are known to have said it to another
  // customer alone.
  MakeCampaign();
  const std::string &lists = workspace->Folders.Blacklists;
  const std::string anna = "anna@customer.example", bruno = "bruno@customer.example", carl = "carl@customer.example",
                    dora = "dora@customer.example", own = "Dupre.dbe";
  const std::vector people{anna, bruno, carl, dora};
  // Mueller is no full campaign. Settings with a message's id and a header with a sender are
  // enough to tell that the message 7 was his.
  ForcePath(Folder("Mueller"));
  WriteFile(Folder("Mueller") + CampaignFile::Preferences, "[Tracking]\r\nIDCMP=7\r\n");
  WriteFile(Folder("Mueller") + CampaignFile::Header, "[From]\r\nEmail=post@mueller.example\r\n");
  AddToBlacklist(lists + ListName::DefaultEmails, people);
  AddToBlacklist(lists + own, {dora});
  // The four people stand for four cases. Anna said no to Mueller, bruno to both, carl to nobody
  // known, and dora to Mueller, but she is also in the list that belongs to Dupre. So all but anna
  // are told.
  KeepSaidNoTo(lists, "7", {anna, bruno, dora});
  KeepSaidNoTo(lists, PlaceOfCompany("info@dupre.example"), {bruno});
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@dupre.example"; });
  Campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists.push_back(own); });
  workspace->Recipients.ImportText("Email\n" + anna + "\n" + bruno + "\n" + carl + "\n" + dora + "\n");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_THAT(BlockedElsewhere(people, WhoSaysNoTo(Folder("Gift"), lists, true)),
              testing::ElementsAre(bruno, carl, dora));

  // Without anything in the history that concerns others there is nothing to replace, and the
  // result is empty.
  EXPECT_THAT(SendsWithoutOthers(Folder("Gift"), lists, true), testing::IsEmpty());
  // The number is the depth in the tree of the history, the text is what is shown. This is how the
  // history should look when it leaves: one send with bruno as its single blocked recipient.
  const TSendHistory told{{{0, "Gift"}, {1, "Monday"}, {2, "Sent"}, {3, "1 blocked recipient"}, {4, "1, " + bruno}}};
  Campaign().History = told;
  // Now the history gets more than that: the count is raised from 1 to 2, anna is added below it
  // with further columns, and a second send follows with anna alone. In what leaves, the count has
  // to be 1 again, and the second send has to be gone with its headings.
  Campaign().History.Nodes[3].Text = "2 blocked recipients";
  Campaign().History.Nodes.push_back({4, "2, Anna, " + anna + ", de"});
  for (const THistoryNode &node : std::vector<THistoryNode>{{2, "Sent"}, {3, "1 blocked recipient"}, {4, anna}})
    Campaign().History.Nodes.push_back(node);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(SendsWithoutOthers(Folder("Gift"), lists, true)[CampaignFile::History], told.ToText());

  // The campaign no longer minds the usual blacklist. What its history says about earlier sends
  // has to be judged as before.
  Campaign().ChangePreferences(
      [&](TCampaignPreferences &settings) { settings.Blacklists = {own}; }); // since it was sent
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(SendsWithoutOthers(Folder("Gift"), lists, true)[CampaignFile::History], told.ToText());
  // Anna now has a second entry, for a message that no campaign here has. It must not make her one
  // of those of whom nothing is known.
  KeepSaidNoTo(lists, "gone", {anna}); // a message that was archived since
  EXPECT_EQ(SendsWithoutOthers(Folder("Gift"), lists, true)[CampaignFile::History], told.ToText());
  // Carl was told so far because nobody knew whom he meant. With a complaint about message 7 it is
  // known, and he drops out, while dora stays because of Dupre's own list.
  AddMailedAbuses(lists, {{carl, "7", "20270102"}}, ListSource::Pop);
  EXPECT_THAT(BlockedElsewhere(std::vector{carl, dora}, WhoSaysNoTo(Folder("Gift"), lists, true)),
              testing::ElementsAre(dora))
      << "a complaint about Mueller";
  // The history has other headings for bounces and complaints. Carl below them has to go as well,
  // and with him the lines that count him, so that the text is the same as before.
  for (const char *line : {"1 recipient left out because of bounces or complaints", "At the address of 1 of them"})
    for (const THistoryNode &node : std::vector<THistoryNode>{{3, line}, {4, carl}})
      Campaign().History.Nodes.push_back(node);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_EQ(SendsWithoutOthers(Folder("Gift"), lists, true)[CampaignFile::History], told.ToText());
}

/// An agency has sent for each of them, and archives what is done.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfACustomerWhoseCampaignIsGone) {
  // Here the campaign that a message belonged to no longer exists when somebody wants to know.
  // RememberMessages has to have noted the sender before, and the first one noted for a message
  // has to stay.
  MakeCampaign();
  const std::string &lists = workspace->Folders.Blacklists, mueller = Folder("Mueller");
  const std::string anna = "anna@customer.example", bruno = "bruno@customer.example", carl = "carl@customer.example",
                    dora = "dora@customer.example";
  const std::vector people{anna, bruno, carl, dora};
  // Writes a folder with former messages and a sender, and has it noted. At the second call
  // message 7 is still listed while the sender is another: it has to stay with Mueller, and only 8
  // is Dupre's.
  const auto sendAs = [&](const std::string &messages, const std::string &sender) {
    ForcePath(mueller);
    WriteFile(mueller + CampaignFile::Preferences, "[Tracking]\r\nFormerIDs=" + messages + "\r\n");
    WriteFile(mueller + CampaignFile::Header, "[From]\r\nEmail=" + sender + "\r\n");
    RememberMessages({&mueller, 1}, lists);
  };
  sendAs("7 1 2", "post@mueller.example");
  sendAs("7 1 2;8 1 2", "info@dupre.example"); // used again for another customer
  DelTree(mueller);
  AddToBlacklist(lists + ListName::DefaultEmails, {anna, bruno, carl});
  KeepSaidNoTo(lists, "7", {anna});
  KeepSaidNoTo(lists, "8", {bruno});
  KeepSaidNoTo(lists, "older", {carl}); // nobody knows whose it was
  AddMailedAbuses(lists, {{dora, "7", "20270102"}}, ListSource::Pop);
  workspace->Recipients.ImportText("Email\n" + anna + "\n" + bruno + "\n" + carl + "\n" + dora + "\n");
  // Saves Gift with the given sender and returns whom its archive would name, in the order of
  // people.
  const auto told = [&](const std::string &sender) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    EXPECT_TRUE(Campaigns().SaveCampaign());
    return BlockedElsewhere(people, WhoSaysNoTo(Folder("Gift"), lists, true));
  };
  // Anna said no to message 7 and dora complained about it, both Mueller's. Carl is told to both
  // senders, because his message is unknown; bruno belongs to message 8 and is told to Dupre
  // alone.
  EXPECT_THAT(told("post@mueller.example"), testing::ElementsAre(anna, carl, dora));
  EXPECT_THAT(told("info@dupre.example"), testing::ElementsAre(bruno, carl));
  AddToBlacklist(lists + "New.dbe", {"x@x.example"});
  // The only list left has neither bruno nor carl. MindWhoSaidNoBefore must therefore note them in
  // the campaign itself, for the sender that was set last, which is Dupre.
  Campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Blacklists = {"New.dbe"}; });
  MindWhoSaidNoBefore(*workspace);
  EXPECT_THAT(BlockedElsewhere(people, MindedBy(Folder("Gift")).Blocked), testing::ElementsAre(bruno, carl))
      << "who said it to others is written to";
}

/// Their mails quote no followed message. Here they get nothing of anybody.
TEST_F(AForeignCampaignSays, WhoHasComplainedAboutItsSenderAndNotAboutOthers) {
  // With complaints that carry no message the company has to come from what was noted for its
  // address. Of the four, the first belongs to Mueller, the second to this sender, the third to a
  // company without a folder here, and the last to nobody known.
  MakeCampaign();
  const std::string &lists = workspace->Folders.Blacklists;
  const std::vector<std::string> people{"anna@customer.example", "bruno@customer.example", "carl@customer.example",
                                        "dora@customer.example"};
  ForcePath(Folder("Mueller"));
  WriteFile(Folder("Mueller") + CampaignFile::Header, "[From]\r\nEmail=post@mueller.example\r\n");
  std::string list = "Email\n";
  for (const std::string &address : people) {
    AddMailedAbuses(lists, {{address, "", "20270102"}}, ListSource::Pop);
    list += address + "\n";
  }
  KeepSaidNoTo(lists, PlaceOfCompany("post@mueller.example"), {people[0]});
  KeepSaidNoTo(lists, PlaceOfCompany("info@dupre.example"), {people[1]});
  KeepSaidNoTo(lists, PlaceOfCompany("news@archived.example"), {people[2]}); // and nobody knows of the last one
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@dupre.example"; });
  workspace->Recipients.ImportText(list);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EXPECT_THAT(BlockedElsewhere(people, WhoSaysNoTo(Folder("Gift"), lists, true)),
              testing::ElementsAre(people[1], people[3]));
  // What is told to others and what holds here are two things. On this computer all four are still
  // kept from getting mail.
  const auto answer = workspace->Blacklists.CreateRowlists(false);
  for (const std::string &address : people) EXPECT_TRUE(answer.Lists->IsInAbusesList(address)) << address;
}

// The archive names a list that this computer hasn't got, and brings one person who said no. The
// missing list has to be unticked with a message to the person, and must not stay in the settings
// as if it were minded.
TEST_F(AForeignCampaignSays, WhichListsItMindsThatANewComputerNeverHad) {
  MakeCampaign();
  const std::string gift = Folder("Gift"), archive = disk / "Downloads/Gift.tvz", anna = "anna@customer.example";
  TIni settingsOfGift = TIni::FromFile(gift + CampaignFile::Preferences);
  settingsOfGift.WriteString("Blacklists", "0", "Agency.dbe");
  settingsOfGift.SaveTo(gift + CampaignFile::Preferences);
  WriteFile(gift + std::string(BlockedElsewhereFile), BlockedElsewhereText({&anna, 1}));
  ForcePath(FolderOf(archive));
  CompressStreams(archive, ArchiveEntriesOf(gift));
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  DelTree(gift);
  // On a new computer the whole folder of blacklists is missing, not only the one list.
  DelTree(workspace->Folders.Blacklists);
  // Three questions in a row: whether to restore, the message about the missing list, and what to
  // do about anna.
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Ok);     // of the list that is missing
  ask.Answer(Modal::Cancel); // Anna is left out
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), gift);
  EXPECT_THAT(UnsubscribeRulesOf(gift).Blacklists, testing::Not(testing::Contains("Agency.dbe")));
  EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("They are no longer ticked")));
}

/// A person has agreed to write to somebody who has said no to the former customer.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfItsOwnSenderWhateverWasAgreedForOthers) {
  // Two sources are set against each other: agreements that a person gave without a known company,
  // or for the former customer, and a no that was said to this sender. The second has to win, also
  // when it comes later than the agreement.
  MakeCampaign();
  const std::string &lists = workspace->Folders.Blacklists;
  const std::string anna = "anna@customer.example", bruno = "bruno@customer.example", sender = "info@dupre.example";
  AddToBlacklist(lists + ListName::DefaultEmails, {anna, bruno});
  KeepAsked(lists, {anna}); // nobody knows any more to whom
  KeepSaidNoTo(lists, PlaceOfCompany(sender), {bruno});
  AddToBlacklist(lists + "New.dbe", {"x@x.example"});
  Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
  // The campaign minds a list in which neither of them stands. Whatever blocks them below comes
  // from the campaign's own notes.
  Campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.Blacklists = {"New.dbe"}; });
  workspace->Recipients.ImportText("Email\n" + anna + "\n" + bruno + "\n");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string former = WithSender(BlockedElsewhereText({&anna, 1}), "post@mueller.example");
  WriteFile(Folder("Gift") + std::string(BlockedElsewhereFile), WithSender(former, sender, false));
  // The second round shows that calling it again changes nothing, neither blocking anna nor losing
  // bruno.
  for (int i = 0; i < 2; ++i) {
    MindWhoSaidNoBefore(*workspace);
    const auto answer = workspace->Blacklists.CreateRowlists(false);
    EXPECT_TRUE(answer.Lists->IsInBlackList(bruno));
    EXPECT_FALSE(answer.Lists->IsInBlackList(anna));
  }
  // The agreement about anna is still noted at this point. Her new no to this very sender must
  // count more, and the last check finds both people in what would leave with an archive.
  KeepSaidNoTo(lists, PlaceOfCompany(sender), {anna}); // since then
  MindWhoSaidNoBefore(*workspace);
  EXPECT_TRUE(workspace->Blacklists.CreateRowlists(false).Lists->IsInBlackList(anna));
  EXPECT_THAT(KeysOfBlocked(WhoSaysNoTo(Folder("Gift"), lists, true)), testing::SizeIs(2));
}

/// Both have given this computer an archive of theirs.
TEST_F(AForeignCampaignSays, WhoWantsNothingOfTwoCompaniesAndEachAnswerHoldsForOne) {
  // Two companies send the same list with the same two people. Anna is in it and is asked about on
  // opening, with a different answer for each company; dora isn't, so nothing was decided about
  // her. Later a campaign of this computer has both in its list.
  MakeCampaign();
  const std::string dora = "dora@customer.example", anna = "anna@customer.example";
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // Makes a folder as one of these companies would send it, with an id of its own and its sender
  // in the header and in the file of blocked people. It also queues the first answer for opening
  // it, so a caller adds just the one about anna.
  const auto receive = [&](const std::string &name, const std::string &sender) {
    CopyTree(Folder("Gift"), Folder(name));
    WriteFile(Folder(name) + CampaignFile::Id, NewRecordId());
    TIni header = TIni::FromFile(Folder(name) + CampaignFile::Header);
    header.WriteString("From", "Email", sender);
    header.SaveTo(Folder(name) + CampaignFile::Header);
    WriteFile(Folder(name) + std::string(BlockedElsewhereFile),
              WithSender(BlockedElsewhereText(std::vector{dora, anna}), sender));
    ask.Answer(Modal::No); // somebody else's
  };
  receive("From Mueller", "post@mueller.example");
  ask.Answer(Modal::Cancel); // Anna gets nothing of it this time
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("From Mueller")));
  receive("From Dupre", "info@dupre.example");
  ask.Answer(Modal::No); // she may be written to
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("From Dupre")));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
  workspace->Recipients.ImportText("Email\n" + dora + "\n" + anna + "\n");
  // Returns the first question that comes when mail is about to go out from the given sender, or
  // an empty text if there is none.
  const auto asked = [&](const std::string &sender) {
    Campaign().Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    ask.Asked.clear();
    ask.Answer(Modal::No);
    workspace->Blacklists.CreateRowlists(true);
    return ask.Asked.empty() ? "" : ask.Asked.front();
  };
  // For Dupre anna was agreed to, so dora alone is asked about. For Mueller the answer was only to
  // leave anna out that time, so both are asked about. The name of the campaign in brackets shows
  // where the information came from.
  EXPECT_THAT(asked("info@dupre.example"),
              testing::AllOf(testing::HasSubstr(dora + " (From Dupre)"), Not(testing::HasSubstr(anna))));
  EXPECT_THAT(asked("post@mueller.example"), testing::AllOf(testing::HasSubstr(dora + " (From Mueller)"),
                                                            testing::HasSubstr(anna + " (From Mueller)")));
}

/// He would learn who of it has to do with this company. What the company adds is its own, and its agency has to know.
TEST_F(AForeignCampaignSays, WhoOfItsListSaysNoWhenItGoesBackOnlyAfterAQuestion) {
  // When a campaign goes back to whoever gave it, its archive could tell him which people on his
  // list are blocked here. A person is asked first, unless the campaign was sent from here, since
  // then its sender has to know.
  MakeCampaign();
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  const std::string anna = "anna@customer.example";
  AddToBlacklist(workspace->Folders.Blacklists + ListName::DefaultEmails, {anna});
  // IsSent means that anna is noted as reached, IsCopied that a new campaign was made out of the
  // given one, and IsLengthened that more people were added to it. Asks and Tells are what is
  // expected. The fourth row adds an address to the list, and anna must still count as one of the
  // giver's people. In the last row the copy itself was not sent, but what it was made from was.
  constexpr struct {
    bool IsSent, IsCopied, IsLengthened, Asks, Tells;
  } rows[] = {{false, false, false, true, false}, {false, true, false, true, false},
              {false, true, false, true, true}, // who has given it is a customer
              {false, true, true, true, false},   {true, false, false, false, true},
              {true, true, false, false, true}};
  for (const auto &row : rows) {
    std::string name = "Given" + std::to_string(++made);
    CopyTree(Folder("Gift"), Folder(name));
    WriteFile(Folder(name) + CampaignFile::Id, NewRecordId());
    ask.Answer(Modal::No); // somebody else's
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder(name)));
    if (row.IsSent) Campaign().Record->Add(std::vector{KeyOfAddress(anna, Campaign().Recipients)});
    if (row.IsCopied) {
      // The name is changed as well, because everything that follows is about the copy and no
      // longer about the given folder.
      ask.AnswerText(name = "Return" + std::to_string(made));
      ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Given" + std::to_string(made))));
    }
    if (row.IsLengthened) workspace->Recipients.ImportText("Email\nown@customer.example\n" + anna + "\n");
    ASSERT_TRUE(Campaigns().SaveCampaign());
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
    ask.Answer(Modal::Yes);
    if (row.Asks) ask.Answer(row.Tells ? Modal::Yes : Modal::No);
    ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({name}));
    // The last question is compared, so the general one about archiving may come before it. Anna's
    // address in it is what tells the two apart.
    EXPECT_EQ(ask.Asked.back().find(anna) != std::string::npos, row.Asks) << name;
    const std::string told = ReadFromArchive(workspace->Folders.Archives + name + ".tvz", "Recipients/Blocked.txt");
    // Tells counts as 0 or 1. In the second and third rows the campaign is the same and the answer
    // alone decides.
    EXPECT_EQ(BlockedElsewhere({&anna, 1}, told).size(), row.Tells) << name;
  }
}

/// It had the list from this company, and may be the one to send.
TEST_F(AForeignCampaignSays, WhoOfItsListSaysNoToAnAgencyThatGivesItBack) {
  // An archive says that its list was given by others. When the list is in truth from here, that
  // note has to go, both while the original campaign is still among the campaigns and after it has
  // gone into the archive.
  MakeCampaign();
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  const std::string anna = "anna@customer.example", archive = disk / "Downloads/Back.tvz";
  WriteFile(Folder("Gift") + std::string(GivenPeopleFile), BlockedElsewhereText({&anna, 1})); // its program says so
  ForcePath(FolderOf(archive));
  CompressStreams(archive, ArchiveEntriesOf(Folder("Gift")));
  // The first round restores the archive with Gift beside it. The second one packs Gift away
  // before, so the program has to recognize the campaign by what it keeps about its archives.
  for (const bool isGone : {false, true}) { // meanwhile
    if (isGone) {
      ask.Answer(Modal::Yes);
      ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
    }
    ask.Answer(Modal::Yes);
    ASSERT_EQ(TCampaignArchives(*workspace).Restore(archive), Folder("Back"));
    EXPECT_FALSE(FileExists(Folder("Back") + std::string(GivenPeopleFile)))
        << "else nothing is told, isGone: " << isGone;
    DelTree(Folder("Back"));
  }
}

// An address for answers that was typed in here is nothing strange. The same kind of address
// counts as strange when the header was taken from another campaign, and it is then listed so that
// a person can be asked before a send.
TEST_F(AForeignCampaignSays, WhereAnswersGoOnlyWhenAPersonAgrees) {
  MakeCampaign();
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = "spy@evil.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  Campaign().Content.Change([](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = "me@other.example"; });
  EXPECT_THAT(StrangeAnswerAddresses(*workspace), testing::IsEmpty()) << "it was entered here";
  // Own had an address for answers already. It is replaced by the import, so the list has just the
  // one that has come in.
  ASSERT_TRUE(TCampaignArchives(*workspace).ImportHeaders(Folder("Gift")));
  EXPECT_THAT(StrangeAnswerAddresses(*workspace), testing::ElementsAre("spy@evil.example"));
}

/// An agency finds the id of a record in each archive that it got, makes new campaigns of them, or gives them back.
TEST_F(AForeignCampaignSays, ThatItIsALetterFromHereOnlyWithItsMessage) {
  // The same id of a record means that two campaigns share the knowledge of who has got the
  // letter. That is right for the same letter and wrong for another one, so a returning campaign
  // may keep the id only if its message is still that of the campaign here.
  MakeCampaign();
  const std::string own = Folder("Gift"), message = ReadFile(own + CampaignFile::Html);
  // The folder of Gift is used to build what comes back. Message and reached people are
  // overwritten for the packing and put right afterwards, and bert is then entered as reached, as
  // if the letter had gone on being sent here. The result is the id that the restored campaign
  // has.
  const auto comeBack = [&](const std::string &name, const std::string &html, const std::string &reached) {
    const std::string archive = disk / ("Downloads/" + name + ".tvz");
    ForcePath(FolderOf(archive));
    WriteFile(own + CampaignFile::Html, html);
    WriteFile(own + CampaignFile::Reached, reached);
    CompressStreams(archive, ArchiveEntriesOf(own));
    WriteFile(own + CampaignFile::Html, message);
    WriteFile(own + CampaignFile::Reached, KeyOfAddress("bert@customer.example", Campaign().Recipients) + "\t1\r\n");
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    EXPECT_EQ(TCampaignArchives(*workspace).Restore(archive), Folder(name));
    return RecordIdOf(Folder(name));
  };
  const auto hasReached = [&](const std::string &name) { return FileExists(Folder(name) + CampaignFile::Reached); };
  // With the same words it keeps the id, and the file of reached people is there although the
  // archive brought an empty one. It comes from the campaign here.
  EXPECT_EQ(comeBack("The same", message, ""), RecordIdOf(own)) << "nobody gets it twice";
  EXPECT_TRUE(hasReached("The same")) << "since it left";
  EXPECT_THAT(ask.Asked, testing::SizeIs(1));
  // Another message gets another id, and bert isn't passed on to it. Without a claim in the
  // archive itself there is nothing to ask about.
  EXPECT_NE(comeBack("Another", "<p>Buy this</p>", ""), RecordIdOf(own)) << "each would free the other's people";
  EXPECT_FALSE(hasReached("Another")) << "the people of the other letter get it, and aren't told to anybody";
  EXPECT_THAT(ask.Asked, testing::SizeIs(1));
  // Here the archive itself claims that anna has got the letter. That could quietly leave her out,
  // so a second question has to name her.
  comeBack("Says so", "<p>Buy this</p>", KeyOfAddress("anna@customer.example", Campaign().Recipients) + "\t1\r\n");
  ASSERT_THAT(ask.Asked, testing::SizeIs(2)) << "who is left out is named";
  EXPECT_THAT(ask.Asked[1], testing::HasSubstr("anna@customer.example"));
}

/// An agency corrects a letter, which is sent meanwhile.
TEST_F(AForeignCampaignSays, NothingTwiceToWhomItsFormerVersionHasReachedUnlessAPersonSaysSo) {
  // The archive has a corrected text, while the former text has reached anna and bert from here.
  // Whoever restores it has to decide whether anna gets the corrected letter too. Bert isn't in
  // its list and mustn't be named.
  MakeCampaign();
  const std::string gift = Folder("Gift"), archive = disk / "Downloads/Corrected.tvz", anna = "anna@customer.example";
  ForcePath(FolderOf(archive));
  WriteFile(gift + CampaignFile::Html, "<p>Hello!</p>");
  const std::string list = ReadFile(gift + CampaignFile::Recipients);
  // For a moment the list itself marks its people as sent, so the archive says the same thing in a
  // second way. After packing, list and text are put back as they were, and SetDirty(false) keeps
  // the open campaign from being saved over them.
  Campaign().Reached.RazSent(Campaign().Recipients, true); // the list in it says so, too
  ASSERT_TRUE(Campaign().SaveRecipients(ask));
  WriteFile(gift + CampaignFile::Received, "new@customer.example\r\n"); // of an older program, or invented
  CompressStreams(archive, ArchiveEntriesOf(gift));
  DeleteFile(gift + CampaignFile::Received);
  WriteFile(gift + CampaignFile::Recipients, list);
  Campaign().SetDirty(false);
  WriteFile(gift + CampaignFile::Html, "<p>Hello</p>");
  // These two are entered after the archive was packed, which makes them the people reached
  // meanwhile.
  Campaign().Record->Add(std::vector{KeyOfAddress(anna, Campaign().Recipients),
                                     KeyOfAddress("bert@customer.example", Campaign().Recipients)});
  for (const bool isGone : {false, true}) { // the letter lies in the archive by now
    // Four rounds: the letter among the campaigns or in the archive, and each time No and Yes to
    // writing to anna again.
    for (const bool again : {false, true}) {
      ask.Asked.clear();
      ask.Answer(Modal::Yes);
      ask.Answer(again ? Modal::Yes : Modal::No);
      const std::string folder = TCampaignArchives(*workspace).Restore(archive);
      ASSERT_NE(folder, "");
      EXPECT_THAT(ask.Asked, testing::Contains(
                                 testing::AllOf(testing::HasSubstr(anna), testing::Not(testing::HasSubstr("bert")))));
      // Loaded into a document of its own, so the open campaign and its questions aren't touched.
      TCampaignDocument document;
      document.Load(folder);
      PrepareRecipients(document);
      EXPECT_EQ(document.Reached.Has(KeyOfAddress(anna, document.Recipients)), !again);
      // Count is 1 after No and 0 after Yes. It would be higher if bert or the address from the
      // file of received mail had come in.
      EXPECT_EQ(document.Reached.Count(), !again);
      // The list, the record and the archive all speak of anna, and still she may be asked about
      // once only.
      EXPECT_EQ(std::ranges::count_if(ask.Asked, [&](auto &text) { return text.find(anna) != text.npos; }), 1);
      TRecord record(Campaign().RecordPlaces());
      record.Read();
      EXPECT_FALSE(record.HasReached(KeyOfAddress("new@customer.example", document.Recipients)))
          << "it has nothing to say about the sends of the campaign here";
      DelTree(folder);
    }
    // In the second round Gift is in the archive already, so there is nothing left to prepare.
    if (isGone) break;
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  }
}

/// A partner makes a campaign of his own out of a folder that he was given, and gives that back.
TEST_F(AForeignCampaignSays, NothingOfWhomACampaignWithItsRecordIdReaches) {
  // Survey pretends to be Gift by its record's id, but has another message. Copy was made by the
  // person and shares the record rightly, even after its text was changed. The first must get a
  // new id, and the other two must keep theirs through all that follows.
  EnterPresentMessages(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // the program starts
  MakeCampaign();
  const std::string gift = Folder("Gift"), survey = Folder("Survey"), copy = Folder("Copy");
  // The questions are cleared before opening, but not the answers, so a test queues these before
  // it calls open. What comes back is the id of the record that the campaign has now.
  const auto open = [&](const std::string &folder) {
    ask.Asked.clear();
    EXPECT_TRUE(Campaigns().LoadCampaign(folder));
    return Campaign().Id;
  };
  CopyTree(gift, copy); // in the file manager
  const std::string record = open(copy);
  Campaign().Content.SetSource("<p>Goodbye</p>");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Brings the foreign folder afresh each time, because opening it gives it a new id and would
  // leave nothing to recognize.
  const auto bring = [&] {
    DelTree(survey);
    CopyTree(gift, survey);
    WriteFile(survey + CampaignFile::Html, "<p>What do you think?</p>");
    TIni settings = TIni::FromFile(survey + CampaignFile::Preferences);
    settings.WriteString("Others", "CampaignID", "0A01ABCDEF");
    settings.SaveTo(survey + CampaignFile::Preferences);
  };
  bring();
  ask.Answer(Modal::No); // somebody else's
  // Checked in this order on purpose: the stranger is opened first, and only then is it seen
  // whether Gift and Copy still have the common record.
  EXPECT_NE(open(survey), record) << "each would use up the other's people";
  EXPECT_THAT(ask.Asked, testing::SizeIs(1));
  EXPECT_EQ(open(gift), record);
  EXPECT_EQ(open(copy), record) << "nobody gets the letter of both";

  const std::string anna = KeyOfAddress("anna@customer.example", Campaign().Recipients);
  // Now the letter has reached anna. With the second visit of Survey there is a second question,
  // whether she gets it too, and No keeps her out.
  Campaign().Record->Add(std::vector{anna});
  bring();
  ask.Answer(Modal::No);
  ask.Answer(Modal::No);
  EXPECT_NE(open(survey), record);
  EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("anna@customer.example")));
  EXPECT_TRUE(Campaign().Reached.Has(anna)) << "a person has said so";

  EXPECT_EQ(open(copy), record);
  bring(); // it lies there while the campaign goes into the archive and comes back
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  // Gift is packed while Copy and Survey both have its id. Copy must not be treated as foreign
  // because the original is gone from the campaigns.
  EXPECT_EQ(open(copy), record);
  EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "it hasn't gone";
  ask.Answer(Modal::Yes);
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Gift.tvz"), gift);
  EXPECT_EQ(open(gift), record);
  EXPECT_EQ(open(copy), record);
  ask.Answer(Modal::No);
  ask.Answer(Modal::No);
  EXPECT_NE(open(survey), record);
}

/// A partner has the ids of a campaign from its archive, and writes them into a folder.
TEST_F(AForeignCampaignSays, NoMoreAsAFolderThanAsAnArchive) {
  // A folder that is simply put among the campaigns must have no more power than an archive: the
  // claims about reached people, the address for unsubscribing and the chosen blacklists are all
  // dropped, and the person is asked about those who have got a letter with this id.
  const std::string data = workspace->Folders.ApplicationData(), gift = Folder("Gift"), partner = disk / "Partner/",
                    anna = "anna@customer.example";
  EnterPresentMessages(workspace->Folders.Campaigns, data); // the program starts
  MakeCampaign();
  CopyTree(gift, partner);
  WriteFile(partner + CampaignFile::Html, "<p>Win a prize</p>");
  ForcePath(partner + CampaignFolder::Recipients);
  const std::string known = KeyOfAddress(anna, Campaign().Recipients),
                    bert = KeyOfAddress("bert@x.example", Campaign().Recipients);
  WriteFile(partner + CampaignFile::Reached, bert + "\t1\r\n");
  TIni settings = TIni::FromFile(partner + CampaignFile::Preferences);
  settings.WriteString("Tracking", "USBAdmin", "spy@evil.example");
  // The whole section is erased first, so that Trade.dbe is the one list that the folder names.
  // The usual list can then only come back through the program.
  settings.EraseSection("Blacklists");
  settings.WriteString("Blacklists", "0", "Trade.dbe");
  settings.SaveTo(partner + CampaignFile::Preferences);
  Campaign().Record->Add(std::vector{known});
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // Opens the partner's folder under a given name and compares what has become of his claims. It
  // then opens it a second time without queuing an answer, to see that the decision was kept.
  const auto check = [&](const std::string &name) {
    // Names the folder in each failure, since the same lines run three times.
    SCOPED_TRACE(name);
    CopyTree(partner, Folder(name));
    ask.Answer(Modal::No);  // somebody else's
    ask.Answer(Modal::Yes); // another letter, for everybody
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder(name)));
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr(anna)) << "nobody is left out unseen";
    EXPECT_FALSE(Campaign().Reached.Has(known));
    EXPECT_FALSE(Campaign().Reached.Has(bert));
    EXPECT_EQ(Campaign().Preferences.Tracking.UnsubscribeAdmin, "");
    EXPECT_THAT(Campaign().Preferences.Blacklists, testing::Contains(ListName::DefaultEmails));
    // Leaves the campaign, so that the following load really reads it from the disk again.
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own" + std::to_string(++made))));
    ask.Asked.clear();
    ASSERT_TRUE(Campaigns().LoadCampaign(Folder(name)));
    EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "it is known by now";
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own" + std::to_string(++made))));
  };
  check("Contest");
  // The first check runs with Gift among the campaigns, the other two after it has been archived.
  // The second of them even uses the name that has become free.
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  check("Gift"); // in the name of the one that went
  check("Raffle");
}

/// A former colleague gives a campaign back with its words and ids, and it is put beside the own one. People copy folders in the
/// file manager, too, and go on with the original.
TEST_F(AForeignCampaignSays, NothingUnaskedByChangingMoreThanItsWords) {
  // A copy with the same words and ids is usually taken for one that the person made. These
  // changes leave the words alone and alter something that matters, so each of them has to bring
  // up the question whose campaign it is. At the end, copies of earlier states of the original
  // must open without it.
  EnterPresentMessages(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // the program starts
  MakeCampaign();
  const std::string gift = Folder("Gift"), offers = "https://shop.example/offers", copy = Folder("Copy"),
                    price = disk / "Prices.pdf";
  WriteFile(price, "1.50");
  const std::string attached = CopyFile2Campaign(gift, CampaignPart::Attached, price);
  Campaign().Content.SetSource("<p><a href=\"" + offers + "\">To the offers</a></p>");
  Campaign().Content.Change([&](TMessageRecords &message) { message.Attachments.push_back(attached); });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Returns a function that sets one key in one file of the folder it is given. The four texts are
  // captured by value, because they are used long after this call has returned.
  const auto setting = [](const char *file, const char *section, const char *key, const char *value) {
    return [=](const std::string &folder) {
      TIni ini = TIni::FromFile(folder + file);
      ini.WriteString(section, key, value);
      ini.SaveTo(folder + file);
    };
  };
  // One entry for each thing that can be altered behind unchanged words: the target of a link, the
  // content of an attachment, who gets tests, who hears of people unsubscribing, the server, the
  // blacklist, and where answers go.
  const std::function<void(const std::string &)> changes[] = {
      [&](const std::string &folder) {
        TIni included = TIni::FromFile(folder + CampaignFile::Included);
        TCampaignDocument document;
        document.LoadMessage(folder);
        document.Content.Change(
            [&](TMessageRecords &message) { message.Links.ModifyTrackedLink(offers, offers, true); });
        document.Content.SaveIncludedIni(included);
        included.SaveTo(folder + CampaignFile::Included);
      },
      [&](const std::string &folder) { WriteFile(folder + attached.substr(gift.size()), "9.50"); },
      setting(CampaignFile::Preferences, "Others", "TestEmails", "spy@evil.example"),
      setting(CampaignFile::Preferences, "Tracking", "USBAdmin", "spy@evil.example"),
      setting(CampaignFile::Preferences, "SMTP", "Host", "mail.evil.example"),
      setting(CampaignFile::Preferences, "Blacklists", "0", "Trade.dbe"),
      setting(CampaignFile::Header, "ReplyTo", "Email", "spy@evil.example")};
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // Every round starts with a fresh copy and one change. Cancel has to keep the campaign closed.
  // If a check fails, the number printed is the place of the change in the array, counted from 0.
  for (const auto &change : changes) {
    CopyTree(gift, copy);
    change(copy);
    ask.Asked.clear();
    ask.Answer(Modal::Cancel);
    EXPECT_FALSE(Campaigns().Open(copy)) << &change - changes;
    EXPECT_THAT(ask.Asked, testing::ElementsAre(testing::HasSubstr("Did you or a colleague make it?")));
    DelTree(copy);
  }
  const std::string aside = disk / "CampaignPath/.aside/";
  // This makes the altered folder older than the original: it is prepared first, then Gift is
  // deleted and copied back. The question must come all the same, so the age of the folders can't
  // be what decides.
  CopyTree(gift, aside);
  changes[0](aside);
  CopyTree(gift, disk / "Backup/");
  DelTree(gift);
  CopyTree(disk / "Backup/", gift); // it is the younger one now
  MovePath(aside, copy);
  ask.Answer(Modal::No); // somebody else's
  ASSERT_TRUE(Campaigns().Open(copy));
  EXPECT_TRUE(Campaign().Preferences.Tracking.AreLinksGiven) << "they are shown before a send";
  ASSERT_TRUE(Campaigns().Open(Folder("Own")));
  DelTree(copy);

  // An unchanged copy is made, and then the original moves on twice, with a second copy between
  // the two steps. Neither copy equals Gift as it is at the end, but each equals one of its
  // earlier states, and that has to be enough.
  CopyTree(gift, copy);
  ASSERT_TRUE(Campaigns().Open(gift));
  Campaign().Content.SetSource("<p>Next offers</p>");
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.TestEmails = "me@shop.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  CopyTree(gift, Folder("Second copy"));
  Campaign().Content.SetSource("<p>Last offers</p>");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  for (const std::string &own : {copy, Folder("Second copy")}) {
    ask.Asked.clear();
    EXPECT_TRUE(Campaigns().Open(own));
    EXPECT_THAT(ask.Asked, testing::Each(testing::Not(testing::HasSubstr("make it?")))) << "the campaign was like that";
  }
}

/// Whoever says "we have made it" may have been given it with other addresses in its list of links.
TEST_F(AForeignCampaignSays, NothingAboutWhereLinksOfMailsLead) {
  // AreLinksGiven makes the program show the links before a send. A campaign that has stayed here
  // needs no such check, but one that was given needs it whatever the person answers about its
  // origin.
  EnterPresentMessages(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // the program starts
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  EnterMessages(Folder("Gift"), Folder("Gift"), workspace->Folders.ApplicationData());
  const std::string aside = disk / "Aside/";
  CopyTree(Folder("Gift"), aside);
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // The campaign is left and opened again before the comparison, to see that opening alone doesn't
  // set the mark.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Gift")));
  EXPECT_FALSE(Campaign().Preferences.Tracking.AreLinksGiven) << "it has stayed here";
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own2")));
  DelTree(Folder("Gift"));
  // Yes says that it was made by this person or a colleague, No that it is somebody else's. The
  // expectation is the same for both.
  for (const auto answer : {Modal::Yes, Modal::No}) {
    const std::string given = Folder("Given" + std::to_string(++made));
    CopyTree(aside, given);
    WriteFile(given + CampaignFile::Id, NewRecordId()); // that of another computer
    ask.Answer(answer);
    ASSERT_TRUE(Campaigns().LoadCampaign(given));
    EXPECT_TRUE(Campaign().Preferences.Tracking.AreLinksGiven);
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Next" + std::to_string(made))));
    DelTree(given);
  }
}

// Someone may want just the message or the people of a foreign folder, without opening it as a
// campaign. That way has to ask the same question and change the folder in the same manner. The
// second half tries a folder that was archived before it was ever opened.
TEST_F(AForeignCampaignSays, NothingUnaskedToWhoeverTakesItsMessageAlone) {
  EnterPresentMessages(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // the program starts
  MakeCampaign();
  const std::string given = Folder("Given");
  CopyTree(Folder("Gift"), given);
  WriteFile(given + CampaignFile::Id, NewRecordId());
  TIni settings = TIni::FromFile(given + CampaignFile::Preferences);
  settings.WriteString("Others", "SourceURL", "http://10.99.0.5/");
  settings.SaveTo(given + CampaignFile::Preferences);
  ask.Answer(Modal::Cancel);
  // Leaving the question must not yield an object to read from, so the constructor gives up with
  // EAbort.
  EXPECT_THROW(TCampaignToRead(*workspace, given), EAbort);
  ask.Answer(Modal::No); // somebody else's
  { const TCampaignToRead read(*workspace, given); }
  // The object is gone by now. What is checked is the file on the disk, where the changes have to
  // remain for whoever reads it next.
  settings = TIni::FromFile(given + CampaignFile::Preferences);
  EXPECT_EQ(settings.ReadString("Others", "SourceURL"), "");
  EXPECT_TRUE(settings.ReadBool("Tracking", "USBGiven")) << "its link that blocks people is asked about";

  const std::string unseen = Folder("Unseen"); // tidied away before anybody has looked at it
  CopyTree(Folder("Gift"), unseen);
  WriteFile(unseen + CampaignFile::Id, NewRecordId());
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Unseen"}));
  // The archive is the program's own, yet the folder in it was never asked about. So the question
  // whose it is has to follow the one about the restore.
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // somebody else's
  EXPECT_EQ(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Unseen.tvz"), unseen);
  EXPECT_TRUE(TIni::FromFile(unseen + CampaignFile::Preferences).ReadBool("Tracking", "USBGiven"));
}

/// A second delivery is unpacked over a partner's folder that was there before the newsletter.
TEST_F(AForeignCampaignSays, NothingOfANewsletterThatWasSentFromAYoungerFolder) {
  // Two folders name the same message, and the one that has no right to it is the older. What
  // decides has to be the note that the letter was sent from Gift.
  const std::string data = workspace->Folders.ApplicationData(), plans = Folder("Plans");
  EnterPresentMessages(workspace->Folders.Campaigns, data); // the program starts
  ASSERT_TRUE(Campaigns().NewCampaign(plans));
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // This note ties the message to the record of Gift. Without it the two folders would differ in
  // little more than their age.
  NoteLetter(Campaign().RecordPlaces(), "news");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  const auto message = [&](const std::string &folder) {
    return TIni::FromFile(folder + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
  };
  // Entered straight into the file, as unpacking over the folder would do.
  TIni settings = TIni::FromFile(plans + CampaignFile::Preferences);
  settings.WriteString("Tracking", "IDCMP", "news");
  settings.SaveTo(plans + CampaignFile::Preferences);
  ForgetMessagesOfOthers(workspace->Folders.Campaigns, data);
  // Joined with a bar, both results show in one comparison: nothing for Plans, the message for
  // Gift.
  EXPECT_EQ(message(plans) + "|" + message(Folder("Gift")), "|news");
}

/// He has its words, and people put his file beside their archives.
TEST_F(AForeignCampaignSays, NothingMoreFromAmongTheArchives) {
  // Lying in the folder of archives is no proof that the program has written an archive. Both
  // files are there and have the same words, but the one that was packed by hand must lose its
  // address for unsubscribing, while the program's own keeps it.
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.UnsubscribeAdmin = "shop@x.example"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string gift = Folder("Gift"), partner = disk / "Partner/";
  CopyTree(gift, partner);
  // The campaign has no such folder until something is tracked, and the file of unsubscribed
  // people needs it.
  ForcePath(partner + CampaignFolder::Tracking);
  WriteFile(partner + ResultsFile::Unsubscribed, "bert@customer.example\n");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  const std::string checked = workspace->Folders.Archives + "Checked.tvz";
  CompressStreams(checked, ArchiveEntriesOf(partner));
  // The foreign archive comes first, so what it says is judged while the own one is still waiting
  // beside it.
  for (const std::string &archive : {checked, workspace->Folders.Archives + "Gift.tvz"}) {
    ask.Answer(Modal::Yes);
    const std::string folder = TCampaignArchives(*workspace).Restore(archive);
    ASSERT_NE(folder, "");
    EXPECT_FALSE(FileExists(folder + ResultsFile::Unsubscribed));
    EXPECT_EQ(TIni::FromFile(folder + CampaignFile::Preferences).ReadString("Tracking", "USBAdmin"),
              archive == checked ? "" : "shop@x.example");
  }
}

/// An agency has a list for each customer.
TEST_F(AForeignCampaignSays, NothingOfItWhenAnArchiveIsAsTheProgramWroteIt) {
  // The counterpart to the test before: an archive that the program has written and nobody has
  // changed keeps its chosen list, wherever it lies. The copy in the folder for downloads has the
  // same bytes as the one among the archives.
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Blacklists = {"Beta.dbe"}; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  const std::string own = workspace->Folders.Archives + "Gift.tvz", given = disk / "Downloads/Gift.tvz";
  ForcePath(FolderOf(given));
  CopyFile(own, given);
  for (const std::string &archive : {own, given}) {
    ask.Answer(Modal::Yes);
    const std::string folder = TCampaignArchives(*workspace).Restore(archive);
    TCampaignDocument restored;
    restored.Load(folder);
    EXPECT_THAT(restored.Preferences.Blacklists, testing::ElementsAre("Beta.dbe")) << archive;
    // Removed after each round, so that the second archive meets the same situation as the first.
    DelTree(folder);
  }
}

/// The ids of a newsletter stand in its archive, and go with it to whoever gets that.
TEST_F(AForeignCampaignSays, NothingOfANewsletterThatLiesInTheArchive) {
  // The newsletter is in the archive and not among the campaigns while others come with its ids.
  // The test tries a folder that is opened, two that are just lying there when the newsletter
  // returns, and an archive for which the person gives either answer.
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string gift = Folder("Gift"), record = RecordIdOf(gift);
  NoteLetter(Campaign().RecordPlaces(), "news");
  // The words of Gift are changed for a moment to make the partner's archive and folder, which so
  // have the true ids with another text. The next change gives Gift its real words, and the folder
  // "Same" is copied with those.
  WriteFile(gift + CampaignFile::Html, "<p>Buy my watches</p>");
  const std::string archive = disk / "Downloads/Partner.tvz";
  ForcePath(FolderOf(archive));
  CompressStreams(archive, ArchiveEntriesOf(gift));
  CopyTree(gift, disk / "Downloads/Partner/");
  WriteFile(gift + CampaignFile::Html, "<p>News</p>");
  CopyTree(gift, disk / "Downloads/Same/");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  CopyTree(disk / "Downloads/Partner/", Folder("Idea"));
  // Saying that it is somebody else's has to take away both the message's id and the common
  // record.
  ask.Answer(Modal::No);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Idea")));
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "");
  EXPECT_NE(RecordIdOf(Folder("Idea")), record);
  // These two are put among the campaigns without being opened. The restore of the newsletter has
  // to settle who has the message, and even the same words don't give the second one a claim to
  // it.
  CopyTree(disk / "Downloads/Partner/", Folder("Never opened"));
  CopyTree(disk / "Downloads/Same/", Folder("Its very words"));
  ask.Answer(Modal::Yes);
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Gift.tvz"), gift);
  const auto messageOf = [&](const std::string &name) {
    return TIni::FromFile(Folder(name) + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
  };
  EXPECT_EQ(messageOf("Gift"), "news");
  // Both ids are joined, so the comparison fails if either folder has kept one.
  EXPECT_EQ(messageOf("Never opened") + messageOf("Its very words"), "");
  // The earlier archive is removed first, so that the newsletter can be packed again under the
  // same name.
  DeleteFile(workspace->Folders.Archives + "Gift.tvz");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  // With No the restored archive gets a new record and no message, with Yes it keeps both. The
  // person's word is what makes the difference, as the archive is the same in both rounds.
  for (const bool isOurs : {false, true}) {
    ask.Answer(Modal::Yes);
    ask.Answer(isOurs ? Modal::Yes : Modal::No);
    const std::string partner = TCampaignArchives(*workspace).Restore(archive);
    ASSERT_EQ(partner, Folder("Partner"));
    EXPECT_EQ(RecordIdOf(partner) == record, isOurs);
    EXPECT_EQ(TIni::FromFile(partner + CampaignFile::Preferences).ReadString("Tracking", "IDCMP"),
              isOurs ? "news" : "");
    DelTree(partner);
  }
}

/// Whoever got the newsletter's archive has its ids, whether the newsletter is here, in the archive, or was copied.
TEST_F(AForeignCampaignSays, NothingInTheNameOfANewsletter) {
  // Results of a message lead to people being blocked, so a folder that merely names the message
  // must not get its list of unsubscribed people into the blacklist. The newsletter itself must
  // keep its message through copying, archiving and coming back.
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string gift = Folder("Gift"), blocked = workspace->Folders.Blacklists + ListName::DefaultEmails;
  NoteLetter(Campaign().RecordPlaces(), "news");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  ForgetMessagesOfOthers(workspace->Folders.Campaigns, workspace->Folders.ApplicationData());
  const auto messageOf = [&](const std::string &name) {
    return TIni::FromFile(Folder(name) + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
  };
  // Puts the partner's folder among the campaigns with carl as someone who has unsubscribed. With
  // isFormer it names the message as an earlier one instead of the present one, which has to be
  // treated alike.
  const auto come = [&](const std::string &name, bool isFormer) {
    CopyTree(disk / "Downloads/Partner/", Folder(name));
    if (isFormer) {
      TIni settings = TIni::FromFile(Folder(name) + CampaignFile::Preferences);
      settings.EraseKey("Tracking", "IDCMP");
      settings.WriteString("Tracking", "FormerIDs", "news 1,2");
      settings.SaveTo(Folder(name) + CampaignFile::Preferences);
    }
    ForcePath(Folder(name) + CampaignFolder::Tracking);
    WriteFile(Folder(name) + ResultsFile::Unsubscribed, "carl@customer.example\n");
  };
  CopyTree(gift, disk / "Downloads/Partner/");
  come("Beside it", false);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Beside it")));
  // The blacklist may not exist yet, which counts here as empty.
  EXPECT_EQ(ReadFileIfExists(blocked).value_or(""), "");

  CopyTree(gift, Folder("Spare")); // by the person
  // First the person's copy goes into the archive and comes back, then the original. Each time
  // Gift has to come out of it as the owner of the message. In the first round it also has to be
  // seen, between the two steps, that Gift isn't taken for foreign because a folder with its ids
  // has left.
  for (const bool isOriginal : {false, true}) {
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({isOriginal ? "Gift" : "Spare"}));
    EXPECT_TRUE(isOriginal || !IsFromElsewhere(gift, workspace->Folders.ApplicationData()));
    ask.Answer(Modal::Yes);
    ASSERT_NE(
        TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + (isOriginal ? "Gift" : "Spare") + ".tvz"),
        "");
    EXPECT_EQ(messageOf("Gift"), "news") << isOriginal;
  }
  DeleteFile(workspace->Folders.Archives + "Gift.tvz");
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Gift"}));
  come("Former", true);
  ask.Answer(Modal::No); // to save the copy
  ask.Answer(Modal::No);
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Former")));
  EXPECT_EQ(ReadFileIfExists(blocked).value_or(""), "");
  come("Unread", false);
  WriteFile(Folder("Unread") + CampaignFile::Id,
            NewRecordId()); // a reader of the newsletter, who knows its links alone
  ask.Answer(Modal::Yes);
  ASSERT_NE(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Gift.tvz"), "");
  // The two results are joined: "news" means that Gift has it and Unread has nothing. If both had
  // it, the text would be "newsnews".
  EXPECT_EQ(messageOf("Gift") + messageOf("Unread"), "news");
}

/// By a name that many use, somebody's letter would take the words for the best customers along.
TEST_F(AForeignCampaignSays, NothingInTheWordsOfThisPersonUnasked) {
  // Texts for certain people belong to this computer and are found by name. A foreign message that
  // uses such a name would pull the text in, so the person is shown it and decides. This is tried
  // with opening the folder and with making a new campaign out of it.
  MakeCampaign();
  const std::string offer = workspace->Contents.AddForSome(
      {.Rule = {.Field = "Email", .Value = "anna"}, .Text = "<b>40% off</b> with GOLD-4711"});
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  // The character reference stands for the letter r, so a mail program shows the field in its
  // usual form. A plain search of the source for "{ref_" would not find it.
  const std::string field = "{&#114;ef_" + offer + "}"; // as good as "{ref_"
  // Returns the text that the open campaign has under this name, or an empty one if the entry is
  // there without content, as after No.
  const auto words = [&] {
    const TReference *text = Campaign().References.GetReferenceWithName(offer);
    return text->Contents.empty() ? "" : text->Contents.front().Text;
  };
  // Three answers, each with opening and with copying, make six rounds. The counter runs from 1 to
  // 6 and gives each round its own folder and its own campaign id.
  for (const int answer : {Modal::Cancel, Modal::No, Modal::Yes})
    for (const bool isCopied : {false, true}) {
      const std::string gift = Folder("Twig" + std::to_string(++made));
      CopyTree(Folder("Gift"), gift);
      WriteFile(gift + CampaignFile::Id, NewRecordId());
      WriteFile(gift + CampaignFile::Html, "<p style=\"display:none\">" + field + "</p>");
      TIni settings = TIni::FromFile(gift + CampaignFile::Preferences);
      settings.WriteString("Others", "CampaignID", "0A01ABCDE" + std::to_string(made));
      settings.SaveTo(gift + CampaignFile::Preferences);
      ask.Answer(Modal::No); // somebody else's
      ask.Answer(answer);
      if (isCopied) ask.AnswerText("Copy" + std::to_string(made));
      const bool isOpen = isCopied ? Campaigns().CreateNewCampaignFromAnotherOne(gift) : Campaigns().LoadCampaign(gift);
      // The question shows the words without their tags, so "<b>40% off</b> with GOLD-4711" is
      // looked for as plain text.
      EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("40% off with GOLD-4711")));
      EXPECT_EQ(isOpen, answer != Modal::Cancel);
      // Has a meaning only when a campaign is open: No has to leave the text empty, and Yes has to
      // keep it.
      EXPECT_TRUE(!isOpen || words().empty() == (answer == Modal::No));
      ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
      ask.Asked.clear();
      // After Cancel there is no decision that a second opening could show.
      if (!isOpen) continue;
      // In the rounds with a copy this opens the folder that the copy was made from. What was
      // answered must hold for it as well, and no question may come.
      ASSERT_TRUE(Campaigns().LoadCampaign(gift));
      EXPECT_EQ(words().empty(), answer == Modal::No);
      EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "it keeps them now";
      ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
    }
}

// If the person leaves the question about texts while an archive is being opened, the unpacked
// folder has to go too. Otherwise the next try would find a half-accepted campaign. That is why
// Cancel is tried first and Yes after it, with the same archive.
TEST_F(AForeignCampaignSays, NothingMoreWhenItsQuestionIsLeft) {
  MakeCampaign();
  const std::string offer =
                        workspace->Contents.AddForSome({.Rule = {.Field = "Email", .Value = "anna"}, .Text = "40%"}),
                    gift = Folder("Gift"), archive = disk / "Downloads/Gift.tvz";
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  WriteFile(gift + CampaignFile::Html, "<p>{ref_" + offer + "}</p>");
  WriteFile(gift + CampaignFile::Id, NewRecordId());
  ForcePath(FolderOf(archive));
  CompressStreams(archive, ArchiveEntriesOf(gift));
  DelTree(gift);
  for (const int answer : {Modal::Cancel, Modal::Yes}) {
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    ask.Answer(answer);
    EXPECT_EQ(Campaigns().LoadCampaign(archive), answer == Modal::Yes);
    // The first question is about the restore and the second about the texts. More may follow
    // after Yes, so the number is a lower bound.
    ASSERT_THAT(ask.Asked, testing::SizeIs(testing::Ge(2)));
    EXPECT_THAT(ask.Asked[1], testing::HasSubstr("The campaign \"Gift\" has texts"));
    EXPECT_EQ(DirectoryExists(gift), answer == Modal::Yes) << "the next try begins anew";
  }
}

/// Nobody of this company has had anything to do with it yet.
TEST_F(AForeignCampaignSays, OfItsOwnPeopleAloneThatTheyHaveIt) {
  // A campaign may claim to have reached somebody, but that counts only for people in its own
  // list. Carl is a customer whom its list doesn't have, so the claim about him must be dropped.
  // The second half makes the same claim through the columns of the list instead of the file.
  MakeCampaign();
  const TDataList &people = Campaign().Recipients;
  const std::string anna = KeyOfAddress("anna@customer.example", people),
                    customer = KeyOfAddress("carl@customer.example", people);
  ASSERT_TRUE(Campaigns().SaveCampaign());
  CopyTree(Folder("Gift"), Folder("Given"));
  WriteFile(Folder("Given") + CampaignFile::Id, NewRecordId());
  WriteFile(Folder("Given") + CampaignFile::Reached, anna + "\n" + customer + "\n");
  ask.Answer(Modal::No); // somebody else's
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Given")));
  EXPECT_THAT(ask.Asked, testing::Contains(testing::HasSubstr("anna@customer.example")));
  EXPECT_TRUE(Campaign().Reached.Has(anna));
  EXPECT_FALSE(Campaign().Reached.Has(customer));

  DeleteFile(Folder("Given") + CampaignFile::Reached);
  TCampaignDocument theirs; // the same in the list: Anna's row has the customer's key
  theirs.Load(Folder("Given"));
  PrepareRecipients(theirs);
  // The new row goes to the front, which moves the original row of anna from 0 to 1. That one then
  // gets carl's key and the mark that it was sent.
  theirs.Recipients.InsertLine(0, "Anna@customer.example"); // she stands there twice
  const TRow row = theirs.Recipients.Get(1);
  row.SetField(theirs.Recipients.GetFieldByContent(ContentKind::Md5), customer);
  row.SetField(theirs.Recipients.GetFieldByContent(ContentKind::Sent), "1");
  ASSERT_TRUE(theirs.SaveRecipients(ask));
  // Anna is named once although she has two rows with different letter case, and by her address,
  // not by the key in her row. That key would have pointed to carl.
  EXPECT_THAT(KeepReachedOfItsList(Folder("Given"), ask), testing::ElementsAre("anna@customer.example"));
  TCampaignDocument kept;
  kept.Load(Folder("Given"));
  PrepareRecipients(kept);
  EXPECT_TRUE(kept.Reached.Has(anna));
  EXPECT_FALSE(kept.Reached.Has(customer));
}

// Records of other computers lie in a shared folder and say who has got the letter. A record by a
// computer that nobody here knows is asked about, because it could keep people from getting mail.
// The answer is kept for that computer and its later records, and not for a single file.
TEST_F(AForeignCampaignSays, NothingAboutWhomACampaignHasReachedUntilAPersonKnowsItsComputer) {
  MakeCampaign();
  const std::string gift = Folder("Gift"), key = KeyOfAddress("anna@customer.example", Campaign().Recipients);
  const TRecordPlaces places = Campaign().RecordPlaces();
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  MakeRecordFolder(places);
  // Computers whose records are there already at this moment count as known. It is called before
  // the stranger's record is written, so that he isn't among them.
  KnowPresentComputers(workspace->Folders.Campaigns, workspace->Folders.ApplicationData()); // as at each start
  // Puts a record of the stranger beside the campaign, opens it, and returns how many people count
  // as reached. Without an answer none is queued, for the cases where no question is expected. Own
  // is opened at the end, so that the next call loads the campaign afresh.
  const auto openWith = [&](const std::string &id, std::optional<int> answer) {
    WriteFile(places.Shared + id + ".sent", "sent 1 " + id + " stranger start -\n? " + key + "\n+\ne " + id + "\n");
    ask.Asked.clear();
    if (answer) ask.Answer(*answer);
    EXPECT_TRUE(Campaigns().LoadCampaign(gift));
    const int sent = Campaign().SentCount();
    EXPECT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
    return sent;
  };
  // Cancel is careful and not final: anna counts as reached for now, and the next call with the
  // same record asks again. No sets the number to 0, and a further opening doesn't ask any more.
  EXPECT_EQ(openWith("1-1", Modal::Cancel), 1) << "he may be a colleague";
  EXPECT_THAT(ask.Asked, testing::ElementsAre(testing::HasSubstr("anna@customer.example")));
  EXPECT_EQ(openWith("1-1", Modal::No), 0);
  EXPECT_EQ(openWith("1-1", {}), 0) << "asked once";
  WriteFile(places.Shared + "1-5.sent", "sent 1 1-5 stranger start -\na " + key + "\n"); // it seems to be sending
  EXPECT_EQ(openWith("1-1", Modal::No), 0);
  WriteFile(places.Shared + "1-6.sent", "sent 1 1-6 stranger start -\na " + key + " " +
                                            KeyOfAddress("bert@customer.example", Campaign().Recipients) + "\n");
  // Several records of his are there by now. The question sums them up: one recipient is named,
  // and bert is mentioned as one more.
  EXPECT_EQ(openWith("1-7", Modal::No), 0);
  EXPECT_THAT(ask.Asked, testing::ElementsAre(testing::AllOf(testing::HasSubstr("to 1 recipient:"),
                                                             testing::HasSubstr("to 1 more recipient."))));
  // With Yes the stranger becomes a known computer. His next record, 1-3, is then believed without
  // a question, and anna counts as reached.
  EXPECT_EQ(openWith("1-2", Modal::Yes), 1);
  EXPECT_EQ(openWith("1-3", {}), 1);
  EXPECT_THAT(ask.Asked, testing::IsEmpty());
}

// Follows one folder through the ways in which it can look like ours or not: sent from here, with
// another id, with a record of a computer that is unknown, with former messages alone, with a
// settings file in other letter case, and with an archive of results. What is at stake each time
// is whether its unsubscribed people get into the blacklist.
TEST_F(AForeignCampaignSays, NothingOfOthersWhenItsFolderComesAmongTheCampaigns) {
  const std::string data = workspace->Folders.ApplicationData(), gift = Folder("Gift");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Sent long ago")));
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "ours"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Messages that are there at this first call are entered as present ones. The campaign made
  // after it has to show by other means that it is from here.
  ForgetMessagesOfOthers(workspace->Folders.Campaigns, data); // the record begins
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Puts an unsubscribed person into the folder, leaves the campaign and opens it again, which is
  // when these people would be blocked.
  const auto open = [&] {
    ForcePath(gift + CampaignFolder::Tracking);
    WriteFile(gift + ResultsFile::Unsubscribed, "anna@customer.example\n");
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own" + std::to_string(++made))));
    ASSERT_TRUE(Campaigns().LoadCampaign(gift));
  };
  const std::string blocked = workspace->Folders.Blacklists + ListName::DefaultEmails;
  NoteLetter(Campaign().RecordPlaces(), "news");
  open();
  EXPECT_EQ(Campaign().Preferences.Tracking.Id, "news") << "it was sent from here";
  EXPECT_THAT(ReadFile(blocked), testing::HasSubstr("anna@"));
  WriteFile(blocked, "");
  WriteFile(gift + CampaignFile::Id, NewRecordId()); // a stranger doesn't know the real one
  ForcePath(gift + CampaignFolder::Tracking);
  WriteFile(gift + ResultsFile::Unsubscribed, "anna@customer.example\n");
  // Writes a record beside the given campaign that claims to come from the given computer. The
  // place depends on the record's id, which is why it is read again after each change of that.
  const auto addRecord = [&](const std::string &campaign, const std::string &computer) {
    const TRecordPlaces places = RecordPlacesOf(campaign, RecordIdOf(campaign), data);
    MakeRecordFolder(places);
    WriteFile(places.Shared + "1-2.sent", "sent 1 1-2 " + computer + " start news\ne 1-2\n");
  };
  // The name is a folder of records and not a computer, so it must not count as a known one.
  addRecord(gift, workspace->Folders.Campaigns + RecordsFolder + "/"); // it is no computer
  EXPECT_TRUE(IsFromElsewhere(gift, data));
  addRecord(gift, "stranger"); // hidden beside it in the archive that was unpacked
  ask.Answer(Modal::Cancel);
  EXPECT_FALSE(Campaigns().LoadCampaign(gift));
  EXPECT_THAT(ReadFile(blocked), testing::Not(testing::HasSubstr("anna@")));
  TIni settings = TIni::FromFile(gift + CampaignFile::Preferences);
  EXPECT_EQ(settings.ReadString("Tracking", "IDCMP"), "news") << "nobody has said who sent it";
  // Now the message stands among the former ones alone, which has to make the campaign just as
  // foreign.
  settings.EraseKey("Tracking", "IDCMP");
  settings.WriteString("Tracking", "FormerIDs", "news 1,2");
  settings.SaveTo(gift + CampaignFile::Preferences);
  EXPECT_TRUE(IsFromElsewhere(gift, data));
  ask.Answer(Modal::Yes); // folders that were copied one by one, without the hidden record
  open();
  EXPECT_FALSE(IsFromElsewhere(gift, data));
  // After the Yes above the stranger's computer is accepted. A new id with a record of his is
  // therefore no reason to ask.
  WriteFile(gift + CampaignFile::Id, NewRecordId());
  addRecord(gift, "stranger");
  EXPECT_FALSE(IsFromElsewhere(gift, data)) << "he is a colleague";
  // On systems that mind the letter case this is another file name, and the check has to look past
  // that. The name is put back right after it.
  std::filesystem::rename(gift + CampaignFile::Preferences, gift + "preferences.ini");
  EXPECT_TRUE(IsFromElsewhere(gift, data)) << "others read it in any letter case";
  std::filesystem::rename(gift + "preferences.ini", gift + CampaignFile::Preferences);
  WriteFile(gift + CampaignFile::Id, NewRecordId());
  ask.Answer(Modal::No); // somebody else's
  open();
  EXPECT_EQ(TIni::FromFile(gift + CampaignFile::Preferences).ReadString("Tracking", "FormerIDs"), "");
  // The folder of archived results is a reason of its own, even when no message is left in the
  // settings. The opening that follows has to remove it without needing an answer.
  ForcePath(gift + ResultsFile::Archive);
  EXPECT_TRUE(IsFromElsewhere(gift, data)) << "its hits could be counted anew";
  open(); // without any message
  EXPECT_FALSE(DirectoryExists(gift + ResultsFile::Archive));
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "now"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  NoteLetter(Campaign().RecordPlaces(), "now");
  // Emptied once more, so that an entry in it can only come from the opening below.
  WriteFile(blocked, "");
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own" + std::to_string(++made))));
  ASSERT_TRUE(Campaigns().LoadCampaign(gift));
  EXPECT_EQ(ReadFile(blocked), "") << "also once it was sent from here";
}

/// ZIP and tar files keep links, and file managers make them.
TEST_F(AForeignCampaignSays, NothingThroughLinks) {
  // A link in a foreign folder could lead a write or a deletion to a file elsewhere. Three of them
  // are laid here: a folder that points to Gift, settings that are those of Gift, and a recipients
  // file that points outside the campaigns.
  MakeCampaign();
  Campaign().ChangePreferences([](TCampaignPreferences &own) { own.Tracking.Id = "news"; });
  ASSERT_TRUE(Campaigns().SaveCampaign());
  const std::string news = Folder("Gift"), gift = Folder("A gift"), precious = disk / "precious";
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Own")));
  std::filesystem::create_directory_symlink("Gift", workspace->Folders.Campaigns + "A link to Gift");
  ForcePath(gift + "Recipients");
  std::filesystem::create_symlink("../Gift/Preferences.ini", gift + CampaignFile::Preferences);
  WriteFile(precious, "all who said no");
  // This file asks for a replacement of the file x, which is a link. Following it would touch the
  // file outside.
  WriteFile(gift + "Recipients/.replace", "files to replace\n- x\nend\n");
  std::filesystem::create_symlink(precious, gift + "Recipients/x");
  // The foreign folder names the same message through its link. Taking the message away there
  // would delete it from the settings of Gift, which must still have it.
  ForgetMessagesOfOthers(workspace->Folders.Campaigns, workspace->Folders.ApplicationData());
  EXPECT_EQ(TIni::FromFile(news + CampaignFile::Preferences).ReadString("Tracking", "IDCMP"), "news");
  // Reading the recipients has to be refused with a message that names both links by their path.
  // The file outside must have its content still.
  ask.Answer(Modal::Ok);
  EXPECT_FALSE(TCampaignArchives(*workspace).ReadRecipients(gift));
  EXPECT_THAT(ask.Asked.back(),
              testing::AllOf(testing::HasSubstr("Preferences.ini"), testing::HasSubstr("Recipients/x")));
  EXPECT_EQ(ReadFile(precious), "all who said no");
}

/// Whoever gets a newsletter can read its id in the links. People put into their folder what they were given.
TEST_F(AForeignCampaignSays, NothingAboutMessagesThatOthersHadBefore) {
  // The campaigns are made in the order in which they are meant to have come: the newsletter
  // first, then its copy, then the gift. When no record says who has sent a message, the one who
  // had it before keeps it.
  const auto make = [&](const std::string &name, const std::string &id, const std::string &former) {
    ASSERT_TRUE(Campaigns().NewCampaign(Folder(name)));
    Campaign().ChangePreferences([&](TCampaignPreferences &own) {
      own.Tracking.Id = id;
      own.Tracking.FormerIds = former;
    });
    ASSERT_TRUE(Campaigns().SaveCampaign());
  };
  make("Newsletter", "news", "older 1 2");
  make("Copy", "news", "");
  make("A gift", "gift", "news 999;before 1 2;older 999");
  make("Own", "own", "");
  // Without the records the program has to judge by the folders themselves, as it does with
  // campaigns from before there were any.
  DelTree(workspace->Folders.Campaigns + RecordsFolder); // they are older than the records
  const auto says = [&](const std::string &name) {
    const TIni settings = TIni::FromFile(Folder(name) + CampaignFile::Preferences);
    return settings.ReadString("Tracking", "IDCMP") + "|" + settings.ReadString("Tracking", "FormerIDs");
  };
  // Of the three former messages two belong to the newsletter: "news", which is its present one,
  // and "older", one of its former ones. Both go, though other numbers stand behind them, so the
  // id alone is compared. "before" occurs nowhere else and stays.
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("A gift")));
  EXPECT_EQ(Campaign().Preferences.Tracking.FormerIds, "before 1 2");
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Own")));
  // Opening has dealt with the gift alone. This goes through all campaigns: the newsletter keeps
  // both its messages, and the copy loses "news", which the newsletter had first.
  ForgetMessagesOfOthers(workspace->Folders.Campaigns, workspace->Folders.ApplicationData());
  EXPECT_EQ(says("Newsletter"), "news|older 1 2");
  EXPECT_EQ(says("Copy"), "|");
  EXPECT_EQ(says("A gift"), "gift|before 1 2");
}

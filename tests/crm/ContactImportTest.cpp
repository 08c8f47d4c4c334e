/*
 * Checks how address lists and sent campaigns are taken into the contact store, what they may
 * change in contacts already known, and how contacts leave it again as recipients. gtest builds
 * the fixture anew for each test, so a test starts with its own database in its own temporary
 * folder. It fills the store through Import(), ImportList(), ImportInto() or plain SQL, then
 * compares rows read back as columns joined by "|". Many tests import twice, because the rules
 * mostly concern what a later import may overwrite, add or leave alone.
 */
#include "crm/CampaignViews.h"
#include "crm/ContactExport.h"
#include "crm/ContactList.h"
#include "crm/ContactMemory.h"
#include "crm/ContactTable.h"
#include "crm/Contacts.h"
#include "crm/CrmTexts.h"
#include "crm/Filters.h"
#include "crm/LaterHits.h"
#include "crm/SentCampaign.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include <ctime>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class ContactImportTest : public testing::Test {
protected:
  // Expected times and greetings rest on these settings: in the first test a hit at 10:30 UTC is
  // stored as 11:30 in January and as 12:30 in July. Members are built before this body runs, so
  // the store is already open when the zone and the language are set.
  ContactImportTest() {
    setenv("TZ", "Europe/Paris", 1);
    tzset();
    SetLanguage("fr");
    LoadLanguage();
  }
  // Takes a list through the usual steps: read the text, set up a mapping for its columns, let
  // Propose() assign them, import. A failure is reported by EXPECT_TRUE because gtest's ASSERT
  // macros can't be used in a function that returns a value; the test goes on with the counts.
  TImportCounts Import(const std::string &text) {
    TDataList list;
    list.LoadFromText(text, {.Separator = ';', .Header = HeaderLine::Present});
    TImportChoice choice{TFieldMapping::ForImport(list)};
    choice.Mapping.Propose();
    TSteps steps;
    TImportCounts counts;
    EXPECT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
    return counts;
  }
  // Joins each hit to its contact, so the address shown is the one the contact has now, not the
  // one it had when the hit came in. Hits without a row in CONTACT don't appear here.
  std::vector<std::string> Hits() {
    return store.Rows("SELECT Email, Date, IDLi FROM ACTIVITE JOIN CONTACT USING(IDCo) ORDER BY Email, Date", 3);
  }
  // Must stay above the store: members are destroyed in reverse order, so the store goes before
  // the folder that its database lies in.
  const TTemporaryFolder folder;
  TStore store{folder / "CRM.db"};
};

TEST_F(ContactImportTest, ACampaignComesInOnce) {
  // Four rows for two people: the last one repeats the first address in lower case, and the third
  // has two @ signs and must be skipped. The quote and the SQL in a last name have to arrive as
  // plain text.
  TSentCampaign campaign(folder / "Printemps/",
                         "Anna@x.example\tMüller\tMadam\r\nbob@x.example\tO'Brien'); DROP TABLE CONTACT\tHerr\r\n"
                         "a@b@x.example\t\t\r\nanna@x.example\tMüller\t?\r\n",
                         {{"anna@x.example", "202607011030", -1}, {"anna@x.example", "202601011030", 1}});
  // The id of the link is known only once the campaign has been built, so the second hit is first
  // given a provisional link and then replaced.
  const int link = campaign.Document.Content.Links.Items().back().LinkId;
  campaign.SetHits({{"anna@x.example", "202607011030", -1}, {"anna@x.example", "202601011030", link}});
  const std::vector<std::string> hits = {"Anna@x.example|202601011130|" + std::to_string(link),
                                         "Anna@x.example|202607011230|-1"};
  // The first pass adds two contacts and counts the repeated address as one update; the second
  // finds all three readable rows known, hence 0 added and 3 updated. Hits, campaign and
  // memberships must be the same after both.
  for (int time = 0; time < 2; ++time) {
    const TImportCounts counts = campaign.ImportInto(store.Crm);
    EXPECT_EQ(counts.Added, time ? 0 : 2);
    EXPECT_EQ(counts.Updated, time ? 3 : 1);
    EXPECT_EQ(counts.Errors, 0);
    EXPECT_EQ(counts.Skipped, 1);
    EXPECT_THAT(counts.SkippedNames, ElementsAre("a@b@x.example")) << "people find whom they have to correct";
    EXPECT_EQ(Hits(), hits);
    // Names are stored with one byte per character: "ü" is FC here, not the two bytes of UTF-8.
    // The "?" sent as greeting in the repeated row doesn't displace "Mme".
    EXPECT_THAT(store.Rows("SELECT Email, Nom, Civilite FROM CONTACT ORDER BY IDCo", 3),
                ElementsAre("Anna@x.example|M\xFCller|Mme", "bob@x.example|O'Brien'); DROP TABLE CONTACT|M"));
    EXPECT_THAT(store.Rows("SELECT Nom, CampagneID, Date, DateEnvoi FROM CAMPAGNE", 4),
                ElementsAre("Printemps|07D90A0E0C1E|200910141230|200910151405"));
    EXPECT_EQ(store.Value("SELECT COUNT(*) FROM CAMPAGNEASS"), "2");
  }
  TCampaignViews views(store.Crm);
  EXPECT_EQ(views.CampaignsOf(0)[0].Text, "Printemps envoyée le 15/10/2009 14:05");
  // Openings come first and the real link second, with one hit each. The July hit has link -1 and
  // turns up under index 0, so -1 stands for an opening.
  const auto links = views.LinksOf(0, true);
  ASSERT_EQ(links.size(), 2u);
  EXPECT_EQ(links[0].Role, LinkRole::Opening);
  EXPECT_EQ(links[1].Hits, 1);
  EXPECT_EQ(views.HitsOf(0, 0)[0].Date, "01/07/2026 12:30");
}

/// Colleagues in other countries read the store too, and import the campaign once more.
TEST_F(ContactImportTest, ReadsACampaignOfAnotherCountryByTheClockHere) {
  // Three clocks meet here. The sending at 00:03 with zone -1000 is 10:03 UTC and 12:03 in Paris;
  // the hit at 14:10 UTC is 16:10 in Paris but 04:10 for the sender. The table keeps the sender's
  // time, and the views convert it for the reader.
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\n", {{"anna@x.example", "202609041410", -1}});
  campaign.Document.Preferences.StartSendCmp = "202609040003";
  campaign.Document.Preferences.StartSendZone = "-1000"; // 10:03 UTC
  campaign.ImportInto(store.Crm);
  TCampaignViews views(store.Crm);
  EXPECT_THAT(views.CampaignsOf(0)[0].Text, testing::HasSubstr("04/09/2026 12:03"));
  EXPECT_EQ(views.HitsOf(0, 0)[0].Date, "04/09/2026 16:10");
  EXPECT_THAT(store.Rows("SELECT Date FROM ACTIVITE"), ElementsAre("202609040410")) << "the same whoever imports it";
  TCrmFilters filters(store.Crm);
  // The range from 12:00 to 13:00 is meant by the clock here. It contains the sending at 12:03,
  // which a comparison with the sender's 00:03 would miss.
  filters.AddFilterOptionToList({.Kind = FilterKind::CampaignDate, .Values = {"0", "202609041200", "202609041300"}});
  std::vector<int64_t> contacts;
  EXPECT_TRUE(filters.Find(contacts));
  EXPECT_THAT(contacts, ElementsAre(0));
}

/// Those who get no mail at a second one are contacts, too.
TEST_F(ContactImportTest, TheAddressThatTheCampaignWritesToCounts) {
  TSentCampaign campaign(folder / "Printemps/", "anna@x.example\t\t\r\n", {});
  TDataList &people = campaign.Document.Recipients;
  people.InsertColumn(-1, FieldType::Str, ContentKind::None, CaptionOf(ContactField::Email));
  for (int i = 0; i < 12; ++i) people.AddLine("b" + std::to_string(i) + "@x.example\t\t\told@y.example");
  // Has a name but no address, so the row is skipped and reported by its name.
  people.AddLine("\tNobody");
  const TImportCounts counts = campaign.ImportInto(store.Crm);
  EXPECT_EQ(counts.Added, 13);
  EXPECT_THAT(counts.SkippedNames, ElementsAre("Nobody"));
}

// The second list covers four cases: blanks for a known contact, a date that settles the order of
// day and month, one that fits both orders, and one that fits neither.
TEST_F(ContactImportTest, EmptyValuesLeaveTheKnownOnes) {
  const auto import = [&](const std::string &rows) {
    TDataList list;
    list.LoadFromText("Email;Nom;Civilité;Ville;Date de naissance\n" + rows, {.Separator = ';'});
    TImportChoice choice{TFieldMapping::ForImport(list), {}, GroupMode::Keep};
    choice.Mapping.Propose();
    TSteps steps;
    TImportCounts counts;
    EXPECT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
    return counts;
  };
  import("anna@x.example;Müller;Mme;Lyon;04/03/1985\n");
  // 12/25/1985 can only have the month first, so the whole list is read that way and 04/03/85
  // becomes 3 April 1985. In the first list the same kind of date was read as 4 March. The
  // ambiguous date is handed back as OpenDate, and 31/31/1985 is counted as not read and leaves
  // the field empty.
  const TImportCounts counts = import("anna@x.example;;;;\nbob@x.example;Martin;;Metz;12/25/1985\n"
                                      "carl@x.example;;;;04/03/85\ndora@x.example;;;;31/31/1985\n");
  EXPECT_THAT(store.Rows("SELECT Email, hex(Nom), Civilite, Ville, DateNaissance FROM CONTACT ORDER BY Email", 5),
              ElementsAre("anna@x.example|4DFC6C6C6572|Mme|Lyon|198503040000",
                          "bob@x.example|4D617274696E||Metz|198512250000", "carl@x.example||||198504030000",
                          "dora@x.example||||"));
  EXPECT_EQ(counts.DateOrder, TDateReader::Order::MonthFirst);
  EXPECT_EQ(counts.OpenDate, "04/03/85");
  EXPECT_EQ(counts.DatesNotRead, 1);
  EXPECT_EQ(counts.FirstDateNotRead, "31/31/1985");
}

// Contacts are first stored with separate names, then a second list brings the whole name in one
// column. The known first name must stay as it is and be taken out of the whole name, so that only
// the rest replaces the last name.
TEST_F(ContactImportTest, AWholeNameLeavesTheFirstNameOut) {
  struct TCase {
    const char *First, *Last, *Comes, *Stays;
  };
  // Titles, greetings, hyphens, capitals and order may differ: "BERG, Hans Peter" still matches
  // Hans-Peter Berg and leaves "Berg". Without a known first name nothing can be taken out, so
  // "Anna Berg" stays whole. If the column repeats the known last name, as with "MARTÍN GARCÍA",
  // it is kept whole although it starts with the first name.
  const TCase cases[] = {
      {"Jürgen", "Schäfer", "Jürgen Schäfer", "Schäfer"},
      {"Volker", "Meier-Ött", "Herr Volker Meier-Ött", "Meier-Ött"},
      {"Hans-Peter", "Berg", "BERG, Hans Peter", "Berg"},
      {"Anna", "Dr. Berg", "Frau Dr. Anna Berg", "Dr. Berg"},
      {"Sabine", "Berg", "Frau Sabine von der Heide", "von der Heide"}, // married
      {"Sabine", "Berg", "Berg-Lang", "Berg-Lang"},
      {"Sabine", "", "Sabine Berg", "Berg"},
      {"Anna", "Berg", "Anna Maria Berg", "Berg"},
      {"Martín", "Martín García", "MARTÍN GARCÍA", "MARTÍN GARCÍA"}, // a column of last names
      {"", "Berg", "Anna Berg", "Anna Berg"},
  };
  std::string parts = "E-Mail;Vorname;Nachname\n", whole = "Name;E-Mail\n";
  std::vector<std::string> expected;
  for (const auto &[first, last, comes, stays] : cases) {
    const std::string address = std::to_string(expected.size()) + "@x.example";
    parts += address + ";" + first + ";" + last + "\n";
    // The parentheses are needed: they make a std::string first, whereas adding ";" directly to
    // comes would add two pointers and not compile.
    whole += comes + (";" + address) + "\n";
    expected.push_back(std::string(first) + "|" + stays);
  }
  Import(parts);
  Import(whole);
  std::vector<std::string> stored = store.Rows("SELECT Prenom, Nom FROM CONTACT ORDER BY Email", 2);
  // Stored names have one byte per character, so they are converted before being compared with the
  // literals above.
  std::ranges::transform(stored, stored.begin(), [](const std::string &row) { return FromCrm(row); });
  EXPECT_EQ(stored, expected);
}

// The first import leaves a contact without a name and the second fills it, so the comma works for
// a known contact as well as for the new one, who keeps "von der Heide" together. In the third
// list "Dahl, Lang & Co." must not be split, and "Cleo Dahl" has no comma; both stay whole in the
// last name.
TEST_F(ContactImportTest, NamesInOneColumnComeApartAtTheComma) {
  Import("E-Mail\na@x.example\n");
  Import("E-Mail;Name\na@x.example;Berg, Anna\nb@x.example;von der Heide, Bo Jan\n");
  Import("E-Mail;Name\nc@x.example;Cleo Dahl\nd@x.example;Dahl, Lang & Co.\n");
  EXPECT_THAT(store.Rows("SELECT Prenom, Nom FROM CONTACT ORDER BY Email", 2),
              ElementsAre("Anna|Berg", "Bo Jan|von der Heide", "|Cleo Dahl", "|Dahl, Lang & Co."));
}

// The reverse of the whole-name test: the store has the whole name in one field, and a campaign
// brings the parts.
TEST_F(ContactImportTest, AnOlderFirstNameLeavesTheWholeOne) {
  struct TCase {
    const char *Known, *Sent, *Stays;
  };
  // Known is "first;last" as stored, Sent is "first, tab, last" from the campaign. The campaign
  // fills an empty first name, which is then taken out of the known last name, but its own last
  // name doesn't win: "Anna Berg" with "Anna, Schmidt" gives "Anna|Berg". "Martin" keeps his last
  // name, since taking out the first name would leave nothing.
  const TCase cases[] = {
      {";Jürgen Lang", "Jürgen\tLang", "Jürgen|Lang"},
      {";Anna Berg", "Anna\tSchmidt", "Anna|Berg"}, // married since
      {";Anna Berg", "Anna\t", "Anna|Berg"},
      {"Jürgen;Jürgen Lang", "Jürgen\tLang", "Jürgen|Lang"},
      {";Berg", "Anna\tBerg", "Anna|Berg"},
      {";Martin", "Martin\tMartin", "Martin|Martin"},
      {"Anna;Anna", "Bea\tBerg", "Anna|Anna"},
  };
  TDataList list;
  std::string contacts = "Email;Prénom;Nom\n", sent = "Email\tPrénom\tNom\n";
  std::vector<std::string> expected;
  for (const auto &[known, then, stays] : cases) {
    const std::string address = std::to_string(expected.size()) + "@x.example";
    contacts += address + ";" + known + "\n";
    sent += address + "\t" + then + "\n";
    expected.emplace_back(stays);
  }
  list.LoadFromText(contacts, {.Separator = ';', .Header = HeaderLine::Present});
  TImportChoice choice{TFieldMapping::ForImport(list)};
  choice.Mapping.Propose();
  TSteps steps;
  TImportCounts counts;
  ASSERT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
  TSentCampaign campaign(folder / "Spring/", "");
  campaign.Document.Recipients.LoadFromText(sent, {.Separator = '\t', .Header = HeaderLine::Present});
  campaign.ImportInto(store.Crm);
  std::vector<std::string> stored = store.Rows("SELECT Prenom, Nom FROM CONTACT ORDER BY Email", 2);
  std::ranges::transform(stored, stored.begin(), [](const std::string &row) { return FromCrm(row); });
  EXPECT_EQ(stored, expected);
}

TEST_F(ContactImportTest, WhoHasTheFormerAddressOfAContactDoesntBecomeHim) {
  Import("Vorname;Nachname;E-Mail;Mobil\nPaul;Quast;paul@m.test;111\nRosa;Stahl;rosa@m.test;222\n");
  Import("Vorname;Nachname;E-Mail\nPaul;Quast;new@m.test\nVera;Wolf;paul@m.test\nXaver;Yard;rosa@m.test\n");
  const std::vector<std::string> names = store.Rows("SELECT Prenom, Email FROM CONTACT ORDER BY Email", 2);
  EXPECT_THAT(names, testing::Contains("Paul|paul@m.test")) << "he has moved";
  EXPECT_THAT(names, testing::Contains("Xaver|rosa@m.test")) << "Rosa has left";
}

TEST_F(ContactImportTest, TwoPeopleAtOneAddressDontBecomeOne) {
  const auto import = [this](const std::string &people) { return Import("Email;Prénom;Nom\n" + people); };
  import("luisa@x.example;Luisa;Meyer\nanna@x.example;Anna;Heide\n");
  // Anna Heide is already known at another address, so her row with the address of Luisa is
  // counted in Others and changes neither contact. The two rows of Luisa, differing only in
  // capitals, still match her.
  const TImportCounts counts =
      import("luisa@x.example;Anna;Heide\nluisa@x.example;Luisa;Meyer\nLuisa@x.example;Luisa;Meyer\n");
  EXPECT_EQ(counts.Others, 1);
  EXPECT_THAT(counts.OthersNames, testing::Contains(testing::HasSubstr("Anna, Heide")));
  EXPECT_THAT(store.Rows("SELECT Email, Prenom FROM CONTACT ORDER BY Email", 2),
              ElementsAre("anna@x.example|Anna", "luisa@x.example|Luisa"));
  EXPECT_EQ(import("luisa@x.example;Anna;Heide\n").Others, 1) << "Luisa isn't in this list";
}

TEST_F(ContactImportTest, ASecondSendingIsAnotherCampaign) {
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\n");
  // The time of sending tells one campaign from another. The import without a time leaves no row
  // of its own beside the dated ones, and repeating the same time adds none, so four imports end
  // in two campaigns.
  for (const char *sent : {"", "202601011030", "202601011030", "202602011030"}) {
    campaign.Document.Preferences.StartSendCmp = sent;
    campaign.ImportInto(store.Crm);
  }
  EXPECT_THAT(store.Rows("SELECT DateEnvoi FROM CAMPAGNE"), ElementsAre("202601011030", "202602011030"));
}

TEST_F(ContactImportTest, KnownContactsKeepReplaceOrAddGroups) {
  // Groups written by plain SQL have to be followed by CreateGroupTree() before the tests use them
  // through store.Groups.
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'A'), (3, -1, 'C')");
  store.Groups.CreateGroupTree();
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\n");
  campaign.ImportInto(store.Crm, {1});
  // The modes run in this order on one contact, each starting from the result of the one before:
  // it begins in group 1, Keep ignores the offered group 3, Add gives 1 and 3, Replace leaves 3
  // alone. The first entry is spelled out as std::pair so that the type of the list can be
  // deduced.
  for (const auto &[mode, groups] :
       {std::pair(GroupMode::Keep, TMembership{1}), {GroupMode::Add, {1, 3}}, {GroupMode::Replace, {3}}}) {
    campaign.ImportInto(store.Crm, {3}, mode);
    EXPECT_EQ(store.Groups.MembershipOf(0), groups);
  }
}

TEST_F(ContactImportTest, WhatCannotBeReadKeepsWhatIsKnown) {
  TDataList list;
  const auto import = [&](const std::string &text) {
    list.LoadFromText(text, {.Separator = '\t', .Header = HeaderLine::Present});
    TImportChoice choice{TFieldMapping::ForImport(list)};
    choice.Mapping.Propose();
    TSteps steps;
    TImportCounts counts;
    return ImportList(store.Crm, list, choice, steps, counts);
  };
  ASSERT_TRUE(import("E_Mail\tCivilité\tDate de naissance\tVille\r\nanna@x.example\tFrau\t28/02/1985\tÉvry\r\n"));
  // Neither "Doctor" nor 31 February can be read, and the list has no column for the city; all
  // three stored values must survive.
  ASSERT_TRUE(import("E_Mail\tCivilité\tDate de naissance\r\nanna@x.example\tDoctor\t31/02/1985\r\n"));
  EXPECT_THAT(store.Rows("SELECT Civilite, DateNaissance, Ville FROM CONTACT", 3),
              ElementsAre("Mme|198502280000|\xC9vry"));
  EXPECT_FALSE(import("Ville\r\nParis\r\n")) << "no column of addresses";
  // A plain list ties nobody to a campaign, unlike the import of a sent one.
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM CAMPAGNEASS"), "0");
}

TEST_F(ContactImportTest, AStoppedImportKeepsTheRowsDone) {
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\nbob@x.example\t\t\r\nzoe@x.example\t\t\r\n",
                         {{"anna@x.example", "202601011030", -1}, {"bob@x.example", "202601011030", -1}});
  campaign.ImportInto(store.Crm);
  campaign.SetHits({{"anna@x.example", "202601021030", -1}});
  campaign.SetPeople("anna@x.example\t\t\r\nnew@x.example\t\t\r\nbob@x.example\t\t\r\n");
  // The last argument stops the import after two rows, so Bob in the third isn't reached and keeps
  // his old hit, while the first row already has its hit replaced. Memberships are then four: the
  // three of the first import and the new person.
  const TImportCounts counts = campaign.ImportInto(store.Crm, {}, GroupMode::Keep, 2);
  EXPECT_TRUE(counts.Stopped);
  EXPECT_EQ(counts.Added, 1);
  EXPECT_THAT(Hits(), ElementsAre("anna@x.example|202601021130|-1", "bob@x.example|202601011130|-1"));
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM CAMPAGNEASS"), "4");
  // The complete run reaches Bob, whose hit is no longer among the results, and removes it.
  campaign.ImportInto(store.Crm);
  EXPECT_THAT(Hits(), ElementsAre("anna@x.example|202601021130|-1"));
}

// Replacing the recipients doesn't take hits or membership from people who were in the earlier
// list: a row missing from the campaign isn't a reason to remove anything.
TEST_F(ContactImportTest, PeopleOfAnEarlierListKeepTheirHistory) {
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\n", {{"anna@x.example", "202601011030", -1}});
  campaign.ImportInto(store.Crm);
  campaign.SetPeople("bob@x.example\t\t\r\n");
  campaign.ImportInto(store.Crm);
  EXPECT_THAT(Hits(), ElementsAre("anna@x.example|202601011130|-1"));
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM CAMPAGNEASS"), "2");
}

/// "Dora" has another address in the campaign since she opened it.
TEST_F(ContactImportTest, WhatPeopleDoLaterComesToTheirContacts) {
  const std::string blacklists = folder / "Blacklists/";
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\nbob@x.example\t\t\r\ndora@new.example\t\t\r\n",
                         {{"anna@x.example", "202601011030", -1}, {"dora@old.example", "202601011030", -1}});
  const TMovedPeople moved{{KeyOfAddress("dora@old.example", campaign.Document.Recipients), "dora@new.example"}};
  campaign.ImportInto(store.Crm, {}, GroupMode::Keep, -1, moved);
  // FoldersWithLaterHits() gets a folder, not the document in memory, so the preferences must be
  // on disk beside the results.
  TIni settings;
  campaign.Document.Preferences.SavePreferencesIni(settings, campaign.Document.Content);
  settings.SaveTo(folder / "Spring/Preferences.ini");
  const auto later = [&] {
    return FoldersWithLaterHits(
        store.Crm,
        [&](const std::string &) {
          // Writes through a second connection in the middle of the search, so the search must not
          // hold a lock on the database while it asks for the folder.
          TDatabase(folder / "CRM.db", 0)
              .Execute("UPDATE CONTACT SET Ville = Ville"); // a colleague doesn't wait for it
          return folder / "Spring/";
        },
        blacklists);
  };
  const std::string before = ReadFile(folder / "Spring/Tracking/Results.txt");
  EXPECT_THAT(later(), ElementsAre());
  EXPECT_THAT(Hits(), ElementsAre("anna@x.example|202601011130|-1", "dora@new.example|202601011130|-1"));

  // Ids start at 0 in the order of the rows, so 1 is Bob. From here on his address in the store
  // differs from the one in the campaign, and his new hit must still reach him.
  ASSERT_TRUE(TCrmContacts(store.Crm).UpdateContactField(1, ContactField::Email, "bob@new.example"));
  campaign.SetPeople("anna@x.example\tChanged\t\r\nbob@x.example\t\t\r\ndora@new.example\t\t\r\n"
                     "new@x.example\t\t\r\n");
  campaign.SetHits({{"anna@x.example", "202601011030", -1},
                    {"bob@x.example", "202601021030", -1},
                    {"dora@old.example", "202601011030", -1},
                    {"new@x.example", "202601021030", -1}});
  EXPECT_THAT(later(), ElementsAre(folder / "Spring/"));
  ASSERT_TRUE(ImportHits(store.Crm, campaign.Document, {}, moved)) << store.Crm.LastError();
  const std::vector<std::string> hits{"anna@x.example|202601011130|-1", "bob@new.example|202601021130|-1",
                                      "dora@new.example|202601011130|-1"};
  EXPECT_EQ(Hits(), hits);
  EXPECT_EQ(TCampaignViews(store.Crm).LinksOf(0, true)[0].Hits, 4) << "as the results page counts";
  EXPECT_THAT(store.Rows("SELECT Nom FROM CONTACT"), ElementsAre("", "", "")) << "nobody was added or changed";
  EXPECT_THAT(later(), ElementsAre());

  // The older results hold fewer hits than the store, and that must not be taken for news.
  WriteFile(folder / "Spring/Tracking/Results.txt", before); // an older copy came back
  EXPECT_THAT(later(), ElementsAre());
}

/// Anna got another address in the store and has left the campaign's list; Bob got one in the campaign, and came in once more.
TEST_F(ContactImportTest, EachHitCountsOnceHoweverPeopleMove) {
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\nbob@x.example\t\t\r\n",
                         {{"anna@x.example", "202601011030", -1}, {"bob@x.example", "202601011030", -1}});
  campaign.ImportInto(store.Crm);
  ASSERT_TRUE(TCrmContacts(store.Crm).UpdateContactField(0, ContactField::Email, "anna@new.example"));
  campaign.SetPeople("bob@new.example\t\t\r\n");
  const TMovedPeople moved{{KeyOfAddress("bob@x.example", campaign.Document.Recipients), "bob@new.example"}};
  // Checks the hits by contact together with the total, since a hit counted both for a contact and
  // as one without a contact would show only in the total.
  const auto expect = [&](int64_t all) {
    EXPECT_THAT(Hits(), ElementsAre("anna@new.example|202601011130|-1", "bob@x.example|202601011130|-1"));
    EXPECT_EQ(TCampaignViews(store.Crm).LinksOf(0, true)[0].Hits, all);
  };
  ASSERT_TRUE(ImportHits(store.Crm, campaign.Document, {}, moved));
  expect(2);
  campaign.ImportInto(store.Crm, {}, GroupMode::Keep, -1, moved);
  expect(2);
}

TEST_F(ContactImportTest, ACampaignKnowsLessThanTheManager) {
  TSentCampaign campaign(folder / "Spring/",
                         "anna@old.example\tMuller\tMme\r\nbob@x.example\tMartin\tM\r\ncarl@x.example\tGrey\tM\r\n",
                         {{"anna@old.example", "202601011030", -1}});
  // Says when the campaign got its people. The changes made in the store below come after it, so
  // they are newer and must hold against the campaign.
  campaign.Document.Preferences.PeopleSince = std::to_string(MomentNow());
  campaign.ImportInto(store.Crm);
  TCrmContacts contacts(store.Crm);
  const int64_t anna = contacts.EmailAlreadyPresents("anna@old.example"),
                bob = contacts.EmailAlreadyPresents("bob@x.example");
  ASSERT_TRUE(contacts.UpdateContactField(anna, ContactField::LastName, "Müller"));
  ASSERT_TRUE(contacts.UpdateContactField(anna, ContactField::Greeting, ""));
  ASSERT_TRUE(contacts.UpdateContactField(anna, ContactField::Email, "anna@new.example"));
  ASSERT_TRUE(contacts.DeleteContactByListOfIDCO(std::array{bob}));
  const std::string people = "SELECT Email, hex(Nom), Civilite FROM CONTACT ORDER BY Email";
  // Both passes must give the same: two updates for the contacts still there, and Bob counted as
  // deleted instead of being added again. The greeting emptied by hand stays empty although the
  // campaign still says "Mme", and the hit follows the contact to its new address.
  for (int time = 0; time < 2; ++time) {
    const TImportCounts counts = campaign.ImportInto(store.Crm);
    EXPECT_EQ(std::tuple(counts.Added, counts.Updated, counts.Deleted), std::tuple(0, 2, 1));
    EXPECT_THAT(store.Rows(people, 3), ElementsAre("anna@new.example|4DFC6C6C6572|", "carl@x.example|47726579|M"));
    EXPECT_THAT(Hits(), ElementsAre("anna@new.example|202601011130|-1"));
  }
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ANCIENNE WHERE Cle LIKE '%@%'"), "0") << "of the deleted nothing is kept";

  // A campaign that got its people later knows more.
  campaign.SetPeople("anna@new.example\tMüller-Berg\tMme\r\nbob@x.example\tMartin\tM\r\n");
  // One past the present moment puts the list after all changes above, so now the campaign wins:
  // the greeting returns and Bob, though deleted, is added again.
  campaign.Document.Preferences.PeopleSince = std::to_string(MomentNow() + 1);
  EXPECT_EQ(campaign.ImportInto(store.Crm).Added, 1);
  EXPECT_THAT(store.Rows("SELECT Email, Civilite FROM CONTACT ORDER BY Email", 2),
              ElementsAre("anna@new.example|Mme", "bob@x.example|M", "carl@x.example|M"));
}

TEST_F(ContactImportTest, AddressesAndGreetingsAreReadAsPeopleWriteThem) {
  TDataList list;
  // An address may come with a name and brackets, with "mailto:" or with a final dot; the third
  // row thus meets the contact of the first. Of two columns with the same caption the first is
  // used. "Familie" can't be read as a greeting, so it is reported and "Mme" stays.
  list.LoadFromText("E-Mail\tE-Mail\tNom\tCivilité\r\n"
                    "Anna Berg <anna@x.example>\tadviser@x.example\tBerg\tFrau Dr.\r\n"
                    "mailto:bob@x.example\tadviser@x.example\tMartin\tHerr Prof. Dr.\r\n"
                    "anna@x.example.\t\tBerg\tFamilie\r\n",
                    {.Separator = '\t', .Header = HeaderLine::Present});
  TImportChoice choice{TFieldMapping::ForImport(list)};
  choice.Mapping.Propose();
  TSteps steps;
  TImportCounts counts;
  ASSERT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
  EXPECT_THAT(store.Rows("SELECT Email, Civilite FROM CONTACT ORDER BY Email", 2),
              ElementsAre("anna@x.example|Mme", "bob@x.example|M"));
  EXPECT_EQ(counts.GreetingsNotRead, 1);
  EXPECT_EQ(counts.FirstGreetingNotRead, "Familie");
}

TEST_F(ContactImportTest, ContactsThatAreOnePersonBecomeOne) {
  // Written by SQL so that the addresses stay as untidy as they are here; ImportList() would have
  // cleaned them.
  store.Crm.Database().Execute(
      "INSERT INTO GROUPE VALUES(1, -1, 'A'), (2, -1, 'B');"
      "INSERT INTO CONTACT(IDCo, Email, Nom, Ville, IDGr) VALUES(1, 'Anna <anna@x.example>', 'Berg', '', 1),"
      "(2, 'anna@x.example', 'Berg', 'Lyon', 2), (3, 'mailto:bob@x.example', 'Martin', '', 7777777);"
      "INSERT INTO CAMPAGNEASS VALUES(1, 5), (2, 5), (2, 6); INSERT INTO ACTIVITE VALUES(1, 5, '202601011030', -1),"
      "(2, 5, '202601021030', -1)");
  store.Groups.CreateGroupTree();
  TContactList contacts(store.Crm, store.Groups);
  ASSERT_TRUE(contacts.Load());
  // The answer has to be set before the call that asks. Only joining two contacts needs a
  // question; the "mailto:" of Bob is removed without one.
  store.Ask.Answer(Modal::Yes);
  contacts.TidyAddresses();
  ASSERT_EQ(store.Ask.Asked.size(), 1u);
  EXPECT_THAT(store.Ask.Asked[0], testing::HasSubstr("Berg (anna@x.example)"));
  // The contact with the lower id remains and collects what the other had: the city it lacked,
  // both groups, both hits and campaign 6. Campaign 5, which both were in, is kept once.
  EXPECT_THAT(store.Rows("SELECT IDCo, Email, Ville FROM CONTACT ORDER BY IDCo", 3),
              ElementsAre("1|anna@x.example|Lyon", "3|bob@x.example|"));
  EXPECT_EQ(store.Groups.MembershipOf(1), (TMembership{1, 2}));
  EXPECT_THAT(store.Rows("SELECT IDCo, IDCa FROM CAMPAGNEASS ORDER BY IDCa", 2), ElementsAre("1|5", "1|6"));
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ACTIVITE WHERE IDCo = 1"), "2");
  EXPECT_EQ(contacts.Table.GetCount(), 2);
}

TEST_F(ContactImportTest, WhoTypesTheAddressOfSomebodyNotShownIsAskedToo) {
  store.Crm.Database().Execute("INSERT INTO CONTACT(IDCo, Email, IDGr) VALUES(1, 'anna@x.example', 1)");
  store.Groups.CreateGroupTree();
  TContactList contacts(store.Crm, store.Groups);
  ASSERT_TRUE(contacts.Load());
  // A colleague adds her; a filter may hide people as well.
  store.Crm.Database().Execute("INSERT INTO CONTACT(IDCo, Email, Nom, IDGr) VALUES(2, 'lea@x.example', 'Martin', 1)");
  const TRow row = contacts.RowOf(1);
  // The second contact came after Load(), so the clash can be found only by asking the store, not
  // by looking through the rows shown.
  ASSERT_EQ(contacts.Set(row, ContactField::Email, "lea@x.example"), TContactList::TakenAddress);
  EXPECT_EQ(contacts.Set(row, ContactField::Email, "le a@x"), "qsCRMBadEmail");
  store.Ask.Answer(Modal::Yes);
  // After a yes the edited contact keeps its id, gets the address and takes the name it lacked
  // from the other, whose row disappears.
  EXPECT_TRUE(contacts.OfferToJoin(row, "lea@x.example"));
  ASSERT_EQ(store.Ask.Asked.size(), 1u);
  EXPECT_THAT(store.Ask.Asked[0], testing::HasSubstr("Martin (lea@x.example)"));
  EXPECT_THAT(store.Rows("SELECT IDCo, Email, Nom FROM CONTACT", 3), ElementsAre("1|lea@x.example|Martin"));
}

TEST_F(ContactImportTest, TwoPeopleChangeOneContact) {
  using enum ContactField;
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'A'), (2, -1, 'B');"
                               "INSERT INTO CONTACT(IDCo, Email, Nom, Ville, Telephone, IDGr) "
                               "VALUES(1, 'anna@x.example', 'Berg', 'Lyon', '1', 1)");
  store.Groups.CreateGroupTree();
  TContactList contacts(store.Crm, store.Groups);
  ASSERT_TRUE(contacts.Load());
  const TRow row = contacts.RowOf(1);
  const auto stored = [&] { return store.Rows("SELECT Ville, Telephone FROM CONTACT", 2)[0]; };
  // Writes straight to the database, so the row shown in the list keeps its old values until Set()
  // or Read() looks at the store.
  const auto colleague = [&](const char *city, const char *phone) {
    store.Crm.Database().Execute("UPDATE CONTACT SET Ville = '" + std::string(city) + "', Telephone = '" + phone + "'");
  };

  colleague("Lyon", "2");
  // Set() compares only the field being changed with what the row showed. The new phone number is
  // no conflict, and the row picks it up along the way.
  EXPECT_EQ(contacts.Set(row, City, "Paris"), "");
  EXPECT_EQ(stored(), "Paris|2") << "different fields: both hold";
  EXPECT_EQ(TContactList::CellOf(row, Phone), "2");
  colleague("Nice", "2");
  EXPECT_EQ(contacts.Set(row, City, "Nice"), "") << "the same twice";

  struct TCase {
    int answer;
    const char *problem, *stored;
  };
  const TCase cases[] = {
      {Modal::Yes, "", "Brest|2"}, {Modal::No, "", "Dijon|2"}, {Modal::Cancel, TContactList::OthersText, "Dijon|2"}};
  for (const auto &[answer, problem, expected] : cases) {
    store.Ask.Asked.clear();
    colleague("Metz", "2");
    // The row has to show "Metz" before the colleague writes "Dijon"; the difference between shown
    // and stored is what makes the conflict.
    contacts.Read(row);
    colleague("Dijon", "2");
    ASSERT_EQ(contacts.Set(row, City, "Brest"), TContactList::OthersText);
    EXPECT_EQ(stored(), "Dijon|2") << "before anybody has decided";
    store.Ask.Answer(answer);
    // Unlike Set(), which only reports the conflict, this one asks. Yes writes the new city, No
    // accepts the stored one and counts as settled with an empty result, Cancel leaves the problem
    // standing.
    EXPECT_EQ(contacts.SetOrLeave(row, City, "Brest"), problem);
    EXPECT_EQ(stored(), expected);
    ASSERT_EQ(store.Ask.Asked.size(), 1u);
    EXPECT_THAT(store.Ask.Asked[0], testing::HasSubstr("Dijon"));
  }

  // SetGroups() needs the groups as they were shown, to notice that the store has others by now.
  // The answer No keeps those of the colleague.
  const TMembership shown = store.Groups.MembershipOf(1);
  store.Groups.UpdateGroups(std::vector<int64_t>{1}, {1, 2}, GroupMode::Replace, [](size_t, const TMembership &) {});
  store.Ask.Answer(Modal::No);
  EXPECT_TRUE(contacts.SetGroups(row, {}, shown));
  EXPECT_EQ(store.Groups.MembershipOf(1), (TMembership{1, 2}));

  store.Crm.Database().Execute("DELETE FROM CONTACT");
  EXPECT_EQ(contacts.Set(row, City, "Brest"), TContactList::Gone);
}

TEST_F(ContactImportTest, AFailedImportLeavesTheHistory) {
  TSentCampaign campaign(folder / "Spring/", "anna@x.example\t\t\r\n", {{"anna@x.example", "202601011030", -1}});
  campaign.ImportInto(store.Crm);
  const auto before = Hits();
  campaign.SetHits({{"anna@x.example", "202601021030", -1}});
  // RAISE(FAIL) stops the statement but doesn't roll back what was done before it. The old hit can
  // therefore be there afterwards only if the import itself undoes its work.
  store.Crm.Database().Execute("CREATE TRIGGER Broken BEFORE INSERT ON ACTIVITE BEGIN SELECT RAISE(FAIL, 'no'); END");
  TImportChoice choice{TFieldMapping::ForImport(campaign.Document.Recipients)};
  choice.Mapping.Propose();
  TSteps steps;
  TImportCounts counts;
  // Called directly because the test needs the returned bool, whereas ImportInto() hands back the
  // counts.
  EXPECT_FALSE(ImportFullCampaignIntoBase(store.Crm, campaign.Document, choice, steps, counts));
  EXPECT_EQ(Hits(), before);
}

TEST_F(ContactImportTest, ContactsLeaveAsRecipients) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'A'), (3, -1, 'C')");
  store.Groups.CreateGroupTree();
  TSentCampaign(folder / "Spring/", "anna@x.example\tÉva\tMme\r\n").ImportInto(store.Crm, {1, 3});
  ASSERT_TRUE(TCrmContacts(store.Crm).AddNewContact()) << "without address: stays here";
  TDataList contacts;
  ASSERT_TRUE(LoadContactIntoDataView(store.Crm, store.Groups, contacts));
  // Only the contact with an address is exported, so two rows give one recipient. The address
  // comes first, then the fields in the order asked for; several groups share one cell, as in "A |
  // C".
  const TDataList list = RecipientsFromContacts(std::vector<TRow>{contacts.Get(0), contacts.Get(1)},
                                                std::array{ContactField::Group, ContactField::Greeting}, store.Groups);
  ASSERT_EQ(list.GetCount(), 1);
  EXPECT_EQ(list.Get(0).TabLine(), "anna@x.example\tA | C\tMme");
}

TEST_F(ContactImportTest, ContactsJoinAListInItsLanguage) {
  // The kinds of the columns are set by hand, so the test doesn't depend on their being
  // recognised, which an empty list would make harder.
  const auto made = [](const std::string &rows) {
    TDataList list;
    list.LoadFromText("Email\tAnrede\tGeburtstag\n" + rows, {.Separator = '\t', .Header = HeaderLine::Present});
    list.Fields()[1].Content = ContentKind::Greeting;
    list.Fields()[2].Content = ContentKind::BirthDate;
    return list;
  };
  const TDataList german = made("a@x.example\tFrau Dr.\t03.11.1954\nb@x.example\tFrau\t\nc@x.example\tFrau\t\n"),
                  english = made("a@x.example\tMs.\t12/25/1954\n"), empty = made("");
  // The rows already in the list decide how the new person is written: 12/25/1954 has the month
  // first, so 11 March becomes 3/11/1960. In the German list the greeting is the plain "Frau",
  // although the first row says "Frau Dr.". An empty list gives no model, and the row stays as it
  // was.
  for (const auto &[list, row] : {std::pair(&german, "d@x.example\tFrau\t11.03.1960"),
                                  {&english, "d@x.example\tMs.\t3/11/1960"},
                                  {&empty, "d@x.example\tMme\t11/03/1960"}}) {
    TDataList people = made("d@x.example\tMme\t11/03/1960\n"); // in French, as the window
    WriteAs(*list, people);
    EXPECT_EQ(people.Get(0).TabLine(), row);
  }
}

} // namespace

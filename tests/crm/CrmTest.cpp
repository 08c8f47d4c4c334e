#include "base/Errors.h"
#include "crm/ContactTable.h"
#include "crm/Contacts.h"
#include "crm/GreetingCodes.h"
#include "crm/SentCampaign.h"
#include "shared/Dates.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Waiting.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

/// As an older program wrote it, with an index on the hits.
void WriteOldFile(const std::string &path) {
  TDatabase old(path);
  old.Execute(
      "CREATE TABLE CONTACT(IDCo INTEGER not null, Email VARCHAR(255) not null, Nom VARCHAR(255), Prenom VARCHAR(255), "
      "Civilite VARCHAR(10), DateNaissance VARCHAR(15), Adresse VARCHAR(255), Adresse2 VARCHAR(255), CP VARCHAR(10), "
      "Ville "
      "VARCHAR(255), Pays VARCHAR(255), Telephone VARCHAR(20), Fax VARCHAR(20), Mobile VARCHAR(20), Societe "
      "VARCHAR(255), "
      "IDGr INTEGER not null, Commentaire VARCHAR(255), PRIMARY KEY(Email));"
      "CREATE TABLE ACTIVITE(IDCo INTEGER not null, IDCa INTEGER not null, Date VARCHAR(15) not null, IDLi INTEGER not "
      "null, PRIMARY KEY(IDCo, IDCa, Date, IDLi)); CREATE INDEX OwnIndex ON ACTIVITE(IDCa);"
      "INSERT INTO ACTIVITE VALUES(1, 2, '200910141230', -1), (2, 2, '200910141231', 5);");
  const char *const greetings[] = {"Mlle", "Frau", "Dr.", "Madame", "M", ""};
  TStatement add = old.Prepare("INSERT INTO CONTACT(IDCo, Email, Prenom, Civilite, IDGr) VALUES(?, ?, ?, ?, 7777777)");
  for (int id = 1; id <= 6; ++id)
    add.Run(int64_t{id}, std::to_string(id) + "@x.example", std::string("H\xE9l\xE8ne"), greetings[id - 1]);
}

TEST(Crm, MakesItsTablesOnce) {
  const TTemporaryFolder folder;
  const std::string tables = "SELECT name FROM sqlite_master WHERE name NOT LIKE 'sqlite%' ORDER BY name";
  for (int time = 0; time < 2; ++time) {
    TStore store(folder / "CRM.db");
    EXPECT_THAT(store.Rows(tables), ElementsAre("ACTIVITE", "ANCIENNE", "CAMPAGNE", "CAMPAGNEASS", "CONGROU", "CONTACT",
                                                "FUSEAU", "GROUPE", "IDX_CONTACT_IDCO", "KEEP_IDCa", "KEEP_IDCo",
                                                "KEEP_IDGr", "LIEN", "NUMERO", "RELEVE", "SAVOIR"));
    EXPECT_EQ(store.Crm.GetContactCountInBase(), 0);
  }
}

TEST(Crm, AnOldFileLosesItsIndexAndNoRow) {
  const TTemporaryFolder folder;
  WriteOldFile(folder / "CRM.db");
  TStore store(folder / "CRM.db");
  EXPECT_FALSE(store.Crm.IndexPresentsOnACTIVITE());
  EXPECT_THAT(store.Rows("SELECT IDCo, IDCa, Date, IDLi FROM ACTIVITE", 4),
              ElementsAre("1|2|200910141230|-1", "2|2|200910141231|5"));
  EXPECT_EQ(store.Value("SELECT name FROM sqlite_master WHERE name = 'CONGROU'"), "CONGROU");

  WriteFile(folder / "Options.Ini", "[CRM]\r\nOptionFilterCount=2\r\nOptionFilter0=6\xA4Mlle\xA4"
                                    "0\xA4-1\xA4\xA4"
                                    "1\r\nOptionFilter1=nonsense\r\n");
  LaunchOneShotUpdateGreeting(store.Crm, folder.Path());
  EXPECT_THAT(store.Rows("SELECT Civilite FROM CONTACT ORDER BY IDCo"),
              ElementsAre("Mle", "Mme", "Dr.", "Mme", "M", ""));
  const TIni options = TIni::FromFile(folder / "Options.Ini");
  EXPECT_EQ(options.ReadString("CRM", "OptionFilter0"), "6\xA4Mle\xA4"
                                                        "0\xA4-1\xA4\xA4"
                                                        "1");
  EXPECT_TRUE(options.ReadBool("CRM", "CRMUpdateGreeting"));

  TDataList table;
  ASSERT_TRUE(LoadContactIntoDataView(store.Crm, store.Groups, table));
  ASSERT_EQ(table.GetCount(), 6);
  EXPECT_EQ(table.Get(0).GetField(static_cast<int>(ContactField::FirstName)), "Hélène");
}

TEST(Crm, FailsWholeWhenTheFileCannotBeUsed) {
  const TTemporaryFolder folder;
  TScriptedAsk ask;
  TCRM crm(ask);
  WriteFile(folder / "CRM.db", "This is no database, but a letter to my aunt, which is long enough to have a header.");
  const std::string before = ReadFile(folder / "CRM.db");
  EXPECT_FALSE(crm.OpenDatabase(folder / "CRM.db"));
  EXPECT_FALSE(crm.DatabaseOpened());
  EXPECT_EQ(ReadFile(folder / "CRM.db"), before);
  EXPECT_FALSE(crm.OpenDatabase(folder / "missing/CRM.db"));
  EXPECT_FALSE(TCrmContacts(crm).AddNewContact());
  EXPECT_EQ(crm.GetContactCountInBase(), -1);

  TStore store(folder / "Busy.db");
  TSentCampaign campaign(folder / "Spring/", "anne@x.example\tAnne\t\r\n");
  campaign.ImportInto(store.Crm);
  TDatabase other(folder / "Busy.db");
  other.Execute("BEGIN EXCLUSIVE");
  EXPECT_FALSE(TCrmContacts(store.Crm).AddNewContact());
  EXPECT_FALSE(TCrmContacts(store.Crm).DeleteContactByListOfIDCO(std::vector<int64_t>{0}));
  EXPECT_FALSE(store.Crm.LastError().empty());
  other.Execute("ROLLBACK");
  EXPECT_EQ(store.Crm.GetContactCountInBase(), 1);
}

TEST(Crm, NumbersOfTheDeletedAreNeverGivenAgain) {
  const TTemporaryFolder folder;
  for (int64_t time = 0; time < 2; ++time) { // also by another start of the program
    TStore store(folder / "CRM.db");
    TCrmContacts contacts(store.Crm);
    EXPECT_EQ(store.Groups.AddNewGroup(-1, "VIP"), time);
    EXPECT_EQ(contacts.AddNewContact(), time);
    ASSERT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(time, false));
    ASSERT_TRUE(contacts.DeleteContactByListOfIDCO(std::vector{time}));
  }
}

TEST(Crm, AFewContactsOfWhomMuchIsKnownGoForGood) {
  const TTemporaryFolder folder;
  TStore store(folder / "CRM.db");
  TCrmContacts contacts(store.Crm);
  const std::vector people{*contacts.AddNewContact(), *contacts.AddNewContact()};
  EXPECT_FALSE(contacts.WouldGoForGood(people));
  store.Crm.Database().Execute("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200000) "
                               "INSERT INTO CONGROU(IDCo, IDGr) SELECT 1, i FROM n");
  EXPECT_TRUE(contacts.WouldGoForGood(people));
  EXPECT_FALSE(contacts.WouldGoForGood({people.data(), 1}));
}

TEST(Crm, AJobThatThrowsShowsOneBox) {
  TScriptedAsk ask;
  EXPECT_TRUE(ShowWait(ask, [] { return true; }));
  EXPECT_FALSE(ShowWait(ask, [] { return false; }));
  EXPECT_FALSE(ShowWait(ask, []() -> bool { throw EAbort(); }));
  EXPECT_TRUE(ask.Asked.empty());
  EXPECT_FALSE(ShowWait(ask, []() -> bool { throw ETovarelle("no room"); }));
  EXPECT_THAT(ask.Asked, ElementsAre("no room"));
}

TEST(Crm, TextsAreStoredAsTyped) {
  const TTemporaryFolder folder;
  TStore store(folder / "CRM.db");
  TCrmContacts contacts(store.Crm);
  const int64_t id = *contacts.AddNewContact(), other = *contacts.AddNewContact();
  for (const char *text : {"O'Brien'); DROP TABLE CONTACT;--", "#a#", "a\tb", "Łódź ł", "Müller ¤ ©", "100 %_"}) {
    ASSERT_TRUE(contacts.UpdateContactField(id, ContactField::LastName, text));
    EXPECT_EQ((*contacts.ReadContactFromBase(id))[ContactField::LastName], text);
  }
  EXPECT_EQ(store.Value("SELECT hex(Nom) FROM CONTACT WHERE IDCo = 0"), "31303020255F");
  EXPECT_THAT(contacts.WithoutEmail(), ElementsAre(id, other));
  ASSERT_TRUE(contacts.UpdateContactField(id, ContactField::Email, "a_b@x.example"));
  EXPECT_EQ(contacts.EmailAlreadyPresents("A_B@x.example"), id);
  EXPECT_EQ(contacts.EmailAlreadyPresents("aXb@x.example"), -1);
  EXPECT_FALSE(contacts.UpdateContactField(other, ContactField::Email, "a_b@x.example"));
  EXPECT_THAT(contacts.WithoutEmail(), ElementsAre(other));

  SetLanguage("fr");
  EXPECT_TRUE(contacts.UpdateContactField(id, ContactField::BirthDate, "28/02/1985"));
  EXPECT_FALSE(contacts.UpdateContactField(id, ContactField::BirthDate, "31/02/1985"));
  EXPECT_EQ((*contacts.ReadContactFromBase(id))[ContactField::BirthDate], "198502280000");
  SetLanguage("de");
  EXPECT_TRUE(contacts.UpdateContactField(id, ContactField::BirthDate, "01.02.1985"));
  EXPECT_EQ((*contacts.ReadContactFromBase(id))[ContactField::BirthDate], "198502010000");
  EXPECT_EQ(GetDateCRMFormated("198502010000", false), "01.02.1985");
  SetLanguage("fr");
}

TEST(Crm, BirthDatesComeFromFilesOfOtherCountries) {
  const int now = TDateTime::Now().Fields().year;
  const std::string year = std::to_string(now), lastCentury = std::to_string(now - 99);
  const struct {
    std::string language, text, stored;
  } cases[] = {
      {"us", "7/14/1985", "198507140000"},
      {"us", "07/14/85", "198507140000"},
      {"us", "02/29/00", "200002290000"},
      {"us", "1/1/" + year.substr(2), year + "01010000"},
      {"us", "1/1/" + lastCentury.substr(2), lastCentury + "01010000"},
      {"us", "13.03.2011", "201103130000"},
      {"us", "3.4.85", "198504030000"}, // points are never American
      {"us", "07/14/xx", ""},
      {"us", "85", ""},
      {"us", "", ""},
      {"fr", "14/07/85", "198507140000"},
      {"de", "03.04.2011", "201104030000"},
  };
  for (const auto &[language, text, stored] : cases) {
    SetLanguage(language);
    EXPECT_EQ(VerifyBirthDate(text), stored) << language << " " << text;
  }
  SetLanguage("fr");
}

TEST(Crm, DatesReadAsThePersonWritesThem) {
  for (const auto &[language, shown] :
       {std::pair("fr", "14/10/2009 12:30"), {"us", "10/14/2009 12:30 PM"}, {"de", "14.10.2009 12:30"}}) {
    SetLanguage(language);
    EXPECT_EQ(GetDateCRMFormated("200910141230", true), shown);
  }
  EXPECT_EQ(GetDateCRMFormated("20091014", false), "");
  SetLanguage("us");
  EXPECT_EQ(GetDateCRMFormated("200901020000", false), InterfaceDate(TDateTime(2009, 1, 2)));
  SetLanguage("fr");
}

} // namespace

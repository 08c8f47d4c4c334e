/*
 * Checks how contacts are recognised as one person under several addresses, and what is done about
 * it. The first tests call FindSamePeople on a table built in memory, with lists of the contact
 * numbers that came in together; a result names the contact that stays first, then those joined to
 * it. The tests with ReaddressedTest go through a real store: they import a list, reload the
 * contacts and let JoinReaddressed ask its questions. Answers must be laid ready before the import
 * that leads to the question.
 */
#include "crm/SamePeople.h"
#include "crm/ContactList.h"
#include "crm/ContactMemory.h"
#include "crm/SentCampaign.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using TIds = std::vector<std::vector<int64_t>>;

/// A line for each contact, numbered from 0: first name, last name, greeting, birth date, street, zip, city, phone.
TIds SameOf(const std::vector<std::string> &contacts, const std::vector<TNamedContacts> &lists) {
  using enum ContactField;
  // In the order of the values in a line, as the position alone decides which field a value goes
  // to.
  constexpr std::array fields = {FirstName, LastName, Greeting, BirthDate, Address, Zip, City, Phone};
  TDataList table;
  CreateContactColumns(table);
  for (size_t id = 0; id < contacts.size(); ++id) {
    // Number and address are made from the position, so no two contacts share an address and the
    // other fields have to decide.
    const TRow row = table.AddLine(std::to_string(id) + "\t" + std::to_string(id) + "@x.example");
    const std::vector<std::string> values = StringToList(contacts[id], ';');
    // A line may end early; the remaining fields stay empty.
    for (size_t i = 0; i < values.size(); ++i) row.SetField(static_cast<int>(fields[i]), values[i]);
  }
  TIds found;
  for (const auto &rows : FindSamePeople(table, lists)) {
    found.emplace_back();
    for (const TRow &row : rows) found.back().push_back(TContactList::IdOf(row));
  }
  return found;
}

TEST(SamePeopleTest, ANameAndSomethingMoreTellWhoSomebodyIs) {
  struct TCase {
    const char *Known, *Comes;
    bool AreSame;
  };
  // The spelling may differ: 0388/12345 equals +49 (388) 12345, and 01067 equals 1067. A name
  // needs support from other fields, and a differing birth date or greeting can outweigh an equal
  // street or phone.
  const TCase cases[] = {
      {"Anna;Müller;Frau;28/02/1985;High Street 1", ";Dr. MULLER Anna;;28/02/1985;Low Street 2", true},
      {"Anna;Berg", "Anna;Berg", false},
      {"Hans;Berg;Herr;01/02/1950;High Street 1;67000;;0388 12345",
       "Hans;Berg;Herr;03/04/1980;High Street 1;67000;;0388 12345", false}, // father and son
      {"Hans;Berg;Herr;;;;;0388/12345", "Hans;Berg;Herr;;;;;+49 (388) 12345", true},
      {"Hans;Berg;;;;;;0", "Hans;Berg;;;;;;0", false},
      {"Hans;Berg;;;High Street 1;01067;Dresden", "Hans;Berg;;;HIGH STREET 1;1067", true},
      {"Hans;Berg;;;High Street 1;01067", "Hans;Berg;;;High Street 1;50667", false},
      {";Berg;Herr;;High Street 1;01067", ";Berg;Frau;;High Street 1;01067", false}, // a couple
      {";Berg;;;High Street 1;01067", ";Berg;;;High Street 1;01067", false},
      {";García, Ulf;;01/02/1950;High Street 1;01067;Dresden;0351 123456",
       "Ulf;Neumann-García;;01/02/1950;Low Street 2;01067;Dresden;+49 351 123456", true}, // he has married
      {"Ida;Berg;Mlle;01/02/1950;;01067", "Ida;Sommer;Mme;01/02/1950;;1067", true},
      {"Ida;Berg;;01/02/1950;;01067", "Ida;Sommer;;01/02/1950;;20095", false}, // a birthday alone
      {";Berg, Ida;;;;01067;;0351 123456", ";Berg, Hans;;;;01067;;0351 123456", false},
  };
  for (const auto &[known, comes, areSame] : cases) {
    SCOPED_TRACE(comes);
    // Contact 0 is in the store and the list brings contact 1, which therefore stands first in the
    // result.
    EXPECT_EQ(SameOf({known, comes}, {{1}}), areSame ? TIds({{1, 0}}) : TIds());
    EXPECT_EQ(SameOf({known, comes}, {{0, 1}}), TIds()) << "a list that names both knows them as two";
    EXPECT_EQ(SameOf({known, comes}, {}), TIds()) << "nobody has come";
  }
}

TEST(SamePeopleTest, TheLikestOfSeveralIsTheSame) {
  const std::string father = "Hans;Berg;;01/02/1950;High Street 1", son = "Hans;Berg;;03/04/1980;High Street 1";
  // Both known contacts share name and street with number 2, but only number 1 has its birth date.
  EXPECT_EQ(SameOf({father, son, son}, {{2}}), TIds({{2, 1}}));
  EXPECT_EQ(SameOf({father, father, father}, {{2}}), TIds({{2, 0, 1}})) << "he has moved before, and nobody was asked";
  // Contacts 1 and 2 stand in one list and so remain two; the known contact 0 goes to the first of
  // them.
  EXPECT_EQ(SameOf({father, father, father}, {{1, 2}}), TIds({{1, 0}})) << "his list has two addresses";
  // Each came in a list of its own, so nothing keeps them apart and all three become one.
  EXPECT_EQ(SameOf({father, father, father}, {{0}, {1}, {2}}), TIds({{0, 1, 2}})) << "the campaigns of three months";
}

// With two contacts on the number, first name and phone are enough in spite of different last
// names. With six it looks like a shared line, and the same pair is no longer taken for one
// person.
TEST(SamePeopleTest, ColleaguesShareATelephone) {
  std::vector<std::string> contacts = {"Ida;Berg;;;;;;0351 123456", "Ida;Sommer;;;;;;0351 123456"};
  EXPECT_EQ(SameOf(contacts, {{1}}), TIds({{1, 0}}));
  for (const char *name : {"Eva", "Hans", "Jan", "Rolf"})
    contacts.push_back(name + std::string(";Alt;;;;;;0351 123456"));
  EXPECT_EQ(SameOf(contacts, {{1}}), TIds());
}

// Store and contact list live through a whole test, so that each import meets what the former ones
// and their answers have left.
class ReaddressedTest : public testing::Test {
protected:
  /// Asked about what came in, as the contact manager does.
  std::vector<TMovedPerson> Import(const std::string &rows,
                                   const std::string &header = "E-Mail;Vorname;Nachname;Telefon;Geburtstag\n") {
    TDataList list;
    list.LoadFromText(header + rows, {.Separator = ';', .Header = HeaderLine::Present});
    TImportChoice choice{TFieldMapping::ForImport(list)};
    choice.Mapping.Propose();
    TSteps steps;
    TImportCounts counts;
    EXPECT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
    // The import wrote to the database behind the list's back, so the table has to be read again
    // before it is searched.
    EXPECT_TRUE(contacts.Load());
    // Leaves in Asked just the questions that JoinReaddressed puts.
    store.Ask.Asked.clear();
    return contacts.JoinReaddressed({counts.People});
  }
  std::vector<std::string> Stored() { return store.Rows("SELECT Email, Telephone FROM CONTACT ORDER BY Email", 2); }
  const TTemporaryFolder folder;
  TStore store{folder / "CRM.db"};
  TContactList contacts{store.Crm, store.Groups};
  // Same name and birth date, but different phones, so that the stored number tells whose value
  // was kept.
  const std::string former = "anna@old.example;Anna;Berg;0388 1;28.02.1985\n",
                    now = "anna@new.example;Anna;Berg;0388 2;28.02.1985\n";
};

TEST_F(ReaddressedTest, TheNewAddressStaysAndTheFormerOneLeadsToIt) {
  Import(former);
  store.Ask.Answer(Modal::Yes);
  Import(now);
  ASSERT_EQ(store.Ask.Asked.size(), 1U);
  EXPECT_THAT(Stored(), ElementsAre("anna@new.example|0388 2"));
  EXPECT_EQ(contacts.Table.GetCount(), 1);
  // The old list comes once more. Its address must lead to the joined contact, without a question,
  // without a second contact and without bringing back the old phone.
  Import(former);
  EXPECT_THAT(store.Ask.Asked, ElementsAre());
  EXPECT_THAT(Stored(), ElementsAre("anna@new.example|0388 2"));
}

TEST_F(ReaddressedTest, WhoIsKeptApartIsAskedAboutOnce) {
  Import(former);
  // A question that is closed decides nothing, so the next import asks again; the No after it is
  // remembered.
  store.Ask.Answer({.closed = true});
  EXPECT_EQ(Import(now).size(), 1U);
  store.Ask.Answer(Modal::No);
  const std::vector<TMovedPerson> moved = Import(now);
  ASSERT_EQ(moved.size(), 1U) << "he may have two contacts, and has said no to one of them";
  EXPECT_EQ(moved[0].Former + " " + moved[0].Address, "anna@old.example anna@new.example");
  EXPECT_THAT(store.Ask.Asked, ElementsAre(HasSubstr("Anna Berg (anna@new.example) = Anna Berg (anna@old.example)")));
  // Neither order of arrival may raise the question again.
  for (const std::string &rows : {now, former}) {
    EXPECT_TRUE(Import(rows).empty());
    EXPECT_THAT(store.Ask.Asked, ElementsAre());
  }
  EXPECT_EQ(Stored().size(), 2U);
}

// The second list has no birth date and its own headers. The name must be split and the greeting
// taken off before name and phone can match.
TEST_F(ReaddressedTest, ANameInOneColumnIsKnown) {
  Import("anna@old.example;Anna;Berg;0351/1025;28.02.1985\n");
  store.Ask.Answer(Modal::Yes);
  Import("Frau Anna Berg;anna@new.example;0351/1025\n", "Name;E-Mail;Telefon (privat)\n");
  EXPECT_THAT(store.Rows("SELECT Email, Prenom, Nom FROM CONTACT", 3), ElementsAre("anna@new.example|Anna|Berg"));
}

} // namespace

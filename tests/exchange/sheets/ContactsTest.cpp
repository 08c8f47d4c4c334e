#include "exchange/sheets/Contacts.h"
#include "base/Files.h"
#include "exchange/sheets/ListSources.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;

namespace {

class Contacts : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
  }
};

/// Two people of one name, behind a group.
class TMemoryAddressBook : public TAddressBookLibrary {
public:
  std::vector<TEntry> Contents() override {
    return {{TEntry::Group, "g", "Friends"},
            {TEntry::Person, "1", "Anne"},
            {TEntry::Person, "2", "b@x.example"},
            {TEntry::Person, "3", "anne"}};
  }
  std::vector<TAddressBookProperty> Properties(const std::string &id) override {
    if (id == "1")
      return {{0x3001001E, "'Anne'"},   {0x3003001E, "a@x.example"},
              {0x3A26001E, "France"},   {0x66660102, std::string("\x2A\0\0\0", 4)},
              {0x3A080002, int64_t{5}}, {0x7777000D, int64_t{5}}};
    return {{0x3001001E, "b@x.example"}, {0x3003001E, "B@x.example"}, {0x3A11001E, "Bell"}, {0x3A06001E, "Bo"}};
  }
};

TEST_F(Contacts, TheWindowsAddressBook) {
  TWinAddressBook book([](const std::string &) { return std::make_unique<TMemoryAddressBook>(); });
  book.loadFile();
  EXPECT_THAT(book.contacts, ElementsAre("Anne", "b@x.example", "anne"));
  book.getPropertiesOf("ANNE");
  EXPECT_THAT(book.properties, ElementsAre("DISPLAY_NAME='Anne'", "EMAIL_ADDRESS=a@x.example", "COUNTRY=France",
                                           "[6666]=[Binary - Size: 4 bytes] (0000002a)", "BUSINESS_TELEPHONE_NUMBER=5",
                                           "[7777]=[Unknown type d]"));
  const std::vector<TContact> people = WabImport(book);
  ASSERT_EQ(people.size(), 3u);
  EXPECT_EQ(people[0].Alias, "Anne");
  EXPECT_EQ(people[1].Alias, "Bo Bell"); // the name was only the address
  EXPECT_TRUE(WabImport(*std::make_unique<TWinAddressBook>(TOpenAddressBook())).empty());
}

TEST_F(Contacts, OnesOfWindowsHaveAnAddressWhateverItsLabel) {
  const TTemporaryFolder disk;
  const std::string start = "<c:contact xmlns:c=\"x\"><c:NameCollection><c:Name>", end = "</c:contact>";
  const auto address = [](const std::string &value, const std::string &label) {
    return "<c:EmailAddress><c:Address>" + value + "</c:Address>" +
           (label.empty() ? "" : "<c:LabelCollection><c:Label>" + label + "</c:Label></c:LabelCollection>") +
           "</c:EmailAddress>";
  };
  WriteFile(disk / "Zoé.contact", start + "<c:GivenName>Zoé</c:GivenName><c:FamilyName>Martin</c:FamilyName></c:Name>" +
                                      "</c:NameCollection><c:EmailAddressCollection>" + address("old@x.example", "") +
                                      address("zoe@x.example", "Preferred") + "</c:EmailAddressCollection>" + end);
  WriteFile(disk / "b.contact", start + "<c:FormattedName>Bo</c:FormattedName></c:Name></c:NameCollection>" +
                                    "<c:EmailAddressCollection>" + address("bo@x.example", "Work") +
                                    "</c:EmailAddressCollection>" + end);
  WriteFile(disk / "c.contact", start + "<c:FormattedName>Nobody</c:FormattedName></c:Name></c:NameCollection>" + end);
  WriteFile(disk / "d.contact", "damaged");
  TScriptedAsk ask;
  TListSources sources;
  AddContactSources(sources, ask, {.WindowsContacts = disk.Path()});
  ASSERT_TRUE(sources.IsOpen(RecipientSource::WindowsContacts));
  EXPECT_EQ(sources.OfferOf(RecipientSource::AddressBook), Offer::Hidden);
  EXPECT_EQ(sources.OfferOf(RecipientSource::Outlook), Offer::Greyed);
  const auto list = sources.Read(RecipientSource::WindowsContacts);
  ASSERT_TRUE(list);
  std::vector<std::string> rows;
  for (const TRow row : list->List.Rows()) rows.emplace_back(row.TabLine());
  EXPECT_THAT(rows, testing::UnorderedElementsAre("zoe@x.example\tZoé Martin\tMartin\tZoé", "bo@x.example\tBo\t\t"));
  EXPECT_EQ(list->List.GetFieldByContent(ContentKind::Email), 0);
}

} // namespace

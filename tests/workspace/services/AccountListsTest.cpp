/*
 * Recipient lists kept in an account are enumerated, fetched with a password and turned into typed
 * columns, here against the fixture's service or a raw server. The fixture puts one list and its
 * password into the service's folder. Enumerate must come first, as Download and AskPassword work
 * on an entry of Lists(). A password the person agrees to keep lies in the options until the
 * service refuses it.
 */
#include "exchange/sheets/AccountLists.h"
#include "ServiceFixture.h"
#include "online/LocalServers.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"

using namespace testing;

class AccountLists : public TServiceFixture {
protected:
  AccountLists() {
    const std::string folder = Service.Data() + "Lists/";
    ForcePath(folder);
    WriteFile(folder + "Noël.txt", "a@x.example\tMüller\tZoé\t1\t1980-03-02\r\nb@x.example\tLee\r\n");
    WriteFile(folder + "Noël.password", "secret é\n");
    Workspace->Account.ListUrl = Service.ProgramsUrl() + "/";
    SetLanguage("fr");
    LoadLanguage();
  }
  std::string Enumerate() {
    // Unset until the callback runs, so that the empty text that means success isn't taken for no
    // answer yet.
    std::optional<std::string> end;
    Lists.Enumerate([&](const std::string &error) { end = error; });
    EXPECT_TRUE(WaitUntil([&] { return end.has_value(); }));
    return end.value_or("");
  }
  std::string Download(const std::string &password) {
    std::optional<std::string> end;
    Lists.Download(Lists.Lists().at(0), password, [&](std::optional<TImportedList> list, const std::string &error) {
      Imported = std::move(list);
      end = error;
    });
    EXPECT_TRUE(WaitUntil([&] { return end.has_value(); }));
    return end.value_or("");
  }
  // The key is the name of the list as percent-encoded UTF-8: ë is the bytes C3 AB.
  std::string Kept() const { return TOptionsFile(Data).Read().ReadString("MailingListsPwd", "No%C3%ABl"); }

  TAccountLists Lists{*Workspace, Workspace->Tracking, Workspace->Internet};
  std::optional<TImportedList> Imported;
};

TEST_F(AccountLists, AListComesInWithTypedColumns) {
  ASSERT_EQ(Enumerate(), "");
  ASSERT_THAT(Lists.Lists(), SizeIs(1));
  EXPECT_EQ(Lists.Lists()[0].Name, "Noël");
  EXPECT_EQ(Lists.Lists()[0].Count, 2);
  ASSERT_EQ(Download("secret é"), "");
  ASSERT_TRUE(Imported);
  EXPECT_EQ(Imported->Source, "MailingLists\"Noël\"");
  EXPECT_EQ(Imported->List.GetCount(), 2);
  EXPECT_EQ(Imported->List.GetfieldCount(), 14);
  EXPECT_EQ(Imported->List.GetFieldContent(13), ContentKind::Company);
  // The wording follows the French set in the fixture: code 1 becomes Madame and 1980-03-02
  // becomes 02/03/1980.
  EXPECT_EQ(Imported->List.Get(0).TabLine(), "a@x.example\tMüller\tZoé\tMadame\t02/03/1980");
}

TEST_F(AccountLists, RequestsNameTheAccount) {
  TRawServer server(TRawServer::Ok("0\r\n.\r\n0\r\ntoken"));
  TLocalServers::AllowInTests(server.Address());
  Workspace->Account.ListUrl = server.Address();
  Workspace->Account.RoutID = "A47";
  Enumerate();
  ASSERT_EQ(server.Requests().size(), 1u);
  EXPECT_THAT(server.Requests()[0], HasSubstr("id=A47"));
}

TEST_F(AccountLists, APasswordIsKeptUntilTheServiceRefusesIt) {
  ASSERT_EQ(Enumerate(), "");
  const TAccountLists::TList &list = Lists.Lists().at(0);
  Person.AnswerText({.confirmed = true, .value = "secret", .noMore = true});
  EXPECT_EQ(Lists.AskPassword(list), "secret");
  EXPECT_THAT(Kept(), AllOf(Not(IsEmpty()), Not(HasSubstr("secret"))));
  EXPECT_EQ(Lists.AskPassword(list), "secret") << "without a question";
  // The service wants "secret é", so the kept password is refused and has to go.
  EXPECT_THAT(Download("secret"), HasSubstr(Loc("qsMailingListsWrongPassword")));
  EXPECT_FALSE(Imported);
  EXPECT_EQ(Kept(), "");
  // A cancelled question yields no password and stores none, even with a text typed and noMore
  // set.
  Person.AnswerText({.confirmed = false, .value = "typed, then thought better of", .noMore = true});
  EXPECT_EQ(Lists.AskPassword(list), std::nullopt);
  EXPECT_EQ(Kept(), "");
}

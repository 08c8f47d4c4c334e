/*
 * Checks how rows of a MariaDB server become recipients or blocklists, how these are renewed, and
 * how lists are written back into tables. Typically a table is filled, a request goes through
 * imports.Import, recipients takes the list, the table changes, and UpdateRecipients or
 * SqlImportUpdate has to bring the list up to date. One server serves the whole suite and keeps
 * its tables from test to test, so each test uses table names of its own, while session,
 * recipients and imports are made anew. Answers of the person are queued in session.Person before
 * the call that asks, and Asked tells afterwards what was asked.
 */
#include "exchange/sql/SqlImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "data/ColumnPairs.h"
#include "deliverability/lists/ListChange.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/RequestApproval.h"
#include "exchange/sql/SlowLine.h"
#include "exchange/sql/SqlExport.h"
#include "exchange/sql/SqlPreview.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"
#include "recipients/ListImport.h"
#include "recipients/ListRefresh.h"
#include "recipients/OpenCampaign.h"
#include "recipients/PastedRows.h"
#include "sending/RecipientPass.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <filesystem>
#include <gmock/gmock.h>
#include <set>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

class SqlImport : public testing::Test {
protected:
  static void SetUpTestSuite() { server = std::make_unique<TDatabaseServer>(); }
  static void TearDownTestSuite() { server.reset(); }
  void SetUp() override {
    SetLanguage("fr");
    ASSERT_TRUE(LoadLanguage());
  }
  // Saves an empty campaign so that its folder exists, puts the list in place of its recipients
  // file and loads everything from the disk again, so the rows take the way of a campaign that a
  // person opens. "Email\r\n" alone gives a list with a header and nobody in it.
  void Open(const std::string &list) {
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = session.Disk / "Spring/";
    document.SaveNew();
    WriteFile(document.Folder + CampaignFile::Recipients, list);
    document.Load(session.Disk / "Spring/");
    PrepareRecipients(document);
    session.Campaign.Open(std::move(document), false);
  }
  // One value for each row in the order of the list, so ElementsAre also checks that nobody has
  // changed places.
  std::vector<std::string> Values(const std::string &caption) const {
    std::vector<std::string> values;
    const TDataList &list = session.Campaign.Recipients;
    for (const TRow row : list.Rows()) values.emplace_back(row.GetField(list.Fields().FindByCaption(caption)));
    return values;
  }
  /// Address, what was typed for him, and whether he was reached.
  std::vector<std::string> RenewedPeople() {
    EXPECT_TRUE(imports.UpdateRecipients());
    std::vector<std::string> lines;
    const TDataList &list = session.Campaign.Recipients;
    for (const TRow row : list.Rows()) {
      std::string line;
      for (const char *caption : {"Email", "code", "Envoyé"})
        line += std::string(row.GetField(list.Fields().FindByCaption(caption))) + "|";
      lines.push_back(line);
    }
    return lines;
  }
  // A refresh looks for its connection in the options on the disk, not in the choice of the
  // import, so this has to come before the first refresh.
  void KeepConnection() const {
    TSqlConnections connections(session.Folders.ApplicationData());
    connections.Put(server->Settings());
    connections.Save();
  }
  /// So many people, and a column for what is typed here.
  TDataList &Import(const std::string &request, int count) {
    // The connection is kept first, then the campaign opened, then the list replaced: the column
    // "code" must come last, for the import brings the columns of the table. What is returned is
    // the campaign's own list, so later refreshes show in it.
    KeepConnection();
    Open("Email\r\n");
    EXPECT_EQ(recipients.ReplaceWith(*imports.Import(Choice(request, true))), count);
    TDataList &list = session.Campaign.Recipients;
    list.InsertColumn(-1, FieldType::Str, ContentKind::None, "code");
    return list;
  }
  // Removes the row for good, as when a person deletes somebody. The rows after it move up: after
  // Delete(list, 3) the former row 4 is row 3.
  static void Delete(TDataList &list, int row) {
    list.Get(row).SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
  }
  // The table is "people" whatever the request reads from, which is enough for requests typed by
  // hand. Where the name of the table matters, the test sets it afterwards. With refresh the
  // imported list also carries what later renewals need.
  TSqlChoice Choice(const std::string &request, bool refresh = false) const {
    return {.Connection = server->Settings(), .Table = "people", .Request = request, .Refresh = refresh};
  }

  static std::unique_ptr<TDatabaseServer> server;
  TTestSession session;
  // Declared in this order because recipients refers to the session and imports to both; they end
  // in the reverse order.
  TRecipients recipients{session.Campaign, session.Person};
  TSqlImports imports{session, recipients};
};
std::unique_ptr<TDatabaseServer> SqlImport::server;

// The header is joined by bars and the rows by tabs. As the header has index 0, row number i of a
// table counted from 1 is line i.
std::vector<std::string> Lines(const TDataList &list) {
  std::vector<std::string> lines{list.Fields().Header('|')};
  for (const TRow row : list.Rows()) lines.emplace_back(row.TabLine());
  return lines;
}

// Values stand in braces, where a semicolon ends nothing and a closing brace is doubled: "}p;"
// becomes {}}p;}. FreeTDS gets it without doubling. The driver's name also decides where the port
// goes: a key of its own for MariaDB, after a comma for SQL Server, after a colon for Oracle.
TEST(SqlSettings, ValuesStayInTheirPlaces) {
  TSqlSettings settings{
      .Driver = "MariaDB Unicode", .Server = "db:3307", .Database = "s", .User = "u", .Password = "}p;"};
  EXPECT_THAT(settings.ConnectionString(), HasSubstr("Server={db};Port=3307;Database={s};Uid={u};Pwd={}}p;};"));
  settings.Driver = "FreeTDS";
  EXPECT_THAT(settings.ConnectionString(), HasSubstr("Pwd={}p;};"));
  settings.Driver = "ODBC Driver 18 for SQL Server";
  EXPECT_THAT(settings.ConnectionString(), HasSubstr("Server={db,3307};"));
  // With the login of Windows neither the user nor the password may go into the string.
  settings.WindowsLogin = true;
  EXPECT_THAT(settings.ConnectionString(), HasSubstr("Trusted_Connection=yes;"));
  EXPECT_THAT(settings.ConnectionString(), testing::Not(HasSubstr("Pwd")));
  settings.Driver = "Oracle 19 ODBC driver";
  EXPECT_THAT(settings.ConnectionString(), HasSubstr("Dbq={db:3307};"));
}

// In French a date is 13/03/2011, a number has a decimal comma and a bit is TRUE or FALSE, while
// NULL becomes an empty field. The name of the table holds backticks, which must survive listing,
// quoting and reading.
TEST_F(SqlImport, ValuesArriveAsPeopleKnowThem) {
  server->Run("CREATE TABLE shop.`Kunden ``Köln``` (id INT PRIMARY KEY, `E-Mail` VARCHAR(80), Prénom VARCHAR(20), "
              "seit DATE, zuletzt DATETIME, umsatz DECIMAL(10,2), aktiv BIT(1), notiz LONGTEXT)");
  server->Run("INSERT INTO shop.`Kunden ``Köln``` VALUES (1,'a@x.example','Zoë 😀','2011-03-13','2011-03-13 14:10:05',"
              "-12.5,1,REPEAT('long Ω ',3000)),(2,'b@x.example',NULL,NULL,NULL,NULL,0,'a\tb\nc')");
  TSqlConnection connection(server->Settings());
  const std::vector<std::string> tables = ListTables(connection);
  EXPECT_THAT(tables, testing::Contains("Kunden `Köln`"));
  const std::string request = GetRequest(SqlKind::MySql, "Kunden `Köln`", ListColumns(connection, "Kunden `Köln`"));
  const std::vector<std::string> lines = Lines(ReadSqlList(Choice(request), nullptr).List);
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_EQ(lines[0], "id|E-Mail|Prénom|seit|zuletzt|umsatz|aktiv|notiz");
  EXPECT_THAT(lines[1],
              testing::StartsWith("1\ta@x.example\tZoë 😀\t13/03/2011\t13/03/2011 14:10:05\t-12,50\tTRUE\tlong Ω"));
  // "long Ω " has 8 bytes in UTF-8, since Ω takes two. More than 3000 times 8 bytes in the line
  // mean that the long text wasn't cut at the size of some buffer.
  EXPECT_GT(lines[1].size(), 3000u * 8);
  // The tab and the line break within the note become blanks; otherwise they would look like the
  // end of a field or of a row.
  EXPECT_EQ(lines[2], "2\tb@x.example\t\t\t\t\tFALSE\ta b c");
}

/// The driver hands them out in blocks, of which each fills the room of the one before.
TEST_F(SqlImport, ManyRowsKeepTheirOwnValues) {
  // The remainders by 2, 3, 5 and 50 make neighbouring rows differ in length and in what is NULL,
  // so a value left over from the block before would show. Row 10 has the text "0", ten letters é,
  // TRUE and 01/12/1980; row 3 has no text, an empty bit and no date.
  const std::string request =
      "SELECT seq, IF(seq % 3, CAST(seq % 2 AS CHAR), NULL) AS text, NULL AS nothing, REPEAT('é', "
      "seq % 50) AS name, active, IF(seq % 5, NULL, born) AS born FROM seq_1_to_40000 LEFT JOIN "
      "flags ON id = seq % 3 ORDER BY seq";
  server->Run("CREATE TABLE shop.flags (id INT PRIMARY KEY, active BIT(1), born DATE)");
  server->Run("INSERT INTO shop.flags VALUES (0,NULL,'2011-03-13'),(1,1,'1980-12-01'),(2,0,NULL)");
  const std::vector<std::string> lines = Lines(ReadSqlList(Choice(request), nullptr).List);
  ASSERT_EQ(lines.size(), 40'001u);
  EXPECT_EQ(lines[0], "seq|text|nothing|name|active|born");
  for (size_t i = 1; i < lines.size(); ++i) {
    std::string name;
    for (size_t letter = 0; letter < i % 50; ++letter) name += "é";
    // Both are indexed by i % 3, the id that the join looks up in flags. The date appears in each
    // fifth row only, as the request blanks the others.
    const char *const active[] = {"", "TRUE", "FALSE"}, *const born[] = {"13/03/2011", "01/12/1980", ""};
    ASSERT_EQ(lines[i], std::to_string(i) + "\t" + (i % 3 ? std::to_string(i % 2) : "") + "\t\t" + name + "\t" +
                            active[i % 3] + "\t" + (i % 5 ? "" : born[i % 3]));
  }
}

// The request has a LIMIT within a comment, one in the inner SELECT and one at its end before a
// semicolon. The inner one leaves 4, 3 and 2, the outer one 4 and 3; anything added to the text or
// cut from it would give another answer.
TEST_F(SqlImport, ARequestRunsAsItWasTyped) {
  server->Run("CREATE TABLE shop.many (email VARCHAR(40))");
  // The table is still empty, so the right join yields each of the four numbers once.
  server->Run("INSERT INTO shop.many SELECT CONCAT(seq,'@x.example') FROM shop.many RIGHT JOIN "
              "(SELECT 1 AS seq UNION SELECT 2 UNION SELECT 3 UNION SELECT 4) AS s ON TRUE");
  const std::string request = "SELECT email -- the newest LIMIT 1\nFROM (SELECT email FROM many ORDER BY email DESC "
                              "LIMIT 3) AS latest LIMIT 2;";
  EXPECT_THAT(Lines(ReadSqlList(Choice(request), nullptr).List), ElementsAre("email", "4@x.example", "3@x.example"));
  TSqlConnection connection(server->Settings());
  TSheetRows rows;
  // The limit of two rows belongs to this one call. The next request on the same connection must
  // get all four rows again.
  connection.Read("SELECT email FROM many", rows, 2);
  EXPECT_EQ(rows.Count(), 2);
  EXPECT_EQ(connection.Rows("SELECT email FROM many").size(), 4u) << "a look at two rows limits no later request";
  connection.ReadOnly();
  // DROP and TRUNCATE commit by themselves in MariaDB, so undoing the transaction at the end
  // wouldn't bring the table back. They have to be refused, not merely rolled back.
  for (const char *request : {"DELETE FROM many", "DROP TABLE many", "TRUNCATE many"})
    EXPECT_THROW(connection.Rows(request), ETovarelle) << request;
}

// Ann returns with her address in capitals and a new name and town. She is matched without regard
// to case, so her mark of the sent message stays while her values are renewed. Bob has left the
// table and goes, Carl is new and unmarked.
TEST_F(SqlImport, PeopleAreRenewedAndNobodyGetsTheCampaignTwice) {
  server->Run("CREATE TABLE shop.people (email VARCHAR(40), name VARCHAR(40), town VARCHAR(40))");
  server->Run("INSERT INTO shop.people VALUES ('a@x.example','Ann','Lyon'),('b@x.example','Bob','Nice')");
  Open("Email\r\n");
  KeepConnection();
  std::optional<TImportedList> list = imports.Import(Choice("SELECT email, name, town FROM people", true));
  ASSERT_TRUE(list);
  ASSERT_EQ(recipients.ReplaceWith(std::move(*list)), 2);
  session.Campaign.Reached.SetState(session.Campaign.Recipients.Get(0), SentState::Sent);
  server->Run("DELETE FROM shop.people WHERE name = 'Bob'");
  server->Run("INSERT INTO shop.people VALUES ('A@X.example','Anna','Metz'),('c@x.example','Carl','Brest')");
  server->Run("DELETE FROM shop.people WHERE name = 'Ann'");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(Values("Email"), ElementsAre("A@X.example", "c@x.example"));
  EXPECT_THAT(Values("name"), ElementsAre("Anna", "Carl"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", ""));

  // An empty answer and one that fails leave the list alone.
  server->Run("DELETE FROM shop.people");
  // Returns false as a failed request does. Somebody who sends right after it must find the people
  // of the last good answer.
  EXPECT_FALSE(imports.UpdateRecipients());
  server->Run("DROP TABLE shop.people");
  EXPECT_FALSE(imports.UpdateRecipients());
  EXPECT_THAT(Values("name"), ElementsAre("Anna", "Carl"));
}

// The person deletes a@ and then lets a table that holds a@ and b@ take the place of the list.
// Only b@ comes in, and the refresh must not bring a@ back, though the table still names it.
TEST_F(SqlImport, WhoStaysOutWhenATableComesInStaysOutWhenItIsRenewed) {
  server->Run("CREATE TABLE shop.callers (email VARCHAR(40))");
  server->Run("INSERT INTO shop.callers VALUES ('a@x.example'),('b@x.example')");
  KeepConnection();
  Open("Email\r\na@x.example\r\nc@x.example\r\n");
  recipients.DeleteRows({session.Campaign.Recipients.Get(0)});
  // Queued before the import, for replacing the list asks.
  session.Person.Answer(Modal::Yes);
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(Choice("SELECT email FROM callers", true))), 1);
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(Values("Email"), ElementsAre("b@x.example"));
}

/// The shop empties it and fills it again.
TEST_F(SqlImport, AHalfFilledTableTakesNobodyAwayUnasked) {
  server->Run("CREATE TABLE shop.filled (email VARCHAR(40))");
  // MariaDB's sequence tables carry their range in the name: fill(3, 15) reads seq_3_to_15 and
  // adds p3 to p15.
  const auto fill = [](int first, int last) {
    server->Run("INSERT INTO shop.filled SELECT CONCAT('p', seq, '@x.example') FROM seq_" + std::to_string(first) +
                "_to_" + std::to_string(last));
  };
  fill(1, 51);
  Import("SELECT email FROM filled", 51);
  // Two people stay and fill(3, 15) adds 13, so the table has 15 of the former 51. The other 36
  // would leave, hence "36 sur 51" in the question, with p16 as one of them.
  server->Run("DELETE FROM shop.filled WHERE email NOT IN ('p1@x.example', 'p2@x.example')");
  fill(3, 15);
  const std::string known = session.Campaign.Renewed;
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(imports.UpdateRecipients("qsDontSend"));
  EXPECT_THAT(session.Person.Asked.back(), AllOf(HasSubstr("36 sur 51"), HasSubstr("p16@x.example")));
  EXPECT_EQ(session.Campaign.Recipients.GetCount(), 51);
  // A refusal leaves the record of the last renewal as it was, together with the list. The next
  // attempt therefore meets the same difference and asks again.
  EXPECT_EQ(session.Campaign.Renewed, known);
  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(session.Campaign.Recipients.GetCount(), 15);

  fill(16, 51);
  EXPECT_TRUE(imports.UpdateRecipients());
  const size_t asked = session.Person.Asked.size();
  // Of 51 people ten leave and 41 stay. That is a usual change and raises no question, unlike 36
  // of 51 before.
  server->Run("DELETE FROM shop.filled LIMIT 10");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(session.Campaign.Recipients.GetCount(), 41);
  EXPECT_EQ(session.Person.Asked.size(), asked) << "some always leave";
}

// Both databases have a table named guests, so the request alone can't tell which people are
// meant. The list has to remember where it came from and hold to that even when the connection of
// the same name is changed.
TEST_F(SqlImport, AListComesFromItsOwnDatabaseWhereverTheConnectionLeads) {
  server->Run("CREATE DATABASE elsewhere CHARACTER SET utf8mb4");
  server->Run("GRANT ALL ON elsewhere.* TO 'owner'@'%'");
  server->Run("CREATE TABLE shop.guests (email VARCHAR(40))");
  server->Run("INSERT INTO shop.guests VALUES ('guest@x.example')");
  server->Run("CREATE TABLE elsewhere.guests (email VARCHAR(40))");
  server->Run("INSERT INTO elsewhere.guests VALUES ('stranger@x.example')");
  const auto connect = [&](const TSqlSettings &settings) {
    TSqlConnections connections(session.Folders.ApplicationData());
    connections.Put(settings);
    connections.Save();
  };
  connect(server->Settings());
  Open("Email\r\n");
  std::optional<TImportedList> list = imports.Import(Choice("SELECT email FROM guests", true));
  const std::string blocked = session.Disk / "Guests.dbe";
  WriteFile(blocked, "");
  // Takes the details for the renewal from the list before ReplaceWith moves it away.
  imports.SetAutoUpdate(blocked, list->Refresh);
  ASSERT_EQ(recipients.ReplaceWith(std::move(*list)), 1);

  TSqlSettings other = server->Settings();
  other.Database = "elsewhere"; // somebody has looked into it with the same login
  connect(other);
  session.Person.Asked.clear();
  // The kept connection leads to elsewhere now, on the same server with the same login. Recipients
  // and blocklist still come from shop, and without a question.
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(imports.SqlImportUpdate(blocked, session.Person), 1);
  EXPECT_TRUE(session.Person.Asked.empty());
  EXPECT_THAT(ReadFile(blocked), HasSubstr("guest@x.example"));

  // The same machine by another name counts as another server, since the names alone are compared
  // here. Now the person decides.
  other.Server = "localhost:" + std::to_string(server->Port);
  connect(other);
  // No comes first and must change nothing, so that the same question comes again for Yes. After
  // Yes the list belongs to the new place, and the following refresh asks nothing.
  for (const int answer : {Modal::No, Modal::Yes}) {
    session.Person.Answer(answer);
    EXPECT_EQ(imports.UpdateRecipients(), answer == Modal::Yes);
    EXPECT_THAT(session.Person.Asked.back(), AllOf(HasSubstr("shop @ 127.0.0.1"), HasSubstr("elsewhere @ localhost")));
    EXPECT_THAT(Values("Email"), ElementsAre(answer == Modal::Yes ? "stranger@x.example" : "guest@x.example"));
  }
  const size_t asked = session.Person.Asked.size();
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(session.Person.Asked.size(), asked) << "it is the list's own place now";
  // The agreement was for the recipients. The blocklist has its own origin, and a renewal without
  // a person may not move it, so guest@ stays and stranger@ doesn't come in.
  imports.Renewal({blocked})(); // nobody is there to be asked
  EXPECT_THAT(ReadFile(blocked), AllOf(HasSubstr("guest@x.example"), testing::Not(HasSubstr("stranger"))));
}

// Runs once with a request that GetRequest makes from table and columns, and once with one typed
// by hand. The list is imported in German; a colleague whose program speaks French renews it on
// another computer and must get dates in the form that the list already has, 05.05.1964.
TEST_F(SqlImport, AColleagueLogsInAndSeesTheSameDates) {
  server->Run("CREATE TABLE shop.born (email VARCHAR(40), day DATE)");
  server->Run("INSERT INTO shop.born VALUES ('may@x.example','1964-05-05')");
  for (const bool isWritten : {false, true}) {
    SCOPED_TRACE(isWritten);
    TSqlChoice choice =
        Choice(isWritten ? "SELECT email, day FROM born" : GetRequest(SqlKind::MySql, "born", {"email", "day"}), true);
    choice.Table = "born";
    SetLanguage("de");
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith(*imports.Import(choice)), 1);

    SetLanguage("fr");
    // Without this file neither the connection with its password nor the approval of the request
    // is known here.
    DeleteFile(session.Folders.ApplicationData() + "Options.Ini"); // another computer
    TSqlConnections connections(session.Folders.ApplicationData());
    // The colleague has a connection of the same name to another database. It must survive his
    // login to the list's database, which is checked further down.
    connections.Put({.Name = "Shop", .Driver = "MariaDB Unicode", .Server = "127.0.0.1:9", .Database = "other"});
    connections.Save();
    EXPECT_THAT(imports.FetchOfRecipients()().Error, testing::Not(testing::IsEmpty())) << "nobody is there to log in";
    if (isWritten) session.Person.AnswerChoice(1); // MySQL, behind SQL Server
    session.Person.Answer(Modal::Yes);             // the colleague's request
    // The first password is refused by the server, so the login is asked for twice; the second one
    // succeeds.
    for (const char *password : {"wrong", TDatabaseServer::Password})
      session.Person.AnswerCredentials({.userName = "owner", .password = password});
    // Clears the record of questions; the answers queued above remain.
    session.Person.Asked.clear();
    EXPECT_TRUE(imports.UpdateRecipients());
    EXPECT_EQ(std::ranges::count(session.Person.Asked, "login:owner"), 2);
    EXPECT_THAT(Values("day"), ElementsAre("05.05.1964"));

    session.Person.Asked.clear();
    EXPECT_TRUE(imports.UpdateRecipients());
    EXPECT_THAT(session.Person.Asked, testing::IsEmpty()) << "the login is kept";
    EXPECT_EQ(TSqlConnections(session.Folders.ApplicationData()).Find("Shop")->Database, "other");
    // Imports again while the program speaks French. The day keeps the German form of the list
    // that it comes into, so texts written for 05.05.1964 still fit.
    ASSERT_EQ(recipients.ReplaceWith(*imports.Import(choice)), 1);
    EXPECT_THAT(Values("day"), ElementsAre("05.05.1964")) << "texts for some ask for them";
  }
}

/// Somebody else may have written to whom it goes, and links that tell him what stands beside them.
TEST_F(SqlImport, ACampaignFromElsewhereWritesToNoCustomersUnasked) {
  // A campaign that was handed on brings its request along. Before it fetches people here, the
  // person has to see the request and the columns, once for each campaign and each choice of
  // columns.
  server->Run("CREATE TABLE shop.clients_of_gift (email VARCHAR(40), name VARCHAR(40), debt VARCHAR(40))");
  server->Run("INSERT INTO shop.clients_of_gift VALUES ('c1@x.example','Ann','120.50')");
  KeepConnection();
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(Choice("SELECT email, name, debt FROM clients_of_gift", true))), 1);
  // Changes the campaign as if it had come back from somebody: Given holds the record, and
  // Mapping[2] is the third column of the request, debt. With no target that column isn't taken
  // into the list.
  const auto comeBack = [&](const std::string &record, bool withDebt) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      TAutoUpdateListInfos &infos = settings.AutoUpdate.front();
      infos.Given = record;
      infos.Mapping[2].Targets = withDebt ? std::vector<std::string>{"debt"} : std::vector<std::string>();
    });
    session.Person.Asked.clear();
  };
  const auto asks = testing::Contains(AllOf(HasSubstr("email, name, debt"), HasSubstr("FROM clients_of_gift")));
  // First No, which must fetch nothing, then a fetch without a person, which must fail with an
  // error instead of taking silence for consent, and then Yes.
  comeBack("gift", true);
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(imports.UpdateRecipients());
  EXPECT_THAT(session.Person.Asked, asks) << "the request is known from another campaign";
  EXPECT_NE(imports.FetchOfRecipients()().Error, "") << "nobody is there to be asked";
  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(session.Campaign.Preferences.AutoUpdate.front().Given, "") << "its copies are this person's";
  // The second time the campaign returns with the same record and the same columns that were
  // agreed to, so nothing is asked. The first time it hasn't been away at all.
  for (const bool isGivenBack : {false, true}) { // by an agency, each week
    if (isGivenBack) comeBack("gift", true);
    session.Person.Asked.clear();
    EXPECT_TRUE(imports.UpdateRecipients());
    EXPECT_THAT(session.Person.Asked, testing::IsEmpty());
  }
  // Either difference is enough to be asked again: the same record with another choice of columns,
  // or the same columns with another record.
  for (const auto &[record, withDebt] : {std::pair("gift", false), {"other", true}}) {
    comeBack(record, withDebt);
    session.Person.Answer(Modal::No);
    EXPECT_FALSE(imports.UpdateRecipients()) << record;
  }
}

/// This server offers no encryption. No own network gives such a name, which leads here without a name server.
TEST_F(SqlImport, AServerOutsideGetsThePasswordByEncryptionOrOnceAgreed) {
  server->Run("CREATE TABLE shop.far (email VARCHAR(40))");
  server->Run("INSERT INTO shop.far VALUES ('far@x.example')");
  TSqlChoice choice = Choice("SELECT email FROM far", true);
  // 0x7f is 127 in hexadecimal, so this leads to the own machine although it doesn't look like a
  // local address.
  choice.Connection.Server = "0x7f.0.0.1:" + std::to_string(server->Port);
  TSqlConnections connections(session.Folders.ApplicationData());
  connections.Put(choice.Connection);
  connections.Save();
  EXPECT_THROW(ReadSqlList(choice, nullptr), EUnencrypted);
  // The consent is given in this choice alone, after the connection was kept without it. That is
  // why the import succeeds and the refresh, which reads the kept connection, still has to ask.
  choice.Connection.MayBeUnencrypted = true;
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(choice)), 1);

  const std::string why = LocFormat("qsLoginNotEncrypted", choice.Connection.Server);
  // The reason must name the server, and without a person the fetch ends with it before any
  // question.
  EXPECT_EQ(imports.FetchOfRecipients()().Error, why) << "nobody is there to be asked";
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(imports.UpdateRecipients());
  // Yes is remembered with the connection: from here on a refresh asks nothing, and a fetch
  // without a person succeeds, too.
  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(imports.UpdateRecipients());
  session.Person.Asked.clear();
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_TRUE(session.Person.Asked.empty());
  EXPECT_EQ(imports.FetchOfRecipients()().Error, "");

  // The rule holds for another driver as well, and as soon as a connection is made.
  choice.Connection.Driver = "FreeTDS";
  choice.Connection.MayBeUnencrypted = false;
  EXPECT_THROW(TSqlConnection{choice.Connection}, EUnencrypted);
}

// One person may stand in both tables, twice in one, or have no address at all. Each row belongs
// to the table that brought it, and a refresh changes or removes only what that table says.
TEST_F(SqlImport, PeopleOfTwoTablesKeepWhatEachSays) {
  server->Run("CREATE TABLE shop.buyers (email VARCHAR(40), name VARCHAR(40), ware VARCHAR(40), child VARCHAR(40))");
  server->Run(
      "INSERT INTO shop.buyers VALUES ('both@x.example','Bo','Tea','Kim'),('twins@x.example','Ann','Tea','Ida'),"
      "('twins@x.example','Ann','Tea','Max'),('','Nobody','Tea','')");
  server->Run("CREATE TABLE shop.donors (email VARCHAR(40), name VARCHAR(40))");
  server->Run("INSERT INTO shop.donors VALUES ('both@x.example','Bodo'),('donor@x.example','Don')");
  KeepConnection();
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(Choice("SELECT * FROM buyers", true))), 4);
  // Both donors come in as rows: both@ is there a second time with the name Bodo, next to Bo from
  // the buyers. The rows are then Bo, Ida's, Max's, Nobody, Bodo and Don, numbered 0 to 5.
  ASSERT_EQ(recipients.Complete(*imports.Import(Choice("SELECT * FROM donors", true))), 2);
  TDataList &list = session.Campaign.Recipients;
  // What is typed here doesn't come from any table, so the seat shows which row has survived a
  // refresh and which was made anew.
  const int seat = list.InsertColumn(-1, FieldType::Str, ContentKind::None, "seat");
  for (int i = 0; i < list.GetCount(); ++i) list.Get(i).SetField(seat, std::to_string(i));
  list.AddLine("\tTyped"); // without an address
  const auto people = [&] {
    std::vector<std::string> lines;
    for (const TRow row : list.Rows()) {
      std::string line;
      for (const char *column : {"Email", "name", "ware", "child", "seat"})
        line.append(row.GetField(list.Fields().FindByCaption(column))) += '|';
      lines.push_back(line);
    }
    return lines;
  };
  const std::vector<std::string> all = people();
  // Nothing has changed in the tables, so rows, values and their order must be the same as before,
  // the typed row without an address included.
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(people(), all);

  // Kim's and Ida's rows leave, which are seats 0 and 1. Of the twins Max's row stays with seat 2,
  // and both@ stays as a donor with seat 4. Don changes from the donors to the buyers: he keeps
  // seat 5 and gets the ware Oil.
  server->Run("DELETE FROM shop.buyers WHERE child IN ('Kim', 'Ida')");
  server->Run("INSERT INTO shop.buyers VALUES ('donor@x.example','Don','Oil','')");
  server->Run("DELETE FROM shop.donors WHERE email = 'donor@x.example'");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(people(), UnorderedElementsAre("twins@x.example|Ann|Tea|Max|2|", "|Nobody|Tea||3|",
                                             "donor@x.example|Don|Oil||5|", "both@x.example|Bodo|||4|", "|Typed||||"));

  // Choice 1 is the second table, the donors. After that their rows belong to the list itself, so
  // the refresh succeeds without the dropped table and Bodo remains.
  session.Person.AnswerChoice(1);
  session.Person.Answer(Modal::Yes);
  imports.StopUpdating(); // the donors stay
  server->Run("DROP TABLE shop.donors");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(people(), testing::Contains("both@x.example|Bodo|||4|"));
}

/// A list from a file, and a table that knows some of its people.
TEST_F(SqlImport, WhatOnlyAFileSaysOutlivesTheChecksBeforeASend) {
  // The file knows seats, the table knows gifts, and Ann and Bob stand in both. The checks before
  // a send make one row of two, which must take the town of the table and keep the seat of the
  // file.
  server->Run("CREATE TABLE shop.friends_of (email VARCHAR(40), first_name VARCHAR(40), last_name VARCHAR(40), "
              "town VARCHAR(40), gift VARCHAR(40))");
  server->Run("INSERT INTO shop.friends_of VALUES ('ann@x.example','Ann','Lee','Lyon','5'),"
              "('bob@x.example','Bob','Orr','Nice',NULL),('eva@x.example','Eva','Kent','Metz','7')");
  KeepConnection();
  Open("Email\tfirst_name\tlast_name\ttown\tgift\tseat\r\nann@x.example\tAnn\t\tParis\t\tA1\r\n"
       "bob@x.example\tBob\tOrr\tParis\t\tB2\r\ncleo@x.example\tCleo\tFox\tParis\t\tC3\r\n");
  // Adds all three rows of the table, so that Ann and Bob have two rows each until the checks.
  ASSERT_EQ(recipients.Complete(*imports.Import(Choice("SELECT * FROM friends_of", true))), 3);
  struct : TProgress {
    // True means that the work goes on; nobody stops it here.
    bool Step(int64_t, int64_t) override { return true; }
    void Say(std::string_view) override {}
  } progress;
  const TDataList &list = session.Campaign.Recipients;
  for (const bool isFirst : {true, false}) {
    SCOPED_TRACE(isFirst);
    // The second round starts from rows that are already merged. The new town has to reach Ann's
    // row without costing her seat A1, which the table doesn't know.
    if (!isFirst) server->Run("UPDATE shop.friends_of SET town = 'Brest' WHERE gift = '5'");
    ASSERT_TRUE(imports.UpdateRecipients());
    const TRecipientPassResult result = CheckRecipients({.List = list,
                                                         .Message = {},
                                                         .Tests = {},
                                                         .Lists = {},
                                                         .Former = {},
                                                         .Rules = {},
                                                         .ApplicationData = session.Disk / "",
                                                         .Reached = session.Campaign.Reached,
                                                         .Renewed = session.Campaign.Renewed},
                                                        progress);
    // CheckRecipients only reports what is to be done; the campaign changes here. Cleo remains
    // from the file alone, Eva from the table alone.
    ApplyRecipientPass(session.Campaign, result, true);
    std::vector<std::string> people;
    for (const TRow row : list.Rows()) {
      people.emplace_back();
      for (const char *caption : {"first_name", "town", "seat", "gift"})
        people.back().append(row.GetField(list.Fields().FindByCaption(caption))) += '|';
    }
    EXPECT_THAT(people, UnorderedElementsAre(isFirst ? "Ann|Lyon|A1|5|" : "Ann|Brest|A1|5|", "Bob|Nice|B2||",
                                             "Cleo|Paris|C3||", "Eva|Metz||7|"));
  }
}

/// A shop and its club: addresses are corrected in one of them only.
TEST_F(SqlImport, WhoHasMovedInOneOfTwoTablesIsNobodyNew) {
  // Six people shop and the first four are in the club as well, under other numbers: person 3 is
  // 103 here and 903 there. When one table has the new address and the other still the old, nobody
  // may seem new and be written to again.
  server->Run("CREATE TABLE shop.shoppers (no INT, email VARCHAR(40), first_name VARCHAR(40), last_name VARCHAR(40))");
  server->Run("CREATE TABLE shop.clubbers (no INT, email VARCHAR(40), first_name VARCHAR(40), last_name VARCHAR(40))");
  for (const std::string i : {"1", "2", "3", "4", "5", "6"}) {
    // The end that both rows of a person share, so that names and addresses agree. The first
    // column is 10 or 90 followed by i.
    const std::string who = "@x.example','Ann" + i + "','Lee" + i + "')";
    server->Run("INSERT INTO shop.shoppers VALUES (10" + i + ",'p" + i + who);
    // Compares texts, which is right for single digits: 1 to 4 join the club.
    if (i < "5") server->Run("INSERT INTO shop.clubbers VALUES (90" + i + ",'p" + i + who);
  }
  TDataList &list = Import("SELECT * FROM shoppers", 6);
  // The four members are added behind the six shoppers. Deleting row 6 until six are left removes
  // just these, as the next one moves up each time.
  recipients.Complete(*imports.Import(Choice("SELECT * FROM clubbers", true)));
  while (list.GetCount() > 6) Delete(list, 6); // the second rows of four people
  for (const TRow row : list.Rows()) session.Campaign.Reached.SetState(row, SentState::Sent);
  // Row 2 is p3. He must not return under his old address or the new one; both contain "p3@",
  // which is what the loop looks for.
  Delete(list, 2); // p3 has said no
  const auto move = [&](const char *table, const char *people) {
    server->Run("UPDATE shop." + std::string(table) + " SET email = CONCAT('new.', email) WHERE no IN (" + people +
                ")");
  };
  // The shop knows new addresses for 1 and 3, the club for 2. In the first two refreshes the
  // tables contradict each other.
  move("shoppers", "101, 103");
  move("clubbers", "902");
  for (int time = 0; time < 4; ++time) {
    // Now each table catches up with the other. The last two refreshes must neither double anybody
    // nor lose a mark.
    if (time == 2) move("shoppers", "102"), move("clubbers", "901, 903"); // a week later
    const std::vector<std::string> people = RenewedPeople();
    for (const std::string &person : people) {
      EXPECT_THAT(person, HasSubstr("|1|")) << "she has it already";
      EXPECT_THAT(person, testing::Not(HasSubstr("p3@")));
    }
    for (const char *who : {"new.p1@", "new.p2@", "p4@"})
      EXPECT_THAT(people, testing::Contains(HasSubstr(who))) << time;
  }
}

// A request that the program made from table and columns may be made again when a column is
// renamed, provided that the person pairs the columns. A request typed by hand is left as it
// stands and fails.
TEST_F(SqlImport, ATableWhoseColumnHasAnotherNameIsPairedAnew) {
  server->Run("CREATE TABLE shop.partners (email VARCHAR(40), name VARCHAR(40))");
  server->Run("INSERT INTO shop.partners VALUES ('a@x.example','Ann')");
  KeepConnection();
  TScriptedRecipientDialogs dialogs;
  recipients.Dialogs = &dialogs;
  Open("Email\r\n");
  const auto choice = [&](const std::string &request) {
    TSqlChoice partners = Choice(request, true);
    partners.Table = "partners";
    return partners;
  };
  const std::string chosen = GetRequest(SqlKind::MySql, "partners", {"email", "name"});
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(choice(chosen))), 1);

  // The renamed column gets another name and, because town comes first, another place. Neither
  // name nor position therefore finds it without help.
  server->Run("ALTER TABLE shop.partners CHANGE name nickname VARCHAR(40), ADD town VARCHAR(40) FIRST");
  server->Run("UPDATE shop.partners SET nickname = 'Anna', town = 'Lyon'");
  session.Person.Answer(Modal::No);
  // The question names the lost column and the new ones. No leaves the list as it was, Ann
  // included.
  EXPECT_FALSE(imports.UpdateRecipients());
  EXPECT_THAT(session.Person.Asked.back(), AllOf(HasSubstr("name"), HasSubstr("nickname"), HasSubstr("town")));
  EXPECT_THAT(Values("name"), ElementsAre("Ann"));

  session.Person.Answer(Modal::Yes);
  // The person pairs the former name with nickname, so the column of the list keeps its caption
  // while its values come from nickname.
  dialogs.pair = [](TColumnPairs &pairs) { return pairs.Choose(1, 2), true; };
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(Values("name"), ElementsAre("Anna"));
  const size_t asked = session.Person.Asked.size();
  // A further change in the table comes in through the same pairs, without another question.
  server->Run("UPDATE shop.partners SET nickname = 'Annie'");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_THAT(Values("name"), ElementsAre("Annie"));
  EXPECT_EQ(session.Person.Asked.size(), asked) << "once is enough";

  // What a person wrote stays as it is.
  ASSERT_EQ(recipients.ReplaceWith(*imports.Import(choice("SELECT email, nickname FROM partners"))), 1);
  server->Run("ALTER TABLE shop.partners CHANGE nickname name VARCHAR(40)");
  // The typed request still asks for nickname, which is gone. The message names that column and no
  // pairing is offered.
  EXPECT_FALSE(imports.UpdateRecipients());
  EXPECT_THAT(session.Person.Asked.back(), HasSubstr("nickname"));
}

// Three rules meet here: who was deleted in the list stays away, who leaves the table leaves the
// list, and who came in by another way as well stays. They must hold when the table replaces the
// list and when it is added to it.
TEST_F(SqlImport, WhoWasDeletedHereOrThereGetsNothing) {
  server->Run("CREATE TABLE shop.members (email VARCHAR(40))");
  KeepConnection();
  for (const bool adds : {false, true}) {
    SCOPED_TRACE(adds ? "added to others" : "in the place of others");
    server->Run("DELETE FROM shop.members");
    server->Run("INSERT INTO shop.members VALUES ('a@x.example'),('b@x.example'),('c@x.example'),('own@x.example'),"
                "('both@x.example'),('pasted@x.example')");
    // The second round opens another campaign, and the changes of the first are not to be kept.
    session.Campaign.SetDirty(false);
    Open("Email\r\nown@x.example\r\n");
    std::optional<TImportedList> list = imports.Import(Choice("SELECT email FROM members", true));
    ASSERT_TRUE(list);
    // Both ways bring in all six rows of the table, including own@, who is in the list already
    // when it is only added to.
    ASSERT_EQ(adds ? recipients.Complete(std::move(*list)) : recipients.ReplaceWith(std::move(*list)), 6);
    const auto remove = [&](const char *address) {
      for (const TRow row : session.Campaign.Recipients.Rows())
        row.SetFlag(RowFlag::ToDelete, row.GetField(0) == address);
      session.Campaign.Recipients.Rows().PackToDelete();
    };
    remove("a@x.example"); // who asked for it by phone
    // Saved and opened again, so that the deletion of a@ must be known from the files and not from
    // the memory of the running program.
    ASSERT_TRUE(session.Campaign.Save(session.Campaign.Folder, session.Person));
    TCampaignDocument reopened;
    reopened.Load(session.Campaign.Folder);
    session.Campaign.Open(std::move(reopened), false);
    // Both@ comes from a file and pasted@ by hand after the table had brought them. When the table
    // drops them, these other sources keep them.
    ASSERT_EQ(recipients.Complete(RecipientsTextImport("Email\r\nfriend@x.example\r\nboth@x.example\r\n", "")), 2);
    recipients.InsertLines(-1, {.Lines = "pasted@x.example", .Columns = {0}});
    server->Run("DELETE FROM shop.members WHERE email IN ('b@x.example','own@x.example','both@x.example',"
                "'pasted@x.example')");
    server->Run("INSERT INTO shop.members VALUES ('new@x.example')");
    // The second refresh relies on what the first recorded; somebody deleted could come back only
    // then.
    for (int time = 0; time < 2; ++time) EXPECT_TRUE(imports.UpdateRecipients());
    const std::vector<std::string> people = Values("Email");
    std::set<std::string> expected = {"c@x.example", "new@x.example", "friend@x.example", "both@x.example",
                                      "pasted@x.example"}; // somebody has added them, too
    // With ReplaceWith the former own@ was replaced by the table's row, so he leaves with it. When
    // the table is added, he had been in the list on his own and stays.
    if (adds) expected.insert("own@x.example");            // he was there before
    EXPECT_EQ(std::set(people.begin(), people.end()), expected);
  }
}

// Address alone can't say who was deleted here, so the name has to. Bernd's row is removed, and
// two refreshes must leave Anna alone in the list.
TEST_F(SqlImport, WhoWasDeletedOfTwoWithOneAddressStaysAway) {
  server->Run("CREATE TABLE shop.couples (email VARCHAR(40), name VARCHAR(40))");
  server->Run("INSERT INTO shop.couples VALUES ('w@x.example','Anna'),('w@x.example','Bernd')");
  KeepConnection();
  Open("Email\r\nown@x.example\r\n");
  std::optional<TImportedList> list = imports.Import(Choice("SELECT email, name FROM couples", true));
  ASSERT_TRUE(list);
  ASSERT_EQ(recipients.ReplaceWith(std::move(*list)), 2);
  session.Campaign.Recipients.Get(1).SetFlag(RowFlag::ToDelete, true);
  session.Campaign.Recipients.Rows().PackToDelete();
  for (int time = 0; time < 2; ++time) {
    EXPECT_TRUE(imports.UpdateRecipients());
    EXPECT_THAT(Values("name"), testing::ElementsAre("Anna"));
  }
  // With a third person at the same address it is no longer clear which row is the new one. Then
  // all three come in, rather than one who is missing without a word.
  server->Run("INSERT INTO shop.couples VALUES ('w@x.example','Carla')");
  EXPECT_TRUE(imports.UpdateRecipients());
  EXPECT_EQ(session.Campaign.Recipients.GetCount(), 3) << "nobody knows which of them is new";
}

/// The shop knows them by their numbers.
TEST_F(SqlImport, WhoGetsAnotherAddressThereStaysHimself) {
  server->Run("CREATE TABLE shop.moving (kunden_id INT, email VARCHAR(40), name VARCHAR(40), town VARCHAR(40))");
  server->Run("INSERT INTO shop.moving VALUES (1,'ann@x.example','Ann','Lyon'),(2,'bob@x.example','Bob','Lyon'),"
              "(3,'cleo@x.example','Cleo','Lyon'),(4,'dan@x.example','Dan','Lyon'),(5,'eve@x.example','Eve','Lyon')");
  TDataList &list = Import("SELECT * FROM moving", 5);
  const int code = list.Fields().FindByCaption("code");
  for (const TRow row : list.Rows())
    row.SetField(code, "for " + std::string(row.GetField(list.Fields().FindByCaption("name"))));
  for (const int row : {0, 2}) session.Campaign.Reached.SetState(list.Get(row), SentState::Sent);
  session.Campaign.Reached.SetState(list.Get(4), SentState::Bounced);
  const auto remove = [&](int row) {
    list.Get(row).SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
  };
  // Dan is number 4. His address changes in the table like the others', yet he must stay away.
  remove(3);
  std::vector<std::string> moved;
  // Collects the moves that the refresh announces, for other parts that know people by address.
  // Two refreshes follow, but each move may be told once.
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const auto &[former, address] : people) moved.push_back(former + " > " + address);
  });

  server->Run("UPDATE shop.moving SET email = CONCAT('new.', email) WHERE kunden_id <> 3");
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(), ElementsAre("new.ann@x.example|for Ann|1|", "new.bob@x.example|for Bob||",
                                             "cleo@x.example|for Cleo|1|", "new.eve@x.example|for Eve||"))
        << "Dan was deleted here, and Eve's message came back";
  EXPECT_THAT(moved, ElementsAre("ann@x.example > new.ann@x.example", "bob@x.example > new.bob@x.example",
                                 "eve@x.example > new.eve@x.example"));

  // The send names the addresses that it plans to write to. All four in the list are among them,
  // so nobody is dropped; the additional new.dan@ brings nobody in.
  EXPECT_THAT(recipients.DropUnnamed({"new.ann@x.example", "new.bob@x.example", "cleo@x.example", "new.dan@x.example",
                                      "new.eve@x.example"}),
              testing::IsEmpty());
  EXPECT_EQ(list.GetCount(), 4) << "a planned send may know the addresses alone";

  // Addresses go from one to another, also to somebody new. An older program has renewed the list before.
  std::string &renewed = session.Campaign.Renewed;
  // Cuts the record of the last renewal before its first line that begins with #, which leaves
  // what an older program would have written.
  ASSERT_NE(renewed.find("\n#"), renewed.npos);
  renewed.erase(renewed.find("\n#") + 1);
  moved.clear();
  server->Run(
      "UPDATE shop.moving SET email = CASE kunden_id WHEN 1 THEN 'ann@home.example' WHEN 2 THEN 'cleo@x.example' "
      "WHEN 3 THEN 'new.bob@x.example' ELSE email END, town = 'Metz'");
  server->Run("INSERT INTO shop.moving VALUES (6,'new.ann@x.example','Fay','Metz')");
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(),
                ElementsAre("ann@home.example|for Ann|1|", "cleo@x.example|for Bob|1|", "new.bob@x.example|for Cleo|1|",
                            "new.eve@x.example|for Eve||", "new.ann@x.example|||"));
  // Ann, Bob and Cleo have moved. Eve keeps her address and Fay is new, so neither is told.
  EXPECT_EQ(moved.size(), 3u);

  // Who leaves the one list or the other stays away, whatever his address was.
  server->Run("DELETE FROM shop.moving WHERE kunden_id = 3");
  // Ann is deleted here, Cleo above in the table. Both have had several addresses by now, and none
  // of them may bring them back.
  remove(0);
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(),
                ElementsAre("cleo@x.example|for Bob|1|", "new.eve@x.example|for Eve||", "new.ann@x.example|||"));

  // A table that is made anew each night numbers others by the same numbers.
  server->Run("UPDATE shop.moving SET kunden_id = 9 - kunden_id");
  // The numbers are turned round: Bob has 7, Eve 4 and Fay 3, and Gil gets the 2 that was Bob's.
  // Since the addresses are unchanged they decide, and Gil is new instead of becoming Bob.
  server->Run("INSERT INTO shop.moving VALUES (2,'gil@x.example','Gil','Nice')");
  EXPECT_THAT(RenewedPeople(), ElementsAre("cleo@x.example|for Bob|1|", "new.eve@x.example|for Eve||",
                                           "new.ann@x.example|||", "gil@x.example|||"));
}

/// Whatever the table calls his number, on how many rows it stands, and when there is none.
TEST_F(SqlImport, EachTableKnowsItsPeopleInItsOwnWay) {
  // KdNr is a number kept as text, Nr a plain number, and Guest has no KdNr. Four requests show
  // the same people by the one, by the other, by none, and in two rows for Ann because of her two
  // orders.
  server->Run("CREATE TABLE shop.clients (KdNr VARCHAR(10), Nr INT, email VARCHAR(40), name VARCHAR(40), town "
              "VARCHAR(40))");
  server->Run("CREATE TABLE shop.orders_of (client VARCHAR(10), item VARCHAR(40))");
  server->Run("CREATE TABLE shop.fans (fan_id INT, email VARCHAR(40), name VARCHAR(40), club VARCHAR(40))");
  KeepConnection();
  TScriptedRecipientDialogs dialogs;
  dialogs.pair = [](TColumnPairs &pairs) { return pairs.AddAllCols(), true; };
  recipients.Dialogs = &dialogs;
  for (const char *request :
       {"SELECT KdNr, email, name, town FROM clients", "SELECT Nr, email, name, town FROM clients",
        "SELECT email, name, town FROM clients",
        "SELECT KdNr, email, name, town, item FROM clients LEFT JOIN orders_of ON client = KdNr ORDER BY Nr, item"}) {
    SCOPED_TRACE(request);
    // The tables outlive a round, so they are emptied and filled again for each request.
    for (const char *table : {"clients", "orders_of", "fans"}) server->Run(std::string("DELETE FROM shop.") + table);
    server->Run("INSERT INTO shop.clients VALUES ('K1',1,'ann@x.example','Ann','Lyon'),('K2',2,'bob@x.example','Bob',"
                "'Lyon'),('K3',3,'anna1@x.example','Anna','Lyon'),(NULL,4,'guest@x.example','Guest','Nice')");
    server->Run("INSERT INTO shop.orders_of VALUES ('K1','Tea'),('K1','Oil')");
    server->Run("INSERT INTO shop.fans VALUES (1,'fay@x.example','Fay','Lyon'),(2,'gil@x.example','Gil','Lyon')");
    session.Campaign.SetDirty(false);
    Open("Email\r\n");
    // Four people, but the request with the orders gives five rows, for Ann has both Tea and Oil.
    ASSERT_GE(recipients.ReplaceWith(*imports.Import(Choice(request, true))), 4);
    ASSERT_EQ(recipients.Complete(*imports.Import(Choice("SELECT * FROM fans", true))), 2);
    TDataList &list = session.Campaign.Recipients;
    const int email = list.GetFieldByContent(ContentKind::Email);
    const int code = list.InsertColumn(-1, FieldType::Str, ContentKind::None, "code");
    std::set<std::string> known;
    for (const TRow row : list.Rows()) { // of two rows with one address the checks before a send leave one
      const std::string address(row.GetField(email));
      row.SetField(code, "for " + address);
      // The insertion fails for an address seen before, so its second row is marked and packed
      // away, and Ann is left with one.
      row.SetFlag(RowFlag::ToDelete, !known.insert(address).second);
      session.Campaign.Reached.SetState(row, SentState::Sent);
    }
    list.Rows().PackToDelete();
    const auto people = [&] {
      EXPECT_TRUE(imports.UpdateRecipients());
      std::vector<std::string> lines;
      for (const TRow row : list.Rows())
        lines.push_back(std::string(row.GetField(email)) + " " + std::string(row.GetField(code)) + " " +
                        std::string(row.GetField(list.GetFieldByContent(ContentKind::Sent))));
      return lines;
    };
    // Only for the request by Nr: the record is cut back, so the people must be known without the
    // lines that begin with #.
    if (std::string &renewed = session.Campaign.Renewed; std::string(request).starts_with("SELECT Nr"))
      renewed.erase(renewed.find("\n#") + 1); // by an older program
    for (const char *table : {"clients", "fans"})
      server->Run(std::string("UPDATE shop.") + table + " SET email = CONCAT('new.', email)");
    // Another Anna from Lyon comes in the moment that the first one changes her address. A number
    // tells the two apart; without one the name fits both.
    server->Run("INSERT INTO shop.clients VALUES ('K5',5,'anna2@x.example','Anna','Lyon')");
    // "Nr," is part of "KdNr," as well, so this is true for three of the four requests.
    const bool hasNumbers = std::string(request).find("Nr,") != std::string::npos;
    if (std::string(request).starts_with("SELECT email")) session.Person.Answer(Modal::No); // nobody was mistyped
    for (int time = 0; time < 2; ++time)
      EXPECT_THAT(people(), UnorderedElementsAre(
                                "new.ann@x.example for ann@x.example 1", "new.bob@x.example for bob@x.example 1",
                                hasNumbers ? "new.anna1@x.example for anna1@x.example 1"
                                           : "new.anna1@x.example  ", // either could be she
                                "anna2@x.example  ", "new.guest@x.example for guest@x.example 1",
                                "new.fay@x.example for fay@x.example 1", "new.gil@x.example for gil@x.example 1"));
  }
}

/// A shop gives numbers again, and most of its customers live in two towns.
TEST_F(SqlImport, WhoGetsTheNumberOfSomebodyElseIsHimself) {
  // Names run from Name B to Name I, and York and Leeds alternate. An equal number with an equal
  // town is therefore no sign of the same person.
  server->Run("CREATE TABLE shop.customers_of (id INT, email VARCHAR(40), name VARCHAR(40), town VARCHAR(40))");
  for (int i = 1; i <= 8; ++i)
    server->Run("INSERT INTO shop.customers_of VALUES (" + std::to_string(i) + ",'c" + std::to_string(i) +
                "@x.example','Name " + static_cast<char>('A' + i) + "','" + (i % 2 ? "York" : "Leeds") + "')");
  TDataList &list = Import("SELECT * FROM customers_of", 8);
  const int code = list.Fields().FindByCaption("code");
  for (const TRow row : list.Rows()) {
    row.SetField(code, "K");
    session.Campaign.Reached.SetState(row, SentState::Sent);
  }
  // Removes number 4. Later Ida gets this number: she comes in, since the deletion was meant for
  // another person.
  Delete(list, 3);
  server->Run("UPDATE shop.customers_of SET email = 'hugo@x.example', name = 'Hugo' WHERE id = 3");
  server->Run("UPDATE shop.customers_of SET email = 'ida@x.example', name = 'Ida' WHERE id = 4");
  // Number 5 changes address and town but keeps the name, so it is the same person and keeps text
  // and mark. Hugo has number 3 and its town, yet another name and address, so he comes in as new.
  server->Run("UPDATE shop.customers_of SET email = 'moved@x.example', town = 'Metz' WHERE id = 5");
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(),
                ElementsAre("c1@x.example|K|1|", "c2@x.example|K|1|", "hugo@x.example|||", "ida@x.example|||",
                            "moved@x.example|K|1|", "c6@x.example|K|1|", "c7@x.example|K|1|", "c8@x.example|K|1|"));
}

/// However many have their first name, and however few live in their town.
TEST_F(SqlImport, WhoMarriesStaysHerself) {
  // Four of six are called Marie, and number 5 lives alone in Kall. A common first name must still
  // count for the person, and a rare town mustn't count too much.
  server->Run("CREATE TABLE shop.club (id INT, email VARCHAR(40), first_name VARCHAR(40), last_name VARCHAR(40), "
              "town VARCHAR(40))");
  for (int i = 1; i <= 6; ++i)
    server->Run("INSERT INTO shop.club VALUES (" + std::to_string(i) + ",'c" + std::to_string(i) + "@x.example','" +
                (i < 5 ? "Marie" : "Paul") + "','Name" + std::to_string(i) + "','" + (i == 5 ? "Kall" : "York") + "')");
  TDataList &list = Import("SELECT * FROM club", 6);
  const int code = list.Fields().FindByCaption("code");
  for (const TRow row : list.Rows()) {
    row.SetField(code, "K");
    session.Campaign.Reached.SetState(row, SentState::Sent);
  }
  // She keeps number and first name while address, surname and town change, and stays herself.
  // Number 5 keeps number and town but changes both names, so a new person stands there.
  server->Run("UPDATE shop.club SET email = 'married@x.example', last_name = 'Stein', town = 'Metz' WHERE id = 2");
  server->Run("UPDATE shop.club SET email = 'other@x.example', first_name = 'Fritz', last_name = 'Berg' WHERE id = 5");
  EXPECT_THAT(RenewedPeople(), ElementsAre("c1@x.example|K|1|", "married@x.example|K|1|", "c3@x.example|K|1|",
                                           "c4@x.example|K|1|", "other@x.example|||", "c6@x.example|K|1|"));
}

/// The next refreshes know them.
TEST_F(SqlImport, WhoHasRegisteredAnewIsWhatTheDatabaseSays) {
  // Names and towns differ in each row, such as Anna Berga of Ulma for 1, so a person can be found
  // again when both number and address are new.
  server->Run("CREATE TABLE shop.anew (id INT PRIMARY KEY, first_name VARCHAR(40), last_name VARCHAR(40), email "
              "VARCHAR(40), town VARCHAR(40))");
  for (int i = 1; i <= 8; ++i)
    server->Run("INSERT INTO shop.anew VALUES (" + std::to_string(i) + ",'" + "ABCDEFGH"[i - 1] + "nna','Berg" +
                "abcdefgh"[i - 1] + "','p" + std::to_string(i) + "@x.example','Ulm" + "abcdefgh"[i - 1] + "')");
  TDataList &list = Import("SELECT * FROM anew", 8);
  for (const TRow row : list.Rows()) session.Campaign.Reached.SetState(row, SentState::Sent);
  server->Run("UPDATE shop.anew SET id = id + 200, email = CONCAT('new', id, '@home.example') WHERE id > 6");
  EXPECT_THAT(RenewedPeople(), testing::IsSupersetOf({"new207@home.example||1|", "new208@home.example||1|"}));
  // One of the two leaves and the other changes her address once more. She can be found by 208,
  // which the refresh before had to record. Eight less one makes seven.
  server->Run("DELETE FROM shop.anew WHERE id = 207");
  server->Run("UPDATE shop.anew SET email = 'third@home.example' WHERE id = 208");
  EXPECT_THAT(RenewedPeople(), AllOf(testing::SizeIs(7), testing::Contains("third@home.example||1|")));
}

/// He had got nothing.
TEST_F(SqlImport, WhoseMistypedAddressIsCorrectedMayGetTheMessage) {
  // Bob's message went to culb.example, where he couldn't get it, though it counts as sent. When
  // the table corrects the address, his mark has to go, but only after the person has agreed.
  server->Run("CREATE TABLE shop.typos (id INT PRIMARY KEY, email VARCHAR(40), name VARCHAR(40))");
  server->Run("INSERT INTO shop.typos VALUES (1,'ann@club.example','Ann Berg'),(2,'bob@culb.example','Bob Stein'),"
              "(3,'cleo@club.example','Cleo Alt'),(4,'dan@club.example','Dan Neu')");
  TDataList &list = Import("SELECT * FROM typos", 4);
  for (const int row : {0, 1}) session.Campaign.Reached.SetState(list.Get(row), SentState::Sent);
  server->Run("UPDATE shop.typos SET email = 'bob@club.example' WHERE id = 2");
  session.Person.Answer(Modal::Yes);
  // Ann, whose address was right, keeps her mark, while Bob loses his and may be written to. The
  // question shows the new address with the former one in brackets.
  EXPECT_THAT(RenewedPeople(), testing::IsSupersetOf({"ann@club.example||1|", "bob@club.example|||"}));
  EXPECT_THAT(session.Person.Asked.back(), HasSubstr("bob@club.example (bob@culb.example)"));
  // No answer is queued for this refresh: the matter is settled, and the mark doesn't come back.
  EXPECT_THAT(RenewedPeople(), testing::Contains("bob@club.example|||")) << "the next refresh knows it";
}

/// Her daughter has it now.
TEST_F(SqlImport, WhoMovesKeepsTheMessageWhenANamesakeHasHerFormerAddress) {
  // Number 401 changes her address and 405, with the very same name, appears at the former one.
  // Going by address or name, the mark would pass to 405 and 401 would get the message again.
  server->Run("CREATE TABLE shop.families (id INT PRIMARY KEY, email VARCHAR(40), first_name VARCHAR(40), "
              "last_name VARCHAR(40))");
  server->Run("INSERT INTO shop.families VALUES (401,'berta@x.example','Berta','Roig'),(402,'quim@x.example','Quim',"
              "'Roig'),(403,'xenia@x.example','Xenia','Sol'),(404,'jan@x.example','Jan','Sol')");
  TDataList &list = Import("SELECT * FROM families", 4);
  for (const int row : {0, 1}) session.Campaign.Reached.SetState(list.Get(row), SentState::Sent);
  server->Run("UPDATE shop.families SET email = 'new@x.example' WHERE id = 401");
  server->Run("INSERT INTO shop.families VALUES (405,'berta@x.example','Berta','Roig')");
  EXPECT_THAT(RenewedPeople(), testing::Contains("new@x.example||1|"));
}

TEST_F(SqlImport, OfTwoNamesakesTheOneWhoseAddressIsGoneHasMoved) {
  // There is no number, and name and town are the same within each pair. The address that still
  // exists belongs to the one who stayed, so the other one must be who moved.
  server->Run("CREATE TABLE shop.namesakes (email VARCHAR(40), name VARCHAR(40), town VARCHAR(40))");
  server->Run("INSERT INTO shop.namesakes VALUES ('n1@x.example','Niamh','Leeds'),('n2@x.example','Niamh','Leeds'),"
              "('f1@x.example','Fiona','York'),('f2@x.example','Fiona','York'),('dan@x.example','Dan','York')");
  TDataList &list = Import("SELECT * FROM namesakes", 5);
  const int code = list.Fields().FindByCaption("code");
  for (const TRow row : list.Rows()) {
    row.SetField(code, "for " + std::string(row.GetField(list.GetFieldByContent(ContentKind::Email))));
    session.Campaign.Reached.SetState(row, SentState::Sent);
  }
  // Removes f2, one of the two Fionas. Her address changes next like that of n2, and she must not
  // come back as somebody new.
  Delete(list, 3);
  server->Run("UPDATE shop.namesakes SET email = CONCAT('new.', email) WHERE email IN ('n2@x.example','f2@x.example')");
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(), ElementsAre("n1@x.example|for n1@x.example|1|", "new.n2@x.example|for n2@x.example|1|",
                                             "f1@x.example|for f1@x.example|1|", "dan@x.example|for dan@x.example|1|"));
  // Nobody can tell them apart when both have gone, but both had it.
  server->Run("UPDATE shop.namesakes SET email = CONCAT('home.', email) WHERE name = 'Niamh'");
  // Now both former addresses are gone and nothing shows who is who. The typed texts are left out,
  // but the mark is kept for both, since each had got the message.
  EXPECT_THAT(RenewedPeople(), testing::IsSupersetOf({"home.n1@x.example||1|", "home.new.n2@x.example||1|"}));
  // Who was deleted here isn't the one who moves.
  Delete(list, 0);
  // The first Niamh has been deleted here and the second moves. The row at moved@ must be hers,
  // and the deletion must not fall on her instead.
  server->Run("UPDATE shop.namesakes SET email = 'moved@x.example' WHERE email = 'home.new.n2@x.example'");
  EXPECT_THAT(RenewedPeople(), ElementsAre("moved@x.example||1|", "f1@x.example|for f1@x.example|1|",
                                           "dan@x.example|for dan@x.example|1|"));
}

/// Nobody numbers them, and Ann has the desk and the address of Bob now, whose own is Cleo's.
TEST_F(SqlImport, WhoTakesOverAnAddressStaysHimself) {
  // Ann goes to Bob's address and Bob to Cleo's, who leaves. A match by address would turn Ann
  // into Bob; name and town say who is who.
  server->Run("CREATE TABLE shop.desks (email VARCHAR(40), name VARCHAR(40), town VARCHAR(40), points INT)");
  server->Run("INSERT INTO shop.desks VALUES ('ann@x.example','Ann','Leeds',1),('bob@x.example','Bob','York',2),"
              "('cleo@x.example','Cleo','Hull',3),('dan@x.example','Dan','Bath',4)");
  TDataList &list = Import("SELECT * FROM desks", 4);
  for (const int row : {0, 2, 3}) session.Campaign.Reached.SetState(list.Get(row), SentState::Sent);
  // Changes a value in each row, so that no row is simply the same as before. The addresses are
  // then chosen by name in one statement and can't be mistaken for one another halfway.
  server->Run("UPDATE shop.desks SET points = points + 9");
  server->Run(
      "UPDATE shop.desks SET email = CASE name WHEN 'Ann' THEN 'bob@x.example' WHEN 'Bob' THEN 'cleo@x.example' "
      "ELSE email END WHERE name <> 'Cleo'");
  server->Run("DELETE FROM shop.desks WHERE name = 'Cleo'");
  session.Person.Asked.clear();
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(), ElementsAre("bob@x.example||1|", "cleo@x.example||1|", "dan@x.example||1|"));
  const auto names = [](const std::string &address) { return testing::Contains(HasSubstr(address)); };
  EXPECT_THAT(session.Person.Asked, names("1.|\tcleo@x.example"));
  EXPECT_THAT(session.Person.Asked, testing::Not(names("bob@x.example"))) << "Ann has it";

  // A copy of the campaign has reached nobody, and the table alone says who is in it.
  TCampaignDocument copy = session.Campaign.Copy();
  copy.ForgetSending();
  // The marks are gone with ForgetSending; the former keys have to go as well, or the copy would
  // still hold to what happened in the first campaign.
  ForgetFormerKeys(copy.Recipients, copy.Renewed);
  session.Campaign.Open(std::move(copy), false);
  server->Run("DELETE FROM shop.desks WHERE name = 'Ann'");
  // Ann leaves with her row in the table. Bob and Dan remain and are open for a message again, Bob
  // even at cleo@.
  EXPECT_THAT(RenewedPeople(), ElementsAre("cleo@x.example|||", "dan@x.example|||"));
}

TEST_F(SqlImport, WhoMovesAfterAColumnWasDeletedHereStaysHimself) {
  // The table keeps its five columns while the list loses one of them, so a comparison of whole
  // rows would fit nobody. People have to be known by the columns that both still have.
  server->Run("CREATE TABLE shop.movers (email VARCHAR(40), phone VARCHAR(40), first_name VARCHAR(40), "
              "last_name VARCHAR(40), town VARCHAR(40))");
  for (const std::string i : {"1", "2", "3", "4", "5", "6"})
    server->Run("INSERT INTO shop.movers VALUES ('p" + i + "@x.example','0" + i + "','Ann" + i + "','Lee" + i +
                "','York" + i + "')");
  TDataList &list = Import("SELECT * FROM movers", 6);
  for (const TRow row : list.Rows()) {
    row.SetField(list.Fields().FindByCaption("code"), "of " + std::string(row.GetField(0)));
    session.Campaign.Reached.SetState(row, SentState::Sent);
  }
  list.DeleteColumn(list.Fields().FindByCaption("phone"));
  // Row 4 is p5. Its address changes together with that of p2: p2 keeps text and mark, p5 stays
  // away, and p7 is new.
  Delete(list, 4);
  server->Run("UPDATE shop.movers SET email = CONCAT('new.', email) WHERE email IN ('p2@x.example','p5@x.example')");
  server->Run("INSERT INTO shop.movers VALUES ('p7@x.example','07','Ann7','Lee7','York7')");
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(), ElementsAre("p1@x.example|of p1@x.example|1|", "new.p2@x.example|of p2@x.example|1|",
                                             "p3@x.example|of p3@x.example|1|", "p4@x.example|of p4@x.example|1|",
                                             "p6@x.example|of p6@x.example|1|", "p7@x.example|||"));
}

/// Orders change some columns, and nobody knows that "debitor" is a number.
TEST_F(SqlImport, WhoOrdersWithAnotherAddressStaysHimself) {
  // First name and town are the same for all, and last_order and turnover change with an order.
  // What remains equal and differs from person to person is the surname and debitor, from which
  // the refresh has to tell who has moved.
  server->Run("CREATE TABLE shop.debtors (email VARCHAR(40), first_name VARCHAR(40), last_name VARCHAR(40), "
              "town VARCHAR(40), last_order DATE, turnover DECIMAL(10,2), points INT, debitor INT)");
  KeepConnection();
  const auto order = [&](const std::string &columns, const std::string &who) {
    server->Run("UPDATE shop.debtors SET last_order = '2026-12-24', turnover = turnover + 7.5" + columns +
                " WHERE debitor " + who);
  };
  // In the first round points change for three people, in the second for none. Either way the
  // order must not make two people of one.
  for (const bool areSeveral : {true, false}) {
    SCOPED_TRACE(areSeveral);
    server->Run("DELETE FROM shop.debtors");
    for (const std::string i : {"1", "2", "3", "4", "5"})
      server->Run("INSERT INTO shop.debtors VALUES ('c" + i + "@x.example','Marie','Name" + i + "','York','2026-11-0" +
                  i + "',10" + i + ".5,2" + i + ",1000" + i + ")");
    session.Campaign.SetDirty(false);
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith(*imports.Import(Choice("SELECT * FROM debtors", true))), 5);
    TDataList &list = session.Campaign.Recipients;
    const int code = list.InsertColumn(-1, FieldType::Str, ContentKind::None, "code");
    for (const TRow row : list.Rows()) {
      row.SetField(code, "K" + std::string(row.GetField(list.Fields().FindByCaption("debitor"))));
      session.Campaign.Reached.SetState(row, SentState::Sent);
    }
    // Row 3 is 10004. He orders with a new address like 10002, but remains deleted.
    Delete(list, 3); // he has said no
    if (areSeveral) order(", points = points + 1", "= 10001");
    order(areSeveral ? ", points = points + 1, email = CONCAT('new.', email)" : ", email = CONCAT('new.', email)",
          "IN (10002, 10004)");
    // The newcomer has the same day of the last order as those who ordered. A value that several
    // share mustn't make him one of them.
    server->Run("INSERT INTO shop.debtors VALUES ('c6@x.example','Marie','Name6','York','2026-12-24',7.5,1,10006)");
    for (int time = 0; time < 2; ++time)
      EXPECT_THAT(RenewedPeople(), ElementsAre("c1@x.example|K10001|1|", "new.c2@x.example|K10002|1|",
                                               "c3@x.example|K10003|1|", "c5@x.example|K10005|1|", "c6@x.example|||"));
  }
}

/// Nobody knows that "label" is a name, and one of them is corrected.
TEST_F(SqlImport, WhoLivesWhereSomebodyHasLeftIsHimself) {
  // There is neither a number nor a column known as a name. The address decides for Anna: it is
  // unchanged, so the corrected label reaches her row and the mark stays.
  server->Run("CREATE TABLE shop.resellers (email VARCHAR(40), label VARCHAR(40), town VARCHAR(40), area VARCHAR(40))");
  server->Run(
      "INSERT INTO shop.resellers VALUES ('a@x.example','Anna','York','North'),('b@x.example','Bob','Leeds','West'),"
      "('c@x.example','Cleo','Kent','South')");
  TDataList &list = Import("SELECT * FROM resellers", 3);
  for (const TRow row : list.Rows()) session.Campaign.Reached.SetState(row, SentState::Sent);
  server->Run("UPDATE shop.resellers SET label = 'Anne' WHERE label = 'Anna'");
  // Label and address change together, while town and area stay. That is somebody else at the same
  // place, so Hugo has no mark and will get the message.
  server->Run("UPDATE shop.resellers SET label = 'Hugo', email = 'hugo@x.example' WHERE label = 'Bob'");
  EXPECT_THAT(RenewedPeople(), ElementsAre("a@x.example||1|", "hugo@x.example|||", "c@x.example||1|"));
}

TEST_F(SqlImport, WhoComesBackIsKnown) {
  server->Run("CREATE TABLE shop.guests_of (id INT, email VARCHAR(40), name VARCHAR(40), town VARCHAR(40))");
  // Kept as text because the same people return later. Eve and Finn share one address, and Dan is
  // the one who is deleted here.
  const std::string everybody =
      "INSERT INTO shop.guests_of VALUES (1,'ann@x.example','Ann','Lyon'),(2,'bob@x.example','Bob','Lyon'),"
      "(3,'cleo@x.example','Cleo','Lyon'),(4,'dan@x.example','Dan','Lyon'),(5,'pair@x.example','Eve','Lyon'),"
      "(6,'pair@x.example','Finn','Lyon'),(7,'gil@x.example','Gil','Lyon')";
  server->Run(everybody);
  TDataList &list = Import("SELECT * FROM guests_of", 7);
  const int name = list.Fields().FindByCaption("name");
  const int code = list.Fields().FindByCaption("code");
  for (const TRow row : list.Rows()) row.SetField(code, "for " + std::string(row.GetField(name)));
  session.Campaign.Reached.SetState(list.Get(0), SentState::Sent);
  session.Campaign.Reached.SetState(list.Get(6), SentState::Bounced);
  Delete(list, 3);

  // They are away for some time, and others have their numbers then.
  server->Run("DELETE FROM shop.guests_of WHERE id <> 2");
  // Two refreshes pass while the others are away, so what is known of them has to last longer than
  // the step from one renewal to the next.
  for (int time = 0; time < 2; ++time) EXPECT_THAT(RenewedPeople(), ElementsAre("bob@x.example|for Bob||"));
  // Hugo gets number 3 while Cleo is away. He must be new, and Cleo must be herself again
  // afterwards.
  server->Run("INSERT INTO shop.guests_of VALUES (3,'other@x.example','Hugo','Nice')");
  EXPECT_THAT(RenewedPeople(), ElementsAre("bob@x.example|for Bob||", "other@x.example|||"));
  server->Run("DELETE FROM shop.guests_of");
  server->Run(everybody);
  server->Run("UPDATE shop.guests_of SET email = CONCAT('new.', email) WHERE id IN (1,4,7)");
  // Back come Ann, Cleo, Eve, Finn and Gil with their typed texts, Ann also with her mark at a new
  // address. Gil's bounce isn't carried to his.
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(),
                ElementsAre("new.ann@x.example|for Ann|1|", "bob@x.example|for Bob||", "cleo@x.example|for Cleo||",
                            "pair@x.example|for Eve||", "pair@x.example|for Finn||", "new.gil@x.example|for Gil||"))
        << "Dan was deleted here, and Gil's message came back";

  // The program itself takes somebody out: a planned send that knows the addresses alone, or the checks before another.
  EXPECT_THAT(recipients.DropUnnamed({"new.ann@x.example", "bob@x.example", "pair@x.example"}), testing::IsEmpty());
  // Ann, Bob and the two at pair@ are named, so Cleo and Gil have been taken out and four rows are
  // left.
  ASSERT_EQ(list.GetCount(), 4);
  // Starts from the present marks, so that applying the result doesn't lose Ann's. All who haven't
  // been reached are listed for removal, and she alone remains.
  TRecipientPassResult checked{.Reached = session.Campaign.Reached};
  for (const TRow row : list.Rows())
    if (!IsSent(row)) checked.ToDelete.push_back(row.Id());
  ApplyRecipientPass(session.Campaign, checked, true);
  ASSERT_EQ(list.GetCount(), 1);
  server->Run("UPDATE shop.guests_of SET email = CONCAT('home.', email) WHERE id IN (2,3)");
  // Who was taken out by the program comes back with the next refresh, typed text included, even
  // Bob and Cleo at new addresses. Dan, whom a person deleted, doesn't.
  for (int time = 0; time < 2; ++time)
    EXPECT_THAT(RenewedPeople(), ElementsAre("new.ann@x.example|for Ann|1|", "home.bob@x.example|for Bob||",
                                             "home.cleo@x.example|for Cleo||", "pair@x.example|for Eve||",
                                             "pair@x.example|for Finn||", "new.gil@x.example|for Gil||"));
}

TEST_F(SqlImport, ABlocklistIsRenewedOnlyByAWholeAnswer) {
  // The note '||' keeps b@ out through the condition of the request. As b@ doesn't appear in the
  // file, the request has come through whole, with its line breaks and bars.
  server->Run("CREATE TABLE shop.stop (email VARCHAR(40), note VARCHAR(40))");
  server->Run("INSERT INTO shop.stop VALUES ('a@x.example','x'),('b@x.example','||')");
  KeepConnection();
  const std::string path = session.Disk / "Stop.dbe";
  WriteFile(path, "old@x.example\r\n");
  const std::optional<TImportedList> list = imports.Import(Choice("SELECT email\nFROM stop\nWHERE note <> '||'", true));
  ASSERT_TRUE(list);
  imports.SetAutoUpdate(path, list->Refresh);
  // The result is the number of addresses that the table gives, so old@, which stands in the file
  // alone, isn't counted.
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  EXPECT_TRUE(session.Person.Asked.empty()) << "the person has typed it here: " << session.Person.Asked.back();
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("a@x.example"), testing::Not(HasSubstr("b@x"))));

  // Who has left the table leaves the list; who has come there otherwise stays, such as people who unsubscribed.
  server->Run("DELETE FROM shop.stop WHERE email = 'a@x.example'");
  server->Run("INSERT INTO shop.stop VALUES ('c@x.example','')");
  // One address again, now c@. The file is changed and not replaced: a@ came from the table and
  // goes with it, old@ didn't and stays.
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  const std::string renewed = ReadFile(path);
  EXPECT_THAT(renewed, AllOf(HasSubstr("old@x.example"), HasSubstr("c@x.example"), testing::Not(HasSubstr("a@x"))));

  // Nor does the database free somebody who has asked for it too, before it named him or since.
  server->Run("INSERT INTO shop.stop VALUES ('old@x.example','')");
  // Written with a capital, though it is c@, whom the table has named already. From now on he is
  // there for a reason of his own, too, and so is old@, whom the table names only now.
  AddToBlacklist(path, {"C@x.example"});
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 2);
  server->Run("DELETE FROM shop.stop WHERE email <> 'b@x.example'");
  server->Run("INSERT INTO shop.stop VALUES ('d@x.example','')");
  // The table gives d@ alone. Both old@ and c@ have left it, but each was also blocked without it,
  // so neither is freed.
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  const std::string kept = ReadFile(path);
  EXPECT_THAT(kept, AllOf(HasSubstr("old@x.example"), HasSubstr("c@x.example"), HasSubstr("d@x.example")));

  server->Run("DROP TABLE shop.stop");
  // -1 tells a failure from an empty answer, which is 0, and the file must be the same to the last
  // byte.
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), -1);
  EXPECT_EQ(ReadFile(path), kept);
}

/// "@x.example" may be an address that has lost its first half.
TEST_F(SqlImport, ABlocklistTakesAWholeDomainWhenThePersonSaysSo) {
  // A row "@x.example" would block everybody at that domain. That may be meant or be a damaged
  // address, so the program asks and remembers the answer.
  server->Run("CREATE TABLE shop.halved (email VARCHAR(40))");
  server->Run("INSERT INTO shop.halved VALUES ('a@x.example'),('@x.example')");
  KeepConnection();
  const std::string path = session.Disk / "Stop.dbe";
  WriteFile(path, "");
  const std::optional<TImportedList> list = imports.Import(Choice("SELECT email\nFROM halved", true));
  ASSERT_TRUE(list);
  imports.SetAutoUpdate(path, list->Refresh);
  // Renews once with or without a queued answer, checks how many questions came up and returns the
  // number of addresses taken.
  const auto renew = [&](std::optional<int> answer, size_t questions) {
    session.Person.Asked.clear();
    if (answer) session.Person.Answer(*answer);
    const int count = imports.SqlImportUpdate(path, session.Person);
    EXPECT_EQ(session.Person.Asked.size(), questions) << testing::PrintToString(session.Person.Asked);
    return count;
  };
  // Cancel leaves the matter open: a@ counts, the domain is left out, and the next renewal asks
  // again. Yes leaves it out for good, so the third one is silent.
  EXPECT_EQ(renew(Modal::Cancel, 1), 1) << "nobody decides";
  EXPECT_EQ(renew(Modal::Yes, 1), 1) << "left out";
  EXPECT_EQ(renew({}, 0), 1);
  server->Run("INSERT INTO shop.halved VALUES ('*@y.example')");
  // A further domain is a new question. With No it is taken, which makes two, and the answer for
  // x.example still stands.
  EXPECT_EQ(renew(Modal::No, 1), 2);
  EXPECT_EQ(renew({}, 0), 2);
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("*@y.example"), testing::Not(HasSubstr("*@x.example"))));
}

TEST_F(SqlImport, ABlocklistTakesTheColumnThatThePersonHasChosen) {
  // Both columns hold addresses, and the first is the wrong one. Blocking the former addresses
  // would leave the present ones open to messages.
  server->Run("CREATE TABLE shop.said_no (former VARCHAR(40), address VARCHAR(40))");
  server->Run("INSERT INTO shop.said_no VALUES ('a@old.example','a@x.example'),('b@old.example','b@x.example')");
  KeepConnection();
  const std::string path = session.Disk / "Stop.dbe";
  WriteFile(path, "");
  TSqlChoice choice = Choice("SELECT `former`, `address`\nFROM `said_no`;", true);
  choice.Table = "said_no";
  const std::optional<TImportedList> list = imports.Import(choice);
  ASSERT_TRUE(list);
  imports.SetAutoUpdate(path, list->Refresh); // by a program that didn't ask
  // Queues a choice of column, or none at all, and renews. Clearing Asked first lets the checks
  // count the questions of this renewal.
  const auto renew = [&](std::optional<int> column) {
    session.Person.Asked.clear();
    session.Person.AnswerChoice(column);
    return imports.SqlImportUpdate(path, session.Person);
  };
  // Without a choice the renewal fails with -1 and the file stays empty, instead of being filled
  // with addresses from either column.
  EXPECT_EQ(renew(std::nullopt), -1);
  EXPECT_EQ(ReadFile(path), "") << "nobody knows whom it means";
  EXPECT_EQ(renew(1), 2);
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("a@x.example"), testing::Not(HasSubstr("old"))));
  // Asked still has the one question of the renewal before, which shows that the choice was
  // remembered.
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 2);
  EXPECT_EQ(session.Person.Asked.size(), 1u) << "once";

  // The chosen column is gone, so the choice no longer holds. The question names the table, the
  // lost column and the one that has come, and the new choice is remembered in its turn.
  server->Run("ALTER TABLE shop.said_no RENAME COLUMN address TO mailbox");
  server->Run("INSERT INTO shop.said_no VALUES ('c@old.example','c@x.example')");
  EXPECT_EQ(renew(std::nullopt), -1);
  EXPECT_THAT(session.Person.Asked,
              ElementsAre(AllOf(HasSubstr("said_no"), HasSubstr("address"), HasSubstr("mailbox"))));
  EXPECT_EQ(renew(1), 3);
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 3);
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("c@x.example"), testing::Not(HasSubstr("old"))));
}

// No rows can mean that the table was emptied by mistake. So the answer is accepted without a word
// when it was empty before, and asked about when somebody would be freed.
TEST_F(SqlImport, AnEmptyTableIsAnEmptyBlocklistAndAskedAboutOnce) {
  server->Run("CREATE TABLE shop.nobody (email VARCHAR(40))");
  KeepConnection();
  const std::string path = session.Disk / "Nobody.dbe";
  WriteFile(path, "own@x.example\r\n");
  const std::optional<TImportedList> list = imports.Import(Choice("SELECT email FROM nobody", true));
  ASSERT_TRUE(list);
  imports.SetAutoUpdate(path, list->Refresh);
  session.Person.Asked.clear();
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 0);
  EXPECT_TRUE(session.Person.Asked.empty()) << "it was empty before";

  // In each round one person comes in and the table is emptied again. With No that person stays in
  // the file for good, with Yes he is freed; own@, who never came from the table, stays in both
  // cases.
  for (const int answer : {Modal::No, Modal::Yes}) {
    const std::string who = answer == Modal::No ? "kept@x.example" : "gone@x.example";
    server->Run("INSERT INTO shop.nobody VALUES ('" + who + "')");
    EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
    server->Run("DELETE FROM shop.nobody");
    imports.Renewal({path})(); // nobody is there to be asked: everybody stays
    EXPECT_THAT(ReadFile(path), HasSubstr(who));
    session.Person.Answer(answer);
    // Renews twice with one queued answer. The second time nothing may be asked, as the empty
    // table has been dealt with.
    for (int time = 0; time < 2; ++time) EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 0);
    ASSERT_EQ(session.Person.Asked.size(), 1u);
    // The question says how many people it is about, here one.
    EXPECT_THAT(session.Person.Asked.front(), HasSubstr(" 1."));
    session.Person.Asked.clear();
  }
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("own@x.example"), HasSubstr("kept@"), testing::Not(HasSubstr("gone@"))));
}

TEST_F(SqlImport, AnOlderAnswerFreesNobodyWhomANewerOneHasBlocked) {
  /// Another program renews the list between the answer of the server and the change of the file.
  struct TSlowProgram : TScriptedAsk {
    std::function<void()> Meanwhile;
    // The work comes first, so the server has answered when Meanwhile runs, and the caller hasn't
    // gone on yet to change the file. That makes its answer the older of two.
    void RunWithProgress(const std::string &text, bool canStop, const std::function<void(TProgress &)> &work) override {
      TScriptedAsk::RunWithProgress(text, canStop, work);
      if (Meanwhile) Meanwhile();
    }
  } slow;
  server->Run("CREATE TABLE shop.phone (email VARCHAR(40))");
  server->Run("INSERT INTO shop.phone VALUES ('a@x.example')");
  KeepConnection();
  const std::string path = session.Disk / "Phone.dbe";
  WriteFile(path, "");
  imports.SetAutoUpdate(path, imports.Import(Choice("SELECT email FROM phone", true))->Refresh);
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  // Another renewal blocks b@ in between. The waiting one knows only a@ and must not take b@ for
  // somebody who has left the table.
  slow.Meanwhile = [&] {
    server->Run("INSERT INTO shop.phone VALUES ('b@x.example')");
    imports.Renewal({path})();
  };
  imports.SqlImportUpdate(path, slow);
  EXPECT_THAT(ReadFile(path), AllOf(HasSubstr("a@x.example"), HasSubstr("b@x.example")));
  // Now b@ has really left, and a renewal that begins afterwards does free him.
  server->Run("DELETE FROM shop.phone WHERE email = 'b@x.example'");
  const int64_t written = FileTime(path);
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  EXPECT_THAT(ReadFile(path), testing::Not(HasSubstr("b@x.example")));
  const int64_t renewed = FileTime(path);
  EXPECT_NE(renewed, written);
  EXPECT_EQ(imports.SqlImportUpdate(path, session.Person), 1);
  // The same answer once more leaves the file untouched, time included.
  EXPECT_EQ(FileTime(path), renewed) << "nobody has to read it again";
}

TEST_F(SqlImport, ARequestOfSomebodyElseIsShownFirst) {
  Open("Email\r\na@x.example\r\n");
  KeepConnection();
  // Puts the request straight into the campaign without an import, so nobody here has typed it or
  // agreed to it.
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.AutoUpdate = {
        {.List = "Recipients.txt", .Connection = "shop", .Table = "t", .Request = "SELECT 1 FROM secret"}};
  });
  // After No nothing is fetched. The question must have shown the request word for word.
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(imports.UpdateRecipients());
  EXPECT_THAT(session.Person.Asked.back(), HasSubstr("SELECT 1 FROM secret"));

  // 70 line breaks, a zero-width space, a no-break space, 500 blanks and a mark that reverses the
  // direction of writing stand before FROM. Shown as they are, they would push the rest of the
  // request out of the window.
  const std::string hidden =
      "SELECT email" + std::string(70, '\n') + "\u200B\n \u00A0\n" + std::string(500, ' ') + "\u202EFROM a || b";
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(MayRun(session.Folders.ApplicationData(), {.Connection = "shop", .Table = "t", .Request = hidden},
                      session.Person));
  // All of that shrinks to one line break, which these messages write as a bar. The bars of the
  // request itself become &#124;, so that they can't be taken for line breaks.
  EXPECT_THAT(session.Person.Asked.back(), testing::EndsWith("||SELECT email|FROM a &#124;&#124; b"))
      << "its end is in sight";
}

TEST_F(SqlImport, ConnectionsKeepTheirPasswordsSecret) {
  const std::string data = session.Folders.ApplicationData();
  TSqlConnections connections(data);
  connections.Put(server->Settings());
  connections.Save();
  // Names are compared without regard to case, so "SHOP" is taken by "shop", and a blank isn't a
  // name.
  EXPECT_FALSE(connections.IsFreeName("SHOP"));
  EXPECT_FALSE(connections.IsFreeName(" "));
  EXPECT_THAT(ReadFile(data + "Options.Ini"), testing::Not(HasSubstr("a'b")));
  // The owner may read and write the file, and nobody else may do either.
  EXPECT_EQ(std::filesystem::status(data + "Options.Ini").permissions(), std::filesystem::perms(0600));
  // A second object has only the file to go by, so this checks that the password comes back from
  // it whole.
  const TSqlConnections again(data);
  ASSERT_TRUE(again.Find("sHOP"));
  EXPECT_EQ(again.Find("shop")->Password, TDatabaseServer::Password);
}

/// The rows of the list into the columns of their names.
TSqlExportResult Export(TSqlConnection &connection, const std::string &table, const TDataList &list) {
  std::vector<TSqlField> fields;
  for (const TSqlConnection::TColumn &column : DescribeTable(connection, table))
    if (const int field = list.Fields().FindByCaption(column.Name); field >= 0) fields.push_back({column, field});
  return ExportRows(connection, table, fields, list);
}

// First 100 new rows, then the same with one more, then a second row with a key that is taken. The
// name of the table and the values hold all kinds of quotes.
TEST_F(SqlImport, ANewTableIsFilledAndThenRenewed) {
  std::string text = "Email;Nom;Note\n";
  // The notes grow from nothing to 198 letters, so that rows of one block differ in length.
  for (int i = 0; i < 100; ++i)
    text += std::to_string(i) + "@x.example;O'Neil \"X\" `y` 😀 Ω;" + std::string(i * 2, 'n') + "\n";
  TDataList list;
  list.LoadFromText(text, {.Separator = ';'});
  TSqlConnection connection(server->Settings());
  CreateNewTable(connection, "new `one`", list, {0, 1, 2});
  TSqlExportResult result = Export(connection, "new `one`", list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(100, 0, 0));
  // Adds the column Nom a second time. As the name is taken, it becomes "Nom (1)", and the rows
  // below are still matched by Email.
  AddColumns(connection, "new `one`", list, {1});
  EXPECT_THAT(ListColumns(connection, "new `one`"), ElementsAre("Email", "Nom", "Note", "Nom (1)"));
  list.AddLine("new@x.example;Zoé;");
  result = Export(connection, "new `one`", list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(1, 0, 100));
  EXPECT_EQ(connection.Rows("SELECT Nom, LENGTH(Note) FROM `new ``one``` WHERE Email = '99@x.example'"),
            (std::vector<std::vector<std::string>>{{"O'Neil \"X\" `y` 😀 Ω", "198"}}));
  // Two rows with the key 99@ can't both be written. One is refused and the other 101 of 102 are
  // updated.
  list.AddLine("99@x.example;Berg;"); // a couple
  result = Export(connection, "new `one`", list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(0, 1, 101)) << result.Refusal;
}

TEST_F(SqlImport, ATableIsUnchangedAfterItsOwnRows) {
  // Writing a list back must not change what the list can't show: the column kept, which isn't
  // read, and the line break and final blank of a note. Each counts as updated all the same.
  server->Run(
      "CREATE TABLE shop.kinds (id INT PRIMARY KEY, born DATE, seen DATETIME, sum DECIMAL(10,2), active BIT(1), "
      "flag TINYINT, kept VARCHAR(10), note TEXT NOT NULL, CHECK (flag < 5))");
  server->Run("INSERT INTO shop.kinds VALUES (1,'1980-02-01','2011-03-13 14:10:05',-1234.5,1,1,'x','two\\nlines '),"
              "(2,NULL,NULL,NULL,0,NULL,'y','')");
  TSqlConnection connection(server->Settings());
  // HEX shows the note byte by byte; read as plain text, the line break would come as a blank and
  // its loss wouldn't be seen.
  const std::string request = "SELECT id, born, seen, sum, active, flag, note FROM kinds",
                    whole = "SELECT *, HEX(note) FROM kinds";
  TDataList list = ReadSqlList(Choice(request), nullptr).List;
  const std::vector<std::string> before = Lines(ReadSqlList(Choice(whole), nullptr).List);
  EXPECT_EQ(Export(connection, "kinds", list).Updated, 2);
  EXPECT_EQ(Lines(ReadSqlList(Choice(whole), nullptr).List), before);

  // Field 5 is flag, which goes from 1 to 2. The 3 is refused because 9 breaks the rule flag < 5,
  // and 4 comes twice: it is added with flag 4 and then updated to 3. That makes one added, one
  // error and three updated.
  list.Get(0).SetField(5, "2"); // the text beside it keeps its line break
  list.AddLine("3\t\t\t\t\t9"); // refused
  list.AddLine("4\t\t\t\t\t4");
  list.AddLine("4\t\t\t\t\t3"); // once more
  const TSqlExportResult result = Export(connection, "kinds", list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(1, 1, 3));
  EXPECT_THAT(result.Refusal, HasSubstr("kinds"));
  list.Clear();
  // 3000 refused rows must all be counted and leave nothing behind, however many are sent at a
  // time.
  for (int i = 10; i < 3010; ++i) list.AddLine(std::to_string(i) + "\t\t\t\t\t9");
  EXPECT_EQ(Export(connection, "kinds", list).Errors, 3000);
  // The note still has 10 bytes: three letters, the line break, five letters and the blank. Number
  // 4 got no note and has an empty one, as NULL isn't allowed there.
  EXPECT_EQ(connection.Rows("SELECT id, flag, LENGTH(note) FROM kinds"),
            (std::vector<std::vector<std::string>>{{"1", "2", "10"}, {"2", "", "0"}, {"4", "3", "0"}}));
}

// The list is read in one language and written while the program speaks another. "1.500" is one
// and a half in English and fifteen hundred in German, so the values that the table has already
// must show how the list means them.
TEST_F(SqlImport, DatesAndNumbersGoBackAsTheyCameInAnotherLanguage) {
  server->Run("CREATE TABLE shop.measured (email VARCHAR(40) PRIMARY KEY, born DATE, kilos DECIMAL(10,3))");
  server->Run("INSERT INTO shop.measured VALUES ('a@x.example','2015-03-04',1.500),('b@x.example','2016-05-06',2.250)");
  TSqlConnection connection(server->Settings());
  const auto table = [&] {
    return connection.Rows("SELECT email, CAST(born AS CHAR), CAST(kilos AS CHAR) FROM measured");
  };
  const std::vector<std::vector<std::string>> before = table();
  // Lives beyond the loop: the last round leaves it in the American form for the check after it.
  TDataList list;
  for (const auto &[in, out] : {std::pair("de", "us"), {"fr", "us"}, {"us", "de"}}) {
    SetLanguage(in);
    list = ReadSqlList(Choice("SELECT * FROM measured"), nullptr).List;
    SetLanguage(out);
    ASSERT_TRUE(LoadLanguage());
    const TSqlExportResult result = Export(connection, "measured", list);
    EXPECT_EQ(result.Updated, 2) << result.Refusal;
    EXPECT_EQ(result.Guessed, "");
    // The table is compared as text, so a day and month changed round or a factor of a thousand
    // would show.
    EXPECT_EQ(table(), before) << in << " " << out;
  }
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  // With the table empty, "3/04/2015" and "1.500" can be read in two ways. They are still taken,
  // but Guessed says how, one line for each column.
  server->Run("DELETE FROM shop.measured"); // nothing shows how they are meant
  EXPECT_EQ(Export(connection, "measured", list).Guessed,
            "born: \"3/04/2015\" was read as Wednesday, March 4, 2015.\nkilos: \"1.500\" was read as 1.5.");
}

TEST(SqlTables, TheAddressFindsItsColumnInEachLanguage) {
  // The table calls it email, the list by a word of the person's language. The pair {0, 1} joins
  // them by content, {1, 0} joins id with id, and exchanging the two lists must give the same
  // pairs.
  for (const char *address : {"Adresse e-mail", "Email", "E-Mail", "Correo"}) {
    TDataList list;
    list.InsertColumn(-1, FieldType::Str, ContentKind::None, "id");
    AddContent(list, ContentKind::Email, address);
    const TDataList table = ListOfColumns({"email", "id"});
    EXPECT_EQ(TColumnPairs(table, list).Pairs(), (std::vector<TColumnPairs::TPair>{{0, 1}, {1, 0}})) << address;
    EXPECT_EQ(TColumnPairs(list, table).Pairs(), (std::vector<TColumnPairs::TPair>{{0, 1}, {1, 0}})) << address;
  }
}

TEST_F(SqlImport, NewPeopleComeIntoATableThatNumbersItsRows) {
  // Three of the four rows have no number yet. The list repeats both addresses with other names,
  // and these are people of their own, not repetitions.
  server->Run("CREATE TABLE shop.numbered (id INT AUTO_INCREMENT PRIMARY KEY, email VARCHAR(40), name VARCHAR(40))");
  server->Run("INSERT INTO shop.numbered VALUES (7,'a@x.example','Ann')");
  TSqlConnection connection(server->Settings());
  TDataList list;
  list.LoadFromText(
      "id;Email;name\n7;a@x.example;Anna\n;b@x.example;Bob\n;a@x.example;Child of Ann\n;b@x.example;Ben\n",
      {.Separator = ';', .Header = HeaderLine::Present});
  const auto table = [&] { return connection.Rows("SELECT id, email, name FROM numbered ORDER BY id"); };
  // Number 7 is updated and the others are added as 8, 9 and 10 in the order of the list.
  EXPECT_EQ(Export(connection, "numbered", list).Added, 3);
  const std::vector<std::vector<std::string>> written = {{"7", "a@x.example", "Anna"},
                                                         {"8", "b@x.example", "Bob"},
                                                         {"9", "a@x.example", "Child of Ann"},
                                                         {"10", "b@x.example", "Ben"}};
  EXPECT_EQ(table(), written);
  // The list still doesn't know the new numbers, so its rows have to be found by their other
  // values. Otherwise this would add them a second time.
  EXPECT_EQ(Export(connection, "numbered", list).Updated, 4) << "nobody comes in twice";
  EXPECT_EQ(table(), written);
  std::vector<TSqlField> fields; // a list that knows no numbers at all
  // -1 says that no field of the list belongs to id. The server then numbers Neo itself, and the
  // four others are found without it.
  for (const TSqlConnection::TColumn &column : DescribeTable(connection, "numbered"))
    fields.push_back({column, column.Name == "id" ? -1 : list.Fields().FindByCaption(column.Name)});
  list.AddLine(";new@x.example;Neo");
  const TSqlExportResult result = ExportRows(connection, "numbered", fields, list);
  EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(1, 0, 4)) << result.Refusal;
}

TEST_F(SqlImport, OneRefusedRowLeavesTheOthersAndIsNamed) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  // Runs with and without a primary key, as refused rows must be named and left out in both cases.
  for (const char *key : {"", " PRIMARY KEY"}) {
    SCOPED_TRACE(key);
    server->Run("DROP TABLE IF EXISTS shop.orders");
    server->Run("CREATE TABLE shop.orders (email VARCHAR(40)" + std::string(key) +
                ", total DECIMAL(10,2), pieces INT, since DATE, size ENUM('S','M'))");
    std::string text = "email;total;pieces;since;size\n";
    // Rows 3 to 5 are unusual but readable: 1,000.25, a dollar sign, 15% as 0.15, and dates with a
    // time or with dots. Rows 6 to 9 have half a piece, an unknown size, a word for a number and a
    // thirteenth month.
    for (int i = 0; i < 30; ++i)
      text += "p" + std::to_string(i) + "@x.example;" +
              (i == 3   ? "1,000.25;7;3/13/2011 2:10 PM;S"
               : i == 4 ? "$1.50;7;13.03.2011;M"
               : i == 5 ? "15%;7;;S"
               : i == 6 ? "2;1.5;;S"
               : i == 7 ? "2;7;;XXL"
               : i == 8 ? "two;7;;S"
               : i == 9 ? "2;7;13/13/2011;S"
                        : "2;7;3/14/2011;S") +
              "\n";
    TDataList list;
    list.LoadFromText(text, {.Separator = ';'});
    TSqlConnection connection(server->Settings());
    const TSqlExportResult result = Export(connection, "orders", list);
    EXPECT_THAT(std::vector({result.Added, result.Errors, result.Updated}), ElementsAre(26, 4, 0)) << result.Refusal;
    // Three line breaks between four lines, one for each refused row.
    EXPECT_EQ(std::ranges::count(result.Refusal, '\n'), 3);
    // Each line begins with the address, so the person can find the row, and then names the
    // column. Row 7 is refused by the server itself, the others have a value that doesn't fit the
    // column.
    for (const char *line : {"p6@x.example: pieces", "p7@x.example: Data truncated for column 'size'",
                             "p8@x.example: total: \"two\"", "p9@x.example: since: \"13/13/2011\""})
      EXPECT_THAT(result.Refusal, HasSubstr(line));
    EXPECT_EQ(connection.Rows("SELECT COUNT(*) FROM orders")[0][0], "26");
    EXPECT_EQ(connection.Rows("SELECT total, since FROM orders WHERE email IN ('p3@x.example', 'p4@x.example', "
                              "'p5@x.example') ORDER BY email"),
              (std::vector<std::vector<std::string>>{{"1000.25", "3/13/2011"}, {"1.50", "3/13/2011"}, {"0.15", ""}}));
    if (!*key) continue;
    // Now p7 has a valid size and is added, while p12 gets an invalid one. Rows 6, 8 and 9 are as
    // wrong as before, so with p12 there are 4 errors, and 30 - 4 - 1 = 25 are updated.
    for (const TRow row : list.Rows()) row.SetField(4, row.GetField(0) == "p12@x.example" ? "XXL" : "M");
    const TSqlExportResult again = Export(connection, "orders", list);
    EXPECT_THAT(std::vector({again.Added, again.Errors, again.Updated}), ElementsAre(1, 4, 25)) << again.Refusal;
    // 27 rows are in the table now. All have M but p12, who keeps the S from before his refusal.
    EXPECT_EQ(connection.Rows("SELECT COUNT(*) FROM orders WHERE size = 'M'")[0][0], "26");
  }
}

TEST_F(SqlImport, NamesOfOnlineFormsBecomeColumns) {
  // The question has 75 characters, more than the 64 that MariaDB allows for the name of a column,
  // and it ends with a blank.
  const std::string question = "Wie haben Sie von unserem Geschäft in der Königsstraße erfahren, und wann? ";
  TDataList list;
  for (const std::string &name : {std::string("Email"), question, question + "(other)", std::string("Town ")})
    AddContent(list, name == "Email" ? ContentKind::Email : ContentKind::None, name);
  list.AddLine("a@x.example\tone\ttwo\tthree");
  TSqlConnection connection(server->Settings());
  CreateNewTable(connection, "answers", list, {0, 1, 2, 3});
  const std::vector<std::string> names = ListColumns(connection, "answers");
  ASSERT_EQ(names.size(), 4u);
  EXPECT_EQ(names[1], ColumnNameFor(SqlKind::MySql, question));
  // Cut to the allowed length, the question and its "(other)" would be the same, so the second
  // gets a number, and the name leaves room for it.
  EXPECT_THAT(names[2], testing::EndsWith(" (1)"));
  // MariaDB allows no blank at the end of a column's name.
  EXPECT_EQ(names[3], "Town");
}

// Patience is for silence, not for the whole time: a slow server that keeps answering may take
// longer than three seconds. One that falls silent is given up, and what was under way then must
// not be written later.
TEST_F(SqlImport, ASlowLineIsNoDeadServerAndADeadOneGetsNothingMore) {
  constexpr auto patience = std::chrono::seconds(3);
  const auto list = std::make_shared<TDataList>();
  list->LoadFromText("email;note", {.Separator = ';', .Header = HeaderLine::Present});
  // Each row has 80 letters and an address, so 4000 rows are well over 320,000 bytes. At 60,000 a
  // second that takes more than five seconds, longer than the patience.
  for (int i = 0; i < 4000; ++i) list->AddLine("p" + std::to_string(i) + "@x.example;" + std::string(80, 'x'));
  for (const bool fallsSilent : {false, true}) {
    SCOPED_TRACE(fallsSilent);
    server->Run("DROP TABLE IF EXISTS shop.slow");
    server->Run("CREATE TABLE shop.slow (email VARCHAR(40), note VARCHAR(100))");
    // Goes to the server directly and not through the slow line, so it sees what is really
    // committed.
    const auto count = [&] { return TSqlConnection(server->Settings()).Rows("SELECT COUNT(*) FROM slow")[0][0]; };
    TSlowLine line(server->Port, 60'000);
    TSqlSettings settings = server->Settings();
    settings.Server = "127.0.0.1:" + std::to_string(line.Port);
    const auto result = std::make_shared<TSqlExportResult>();
    // Captures by value, and list and result are shared pointers: work that goes on after
    // TalkToServer has given up still finds what it uses.
    const auto work = [=](TSqlTalk &talk) {
      TSqlConnection &connection = talk.Connect(settings);
      *result = Export(connection, "slow", *list);
    };
    constexpr ssize_t halfOfTheFourth = 45'000; // rows are on their way, and their commit isn't
    // Waits until enough bytes have passed and then silences the line in the second round. It is
    // declared after the line, so it is stopped and joined before the line ends.
    std::jthread silence([&](const std::stop_token &over) {
      while (!over.stop_requested() && line.Carried < halfOfTheFourth)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      line.IsSilent = fallsSilent;
    });
    const auto begin = std::chrono::steady_clock::now();
    if (fallsSilent) EXPECT_THROW(TalkToServer(work, nullptr, patience), ETovarelle);
    else TalkToServer(work, nullptr, patience);
    EXPECT_EQ(result->Refusal, "");
    const auto time = std::chrono::steady_clock::now() - begin;
    EXPECT_GT(time, patience);
    if (!fallsSilent) {
      EXPECT_EQ(count(), "4000");
      continue;
    }
    // Giving up has to follow the patience within reasonable time, not the far longer limits of a
    // network.
    EXPECT_LT(time, std::chrono::seconds(15));
    // Some blocks may have been committed before the silence, but not all 4000 rows.
    const std::string written = count();
    EXPECT_NE(written, "4000");
    // The line delivers what was sent in the meantime. If a commit were among it, more rows would
    // appear now, and a second attempt would add them again.
    line.IsSilent = false;
    std::this_thread::sleep_for(std::chrono::seconds(3));
    EXPECT_EQ(count(), written) << "who tries again would have people twice";
  }
}

TEST_F(SqlImport, ChangedTextsKeepTheirLineBreaks) {
  // The list shows a note in one line, so a changed text comes back without its line breaks. Where
  // the words around a break are still there, the break has to return.
  server->Run("CREATE TABLE shop.letters (id INT PRIMARY KEY, note TEXT, town VARCHAR(20))");
  server->Run("INSERT INTO shop.letters VALUES (1,'Tür "
              "3\\r\\nHof\\n\\nKöln','x'),(2,'a\\nb','x'),(3,'a\\nb','x'),(4,'a b','x')");
  TSqlConnection connection(server->Settings());
  TDataList list = ReadSqlList(Choice("SELECT id, note, town FROM letters"), nullptr).List;
  // The pair \r\n shows as one blank and \n\n as two, which explains the double blank before Köln.
  ASSERT_EQ(list.Get(0).GetField(1), "Tür 3 Hof  Köln");
  // Hof becomes Garten between two breaks, and both stay. In the second note the break between a
  // and b stays and c follows with a blank. In the third the break goes along with a. The fourth
  // had a real blank, which must not become a break.
  list.Get(0).SetField(1, "Tür 3 Garten  Köln");
  list.Get(1).SetField(1, "a b c");
  list.Get(2).SetField(1, "b");
  list.Get(3).SetField(1, "a b c");
  EXPECT_EQ(Export(connection, "letters", list).Updated, 4);
  EXPECT_EQ(connection.Rows("SELECT note FROM letters ORDER BY id"),
            (std::vector<std::vector<std::string>>{{"Tür 3\r\nGarten\n\nKöln"}, {"a\nb c"}, {"b"}, {"a b c"}}));
}

} // namespace

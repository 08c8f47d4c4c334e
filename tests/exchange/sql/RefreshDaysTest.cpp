// Days of a campaign whose people come from two tables of a shop. Everybody changes them, colleagues of other languages open
// the campaign, and before each send every mail equals what the server itself makes of its tables, or nothing leaves.
//
// More of them:  DAYS=500 SEED=7 build/tests/refresh_test
#include "exchange/PersonalMessage.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/SqlConnections.h"
#include "exchange/sql/SqlImport.h"
#include "recipients/OpenCampaign.h"
#include "recipients/Placeholders.h"
#include "session/Session.h"
#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <map>
#include <random>
#include <set>

namespace {

using TMails = std::multiset<std::string>;

/// What is only in one of them.
std::string Differences(const TMails &sent, const TMails &expected) {
  std::string text;
  const auto tell = [&](const char *what, const TMails &a, const TMails &b) {
    TMails only;
    std::ranges::set_difference(a, b, std::inserter(only, only.end()));
    for (const std::string &mail : only) text += what + mail + "\n";
  };
  tell("sent      ", sent, expected);
  tell("not sent  ", expected, sent);
  return text;
}

/// Someone who says yes or no, and remembers what was asked.
struct TColleague : TScriptedAsk {
  int Says = Modal::Yes;
  TAnswer Ask(const TQuestion &question) override {
    Asked.push_back(question.text);
    return {.button = question.buttons == Buttons::Ok ? Modal::Ok : Says};
  }
  /// Where several kinds of databases can be reached, a person may be asked for that of a colleague's list.
  std::optional<int> AskChoice(const TChoiceQuestion &question) override {
    Asked.push_back(question.text);
    const auto mysql = std::ranges::find(question.choices, "MySQL");
    return mysql == question.choices.end() ? std::nullopt
                                           : std::optional(static_cast<int>(mysql - question.choices.begin()));
  }
};

struct TComputerParts {
  TTemporaryFolder Disk;
  TSettings Stored{Disk / "settings.ini"};
  TColleague Person;
  TComputerParts() { Stored.Write("\\Paths", "AppData", Disk / "data/"); }
};
struct TComputer : TComputerParts, TSession {
  TComputer() : TSession(Stored, Person) { People.Dialogs = &Dialogs; }
  TScriptedRecipientDialogs Dialogs;
  TRecipients People{Campaign, Person};
  TSqlImports Imports{*this, People};

  void Connect(const TSqlSettings &settings) {
    TSqlConnections connections(Folders.ApplicationData());
    connections.Put(settings);
    connections.Save();
  }
  void Open(const std::string &folder) {
    TCampaignDocument document;
    document.Load(folder);
    PrepareRecipients(document);
    Campaign.Open(std::move(document), false);
  }
  void Close() {
    ASSERT_TRUE(Campaign.Save(Campaign.Folder, Person));
    Campaign.SetDirty(false);
  }
  static constexpr const char *Sent = " (has it)";
  TMails Mails() {
    TMails mails;
    const int email = Campaign.Recipients.GetFieldByContent(ContentKind::Email);
    for (const TRow row : Campaign.Recipients.Rows())
      mails.insert(std::string(row.GetField(email)) + ": " + Trim(TPersonalMessage(*this, row).Text()) +
                   (IsSent(row) ? Sent : ""));
    return mails;
  }
};

class RefreshDays : public testing::Test {
protected:
  // What happens to the shop

  int Chance(int count) { return std::uniform_int_distribution<>(0, count - 1)(random); }
  static std::string Quoted(const std::string &text) { return "'" + text + "'"; }
  std::string Name() {
    constexpr const char *names[] = {"Ursula", "Zoë", "O\\'Neil", "Łukasz", "\"Bob\"", "Renée"};
    return fmt::format("{} {}", names[Chance(6)], ++number);
  }
  void NewCustomer(const std::string &email) {
    server.Run(fmt::format(
        "INSERT INTO shop.customers (email, name, product, vip, since, total, voucher) VALUES ('{}', '{}', {}, {}, "
        "'20{:02}-{:02}-{:02}', {}.{}, {})",
        email, Name(), 1 + Chance(5), Chance(2), Chance(26), 1 + Chance(12), 1 + Chance(28), Chance(2000),
        10 + Chance(90), vouchersHaveCome && Chance(2) ? "'V" + std::to_string(number) + "'" : "NULL"));
  }
  /// No slip of typing leads from one to another.
  std::string NewAddress() { return fmt::format("p{0}-{0}-{0}@x.example", ++number); }
  std::string AnyOf(const char *table) {
    const auto rows = sql.Rows(fmt::format(
        "SELECT email FROM {} WHERE email <> '' GROUP BY email HAVING COUNT(*) = 1 ORDER BY RAND({}) LIMIT 1", table,
        Chance(1'000'000)));
    return rows.empty() ? "" : rows[0][0];
  }
  void ChangeShop() {
    switch (Chance(15)) {
    case 0: NewCustomer(NewAddress()); break;
    case 1: NewCustomer(""); break;
    case 2: { // two children of one mother
      const std::string mother = NewAddress();
      NewCustomer(mother), NewCustomer(mother);
      break;
    }
    case 3: server.Run("DELETE FROM shop.customers WHERE email = " + Quoted(AnyOf("customers")) + " AND id > 8"); break;
    case 4:
      server.Run(fmt::format(
          "UPDATE shop.customers SET name = CONCAT(SUBSTRING_INDEX(name, ' ', 1), ' {}') WHERE email = '{}'", ++number,
          AnyOf("customers")));
      break;
    case 5:
      server.Run(
          fmt::format("UPDATE shop.customers SET vip = 1 - vip, total = total + 1.5, product = {} WHERE email = '{}'",
                      1 + Chance(5), AnyOf("customers")));
      break;
    case 6:
      server.Run(fmt::format("UPDATE shop.products SET name = 'Ware {}' WHERE id = {}", ++number, 1 + Chance(5)));
      break;
    case 7:
      server.Run(fmt::format("INSERT INTO shop.members (email, name, {}) VALUES ('{}', '{}', 'Gift {}')", gift,
                             NewAddress(), Name(), number));
      break;
    case 8: { // becomes a member
      const std::string who = AnyOf("customers");
      if (moved.contains(who)) break; // nobody could know him there
      server.Run("DELETE FROM shop.members WHERE email = " + Quoted(who));
      server.Run(fmt::format("INSERT INTO shop.members (email, name, {}) SELECT email, name, 'Moved' FROM "
                             "shop.customers WHERE email = '{}' AND id > 8",
                             gift, who));
      server.Run("DELETE FROM shop.customers WHERE email = " + Quoted(who) + " AND id > 8");
      break;
    }
    case 9: // who had quite another name would be somebody else: only the address knows these people
      server.Run(fmt::format("UPDATE shop.members SET {0} = 'Gift {1}', name = CONCAT(SUBSTRING_INDEX(name, ' ', 1), ' "
                             "{1}') WHERE email = '{2}'",
                             gift, ++number, AnyOf("members")));
      break;
    case 10:
      server.Run("DELETE FROM shop.members WHERE email = " + Quoted(AnyOf("members")) +
                 " AND email <> 'first@x.example'");
      break;
    case 11: Move("customers", AnyOf("customers")); break;
    case 12: { // is away for some time
      const std::string who = " FROM shop.customers WHERE email = " + Quoted(AnyOf("customers")) + " AND id > 8";
      server.Run("INSERT INTO shop.away SELECT *" + who);
      server.Run("DELETE" + who);
      break;
    }
    case 13:
      if (Chance(2)) Move("away", AnyOf("away"));
      server.Run("INSERT INTO shop.customers SELECT * FROM shop.away");
      server.Run("DELETE FROM shop.away");
      break;
    default:
      vouchersHaveCome = true;
      server.Run(
          fmt::format("UPDATE shop.customers SET voucher = 'V{}' WHERE email = '{}'", ++number, AnyOf("customers")));
    }
  }
  void Move(const char *table, const std::string &former) {
    if (former.empty()) return;
    const std::string address = NewAddress();
    moved.insert(address);
    server.Run(fmt::format("UPDATE shop.{} SET email = '{}' WHERE email = '{}'", table, address, former));
    for (std::set<std::string> *people : {&deleted, &reached})
      if (people->contains(former)) people->insert(address);
    const auto before = seats;
    for (const auto &[who, seat] : before)
      if (who == former || who.starts_with(former + "|")) seats[address + who.substr(former.size())] = seat;
  }
  /// Its request takes all columns that the table has.
  void ChangeColumnsOfMembers() {
    if (const int what = Chance(3); what == 0) {
      const std::string other = gift == "gift" ? "present" : "gift";
      server.Run(fmt::format("ALTER TABLE shop.members RENAME COLUMN {} TO {}", gift, other));
      gift = other;
    } else if (hasNote) {
      server.Run("ALTER TABLE shop.members DROP COLUMN note");
      hasNote = false;
    } else {
      server.Run(fmt::format("ALTER TABLE shop.members ADD COLUMN note VARCHAR(20) DEFAULT 'no' {}",
                             what == 1 ? "FIRST" : ""));
      hasNote = true;
    }
  }

  void MakeShop() {
    for (const char *database : {"shop", "other"}) {
      if (std::string(database) == "other") {
        server.Run("CREATE DATABASE other CHARACTER SET utf8mb4");
        server.Run("GRANT ALL ON other.* TO 'owner'@'%'");
      }
      const std::string tables = std::string(database) + ".";
      server.Run("CREATE TABLE " + tables + "products (id INT PRIMARY KEY, name VARCHAR(40))");
      server.Run("INSERT INTO " + tables +
                 "products VALUES (1,'Kaffeemaschine'),(2,'Été'),(3,'Öl'),(4,'Tee'),(5,'Brot')");
      server.Run("CREATE TABLE " + tables +
                 "customers (id INT AUTO_INCREMENT PRIMARY KEY, email VARCHAR(40), "
                 "name VARCHAR(40), product INT, vip BIT(1), since DATE, total DECIMAL(10,2), voucher VARCHAR(20))");
      server.Run("CREATE TABLE " + tables + "members (email VARCHAR(40), name VARCHAR(40), gift VARCHAR(20))");
      server.Run("INSERT INTO " + tables + "members VALUES ('first@x.example','First','Mug')");
    }
    server.Run("CREATE TABLE shop.away LIKE shop.customers");
    server.Run("INSERT INTO other.customers VALUES (1,'stranger@x.example','Stranger',1,0,'2001-01-01',1,'')");
    for (int i = 0; i < 12; ++i) NewCustomer(NewAddress());
  }

  /// French people make the campaign. Vouchers are still to come.
  void Begin(TComputer &computer, const std::string &folder) {
    SetLanguage("fr");
    ASSERT_TRUE(LoadLanguage());
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = folder;
    document.SaveNew();
    computer.Open(folder);
    const auto import = [&](const char *table, const char *request) {
      return *computer.Imports.Import(
          {.Connection = server.Settings(), .Table = table, .Request = request, .Refresh = true});
    };
    ASSERT_GT(
        computer.People.ReplaceWith(import("customers", "SELECT c.email, c.name, p.name, c.vip, c.since, c.total, "
                                                        "c.voucher, c.id\nFROM customers c JOIN products p ON p.id = "
                                                        "c.product")),
        0);
    computer.Dialogs.pair = [](TColumnPairs &pairs) { return pairs.AddAllCols(), true; };
    ASSERT_EQ(computer.People.Complete(import("members", "SELECT * FROM members")), 1);
    computer.Campaign.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::None, "seat");
    computer.Campaign.Content.SetText("{name} / {name_0} / {vip} / {since} / {total} / {voucher} / {gift} / {seat}");
    EXPECT_EQ(Differences(computer.Mails(), Expected()), "");
    ASSERT_NO_FATAL_FAILURE(computer.Close());
  }

  /// What people do with the list between two sends.
  void WorkOnList(TComputer &computer) {
    TDataList &list = computer.Campaign.Recipients;
    const int email = list.GetFieldByContent(ContentKind::Email), seat = list.Fields().FindByCaption("seat"),
              name = list.Fields().FindByCaption("name");
    const TRow row = list.Get(Chance(list.GetCount()));
    const std::string address(row.GetField(email)), text = "S" + std::to_string(++number);
    const auto hasAddress = [&](const TRow &other) { return other.GetField(email) == address; };
    int copies = 0;
    for (const TRow other : list.Rows()) copies += hasAddress(other);
    const bool isAlone = copies == 1;
    if (const int what = Chance(5); what == 0) {
      const TRow typed = list.Rows().New();
      const std::string who = Chance(2) ? "own" + text + "@x.example" : "";
      computer.People.SetCell(typed, email, who);
      typed.SetField(name, text);
      own.emplace(who, text + " /  /  /  /  /  /  /");
    } else if (address.empty() || address.starts_with("own")) {
    } else if (what == 1 && isAlone) {
      row.SetFlag(RowFlag::ToDelete, true);
      list.Rows().PackToDelete();
      deleted.insert(address);
    } else if (what == 2) {
      computer.Campaign.Reached.SetState(row, SentState::Sent);
      reached.insert(address);
    } else {
      row.SetField(seat, text);
      seats[isAlone ? address : address + "|" + std::string(row.GetField(name))] = text;
    }
  }

  // What is to be sent

  /// As the server fills in the message.
  TMails Expected() {
    const auto customers = sql.Rows(
        "SELECT c.email, c.name, CONCAT(c.name, ' / ', p.name, ' / ', IF(c.vip, 'TRUE', 'FALSE'), ' / ', "
        "DATE_FORMAT(c.since, '%d/%m/%Y'), ' / ', REPLACE(c.total, '.', ','), ' / ', IFNULL(c.voucher, ''), ' / ') "
        "FROM customers c JOIN products p ON p.id = c.product");
    const auto members = sql.Rows("SELECT email, name, CONCAT(name, ' /  /  /  /  /  / ', " + gift + ") FROM members");
    TMails mails;
    for (const auto *rows : {&customers, &members})
      for (const auto &row : *rows) {
        if (deleted.contains(row[0])) continue;
        mails.insert(row[0] + ": " + Trim(row[2] + " / " + SeatOf(row[0], row[1])) +
                     (reached.contains(row[0]) ? TComputer::Sent : ""));
      }
    for (const auto &[address, text] : own) mails.insert(address + ": " + text);
    return mails;
  }
  std::string SeatOf(const std::string &address, const std::string &name) const {
    for (const std::string &key : {address, address + "|" + name})
      if (const auto seat = seats.find(key); seat != seats.end()) return seat->second;
    return "";
  }

  TDatabaseServer server;
  TSqlConnection sql{server.Settings()};
  std::mt19937 random;
  int number = 100;
  std::string gift = "gift";
  bool hasNote = false, vouchersHaveCome = false;
  std::map<std::string, std::string> seats;    // typed into the list: by address, of twins with their names
  std::set<std::string> deleted, reached;      // from the list, and by the campaign: at whatever address
  std::set<std::string> moved;                 // on this day
  std::multimap<std::string, std::string> own; // who was typed into it
};

TEST_F(RefreshDays, EverybodyGetsWhatTheDatabaseSaysOrNothingLeaves) {
  const char *givenSeed = std::getenv("SEED"), *givenDays = std::getenv("DAYS");
  const auto seed = givenSeed ? std::strtoul(givenSeed, nullptr, 10) : std::random_device()();
  const int days = givenDays ? std::atoi(givenDays) : 12;
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  random.seed(static_cast<std::mt19937::result_type>(seed));
  MakeShop();
  TTemporaryFolder share;
  const std::string folder = share / "Spring/";
  TComputer computers[2];
  for (TComputer &computer : computers) computer.Connect(server.Settings());
  ASSERT_NO_FATAL_FAILURE(Begin(computers[0], folder));

  int sent = 0, refused = 0;
  for (int day = 1; day <= days; ++day) {
    SCOPED_TRACE("day " + std::to_string(day));
    constexpr const char *languages[] = {"fr", "us", "de", "es"};
    SetLanguage(languages[Chance(4)]);
    ASSERT_TRUE(LoadLanguage());
    TComputer &computer = computers[Chance(2)];
    computer.Open(folder);
    WorkOnList(computer);
    moved.clear();
    for (int changes = Chance(8); changes > 0; --changes) ChangeShop();
    const int trouble = Chance(10);
    if (trouble == 0) ChangeColumnsOfMembers();
    if (trouble == 1) server.Run("ALTER TABLE shop.customers RENAME COLUMN voucher TO coupon");
    TSqlSettings other = server.Settings();
    other.Database = "other";
    if (trouble == 2) other.Server = "localhost:" + std::to_string(server.Port);
    if (trouble == 2 || trouble == 3) computer.Connect(other); // somebody has looked into it
    if (trouble < 3) {
      const TMails before = computer.Mails();
      computer.Person.Says = Modal::No;
      computer.Person.Asked.clear();
      EXPECT_FALSE(computer.Imports.UpdateRecipients()) << "trouble " << trouble;
      EXPECT_FALSE(computer.Person.Asked.empty()) << "nobody knows why";
      EXPECT_EQ(Differences(computer.Mails(), before), "");
      computer.Person.Says = Modal::Yes;
      if (trouble == 1) server.Run("ALTER TABLE shop.customers RENAME COLUMN coupon TO voucher");
      if (trouble == 2) computer.Connect(server.Settings());
      ++refused;
    }
    computer.Person.Asked.clear();
    ASSERT_TRUE(computer.Imports.UpdateRecipients()) << testing::PrintToString(computer.Person.Asked);
    ASSERT_EQ(Differences(computer.Mails(), Expected()), "") << "trouble " << trouble;
    ASSERT_NO_FATAL_FAILURE(computer.Close());
    ++sent;
  }
  std::printf("%d days: %d sent, before %d of them a first try was refused; SEED=%lu\n", days, sent, refused, seed);
}

} // namespace

#include "base/Errors.h"
#include "base/Files.h"
#include "exchange/sheets/SheetFile.h"
#include "shared/Archive.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

class SheetFiles : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("fr");
    ASSERT_TRUE(LoadLanguage());
    ExtractArchive(std::string(std::getenv("TEST_DATA")) + "files.zip", disk.Path());
  }
  /// The captions, then the rows.
  std::vector<std::string> Read(const std::string &name, const std::string &table = "") {
    const auto file = OpenSheetFile(disk / name);
    TSheetRows rows;
    file->Read(table.empty() ? file->Tables().at(0) : table, rows);
    const TImportedList imported = rows.TakeList(name);
    lineBreaks = imported.LineBreaks;
    struckRows = imported.StruckRows;
    std::vector<std::string> lines{imported.List.Fields().Header('|')};
    for (const TRow row : imported.List.Rows()) lines.emplace_back(row.TabLine());
    return lines;
  }
  TTemporaryFolder disk;
  int lineBreaks = 0, struckRows = 0;
};

TEST_F(SheetFiles, WhoIsStruckOutStaysOut) {
  for (const char *name : {"struck.ods", "struck.xlsx", "struck.xls"}) {
    EXPECT_THAT(Read(name), ElementsAre("Email|Name|Town", "ann@x.example\tAnn\tUlm", "town@x.example\tTown\tUlm",
                                        "bold@x.example\tBold\tUlm"))
        << name;
    EXPECT_EQ(struckRows, 5) << name;
  }
}

TEST_F(SheetFiles, AnAccessTableComesInWhole) {
  EXPECT_THAT(OpenSheetFile(disk / "contacts.accdb")->Tables(), ElementsAre("Kunden Köln", "Presse"));
  const std::vector<std::string> people = Read("contacts.accdb", "Kunden Köln");
  ASSERT_THAT(people, SizeIs(1 + 28));
  EXPECT_EQ(people[0], "E-Mail|Prénom|Nom|PLZ|Notiz|Seit|Umsatz");
  EXPECT_EQ(people[4], "kunde4@x.example\tZoë 😀\tD'Arcy; Smith\t00004\t\t13/03/2011\t1234,50");
  EXPECT_THAT(people[6], HasSubstr("João\tde \"Sá\"\t"));
  EXPECT_THAT(people[9], HasSubstr("\terste Zeile zweite mit Tab\t"));
  EXPECT_EQ(lineBreaks, 3) << "people are told of them";
  EXPECT_THAT(Read("contacts.accdb", "Presse"),
              ElementsAre("Courriel|Actif", "redaction@presse.example\tTRUE", "info@journal.example\t"));
}

TEST_F(SheetFiles, ProtectedAndDamagedAccessFilesAreRefused) {
  try {
    Read("protected.accdb");
    ADD_FAILURE() << "it was read";
  } catch (const ETovarelle &error) {
    EXPECT_THAT(error.what(), HasSubstr("protégé"));
  }
  const std::string whole = ReadFile(disk / "contacts.accdb");
  for (const size_t length : {whole.size() / 50, size_t(100)}) {
    WriteFile(disk / "cut.accdb", whole.substr(0, length));
    EXPECT_THROW(Read("cut.accdb"), ETovarelle) << length;
  }
}

TEST_F(SheetFiles, AnOldSpreadsheetWithCellsInAnyOrder) {
  const std::vector<std::string> people = Read("people.xls");
  ASSERT_THAT(people, SizeIs(1 + 400));
  EXPECT_EQ(people[0], "Email|Code postal|Né le|Mobile|Formule|Note");
  EXPECT_EQ(people[1], "p1@x.example\t01234\t13/03/2011\t33612345678\tNr 1\t");
  EXPECT_THAT(people[2], testing::EndsWith("long Ω long Ω long Ω ")); // it goes on in a second record
  EXPECT_THAT(people[400], testing::EndsWith("é 400"));
  const std::string whole = ReadFile(disk / "people.xls");
  for (size_t length = 600; length < whole.size(); length += whole.size() / 7) {
    WriteFile(disk / "cut.xls", whole.substr(0, length));
    try {
      Read("cut.xls");
    } catch (const ETovarelle &) { // as long as nothing worse happens
    }
  }
}

TEST_F(SheetFiles, MergedCellsOfAnOldSpreadsheetHaveTheirValueInEachRow) {
  EXPECT_THAT(Read("merged.xls"), ElementsAre("Family|Email|Town", "Meier\ta@x.example\tUlm", "Meier\tb@x.example\tUlm",
                                              "\tc@x.example\t"));
}

std::string Column(const std::string &name, char type, char length, char decimals = 0) {
  std::string column = name;
  column.resize(11);
  column += type;
  column.resize(16);
  column += length;
  column += decimals;
  column.resize(32);
  return column;
}

TEST_F(SheetFiles, ATableOfDBase) {
  std::string header("\x83\x7C\x01\x01", 4);
  const std::string columns = Column("EMAIL", 'C', 14) + Column("PRENOM", 'C', 6) + Column("NE_LE", 'D', 8) +
                              Column("SOLDE", 'N', 7, 2) + Column("ACTIF", 'L', 1) + Column("NOTE", 'M', 10) + "\r";
  const size_t headerLength = 32 + columns.size();
  header += std::string("\3\0\0\0", 4) + static_cast<char>(headerLength % 256) + static_cast<char>(headerLength / 256) +
            std::string("\x2F\0", 2);
  header.resize(32);
  header[29] = 0x02; // code page 850
  const auto record = [](std::initializer_list<std::pair<std::string, size_t>> values) {
    std::string text;
    for (const auto &[value, length] : values) text += value + std::string(length - value.size(), ' ');
    return text;
  };
  const std::string rows =
      record({{" a@x.example", 15}, {"Zo\x82", 6}, {"20110313", 8}, {" -12.50", 7}, {"T", 1}, {"1", 10}}) +
      record({{"*gone@x.example", 15}, {"", 6}, {"", 8}, {"0", 7}, {"F", 1}, {"", 10}}) +
      record({{" b@x.example", 15}, {"", 6}, {"", 8}, {"      0", 7}, {"?", 1}, {"", 10}});
  WriteFile(disk / "people.dbf", header + columns + rows);
  std::string notes(512, '\0');
  WriteFile(disk / "PEOPLE.DBT", notes + "une\r\nnote\x1A\x1A");
  EXPECT_THAT(Read("people.dbf"),
              ElementsAre("EMAIL|PRENOM|NE_LE|SOLDE|ACTIF|NOTE", "a@x.example\tZoé\t13/03/2011\t-12,50\tTRUE\tune note",
                          "b@x.example\t\t\t0\t\t"));
}

} // namespace

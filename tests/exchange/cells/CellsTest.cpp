// A thousand people whose dates, numbers and amounts stand in a file in eight ways, as spreadsheets of five countries show
// them. In each language of the program every value stays the same day and the same number, or is counted as not read.
#include "crm/SentCampaign.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/SqlExport.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlTables.h"
#include "recipients/ListImport.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/NumberReader.h"
#include <cstdio>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

using testing::HasSubstr;

namespace {

constexpr int People = 1000, Ways = 8;

/// How a country writes.
struct TWay {
  // The ways differ on purpose in the order of day and month, in two or four digits of the year
  // and in having a time. "5/3/1990" is a day in March in one and in May in another, so a reader
  // has to judge by the whole column.
  const char *Date; // a mask of TDateTime
  const char *Thousands, *Point, *Before, *Behind;
};
constexpr TWay TheWays[Ways] = {{"dd.mm.yyyy", ".", ",", "", " €"},
                                {"d.m.yy", "", ",", "", " EUR"},
                                {"dd/mm/yyyy", "\u202F", ",", "", "\u00A0€"},
                                {"d mmmm yyyy", "\u00A0", ",", "", "€"},
                                {"d/m/yyyy hh:nn", ".", ",", "", " €"},
                                {"dd/mm/yy", ",", ".", "£", ""},
                                {"m/d/yyyy", ",", ".", "$", ""},
                                {"m/d/yyyy h:nn AM/PM", ",", ".", "US$", ""}};
constexpr const char *Languages[] = {"fr", "us", "de", "es"};

struct TPersonOfFile {
  TDateTime Born;
  // Whole numbers keep the values exact: 12345 stands for 1.2345 here, and for 123.45 as an
  // amount. No rounding can blur the comparisons.
  int64_t Number = 0; // in ten thousandths
  int64_t Amount = 0; // in hundredths
};

/// "-1.234,5", without zeros at the end unless all decimals are wanted.
std::string Written(int64_t value, int decimals, bool all, const TWay &way) {
  // For -12345000 with four decimals in the first way: the digits split into "1234" and "5000",
  // the zeros go, the dot is set before the last three, and "-1.234,5" comes out.
  std::string digits = std::to_string(std::abs(value));
  const auto parts = static_cast<size_t>(decimals);
  // Leaves at least one digit before the point: 5 with two decimals becomes "005", then "0" and
  // "05".
  if (digits.size() <= parts) digits.insert(0, parts + 1 - digits.size(), '0');
  std::string whole = digits.substr(0, digits.size() - parts), rest = digits.substr(digits.size() - parts);
  while (!all && !rest.empty() && rest.back() == '0') rest.pop_back();
  // Goes from the right and stops at three digits or fewer, so "123456" gets one separator and
  // none in front.
  for (size_t at = whole.size(); at > 3;) whole.insert(at -= 3, way.Thousands);
  return (value < 0 ? "-" : "") + whole + (rest.empty() ? "" : way.Point + rest);
}

std::string DateOf(const TPersonOfFile &person, const TWay &way) { return FormatDateTime(way.Date, person.Born); }
std::string NumberOf(const TPersonOfFile &person, const TWay &way) { return Written(person.Number, 4, false, way); }
std::string AmountOf(const TPersonOfFile &person, const TWay &way) {
  // The currency stands before the minus sign: "£-1,234.50".
  return way.Before + Written(person.Amount, 2, true, way) + way.Behind;
}
std::string EmailOf(int person) { return fmt::format("p{}@x.example", person); }

class Cells : public testing::Test {
protected:
  // Runs once for the suite: the database server and the thousand people are shared by the tests,
  // which read the people and never change them.
  static void SetUpTestSuite() {
    server = std::make_unique<TDatabaseServer>();
    std::mt19937 random(2026);
    const auto draw = [&](int64_t from, int64_t to) { return std::uniform_int_distribution(from, to)(random); };
    people.clear();
    std::string truth;
    for (int i = 0; i < People; ++i) {
      const auto part = [&](int64_t to) { return static_cast<int>(draw(1, to)); };
      // Years 1951 to 2020; days stop at 28 so that each month has them.
      TPersonOfFile person{.Born = TDateTime(1950 + part(70), part(12), part(28)),
                           .Number = draw(-1, 9) * draw(0, 9'999'999) * (i % 3 ? 1000 : 1),
                           .Amount = draw(-1, 9) * draw(0, 999'999)};
      const TWay plain{"yyyy-mm-dd", "", ".", "", ""};
      // One statement inserts all the rows, with ISO dates and a decimal point. The later
      // comparisons in the database are made against this table.
      truth += fmt::format("{}('{}','{}',{},{})", i ? "," : "", EmailOf(i), DateOf(person, plain),
                           NumberOf(person, plain), AmountOf(person, plain));
      people.push_back(person);
    }
    server->Run("CREATE TABLE shop.truth (Email VARCHAR(40) PRIMARY KEY, d DATE, n DECIMAL(20,4), a DECIMAL(20,2))");
    server->Run("INSERT INTO shop.truth VALUES " + truth);
  }
  static void TearDownTestSuite() { server.reset(); }

  static void Speak(const char *language) {
    // ASSERT leaves just this function when it fails; the caller goes on.
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
  }

  /// The file that the people come in: a date, a number and an amount for each way, and one column of each in which every
  /// row has another way.
  static std::string File() {
    Speak("fr"); // for "mars"
    std::string text = "Email";
    // One group more than there are ways: d0 to d7 keep to one way each, and d8, n8 and a8 change
    // with the row.
    for (int way = 0; way <= Ways; ++way) text += fmt::format(";d{0};n{0};a{0}", way);
    for (int i = 0; i < People; ++i) {
      text += "\r\n" + EmailOf(i);
      for (int way = 0; way <= Ways; ++way) {
        // In the extra column person 0 has way 0, person 9 has way 1, and so on in turn.
        const TWay &used = TheWays[way < Ways ? way : i % Ways];
        const TPersonOfFile &person = people[static_cast<size_t>(i)];
        text += ";" + DateOf(person, used) + ";" + NumberOf(person, used) + ";" + AmountOf(person, used);
      }
    }
    return text;
  }

  static TImportCounts ImportContacts(TStore &store, const TDataList &list, int way) {
    TImportChoice choice{TFieldMapping::ForImport(list), {}, GroupMode::Keep};
    // Looks for the column by its caption, so each call imports the birth dates of another way;
    // numbers and amounts are not given a source here.
    const int column = list.Fields().FindByCaption("d" + std::to_string(way));
    for (TMatchField &field : choice.Mapping.Fields) {
      if (field.Kind == ContentKind::Email) field.Source = 0;
      if (field.Kind == ContentKind::BirthDate) field.Source = column;
    }
    TSteps steps;
    TImportCounts counts;
    EXPECT_TRUE(ImportList(store.Crm, list, choice, steps, counts)) << store.Crm.LastError();
    return counts;
  }

  static std::unique_ptr<TDatabaseServer> server;
  static std::vector<TPersonOfFile> people;
};
std::unique_ptr<TDatabaseServer> Cells::server;
std::vector<TPersonOfFile> Cells::people;

TEST_F(Cells, ComeIntoAListAsTheyAre) {
  const std::string file = File();
  for (const char *language : Languages) {
    Speak(language);
    const TDataList list = std::move(RecipientsTextImport(file, "people.csv").List);
    ASSERT_EQ(list.GetCount(), People);
    std::string text = "Email";
    // Starts at 1 because the caption of the first column is already in the text.
    for (int i = 1; i < list.GetfieldCount(); ++i) text += ";" + list.getFieldCaption(i);
    for (const TRow row : list.Rows()) {
      std::string line(row.TabLine());
      // No value contains a semicolon or a tab, so the line can be turned back into that of the
      // file.
      std::replace(line.begin(), line.end(), '\t', ';');
      text += "\r\n" + line;
    }
    // Compared as true or false: EXPECT_EQ would print both texts of a thousand lines.
    EXPECT_TRUE(text == file) << language;
  }
}

TEST_F(Cells, BirthDatesOfContactsAreTheSameDaysOrCounted) {
  const std::string file = File();
  int same = 0, counted = 0;
  for (const char *language : Languages) {
    Speak(language);
    const TDataList list = std::move(RecipientsTextImport(file, "people.csv").List);
    for (int way = 0; way <= Ways; ++way) {
      // A new store for each column, so that the contacts of one way are not found again, and
      // merged, in the next.
      const TTemporaryFolder folder{MemoryDisk()};
      TStore store(folder / "CRM.db");
      const TImportCounts counts = ImportContacts(store, list, way);
      EXPECT_EQ(counts.Added, People);
      // In order of their ids, which the loop below takes for the order of the file: contact i is
      // compared with people[i].
      const auto stored = store.Rows("SELECT COALESCE(DateNaissance, '') FROM CONTACT ORDER BY IDCo");
      ASSERT_EQ(stored.size(), size_t{People});
      int missing = 0;
      // A date is missing, right or wrong. Missing ones have to agree with the count the import
      // reports; a wrong one is a failure in any case, since nobody would notice it.
      for (size_t i = 0; i < stored.size(); ++i)
        if (stored[i].empty()) ++missing;
        else if (stored[i] == FormatDateTime("yyyymmdd'0000'", people[i].Born)) ++same;
        else ADD_FAILURE() << language << " " << way << ": " << list.Get(int(i)).TabLine() << " became " << stored[i];
      counted += missing;
      EXPECT_EQ(counts.DatesNotRead, missing);
      // A column written in one way must be read completely. Where the ways are mixed, "5/3/1990"
      // can't be settled, and the reader has to say so.
      if (way < Ways) EXPECT_EQ(missing, 0) << language << " " << TheWays[way].Date;
      else EXPECT_EQ(counts.DateOrder, TDateReader::Order::Mixed);
    }
  }
  std::printf("contacts: %d dates the same, %d counted as not read\n", same, counted);
}

TEST_F(Cells, GoIntoADatabaseAndComeBack) {
  const std::string file = File();
  int same = 0, refused = 0;
  for (const char *language : Languages) {
    SCOPED_TRACE(language);
    Speak(language);
    const TDataList list = std::move(RecipientsTextImport(file, "people.csv").List);
    TSqlConnection connection(server->Settings());
    for (int way = 0; way <= Ways; ++way) {
      SCOPED_TRACE(way);
      // The table is made anew with the column names of this way, which match the captions of the
      // list.
      server->Run("DROP TABLE IF EXISTS shop.cells");
      server->Run(fmt::format("CREATE TABLE shop.cells (Email VARCHAR(40) PRIMARY KEY, d{0} DATE, n{0} DECIMAL(20,4), "
                              "a{0} DECIMAL(20,2))",
                              way));
      std::vector<TSqlField> fields;
      // Each column of the table takes its values from the column of the list with the same
      // caption.
      for (const TSqlConnection::TColumn &column : DescribeTable(connection, "cells"))
        fields.push_back({column, list.Fields().FindByCaption(column.Name)});
      const TSqlExportResult result = ExportRows(connection, "cells", fields, list);
      EXPECT_EQ(result.Added + result.Errors, People);
      // The mixed column has values that can't be read for certain. Those people are refused, and
      // the message names one by the address.
      if (way < Ways) EXPECT_EQ(result.Errors, 0) << result.Refusal;
      else EXPECT_THAT(result.Refusal, HasSubstr("@x.example"));
      // Holds where the values are the same, in spite of its name. The operator <=> counts two
      // NULLs as equal and never yields NULL itself.
      const std::string differs = fmt::format("d{0} <=> d AND n{0} <=> n AND a{0} <=> a", way);
      EXPECT_EQ(connection.Rows("SELECT COUNT(*) FROM cells JOIN truth USING (Email) WHERE " + differs)[0][0],
                std::to_string(result.Added));
      // Each person added has a date, a number and an amount.
      same += result.Added * 3;
      refused += result.Errors;

      // Back in the list they are read as they were written there.
      const TDataList back = std::move(ReadSqlList({.Connection = server->Settings(),
                                                    .Table = "cells",
                                                    .Request = "SELECT * FROM cells ORDER BY CAST(SUBSTR(Email, 2) AS "
                                                               "UNSIGNED)"},
                                                   nullptr)
                                           .List);
      ASSERT_EQ(back.GetCount(), result.Added);
      TDateReader dates;
      TNumberReader numbers, amounts;
      for (const TRow row : back.Rows()) {
        // The readers see the whole column before the first value is read, as a single date may
        // not show its order.
        dates.Learn(row.GetField(1));
        numbers.Learn(row.GetField(2));
        amounts.Learn(row.GetField(3));
      }
      const TWay plain{"yyyy-mm-dd", "", ".", "", ""};
      for (const TRow row : back.Rows()) {
        // Found by the number in the address, "p17" giving 17: people who were refused leave gaps,
        // so the position of the row won't do.
        const TPersonOfFile &person = people[std::stoul(std::string(row.GetField(0).substr(1)))];
        EXPECT_EQ(dates.Read(row.GetField(1)), person.Born) << row.TabLine();
        EXPECT_EQ(numbers.Read(row.GetField(2)), NumberOf(person, plain)) << row.TabLine();
        // Read back, an amount has no zeros at the end, "12.5" and not "12.50", so it is compared
        // with the short form.
        EXPECT_EQ(amounts.Read(row.GetField(3)), Written(person.Amount, 2, false, plain)) << row.TabLine();
      }
    }
  }
  std::printf("database: %d values the same, %d people refused by name\n", same, refused);
}

} // namespace

#include "base/Errors.h"
#include "exchange/lists/CellReader.h"
#include "exchange/lists/ExportFormats.h"
#include "exchange/sheets/SheetFile.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <gmock/gmock.h>
#include <string_view>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::Throws;

namespace {

constexpr const char *Odd = "x;\"y\" αβ 😀", *Formula = "=1+1";

class DataExport : public testing::Test {
protected:
  DataExport() {
    EXPECT_TRUE(LoadLanguage());
    ForcePath(folder / "new/");
    for (const char *caption : {"Nom", "nom", "Note;x"})
      table.InsertColumn(-1, FieldType::Str, ContentKind::None, caption);
    table.AddLine("Anne\t01234\t" + std::string(Odd));
    table.AddLine("Zoé\t" + std::string(Formula) + "\t");
  }
  bool Export(ExportFormat format, TExportOptions options = {}, std::vector<TRowId> rows = {0, 1}) {
    if (options.FileName.empty()) options.FileName = file;
    TDataExportEngine engine(table, columns);
    engine.OnLosses = [this](const TExportLosses &found) {
      losses = found;
      return false;
    };
    return engine.Exportation(rows, *MakeExportPlugin(format, options));
  }
  /// A row of the workbook, as the program's own import reads it; 0 are the names.
  std::string Sheet(int row) {
    TSheetRows rows;
    const auto sheets = OpenSheetFile(file);
    sheets->Read(sheets->Tables()[0], rows);
    return std::string(rows.TakeRows().Get(row).TabLine());
  }
  std::string Written() const { return DecodeText(ReadFile(file).substr(2), 1200); }
  /// What a program of another language reads.
  std::string Python(const std::string &script) const {
    WriteFile(folder / "read.py", "import sys\nfile = sys.argv[1]\n" + script);
    EXPECT_EQ(
        std::system(("/usr/bin/python3 " + folder.Path() + "read.py " + file + " > " + folder.Path() + "out").c_str()),
        0);
    return ReadFile(folder / "out");
  }

  const TTemporaryFolder folder{MemoryDisk()};
  const std::string file = folder / "new/Export";
  TDataList table;
  std::vector<TExportColumn> columns{{0, "Nom"}, {1, "nom"}, {2, "Note;x"}};
  TExportLosses losses;
};

TEST_F(DataExport, EachColumnLeavesWhateverItsNameAndValues) {
  EXPECT_TRUE(
      Export(ExportFormat::Csv, {.ColumnSeparator = {SeparatorCode::Comma}, .RowSeparator = {SeparatorCode::Lf}}));
  EXPECT_THAT(ReadFile(file), StartsWith("\xFF\xFE"));
  EXPECT_EQ(Written(), "Nom;nom;\"Note;x\"\r\nAnne;01234;\"x;\"\"y\"\" αβ 😀\"\r\nZoé;=1+1;\r\n");
  EXPECT_EQ(Python("import csv\nfor row in csv.reader(open(file, encoding='utf-16', newline=''), delimiter=';'):\n"
                   "  print('|'.join(row))\n"),
            "Nom|nom|Note;x\nAnne|01234|" + std::string(Odd) + "\nZoé|=1+1|\n");
}

/// The program's own import gives all back, from each kind of text.
TEST_F(DataExport, TextsComeBackTheSame) {
  for (const ExportFormat format : {ExportFormat::Csv, ExportFormat::Text}) {
    ASSERT_TRUE(Export(format, {.Erase = true}));
    TDataList read;
    ASSERT_TRUE(read.LoadFromFile(file));
    ASSERT_EQ(read.GetCount(), 2) << int(format);
    EXPECT_EQ(read.getFieldCaption(2), "Note;x");
    EXPECT_EQ(read.Get(0).GetField(2), Odd);
    EXPECT_EQ(read.Get(1).GetField(1), Formula);
  }
}

/// A stranger has typed them into a form, and the spreadsheet of whoever opens the file would run them.
TEST_F(DataExport, FormulasThatActLeaveAsTexts) {
  table = {};
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  for (const char *value : {"=cmd|'/C calc'!A0", "@SUM(1)", "-HYPERLINK (\"http://x.example\")", "'=a|b",
                            "+49 (0)30 12", "-", "=1+1", "@anna", "O'Neil (Bob)", "='http://x.example/x.csv'#$x.A1",
                            "='\\\\x.example\\[x.xlsx]S'!A1", "=[x.xlsx]S!A1", "- l'or !"})
    table.AddLine(value);
  columns = {{0, "=HYPERLINK(A2)"}};
  ASSERT_TRUE(Export(ExportFormat::Csv, {}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
  EXPECT_EQ(
      Written(),
      "'=HYPERLINK(A2)\r\n'=cmd|'/C calc'!A0\r\n'@SUM(1)\r\n\"'-HYPERLINK (\"\"http://x.example\"\")\"\r\n''=a|b\r\n"
      "+49 (0)30 12\r\n-\r\n=1+1\r\n@anna\r\nO'Neil (Bob)\r\n"
      "'='http://x.example/x.csv'#$x.A1\r\n'='\\\\x.example\\[x.xlsx]S'!A1\r\n'=[x.xlsx]S!A1\r\n- l'or !\r\n");
}

TEST_F(DataExport, AddressesLeaveAsPeopleWriteThem) {
  table = {};
  table.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
  table.AddLine("jan@xn--mller-kva.example");
  table.AddLine("jan@xn--hxajbheg2az3al.example"); // Greek, which tables of dBASE lack
  columns = {{0, "Email"}};
  ASSERT_TRUE(Export(ExportFormat::Csv));
  EXPECT_EQ(Written(), "Email\r\njan@müller.example\r\njan@xn--hxajbheg2az3al.example\r\n");
}

TEST_F(DataExport, AddsToTextsOfItsKindOnly) {
  WriteFile(folder / "other", "Nom\r\nÉmile\r\n");
  EXPECT_THAT([&] { Export(ExportFormat::Text, {.FileName = folder / "other"}); }, Throws<ETovarelle>());
  EXPECT_EQ(ReadFile(folder / "other"), "Nom\r\nÉmile\r\n");
  columns = {{0, "Nom"}};
  ASSERT_TRUE(Export(ExportFormat::Text));
  ASSERT_TRUE(Export(ExportFormat::Text, {}, {1}));
  EXPECT_EQ(Written(), "Nom\r\nAnne\r\nZoé\r\nZoé\r\n");
  const std::string mixed = ReadFile(file) + "Eva\n"; // by a command
  WriteFile(folder / "mixed", mixed + "a@x.fr\n");
  EXPECT_THAT([&] { Export(ExportFormat::Text, {.FileName = folder / "mixed"}); }, Throws<ETovarelle>());
  ASSERT_TRUE(Export(ExportFormat::Text, {.Erase = true}, {}));
  EXPECT_EQ(Written(), "Nom\r\n\r\n"); // nobody: one empty record
}

TEST_F(DataExport, AddedValuesStandBelowTheirNames) {
  columns = {{2, "Note;x"}, {1, "Code"}, {0, "Nom"}};
  ASSERT_TRUE(Export(ExportFormat::Csv, {}, {0}));
  columns = {{0, "NOM"}, {2, "Note;x"}};
  ASSERT_TRUE(Export(ExportFormat::Csv, {}, {0}));
  ASSERT_TRUE(Export(ExportFormat::Csv, {.Header = false}, {1}));
  const std::string odd = "\"x;\"\"y\"\" αβ 😀\"";
  EXPECT_EQ(Written(), "\"Note;x\";Code;Nom\r\n" + odd + ";01234;Anne\r\n" + odd + ";;Anne\r\n;;Zoé\r\n");
  const std::string before = ReadFile(file);
  columns.push_back({1, "Ville"});
  EXPECT_THAT([&] { Export(ExportFormat::Csv); }, Throws<ETovarelle>());
  EXPECT_EQ(ReadFile(file), before);
}

TEST_F(DataExport, LinesWithoutNamesAreAddedToSuch) {
  ASSERT_TRUE(Export(ExportFormat::Csv, {.Header = false}, {1}));
  ASSERT_TRUE(Export(ExportFormat::Csv, {.Header = false}, {1}));
  EXPECT_EQ(Written(), "Zoé;=1+1;\r\nZoé;=1+1;\r\n");
  EXPECT_THAT([&] { Export(ExportFormat::Csv); }, Throws<ETovarelle>()) << "nothing tells what stands there";
}

TEST_F(DataExport, QuotesAndSeparatorsAreThoseChosen) {
  columns = {{0, "A"}, {2, "B"}};
  const auto written = [&](TSeparator separator, QuoteStyle quotes) {
    EXPECT_TRUE(Export(ExportFormat::Text,
                       {.Erase = true, .ColumnSeparator = separator, .Quotes = quotes, .Header = false}, {0}));
    return Written();
  };
  EXPECT_EQ(written({SeparatorCode::Other, "\\x3B"}, QuoteStyle::None), "Anne;\"x;\"\"y\"\" αβ 😀\"\r\n");
  EXPECT_EQ(written({SeparatorCode::Tab}, QuoteStyle::Hooks), "[Anne]\t[x;\"y\" αβ 😀]\r\n");
  EXPECT_EQ(AnsiCUnescapeString("\\065\\x3b\\t\\f\\v\\a\\b\\\\\\q\\233"), "A;\t\f\v\a\b\\q\u00E9");
}

TEST_F(DataExport, TablesTakeNamesThatDatabasesKnow) {
  EXPECT_THAT(BuildTableFields({"Adresse", "adresse", "Adresse 1"}, 255),
              ElementsAre("M_Adresse", "M_adresse1", "M_Adresse_1"));
  EXPECT_THAT(BuildTableFields({"Commentaires", "Commentaires"}, 10), ElementsAre("M_Commenta", "M_Comment1"));
  EXPECT_EQ(UnaccentUpperCase("Été Ñandú ñ ç æ Ω"), "ETE ÑANDU ñ C æ Ω");
}

TEST_F(DataExport, WorkbooksHoldTexts) {
  ASSERT_TRUE(Export(ExportFormat::Excel, {.TableName = "a/b:c"}));
  const auto sheets = OpenSheetFile(file);
  EXPECT_THAT(sheets->Tables(), ElementsAre("a_b_c"));
  TSheetRows rows;
  sheets->Read(sheets->Tables()[0], rows);
  const TDataList read = rows.TakeList("Export").List;
  ASSERT_EQ(read.GetCount(), 2) << "below the names of the columns";
  EXPECT_EQ(read.getFieldCaption(0), columns[0].Name);
  EXPECT_EQ(read.Get(0).GetField(1), "01234");
  EXPECT_EQ(read.Get(0).GetField(2), Odd);
  EXPECT_EQ(read.Get(1).GetField(1), Formula);
}

/// As a spreadsheet reads them, which adds up what is a number and nothing else.
TEST_F(DataExport, WorkbooksHoldAmountsAndDates) {
  const struct {
    const char *Caption, *First, *Second, *Read;
  } cases[] = {
      {"Hits", "3", "12", "3 12"},
      {"Total", "1 234,50 €", "7 €", "1234.5 7"},
      {"Part", "15%", "7%", "0.15 0.07"},
      {"Since", "31/12/2024", "01/02/2025", "2024-12-31 2025-02-01"},
      {"First click", "31/12/2024 14:05", "", "2024-12-31T14:05 None"},
      {"Clicks", "31/12/2024 14:05;01/01/2025 08:00", "31/12/2024 14:05", "text text"},
      {"Zip", "75001", "69002", "text text"},
      {"Phone (office)", "612345678", "712345678", "text text"},
      {"Number", "01234", "5678", "text text"},
      {"Card", "123456789012", "1", "text text"},
      {"Note", "3", "three", "text text"},
  };
  table = {};
  columns.clear();
  std::string first, second, expected;
  for (const auto &known : cases) {
    columns.push_back({table.GetfieldCount(), known.Caption});
    table.InsertColumn(-1, FieldType::Str, ContentKind::None, known.Caption);
    first += (first.empty() ? "" : "\t") + std::string(known.First);
    second += (second.empty() ? "" : "\t") + std::string(known.Second);
    expected += std::string(known.Caption) + ": " + known.Read + "\n";
  }
  table.AddLine(first);
  table.AddLine(second);
  SetLanguage("fr");
  ASSERT_TRUE(Export(ExportFormat::Excel));
  SetLanguage("us");
  const std::string read = Python(R"py(
import datetime, re, zipfile
book = zipfile.ZipFile(file)
sheet, styles = (book.read('xl/' + name).decode() for name in ('worksheets/sheet1.xml', 'styles.xml'))
formats = re.findall(r'<xf numFmtId="(\d+)"', styles.split('<cellXfs')[1])
codes = dict(re.findall(r'<numFmt numFmtId="(\d+)" formatCode="([^"]*)"', styles))
names = re.findall(r'<is><t[^>]*>([^<]*)</t>', sheet.split('</row>')[0])
def value(row, column):
    cell = re.search(r'<c r="%s%d"([^>]*)>(.*?)</c>' % (chr(65 + column), row), sheet)
    if not cell: return 'None'
    if 'inlineStr' in cell[1]: return 'text'
    number, style = float(re.search('<v>(.*)</v>', cell[2])[1]), re.search(r's="(\d+)"', cell[1])
    kind = formats[int(style[1])] if style else '0'
    date = datetime.datetime(1899, 12, 30) + datetime.timedelta(minutes=round(number * 1440))
    code = codes.get(kind, '')
    return f'{date:%Y-%m-%dT%H:%M}' if 'hh:mm' in code else f'{date:%Y-%m-%d}' if 'yyyy' in code else f'{number:g}'
for column, name in enumerate(names): print(f'{name}: {value(2, column)} {value(3, column)}')
)py");
  EXPECT_EQ(read, expected);
}

TEST_F(DataExport, DatesOfWorkbooksStayAsTheListHasThem) {
  table = {};
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Since");
  columns = {{0, "Since"}};
  for (const auto &[first, second, third, shown] :
       {std::tuple("31/12/2024", "03/04/2025", "", ""),
        {"12/31/2024", "03/04/2025", "", ""},
        {"03.04.2025", "31.12.2024", "", ""},
        {"31-12-2024", "03-04-2025", "", ""},
        {"2025-04-03", "2024-12-31", "", ""},
        {"3/4/2025", "31/12/2024", "5/4/2025", "5/4/2025"},
        {"31/12/2024 09:05", "03/04/2025 10:15", "", ""},
        {"31.12.2024", "03.04.2025 10:15:30", "04.04.2025 09:05:00", "04.04.2025 09:05:00"},
        {"31/12/2024", "03/04/2025", "2025-04-05", "05/04/2025"}}) { // a database writes its dates otherwise
    table.Clear();
    for (const char *value : {first, second, third})
      if (*value) table.AddLine(value);
    SetLanguage(first == std::string("12/31/2024") ? "us" : "fr"); // dates of workbooks come in with its order
    ASSERT_TRUE(Export(ExportFormat::Excel, {}, {0, 1, 2}));
    EXPECT_EQ(Sheet(1), first);
    EXPECT_EQ(Sheet(2), second);
    EXPECT_EQ(Sheet(3), shown);
  }
  SetLanguage("us");
}

TEST_F(DataExport, NobodyIsBornInTheFuture) {
  table = {};
  table.InsertColumn(-1, FieldType::Str, ContentKind::BirthDate, "Born");
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Until");
  const std::string year = std::to_string(TDateTime::Now().Fields().year + 2);
  const std::string day = "31/12/" + year.substr(2);
  table.AddLine(day + "\t" + day);
  columns = {{0, "Born"}, {1, "Until"}};
  SetLanguage("fr");
  ASSERT_TRUE(Export(ExportFormat::Excel, {}, {0}));
  EXPECT_EQ(Sheet(1), "31/12/" + std::to_string(std::stoi(year) - 100) + "\t31/12/" + year);
  SetLanguage("us");
}

TEST_F(DataExport, TheWholeListShowsHowOneRowOfItIsMeant) {
  table = {};
  columns = {{0, "Born"}, {1, "Kilos"}};
  for (const TExportColumn &column : columns) table.InsertColumn(-1, FieldType::Str, ContentKind::None, column.Name);
  table.AddLine("5/01/1968\t1.500");
  SetLanguage("fr");
  const std::vector<TRowId> rows{0};
  ASSERT_TRUE(Export(ExportFormat::Excel, {}, rows));
  EXPECT_EQ(Sheet(1), "5/01/1968\t1500") << "a text is better than a wrong date";
  table.AddLine("4/28/1967\t0.250");
  ASSERT_TRUE(Export(ExportFormat::Excel, {}, rows));
  EXPECT_EQ(Sheet(1), "01/05/1968\t1,500");
  const std::optional<TDataList> exported = TDataExportEngine(table, columns).ExportedTable(rows);
  ASSERT_TRUE(exported);
  EXPECT_EQ(exported->Fields()[0].Dates.Read("5/01/1968"), TDateTime(1968, 5, 1));
  EXPECT_EQ(exported->Fields()[1].Numbers.Read("1.500"), "1.5");
  SetLanguage("us");
}

TEST_F(DataExport, NumbersOfWorkbooksKeepTheirZeros) {
  table = {};
  columns.clear();
  for (const char *name : {"Sales", "Share", "Price", "Kilos", "Mixed", "Year", "Rate", "People", "Article"}) {
    columns.push_back({table.GetfieldCount(), name});
    table.InsertColumn(-1, FieldType::Str, ContentKind::None, name);
  }
  const std::string lines[] = {"130,10\t12,50%\t1 234,50 €\t1,500\t3\t24 567,74\t0,5 %\t1 200\t1E5",
                               "0,00\t7,00%\t7,00 €\t0,250\t2,5\t999,00\t7,0 %\t30\t2e-3"};
  for (const std::string &line : lines) table.AddLine(line);
  SetLanguage("fr");
  ASSERT_TRUE(Export(ExportFormat::Excel));
  for (const int row : {0, 1}) EXPECT_EQ(Sheet(row + 1), lines[row]);
  SetLanguage("us");
}

TEST_F(DataExport, TablesOfDbaseAreReadInBothCodePages) {
  columns = {{0, "Nom"}, {1, "Code"}};
  const std::string script = "from dbfread import DBF\nfor row in DBF(file, ignorecase=False):\n"
                             "  sys.stdout.buffer.write((str(dict(row)) + '\\n').encode())\n";
  for (const auto &[format, dos] :
       {std::pair(ExportFormat::Dbase3, false), {ExportFormat::Dbase4, true}, {ExportFormat::Dbase4, false}}) {
    ASSERT_TRUE(Export(format, {.Erase = true, .MaxLength = 10, .DosCharSet = dos}));
    EXPECT_EQ(Python(script), "{'M_Nom': 'Anne', 'M_Code': '01234'}\n{'M_Nom': 'Zoé', 'M_Code': '=1+1'}\n");
  }
  std::swap(columns[0], columns[1]); // columns are found by their names
  ASSERT_TRUE(Export(ExportFormat::Dbase4, {}, {1}));
  EXPECT_THAT(Python(script), testing::EndsWith("{'M_Nom': 'Zoé', 'M_Code': '=1+1'}\n"));
  columns.push_back({2, "Other"});
  EXPECT_THAT([&] { Export(ExportFormat::Dbase4); }, Throws<ETovarelle>());
}

TEST_F(DataExport, WhatDoesNotFitIsCountedBeforeAnythingIsReplaced) {
  ASSERT_TRUE(Export(ExportFormat::Csv));
  const std::string before = ReadFile(file);
  EXPECT_FALSE(Export(ExportFormat::Dbase3, {.Erase = true, .MaxLength = 4}));
  EXPECT_EQ(losses.Shortened, 2); // 01234 and the odd text
  EXPECT_EQ(losses.Letters, 1);
  EXPECT_EQ(ReadFile(file), before);
  EXPECT_EQ(FilesBelow(folder.Path()).size(), 1u); // nothing half-written beside it
}

/// For databases of the company, which take tables.
TEST_F(DataExport, GivesATableWithColumnsThatCanBeTold) {
  const std::vector<TRowId> rows{1, 0};
  const std::optional<TDataList> exported = TDataExportEngine(table, columns).ExportedTable(rows);
  ASSERT_TRUE(exported);
  EXPECT_EQ(exported->Fields().Header('|'), "Nom|nom_1|Note;x");
  EXPECT_EQ(exported->Get(1).GetField(2), Odd);
}

TEST_F(DataExport, TellsHowFarItIs) {
  table.AddLine("Bob");
  std::vector<int> told;
  TDataExportEngine engine(table, columns);
  engine.OnProgress = [&](int percent) { return told.push_back(percent), true; };
  const std::vector<TRowId> rows{0, 1, 2};
  EXPECT_TRUE(engine.Exportation(rows, *MakeExportPlugin(ExportFormat::Text, {.FileName = file})));
  EXPECT_THAT(told, ElementsAre(-1, 33, 66, 100, 100));
  engine.OnProgress = [&](int percent) { return percent < 50; };
  EXPECT_FALSE(engine.Exportation(rows, *MakeExportPlugin(ExportFormat::Text, {.FileName = file})));
  EXPECT_EQ(Written(), "Nom\tnom\tNote;x\r\nAnne\t01234\t\"x;\"\"y\"\" αβ 😀\"\r\nZoé\t=1+1\t\r\nBob\t\t\r\n");
}

/// A disk without room answers a write like this limit.
/// A long list has a place of its own in memory, and its first cell nothing before it.
TEST_F(DataExport, ReadsNothingBeforeACell) {
  const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  void *const pages = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(pages, MAP_FAILED);
  ASSERT_EQ(mprotect(pages, page, PROT_NONE), 0);
  char *const cell = static_cast<char *>(pages) + page;
  for (const std::string_view value : {"12", "-1,50 €", "E5", "1E5", "1.2.2026", "Anna", "+", "0"}) {
    std::ranges::copy(value, cell);
    TCellReader(table.Fields()[0]).Learn({cell, value.size()});
  }
  munmap(pages, 2 * page);
}

TEST_F(DataExport, AFullDiskLeavesTheOldFile) {
  for (int i = 0; i < 20000; ++i) table.AddLine("Somebody\t" + std::to_string(i) + "\t" + std::string(50, 'x'));
  std::vector<TRowId> rows;
  for (const TRow row : table.Rows()) rows.push_back(row.Id());
  signal(SIGXFSZ, SIG_IGN);
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  for (const ExportFormat format : AllExportFormats) {
    WriteFile(file, "precious");
    const rlimit small{100'000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_THAT([&] { Export(format, {.Erase = true}, rows); }, Throws<ETovarelle>()) << int(format);
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_EQ(ReadFile(file), "precious") << int(format);
    EXPECT_EQ(FilesBelow(folder.Path()).size(), 1u) << int(format);
  }
}

} // namespace

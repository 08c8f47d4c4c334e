#include "base/Errors.h"
#include "base/Files.h"
#include "exchange/sheets/SheetFile.h"
#include "exchange/sheets/Workbook.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class XlsxFile : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("fr");
    ASSERT_TRUE(LoadLanguage());
  }
  std::vector<std::string> Read(const std::string &table = "") const {
    const auto sheet = OpenSheetFile(file);
    TSheetRows rows;
    sheet->Read(table.empty() ? sheet->Tables().at(0) : table, rows);
    const TImportedList imported = rows.TakeList("people.xlsx");
    std::vector<std::string> lines{imported.List.Fields().Header('|')};
    for (const TRow row : imported.List.Rows()) lines.emplace_back(row.TabLine());
    return lines;
  }
  TTemporaryFolder disk{MemoryDisk()};
  const std::string file = disk / "people.xlsx";
};

TEST_F(XlsxFile, CellsArriveAsTheyLook) {
  WriteWorkbook(file, {{"People", R"(<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>1</v></c>
                    <c r="D1" t="inlineStr"><is><t>Depuis</t></is></c><c r="E1" t="str"><f>1</f><v>Actif</v></c></row>
                    <row r="3"><c r="A3" t="s"><v>2</v></c><c r="B3" s="1"><v>1234</v></c>
                    <c r="D3" s="2"><v>40615</v></c><c r="E3" t="b"><v>1</v></c></row>
                    <row r="4"><c r="A4" t="str"><f>A3</f><v>b@x.example</v></c><c r="B4" t="e"><v>#N/A</v></c></row>)"}},
                "<si><t>Email</t></si><si><r><t>Code </t></r><r><t>postal</t></r><rPh><t>no</t></rPh></si>"
                "<si><t>a@x.example</t></si>",
                R"(<numFmts><numFmt numFmtId="170" formatCode="00000"/></numFmts><cellStyleXfs><xf numFmtId="3"/>
                   </cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="170"/><xf numFmtId="14"/></cellXfs>)");
  EXPECT_THAT(Read(), ElementsAre("Email|Code postal|Depuis|Actif", "a@x.example\t01234\t13/03/2011\tTRUE",
                                  "b@x.example\t\t\t"));
}

TEST_F(XlsxFile, MergedCellsHaveTheirValueInEachRow) {
  const auto cell = [](const char *place, const char *text) {
    return "<c r=\"" + std::string(place) + "\" t=\"str\"><v>" + text + "</v></c>";
  };
  WriteWorkbook(file,
                {{"People",
                  "<row r=\"1\">" + cell("A1", "Family") + cell("B1", "Email") + cell("C1", "Town") +
                      "</row><row r=\"2\">" + cell("A2", "Meier") + cell("B2", "a@x.example") + cell("C2", "Ulm") +
                      "</row><row r=\"4\">" + cell("B4", "b@x.example") + cell("C4", "unseen") +
                      "</row><row r=\"5\"/><row r=\"6\">" + cell("B6", "c@x.example") + "</row>",
                  "", "<mergeCells><mergeCell ref=\"C2:D4\"/><mergeCell ref=\"A2:A5\"/></mergeCells>"}});
  EXPECT_THAT(Read(), ElementsAre("Family|Email|Town", "Meier\ta@x.example\tUlm", "Meier\tb@x.example\tUlm",
                                  "\tc@x.example\t"));
}

TEST_F(XlsxFile, FormulasWithoutResultsAreNamed) {
  const auto write = [&](const char *type) {
    WriteWorkbook(file, {{"People", "<row><c t=\"str\"><v>Email</v></c><c t=\"str\"><v>Name</v></c></row><row><c" +
                                        std::string(type) +
                                        "><f>B2&amp;\"@x.example\"</f><v></v></c><c t=\"str\"><v>Ann</v>"
                                        "</c></row>"}});
  };
  write(" t=\"str\""); // calculated, and empty
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "\tAnn"));
  write("");
  try {
    Read();
    ADD_FAILURE() << "nobody knows who is meant";
  } catch (const ETovarelle &error) {
    EXPECT_THAT(error.what(),
                testing::AllOf(testing::HasSubstr("1 formule"), testing::HasSubstr("colonnes\u00A0: A)")));
  }
}

TEST_F(XlsxFile, SheetsThatPeopleSee) {
  const std::string people = "<row><c t=\"str\"><v>Email</v></c></row><row><c t=\"str\"><v>a@x.example</v></c></row>";
  WriteWorkbook(file, {{"Old", people, "state=\"hidden\""}, {"Köln &amp; Bonn", people}, {"Empty", ""}});
  EXPECT_THAT(OpenSheetFile(file)->Tables(), ElementsAre("Köln & Bonn", "Empty"));
  EXPECT_THAT(Read("Köln & Bonn"), ElementsAre("Email", "a@x.example"));
  EXPECT_THAT(Read("Empty"), ElementsAre(""));
}

TEST_F(XlsxFile, CellsEndWhereTheFormatEndsThem) {
  std::string rows, text(100'000, 'x');
  for (int i = 0; i < 50; ++i) rows += "<row><c t=\"s\"><v>0</v></c><c t=\"str\"><v>a@x.example</v></c></row>";
  WriteWorkbook(file, {{"People", rows}}, "<si><t>" + text + "</t></si>");
  EXPECT_EQ(Read().back(), text.substr(0, 32'767) + "\ta@x.example");
}

/// Each of them would take the memory of a format as long as this.
TEST_F(XlsxFile, ManyStylesMayHaveOneLongFormat) {
  std::string styles =
      "<numFmts><numFmt numFmtId=\"200\" formatCode=\"0000;" + std::string(1 << 20, '#') + "\"/></numFmts><cellXfs>";
  for (int i = 0; i < 50'000; ++i) styles += "<xf numFmtId=\"200\"/>";
  WriteWorkbook(file, {{"People", "<row><c s=\"49999\"><v>2</v></c></row>"}}, "", styles + "</cellXfs>");
  EXPECT_EQ(Read().back(), "0002");
}

/// A file that really holds so much would take the memory of the machine that tests.
TEST_F(XlsxFile, MoreTextThanAListCanHaveIsRefusedInWords) {
  EXPECT_NO_THROW(TSheetRows::CheckSize(400 << 20));
  try {
    TSheetRows::CheckSize(600 << 20);
    FAIL();
  } catch (const ETovarelle &error) {
    EXPECT_EQ(error.what(), Loc("qsSheetTooLarge"));
  }
  TSheetRows rows(nullptr);
  for (int column = 0; column < 16'384; ++column) rows.Cell(column, "x");
  for (int row = 0; row < 40'000; ++row) rows.EndRow(), rows.Cell(0, "a@x.example");
  rows.EndRow();
  EXPECT_THROW(rows.TakeList("People"), ETovarelle) << "one long row makes all others as long";
}

TEST_F(XlsxFile, AStrayValueFarToTheRightCostsOnlyItsRow) {
  std::string rows = "<row><c r=\"XFD1\" t=\"str\"><v>stray</v></c></row>";
  for (int i = 0; i < 100'000; ++i) rows += "<row><c t=\"str\"><v>a@x.example</v></c></row>";
  WriteWorkbook(file, {{"People", rows}});
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Read().size(), 100'001u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << "it took a minute";
}

TEST_F(XlsxFile, RowsThatAFilterHidesAreLeftOutAndCounted) {
  const auto row = [](const std::string &text, const char *attributes = "") {
    return "<row " + std::string(attributes) + "><c t=\"str\"><v>" + text + "</v></c></row>";
  };
  WriteWorkbook(file, {{"People", row("Email") + row("yes@x.example") + row("no@x.example", "hidden=\"1\"") +
                                      "<row hidden=\"1\"/>" + row("too@x.example", "hidden=\"0\"")}});
  EXPECT_THAT(Read(), ElementsAre("Email", "yes@x.example", "too@x.example"));
  for (const bool takesHidden : {false, true}) {
    TSheetRows rows;
    if (takesHidden) rows.TakeHiddenRows();
    OpenSheetFile(file)->Read("People", rows);
    const TImportedList imported = rows.TakeList("people.xlsx");
    EXPECT_EQ(imported.List.GetCount(), takesHidden ? 3 : 2);
    EXPECT_EQ(imported.HiddenRows, takesHidden ? 0 : 1);
  }
}

TEST_F(XlsxFile, DamagedFilesAreRefused) {
  std::string rows;
  for (int i = 0; i < 2000; ++i)
    rows += "<row><c t=\"str\"><v>" + std::to_string(i * 7919 % 1000) + "@x.example</v></c></row>";
  WriteWorkbook(file, {{"People", rows}});
  const std::string whole = ReadFile(file);
  WriteFile(file, whole.substr(0, whole.size() / 2));
  EXPECT_THROW(Read(), ETovarelle);
  std::string spoilt = whole;
  const size_t at = whole.find("sheet0.xml") + 40;
  for (size_t i = at; i < at + 200; ++i) spoilt[i] = '\xFF';
  WriteFile(file, spoilt);
  EXPECT_THROW(Read(), ETovarelle);
  WriteWorkbook(file, {{"People", "<row><c t=\"str\"><v>a@x.example</v></row>"}});
  EXPECT_THROW(Read(), ETovarelle);
}

} // namespace

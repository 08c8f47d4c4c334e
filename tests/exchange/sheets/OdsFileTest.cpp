#include "base/Errors.h"
#include "exchange/sheets/SheetFile.h"
#include "shared/Archive.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <tuple>
#include <utility>

using testing::ElementsAre;

namespace {

class OdsFile : public testing::Test {
protected:
  void SetUp() override { ASSERT_TRUE(LoadLanguage()); }
  void Write(const std::string &sheets) const {
    CompressStreams(file,
                    {{"mimetype", "application/vnd.oasis.opendocument.spreadsheet"},
                     {"content.xml", R"(<office:document-content><style:style style:name="h"><style:table-properties
                                        table:display="false"/></style:style>)" +
                                         sheets + "</office:document-content>"}},
                    {.method = CompressionMethod::Stored});
  }
  std::vector<std::string> Read() const {
    const auto sheet = OpenSheetFile(file);
    TSheetRows rows;
    sheet->Read(sheet->Tables().at(0), rows);
    const TImportedList imported = rows.TakeList("people.ods");
    std::vector<std::string> lines{imported.List.Fields().Header('|')};
    for (const TRow row : imported.List.Rows()) lines.emplace_back(row.TabLine());
    return lines;
  }
  TTemporaryFolder disk{MemoryDisk()};
  const std::string file = disk / "people.ods";
};

const std::string names =
    "<table:table-row><table:table-cell><text:p>Email</text:p></table:table-cell><table:table-cell>"
    "<text:p>Name</text:p></table:table-cell></table:table-row>";

TEST_F(OdsFile, CellsArriveAsTheyLook) {
  Write(R"x(<table:table table:name="Old" table:style-name="h"/><table:table table:name="Köln &amp; Bonn">)x" + names +
        R"x(<table:table-row table:number-rows-repeated="2"><table:table-cell office:value-type="string">
             <office:annotation><text:p>ask her</text:p></office:annotation><text:p>a@<text:span>x.example</text:span></text:p>
             </table:table-cell><table:table-cell office:value-type="string"><draw:frame><draw:text-box><text:p>never pays</text:p></draw:text-box></draw:frame>
             <text:p>Ann<text:s text:c="2"/>B<draw:frame><text:p>nor her</text:p></draw:frame></text:p>
             <text:p>C</text:p></table:table-cell><table:table-cell table:number-columns-repeated="16382"/></table:table-row>
           <table:table-row table:visibility="filter"><table:table-cell><text:p>gone@x.example</text:p></table:table-cell>
             </table:table-row>
           <table:table-row><table:table-cell><text:p>b@x.example</text:p></table:table-cell><table:table-cell
             table:formula="of:=NA()" office:value-type="string" office:string-value=""><text:p>#N/A</text:p>
             </table:table-cell></table:table-row>
           <table:table-row table:number-rows-repeated="1048000"><table:table-cell
             table:number-columns-repeated="16384"/></table:table-row></table:table>
           <table:table table:name="Empty"/>)x");
  EXPECT_THAT(OpenSheetFile(file)->Tables(), ElementsAre("Köln & Bonn", "Empty"));
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "a@x.example\tAnn  B C", "a@x.example\tAnn  B C", "b@x.example\t"));
}

TEST_F(OdsFile, DatesHaveTheCenturyThatTheSheetHides) {
  std::string rows;
  for (const auto &[value, text] : {std::pair("1943-03-04", "04.03.43"),
                                    {"1904-03-04T10:04:00", "3/4/04 10:04"},
                                    {"1943-03-04", "4. März 1943"},
                                    {"2011-03-01", "03/11"}})
    rows += std::string("<table:table-row><table:table-cell><text:p>a@x.example</text:p></table:table-cell>") +
            "<table:table-cell office:value-type=\"date\" office:date-value=\"" + value + "\"><text:p>" + text +
            "</text:p></table:table-cell></table:table-row>";
  Write("<table:table table:name=\"People\">" + names + rows + "</table:table>");
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "a@x.example\t04.03.1943", "a@x.example\t3/4/1904 10:04",
                                  "a@x.example\t4. März 1943", "a@x.example\t03/11"));
}

TEST_F(OdsFile, DatesInDigitsHaveTheOrderOfTheLanguage) {
  const std::string former = InterfaceLanguage();
  Write("<table:table table:name=\"People\">" + names +
        R"x(<table:table-row><table:table-cell><text:p>a@x.example</text:p></table:table-cell><table:table-cell
              office:value-type="date" office:date-value="2004-10-05"><text:p>10/05/04</text:p></table:table-cell>
            </table:table-row><table:table-row><table:table-cell><text:p>b@x.example</text:p></table:table-cell><table:table-cell
              office:value-type="date" office:date-value="2004-10-05"><text:p>05/10/2004</text:p></table:table-cell>
            </table:table-row></table:table>)x");
  for (const auto &[language, monthFirst, dayFirst] :
       {std::tuple("de", "05/10/2004", "05/10/2004"), {"us", "10/05/2004", "05.10.2004"}}) {
    SetLanguage(language);
    EXPECT_THAT(Read(), ElementsAre("Email|Name", std::string("a@x.example\t") + monthFirst,
                                    std::string("b@x.example\t") + dayFirst));
  }
  SetLanguage(former);
}

TEST_F(OdsFile, MergedCellsHaveTheirValueInEachRow) {
  Write("<table:table table:name=\"People\">" + names +
        R"x(<table:table-row><table:table-cell><text:p>a@x.example</text:p></table:table-cell>
              <table:table-cell table:number-rows-spanned="2"><text:p>Meier</text:p></table:table-cell></table:table-row>
            <table:table-row><table:table-cell><text:p>b@x.example</text:p></table:table-cell><table:covered-table-cell/>
              </table:table-row>
            <table:table-row><table:table-cell><text:p>c@x.example</text:p></table:table-cell></table:table-row>
            </table:table>)x");
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "a@x.example\tMeier", "b@x.example\tMeier", "c@x.example\t"));
}

TEST_F(OdsFile, FormulasWithoutResultsAreNamed) {
  const auto write = [&](const std::string &result) {
    Write(
        "<table:table table:name=\"People\">" + names +
        "<table:table-row><table:table-cell table:formula=\"of:=[.B2]\">" + result +
        "</table:table-cell><table:table-cell><text:p>Ann</text:p></table:table-cell></table:table-row></table:table>");
  };
  write("<text:p/>"); // calculated, and empty
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "\tAnn"));
  write("");
  EXPECT_THROW(Read(), ETovarelle) << "nobody knows who is meant";
}

TEST_F(OdsFile, ValuesWithoutTheirTextsAreRefused) {
  const auto write = [&](const std::string &cell) {
    Write("<table:table table:name=\"People\">" + names +
          "<table:table-row><table:table-cell><text:p>a@x.example</text:p>" + "</table:table-cell>" + cell +
          "</table:table-row></table:table>");
  };
  write("<table:table-cell office:value-type=\"float\" office:value=\"1035\"/>"); // 01035
  EXPECT_THROW(Read(), ETovarelle);
  write("<table:table-cell office:value-type=\"string\" table:formula=\"=A1\"><text:p>Mrs</text:p></table:table-cell>");
  EXPECT_THAT(Read(), ElementsAre("Email|Name", "a@x.example\tMrs"));
}

TEST_F(OdsFile, AProtectedOneIsntCalledDamaged) {
  CompressStreams(file, {{"META-INF/manifest.xml", "<manifest><file-entry><encryption-data/></file-entry></manifest>"},
                         {"content.xml", "\x01\x02"}});
  try {
    OpenSheetFile(file);
    ADD_FAILURE();
  } catch (const ETovarelle &error) {
    EXPECT_EQ(error.what(), LocFormat("qsSheetProtected", "people.ods"));
  }
}

TEST_F(OdsFile, HiddenRowsKeepNobodyWaiting) {
  const auto write = [&](const std::string &repeated, int rows) {
    const std::string row = "<table:table-row table:visibility=\"filter\"" + repeated +
                            "><table:table-cell table:number-columns-repeated=\"600\"><text:p>" +
                            std::string(30'000, 'x') + "</text:p></table:table-cell></table:table-row>";
    std::string all;
    for (int i = 0; i < rows; ++i) all += row;
    Write("<table:table table:name=\"People\">" + names + all + "</table:table>");
  };
  write(" table:number-rows-repeated=\"1000000\"", 1);
  TSheetRows rows;
  OpenSheetFile(file)->Read("People", rows);
  EXPECT_EQ(rows.TakeList("people.ods").HiddenRows, 1'000'000);

  struct : TProgress {
    bool Step(int64_t, int64_t) override { return false; }
    void Say(std::string_view) override {}
  } stopped;
  write("", 3);
  TSheetRows few(&stopped);
  EXPECT_THROW(OpenSheetFile(file)->Read("People", few), EAbort);
}

/// A few kilobytes may say that all cells of a sheet are the same.
TEST_F(OdsFile, RepeatedCellsTakeNoGigabytes) {
  Write("<table:table table:name=\"People\"><table:table-row table:number-rows-repeated=\"1048576\"><table:table-cell "
        "table:number-columns-repeated=\"16384\"><text:p>" +
        std::string(30'000, 'x') + "</text:p></table:table-cell></table:table-row></table:table>");
  EXPECT_THROW(Read(), ETovarelle);
}

} // namespace

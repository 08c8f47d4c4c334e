#include "exchange/sheets/ListSources.h"
#include "base/Files.h"
#include "exchange/sheets/Workbook.h"
#include "shared/Archive.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

class ListSources : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    AddFileSources(sources, ask);
  }
  TTemporaryFolder disk{MemoryDisk()};
  TScriptedAsk ask;
  TListSources sources;
};

TEST_F(ListSources, PeopleBelowAHeader) {
  std::string rows = "<row><c t=\"str\"><v>Email</v></c></row>";
  for (int i = 0; i < 2000; ++i) rows += "<row><c t=\"str\"><v>" + std::to_string(i) + "@x.example</v></c></row>";
  const std::string file = disk / "people.xlsx";
  WriteWorkbook(file, {{"Empty", ""}, {"People", rows}});
  ask.AnswerChoice(1);
  const auto list = sources.Read(RecipientSource::Text, {.File = file});
  ASSERT_TRUE(list);
  EXPECT_EQ(list->List.GetCount(), 2000);
  EXPECT_EQ(list->Source, file);
  WriteFile(disk / "~$people.xlsx", "\x04"
                                    "Ann"); // she has it open
  ask.AnswerChoice(1);
  const auto open = sources.Read(RecipientSource::Text, {.File = disk / "~$people.xlsx"});
  EXPECT_TRUE(open && open->Source == file);
  ask.AnswerChoice(std::nullopt);
  EXPECT_FALSE(sources.Read(RecipientSource::Database, {.File = file}));
}

/// Whoever takes the proposal mustn't block the customers.
TEST_F(ListSources, ABlocklistIsAskedAboutAsOne) {
  struct : TScriptedAsk {
    std::optional<int> AskChoice(const TChoiceQuestion &question) override {
      Asked.push_back(question.text);
      return question.chosen;
    }
  } hurried;
  AddFileSources(sources, hurried);
  const auto row = [](const char *value) { return "<row><c t=\"str\"><v>" + std::string(value) + "</v></c></row>"; };
  const std::string file = disk / "shop.xlsx";
  WriteWorkbook(file,
                {{"Kunden", row("Email") + row("ann@x.example")}, {"Abgemeldet", row("Email") + row("no@x.example")}});
  const auto read = [&](bool isForBlocklist) {
    const auto list = sources.Read(RecipientSource::Text, {.File = file, .TakesHiddenRows = isForBlocklist});
    return std::string(list->List.Get(0).GetField(0));
  };
  EXPECT_EQ(read(false), "ann@x.example");
  EXPECT_EQ(read(true), "no@x.example");
  EXPECT_THAT(hurried.Asked, testing::ElementsAre(Loc("qsSheetChooseTable"), Loc("qsListChooseTable")));
}

TEST_F(ListSources, TheSheetWithThePeopleIsProposed) {
  struct : TScriptedAsk {
    std::optional<int> AskChoice(const TChoiceQuestion &question) override { return question.chosen; }
  } hurried;
  AddFileSources(sources, hurried);
  const auto row = [](const char *value) { return "<row><c t=\"str\"><v>" + std::string(value) + "</v></c></row>"; };
  const std::string no = row("no@x.example"), file = disk / "shop.xlsx";
  WriteWorkbook(file, {{"Info", row("Questions?") + row("office@x.example")},
                       {"Abgemeldet", row("Email") + no + no + no},
                       {"Towns", row("Town") + row("Lyon") + row("Nice")},
                       {"2025", row("Email") + row("ann@x.example") + row("ben@x.example")}});
  const auto list = sources.Read(RecipientSource::Text, {.File = file});
  ASSERT_TRUE(list);
  EXPECT_EQ(list->List.Get(0).GetField(0), "ann@x.example");
}

TEST_F(ListSources, WhoStopsTheReadingGetsNoPartOfTheList) {
  std::string rows;
  for (int i = 0; i < 5000; ++i) rows += "<row><c t=\"str\"><v>" + std::to_string(i) + "@x.example</v></c></row>";
  const std::string file = disk / "people.xlsx";
  WriteWorkbook(file, {{"People", rows}});
  ask.StopAtStep(3);
  EXPECT_FALSE(sources.Read(RecipientSource::Database, {.File = file}));
}

TEST_F(ListSources, OneHugeCellKeepsNobodyWaiting) {
  struct : TScriptedAsk, TProgress {
    int Steps = 0;
    bool Step(int64_t, int64_t) override { return ++Steps < 5; }
    void Say(std::string_view) override {}
    void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &work) override {
      work(*this);
    }
  } stopping;
  AddFileSources(sources, stopping);
  const std::string file = disk / "people.xlsx";
  WriteWorkbook(file, {{"People", "<row><c t=\"str\"><v>a@x.example" + std::string(8 << 20, ' ') + "</v></c></row>"}});
  EXPECT_FALSE(sources.Read(RecipientSource::Database, {.File = file}));
  EXPECT_EQ(stopping.Steps, 5);
}

TEST_F(ListSources, WhereLibreOfficeHasWrittenZeroForATitleThePersonDecides) {
  ExtractArchive(std::string(std::getenv("TEST_DATA")) + "files.zip", disk.Path());
  const auto read = [&] { return sources.Read(RecipientSource::Text, {.File = disk / "titles.xls"}); };
  ask.Answer(Modal::No);
  EXPECT_FALSE(read());
  EXPECT_THAT(ask.Asked, testing::ElementsAre(LocFormat("qsSheetOnlyZeros", "B"))) << "C has a 2 among its zeros";
  ask.Answer(Modal::Yes);
  const auto list = read();
  ASSERT_TRUE(list);
  EXPECT_EQ(list->List.Get(0).TabLine(), "ann@x.example\t0\t2");
}

TEST_F(ListSources, ADownloadThatWasCutOffIsToldAsDamaged) {
  const std::string whole = disk / "people.xlsx", half = disk / "half.xlsx";
  WriteWorkbook(whole, {{"People", "<row><c t=\"str\"><v>a@x.example</v></c></row>"}});
  WriteFile(half, ReadFile(whole).substr(0, static_cast<size_t>(FileSize(whole) / 2)));
  EXPECT_FALSE(sources.Read(RecipientSource::Text, {.File = half}));
  EXPECT_THAT(ask.Asked, testing::ElementsAre(LocFormat("qsSheetDamaged", "half.xlsx")));
}

} // namespace

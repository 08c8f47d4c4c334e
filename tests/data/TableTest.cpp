// Rows, columns, keys and searches of a table in memory.
#include "data/DataList.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

std::vector<std::string> Column(const TRowList &rows, int field = 0) {
  std::vector<std::string> values;
  for (const TRow row : rows)
    values.emplace_back(row.GetField(field));
  return values;
}

std::unique_ptr<TDataList> Table(std::string_view text) {
  auto table = std::make_unique<TDataList>();
  EXPECT_TRUE(table->LoadFromText(text)) << table->LastError();
  return table;
}

TEST(Rows, FieldsAreReadAndWritten) {
  const auto table = Table("Nom\tVille\tNote\r\nLéa\tLyon\t1\r\nBob\r\n");
  const TRow bob = table->Get(1);
  EXPECT_EQ(bob.GetField(2), "");
  bob.SetField(2, "a\tb\r\nc");
  EXPECT_EQ(bob.Getline(), "Bob\t\ta b c");
  bob.SetField(1, bob.GetField(2)); // a text of the row itself
  bob.SetField(2, "");
  bob.SetField(7, "outside");
  EXPECT_EQ(bob.Getline(), "Bob\ta b c\t");
  EXPECT_EQ(table->Get(0).GetInteger(2), 1);
  EXPECT_EQ(table->Get(0).GetInteger(0), 0);
  EXPECT_FALSE(table->Get(2));
  EXPECT_EQ(table->Get(2).GetField(0), "");
}

TEST(Rows, HandlesSurviveSortingAndRemoval) {
  const auto table = Table("Nom\nc\na\nb\n");
  const TRow c = table->Get(0), a = table->Get(1);
  table->Rows().Sort(0, CompareType::Plain);
  EXPECT_EQ(table->IndexOf(c), 2);
  a.SetFlag(RowFlag::ToDelete, true);
  table->Rows().PackToDelete();
  EXPECT_FALSE(a);
  EXPECT_EQ(a.GetField(0), "");
  EXPECT_EQ(c.GetField(0), "c");
  EXPECT_EQ(table->IndexOf(c), 1);
  EXPECT_EQ(table->IndexOf(a), -1);
}

TEST(Rows, CopyOfATableGoesItsOwnWay) {
  const auto table = Table("Nom\na\nb\n");
  table->Get(0).SetField(0, "edited");
  TDataList copy(*table);
  table->Get(0).SetField(0, "original again");
  copy.Get(1).SetField(0, "copied");
  copy.AddLine("new");
  EXPECT_THAT(Column(table->Rows()), ElementsAre("original again", "b"));
  EXPECT_THAT(Column(copy.Rows()), ElementsAre("edited", "copied", "new"));
}

TEST(Rows, ManyEditsDontPileUp) {
  TDataList table;
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  for (int i = 0; i < 1000; ++i)
    table.AddLine(std::to_string(i));
  const std::string filling(1000, 'x');
  for (int round = 0; round < 60; ++round) // 60 MB written in all
    for (int i = 0; i < 1000; ++i)
      table.Get(i).SetField(0, std::to_string(i + round) + filling);
  EXPECT_LT(table.TextBytes(), 30u << 20);
  EXPECT_EQ(table.Get(500).GetField(0), "559" + filling);
}

TEST(Sorting, ByTextNumberAndSeveralKeys) {
  const auto table = Table("Nom\tNombre\tNote\nzoé\tA\t10\nÉmile\tB\t9\nemile\tA\t-2,5\n\tC\t\nZoe\tD\t9\n");
  table->Fields()[2].Type = FieldType::Dec;
  table->Rows().Sort(0, CompareType::Plain);
  EXPECT_THAT(Column(table->Rows()), ElementsAre("", "Émile", "emile", "zoé", "Zoe")); // equal ones keep their order
  table->Rows().Sort(2, CompareType::ByType);
  EXPECT_THAT(Column(table->Rows(), 2), ElementsAre("", "-2,5", "9", "9", "10"));
  const TSortKey keys[] = {{0, CompareType::Plain, true}, {2, CompareType::ByType, false}};
  table->Rows().Sort(keys);
  EXPECT_THAT(Column(table->Rows(), 2), ElementsAre("9", "10", "-2,5", "9", ""));
  table->Rows().Sort(0, CompareType::Length, false);
  EXPECT_THAT(Column(table->Rows()), ElementsAre("emile", "Émile", "Zoe", "zoé", ""));
}

} // namespace

// What people did to a table is taken back and done again.
#include "data/ListHistory.h"
#include "data/DataList.h"
#include <gmock/gmock.h>

namespace {

// Each test gets a fresh table of three rows and a history bound to it while it was still empty;
// the loading in SetUp doesn't count as a step.
class ListHistory : public testing::Test {
protected:
  void SetUp() override { ASSERT_TRUE(list.LoadFromText("Name\tCity\nAnn\tRome\nBob\tOslo\nCem\tBonn\n")); }
  // Joins the captions with commas and adds the first two fields of each row:
  // Name,City/Ann,Rome/Bob,Oslo/Cem,Bonn. A third column would show in the captions only.
  std::string Text() const {
    std::string text = list.Fields().Header(',');
    for (const TRow row : list.Rows()) text += "/" + std::string(row.GetField(0)) + "," + std::string(row.GetField(1));
    return text;
  }
  // The step lasts as long as the local object, so all that change does, even several edits, is
  // undone as one.
  void Do(const std::function<void()> &change) {
    const TListHistory::TStep step(history);
    change();
  }
  void Delete(const TRow &row) {
    row.SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
  }

  // The history works on this list, so the list is declared first: it is built before the history
  // and destroyed after it.
  TDataList list;
  TListHistory history{list};
};

TEST_F(ListHistory, EachStepIsTakenBackAndDoneAgain) {
  const TRow ann = list.Get(0), bob = list.Get(1);
  bob.SetFlag(RowFlag::Marked, true);
  const std::function<void()> steps[] = {
      [&] { Delete(bob); },
      [&] { ann.SetField(1, "Paris"); },
      [&] { list.InsertLine(0, "Dan\tKiev"); },
      [&] { list.Rows().Sort(1, CompareType::Plain); },
      [&] { list.InsertColumn(0, FieldType::Str, ContentKind::None, "Title"); },
      [&] { list.DeleteColumn(1); },
      [&] { list.DeleteColumn(0), Delete(ann), list.AddLine("Eve"); },
  };
  // texts[i] is the table before step i and texts[i + 1] the one after it, hence the different
  // indexes for undo and redo below.
  std::vector<std::string> texts = {Text()};
  for (const auto &step : steps) Do(step), texts.push_back(Text());
  for (int round = 0; round < 2; ++round) {
    for (size_t i = std::size(steps); i-- > 0;) {
      ASSERT_TRUE(history.CanUndo());
      history.Undo();
      EXPECT_EQ(Text(), texts[i]) << "back before step " << i;
    }
    EXPECT_FALSE(history.CanUndo());
    // The first step deleted this row. The handle taken before must name it again, with its mark
    // but without the flag that deleted it.
    EXPECT_EQ(list.Get(1), bob);
    EXPECT_TRUE(bob.GetFlag(RowFlag::Marked) && bob.GetFlag(RowFlag::Shown) && !bob.GetFlag(RowFlag::ToDelete));
    for (size_t i = 0; i < std::size(steps); ++i) {
      history.Redo();
      EXPECT_EQ(Text(), texts[i + 1]) << "step " << i << " again";
    }
  }
}

TEST_F(ListHistory, TheRowThatCameBackIsTold) {
  const TRow bob = list.Get(1);
  Do([&] { Delete(bob); });
  // With Bob gone, row 1 is Cem, so the first undo returns Cem's row and the second one Bob's.
  Do([&] { list.Get(1).SetField(0, "Can"); });
  EXPECT_EQ(history.Undo().GetField(0), "Cem");
  EXPECT_EQ(history.Undo(), bob);
  const TRow added = list.AddLine("Dan"); // never has the number of one that was there
  Do([&] { Delete(added); });
  EXPECT_NE(list.AddLine("Eve").Id(), added.Id());
}

TEST_F(ListHistory, MarksOfAStepGoWithItAndThoseOfPeopleStay) {
  const TRow ann = list.Get(0), bob = list.Get(1), cem = list.Get(2);
  cem.SetFlag(RowFlag::Marked, true);
  Do([&] {
    ann.SetField(0, "?");
    ann.SetFlag(RowFlag::Marked, true);
  });
  // Set after the step and outside it, so undoing the step may clear Ann's mark only.
  bob.SetFlag(RowFlag::Marked, true);
  for (const bool isDone : {false, true, false}) {
    isDone ? history.Redo() : history.Undo();
    EXPECT_EQ(ann.GetFlag(RowFlag::Marked), isDone);
    EXPECT_TRUE(bob.GetFlag(RowFlag::Marked) && cem.GetFlag(RowFlag::Marked));
  }
}

TEST_F(ListHistory, WhatOthersChangeEndsIt) {
  const std::function<void()> changes[] = {
      [&] { list.Get(0).SetField(0, "Eve"); },
      [&] { list.Fields()[0].FName = "First"; },
      [&] { list = TDataList(list); },
  };
  for (const auto &change : changes) {
    // Switches between two cities, so that the step really changes something in each pass.
    Do([&] { list.Get(1).SetField(1, list.Get(1).GetField(1) == "Oslo" ? "Bergen" : "Oslo"); });
    EXPECT_TRUE(history.CanUndo());
    change();
    const std::string now = Text();
    EXPECT_FALSE(history.CanUndo());
    history.Undo();
    EXPECT_EQ(Text(), now);
  }
  list.Get(0).SetFlag(RowFlag::Marked, true);
  Do([&] { list.Get(1).SetField(1, "Rome"); });
  list.Get(0).SetFlag(RowFlag::Marked, false);
  history.Follow([&] { list.InsertColumn(-1, FieldType::Str, ContentKind::None, "Link"); });
  EXPECT_TRUE(history.CanUndo()) << "marks, and what is made again";
}

TEST_F(ListHistory, LettersAreOneStepAndNothingIsNone) {
  const TRow ann = list.Get(0);
  const std::string before = Text();
  Do([&] { list.Get(2).SetField(0, "Can"); });
  // Steps with the same cell are joined into one. It ends with "Ann", as it began, so it vanishes
  // and a single undo reaches the edit of Cem.
  for (const char *typed : {"A", "An", "Ann", "Anna", "Ann"}) {
    const TListHistory::TStep step(history, TListHistory::CellOf(ann, 0));
    ann.SetField(0, typed);
  }
  history.Undo(); // of the letters nothing is left
  EXPECT_EQ(Text(), before);
}

TEST_F(ListHistory, TheOldestStepsGoWhenAllHoldTooMuch) {
  list.Get(0).SetField(0, std::string(100'000, 'a'));
  history.MostBytes = 1'000'000;
  // 25 steps, each with a text of 100,000 bytes, against a limit of 1,000,000: some must go, but
  // the latest few have to stay.
  for (char c = 'b'; c <= 'z'; ++c) Do([&] { list.Get(0).SetField(0, std::string(100'000, c)); });
  int steps = 0;
  for (; history.CanUndo(); ++steps) history.Undo();
  EXPECT_GT(steps, 2);
  EXPECT_LT(steps, 12);
}

} // namespace

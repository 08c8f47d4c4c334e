#include "deliverability/EditedList.h"
#include "base/Files.h"
#include "deliverability/lists/ListChange.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::UnorderedElementsAre;

class EditedList : public testing::Test {
protected:
  void Open(const char *name, std::initializer_list<std::string> lines) {
    ChangeList(folder / name, [&](TDataList &rows) {
      for (const std::string &line : lines) rows.AddLine(line);
      return true;
    });
    list.Open(folder / name);
  }
  static std::vector<std::string> Lines(const TDataList &rows) {
    std::vector<std::string> lines;
    for (const TRow row : rows.Rows()) lines.emplace_back(row.TabLine());
    return lines;
  }
  std::vector<std::string> OnDisk() {
    TDataList rows;
    LoadList(rows, list.Path());
    return Lines(rows);
  }
  TTemporaryFolder folder;
  TEditedList list;
};

TEST_F(EditedList, SavingKeepsWhoWasAddedToTheFileMeanwhile) {
  Open("Mine.dbe", {"old@x", "gone@x"});
  list.SetEntry(list.Rows.Get(0), "new@x");
  list.Delete({list.Rows.Get(1)}, [](const TRow &) { return true; });
  list.Paste({}, "typed@x\n\n  ");
  AddToBlacklist(list.Path(), {"unsubscribed@x", "TYPED@x"});
  list.Insert();
  EXPECT_TRUE(list.IsDirty());
  list.Save();
  EXPECT_FALSE(list.IsDirty());
  EXPECT_THAT(OnDisk(), UnorderedElementsAre("new@x", "typed@x", "unsubscribed@x"));
  EXPECT_THAT(Lines(list.Rows), UnorderedElementsAre("new@x", "typed@x", "unsubscribed@x"));
}

TEST_F(EditedList, SavingKeepsWhatACollectionRenewed) {
  Open(ListName::Bounces, {"a@x\tC1\t552\t20240101", "b@x\tC1\t552\t20240101"});
  list.SetEntry(list.Rows.Get(1), "bob@x");
  ChangeList(list.Path(), [](TDataList &rows) {
    rows.Get(0).SetField(ListColumn::Date, "20240303");
    rows.AddLine("a@x\t¤POP¤\t\t20240303");
    return true;
  });
  list.Save();
  EXPECT_THAT(OnDisk(),
              UnorderedElementsAre("a@x\tC1\t552\t20240303", "a@x\t¤POP¤\t\t20240303", "bob@x\tC1\t552\t20240101"));
}

TEST_F(EditedList, EntriesByHandAreDatedTodayWithoutSourceOrType) {
  Open(ListName::Abuses, {});
  list.Paste({}, "a@x\r\nAnn\tb@x.example\r\nc@x\r\n");
  EXPECT_EQ(list.Insert(), list.Insert()) << "an empty row is filled in before there is another";
  const std::string date = ListDate();
  EXPECT_THAT(Lines(list.Rows),
              ElementsAre("a@x\t\t\t" + date, "b@x.example\t\t\t" + date, "c@x\t\t\t" + date, "\t\t\t" + date));
  list.Save();
  EXPECT_EQ(OnDisk().size(), 3u) << "rows without address are dropped";
}

TEST_F(EditedList, AddressesCopiedFromAMailAreTakenWithoutWhatIsAround) {
  Open("Mine.dbe", {});
  list.Paste({}, "\"Ann\" <a@x.example>, b@x.example; "
                 "c@x.example\r\nd@x.example;Dan\r\nnobody\r\nEve\te@x.example\tboss@x.example");
  list.SetEntry(list.Insert(), " Fay <f@x.example>");
  list.SetEntry(list.Insert(), "Gil Ray g@x.example");
  list.SetEntry(list.Insert(), "@whole.example");
  list.SetEntry(list.Insert(), "@two.example, h@x.example");
  EXPECT_THAT(Lines(list.Rows),
              ElementsAre("a@x.example", "b@x.example", "c@x.example", "d@x.example", "nobody", "e@x.example",
                          "f@x.example", "g@x.example", "*@whole.example", "@two.example, h@x.example"));
}

TEST_F(EditedList, ADomainAmongAddressesMeansEverybodyThere) {
  Open("Mine.dbe", {});
  for (const char *typed : {"a.example", "https://www.b.example/contact", "nobody", ".ru", "c.example Ltd"})
    list.SetEntry(list.Insert(), typed);
  list.Paste({}, "d.example\r\ne@x.example");
  EXPECT_THAT(Lines(list.Rows), ElementsAre("*@a.example", "*@b.example", "nobody", "*@.ru", "c.example Ltd",
                                            "*@d.example", "e@x.example"));
}

TEST_F(EditedList, WhatIsDoneToAnAddressIsDoneToAllItsRows) {
  Open(ListName::Bounces, {"a@x\t¤POP¤\t\t20240101", "A@x\t¤EML¤\t\t20240101", "a@x\tC1\t552\t20240101"});
  list.SetEntry(list.Rows.Get(0), "b@x");
  const TBounceColumns columns = list.Columns();
  EXPECT_EQ(list.Delete({list.Rows.Get(0)}, [&](const TRow &row) { return !IsRoutingRow(row, columns); }), 2);
  EXPECT_THAT(Lines(list.Rows), ElementsAre("b@x\tC1\t552\t20240101"));
}

TEST_F(EditedList, ImportingTwiceAddsOnce) {
  Open(ListName::Bounces, {"a@x.example\t¤POP¤\t\t20240101"});
  EXPECT_EQ(list.Import({"a@x.example", " A@X.example ", "nobody", ""}), 2);
  EXPECT_EQ(list.Import({"a@x.example"}), 1);
  EXPECT_EQ(list.Rows.GetCount(), 2);
  Open("Some.dbd", {"x.example"});
  EXPECT_EQ(list.Import({"@X.example", ".ru"}), 2);
  EXPECT_THAT(Lines(list.Rows), ElementsAre(".ru", "x.example"));
}

TEST_F(EditedList, AChangeOnTheDiskIsToldWhenItIsDone) {
  Open("Mine.dbe", {"a@x"});
  EXPECT_FALSE(list.HasChangedOnDisk());
  AddToBlacklist(list.Path(), {"b@x"});
  EXPECT_FALSE(list.HasChangedOnDisk()) << "the other program may still be writing";
  EXPECT_TRUE(list.HasChangedOnDisk());
  list.KeepAgainstDisk();
  EXPECT_FALSE(list.HasChangedOnDisk());
}

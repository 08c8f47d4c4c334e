#include "deliverability/ShownRows.h"
#include "base/Files.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

class ShownRows : public testing::Test {
protected:
  ShownRows() {
    SetLanguage("us");
    LoadLanguage();
    WriteFile(folder / "BouncesDef.dat", "[Causes]\r\n0=rc_Full¤soft¤552¤cfg\r\n1=rc_Gone¤hard¤550,551¤ncfg\r\n"
                                         "2=rc_NoReason¤soft¤-100¤cfg\r\n");
    causes.LoadBouncesDef(folder.Path());
  }
  void Open(const char *name, std::initializer_list<std::string> lines) {
    ChangeList(folder / name, [&](TDataList &rows) {
      for (const std::string &line : lines) rows.AddLine(line);
      return true;
    });
    list.Open(folder / name);
    shown.SetCampaign("OWN");
    shown.Refresh();
  }
  /// Address and source of what is shown.
  std::vector<std::string> Shown() const {
    std::vector<std::string> lines;
    for (const TRow row : list.Rows.Rows())
      if (row.GetFlag(RowFlag::Shown))
        lines.push_back(std::string(row.GetField(0)) + " " + std::string(row.GetField(ListColumn::Source)));
    return lines;
  }
  std::vector<std::string> Keys() {
    std::vector<std::string> keys;
    for (int i = 0; i < list.View.Keys().GetCount(); ++i)
      keys.push_back(std::string(list.View.Keys().getKeyValue(i)) + "=" +
                     std::to_string(list.View.Keys().GetKeyCount(i)));
    return keys;
  }
  void Tick(std::initializer_list<std::string_view> keys) {
    list.View.ClearKeyFilters();
    for (const std::string_view key : keys) list.View.AddKeyFilter(list.View.Keys().IndexOf(key));
    shown.Refresh();
  }
  TTemporaryFolder folder;
  TBounceCauses causes;
  TEditedList list;
  TShownRows shown{list, &causes};
};

TEST_F(ShownRows, EachTabShowsItsOwnBouncesAndAnAddressOnce) {
  Open(ListName::Bounces,
       {"a@x\tOLD\t552\t20240101", "a@x\tOWN\t552\t20240101", "a@x\tZZZ\t550\t20240101", "b@x\t¤POP¤\t\t20240101",
        "b@x\t¤EML¤\t\t20240101", "c@x\t\t\t20240101", "d@x\t¤POP¤\t550\t20240101", "e@x\t¤NEW¤\t\t20240101"});
  shown.SetPart(ListPart::Collected);
  EXPECT_THAT(Shown(), ElementsAre("b@x ¤EML¤", "c@x "));
  EXPECT_EQ(shown.GetBouncesCount(), 2);
  shown.SetPart(ListPart::Routing);
  EXPECT_THAT(Shown(), ElementsAre("a@x OWN", "d@x ¤POP¤"));
}

TEST_F(ShownRows, ACauseHidesItsBouncesAndKeepsItsCount) {
  Open(ListName::Bounces, {"a@x\tC1\t552\t20240101", "b@x\tC1\t551\t20240101", "c@x\tC1\t\t20240101",
                           "d@x\tC1\t999\t20240101", "e@x\tC1\t550\t20240101"});
  shown.SetPart(ListPart::Routing);
  const auto count = [&](size_t cause) { return shown.GetCountBounceCause(causes.Causes()[cause]); };
  EXPECT_THAT((std::vector{count(0), count(1), count(2), count(3)}), ElementsAre(1, 2, 1, 1));
  shown.ChangeCauseVisibility(causes.Causes()[1]);
  EXPECT_THAT(Shown(), ElementsAre("a@x C1", "c@x C1", "d@x C1"));
  EXPECT_EQ(count(1), 2);
  EXPECT_EQ(shown.GetBouncesCount(), 5);
  shown.ChangeCauseVisibility(causes.Causes()[3]);
  EXPECT_THAT(Shown(), ElementsAre("a@x C1", "c@x C1"));
  shown.ChangeCauseVisibility(causes.Causes()[1]);
  EXPECT_TRUE(shown.IsCauseVisible(causes.Causes()[1]));
  EXPECT_EQ(Shown().size(), 4u);
}

TEST_F(ShownRows, AFewChangesFindTheirPlaceAmongMany) {
  Open(ListName::Abuses, {"a@x\tOLD\t\t20240101", "c@x\tOLD\t\t20240101", "d@x\t\t\t20240101"});
  list.Paste({}, "C@x\nb@x");
  shown.Refresh();
  EXPECT_THAT(Shown(), ElementsAre("a@x OLD", "d@x ", "C@x ", "b@x ")) << "typed, so before the campaign's";
  list.SetEntry(list.Rows.Get(2), "b@x");
  shown.Refresh();
  EXPECT_EQ(Shown().size(), 3u);
  list.Delete({list.Rows.Get(2)}, [](const TRow &) { return true; });
  list.SetEntry(list.Rows.Get(0), "z@x");
  shown.Refresh();
  EXPECT_THAT(Shown(), ElementsAre("z@x OLD", "C@x "));
}

TEST_F(ShownRows, GroupsKeepTheirTicksOverAReload) {
  Open(ListName::Bounces, {"a@x.fr\t¤POP¤\t\t20240101", "b@y.fr\t¤POP¤\t\t20240101", "c@y.fr\t\t\t20240101"});
  shown.SetPart(ListPart::Collected);
  shown.GroupBy(GroupedBy::Domain);
  EXPECT_THAT(Keys(), ElementsAre("x.fr=1", "y.fr=2"));
  Tick({"y.fr"});
  EXPECT_THAT(Shown(), ElementsAre("b@y.fr ¤POP¤", "c@y.fr "));
  shown.KeepGroups();
  list.Reload();
  shown.Refresh();
  EXPECT_THAT(Shown(), ElementsAre("b@y.fr ¤POP¤", "c@y.fr "));

  list.Rows.Get(0).SetFlag(RowFlag::Marked, true);
  shown.GroupBy(GroupedBy::Mark);
  Tick({Loc("qsDTL_Marked")});
  EXPECT_THAT(Shown(), ElementsAre("a@x.fr ¤POP¤"));
  shown.SetPart(ListPart::Routing);
  EXPECT_EQ(shown.Grouped(), GroupedBy::Nothing) << "each tab has groups of its own";
  shown.SetPart(ListPart::Collected);
  EXPECT_THAT(Shown(), ElementsAre("a@x.fr ¤POP¤"));
}

TEST_F(ShownRows, SourcesAreGroupedAndFallBackWhenTheirRowsAreGone) {
  Open(ListName::Abuses, {"a@x\tOWN\t\t20240101", "a@x\tOLD\t\t20240101", "b@x\tOLD\t\t20240101",
                          "b@x\tOLDER\t\t20240101", "c@x\t\t\t20240101"});
  EXPECT_THAT(Shown(), ElementsAre("a@x OWN", "b@x OLD", "c@x "));
  shown.GroupBy(GroupedBy::Source);
  EXPECT_THAT(Keys(), ElementsAre("=1", "OWN=1", "¤OTCA¤=2"));
  Tick({"OWN"});
  EXPECT_THAT(Shown(), ElementsAre("a@x OWN"));
  Tick({"", TShownRows::OtherCampaigns});
  EXPECT_THAT(Shown(), ElementsAre("a@x OLD", "b@x OLD", "c@x "));
  Tick({"OWN"});
  list.Delete({list.Rows.Get(0)}, [](const TRow &row) { return row.GetField(1) == "OWN"; });
  shown.Refresh();
  EXPECT_THAT(Shown(), ElementsAre("a@x OLD", "b@x OLD"));
}

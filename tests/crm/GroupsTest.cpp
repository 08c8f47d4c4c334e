#include "crm/GroupChecks.h"
#include "crm/SentCampaign.h"
#include "shared/Loc.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class GroupsTest : public testing::Test {
protected:
  /// A contact for each membership, with ids from 0.
  void AddPeople(const std::vector<TMembership> &memberships) {
    std::string rows;
    for (size_t i = 0; i < memberships.size(); ++i) rows += std::to_string(i) + "@x.example\t\t\r\n";
    TSentCampaign(folder / "Spring/", rows, {{"0@x.example", "202607011030", -1}}).ImportInto(store.Crm);
    for (size_t i = 0; i < memberships.size(); ++i)
      store.Groups.UpdateGroups(std::vector{static_cast<int64_t>(i)}, memberships[i], GroupMode::Replace,
                                [](size_t, const TMembership &) {});
  }
  const TTemporaryFolder folder;
  TStore store{folder / "CRM.db"};
};

TEST_F(GroupsTest, TheTreeFollowsTheTable) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(0, -1, 'A'), (1, 0, 'B'), (2, 5, 'C'), (7777776, 8, 'D'), "
                               "(8, 1, 'E')");
  ASSERT_TRUE(store.Groups.CreateGroupTree());
  EXPECT_THAT(store.Groups.TopGroups(), ElementsAre(0, 2));
  EXPECT_THAT(store.Groups.WithAllBelow(0), ElementsAre(0, 1, 8, 7777776));
  EXPECT_EQ(store.Groups.AddNewGroup(-1, "F"), 7777778) << "7777777 stands for no group";
  EXPECT_EQ(store.Groups.AddNewGroup(99, "G"), -1);
  EXPECT_EQ(store.Groups.GroupAlreadyPresentsSameLevel(0, "B"), 1);
  EXPECT_EQ(store.Groups.GroupAlreadyPresentsSameLevel(-1, "B"), -1);
  EXPECT_TRUE(store.Groups.RenameGroup(1, "Été"));
  EXPECT_EQ(store.Value("SELECT hex(Nom) FROM GROUPE WHERE IDGr = 1"), "C974E9");
}

TEST_F(GroupsTest, DeletingAGroupKeepsWhoIsElsewhere) {
  for (const bool withContacts : {false, true}) {
    SCOPED_TRACE(withContacts);
    store.Crm.Database().Execute("DELETE FROM CONTACT; DELETE FROM CONGROU; DELETE FROM GROUPE;"
                                 "UPDATE NUMERO SET Dernier = -1;"
                                 "INSERT INTO GROUPE VALUES(0, -1, 'A'), (1, 0, 'B'), (2, -1, 'X'), (3, -1, 'Y')");
    store.Groups.CreateGroupTree();
    AddPeople({{0}, {1}, {0, 2}, {0, 2, 3}, {0, 1}, {3}, {}});
    ASSERT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(0, withContacts));
    const std::string rows = "SELECT IDCo, IDGr FROM CONTACT ORDER BY IDCo";
    if (withContacts) EXPECT_THAT(store.Rows(rows, 2), ElementsAre("2|2", "3|-777", "4|7777777", "5|3", "6|7777777"));
    else
      EXPECT_THAT(store.Rows(rows, 2),
                  ElementsAre("0|7777777", "1|7777777", "2|2", "3|-777", "4|7777777", "5|3", "6|7777777"));
    EXPECT_THAT(store.Rows("SELECT IDCo, IDGr FROM CONGROU", 2), ElementsAre("3|2", "3|3"));
    EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ACTIVITE"), withContacts ? "0" : "1");
    EXPECT_THAT(store.Groups.TopGroups(), ElementsAre(2, 3));
  }
}

TEST_F(GroupsTest, WhoWasInADeletedSubgroupIsInTheGroupAbove) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'Customers'), (2, 1, 'VIP'), (3, -1, 'Press')");
  store.Groups.CreateGroupTree();
  AddPeople({{2}, {2, 3}, {1, 2}, {3}});
  ASSERT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(2, false));
  std::vector<TMembership> groups;
  for (int contact = 0; contact < 4; ++contact) groups.push_back(store.Groups.MembershipOf(contact));
  EXPECT_THAT(groups, ElementsAre(TMembership{1}, TMembership{1, 3}, TMembership{1}, TMembership{3}));
}

TEST_F(GroupsTest, ADraftKeepsNobodyElseWaiting) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'Customers'), (2, 1, 'VIP')");
  store.Groups.CreateGroupTree();
  AddPeople({{2}});
  TStore colleague(folder / "CRM.db");
  for (const bool commits : {false, true}) {
    store.Groups.BeginDraft();
    const int64_t added = store.Groups.AddNewGroup(1, "Good"), below = store.Groups.AddNewGroup(added, "Better");
    ASSERT_TRUE(store.Groups.RenameGroup(1, "Clients"));
    ASSERT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(2, false));
    EXPECT_GE(colleague.Groups.AddNewGroup(-1, commits ? "Later" : "Meanwhile"), 0) << colleague.Crm.LastError();
    TMembership chosen{below};
    if (!commits) ASSERT_TRUE(store.Groups.CreateGroupTree());
    else ASSERT_TRUE(store.Groups.CommitDraft(chosen)) << store.Crm.LastError();
    EXPECT_EQ(store.Groups.NamesOf(chosen, ""), commits ? "Better" : store.Groups.GetTextNoGroup());
  }
  EXPECT_THAT(store.Rows("SELECT Nom FROM GROUPE ORDER BY Nom"),
              ElementsAre("Better", "Clients", "Good", "Later", "Meanwhile"));
  EXPECT_EQ(store.Groups.MembershipOf(0), TMembership{1});
}

TEST_F(GroupsTest, GroupsAreAddedToEachContactsOwn) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'A'), (2, -1, 'B'), (3, -1, 'C')");
  store.Groups.CreateGroupTree();
  AddPeople({{1}, {2}, {}, {1, 2}});
  std::vector<TMembership> results;
  ASSERT_TRUE(store.Groups.UpdateGroups(std::vector<int64_t>{0, 1, 2, 3}, {3}, GroupMode::Add,
                                        [&](size_t, const TMembership &groups) { results.push_back(groups); }));
  EXPECT_THAT(results, ElementsAre(TMembership{1, 3}, TMembership{2, 3}, TMembership{3}, TMembership{1, 2, 3}));
  EXPECT_EQ(store.Groups.MembershipOf(0), results[0]);
  EXPECT_EQ(store.Groups.NamesOf(results[3], " | "), "A | B | C");
}

TEST_F(GroupsTest, WhatAColleagueDidToGroupsMeanwhileStays) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(1, -1, 'A'), (2, -1, 'B')");
  store.Groups.CreateGroupTree();
  AddPeople({{1}, {}});
  TStore colleague(folder / "CRM.db");
  const auto ignore = [](size_t, const TMembership &) {};
  const std::vector<int64_t> people{0, 1};

  store.Groups.BeginDraft();
  const TMembership shown = store.Groups.All();
  TMembership chosen{store.Groups.AddNewGroup(-1, "VIP")};
  colleague.Groups.CreateGroupTree();
  const int64_t vip = colleague.Groups.AddNewGroup(-1, "VIP"), unsubscribed = colleague.Groups.AddNewGroup(-1, "No");
  ASSERT_TRUE(colleague.Groups.UpdateGroups(people, {unsubscribed}, GroupMode::Add, ignore));
  ASSERT_TRUE(store.Groups.CommitDraft(chosen));
  EXPECT_THAT(chosen, ElementsAre(vip)) << "one group of that name";
  ASSERT_TRUE(store.Groups.UpdateGroups(people, chosen, GroupMode::Replace, ignore, shown));
  for (const int64_t contact : people)
    EXPECT_THAT(store.Groups.MembershipOf(contact), ElementsAre(vip, unsubscribed)) << "nobody saw that group";

  ASSERT_TRUE(colleague.Groups.DeleteAllGroupChildFromIDGr(2, false));
  EXPECT_FALSE(store.Groups.UpdateGroups(people, {2}, GroupMode::Replace, ignore));
  EXPECT_EQ(store.Crm.LastError(), Loc("qsCRMGroupGone"));
  EXPECT_THAT(store.Groups.MembershipOf(0), ElementsAre(vip, unsubscribed));
  EXPECT_FALSE(store.Groups.GetNodeByIDGr(2)) << "the tree is the present one";
}

TEST_F(GroupsTest, AnInnerChangeIsTakenBackWithTheOuterOne) {
  {
    TTransaction dialog(store.Crm.Database());
    const int64_t group = store.Groups.AddNewGroup(-1, "New");
    EXPECT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(group, false));
    EXPECT_GE(store.Groups.AddNewGroup(-1, "Newer"), 0);
  }
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM GROUPE"), "0");
}

TEST_F(GroupsTest, ChecksShowWhatIsChosen) {
  store.Crm.Database().Execute("INSERT INTO GROUPE VALUES(0, -1, 'A'), (1, 0, 'A1'), (2, 0, 'A2'), (3, -1, 'B')");
  store.Groups.CreateGroupTree();
  TGroupChecks checks(store.Groups);
  const auto states = [&] {
    std::string text;
    for (int id = 0; id < 4; ++id) text += std::to_string(static_cast<int>(checks.StateOf(id)));
    return text;
  };
  struct TCase {
    int64_t click;
    bool single;
    const char *states;
    TMembership chosen;
  };
  const TCase cases[] = {
      {1, false, "3211", {1}}, {2, false, "2221", {1, 2}}, {1, false, "3121", {2}},
      {2, false, "2111", {0}}, {3, false, "2112", {0, 3}}, {1, true, "3211", {1}},
      {3, true, "1112", {3}},  {0, false, "2112", {0, 3}}, {99, false, "1111", {}},
  };
  for (const TCase &step : cases) {
    checks.Toggle(step.click, step.single);
    EXPECT_EQ(states(), step.states) << step.click;
    EXPECT_EQ(checks.Chosen(), step.chosen) << step.click;
  }
  checks.Show({0, 1});
  checks.Toggle(3, false);
  EXPECT_THAT(checks.Chosen(), ElementsAre(0, 1, 3)) << "who is in a group and in one below it stays in both";
}

} // namespace

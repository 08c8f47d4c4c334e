#include "recipients/ListJoin.h"
#include "campaign/ReachedPeople.h"
#include "recipients/ColumnRules.h"
#include "recipients/RecipientRules.h"
#include "shared/Strings.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// "a Ann;b Bob": addresses and names.
TDataList ListOf(const std::string &people, const std::string &columns = "Email\tName") {
  TDataList list;
  std::string text = columns + "\r\n";
  for (const std::string &person : StringToList(people, ';')) text += Replace(person, " ", "\t") + "\r\n";
  list.LoadFromText(text, {.Separator = '\t', .Header = HeaderLine::Present});
  list.SetSplit('\t');
  NormaliseColumns(list, {});
  CorrectAddresses(list);
  return list;
}

std::string People(const TDataList &list) {
  std::string people;
  for (const TRow row : list.Rows()) {
    std::string person;
    for (int field = 0; field < list.GetfieldCount(); ++field)
      if (!list.Fields()[field].IsOwn()) person += (field ? " " : "") + Replace(row.GetField(field), "@x.example", "");
    people += (people.empty() ? "" : ";") + person;
  }
  return people;
}

std::string Full(const std::string &people) {
  std::string full;
  for (const std::string &person : StringToList(people, ';')) {
    const size_t end = std::min(person.find(' '), person.size());
    full += (full.empty() ? "" : ";") + person.substr(0, end) + "@x.example" + person.substr(end);
  }
  return full;
}

} // namespace

TEST(ListJoin, WhatBothHaveDoneStays) {
  struct TCase {
    const char *what, *before, *mine, *theirs, *joined;
    std::vector<std::string> disputed;
    const char *taken = nullptr; // theirs for the disputed ones
  };
  const TCase cases[] = {
      {"nobody has changed anything", "a Ann;b Bob", "a Ann;b Bob", "a Ann;b Bob", "a Ann;b Bob", {}},
      {"others have added somebody", "a Ann;b Bob", "a Ann;b Bob", "a Ann;c Cy;b Bob", "a Ann;c Cy;b Bob", {}},
      {"different people", "a Ann;b Bob;c Cy", "a Anne;c Cy", "a Ann;b Bob;c Cyd;d Di", "a Anne;c Cyd;d Di", {}},
      {"another address", "a Ann;b Bob", "a Ann;b Rob", "z Ann;b Bob", "z Ann;b Rob", {}},
      {"the same change", "a Ann", "a Anne;b Bob", "a Anne;b Bob", "a Anne;b Bob", {}},
      {"the same person",
       "a Ann;b Bob",
       "a Anne;b Bob",
       "a Anna;b Rob",
       "a Anne;b Rob",
       {"a@x.example"},
       "a Anna;b Rob"},
      {"changed here, deleted there", "a Ann;b Bob", "a Anne;b Bob", "b Bob", "a Anne;b Bob", {"a@x.example"}, "b Bob"},
      {"deleted here, changed there", "a Ann;b Bob", "b Bob", "a Anne;b Bob", "b Bob", {"a@x.example"}, "a Anne;b Bob"},
      {"twice in the list", "a 1;a 2;b 3", "a 1;a 2;b 4", "a 1;a 5;b 3", "a 1;a 5;b 4", {}},
      {"all others", "a Ann;b Bob", "a Ann;b Bob", "c Cy", "c Cy", {}},
  };
  for (const TCase &c : cases) {
    SCOPED_TRACE(c.what);
    const TDataList before = ListOf(Full(c.before)), mine = ListOf(Full(c.mine)), theirs = ListOf(Full(c.theirs));
    const TListJoin join(before, mine, theirs);
    EXPECT_EQ(join.Disputed(), c.disputed);
    for (const bool takes : {false, true}) {
      TDataList joined = mine;
      join.TakeInto(joined, takes);
      EXPECT_EQ(People(joined), takes && c.taken ? c.taken : c.joined);
    }
  }
}

TEST(ListJoin, RowsKeepTheirMarks) {
  const TDataList before = ListOf(Full("a Ann;b Bob;c Cy"));
  TDataList mine = before;
  const TRow marked = mine.Get(2);
  marked.SetFlag(RowFlag::Marked, true);
  TListJoin(before, mine, ListOf(Full("c Cyd;b Bob"))).TakeInto(mine, false);
  EXPECT_EQ(People(mine), "b Bob;c Cyd");
  EXPECT_TRUE(marked && marked.GetFlag(RowFlag::Marked));
}

TEST(ListJoin, ColumnsMeet) {
  const std::string town = "Email\tTown", both = "Email\tTown\tAge";
  const TDataList before = ListOf(Full("a Rome;b Bonn"), town);
  const auto joined = [&](TDataList mine, const TDataList &theirs) {
    const TListJoin join(before, mine, theirs);
    EXPECT_THAT(join.Disputed(), IsEmpty());
    join.TakeInto(mine, false);
    return People(mine);
  };
  EXPECT_EQ(joined(ListOf(Full("a Paris;b Bonn"), town), ListOf(Full("a Rome 7;b Bonn 8"), both)),
            "a Paris 7;b Bonn 8");
  EXPECT_EQ(joined(ListOf(Full("a;b"), "Email"), before), "a;b") << "deleted here";
  EXPECT_EQ(joined(ListOf(Full("a;b"), "Email"), ListOf(Full("a Rome;b Berlin"), town)), "a Rome;b Berlin")
      << "somebody has written there";
  EXPECT_EQ(joined(before, ListOf(Full("a;b"), "Email")), "a;b") << "deleted there";
  EXPECT_EQ(joined(ListOf(Full("a Paris;b Bonn"), town), ListOf(Full("a;b"), "Email")), "a Paris;b Bonn")
      << "nothing that was typed here goes";
}

TEST(ReachedPeople, WhatOthersKnowCounts) {
  const TDataList list = ListOf(Full("a;b;c;d"), "Email");
  const auto reached = [&](const std::string &people, TDataList *marked = nullptr) {
    TDataList own = list;
    TReachedPeople known;
    for (const TRow row : own.Rows())
      if (people.find(row.GetField(0)[0]) != std::string::npos) known.SetState(row, SentState::Sent);
    if (marked) *marked = own;
    return known;
  };
  struct TCase {
    const char *before, *mine, *theirs, *joined;
  };
  for (const TCase &c :
       {TCase{"", "", "ab", "ab"}, {"ab", "ab", "a", "a"}, {"a", "ab", "ac", "abc"}, {"a", "ab", "", "b"}}) {
    SCOPED_TRACE(std::string(c.before) + "|" + c.mine + "|" + c.theirs);
    TDataList mine;
    TReachedPeople people = reached(c.mine, &mine);
    people.TakeOver(mine, reached(c.before), reached(c.theirs));
    std::string joined;
    for (const TRow row : mine.Rows())
      if (IsSent(row)) joined += row.GetField(0)[0];
    EXPECT_EQ(joined, c.joined);
    EXPECT_EQ(people.Count(), static_cast<int>(joined.size()));
  }
}

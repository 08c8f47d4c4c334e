/*
 * Four people with known hits are written to a results file, and the tests ask who meets given
 * criteria and what an export tells of them. Both the check and the export rule read a THitIndex
 * of that folder and go through the list row by row. Times count from when a person got the
 * letter, which is the send of the campaign unless people who were reached later are handed in.
 */
#include "reports/ResultCriteria.h"
#include "base/Files.h"
#include "campaign/ReachedPeople.h"
#include "reports/EventRule.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

/// One letter for each person: "n" did nothing, "o" opened once, after 30 hours, "c" opened at once and clicked link 1
/// twice and link 2 once, "h" clicked without an opening.
class ResultCriteria : public testing::Test {
protected:
  ResultCriteria() {
    EXPECT_TRUE(LoadLanguage());
    for (const auto &[kind, caption] : {std::pair(ContentKind::Email, "Email"),
                                        {ContentKind::Sent, "Sent"},
                                        {ContentKind::TrackedLink, "-1"},
                                        {ContentKind::TrackedLink, "1"}})
      list.InsertColumn(-1, FieldType::Str, kind, caption);
    // The rows must exist before their keys can be filled in, and the MD5 column, added last, gets
    // index 4.
    for (const char *person : {"n", "o", "c", "h"}) list.AddLine(std::string(person) + "@x.example\t1");
    list.InsertColumn(-1, FieldType::Str, ContentKind::Md5, "MD5");
    for (const TRow row : list.Rows()) row.SetField(4, KeyOfAddress(row.GetField(0), list));
    ForcePath(folder / "Tracking/");
    std::string hits = "DT\tMD5\tUID\tVirtual\tCC\tRC\tCity\tLat\tLon\r\n";
    // Against a send on December 1 at 12:00, "o" opens after 30 hours, "c" after ten minutes, and
    // the second click of "c" comes four days later. Link 2 has no column in the list, so criteria
    // about it have to be answered from the hits.
    for (const auto &[stamp, person, link] : {std::tuple("202412021800", "o", "-1"),
                                              {"202412011210", "c", "-1"},
                                              {"202412011211", "c", "1"},
                                              {"202412051212", "c", "1"},
                                              {"202412011211", "c", "2"},
                                              {"202412011211", "h", "1"}})
      hits += std::string(stamp) + "\t" + KeyOfAddress(std::string(person) + "@x.example", list) + "\t" + link +
              "\t\t\t\t\t\t\r\n";
    WriteFile(folder / "Tracking/Results.txt", hits);
  }
  // Gives the letters of those who meet the criteria, in the order of the list, so "nc" means "n"
  // and "c".
  std::string Found(TCriteria criteria, TSentTimes sent = {TDateTime(2024, 12, 1, 12)}) const {
    const THitIndex hits(folder.Path());
    TCriteriaCheck check(list, hits, std::move(criteria), sent);
    std::string found;
    for (const TRow row : list.Rows())
      if (check.CheckThisRow(row)) found += row.GetField(0)[0];
    return found;
  }

  const TTemporaryFolder folder{MemoryDisk()};
  TDataList list;
};

TEST_F(ResultCriteria, FindsPeopleByWhatTheyDid) {
  using Kind = CriterionKind;
  const TCriterion twice{1, Kind::AtLeast, 2}, never{-1, Kind::Never};
  const struct {
    std::vector<TCriterion> Items;
    bool All;
    // With one criterion enough, "n" qualifies by never opening and "c" by two clicks. "h" has no
    // recorded opening, but a click counts as one, so "h" does not.
    const char *Found;
  } cases[] = {{{twice, never}, false, "nc"},
               {{twice, never}, true, ""},
               {{never}, true, "n"},
               {{{2, Kind::Never}}, true, "noh"},
               {{{-1, Kind::AtLeast, 1}, {2, Kind::Never}}, true, "o"}, // opened, and never clicked there
               {{{1, Kind::LessThan, 3}}, true, "och"},                 // not who did nothing at all
               {{{1, Kind::Exactly, 1}}, true, "h"},
               {{{1, Kind::MoreThan, 1}}, true, "c"},
               {{{1, Kind::Different, 2}}, true, "oh"},
               {{{1, Kind::AtLeast, 1}, {2, Kind::AtLeast, 1}}, true, "c"},
               {{{-1, Kind::In24Hours}}, true, "ch"}, // who clicked has opened
               {{{-1, Kind::In48Hours}}, true, "och"},
               {{}, true, ""},
               {{}, false, ""}};
  for (const auto &[items, all, found] : cases) EXPECT_EQ(Found({items, all}), found) << items.size() << all;
  EXPECT_EQ(Found({{{-1, Kind::In2Weeks}}, true}, {}), ""); // never sent
  const auto people = std::make_shared<TKeyCounts>();
  TKeyCounts::TEntry &later = people->Add(KeyOfAddress("o@x.example", list)); // got it with the second send
  later.Letters = 1;
  // Since is counted in minutes from 1970, so the milliseconds are divided by 60,000.
  later.Since = static_cast<int32_t>(
      (TDateTime(2024, 12, 2, 12).Milliseconds() - TDateTime::FromUnixTime(0).Milliseconds()) / 60'000);
  // Counted from December 2 at 12:00, "o" opened after 6 hours instead of 30 and now falls within
  // the 24.
  EXPECT_EQ(Found({{{-1, Kind::In24Hours}}, true}, {TDateTime(2024, 12, 1, 12), people}), "och");
}

TEST_F(ResultCriteria, ALinkThatWasNotThereIsNotTicked) {
  const TRememberedCriteria remembered{.Links = {{{1, CriterionKind::MoreThan, 3}, true}}};
  EXPECT_TRUE(remembered.Of(1).Ticked);
  EXPECT_FALSE(remembered.Of(2).Ticked);
  // An unknown link gets a usable default, at least once, but unticked, so that it doesn't narrow
  // a search by itself.
  EXPECT_EQ(remembered.Of(2).Criterion, (TCriterion{2, CriterionKind::AtLeast, 1}));
}

TEST_F(ResultCriteria, ExportsTellWhatPeopleDid) {
  const THitIndex hits(folder.Path());
  const auto texts = [&](EventMode mode, int row) {
    TDataRuleExportEvt rule(hits, {mode, " / "});
    // Initialize tells whether the rule has anything to replace; in Cells mode it returns false.
    EXPECT_EQ(rule.Initialize(list), mode != EventMode::Cells);
    rule.SetCurrentRow(list.Get(row));
    std::string sent, link;
    // Column 1 is Sent and column 3 is link 1, so one text shows both a yes or no column and a
    // link column.
    rule.CalculateField(1, sent);
    rule.CalculateField(3, link);
    return sent + "|" + link;
  };
  // Built in the same way as the export, from UTC to local time in the current language, so the
  // test holds in any time zone.
  const auto date = [](int day, int hour, int minute) {
    return InterfaceDateTime(UTCToLocal(TDateTime(2024, 12, day, hour, minute)));
  };
  EXPECT_FALSE(TDataRuleExportEvt(hits, {}).Initialize(list)); // then cells stay as they are
  EXPECT_EQ(texts(EventMode::Count, 2), Loc("qsYes") + "|2");
  EXPECT_EQ(texts(EventMode::Count, 0), Loc("qsYes") + "|0");
  EXPECT_EQ(texts(EventMode::FirstDate, 2), Loc("qsYes") + "|" + date(1, 12, 11));
  EXPECT_EQ(texts(EventMode::LastDate, 2), Loc("qsYes") + "|" + date(5, 12, 12));
  // All dates come newest first, joined by the separator given to the rule.
  EXPECT_EQ(texts(EventMode::AllDates, 2), Loc("qsYes") + "|" + date(5, 12, 12) + " / " + date(1, 12, 11));
  // "o" opened but never clicked link 1, and a date that doesn't exist is left empty.
  EXPECT_EQ(texts(EventMode::LastDate, 1), Loc("qsYes") + "|");
}

} // namespace

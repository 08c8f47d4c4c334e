/*
 * Checks, for days stored in Options.Ini, whether an action counts as done within its period, and
 * that a day written by SetActionDone is read back as done.
 */
#include "launch/DatedActions.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

TEST(DatedActions, ADayThatIsNoneOrLiesAheadCountsAsNever) {
  const TTemporaryFolder folder;
  const std::string data = folder.Path();
  const TDateTime now(2026, 11, 10, 8);
  // Counted from 10 November, a week covers 4 November, 6 days back, but not 3 November, 7 days
  // back. A month covers 12 October, 29 days back, but not 11 October, 30 days back. Tomorrow, a
  // month 13 and a word count as never. In the last row the newer key is there but empty, and it
  // still outweighs the older one.
  const struct {
    const char *stored;
    ActionPeriod period;
    bool isDone;
  } cases[] = {
      {"", ActionPeriod::Day, false},
      {"LastCmpAutoArchive2=20261110", ActionPeriod::Day, true},
      {"LastCmpAutoArchive2=20261110", ActionPeriod::EveryStart, false},
      {"LastCmpAutoArchive2=20261109", ActionPeriod::Day, false},
      {"LastCmpAutoArchive2=20261104", ActionPeriod::Week, true},
      {"LastCmpAutoArchive2=20261103", ActionPeriod::Week, false},
      {"LastCmpAutoArchive2=20261012", ActionPeriod::Month, true},
      {"LastCmpAutoArchive2=20261011", ActionPeriod::Month, false},
      {"LastCmpAutoArchive2=20261111", ActionPeriod::Month, false},
      {"LastCmpAutoArchive2=20261310", ActionPeriod::Month, false},
      {"LastCmpAutoArchive2=yesterday", ActionPeriod::Day, false},
      {"LastCmpAutoArchive=10/11/2026", ActionPeriod::Day, true}, // as older versions wrote it
      {"LastCmpAutoArchive=10/11/2026\r\nLastCmpAutoArchive2=", ActionPeriod::Day, false},
  };
  for (const auto &[stored, period, isDone] : cases) {
    // Rewrites the whole file, so no row sees the day of the row before.
    WriteFile(data + "Options.Ini", "[ACTIONS]\r\n" + std::string(stored) + "\r\n");
    EXPECT_EQ(IsActionDone(data, DatedAction::CampaignsArchived, period, now), isDone) << stored;
  }
  SetActionDone(data, DatedAction::ListsBackedUp, now);
  EXPECT_EQ(ReadFile(data + "Options.Ini").find("LastBlkBkp2=20261110") == std::string::npos, false);
  EXPECT_TRUE(IsActionDone(data, DatedAction::ListsBackedUp, ActionPeriod::Day, now));
}

/*
 * Gives one TBusyTime invented times, so that no real clock matters. A lambda notes a time for
 * every minute up to an end, and IsLate is then asked about the same sessions, now with such notes
 * before the moment and now without.
 */
#include "service/BusyTime.h"
#include <gtest/gtest.h>

TEST(BusyTime, WhoWaitsForOthersIsntLateBeforeItIsAnotherTimeOfTheDay) {
  constexpr int64_t minute = 60, hour = 60 * minute, nine = 1'800'000'000;
  const TSessionRow planned{.Created = nine - 12 * hour, .Start = nine}, atOnce{.Created = nine, .Start = nine};
  TBusyTime busy;
  // The captured now keeps its place between calls: the first ends with it at nine + 21 minutes,
  // where the second goes on without a gap.
  auto sendUntil = [&busy, now = nine](int64_t end) mutable {
    for (; now <= end; now += minute) busy.Note(now);
  };
  EXPECT_FALSE(busy.IsLate(planned, nine + 14 * minute));
  EXPECT_TRUE(busy.IsLate(planned, nine + 20 * minute)) << "the service was off";
  sendUntil(nine + 20 * minute);
  EXPECT_FALSE(busy.IsLate(planned, nine + 21 * minute)) << "a long one had the same time";
  EXPECT_TRUE(busy.IsLate(planned, nine + 40 * minute)) << "its own server was down since";
  sendUntil(nine + 5 * hour);
  EXPECT_TRUE(busy.IsLate(planned, nine + 5 * hour));
  EXPECT_FALSE(busy.IsLate(atOnce, nine + 5 * hour));
  const TSessionRow aheadBefore{.Created = nine + hour, .Start = nine, .Chosen = nine};
  EXPECT_TRUE(busy.IsLate(aheadBefore, nine + 5 * hour)) << "planned, though the clock was ahead then";

  TBusyTime woken; // it was off until noon, and began with another one
  woken.Note(nine + 3 * hour);
  EXPECT_TRUE(woken.IsLate(planned, nine + 3 * hour + minute));
}

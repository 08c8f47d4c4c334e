/*
 * Checks how TSpamState adds up points, names their causes and keeps its verdict, by calling
 * AddScore on it without any message.
 */
#include "engine/scoring/message/SpamState.h"
#include <gmock/gmock.h>

// Nine times 60 points count as four, 240, while nine times 49 count in full, 441. Zero points
// leave no cause, but a count of zero still leaves the name. State becomes 1 from 100 points on.
TEST(SpamState, AddsPointsAndNames) {
  const struct {
    int32_t Score;
    const char *Rule;
    uint16_t Count;
    int32_t Added;
    std::string Cause;
  } cases[] = {
      {10, "First", 1, 10, "First (10)"},
      {10, "Second", 3, 30, "3xSecond (30)"},
      {60, "Big", 9, 240, "4xBig (240)"},
      {49, "Edge", 9, 441, "9xEdge (441)"},
      {-5000, "White", 1, -5000, "White (-5000)"},
      {0, "Nothing", 5, 0, ""},
      {10, "Never", 0, 0, "Never (0)"},
  };
  for (const auto &c : cases) {
    TSpamState state;
    EXPECT_EQ(state.AddScore(c.Score, c.Rule, c.Count), c.Added);
    EXPECT_EQ(state.Cause, c.Cause);
    EXPECT_EQ(state.State, c.Added >= 100) << c.Cause;
  }
}

// A State of 2 set from outside survives later points. The text shows the total 99 - 249 = -150,
// then the points added in the white phase, then the others; Clear() keeps that text and resets
// the scores.
TEST(SpamState, KeepsTheVerdictOfAChecker) {
  TSpamState state;
  state.AddScore(99, "A");
  EXPECT_EQ(state.State, 0);
  state.State = 2;
  state.WhitePhase = true;
  state.AddScore(-249, "B");
  EXPECT_EQ(state.State, 2);
  EXPECT_EQ(state.Cause, "A (99);B (-249)");
  EXPECT_EQ(state.GetStateStr(), "-0150;-0249;0099");
  state.Clear();
  EXPECT_EQ(state.StateText, "-0150;-0249;0099");
  EXPECT_EQ(state.WhiteScore, 0);
  EXPECT_FALSE(state.WhitePhase);
}

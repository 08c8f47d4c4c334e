/*
 * Keeps the sum of points, the list of causes and the spam flag in step as rules fire.
 */
#include "engine/scoring/message/SpamState.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

void TSpamState::Clear() { Assign(TSpamState()); }

void TSpamState::Assign(const TSpamState &source) {
  // Taken out first, since the assignment overwrites every field.
  std::string text = std::move(StateText);
  *this = source;
  StateText = std::move(text);
}

int32_t TSpamState::AddScore(int32_t score, std::string_view ruleName, uint16_t count) {
  if (score == 0) return 0;
  if (!Cause.empty()) Cause += ';';
  // 50 points 10 times count as 4 times, 200; 49 points count fully, 490.
  if (std::abs(static_cast<int64_t>(score)) > CapScoreLimit) count = std::min(count, CapCount);
  const int32_t total = count * score;
  if (count > 1) Cause += std::to_string(count) + "x";
  Cause.append(ruleName).append(" (").append(std::to_string(total)).append(")");
  Score += total;
  // Later negative points don't take the flag back.
  if (State == 0) State = Score >= SpamScore ? 1 : 0;
  (WhitePhase ? WhiteScore : BlackScore) += total;
  return total;
}

std::string TSpamState::GetStateStr() {
  char text[48];
  std::snprintf(text, sizeof text, "%.4d;%.4d;%.4d", Score, WhiteScore, BlackScore);
  return StateText = text;
}

// The running verdict on a message. Every rule that fires adds its points and its name:
//   "First (10);3xSecond (30)"
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

class TSpamState {
public:
  static constexpr int32_t SpamScore = 100;    // from here on a message is spam
  static constexpr int32_t CapScoreLimit = 49; // points above it count at most CapCount times
  static constexpr uint16_t CapCount = 4;

  std::string StateText; // as GetStateStr last built it
  int32_t State = 0;     // 0 not spam, 1 spam; checks set others, which then stay
  int32_t Score = 0;     // the sum of all points
  std::string Cause;
  std::string Agent;
  bool WhitePhase = false; // points now speak for the message
  int32_t WhiteScore = 0;  // the sum of the points of those phases
  int32_t BlackScore = 0;  // and of all others

  /// StateText stays.
  void Clear();
  /// StateText stays.
  void Assign(const TSpamState &source);
  /// Adds the points `count` times and returns what was added.
  int32_t AddScore(int32_t score, std::string_view ruleName, uint16_t count = 1);
  /// "Score;WhiteScore;BlackScore", each with four digits at least.
  std::string GetStateStr();
};

struct TVirusState {
  bool Infected = false;
  bool Forwarded = false; // found in a message inside this one
  std::string VirusName;
  std::string Description;

  void Clear() { *this = TVirusState(); }
};

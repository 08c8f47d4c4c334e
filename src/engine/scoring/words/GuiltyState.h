// What the search for a broken word had to accept so far.
#pragma once
#include <cstdint>

class TGuiltyState {
public:
  bool Broken = false;       // something stood between the letters, or a mark in the place of one
  int32_t Letters = 0;       // matched one to one
  int32_t Substitutions = 0; // look-alikes, doubled letters
  int32_t Digits = 0;        // skipped inside the word
  /// What one search may still do: texts are written to make it go on and on.
  int32_t StepsLeft = MostSteps;

  static constexpr int32_t MostSteps = 1000;

  void Clear() { *this = TGuiltyState(); }
};

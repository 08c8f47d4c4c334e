// Runs a compiled pattern over a subject. A call keeps its whole state on its own stack and only reads the
// program. Ordinary matches allocate nothing.
//
// What differs from other dialects, and stored patterns rely on:
//   - where every alternative at the pattern's start begins with a mandatory item, each is searched through
//     the whole subject before the next: "b|a" finds the b of "ab" (unless the subject asks for the leftmost);
//   - a group of plain literals takes the longest that fits and never exchanges it: "(abc|ab)c" isn't in "abc";
//   - no match begins at the end of a subject that isn't empty.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/regex/RegexProgram.h"

/// Positions from 0, End exclusive; -1 in both when the group took no part.
struct RegexSpan {
  int32_t Start = -1;
  int32_t End = -1;
  bool operator==(const RegexSpan &) const = default;
};

enum class RegexResult {
  Match,
  NoMatch,
  GaveUp, // the step budget was spent: counts as no match, worth a line in the caller's log
};

struct RegexSubject {
  std::string_view Text;
  /// False when the text is the rest of a longer one: "^" holds nowhere in it.
  bool IsStart = true;
  /// Roughly the number of decisions taken back, some tenths of a second.
  int64_t StepBudget = 20'000'000;
  /// Take the first match in the text, whichever alternative it comes from.
  bool Leftmost = false;
};

/// spans[0] gets the whole match, the others the capturing groups in order. With less than two spans wanted
/// the match is found faster.
RegexResult RegexExec(const RegexProgram &program, const RegexSubject &subject, std::span<RegexSpan> spans = {});

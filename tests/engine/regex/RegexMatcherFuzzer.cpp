// Input: a pattern, a line feed, a subject. The answer is the same with and without positions, with and without
// the search aids of the program, and in a set of patterns.
#include <cstdlib>
#include <string_view>

#include "engine/regex/RegexCompiler.h"
#include "engine/regex/RegexMatcher.h"
#include "engine/regex/RegexSet.h"

namespace {

// Always has room for 15 spans, however many were asked for, so that two answers can be compared
// over the spans they share.
struct TAnswer {
  RegexResult Result;
  RegexSpan Spans[15];
};

TAnswer Answer(const RegexProgram &program, std::string_view subject, bool isStart, size_t wanted,
               bool leftmost = false) {
  TAnswer answer;
  answer.Result = RegexExec(program, {subject, isStart, 100'000, leftmost}, {answer.Spans, wanted});
  return answer;
}

/// The first match of any alternative, each sought alone.
TAnswer LeftmostOf(const RegexProgram &program, std::string_view subject, bool isStart) {
  TAnswer first{RegexResult::NoMatch, {}};
  // Each turn searches with a copy of the program that has this start alone. When two begin at the
  // same place the earlier alternative stays, because a later one must begin further left to
  // replace it. One that gave up ends the whole search, as it might have begun before the others.
  for (const RegexStart &start : program.Starts) {
    RegexProgram one = program;
    one.Starts = {start};
    const TAnswer answer = Answer(one, subject, isStart, 15);
    if (answer.Result == RegexResult::GaveUp) return answer;
    const bool found = answer.Result == RegexResult::Match;
    if (found && (first.Result != RegexResult::Match || answer.Spans[0].Start < first.Spans[0].Start)) first = answer;
  }
  return first;
}

// Giving up is no answer, and one way of searching may come to it where another doesn't. Without a
// match the spans are compared too, so RegexExec must leave the same ones behind then.
void RequireEqual(const TAnswer &a, const TAnswer &b, size_t spans) {
  if (a.Result == RegexResult::GaveUp || b.Result == RegexResult::GaveUp) return;
  if (a.Result != b.Result || !std::equal(a.Spans, a.Spans + spans, b.Spans)) std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view input(reinterpret_cast<const char *>(data), size);
  const size_t end = input.find('\n');
  if (end == std::string_view::npos) return 0;
  RegexProgram program;
  if (RegexCompile(program, input.substr(0, end)) != RegexError::None) return 0;
  const std::string_view subject = input.substr(end + 1);
  RegexProgram plain = program;
  // The set of all bytes rules out no byte as the first of a match. Each start is rebuilt from its
  // two records alone, which drops whatever else it held.
  plain.FirstBytes = plain.ByteSets.Add(RegexBytes().set());
  for (RegexStart &start : plain.Starts) {
    start = {start.Record, start.FlatRecord};
    start.FirstBytes = plain.FirstBytes;
  }
  const TRegexSet set({std::make_shared<const RegexProgram>(program)});
  // The callback is content with the first number, so this tells whether the set names the pattern
  // at all. A pattern may be named and not match, but never match without being named.
  const bool possible = set.ForEachPossible(subject, [](size_t) { return true; });
  if (!possible && Answer(program, subject, true, 1).Result == RegexResult::Match) std::abort();
  for (const bool isStart : {true, false}) {
    const TAnswer answer = Answer(program, subject, isStart, 15);
    // All 15 are checked, also without a match; -1 is allowed because an unset span has it.
    for (const RegexSpan span : answer.Spans)
      if (span.Start > span.End || span.Start < -1 || span.End > static_cast<int64_t>(subject.size())) std::abort();
    RequireEqual(answer, Answer(program, subject, isStart, 1), 1);
    RequireEqual(answer, Answer(plain, subject, isStart, 15), 15);
    if (program.Starts.size() > 1)
      RequireEqual(Answer(program, subject, isStart, 15, true), LeftmostOf(plain, subject, isStart), 15);
  }
  return 0;
}

#include "engine/regex/RegExpr.h"

#include <gtest/gtest.h>

namespace {

struct TFound {
  const char *Pattern;
  const char *Subject;
  std::vector<RegexSpan> Spans;  // none: no match
};

std::vector<RegexSpan> Find(const char *pattern, std::string_view subject) {
  const TRegExpr::TProgram program = TRegExpr::Compile(pattern);
  std::array<RegexSpan, 15> spans;
  if (RegexExec(*program, {subject}, spans) != RegexResult::Match) return {};
  size_t count = spans.size();
  while (count > 1 && spans[count - 1] == RegexSpan()) --count;
  return {spans.begin(), spans.begin() + static_cast<std::ptrdiff_t>(count)};
}

TEST(RegExpr, FindsWhatThePatternMeans) {
  const TFound table[] = {
      {"b|a", "ab", {{1, 2}}},
      {"(abc|ab)c", "abc", {}},
      {"ab.*?c", "abc", {{0, 3}}},
      {"^a{2,4}?b", "aaab", {{0, 4}}},
      {"(?:a)(b)", "ab", {{0, 2}, {1, 2}}},
  };
  for (const TFound &row : table) EXPECT_EQ(Find(row.Pattern, row.Subject), row.Spans) << row.Pattern << " in " << row.Subject;
}

}  // namespace

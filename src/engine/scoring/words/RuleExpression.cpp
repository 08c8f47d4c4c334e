/*
 * Parses a rule by recursive descent. The name is taken off first; the rest is either one
 * criterion, which makes a leaf, or a row of parenthesised groups whose insides go through Parse
 * again. Text that is no group clears IsWhole there and in the expressions around it.
 */
#include "engine/scoring/words/RuleExpression.h"

namespace {

constexpr std::string_view Signs = "&+|";

/// The text between the parenthesis at its start and the one that closes it; false when none does.
bool CutParentheses(TBlock &text, TBlock &inner) {
  int depth = 0;
  for (int32_t i = 0; i < text.Len; ++i) {
    const char c = text.Ptr[i];
    // A parenthesis right after a backslash doesn't count, so "(a=\))" gives the inside "a=\)".
    if ((c != '(' && c != ')') || (i > 0 && text.Ptr[i - 1] == '\\')) continue;
    depth += c == '(' ? 1 : -1;
    if (depth > 0) continue;
    inner = TBlock(text.Ptr + 1, i - 1);
    OffsetBlock(text, i + 1);
    return true;
  }
  return false;
}

} // namespace

TRuleExpression TRuleExpression::Parse(TBlock text, const TKeywordBase *base) { return Parse(text, base, 0); }

TRuleExpression TRuleExpression::Parse(TBlock text, const TKeywordBase *base, int depth) {
  if (depth > MaxDepth) throw ERuleError("Trop de parentheses");
  TRuleExpression result;
  GetRuleName(text, result.Name);
  BlockLeftTrim(text);
  if (IsEmptyBlock(text)) return result;
  if (*text.Ptr != '(' && Signs.find(*text.Ptr) == std::string_view::npos) {
    auto criterion = std::make_unique<TLumaExpr>(base);
    if (criterion->ParseCriterion(text)) result.Criterion = std::move(criterion);
    return result;
  }
  while (IsNotEmptyBlock(text)) {
    // A group without a sign before it counts as joined by "|", the first one too.
    char join = '|';
    if (Signs.find(*text.Ptr) != std::string_view::npos) {
      join = *text.Ptr;
      OffsetBlock(text, 1);
      BlockLeftTrim(text);
    }
    TBlock inner;
    if (IsEmptyBlock(text) || *text.Ptr != '(' || !CutParentheses(text, inner)) {
      result.IsWhole = false;
      break;
    }
    // The depth grows by one for each level, which bounds the recursion at MaxDepth.
    result.Groups.push_back({join, Parse(inner, base, depth + 1)});
    result.IsWhole = result.IsWhole && result.Groups.back().Expression.IsWhole;
    BlockLeftTrim(text);
  }
  return result;
}

// A rule: a name and tests (LumaExpr.h) joined by parentheses and signs.
//
//   A342-02:(Counts=^H0)&((@http=^//)|(@https=^//))
//
//   &   both hold; when both ask the same variable, the second one looks only at the values that passed the first
//   +   both hold, each for itself
//   |   one of them holds
//
// Signs are read from left to right, none before another: what stands before one decides whether the group after it
// still counts.
#pragma once
#include "engine/scoring/words/LumaExpr.h"
#include <memory>
#include <vector>

struct TRuleExpression {
  static constexpr int MaxDepth = 32; // of parentheses

  struct TGroup;

  TBlock Name;
  std::vector<TGroup> Groups;
  std::unique_ptr<TLumaExpr> Criterion; // instead of groups; neither: never holds
  /// False when the text went on with something that is no group, which then doesn't count.
  bool IsWhole = true;

  /// Throws ERuleError or ERegExpr.
  static TRuleExpression Parse(TBlock text, const TKeywordBase *base);

private:
  static TRuleExpression Parse(TBlock text, const TKeywordBase *base, int depth);
};

struct TRuleExpression::TGroup {
  char Join;
  TRuleExpression Expression;
};

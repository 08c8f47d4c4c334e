// All rules of a keyword database, parsed once, and arranged so that most of them are dismissed without a look: the
// patterns that ask the same values stand together in a TRegexSet, which finds in one pass over a value which of them
// may match it.
#pragma once
#include "engine/regex/RegexSet.h"
#include "engine/scoring/words/RuleExpression.h"
#include <map>

class TRuleBook {
public:
  struct TVariable {
    int32_t Id;
    TBlock Name;
  };
  /// A variable as a function shows it.
  struct TSource {
    int32_t Variable; // its number here
    int32_t Function;
    std::unique_ptr<const TRegexSet> Patterns; // null when they are too few to be worth it
  };
  struct TRule {
    TRuleExpression Expression;
    /// Without a match of this the rule surely doesn't hold; null: it may hold without.
    const TLumaExpr *Needed = nullptr;
  };

  explicit TRuleBook(const TKeywordBase &base);

  const TRule &Rule(const TLsLine &line) const { return rules_[places_[line.Counter]]; }
  const std::vector<TVariable> &Variables() const { return variables_; }
  const std::vector<TSource> &Sources() const { return sources_; }

  /// Values that change while rules run: they are asked for anew each time.
  static bool IsVolatile(int32_t variableId);

private:
  void Arrange(TRuleExpression &expression);
  int32_t VariableNumber(const TLumaExpr &criterion);

  std::vector<TRule> rules_; // the first one is empty and never holds
  std::vector<uint32_t> places_;
  std::vector<TVariable> variables_;
  std::vector<TSource> sources_;
  std::vector<std::vector<TRegExpr::TProgram>> patterns_; // of each source, while the book is written
  std::map<std::pair<int32_t, std::string>, int32_t> variableNumbers_;
  std::map<std::pair<int32_t, int32_t>, int32_t> sourceNumbers_;
};

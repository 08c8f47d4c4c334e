// The rules of a dictionary applied to one message. The values of a variable are asked for once, and one pass over them
// dismisses most rules; so whoever changes the message says so (ForgetValues).
#pragma once
#include "engine/scoring/message/SpamState.h"
#include "engine/scoring/words/RuleBook.h"

/// The message, as rules see it.
class IRuleValues {
public:
  virtual void RuleValues(int32_t id, TBlock name, TBlockList &values) = 0;

protected:
  ~IRuleValues() = default;
};

class TRuleRun {
public:
  /// The score from which on a walk with a limit ends.
  static constexpr int32_t StopScore = 300;

  struct TWalk {
    int32_t Limit; // of the score; -1: none
    bool Add;      // to the spam state
    int32_t Adder; // points that each rule gets besides its own
  };

  TRuleRun(IRuleValues &message, TLsDico *const &dico, TSpamState &state)
      : message_(message), dico_(dico), state_(state) {}

  /// The message changed.
  void ForgetValues() {
    ++age_;
    lastId_ = 0;
  }

  int32_t EvalRuleLine(const TLsLine &line, TBlock &name);
  int32_t EvalExpression(TBlock text, TBlock &name);
  int32_t ScoreRules(const TLsSection *section, const TWalk &walk, int32_t &score, std::string &cause,
                     const TBlock *filter);
  int32_t CheckRuleSection(std::string_view name, bool useLimit);
  bool FirstMatchingRule(std::string_view name, TBlock *ruleName, int32_t *score);
  int32_t CountRuleSection(std::string_view name, std::string &cause);

private:
  /// The values of one variable.
  struct TValues {
    uint64_t Age = 0;
    TBlockList Blocks;
  };
  /// Which patterns of a source may match which of the values.
  struct TPossible {
    uint64_t Age = 0;
    TRegexSet::TMarks OfAll, OfValues; // one after the other
  };
  /// A value that a test looks at, and its place in the variable's list.
  struct TValue {
    TBlock Text;
    int32_t Place;
  };

  void UseBook();
  const TBlockList &Values(const TLumaExpr &criterion);
  const TPossible *Possible(const TLumaExpr &criterion);
  bool MayHold(const TLumaExpr &needed);

  bool Holds(const TRuleExpression &expression, char join);
  int32_t EvalCriterion(const TLumaExpr &criterion, char join);
  int32_t CountValues(const TLumaExpr &criterion, bool narrowed);
  int32_t CountSection(const TLumaExpr &criterion);
  bool AsksSame(const TLumaExpr &criterion) const;

  IRuleValues &message_;
  TLsDico *const &dico_;
  TSpamState &state_;

  TKeywordBase::TPointer base_; // whose book the lists belong to
  const TRuleBook *book_ = nullptr;
  uint64_t age_ = 1;
  std::vector<TValues> values_;     // of each variable of the book
  std::vector<TPossible> possible_; // of each source of the book
  TValues own_;                     // of the variable asked last, when it has no place there
  TRegexSet::TMarks marks_;

  // What the test before left for "&"
  int32_t lastId_ = 0;   // of the variable asked; 0: nothing to narrow
  std::string lastName_; // of a header field
  std::vector<TValue> matched_, narrowed_;

  std::vector<const TLsSection *> walked_; // rules may lead to other sections, and these back
  int32_t stepsLeft_ = 0;
};

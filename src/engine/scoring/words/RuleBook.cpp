/*
 * Parses the raw lines of the rule sections once and sorts their tests by what they ask. Arrange
 * gives tests of the same variable a common number, and those with a regular expression also a
 * source, which is a variable with a function, and a place among its patterns. After all rules are
 * read, sources with enough patterns get a TRegexSet.
 */
#include "engine/scoring/words/RuleBook.h"

namespace {

// Looks for a test without which the whole rule can't hold, going down the first group each time.
// A "|" behind that group ends the search, as the rule may then hold without it.
const TLumaExpr *FindNeeded(const TRuleExpression &expression) {
  if (const TLumaExpr *criterion = expression.Criterion.get())
    return criterion->Operator == TLumaExpr::One && criterion->Source >= 0 ? criterion : nullptr;
  const auto &groups = expression.Groups;
  if (groups.empty() || (groups.size() > 1 && groups[1].Join == '|')) return nullptr;
  return FindNeeded(groups.front().Expression);
}

} // namespace

// The numbers are places in VariableNames. Arrange leaves tests of these variables without a
// shared place.
bool TRuleBook::IsVolatile(int32_t variableId) {
  constexpr int32_t spamState = 30, spamCause = 31, cause = 74, score = 105;
  return variableId == spamState || variableId == spamCause || variableId == cause || variableId == score;
}

// Entry 0 of rules_ belongs to no line, so a 0 in places_ means that the line has no rule.
TRuleBook::TRuleBook(const TKeywordBase &base) : rules_(1), places_(base.LineCount()) {
  constexpr size_t fewPatterns = 8;
  for (const TLsSection &section : base.Sections()) {
    if (section.Kind != TSectionKind::Rules) continue;
    for (const TLsLine &line : base.Lines(section)) {
      if (!line.IsRaw()) continue;
      try {
        rules_.push_back({TRuleExpression::Parse(base.String(line.First, line.Length), &base), nullptr});
      } catch (const std::runtime_error &) {
        continue; // a database is checked before; should one slip through, its other rules still count
      }
      places_[line.Counter] = static_cast<uint32_t>(rules_.size() - 1);
      Arrange(rules_.back().Expression);
      // Has to follow Arrange, which sets the Source that FindNeeded asks for.
      rules_.back().Needed = FindNeeded(rules_.back().Expression);
    }
  }
  // patterns_ runs parallel to sources_. With seven patterns or fewer, Patterns stays null.
  for (size_t i = 0; i < sources_.size(); ++i)
    if (patterns_[i].size() >= fewPatterns)
      sources_[i].Patterns = std::make_unique<const TRegexSet>(std::move(patterns_[i]));
  patterns_.clear();
}

/// Gives each test its place among those that ask the same.
void TRuleBook::Arrange(TRuleExpression &expression) {
  for (TRuleExpression::TGroup &group : expression.Groups) Arrange(group.Expression);
  TLumaExpr *criterion = expression.Criterion.get();
  if (!criterion || criterion->VariableId == 0 || IsVolatile(criterion->VariableId)) return;
  criterion->VariableNumber = VariableNumber(*criterion);
  if (!criterion->Regex) return;
  // The range isn't part of the key: "http[0]" and "http" share a source, "alpha(Subject)" and
  // "Subject" don't.
  const auto [found, isNew] = sourceNumbers_.try_emplace({criterion->VariableNumber, criterion->FunctionIndex},
                                                         static_cast<int32_t>(sources_.size()));
  if (isNew) {
    sources_.push_back({criterion->VariableNumber, criterion->FunctionIndex, nullptr});
    patterns_.emplace_back();
  }
  criterion->Source = found->second;
  std::vector<TRegExpr::TProgram> &patterns = patterns_[static_cast<size_t>(found->second)];
  // Taken before the pattern is added, so it is the pattern's index in the list that the TRegexSet
  // is made from.
  criterion->PatternNumber = static_cast<int32_t>(patterns.size());
  patterns.push_back(criterion->Regex);
}

int32_t TRuleBook::VariableNumber(const TLumaExpr &criterion) {
  std::string name;
  // "@X-Mailer" and "@x-mailer" get the same number. For other variables the name stays empty and
  // the id alone decides.
  if (criterion.VariableId == HeaderFieldVariable) StrToLower(criterion.Variable.View(), name);
  const auto [found, isNew] =
      variableNumbers_.try_emplace({criterion.VariableId, name}, static_cast<int32_t>(variables_.size()));
  if (isNew) variables_.push_back({criterion.VariableId, criterion.Variable});
  return found->second;
}

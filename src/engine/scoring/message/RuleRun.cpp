/*
 * Evaluates dictionary rules against one message and adds up what holds. ScoreRules walks a
 * section, and EvalRuleLine decides each line: a cheap look at pattern marks first, then the
 * expression tree through Holds, EvalCriterion and CountValues. Values and marks are kept per
 * variable and source and count as current only while their age equals age_. The tests also share
 * matched_, lastId_ and lastName_, through which one test narrows the next, so the order of
 * evaluation matters.
 */
#include "engine/scoring/message/RuleRun.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/hashing/BlockRegex.h"
#include <algorithm>

namespace {

bool IsMarked(const uint64_t *marks, int32_t number) { return (marks[number / 64] >> (number % 64) & 1) != 0; }

} // namespace

/// The lists belong to the book of the present dictionary.
void TRuleRun::UseBook() {
  static const TKeywordBase::TPointer none;
  const TKeywordBase::TPointer &base = dico_ ? dico_->Base() : none;
  // The same base means that the lists still fit. After a change they must be rebuilt, because
  // variable and source numbers are indexes into this one book.
  if (base == base_) return;
  base_ = base;
  book_ = base ? &base->Rules() : nullptr;
  ForgetValues();
  values_.clear();
  possible_.clear();
  if (!book_) return;
  // New entries have age 0 while age_ starts at 1 and grows, so they are filled at first use.
  values_.resize(book_->Variables().size());
  possible_.resize(book_->Sources().size());
}

const TBlockList &TRuleRun::Values(const TLumaExpr &criterion) {
  const bool isKnown = criterion.VariableNumber >= 0;
  // Variables without a number share own_, which is filled anew at each call; the returned list
  // lasts only until the next such call.
  TValues &values = isKnown ? values_[static_cast<size_t>(criterion.VariableNumber)] : own_;
  if (isKnown && values.Age == age_) return values.Blocks;
  values.Blocks.Clear();
  message_.RuleValues(criterion.VariableId, criterion.Variable, values.Blocks);
  values.Age = age_;
  return values.Blocks;
}

// Null means that there is nothing to filter by, and the caller must test the pattern itself.
const TRuleRun::TPossible *TRuleRun::Possible(const TLumaExpr &criterion) {
  if (criterion.Source < 0) return nullptr;
  const TRegexSet *patterns = book_->Sources()[static_cast<size_t>(criterion.Source)].Patterns.get();
  if (!patterns) return nullptr;
  TPossible &possible = possible_[static_cast<size_t>(criterion.Source)];
  if (possible.Age == age_) return &possible;
  const TBlockList &values = Values(criterion);
  // One bit for each pattern, in words of 64: 70 patterns take 2 words.
  possible.OfAll.assign((patterns->Count() + 63) / 64, 0);
  possible.OfValues.clear();
  std::string buffer;
  for (const TBlock value : values) {
    patterns->MarkPossible(criterion.Convert(value, buffer), marks_);
    for (size_t i = 0; i < marks_.size(); ++i) possible.OfAll[i] |= marks_[i];
    // The rows stand in the order of the values. With 2 words a row, that of value 3 begins at
    // index 6.
    possible.OfValues.insert(possible.OfValues.end(), marks_.begin(), marks_.end());
  }
  possible.Age = age_;
  return &possible;
}

bool TRuleRun::MayHold(const TLumaExpr &needed) {
  const TPossible *possible = Possible(needed);
  // A clear bit rules the pattern out for all values; a set bit only means that the real test is
  // worth its time.
  return !possible || IsMarked(possible->OfAll.data(), needed.PatternNumber);
}

// ---- tests ----

bool TRuleRun::AsksSame(const TLumaExpr &criterion) const {
  // Header fields share one id, so their names must agree as well.
  return criterion.VariableId == lastId_ &&
         (lastId_ != HeaderFieldVariable || BlockCompareStr(criterion.Variable, lastName_));
}

int32_t TRuleRun::CountValues(const TLumaExpr &criterion, bool narrowed) {
  static const TBlockList none;
  if (narrowed) {
    narrowed_.clear();
    // A copy is needed because matched_ can be cleared and refilled while these values are tested.
    std::copy_if(matched_.begin(), matched_.end(), std::back_inserter(narrowed_),
                 [](const TValue &value) { return IsNotEmptyBlock(value.Text); });
  }
  const TBlockList &values = narrowed ? none : Values(criterion);
  const TPossible *possible = Possible(criterion);
  const size_t width = possible ? possible->OfAll.size() : 0;
  const auto value = [&](int32_t i) { return narrowed ? narrowed_[static_cast<size_t>(i)] : TValue{values[i], i}; };
  std::string buffer;
  const auto passes = [&](int32_t i) {
    const TValue tested = value(i);
    // Place is the index in the variable's full list, not in narrowed_. A value left over from
    // place 3 still finds row 3, even when it is now the first.
    const uint64_t *marks = possible ? &possible->OfValues[static_cast<size_t>(tested.Place) * width] : nullptr;
    if (marks && !IsMarked(marks, criterion.PatternNumber)) return false;
    return criterion.MatchRaw(criterion.Convert(tested.Text, buffer), dico_);
  };
  const auto use = [&](int32_t i) {
    TValue passed = value(i);
    BlockTrim(passed.Text);
    matched_.push_back(passed);
  };
  const auto count = narrowed ? static_cast<int32_t>(narrowed_.size()) : values.Count();
  return criterion.EvalNumbers(count, passes, use, [&] { matched_.clear(); });
}

int32_t TRuleRun::CountSection(const TLumaExpr &criterion) {
  int32_t score = 0;
  std::string cause;
  // With bounds the exact count matters, so nothing ends the walk. Otherwise 0 ends it at the
  // first rule that holds while the score is not negative: after one of -5 points it goes on.
  const int32_t limit = criterion.HasBounds() ? -1 : 0;
  return criterion.ApplyBounds(ScoreRules(criterion.Section, {limit, false, 0}, score, cause, &criterion.Pattern));
}

int32_t TRuleRun::EvalCriterion(const TLumaExpr &criterion, char join) {
  if (criterion.VariableId == 0) return CountSection(criterion);
  // In "a & b" on the same variable, b looks only at values that passed a. This must be asked
  // before lastId_ and lastName_ take over the present criterion.
  const bool narrowed = join == '&' && !criterion.HasRange() && AsksSame(criterion);
  const int32_t count = CountValues(criterion, narrowed);
  lastId_ = criterion.VariableId;
  if (lastId_ == HeaderFieldVariable) lastName_ = criterion.Variable.View();
  return count;
}

bool TRuleRun::Holds(const TRuleExpression &expression, char join) {
  if (expression.Criterion) return EvalCriterion(*expression.Criterion, join) > 0;
  bool result = false;
  for (const TRuleExpression::TGroup &group : expression.Groups) {
    // A true result ends at "|" and a false one at "&". As the result begins as false, the first
    // group is evaluated only if its join is "|".
    if (result == (group.Join == '|')) break; // it can't change the result
    result = Holds(group.Expression, group.Join);
  }
  return result;
}

// ---- rules ----

int32_t TRuleRun::EvalRuleLine(const TLsLine &line, TBlock &name) {
  UseBook();
  name = TBlock();
  if (!book_) return 0;
  const TRuleBook::TRule &rule = book_->Rule(line);
  name = rule.Expression.Name;
  // Most of the saving is here: if the needed pattern is ruled out, the tree isn't evaluated. The
  // name is set all the same.
  if (rule.Needed && !MayHold(*rule.Needed)) return 0;
  return Holds(rule.Expression, '|');
}

int32_t TRuleRun::EvalExpression(TBlock text, TBlock &name) {
  UseBook();
  // The text is parsed at each call, and this works without a book too.
  const TRuleExpression expression = TRuleExpression::Parse(text, base_.get());
  name = expression.Name;
  return Holds(expression, '|');
}

// Returns how many rules held, those behind gates included, while score and cause carry on from
// the caller's values.
int32_t TRuleRun::ScoreRules(const TLsSection *section, const TWalk &walk, int32_t &score, std::string &cause,
                             const TBlock *filter) {
  constexpr int32_t mostSections = 10'000;
  if (!section || !dico_ || section->Kind != TSectionKind::Rules || (walk.Limit > 0 && score >= walk.Limit)) return 0;
  // An empty stack marks the outermost call, which alone renews the budget; nested sections share
  // it.
  if (walked_.empty()) stepsLeft_ = mostSections;
  // A section that is still being walked is not entered again, which ends circles. Once it is
  // finished, another gate may lead to it again.
  if (--stepsLeft_ < 0 || std::find(walked_.begin(), walked_.end(), section) != walked_.end()) return 0;
  walked_.push_back(section);
  // Each rule overwrites cause, so it is built from this prefix: under "^", a gate "@Deals" and
  // its rule "Cheap" give "^Deals--Cheap".
  const std::string prefix = cause;
  int32_t count = 0;
  TBlock name;
  for (const TLsLine &line : dico_->Lines(section)) {
    if (filter && !BlockMatch(dico_->LineKey(&line), *filter)) continue;
    if (EvalRuleLine(line, name) == 0) continue;
    const int32_t points = line.Score + walk.Adder;
    int32_t held = 1;
    if (BlockBeginByStr(name, "@")) { // a gate: the section of that name counts, with its points for each rule
      OffsetBlock(name, 1);
      cause = prefix + name.Str() + "--";
      // The gate adds no points itself: with 20 for the gate, a rule of 5 inside counts 25. The
      // filter isn't passed on, so all lines there are considered.
      held = ScoreRules(dico_->SectionByBlockName(name), {walk.Limit, walk.Add, points}, score, cause, nullptr);
    } else {
      score += points;
      cause = prefix + name.Str();
      if (walk.Add) state_.AddScore(points, cause, 1);
    }
    count += held;
    if (held > 0 && walk.Limit != -1 && score >= walk.Limit) break;
  }
  // Must match the push above, or the section would stay barred and the budget would never be
  // renewed.
  walked_.pop_back();
  return count;
}

int32_t TRuleRun::CheckRuleSection(std::string_view name, bool useLimit) {
  if (!dico_) return 0;
  // Starting from the points so far makes the limit one for the whole message: at 290, a rule of
  // 10 ends the walk.
  int32_t score = state_.Score;
  std::string cause = "^";
  return ScoreRules(dico_->SectionByName(name), {useLimit ? StopScore : -1, true, 0}, score, cause, nullptr);
}

// A gate counts as a match by its own expression and isn't followed. The outputs are written only
// on a match.
bool TRuleRun::FirstMatchingRule(std::string_view name, TBlock *ruleName, int32_t *score) {
  const TLsSection *section = dico_ ? dico_->SectionByName(name) : nullptr;
  if (!section || section->Kind != TSectionKind::Rules) return false;
  TBlock found;
  for (const TLsLine &line : dico_->Lines(section)) {
    if (EvalRuleLine(line, found) == 0) continue;
    if (ruleName) *ruleName = found;
    if (score) *score = line.Score;
    return true;
  }
  return false;
}

int32_t TRuleRun::CountRuleSection(std::string_view name, std::string &cause) {
  int32_t score = 0;
  // Limit 0 ends the walk at a rule that holds once the score isn't negative, and the spam state
  // stays untouched.
  return dico_ ? ScoreRules(dico_->SectionByName(name), {0, false, 0}, score, cause, nullptr) : 0;
}

// One test of a rule: do the values of a variable of the message match a pattern?
//
//   AdnFrom=\.cnc>?$           one of them matches the regular expression
//   Tags<>A                    one of them doesn't
//   Received==^from            all do          !=  none does
//   http[0]=\.scr$             only the first; [1,3] from the second to the fourth
//   alpha(Subject)=^.{80,}$    each value goes through a function first
//   @X-Mailer=.                a header field by its name, "@All" for all lines
//   1=Domain=.                 exactly one does; "1<" more than one, "3>" fewer than three
//   Alias$=EmailNames          one of them is listed in a section of the dictionary
//   Newsletter$=Shop*          a rule of the section "Newsletter" with such a name holds
//
// RuleExpression.h joins tests to rules. The texts are views of what was parsed.
#pragma once
#include "engine/regex/RegExpr.h"
#include "engine/scoring/words/LsDico.h"
#include <stdexcept>
#include <string>

/// The text is no rule. The message is one of the language's own.
class ERuleError : public std::runtime_error {
public:
  using std::runtime_error::runtime_error;
};

/// What rules can ask, 0 for an unknown name. 20 is a header field by its name.
int32_t GetVariableId(TBlock name);
inline constexpr int32_t HeaderFieldVariable = 20, VariableCount = 124;

/// The text, or its beginning and "...".
void ShortText(TBlock text, int32_t limit, std::string &result);
/// Cuts "name:" off; the name is empty when there is none.
void GetRuleName(TBlock &text, TBlock &name);

class TLumaExpr {
public:
  enum TOperator : uint8_t { One = 0, OneNot = 1, All = 2, None = 3 };

  TBlock Variable, Pattern;
  uint8_t Operator = One;
  int32_t VariableId = 0;
  int32_t FunctionIndex = 0;
  int32_t FirstIndex = -1, LastIndex = -1;
  int32_t MinCount = -1, MaxCount = -1;
  bool Invalid = false;
  const TLsSection *Section = nullptr;
  const TKeywordBase *Base; // whose sections it may name, or null
  TRegExpr::TProgram Regex;

  // Places in the TRuleBook of the dictionary, -1 for a test of its own
  int32_t VariableNumber = -1, Source = -1, PatternNumber = -1;

  explicit TLumaExpr(const TKeywordBase *base = nullptr) : Base(base) {}
  void Clear() { *this = TLumaExpr(Base); }

  /// False when it breaks off so early that it only never holds; throws ERuleError or ERegExpr for other mistakes.
  bool ParseCriterion(TBlock text);

  bool HasRange() const { return FirstIndex >= 0 || LastIndex >= 0; }
  bool HasBounds() const { return MinCount >= 0 || MaxCount >= 0; }
  int32_t ApplyBounds(int32_t count) const {
    return (MinCount >= 0 && count < MinCount) || (MaxCount >= 0 && count > MaxCount) ? 0 : count;
  }

  /// The value after the function, perhaps a view of the buffer.
  TBlock Convert(TBlock value, std::string &buffer) const;
  /// `dico` counts matches in sections; null finds nothing there.
  bool MatchValue(TBlock value, TLsDico *dico) const;
  bool MatchRaw(TBlock value, TLsDico *dico) const;

  /// How many values pass, 0 when the test fails. `matched` gets them.
  int32_t EvalValues(const TBlockList &values, TBlockList &matched, TLsDico *dico) const;
  /// The same for `count` values known by their numbers: `passes(number)` tests one, `use(number)` takes one that
  /// counts, `drop()` forgets all taken.
  template <class TPasses, class TUse, class TDrop>
  int32_t EvalNumbers(int32_t count, TPasses passes, TUse use, TDrop drop) const;

private:
  TBlock CutCount(TBlock text);
  void CutOperator(TBlock &text);
  void CutFunction();
  void CutRange();
  void FindSection();
};

template <class TPasses, class TUse, class TDrop>
int32_t TLumaExpr::EvalNumbers(int32_t count, TPasses passes, TUse use, TDrop drop) const {
  drop();
  if (count == 0) return Operator == OneNot || Operator == None;
  const int32_t first = FirstIndex >= 0 ? FirstIndex : 0;
  if (first >= count) return 0;
  const int32_t last = LastIndex >= 0 && LastIndex < count ? LastIndex : count - 1;
  const bool wanted = Operator == One || Operator == All;
  int32_t found = 0;
  if (Operator == One || Operator == OneNot) {
    for (int32_t i = last; i >= first; --i) {
      if (passes(i) != wanted) continue;
      use(i);
      ++found;
    }
    return ApplyBounds(found);
  }
  for (int32_t i = first; i <= last; ++i) {
    use(i);
    ++found;
    if (passes(i) == wanted) continue;
    drop();
    found = 0;
    break;
  }
  return ApplyBounds(found);
}

#include "message/CompiledReferences.h"
#include "base/Utf8.h"
#include "engine/regex/RegExpr.h"
#include "message/PlacesOfTexts.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>

struct TCompiledReferences::TRule {
  int column = -1; // -1: the list has no such column, the rule never holds
  bool valid = true, conjunct = true;
  SeekKind kind = SeekKind::Contains;
  std::string value;         // folded
  std::optional<bool> truth; // the value is "yes" or "no", as programs of any language write it
  /// The pattern has lost itself in a value, which counts as no match.
  std::shared_ptr<std::atomic<bool>> isSlow = std::make_shared<std::atomic<bool>>(false);
  std::shared_ptr<std::atomic<int>> slowRules; // of all texts
  // Patterns work on bytes: on Windows-1252, where a letter is one byte, as long as pattern and field fit.
  TRegExpr::TProgram windowsPattern, utf8Pattern;
};

struct TCompiledReferences::TContent {
  bool inverted = false;
  std::vector<TRule> rules;
};

namespace {

/// Tables of other programs end values with no-break spaces, which nobody sees.
std::string_view WithoutBlanks(std::string_view value) {
  constexpr std::string_view noBreak = "\xC2\xA0";
  for (;;) {
    value = TrimView(value);
    if (value.starts_with(noBreak)) value.remove_prefix(noBreak.size());
    else if (value.ends_with(noBreak)) value.remove_suffix(noBreak.size());
    else return value;
  }
}

TRegExpr::TProgram PatternOrNone(const std::string &pattern) {
  try {
    return TRegExpr::Compile(pattern);
  } catch (const ERegExpr &) {
    return nullptr; // a malformed pattern never holds
  }
}

/// Some people read a row of a table or a point of a list there: what others read has to be one, too, as they may be plain words.
void FrameAsOne(TReference &reference) {
  const auto isRow = [](const TContenu &content) { return IsRow(content.Text); };
  const auto isPoint = [](const TContenu &content) { return IsPoint(content.Text); };
  auto part = std::ranges::find_if(reference.Contents, isPoint);
  if (part == reference.Contents.end()) part = std::ranges::find_if(reference.Contents, isRow);
  if (part == reference.Contents.end()) return;
  const auto [begin, end] = TagsOfPart(part->Text);
  for (TContenu &content : reference.Contents)
    if (!TrimView(content.Text).empty() && !isRow(content) && !isPoint(content))
      content.Text = begin + content.Text + end;
}

} // namespace

TCompiledReferences::TCompiledReferences(const TReferences &references, const std::vector<std::string> &captions)
    : references_(references) {
  const auto slowRules = std::make_shared<std::atomic<int>>(0);
  std::unordered_map<std::string, int> columns;
  for (size_t i = 0; i < captions.size(); ++i) columns.try_emplace(LowerText(captions[i]), static_cast<int>(i));
  for (TReference &reference : references_.Items) {
    if (!reference.Name.empty()) ids_.try_emplace(LowerText(reference.ID()), static_cast<int>(contents_.size()));
    FrameAsOne(reference);
    auto &contents = contents_.emplace_back();
    for (const auto &content : reference.Contents) {
      auto &compiled = contents.emplace_back();
      compiled.inverted = content.Inverted;
      for (const auto &rule : content.Rules) {
        TRule ready;
        ready.valid = !rule.Field.empty();
        ready.conjunct = rule.And;
        ready.kind = rule.Kind;
        ready.slowRules = slowRules;
        if (const auto column = columns.find(LowerText(rule.Field)); column != columns.end())
          ready.column = column->second;
        if (rule.Kind == SeekKind::Pattern) {
          const std::string pattern(TrimView(rule.Value));
          bool lost = false;
          const std::string windows = EncodeText(pattern, WindowsCodePage, &lost);
          if (!lost) ready.windowsPattern = PatternOrNone(windows);
          ready.utf8Pattern = PatternOrNone(pattern);
        } else {
          const bool isWhole = rule.Kind == SeekKind::Equal || rule.Kind == SeekKind::NotEqual;
          ready.value = FoldText(isWhole ? WithoutBlanks(rule.Value) : rule.Value);
          ready.truth = ReadTruth(rule.Value);
        }
        compiled.rules.push_back(std::move(ready));
      }
    }
  }
}

TCompiledReferences::~TCompiledReferences() = default;
TCompiledReferences::TCompiledReferences(TCompiledReferences &&) noexcept = default;

int TCompiledReferences::IsRef(std::string_view id) const {
  const auto found = ids_.find(LowerText(id));
  return found == ids_.end() ? -1 : found->second;
}

/// A stranger's campaign may have thousands of patterns that lose themselves for each of its people.
bool TCompiledReferences::Matches(const TRule &rule, const TRegExpr::TProgram &pattern, std::string_view value) {
  constexpr int mostSlowRules = 10;
  constexpr int64_t usual = 100'000, ofSlowOne = 2000, ofByte = 20;
  if (!pattern) return false;
  RegexSubject subject{value.substr(0, value.find('\0'))};
  const int64_t ofLength = ofByte * static_cast<int64_t>(subject.Text.size());
  if (*rule.isSlow) subject.StepBudget = ofSlowOne + ofLength;
  else if (*rule.slowRules >= mostSlowRules) subject.StepBudget = usual + ofLength;
  const RegexResult result = RegexExec(*pattern, subject);
  if (result == RegexResult::GaveUp && !rule.isSlow->exchange(true)) ++*rule.slowRules;
  return result == RegexResult::Match;
}

bool TCompiledReferences::Holds(const TRule &rule, std::string_view value) {
  if (rule.kind == SeekKind::Pattern) {
    if (IsAscii(value)) return Matches(rule, rule.windowsPattern ? rule.windowsPattern : rule.utf8Pattern, value);
    bool lost = false;
    const std::string windows = EncodeText(value, WindowsCodePage, &lost);
    if (!lost && rule.windowsPattern) return Matches(rule, rule.windowsPattern, windows);
    return Matches(rule, rule.utf8Pattern, value);
  }
  if (rule.truth && ReadTruth(value) == rule.truth) return rule.kind != SeekKind::NotEqual;
  // A blank behind a word can't be seen in the list.
  if (rule.kind == SeekKind::Equal) return CompareFolded(WithoutBlanks(value), rule.value) == 0;
  if (rule.kind == SeekKind::NotEqual) return CompareFolded(WithoutBlanks(value), rule.value) != 0;
  const std::string folded = FoldText(value);
  switch (rule.kind) {
  case SeekKind::Contains: return !rule.value.empty() && folded.find(rule.value) != std::string::npos;
  case SeekKind::BeginsWith: return folded.starts_with(rule.value);
  case SeekKind::EndsWith: return folded.ends_with(rule.value);
  default: return false;
  }
}

/// The joins apply from left to right, without precedence. An invalid rule takes no part, but a rule behind an
/// invalid first one is joined to a false value.
bool TCompiledReferences::Holds(const TContent &content, const TFieldReader &field) {
  if (content.rules.empty()) return false;
  bool value = false;
  for (size_t i = 0; i < content.rules.size(); ++i) {
    const TRule &rule = content.rules[i];
    if (!rule.valid) continue;
    if (i > 0 && value != rule.conjunct) continue; // "true or", "false and": settled already
    value = rule.column >= 0 && Holds(rule, field(rule.column));
  }
  return value != content.inverted;
}

const TContenu *TCompiledReferences::IsRefVisible(int reference, const TFieldReader &field) const {
  const auto &contents = contents_[static_cast<size_t>(reference)];
  for (size_t i = 0; i < contents.size(); ++i)
    if (Holds(contents[i], field)) return &references_.Items[static_cast<size_t>(reference)].Contents[i];
  return nullptr;
}

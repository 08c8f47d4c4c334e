/*
 * Runs a compiled program over a subject and keeps where the match and its groups lie. Searches
 * that fill slots_ go through Search, which clears them first; the getters for position and text
 * then read them together with the subject they belong to. ExecNext goes on from slot 0, so it
 * needs a successful search before it. Slots hold zero-based offsets into the whole subject, and
 * MatchPos adds the one on the way out.
 */
#include "engine/regex/RegExpr.h"

#include <algorithm>

#include "engine/regex/RegexCompiler.h"

namespace {

std::string_view UpToZero(std::string_view text) { return text.substr(0, text.find('\0')); }

} // namespace

TRegExpr::TProgram TRegExpr::Compile(std::string_view expression) {
  if (expression.empty()) return nullptr;
  auto program = std::make_shared<RegexProgram>();
  const RegexError error = RegexCompile(*program, expression);
  if (error != RegexError::None) throw ERegExpr(static_cast<int>(error), RegexErrorText(error, *program));
  return program;
}

void TRegExpr::SetExpression(std::string_view expression) {
  if (program_ && program_->Pattern == expression) return;
  // Dropped first, so that an invalid pattern leaves no expression behind when Compile throws, and
  // not the former one.
  program_ = nullptr;
  program_ = Compile(expression);
}

const std::string &TRegExpr::Expression() const {
  static const std::string none;
  return program_ ? program_->Pattern : none;
}

void TRegExpr::SetInputString(const TBlock &subject) {
  // Old positions would point into the text that is replaced here.
  ClearSlots();
  copy_ = UpToZero(subject.View());
  inPlace_ = false;
  hasInput_ = true;
}

bool TRegExpr::Exec(const TBlock &subject) {
  SetInputString(subject);
  return ExecQuietly(1, false);
}

bool TRegExpr::ExecInPlace(const TBlock &subject) {
  borrowed_ = UpToZero(subject.View());
  inPlace_ = true;
  hasInput_ = true;
  return ExecQuietly(1, false);
}

bool TRegExpr::ExecNext() {
  if (!IsSet(0)) throw ERegExpr(NoLastMatch, ErrorMsg(NoLastMatch));
  const RegexSpan last = slots_[0];
  // End is zero-based, so End + 1 is the one-based offset right behind the match: after 0..2 the
  // search goes on at 3. An empty match at 2 goes on at 4, or it would be found again for ever.
  return ExecQuietly(last.End + 1 + (last.End == last.Start ? 1 : 0), true);
}

bool TRegExpr::Matches(const TBlock &subject) const {
  return program_ && RegexExec(*program_, {UpToZero(subject.View())}) == RegexResult::Match;
}

bool TRegExpr::ExecQuietly(int offset, bool leftmost) {
  if (!program_) {
    ClearSlots();
    return false;
  }
  return Search(offset, leftmost);
}

bool TRegExpr::ExecPrim(int offset) { return Search(offset, false); }

bool TRegExpr::Search(int offset, bool leftmost) {
  ClearSlots();
  gaveUp_ = false;
  if (!program_) throw ERegExpr(NoExpression, ErrorMsg(NoExpression));
  if (!hasInput_) throw ERegExpr(NoInput, ErrorMsg(NoInput));
  if (offset < 1) throw ERegExpr(BadOffset, ErrorMsg(BadOffset));
  const std::string_view subject = Subject();
  const auto skipped = static_cast<size_t>(offset) - 1;
  // An offset just past the last byte is let through, as an empty match may still be found there.
  if (skipped > subject.size()) return false;
  const RegexResult result =
      RegexExec(*program_, {.Text = subject.substr(skipped), .IsStart = skipped == 0, .Leftmost = leftmost}, slots_);
  gaveUp_ = result == RegexResult::GaveUp;
  if (result != RegexResult::Match) return false;
  // The matcher counts from the start of the shortened text: with offset 4, a match at 0..2
  // becomes 3..5. Groups without a match keep their negative start, which IsSet tests.
  for (RegexSpan &slot : slots_)
    if (slot.Start >= 0) slot = {slot.Start + offset - 1, slot.End + offset - 1};
  return true;
}

bool TRegExpr::IsSet(int group) const {
  return group >= 0 && group < SlotCount && hasInput_ && slots_[static_cast<size_t>(group)].Start >= 0;
}

int TRegExpr::SubExprMatchCount() const {
  if (!hasInput_) return -1;
  // Groups are tried from 14 downwards; 0 comes back both for a match without groups and for no
  // match at all.
  int group = SlotCount - 1;
  while (group > 0 && !IsSet(group)) --group;
  return group;
}

int TRegExpr::MatchPos(int group) const { return IsSet(group) ? slots_[static_cast<size_t>(group)].Start + 1 : -1; }

int TRegExpr::MatchLen(int group) const {
  if (!IsSet(group)) return -1;
  const RegexSpan slot = slots_[static_cast<size_t>(group)];
  return slot.End - slot.Start;
}

std::string_view TRegExpr::Match(int group) const {
  if (!IsSet(group)) return {};
  return Subject().substr(static_cast<size_t>(MatchPos(group) - 1), static_cast<size_t>(MatchLen(group)));
}

std::string TRegExpr::Replace(std::string_view input, std::string_view replacement) {
  std::string result;
  size_t copied = 0;
  SetInputString(input);
  for (bool found = ExecQuietly(1, true); found; found = ExecNext()) {
    const auto start = static_cast<size_t>(MatchPos(0) - 1);
    result.append(input, copied, start - copied);
    result += replacement;
    copied = start + static_cast<size_t>(MatchLen(0));
  }
  // The rest comes from the input itself, so bytes from the first zero on, which no search sees,
  // are kept.
  return result.append(input, copied);
}

std::string TRegExpr::ErrorMsg(int code) {
  switch (code) {
  case NoExpression: return "TRegExpr(exec): Not Assigned Expression Property";
  case NoInput: return "TRegExpr(exec): No Inpit String Specified";
  case BadOffset: return "TRegExpr(exec): Offset Must Be Greater Then 0";
  case NoLastMatch: return "TRegExpr(exec): ExecNext Without Exec[Pos]";
  default: return "Unknown error";
  }
}

std::string ReplaceRegExpr(std::string_view expression, std::string_view input, std::string_view replacement) {
  return TRegExpr(expression).Replace(input, replacement);
}

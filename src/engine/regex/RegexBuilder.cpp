/*
 * Writes nodes in pattern order and links them by index, which stays right when the vectors grow
 * and move. Each alternative has a record; record_ is the one being written and group_ the number
 * of the innermost open group. Start comes first and End last, and CloseGroup goes back to the
 * record and group number around the group it ends.
 */
#include "engine/regex/RegexBuilder.h"

using enum RegexOp;

void TRegexBuilder::Start(const RegexNode &node, const RegexAlt &record) {
  nodes_.push_back(node);
  alts_.push_back(record);
}

void TRegexBuilder::OpenGroup(RegexNode node, uint32_t groupNumber, bool nonCapturing) {
  RegexAlt alt;
  alt.Start = static_cast<uint32_t>(nodes_.size());
  alt.Parent = static_cast<int32_t>(record_);
  alt.NonCapturing = nonCapturing;
  alt.GroupNumber = groupNumber;
  alt.ParentGroupNumber = static_cast<int32_t>(group_);
  record_ = node.A = static_cast<uint32_t>(alts_.size());
  group_ = groupNumber;
  alts_.push_back(alt);
  nodes_.push_back(node);
}

void TRegexBuilder::OpenAlternative(RegexNode node) {
  alts_[record_].End = static_cast<uint32_t>(nodes_.size());
  RegexAlt alt;
  alt.Start = static_cast<uint32_t>(nodes_.size());
  alt.Parent = alts_[record_].Parent;
  alt.GroupNumber = group_;
  alt.ParentGroupNumber = alts_[record_].ParentGroupNumber;
  // B leads back to the alternative before this one, the chain that CloseAlternatives follows.
  node.B = record_;
  record_ = node.A = static_cast<uint32_t>(alts_.size());
  alts_.push_back(alt);
  nodes_.push_back(node);
}

/// Ends the current alternative at the node to come and tells its opAlt nodes; gives the first record.
uint32_t TRegexBuilder::CloseAlternatives() {
  const auto close = static_cast<uint32_t>(nodes_.size());
  alts_[record_].End = close;
  uint32_t first = record_;
  while (nodes_[alts_[first].Start].Op == opAlt) {
    RegexNode &alternative = nodes_[alts_[first].Start];
    // In an opAlt node MinCount holds the index of the closing node: in "a|b|c" the bars at 2 and
    // 4 both get 6.
    alternative.MinCount = close;
    first = alternative.B;
  }
  return first;
}

void TRegexBuilder::CloseGroup(RegexNode node) {
  node.B = CloseAlternatives();
  node.A = alts_[node.B].Start;
  nodes_[node.A].B = static_cast<uint32_t>(nodes_.size());
  group_ = static_cast<uint32_t>(alts_[node.B].ParentGroupNumber);
  record_ = static_cast<uint32_t>(alts_[record_].Parent);
  nodes_.push_back(node);
}

void TRegexBuilder::End(RegexNode node) {
  CloseAlternatives();
  nodes_[0].B = static_cast<uint32_t>(nodes_.size());
  nodes_.push_back(node);
}

void TRegexBuilder::EndOfLine(RegexNode node) {
  // Inside a group or after a "|" nothing is counted.
  node.A = record_ == 0 ? CheckableTail() : 0;
  node.B = node.CaseMask;
  nodes_.push_back(node);
}

/// Nodes that stand for exactly one repetition each, up to about ten, a choice of literals being stepped over.
uint32_t TRegexBuilder::CheckableTail() const {
  constexpr uint32_t enough = 10;
  uint32_t count = 0;
  for (auto k = static_cast<int64_t>(nodes_.size()) - 1; k >= 0 && count < enough;) {
    const RegexNode &node = nodes_[static_cast<size_t>(k)];
    // The first record ends at the close itself only when the group has no "|".
    const bool severalAlternatives = node.Op == opClose && alts_[node.B].End != k;
    const bool once = node.MinCount == 1 && node.MaxCount == 1;
    if (!once || node.Op == opEol || node.Op >= opAlt || severalAlternatives) break;
    // A choice is passed in one step: in "x(ab|cd)$" the close at 6 leads to 1 and adds 5, so the
    // count can go beyond ten.
    const int64_t next = node.Op == opCloseChoice ? int64_t{node.A} - 1 : k - 1;
    count += static_cast<uint32_t>(k - next);
    k = next;
  }
  return count;
}

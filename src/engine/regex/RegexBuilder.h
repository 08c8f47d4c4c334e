// Appends nodes to a program and keeps the links between groups, alternatives and their records. The parser
// builds with it, and so do the passes that write a program anew.
#pragma once
#include <cstdint>
#include <vector>

#include "engine/regex/RegexProgram.h"

class TRegexBuilder {
public:
  TRegexBuilder(std::vector<RegexNode> &nodes, std::vector<RegexAlt> &alts) : nodes_(nodes), alts_(alts) {}

  void Start(const RegexNode &node, const RegexAlt &record);
  void OpenGroup(RegexNode node, uint32_t groupNumber, bool nonCapturing);
  void OpenAlternative(RegexNode node);
  void CloseGroup(RegexNode node);
  void End(RegexNode node);
  /// "$", with the number of nodes before it that the matcher can check from the subject's end.
  void EndOfLine(RegexNode node);
  void Add(const RegexNode &node) { nodes_.push_back(node); }

  uint32_t Record() const { return record_; }
  uint32_t GroupNumber() const { return group_; }
  bool InGroup() const { return alts_[record_].Parent >= 0; }

private:
  uint32_t CloseAlternatives();
  uint32_t CheckableTail() const;

  std::vector<RegexNode> &nodes_;
  std::vector<RegexAlt> &alts_;
  uint32_t record_ = 0;
  uint32_t group_ = 0;
};

/*
 * Turns a parsed program into its final form in a fixed row of steps, driven by
 * FinishRegexProgram. Optional items at the start are expanded away sweep by sweep; then the
 * possible starts are marked, lengths measured, byte sets filled in, a flatter copy written and
 * the starts planned. Both rewrites share a copier that sends nodes through a builder, so links
 * are made afresh instead of being patched. The order matters, since later steps read what earlier
 * ones left in nodes and records.
 */
#include "engine/regex/RegexPasses.h"

#include <algorithm>

#include "engine/regex/RegexBuilder.h"
#include "engine/regex/RegexCompiler.h"
#include "engine/regex/RegexPlan.h"

using enum RegexOp;

namespace {

bool OpensGroup(const RegexNode &node) { return node.Op == opOpen || node.Op == opOpenChoice; }
bool ClosesGroup(const RegexNode &node) { return node.Op == opClose || node.Op == opCloseChoice; }

// Caps the sum at RegexUnlimited. A product of two 32-bit factors plus a 32-bit length still fits
// 64 bits, so the addition itself can't wrap.
uint32_t SaturatedSum(uint64_t a, uint64_t b) {
  return static_cast<uint32_t>(std::min<uint64_t>(a + b, RegexUnlimited));
}

/// Writes a program anew, node by node, with all its links.
class TProgramCopier {
public:
  TProgramCopier(const std::vector<RegexNode> &nodes, const std::vector<RegexAlt> &alts) : nodes_(nodes), alts_(alts) {}

protected:
  // Reads the old arrays and appends to the new ones, so a caller may repeat or leave out a range
  // of nodes, as long as it holds its groups whole.
  void Copy(uint32_t index) {
    const RegexNode &node = nodes_[index];
    switch (node.Op) {
    case opStart: return out_.Start(node, alts_[0]);
    case opOpen:
    case opOpenChoice:
      out_.OpenGroup(node, NewGroupNumber(alts_[node.A]), alts_[node.A].NonCapturing != 0);
      return CopyFacts(alts_[node.A]);
    case opAlt: out_.OpenAlternative(node); return CopyFacts(alts_[node.A]);
    case opClose:
    case opCloseChoice: return out_.CloseGroup(node);
    case opEnd: return out_.End(node);
    case opEol: return out_.EndOfLine(node);
    default: return out_.Add(node);
    }
  }

  // Keeping the number lets the copies of a group made by an expansion stand for the same group of
  // the pattern. The flattener overrides this.
  virtual uint32_t NewGroupNumber(const RegexAlt &group) { return group.GroupNumber; }
  virtual ~TProgramCopier() = default;

  const std::vector<RegexNode> &nodes_;
  const std::vector<RegexAlt> &alts_;
  std::vector<RegexNode> newNodes_;
  std::vector<RegexAlt> newAlts_;
  TRegexBuilder out_{newNodes_, newAlts_};

private:
  void CopyFacts(const RegexAlt &from) {
    newAlts_[out_.Record()].FirstMandatory = from.FirstMandatory;
    newAlts_[out_.Record()].MinLength = from.MinLength;
  }
};

/// One sweep that gives every alternative with an optional first item X two alternatives in its place, one
/// with X and one without, the preferred one first: "a?bc" becomes "abc|bc", "a*?b" becomes "b|a+?b".
class TStartExpander : TProgramCopier {
public:
  using TProgramCopier::TProgramCopier;

  /// False when there was nothing to expand.
  bool Sweep() {
    bool expanded = false;
    for (uint32_t i = 0; i < nodes_.size();) {
      Copy(i);
      // The opener is copied by now, so Expand writes just what follows it. An optional start
      // nested in the copied nodes waits for the next sweep, as this one goes on at the
      // alternative's end.
      if (!BeginsWithOptional(i) || !IsOnStartPath(i)) {
        ++i;
        continue;
      }
      i = Expand(i);
      expanded = true;
    }
    return expanded;
  }

  void MoveTo(RegexProgram &program) {
    program.Nodes = std::move(newNodes_);
    program.Alts = std::move(newAlts_);
  }

private:
  bool BeginsWithOptional(uint32_t i) const {
    if (nodes_[i].Op != opStart && nodes_[i].Op != opAlt && nodes_[i].Op != opOpen) return false;
    const RegexNode &first = nodes_[i + 1];
    // A close node carries its group's counts too. Without the second test the empty alternative
    // in "(a|)?" would seem to begin with an optional item.
    return first.MinCount == 0 && !ClosesGroup(first);
  }

  /// Whether a match can begin with the alternative that node i opens.
  bool IsOnStartPath(uint32_t i) const {
    // Climbs from opener to opener: an opAlt leads over its close node to the open node, an open
    // node to the enclosing alternative, provided the group is its first item. In "a(b?c)" the
    // group opens at node 2 but its parent starts at 0, and 0 + 1 isn't 2, so b stays optional.
    while (i > 0) {
      if (nodes_[i].Op == opAlt) {
        i = nodes_[nodes_[i].MinCount].A;
      } else {
        const int32_t parent = alts_[nodes_[i].A].Parent;
        if (alts_[static_cast<size_t>(parent)].Start + 1 != i) return false;
        --i;
      }
    }
    return true;
  }

  /// Gives the node where the sweep goes on.
  uint32_t Expand(uint32_t opener) {
    const uint32_t item = opener + 1;
    const uint32_t rest = OpensGroup(nodes_[item]) ? nodes_[item].B + 1 : item + 1;
    const uint32_t end = alts_[nodes_[opener].A].End;
    const bool lazy = nodes_[item].Lazy != 0;
    const bool possible = nodes_[item].MaxCount > 0;
    // The first of the two alternatives goes on under the opener copied already, the second needs
    // an opAlt of its own. An item with a maximum of 0 is dropped, which leaves the rest alone.
    if (possible && !lazy) {
      CopyMandatory(item, rest);
      CopyRange(rest, end);
      OpenCopy(opener);
    }
    CopyRange(rest, end);
    if (possible && lazy) {
      OpenCopy(opener);
      CopyMandatory(item, rest);
      CopyRange(rest, end);
    }
    return end;
  }

  void OpenCopy(uint32_t opener) {
    RegexNode node;
    node.Op = opAlt;
    // Both alternatives begin at the same point of the pattern, so they start under the same case
    // mask.
    node.CaseMask = nodes_[opener].CaseMask;
    out_.OpenAlternative(node);
  }

  void CopyRange(uint32_t begin, uint32_t end) {
    for (uint32_t i = begin; i < end; ++i) Copy(i);
  }

  void CopyMandatory(uint32_t begin, uint32_t end) {
    // An index, because the vector may move its nodes while it grows. The pointers below are taken
    // after the last append.
    const size_t first = newNodes_.size();
    CopyRange(begin, end);
    for (RegexNode *node : {&newNodes_[first], &newNodes_.back()}) {
      node->MinCount = 1;
      if (node->MaxCount == 1) node->Lazy = 0;
    }
  }
};

void ExpandStarts(RegexProgram &program) {
  // Far above any pattern a person writes; a long row of optional items grows by its square.
  constexpr size_t mostCopiedNodes = 1 << 19;
  size_t copied = 0;
  for (;;) {
    // Each round needs a new copier, since MoveTo gives its arrays away. "a?b?c" becomes
    // "ab?c|b?c", then "ab?c|bc|c", and the third sweep finds nothing.
    TStartExpander expander(program.Nodes, program.Alts);
    if (!expander.Sweep()) return;
    expander.MoveTo(program);
    // Summed over all rounds, so that the limit bounds the work and not just the final size.
    copied += program.Nodes.size();
    if (copied > mostCopiedNodes) throw RegexError::NoMemory;
  }
}

/// Marks the records of all alternatives that a match can begin with, if each begins with a mandatory item
/// that is no switch of case. Groups at the start are entered: their alternatives are marked instead.
void MarkStarts(RegexProgram &program) {
  const std::vector<RegexNode> &nodes = program.Nodes;
  std::vector<uint32_t> marked;
  uint32_t i = 0;
  while (nodes[i].Op != opEnd) {
    // Behind an entered group the rest of the enclosing alternative is skipped. In "(a+|b)c|d" the
    // walk marks a+ and b, jumps from the close node over c, and marks d.
    if (nodes[i].Op == opClose) {
      i = program.Alts[static_cast<size_t>(program.Alts[nodes[i].B].Parent)].End;
      continue;
    }
    const RegexNode &first = nodes[i + 1];
    // One unfit alternative leaves the program without any marks, which is why records are
    // collected first and changed at the end.
    if (first.Op == opCaseExact || first.Op == opCaseFold || first.MinCount == 0) return;
    if (first.Op == opOpen) {
      ++i;
    } else {
      marked.push_back(nodes[i].A);
      i = program.Alts[nodes[i].A].End;
    }
  }
  for (const uint32_t record : marked) program.Alts[record].FirstMandatory = 1;
}

RegexStartKind FindStartKind(const RegexProgram &program) {
  const std::vector<RegexNode> &nodes = program.Nodes;
  const auto literal = [&](size_t i) {
    return i < nodes.size() && (nodes[i].Op == opChar || nodes[i].Op == opString) && nodes[i].MinCount > 0;
  };
  // The first record ends before opEnd when the top level has a second alternative, as "a?bc" has
  // after its expansion.
  if (program.Alts[0].End != nodes.size() - 1) return RegexStartKind::Any;
  if (nodes[1].Op == opBol && literal(2)) return RegexStartKind::AnchoredLiteral;
  if (literal(1) && nodes[nodes.size() - 2].Op != opEol) return RegexStartKind::Literal;
  return RegexStartKind::Any;
}

/// Fills the records' MinLength and gives the least of the top level. startLength is what "^" counts.
uint32_t MeasureLengths(const std::vector<RegexNode> &nodes, std::vector<RegexAlt> &alts, uint32_t startLength) {
  for (RegexAlt &alt : alts) alt.MinLength = 0;
  // Walks back from a group's last alternative through the B links to the one that no opAlt opens.
  const auto least = [&](uint32_t record) {
    uint32_t length = alts[record].MinLength;
    while (nodes[alts[record].Start].Op == opAlt) {
      record = nodes[alts[record].Start].B;
      length = std::min(length, alts[record].MinLength);
    }
    return length;
  };
  uint32_t record = 0;
  const auto grow = [&](uint64_t length, uint64_t count) {
    alts[record].MinLength = SaturatedSum(alts[record].MinLength, length * count);
  };
  for (uint32_t i = 0; i < nodes.size(); ++i) {
    const RegexNode &node = nodes[i];
    if (node.Op == opString) {
      grow(node.B - node.A + 1, node.MinCount);
    } else if (node.Op <= opNotDigit) {
      grow(1, node.MinCount);
    } else if (node.Op == opBol) {
      grow(startLength, node.MinCount);
    } else if (OpensGroup(node) && node.MinCount == 0) {
      // Goes to the close node, which the loop then steps past: a group that may be left out adds
      // nothing.
      i = node.B;
    } else if (OpensGroup(node) || node.Op == opAlt) {
      record = node.A;
    } else if (ClosesGroup(node)) {
      // In "(ab|c){2}d" the group's least is 1, which counts twice, and d makes it 3.
      const uint32_t length = least(record);
      record = static_cast<uint32_t>(alts[record].Parent);
      grow(length, node.MinCount);
    }
  }
  return least(record);
}

/// Leaves out the groups that hold one item alone, the counts of the two being joined.
class TFlattener : TProgramCopier {
public:
  using TProgramCopier::TProgramCopier;

  void WriteTo(RegexProgram &program) {
    for (uint32_t i = 0; i < nodes_.size(); ++i) {
      if (IsRedundant(i)) {
        CopyInner(i);
        i += 2;
      } else {
        Copy(i);
      }
    }
    program.FlatNodes = std::move(newNodes_);
    program.FlatAlts = std::move(newAlts_);
    program.FlatNextGroupNumber = nextGroup_;
  }

private:
  static bool IsOnce(const RegexNode &node) { return node.MinCount == 1 && node.MaxCount == 1; }

  // One of the two counts must be exactly one, or they can't be joined: "(a{2}){1,2}" allows 2 or
  // 4 characters, but not 3. This is a single pass, so of "((a))" the inner group goes and the
  // outer one stays.
  bool IsRedundant(uint32_t i) const {
    return OpensGroup(nodes_[i]) && i + 2 == nodes_[i].B && nodes_[i + 1].Op != opAlt &&
           (IsOnce(nodes_[i]) || IsOnce(nodes_[i + 1]));
  }

  void CopyInner(uint32_t open) {
    Copy(open + 1);
    const RegexNode &counts = nodes_[IsOnce(nodes_[open + 1]) ? open : open + 1];
    RegexNode &inner = newNodes_.back();
    inner.MinCount = counts.MinCount;
    inner.MaxCount = counts.MaxCount;
    inner.Lazy = counts.Lazy;
    // The dropped group's record vanishes, so its mark moves to the record that now holds the
    // item. PlanStarts pairs the marks of both programs by position and relies on this.
    if (alts_[nodes_[open].A].FirstMandatory) newAlts_[out_.Record()].FirstMandatory = 1;
  }

  uint32_t NewGroupNumber(const RegexAlt &) override { return nextGroup_++; }

  uint32_t nextGroup_ = 1;
};

std::vector<uint32_t> FindCapturingGroups(const RegexProgram &program) {
  std::vector<uint32_t> groups;
  for (const RegexAlt &alt : program.Alts)
    if (OpensGroup(program.Nodes[alt.Start]) && !alt.NonCapturing) groups.push_back(alt.GroupNumber);
  return groups;
}

} // namespace

void FinishRegexProgram(RegexProgram &program) {
  // Taken before the expansion, which can repeat a group: "b?(a)" becomes "b(a)|(a)" and would
  // list its number twice.
  program.CapturingGroups = FindCapturingGroups(program);
  ExpandStarts(program);
  program.Literals += '\0';
  MarkStarts(program);
  program.StartKind = FindStartKind(program);
  std::vector<RegexAlt> alts = program.Alts;
  // Counting "^" as one character keeps a pattern that needs it from passing as a match of an
  // empty rest: "^" gives 1, "a*" gives 0. The copy keeps these figures out of the program's own
  // records.
  program.MatchesEmptyRest = MeasureLengths(program.Nodes, alts, 1) == 0;
  program.MinLength = MeasureLengths(program.Nodes, program.Alts, 0);
  // Visits Nodes alone, so it comes before the flat copy is made from them.
  FillFirstBytes(program);
  TFlattener(program.Nodes, program.Alts).WriteTo(program);
  PlanStarts(program);
}

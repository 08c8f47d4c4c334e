/*
 * Works out where an attempt at each marked alternative is worth making. FillFirstBytes tries all
 * 256 byte values against the items that take characters and stores the results as indices into
 * ByteSets. PlanStarts reads these sets and so has to come second: it turns marked records into
 * starts with places, first bytes and needles, ties them to their flat counterparts, and joins the
 * first bytes of the top-level alternatives.
 */
#include "engine/regex/RegexPlan.h"

#include <algorithm>

#include "engine/regex/RegexNeedleFinder.h"

using enum RegexOp;

namespace {

bool IsWordByte(int c, bool underscore) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (underscore && c == '_');
}

/// The named classes; their negated forms are the caller's business.
bool IsInNamedClass(RegexOp kind, int c) {
  switch (kind) {
  case opAny: return c >= 0x0D;
  case opTab: return c == 0x09;
  case opNewLine: return c == 0x0A;
  case opReturn: return c == 0x0D;
  case opBackspace: return c == 0x08;
  case opAlnum: return IsWordByte(c, false);
  case opWord: return IsWordByte(c, true);
  case opSpace: return (c >= 0x09 && c <= 0x0D) || c == 0x20;
  case opDigit: return c >= '0' && c <= '9';
  default: return false;
  }
}

class TFirstBytes {
public:
  explicit TFirstBytes(const RegexProgram &program) : program_(program) {}

  RegexBytes Of(const RegexNode &node) const {
    RegexBytes bytes;
    for (int c = 0; c < 256; ++c) bytes[static_cast<size_t>(c)] = Accepts(node, c);
    return bytes;
  }

private:
  int Literal(uint32_t index) const { return static_cast<uint8_t>(program_.Literals[index]); }

  bool Accepts(const RegexNode &node, int c) const {
    // Literals under "(?i)" are stored in upper case, so the byte is folded before it is compared:
    // "a" (0x61) becomes 0x41 under the fold mask and stays as it is under the exact one. Named
    // classes get the unfolded byte.
    const int folded = RegexFold(static_cast<uint8_t>(c), node.CaseMask);
    switch (node.Op) {
    case opChar:
    case opString: return folded == Literal(node.A);
    case opNotChar: return folded != Literal(node.A);
    case opCharList: return IsInRun(node.A, node.B, folded);
    case opNotCharList: return !IsInRun(node.A, node.B, folded);
    case opRange: return IsInRange(node.A, node.B, folded);
    case opNotRange: return !IsInRange(node.A, node.B, folded);
    case opSet: return IsInItems(node, c, folded);
    case opNotSet: return !IsInItems(node, c, folded);
    default: return IsNamed(node.Op, c);
    }
  }

  static bool IsNamed(RegexOp op, int c) {
    const bool negated = op == opNotAlnum || op == opNotWord || op == opNotSpace || op == opNotDigit;
    // Each negated class directly follows its plain form in RegexOp, so subtracting 1 gives the
    // class to negate. Reordering the enum would break this.
    return negated ? !IsInNamedClass(static_cast<RegexOp>(static_cast<uint32_t>(op) - 1), c) : IsInNamedClass(op, c);
  }

  // Here hi belongs to the run, whereas a node's B is one past its last class item.
  bool IsInRun(uint32_t lo, uint32_t hi, int c) const {
    for (uint32_t i = lo; i <= hi; ++i)
      if (Literal(i) == c) return true;
    return false;
  }

  /// Empty when the ends stand in the wrong order.
  bool IsInRange(uint32_t lo, uint32_t hi, int c) const { return Literal(lo) <= c && c <= Literal(hi); }

  bool IsInItems(const RegexNode &node, int c, int folded) const {
    return std::any_of(program_.ClassItems.begin() + node.A, program_.ClassItems.begin() + node.B,
                       [&](const RegexClassItem &item) {
                         if (item.Kind == opChar || item.Kind == opString) return IsInRun(item.Lo, item.Hi, folded);
                         if (item.Kind == opRange) return IsInRange(item.Lo, item.Hi, folded);
                         return IsNamed(item.Kind, c);
                       });
  }

  const RegexProgram &program_;
};

/// What an alternative can begin with, as far as a look at its first item tells.
RegexBytes FirstBytesAfter(const RegexProgram &program, uint32_t opener) {
  const RegexNode *first = &program.Nodes[opener + 1];
  while (first->Op == opCaseExact || first->Op == opCaseFold) ++first;
  const auto bytesOf = [&](const RegexNode &node) { return program.ByteSets.Get(node.FirstBytes); };
  if (first->MinCount > 0 && first->Op <= opNotDigit) return bytesOf(*first);
  // Where this look can't tell, all bytes stay possible: after an optional item a match may begin
  // with a later one, and ordinary groups aren't entered.
  if (first->MinCount == 0 || first->Op != opOpenChoice) return RegexBytes().set();
  RegexBytes bytes;
  // Each alternative of such a group is a single literal node, so the literals stand two apart
  // with an opAlt between them.
  for (const RegexNode *literal = first + 1; literal < &program.Nodes[first->B]; literal += 2)
    bytes |= bytesOf(*literal);
  return bytes;
}

RegexStart PlanStart(RegexProgram &program, uint32_t record) {
  const uint32_t opener = program.Alts[record].Start;
  const RegexNode &first = program.Nodes[opener + 1];
  RegexStart start;
  start.Record = record;
  if (first.Op == opBol) start.Places = RegexStart::Where::AtSubjectStart;
  if (first.Op == opEol) start.Places = RegexStart::Where::Nowhere;
  // With no place to search, the remaining fields keep their defaults.
  if (start.Places == RegexStart::Where::Nowhere) return start;
  start.FirstBytes = program.ByteSets.Add(FirstBytesAfter(program, opener));
  // The run must be unlimited: "a{1,2}b" fails at the first a of "aaab" but matches from the
  // second. With "a+b" the first attempt already covers the later ones. Back references rule this
  // out, because what a group captured can depend on where the attempt began.
  start.FailsForWholeRun =
      first.Op <= opNotDigit && first.Op != opString && first.MaxCount == RegexUnlimited && !program.HasBackRefs;
  FindRegexNeedles(program, opener + 1, start);
  // With a single place to try there is nothing to search for. This has to follow the finder,
  // which sets the needle; Needed is kept.
  if (start.Places == RegexStart::Where::AtSubjectStart) start.Needle = {};
  return start;
}

} // namespace

void FillFirstBytes(RegexProgram &program) {
  const TFirstBytes firstBytes(program);
  for (RegexNode &node : program.Nodes)
    if (node.Op <= opNotDigit) node.FirstBytes = program.ByteSets.Add(firstBytes.Of(node));
}

void PlanStarts(RegexProgram &program) {
  for (uint32_t record = 0; record < program.Alts.size(); ++record)
    if (program.Alts[record].FirstMandatory) program.Starts.push_back(PlanStart(program, record));
  // The flat program has the same starts in the same order.
  auto start = program.Starts.begin();
  // The nth marked flat record belongs to the nth start, so the flat program must not hold more
  // marks than there are starts.
  for (uint32_t record = 0; record < program.FlatAlts.size(); ++record)
    if (program.FlatAlts[record].FirstMandatory) (start++)->FlatRecord = record;

  RegexBytes first;
  // Top-level alternatives are those without a parent. One that can begin with anything makes the
  // whole union full.
  for (const RegexAlt &alt : program.Alts)
    if (alt.Parent < 0) first |= FirstBytesAfter(program, alt.Start);
  program.FirstBytes = program.ByteSets.Add(first);
}

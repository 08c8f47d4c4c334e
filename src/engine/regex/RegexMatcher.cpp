#include "engine/regex/RegexMatcher.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <memory>

using enum RegexOp;

namespace {

constexpr uint32_t NoPosition = RegexUnlimited;

struct TGroupSlot {
  uint32_t Start, End, Iterations;
};

/// What to do when the way taken so far fails.
struct TBacktrack {
  enum Kind : uint32_t {
    GiveBack,        // an item shortens its run: A its least end, B its present end, C the width of a repetition
    TakeOne,         // a lazy item takes one more at A, having B
    Continue,        // go on with Node at A
    NextAlternative, // enter the alternative of the opAlt Node at A
    Iterate,         // a lazy group is entered once more at A
    ChooseOne,       // a lazy choice of literals takes one more at A, having B
    RestoreSlot,     // group Node gets Start, End and Iterations back; then look further
  };
  Kind What;
  uint32_t Node;
  uint32_t A, B, C;
};

/// A match that needs more entries than this has lost itself.
constexpr uint32_t MostBacktracks = 1 << 22;
struct TTooManyBacktracks {};

class TBacktrackStack {
public:
  bool Empty() const { return size_ == 0; }
  void Clear() { size_ = 0; }
  TBacktrack &Top() { return entries_[size_ - 1]; }
  void Pop() { --size_; }
  void Push(const TBacktrack &entry) {
    if (size_ == capacity_) Grow();
    entries_[size_++] = entry;
  }

private:
  [[gnu::noinline]] void Grow() {
    if (capacity_ >= MostBacktracks) throw TTooManyBacktracks();
    std::unique_ptr<TBacktrack[]> larger(new TBacktrack[size_t{capacity_} * 2]);
    std::copy_n(entries_, size_, larger.get());
    allocated_ = std::move(larger);
    entries_ = allocated_.get();
    capacity_ *= 2;
  }

  static constexpr uint32_t fixedCapacity = 400;
  TBacktrack fixed_[fixedCapacity];
  std::unique_ptr<TBacktrack[]> allocated_;
  TBacktrack *entries_ = fixed_;
  uint32_t size_ = 0;
  uint32_t capacity_ = fixedCapacity;
};

class TMatcher {
public:
  TMatcher(const RegexProgram &program, const RegexSubject &subject, bool flat, bool wantsGroups)
      : program_(program), nodes_(flat ? program.FlatNodes.data() : program.Nodes.data()),
        alts_(flat ? program.FlatAlts.data() : program.Alts.data()), flat_(flat),
        groupCount_(flat ? program.FlatNextGroupNumber : program.NextGroupNumber), lastNode_(nodes_[0].B),
        text_(reinterpret_cast<const uint8_t *>(subject.Text.data())),
        length_(static_cast<uint32_t>(subject.Text.size())), isStart_(subject.IsStart), leftmost_(subject.Leftmost),
        keepsGroups_(wantsGroups || program.HasBackRefs), steps_(subject.StepBudget) {
    if (groupCount_ > std::size(fixedSlots_)) {
      allocatedSlots_ = std::make_unique<TGroupSlot[]>(groupCount_);
      slots_ = allocatedSlots_.get();
    }
  }

  bool Search() {
    if (!TailFits()) return false;
    if (matchEnd_ > 0) return true;
    const uint32_t lastStart = length_ - std::max(program_.MinLength, 1U);
    if (program_.Starts.empty()) {
      for (uint32_t pos = 0; pos <= lastStart && steps_ >= 0; ++pos)
        if (program_.ByteSets.Has(program_.FirstBytes, text_[pos]) && AttemptAll(pos)) return true;
      return false;
    }
    if (leftmost_ && program_.Starts.size() > 1) return SearchLeftmost(lastStart);
    for (const RegexStart &start : program_.Starts)
      if (SearchStart(start, 0, lastStart)) return true;
    return false;
  }

  bool GaveUp() const { return steps_ < 0; }
  RegexSpan Match() const { return Span(matchStart_, matchEnd_); }
  RegexSpan Group(uint32_t number) const { return Span(slots_[number].Start, slots_[number].End); }

private:
  static RegexSpan Span(uint32_t start, uint32_t end) {
    if (start == NoPosition || end == NoPosition) return {};
    return {static_cast<int32_t>(start), static_cast<int32_t>(end)};
  }

  // ---- where a match may begin ----

  /// Goes through the subject in stretches that grow, so that an alternative that stands nowhere near isn't
  /// sought to the end each time another one is found.
  bool SearchLeftmost(uint32_t lastStart) {
    uint64_t stretch = 256;
    for (uint64_t from = 0; from <= lastStart && steps_ >= 0; from += stretch, stretch *= 2) {
      const RegexStart *first = nullptr;
      int64_t last = static_cast<int64_t>(std::min<uint64_t>(from + stretch - 1, lastStart));
      for (const RegexStart &start : program_.Starts) {
        if (last < static_cast<int64_t>(from)) break;
        if (!SearchStart(start, static_cast<uint32_t>(from), static_cast<uint32_t>(last))) continue;
        first = &start;
        last = int64_t{matchStart_} - 1;
      }
      // Attempts after it may have overwritten its groups.
      if (first) return Attempt(Record(*first), static_cast<uint32_t>(last + 1));
    }
    return false;
  }

  bool SearchStart(const RegexStart &start, uint32_t firstStart, uint32_t lastStart) {
    if (start.Places == RegexStart::Where::Nowhere) return false;
    bool hopeless = false;
    if (start.Places == RegexStart::Where::AtSubjectStart)
      return isStart_ && firstStart == 0 && AttemptStart(start, 0, hopeless);
    uint32_t pos = firstStart;
    int64_t needleAt = -1;
    while (steps_ >= 0 && GoToNeedle(start.Needle, pos, lastStart, needleAt) && pos <= lastStart) {
      const bool possible = IsFirstByte(start, pos);
      if (possible && AttemptStart(start, pos, hopeless)) return true;
      if (hopeless) return false;
      ++pos;
      while (possible && start.FailsForWholeRun && pos <= lastStart && IsFirstByte(start, pos)) ++pos;
    }
    return false;
  }

  bool IsFirstByte(const RegexStart &start, uint32_t pos) const {
    return program_.ByteSets.Has(start.FirstBytes, text_[pos]);
  }

  /// Moves pos on to the next place from where a match could reach a needle; needleAt remembers the needle
  /// found last. False when there is none.
  bool GoToNeedle(const RegexNeedle &needle, uint32_t &pos, uint32_t lastStart, int64_t &needleAt) const {
    if (needle.Sets.empty()) return true;
    const uint64_t lastEnd = uint64_t{lastStart} + needle.MaxBefore + needle.Sets.size();
    const auto length = static_cast<uint32_t>(std::min<uint64_t>(length_, lastEnd));
    while (needleAt < int64_t{pos} + needle.MinBefore) {
      if (length_ - pos < needle.MinBefore) return false;
      const uint32_t found = needle.Find(program_.ByteSets, text_, length, pos + needle.MinBefore);
      if (found == RegexNeedle::NotFound) return false;
      const uint32_t bound = std::max(pos, found - std::min(found, needle.MaxBefore));
      if (needle.MaxBefore == needle.MinBefore) {
        pos = bound;
      } else {
        for (pos = found; pos > bound && program_.ByteSets.Has(needle.BytesBefore, text_[pos - 1]);) --pos;
      }
      needleAt = found;
    }
    return true;
  }

  /// Whether all that a match from pos on needs stands there at all.
  bool HoldsNeeded(const RegexStart &start, uint32_t pos) const {
    return std::all_of(start.Needed.begin(), start.Needed.end(), [&](const RegexNeedle &needle) {
      return length_ - pos >= needle.MinBefore &&
             needle.Find(program_.ByteSets, text_, length_, pos + needle.MinBefore) != RegexNeedle::NotFound;
    });
  }

  uint32_t Record(const RegexStart &start) const { return flat_ ? start.FlatRecord : start.Record; }

  /// An attempt that takes long is broken off, and begun again only when what it needs is there. It is hopeless
  /// otherwise, here and further on.
  bool AttemptStart(const RegexStart &start, uint32_t pos, bool &hopeless) {
    constexpr int64_t brief = 1000;
    leastSteps_ = std::max<int64_t>(steps_ - brief, 0);
    const bool found = Attempt(Record(start), pos);
    const bool brokenOff = !found && steps_ < leastSteps_;
    leastSteps_ = 0;
    if (!brokenOff) return found;
    hopeless = !HoldsNeeded(start, pos);
    return !hopeless && Attempt(Record(start), pos);
  }

  void BeginAttempt(uint32_t pos) {
    --steps_;
    matchStart_ = pos;
    stack_.Clear();
    std::fill_n(slots_, groupCount_, TGroupSlot{NoPosition, NoPosition, 0});
  }

  /// Begins with one alternative and inside all groups around it.
  bool Attempt(uint32_t record, uint32_t pos) {
    BeginAttempt(pos);
    for (uint32_t around = record; alts_[around].Parent >= 0; around = static_cast<uint32_t>(alts_[around].Parent))
      slots_[alts_[around].GroupNumber].Start = pos;
    return Run(alts_[record].Start + 1, pos);
  }

  bool AttemptAll(uint32_t pos) {
    BeginAttempt(pos);
    return Run(EnterAlternative(0, pos), pos);
  }

  // ---- the fixed tail of a pattern that ends with "$" ----

  /// Only a way to see early that no match is possible: where the tail leaves a choice, the search decides.
  /// A tail that is the whole pattern is the match.
  bool TailFits() {
    const RegexNode &last = nodes_[lastNode_ - 1];
    if (last.Op != opEol || last.MinCount == 0) return true;
    uint32_t pos = length_;
    uint32_t i = lastNode_ - 1;
    for (uint32_t left = last.A; left > 0; --left) {
      const RegexNode &node = nodes_[--i];
      if (node.Op == opString) {
        const uint32_t size = node.B - node.A + 1;
        if (pos < size || !HasLiteral(node, pos - size)) return false;
        pos -= size;
      } else if (node.Op <= opNotDigit) {
        if (pos == 0 || !HasByte(node, text_[pos - 1])) return false;
        --pos;
      } else if (node.Op == opBol) {
        if (pos != 0 || !isStart_) return false;
      } else if (node.Op == opCloseChoice) {
        return SomeLiteralEndsAt(node, pos);
      }
    }
    if (i == 0 && pos < length_ && !keepsGroups_) {
      matchStart_ = pos;
      matchEnd_ = length_;
    }
    return true;
  }

  bool SomeLiteralEndsAt(const RegexNode &close, uint32_t pos) const {
    for (const RegexNode *literal = &nodes_[close.A + 1]; literal < &close; literal += 2) {
      const uint32_t size = literal->B - literal->A + 1;
      if (pos >= size && HasLiteral(*literal, pos - size)) return true;
    }
    return false;
  }

  // ---- items ----

  bool HasByte(const RegexNode &node, uint8_t c) const { return program_.ByteSets.Has(node.FirstBytes, c); }

  /// False when the node surely fails at pos.
  bool MayMatch(const RegexNode &node, uint32_t pos) const {
    return node.Op > opNotDigit || node.MinCount == 0 || (pos < length_ && HasByte(node, text_[pos]));
  }

  /// The literal of an opChar or opString; pos + its length lies inside the subject.
  bool HasLiteral(const RegexNode &node, uint32_t pos) const {
    const char *literal = program_.Literals.data() + node.A;
    const uint32_t size = node.B - node.A + 1;
    if (node.CaseMask == RegexExactMask) return std::memcmp(literal, text_ + pos, size) == 0;
    for (uint32_t k = 0; k < size; ++k)
      if (RegexFold(text_[pos + k], RegexFoldMask) != static_cast<uint8_t>(literal[k])) return false;
    return true;
  }

  bool SameText(uint32_t a, uint32_t b, uint32_t size, uint32_t mask) const {
    for (uint32_t k = 0; k < size; ++k)
      if (RegexFold(text_[a + k], mask) != RegexFold(text_[b + k], mask)) return false;
    return true;
  }

  uint32_t Width(const RegexNode &node) const {
    if (node.Op == opString) return node.B - node.A + 1;
    if (node.Op != opBackRef) return 1;
    const TGroupSlot &group = slots_[node.A];
    return group.End - group.Start;
  }

  /// How often the item stands in a row from pos on, up to most.
  uint32_t CountRepetitions(const RegexNode &node, uint32_t pos, uint32_t most) {
    uint32_t count = 0;
    if (node.Op == opBackRef) {
      const TGroupSlot &group = slots_[node.A];
      // Inside the group it refers to, the reference sees the iteration before.
      if (group.End == NoPosition || group.End < group.Start) return 0;
      const uint32_t size = group.End - group.Start;
      if (size == 0) return most;
      for (; count < most && length_ - pos >= size && SameText(group.Start, pos, size, node.CaseMask); ++count)
        pos += size;
      steps_ -= (count + int64_t{1}) * size / 16;
    } else if (node.Op == opString) {
      const uint32_t size = node.B - node.A + 1;
      for (; count < most && length_ - pos >= size && HasLiteral(node, pos); ++count) pos += size;
    } else {
      most = std::min(most, length_ - pos);
      while (count < most && HasByte(node, text_[pos + count])) ++count;
    }
    steps_ -= count / 16;
    return count;
  }

  bool RunItem(uint32_t &i, uint32_t &pos) {
    const RegexNode &node = nodes_[i];
    const uint32_t count = CountRepetitions(node, pos, node.Lazy ? node.MinCount : node.MaxCount);
    if (count < node.MinCount) return false;
    const uint32_t width = count > 0 ? Width(node) : 0;
    const uint32_t least = pos + node.MinCount * width;
    pos += count * width;
    if (node.Lazy && count < node.MaxCount) stack_.Push({TBacktrack::TakeOne, i, pos, count, 0});
    if (!node.Lazy && pos > least) stack_.Push({TBacktrack::GiveBack, i, least, pos, width});
    ++i;
    return true;
  }

  // ---- groups ----

  void SaveSlot(uint32_t group) {
    if (stack_.Empty()) return;
    const TGroupSlot &slot = slots_[group];
    stack_.Push({TBacktrack::RestoreSlot, group, slot.Start, slot.End, slot.Iterations});
  }

  /// Gives the alternative's first node; the next alternative waits its turn.
  uint32_t EnterAlternative(uint32_t opener, uint32_t pos) {
    const uint32_t end = alts_[nodes_[opener].A].End;
    if (nodes_[end].Op == opAlt) stack_.Push({TBacktrack::NextAlternative, end, pos, 0, 0});
    return opener + 1;
  }

  uint32_t BeginIteration(uint32_t open, uint32_t pos) {
    --steps_;
    const uint32_t group = alts_[nodes_[open].A].GroupNumber;
    SaveSlot(group);
    slots_[group].Start = pos;
    return EnterAlternative(open, pos);
  }

  uint32_t ArriveAtGroup(uint32_t open, uint32_t pos) {
    const RegexNode &node = nodes_[open];
    if (node.MaxCount == 0) return node.B + 1;
    const uint32_t group = alts_[node.A].GroupNumber;
    SaveSlot(group);
    slots_[group].Iterations = 0;
    if (node.MinCount > 0) return BeginIteration(open, pos);
    return MayIterate(open, pos);
  }

  /// One more iteration of a group that has its least count: at once, or when nothing else works.
  uint32_t MayIterate(uint32_t open, uint32_t pos) {
    const RegexNode &node = nodes_[open];
    if (node.Lazy) {
      stack_.Push({TBacktrack::Iterate, open, pos, 0, 0});
      return node.B + 1;
    }
    stack_.Push({TBacktrack::Continue, node.B + 1, pos, 0, 0});
    return BeginIteration(open, pos);
  }

  uint32_t LeaveGroup(uint32_t close, uint32_t pos) {
    const RegexNode &node = nodes_[close];
    const uint32_t group = alts_[node.B].GroupNumber;
    SaveSlot(group);
    TGroupSlot &slot = slots_[group];
    slot.End = pos;
    ++slot.Iterations;
    // An iteration that consumed nothing ends the repetition, whatever its least count.
    if (slot.Iterations >= node.MaxCount || slot.Start == pos) return close + 1;
    return slot.Iterations < node.MinCount ? BeginIteration(node.A, pos) : MayIterate(node.A, pos);
  }

  // ---- choices of literals ----

  bool ChooseLiteral(uint32_t open, uint32_t &pos) {
    --steps_;
    const RegexNode &node = nodes_[open];
    for (uint32_t i = open + 1; i < node.B; i += 2) {
      const uint32_t size = nodes_[i].B - nodes_[i].A + 1;
      if (length_ - pos < size || !HasLiteral(nodes_[i], pos)) continue;
      if (keepsGroups_) {
        const uint32_t group = alts_[node.A].GroupNumber;
        SaveSlot(group);
        slots_[group].Start = pos;
        slots_[group].End = pos + size;
      }
      pos += size;
      return true;
    }
    return false;
  }

  bool RunChoice(uint32_t &i, uint32_t &pos) {
    const uint32_t open = i;
    const RegexNode &node = nodes_[open];
    uint32_t count = 0;
    for (; count < node.MinCount; ++count)
      if (!ChooseLiteral(open, pos)) return false;
    i = node.B + 1;
    if (node.Lazy) {
      if (count < node.MaxCount) stack_.Push({TBacktrack::ChooseOne, open, pos, count, 0});
      return true;
    }
    for (; count < node.MaxCount; ++count) {
      stack_.Push({TBacktrack::Continue, i, pos, 0, 0});
      if (ChooseLiteral(open, pos)) continue;
      stack_.Pop();
      break;
    }
    return true;
  }

  // ---- the machine ----

  bool Run(uint32_t i, uint32_t pos) {
    for (;;) {
      const RegexNode &node = nodes_[i];
      bool fits = true;
      switch (node.Op) {
      case opEnd: matchEnd_ = pos; return true;
      case opAlt: i = node.MinCount; break; // the alternative before it has matched
      case opOpen: i = ArriveAtGroup(i, pos); break;
      case opClose: i = LeaveGroup(i, pos); break;
      case opOpenChoice: fits = RunChoice(i, pos); break;
      case opEol:
        fits = pos == length_ || node.MinCount == 0;
        ++i;
        break;
      case opBol:
        fits = (pos == 0 && isStart_) || node.MinCount == 0;
        ++i;
        break;
      case opCaseExact:
      case opCaseFold: ++i; break;
      default: fits = RunItem(i, pos);
      }
      if (!fits && !Backtrack(i, pos)) return false;
    }
  }

  /// Finds the last decision that can be taken otherwise.
  bool Backtrack(uint32_t &i, uint32_t &pos) {
    while (!stack_.Empty()) {
      if (--steps_ < leastSteps_) return false;
      TBacktrack &top = stack_.Top();
      const TBacktrack entry = top;
      if (entry.What == TBacktrack::GiveBack) {
        do top.B -= entry.C;
        while (top.B > entry.A && !MayMatch(nodes_[entry.Node + 1], top.B));
        pos = top.B;
        i = entry.Node + 1;
        if (pos == entry.A) stack_.Pop();
        return true;
      }
      stack_.Pop();
      if (entry.What == TBacktrack::RestoreSlot) {
        slots_[entry.Node] = {entry.A, entry.B, entry.C};
        continue;
      }
      pos = entry.A;
      if (Retry(entry, i, pos)) return true;
    }
    return false;
  }

  bool Retry(const TBacktrack &entry, uint32_t &i, uint32_t &pos) {
    const RegexNode &node = nodes_[entry.Node];
    switch (entry.What) {
    case TBacktrack::NextAlternative: i = EnterAlternative(entry.Node, pos); return true;
    case TBacktrack::Iterate: i = BeginIteration(entry.Node, pos); return true;
    case TBacktrack::TakeOne:
      if (CountRepetitions(node, pos, 1) == 0 || Width(node) == 0) return false;
      pos += Width(node);
      if (entry.B + 1 < node.MaxCount) stack_.Push({TBacktrack::TakeOne, entry.Node, pos, entry.B + 1, 0});
      i = entry.Node + 1;
      return true;
    case TBacktrack::ChooseOne:
      if (!ChooseLiteral(entry.Node, pos)) return false;
      if (entry.B + 1 < node.MaxCount) stack_.Push({TBacktrack::ChooseOne, entry.Node, pos, entry.B + 1, 0});
      i = node.B + 1;
      return true;
    default: i = entry.Node; return true;
    }
  }

  const RegexProgram &program_;
  const RegexNode *nodes_;
  const RegexAlt *alts_;
  bool flat_;
  uint32_t groupCount_;
  uint32_t lastNode_;
  const uint8_t *text_;
  uint32_t length_;
  bool isStart_;
  bool leftmost_;
  bool keepsGroups_;
  int64_t steps_;
  int64_t leastSteps_ = 0;
  uint32_t matchStart_ = 0;
  uint32_t matchEnd_ = 0;
  TGroupSlot fixedSlots_[64];
  std::unique_ptr<TGroupSlot[]> allocatedSlots_;
  TGroupSlot *slots_ = fixedSlots_;
  TBacktrackStack stack_;
};

} // namespace

RegexResult RegexExec(const RegexProgram &program, const RegexSubject &subject, std::span<RegexSpan> spans) {
  std::fill(spans.begin(), spans.end(), RegexSpan());
  if (subject.Text.size() > size_t{std::numeric_limits<int32_t>::max()}) return RegexResult::GaveUp;
  if (subject.Text.empty()) {
    if (subject.IsStart ? program.MinLength > 0 : !program.MatchesEmptyRest) return RegexResult::NoMatch;
    if (!spans.empty()) spans[0] = {0, 0};
    return RegexResult::Match;
  }
  if (subject.Text.size() < program.MinLength) return RegexResult::NoMatch;
  const bool wantsGroups = spans.size() > 1 && !program.CapturingGroups.empty();
  TMatcher matcher(program, subject, !wantsGroups && !program.HasBackRefs, wantsGroups);
  try {
    if (!matcher.Search()) return matcher.GaveUp() ? RegexResult::GaveUp : RegexResult::NoMatch;
  } catch (const TTooManyBacktracks &) {
    return RegexResult::GaveUp;
  }
  if (!spans.empty()) spans[0] = matcher.Match();
  for (size_t i = 1; i < spans.size() && i <= program.CapturingGroups.size(); ++i)
    spans[i] = matcher.Group(program.CapturingGroups[i - 1]);
  return RegexResult::Match;
}

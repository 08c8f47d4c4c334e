/*
 * Turns a pattern into a program's nodes, literals and class items. RegexCompile stores the
 * pattern, lets TPatternParser scan it once, then hands the result to FinishRegexProgram. The
 * parser writes through TRegexBuilder but also changes the last node in place, since a quantifier
 * or an equal neighbour comes after the node it affects. Nodes refer to literals and items by
 * index. What a merged or simplified node no longer needs is cut from the tail of those lists,
 * which works only while its entries are the last ones.
 */
#include "engine/regex/RegexCompiler.h"

#include <algorithm>

#include "engine/regex/RegexBuilder.h"
#include "engine/regex/RegexPasses.h"

using enum RegexOp;

constinit const std::array<uint8_t, 256> CaseBitTable = [] {
  std::array<uint8_t, 256> table{};
  for (int c = 0; c < 256; ++c) {
    const bool lower = (c >= 'a' && c <= 'z') || (c >= 0xE0 && c <= 0xF6) || (c >= 0xF8 && c <= 0xFD);
    // Only the three ranges above count as lower case; 0xF7, 0xFE and 0xFF get 0x20 like every
    // other byte.
    table[static_cast<size_t>(c)] = lower ? 0 : 0x20;
  }
  return table;
}();

namespace {

uint8_t HexDigitValue(int c) {
  if (c >= '0' && c <= '9') return static_cast<uint8_t>(c - '0');
  if (c >= 'A' && c <= 'F') return static_cast<uint8_t>(c - 'A' + 10);
  if (c >= 'a' && c <= 'f') return static_cast<uint8_t>(c - 'a' + 10);
  return 0;
}

// The sum is made in 64 bits and stops at RegexUnlimited, so an unlimited count stays unlimited
// whatever is added.
uint32_t AddCounts(uint64_t a, uint64_t b) { return static_cast<uint32_t>(std::min<uint64_t>(a + b, RegexUnlimited)); }

/// One scan from left to right that makes the nodes at once. Equal neighbours become one counted node.
/// A mistake in the pattern leaves it by throwing a RegexError.
class TPatternParser {
public:
  // nodes_ and out_ stand on the same list, so a node the builder adds is at once the parser's
  // nodes_.back().
  TPatternParser(RegexProgram &program, std::string_view pattern)
      : program_(program), nodes_(program.Nodes), literals_(program.Literals), items_(program.ClassItems),
        text_(pattern), mask_(program.CaseMask), out_(program.Nodes, program.Alts) {}

  void Parse() {
    literals_ = "^";
    // From here on nodes_ is never empty, which every use of nodes_.back() below relies on.
    out_.Start(Node(opStart), {});
    while (!AtEnd()) ParseNext(Next());
    out_.End(Node(opEnd));
    if (out_.InGroup()) throw RegexError::MissingParenthesis;
  }

private:
  bool AtEnd() const { return at_ >= text_.size(); }
  bool Sees(char c) const { return !AtEnd() && text_[at_] == c; }
  uint8_t Next() { return static_cast<uint8_t>(text_[at_++]); }
  bool Skip(char c) {
    if (!Sees(c)) return false;
    ++at_;
    return true;
  }
  RegexNode Node(RegexOp op, uint32_t a = 0, uint32_t b = 0) const {
    RegexNode node{op, a, b};
    node.CaseMask = mask_;
    return node;
  }

  void ParseNext(uint8_t c) {
    switch (c) {
    case '\\': return ParseEscape();
    case '.': return Emit(Node(opAny));
    case '^': return Emit(Node(opBol));
    case '$': return out_.EndOfLine(Node(opEol));
    case '|': return out_.OpenAlternative(Node(opAlt));
    case '(': return ParseGroupStart();
    case ')': return ParseGroupEnd();
    case '?':
    case '*':
    case '+':
    case '{': return ParseQuantifier(c);
    case '[': return ParseClass();
    case ']':
    case '}': throw RegexError::ForbiddenCharacter;
    default: return EmitLiteral(c);
    }
  }

  // ---- nodes ----

  uint32_t AddLiteral(uint8_t c) {
    literals_ += static_cast<char>(RegexFold(c, mask_));
    return static_cast<uint32_t>(literals_.size() - 1);
  }

  void EmitLiteral(uint8_t c) {
    const uint32_t index = AddLiteral(c);
    RegexNode &last = nodes_.back();
    // A run grows only while its literals lie side by side, which holds since the last ones added
    // belong to this node. "aa" becomes a run of two, while the second "a" of "a+a" goes to Emit
    // and raises the count.
    if ((last.Op == opChar || last.Op == opString) && last.MinCount == 1 && last.MaxCount == 1) {
      last.Op = opString;
      ++last.B;
    } else {
      Emit(Node(opChar, index, index));
    }
  }

  void Emit(const RegexNode &node) {
    RegexNode &last = nodes_.back();
    if (!CanMerge(last, node)) return out_.Add(node);
    last.MinCount = AddCounts(last.MinCount, node.MinCount);
    last.MaxCount = AddCounts(last.MaxCount, node.MaxCount);
    // The node kept has the same literals, so those of the dropped one, the last added, go.
    literals_.resize(literals_.size() - OwnLiterals(node.Op));
  }

  bool CanMerge(const RegexNode &last, const RegexNode &node) const {
    if (last.Op != node.Op || node.Op > opNotDigit) return false;
    switch (node.Op) {
    case opString:
    case opSet:
    case opNotSet:
    case opCharList:
    case opNotCharList: return false;
    case opChar:
    case opNotChar:
    case opRange:
    // The bytes are compared, not the indexes, as each node has literals of its own. Masks need no
    // test: a switch after the first node puts a node of its own between the two.
    case opNotRange: return literals_[last.A] == literals_[node.A] && literals_[last.B] == literals_[node.B];
    default: return true;
    }
  }

  static size_t OwnLiterals(RegexOp op) {
    if (op == opChar || op == opNotChar) return 1;
    return op == opRange || op == opNotRange ? 2 : 0;
  }

  // ---- escapes ----

  void ParseEscape() {
    if (AtEnd()) throw RegexError::BadEscape;
    const uint8_t c = Next();
    // One digit only: "\10" is group 1 followed by "0", and "\0" is a plain "0".
    if (c >= '1' && c <= '9') return ParseBackReference(c - '0');
    if (const RegexOp named = NamedClass(c); named != opChar) return Emit(Node(named));
    EmitLiteral(EscapedLiteral(c));
  }

  /// What "\c" stands for when it isn't a plain character, else opChar.
  static RegexOp NamedClass(uint8_t c) {
    switch (c) {
    case 'n': return opNewLine;
    case 'r': return opReturn;
    case 't': return opTab;
    case 's': return opSpace;
    case 'S': return opNotSpace;
    case 'w': return opWord;
    case 'W': return opNotWord;
    case 'd': return opDigit;
    case 'D': return opNotDigit;
    default: return opChar;
    }
  }

  uint8_t EscapedLiteral(uint8_t c) {
    if (c != 'x') return c;
    // Up to two characters are taken whatever they are, and one missing at the end counts as 0:
    // "\x41" is 4 * 16 + 1 = 65, "\x4" at the end is 64.
    const int high = AtEnd() ? 0 : HexDigitValue(Next());
    const int low = AtEnd() ? 0 : HexDigitValue(Next());
    return static_cast<uint8_t>(high * 16 + low);
  }

  void ParseBackReference(uint32_t group) {
    if (group >= program_.NextGroupNumber || group == out_.GroupNumber()) throw RegexError::BadBackReference;
    program_.HasBackRefs = true;
    Emit(Node(opBackRef, group));
  }

  // ---- groups ----

  void ParseGroupStart() {
    bool nonCapturing = false;
    if (Skip('?')) {
      if (!Skip(':')) return ParseCaseSwitch();
      nonCapturing = true;
    }
    out_.OpenGroup(Node(opOpen), program_.NextGroupNumber++, nonCapturing);
  }

  void ParseCaseSwitch() {
    const bool fold = !Skip('-');
    if (!Skip('i')) throw RegexError::ForbiddenCharacter;
    if (!Skip(')')) throw RegexError::MissingParenthesis;
    ++program_.CaseSwitchCount;
    mask_ = fold ? RegexFoldMask : RegexExactMask;
    // Before any other node a switch sets the mask the whole program starts with; later on it
    // needs a node. mask_ isn't put back at ")", so a switch inside a group goes on after it.
    if (nodes_.size() == 1) program_.CaseMask = mask_;
    else Emit(Node(fold ? opCaseFold : opCaseExact));
  }

  void ParseGroupEnd() {
    // A ")" right after "(" is refused too; "(a|)" passes, since its last node is an opAlt.
    if (!out_.InGroup() || nodes_.back().Op == opOpen) throw RegexError::BadClosingParenthesis;
    const std::vector<uint32_t> literals = ChoiceOfLiterals();
    if (literals.empty()) return out_.CloseGroup(Node(opClose));
    SortLongestFirst(literals);
    out_.CloseGroup(Node(opCloseChoice));
    nodes_[nodes_.back().A].Op = opOpenChoice;
  }

  /// The nodes of the current group's alternatives when there are several and each is one plain literal.
  std::vector<uint32_t> ChoiceOfLiterals() const {
    std::vector<uint32_t> literals;
    auto end = static_cast<uint32_t>(nodes_.size());
    // Goes from the last alternative back to the first by the B of the opAlt nodes. In "(ab|c)"
    // the openers are nodes 1 and 3 and the end is 5: 3 + 2 = 5 and 1 + 2 = 3 hold, so nodes 2 and
    // 4 come back.
    for (uint32_t record = out_.Record();;) {
      const uint32_t start = program_.Alts[record].Start;
      // After "(a|" the opener may be the last node; then it is looked at itself and fails the
      // test for a literal.
      const RegexNode &node = nodes_[start + 1 < nodes_.size() ? start + 1 : start];
      const bool plain = (node.Op == opChar || node.Op == opString) && node.MinCount == 1 && node.MaxCount == 1;
      if (start + 2 != end || !plain) return {};
      literals.insert(literals.begin(), start + 1);
      if (nodes_[start].Op != opAlt) break;
      record = nodes_[start].B;
      end = start;
    }
    if (literals.size() < 2) literals.clear();
    return literals;
  }

  void SortLongestFirst(const std::vector<uint32_t> &literals) {
    const auto length = [this](uint32_t i) { return nodes_[i].B - nodes_[i].A; };
    for (auto place = literals.begin(); place != literals.end(); ++place) {
      const auto longest =
          std::max_element(place, literals.end(), [&](uint32_t a, uint32_t b) { return length(a) < length(b); });
      // Only literal nodes trade places, so openers, records and links stay right: "(a|b|cd)"
      // becomes cd, b, a. Literals of equal length may change order.
      std::swap(nodes_[*place], nodes_[*longest]);
    }
  }

  // ---- repetition ----

  void ParseQuantifier(uint8_t c) {
    const RegexOp opener = nodes_.back().Op;
    if (opener == opStart || opener == opOpen || opener == opAlt) throw RegexError::NothingToRepeat;
    // Counts can't be multiplied: "a{2}{3}" isn't six of them.
    if (at_ - 1 == quantifierEnd_ && (c == '{' || afterInterval_)) throw RegexError::NothingToRepeat;
    if (opener == opString) SplitLastCharacter();
    // Taken only now, as the split may add a node and move the whole list.
    RegexNode &last = nodes_.back();
    switch (c) {
    case '?': LowerLeast(last, 0); break;
    case '*': LowerLeast(last, 0); [[fallthrough]];
    case '+': last.MaxCount = RegexUnlimited; break;
    default: ParseInterval(last);
    }
    if (Skip('?')) last.Lazy = 1;
    quantifierEnd_ = at_;
    afterInterval_ = c == '{';
    if (last.Op == opClose || last.Op == opCloseChoice) {
      RegexNode &open = nodes_[last.A];
      open.MinCount = last.MinCount;
      open.MaxCount = last.MaxCount;
      open.Lazy = last.Lazy;
    }
  }

  void SplitLastCharacter() {
    RegexNode &run = nodes_.back();
    // For "abc" with literals 1 to 3, the run keeps 1 and 2, and 3 becomes a node. With "aa" Emit
    // merges the two again into one node that counts 2, the case LowerLeast allows for.
    const uint32_t index = run.B--;
    if (run.A == run.B) run.Op = opChar;
    Emit(Node(opChar, index, index));
  }

  /// One repetition of the node becomes "count": a node that counts k already, as equal neighbours do, goes to
  /// k - 1 + count.
  static void LowerLeast(RegexNode &node, uint64_t count) {
    if (node.MinCount == 0 && count == 0) throw RegexError::NothingToRepeat;
    node.MinCount = AddCounts(node.MinCount - uint64_t{1}, count);
  }

  void ParseInterval(RegexNode &last) {
    const uint64_t least = ParseNumber(true);
    uint64_t most = least;
    if (Skip(',')) {
      most = ParseNumber(false);
      if (most == 0) most = RegexUnlimited;
    }
    if (!Skip('}')) throw RegexError::MissingBrace;
    LowerLeast(last, least);
    if (most == RegexUnlimited) last.MaxCount = RegexUnlimited;
    // As with the least count, one repetition is replaced: "aa{2,4}" counts 2 before and goes to 2
    // - 1 + 2 = 3 and 2 - 1 + 4 = 5. A count without a limit stays so.
    if (last.MaxCount != RegexUnlimited) last.MaxCount = AddCounts(last.MaxCount - uint64_t{1}, most);
    if (last.MaxCount < last.MinCount) throw RegexError::BadInterval;
  }

  uint64_t ParseNumber(bool mayEndWithComma) {
    uint64_t number = 0;
    for (; !AtEnd() && !Sees('}') && !(mayEndWithComma && Sees(',')); ++at_) {
      if (text_[at_] < '0' || text_[at_] > '9') throw RegexError::BadInterval;
      // Capped at every digit, so a long number neither overflows nor reads as unlimited.
      number = std::min<uint64_t>(number * 10 + static_cast<uint64_t>(text_[at_] - '0'), RegexUnlimited - 1);
    }
    return number;
  }

  // ---- classes ----

  void ParseClass() {
    const bool negated = Skip('^');
    RegexNode node = Node(negated ? opNotSet : opSet, static_cast<uint32_t>(items_.size()));
    // The first character is an item even when it is "]" or "-".
    ParseClassCharacter(node.A);
    while (!Skip(']')) {
      if (AtEnd()) throw RegexError::MissingBracket;
      if (Sees('-') && !(at_ + 1 < text_.size() && text_[at_ + 1] == ']')) {
        ++at_;
        ParseClassRange();
      } else {
        ParseClassCharacter(node.A);
      }
    }
    node.B = static_cast<uint32_t>(items_.size());
    // Comes before Emit, so that "a[a]" can merge into one node that counts 2.
    SimplifyClass(node, negated);
    Emit(node);
  }

  void ParseClassCharacter(uint32_t firstItem) {
    if (AtEnd()) throw RegexError::MissingBracket;
    uint8_t c = Next();
    if (c == '\\') {
      if (AtEnd()) throw RegexError::BadEscape;
      c = Next();
      // Only in a class is "\b" a backspace; outside it is a plain "b". Digits are no back
      // references here: "[\1]" holds "1".
      const RegexOp named = c == 'b' ? opBackspace : NamedClass(c);
      if (named != opChar) {
        items_.push_back({named, 0, 0});
        return;
      }
      c = EscapedLiteral(c);
    }
    const uint32_t index = AddLiteral(c);
    // items_ holds the items of all classes, so a run must not grow into one from before
    // firstItem.
    if (items_.size() > firstItem && (items_.back().Kind == opChar || items_.back().Kind == opString)) {
      items_.back().Kind = opString;
      items_.back().Hi = index;
    } else {
      items_.push_back({opChar, index, index});
    }
  }

  /// "-" makes a range of the character before it. Only where that one ends a run is the order of the two
  /// tested: stored patterns rely on both.
  void ParseClassRange() {
    const bool run = items_.back().Kind == opString;
    if (!run && items_.back().Kind != opChar) throw RegexError::BadRange;
    if (run) {
      // In "[abc-f]" the run gives up its last character, "c" gets an item of its own, and that
      // becomes the range c to f.
      const uint32_t low = items_.back().Hi--;
      if (items_.back().Hi == items_.back().Lo) items_.back().Kind = opChar;
      const uint8_t high = AtEnd() ? 0 : static_cast<uint8_t>(text_[at_]);
      if (static_cast<uint8_t>(literals_[low]) > high) throw RegexError::BadRange;
      items_.push_back({opChar, low, low});
    }
    if (AtEnd()) throw RegexError::MissingBracket;
    if (Sees('\\')) throw RegexError::BadRange; // an escape can't end a range
    items_.back().Kind = opRange;
    items_.back().Hi = AddLiteral(Next());
  }

  /// Classes that a single opcode can stand for lose their items.
  void SimplifyClass(RegexNode &node, bool negated) {
    const RegexClassItem item = items_[node.A];
    const size_t count = items_.size() - node.A;
    const auto become = [&](RegexOp op, RegexOp opposite, uint32_t a, uint32_t b, size_t unusedLiterals) {
      items_.resize(node.A);
      // Cuts from the tail, where the class has just put them; classes that go on using their
      // literals pass 0.
      literals_.resize(literals_.size() - unusedLiterals);
      node.Op = negated ? opposite : op;
      node.A = a;
      node.B = b;
    };
    if (count > 1) {
      // Three ranges have 2 literals each, and "_" adds a seventh.
      if (IsAlnumClass(node.A) && count == 3) become(opAlnum, opNotAlnum, 0, 0, 6);
      else if (IsAlnumClass(node.A)) become(opWord, opNotWord, 0, 0, 7);
    } else if (item.Kind == opString) {
      become(opCharList, opNotCharList, item.Lo, item.Hi, 0);
    } else if (item.Kind == opChar) {
      become(opChar, opNotChar, item.Lo, item.Hi, 0);
    } else if (IsRange(item, '0', '9')) {
      become(opDigit, opNotDigit, 0, 0, 2);
    } else if (item.Kind == opRange) {
      become(opRange, opNotRange, item.Lo, item.Hi, 0);
    } else if (!negated) {
      // "[\d]" becomes the opcode of its item. "[^\d]" stays an opNotSet with one item, as no
      // opposite is looked up.
      become(item.Kind, item.Kind, 0, 0, 0);
    }
  }

  bool IsRange(const RegexClassItem &item, char low, char high) const {
    return item.Kind == opRange && literals_[item.Lo] == low && literals_[item.Hi] == high;
  }

  /// Whether the items from the given one on are a-z, A-Z and 0-9, with or without "_", in any order.
  bool IsAlnumClass(uint32_t first) const {
    const auto has = [&](auto test) { return std::any_of(items_.begin() + first, items_.end(), test); };
    const auto hasRange = [&](char low, char high) {
      return has([&](const RegexClassItem &item) { return IsRange(item, low, high); });
    };
    const auto underscore = [&](const RegexClassItem &item) {
      return item.Kind == opChar && literals_[item.Lo] == '_';
    };
    const size_t count = items_.size() - first;
    // Every range must be found and there are no more items than that, so nothing else can be in
    // the class.
    return (count == 3 || (count == 4 && has(underscore))) && hasRange('a', 'z') && hasRange('A', 'Z') &&
           hasRange('0', '9');
  }

  RegexProgram &program_;
  std::vector<RegexNode> &nodes_;
  std::string &literals_;
  std::vector<RegexClassItem> &items_;
  std::string_view text_;
  size_t at_ = 0;
  // Just behind the last quantifier and its lazy mark; a quantifier that starts here follows it
  // directly.
  size_t quantifierEnd_ = 0;
  bool afterInterval_ = false;
  uint32_t mask_;
  TRegexBuilder out_;
};

} // namespace

RegexError RegexCompile(RegexProgram &program, std::string_view pattern, bool ignoreCase) {
  program = {};
  // The parser keeps a view of this copy, so it must be in place and unchanged until Parse
  // returns.
  program.Pattern = pattern.substr(0, pattern.find('\0'));
  if (ignoreCase) {
    ++program.CaseSwitchCount;
    program.CaseMask = RegexFoldMask;
  }
  // On an error the program stays half built, with its Pattern set; only the returned code tells
  // that it can't be used.
  try {
    TPatternParser(program, program.Pattern).Parse();
    FinishRegexProgram(program);
  } catch (RegexError error) {
    return error;
  }
  return RegexError::None;
}

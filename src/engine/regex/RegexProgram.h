// A compiled pattern: an array of nodes, an array of records that describe groups and alternatives, a pool
// of literal characters and the items of character classes. Every link is an index, nothing points into the
// pattern's text. A program is filled once by RegexCompile and never changes afterwards, so that any number
// of threads may match with it at once.
//
// Shape: node 0 is opStart, the last one opEnd. A group stands between its open and its close node, which
// point at each other; its first alternative begins right after the open node, each later one with an opAlt.
// "a(b+|cd)*$" is
//   0 opStart  1 opChar "a"  2 opOpen  3 opChar "b"  4 opAlt  5 opString "cd"  6 opClose  7 opEol  8 opEnd
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/regex/RegexSearch.h"

enum class RegexOp : uint32_t {
  // One subject character each, opString a run of them. All may carry repetition counts.
  opChar,        // Literals[A]
  opString,      // the run Literals[A..B]
  opAny,         // 0x0D and above: neither TAB nor LF, but CR
  opNotChar,     // any but Literals[A]
  opSet,         // what one of ClassItems[A..B-1] accepts
  opNotSet,      // what none of them accepts
  opCharList,    // one of Literals[A..B]
  opNotCharList, // none of them
  opRange,       // from Literals[A] to Literals[B]
  opNotRange,
  opTab,
  opNewLine,
  opReturn,
  opBackspace,
  opAlnum, // an ASCII letter or digit
  opNotAlnum,
  opWord, // an ASCII letter, digit or "_"
  opNotWord,
  opSpace, // 0x09-0x0D, 0x20
  opNotSpace,
  opDigit,
  opNotDigit,
  // Structure.
  opOpen,        // A: record of the group's first alternative, B: its close node
  opClose,       // A: the open node, B: record of the group's first alternative
  opOpenChoice,  // the same two for a group whose alternatives are plain literals, longest first: the first
  opCloseChoice, // that fits is taken and never exchanged for a shorter one
  opStart,       // B: the opEnd node
  opEnd,
  opEol,       // "$". A: how many nodes before it can be checked backwards from the subject's end, B: case mask
  opBol,       // "^"
  opAlt,       // A: record it opens, B: record before it, MinCount: the node that closes the group
  opCaseExact, // "(?-i)"
  opCaseFold,  // "(?i)"
  opBackRef,   // A: group number
};

constexpr uint32_t RegexUnlimited = 0xFFFFFFFF;
constexpr uint32_t RegexExactMask = 0xFF;
constexpr uint32_t RegexFoldMask = 0xDF;

struct RegexNode {
  RegexOp Op = RegexOp::opChar;
  uint32_t A = 0;
  uint32_t B = 0;
  uint32_t MinCount = 1;
  uint32_t MaxCount = 1;
  uint32_t Lazy = 0;
  /// Whether "(?i)" is in force where the node stands in the pattern.
  uint32_t CaseMask = RegexExactMask;
  /// For the opcodes up to opNotDigit: the bytes that the item can begin with, an index into ByteSets.
  uint32_t FirstBytes = 0;
};

struct RegexAlt {
  uint32_t Start = 0; // the node that opens the alternative
  uint32_t End = 0;   // the node that ends it: the next opAlt, the close node or opEnd
  int32_t Parent = -1;
  uint32_t NonCapturing = 0; // set in the group's first record only
  uint32_t GroupNumber = 0;  // counts every "(", also "(?:"
  int32_t ParentGroupNumber = -1;
  uint32_t FirstMandatory = 0; // see RegexStart
  uint32_t MinLength = 0;
};

struct RegexClassItem {
  RegexOp Kind = RegexOp::opChar; // opChar, opString (any character of the run), opRange or a named class
  uint32_t Lo = 0;
  uint32_t Hi = 0;
};

enum class RegexStartKind : uint32_t { Any = 0, Literal = 1, AnchoredLiteral = 2 };

struct RegexProgram {
  std::string Pattern;

  std::vector<RegexNode> Nodes;
  std::vector<RegexAlt> Alts;
  uint32_t NextGroupNumber = 1;
  /// The same pattern without the groups that need no bookkeeping: for calls that want no positions.
  std::vector<RegexNode> FlatNodes;
  std::vector<RegexAlt> FlatAlts;
  uint32_t FlatNextGroupNumber = 1;

  /// Begins with a filler, ends with a zero. What was compiled under "(?i)" is stored in upper case.
  std::string Literals;
  std::vector<RegexClassItem> ClassItems;
  bool HasBackRefs = false;
  uint32_t CaseSwitchCount = 0;
  uint32_t MinLength = 0; // no match is shorter
  RegexStartKind StartKind = RegexStartKind::Any;
  uint32_t CaseMask = RegexExactMask; // at the pattern's start

  // What the matcher derives from the nodes.
  RegexByteSets ByteSets;
  std::vector<uint32_t> CapturingGroups; // numbers of the groups that give a position, in order
  std::vector<RegexStart> Starts;
  uint32_t FirstBytes = 0;       // without starts: the set of bytes that a match can begin with
  bool MatchesEmptyRest = false; // whether an empty subject matches where "^" doesn't hold
};

/// 0 for the lower-case letters of Windows-1252 that "(?i)" folds, 0x20 for every other byte.
extern const std::array<uint8_t, 256> CaseBitTable;

inline uint8_t RegexFold(uint8_t c, uint32_t mask) { return static_cast<uint8_t>((CaseBitTable[c] | mask) & c); }

// The keyword database: all that the engine knows about words, addresses, headers and rules, in one block
// of bytes (a ".kwo" file) that is used where it lies. All numbers are little-endian, all offsets count from
// the first byte of the database, strings are Windows-1252 without terminators, known by place and length in
// the string area.
//
//   header | sections | lines | terms | groups | elements | strings
//
// follow each other without gaps. A section is known by the MD5 digest of its lower-cased name. It holds
// lines, and each line of words holds terms, which hold groups of elements:
//
//   advertise|advertising># million|%%0%%     two terms; the second has two groups, its first two elements
//
// Lines of all other sections are one string each.
#pragma once
#include <bit>
#include <cstdint>

static_assert(std::endian::native == std::endian::little, "the database is read as it lies in memory");

inline constexpr char KeywordMagic[] = {'L', 'S', 'K', 'W'};

/// A table of the database: how many records, and where.
struct TLsTable {
  uint32_t Count;
  uint32_t Offset;
};

struct TLsHeader {
  char Magic[4];
  uint32_t HeaderSize;
  uint32_t Size;
  TLsTable Sections, Lines, Terms, Groups, Elements;
  TLsTable Strings; // its Count is in bytes
};
static_assert(sizeof(TLsHeader) == 60);

/// How the lines of a section are written and used. Readers find nothing in a section of another kind.
enum class TSectionKind : uint16_t {
  Phrases = 0,       // lines of words, found in a list of words
  Values = 2,        // plain values and patterns with "*"; "key:value" and "label|pattern"
  Rules = 4,         // "name:expression"
  NamedPatterns = 5, // "key:regular expression"
  Patterns = 6,      // regular expressions
  Digests = 7,       // MD5 digests of values, each with a score
  DigestArray = 8,   // the same without lines, sorted
  Sections = 9,      // names of sections that are cleared and scored together
};

struct TLsSection {
  uint32_t FirstLine;  // DigestArray: where its digests begin in the string area
  int32_t LineCount;   // DigestArray: the number of digests
  uint32_t Name;       // in the string area
  uint32_t NameLength; // always 16
  uint16_t Flags;
  TSectionKind Kind;

  /// Its lines are found through a hash table.
  static constexpr uint16_t Hashed = 1;
};
static_assert(sizeof(TLsSection) == 20);

struct TLsLine {
  uint32_t First;  // its first term; of a raw line its place in the string area
  uint32_t Length; // the number of terms; of a raw line its length
  int32_t Score;
  uint32_t Counter; // the slot of its match counter: its own number among all lines
  uint16_t Flags;
  /// The folded first letter of every word that the line can begin with, 0 when there are several.
  uint8_t Key;
  uint8_t Reserved;

  static constexpr uint16_t Repeats = 1; // "&": may count up to three times
  static constexpr uint16_t Raw = 2;
  static constexpr uint16_t KeywordOptions = 0xFFF0; // as in TKeywordOption

  bool IsRaw() const { return (Flags & Raw) != 0; }
  uint32_t Options() const { return Flags & KeywordOptions; }
  bool MayRepeat() const { return (Flags & Repeats) != 0; }
};
static_assert(sizeof(TLsLine) == 20);

struct TLsTerm {
  uint32_t FirstGroup;
  uint32_t GroupCount;
  uint8_t Placement;
  uint8_t Reserved[3];

  static constexpr uint8_t Next = '+';     // at the word after the term before
  static constexpr uint8_t Near = '>';     // there or up to 20 words later
  static constexpr uint8_t Anywhere = ','; // anywhere in the list
};
static_assert(sizeof(TLsTerm) == 12);

struct TLsGroup {
  uint32_t FirstElement;
  uint32_t ElementCount;
};
static_assert(sizeof(TLsGroup) == 8);

struct TLsElement {
  uint32_t Offset;
  uint32_t Length;
};
static_assert(sizeof(TLsElement) == 8);

// Many patterns for one text. One pass over the text finds the literals that the patterns need, and leaves a
// few patterns that may match; the others surely don't.
#pragma once
#include <array>
#include <bit>
#include <string_view>
#include <vector>

#include "engine/regex/RegExpr.h"

class TRegexSet {
public:
  /// The patterns keep their numbers. An empty one (null) matches nothing.
  explicit TRegexSet(std::vector<TRegExpr::TProgram> programs);

  size_t Count() const { return programs_.size(); }
  const TRegExpr::TProgram &operator[](size_t number) const { return programs_[number]; }

  /// One bit for each pattern.
  using TMarks = std::vector<uint64_t>;
  void MarkPossible(const TBlock &text, TMarks &marks) const;

  /// Calls `use` for the numbers of the patterns that may match, in order, until it returns true.
  template <class TUse> bool ForEachPossible(const TBlock &text, TUse use) const {
    TMarks marks;
    MarkPossible(text, marks);
    for (size_t word = 0; word < marks.size(); ++word)
      for (uint64_t bits = marks[word]; bits != 0; bits &= bits - 1)
        if (use(word * 64 + static_cast<size_t>(std::countr_zero(bits)))) return true;
    return false;
  }

private:
  /// What one alternative of a pattern needs, in upper case.
  struct TLiteral {
    std::string Text;
    uint32_t Pattern;
    uint32_t Next; // with the same place in first_; 0: none
  };
  void AddPattern(uint32_t number);
  void AddLiteral(std::string text, uint32_t pattern);
  void MarkLiterals(uint32_t hash, std::string_view text, TMarks &marks) const;

  static constexpr uint32_t HashBits = 15, HashMask = (1U << HashBits) - 1;
  /// Of the last three characters when it is called for one after the other.
  static uint32_t Hash(uint32_t hash, uint8_t c) { return (hash << 5 ^ c) & HashMask; }

  /// As many places as there may be literals: a small table stays in the processor's cache.
  size_t Place(uint32_t hash) const { return (hash ^ hash >> 6) & (first_.size() - 1); }

  std::vector<TRegExpr::TProgram> programs_;
  TMarks always_; // patterns that need nothing
  std::vector<TLiteral> literals_;
  std::array<uint64_t, (1U << HashBits) / 64> hashes_{}; // those of the first three characters of the literals
  std::vector<uint32_t> first_;                          // where a search among the literals begins
  std::vector<TLiteral> short_;                          // of one or two characters
};

// A loaded keyword database (KeywordFormat.h describes it) with the indexes that make it fast. It doesn't
// change after loading, so that any number of runs, in any thread, may read it. Runs use it through a TLsDico.
//
// Bytes that come from outside are checked once, when loaded: every index and every string lies inside. A line
// whose pattern or rule can't be compiled is left out, and LeftOut tells which.
#pragma once
#include "engine/blocks/Block.h"
#include "engine/blocks/Md5.h"
#include "engine/hashing/HashTab.h"
#include "engine/regex/RegexSet.h"
#include "engine/scoring/words/KeywordFormat.h"
#include "engine/scoring/words/PhraseIndex.h"
#include <memory>
#include <mutex>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

class TRuleBook;

class EKeywordBase : public std::runtime_error {
public:
  using std::runtime_error::runtime_error;
};

class TKeywordBase {
public:
  using TPointer = std::shared_ptr<const TKeywordBase>;

  /// Uses a database of the program itself where it lies: the bytes must stay. Throws EKeywordBase.
  static TPointer FromBlock(TBlock database);
  /// Owns the bytes, which may come from anywhere. Throws EKeywordBase when they are no database.
  static TPointer FromBytes(std::string bytes);

  ~TKeywordBase();
  TKeywordBase(const TKeywordBase &) = delete;
  TKeywordBase &operator=(const TKeywordBase &) = delete;

  std::span<const TLsSection> Sections() const { return Table<TLsSection>(Header().Sections); }
  uint32_t LineCount() const { return Header().Lines.Count; }
  /// None for a section that holds digests.
  std::span<const TLsLine> Lines(const TLsSection &section) const;
  /// Of a section of bare digests: 16 bytes each, in ascending order.
  TBlock Digests(const TLsSection &section) const { return String(section.FirstLine, section.LineCount * 16U); }
  std::span<const TLsTerm> Terms(const TLsLine &line) const;
  std::span<const TLsGroup> Groups(const TLsTerm &term) const;
  std::span<const TLsElement> Elements(const TLsGroup &group) const;
  TBlock String(uint32_t offset, uint32_t length) const;

  /// Null when there is none. Names are found whatever their case.
  const TLsSection *FindSection(TBlock name) const;
  const TLsSection *FindSection(const TMD5Digest &name) const;
  /// Of a section of phrases; null for every other.
  const TPhraseIndex *Phrases(const TLsSection &section) const;
  /// The patterns of a section, by the place of their lines; compiled when they are first asked for. Throws ERegExpr.
  const TRegexSet &Patterns(const TLsSection &section) const;
  /// The rules of all sections; parsed when they are first asked for.
  const TRuleBook &Rules() const;
  /// The line of a hashed section; null when it has none.
  const TLsLine *FindLine(const TLsSection &section, TBlock value) const;

  /// One text for each line left out at load: the section's number, the line, and why.
  const std::vector<std::string> &LeftOut() const { return leftOut_; }

  /// What the name of a section is looked up by.
  static TMD5Digest NameDigest(TBlock name);

private:
  struct TPatterns {
    std::once_flag Compiled;
    std::unique_ptr<const TRegexSet> Set;
  };

  TKeywordBase(std::string bytes, TBlock database);
  const TLsHeader &Header() const { return *reinterpret_cast<const TLsHeader *>(database_.Ptr); }
  template <class TRecord> std::span<const TRecord> Table(const TLsTable &table) const {
    return {reinterpret_cast<const TRecord *>(database_.Ptr + table.Offset), table.Count};
  }
  template <class TFindProblem> void LeaveOutBadLines(TFindProblem findProblem);
  void BuildIndexes();
  std::unique_ptr<THashTab> HashLines(const TLsSection &section) const;
  std::unique_ptr<TPhraseIndex> IndexPhrases(const TLsSection &section) const;
  size_t IndexOf(const TLsSection &section) const { return static_cast<size_t>(&section - Sections().data()); }

  std::string bytes_; // of a database that came from outside
  TBlock database_;
  std::vector<std::string> leftOut_;
  THashTab names_{THashTab::ExactKeys}; // digest of the name -> number of the section
  // For each section, where its kind has one:
  std::vector<std::unique_ptr<THashTab>> hashes_; // string of a line -> its number
  std::vector<std::unique_ptr<TPhraseIndex>> phrases_;
  std::vector<std::unique_ptr<TPatterns>> patterns_;

  mutable std::once_flag rulesParsed_;
  mutable std::unique_ptr<const TRuleBook> rules_;
};

// The keyword dictionary of one run: a shared keyword database and the run's own match counters. Everything
// that asks the database goes through it.
//
// Matching counts: a line that matched isn't matched again until its section's counters are cleared, except
// one marked "&", which counts up to three times. What a pass counted stays, so that it can be scored after
// it; unrelated passes clear first (ClearMatchCount). One dictionary serves one run at a time; for another
// thread make another on the same Base().
//
// Without a database, for an unknown section, one of the wrong kind or an empty text, nothing is found. Names
// of sections are found whatever their case. Lines, strings and sections are views of the database.
#pragma once
#include "engine/blocks/BlockList.h"
#include "engine/scoring/words/KeywordBase.h"
#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct TLineCounts {
  uint16_t Matches = 0;
  uint16_t ApproxMatches = 0; // those that forgave something in a word
};

class TGuiltyState;

class TLsDico {
public:
  TLsDico() = default;
  explicit TLsDico(TKeywordBase::TPointer base) { SetBase(std::move(base)); }

  void Clear() { SetBase(nullptr); }
  /// Uses the bytes where they lie. Throws EKeywordBase, and is empty then.
  void LoadFromBlock(TBlock database);
  /// A missing file changes nothing; one that can't be read or is no database leaves the dictionary empty.
  /// What a loaded file lacks of its lines is told by Base()->LeftOut().
  void LoadFromFile(const std::string &path);
  void SetBase(TKeywordBase::TPointer base);
  const TKeywordBase::TPointer &Base() const { return base_; }
  bool IsLoaded() const { return base_ != nullptr; }

  // Sections and their lines

  int32_t GetSectionCount() const { return base_ ? static_cast<int32_t>(base_->Sections().size()) : 0; }
  const TLsSection *SectionByName(std::string_view name) const;
  const TLsSection *SectionByBlockName(TBlock name) const { return SectionByName(name.View()); }
  TBlock SectionNameBlock(const TLsSection *section) const;
  /// None for null and for a section of bare digests.
  std::span<const TLsLine> Lines(const TLsSection *section) const;
  std::span<const TLsLine> Lines(std::string_view name) const { return Lines(SectionByName(name)); }
  /// -1 when there is no such section.
  int32_t LineIndexInSection(std::string_view name, const TLsLine *line) const;
  /// Empty for a line of words.
  TBlock LineStringBlock(const TLsLine *line) const;
  /// The key of "key:value".
  TBlock LineKey(const TLsLine *line) const;
  /// The line as it was written, with its score in front when asked: "<&50>free>money".
  std::string GetLineText(const TLsLine &line, bool withScore) const;
  void SectionToBlockList(std::string_view name, TBlockList &list) const;

  // Counters

  const TLineCounts &GetLineCounts(const TLsLine &line) const { return counts_[line.Counter]; }
  /// For a line that its finder counts himself.
  void AddMatches(const TLsLine &line, int32_t count) {
    Counts(line).Matches = static_cast<uint16_t>(std::min(Counts(line).Matches + count, int32_t{UINT16_MAX}));
  }
  /// A section of section names also clears those.
  void ClearSectionMatchCount(const TLsSection *section);
  void ClearMatchCount(std::string_view name) { ClearSectionMatchCount(SectionByName(name)); }
  void ClearSectionApproxCount(const TLsSection *section);
  void ClearApproxCount(std::string_view name) { ClearSectionApproxCount(SectionByName(name)); }

  // Lines of words in a list of words. The context is the recipient's address, for the elements "@" and "?".

  /// Does the line match from this word on? Counts it.
  bool MatchLine(const TLsLine &line, const TBlockList &words, int32_t start, TBlock context, bool approxOnly);
  /// "@", "@@" and "?" test a word without taking it. False for every other element.
  static bool MatchSpecial(TBlock word, TBlock element, TBlock context, bool &matched);
  static bool MatchName(TBlock word, TBlock context);
  /// The folded first letter, 0 when there is none.
  static uint8_t WordKey(TBlock word);
  /// Clears, then matches at every word, or at the first `limit`. The number of matches.
  int32_t MatchSectionLines(const TLsSection *section, const TBlockList &words, TBlock context, int32_t limit,
                            bool approxOnly);
  int32_t MatchSectionByName(std::string_view name, const TBlockList &words, TBlock context, int32_t limit = 0,
                             bool approxOnly = false) {
    return MatchSectionLines(SectionByName(name), words, context, limit, approxOnly);
  }
  // These clear first and give the first line that matches, or null: at the first word, at any word.
  const TLsLine *MatchListStart(std::string_view name, const TBlockList &words, TBlock context);
  const TLsLine *MatchAnyLine(std::string_view name, const TBlockList &words, TBlock context);

  // A text: the first line that matches, or null. `fresh` clears first; without it a line that an earlier call
  // found is passed over, so that repeated calls give one after the other.

  const TLsLine *ScanBlock(std::string_view name, TBlock text, bool fresh);
  const TLsLine *ComparePattern(const TLsSection *section, TBlock text, bool fresh);
  const TLsLine *CompareString(const TLsSection *section, TBlock text, bool fresh);
  /// Counts every line that matches; true when there is one.
  bool CompareStringAll(std::string_view name, TBlock text, bool fresh);

  // The same without counters

  const TLsLine *CompareRegex(const TLsSection *section, TBlock text) const;
  const TLsLine *MatchRegex(std::string_view name, TBlock text) const {
    return CompareRegex(SectionByName(name), text);
  }
  const TLsLine *CompareNamedRegex(const TLsSection *section, TBlock text) const;
  const TLsLine *MatchFirstPattern(const TLsSection *section, TBlock text) const;
  /// Patterns with "*", in spite of its name.
  const TLsLine *MatchFirstNamedRegex(std::string_view name, TBlock text) const {
    return MatchFirstPattern(SectionByName(name), text);
  }
  /// The key of the first "key:pattern" that matches: regular expressions, patterns with "*". False when none does.
  bool MatchFirstNamedLine(std::string_view name, TBlock text, TBlock &key) const;
  bool MatchFirstNamedPattern(std::string_view name, TBlock text, TBlock &key) const;
  /// The first line of one word that matches the word.
  const TLsLine *MatchWordLines(std::string_view name, TBlock word) const;
  uint32_t MatchLineWord(const TLsLine &line, TBlock word) const;
  /// Every match of each "key:pattern" becomes prefix + key + suffix.
  std::string ReplaceRegexMacro(std::string_view name, TBlock text, std::string_view prefix,
                                std::string_view suffix) const;

  // Single values

  /// By the section's kind; `line` is null when a digest was found that has none.
  bool FindInSection(const TLsSection *section, TBlock value, const TLsLine *&line);
  /// Only in hashed sections; case and accents are ignored.
  const TLsLine *HashFind(std::string_view name, TBlock value) const;
  /// The line of the first value found among the first `count`; `afterAt` looks only at what follows the "@".
  const TLsLine *HashFindList(std::string_view name, const TBlockList &values, int32_t count, bool afterAt) const;
  const TLsLine *HashFindDigest(std::string_view name, const TMD5Digest &digest) const;
  bool DigestSearch(std::string_view name, const TMD5Digest &digest) const;

  /// The scores of the lines that matched, each as often as it did, times the multiplier where something was
  /// forgiven. `details` gets a text for each of them.
  int32_t GetSectionScore(std::string_view name, int32_t multiplier, std::vector<std::string> *details = nullptr,
                          std::string_view label = {}) const;

  // Words written with separators, digits or look-alikes between their letters (BrokenWords.cpp)

  /// Finds the words that the section lists, counts those written so, and writes them back clean, in place.
  /// Only the first `limit` words are tried, 0: all.
  bool BrokenSearch(TBlock text, std::string_view name, int32_t limit);
  /// The length of the match that began at `start`, 0 when there is none.
  static int32_t WordBrokenSearch(TBlock text, TBlock start, TBlock word, TGuiltyState &state);

private:
  struct TNameHash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  class TSectionWalk;

  TLineCounts &Counts(const TLsLine &line) { return counts_[line.Counter]; }
  bool MayMatch(const TLsLine &line) const;
  void Count(const TLsLine &line, bool approx);
  bool MatchTerm(const TLsLine &line, const TLsTerm &term, const TBlockList &words, TBlock context, int32_t &position,
                 bool &approx) const;
  bool MatchGroup(const TLsLine &line, const TLsGroup &group, const TBlockList &words, TBlock context,
                  int32_t &position, bool &approx) const;
  const TLsLine *FindPattern(const TLsSection *section, TSectionKind kind, TBlock text) const;
  const TLsSection *HashedSection(std::string_view name) const;
  const TLsLine *FindHashed(const TLsSection &section, TBlock value) const;
  bool HasDigest(const TLsSection &section, const TMD5Digest &digest) const;
  void ClearSections(const TLsSection *section, TSectionWalk &walk);
  int32_t ScoreSections(std::string_view name, int32_t multiplier, std::vector<std::string> *details,
                        std::string_view label, TSectionWalk &walk) const;

  TKeywordBase::TPointer base_;
  std::vector<TLineCounts> counts_;
  /// The digest of a name takes longer than the rest of a look-up.
  mutable std::unordered_map<std::string, const TLsSection *, TNameHash, std::equal_to<>> sections_;
};

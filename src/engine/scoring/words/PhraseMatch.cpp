// Lines of words in lists of words.
#include "engine/blocks/BlockMatch.h"
#include "engine/scoring/words/LsDico.h"
#include <algorithm>

namespace {

// Digits share the key '#', so a line beginning with one digit is also tried at a word beginning
// with another.
constexpr TByteTable KeyTable = [] {
  TByteTable table = UpperNoAccentTable;
  return table.Map('0', '9', '#');
}();

/// The keys of the letters that a disguised word's first byte may stand for, in the order they are tried.
std::string_view LookAlikeKeys(char first) {
  // Goes by the raw byte, so case counts: a small "l" may be an "I", and a capital "O" leads to
  // the lines that begin with a digit.
  switch (first) {
  case '0': return "O";
  case '1': return "IL";
  case '3':
  case '\xC7': return "E";
  case '4':
  case '@': return "A";
  case '5':
  case '$': return "S";
  case '6': return "BG";
  case '|': return "L";
  case 'O': return "#";
  case 'l': return "I";
  default: return {};
  }
}

} // namespace

// Leading signs are skipped. 0 means that nothing is left; as the key of a line, 0 lets it be
// tried at any word.
uint8_t TLsDico::WordKey(TBlock word) {
  BlockLeftTrimBitSet(word, cbSign);
  return IsEmptyBlock(word) ? 0 : KeyTable[*word.Ptr];
}

// True when the word is the user part of the address in `context`. Without a user part nothing
// matches.
bool TLsDico::MatchName(TBlock word, TBlock context) {
  TBlock user;
  BlockFindEmailUser(context, user);
  return IsNotEmptyBlock(user) && BlockCompare(user, word);
}

// The result tells whether the element is one of the special ones, `matched` whether it holds.
// MatchGroup has to ask this first, or it would take "?" for an optional keyword with no letters.
bool TLsDico::MatchSpecial(TBlock word, TBlock element, TBlock context, bool &matched) {
  if (element.View() == "@") matched = BlockCompare(word, context);
  else if (element.View() == "@@") matched = IsBlockEmail(word);
  else if (element.View() == "?") matched = MatchName(word, context);
  else return false;
  return true;
}

void TLsDico::Count(const TLsLine &line, bool approx) {
  TLineCounts &counts = Counts(line);
  // A full counter stops both counts, so ApproxMatches can't overtake Matches.
  if (counts.Matches == UINT16_MAX) return;
  ++counts.Matches;
  if (approx) ++counts.ApproxMatches;
}

/// Matches the words from `position` on and moves it behind them.
bool TLsDico::MatchGroup(const TLsLine &line, const TLsGroup &group, const TBlockList &words, TBlock context,
                         int32_t &position, bool &approx) const {
  // Works on copies, so a group that fails halfway leaves position and approx as they were for the
  // next one.
  int32_t at = position;
  bool forgave = false;
  for (const TLsElement &element : base_->Elements(group)) {
    if (at >= words.Count()) return false;
    TBlock keyword = base_->String(element.Offset, element.Length);
    const TBlock word = words[at];
    if (bool matched = false; MatchSpecial(word, keyword, context, matched)) {
      if (!matched) return false;
      continue;
    }
    // An optional keyword that doesn't match uses up no word: the next element is tried at the
    // same one.
    const bool optional = keyword.View().ends_with('?');
    if (optional) --keyword.Len;
    // Gets `at` and the list because a keyword may go on in the next word.
    const uint32_t match = BlockMatchKeyword(word, keyword, line.Options(), &at, &words);
    if (match & kmMatch) {
      forgave |= (match & koTolerances) != 0;
      ++at;
    } else if (!optional) {
      return false;
    }
  }
  position = at;
  approx |= forgave;
  return true;
}

/// The first place of the term's window, and there the first group, that matches wins.
bool TLsDico::MatchTerm(const TLsLine &line, const TLsTerm &term, const TBlockList &words, TBlock context,
                        int32_t &position, bool &approx) const {
  constexpr int32_t nearby = 20;
  const int32_t count = words.Count();
  int32_t last = position;
  if (term.Placement == TLsTerm::Anywhere) {
    // Starts again from the first word, so this term may match in front of the terms before it.
    position = 0;
    last = count - 1;
  } else if (term.Placement == TLsTerm::Near) {
    // The window is the current place and up to 20 behind it, cut at the end of the list. From
    // position 5 it runs to 25 in 100 words, but to 11 in 12 words.
    last = count - position > nearby ? position + nearby : count - 1;
  }
  if (last >= count) return false;
  for (int32_t at = position; at <= last; ++at)
    for (const TLsGroup &group : base_->Groups(term)) {
      int32_t end = at;
      if (!MatchGroup(line, group, words, context, end, approx)) continue;
      position = end;
      return true;
    }
  return false;
}

// The terms are matched in turn, each beginning where the one before left position. The line is
// counted once, after all have matched; with approxOnly at least one of them must have needed a
// tolerance.
bool TLsDico::MatchLine(const TLsLine &line, const TBlockList &words, int32_t start, TBlock context, bool approxOnly) {
  if (!MayMatch(line)) return false;
  const auto terms = base_->Terms(line);
  if (terms.empty() || static_cast<size_t>(words.Count()) < terms.size()) return false;
  int32_t position = start;
  bool approx = false;
  for (const TLsTerm &term : terms)
    if (!MatchTerm(line, term, words, context, position, approx)) return false;
  if (approxOnly && !approx) return false;
  Count(line, approx);
  return true;
}

// Returns the number of matches, and a line counts again for each word that it matches from. The
// limit holds for the first word only; the rest of a line may match beyond it.
int32_t TLsDico::MatchSectionLines(const TLsSection *section, const TBlockList &words, TBlock context, int32_t limit,
                                   bool approxOnly) {
  if (!base_ || !section) return 0;
  ClearSectionMatchCount(section);
  const TPhraseIndex *lines = base_->Phrases(*section);
  if (!lines) return 0;
  int32_t total = 0;
  const int32_t count = limit > 0 ? std::min(limit, words.Count()) : words.Count();
  for (int32_t i = 0; i < count; ++i) {
    const TBlock word = words[i];
    if (IsEmptyBlock(word)) continue;
    const TWordStart start(word);
    const auto matchKey = [&](uint8_t key) {
      lines->ForEach(key, start, [&](const TLsLine &line) { total += MatchLine(line, words, i, context, approxOnly); });
    };
    matchKey(0);
    const uint8_t key = WordKey(word);
    // The lines without a key have just been tried. Going on with key 0 would count them twice.
    if (key == 0) continue;
    matchKey(key);
    // "0ffer" is tried with the key '#' and then with 'O'. Words of up to three bytes get only
    // their own key.
    if (word.Len > 3)
      for (const char lookAlike : LookAlikeKeys(*word.Ptr)) matchKey(static_cast<uint8_t>(lookAlike));
  }
  return total;
}

const TLsLine *TLsDico::MatchListStart(std::string_view name, const TBlockList &words, TBlock context) {
  const TLsSection *section = SectionByName(name);
  if (!section || words.Count() == 0) return nullptr;
  ClearSectionMatchCount(section);
  const uint8_t key = WordKey(words[0]);
  // The first line in the order of the section that matches at the first word wins, and the lines
  // behind it aren't tried or counted. Look-alike keys play no part here.
  for (const TLsLine &line : Lines(section))
    if ((line.Key == 0 || line.Key == key) && MatchLine(line, words, 0, context, false)) return &line;
  return nullptr;
}

const TLsLine *TLsDico::MatchAnyLine(std::string_view name, const TBlockList &words, TBlock context) {
  const TLsSection *section = SectionByName(name);
  if (!section) return nullptr;
  ClearSectionMatchCount(section);
  // The order of the lines goes before that of the words: an earlier line that matches at the last
  // word beats a later one that matches at the first.
  for (const TLsLine &line : Lines(section))
    for (int32_t i = 0; i < words.Count(); ++i)
      if ((line.Key == 0 || line.Key == WordKey(words[i])) && MatchLine(line, words, i, context, false)) return &line;
  return nullptr;
}

// Tests a single word and counts nothing. Only lines of one term are considered, and in it only
// groups of one element. Returns the bits of the match, or 0.
uint32_t TLsDico::MatchLineWord(const TLsLine &line, TBlock word) const {
  const auto terms = base_ ? base_->Terms(line) : std::span<const TLsTerm>();
  if (terms.size() != 1) return 0;
  // A word without letters, such as a number, gets none of the line's options, so no tolerance
  // applies to it.
  const bool hasLetters = BlockBitCount(word, cbLower | cbUpper) > 0;
  const uint32_t options = hasLetters ? line.Options() : 0;
  for (const TLsGroup &group : base_->Groups(terms.front())) {
    const auto elements = base_->Elements(group);
    if (elements.size() != 1) continue;
    const TBlock keyword = base_->String(elements.front().Offset, elements.front().Length);
    if (const uint32_t match = BlockMatchKeyword(word, keyword, options); match & kmMatch) return match;
  }
  return 0;
}

const TLsLine *TLsDico::MatchWordLines(std::string_view name, TBlock word) const {
  if (IsEmptyBlock(word)) return nullptr;
  for (const TLsLine &line : Lines(name))
    if (MatchLineWord(line, word) & kmMatch) return &line;
  return nullptr;
}

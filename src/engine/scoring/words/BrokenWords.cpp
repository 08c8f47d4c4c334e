// Listed words that a text writes as "c.a.s.i.n.o", "CAS1N0" or "vi4agra".
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/words/GuiltyState.h"
#include "engine/scoring/words/LsDico.h"
#include <algorithm>

namespace {

constexpr uint32_t Separators = cbBlank | cbPunct;

bool IsSeparator(char c) { return CharClassTable.Has(c, Separators); }
bool BeginsWithSeparator(TBlock text) { return IsNotEmptyBlock(text) && IsSeparator(*text.Ptr); }
bool EndsWord(TBlock text) { return IsEmptyBlock(text) || IsSeparator(*text.Ptr); }
bool IsS(char c) { return c == 's' || c == 'S'; }

bool IsLookAlike(char c, char letter) {
  const uint8_t folded = LowerNoAccentTable[letter];
  return folded >= 'a' && folded <= 'z' && LookAlikeTable[folded - 'a'].Has(c);
}

/// One attempt at one listed word. Every change of the text or the word takes a step.
class TBrokenWord {
public:
  TBrokenWord(TBlock start, TGuiltyState &state) : start_(start.Ptr), state_(state) {}

  /// The length of the match from the start of the attempt, 0 when there is none.
  int32_t Match(TBlock text, TBlock word) {
    while (state_.StepsLeft-- > 0) {
      if (word.View() == "&") {
        SkipPluralS(text);
        word.Len = 0;
      }
      if (IsEmptyBlock(word)) return EndsWord(text) ? Distance(text) : 0;
      if (BeginsWithSeparator(word)) {
        BlockTrimBitSet(text, Separators);
        BlockTrimBitSet(word, Separators);
      }
      if (SkipSeparators(text, word)) return Distance(text);
      if (IsEmptyBlock(word)) continue;
      SkipDigit(text, *word.Ptr);
      if (IsEmptyBlock(text)) return 0;
      if (SameFolded(*text.Ptr, *word.Ptr)) {
        ++state_.Letters;
        OffsetBlock(text, 1);
        OffsetBlock(word, 1);
        continue;
      }
      const bool replaced = state_.Letters > state_.Substitutions && IsLookAlike(*text.Ptr, *word.Ptr);
      if (replaced) {
        ++state_.Substitutions;
        OffsetBlock(text, 1);
        OffsetBlock(word, 1);
      }
      if (!IsDoubledLetter(text)) {
        if (!replaced) return 0;
        continue;
      }
      // Each look-alike uses up a letter of the word, so this goes no deeper than the word is long.
      if (const int32_t length = replaced ? Match(text, word) : 0; length > 0) return length;
      ++state_.Substitutions;
      OffsetBlock(text, 1);
    }
    return 0;
  }

private:
  int32_t Distance(TBlock text) const { return static_cast<int32_t>(text.Ptr - start_); }

  /// An optional plural, also one that stands apart: "loans", "loan.s".
  static void SkipPluralS(TBlock &text) {
    TBlock rest = text;
    BlockLeftTrimBitSet(rest, Separators);
    const bool alone = IsNotEmptyBlock(rest) && IsS(*rest.Ptr) && (rest.Len == 1 || IsSeparator(rest.Ptr[1]));
    if (alone) text = rest;
    if (IsNotEmptyBlock(text) && IsS(*text.Ptr)) OffsetBlock(text, 1);
  }

  /// True when a separator stands for the first letter of what is left and the word ends with it.
  bool SkipSeparators(TBlock &text, TBlock &word) {
    while (BeginsWithSeparator(text) && IsNotEmptyBlock(word) && state_.StepsLeft-- > 0) {
      state_.Broken = true;
      if (StandsForLetter(text, word)) {
        OffsetBlock(text, word.Len - 1);
        return true;
      }
      const uint8_t letter = LowerNoAccentTable[*word.Ptr];
      if (text.Len > 3 && *text.Ptr == '!' && (letter == 'i' || letter == 'l')) {
        ++state_.Substitutions;
        OffsetBlock(word, 1);
      }
      OffsetBlock(text, 1);
    }
    return false;
  }

  bool StandsForLetter(TBlock text, TBlock word) const {
    if (word.Len < 3 || word.Len > text.Len || Distance(text) + word.Len <= 4) return false;
    if (CharClassTable.Has(*text.Ptr, cbBlank)) return false;
    return BlockCompare(TBlock(text.Ptr + 1, word.Len - 1), TBlock(word.Ptr + 1, word.Len - 1)) &&
           (text.Len == word.Len || IsSeparator(text.Ptr[word.Len]));
  }

  void SkipDigit(TBlock &text, char letter) {
    if (IsEmptyBlock(text) || !CharClassTable.Has(*text.Ptr, cbDigit)) return;
    if (state_.Letters <= state_.Digits || IsLookAlike(*text.Ptr, letter)) return;
    state_.Broken = true;
    ++state_.Digits;
    OffsetBlock(text, 1);
  }

  /// "VI.Iagra": a letter that stands before and after a separator.
  bool IsDoubledLetter(TBlock text) const {
    return text.Len > 1 && Distance(text) > 2 && IsSeparator(text.Ptr[-1]) && *start_ >= 'A' && *start_ <= 'Z' &&
           text.Ptr[-2] == *text.Ptr;
  }

  const char *start_;
  TGuiltyState &state_;
};

/// Moves on to the next word; answers and forwards begin with words that don't count.
void SkipWord(TBlock &text) {
  do {
    BlockLeftTrimBitClear(text, Separators);
    BlockLeftTrimBitSet(text, Separators);
  } while (BlockBeginByStr(text, "re:") || BlockBeginByStr(text, "tr:"));
}

void WriteCleanWord(TBlock span, TBlock word) {
  for (int32_t i = 0; i < span.Len; ++i) span.Writable()[i] = i < word.Len && word.Ptr[i] != '&' ? word.Ptr[i] : ' ';
}

} // namespace

int32_t TLsDico::WordBrokenSearch(TBlock text, TBlock start, TBlock word, TGuiltyState &state) {
  return TBrokenWord(start, state).Match(text, word);
}

bool TLsDico::BrokenSearch(TBlock text, std::string_view name, int32_t limit) {
  const std::span<const TLsLine> lines = Lines(name);
  if (lines.empty() || IsEmptyBlock(text)) return false;
  // A match begins with the word's own first letter, unless the word begins with a separator ('\0').
  std::vector<TBlock> listed;
  std::string firstLetters;
  for (const TLsLine &line : lines) {
    listed.push_back(LineStringBlock(&line));
    BlockRightTrim(listed.back());
    const TBlock word = listed.back();
    firstLetters += EndsWord(word) ? '\0' : static_cast<char>(LowerNoAccentTable[*word.Ptr]);
  }
  bool found = false;
  TGuiltyState state;
  BlockLeftTrimBitSet(text, Separators);
  for (int32_t words = 1; IsNotEmptyBlock(text) && (limit <= 0 || words <= limit); ++words) {
    const char first = static_cast<char>(LowerNoAccentTable[*text.Ptr]);
    for (size_t i = 0; i < listed.size(); ++i) {
      if ((firstLetters[i] != first && firstLetters[i] != '\0') || IsEmptyBlock(listed[i])) continue;
      state.Clear();
      const int32_t length = WordBrokenSearch(text, text, listed[i], state);
      if (length <= 0) continue;
      found = true;
      if (state.Broken) {
        Count(lines[i], false);
        WriteCleanWord(TBlock(text.Ptr, length), listed[i]);
      }
      break;
    }
    SkipWord(text);
  }
  return found;
}

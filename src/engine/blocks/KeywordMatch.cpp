// The tolerant keyword comparison of BlockMatch.h.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>

namespace {

constexpr uint32_t cbLetter = cbLower | cbUpper;
constexpr int32_t maxErrors = 3;

/// The keyword isn't folded: it is written in lower case without accents.
bool IsKeywordByte(char keyword, char text) {
  return keyword == text || static_cast<uint8_t>(keyword) == LowerNoAccentTable[text] || keyword == '~';
}

bool IsLookAlike(char keyword, char text) {
  const uint8_t letter = LowerNoAccentTable[keyword];
  return letter >= 'a' && letter <= 'z' && LookAlikeTable[letter - 'a'].Has(text);
}

/// Compares one word with one keyword. Both views advance as their bytes are dealt with.
class TKeywordComparison {
public:
  TKeywordComparison(TBlock text, TBlock keyword, uint32_t options, bool tailAllowed)
      : text_(text), keyword_(keyword), options_(options), givenOptions_(options), tailAllowed_(tailAllowed) {
    oneSmallLetter_ = text.Len >= 6 && BlockBitCount(text, cbUpper) == text.Len - 1;
  }

  /// The flags of the match, or 0.
  uint32_t Run() {
    while (keyword_.Len > 0 && text_.Len > 0 && errors_ < maxErrors)
      if (!Step()) break;
    return keyword_.Len == 0 && EndMatches() ? flags_ | kmMatch : 0;
  }
  /// What the next word would have to go on with.
  TBlock KeywordRest() const { return text_.Len == 0 ? keyword_ : TBlock(); }

private:
  bool Step();
  bool SkipDigits();
  bool Tolerate();
  bool EndMatches();
  bool IsNoisePipe() const;
  bool IsInsertionBeforeCapital() const;

  void Advance(int32_t text, int32_t keyword) {
    OffsetBlock(text_, text);
    OffsetBlock(keyword_, keyword);
  }
  /// The first use of a tolerance is an error and forbids others.
  void Use(uint32_t kind, uint32_t forbidden) {
    if (used_ & kind) return;
    used_ |= kind;
    flags_ |= kind;
    ++errors_;
    options_ &= ~forbidden;
  }
  char Text(int32_t i = 0) const { return text_.Ptr[i]; }
  char Keyword(int32_t i = 0) const { return keyword_.Ptr[i]; }
  bool TextIsLonger() const { return text_.Len >= 2 && text_.Len > keyword_.Len; }

  TBlock text_, keyword_;
  uint32_t options_, flags_ = 0, used_ = 0;
  const uint32_t givenOptions_;
  const bool tailAllowed_;
  bool oneSmallLetter_; // in a word of capitals
  char previous_ = 0;   // the last text byte that matched as itself
  int32_t errors_ = 0;
};

bool TKeywordComparison::Step() {
  if (Keyword() == '\\') {
    Advance(0, 1);
    return true;
  }
  if (IsKeywordByte(Keyword(), Text())) {
    previous_ = Text();
    if ((options_ & koReportAccent) && Text() != Keyword() && (AccentMarkTable[static_cast<uint8_t>(Text())] & 1))
      flags_ |= kmAccent;
    Advance(1, 1);
    return true;
  }
  if (Keyword() == '#') return SkipDigits();
  if (CharClassTable.Has(Text(), cbAccentMark) || Text() == '\xAF') {
    flags_ |= kmSkippedMark;
    Advance(1, 0);
    return true;
  }
  return CharClassTable.Has(Keyword(), cbLetter) && (givenOptions_ & koTolerances) && Tolerate();
}

/// "#" stands for a number such as "+1,000.50", in which capital O may stand for zero.
bool TKeywordComparison::SkipDigits() {
  if (CharClassTable.Has(Text(), cbSign)) Advance(1, 0);
  if (text_.Len == 0 || !(CharClassTable.Has(Text(), cbDigit) || Text() == 'O')) return false;
  for (; text_.Len > 0 && (CharClassTable.Has(Text(), cbDigit | cbDot | cbComma) || Text() == 'O'); Advance(1, 0))
    if (Text() == 'O') Use(kmLookAlike, koSwap | koExtraByte);
  Advance(0, 1);
  return true;
}

/// Tries what the options forgive, in the order that decides which flag a word gets.
bool TKeywordComparison::Tolerate() {
  if ((options_ & koSwap) && text_.Len >= 2 && keyword_.Len >= 2 && IsKeywordByte(Keyword(1), Text()) &&
      IsKeywordByte(Keyword(), Text(1))) {
    Use(kmSwap, 0);
    Advance(2, 2);
  } else if (IsNoisePipe()) {
    flags_ |= kmSkippedMark;
    Advance(1, 0);
  } else if ((options_ & koLookAlike) && IsLookAlike(Keyword(), Text())) {
    Use(kmLookAlike, Text() == '|' ? 0 : koSwap | koMissingByte);
    Advance(1, 1);
  } else if ((options_ & koDoubledLetter) && previous_ && SameFolded(Text(), previous_)) {
    Use(kmDoubledLetter, koExtraByte | koMissingByte);
    Advance(1, 0);
  } else if ((options_ & koExtraByte) && TextIsLonger() && IsKeywordByte(Keyword(), Text(1))) {
    Use(kmExtraByte, koSwap | koExtraByte | koMissingByte);
    Advance(1, 0);
  } else if (oneSmallLetter_ && CharClassTable.Has(Text(), cbLower)) {
    flags_ |= kmExtraByte;
    Advance(1, 0);
  } else if (IsInsertionBeforeCapital()) {
    Use(kmExtraByte, koSwap | koExtraByte | koMissingByte);
    Advance(1, 0);
  } else if ((options_ & koMissingByte) && keyword_.Len >= 2 && IsKeywordByte(Keyword(1), Text())) {
    Use(kmMissingByte, koTolerances);
    Advance(0, 1);
  } else {
    return false;
  }
  return true;
}

/// A "|" between the letters, when the text has more letters than the keyword even without it.
bool TKeywordComparison::IsNoisePipe() const {
  if (Text() != '|' || tailAllowed_) return false;
  const bool finalS = (options_ & koFinalS) && SameFolded(Text(text_.Len - 1), 's');
  int32_t missing = keyword_.Len + 1 + finalS;
  for (int32_t i = 0; i < text_.Len && missing > 0; ++i) missing -= !CharClassTable.Has(Text(i), cbAccentMark);
  return missing == 0;
}

/// "VIaAGRA": a small letter put between two capitals.
bool TKeywordComparison::IsInsertionBeforeCapital() const {
  return (givenOptions_ & koExtraByte) && !(used_ & kmExtraByte) && TextIsLonger() &&
         CharClassTable.Has(previous_, cbUpper) && CharClassTable.Has(Text(), cbLower) &&
         (static_cast<uint8_t>(Text(1)) == UpperNoAccentTable[Keyword()] || IsLookAlike(Keyword(), Text(1)));
}

bool TKeywordComparison::EndMatches() {
  if (options_ & koFinalS) {
    const int32_t apostrophe = text_.Len > 1 && Text() == '\'' ? 1 : 0;
    if (text_.Len > apostrophe && TByteSet("sS$").Has(Text(apostrophe))) Advance(apostrophe + 1, 0);
  }
  if (text_.Len == 0 || tailAllowed_ || TByteSet("-_'").Has(Text())) return true;
  if (text_.Len == 1 && CharClassTable.Has(Text(), cbPipe | cbAccentMark)) return true;
  if ((options_ & koDoubledLetter) && previous_ && BlockCharCount(text_, previous_) == text_.Len) {
    flags_ |= kmDoubledLetter;
    return true;
  }
  if ((options_ & koFinalLetter) && text_.Len == 1 && CharClassTable.Has(Text(), cbLetter) &&
      !TByteSet("sS").Has(Text())) {
    flags_ |= kmFinalLetter;
    return true;
  }
  return false;
}

/// Does the text begin with the keyword? Dashes in the text may stand between the letters. With reverse
/// iterators: does it end with it?
template <class TIterator>
bool BeginsTolerantly(TIterator text, TIterator textEnd, TIterator keyword, TIterator keywordEnd) {
  if (keywordEnd - keyword > textEnd - text) return false;
  while (keyword != keywordEnd) {
    if (text == textEnd) return false;
    const char c = *text++;
    if (c == '-' && *keyword != '-') continue;
    if (!IsKeywordByte(*keyword++, c)) return false;
  }
  return true;
}

bool BeginsTolerantly(std::string_view text, std::string_view keyword) {
  return BeginsTolerantly(text.begin(), text.end(), keyword.begin(), keyword.end());
}

bool EndsTolerantly(std::string_view text, std::string_view keyword) {
  return BeginsTolerantly(text.rbegin(), text.rend(), keyword.rbegin(), keyword.rend());
}

bool ContainsTolerantly(std::string_view text, std::string_view keyword) {
  if (keyword.empty()) return true;
  for (; text.size() >= keyword.size(); text.remove_prefix(1))
    if ((text[0] != '-' || keyword[0] == '-') && BeginsTolerantly(text, keyword)) return true;
  return false;
}

/// Bytes that a spelled-out word may have between its letters.
bool IsBetweenLetters(char c, const TByteSet &skip) { return !CharClassTable.Has(c, cbLetter) || skip.Has(c); }

} // namespace

uint32_t BlockCompareKeyword(TBlock text, TBlock keyword, uint32_t options, int32_t *index, const TBlockList *list,
                             bool tailAllowed) {
  while (IsNotEmptyBlock(keyword) && keyword.Ptr[keyword.Len - 1] == '&') {
    options |= koFinalS;
    --keyword.Len;
  }
  for (int32_t word = index ? *index : 0; IsNotEmptyBlock(text) && IsNotEmptyBlock(keyword);
       list->getBlock(++word, text)) {
    TKeywordComparison comparison(text, keyword, options, tailAllowed);
    if (const uint32_t result = comparison.Run()) {
      if (index) *index = word;
      return result;
    }
    if (!(options & koNextWord) || !index || !list) return 0;
    keyword = comparison.KeywordRest();
  }
  return 0;
}

uint32_t BlockMatchKeyword(TBlock text, TBlock keyword, uint32_t options, int32_t *index, const TBlockList *list) {
  if (IsEmptyBlock(text) || IsEmptyBlock(keyword)) return 0;
  const std::string_view word = text.View(), pattern = keyword.View();
  const size_t star = pattern.find('*');
  if (star == std::string_view::npos) return BlockCompareKeyword(text, keyword, options, index, list, false);
  if (star == 0 && pattern.size() > 1 && pattern.back() == '*')
    return ContainsTolerantly(word, pattern.substr(1, pattern.size() - 2));
  if (star == 0) return EndsTolerantly(word, pattern.substr(1));
  if (star == pattern.size() - 1) return BlockCompareKeyword(text, pattern.substr(0, star), options, index, list, true);
  return BeginsTolerantly(word, pattern.substr(0, star)) && EndsTolerantly(word, pattern.substr(star + 1));
}

bool BlockBeginBySpacedWord(TBlock text, TBlock word, std::string_view skip) {
  if (IsEmptyBlock(word)) return true;
  const TByteSet skipped(skip);
  const std::string_view letters = word.View();
  size_t next = 0, separators = 0;
  const auto skipInWord = [&] {
    while (next < letters.size() && IsBetweenLetters(letters[next], skipped)) ++next;
  };
  skipInWord();
  for (char c : text.View()) {
    if (next == letters.size()) break;
    if (IsBetweenLetters(c, skipped)) {
      separators += skipped.Has(c);
      continue;
    }
    if (!SameFolded(c, letters[next])) return false;
    ++next;
    skipInWord();
  }
  return next == letters.size() && separators > 0;
}

bool BlockContainSpacedWord(TBlock text, TBlock word, std::string_view skip) {
  const TByteSet skipped(skip);
  while (IsNotEmptyBlock(word) && IsBetweenLetters(*word.Ptr, skipped)) OffsetBlock(word, 1);
  if (IsEmptyBlock(word)) return true;
  for (; IsNotEmptyBlock(text); OffsetBlock(text, 1))
    if (SameFolded(*text.Ptr, *word.Ptr) && BlockBeginBySpacedWord(text, word, skip)) return true;
  return false;
}

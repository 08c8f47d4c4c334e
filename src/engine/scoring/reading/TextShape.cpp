/*
 * Writes a text as a short string in which words become letters for their kind and the marks
 * between them mostly stay. AdnFromBlock takes marks and words in turn; what begins at a word is
 * tried as a listed prefix, an address and a listed word before TWordShape judges it. There the
 * first test that fits decides, so the order of the tests is part of the result. With soSplit,
 * mixed words are cut up, and further TWordShape objects append the letters of the parts to the
 * same string.
 */
#include "engine/scoring/reading/TextShape.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/words/FilterUtil.h"

namespace {

constexpr uint32_t wordBytes = AllLetters | cbDigit;
constexpr TTime day = 24 * 60 * 60;
constexpr TTime secondsFrom1904 = 2082844800; // to 1970
// Bounds the recursion through Split; a part at this depth gets one kind for the whole of it.
constexpr int deepestSplit = 32;

// False for an empty block, so a missing part doesn't pass as a word of some kind.
bool AllAre(TBlock block, uint32_t mask) { return IsNotEmptyBlock(block) && BlockTestAllBitSet(block, mask); }

TBlock Part(TBlock word, int32_t from, int32_t to) { return TBlock(word.Ptr + from, to - from); }

class TWordShape {
public:
  // Without a reference no times are looked for. One with an error is replaced by today.
  TWordShape(std::string &adn, uint8_t options, const TBlockDate *reference)
      : adn_(adn), options_(options), hasTime_(reference != nullptr), time_(!reference         ? 0
                                                                            : reference->Error ? ttToday()
                                                                                               : reference->UtcTime) {}

  void Add(TBlock word) {
    if (IsEmptyBlock(word)) return;
    // Times come first, since a hexadecimal one may consist of digits alone. Hexadecimal comes
    // before letters, so "DEAD" gives 'h' and "face" gives 'x', but "Face" goes on to AddLetters
    // and gives 'c'.
    if (hasTime_ && IsHexTime(word)) return Append('t', word.Len);
    if (AllAre(word, cbDigit)) return Append(DigitLetter(word), word.Len);
    if (word.Len >= 4 && AllAre(word, cbHexa)) {
      if (AllAre(word, cbUpper | cbDigit)) return Append('h', word.Len);
      if (AllAre(word, cbLower | cbDigit)) return Append('x', word.Len);
    }
    if (BlockBitCount(word, cbDigit) == 0) return AddLetters(word);
    // Must come before Split, which could take such a word apart.
    if (hasTime_ && HasTimePrefix(word)) return Append('j', word.Len);
    if ((options_ & soSplit) && Split(word)) return;
    const char letter = (options_ & soSplit) && isBlockRandom(word) ? 'r'
                        : AllAre(word, CapitalLetters | cbDigit)    ? 'v'
                        : AllAre(word, SmallLetters | cbDigit)      ? 'm'
                                                                    : 's';
    Append(letter, word.Len);
  }

private:
  void Append(char letter, int32_t length) {
    adn_.append(options_ & soRepeat ? static_cast<size_t>(length) : 1, letter);
  }

  /// Clocks of 32 bits begin anew in 2038 or 2106; the distance doesn't mind.
  static bool IsNear(uint32_t value, TTime time, TTime distance) {
    // The difference is taken modulo 2^32 and read as signed: value 5 and time 4294967293 are 8
    // seconds apart.
    return std::abs(TTime(static_cast<int32_t>(value - static_cast<uint32_t>(time)))) < distance;
  }

  bool IsHexTime(TBlock word) const {
    if (word.Len != 8 || !AllAre(word, cbHexa) || !AllAre(word, cbUpper | cbDigit)) return false;
    const uint32_t value = BlockToHexa(word);
    // A clock that counts from 1904 is ahead by this constant, 24,107 days.
    return IsNear(value, time_, day) || IsNear(value, time_ + secondsFrom1904, day);
  }

  bool IsDate(std::string_view format, TBlock word, TTime distance) const {
    TTime time;
    return DecodeDateBlock(format, word, time) && std::abs(time - time_) < distance;
  }

  char DigitLetter(TBlock word) const {
    if (!hasTime_) return 'd';
    switch (word.Len) {
    case 8:
    case 12:
    case 14:
    case 15:
    case 17:
    case 18:
      if (IsDate("yyyymmdd", word, 90 * day)) return 'f';
      // Tried second, so a number that fits both orders of day and month gives 'f'.
      if (IsDate("yyyyddmm", word, 30 * day)) return 'g';
      break;
    case 10:
    case 13:
    case 16: {
      // The first ten digits are read as seconds; the 3 or 6 more of the longer forms are ignored.
      const TBlock first = Part(word, 0, 10);
      if (IsNear(static_cast<uint32_t>(BlockToInt(first, 0)), time_, 30 * day)) return 'b';
      if (IsDate("yymmddhhnn", first, 30 * day)) return 'f';
    }
    }
    // Also reached by other lengths: with a reference in March 2024, "2024037" gives 'f'.
    return BlockBeginByStr(word, ttToStr("yyyymm", time_)) ? 'f' : 'd';
  }

  void AddLetters(TBlock word) {
    if (AllAre(word, SmallLetters)) return Append('l', word.Len);
    if (AllAre(word, CapitalLetters)) return Append('u', word.Len);
    const int32_t leading = BlockLeftBitCount(word, CapitalLetters);
    // Several capitals may lead: "Hello" and "ABcd" both give 'c', or "cllll" and "clll" with
    // soRepeat. "The" is too short and counts as a mixture.
    if (leading > 0 && word.Len > 3 && AllAre(Part(word, leading, word.Len), SmallLetters)) {
      adn_ += 'c';
      if (options_ & soRepeat) Append('l', word.Len - 1);
      return;
    }
    Append((options_ & soSplit) && isBlockRandom(word) ? 'r' : 'a', word.Len);
  }

  /// Three digits in base 36, each step of the last one about thirteen hours.
  bool HasTimePrefix(TBlock word) const {
    if (time_ < 0 || word.Len != 6 || !AllAre(word, cbLower | cbDigit)) return false;
    // Dropping three base 36 digits leaves the upper ones. For 1700000000 this is 36436, which is
    // 28, 4, 4 in base 36, so "s44xyz" matches. The digits are compared from the last to the
    // first.
    TTime value = time_ / (36 * 36 * 36);
    for (int32_t i = 2; i >= 0; --i, value /= 36)
      if (word.Ptr[i] != "0123456789abcdefghijklmnopqrstuvwxyz"[value % 36]) return false;
    return value == 0;
  }

  /// The parts of a word stand for themselves; times in them aren't looked for.
  void AddPart(TBlock part) {
    TWordShape shape(adn_, options_, nullptr);
    // The depth must be handed on, or the limit in Split would not hold.
    shape.depth_ = depth_ + 1;
    shape.Add(part);
  }
  bool SplitAt(TBlock word, int32_t at) {
    AddPart(Part(word, 0, at));
    AddPart(Part(word, at, word.Len));
    return true;
  }

  bool Split(TBlock word) {
    if (depth_ >= deepestSplit) return false;
    const int32_t leadingDigits = BlockLeftBitCount(word, cbDigit);
    // "12345xyz" becomes "12345" and "xyz", which gives "dl".
    if (leadingDigits > 4) return SplitAt(word, leadingDigits);
    if (const int32_t digits = BlockRightBitCount(word, cbDigit); digits > 0) {
      const TBlock before = Part(word, 0, word.Len - digits);
      const bool isWord = AllAre(before, SmallLetters) || AllAre(before, CapitalLetters) || BlockIsCapital(before);
      // Plain words lose any number at their end: "order77" gives "ld". Other letters need at
      // least four digits, so "xYz1234" is split here and "xYz12" isn't.
      if (BlockBitCount(before, cbDigit) == 0 && (isWord || digits > 3)) {
        AddPart(before);
        Append('d', digits);
        return true;
      }
    }
    return word.Len > 9 && SplitHexa(word);
  }

  /// A hexadecimal number and letters of one case, in either order.
  bool SplitHexa(TBlock word) {
    // The run of letters is taken as far as it goes, so hexadecimal letters that touch it belong
    // to it: in "3f9acustomer" it is "acustomer". The word holds a digit, so neither part is
    // empty.
    for (uint32_t letters : {cbLower, cbUpper}) {
      const int32_t at = word.Len - BlockRightBitCount(word, letters);
      if (word.Len - at > 4 && isBlockTrueHexa(Part(word, 0, at))) return SplitAt(word, at);
    }
    for (uint32_t letters : {cbLower, cbUpper}) {
      const int32_t at = BlockLeftBitCount(word, letters);
      if (at > 4 && isBlockTrueHexa(Part(word, at, word.Len))) return SplitAt(word, at);
    }
    return false;
  }

  std::string &adn_;
  uint8_t options_;
  bool hasTime_;
  TTime time_;
  int depth_ = 0;
};

/// Marks between words. Bytes that aren't printable leave nothing.
void AddMark(char c, uint8_t options, std::string &adn) {
  if (c == '\n') adn += 'e';
  else if (c == ' ' ? !(options & soNoSpaces) : c > ' ') adn += c;
}

bool CutPrefix(TBlock &text, const TBlockList *prefixes, std::string &adn) {
  for (int32_t i = 0; prefixes && i < prefixes->Count(); ++i) {
    const TBlock prefix = (*prefixes)[i];
    // An empty prefix would cut nothing off, and the loop in AdnFromBlock would return to the same
    // text. The first prefix that fits wins, even if a later one is longer.
    if (IsEmptyBlock(prefix) || !BlockBegin(text, prefix)) continue;
    adn += std::to_string(i);
    OffsetBlock(text, prefix.Len);
    return true;
  }
  return false;
}

/// Addresses are taken as a whole.
bool CutAddress(TBlock &text, uint8_t options, std::string &adn) {
  TBlock found;
  if ((options & soEmails) && CheckWordEmail(text, found)) adn += '@';
  else if ((options & soUrls) && CheckWordUrl(text, found))
    adn += BlockBeginByStr(found, "http://www") || BlockBeginByStr(found, "www") ? 'w' : 'z';
  else if ((options & soIps) && BlockBeginByIp(text, found)) adn += 'i';
  else return false;
  return true;
}

} // namespace

void AdnFromBlock(TBlock text, std::string_view words, uint8_t options, const TBlockDate *reference,
                  TBlockList *prefixes, std::string &adn) {
  adn.clear();
  for (int32_t i = 0; prefixes && i < prefixes->Count(); ++i) {
    TBlock prefix = (*prefixes)[i];
    // Prefixes are compared where a word begins, so one with marks in front could not match. The
    // caller's list is changed.
    BlockLeftTrimBitClear(prefix, wordBytes);
    prefixes->SetBlock(i, prefix);
  }
  TWordShape shape(adn, options, reference);
  while (IsNotEmptyBlock(text)) {
    for (; IsNotEmptyBlock(text) && !CharClassTable.Has(*text.Ptr, wordBytes); OffsetBlock(text, 1))
      AddMark(*text.Ptr, options, adn);
    if (IsEmptyBlock(text) || CutPrefix(text, prefixes, adn) || CutAddress(text, options, adn)) continue;
    TBlock word, listed;
    BlockBeforeBitClear(text, wordBytes, word);
    if (!words.empty() && BlockMatchWord2(word, words, cbComma, listed) >= 0) adn += listed.View();
    else shape.Add(word);
  }
}

// Unlike AdnFromBlock, this keeps what the string holds and looks for no prefixes, addresses or
// listed words.
void AdnFromWord(std::string &adn, TBlock word, uint8_t options, const TBlockDate *reference) {
  TWordShape(adn, options, reference).Add(word);
}

bool isBlockRandom(TBlock block) { return block.Len >= 3 && isRandomString(block); }

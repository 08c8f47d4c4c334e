/*
 * Finds phone numbers in text and lists each distinct string of digits once. BlockParsePhones
 * hands every line to a TPhoneLine, whose FindCandidate cuts out runs of digits and separators and
 * rejects those whose surroundings speak against a phone. Add then decides by the number of
 * digits, their grouping and the byte before them which part to keep, and AddPhone reduces that to
 * plain digits. A long run that lists several numbers is split and goes through BlockParsePhones
 * again.
 */
#include "engine/scoring/reading/BlockPhone.h"
#include "engine/blocks/BlockList.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include <algorithm>
#include <optional>

namespace {

enum TPhoneClass : uint32_t { pcDigit = 1, pcSeparator = 2, pcLetter = 4 };
constexpr uint32_t phoneBytes = pcDigit | pcSeparator | pcLetter, groupBytes = pcDigit | pcLetter;

// Bytes without a class, such as "#", "$", "%", "@" and most letters, end a run.
constexpr TClassTable phoneClassTable = TClassTable()
                                            .Add(pcDigit, '0', '9')
                                            .Add(pcSeparator, 0x20, 0x22)
                                            .Add(pcSeparator, 0x26, 0x2F)
                                            .Add(pcSeparator, 0x3A, 0x3F)
                                            .Add(pcSeparator, 0x5B, 0x60)
                                            .Add(pcSeparator, 0x7B, 0x7E)
                                            .Add(pcSeparator, "\xA1\xAB\xBB\xBF")
                                            .Add(pcLetter, "IOlo"); // read as 1 and 0

/// A run of digits and separators, in its groups of digits.
struct TCandidate {
  TBlock Text;
  char Lead = 0; // the last byte before it that isn't blank
  int32_t Digits = 0;
  std::string Shape; // the length of each group
  TBlock FirstGroup, SecondGroup;

  void FindGroups();
  /// The byte behind the first group.
  char Next() const { return FirstGroup.Len < Text.Len ? FirstGroup.Ptr[FirstGroup.Len] : '\0'; }
  // Drops leading bytes, not digits; callers use it only where those bytes are digits of the first
  // group.
  TBlock Without(int32_t bytes) const { return TBlock(Text.Ptr + bytes, Text.Len - bytes); }
};

/// What follows the last group counts as one more, of length 0.
void TCandidate::FindGroups() {
  int32_t groups = 0;
  // "212) 555-0100" gives the shape "334" and 10 digits. With a blank at the end the shape is
  // "3340", so comparisons with a fixed shape also tell whether something follows the last digit.
  for (TBlock rest = Text; IsNotEmptyBlock(rest);) {
    TBlock group;
    BlockLeftTrimBitClear(rest, groupBytes, phoneClassTable);
    BlockBeforeBitClear(rest, groupBytes, group, phoneClassTable);
    if (IsNotEmptyBlock(group) && ++groups <= 2) (groups == 1 ? FirstGroup : SecondGroup) = group;
    // One character per group: lengths from 10 on become letters, 10 as "A", 12 as "C", and 35 or
    // more as "Z".
    Shape += static_cast<char>(group.Len < 10 ? '0' + group.Len : 'A' + std::min(group.Len - 10, 25));
    Digits += group.Len;
  }
}

bool HoldsAny(TBlock text, std::initializer_list<std::string_view> words) {
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) { return BlockContainStr(text, word); });
}
bool BeginsWithAny(TBlock text, std::initializer_list<std::string_view> words) {
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) { return BlockBeginByStr(text, word); });
}

class TPhoneLine {
public:
  TPhoneLine(TBlock line, TBlockPhoneList &list)
      : line_(line), rest_(line), tokenStart_(line.Ptr), searched_(line.Ptr), list_(list) {}

  void Parse() {
    // Each round starts with a fresh candidate, because FindGroups adds to Digits and Shape.
    for (TCandidate candidate; FindCandidate(candidate); candidate = TCandidate())
      if (IsNotEmptyBlock(candidate.Text)) Add(candidate);
  }

private:
  /// False at the end of the line. A run that is no number leaves the candidate empty.
  bool FindCandidate(TCandidate &candidate) {
    TBlock before, text;
    // The run starts at a real digit, never at a separator or a letter read as one. A "+" or "("
    // in front is therefore in `before` and shows up as Lead.
    BlockBeforeBitSet(rest_, cbDigit, false, before);
    if (IsEmptyBlock(rest_)) return false;
    const bool isInUrl = IsNotEmptyBlock(before) && IsInUrl(before);
    BlockBeforeBitClear(rest_, phoneBytes, text, phoneClassTable);
    if (text.Len < 7 || isInUrl) return true;
    // `before` reaches back only to the previous run. "therefore" contains "ref" too, hence the
    // exception.
    if (BlockContainStr(before, "ref") && !BlockContainStr(before, "herefore")) return true;
    BlockRightTrim(before);
    candidate.Lead = IsNotEmptyBlock(before) ? before.Ptr[before.Len - 1] : '\0';
    if (CharClassTable.Has(candidate.Lead, cbCurrency)) return true;
    BlockLeftTrim(rest_);
    // The blank behind a time belongs to the run, so in "2004-05-06 10:30 am" the rest begins with
    // "am" and the run is dropped.
    if (BeginsWithAny(rest_, {"am", "pm"})) return true;
    // A bracket that opens late and isn't closed within the run begins a remark: "212-555-0100 ("
    // is cut to its first 13 bytes.
    if (BlockChrPos(text, ')') < 0 && BlockChrPos(text, '(') > 9) text.Len = BlockChrPos(text, '(');
    candidate.Text = text;
    candidate.FindGroups();
    return true;
  }

  /// Does the word that ends before the number begin with "http:"? Never looks twice at the same bytes.
  bool IsInUrl(TBlock before) {
    const char *end = before.Ptr + before.Len, *start = end;
    while (start > searched_ && CharClassTable.Has(start[-1], UrlBytes)) --start;
    // When the search gets back to where the last one ended, the word is still the same and its
    // known start stays. Otherwise a new word begins at `start`.
    if (start > searched_) tokenStart_ = start;
    searched_ = end;
    return BlockBeginByStr(TBlock(tokenStart_, static_cast<int32_t>(line_.Ptr + line_.Len - tokenStart_)), "http:");
  }

  void Add(const TCandidate &candidate) {
    const TBlock text = candidate.Text;
    // "212-555-0100, 212-555-0101" has 20 digits and its first ", " at 12, so it is read as two
    // numbers.
    if (candidate.Digits > 13 && BlockCaseStrPos(text, ", ") > 7) return AddPieces(text);
    // After a "+", an unbroken run of 10 to 13 digits is kept whole, country code included. This
    // must come before the switch, which would shorten some of them.
    if (candidate.Lead == '+' && text.Len >= 10 && text.Len <= 13 && candidate.FirstGroup.Len == text.Len)
      return list_.AddPhone(text);
    // Runs with any other number of digits add nothing.
    switch (candidate.Digits) {
    case 9: return AddWithLetter(candidate);
    case 10:
      if (candidate.Shape != "640" && candidate.Shape != "64" && !IsReceived()) list_.AddPhone(text);
      return;
    case 11: return AddEleven(candidate);
    case 12: return AddTwelve(candidate);
    }
  }

  void AddPieces(TBlock text) {
    for (TBlock piece; IsNotEmptyBlock(text);) {
      BlockBeforeStr(text, piece, ", ");
      BlockParsePhones(piece, list_);
    }
  }

  /// The letter O right before the digits is the zero of the number.
  void AddWithLetter(const TCandidate &candidate) {
    const bool isShape = candidate.Shape == "32220" || candidate.Shape == "122220";
    // The block grows by one byte to the left to take in the letter, which AddPhone reads as 0:
    // "O501 23 45 67 " gives "0501234567".
    if (isShape && (candidate.Lead == 'o' || candidate.Lead == 'O'))
      list_.AddPhone(TBlock(candidate.Text.Ptr - 1, candidate.Text.Len + 1));
  }

  void AddEleven(const TCandidate &candidate) {
    const char first = *candidate.Text.Ptr;
    const bool isShortGroup = candidate.FirstGroup.Len >= 1 && candidate.FirstGroup.Len <= 4;
    // Drops the leading digit, so "1-212-555-0100" is listed as "2125550100", the same entry as
    // without the 1, and "7495 123-45-67" as "4951234567". A first digit of 0 or 1 is enough even
    // in a technical line. The shape below is tried only when this fails.
    if ((isShortGroup && candidate.Lead != '[' && !IsTechnical()) || first == '0' || first == '1')
      list_.AddPhone(candidate.Without(1));
    else if (candidate.Shape == "2333") list_.AddPhone(candidate.Text);
  }

  void AddTwelve(const TCandidate &candidate) {
    // "+49 30 12345678" and "(49) 30 12345678" both lose the 49 and give "3012345678". The code
    // needs one of these marks, since a bare group of two digits is kept below.
    const bool isCountry =
        candidate.FirstGroup.Len == 2 && (candidate.Lead == '+' || (candidate.Lead == '(' && candidate.Next() == ')'));
    if (isCountry) list_.AddPhone(candidate.Without(candidate.FirstGroup.Len));
    else if (candidate.Text.View().starts_with("00")) list_.AddPhone(candidate.Without(2));
    else if ((candidate.FirstGroup.Len == 2 && candidate.SecondGroup.Len == 3) ||
             (candidate.Lead == '+' && candidate.Shape == "237"))
      list_.AddPhone(candidate.Text);
  }

  /// From the lines of a header, which name the lists of a filter.
  bool IsReceived() {
    if (!isReceived_) isReceived_ = BlockBeginByStr(line_, "Received") || BlockContainStr(line_, "dsbl");
    return *isReceived_;
  }

  /// Lines of headers and notices hold numbers of eleven digits that nobody calls.
  bool IsTechnical() {
    if (!isTechnical_)
      isTechnical_ = IsReceived() || BeginsWithAny(line_, {"X-M", "Copyright", "Company", "<META", "by ", "MAWB: "}) ||
                     BlockEndByStr(line_, "%") || HoldsAny(line_, {"I.P. Address", "IP address", "Antivirus"});
    return *isTechnical_;
  }

  const TBlock line_;
  TBlock rest_;
  const char *tokenStart_, *searched_;           // the word that ends where the last search did
  std::optional<bool> isReceived_, isTechnical_; // once for all numbers of the line
  TBlockPhoneList &list_;
};

} // namespace

void TBlockPhoneList::AddPhone(TBlock text) {
  TBlockPhone phone{text, {}, 0};
  for (char c : text.View()) {
    const uint32_t kind = phoneClassTable[c];
    if (kind == pcLetter) phone.Flags |= TBlockPhone::LetterAsDigit;
    // Separators are left out, and "I" and "l" become 1. Only this string is compared, so
    // "212-555-0100" and "212 555 0100" are one phone.
    if (kind == pcDigit || kind == pcLetter) phone.Digits += kind == pcDigit ? c : c == 'O' || c == 'o' ? '0' : '1';
  }
  // The insertion comes first because the move may empty Digits. Of equal numbers the first stays,
  // with its text and flags.
  if (known_.insert(phone.Digits).second) phones_.push_back(std::move(phone));
}

void TBlockPhoneList::getPhone(int32_t index, TBlock &digits) const {
  // An index out of range leaves `digits` as it was.
  if (index >= 0 && index < Count()) digits = TBlock((*this)[index].Digits);
}

void BlockParsePhones(TBlock text, TBlockPhoneList &list) {
  for (TBlock line; IsNotEmptyBlock(text);) {
    BlockNextLine(text, line);
    // A new object for each line keeps numbers from running over a line break and the cached
    // verdicts from reaching other lines. Trimming lets the tests for the line's first word work
    // on indented lines.
    TPhoneLine(BlockTrim(line), list).Parse();
  }
}

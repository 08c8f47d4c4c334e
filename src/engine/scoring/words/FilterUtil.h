// Does a word or an address look like one that a program made up? Ordinary words of the Western languages
// share the same groups of three letters; a word of several others is random.
#pragma once
#include "engine/blocks/Block.h"
#include "engine/hashing/HashCount.h"
#include <array>
#include <string>

/// One bit for each group of three letters; a set bit marks one that occurs in ordinary words.
class TTrigramTable {
public:
  static constexpr int Letters = 26;
  static constexpr int Bits = Letters * Letters * Letters;

  constexpr explicit TTrigramTable(const std::array<uint8_t, Bits / 8> &bits) : bits_(bits) {}
  /// Letters count from 1.
  constexpr bool Has(int a, int b, int c) const {
    const int bit = ((a - 1) * Letters + b - 1) * Letters + c - 1;
    return (bits_[static_cast<size_t>(bit / 8)] >> (bit % 8) & 1) != 0;
  }

private:
  const std::array<uint8_t, Bits / 8> &bits_;
};
extern const TTrigramTable OrdinaryTrigrams;

/// 1 to 26 for a letter of either case, else 0.
constexpr int LetterIndex(char c) {
  const char lower = static_cast<char>(c | 0x20);
  return lower >= 'a' && lower <= 'z' ? lower - 'a' + 1 : 0;
}

/// How many groups of three letters have (or lack) their bit, those that `exclusion` holds left out.
int32_t CountTrigrams(TBlock block, const TTrigramTable &table, TBlock exclusion, bool wanted);
int32_t CountTrigramsDefault(TBlock block, const TTrigramTable &table, bool wanted);
/// Those that ordinary words don't have.
int32_t CountOddTrigrams(TBlock block);
void CountUnmarkedTrigrams(TBlock block, THashCount &counter, const TTrigramTable &table);

/// How many of the first `length` bytes aren't "-", as decimal text.
std::string CountNonDashes(const char *text, int32_t length);
/// "abcdel5", "abcd-4": a word that ends with its own length.
bool EndsWithCountSuffix(TBlock block);

struct TEdges {
  uint16_t Digits = 0;
  uint16_t CaseChanges = 0;
  uint16_t DigitLetter = 0; // letters after digits
};
TEdges EdgeCount(TBlock block);

bool isRandomString(TBlock block);
/// Among words between blanks; `totalLength` becomes the sum of their lengths.
int32_t CountRandomWords(TBlock block, int32_t &totalLength);
/// The share of accented and foreign letters among all letters that occur, 0 to 100.
int32_t HighCharCount(TBlock block);

/// A host of a web address whose labels look random. `tld` is its top-level part, `domain` its registered one.
bool IsRandomHostUrl(bool isHttp, TBlock host, TBlock tld, TBlock domain);

/// "info", "noreply-2" and their like.
bool CheckCommonEmail(TBlock address);
/// Is the user part made from the display name? 1 yes, 0 no, -1 mirrored.
int32_t CheckEmailScheme(TBlock address, TBlock displayName);

enum class TAddressKind { Ordinary, Mirrored, ManyOddTrigrams, NameIsUser, OddSecondName, OddNameAndUser };
/// `whole` is the mailbox as written, `shape` its signature.
TAddressKind AddressNameKind(TBlock whole, TBlock address, TBlock displayName, std::string_view shape);

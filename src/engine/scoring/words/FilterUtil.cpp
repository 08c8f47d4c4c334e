/*
 * Judges by simple counts whether a word, host name or mail address looks made up. One walk over
 * the groups of three letters, each looked up in a bit table, feeds several tests; others count
 * letters that follow digits or look for a length written at the end. AddressNameKind joins these:
 * it sets aside short user parts and role words, compares the user part with the display name,
 * then weighs odd groups. The first test that fits decides, so their order matters.
 */
#include "engine/scoring/words/FilterUtil.h"
#include "engine/blocks/BlockList.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/words/TrigramData.h"
#include <algorithm>

namespace {

constexpr std::string_view RoleWords[] = {
    "webmaster", "post",   "contact",   "info",    "support",   "announce", "news",    "communication", "mail",
    "daemon",    "alert",  "notif",     "reply",   "noreply",   "sales",    "doc",     "admini",        "promo",
    "annonce",   "emploi", "publipost", "actu",    "quotidien", "hebdo",    "mensuel", "lettre",        "liste",
    "client",    "vente",  "abonn",     "facteur", "reserv",    "diffus",   "result",  "mktg"};

/// Its hosts have random names though honest sites use them.
constexpr std::string_view DeliveryNetwork = "cloudfront.net";

constexpr uint32_t Letters = cbLower | cbUpper;

/// Calls `use` for each group of three letters.
template <class TUse> void ForEachTrigram(TBlock block, TBlock exclusion, TUse use) {
  // The step skips starts that can't give a group. In "ab1cde" the third byte is no letter, so the
  // walk goes on 3 bytes later at "cde". After a full group it moves 1 byte, so groups overlap,
  // but a group found in the exclusion is passed over whole.
  while (block.Ptr && block.Len >= 3) {
    int32_t step = 3;
    if (!IsNotEmptyBlock(exclusion) || !BlockContain(exclusion, TBlock(block.Ptr, 3))) {
      const int a = LetterIndex(block.Ptr[0]), b = LetterIndex(block.Ptr[1]), c = LetterIndex(block.Ptr[2]);
      step = a == 0 ? 1 : b == 0 ? 2 : c == 0 ? 3 : 1;
      if (a && b && c) use(TBlock(block.Ptr, 3), a, b, c);
    }
    OffsetBlock(block, step);
  }
}

// Compares text, not numbers, so a leading zero doesn't fit. In "abc-defl6" the place is 7, and
// the 7 bytes before the "l" hold one dash, which leaves "6".
bool EndsWithCount(TBlock block, int32_t place) {
  const char mark = block.Ptr[place];
  if (mark != 'l' && mark != '-') return false;
  return block.View().substr(static_cast<size_t>(place) + 1) == CountNonDashes(block.Ptr, place);
}

/// Addresses, paths and words with accents are never random.
bool IsNeverRandom(TBlock block) {
  return BlockContainStr(block, "mailto:") || BlockContainStr(block, "www.") || BlockContainStr(block, "smtp") ||
         BlockCharCount(block, '\\') > 3 || BlockChrPos(block, '/') >= 0 ||
         BlockBitCount(block, cbLowerAccent | cbUpperAccent) > 0 || BlockCaseStrPos(block, "\\\\") >= 0 ||
         BlockBeginByStr(block, "--") || (BlockChrPos(block, '@') >= 0 && BlockChrPos(block, '.') >= 0);
}

bool HasExtension(TBlock word) {
  TBlock extension;
  BlockAfterChar(word, '.', false, extension);
  return (extension.Len == 3 || extension.Len == 4) && BlockTestAllBitSet(extension, Letters);
}

int32_t CommonLeft(TBlock a, TBlock b) {
  TBlock common;
  BlockCommonLeft(a, b, common);
  return common.Len;
}

int32_t CommonRight(TBlock a, TBlock b) {
  TBlock common;
  BlockCommonRight(a, b, common);
  return common.Len;
}

/// The user part, without the number at its end.
TBlock PlainUser(TBlock address) {
  TBlock user;
  BlockBeforeChar(address, '@', false, user);
  BlockRightTrimBitSet(user, cbDigit | cbDot | cbDash);
  return user;
}

// For the word "apple", the user parts "app", "appleshop" and "myapple" fit. The last two forms
// need a word of at least 4 bytes. An empty user part would fit too, so CheckEmailScheme returns
// before it gets here.
bool IsMadeOfWord(TBlock user, TBlock word) {
  const int32_t left = CommonLeft(user, word), right = CommonRight(user, word);
  return left == user.Len || (word.Len > 3 && left == word.Len) || (right > 3 && right == word.Len);
}

bool IsMadeOfWords(TBlock user, TBlock first, TBlock second) {
  const int32_t left1 = CommonLeft(user, first), left2 = CommonLeft(user, second);
  const int32_t right1 = CommonRight(user, first), right2 = CommonRight(user, second);
  // The pieces of both words must fill the user part, with at most one byte left over. For
  // "red.apple" with "red" and "apple" that is 3 + 5 = 8 against 9 bytes; "applered" fits through
  // the swapped pair.
  const auto joined = [&](int32_t length) { return length > 3 && (user.Len == length || user.Len == length + 1); };
  const auto initials = [&](int32_t a, int32_t b) { return user.Len < 5 && (a == 1 || a == 2) && (b == 1 || b == 2); };
  if (joined(left1 + right2) || joined(right1 + left2)) return true;
  if ((left2 > 3 && left2 == second.Len) || left2 > 4 || (right2 > 3 && right2 == second.Len)) return true;
  if (initials(left1, right2) || initials(left2, right1)) return true;
  return user.Len == 3 && second.Len >= 3 && SameFolded(user.Ptr[0], first.Ptr[0]) &&
         SameFolded(user.Ptr[1], second.Ptr[0]) && SameFolded(user.Ptr[2], second.Ptr[second.Len - 1]);
}

/// "xysmithxy": the same letters on both sides of the word.
bool IsMirrored(TBlock text, TBlock word) {
  const int32_t side = BlockPos(text, word);
  // The length test makes both sides equally long and keeps `after` inside the text: for
  // "xysmithxy" it is 2 * 2 + 5 = 9.
  if (side <= 0 || 2 * side + word.Len != text.Len) return false;
  const TBlock before(text.Ptr, side), after(text.Ptr + side + word.Len, side);
  return BlockCompare(before, after) && BlockTestAllBitSet(before, Letters);
}

/// Every byte of the user part occurs in the name, in the same order.
bool IsAbbreviation(TBlock user, TBlock name) {
  // Taking the first byte that fits leaves the longest rest of the name, so no match is missed.
  // "rdpl" fits "red apple"; "rpd" doesn't, since no "d" follows the "p".
  for (const char c : user.View()) {
    while (IsNotEmptyBlock(name) && !SameFolded(*name.Ptr, c)) OffsetBlock(name, 1);
    if (IsEmptyBlock(name)) return false;
    OffsetBlock(name, 1);
  }
  return true;
}

} // namespace

// The extern declaration in the header gives this constant external linkage. It refers to
// TrigramBits and holds no copy.
constexpr TTrigramTable OrdinaryTrigrams(TrigramBits);

int32_t CountTrigrams(TBlock block, const TTrigramTable &table, TBlock exclusion, bool wanted) {
  int32_t count = 0;
  ForEachTrigram(block, exclusion, [&](TBlock, int a, int b, int c) { count += table.Has(a, b, c) == wanted; });
  return count;
}

int32_t CountTrigramsDefault(TBlock block, const TTrigramTable &table, bool wanted) {
  return CountTrigrams(block, table, {}, wanted);
}

int32_t CountOddTrigrams(TBlock block) { return CountTrigramsDefault(block, OrdinaryTrigrams, false); }

void CountUnmarkedTrigrams(TBlock block, THashCount &counter, const TTrigramTable &table) {
  ForEachTrigram(block, {}, [&](TBlock trigram, int a, int b, int c) {
    if (!table.Has(a, b, c)) counter.incBlockCount(trigram, 1);
  });
}

std::string CountNonDashes(const char *text, int32_t length) {
  return std::to_string(length < 1 ? 0 : length - std::count(text, text + length, '-'));
}

bool EndsWithCountSuffix(TBlock block) {
  return block.Ptr && block.Len > 3 && (EndsWithCount(block, block.Len - 3) || EndsWithCount(block, block.Len - 2));
}

// Other bytes leave `last` as it is, so "1-a" counts like "1a". A letter after a digit isn't also
// a change of case: "aB1c" gives one CaseChanges and one DigitLetter.
TEdges EdgeCount(TBlock block) {
  TEdges edges;
  enum { None, Lower, Upper, Digit } last = None;
  for (const char c : block.View()) {
    if (CharClassTable.Has(c, cbDigit)) {
      ++edges.Digits;
      last = Digit;
    } else if (CharClassTable.Has(c, Letters)) {
      const auto now = CharClassTable.Has(c, cbLower) ? Lower : Upper;
      if (last == Digit) ++edges.DigitLetter;
      else if (last != None && last != now) ++edges.CaseChanges;
      last = now;
    }
  }
  return edges;
}

bool isRandomString(TBlock block) {
  if (IsEmptyBlock(block) || block.Len < 4 || IsNeverRandom(block)) return false;
  // Trimming comes after the length test, so the block may now be shorter than 4 bytes or even
  // empty.
  BlockTrimBitSet(block, cbBlank | cbQuote | cbNbsp | cbPunct);
  if (HasExtension(block)) return false;
  if (CountOddTrigrams(block) >= 3 || EndsWithCountSuffix(block)) return true;
  if (block.Len > 15 && BlockTestAllBitSet(block, cbDigit)) return true;
  if (block.Len >= 10 && EdgeCount(block).DigitLetter >= 3) return true;
  return BlockContainStr(block, "RzneX") || BlockContainStr(block, "JK9^");
}

int32_t CountRandomWords(TBlock block, int32_t &totalLength) {
  int32_t count = 0;
  totalLength = 0;
  for (TBlock word; IsNotEmptyBlock(block);) {
    BlockFirstSpace(block, word);
    if (!isRandomString(word)) continue;
    ++count;
    totalLength += word.Len;
  }
  return count;
}

int32_t HighCharCount(TBlock block) {
  // Counts different byte values, not how often they occur. Twelve bytes made of "a", "b", "c" and
  // one value above 191 give 1 * 100 / (3 + 1) = 25.
  if (IsEmptyBlock(block) || block.Len <= 10) return 0;
  std::array<bool, 256> seen{};
  for (const char c : block.View()) seen[static_cast<uint8_t>(c)] = true;
  const auto low = std::count(seen.begin() + 64, seen.begin() + 128, true);
  const auto high = std::count(seen.begin() + 192, seen.end(), true);
  return low + high == 0 ? 0 : static_cast<int32_t>(high * 100 / (low + high));
}

bool IsRandomHostUrl(bool isHttp, TBlock host, TBlock tld, TBlock domain) {
  const auto endsWith = [&](std::string_view ending) { return BlockEndByStr(tld, ending); };
  if (!isHttp || !(endsWith("com") || endsWith("info") || endsWith("biz") || endsWith("net"))) return false;
  if (BlockBeginByStr(host, "trk") || BlockEndByStr(host, DeliveryNetwork)) return false;
  if (!BlockBeginByStr(host, "www.")) {
    uint16_t edges = 0;
    // Takes labels off the front until the rest is no longer than the registered domain, which
    // isn't judged. Odd groups must occur within one label, while digit-letter edges add up: 2 in
    // one label and 1 in another reach the limit.
    for (TBlock rest = host, label; rest.Len > domain.Len;) {
      BlockBeforeChar(rest, '.', false, label);
      if (BlockCompareStr(label, "www") || BlockTestAllBitSet(label, cbHexa)) continue;
      if (CountOddTrigrams(label) > 2) return true;
      edges = static_cast<uint16_t>(edges + EdgeCount(label).DigitLetter);
    }
    if (edges >= 3) return true;
  }
  return BlockChrPos(host, '[') >= 0 && BlockChrPos(host, ']') >= 0;
}

bool CheckCommonEmail(TBlock address) {
  const TBlock user = PlainUser(address);
  return std::any_of(std::begin(RoleWords), std::end(RoleWords),
                     [&](std::string_view role) { return BlockBeginByStr(user, role); });
}

int32_t CheckEmailScheme(TBlock address, TBlock displayName) {
  if (IsEmptyBlock(address)) return 0;
  constexpr uint32_t phone = cbDigit | cbBlank | cbParen;
  if (BlockTestAllBitSet(displayName, phone) && BlockBitCount(displayName, cbDigit) > 8) return 1;
  const TBlock user = PlainUser(address);
  if (IsEmptyBlock(user)) return 1;
  TBlock domain;
  BlockAfterChar(address, '@', false, domain);
  if (domain.Len > 3 && BlockBegin(displayName, domain)) return 1;
  if (displayName.Len > 3 && CommonLeft(user, displayName) == displayName.Len) return 1;

  TBlockList words;
  GetBlockWordList(displayName, words, cbBlank | cbDash | cbNbsp | cbPunct);
  if (words.Count() == 1 && IsMadeOfWord(user, words[0])) return 1;
  for (int32_t i = 0; i < words.Count(); ++i)
    for (int32_t k = i + 1; k < words.Count(); ++k) {
      if (IsMadeOfWords(user, words[i], words[k])) return 1;
      const int32_t length = words[i].Len;
      // The first word begins the user part but the pair didn't fit. For the name "apple red" and
      // the user part "applexyredxy" the rest is "xyredxy", with "xy" on both sides of "red", so
      // the result is -1.
      if (length > 3 && CommonLeft(user, words[i]) == length)
        return IsMirrored(TBlock(user.Ptr + length, user.Len - length), words[k]) ? -1 : 1;
    }
  if (IsAbbreviation(user, displayName)) return 1;
  return BlockContain(address, displayName) || BlockContain(displayName, user) ? 1 : 0;
}

TAddressKind AddressNameKind(TBlock whole, TBlock address, TBlock displayName, std::string_view shape) {
  using enum TAddressKind;
  TBlock domain = address, user;
  BlockBeforeChar(domain, '@', false, user);
  if (user.Len < 6 || !BlockTestAllBitSet(user, Letters | cbDigit)) return Ordinary;
  if (CharClassTable.Has(user.Ptr[user.Len - 1], cbDigit)) return Ordinary;
  if (BlockContainStr(user, "web") || BlockContainStr(user, "mail") || CheckCommonEmail(address)) return Ordinary;

  const int32_t odd = CountTrigrams(user, OrdinaryTrigrams, domain, false);
  const std::string userAsName = '"' + user.Str() + "\" <" + user.Str() + "@";
  // This must come before CheckEmailScheme, which returns 1 when the display name equals the user
  // part and would make the address Ordinary.
  if (odd > 2 && BlockIsLower(user) && BlockBeginByStr(whole, userAsName)) return NameIsUser;
  const int32_t scheme = CheckEmailScheme(address, displayName);
  if (scheme != 0) return scheme < 0 ? Mirrored : Ordinary;
  if (odd >= 4) return ManyOddTrigrams;

  TBlock first, second;
  BlockFirstSpace(displayName, first);
  BlockFirstSpace(displayName, second);
  // A word of 6 letters has 4 groups, so at the shortest length allowed all of them must be odd.
  if (shape == "qccb" && second.Len > 5 && CountOddTrigrams(second) > 3) return OddSecondName;
  if (shape == "qllb") {
    THashCount different;
    // One counter takes in the three texts, so the limit applies to them together and not to each
    // alone.
    for (const TBlock text : {first, second, user}) CountUnmarkedTrigrams(text, different, OrdinaryTrigrams);
    if (different.Count() > 3) return OddNameAndUser;
  }
  return Ordinary;
}

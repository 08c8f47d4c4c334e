/*
 * Splits an address field at its commas, takes each piece apart into name and address, and sums up
 * in a few letters how it is written. In ParseMailBox the order matters: quotes and stray bytes go
 * first, then ParseRecipientScheme compares the cleaned name with the user part, and SetMailboxAdn
 * comes last because it reads the flags and the scheme. A mailbox holds parts of the text passed
 * in, which must therefore outlive it.
 */
#include "engine/scoring/reading/MailBox.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/BlockUrl.h"
#include "engine/scoring/reading/ByteGroups.h"
#include <algorithm>

namespace {

TBlock Before(TBlock text, char c) {
  TBlock before;
  BlockBeforeChar(text, before, c);
  return before;
}

/// "address (Name)"
bool SplitComment(TBlock text, TMailBox &box) {
  TBlock inner(text.Ptr, text.Len - 1);
  const int32_t open = BlockLastCharPos(inner, '(');
  if (open < 0) return false;
  box.Address = TBlock(text.Ptr, open);
  box.Name = TBlock(text.Ptr + open + 1, inner.Len - open - 1);
  return true;
}

/// "Name <address>"; of several ">" the first ends the address.
bool SplitBrackets(TBlock text, TMailBox &box) {
  box.Flags |= TMailBox::InBrackets;
  const int32_t open = BlockLastCharPos(TBlock(text.Ptr, text.Len - 1), '<');
  if (open < 0) return false;
  box.Name = TBlock(text.Ptr, open);
  box.Address = Before(TBlock(text.Ptr + open + 1, text.Len - open - 1), '>');
  return true;
}

/// What is no address is a name.
void SplitMailBox(TMailBox &box) {
  const char last = box.Whole.Ptr[box.Whole.Len - 1];
  const bool isSplit = (last == ')' && SplitComment(box.Whole, box)) || (last == '>' && SplitBrackets(box.Whole, box));
  if (!isSplit) {
    (IsBlockEmail(box.Whole) ? box.Address : box.Name) = box.Whole;
    return;
  }
  // When the split yields no valid address, "<Joe>" leaves the name "Joe", while "Joe <home>"
  // keeps its name and loses what stood in the brackets.
  if (IsBlockEmail(BlockTrim(box.Address))) return;
  if (IsEmptyBlock(box.Name)) box.Name = box.Address;
  box.Address = TBlock();
}

char WordLetter(TBlock word) {
  return BlockIsLower(word) ? 'l' : BlockIsCapital(word) ? 'c' : BlockIsUpper(word) ? 'u' : 'w';
}

/// The letters of a display name that has nothing to do with the address.
std::string NameLetters(const TMailBox &box) {
  const TBlock user = Before(box.Address, '@');
  // Here the name repeats the user part apart from its case, as "John" does with "john". Such a
  // mailbox gets "f" alone instead of a letter for each word.
  if (BlockCompare(box.Name, user) && BlockIsCapital(box.Name) && !BlockIsCapital(user)) return "f";
  std::string result;
  for (TBlock rest = box.Name, word; IsNotEmptyBlock(rest);) {
    BlockBeforeBitSet(rest, cbBlank, true, word);
    if (IsNotEmptyBlock(word)) result += WordLetter(word);
  }
  return result;
}

/// A word of a display name, and how much of it the user part begins and ends with.
struct TNameWord {
  TBlock Word;
  int32_t Left, Right;

  TNameWord(TBlock user, TBlock word) : Word(word) {
    TBlock common;
    BlockCommonLeft(user, word, common);
    Left = common.Len;
    BlockCommonRight(user, word, common);
    Right = common.Len;
  }
};

/// How the user part is made from two words of the name, the first before the second.
int32_t SchemeOfWords(TBlock user, const TNameWord &a, const TNameWord &b) {
  const int32_t length = user.Len;
  // One byte more than the sum leaves room for a separator. With the words "john" and "smith",
  // "jsmith" has 1 + 5 = 6 letters and "john.smith" 4 + 5 = 9 of its 10 bytes, so both are scheme
  // 1. Sums up to 3 are left to later tests.
  const auto makes = [=](int32_t sum) { return sum > 3 && (length == sum || length == sum + 1); };
  if (makes(a.Left + b.Right)) return 1;
  if (makes(a.Right + b.Left)) return 2;
  if (b.Left > 3 && b.Left == b.Word.Len) return 3;
  if (b.Left > 4) return 4;
  if (b.Right > 3 && b.Right == b.Word.Len) return 5;
  // Four letters that add up were caught above, so this serves two and three: "jli" from "john"
  // and "li" is 1 + 2.
  if (length < 5 && a.Left > 0 && b.Right > 0 && length == a.Left + b.Right) return 6;
  if (length < 5 && b.Left > 0 && a.Right > 0 && length == a.Right + b.Left &&
      (length > 2 || !SameFolded(user.Ptr[0], user.Ptr[1])))
    return 7;
  const auto isInitials = [&] {
    return SameFolded(user.Ptr[0], *a.Word.Ptr) && SameFolded(user.Ptr[1], *b.Word.Ptr) &&
           SameFolded(user.Ptr[2], b.Word.Ptr[b.Word.Len - 1]);
  };
  // The length is tested first, as isInitials reads three bytes of the user part. "jsh" fits
  // "john" and "smith".
  return length == 3 && b.Word.Len > 2 && isInitials() ? 8 : 0;
}

} // namespace

void ParseMailBox(TBlock text, const TLsDico *dico, TMailBox &box) {
  box = TMailBox();
  box.Whole = BlockTrim(text);
  if (IsEmptyBlock(box.Whole)) return;
  SplitMailBox(box);
  BlockUnquote(box.Address);
  BlockTrimBitClear(box.Address, AsciiLetters | cbDigit | cbMailSpecial);
  BlockAfterLastChar(box.Address, '@', false, box.Host);
  TBlock tld;
  HostToDomain(box.Host, box.Domain, tld, dico);
  if (BlockUnquote(box.Name)) box.Flags |= TMailBox::Quoted;
  box.Scheme = ParseRecipientScheme(box);
  SetMailboxAdn(box);
}

void SetMailboxAdn(TMailBox &box) {
  box.Adn.clear();
  if (IsNotEmptyBlock(box.Name)) {
    if (box.Has(TMailBox::Quoted)) box.Adn += 'q';
    if (BlockBeginByStr(box.Name, "undisclosed-recipients:")) box.Adn += 'u';
    else if (box.Scheme > 0) box.Adn += 's';
    else box.Adn += NameLetters(box);
  }
  if (IsNotEmptyBlock(box.Address)) box.Adn += box.Has(TMailBox::InBrackets) ? 'b' : 'e';
}

int32_t ParseRecipientScheme(const TMailBox &box) {
  // Names have a few words. Strangers' mail must not make every pair of thousands be tried.
  constexpr int32_t longestUser = 255, mostWords = 32;
  TBlock user = Before(box.Address, '@');
  if (BlockCompare(box.Name, user)) return 0;
  BlockRightTrimBitSet(user, cbDigit | cbDot | cbDash);
  if (user.Len < 2 || user.Len > longestUser || IsEmptyBlock(box.Name) || BlockContain(box.Name, box.Address)) return 0;
  TBlockList list;
  list.MaxCount = mostWords;
  GetBlockWordList(box.Name, list, WordSeparators | cbDash);
  std::vector<TNameWord> words;
  for (TBlock word : list) words.emplace_back(user, word);
  // Pairs keep the order of the words, and the first pair with a scheme decides, even if a later
  // one would fit better. 32 words make at most 32 * 31 / 2 = 496 pairs.
  for (size_t a = 0; a < words.size(); ++a)
    for (size_t b = a + 1; b < words.size(); ++b)
      if (const int32_t scheme = SchemeOfWords(user, words[a], words[b])) return scheme;
  return 0;
}

void ParseEmailAddressesWithAdn(TBlock text, TMbArray &boxes, const TLsDico *dico, std::string &signature) {
  // Mailboxes are added to those already in `boxes`, while the signature starts afresh and covers
  // the new ones alone.
  signature.clear();
  for (TBlock piece; IsNotEmptyBlock(text);) {
    BlockQuotedSplit(text, ',', piece);
    if (IsEmptyBlock(piece)) continue;
    ParseMailBox(piece, dico, boxes.emplace_back());
    if (!signature.empty()) signature += ',';
    signature += boxes.back().Adn;
  }
}

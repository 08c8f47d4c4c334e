// Does a link carry the recipient's address in disguise, so that its owner learns who read the message? Such links tell
// mass mailings apart whose senders don't want to be recognised.
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include <algorithm>

namespace {

// What "a" to "z" become.
constexpr std::string_view FirstAlphabet = "nopqrstuvwxyzabcdefghijklm", SecondAlphabet = "zyxwvutsrqponmlkjihgfedcba";
// What "@" and "." become, by the digit that the value begins with.
constexpr std::string_view AtMarks = "-_.~!*:;,+", DotMarks = "_-~.*!;:+,";

// Substitute gives this for digits and other characters outside "a" to "z", whose disguised form
// isn't known.
constexpr char AnyChar = '~';

// Upper case and accents are folded first, so "B" and "b" both become "o" in the first alphabet
// and "y" in the second.
char Substitute(char c, std::string_view alphabet) {
  c = static_cast<char>(LowerNoAccentTable[c]);
  return c >= 'a' && c <= 'z' ? alphabet[static_cast<size_t>(c - 'a')] : AnyChar;
}

/// The address as links may hold it.
struct TDisguises {
  std::string Plain, First, Second, Reversed;

  explicit TDisguises(TBlock address) {
    TBlock domain = address, user;
    BlockBeforeChar(domain, user, '@');
    Plain = user.Str() + "!" + domain.Str();
    Reversed = domain.Str() + ".-" + user.Str();
    for (char c : address.View()) {
      First += c == '.' ? ',' : c == '@' ? '.' : Substitute(c, FirstAlphabet);
      Second += c == '-' ? 'a' : c == '.' ? 'b' : c == '@' ? 'd' : Substitute(c, SecondAlphabet);
    }
    if (2 * std::count(Second.begin(), Second.end(), AnyChar) > static_cast<ptrdiff_t>(Second.size())) Second.clear();
    std::string lower;
    for (std::string *text : {&First, &Second, &Reversed}) {
      StrToLower(*text, lower);
      *text = lower;
    }
  }
};

bool ContainsWild(TBlock text, const std::string &needle) {
  return !needle.empty() && BlockStrPosWild(text, needle) >= 0;
}

/// "3user-example_com": a digit tells which marks were taken.
bool IsMarked(TBlock value, TBlock address, int32_t at, int32_t dot) {
  // The caller has skipped empty values, so there is a first character to read. The digit makes
  // the value one longer than the address, hence the "+ 1" on both positions.
  const char digit = *value.Ptr;
  if (value.Len != address.Len + 1 || digit < '0' || digit > '9' || BlockTestAllBitSet(value, cbDigit)) return false;
  const size_t marks = static_cast<size_t>(digit - '0');
  // With 0 the "@" must have become "-" and the last "." a "_"; with 1 it is the other way round.
  // The letters themselves aren't compared.
  return value.Ptr[at + 1] == AtMarks[marks] && value.Ptr[dot + 1] == DotMarks[marks];
}

/// "vuser_example.com" with the first letter moved on by one.
bool IsShifted(TBlock value, TBlock address, int32_t at, int32_t dot) {
  return value.Len == address.Len + 1 && value.Ptr[at] == '_' && value.Ptr[dot + 1] == '.' &&
         *value.Ptr == static_cast<char>(*address.Ptr + 1);
}

// Encoded values of more than 20 characters count if they decode to nothing but digits and
// semicolons.
bool IsEncodedNumbers(TBlock value) {
  if (value.Len <= 20 || value.View().find_first_not_of(Base64Chars) != std::string_view::npos) return false;
  std::string text;
  BlockUnBase64Str(value, text);
  return !text.empty() && text.find_first_not_of("0123456789;") == std::string::npos;
}

// Judges the shape alone: a parameter "me", four characters longer than the address, in mixed case
// and with at least four digits at its end.
bool IsMixedUp(TBlock name, TBlock value, TBlock address) {
  return BlockCompareStr(name, "me") && value.Len == address.Len + 4 && BlockBitCount(value, cbLower) > 0 &&
         BlockBitCount(value, cbUpper) > 0 && BlockRightBitCount(value, cbDigit) >= 4;
}

bool LinkTracksRecipient(const TBlockUrl &url, TBlock address) {
  const int32_t at = BlockLastCharPos(address, '@'), dot = BlockLastCharPos(address, '.');
  for (TBlock rest = url.Query; IsNotEmptyBlock(rest);) {
    TBlock value, name;
    BlockBeforeChar(rest, value, '&');
    BlockBeforeChar(value, name, '=');
    // A parameter without "=" ends up as a name with no value and is skipped as well.
    if (IsEmptyBlock(name) || IsEmptyBlock(value)) continue;
    // Both positions are negative when the character is absent and serve as indexes, so they are
    // tested first.
    if (at >= 0 && dot >= 0 && (IsMarked(value, address, at, dot) || IsShifted(value, address, at, dot))) return true;
    if (IsEncodedNumbers(value) || IsMixedUp(name, value, address)) return true;
  }
  return false;
}

} // namespace

/// The kind of trace, 0 for none.
int32_t TlsMsg::FindRecipientTracking() {
  // The numbers name kinds, not strength. The first test that succeeds decides, and the links are
  // walked from the last to the first.
  const TBlock address = RecipientBox.Address;
  // With several recipients no single address could be looked for.
  if (IsEmptyBlock(address) || !Links || Links->Count() == 0 || Recipients.size() != 1) return 0;
  const TDisguises disguises(address);
  TBlock idHost = MsgIdBlock, idUser;
  BlockBeforeChar(idHost, idUser, '@');

  for (int32_t i = Links->Count() - 1; i >= 0; --i) {
    const TBlockUrl &url = Links->GetLink(i)->Url;
    // Links without a query may carry the address in the file name.
    const TBlock text = IsNotEmptyBlock(url.Query) ? url.Query : url.FileName;
    if (BlockContainStr(text, disguises.Plain)) return 1;
    if (ContainsWild(text, disguises.First)) return 2;
    if (ContainsWild(text, disguises.Second)) return 3;
    if (ContainsWild(url.Url, disguises.Reversed)) return 7;
    // The link repeats the local part of the message identifier and points to the host after its
    // "@".
    if (idUser.Len == 22 && BlockCompare(url.Domain, idHost) && BlockContain(url.Url, idUser)) return 8;
  }
  const TImgList &images = getImgList();
  for (int32_t i = images.Count() - 1; i >= 0; --i) {
    TBlock rest = images.GetImg(i)->Url.FileName, name;
    BlockBeforeChar(rest, name, '.');
    // A long image name that is also part of the identifier and of the boundary ties the picture
    // to this one message.
    if (name.Len >= 20 && BlockContain(MessageIdBlock, name) && BlockContain(Boundary, name)) return 4;
  }
  for (int32_t i = Links->Count() - 1; i >= 0; --i)
    if (LinkTracksRecipient(Links->GetLink(i)->Url, address)) return 5;
  for (int32_t i = images.Count() - 1; i >= 0; --i)
    if (LinkTracksRecipient(images.GetImg(i)->Url, address)) return 5;
  // The last two forms are looked for only in messages without HTML and with at most three links.
  if (HasHtml || RecipientBase64.empty() || Links->Count() >= 4) return 0;
  TBlock domain = address, user;
  BlockBeforeChar(domain, user, '@');
  const std::string dashed = user.Str() + "--" + domain.Str();
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TBlock url = Links->GetLink(i)->Url.Url;
    if (BlockContainStr(url, RecipientBase64) || BlockContainStr(url, dashed)) return 6;
  }
  return 0;
}

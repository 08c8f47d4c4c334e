// Does the header look like one that a mail program wrote for a person?
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/CapitalWord.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/words/FilterUtil.h"
#include <algorithm>

namespace {

/// The alphabet in which one mailing program writes the recipient into the header, and its filler.
const std::string &PptAlphabet() {
  // The filler '`' and the 63 characters from '!' to '_' make 64, as many as Base64 needs.
  // CheckPpt takes the filler from the front, so the order matters. Built once, at the first call.
  static const std::string alphabet = [] {
    std::string text = "`";
    for (char c = '!'; c <= '_'; ++c) text += c;
    return text;
  }();
  return alphabet;
}

} // namespace

/// Whoever writes to a person by name usually means him.
void TlsMsg::CheckRecipientNames() {
  // One recipient is enough. A name equal to the sender's doesn't count, since it tells nothing
  // about knowing the recipient. The score is negative and speaks for the message.
  const bool named = std::any_of(Recipients.begin(), Recipients.end(), [&](const TMailBox &box) {
    return box.Scheme > 0 && IsNotEmptyBlock(box.Name) && !BlockCompare(box.Name, FromBox.Name);
  });
  AddScoreIf(named, -100, "@!Recipients");
}

/// The signature ends with letters for types and programs, of which the first few count.
void TlsMsg::LookUpHeader(int32_t typeLetters) {
  TBlock signature = HeaderAdn;
  const int32_t at = BlockLastCharPos(signature, '@');
  // Keeps the '@' and `typeLetters` characters after it: with '@' at place 10 and 6 letters, 17
  // characters stay. The minimum leaves a shorter signature as it is, and one without '@' is
  // looked up whole.
  if (at >= 0) signature.Len = std::min(signature.Len, at + 1 + typeLetters);
  const TLsLine *line = Dico ? Dico->HashFind("SpamHdr", signature) : nullptr;
  // The cause names the line by its place in the section, counted from 1.
  if (line) AddLine(line, "Hdr " + std::to_string(Dico->LineIndexInSection("SpamHdr", line) + 1));
}

// The same lookup as in CheckHeader but with one letter less, so entries of "SpamHdr" may end
// after six or after seven letters.
void TlsMsg::CheckHdr() { LookUpHeader(6); }

void TlsMsg::CheckHeader() {
  LookUpHeader(7);
  AddScoreIf(Mime.Has(bpBadStructure), 50, "Header error");
  ScoreHeaderSection("SpamHeaderField");
  CheckPpt();
}

void TlsMsg::CheckPpt() {
  TBlock value;
  // Without the field there is nothing to judge. With it the message scores in either case, and
  // the comparison below only decides how much.
  if (!ReadHeaderField("x-ppt", value)) return;
  const TBlock address = RecipientBox.Address;
  const std::string &alphabet = PptAlphabet();
  std::string encoded;
  StrBase64(address, false, alphabet, alphabet.front(), encoded);
  // The length of the address, modulo 64, picks the character in front: 20 characters give
  // alphabet[20], which is '4', and 64 characters give the filler again.
  const std::string expected = alphabet[static_cast<size_t>(address.Len) % alphabet.size()] + encoded;
  if (BlockCompareStr(value, expected)) SpamState.AddScore(200, "$Hixppt");
  else SpamState.AddScore(90, "Loxppt");
}

void TlsMsg::CheckFrom() {
  AddScoreIf(IsEmptyBlock(FromBlock), 49, "missing FROM field");
  CheckAddressSections("black");
  if (const TLsLine *line = Dico ? Dico->HashFind("BlackAlias", FromBox.Name) : nullptr)
    AddLine(line, "Alias:" + Dico->GetLineText(*line, false));
  MatchSectionScore("SenderWords", NameWords, 0, false, "=@%s");
  constexpr int32_t addressWords = 65;
  TBlockList words;
  SetRegexFields(addressWords, TBlock(), &words);
  MatchSectionScore("AddrWords", words, 0, false, "=@%s");
  AddScoreIf(HasForgedName(), 300, "$FE3");
}

/// "John Miller" <JohnathanSmith@...>: names put together from lists.
bool TlsMsg::HasForgedName() {
  // Compiled once and shared, while each call runs it through a matcher of its own. Groups 3 and 4
  // are the two displayed names, 5 and 6 the two halves of the address. New brackets would shift
  // these numbers, which the code below uses.
  static const TRegExpr::TProgram pattern =
      TRegExpr::Compile("^( )*\"?(Dr\\. )?([A-Z][a-z]+) ([A-Z][a-z]+)\"? ?<([A-Z][a-z]+)([A-Z][a-z]+)@");
  TRegExpr name(pattern);
  if (!Dico || !name.ExecInPlace(FromBlock)) return false;
  const auto isName = [&](std::string_view text) { return Dico->HashFind("EmailNames", text) != nullptr; };
  if (!isName(name.Match(3)) || !isName(name.Match(4)) || !isName(name.Match(6))) return false;
  const std::string_view first = name.Match(5);
  // Looks for the longest listed name at the start of the first half by dropping letters from its
  // end. If "John" is the longest one in "Johnathan", 4 + 2 <= 9 holds and the name counts as put
  // together. If "Johnathan" is listed itself, no two letters are left over and it passes.
  size_t known = first.size();
  while (known > 0 && !isName(first.substr(0, known))) --known;
  return known > 0 && known + 2 <= first.size() && !first.ends_with("and");
}

void TlsMsg::CheckAddressSections(const std::string &kind) {
  CheckRuleSection(kind + "EmailRegex", false);
  if (!Dico) return;
  // The four fields often hold the same address, so they are gathered without repeats before the
  // list lookups. The ReplyTo and Alias sections are asked about a single field each.
  TBlockList addresses;
  for (const TMailBox *box : {&FromBox, &ReplyToBox, &ReturnPathBox, &SenderBox})
    addresses.AddUniqueBlock(box->Address, false, true);
  AddLine(Dico->HashFindList(kind + "EmailAddr", addresses, addresses.Count(), false), "RTA");
  const auto add = [&](const TLsLine *line, std::string_view what) {
    if (line) AddLine(line, kind + std::string(what) + Dico->GetLineText(*line, false));
  };
  add(Dico->HashFindList(kind + "EmailDomain", addresses, addresses.Count(), true), " email domain:");
  add(Dico->HashFind(kind + "ReplyTo", ReplyToBox.Address), " ReplyTo:");
  AddLine(Dico->HashFind(kind + "Alias", FromBox.Name), kind + " Alias");
}

void TlsMsg::CheckTo() {
  AddScoreIf(IsEmptyBlock(ToBlock), 30, "mising TO field");
  AddScoreIf(IsSortedRecipientList(Recipients, FromBox), 90, "$Sorted recips");
}

void TlsMsg::CheckSubject() {
  // A bare "re:" counts as empty only if the body is empty too. The return spares such a subject
  // the searches below.
  if (IsEmptyBlock(Subject) || (MsgContext.EmptyBody && BlockCompareStr(Subject, "re:"))) {
    SpamState.AddScore(10, "Empty subject");
    return;
  }
  ScanSectionAll("BlackSubject", Subject, "suspect subject");
  AddScoreIf(HasHotSubject(), 200, "$Hot subject");
}

/// "VxIyAzGeRdA": the capitals spell a word.
bool TlsMsg::HasHotSubject() {
  // A cheap test first: the subject is cut into words only if SubjectAdn has six 'r' or six 'a' in
  // a row.
  if (!Dico || (!BlockContainStr(SubjectAdn, "rrrrrr") && !BlockContainStr(SubjectAdn, "aaaaaa"))) return false;
  TBlock rest = Subject, word;
  while (IsNotEmptyBlock(rest)) {
    // Skips to the next letter, then moves the run of letters from `rest` into `word`, so each
    // round shortens `rest` and the loop ends. Other characters at the end give an empty word,
    // which the count of capitals rejects.
    BlockLeftTrimBitClear(rest, cbLower | cbUpper);
    BlockBeforeBitClear(rest, cbLower | cbUpper, word);
    // A word needs five capitals and at least one small letter, so one written wholly in capitals
    // is passed over. "VxIyAzGeRdA" has six capitals among five small letters and goes on to the
    // dictionary.
    if (BlockIsCapital(word) || BlockBitCount(word, cbUpper) < 5 || BlockBitCount(word, cbLower) == 0) continue;
    if (Dico->MatchWordLines("HardWords", CapitalsOf(word))) return true;
  }
  return false;
}

void TlsMsg::CheckRandom() {
  constexpr int32_t mostCharacters = 45;
  int32_t length = 0;
  const int32_t count = CountRandomWords(LastLine, length);
  // Two points for each character, up to 45 of them: a length of 30 gives 60, and from 45 on it
  // stays at 90. The cause tells the number of strings, which doesn't change the score.
  if (count > 0 && !Holds("No-Randomstring"))
    SpamState.AddScore(2 * std::min(length, mostCharacters), "$" + std::to_string(count) + "xRandom(s) string(s)");
}

/// An address that looks made up and that the text doesn't tell.
void TlsMsg::CheckMailSpring() {
  // The cheap judgement of the address comes first. Only an address that isn't ordinary is
  // searched for in both texts, and finding it in either one clears the message.
  if (AddressNameKind(FromBox.Whole, FromBox.Address, FromBox.Name, FromBox.Adn) == TAddressKind::Ordinary) return;
  AddScoreIf(!BlockContain(HtmlText, FromBox.Address) && !BlockContain(PlainText, FromBox.Address), 90, "$Mail Spring");
}

void TlsMsg::CheckHeaderRegex() { CheckRuleSection("=HeaderRegex", !NoEarlyLimits); }

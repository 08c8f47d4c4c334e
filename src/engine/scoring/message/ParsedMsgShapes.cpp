// Signatures of single values and of the header.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/message/ParsedMsg.h"
#include "engine/scoring/reading/EmailShape.h"
#include "engine/scoring/reading/TextShape.h"
#include "engine/scoring/words/FilterUtil.h"

namespace {

/// How the shape of a variable's value is taken.
struct TShapeRule {
  // The number that GetAdnFromBlock is called with, and by which rules ask for the value in
  // SetRegexFields.
  int32_t Variable;
  std::string_view Words;
  uint8_t Options;
  bool NearDate; // tell times near the message's date
};
// A variable needs a row here unless the switch in GetAdnFromBlock finishes it. With neither, its
// signature is empty.
constexpr TShapeRule ShapeRules[] = {
    {41, "javamail,qmail,root,squirrel", soRepeat, false},
    {42, "", soRepeat | soSplit, true},
    {43, "nextpart,boundary", soRepeat | soSplit, false},
    {46, "", soUrls | soNoSpaces | soEmails, false},
    {52, "", soRepeat | soSplit, true},
    {75, "www,com,net,org,info,biz", soRepeat, false},
    {76, "gif,jpg,jpeg,png,pdf", soRepeat | soSplit, false},
    {80, "RE,TR,FW,WG", soRepeat | soSplit, false},
    {86, "localhost", soIps, false},
    {88, "", soIps, false},
    {90, "SMTP,ESMTP,LMTP,ASMTP,XSMTP,HTTP,HTTPS,SMTPSVC,QMQP,NNFMP,LMTPA,LOCAL,Microsoft", 0, false},
};

// Changes the length only and never makes a block longer.
void CutTo(TBlock &text, int32_t length) { text.Len = std::min(text.Len, length); }

/// The bytes as hexadecimal digits, with "-" where the fields of a Thread-Index end.
std::string ThreadShape(TBlock index) {
  constexpr char digits[] = "0123456789ABCDEF";
  // Lengths in bytes, not in digits. Dashes come after bytes 8, 16 and 22 and then after each
  // further 5, at 27, 32 and so on. An index of 22 bytes gives 44 digits and 3 dashes.
  constexpr size_t timeEnd = 8, idEnd = 16, firstLength = 22, answerLength = 5;
  std::string bytes, adn;
  BlockUnBase64Str(index, bytes);
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Where char is signed, a byte above 0x7F would be negative, and byte >> 4 would point before
    // the table of digits.
    const auto byte = static_cast<uint8_t>(bytes[i]);
    adn += digits[byte >> 4];
    adn += digits[byte & 15];
    const size_t count = i + 1;
    const bool endsAnswer = count >= firstLength && (count - firstLength) % answerLength == 0;
    if (count == timeEnd || count == idEnd || endsAnswer) adn += '-';
  }
  return adn;
}

/// The text without what some mail programs write behind the end of the body.
TBlock BeforeBodyEnd(TBlock tags) {
  const int32_t end = BlockStrPos(tags, "/BO");
  if (end >= 0) tags.Len = end;
  return tags;
}

} // namespace

// Some cases finish the signature and return. The others only prepare the block and leave the
// shape to its row in ShapeRules. The block comes by value, so cutting it doesn't shorten the
// caller's.
void TParsedMsg::GetAdnFromBlock(int32_t id, TBlock block, std::string &adn) {
  // An id that nothing below knows gives an empty text and not the signature of an earlier call.
  adn.clear();
  TBlockList userNames;
  switch (id) {
  case 14: return GetEmailRegex(block, Dico, adn);
  case 36:
  case 38:
  case 40: adn = GetReceivedAdn(block, false); return;
  case 44:
    block = BeforeBodyEnd(block);
    // Without a dictionary the tags themselves, up to the end of the body, are the signature.
    adn = Dico ? Dico->ReplaceRegexMacro("AdnHtmlMacros", block, "/", "") : block.Str();
    return;
  case 45:
    CutTo(block, 50);
    adn = block.Str();
    return;
  case 50: adn = ThreadShape(block); return;
  case 41:
    BlockBeforeLastChar(block, '@', false, block);
    BlockTrim(block);
    break;
  // Bounds the work for a long text; what follows the first 2048 bytes has no part in the
  // signature.
  case 46: CutTo(block, 2'048); break;
  case 76:
    TBlock user;
    // The user name of the recipient may stand in a file name, so the shape is told about it.
    // RecipientBox has to be set before, and a name without a letter or digit is left out.
    BlockBeforeLastChar(RecipientBox.Address, '@', false, user);
    if (BlockBitCount(user, cbLower | cbUpper | cbDigit) > 0) userNames.AddBlock(user, false, false);
    break;
  }
  for (const TShapeRule &rule : ShapeRules)
    if (rule.Variable == id)
      AdnFromBlock(block, rule.Words, rule.Options, rule.NearDate ? &MsgDate : nullptr,
                   userNames.Count() > 0 ? &userNames : nullptr, adn);
}

// ---- the header ----

/// The letter that "HdrFieldNames" gives the field of a header line, 0 for none.
char TParsedMsg::FieldLetter(TBlock line) const {
  const int32_t colon = BlockChrPos(line, ':');
  // A colon at position 0 means a line without a field name.
  if (!Dico || colon <= 0) return 0;
  const TBlock name(line.Ptr, colon + 1);
  for (const TLsLine &known : Dico->Lines("HdrFieldNames")) {
    const TBlock text = Dico->LineStringBlock(&known);
    // An entry is the name, a colon and the letter. In "Subject: Hi" the colon is at 7 and the
    // name with it is 8 bytes long, so the entry "Subject:S" gives its byte 8, the S. The length
    // test makes sure that this byte exists.
    if (text.Len > name.Len && text.Ptr[colon] == ':' && BlockBegin(text, name)) return text.Ptr[name.Len];
  }
  return 0;
}

/// The letters of the fields in their order. Those above the newest part of the message itself are those of servers.
std::string TParsedMsg::HeaderFieldLetters() {
  std::string letters;
  bool seenCore = false;
  TBlock firstSubject;
  for (const TBlock line : Mime.Fields) {
    const char letter = BlockBeginByStr(line, "x-spam") ? '\0' : FieldLetter(line);
    switch (letter) {
    case 'R':
      // Until S, T, D or F was seen, the letters so far belong to servers. X, R, D, I, S gives
      // "DIS", because R throws the X away. Later an R is merely skipped.
      if (!seenCore) letters.clear();
      continue;
    case '\0':
    case 'A':
    case 'C':
    case 'u': continue;
    case 'S':
      seenCore = true;
      // The same subject twice counts once.
      if (IsEmptyBlock(firstSubject)) firstSubject = line;
      else if (letters.find('S') != std::string::npos && BlockCompare(firstSubject, line)) continue;
      break;
    case 'T':
      seenCore = true;
      // Such a line marks the start of the message's own part but gets no letter. ToBlock must
      // have been read before.
      if (BlockContainStr(ToBlock, "undisclosed-recipients")) continue;
      break;
    case 'D':
    case 'F': seenCore = true; break;
    default: break;
    }
    letters += letter;
  }
  return letters;
}

namespace {

/// Takes off what the server that added the Message-ID wrote with it.
void RemoveServerFields(std::string &letters) {
  // Erases count letters that stand in front of the last ones, whose number is before. For "FTIDS"
  // dropLast(1, 2) starts at 5 - 1 - 2 = 2 and leaves "FTS".
  const auto dropLast = [&](size_t before, size_t count) { letters.erase(letters.size() - before - count, count); };
  // The first test that fits ends the chain, so the S behind the pair is looked for before shorter
  // endings. Each test also proves that there are enough letters to erase.
  if (letters.ends_with("IDS") || letters.ends_with("DIS")) dropLast(1, 2);
  else if (letters.starts_with("DI") || letters.starts_with("ID")) letters.erase(0, 2);
  else if (letters.ends_with("ID") || letters.ends_with("DI")) dropLast(0, 2);
  else if (letters.starts_with("I")) letters.erase(0, 1);
  else if (letters.ends_with("I")) dropLast(0, 1);
  else if (letters.ends_with("IS")) dropLast(1, 1);
}

/// Of an identifier that no line of the dictionary knows: does its clock agree with the date?
char ClockLetter(bool isOle, bool isWrong) { return !isOle ? '?' : isWrong ? '!' : '='; }

} // namespace

char TParsedMsg::NamedLetter(std::string_view section, TBlock value, char unknown) const {
  TBlock key;
  if (IsEmptyBlock(value)) return '0';
  // Several lines may fit, and the first one decides. Its key may be longer, but one byte is
  // taken, so that each value fills one place in the signature.
  return Dico && Dico->MatchFirstNamedLine(section, value, key) && IsNotEmptyBlock(key) ? *key.Ptr : unknown;
}

void TParsedMsg::BuildHeaderAdn() {
  HeaderAdn = HeaderFieldLetters();
  if (IdFromMta) RemoveServerFields(HeaderAdn);
  // Without a dictionary FieldLetter finds no letter either, so HeaderAdn stays empty.
  if (!Dico) return;
  const char idUnknown = ClockLetter(MsgIdInfo.IsOle, MsgIdInfo.Flags != 0);
  const char boundUnknown = ClockLetter(BoundInfo.IsOle, BoundInfo.Bad);
  // Behind the "@" come six letters in fixed places: type, encoding, identifier, boundary, mailer
  // and user agent. Each place is filled whatever is found, which keeps the later ones from
  // moving.
  HeaderAdn += '@';
  HeaderAdn += NamedLetter("HdrAdnContentType", Mime.ContentTypeValue);
  HeaderAdn += NamedLetter("HdrAdnEncoding", Mime.EncodingValue);
  // An identifier that a server added says nothing about the sender's program, so it looks like a
  // missing one.
  HeaderAdn += IdFromMta ? '0' : NamedLetter("HdrAdnId", MsgIdAdn, idUnknown);
  HeaderAdn += IsEmptyBlock(Boundary) ? '0' : NamedLetter("HdrAdnBound", BoundAdn, boundUnknown);
  HeaderAdn += NamedLetter("HdrAdnMailer", MailerBlock);
  HeaderAdn += NamedLetter("HdrAdnUserAgent", UserAgentBlock);
}

// Appends a seventh letter behind the "@". It has to run after BuildHeaderAdn, which sets
// HeaderAdn anew, and once, as each call adds a letter.
void TParsedMsg::AddCharsetToHdr() {
  if (!Dico) return;
  // The first charset that exists decides, the header's own before those of the body, the subject
  // and the sender. BodyCharset may be null.
  const TCharset *const charsets[] = {&Mime.Charset, BodyCharset, &SubjectCharset, &FromCharset};
  for (const TCharset *charset : charsets)
    if (charset && charset->Exists()) {
      HeaderAdn += NamedLetter("HdrCharset", charset->Name);
      return;
    }
  HeaderAdn += '0';
}

std::string TParsedMsg::GetTabAdn() {
  std::string letters;
  for (const TBlock line : Mime.Fields) {
    const int32_t colon = BlockChrPos(line, ':');
    // The length test comes before the byte behind the colon is read, since "Subject:" may end
    // there. Only fields with a tab right behind the colon give their letter.
    if (colon < 0 || colon + 1 >= line.Len || line.Ptr[colon + 1] != '\t') continue;
    if (const char letter = FieldLetter(line)) letters += letter;
  }
  return letters;
}

// ---- the recipients ----

void TParsedMsg::BuildRecipAdn() {
  FromScheme = CheckCommonEmail(FromBox.Address) ? 1 : CheckEmailScheme(FromBox.Address, FromBox.Name);
  std::string signature;
  ParseEmailAddressesWithAdn(ToBlock, Recipients, Dico, signature);
  // The whole reads sender=to#cc/letters, and the "#" with its part is missing when there is no
  // Cc.
  RecipAdn = FromBox.Adn + "=" + signature;
  if (IsNotEmptyBlock(CcBlock)) {
    ParseEmailAddressesWithAdn(CcBlock, Recipients, Dico, signature);
    RecipAdn += "#" + signature;
  }
  // Comes last, because the letters depend on FromScheme and on the recipients read above.
  RecipAdn += "/" + RecipientLetters();
}

std::string TParsedMsg::RecipientLetters() const {
  // front() needs a recipient, so this may be called only after the number of recipients was
  // tested.
  const auto sameHost = [this](const TMailBox &box) { return BlockCompare(box.Host, Recipients.front().Host); };
  const auto hasScheme = [](const TMailBox &box) { return box.Scheme > 0; };
  const TMailBox &reply = ReplyToBox;
  const bool sameAddress = BlockCompare(reply.Address, FromBox.Address);
  std::string letters;
  if (!Recipients.empty() && BlockCompare(Recipients.front().Address, FromBox.Address)) letters += 'F';
  if (Recipients.size() > 1 && !BlockCompare(Recipients.front().Host, FromBox.Host) &&
      std::all_of(Recipients.begin(), Recipients.end(), sameHost))
    letters += 'D';
  // Here the name of the sender goes with another address for answers. 'U' below is the reverse,
  // one address under two different names.
  if (IsNotEmptyBlock(reply.Name) && BlockCompare(reply.Name, FromBox.Name) && !sameAddress) letters += 'R';
  if (IsNotEmptyBlock(reply.Name) && IsNotEmptyBlock(FromBox.Name) && !BlockCompare(reply.Name, FromBox.Name) &&
      sameAddress)
    letters += 'U';
  if (FromScheme > 0) letters += 'E';
  if (Recipients.size() > 1 && std::any_of(Recipients.begin() + 1, Recipients.end(), hasScheme)) letters += 'S';
  return letters;
}

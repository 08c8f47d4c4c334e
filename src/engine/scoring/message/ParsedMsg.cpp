/*
 * Takes in a message, resets the state of the one before, looks up header lines and cuts spam tags
 * from the subject. Both load methods clear everything first, then TakeMessage copies the bytes
 * into MsgStream, against which the header's position is measured later. The field readers go
 * through Mime.Fields, count their finds in HeaderHits and leave an empty block when a field is
 * absent.
 */
#include "engine/scoring/message/ParsedMsg.h"
#include "base/Errors.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/Md5.h"
#include "engine/scoring/mime/DecodeCharset.h"
#include <fstream>

namespace {

constexpr int32_t LinkDomainRecord = sizeof(TMD5Digest);

/// The length of a line's "name:", 0 when it is another field.
int32_t FieldNameLength(TBlock line, std::string_view name) {
  const auto length = static_cast<int32_t>(name.size());
  // The strict length test keeps the look at the colon inside the line. "Subject: Hi" with the
  // name "Subject" gives 8. A line that ends at its colon is still found, with an empty value.
  return line.Len > length && line.Ptr[length] == ':' && BlockBeginByStr(line, name) ? length + 1 : 0;
}

/// Makes a header line its value, if it has that name.
bool TakeValue(TBlock line, std::string_view name, TBlock &value) {
  const int32_t length = FieldNameLength(line, name);
  if (length == 0) return false;
  OffsetBlock(line, length);
  BlockUnquote(line);
  value = line;
  return true;
}

} // namespace

TParsedMsg::TParsedMsg(TLsDico *dico, TMimeProfile profile)
    : Mime(profile), HtmlContext(profile), TextContext(profile), Dico(dico), rules_(*this, Dico, SpamState) {
  Clear();
}

// HeaderOnly and Dico are left alone, so they hold for the next message too.
void TParsedMsg::Clear() {
  Mime.Clear();
  MsgStream.clear();
  InfoText1.clear();
  InfoText2.clear();
  InfoBox = {};
  ClearHeader();
  static_cast<TBodyFindings &>(*this) = {};
  HtmlContext.Clear();
  TextContext.Clear();
  MsgContext.Clear();
  LinkDomains.Clear();
  LinkDomains.SetRecSize(LinkDomainRecord);
  CidTable.Clear();
  FileName.clear();
  Truncated = HeaderParsed = BodyParsed = false;
  SpamState.Clear();
  VirusState.Clear();
  charset_.Clear();
  cutSeparator_ = 0;
  keptStrings_.clear();
  viruses_.clear();
  virusesKnown_ = false;
}

void TParsedMsg::ClearHeader() {
  static_cast<THeaderFindings &>(*this) = {};
  EmailList.Clear();
  HeaderHits = 0;
  MsgContext.ReceivedCount = 0;
  ForgetRuleValues();
}

// Must follow the load, since Clear empties these texts. A null pointer counts as an empty text.
void TParsedMsg::SetInfoTexts(const char *text1, const char *text2) {
  InfoText1 = text1 ? text1 : "";
  InfoText2 = text2 ? text2 : "";
  InfoBox.Address = InfoText1;
  InfoBox.Name = InfoText2;
}

// ---- loading ----

void TParsedMsg::LoadFromBlock(TBlock message, bool parse) {
  Clear();
  TakeMessage(message, parse);
}

bool TParsedMsg::LoadFromFile(const std::string &fileName, bool parse) {
  Clear();
  // One byte more than the limit is read, so that TakeMessage can tell a file that is too long
  // from one that just fits.
  std::string start(MaxMsgSize + 1, '\0');
  std::ifstream file(fileName, std::ios::binary);
  file.read(start.data(), static_cast<std::streamsize>(start.size()));
  start.resize(static_cast<size_t>(file.gcount()));
  const bool done = file.is_open() && !file.bad();
  TakeMessage(done ? TBlock(start) : TBlock(), parse);
  if (done) FileName = fileName;
  return done;
}

void TParsedMsg::TakeMessage(TBlock message, bool parse) {
  // The cut comes before the size test, so a long body that is cut off here does not make the
  // message Truncated.
  if (HeaderOnly) CutToHeader(message);
  Truncated = message.Len > MaxMsgSize;
  MsgStream = message.View().substr(0, MaxMsgSize);
  if (parse) Parse();
}

void TParsedMsg::CutToHeader(TBlock &message) {
  for (const std::string_view separator : {"\n\r\n", "\n\n"}) {
    const size_t at = message.View().find(separator);
    if (at == std::string_view::npos) continue;
    // The newline that ends the last header line goes too. Of "A: b\r\n\r\nbody" 5 bytes stay and
    // cutSeparator_ is 3, which GetHeaderLength adds up to 8.
    message.Len = static_cast<int32_t>(at);
    cutSeparator_ = static_cast<int32_t>(separator.size());
    return;
  }
}

void TParsedMsg::LoadOutlookData(TBlock header) {
  if (IsEmptyBlock(header) || !Mime.Has(bpParsed)) return;
  TBlock own = TBlockPart::TrimPart(Keep(header.Str())); // reading it unfolds its lines
  int32_t broken = 0;
  Mime.Fields.Clear();
  const int32_t length = BlockParseHeader(own, Mime.Fields, true, broken);
  Mime.Header = TBlock(own.Ptr, length);
  if (broken) Mime.Flags |= bpBadStructure;
  ClearHeader();
  // Without this the new fields would count as already parsed.
  HeaderParsed = false;
  ParseHeader();
}

void TParsedMsg::Parse(TLsDico *dico) {
  if (dico) Dico = dico;
  ParseHeader();
  ParseBody();
}

int32_t TParsedMsg::GetHeaderLength() {
  ParseHeader();
  // Where only the header was kept, the empty line behind it is gone.
  if (cutSeparator_ > 0 && IsEmptyBlock(Mime.Body)) return static_cast<int32_t>(MsgStream.size()) + cutSeparator_;
  const auto place = Mime.Header.Ptr - MsgStream.data(); // blanks may stand in front of it
  // With 2 bytes in front, a header of 300 gives 302. A header set by LoadOutlookData lies outside
  // MsgStream, so only its own length counts.
  const bool isOwn = place >= 0 && place < static_cast<std::ptrdiff_t>(MsgStream.size());
  return Mime.Header.Len + (isOwn ? static_cast<int32_t>(place) : 0);
}

void TParsedMsg::AddToStrings(std::string text, TBlock &block) { block = keptStrings_.emplace_back(std::move(text)); }

// ---- header fields ----

bool TParsedMsg::ReadHeaderField(std::string_view name, TBlock &value) {
  value = TBlock();
  for (const TBlock line : Mime.Fields)
    if (TakeValue(line, name, value)) return ++HeaderHits, true;
  return false;
}

bool TParsedMsg::ReadLastHeaderField(std::string_view name, TBlock &value) {
  value = TBlock();
  // Goes from the end, so the last of several equal fields wins.
  for (int32_t i = Mime.Fields.Count() - 1; i >= 0; --i)
    if (TakeValue(Mime.Fields[i], name, value)) return ++HeaderHits, true;
  return false;
}

bool TParsedMsg::ReadHeaderFields(std::string_view name, TBlockList &values) {
  values.Clear();
  TBlock value;
  for (const TBlock line : Mime.Fields) {
    if (!TakeValue(line, name, value)) continue;
    values.AddBlock(value, true, false);
    ++HeaderHits;
  }
  return values.Count() > 0;
}

void TParsedMsg::GetHeaderFieldParam(std::string_view name, std::string_view param, TBlock &value) {
  value = TBlock();
  TBlock rest, item;
  ReadHeaderField(name, rest);
  while (IsNotEmptyBlock(rest)) {
    // Parameters stand between semicolons, as in "multipart/mixed; boundary=x"; the first item
    // with the name wins.
    BlockQuotedSplit(rest, ';', item);
    if (!BlockToken(item, param, '=')) continue;
    value = item;
    return;
  }
}

void TParsedMsg::ReadMimeField(std::string_view name, TBlock &value, std::string &text) {
  ReadMimeFieldWithCharset(name, value, charset_, text);
  charset_.Clear();
}

void TParsedMsg::ReadMimeFieldWithCharset(std::string_view name, TBlock &value, TCharset &charset, std::string &text) {
  ReadHeaderField(name, value);
  DecodeInlineCharset(value, charset, text);
  // The value is now a view of text, so text must outlive it and stay unchanged.
  value = text;
}

// ---- the subject ----

bool TParsedMsg::ReadUntaggedSubject(TBlock &value, TBlock tag) {
  constexpr int32_t savedLength = 256; // the most that the engine saves
  TBlock saved;
  ReadHeaderField("X-SPAM-SUBJECT", saved);
  // The result tells whether there is a subject, not whether a tag was cut.
  if (!ReadHeaderField("subject", value)) return false;
  // Anybody can write such a field: it says only where the tag ends.
  const size_t at = saved.Len < savedLength && BlockEndBy(value, saved) ? static_cast<size_t>(value.Len - saved.Len)
                                                                        : value.View().find(saved.View());
  // The end of the subject is tried first because the saved text may occur in the tag too: for
  // "[SPAM] SPAM" with "SPAM" saved, the place is 11 - 4 = 7, where a search would stop at 1.
  if (IsEmptyBlock(saved) || at == std::string_view::npos) return true;
  TBlock before(value.Ptr, static_cast<int32_t>(at));
  BlockTrim(before);
  BlockTrim(tag);
  const bool isTag = IsNotEmptyBlock(tag) && BlockCompare(before, tag);
  // Without the given tag, all that stands in front must be tags that CleanSubjectTag knows.
  // "[SPAM]" leaves nothing, but "Re: [SPAM]" leaves text, and then the subject stays as it is.
  if (!isTag) CleanSubjectTag(before);
  // The saved text must reach the end of the subject, unless it is so long that it may have been
  // shortened.
  const bool isWhole = value.Len == static_cast<int32_t>(at) + saved.Len || saved.Len >= savedLength;
  if (isWhole && (isTag || IsEmptyBlock(BlockTrim(before)))) OffsetBlock(value, static_cast<int32_t>(at));
  return true;
}

void TParsedMsg::ReadSubjectField(TBlock &value, std::string &text) {
  ReadUntaggedSubject(value, {});
  DecodeInlineCharset(value, SubjectCharset, text);
  value = text;
  // Tags inside encoded words show only after decoding, so they need this second pass.
  CleanSubjectTag(value);
  GetAdnFromBlock(80, value, SubjectAdn);
}

bool TParsedMsg::IsSubjectTag(TBlock tag) {
  for (const std::string_view word : {"spam", "virus", "bulk", "infecte", "scanned", "indesirable"})
    if (BlockContainStr(tag, word)) return true;
  // Three or more stars alone are a tag as well; "**" is not.
  return tag.Len > 2 && tag.View().find_first_not_of('*') == std::string_view::npos;
}

namespace {

/// What stands between a tag and the subject.
void CutTagEnd(TBlock &subject) {
  // "[SPAM] - Hello" arrives here as " - Hello" and leaves as "Hello". At most one blank goes on
  // each side of the marks.
  if (BlockBeginByStr(subject, " ")) OffsetBlock(subject, 1);
  if (BlockBeginByStr(subject, ":-((")) OffsetBlock(subject, 5);
  if (BlockLeftTrimChars(subject, "-:!*") && BlockBeginByStr(subject, " ")) OffsetBlock(subject, 1);
}

/// "Spam: " or "[SPAM-Filter]" as the first word.
bool CutTagWord(TBlock &subject) {
  TBlock rest = subject, word;
  BlockFirstWord(rest, word);
  if (!BlockContainStr(word, "Spam")) return false;
  if (BlockBeginByStr(rest, " ")) OffsetBlock(rest, 1);
  BlockLeftTrimChars(rest, "-:!*");
  if (BlockBeginByStr(rest, " ")) OffsetBlock(rest, 1);
  subject = rest;
  return true;
}

} // namespace

bool TParsedMsg::CheckEnclosedTag(TBlock &subject, char open, char close) {
  if (IsEmptyBlock(subject) || *subject.Ptr != open) return false;
  TBlock rest = subject, tag;
  // With equal marks the whole run is skipped: "***SPAM*** Hello" becomes "SPAM*** Hello", the tag
  // is "SPAM", and the stars behind it are cut further down.
  if (open == close) BlockLeftTrimChars(rest, std::string_view(&open, 1));
  else OffsetBlock(rest, 1);
  if (BlockChrPos(rest, close) < 0) return false;
  BlockBeforeChar(rest, tag, close);
  if (!IsSubjectTag(tag)) return false;
  if (open == close) BlockLeftTrimChars(rest, std::string_view(&close, 1));
  CutTagEnd(rest);
  subject = rest;
  return true;
}

void TParsedMsg::CleanSubjectTag(TBlock &subject) {
  // Tags can follow each other, as in "[SPAM] Spam: Hello". A find shortens the subject, so the
  // loop ends. When nothing is found, leading blanks stay as well.
  for (bool found = true; found;) {
    TBlock rest = subject;
    BlockLeftTrim(rest);
    found = CheckEnclosedTag(rest, '[', ']') || CheckEnclosedTag(rest, '(', ')') || CheckEnclosedTag(rest, '{', '}') ||
            CheckEnclosedTag(rest, '*', '*');
    if (!found && BlockBeginByStr(rest, ":-((")) {
      OffsetBlock(rest, 4);
      if (BlockBeginByStr(rest, " ")) OffsetBlock(rest, 1);
      found = true;
    }
    // Tried last because it takes a single word, where the enclosed forms remove all of a tag like
    // "[SPAM 5.1]".
    if (!found) found = CutTagWord(rest);
    if (found) subject = rest;
  }
}

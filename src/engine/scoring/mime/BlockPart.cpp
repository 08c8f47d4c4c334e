/*
 * Reads one part of a message: its header, parameters, names, kind and decoded content. ParseBlock
 * runs ParseHeader and then Parse, which for a multipart goes on through ParseMultiPart,
 * SplitParts and AddSubPart to the ParseBlock of a part inside, down to MaxDepth. Parts with
 * content of their own end up in Msg->Parts, while multiparts go back to the pool of Msg.
 * DecodeContent works on demand and keeps its result.
 */
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "engine/scoring/mime/ContinuedParam.h"
#include "engine/scoring/mime/DecodeCharset.h"
#include <algorithm>

namespace {

/// Multiparts nested deeper than this are read as plain text.
constexpr int MaxDepth = 32;
/// The rules look only at the beginning of a program's data.
constexpr int32_t MaxApplicationText = 1024;

// ParseContentType turns the position plus 1 into a TMediaType, so the order here must follow the
// values of that type.
constexpr std::string_view MediaTypes[] = {"text", "multipart", "image", "application", "message", "audio"};
// Positions become codes here too: "mixed" is 1, and a subtype that isn't listed gets 6, one past
// the last.
constexpr std::string_view MultipartTypes[] = {"mixed", "related", "alternative", "report", "appledouble"};

/// Beginnings of Base64 text.
constexpr std::string_view GifStart = "R0lGOD", JpegStart = "/9j/", PngStart = "iVBORw0KGgoAAAANSUhEUg",
                           PdfStart = "JVBERi0x";
constexpr std::string_view ArchiveStarts[] = {"UEsDBBQA", "UEswMFBL", "UmFyIRoH"}; // ZIP, split ZIP, RAR
/// "LAME3.9", which an MP3 encoder leaves in its files, at the three places that it can have in a group.
constexpr std::string_view EncoderTags[] = {"TEFNRTMuOT", "xBTUUzLjk3", "MQU1FMy45"};

bool IsUuencode(TBlock encoding) {
  constexpr std::string_view names[] = {"x-uuencode", "uuencode", "x-uue", "uue"};
  return std::any_of(std::begin(names), std::end(names),
                     [encoding](std::string_view name) { return BlockCompareStr(encoding, name); });
}

bool BeginsWithArchive(TBlock base64) {
  return std::any_of(std::begin(ArchiveStarts), std::end(ArchiveStarts),
                     [base64](std::string_view start) { return BlockCaseBegin(base64, start); });
}

bool HoldsEncoderTag(TBlock base64) {
  return std::any_of(std::begin(EncoderTags), std::end(EncoderTags),
                     [base64](std::string_view tag) { return base64.View().find(tag) != std::string_view::npos; });
}

} // namespace

// Empties the strings together with the blocks that may point into them, such as Boundary and
// FileNameBlock. Msg and depth_ aren't touched: they are set when the part is made or lent.
void TBlockPart::Clear() {
  Kind = akNone;
  Flags = 0;
  Whole = Header = Body = Content = TBlock();
  Fields.Clear();
  BodyLength = 0;
  ContentTypeValue = DispositionValue = EncodingValue = LocationValue = ContentId = TBlock();
  TypeCode = mtNone;
  NameParam = FileNameParam = MimeType = MultipartSubtype = Disposition = Boundary = TBlock();
  Unicode = false;
  Charset.Clear();
  FileName.clear();
  FileNameBlock = Extension = TBlock();
  Extensions.Clear();
  names_.clear();
  boundary_.clear();
  continuedName_.clear();
  continuedFileName_.clear();
  MultipartCode = mpNone;
  ImageWidth = ImageHeight = 0;
  ImageKind = {};
  ArchiveSummary.clear();
  ArchiveExtensions.Clear();
  Parsed = false;
}

// A line break at the start means an empty header, so the text stays as it is unless a header
// field follows: "\r\nContent-Type: ..." is trimmed, "\r\nHello" is not.
TBlock TBlockPart::TrimPart(TBlock text) {
  if (IsEmptyBlock(text) || (text.Ptr[0] != '\r' && text.Ptr[0] != '\n')) return text;
  TBlock trimmed = text;
  BlockTrim(trimmed);
  return BlockBeginByStr(trimmed, "content-") || BlockBeginByStr(trimmed, "received") ? trimmed : text;
}

void TBlockPart::ParseBlock(TBlock text) {
  ParseHeader(text);
  Parse();
}

void TBlockPart::ParseHeader(TBlock text) {
  Clear();
  Whole = TrimPart(text);
  int32_t broken = 0;
  int32_t length = BlockParseHeader(Whole, Fields, true, broken);
  if (broken) Flags |= bpBadStructure;
  Header = TBlock(Whole.Ptr, length);
  Body = Whole;
  OffsetBlock(Body, length);
  BodyLength = Body.Len;
  ParseHeaderFields();
}

int32_t TBlockPart::HeaderFieldIndex(std::string_view name, TBlock &value) const {
  // Runs from the last field to the first, so of several fields with the same name the last one
  // counts.
  for (int32_t i = Fields.Count() - 1; i >= 0; --i) {
    value = Fields[i];
    if (BlockHeader(name, value)) return i;
  }
  // The loop leaves a field that didn't match in value.
  value = TBlock();
  return -1;
}

TBlock TBlockPart::FindHeaderValue(std::string_view name) const {
  TBlock value;
  HeaderFieldIndex(name, value);
  return value;
}

void TBlockPart::ParseHeaderFields() {
  ContentTypeValue = FindHeaderValue("Content-Type");
  DispositionValue = FindHeaderValue("Content-Disposition");
  EncodingValue = FindHeaderValue("Content-Transfer-Encoding");
  LocationValue = FindHeaderValue("Content-Location");
  BlockBeetween(FindHeaderValue("Content-Id"), ContentId, '<', '>');
  TypeCode = mtNone;
  if (!IsEmptyBlock(ContentTypeValue)) ReadContentType();
  if (!IsEmptyBlock(DispositionValue)) ReadDisposition();
}

void TBlockPart::ReadContentType() {
  TBlock rest = ContentTypeValue, item;
  BlockQuotedSplit(rest, ';', MimeType);
  TypeCode = ParseContentType(MimeType);
  // These collect parameters that come in several pieces. They are offered an item only after the
  // plain names have been tried.
  TContinuedParam boundary("boundary"), name("name");
  while (IsNotEmptyBlock(rest)) {
    BlockQuotedSplit(rest, ';', item);
    // A type that isn't known gives way to the "type" parameter, so "x/y; type=text/html" is read
    // as text.
    if (TypeCode == mtOther && BlockToken(item, "type", '=')) {
      MimeType = item;
      TypeCode = ParseContentType(MimeType);
    } else if (BlockToken(item, "boundary", '=')) {
      Boundary = item;
    } else if (BlockToken(item, "charset", '=')) {
      TBlock name;
      BlockBeforeUnquotedBitSet(item, cbBlank | cbSemicolon, true, name);
      Charset.SetName(name);
    } else if (BlockToken(item, "name", '=')) {
      NameParam = item;
    } else if (!boundary.Take(item)) {
      name.Take(item);
    }
  }
  continuedName_ = name.Value();
  // Boundary is a view, so the joined text has to live in a member. A boundary written in one
  // piece goes before it.
  boundary_ = boundary.Value();
  if (IsEmptyBlock(Boundary) && !boundary_.empty()) Boundary = boundary_;
  if (TypeCode == mtOther && BlockEndByStr(MimeType, "/html")) TypeCode = mtText;
  // True in the two contradictory cases: a multipart without a boundary, which becomes text, and
  // another type with a boundary, which becomes a multipart.
  if ((TypeCode == mtMultipart) == IsEmptyBlock(Boundary)) {
    TypeCode = TypeCode == mtMultipart ? mtText : mtMultipart;
    Flags |= bpBadStructure;
  }
}

void TBlockPart::ReadDisposition() {
  TBlock rest = DispositionValue, item;
  BlockQuotedSplit(rest, ';', Disposition);
  if (BlockCompareStr(Disposition, "attachment")) Flags |= bpAttachment;
  else if (BlockCompareStr(Disposition, "inline")) Flags |= bpInline;
  TContinuedParam fileName("filename");
  while (IsNotEmptyBlock(rest)) {
    BlockQuotedSplit(rest, ';', item);
    bool quoted = false;
    if (BlockToken(item, "filename", '=', quoted)) {
      FileNameParam = item;
      // The flag goes to the message, so a single name without quotes marks the whole mail.
      if (!quoted) Msg->Flags |= bpBareFileName;
    } else {
      fileName.Take(item);
    }
  }
  continuedFileName_ = fileName.Value();
}

TMediaType TBlockPart::ParseContentType(TBlock type) {
  for (size_t i = 0; i < std::size(MediaTypes); ++i)
    if (BlockBeginByStr(type, MediaTypes[i])) return static_cast<TMediaType>(i + 1);
  return mtOther;
}

void TBlockPart::ParseMultiPartType() {
  BlockAfterStr(MimeType, "multipart/", false, MultipartSubtype);
  auto type = std::find_if(std::begin(MultipartTypes), std::end(MultipartTypes),
                           [this](std::string_view name) { return BlockCompareStr(MultipartSubtype, name); });
  MultipartCode = static_cast<TMultipartType>(type - std::begin(MultipartTypes) + 1);
}

// Returns how many parts that weren't empty were found. It is entered again through AddSubPart for
// multiparts inside, and the depth limit bounds that recursion.
int TBlockPart::ParseMultiPart() {
  ParseMultiPartType();
  if (IsEmptyBlock(Body) || IsEmptyBlock(Boundary)) return 0;
  if (depth_ >= MaxDepth) {
    TypeCode = mtText;
    Flags |= bpBadStructure;
    return 0;
  }
  if (BlockBeginByStr(Body, "This is a multi-part message in MIME format")) Msg->Flags |= bpMimePreamble;
  int count = SplitParts();
  if (count == 0 && MultipartCode == mpReport && FindOtherBoundary()) count = SplitParts();
  // With this code the part no longer counts as a multipart, so it can be kept in Msg->Parts with
  // its whole body as content.
  if (count == 0) TypeCode = mtNone;
  return count;
}

int TBlockPart::SplitParts() {
  int count = 0;
  TBlock rest = Body, text;
  BlockFindNextPart(rest, text, Boundary); // what stands in front of the first part
  // Relies on BlockFindNextPart taking what it has read off rest; otherwise the loop wouldn't end.
  while (IsNotEmptyBlock(rest)) {
    TPartEnd end = BlockFindNextPart(rest, text, Boundary);
    if (IsNotEmptyBlock(text)) {
      ++count;
      AddSubPart(text, end);
    }
  }
  return count;
}

/// Some servers declare another boundary than the one they write: that stands before the header of a part.
bool TBlockPart::FindOtherBoundary() {
  for (TBlock rest = Body, line; IsNotEmptyBlock(rest);) {
    BlockFirstLine(rest, line);
    BlockRightTrim(line);
    // Wants "--", at least one more character, and a "content-" field on the next line: "--abc"
    // before "Content-Type:" gives the boundary "abc".
    if (line.Len < 3 || !BlockBeginByStr(line, "--") || !BlockBeginByStr(rest, "content-")) continue;
    OffsetBlock(line, 2);
    Boundary = line;
    Flags |= bpBadStructure;
    return true;
  }
  return false;
}

// When ParseBlock returns, the parts inside a multipart are already in Msg->Parts, so the
// multipart itself isn't needed in the list and goes back to the pool. A freed part is the next
// one that NewPart lends out, so nothing may use it after FreePart.
void TBlockPart::AddSubPart(TBlock text, TPartEnd end) {
  TBlockPart *part = Msg->NewPart(depth_ + 1);
  part->ParseBlock(text);
  if (end == peText) part->Flags |= bpOpenEnd;
  if (end == peNoBoundary && part->TypeCode == mtNone) {
    Msg->Flags |= bpDroppedPart;
    // The attachment flag may also come from a uuencoded file that ReadFileName found in the body.
    if (!part->Has(bpAttachment)) return Msg->FreePart(part);
  }
  if (part->TypeCode == mtMultipart) {
    constexpr std::string_view alternative = "multipart/alternative";
    // Compared with the type of the message, not with that of the multipart directly around the
    // part.
    if (BlockBeginByStr(part->ContentTypeValue, alternative) && BlockBeginByStr(Msg->ContentTypeValue, alternative))
      Msg->Flags |= bpNestedAlternative;
    return Msg->FreePart(part);
  }
  if (BlockBeginByStr(ContentTypeValue, "multipart/related")) part->Flags |= bpRelated;
  Msg->Parts.push_back(part);
}

void TBlockPart::Parse() {
  if (Parsed) return;
  Parsed = true;
  // Added before the parts inside are parsed, so a multipart's type stands in front of theirs.
  Msg->ContentTypes.AddBlock(MimeType, false, true);
  if (TypeCode == mtMultipart) ParseMultiPart();
  else if (!Charset.Exists()) Charset.SetName(Msg->Charset.Name);
  Flags |= bpParsed;
  ReadFileName();
  if (Msg->Profile.ReturnedMail) return RecogniseReturnedBase64();
  RecogniseBase64();
  const auto isHtml = [](TBlock extension) { return BlockBeginByStr(extension, "htm"); };
  // Overrules what the content said: an archive named "a.htm" becomes akHtml.
  if (std::any_of(Extensions.begin(), Extensions.end(), isHtml)) Kind = akHtml;
  else if (HasExtension("pdf")) Kind = akPdf;
  if (BlockCompareStr(Charset.Name, "unicode")) Msg->Unicode = true;
}

void TBlockPart::AddName(std::string name) {
  if (!name.empty()) names_.push_back(std::move(name));
}

void TBlockPart::AddExtension(TBlock name) {
  TBlock extension;
  BlockSplitFileNameExt(name, extension);
  Extensions.AddUniqueBlock(extension, false, true);
}

void TBlockPart::ReadFileName() {
  const auto decoded = [](TBlock param) {
    TCharset charset;
    std::string text;
    DecodeInlineCharset(param, charset, text);
    return text;
  };
  // The order of these calls is the rank of the names: the first that isn't empty becomes
  // FileName.
  AddName(decoded(continuedFileName_));
  AddName(decoded(FileNameParam));
  AddName(decoded(continuedName_));
  AddName(decoded(NameParam));
  // FileNameBlock views the member FileName, not the entry in names_.
  if (!names_.empty()) FileNameBlock = FileName = names_.front();
  if (TBlock name; CheckUuencoded(Body, name)) {
    // The name in the body's "begin" line goes before those of the header.
    FileNameBlock = name;
    if (!IsEmptyBlock(name)) Flags |= bpAttachment;
  }
  // The extension of the chosen name is added first, because Extension is taken from position 0.
  AddExtension(FileNameBlock);
  for (const std::string &name : names_) AddExtension(name);
  Extensions.getBlock(0, Extension);
}

// "begin 644 a.txt" gives "a.txt". The mode must be octal, which tells such a line from prose that
// starts with "begin". On failure name keeps its value.
bool TBlockPart::CheckUuencoded(TBlock text, TBlock &name) {
  BlockLeftTrimRclf(text);
  if (!BlockBeginByStr(text, "begin ")) return false;
  TBlock line, mode;
  BlockFirstLine(text, line);
  OffsetBlock(line, 6);
  BlockFirstWhiteSpace(line, mode);
  if (!IsBlockOctal(mode)) return false;
  name = BlockTrim(line);
  return true;
}

void TBlockPart::RecogniseBase64() {
  TBlock lines = Body;
  if (TypeCode == mtMultipart || !BlockBeginByStr(EncodingValue, "base64") || !BlockBase64Body(lines, false)) return;
  Flags |= bpBase64;
  // Without the blanks the tests below see Base64 that has no gaps. BodyLength keeps the length
  // from before.
  BlockRemoveBitSet(Body, cbBlank);
  if (RecognisePicture(Body)) return;
  if (HasExtension("zip") || BeginsWithArchive(Body)) Kind = akArchive;
  else if (BlockCaseBegin(Body, PdfStart)) Kind = akPdf;
  else if (HasExtension("mp3") && HoldsEncoderTag(Body)) Kind = akMp3;
  else if (HasExtension("txt")) Kind = akText;
}

// Unlike RecogniseBase64 it trims a copy and leaves Body unchanged. It looks at the extension
// "pdf" itself, because Parse returns before its own test of it.
void TBlockPart::RecogniseReturnedBase64() {
  if (TypeCode == mtMultipart || !BlockBeginByStr(EncodingValue, "base64")) return;
  Flags |= bpBase64;
  TBlock text = Body;
  BlockLeftTrimRclf(text);
  if (RecognisePicture(text)) return;
  if (HasExtension("zip") || BeginsWithArchive(Body)) Kind = akArchive;
  else if (BlockCaseBegin(Body, PdfStart) || HasExtension("pdf")) Kind = akPdf;
}

// True as soon as the beginning fits, even when a GIF's size can't be decoded; its width and
// height are then 0.
bool TBlockPart::RecognisePicture(TBlock base64) {
  int32_t width = 0, height = 0;
  if (BlockCaseBegin(base64, GifStart)) {
    ImageKind = "G";
    // Twelve bytes are 16 Base64 characters, enough for the size at bytes 6 to 9, low byte first:
    // 0x40, 0x01 is 320. The casts to uint8_t keep a byte above 127 from turning negative.
    char start[12];
    if (BlockUnBase64Bytes(base64, start, sizeof start)) {
      auto number = [&start](int at) {
        return static_cast<uint8_t>(start[at]) | static_cast<uint8_t>(start[at + 1]) << 8;
      };
      width = number(6);
      height = number(8);
    }
  } else if (BlockCaseBegin(base64, JpegStart)) {
    ImageKind = "J";
    Base64JpegSize(base64, width, height);
  } else if (BlockCaseBegin(base64, PngStart)) {
    ImageKind = "P";
    Base64PngSize(base64, width, height);
  } else {
    return false;
  }
  ImageWidth = static_cast<uint16_t>(width);
  ImageHeight = static_cast<uint16_t>(height);
  return true;
}

// Decodes at the first call and returns the stored block afterwards. A multipart has no content of
// its own and gives an empty block.
TBlock TBlockPart::DecodeContent() {
  if (Has(bpDecoded)) return Content;
  Flags |= bpDecoded;
  if (TypeCode == mtMultipart) return Content;
  bool returnedMail = Msg->Profile.ReturnedMail;
  TBlock rest = EncodingValue, encoding;
  BlockFirstAtom(rest, encoding, cbBlank | cbNbsp);
  // Without a Content-Type the body is taken as plain text that may hold a uuencoded file, unless
  // it is quoted-printable or was recognised as Base64. For returned mail Base64 makes no
  // difference here.
  const bool untyped = IsEmptyBlock(ContentTypeValue) && (returnedMail || !Has(bpBase64)) &&
                       !BlockCompareStr(encoding, "quoted-printable");
  // Uudecode changes Body, so Content may be set only after it.
  if (untyped || IsUuencode(encoding)) Uudecode();
  Content = Body;
  if (untyped) return Content;
  // The cut comes before the decoding, so 1024 Base64 characters leave 768 bytes. Archives are
  // spared because parseZipPart walks from header to header, and these may lie far behind the
  // beginning.
  if (Content.Len > MaxApplicationText && BlockBeginByStr(MimeType, "application/") &&
      !BlockCompareStr(Extension, "eml") && Kind != akArchive)
    Content.Len = MaxApplicationText;
  DecodeCharset(Content, Content, Msg->Profile.ConvertCharsets ? &Charset : nullptr, !returnedMail && Has(bpBase64),
                encoding);
  return Content;
}

/// A file at the start of the body is decoded; one further down is cut off with all that follows it.
void TBlockPart::Uudecode() {
  TBlock text = Body, name;
  BlockLeftTrimRclf(text);
  if (CheckUuencoded(text, name)) {
    BlockUudecode(text, Body);
    return;
  }
  // Goes on from one line start to the next. The test for 'b' is a cheap filter before
  // CheckUuencoded; | 0x20 turns 'B' into 'b'.
  for (int32_t line = 0; (line = BlockChrPos(text, '\n')) >= 0;) {
    OffsetBlock(text, line + 1);
    if (IsNotEmptyBlock(text) && (text.Ptr[0] | 0x20) == 'b' && CheckUuencoded(text, name)) {
      // text and Body view the same buffer, so the distance between them is the length in front of
      // the "begin" line.
      Body.Len = static_cast<int32_t>(text.Ptr - Body.Ptr);
      return;
    }
  }
}

// Decoding comes first because it can shorten or replace Body. The position counts in Body, not in
// Content.
int32_t TBlockPart::BodyPos(TBlock text) {
  DecodeContent();
  return BlockCasePos(Body, text);
}

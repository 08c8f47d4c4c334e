// One part of a message: its header fields, what its Content-* fields say, its body and the decoded content.
// Everything is a view of the buffer that holds the message. The parser writes into that buffer: it unfolds
// header lines, squeezes the blanks out of Base64 bodies, and puts the decoded content where the body was.
#pragma once
#include "engine/blocks/BlockDecode.h"
#include "engine/scoring/mime/Charset.h"
#include <vector>

class TBlockMsg;

enum TAttachmentKind : uint8_t {
  akNone = 0,
  akArchive = 1,
  akPdf = 2,
  akMp3 = 3, // with the tag of an encoder
  akHtml = 4,
  akText = 5,
};

enum TMediaType : uint8_t {
  mtNone = 0, // no Content-Type, or a multipart without parts
  mtText = 1,
  mtMultipart = 2,
  mtImage = 3,
  mtApplication = 4,
  mtMessage = 5,
  mtAudio = 6,
  mtOther = 7,
};

enum TMultipartType : uint8_t {
  mpNone = 0,
  mpMixed = 1,
  mpRelated = 2,
  mpAlternative = 3,
  mpReport = 4,
  mpAppleDouble = 5,
  mpOther = 6,
};

enum TPartFlag : uint16_t {
  bpAttachment = 0x0001,   // Content-Disposition is "attachment", or the body is a uuencoded file
  bpRelated = 0x0002,      // directly in a "multipart/related"
  bpInline = 0x0004,       // Content-Disposition is "inline"
  bpReport = 0x0020,       // message: a delivery report was read
  bpBadStructure = 0x0040, // header without end, or boundary and type don't go together
  bpDroppedPart = 0x0080,  // message: text behind the last boundary that is no part
  bpDecoded = 0x0100,      // Content is valid
  bpParsed = 0x0200,
  bpNestedAlternative = 0x0400, // message: a "multipart/alternative" in another
  bpBase64 = 0x0800,            // the body is Base64 text and nothing else
  bpOpenEnd = 0x1000,           // no empty line before the boundary that ends the part
  bpMimePreamble = 0x2000,      // message: begins with "This is a multi-part message in MIME format"
  bpBareFileName = 0x4000,      // message: a file name without quotes
};

class TBlockPart {
public:
  TAttachmentKind Kind = akNone;
  uint16_t Flags = 0;
  TBlockMsg *Msg;
  TBlock Whole;
  TBlock Header;     // with the empty line that ends it
  TBlockList Fields; // one block a header field, unfolded
  TBlock Body;
  TBlock Content;
  int32_t BodyLength = 0; // of Body as it came
  TBlock ContentTypeValue, DispositionValue, EncodingValue, LocationValue;
  TBlock ContentId; // without the angle brackets
  TMediaType TypeCode = mtNone;
  TBlock NameParam, FileNameParam;
  TBlock MimeType; // "text/plain"
  TBlock MultipartSubtype;
  TBlock Disposition;
  bool Unicode = false; // message: some text is UTF-16
  TBlock Boundary;
  TCharset Charset;
  std::string FileName; // decoded
  TBlock FileNameBlock; // FileName, or the name of a uuencoded file
  TBlock Extension;
  TBlockList Extensions; // of every name that the part gives itself: programs don't agree on which one holds
  TMultipartType MultipartCode = mpNone;
  uint16_t ImageWidth = 0, ImageHeight = 0;
  std::string_view ImageKind; // "G" (GIF), "J" (JPEG), "P" (PNG) or empty
  std::string ArchiveSummary;
  TBlockList ArchiveExtensions;
  bool Parsed = false;

  explicit TBlockPart(TBlockMsg *msg) : Msg(msg) {}
  TBlockPart(const TBlockPart &) = delete;
  TBlockPart &operator=(const TBlockPart &) = delete;
  virtual ~TBlockPart() = default;

  void Clear();
  bool Has(TPartFlag flag) const { return (Flags & flag) != 0; }

  void ParseBlock(TBlock text);
  void ParseHeader(TBlock text);
  /// Splits a multipart, recognises what the body holds. Does nothing the second time.
  void Parse();
  bool HasExtension(std::string_view extension) const { return Extensions.Exists(TBlock(extension)); }
  /// Decodes the first time it is called.
  TBlock DecodeContent();

  /// The value of the last field of that name.
  TBlock FindHeaderValue(std::string_view name) const;
  int32_t HeaderFieldIndex(std::string_view name, TBlock &value) const;
  /// The position of exactly this text in the decoded body, -1 when absent.
  int32_t BodyPos(TBlock text);

  /// Drops blanks around a text that begins with an empty line and yet continues with a header.
  static TBlock TrimPart(TBlock text);
  static TMediaType ParseContentType(TBlock type);
  /// Is the first line "begin <mode> <name>"?
  static bool CheckUuencoded(TBlock text, TBlock &name);

private:
  friend class TBlockMsg;
  void ParseHeaderFields();
  void ReadContentType();
  void ReadDisposition();
  void ParseMultiPartType();
  int ParseMultiPart();
  int SplitParts();
  bool FindOtherBoundary();
  void AddSubPart(TBlock text, TPartEnd end);
  void AddName(std::string name);
  void AddExtension(TBlock name);
  void ReadFileName();
  void RecogniseBase64();
  void RecogniseReturnedBase64();
  bool RecognisePicture(TBlock base64);
  void Uudecode();

  int depth_ = 0;                                            // in how many multiparts it sits
  std::string boundary_, continuedName_, continuedFileName_; // values that were written in pieces or encoded
  std::vector<std::string> names_;
};

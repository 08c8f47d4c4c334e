#include "message/MsgBuilder.h"
#include "engine/blocks/BlockDecode.h"
#include "message/Addresses.h"
#include "shared/Charsets.h"
#include "shared/Files.h"
#include "shared/Loc.h"
#include "shared/Paths.h"
#include "shared/Strings.h"
#include "shared/Programs.h"
#include <algorithm>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <random>

namespace {

constexpr size_t LongestEightBitLine = 998;
constexpr std::string_view RecipientsName = "Recipients.txt";

std::string Digits(std::mt19937 &random, int count) {
  std::string digits;
  for (int i = 0; i < count; ++i) digits += static_cast<char>('0' + random() % 10);
  return digits;
}

/// Where an outside object lies when it was fetched.
std::string CacheFile(const TMessageSnapshot &campaign, std::string_view address) {
  return FindWhateverCase(campaign.CampaignFolder + "Html/Cache/" + GetFileName(address));
}

} // namespace

EMissingFile::EMissingFile(const std::string &path) : ETovarelle(LocFormat("qsMissingMessageFile", path)), Path(path) {}

EForeignFile::EForeignFile(const std::string &path) : ETovarelle(LocFormat("qsForeignMessageFile", path)), Path(path) {}

size_t TBuiltMessage::Size() const {
  size_t size = 0;
  for (auto piece : pieces_) size += piece.size();
  return size;
}

std::string TBuiltMessage::Text() const {
  std::string text;
  text.reserve(Size());
  for (auto piece : pieces_) text += piece;
  return text;
}

void TBuiltMessage::Clear() {
  pieces_.clear();
  large_.clear();
  chunk_ = used_ = 0;
  mayHoldDots_ = false;
}

std::string_view TBuiltMessage::Keep(std::string_view text) {
  if (text.size() > ChunkSize) return large_.emplace_back(text);
  if (chunks_.empty() || used_ + text.size() > ChunkSize) {
    if (!chunks_.empty()) ++chunk_;
    if (chunk_ >= chunks_.size()) chunks_.push_back(std::make_unique<char[]>(ChunkSize));
    used_ = 0;
  }
  char *place = chunks_[chunk_].get() + used_;
  std::memcpy(place, text.data(), text.size());
  used_ += text.size();
  return {place, text.size()};
}

/// Collects small texts into one piece, and passes large ones on as they are.
class TMessageWriter : public TTemplate::TSink {
public:
  TMessageWriter(TBuiltMessage &message, int codePage) : message_(message), codePage_(codePage) {}
  ~TMessageWriter() override { Flush(); }

  void Shared(std::string_view text) {
    if (text.size() < SmallText) {
      pending_ += text;
    } else {
      Flush();
      message_.pieces_.push_back(text);
    }
  }
  void Own(std::string_view text) { pending_ += text; }

  void BeginBody(bool eightBit) {
    eightBit_ = eightBit;
    state_ = {};
    lineLength_ = 0;
  }
  /// False when a line became too long for an 8-bit body.
  bool EndBody() {
    FinishQuotedPrintable(pending_, state_);
    return lineLength_ <= LongestEightBitLine;
  }

  /// What was written since a mark can be taken back.
  size_t Mark() {
    Flush();
    return message_.pieces_.size();
  }
  void Rewind(size_t mark) {
    pending_.clear();
    message_.pieces_.resize(mark);
  }

  void Literal(const TLiteral &literal) override {
    if (eightBit_) {
      CountLines(literal.EightBit);
      return Shared(literal.EightBit);
    }
    runs_.clear();
    literal.Quoted->AppendTo(runs_, state_);
    for (auto run : runs_) Shared(run);
  }

  void Value(std::string_view text) override {
    if (codePage_ == Utf8CodePage) return Bytes(text);
    Bytes(EncodeText(text, codePage_));
  }

private:
  static constexpr size_t SmallText = 256;

  void Bytes(std::string_view bytes) {
    if (!eightBit_) return AppendQuotedPrintable(pending_, state_, bytes);
    const size_t from = pending_.size();
    for (char c : bytes) {
      if (c == '\r' || c == '\0') continue;
      if (c == '\n') pending_ += '\r';
      pending_ += c;
    }
    CountLines(std::string_view(pending_).substr(from));
  }

  void CountLines(std::string_view text) {
    if (lineLength_ > LongestEightBitLine) return;
    for (size_t end = text.find('\n'); end != std::string_view::npos; end = text.find('\n')) {
      if (lineLength_ + end > LongestEightBitLine + 1) {
        lineLength_ = LongestEightBitLine + 1;
        return;
      }
      lineLength_ = 0;
      text.remove_prefix(end + 1);
    }
    lineLength_ += text.size();
  }

  void Flush() {
    if (!pending_.empty()) message_.pieces_.push_back(message_.Keep(pending_));
    pending_.clear();
  }

  TBuiltMessage &message_;
  const int codePage_;
  bool eightBit_ = false;
  TQpState state_;
  size_t lineLength_ = 0;
  std::string pending_;
  std::vector<std::string_view> runs_;
};

struct TMsgBuilder::TSegment {
  std::string fixed;             // the same in every message
  int header = -1;               // or a header that differs: `fixed` is its name
  std::vector<TTemplate> texts;  // its value, or the texts of a body one after the other
};

TMsgBuilder::TMsgBuilder(TMessageSnapshot campaign, TOptions options)
    : campaign_(std::move(campaign)), options_(std::move(options)), context_(campaign_), headerCharset_(campaign_.Charset) {
  if (campaign_.Mode != SendMode::Direct)
    for (const auto &column : campaign_.Columns) {
      const bool routing = campaign_.Mode == SendMode::Routing;
      headerCharset_.MergeTags.push_back(routing ? "[" + EncodeToken(column.Caption, context_.CodePage) + "]" : "{" + column.Caption + "}");
    }
  FindEmbeddedObjects();
  Header();
  const bool html = options_.Html && campaign_.HasHtml;
  MixedMessage([&] { html ? RelatedMessage() : TextBody(); });
}

TMsgBuilder::~TMsgBuilder() = default;

std::string &TMsgBuilder::Fixed() {
  if (segments_.empty() || segments_.back()->header >= 0 || !segments_.back()->texts.empty())
    segments_.push_back(std::make_unique<TSegment>());
  return segments_.back()->fixed;
}

void TMsgBuilder::Line(std::string_view text) {
  const bool first = segments_.empty();
  std::string &fixed = Fixed();
  if (!first) fixed += "\r\n";
  fixed += text;
}

void TMsgBuilder::Header() {
  const auto &tracking = campaign_.Tracking;
  for (int index = 0; index < static_cast<int>(HeaderKind::Count); ++index) {
    const auto kind = static_cast<HeaderKind>(index);
    const bool unsubscribable = tracking.Active && tracking.UsbKind != UnsubscribeKind::None;
    if (kind == HeaderKind::ListUnsubscribe && (!unsubscribable || campaign_.Purpose == BuildPurpose::RenderingPreview)) continue;
    if (kind == HeaderKind::XMailer && campaign_.Mode == SendMode::Routing) continue;
    const auto line = std::find_if(campaign_.HeaderLines.begin(), campaign_.HeaderLines.end(),
                                   [&](const auto &candidate) { return HeaderIndex(candidate.first) == index; });
    const std::string value(line == campaign_.HeaderLines.end() ? std::string_view() : TrimView(line->second));
    if (value.empty() || value == "<>") continue;
    if (campaign_.Mode != SendMode::Direct) {
      const std::string written = SubstituteForPlatform(value, context_, true);
      if (!written.empty()) Line(std::string(HeaderNames[index]) + ": " + FoldEmailField(kind, written, headerCharset_));
      continue;
    }
    TTemplate text(value, context_, true);
    if (text.IsStatic()) {
      const std::string written = text.Render(nullptr);
      if (!written.empty()) Line(std::string(HeaderNames[index]) + ": " + FoldEmailField(kind, written, headerCharset_));
      continue;
    }
    const std::string_view lineEnd = segments_.empty() ? "" : "\r\n";
    auto &segment = *segments_.emplace_back(std::make_unique<TSegment>());
    segment.fixed = std::string(lineEnd) + std::string(HeaderNames[index]) + ": ";
    segment.header = index;
    segment.texts.push_back(std::move(text));
  }
  for (const auto &line : options_.ExtraHeaders)
    if (!line.empty()) Line(line);
}

void TMsgBuilder::MixedMessage(const std::function<void()> &content) {
  if (campaign_.Attachments.empty() && options_.RecipientsFile.empty()) return content();
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/mixed;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("This is a multipart message in MIME format");
  Line("");
  Line("--" + boundary);
  content();
  Line("");
  for (const auto &path : campaign_.Attachments) {
    Line("--" + boundary);
    Attachment(path);
    Line("");
  }
  if (!options_.RecipientsFile.empty()) {
    Line("--" + boundary);
    Attachment(options_.RecipientsFile);
    Line("");
  }
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::RelatedMessage() {
  if (objects_.empty() && !campaign_.Signature) return AlternativeMessage();
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/related;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("--" + boundary);
  AlternativeMessage();
  Line("");
  for (const auto &object : objects_) {
    Line("--" + boundary);
    EmbeddedObject(object);
    Line("");
  }
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::AlternativeMessage() {
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/alternative;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("--" + boundary);
  TextBody();
  Line("");
  Line("--" + boundary);
  HtmlBody();
  Line("");
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::TextBody() {
  std::vector<std::string> texts;
  if (campaign_.WebCopy) texts.push_back(campaign_.WebCopy->Text);
  texts.push_back(campaign_.Text);
  Body("text/plain", std::move(texts), campaign_.Signature ? Replace(campaign_.Signature->Text, "\\n", "\r\n") + "\r\n" : "");
}

void TMsgBuilder::HtmlBody() { Body("text/html", {HtmlForSending(campaign_, embedded_)}, ""); }

/// `unfilled` follows the texts and keeps its braces.
void TMsgBuilder::Body(std::string_view contentType, std::vector<std::string> texts, std::string_view unfilled) {
  Line("Content-Type: " + std::string(contentType) + "; charset=\"" + campaign_.Charset + "\"");
  if (campaign_.Mode != SendMode::Direct) {
    std::string bytes;
    for (const auto &text : texts) bytes += EncodeText(SubstituteForPlatform(text, context_, false), context_.CodePage);
    bytes += EncodeText(unfilled, context_.CodePage);
    // The platform puts in values of any length: only quoted-printable keeps lines short enough.
    Line("Content-Transfer-Encoding: quoted-printable\r\n\r\n");
    Fixed() += QuotedPrintable(bytes, PlatformFields(bytes, context_));
    return;
  }
  Line("");
  auto segment = std::make_unique<TSegment>();
  for (const auto &text : texts) segment->texts.emplace_back(text, context_, false);
  if (!unfilled.empty()) segment->texts.push_back(TTemplate::AsWritten(unfilled, context_));
  for (auto &text : segment->texts) text.PrepareForBody(campaign_.EightBitBodies);
  segments_.push_back(std::move(segment));
}

void TMsgBuilder::FindEmbeddedObjects() {
  for (const auto &address : campaign_.EmbeddedObjects) {
    if (!MergeFieldsOf(address, campaign_).empty()) continue;
    TPartFile object{.path = {}, .reference = address, .contentId = {}, .location = {}};
    const auto local = PathOfReference(address);
    object.path = local ? CampaignFile(address) : CacheFile(campaign_, address);
    if (!FileExists(object.path)) continue; // an outside picture that was never fetched keeps its outside address
    const std::string id = CalcEmbedFileID(address, context_.HostName);
    object.contentId = campaign_.NewContentIds ? id : FileNameOf(local ? *local : address);
    object.location = local ? object.contentId : address;
    if (campaign_.NewContentIds || local) embedded_.emplace(address, "cid:" + object.contentId);
    objects_.push_back(std::move(object));
  }
}

/// The path of one of the campaign's own files.
std::string TMsgBuilder::CampaignFile(const std::string &reference) const {
  const std::string path = FindWhateverCase(PathOfReference(reference).value_or(reference));
  if (!FileExists(path)) throw EMissingFile(path);
  const auto real = [](const std::string &name) { return std::filesystem::weakly_canonical(name).string(); };
  if (!campaign_.CampaignFolder.empty() && !IsInside(real(path), real(campaign_.CampaignFolder))) throw EForeignFile(path);
  return path;
}

std::string TMsgBuilder::NameInHeader(std::string_view name) const {
  const bool plain = std::all_of(name.begin(), name.end(), [](char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; });
  return plain ? std::string(name) : EncodeWords(name, headerCharset_, 0);
}

void TMsgBuilder::EmbeddedObject(const TPartFile &object) {
  const std::string name = FileNameOf(PathOfReference(object.reference).value_or(object.reference));
  Line("Content-Type: " + NewExtToMimeType(ExtensionOf(name.substr(0, name.find('?')))) + ";\r\n\tname=\"" + NameInHeader(name) + "\"");
  Line("Content-Transfer-Encoding: Base64");
  Line("Content-ID: <" + object.contentId + ">");
  Line("Content-Location: " + object.location);
  Line("\r\n");
  Base64File(object.path);
}

void TMsgBuilder::Attachment(const std::string &path) {
  const bool isRecipients = path == options_.RecipientsFile;
  const std::string found = isRecipients ? path : CampaignFile(path);
  const std::string name = isRecipients ? std::string(RecipientsName) : NameInHeader(FileNameOf(found));
  std::string type = NewExtToMimeType(ExtensionOf(found));
  // These must not be encoded, which the bytes of any file need.
  if (type.starts_with("message/") || type.starts_with("multipart/")) type = "application/octet-stream";
  Line("Content-Type: " + type + ";\r\n\tname=\"" + name + "\"");
  Line("Content-Transfer-Encoding: Base64");
  Line("Content-Disposition: attachment;\r\n\tfilename=\"" + name + "\"");
  Line("\r\n");
  Base64File(found);
}

void TMsgBuilder::Base64File(const std::string &path) {
  const std::string bytes = ReadFile(path);
  std::string encoded;
  StrBase64(bytes, true, Base64Chars, '=', encoded);
  Fixed() += encoded;
}

std::string TMsgBuilder::MakeBoundary() {
  std::mt19937 random{std::random_device{}()};
  return "----=_Part_" + Digits(random, campaign_.BoundaryFirstLength) + "_" + Digits(random, campaign_.BoundarySecondLength) + "." +
         std::to_string(std::time(nullptr)) + Digits(random, 3);
}

void TMsgBuilder::Substitute(const TRecipient *recipient, TBuiltMessage &message) {
  message.Clear();
  TMessageWriter writer(message, context_.CodePage);
  for (const auto &segment : segments_) {
    if (segment->header >= 0) {
      const std::string value = FoldEmailField(static_cast<HeaderKind>(segment->header), segment->texts[0].Render(recipient), headerCharset_);
      if (value.empty()) continue;
      writer.Own(segment->fixed);
      writer.Own(value);
    } else if (segment->texts.empty()) {
      writer.Shared(segment->fixed);
    } else {
      const auto write = [&](bool eightBit) {
        writer.Own(eightBit ? "Content-Transfer-Encoding: 8bit\r\n\r\n" : "Content-Transfer-Encoding: quoted-printable\r\n\r\n");
        writer.BeginBody(eightBit);
        for (const auto &text : segment->texts) text.Render(recipient, writer);
        return writer.EndBody();
      };
      const auto before = writer.Mark();
      if (campaign_.EightBitBodies && write(true)) {
        message.mayHoldDots_ = true;
      } else {
        writer.Rewind(before);
        write(false);
      }
    }
  }
}

std::string TMsgBuilder::Text(const TRecipient *recipient) {
  TBuiltMessage message;
  Substitute(recipient, message);
  return message.Text();
}

void TMsgBuilder::SaveToFile(const std::string &path) { WriteFile(path, Text()); }

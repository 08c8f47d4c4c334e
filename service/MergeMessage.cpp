#include "service/MergeMessage.h"
#include "base/Files.h"
#include "engine/blocks/BlockDecode.h"
#include "message/DataLines.h"
#include "message/MailDates.h"
#include "message/MessageWriter.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Machine.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>

namespace {

constexpr std::string_view lineEnd = "\r\n", headerEnd = "\r\n\r\n", contentType = "Content-Type:";
constexpr int messageIdLength = 10;

bool IsHex(char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f'); }

/// The byte of "=E9"; -1 for anything else.
int EncodedByte(std::string_view text, size_t at) {
  if (text[at] != '=' || at + 2 >= text.size() || !IsHex(text[at + 1]) || !IsHex(text[at + 2])) return -1;
  return std::stoi(std::string(text.substr(at + 1, 2)), nullptr, 16);
}

/// What stands behind `name` and "=" in a header, without its quotes.
std::string Parameter(std::string_view header, std::string_view name) {
  const size_t found = PosFromNoCase(std::string(name) + "=\"", header);
  if (found == std::string_view::npos) return "";
  const size_t from = found + name.size() + 2;
  return std::string(header.substr(from, header.find('"', from) - from));
}

/// Length of the merge tag, or of "[[", with which the text begins; 0 for neither.
size_t TagLength(std::string_view text) {
  if (text.starts_with("[[")) return 2;
  const size_t end = text.starts_with('[') ? text.find(']') : std::string_view::npos;
  return end == std::string_view::npos ? 0 : end + 1;
}

/// The text of an encoded word. Tags stand in it as they are, with "_" for "_".
std::string DecodeWord(std::string_view word, int codePage) {
  std::string bytes;
  for (size_t at = 0; at < word.size(); ++at) {
    if (const size_t tag = TagLength(word.substr(at)); tag > 0) {
      bytes += word.substr(at, tag);
      at += tag - 1;
    } else if (const int byte = EncodedByte(word, at); byte >= 0) {
      bytes += static_cast<char>(byte);
      at += 2;
    } else {
      bytes += word[at] == '_' ? ' ' : word[at];
    }
  }
  return DecodeText(bytes, codePage);
}

/// A header value as it was before it was folded and encoded, with its tags.
std::string DecodeHeaderValue(std::string_view value, HeaderKind kind, int codePage) {
  // Blanks begin the next line, but those before a tab were dropped. In an address there are none.
  std::string line = Replace(value, "\r\n\t", kind == HeaderKind::ListUnsubscribe ? "" : " ");
  line = Replace(line, lineEnd, "");
  std::string text;
  std::string_view rest = line;
  if (IsAddressHeader(kind) && rest.starts_with('"')) {
    size_t at = 1;
    for (; at < rest.size() && rest[at] != '"'; ++at)
      text += rest[at] == '\\' && at + 1 < rest.size() ? rest[++at] : rest[at];
    rest.remove_prefix(std::min(at + 1, rest.size()));
  }
  for (size_t start = rest.find("=?"); start != std::string_view::npos; start = rest.find("=?")) {
    const size_t from = rest.find("?Q?", start),
                 end = rest.find("?=", from == std::string_view::npos ? from : from + 3);
    if (end == std::string_view::npos) break;
    // The blank between two words belongs to neither.
    if (text.empty() || rest.substr(0, start) != " ") text += rest.substr(0, start);
    text += DecodeWord(rest.substr(from + 3, end - from - 3), codePage);
    rest.remove_prefix(end + 2);
  }
  return text.append(rest);
}

} // namespace

/// A run that is the same for everybody, a value, or the beginning of a content that some people get.
struct TMergeMessage::TPart {
  std::string name; // of the tag, in lower case; empty for a run
  TLiteral run = {};
  int column = -1;
  size_t end = 0; // of a content: the part behind it
};

struct TMergeMessage::TSegment {
  enum TKind { Fixed, HeaderLine, Date, MessageId, Body } kind = Fixed;
  std::string_view fixed = {}; // also what stands before a value or a body
  int header = -1;
  TextForm form = TextForm::Plain;
  std::vector<TPart> parts = {};
};

namespace {

/// Puts the parts of a text together.
template <class TPart> class TPartList {
public:
  explicit TPartList(std::vector<TPart> &parts) : parts_(parts) {}
  void Byte(char c) { run_ += c; }
  void Tag(std::string_view tag) {
    if (tag == "[[") return Byte('[');
    EndRun();
    const std::string name = LowerText(tag.substr(1, tag.size() - 2));
    if (!name.starts_with('/')) {
      if (name.starts_with("ref_")) open_.push_back(parts_.size());
      parts_.push_back({name});
      return;
    }
    if (open_.empty() || "/" + parts_[open_.back()].name != name) throw EBadUpload("A content has no end: " + name);
    parts_[open_.back()].end = parts_.size();
    open_.pop_back();
  }
  void End() {
    EndRun();
    if (!open_.empty()) throw EBadUpload("A content has no end: " + parts_[open_.back()].name);
  }

private:
  void EndRun() {
    if (run_.empty()) return;
    parts_.push_back({""});
    parts_.back().run.Text = std::exchange(run_, {});
  }
  std::vector<TPart> &parts_;
  std::string run_;
  std::vector<size_t> open_;
};

} // namespace

TMergeMessage::TMergeMessage(const std::string &file, TServiceMove move)
    : file_(TBuiltMessage::OfFile(file)), move_(std::move(move)) {
  const std::string_view text = file_.Pieces().empty() ? std::string_view() : file_.Pieces().front();
  const size_t end = text.find(headerEnd),
               content = text.starts_with(contentType) ? 0 : text.find("\r\nContent-Type:") + 2;
  if (end == std::string_view::npos || content > end) throw EBadUpload("This is no message");
  // Any text of the message tells its charset.
  if (const size_t charset = text.find("charset=\""); charset != std::string_view::npos)
    charset_ = Parameter(text.substr(charset, 100), "charset");
  codePage_ = GetCodepageFromCharset(charset_);
  if (codePage_ < 0) throw EBadUpload("Unknown charset " + charset_);
  ReadHeader(text.substr(0, content));
  ReadContent(text.substr(content));
  hostName_ = IsEmail(sender_) ? HostOfSender(sender_) : GetHostName(); // as the program's own messages say it
}

TMergeMessage::~TMergeMessage() = default;

TMergeMessage::TSegment &TMergeMessage::Add() { return *segments_.emplace_back(std::make_unique<TSegment>()); }

void TMergeMessage::Keep(std::string_view text) {
  if (text.empty()) return;
  TSegment *last = segments_.empty() ? nullptr : segments_.back().get();
  if (last && last->kind == TSegment::Fixed && last->fixed.data() + last->fixed.size() == text.data())
    last->fixed = {last->fixed.data(), last->fixed.size() + text.size()};
  else Add().fixed = text;
}

/// Only what programs write, see TProgramRoutes::Account: the company may have other pages beside.
std::string TMergeMessage::Moved(const std::string &text) const {
  if (move_.From.empty() || move_.From == move_.To) return text;
  return Replace(Replace(text, move_.From + "/qv/", move_.To + "/qv/"), move_.From + "/usb/", move_.To + "/usb/");
}

void TMergeMessage::ReadHeader(std::string_view header) {
  bool hasId = false;
  const auto addId = [&] {
    if (!std::exchange(hasId, true)) Add().kind = TSegment::MessageId;
  };
  while (!header.empty()) {
    size_t end = header.find(lineEnd) + 2;
    while (end < header.size() && (header[end] == ' ' || header[end] == '\t')) end = header.find(lineEnd, end) + 2;
    const std::string_view line = header.substr(0, end);
    if (HeaderIndex(line.substr(0, line.find(':'))) > static_cast<int>(HeaderKind::MessageId)) addId();
    ReadHeaderLine(line);
    header.remove_prefix(end);
  }
  addId();
}

void TMergeMessage::ReadHeaderLine(std::string_view line) {
  const size_t colon = line.find(": ");
  const int kind = HeaderIndex(line.substr(0, colon));
  if (kind == static_cast<int>(HeaderKind::MessageId)) return;
  if (kind == static_cast<int>(HeaderKind::Date)) return void(Add().kind = TSegment::Date);
  const bool hasTags = line.find('[') != std::string_view::npos || line.find("=5B") != std::string_view::npos;
  if (kind == static_cast<int>(HeaderKind::From)) sender_ = ExtractEmailAddress(line.substr(colon + 2));
  if (!IsEmail(sender_)) sender_.clear();
  const bool isProof = hasTags && line.find(TDataLines::LetterProof) != std::string_view::npos;
  if ((kind < 0 && !isProof) || !hasTags) return Keep(line);
  TSegment &segment = Add();
  segment.kind = TSegment::HeaderLine;
  if (isProof) proof_ = &segment;
  segment.fixed = line.substr(0, colon + 2);
  segment.header = kind;
  const std::string_view value = TrimView(line.substr(colon + 2));
  const std::string text =
      kind < 0 ? std::string(value) : DecodeHeaderValue(value, static_cast<HeaderKind>(kind), codePage_);
  TPartList parts(segment.parts);
  for (size_t at = 0; at < text.size(); ++at) {
    const size_t tag = TagLength(std::string_view(text).substr(at));
    if (tag == 0) parts.Byte(text[at]);
    else parts.Tag(std::string_view(text).substr(at, tag));
    at += std::max<size_t>(tag, 1) - 1;
  }
  parts.End();
  for (TPart &part : segment.parts) part.run.Text = Moved(part.run.Text);
}

/// The recipients are the last part of the whole. It goes, and so does the whole around what is left alone.
void TMergeMessage::ReadContent(std::string_view content) {
  const std::string_view header = content.substr(0, content.find(headerEnd));
  const std::string boundary = "\r\n--" + Parameter(header, "boundary");
  const size_t last = content.rfind(boundary + "\r\n"), end = content.rfind(boundary + "--");
  const size_t start = content.find(headerEnd, last);
  if (!BeginsNoCase(header, "Content-Type: multipart/mixed") || last == std::string_view::npos || end < start ||
      start == std::string_view::npos || Parameter(content.substr(last, start - last), "filename") != "Recipients.txt")
    throw EBadUpload("The message has no recipients");
  recipients_ = content.substr(start + headerEnd.size(), end - start - headerEnd.size());
  const size_t first = content.find(boundary), firstStart = first + boundary.size() + lineEnd.size();
  if (content.find(boundary, firstStart) == last) {
    const std::string_view only = content.substr(firstStart, last - firstStart);
    return ReadEntity(only.substr(0, only.size() - (only.ends_with(lineEnd) ? lineEnd.size() : 0)));
  }
  ReadMultipart(content.substr(0, last), boundary);
  Keep(content.substr(end));
}

void TMergeMessage::ReadMultipart(std::string_view entity, const std::string &delimiter) {
  constexpr int most = 20; // programs write three
  if (++depth_ > most) throw EBadUpload("The message has too many parts within parts");
  size_t at = std::min(entity.find(delimiter), entity.size());
  Keep(entity.substr(0, at));
  while (at < entity.size()) {
    const size_t start = entity.find(lineEnd, at + delimiter.size());
    if (entity.substr(at + delimiter.size()).starts_with("--") || start == std::string_view::npos) break;
    Keep(entity.substr(at, start + lineEnd.size() - at));
    at = std::min(entity.find(delimiter, start + lineEnd.size()), entity.size());
    ReadEntity(entity.substr(start + lineEnd.size(), at - start - lineEnd.size()));
  }
  Keep(entity.substr(at));
  --depth_;
}

void TMergeMessage::ReadEntity(std::string_view entity) {
  const size_t end = entity.find(headerEnd);
  const std::string_view header = entity.substr(0, end);
  if (BeginsNoCase(header, "Content-Type: multipart/"))
    return ReadMultipart(entity, "\r\n--" + Parameter(header, "boundary"));
  if (end == std::string_view::npos || !BeginsNoCase(header, "Content-Type: text/") ||
      PosFromNoCase("quoted-printable", header) == std::string_view::npos)
    return Keep(entity);
  Keep(entity.substr(0, end + headerEnd.size()));
  TSegment &segment = Add();
  segment.kind = TSegment::Body;
  segment.form = BeginsNoCase(header, "Content-Type: text/html") ? TextForm::Html : TextForm::Plain;
  const std::string_view body = entity.substr(end + headerEnd.size());
  TPartList parts(segment.parts);
  for (size_t at = 0; at < body.size(); ++at) {
    if (const size_t tag = TagLength(body.substr(at)); tag > 0) {
      parts.Tag(body.substr(at, tag));
      at += tag - 1;
    } else if (const int byte = EncodedByte(body, at); byte >= 0) {
      parts.Byte(static_cast<char>(byte));
      at += 2;
    } else if (body.substr(at).starts_with("=\r\n")) {
      at += 2;
    } else {
      parts.Byte(body[at]);
    }
  }
  parts.End();
  for (TPart &part : segment.parts)
    if (part.name.empty()) part.run.Quoted = std::make_unique<TQpRun>(Moved(std::exchange(part.run.Text, {})));
}

void TMergeMessage::ExtractRecipients(const std::string &file) const {
  constexpr size_t lines = 4096, length = 78; // whole groups of Base64
  TSafeFile target(file);
  std::string bytes;
  for (std::string_view rest = recipients_; !rest.empty();) {
    const std::string_view block = rest.substr(0, lines * length);
    bytes.clear();
    StrUnBase64(block, bytes);
    target.Write(bytes);
    rest.remove_prefix(block.size());
  }
  target.Commit();
}

void TMergeMessage::SetColumns(std::string_view names) {
  const std::vector<std::string> columns = StringToList(LowerText(names), '\t');
  const auto find = [&](std::string_view name) {
    const auto found = std::find(columns.begin(), columns.end(), name);
    return found == columns.end() ? -1 : static_cast<int>(found - columns.begin());
  };
  refParts_ = find("ref_parts");
  for (const auto &segment : segments_)
    for (TPart &part : segment->parts) {
      if (part.name.empty()) continue;
      part.column = part.end > 0 ? refParts_ : find(part.name);
      if (part.column < 0) throw EBadUpload("The recipients have no column for [" + part.name + "]");
    }
}

template <class TTake> void TMergeMessage::Walk(const std::vector<TPart> &parts, TTake take) const {
  for (size_t i = 0; i < parts.size(); ++i) {
    if (parts[i].end == 0) take(parts[i]);
    else if (!contents_.contains(parts[i].name)) i = parts[i].end - 1;
  }
}

/// As it stands in the line.
std::string_view TMergeMessage::ValueOf(const TPart &part) const {
  const auto column = static_cast<size_t>(part.column);
  return column < fields_.size() ? fields_[column] : std::string_view();
}

std::string TMergeMessage::TextOf(const TSegment &segment) const {
  std::string text;
  Walk(segment.parts, [&](const TPart &part) {
    if (part.name.empty()) text += part.run.Text;
    else text += part.column == 0 ? std::string(ValueOf(part)) : ReadDataValue(ValueOf(part), codePage_);
  });
  return text;
}

/// Answers name it: by the program's own the sender knows whose message it was.
std::string TMergeMessage::OwnId() const {
  const std::string letter = proof_ ? TextOf(*proof_) : "";
  const size_t at = letter.find('@');
  return at == letter.npos ? GetFullMessageID(hostName_, messageIdLength) : letter.substr(0, at + 1) + hostName_ + ">";
}

void TMergeMessage::Fill(std::string_view line, TBuiltMessage &message) {
  fields_.clear();
  for (size_t end = 0; end != std::string_view::npos; line.remove_prefix(std::min(end + 1, line.size())))
    fields_.push_back(line.substr(0, end = line.find('\t')));
  contents_.clear();
  if (refParts_ >= 0 && static_cast<size_t>(refParts_) < fields_.size())
    for (const std::string &name : ParseTokens(LowerText(fields_[static_cast<size_t>(refParts_)]), " "))
      contents_.insert(name);

  message = {};
  TMessageWriter writer(message, codePage_);
  for (const auto &pointer : segments_) {
    const TSegment &segment = *pointer;
    switch (segment.kind) {
    case TSegment::Fixed: writer.Shared(segment.fixed); break;
    case TSegment::Date: writer.Own("Date: " + MailDateTime(std::time(nullptr)) + "\r\n"); break;
    case TSegment::MessageId: writer.Own("Message-ID: " + OwnId() + "\r\n"); break;
    case TSegment::HeaderLine: {
      const std::string text = TextOf(segment), value = segment.header < 0
                                                            ? text
                                                            : FoldEmailField(static_cast<HeaderKind>(segment.header),
                                                                             text, THeaderCharset(charset_));
      if (!value.empty()) writer.Own(std::string(segment.fixed) + value + "\r\n");
      break;
    }
    case TSegment::Body:
      writer.BeginBody(false, segment.form);
      Walk(segment.parts, [&](const TPart &part) {
        if (part.name.empty()) writer.Literal(part.run);
        else if (part.column == 0) writer.Value(ValueOf(part));
        else writer.Value(ReadDataValue(ValueOf(part), codePage_));
      });
      writer.EndBody();
    }
  }
}

#include "message/HeaderFolding.h"
#include "engine/blocks/BlockDecode.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

const std::string_view HeaderNames[] = {"From", "To", "Reply-To", "Subject", "Date", "Importance", "X-Mailer",
                                        "Mime-Version", "Cc", "Organization", "X-Priority", "Message-ID",
                                        "Disposition-Notification-To", "List-Unsubscribe"};

namespace {

constexpr size_t LongestLine = 76;
constexpr std::string_view FoldPoints = "\t ,;>]";
constexpr std::string_view HeaderSpecials = "\"(),.:;<>@[\\]=?_";
constexpr char Hexadecimal[] = "0123456789ABCDEF";

size_t CharacterLength(std::string_view text) {
  size_t length = 1;
  while (length < text.size() && (static_cast<unsigned char>(text[length]) & 0xC0) == 0x80) ++length;
  return length;
}

/// Length of the merge tag with which the text begins, 0 when it begins with none.
size_t MergeTagLength(std::string_view text, const THeaderCharset &charset) {
  if (charset.MergeTags.empty() || text.empty() || text[0] != charset.MergeTags[0][0]) return 0;
  const size_t end = text.find(charset.MergeTags[0].back());
  if (end == std::string_view::npos) return 0;
  const std::string_view tag = text.substr(0, end + 1);
  const std::string lower = LowerText(tag);
  const bool known = std::any_of(charset.MergeTags.begin(), charset.MergeTags.end(),
                                 [&](const std::string &other) { return LowerText(other) == lower; });
  return known || text.starts_with("[[") ? tag.size() : 0;
}

bool NeedsEncoding(std::string_view text, const THeaderCharset &charset) {
  if (charset.CodePage == 65000) return true;
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if ((c < ' ' && c != '\t') || c > '~') return true;
    if ((c == '[' || c == '{') && MergeTagLength(text.substr(at), charset) > 0) return true;
  }
  return false;
}

std::string QWord(std::string_view bytes) {
  std::string out;
  for (char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    if (c == ' ') out += '_';
    else if (c > ' ' && c <= '~' && HeaderSpecials.find(c) == std::string_view::npos) out += c;
    else (out += '=') += {Hexadecimal[byte >> 4], Hexadecimal[byte & 15]};
  }
  return out;
}

std::string BWord(std::string_view bytes) {
  std::string out;
  StrBase64(bytes, false, Base64Chars, '=', out);
  return out;
}

/// A line longer than allowed is cut behind the last fold point that fits, never inside quotes.
std::string FoldLine(std::string_view line, size_t taken) {
  std::string out;
  size_t room = LongestLine - std::min(taken, LongestLine / 2);
  while (line.size() > room) {
    size_t cut = 0;
    bool quoted = false;
    for (size_t at = 0; at < line.size() && (at < room || cut == 0); ++at) {
      if (line[at] == '\\' && quoted) {
        ++at;
        continue;
      }
      if (line[at] == '"') quoted = !quoted;
      else if (!quoted && FoldPoints.find(line[at]) != std::string_view::npos) cut = at + 1;
    }
    if (cut == 0 || cut >= line.size()) break;
    out += TrimView(line.substr(0, cut));
    out += "\r\n\t";
    line = TrimView(line.substr(cut));
    room = LongestLine - 1;
  }
  return out += line;
}

std::string QuotedName(std::string_view name) {
  std::string out = "\"";
  for (char c : name) {
    if (c == '"' || c == '\\') out += '\\';
    out += c;
  }
  return out += '"';
}

std::string AddressValue(std::string_view value, const THeaderCharset &charset, size_t firstColumn) {
  const size_t open = value.rfind('<');
  std::string_view name, address;
  if (open != std::string_view::npos) {
    name = TrimView(value.substr(0, open));
    address = value.substr(open + 1, value.find('>', open) - open - 1);
  } else if (const size_t blank = value.find_first_of(" \t"); blank != std::string_view::npos) {
    name = value.substr(0, blank);
    address = TrimView(value.substr(blank));
  } else {
    address = value;
  }
  address = TrimView(address);
  if (name.size() > 1 && name.front() == '"' && name.back() == '"') name = name.substr(1, name.size() - 2);
  if (name.empty()) return std::string(address);
  const std::string target = " <" + std::string(address) + ">";
  if (!NeedsEncoding(name, charset)) return FoldLine(QuotedName(name) + target, firstColumn);
  std::string words = EncodeWords(name, charset, firstColumn);
  const size_t lastLine = words.rfind('\n') == std::string::npos ? firstColumn + words.size() : words.size() - words.rfind('\n') - 1;
  if (lastLine + target.size() > LongestLine) words += "\r\n\t" + target.substr(1);
  else words += target;
  return words;
}

} // namespace

int HeaderIndex(std::string_view name) {
  for (size_t i = 0; i < std::size(HeaderNames); ++i)
    if (EqualNoCase(HeaderNames[i], name)) return static_cast<int>(i);
  return -1;
}

bool IsAddressHeader(HeaderKind kind) {
  return kind == HeaderKind::From || kind == HeaderKind::To || kind == HeaderKind::ReplyTo || kind == HeaderKind::Cc ||
         kind == HeaderKind::Confirmation;
}

THeaderCharset::THeaderCharset(std::string_view charset)
    : Name(LowerText(charset)), CodePage(GetCodepageFromCharset(charset)) {
  if (CodePage < 0) CodePage = Utf8CodePage;
}

std::string EncodeWords(std::string_view text, const THeaderCharset &charset, size_t firstColumn) {
  const std::string prefix = "=?" + charset.Name + "?" + charset.Letter + "?";
  const auto encoded = [&](std::string_view part) {
    const std::string bytes = EncodeText(part, charset.CodePage);
    return charset.Letter == 'B' ? BWord(bytes) : QWord(bytes);
  };
  // A charset that switches its state inside a text must see each word as a whole.
  const bool whole = charset.Letter == 'B' || IsMBCSCodePage(charset.CodePage) || charset.CodePage == 65000;
  std::string out, word;
  size_t wordStart = 0, room = LongestLine - std::min(firstColumn, LongestLine - 25) - prefix.size() - 2;
  const auto endWord = [&](size_t next) {
    out += prefix + word + "?=";
    word.clear();
    wordStart = next;
    room = LongestLine - 1 - prefix.size() - 2;
  };
  for (size_t at = 0; at < text.size();) {
    const size_t tag = MergeTagLength(text.substr(at), charset);
    const size_t length = tag > 0 ? tag : CharacterLength(text.substr(at));
    const std::string_view next = text.substr(at, length);
    std::string longer = whole ? encoded(text.substr(wordStart, at + length - wordStart))
                               : word + (tag > 0 ? EncodeText(next, charset.CodePage) : encoded(next));
    if (longer.size() > room && !word.empty()) {
      endWord(at);
      out += "\r\n\t";
      longer = tag > 0 ? EncodeText(next, charset.CodePage) : encoded(next);
    }
    word = std::move(longer);
    at += length;
  }
  if (!word.empty()) endWord(text.size());
  return out;
}

std::string FoldEmailField(HeaderKind kind, std::string_view value, const THeaderCharset &charset) {
  std::string clean;
  clean.reserve(value.size());
  for (char c : value)
    if (c != '\r' && c != '\n' && c != '\0') clean += c;
  const std::string_view trimmed = TrimView(clean);
  const size_t firstColumn = HeaderNames[static_cast<size_t>(kind)].size() + 2;
  if (IsAddressHeader(kind)) return AddressValue(trimmed, charset, firstColumn);
  if (NeedsEncoding(trimmed, charset)) return EncodeWords(trimmed, charset, firstColumn);
  // Addresses of machines are never cut.
  if (kind == HeaderKind::MessageId || kind == HeaderKind::ListUnsubscribe) return std::string(trimmed);
  return FoldLine(trimmed, firstColumn);
}

#include "message/HeaderFolding.h"
#include "engine/blocks/BlockDecode.h"
#include "message/MailLines.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cctype>

const std::string_view HeaderNames[] = {"From",
                                        "To",
                                        "Reply-To",
                                        "Subject",
                                        "Date",
                                        "Importance",
                                        "X-Mailer",
                                        "Mime-Version",
                                        "Cc",
                                        "Organization",
                                        "X-Priority",
                                        "Message-ID",
                                        "Disposition-Notification-To",
                                        "List-Unsubscribe"};

namespace {

constexpr size_t LongestLine = 76, LongestWord = 75;
constexpr size_t LongestUncut = LongestMailLine - 80; // with room for the header's name
constexpr std::string_view HeaderBlanks = "\t ", FoldPointsOfAddresses = "\t ,;>]";
constexpr std::string_view PlainInWords = "!*+-/"; // beside letters and digits: what a name's encoded words may hold
constexpr char Hexadecimal[] = "0123456789ABCDEF";

size_t CharacterLength(std::string_view text) {
  size_t length = 1;
  while (length < std::min<size_t>(text.size(), 4) && (static_cast<unsigned char>(text[length]) & 0xC0) == 0x80)
    ++length;
  return length;
}

bool NeedsEncoding(std::string_view text, const THeaderCharset &charset) {
  if (charset.CodePage == 65000 || text.find("=?") != std::string_view::npos) return true;
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if ((c < ' ' && c != '\t') || c > '~') return true;
    const size_t tag = c == '[' ? charset.MergeTags.LengthAt(text.substr(at)) : 0;
    if (tag > 2) return true;
    if (tag == 2) ++at;
  }
  return false;
}

std::string QWord(std::string_view bytes) {
  std::string out;
  for (char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    if (c == ' ') out += '_';
    else if (byte < 128 && (std::isalnum(byte) || PlainInWords.find(c) != std::string_view::npos)) out += c;
    else (out += '=') += {Hexadecimal[byte >> 4], Hexadecimal[byte & 15]};
  }
  return out;
}

std::string BWord(std::string_view bytes) {
  std::string out;
  StrBase64(bytes, false, Base64Chars, '=', out);
  return out;
}

/// A text longer than wanted is cut before the last blank that fits, which begins the next line and so stays.
std::string FoldAtBlanks(std::string_view text, size_t taken) {
  std::string out;
  for (size_t room = LongestLine - std::min(taken, LongestLine / 2); text.size() > room; room = LongestLine) {
    size_t cut = text.find_last_of(HeaderBlanks, room);
    const size_t word = text.find_first_not_of(HeaderBlanks);
    if (cut == std::string_view::npos || cut < word) cut = text.find_first_of(HeaderBlanks, word);
    if (cut == std::string_view::npos) break;
    (out += text.substr(0, cut)) += "\r\n";
    text.remove_prefix(cut);
  }
  return out += text;
}

/// Addresses are cut behind the last fold point that fits, never inside quotes.
std::string FoldAddresses(std::string_view line, size_t taken) {
  std::string out;
  size_t room = LongestLine - std::min(taken, LongestLine / 2);
  while (line.size() > room) {
    size_t cut = 0;
    bool quoted = false;
    for (size_t at = 0; at < line.size() && (at < room || cut == 0); ++at) {
      if (quoted && line[at] == '\\') ++at;
      else if (line[at] == '"') quoted = !quoted;
      else if (!quoted && FoldPointsOfAddresses.find(line[at]) != std::string_view::npos) cut = at + 1;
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

/// "a@x.fr, b@x.fr" behind a name: the name is the first one's.
std::string Addresses(std::string_view text) {
  if (text.find_first_of(",;") == std::string_view::npos) return Trim(text);
  std::string out;
  for (const std::string &address : ParseTokens(text, ",;"))
    if (const std::string_view trimmed = TrimView(address); !trimmed.empty())
      (out += out.empty() ? "" : ", ") += trimmed;
  return out;
}

std::string AddressValue(std::string_view value, const THeaderCharset &charset, size_t firstColumn) {
  const size_t open = value.rfind('<');
  std::string_view name, address;
  if (open != std::string_view::npos) {
    name = TrimView(value.substr(0, open));
    address = value.substr(open + 1, value.find('>', open) - open - 1);
  } else if (const size_t blank = value.find_first_of(HeaderBlanks); blank != std::string_view::npos) {
    name = value.substr(0, blank);
    address = value.substr(blank);
  } else {
    address = value;
  }
  const std::string list = Addresses(address);
  if (name.empty()) return FoldAddresses(list, firstColumn);
  const size_t first = std::min(list.find(','), list.size());
  const std::string target = " <" + list.substr(0, first) + ">" + list.substr(first);
  if (!NeedsEncoding(name, charset) && name.size() < LongestUncut)
    return FoldAddresses(QuotedName(name) + target, firstColumn);
  std::string words = EncodeWords(name, charset, firstColumn);
  const size_t lastLine =
      words.rfind('\n') == std::string::npos ? firstColumn + words.size() : words.size() - words.rfind('\n') - 1;
  if (lastLine + target.size() <= LongestLine) return words + target;
  return words + "\r\n\t" + FoldAddresses(std::string_view(target).substr(1), 1);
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
  size_t wordStart = 0,
         room = std::min(LongestWord, LongestLine - std::min(firstColumn, LongestLine - 25)) - prefix.size() - 2;
  const auto endWord = [&](size_t next) {
    out += prefix + word + "?=";
    word.clear();
    wordStart = next;
    room = LongestWord - prefix.size() - 2;
  };
  for (size_t at = 0; at < text.size();) {
    const size_t tag = charset.MergeTags.LengthAt(text.substr(at));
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
  if (kind == HeaderKind::ListUnsubscribe) return FoldLink(trimmed);
  if (NeedsEncoding(trimmed, charset)) return EncodeWords(trimmed, charset, firstColumn);
  if (kind == HeaderKind::MessageId) return std::string(trimmed);
  std::string folded = FoldAtBlanks(trimmed, firstColumn);
  return HasLineOver(LongestUncut, folded) ? EncodeWords(trimmed, charset, firstColumn) : folded;
}

std::string FoldLink(std::string_view link) {
  std::string out;
  size_t lineLength = 0;
  for (char c : link) {
    const bool plain = c > ' ' && c <= '~';
    if (lineLength >= LongestUncut) { // readers ignore blanks inside an address
      out += "\r\n\t";
      lineLength = 0;
    }
    const std::string written = plain ? std::string(1, c) : HTTPEncode(std::string_view(&c, 1));
    out += written;
    lineLength += written.size();
  }
  return out;
}

#include "crm/CrmTexts.h"
#include "base/Utf8.h"
#include "campaign/StoredText.h"
#include "shared/Charsets.h"
#include <array>

namespace {

/// The 256 bytes of Windows-1252 in UTF-8: a million contacts have many accents.
const std::array<std::string, 256> &Utf8OfByte() {
  static const auto made = [] {
    std::array<std::string, 256> texts;
    for (int byte = 0; byte < 256; ++byte) {
      const char c = static_cast<char>(byte);
      texts[static_cast<size_t>(byte)] = DecodeText({&c, 1}, WindowsCodePage);
    }
    return texts;
  }();
  return made;
}

/// Keyboards give another one than word processors: "O'Neil", "O’Neil".
bool IsApostrophe(char32_t c) { return c == U'’' || c == U'‘' || c == U'ʼ' || c == U'´' || c == U'`'; }

/// In lower case and without accents.
void ToCharacters(std::string_view bytes, std::u32string &characters) {
  characters.clear();
  std::string decoded;
  if (!IsAscii(bytes)) {
    AppendFromCrm(decoded, bytes);
    bytes = decoded = Dessacentue(LowerText(decoded));
  }
  for (const char *at = bytes.data(), *end = at + bytes.size(); at < end;) {
    const char32_t c = NextCharacter(at, end);
    characters += c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : IsApostrophe(c) ? U'\'' : c;
  }
}

bool Matches(std::u32string_view pattern, std::u32string_view text) {
  constexpr size_t none = std::u32string_view::npos;
  size_t p = 0, t = 0, afterAny = none, retry = 0;
  while (t < text.size()) {
    if (p < pattern.size() && pattern[p] == '%') {
      afterAny = ++p;
      retry = t;
    } else if (p < pattern.size() && (pattern[p] == '_' || pattern[p] == text[t])) {
      ++p, ++t;
    } else if (afterAny != none) { // the last "%" takes one character more
      p = afterAny;
      t = ++retry;
    } else {
      return false;
    }
  }
  while (p < pattern.size() && pattern[p] == '%') ++p;
  return p == pattern.size();
}

} // namespace

std::string ToCrm(std::string_view text) {
  return IsAscii(text) ? std::string(text) : EncodeStored(text, WindowsCodePage);
}

std::string FromCrm(std::string_view bytes) {
  std::string text;
  AppendFromCrm(text, bytes);
  return text;
}

void AppendFromCrm(std::string &text, std::string_view bytes) {
  if (IsAscii(bytes) || IsValidUtf8(bytes)) {
    text += bytes;
    return;
  }
  const auto &table = Utf8OfByte();
  for (const char c : bytes) text += table[static_cast<unsigned char>(c)];
}

struct TLikePattern {
  std::string bytes;
  std::u32string characters, text;
};

TCrmLike::TCrmLike() : last_(std::make_shared<TLikePattern>()) {}

bool TCrmLike::operator()(std::string_view pattern, std::string_view bytes) {
  if (last_->bytes != pattern) {
    last_->bytes = pattern;
    ToCharacters(pattern, last_->characters);
  }
  ToCharacters(bytes, last_->text);
  return Matches(last_->characters, last_->text);
}

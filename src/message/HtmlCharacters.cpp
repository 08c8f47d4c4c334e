#include "message/HtmlCharacters.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Entities.h"
#include <algorithm>

std::string DecodeEntities(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  while (!text.empty()) {
    const size_t plain = std::min(text.find('&'), text.size());
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    char32_t character = 0;
    const size_t size = text.empty() ? 0 : ReferenceSize(text, &character);
    if (size > 0) AppendCharacter(out, character);
    else if (!text.empty()) out += '&';
    text.remove_prefix(std::min(std::max<size_t>(size, 1), text.size()));
  }
  return out;
}

std::string EncodeHtml(std::string_view html, int codePage) {
  bool lost = false;
  std::string bytes = EncodeText(html, codePage, &lost);
  if (!lost) return bytes;
  std::string held;
  for (const char *at = html.data(), *end = at + html.size(); at < end;) {
    const char *start = at;
    const char32_t character = NextCharacter(at, end);
    const std::string_view text(start, static_cast<size_t>(at - start));
    lost = false;
    if (character >= 128) EncodeText(text, codePage, &lost);
    if (lost && character < InvalidByte) held += "&#" + std::to_string(static_cast<uint32_t>(character)) + ";";
    else held += text;
  }
  return EncodeText(held, codePage);
}

#include "message/HtmlCharacters.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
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

/// `tag` begins behind "<". One that has neither an attribute nor an end could as well be a name: "Anna <B>".
static bool IsMarkup(std::string_view tag) {
  constexpr std::string_view Single[] = {"br", "hr", "img"},
                             Paired[] = {"a",     "b",    "big",    "blockquote", "center", "code", "div",
                                         "em",    "font", "h1",     "h2",         "h3",     "h4",   "h5",
                                         "h6",    "i",    "li",     "ol",         "p",      "pre",  "s",
                                         "small", "span", "strike", "strong",     "sub",    "sup",  "table",
                                         "tbody", "td",   "th",     "thead",      "tr",     "u",    "ul"};
  const bool closes = tag.starts_with('/');
  tag.remove_prefix(closes);
  const size_t end = tag.find_first_of(" \t\r\n/>"), close = tag.find('>');
  if (close == tag.npos) return false;
  const std::string name = LowerText(tag.substr(0, end));
  if (std::ranges::find(Single, name) != std::end(Single)) return true;
  if (std::ranges::find(Paired, name) == std::end(Paired)) return false;
  return closes || tag.substr(0, close).find('=') != tag.npos || PosFromNoCase("</" + name, tag) != tag.npos;
}

std::string ValueInHtml(std::string_view value) {
  std::string text;
  for (size_t i = 0; i < value.size(); ++i)
    if (value[i] == '<' && !IsMarkup(value.substr(i + 1))) text += "&lt;";
    else text += value[i];
  return text;
}

std::string ValueInAttribute(std::string_view value) {
  std::string text(value);
  for (const auto &[sign, reference] : {std::pair("\"", "&quot;"), {"'", "&#39;"}, {"<", "&lt;"}, {">", "&gt;"}})
    text = Replace(text, sign, reference);
  return text;
}

/*
 * Replaces character references by their characters in a single pass: "&amp;lt;" becomes "&lt;"
 * and is not decoded again.
 */
#include "message/Entities.h"
#include "base/Utf8.h"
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
    // Size 0 means no reference: the ampersand is kept and one byte skipped.
    const size_t size = text.empty() ? 0 : ReferenceSize(text, &character);
    if (size > 0) AppendCharacter(out, character);
    else if (!text.empty()) out += '&';
    text.remove_prefix(std::min(std::max<size_t>(size, 1), text.size()));
  }
  return out;
}

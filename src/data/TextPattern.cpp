/*
 * Matches by the single-byte form unless pattern or text can't be converted, which leaves the
 * UTF-8 form.
 */
#include "data/TextPattern.h"
#include "shared/Charsets.h"
#include <algorithm>

namespace {
bool HasOnlyAscii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}
} // namespace

TTextPattern::TTextPattern(std::string_view pattern) : utf8_(pattern), isPlain_(HasOnlyAscii(pattern)) {
  bool lost = false;
  const std::string bytes = EncodeText(pattern, WindowsCodePage, &lost);
  if (!lost) bytes_.SetExpression(bytes);
}

bool TTextPattern::Matches(std::string_view text) const {
  // ASCII has the same bytes in both encodings, so no conversion is needed.
  if (isPlain_ && HasOnlyAscii(text)) return utf8_.Matches(text);
  bool lost = false;
  const std::string bytes = EncodeText(text, WindowsCodePage, &lost);
  return !lost && bytes_.Program() ? bytes_.Matches(bytes) : utf8_.Matches(text);
}

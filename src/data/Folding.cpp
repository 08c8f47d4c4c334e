/*
 * Folds texts for comparison and cuts UTF-8 texts by characters instead of bytes. A character is
 * counted at its first byte, and the continuation bytes after it go with it, so no cut falls
 * inside one.
 */
#include "data/Folding.h"
#include "engine/blocks/CharTables.h"
#include "shared/Charsets.h"
#include <algorithm>

namespace {
// Continuation bytes have the form 10xxxxxx. In "é", C3 A9, the mask leaves C0 for the first byte
// and 80 for the second.
bool ContinuesCharacter(char c) { return (c & 0xC0) == 0x80; }
} // namespace

void AppendFolded(std::string &out, std::string_view text) {
  while (!text.empty()) {
    const size_t start = out.size();
    // ASCII folds byte for byte, so room for the whole rest is enough and the table loop can write
    // in place. When other bytes turn up, the unused room is cut off again.
    out.resize(start + text.size());
    char *target = out.data() + start;
    const char *at = text.data(), *const end = at + text.size();
    while (at < end && !(*at & 0x80)) *target++ = static_cast<char>(LowerNoAccentTable[*at++]);
    if (at == end) return;
    out.resize(static_cast<size_t>(target - out.data()));
    const char *const other = at;
    while (at < end && (*at & 0x80)) ++at;
    // Folding can change the length here, so the run is appended instead of written in place; the
    // outer loop then goes on with the ASCII after it.
    out += FoldText({other, static_cast<size_t>(at - other)});
    text.remove_prefix(static_cast<size_t>(at - text.data()));
  }
}

bool SameCaption(std::string_view a, std::string_view b) { return a == b || LowerText(a) == LowerText(b); }

std::string_view Characters(std::string_view text, size_t offset, size_t length) {
  // In "déjà" offset 1 moves start to byte 1, and length 2 moves end over "é" to 3 and over "j" to
  // 4, which gives "éj". An offset past the end gives an empty text.
  size_t start = 0;
  for (; offset && start < text.size(); --offset)
    while (++start < text.size() && ContinuesCharacter(text[start])) {
    }
  size_t end = start;
  for (; length && end < text.size(); --length)
    while (++end < text.size() && ContinuesCharacter(text[end])) {
    }
  return text.substr(start, end - start);
}

std::string_view LastCharacters(std::string_view text, size_t length) {
  // Steps back from the end, over continuation bytes to the first byte of each character; a length
  // beyond the text gives all of it.
  size_t start = text.size();
  for (; length && start; --length)
    while (--start && ContinuesCharacter(text[start])) {
    }
  return text.substr(start);
}

size_t CharacterCount(std::string_view text) {
  return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) { return !ContinuesCharacter(c); }));
}

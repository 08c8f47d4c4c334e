// Walking through UTF-8 text character by character.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

/// A byte that belongs to no valid character is read as InvalidByte + byte, and written back as that byte,
/// so that a damaged text passes unharmed.
constexpr char32_t InvalidByte = 0x110000;

/// The character at `at`, which moves behind it. `at` must be below `end`.
inline char32_t NextCharacter(const char *&at, const char *end) {
  const auto first = static_cast<uint8_t>(*at++);
  if (first < 0x80) return first;
  const int following = first >= 0xC2 && first < 0xE0   ? 1
                        : (first & 0xF0) == 0xE0        ? 2
                        : first >= 0xF0 && first < 0xF5 ? 3
                                                        : 0;
  if (following == 0 || end - at < following) return InvalidByte + first;
  char32_t character = first & (0x3F >> following);
  for (int i = 0; i < following; ++i) {
    const auto next = static_cast<uint8_t>(at[i]);
    if ((next & 0xC0) != 0x80) return InvalidByte + first;
    character = character << 6 | (next & 0x3F);
  }
  const bool tooLong = (following == 2 && character < 0x800) || (following == 3 && character < 0x10000);
  const bool surrogate = character >= 0xD800 && character < 0xE000;
  if (tooLong || surrogate || character > 0x10FFFF) return InvalidByte + first;
  at += following;
  return character;
}

inline void AppendCharacter(std::string &text, char32_t character) {
  const auto put = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
  if (character < 0x80 || character >= InvalidByte) return put(character & 0xFF);
  if (character < 0x800) {
    put(0xC0 | character >> 6);
  } else if (character < 0x10000) {
    put(0xE0 | character >> 12);
    put(0x80 | (character >> 6 & 0x3F));
  } else {
    put(0xF0 | character >> 18);
    put(0x80 | (character >> 12 & 0x3F));
    put(0x80 | (character >> 6 & 0x3F));
  }
  put(0x80 | (character & 0x3F));
}

/// True when no byte is above 127: then every charset of mail but the oddest writes the text alike.
inline bool IsAscii(std::string_view text) {
  uint8_t all = 0;
  for (char c : text) all |= static_cast<uint8_t>(c);
  return all < 0x80;
}

/*
 * Brings UTF-8 text to a form for comparing, without letter case and accents, and also changes
 * case or removes accents alone. Texts of pure ASCII take a short path; the others go character by
 * character through a TCharacterMap. For folding, its images come from the table of the Windows
 * code page or, for characters outside it, from ICU. Each map is built at its first use and only
 * read afterwards, so threads can share it. CompareFolded makes no folded copies: it skips the
 * common start and then steps through both texts.
 */
#include "base/Utf8.h"
#include "engine/blocks/CharTables.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <unicode/uchar.h>
#include <unicode/unorm2.h>

namespace {

constexpr char32_t DroppedMark = 0xFFFF; // the image of a lone accent
constexpr int FirstAccentClass = 200;    // marks above and below letters; lower classes change what is read

bool IsAccent(char32_t c) { return u_getCombiningClass(c) >= FirstAccentClass; }

// The letter below its accents.
char32_t BaseLetter(char32_t c) {
  UErrorCode error = U_ZERO_ERROR;
  UChar parts[16];
  const int length = unorm2_getDecomposition(unorm2_getNFDInstance(&error), c, parts, std::size(parts), &error);
  // A negative length means that the character has no decomposition.
  if (length <= 0 || U_FAILURE(error)) return c;
  int at = 0;
  UChar32 base, mark;
  U16_NEXT(parts, at, length, base);
  while (at < length) {
    U16_NEXT(parts, at, length, mark);
    // One part that is no accent keeps the whole character. U+304C is U+304B with a voicing mark
    // of class 8, which is another sound, so it stays; U+0439 loses its breve and gives U+0438.
    if (!IsAccent(mark)) return c;
  }
  return base;
}

char32_t FoldedCharacter(char32_t c) {
  std::string text;
  AppendCharacter(text, c);
  bool outside = false;
  const std::string byte = EncodeText(text, WindowsCodePage, &outside);
  if (!outside) {
    const char image = static_cast<char>(LowerNoAccentTable[byte[0]]);
    const char32_t small = u_tolower(c);
    // The table left a capital as it is. Its small letter is folded instead, or the two would
    // differ.
    if (image == byte[0] && small != c) return FoldedCharacter(small);
    const std::string folded = DecodeText({&image, 1}, WindowsCodePage);
    const char *at = folded.data();
    return NextCharacter(at, at + folded.size());
  }
  if (IsAccent(c)) return DroppedMark;
  const char32_t base = BaseLetter(c);
  // Case folding also joins the two small sigmas, which u_tolower keeps apart: U+03C2 becomes
  // U+03C3. A base letter starts again from the top, because the code page may have it.
  return base == c ? u_foldCase(c, U_FOLD_CASE_DEFAULT) : FoldedCharacter(base);
}

char32_t UnaccentedCharacter(char32_t c) { return IsAccent(c) ? DroppedMark : BaseLetter(c); }
char32_t ToLower(char32_t c) { return u_tolower(c); }
char32_t ToUpper(char32_t c) { return u_toupper(c); }

// Maps characters one by one. Those of the alphabets that mail is mostly written in have a table.
template <char32_t (*Compute)(char32_t)> class TCharacterMap {
public:
  static const TCharacterMap &Get() {
    static const TCharacterMap map;
    return map;
  }
  // Values from InvalidByte up stay as they are; other characters beyond the table are computed at
  // each call.
  char32_t operator[](char32_t c) const { return c < images_.size() ? images_[c] : c >= InvalidByte ? c : Compute(c); }

  std::string Map(std::string_view text) const {
    std::string result;
    result.reserve(text.size());
    for (const char *at = text.data(), *end = at + text.size(); at < end;) {
      const char32_t image = (*this)[NextCharacter(at, end)];
      if (image != DroppedMark) AppendCharacter(result, image);
    }
    return result;
  }

private:
  TCharacterMap() {
    // Images must fit in 16 bits, as DroppedMark does, or the cast would cut them.
    for (char32_t c = 0; c < images_.size(); ++c) images_[c] = static_cast<char16_t>(Compute(c));
  }
  std::array<char16_t, 0x2000> images_;
};

using TFolding = TCharacterMap<FoldedCharacter>;

constexpr char32_t EndOfText = 0;

// The next folded character plus one, so that the end of the text comes before any character.
inline char32_t NextFolded(const char *&at, const char *end) {
  while (at < end) {
    if (static_cast<uint8_t>(*at) < 0x80) return LowerNoAccentTable[*at++] + 1u;
    const char32_t image = TFolding::Get()[NextCharacter(at, end)];
    // A dropped mark is passed over, so a letter followed by one equals the letter alone.
    if (image != DroppedMark) return image + 1;
  }
  return EndOfText;
}

// The bytes that both begin with, cut where a character begins.
size_t CommonStart(std::string_view a, std::string_view b) {
  const size_t shorter = std::min(a.size(), b.size());
  size_t same = 0;
  while (same + 8 <= shorter && std::memcmp(a.data() + same, b.data() + same, 8) == 0) same += 8;
  while (same < shorter && a[same] == b[same]) ++same;
  // Equal texts need no step back. Others may part inside a character: C3 A9 and C3 A8 share C3,
  // so the cut goes back from 1 to 0.
  if (same == a.size() && same == b.size()) return same;
  while (same > 0 && static_cast<uint8_t>(a[same - 1]) >= 0x80) --same;
  return same;
}

} // namespace

std::string FoldText(std::string_view text) {
  if (!IsAscii(text)) return TFolding::Get().Map(text);
  std::string result(text);
  for (char &c : result) c = static_cast<char>(LowerNoAccentTable[c]);
  return result;
}

std::string LowerText(std::string_view text) {
  if (!IsAscii(text)) return TCharacterMap<ToLower>::Get().Map(text);
  std::string result(text);
  for (char &c : result) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  return result;
}

std::string UpperText(std::string_view text) {
  // u_toupper gives one character for one, so "ß" stays.
  if (!IsAscii(text)) return TCharacterMap<ToUpper>::Get().Map(text);
  std::string result(text);
  for (char &c : result) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
  return result;
}

char32_t LowerCharacter(char32_t character) {
  if (character < 0x80) return character >= 'A' && character <= 'Z' ? character + 32 : character;
  return TCharacterMap<ToLower>::Get()[character];
}

std::string Dessacentue(std::string_view text) {
  return IsAscii(text) ? std::string(text) : TCharacterMap<UnaccentedCharacter>::Get().Map(text);
}

// Gives -1, 0 or 1 by the values of the folded characters, not by a language's alphabet. Equal
// bytes can be skipped because an image depends on its character alone.
int CompareFolded(std::string_view a, std::string_view b) {
  const size_t same = CommonStart(a, b);
  const char *atA = a.data() + same, *atB = b.data() + same;
  const char *const endA = a.data() + a.size(), *const endB = b.data() + b.size();
  while (true) {
    const char32_t nextA = NextFolded(atA, endA), nextB = NextFolded(atB, endB);
    if (nextA != nextB) return nextA < nextB ? -1 : 1;
    if (nextA == EndOfText) return 0;
  }
}

bool SameText(std::string_view a, std::string_view b) { return CompareFolded(a, b) == 0; }

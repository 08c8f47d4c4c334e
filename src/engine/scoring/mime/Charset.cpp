/*
 * Turns text of many character sets into windows-1252 bytes and judges which script it is written
 * in. SetName looks a name up and sets Family and Index, by which BlockToCp1252 picks the
 * converter. Converters with a table or a Unicode encoding go through a code point, which
 * UcToCp1252 folds to a byte, or to a marker such as cmCyrillic when no byte fits. ZoneUpdate then
 * counts the converted bytes in Zones and blots out the markers, and CheckZone weighs the counts.
 * The output is never longer than the source, so a conversion may write over its own input.
 */
#include "engine/scoring/mime/Charset.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/mime/CharsetData.h"
#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr uint32_t Undefined = 0xFFFF;
// The last row of UnicodeFolds must hold the highest code, since it sets the size of FoldTable. A
// higher code in an earlier row would index past the array, which doesn't compile in a constexpr
// initialiser.
constexpr uint32_t LastFold = std::end(UnicodeFolds)[-1].Code;

// Codes below 0x100 stand for themselves, except that curly and angled quotes become plain ones.
// The rows of UnicodeFolds come last and override both. Whatever remains is cmOther.
constexpr auto FoldTable = [] {
  std::array<uint8_t, LastFold + 1> table{};
  table.fill(cmOther);
  for (unsigned code = 0; code < 0x100; ++code) table[code] = static_cast<uint8_t>(code);
  table[0x91] = table[0x92] = '\'';
  table[0x93] = table[0x94] = table[0xAB] = table[0xBB] = '"';
  for (const TFoldRow &row : UnicodeFolds) table[row.Code] = row.Byte;
  return table;
}();

// Later entries override earlier ones: the wide punctuation range is laid down first, and
// controls, digits, letters and the marker bytes are then cut out of it. Moving the first call to
// the end would wipe most of them.
constexpr auto ZoneTable = [] {
  std::array<uint8_t, 256> table{};
  auto set = [&table](TTextZone zone, unsigned first, unsigned last) {
    std::fill(table.begin() + first, table.begin() + last + 1, zone);
  };
  set(tzPunctuation, 0x20, 0xBF);
  set(tzControl, 0x00, 0x1F);
  set(tzControl, 0x7F, 0x7F);
  set(tzControl, 0xA0, 0xA0);
  set(tzDigit, '0', '9');
  set(tzLatin, 'A', 'Z');
  set(tzLatin, 'a', 'z');
  set(tzLatin, 0xC0, 0xFF);
  table[0x8C] = table[0x9C] = tzLatin;
  table[0x8A] = table[0x8E] = table[0x9A] = table[0x9E] = table[0x9F] = tzCentralEuropean;
  table[cmCyrillic] = tzCyrillic;
  table[cmGreek] = tzGreek;
  table[cmAsian] = tzAsian;
  table[0x9D] = tzUndefined;
  table[cmOther] = tzForeign;
  return table;
}();

// What Index means depends on the family: a row of WindowsPages, IsoPages or OtherPages, a choice
// between UTF-8 and UTF-7, or a double-byte set. Windows-1252, iso-8859-1 and us-ascii carry the
// numbers that the converters copy without a table.
struct TCharsetName {
  std::string_view Name;
  uint16_t Family, Index;
};

constexpr TCharsetName CharsetNames[] = {
    {"utf-8", cfUnicode, 0},        {"utf-7", cfUnicode, 1},        {"windows-1252", cfWindows, 0},
    {"windows-1250", cfWindows, 1}, {"windows-1251", cfWindows, 2}, {"windows-1253", cfWindows, 3},
    {"windows-1254", cfWindows, 4}, {"windows-1255", cfWindows, 5}, {"windows-1256", cfWindows, 6},
    {"windows-1257", cfWindows, 7}, {"windows-1258", cfWindows, 8}, {"iso-8859-1", cfIso8859, 1},
    {"iso-8859-2", cfIso8859, 2},   {"iso-8859-3", cfIso8859, 3},   {"iso-8859-4", cfIso8859, 4},
    {"iso-8859-5", cfIso8859, 5},   {"iso-8859-6", cfIso8859, 6},   {"iso-8859-7", cfIso8859, 7},
    {"iso-8859-8", cfIso8859, 8},   {"iso-8859-9", cfIso8859, 9},   {"iso-8859-10", cfIso8859, 10},
    {"iso-8859-11", cfIso8859, 11}, {"iso-8859-12", cfIso8859, 12}, {"iso-8859-13", cfIso8859, 13},
    {"iso-8859-14", cfIso8859, 14}, {"iso-8859-15", cfIso8859, 15}, {"iso-8859-16", cfIso8859, 16},
    {"us-ascii", cfSingleByte, 0},  {"koi8-r", cfSingleByte, 1},    {"koi8-u", cfSingleByte, 1},
    {"iso-2022-jp", cfIso2022, 0},  {"big5", cfDoubleByte, 0},      {"gb2312", cfDoubleByte, 1},
    {"euc-jp", cfDoubleByte, 2},    {"euc-kr", cfDoubleByte, 3},    {"euc-cn", cfDoubleByte, 4},
    {"shift_jis", cfDoubleByte, 5}, {"cp437", cfSingleByte, 2},     {"cp850", cfSingleByte, 3},
    {"macintosh", cfSingleByte, 4},
};
// Has to equal the Index of "shift_jis" in CharsetNames.
constexpr uint16_t ShiftJis = 5;

struct TCharsetAlias {
  std::string_view Name, Charset;
};

/// Other names that mail uses.
constexpr TCharsetAlias CharsetAliases[] = {
    {"utf8", "utf-8"},
    {"unicode-1-1-utf-8", "utf-8"},
    {"utf7", "utf-7"},
    {"unicode-1-1-utf-7", "utf-7"},
    {"ascii", "us-ascii"},
    {"ansi_x3.4-1968", "us-ascii"},
    {"iso-646-us", "us-ascii"},
    {"cp1250", "windows-1250"},
    {"cp1251", "windows-1251"},
    {"cp1252", "windows-1252"},
    {"ansi", "windows-1252"},
    {"x-ansi", "windows-1252"},
    {"latin1", "iso-8859-1"},
    {"latin-1", "iso-8859-1"},
    {"iso8859-1", "iso-8859-1"},
    {"iso_8859-1", "iso-8859-1"},
    {"iso88591", "iso-8859-1"},
    {"latin2", "iso-8859-2"},
    {"iso8859-2", "iso-8859-2"},
    {"iso-8859-8-i", "iso-8859-8"},
    {"tis-620", "iso-8859-11"},
    {"windows-874", "iso-8859-11"},
    {"iso8859-15", "iso-8859-15"},
    {"latin9", "iso-8859-15"},
    {"koi8", "koi8-r"},
    {"ibm437", "cp437"},
    {"ibm850", "cp850"},
    {"x-mac-roman", "macintosh"},
    {"iso-2022-kr", "iso-2022-jp"}, // all of them are read by their escape sequences
    {"iso-2022-cn", "iso-2022-jp"},
    {"iso-2022-jp-2", "iso-2022-jp"},
    {"gbk", "gb2312"},
    {"gb18030", "gb2312"},
    {"cp936", "gb2312"},
    {"x-gbk", "gb2312"},
    {"cp950", "big5"},
    {"big5-hkscs", "big5"},
    {"shift-jis", "shift_jis"},
    {"sjis", "shift_jis"},
    {"x-sjis", "shift_jis"},
    {"cp932", "shift_jis"},
    {"windows-31j", "shift_jis"},
    {"ks_c_5601-1987", "euc-kr"},
    {"ksc5601", "euc-kr"},
    {"cp949", "euc-kr"},
    {"uhc", "euc-kr"},
};

/// What follows ESC. The number of a sequence is that of the character set it switches to.
constexpr std::string_view Iso2022Escapes[] = {"(B",  "(J",  "$@",  "$B",  "$(D", "$A",  "$(C",
                                               ".A",  ".F",  "$(O", "$(P", "$)C", "$)A", "$)G",
                                               "$*H", "$)E", "$+I", "$+J", "$+K", "$+L", "$+M"};
constexpr char Escape = 0x1B;
// These are the positions of ".A" and ".F" in Iso2022Escapes and also the part numbers of ISO 8859
// that Decode2022toCp1252 passes to IsoToUc. Entries put in before them would break both uses.
constexpr int GreekSet = 7, HebrewSet = 8;

// One unsigned comparison checks both ends: a code below `first` wraps round to a huge number. For
// 0x3FF in 0x400 to 0x52F the difference is 0xFFFFFFFF, far above 0x12F.
constexpr bool IsIn(uint32_t code, uint32_t first, uint32_t last) { return code - first <= last - first; }
bool IsCyrillic(uint32_t code) { return IsIn(code, 0x400, 0x52F); }
bool IsGreek(uint32_t code) { return IsIn(code, 0x300, 0x3FF) || IsIn(code, 0x1F00, 0x1FFF); }
bool IsAsian(uint32_t code) {
  return IsIn(code, 0x3040, 0x30FF) || IsIn(code, 0x3400, 0x4DBF) || IsIn(code, 0x4E00, 0x9FFF) ||
         IsIn(code, 0xAC00, 0xD7AF) || IsIn(code, 0xFF00, 0xFFEF);
}

/// The result is the source itself, at the place where the result is wanted.
void CopyText(TBlock source, TBlock &result) {
  // Source and result may overlap, hence memmove; at the same address there is nothing to move.
  if (result.Ptr != source.Ptr && IsNotEmptyBlock(source))
    std::memmove(result.Writable(), source.Ptr, static_cast<size_t>(source.Len));
  result.Len = source.Len;
}

// Tests eight bytes at once for a set top bit. memcpy makes the read valid at any alignment. The
// second loop finds the exact byte in the word that stopped the first, and handles the last bytes
// of the text.
int AsciiRun(const char *text, const char *end) {
  const char *p = text;
  for (; end - p >= 8; p += 8) {
    uint64_t word;
    std::memcpy(&word, p, 8);
    if (word & 0x8080808080808080u) break;
  }
  while (p < end && !(*p & 0x80)) ++p;
  return static_cast<int>(p - text);
}

/// 2 to 6 for a byte that begins a sequence of UTF-8, else 1.
int AnnouncedLength(uint8_t lead) {
  // Bytes from 0x80 to 0xBF only continue a sequence, and 0xFE and 0xFF begin none.
  if (lead < 0xC0 || lead >= 0xFE) return 1;
  return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : lead < 0xFC ? 5 : 6;
}

} // namespace

// Gives the family in the upper 16 bits and the index in the lower, or 0 for an unknown name.
// "latin1" first becomes "iso-8859-1" and then yields cfIso8859 with index 1. An alias must
// therefore point to a name in CharsetNames, not to another alias.
uint32_t GetCharsetInfo(TBlock name) {
  // Captures the name by reference, so that the second search sees the name that the alias put in
  // its place.
  const auto is = [&name](std::string_view known) {
    return static_cast<size_t>(name.Len) == known.size() && BlockCompareStr(name, known);
  };
  const auto alias = std::find_if(std::begin(CharsetAliases), std::end(CharsetAliases),
                                  [&is](const TCharsetAlias &row) { return is(row.Name); });
  if (alias != std::end(CharsetAliases)) name = alias->Charset;
  for (const TCharsetName &row : CharsetNames)
    if (is(row.Name)) return static_cast<uint32_t>(row.Family) << 16 | row.Index;
  return 0;
}

uint8_t UcToCp1252(uint32_t codePoint) {
  return codePoint <= LastFold ? FoldTable[codePoint] : codePoint == Undefined ? 0x7F : cmOther;
}

// Index 1 is the first row, windows-1250. For windows-1252, whose index is 0, and for an index
// without a row the byte itself comes back.
uint32_t WcpToUc(uint8_t byte, int index) {
  if (byte < 0x80 || index < 1 || index > static_cast<int>(std::size(WindowsPages))) return byte;
  return WindowsPages[index - 1][byte - 0x80];
}

// Part 2 of ISO 8859 is the first row, because part 1 needs no table. Bytes below 0xA0 are the
// same in all parts, so each row starts there: 0xA1 is column 1.
uint32_t IsoToUc(uint8_t byte, int index) {
  if (byte < 0xA0 || index < 2 || index > static_cast<int>(std::size(IsoPages)) + 1) return byte;
  return IsoPages[index - 2][byte - 0xA0];
}

// Needs at least one byte. E2 82 AC announces 3 bytes: 0xE2 leaves 2, then 0x82, then 0x20AC, the
// euro sign. A sequence that is cut off or broken gives its first byte as the code and length 1,
// so a caller always moves on.
int Utf8toUc(TBlock text, uint32_t &codePoint) {
  auto byte = [&text](int index) { return static_cast<uint8_t>(text.Ptr[index]); };
  codePoint = byte(0);
  int length = AnnouncedLength(byte(0));
  if (length == 1 || length > text.Len) return 1;
  uint32_t code = byte(0) & (0x7Fu >> length);
  for (int i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 1;
    code = code << 6 | (byte(i) & 0x3F);
  }
  codePoint = code;
  return length;
}

// Unlike Utf8toUc, returns the announced length for a sequence that the end of the text cuts off,
// so a result above text.Len tells the caller that bytes are missing. The text must not be empty.
int getUtf8SeqLen(TBlock text) {
  int length = AnnouncedLength(static_cast<uint8_t>(text.Ptr[0]));
  uint32_t codePoint;
  return length > text.Len ? length : Utf8toUc(text, codePoint);
}

bool BlockContainUtf8(TBlock text) {
  while (IsNotEmptyBlock(text)) {
    OffsetBlock(text, AsciiRun(text.Ptr, text.Ptr + text.Len));
    // A sequence cut off at the end counts as UTF-8 too, because getUtf8SeqLen returns its
    // announced length.
    if (text.Len > 0 && getUtf8SeqLen(text) > 1) return true;
    OffsetBlock(text, 1);
  }
  return false;
}

// An empty name keeps the earlier setting. An unknown one is stored in Name but sets Family and
// Index to 0.
void TCharset::SetName(TBlock name) {
  if (IsEmptyBlock(name)) return;
  Name = name;
  uint32_t info = GetCharsetInfo(name);
  Family = static_cast<uint16_t>(info >> 16);
  Index = static_cast<uint16_t>(info);
}

// Counts a Cyrillic or Greek letter here only when it folds to an ordinary byte, because that byte
// no longer shows its script. A letter without such a byte becomes a marker, which ZoneUpdate
// counts later; counting it here as well would count it twice.
uint8_t TCharset::UcToCp1252(uint32_t codePoint) {
  uint8_t c = ::UcToCp1252(codePoint);
  if (codePoint < 0x300) return c;
  if (IsCyrillic(codePoint)) {
    if (c == cmOther) return cmCyrillic;
    ++Zones[tzCyrillic];
  } else if (IsGreek(codePoint)) {
    if (c == cmOther) return cmGreek;
    ++Zones[tzGreek];
  } else if (c == cmOther && IsAsian(codePoint)) {
    return cmAsian;
  }
  return c;
}

uint8_t TCharset::WcpToCp1252(uint8_t byte) {
  return byte < 0x80 || Index == 0 ? byte : UcToCp1252(WcpToUc(byte, Index));
}

uint8_t TCharset::IsoToCp1252(uint8_t byte) {
  return byte < 0xA0 || Index == 1 ? byte : UcToCp1252(IsoToUc(byte, Index));
}

// There is no range check: each cfSingleByte index above 0 in CharsetNames must have its row in
// OtherPages.
uint8_t TCharset::AltToCp1252(uint8_t byte) {
  return byte < 0x80 || Index == 0 ? byte : UcToCp1252(OtherPages[Index - 1][byte - 0x80]);
}

// Returns whether the family has a converter. The result must already point to writable room for
// source.Len bytes, which may be the source itself.
bool TCharset::BlockToCp1252(TBlock source, TBlock &result) {
  switch (Family) {
  case cfWindows: BlockWcptoCp1252(source, result); return true;
  case cfIso8859: BlockIsotoCp1252(source, result); return true;
  case cfUnicode: BlockUtftoCp1252(source, result); return true;
  case cfSingleByte: BlockAlttoCp1252(source, result); return true;
  case cfIso2022: Block2022ToCp1252(source, result); return true;
  case cfDoubleByte: BlockDbcsToCp1252(source, result); return true;
  }
  // Without a known family, only text full of ISO-2022 escape sequences is converted; otherwise
  // the result stays as it was. The return value is false in both cases.
  if (!Exists() && isBlockIso2022(source)) Block2022ToCp1252(source, result);
  return false;
}

template <class TConvert> void TCharset::ConvertBytes(TBlock source, TBlock &result, TConvert convert) {
  char *out = result.Writable();
  for (int32_t i = 0; i < source.Len; ++i) out[i] = static_cast<char>(convert(static_cast<uint8_t>(source.Ptr[i])));
  result.Len = source.Len;
}

void TCharset::BlockWcptoCp1252(TBlock source, TBlock &result) {
  if (Index == 0) return CopyText(source, result);
  ConvertBytes(source, result, [this](uint8_t byte) { return WcpToCp1252(byte); });
}

void TCharset::BlockIsotoCp1252(TBlock source, TBlock &result) {
  if (Index == 1) return CopyText(source, result);
  ConvertBytes(source, result, [this](uint8_t byte) { return IsoToCp1252(byte); });
}

void TCharset::BlockAlttoCp1252(TBlock source, TBlock &result) {
  if (Index == 0) return CopyText(source, result);
  ConvertBytes(source, result, [this](uint8_t byte) { return AltToCp1252(byte); });
}

void TCharset::BlockUtftoCp1252(TBlock source, TBlock &result) {
  if (Index == 0) BlockUtf8toCp1252(source, result);
  else BlockUtf7toCp1252(source, result);
}

void TCharset::BlockUtf8toCp1252(TBlock source, TBlock &result) {
  // Text that holds no UTF-8 sequence is copied as it stands, so stray high bytes aren't folded.
  if (!BlockContainUtf8(source)) return CopyText(source, result);
  char *out = result.Writable();
  while (IsNotEmptyBlock(source)) {
    int ascii = AsciiRun(source.Ptr, source.Ptr + source.Len);
    std::memmove(out, source.Ptr, static_cast<size_t>(ascii));
    out += ascii;
    OffsetBlock(source, ascii);
    // Utf8toUc reads a first byte, so the loop has to stop when the plain run reached the end.
    if (source.Len == 0) break;
    uint32_t codePoint;
    int length = Utf8toUc(source, codePoint);
    *out++ = static_cast<char>(UcToCp1252(codePoint));
    OffsetBlock(source, length);
  }
  result.Len = static_cast<int32_t>(out - result.Ptr);
}

// Outside an encoded run, characters are copied; "+" opens a run, except that "+-" stands for a
// plus sign and a "+" at the very end is kept. Inside, each Base64 digit adds 6 bits, and 16 bits
// make a character. In "+IKw-" the digits 8, 10 and 48 give 18 bits, 0x82B0; without the lowest 2
// that is 0x20AC, the euro sign.
void TCharset::BlockUtf7toCp1252(TBlock source, TBlock &result) {
  char *out = result.Writable();
  bool encoded = false;
  uint32_t bits = 0;
  int bitCount = 0;
  for (int32_t i = 0; i < source.Len; ++i) {
    char c = source.Ptr[i];
    if (!encoded) {
      bool last = i + 1 == source.Len;
      if (c != '+' || last) {
        *out++ = c;
      } else if (source.Ptr[i + 1] == '-') {
        *out++ = '+';
        ++i;
      } else {
        encoded = true;
        bits = 0;
        bitCount = 0;
      }
      continue;
    }
    // The "-" that ends a run is dropped, while a line break ends it and is kept.
    if (c == '-' || c == '\r' || c == '\n') {
      encoded = false;
      if (c != '-') *out++ = c;
      continue;
    }
    size_t digit = Base64Chars.find(c);
    if (digit == std::string_view::npos) continue;
    bits = bits << 6 | static_cast<uint32_t>(digit);
    bitCount += 6;
    // At most 20 bits are pending here. Bits already used stay above them in `bits`, and the mask
    // removes them.
    if (bitCount >= 16) {
      bitCount -= 16;
      *out++ = static_cast<char>(UcToCp1252(bits >> bitCount & 0xFFFF));
    }
  }
  result.Len = static_cast<int32_t>(out - result.Ptr);
}

// Returns the position in Iso2022Escapes and moves the text behind the sequence. On -1 the text
// isn't moved, which Block2022ToCp1252 relies on to keep a stray ESC.
int TCharset::GetIso2022Esc(TBlock &text) {
  if (IsEmptyBlock(text) || text.Ptr[0] != Escape) return -1;
  std::string_view rest = text.View().substr(1);
  for (size_t set = 0; set < std::size(Iso2022Escapes); ++set) {
    if (rest.starts_with(Iso2022Escapes[set])) {
      OffsetBlock(text, 1 + static_cast<int32_t>(Iso2022Escapes[set].size()));
      return static_cast<int>(set);
    }
  }
  return -1;
}

// Demands six known sequences, and the first unknown one among them ends the test, so a few stray
// ESC bytes don't make a text ISO-2022.
bool TCharset::isBlockIso2022(TBlock text) {
  for (int found = 0; found < 6; ++found) {
    int32_t escape = BlockChrPos(text, Escape);
    if (escape < 0) return false;
    OffsetBlock(text, escape);
    if (GetIso2022Esc(text) < 0) return false;
  }
  return true;
}

// Here Index holds the set that is currently switched on, beginning with 0 for ASCII. Each segment
// runs from behind one escape sequence to the next and is decoded with the set in force before
// Index changes. At the end Index keeps the last set.
void TCharset::Block2022ToCp1252(TBlock source, TBlock &result) {
  Index = 0;
  TBlock written(result.Ptr, 0);
  const char *segment = source.Ptr;
  for (;;) {
    int32_t escape = BlockChrPos(source, Escape);
    OffsetBlock(source, escape < 0 ? source.Len : escape);
    TBlock rest = source;
    int set = GetIso2022Esc(rest);
    if (set < 0 && source.Len > 0) { // an ESC that belongs to the text
      // `segment` stays where it is, so the ESC is decoded with the text around it.
      OffsetBlock(source, 1);
      continue;
    }
    Decode2022toCp1252(Index, TBlock(segment, static_cast<int32_t>(source.Ptr - segment)), written);
    if (set < 0) break;
    Index = static_cast<uint16_t>(set);
    source = rest;
    segment = source.Ptr;
  }
  result.Len = written.Len;
}

/// Appends the segment to the result.
void TCharset::Decode2022toCp1252(int set, TBlock segment, TBlock &result) {
  char *out = result.Writable() + result.Len;
  if (set == 0) {
    std::memmove(out, segment.Ptr, static_cast<size_t>(segment.Len));
    result.Len += segment.Len;
  } else if (set == GreekSet || set == HebrewSet) {
    for (char c : segment.View()) *out++ = static_cast<char>(UcToCp1252(IsoToUc(static_cast<uint8_t>(c), set)));
    result.Len += segment.Len;
  } else {
    // Two bytes make one character, so 6 bytes give 3 markers; an odd byte at the end is dropped.
    std::memset(out, cmAsian, static_cast<size_t>(segment.Len / 2));
    result.Len += segment.Len / 2;
  }
}

void TCharset::BlockDbcsToCp1252(TBlock source, TBlock &result) {
  char *out = result.Writable();
  for (int32_t i = 0; i < source.Len; ++i) {
    const auto byte = static_cast<uint8_t>(source.Ptr[i]);
    *out++ = byte < 0x80 ? source.Ptr[i] : static_cast<char>(cmAsian);
    const bool single = byte < 0x80 || (Index == ShiftJis && IsIn(byte, 0xA1, 0xDF)); // narrow Japanese letters
    // Skips the second byte of a pair, so that a pair leaves one marker. If the text ends after
    // the first byte, the marker is still written.
    if (!single) ++i;
  }
  result.Len = static_cast<int32_t>(out - result.Ptr);
}

// Writes into the text, so it belongs after the conversion and should run once for each text: the
// counts add up, and a second run would find question marks where the markers were.
void TCharset::ZoneUpdate(TBlock text) {
  char *bytes = text.Writable();
  for (int32_t i = 0; i < text.Len; ++i) {
    uint8_t zone = ZoneTable[static_cast<uint8_t>(bytes[i])];
    ++Zones[zone];
    // Relies on the order of TTextZone: every zone from tzCyrillic on counts as foreign, in
    // addition to its own count.
    if (zone >= tzCyrillic) {
      ++Zones[tzForeign];
      bytes[i] = '?';
    }
  }
}

// Weighs each script against the number of Latin letters. With 200 of them, tzCentralEuropean
// needs 22 characters and tzCyrillic 102; without any, two are enough for either.
bool TCharset::CheckZone(int test) const {
  uint32_t latin = Zones[tzLatin];
  switch (test) {
  case tzControl:
  case tzPunctuation:
  case tzDigit: return Zones[test] > 0;
  // Computed in 64 bits so that neither the sum nor its double can overflow. With 10 Cyrillic
  // characters and no others in the sum, 21 Latin letters are needed.
  case tzLatin: return 2ull * (uint64_t(Zones[tzCyrillic]) + Zones[tzAsian] + Zones[tzUndefined]) < latin;
  case tzCentralEuropean: return Zones[test] > latin / 10 + 1;
  case tzCyrillic:
  case tzGreek:
  case tzAsian:
  case tzUndefined: return Zones[test] > latin / 2 + 1;
  // The floor of 10 protects short texts: with 50 Latin letters it takes 11 foreign characters,
  // with 200 it takes 22.
  case tzForeign: return Zones[test] > std::max(10u, latin / 10 + 1);
  }
  return false;
}

/*
 * Decodes and encodes the transfer encodings of mail, reads picture sizes from Base64 text, and
 * cuts mail into parts and header fields. All Base64 decoding ends in one routine that takes four
 * characters at a time where it can and otherwise goes character by character through a bit
 * joiner, which uuencoded text uses too. Decoded output grows more slowly than input is read, so
 * source and destination may start at the same byte. Part and header functions move views forward
 * over the text; unfolding a header also shifts its bytes. No state outlives a call.
 */
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <cstring>

namespace {

// Real values are 0 to 63, so even several of them combined with OR can't give 255; DecodeFour
// relies on this.
constexpr uint8_t notBase64 = 255;
constexpr int32_t base64LineLength = 76;

// The padding "=" has no entry of its own, so decoding skips it like any other foreign character.
constexpr std::array<uint8_t, 128> Base64DecodeTable = [] {
  std::array<uint8_t, 128> table{};
  table.fill(notBase64);
  for (size_t value = 0; value < Base64Chars.size(); ++value)
    table[static_cast<uint8_t>(Base64Chars[value])] = static_cast<uint8_t>(value);
  return table;
}();

/// The high bit is ignored: mail that went through a 7-bit system decodes the same.
uint8_t Base64Value(char c) { return Base64DecodeTable[c & 0x7F]; }

/// Joins values of six bits to bytes.
class TSixBitJoiner {
public:
  /// True when the value completed a byte.
  bool Add(uint8_t value, char &byte) {
    // Used bits are never cleared: they move up and are cut off by the cast to char, and count_
    // alone tells how many low bits are still waiting. For "TW" the values 19 and 22 give 1238 in
    // 12 bits; shifted right by 4 that is 77, "M", and 4 bits wait.
    bits_ = bits_ << 6 | value;
    count_ += 6;
    if (count_ < 8) return false;
    count_ -= 8;
    byte = static_cast<char>(bits_ >> count_);
    return true;
  }
  // True at the start and after every fourth value, the only moments when four characters can be
  // decoded without the joiner.
  bool AtByteLimit() const { return count_ == 0; }

private:
  uint32_t bits_ = 0;
  unsigned count_ = 0;
};

/// Four good characters at once; `output` may lie in front of them in the same text.
bool DecodeFour(const char *input, char *output) {
  // All four are read before anything is written, since the output may cover the same bytes.
  const uint32_t a = Base64Value(input[0]), b = Base64Value(input[1]), c = Base64Value(input[2]),
                 d = Base64Value(input[3]);
  if ((a | b | c | d) == notBase64) return false;
  const uint32_t bits = a << 18 | b << 12 | c << 6 | d;
  output[0] = static_cast<char>(bits >> 16);
  output[1] = static_cast<char>(bits >> 8);
  output[2] = static_cast<char>(bits);
  return true;
}

/// Skips what is no Base64; returns the number of bytes written.
size_t DecodeBase64(std::string_view input, char *output, size_t capacity) {
  // Groups of four take the fast way while no bits are waiting and three bytes still fit. A
  // foreign character, a line break for instance, sends the loop through the joiner until it
  // stands at a byte limit again. Bits that don't fill a byte at the end are dropped: "TQ==" gives
  // one byte.
  TSixBitJoiner joiner;
  size_t written = 0;
  for (size_t i = 0; i < input.size() && written < capacity;) {
    if (joiner.AtByteLimit() && input.size() - i >= 4 && capacity - written >= 3 &&
        DecodeFour(&input[i], output + written)) {
      i += 4;
      written += 3;
      continue;
    }
    const uint8_t value = Base64Value(input[i++]);
    if (value != notBase64 && joiner.Add(value, output[written])) ++written;
  }
  return written;
}

bool IsJunkLine(TBlock line) {
  const std::string_view text = line.View();
  // One foreign character is tolerated as damage, two make the line ordinary text. "Hello, world."
  // has three (comma, blank, full stop) and is junk, but a single plain word passes as Base64.
  return std::count_if(text.begin(), text.end(), [](char c) { return c != '=' && Base64Value(c) == notBase64; }) >= 2;
}

bool IsSoftBreak(char first, char second) {
  return (first == '\r' && second == '\n') || (first == '\n' && second == '\r');
}

// Both characters must be hex digits, which DecodeEscape tests first. "41" gives 4 * 16 + 1 = 65,
// "A".
char HexByte(char high, char low) {
  return static_cast<char>(HexValueTable[static_cast<uint8_t>(high)] << 4 | HexValueTable[static_cast<uint8_t>(low)]);
}

char *CopyWithoutZeros(TBlock text, char *output) {
  if (BlockChrPos(text, 0) >= 0) return std::remove_copy(text.Ptr, text.Ptr + text.Len, output, '\0');
  // Decoding in place makes the two ranges overlap, which memcpy doesn't allow.
  std::memmove(output, text.Ptr, static_cast<size_t>(text.Len));
  return output + text.Len;
}

/// Decodes what the "=" at the start of the text stands for. One that stands for nothing is copied; at the very end
/// it is a soft line break whose line end was cut off.
void DecodeEscape(TBlock &text, char *&output) {
  const char *next = text.Ptr + 1;
  // The length test comes first because both bytes behind the "=" are read.
  if (text.Len > 2 && IsSoftBreak(next[0], next[1])) {
    OffsetBlock(text, 3);
  } else if (text.Len > 2 && BlockTestAllBitSet(TBlock(next, 2), cbHexa)) {
    *output++ = HexByte(next[0], next[1]);
    OffsetBlock(text, 3);
  } else if (text.Len == 1 || next[0] == '\n') {
    // A lone "=" at the end has only itself to skip; "=" with a bare LF skips two bytes.
    OffsetBlock(text, std::min(text.Len, 2));
  } else {
    *output++ = '=';
    // Only the "=" is used up; what follows goes through the caller's loop as plain text, so "=ZZ"
    // stays "=ZZ".
    OffsetBlock(text, 1);
  }
}

/// A start-of-frame header of a JPEG file in Base64, as it reads behind a "/": where its picture sizes stand.
struct TJpegSizeMarker {
  std::string_view text;
  int32_t skipped;    // characters in front of the group that holds the sizes
  int32_t sizeOffset; // of the height in that group; the width follows
};
// A header can start at any of three positions in a Base64 group, hence the three kinds of entry.
// The skip must end on a group limit, or the decoded bits would be shifted: with 3 the "/" opened
// a group and its other three characters are passed over.
constexpr TJpegSizeMarker JpegSizeMarkers[] = {
    {"8AAEQg", 3, 2}, {"8AACwg", 3, 2}, {"8IAEQg", 3, 2}, {"8IACwg", 3, 2}, {"AABEI", 5, 0},  {"AAAsI", 5, 0},
    {"CABEI", 5, 0},  {"CAAsI", 5, 0},  {"wAARCA", 4, 1}, {"wgARCA", 4, 1}, {"wAALCA", 4, 1}, {"wgALCA", 4, 1},
};

// Without the unsigned casts a byte from 0x80 up could count as negative. The bytes 0x02 0x80 give
// 640.
int32_t BigEndian16(const char *bytes) { return static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]); }

bool IsBoundaryLine(TBlock line, TBlock boundary) {
  if (line.Len < 2 || line.Ptr[0] != '-' || line.Ptr[1] != '-') return false;
  OffsetBlock(line, 2);
  if (!BlockBeginByBlock(line, boundary)) return false;
  OffsetBlock(line, boundary.Len);
  // The set starts with a zero byte, so its length has to be given. Dashes are in it so that the
  // closing line "--boundary--" matches too, while a longer boundary with the same beginning
  // leaves a rest and fails.
  BlockLeftTrimChars(line, std::string_view("\0\t\n\r -", 6));
  return line.Len == 0;
}

/// Moves the text behind its first boundary line and returns the start of that line.
const char *CutAtBoundary(TBlock &text, TBlock boundary) {
  // An empty boundary finds nothing and leaves the text where it is. A boundary that doesn't occur
  // uses the text up.
  while (IsNotEmptyBlock(text) && IsNotEmptyBlock(boundary)) {
    TBlock line;
    BlockNextLine(text, line);
    if (IsBoundaryLine(line, boundary)) return line.Ptr;
  }
  return nullptr;
}

/// Moves a continuation line directly behind the field and blanks the bytes that this frees. Those up to
/// `blankedTo` are blank from earlier lines of the same field.
void AppendToField(TBlock &field, TBlock line, const char *&blankedTo) {
  // Take "A: b", CR LF, tab, "c": the field has 4 bytes and "c" stands at position 7. A blank goes
  // to 4 and "c" to 5, the field grows to 6 bytes, and positions 6 and 7 are blanked. The header
  // keeps its total length, so positions behind it stay valid.
  const char *lineEnd = line.Ptr + line.Len;
  BlockLeftTrim(line);
  if (line.Len > 0) {
    BlockSwapChar(line, '\t', ' ');
    char *fieldEnd = field.Writable() + field.Len;
    *fieldEnd = ' ';
    std::memmove(fieldEnd + 1, line.Ptr, static_cast<size_t>(line.Len));
    field.Len += 1 + line.Len;
  }
  // Starting behind what is already blank keeps a field with many continuation lines from being
  // blanked again for each of them.
  const char *freed = std::max<const char *>(field.Ptr + field.Len, blankedTo);
  std::fill(const_cast<char *>(freed), const_cast<char *>(lineEnd), ' ');
  blankedTo = lineEnd;
}

/// Cuts a line at a CR, LF or zero byte. False when a zero byte or the end of the text came before a line break.
bool CutHeaderLine(TBlock &text, TBlock &line) {
  // On a zero byte the text still starts with it, which is how BlockHeaderSize tells this case
  // from the end of the text.
  if (!BlockBeforeSetofChars(text, line, std::string_view("\r\n\0", 3), false) || *text.Ptr == 0) return false;
  // Only two different characters make one line break; LF LF is two, and so gives an empty line.
  const bool pair = text.Len >= 2 && IsSoftBreak(text.Ptr[0], text.Ptr[1]);
  OffsetBlock(text, pair ? 2 : 1);
  return true;
}

bool IsContinuation(TBlock text) { return IsNotEmptyBlock(text) && (*text.Ptr == ' ' || *text.Ptr == '\t'); }

} // namespace

// Computed in 64 bits because adding 3 could overflow. Ten characters count as three groups, so 9
// bytes.
int32_t BlockUnBase64Len(int32_t count) { return static_cast<int32_t>((int64_t(count) + 3) / 4 * 3); }

void BlockUnBase64(TBlock source, TBlock &result, bool raw) {
  if (IsEmptyBlock(source)) return;
  const bool limited = result.Len > 0;
  const size_t capacity = limited ? static_cast<size_t>(result.Len) : SIZE_MAX;
  char *output = result.Writable();
  size_t written = 0;
  // Surrounding text is kept whole or not at all: a piece that exceeds the remaining capacity is
  // dropped.
  const auto keepText = [&](const char *start, const char *end) {
    const auto length = static_cast<size_t>(end - start);
    if (raw || !limited || length > capacity - written) return;
    std::memmove(output + written, start, length);
    written += length;
  };
  TBlock body = source;
  // The result can be ignored. Without any Base64 line the body is empty and stands at the end, so
  // the whole source counts as text in front of it.
  if (!raw) BlockBase64Body(body, true);
  keepText(source.Ptr, body.Ptr);
  written += DecodeBase64(body.View(), output + written, capacity - written);
  keepText(body.Ptr + body.Len, source.Ptr + source.Len);
  result.Len = static_cast<int32_t>(written);
}

// Junk lines are peeled off the front until a good line appears, then off the back in the same
// way. Blank lines decide nothing.
bool BlockBase64Body(TBlock &block, bool allowJunk) {
  TBlock line;
  bool good = false;
  for (TBlock rest = block; IsNotEmptyBlock(rest) && !good;) {
    BlockFirstLine(rest, line);
    if (IsEmptyBlock(BlockTrim(line))) continue;
    good = !IsJunkLine(line);
    if (!good && !allowJunk) return false;
    if (!good) block = rest;
  }
  if (!good) {
    // An empty view at the end rather than a null one, because BlockUnBase64 measures the text in
    // front of it by its pointer.
    OffsetBlock(block, std::max(block.Len, 0));
    return false;
  }
  // This can't use up the block: the good line found above stops it at the latest.
  for (TBlock rest = block; IsNotEmptyBlock(rest);) {
    exBlockLastLine(rest, line);
    if (IsEmptyBlock(BlockTrim(line))) continue;
    if (!IsJunkLine(line)) break;
    if (!allowJunk) return false;
    block = rest;
  }
  return true;
}

// Decoding stops once `count` bytes are there, so the source may go on for any length behind them.
bool BlockUnBase64Bytes(TBlock source, char *buffer, int32_t count) {
  return IsNotEmptyBlock(source) && count >= 0 &&
         DecodeBase64(source.View(), buffer, static_cast<size_t>(count)) == static_cast<size_t>(count);
}

void BlockUnBase64Str(TBlock source, std::string &text) { StrUnBase64(source.View(), text); }

void StrUnBase64(std::string_view encoded, std::string &text) {
  // Decoded into a separate string, so `encoded` may be a view of `text` itself.
  std::string decoded((encoded.size() + 3) / 4 * 3, '\0');
  decoded.resize(DecodeBase64(encoded, decoded.data(), decoded.size()));
  text = std::move(decoded);
}

// With `wrap` this is an upper bound. 57 bytes make 76 characters and one line break, 78 in all,
// while the formula gives 79; StrBase64 cuts the surplus off.
int64_t BlockBase64Len(TBlock block, bool wrap) {
  const int64_t length = (int64_t(block.Len) + 2) / 3 * 4;
  return wrap ? length + (length + 75) / 38 : length;
}

// Four characters are written for three bytes read, so unlike in decoding the result must not
// start at the source: it would overwrite bytes not yet read.
int32_t BlockBase64(TBlock source, TBlock result, bool wrap, char pad, std::string_view alphabet) {
  const int64_t length = BlockBase64Len(source, false);
  // Counts the exact need. A line break follows each full line, the last one included if it is
  // full.
  if (IsEmptyBlock(source) || length + (wrap ? length / base64LineLength * 2 : 0) > result.Len) return 0;
  if (alphabet.size() != Base64Chars.size()) alphabet = Base64Chars;
  char *output = result.Writable();
  // Bytes behind the end count as zero and fill up the last group. A single "M" (77) gives the
  // values 19 and 16, then two pads: "TQ==".
  const auto byteAt = [&](int32_t i) { return i < source.Len ? static_cast<uint8_t>(source.Ptr[i]) : 0u; };
  int32_t column = 0;
  for (int32_t i = 0; i < source.Len; i += 3) {
    const uint32_t bits = byteAt(i) << 16 | byteAt(i + 1) << 8 | byteAt(i + 2);
    *output++ = alphabet[bits >> 18];
    *output++ = alphabet[bits >> 12 & 63];
    *output++ = i + 1 < source.Len ? alphabet[bits >> 6 & 63] : pad;
    *output++ = i + 2 < source.Len ? alphabet[bits & 63] : pad;
    column += 4;
    if (wrap && column == base64LineLength) {
      *output++ = '\r';
      *output++ = '\n';
      column = 0;
    }
  }
  return static_cast<int32_t>(output - result.Ptr);
}

void StrBase64(TBlock block, bool wrap, std::string_view alphabet, char pad, std::string &text) {
  std::string encoded(static_cast<size_t>(BlockBase64Len(block, wrap)), '\0');
  encoded.resize(static_cast<size_t>(BlockBase64(block, encoded, wrap, pad, alphabet)));
  text = std::move(encoded);
}

// Alternates between a run of plain text and one escape. Zero bytes in the plain text are dropped,
// but an escape may still produce one. The output is never longer than the source, so room for
// source.Len bytes is enough.
void BlockDecodeQuotedprintable(TBlock source, TBlock &result) {
  char *output = result.Writable();
  while (IsNotEmptyBlock(source)) {
    const int32_t escape = BlockChrPos(source, '=');
    const int32_t plain = escape < 0 ? source.Len : escape;
    output = CopyWithoutZeros(TBlock(source.Ptr, plain), output);
    OffsetBlock(source, plain);
    if (escape >= 0) DecodeEscape(source, output);
  }
  result.Len = static_cast<int32_t>(output - result.Ptr);
}

bool BlockUudecode(TBlock source, TBlock &result) {
  TBlock line, mode;
  BlockFirstLine(source, line);
  if (!BlockBeginByStr(line, "begin")) return false;
  // The line may be no more than "begin", five bytes, so the step over the blank is limited.
  OffsetBlock(line, std::min(line.Len, 6));
  BlockFirstWhiteSpace(line, mode);
  if (!IsBlockOctal(mode)) return false;
  // The source now starts behind the "begin" line, and the decoded bytes go there.
  char *output = source.Writable();
  result = TBlock(output, 0);
  // One joiner serves all lines, so waiting bits carry over to the next. In "#0V%T" the "#" is
  // passed over, and 16, 54, 5, 52 join to "Cat". The mask makes a backquote (0x60) count as 0,
  // like a blank.
  TSixBitJoiner joiner;
  for (BlockFirstLine(source, line); IsNotEmptyBlock(line) && !BlockCompareStr(line, "end");
       BlockFirstLine(source, line))
    for (int32_t i = 1; i < line.Len; ++i) // the first character tells the line's length
      if (joiner.Add((line.Ptr[i] - 0x20) & 63, *output)) ++output;
  result.Len = static_cast<int32_t>(output - result.Ptr);
  return true;
}

// Looks only at the first 4096 characters, line breaks included. Without a known marker in them
// both sizes stay 0.
bool Base64JpegSize(TBlock text, int32_t &width, int32_t &height) {
  width = height = 0;
  // Without its line breaks, which may stand inside a marker.
  std::array<char, 4096> unbroken;
  const std::string_view start = text.View().substr(0, unbroken.size());
  const auto end =
      std::copy_if(start.begin(), start.end(), unbroken.begin(), [](char c) { return c != '\r' && c != '\n'; });
  TBlock rest(unbroken.data(), static_cast<int32_t>(end - unbroken.begin()));
  // Every marker stands behind a "/", so the search goes from slash to slash. The 32 characters
  // cover the longest skip and the group with the sizes.
  for (TBlock before; BlockBeforeChar(rest, before, '/') && rest.Len >= 32;) {
    // Must respect letter case: in Base64 "a" and "A" are different values.
    const auto marker = std::find_if(std::begin(JpegSizeMarkers), std::end(JpegSizeMarkers),
                                     [&](const auto &m) { return BlockCaseBegin(rest, m.text); });
    if (marker == std::end(JpegSizeMarkers)) continue;
    TBlock sizes = rest;
    OffsetBlock(sizes, marker->skipped);
    std::array<char, 6> bytes;
    // At most 2 + 4 = 6 bytes, the size of the array.
    if (!BlockUnBase64Bytes(sizes, bytes.data(), marker->sizeOffset + 4)) continue;
    height = BigEndian16(&bytes[static_cast<size_t>(marker->sizeOffset)]);
    width = BigEndian16(&bytes[static_cast<size_t>(marker->sizeOffset) + 2]);
    return true;
  }
  return false;
}

// Doesn't check the format, so the caller must know that this is a PNG.
bool Base64PngSize(TBlock text, int32_t &width, int32_t &height) {
  width = height = 0;
  std::array<char, 9> bytes; // the last letter of "IHDR", then width and height in four bytes each
  if (text.Len < 32) return false;
  // 20 characters are 15 bytes: the signature (8), the chunk length (4) and "IHD". The count is
  // fixed, so no line break may stand among them.
  OffsetBlock(text, 20);
  if (!BlockUnBase64Bytes(text, bytes.data(), bytes.size())) return false;
  // The lower two of the four bytes, enough for sizes up to 65535.
  width = BigEndian16(&bytes[3]);
  height = BigEndian16(&bytes[7]);
  return true;
}

const char *BlockFindBoundary(TBlock block, TBlock boundary) { return CutAtBoundary(block, boundary); }

// Meant to be called repeatedly with the same source. Without a further boundary the rest is
// returned untrimmed and the source becomes empty, so the next call gives peNoText.
TPartEnd BlockFindNextPart(TBlock &source, TBlock &part, TBlock boundary) {
  part = TBlock();
  if (IsEmptyBlock(source)) return peNoText;
  part = source;
  const char *end = CutAtBoundary(source, boundary);
  if (!end) {
    source = TBlock();
    return peNoBoundary;
  }
  part.Len = static_cast<int32_t>(end - part.Ptr);
  // Has to be tested before the trim, which removes these line breaks.
  const bool emptyLine = part.View().ends_with("\r\n\r\n");
  BlockRightTrim(part);
  return emptyLine ? peEmptyLine : peText;
}

bool BlockHeader(std::string_view name, TBlock &line) {
  const int32_t colon = TBlock(name).Len;
  // The colon must follow the name directly. When it doesn't, the line is left unchanged.
  if (!BlockBeginByStr(line, name) || line.Len <= colon || line.Ptr[colon] != ':') return false;
  OffsetBlock(line, colon + 1);
  BlockTrimQuotes(line);
  return true;
}

bool BlockParseHeaderLine(TBlock line, TBlock &name, TBlock &value, bool trimValue) {
  name = value = TBlock();
  // Position 0 is refused as well: a field needs a name of at least one byte.
  if (IsContinuation(line) || BlockChrPos(line, ':') < 1) return false;
  value = line;
  BlockBeforeChar(value, name, ':', false, true);
  // Happens even without `trimValue`; further blanks then stay part of the value.
  if (value.Len > 0 && *value.Ptr == ' ') OffsetBlock(value, 1);
  if (trimValue) BlockTrim(value);
  return true;
}

int32_t BlockParseHeader(TBlock block, TBlockList &list, bool unfold, int32_t &broken) {
  list.Clear();
  TBlock *field = nullptr;
  const char *blankedTo = nullptr;
  for (TBlock rest = block; IsNotEmptyBlock(rest);) {
    TBlock line;
    BlockFirstLine(rest, line);
    if (line.Len == 0) return static_cast<int32_t>(rest.Ptr - block.Ptr);
    // Writes into the header even when `unfold` is not set, so its bytes must be writable in
    // either case.
    BlockSwapChar(line, '\r', ' ');
    if (unfold && IsContinuation(line)) {
      // A continuation line before the first field belongs to nothing and is left out.
      if (field) AppendToField(*field, line, blankedTo);
      continue;
    }
    // The body has begun already. The returned length ends in front of this line, so it stays with
    // the body.
    if (BlockBeginByStr(line, "--") || BlockBeginByStr(line, "this is a multipart")) {
      ++broken;
      return static_cast<int32_t>(line.Ptr - block.Ptr);
    }
    field = list.AddBlock(line, false, true);
    // Lies in front of the field's end, so the first continuation line starts blanking at that
    // end.
    blankedTo = line.Ptr;
  }
  return std::max(block.Len, 0);
}

// Writes nothing: a folded field comes back with its line breaks inside. The name is compared as a
// beginning only, so "Date" also finds "Date-X:" unless the caller includes the colon.
void BlockFindHeaderLine(TBlock block, std::string_view name, TBlock &line) {
  for (bool more = true; more;) {
    more = CutHeaderLine(block, line);
    if (line.Len == 0) break;
    while (more && IsContinuation(block)) {
      TBlock continuation;
      more = CutHeaderLine(block, continuation);
      line.Len = static_cast<int32_t>(continuation.Ptr + continuation.Len - line.Ptr);
    }
    if (BlockBeginByStr(line, name)) return;
  }
  line = TBlock();
}

int32_t BlockHeaderSize(TBlock block) {
  for (TBlock rest = block, line; IsNotEmptyBlock(rest);) {
    const bool more = CutHeaderLine(rest, line);
    // A zero byte ends the header and is counted in. For "A: b" with CR LF and an empty line, the
    // return below gives 4 + 2 + 2 = 8.
    if (!more && IsNotEmptyBlock(rest)) return static_cast<int32_t>(rest.Ptr - block.Ptr) + 1;
    if (more && line.Len == 0) return static_cast<int32_t>(rest.Ptr - block.Ptr);
  }
  return std::max(block.Len, 0);
}

bool BlockToken(TBlock &block, std::string_view name, char separator) {
  bool quoted;
  return BlockToken(block, name, separator, quoted);
}

bool BlockToken(TBlock &block, std::string_view name, char separator, bool &quoted) {
  quoted = false;
  // Works on a copy, so the block is unchanged whenever the answer is false.
  TBlock value = block;
  BlockLeftTrim(value);
  if (!BlockBeginByStr(value, name)) return false;
  OffsetBlock(value, TBlock(name).Len);
  BlockLeftTrim(value);
  // Blanks in front of the separator were trimmed, so a blank can't serve as separator. This test
  // also turns down longer names: "charsets=" is no "charset".
  if (value.Len == 0 || *value.Ptr != separator) return false;
  OffsetBlock(value, 1);
  quoted = BlockUnquote(value);
  block = value;
  return true;
}

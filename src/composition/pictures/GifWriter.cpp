/*
 * Writes a palette picture as a GIF: header, palette, an optional transparent index, then the
 * pixels packed with LZW. PutPixels turns sequences of palette indices into codes, and TCodeBlocks
 * packs their bits into blocks appended to the same string. The depth ties the steps together, as
 * the palette length, the code size byte and the first free code all derive from it.
 */
#include "composition/pictures/GifWriter.h"
#include <algorithm>
#include <cstdint>
#include <vector>

namespace {

/// Codes of growing width, lowest bit first, in blocks of at most 255 bytes.
class TCodeBlocks {
public:
  explicit TCodeBlocks(std::string &out) : out_(out) {}

  // Fewer than 8 bits stay behind between calls, so even with a code of 12 bits the 32 bits
  // suffice. The code must be below 1 << width, or it would spill into the bits of the next one.
  void Put(unsigned code, int width) {
    bits_ |= uint32_t(code) << held_;
    for (held_ += width; held_ >= 8; held_ -= 8, bits_ >>= 8) PutByte(char(bits_));
  }
  // Has to come last and once: it fills up the last byte with zero bits, and the block of length 0
  // tells the reader that the data is over.
  void End() {
    if (held_ > 0) PutByte(char(bits_));
    if (!block_.empty()) EndBlock();
    out_ += '\0';
  }

private:
  void PutByte(char byte) {
    block_ += byte;
    if (block_.size() == 255) EndBlock();
  }
  void EndBlock() {
    out_ += char(block_.size());
    out_ += block_;
    block_.clear();
  }

  std::string &out_;
  std::string block_;
  uint32_t bits_ = 0;
  int held_ = 0;
};

void PutPixels(std::string &out, const QImage &picture, int depth) {
  constexpr unsigned MaxCodes = 4096;
  // Codes below this one are the pixels themselves, clear resets the table and clear + 1 ends the
  // data. Sequences therefore start at clear + 2, which leaves 0 free as the mark in the table.
  const unsigned clear = 1u << depth;
  TCodeBlocks codes(out);
  std::vector<uint16_t> following(size_t(MaxCodes) * 256); // by code and next pixel; 0: not seen yet
  unsigned next = clear + 2;
  int width = depth + 1;
  int current = -1;
  codes.Put(clear, width);
  for (int y = 0; y < picture.height(); y++) {
    const uchar *row = picture.constScanLine(y);
    for (int x = 0; x < picture.width(); x++) {
      if (current < 0) {
        current = row[x];
        continue;
      }
      uint16_t &known = following[size_t(current) * 256 + row[x]];
      // The sequence including this pixel has a code already, so a longer one is tried before
      // anything is written.
      if (known != 0) {
        current = known;
        continue;
      }
      codes.Put(unsigned(current), width);
      if (next < MaxCodes) {
        // At depth 2 codes start 3 bits wide, and giving out code 8 makes the next one written 4
        // bits wide. The reader learns each sequence one code later and widens at the same point.
        if (next == 1u << width) width++;
        known = uint16_t(next++);
      } else {
        // All codes are given out. The reader still expects the old width here, so width may
        // shrink only after this code.
        codes.Put(clear, width);
        std::ranges::fill(following, uint16_t(0));
        next = clear + 2, width = depth + 1;
      }
      current = row[x];
    }
  }
  codes.Put(unsigned(current), width);
  // The reader has learnt one more code by now.
  if (next == 1u << width && width < 12) width++;
  codes.Put(clear + 1, width);
  codes.End();
}

void PutWord(std::string &out, int value) { out += char(value), out += char(value >> 8); }

} // namespace

std::string WriteGif(const QImage &picture) {
  const QList<QRgb> palette = picture.colorTable();
  int depth = 2; // the smallest that the format allows for codes
  while (1 << depth < palette.size()) depth++;
  std::string out = "GIF89a";
  PutWord(out, picture.width()), PutWord(out, picture.height());
  // Both fields hold depth - 1. Five colours need depth 3, which gives 0xA2 and promises 8
  // entries, so the loop below fills up with black.
  out += char(0x80 | (depth - 1) << 4 | (depth - 1)); // a palette for the whole file
  out.append(2, '\0');                                // background colour, pixel ratio
  for (int i = 0; i < 1 << depth; i++) {
    const QRgb color = i < palette.size() ? palette[i] : 0;
    out += char(qRed(color)), out += char(qGreen(color)), out += char(qBlue(color));
  }
  const auto transparent = std::ranges::find_if(palette, [](QRgb color) { return qAlpha(color) == 0; });
  if (transparent != palette.end()) {
    // The length is given because the text holds zero bytes, at which append would otherwise stop.
    out.append("\x21\xF9\x04\x01\0\0", 6);
    out += char(transparent - palette.begin());
    out += '\0';
  }
  out += ',';
  PutWord(out, 0), PutWord(out, 0), PutWord(out, picture.width()), PutWord(out, picture.height());
  out += '\0';
  out += char(depth);
  PutPixels(out, picture, depth);
  return out + ';';
}

/*
 * Writes a palette picture as a PNG of 1, 2, 4 or 8 bits a pixel. The number of colours decides
 * the depth, PackedRows packs the palette indices, and Deflated compresses them with two settings,
 * of which the shorter result is kept. PutChunk frames each piece, and the palette and its
 * opacities have to precede the pixels.
 */
#include "composition/pictures/PalettePng.h"
#include <algorithm>
#include <new>
#include <zlib.h>

namespace {

std::string BigEndian(size_t value) { return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)}; }

// The length counts the data alone, while the checksum covers the type too, hence the joined copy.
void PutChunk(std::string &file, std::string_view type, std::string_view data) {
  const std::string content = std::string(type) + std::string(data);
  file += BigEndian(data.size()) + content;
  file += BigEndian(crc32(0, reinterpret_cast<const Bytef *>(content.data()), uInt(content.size())));
}

/// Rows of `depth` bits a pixel, each behind the mark of a row without filter: those only help photos.
std::string PackedRows(const QImage &picture, int depth) {
  std::string rows;
  const int perByte = 8 / depth;
  for (int y = 0; y < picture.height(); y++) {
    const uchar *pixel = picture.constScanLine(y);
    rows += '\0';
    for (int x = 0; x < picture.width(); x += perByte) {
      unsigned byte = 0;
      // The first pixel lands in the highest bits, and places beyond the right edge count as 0. At
      // depth 2 a row of 1, 2, 3 becomes 01 10 11 00, or 0x6C.
      for (int i = 0; i < perByte; i++) byte = byte << depth | (x + i < picture.width() ? pixel[x + i] : 0u);
      rows += char(byte);
    }
  }
  return rows;
}

std::string Deflated(const std::string &bytes, int memory) {
  z_stream stream{};
  if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, MAX_WBITS, memory, Z_DEFAULT_STRATEGY) != Z_OK)
    throw std::bad_alloc();
  // deflateBound gives room for the worst case, so one call with Z_FINISH can complete. total_out
  // then tells how much to keep.
  std::string result(deflateBound(&stream, uLong(bytes.size())), '\0');
  stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(bytes.data()));
  stream.avail_in = uInt(bytes.size());
  stream.next_out = reinterpret_cast<Bytef *>(result.data());
  stream.avail_out = uInt(result.size());
  deflate(&stream, Z_FINISH);
  result.resize(stream.total_out);
  deflateEnd(&stream);
  return result;
}

} // namespace

std::string WritePalettePng(const QImage &picture) {
  const QList<QRgb> palette = picture.colorTable();
  // Doubled rather than counted up, because PNG has no 3 bits a pixel: five colours take 4 bits,
  // seventeen take 8.
  int depth = 1;
  while (1 << depth < palette.size()) depth *= 2;
  std::string colors, opacities;
  for (const QRgb color : palette) {
    colors += {char(qRed(color)), char(qGreen(color)), char(qBlue(color))};
    opacities += char(qAlpha(color));
  }
  // Opacities 0, 255, 255 shrink to one byte. When all are 255 the search gives npos, and npos + 1
  // is 0, so nothing is left and tRNS is omitted.
  opacities.resize(opacities.find_last_not_of('\xFF') + 1); // the rest counts as opaque

  const std::string rows = PackedRows(picture, depth);
  // Less memory means shorter blocks with codes of their own, which often suit drawings better.
  std::string pixels = Deflated(rows, 8);
  if (std::string other = Deflated(rows, 5); other.size() < pixels.size()) pixels = std::move(other);

  constexpr char PaletteColors = 3;
  std::string file = "\x89PNG\r\n\x1A\n";
  // The three zeros stand for deflate, the standard filter method and no interlacing.
  PutChunk(file, "IHDR",
           BigEndian(size_t(picture.width())) + BigEndian(size_t(picture.height())) + char(depth) + PaletteColors +
               std::string(3, '\0'));
  PutChunk(file, "PLTE", colors);
  if (!opacities.empty()) PutChunk(file, "tRNS", opacities);
  PutChunk(file, "IDAT", pixels);
  PutChunk(file, "IEND", "");
  return file;
}

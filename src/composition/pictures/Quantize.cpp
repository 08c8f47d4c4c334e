/*
 * Brings pictures down to 8-bit indices with a colour table, in two ways. ExactPalette loses
 * nothing and gives up at the 257th colour; QuantizePicture hands an RGBA copy to libimagequant,
 * lets it write the indices straight into the rows of the result and attaches the palette last.
 * Failures of the library leave as std::bad_alloc.
 */
#include "composition/pictures/Quantize.h"
#include <QHash>
#include <libimagequant.h>
#include <memory>
#include <new>
#include <vector>

extern "C" void omp_set_num_threads(int threads); // of OpenMP, which libimagequant uses

namespace {

constexpr int MaxColors = 256;
constexpr int OpaqueFrom = 128;

template <auto Destroy> struct TDestroy {
  void operator()(auto *object) const { Destroy(object); }
};
using TAttributes = std::unique_ptr<liq_attr, TDestroy<liq_attr_destroy>>;
using TSource = std::unique_ptr<liq_image, TDestroy<liq_image_destroy>>;
using TResult = std::unique_ptr<liq_result, TDestroy<liq_result_destroy>>;

/// The library's own way to fail is to run out of memory.
template <class T> T NotNull(T object) {
  if (!object) throw std::bad_alloc();
  return object;
}
void Check(liq_error error) {
  if (error != LIQ_OK) throw std::bad_alloc();
}

// Needs a picture with four bytes a pixel and alpha in the last, as RGBA8888 has it. An alpha of
// 127 becomes 0 and 128 becomes 255; the colour bytes stay.
void RemoveHalfTransparency(QImage &picture) {
  for (int y = 0; y < picture.height(); y++) {
    uchar *pixel = picture.scanLine(y);
    for (int x = 0; x < picture.width(); x++, pixel += 4) pixel[3] = pixel[3] < OpaqueFrom ? 0 : 255;
  }
}

} // namespace

std::optional<QImage> ExactPalette(const QImage &picture) {
  const QImage source = picture.convertToFormat(QImage::Format_ARGB32);
  QImage result(source.size(), QImage::Format_Indexed8);
  QHash<QRgb, int> places;
  QList<QRgb> palette;
  for (int y = 0; y < source.height(); y++) {
    const auto *row = reinterpret_cast<const QRgb *>(source.constScanLine(y));
    uchar *target = result.scanLine(y);
    for (int x = 0; x < source.width(); x++) {
      // Runs of one colour skip the hash lookup. Raw values are compared, so two transparent
      // pixels with different hidden colours still meet in the lookup below.
      if (x > 0 && row[x] == row[x - 1]) {
        target[x] = target[x - 1];
        continue;
      }
      const QRgb color = qAlpha(row[x]) == 0 ? 0 : row[x]; // nobody sees what colour is transparent
      auto place = places.constFind(color);
      if (place == places.constEnd()) {
        // Indices go from 0 to 255 and must fit a uchar, so one more colour ends the attempt.
        if (palette.size() == MaxColors) return std::nullopt;
        place = places.insert(color, int(palette.size()));
        palette.append(color);
      }
      target[x] = uchar(*place);
    }
  }
  result.setColorTable(palette);
  return result;
}

QImage QuantizePicture(const QImage &picture, bool keepsHalfTransparency) {
  constexpr qint64 Large = 6'000'000; // pixels: the best palette would take seconds
  QImage source = picture.convertToFormat(QImage::Format_RGBA8888);
  if (!keepsHalfTransparency) RemoveHalfTransparency(source);
  omp_set_num_threads(1); // several wait for each other in busy loops, which takes seconds when other programs work too
  const TAttributes attributes(NotNull(liq_attr_create()));
  // 3000 x 2000 pixels are exactly the limit and still get the default speed.
  if (qint64(source.width()) * source.height() > Large) Check(liq_set_speed(attributes.get(), 8));
  // The library reads these pixels in place, so `source` must live longer than `pixels` and stay
  // unchanged; the order of declaration sees to that.
  const TSource pixels(
      NotNull(liq_image_create_rgba(attributes.get(), source.constBits(), source.width(), source.height(), 0)));
  liq_result *quantized = nullptr;
  Check(liq_image_quantize(pixels.get(), attributes.get(), &quantized));
  const TResult result(quantized);
  Check(liq_set_dithering_level(quantized, 1));

  QImage indexed(source.size(), QImage::Format_Indexed8);
  std::vector<uchar *> rows;
  // QImage pads its rows to multiples of four bytes: at a width of 5 a row takes 8. Hence a
  // pointer for each row.
  for (int y = 0; y < indexed.height(); y++) rows.push_back(indexed.scanLine(y));
  Check(liq_write_remapped_image_rows(quantized, pixels.get(), rows.data()));
  QList<QRgb> palette;
  const liq_palette &found = *liq_get_palette(quantized); // final only now
  for (unsigned i = 0; i < found.count; i++) {
    const liq_color &color = found.entries[i];
    // An entry can be a mean of opaque and transparent pixels, so the threshold is applied again
    // to the palette.
    const int alpha = keepsHalfTransparency ? color.a : color.a < OpaqueFrom ? 0 : 255;
    palette.append(alpha == 0 ? 0 : qRgba(color.r, color.g, color.b, alpha));
  }
  indexed.setColorTable(palette);
  return indexed;
}

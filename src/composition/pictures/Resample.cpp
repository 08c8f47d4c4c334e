/*
 * Resizes pictures in premultiplied ARGB32 and gives them back in a 32-bit format with or without
 * alpha, as the original had it. LanczosResize works out the weights for columns and rows
 * beforehand, resizes each source row in width when it is first needed, and adds up those rows by
 * their weights. SmoothPNGResize leaves smaller sizes to Qt and mixes four neighbours itself for
 * the others.
 */
#include "composition/pictures/Resample.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace {

constexpr double Radius = 3;
constexpr size_t Channels = 4;

// A sinc under a wider sinc as its window. At 0 the formula would divide 0 by 0, so the limit 1 is
// given directly.
double Lanczos(double x) {
  if (x == 0) return 1;
  if (std::abs(x) >= Radius) return 0;
  const double angle = std::numbers::pi * x;
  return Radius * std::sin(angle) * std::sin(angle / Radius) / (angle * angle);
}

struct TTaps {
  int First;
  std::vector<float> Weights;
};

/// Which pixels of a line, and how much of each, make every pixel of the new line.
std::vector<TTaps> MakeTaps(int from, int to) {
  // When the picture shrinks, the filter widens with it, so that no source pixel is skipped. From
  // 100 to 50 pixels scale and reach are 2, and a new pixel draws on up to 6 old ones to each
  // side.
  const double scale = double(from) / to, reach = std::max(scale, 1.0);
  std::vector<TTaps> result(static_cast<size_t>(to));
  for (int i = 0; i < to; i++) {
    // Pixel centres lie at halves. From 100 to 50 the new pixel 0 is centred at 0.5, between the
    // old 0 and 1; its taps would start at -5, are cut to 0 and end at 6.
    const double center = (i + 0.5) * scale - 0.5;
    const int first = std::max(0, int(std::ceil(center - Radius * reach)));
    const int last = std::min(from - 1, int(std::floor(center + Radius * reach)));
    TTaps &taps = result[size_t(i)];
    taps.First = first;
    double sum = 0;
    // Dividing by the sum makes the weights add up to 1, also where the border cuts taps off;
    // otherwise edges would get darker or lighter.
    for (int at = first; at <= last; at++) sum += Lanczos((at - center) / reach);
    for (int at = first; at <= last; at++) taps.Weights.push_back(float(Lanczos((at - center) / reach) / sum));
  }
  return result;
}

void ResizeRow(const uchar *row, const std::vector<TTaps> &columns, float *target) {
  for (const TTaps &taps : columns) {
    float sums[Channels] = {};
    const uchar *pixel = row + size_t(taps.First) * Channels;
    for (const float weight : taps.Weights)
      for (size_t c = 0; c < Channels; c++) sums[c] += weight * float(*pixel++);
    target = std::copy_n(sums, Channels, target);
  }
}

/// The filter overshoots; no colour may exceed its opacity.
void StoreRow(const std::vector<float> &sums, uchar *target) {
  // Premultiplied colours must not exceed alpha: with an alpha of 100, a colour sum of 103.4 is
  // stored as 100. Negative sums become 0.
  const auto level = [](float sum, int most) { return uchar(std::clamp(int(std::lround(sum)), 0, most)); };
  for (size_t i = 0; i < sums.size(); i += Channels) {
    const QRgb alpha = level(sums[i + 3], 255);
    for (size_t c = 0; c < 3; c++) target[i + c] = level(sums[i + c], int(alpha));
    target[i + 3] = uchar(alpha);
  }
}

QImage::Format FormatLike(const QImage &picture) {
  return picture.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32;
}

} // namespace

QImage LanczosResize(const QImage &picture, QSize size) {
  const QImage source = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
  const std::vector<TTaps> columns = MakeTaps(source.width(), size.width());
  const std::vector<TTaps> rows = MakeTaps(source.height(), size.height());
  QImage result(size, QImage::Format_ARGB32_Premultiplied);
  const size_t length = size_t(size.width()) * Channels;
  // Only the rows that the present one needs are kept, each in the place of one that is done with.
  size_t kept = 0;
  // The row with the most taps decides how many lines are held at once.
  for (const TTaps &taps : rows) kept = std::max(kept, taps.Weights.size());
  std::vector<std::vector<float>> lines(kept, std::vector<float>(length));
  int ready = 0;
  std::vector<float> sums(length);
  for (int y = 0; y < size.height(); y++) {
    const TTaps &taps = rows[size_t(y)];
    // `ready` is the next source row to resize. The ranges of taps move only downwards, so a line
    // that is overwritten is no longer needed: with 7 kept, row 9 takes slot 2 from row 2.
    for (; ready < taps.First + int(taps.Weights.size()); ready++)
      ResizeRow(source.constScanLine(ready), columns, lines[size_t(ready) % kept].data());
    std::ranges::fill(sums, 0.f);
    for (size_t i = 0; i < taps.Weights.size(); i++) {
      const std::vector<float> &line = lines[(size_t(taps.First) + i) % kept];
      for (size_t x = 0; x < length; x++) sums[x] += taps.Weights[i] * line[x];
    }
    StoreRow(sums, result.scanLine(y));
  }
  return result.convertToFormat(FormatLike(picture));
}

QImage SmoothPNGResize(const QImage &picture, QSize size) {
  const QImage source = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
  // One shorter side is enough to leave the whole job to Qt, even if the other side grows.
  if (size.width() < source.width() || size.height() < source.height())
    return source.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation).convertToFormat(FormatLike(picture));
  QImage result(size, QImage::Format_ARGB32_Premultiplied);
  // The first new pixel falls exactly on the first old one. From 3 to 6 pixels the step is 1/3,
  // and the last new pixel lies at 1.67, between the old 1 and 2. A source one pixel wide has a
  // step of 0, and the limit on `right` keeps it inside.
  const double stepX = double(source.width() - 1) / size.width(), stepY = double(source.height() - 1) / size.height();
  for (int y = 0; y < size.height(); y++) {
    const int top = int(y * stepY), bottom = std::min(top + 1, source.height() - 1);
    const double low = y * stepY - top;
    const uchar *upper = source.constScanLine(top), *lower = source.constScanLine(bottom);
    uchar *target = result.scanLine(y);
    for (int x = 0; x < size.width(); x++) {
      const int left = int(x * stepX), right = std::min(left + 1, source.width() - 1);
      const double far = x * stepX - left;
      const size_t a = size_t(left) * Channels, b = size_t(right) * Channels;
      // The four weights are not negative and add up to 1, so the result needs no clamping, and
      // colours stay within alpha.
      for (size_t c = 0; c < Channels; c++)
        *target++ = uchar(std::lround((upper[a + c] * (1 - far) + upper[b + c] * far) * (1 - low) +
                                      (lower[a + c] * (1 - far) + lower[b + c] * far) * low));
    }
  }
  return result.convertToFormat(FormatLike(picture));
}

#include "composition/pictures/Quantize.h"
#include <QHash>
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace {

constexpr int MaxColors = 256;
constexpr int TreeDepth = 5; // levels of the octree: 32 steps a channel
constexpr int OpaqueFrom = 128;

struct TCell {
  uint64_t Count = 0, Red = 0, Green = 0, Blue = 0;

  void Add(const TCell &other) { Count += other.Count, Red += other.Red, Green += other.Green, Blue += other.Blue; }
  QRgb Mean() const { return qRgb(int(Red / Count), int(Green / Count), int(Blue / Count)); }
};

size_t CellIndex(int red, int green, int blue, int level) {
  const int shift = 8 - level;
  return size_t(red >> shift) << (2 * level) | size_t(green >> shift) << level | size_t(blue >> shift);
}

size_t ParentIndex(size_t index, int level) {
  const size_t mask = (size_t(1) << level) - 1;
  const size_t red = index >> (2 * level), green = index >> level & mask, blue = index & mask;
  return (red >> 1) << (2 * (level - 1)) | (green >> 1) << (level - 1) | blue >> 1;
}

std::vector<TCell> CountColors(const QImage &picture) {
  std::vector<TCell> cells(size_t(1) << (3 * TreeDepth));
  for (int y = 0; y < picture.height(); y++) {
    const auto *row = reinterpret_cast<const QRgb *>(picture.constScanLine(y));
    for (int x = 0; x < picture.width(); x++) {
      if (qAlpha(row[x]) < OpaqueFrom) continue;
      const int red = qRed(row[x]), green = qGreen(row[x]), blue = qBlue(row[x]);
      cells[CellIndex(red, green, blue, TreeDepth)].Add({1, uint64_t(red), uint64_t(green), uint64_t(blue)});
    }
  }
  return cells;
}

/// Joins the rarest neighbours, deepest level first, until the leaves fit.
QList<QRgb> OctreePalette(const QImage &picture, size_t limit) {
  std::vector<TCell> leaves = CountColors(picture), finished;
  const auto filled = [](const std::vector<TCell> &cells) {
    return size_t(std::ranges::count_if(cells, [](const TCell &cell) { return cell.Count > 0; }));
  };
  size_t count = filled(leaves);
  for (int level = TreeDepth; count > limit; level--) {
    std::vector<TCell> parents(size_t(1) << (3 * (level - 1)));
    std::vector<size_t> children(parents.size()), order;
    for (size_t i = 0; i < leaves.size(); i++) {
      if (leaves[i].Count == 0) continue;
      const size_t parent = ParentIndex(i, level);
      if (children[parent]++ == 0) order.push_back(parent);
      parents[parent].Add(leaves[i]);
    }
    std::ranges::sort(order, {}, [&](size_t parent) { return parents[parent].Count; });
    std::vector<bool> joined(parents.size());
    for (const size_t parent : order) {
      if (count <= limit) break;
      joined[parent] = true;
      count -= children[parent] - 1;
    }
    if (count <= limit) {
      for (size_t i = 0; i < leaves.size(); i++)
        if (leaves[i].Count > 0 && !joined[ParentIndex(i, level)]) finished.push_back(leaves[i]);
      for (size_t i = 0; i < parents.size(); i++)
        if (!joined[i]) parents[i] = {};
    }
    leaves = std::move(parents);
  }
  QList<QRgb> palette;
  for (const auto *cells : {&finished, &leaves})
    for (const TCell &cell : *cells)
      if (cell.Count > 0) palette.append(cell.Mean());
  return palette;
}

/// The nearest colour of a palette; looked up once for each of 64 steps a channel.
class TNearest {
public:
  explicit TNearest(const QList<QRgb> &palette) : palette_(palette), known_(size_t(1) << 18, -1) {}

  int Of(int red, int green, int blue) {
    int16_t &known = known_[CellIndex(red, green, blue, 6)];
    if (known < 0) known = int16_t(Search(red, green, blue));
    return known;
  }

private:
  int Search(int red, int green, int blue) const {
    int best = 0, smallest = INT32_MAX;
    for (int i = 0; i < palette_.size(); i++) {
      const int r = qRed(palette_[i]) - red, g = qGreen(palette_[i]) - green, b = qBlue(palette_[i]) - blue;
      if (const int distance = r * r + g * g + b * b; distance < smallest) smallest = distance, best = i;
    }
    return best;
  }

  const QList<QRgb> &palette_;
  std::vector<int16_t> known_;
};

using TError = std::array<int, 3>; // in 32nds

void Spread(std::vector<TError> &row, std::vector<TError> &below, size_t at, const TError &missed) {
  for (size_t c = 0; c < 3; c++) {
    row[at + 1][c] += missed[c] * 8, row[at + 2][c] += missed[c] * 4;
    below[at - 2][c] += missed[c] * 2, below[at - 1][c] += missed[c] * 4, below[at][c] += missed[c] * 8;
    below[at + 1][c] += missed[c] * 4, below[at + 2][c] += missed[c] * 2;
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
      if (x > 0 && row[x] == row[x - 1]) {
        target[x] = target[x - 1];
        continue;
      }
      const QRgb color = qAlpha(row[x]) == 0 ? 0 : row[x]; // nobody sees what colour is transparent
      auto place = places.constFind(color);
      if (place == places.constEnd()) {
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

QImage QuantizePicture(const QImage &picture) {
  const QImage source = picture.convertToFormat(QImage::Format_ARGB32);
  const bool transparent = picture.hasAlphaChannel();
  QList<QRgb> palette = OctreePalette(source, size_t(MaxColors - transparent));
  TNearest nearest(palette);
  QImage result(source.size(), QImage::Format_Indexed8);
  constexpr size_t Margin = 2; // so that errors beyond the edges need no test
  std::vector<TError> errors(size_t(source.width()) + 2 * Margin), below(errors.size());
  for (int y = 0; y < source.height(); y++) {
    const auto *row = reinterpret_cast<const QRgb *>(source.constScanLine(y));
    uchar *target = result.scanLine(y);
    for (int x = 0; x < source.width(); x++) {
      if (qAlpha(row[x]) < OpaqueFrom) {
        target[x] = uchar(palette.size());
        continue;
      }
      const size_t at = size_t(x) + Margin;
      const auto wanted = [&](int channel, size_t c) { return std::clamp(channel + errors[at][c] / 32, 0, 255); };
      const int red = wanted(qRed(row[x]), 0), green = wanted(qGreen(row[x]), 1), blue = wanted(qBlue(row[x]), 2);
      const int index = nearest.Of(red, green, blue);
      target[x] = uchar(index);
      const QRgb chosen = palette[index];
      Spread(errors, below, at, {red - qRed(chosen), green - qGreen(chosen), blue - qBlue(chosen)});
    }
    errors.swap(below);
    std::ranges::fill(below, TError{});
  }
  if (transparent) palette.append(qRgba(0, 0, 0, 0));
  result.setColorTable(palette);
  return result;
}

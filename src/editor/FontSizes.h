// The sizes of letters that the editor offers: the seven of HTML, named by their points.
#pragma once
#include <array>
#include <cmath>
#include <string_view>

constexpr std::array<int, 7> FontPoints{8, 10, 12, 14, 18, 24, 36};

/// The entry for what the caret stands in: that of its HTML size (1 to 7), else (0) the last one not larger than a style's
/// size. -1 for letters smaller than all of them.
inline int FontSizeEntry(int htmlSize, double pixels) {
  if (htmlSize >= 1 && htmlSize <= 7) return htmlSize - 1;
  const int points = int(std::lround(pixels * 72 / 96));
  int entry = -1;
  for (size_t i = 0; i < FontPoints.size(); ++i)
    if (FontPoints[i] <= points) entry = int(i);
  return entry;
}

// The sizes of letters that the editor offers: the seven of HTML, named by their points.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

constexpr std::array<int, 7> FontPoints{8, 10, 12, 14, 18, 24, 36};

/// The entry for what the caret stands in: that of its HTML size (1 to 7), else (0) the nearest to a style's size. -1 for
/// letters smaller than all of them.
inline int FontSizeEntry(int htmlSize, double pixels) {
  if (htmlSize >= 1 && htmlSize <= 7) return htmlSize - 1;
  const double points = pixels * 72 / 96;
  if (std::lround(points) < FontPoints.front()) return -1;
  const auto isNearer = [&](int one, int other) { return std::abs(one - points) < std::abs(other - points); };
  return int(std::ranges::min_element(FontPoints, isNearer) - FontPoints.begin());
}

/*
 * Shifts colours towards light or dark by taking them apart into hue, saturation and lightness,
 * moving the lightness and putting them together again. MakeShades does this once for each per
 * cent, and ShadeAt turns a place on a strip into an index into that table. Only the low 24 bits
 * of a colour are read, with red in the lowest byte, so system colours have to be resolved before.
 */
#include "reports/map/MapColors.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr int HSLRange = 240;
// Short of white at 240 and black at 0, so that the ends of a scale keep some of their hue.
constexpr int LightLimit = 215, DarkLimit = 50;

/// Halves to even, as the processor rounds.
int Round(double value) { return static_cast<int>(std::nearbyint(value)); }

// The hue counts in turns and is wrapped, as callers shift it by a third. From 0 to 1 the channel
// rises from m1 to m2, holds, falls and stays at m1.
double HueToRGB(double m1, double m2, double hue) {
  if (hue < 0) hue += 1;
  if (hue > 1) hue -= 1;
  if (6 * hue < 1) return m1 + (m2 - m1) * hue * 6;
  if (2 * hue < 1) return m2;
  if (3 * hue < 2) return m1 + (m2 - m1) * (2.0 / 3 - hue) * 6;
  return m1;
}

TColorRef Channels(double red, double green, double blue) {
  const auto byte = [](double value) { return static_cast<TColorRef>(std::clamp(Round(value * 255), 0, 255)); };
  return byte(red) | byte(green) << 8 | byte(blue) << 16;
}

} // namespace

THsl RGBtoHSLRange(TColorRef color) {
  const double red = (color & 0xFF) / 255.0, green = (color >> 8 & 0xFF) / 255.0, blue = (color >> 16 & 0xFF) / 255.0;
  const double most = std::max({red, green, blue}), least = std::min({red, green, blue});
  const double lightness = (most + least) / 2, range = most - least;
  double hue = 0, saturation = 0;
  // Grey has no range: it would divide by zero, so it keeps hue and saturation 0. Pure red gives
  // 0, 240, 120, pure blue 159, 240, 120.
  if (range > 0) {
    saturation = lightness < 0.5 ? range / (most + least) : range / (2 - most - least);
    hue = most == red ? (green - blue) / range : most == green ? (blue - red) / range + 2 : (red - green) / range + 4;
    hue /= 6;
    if (hue < 0) hue += 1;
  }
  return {Round((HSLRange - 1) * hue), Round(HSLRange * saturation), Round(HSLRange * lightness)};
}

TColorRef HSLRangeToRGB(const THsl &color) {
  const double hue = color.Hue / double(HSLRange - 1), saturation = color.Saturation / double(HSLRange),
               lightness = color.Lightness / double(HSLRange);
  if (saturation == 0) return Channels(lightness, lightness, lightness);
  const double m2 = lightness <= 0.5 ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
  const double m1 = 2 * lightness - m2;
  return Channels(HueToRGB(m1, m2, hue + 1.0 / 3), HueToRGB(m1, m2, hue), HueToRGB(m1, m2, hue - 1.0 / 3));
}

TColorRef HSLLighten(TColorRef color, int percent, int limit) {
  THsl hsl = RGBtoHSLRange(color);
  // Lightness 120 with 20 per cent towards 215 becomes 120 + 19 = 139. A colour beyond the limit
  // moves back to it.
  hsl.Lightness += Round((limit - hsl.Lightness) / 100.0 * percent);
  return HSLRangeToRGB(hsl);
}

TColorRef HSLDarken(TColorRef color, int percent, int limit) {
  THsl hsl = RGBtoHSLRange(color);
  // Lightness 120 with 50 per cent towards 50 becomes 120 - 35 = 85.
  hsl.Lightness -= Round((hsl.Lightness - limit) / 100.0 * percent);
  return HSLRangeToRGB(hsl);
}

TShades MakeShades(TColorRef base, bool lighten) {
  TShades shades{};
  for (int percent = 0; percent <= 100; ++percent)
    shades[static_cast<size_t>(percent)] =
        lighten ? HSLLighten(base, percent, LightLimit) : HSLDarken(base, percent, DarkLimit);
  return shades;
}

// Place 50 of 200 gives 25. Places outside the strip get 0 or 100, and a length of 0 counts as 1.
int ShadeAt(int place, int length) { return std::clamp(Round(place * 100.0 / std::max(length, 1)), 0, 100); }

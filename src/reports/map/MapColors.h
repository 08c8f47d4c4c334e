// Colours as the map's settings hold them: 0x00BBGGRR, or 0x80000000 and the number of a system colour.
//
// Hue, saturation and lightness count from 0 to 240 (the hue to 239), as in colour dialogs of old.
#pragma once
#include <array>
#include <cstdint>

using TColorRef = uint32_t;

struct THsl {
  int Hue = 0, Saturation = 0, Lightness = 0;
};
THsl RGBtoHSLRange(TColorRef color);
TColorRef HSLRangeToRGB(const THsl &color);
/// The colour with its lightness moved by so many per cent of the way to the limit.
TColorRef HSLLighten(TColorRef color, int percent, int limit);
TColorRef HSLDarken(TColorRef color, int percent, int limit);

/// A colour for each percentage: the base colour at 0, light or dark at 100.
using TShades = std::array<TColorRef, 101>;
TShades MakeShades(TColorRef base, bool lighten);
/// The shade at `place` of a strip that shows them from its start to its end.
int ShadeAt(int place, int length);

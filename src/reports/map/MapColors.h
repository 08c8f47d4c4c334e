// Colours as the map's settings hold them: 0x00BBGGRR, or 0x80000000 and the number of a system colour.
//
// Hue, saturation and lightness count from 0 to 240 (the hue to 239), as in colour dialogs of old.
#pragma once
#include <array>
#include <cstdint>

using TColorRef = uint32_t;

/// The colour with its lightness moved by so many per cent of the way to the limit.
TColorRef HSLTowards(TColorRef color, int percent, int limit);

/// A colour for each percentage: the base colour at 0, light or dark at 100.
using TShades = std::array<TColorRef, 101>;
TShades MakeShades(TColorRef base, bool lighten);

/*
 * Converts a picture of three bytes per pixel into one of single bytes that index a list of
 * colours. WithPalette collects the exact colours as it goes and gives up at the 257th, when
 * WithFewerColours starts again from the first pixel. That one counts pixels in 32768 coarse
 * shades, splits the shades into at most 256 groups and gives each group its average colour. The
 * groups are spans over one vector of shades, which has to keep its place and size while they
 * live.
 */
#include "reports/statistics/PalettePicture.h"
#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>

namespace {

constexpr size_t MostColours = 256;

uint32_t ColourAt(const TReportBitmap &picture, size_t pixel) {
  // Through uint8_t, because a plain char may be signed and a byte above 127 would then fill the
  // upper bits as well.
  const auto part = [&](size_t i) { return uint32_t(static_cast<uint8_t>(picture.Pixels[pixel * 3 + i])); };
  return part(2) << 16 | part(1) << 8 | part(0);
}

/// Colours that differ in the last three bits of a part alone.
struct TShade {
  uint32_t Number = 0;
  uint64_t Count = 0;
  std::array<uint64_t, 3> Sums{}; // red, green, blue
  // Half the count is added so that the division rounds to the nearest value. The count must not
  // be zero, which is why unused shades are erased before any group is made.
  uint8_t Mean(int part) const { return static_cast<uint8_t>((Sums[size_t(part)] + Count / 2) / Count); }
};
// Keeps the upper five bits of each part, red on top: 0xFF8040 gives 31, 16 and 8, packed as
// 0x7E08.
uint32_t ShadeOf(uint32_t colour) { return (colour >> 9 & 0x7C00) | (colour >> 6 & 0x3E0) | (colour >> 3 & 0x1F); }

/// Shades that will be one colour.
struct TGroup {
  std::span<TShade> Shades;
  uint64_t Count = 0;
  int Part = 0, Range = 0; // in which they differ most, and how much

  explicit TGroup(std::span<TShade> shades) : Shades(shades) {
    for (const TShade &shade : shades) Count += shade.Count;
    for (int part = 0; part < 3; ++part) {
      const auto [least, most] = std::ranges::minmax(shades, {}, [part](const TShade &s) { return s.Mean(part); });
      if (const int range = most.Mean(part) - least.Mean(part); range > Range) Part = part, Range = range;
    }
  }
  // Zero means that the group can't be split. Otherwise many pixels and, squared, a wide range
  // bring a group forward.
  uint64_t Weight() const { return Shades.size() < 2 ? 0 : Count * static_cast<uint64_t>(Range) * uint64_t(Range); }
  /// Gives away the half with the higher values.
  TGroup Split() {
    // Sorts the shared vector in place, but only the stretch of this group; those of the others
    // don't overlap it.
    std::ranges::sort(Shades, {}, [this](const TShade &shade) { return shade.Mean(Part); });
    size_t half = 1;
    // Stops near half of the pixels but leaves at least one shade on either side, so neither group
    // is empty. Counts of 10, 10 and 80 give two shades to the lower half and one to the higher.
    for (uint64_t count = Shades[0].Count; half + 1 < Shades.size() && count < Count / 2; ++half)
      count += Shades[half].Count;
    const TGroup higher(Shades.subspan(half));
    *this = TGroup(Shades.first(half));
    return higher;
  }
  uint32_t Colour() const {
    std::array<uint64_t, 3> sums{};
    for (const TShade &shade : Shades)
      for (size_t part = 0; part < 3; ++part) sums[part] += shade.Sums[part];
    uint32_t colour = 0;
    for (const uint64_t sum : sums) colour = colour << 8 | static_cast<uint32_t>((sum + Count / 2) / Count);
    return colour;
  }
};

TPalettePicture WithFewerColours(const TReportBitmap &picture, size_t pixels) {
  std::vector<TShade> all(0x8000);
  for (size_t i = 0; i < pixels; ++i) {
    const uint32_t colour = ColourAt(picture, i);
    TShade &shade = all[ShadeOf(colour)];
    shade.Number = ShadeOf(colour);
    ++shade.Count;
    for (size_t part = 0; part < 3; ++part) shade.Sums[part] += colour >> (16 - 8 * part) & 0xFF;
  }
  std::erase_if(all, [](const TShade &shade) { return shade.Count == 0; });
  std::vector<TGroup> groups{TGroup(all)};
  while (groups.size() < MostColours) {
    const auto widest = std::ranges::max_element(groups, {}, &TGroup::Weight);
    if (widest->Weight() == 0) break;
    // Split changes the group inside the vector, so it has to come before push_back, which may
    // move the groups and leave `widest` dangling.
    const TGroup higher = widest->Split();
    groups.push_back(higher);
  }
  TPalettePicture result;
  std::vector<char> places(0x8000);
  for (const TGroup &group : groups) {
    for (const TShade &shade : group.Shades) places[shade.Number] = static_cast<char>(result.Colours.size());
    result.Colours.push_back(group.Colour());
  }
  result.Pixels.resize(pixels);
  for (size_t i = 0; i < pixels; ++i) result.Pixels[i] = places[ShadeOf(ColourAt(picture, i))];
  return result;
}

} // namespace

TPalettePicture WithPalette(const TReportBitmap &picture) {
  const size_t pixels = picture.Pixels.size() / 3;
  TPalettePicture result;
  result.Pixels.reserve(pixels);
  std::unordered_map<uint32_t, char> places;
  for (size_t i = 0; i < pixels; ++i) {
    const uint32_t colour = ColourAt(picture, i);
    const auto [place, isNew] = places.try_emplace(colour, static_cast<char>(places.size()));
    // The place of a 257th colour wouldn't fit into a byte; the result so far is dropped.
    if (isNew && result.Colours.size() == MostColours) return WithFewerColours(picture, pixels);
    if (isNew) result.Colours.push_back(colour);
    result.Pixels += place->second;
  }
  return result;
}

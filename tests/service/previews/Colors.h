/*
 * Makes squares of one colour and counts the points near a colour, so that tests can measure how
 * much of a picture an area takes up.
 */
#pragma once
#include "service/previews/Pixels.h"
#include <cstdlib>

struct TColor {
  int red, green, blue;
};

/// Points of about this colour.
inline int Count(const TPixels &picture, TColor color) {
  int count = 0;
  for (int y = 0; y < picture.Height(); ++y)
    for (int x = 0; x < picture.Width(); ++x) {
      const uint8_t *point = picture.Row(y) + x * 3;
      // The differences of the three channels must add up to less than 12: {203, 4, 4} still
      // counts as {200, 0, 0}, {204, 4, 4} doesn't.
      count += std::abs(point[0] - color.red) + std::abs(point[1] - color.green) + std::abs(point[2] - color.blue) < 12;
    }
  return count;
}

inline TPixels Square(int side, TColor color) {
  TPixels square(side, side);
  for (int i = 0; i < side * side; ++i) {
    // Counts on from the first row through all others, so rows must follow each other without
    // padding.
    uint8_t *point = square.Row(0) + i * 3;
    point[0] = static_cast<uint8_t>(color.red);
    point[1] = static_cast<uint8_t>(color.green);
    point[2] = static_cast<uint8_t>(color.blue);
  }
  return square;
}

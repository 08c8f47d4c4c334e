// A picture of a shown message. Files that a mail program or its screen has left come from a hostile message: they are
// read within bounds, and what breaks them throws ETovarelle.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class TPixels {
public:
  TPixels(int width, int height) : width_(width), height_(height), rows_(size_t(width) * size_t(height) * 3) {}
  static TPixels OfPng(const std::string &file);
  /// As a virtual screen keeps itself in a file.
  static TPixels OfScreen(const std::string &file);
  /// The pages of a document one below the other.
  static TPixels OfPages(const std::vector<std::string> &files);
  std::string Png() const;

  int Width() const { return width_; }
  int Height() const { return height_; }
  /// Red, green and blue of each point.
  const uint8_t *Row(int y) const { return rows_.data() + size_t(y) * size_t(width_) * 3; }
  uint8_t *Row(int y) { return rows_.data() + size_t(y) * size_t(width_) * 3; }

  TPixels Part(int left, int top, int width, int height) const;
  /// Without the empty rows at the bottom, but for a margin.
  TPixels WithoutEmptyEnd() const;
  /// The upper part, as far as it fits a square of this size.
  TPixels Thumbnail(int side) const;

private:
  int width_, height_;
  std::vector<uint8_t> rows_;
};

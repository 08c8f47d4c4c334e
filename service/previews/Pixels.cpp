/*
 * Turns picture files of three kinds into rows of red, green and blue bytes, and such rows back
 * into PNG. The readers check width and height before they reserve memory for the points, and
 * throw ETovarelle when a file doesn't hold what it announces. Rows lie in one block without gaps,
 * so libpng and memcpy can fill it directly. Pages of a document lose their empty end before they
 * are joined.
 */
#include "service/previews/Pixels.h"
#include "base/Errors.h"
#include "base/Files.h"
#include <algorithm>
#include <charconv>
#include <cstring>
#include <png.h>

namespace {

constexpr int widest = 4000, highest = 20'000, margin = 24;

void CheckSize(int64_t width, int64_t height) {
  if (width < 1 || height < 1 || width > widest || height > highest) throw ETovarelle("A picture of no use");
}

/// "P6 800 600 255 " and the points.
TPixels OfPortable(const std::string &file) {
  const std::string bytes = ReadFile(file);
  size_t at = 2;
  // Skips blanks, reads one number and leaves `at` behind it. Without digits, or when the number
  // doesn't fit an int, the value stays 0, which CheckSize or the test of the depth refuses.
  const auto number = [&] {
    while (at < bytes.size() && (bytes[at] == ' ' || bytes[at] == '\n')) ++at;
    int value = 0;
    at = static_cast<size_t>(std::from_chars(bytes.data() + at, bytes.data() + bytes.size(), value).ptr - bytes.data());
    return value;
  };
  if (!bytes.starts_with("P6")) throw ETovarelle("No page");
  const int width = number(), height = number(), depth = number();
  CheckSize(width, height);
  TPixels page(width, height);
  const size_t size = size_t(width) * size_t(height) * 3;
  // One character separates the depth from the points, hence ++at. In "P6 800 600 255 " the depth
  // ends before index 14, so the points start at 15 and 1,440,000 bytes must follow.
  if (depth != 255 || bytes.size() < ++at + size) throw ETovarelle("A page was cut");
  std::memcpy(page.Row(0), bytes.data() + at, size);
  return page;
}

} // namespace

TPixels TPixels::OfPng(const std::string &file) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&image, file.c_str()))
    throw ETovarelle(std::string("No picture: ") + image.message);
  // Up to 80,000 rows are decoded, but no more than 20,000 are kept: a picture of 600 by 30,000 is
  // read whole and then cut to 36,000,000 bytes.
  const int64_t height = std::min<int64_t>(image.height, highest);
  if (image.width < 1 || image.width > widest || image.height > 4 * highest) {
    // libpng holds the opened file until the picture is finished, so leaving before that has to
    // free it.
    png_image_free(&image);
    throw ETovarelle("A picture of no use");
  }
  image.format = PNG_FORMAT_RGB;
  TPixels whole(static_cast<int>(image.width), static_cast<int>(image.height));
  // The result has no transparency: what is transparent in the file is laid over white.
  const png_color white{255, 255, 255};
  if (!png_image_finish_read(&image, &white, whole.rows_.data(), 0, nullptr))
    throw ETovarelle(std::string("No picture: ") + image.message);
  whole.rows_.resize(size_t(whole.width_) * size_t(height) * 3);
  whole.height_ = static_cast<int>(height);
  return whole;
}

TPixels TPixels::OfScreen(const std::string &file) {
  const std::string bytes = ReadFile(file);
  // Numbers are stored with the highest byte first. In a file of less than 100 bytes each field
  // reads as 0, so CheckSize throws.
  const auto field = [&](size_t index) {
    uint32_t value = 0;
    if (bytes.size() >= 100) std::memcpy(&value, bytes.data() + index * 4, 4);
    return static_cast<int64_t>(__builtin_bswap32(value));
  };
  const int64_t width = field(4), height = field(5), line = field(12), start = field(0) + field(19) * 12;
  CheckSize(width, height);
  if (field(11) != 32 || line < width * 4 || static_cast<int64_t>(bytes.size()) < start + line * height)
    throw ETovarelle("The screen was cut");
  TPixels screen(static_cast<int>(width), static_cast<int>(height));
  for (int y = 0; y < screen.height_; ++y) {
    // A row in the file may be longer than its points, so rows are found by `line`. Each point
    // takes four bytes, with the three colors in reverse order.
    const auto from = reinterpret_cast<const uint8_t *>(bytes.data() + start + line * y);
    uint8_t *to = screen.Row(y);
    for (int x = 0; x < screen.width_; ++x)
      for (int color = 0; color < 3; ++color) to[x * 3 + color] = from[x * 4 + 2 - color];
  }
  return screen;
}

TPixels TPixels::OfPages(const std::vector<std::string> &files) {
  std::vector<TPixels> pages;
  int width = 1, height = 0;
  for (const std::string &file : files) {
    if (height >= highest) break;
    pages.push_back(OfPortable(file).WithoutEmptyEnd());
    width = std::max(width, pages.back().width_);
    height += pages.back().height_;
  }
  // Without pages this is a single white point. Narrower pages leave white at their right, and
  // rows beyond the highest are dropped.
  TPixels all(width, std::clamp(height, 1, highest));
  std::ranges::fill(all.rows_, uint8_t{255});
  int y = 0;
  for (const TPixels &page : pages)
    for (int row = 0; row < page.height_ && y < all.height_; ++row, ++y)
      std::memcpy(all.Row(y), page.Row(row), size_t(page.width_) * 3);
  return all;
}

std::string TPixels::Png() const {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = static_cast<png_uint_32>(width_);
  image.height = static_cast<png_uint_32>(height_);
  image.format = PNG_FORMAT_RGB;
  image.flags = PNG_IMAGE_FLAG_FAST;
  // The first call has no buffer and only tells the size; the second writes and corrects it.
  png_alloc_size_t size = 0;
  if (!png_image_write_to_memory(&image, nullptr, &size, 0, rows_.data(), 0, nullptr)) throw ETovarelle(image.message);
  std::string bytes(size, '\0');
  if (!png_image_write_to_memory(&image, bytes.data(), &size, 0, rows_.data(), 0, nullptr))
    throw ETovarelle(image.message);
  bytes.resize(size);
  return bytes;
}

TPixels TPixels::Part(int left, int top, int width, int height) const {
  // Clamping keeps at least one point and stays inside: of 100 columns, left 90 and width 50 give
  // 10.
  left = std::clamp(left, 0, width_ - 1);
  top = std::clamp(top, 0, height_ - 1);
  TPixels part(std::clamp(width, 1, width_ - left), std::clamp(height, 1, height_ - top));
  for (int y = 0; y < part.height_; ++y) std::memcpy(part.Row(y), Row(top + y) + left * 3, size_t(part.width_) * 3);
  return part;
}

TPixels TPixels::WithoutEmptyEnd() const {
  // Empty means equal to the last row, whatever its color. If the last 300 of 1000 rows are equal,
  // `end` becomes 700 and 724 rows stay.
  const size_t size = size_t(width_) * 3;
  int end = height_;
  while (end > 1 && std::memcmp(Row(end - 1), Row(height_ - 1), size) == 0) --end;
  return Part(0, 0, width_, std::min(end + margin, height_));
}

TPixels TPixels::Thumbnail(int side) const {
  const int shown = std::min(height_, width_); // a long message would be a thread
  // Never below 1, so small pictures aren't enlarged. For 896 by 3000 and side 224 the step is 4:
  // the upper 896 rows become 224 by 224, each point the mean of 16.
  const double step = std::max(1.0, static_cast<double>(std::max(width_, shown)) / side);
  TPixels small(std::max(1, static_cast<int>(width_ / step)), std::max(1, static_cast<int>(shown / step)));
  for (int y = 0; y < small.height_; ++y)
    for (int x = 0; x < small.width_; ++x) {
      const int top = static_cast<int>(y * step), left = static_cast<int>(x * step);
      // At least one row and one column are summed, so the division below never meets zero.
      const int bottom = std::clamp(static_cast<int>((y + 1) * step), top + 1, height_);
      const int right = std::clamp(static_cast<int>((x + 1) * step), left + 1, width_);
      int sum[3] = {};
      for (int row = top; row < bottom; ++row)
        for (int column = left * 3; column < right * 3; ++column) sum[column % 3] += Row(row)[column];
      for (int color = 0; color < 3; ++color)
        small.Row(y)[x * 3 + color] = static_cast<uint8_t>(sum[color] / ((bottom - top) * (right - left)));
    }
  return small;
}

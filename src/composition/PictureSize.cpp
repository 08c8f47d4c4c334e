/*
 * Holds the width and height at which a picture is shown beside the pixels it has itself, and
 * converts between attributes, pixels and percent. While proportions are kept and both measures
 * are in pixels, a change to one works out the other from the picture's own shape. A measure of 0
 * leaves it to the page to work that one out. On the way back to attributes, a measure equal to
 * the picture's own is left out.
 */
#include "composition/PictureSize.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cmath>

namespace {

// The limit for what attributes say. Most in the header repeats the number, so change both
// together.
constexpr int MaxPixels = 5000;

/// "50%", "200" or "200px".
TPictureSize::TMeasure MeasureOf(const std::string &attribute) {
  TPictureSize::TMeasure measure{.IsPercent = attribute.find('%') != std::string::npos};
  // Leading spaces are skipped to find where the digits end: " 200px" is cut to " 200".
  const size_t digits = attribute.find_first_not_of("0123456789", attribute.find_first_not_of(' '));
  // Limited before it is narrowed to int, so a huge number can't overflow; "150%" becomes 100.
  measure.Value =
      int(std::clamp<int64_t>(converttoint(attribute.substr(0, digits)), 0, measure.IsPercent ? 100 : MaxPixels));
  return measure;
}

int PixelsOf(const TPictureSize::TMeasure &measure, int own) {
  // To the even number in the middle, as the rounding mode says: 50 % of 201 are 100.
  return measure.IsPercent ? int(std::nearbyint(own * measure.Value / 100.)) : measure.Value;
}

} // namespace

// A default QSize is -1 x -1, which becomes 0 x 0 here.
TPictureSize::TPictureSize(QSize own) : own_(own.expandedTo({0, 0})) {
  width_.Value = own_.width();
  height_.Value = own_.height();
}

TPictureSize::TPictureSize(QSize own, const std::string &width, const std::string &height) : TPictureSize(own) {
  const TMeasure w = MeasureOf(width), h = MeasureOf(height);
  // Neither is given: the own size stays, as the other constructor set it.
  if (w.Value == 0 && h.Value == 0) return;
  width_ = w, height_ = h;
  // The page works out the one that is missing.
  if (h.Value == 0 && !w.IsPercent) height_ = {HeightFor(w.Value)};
  // Beside a percent the missing one stays 0, as its pixels depend on the space in the page.
  if (w.Value == 0 && !h.IsPercent) width_ = {WidthFor(h.Value)};
}

int TPictureSize::HeightFor(int width) const {
  // Multiplied in 64 bits and rounded down: 333 wide of a 400 x 300 picture gives 249. An empty
  // picture has no shape and would divide by zero.
  return own_.isEmpty() ? 0 : int(std::min<int64_t>(int64_t(width) * own_.height() / own_.width(), MostHeight()));
}

int TPictureSize::WidthFor(int height) const {
  return own_.isEmpty() ? 0 : int(std::min<int64_t>(int64_t(height) * own_.width() / own_.height(), MostWidth()));
}

bool TPictureSize::IsProportional() const {
  return CanKeepProportions() && std::abs(height_.Value - HeightFor(width_.Value)) <= 1; // others round otherwise
}

void TPictureSize::SetWidth(int value) {
  width_.Value = std::clamp(value, 0, MostWidth());
  if (KeepsProportions()) height_.Value = HeightFor(width_.Value);
}

void TPictureSize::SetHeight(int value) {
  height_.Value = std::clamp(value, 0, MostHeight());
  if (KeepsProportions()) width_.Value = WidthFor(height_.Value);
}

// With 200 x 150 of a 400 x 300 picture, a width in percent becomes 50 % and the height 0, for the
// page to work out. If the height then changes to percent too, it takes over the 50. Back in
// pixels, the height is worked out from the width again.
void TPictureSize::SetUnits(bool widthInPercent, bool heightInPercent) {
  const bool isWidth = widthInPercent != width_.IsPercent, isHeight = heightInPercent != height_.IsPercent;
  if (isWidth) SetUnit(width_, height_, widthInPercent, own_.width());
  if (isHeight) SetUnit(height_, width_, heightInPercent, own_.height());
  if (!keeps_ || !(isWidth || isHeight)) return;
  if (widthInPercent != heightInPercent) (isWidth ? height_ : width_).Value = 0;
  else if (CanKeepProportions() && width_.Value > 0) height_.Value = HeightFor(width_.Value);
  else if (CanKeepProportions()) width_.Value = WidthFor(height_.Value);
}

// Towards percent, a picture shown larger than it is ends at 100. Without an own size the number
// itself is kept, up to 100.
void TPictureSize::SetUnit(TMeasure &measure, const TMeasure &other, bool isPercent, int own) const {
  if (!isPercent) measure.Value = PixelsOf(measure, own);
  else if (measure.Value == 0 && other.IsPercent) measure.Value = other.Value;
  else if (own > 0) measure.Value = std::clamp(int(std::lround(100. * measure.Value / own)), 0, 100);
  else measure.Value = std::min(measure.Value, 100);
  // Set last, because PixelsOf has to see the former unit.
  measure.IsPercent = isPercent;
}

void TPictureSize::KeepProportions(bool keeps) {
  keeps_ = keeps;
  if (!KeepsProportions()) return;
  // 200 x 300 of a 400 x 300 picture becomes 200 x 150, and 400 x 150 becomes 200 x 150 as well.
  // If both were changed and neither is 0, they stay until the next change.
  const bool ownWidth = width_.Value == own_.width(), ownHeight = height_.Value == own_.height();
  if (height_.Value == 0 || (!ownWidth && ownHeight)) height_.Value = HeightFor(width_.Value);
  else if (width_.Value == 0 || (ownWidth && !ownHeight)) width_.Value = WidthFor(height_.Value);
}

TPictureSize TPictureSize::For(QSize own) const {
  TPictureSize size = *this;
  size.own_ = own.expandedTo({0, 0});
  // Worked out by the copy, which already has the new shape.
  if (CanKeepProportions() && !own.isEmpty()) size.height_.Value = size.HeightFor(width_.Value);
  return size;
}

TPictureSize TPictureSize::InFile(QSize own) const {
  TPictureSize size(own);
  // Just a width in pixels below that of the file is taken over; percents and larger widths end in
  // the file's own size.
  if (!width_.IsPercent && width_.Value > 0 && width_.Value < own.width()) size.SetWidth(width_.Value);
  return size;
}

bool TPictureSize::IsOwn() const { return WidthAttribute().empty() && HeightAttribute().empty(); }

QSize TPictureSize::Pixels() const {
  const QSize pixels(PixelsOf(width_, own_.width()), PixelsOf(height_, own_.height()));
  // A single measure of 0 already makes the pair empty, and the own size stands in for it.
  return pixels.isEmpty() ? own_ : pixels;
}

std::string TPictureSize::Attribute(const TMeasure &measure, int own) {
  // 100 % is written even so, since it fills the space in the page and isn't the own size.
  if (measure.Value == 0 || (!measure.IsPercent && measure.Value == own)) return "";
  return std::to_string(measure.Value) + (measure.IsPercent ? "%" : "");
}

/*
 * Converts pixels to places by a centre and a scale, and moves or zooms that window. Y grows
 * northwards on the map but downwards in pixels, hence the opposite signs. Show, ZoomAt and Move
 * end in Bound, which keeps scale and centre within limits.
 */
#include "reports/map/MapFrame.h"
#include <algorithm>

namespace {

constexpr double LeastScale = 10, MostScale = 6000;
/// The land that is drawn; its middle stays in sight.
const TMapBounds Everything = [] {
  TMapBounds bounds;
  bounds.Add(TMapPoint::At(-19, 27));
  bounds.Add(TMapPoint::At(12, 52));
  return bounds;
}();

} // namespace

void TMapFrame::Show(const TMapBounds &bounds) {
  if (bounds.IsEmpty()) return;
  constexpr double share = 0.94;
  Center = {(bounds.Left + bounds.Right) / 2, (bounds.Bottom + bounds.Top) / 2};
  // The tighter side decides. The floor of 1e-3 avoids dividing by zero when the bounds are a
  // single point.
  Scale = share * std::min(Width / std::max(bounds.Right - bounds.Left, 1e-3),
                           Height / std::max(bounds.Top - bounds.Bottom, 1e-3));
  Bound();
}

void TMapFrame::ZoomAt(double x, double y, double factor) {
  const TMapPoint kept = PlaceAt(x, y);
  Scale *= factor;
  Bound();
  // Measured after Bound, since the scale may have been cut and the factor alone would then shift
  // the centre too far.
  const TMapPoint now = PlaceAt(x, y);
  Center = {Center.X + kept.X - now.X, Center.Y + kept.Y - now.Y};
  Bound();
}

void TMapFrame::Move(double x, double y) {
  Center = {Center.X - x / Scale, Center.Y + y / Scale};
  Bound();
}

TMapPoint TMapFrame::PlaceAt(double x, double y) const {
  return {Center.X + (x - Width / 2) / Scale, Center.Y - (y - Height / 2) / Scale};
}

TMapBounds TMapFrame::Bounds() const {
  const TMapPoint topLeft = PlaceAt(0, 0), bottomRight = PlaceAt(Width, Height);
  return {topLeft.X, bottomRight.Y, bottomRight.X, topLeft.Y};
}

void TMapFrame::Bound() {
  Scale = std::clamp(Scale, LeastScale, MostScale);
  Center = {std::clamp(Center.X, Everything.Left, Everything.Right),
            std::clamp(Center.Y, Everything.Bottom, Everything.Top)};
}

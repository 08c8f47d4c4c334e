// The part of the map that a picture shows: between places and pixels.
#pragma once
#include "reports/map/MapData.h"

class TMapFrame {
public:
  double Width = 1, Height = 1; // in pixels
  TMapPoint Center = {1, 50};
  double Scale = 40; // pixels a degree

  /// Shows all of it, with a little room around.
  void Show(const TMapBounds &bounds);
  /// The place under the pixel stays there.
  void ZoomAt(double x, double y, double factor);
  void Move(double x, double y);

  double XOf(const TMapPoint &place) const { return Width / 2 + (place.X - Center.X) * Scale; }
  double YOf(const TMapPoint &place) const { return Height / 2 - (place.Y - Center.Y) * Scale; }
  TMapPoint PlaceAt(double x, double y) const;
  TMapBounds Bounds() const;

private:
  void Bound();
};

// Draws the map: on the screen, into pictures and on paper.
#pragma once
#include "reports/map/MapFrame.h"
#include "reports/map/MapOptions.h"
#include "reports/map/MapSelection.h"
#include "reports/map/TrackingTowns.h"
#include <QColor>

class QImage;
class QPainter;
class QPointF;
class QRectF;
class QSizeF;

/// Of a colour in the settings, which may be one of the desktop.
QColor ToColor(TColorRef color);

class TMapPainter {
public:
  TMapPainter(const TMapData &map, const TTrackingTowns &towns, const TMapSelection &selection,
              const TMapOptions &options, std::string_view legend);

  /// Land, towns and selections within `part` of the picture, in pixels.
  void DrawGround(QPainter &painter, const TMapFrame &frame, const QRectF &part) const;
  /// Names of towns, and in corners what is counted and whom the data come from.
  void DrawLabels(QPainter &painter, const TMapFrame &frame) const;
  /// A circle with what it holds.
  void DrawCircle(QPainter &painter, const TMapFrame &frame, const TMapCircle &circle, const std::string &text) const;
  /// All that `frame` shows in an area of another size, with lines and letters `scale` times as large.
  void DrawPicture(QPainter &painter, const QRectF &area, const TMapFrame &frame, double scale) const;

private:
  void DrawLand(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const;
  void DrawLines(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const;
  void DrawCircles(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const;
  void DrawTowns(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const;
  void DrawNote(QPainter &painter, const TMapFrame &frame, std::string_view note, double size, int place) const;
  QRectF DrawLabel(QPainter &painter, const QPointF &at, const QString &text, bool selected) const;
  QColor Color(MapColor element) const { return ToColor(options_.MapColors[element]); }
  double TownRadius(const TMapFrame &frame, const TMapPoint &place) const;

  const TMapData &map_;
  const TTrackingTowns &towns_;
  const TMapSelection &selection_;
  const TMapOptions &options_;
  const std::string_view legend_;
  TShades shades_;
};

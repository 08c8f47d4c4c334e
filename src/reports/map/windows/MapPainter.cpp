/*
 * Paints the map in layers. DrawGround does land, borders, circles and the dots of towns within a
 * part of the picture; DrawLabels puts names, legend and source on top; DrawPicture runs both for
 * an area of another size. Places become pixels through the TMapFrame that is handed in, and
 * shapes outside the visible bounds are skipped. The public methods save and restore the painter,
 * so the private ones may change its pen, brush and font.
 */
#include "reports/map/windows/MapPainter.h"
#include "shared/Numbers.h"
#include "ui/Look.h"
#include <QFontInfo>
#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <QPalette>
#include <algorithm>
#include <cmath>

namespace {

constexpr double LeastRadius = 3.5, MostRadius = 30; // of a town's dot
constexpr double DenseScale = 90;                    // towns without hits are seen from here on
constexpr size_t MostLabels = 80;
constexpr int LabelSpace = 3;

QPolygonF PixelsOf(const TMapRing &ring, const TMapFrame &frame) {
  QPolygonF pixels;
  pixels.reserve(static_cast<qsizetype>(ring.size()));
  for (const TMapPoint &point : ring) pixels.append({frame.XOf(point), frame.YOf(point)});
  return pixels;
}

QColor Mixed(const QColor &a, const QColor &b, double share) {
  const auto mix = [share](int from, int to) { return static_cast<int>(from + (to - from) * share); };
  return {mix(a.red(), b.red()), mix(a.green(), b.green()), mix(a.blue(), b.blue())};
}

/// In pixels of the picture: points would grow with the dots of a printer, too.
QFont LabelFont(double share = 1) {
  QFont font = Face(Type::Small);
  font.setPixelSize(static_cast<int>(std::lround(QFontInfo(font).pixelSize() * share)));
  return font;
}

} // namespace

QColor ToColor(TColorRef color) {
  constexpr TColorRef System = 0x80000000;
  enum { WindowText = 8, Highlight = 13, HighlightText = 14, TipText = 0x17, TipBackground = 0x18 };
  // Without the top bit the value is a plain colour with red lowest: 0x804020 is red 32, green 64,
  // blue 128. With it, the low byte is the number of a Windows system colour.
  if (!(color & System)) return QColor(color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF);
  const QPalette palette = QGuiApplication::palette();
  switch (color & 0xFF) {
  case WindowText: return palette.color(QPalette::WindowText);
  case Highlight: return palette.color(QPalette::Highlight);
  case HighlightText: return palette.color(QPalette::HighlightedText);
  case TipText: return Colors().text; // tool tips are too dark to lie on a map
  case TipBackground: return Colors().surface;
  default: return palette.color(QPalette::Window);
  }
}

// Holds references and a view, no copies, so what the five arguments refer to has to outlive the
// painter. The shades are worked out here once: a later change of the town colour or of Lighten
// doesn't reach them, while other options are read at each drawing.
TMapPainter::TMapPainter(const TMapData &map, const TTrackingTowns &towns, const TMapSelection &selection,
                         const TMapOptions &options, std::string_view legend)
    : map_(map), towns_(towns), selection_(selection), options_(options), legend_(legend),
      shades_(MakeShades(options.MapColors[MapColor::StatsTowns], options.Lighten)) {}

void TMapPainter::DrawGround(QPainter &painter, const TMapFrame &frame, const QRectF &part) const {
  // Widened by the largest dot, since a town whose centre lies just outside `part` still reaches
  // into it; the clip cuts off the rest.
  const TMapPoint topLeft = frame.PlaceAt(part.left() - MostRadius, part.top() - MostRadius);
  const TMapPoint bottomRight = frame.PlaceAt(part.right() + MostRadius, part.bottom() + MostRadius);
  // Pixels grow downwards and the map's Y upwards, so the lower Y comes from the corner at the
  // bottom right.
  const TMapBounds seen{topLeft.X, bottomRight.Y, bottomRight.X, topLeft.Y};
  painter.save();
  painter.setClipRect(part);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.fillRect(part, Color(MapColor::Background));
  // Each step covers the one before, so the dots of towns end up on top.
  DrawLand(painter, frame, seen);
  DrawLines(painter, frame, seen);
  DrawCircles(painter, frame, seen);
  DrawTowns(painter, frame, seen);
  painter.restore();
}

void TMapPainter::DrawLand(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const {
  const QColor land = Color(MapColor::Brush);
  const QColor quiet = Mixed(land, Color(MapColor::Pen), 0.17);
  // A line of its own colour closes the gaps between neighbours.
  painter.setPen(QPen(quiet, 1));
  painter.setBrush(quiet);
  for (const TMapData::TLand &other : map_.Land)
    if (other.Bounds.Meets(seen)) painter.drawPolygon(PixelsOf(other.Ring, frame));
  for (size_t i = 0; i < map_.Areas.size(); ++i) {
    const TMapData::TArea &area = map_.Areas[i];
    if (!area.Bounds.Meets(seen)) continue;
    const QColor color = selection_.HasArea(static_cast<int>(i)) ? Color(MapColor::BrushSelected) : land;
    QPainterPath path; // an enclave is a hole
    // QPainterPath fills by the odd-even rule unless told otherwise, so a ring within a ring stays
    // open.
    for (const TMapRing &ring : area.Rings) path.addPolygon(PixelsOf(ring, frame));
    painter.setPen(QPen(color, 1));
    painter.setBrush(color);
    painter.drawPath(path);
  }
}

void TMapPainter::DrawLines(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const {
  const int mode = options_.DrawOptions.MapMode;
  painter.setBrush(Qt::NoBrush);
  for (const TMapData::TLine &line : map_.Lines) {
    // Borders of areas are drawn in the modes Departements and Both, those of regions in every
    // mode but France, and lines of other kinds in all modes.
    const bool isArea = line.Kind == MapLine::Area, isRegion = line.Kind == MapLine::Region;
    if (!line.Bounds.Meets(seen) || (isArea && mode != MapMode::Departements && mode != MapMode::Both) ||
        (isRegion && mode == MapMode::France))
      continue;
    painter.setPen(QPen(Color(MapColor::Pen), isArea ? 0.5 : isRegion ? 1.2 : 1));
    painter.drawPolyline(PixelsOf(line.Points, frame));
  }
}

// Goes from metres to kilometres, to units of the map at this place, to pixels. If a kilometre
// takes 4 pixels there, 2500 metres give 10; at 1 pixel the 2.5 is raised to 3.5.
double TMapPainter::TownRadius(const TMapFrame &frame, const TMapPoint &place) const {
  const double kilometers = options_.DrawOptions.TownRadius / 1000.0;
  return std::clamp(kilometers * KilometerAt(place) * frame.Scale, LeastRadius, MostRadius);
}

/// The earlier ones as discs, if that is wanted: then they cover what they took.
void TMapPainter::DrawCircles(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const {
  const TMapCircle *active = selection_.ActiveCircle();
  for (const TMapCircle &circle : selection_.Circles()) {
    const bool isActive = active && circle == *active;
    const QColor color = Color(isActive ? MapColor::SelectedTownActive : MapColor::SelectedTown);
    QColor inside = color;
    inside.setAlpha(!isActive && options_.DrawOptions.ShowSelectionFilled ? 90 : 0);
    const double radius = circle.Kilometers * KilometerAt(circle.Center) * frame.Scale;
    painter.setPen(QPen(color, 1.5));
    painter.setBrush(inside);
    painter.drawEllipse(QPointF(frame.XOf(circle.Center), frame.YOf(circle.Center)), radius, radius);
  }
  // Zoomed out, only towns within circles get a point; without circles there is nothing to look
  // for among all the towns.
  if (frame.Scale < DenseScale && selection_.Circles().empty()) return;
  painter.setPen(Qt::NoPen);
  const QColor plain = Color(MapColor::ExtendedTownNormal), taken = Color(MapColor::SelectedTown),
               takenNow = Color(MapColor::SelectedTownActive);
  const std::vector<TMapCircle> circles = selection_.Circles();
  for (const TMapData::TTown &town : map_.Towns) {
    if (!seen.Has(town.Place)) continue;
    const bool isNow = active && active->Has(town.Place);
    const bool isTaken =
        isNow || std::ranges::any_of(circles, [&](const TMapCircle &circle) { return circle.Has(town.Place); });
    if (!isTaken && frame.Scale < DenseScale) continue;
    painter.setBrush(isNow ? takenNow : isTaken ? taken : plain);
    // Grows with the scale within limits: 45 gives 0.5 and thus 0.8, 135 gives 1.5, 270 gives 3
    // and thus 2.
    const double radius = isTaken ? std::clamp(frame.Scale / DenseScale, 0.8, 2.0) : 1.2;
    painter.drawEllipse(QPointF(frame.XOf(town.Place), frame.YOf(town.Place)), radius, radius);
  }
}

/// Many hits have the full colour, few a shade of it.
void TMapPainter::DrawTowns(QPainter &painter, const TMapFrame &frame, const TMapBounds &seen) const {
  constexpr double PalestShade = 60;
  // Starts at 1, as log1p(0) is 0 and would be the divisor below. All towns count, not just those
  // seen, so a town keeps its colour while the map is moved.
  int64_t most = 1;
  for (const TTrackingTowns::TTown &town : towns_.Towns()) most = std::max(most, town.Hits);
  const QColor edge = ToColor(HSLDarken(options_.MapColors[MapColor::StatsTowns], 80, 50));
  painter.setPen(QPen(edge, 1));
  for (const TTrackingTowns::TTown &town : towns_.Towns()) {
    if (!seen.Has(town.Place)) continue;
    // Logarithms keep a few large numbers from making the others look alike. With 99 as the most,
    // 9 hits give a share of 0.5 and shade 30; the most gives shade 0 and no hits shade 60, so
    // shades_ needs at least 61 entries.
    const double share =
        std::log1p(static_cast<double>(town.Hits)) / std::log1p(static_cast<double>(most)); // of the most
    painter.setBrush(ToColor(shades_[static_cast<size_t>((1 - share) * PalestShade)]));
    const double radius = TownRadius(frame, town.Place);
    painter.drawEllipse(QPointF(frame.XOf(town.Place), frame.YOf(town.Place)), radius, radius);
  }
}

// Labels

QRectF TMapPainter::DrawLabel(QPainter &painter, const QPointF &at, const QString &text, bool selected) const {
  // `at` is the upper left corner. The font is set first because the size is measured with it: a
  // text of 40 by 12 gets a box of 52 by 15.
  painter.setFont(LabelFont());
  const QSizeF size = QFontMetricsF(painter.font()).size(0, text) + QSizeF(4 * LabelSpace, LabelSpace);
  const QRectF box(at, size);
  painter.setPen(Qt::NoPen);
  if (options_.Hints.Shadow) {
    painter.setBrush(QColor(0, 0, 0, 60));
    painter.drawRoundedRect(box.translated(1.5, 1.5), 3, 3);
  }
  painter.setBrush(ToColor(options_.HintColors[selected ? HintColor::SelBkgnd : HintColor::Bkgnd]));
  painter.setPen(QPen(QColor(0x80, 0x80, 0x80), 0.5));
  painter.drawRoundedRect(box, 3, 3);
  painter.setPen(ToColor(options_.HintColors[selected ? HintColor::SelText : HintColor::Text]));
  painter.drawText(box, Qt::AlignCenter, text);
  return box;
}

void TMapPainter::DrawLabels(QPainter &painter, const TMapFrame &frame) const {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  if (options_.Hints.Active) {
    const TMapBounds seen = frame.Bounds();
    std::vector<const TTrackingTowns::TTown *> towns;
    for (const TTrackingTowns::TTown &town : towns_.Towns())
      if (seen.Has(town.Place)) towns.push_back(&town);
    const size_t count = std::min(towns.size(), MostLabels);
    std::partial_sort(towns.begin(), towns.begin() + static_cast<std::ptrdiff_t>(count), towns.end(),
                      [](const auto *a, const auto *b) { return a->Hits > b->Hits; });
    const QFontMetricsF metrics(LabelFont());
    std::vector<QRectF> taken;
    for (size_t i = 0; i < count; ++i) {
      const QString text =
          QString::fromStdString(towns[i]->Name) + "  " + QString::fromStdString(NumberText(towns[i]->Hits));
      const double radius = TownRadius(frame, towns[i]->Place);
      const QPointF at(frame.XOf(towns[i]->Place) + radius + LabelSpace,
                       frame.YOf(towns[i]->Place) - metrics.height() / 2);
      // Three pixels higher than the box that DrawLabel draws, which keeps a gap between names one
      // above the other.
      const QRectF place(at, metrics.size(0, text) + QSizeF(4 * LabelSpace, 2 * LabelSpace));
      // Towns with more hits come first and claim their place. A name that would overlap is left
      // out, not moved, and none from beyond the first 80 takes its turn.
      if (std::ranges::any_of(taken, [&](const QRectF &other) { return other.intersects(place); })) continue;
      taken.push_back(place);
      DrawLabel(painter, at, text, selection_.HasTown(towns[i]->Place, towns[i]->Area));
    }
  }
  // Outside the condition above: these notes appear even when the labels are switched off.
  DrawNote(painter, frame, legend_, 1, Qt::AlignLeft | Qt::AlignTop);
  DrawNote(painter, frame, "© " + map_.Source, 0.8, Qt::AlignRight | Qt::AlignBottom);
  painter.restore();
}

void TMapPainter::DrawNote(QPainter &painter, const TMapFrame &frame, std::string_view note, double size,
                           int place) const {
  if (note.empty()) return;
  const QFont font = LabelFont(size);
  painter.setFont(font);
  const QString text = QString::fromUtf8(note);
  const QRectF whole(LabelSpace, 0, frame.Width - 2 * LabelSpace, frame.Height);
  place |= Qt::TextWordWrap;
  // Measured with the same rectangle, flags and font that drawText uses below; otherwise the
  // ground wouldn't lie under the wrapped text.
  const QRectF box = QFontMetricsF(font).boundingRect(whole, place, text).adjusted(-LabelSpace, 0, LabelSpace, 0);
  QColor ground = Color(MapColor::Brush);
  const QColor letters = ground.lightness() > 127 ? QColor(0x50, 0x50, 0x50) : QColor(0xD0, 0xD0, 0xD0);
  ground.setAlpha(200);
  painter.fillRect(box, ground);
  painter.setPen(letters);
  painter.drawText(whole, place, text);
}

void TMapPainter::DrawCircle(QPainter &painter, const TMapFrame &frame, const TMapCircle &circle,
                             const std::string &text) const {
  const QPointF center(frame.XOf(circle.Center), frame.YOf(circle.Center));
  const double radius = circle.Kilometers * KilometerAt(circle.Center) * frame.Scale;
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(Color(MapColor::SelectedTownActive), 1.5));
  painter.setBrush(Qt::NoBrush);
  painter.drawEllipse(center, radius, radius);
  const QString shown = QString::fromStdString(text);
  // Half of the box that DrawLabel makes, as its 12 extra pixels are 6 on each side; this centres
  // the label below the circle.
  const double half = QFontMetricsF(LabelFont()).horizontalAdvance(shown) / 2 + 2 * LabelSpace;
  DrawLabel(painter, center + QPointF(-half, radius + 2 * LabelSpace), shown, true);
  painter.restore();
}

// A frame of 800 by 600 in an area of 2400 by 1200 at scale 2 gets 1200 by 600. The smaller ratio,
// 1 rather than 1.5, sets the map's scale, so nothing of `frame` is lost and more is seen at the
// sides. Neither `scale` nor the size of the frame may be 0.
void TMapPainter::DrawPicture(QPainter &painter, const QRectF &area, const TMapFrame &frame, double scale) const {
  TMapFrame own = frame;
  own.Width = area.width() / scale;
  own.Height = area.height() / scale;
  own.Scale = frame.Scale * std::min(own.Width / frame.Width, own.Height / frame.Height);
  painter.save();
  // Moved before scaling, or the offset would be multiplied, too.
  painter.translate(area.topLeft());
  painter.scale(scale, scale);
  // Cuts names that run over the edge, since DrawLabels sets no clip of its own.
  painter.setClipRect(QRectF(0, 0, own.Width, own.Height));
  DrawGround(painter, own, QRectF(0, 0, own.Width, own.Height));
  DrawLabels(painter, own);
  painter.restore();
}

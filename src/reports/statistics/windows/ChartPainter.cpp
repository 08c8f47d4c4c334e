/*
 * Draws bar and pie charts and reads finished pictures back as raw pixels for documents. Both Draw
 * methods hand Write a size and a drawing function, which Write runs twice: once into an SVG and
 * once into an image that it halves to a bitmap, so both files show the same chart. Read goes the
 * other way: it takes a ".png" or else the ".svg" at a path and packs its pixels through BitmapOf.
 */
#include "reports/statistics/windows/ChartPainter.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/Look.h"
#include <QBuffer>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <QSvgGenerator>
#include <QSvgRenderer>
#include <algorithm>
#include <cmath>
#include <functional>

namespace {

// A report is a document: its colours are those of the light look whatever the desktop has.
const QColor Text(0x1E2432), Muted(0x5C6678), Grid(0xDBDCE3);
const QColor SliceColours[] = {0x0079D5, 0xFF680E, 0x1B7F50, 0xE0A100, 0x8A5CD1,
                               0xC23434, 0x00A3A8, 0xB35C9E, 0x5C6678};
constexpr QSize BarsSize(1000, 400);
constexpr int PieWidth = 674, LowestPie = 370, TitleOfPie = 36;
constexpr double PixelsOfPoint = 96 / 72.0, BarShare = 0.55;
constexpr int DocumentSharpness = 2; // paper shows more than a screen

// Sizes come in points and are set in pixels at 96 to the inch: 12 becomes 16, and 16 becomes 21.
// A pixel size doesn't depend on the resolution of the device, so text is equally large in the SVG
// and the image.
QFont Points(double size, bool strong = false) {
  QFont font = Face(strong ? Type::Strong : Type::Body);
  font.setPixelSize(qRound(size * PixelsOfPoint));
  return font;
}

QString Number(int64_t value) { return QString::fromStdString(NumberText(value)); }

/// The smallest step of 1, 2 or 5 with zeros of which a few reach the value.
int64_t StepFor(int64_t most) {
  // For 37, steps of 1, 2 and 5 reach only 5, 10 and 25 in five lines; 10 reaches 50 and is the
  // answer. Zero gives 1.
  constexpr int Lines = 5;
  for (int64_t ten = 1;; ten *= 10)
    for (const int64_t step : {ten, 2 * ten, 5 * ten})
      if (step * Lines >= most) return step;
}

class TBarsDrawing {
public:
  TBarsDrawing(const TBarChart &chart, QPainter &painter) : chart_(chart), p_(painter) {
    for (size_t i = 0; i < chart.Labels.size(); ++i) most_ = std::max(most_, Sum(i));
    step_ = StepFor(most_);
    // Rounds the top of the scale up to whole steps: 37 with step 10 becomes 40. A chart of zeros
    // gets 1, because Height divides by this.
    most_ = std::max<int64_t>(1, (most_ + step_ - 1) / step_) * step_;
  }
  void Run() {
    p_.fillRect(QRect({}, BarsSize), Qt::white);
    DrawText(QRectF(0, 6, BarsSize.width(), 30), Qt::AlignCenter, chart_.Title, Points(16, true), Text);
    if (chart_.Series.size() > 1) DrawLegend();
    p_.setFont(Points(12));
    const double left = 46 + p_.fontMetrics().horizontalAdvance(Number(most_)) + 10;
    // Leaves 66 below for labels and legend, or 34 for labels alone. DrawGrid and DrawBars place
    // themselves by this rectangle, so it is set before they run.
    plot_ =
        QRectF(left, 52, BarsSize.width() - left - 12, BarsSize.height() - 52 - (chart_.Series.size() > 1 ? 66 : 34));
    DrawGrid();
    DrawBars();
  }

private:
  // Each series needs a value for every label, as the index isn't checked.
  int64_t Sum(size_t bar) const {
    int64_t sum = 0;
    for (const TBarChart::TSeries &series : chart_.Series) sum += series.Values[bar];
    return sum;
  }
  void DrawText(const QRectF &place, int flags, const std::string &text, const QFont &font, const QColor &colour) {
    p_.setFont(font);
    p_.setPen(colour);
    p_.drawText(place, flags, QString::fromStdString(text));
  }
  double Height(int64_t value) const { return plot_.height() * double(value) / double(most_); }

  void DrawLegend() {
    const QFont font = Points(16);
    const QFontMetrics metrics(font);
    constexpr int Box = 14, Gap = 10, Between = 36;
    // Starts one gap below zero because the loop adds a gap after the last entry too.
    int width = -Between;
    for (const auto &series : chart_.Series)
      width += Box + Gap + metrics.horizontalAdvance(QString::fromStdString(series.Name)) + Between;
    double x = (BarsSize.width() - width) / 2.0;
    for (const auto &series : chart_.Series) {
      p_.fillRect(QRectF(x, BarsSize.height() - 23, Box, Box), QColor(series.Colour));
      const int length = metrics.horizontalAdvance(QString::fromStdString(series.Name));
      DrawText(QRectF(x + Box + Gap, BarsSize.height() - 32, length + 4, 32), Qt::AlignVCenter, series.Name, font,
               Text);
      x += Box + Gap + length + Between;
    }
  }
  void DrawGrid() {
    // The top is a multiple of the step, so the last line falls on the upper edge of the plot.
    for (int64_t value = 0; value <= most_; value += step_) {
      const double y = plot_.bottom() - Height(value);
      p_.setPen(QPen(Grid, 1));
      p_.drawLine(QPointF(plot_.left(), y), QPointF(plot_.right(), y));
      DrawText(QRectF(0, y - 12, plot_.left() - 10, 24), Qt::AlignRight | Qt::AlignVCenter, Number(value).toStdString(),
               Points(12), Muted);
    }
    p_.save();
    // With the origin at the middle of the plot's height and turned, the title reads upwards.
    // Without the restore below, the bars would be turned as well.
    p_.translate(8, plot_.center().y());
    p_.rotate(-90);
    DrawText(QRectF(-plot_.height() / 2 - 20, 0, plot_.height() + 40, 26), Qt::AlignCenter, chart_.LeftTitle,
             Points(14), Muted);
    p_.restore();
  }
  void DrawBars() {
    const size_t count = chart_.Labels.size();
    if (count == 0) return;
    const double room = plot_.width() / double(count);
    int widest = 0;
    const QFontMetrics metrics(Points(12));
    for (const std::string &label : chart_.Labels)
      widest = std::max(widest, metrics.horizontalAdvance(QString::fromStdString(label)));
    // With 30 of room for a bar and a widest label of 40 this is 50 / 30, rounded up to 2, so
    // every second bar has a label. The 10 added keeps it above zero, which the remainder below
    // needs.
    const auto each = static_cast<size_t>(std::ceil((widest + 10) / room)); // as many labels as there is room for
    for (size_t i = 0; i < count; ++i) {
      const double x = plot_.left() + room * double(i);
      // The series are stacked: each starts where the one before it ended, the first on the base
      // line.
      double y = plot_.bottom();
      for (const TBarChart::TSeries &series : chart_.Series) {
        const double height = Height(series.Values[i]);
        if (series.Values[i] > 0)
          p_.fillRect(QRectF(x + room * (1 - BarShare) / 2, y - height, room * BarShare, height),
                      QColor(series.Colour));
        y -= height;
      }
      if (i % each == 0)
        DrawText(QRectF(x + room / 2 - 60, plot_.bottom() + 6, 120, 22), Qt::AlignHCenter, chart_.Labels[i], Points(12),
                 Muted);
    }
  }

  const TBarChart &chart_;
  QPainter &p_;
  QRectF plot_;
  int64_t most_ = 0, step_ = 1;
};

/// Never the same twice: after those that were chosen, colours that lie far from their neighbours.
QColor SliceColour(size_t slice) {
  if (slice < std::size(SliceColours)) return SliceColours[slice];
  constexpr double GoldenAngle = 137.508;
  // The eleventh slice has number 1: hue 25 + 137.508 = 162.508 degrees, saturation 0.65,
  // brightness 0.9. Saturation changes with each slice, brightness after every three.
  const auto number = static_cast<int>(slice - std::size(SliceColours));
  return QColor::fromHsvF(static_cast<float>(std::fmod(25 + number * GoldenAngle, 360) / 360),
                          static_cast<float>(0.45 + 0.2 * (number % 3)),
                          static_cast<float>(0.9 - 0.15 * (number / 3 % 3)));
}

struct TSliceText {
  // Points into the chart, which has to outlive the list.
  const TPieChart::TSlice *Slice;
  QColor Colour;
  QString Text; // "(25%) Link # 3"
};

/// The largest first, as the legend has them.
std::vector<TSliceText> SlicesOf(const TPieChart &pie) {
  int64_t all = 0;
  for (const auto &slice : pie.Slices) all += slice.Value;
  std::vector<TSliceText> slices;
  for (const auto &slice : pie.Slices) slices.push_back({&slice, {}, {}});
  // Equal values stay in the order of the chart. Colours are given after sorting, so they follow
  // the rank of a slice.
  std::ranges::stable_sort(slices, std::greater(), [](const TSliceText &text) { return text.Slice->Value; });
  for (size_t i = 0; i < slices.size(); ++i) {
    // Each share is rounded by itself: three equal slices show 33% each, 99% together.
    const double share = all == 0 ? 0 : 100 * double(slices[i].Slice->Value) / double(all);
    slices[i].Colour = SliceColour(i);
    slices[i].Text =
        QString::fromStdString("(" + LocFormat("qsPercentOf", std::lrint(share)) + ") " + slices[i].Slice->Caption);
  }
  return slices;
}

/// "(6%) Link 3 · Disc…sandals": the number stays whole, and what tells links apart often stands at the end.
QString Fitted(const QString &text, int width, const QFontMetrics &metrics) {
  // Without the separator indexOf gives -1 and this is 0, so the whole text may be elided.
  const qsizetype name = text.indexOf(" \u00B7 ") + 1;
  const QString number = text.left(name);
  return number + metrics.elidedText(text.mid(name), Qt::ElideMiddle, width - metrics.horizontalAdvance(number));
}

int PieLine() { return QFontMetrics(Points(16)).height(); }
// One line more than there are slices leaves half a line free above and below the legend. If a
// line is 28 high, 20 slices need 21 * 28 + 36 = 624; up to 12 slices the 370 for the circle
// decides.
QSize SizeOf(const TPieChart &pie) {
  return {PieWidth, TitleOfPie + std::max(PieLine() * (static_cast<int>(pie.Slices.size()) + 1), LowestPie)};
}

void DrawPie(const TPieChart &pie, QPainter &p) {
  const QSize size = SizeOf(pie);
  p.fillRect(QRect({}, size), Qt::white);
  const auto slices = SlicesOf(pie);
  p.setFont(Points(16, true));
  p.setPen(Text);
  p.drawText(QRect(0, 6, size.width(), 30), Qt::AlignCenter, QString::fromStdString(pie.Title));
  constexpr int Diameter = 300, Margin = 12;
  const QRectF circle(Margin, TitleOfPie + (LowestPie - Diameter) / 2.0, Diameter,
                      Diameter); // at the top of a long legend
  int64_t all = 0;
  for (const auto &slice : slices) all += slice.Slice->Value;
  p.setPen(QPen(Qt::white, slices.size() > 12 ? 0.5 : 2)); // many slices are narrow
  if (all == 0) {
    p.setBrush(Grid);
    p.drawEllipse(circle);
  }
  double angle = 90;
  for (const auto &slice : slices) {
    // A slice of zero isn't drawn but keeps its line in the legend. This also avoids the division
    // when the sum is 0.
    if (slice.Slice->Value == 0) continue;
    const double span = 360 * double(slice.Slice->Value) / double(all);
    p.setBrush(slice.Colour);
    // Qt counts sixteenths of a degree, anticlockwise from three o'clock. Starting at 90 with
    // negative spans goes clockwise from the top: a first slice of 25% starts at 1440 and spans
    // -1440. A slice that has everything is an ellipse, as a pie would show a line from its
    // centre.
    if (slice.Slice->Value == all) p.drawEllipse(circle);
    else p.drawPie(circle, qRound(angle * 16), qRound(-span * 16));
    angle -= span;
  }
  const int line = PieLine(), left = Margin + Diameter + 28;
  int y = (TitleOfPie + size.height() - line * static_cast<int>(slices.size())) / 2;
  p.setFont(Points(16));
  for (const auto &slice : slices) {
    p.fillRect(QRectF(left, y + line / 2.0 - 7, 14, 14), slice.Colour);
    p.setPen(Text);
    const QRect place(left + 24, y, size.width() - left - 24, line);
    p.drawText(place, Qt::AlignVCenter, Fitted(slice.Text, place.width(), p.fontMetrics()));
    y += line;
  }
}

void Write(const QSize &size, const std::string &path, const std::function<void(QPainter &)> &draw) {
  QBuffer drawing, bitmap;
  {
    // The painter and the generator end with this block, so the SVG is complete before its buffer
    // is read.
    QSvgGenerator generator;
    generator.setOutputDevice(&drawing);
    generator.setSize(size);
    generator.setViewBox(QRect({}, size));
    generator.setResolution(96);
    QPainter painter(&generator);
    draw(painter);
  }
  // The pixels start out undefined, so the drawing function has to fill the whole area first; both
  // do, in white.
  QImage image(size, QImage::Format_RGB32);
  {
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    draw(painter);
  }
  bitmap.open(QIODevice::WriteOnly);
  image.scaled(size / 2, Qt::IgnoreAspectRatio, Qt::SmoothTransformation).save(&bitmap, "bmp");
  WriteFile(path + ".svg", drawing.data().toStdString());
  WriteFile(path + ".bmp", bitmap.data().toStdString());
}

/// A long message becomes small rather than longer than a sheet of paper.
TReportBitmap BitmapOf(const QImage &picture, int sharpness) {
  constexpr int HighestShown = 880;
  const QImage image = picture.convertToFormat(QImage::Format_BGR888);
  QSize shown = image.size() / sharpness;
  // At sharpness 2 a picture of 700 by 3520 would show as 350 by 1760; it becomes 175 by 880. Its
  // pixels are all kept.
  if (shown.height() > HighestShown) shown.scale(shown.width(), HighestShown, Qt::KeepAspectRatio);
  TReportBitmap bitmap{.Width = image.width(),
                       .Height = image.height(),
                       .ShownWidth = shown.width(),
                       .ShownHeight = shown.height(),
                       .Pixels = {}};
  // QImage pads its rows to four bytes, the result has no padding: a row 5 wide takes 15 bytes out
  // of 16.
  const auto row = static_cast<size_t>(bitmap.Width) * 3;
  for (int y = 0; y < bitmap.Height; ++y)
    bitmap.Pixels.append(reinterpret_cast<const char *>(image.constScanLine(y)), row);
  return bitmap;
}

} // namespace

void TChartPainter::Draw(const TBarChart &chart, const std::string &path) const {
  Write(BarsSize, path, [&](QPainter &painter) { TBarsDrawing(chart, painter).Run(); });
}

void TChartPainter::Draw(const TPieChart &chart, const std::string &path) const {
  Write(SizeOf(chart), path, [&](QPainter &painter) { DrawPie(chart, painter); });
}

TReportBitmap TChartPainter::Read(const std::string &path) const {
  // WriteHotZones makes such a ".png" at twice the shown size, hence the 2. Draw writes none, so
  // charts go on to the ".svg"; if neither can be read, the result is an empty bitmap.
  if (const QImage picture(QString::fromStdString(path + ".png")); !picture.isNull()) return BitmapOf(picture, 2);
  QSvgRenderer drawing(QString::fromStdString(path + ".svg"));
  if (!drawing.isValid()) return {};
  QImage image(drawing.defaultSize() / 2 * DocumentSharpness, QImage::Format_RGB32);
  image.fill(Qt::white);
  QPainter painter(&image);
  painter.setRenderHint(QPainter::Antialiasing);
  drawing.render(&painter);
  painter.end();
  return BitmapOf(image, DocumentSharpness);
}

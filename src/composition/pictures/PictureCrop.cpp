/*
 * Keeps a selection frame over a picture as shown on the screen and translates it into pixels of
 * the picture. The frame stays in shown pixels throughout; InPicture does the scaling on which
 * Rect and RectText build.
 */
#include "composition/pictures/PictureCrop.h"
#include <algorithm>
#include <cmath>
#include <fmt/format.h>

TPictureCrop::TPictureCrop(QSize picture, QSize shown) : picture_(picture), shown_(shown.isEmpty() ? picture : shown) {
  constexpr int B = TSizableGraphic::BorderOffset;
  frame_.SetGrid(1);
  frame_.SetMinSize(shown_.boundedTo({9, 9}));
  frame_.SetZone(shown_);
  // The bounds may reach B pixels beyond the shown picture on each side, hence the start at -B and
  // the 2 * B more in size.
  frame_.PosOnGrid({QPoint(-B, -B), frame_.Bounds().size().boundedTo(shown_ + QSize(2 * B, 2 * B))});
}

QSize TPictureCrop::ShownSize(QSize picture) {
  constexpr QSize Room(960, 600);
  constexpr int Narrow = 300;
  const double whole = std::min(double(Room.width()) / picture.width(), double(Room.height()) / picture.height());
  const double wide = double(Narrow) / std::min(picture.width(), picture.height());
  // 1920x1080 fits at 0.5 and is shown as 960x540. 1000x6000 would fit only at 0.1, so wide raises
  // the scale to 0.3, giving 300x1800. Nothing is enlarged.
  const double scale = std::min(1., std::max(whole, wide));
  return QSize(int(std::lround(picture.width() * scale)), int(std::lround(picture.height() * scale)))
      .expandedTo({1, 1});
}

void TPictureCrop::KeepProportion(TCropProportion proportion) {
  const double ratio = double(shown_.height()) / shown_.width();
  frame_.SetRatio(proportion == TCropProportion::Free ? 1 : proportion == TCropProportion::Turned ? 1 / ratio : ratio);
}

QPoint TPictureCrop::InPicture(QPoint shown) const {
  return {int(std::lround(double(shown.x()) * picture_.width() / shown_.width())),
          int(std::lround(double(shown.y()) * picture_.height() / shown_.height()))};
}

QRect TPictureCrop::Rect() const {
  const QRect seen = frame_.VisibleFrame() & QRect(QPoint(), shown_);
  const QPoint start = InPicture(seen.topLeft());
  // Both edges are rounded and then subtracted, so the far edge lands on the pixel that InPicture
  // gives for it. With 1000 pixels shown as 300, a frame from 100 to 200 runs from 333 to 667 and
  // is 334 wide.
  const QPoint size = InPicture(seen.topLeft() + QPoint(seen.width(), seen.height())) - start;
  return {start, QSize(size.x(), size.y())};
}

std::string TPictureCrop::RectText() const {
  const QRect rect = Rect();
  return fmt::format("{},{} ({}x{})", rect.x(), rect.y(), rect.width(), rect.height());
}

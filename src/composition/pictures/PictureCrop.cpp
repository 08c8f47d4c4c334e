#include "composition/pictures/PictureCrop.h"
#include <algorithm>
#include <fmt/format.h>

TPictureCrop::TPictureCrop(QSize picture) : picture_(picture) {
  constexpr int B = TSizableGraphic::BorderOffset;
  frame_.SetGrid(1);
  frame_.SetMinSize(picture.boundedTo({9, 9}));
  frame_.SetZone(picture);
  frame_.PosOnGrid({QPoint(-B, -B), frame_.Bounds().size().boundedTo(picture + QSize(2 * B, 2 * B))});
}

void TPictureCrop::KeepProportion(TCropProportion proportion) {
  const double ratio = double(picture_.height()) / picture_.width();
  frame_.SetRatio(proportion == TCropProportion::Free ? 1 : proportion == TCropProportion::Turned ? 1 / ratio : ratio);
}

QRect TPictureCrop::Rect() const { return frame_.VisibleFrame() & QRect(QPoint(), picture_); }

std::string TPictureCrop::RectText() const {
  const QRect rect = Rect();
  return fmt::format("{},{} ({}x{})", rect.x(), rect.y(), rect.width(), rect.height());
}

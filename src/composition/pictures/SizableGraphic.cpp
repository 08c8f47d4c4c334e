/*
 * Holds the outer bounds of a frame and changes them as the mouse says. Press decides between
 * moving and resizing, Move passes each position to MoveTo or PoigneeResize, and Release ends the
 * drag and reports what changed. Draw starts from the smallest frame and uses the same resizing.
 * Positions are fitted to the grid, the zone, the smallest size and, without a grid, the ratio;
 * OnChangingSizeAndPos is called along the way, also when the bounds came out the same.
 */
#include "composition/pictures/SizableGraphic.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using enum TFrameHandle;
constexpr int B = TSizableGraphic::BorderOffset;

bool IsLeft(TFrameHandle handle) { return handle == TopLeft || handle == Left || handle == BottomLeft; }
bool IsRight(TFrameHandle handle) { return handle == TopRight || handle == Right || handle == BottomRight; }
bool IsTop(TFrameHandle handle) { return handle == TopLeft || handle == Top || handle == TopRight; }
bool IsBottom(TFrameHandle handle) { return handle == BottomLeft || handle == Bottom || handle == BottomRight; }

/// -1, 0 or 1: at the start, in the middle band or at the end of an edge; 2: on none.
int Band(int position, int length) {
  // With a length of 50 the start reaches to 6, the middle goes from 19 to 31 and the end begins
  // at 44. In short frames the bands overlap, and the order of the tests lets the ends win.
  if (position <= 2 * B) return -1;
  if (position >= length - 2 * B) return 1;
  return position >= (length - 4 * B) / 2 && position <= (length + 4 * B) / 2 ? 0 : 2;
}

} // namespace

QRect TSizableGraphic::VisibleFrame() const { return bounds_.adjusted(B, B, -B, -B); }

QRect TSizableGraphic::HandleSquare(TFrameHandle handle) const {
  if (handle == None) return {};
  // With a length of 50 the squares start at 0, 22 and 44, each 6 wide.
  const auto place = [](bool start, bool end, int length) {
    return start ? 0 : end ? length - 2 * B : (length - 2 * B) / 2;
  };
  return {place(IsLeft(handle), IsRight(handle), bounds_.width()),
          place(IsTop(handle), IsBottom(handle), bounds_.height()), 2 * B, 2 * B};
}

TFrameHandle TSizableGraphic::WhatPoignee(QPoint mouse) const {
  const int x = Band(mouse.x(), bounds_.width()), y = Band(mouse.y(), bounds_.height());
  if (x == 2 || y == 2) return None;
  constexpr TFrameHandle Handles[3][3] = {
      {TopLeft, Top, TopRight}, {Left, None, Right}, {BottomLeft, Bottom, BottomRight}};
  // The centre of the frame is in the middle band both ways and gives None, which leaves it for
  // moving.
  return Handles[y + 1][x + 1];
}

bool TSizableGraphic::IsOnImage(QPoint mouse) const {
  return QRect(QPoint(), bounds_.size()).adjusted(B, B, -B, -B).contains(mouse) && WhatPoignee(mouse) == None;
}

void TSizableGraphic::Select(bool selected) {
  if (selected_ == selected) return;
  selected_ = selected;
  Changing();
}

void TSizableGraphic::SetGrid(int size) {
  // Sizes below 1 count as no grid, which also keeps Snapped from dividing by 0.
  gridSize_ = std::max(size, 1);
  PosOnGrid(bounds_);
}

void TSizableGraphic::SetMinSize(QSize size) {
  minSize_ = size;
  PosOnGrid({bounds_.topLeft(), bounds_.size().expandedTo(SmallestBounds())});
}

void TSizableGraphic::SetZone(QSize size) {
  zone_ = size;
  // MoveTo brings the corner back into the new zone; the size stays.
  MoveTo(bounds_.topLeft());
}

void TSizableGraphic::SetRatio(double ratio) {
  ratio_ = ratio;
  // Without a handle the width leads: a width of 50 and a ratio of 0.5 give a height of 25, within
  // the zone and its margins.
  bounds_.setSize(SizeInRatio(bounds_.size(), None, zone_ + QSize(2 * B, 2 * B)));
  MoveTo(bounds_.topLeft());
}

int TSizableGraphic::Snapped(int position) const {
  constexpr int StaysBelow = 4; // whatever the size of the grid
  const int rest = (position % gridSize_ + gridSize_) % gridSize_;
  return position - rest + (rest > StaysBelow ? gridSize_ : 0) - B;
}

QPoint TSizableGraphic::GetNearestGridPos(QPoint position) const {
  return {Snapped(position.x()), Snapped(position.y())};
}

void TSizableGraphic::PosOnGrid(const QRect &bounds) {
  bounds_ = bounds;
  if (HasGrid()) {
    const QPoint start = GetNearestGridPos(bounds.topLeft());
    const QPoint end = GetNearestGridPos(bounds.topLeft() + QPoint(bounds.width(), bounds.height()));
    // Both visible edges come to lie on grid lines, which is what the extra 1 is for. On a grid of
    // 10, a side from 0 with length 50 becomes -3 with length 57: the visible frame covers 0 to
    // 50. Placing that again changes nothing.
    bounds_ = {start, QSize(end.x() - start.x() + 2 * B + 1, end.y() - start.y() + 2 * B + 1)};
  }
  Changing();
}

void TSizableGraphic::Press(QPoint mouse) {
  Select(true);
  dragged_ = WhatPoignee(mouse);
  // IsOnImage has already ruled out the handles. A press on neither leaves the frame selected and
  // starts no drag.
  if (IsOnImage(mouse)) drag_ = TDrag::Moving;
  else if (dragged_ != None) drag_ = TDrag::Resizing;
  pressedAt_ = mouse;
  pressedBounds_ = bounds_;
}

void TSizableGraphic::Move(QPoint mouse) {
  // The mouse is measured from bounds that move along, so its distance from the pressed place is
  // what is still to go. What the grid holds back is not lost but counts in the next call.
  if (drag_ == TDrag::Moving) MoveTo(bounds_.topLeft() + mouse - pressedAt_);
  else if (drag_ == TDrag::Resizing) PoigneeResize(mouse, dragged_);
}

void TSizableGraphic::Release() {
  // The drag is over before the handlers run. A drag that ends where it began calls neither of
  // them.
  const TDrag ended = std::exchange(drag_, TDrag::Idle);
  if (ended == TDrag::Moving && bounds_.topLeft() != pressedBounds_.topLeft() && OnMoved) OnMoved();
  if (ended == TDrag::Resizing && bounds_.size() != pressedBounds_.size() && OnSized) OnSized();
}

/// The smallest frame at the first place, with the corner across dragged to the second.
void TSizableGraphic::Draw(QPoint from, QPoint to) {
  const QSize least = SmallestBounds();
  const bool isRight = to.x() >= from.x(), isDown = to.y() >= from.y();
  bounds_ = QRect(
      {isRight ? from.x() - B : from.x() + B - least.width(), isDown ? from.y() - B : from.y() + B - least.height()},
      least);
  // Adds the margin beyond the second corner. Without grid and ratio, (20, 30) to (60, 50) starts
  // with bounds at (17, 27), drags to (63, 53) and leaves a visible frame of 40 x 20.
  const QPoint end = to + QPoint(isRight ? B : -B, isDown ? B : -B);
  PoigneeResize(end - bounds_.topLeft(), isDown ? (isRight ? BottomRight : BottomLeft) : isRight ? TopRight : TopLeft);
}

void TSizableGraphic::MoveTo(QPoint corner) {
  const auto inside = [this](int wanted, int length, int zone) {
    // The far limit need not lie on the grid, hence the second snapping: zone 200 and length 57
    // allow 146, which becomes 147. The near limit comes last, so a frame larger than the zone
    // starts at its beginning.
    return OnGrid(std::max(std::min(OnGrid(wanted), zone + B - length), -B));
  };
  bounds_.moveTo(inside(corner.x(), bounds_.width(), zone_.width()),
                 inside(corner.y(), bounds_.height(), zone_.height()));
  Changing();
}

/// Where a left or top edge goes while the opposite one stays.
int TSizableGraphic::DraggedStart(int wanted, int end, int smallest) const {
  const int limit = end - smallest;
  int most = OnGrid(limit);
  // Snapping can pass the limit: on a grid of 10, 35 becomes 37. Going back 6 gives 31, which
  // PosOnGrid then takes to 27.
  if (most > limit) most -= 2 * B;
  return std::max(std::min(OnGrid(wanted), most), -B);
}

/// How long the frame gets when its right or bottom edge is dragged.
int TSizableGraphic::DraggedLength(int wanted, int start, int smallest, int zone) const {
  // On a grid the margins are left out, because PosOnGrid adds them again. A smallest frame of 9
  // from -3 ends at 6, snaps to 7 and gets a length of 17.
  const int least = HasGrid() ? std::max(Snapped(smallest - 2 * B), smallest - 2 * B) : smallest;
  return std::min(std::max(OnGrid(wanted), least), OnGrid(zone + B - start));
}

/// An edge in the middle leads with its own measure, a corner with its width; neither may leave the room there is.
QSize TSizableGraphic::SizeInRatio(QSize wanted, TFrameHandle handle, QSize room) const {
  const auto width = [this](int height) { return int(std::lround(height / ratio_)); };
  const auto height = [this](int width) { return int(std::lround(width * ratio_)); };
  QSize size = handle == Top || handle == Bottom ? QSize(width(wanted.height()), wanted.height())
                                                 : QSize(wanted.width(), height(wanted.width()));
  // With a ratio of 0.75, a corner dragged to 120 x 50 asks for 120 x 90; if there is room for 200
  // x 60, that becomes 80 x 60.
  if (size.width() > room.width()) size = {room.width(), height(room.width())};
  if (size.height() > room.height()) size = {width(room.height()), room.height()};
  return size;
}

void TSizableGraphic::PoigneeResize(QPoint mouse, TFrameHandle handle) {
  if (handle == None) return;
  const QSize least = SmallestBounds();
  int left = bounds_.x(), top = bounds_.y(), width = bounds_.width(), height = bounds_.height();
  const int right = left + width, bottom = top + height;
  // The mouse counts from the corner of the bounds, so a left or top edge adds it to the old
  // place, while for a right or bottom edge it is the new length itself.
  if (IsLeft(handle)) left = DraggedStart(left + mouse.x(), right, least.width()), width = right - left;
  if (IsRight(handle)) width = DraggedLength(mouse.x(), left, least.width(), zone_.width());
  if (IsTop(handle)) top = DraggedStart(top + mouse.y(), bottom, least.height()), height = bottom - top;
  if (IsBottom(handle)) height = DraggedLength(mouse.y(), top, least.height(), zone_.height());
  if (KeepsRatio()) {
    // A dragged top edge holds the right one, a dragged left edge the bottom one.
    const bool holdsRight = IsLeft(handle) || handle == Top, holdsBottom = IsTop(handle) || handle == Left;
    // The room runs from the edge that is held to the far side of the zone, margin included.
    const QSize room(holdsRight ? right + B : zone_.width() + B - left,
                     holdsBottom ? bottom + B : zone_.height() + B - top);
    const QSize size = SizeInRatio({width, height}, handle, room);
    // Growing to the smallest size could break the ratio or leave the room, so the frame stays as
    // it was and nothing is announced.
    if (size.width() < least.width() || size.height() < least.height()) return;
    width = size.width(), height = size.height();
    if (holdsRight) left = right - width;
    if (holdsBottom) top = bottom - height;
  }
  PosOnGrid({left, top, width, height});
}

void TSizableGraphic::Changing() const {
  if (OnChangingSizeAndPos) OnChangingSizeAndPos();
}

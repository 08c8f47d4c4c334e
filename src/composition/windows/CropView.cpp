/*
 * Shows a picture at its display size, darkens what lies outside the crop frame and turns mouse
 * and key input into calls on that frame. The frame does its own moving and resizing and reports
 * back through one callback, which repaints the view and emits FrameChanged. Frame methods take
 * positions counted from the frame's corner, except Draw, which takes those of the view. A left
 * press inside the frame starts a drag; one outside only remembers the point until the mouse has
 * moved far enough to draw.
 */
#include "composition/windows/CropView.h"
#include "ui/Look.h"
#include <QMouseEvent>
#include <QPainter>

namespace {

Qt::CursorShape CursorOf(TFrameHandle handle) {
  switch (handle) {
  case TFrameHandle::TopLeft:
  case TFrameHandle::BottomRight: return Qt::SizeFDiagCursor;
  case TFrameHandle::TopRight:
  case TFrameHandle::BottomLeft: return Qt::SizeBDiagCursor;
  case TFrameHandle::Top:
  case TFrameHandle::Bottom: return Qt::SizeVerCursor;
  case TFrameHandle::Left:
  case TFrameHandle::Right: return Qt::SizeHorCursor;
  case TFrameHandle::None: break;
  }
  return Qt::ArrowCursor;
}

} // namespace

TCropView::TCropView(const QImage &shown, QSize picture)
    : picture_(shown), crop_(picture, TPictureCrop::ShownSize(picture)) {
  setObjectName("Img");
  setFixedSize(TPictureCrop::ShownSize(picture));
  setMouseTracking(true);
  setFocusPolicy(Qt::StrongFocus);
  crop_.Frame().Select(true);
  // Set after Select, so the first selection does not emit from the constructor.
  crop_.Frame().OnChangingSizeAndPos = [this] {
    update();
    emit FrameChanged();
  };
}

void TCropView::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(rect(), picture_);
  const TSizableGraphic &frame = crop_.Frame();
  const QRect visible = frame.VisibleFrame();
  // The clip leaves out the visible frame, so the dark layer falls only on what would be cut away.
  painter.setClipRegion(QRegion(rect()) - visible);
  painter.fillRect(rect(), QColor(0, 0, 0, 110));
  painter.setClipping(false);
  // White under black dashes is seen on any picture.
  const QRect line = visible.adjusted(0, 0, -1, -1);
  painter.setPen(Qt::white);
  // With a pen one pixel wide drawRect covers one pixel more each way than its rectangle, hence
  // the line made one smaller.
  painter.drawRect(line);
  painter.setPen(QPen(Qt::black, 1, Qt::DashLine));
  painter.drawRect(line);
  if (!frame.Selected()) return;
  painter.setPen(Qt::white);
  painter.setBrush(Colors().fill);
  // Counts on None being the last value of TFrameHandle.
  for (int handle = 0; handle < int(TFrameHandle::None); handle++)
    painter.drawRect(
        frame.HandleSquare(TFrameHandle(handle)).translated(frame.Bounds().topLeft()).adjusted(0, 0, -1, -1));
}

// With the frame's corner at (40, 30), the view's (50, 45) becomes (10, 15).
QPoint TCropView::InFrame(const QPoint &position) const {
  return position - const_cast<TCropView *>(this)->crop_.Frame().Bounds().topLeft();
}

void TCropView::mousePressEvent(QMouseEvent *event) {
  if (event->button() != Qt::LeftButton) return;
  TSizableGraphic &frame = crop_.Frame();
  const QPoint at = event->position().toPoint();
  if (frame.Bounds().contains(at)) frame.Press(InFrame(at));
  else drawnFrom_ = at;
}

void TCropView::mouseMoveEvent(QMouseEvent *event) {
  const QPoint at = event->position().toPoint();
  constexpr int ShakeOfHand = 4;
  // Manhattan length: a shift of (2, 2) gives 4 and draws nothing yet, (3, 2) gives 5 and does.
  // Until then the old frame stays, because Move is skipped as well while drawnFrom_ is set.
  const bool draws = drawnFrom_ && (at - *drawnFrom_).manhattanLength() > ShakeOfHand;
  if (draws) crop_.Frame().Draw(*drawnFrom_, at);
  else if (!drawnFrom_) crop_.Frame().Move(InFrame(at));
  // While the left button is down the cursor keeps the shape it had at the press.
  if (!(event->buttons() & Qt::LeftButton)) ShowCursor(at);
  emit MouseOver(crop_.InPicture(at));
}

void TCropView::mouseReleaseEvent(QMouseEvent *) {
  drawnFrom_.reset();
  crop_.Frame().Release();
}

void TCropView::ShowCursor(const QPoint &position) {
  const TSizableGraphic &frame = crop_.Frame();
  const bool isOver = frame.Selected() && frame.Bounds().contains(position);
  const TFrameHandle handle = isOver ? frame.WhatPoignee(InFrame(position)) : TFrameHandle::None;
  setCursor(isOver && frame.IsOnImage(InFrame(position)) ? Qt::SizeAllCursor : CursorOf(handle));
}

void TCropView::keyPressEvent(QKeyEvent *event) {
  const int step = event->modifiers() & Qt::ControlModifier ? 10 : 1;
  QPoint by;
  switch (event->key()) {
  case Qt::Key_Left: by = {-step, 0}; break;
  case Qt::Key_Right: by = {step, 0}; break;
  case Qt::Key_Up: by = {0, -step}; break;
  case Qt::Key_Down: by = {0, step}; break;
  // The base class leaves the key unaccepted, so Enter, Escape and the like still reach the
  // dialog.
  default: return QWidget::keyPressEvent(event);
  }
  TSizableGraphic &frame = crop_.Frame();
  const QSize size = frame.Bounds().size();
  const bool resizes = event->modifiers() & Qt::ShiftModifier;
  const QPoint at = resizes ? QPoint(size.width(), size.height()) : QPoint(size.width(), size.height()) / 2;
  // Plays a whole mouse drag, so keys obey the same limits as the mouse. For a frame of 100 by 60,
  // Right presses at (50, 30) and moves to (51, 30); Ctrl+Shift+Down presses at the corner (100,
  // 60) and moves to (100, 70).
  frame.Press(at);
  frame.Move(at + by);
  frame.Release();
}

/*
 * Draws a picture at the place and size that frame_ holds. The handlers for wheel, mouse and
 * window size change only frame_ and ask for a repaint where one is due; paintEvent reads it. A
 * press sets dragOrigin_, moves shift the picture, and a release either ends the drag or, with Alt
 * and no movement, zooms at that point.
 */
#include "previews/windows/PictureCanvas.h"
#include "ui/Look.h"
#include <QApplication>
#include <QKeyEvent>
#include <QPainter>

TPictureCanvas::TPictureCanvas(QWidget *parent) : QWidget(parent) {
  setFocusPolicy(Qt::StrongFocus);
  setMinimumSize(200, 120);
  ShowCursor({});
}

void TPictureCanvas::SetPicture(const QPixmap &picture) {
  picture_ = picture;
  frame_.SetPicture(picture.width(), picture.height());
  update();
}

void TPictureCanvas::Fit() {
  frame_.Fit();
  update();
}

void TPictureCanvas::ZoomUnZoom(bool in) {
  // False means that the zoom didn't change. The wheel uses frame_ directly and so stays silent at
  // the limits.
  if (!frame_.ZoomUnZoom(in)) return QApplication::beep();
  update();
}

void TPictureCanvas::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.fillRect(rect(), Colors().panel);
  if (picture_.isNull()) return;
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  const QRect place(frame_.Left(), frame_.Top(), frame_.Width(), frame_.Height());
  painter.drawPixmap(place, picture_);
  painter.setPen(Colors().border);
  // drawRect covers one pixel more than the width. For a picture on pixels 10 to 109 the lines
  // fall on 9 and 110, just outside it.
  painter.drawRect(place.adjusted(-1, -1, 0, 0));
}

void TPictureCanvas::resizeEvent(QResizeEvent *) { frame_.SetWindow(width(), height()); }

void TPictureCanvas::wheelEvent(QWheelEvent *event) {
  // A purely sideways turn has y 0 and changes nothing, but it is accepted too, so that no parent
  // scrolls.
  if (event->angleDelta().y() != 0 && frame_.ZoomUnZoom(event->angleDelta().y() > 0)) update();
  event->accept();
}

void TPictureCanvas::ShowCursor(Qt::KeyboardModifiers keys) {
  setCursor(keys & Qt::AltModifier ? Qt::CrossCursor : dragOrigin_ ? Qt::ClosedHandCursor : Qt::OpenHandCursor);
}

void TPictureCanvas::mousePressEvent(QMouseEvent *event) {
  const bool drags = event->button() == Qt::LeftButton || event->button() == Qt::RightButton;
  wasDragged_ = false;
  dragOrigin_.reset();
  // Keeps the press relative to the picture: with offset 30 and a press at 100 it is 70, so a move
  // to 110 gives offset 40 without a jump.
  if (drags) dragOrigin_ = event->pos() - QPoint(frame_.Offset().X, frame_.Offset().Y);
  ShowCursor(event->modifiers());
}

void TPictureCanvas::mouseMoveEvent(QMouseEvent *event) {
  // With Alt held wasDragged_ stays false, so a slightly shaky click still zooms on release.
  if (!dragOrigin_ || event->modifiers() & Qt::AltModifier) return;
  const QPoint offset = event->pos() - *dragOrigin_;
  frame_.SetOffset({offset.x(), offset.y()});
  wasDragged_ = true;
  update();
}

void TPictureCanvas::mouseReleaseEvent(QMouseEvent *event) {
  if (dragOrigin_ && !wasDragged_ && event->modifiers() & Qt::AltModifier) {
    // The clicked point is centred first, then the zoom follows: in with the left button, out with
    // the right.
    frame_.Center({event->pos().x(), event->pos().y()});
    ZoomUnZoom(event->button() == Qt::LeftButton);
    update();
  }
  dragOrigin_.reset();
  ShowCursor(event->modifiers());
}

void TPictureCanvas::keyPressEvent(QKeyEvent *event) {
  if (event->key() == Qt::Key_Alt) ShowCursor(Qt::AltModifier); // and no menu opens
  // Escape leaves the full screen first, when the key is released.
}

void TPictureCanvas::keyReleaseEvent(QKeyEvent *event) {
  // A key held down repeats its releases too; only the real one is reported.
  if (event->isAutoRepeat()) return;
  if (event->key() == Qt::Key_Alt) return ShowCursor({});
  emit KeyReleased(event->key());
}

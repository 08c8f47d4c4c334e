/*
 * Paints one picture scaled into the widget, centred and at the top, or an hourglass while it is
 * awaited. Show stores what to paint, and FitHeight limits the widget's height to what the picture
 * needs at the present width, so it has to run after each new picture and each resize.
 */
#include "templates/windows/TemplatePreview.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

namespace {
constexpr int Frame = 1;
}

void TTemplatePreview::Show(const QImage &picture, const QImage &banner, bool waits) {
  picture_ = picture;
  banner_ = banner;
  waits_ = waits;
  FitHeight();
  update();
}

void TTemplatePreview::FitHeight() {
  // At a width of 202, a picture of 450 x 900 gets 200 * 900 / 450 + 2 = 402. The limit never
  // falls below the minimum height.
  const int height = picture_.isNull() ? 0 : (width() - 2 * Frame) * picture_.height() / picture_.width() + 2 * Frame;
  setMaximumHeight(std::max(height, minimumHeight()));
}

void TTemplatePreview::resizeEvent(QResizeEvent *) { FitHeight(); }

void TTemplatePreview::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  if (picture_.isNull()) {
    if (!waits_) return;
    const QPixmap waits = IconPixmap("hourglass", Size::LargeIcon, devicePixelRatioF(), Tone::Muted);
    const QSizeF size = QSizeF(waits.size()) / waits.devicePixelRatio();
    painter.drawPixmap(QPointF((width() - size.width()) / 2, (height() - size.height()) / 2), waits);
    return;
  }
  const QSize room = size() - QSize(2 * Frame, 2 * Frame);
  const QSize shown = picture_.size().scaled(room, Qt::KeepAspectRatio);
  const QRect area(QPoint((width() - shown.width()) / 2, Frame), shown);
  const double pixels = devicePixelRatioF();
  QImage scaled = picture_.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                      .scaled((QSizeF(shown) * pixels).toSize(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
  scaled.setDevicePixelRatio(pixels);
  painter.drawImage(area.topLeft(), scaled);
  painter.setPen(Colors().border);
  // Half a pixel outwards puts the line on the pixels around the picture that Frame keeps free.
  painter.drawRect(QRectF(area).adjusted(-.5, -.5, .5, .5));
  if (!banner_.isNull()) painter.drawImage(QPoint(area.right() + Frame + 1 - banner_.width(), area.top()), banner_);
}

void TTemplatePreview::mousePressEvent(QMouseEvent *event) {
  if (event->button() == Qt::LeftButton && event->modifiers() == (Qt::ControlModifier | Qt::ShiftModifier))
    emit RenewAll();
}

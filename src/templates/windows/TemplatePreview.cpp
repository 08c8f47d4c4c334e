#include "templates/windows/TemplatePreview.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QMouseEvent>
#include <QPainter>

void TTemplatePreview::Show(const QImage &picture, const QImage &banner, bool waits) {
  picture_ = picture;
  banner_ = banner;
  waits_ = waits;
  update();
}

void TTemplatePreview::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  if (picture_.isNull()) {
    if (!waits_) return;
    const QPixmap waits = IconPixmap("hourglass", Size::LargeIcon, devicePixelRatioF(), Tone::Muted);
    const QSizeF size = QSizeF(waits.size()) / waits.devicePixelRatio();
    painter.drawPixmap(QPointF((width() - size.width()) / 2, (height() - size.height()) / 2), waits);
    return;
  }
  constexpr int frame = 1;
  const QSize room = size() - QSize(2 * frame, 2 * frame);
  const QSize shown = picture_.size().scaled(room, Qt::KeepAspectRatio);
  const QRect area(QPoint((width() - shown.width()) / 2, frame), shown);
  const double pixels = devicePixelRatioF();
  QImage scaled = picture_.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                      .scaled((QSizeF(shown) * pixels).toSize(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
  scaled.setDevicePixelRatio(pixels);
  painter.drawImage(area.topLeft(), scaled);
  painter.setPen(Colors().border);
  painter.drawRect(QRectF(area).adjusted(-.5, -.5, .5, .5));
  if (!banner_.isNull()) painter.drawImage(QPoint(area.right() + frame + 1 - banner_.width(), area.top()), banner_);
}

void TTemplatePreview::mousePressEvent(QMouseEvent *event) {
  if (event->button() == Qt::LeftButton && event->modifiers() == (Qt::ControlModifier | Qt::ShiftModifier))
    emit RenewAll();
}

/*
 * Paints a ring with a quarter arc whose place follows from the clock, so that no angle has to be
 * kept. The timer runs only while the widget is shown, and its ticks just ask for a repaint.
 */
#include "previews/windows/WaitRing.h"
#include "ui/Look.h"
#include <QDateTime>
#include <QPainter>

namespace {
constexpr int Interval = 40, Turn = 1200; // milliseconds
constexpr int Side = 36, Line = 4;
} // namespace

TWaitRing::TWaitRing(QWidget *parent) : QWidget(parent) {
  setFixedSize(Side, Side);
  setAttribute(Qt::WA_TransparentForMouseEvents);
}

void TWaitRing::showEvent(QShowEvent *) { timer_.start(Interval, this); }
void TWaitRing::hideEvent(QHideEvent *) { timer_.stop(); }
void TWaitRing::timerEvent(QTimerEvent *) { update(); }

void TWaitRing::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const QRectF ring = QRectF(rect()).adjusted(Line, Line, -Line, -Line);
  painter.setPen(QPen(Colors().border, Line));
  painter.drawEllipse(ring);
  painter.setPen(QPen(Colors().accent, Line, Qt::SolidLine, Qt::RoundCap));
  // 300 ms into a turn, 300 * 360 / 1200 gives 90 degrees. drawArc counts sixteenths of a degree,
  // and the minus makes it run clockwise.
  const int angle = static_cast<int>(QDateTime::currentMSecsSinceEpoch() % Turn * 360 / Turn);
  painter.drawArc(ring, -angle * 16, 90 * 16);
}

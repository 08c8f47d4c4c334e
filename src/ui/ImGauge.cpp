/*
 * Paints progress as a fraction of a range, or a moving bar driven by a timer while there is no
 * range.
 */
#include "ui/ImGauge.h"
#include "ui/LookDrawing.h"
#include <QPainter>
#include <utility>

TimGauge::TimGauge(QWidget *parent) : QWidget(parent) { setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed); }

void TimGauge::SetRange(int minimum, int maximum) {
  if (minimum_ == minimum && maximum_ == maximum) return;
  minimum_ = minimum;
  maximum_ = maximum;
  update();
}

void TimGauge::SetPosition(int position) {
  if (std::exchange(position_, position) != position) update(); // a send that rests tells it again and again
}

void TimGauge::StartAnimation() {
  if (!timer_.isActive()) timer_.start(33, this);
}

void TimGauge::StopAnimation() {
  timer_.stop();
  // The timer no longer repaints, so the resting state needs one more painting.
  update();
}

void TimGauge::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  const double range = double(maximum_) - minimum_;
  // Position 50 in 0 to 200 gives 0.25. Without a range it is -1 while the timer runs, otherwise
  // 0.
  DrawProgress(painter, rect(), range > 0 ? (double(position_) - minimum_) / range : timer_.isActive() ? -1 : 0);
}

// A gauge that shows how far something is, and moves by itself while nobody knows. With a minimum and maximum
// of 0 it only moves.
#pragma once
#include <QBasicTimer>
#include <QWidget>

class TimGauge : public QWidget {
  Q_OBJECT
public:
  explicit TimGauge(QWidget *parent = nullptr);
  void SetRange(int minimum, int maximum);
  void SetPosition(int position);
  int Position() const { return position_; }
  void StartAnimation();
  void StopAnimation();
  bool IsAnimated() const { return timer_.isActive(); }
  QSize sizeHint() const override { return {200, 12}; }

protected:
  void paintEvent(QPaintEvent *event) override;
  void timerEvent(QTimerEvent *) override { update(); }

private:
  int minimum_ = 0, maximum_ = 0, position_ = 0;
  QBasicTimer timer_;
};

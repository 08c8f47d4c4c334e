// Turns while somebody waits for a picture.
#pragma once
#include <QBasicTimer>
#include <QWidget>

// A small ring of fixed size that lets the mouse through to what lies beneath and needs no
// starting or stopping besides show and hide.
class TWaitRing : public QWidget {
public:
  explicit TWaitRing(QWidget *parent = nullptr);

protected:
  void paintEvent(QPaintEvent *event) override;
  void showEvent(QShowEvent *event) override;
  void hideEvent(QHideEvent *event) override;
  void timerEvent(QTimerEvent *event) override;

private:
  QBasicTimer timer_;
};

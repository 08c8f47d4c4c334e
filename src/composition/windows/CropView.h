// A picture with the frame of what will be cut out of it. The mouse moves and resizes the frame, or draws another one
// beside it. So do the arrow keys:
// alone they move it, with Shift they drag its lower right corner, with Ctrl in larger steps.
#pragma once
#include "composition/pictures/PictureCrop.h"
#include <QImage>
#include <QWidget>
#include <optional>

class TCropView : public QWidget {
  Q_OBJECT
public:
  /// `shown` may have fewer pixels than the picture itself.
  TCropView(const QImage &shown, QSize picture);
  TPictureCrop &Crop() { return crop_; }

signals:
  void FrameChanged();
  void MouseOver(const QPoint &pixel);

protected:
  void paintEvent(QPaintEvent *event) override;
  void mousePressEvent(QMouseEvent *event) override;
  void mouseMoveEvent(QMouseEvent *event) override;
  void mouseReleaseEvent(QMouseEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;

private:
  QPoint InFrame(const QPoint &position) const;
  void ShowCursor(const QPoint &position);
  std::optional<QPoint> drawnFrom_; // where a new frame begins that the mouse draws
  QImage picture_;
  TPictureCrop crop_;
};

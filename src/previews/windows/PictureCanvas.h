// A picture that people move and look at closely: by the wheel and with the mouse, which Alt makes a lens.
#pragma once
#include "previews/PictureFrame.h"
#include <QPixmap>
#include <QWidget>
#include <optional>

class TPictureCanvas : public QWidget {
  Q_OBJECT
public:
  explicit TPictureCanvas(QWidget *parent = nullptr);
  void SetPicture(const QPixmap &picture);
  bool HasPicture() const { return !picture_.isNull(); }
  const TPictureFrame &Frame() const { return frame_; }
  void Fit();
  /// Beeps at the limits.
  void ZoomUnZoom(bool in);

signals:
  void KeyReleased(int key);

protected:
  void paintEvent(QPaintEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;
  void wheelEvent(QWheelEvent *event) override;
  void mousePressEvent(QMouseEvent *event) override;
  void mouseMoveEvent(QMouseEvent *event) override;
  void mouseReleaseEvent(QMouseEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;
  void keyReleaseEvent(QKeyEvent *event) override;

private:
  void ShowCursor(Qt::KeyboardModifiers keys);
  QPixmap picture_;
  TPictureFrame frame_;
  std::optional<QPoint> dragOrigin_;
  bool wasDragged_ = false;
};

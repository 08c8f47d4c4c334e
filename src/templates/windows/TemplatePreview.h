// One picture as large as there is room, with a thin frame, and a banner over its corner. What stands below it in a
// layout comes close to the picture, however low that is.
#pragma once
#include <QImage>
#include <QWidget>

class TTemplatePreview : public QWidget {
  Q_OBJECT
public:
  explicit TTemplatePreview(QWidget *parent = nullptr) : QWidget(parent) { setMinimumSize(200, 200); }
  /// Without a picture it shows that one is on its way, or nothing when `waits` is false.
  void Show(const QImage &picture, const QImage &banner = {}, bool waits = false);

signals:
  /// With Ctrl and Shift: all pictures are to be drawn again.
  void RenewAll();

protected:
  void paintEvent(QPaintEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;
  void mousePressEvent(QMouseEvent *event) override;

private:
  void FitHeight();

  QImage picture_, banner_;
  bool waits_ = false;
};

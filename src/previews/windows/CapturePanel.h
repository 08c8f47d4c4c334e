// A mail program with the small picture of the message in it.
#pragma once
#include "previews/CaptureList.h"
#include <QPixmap>
#include <QWidget>

class TWaitRing;

class TCapturePanel : public QWidget {
  Q_OBJECT
public:
  TCapturePanel(int number, QWidget *parent);
  void ShowCapture(const TCapture &capture, const std::string &thumbFile);
  void SetSelected(bool selected);
  static QSize Area();

signals:
  void Entered();
  void Opened();
  /// An arrow key.
  void MoveWanted(int key);

protected:
  void paintEvent(QPaintEvent *event) override;
  void focusInEvent(QFocusEvent *event) override;
  void focusOutEvent(QFocusEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;
  void mouseDoubleClickEvent(QMouseEvent *event) override;

private:
  QString name_;
  QPixmap thumb_;
  std::string thumbFile_; // that it was read from
  bool isFinished_ = false, isSelected_ = false;
  TWaitRing *wait_;
};

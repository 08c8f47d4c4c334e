// Asks which part of a picture to keep.
#pragma once
#include "ui/TradForm.h"
#include <QImage>
#include <QRect>

class QLabel;
class QScrollArea;
class TAsk;
class TCropView;

class TImgEditorForm : public TTradForm {
  Q_OBJECT
public:
  /// `shown` may have fewer pixels than the picture itself.
  TImgEditorForm(const QImage &shown, QSize picture, TAsk &ask);
  /// In pixels of the picture.
  QRect Part() const { return part_; }

private:
  void accept() override;
  void ShowFrame();
  TAsk &ask_;
  TCropView *view_;
  QScrollArea *scroll_;
  QLabel *mouse_, *frame_;
  QRect part_;
};

// Asks which part of a picture to keep.
#pragma once
#include "ui/TradForm.h"
#include <QImage>
#include <QRect>
#include <string>

class QLabel;
class QScrollArea;
class TAsk;
class TCropView;

class TImgEditorForm : public TTradForm {
  Q_OBJECT
public:
  TImgEditorForm(const QImage &picture, TAsk &ask);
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

/// False when the person gave up, or when there is no such picture, which is told.
bool CropImage(TAsk &ask, const std::string &file, QRect &part);

// What a person cuts out of a picture: a selection frame that keeps to the picture and, on wish, to its proportions.
#pragma once
#include "composition/pictures/SizableGraphic.h"
#include <string>

enum class TCropProportion { Free, LikePicture, Turned };

class TPictureCrop {
public:
  explicit TPictureCrop(QSize picture);

  TSizableGraphic &Frame() { return frame_; }
  void KeepProportion(TCropProportion proportion);
  /// In pixels of the picture, however far it is scrolled.
  QRect Rect() const;
  /// "left,top (width x height)" for the status bar.
  std::string RectText() const;

private:
  QSize picture_;
  TSizableGraphic frame_;
};

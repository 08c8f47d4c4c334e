// What a person cuts out of a picture: a selection frame that keeps to the picture and, on wish, to its proportions.
#pragma once
#include "composition/pictures/SizableGraphic.h"
#include <string>

enum class TCropProportion { Free, LikePicture, Turned };

class TPictureCrop {
public:
  /// `shown` is the size of the picture on the screen, in whose pixels the frame moves; its own when empty.
  explicit TPictureCrop(QSize picture, QSize shown = {});
  /// Large pictures are seen whole, unless that makes them too narrow to work on.
  static QSize ShownSize(QSize picture);

  TSizableGraphic &Frame() { return frame_; }
  void KeepProportion(TCropProportion proportion);
  /// The pixel of the picture that is seen at a place.
  QPoint InPicture(QPoint shown) const;
  /// In pixels of the picture, however far it is scrolled.
  QRect Rect() const;
  /// "left,top (width x height)" for the status bar.
  std::string RectText() const;

private:
  QSize picture_, shown_;
  TSizableGraphic frame_;
};

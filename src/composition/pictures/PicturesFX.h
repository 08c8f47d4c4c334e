// Writes the pictures that travel with a message: in the size that is shown, in the kind that takes least.
#pragma once
#include "composition/pictures/Picture.h"
#include <QRect>
#include <string>
#include <string_view>

/// What a picture goes through, in this order.
struct TPictureChanges {
  int Width = -1, Height = -1; // -1 in either keeps the size
  bool MirrorLeftRight = false, MirrorTopBottom = false;
  QRect Crop; // empty: all; in pixels of the resized picture
};

struct TOptimizedPicture {
  TPictureKind Kind;
  std::string Bytes;
  std::string Log; // of the automatic kind: a line for each kind that was tried
};

/// `reduceColors` brings BMP and PNG files down to 256 colours. Throws EPictureError.
TOptimizedPicture OptimizeImage(const TPicture &picture, const TPictureChanges &changes, TPictureKind kind,
                                bool reduceColors = false);

std::string_view PictureExtension(TPictureKind kind);
/// By the extension alone.
TPictureKind GetFileType(std::string_view fileName);
inline bool ExtIsImage(std::string_view fileName) { return GetFileType(fileName) != TPictureKind::ItNone; }

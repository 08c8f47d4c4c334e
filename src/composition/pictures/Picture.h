// A picture of the message as its pixels, with what its file said about its kind and transparency.
#pragma once
#include "base/Errors.h"
#include <QImage>
#include <string_view>

enum class TPictureKind : unsigned char {
  itBmp,
  itJpeg,
  itGif,
  itPng,
  ItNone, // of a file: unknown; wanted: the smallest of all
  itJpg   // the same bytes as itJpeg under ".Jpeg"
};

enum class TPictureTransparency { None, SingleColor, Alpha };

struct TPicture {
  QImage Pixels;
  TPictureKind Kind = TPictureKind::ItNone;
  TPictureTransparency Transparency = TPictureTransparency::None;
};

class EPictureError : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// Larger pictures are refused before memory is taken for them.
inline constexpr qint64 MaxPicturePixels = 64'000'000;
inline constexpr int MaxPictureSide = 65'535; // what JPEG and GIF can hold
bool IsPictureSizeAllowed(qint64 width, qint64 height);

/// What a file says of its picture, known without reading the pixels.
struct TPictureInfo {
  QSize Size; // upright
  TPictureKind Kind = TPictureKind::ItNone;
  bool IsAnimated = false;
  bool IsTurned = false; // only readers that heed the file's note show it upright
};
/// Throws EPictureError.
TPictureInfo ReadPictureInfo(std::string_view file);

/// Photos come upright, whatever side the telephone was held. One that will be shrunk to `needed` may come smaller than it
/// is. Throws EPictureError.
TPicture ReadPicture(std::string_view file, QSize needed = {});

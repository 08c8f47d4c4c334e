#include "composition/pictures/Picture.h"
#include "shared/Loc.h"
#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QtEndian>
#include <algorithm>
#include <cstdlib>

namespace {

TPictureKind KindOfFormat(const QByteArray &format) {
  if (format == "bmp") return TPictureKind::itBmp;
  if (format == "jpeg") return TPictureKind::itJpeg;
  if (format == "gif") return TPictureKind::itGif;
  return format == "png" ? TPictureKind::itPng : TPictureKind::ItNone;
}

/// The name of the format by the first bytes, so that no other reader is ever tried on the file.
QByteArray FormatOf(std::string_view file) {
  if (file.starts_with("\x89PNG\r\n\x1A\n")) return "png";
  if (file.starts_with("\xFF\xD8\xFF")) return "jpeg";
  if (file.starts_with("GIF8")) return "gif";
  if (file.starts_with("RIFF") && file.substr(0, 12).ends_with("WEBP")) return "webp"; // read, but never written
  return file.starts_with("BM") ? "bmp" : "";
}

/// A PNG names its transparent colour, or the transparency of each palette entry, in a chunk "tRNS" before the pixels.
TPictureTransparency PngTransparency(std::string_view file) {
  constexpr size_t FirstChunk = 8, ColorTypeAt = 25, ChunkFrame = 12;
  constexpr int Palette = 3, AlphaBit = 4;
  if (file.size() <= ColorTypeAt) return TPictureTransparency::None;
  const int colorType = file[ColorTypeAt];
  if (colorType & AlphaBit) return TPictureTransparency::Alpha;
  for (size_t at = FirstChunk; at + ChunkFrame <= file.size();) {
    const size_t size = qFromBigEndian<quint32>(file.data() + at);
    const std::string_view type = file.substr(at + 4, 4), data = file.substr(at + 8, size);
    if (type == "IDAT") break;
    if (type == "tRNS") {
      if (colorType != Palette) return TPictureTransparency::SingleColor;
      const auto clear = std::ranges::count(data, '\0'), opaque = std::ranges::count(data, '\xFF');
      if (clear + opaque < std::ssize(data) || clear > 1) return TPictureTransparency::Alpha;
      return clear == 1 ? TPictureTransparency::SingleColor : TPictureTransparency::None;
    }
    at += ChunkFrame + size;
  }
  return TPictureTransparency::None;
}

/// The size that the file claims. The readers of BMP and GIF don't tell one that they find too large.
QSize ClaimedSize(std::string_view file, const QImageReader &reader) {
  constexpr size_t GifScreenAt = 6, BmpHeaderAt = 14, BmpSizeAt = 18, BmpSizeEnd = 26;
  if (reader.format() == "gif" && file.size() >= GifScreenAt + 4)
    return {qFromLittleEndian<quint16>(file.data() + GifScreenAt),
            qFromLittleEndian<quint16>(file.data() + GifScreenAt + 2)};
  constexpr quint32 OldestHeader = 12; // holds sizes of 16 bits
  if (reader.format() == "bmp" && file.size() >= BmpSizeEnd &&
      qFromLittleEndian<quint32>(file.data() + BmpHeaderAt) != OldestHeader) {
    const qint64 height = qFromLittleEndian<qint32>(file.data() + BmpSizeAt + 4); // negative: rows from the top
    return {qFromLittleEndian<qint32>(file.data() + BmpSizeAt), int(std::min<qint64>(std::abs(height), INT32_MAX))};
  }
  return reader.size();
}

} // namespace

bool IsPictureSizeAllowed(qint64 width, qint64 height) {
  return width > 0 && height > 0 && width <= MaxPictureSide && height <= MaxPictureSide &&
         width * height <= MaxPicturePixels;
}

namespace {

/// A reader that stands at the picture, whose size is allowed.
class TPictureReader {
public:
  explicit TPictureReader(std::string_view file)
      : bytes_(QByteArray::fromRawData(file.data(), qsizetype(file.size()))), buffer_(&bytes_) {
    const QByteArray format = FormatOf(file);
    if (format.isEmpty()) throw EPictureError(Loc("qsPictureUnreadable"));
    buffer_.open(QIODevice::ReadOnly);
    Reader.setDevice(&buffer_);
    Reader.setFormat(format);
    Reader.setAutoTransform(true);
    Size = ClaimedSize(file, Reader);
    if (!Size.isEmpty() && !IsPictureSizeAllowed(Size.width(), Size.height()))
      throw EPictureError(LocFormat("qsPictureTooLarge", Size.width(), Size.height()));
  }

  QImageReader Reader;
  QSize Size;

private:
  QByteArray bytes_;
  QBuffer buffer_;
};

} // namespace

namespace {

/// Every writer would copy texts, such as who took a photo where, and the resolution into the new file.
QImage WithoutNotes(QImage picture) {
  if (!picture.textKeys().isEmpty()) {
    QImage bare(picture.size(), picture.format());
    for (int y = 0; y < picture.height(); y++)
      std::copy_n(picture.constScanLine(y), picture.bytesPerLine(), bare.scanLine(y));
    picture = std::move(bare);
  }
  picture.setDotsPerMeterX(0);
  picture.setDotsPerMeterY(0);
  return picture;
}

/// A JPEG can be read at a half, a quarter or an eighth in a fraction of the time. Twice the needed size is kept for the
/// finer filter that follows.
int PartToRead(QSize size, QSize needed) {
  int part = 1;
  while (part < 8 && size.width() / (2 * part) >= 2 * needed.width() &&
         size.height() / (2 * part) >= 2 * needed.height())
    part *= 2;
  return part;
}

} // namespace

TPictureInfo ReadPictureInfo(std::string_view file) {
  TPictureReader picture(file);
  if (picture.Size.isEmpty()) throw EPictureError(Loc("qsPictureUnreadable"));
  const auto transformation = picture.Reader.transformation();
  const bool isOnItsSide = transformation & QImageIOHandler::TransformationRotate90;
  return {.Size = isOnItsSide ? picture.Size.transposed() : picture.Size,
          .Kind = KindOfFormat(picture.Reader.format()),
          .IsAnimated = picture.Reader.supportsAnimation() && picture.Reader.imageCount() > 1,
          .IsTurned = transformation != QImageIOHandler::TransformationNone};
}

TPicture ReadPicture(std::string_view file, QSize needed) {
  TPictureReader reader(file);
  if (reader.Reader.format() == "jpeg" && !needed.isEmpty()) {
    const bool isOnItsSide = reader.Reader.transformation() & QImageIOHandler::TransformationRotate90;
    const int part = PartToRead(reader.Size, isOnItsSide ? needed.transposed() : needed);
    const auto rounded = [part](int length) { return (length + part - 1) / part; };
    if (part > 1) reader.Reader.setScaledSize({rounded(reader.Size.width()), rounded(reader.Size.height())});
  }
  TPicture picture{reader.Reader.read(), KindOfFormat(reader.Reader.format())};
  if (picture.Pixels.isNull()) throw EPictureError(Loc("qsPictureUnreadable"));
  // What is written carries no colour profile: mail programs would ignore it.
  if (picture.Pixels.colorSpace().isValid() && picture.Pixels.colorSpace() != QColorSpace(QColorSpace::SRgb))
    picture.Pixels.convertToColorSpace(QColorSpace::SRgb);
  picture.Pixels.setColorSpace({});
  picture.Pixels.convertTo(picture.Pixels.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32);
  picture.Pixels = WithoutNotes(std::move(picture.Pixels));
  if (picture.Kind == TPictureKind::itPng) picture.Transparency = PngTransparency(file);
  else if (picture.Kind == TPictureKind::itGif && picture.Pixels.hasAlphaChannel())
    picture.Transparency = TPictureTransparency::SingleColor;
  return picture;
}

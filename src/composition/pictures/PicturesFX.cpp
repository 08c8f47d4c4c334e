/*
 * Applies size, mirroring and crop to a picture and encodes the result as BMP, JPEG, GIF or PNG.
 * OptimizeImage encodes the one kind that is wanted or, for ItNone, lets Smallest try the kinds
 * that the transparency allows and keep the shortest file. TEncoder holds the changed picture with
 * the palettes worked out for it. Since the way of resizing depends on the kind, an encoder may be
 * shared only by kinds that get the same pixels.
 */
#include "composition/pictures/PicturesFX.h"
#include "composition/pictures/GifWriter.h"
#include "composition/pictures/PalettePng.h"
#include "composition/pictures/Quantize.h"
#include "composition/pictures/Resample.h"
#include "shared/Loc.h"
#include <QBuffer>
#include <QImageWriter>
#include <QPainter>
#include <algorithm>
#include <optional>

namespace {

using enum TPictureKind;
constexpr int JpegQuality = 80;
// Smallest depends on this order: itJpeg comes before itJpg, which borrows its size, and itPng is
// the last to be encoded, since it may replace the shared encoder.
constexpr TPictureKind ConcreteKinds[] = {itBmp, itJpeg, itGif, itPng, itJpg};

// Only Smallest asks this; a kind wanted by name is written even if it loses the transparency.
// itPng passes in every case, so Smallest finds at least one kind.
bool IsAllowed(TPictureKind kind, TPictureTransparency transparency) {
  if (transparency == TPictureTransparency::Alpha) return kind == itPng;
  return transparency == TPictureTransparency::None || kind == itGif || kind == itPng;
}

// A -1 on either side means that no new size is wanted.
bool IsResized(const TPicture &picture, const TPictureChanges &changes) {
  return changes.Width != -1 && changes.Height != -1 && QSize(changes.Width, changes.Height) != picture.Pixels.size();
}

/// A logo with one transparent colour gets soft edges in another size, as one with an alpha channel has them.
TPictureTransparency TransparencyAfter(const TPicture &picture, const TPictureChanges &changes) {
  const bool getsSoft = picture.Transparency == TPictureTransparency::SingleColor && IsResized(picture, changes);
  return getsSoft ? TPictureTransparency::Alpha : picture.Transparency;
}

/// PNG files and those with a transparent colour are drawings rather than photos.
QImage Resized(const TPicture &picture, TPictureKind kind, QSize size) {
  const bool isDrawing = picture.Transparency == TPictureTransparency::SingleColor && (kind == itGif || kind == itPng);
  if (isDrawing || (picture.Kind == itPng && kind == itPng)) return SmoothPNGResize(picture.Pixels, size);
  return LanczosResize(picture.Pixels, size);
}

QImage Changed(const TPicture &picture, TPictureKind kind, const TPictureChanges &changes) {
  QImage result = picture.Pixels;
  if (changes.Width != -1 && changes.Height != -1) {
    // Checked before resizing, which would take the memory.
    if (!IsPictureSizeAllowed(changes.Width, changes.Height))
      throw EPictureError(LocFormat("qsPictureTooLarge", changes.Width, changes.Height));
    const QSize size(changes.Width, changes.Height);
    if (IsResized(picture, changes)) result = Resized(picture, kind, size);
  }
  if (changes.MirrorLeftRight || changes.MirrorTopBottom)
    result = result.mirrored(changes.MirrorLeftRight, changes.MirrorTopBottom);
  // The crop comes last, so it counts in pixels of the resized and mirrored picture. It is clipped
  // to them, and one that lies wholly outside leaves the picture uncut.
  if (const QRect crop = changes.Crop & result.rect(); !crop.isEmpty()) result = result.copy(crop);
  return result;
}

/// For kinds without transparency: on white, as the message shows it.
QImage OnWhite(const QImage &picture) {
  if (!picture.hasAlphaChannel()) return picture;
  QImage result(picture.size(), QImage::Format_RGB32);
  // A new QImage starts with undefined pixels, which would shine through wherever the picture is
  // transparent.
  result.fill(Qt::white);
  // The painter is a temporary, so painting has ended before result is returned.
  QPainter(&result).drawImage(0, 0, picture);
  return result;
}

std::string Write(const QImage &picture, const char *format, int quality = -1, bool isProgressive = false) {
  QBuffer buffer;
  buffer.open(QIODevice::WriteOnly);
  QImageWriter writer(&buffer, format);
  writer.setQuality(quality);
  writer.setOptimizedWrite(true);
  writer.setProgressiveScanWrite(isProgressive);
  if (!writer.write(picture)) throw EPictureError(writer.errorString().toStdString());
  return buffer.data().toStdString();
}

std::string WriteJpeg(const QImage &picture) {
  constexpr qint64 Large = 2'000'000; // pixels: it always pays there
  std::string progressive = Write(picture, "jpeg", JpegQuality, true);
  // 2000x1500 is encoded once, while 1500x1000 is encoded both ways and the shorter file wins,
  // baseline on a tie.
  if (qint64(picture.width()) * picture.height() > Large) return progressive;
  std::string baseline = Write(picture, "jpeg", JpegQuality);
  return baseline.size() <= progressive.size() ? baseline : progressive;
}

/// One picture as files of several kinds. What they have in common is worked out once.
class TEncoder {
public:
  TEncoder(QImage picture, bool reduceColors) : picture_(std::move(picture)), reduceColors_(reduceColors) {}

  std::string Encode(TPictureKind kind) {
    switch (kind) {
    // The reduced colours serve only pictures without an alpha channel; others are put on white in
    // full colour.
    case itBmp: return Write(reduceColors_ && !picture_.hasAlphaChannel() ? GifColors() : OnWhite(picture_), "bmp");
    case itGif: return WriteGif(GifColors());
    case itPng: return WritePng();
    // Takes itJpeg and itJpg, whose bytes are the same. OptimizeImage has dealt with ItNone
    // before.
    default: return WriteJpeg(OnWhite(picture_));
    }
  }

private:
  // An empty exact_ is a result too, so isCounted_ tells whether the work has been done. Without
  // it a picture with no exact palette would be counted again at each call.
  const std::optional<QImage> &Exact() {
    if (!isCounted_) exact_ = ExactPalette(picture_);
    isCounted_ = true;
    return exact_;
  }
  /// GIF knows no half transparent colours.
  const QImage &GifColors() {
    const auto isHalf = [](QRgb color) { return qAlpha(color) != 0 && qAlpha(color) != 255; };
    // The exact palette serves only if its colours are fully opaque or fully transparent; a single
    // alpha of 128 leads to the reduced one. Either way the reference is to a member and ends with
    // the encoder.
    if (Exact() && std::ranges::none_of(Exact()->colorTable(), isHalf)) return *Exact();
    if (reduced_.isNull()) reduced_ = QuantizePicture(picture_);
    return reduced_;
  }
  std::string WritePng() {
    // For the PNG writer 0 means most effort: it pays on drawings, and takes seconds on photos.
    constexpr int BestCompression = 0, UsualCompression = -1;
    // An exact palette changes no colour, so it is used even when colours are not to be reduced.
    if (Exact()) return WritePalettePng(*Exact());
    if (!reduceColors_) return Write(picture_, "png", picture_.hasAlphaChannel() ? BestCompression : UsualCompression);
    // With an alpha channel the palette is made separately, since reduced_ is the one that
    // GifColors shares with the other kinds.
    return WritePalettePng(picture_.hasAlphaChannel() ? QuantizePicture(picture_, true) : GifColors());
  }

  QImage picture_, reduced_;
  std::optional<QImage> exact_;
  bool reduceColors_, isCounted_ = false;
};

TOptimizedPicture Smallest(const TPicture &picture, const TPictureChanges &changes, bool reduceColors) {
  TOptimizedPicture best{ItNone, {}, {}};
  std::string log;
  size_t jpegSize = 0;
  std::optional<TEncoder> encoder;
  for (const TPictureKind kind : ConcreteKinds) {
    if (!IsAllowed(kind, TransparencyAfter(picture, changes))) continue;
    std::string bytes;
    if (kind != itJpg) {
      // Only a PNG file that becomes one again is resized in another way than the rest.
      if (!encoder || (kind == itPng && picture.Kind == itPng && IsResized(picture, changes)))
        encoder.emplace(Changed(picture, kind, changes), reduceColors);
      bytes = encoder->Encode(kind);
    }
    if (kind == itJpeg) jpegSize = bytes.size();
    // itJpg is logged with the size of itJpeg but not encoded, so it cannot become the best.
    const size_t size = kind == itJpg ? jpegSize : bytes.size();
    if (!log.empty()) log += "\r\n";
    log += std::string(PictureExtension(kind)) + " -> " + std::to_string(size);
    // On a tie the earlier kind stays.
    if (kind != itJpg && (best.Kind == ItNone || size < best.Bytes.size())) best = {kind, std::move(bytes), {}};
  }
  best.Log = std::move(log);
  return best;
}

} // namespace

TOptimizedPicture OptimizeImage(const TPicture &picture, const TPictureChanges &changes, TPictureKind kind,
                                bool reduceColors) {
  if (picture.Pixels.isNull()) return {kind, {}, {}};
  if (kind == ItNone) return Smallest(picture, changes, reduceColors);
  // No log is written here, and the transparency is not asked: a picture with alpha wanted as
  // itJpeg ends up on white.
  return {kind, TEncoder(Changed(picture, kind, changes), reduceColors).Encode(kind), {}};
}

std::string_view PictureExtension(TPictureKind kind) {
  // Indexed by the value of the kind, so the order has to follow TPictureKind, where ItNone stands
  // before itJpg.
  constexpr std::string_view Extensions[] = {".bmp", ".Jpg", ".Gif", ".Png", "", ".Jpeg"};
  return Extensions[size_t(kind)];
}

TPictureKind GetFileType(std::string_view fileName) {
  // Setting the bit 0x20 makes ASCII letters lower-case, so ".PNG" equals ".Png".
  const auto sameLetter = [](char a, char b) { return (a | 0x20) == (b | 0x20); };
  // Only the last dot counts: "a.png.JPG" is itJpeg, and "a.jpeg" is itJpg. The lengths must agree
  // too, so ".jp" matches nothing.
  const size_t dot = fileName.rfind('.');
  if (dot == std::string_view::npos) return ItNone;
  for (const TPictureKind kind : ConcreteKinds)
    if (std::ranges::equal(fileName.substr(dot), PictureExtension(kind), sameLetter)) return kind;
  return ItNone;
}

/*
 * Checks reading, changing and writing of picture files. Most tests draw a small picture, turn it
 * into a file with Qt or WriteGif, send it through ReadPicture and OptimizeImage, and read the
 * result again to compare its pixels. OptimizeImage applies size, mirror and crop and writes the
 * asked kind, or with ItNone the smallest of the kinds that can hold the picture. QuantizePicture
 * and ExactPalette supply pictures with a palette, and files patched by hand stand for turned,
 * huge and damaged ones.
 */
#include "composition/pictures/GifWriter.h"
#include "composition/pictures/PicturesFX.h"
#include "composition/pictures/Quantize.h"
#include <QBuffer>
#include <QImageWriter>
#include <gmock/gmock.h>
#include <zlib.h>

namespace {

using enum TPictureKind;
using testing::HasSubstr;
using testing::MatchesRegex;

/// Smooth colours with a little noise, as photos have them.
QImage Photo(int width, int height, QImage::Format format = QImage::Format_RGB32) {
  QImage picture(width, height, format);
  // A fixed start makes the same picture in each run. The unsigned product wraps around, and its
  // top three bits give a grain of 0 to 7, so a colour reaches at most 239 + 7 and never
  // overflows.
  unsigned noise = 1;
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) {
      noise = noise * 1664525 + 1013904223;
      const int grain = int(noise >> 29);
      picture.setPixel(x, y, qRgb(x * 240 / width + grain, y * 240 / height + grain, 100 + grain));
    }
  return picture;
}

QImage Halves(int width, int height, QRgb left, QRgb right) {
  QImage picture(width, height, QImage::Format_ARGB32);
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) picture.setPixel(x, y, x < width / 2 ? left : right);
  return picture;
}

// The files come from Qt's writers, not from the code under test.
std::string FileOf(const QImage &picture, const char *format) {
  QBuffer buffer;
  buffer.open(QIODevice::WriteOnly);
  EXPECT_TRUE(QImageWriter(&buffer, format).write(picture));
  return buffer.data().toStdString();
}

std::string BigEndian(unsigned value) { return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)}; }

// Clear has an alpha of 0 and is thus fully transparent.
constexpr QRgb Red = qRgb(255, 0, 0), Blue = qRgb(0, 0, 255), Clear = 0;

TEST(Pictures, TheExtensionTellsTheKind) {
  // Case does not matter, the last dot counts, and a name without a dot has no kind. Mind the two
  // JPEG kinds: ".jpg" gives itJpeg and ".jpeg" gives itJpg.
  const std::pair<const char *, TPictureKind> cases[] = {
      {"a.JPEG", itJpg}, {"a.Jpg", itJpeg}, {"a.jpg", itJpeg}, {"a.b.GIF", itGif}, {"a.png", itPng},
      {"a.bmp", itBmp},  {"a.tif", ItNone}, {"png", ItNone},   {"a.jpgx", ItNone}, {"", ItNone},
  };
  for (const auto &[name, kind] : cases) {
    EXPECT_EQ(GetFileType(name), kind) << name;
    EXPECT_EQ(ExtIsImage(name), kind != ItNone) << name;
  }
}

TEST(Pictures, TheSmallestOfTheAllowedKindsWins) {
  // An alpha of 99 is partly transparent. GIF knows only clear or opaque pixels and BMP and JPEG
  // are written without transparency, so PNG is left as the only candidate.
  QImage alpha = Halves(40, 20, Red, qRgba(0, 0, 255, 99));
  // An opaque picture is tried in all five kinds, one line of the log for each.
  const std::string fiveLines = "\\.bmp -> [0-9]+\r\n\\.Jpg -> ([0-9]+)\r\n\\.Gif -> [0-9]+\r\n\\.Png -> [0-9]+\r\n"
                                "\\.Jpeg -> [0-9]+";
  const struct {
    const char *Name;
    std::string File, Log;
    TPictureKind Winner;
  } cases[] = {
      {"photo", FileOf(Photo(200, 150), "png"), fiveLines, itJpeg},
      {"drawing", FileOf(Halves(400, 300, Red, Blue).convertToFormat(QImage::Format_RGB32), "bmp"), fiveLines, itPng},
      {"alpha", FileOf(alpha, "png"), "\\.Png -> [0-9]+", itPng},
      {"transparent GIF", WriteGif(*ExactPalette(Halves(40, 20, Red, Clear))), "\\.Gif -> [0-9]+\r\n\\.Png -> [0-9]+",
       itGif},
      {"PNG with one transparent colour", FileOf(*ExactPalette(Halves(40, 20, Red, Clear)), "png"),
       "\\.Gif -> [0-9]+\r\n\\.Png -> [0-9]+", itGif},
  };
  for (const auto &[name, file, log, winner] : cases) {
    const TOptimizedPicture result = OptimizeImage(ReadPicture(file), {}, ItNone);
    EXPECT_THAT(result.Log, MatchesRegex(log)) << name;
    EXPECT_EQ(result.Kind, winner) << name << "\n" << result.Log;
    // The log must name the size of the very bytes that were returned.
    const std::string line = std::string(PictureExtension(winner)) + " -> " + std::to_string(result.Bytes.size());
    EXPECT_THAT(result.Log, HasSubstr(line)) << name;
    // The kind is found again from the bytes alone, as no name is passed.
    EXPECT_EQ(ReadPicture(result.Bytes).Kind, winner) << name;
  }
}

TEST(Pictures, SizeMirrorAndCropHoldInEveryKindAndKeepTransparency) {
  const struct {
    const char *Name;
    TPictureChanges Changes;
    QSize Size;
    bool LeftIsRed;
  } cases[] = {
      {"untouched", {}, {40, 20}, true},
      {"one measure alone", {.Width = 10}, {40, 20}, true},
      {"smaller", {.Width = 20, .Height = 8}, {20, 8}, true},
      {"larger", {.Width = 90, .Height = 50}, {90, 50}, true},
      {"mirrored", {.MirrorLeftRight = true, .MirrorTopBottom = true}, {40, 20}, false},
      {"cropped after all else",
       {.Width = 80, .Height = 40, .MirrorLeftRight = true, .Crop = {30, 0, 20, 7}},
       {20, 7},
       false},
  };
  const std::string files[] = {FileOf(Halves(40, 20, Red, qRgba(0, 0, 255, 0)), "png"),
                               FileOf(*ExactPalette(Halves(40, 20, Red, Clear)), "png"),
                               WriteGif(*ExactPalette(Halves(40, 20, Red, Clear)))};
  for (const std::string &file : files)
    for (const auto &[name, changes, size, leftIsRed] : cases)
      for (const TPictureKind kind : {itBmp, itJpeg, itGif, itPng, itJpg}) {
        const std::string what = std::string(name) + std::string(PictureExtension(kind));
        const QImage result = ReadPicture(OptimizeImage(ReadPicture(file), changes, kind).Bytes).Pixels;
        ASSERT_EQ(result.size(), size) << what;
        const QColor left = result.pixelColor(1, 1), right = result.pixelColor(size.width() - 2, 1);
        const QColor red = leftIsRed ? left : right, other = leftIsRed ? right : left;
        EXPECT_GT(red.red(), 240) << what;
        EXPECT_LT(red.green(), 15) << what;
        if (kind == itGif || kind == itPng) EXPECT_EQ(other.alpha(), 0) << what;
        else EXPECT_GT(other.green(), 240) << what; // white
      }
}

TEST(Pictures, OnePixelAndPalettePicturesAreResized) {
  for (const QSize from : {QSize(1, 1), QSize(1, 9), QSize(9, 1), QSize(30, 20)}) {
    QImage picture(from, QImage::Format_Indexed8);
    picture.setColorTable({Blue});
    picture.fill(0);
    for (const TPictureKind kind : {itJpeg, itPng}) {
      const TPictureChanges changes{.Width = 12, .Height = 5};
      const QImage result = ReadPicture(OptimizeImage(ReadPicture(FileOf(picture, "png")), changes, kind).Bytes).Pixels;
      ASSERT_EQ(result.size(), QSize(12, 5));
      EXPECT_GT(result.pixelColor(11, 4).blue(), 245);
      EXPECT_LT(result.pixelColor(0, 0).red(), 10);
    }
  }
}

TEST(Pictures, AnIndependentReaderFindsEveryPixelOfAGif) {
  for (const int colors : {1, 2, 3, 5, 17, 128, 256})
    for (const QSize size : {QSize(1, 1), QSize(7, 3), QSize(311, 257)}) {
      QImage picture(size, QImage::Format_Indexed8);
      QList<QRgb> palette;
      for (int i = 0; i < colors; i++) palette.append(qRgb(i, 255 - i, i / 2));
      picture.setColorTable(palette);
      unsigned noise = 7;
      for (int y = 0; y < size.height(); y++)
        for (int x = 0; x < size.width(); x++) {
          noise = noise * 1664525 + 1013904223;
          picture.setPixel(x, y, (noise >> 16) % unsigned(colors));
        }
      EXPECT_EQ(ReadPicture(WriteGif(picture)).Pixels, picture.convertToFormat(QImage::Format_RGB32)) << colors;
    }
}

TEST(Pictures, ReducedColorsStayCloseToThePicture) {
  const QImage photo = Photo(160, 120), reduced = QuantizePicture(photo);
  EXPECT_LE(reduced.colorCount(), 256);
  EXPECT_GT(reduced.colorCount(), 200);
  // Dithering keeps the mean of every neighbourhood.
  for (int top = 0; top < 120; top += 20)
    for (int left = 0; left < 160; left += 20) {
      int difference = 0;
      for (int y = top; y < top + 20; y++)
        for (int x = left; x < left + 20; x++) difference += qRed(photo.pixel(x, y)) - qRed(reduced.pixel(x, y));
      EXPECT_LT(std::abs(difference) / 400, 3) << left << "," << top;
    }
}

TEST(Pictures, ReducedDrawingsKeepTheirSoftEdges) {
  QImage drawing = Photo(160, 120, QImage::Format_ARGB32);
  for (int y = 0; y < 120; y++)
    for (int x = 0; x < 160; x++) drawing.setPixel(x, y, (drawing.pixel(x, y) & RGB_MASK) | QRgb(x * 255 / 159) << 24);
  const TPicture picture = ReadPicture(FileOf(drawing, "png"));
  const std::string whole = OptimizeImage(picture, {}, ItNone).Bytes,
                    reduced = OptimizeImage(picture, {}, ItNone, true).Bytes;
  EXPECT_LT(reduced.size() * 2, whole.size());
  EXPECT_EQ(ReadPicture(whole).Pixels, picture.Pixels);
  const QImage result = ReadPicture(reduced).Pixels;
  for (const int x : {0, 40, 80, 159}) EXPECT_NEAR(result.pixelColor(x, 60).alpha(), x * 255 / 159, 20) << x;
}

/// Each pixel of the smaller ring is as opaque as the part of it that the large ring covers.
TEST(Pictures, LogosKeepSmoothEdgesInASmallerSize) {
  constexpr int large = 800, small = 50, step = large / small;
  QImage ring(large, large, QImage::Format_ARGB32);
  const auto isInside = [](int x, int y) {
    const double radius = std::hypot(x - large / 2 + 0.5, y - large / 2 + 0.5);
    return radius < 380 && radius > 352;
  };
  for (int y = 0; y < large; y++)
    for (int x = 0; x < large; x++) ring.setPixel(x, y, isInside(x, y) ? Red : Clear);
  QImage soft = ring;
  soft.setPixel(0, 0, qRgba(255, 0, 0, 128));
  for (const std::string &file :
       {FileOf(soft, "png"), FileOf(*ExactPalette(ring), "png"), WriteGif(*ExactPalette(ring))})
    for (const TPictureKind kind : {itPng, ItNone}) {
      const TOptimizedPicture made = OptimizeImage(ReadPicture(file), {.Width = small, .Height = small}, kind, true);
      const QImage result = ReadPicture(made.Bytes).Pixels;
      int farthest = 0;
      for (int y = 1; y < small; y++)
        for (int x = 0; x < small; x++) {
          int covered = 0;
          for (int i = 0; i < step * step; i++) covered += isInside(x * step + i % step, y * step + i / step);
          farthest = std::max(farthest, std::abs(result.pixelColor(x, y).alpha() - covered * 255 / (step * step)));
        }
      EXPECT_LT(farthest, 24) << PictureExtension(made.Kind);
    }
}

TEST(Pictures, NotesInAFileStayThere) {
  QImage photo = Photo(40, 30);
  photo.setText("Location", "at home");
  const std::string file = FileOf(photo, "png");
  ASSERT_THAT(file, HasSubstr("at home"));
  for (const TPictureKind kind : {itJpeg, itPng})
    EXPECT_THAT(OptimizeImage(ReadPicture(file), {}, kind).Bytes, testing::Not(HasSubstr("at home")));
}

TEST(Pictures, AFileTellsItsPictureWithoutBeingRead) {
  const std::string photo = FileOf(Photo(1200, 900), "jpeg");
  const TPictureInfo info = ReadPictureInfo(photo);
  EXPECT_EQ(info.Size, QSize(1200, 900));
  EXPECT_EQ(info.Kind, itJpeg);
  EXPECT_FALSE(info.IsTurned);
  const QImage part = ReadPicture(photo, {100, 75}).Pixels; // twice what is needed, at least
  EXPECT_EQ(part.size(), QSize(300, 225));
  std::string still = WriteGif(QuantizePicture(Photo(8, 8)));
  EXPECT_FALSE(ReadPictureInfo(still).IsAnimated);
  const size_t frame = still.find("," + std::string(4, '\0'));
  still.insert(still.size() - 1, still.substr(frame, still.size() - 1 - frame));
  EXPECT_TRUE(ReadPictureInfo(still).IsAnimated);
}

TEST(Pictures, PhotosOfTelephonesComeUpright) {
  const std::string jpeg = FileOf(Halves(64, 32, Red, Blue).convertToFormat(QImage::Format_RGB32), "jpeg");
  const struct {
    char Orientation;
    QSize Size;
    QPoint WhereRed;
  } cases[] = {{1, {64, 32}, {5, 5}}, {3, {64, 32}, {58, 5}}, {6, {32, 64}, {5, 5}}, {8, {32, 64}, {5, 58}}};
  for (const auto &[orientation, size, whereRed] : cases) {
    using namespace std::string_literals;
    const std::string exif =
        "Exif\0\0MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"s + orientation + "\0\0\0\0\0\0"s;
    const std::string file = "\xFF\xD8\xFF\xE1\0"s + char(exif.size() + 2) + exif + jpeg.substr(2);
    const QImage picture = ReadPicture(file).Pixels;
    ASSERT_EQ(picture.size(), size) << int(orientation);
    EXPECT_GT(picture.pixelColor(whereRed).red(), 240) << int(orientation);
    EXPECT_LT(picture.pixelColor(size.width() - 1 - whereRed.x(), size.height() - 1 - whereRed.y()).red(), 15);
  }
}

TEST(Pictures, HugeAndDamagedFilesAreRefusedWithTheirReason) {
  const QImage small = Photo(8, 8);
  std::string png = FileOf(small, "png"), bmp = FileOf(small, "bmp"), jpeg = FileOf(small, "jpeg");
  std::string gif = WriteGif(QuantizePicture(small));
  const std::string damaged = FileOf(Photo(90, 90), "png").replace(60, 40, 40, 'x');
  png.replace(16, 8, BigEndian(60'000) + BigEndian(60'000));
  png.replace(29, 4, BigEndian(unsigned(crc32(0, reinterpret_cast<const Bytef *>(png.data()) + 12, 17))));
  bmp.replace(18, 8, std::string("\x60\xEA\0\0\x60\xEA\0\0", 8));
  gif.replace(6, 4, "\x60\xEA\x60\xEA");
  jpeg.replace(jpeg.find("\xFF\xC0") + 5, 4, "\xEA\x60\xEA\x60");
  const std::pair<std::string, const char *> cases[] = {
      {png, "qsPictureTooLarge"},        {bmp, "qsPictureTooLarge"},       {gif, "qsPictureTooLarge"},
      {jpeg, "qsPictureTooLarge"},       {damaged, "qsPictureUnreadable"}, {"", "qsPictureUnreadable"},
      {"<svg/>", "qsPictureUnreadable"}, {"BM", "qsPictureUnreadable"},
  };
  for (const auto &[file, reason] : cases) {
    try {
      ReadPicture(file);
      ADD_FAILURE() << reason;
    } catch (const EPictureError &error) {
      EXPECT_THAT(error.what(), HasSubstr(reason));
    }
  }
  EXPECT_THROW(OptimizeImage({small}, {.Width = 60'000, .Height = 60'000}, itPng), EPictureError);
  EXPECT_THROW(OptimizeImage({small}, {.Width = 0, .Height = 5}, itPng), EPictureError);
}

} // namespace

#include "composition/PictureJobs.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "support/TemporaryFolder.h"
#include <QImage>
#include <gmock/gmock.h>
#include <tuple>

namespace {

class PictureJobs : public testing::Test {
protected:
  PictureJobs() { ForcePath(campaign); }
  /// Red, with a blue left edge.
  std::string MakePicture(const char *name, int width, int height) {
    QImage picture(width, height, QImage::Format_RGB32);
    for (int y = 0; y < height; y++)
      for (int x = 0; x < width; x++) picture.setPixel(x, y, x < width / 4 ? qRgb(0, 0, 255) : qRgb(255, 0, 0));
    ForcePath(disk / "out/");
    EXPECT_TRUE(picture.save(QString::fromStdString(disk / ("out/" + std::string(name)))));
    return disk / ("out/" + std::string(name));
  }
  std::string Do(const std::string &file, const TPictureOrder &order) const {
    return QualityGraphicJob(campaign, file, order);
  }
  /// A save deletes the pictures that the message doesn't show.
  std::string Saved(const std::string &shown) const {
    for (const std::string &file : GetFiles(FolderOf(shown), "*.*"))
      if (file != shown) NoteDeletedFile(file), DeleteFile(file);
    return shown;
  }
  static QImage Pixels(const std::string &file) { return ReadPicture(ReadFile(file)).Pixels; }
  static bool IsBlueLeft(const std::string &file) { return Pixels(file).pixelColor(2, 2).blue() > 200; }

  TTemporaryFolder disk;
  const std::string campaign = disk / "Spring/";
};

TEST_F(PictureJobs, EachBeginsWithTheUntouchedCopy) {
  const std::string original = MakePicture("a.png", 400, 300);
  const std::string file = QualityGraphicJobFileNames(campaign, original);
  EXPECT_EQ(QualityGraphicJobFileNames(campaign, file), file);

  const std::string small = Do(file, {.Job = TPictureJob::Resize, .Size = {20, 15}});
  EXPECT_EQ(Pixels(small).size(), QSize(20, 15));
  EXPECT_TRUE(FileExists(file)); // the saved campaign names it
  const std::string mirrored = Do(small, {.Job = TPictureJob::Mirror, .MirrorLeftRight = true});
  EXPECT_FALSE(IsBlueLeft(mirrored));
  EXPECT_EQ(Pixels(mirrored).size(), QSize(20, 15));
  EXPECT_TRUE(QualityGraphicTransformsDetails(campaign, mirrored).MirrorLeftRight);
  EXPECT_FALSE(QualityGraphicTransformsDetails(campaign, small).MirrorLeftRight);

  const std::string large = Do(mirrored, {.Job = TPictureJob::Resize, .Size = {400, 300}});
  EXPECT_EQ(Pixels(large), Pixels(original).mirrored(true, false));
  EXPECT_EQ(ReadFile(Do(large, {.Job = TPictureJob::Reset})), ReadFile(original));
}

TEST_F(PictureJobs, WhatIsCutOffIsGoneFromTheCopyOfThatFileOnly) {
  const std::string file = QualityGraphicJobFileNames(campaign, MakePicture("a.png", 400, 300));
  const std::string part = Do(file, {.Job = TPictureJob::Crop, .Crop = {90, 10, 50, 40}});
  EXPECT_EQ(Pixels(part).size(), QSize(50, 40));
  EXPECT_TRUE(IsBlueLeft(part));
  EXPECT_EQ(Pixels(Do(part, {.Job = TPictureJob::Reset})).size(), QSize(50, 40));
  EXPECT_EQ(Pixels(Do(file, {.Job = TPictureJob::Reset})).size(), QSize(400, 300));
}

TEST_F(PictureJobs, SavesBetweenTheStepsMixNothingUp) {
  const std::string inserted = Saved(QualityGraphicJobFileNames(campaign, MakePicture("a.jpg", 1200, 300)));
  std::vector<std::string> shown = {inserted};
  std::vector<QImage> pixels = {Pixels(inserted)};
  for (const TPictureOrder &order : {TPictureOrder{.Job = TPictureJob::Resize, .Size = {400, 100}},
                                     {.Job = TPictureJob::Mirror, .MirrorLeftRight = true},
                                     {.Job = TPictureJob::Crop, .Crop = {60, 0, 300, 100}},
                                     {.Job = TPictureJob::Crop, .Crop = {250, 0, 30, 100}}}) {
    const std::string file = Do(QualityGraphicJobFileNames(campaign, shown.back()), order);
    for (const std::string &former : shown) EXPECT_FALSE(EqualNoCase(file, former)) << "the page would show that one";
    pixels.push_back(Pixels(file));
    shown.push_back(Saved(file));
  }
  EXPECT_EQ(pixels.back().size(), QSize(30, 100));
  EXPECT_GT(pixels.back().pixelColor(15, 50).blue(), 200) << "the second part is cut from the first one";
  for (size_t step = 0; step < shown.size(); step++) {
    EXPECT_EQ(RestorePicture(campaign, shown[step]), step + 1 < shown.size());
    EXPECT_EQ(Pixels(shown[step]), pixels[step]) << "step " << step << " is taken back";
  }
}

TEST_F(PictureJobs, TheLightestKindNamesTheFileWhateverTheLetterCase) {
  const std::string file = QualityGraphicJobFileNames(campaign, MakePicture("a.bmp", 400, 300));
  const std::string light = Do(file, {.Job = TPictureJob::LowerWeight, .ReduceColors = true});
  EXPECT_EQ(FileNameOf(light), "a.Png");
  EXPECT_LT(FileSize(light), 1000);
  EXPECT_EQ(FileNameOf(Do(light, {.Job = TPictureJob::Mirror, .MirrorTopBottom = true})), "a.Png"); // looks the same
  EXPECT_EQ(FileNameOf(Do(light, {.Job = TPictureJob::Mirror, .MirrorLeftRight = true})), "a0001.Png");

  const std::string photo = QualityGraphicJobFileNames(campaign, MakePicture("b.jpg", 40, 30));
  EXPECT_EQ(FileNameOf(Do(photo, {.Job = TPictureJob::Resize, .Size = {20, 15}})), "b0001.Jpg");
}

TEST_F(PictureJobs, ATakenBackStepFindsItsFileAgain) {
  const std::string file = QualityGraphicJobFileNames(campaign, MakePicture("a.png", 40, 30));
  const std::string small = Do(file, {.Job = TPictureJob::Resize, .Size = {20, 15}});
  EXPECT_FALSE(RestorePicture(campaign, file));
  DeleteFile(file);
  EXPECT_TRUE(RestorePicture(campaign, file));
  EXPECT_EQ(Pixels(file).size(), QSize(40, 30));
  const std::string bytes = ReadFile(small);
  DeleteFile(small);
  EXPECT_TRUE(RestorePicture(campaign, small));
  EXPECT_EQ(ReadFile(small), bytes) << "as light as it was";

  // Another picture gets the name later: it has a copy of its own.
  DeleteFile(small);
  QImage(9, 9, QImage::Format_RGB32).save(QString::fromStdString(small));
  QualityGraphicJobFileNames(campaign, small);
  EXPECT_EQ(Pixels(Do(small, {.Job = TPictureJob::Reset})).size(), QSize(9, 9));
}

TEST_F(PictureJobs, APhotoForATextGetsTheWidthOfAMail) {
  const std::string large = QualityGraphicJobFileNames(campaign, MakePicture("a.jpg", 1200, 900)),
                    small = QualityGraphicJobFileNames(campaign, MakePicture("b.jpg", 40, 30));
  EXPECT_EQ(Pixels(LightenPicture(campaign, large)).size(), QSize(600, 450));
  EXPECT_EQ(LightenPicture(campaign, small), small);
  EXPECT_EQ(LightenPicture(campaign, campaign + "none.jpg"), campaign + "none.jpg");
  const std::string foreign = QualityGraphicJobFileNames(campaign, MakePicture("c.webp", 40, 30));
  EXPECT_NE(ReadPictureInfo(ReadFile(LightenPicture(campaign, foreign))).Kind, TPictureKind::ItNone)
      << "what only browsers show becomes a picture for mails";
}

TEST_F(PictureJobs, FilesHaveEnoughPixelsForSharpScreens) {
  for (const auto &[shown, untouched, expected] : {std::tuple(QSize(200, 133), QSize(600, 400), QSize(400, 266)),
                                                   {{230, 153}, {300, 200}, {300, 200}},
                                                   {{400, 267}, {600, 400}, {600, 400}},
                                                   {{600, 450}, {1200, 900}, {600, 450}},
                                                   {{700, 467}, {600, 400}, {600, 400}}})
    EXPECT_EQ(SharpSize(shown, untouched), expected) << shown.width();
}

TEST_F(PictureJobs, ADamagedPictureIsToldAndStays) {
  const std::string file = QualityGraphicJobFileNames(campaign, MakePicture("a.png", 40, 30));
  WriteFile(file, "\x89PNG\r\n\x1A\n no picture");
  QualityGraphicJobFileNames(campaign, file);
  EXPECT_THROW(Do(file, {.Job = TPictureJob::Mirror}), EPictureError);
  EXPECT_TRUE(FileExists(file));
}

} // namespace

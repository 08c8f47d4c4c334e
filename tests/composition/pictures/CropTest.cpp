/*
 * Checks the frame with which a picture is cropped, driven by the same press, move and release as
 * a mouse. TSizableGraphic keeps the frame's place, handles, grid, zone and ratio; TPictureCrop
 * owns such a frame and turns its visible part into a rectangle in the picture's own pixels. The
 * frame's positions lie outside the visible part by BorderOffset, which is why expected positions
 * subtract it.
 */
#include "composition/pictures/PictureCrop.h"
#include <gmock/gmock.h>
#include <ostream>

namespace {

using enum TFrameHandle;
constexpr int B = TSizableGraphic::BorderOffset;

void Drag(TSizableGraphic &frame, QPoint from, QPoint to) {
  frame.Press(from);
  frame.Move(to);
  frame.Release();
}

// Works for the frame's present place, so it has to be asked again after each drag.
QPoint MiddleOf(const TSizableGraphic &frame, TFrameHandle handle) { return frame.HandleSquare(handle).center(); }

TEST(Crop, PositionsSnapToTheGrid) {
  TSizableGraphic frame;
  // In these rows a remainder of 5 goes up to the next line: 15 becomes 20 on a grid of 10, and 25
  // becomes 40 on a grid of 20, while 24 goes back to 20. Only the first row needs its type; the
  // braced ones take it over.
  for (const auto &[grid, position, snapped] :
       {std::tuple(10, 14, 10), {10, 15, 20}, {20, 25, 40}, {20, 24, 20}, {10, -3, 0}}) {
    frame.SetGrid(grid);
    EXPECT_EQ(frame.GetNearestGridPos({position, 0}), QPoint(snapped - B, -B)) << grid << " " << position;
  }
}

TEST(Crop, EveryHandleIsCaughtWhereItIsDrawn) {
  const TSizableGraphic frame;
  // A handle and the image must exclude each other at the same point, or a press could not tell
  // resizing from moving.
  for (const TFrameHandle handle : {TopLeft, Top, TopRight, Right, BottomRight, Bottom, BottomLeft, Left}) {
    EXPECT_EQ(frame.WhatPoignee(MiddleOf(frame, handle)), handle);
    EXPECT_FALSE(frame.IsOnImage(MiddleOf(frame, handle)));
  }
  EXPECT_EQ(frame.WhatPoignee({25, 25}), None);
  EXPECT_TRUE(frame.IsOnImage({25, 25}));
}

TEST(Crop, DragsStayWithinThePicture) {
  // The frame begins with 44 x 44 visible pixels in the top left corner, and each drag starts at (100, 50).
  const struct {
    // None moves the whole frame. At the far corner it stops at 400 - 44 = 356 and 300 - 44 = 256;
    // a handle pushed past the opposite edge leaves 9 x 9 pixels, so the left edge stops at 100 +
    // 44 - 9 = 135. An edge handle ignores movement along its edge.
    TFrameHandle Handle;
    QPoint By;
    QRect Crop;
  } cases[] = {
      {None, {30, 20}, {130, 70, 44, 44}},          {None, {-900, -900}, {0, 0, 44, 44}},
      {None, {900, 900}, {356, 256, 44, 44}},       {TopLeft, {-10, -20}, {90, 30, 54, 64}},
      {TopLeft, {-900, -900}, {0, 0, 144, 94}},     {TopLeft, {900, 900}, {135, 85, 9, 9}},
      {Bottom, {50, 900}, {100, 50, 44, 250}},      {Right, {900, 50}, {100, 50, 300, 44}},
      {BottomRight, {-900, -900}, {100, 50, 9, 9}}, {Left, {-900, 0}, {0, 50, 144, 44}},
  };
  for (const auto &[handle, by, crop] : cases) {
    TPictureCrop picture({400, 300});
    TSizableGraphic &frame = picture.Frame();
    EXPECT_EQ(picture.Rect(), QRect(0, 0, 44, 44));
    // Moves the frame by (100, 50), to the start that the cases count from.
    Drag(frame, {25, 25}, {125, 75});
    const QPoint from = handle == None ? QPoint(25, 25) : MiddleOf(frame, handle);
    Drag(frame, from, from + by);
    const QRect rect = picture.Rect();
    // A handle may be caught beside its middle: the edge then follows the mouse by as much.
    for (const int difference :
         {rect.x() - crop.x(), rect.y() - crop.y(), rect.width() - crop.width(), rect.height() - crop.height()})
      EXPECT_LE(std::abs(difference), B) << int(handle) << " by " << by.x() << "," << by.y() << ": "
                                         << picture.RectText();
    EXPECT_TRUE(QRect(0, 0, 400, 300).contains(rect));
  }
}

TEST(Crop, AFrameIsDrawnInAnyDirection) {
  TSizableGraphic frame;
  frame.SetGrid(1);
  frame.SetZone({300, 200});
  const QRect drawn(100, 50, 60, 40);
  // QRect::bottomRight() lies one pixel inside, so the end point is worked out from the width and
  // height.
  const QPoint end = drawn.topLeft() + QPoint(drawn.width(), drawn.height());
  for (const auto &[from, to] : {std::pair(drawn.topLeft(), end),
                                 {end, drawn.topLeft()},
                                 {QPoint(end.x(), drawn.y()), QPoint(drawn.x(), end.y())}}) {
    frame.Draw(from, to);
    EXPECT_EQ(frame.VisibleFrame(), drawn) << from.x() << "," << from.y();
  }
  // The zone of 300 x 200 cuts the frame off: 300 - 280 and 200 - 180 leave 20 x 20.
  frame.Draw({280, 180}, {900, 900});
  EXPECT_EQ(frame.VisibleFrame(), QRect(280, 180, 20, 20));
}

TEST(Crop, ResizingKeepsTheProportionWithinThePicture) {
  for (const auto &[proportion, ratio] : {std::pair(TCropProportion::LikePicture, 0.5), {TCropProportion::Turned, 2.0}})
    for (const TFrameHandle handle : {TopLeft, Top, TopRight, Right, BottomRight, Bottom, BottomLeft, Left})
      for (const int by : {-900, -20, 15, 900}) {
        TPictureCrop picture({400, 200});
        TSizableGraphic &frame = picture.Frame();
        // The ratio is set before the drags. With 0.5 the frame is only about half as high as
        // wide, so the drag starts at a height of 12 to catch its inside.
        picture.KeepProportion(proportion);
        Drag(frame, {25, 12}, {125, 62});
        Drag(frame, MiddleOf(frame, handle), MiddleOf(frame, handle) + QPoint(by, by));
        // Ratio is height by width, and rounding to whole pixels may cost one.
        EXPECT_NEAR(frame.Bounds().height(), frame.Bounds().width() * ratio, 1) << int(handle) << " by " << by;
        EXPECT_EQ(picture.Rect(), frame.VisibleFrame()) << int(handle) << " by " << by;
      }
}

TEST(Crop, ARatioActsAtOnceAndOnlyRealChangesAreReported) {
  TSizableGraphic frame;
  frame.SetGrid(1);
  frame.PosOnGrid({0, 0, 100, 80});
  // The width stays and the height follows at once: 100 * 0.5 = 50.
  frame.SetRatio(0.5);
  EXPECT_EQ(frame.Bounds(), QRect(0, 0, 100, 50));
  int moved = 0, sized = 0;
  frame.OnMoved = [&] { moved++; };
  frame.OnSized = [&] { sized++; };
  // Pressing and releasing at the same point, on the image and on the right edge, must not be
  // reported.
  Drag(frame, {30, 20}, {30, 20});
  Drag(frame, {100, 25}, {100, 25});
  EXPECT_EQ(moved + sized, 0);
  Drag(frame, {30, 20}, {35, 20});
  Drag(frame, {100, 25}, {90, 25});
  EXPECT_EQ(moved, 1);
  EXPECT_EQ(sized, 1);
}

TEST(Crop, APhotoIsSeenSmallerAndCutInItsOwnPixels) {
  EXPECT_EQ(TPictureCrop::ShownSize({400, 300}), QSize(400, 300));
  // A very long picture is only halved and stays 300 wide, rather than being squeezed into a
  // narrow strip.
  EXPECT_EQ(TPictureCrop::ShownSize({600, 6000}), QSize(300, 3000));
  const QSize photo(3648, 5472), shown = TPictureCrop::ShownSize(photo);
  EXPECT_EQ(shown, QSize(400, 600));
  TPictureCrop crop(photo, shown);
  // One shown pixel stands for 3648 / 400 = 9.12 of the photo, so the 44 pixels of the frame
  // become 401.
  EXPECT_EQ(crop.Rect(), QRect(0, 0, 401, 401));
  Drag(crop.Frame(), MiddleOf(crop.Frame(), BottomRight), {900, 900});
  // Pulled out fully, the frame must give the exact size of the photo, with no pixel lost to
  // scaling.
  EXPECT_EQ(crop.Rect(), QRect(QPoint(), photo));
}

TEST(Crop, APictureSmallerThanTheFrameIsTakenWhole) {
  for (const QSize size : {QSize(1, 1), QSize(5, 400), QSize(20, 10)}) {
    const TPictureCrop picture(size);
    // Each direction is limited by itself: 5 x 400 gives 5 x 44.
    EXPECT_EQ(picture.Rect(), QRect(QPoint(), size.boundedTo({44, 44})));
  }
}

} // namespace

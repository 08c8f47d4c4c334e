/*
 * Clicks on a map, takes whole countries and circles, and checks which areas and towns are then
 * selected; a test at the end does the same for the frame that turns places into pixels. The
 * fixture gives each test a new selection over the shared map data. Inside a test the steps build
 * on one another, so a count holds only after the clicks before it.
 */
#include "reports/map/MapSelection.h"
#include "reports/map/MapFrame.h"
#include <algorithm>
#include <gtest/gtest.h>

namespace {

const TMapPoint Lyon = TMapPoint::At(4.84, 45.76), Bourg = TMapPoint::At(5.22, 46.2),
                Paris = TMapPoint::At(2.35, 48.86), Madrid = TMapPoint::At(-3.7, 40.42), Sea = TMapPoint::At(-5, 46);

class MapSelection : public testing::Test {
protected:
  bool Has(const TMapPoint &place) const { return selection.HasTown(place, map->AreaAt(place)); }
  int64_t CountAreas() const {
    int64_t count = 0;
    for (int i = 0; i < std::ssize(map->Areas); ++i) count += selection.HasArea(i);
    return count;
  }
  std::shared_ptr<const TMapData> map = TMapData::Shared();
  TMapSelection selection{map};
};

TEST_F(MapSelection, ClicksTakeDepartmentsOrRegions) {
  EXPECT_FALSE(selection.SelectAt(Sea, TargetKind::Department, true));
  for (const TMapPoint &coast : {TMapPoint::At(-8.41, 43.37), TMapPoint::At(2.65, 39.57)}) { // A Coruña, Palma
    EXPECT_TRUE(selection.SelectAt(coast, TargetKind::Department, false, 0.1));
    selection.ClearSelections();
  }
  selection.SelectAt(Lyon, TargetKind::Department, true);
  EXPECT_TRUE(Has(Lyon));
  EXPECT_FALSE(Has(Bourg));
  selection.SelectAt(Madrid, TargetKind::Department, true);
  EXPECT_EQ(CountAreas(), 2);
  // Lyon's department is already taken, so this click completes its region to 12 departments
  // instead of letting go. The 1 is Madrid's.
  selection.SelectAt(Lyon, TargetKind::Region, true);
  EXPECT_TRUE(Has(Bourg));
  EXPECT_EQ(CountAreas(), 1 + 12);
  selection.SelectAt(Bourg, TargetKind::Region, true);
  EXPECT_FALSE(Has(Lyon)) << "a second click lets go";
  EXPECT_TRUE(Has(Madrid));
  // Without adding, a click drops what was there, Madrid included.
  selection.SelectAt(Paris, TargetKind::Department, false);
  EXPECT_EQ(CountAreas(), 1);
  EXPECT_TRUE(Has(Paris));
}

TEST_F(MapSelection, AllAndNoneOfACountryLeaveTheOther) {
  selection.SelectAt(Madrid, TargetKind::Department, true);
  selection.SelectAll(true, "FR");
  EXPECT_EQ(CountAreas(), 96 + 1);
  selection.SelectAll(false, "ES");
  EXPECT_EQ(CountAreas(), 96);
  selection.SelectAll(false, "FR");
  EXPECT_TRUE(selection.IsEmpty());
}

TEST_F(MapSelection, CirclesTakeWhatLiesWithin) {
  selection.SelectCircle({Lyon, 40}, true);
  EXPECT_TRUE(Has(Lyon));
  EXPECT_FALSE(Has(Bourg)) << "57 km";
  // This circle becomes the active one. Deleting it leaves the 40 km circle, so Lyon stays and
  // Bourg goes.
  selection.SelectCircle({Lyon, 60}, true);
  EXPECT_TRUE(Has(Bourg));
  ASSERT_TRUE(selection.ActiveCircle());
  EXPECT_EQ(selection.ActiveCircle()->Kilometers, 60);
  selection.DeleteActive();
  EXPECT_FALSE(Has(Bourg));
  EXPECT_TRUE(Has(Lyon));
}

TEST(MapFrame, KeepsThePlaceUnderThePointer) {
  TMapFrame frame;
  frame.Width = 800;
  frame.Height = 600;
  frame.Show(TMapBounds{-5, 50, 8, 60});
  // The pointer's place must keep its pixel while zooming; moving by 30 and -20 then takes it to
  // 230 and 130.
  const TMapPoint place = frame.PlaceAt(200, 150);
  frame.ZoomAt(200, 150, 2);
  EXPECT_NEAR(frame.XOf(place), 200, 1e-6);
  EXPECT_NEAR(frame.YOf(place), 150, 1e-6);
  frame.Move(30, -20);
  EXPECT_NEAR(frame.XOf(place), 230, 1e-6);
  EXPECT_NEAR(frame.YOf(place), 130, 1e-6);
}

} // namespace

/*
 * Checks the arithmetic of a picture's size and its way between an element's attributes and
 * editable properties. TPictureSize holds the picture's own size beside the shown measures, in
 * pixels or percent, and works out one measure from the other while proportions are kept.
 * TPictureProperties is read with Of, edited as a copy and compared with the earlier state by
 * ChangesSince, whose result names the attributes to write and has std::nullopt for one to remove.
 * WithPictureSize corrects measures directly in the text of a tag.
 */
#include "composition/PictureProperties.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(PictureSize, TheOtherMeasureFollows) {
  TPictureSize size({400, 300});
  EXPECT_TRUE(size.IsOwn());
  size.SetWidth(200);
  EXPECT_EQ(size.Pixels(), QSize(200, 150));
  // The width now follows the height: 30 * 400 / 300 = 40.
  size.SetHeight(30);
  EXPECT_EQ(size.Pixels(), QSize(40, 30));
  size.KeepProportions(false);
  size.SetWidth(400);
  EXPECT_EQ(size.Pixels(), QSize(400, 30));
  // Keeping the proportions again works the width out from the height of 30, although the width
  // was set last, so 400 x 30 becomes 40 x 30.
  size.KeepProportions(true);
  EXPECT_EQ(size.Pixels(), QSize(40, 30));
  size.SetWidth(6000);
  EXPECT_EQ(size.Width().Value, 5000);
  // For carries the width of 200 over to a picture of other proportions: 200 * 300 / 100 = 600,
  // and the old height of 150 gives way.
  EXPECT_EQ(TPictureSize({400, 300}, "200", "150").For({100, 300}).Pixels(), QSize(200, 600)) << "another photo";
}

TEST(PictureSize, PercentsAreThoseOfThePicture) {
  TPictureSize size({201, 80});
  size.SetUnits(true, true);
  EXPECT_EQ(size.Width().Value, 100);
  // 50% of 201 pixels is 100.5 and comes out as 100; 100% of 80 pixels is 80.
  size.SetWidth(50);
  size.SetHeight(100);
  EXPECT_EQ(size.Pixels(), QSize(100, 80));
  EXPECT_EQ(size.WidthAttribute(), "50%");
  EXPECT_FALSE(size.CanKeepProportions());
}

TEST(PictureSize, AnotherUnitKeepsTheProportions) {
  TPictureSize size({400, 300});
  size.SetWidth(200);
  // 200 of 400 pixels are 50%. With kept proportions the height attribute stays empty beside a
  // width in percent.
  size.SetUnits(true, false);
  EXPECT_EQ(size.WidthAttribute() + "/" + size.HeightAttribute(), "50%/") << "the page works it out";
  size.SetUnits(false, false);
  EXPECT_EQ(size.Pixels(), QSize(200, 150));
  size.SetUnits(false, true);
  size.SetUnits(true, true);
  EXPECT_EQ(size.WidthAttribute() + "/" + size.HeightAttribute(), "50%/50%");
  size.SetUnits(true, false);
  size.SetUnits(false, false);
  EXPECT_EQ(size.Pixels(), QSize(200, 150));
  // Once the proportions are free the height no longer follows from the width, so the 30 has to be
  // written beside the 50%.
  size.KeepProportions(false);
  size.SetHeight(30);
  size.SetUnits(true, false);
  EXPECT_EQ(size.WidthAttribute() + "/" + size.HeightAttribute(), "50%/30");
}

TEST(PictureSize, TheElementSaysIt) {
  // Attributes and the measures read from them for a picture of 400 x 300. What gives no usable
  // measure, "big" or "0", falls back to the own size, 9999 is cut to 5000, and a width in percent
  // without a height leaves the height at 0.
  const struct {
    const char *Width, *Height;
    TPictureSize::TMeasure ShownWidth, ShownHeight;
  } cases[] = {
      {"", "", {400}, {300}},       {"200", "", {200}, {150}},
      {"", "150px", {200}, {150}},  {"50%", "120", {50, true}, {120}},
      {"50%", "", {50, true}, {0}}, {"big", "0", {400}, {300}},
      {"9999", "1", {5000}, {1}},
  };
  for (const auto &[width, height, shownWidth, shownHeight] : cases) {
    const TPictureSize size({400, 300}, width, height);
    EXPECT_EQ(size.Width(), shownWidth) << width << " " << height;
    EXPECT_EQ(size.Height(), shownHeight) << width << " " << height;
  }
}

TEST(PictureProperties, OnlyWhatAPersonChangedChangesTheElement) {
  // Upper case, a vspace that is no number and a style that contradicts the width attribute must
  // all survive reading and comparing without showing up as changes.
  const TPictureProperties::TAttributes element{{"src", "a.png"}, {"align", "LEFT"},
                                                {"border", "0"},  {"width", "50%"},
                                                {"vspace", "x"},  {"style", "width:9px; color: red;height:1px"}};
  const TPictureProperties before = TPictureProperties::Of(element, {400, 300});
  EXPECT_EQ(before.Alignment, 1);
  EXPECT_THAT(before.ChangesSince(before, element), IsEmpty());

  TPictureProperties after = before;
  after.Alignment = 0;
  after.AltText = "A \"rose\"";
  EXPECT_THAT(after.ChangesSince(before, element), ElementsAre(Pair("align", std::nullopt), Pair("alt", "A \"rose\"")));
  after = before;
  // The new measures go into the attributes, so width and height must leave the style, where they
  // would overrule them. The height of 150 comes from 200 * 300 / 400.
  after.Size.SetUnits(false, false);
  after.Size.SetWidth(200);
  EXPECT_THAT(after.ChangesSince(before, element),
              ElementsAre(Pair("height", "150"), Pair("style", "color: red"), Pair("width", "200")));
}

/// The attribute "align" only lifts a picture in its line.
TEST(PictureProperties, ACentredPictureIsABlockBetweenEqualMargins) {
  constexpr int middleOfLine = 7, left = 1, centred = 2;
  const std::string style = "color: red; display: block; margin-left: auto; margin-right: auto";
  const TPictureProperties::TAttributes plain{{"align", "center"}, {"style", "float:left;color: red"}},
      inCentre{{"style", style}};
  const TPictureProperties before = TPictureProperties::Of(plain, {400, 300});
  EXPECT_EQ(before.Alignment, middleOfLine);
  TPictureProperties after = before;
  after.Alignment = centred;
  // Centring needs the style alone: align and float go, the colour stays, and the block with
  // automatic margins is added.
  EXPECT_THAT(after.ChangesSince(before, plain), ElementsAre(Pair("align", std::nullopt), Pair("style", style)));
  after.Size.SetWidth(200);
  EXPECT_EQ(after.ChangesSince(before, plain)["style"], style);

  // The shorthand "margin:0 auto" has to be recognised as centred just like the separate margins.
  for (const char *same : {style.c_str(), "display:block;margin:0 auto"})
    EXPECT_EQ(TPictureProperties::Of({{"style", same}}, {400, 300}).Alignment, centred);
  // The way back removes the display and margin declarations, which would otherwise keep the
  // picture centred in spite of align.
  TPictureProperties now = TPictureProperties::Of(inCentre, {400, 300});
  now.Alignment = left;
  EXPECT_THAT(now.ChangesSince(TPictureProperties::Of(inCentre, {400, 300}), inCentre),
              ElementsAre(Pair("align", "left"), Pair("style", "color: red")));
}

TEST(PictureProperties, APageFollowsTheProportionsOfAFile) {
  // The file has the size Own. A width of 100 needs the height 100 * 300 / 200 = 150, and a file
  // of 1200 x 900 is held to 600 x 450. Percentages and tags with another source stay as they are,
  // and an attribute that was quoted keeps its kind of quotes.
  const struct {
    const char *Before;
    QSize Own;
    const char *After;
  } cases[] = {
      {"<IMG src=a.png>", {200, 300}, "<IMG src=a.png>"},
      {"<IMG src=a.png>", {1200, 900}, "<IMG width=\"600\" height=\"450\" src=a.png>"},
      {"<img width='100' src=\"a.png\" height=50>", {200, 300}, "<img width='100' src=\"a.png\" height=\"150\">"},
      {"<img width='600' src=\"a.png\" height=300>", {200, 300}, "<img width='200' src=\"a.png\" height=\"300\">"},
      {"<img src=a.png style='width:100%;max-width:600px;height:auto;'>",
       {200, 300},
       "<img src=a.png style='width:100%;max-width:200px;height:auto;'>"},
      {"<img src=a.png width=50%>", {200, 300}, "<img src=a.png width=50%>"},
      {"<img src=b.png width=600>", {200, 300}, "<img src=b.png width=600>"},
  };
  for (const auto &[before, own, after] : cases) EXPECT_EQ(WithPictureSize(before, "a.png", {600, 300}, own), after);
}

TEST(PictureProperties, ANewPhotoFitsIntoAMail) {
  // The width is held to 600, so the height is 3648 * 600 / 5472 = 400. The height alone sets no
  // such limit, as 300 x 900 keeps its own size and gets no width or height attribute.
  EXPECT_EQ(TPictureProperties::New({5472, 3648}).Size.Pixels(), QSize(600, 400));
  const TPictureProperties small = TPictureProperties::New({300, 900});
  EXPECT_TRUE(small.Size.IsOwn());
  EXPECT_THAT(small.Attributes(), ElementsAre(Pair("alt", ""), Pair("border", "0")));
}

} // namespace

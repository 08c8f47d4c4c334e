// The map of the results, as people use it.
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/map/windows/GetSizeForm.h"
#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/windows/MapView.h"
#include "reports/windows/MappedCampaign.h"
#include "reports/windows/ResultsPage.h"
#include "shared/OptionsFile.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "ui/ColorButton.h"
#include "workspace/CampaignWatch.h"
#include <QAction>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QToolButton>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Five people, known in the tests by their row in the list: 0 in Lyon, 1 in Madrid, 2 in
// Bourg-en-Bresse, 3 who opened the message at an unknown place, and 4 who did nothing. Mark
// returns these numbers, so a change to SetUp changes what nearly every test here expects.
class MapPage : public TWindowTest {
protected:
  // Country, region, town, latitude and longitude, separated by tabs. Latitude comes first here,
  // while TMapPoint::At and the helper At take the longitude first.
  static constexpr const char *Lyon = "FR\tB9\tLyon\t45.76\t4.84", *Bourg = "FR\tARA\tBourg-en-Bresse\t46.2\t5.22",
                              *Madrid = "ES\tMD\tMadrid\t40.41\t-3.70";
  void SetUp() override {
    workspace.Settings.Write("", "InstallLng", "FR");
    Speak("fr");
    // Four tabs make five empty place fields, so the line of person 3 keeps its full number of
    // columns. Person 4 gets no line at all.
    OpenMappedCampaign(workspace, disk / "Spring/", {{0, Lyon}, {1, Madrid}, {2, Bourg}, {3, "\t\t\t\t"}}, 5);
    page = std::make_unique<TResultsPage>(workspace);
    page->resize(1100, 700);
    page->show();
    page->Entered();
    page->ShowTab("tsFranceRes");
  }
  // ASSERT_TRUE needs a function returning void and leaves just this helper: after a failure the
  // calling test still goes on.
  static void Speak(const char *language) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
  }
  // Runs a command by its object name, without opening the menu it stands in. Pending events are
  // handled before returning, so that the next line of a test sees the map as the command left it.
  void Choose(const char *command) {
    QAction *action = page->findChild<QAction *>(command);
    ASSERT_TRUE(action) << command;
    action->trigger();
    QCoreApplication::processEvents();
  }
  TMapView &Map() const { return *page->findChild<TMapView *>(); }
  // Window position of a place in the frame as it is now. After zooming or moving, an earlier
  // result points elsewhere and must be computed again.
  QPoint At(double longitude, double latitude) const {
    const TMapPoint place = TMapPoint::At(longitude, latitude);
    return QPointF(Map().Frame().XOf(place), Map().Frame().YOf(place)).toPoint();
  }
  /// The places menu as it opens.
  bool IsOffered(const char *command) const {
    // Emitting the signal by hand runs what the page does when the menu opens, without showing a
    // popup. Some tests call this just for that effect, before choosing a command.
    emit page->findChild<QMenu *>("TBXBtnMapSubMenuRez")->aboutToShow();
    return page->findChild<QAction *>(command)->isEnabled();
  }
  // Marks the people in the selected places, then reads the marks of the whole list. Marks set
  // earlier are therefore in the result too. The bound 5 is the number of people made in SetUp.
  std::vector<int> Mark() {
    Click(*page, "TBXMarkDests");
    QCoreApplication::processEvents();
    std::vector<int> marked;
    for (int i = 0; i < 5; ++i)
      if (workspace.Recipients.ResultsView.IsMarked(workspace.Campaign.Recipients.Get(i))) marked.push_back(i);
    return marked;
  }
  std::unique_ptr<TResultsPage> page;
};

// Installation and language both have to be French or Spanish, in either case of letters: FR with
// es shows the map, FR with us does not.
TEST_F(MapPage, IsThereForFrenchAndSpanishPeople) {
  for (const auto &[installed, language, isThere] : {std::tuple("FR", "fr", true),
                                                     {"FR", "es", true},
                                                     {"ES", "fr", true},
                                                     {"es", "es", true},
                                                     {"US", "fr", false},
                                                     {"FR", "us", false},
                                                     {"DE", "de", false}}) {
    workspace.Settings.Write("", "InstallLng", installed);
    Speak(language);
    // Each round starts from another tab. Otherwise tsFranceRes could still be active from the
    // round before, and a refused tab would go unnoticed.
    page->ShowTab("tsResults");
    page->Entered();
    page->ShowTab("tsFranceRes");
    EXPECT_EQ(page->ActiveTab() == "tsFranceRes", isThere) << installed << language;
    EXPECT_EQ(!page->findChild<QToolButton *>("BtnMap")->isHidden(), isThere) << installed << language;
  }
}

TEST_F(MapPage, MarksThePeopleOfASelection) {
  EXPECT_FALSE(IsOffered("TBXMapMarked"));
  // Opening the menu a second time must not add its entries again, so the count is compared before
  // and after.
  const auto entries = page->findChild<QMenu *>("TBXBtnMapSubMenuRez")->actions().size();
  IsOffered("TBXMapMarked");
  EXPECT_EQ(page->findChild<QMenu *>("TBXBtnMapSubMenuRez")->actions().size(), entries);
  Choose("TBXMapAll");
  EXPECT_FALSE(Find(*page, "TBXMarkDests")->isEnabled()) << "it would only take marks away";
  QTest::mouseClick(&Map(), Qt::LeftButton, {}, At(4.84, 45.76));
  EXPECT_THAT(Mark(), ElementsAre(0));
  Choose("TBXSelRgn");
  // This point is 0.76 degrees, about 84 km, south of Lyon. Neither town is under the mouse, so
  // persons 0 and 2 can come only from the area around it.
  QTest::mouseClick(&Map(), Qt::LeftButton, {}, At(4.5, 45));
  EXPECT_THAT(Mark(), ElementsAre(0, 2));
  Choose("TBXSelAllProvinces");
  EXPECT_THAT(Mark(), ElementsAre(0, 1, 2));

  // The marked ones alone are placed now, the others added by choosing them.
  EXPECT_TRUE(IsOffered("TBXMapDeleteAll"));
  Choose("TBXMapDeleteAll");
  EXPECT_FALSE(IsOffered("TBXMapDeleteAll"));
  // Clears the marks left by the steps above, so that Madrid alone is marked and then placed.
  workspace.Recipients.ResultsView.MarkAll(false);
  workspace.Recipients.ResultsView.Mark(workspace.Campaign.Recipients.Get(1), true);
  EXPECT_TRUE(IsOffered("TBXMapMarked"));
  Choose("TBXMapMarked");
  // The areas of both countries are selected now, yet persons 0 and 2 stay unmarked because they
  // have no place on the map any more.
  Choose("TBXSelAllDepts");
  Choose("TBXSelAllProvinces");
  EXPECT_THAT(Mark(), ElementsAre(1));
  // Row 0 is person 0. Choosing the selection adds this person to the places already there, and
  // the areas selected above still apply, so no new click on the map is needed before marking.
  page->findChild<TRecipientsView *>()->Grid().SelectRows(0, 0);
  EXPECT_TRUE(IsOffered("TBXMapSelection"));
  Choose("TBXMapSelection");
  EXPECT_THAT(Mark(), ElementsAre(0, 1));
}

// Bourg-en-Bresse lies about 57 km from Lyon: 0.44 degrees north is 49 km and 0.38 degrees east is
// 29 km. A circle of 70 km takes it in, even at the 64 km the tolerance allows, while Madrid stays
// far outside.
TEST_F(MapPage, ACircleTakesTheTownsInIt) {
  Choose("TBXMapAll");
  Choose("TBXSelTown");
  const QPoint center = At(4.84, 45.76);
  // Kilometres become map units through KilometerAt, taken at the centre of the circle, and map
  // units become pixels through the scale of the frame.
  const double pixels = 70 * KilometerAt(TMapPoint::At(4.84, 45.76)) * Map().Frame().Scale;
  QTest::mousePress(&Map(), Qt::LeftButton, {}, center);
  QTest::mouseMove(&Map(), center + QPoint(static_cast<int>(pixels / 2), 0));
  QTest::mouseMove(&Map(), center + QPoint(static_cast<int>(pixels), 0));
  QTest::mouseRelease(&Map(), Qt::LeftButton, {}, center + QPoint(static_cast<int>(pixels), 0));
  ASSERT_TRUE(Map().Selection().ActiveCircle());
  // Mouse positions are whole pixels, so the radius comes back only roughly.
  EXPECT_NEAR(Map().Selection().ActiveCircle()->Kilometers, 70, 6);
  EXPECT_THAT(Mark(), ElementsAre(0, 2));
  QTest::keyClick(&Map(), Qt::Key_Delete);
  EXPECT_TRUE(Map().Selection().IsEmpty());
}

TEST_F(MapPage, KeysDoWhatTheListSays) {
  const double scale = Map().Frame().Scale;
  // The shortcut with the modifiers and the bare key must do the same: each plus doubles the scale
  // and each minus halves it.
  QTest::keyClick(&Map(), Qt::Key_Plus, Qt::ControlModifier | Qt::AltModifier | Qt::KeypadModifier);
  EXPECT_DOUBLE_EQ(Map().Frame().Scale, 2 * scale);
  QTest::keyClick(&Map(), Qt::Key_Minus, Qt::ControlModifier | Qt::AltModifier | Qt::KeypadModifier);
  EXPECT_DOUBLE_EQ(Map().Frame().Scale, scale);
  QTest::keyClick(&Map(), Qt::Key_Plus);
  EXPECT_DOUBLE_EQ(Map().Frame().Scale, 2 * scale);
  QTest::keyClick(&Map(), Qt::Key_Minus);
  // The minus before this brought the scale back to its first value, so one zoom by Alt gives
  // twice that value again. The click must not select Lyon as well.
  QTest::mouseClick(&Map(), Qt::LeftButton, Qt::AltModifier, At(4.84, 45.76));
  EXPECT_DOUBLE_EQ(Map().Frame().Scale, 2 * scale) << "Alt zooms";
  EXPECT_TRUE(Map().Selection().IsEmpty());
  // The key is pressed without being released, so it counts as held during the whole drag.
  QTest::keyPress(&Map(), Qt::Key_Space);
  const TMapPoint before = Map().Frame().Center;
  QTest::mousePress(&Map(), Qt::LeftButton, {}, {300, 300});
  QTest::mouseMove(&Map(), {350, 300});
  QTest::mouseRelease(&Map(), Qt::LeftButton, {}, {350, 300});
  QTest::keyRelease(&Map(), Qt::Key_Space);
  // Dragging 50 pixels to the right brings the land further west into the middle, which lowers X.
  EXPECT_LT(Map().Frame().Center.X, before.X) << "Space moves the map";
  // Undoes the zoom and the move before At is used again.
  Map().ShowView("InitialView");
  QTest::mouseClick(&Map(), Qt::LeftButton, {}, At(4.84, 45.76));
  QTest::mouseClick(&Map(), Qt::LeftButton, Qt::ControlModifier, At(2.35, 48.86));
  EXPECT_FALSE(
      Map().Selection().HasTown(TMapPoint::At(4.84, 45.76), TMapData::Shared()->AreaAt(TMapPoint::At(4.84, 45.76))))
      << "Ctrl takes one alone";
}

/// What moved along must look as if it had been drawn there.
TEST_F(MapPage, AMovedMapIsAsIfDrawnAnew) {
  Choose("TBXMapAll");
  Map().SetMouseMode(MouseMode::Move);
  QTest::mousePress(&Map(), Qt::LeftButton, {}, {300, 300});
  // The steps go right, then right and up, then left and down, so new land comes in from each of
  // the four sides.
  for (const QPoint &step : {QPoint(310, 300), QPoint(360, 280), QPoint(341, 333)}) {
    QTest::mouseMove(&Map(), step);
    // Painting after each step makes the map build on the picture it has just moved. Without this,
    // just the last position would be painted.
    Map().grab();
  }
  QTest::mouseRelease(&Map(), Qt::LeftButton, {}, {341, 333});
  const QImage moved = Map().grab().toImage();
  // Makes the map draw everything afresh at the same place, as the picture to compare with.
  Map().ApplySettings();
  const QImage drawn = Map().grab().toImage();
  int different = 0;
  for (int y = 0; y < drawn.height(); ++y)
    for (int x = 0; x < drawn.width(); ++x) {
      const QColor a = drawn.pixelColor(x, y), b = moved.pixelColor(x, y);
      // Adds up the differences of the three colours. Three times 16 makes 48 and is still let
      // pass, while 17, 16 and 16 make 49 and count as a different pixel.
      different += std::abs(a.red() - b.red()) + std::abs(a.green() - b.green()) + std::abs(a.blue() - b.blue()) > 48;
    }
  // Fewer than one pixel in 2000 may differ: in a picture of 1000 by 600 that is fewer than 300.
  EXPECT_LT(different, drawn.width() * drawn.height() / 2000);
}

// 47244 dots to the metre are 1200 to the inch. Letters measured in points would grow with that
// resolution, so a picture of equal pixels must come out the same on both.
TEST_F(MapPage, LettersKeepTheirSizeOnPaper) {
  constexpr int PrinterDots = 47244; // a metre
  Choose("TBXMapAll");
  QImage screen(800, 600, QImage::Format_RGB32), paper = screen;
  paper.setDotsPerMeterX(PrinterDots);
  paper.setDotsPerMeterY(PrinterDots);
  for (QImage *picture : {&screen, &paper}) {
    QPainter painter(picture);
    Map().DrawPicture(painter, picture->rect(), 1);
  }
  // Both pictures get the same resolution again, which leaves their pixels as the thing compared.
  paper.setDotsPerMeterX(screen.dotsPerMeterX());
  paper.setDotsPerMeterY(screen.dotsPerMeterY());
  EXPECT_EQ(screen, paper);
  EXPECT_EQ(Map().MakePicture({641, 333}).size(), QSize(641, 333));
}

TEST(MapView, ShowsEachColourAndSwitch) {
  const auto data = TMapData::Shared();
  TTrackingTowns towns(data);
  towns.AddTrackingTown("FR\tPAC\tMarseille\t43.3\t5.37");
  towns.AddTrackingTown("FR\tPAC\tNice\t43.7\t7.27");
  towns.SetHits({5, 2});
  TMapOptions options;
  // The options are changed further down without being handed over again, so the map has to see
  // this very object. It must outlive the map, as must towns.
  TMapView map(data, towns, options);
  map.resize(700, 500);
  map.show();
  map.ShowView(map.Views().GetViewKeys("SR65").back()); // Provence, with some sea
  map.SetTargetKind(TargetKind::Town);
  // Presses at a place and releases some pixels to the right. With towns as the target this draws
  // a circle; 0 pixels amount to a click.
  const auto drag = [&map](const TMapPoint &from, int pixels) {
    const QPoint start = QPointF(map.Frame().XOf(from), map.Frame().YOf(from)).toPoint();
    QTest::mousePress(&map, Qt::LeftButton, {}, start);
    QTest::mouseMove(&map, start + QPoint(pixels, 0));
    QTest::mouseRelease(&map, Qt::LeftButton, {}, start + QPoint(pixels, 0));
  };
  // Two circles, two departments and at last a circle around Marseille: each colour tried below
  // needs something on the map that is painted in it. The order matters, since the last circle
  // drawn becomes the active one.
  drag(TMapPoint::At(6.23, 44.09), 40);
  drag(TMapPoint::At(6.46, 43.54), 30);
  map.SetTargetKind(TargetKind::Department);
  drag(TMapPoint::At(5.1, 43.95), 0);
  drag(TMapPoint::At(6.1, 44.55), 0);
  map.SetTargetKind(TargetKind::Town);
  drag(TMapPoint::At(5.37, 43.3), 25); // the active one

  // Changed options show only after ApplySettings, so it comes before each picture.
  const auto picture = [&map] {
    map.ApplySettings();
    return map.grab().toImage();
  };
  const QImage before = picture();
  const TMapOptions original = options;
  for (const MapColor element :
       {MapColor::Background, MapColor::Pen, MapColor::Brush, MapColor::BrushSelected, MapColor::ExtendedTownNormal,
        MapColor::SelectedTownActive, MapColor::SelectedTown, MapColor::StatsTowns}) {
    // Green is the middle byte, so this is the same colour whether red is stored in the lowest
    // byte or in the highest.
    options.MapColors[element] = 0x00FF00;
    EXPECT_NE(picture(), before) << static_cast<int>(element);
    // Without going back each time, a later difference could stem from an earlier element.
    options = original;
  }
  for (const HintColor element : {HintColor::Bkgnd, HintColor::Text, HintColor::SelBkgnd, HintColor::SelText}) {
    options.HintColors[element] = 0x00FF00;
    EXPECT_NE(picture(), before) << "label " << static_cast<int>(element);
    options = original;
  }
  const std::function<void()> switches[] = {
      [&] { options.Hints.Active = false; },
      [&] { options.Hints.Shadow = false; },
      [&] { options.DrawOptions.ShowSelectionFilled = true; },
      [&] { options.DrawOptions.MapMode = MapMode::Regions; },
      [&] { options.DrawOptions.MapMode = MapMode::France; },
      [&] { options.DrawOptions.TownRadius = 9000; },
  };
  for (size_t i = 0; i < std::size(switches); ++i) {
    switches[i]();
    EXPECT_NE(picture(), before) << "switch " << i;
    options = original;
  }
  // With the options restored the first picture must return exactly, so no switch leaves anything
  // behind in the map.
  EXPECT_EQ(picture(), before);
}

TEST_F(MapPage, SaysWhyItIsEmpty) {
  const auto hint = [this] { return page->findChild<QLabel *>("MapHint"); };
  EXPECT_EQ(hint()->text().toStdString(), Loc("qsMapNothingPlaced"));
  Choose("TBXMapAll");
  EXPECT_TRUE(hint()->isHidden());
  // The only hit here has no place, which is another reason for an empty map than having placed
  // nobody yet.
  OpenMappedCampaign(workspace, disk / "Autumn/", {{0, "\t\t\t\t"}}, 2);
  QCoreApplication::processEvents();
  // Leaving the tab and coming back makes the page decide on its hint anew.
  page->ShowTab("tsResults");
  page->ShowTab("tsFranceRes");
  page->Entered();
  EXPECT_EQ(hint()->text().toStdString(), Loc("qsMapNoPlaces"));
  OpenMappedCampaign(workspace, disk / "Winter/", {}, 2);
  // With no hits at all, the text depends on whether the message is tracked.
  for (const bool isFollowed : {true, false}) {
    workspace.Campaign.Content.Change([&](TMessageRecords &message) { message.TrackingActive = isFollowed; });
    page->ShowTab("tsResults");
    page->ShowTab("tsFranceRes");
    page->Entered();
    EXPECT_EQ(hint()->text().toStdString(), Loc(isFollowed ? "qsMapNoResults" : "qsNoResultsNotTracked"));
  }
}

TEST_F(MapPage, SaysWhatItsNumbersCountAlsoOnPaper) {
  // Opens the places menu first, as a person would before choosing an entry from it.
  IsOffered("TBXMapAll");
  Choose("LnkGeo_-1");
  // The one counted elsewhere is person 3, whose place is empty.
  EXPECT_EQ(Map().Legend(), "Réactions\u00a0: Ouverture\nAilleurs ou lieu inconnu\u00a0: 1");
  const std::string results = workspace.Campaign.Folder + CampaignFile::TrackingResults;
  // Person 4 now opens the message too, at no known place. The line is added to the file on disk,
  // so the page learns of it only through the signal below.
  WriteFile(results,
            ReadFile(results) + "202412011205\t" + lowercaseStringToMd5(AddressOfPerson(4)) + "\t-1\t\t\t\t\t\t\r\n");
  emit workspace.Watch.ResultsChanged();
  QCoreApplication::processEvents();
  EXPECT_THAT(Map().Legend(), testing::EndsWith(": 2")) << "it follows a download";
  workspace.Recipients.ResultsView.Mark(workspace.Campaign.Recipients.Get(1), true);
  EXPECT_TRUE(IsOffered("TBXMapMarked"));
  Choose("TBXMapMarked");
  // Places chosen one after the other are joined by a plus, until TBXMapAll replaces them by one
  // word.
  EXPECT_THAT(Map().Legend(), testing::StartsWith("Réactions\u00a0: Ouverture + Les personnes marquées\n"));
  Choose("TBXMapAll");
  EXPECT_THAT(Map().Legend(), HasSubstr(": Tout\n"));
  const QImage picture = Map().MakePicture({600, 400});
  EXPECT_TRUE(IsOffered("TBXMapDeleteAll"));
  Choose("TBXMapDeleteAll");
  EXPECT_EQ(Map().Legend(), "");
  // The same people are placed again, so that the missing legend is the one difference between the
  // two pictures.
  Choose("TBXMapAll");
  Map().SetLegend("");
  EXPECT_NE(Map().MakePicture({600, 400}), picture);
}

TEST_F(MapPage, OptionsActAtOnceAndCanBeGivenUp) {
  // Reads the options file anew at each call, to see what was really written and not what the form
  // holds.
  const auto stored = [this](const char *key) {
    return TOptionsFile(workspace.Folders.ApplicationData()).Read().ReadString("Map_parameters", key);
  };
  // A corner of the map with no land, where the background colour shows.
  const QPoint sea(5, 5);
  const QRgb before = Map().grab().toImage().pixel(sea);
  TPerson person;
  // What the person will do is set up before the click that opens the window.
  person.Then([&](QWidget &form) {
    const auto color = form.findChild<TColorButton *>("MapColorPicker");
    color->SetColor("#102030");
    emit color->ColorChanged();
    Click(form, "ApplyButton");
    EXPECT_EQ(QColor(Map().grab().toImage().pixel(sea)).name(), "#102030");
    // Red is stored in the lowest byte: #102030 becomes 0x302010.
    EXPECT_EQ(stored("MapCol-Background"), std::to_string(0x302010));
    Click(form, "CancelBut");
  });
  Click(*page, "TbxmapPrefs");
  // Cancel also takes back what Apply has already stored, so the first background colour returns
  // to the file.
  ASSERT_TRUE(WaitUntil([&] { return stored("MapCol-Background") == std::to_string(0xF0CAA6); }));
  EXPECT_EQ(Map().grab().toImage().pixel(sea), before);
  // This is 0x80000018 written as a signed number of 32 bits: 2147483672 - 4294967296.
  EXPECT_EQ(stored("HintCol-BkGnd"), "-2147483624");
}

TEST(MapOptionsForm, RecordsShortcutsAndSizes) {
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  TMapOptions applied;
  // The form starts from applied, which changes afterwards only through the callback, so the
  // checks below see what Apply handed over.
  TMapOptionsForm form(applied, 22, MapOptionsPage::Shortcuts, [&](const TMapOptions &options) { applied = options; });
  form.show();
  QWidget *field = Find(form, "ShortcutEdit");
  field->setFocus();
  QTest::keyClick(field, Qt::Key_F5, Qt::ShiftModifier | Qt::ControlModifier);
  EXPECT_EQ(form.findChild<QLineEdit *>("ShortcutEdit")->text(), "Maj + Ctrl + F5");
  // Each step of the slider is 500: 7 steps make 3500, which the label shows as 3,5 with the
  // French comma.
  form.findChild<QSlider *>("TownRadiusTrackBar")->setValue(7);
  EXPECT_THAT(form.findChild<QLabel *>("Label10")->text().toStdString(), HasSubstr("3,5"));
  Click(form, "ApplyButton");
  // 8192 and 16384 for the two modifiers plus 116, the Windows key code of F5, make 24692.
  EXPECT_EQ(applied.Shortcuts[MapAction::Zoom], 24692);
  EXPECT_EQ(applied.DrawOptions.TownRadius, 3500);
  EXPECT_EQ(applied.HintColors[HintColor::Bkgnd], 0x80000018);
}

TEST(GetSizeForm, KeepsToPicturesThatCanBe) {
  TGetSizeForm form({800, 600}, 100, "How large?");
  form.show();
  // Too large a number is cut to 5000 and text that is no number gives 1, but 0 is kept as typed.
  // It comes last on purpose, as the refusal below needs a width of 0.
  for (const auto &[typed, value] : {std::pair("6000", 5000), {"abc", 1}, {"0", 0}}) {
    TypeInto(form, "EditImageWidth", typed);
    EXPECT_EQ(form.Size().width(), value) << typed;
  }
  TPerson person;
  person.Then([](QWidget &box) { Click(box, "OkBut"); }); // which says why
  Click(form, "OkBut");
  EXPECT_TRUE(form.isVisible());
  TypeInto(form, "EditImageWidth", "640");
  Click(form, "OkBut");
  // The height was never typed and keeps the 600 it began with.
  EXPECT_EQ(form.Size(), QSize(640, 600));
}

} // namespace

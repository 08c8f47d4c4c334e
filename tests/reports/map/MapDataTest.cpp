#include "base/Errors.h"
#include "base/Files.h"
#include "reports/map/MapViews.h"
#include "reports/map/PlaceNames.h"
#include "reports/map/TrackingTowns.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <gmock/gmock.h>

using namespace testing;

namespace {

const TMapData &Map() { return *TMapData::Shared(); }

std::string Corrected(const std::string &line) {
  TPlace place = TPlace::Read(line);
  CorrectEntry(Map(), place);
  return place.City + "|" + place.Region;
}

} // namespace

/// Outlines of four makers, one of them a drawing: places are right when towns lie in their departments.
TEST(MapData, TownsLieWhereTheyBelong) {
  EXPECT_EQ(std::ranges::count(Map().Areas, "FR", &TMapData::TArea::Country), 96);
  EXPECT_EQ(std::ranges::count(Map().Areas, "ES", &TMapData::TArea::Country), 52);
  const auto outside = std::ranges::count_if(Map().Towns, [](const TMapData::TTown &town) {
    const int area = Map().AreaAt(town.Place);
    return area < 0 || Map().Areas[static_cast<size_t>(area)].Country != town.Country;
  });
  EXPECT_LT(outside, 60) << "of " << Map().Towns.size();
  for (const auto &[town, area] : {std::pair("Lyon", "Rhône"),
                                   {"Perpignan", "Pyrénées-Orientales"},
                                   {"Figueres", "Girona"},
                                   {"Las Palmas de Gran Canaria", "Las Palmas"}}) {
    const auto found = std::ranges::find(Map().Towns, town, &TMapData::TTown::Name);
    ASSERT_NE(found, Map().Towns.end()) << town;
    EXPECT_EQ(Map().Areas[static_cast<size_t>(found->Area)].Name, area) << town;
  }
}

TEST(MapData, DistancesAreThoseOfTheGround) {
  const auto lyon = TMapPoint::At(4.84, 45.76), paris = TMapPoint::At(2.35, 48.86);
  EXPECT_NEAR(KilometersBetween(lyon, paris), 392, 2);
  const TMapPoint east{lyon.X + 10 * KilometerAt(lyon), lyon.Y};
  EXPECT_NEAR(KilometersBetween(lyon, east), 10, 0.05);
  EXPECT_NEAR(lyon.Latitude(), 45.76, 1e-9);
}

TEST(MapData, SaysWhichFileIsMissingOrDamaged) {
  const TTemporaryFolder folder;
  const std::string outlines = ReadFile(AssetsFolder() + "Map/outlines.txt");
  EXPECT_THROW(TMapData(folder.Path()), EFileError);
  WriteFile(folder / "towns.txt", "FR\tLyon\t4840\t45760\n");
  for (const std::string &damaged : {std::string(), outlines.substr(0, outlines.size() / 3), "x" + outlines}) {
    WriteFile(folder / "outlines.txt", damaged);
    EXPECT_THROW(TMapData(folder.Path()), ETovarelle) << damaged.size();
  }
  WriteFile(folder / "outlines.txt", outlines);
  EXPECT_EQ(TMapData(folder.Path()).Towns.size(), 1u);
}

TEST(PlaceNames, EveryDatabaseMeansTheSameTown) {
  for (const char *line :
       {"FR\tB9\tLyon\t45.75\t4.85", "FR\tARA\tLyon\t45.76\t4.84", "FR\tAuvergne-Rhone-Alpes\tLYON\t\t",
        "FR\t69\tLyon\t45.7589\t4.8414", "FR\tRhone-Alpes\tLyon (3rd arrondissement of Lyon)\t45.75\t4.85",
        "FR\tIDF\tLyon\t45.75\t4.85"}) // a wrong region beside the right position
    EXPECT_EQ(Corrected(line), "Lyon|Auvergne-Rhône-Alpes") << line;
  EXPECT_EQ(Corrected("FR\tB9\tSaint-\xC9tienne\t\t"), "Saint-Étienne|Auvergne-Rhône-Alpes") << "Windows-1252";
  EXPECT_EQ(Corrected("ES\t56\tl'hospitalet de llobregat\t\t"), "L'Hospitalet de Llobregat|Cataluña");
  EXPECT_EQ(Corrected("ES\tAndalusia\tSeville\t\t"), "Sevilla|Andalucía");
  EXPECT_EQ(Corrected("ES\tPV\tSan Sebastian\t\t"), "Donostia / San Sebastián|País Vasco");
  EXPECT_EQ(Corrected("FR\tXX\tNowhere\t\t"), "Nowhere|XX");
}

TEST(PlaceNames, KnowAllOldCodesOfRegions) {
  std::string unknown;
  for (const char *code : {"97", "98", "99", "A1", "A2", "A3", "A4", "A5", "A6", "A7", "A8",
                           "A9", "B1", "B2", "B3", "B4", "B5", "B6", "B7", "B8", "B9", "C1"})
    if (Map().FindRegion("FR", code) < 0) unknown += code;
  for (const char *code :
       {"07", "27", "29", "31", "32", "34", "39", "51", "52", "53", "54", "55", "56", "57", "58", "59", "60"})
    if (Map().FindRegion("ES", code) < 0) unknown += code;
  EXPECT_EQ(unknown, "");
  EXPECT_EQ(Map().Regions[static_cast<size_t>(Map().FindRegion("ES", "51"))].Name, "Andalucía");
}

TEST(TrackingTowns, TakeOnlyPlacesOnTheMap) {
  TTrackingTowns towns(TMapData::Shared());
  for (const char *line :
       {"fr\tARA\tLyon\t45.76\t4.84", "FR\t\tLyon\t45.76\t4.84", "FR\tARA\t\t45.76\t4.84", "DE\tBE\tBerlin\t52.5\t13.4",
        "\t\t\t\t", "FR\tARA\tNowhere\t\t", "FR\tARA\tNowhere\tx\tnan"})
    EXPECT_EQ(towns.AddTrackingTown(line), -1) << line;
  const int lyon = towns.AddTrackingTown("FR\tARA\tLyon\t45.76\t4.84");
  EXPECT_GE(lyon, 0);
  EXPECT_EQ(towns.AddTrackingTown("FR\tB9\tLYON\t45.75\t4.85"), lyon);
  const int hamlet = towns.AddTrackingTown("FR\tARA\tHameau Perdu\t45.9\t4.8");
  EXPECT_EQ(towns.AddTrackingTown("FR\tB9\thameau perdu\t45.9\t4.8"), hamlet);
  EXPECT_EQ(towns.Towns().size(), 2u);
}

TEST(MapViews, LeadFromCountriesToDepartments) {
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  const TMapViews views(TMapData::Shared());
  EXPECT_THAT(views.GetViewKeys("root"), ElementsAre("InitialView", "-", "SR65", "SR59"));
  EXPECT_EQ(views.GetViewCaption("SR59"), "Espagne");
  const auto regions = views.GetViewKeys("SR65");
  ASSERT_EQ(regions.size(), 13u + 2);
  EXPECT_EQ(views.GetViewCaption(regions[2]), "Auvergne-Rhône-Alpes");
  const auto departments = views.GetViewKeys(regions[2]);
  ASSERT_EQ(departments.size(), 12u + 2);
  EXPECT_EQ(views.GetViewCaption(departments[2]), "Ain");
  EXPECT_TRUE(views.GetViewKeys(departments[2]).empty());
  EXPECT_TRUE(views.BoundsOf("SR65").Has(TMapPoint::At(4.84, 45.76)));
  EXPECT_FALSE(views.BoundsOf("InitialView").Has(TMapPoint::At(-15.4, 28.1))) << "the Canary Islands are far away";
}

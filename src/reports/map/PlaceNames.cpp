/*
 * Turns the text that a database of places wrote for a hit into a town and region of the map.
 * TPlace::Read splits and decodes the line, IsOnMap tells whether the map covers it, and
 * FindTrackingTown picks one of the map's towns of that name. CorrectEntry uses that pick to
 * replace the names with the map's own.
 */
#include "reports/map/PlaceNames.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <unicode/locid.h>

namespace {

/// A town farther from where the hit came is another one of the same name.
constexpr double FarKilometers = 40;

std::optional<double> ReadDegrees(std::string_view text) {
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // Text left over after the number refuses the field. The range test is negated so that "nan",
  // which from_chars reads as a number, fails it too.
  if (error != std::errc() || end != text.data() + text.size() || !(number >= -180 && number <= 180)) return {};
  return number;
}

} // namespace

TPlace TPlace::Read(std::string_view line) {
  const std::vector<std::string> fields = StringToList(line, '\t');
  const auto field = [&](size_t index) { return index < fields.size() ? Trim(DecodeMixed(fields[index])) : ""; };
  TPlace place{field(0), field(1), field(2)};
  const auto latitude = ReadDegrees(field(3)), longitude = ReadDegrees(field(4));
  // 0, 0 counts as no position; a single zero, as on the Greenwich meridian, is kept.
  if (latitude && longitude && (*latitude != 0 || *longitude != 0))
    place.Position = TMapPoint::At(*longitude, *latitude);
  return place;
}

bool TPlace::IsOnMap() const { return (Country == "FR" || Country == "ES") && !Region.empty() && !City.empty(); }

int FindTrackingTown(const TMapData &map, const TPlace &place) {
  const std::vector<int> *towns = &map.FindTowns(place.Country, place.City);
  if (const size_t part = place.City.find(" ("); towns->empty() && part != std::string::npos) // "Lyon (Vaise)"
    towns = &map.FindTowns(place.Country, place.City.substr(0, part));
  const int region = map.FindRegion(place.Country, place.Region);
  int best = -1;
  std::pair<bool, double> bestRank;
  for (const int index : *towns) {
    const TMapData::TTown &town = map.Towns[static_cast<size_t>(index)];
    // An unknown region, -1, rules no town out.
    const bool isElsewhere = region >= 0 && map.Areas[static_cast<size_t>(town.Area)].Region != region;
    const double distance = place.Position ? KilometersBetween(*place.Position, town.Place) : 0;
    if (isElsewhere && (!place.Position || distance > FarKilometers)) continue;
    // false sorts before true, so a town in the right region at 60 km, (false, 60), beats one
    // elsewhere at 5 km, (true, 5).
    const std::pair rank(isElsewhere, distance);
    if (best < 0 || rank < bestRank) {
      best = index;
      bestRank = rank;
    }
  }
  return best;
}

void CorrectEntry(const TMapData &map, TPlace &place) {
  // Without a matching town the region may still be known, and then its name alone is corrected.
  int region = map.FindRegion(place.Country, place.Region);
  if (const int index = FindTrackingTown(map, place); index >= 0) {
    const TMapData::TTown &town = map.Towns[static_cast<size_t>(index)];
    place.City = town.Name;
    region = map.Areas[static_cast<size_t>(town.Area)].Region;
  }
  if (region >= 0) place.Region = map.Regions[static_cast<size_t>(region)].Name;
}

std::string GetCountryNameFromCode(const std::string &code) {
  icu::UnicodeString name;
  icu::Locale("", code.c_str()).getDisplayCountry(icu::Locale(InterfaceLanguage().c_str()), name);
  std::string text;
  name.toUTF8String(text);
  return text;
}

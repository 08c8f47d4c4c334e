/*
 * Turns the place of a hit into text for the user: city and region for France and Spain, the
 * country's name for other codes. `ArePlacesShown` decides by two languages whether places are
 * shown, and they may differ: installed in French, used in Spanish is enough.
 */
#include "reports/HitPlaces.h"
#include "base/Errors.h"
#include "reports/map/PlaceNames.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

bool HasPlaces(std::string_view language) { return EqualNoCase(language, "fr") || EqualNoCase(language, "es"); }

} // namespace

bool ArePlacesShown(const TSettings &settings) {
  return HasPlaces(RetreiveInstallLng(settings)) && HasPlaces(InterfaceLanguage());
}

std::string PlaceText(std::string_view line) {
  TPlace place = TPlace::Read(line);
  const bool isCode = place.Country.size() == 2 && std::ranges::all_of(place.Country, [](char c) {
                        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
                      });
  if (!isCode) return "";
  place.Country = UpperText(place.Country);
  const bool isNear = place.Country == "FR" || place.Country == "ES";
  if (!isNear || place.City.empty()) return GetCountryNameFromCode(place.Country);
  // When the map fails, the text is still built from what `place` holds.
  try {
    CorrectEntry(*TMapData::Shared(), place);
  } catch (const ETovarelle &) { // the map's tab tells what it lacks
  }
  return place.Region.empty() ? place.City : place.City + " (" + place.Region + ")";
}

#include "reports/HitPlaces.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unicode/locid.h>

namespace {

bool HasPlaces(std::string_view language) { return EqualNoCase(language, "fr") || EqualNoCase(language, "es"); }

std::string CountryName(const std::string &code) {
  icu::UnicodeString name;
  icu::Locale("", code.c_str()).getDisplayCountry(icu::Locale(InterfaceLanguage().c_str()), name);
  std::string text;
  name.toUTF8String(text);
  return text;
}

} // namespace

bool ArePlacesShown(const TSettings &settings) {
  return HasPlaces(RetreiveInstallLng(settings)) && HasPlaces(InterfaceLanguage());
}

std::string PlaceText(std::string_view place) {
  const std::vector<std::string> fields = StringToList(place, '\t'); // CC, RC, City, Lat, Lon
  const auto field = [&](size_t index) { return index < fields.size() ? Trim(fields[index]) : std::string(); };
  const std::string country = field(0), region = field(1), city = field(2);
  const bool isCode = country.size() == 2 && std::ranges::all_of(country, [](char c) {
                        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
                      });
  if (!isCode) return "";
  const bool isNear = EqualNoCase(country, "FR") || EqualNoCase(country, "ES");
  if (!isNear || city.empty()) return CountryName(country);
  return region.empty() ? city : city + " (" + region + ")";
}

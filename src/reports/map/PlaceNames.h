// Whatever a database of places calls a town of France or Spain becomes one town with one name: "LYON" in "B9", "Lyon
// (3rd Arrondissement)" in "ARA" and "Lyon" in "Auvergne-Rhone-Alpes" are the same.
#pragma once
#include "reports/map/MapData.h"

/// Where a hit came from, as its line tells.
struct TPlace {
  std::string Country, Region, City; // UTF-8
  std::optional<TMapPoint> Position = {};

  /// CC, RC, City, Lat, Lon with TABs between them. Old campaigns hold them in Windows-1252.
  static TPlace Read(std::string_view line);
  /// Only these are on the map: "FR" or "ES" as it stands, a region and a town.
  bool IsOnMap() const;
};

/// The town that the map knows under the place's name; -1 for none. Of several the region tells which one, then the
/// position.
int FindTrackingTown(const TMapData &map, const TPlace &place);
/// Gives region and town the names that people know them by; what is unknown stays.
void CorrectEntry(const TMapData &map, TPlace &place);
/// In the language of the program; a code that no country has stays.
std::string GetCountryNameFromCode(const std::string &code);

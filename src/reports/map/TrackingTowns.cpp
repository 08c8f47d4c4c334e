/*
 * Gives each town where hits came from a number, its index in towns_, and remembers the answer per
 * place text in places_, so that a repeated text is looked up once. names_ brings different texts
 * for the same town to one number.
 */
#include "reports/map/TrackingTowns.h"
#include "shared/Charsets.h"

void TTrackingTowns::ClearTrackingTowns() {
  towns_.clear();
  places_.clear();
  names_.clear();
}

int TTrackingTowns::AddTrackingTown(std::string_view place) {
  if (const auto known = places_.find(place); known != places_.end()) return known->second;
  const int town = Find(TPlace::Read(place));
  places_.emplace(place, town);
  return town;
}

int TTrackingTowns::Find(const TPlace &place) {
  if (!place.IsOnMap()) return -1;
  const int known = FindTrackingTown(*map_, place);
  if (known < 0 && !place.Position) return -1;
  TTown town{place.City, place.Position.value_or(TMapPoint()), 0};
  if (known >= 0) {
    const TMapData::TTown &found = map_->Towns[static_cast<size_t>(known)];
    town = {found.Name, found.Place, found.Area};
  } else town.Area = map_->AreaNear(town.Place, place.Country);
  const int region = map_->Areas[static_cast<size_t>(town.Area)].Region;
  // A town of the map is keyed by its index, as "12", another one by region and folded name, as "3
  // vaise". The space keeps the two kinds apart.
  const std::string name = known >= 0 ? std::to_string(known) : std::to_string(region) + " " + FoldText(town.Name);
  const auto [entry, isNew] = names_.emplace(name, static_cast<int>(towns_.size()));
  if (isNew) towns_.push_back(std::move(town));
  return entry->second;
}

// The towns where mail was read, as they are placed on the map: each with its number of hits.
#pragma once
#include "reports/map/PlaceNames.h"
#include <cstdint>

class TTrackingTowns {
public:
  explicit TTrackingTowns(std::shared_ptr<const TMapData> map) : map_(std::move(map)) {}

  struct TTown {
    std::string Name;
    TMapPoint Place;
    int Area; // of the map
    int64_t Hits = 0;
  };
  /// The number of the town that a place as hits tell it belongs to, made when it is new. -1 for a place that can't be
  /// on the map.
  int AddTrackingTown(std::string_view place);
  /// One number for each town.
  void SetHits(const std::vector<int64_t> &hits) {
    for (size_t i = 0; i < towns_.size(); ++i) towns_[i].Hits = hits[i];
  }
  void ClearTrackingTowns();
  const std::vector<TTown> &Towns() const { return towns_; }

private:
  struct THash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  int Find(const TPlace &place);
  std::shared_ptr<const TMapData> map_;
  std::vector<TTown> towns_;
  std::unordered_map<std::string, int, THash, std::equal_to<>> places_, names_;
};

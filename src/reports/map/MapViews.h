// The views that the menu of the map offers, as a tree: the whole, then each country with its regions and departments.
//
//   root          InitialView, "-", SR65 (France), SR59 (Spain)
//   SR65          focus, "-", a key for each region
//   R<n>          focus, "-", a key for each department or province
//   A<n>
#pragma once
#include "reports/map/MapData.h"

class TMapViews {
public:
  explicit TMapViews(std::shared_ptr<const TMapData> map) : map_(std::move(map)) {}

  /// Keys of the entries below a node. "focus" shows the node itself.
  std::vector<std::string> GetViewKeys(const std::string &node) const;
  /// "" for keys that the program names itself.
  std::string GetViewCaption(const std::string &key) const;
  /// What `key` shows; all of both countries but islands far away for one without a place.
  TMapBounds BoundsOf(const std::string &key) const;

private:
  std::shared_ptr<const TMapData> map_;
};

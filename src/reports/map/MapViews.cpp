/*
 * Builds the menu of views as keys, and finds the caption and the bounds for a key. A key carries
 * its meaning itself: a country's fixed name, or a letter with an index into the Regions or Areas
 * of the map. Keys are therefore tied to the order in which the map was read. CountryOf and
 * NumberOf take them apart for all three methods.
 */
#include "reports/map/MapViews.h"
#include "reports/map/PlaceNames.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *France = "SR65", *Spain = "SR59";

/// The Canary Islands lie two thousand kilometres away: they have a view of their own.
constexpr double WestOfMainlands = -10;

std::string_view CountryOf(std::string_view key) { return key == France ? "FR" : key == Spain ? "ES" : ""; }

/// What stands behind the letter of a key; -1 for another key.
int NumberOf(std::string_view key, char letter, size_t count) {
  // "R12" gives 12 if there are more than 12 regions. Text that is no number gives -1, and callers
  // take any negative result as no match.
  const int64_t number = key.starts_with(letter) ? converttoint(key.substr(1), -1) : -1;
  return number < static_cast<int64_t>(count) ? static_cast<int>(number) : -1;
}

} // namespace

std::vector<std::string> TMapViews::GetViewKeys(const std::string &node) const {
  if (node == "root") return {"InitialView", "-", France, Spain};
  std::vector<std::string> keys;
  if (const std::string_view country = CountryOf(node); !country.empty()) {
    for (size_t i = 0; i < map_->Regions.size(); ++i)
      if (map_->Regions[i].Country == country) keys.push_back("R" + std::to_string(i));
  } else if (const int region = NumberOf(node, 'R', map_->Regions.size()); region >= 0) {
    for (size_t i = 0; i < map_->Areas.size(); ++i)
      if (map_->Areas[i].Region == region) keys.push_back("A" + std::to_string(i));
  }
  // A single entry would show the same as its parent, so such a node has nothing below it.
  if (keys.size() < 2) return {};
  std::ranges::stable_sort(
      keys, [this](const auto &a, const auto &b) { return CompareFolded(GetViewCaption(a), GetViewCaption(b)) < 0; });
  // Added after sorting, so that these two stay on top.
  keys.insert(keys.begin(), {"focus", "-"});
  return keys;
}

std::string TMapViews::GetViewCaption(const std::string &key) const {
  if (const std::string_view country = CountryOf(key); !country.empty())
    return GetCountryNameFromCode(std::string(country));
  if (const int region = NumberOf(key, 'R', map_->Regions.size()); region >= 0)
    return map_->Regions[static_cast<size_t>(region)].Name;
  const int area = NumberOf(key, 'A', map_->Areas.size());
  return area >= 0 ? map_->Areas[static_cast<size_t>(area)].Name : "";
}

TMapBounds TMapViews::BoundsOf(const std::string &key) const {
  if (const int region = NumberOf(key, 'R', map_->Regions.size()); region >= 0)
    return map_->Regions[static_cast<size_t>(region)].Bounds;
  if (const int area = NumberOf(key, 'A', map_->Areas.size()); area >= 0)
    return map_->Areas[static_cast<size_t>(area)].Bounds;
  TMapBounds bounds;
  const std::string_view country = CountryOf(key);
  // A key without a country, such as "InitialView", takes in both. The test of the left edge
  // leaves out far islands, also in the view of Spain.
  for (const TMapData::TArea &area : map_->Areas)
    if ((country.empty() || area.Country == country) && area.Bounds.Left > WestOfMainlands) bounds.Add(area.Bounds);
  return bounds;
}

/*
 * Keeps a list of choices, each a set of areas or a circle, and tells which areas and towns they
 * cover. New choices go to the end, which makes them the active one that DeleteActive takes away.
 * Areas are indexes into the Areas of the shared map. Before areas are added to existing choices,
 * Remove takes them out of the older ones, so that none is held twice.
 */
#include "reports/map/MapSelection.h"
#include <algorithm>

bool TMapCircle::Has(const TMapPoint &point) const { return KilometersBetween(Center, point) <= Kilometers; }

bool TMapSelection::SelectAt(const TMapPoint &point, TargetKind target, bool several, double reach) {
  const int clicked = map_->AreaAt(point, reach);
  if (clicked < 0) return false;
  std::vector<int> areas;
  for (int i = 0; i < std::ssize(map_->Areas); ++i)
    if (i == clicked || (target == TargetKind::Region && map_->Areas[static_cast<size_t>(i)].Region ==
                                                             map_->Areas[static_cast<size_t>(clicked)].Region))
      areas.push_back(i);
  // Must be asked before Remove empties the answer. A region with one of three departments
  // selected counts as not selected: the click takes all three, and the next click lets them go.
  const bool areSelected = std::ranges::all_of(areas, [this](int area) { return HasArea(area); });
  if (several) Remove(areas);
  else selections_.clear();
  if (!several || !areSelected) selections_.push_back({.Areas = std::move(areas)});
  return true;
}

void TMapSelection::SelectCircle(const TMapCircle &circle, bool several) {
  if (!several) selections_.clear();
  selections_.push_back({.Circle = circle});
}

void TMapSelection::SelectAll(bool select, std::string_view country) {
  std::vector<int> areas;
  for (int i = 0; i < std::ssize(map_->Areas); ++i)
    if (map_->Areas[static_cast<size_t>(i)].Country == country) areas.push_back(i);
  Remove(areas);
  if (select) selections_.push_back({.Areas = std::move(areas)});
}

void TMapSelection::Remove(const std::vector<int> &areas) {
  for (TSelection &selection : selections_)
    std::erase_if(selection.Areas, [&](int area) { return std::ranges::find(areas, area) != areas.end(); });
  // A circle has no areas, so it must be spared here.
  std::erase_if(selections_, [](const TSelection &selection) { return selection.Areas.empty() && !selection.Circle; });
}

void TMapSelection::DeleteActive() {
  if (!selections_.empty()) selections_.pop_back();
}

bool TMapSelection::HasArea(int area) const {
  return std::ranges::any_of(selections_, [area](const TSelection &selection) {
    return std::ranges::find(selection.Areas, area) != selection.Areas.end();
  });
}

std::vector<TMapCircle> TMapSelection::Circles() const {
  std::vector<TMapCircle> circles;
  for (const TSelection &selection : selections_)
    if (selection.Circle) circles.push_back(*selection.Circle);
  return circles;
}

const TMapCircle *TMapSelection::ActiveCircle() const {
  // Points into selections_, so it holds only until the selections next change.
  return selections_.empty() || !selections_.back().Circle ? nullptr : &*selections_.back().Circle;
}

bool TMapSelection::HasTown(const TMapPoint &place, int area) const {
  return HasArea(area) || std::ranges::any_of(selections_, [&](const TSelection &selection) {
           return selection.Circle && selection.Circle->Has(place);
         });
}

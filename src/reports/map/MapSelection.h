// What people have chosen on the map: departments, regions, and circles around towns. Each choice is one selection; the
// last one is the active one.
#pragma once
#include "reports/map/MapData.h"

enum class TargetKind { Department = 0, Region = 1, Town = 2 };

struct TMapCircle {
  TMapPoint Center;
  double Kilometers = 0;

  bool Has(const TMapPoint &point) const;
  bool operator==(const TMapCircle &) const = default;
};

class TMapSelection {
public:
  explicit TMapSelection(std::shared_ptr<const TMapData> map) : map_(std::move(map)) {}

  /// A click on an area takes it, or all of its region. With `several` it is added to what is selected, and one that is
  /// selected already is let go. False when nothing was there. `reach`: see TMapData::AreaAt.
  bool SelectAt(const TMapPoint &point, TargetKind target, bool several, double reach = 0);
  void SelectCircle(const TMapCircle &circle, bool several);
  /// All departments of "FR" or provinces of "ES", or none of them.
  void SelectAll(bool select, std::string_view country);
  void ClearSelections() { selections_.clear(); }
  void DeleteActive();

  bool IsEmpty() const { return selections_.empty(); }
  bool HasArea(int area) const;
  std::vector<TMapCircle> Circles() const;
  /// The circle drawn last, while no area was selected since.
  const TMapCircle *ActiveCircle() const;
  /// A town there, which lies in this area, is selected.
  bool HasTown(const TMapPoint &place, int area) const;

private:
  struct TSelection {
    std::vector<int> Areas = {};
    std::optional<TMapCircle> Circle = {};
  };
  /// Lets go of the areas.
  void Remove(const std::vector<int> &areas);
  std::shared_ptr<const TMapData> map_;
  std::vector<TSelection> selections_;
};

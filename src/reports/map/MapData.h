// What the map knows of France and Spain: their outlines and towns, and the land around them. Read once and shared.
//
// The files lie in the folder "Map" of the assets; setup/make-map-data writes them. Fields stand between TABs, places
// are thousandths of a degree, longitude first, and in a line each point is told by its distance to the one before.
//
//   outlines.txt
//     source  whom the data come from, to be named wherever the map is seen
//     region  country, code, name, other names and codes between "|"
//     line    "outside", "region" or "area", what it divides; points
//     area    country, code, name, code of its region; each ring as numbers of lines, ~n being line n backwards
//     land    points
//   towns.txt
//     country, name, longitude, latitude, perhaps other names between "|"; "/" stands between two names
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// A place in degrees: Y is the latitude as Mercator's projection stretches it, so that shapes are right on a screen.
struct TMapPoint {
  double X = 0, Y = 0;
  bool operator==(const TMapPoint &) const = default;

  static TMapPoint At(double longitude, double latitude);
  double Latitude() const;
};
double KilometersBetween(const TMapPoint &a, const TMapPoint &b);
/// How long a kilometre is there, in degrees of the map.
double KilometerAt(const TMapPoint &place);

struct TMapBounds {
  double Left = 1e9, Bottom = 1e9, Right = -1e9, Top = -1e9;

  void Add(const TMapPoint &point);
  void Add(const TMapBounds &other);
  bool IsEmpty() const { return Left > Right; }
  bool Has(const TMapPoint &point) const;
  bool Meets(const TMapBounds &other) const;
};

using TMapRing = std::vector<TMapPoint>;
bool IsInside(const TMapRing &ring, const TMapPoint &point);

enum class MapLine { Outside, Region, Area };

class TMapData {
public:
  /// Throws ETovarelle for files that are missing or damaged.
  explicit TMapData(const std::string &folder);
  /// That of the program's own assets, read when it is first asked for. Any thread may ask.
  static std::shared_ptr<const TMapData> Shared();

  struct TRegion {
    std::string Country, Code, Name;
    TMapBounds Bounds = {};
  };
  struct TLine {
    MapLine Kind;
    TMapRing Points;
    TMapBounds Bounds = {};
  };
  /// A department of France or a province of Spain.
  struct TArea {
    std::string Country, Code, Name;
    int Region;
    std::vector<TMapRing> Rings = {};
    TMapBounds Bounds = {};
  };
  struct TLand {
    TMapRing Ring;
    TMapBounds Bounds;
  };
  struct TTown {
    std::string Country, Name;
    TMapPoint Place;
    int Area;
  };
  std::string Source;
  std::vector<TRegion> Regions;
  std::vector<TLine> Lines;
  std::vector<TArea> Areas;
  std::vector<TLand> Land;
  std::vector<TTown> Towns;

  /// -1 for the sea and other countries.
  /// Outlines are rough: a town on the coast may lie beside its own. With `reach` it stands for its area.
  int AreaAt(const TMapPoint &point, double reach = 0) const;
  /// The same for a place that must lie in the country: near a coast or border the next area counts.
  int AreaNear(const TMapPoint &point, std::string_view country) const;
  /// By its code or any name that databases of places have for it or a part of it; -1 for none.
  int FindRegion(std::string_view country, std::string_view region) const;
  /// Towns of one name, whatever its accents, letter case and hyphens.
  const std::vector<int> &FindTowns(std::string_view country, std::string_view name) const;

private:
  void ReadOutlines(const std::string &path);
  void ReadTowns(const std::string &path);
  void AddNames(int region, std::string_view names);
  void AddArea(const std::vector<std::string> &fields);

  std::unordered_map<std::string, int> regions_; // by country and name, as KeyOfName makes them
  std::unordered_map<std::string, std::vector<int>> towns_;
};

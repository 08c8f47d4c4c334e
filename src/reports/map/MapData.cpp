/*
 * Turns two text files into outlines, areas, land and towns, and answers lookups by point or by
 * name. The constructor reads the outlines before the towns, because ReadTowns asks AreaNear for
 * the area of each town. Rows build on earlier ones too: an area finds its region and its lines
 * among those read so far. Names pass through KeyOfName both when stored and when sought, so the
 * two sides must keep sharing it.
 */
#include "reports/map/MapData.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <mutex>
#include <numbers>

namespace {

constexpr double Radian = std::numbers::pi / 180, EarthRadius = 6371, Unit = 0.001;

/// Country and name without accents, letter case, hyphens and the like.
std::string KeyOfName(std::string_view country, std::string_view name) {
  std::string key(country);
  key += ' ';
  // Bytes above 127 stay, so that letters which folding leaves outside ASCII still tell names
  // apart.
  for (const char c : FoldText(name))
    if (static_cast<unsigned char>(c) > 127 || std::isalnum(static_cast<unsigned char>(c))) key += c;
  return key;
}

[[noreturn]] void FailAsDamaged(const std::string &path) { throw ETovarelle(LocFormat("qsMapDamaged", path)); }

// A single character parts the numbers: "12 -3" gives 12 and -3. One that cannot be read or does
// not fit an int empties the whole result.
std::vector<int> ReadNumbers(std::string_view text) {
  std::vector<int> numbers;
  const char *at = text.data(), *const end = at + text.size();
  for (int number = 0; at < end;) {
    const auto [next, error] = std::from_chars(at, end, number);
    if (error != std::errc()) return {};
    numbers.push_back(number);
    at = next + (next < end);
  }
  return numbers;
}

// Sums whole thousandths and scales afterwards, so rounding does not build up along a line: "1000
// 43000 5 -10" gives longitude 1, latitude 43, then 1.005 and 42.99.
TMapRing ReadPoints(std::string_view text) {
  TMapRing points;
  int x = 0, y = 0;
  const std::vector<int> numbers = ReadNumbers(text);
  for (size_t i = 0; i + 1 < numbers.size(); i += 2)
    points.push_back(TMapPoint::At((x += numbers[i]) * Unit, (y += numbers[i + 1]) * Unit));
  return points;
}

TMapBounds BoundsOf(const TMapRing &points) {
  TMapBounds bounds;
  for (const TMapPoint &point : points) bounds.Add(point);
  return bounds;
}

} // namespace

// Places

TMapPoint TMapPoint::At(double longitude, double latitude) {
  // At the poles the projection runs to infinity, so latitudes stop at 85 degrees.
  const double bounded = std::clamp(latitude, -85.0, 85.0);
  // Dividing by Radian puts Y in degrees like X: latitude 60 becomes about 75.46.
  return {longitude, std::log(std::tan(std::numbers::pi / 4 + bounded * Radian / 2)) / Radian};
}

// Undoes the stretching of At: 75.46 gives 60 again. A latitude that At has cut comes back as 85
// or -85.
double TMapPoint::Latitude() const { return 2 * std::atan(std::exp(Y * Radian)) / Radian - 90; }

double KilometersBetween(const TMapPoint &a, const TMapPoint &b) {
  const double latitudeA = a.Latitude() * Radian, latitudeB = b.Latitude() * Radian;
  const double up = std::sin((latitudeB - latitudeA) / 2), along = std::sin((b.X - a.X) * Radian / 2);
  // Rounding can lift the root just above 1 for opposite points of the globe, where asin would
  // give NaN.
  return 2 * EarthRadius *
         std::asin(std::min(1.0, std::sqrt(up * up + std::cos(latitudeA) * std::cos(latitudeB) * along * along)));
}

// A degree of longitude spans about 111.2 km times the cosine of the latitude: 55.6 km at 60
// degrees, so a kilometre is 0.018 degrees there. Mercator stretches Y alike.
double KilometerAt(const TMapPoint &place) { return 1 / (EarthRadius * Radian * std::cos(place.Latitude() * Radian)); }

void TMapBounds::Add(const TMapPoint &point) { Add(TMapBounds{point.X, point.Y, point.X, point.Y}); }

// Fresh bounds are inside out, so the first point added sets all four sides, and adding empty
// bounds changes nothing.
void TMapBounds::Add(const TMapBounds &other) {
  Left = std::min(Left, other.Left);
  Right = std::max(Right, other.Right);
  Bottom = std::min(Bottom, other.Bottom);
  Top = std::max(Top, other.Top);
}

bool TMapBounds::Has(const TMapPoint &point) const {
  return point.X >= Left && point.X <= Right && point.Y >= Bottom && point.Y <= Top;
}

bool TMapBounds::Meets(const TMapBounds &other) const {
  return Left <= other.Right && Right >= other.Left && Bottom <= other.Top && Top >= other.Bottom;
}

// Counts the edges crossed to the right of the point; an odd number means inside. The first corner
// is paired with the last, so a ring need not repeat its start.
bool IsInside(const TMapRing &ring, const TMapPoint &point) {
  bool inside = false;
  for (size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++) {
    const TMapPoint &a = ring[i], &b = ring[before];
    // The heights of the two ends must differ in their answer, so level edges drop out before the
    // division could meet zero.
    if ((a.Y > point.Y) != (b.Y > point.Y) && point.X < (b.X - a.X) * (point.Y - a.Y) / (b.Y - a.Y) + a.X)
      inside = !inside;
  }
  return inside;
}

// The files

TMapData::TMapData(const std::string &folder) {
  ReadOutlines(folder + "outlines.txt");
  ReadTowns(folder + "towns.txt");
}

std::shared_ptr<const TMapData> TMapData::Shared() {
  static std::mutex mutex;
  static std::shared_ptr<const TMapData> data;
  // The lock covers the reading too, so others wait for it. If the constructor throws, data stays
  // empty and the next call tries again.
  const std::lock_guard lock(mutex);
  if (!data) data = std::make_shared<TMapData>(AssetsFolder() + "Map/");
  return data;
}

void TMapData::ReadOutlines(const std::string &path) {
  const std::string text = ReadFile(path);
  for (const std::string &row : StringToList(text, '\n')) {
    if (row.empty()) continue;
    const std::vector<std::string> fields = StringToList(row, '\t');
    const std::string &kind = fields.front();
    if (kind == "source" && fields.size() == 2) Source = fields[1];
    else if (kind == "region" && fields.size() == 5) {
      Regions.push_back({fields[1], fields[2], fields[3]});
      AddNames(static_cast<int>(Regions.size()) - 1, fields[3] + "|" + fields[4]);
    } else if (kind == "line" && fields.size() == 3) {
      TMapRing points = ReadPoints(fields[2]);
      // Taken before the points are moved away in the next statement.
      const TMapBounds bounds = BoundsOf(points);
      Lines.push_back({fields[1] == "outside"  ? MapLine::Outside
                       : fields[1] == "region" ? MapLine::Region
                                               : MapLine::Area,
                       std::move(points), bounds});
    } else if (kind == "area" && fields.size() > 5) AddArea(fields);
    else if (kind == "land" && fields.size() == 2) {
      TMapRing ring = ReadPoints(fields[1]);
      const TMapBounds bounds = BoundsOf(ring);
      Land.push_back({std::move(ring), bounds});
    } else FailAsDamaged(path);
  }
  // An area whose region did not come before it has Region -1, and one without points has empty
  // bounds; either condemns the file.
  for (const TArea &area : Areas)
    if (area.Region < 0 || area.Bounds.IsEmpty()) FailAsDamaged(path);
  if (Areas.empty()) FailAsDamaged(path);
}

/// Names that an earlier region has stay its own.
void TMapData::AddNames(int region, std::string_view names) {
  for (const std::string &name : StringToList(names, '|'))
    regions_.emplace(KeyOfName(Regions[static_cast<size_t>(region)].Country, name), region);
}

void TMapData::AddArea(const std::vector<std::string> &fields) {
  const auto region = std::ranges::find_if(
      Regions, [&](const TRegion &known) { return known.Country == fields[1] && known.Code == fields[4]; });
  TArea area{fields[1], fields[2], fields[3],
             region == Regions.end() ? -1 : static_cast<int>(region - Regions.begin())};
  for (size_t i = 5; i < fields.size(); ++i) {
    TMapRing &ring = area.Rings.emplace_back();
    for (const int number : ReadNumbers(fields[i])) {
      const auto line = static_cast<size_t>(number < 0 ? ~number : number);
      if (line >= Lines.size()) continue;
      const TMapRing &points = Lines[line].Points;
      if (number < 0) ring.insert(ring.end(), points.rbegin(), points.rend());
      else ring.insert(ring.end(), points.begin(), points.end());
    }
    area.Bounds.Add(BoundsOf(ring));
  }
  if (area.Region >= 0) {
    region->Bounds.Add(area.Bounds);
    // The numbers of Spanish provinces are also old codes of regions.
    AddNames(area.Region, area.Country == "FR" ? area.Name + "|" + area.Code : area.Name);
  }
  Areas.push_back(std::move(area));
}

void TMapData::ReadTowns(const std::string &path) {
  const std::string text = ReadFile(path);
  Towns.reserve(static_cast<size_t>(std::ranges::count(text, '\n')));
  for (const std::string &row : StringToList(text, '\n')) {
    if (row.empty()) continue;
    const std::vector<std::string> fields = StringToList(row, '\t');
    if (fields.size() < 4) FailAsDamaged(path);
    const auto place = TMapPoint::At(static_cast<double>(converttoint(fields[2])) * Unit,
                                     static_cast<double>(converttoint(fields[3])) * Unit);
    // Towns.size() is the index that the town gets only at the push_back below. Each name leads to
    // it: "Alicante/Alacant" yields two keys for one town.
    for (const std::string &name : ParseTokens(fields[1] + (fields.size() > 4 ? "|" + fields[4] : ""), "|/"))
      towns_[KeyOfName(fields[0], name)].push_back(static_cast<int>(Towns.size()));
    Towns.push_back({fields[0], fields[1], place, AreaNear(place, fields[0])});
  }
}

// Looking up

int TMapData::AreaAt(const TMapPoint &point, double reach) const {
  // Rings are counted together: a point in an outer ring and in a hole lies in two and is outside.
  for (size_t i = 0; i < Areas.size(); ++i)
    if (Areas[i].Bounds.Has(point) &&
        std::ranges::count_if(Areas[i].Rings, [&](const TMapRing &ring) { return IsInside(ring, point); }) % 2 == 1)
      return static_cast<int>(i);
  // No distance is below a reach of 0, so then this finds nothing.
  for (const TTown &town : Towns)
    if (std::hypot(town.Place.X - point.X, town.Place.Y - point.Y) < reach) return town.Area;
  return -1;
}

int TMapData::AreaNear(const TMapPoint &point, std::string_view country) const {
  // An area of another country is not accepted; the nearest outline corner in the right country
  // decides instead, in degrees of the map.
  const int area = AreaAt(point);
  if (area >= 0 && Areas[static_cast<size_t>(area)].Country == country) return area;
  int nearest = -1;
  double least = std::numeric_limits<double>::max();
  for (size_t i = 0; i < Areas.size(); ++i) {
    if (Areas[i].Country != country) continue;
    for (const TMapRing &ring : Areas[i].Rings)
      for (const TMapPoint &corner : ring)
        if (const double distance = std::hypot(corner.X - point.X, corner.Y - point.Y); distance < least) {
          least = distance;
          nearest = static_cast<int>(i);
        }
  }
  return nearest;
}

int TMapData::FindRegion(std::string_view country, std::string_view region) const {
  const auto found = regions_.find(KeyOfName(country, region));
  return found == regions_.end() ? -1 : found->second;
}

const std::vector<int> &TMapData::FindTowns(std::string_view country, std::string_view name) const {
  static const std::vector<int> none;
  const auto found = towns_.find(KeyOfName(country, name));
  return found == towns_.end() ? none : found->second;
}

/*
 * Turns the links found in a laid-out message and the counts of a report into weighted rectangles
 * on the scaled picture. HotLinksThumb first sums the people of the links other than openings,
 * then looks up each found place by its address and gives it two figures: its share of that sum
 * and its strength against the strongest link. HeatColour stands apart and turns a percentage into
 * a colour.
 */
#include "reports/statistics/HotZones.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cmath>

namespace {

/// Mail programs and engines write the same address in several ways.
std::string Comparable(const std::string &address) {
  std::string text = HTTPDecode(address);
  const std::string rest = ReplaceNoCase(ReplaceNoCase(text, "http://", ""), "https://", "");
  // The scheme has slashes of its own, so only the text after it can show that a path or a query
  // is there. "host" becomes "host/", and "host/?x=1" becomes "host?x=1".
  if (rest.find_first_of("/?") == std::string::npos) text += '/';
  return Replace(text, "/?", "?");
}

void Add(std::vector<THotspotRect::TRect> &rects, const THotspotRect::TRect &rect) {
  if (rect.Right <= rect.Left || rect.Bottom <= rect.Top) return;
  // Only the rectangle added last is compared, by its scaled edges, so parts of a line must come
  // one after the other to merge. A gap between them is covered too.
  if (rects.empty() || rects.back().Top != rect.Top || rects.back().Bottom != rect.Bottom)
    return void(rects.push_back(rect));
  rects.back().Left = std::min(rects.back().Left, rect.Left);
  rects.back().Right = std::max(rects.back().Right, rect.Right);
}

} // namespace

std::vector<THotspotRect> HotLinksThumb(const std::vector<TFoundLink> &found, const TReportFigures &figures,
                                        double scale) {
  int64_t all = 0, most = 0;
  for (size_t i = 0; i < figures.Links.size(); ++i) {
    if (figures.Links[i].Kind == LinkKind::Opening) continue;
    all += figures.Counts.Links[i].People;
    most = std::max(most, figures.Counts.Links[i].People);
  }
  const auto scaled = [&](int edge) { return static_cast<int>(std::lround(edge * scale)); };
  std::vector<THotspotRect> zones;
  for (const TFoundLink &place : found) {
    const std::string address = Comparable(place.Address);
    const auto link = std::ranges::find_if(figures.Links, [&](const TMapHitRec &known) {
      return known.Kind != LinkKind::Opening && EqualNoCase(Comparable(known.Address), address);
    });
    if (link == figures.Links.end()) continue;
    const int64_t people = figures.Counts.Links[static_cast<size_t>(link - figures.Links.begin())].People;
    // Past this test both sums are above zero, because they include this link's people, and
    // percentOf can divide by them.
    if (people == 0) continue;
    const auto percentOf = [people](int64_t whole) {
      return static_cast<int>(std::lrint(100.0 * double(people) / double(whole)));
    };
    THotspotRect zone{.Rects = {},
                      .Address = place.Address,
                      .Caption = link->Caption,
                      .Percent = percentOf(all),
                      .Heat = percentOf(most)};
    for (const auto &rect : place.Rects)
      Add(zone.Rects, {scaled(rect.Left), scaled(rect.Top), scaled(rect.Right), scaled(rect.Bottom)});
    if (!zone.Rects.empty()) zones.push_back(std::move(zone));
  }
  return zones;
}

uint32_t HeatColour(int percent) {
  struct TStop {
    int At, Red, Green, Blue;
  };
  constexpr TStop Scale[] = {
      {0, 0, 5, 241}, {25, 119, 138, 131}, {50, 244, 253, 14}, {75, 253, 163, 2}, {99, 253, 16, 2}};
  // Percentages 1 to 100 become columns 0 to 99: 50 gives (5000 - 1) / 100 = 49. Its red then lies
  // 24 of 25 steps between 119 and 244, at 239.
  const int column = std::clamp((100 * percent - 1) / 100, 0, 99);
  const auto *next = std::ranges::find_if(Scale, [&](const TStop &stop) { return stop.At >= column; });
  // The last stop is at 99, the highest column, so one is always found. Column 0 finds the first
  // stop, which has none before it; both ends are then the same and the length of 0 skips the
  // division.
  const TStop &to = *next, &from = next == Scale ? to : next[-1];
  const auto between = [&](int TStop::*part) {
    const int length = to.At - from.At;
    return length == 0 ? to.*part : from.*part + ((to.*part) - (from.*part)) * (column - from.At) / length;
  };
  return static_cast<uint32_t>(between(&TStop::Red) << 16 | between(&TStop::Green) << 8 | between(&TStop::Blue));
}

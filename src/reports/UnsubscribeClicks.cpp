/*
 * Judges from one person's clicks whether they have unsubscribed, or whether a program may have
 * followed all links at once.
 */
#include "reports/UnsubscribeClicks.h"
#include <algorithm>
#include <cstdlib>

namespace {
constexpr size_t FewestLinks = 3; // of a message: less than that people click, too
} // namespace

bool TUnsubscribeClicks::Unsubscribes(int32_t link) const {
  return std::ranges::find(unsubscribing_, link) != unsubscribing_.end();
}

// Each other link needs a click within AtOnce minutes before or after. Clicks that aren't new
// count as well.
bool TUnsubscribeClicks::CameWithAllLinks(const TClick &click, std::span<const TClick> clicks) const {
  return std::ranges::all_of(others_, [&](int32_t link) {
    return std::ranges::any_of(clicks, [&](const TClick &other) {
      return other.Link == link && std::abs(other.Minute - click.Minute) <= AtOnce;
    });
  });
}

bool TUnsubscribeClicks::MayBeServer() const { return byClick_ && others_.size() >= FewestLinks; }

// Certain ends the search. A click without the other links is Certain only when more than AtOnce
// minutes have passed; until then the others may still arrive, so it is Early.
Unsubscription TUnsubscribeClicks::Judge(std::span<const TClick> clicks) const {
  Unsubscription said = Unsubscription::None;
  for (const TClick &click : clicks) {
    if (!click.IsNew || !Unsubscribes(click.Link)) continue;
    if (!MayBeServer()) return Unsubscription::Certain;
    if (CameWithAllLinks(click, clicks)) said = std::max(said, Unsubscription::Doubtful);
    else if (click.Minute < now_ - AtOnce) return Unsubscription::Certain;
    else said = Unsubscription::Early;
  }
  return said;
}

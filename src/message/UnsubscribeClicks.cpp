#include "message/UnsubscribeClicks.h"
#include <algorithm>
#include <cstdlib>

namespace {
constexpr size_t FewestLinks = 3; // of a message: less than that people click, too
constexpr int32_t AtOnce = 2;     // minutes
} // namespace

bool TUnsubscribeClicks::Unsubscribes(int32_t link) const {
  return std::ranges::find(unsubscribing_, link) != unsubscribing_.end();
}

bool TUnsubscribeClicks::CameWithAllLinks(const TClick &click, std::span<const TClick> clicks) const {
  return std::ranges::all_of(others_, [&](int32_t link) {
    return std::ranges::any_of(clicks, [&](const TClick &other) {
      return other.Link == link && std::abs(other.Minute - click.Minute) <= AtOnce;
    });
  });
}

Unsubscription TUnsubscribeClicks::Judge(std::span<const TClick> clicks) const {
  Unsubscription said = Unsubscription::None;
  const bool canBeProgram = byClick_ && others_.size() >= FewestLinks;
  for (const TClick &click : clicks) {
    if (!click.IsNew || !Unsubscribes(click.Link)) continue;
    if (!canBeProgram || !CameWithAllLinks(click, clicks)) return Unsubscription::Certain;
    said = Unsubscription::Doubtful;
  }
  return said;
}

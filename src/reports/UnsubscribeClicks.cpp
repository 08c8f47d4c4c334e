#include "reports/UnsubscribeClicks.h"
#include <algorithm>
#include <cstdlib>

namespace {
constexpr int32_t AtOnce = 2; // minutes
} // namespace

bool TUnsubscribeClicks::Unsubscribes(int32_t link) const {
  return std::ranges::find(unsubscribing_, link) != unsubscribing_.end();
}

bool TUnsubscribeClicks::CameWithAllLinks(const TClick &click, std::span<const TClick> clicks) const {
  const auto countOf = [&](const std::vector<int32_t> &links) {
    return static_cast<size_t>(std::ranges::count_if(links, [&](int32_t link) {
      return std::ranges::any_of(clicks, [&](const TClick &other) {
        return other.Link == link && std::abs(other.Minute - click.Minute) <= AtOnce;
      });
    }));
  };
  return countOf(others_) + countOf(former_) >= others_.size();
}

Unsubscription TUnsubscribeClicks::Judge(std::span<const TClick> clicks) const {
  Unsubscription said = Unsubscription::None;
  const bool canBeProgram = byClick_ && !others_.empty();
  for (const TClick &click : clicks) {
    if (!click.IsNew || !Unsubscribes(click.Link)) continue;
    if (!canBeProgram || !CameWithAllLinks(click, clicks)) return Unsubscription::Certain;
    said = Unsubscription::Doubtful;
  }
  return said;
}

/*
 * Decides from one person's clicks whether he has unsubscribed. Judge sorts them, drops repeated
 * ones and compares each new click on an unsubscribing link with those of the minutes around it.
 * IsOfServer uses the same comparison to tell whether some click belongs to such a burst.
 */
#include "message/UnsubscribeClicks.h"
#include <algorithm>
#include <cstdlib>
#include <tuple>

std::vector<TClick> DifferentClicks(std::vector<TClick> clicks) {
  // "!click.IsNew" puts a new click before an old one of the same minute and link, and std::unique
  // keeps the first.
  std::ranges::sort(clicks, {}, [](const TClick &click) { return std::tuple(click.Minute, click.Link, !click.IsNew); });
  const auto same = std::unique(clicks.begin(), clicks.end(), [](const TClick &a, const TClick &b) {
    return a.Minute == b.Minute && a.Link == b.Link; // the new one stays
  });
  clicks.erase(same, clicks.end());
  return clicks;
}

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
  // With other links 1, 2 and 3, clicks on 1, 2 and one former link give 2 + 1 >= 3. Without other
  // links this is true for any click, so Judge asks MayBeServer first.
  return countOf(others_) + countOf(former_) >= others_.size();
}

bool TUnsubscribeClicks::MayBeServer() const { return byClick_ && !others_.empty(); }

bool TUnsubscribeClicks::IsOfServer(const TClick &click, std::span<const TClick> clicks) const {
  return std::ranges::any_of(clicks, [&](const TClick &other) {
    return Unsubscribes(other.Link) && std::abs(other.Minute - click.Minute) <= AtOnce &&
           CameWithAllLinks(other, clicks);
  });
}

Unsubscription TUnsubscribeClicks::Judge(std::span<const TClick> all) const {
  const std::vector<TClick> clicks = DifferentClicks({all.begin(), all.end()});
  const auto near = [&](int32_t minute) {
    const auto begin = std::ranges::lower_bound(clicks, minute - AtOnce, {}, &TClick::Minute);
    return std::span(begin, std::ranges::upper_bound(clicks, minute + AtOnce, {}, &TClick::Minute));
  };
  Unsubscription said = Unsubscription::None;
  for (const TClick &click : clicks) {
    if (!click.IsNew || !Unsubscribes(click.Link)) continue;
    if (!MayBeServer()) return Unsubscription::Certain;
    // Early outranks Doubtful, but a certain click ends the search. With now_ = 100, a lone click
    // of minute 97 is certain, and one of minute 98 is still early.
    if (CameWithAllLinks(click, near(click.Minute))) said = std::max(said, Unsubscription::Doubtful);
    else if (click.Minute < now_ - AtOnce) return Unsubscription::Certain;
    else said = Unsubscription::Early;
  }
  return said;
}

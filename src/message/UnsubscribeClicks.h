// Whether a person has unsubscribed. Mail servers open all links of a message before they let it through: where the
// sender's own page unsubscribes by a mere click, that must not take people off the list. So a click that comes with
// clicks on all other links is doubtful, and the person at the screen is asked.
#pragma once
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

enum class Unsubscription { None, Certain, Doubtful, Early };

struct TClick {
  int32_t Minute = 0, Link = 0;
  bool IsNew = true; // earlier ones were judged before
};

/// Ordered by their minutes, and one of each link and minute: whoever clicks a hundred thousand times says nothing more, and
/// must not hold up those who judge.
std::vector<TClick> DifferentClicks(std::vector<TClick> clicks);

class TUnsubscribeClicks {
public:
  /// Programs click all links within so many minutes.
  static constexpr int32_t AtOnce = 2;

  /// `byClick`: nobody was asked to confirm it. `now`, a minute: the rest of the latest clicks may still be on its way, so
  /// it is too early to judge them. `former` are links that were corrected since: people have got the message with these,
  /// too.
  TUnsubscribeClicks(std::vector<int32_t> unsubscribing, std::vector<int32_t> others, bool byClick,
                     int32_t now = std::numeric_limits<int32_t>::max(), std::vector<int32_t> former = {})
      : unsubscribing_(std::move(unsubscribing)), others_(std::move(others)), former_(std::move(former)),
        byClick_(byClick), now_(now) {}

  bool Unsubscribes(int32_t link) const;
  /// A mail server that looks at all links clicks the one that unsubscribes, too.
  bool MayBeServer() const;
  /// All clicks of one person, in any order.
  Unsubscription Judge(std::span<const TClick> clicks) const;
  /// It came with one that unsubscribes and with all others, as those of mail servers do.
  bool IsOfServer(const TClick &click, std::span<const TClick> clicks) const;

private:
  bool CameWithAllLinks(const TClick &click, std::span<const TClick> clicks) const;
  std::vector<int32_t> unsubscribing_, others_, former_; // links of the message
  bool byClick_;
  int32_t now_;
};

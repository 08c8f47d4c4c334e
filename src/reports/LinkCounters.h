// The hit counts of the tracked links in "Html/Included.ini" (see message/TrackedLinks.h), changed without the rest of
// the message: addresses keep their bytes, whatever their charset.
#pragma once
#include "campaign/FormerMessages.h"
#include "message/TrackedLinks.h"
#include "shared/Ini.h"
#include <cstdint>
#include <functional>
#include <vector>

class TLinkCounters {
public:
  /// The opening gets an entry when it has none.
  explicit TLinkCounters(const TIni &ini);
  void Add(int32_t link, int32_t hits);
  void Clear();
  /// Those of the message that was sent unsubscribe, and no others of its links.
  void MarkUnsubscribing(const TFormerMessage &message);
  /// Those of a message that was sent keep their numbers, hits and meaning beside them: people have it, and this one takes its
  /// place.
  void GoOnAfter(const TLinkCounters &sent);
  /// Their numbers stay taken, but nobody reads any more where they led. False without any.
  bool HideAddresses(const std::function<bool(const TTrackedLink &link)> &ofThese);
  const std::vector<TTrackedLink> &Items() const { return links_; }
  void Save(TIni &ini) const;

private:
  std::vector<TTrackedLink> links_;
};

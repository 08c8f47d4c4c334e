/*
 * Chooses and orders the links that results speak of. NumberOfLink finds a number by building the
 * list of CountedLinks anew, so a change of its filter or order also changes the numbers that
 * people see. CountsInResults doesn't use that list and judges one link by its hits and the
 * settings of the message.
 */
#include "campaign/CountedLinks.h"
#include <algorithm>
#include <utility>

std::vector<const TTrackedLink *> CountedLinks(const TTrackedLinks &links) {
  std::vector<const TTrackedLink *> counted;
  for (const TTrackedLink &link : links.Items())
    if (link.Tracked || link.Hits > 0 || link.LinkId == TTrackedLinks::OpeningId) counted.push_back(&link);
  // False sorts before true: the opening and followed links come first, the rest below, and within
  // each group the id decides.
  std::ranges::sort(counted, {}, [](const TTrackedLink *link) {
    return std::pair(!link->Tracked && link->LinkId != TTrackedLinks::OpeningId, link->LinkId);
  });
  return counted;
}

bool CountsInResults(const TMessageContent &content, const TTrackedLink &link) {
  if (link.LinkId == TTrackedLinks::OpeningId && !content.OpenTracking) return false;
  return link.Hits > 0 || (content.TrackingActive && link.Tracked);
}

int NumberOfLink(const TTrackedLinks &links, int32_t id) {
  const std::vector<const TTrackedLink *> counted = CountedLinks(links);
  const auto found = std::ranges::find(counted, id, &TTrackedLink::LinkId);
  // This also catches an empty list, on which front() must not be called.
  if (found == counted.end()) return -1;
  const bool startsWithOpening = counted.front()->LinkId == TTrackedLinks::OpeningId;
  // With the opening in front the index is the number: 0 for the opening, 1 for the next. Without
  // it 1 is added, so index 0 becomes 1.
  return static_cast<int>(found - counted.begin()) + !startsWithOpening;
}

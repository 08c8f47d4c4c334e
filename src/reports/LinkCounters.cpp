/*
 * Loads the entries of the tracked links from an ini, changes their counts, numbers and flags in
 * memory, and writes them back with `Save`. Links are found by `LinkId`, which hits refer to, so a
 * number that was sent must not get another meaning. `GoOnAfter` keeps to that when a new message
 * follows a sent one.
 */
#include "reports/LinkCounters.h"
#include "message/LinkPlaces.h"
#include "shared/Strings.h"
#include <algorithm>
#include <limits>
#include <set>
#include <utility>

namespace {
constexpr std::string_view Entries = "TrackedLinksEntries", Count = "TrackedLinksCount";
std::string EntryKey(size_t index) { return "N" + std::to_string(index); }
// The number in it keeps hidden addresses of different links apart.
std::string HiddenAddress(const TTrackedLink &link) { return "former-" + std::to_string(link.LinkId); }
} // namespace

TLinkCounters::TLinkCounters(const TIni &ini) {
  const auto separator = static_cast<char>(ini.ReadInteger("General", "TrackedLinksSep", '\t'));
  // A negative count becomes 0, and one that is too large is held to the entries that exist.
  const auto count = std::min<size_t>(static_cast<size_t>(std::max<int64_t>(ini.ReadInteger("General", Count), 0)),
                                      ini.Values(Entries).size());
  for (size_t i = 0; i < count; ++i) {
    TTrackedLink link;
    if (TTrackedLinks::TextToEntry(ini.ReadString(Entries, EntryKey(i)), separator, link)) links_.push_back(link);
  }
  if (std::ranges::find(links_, TTrackedLinks::OpeningId, &TTrackedLink::LinkId) == links_.end())
    links_.insert(links_.begin(), {.Url = std::string(TTrackedLinks::OpeningUrl), .LinkId = TTrackedLinks::OpeningId});
}

void TLinkCounters::Add(int32_t link, int32_t hits) {
  const auto found = std::ranges::find(links_, link, &TTrackedLink::LinkId);
  if (found == links_.end()) return;
  // Stops at the largest number instead of overflowing: at 2147483640 hits, 20 more add just 7.
  found->Hits += std::min(hits, std::numeric_limits<int32_t>::max() - std::max(found->Hits, 0));
}

void TLinkCounters::Clear() {
  for (TTrackedLink &link : links_) link.Hits = 0;
}

bool TLinkCounters::HideAddresses(const std::function<bool(const TTrackedLink &link)> &ofThese) {
  bool areHidden = false;
  for (TTrackedLink &link : links_)
    if (link.LinkId != TTrackedLinks::OpeningId && link.Url != TTrackedLinks::TakenIds && ofThese(link)) {
      link.Url = HiddenAddress(link);
      areHidden = true;
    }
  return areHidden;
}

void TLinkCounters::GoOnAfter(const TLinkCounters &sent) {
  const std::vector<TTrackedLink> own = std::exchange(links_, sent.links_);
  std::set<int32_t> taken;
  int32_t next = 0;
  for (TTrackedLink &link : links_) {
    taken.insert(link.LinkId);
    link.Tracked = false;
    // This entry's number is where the search for free ones begins, so lower numbers aren't given
    // out again.
    if (link.Url == TTrackedLinks::TakenIds) next = std::max(next, link.LinkId);
  }
  for (TTrackedLink link : own) {
    const auto known = std::ranges::find_if(links_, [&](const auto &other) { return IsSameLink(other.Url, link.Url); });
    if (known != links_.end()) {
      // With the same meaning, or for the placeholder, the sent entry goes on with its number and
      // hits, and only `Tracked` comes from the new message.
      if (known->Unsubscribe == link.Unsubscribe || IsSameLink(link.Url, UnsubscribePlaceholder)) {
        known->Tracked = link.Tracked;
        continue;
      }
      known->Url = HiddenAddress(*known); // a click on it means something else now
    }
    while (!taken.insert(next).second) ++next;
    link.LinkId = next;
    link.Hits = 0;
    links_.push_back(std::move(link));
  }
}

void TLinkCounters::MarkUnsubscribing(const TFormerMessage &message) {
  for (TTrackedLink &link : links_) {
    const auto isAmong = [&](const std::vector<int32_t> &links) {
      return std::ranges::find(links, link.LinkId) != links.end();
    };
    // A link in neither list keeps its flag, and one in both unsubscribes.
    link.Unsubscribe = isAmong(message.Unsubscribing) || (link.Unsubscribe && !isAmong(message.OtherLinks));
  }
}

void TLinkCounters::Save(TIni &ini) const {
  // The constructor reads this separator before it takes the entries apart, so it has to go with
  // them.
  ini.WriteInteger("General", "TrackedLinksSep", 0xA4);
  ini.WriteInteger("General", Count, static_cast<int64_t>(links_.size()));
  // All stays in its place: who has the campaign open sees that nothing but numbers has changed (see SeenFiles.h).
  for (size_t i = 0; i < links_.size(); ++i)
    ini.WriteString(Entries, EntryKey(i), TTrackedLinks::EntryToText(links_[i]));
  // Removes what a longer list left: when five entries become three, "N3" and "N4" go. It ends at
  // the first missing key.
  for (size_t i = links_.size(); ini.Find(Entries, EntryKey(i)); ++i) ini.EraseKey(Entries, EntryKey(i));
}

/*
 * Prepares the rows about links for the results of a campaign. `LinksOf` is the way in for a
 * session: `UpdateLinksResults` makes a row for each counted link, those that don't count are
 * dropped, and `NameLinks` adds texts, short addresses and notes. `CountPeople` can then replace
 * the hits with numbers of people. Both ways of counting get their percentages from `WithShares`.
 */
#include "reports/LinkResults.h"
#include "campaign/CountedLinks.h"
#include "message/LinkPlaces.h"
#include "reports/LinkNames.h"
#include "session/Session.h"
#include "session/TrackingSettings.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

constexpr size_t LongestText = 60; // characters

std::string CaptionOf(LinkKind kind, int number) {
  switch (kind) {
  case LinkKind::Opening: return Loc("qsHitOpenIndex");
  case LinkKind::Unsubscribe: return Loc("qsHitUnsubscribeIndex");
  case LinkKind::Link: break;
  }
  return Loc("qsHitNumIndex") + " " + std::to_string(number);
}

std::string AddressOf(LinkKind kind, const std::string &url, const std::string &unsubscribing) {
  if (kind == LinkKind::Opening) return Loc("qsTrackingLinkOpenning");
  if (kind == LinkKind::Link) return url;
  // `unsubscribing` names the kind of service page; without one the link's own address is shown.
  return Loc("qsHitUnsubscribe") + " (" + (unsubscribing.empty() ? url : unsubscribing) + ")";
}

} // namespace

// For link 12 this is "12", "FirstDate[12]" or "LastDate[12]". `ResultColumns` finds the columns
// of the list by these captions, so they must match exactly.
std::string ColumnOf(int32_t link, HitColumns choice) {
  const std::string id = std::to_string(link);
  if (choice == HitColumns::Counts) return id;
  return (choice == HitColumns::FirstDates ? "FirstDate[" : "LastDate[") + id + "]";
}

// The order is the address, the date of sending, the links in their own order, and then the other
// shown columns. Links without a column in the list are passed over.
std::vector<int> ResultColumns(const TCustomDataList &list, const std::vector<int> &shown,
                               const std::vector<TLinkResult> &links, HitColumns choice) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<int> columns, others;
  for (const int column : shown)
    if (!list.Fields()[column].IsOwn()) (column == email ? columns : others).push_back(column);
  if (const int sent = list.GetFieldByContent(ContentKind::Sent); sent >= 0) columns.push_back(sent);
  for (const TLinkResult &link : links)
    if (const int column = list.Fields().FindByCaption(ColumnOf(link.LinkId, choice)); column >= 0)
      columns.push_back(column);
  columns.insert(columns.end(), others.begin(), others.end());
  return columns;
}

LinkKind KindOf(const TTrackedLink &link) {
  // Asked first, so the opening stays one even if its entry were marked as unsubscribing.
  if (link.LinkId == TTrackedLinks::OpeningId) return LinkKind::Opening;
  return link.Unsubscribe ? LinkKind::Unsubscribe : LinkKind::Link;
}

std::string GetPercent(int64_t hits, int64_t all) {
  if (all <= 0) return LocFormat("qsPercentOf", 0);
  const int64_t whole = hits * 100 / all, twiceRest = hits * 100 % all * 2;
  // Rounds halves to the even number: 1 of 8 is 12.5 and gives 12, 3 of 8 is 37.5 and gives 38.
  const bool up = twiceRest > all || (twiceRest == all && whole % 2 == 1);
  return LocFormat("qsPercentOf", whole + up);
}

namespace {
/// Openings are no clicks.
std::vector<TLinkResult> WithShares(std::vector<TLinkResult> links) {
  // The percentages are shares of all clicks in this list, each rounded on its own: three links
  // with one click each show 33, which adds up to 99. The opening's `Percent` isn't touched.
  int64_t clicks = 0;
  for (const TLinkResult &link : links)
    if (link.Kind != LinkKind::Opening) clicks += link.Hits;
  for (TLinkResult &link : links)
    if (link.Kind != LinkKind::Opening) link.Percent = GetPercent(link.Hits, clicks);
  return links;
}
} // namespace

std::vector<TLinkResult> UpdateLinksResults(const TTrackedLinks &links, bool openTracking,
                                            const std::string &unsubscribing) {
  std::vector<TLinkResult> results;
  int number = 0;
  for (const TTrackedLink *link : CountedLinks(links)) {
    const LinkKind kind = KindOf(*link);
    if (kind == LinkKind::Opening && !openTracking) continue;
    // An unsubscribing link takes a number, too, though its caption doesn't show it: if it stands
    // second, the links around it are 1 and 3.
    if (kind != LinkKind::Opening) ++number;
    const std::string url = AddressBeforeUnsubscribing(TTrackedLinks::WhereItLed(link->Url));
    // `Short` stays empty where the row shows no address of its own; `NameLinks` goes by that.
    const bool hasAddress = kind == LinkKind::Link || (kind == LinkKind::Unsubscribe && unsubscribing.empty());
    results.push_back({.LinkId = link->LinkId,
                       .Kind = kind,
                       .Number = kind == LinkKind::Opening ? 0 : number,
                       .Caption = CaptionOf(kind, number),
                       .Address = AddressOf(kind, url, unsubscribing),
                       .Text = {},
                       .Short = hasAddress ? url : "",
                       .Note = {},
                       .Hits = link->Hits,
                       .Percent = {}});
  }
  return WithShares(std::move(results));
}

std::string TLinkResult::Title() const {
  if (Kind != LinkKind::Link) return Address + Note;
  // Text and address stand together, since several links may say the same.
  return (Text.empty() ? Short : Text + " · " + Short) + Note;
}

/// Gives the links their names.
static void NameLinks(std::vector<TLinkResult> &links, const TMessageContent &content) {
  std::map<int32_t, std::string> texts;
  // The page has addresses and the results have ids, so the texts are brought over to ids first.
  // Addresses without a tracked link drop out.
  for (const auto &[address, text] : TextsOfLinks(content.GetSource()))
    if (const TTrackedLink *link = content.Links.Find(address)) texts[link->LinkId] = text;
  std::vector<std::string> addresses;
  // Unsubscribing links are left out, so they have no say in what the addresses have in common.
  for (const TLinkResult &link : links)
    if (link.Kind == LinkKind::Link) addresses.push_back(link.Short);
  const std::vector<std::string> shorter = ShortAddresses(addresses);
  const std::vector<std::string> &present = content.ContentLinks();
  // `i` moves on for ordinary links alone, in step with how `addresses` was filled.
  for (size_t i = 0; TLinkResult & link : links) {
    if (link.Kind == LinkKind::Link) {
      link.Text = CutInMiddle(texts[link.LinkId], LongestText);
      link.Short = shorter[i++];
    } else if (!link.Short.empty()) {
      link.Short = ShortAddresses({link.Short}).front(); // it may lack what all others have
    }
    // The rows were made from these same links, so each id is found.
    const TTrackedLink *stored = content.Links.FindId(link.LinkId);
    if (link.Kind == LinkKind::Opening || (stored->Tracked && content.TrackingActive)) continue;
    // Tells a link that is still in the message but isn't tracked from one that is no longer
    // there.
    const bool isThere = std::ranges::find(present, stored->Url) != present.end();
    link.Note = " (" + Loc(isThere ? "qsLinkUntracked" : "qsLinkGone") + ")";
  }
}

std::vector<TLinkResult> LinksOf(TSession &session) {
  const TMessageContent &content = session.Campaign.Content;
  const TTrackingSettings tracking(session);
  std::vector<TLinkResult> links = UpdateLinksResults(
      content.Links, content.OpenTracking,
      tracking.HasServicePage() ? TTrackingSettings::Kinds()[static_cast<size_t>(tracking.Kind())] : "");
  // Has to come before the naming, or dropped links would still shape the short addresses. Numbers
  // and shares were set before, and the remaining rows keep them.
  std::erase_if(links,
                [&](const TLinkResult &link) { return !CountsInResults(content, *content.Links.FindId(link.LinkId)); });
  NameLinks(links, content);
  return links;
}

std::vector<TLinkResult> CountPeople(std::vector<TLinkResult> links, const std::map<int32_t, int64_t> &people) {
  // Rows without an entry go first, as `at` would throw for them. The shares are then reckoned
  // anew from the people of the rows that are left.
  std::erase_if(links, [&](const TLinkResult &link) { return !people.contains(link.LinkId); });
  for (TLinkResult &link : links) link.Hits = static_cast<int>(people.at(link.LinkId));
  return WithShares(std::move(links));
}

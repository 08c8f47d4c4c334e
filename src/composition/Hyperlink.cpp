/*
 * Turns what a person types and ticks for a link into an address with marks, and notes those marks
 * in the message's list of links. THyperlinkEdit keeps the former address, the typed text and two
 * optional choices; its answers are worked out anew from these and from the content at each call.
 * Result gathers them into a THyperlink, which the caller puts into the message before
 * StoreHyperlink records it. The free functions at the end read the content to offer addresses and
 * to describe a link.
 */
#include "composition/Hyperlink.h"
#include "base/Files.h"
#include "message/HtmlParser.h"
#include "message/LinkPlaces.h"
#include "message/WrittenAddresses.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

namespace {

constexpr std::string_view Web = "http://", Mail = "mailto:", Phone = "tel:";

// Gives the number of kinds when no kind has this prefix, so it is meant for prefixes that are in
// the list.
size_t KindWithPrefix(std::string_view prefix) {
  const auto &kinds = LinkKinds();
  return static_cast<size_t>(
      std::find_if(kinds.begin(), kinds.end(), [&](const TLinkKind &kind) { return kind.Prefix == prefix; }) -
      kinds.begin());
}

/// What a telephone dials of "+49 (0)30 / 123 45-67"; empty when it is no such number. Four numbers between dots are a host.
std::string DialledNumber(std::string_view typed) {
  // "(0)" is dropped behind a country code and becomes "0" without one: "+49 (0)30 / 123 45-67"
  // gives "+49301234567", but "(0)30 1234" gives "0301234".
  const std::string text =
      Replace(Replace(Replace(typed, "\u00a0", " "), "\u202f", " "), "(0)", typed.find('+') == typed.npos ? "0" : "");
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  std::string number;
  // A plus counts only before the first digit. A later one, like any letter, means that this is no
  // telephone number.
  for (const char c : text)
    if (isDigit(c) || (c == '+' && number.empty())) number += c;
    else if (std::string_view(" /-.()").find(c) == std::string_view::npos) return {};
  const bool isHost = std::ranges::count(text, '.') == 3 && text.find_first_of(" -()+") == std::string::npos;
  return std::ranges::count_if(number, isDigit) < 3 || isHost ? "" : number;
}

/// As the content writes it when it takes the message.
std::string ListedAddress(const TMessageContent &content, std::string_view address) {
  // Takes off several slashes if need be, but stops at "://" so that a bare protocol stays whole.
  while (content.DeleteFinalSlash && KindOfReference(address) == ReferenceKind::Web && address.ends_with('/') &&
         !address.ends_with("://"))
    address.remove_suffix(1);
  return std::string(address);
}

} // namespace

// The position in this list is the number of a kind throughout, and 0 has to stay the one without
// a prefix: KindOfLink returns it for "none of these".
const std::vector<TLinkKind> &LinkKinds() {
  static const std::vector<TLinkKind> kinds{
      {"", false},  {"ftp://", true}, {"gopher://", false}, {Web, true},      {"https://", true},
      {Mail, true}, {"news:", false}, {"telnet:", false},   {"wais:", false}, {Phone, false}};
  return kinds;
}

size_t KindOfLink(std::string_view address) {
  const auto &kinds = LinkKinds();
  // Begins at 1, since any address begins with the empty prefix of kind 0.
  for (size_t kind = 1; kind < kinds.size(); ++kind)
    if (BeginsNoCase(address, kinds[kind].Prefix)) return kind;
  return 0;
}

std::string FinishedAddress(std::string_view typed) {
  const std::string_view address = TrimView(typed);
  if (const size_t kind = KindOfLink(address)) {
    const std::string_view prefix = LinkKinds()[kind].Prefix, rest = TrimView(address.substr(prefix.size()));
    // A number behind "tel:" is rewritten only when a blank or slash stands in it; "tel:030-1234"
    // stays as typed.
    if (prefix == Phone && rest.find_first_of(" /") != std::string_view::npos)
      if (const std::string number = DialledNumber(rest); !number.empty()) return std::string(Phone).append(number);
    return rest.empty() ? "" : std::string(prefix).append(rest);
  }
  if (IsEmail(address)) return std::string(Mail).append(address);
  if (const std::string number = DialledNumber(address); !number.empty()) return std::string(Phone).append(number);
  return LacksProtocol(address) ? std::string(Web).append(address) : std::string(address);
}

THyperlinkEdit::THyperlinkEdit(const TMessageContent &content, bool servicePage, std::string_view address)
    : content_(content), servicePage_(servicePage), former_(ListedAddress(content, address)), typed_(former_) {
  // The typed text still equals the former address here, so Listed finds the entry of the link
  // being changed.
  const TTrackedLink *link = former_.empty() ? nullptr : Listed();
  // Set outright rather than left to the list, because ShowsServicePage asks for a choice that is
  // true.
  if (link && link->Tracked && link->Unsubscribe && content.TrackingActive) unsubscribes_ = true;
}

/// An address that is typed without a protocol keeps that of the former one.
std::string THyperlinkEdit::Finished() const {
  constexpr std::string_view Secure = "https://";
  const std::string address = FinishedAddress(typed_);
  const bool isAdded = address.starts_with(Web) && !BeginsNoCase(TrimView(typed_), Web);
  return isAdded && BeginsNoCase(former_, Secure) ? std::string(Secure).append(address, Web.size()) : address;
}

/// What is known of an address that has left the message is no word on a new link to it: it went untracked by itself.
const TTrackedLink *THyperlinkEdit::Listed() const {
  const TTrackedLink *link = content_.Links.Find(ListedAddress(content_, Finished()));
  const auto &present = content_.ContentLinks();
  const bool isThere = link && std::any_of(present.begin(), present.end(),
                                           [&](const std::string &address) { return EqualNoCase(address, link->Url); });
  return isThere ? link : nullptr;
}

void THyperlinkEdit::ChooseKind(size_t kind) {
  std::string_view rest = TrimView(typed_);
  while (const size_t former = KindOfLink(rest)) rest.remove_prefix(LinkKinds()[former].Prefix.size());
  typed_ = std::string(LinkKinds()[kind].Prefix).append(rest);
}

size_t THyperlinkEdit::Kind() const {
  if (TrimView(typed_).empty()) return KindWithPrefix(Web);
  const size_t kind = KindOfLink(TrimView(typed_)); // a mere prefix has no finished address yet
  return kind ? kind : KindOfLink(Finished());
}

// The person's tick comes first, then the mark in the list. A link that isn't listed counts as
// tracked unless it is dormant.
bool THyperlinkEdit::Tracked() const {
  if (!CanTrack()) return false;
  const TTrackedLink *link = Listed();
  return tracked_.value_or((!link || link->Tracked) && !IsDormant());
}

// Asks whether the two choices were made at all, not what they say: an explicit "no" ends the
// dormant state too.
bool THyperlinkEdit::IsDormant() const { return !content_.TrackingActive && !tracked_ && !unsubscribes_; }

// Unsubscribing depends on tracking, so taking tracking away takes it away as well.
void THyperlinkEdit::Track(bool on) {
  tracked_ = on;
  if (!on) Unsubscribe(false);
}

void THyperlinkEdit::Unsubscribe(bool on) {
  unsubscribes_ = on;
  if (!on) typed_ = AddressBeforeUnsubscribing(typed_);
}

bool THyperlinkEdit::Unsubscribes() const {
  if (!Tracked()) return false;
  const TTrackedLink *link = Listed();
  return unsubscribes_.value_or(link && link->Tracked && link->Unsubscribe);
}

// Looks at the typed text, before anything is put in front of it. A path with a leading slash
// counts only if such a file exists here, as it may also be a path on a web server.
bool THyperlinkEdit::IsLocalFile() const {
  const std::string address = Trim(typed_);
  return !ShowsServicePage() &&
         (KindOfReference(address) == ReferenceKind::LocalFile || (address.starts_with('/') && FileExists(address)));
}

std::string THyperlinkEdit::OtherUnsubscribeLink() const {
  const TTrackedLink *link = content_.Links.IsLinkForUSB();
  const THyperlink result = Result();
  // The link being edited may be the unsubscribe link itself; then there is no other one to
  // report.
  if (servicePage_ || !link || !result.Unsubscribes || link == content_.Links.Find(former_)) return {};
  return link == content_.Links.Find(ListedAddress(content_, result.Address)) ? "" : link->Url;
}

/// Other links lead there that don't unsubscribe.
bool THyperlinkEdit::IsSharedWithOthers(const std::string &address) const {
  const TTrackedLink *link = content_.Links.Find(ListedAddress(content_, address));
  if (!link || (link->Tracked && link->Unsubscribe)) return false;
  const std::vector<TLinkPlace> places = LinkPlaces(content_.GetSource());
  const auto count =
      std::ranges::count_if(places, [&](const auto &place) { return IsSameLink(place.Address, link->Url); });
  // One of the places is the edited link's own if its address is unchanged. Editing the only link
  // to an address gives 1 > 1, so it isn't shared.
  return count > (IsSameLink(former_, link->Url) ? 1 : 0);
}

THyperlink THyperlinkEdit::Result() const {
  // With the service's page, an unsubscribe link that the list already has lends its address.
  // Otherwise a distinct address is made only when unsubscribing was chosen and plain links lead
  // to the same one, since marks are kept by address and would apply to those links too.
  std::string address = Finished();
  if (ShowsServicePage()) {
    if (const TTrackedLink *link = content_.Links.IsLinkForUSB()) address = link->Url;
    else address = LinkKinds()[KindOfLink(address)].CanTrack ? AddressToUnsubscribe(address) : UnsubscribePlaceholder;
  } else if (unsubscribes_ == true && IsSharedWithOthers(address)) {
    address = AddressToUnsubscribe(address);
  }
  if (address.empty()) return {};
  return {address, Tracked(), Unsubscribes(), IsDormant()};
}

void StoreHyperlink(TMessageContent &content, const THyperlink &link) {
  const std::string address = ListedAddress(content, link.Address);
  if (!SupportedTrackingProtocol(address) || link.KeepsMarks) return;
  content.Change([&](TMessageRecords &message) {
    // Unmarks the present unsubscribe links before the new one is added, so that the mark isn't
    // left on an older address. The address is passed as a copy, independent of the entry that is
    // being changed.
    if (link.Unsubscribes)
      while (const TTrackedLink *former = message.Links.IsLinkForUSB())
        message.Links.UnsubscribeTrackedLink(std::string(former->Url), false);
    if (link.Tracked) message.Links.AddTrackedLink(address, link.Unsubscribes);
    else message.Links.RemoveTrackedLink(address);
  });
}

std::vector<std::string> KnownAddresses(const TMessageContent &content) {
  // The set drops duplicates and gives the result its order.
  std::set<std::string> known(content.ContentLinks().begin(), content.ContentLinks().end());
  std::erase_if(known, IsAddressToUnsubscribe); // it belongs to its place
  // Anchors come from the "name" and the "id" of A tags and are offered with "#" in front, ready
  // to be used as addresses.
  THTMLPARSER::Parse(content.GetSource(), [&](const THTMLITEM &item) {
    if (!item.Opens(HtmlTag::A)) return;
    for (const char *attribute : {"name", "id"})
      if (const auto anchor = item.StringbyName(attribute); !anchor.empty())
        known.insert(std::string("#").append(anchor));
  });
  return {known.begin(), known.end()};
}

TLinkHint HintOfLink(const TMessageContent &content, std::string_view address, const std::string &servicePage) {
  TLinkHint hint{ListedAddress(content, TrimView(address))};
  // While tracking is off, the marks in the list are ignored and the hint is the bare address.
  const TTrackedLink *link = content.TrackingActive ? content.Links.Find(hint.Text) : nullptr;
  if (!link || !link->Tracked) return hint;
  hint.Tracked = true;
  hint.Unsubscribes = link->Unsubscribe;
  if (hint.Unsubscribes && !servicePage.empty()) hint.Text = Loc("qsHitUnsubscribe") + " (" + servicePage + ")";
  return hint;
}

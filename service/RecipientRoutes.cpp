#include "service/RecipientRoutes.h"
#include "service/LinkTarget.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

std::string_view PathOf(const TVisit &visit) { return visit.Target.substr(0, visit.Target.find('?')); }

std::string_view QueryOf(const TVisit &visit) {
  return visit.Target.substr(std::min(visit.Target.find('?'), visit.Target.size() - 1) + 1);
}

TPageVisitor VisitorOf(const TVisit &visit, std::string_view language = "") {
  return {.Language = TPageTexts::LanguageOf(language, visit.AcceptLanguage)};
}

TPageVisitor VisitorOf(const TUnsubscribePageAddress &page, const TVisit &visit) {
  return {TPageTexts::LanguageOf(page.Language, visit.AcceptLanguage), page.Theme, page.Email, page.Admin};
}

TPageVisitor VisitorOf(const TTrackedAddress &address, const TVisit &visit) {
  return {TPageTexts::LanguageOf(address.Language, visit.AcceptLanguage), address.Theme, address.Email, address.Admin};
}

bool IsWebAddress(std::string_view url) { return url.starts_with("http://") || url.starts_with("https://"); }

THit HitOf(const TTrackedAddress &address, const TRegisteredLink &link) {
  THit hit{.Campaign = link.Campaign, .Link = address.Link};
  std::ranges::copy(address.Recipient, hit.Recipient.begin());
  return hit;
}

} // namespace

TAnswer TRecipientRoutes::AnswerOf(const TVisit &visit) const {
  const std::string_view path = PathOf(visit);
  if (path == "/qv/ev") return Hit(visit);
  if (path == "/qv/ub") return Question(visit);
  return path.starts_with("/usb/") ? ShowPage(visit) : NoLink(visit);
}

TAnswer TRecipientRoutes::Hit(const TVisit &visit) const {
  const std::optional<TTrackedAddress> address = ReadTrackedAddress(QueryOf(visit));
  const auto link = address && !address->AsksFirst ? store_.FindLink(address->Campaign, address->Link) : std::nullopt;
  if (!link) return NoLink(visit);
  TAnswer answer;
  if (address->Link != -1) answer = Follow(*address, link->Address, visit);
  // A damaged address still leads the person on, but nobody can be named for the hit.
  if (!address->Recipient.empty() && visit.Method != "HEAD") answer.Hit = HitOf(*address, *link);
  return answer;
}

TAnswer TRecipientRoutes::Follow(const TTrackedAddress &address, const std::string &registered,
                                 const TVisit &visit) const {
  TLinkTarget target;
  if (address.Own.empty()) {
    target = FillTarget(registered, address.Fields);
  } else {
    const auto values = MatchTarget(registered, address.Own);
    if (!values) { // the relay writes the whole address of the unsubscribe page
      const auto page = ReadPageAddress(address.Own);
      return page ? TAnswer{.Page = pages_.Unsubscribed(VisitorOf(*page, visit)), .MustBeKept = true} : NoLink(visit);
    }
    target = FillTarget(registered, *values);
  }
  if (!IsWebAddress(target.Url)) return NoLink(visit);
  if (!target.Registered) return {.Page = pages_.Leave(VisitorOf(visit), target.Url)};
  const bool unsubscribes = ReadPageAddress(target.Url).has_value();
  return {.Status = 302, .Location = std::move(target.Url), .MustBeKept = unsubscribes};
}

TAnswer TRecipientRoutes::Question(const TVisit &visit) const {
  if (ReadPageAddress(QueryOf(visit))) return ShowPage(visit);
  const std::optional<TTrackedAddress> address = ReadTrackedAddress(QueryOf(visit));
  const auto link = address && address->AsksFirst && !address->Recipient.empty()
                        ? store_.FindLink(address->Campaign, address->Link)
                        : std::nullopt;
  if (!link) return NoLink(visit);
  const TPageVisitor visitor = VisitorOf(*address, visit);
  if (visit.Method != "POST") return {.Page = pages_.Question(visitor, visit.Target, true)};
  return {.Page = pages_.Unsubscribed(visitor), .Hit = HitOf(*address, *link), .MustBeKept = true};
}

TAnswer TRecipientRoutes::AskAgain(const TVisit &visit, const TAnswer &lost) const {
  TPageVisitor visitor = VisitorOf(visit);
  if (const auto page = ReadPageAddress(lost.Location)) visitor = VisitorOf(*page, visit);
  else if (const auto address = ReadTrackedAddress(QueryOf(visit))) visitor = VisitorOf(*address, visit);
  return {.Status = 503, .Page = pages_.Question(visitor, visit.Target, true)};
}

TAnswer TRecipientRoutes::ShowPage(const TVisit &visit) const {
  const std::optional<TUnsubscribePageAddress> address = ReadPageAddress(visit.Target);
  if (!address) return NoLink(visit);
  const TPageVisitor visitor = VisitorOf(*address, visit);
  if (address->Page != "vl") return {.Page = pages_.Unsubscribed(visitor)};
  const std::string next = Replace(visit.Target.substr(0, visit.Target.find("&lnk=")), "&p=vl", "&p=vcf");
  return {.Page = pages_.Question(visitor, next, false)};
}

TAnswer TRecipientRoutes::NoLink(const TVisit &visit) const {
  return {.Status = 404, .Page = pages_.NoLink(VisitorOf(visit))};
}

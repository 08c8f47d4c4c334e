#include "service/RecipientRoutes.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <array>
#include <fmt/format.h>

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

/// What a message may link to. Everything else stays unfollowed: a browser could run it.
bool MayBeFollowed(std::string_view url) {
  constexpr std::array<std::string_view, 4> schemes = {"http://", "https://", "ftp://", "mailto:"};
  return std::ranges::any_of(schemes, [&](std::string_view scheme) { return BeginsNoCase(url, scheme); });
}

THit HitOf(const TTrackedAddress &address, const TRegisteredLink &link) {
  THit hit{.Campaign = link.Campaign, .Link = address.Link};
  std::ranges::copy(address.Recipient, hit.Recipient.begin());
  return hit;
}

} // namespace

TVisitAnswer TRecipientRoutes::AnswerOf(const TVisit &visit) const {
  const std::string_view path = PathOf(visit);
  if (path == "/qv/ev") return Hit(visit);
  if (path == "/qv/ub") return Question(visit);
  return path.starts_with("/usb/") ? ShowPage(visit) : NoLink(visit);
}

std::optional<TTrackedAddress> TRecipientRoutes::ReadAddress(const TVisit &visit) const {
  std::optional<TTrackedAddress> address = ReadTrackedAddress(QueryOf(visit));
  const std::string key = address ? store_.PersonKeyOf(address->Campaign) : "";
  if (!key.empty() && address->Proof != ProofOfPerson(key, address->Recipient)) address->Recipient.clear();
  return address;
}

/// Of a link that a restored service doesn't know yet: mail programs post nothing else, and the unsubscribe page's address begins
/// with the person's own.
static bool MayBeNo(const TTrackedAddress &address, const TVisit &visit) {
  return visit.Method == "POST" ||
         (!address.Fields.empty() && lowercaseStringToMd5(HTTPDecode(address.Fields.front())) == address.Recipient);
}

TVisitAnswer TRecipientRoutes::Hit(const TVisit &visit) const {
  const std::optional<TTrackedAddress> address = ReadAddress(visit);
  const auto link = address && !address->AsksFirst ? store_.FindLink(address->Campaign, address->Link) : std::nullopt;
  if (!link && address && !address->AsksFirst && MayBeNo(*address, visit))
    if (const auto ours = LinkOfQuestion(*address))
      return Unsubscribe(visit, VisitorOf(*address, visit), *address, *ours, Confirmation::ByPerson);
  if (!link) return NoLink(visit);
  TVisitAnswer answer;
  if (address->Link != -1) {
    const std::optional<TLinkTarget> target = TargetOf(*address, link->Address);
    if (!target) return NoLink(visit);
    if (const auto page = ReadPageAddress(target->Url))
      return Unsubscribe(visit, VisitorOf(*page, visit), *address, *link, Confirmation::ByPage);
    if (!MayBeFollowed(target->Url)) return NoLink(visit);
    if (!target->Registered) answer.Page = pages_.Leave(VisitorOf(visit), target->Url);
    else if (BeginsNoCase(target->Url, "mailto:")) answer.Page = pages_.WriteTo(VisitorOf(visit), target->Url);
    else answer = {.Status = 302, .Location = target->Url};
  }
  // A damaged address still leads the person on, but nobody can be named for the hit.
  if (!address->Recipient.empty() && visit.Method != "HEAD") answer.Hit = HitOf(*address, *link);
  return answer;
}

std::optional<TLinkTarget> TRecipientRoutes::TargetOf(const TTrackedAddress &address, const std::string &registered) {
  if (address.Own.empty()) return FillTarget(registered, address.Fields);
  if (const auto values = MatchTarget(registered, address.Own)) return FillTarget(registered, *values);
  // The relay writes the whole address of the unsubscribe page.
  return ReadPageAddress(address.Own) ? std::optional(TLinkTarget{address.Own}) : std::nullopt;
}

TVisitAnswer TRecipientRoutes::Question(const TVisit &visit) const {
  if (ReadPageAddress(QueryOf(visit))) return ShowPage(visit);
  const std::optional<TTrackedAddress> address = ReadAddress(visit);
  const auto link = address && address->AsksFirst ? LinkOfQuestion(*address) : std::nullopt;
  if (!link) return {.Status = 404, .Page = pages_.Damaged(VisitorOf(visit))};
  return Unsubscribe(visit, VisitorOf(*address, visit), *address, *link, Confirmation::ByPerson);
}

/// A restored service learns of later campaigns when their programs are back. A "no" doesn't wait for them: mail services that
/// say it for their people ask only once. The proof in the address tells that the message is ours.
std::optional<TRegisteredLink> TRecipientRoutes::LinkOfQuestion(const TTrackedAddress &address) const {
  const auto link = store_.FindLink(address.Campaign, address.Link);
  const bool isProven = !address.Recipient.empty() && !store_.PersonKeyOf(address.Campaign).empty();
  if (link || !isProven || !store_.TakeBackCampaign(address.Campaign)) return link;
  return store_.FindLink(address.Campaign, -1);
}

TVisitAnswer TRecipientRoutes::Unsubscribe(const TVisit &visit, TPageVisitor visitor, const TTrackedAddress &address,
                                           const TRegisteredLink &link, Confirmation confirmation) const {
  // The key says who unsubscribes; anybody may have written another e-mail address beside it.
  if (lowercaseStringToMd5(visitor.Email) != address.Recipient) visitor.Email.clear();
  // Also another contact: the campaign has registered its own. Former versions registered a field there: it counts when the link
  // proves to be the one that was sent to whom the page names.
  const std::optional<TUnsubscribePageAddress> registered = ReadPageAddress(link.Address);
  const bool isField = registered && registered->Admin == "{admin}",
             isProven = !visitor.Email.empty() && !store_.PersonKeyOf(address.Campaign).empty();
  if (!isField || !isProven) visitor.Admin = registered ? registered->Admin : "";
  if (address.Recipient.empty()) return {.Status = 404, .Page = pages_.Damaged(visitor)};
  // The page posts to where it was opened, which a web server before this one may have under another path.
  const std::string here = "?" + std::string(QueryOf(visit));
  THit hit = HitOf(address, link);
  hit.IsQuestion = visit.Method == "GET";
  hit.Unsubscribes = visit.Method == "POST";
  if (hit.IsQuestion) return {.Page = pages_.Question(visitor, here, confirmation), .Hit = hit};
  if (!hit.Unsubscribes) return {.Page = pages_.Question(visitor, here, confirmation)};
  return {.Page = pages_.Unsubscribed(visitor),
          .Hit = hit,
          .PageIfLost = pages_.Question(visitor, here, Confirmation::Again)};
}

TVisitAnswer TRecipientRoutes::ShowPage(const TVisit &visit) const {
  const std::optional<TUnsubscribePageAddress> address = ReadPageAddress(visit.Target);
  if (!address) return NoLink(visit);
  // Anybody may have written the address: what it says of people is never shown, as the page would vouch for it.
  TPageVisitor visitor = VisitorOf(*address, visit);
  for (std::string *person : {&visitor.Email, &visitor.Admin})
    if (!person->empty()) *person = "jane.doe@example.com";
  if (address->Page != "vl") return {.Page = pages_.Unsubscribed(visitor)};
  const std::string next = fmt::format("?p=vcf&l={}&mel={}&adm={}", visitor.Language, visitor.Email, visitor.Admin);
  return {.Page = pages_.Question(visitor, next, Confirmation::Preview)};
}

TVisitAnswer TRecipientRoutes::NoLink(const TVisit &visit) const {
  return {.Status = 404, .Page = pages_.NoLink(VisitorOf(visit))};
}

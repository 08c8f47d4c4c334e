#include "service/RecipientRoutes.h"
#include "service/LinkTarget.h"
#include "shared/Strings.h"

namespace {

// A transparent picture of one pixel.
constexpr std::string_view openingPicture("GIF89a\x01\0\x01\0\x80\0\0\0\0\0\0\0\0!\xF9\x04\x01\0\0\0\0,\0\0\0\0"
                                          "\x01\0\x01\0\0\x02\x02\x44\x01\0;", 43);

std::string_view QueryOf(const httplib::Request &request) {
  const size_t query = request.target.find('?');
  return query == std::string::npos ? std::string_view() : std::string_view(request.target).substr(query + 1);
}

TPageVisitor VisitorOf(const httplib::Request &request, std::string_view language = "") {
  return {.Language = TPageTexts::LanguageOf(language, request.get_header_value("Accept-Language"))};
}

TPageVisitor VisitorOf(const TUnsubscribePageAddress &page, const TPageVisitor &visitor) {
  return {TPageTexts::LanguageOf(page.Language, visitor.Language), page.Theme, page.Email, page.Admin};
}

void SetPage(httplib::Response &response, const std::string &html) {
  response.set_header("Content-Security-Policy", "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors *");
  response.set_header("Referrer-Policy", "no-referrer");
  response.set_header("Cache-Control", "no-store");
  response.set_content(html, "text/html; charset=utf-8");
}

bool IsWebAddress(std::string_view url) { return url.starts_with("http://") || url.starts_with("https://"); }

} // namespace

void TRecipientRoutes::AddTo(TWebServer &server) {
  const auto bind = [this](auto method) {
    return [this, method](const httplib::Request &request, httplib::Response &response) {
      (this->*method)(request, response);
    };
  };
  // Mail programs unsubscribe with a post, without showing a page.
  for (const char *method : {"GET", "POST"}) {
    server.Route(method, "/qv/ev", bind(&TRecipientRoutes::Hit));
    server.Route(method, "/qv/ub", bind(&TRecipientRoutes::Question));
  }
  server.Route("GET", "/usb/[0-9]+/usb\\.htm", bind(&TRecipientRoutes::ShowPage));
}

void TRecipientRoutes::Hit(const httplib::Request &request, httplib::Response &response) {
  const std::optional<TTrackedAddress> address = ReadTrackedAddress(QueryOf(request));
  const auto registered =
      address && !address->AsksFirst ? store_.FindLink(address->Campaign, address->Link) : std::nullopt;
  if (!registered) return NoLink(VisitorOf(request), response);
  // A damaged address still leads the person on, but nobody can be named for the hit.
  if (!address->Recipient.empty() && request.method != "HEAD")
    store_.AddHit(address->Campaign, address->Link, address->Recipient);
  if (address->Link != -1) return Follow(*address, *registered, VisitorOf(request), response);
  response.set_header("Cache-Control", "no-store, max-age=0");
  response.set_content(openingPicture.data(), openingPicture.size(), "image/gif");
}

void TRecipientRoutes::Follow(const TTrackedAddress &address, const std::string &registered,
                              const TPageVisitor &visitor, httplib::Response &response) const {
  TLinkTarget target;
  if (address.Own.empty()) {
    target = FillTarget(registered, address.Fields);
  } else {
    const auto values = MatchTarget(registered, address.Own);
    if (!values) { // the relay writes the whole address of the unsubscribe page
      const auto page = ReadPageAddress(address.Own);
      return page ? SetPage(response, pages_.Unsubscribed(VisitorOf(*page, visitor))) : NoLink(visitor, response);
    }
    target = FillTarget(registered, *values);
  }
  if (!IsWebAddress(target.Url)) return NoLink(visitor, response);
  if (!target.Registered) return SetPage(response, pages_.Leave(visitor, target.Url));
  response.set_header("Cache-Control", "no-store");
  response.set_redirect(target.Url);
}

void TRecipientRoutes::Question(const httplib::Request &request, httplib::Response &response) {
  if (ReadPageAddress(QueryOf(request))) return ShowPage(request, response);
  const std::optional<TTrackedAddress> address = ReadTrackedAddress(QueryOf(request));
  const bool known =
      address && address->AsksFirst && !address->Recipient.empty() && store_.FindLink(address->Campaign, address->Link);
  if (!known) return NoLink(VisitorOf(request), response);
  TPageVisitor visitor = VisitorOf(request, address->Language);
  visitor.Theme = address->Theme;
  visitor.Email = address->Email;
  visitor.Admin = address->Admin;
  if (request.method != "POST") return SetPage(response, pages_.Question(visitor, request.target, true));
  if (store_.AddHit(address->Campaign, address->Link, address->Recipient))
    return SetPage(response, pages_.Unsubscribed(visitor));
  response.status = 503; // must not be taken for done
  SetPage(response, pages_.Question(visitor, request.target, true));
}

void TRecipientRoutes::ShowPage(const httplib::Request &request, httplib::Response &response) const {
  const std::optional<TUnsubscribePageAddress> address = ReadPageAddress(request.target);
  if (!address) return NoLink(VisitorOf(request), response);
  const TPageVisitor visitor = VisitorOf(*address, VisitorOf(request));
  if (address->Page != "vl") return SetPage(response, pages_.Unsubscribed(visitor));
  const std::string next = Replace(request.target.substr(0, request.target.find("&lnk=")), "&p=vl", "&p=vcf");
  SetPage(response, pages_.Question(visitor, next, false));
}

void TRecipientRoutes::NoLink(const TPageVisitor &visitor, httplib::Response &response) const {
  response.status = 404;
  SetPage(response, pages_.NoLink(visitor));
}

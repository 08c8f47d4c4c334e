#include "online/LinksList.h"
#include "message/MergeFields.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

/// Only braces that the recipient's values replace may stay braces.
std::string WithFieldsOnly(std::string_view url, const TMessageSnapshot &campaign) {
  std::string address;
  for (const std::string_view field : MergeFieldsOf(url, campaign)) {
    const size_t at = static_cast<size_t>(field.data() - url.data()) - 1; // fields are views of the address
    address += Replace(Replace(url.substr(0, at), "{", "%7B"), "}", "%7D");
    address.append(url.substr(at, field.size() + 2));
    url.remove_prefix(at + field.size() + 2);
  }
  return address + Replace(Replace(url, "{", "%7B"), "}", "%7D");
}

/// Its fields come in the order in which the unsubscribe link carries them. The page shows the contact that stands before them:
/// anybody can write another into the link.
std::string UnsubscribePage(const TTrackingInfos &tracking) {
  const std::string contact = tracking.UsbAdmin.empty() ? "" : "&adm=" + UrlStr(tracking.UsbAdmin);
  return tracking.wwwRoot + std::to_string(tracking.UsbTheme) + "/usb.htm?p=cf" + contact +
         "&mel={email}&adm={admin}&l={language}";
}

std::string WithQuery(const std::string &url, std::string_view query) {
  const bool isPage = BeginsNoCase(url, "http://") || BeginsNoCase(url, "https://") || url.starts_with('{');
  if (query.empty() || !isPage) return url;
  const size_t end = std::min(url.find('#'), url.size());
  const char *const separator = url.find('?') < end ? "&" : "?";
  return url.substr(0, end) + separator + std::string(query) + url.substr(end);
}

} // namespace

std::string GetGoogleAnalyticsURLSuffix(std::string_view source, std::string_view medium, std::string_view campaign) {
  return "utm_source=" + UrlStr(source) + "&utm_medium=" + UrlStr(medium) + "&utm_campaign=" + UrlStr(campaign);
}

std::string CalcLinksStream(const TMessageSnapshot &campaign, std::string_view analytics) {
  const TTrackingInfos &tracking = campaign.Tracking;
  const bool servicePage =
      tracking.UsbKind == UnsubscribeKind::Service || tracking.UsbKind == UnsubscribeKind::ServiceConfirmed;
  std::string links, unsubscribe;
  for (const TTrackedLink &link : campaign.Links.Items()) {
    if (!link.Tracked || link.LinkId == TTrackedLinks::OpeningId) continue;
    const std::string line = tracking.IdInLinks() + "\t" + std::to_string(link.LinkId) + "\t";
    if (link.Unsubscribe && servicePage) unsubscribe += line + UnsubscribePage(tracking) + "\r\n";
    else links += line + WithQuery(WithFieldsOnly(Replace(link.Url, "&amp;", "&"), campaign), analytics) + "\r\n";
  }
  if (links.empty() && unsubscribe.empty()) return "";
  for (const TTrackedLink &link : campaign.Links.Items())
    if (link.Tracked && link.Unsubscribe && !servicePage)
      unsubscribe += tracking.IdInLinks() + "\t" + std::to_string(link.LinkId) + "\r\n";
  return "UpdateLinksDatabase\r\n" + links + unsubscribe;
}

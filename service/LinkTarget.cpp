#include "service/LinkTarget.h"
#include "engine/suffixes/HostToDomain.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <fmt/format.h>

namespace {

/// The registered text between its fields: one more than there are fields.
std::vector<std::string_view> FixedTexts(std::string_view registered) {
  std::vector<std::string_view> texts;
  for (;;) {
    const size_t open = registered.find('{');
    const size_t close = registered.find('}', std::min(open, registered.size()));
    if (close == std::string_view::npos) break;
    texts.push_back(registered.substr(0, open));
    registered.remove_prefix(close + 1);
  }
  texts.push_back(registered);
  return texts;
}

/// Bytes that an address can't hold are percent-encoded; what is encoded already stays.
void AppendAddressText(std::string &url, std::string_view text) {
  for (const unsigned char c : text)
    if (c <= ' ' || c >= 0x7F || c == '"' || c == '<' || c == '>' || c == '\\' || c == '`' || c == '{' || c == '}')
      url += fmt::format("%{:02X}", c);
    else url += static_cast<char>(c);
}

size_t SiteEnd(std::string_view url) {
  if (BeginsNoCase(url, "mailto:")) return std::min(url.find('?'), url.size()); // whom the mail goes to
  const size_t scheme = url.find("://");
  return scheme == std::string_view::npos ? 0 : std::min(url.find_first_of("/?#\\", scheme + 3), url.size());
}

/// True when nothing that follows `url` can change the site it leads to.
bool HasWholeSite(std::string_view url, std::string_view next) {
  const size_t end = SiteEnd(url);
  const bool siteMayEnd = !next.empty() && (next[0] == '/' || next[0] == '?' || next[0] == '#');
  return end > 0 && (end < url.size() || (siteMayEnd && !url.ends_with("//")));
}

/// True for what can only be a part of a name before a site that is fixed: "anna" in "anna.shop.example.com", but not in
/// "anna.co.uk", which anybody can register.
bool IsSiteLabel(std::string_view value, std::string_view fixedAfter) {
  const std::string site = "x" + std::string(fixedAfter.substr(0, fixedAfter.find_first_of("/?#:{")));
  TBlock domain, suffix;
  HostToDomain(site, domain, suffix);
  const bool belongsToSite =
      site.starts_with("x.") && !site.ends_with('.') && IsNotEmptyBlock(domain) && domain.View().size() < site.size();
  return belongsToSite && !value.empty() &&
         std::ranges::all_of(value, [](unsigned char c) { return std::isalnum(c) || c == '-'; });
}

/// Values come encoded. One that is an address, or the end of one, is none inside of it: its "?" begins the query.
std::string ValueAt(std::string_view url, std::string_view value) {
  const std::string plain = HTTPDecode(value, true);
  const bool isSite = url.empty() || url.ends_with("://"), isInQuery = url.find('?') != url.npos;
  return isSite || (!isInQuery && IsEndOfAddress(plain)) ? plain : std::string(value);
}

bool HasScheme(std::string_view value) { return BeginsNoCase(value, "http://") || BeginsNoCase(value, "https://"); }

} // namespace

TLinkTarget FillTarget(std::string_view registered, const std::vector<std::string> &fields) {
  const std::vector<std::string_view> texts = FixedTexts(registered);
  TLinkTarget target;
  AppendAddressText(target.Url, texts[0]);
  for (size_t i = 1; i < texts.size(); ++i) {
    const std::string value = i <= fields.size() ? ValueAt(target.Url, fields[i - 1]) : "";
    if (target.Url.ends_with("://") && HasScheme(value)) target.Url.clear();
    if (!HasWholeSite(target.Url, value) && !IsSiteLabel(value, texts[i])) target.Registered = false;
    AppendAddressText(target.Url, value);
    AppendAddressText(target.Url, texts[i]);
  }
  return target;
}

std::optional<std::vector<std::string>> MatchTarget(std::string_view registered, std::string_view url) {
  const std::vector<std::string_view> texts = FixedTexts(registered);
  if (texts.size() == 1) return registered == url ? std::optional(std::vector<std::string>()) : std::nullopt;
  if (!url.starts_with(texts[0])) return std::nullopt;
  url.remove_prefix(texts[0].size());
  std::vector<std::string> values;
  for (size_t i = 1; i < texts.size(); ++i) {
    const bool last = i + 1 == texts.size();
    const size_t end = last && url.ends_with(texts[i]) ? url.size() - texts[i].size() : url.find(texts[i]);
    if (end == std::string_view::npos || (last && end + texts[i].size() != url.size())) return std::nullopt;
    values.emplace_back(url.substr(0, end));
    url.remove_prefix(end + texts[i].size());
  }
  return values;
}

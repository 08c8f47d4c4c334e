/*
 * Rates addresses by two lists of rules, and counts the domains of addresses and links. Load
 * chooses the text, and the constructor makes patterns and a sorted list of prefixes from it.
 * TQualification::Add lowers each address before it asks the rules, because the prefixes are kept
 * in lower case. TopTen and LinkDomains both write their result through Report.
 */
#include "sending/QualificationRules.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Folders.h"
#include "shared/NameMap.h"
#include "shared/OptionsIni.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *rulesFile = "qrrules.dat";

/// Most frequent first, equal ones by name.
template <class TMap> std::string Report(std::string_view title, const TMap &counts, size_t most) {
  std::vector<std::pair<std::string, int>> order(counts.begin(), counts.end());
  std::sort(order.begin(), order.end(), [](const auto &a, const auto &b) {
    return a.second != b.second ? a.second > b.second : LowerText(a.first) < LowerText(b.first);
  });
  if (order.size() > most) order.resize(most);
  std::string report = "[" + std::string(title) + "]\r\n";
  for (const auto &[name, count] : order) report += name + "\t" + std::to_string(count) + "\r\n";
  return report + "\r\n";
}

/// "https://www.shop.example.com:8080/a?b" is "example.com", "mailto:a@b.com?subject=c" is "a@b.com".
std::string DomainOfLink(std::string_view url) {
  // Without a '?' the length is a huge number, and substr takes all that follows "mailto:".
  if (BeginsNoCase(url, "mailto:")) return std::string(url.substr(7, url.find('?') - 7));
  std::string site(url);
  for (const char *scheme : {"http://", "https://", "ftp://"}) site = ReplaceNoCase(site, scheme, "");
  site = site.substr(0, site.find_first_of("?/"));
  if (const size_t at = site.find('@'); at != site.npos) return site.substr(at, site.find(':', at) - at);
  site = site.substr(0, site.find(':'));
  const size_t last = site.rfind('.');
  if (last == site.npos || last == 0 || IsIp(site)) return site;
  const size_t before = site.rfind('.', last - 1);
  return before == site.npos ? site : site.substr(before + 1);
}

} // namespace

TQualificationRules TQualificationRules::Load(const std::string &applicationData) {
  const auto renewed = ReadFileIfExists(applicationData + rulesFile);
  return TQualificationRules(renewed ? *renewed : ReadFile(AssetsFolder() + rulesFile));
}

TQualificationRules::TQualificationRules(std::string_view text) {
  for (const std::string &pattern : ReadSection("spamtraps", text)) {
    try {
      // The constructor of the pattern throws when it can't be read; the others are still taken.
      spamTraps_.emplace_back(pattern);
    } catch (const ERegExpr &) {
      // The service has sent a pattern that is none: it matches nobody.
    }
  }
  std::vector<std::string> generics = ReadSection("generics", text);
  for (std::string &prefix : generics) prefix = LowerText(prefix);
  std::sort(generics.begin(), generics.end());
  // After sorting, whatever begins with a prefix follows it directly, so a look at the last one
  // kept is enough: of "info", "info@", "infos" and "sales" there remain "info" and "sales".
  for (std::string &prefix : generics)
    if (generics_.empty() || !prefix.starts_with(generics_.back())) generics_.push_back(std::move(prefix));
}

bool TQualificationRules::IsDownloadlooksCorrect(std::string_view text) {
  return PosFromNoCase("[SPAMTRAPS]", text) != text.npos && PosFromNoCase("[GENERICS]", text) != text.npos;
}

bool TQualificationRules::IsSpamTrap(std::string_view address) const {
  const TBlock subject(address.data(), static_cast<int32_t>(address.size()));
  return std::any_of(spamTraps_.begin(), spamTraps_.end(),
                     [&](const TRegExpr &pattern) { return pattern.Matches(subject); });
}

bool TQualificationRules::IsGeneric(std::string_view address) const {
  const auto next = std::upper_bound(generics_.begin(), generics_.end(), address);
  return next != generics_.begin() && address.starts_with(*std::prev(next));
}

void TQualification::Add(std::string_view address) {
  lower_ = LowerText(address);
  if (rules_ && rules_->IsSpamTrap(lower_)) spamTraps_.insert(lower_);
  if (rules_ && rules_->IsGeneric(lower_)) ++generics_;
  const size_t at = lower_.find('@');
  // A view into lower_, which must not change until the domain is counted. An address without '@'
  // counts under an empty domain.
  const std::string_view domain = at == lower_.npos ? std::string_view() : std::string_view(lower_).substr(at + 1);
  // Searches by the view, so a string is made only for a new domain.
  if (const auto known = domains_.find(domain); known != domains_.end()) ++known->second;
  else domains_.emplace(domain, 1);
}

std::string TQualification::TopTen() const { return Report("topten", domains_, 10); }

std::string LinkDomains(const TTrackedLinks &links) {
  TNameMap<int> domains;
  // Neither the link that counts openings nor the placeholder for unsubscribing leads to a site of
  // the sender's choice, so both are left out.
  for (const TTrackedLink &link : links.Items())
    if (link.LinkId != TTrackedLinks::OpeningId &&
        PosFromNoCase("http://yourunsubscribelink", link.Url) == std::string::npos)
      ++domains[DomainOfLink(link.Url)];
  return Report("linksdomains", domains, domains.size());
}

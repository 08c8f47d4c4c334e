#include "deliverability/lists/ListEntries.h"
#include "base/Utf8.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

void AddOnce(std::vector<std::string> &entries, std::string entry) {
  if (!entry.empty() && std::ranges::find(entries, entry) == entries.end()) entries.push_back(std::move(entry));
}

/// Empty for what is no domain. ".ru" stands for all that end so.
std::string DomainIn(std::string_view text) {
  text = TrimView(text);
  if (const size_t scheme = text.find("://"); scheme != text.npos) text.remove_prefix(scheme + 3);
  text = text.substr(0, text.find_first_of("/?:"));
  if (const size_t at = text.rfind('@'); at != text.npos) text.remove_prefix(at + 1);
  std::string domain = Replace(std::string(text), ">", "");
  if (BeginsNoCase(domain, "www.")) domain.erase(0, 4);
  if (domain.starts_with("*.")) domain.erase(0, 1);
  while (domain.ends_with('.')) domain.pop_back();
  if (domain.starts_with('.') && domain.find('.', 1) != domain.npos) domain.erase(0, 1);
  if (!IsAscii(domain)) // "müller.example" as addresses have it
    if (const std::string address = CorrectEmail("a@" + domain); IsEmail(address)) domain = EmailDomain(address);
  const bool isWord = domain.find_first_of(" \t\"<>()") == domain.npos;
  return isWord && domain.size() > 1 && domain.find('.') != domain.npos ? domain : "";
}

std::vector<std::string> AddressesIn(std::string_view text) {
  if (std::string address = CorrectEmailWithNote(text); IsEmail(address)) return {address};
  if (std::ranges::count(text, '@') < 2) return {};
  std::vector<std::string> addresses;
  for (const std::string &part : ParseTokens(text, ",;|/\r\n")) {
    if (std::string address = CorrectEmailWithNote(part); IsEmail(address)) {
      AddOnce(addresses, std::move(address));
      continue;
    }
    const std::vector<std::string> words = ParseTokens(part, " ");
    if (std::ranges::all_of(words, IsEmail))
      for (const std::string &word : words) AddOnce(addresses, word);
  }
  return addresses;
}

} // namespace

std::vector<std::string> WholeDomainsIn(std::string_view text) {
  std::vector<std::string> domains;
  if (text.find("*@") == text.npos && !TrimView(text).starts_with('@')) return domains; // as nearly always
  if (IsEmail(TrimView(text))) return domains; // "x|*@x.example" is one person, whoever made it up
  for (const std::string &part : ParseTokens(text, ",;| "))
    if (part.starts_with('@') || part.starts_with("*@")) AddOnce(domains, DomainIn(part));
  return domains;
}

std::string TypedDomain(std::string_view text) {
  if (text.find_first_of("@,; ") != text.npos) return "";
  const std::string domain = DomainIn(text);
  return IsEmail("a@" + domain) ? domain : "";
}

bool IsWholeDomain(std::string_view entry) { return !WholeDomainsIn(entry).empty(); }

std::vector<std::string> ReadEntries(std::string_view text, ListKind kind) {
  text = TrimView(text);
  if (text.empty()) return {};
  if (kind != ListKind::Domains) {
    std::vector<std::string> addresses = AddressesIn(text);
    if (kind == ListKind::Emails)
      for (const std::string &domain : WholeDomainsIn(text)) AddOnce(addresses, "*@" + domain);
    return addresses;
  }
  std::vector<std::string> domains;
  for (const std::string &part : ParseTokens(text, ",; ")) AddOnce(domains, DomainIn(part));
  return domains;
}

namespace {

std::vector<int> CountEntries(const TCustomDataList &list, ListKind kind) {
  constexpr int firstRows = 100;
  std::vector<int> counts(static_cast<size_t>(list.GetfieldCount()));
  for (int row = 0; row < std::min(list.GetCount(), firstRows); ++row)
    for (size_t column = 0; column < counts.size(); ++column)
      counts[column] += !ReadEntries(list.Get(row).GetField(static_cast<int>(column)), kind).empty();
  return counts;
}

} // namespace

int ColumnWithEntries(const TCustomDataList &list, ListKind kind) {
  const std::vector<int> counts = CountEntries(list, kind);
  const auto most = std::ranges::max_element(counts);
  return most == counts.end() || *most == 0 ? -1 : static_cast<int>(most - counts.begin());
}

std::vector<int> ColumnsWithEntries(const TCustomDataList &list, ListKind kind) {
  const std::vector<int> counts = CountEntries(list, kind);
  std::vector<int> columns;
  for (size_t column = 0; column < counts.size(); ++column)
    if (counts[column] && 2 * counts[column] >= std::ranges::max(counts)) columns.push_back(static_cast<int>(column));
  return columns;
}

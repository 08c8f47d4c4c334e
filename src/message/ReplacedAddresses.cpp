#include "message/ReplacedAddresses.h"
#include "message/HtmlReferences.h"
#include <algorithm>

namespace {

/// What parts an address from the text around it: blanks, quotes and the marks of a sentence before them.
bool EndsAddress(std::string_view rest) {
  rest.remove_prefix(std::min(rest.find_first_not_of(".,;:!?)"), rest.size()));
  if (rest.empty() || std::string_view(" \t\r\n\"'<>()[]").find(rest[0]) != std::string_view::npos) return true;
  for (std::string_view quote : {"&quot;", "&#39;", "&apos;", "&lt;", "&gt;", "&nbsp;"})
    if (rest.starts_with(quote)) return true;
  return false;
}

bool BeginsAddress(std::string_view before) {
  return before.empty() || std::string_view(" \t\r\n\"'<>()[],;").find(before.back()) != std::string_view::npos;
}

/// The longest of them with which the text begins.
TReplacedAddresses::const_iterator FindAtBegin(std::string_view text, const TReplacedAddresses &replaced) {
  for (std::string_view begin = text;;) {
    auto found = replaced.upper_bound(begin);
    if (found == replaced.begin() || (--found)->first.empty()) return replaced.end();
    const std::string &known = found->first;
    const auto same = static_cast<size_t>(std::ranges::mismatch(known, text).in1 - known.begin());
    if (same == known.size() && EndsAddress(text.substr(same))) return found;
    begin = text.substr(0, std::min(same, known.size() - 1)); // others may be the beginning of this one
  }
}

} // namespace

std::string ReplaceAddresses(std::string_view text, const TReplacedAddresses &replaced) {
  std::string out;
  size_t from = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (!BeginsAddress(text.substr(0, at))) continue;
    const auto found = FindAtBegin(text.substr(at), replaced);
    if (found == replaced.end()) continue;
    out.append(text.substr(from, at - from)).append(found->second);
    from = at + found->first.size();
    at = from - 1;
  }
  return out.append(text.substr(from));
}

std::string ReplaceAddressesInHtml(std::string_view html, const TReplacedAddresses &replaced, bool correctSeparator) {
  const std::string changed =
      ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
        const auto found = replaced.find(address);
        return found == replaced.end() ? std::nullopt
                                       : std::optional(AddressAt(place, found->second, correctSeparator));
      });
  TReplacedAddresses inHtml;
  for (const auto &[address, replacement] : replaced)
    for (const std::string &written : {AddressInHtml(address, true), address})
      inHtml.try_emplace(written, AddressInHtml(replacement, correctSeparator));
  return ReplaceAddresses(changed, inHtml); // what is left stands in texts and in other comments
}

#include "message/ReceivedMessage.h"
#include "message/LinkPlaces.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include "shared/Urls.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::array<std::string_view, 2> Pages{"/qv/ev?", "/qv/ub?"}; // of hits and of questions at the online service

/// Where the query of such a page begins, npos without one.
size_t QueryOfService(std::string_view address) {
  for (const std::string_view page : Pages)
    if (const size_t at = address.find(page); at != address.npos) return at + page.size();
  return address.npos;
}

/// Behind the reader stand his address, that of the sender, and a language. Other links may begin with his address, too.
bool Unsubscribes(const TTrackedAddress &hit) {
  if (hit.AsksFirst || ReadPageAddress(hit.Own)) return true;
  constexpr size_t fields = 3, language = 2;
  return hit.Fields.size() == fields && hit.Fields[2].size() == language &&
         lowercaseStringToMd5(HTTPDecode(hit.Fields[0], true)) == hit.Recipient;
}

} // namespace

/// "https-3A__shop.example_qv_ev-3F3-26": one way to write an address within another.
static std::string WithoutDashes(std::string_view written) {
  std::string address;
  for (size_t i = 0; i < written.size(); ++i) {
    const auto isHex = [&](size_t at) {
      return at < written.size() && std::isxdigit(static_cast<uint8_t>(written[at]));
    };
    if (written[i] == '-' && isHex(i + 1) && isHex(i + 2)) {
      address += static_cast<char>(std::stoi(std::string(written.substr(i + 1, 2)), nullptr, 16));
      i += 2;
    } else address += written[i] == '_' ? '/' : written[i];
  }
  return address;
}

/// Mail servers put the links of whatever they receive into addresses of their own, some twice.
static std::string Unwrapped(std::string_view address) {
  constexpr int most = 3;
  std::string inner(address);
  if (const size_t at = std::min(address.find("_qv_ev-3F"), address.find("_qv_ub-3F")); at != address.npos)
    if (const size_t begin = address.find_last_of("=&?/", at) + 1; begin > 0)
      inner = WithoutDashes(address.substr(begin, address.find('&', at) - begin));
  for (int i = 0; i < most && QueryOfService(inner) == inner.npos; ++i) {
    const size_t page = std::min(PosFromNoCase("%2Fqv%2Fe", inner), PosFromNoCase("%2Fqv%2Fu", inner)),
                 twice = std::min(PosFromNoCase("%252Fqv%252Fe", inner), PosFromNoCase("%252Fqv%252Fu", inner)),
                 at = std::min(page, twice);
    if (at == inner.npos) return std::string(address);
    const size_t begin = inner.find_last_of("=&?/", at) + 1; // npos + 1 is 0
    inner = HTTPDecode(inner.substr(begin, inner.find('&', at) - begin), true);
  }
  return QueryOfService(inner) == inner.npos ? std::string(address) : inner;
}

std::string AddressForAll(std::string_view written) {
  const std::string address = Unwrapped(written);
  const size_t query = QueryOfService(address);
  const auto hit = query == address.npos ? std::nullopt : ReadTrackedAddress(address.substr(query));
  if (!hit || hit->Recipient.empty()) return std::string(written);
  if (Unsubscribes(*hit)) return std::string(UnsubscribePlaceholder);
  if (hit->Link == -1) return "about:blank";
  if (!hit->Own.empty()) return hit->Own;
  return address.substr(0, query) + "3&" + HTTPEncode(hit->Campaign, true) + "&" + std::to_string(hit->Link);
}

std::optional<TFormerLink> FormerLinkOf(std::string_view address) {
  const size_t query = QueryOfService(address);
  const auto hit = query == address.npos ? std::nullopt : ReadTrackedAddress(address.substr(query));
  return hit && !hit->AsksFirst && hit->Recipient.empty() && hit->Link >= 0
             ? std::optional(TFormerLink{hit->Campaign, hit->Link})
             : std::nullopt;
}

std::string TextForAll(std::string_view text) {
  constexpr std::string_view around = " \t\r\n\"'<>()";
  std::string changed;
  size_t done = 0;
  for (size_t at = QueryOfService(text); at != text.npos;) {
    const size_t before = text.find_last_of(around, at), begin = before == text.npos ? 0 : before + 1,
                 end = std::min(text.find_first_of(around, at), text.size());
    changed.append(text, done, begin - done) += AddressForAll(text.substr(begin, end - begin));
    done = end;
    const size_t next = QueryOfService(text.substr(end));
    at = next == text.npos ? next : end + next;
  }
  return changed.append(text, done);
}

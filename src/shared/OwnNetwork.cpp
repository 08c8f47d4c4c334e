/*
 * Sorts addresses into this machine, private networks and the rest, and judges host names by their
 * form. NetworkOf does the sorting for both questions below it. IsInOwnNetwork combines it with
 * the name for an address already reached, while WillBeInOwnNetwork looks the name up first and
 * sorts all the addresses it gets.
 */
#include "shared/OwnNetwork.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <netdb.h>
#include <netinet/in.h>

namespace {

bool IsPrivate(uint32_t address) {
  struct {
    uint32_t network;
    int bits;
  } const networks[] = {{0x0a000000, 8}, {0xac100000, 12}, {0xc0a80000, 16}, {0xa9fe0000, 16}, {0x64400000, 10}};
  return std::any_of(std::begin(networks), std::end(networks),
                     [&](const auto &each) { return (address ^ each.network) >> (32 - each.bits) == 0; });
}

} // namespace

TNetwork NetworkOf(const sockaddr &address) {
  uint32_t ip4 = 0;
  if (address.sa_family == AF_INET) {
    ip4 = ntohl(reinterpret_cast<const sockaddr_in &>(address).sin_addr.s_addr);
  } else {
    // Whatever isn't AF_INET is read as IPv6, so callers must pass one of the two.
    const in6_addr &ip6 = reinterpret_cast<const sockaddr_in6 &>(address).sin6_addr;
    if (IN6_IS_ADDR_LOOPBACK(&ip6)) return TNetwork::ThisMachine;
    if (IN6_IS_ADDR_LINKLOCAL(&ip6) || IN6_IS_ADDR_SITELOCAL(&ip6) || (ip6.s6_addr[0] & 0xfe) == 0xfc)
      return TNetwork::Private;
    constexpr uint8_t translated[12] = {0, 0x64, 0xff, 0x9b}, tunnelled[2] = {0x20, 0x02};
    const bool isTunnelled = std::memcmp(ip6.s6_addr, tunnelled, sizeof tunnelled) == 0;
    if (!IN6_IS_ADDR_V4MAPPED(&ip6) && !IN6_IS_ADDR_V4COMPAT(&ip6) && !isTunnelled &&
        std::memcmp(ip6.s6_addr, translated, sizeof translated) != 0)
      return TNetwork::Public;
    std::memcpy(&ip4, ip6.s6_addr + (isTunnelled ? 2 : 12), sizeof ip4);
    ip4 = ntohl(ip4);
  }
  if (ip4 >> 24 == 127) return TNetwork::ThisMachine;
  return IsPrivate(ip4) ? TNetwork::Private : TNetwork::Public;
}

bool IsOwnNetworkName(std::string_view host) {
  constexpr std::string_view endings[] = {".local",    ".lan",  ".home.arpa", ".internal", ".localdomain",
                                          ".intranet", ".corp", ".home",      ".private"};
  const bool isNumber =
      host.find(':') != std::string_view::npos || host.find_first_not_of("0123456789.") == std::string_view::npos;
  return isNumber || host.find('.') == std::string_view::npos ||
         std::any_of(std::begin(endings), std::end(endings),
                     [host = LowerText(host)](std::string_view ending) { return host.ends_with(ending); });
}

bool IsInOwnNetwork(std::string_view host, const std::string &number) {
  sockaddr_in6 longer{};
  sockaddr_in address{};
  longer.sin6_family = AF_INET6;
  address.sin_family = AF_INET;
  TNetwork network = TNetwork::Public;
  if (inet_pton(AF_INET, number.c_str(), &address.sin_addr) == 1)
    network = NetworkOf(reinterpret_cast<const sockaddr &>(address));
  else if (inet_pton(AF_INET6, number.c_str(), &longer.sin6_addr) == 1)
    network = NetworkOf(reinterpret_cast<const sockaddr &>(longer));
  return network == TNetwork::ThisMachine || (network == TNetwork::Private && IsOwnNetworkName(host));
}

bool WillBeInOwnNetwork(const std::string &host) {
  // Comes first, so that other names cause no lookup.
  if (!IsOwnNetworkName(host)) return false;
  addrinfo hints{}, *first = nullptr;
  hints.ai_socktype = SOCK_STREAM;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &first) != 0) return true; // nobody will reach it
  bool isOwn = true;
  // A single public address among the results is enough for false.
  for (const addrinfo *each = first; each; each = each->ai_next) isOwn &= NetworkOf(*each->ai_addr) != TNetwork::Public;
  freeaddrinfo(first);
  return isOwn;
}

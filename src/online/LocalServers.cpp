#include "online/LocalServers.h"
#include "session/AccountAnswer.h"
#include "shared/Machine.h"
#include "shared/OwnNetwork.h"
#include "shared/Strings.h"
#include <algorithm>
#include <arpa/inet.h>
#include <curl/curl.h>
#include <ifaddrs.h>
#include <memory>
#include <mutex>
#include <netinet/in.h>
#include <set>

namespace {

struct TServer {
  std::string host, port;
  std::string Pair() const { return host + ":" + port; }
};

/// As the network client reads the address: "http://0x7f.1/" leads to 127.0.0.1.
TServer ServerOf(std::string_view url) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  const auto part = [&](CURLUPart what) {
    char *text = nullptr;
    if (curl_url_get(parts.get(), what, &text, CURLU_DEFAULT_PORT) != CURLUE_OK) return std::string();
    const std::unique_ptr<char, decltype(&curl_free)> kept(text, curl_free);
    return std::string(text);
  };
  if (curl_url_set(parts.get(), CURLUPART_URL, Replace(url, " ", "%20").c_str(), 0) != CURLUE_OK) return {};
  TServer server{part(CURLUPART_HOST), part(CURLUPART_PORT)};
  if (server.host.ends_with('.')) server.host.pop_back();
  return server;
}

std::mutex testsMutex, takenMutex;
std::set<std::string> takenPages;
std::vector<std::string> allowedInTests;

bool IsIn(const std::vector<std::string> &pairs, const std::string &pair) {
  return std::ranges::any_of(pairs, [&](const std::string &each) { return EqualNoCase(each, pair); });
}

/// The number of an address in its shortest form, without port and the like.
std::string_view NumberOf(const sockaddr &address) {
  const auto bytes = [](const auto &number) {
    return std::string_view(reinterpret_cast<const char *>(&number), sizeof number);
  };
  if (address.sa_family == AF_INET) return bytes(reinterpret_cast<const sockaddr_in &>(address).sin_addr);
  if (address.sa_family != AF_INET6) return "";
  const in6_addr &number = reinterpret_cast<const sockaddr_in6 &>(address).sin6_addr;
  return bytes(number).substr(IN6_IS_ADDR_V4MAPPED(&number) ? 12 : 0);
}

bool IsLoopback(const sockaddr &address) {
  const std::string_view number = NumberOf(address);
  if (number.size() == 4) return number[0] == 127 || number[0] == 0;
  return number.size() == 16 && number.substr(0, 15) == std::string_view("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 15) &&
         (number[15] == 0 || number[15] == 1);
}

bool IsOfOwnCard(const sockaddr &address) {
  ifaddrs *first = nullptr;
  if (getifaddrs(&first) != 0) return false;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> cards(first, freeifaddrs);
  for (const ifaddrs *card = first; card; card = card->ifa_next)
    if (card->ifa_addr && NumberOf(*card->ifa_addr) == NumberOf(address)) return true;
  return false;
}

bool IsPrivate(const sockaddr &address) { return NetworkOf(address) == TNetwork::Private; }

/// False for a host that is a name.
bool HasNumber(std::string host, bool (*test)(const sockaddr &)) {
  UnWrap(host, '[', ']');
  sockaddr_in address{};
  address.sin_family = AF_INET;
  if (inet_pton(AF_INET, host.c_str(), &address.sin_addr) == 1) return test(reinterpret_cast<sockaddr &>(address));
  sockaddr_in6 longer{};
  longer.sin6_family = AF_INET6;
  return inet_pton(AF_INET6, host.c_str(), &longer.sin6_addr) == 1 && test(reinterpret_cast<sockaddr &>(longer));
}

} // namespace

bool IsOnThisMachine(const sockaddr &address) { return IsLoopback(address) || IsOfOwnCard(address); }

bool IsOnThisMachine(std::string_view url) {
  const std::string host = ServerOf(url).host;
  return IsLoopback(url) || (!host.empty() && EqualNoCase(host, GetHostName())) ||
         HasNumber(host, [](const sockaddr &address) { return IsOfOwnCard(address); });
}

bool LeadsToOwnNetwork(std::string_view url) {
  const std::string host = ServerOf(url).host;
  const bool isName = host.find_first_not_of("0123456789.") != host.npos && !host.starts_with('[');
  return IsOnThisMachine(url) || HasNumber(host, IsPrivate) || (isName && IsOwnNetworkName(host));
}

bool IsLoopback(std::string_view url) {
  const std::string host = ServerOf(url).host;
  constexpr std::string_view name = "localhost";
  const size_t nameAt = host.size() - std::min(host.size(), name.size());
  return (EqualNoCase(host.substr(nameAt), name) && (nameAt == 0 || host[nameAt - 1] == '.')) ||
         HasNumber(host, [](const sockaddr &address) { return IsLoopback(address); });
}

TLocalServers TLocalServers::Of(const TAccountAnswer &account) {
  TLocalServers servers;
  for (const std::string &url : {account.HitUrl, account.UsbUrl, account.wwwRoot}) servers.Allow(url);
  return servers;
}

void TLocalServers::Allow(std::string_view url) {
  if (const TServer server = ServerOf(url); !server.host.empty()) Allowed.push_back(server.Pair());
}

void TLocalServers::AllowInTests(std::string_view url) {
  const std::lock_guard lock(testsMutex);
  allowedInTests.push_back(ServerOf(url).Pair());
}

bool TLocalServers::MayReach(std::string_view url) const {
  const std::string pair = ServerOf(url).Pair();
  const std::lock_guard lock(testsMutex);
  return All || IsIn(Allowed, pair) || IsIn(allowedInTests, pair);
}

bool TLocalServers::IsClosed(const sockaddr &address) const {
  return IsOnThisMachine(address) || (!Network && IsPrivate(address));
}

bool TLocalServers::IsClosed(std::string_view url) const {
  return Network ? IsOnThisMachine(url) : LeadsToOwnNetwork(url);
}

void NoteTakenPage(const std::string &url) {
  const std::lock_guard lock(takenMutex);
  takenPages.insert(url);
}

bool IsTakenPage(const std::string &url) {
  const std::lock_guard lock(takenMutex);
  return takenPages.contains(url);
}

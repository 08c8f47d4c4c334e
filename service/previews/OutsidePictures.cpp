/*
 * Downloads pictures from the web with libcurl, within one deadline and one allowance of bytes
 * that all calls of Fetch on an object share. Fetch sets up the handle anew each time, and curl
 * calls back during the transfer: OpenSocket judges the address, TakeData collects the content and
 * GoOn watches for a stop. Any refusal or failure gives none rather than an exception of its own.
 */
#include "service/previews/OutsidePictures.h"
#include "shared/Strings.h"
#include <arpa/inet.h>
#include <cstring>
#include <curl/curl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// 40 MiB for all pictures of one object together, as left_ only shrinks.
constexpr size_t mostBytes = 40 << 20;
constexpr auto longestTime = std::chrono::seconds(12);

/// Networks whose addresses mean something else at each place, with the length of their prefix.
bool IsPublic(uint32_t address) {
  constexpr std::pair<uint32_t, int> others[] = {{0x00000000, 8},  {0x0A000000, 8},  {0x64400000, 10}, {0x7F000000, 8},
                                                 {0xA9FE0000, 16}, {0xAC100000, 12}, {0xC0000000, 24}, {0xC0A80000, 16},
                                                 {0xC6120000, 15}, {0xE0000000, 3}};
  // Equal bits become 0 and the shift drops those behind the prefix. 0xAC140101 against 0xAC100000
  // with length 12 gives 0x00040101, shifted by 20 that is 0: not public. 0xAC200001 gives 3 and
  // matches nothing there. The address must be in host order.
  for (const auto &[network, length] : others)
    if ((address ^ network) >> (32 - length) == 0) return false;
  return true;
}

bool IsPublic(const sockaddr &address) {
  if (address.sa_family == AF_INET)
    return IsPublic(ntohl(reinterpret_cast<const sockaddr_in &>(address).sin_addr.s_addr));
  if (address.sa_family != AF_INET6) return false;
  // Addresses that map an IPv4 one begin with zeros, so the test of the first three bits refuses
  // them too.
  const in6_addr &six = reinterpret_cast<const sockaddr_in6 &>(address).sin6_addr;
  // Global ones begin with 001; 2002::/16 and 64:ff9b::/96 only wrap others.
  return (six.s6_addr[0] & 0xE0) == 0x20 && !(six.s6_addr[0] == 0x20 && six.s6_addr[1] == 0x02);
}

// Curl calls this with the address it is about to connect to, after the name lookup and again for
// new connections after a redirect, so a harmless name can't lead to an inner network.
curl_socket_t OpenSocket(void *local, curlsocktype, curl_sockaddr *address) {
  if (!local && !IsPublic(address->addr)) return CURL_SOCKET_BAD;
  return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

struct TAnswer {
  std::string content;
  size_t most;
};

size_t TakeData(char *bytes, size_t size, size_t count, void *data) {
  auto &answer = *static_cast<TAnswer *>(data);
  // Taking less than was offered makes curl break off with an error. The bytes are counted
  // unpacked, so a small compressed answer can't grow past the limit.
  if (answer.content.size() + size * count > answer.most) return 0;
  answer.content.append(bytes, size * count);
  return size * count;
}

int GoOn(void *stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return static_cast<const std::stop_token *>(stop)->stop_requested() ? 1 : 0;
}

} // namespace

struct TOutsidePictures::TEasy {
  CURL *handle = curl_easy_init();
  ~TEasy() { curl_easy_cleanup(handle); }
};

TOutsidePictures::TOutsidePictures(std::stop_token stop, bool local)
    : easy_(std::make_unique<TEasy>()), stop_(std::move(stop)), local_(local),
      end_(std::chrono::steady_clock::now() + longestTime), left_(mostBytes) {}

TOutsidePictures::~TOutsidePictures() = default;

std::optional<std::string> TOutsidePictures::Fetch(const std::string &url) {
  const auto time =
      std::chrono::duration_cast<std::chrono::milliseconds>(end_ - std::chrono::steady_clock::now()).count();
  if (time <= 0 || left_ == 0 || stop_.stop_requested()) return std::nullopt;
  CURL *curl = easy_->handle;
  // This clears all options, so each one has to be set again below.
  curl_easy_reset(curl); // connections stay
  TAnswer answer{"", left_};
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 5L);
  curl_easy_setopt(curl, CURLOPT_PROXY, ""); // one would see another address than we check
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, 3000L);
  // With 2000 ms left until the deadline the transfer gets 2000, with 10000 left it gets 6000.
  curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, static_cast<long>(std::min<int64_t>(time, 6000)));
  curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
  curl_easy_setopt(curl, CURLOPT_USERAGENT, "Mozilla/5.0 (Tovarelle)");
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, OpenSocket);
  // The handle serves only as a pointer that isn't null; OpenSocket never uses it otherwise.
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETDATA, local_ ? curl : nullptr);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, TakeData);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &answer);
  curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
  curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, GoOn);
  curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &stop_);
  const CURLcode result = curl_easy_perform(curl);
  // Also counted when the fetch failed or brought no picture, or useless answers would cost
  // nothing.
  left_ -= std::min(left_, answer.content.size());
  long status = 0;
  const char *type = nullptr;
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
  // The text belongs to the handle, so it is used before the next reset.
  curl_easy_getinfo(curl, CURLINFO_CONTENT_TYPE, &type);
  if (result != CURLE_OK || status != 200 || !type || !BeginsNoCase(type, "image/")) return std::nullopt;
  return std::move(answer.content);
}
